"""Values of another kind than their parameter, and columns asked for as another type."""

import datetime
import unittest

import oracle
from support import DatabaseTest

MADE = datetime.datetime(2024, 5, 6, 7, 8, 9, 123456)


class ConversionsTest(DatabaseTest):
    def test_the_first_value_decides_what_the_others_become(self):
        self.table("name varchar2(40), price number, made timestamp")
        self.cursor.executemany("insert into t values (:1, :2, :3)", [
            ["a", 1.5, MADE], [5, "2.25", datetime.date(2024, 1, 2)], [1.5, 3, "2024-01-03 04:05:06"], [True, None, None]])
        self.assertEqual(self.query("select * from t"), [
            ("a", 1.5, MADE), ("5", 2.25, datetime.datetime(2024, 1, 2)), ("1.5", 3.0, datetime.datetime(2024, 1, 3, 4, 5, 6)),
            ("True", None, None)])
        for values in ([1], ["abc"]), ([True], ["2"]), ([MADE], ["2024-02-30"]):
            with self.assertRaises(oracle.Error, msg=values) as caught:
                self.cursor.executemany("insert into t (price) values (:1)", values)
            self.assertIn("invalid parameter value", str(caught.exception))

    def test_columns_are_cut_or_replaced_to_fit_their_type(self):
        self.table("price number, name varchar2(40), made timestamp(6), data raw(8), story clob")
        self.cursor.execute("insert into t values (:1, :2, :3, :4, :5)", [12.5, "2024-05-06", MADE, b"\1", "Käse"])
        cases = {
            "price": {int: 12, str: "12.5", bool: True},
            "name": {int: 0, datetime.date: MADE.date(), datetime.datetime: datetime.datetime(2024, 5, 6), 4: "2024"},
            "made": {str: "2024-05-06 07:08:09.123456", datetime.date: MADE.date(), datetime.time: datetime.time(7, 8, 9)},
            "data": {int: 1, str: "\1"},
            "story": {str: "Käse", 2: "K", 3: "Kä"},  # lengths count bytes, cuts come between characters
        }
        for column, types in cases.items():
            for kind, expected in types.items():
                with self.subTest(column=column, kind=kind):
                    cursor = self.connection.cursor()
                    cursor.addtypecast(column.upper(), kind)
                    self.assertEqual(cursor.execute(f"select {column} from t").fetchone(), (expected,))

    def cast(self, expression, kind):
        """The expression's value as another type."""
        cursor = self.connection.cursor()
        cursor.addtypecast("V", kind)
        return cursor.execute(f"select {expression} v from t").fetchone()[0]

    def test_large_values_cast_without_a_length_arrive_whole(self):
        self.table("c clob, b blob, l long")
        text = "Käse" * 30000
        self.cursor.execute("insert into t values (:1, :2, :3)", [text, text.encode(), text])
        for column in "cbl":
            for kind, expected in {str: text, bytes: text.encode(), oracle.binary: oracle.binary(text.encode())}.items():
                with self.subTest(column=column, kind=kind):
                    value = self.cast(column, kind)
                    self.assertIsInstance(value, kind)
                    self.assertTrue(value == expected)

    def test_a_file_cast_to_bytes_gives_its_contents(self):
        self.table("f bfile")
        cases = {("DOCS", "readme.txt"): bytes(range(256)) * 300, ("DOCS", "missing.txt"): b""}
        for names, contents in cases.items():
            self.cursor.execute("delete from t")
            self.cursor.execute("insert into t values (bfilename('{}', '{}'))".format(*names))
            for kind in bytes, oracle.binary:
                with self.subTest(names=names, kind=kind):
                    value = self.cast("f", kind)
                    self.assertIsInstance(value, kind)
                    self.assertEqual(bytes(value), contents)
        self.cursor.execute("select f from t")
        self.assertRaisesRegex(oracle.Error, "cannot create bytes", self.cursor.fetchone)

    def test_bytes_that_are_no_text_get_replacement_characters(self):
        self.table("r raw(50), b blob")
        for data in b"K\xe4se", b"\xff" * 40:
            self.cursor.execute("delete from t")
            self.cursor.execute("insert into t values (:1, :2)", [data, data])
            for column in "rb":
                with self.subTest(column=column, data=data):
                    self.assertEqual(self.cast(column, str), data.decode(errors="replace"))

    def test_whole_numbers_of_any_size(self):
        self.table("s varchar2(400), c clob, d binary_double")
        for text, expected in {
                "-12345678901234567890": -12345678901234567890, " 9223372036854775808.9": 2**63, "1e30": 10**30,
                "7" * 300: int("7" * 300), "2024.05.06": 0, "abc": 0, "-1.5": -1}.items():
            self.cursor.execute("delete from t")
            self.cursor.execute("insert into t (s, c) values (:1, :2)", [text, text])
            for column in "sc":
                with self.subTest(column=column, text=text):
                    self.assertEqual(self.cast(column, int), expected)
        for number in 1e100, -2.0**70, 2.0**63, 0.5, -7.5:
            self.cursor.execute("delete from t")
            self.cursor.execute("insert into t (d) values (:1)", [number])
            with self.subTest(number=number):
                self.assertEqual(self.cast("d", int), int(self.query("select d from t")[0][0]))


if __name__ == "__main__":
    unittest.main()
