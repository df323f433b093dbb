"""Object types: what they are made of, and the images of their values.

The data store keeps a value as its image:

    object      80 or 84, 1, length; unless 84: a prefix with the OID of the type; the attributes
    collection  88, 1, length, 1, 1, 0, count, the elements
    opaque      85, 1, length, the bytes

A plain value is a length and its bytes, a structured one a length and its image, FF is NULL. An object inside
another one is just its attributes, or FD. Lengths up to F5 take one byte, others FE and four.
"""

import dataclasses
import re

from . import values
from .errors import OraError
from .expressions import Expression, literal
from .results import Result
from .sqltypes import ANYDATA, NUMBER, TEXT, XMLTYPE, Type


@dataclasses.dataclass
class Attribute:
    name: str
    type: Type


@dataclasses.dataclass
class ObjectType:
    name: str
    text: str
    oid: bytes
    kind: str = "object"            # object, varray, table, opaque
    attributes: list = dataclasses.field(default_factory=list)      # one of a collection: its element
    limit: int = 0                  # of a varray
    final: bool = True
    parent: str = ""
    version: int = 1

    @property
    def type(self):
        return Type("object", name=self.name, oid=self.oid)


BUILT_IN = {each.name: ObjectType(each.name, "", each.oid, "opaque") for each in (XMLTYPE, ANYDATA)}


def find(catalog, name="", oid=b""):
    """The definition of a type by its name or OID; None when there is none."""
    synonym = catalog.get("SYNONYM", name)
    name = synonym.target if synonym else name
    known = [*BUILT_IN.values(), *(found.definition for found in list(catalog.objects.values()) if found.kind == "TYPE")]
    return next((each for each in known if each.oid == oid or name and each.name == name), None)


def define(parser, name, text):
    """Reads CREATE TYPE behind the name."""
    made = ObjectType(name, text, next(parser.catalog.numbers).to_bytes(16, "big"))
    while not (parser.accept("AS") or parser.accept("IS") or parser.peek("UNDER") or parser.token.kind == "end"):
        parser.next()
    parser.catalog.add("TYPE", made, "REPLACE" in text.upper())     # an attribute may refer to it
    try:
        if parser.accept("VARRAY") or parser.accept("TABLE"):
            made.kind = parser.tokens[parser.at - 1].text.lower()
            made.limit = parser.size()
            parser.expect("OF")
            made.attributes = [Attribute("ELEMENT", parser.type())]
            return
        if parser.accept("UNDER"):
            made.parent = parser.name()
            made.attributes = list(find(parser.catalog, made.parent).attributes)
        if not (parser.accept("OBJECT") or made.parent):
            return
        parser.expect("(")
        while not parser.accept(")"):
            made.attributes.append(Attribute(parser.name(), parser.type()))
            parser.accept(",")
        made.final = not parser.accept("NOT", "FINAL")
    except OraError:
        parser.catalog.drop("TYPE", name)
        raise


class SubtypeRow(list):
    """The attributes of an object that isn't of the type declared for it."""

    def __init__(self, row, found):
        super().__init__(row)
        self.found = found


