"""A stand-in database for each test module, and connections to it.

With OCIDLL set, the connections go through that client library; else they are direct.
"""

import os
import pathlib
import subprocess
import sys
import unittest

sys.path.append(str(pathlib.Path(__file__).parents[1] / "server"))

import launch  # noqa: E402
import oracle  # noqa: E402


CLIENT = "OCIDLL" in os.environ
has_sshd = unittest.skipUnless(os.path.exists("/usr/sbin/sshd"), "there is no sshd")
direct_only = unittest.skipIf(CLIENT, "concerns direct connections")


def parameters(server, **others):
    where = {"Direct": True, "Host": server.host, "Port": server.port, "ServiceName": server.service}
    if CLIENT:
        where = {"Direct": False, "Server": server.address}
    return {**where, "UserName": server.user, "Password": server.password, **others}


def through_ssh(test):
    """The parameters for a way through an SSH server, which runs until the class or test ends."""
    sshd = subprocess.Popen(["/usr/bin/python3", str(pathlib.Path(__file__).parents[1] / "ssh" / "sshd.py")],
                            stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
    (test.addClassCleanup if isinstance(test, type) else test.addCleanup)(sshd.__exit__, None, None, None)
    port, user, folder = sshd.stdout.readline().split()
    test.sshd = sshd
    return {"UseSSH": True, "SSHHostName": "127.0.0.1", "SSHPort": int(port), "SSHUserName": user,
            "SSHClientKey": f"{folder}/rsa", "SSHServerKey": f"{folder}/host_ed25519.pub"}


class DatabaseTest(unittest.TestCase):
    """Has `self.connection` and `self.cursor`; `options` go to the stand-in database."""

    options = ()

    @classmethod
    def setUpClass(cls):
        cls.server = launch.StandIn(*cls.options)
        cls.addClassCleanup(cls.server.stop)

    def connect(self, **others):
        return oracle.connect(**parameters(self.server, **others))

    def setUp(self):
        self.connection = self.connect()
        self.cursor = self.connection.cursor()

    def tearDown(self):
        if "connected=True" in repr(self.connection):
            self.connection.close()

    def query(self, text, *values):
        return self.cursor.execute(text, *values).fetchall()

    def table(self, columns, name="t"):
        """Makes an empty table and drops it when the test ends."""
        self.cursor.execute(f"create table {name} ({columns})")

        def drop():
            with_own = self.connect()
            with_own.cursor().execute(f"drop table {name}")
            with_own.close()

        self.addCleanup(drop)
        return name
