"""The layouts against recorded sessions of real servers; see docs/architecture.md."""

import hashlib
import os
import pathlib
import unittest

from client import Client, ServerError
from standin import messages
from standin.crypto import aes_decrypt, unpad
from standin.logon import Logon, des_hash
from standin.marshal import Reader

RECORDINGS = pathlib.Path(os.environ.get("LUMARIS_RECORDINGS")
                          or pathlib.Path(__file__).resolve().parents[3] / "shared" / "recordings")


class FixedReader(Reader):
    """The recorded client negotiated little-endian integers of fixed width and 8-byte pointers."""

    def __init__(self, data):
        super().__init__(lambda: self.fail())
        self.data = data

    def fail(self):
        raise AssertionError("read beyond the message")

    def u2(self):
        return int.from_bytes(self.raw(2), "little")

    def u4(self):
        return int.from_bytes(self.raw(4), "little")

    hash_length = u4

    def scale(self):
        return self.u1()

    def pointer(self):
        return int(any(self.raw(8)))

    def lf(self):
        return self.clr() if self.u4() else b""


class Replay(Client):
    """Reads recorded replies; this client's error blocks begin with a status and a sequence number."""

    def __init__(self, data):
        self.level, self.cursor = 11, 0
        self.reader = FixedReader(data)

    def read_error(self):
        self.reader.u4(), self.reader.u2()
        return super().read_error()


def payloads(name, direction):
    """The payloads of all DATA packets of one side."""
    path = RECORDINGS / name
    if not path.exists():
        raise unittest.SkipTest(f"no recordings in {RECORDINGS}")
    for line in path.read_text().splitlines():
        if line.startswith(direction):
            packet = bytes.fromhex(line[2:])
            if packet[4] == 6 and len(packet) > 10:
                yield packet[10:]


class Recordings(unittest.TestCase):
    def test_execute_calls_of_a_real_client(self):
        found = []
        for payload in payloads("session-11.1.txt", ">"):
            r = FixedReader(payload)
            if payload[:2] == b"\x11\x69":      # cursors to close come first
                r.raw(3), r.pointer()
                [r.u4() for _ in range(r.u4())]
            if r.data[r.at:r.at + 2] == b"\x03\x5e":
                r.raw(3)
                call = messages.read_execute(r, 11)
                found.append((call.text, call.count, call.prefetch, len(call.defines), len(call.binds), r.data[r.at:]))
        self.assertEqual(found[0], ("SELECT USER FROM DUAL", 0, 1, 0, 0, b""))
        self.assertEqual(found[4][0], "BEGIN DBMS_APPLICATION_INFO.SET_MODULE(:1,NULL); END;")
        self.assertEqual(found[4][4:], (1, b"\x07\x08SQL*Plus"))
        self.assertEqual(found[5][1:], (1, 1, 1, 0, b""))

    def test_replies_of_a_real_server(self):
        """Column lists, rows and error blocks are read to their last byte."""
        found = []
        for payload in payloads("session-11.1.txt", "<"):
            if payload[0] not in (0x10, 0x0B) and payload[:2] != b"\x08\x06":
                continue
            replay = Replay(payload)
            replay.columns = []
            code = replay.read_reply([(1, 8)], ())
            found.append(([column[:2] for column in replay.columns], replay.rows, code))
        self.assertEqual(found[0], ([("USER", 1)], [[b"OPENWALL"]], 0))
        self.assertEqual(found[2][0], [("ATTRIBUTE", 1), ("SCOPE", 1), ("NUMERIC_VALUE", 2), ("CHAR_VALUE", 1),
                                       ("DATE_VALUE", 12)])
        self.assertEqual(found[-1][1:], ([[b"1"]], 1403))

    def test_refused_logon(self):
        replies = [payload for payload in payloads("refused-logons-11.2.txt", "<") if payload[0] == 4]
        codes = []
        for payload in replies:
            with self.assertRaises(ServerError) as caught:
                Replay(payload[1:]).read_error()
            codes.append(caught.exception.code)
        self.assertEqual(codes, [1017, 1031, 1017, 1031])

    def test_password_of_a_real_logon(self):
        pairs = {}
        for direction in "<>":
            for payload in payloads("session-11.1.txt", direction):
                for name in b"AUTH_SESSKEY", b"AUTH_VFR_DATA", b"AUTH_PASSWORD":
                    at = payload.find(name)
                    if at > 0:
                        r = FixedReader(payload[at + len(name):])
                        pairs[direction + name.decode()] = r.lf().decode()
        logon = Logon("openwall", "openwall", 6949, padded=True)
        logon.salt = bytes.fromhex(pairs["<AUTH_VFR_DATA"])
        logon.password_key = hashlib.sha1(b"openwall" + logon.salt).digest() + bytes(4)
        logon.server_key = unpad(aes_decrypt(logon.password_key, bytes.fromhex(pairs["<AUTH_SESSKEY"])))
        self.assertTrue(logon.check({"AUTH_SESSKEY": pairs[">AUTH_SESSKEY"], "AUTH_PASSWORD": pairs[">AUTH_PASSWORD"]}))
        logon.password = b"wrong"
        self.assertFalse(logon.check({"AUTH_SESSKEY": pairs[">AUTH_SESSKEY"], "AUTH_PASSWORD": pairs[">AUTH_PASSWORD"]}))

    def test_published_des_hashes(self):
        self.assertEqual(des_hash("SYSTEM", "MANAGER").hex(), "d4df7931ab130e37")
        self.assertEqual(des_hash("scott", "tiger").hex(), "f894844c34402b67")


if __name__ == "__main__":
    unittest.main()
