"""Runs the SQL of one session on the data store.

All sessions share one SQLite file; each has a connection of its own, so it sees
its own changes and what others committed. A change takes the file's one write
lock until commit or rollback; others who want to change something wait.
"""

import datetime
import itertools
import os
import re
import shutil
import sqlite3
import tempfile
import time

from . import bench, dictionary, objects, values, zones
from .catalog import Catalog
from .charsets import CHARSETS, beyond
from .ddl import Definitions
from .errors import OraError
from .expressions import Expression, quoted
from .functions import FUNCTIONS, Average, Sum
from .lexer import tokens
from .lobs import Lobs
from .packets import Interrupted
from .queries import Queries
from .results import Result, encode, from_surrogates
from .routines import Routines
from .signals import Signals
from .sqltypes import KINDS, TEXT, Type

NLS = {
    "NLS_LANGUAGE": "AMERICAN", "NLS_TERRITORY": "AMERICA", "NLS_CURRENCY": "$", "NLS_ISO_CURRENCY": "AMERICA",
    "NLS_NUMERIC_CHARACTERS": ".,", "NLS_CALENDAR": "GREGORIAN", "NLS_DATE_FORMAT": "DD-MON-RR",
    "NLS_DATE_LANGUAGE": "AMERICAN", "NLS_SORT": "BINARY", "NLS_TIME_FORMAT": "HH.MI.SSXFF AM",
    "NLS_TIMESTAMP_FORMAT": "DD-MON-RR HH.MI.SSXFF AM", "NLS_TIME_TZ_FORMAT": "HH.MI.SSXFF AM TZR",
    "NLS_TIMESTAMP_TZ_FORMAT": "DD-MON-RR HH.MI.SSXFF AM TZR", "NLS_DUAL_CURRENCY": "$", "NLS_COMP": "BINARY",
    "NLS_LENGTH_SEMANTICS": "BYTE", "NLS_NCHAR_CONV_EXCP": "FALSE", "TIME_ZONE": "+00:00",
}
LOCK_WAIT = 10      # seconds for another session to end its changes; then ORA-00060
COMMANDS = {"select": 3, "insert": 2, "update": 6, "delete": 7, "merge": 189}
WORDS = {"COMMIT": 44, "ROLLBACK": 45, "SAVEPOINT": 46, "SET": 48, "LOCK": 26}


class Database:
    """What all sessions share."""

    def __init__(self):
        where = "/dev/shm" if os.access("/dev/shm", os.W_OK) else None
        self.folder = tempfile.mkdtemp(prefix="standin-", dir=where)
        self.catalog = Catalog()
        self.numbers = itertools.count(1)
        self.signals = Signals()
        self.sessions = 0
        self.redirected = 0     # connections sent elsewhere so far
        self.sunk = 0           # rows that BENCH_SINK took
        # Stays open: when the last connection closes, it locks out one that opens.
        self.db = self.connect()
        self.db.execute("PRAGMA journal_mode = WAL")
        self.db.execute('CREATE TABLE "~lobs"(number INTEGER PRIMARY KEY, data BLOB)')

    def connect(self):
        db = sqlite3.connect(self.folder + "/data", isolation_level=None, timeout=LOCK_WAIT, check_same_thread=False,
                             cached_statements=500)
        db.text_factory = bytes
        for setting in "synchronous = OFF", "case_sensitive_like = ON", "foreign_keys = ON", "cache_size = -65536":
            db.execute("PRAGMA " + setting)
        db.execute("PRAGMA busy_timeout = 0")       # `begin` waits itself
        return db

    def remove(self):
        shutil.rmtree(self.folder, ignore_errors=True)


