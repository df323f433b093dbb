"""What every program does: connect, ask, read rows."""

import datetime
import unittest

import launch
import oracle
from support import DatabaseTest, parameters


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

    def test_a_query_that_runs_again_tells_the_columns_as_they_are_now(self):
        text, other = "select * from changing", self.connection.cursor()
        day = datetime.datetime(2024, 2, 29)
        many = [f"a_column_with_a_long_name_{i}" for i in range(400)]  # their description takes several packets
        for columns, values in (("a number(5), b varchar2(9)", (7, "x")),
                                ("a number(5), b varchar2(9)", (8, "y")),
                                ("a date, b varchar2(9)", (day, "x")),
                                ("c date, b varchar2(9)", (day, "x")),
                                ("c date", (day,)),
                                ("c varchar2(2000), d varchar2(9), e number(5)", ("x" * 2000, None, 1)),
                                ("e clob, f long", ("text", "long")),
                                (" number(5), ".join(many) + " number(5)", tuple(range(400))),
                                (" number(5), ".join(many) + " date", (*range(399), day)),
                                ("a number(5)", (7,))):
            with self.subTest(columns=columns[:50]):
                other.execute(f"create table changing ({columns})")
                names = [column.split()[0].upper() for column in columns.split(", ")]
                try:
                    other.execute(f"insert into changing values ({', '.join(f':p{i}' for i in range(len(values)))})",
                                  values)
                    for _ in range(3):
                        self.assertEqual(self.query(text), [values])
                        self.assertEqual([column.name for column in self.cursor.description], names)
                finally:
                    other.execute("drop table changing")
                self.assertRaises(oracle.DatabaseError, self.query, text)
                self.assertIsNone(self.cursor.description)

    def test_a_query_that_runs_again_follows_the_casts(self):
        text = "select cast(12 as number(5)) a, :b b from dual"
        for change, row in ((lambda: None, (12, "x")),
                            (lambda: self.cursor.addtypecast("A", str), ("12", "x")),
                            (lambda: self.cursor.addtypecast("B", bytes), ("12", b"x")),
                            (self.cursor.cleartypecast, (12, "x")),
                            (lambda: self.connection.addtypecast("A", float), (12.0, "x")),
                            (self.connection.cleartypecast, (12, "x"))):
            change()
            for _ in range(2):
                self.assertEqual(list(map(repr, self.query(text, "x")[0])), list(map(repr, row)))

    def test_a_block_that_runs_again_may_return_other_columns(self):
        text = """declare c sys_refcursor; begin
                  if :n = 1 then open c for select 'a' x from dual; else open c for select 2 n, 'b' y from dual; end if;
                  dbms_sql.return_result(c); end;"""
        for n, row in ((1, ("a",)), (1, ("a",)), (2, (2.0, "b")), (1, ("a",))):
            self.assertEqual(self.query(text, n), [row])

    def test_an_error_tells_its_number_and_the_connection_goes_on(self):
        with self.assertRaises(oracle.DatabaseError) as caught:
            self.query("select * from nowhere")
        self.assertEqual(caught.exception.error_code, "942")
        self.assertEqual(self.query("select 1 from dual"), [(1.0,)])

    def test_a_wrong_password_is_refused(self):
        with self.assertRaises(oracle.OperationalError) as caught:
            self.connect(Password="lion")
        self.assertEqual(caught.exception.error_code, "1017")

    def test_only_rows_that_arrived_count(self):
        numbers = "select n from (select level n from dual connect by level < 900) where n <= {}"
        block = "declare c sys_refcursor; begin open c for {}; dbms_sql.return_result(c); end;"
        for miscount in 1, 1000, -1:
            with launch.StandIn("--miscount", miscount) as server:
                cursor = oracle.connect(**parameters(server)).cursor()
                cursor.execute("create procedure p(most in number, c out sys_refcursor) is begin open c for "
                               + numbers.format("most") + "; end;")
                for count in 0, 1, 25, 26, 60, 801:
                    rows = [(float(i),) for i in range(1, count + 1)]
                    with self.subTest(miscount=miscount, count=count):
                        query = numbers.format(count)
                        self.assertEqual(cursor.execute(query).fetchall(), rows)
                        self.assertEqual(cursor.rowcount, count)
                        self.assertEqual(cursor.execute(block.format(query)).fetchall(), rows)
                        cursor.callproc("p", count, None)
                        self.assertEqual([cursor.fetchone() for _ in rows] + cursor.fetchmany(9), rows)
                for _ in range(2):  # the second time with defines, for the LOBs
                    texts = cursor.execute("select to_clob('x') c from dual union all select to_clob('y') from dual")
                    self.assertEqual([str(text) for text, in texts.fetchall()], ["x", "y"])
                cursor.connection.close()


if __name__ == "__main__":
    unittest.main()
