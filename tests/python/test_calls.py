"""PL/SQL: blocks, procedures, functions and the cursors they return."""

import datetime
import unittest

import oracle
from support import DatabaseTest


class CallsTest(DatabaseTest):
    def routine(self, text):
        self.cursor.execute("create or replace " + text)

    def test_every_parameter_comes_back(self):
        self.routine("procedure twice(a in number, b out number, c in out varchar2) is "
                     "begin b := a * 2; c := c || '!'; end;")
        self.assertEqual(self.cursor.callproc("twice", (4, None, "hey")), (4.0, 8.0, "hey!"))
        self.assertEqual(self.cursor.callproc("twice", 4, None, None), (4.0, 8.0, "!"))

    def test_long_texts_come_back(self):
        self.routine("procedure fill(n in number, a out varchar2, b in out varchar2) is "
                     "begin a := rpad('x', n, 'x'); b := b || a; end;")
        for length in 33, 4001, 32000:
            with self.subTest(length=length):
                self.assertEqual(self.cursor.callproc("fill", (length, None, "ab")),
                                 (float(length), "x" * length, "ab" + "x" * length))

    def test_tables_bring_whole_texts(self):
        head = "procedure put(a in out names)"
        self.routine(f"package pk is type names is table of varchar2(32767) index by binary_integer; {head}; end;")
        self.routine(f"package body pk is {head} is begin a(1) := rpad(a(1) || 'xyz', 32767, '.'); end; end;")
        for value in "", "ab":
            self.assertEqual(self.cursor.callproc("pk.put", [value]), ((value + "xyz").ljust(32767, "."),))

    def test_large_ints_keep_their_digits(self):
        self.routine("function digits(n in number) return varchar2 is begin return to_char(n); end;")
        for number in 2**53 + 1, -2**63, 2**63 - 1, "-12345678901234567890.5", "-" + "9" * 38:
            with self.subTest(number=number):
                self.assertEqual(self.cursor.callproc("digits", (None, number))[0], str(number))

    def test_binary_doubles_have_no_limits(self):
        self.routine("function same(n in binary_double) return binary_double is begin return n; end;")
        for number in 1e300, float("inf"):
            self.assertEqual(self.cursor.callproc("same", (None, number)), (number, number))
        self.assertEqual(str(self.cursor.callproc("same", (None, float("nan")))), "(nan, nan)")
        self.assertEqual(self.cursor.callproc("same", (None, "9007199254740993")), (2.0**53, 2.0**53))

    def test_texts_are_read_as_dates(self):
        self.routine("procedure later(a in out date, b in out timestamp, c in timestamp with time zone, d out varchar2) is "
                     "begin a := a + 1; b := b + 1; d := to_char(c, 'YYYY-MM-DD HH24:MI TZH:TZM'); end;")
        moment = datetime.datetime(2024, 2, 28, 12, 34, 56, 789000)
        result = self.cursor.callproc("later", ("2024-02-28", str(moment), "2024-02-28 12:34 +05:30", None))
        self.assertEqual(result[0], datetime.datetime(2024, 2, 29))
        self.assertEqual(result[1].date(), datetime.date(2024, 2, 29))
        self.assertEqual(result[3], "2024-02-28 12:34 +05:30")
        with self.assertRaisesRegex(oracle.OperationalError, "Could not parse"):
            self.cursor.callproc("later", ("soon", None, None, None))

    def test_a_function_gives_its_result_first(self):
        self.routine("function plus_day(d in date) return date is begin return d + 1; end;")
        day = datetime.datetime(2024, 2, 28)
        self.assertEqual(self.cursor.callproc("plus_day", (None, day)), (day + datetime.timedelta(1), day))

    def test_the_end_of_a_day_stays_in_it(self):
        self.routine("procedure keep(d in out date) is begin d := d; end;")
        for moment in datetime.datetime(2024, 12, 31, 23, 59, 59, 999999), datetime.datetime(4712, 12, 31, 23, 59, 59), datetime.datetime.max:
            for value in moment, str(moment):
                self.assertEqual(self.cursor.callproc("keep", value), (moment.replace(microsecond=0),))

    def test_overloads_are_told_by_number(self):
        heads = ["procedure p(a number, b out varchar2)", "procedure p(a varchar2, b out varchar2, c in out char)"]
        self.routine(f"package pkg is {heads[0]}; {heads[1]}; end;")
        self.routine(f"package body pkg is {heads[0]} is begin b := 'number'; end; "
                     f"{heads[1]} is begin b := 'text'; c := c || '!'; end; end;")
        self.assertEqual(self.cursor.callproc("pkg.p", (1, None)), (1.0, "number"))
        self.assertEqual(self.cursor.callproc("pkg.p:2", ("1", None, "ab")), ("1", "text", "ab!"))
        with self.assertRaises(oracle.OperationalError) as caught:
            self.cursor.callproc("pkg.p:3", (1, None))
        self.assertEqual(caught.exception.error_code, "4043")

    def test_code_that_does_not_compile_is_told_of(self):
        with self.assertRaises(oracle.OperationalError) as caught:
            self.routine("procedure wrong is begin oops end;")
        self.assertEqual(caught.exception.error_code, "24344")

    def test_an_output_is_not_sent(self):
        self.routine("procedure greet(who out varchar2) is begin who := nvl(who, 'nobody'); end;")
        for _ in range(2):
            self.assertEqual(self.cursor.callproc("greet", ("me",)), ("nobody",))

    def test_without_parameters(self):
        self.routine("procedure nothing is begin null; end;")
        self.assertIsNone(self.cursor.callproc("nothing"))

    def test_wrong_calls(self):
        self.assertRaises(oracle.OperationalError, self.cursor.callproc, "no_such_procedure")
        for name in ("x; drop table t", "a.b.c.d.e", "begin null; end;"):
            with self.subTest(name=name), self.assertRaises(oracle.OperationalError):
                self.cursor.callproc(name)
        self.assertEqual(self.query("select 1 from dual"), [(1.0,)])

    def test_a_block_may_return_rows(self):
        self.cursor.execute("declare c sys_refcursor; begin open c for select 'a' x from dual union all "
                            "select 'b' from dual; dbms_sql.return_result(c); end;")
        self.assertEqual(self.cursor.fetchall(), [("a",), ("b",)])

    def test_the_rows_of_a_ref_cursor_are_fetched_from_the_cursor(self):
        self.routine("procedure letters(n in number, c out sys_refcursor) is "
                     "begin open c for select 'a' x from dual union all select 'b' from dual; end;")
        self.assertEqual(self.cursor.callproc("letters", 1, None), (1.0, None))
        self.assertEqual(self.cursor.fetchall(), [("a",), ("b",)])

    def test_a_procedure_that_returns_rows_runs_once(self):
        self.table("a number(9)")
        self.routine("procedure step(c out sys_refcursor) is begin insert into t values (1); "
                     "open c for select count(*) n from t; end;")
        for count in 1.0, 2.0:
            self.cursor.callproc("step", None)
            self.assertEqual(self.cursor.fetchall(), [(count,)])

    def test_a_query_that_failed_while_fetching_runs_again(self):
        self.table("a number(9)")
        text = "select 1 / a from t"
        self.cursor.executemany("insert into t values (:a)", [(1,)] * 100 + [(0,)])
        for _ in range(2):
            self.assertRaises(oracle.OperationalError, self.cursor.execute, text)
        self.connection.cursor().execute("delete from t where a = 0")
        self.assertEqual(len(self.query(text)), 100)

    def test_blocks_change_tables(self):
        self.table("a number(9)")
        self.cursor.execute("begin for i in 1..3 loop insert into t values (i * :f); end loop; end;", {"f": 10})
        self.assertEqual(self.query("select a from t order by a"), [(10,), (20,), (30,)])


if __name__ == "__main__":
    unittest.main()
