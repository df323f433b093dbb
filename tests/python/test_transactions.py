"""What is committed when, also through a pool."""

import contextlib
import time
import unittest

import oracle
from support import DatabaseTest


class TransactionsTest(DatabaseTest):
    def setUp(self):
        super().setUp()
        self.table("a number(9) not null")

    def committed(self):
        """The values that another session sees."""
        other = self.connect(DisablePooling=True)
        rows = other.cursor().execute("select a from t order by a").fetchall()
        other.close()
        return [a for a, in rows]

    def insert(self, value, connection=None):
        (connection or self.connection).cursor().execute("insert into t values (:a)", value)

    def test_autocommit_is_on_by_default(self):
        self.assertIs(self.connection.autocommit, True)
        self.insert(1)
        self.assertEqual(self.committed(), [1])
        self.connection.rollback()
        self.assertEqual(self.committed(), [1])

    def test_without_autocommit_nothing_is_kept_until_commit(self):
        self.connection.autocommit = False
        self.insert(1)
        self.insert(2)
        self.assertEqual(self.committed(), [])
        self.connection.rollback()
        self.assertEqual(self.query("select a from t"), [])
        self.insert(3)
        self.connection.commit()
        self.insert(4)
        self.assertEqual(self.committed(), [3])
        self.connection.autocommit = True  # commits what is open
        self.assertEqual(self.committed(), [3, 4])
        self.assertRaisesRegex(oracle.ProgrammingError, "invalid param type", setattr, self.connection, "autocommit", 1)

    def test_closing_rolls_back(self):
        connection = self.connect(Autocommit=False)
        self.insert(1, connection)
        connection.close()
        connection = self.connect(Autocommit=False)
        self.insert(2, connection)
        del connection
        self.assertEqual(self.committed(), [])

    def test_work_that_cant_be_rolled_back_is_never_committed(self):
        for code in 1013, 2049:     # a break that comes too late, and a server that refuses for good
            for end in "close", "rollback", "autocommit", "":
                with self.subTest(code=code, end=end):
                    connection = self.connect(Autocommit=False)
                    self.insert(1, connection)
                    connection.cursor().execute(f"begin standin.refuse({code}, 1); end;")
                    with contextlib.suppress(oracle.Error):
                        if end == "autocommit":
                            connection.rollback()
                            connection.autocommit = True
                        elif end:
                            getattr(connection, end)()
                    del connection
                    self.assertEqual(self.committed(), [])

    def test_a_failed_first_statement_leaves_nothing_behind(self):
        self.connection.autocommit = False
        with self.assertRaises(oracle.OperationalError):
            self.cursor.executemany("insert into t values (:a)", [(1,), (2,), (None,), (4,)])
        self.connection.rollback()
        self.insert(5)
        self.connection.commit()
        self.assertEqual(self.committed(), [5])

    def test_runs_before_a_failed_one_are_not_committed_later(self):
        for text in "insert into t values (:a)", "begin insert into t values (:a); end;":
            with self.subTest(text=text):
                with self.assertRaises(oracle.OperationalError):
                    self.cursor.executemany(text, [(1,), (2,), (None,)])
                self.insert(5)
                self.assertEqual(self.committed(), [5])
                self.cursor.executemany(text, [(6,), (7,)])
                self.assertEqual(self.committed(), [5, 6, 7])
                self.cursor.execute("delete from t")

    def test_a_failed_call_is_undone_and_nothing_else(self):
        self.table("a number(9) not null, c clob", "l")
        for rows in ([(1, "x"), (2, "x"), (None, "x")], [(1, "x"), (2, "x" * 5000), (None, "x")]):
            for autocommit in True, False:
                for earlier in [], [7]:
                    with self.subTest(rows=len(rows[1][1]), autocommit=autocommit, earlier=earlier):
                        self.connection.autocommit = autocommit
                        for value in earlier:
                            self.cursor.execute("insert into l values (:a, null)", value)
                        with self.assertRaises(oracle.OperationalError):
                            self.cursor.executemany("insert into l values (:a, :c)", rows)
                        self.assertEqual([a for a, in self.query("select a from l")], earlier)
                        self.connection.rollback()
                        self.assertEqual([a for a, in self.query("select a from l")], earlier if autocommit else [])
                        self.cursor.execute("delete from l")
                        self.connection.commit()

    def test_a_repeated_statement_follows_the_switch(self):
        text = "insert into t values (:a)"
        self.cursor.execute(text, 1)
        self.connection.autocommit = False
        self.cursor.execute(text, 2)
        self.assertEqual(self.committed(), [1])
        self.connection.rollback()
        self.assertEqual(self.committed(), [1])

    def test_row_locks_of_a_query_end_with_the_transaction(self):
        self.insert(1)
        self.connection.autocommit = False
        self.query("select a from t for update")
        self.connection.commit()
        self.cursor.execute("update t set a = 2")
        self.connection.commit()
        self.assertEqual(self.committed(), [2])


class PoolTest(TransactionsTest):
    """The same, and what only pooled connections show."""

    def setUp(self):
        oracle.connection_pool.enabled = True
        self.addCleanup(setattr, oracle.connection_pool, "enabled", False)
        super().setUp()

    def test_a_closed_connection_serves_again(self):
        first = self.connect()
        number = first.id
        self.assertIs(first.pooled, False)
        first.close()
        second = self.connect()
        self.assertEqual((second.pooled, second.id), (True, number))
        other = self.connect(PoolId=7)
        self.assertEqual((other.pooled, other.pool_id), (False, 7))
        alone = self.connect(DisablePooling=True)
        self.assertIs(alone.pooled, False)
        for connection in (second, other, alone):
            connection.close()

    def test_an_old_connection_is_not_used_again(self):
        oracle.connection_pool[8].lifetime = 1000
        self.connect(PoolId=8).close()
        again = self.connect(PoolId=8)
        self.assertIs(again.pooled, True)
        again.close()
        time.sleep(1.1)
        again = self.connect(PoolId=8)
        self.assertIs(again.pooled, False)
        again.close()

    def test_autocommit_is_back_on_for_the_next_user(self):
        connection = self.connect()
        connection.autocommit = False
        self.insert(1, connection)
        connection.close()
        connection = self.connect()
        self.assertTrue(connection.pooled and connection.autocommit)
        self.insert(2, connection)
        connection.close()
        self.assertEqual(self.committed(), [2])

    def test_another_password_gets_no_pooled_connection(self):
        self.connect().close()
        with self.assertRaises(oracle.OperationalError):
            self.connect(Password="lion")


if __name__ == "__main__":
    unittest.main()
