"""Connecting: wrong addresses and passwords, strange peers, signals, threads, encryption."""

import enum
import os
import signal
import subprocess
import sys
import threading
import time
import unittest

import oracle
from support import DatabaseTest, direct_only, launch, parameters

# Reads once and gives the answer of its command line, then keeps the line open. A process
# of its own: the module holds the interpreter lock while it connects.
PEER = """
import socket, sys
listener, kept = socket.create_server(("127.0.0.1", 0)), []
print(listener.getsockname()[1], flush=True)
while True:
    kept.append(listener.accept()[0])
    kept[-1].recv(4096)
    kept[-1].sendall(bytes.fromhex(sys.argv[1]))
"""


@direct_only
class RefusedTest(DatabaseTest):
    def assert_refused(self, code, text, **settings):
        with self.subTest(**settings), self.assertRaises(oracle.OperationalError) as caught:
            oracle.connect(**settings)
        self.assertEqual((caught.exception.error_code, str(caught.exception)), (code, text))

    def test_wrong_parameters(self):
        good = parameters(self.server)
        for code, text, changes in (
                ("-1", "NET: Service unavailable\r<Host = 127.0.0.1:1>", {"Port": 1}),
                ("-1", "NET: Invalid port: high", {"Port": "high"}),
                ("12514", "ORA-12514: TNS:listener does not currently know of service requested in connect descriptor",
                 {"ServiceName": "other"}),
                ("12505", "ORA-12505: TNS:listener does not currently know of SID given in connect descriptor",
                 {"ServiceName": None, "SID": "other"}),
                ("1017", "ORA-01017: invalid username/password; logon denied", {"Password": "lion"}),
                ("1017", "ORA-01017: invalid username/password; logon denied", {"UserName": "nobody"}),
                ("1005", "ORA-01005: null password given; logon denied", {"Password": ""})):
            self.assert_refused(code, text, **{**good, **changes})
        with self.assertRaisesRegex(oracle.OperationalError, "Unknown host 'no.such.host.invalid'"):
            self.connect(Host="no.such.host.invalid")

    def test_server_strings(self):
        user = {"Direct": True, "UserName": "scott", "Password": "tiger"}
        item = f"(ADDRESS = (PROTOCOL = TCP)(HOST = 127.0.0.1)(PORT = {self.server.port}))"
        dead = "(ADDRESS=(PROTOCOL=TCP)(HOST=127.0.0.1)(PORT=1))"
        data = "(CONNECT_DATA=(SERVER=DEDICATED)(SERVICE_NAME=orcl))"
        for text in (self.server.address, f"127.0.0.1:{self.server.port}:orcl",
                     f"127.0.0.1,127.0.0.1:1,{self.server.port}/orcl",
                     f"(DESCRIPTION={item}{data})",
                     f"(DESCRIPTION_LIST =\n (DESCRIPTION = {dead}{data})\n (DESCRIPTION = (ADDRESS_LIST = {dead}{item}) {data}))"):
            with self.subTest(text):
                oracle.connect(Server=text, **user).close()
        self.assert_refused("12154", "ORA-12154: TNS:could not resolve the connect identifier specified",
                            Server=f"(DESCRIPTION={item}{data}", **user)
        self.assert_refused("12538", "ORA-12538: TNS:no such protocol adapter", Server="ipc://" + self.server.address, **user)
        # Never the default address: that may be another database.
        self.assert_refused("12538", "ORA-12538: TNS:no such protocol adapter: IPC",
                            Server=f"(DESCRIPTION=(ADDRESS=(PROTOCOL=IPC)(KEY=x)){data})", **user)
        self.assert_refused("12533", "ORA-12533: TNS:illegal ADDRESS parameters: the descriptor has no ADDRESS",
                            Server=f"(DESCRIPTION={data})", **user)
        self.assert_refused("-1", "NET: Service unavailable\r<Host = 127.0.0.1:1,127.0.0.1:1>",
                            Server=f"(DESCRIPTION={dead}{dead}{data})", **user)

    def test_members_of_enums_stand_for_their_values(self):
        port = enum.Enum("Port", {"DATABASE": self.server.port}, type=int).DATABASE
        user = enum.Enum("User", {"OWNER": self.server.user}, type=str).OWNER
        self.connect(Port=port, UserName=user).close()

    def test_a_proxy(self):
        with launch.Proxy() as proxy:
            self.connect(**proxy.settings).close()
            self.assertEqual(proxy.ask(), [f"127.0.0.1:{self.server.port}"])
            os.kill(proxy.process.pid, signal.SIGSTOP)
            with self.assertRaisesRegex(oracle.OperationalError, "'127.0.0.1': Connection timed out"):
                self.connect(ConnectionTimeout=1, **proxy.settings)
        with self.assertRaises(oracle.OperationalError) as caught:
            self.connect(Host="database", ProxyHostName="127.0.0.1", ProxyPort=1)
        self.assertRegex(str(caught.exception), "127.0.0.1'.*\\s+Connection refused")
        self.assertNotIn("database", str(caught.exception))

    def test_peers_that_are_no_listeners(self):
        foreign = "NET: Net error {}: the server doesn't speak Oracle's protocol"
        for answer, text in ((b"HTTP/1.1 400 Bad Request\r\n\r\n", foreign.format(204)),
                             (b"\0\0\x12\4\0\0\0\0", foreign.format(207)),     # HTTP/2
                             (b"\0\x20\0\0", "NET: Connection timed out"), (b"", "NET: Connection timed out")):
            with subprocess.Popen([sys.executable, "-c", PEER, answer.hex()], stdout=subprocess.PIPE, text=True) as peer:
                try:
                    port = int(peer.stdout.readline())
                    with self.subTest(answer), self.assertRaisesRegex(oracle.OperationalError, text):
                        self.connect(Port=port, ConnectionTimeout=1)
                finally:
                    peer.kill()


