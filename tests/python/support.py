"""A stand-in database for each test module, and connections to it.

With OCIDLL set, the connections go through that client library; else they are direct.
"""

import os
import pathlib
import sys
import unittest

sys.path.append(str(pathlib.Path(__file__).parents[1] / "server"))

import launch  # noqa: E402
import oracle  # noqa: E402


CLIENT = "OCIDLL" in os.environ
direct_only = unittest.skipIf(CLIENT, "concerns direct connections")


def parameters(server, **others):
    where = {"Direct": True, "Host": server.host, "Port": server.port, "ServiceName": server.service}
    if CLIENT:
        where = {"Direct": False, "Server": server.address}
    return {**where, "UserName": server.user, "Password": server.password, **others}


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
