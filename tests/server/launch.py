"""Runs the stand-in database in a process of its own, for tests in Python.

    with launch.StandIn("--level", "11") as server:
        connect(server.address, server.user, server.password)
"""

import pathlib
import subprocess


class StandIn:
    host, user, password, service = "127.0.0.1", "scott", "tiger", "orcl"

    def __init__(self, *options):
        program = pathlib.Path(__file__).with_name("server.py")
        self.process = subprocess.Popen(["/usr/bin/python3", str(program), *map(str, options)],
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        line = self.process.stdout.readline()
        if not line.strip().isdigit():
            self.stop()
            raise RuntimeError("the stand-in database did not start")
        self.port = int(line)
        self.address = f"{self.host}:{self.port}/{self.service}"

    def stop(self):
        self.process.stdin.close()      # ends it
        self.process.wait()
        self.process.stdout.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()