class PhasesTest(unittest.TestCase):
    def test_a_server_that_goes_away_while_connecting(self):
        for at in range(0, 8, 2):
            with self.subTest(at), launch.StandIn("--fault", "drop", "--at", at) as server:
                with self.assertRaises(oracle.OperationalError) as caught:
                    oracle.connect(**parameters(server))
                self.assertEqual(caught.exception.error_code, "3113")

    @direct_only
    def test_a_server_that_falls_silent_while_connecting(self):
        for at in (2, 5, 7):
            with self.subTest(at), launch.StandIn("--fault", "hang", "--at", at) as server:
                with self.assertRaisesRegex(oracle.OperationalError, "NET: Connection timed out"):
                    oracle.connect(**parameters(server, ConnectionTimeout=1))

    @direct_only
    def test_a_server_that_asks_for_long_computations(self):
        with launch.StandIn("--verifier", 18453, "--rounds", 30000000) as server:
            before = time.process_time()
            with self.assertRaisesRegex(oracle.OperationalError, "NET: Connection timed out"):
                oracle.connect(**parameters(server, ConnectionTimeout=1))
            self.assertLess(time.process_time() - before, 4)    # all rounds take three times as long

    def test_ipv6(self):
        try:
            server = launch.StandIn("--host", "::1")
        except RuntimeError:
            self.skipTest("no IPv6 here")
        with server:
            address = f"[::1]:{server.port}/orcl"
            user = {"Direct": True, "UserName": "scott", "Password": "tiger"}
            for settings in ({"Server": address, "IPVersion": "IPv6"}, {"Server": address},
                             {"Host": "::1", "Port": server.port, "ServiceName": "orcl", "IPVersion": "IPv4"}):
                with self.subTest(settings):
                    oracle.connect(**settings, **user).close()

    def test_an_old_verifier_says_which_passwords_it_takes(self):
        for password, reason in ("tiger", None), ("grün", "letters beyond ASCII"):
            with launch.StandIn("--verifier", 2361, "--password", password) as server:
                settings = {**parameters(server), "Password": password}
                if not reason:
                    oracle.connect(**settings).close()
                    continue
                with self.assertRaisesRegex(oracle.OperationalError, reason):
                    oracle.connect(**settings)

    def test_encryption(self):
        text, image = "Grüße aus Ḁ € " * 50000, os.urandom(1000001)
        for cipher, digest in (15, 4), (16, 5), (17, 6), (17, 0), (0, 5):
            with self.subTest(cipher=cipher, digest=digest), \
                    launch.StandIn("--encryption", cipher, "--integrity", digest) as server:
                connection = oracle.connect(**parameters(server))
                cursor = connection.cursor()
                cursor.execute("create table t (c clob, b blob)")
                for _ in range(3):      # each error resets the line
                    with self.assertRaisesRegex(oracle.OperationalError, "ORA-00942"):
                        cursor.execute("select * from nowhere")
                cursor.execute("insert into t values (:c, :b)", (text, image))
                self.assertEqual(cursor.execute("select c, b from t").fetchall(), [(text, image)])
                connection.close()


class ProcessTest(DatabaseTest):
    def test_a_slow_call_is_no_slow_connect(self):
        connection = self.connect(ConnectionTimeout=1)
        connection.cursor().execute("begin dbms_session.sleep(1.5); end;")
        connection.close()

    def test_signals_interrupt_nothing(self):
        count = 0

        def handler(*_):
            nonlocal count
            count += 1

        before = signal.signal(signal.SIGALRM, handler)
        signal.setitimer(signal.ITIMER_REAL, 0.001, 0.001)
        try:
            for _ in range(10):
                connection = self.connect()
                self.assertEqual(len(connection.cursor().execute("select * from bench_rows(5000)").fetchall()), 5000)
                connection.close()
        finally:
            signal.setitimer(signal.ITIMER_REAL, 0)
            signal.signal(signal.SIGALRM, before)
        self.assertGreater(count, 10)

    def test_ctrl_c_ends_the_program_after_the_call(self):
        with self.assertRaises(KeyboardInterrupt), subprocess.Popen(["sh", "-c", f"sleep 0.2; kill -INT {os.getpid()}"]):
            self.cursor.execute("begin dbms_session.sleep(0.6); end;")
            time.sleep(5)
        self.assertEqual(self.query("select 1 from dual"), [(1,)])

    def test_many_threads(self):
        connections = []

        def work(number):
            connection = self.connect()
            rows = connection.cursor().execute("select :n from dual", (number,)).fetchall()
            connections.append((connection, rows == [(number,)]))

        threads = [threading.Thread(target=work, args=[number]) for number in range(100)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join()
        self.assertEqual([good for _, good in connections], [True] * 100)
        for connection, _ in connections:
            connection.close()


if __name__ == "__main__":
    unittest.main()
