"""Typed values inside TTC messages.

    U1    one byte
    U     an integer: count byte, then that many big-endian bytes. 0 is the
          single byte 00; bit 7 of the count marks a negative value
    CLR   a byte string: 00 is empty, 01-FC a length and its bytes, FE starts
          chunks (length byte 01-FF and bytes) that end with 00
    LF    a length field: U length, then the CLR form only when it is not 0
"""


class ProtocolError(Exception):
    """The peer sent something that the layouts do not allow."""


def integer(value):
    """The U form of an integer."""
    if 0 <= value < 256:
        return _SMALL[value]
    size = (abs(value).bit_length() + 7) // 8
    return bytes([size | (0x80 if value < 0 else 0)]) + abs(value).to_bytes(size, "big")


_SMALL = [b"\0"] + [bytes([1, n]) for n in range(1, 256)]


def clr(data):
    """The CLR form of a byte string; None and b'' are both the single byte 0."""
    if not data:
        return b"\0"
    if len(data) <= 252:
        return bytes([len(data)]) + data
    chunks = [b"\xfe"]
    for start in range(0, len(data), 255):
        chunk = data[start:start + 255]
        chunks += [bytes([len(chunk)]), chunk]
    chunks.append(b"\0")
    return b"".join(chunks)


class Writer(bytearray):
    """A message under construction."""

    counted_texts = False   # error texts with a length field, see options.py

    def u1(self, *values):
        self.extend(values)
        return self

    def u(self, *values):
        for value in values:
            self.extend(integer(value))
        return self

    def clr(self, data):
        self.extend(clr(data))
        return self

    def lf(self, data):
        if isinstance(data, str):
            data = data.encode()
        self.extend(integer(len(data or b"")))
        if data:
            self.extend(clr(data))
        return self


class Reader:
    """Reads typed values from a stream of DATA payloads.

    `more` returns the next payload; values may be cut anywhere.
    """

    def __init__(self, more):
        self.more = more
        self.data = b""
        self.at = 0

    def raw(self, count):
        end = self.at + count
        if end > len(self.data):
            pieces = [self.data[self.at:]]
            have = len(pieces[0])
            while have < count:
                pieces.append(self.more())
                have += len(pieces[-1])
            self.data = b"".join(pieces)
            self.at, end = 0, count
        result = self.data[self.at:end]
        self.at = end
        return result

    def u1(self):
        if self.at < len(self.data):
            self.at += 1
            return self.data[self.at - 1]
        return self.raw(1)[0]

    pointer = u1    # a byte that says whether something follows later

    hash_length = u1    # of the bytes that open a description

    def u(self):
        count = self.u1()
        if not count:
            return 0
        if count & 0x7F > 8:
            raise ProtocolError(f"integer of {count & 0x7F} bytes")
        value = int.from_bytes(self.raw(count & 0x7F), "big")
        return -value if count & 0x80 else value

    u2 = u4 = scale = u

    def clr(self):
        length = self.u1()
        if length <= 252:
            return self.raw(length)
        if length == 255:
            return b""
        if length == 253:
            raise ProtocolError("byte string with length 253")
        chunks = []
        while length := self.u1():
            chunks.append(self.raw(length))
        return b"".join(chunks)

    def lf(self):
        return self.clr() if self.u4() else b""

    def skip_rows(self, rows, width):
        """Steps over bind rows of `width` plain values, as fast as it goes."""
        data, at = self.data, self.at
        end = len(data)
        for _ in range(rows):
            at += 1
            for _ in range(width):
                while at >= end:
                    at -= end
                    data = self.more()
                    end = len(data)
                if (length := data[at]) < 253:
                    at += length + 1
                    continue
                self.data, self.at = data, at       # a long value
                self.clr()
                data, at, end = self.data, self.at, len(self.data)
        while at > end:
            at -= end
            data = self.more()
            end = len(data)
        self.data, self.at = data, at

    error_text = clr

    def skip(self, pattern):
        """Reads fixed bytes of a call and insists on them."""
        found = self.raw(len(pattern))
        if found != pattern:
            raise ProtocolError(f"expected {pattern.hex()}, got {found.hex()}")

    def drop(self):
        """Forgets what was received and not read."""
        self.data, self.at = b"", 0

    def empty(self):
        return self.at >= len(self.data)
