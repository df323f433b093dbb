"""Columns and arguments of object types, XMLTYPE and ANYDATA."""

import unittest

import oracle
from support import DatabaseTest, parameters


class ObjectsTest(DatabaseTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        connection = oracle.connect(**parameters(cls.server))
        for text in ("create type pair as object (x number, y varchar2(10))", "create type pairs as table of pair",
                     "create type tags as varray(5) of varchar2(10)"):
            connection.cursor().execute(text)
        connection.close()

    def test_columns_are_described_one_for_one(self):
        self.table("id number(5), p pair, t tags, doc xmltype, ps pairs, r ref pair, a sys.anydata, name varchar2(5)")
        self.cursor.execute("insert into t (id, name) values (1, 'x')")
        self.assertEqual(self.query("select * from t"), [(1, None, None, None, None, None, None, "x")])
        self.assertEqual([(column.name, column.type_code, column.null_ok) for column in self.cursor.description],
                         [("ID", 105, True), ("P", 128, True), ("T", 128, True), ("DOC", 130, True), ("PS", 128, True),
                          ("R", 129, True), ("A", 131, True), ("NAME", 102, True)])

    def test_a_value_without_a_python_form_is_an_error_and_nothing_more(self):
        self.table("id number(5), p pair")
        self.cursor.execute("insert into t values (1, pair(1, 'a'))")
        with self.assertRaisesRegex(oracle.OperationalError, "unsupported value type"):
            self.query("select p from t")
        self.assertEqual(self.query("select id from t"), [(1,)])

    def test_documents_become_texts_when_asked(self):
        text = "<a>" + "Käse😀" * 20000 + "</a>"
        self.table("id number(5), doc xmltype")
        self.cursor.execute("insert into t values (1, xmltype(:doc))", (text,))
        self.cursor.execute("insert into t values (2, null)")
        self.cursor.execute("insert into t values (3, xmltype('<b/>'))")
        with self.assertRaisesRegex(oracle.OperationalError, "unsupported value type"):
            self.query("select doc from t")
        for unicode in False, True:
            with self.subTest(unicode=unicode):
                connection = self.connect(UseUnicode=unicode) if unicode else self.connection
                cursor = connection.cursor()
                cursor.addtypecast("DOC", str)
                cursor.execute("select doc, id from t order by id")
                self.assertEqual(cursor.fetchall(), [(text, 1), (None, 2), ("<b/>", 3)])
                self.assertEqual(cursor.description[0].type_code, 130)

    def test_procedures_take_arguments_of_named_types(self):
        self.cursor.execute("create procedure swap(a in pair, b out pair, doc in xmltype, any_ in sys.anydata, "
                            "story out clob) is begin b := a; story := object_text(doc); end;")
        self.assertEqual(self.cursor.callproc("swap", (None, None, "<a>ü</a>", 42, None)),
                         (None, None, "<a>ü</a>", 42, "XMLTYPE(<a>ü</a>)"))


if __name__ == "__main__":
    unittest.main()
