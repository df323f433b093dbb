"""Values of every kind, into the database and back."""

import array
import collections
import datetime
import decimal
import math
import os
import pathlib
import struct
import types
import unittest

import oracle
from support import DatabaseTest, launch, parameters


class ValuesTest(DatabaseTest):
    def round_trip(self, column, value, expected=None):
        try:
            self.table(f"v {column}")
            self.cursor.execute("insert into t values (:v)", (value,))
            self.assertEqual(self.query("select v from t"), [(value if expected is None else expected,)])
        finally:
            self.doCleanups()

    def test_there_and_back(self):
        moment = datetime.datetime(2024, 2, 29, 23, 59, 59, 999999)
        cases = [
            ("number(4)", -9999), ("number(9)", 999999999), ("number(18)", -(10**18 - 1)), ("number(12, 2)", 1234567.89),
            ("number", 0.1), ("number", -1e-20), ("number", 1.5e120), ("binary_double", -0.5),
            ("varchar2(100)", "Grüße 😀 中文"), ("varchar2(100)", " a\0b "), ("varchar2(4000)", "x" * 4000),
            ("char(5)", "abc", "abc  "), ("raw(100)", bytes(range(100))), ("raw(2000)", b"\0" * 2000),
            ("date", datetime.datetime(1899, 12, 29, 1, 2, 3)), ("date", datetime.datetime(1, 1, 1)),
            ("date", datetime.date(9999, 12, 31), datetime.datetime(9999, 12, 31)),
            ("date", moment, moment.replace(microsecond=0)), ("timestamp", moment), ("timestamp(6)", datetime.datetime(1, 1, 1, 0, 0, 0, 1)),
            ("date", datetime.time(12, 30, 15), datetime.datetime(1899, 12, 30, 12, 30, 15)),
            ("date", datetime.time.max, datetime.datetime(1899, 12, 30, 23, 59, 59)),
            ("clob", "short"), ("clob", "Käse😀" * 3000), ("blob", b"short"), ("blob", bytes(range(256)) * 40),
            ("raw(10)", oracle.Binary(b"abc"), b"abc"), ("number(5)", True, 1),
        ]
        for column, value, *expected in cases:
            with self.subTest(column=column, value=repr(value)[:30]):
                self.round_trip(column, value, *expected)

    def test_null_is_none_in_every_type(self):
        kinds = ["number(4)", "number", "varchar2(10)", "varchar2(4000)", "raw(10)", "date", "timestamp", "clob", "blob"]
        self.table(", ".join(f"c{i} {kind}" for i, kind in enumerate(kinds)))
        marks = ", ".join(f":c{i}" for i in range(len(kinds)))
        self.cursor.execute(f"insert into t values ({marks})", [None] * len(kinds))
        self.cursor.execute(f"insert into t values ({marks})", [None, None, "", "", b"", None, None, None, None])
        self.assertEqual(self.query("select * from t"), [(None,) * len(kinds)] * 2)

    def test_columns_without_a_python_form_hurt_only_where_they_have_a_value(self):
        self.cursor.execute("create type pair as object (x number, y number)")
        columns = {"obj pair": "pair(1, 2)", "doc xmltype": "xmltype('<a/>')", "anything sys.anydata": None,
                   "refers ref pair": None, "doc_file bfile": "bfilename('DIR', 'a.txt')",
                   "months interval year to month": "interval '1-2' year to month",
                   "time interval day to second": "interval '1 2:3:4' day to second"}
        self.table("id number(5), story clob, " + ", ".join(columns))
        self.cursor.execute("insert into t (id, story) values (1, 'text')")
        self.assertEqual(self.query("select * from t"), [(1, "text") + (None,) * len(columns)])
        self.assertEqual([column.type_code for column in self.cursor.description[2:]], [128, 130, 131, 129, 120, 115, 116])
        for column, value in columns.items():
            name = column.split()[0]
            if value:
                with self.subTest(column=name):
                    self.cursor.execute(f"insert into t (id, {name}) values (2, {value})")
                    self.cursor.execute(f"select id, {name} from t order by id")
                    self.assertEqual(self.cursor.fetchone(), (1, None))
                    with self.assertRaisesRegex(oracle.OperationalError, "unsupported value type|cannot create bytes"):
                        self.cursor.fetchone()
                    self.cursor.execute("delete from t where id = 2")

    def test_values_that_python_refuses_are_errors_of_the_module(self):
        self.cursor.execute("select * from bench_rows(3, 'xb')")
        day = datetime.datetime(2020, 1, 1)
        self.assertEqual(self.cursor.fetchone(), ("K\N{REPLACEMENT CHARACTER}se", day))
        self.assertRaisesRegex(oracle.OperationalError, "year", self.cursor.fetchone)
        self.assertEqual(self.cursor.fetchone()[1], day)

    def test_long_values_go_into_every_column_that_takes_them(self):
        text, data = "Käse😀" * 3000, bytes(range(256)) * 40
        self.table("id number(5), c clob, n nclob, b blob, l long, r raw(2000)")
        for column in "cnl":
            with self.subTest(column=column):
                self.cursor.execute(f"insert into t (id, {column}) values (:id, :v)", (1, text))
                self.assertEqual(self.query(f"select {column} from t where {column} is not null"), [(text,)])
                with self.assertRaises(oracle.OperationalError) as caught:      # no text is made of bytes
                    self.cursor.execute(f"insert into t (id, {column}) values (:id, :v)", (1, data))
                self.assertEqual(caught.exception.error_code, "932")
        self.cursor.execute("insert into t (id, b) values (:id, :v)", (2, data))
        self.assertEqual(self.query("select b from t where id = 2"), [(data,)])
        with self.assertRaises(oracle.OperationalError) as caught:
            self.cursor.execute("insert into t (id, r) values (:id, :v)", (3, data))
        self.assertEqual(caught.exception.error_code, "12899")

    def test_large_objects_of_ten_megabytes(self):
        self.table("c clob, b blob")
        # However the text is cut into even pieces, the cut splits a character.
        text, data = "x" + "😀" * 2600000, struct.pack("<I", 0xDEADBEEF) * 2621440
        self.cursor.execute("insert into t values (:c, :b)", (text, data))
        ((text_back, data_back),) = self.query("select c, b from t")
        self.assertTrue(text_back == text and data_back == data)

    def test_large_objects_that_come_with_their_rows(self):
        self.table("i number(9), c clob, b blob")
        rows = [(i, "ä" * size, b"x" * size) for i, size in enumerate([1, 10000, 16384, 16385, 20000, 32768, 32769])]
        rows.append((9, "a" + "😀" * 9000, b""))
        for row in rows:
            self.cursor.execute("insert into t values (:i, :c, :b)", row)
        rows[-1] = rows[-1][:2] + (None,)
        for _ in range(2):      # from the second time on they come along
            self.assertTrue(self.query("select * from t order by i") == rows)

    def test_values_that_have_no_place(self):
        class Odd:
            pass
        self.table("v number")
        cases = [(2**63, "invalid parameter value"), (-2**63 - 1, "invalid parameter value"),
                 (decimal.Decimal("1.5"), "unsupported value type"), (oracle.NaN, "unsupported value type"),
                 (Odd(), "unsupported value type"), (datetime.timedelta(1), "unsupported value type"),
                 (math.nan, "invalid parameter value"), (1e126, "invalid parameter value"), (-1e300, "invalid parameter value")]
        for value, text in cases:
            with self.subTest(value=value), self.assertRaisesRegex(oracle.OperationalError, text) as caught:
                self.cursor.execute("insert into t values (:v)", (value,))
            self.assertFalse(hasattr(caught.exception, "error_code"))   # "1" would be a duplicate key
        with self.assertRaises(UnicodeEncodeError):
            self.cursor.execute("insert into t values (:v)", ("\ud800",))
        self.assertEqual(self.query("select count(*) from t"), [(0.0,)])

    def test_refused_values_are_found(self):
        """The errors carry a note of where the value stood."""
        insert = "insert into t values (:first, :second)"
        self.table("a number, b number")
        rows = [(n, n) for n in range(5)]
        rows[3] = 1, 2**70
        cases = [(self.cursor.execute, (1, decimal.Decimal(1)), "`second` is of type `decimal.Decimal`"),
                 (self.cursor.execute, {"second": 1, "first": [2]}, "`first` is of type `list`"),
                 (self.cursor.executemany, rows, "`second` in rows[3] is of type `int`"),
                 (self.cursor.executemany, [(1, 2), (3, math.nan)], "`second` in rows[1] is of type `float`"),
                 (self.cursor.executemany, [(1, "a"), (3, math.nan)], "`second` in rows[1] is of type `float`"),
                 (self.cursor.executemany, [(1, 2), (3, object())], "`second` in rows[1] is of type `object`"),
                 (self.cursor.executemany, [(1, 2), {1, 2}], "rows[1] is of type `set`"),
                 (self.cursor.executemany, memoryview(b"ab"), "The rows are of type `memoryview`"),
                 (self.cursor.execute, {1, 2}, "The parameters are of type `set`"),
                 (lambda *_: self.query("select 1 a, interval '1' day b from dual"), (), "column `B`")]
        for call, values, place in cases:
            with self.subTest(place), self.assertRaises(oracle.OperationalError) as caught:
                call(insert, values)
            self.assertTrue(caught.exception.__notes__[0].endswith(place), caught.exception.__notes__)
            self.assertIn(str(caught.exception), ("unsupported value type", "invalid parameter value"))

    def test_the_limits_of_a_number(self):
        self.table("v number")
        for value in math.nextafter(1e126, 0), 1e-130, -0.0, math.inf, -math.inf:
            with self.subTest(value=value):
                self.cursor.execute("delete from t")
                self.cursor.execute("insert into t values (:v)", (value,))
                self.assertEqual(self.query("select v from t"), [(value,)])

    def test_a_time_that_is_none_is_refused(self):
        """As data frames mark a missing one: a subclass, unequal to itself."""
        self.table("a number, b timestamp")
        insert = "insert into t values (:a, :b)"
        for kind, fields in (datetime.datetime, (1, 1, 1)), (datetime.date, (1, 1, 1)), (datetime.time, ()):
            missing = type("Missing", (kind,), {"__eq__": lambda *_: False, "__ne__": lambda *_: True})(*fields)
            plain = type("Own", (kind,), {})(*fields)
            for run in (lambda value: self.cursor.execute(insert, (1, value)),
                        lambda value: self.cursor.execute(insert, {"a": 1, "b": value}),
                        lambda value: self.cursor.executemany(insert, [(1, plain), (2, value)])):
                with self.subTest(kind):
                    self.assertRaisesRegex(oracle.OperationalError, "invalid parameter value", run, missing)
                    self.assertEqual(self.query("select count(*) from t"), [(0,)])
                    run(plain)
                    self.cursor.execute("delete from t")

    def test_a_value_that_is_refused_leaves_the_session(self):
        self.table("v number")
        for length in 10, 20000:
            with self.subTest(length=length):
                with self.assertRaises(oracle.OperationalError):
                    self.cursor.execute("insert into t values (:v) " + " " * length + "/**/", (1e200,))
                self.assertEqual(self.query("select count(*) from t"), [(0.0,)])


