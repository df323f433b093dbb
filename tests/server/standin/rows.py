"""Rows of a result as the client reads them.

How a value is written depends on the column's type and on how the statement
last ran: with function 94 the columns tell the form and there are no
indicators; with function 71 the defines tell it and an indicator follows.
"""

import struct

from .marshal import Writer, clr, integer
from .messages import BOOLEAN, CURSOR, LOBS, LONG, LONG_RAW, OBJECT, ROWID, write_description
from .objects import with_extra
from .results import encode, to_surrogates
from .sqltypes import KINDS, Type

COMBINED, SEPARATE, REDEFINED = "94", "71", "71 after 94"


def write_rowid(image):
    """Object, file, 0, block, row."""
    if image is None:
        return b"\0"
    place, file, block, row = struct.unpack(">IHIH", image)
    return b"\x01" + integer(place) + integer(file) + b"\0" + integer(block) + integer(row)


def write_object(image):
    """Three identifiers, which are left out here, a version and the image."""
    w = Writer().lf(b"").lf(b"").lf(b"").u(0, len(image or b""), 1)
    return bytes(w.clr(image) if image else w)


def nothing(value):
    """The value of a column that is described with size 0, which can only be NULL."""
    if value is not None:
        raise ValueError("a value in a column without a size")
    return b""


class RowWriter:
    """Writes the rows of one cursor. `statements` opens LOBs and registers cursors."""

    def __init__(self, statements, result, defines, mode):
        self.statements, self.mode = statements, mode
        self.last = None                # the row before, for values that repeat
        self.writers = [self.writer(column, type, defines[place] if place < len(defines) else None)
                        for place, (column, type) in enumerate(zip(result.columns, result.types))]
        self.repeats = [column.type not in LOBS and column.type not in (LONG, LONG_RAW, CURSOR)
                        for column in result.columns]

    def writer(self, column, type, define):
        """A function from a value of the data store to bytes."""
        engine = self.statements.engine
        convert = None
        kind = column.type
        if self.mode == COMBINED and column.size == 0 and kind not in (LONG, LONG_RAW):
            return nothing
        if self.mode != COMBINED and define and define.type != column.type:
            wanted = Type(KINDS.get(define.type, type.kind), define.size, national=define.form == 2)
            kind = define.type
            if wanted.kind != type.kind or wanted.national != type.national:
                source, type = type, wanted

                def convert(value):
                    return engine.converted(source, wanted, engine.loaded(source, value))
        if kind == ROWID:
            write = write_rowid
        elif kind == OBJECT:
            write = write_object if type.name != "XMLTYPE" else \
                lambda image: write_object(with_extra(image, self.statements.level))
        elif kind in LOBS:
            write = self.lob_writer(define)
        elif kind == CURSOR:
            write = self.statements.write_cursor
        elif kind == BOOLEAN or getattr(type, "national", False) or convert:
            def write(value):
                return clr(encode(type, value))
        elif engine.surrogates and type.kind in ("text", "long"):
            def write(value):
                return clr(to_surrogates(value))
        else:
            write = clr
        tail = {COMBINED: 2, SEPARATE: 1, REDEFINED: 2}[self.mode] if kind in (LONG, LONG_RAW) else \
            int(self.mode != COMBINED)
        if not tail and not convert:
            return write

        def whole(value):
            value = convert(value) if convert and value is not None else value
            return write(value) + (b"\x81\x01" if value is None else b"\0") + b"\0" * (tail - 1)
        return whole

    def lob_writer(self, define):
        lobs, wide = self.statements.engine.lobs, self.statements.engine.lobs.wide

        def write(locator):
            if locator is None:
                return b"\0"
            w = Writer().u(len(locator))
            if define and define.prefetch:
                lob = lobs.open(locator)
                w.u(lob.length(), 8060 // lob.unit)
                if define.char_size:
                    # So many bytes, whatever the unit of the length is.
                    data = lob.read(1, define.char_size // (lob.unit if wide else 1))
                    if lob.kind == "clob":
                        if wide:
                            w.u1(1).u(2000)
                        else:
                            # The text is the client's, the character set that is told the database's own.
                            w.u1(1).u(self.statements.engine.charset)
                            data = data.decode("utf-16-be", "replace").encode()[:define.char_size]
                            data = data.decode("utf-8", "ignore").encode()
                        w.u1(1)
                    w.clr(data)
            return bytes(w.clr(locator))
        return write

    def write(self, row):
        """One row, with a bit vector before it when values repeat."""
        last, self.last = self.last, row
        if last and row != last and len(row) > 1 or row == last:
            same = [repeats and value == before for repeats, value, before in zip(self.repeats, row, last)]
            if any(same):
                vector = bytearray((len(row) + 7) // 8)
                for place, kept in enumerate(same):
                    if not kept:
                        vector[place >> 3] |= 1 << (place & 7)
                sent = [write(value) for write, value, kept in zip(self.writers, row, same) if not kept]
                return b"".join([b"\x15", integer(len(sent)), vector, b"\x07", *sent])
        return b"".join([b"\x07", *[write(value) for write, value in zip(self.writers, row)]])


def write_cursor_description(columns, level):
    """The columns of a REF cursor, before its number."""
    w = Writer().u1(1)
    write_description(w, columns, level)
    return bytes(w)
