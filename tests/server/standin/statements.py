"""The statement calls of a session and the cursors they leave open."""

import itertools

from . import messages
from .engine import Engine
from .errors import OraError
from .messages import FETCH, LOBS, LONG, LONG_RAW, NOT_PLSQL, write_error

NO_DATA = "ORA-01403: no data found\n"


class Cursor:
    """A statement that the client can execute and fetch again by number."""

    def __init__(self, number, text):
        self.number, self.text = number, text
        self.binds, self.defines, self.columns = [], [], []
        self.rows = iter(())
        self.sent = 0
        self.command = 0
        self.combined = True    # last ran with function 94


class Statements:
    def __init__(self, session):
        self.level = session.level
        self.engine = Engine(session.user)
        self.cursors = {}
        self.numbers = itertools.count(1)

    def close(self):
        pass

    def forget(self, number):
        self.cursors.pop(number, None)

    def free_lobs(self, locators):
        pass

    def cursor(self, number):
        if number not in self.cursors:
            raise OraError(1001)
        return self.cursors[number]

    # Calls

    def execute(self, r, reply):
        call = messages.read_execute(r, self.level)
        if call.text:
            number = call.cursor or next(self.numbers)
            cursor = self.cursors[number] = Cursor(number, call.text)
        else:
            cursor = self.cursor(call.cursor)
        if call.binds:
            cursor.binds = call.binds
        cursor.defines = call.defines
        if call.options & messages.EXECUTE:
            is_query = call.text.lstrip(" \t\r\n(")[:6].upper() in ("SELECT", "WITH")
            one = not call.options & NOT_PLSQL or is_query
            rows = self.read_rows(r, call.binds, 1 if one else call.count)
            self.run(cursor, rows, reply, call.options & FETCH and call.count)
        else:
            self.write_rows(cursor, call.count, reply)

    def reexecute(self, r, reply):
        cursor = self.cursor(r.u4())
        count, _, _commit = r.u4(), r.u4(), r.u4()
        self.run(cursor, self.read_rows(r, cursor.binds, count), reply, 0)

    def fetch(self, r, reply):
        cursor = self.cursor(r.u4())
        self.write_rows(cursor, r.u4(), reply)

    def describe(self, r, reply):
        r.skip(b"\x07")
        number = r.u4()
        r.pointer()
        length = r.u4()
        r.skip(b"\x01\x02\x01\x01")
        text = r.clr().decode() if length else ""
        cursor = self.cursors.get(number)
        if not text and not cursor:
            raise OraError(1001)
        columns = self.engine.describe(text) if text else cursor.columns
        reply.u1(8)
        messages.write_columns(reply, columns, self.level, bool(cursor and cursor.combined))
        reply.u1(9)

    def commit(self, r, reply):
        reply.u1(9)

    rollback = commit

    # Bind values in

    def read_rows(self, r, binds, count):
        """`count` bind rows as tuples of wire values."""
        if not any(bind.type for bind in binds):
            return []
        return [self.read_row(r, binds) for _ in range(count)]

    def read_row(self, r, binds):
        r.skip(b"\x07")
        row, late = [], []
        for place, bind in enumerate(binds):
            if bind.array:
                row.append([self.read_value(r, bind) for _ in range(r.u4())])
            elif bind.type in (LONG, LONG_RAW) and bind.size > 32767:
                late.append(place)
                row.append(None)
            else:
                row.append(self.read_value(r, bind))
        for place in late:
            row[place] = self.read_value(r, binds[place])
        return row

    @staticmethod
    def read_value(r, bind):
        if not bind.type:
            return None
        if bind.type in LOBS and not r.u4():
            return None
        return r.clr() or None

    # Results out

    def run(self, cursor, rows, reply, fetch):
        result = self.engine.run(cursor.text, cursor.binds, rows)
        cursor.command, cursor.columns, cursor.rows, cursor.sent = result.command, result.columns, result.rows, 0
        if result.columns:
            reply.u1(16, 23).extend(bytes(23))
            messages.write_description(reply, result.columns, self.level)
            if fetch:
                return self.write_rows(cursor, fetch, reply)
        elif result.outs:
            self.write_outs(cursor, result.outs, reply)
        reply += messages.RETURN_PARAMETERS
        write_error(reply, rows=result.count, cursor=cursor.number, command=cursor.command)

    def write_rows(self, cursor, count, reply):
        """Up to `count` rows and the error block."""
        rows = list(itertools.islice(cursor.rows, count))
        if rows:
            reply += messages.ROW_HEADER
        for row in rows:
            reply.u1(7)
            for value in row:
                reply.clr(value)
        cursor.sent += len(rows)
        done = len(rows) < count
        write_error(reply, 1403 if done else 0, NO_DATA, cursor.sent, cursor.number, command=cursor.command)

    def write_outs(self, cursor, outs, reply):
        reply.u1(11, 5).u(len(outs) & 0xFF, len(outs) >> 8, 1, 0).u1(0, 0)
        reply.u1(*(0x20 if out is None else 0x10 for out in outs))
        if any(out is not None for out in outs):
            reply.u1(7)
            for out in outs:
                if out is not None:
                    reply.clr(out).u(0)