class NarrowDatabaseTest(DatabaseTest):
    """A database whose own character set is Windows-1252."""

    options = "--charset", 178, "--utf8-clobs"

    def test_national_columns_keep_every_character(self):
        self.table("a varchar2(50), n nvarchar2(50)")
        self.cursor.execute("insert into t values (:a, :n)", ("Käse €", "Käse 中文 😀"))
        self.assertEqual(self.query("select a, n from t where a = :a", "Käse €"), [("Käse €", "Käse 中文 😀")])

    def test_large_texts(self):
        self.table("c clob")
        for text in "Käse €", "Käse €" * 3000:
            self.cursor.execute("insert into t values (:c)", text)
        for _ in range(2):
            self.assertTrue(self.query("select c from t") == [("Käse €",), ("Käse €" * 3000,)])


class SurrogatesDatabaseTest(DatabaseTest):
    """The character set UTF8 (871) has characters beyond U+FFFF in a form of its own."""

    options = "--charset", 871

    def test_characters_beyond_the_first_plane(self):
        text = "Grüße 😀 中文 𝄞"
        self.table("v varchar2(100), long_text varchar2(32767), c clob, n nvarchar2(100)")
        long_text = text * 1100
        self.cursor.execute("insert into t values (:v, :l, :c, :n)", (text, long_text, long_text, text))
        self.cursor.execute(f"insert into t values ('{text}', null, '{text}', n'{text}')")
        for unicode in False, True:
            cursor = self.connect(UseUnicode=unicode).cursor()
            self.assertEqual(cursor.execute("select * from t").fetchall(),
                             [(text, long_text, long_text, text), (text, None, text, text)])


