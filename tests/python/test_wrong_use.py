"""Wrong arguments, and Python code that interferes with the call that runs it: always an
exception or a result, never a crash."""

import array
import datetime
import decimal
import gc
import random
import sys
import unittest
import warnings

import oracle
from support import DatabaseTest


def failing():
    yield 1
    raise RuntimeError("no more")


class Rude:
    """Fails wherever it is asked for something."""

    def refuse(self, *_):
        raise RuntimeError("no")

    __str__ = __repr__ = __index__ = __float__ = __len__ = __getitem__ = __eq__ = __hash__ = __bool__ = refuse


class OwnList(list):
    pass


class OwnInt(int):
    def __index__(self):
        raise RuntimeError("no")


class WrongUseTest(DatabaseTest):
    def odd_values(self):
        """New ones each time: some can be used up."""
        binary, description = oracle.binary, self.described[0]
        return [None, True, 0, -1, 3, 2**31, 2**63, -2**100, OwnInt(7), 1.5, float("nan"), float("-inf"), 1e300,
                "", "id", "absolute", "dict", "a\0b", "\ud800", "select :a from dual", "select 1 from dual", "x" * 5000,
                b"", b"\xff\0", bytearray(b"x"), memoryview(b"abcd")[::2], array.array("d", [1, 2]), decimal.Decimal("1.5"),
                (), [], {}, {1: 2}, {"a": 1}, {"id": int}, {1, 2}, range(3), [()], [(1,), (2,)], OwnList([1]), iter([1]),
                failing(), iter(()), object(), Rude(), Rude, int, str, list, object, len,
                datetime.date(1, 1, 1), datetime.datetime.max, datetime.time(), datetime.timedelta(1), oracle.STRING,
                oracle.NaN, oracle.Infinity, oracle.Point(1, 2), binary(b"x"), binary.__new__(binary), binary, description,
                type(description), type(description)(), type(oracle.STRING)(), self.connection, self.cursor, oracle]

    def test_every_method_with_every_kind_of_value(self):
        self.described = self.cursor.execute("select * from bench_rows(3)").description
        chance = random.Random(5)
        skipped = {"__class__", "__init_subclass__", "__subclasshook__", "__getattribute__", "__setattr__", "__delattr__"}
        owners = [lambda: self.connection, lambda: self.cursor, lambda: oracle, lambda: self.described[0],
                  lambda: oracle.connection_pool, lambda: oracle.connection_pool[1], lambda: oracle.STRING,
                  lambda: oracle.Binary(b"x"), lambda: oracle.Point(1, 2), lambda: oracle.NaN, lambda: oracle.Infinity]
        outcomes = {"results": 0, "errors": 0}
        for name, value in (("enabled", False), ("min_size", 0), ("max_size", 100), ("lifetime", 0), ("validate", False)):
            self.addCleanup(setattr, oracle.connection_pool, name, value)
        self.enterContext(warnings.catch_warnings(action="ignore"))
        for _ in range(12000):
            if "connected=True" not in repr(self.connection):
                self.connection = self.connect()
            if "CLOSED" in repr(self.cursor) or self.cursor.connection is not self.connection:
                self.cursor = self.connection.cursor()
                if chance.random() < 0.8:
                    self.cursor.execute("select * from bench_rows(3)")
            owner = chance.choice(owners)()
            name = chance.choice([name for name in dir(owner) if name not in skipped])
            values = chance.sample(self.odd_values(), 3)
            try:
                member = getattr(owner, name)
                if not callable(member):
                    if owner is oracle:
                        continue
                    delattr(owner, name) if chance.random() < 0.1 else setattr(owner, name, values[0])
                elif chance.random() < 0.1:
                    member(*values[1:], **{chance.choice(["name", "mode", "value", "x", "Host", "a;b"]): values[0]})
                else:
                    member(*values[:chance.randrange(4)])
                outcomes["results"] += 1
            except (Exception, StopIteration):
                outcomes["errors"] += 1
        gc.collect()
        self.assertGreater(min(outcomes.values()), 1000, outcomes)  # else nothing was tried

    def test_parameters_that_close_what_they_are_for(self):
        self.table("a number(9), b varchar2(10)")
        insert = "insert into t values (:a, :b)"

        def values(action):
            yield 1
            action()
            yield "x"

        closed = "the cursor already closed"
        for closes in ("cursor", "connection"):
            for run in (lambda cursor, items: cursor.execute(insert, items),
                        lambda cursor, items: cursor.executemany(insert, [(1, "a"), items]),
                        lambda cursor, items: cursor.executemany(insert, (row for row in [items])),
                        lambda cursor, items: cursor.callproc("nothing", items)):
                connection = self.connect()
                cursor = connection.cursor()
                with self.subTest(closes=closes), self.assertRaisesRegex(oracle.InterfaceError, closed):
                    run(cursor, values({"cursor": cursor, "connection": connection}[closes].close))
        self.cursor.execute(insert, values(lambda: self.cursor.execute("select 1 from dual")))
        self.assertEqual(self.query("select a, b from t"), [(1, "x")])

    def test_an_int_is_text_by_its_digits(self):
        """Whatever its class makes of it, for that runs in the middle of the call."""
        class Closing(int):
            def __str__(self):
                self.cursor.close()
                return "closed"

            __repr__ = __format__ = __str__

        self.table("a varchar2(4000), c clob")
        self.cursor.execute("create or replace procedure same(a in out varchar2, c in out clob) is begin a := a; end;")
        for number in 1, -10**30:
            value = Closing(number)
            value.cursor = self.cursor
            text = str(number)
            for other in "text", "x" * 5000:
                self.cursor.executemany("insert into t values (:a, :c)", [("a", other), (value, value), (value, other)])
                self.assertEqual(self.query("select a, c from t"), [("a", other), (text, text), (text, other)])
                self.cursor.execute("delete from t")
            self.assertEqual(self.cursor.callproc("same", (value, value)), (text, text))
        limit = sys.get_int_max_str_digits()
        self.addCleanup(sys.set_int_max_str_digits, limit)
        sys.set_int_max_str_digits(0)       # the interpreter's own Python code would run
        with self.assertRaisesRegex(oracle.OperationalError, "invalid parameter value"):
            self.cursor.executemany("insert into t values (:a, null)", [("a",), (10**10000,)])

    def test_rows_of_a_cursor_may_be_its_own_parameters(self):
        self.table("a number(9)")
        self.cursor.executemany("insert into t values (:a)", [1, 2])
        self.cursor.execute("select a + 2 from t")
        self.cursor.executemany("insert into t values (:a)", self.cursor)
        self.assertEqual(self.query("select a from t order by a"), [(1,), (2,), (3,), (4,)])

    def test_values_that_act_while_they_are_freed(self):
        class Last(str):
            def __del__(self):
                cursor.close()

        cursor = self.connection.cursor()
        cursor.execute("select :a from dual", iter([Last("x")]))
        self.assertIn("CLOSED", repr(cursor))

    def test_names_that_act_while_they_are_read(self):
        class Name:
            def __str__(self):
                connection.close()
                return "name"

        connection = self.connect()
        self.assertRaisesRegex(oracle.InterfaceError, "connection is closed", connection.cursor, Name())

    def test_an_error_on_its_way_survives_what_is_dropped_with_it(self):
        def use():
            connection = self.connect(Autocommit=False)
            connection.cursor().execute("select 1 from dual")
            raise KeyError("mine")

        self.assertRaises(KeyError, use)

    def test_a_failed_start_leaves_a_closed_connection(self):
        kind = type(self.connection)
        connection = kind.__new__(kind)
        self.assertRaises(oracle.OperationalError, connection.__init__, "Nonsense=1")
        self.assertRaisesRegex(oracle.InterfaceError, "connection is closed", connection.cursor)
        self.assertIn("connected=False", repr(connection))
        self.assertRaisesRegex(oracle.ProgrammingError, "initialized already", self.connection.__init__, "Direct=True")
        self.assertEqual(self.query("select 1 from dual"), [(1.0,)])


if __name__ == "__main__":
    unittest.main()
