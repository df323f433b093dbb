"""Databases behind an SSH server, here the system's own."""

import contextlib
import os
import pathlib
import subprocess
import tempfile
import time
import unittest
import warnings

import oracle
from support import direct_only, has_sshd, launch, parameters, through_ssh


@direct_only
@has_sshd
class SshTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.server = launch.StandIn()
        cls.addClassCleanup(cls.server.stop)
        cls.way = through_ssh(cls)
        cls.user, cls.folder = cls.way["SSHUserName"], pathlib.Path(cls.way["SSHClientKey"]).parent

    def connect(self, **others):
        return oracle.connect(**parameters(self.server, **{**self.way, **others}))

    def test_a_day_at_work(self):
        connection = self.connect()
        cursor = connection.cursor()
        cursor.execute("create table tunnelled (id number(9), name varchar2(100), body clob)")
        large = "Grüße aus dem Tunnel. " * 100000
        cursor.executemany("insert into tunnelled values (?, ?, null)", [(i, f"row {i}") for i in range(5000)])
        cursor.execute("insert into tunnelled values (-1, 'large', :body)", large)
        self.assertEqual(cursor.execute("select id, name from tunnelled where id >= 0 order by id").fetchall(),
                         [(i, f"row {i}") for i in range(5000)])
        self.assertEqual(cursor.execute("select body from tunnelled where id = -1").fetchone(), (large,))
        cursor.execute("drop table tunnelled")
        connection.close()

    def test_the_ssh_server_behind_a_tunnel_script(self):
        with launch.Tunnel() as script:
            connection = self.connect(UseHttp=True, HttpUrl=script.url)
            self.assertEqual(len(connection.cursor().execute("select * from bench_rows(5000)").fetchall()), 5000)
            connection.close()
            self.assertGreater(script.counts()[1], 10)

    def test_the_end_of_an_answer_is_not_held_back(self):
        """It would be for 40 ms at each of the fetches, half a second in all."""
        cursor, times = self.connect().cursor(), []
        for _ in range(3):
            start = time.monotonic()
            cursor.execute("select * from bench_rows(10000, 'nptsf')").fetchall()
            times.append(time.monotonic() - start)
        self.assertLess(min(times), 0.3)
        cursor.connection.close()

    def test_keys(self):
        locked = self.folder / "locked"
        subprocess.run(["cp", self.folder / "ed25519", locked], check=True)
        subprocess.run(["ssh-keygen", "-q", "-p", "-P", "", "-N", "open sesame", "-f", locked], check=True)
        self.connect(SSHClientKey=str(locked), SSHClientKeyPassword="open sesame").close()
        for changes, text in (({"SSHClientKey": str(locked), "SSHClientKeyPassword": "sesame"}, "Broken key"),
                              ({"SSHClientKey": str(self.folder / "host_rsa")}, "Authentication failed"),
                              ({"SSHServerKey": str(self.folder / "rsa.pub")}, "Host key not verified"),
                              ({"SSHServerKey": None}, "SHA256:.*SSH Storage Path")):
            with self.subTest(text), self.assertRaisesRegex(oracle.OperationalError, text):
                self.connect(**changes)

    def test_a_server_seen_for_the_first_time(self):
        with tempfile.TemporaryDirectory() as folder:
            for _ in range(2):
                self.connect(SSHServerKey=None, SSHStoragePath=folder).close()
                self.assertEqual(len(os.listdir(folder)), 1)

    def test_a_gate_that_is_closed_is_named(self):
        with self.assertRaises(oracle.OperationalError) as caught:
            self.connect(Host="database", SSHPort=1)
        self.assertRegex(str(caught.exception), "127.0.0.1'.*\\s+Connection refused")
        self.assertNotIn("database", str(caught.exception))

    def test_a_forked_child_leaves_the_tunnel_alone(self):
        connection = self.connect()
        with warnings.catch_warnings(action="ignore"):  # of the tunnel's thread
            child = os.fork()
        if child == 0:
            del connection
            os._exit(0)
        self.assertEqual(os.waitpid(child, 0)[1], 0)
        self.assertEqual(connection.cursor().execute("select 1 from dual").fetchone(), (1,))
        connection.close()

    def test_a_server_that_goes_away(self):
        connection = self.connect()
        cursor = connection.cursor()
        # Ends the processes that our server has for this connection, and no other server's.
        # Without a sanitizer in its environment, which ps doesn't survive.
        listing = subprocess.run(["ps", "-eo", "pid=,ppid=,args="], env={"PATH": os.environ["PATH"]},
                                 capture_output=True, text=True, check=True).stdout
        processes = [line.split(None, 2) for line in listing.splitlines()]
        parents = {pid: parent for pid, parent, _ in processes}

        def is_ours(pid):
            return pid == str(self.sshd.pid) or pid in parents and is_ours(parents[pid])

        ended = 0
        for pid, _, command in processes:
            if command.startswith((f"sshd: {self.user}", f"sshd-session: {self.user}")) and is_ours(pid):
                with contextlib.suppress(ProcessLookupError):  # ended with its parent
                    os.kill(int(pid), 9)
                ended += 1
        self.assertGreater(ended, 0)
        with self.assertRaisesRegex(oracle.OperationalError, "ORA-03113"):
            cursor.execute("select 1 from dual")
        start = time.monotonic()
        connection.close()
        self.assertLess(time.monotonic() - start, 20)


if __name__ == "__main__":
    unittest.main()
