"""A small client to test the stand-in with: the other side of its layouts."""

import hashlib
import os
import socket
import struct

from standin import services
from standin.crypto import aes_decrypt, aes_encrypt, pad, pbkdf2, unpad
from standin.marshal import Reader, Writer


class ServerError(Exception):
    def __init__(self, code, text):
        super().__init__(text)
        self.code = code


class Client:
    def __init__(self, port, level=18, service="orcl", user="scott", password="tiger", sdu=8192):
        self.level, self.markers, self.sealer = level, 0, None
        self.sock = socket.create_connection(("127.0.0.1", port))
        self.reader = Reader(self.receive_data)
        self.cursor = self.command = self.count = 0
        self.columns, self.rows, self.outs = [], [], []
        self.connect(service, sdu)
        self.negotiate()
        if user:
            self.log_on(user, password)

    def __del__(self):
        if hasattr(self, "sock"):
            self.sock.close()

    # Packets

    def exactly(self, count):
        data = b""
        while len(data) < count:
            piece = self.sock.recv(count - len(data))
            if not piece:
                raise ConnectionError("closed by the server")
            data += piece
        return data

    def receive(self):
        length, _, kind, _, _ = struct.unpack(">HHBBH", self.exactly(8))
        return kind, self.exactly(length - 8)

    def send(self, kind, body):
        self.sock.sendall(struct.pack(">HHBBH", len(body) + 8, 0, kind, 0, 0) + body)

    def receive_data(self):
        marker = False
        while True:
            kind, body = self.receive()
            if kind == 12:
                marker = True
                self.markers += 1
                self.send(12, b"\x01\x00\x02")
                while body[2] != 2:
                    kind, body = self.receive()
                if self.sealer:
                    self.sealer.reset()
                continue
            assert kind == 6, kind
            if len(body) > 2:
                return self.sealer.open(body[2:]) if self.sealer else body[2:]

    def call(self, *parts):
        assert self.reader.empty(), "bytes left of the reply before"
        data = b"".join(map(bytes, parts))
        for start in range(0, len(data), 8000):
            piece = data[start:start + 8000]
            self.send(6, b"\0\0" + (self.sealer.seal(piece) if self.sealer else piece))

    # Up to the logon

    def connect(self, service, sdu):
        text = (f"(DESCRIPTION=(ADDRESS=(PROTOCOL=TCP)(HOST=127.0.0.1)(PORT=1521))(CONNECT_DATA=(SERVICE_NAME={service})"
                "(CID=(PROGRAM=test)(HOST=test)(USER=test))))").encode()
        while True:
            head = struct.pack(">12HIBB24x", 314, 300, 0, sdu, 32767, 0x4F98, 0, 1, len(text), 58, 0, 0, 0, 1, 1)[:50]
            self.send(1, head + text)
            self.kind, self.answer = self.receive()
            if self.kind != 11:
                break
        if self.kind != 2:
            raise ConnectionError(f"packet {self.kind}: {self.answer}")
        if self.answer[14] & 1 and not self.answer[14] & 4:
            self.negotiate_services()

    def negotiate_services(self):
        """Offers all algorithms and takes what the server chooses."""
        version = b"\x0a\x20\0\0"
        offers = services.write_services(version, [
            (4, [(1, bytes(8)), (1, services.MAGIC + b"\0\3\0\0\0\4\0\4\0\1\0\2\0\3")], 0),
            (1, [(3, b"\xe0\xe1"), (6, b"\xfc\xff")], 0),
            (2, [(1, b"\x00\x11\x10\x0f"), (2, b"\x01")], 0), (3, [(1, b"\x00\x04\x06\x05")], 0)])
        self.send(6, b"\0\0" + offers)
        answer = services.read_services(self.receive_data())
        encryption, integrity = answer[2][1][0], answer[3][1][0]
        if len(answer[3]) == 8:
            _, _, generator, prime, public, material = answer[3][2:]
            secret, modulus = int.from_bytes(os.urandom(len(prime)), "big"), int.from_bytes(prime, "big")
            mine = pow(int.from_bytes(generator, "big"), secret, modulus).to_bytes(len(prime), "big")
            shared = pow(int.from_bytes(public, "big"), secret, modulus).to_bytes(len(prime), "big")
            packet = struct.pack(">4sHIHBHHIHH", services.MAGIC, 25 + len(mine), 0, 1, 0, 3, 1, 0, len(mine), 1) + mine
            self.send(6, b"\0\0" + packet)
            self.sealer = services.Sealer(shared, encryption, integrity, material, client=True)

    def negotiate(self):
        r, level = self.reader, self.level
        self.call(b"\x01\x06\x05\x04\x03\x02\x01\x00NET_TTC-8.1.0\0")
        assert r.raw(3)[:2] == b"\x01\x06"
        while r.u1():
            pass
        assert r.raw(2) == b"\x69\x03"
        r.u1()
        r.raw(5 * int.from_bytes(r.raw(2), "little"))
        national = r.raw(int.from_bytes(r.raw(2), "big"))
        at = 9 + national[5] + national[6]
        assert national[at:at + 2] == b"\x07\xd0"
        self.capabilities = r.raw(r.u1())
        r.raw(r.u1())
        assert self.capabilities[7] == level - 6, self.capabilities
        width = 2 if level >= 13 else 1
        table = b"".join(n.to_bytes(width, "big") for n in (1, 1, 1, 0, 2, 2, 10, 0, 13, 0, 96, 96, 1, 0, 0))
        zone = b"\x80\0\0\0\x3c\x3c\0\x80" + bytes(6) + b"\x12"
        self.call(b"\x02\x69\x03\x69\x03\x02\x26" + bytes(38) + b"\x07" + bytes(7),
                  zone + b"\xd0\x07" if level >= 13 else b"", table)
        assert r.u1() == 2
        if level >= 13:
            assert r.raw(15) == zone
        assert r.raw(len(table)) == table

    def header(self, function):
        return Writer().u1(3, function, 0, *([0] if self.level >= 25 else []))

    def auth(self, function, user, pairs):
        w = self.header(function).u1(1).u(len(user), 0x101).u1(1).u(len(pairs)).u1(1, 1).clr(user.encode())
        for name, value in pairs.items():
            w.lf(name).lf(value).u(0)
        self.call(w)
        found, r = {}, self.reader
        while (kind := r.u1()) == 8:
            for _ in range(r.u()):
                name = r.lf().decode()
                found[name] = r.lf().decode(), r.u()
        assert kind == 4
        self.read_error()
        return found

    def log_on(self, user, password, new_password=""):
        found = self.auth(0x76, user, {"AUTH_TERMINAL": "UNKNOWN"})
        salt, verifier = found["AUTH_VFR_DATA"]
        salt, secret, padded = bytes.fromhex(salt), password.encode(), False
        if verifier == 18453:
            speedy = pbkdf2(secret, salt + b"AUTH_PBKDF2_SPEEDY_KEY", int(found["AUTH_PBKDF2_VGEN_COUNT"][0]), 64)
            key = hashlib.sha512(speedy + salt).digest()[:32]
        else:
            key = hashlib.sha1(secret + salt).digest() + bytes(4)
            padded = not self.capabilities[4] & 2
        server_key = aes_decrypt(key, bytes.fromhex(found["AUTH_SESSKEY"][0]))
        server_key = unpad(server_key) or server_key if padded else server_key
        mine = os.urandom(len(server_key))
        nonce = os.urandom(16)
        pairs = {"AUTH_SESSKEY": aes_encrypt(key, pad(mine) if padded else mine).hex().upper()}
        if verifier == 18453:
            both = (mine + server_key).hex().upper().encode()
            self.key = pbkdf2(both, bytes.fromhex(found["AUTH_PBKDF2_CSK_SALT"][0]), 3, 32)
            pairs["AUTH_PBKDF2_SPEEDY_KEY"] = aes_encrypt(self.key, nonce + speedy).hex().upper()
        else:
            mixed = bytes(a ^ b for a, b in zip(server_key[16:40], mine[16:40]))
            self.key = (hashlib.md5(mixed[:16]).digest() + hashlib.md5(mixed[16:]).digest())[:24]
        pairs["AUTH_PASSWORD"] = aes_encrypt(self.key, pad(nonce + secret)).hex().upper()
        if new_password:
            pairs["AUTH_NEWPASSWORD"] = aes_encrypt(self.key, pad(nonce + new_password.encode())).hex().upper()
        self.auth(0x73, user, pairs)
        if self.sealer:
            self.sealer.mix(self.key)

    def version(self):
        self.call(self.header(59).u1(1).u(256).u1(1, 1, *([0] if self.level >= 25 else [])))
        assert self.reader.u1() == 8
        banner, number = self.reader.lf().decode(), self.reader.u()
        assert self.reader.u1() == 9
        return banner, number

    # Statements

    def execute(self, text="", binds=(), rows=(), options=0, cursor=0, count=None, defines=()):
        """Function 94. `binds` holds (type, size) or (type, size, array); `rows` wire values."""
        word = text.lstrip(" (")[:6].upper()
        plsql = word.startswith(("BEGIN", "DECLAR"))
        options |= 0x20 | (1 if text else 0) | (8 if binds else 0) | (0 if plsql else 0x8000) | (0x10 if defines else 0)
        count = count if count is not None else 0 if word == "SELECT" else max(len(rows), 1)
        data = text.encode()
        w = self.header(94).u(options, cursor).u1(int(bool(text))).u(len(data)).u1(1).u(13).u1(0, 0)
        w.u(0, 0, 2147483647 if not plsql else 32760).u1(int(bool(binds))).u(len(binds)).u1(0, 0, 0, 0, 0)
        w.u1(int(bool(defines))).u(len(defines)).u(0).u1(0, 1).u1(0, 0, 0, 0, 0)
        w.extend(bytes(3 if self.level >= 13 else 0) + bytes(7 if self.level >= 25 else 0))
        if text:
            w.clr(data)
        w.u(1 if text else 0, count, *[0] * 11)
        for kind, size, *rest in [*defines, *binds]:
            array, flags, prefetch = (rest + [0, 0, 0])[:3]
            w.u1(kind, 0x41 if array else 1, 0, 0).u(size, array, flags).lf(b"").u(0, 0).u1(1).u(prefetch)
            if self.level >= 25:
                w.u1(0)
        for row in rows:
            self.write_row(w, binds, row)
        self.call(w)
        self.columns = [] if text else self.columns
        return self.read_reply(binds, defines)

    def write_row(self, w, binds, row):
        w.u1(7)
        for (kind, _size, *array), value in zip(binds, row, strict=True):
            if not kind:
                continue        # repeats another bind
            if array and array[0]:
                w.u(len(value))
                for item in value:
                    w.clr(item)
            elif kind in (112, 113):
                w.u(len(value or b"")).clr(value)
            else:
                w.clr(value)

    def reexecute(self, cursor, binds, rows):
        w = self.header(4).u(cursor, max(len(rows), 1), 0, 0)
        for row in rows:
            self.write_row(w, binds, row)
        self.call(w)
        return self.read_reply(binds, ())

    def fetch(self, count, cursor=None, defines=()):
        self.call(self.header(5).u(cursor or self.cursor, count))
        return self.read_reply((), defines)

    def fetch_separately(self, count, cursor, columns, defines):
        """Function 71: rows of a cursor that came as a value, or in other types."""
        w = self.header(71).u(0x50, cursor).u1(0).u(0).u1(0).u(0).u1(1).u(7).u1(1).u(2).u1(0)
        w.u1(1).u(len(defines)).u1(0).u(0).u(1, count, 0, 0, 0, 0, 0)
        for kind, size in defines:
            w.u1(kind, 1, 0, 0).u(size, 0, 0).lf(b"").u(0, 0).u1(1).u(0)
            if self.level >= 25:
                w.u1(0)
        self.call(w)
        self.columns, self.indicators = [(column[0], define[0]) for column, define in zip(columns, defines)], True
        try:
            return self.read_reply((), ())
        finally:
            self.indicators = False

    indicators = False

    def describe(self, text="", cursor=0, combined=False):
        """Function 98."""
        data = text.encode()
        w = self.header(98).u1(7).u(cursor).u1(int(bool(data))).u(len(data)).u(2).u1(1, 1)
        self.call(w.clr(data) if data else w)
        r = self.reader
        if (kind := r.u1()) == 4:
            self.read_error()
        assert kind == 8
        columns = self.read_columns(combined)
        assert r.u1() == 9 and r.empty()
        return columns

    def describe_object(self, name):
        """Function 119: the tree as (type, name, entries) and arguments as (name, type, direction, default)."""
        data = name.encode()
        self.call(self.header(119).u1(1).u(len(data)).u1(1).u(0, 0, 2).clr(data))
        if self.reader.u1() == 4:
            self.read_error()
        assert self.reader.u() == 1
        tree = self.read_object()
        assert self.reader.u1() == 4
        self.read_error()
        return tree

    def since(self, *steps):
        self.reader.raw(sum(count for level, count in steps if self.level >= level))

    def read_object(self):
        r = self.reader
        if not r.u():
            return None
        r.u1()
        kind = r.u1()
        r.lf()
        member = r.u()
        if kind == 0:
            r.raw(18)
            self.since((9, 6), (25, 2))
            return None, None
        if kind in (3, 4):
            r.raw(8 + kind) if member else r.lf()
            name = r.lf().decode()
            r.u()
            if not member:
                r.raw(2 + kind), r.u(), r.u1(), r.u(), r.u()
            r.u()
            entries = self.read_list()
            r.raw(23 - kind)
            self.since((9, 12), (25, 4))
            return kind, name, entries
        if kind == 5:
            r.lf()
            name = r.lf().decode()
            r.u(), r.raw(7), r.u(), r.u1()
            entries = self.read_list() if r.u() else []
            r.raw(17)
            self.since((25, 2))
            assert not r.u()
            self.since((9, 12), (25, 2))
            return kind, name, entries
        assert kind == 10, kind
        r.raw(13), r.u1(), r.u(), r.u(), r.u(), r.u1()
        code, name = r.u1(), r.lf().decode()
        r.u1(), r.u(), r.u(), r.u1()
        direction = r.u1()
        r.u1()
        default = r.u1()
        r.u(), r.u1(), r.lf(), r.lf(), r.lf(), r.u1(), r.lf(), r.u()
        entries = self.read_list()
        if entries:
            r.raw(12)
            self.since((9, 6), (25, 2))
        r.raw(3)
        self.since((9, 6), (25, 5))
        return (name, code, direction, default) + ((entries[1][1],) if entries else ())

    def read_list(self):
        r = self.reader
        if not r.u1():
            return []
        assert r.u() == 1 and r.raw(2)[1] == 11
        r.lf(), r.u(), r.raw(8), r.u1(), r.u()
        entries = []
        if r.u1():
            while entry := self.read_object():
                entries.append(entry)
        return entries

    def lob(self, operation, locator, offset=0, amount=None, data=None, charset=0, target_offset=0):
        """Function 96: the amount and the data of the answer."""
        w = self.header(96).u1(1).u(len(locator)).u1(0).u(0, 0, 0).u1(int(bool(charset)), 0, 0).u(operation).u1(0).u(0)
        w.u(offset, target_offset).u1(int(amount is not None)).extend(bytes(6) + locator)
        if charset:
            w.u(charset)
        if amount is not None:
            w.u(amount)
        if data is not None:
            w.u1(14).clr(data)
        self.call(w)
        r, data = self.reader, b""
        while (kind := r.u1()) != 9:
            if kind == 14:
                data = r.clr()
            elif kind == 8:
                self.locator = r.raw(len(locator))
                charset and r.u()
                amount = r.u() if amount is not None else None
            else:
                assert kind == 4
                self.read_error()
        assert r.empty()
        return amount, data

    def simple(self, function):
        self.call(self.header(function))
        assert self.reader.u1() == 9

    def read_columns(self, combined=True):
        r, columns = self.reader, []
        count = r.u4() if combined else r.u2()
        if count and combined:
            r.u1()
        for _ in range(count):
            kind, _, precision, scale, size = r.u1(), r.u1(), r.u1(), r.scale(), r.u4()
            r.u4(), r.u4(), r.lf(), r.u2(), r.u2()
            r.u1(), r.u4()
            if self.level >= 25:
                r.u4()
            nullable = r.u1()
            r.u1()
            columns.append((r.lf().decode(), kind, size, precision, scale, bool(nullable)))
            r.lf(), r.lf(), r.u2()
            if self.level >= 12:
                r.u4()
        return columns

    def read_reply(self, binds, defines):
        r, self.rows, self.outs, header, directions, self.results = self.reader, [], [], False, [], []
        vector = None
        while True:
            kind = r.u1()
            if kind == 4:
                break
            if kind == 6:
                header = True
                r.u1(), r.u2(), r.u4(), r.u4()
                assert r.u2() == 0
                vector = r.lf()
                r.lf()
            elif kind == 7 and header:
                row = []
                for place, column in enumerate(self.columns):
                    if vector and not vector[place // 8] >> place % 8 & 1:
                        row.append(self.last_row[place])
                        continue
                    absent = not self.indicators and column[2] == 0 and column[1] not in (8, 24)
                    row.append(None if absent else self.read_value(column[1], defines[place] if defines else ()))
                    if self.indicators:
                        assert r.u() == (-1 if row[-1] is None else 0)
                vector = None
                self.rows.append(row)
                self.last_row = row
            elif kind == 7:
                for direction, bind in zip(directions, binds, strict=True):
                    if direction & 0x10:
                        array = (len(bind) > 2 and bind[2]) or self.returning
                        out = [(self.read_value(bind[0], ()), r.u())[0] for _ in range(r.u() if array else 1)]
                        self.outs.append(out if array else out[0])
            elif kind == 8:
                for _ in range(r.u2()):
                    r.u4()
                r.raw(r.u2())
                for _ in range(r.u2()):
                    r.lf(), r.lf(), r.u2()
                r.raw(r.u4())
            elif kind == 11:
                r.u1()
                count = r.u2() + 256 * r.u4()
                r.u4(), r.u2(), r.lf(), r.lf()
                directions = r.raw(count)
            elif kind == 16:
                r.raw(r.hash_length())
                self.columns = self.read_description()
            elif kind == 21:
                r.u2()
                vector = r.raw((len(self.columns) + 7) // 8)
            elif kind == 27:
                for _ in range(r.u()):
                    r.u1()
                    self.results.append((self.read_description(), r.u()))
            else:
                raise AssertionError(f"message {kind}")
        code = self.read_error()
        return code

    returning = False

    def read_description(self):
        r = self.reader
        r.u4()
        columns = self.read_columns()
        r.lf(), r.u4(), r.u4(), r.u4(), r.u4(), r.lf()
        return columns

    def read_value(self, kind, define):
        r = self.reader
        if kind == 11:
            return (r.u(), r.u(), r.u1(), r.u(), r.u()) if r.u1() else None
        if kind in (104, 208):
            return r.lf()
        if kind == 102:
            r.u1()
            return self.read_description(), r.u()
        if kind in (112, 113):
            if not r.u():
                return None
            data = None
            if len(define) > 3 and define[3] & 0x2000000:
                total, _ = r.u(), r.u()
                if define[4]:
                    if kind == 112 and r.u1() == 1:
                        r.u()
                    if kind == 112:
                        r.u1()
                    data = r.clr()
                return r.clr(), total, data
            return r.clr()
        value = r.clr() or None
        if kind in (8, 24):
            r.u(), r.u()
        return value

    def read_error(self):
        r = self.reader
        self.count, code = r.u4(), r.u2()
        r.u2(), r.u2()
        self.cursor = r.u2() or self.cursor
        self.offset, self.command = r.u2(), r.u1()
        r.u1(), r.u2(), r.u2(), r.u1()
        self.warnings = r.u1()
        self.rowid = r.u4(), r.u2(), r.u1(), r.u4(), r.u2()
        r.u4(), r.u1(), r.u1(), r.u2(), r.u4()
        r.lf()
        lists = []
        for count in r.u2, r.u4:
            values = []
            if count():
                assert r.u1() == 0xFE
                while r.u1():
                    values.append(r.u())
            lists.append(values)
        texts = []
        if count := r.u2():
            r.u1()
            for _ in range(count):
                texts.append(r.lf().decode())
                r.u1(), r.u1()
        self.batch = list(zip(lists[1], lists[0], texts, strict=True))
        if code:
            text = r.error_text().decode()
            if code != 1403:
                raise ServerError(code, text)
        assert r.empty()
        return code

    def close(self):
        self.simple(9)
        self.send(6, b"\x00\x40")
        self.sock.close()
