"""Connections over TLS, to the stand-in database behind Python's own."""

import pathlib
import shutil
import subprocess
import tempfile
import unittest

import oracle
from support import DatabaseTest, launch, parameters


def make_certificate(folder):
    """A server's certificate that vouches for itself, with its key."""
    path = pathlib.Path(folder, "server.pem")
    subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
                    "-subj", "/O=Firm/CN=db", "-addext", "subjectAltName=IP:127.0.0.1", "-days", "3",
                    "-keyout", f"{folder}/key", "-out", path], check=True, capture_output=True)
    with path.open("a") as file:
        file.write(pathlib.Path(folder, "key").read_text())
    return str(path)


@unittest.skipUnless(shutil.which("openssl"), "needs openssl")
class TlsTest(DatabaseTest):
    version = "TLSv1_3"

    @classmethod
    def setUpClass(cls):
        folder = tempfile.TemporaryDirectory()
        cls.addClassCleanup(folder.cleanup)
        cls.certificate = make_certificate(folder.name)
        cls.options = "--tls", cls.certificate, "--tls-version", cls.version
        super().setUpClass()

    def connect(self, **others):
        return super().connect(**{"Use SSL": True, "SSL CA Cert": self.certificate, **others})

    def test_large_result(self):
        """Some 10 MB, in many records."""
        self.table("n number, c varchar2(4000)")
        rows = [(n, chr(65 + n % 26) * 4000) for n in range(2500)]
        self.cursor.executemany("insert into t values (:1, :2)", rows)
        self.assertEqual(self.query("select n, c from t order by n"), rows)


class Tls12Test(TlsTest):
    version = "TLSv1_2"
