"""What a forked child does with the connections that it finds."""

import os
import shutil
import subprocess
import sys
import tempfile
import unittest

from support import CLIENT, DatabaseTest, launch, parameters, through_ssh

PROGRAM = """
import atexit, os, sys, warnings
warnings.simplefilter("ignore")
import oracle

oracle.connection_pool.enabled = POOLED
connection = oracle.connect(**SETTINGS, Autocommit=False)
oracle.connect(**SETTINGS).close()      # an idle one, if there is a pool
connection.cursor().execute("insert into t values (:a, :b)", (1, "x" * 5000))
readers = [connection.cursor().execute("select a, b from t") for _ in range(3)]

child = os.fork()
if not child:
    files = len(os.listdir("/proc/self/fd"))
    for call in connection.commit, connection.cursor, lambda: readers[0].execute("select 1 from dual"):
        try:
            call()
        except oracle.InterfaceError as error:
            assert "belongs to the process that opened it" in str(error), error
        else:
            raise AssertionError("the parent's session was used")
    assert readers[0].fetchall() == [(1, "x" * 5000)]
    readers[0].close()
    if HOW == "close":
        connection.close()
        assert "connected=False" in repr(connection)
        assert not GIVES_BACK or len(os.listdir("/proc/self/fd")) < files
    elif HOW == "exit":
        atexit.register(connection.close)
    else:
        del connection, readers
    own = oracle.connect(**SETTINGS)
    assert not own.pooled
    own.cursor().execute("select 1 from dual")
    sys.exit()
assert os.waitpid(child, 0)[1] == 0
assert readers[1].execute("select a, b from t").fetchall() == [(1, "x" * 5000)]
connection.commit()
connection.close()
assert oracle.connect(**SETTINGS).cursor().execute("select count(*) from t").fetchall() == [(1,)]
"""


class ForkTest(DatabaseTest):
    def check(self, settings, pooled=False, gives_back=False):
        if pooled and "libtsan" in os.environ.get("LD_PRELOAD", ""):
            return  # ThreadSanitizer starts no threads in a forked process
        for how in "close", "exit", "drop":
            with self.subTest(how=how, pooled=pooled):
                self.cursor.execute("delete from t")
                values = f"POOLED, HOW, GIVES_BACK = {pooled}, {how!r}, {gives_back}\nSETTINGS = {settings!r}\n"
                path = f"import sys\nsys.path[:0] = {sys.path!r}\n"
                done = subprocess.run([sys.executable, "-c", path + values + PROGRAM], capture_output=True, text=True, timeout=60)
                self.assertEqual((done.returncode, done.stderr), (0, ""))

    def setUp(self):
        super().setUp()
        self.table("a number(9), b clob")

    def test_plain(self):
        for pooled in False, True:
            self.check(parameters(self.server), pooled, gives_back=not CLIENT)

    @unittest.skipIf(CLIENT, "concerns direct connections")
    def test_through_tunnels(self):
        with launch.Tunnel() as script:
            self.check(parameters(self.server, UseHttp=True, HttpUrl=script.url))
        if os.path.exists("/usr/sbin/sshd"):
            self.check(parameters(self.server, **through_ssh(self)))


@unittest.skipIf(CLIENT or not shutil.which("openssl"), "concerns direct connections, and needs openssl")
class TlsForkTest(ForkTest):
    @classmethod
    def setUpClass(cls):
        folder = tempfile.TemporaryDirectory()
        cls.addClassCleanup(folder.cleanup)
        cls.certificate = launch.make_certificate(folder.name)
        cls.options = "--tls", cls.certificate
        super().setUpClass()

    def connect(self, **others):
        return super().connect(UseSSL=True, SSLCACert=self.certificate, **others)

    def test_plain(self):
        self.check(parameters(self.server, UseSSL=True, SSLCACert=self.certificate), gives_back=True)

    test_through_tunnels = None


if __name__ == "__main__":
    unittest.main()
