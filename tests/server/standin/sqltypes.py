"""SQL types: how they are declared, described and converted.

A value of every type has one form in the data store (see values.py): text is
TEXT, conditions are SQLite's own integers, all others are the bytes of the wire.
"""

import dataclasses

from . import messages
from .messages import Column


@dataclasses.dataclass(frozen=True)
class Type:
    kind: str               # a key of WIRE, or "bool" for conditions
    size: int = 0           # text: as declared, in characters when `chars`; raw: bytes
    precision: int = 0
    scale: int = -127       # number: -127 when none was declared
    national: bool = False
    chars: bool = False
    fixed: bool = False     # CHAR and NCHAR: padded with blanks
    name: str = ""          # of an object type, or the one that a REF leads to
    oid: bytes = b""

    def column(self, name, nullable=True):
        """The description of a result column of this type."""
        code, size = WIRE[self.kind]
        column = Column(name, code, size, nullable=nullable)
        if self.kind == "text":
            column.type = messages.CHAR if self.fixed else messages.VARCHAR
            width = 2 if self.national else 4 if self.chars else 1
            column.size = min(self.size * width, 32767)
            column.char_size = self.size if self.national or self.chars else column.size
            column.chars = self.chars or self.national
            column.form = 2 if self.national else 1
        elif self.kind == "number":
            column.precision, column.scale = self.precision, self.scale
        elif self.kind == "raw":
            column.size = self.size
        elif self.kind in ("object", "reference"):
            column.object_type = self.oid or bytes(15) + b"\1"
        elif self.kind in ("clob", "long"):
            column.form = 2 if self.national else 1
        elif self.kind in ("timestamp", "timestamp_tz", "timestamp_ltz", "interval_ym", "interval_ds"):
            column.precision, column.scale = self.precision, max(self.scale, 0)
        return column


# By kind: type on the wire, size described
WIRE = {
    "text": (messages.VARCHAR, 4000), "number": (messages.NUMBER, 22), "date": (messages.DATE, 7),
    "timestamp": (messages.TIMESTAMP, 11), "timestamp_tz": (messages.TIMESTAMP_TZ, 13),
    "timestamp_ltz": (messages.TIMESTAMP_LTZ, 11),
    "interval_ym": (messages.INTERVAL_YM, 5), "interval_ds": (messages.INTERVAL_DS, 11),
    "raw": (messages.RAW, 2000), "long": (messages.LONG, 0), "long_raw": (messages.LONG_RAW, 0),
    "clob": (messages.CLOB, 4000), "blob": (messages.BLOB, 4000), "bfile": (messages.BFILE, 530),
    "rowid": (messages.ROWID, 10), "object": (messages.OBJECT, 2000), "reference": (messages.REFERENCE, 36),
    "float": (messages.BINARY_FLOAT, 4), "double": (messages.BINARY_DOUBLE, 8),
    "cursor": (messages.CURSOR, 1), "bool": (messages.BOOLEAN, 1),
}

# By type on the wire: the kind of a bind value
KINDS = {code: kind for kind, (code, _) in WIRE.items()}
KINDS |= {messages.CHAR: "text", 5: "text", 9: "text", 97: "text", 6: "number", 3: "number", 104: "text", 208: "text"}

NUMBER = Type("number")
INTEGER = Type("number", precision=38, scale=0)
TEXT = Type("text", 4000)
DATE = Type("date")
TIMESTAMP = Type("timestamp", scale=6)
TIMESTAMP_TZ = Type("timestamp_tz", scale=6)
INTERVAL_DS = Type("interval_ds", precision=2, scale=6)
INTERVAL_YM = Type("interval_ym", precision=2, scale=0)
ROWID = Type("rowid")
RAW = Type("raw", 2000)
CLOB = Type("clob")
BLOB = Type("blob")
BFILE = Type("bfile")
OBJECT = Type("object")      # of any object type, collections among them
XMLTYPE = Type("object", name="XMLTYPE", oid=bytes(15) + b"\2")
ANYDATA = Type("object", name="ANYDATA", oid=bytes(15) + b"\3")
DOUBLE = Type("double")
BOOL = Type("bool")
CURSOR = Type("cursor")

# Names without arguments of their own
SIMPLE = {
    "INTEGER": INTEGER, "INT": INTEGER, "SMALLINT": INTEGER, "PLS_INTEGER": INTEGER, "BINARY_INTEGER": INTEGER,
    "POSITIVE": INTEGER, "NATURAL": INTEGER,
    "REAL": Type("number", precision=63), "DATE": DATE, "CLOB": CLOB, "NCLOB": Type("clob", national=True),
    "BLOB": BLOB, "ROWID": ROWID, "BINARY_FLOAT": Type("float"), "BINARY_DOUBLE": DOUBLE, "BOOLEAN": BOOL,
    "SYS_REFCURSOR": CURSOR, "STRING": TEXT, "UROWID": ROWID, "BFILE": BFILE, "XMLTYPE": XMLTYPE, "ANYDATA": ANYDATA,
}


def unify(types):
    """The type that can hold values of all `types`; None for NULL alone."""
    types = [type for type in types if type]
    if not types:
        return None
    kinds = {type.kind for type in types}
    for kind in "clob", "blob":
        if kind in kinds:
            return Type(kind)
    if kinds == {"text"}:
        return Type("text", max(type.size for type in types), national=any(type.national for type in types),
                    chars=any(type.chars for type in types),
                    fixed=len({(type.size, type.fixed) for type in types}) == 1 and types[0].fixed)
    if len(kinds) == 1:
        return types[0] if len(set(types)) == 1 else Type(types[0].kind, max(type.size for type in types),
                                                          scale=max(type.scale for type in types))
    for kind in "text", "double", "float", "timestamp_tz", "timestamp_ltz", "timestamp", "date":
        if kind in kinds:
            return Type(kind, 4000 if kind == "text" else 0, scale=6)
    return types[0]
