"""The life of a cursor: states, fetching, positions, descriptions, type casts."""

import collections.abc
import csv
import datetime
import io
import unittest

import oracle
from support import DatabaseTest, parameters


class CursorTest(DatabaseTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        connection = oracle.connect(**parameters(cls.server))
        cursor = connection.cursor()
        cursor.execute("create table numbers (id number(9))")
        cursor.executemany("insert into numbers values (:id)", [(i,) for i in range(1, 5001)])
        connection.close()

    def numbers(self, count):
        return self.cursor.execute("select id from numbers where id <= :count order by id", count)

    def test_fetching_in_every_way(self):
        rows = [(i,) for i in range(1, 8)]
        self.numbers(7)
        self.assertEqual((self.cursor.rownumber, self.cursor.rowcount), (0, 7))
        self.assertEqual(self.cursor.fetchone(), rows[0])
        self.assertEqual(self.cursor.next(), rows[1])
        self.assertEqual(self.cursor.fetchmany(), rows[2:3])
        self.assertEqual(self.cursor.fetchmany(2), rows[3:5])
        self.assertEqual(self.cursor.fetchmany(-5), rows[5:6])
        self.assertEqual(self.cursor.rownumber, 6)
        self.assertEqual(self.cursor.fetchall(), rows[6:])
        self.assertEqual((self.cursor.fetchone(), self.cursor.fetchmany(3), self.cursor.fetchall()), (None, [], []))
        self.assertRaises(StopIteration, self.cursor.next)
        self.assertEqual(list(self.numbers(7)), rows)
        self.cursor.arraysize = 0
        self.assertEqual((self.numbers(7).fetchmany(), self.cursor.arraysize), (rows[:1], 1))

    def test_block_borders(self):
        for count in (0, 1, 24, 25, 26, 27, 49, 50, 51, 800, 801, 5000):
            with self.subTest(count=count):
                self.assertEqual(len(self.numbers(count).fetchall()), count)

    def test_scroll_reaches_every_row_from_everywhere(self):
        rows = [1, 2, 3, 4, 5]
        self.numbers(5)
        for start in range(6):
            for target in range(-1, 7):
                for mode in ("absolute", "relative"):
                    self.cursor.scroll(0, "absolute")
                    self.cursor.fetchmany(start) if start else None
                    value = target if mode == "absolute" else target - start
                    with self.subTest(start=start, target=target, mode=mode):
                        if 0 <= target < 5:
                            self.cursor.scroll(value, mode)
                            self.assertEqual(self.cursor.rownumber, target)
                            self.assertEqual([row[0] for row in self.cursor.fetchall()], rows[target:])
                        else:
                            self.assertRaises(IndexError, self.cursor.scroll, value, mode)
        with self.assertRaisesRegex(oracle.ProgrammingError, "invalid scroll mode"):
            self.cursor.scroll(1, "sideways")

    def test_row_types(self):
        self.assertIs(self.cursor.rowtype, tuple)
        for wanted, expected in ((list, [1]), (" LIST ", [1]), ("dict", {"ID": 1}), (tuple, (1,))):
            self.cursor.rowtype = wanted
            self.assertEqual(self.numbers(1).fetchone(), expected)
        for wrong in ("object", int, 5):
            with self.assertRaisesRegex(oracle.ProgrammingError, "invalid row type"):
                self.cursor.rowtype = wrong

    def test_sizes_in_a_description(self):
        self.table("a varchar2(10)")
        for unicode, size in (False, 10), (True, 24):
            with self.subTest(unicode=unicode):
                column = self.connect(UseUnicode=unicode).cursor().execute("select a from t").description[0]
                self.assertEqual((column.display_size, column.internal_size), (10, size))

    def test_description(self):
        self.table("n number(12, 2) not null, v varchar2(10), r raw(5)")
        self.assertIsNone(self.cursor.description)
        self.cursor.execute("select n, v, r, v from t")
        number, text, raw, again = self.cursor.description
        self.assertEqual((number.name, number.type_code, number.null_ok), ("N", 105, False))
        self.assertEqual(tuple(text)[:3], ("V", 102, 10))
        self.assertTrue(text.null_ok and text[6])
        self.assertIn("(VARCHAR2)", repr(text))
        self.assertEqual((len(raw), raw[-7]), (7, "R"))
        self.assertNotEqual(again.name, "V")  # so that no column of a dict is lost
        self.assertRaisesRegex(IndexError, "index out of range", lambda: raw[7])
        self.assertRaises(oracle.Error, self.cursor.execute, "select nothing from t")
        self.assertIsNone(self.cursor.description)

    def test_states_and_their_errors(self):
        cursor = self.cursor
        self.assertIn("NEW", repr(cursor))
        not_yet = "cannot fetch from a cursor which is not executed yet"
        with self.assertRaisesRegex(oracle.ProgrammingError, not_yet):
            cursor.fetchone()
        self.assertRaises(oracle.OperationalError, cursor.execute, "select * from nowhere")
        self.assertIn("PREPARED", repr(cursor))
        self.assertEqual(cursor.rowcount, -1)
        with self.assertRaisesRegex(oracle.ProgrammingError, not_yet):
            cursor.fetchall()
        self.table("a number")
        with self.assertRaisesRegex(oracle.ProgrammingError, "the cursor does not return rows"):
            cursor.fetchall()
        for method, arguments, text in [
                (cursor.execute, (), "no query specified"), (cursor.execute, (5,), "invalid query specified"),
                (cursor.execute, (" \n",), "invalid query specified"), (cursor.callproc, (), "no procedure specified"),
                (cursor.callproc, ("",), "invalid procedure specified"),
                (cursor.executemany, ("", []), "cannot execute a cursor with an empty query")]:
            with self.assertRaisesRegex(oracle.ProgrammingError, text):
                method(*arguments)
        named = self.connection.cursor(name="once")
        named.execute("select 1 from dual")
        with self.assertRaisesRegex(oracle.ProgrammingError, "named cursor can not be executed more than once"):
            named.execute("select 1 from dual")
        cursor.close()
        self.assertIn("CLOSED", repr(cursor))
        self.assertEqual((cursor.rowcount, cursor.rownumber, cursor.lastrowid), (-1, None, None))
        self.assertIs(cursor.connection, self.connection)
        for call in (cursor.close, cursor.fetchone, lambda: cursor.execute("select 1 from dual")):
            with self.assertRaisesRegex(oracle.InterfaceError, "the cursor already closed"):
                call()

    def test_statements_are_told_from_queries_by_the_server(self):
        self.table("a number(9)")
        for text, rows in [("(select 1 from dual)", 1), ("with x as (select 2 a from dual) select a from x", 1),
                           ("-- a comment\nselect 3 from dual", 1), ("insert into t select id from numbers where id <= 3", None),
                           ("update t set a = a + 1", None)]:
            with self.subTest(text=text):
                self.cursor.execute(text)
                if rows is None:
                    self.assertEqual(self.cursor.rowcount, 3)
                else:
                    self.assertEqual(len(self.cursor.fetchall()), rows)

    def test_parameters_come_in_any_container(self):
        class Record(collections.abc.Mapping):
            def __getitem__(self, name):
                return {"a": 1, "b": "x"}[name]

            def __iter__(self):
                return iter(("b", "a"))

            def __len__(self):
                return 2

        for values in ((1, "x"), {"b": "x", "a": 1}, collections.ChainMap({"a": 1}, {"b": "x", "a": 7}),
                       collections.UserDict(a=1, b="x"), Record(), {1: 0, "x": 0}.keys(), collections.deque([1, "x"]),
                       collections.UserList([1, "x"])):
            with self.subTest(values=values):
                self.assertEqual(self.cursor.execute("select :a, :b from dual", values).fetchall(), [(1.0, "x")])
        for values in {1, "x"}, bytearray(b"ab"), object():
            with self.subTest(values=values), self.assertRaisesRegex(oracle.OperationalError, "unsupported value type"):
                self.cursor.execute("select :a, :b from dual", values)

        self.table("a number(9), b varchar2(9)")
        people = {1: (1, "x"), 2: Record()}
        for rows in people.values(), {(1, "x"), (2, "y")}, collections.deque(people.values()):
            with self.subTest(rows=rows):
                self.cursor.execute("delete from t")
                self.assertEqual(self.cursor.executemany("insert into t values (:a, :b)", rows).rowcount, 2)
                self.assertIn((1, "x"), self.query("select * from t"))

    def test_help_tells_how_methods_are_called(self):
        connection = type(self.connection)
        cursor = type(self.cursor)
        for owner in oracle, connection, cursor:
            for name, method in vars(owner).items():
                if name.startswith("_") or isinstance(method, type) or not callable(method):
                    continue
                with self.subTest(owner=owner.__name__, name=name):
                    self.assertIn(f"\r\n\r\nSYNTAX\r\n    {name}(", method.__doc__)
        self.assertIn("help(cursor)", oracle.__doc__)
        self.assertEqual(oracle.OraOperationalError.__doc__, oracle.OperationalError.__doc__)

    def test_type_casts(self):
        query = "select * from bench_rows(1)"
        self.assertEqual(self.query(query)[0][::2], (1, 79.19))
        self.connection.addtypecast(oracle.NUMBER, float)
        self.assertIs(type(self.query(query)[0][0]), float)
        self.cursor.addtypecast({"ID": str, "NAME": 4})  # the cursor's own rules come first
        self.assertEqual(self.query(query)[0][:2], ("1", "name"))
        self.cursor.cleartypecast()
        self.connection.cleartypecast()
        self.assertIs(type(self.query(query)[0][0]), int)
        self.cursor.addtypecast(self.cursor.description[3], datetime.date)
        self.assertEqual(self.query(query)[0][3], datetime.date(2020, 1, 1))
        for arguments, text in [((), "incorrect number of arguments"), ((105,), "invalid python type"),
                                ((105, object), "invalid python type"), ((9999, str), "invalid database type"),
                                ((1.5, str), "incorrect argument type")]:
            with self.assertRaisesRegex(oracle.ProgrammingError, text):
                self.cursor.addtypecast(*arguments)

    def test_numbers_cast_to_text_and_int_keep_all_digits(self):
        self.table("n number(38), f float")
        number = 12345678901234567890123456789012345678
        self.cursor.execute(f"insert into t values ({number}, {number})")
        for kind in str, int:
            self.cursor.cleartypecast()
            self.cursor.addtypecast(["N", "F"], kind)
            self.assertEqual(self.query("select n, f from t"), [(kind(number),) * 2])

    def test_rows_keep_the_casts_that_they_were_read_with(self):
        for owner in (self.cursor, self.connection):
            owner.addtypecast("ID", str)
            self.cursor.execute("select * from bench_rows(2)")
            owner.cleartypecast()
            self.assertEqual([row[0] for row in self.cursor], ["1", "2"])

    def test_a_row_without_a_python_form_is_passed(self):
        self.cursor.execute("select interval '1' day from dual union all select null from dual")
        with self.assertRaisesRegex(oracle.OperationalError, "unsupported value type"):
            self.cursor.fetchone()
        self.assertEqual((self.cursor.rownumber, self.cursor.fetchall()), (1, [(None,)]))

    def test_casting_large_values_cuts_nothing(self):
        self.table("c clob, b blob")
        self.cursor.execute("insert into t values (:c, :b)", ("x" * 5000, b"y" * 5000))
        self.cursor.addtypecast(oracle.STRING, str)
        self.cursor.addtypecast(oracle.BINARY, bytes)
        self.assertEqual(self.query("select c, b from t"), [("x" * 5000, b"y" * 5000)])
        self.cursor.cleartypecast()
        self.cursor.addtypecast("B", oracle.binary)
        self.assertIsInstance(self.query("select b from t")[0][0], oracle.binary)

    def test_a_consumer_of_the_db_api(self):
        self.cursor.execute("select * from bench_rows(2)")
        out = io.StringIO()
        writer = csv.writer(out)
        writer.writerow(column[0] for column in self.cursor.description)
        writer.writerows(self.cursor)
        self.assertEqual(out.getvalue().split(), ["ID,NAME,AMOUNT,CREATED", "1,name", "of", "row", "000001,79.19,2020-01-01", "01:12:01",
                                                    "2,name", "of", "row", "000002,158.38,2020-01-01", "02:24:02"])


if __name__ == "__main__":
    unittest.main()