class Codec:
    """Reads and writes images. Values are lists for objects and collections, text, and images for the rest."""

    def __init__(self, engine):
        self.engine, self.catalog = engine, engine.catalog

    def definition(self, type):
        found = find(self.catalog, type.name, type.oid)
        if not found:
            raise OraError(4043, type.name)
        return found

    def definition_of(self, type, value):
        return value.found if isinstance(value, SubtypeRow) else self.definition(type)

    def is_embedded(self, type):
        if type.kind != "object":
            return False
        found = self.definition(type)
        return found.kind == "object" and found.final

    # Writing

    @staticmethod
    def length(size):
        return bytes([size]) if size <= 245 else b"\xfe" + size.to_bytes(4, "big")

    def sized(self, data):
        return self.length(len(data)) + data

    @staticmethod
    def headed(flags, body):
        return bytes([flags, 1]) + b"\xfe" + (len(body) + 7).to_bytes(4, "big") + body

    def write(self, type, value):
        """The image of a value that isn't NULL."""
        if type.kind == "object":
            found = self.definition_of(type, value)
            if isinstance(value, bytes):
                return self.opaque(value) if found.kind == "opaque" else value
            if found.kind == "object":
                plain = found.final and not found.parent
                prefix = b"" if plain else b"\x11\x05" + found.oid
                return self.headed(0x84 if plain else 0x80, prefix + self.attributes(found, value))
            element = found.attributes[0].type
            items = b"".join(b"\xff" if each is None else self.sized(self.write(element, each)) for each in value)
            return self.headed(0x88, b"\1\1\0" + self.length(len(value)) + items)
        if isinstance(value, str):
            return value.encode("utf-16-be" if type.national else self.engine.encoding)
        return value

    def attributes(self, found, row):
        data = b""
        for attribute, value in zip(found.attributes, row, strict=True):
            embedded = self.is_embedded(attribute.type)
            if value is None:
                data += b"\xfd" if embedded else b"\xff"
            elif embedded:
                value = self.read(attribute.type, value) if isinstance(value, bytes) else value
                inner = self.attributes(self.definition(attribute.type), value)
                data += (b"\xfc\0" if inner[0] in b"\xfc\xfd" else b"") + inner
            else:
                data += self.sized(self.write(attribute.type, value))
        return data

    def opaque(self, data):
        """The image of an opaque value, which may be one already."""
        if data[:2] == b"\x85\1":
            return data
        size = len(data) + 3
        return b"\x85\1" + self.length(size if size <= 245 else size + 4) + data

    # Reading. Whatever doesn't fit to the last byte is refused.

    def read(self, type, image):
        if type.kind != "object":
            if type.kind == "text":
                return image.decode("utf-16-be" if type.national else self.engine.encoding)
            return image
        r = Image(image)
        flags = r.raw(2)[0]
        size = r.length()
        declared = found = self.definition(type)
        if size != len(image) or not flags & 0x80:
            raise OraError(600, "image length")
        if found.kind == "opaque":
            return image[r.at:]
        if found.kind == "object":
            if not flags & 4:
                prefix = r.raw(r.length())
                found = find(self.catalog, oid=prefix[1:17])
            value = self.read_attributes(found, r)
            if found is not declared:
                value = SubtypeRow(value, found)
        else:
            r.raw(r.length())
            r.raw(1)
            element = found.attributes[0].type
            value = [self.read_sized(element, r) for _ in range(r.length())]
        if r.at != len(image):
            raise OraError(600, "image end")
        return value

    def read_sized(self, type, r):
        size = r.length()
        return self.read(type, r.raw(size)) if size else None

    def read_attributes(self, found, r):
        row = []
        for attribute in found.attributes:
            if self.is_embedded(attribute.type):
                if r.data[r.at] == 0xFD:
                    r.at += 1
                    row.append(None)
                else:
                    if r.data[r.at] == 0xFC:
                        r.raw(2)
                    row.append(self.read_attributes(self.definition(attribute.type), r))
            else:
                row.append(self.read_sized(attribute.type, r))
        return row

    # What SQL does with them

    def kept(self, type, value):
        """The value with LOBs of its own, as a row keeps it."""
        if value is None:
            return None
        if type.kind in ("clob", "blob"):
            return self.engine.lobs.store(value, type.kind)
        if type.kind != "object":
            return value
        found = self.definition_of(type, value)
        if found.kind == "opaque":
            if found.name == "ANYDATA" and value[:2] == b"\1\1":
                value = self.kept_any(value)
            return self.opaque(value) if isinstance(value, bytes) else value
        if found.kind == "object":
            row = [self.kept(each.type, part) for each, part in zip(found.attributes, value, strict=True)]
            return SubtypeRow(row, found) if isinstance(value, SubtypeRow) else row
        return [self.kept(found.attributes[0].type, part) for part in value]

    def kept_any(self, data):
        """An ANYDATA (see show_any) with a LOB of its own, if it has one."""
        kind = {112: "clob", 113: "blob"}.get(int.from_bytes(data[4:6], "big"))
        return data[:11] + self.engine.lobs.store(data[11:], kind) if kind and len(data) > 11 else data

    def store(self, image, name):
        """Checks an image on its way into a row."""
        if image is None:
            return None
        type = Type("object", name=name)
        if not find(self.catalog, name):
            return image
        actual = self.actual(type, image)
        return self.write(actual, self.kept(actual, self.read(actual, image)))

    def actual(self, type, image):
        """The type that an object's image names, which may be a subtype."""
        found = self.definition(type)
        if found.kind == "object" and not image[0] & 4:
            r = Image(image)
            r.raw(2), r.length()
            prefix = r.raw(r.length())
            return find(self.catalog, oid=prefix[1:17]).type
        return type

    def text(self, image, name):
        """A value in the words of SQL, for tests to compare."""
        if image is None:
            return None
        type = self.actual(Type("object", name=name), image)
        return self.show(type, self.read(type, image))

    def show(self, type, value):
        if value is None:
            return "NULL"
        if type.kind == "object":
            found = self.definition_of(type, value)
            if found.name == "XMLTYPE":
                return f"XMLTYPE({xml_text(value)})"
            if found.name == "ANYDATA":
                return self.show_any(value)
            types = [each.type for each in found.attributes] if found.kind == "object" else \
                [found.attributes[0].type] * len(value)
            return f"{found.name}({', '.join(map(self.show, types, value))})"
        if type.kind == "text":
            return f"'{value}'"
        if type.kind == "number":
            return f"{values.decimal(value).normalize():f}"
        if type.kind == "clob":
            return f"'{self.engine.lobs.text(value) or ''}'"
        if type.kind == "blob":
            return bytes(self.engine.lobs.open(value).data).hex().upper()
        if type.kind == "bfile":
            return "BFILENAME('{}', '{}')".format(*self.engine.lobs.file(value))
        if type.kind in ("date", "timestamp", "timestamp_ltz"):
            return str(values.moment(value))
        if type.kind == "timestamp_tz":
            return str(values.moment_tz(value))
        if type.kind == "interval_ds":
            return str(values.delta(value))
        if type.kind == "interval_ym":
            return f"{values.months(value)} months"
        if type.kind in ("float", "double"):
            return repr(values.real(value))
        return value.hex().upper()

    def show_any(self, data):
        """1, 1, flags (2), type code (2), OID and 1 (18) of a structured type, 0, length (4), image."""
        flags, code, at, type = int.from_bytes(data[2:4], "big"), int.from_bytes(data[4:6], "big"), 6, None
        if not flags & 2 or code == 110:
            type = find(self.catalog, oid=data[6:22]).type
            at = 24
        if data[at]:
            return "ANYDATA()"
        image = data[at + 5:]
        if len(image) != int.from_bytes(data[at + 1:at + 5], "big"):
            raise OraError(600, "ANYDATA length")
        kinds = {2: NUMBER, 9: TEXT, 1: TEXT, 96: TEXT, 12: Type("date"), 95: Type("raw"), 187: Type("timestamp"),
                 113: Type("blob"), 112: Type("clob"), 190: Type("interval_ds"), 189: Type("interval_ym"),
                 287: Type("text", national=True), 100: Type("float"), 101: Type("double")}
        type = type or kinds[code]
        return f"ANYDATA({self.show(type, self.read(type, image))})"

    def construct(self, name, *row):
        """NAME(value, value...)"""
        type = Type("object", name=name)
        found = self.definition(type)
        if found.kind == "object" and len(row) != len(found.attributes):
            raise OraError(2315)
        types = [each.type for each in found.attributes] if found.kind == "object" else [found.attributes[0].type] * len(row)
        return self.write(type, [
            self.read(each, value) if value is not None and each.kind == "object" and
            self.definition(each).kind != "opaque" and not self.is_open(each) else
            value.ljust(each.size) if value and each.kind == "text" and each.fixed else value
            for each, value in zip(types, row)])

    def is_open(self, type):
        """Of a type with subtypes the image says which one it is: it stays as it is."""
        found = self.definition(type)
        return found.kind == "object" and not found.final

    def xml(self, text):
        return None if text is None else self.opaque(b"\0\0\0\0\1" + text.encode())

    def any(self, code, image, name=""):
        if image is None:
            return None
        type = find(self.catalog, name) if name else None
        if code == 112:
            image = self.engine.lobs.store(image, "clob")
        image = image.encode() if isinstance(image, str) else image
        head = b"\1\1" + (512 if type else 514).to_bytes(2, "big") + code.to_bytes(2, "big")
        return self.opaque(head + (type.oid + b"\0\1" if type else b"") + b"\0" + len(image).to_bytes(4, "big") + image)

    # REFs: 0022 02 08, a number by which the server keeps the object, the OID of its type

    def refer(self, image, name):
        if image is None:
            return None
        number = next(self.catalog.numbers)
        self.catalog.persistent[number] = self.store(image, name), name
        return b"\0\x22\2\x08" + number.to_bytes(8, "big") + find(self.catalog, name).oid + bytes(8)

    def dereference(self, ref):
        found = self.catalog.persistent.get(int.from_bytes(ref[4:12], "big")) if ref else None
        return found and found[0]


