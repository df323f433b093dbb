"""Runs PL/SQL: blocks, procedures, functions and the packages that exist without being created."""

import sqlite3

from . import values
from .errors import OraError
from .expressions import Expression, literal, quoted
from .lexer import Cursor as Tokens, tokens
from .messages import CHAR
from .plsql import RECORD, TABLE, Block, Frame, Leave, Package, Routine, Variable
from .queries import Queries
from .results import Result, encode
from .sqltypes import CURSOR, INTEGER, KINDS, NUMBER, TEXT, Type

NATIVE = {}


def native(*names):
    """A procedure of the server itself; it takes the engine and arguments to `get` and `set`."""
    def declare(call):
        NATIVE.update(dict.fromkeys(names, call))
        return call
    return declare


class Argument:
    """An actual argument: text that can be read and, when it names a variable, written."""

    def __init__(self, engine, text, frame):
        self.engine, self.text, self.frame = engine, text, frame

    def get(self, type=TEXT):
        found, value = self.engine.evaluate(self.text, self.frame)
        return self.engine.converted(found, type, value)

    def integer(self):
        return self.engine.integer(self.text, self.frame)

    def set(self, type, value):
        self.frame.assign(Block(self.text, self.engine).names(), type, value)


@native("DBMS_SESSION.SET_IDENTIFIER")
def set_identifier(engine, name):
    engine.client_identifier = name.get()


@native("DBMS_APPLICATION_INFO.SET_MODULE", "DBMS_APPLICATION_INFO.SET_CLIENT_INFO")
def set_module(engine, name, *_):
    engine.module = name.get()


@native("DBMS_LOCK.SLEEP", "DBMS_SESSION.SLEEP")
def sleep(engine, seconds):
    engine.net.sleep(float(values.decimal(seconds.get(NUMBER))))


@native("DBMS_LOB.TRIM")
def trim(engine, locator, length):
    engine.begin()
    engine.lobs.open(engine.evaluate(locator.text, locator.frame)[1]).trim(length.integer())


@native("DBMS_LOB.WRITEAPPEND")
def write_append(engine, locator, _amount, data):
    engine.begin()
    lob = engine.lobs.open(engine.evaluate(locator.text, locator.frame)[1])
    lob.write(lob.length() + 1, engine.lobs.encode(data.get(TEXT if lob.kind == "clob" else Type("raw"))))


@native("DBMS_OUTPUT.ENABLE", "DBMS_OUTPUT.DISABLE")
def enable(_engine, *_):
    pass


@native("DBMS_OUTPUT.PUT_LINE")
def put_line(engine, text):
    engine.output.append(text.get())


@native("DBMS_OUTPUT.GET_LINE")
def get_line(engine, line, status):
    status.set(INTEGER, values.number(0 if engine.output else 1))
    line.set(TEXT, engine.output.pop(0) if engine.output else None)


@native("DBMS_SQL.RETURN_RESULT")
def return_result(engine, cursor, *_):
    engine.implicit.append(engine.evaluate(cursor.text, cursor.frame)[1])


@native("RAISE_APPLICATION_ERROR")
def raise_application_error(_engine, code, text, *_):
    code = abs(code.integer())
    raise OraError(code, text=f"ORA-{code:05}: {text.get()}\n")


@native("STANDIN.FAULT")
def fault(engine, kind, after):
    """Misbehave later on this connection, see faults.py."""
    engine.net.faults.strike(kind.get(), after.integer() + 1)


@native("STANDIN.REFUSE")
def refuse(engine, code, calls):
    """Answer the next calls with this error."""
    engine.net.faults.refusals = [code.integer()] * calls.integer()


@native("STANDIN.CUT")
def cut(engine, size):
    engine.net.faults.cut = size.integer()


