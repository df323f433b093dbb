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
        for values in ([1], ["abc"]), ([1], [1.5]), ([MADE], ["2024-02-30"]):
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


if __name__ == "__main__":
    unittest.main()
