"""Errors with their ORA- codes."""

TEXTS = {
    1: "unique constraint ({}) violated",
    900: "invalid SQL statement",
    904: "{}: invalid identifier",
    942: "table or view does not exist",
    1001: "invalid cursor",
    1012: "not logged on",
    1013: "user requested cancel of current operation",
    1017: "invalid username/password; logon denied",
    1403: "no data found",
}


class OraError(Exception):
    """An error that the client is told of: code, text and parse offset."""

    def __init__(self, code, *details, offset=0, text=None):
        self.code = code
        self.offset = offset
        self.text = text or f"ORA-{code:05}: {TEXTS[code].format(*details)}\n"
        super().__init__(self.text.strip())