class Image:
    def __init__(self, data):
        self.data, self.at = data, 0

    def raw(self, size):
        if self.at + size > len(self.data):
            raise OraError(600, "image cut short")
        self.at += size
        return self.data[self.at - size:self.at]

    def length(self):
        size = self.raw(1)[0]
        return int.from_bytes(self.raw(4), "big") if size == 0xFE else 0 if size == 0xFF else size


def xml_text(data):
    """The document in the bytes of an XMLTYPE."""
    if data[3]:
        raise OraError(600, "XMLTYPE with what only the server writes")
    return data[5:].decode()


def with_extra(image, level):
    """An XMLTYPE as newer servers send it: with 34 bytes that they don't take back."""
    if level < 15 or image is None:
        return image
    r = Image(image)
    r.raw(2), r.length()
    data = image[r.at:]
    return Codec.opaque(Codec, data[:3] + b"\x10" + data[4:5] + bytes(34) + data[5:])


# Expressions

def constructor(query, found, arguments):
    """ADDRESS('Main Street', 5) as an expression of the data store."""
    types = [each.type for each in found.attributes]
    if found.kind != "object":
        types *= len(arguments)
    given = [query.convert(value, type).sql for value, type in zip(arguments, types)]
    given += [value.sql for value in arguments[len(types):]]
    return Expression(f"construct_({', '.join([literal(found.name), *given])})", found.type)


