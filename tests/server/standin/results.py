"""What statements give back."""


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


def encode(type, value):
    """A value of the data store as the wire has it."""
    if value is None:
        return None
    if type.kind == "bool":
        return b"\x01\x01" if value else b"\0"
    if type.kind in ("text", "long") and type.national:
        return (value if isinstance(value, str) else value.decode()).encode("utf-16-be")
    return value.encode() if isinstance(value, str) else value
