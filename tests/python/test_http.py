"""Connections through a tunnel script on a web server."""

import os
import unittest

import oracle
from support import direct_only, launch, parameters


@direct_only
class HttpTunnelTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.server = launch.StandIn()
        cls.addClassCleanup(cls.server.stop)

    def connect(self, script, **others):
        connection = oracle.connect(**parameters(self.server, UseHttp=True, HttpUrl=script.url, **others))
        self.addCleanup(lambda: "connected=True" in repr(connection) and connection.close())
        return connection

    def test_a_session(self):
        text, image = "Grüße " * 100000, os.urandom(5000001)
        for options in ((), ("--body", "chunks", "--size", 3001), ("--body", "close", "--hold")):
            with self.subTest(options), launch.Tunnel(*options) as script:
                connection = self.connect(script)
                cursor = connection.cursor()
                cursor.execute("create table t (c clob, b blob)")
                cursor.execute("insert into t values (:c, :b)", (text, image))
                self.assertEqual(cursor.execute("select c, b from t").fetchall(), [(text, image)])
                self.assertEqual(len(cursor.execute("select * from bench_rows(5000)").fetchall()), 5000)
                with self.assertRaisesRegex(oracle.OperationalError, "ORA-00942"):
                    cursor.execute("select * from nowhere")
                cursor.executemany("insert into t (c) values (:c)", [("x" * 4000,)] * 600)
                cursor.execute("drop table t")
                connection.close()
                text, image = text[:5000], image[:70000]

    def test_the_script_needs_an_address(self):
        for others in {}, {"UseSSL": True}, {"UseSSH": True, "SSHHostName": "127.0.0.1"}:
            with self.subTest(others), self.assertRaisesRegex(oracle.OperationalError, "HttpUrl"):
                oracle.connect(**parameters(self.server, UseHttp=True, **others))

    def test_a_connection_is_closed_also_without_its_web_server(self):
        with launch.Tunnel() as script:
            connection = self.connect(script, Autocommit=False)
            connection.cursor().execute("begin null; end;")
        connection.close()

    def test_few_requests(self):
        with launch.Tunnel() as script:
            cursor = self.connect(script).cursor()
            cursor.execute("select 1 from dual")
            script.counts()
            for _ in range(10):
                cursor.execute("select 1 from dual")
            connections, requests, _ = script.counts()
            self.assertLessEqual(requests, 30)
            self.assertLess(connections, 10)    # none, unless the machine is very slow

    def test_failures(self):
        with launch.Tunnel("--lose", "w", 40) as script:
            with self.assertRaisesRegex(oracle.OperationalError, "ORA-01017"):
                self.connect(script, Password="lion")
            cursor = self.connect(script).cursor()
            with self.assertRaisesRegex(oracle.OperationalError, "Gateway Timeout"):
                for _ in range(40):
                    cursor.execute("select 1 from dual")
            with self.assertRaisesRegex(oracle.OperationalError, "Cannot establish HTTP connection: .*refused"):
                self.connect(script, Port=1)
        with launch.Tunnel("--largest", 50000) as script:
            cursor = self.connect(script).cursor()
            cursor.execute("create table large (c varchar2(4000))")
            with self.assertRaisesRegex(oracle.OperationalError, "Too Large"):
                cursor.executemany("insert into large values (:c)", [("x" * 4000,)] * 600)
        with self.assertRaisesRegex(oracle.OperationalError, "Cannot establish HTTP connection"):
            self.connect(script)


if __name__ == "__main__":
    unittest.main()