# Blocks that clients run for themselves

SHAPE = re.compile(r"begin :1 := sys\.dbms_pickler\.get_type_shape\((.*?),.*end;", re.IGNORECASE)
TO_XML = re.compile(r"DECLARE VAL (VARCHAR2\(4000\)|CLOB) := :1; BEGIN :2 := XMLTYPE\((?:VAL|TO_CLOB\(VAL\))\); END;")
FROM_XML = "DECLARE XML SYS.XMLTYPE := :1; BEGIN :2 := XML.GetClobVal; END;"


def block(engine, text, binds, row):
    """Runs one of them; None for any other text."""
    codec = engine.codec
    if match := SHAPE.match(text):
        with_schema = match[1] == ":2"
        name = engine.load(TEXT, row[2 if with_schema else 1])
        found = find(engine.catalog, name)
        outs = [values.number(0 if found else 1)] + [None] * (1 + with_schema)
        outs += [found.oid, values.number(found.version), shape(codec, found), bytes(4) + bytes(4)] if found else [None] * 4
        gives = [True] + [False] * (1 + with_schema) + [True] * 4
    elif match := TO_XML.match(text):
        value = row[0] and (engine.lobs.text(row[0]) if match[1] == "CLOB" else row[0].decode())
        if value and not value.lstrip().startswith("<"):
            raise OraError(31011)
        outs, gives = [None, codec.xml(value)], [False, True]
    elif text == FROM_XML:
        value = row[0] and xml_text(codec.read(XMLTYPE, row[0]))
        outs, gives = [None, value and engine.lobs.temporary("clob", value)], [False, True]
    else:
        return None
    result = Result(47, 1)
    result.directions = bytes(0x10 if out else 0x20 for out in gives)
    result.outs = [[[value] if out else None for out, value in zip(gives, outs)]]
    return result


def shape(codec, found):
    """The descriptor segment of a type: its attributes as a list of entries."""
    if found.kind == "opaque":
        entries = b"\x1b" + bytes(4) + b"\x3a\x2a"
    elif found.kind == "object":
        entries = b"".join(entry(codec, each.type) for each in found.attributes) + b"\x2a"
    else:
        entries = b"\x1c" + bytes(4) + found.limit.to_bytes(4, "big") + (b"\3" if found.kind == "varray" else b"\2") + \
            b"\x2a" + entry(codec, found.attributes[0].type)
    body = b"\0\0\0" + (len(entries) + 5).to_bytes(4, "big") + entries
    head = bytes(5) + b"\3" + bytes(4) + (b"\xff" if found.kind == "opaque" else b"\0")
    return head + body + (b"\0" if found.final else b"\1") + b"\1"


def entry(codec, type):
    kind = type.kind
    if kind == "text":
        size = type.size * (2 if type.national else 1)
        return (b"\1" if type.fixed else b"\7") + size.to_bytes(2, "big") + (b"\2" if type.national else b"\1") + \
            (2000 if type.national else 0).to_bytes(2, "big")
    if kind == "number":
        if type.precision == 38 and type.scale == 0:
            return b"\x08"
        return bytes([6, type.precision, type.scale & 0xFF])
    if kind == "raw":
        return b"\x13" + type.size.to_bytes(2, "big")
    if kind in ("timestamp", "timestamp_tz", "timestamp_ltz"):
        return bytes([{"timestamp": 21, "timestamp_tz": 23, "timestamp_ltz": 33}[kind], type.scale])
    if kind in ("interval_ym", "interval_ds"):
        return bytes([24, 7 if kind == "interval_ym" else 10, type.precision, max(type.scale, 0)])
    if kind != "object":
        return bytes([{"date": 2, "reference": 9, "clob": 29, "blob": 30, "bfile": 31, "float": 37, "double": 45}[kind]])
    found = codec.definition(type)
    if found.kind == "object" and found.final:
        return b"\x27" + b"".join(entry(codec, each.type) for each in found.attributes) + b"\x28"
    return b"\x1b" + bytes(4) + {"object": b"\xfa", "opaque": b"\x3a"}.get(found.kind, b"\xfb")
