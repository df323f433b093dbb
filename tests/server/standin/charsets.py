"""The character sets that a database can have: what they keep of a text, and how long it is in them."""

import dataclasses


@dataclasses.dataclass(frozen=True)
class Charset:
    name: str           # as the dictionary has it
    encoding: str       # Python's name; UTF-8 keeps all characters
    widest: int         # bytes of a character

    def keep(self, text):
        """The text without what the set lacks."""
        return text if self.encoding == "utf-8" else text.encode(self.encoding, "replace").decode(self.encoding)

    def size(self, text):
        """Its bytes. The set UTF8 has two surrogates of three bytes for a character beyond U+FFFF."""
        return len(text.encode(self.encoding)) + 2 * (beyond(text) if self.name == "UTF8" else 0)


def beyond(text):
    """How many characters take two units of UTF-16."""
    return sum(character > "\uffff" for character in text)


CHARSETS = {
    873: Charset("AL32UTF8", "utf-8", 4), 871: Charset("UTF8", "utf-8", 3),
    1: Charset("US7ASCII", "ascii", 1), 31: Charset("WE8ISO8859P1", "latin-1", 1),
    32: Charset("EE8ISO8859P2", "iso8859-2", 1), 35: Charset("CL8ISO8859P5", "iso8859-5", 1),
    171: Charset("CL8MSWIN1251", "cp1251", 1), 178: Charset("WE8MSWIN1252", "cp1252", 1),
    830: Charset("JA16EUC", "euc-jp", 3), 832: Charset("JA16SJIS", "shift-jis", 2),
    846: Charset("KO16MSWIN949", "cp949", 2), 852: Charset("ZHS16GBK", "gbk", 2),
    854: Charset("ZHS32GB18030", "gb18030", 4), 865: Charset("ZHT16BIG5", "big5", 2),
}