class Routines:
    """What an engine adds for PL/SQL."""

    def __init__(self):
        self.output = []        # lines of DBMS_OUTPUT
        self.implicit = []      # results returned without a bind
        self.tables = {}        # PL/SQL tables in use by a running expression
        self.has_compilation_errors = False     # of the last statement

    # Values

    @staticmethod
    def number(value):
        return None if value is None else values.number(value)

    def integer(self, text, frame):
        type, value = self.evaluate(text, frame)
        return int(values.decimal(self.converted(type, NUMBER, value)))

    def converted(self, source, target, value):
        """A value of the data store as one of another type."""
        if value is None or source is None or source.kind == target.kind:
            return value
        sql = Queries("", [], self).convert(Expression("?", source), target).sql
        return self.loaded(target, self.execute(f"SELECT {sql}", [value]).fetchone()[0])

    @staticmethod
    def loaded(type, value):
        """What a query gave, as variables keep it: text comes as bytes."""
        return value.decode() if isinstance(value, bytes) and type and type.kind in ("text", "long") else value

    def evaluate(self, text, frame):
        """The type and value of an expression."""
        names = Tokens(text)
        whole = len(names.tokens) == 2 and names.token.kind in ("word", "name", "bind")
        if whole:
            name = (":" if names.token.kind == "bind" else "") + names.token.text
            variable = frame.find(name)
            if variable:
                return variable.type, variable.value
        if names.token.kind in ("word", "name"):
            found = self.cursor_function(text, frame)
            if found:
                return CURSOR, found
        query = Queries(text, [], self, frame.type_of)
        value = query.expression()
        if query.token.kind != "end":
            raise OraError(6550, 1, 1, f'PLS-00103: Encountered the symbol "{query.token.text}"')
        row = self.execute(f"SELECT {value.sql}", self.arguments(query.parameters, frame)).fetchone()
        return value.type, self.loaded(value.type, row[0])

    def cursor_function(self, text, frame):
        """The cursor of a call `text`, when that is a function that returns one: SQL can't carry it."""
        block = Block(text, self)
        names = block.names()
        routine = self.find_routine(names, frame)
        if not routine or routine.result != CURSOR:
            return None
        values = []
        while block.accept("(") or block.token.kind != "end" and not block.accept(")"):
            if block.peek("=>", ahead=1):       # in their order
                block.next(), block.next()
            values.append(self.evaluate(block.piece(",", ")"), frame)[1])
            block.accept(",")
        return self.call_function(".".join(names), *values)

    def arguments(self, names, frame):
        """Variables as parameters; a table is passed by number."""
        found = []
        for name in names:
            value = frame.value_of(list(name))
            if isinstance(value, dict):
                self.tables[id(value)] = value
                value = id(value)
            found.append(value)
        return found

    def cursor_state(self, variable, name):
        result = variable.value if variable else self.last
        if name == "%ROWCOUNT":
            return self.number(result.count if result else 0)
        found = getattr(result, "found", bool(result and result.count))
        return {"%ISOPEN": int(result is not None), "%FOUND": int(found), "%NOTFOUND": int(not found)}[name]

    def watch_block(self):
        self.net.check_break()

    def element(self, table, index):
        """x(i) of a PL/SQL table."""
        if index not in self.tables[table]:
            raise OraError(1403)
        return self.tables[table][index]

    # SQL inside blocks

    last = None     # result of the last SQL, for SQL%ROWCOUNT

    def run_sql(self, text, frame):
        self.settle()
        statement = Queries(text, [], self, frame.type_of).statement()
        row = self.arguments(statement.parameters, frame)
        if statement.kind != "select":
            self.last = self.change_in_block(statement, row, frame)
            return None
        result = self.select(statement, row)
        if not statement.into:
            return result
        rows = [row for row, _ in zip(result.rows, range(2))]
        if len(rows) != 1:
            raise OraError(1422 if rows else 1403)
        self.spread(frame, statement.into, result, rows[0])
        result.count = 1
        self.last = result
        return None

    def spread(self, frame, targets, result, row):
        """A row into variables, or into one record."""
        if len(targets) == 1 and frame.type_of(list(targets[0])) is RECORD:
            frame.find(targets[0][0]).value = self.record(result, row)
            return
        for names, type, value in zip(targets, result.types, row):
            frame.assign(list(names), type, self.loaded(type, value))

    def record(self, result, row):
        return {column.name: (type, self.loaded(type, value))
                for column, type, value in zip(result.columns, result.types, row)}

    def records(self, text, frame):
        result = self.run_sql(text, frame)
        for row in list(result.rows):
            yield self.record(result, row)

    def run_dynamic(self, text, using, frame, into):
        word = next((token.text for token in tokens(text) if token.text != "("), "")
        inner = Frame(self, frame)
        for token in tokens(text):
            if token.kind == "bind" and ":" + token.text not in inner.variables:
                type, value = using[len(inner.variables)]
                inner.variables[":" + token.text] = Variable(type or TEXT, value)
        if word in ("BEGIN", "DECLARE"):
            self.parse_block(text)(inner)
        elif word not in ("SELECT", "WITH", "INSERT", "UPDATE", "DELETE", "MERGE"):
            self.control(word, text)
        else:
            result = self.run_sql(text, inner)
            if into:
                row = next(result.rows, None)
                if row is None:
                    raise OraError(1403)
                self.spread(frame, into, result, row)

    def change_in_block(self, statement, row, frame):
        """INSERT, UPDATE, DELETE or MERGE with variables."""
        self.begin()
        result = Result(0)
        for sql in statement.steps or [statement.sql]:
            cursor = self.run_step(sql, row)
            found = cursor.fetchall() if statement.columns else []
            result.count += len(found) or cursor.rowcount
        if statement.into and found:
            result.types = [type for _, type, _ in statement.columns]
            self.spread(frame, statement.into, result, found[-1])
        return result

    # Blocks

    def parse_block(self, text):
        block = Block(text, self)
        declarations = block.declarations() if block.accept("DECLARE") else ()
        run = block.block(declarations)
        block.accept(";")
        return run

    def run_block(self, text, binds, row):
        """An anonymous block; gives the values of the binds that it set."""
        if text.lstrip()[:4].upper() == "CALL":
            text = f"BEGIN {text.lstrip()[4:].rstrip().rstrip(';')}; END;"
        names = list(dict.fromkeys(token.text for token in tokens(text) if token.kind == "bind"))
        if len(binds) < len(names):
            raise OraError(1008)
        frame = Frame(self)
        for name, bind, value in zip(names, binds, row):
            type = Type(KINDS.get(bind.type, "raw"), bind.size, national=bind.form == 2, fixed=bind.type == CHAR)
            if bind.array:
                elements = {place: self.load(type, each) if each is not None else None
                            for place, each in enumerate(value or [], 1)}
                frame.variables[":" + name] = Variable(TABLE, elements, type)
            else:
                frame.variables[":" + name] = Variable(type, None if value is None else self.load(type, value))
        before = {name: variable.value for name, variable in frame.variables.items()}
        self.implicit = []
        try:
            self.parse_block(text)(frame)
        except Leave:
            pass
        except sqlite3.Error as error:
            raise self.translate(error) from None
        except OraError as error:
            if error.code != 6550:
                error.text += "ORA-06512: at line 1\n"
            raise
        finally:
            self.tables.clear()
        assigned = self.assigned_binds(text)
        result = Result(47, 1)
        result.results = self.implicit
        result.outs = [[]]
        for name, bind in zip(names, binds):
            variable = frame.variables[":" + name]
            out = variable.written or ":" + name in assigned
            result.directions += bytes([0x20 if not out else 0x10 if before[":" + name] is None else 0x30])
            if variable.type is TABLE:
                given = [encode(variable.element, variable.value[key]) for key in sorted(variable.value)]
            else:
                given = [encode(variable.type, variable.value)]
            result.outs[0].append(given if out else None)
        return result

    @staticmethod
    def assigned_binds(text):
        """Binds that take values whatever happens: of := and INTO; those of calls show when they run."""
        found, assigned, into = tokens(text), set(), False
        for token, following in zip(found, found[1:]):
            into = token.text == "INTO" or into and (token.kind in ("bind", "name", "word") and token.text != "FROM"
                                                     or token.text in (",", "."))
            if token.kind == "bind" and (into or following.text == ":="):
                assigned.add(":" + token.text)
        return assigned

    # Routines

    def create_routine(self, text):
        block = Block(text, self)
        block.next()
        replace = block.accept("OR", "REPLACE")
        while block.token.text in ("EDITIONABLE", "NONEDITIONABLE"):
            block.next()
        kind, name = (token.text for token in block.tokens[block.at:block.at + 2])
        try:
            self.add_routine(block, kind, replace)
        except OraError as error:
            if error.code != 6550:
                raise
            self.has_compilation_errors = True
            if name != "BODY":      # it exists all the same, and can't be called
                self.catalog.add(kind, Package(name, {}, {}) if kind == "PACKAGE" else Routine(name, []), replace)

    def add_routine(self, block, kind, replace):
        if kind == "PACKAGE":
            block.next()
            body = block.peek("BODY")
            package = block.package()
            if body and not self.catalog.get(kind, package.name):
                raise OraError(4043, package.name)
            self.catalog.add(kind, package, replace or body)
        else:
            self.catalog.add(kind, block.routine(), replace)

    def routines(self):
        """All stored routines as (package, routine)."""
        for found in self.catalog.objects.values():
            if isinstance(found.definition, Package):
                for overloads in found.definition.routines.values():
                    yield from ((found.definition.name, routine) for routine in overloads)
            elif found.kind in ("PROCEDURE", "FUNCTION"):
                yield None, found.definition

    def find_routine(self, names, frame=None, arguments=()):
        """The routine, of several with one name the first that takes the arguments (their names, or "")."""
        names = list(names)
        if len(names) > 1 and names[0] in (self.user, "SYS", "PUBLIC"):
            names = names[1:]
        if len(names) == 1:
            overloads = frame and frame.find(names[0], "routines")
            if not overloads:
                return self.catalog.get("PROCEDURE", names[0]) or self.catalog.get("FUNCTION", names[0])
        else:
            package = self.catalog.get("PACKAGE", names[0])
            overloads = package and package.routines.get(names[-1])
        return next((each for each in overloads if each.takes(arguments)), overloads[0]) if overloads else None

    def is_function(self, names):
        routine = self.find_routine(names)
        return bool(routine and routine.result)

    def routine_call(self, query, names, arguments):
        """A call of a stored function inside an expression."""
        routine = self.find_routine(names, arguments=[each.argument for each in arguments])
        if len(arguments) > len(routine.parameters):
            raise OraError(909)
        order = [each.name for each in routine.parameters]
        arguments = sorted(arguments, key=lambda each: order.index(each.argument) if each.argument in order else -1)
        if any(each.argument not in ("", name) for each, name in zip(arguments, order)):  # or one in between is left out
            raise OraError(904, quoted(arguments[0].argument))
        given = [query.convert(value, parameter.type).sql for value, parameter in zip(arguments, routine.parameters)]
        return Expression(f"call_({', '.join([literal('.'.join(names)), *given])})", routine.result)

    def call_function(self, name, *arguments):
        routine = self.find_routine(name.split("."), arguments=[""] * len(arguments))
        frame = Frame(self)
        for place, parameter in enumerate(routine.parameters):
            frame.variables[parameter.name] = Variable(parameter.type)
            if place < len(arguments):
                frame.variables[parameter.name].value = arguments[place]
            elif parameter.default:
                frame.assign([parameter.name], *self.evaluate(parameter.default, frame))
        return self.run_routine(routine, frame)

    def run_routine(self, routine, frame):
        if not routine.body:
            raise OraError(6508)
        try:
            routine.body(frame)
        except Leave as leave:
            if leave.value:
                return self.converted(leave.value[0], routine.result, leave.value[1])
        return None

    def call_procedure(self, names, arguments, frame, place):
        """A call as a statement: takes values in, runs, gives values back."""
        plain = names[1:] if names[0] in ("SYS", self.user) and len(names) > 1 else names
        routine = self.find_routine(names, frame, [name for name, _ in arguments])
        if not routine and ".".join(plain) in NATIVE:
            NATIVE[".".join(plain)](self, *(Argument(self, text, frame) for _, text in arguments))
            return
        if not routine:
            raise OraError(6550, *place, f"PLS-00201: identifier '{'.'.join(names)}' must be declared\n"
                           f"ORA-06550: line {place[0]}, column {place[1]}:\nPL/SQL: Statement ignored")
        inner = Frame(self, frame if routine.name in frame.routines else None)
        given = {}
        for order, (name, text) in enumerate(arguments):
            if not name and order >= len(routine.parameters):
                raise self.wrong_arguments(names, place)
            given[name or routine.parameters[order].name] = Argument(self, text, frame)
        for parameter in routine.parameters:
            variable = inner.variables[parameter.name] = Variable(parameter.type, None, parameter.element)
            argument = given.pop(parameter.name, None)
            if argument and "IN" in parameter.direction:
                inner.assign([parameter.name], *self.evaluate(argument.text, frame))
            elif parameter.type is TABLE:
                variable.value = {}
            elif not argument and parameter.default:
                inner.assign([parameter.name], *self.evaluate(parameter.default, inner))
            elif not argument:
                raise self.wrong_arguments(names, place)
            variable.target = argument if "OUT" in parameter.direction else None
        if given:
            raise self.wrong_arguments(names, place)
        self.run_routine(routine, inner)
        for variable in inner.variables.values():
            if variable.target:
                variable.target.set(variable.type, variable.value)

    @staticmethod
    def wrong_arguments(names, place):
        return OraError(6550, *place, f"PLS-00306: wrong number or types of arguments in call to '{names[-1]}'\n"
                        f"ORA-06550: line {place[0]}, column {place[1]}:\nPL/SQL: Statement ignored")

