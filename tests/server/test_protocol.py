"""The protocol as the stand-in plays it: levels, sealing, breaks and misbehaviour."""

import threading
import time
import unittest

from client import Client, ServerError
from launch import StandIn
from standin.messages import FETCH
from standin.values import number

LOB_PREFETCH = 0x2000000


class Protocol(unittest.TestCase):
    def converse(self, client):
        """A bit of everything, with replies of several packets."""
        client.execute("CREATE TABLE t(id NUMBER, name VARCHAR2(300), doc CLOB)")
        rows = [[number(n), b"name" * 60, b"text %d" % n] for n in range(100)]
        client.execute("INSERT INTO t VALUES (:1, :2, :3)", [(2, 22), (1, 300), (1, 30)], rows)
        self.assertEqual(client.count, 100)
        with self.assertRaises(ServerError) as caught:
            client.execute("SELECT missing FROM t")
        self.assertEqual(caught.exception.code, 904)
        client.execute("SELECT id, name, doc FROM t ORDER BY id")
        self.assertEqual(client.rows, [])
        code = client.execute(cursor=client.cursor, options=FETCH, count=60,
                              defines=[(2, 22), (1, 300), (112, 4000, 0, LOB_PREFETCH, 100)])
        self.assertEqual((code, len(client.rows)), (0, 60))
        self.assertEqual(client.rows[7][:2], [number(7), b"name" * 60])
        self.assertEqual(client.rows[7][2][1:], (6, "text 7".encode("utf-16-be")))
        client.execute("SELECT id FROM t ORDER BY id", options=FETCH, count=10)
        self.assertEqual(client.fetch(1000), 1403)
        self.assertEqual((len(client.rows), client.count), (90, 100))
        client.execute("DROP TABLE t")

    def test_conversation(self):
        for options, level in (
                ([], 18), (["--level", 11], 11), (["--level", 12], 12), (["--level", 13], 13), (["--level", 25], 25),
                (["--level", 11, "--verifier", 18453], 11), (["--cut", 1, "--services", "off"], 18),
                (["--cut", 7, "--plain-errors"], 18), (["--encryption", 17, "--integrity", 5], 18),
                (["--encryption", 15], 18), (["--integrity", 4, "--cut", 100], 18)):
            with self.subTest(options), StandIn(*options) as server:
                client = Client(server.port, level)
                self.converse(client)
                client.close()

    def test_logon_refused(self):
        with StandIn() as server:
            for user, password in ("scott", "wrong"), ("nobody", "tiger"):
                with self.assertRaises(ServerError) as caught:
                    Client(server.port, user=user, password=password)
                self.assertEqual(caught.exception.code, 1017)
            with self.assertRaisesRegex(ConnectionError, "ERR=12514"):
                Client(server.port, service="other")

    def test_password_change(self):
        with StandIn() as server:
            Client(server.port, user="").log_on("scott", "tiger", "lion")
            Client(server.port, password="lion").close()
            with self.assertRaises(ServerError):
                Client(server.port, password="tiger")

    def test_listener(self):
        with StandIn("--refuse", 12519) as server, self.assertRaisesRegex(ConnectionError, "packet 4.*12519"):
            Client(server.port)
        with StandIn("--redirects", 1) as server:
            with self.assertRaisesRegex(ConnectionError, f"packet 5.*PORT={server.port}"):
                Client(server.port)
            Client(server.port).close()

    def test_breaks(self):
        for options in [], ["--long-breaks", "--integrity", 5]:
            with self.subTest(options), StandIn(*options) as server:
                client = Client(server.port)
                for text in "BEGIN dbms_session.sleep(20); END;", \
                        "SELECT count(*) FROM dual CONNECT BY level < 1000000000", "BEGIN LOOP NULL; END LOOP; END;":
                    started = time.monotonic()
                    timer = threading.Timer(0.2, client.send, [12, b"\1\0\1"])
                    timer.start()
                    with self.assertRaises(ServerError) as caught:
                        client.execute(text, options=FETCH, count=1)
                    self.assertEqual(caught.exception.code, 1013)
                    self.assertLess(time.monotonic() - started, 5)
                client.execute("SELECT 1 FROM dual", options=FETCH, count=1)
                self.assertEqual(client.rows, [[number(1)]])

    def test_described_routines(self):
        with StandIn("--level", 25) as server:
            client = Client(server.port, 25)
            client.execute("CREATE PROCEDURE one(a NUMBER, b OUT VARCHAR2, c IN OUT DATE, d NUMBER := 1) IS BEGIN NULL; END;")
            client.execute("CREATE PACKAGE p AS TYPE t IS TABLE OF NUMBER INDEX BY BINARY_INTEGER;"
                           "FUNCTION f(x t) RETURN TIMESTAMP; END;")
            nothing = None, None
            self.assertEqual(client.describe_object("one"), (3, "ONE", [
                nothing, ("A", 2, 0, 0), ("B", 1, 1, 0), ("C", 12, 2, 0), ("D", 2, 0, 1)]))
            self.assertEqual(client.describe_object("p"), (5, "P", [(4, "F", [("", 187, 1, 0), ("X", 251, 0, 0, 2)])]))
            self.assertEqual(client.describe_object("p.f")[:2], (4, "F"))
            with self.assertRaises(ServerError) as caught:
                client.describe_object("missing")
            self.assertEqual(caught.exception.code, 4043)

    def test_misbehaviour(self):
        """The server strikes and goes on to serve others."""
        with StandIn() as server:
            for kind in "drop", "truncate", "garbage", "type":
                with self.subTest(kind):
                    client = Client(server.port)
                    client.execute(f"BEGIN standin.fault('{kind}', 0); END;")
                    with self.assertRaises((ConnectionError, AssertionError)):
                        client.execute("SELECT 1 FROM dual")
            Client(server.port).close()

    def test_bench_rows(self):
        with StandIn() as server:
            client = Client(server.port)
            client.execute("SELECT * FROM bench_rows(2500, 'nt')", options=FETCH, count=1500)
            self.assertEqual(client.rows[1001], [number(2), b"name of row 000002"])
            self.assertEqual((client.fetch(1500), client.count), (1403, 2500))
            client.execute("INSERT INTO bench_sink VALUES (:1, :2)", [(2, 22), (1, 999)], [[number(n), b"x" * n] for n in range(900)])
            client.execute("SELECT inserted, round_trips FROM standin", options=FETCH, count=1)
            before = client.rows[0][1]
            self.assertEqual(client.rows[0][0], number(900))
            client.execute("SELECT inserted, round_trips FROM standin", options=FETCH, count=1)
            self.assertGreater(client.rows[0][1], before)


if __name__ == "__main__":
    unittest.main()
