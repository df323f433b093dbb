"""Real SQL and PL/SQL through the whole stand-in."""

import threading
import unittest
import unittest.mock
from decimal import Decimal

from client import Client, ServerError
from launch import StandIn
from standin import values
from standin.messages import BATCH_ERRORS, FETCH

N = values.number
NUMBER, TEXT, CLOB, CURSOR = (2, 22), (1, 100), (112, 4000), (102, 1)


def setUpModule():
    global server
    server = StandIn()


def tearDownModule():
    server.stop()


class Sql(unittest.TestCase):
    def setUp(self):
        self.client = Client(server.port)
        self.addCleanup(self.client.close)

    def query(self, text, binds=(), row=()):
        """All rows with numbers as Decimal and text as str."""
        self.client.execute(text, binds, [row] if binds else (), options=FETCH, count=1000)
        kinds = [column[1] for column in self.client.columns]
        return [tuple(None if value is None else values.decimal(value) if kind == 2 else
                      value.decode() if kind in (1, 96) else value for kind, value in zip(kinds, row))
                for row in self.client.rows]

    def run_all(self, *texts):
        for text in texts:
            self.client.execute(text)

    def test_expressions(self):
        for text, expected in (
                ("1/3", Decimal("0." + "3" * 40)), ("0.1 + 0.2", Decimal("0.3")), ("-2 * (3 - 5)", 4),
                ("12345678901234567890123456789012345678 + 1", Decimal("12345678901234567890123456789012345679")),
                ("'a' || NULL || 'b'", "ab"), ("''", None), ("nvl(NULL, 'x')", "x"), ("decode(NULL, NULL, 1, 2)", 1),
                ("to_char(date '2024-01-31' + 1, 'YYYY-MM-DD')", "2024-02-01"),
                ("add_months(date '2024-01-31', 1) - date '2024-01-01'", 59),
                ("case when 'a' = 'a ' then 'padded' end", "padded"), ("length('\u20acuro')", 4),
                ("substr('hello', -3, 2)", "ll"), ("round(2.345, 2)", Decimal("2.35")), ("q'[it's]'", "it's"),
                ("extract(hour from interval '1 05:30:00' day to second)", 5), ("user", "SCOTT"),
                ("cast('1.5' as number(3))", 2), ("to_number('7') + '3'", 10), ("mod(-7, 3)", -1)):
            with self.subTest(text):
                self.assertEqual(self.query(f"SELECT {text} FROM dual"), [(expected,)])

    def test_errors(self):
        self.run_all("CREATE TABLE e(id NUMBER(3) PRIMARY KEY, name VARCHAR2(3) NOT NULL, amount NUMBER(4,2))",
                     "INSERT INTO e VALUES (1, 'a', 0)")
        for text, code in (
                ("SELECT * FROM missing", 942), ("SELECT missing FROM e", 904), ("SELEC 1", 900), ("SELECT 1 FROM", 903),
                ("CREATE TABLE e(id NUMBER)", 955), ("INSERT INTO e VALUES (1, 'b', 0)", 1),
                ("INSERT INTO e VALUES (2, '', 0)", 1400), ("UPDATE e SET name = NULL", 1407),
                ("INSERT INTO e VALUES (2, 'long', 0)", 12899), ("INSERT INTO e VALUES (2, 'b', 100)", 1438),
                ("INSERT INTO e VALUES ('x', 'b', 0)", 1722), ("SELECT 1/0 FROM dual", 1476),
                ("SELECT * FROM e WHERE id = :1", 1008), ("INSERT INTO e VALUES (1)", 947), ("DROP TABLE missing", 942),
                ("SELECT to_date('2024-13-01', 'YYYY-MM-DD') FROM dual", 1843), ("SELECT 'open FROM dual", 1756),
                ("BEGIN missing(1); END;", 6550), ("SELECT id FROM e ORDER BY", 936)):
            with self.subTest(text), self.assertRaises(ServerError) as caught:
                self.client.execute(text, options=FETCH, count=1)
            self.assertEqual(caught.exception.code, code, text)
        self.assertEqual(self.query("SELECT count(*) FROM e"), [(1,)])

    def test_descriptions(self):
        self.client.execute("CREATE TABLE d(a NUMBER(5), b NUMBER(7,2), c NUMBER, d VARCHAR2(10) NOT NULL, e VARCHAR2(10 CHAR),"
                            "f NVARCHAR2(10), g CHAR(3), h DATE, i TIMESTAMP(3), j TIMESTAMP WITH TIME ZONE, k RAW(9), l CLOB,"
                            "m BLOB, n BINARY_DOUBLE, o INTERVAL DAY TO SECOND, p LONG, q FLOAT)")
        self.client.execute("SELECT * FROM d")
        self.assertEqual([column[1:] for column in self.client.columns], [
            (2, 22, 5, 0, True), (2, 22, 7, 2, True), (2, 22, 0, -127, True), (1, 10, 0, 0, False), (1, 40, 0, 0, True),
            (1, 20, 0, 0, True), (96, 3, 0, 0, True), (12, 7, 0, 0, True), (180, 11, 0, 3, True), (181, 13, 0, 6, True),
            (23, 9, 0, 0, True), (112, 4000, 0, 0, True), (113, 4000, 0, 0, True), (101, 8, 0, 0, True),
            (183, 11, 2, 6, True), (8, 0, 0, 0, True), (2, 22, 126, -127, True)])

    def test_queries(self):
        self.run_all("CREATE TABLE q(id NUMBER, parent NUMBER, name VARCHAR2(10))",
                     "INSERT INTO q SELECT level, level - 1, 'n' || level FROM dual CONNECT BY level <= 5")
        for text, expected in (
                ("SELECT name FROM q WHERE id IN (2, '3') AND name LIKE 'n%' ORDER BY id DESC", [("n3",), ("n2",)]),
                ("SELECT a.id, b.name FROM q a, q b WHERE a.parent = b.id(+) AND a.id < 3 ORDER BY 1", [(1, None), (2, "n1")]),
                ("SELECT count(*), sum(id), max(name) FROM q GROUP BY mod(id, 2) ORDER BY 1", [(2, 6, "n4"), (3, 9, "n5")]),
                ("SELECT * FROM (SELECT id FROM q ORDER BY id DESC) WHERE rownum < 3", [(5,), (4,)]),
                ("WITH w AS (SELECT id FROM q WHERE id > 4) SELECT id FROM w UNION ALL SELECT 0 FROM dual", [(5,), (0,)]),
                ("SELECT id FROM q a WHERE EXISTS (SELECT 1 FROM q WHERE parent = a.id) OFFSET 3 ROWS", [(4,)]),
                ("SELECT name FROM q WHERE rowid = (SELECT min(rowid) FROM q)", [("n1",)]),
                ("SELECT table_name, column_name, data_type FROM user_tab_columns WHERE table_name = 'Q' AND column_id = 3",
                 [("Q", "NAME", "VARCHAR2")])):
            with self.subTest(text):
                self.assertEqual(self.query(text), expected)

    def test_array_insert_with_a_bad_row(self):
        client = self.client
        client.execute("CREATE TABLE a(id NUMBER PRIMARY KEY)")
        rows = [[N(number)] for number in (1, 2, 1, 3)]
        with self.assertRaises(ServerError):
            client.execute("INSERT INTO a VALUES (:1)", [NUMBER], rows)
        self.assertEqual(client.count, 2)
        client.execute("ROLLBACK")
        with self.assertRaises(ServerError) as caught:
            client.execute("INSERT INTO a VALUES (:1)", [NUMBER], rows, options=BATCH_ERRORS)
        self.assertEqual((caught.exception.code, client.count, client.batch[0][:2]), (24381, 3, (2, 1)))

    def test_transactions(self):
        other = Client(server.port)
        self.addCleanup(other.close)
        self.run_all("CREATE TABLE t(id NUMBER)", "INSERT INTO t VALUES (1)", "SAVEPOINT s", "INSERT INTO t VALUES (2)",
                     "ROLLBACK TO s")

        def count(client):
            client.execute("SELECT id FROM t", options=FETCH, count=9)
            return len(client.rows)
        self.assertEqual((count(self.client), count(other)), (1, 0))
        self.client.simple(14)
        self.assertEqual(count(other), 1)
        self.client.execute("DELETE FROM t")
        self.client.simple(15)
        self.assertEqual(count(self.client), 1)

    def test_locked_rows(self):
        other = Client(server.port)
        self.addCleanup(other.close)
        self.run_all("CREATE TABLE k(id NUMBER)", "INSERT INTO k VALUES (1)", "COMMIT", "SELECT id FROM k FOR UPDATE")
        with self.assertRaises(ServerError) as caught:
            other.execute("SELECT id FROM k FOR UPDATE NOWAIT")
        self.assertEqual(caught.exception.code, 54)
        rollback = threading.Timer(0.2, self.client.simple, [14])
        rollback.start()
        other.execute("UPDATE k SET id = 2")
        rollback.join()
        self.assertEqual(other.count, 1)

    def test_returning(self):
        self.client.execute("CREATE TABLE r(id NUMBER, name VARCHAR2(9) DEFAULT 'none')")
        self.client.returning = True
        self.client.execute("INSERT INTO r(id) VALUES (:1) RETURNING id, name INTO :2, :3", [NUMBER, NUMBER, TEXT],
                            [[N(5), None, None], [N(6), None, None]])
        self.assertEqual(self.client.outs, [[N(5)], [b"none"], [N(6)], [b"none"]])
        self.client.execute("UPDATE r SET id = id + 1 RETURNING id INTO :1", [NUMBER], [[None]])
        self.assertEqual(self.client.outs, [[N(6), N(7)]])

    def test_merge_and_repeated_bind(self):
        self.run_all("CREATE TABLE m(id NUMBER, n NUMBER)", "INSERT INTO m VALUES (1, 1)")
        self.client.execute("MERGE INTO m USING (SELECT 1 id FROM dual UNION ALL SELECT 2 FROM dual) s ON (m.id = s.id) "
                            "WHEN MATCHED THEN UPDATE SET n = n + :x WHEN NOT MATCHED THEN INSERT VALUES (s.id, :x)",
                            [NUMBER, (0, 0)], [[N(5), None]])
        self.assertEqual(self.query("SELECT id, n FROM m ORDER BY id"), [(1, 6), (2, 5)])

    def test_lobs(self):
        client = self.client
        client.execute("CREATE TABLE l(c CLOB, b BLOB)")
        client.execute("INSERT INTO l VALUES (:1, empty_blob())", [(8, 150000)], [["\u20ac".encode() * 50000]])
        client.execute("SELECT c, b FROM l FOR UPDATE", options=FETCH, count=1)
        clob, blob = client.rows[0]
        self.assertEqual(client.lob(1, clob, amount=0)[0], 50000)
        self.assertEqual(client.lob(2, clob, 49999, 10), (2, "\u20ac\u20ac".encode("utf-16-be")))
        for offset in range(0, 10_000_000, 1_000_000):
            client.lob(64, blob, offset + 1, 0, data=bytes([offset // 1_000_000]) * 1_000_000)
        client.execute("BEGIN dbms_lob.trim(:1, :2); END;", [(113, 4000), NUMBER], [[blob, N(9_500_000)]])
        client.simple(14)
        client.execute("SELECT b FROM l", options=FETCH, count=1)
        blob = client.rows[0][0]
        self.assertEqual(client.lob(1, blob, amount=0)[0], 9_500_000)
        self.assertEqual(client.lob(2, blob, 9_000_000, 2)[1], b"\x08\x09")

    def test_plsql(self):
        client = self.client
        self.run_all("""CREATE PACKAGE p AS
                          TYPE names IS TABLE OF VARCHAR2(30) INDEX BY BINARY_INTEGER;
                          PROCEDURE work(a IN names, b OUT names, n IN OUT NUMBER);
                          FUNCTION twice(x NUMBER := 4) RETURN NUMBER;
                        END p;""",
                     """CREATE PACKAGE BODY p AS
                          PROCEDURE work(a IN names, b OUT names, n IN OUT NUMBER) IS BEGIN
                            FOR i IN REVERSE 1 .. a.COUNT LOOP b(i) := upper(a(i)); n := n + i; END LOOP;
                          END;
                          FUNCTION twice(x NUMBER := 4) RETURN NUMBER IS BEGIN RETURN x * 2; END;
                        END p;""")
        client.execute("BEGIN p.work(:a, :b, n => :n); END;", [(1, 30, 5), (1, 30, 5), NUMBER], [[[b"x", b"y"], [], N(1)]])
        self.assertEqual(client.outs, [[b"X", b"Y"], N(4)])
        self.assertEqual(self.query("SELECT p.twice(3), p.twice() FROM dual"), [(6, 8)])
        client.execute("""DECLARE total NUMBER := 0; CURSOR c IS SELECT level n FROM dual CONNECT BY level <= 4;
                          BEGIN
                            FOR r IN c LOOP
                              IF r.n = 2 THEN CONTINUE; ELSIF r.n = 4 THEN EXIT; END IF;
                              total := total + r.n;
                            END LOOP;
                            BEGIN SELECT 1 INTO total FROM dual WHERE 1 = 0; EXCEPTION WHEN no_data_found THEN NULL; END;
                            :t := total; :m := CASE WHEN total > 3 THEN 'more' ELSE 'less' END;
                          END;""", [NUMBER, TEXT], [[None, None]])
        self.assertEqual(client.outs, [N(4), b"more"])
        with self.assertRaises(ServerError) as caught:
            client.execute("BEGIN raise_application_error(-20001, 'no'); END;")
        self.assertEqual((caught.exception.code, str(caught.exception)[:13]), (20001, "ORA-20001: no"))

    def test_cursors_as_values(self):
        client = self.client
        client.execute("BEGIN OPEN :1 FOR SELECT 5 x, NULL y FROM dual; END;", [CURSOR], [[None]])
        columns, number = client.outs[0]
        self.assertEqual(client.describe(cursor=number), columns)
        client.fetch_separately(9, number, columns, [(1, 30), (1, 30)])
        self.assertEqual(client.rows, [[b"5", None]])
        client.execute("DECLARE c SYS_REFCURSOR; BEGIN OPEN c FOR SELECT 'one' FROM dual; dbms_sql.return_result(c); END;")
        (columns, number), = client.results
        client.fetch_separately(9, number, columns, [(1, 30)])
        self.assertEqual(client.rows, [[b"one"]])

    def test_routines_work_in_the_session_that_calls_them(self):
        creator = Client(server.port)
        for text in ("CREATE TABLE opened(id NUMBER)",
                     "CREATE PROCEDURE opener(c OUT SYS_REFCURSOR) IS BEGIN INSERT INTO opened VALUES (1); "
                     "FOR each IN (SELECT id FROM opened) LOOP OPEN c FOR SELECT each.id x FROM dual; END LOOP; END;"):
            creator.execute(text)
        creator.close()
        self.client.execute("BEGIN opener(:1); END;", [CURSOR], [[None]])
        columns, number = self.client.outs[0]
        self.client.fetch_separately(9, number, columns, [(1, 30)])
        self.assertEqual(self.client.rows, [[b"1"]])
        self.client.simple(15)
        self.assertEqual(self.query("SELECT id FROM opened"), [])

    def test_a_statement_spares_the_rows_of_others(self):
        client = self.client
        self.run_all("CREATE TABLE s(id NUMBER)")
        client.execute("INSERT INTO s VALUES (:1)", [NUMBER], [[N(n)] for n in range(25)])
        slow = "(SELECT count(*) FROM s a, s b, s c WHERE a.id + b.id + c.id = -1 - s.id) = 0"
        for condition, error in (slow, None), ("1 / (4 - id) <> 0", 1476):
            with self.subTest(condition):
                client.execute(f"SELECT id FROM s WHERE id < 6 AND {condition}", options=FETCH, count=1)
                cursor, columns = client.cursor, client.columns
                with unittest.mock.patch.object(client, "call", lambda *parts, call=client.call: (
                        call(*parts), client.send(12, b"\1\0\1"))):
                    self.assertEqual(self.query("SELECT 7 FROM dual"), [(7,)])
                with self.assertRaises(ServerError) as caught:      # the break came too late
                    client.execute("COMMIT")
                self.assertEqual(caught.exception.code, 1013)
                client.columns = columns
                client.fetch(2, cursor)
                self.assertEqual(client.rows, [[N(n)] for n in (1, 2)])
                if error:
                    self.assertRaisesRegex(ServerError, str(error), client.fetch, 9, cursor)
                else:
                    client.fetch(9, cursor)
                    self.assertEqual(client.rows, [[N(n)] for n in (3, 4, 5)])


if __name__ == "__main__":
    unittest.main()
