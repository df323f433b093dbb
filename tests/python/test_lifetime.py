"""Objects come and go in every order; nothing leaks; lost servers are survived."""

import gc
import os
import pathlib
import subprocess
import sys
import time
import unittest

from support import DatabaseTest, launch, parameters
import oracle


def memory():
    """Resident memory in KB."""
    return int(pathlib.Path("/proc/self/statm").read_text().split()[1]) * 4


class LifetimeTest(DatabaseTest):
    def sessions(self):
        return self.query("select sessions from standin")[0][0]

    def assert_sessions(self, count):
        for _ in range(100):  # the server needs a moment to notice
            if self.sessions() == count:
                break
            time.sleep(0.01)
        self.assertEqual(self.sessions(), count)

    def test_closing_a_connection_closes_its_cursors(self):
        connection = self.connect()
        cursors = [connection.cursor().execute("select 1 from dual") for _ in range(3)]
        connection.close()
        for cursor in cursors:
            with self.assertRaisesRegex(oracle.InterfaceError, "the cursor already closed"):
                cursor.fetchone()
        for call in (connection.close, connection.commit, connection.cursor):
            with self.assertRaisesRegex(oracle.InterfaceError, "connection is closed"):
                call()
        self.assertEqual([connection.autocommit, connection.id, connection.pooled, connection.pool_id], [None] * 4)

    def test_dropped_objects_end_their_sessions(self):
        before = self.sessions()
        cursor = self.connect().cursor().execute("select 1 from dual")  # keeps its connection
        self.assertEqual(self.sessions(), before + 1)
        self.assertEqual(cursor.fetchone(), (1.0,))
        del cursor
        self.assert_sessions(before)

    def test_cycles_end_their_sessions_too(self):
        class Connection(type(self.connection)):
            pass

        class Cursor(type(self.cursor)):
            pass

        before = self.sessions()
        gc.disable()
        try:
            connection = Connection(**parameters(self.server))
            connection.kept = connection.cursor().execute("select 1 from dual")
            cursor = Cursor(self.connect())
            cursor.itself = cursor
            self.assertEqual(self.sessions(), before + 2)
            del connection, cursor
            self.assertEqual(self.sessions(), before + 2)
        finally:
            gc.enable()
        gc.collect()
        self.assert_sessions(before)

    @unittest.skipIf("ASAN_OPTIONS" in os.environ, "the sanitizer holds back what was freed")
    def test_memory_stays_flat(self):
        self.table("a number(9), b varchar2(100), c clob")

        def work(count):
            for i in range(count):
                cursor = self.connection.cursor()
                cursor.execute("insert into t values (:a, :b, :c)", (i, "text", "x" * 5000 if i % 10 == 0 else None))
                cursor.execute("select a, b, c from t where a = :a", {"a": i}).fetchall()
                try:
                    cursor.execute("select * from nowhere")
                except oracle.DatabaseError:
                    pass
            self.cursor.execute("delete from t")

        work(500)
        gc.collect()
        before, objects = memory(), len(gc.get_objects())
        references = sys.getrefcount(None), sys.getrefcount(oracle.DatabaseError)
        work(3000)
        gc.collect()
        self.assertLess(memory() - before, 3000)
        self.assertLess(len(gc.get_objects()) - objects, 100)
        self.assertLess(sys.getrefcount(oracle.DatabaseError) - references[1], 10)

    def test_leaving_with_everything_open(self):
        program = f"""
import sys
sys.path[:0] = {sys.path!r}
import oracle
oracle.connection_pool.enabled = POOLED
connection = oracle.connect(**{parameters(self.server)!r})
cursor = connection.cursor().execute("select * from bench_rows(10)")
kept = oracle.connect(**{parameters(self.server)!r}, DisablePooling=True).cursor()
sys.modules["kept"] = kept
cursor.fetchone()
"""
        for pooled in ("False", "True"):
            with self.subTest(pooled=pooled):
                done = subprocess.run([sys.executable, "-c", program.replace("POOLED", pooled)], capture_output=True, text=True, timeout=60)
                self.assertEqual((done.returncode, done.stderr), (0, ""))


    def test_leaving_commits_nothing(self):
        self.table("a number")
        program = f"""
import ctypes, sys
sys.path[:0] = {sys.path!r}
import oracle
connection = oracle.connect(**{parameters(self.server)!r}, Autocommit=False)
connection.cursor().execute("insert into t values (1)")
ctypes.pythonapi.Py_IncRef(ctypes.py_object(connection))  # never freed
"""
        subprocess.run([sys.executable, "-c", program], check=True, timeout=60)
        self.assertEqual(self.query("select a from t"), [])

    def test_a_forked_process_leaves_the_sessions_alone(self):
        program = f"""
import os, sys, warnings
warnings.simplefilter("ignore")
sys.path[:0] = {sys.path!r}
import oracle
oracle.connection_pool.enabled = POOLED
settings = {parameters(self.server)!r}
connection = oracle.connect(**settings)
oracle.connect(**settings).close()  # an idle one, if there is a pool
child = os.fork()
if not child:
    assert not oracle.connect(**settings).pooled
    sys.exit()
assert os.waitpid(child, 0)[1] == 0
connection.cursor().execute("select 1 from dual")
assert oracle.connect(**settings).pooled is POOLED
"""
        for pooled in ("False", "True"):
            if pooled == "True" and "libtsan" in os.environ.get("LD_PRELOAD", ""):
                continue  # ThreadSanitizer starts no threads in a forked process
            with self.subTest(pooled=pooled):
                done = subprocess.run([sys.executable, "-c", program.replace("POOLED", pooled)], capture_output=True, text=True, timeout=60)
                self.assertEqual((done.returncode, done.stderr), (0, ""))


class LostServerTest(unittest.TestCase):
    def test_a_lost_connection_is_an_error_and_no_more(self):
        with launch.StandIn() as server:
            connection = oracle.connect(**parameters(server))
            cursor = connection.cursor().execute("select * from bench_rows(100)")
            server.stop()
            self.assertEqual(len(cursor.fetchall()), 100)  # was read already
            for _ in range(2):
                with self.assertRaises(oracle.OperationalError) as caught:
                    cursor.execute("select 1 from dual")
                self.assertIn(caught.exception.error_code, ("3113", "3114", "12571"))
            cursor.close()
            connection.close()
            self.assertIn("connected=False", repr(connection))
            with self.assertRaises(oracle.OperationalError) as caught:
                oracle.connect(**parameters(server))
            self.assertIn("NET: ", str(caught.exception))

    def test_a_lost_connection_with_open_work_is_closed(self):
        for is_known in False, True:
            with self.subTest(is_known=is_known), launch.StandIn() as server:
                connection = oracle.connect(**parameters(server, Autocommit=False))
                cursor = connection.cursor().execute("create table t (n number)").execute("insert into t values (1)")
                server.stop()
                if is_known:
                    self.assertRaises(oracle.OperationalError, cursor.execute, "select 1 from dual")
                connection.close()

    def test_only_a_lost_session_may_refuse_to_roll_back(self):
        with launch.StandIn() as server:
            def close(code, calls):
                connection = oracle.connect(**parameters(server, Autocommit=False))
                connection.cursor().execute(f"begin standin.refuse({code}, {calls}); end;")
                connection.close()

            for code in 28, 1012, 2396:     # killed, logged off, idle for too long: nothing works any more
                close(code, 100)
            self.assertRaisesRegex(oracle.OperationalError, "ORA-02049", close, 2049, 1)


if __name__ == "__main__":
    unittest.main()
