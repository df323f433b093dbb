"""Servers that fall silent: nobody who leaves has to wait for them."""

import subprocess
import sys
import time
import unittest

from support import direct_only, launch, parameters

PROGRAM = """
import os, signal, sys, time
sys.path[:0] = {path!r}
import oracle

def connect(**others):
    return oracle.connect(**{{**{settings!r}, **others}})

def silence():
    os.kill({pid}, signal.SIGSTOP)
    while open("/proc/{pid}/stat").read().split()[2] != "T":
        time.sleep(0.01)
    print(time.monotonic(), flush=True)

def raises(call, *args):
    try:
        call(*args)
    except oracle.OperationalError as error:
        return str(error)
"""

POOLED = "oracle.connection_pool.enabled = True\n"
MOMENTS = {
    "close": "c = connect(); silence(); c.close()",
    "close without a limit for connecting": "c = connect(ConnectionTimeout=0); silence(); c.close()",
    "close with open work": """
c = connect(autocommit=False)
c.cursor().execute("create table silent (n number)").execute("insert into silent values (1)")
silence()
assert "timed out" in raises(c.close), c""",
    "del": "c = connect(); cursor = c.cursor().execute('select 1 from dual'); silence(); del c, cursor",
    "exit": "sys.modules['kept'] = [connect() for _ in range(30)]; silence()",
    "return to a pool": POOLED + "c = connect(); silence(); c.close()",
    "exit with a pool": POOLED + """
for c in [connect(pool_id=n % 3) for n in range(30)]:
    c.close()
silence()""",
    "reuse with a check": POOLED + """
oracle.connection_pool.validate = True
connect().close()
silence()
assert "timed out" in raises(connect)""",
}


@direct_only
class SilentServerTest(unittest.TestCase):
    def check(self, program, silent, server, **others):
        start = PROGRAM.format(path=sys.path, settings=parameters(server, **{"ConnectionTimeout": 1, **others}),
                               pid=silent.process.pid)
        try:
            done = subprocess.run([sys.executable, "-c", start + program], capture_output=True, text=True, timeout=40)
            ended = time.monotonic()
        finally:
            silent.resume()
        self.assertEqual((done.returncode, done.stderr), (0, ""))
        self.assertLess(ended - float(done.stdout), 10)

    def test_nothing_waits_for_long(self):
        with launch.StandIn() as server:
            for moment, program in MOMENTS.items():
                with self.subTest(moment):
                    self.check(program, server, server)

    def test_nor_for_the_web_server_of_a_tunnel(self):
        with launch.StandIn() as server, launch.Tunnel() as script:
            self.check(MOMENTS["exit"].replace("30", "15"), script, server, ConnectionTimeout=5, UseHttp=True,
                       HttpUrl=script.url)


if __name__ == "__main__":
    unittest.main()
