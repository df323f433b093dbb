"""What statements give back."""

import re


class Result:
    """What a statement gives: `columns` and `rows` of a query, `outs` of binds that take values."""

    def __init__(self, command, count=0, columns=(), rows=(), types=()):
        self.command, self.count, self.columns, self.types = command, count, list(columns), list(types)
        self.rows = iter(rows)
        self.directions = b""   # by bind: 20 in, 10 out, 30 both (hexadecimal)
        self.outs = []          # for each iteration, by bind: None or a list of values
        self.rowid = None
        self.batch = []         # (row, code, text) of rows that failed
        self.results = []       # cursors returned on their own


def to_surrogates(text):
    """UTF-8 as the character set UTF8 (871) has it: characters beyond U+FFFF are two surrogates."""
    if not text or max(text) < 0xF0:
        return text
    wide = text.decode().encode("utf-16-be")
    return "".join(chr(int.from_bytes(wide[at:at + 2], "big")) for at in range(0, len(wide), 2)).encode(errors="surrogatepass")


def joined(data):
    """A text in UTF-8 of either form."""
    return data.decode(errors="surrogatepass").encode("utf-16", "surrogatepass").decode("utf-16")


def from_surrogates(data):
    """The text; a character of four bytes is none there."""
    return joined(re.sub(rb"[\xF0-\xF4]...", b"????", data, flags=re.DOTALL))


def encode(type, value):
    """A value of the data store as the wire has it."""
    if value is None:
        return None
    if type.kind == "bool":
        return b"\x01\x01" if value else b"\0"
    if type.kind in ("text", "long") and type.national:
        return (value if isinstance(value, str) else value.decode()).encode("utf-16-be")
    return value.encode() if isinstance(value, str) else value
