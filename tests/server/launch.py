"""Runs the stand-in database, the tunnel script and a proxy in processes of their own, for tests in
Python.

    with launch.StandIn("--level", "11") as server:
        connect(server.address, server.user, server.password)
"""

import pathlib
import signal
import subprocess


def make_certificate(folder):
    """A server's certificate that vouches for itself, with its key."""
    path = pathlib.Path(folder, "server.pem")
    subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
                    "-subj", "/O=Firm/CN=db", "-addext", "subjectAltName=IP:127.0.0.1", "-days", "3",
                    "-keyout", f"{folder}/key", "-out", path], check=True, capture_output=True)
    with path.open("a") as file:
        file.write(pathlib.Path(folder, "key").read_text())
    return str(path)


class Program:
    name = None

    def __init__(self, *options):
        program = pathlib.Path(__file__).with_name(self.name)
        self.process = subprocess.Popen(["/usr/bin/python3", str(program), *map(str, options)],
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        line = self.process.stdout.readline()
        if not line.strip().isdigit():
            self.stop()
            raise RuntimeError(f"{self.name} did not start")
        self.port = int(line)

    def resume(self):
        """Lets a program go on that somebody has stopped with SIGSTOP: so it plays dead."""
        self.process.send_signal(signal.SIGCONT)

    def stop(self):
        self.resume()
        self.process.stdin.close()      # ends it
        self.process.wait()
        self.process.stdout.close()

    def ask(self):
        """What the program has counted since the last question, as words."""
        self.process.stdin.write("\n")
        self.process.stdin.flush()
        return self.process.stdout.readline().split()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()


class StandIn(Program):
    name = "server.py"
    host, user, password, service = "127.0.0.1", "scott", "tiger", "orcl"

    @property
    def address(self):
        return f"{self.host}:{self.port}/{self.service}"


class Tunnel(Program):
    name = "tunnel.py"

    @property
    def url(self):
        return f"http://127.0.0.1:{self.port}/"

    def counts(self):
        """Connections and requests since the last question, and bytes written in all."""
        return tuple(map(int, self.ask()))


class Proxy(Program):
    """An HTTP proxy. `ask` tells where its tunnels have led."""

    name = "proxy.py"

    @property
    def settings(self):
        return {"ProxyHostName": "127.0.0.1", "ProxyPort": self.port}
