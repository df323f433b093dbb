"""Layouts of the calls and replies that run statements.

`level` is the TTC level; the layouts grow with it.
"""

import dataclasses
import struct

from .errors import OraError
from .marshal import Reader, Writer, integer
from .results import joined

# Execute options
PARSE, BIND, DEFINE, EXECUTE, FETCH, COMMIT = 0x1, 0x8, 0x10, 0x20, 0x40, 0x100
NOT_PLSQL, BATCH_ERRORS = 0x8000, 0x80000

# Types of values on the wire
VARCHAR, NUMBER, LONG, ROWID, DATE, RAW, LONG_RAW, CHAR = 1, 2, 8, 11, 12, 23, 24, 96
BINARY_FLOAT, BINARY_DOUBLE, CURSOR, OBJECT, REFERENCE, CLOB, BLOB, BFILE = 100, 101, 102, 109, 111, 112, 113, 114
TIMESTAMP, TIMESTAMP_TZ, INTERVAL_YM, INTERVAL_DS, UROWID, TIMESTAMP_LTZ = 180, 181, 182, 183, 208, 231
BOOLEAN = 252
LOBS = range(112, 116)


@dataclasses.dataclass
class Column:
    """A column of a result as it is described. `size` counts bytes."""
    name: str
    type: int = VARCHAR
    size: int = 4000
    precision: int = 0
    scale: int = 0
    nullable: bool = True
    form: int = 0           # 1 database character set, 2 national
    char_size: int = 0
    chars: bool = False     # the length was declared in characters
    object_type: bytes = b""


@dataclasses.dataclass
class Parameter:
    """A bind or define as the client announces it."""
    type: int
    size: int
    array: int      # maximum number of elements of a PL/SQL array, else 0
    prefetch: bool  # LOB: total length and chunk size precede the locator
    form: int
    char_size: int  # LOB with prefetch: bytes of data sent along
    object_type: bytes = b""


@dataclasses.dataclass
class Execute:
    """An execute call: function 94 or 71."""
    options: int
    cursor: int
    text: str = ""
    count: int = 0
    prefetch: int = 0       # rows wanted with an execute that does not ask for any
    defines: list = dataclasses.field(default_factory=list)
    binds: list = dataclasses.field(default_factory=list)


def read_parameter(r, level):
    kind, _flags, _precision, _scale = r.u1(), r.u1(), r.u1(), r.u1()
    size, array, flags = r.u4(), r.u4(), r.u4()
    object_type = r.lf()
    if not object_type and kind in (OBJECT, REFERENCE):
        raise OraError(932, "an object type", "none")
    r.u2(), r.u2()          # its version, character set
    form, char_size = r.u1(), r.u4()
    if level >= 25:
        r.u1()
    return Parameter(kind, size, array, bool(flags & 0x2000000), form, char_size, object_type)


def read_execute(r: Reader, level):
    """Function 94, up to the first bind row."""
    call = Execute(r.u4(), r.u4())
    r.pointer()
    text = r.u4()
    r.pointer()
    settings = r.u4()
    r.pointer(), r.pointer()
    r.u4()
    call.prefetch, _longest = r.u4(), r.u4()
    r.pointer()
    binds = r.u4()
    for _ in range(5):
        r.pointer()
    r.pointer()
    defines = r.u4()
    if level >= 10:
        r.u4(), r.pointer(), r.pointer()
    if level >= 11:
        r.pointer(), r.u4(), r.pointer(), r.u4(), r.u4()
    if level >= 13:
        r.raw(3)
    if level >= 25:
        r.raw(7)
    call.text = joined(r.clr()).rstrip("\0") if text else ""
    settings = [r.u4() for _ in range(settings)]
    call.count = settings[1]
    call.defines = [read_parameter(r, level) for _ in range(defines)]
    call.binds = [read_parameter(r, level) for _ in range(binds)]
    return call


def read_execute_71(r: Reader, level):
    """Function 71, up to the first bind row."""
    call = Execute(r.u4(), r.u4())
    r.pointer()
    text = r.u4()
    r.pointer(), r.u4(), r.pointer()
    settings = r.u4()
    r.pointer(), r.u4(), r.pointer()
    r.pointer()
    defines = r.u4()
    r.pointer()
    binds = r.u4()
    call.text = joined(r.clr()).rstrip("\0") if text else ""
    call.count = [r.u4() for _ in range(settings)][1]
    call.defines = [read_parameter(r, level) for _ in range(defines)]
    call.binds = [read_parameter(r, level) for _ in range(binds)]
    return call


def write_columns(w: Writer, columns, level, combined):
    """A column list. `combined`: the statement last ran with function 94."""
    w.u(len(columns))
    if combined and columns:
        w.u1(0x4D)
    for position, c in enumerate(columns, 1):
        w.u1(c.type, 0x80, c.precision & 0xFF).u(c.scale, c.size, 0, 0x1000 if c.chars else 0).lf(c.object_type)
        w.u(0, 873 if c.form == 1 else 2000 if c.form else 0).u1(c.form).u(c.char_size)
        if level >= 25:
            w.u(0)
        w.u1(int(c.nullable), len(c.name.encode())).lf(c.name).lf(b"").lf(b"")
        if level >= 9:
            w.u(position)
        if level >= 12:
            w.u(0)


def write_description(w: Writer, columns, level, combined=True):
    """What follows the type byte of a describe message and its statement hash."""
    w.u(sum(c.size for c in columns))
    write_columns(w, columns, level, combined)
    w.lf(b"")
    if level >= 9:
        w.u(0, 8168)
    if level >= 10:
        w.u(0, 0)
    if level >= 11:
        w.lf(b"")


ROW_HEADER = b"\x06\x02" + integer(1) + integer(0) + integer(1) + integer(0) + b"\0\0"
RETURN_PARAMETERS = b"\x08" + integer(2) + integer(0) * 2 + b"\0\0\0"


def new_zone(value):
    """Return parameters that tell the client the session's time zone."""
    return Writer(b"\x08").u(0, 0, 1).lf(b"").lf(value).u(163, 0)


def write_error(w: Writer, code=0, text="", rows=0, cursor=0, offset=0, command=0, warnings=0, rowid=None, batch=()):
    """The error block that ends most replies. `batch` holds (row, code, text)."""
    w.u1(4).u(rows, code, 0, 0, cursor, offset).u1(command, 0).u(0, 0).u1(0, warnings)
    place, file, block, row = struct.unpack(">IHIH", rowid or bytes(12))
    w.u(place, file).u1(0).u(block, row)
    w.u(0).u1(0, 0).u(0, 0)
    w.lf(b"")
    for place in 1, 0:      # codes, then row numbers
        w.u(len(batch))
        if batch:
            w.u1(0xFE)
            for error in batch:
                w.u1(1).u(error[place])
            w.u1(0)
    w.u(len(batch))
    if batch:
        w.u1(0)
        for error in batch:
            w.lf(error[2]).u1(0, 0)
    if code:
        w.lf(text) if w.counted_texts else w.clr(text.encode())