class LongTextsTest(unittest.TestCase):
    """Long texts come after the other values of their row; both sides must agree on which are long."""

    def test_values_keep_their_columns(self):
        # A letter of each character set, with its length there.
        for charset, letter, width in (873, "한", 3), (871, "한", 3), (830, "語", 2), (178, "é", 1), (171, "Ж", 1):
            for level, *options in (11,), (12,), (18,), (18, "--standard-strings"):
                with launch.StandIn("--charset", charset, "--level", level, *options) as server:
                    for unicode in False, True:
                        connection = oracle.connect(**parameters(server, UseUnicode=unicode))
                        cursor = connection.cursor()
                        longest = 32767 if level == 18 and not options else 4000
                        cursor.execute(f"create table t (a varchar2({longest}), n nvarchar2(2000), b varchar2(4000), c clob, m nclob)")
                        sizes = [n for n in (1300, 1500, 2500, 3999, 12000) if n < longest]
                        rows = [("x" * size, "z", "short", "y" * size, None) for size in sizes]
                        rows += [(letter * (longest // width), "日本" * 700, letter, letter * 5000, "日" * 3000),
                                 ("x" * 3000 + letter, "日" * 2000, letter * (4000 // width), letter * 1500, "日" * 1500)]
                        if charset in (871, 873):
                            rows += [("😀" * 8, "😀", "😀", "😀" * 2000, None), ("한" * 1300 + "😀", "x", "힣", "힣😀", "😀")]
                        for row in rows:
                            cursor.execute("insert into t values (:a, :n, :b, :c, :m)", row)
                        cursor.executemany("insert into t select :a, :n, :b, :c, :m from dual", rows[-2:])
                        with self.subTest(charset=charset, level=level, options=options, unicode=unicode):
                            self.assertTrue(cursor.execute("select * from t").fetchall() == rows + rows[-2:])
                            if charset in (871, 873):
                                cursor.execute("select '😀', :x as \"😀\" from dual", ("😀",))
                                self.assertEqual(cursor.fetchall(), [("😀", "😀")])
                                self.assertEqual(cursor.description[1][0], "😀")
                        cursor.execute("drop table t")
                        connection.close()

    def test_short_texts_stay_in_their_place(self):
        for charset in 830, 854:
            with launch.StandIn("--charset", charset, "--level", 12) as server:
                connection = oracle.connect(**parameters(server))
                connection.cursor().execute("create table t (v varchar2(4000))")
                for length, long_values in (129, 0), (1333, 0), (1334, 2):
                    with self.subTest(charset=charset, length=length):
                        cursor, text = connection.cursor(), "x" * length
                        cursor.execute("insert into t values (:v) returning 'a' into :a", (text, None))
                        self.assertEqual(cursor.execute("select count(*) from t where v = :v", (text,)).fetchone()[0], 1)
                        self.assertEqual(cursor.execute("select long_values from standin").fetchone()[0], long_values)

    def test_texts_that_fit_as_national_ones_need_no_lobs(self):
        fitting = [("語" * 1500,), ("語" * 2000,), ("語",), (None,)] * 25
        longer = [("x" * 3000 + "語",)]
        for charset, level, *options in (832, 12), (852, 18, "--standard-strings"), (852, 18):
            with launch.StandIn("--charset", charset, "--level", level, *options) as server:
                cursor = oracle.connect(**parameters(server)).cursor()
                cursor.execute("create table t (v varchar2(4000))")
                for rows in fitting, fitting + longer + fitting:
                    with self.subTest(charset=charset, level=level, options=options, rows=len(rows)):
                        cursor.execute("delete from t")
                        before = cursor.execute("select round_trips from standin").fetchone()[0]
                        cursor.executemany("insert into t values (:v)", rows)
                        self.assertLess(cursor.execute("select round_trips from standin").fetchone()[0] - before, 15)
                        self.assertTrue(cursor.execute("select v from t").fetchall() == rows)

    def test_national_columns_and_arguments_keep_every_character(self):
        text = "日本" * 750
        with launch.StandIn("--charset", 178) as server:
            cursor = oracle.connect(**parameters(server)).cursor()
            cursor.execute("create table t (a varchar2(4000), c clob, n nclob)")
            cursor.execute("insert into t values (:x, :x, :X)", (text,))
            cursor.execute("create procedure keep(n nclob) is begin insert into t values (null, null, n); end;")
            cursor.callproc("keep", (text,))
            self.assertTrue(cursor.execute("select n from t").fetchall() == [(text,)] * 2)


class ParametersTest(DatabaseTest):
    def setUp(self):
        super().setUp()
        self.table("a number(9), b varchar2(4000)")

    def test_containers(self):
        for arguments in [((1, "x"),), ([1, "x"],), ({"b": "x", "A": 1},), (1, "x"), (iter((1, "x")),)]:
            self.cursor.execute("insert into t values (:a, :b)", *arguments)
        self.cursor.execute("insert into t values (?, ?)", (1, "x"))
        self.cursor.execute("insert into t select a + :n, b from t where a = 1 and :n = 1", {"n": 1})
        self.assertEqual(self.query("select a, b, count(*) from t group by a, b order by a"), [(1, "x", 6.0), (2, "x", 6.0)])
        self.assertEqual(self.query("select :a + :b from dual", array.array("i", [3, 4])), [(7.0,)])
        self.assertEqual(self.query("select 1 from dual", None), [(1.0,)])

    def test_everything_like_a_mapping_or_an_iterable(self):
        text = "insert into t values (:a, :b)"
        names = {"A": 1, "b": "x"}
        for values in (collections.ChainMap(names), collections.UserDict(names), types.MappingProxyType(names),
                       names.values(), collections.deque([1, "x"]), collections.UserList([1, "x"])):
            with self.subTest(type=type(values)):
                self.cursor.execute(text, values)
                self.cursor.executemany(text, [values] * 2)
        for rows in ({(1, "x"), (1, "x", )}, frozenset([(1, "x")]), {"r": (1, "x")}.values(), collections.deque([(1, "x")]),
                     collections.ChainMap({"r": (1, "x")})):
            with self.subTest(type=type(rows)):
                self.cursor.executemany(text, rows)
        self.assertEqual(self.query("select a, b, count(*) from t group by a, b"), [(1, "x", 23.0)])

    def test_rows_of_mixed_kinds_keep_every_value(self):
        day, moment = datetime.date(2024, 2, 29), datetime.datetime(2024, 2, 29, 12, 34, 56, 789000)
        cases = [
            ("number", [True, 2, 3], [1.0, 2.0, 3.0]), ("number", [False, 2.5], [0.0, 2.5]), ("number", [2.5, 3, True], [2.5, 3.0, 1.0]),
            ("number", [5, 2.5, True, None], [5.0, 2.5, 1.0, None]), ("number", [True, 5, "7", 2.5], [1.0, 5.0, 7.0, 2.5]),
            ("varchar2(30)", [2**60, 2.0], [str(2**60), "2"]), ("number(1)", [True, "0", "1"], [1, 0, 1]),
            ("raw(9)", ["", b"a\xff", oracle.Binary(b"b")], [None, b"a\xff", b"b"]), ("varchar2(9)", [b"", "a"], [None, "a"]),
            ("varchar2(9)", ["007", 7], ["007", "7"]), ("number(9)", [None, "", 5], [None, None, 5]),
            ("timestamp", [day, moment], [datetime.datetime(2024, 2, 29), moment]),
        ]
        wrong = [("number", [0.5, 2**53 + 1]), ("number", [2**53 + 1, 0.5]), ("number", [5, "9007199254740993", 0.5]),
                 ("number", [True, "7"]), ("number", [True, b"a"]), ("raw(9)", [b"a", "b"]),
                 ("varchar2(9)", ["a", b"b"]), ("varchar2(9)", [7, "007"]), ("number", [1, moment]), ("date", [day, 1])]
        for kind, values, *expected in cases + wrong:
            with self.subTest(kind=kind, values=values):
                self.cursor.execute(f"create table m (i number(5), v {kind})")
                try:
                    rows = list(enumerate(values))
                    if expected:
                        self.cursor.executemany("insert into m values (:i, :v)", rows)
                    else:
                        with self.assertRaisesRegex(oracle.OperationalError, "invalid parameter value"):
                            self.cursor.executemany("insert into m values (:i, :v)", rows)
                    self.assertEqual([v for _, v in self.query("select i, v from m order by i")], expected[0] if expected else [])
                finally:
                    self.cursor.execute("drop table m")

    def test_a_long_text_costs_its_own_row_only(self):
        def trips():
            return self.connect().cursor().execute("select * from standin").fetchone()[0]
        self.table("i number(9), c clob, d varchar2(4000)", "l")
        rows = [(i, "x" * (5000 if i in (0, 500, 501, 999) else 10), "y" if i % 3 else None) for i in range(1000)]
        before = trips()
        self.cursor.executemany("insert into l values (:i, :c, :d)", rows)
        self.assertEqual(self.cursor.rowcount, 1000)
        self.assertLess(trips() - before, 60)
        self.assertEqual(self.query("select * from l order by i"), rows)
        self.assertEqual([i for i, in self.query("select i from l")], list(range(1000)))

    def test_wrong_containers(self):
        cases = [((1,), "incorrect number of parameter values"), ({"a": 1, "c": 2}, "parameter `c` not found"),
                 ((1, 2, 3), "incorrect number of parameter values"), ({"a": 1, "A": 2}, "incorrect number of parameter values")]
        self.cursor.execute("insert into t values (:a, :b)", (1, "x"))
        for values, text in cases:
            with self.subTest(values=values), self.assertRaisesRegex(oracle.OperationalError, text):
                self.cursor.execute("insert into t values (:a, :b)", values)
        for call in (lambda text: self.cursor.execute(text),  # must not store the last values again
                     lambda text: self.cursor.executemany(text, [{1, "x"}]),  # a set has no order
                     lambda text: self.cursor.execute(text, bytearray(b"ab"))):
            self.assertRaises(oracle.OperationalError, call, "insert into t values (:a, :b)")
        self.assertEqual(self.query("select count(*) from t"), [(1.0,)])

    def test_many_rows_go_in_one_call(self):
        def trips():
            return self.connect().cursor().execute("select * from standin").fetchone()[0]
        rows = [(i, None if i % 7 == 0 else str(i) * (i % 50)) for i in range(10000)]
        self.cursor.executemany("insert into t values (:a, :b)", [(0, "first")])
        before = trips()
        self.cursor.executemany("insert into t values (:a, :b)", rows)
        self.assertEqual(self.cursor.rowcount, 10000)
        self.assertLess(trips() - before, 40)  # the measuring connections' own calls included
        self.cursor.execute("delete from t where b = 'first'")
        expected = [(i, text or None) for i, text in rows]
        self.assertEqual(self.query("select a, b from t order by a"), expected)

    @unittest.skipIf("ASAN_OPTIONS" in os.environ, "the sanitizer needs memory of its own")
    def test_a_call_takes_little_memory(self):
        def memory(name):
            return int(pathlib.Path("/proc/self/status").read_text().split(name + ":")[1].split()[0])

        rows = [(i, "short") for i in range(30000)]
        rows[20000] = (20000, "x" * 3900)
        pathlib.Path("/proc/self/clear_refs").write_text("5")   # forgets the peak until now
        before = memory("VmRSS")
        self.cursor.executemany("insert into t values (:a, :b)", rows)
        self.assertLess(memory("VmHWM") - before, 50000)        # KB; all slots as long as that text: 117,000
        self.assertEqual(self.cursor.rowcount, 30000)
        self.assertTrue(self.query("select a, b from t order by a") == rows)
        self.cursor.execute("delete from t")
        with self.assertRaisesRegex(oracle.OperationalError, "ORA-"):
            self.cursor.executemany("insert into t values (:a, :b)", rows + [(10**12, "y")])
        self.assertEqual(self.query("select count(*) from t"), [(0,)])   # all or none

    def test_rows_of_growing_length_keep_every_value(self):
        texts = ["x" * 1, "y" * 2500, "z" * 10, "ä" * 2000, None]
        self.cursor.executemany("insert into t values (:a, :b)", (iter((i, text)) for i, text in enumerate(texts)))
        self.assertEqual([text for _, text in self.query("select a, b from t order by a")], texts)

    def test_the_first_value_decides_the_type_of_all(self):
        self.cursor.executemany("insert into t values (:a, :b)", [(None, "a"), (2, "b"), (3.0, "c")])
        self.assertEqual([a for a, _ in self.query("select a, b from t order by b")], [None, 2, 3])
        with self.assertRaisesRegex(oracle.OperationalError, "invalid parameter value"):
            self.cursor.executemany("insert into t values (:a, :b)", [(1, "a"), ("b", "b")])
        self.cursor.executemany("insert into t values (:a, :b)", [])
        self.assertEqual(self.cursor.rowcount, 0)

    def test_input_sizes(self):
        self.cursor.setinputsizes(int, str)
        self.cursor.execute("insert into t values (:a, :b)", (None, "x"))
        self.cursor.setinputsizes(5)
        with self.assertRaisesRegex(oracle.OperationalError, "incorrect number of inputsizes, expected 2"):
            self.cursor.execute("insert into t values (:a, :b)", (1, "x"))
        self.cursor.setinputsizes(["int"], None)
        with self.assertRaisesRegex(oracle.OperationalError, "invalid inputsize"):
            self.cursor.execute("insert into t values (:a, :b)", (1, "x"))
        self.cursor.setinputsizes()
        self.cursor.execute("insert into t values (:a, :b)", (1, "x"))


if __name__ == "__main__":
    unittest.main()
