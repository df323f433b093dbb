"""What every program does: connect, ask, read rows."""

import datetime
import unittest

import oracle
from support import DatabaseTest


class QueryTest(DatabaseTest):
    def test_rows_arrive_as_python_values(self):
        self.assertEqual(self.query("select 'hello' from dual"), [("hello",)])
        self.table("id number(9), price number(12, 2), name varchar2(100), made date")
        made = datetime.datetime(2024, 2, 29, 12, 34, 56)
        self.cursor.execute("insert into t values (:id, :price, :name, :made)", (7, 1.25, "Käse", made))
        self.cursor.execute("insert into t values (8, null, null, null)")
        self.assertEqual(self.query("select * from t order by id"), [(7, 1.25, "Käse", made), (8, None, None, None)])
        self.assertEqual([column.name for column in self.cursor.description], ["ID", "PRICE", "NAME", "MADE"])
        self.assertEqual(self.cursor.rowcount, 2)

    def test_columns_that_can_only_be_null(self):
        for text in ("null", "''", "null || ''", "null, 'x', null"):
            with self.subTest(text=text):
                self.cursor.execute(f"select {text} from dual")
                self.assertEqual(self.cursor.fetchall(), [tuple(map({"'x'": "x"}.get, text.split(", ")))])
        self.assertEqual(self.query("select null a, level b from dual connect by level < 4"),
                         [(None, 1.0), (None, 2.0), (None, 3.0)])

    def test_long_columns(self):
        self.table("id number(5), l long")
        self.table("id number(5), l long raw", "u")
        text, data = "Käse😀" * 30000, bytes(range(256)) * 800
        for table, values in (("t", ["short", None, text]), ("u", [b"short", None, data])):
            with self.subTest(table=table):
                rows = list(enumerate(values))
                for row in rows:
                    self.cursor.execute(f"insert into {table} values (:id, :l)", row)
                self.assertEqual(self.query(f"select * from {table} order by id"), rows)

    def test_an_error_tells_its_number_and_the_connection_goes_on(self):
        with self.assertRaises(oracle.DatabaseError) as caught:
            self.query("select * from nowhere")
        self.assertEqual(caught.exception.error_code, "942")
        self.assertEqual(self.query("select 1 from dual"), [(1.0,)])

    def test_a_wrong_password_is_refused(self):
        with self.assertRaises(oracle.OperationalError) as caught:
            self.connect(Password="lion")
        self.assertEqual(caught.exception.error_code, "1017")


if __name__ == "__main__":
    unittest.main()