class Engine(Routines):
    def __init__(self, database, net, user, level, banner, wide_clobs, charset, longest):
        super().__init__()
        self.database, self.catalog, self.net, self.level, self.banner = database, database.catalog, net, level, banner
        self.user = self.schema = user.upper()
        self.charset = charset
        self.own = CHARSETS[charset]
        self.encoding = self.own.encoding
        self.longest = longest      # bytes of a text in SQL
        self.long_values = 0        # bind values that came behind the others of their row
        self.tells_regions = True   # V$TIMEZONE_NAMES can be read
        self.surrogates = False     # texts travel as the character set UTF8 (871) has them
        self.sid = next(database.numbers)
        self.nls = dict(NLS)
        self.new_zone = None    # the session's, when the client hasn't been told
        self.client_identifier = self.module = None
        self.current = {}       # sequence to its last value in this session
        self.failure = None     # the error behind one that SQLite reports
        self.at_commit = []     # alerts to send
        self.packed, self.unpacked = [], []     # items of pipe messages
        self.updating = False   # the running statement is an UPDATE
        self.statements = {}    # translated ones by text, types of binds and version of the catalog
        self.reads_dictionary = False
        self.nested = {}        # by number: results that stand in rows of others
        self.open_rows = []     # results that still read from the data store
        self.db = database.connect()
        self.lobs = Lobs(self, wide_clobs)
        self.codec = objects.Codec(self)
        self.declare_functions()
        database.sessions += 1

    def declare_functions(self):
        db = self.db
        for name, function in FUNCTIONS.items():
            db.create_function(name.lower().replace(".", "_").rstrip("_") + "_", -1, function.bind(self))
        own = {"nextval_": self.next_value, "currval_": self.current_value, "store_text_": self.store_text,
               "store_number_": self.store_number, "store_raw_": self.store_raw, "store_lob_": self.lobs.store,
               "store_timestamp_": self.store_timestamp, "rowid_": values.rowid, "call_": self.call_function,
               "open_": self.open_nested, "element_": self.element, "empty_lob_": self.lobs.temporary,
               "construct_": self.codec.construct, "store_object_": self.codec.store,
               "object_text_": self.codec.text, "xml_": self.codec.xml, "any_": self.codec.any,
               "refer_": self.codec.refer, "dereference_": self.codec.dereference,
               "lob_length_": lambda locator: locator and values.number(self.lobs.open(locator).length())}
        for name, function in own.items():
            db.create_function(name, -1, self.guarded(function))
        db.create_window_function("sum_", 1, Sum)
        db.create_window_function("avg_", 1, Average)
        db.set_progress_handler(self.watch, 200000)

    def guarded(self, function):
        def call(*arguments):
            try:
                return function(*arguments)
            except (OraError, Interrupted) as error:
                self.failure = error
                raise
        return call

    def watch(self):
        """Called during long statements: a break ends them."""
        try:
            self.net.check_break()
            return 0
        except Exception as error:      # passed on by `execute`
            self.failure = error
            return 1

    def open_nested(self, text):
        """Runs the query of a CURSOR expression; its number stands for it in the row."""
        result = self.select(Queries(text, [], self).statement(), [])
        result.rows = iter(list(result.rows))
        self.open_rows.remove(result)
        self.nested[id(result)] = result
        return id(result)

    def close(self):
        self.db.close()
        self.database.signals.alerts.pop(self.sid, None)
        self.database.sessions -= 1

    def round_trips(self):
        return self.net.round_trips

    def zone(self):
        return zones.zone(self.nls["TIME_ZONE"])

    # What rows are checked with

    def next_value(self, name):
        self.current[name.upper()] = value = self.catalog.next_value(name)
        return value

    def current_value(self, name):
        if name not in self.current:
            raise OraError(8002, name)
        return self.current[name]

    def store_text(self, text, size, unit, fixed, column):
        """`unit` is what the size of the column counts: bytes, characters, or UTF-16 where it is national."""
        if not text:
            return None
        if unit == "utf-16":
            length = len(text) + beyond(text)
        else:
            text = self.own.keep(text)
            length = self.own.size(text)
            if length > self.longest:
                raise OraError(12899, column, length, self.longest)
            if unit == "characters":
                length = len(text) + (beyond(text) if self.charset == 871 else 0)
        if length > size:
            raise OraError(12899, column, length, size)
        return text + " " * (size - length) if fixed else text

    @staticmethod
    def store_raw(data, size, column):
        if data and len(data) > size:
            raise OraError(12899, column, len(data), size)
        return data or None

    @staticmethod
    def store_number(image, precision, scale):
        if image is None:
            return None
        value = values.decimal(image)
        if scale != -127:
            value = FUNCTIONS["ROUND"].call(value, scale)
            if value and value.adjusted() >= precision - scale:
                raise OraError(1438)
        return values.number(value)

    @staticmethod
    def store_timestamp(image, scale):
        if image is None:
            return None
        step = 10 ** (9 - scale)
        fraction = int.from_bytes(image[7:11], "big") // step * step
        return image[:7] + fraction.to_bytes(4, "big") + image[11:]

    def dictionary_view(self, name, _arguments):
        """Makes a view of the dictionary readable; its columns, or None."""
        if name not in dictionary.VIEWS:
            return None
        types, rows = dictionary.VIEWS[name]
        table = f'temp."~{name}"'
        self.reads_dictionary |= name != "DUAL"
        self.db.execute(f"CREATE TEMP TABLE IF NOT EXISTS \"~{name}\"({', '.join(map(quoted, types))})")
        if name != "DUAL" or not self.db.execute(f"SELECT 1 FROM {table}").fetchone():
            self.db.execute(f"DELETE FROM {table}")
            self.db.executemany(f"INSERT INTO {table} VALUES ({', '.join('?' * len(types))})",
                                [dictionary.images(types, row) for row in rows(self)])
        return types

    # Statements

    def execute(self, sql, parameters=(), many=False):
        """Runs SQL of the data store; its errors become ours."""
        self.failure = None
        before = self.db.total_changes
        try:
            return self.db.executemany(sql, parameters) if many else self.db.execute(sql, parameters)
        except sqlite3.Error as error:
            failure, self.failure = self.failure, None
            failure = failure or self.translate(error)
            if isinstance(failure, OraError):
                failure.done = self.db.total_changes - before if many else 0
            raise failure from None

    def translate(self, error):
        """The OraError for an error of SQLite."""
        kind, _, detail = str(error).partition(" constraint failed: ")
        if kind == "NOT NULL":
            table, column = detail.split(".")
            code = 1407 if self.updating else 1400
            return OraError(code, f'"{self.user}"."{table}"."{column}"')
        if kind == "UNIQUE":
            table = detail.split(".")[0]
            columns = [part.split(".", 1)[-1] for part in detail.split(", ")]
            names = [index.name for index in self.catalog.indexes.values()
                     if index.table == table and index.columns == columns]
            return OraError(1, f"{self.user}.{names[0] if names else detail}")
        if kind == "CHECK":
            return OraError(2290, f"{self.user}.{detail}")
        if str(error).startswith("FOREIGN KEY"):
            return OraError(2291, self.user)
        if "locked" in str(error):
            return OraError(54)
        return OraError(600, str(error))

    def begin(self, wait=LOCK_WAIT):
        """Opens a transaction for changes, waiting for others to end theirs."""
        until = time.monotonic() + wait
        while not self.db.in_transaction:
            try:
                self.db.execute("BEGIN IMMEDIATE")
            except sqlite3.OperationalError:
                if time.monotonic() > until:
                    raise OraError(60 if wait else 54) from None
                self.net.sleep(0.005)

    def commit(self):
        self.settle()
        if self.db.in_transaction:
            self.db.execute("COMMIT")
        for alert in self.at_commit:
            self.database.signals.deliver(*alert)
        self.at_commit.clear()

    def rollback(self, savepoint=""):
        self.settle()
        self.lobs.loaded.clear()
        self.at_commit.clear()
        if savepoint and self.db.in_transaction:
            try:
                self.db.execute(f"ROLLBACK TO {quoted(savepoint)}")
            except sqlite3.OperationalError:
                raise OraError(1086, savepoint) from None
        elif savepoint:
            raise OraError(1086, savepoint)
        elif self.db.in_transaction:
            self.db.execute("ROLLBACK")

    def settle(self):
        """Before the next statement: reads open results to their end and keeps changed LOBs.

        Breaks and errors on the way concern others than this statement.
        """
        self.net.holds_breaks = True
        try:
            for result in self.open_rows:
                result.rows = self.read_ahead(result.rows)
            self.open_rows.clear()
            self.lobs.flush()
        finally:
            self.net.holds_breaks = False

    @staticmethod
    def read_ahead(rows):
        """The same rows, read now; an error still comes behind the rows before it."""
        found, failure = [], None
        try:
            for row in rows:
                found.append(row)
        except OraError as error:
            failure = error

        def again():
            yield from found
            if failure:
                raise failure
        return again()

    def run(self, text, binds=(), rows=(), batch_errors=False):
        """Runs a statement once for each row of bind values."""
        self.settle()
        self.has_compilation_errors = False
        if found := bench.query(text):
            return found
        word = next((token.text for token in tokens(text) if token.text != "("), "")
        if word in ("BEGIN", "DECLARE", "CALL"):
            if found := objects.block(self, text, binds, rows[0] if rows else []):
                return found
            return self.run_block(text, binds, rows[0] if rows else [None] * len(binds))
        if word in ("SELECT", "WITH", "INSERT", "UPDATE", "DELETE", "MERGE"):
            types, sources = self.placeholders(text, binds)
            statement = self.translated(text, types)
            if len(sources) > len(binds):
                raise OraError(1008)
            rows = [self.bind_values(types, [row[source] for source in sources]) for row in rows or [()]]
            if statement.kind == "select":
                return self.select(statement, [rows[0][key] for key in statement.parameters])
            return self.change(statement, types, rows, batch_errors)
        return Result(self.control(word, text))

    def translated(self, text, types):
        """The statement, kept for the next time unless it reads the dictionary."""
        key = text, tuple(types), self.catalog.version
        if key not in self.statements:
            self.reads_dictionary = False
            statement = Queries(text, types, self).statement()
            if self.reads_dictionary:
                return statement
            if len(self.statements) > 500:
                self.statements.clear()
            self.statements[key] = statement
        return self.statements[key]

    def control(self, word, text):
        """Definitions and control of transactions; gives the command code."""
        if word in WORDS:
            names = [token.text for token in tokens(text) if token.kind in ("word", "name")]
            if word == "COMMIT":
                self.commit()
            elif word == "ROLLBACK":
                self.rollback(names[-1] if "TO" in names else "")
            elif word == "SAVEPOINT":
                self.begin()
                self.db.execute(f"SAVEPOINT {quoted(names[-1])}")
            return WORDS[word]
        if word not in ("CREATE", "ALTER", "DROP", "TRUNCATE", "COMMENT", "GRANT", "REVOKE", "ANALYZE", "EXPLAIN"):
            raise OraError(900)
        definition = Definitions(text, [], self)
        if word == "ALTER" and definition.peek("ALTER", "SESSION"):
            return definition.run()
        self.commit()
        self.db.execute(f"PRAGMA busy_timeout = {LOCK_WAIT * 1000}")
        try:
            return definition.run()
        except sqlite3.Error as error:
            failure, self.failure = self.failure, None
            raise failure or self.translate(error) from None
        finally:
            self.db.execute("PRAGMA busy_timeout = 0")

    @staticmethod
    def placeholders(text, binds):
        """For each placeholder its type and the bind that fills it: a repeated one has none of its own."""
        names = [token.text for token in tokens(text) if token.kind == "bind"]
        types, sources = [], []
        for place, name in enumerate(names):
            bind = binds[place] if place < len(binds) else None
            if bind and bind.type:
                types.append(Type(KINDS.get(bind.type, "raw"), min(bind.size, 4000), national=bind.form == 2,
                                  oid=bind.object_type))
                sources.append(place)
            else:
                first = names.index(name)
                types.append(types[first] if first < place else TEXT)
                sources.append(first)
        return types, sources

    def bind_values(self, types, row):
        """Wire values as the data store takes them."""
        return [value if value is None else self.load(type, value) for type, value in zip(types, row)]

    def load(self, type, value):
        if type.kind in ("text", "long"):
            if type.national:
                return value.decode("utf-16-be")
            if self.surrogates:
                return from_surrogates(value)
            return self.own.keep(value.decode())
        if type.kind == "bool":
            return int(value != b"\0")
        return value

    def select(self, statement, parameters):
        if statement.lock:
            self.begin(0 if statement.lock == "nowait" else LOCK_WAIT)
        cursor = self.execute(statement.sql, parameters)
        columns = [type.column(name, nullable) for name, type, nullable in statement.columns]
        result = Result(3, columns=columns, types=[type for _, type, _ in statement.columns])
        result.rows = self.fetch(cursor)
        self.open_rows.append(result)
        return result

    def fetch(self, cursor):
        """Rows of a cursor; an error on the way becomes ours."""
        while True:
            try:
                row = cursor.fetchone()
            except sqlite3.Error as error:
                failure, self.failure = self.failure, None
                raise failure or self.translate(error) from None
            if row is None:
                return
            yield row

    def change(self, statement, types, rows, batch_errors):
        self.begin()
        self.updating = statement.kind == "update"
        result = Result(COMMANDS[statement.kind])
        rows = [[row[key] for key in statement.parameters] for row in rows]
        if statement.steps:
            result.count = sum(self.run_step(step, row).rowcount for row in rows for step in statement.steps)
        elif statement.columns or batch_errors or len(rows) == 1:
            self.change_each(statement, types, rows, batch_errors, result)
        else:
            try:
                result.count = self.execute(statement.sql, rows, many=True).rowcount
            except OraError as error:
                error.command = result.command
                raise
        return result

    def changes(self):
        """The rows changed last; a cursor doesn't know them when its statement begins with WITH."""
        return self.execute("SELECT changes()").fetchone()[0]

    def run_step(self, sql, row):
        """One step of a MERGE, which may use fewer parameters than the whole."""
        used = re.findall(r"\?(\d+)", re.sub(r"'[^']*'", "", sql))
        return self.execute(sql, row[:max(map(int, used), default=0)])

    def change_each(self, statement, types, rows, batch_errors, result):
        """Row by row: for RETURNING, for errors by row, for the ROWID of the last one."""
        sql = statement.sql
        if statement.kind != "insert":
            sql += ", rowid" if statement.columns else " RETURNING rowid"
        into = {key: place for place, key in enumerate(statement.into)}
        result.directions = bytes(0x10 if key in into else 0x20 for key in range(len(types))) if into else b""
        number = self.catalog.objects[statement.table].number
        for place, row in enumerate(rows):
            try:
                cursor = self.execute(sql, row)
                found = cursor.fetchall()
            except (OraError, sqlite3.Error) as error:
                if not isinstance(error, OraError):
                    error = self.translate(error)
                if not batch_errors:
                    error.done, error.command = result.count, result.command
                    raise error from None
                result.batch.append((place, error.code, error.text))
                continue
            if statement.kind == "insert":
                result.count += len(found) if statement.columns else self.changes()
                result.rowid = values.rowid(number, cursor.lastrowid or 0)
            else:
                result.count += len(found)
                if found:
                    result.rowid = values.rowid(number, found[-1][-1])
            if into:
                out_types = [type for _, type, _ in statement.columns]
                result.outs.append([
                    [self.store_out(out_types[into[key]], types[key], each[into[key]]) for each in found]
                    if key in into else None for key in range(len(types))])

    def store_out(self, source, target, value):
        """A value for an output bind, in the bind's type on the wire."""
        if value is None or source.kind == target.kind:
            return encode(target, value)
        sql = Queries("", [], self).convert(Expression("?", source), target).sql
        return encode(target, self.execute(f"SELECT {sql}", [
            value.decode() if source.kind == "text" else value]).fetchone()[0])

    def describe(self, text):
        """The columns that a query would give."""
        self.settle()
        if found := bench.query(text):
            return found.columns
        word = next((token.text for token in tokens(text) if token.text != "("), "")
        if word not in ("SELECT", "WITH"):
            return []
        statement = Queries(text, [], self).statement()
        return [type.column(name, nullable) for name, type, nullable in statement.columns]
