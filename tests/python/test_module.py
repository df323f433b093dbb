"""The surface of the module: names, constants, types, exceptions and their texts."""

import datetime
import math
import subprocess
import sys
import time
import unittest

import oracle


class ConstantsTest(unittest.TestCase):
    def test_db_api_constants(self):
        self.assertEqual((oracle.apilevel, oracle.threadsafety, oracle.paramstyle, oracle.version),
                         ("2.0", 2, "named", "1.3.0"))
        self.assertTrue(oracle.__doc__.startswith("Quorin Lumaris for Oracle"))

    def test_exceptions_form_the_db_api_tree(self):
        parents = {"Warning": Exception, "Error": Exception, "InterfaceError": oracle.Error,
                   "DatabaseError": oracle.Error, "OraOperationalError": oracle.OperationalError}
        for name in ("DataError", "OperationalError", "IntegrityError", "InternalError", "ProgrammingError",
                     "NotSupportedError"):
            parents[name] = oracle.DatabaseError
        for name, parent in parents.items():
            self.assertIs(getattr(oracle, name).__base__, parent, name)
        self.assertEqual(str(oracle.Error), "<class 'oracle.Error'>")

    def test_type_objects_know_their_codes(self):
        self.assertEqual(oracle.STRING.values[101], "Char")
        self.assertEqual(set(oracle.SPECIFIC.values), {115, 116, *range(127, 133)})
        self.assertIn(102, oracle.STRING)
        self.assertIn("NVarchar2", oracle.STRING)
        self.assertNotIn(105, oracle.STRING)
        self.assertNotEqual(oracle.STRING, 102)
        self.assertEqual(dict(oracle.STRING), oracle.STRING.values)
        self.assertEqual(str(oracle.ROWID), str(oracle.ROWID.values))
        with self.assertRaisesRegex(oracle.NotSupportedError, "incorrect argument type"):
            1.5 in oracle.STRING

    def test_special_numbers(self):
        self.assertTrue(oracle.NaN == oracle.NaN and oracle.NaN != 1.5)
        self.assertFalse(oracle.NaN < oracle.NaN)
        self.assertEqual(type(-oracle.Infinity).__name__, "-Infinity")
        self.assertIs(-oracle.Infinity, -oracle.Infinity)
        with self.assertRaises(TypeError):
            -(-oracle.Infinity)


class ConstructorsTest(unittest.TestCase):
    def test_dates_and_times(self):
        utc = datetime.timezone.utc
        self.assertEqual(oracle.Date(2024, 2, 29), datetime.date(2024, 2, 29))
        self.assertEqual(oracle.Time(10, 20, 30.25), datetime.time(10, 20, 30, 250000))
        self.assertEqual(oracle.Time(1, 1, 20.9999997), datetime.time(1, 1, 20, 999999))
        self.assertEqual(oracle.Timestamp(2024, 2, 29), datetime.datetime(2024, 2, 29))
        self.assertEqual(oracle.Timestamp(2024, 2, 29, 1, 2, 3.5, utc), datetime.datetime(2024, 2, 29, 1, 2, 3, 500000, utc))
        for wrong in (lambda: oracle.Date(2023, 2, 29), lambda: oracle.Time(25, 0, 0)):
            self.assertRaises(ValueError, wrong)
        self.assertRaises(oracle.ProgrammingError, oracle.DateFromTicks, math.nan)

    def test_ticks_are_local_time_of_that_moment(self):
        for ticks in (0.0, 1.7e9 + 0.25, 1720000000.0, time.time()):
            local = datetime.datetime.fromtimestamp(math.floor(ticks))
            self.assertEqual(oracle.TimestampFromTicks(ticks).replace(microsecond=0), local)
            self.assertEqual(oracle.DateFromTicks(ticks), local.date())
            self.assertEqual(oracle.TimeFromTicks(ticks).replace(microsecond=0), local.time())

    def test_binary(self):
        import array
        for value in (b"abc", "abc", bytearray(b"abc"), array.array("B", b"abc"), oracle.Binary(b"abc")):
            binary = oracle.Binary(value)
            self.assertEqual(binary.value, b"abc")
            self.assertTrue(binary == value or not isinstance(value, (str, bytes, oracle.binary)))
        self.assertEqual(oracle.Binary("a\0ä").value, b"a\0\xc3\xa4")
        self.assertEqual((str(binary), repr(binary)[-len("value=b'abc'>"):]), ("b'abc'", "value=b'abc'>"))
        self.assertTrue(memoryview(binary).readonly)
        self.assertNotEqual(binary, 5)
        with self.assertRaisesRegex(BufferError, "incorrect argument type"):
            oracle.Binary(5)
        for arguments in ((), (b"a", b"b")):
            with self.assertRaisesRegex(oracle.ProgrammingError, "incorrect number of arguments"):
                oracle.Binary(*arguments)

    def test_point(self):
        point = oracle.Point(1, y=2.5)
        self.assertEqual((point.x, point.y), (1.0, 2.5))
        self.assertTrue(repr(point).endswith("x=1, y=2.5>"))
        self.assertRaises(TypeError, oracle.Point, "a", 1)


