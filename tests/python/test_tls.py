"""Connections over TLS, to the stand-in database behind Python's own."""

import os
import pathlib
import shutil
import socket
import subprocess
import sys
import tempfile
import unittest

import oracle
from support import DatabaseTest, direct_only, has_sshd, launch, parameters, through_ssh


@direct_only
@unittest.skipUnless(shutil.which("openssl"), "needs openssl")
class TlsTest(DatabaseTest):
    version = "TLSv1_3"

    @classmethod
    def setUpClass(cls):
        folder = tempfile.TemporaryDirectory()
        cls.addClassCleanup(folder.cleanup)
        cls.certificate = launch.make_certificate(folder.name)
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

    def test_who_is_trusted(self):
        address = f"tcps://127.0.0.1:{self.server.port}/orcl"
        user = {"Direct": True, "UserName": "scott", "Password": "tiger"}
        oracle.connect(Server=address, SSLCACert=self.certificate, **user).close()
        oracle.connect(Server=address, SSLTrustServerCertificate=True, **user).close()
        oracle.connect(Server=address, SSLCACert=self.certificate, SSLServerCertDN="CN=db,O=Firm", **user).close()
        for message, settings in (("not trusted", {}),
                                  ("subject name", {"SSLCACert": self.certificate, "SSLServerCertDN": "CN=other"}),
                                  ("wallet", {"WalletPath": "/no/such/wallet"})):
            with self.subTest(message), self.assertRaisesRegex(oracle.OperationalError, message):
                oracle.connect(Server=address, **settings, **user)

    def test_handshake_after_resend(self):
        """Listeners hand a connection on; relays that end TLS in front of them don't."""
        user = {"Direct": True, "UserName": "scott", "Password": "tiger", "SSLCACert": self.certificate}
        with launch.StandIn(*self.options, "--tls-behind", "none", "--resends", "2") as server:
            connection = oracle.connect(Server=f"tcps://{server.address}", **user)
            self.assertEqual(connection.cursor().execute("select 'x' from dual").fetchone(), ("x",))
            connection.close()
        with tempfile.TemporaryDirectory() as folder:
            with launch.StandIn(*self.options, "--tls-behind", launch.make_certificate(folder)) as server:
                with self.assertRaisesRegex(oracle.OperationalError, "not trusted"):
                    oracle.connect(Server=f"tcps://{server.address}", **user)

    @has_sshd
    def test_inside_every_tunnel(self):
        port = self.server.port
        named = ({"Host": "127.0.0.1", "Port": port, "ServiceName": "orcl", "UseSSL": True},
                 {"Server": f"tcps://127.0.0.1:{port}/orcl"},
                 {"Server": f"(DESCRIPTION=(ADDRESS=(PROTOCOL=TCPS)(HOST=127.0.0.1)(PORT={port}))"
                            "(CONNECT_DATA=(SERVICE_NAME=orcl)))"})
        user = {"Direct": True, "UserName": "scott", "Password": "tiger", "ConnectionTimeout": 10}
        ssh = through_ssh(self)
        log = pathlib.Path(ssh["SSHServerKey"]).with_name("log")
        with launch.Tunnel() as script, launch.Proxy() as proxy, launch.StandIn() as plain:
            http = {"UseHttp": True, "HttpUrl": script.url}
            for way in (ssh, http, {**ssh, **http}, proxy.settings, {**ssh, **proxy.settings}):
                before = log.read_text().count("Accepted")
                for address in named:
                    with self.subTest(way=way.keys(), address=address):
                        connection = oracle.connect(SSLCACert=self.certificate, **way, **address, **user)
                        self.assertEqual(len(connection.cursor().execute("select * from bench_rows(2000)").fetchall()),
                                         2000)
                        connection.close()
                logins = log.read_text().count("Accepted") - before
                self.assertEqual(logins, len(named) if "UseSSH" in way else 0)
                self.assertTrue(way is ssh or script.counts()[1] or proxy.ask())
                with self.assertRaisesRegex(oracle.OperationalError, "not trusted"):
                    oracle.connect(**way, **named[0], **user)
                with self.assertRaisesRegex(oracle.OperationalError, "server DNS name"):
                    oracle.connect(SSLCACert=self.certificate, **way, **{**named[0], "Host": "localhost"}, **user)
                with self.assertRaises(oracle.OperationalError):    # never without TLS
                    oracle.connect(Server=f"tcps://{plain.address}", **way, **{**user, "ConnectionTimeout": 1})

    def test_http_tunnel(self):
        with launch.Tunnel("--tls", self.certificate) as script, launch.StandIn() as server:
            settings = parameters(server, UseHttp=True, HttpUrl=script.url.replace("http:", "https:"))
            connection = oracle.connect(HttpTrustServerCertificate=True, **settings)
            rows = connection.cursor().execute("select * from bench_rows(5000)").fetchall()
            self.assertEqual(len(rows), 5000)
            connection.close()
            with self.assertRaisesRegex(oracle.OperationalError, "not trusted"):
                oracle.connect(**settings)


class Tls12Test(TlsTest):
    version = "TLSv1_2"


@direct_only
@unittest.skipUnless(shutil.which("openssl"), "needs openssl")
class RevocationTest(unittest.TestCase):
    """The lists of the firm's own authority lie behind a firewall that drops what is sent there."""

    def test_lists_out_of_reach(self):
        silent = socket.create_server(("127.0.0.1", 0))
        self.addCleanup(silent.close)
        with tempfile.TemporaryDirectory() as folder:
            pathlib.Path(folder, "make").write_text(f"""
                set -e
                new="openssl req -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -batch"
                echo "crlDistributionPoints=URI:http://127.0.0.1:{silent.getsockname()[1]}/a" >inter.ext
                echo "subjectAltName=IP:127.0.0.1" >server.ext
                cat inter.ext >>server.ext
                echo "basicConstraints=critical,CA:TRUE" >>inter.ext
                sign() {{
                    $new -subj /CN=$1 -keyout $1.key -out $1.csr
                    openssl x509 -req -in $1.csr -CA $2.pem -CAkey $2.key -CAcreateserial -extfile $1.ext -out $1.pem
                }}
                $new -x509 -subj /CN=root -keyout root.key -out root.pem
                sign inter root
                sign server inter
                cat server.pem inter.pem server.key >all.pem""")
            subprocess.run(["sh", "make"], cwd=folder, check=True, capture_output=True)
            program = """if True:
                import sys, time, oracle
                start = time.monotonic()
                oracle.connect(Server=sys.argv[1], SSLCACert=sys.argv[2], Direct=True, UserName="scott",
                               Password="tiger", ConnectionTimeout=5)
                print(time.monotonic() - start)"""
            with launch.StandIn("--tls", f"{folder}/all.pem") as server:
                times = [float(subprocess.check_output(
                    [sys.executable, "-c", program, f"tcps://127.0.0.1:{server.port}/orcl", f"{folder}/root.pem"],
                    env={**os.environ, "HOME": folder}, text=True, timeout=60)) for process in range(2)]
        self.assertLess(times[0], 2)
        self.assertLess(times[1], 0.7)
