"""The parameters of a connection: what each one does, and what it refuses."""

import unittest

import oracle
from support import CLIENT, DatabaseTest


class ParametersTest(DatabaseTest):
    def test_accepted(self):
        cases = [
            {"Schema": '"Other"'}, {"Schema": "other"}, {"CharacterSet": "WE8MSWIN1252"}, {"Charset": "utf8"},
            {"UseUnicode": True}, {"UseUnicode": True, "UnicodeEnvironment": "true"}, {"ConnectMode": "SysDBA"},
            {"ConnectMode": "SysBkp"}, {"ConnectTimeout": 5},
        ]
        if not CLIENT:
            cases += [{"IPVersion": "IPBoth"}, {"ServiceName": None, "SID": "orcl"}, {"HomeName": "any"},
                      {"Host": None, "Port": None, "ServiceName": None, "DSN": f"tcp://{self.server.address}"}]
        for case in cases:
            with self.subTest(case=case):
                connection = self.connect(**case)
                cursor = connection.cursor()
                cursor.execute("select 'Grüße 中😀' || :x from dual", ("é",))
                self.assertEqual(cursor.fetchall(), [("Grüße 中😀é",)])
                if "Schema" in case:
                    cursor.execute("select sys_context('userenv', 'current_schema') from dual")
                    self.assertEqual(cursor.fetchone()[0], case["Schema"].strip('"') if '"' in case["Schema"] else "OTHER")
                connection.close()

    def test_texts_arrive_whole_in_every_environment(self):
        self.table("short varchar2(20 char), long_one clob, national nclob")
        row = ("😀" * 20, "a" + "😀" * 5000, "ä" * 5000)
        for case in {}, {"UseUnicode": True}, {"UseUnicode": True, "UnicodeEnvironment": True}:
            with self.subTest(case=case):
                cursor = self.connect(**case).cursor()
                cursor.execute("delete from t")
                cursor.execute("insert into t values (:a, :b, :c)", row)
                self.assertEqual(cursor.execute("select * from t").fetchall(), [row])

    def test_refused(self):
        cases = [
            ({"Schema": "a b"}, "Schema does not exist"), ({"Schema": 'x"; drop table t'}, "Schema does not exist"),
            ({"UseUnicode": "maybe"}, "not a valid boolean"),
            ({"UnicodeEnvironment": True}, "UseUnicode option must be set"), ({"ConnectTimeout": "long"}, "not a valid integer"),
            ({"Colour": "red"}, "name is unknown: Colour"),
            ({"UserName": None, "Password": None}, "ORA-01017"),
        ]
        if CLIENT:
            cases += [({"HomeName": "any"}, "Invalid Oracle Home: any"), ({"HomeName": "/tmp"}, "OCI is not found: /tmp")]
        else:
            cases += [({"Charset": "no such"}, "Unknown charset"),
                      ({"SID": "orcl"}, "SID and Service Name cannot be defined")]
        for case, text in cases:
            with self.subTest(case=case), self.assertRaisesRegex(oracle.OperationalError, text):
                self.connect(**case)


if __name__ == "__main__":
    unittest.main()
