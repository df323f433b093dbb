"""The statement calls of a session and the cursors they leave open."""

import itertools

from . import bench, describe, messages, zones
from .engine import Engine
from .errors import OraError
from .lexer import tokens
from .lobcalls import LobCalls
from .marshal import ProtocolError, Writer, clr
from .messages import CHAR, COMMIT, CURSOR, EXECUTE, FETCH, LOBS, LONG, LONG_RAW, OBJECT, PARSE, VARCHAR, write_error
from .rows import COMBINED, REDEFINED, SEPARATE, RowWriter, write_cursor_description, write_object

LATE = VARCHAR, CHAR, LONG, LONG_RAW     # where they are long, they come after all others
NO_DATA = "ORA-01403: no data found\n"


class Cursor:
    """A statement that the client can execute and fetch again by number."""

    def __init__(self, number, text=""):
        self.number, self.text = number, text
        self.binds, self.defines = [], []
        self.result = None
        self.writer = None
        self.sent = 0
        self.combined = True    # last ran with function 94
        self.plsql = False


class Statements(LobCalls):
    def __init__(self, session, database, banner):
        self.level = session.level
        self.longest = 32767 if self.level >= 13 and not session.options.standard_strings else 4000
        self.engine = Engine(database, session.net, session.user, session.level, banner, not session.options.utf8_clobs,
                             session.options.charset, self.longest)
        self.engine.surrogates = session.surrogates
        self.miscount = session.options.miscount
        self.engine.tells_regions = not session.options.secret_regions
        self.cursors = {}
        self.numbers = itertools.count(1)

    def close(self):
        self.engine.close()

    def forget(self, number):
        self.cursors.pop(number, None)

    def cursor(self, number):
        if number not in self.cursors:
            raise OraError(1001)
        return self.cursors[number]

    # Calls

    def open_cursor(self, r, reply):
        r.pointer(), r.u4()
        number = next(self.numbers)
        self.cursors[number] = Cursor(number)
        self.cursors[number].combined = False
        reply.u1(8).u(number).u1(9)

    def close_cursor(self, r, reply):
        self.forget(r.u4())
        reply.u1(9)

    def execute(self, r, reply):
        """Function 94: parse, bind, execute and fetch in one call."""
        call = messages.read_execute(r, self.level)
        self.run_call(r, reply, call, COMBINED)

    def execute_separately(self, r, reply):
        """Function 71: the same in another form, for cursors that came as values and for new defines."""
        call = messages.read_execute_71(r, self.level)
        known = self.cursors.get(call.cursor)
        self.run_call(r, reply, call, REDEFINED if known and known.combined else SEPARATE)

    def run_call(self, r, reply, call, mode):
        if call.options & PARSE:
            cursor = Cursor(call.cursor or next(self.numbers), call.text)
            cursor.combined = mode != SEPARATE
            self.cursors[cursor.number] = cursor
        else:
            cursor = self.cursor(call.cursor)
        cursor.binds = call.binds or cursor.binds
        cursor.defines = call.defines or cursor.defines
        if not call.options & EXECUTE:
            cursor.writer = None
            self.write_rows(cursor, call.count, reply, mode)
            return
        word = next((token.text for token in tokens(cursor.text) if token.text != "("), "")
        plsql = cursor.plsql = word in ("BEGIN", "DECLARE", "CALL")
        query = word in ("SELECT", "WITH")
        if bench.SINK.match(cursor.text):
            self.sink(cursor, r, reply, call.count)
            return
        rows = self.read_rows(r, call.binds, 1 if plsql or query else call.count, plsql)
        fetch = call.count if query and call.options & FETCH else 0
        self.run(cursor, rows, reply, fetch, call.options, mode, call.prefetch if query else 0)

    def reexecute(self, r, reply):
        """Function 4: again with new values, nothing else changed."""
        cursor = self.cursor(r.u4())
        count, _, commit = r.u4(), r.u4(), r.u4()
        if bench.SINK.match(cursor.text):
            self.sink(cursor, r, reply, count)
            return
        rows = self.read_rows(r, cursor.binds, count, cursor.plsql)
        self.run(cursor, rows, reply, 0, EXECUTE | COMMIT * bool(commit), COMBINED)

    def sink(self, cursor, r, reply, count):
        """Counts the rows of an insert without looking at them."""
        r.skip_rows(count, len(cursor.binds))
        self.engine.database.sunk += count
        reply += messages.RETURN_PARAMETERS
        write_error(reply, rows=count, cursor=cursor.number, command=2)

    def fetch(self, r, reply):
        cursor = self.cursor(r.u4())
        self.write_rows(cursor, r.u4(), reply, COMBINED if cursor.combined else SEPARATE)

    def describe(self, r, reply):
        """Function 98: the columns of a text or of an open cursor."""
        r.skip(b"\x07")
        number = r.u4()
        r.pointer()
        length = r.u4()
        r.skip(b"\x01\x02\x01\x01")
        text = r.clr().decode() if length else ""
        cursor = self.cursors.get(number)
        if not text and not cursor:
            raise OraError(1001)
        if text and not (cursor and cursor.result and cursor.text == text):
            columns = self.engine.describe(text)
        else:
            columns = cursor.result.columns if cursor.result else self.engine.describe(cursor.text)
        reply.u1(8)
        messages.write_columns(reply, columns, self.level, bool(cursor and cursor.combined))
        reply.u1(9)

    def describe_object(self, r, reply):
        describe.describe(self.engine, r, reply, self.level)

    def commit(self, r, reply):
        self.engine.commit()
        reply.u1(9)

    def rollback(self, r, reply):
        self.engine.rollback()
        reply.u1(9)

    # Bind values in

    def read_rows(self, r, binds, count, plsql=False):
        """`count` bind rows as lists of wire values."""
        if not any(bind.type for bind in binds):
            return [[None] * len(binds)] * count if binds else []
        return [self.read_row(r, binds, plsql) for _ in range(count)]

    def read_row(self, r, binds, plsql):
        r.skip(b"\x07")
        row, late = [], []
        longest = 2**31 if plsql else self.longest
        # Older releases think of what a text could become in the database's character set.
        growth = min(3, self.engine.own.widest) if self.engine.encoding != "utf-8" and self.level < 15 else 1
        for place, bind in enumerate(binds):
            if bind.array:
                row.append([self.read_value(r, bind) for _ in range(r.u4())])
            elif bind.type in LATE and bind.size * (1 if bind.form == 2 else growth) > longest:
                late.append(place)
                row.append(None)
            else:
                row.append(self.read_value(r, bind))
        self.engine.long_values += len(late)
        for place in late:
            row[place] = self.read_value(r, binds[place])
        return row

    def read_value(self, r, bind):
        if not bind.type:
            return None
        if bind.type in LOBS and not r.u4():
            return None
        if bind.type == OBJECT:
            r.lf(), r.lf(), r.lf()      # identifiers
            _version, size, _flags = r.u2(), r.u4(), r.u4()
            value = r.clr() if size else None
            if size != len(value or b""):
                raise ProtocolError("length of an object")
            return value
        value = r.clr() or None
        if bind.type in (VARCHAR, CHAR, LONG) and value and len(value) > bind.size:
            raise ProtocolError(f"{len(value)} bytes of text, {bind.size} announced")
        if bind.type == CURSOR:
            number = int.from_bytes(value[1:] if value else b"", "big")
            return self.cursors[number].result if number in self.cursors else None
        return value

    # Results out

    def run(self, cursor, rows, reply, fetch, options, mode, ahead=0):
        """Executes a cursor's statement and writes the whole reply: with `fetch` rows and those wanted ahead."""
        try:
            result = self.engine.run(cursor.text, cursor.binds, rows, options & messages.BATCH_ERRORS)
        except OraError as error:
            error.cursor = cursor.number
            raise
        # A table may have other columns by now: then a parsed query is described again.
        described = cursor.result.columns if cursor.result else None
        cursor.result, cursor.writer, cursor.sent = result, None, 0
        if result.results:
            self.write_results(result.results, reply)
        if result.columns:
            if options & PARSE or result.columns != described:
                reply.u1(16, 23).extend(bytes(23))
                messages.write_description(reply, result.columns, self.level, mode == COMBINED)
            # LOBs never come ahead: the client has yet to say how much of their data it wants along.
            if cursor.defines or not any(column.type in LOBS for column in result.columns):
                fetch += ahead
            if fetch:
                self.write_rows(cursor, fetch, reply, mode)
                return
        elif any(direction & 0x10 for direction in result.directions) or result.directions and result.command == 47:
            self.write_outs(cursor, result, reply)
        if options & COMMIT:
            self.engine.commit()
        if mode == COMBINED:
            zone, self.engine.new_zone = self.engine.new_zone, None
            reply += messages.new_zone(zones.announced(zone)) if zone else messages.RETURN_PARAMETERS
        code, text = (24381, "ORA-24381: error(s) in array DML\n") if result.batch else (0, "")
        write_error(reply, code, text, result.count, cursor.number, command=result.command, rowid=result.rowid,
                    batch=result.batch, warnings=0x21 if self.engine.has_compilation_errors else 0)

    def write_rows(self, cursor, count, reply, mode):
        """Up to `count` rows and the error block."""
        if not cursor.result:
            raise OraError(1002)
        if not cursor.writer or cursor.writer.mode != mode:
            cursor.writer = RowWriter(self, cursor.result, cursor.defines, mode)
        if isinstance(cursor.result, bench.Rows):
            found, rows = cursor.result.take(count)
        else:
            write = cursor.writer.write
            rows = [write(row) for row in itertools.islice(cursor.result.rows, count)]
            found, rows = len(rows), b"".join(rows)
        if found:
            reply += messages.ROW_HEADER
            reply += rows
        cursor.sent += found
        done = found < count
        write_error(reply, 1403 if done else 0, NO_DATA, max(cursor.sent + self.miscount, 0), cursor.number, command=3)

    def write_outs(self, cursor, result, reply):
        """Values for the binds that take some: a row for each iteration."""
        count = len(result.directions)
        reply.u1(11, 5).u(count & 0xFF, count >> 8, 1, 0).u1(0, 0)
        reply += result.directions
        if not any(direction & 0x10 for direction in result.directions):
            return
        returning = result.command != 47
        for iteration in result.outs:
            reply.u1(7)
            for bind, values in zip(cursor.binds, iteration):
                if values is None:
                    continue
                if returning or bind.array:
                    reply.u(len(values))
                for value in values:
                    reply += self.write_value(bind, value)
                    reply += b"\x81\x01" if value is None else b"\0"

    def write_value(self, bind, value):
        """One output value in the form of the bind's type."""
        if bind.type == CURSOR:
            return self.write_cursor(value)
        if bind.type == OBJECT:
            return write_object(value)
        if bind.type in LOBS:
            return b"\0" if value is None else bytes(Writer().u(len(value)).clr(value))
        return clr(value)

    def write_cursor(self, result):
        """A REF cursor: its columns and the number it can be fetched by."""
        result = self.engine.nested.pop(result, result)
        if not result:
            return write_cursor_description([], self.level) + b"\0"
        return write_cursor_description(result.columns, self.level) + bytes(Writer().u(self.register(result)))

    def register(self, result):
        """The number of a new cursor for a result that came without a call of its own."""
        number = next(self.numbers)
        cursor = self.cursors[number] = Cursor(number)
        cursor.result, cursor.combined = result, False
        return number

    def write_results(self, results, reply):
        reply.u1(27).u(len(results))
        for result in results:
            reply.u1(1)
            messages.write_description(reply, result.columns, self.level)
            reply.u(self.register(result))
