"""Large objects: their locators and their data.

A locator is 40 bytes: the length of the rest (0026), 01, kind, flags, number.
Byte 4 bit 7 and byte 7 bit 0 mark a temporary LOB. Byte 6 bit 7 says that the
characters of a CLOB travel as UTF-16, as they do from any database with a
character set of varying width.

Data is kept in the table "~lobs" by number, that of temporary LOBs in memory.
A CLOB is kept as UTF-16 (big-endian): its offsets count 16-bit units.
"""

import itertools

from .errors import OraError

KINDS = {"clob": 1, "blob": 2}

# The files that BFILEs can name, by the alias of the directory and their own name.
FILES = {("DOCS", "readme.txt"): bytes(range(256)) * 300}


class Lob:
    def __init__(self, number, kind, data, temporary, national=False):
        self.number, self.kind, self.data, self.temporary = number, kind, data, temporary
        self.national = national
        self.changed = False

    @property
    def unit(self):
        return 2 if self.kind == "clob" else 1

    def length(self):
        return len(self.data) // self.unit

    def read(self, offset, amount):
        """`amount` units from the 1-based `offset`."""
        start = (offset - 1) * self.unit
        return bytes(self.data[start:start + amount * self.unit])

    def write(self, offset, data):
        start = (offset - 1) * self.unit
        if start > len(self.data):
            self.data += (b"\0 " if self.unit == 2 else b"\0") * ((start - len(self.data)) // self.unit)
        self.data[start:start + len(data)] = data
        self.changed = True

    def trim(self, length):
        del self.data[length * self.unit:]
        self.changed = True


class Lobs:
    """The LOBs that one session works with."""

    numbers = itertools.count(1)        # for all sessions

    def __init__(self, engine, wide):
        self.engine = engine
        self.wide = wide
        self.loaded = {}                # by number, until the next statement
        self.temporaries = {}

    def locator(self, lob):
        flags = (0x80, 0, 0x80 if self.wide and lob.kind == "clob" else 0, 1) if lob.temporary else \
            (0, 0, 0x80 if self.wide and lob.kind == "clob" else 0, 0)
        return b"\0\x26\0\x01" + bytes([flags[0], KINDS[lob.kind], flags[2], flags[3]]) + \
            lob.number.to_bytes(8, "big") + bytes(23) + bytes([lob.national])

    @staticmethod
    def file(locator):
        """What a BFILE's locator names, or None for another locator."""
        if locator[5] != 8:
            return None
        size = int.from_bytes(locator[16:18], "big")
        names = locator[18:18 + size], locator[20 + size:20 + size + int.from_bytes(locator[18 + size:20 + size], "big")]
        return names[0].decode(), names[1].decode()

    def open(self, locator):
        """The LOB behind a locator."""
        if name := self.file(locator):
            if name not in FILES:
                raise OraError(22288)
            return Lob(0, "blob", FILES[name], False)
        number = int.from_bytes(locator[8:16], "big")
        if locator[4] & 0x80:
            if number not in self.temporaries:
                raise OraError(22275)
            return self.temporaries[number]
        if number not in self.loaded:
            row = self.engine.db.execute('SELECT data FROM "~lobs" WHERE number = ?', (number,)).fetchone()
            if not row:
                raise OraError(22275)
            kind = "clob" if locator[5] == KINDS["clob"] else "blob"
            self.loaded[number] = Lob(number, kind, bytearray(row[0]), False, bool(locator[39]))
        return self.loaded[number]

    def temporary(self, kind, data=b"", national=False):
        """The locator of a new temporary LOB."""
        lob = Lob(next(self.numbers), kind, bytearray(self.encode(data)), True, national)
        self.temporaries[lob.number] = lob
        return self.locator(lob)

    @staticmethod
    def encode(data):
        return data.encode("utf-16-be") if isinstance(data, str) else data

    def keep(self, data):
        """Text as a CLOB that isn't national keeps it; a piece may begin or end inside of a pair."""
        if self.engine.encoding == "utf-8":
            return data
        return self.engine.own.keep(data.decode("utf-16-be", "surrogatepass")).encode("utf-16-be")

    def free(self, locator):
        self.temporaries.pop(int.from_bytes(locator[8:16], "big"), None)

    def text(self, locator):
        return self.open(locator).data.decode("utf-16-be", "replace") or None

    def store(self, value, kind, national=False):
        """A copy for a row: `value` is text, bytes or a locator."""
        if value is None:
            return None
        if isinstance(value, bytes) and len(value) == 40 and value[:4] == b"\0\x26\0\x01":
            value = bytes(self.open(value).data)
        value = self.encode(value)
        if kind == "clob" and not national:
            value = self.keep(value)
        lob = Lob(next(self.numbers), kind, bytearray(value), False, bool(national))
        lob.changed = True
        self.loaded[lob.number] = lob
        return self.locator(lob)

    def flush(self):
        """Writes changed data into the transaction and forgets what was loaded."""
        changed = [(lob.number, bytes(lob.data)) for lob in self.loaded.values() if lob.changed]
        if changed:
            self.engine.db.executemany('INSERT OR REPLACE INTO "~lobs" VALUES (?, ?)', changed)
        self.loaded.clear()