class PoolSettingsTest(unittest.TestCase):
    def test_settings_are_checked_and_kept_by_number(self):
        pool = oracle.connection_pool
        self.assertRegex(repr(pool), r"enabled=False, size = 0, max_connections = 100, lifetime = 0, validate = False>$")
        pool[3].max_size = 5
        self.assertEqual((pool[3].id, pool[3].max_size, pool.max_size), (3, 5, 100))
        cases = [("min_size", -1, oracle.OperationalError, "Invalid pool size"),
                 ("max_size", -1, oracle.OperationalError, "Invalid value"),
                 ("max_size", 2**40, oracle.OperationalError, "Invalid value"),
                 ("lifetime", -1, oracle.OperationalError, "Invalid connection lifetime"),
                 ("validate", 1, oracle.ProgrammingError, "invalid param type"),
                 ("enabled", None, oracle.ProgrammingError, "invalid param type")]
        for name, value, error, text in cases:
            with self.subTest(name=name), self.assertRaisesRegex(error, text):
                setattr(pool, name, value)
        self.assertRaises(TypeError, list, pool)
        self.assertRaises(IndexError, lambda: pool[-1])


class HardObjectsTest(unittest.TestCase):
    """Objects that were never initialised, deleted attributes, and subclasses."""

    def test_uninitialised_objects_raise(self):
        connection_type, cursor_type = (type(item) for item in unopened())
        connection, cursor = connection_type.__new__(connection_type), cursor_type.__new__(cursor_type)
        for call in (connection.commit, connection.close, connection.cursor, cursor.close, cursor.fetchone,
                     lambda: cursor.execute("select 1 from dual")):
            self.assertRaises(oracle.InterfaceError, call)
        self.assertIsNone(connection.autocommit)
        self.assertEqual((cursor.rowcount, cursor.connection, cursor.rownumber), (-1, None, None))
        repr(connection), repr(cursor)

    def test_attributes_cannot_be_deleted(self):
        for target, name in ((oracle.connection_pool, "min_size"), (oracle.connection_pool, "enabled"),
                             (oracle.Binary(b"x"), "value")):
            self.assertRaises(TypeError, delattr, target, name)

    def test_types_can_be_derived_from(self):
        class Own(oracle.binary):
            pass
        self.assertEqual(Own(b"x").value, b"x")

    def test_objects_may_outlive_the_module(self):
        program = ("import oracle, builtins\n"
                   "builtins.kept = [oracle.Binary(b'x'), oracle.connection_pool[1], oracle.NaN]\n"
                   "import sys; del sys.modules['oracle']; del oracle\n"
                   "import oracle; assert oracle.version\n")
        subprocess.run([sys.executable, "-c", program], check=True)


def unopened():
    """A connection and a cursor object that never reached a server."""
    connection_type = next(kind for kind in object.__subclasses__() if kind.__name__ == "connection")
    cursor_type = next(kind for kind in object.__subclasses__() if kind.__name__ == "cursor")
    return connection_type.__new__(connection_type), cursor_type.__new__(cursor_type)


class ConnectArgumentsTest(unittest.TestCase):
    def test_wrong_arguments(self):
        cases = [((), {}, oracle.ProgrammingError, "no arguments specified"),
                 (("a=b", "c=d"), {}, oracle.ProgrammingError, "incorrect number of arguments"),
                 ((), {"Nonsense": 1}, oracle.OperationalError, "Connection parameter name is unknown"),
                 ((), {"Port;Host": 1}, oracle.OperationalError, "Connection parameter name is unknown"),
                 (("Direct",), {}, oracle.OperationalError, "value missing"),
                 ((), {"Direct": True, "SID": "a", "ServiceName": "b"}, oracle.OperationalError, "same time")]
        for positional, named, error, text in cases:
            with self.subTest(positional=positional, named=named), self.assertRaisesRegex(error, text):
                oracle.connect(*positional, **named)
        self.assertRaises(TypeError, oracle.connect, 5)

    def test_no_message_shows_a_password(self):
        for text in ("Direct;Password=geheim", "Password=geheim;Port=x", "Direct=Password=geheim"):
            with self.assertRaises(oracle.Error) as caught:
                oracle.connect(text)
            self.assertNotIn("geheim", str(caught.exception))


if __name__ == "__main__":
    unittest.main()
