"""Results and inserts that cost the server next to nothing, so that the client is what is measured.

    SELECT * FROM bench_rows(1000000)           four columns: ID, NAME, AMOUNT, CREATED
    SELECT * FROM bench_rows(1000000, 'nntds')  columns C1, C2 ... by letter, see KINDS
    INSERT INTO bench_sink VALUES (:1, :2 ...)  any number of binds; the rows are counted, not kept

A thousand rows are encoded once and sent again and again.
"""

import datetime
import functools
import re
from decimal import Decimal

from . import values
from .marshal import clr
from .results import Result
from .sqltypes import DATE, DOUBLE, TIMESTAMP, Type

QUERY = re.compile(r"\s*SELECT\s+\*\s+FROM\s+BENCH_ROWS\s*\(\s*(\d+)\s*(?:,\s*'(\w+)'\s*)?\)\s*;?\s*", re.IGNORECASE)
SINK = re.compile(r"\s*INSERT\s+INTO\s+BENCH_SINK\b", re.IGNORECASE)
START = datetime.datetime(2020, 1, 1)
ROWS = 1000

# By letter: the type and the value of row n
KINDS = {
    "n": (Type("number", precision=10, scale=0), lambda n: values.number(n)),
    "p": (Type("number", precision=12, scale=2), lambda n: values.number(Decimal(n * 7919 % 10000000) / 100)),
    "t": (Type("text", 30), lambda n: f"name of row {n:06}".encode()),
    "l": (Type("text", 400), lambda n: (f"{n:06} " * 40).encode()),
    "d": (DATE, lambda n: values.date(START + datetime.timedelta(seconds=n * 4321))),
    "s": (TIMESTAMP, lambda n: values.timestamp(START + datetime.timedelta(seconds=n * 4321, microseconds=n))),
    "f": (DOUBLE, lambda n: values.binary(n / 7, 8)),
    "r": (Type("raw", 16), lambda n: n.to_bytes(16, "big")),
    # What Python has no form for: a text that is no UTF-8, and the 15th of March 44 BC in row 2
    "x": (Type("text", 30), lambda n: b"K\xe4se"),
    "b": (TIMESTAMP, lambda n: bytes([100, 56, 3, 15, 1, 1, 1]) if n == 2 else values.timestamp(START)),
}


@functools.lru_cache
def encoded(kinds):
    """The rows as (value images, messages)."""
    rows = [[KINDS[kind][1](n) for kind in kinds] for n in range(1, ROWS + 1)]
    return rows, [b"\x07" + b"".join(map(clr, row)) for row in rows]


@functools.lru_cache(64)
def messages(kinds, start, count):
    """`count` row messages from row `start` on, in one piece."""
    pieces = encoded(kinds)[1]
    rounds = (start + count) // ROWS + 1
    return b"".join((pieces * rounds)[start:start + count])


class Rows(Result):
    """`count` rows; `take` gives them as they are sent."""

    def __init__(self, count, kinds):
        named = not kinds
        kinds = kinds or "ntpd"
        names = ["ID", "NAME", "AMOUNT", "CREATED"] if named else [f"C{n}" for n in range(1, len(kinds) + 1)]
        types = [KINDS[kind][0] for kind in kinds]
        super().__init__(3, columns=[type.column(name) for type, name in zip(types, names)], types=types)
        self.kinds, self.left, self.at = kinds, count, 0

    def take(self, count):
        count = min(count, self.left)
        self.left -= count
        start, self.at = self.at, (self.at + count) % ROWS
        return count, messages(self.kinds, start, count)


def query(text):
    """The rows that a bench query asks for, or None for any other text."""
    match = QUERY.fullmatch(text)
    return Rows(int(match[1]), (match[2] or "").lower()) if match else None
