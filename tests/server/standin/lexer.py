"""Splits SQL and PL/SQL text into tokens."""

import dataclasses
import functools
import re

from .errors import OraError

TOKEN = re.compile(r"""
    (?P<blank>\s+|--[^\n]*|/\*.*?\*/)
  | (?P<quoting>[nN]?[qQ]')
  | (?P<string>[nNuU]?'(?:[^']|'')*')
  | (?P<number>(?:\d+(?:\.(?!\.)\d*)?|\.\d+)(?:[eE][+-]?\d+)?[fFdD]?(?![\w$\#]))
  | (?P<bind>:\s*(?:"[^"]+"|[\w$\#]+))
  | (?P<name>"[^"]+")
  | (?P<word>[^\W\d][\w$\#]*)
  | (?P<symbol>:=|=>|\|\||<=|>=|<>|!=|\^=|\.\.|\*\*|<<|>>|[-+*/=<>(),.;@%:\[\]?])
""", re.VERBOSE | re.DOTALL)

CLOSING = {"[": "]", "(": ")", "{": "}", "<": ">"}


@dataclasses.dataclass
class Token:
    kind: str       # word, name, string, number, bind, symbol, end
    text: str       # words in upper case, names without quotes, strings as they are meant
    start: int
    end: int
    national: bool = False


@functools.lru_cache(1000)
def tokens(text):
    """All tokens of `text`, closed by one of kind "end". The list is shared: leave it as it is."""
    result, at = [], 0
    while at < len(text):
        match = TOKEN.match(text, at)
        if not match:
            raise OraError(1756 if text[at] == "'" else 911, offset=at)
        kind, piece, start, at = match.lastgroup, match[0], at, match.end()
        if kind == "blank":
            continue
        national = piece[0] in "nN" and kind in ("string", "quoting")
        if kind == "quoting":
            end = text.find(CLOSING.get(text[at], text[at]) + "'", at + 1)
            if end < 0:
                raise OraError(1756, offset=start)
            kind, piece, at = "string", text[at + 1:end], end + 2
        elif kind == "string":
            body = piece[piece.index("'") + 1:-1].replace("''", "'")
            if piece[0] in "uU":
                national = True
                body = re.sub(r"\\([0-9A-Fa-f]{4})", lambda unit: chr(int(unit[1], 16)), body)
                body = body.encode("utf-16", "surrogatepass").decode("utf-16")
            piece = body
        elif kind == "word":
            piece = piece.upper()
        elif kind == "name":
            piece = piece[1:-1]
        elif kind == "bind":
            piece = piece[1:].strip()
            piece = piece[1:-1] if piece[0] == '"' else piece.upper()
        result.append(Token(kind, piece, start, at, national))
    result.append(Token("end", "", len(text), len(text)))
    return result


class Cursor:
    """Walks over tokens; the base of all parsers here."""

    def __init__(self, text):
        self.text = text
        self.tokens = tokens(text)
        self.at = 0

    @property
    def token(self):
        return self.tokens[self.at]

    def next(self):
        token = self.tokens[self.at]
        self.at += token.kind != "end"
        return token

    def peek(self, *texts, ahead=0):
        """Whether the next tokens are these words or symbols."""
        for place, text in enumerate(texts, self.at + ahead):
            token = self.tokens[min(place, len(self.tokens) - 1)]
            if token.text != text or token.kind not in ("word", "symbol"):
                return False
        return True

    def accept(self, *texts):
        if self.peek(*texts):
            self.at += len(texts)
            return True
        return False

    def expect(self, text, code=0):
        if not self.accept(text):
            raise OraError(code or {"(": 906, ")": 907, ",": 917}.get(text, 933), offset=self.token.start)

    def name(self, code=904):
        """An identifier."""
        token = self.next()
        if token.kind not in ("word", "name"):
            raise OraError(code, token.text, offset=token.start)
        return token.text

    def skip_group(self):
        """Steps over a parenthesised group that begins here."""
        depth = 0
        while True:
            token = self.next()
            if token.kind == "end":
                raise OraError(907, offset=token.start)
            if token.kind == "symbol":
                depth += (token.text == "(") - (token.text == ")")
            if not depth:
                return

    def find(self, *words):
        """The place of the first of `words` at this depth, or of the end of the level."""
        depth, at = 0, self.at
        while True:
            token = self.tokens[at]
            if token.kind == "end":
                return at
            if token.kind == "symbol" and token.text in "()":
                depth += 1 if token.text == "(" else -1
                if depth < 0:
                    return at
            elif not depth and token.kind in ("word", "symbol") and token.text in words:
                return at
            at += 1
