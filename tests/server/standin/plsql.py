"""Reads PL/SQL into steps that can be run.

A block is parsed once into functions that take a frame (the variables in reach)
and do one statement each. Expressions and SQL inside stay text: the engine
translates them like any other SQL, with the variables as parameters.
"""

import dataclasses

from .errors import OraError
from .lexer import Cursor as Tokens
from .queries import Queries
from .sqltypes import BOOL, CURSOR, INTEGER, NUMBER, TEXT, Type

EXCEPTIONS = {"NO_DATA_FOUND": 1403, "TOO_MANY_ROWS": 1422, "DUP_VAL_ON_INDEX": 1, "ZERO_DIVIDE": 1476,
              "VALUE_ERROR": 6502, "INVALID_NUMBER": 1722, "INVALID_CURSOR": 1001, "CURSOR_ALREADY_OPEN": 6511}
TABLE = Type("table")
RECORD = Type("record")


class Leave(Exception):
    """EXIT, CONTINUE or RETURN on its way out."""

    def __init__(self, kind, value=None):
        super().__init__(kind)
        self.kind, self.value = kind, value


@dataclasses.dataclass
class Variable:
    type: Type
    value: object = None
    element: Type | None = None     # of a table
    target: object = None           # of a parameter: the argument that takes its value
    written: bool = False


@dataclasses.dataclass
class Parameter:
    name: str
    direction: str                  # IN, OUT, IN OUT
    type: Type
    default: str = ""
    element: Type | None = None


@dataclasses.dataclass
class Routine:
    """A procedure, or a function when it has a result."""
    name: str
    parameters: list
    result: Type | None = None
    body: object = None             # takes a frame; None while only declared

    @property
    def shape(self):
        """What tells overloads apart."""
        return self.result is None, [(each.name, each.type) for each in self.parameters]

    def takes(self, names):
        """Whether a call with these arguments fits; "" stands for one without a name."""
        later = self.parameters[names.count(""):]
        known = {each.name for each in later}
        return len(names) <= len(self.parameters) and all(not name or name in known for name in names) and \
            all(each.default or each.name in names for each in later)


@dataclasses.dataclass
class Package:
    name: str
    routines: dict                  # name to the overloads in their order
    types: dict                     # of tables: name to element type


class Frame:
    """Variables by name, over those of the block around."""

    def __init__(self, engine, parent=None):
        self.engine, self.parent = engine, parent
        self.variables = {}
        self.queries = {}           # declared cursors: name to text
        self.routines = {}          # name to overloads

    def find(self, name, kept="variables"):
        frame = self
        while frame:
            found = getattr(frame, kept).get(name)
            if found is not None:
                return found
            frame = frame.parent
        return None

    def declare(self, routine):
        known = self.routines.setdefault(routine.name, [])
        for place, each in enumerate(known):
            if each.shape == routine.shape:
                known[place] = routine
                return
        known.append(routine)

    def type_of(self, names):
        """The type of a variable or record field, or None."""
        variable = self.find(names[0])
        if names[-1] == "()":
            return variable.element if variable and variable.type is TABLE else None
        if names[-1][0] == "%":
            return BOOL if names[-1] != "%ROWCOUNT" else NUMBER
        if variable and variable.type is TABLE and len(names) > 1:
            return NUMBER if names[1] in ("COUNT", "FIRST", "LAST") else None
        if variable and variable.type is RECORD and len(names) > 1:
            return variable.value[names[1]][0] if names[1] in variable.value else None
        return variable.type if variable and len(names) == 1 else None

    def value_of(self, names):
        variable = self.find(names[0])
        if names[-1][0] == "%":
            return self.engine.cursor_state(variable, names[-1])
        if len(names) == 1:
            return variable.value
        if variable.type is TABLE:
            keys = variable.value or {}
            return self.engine.number({"COUNT": len(keys), "FIRST": min(keys, default=None),
                                       "LAST": max(keys, default=None)}[names[1]])
        return variable.value[names[1]][1]

    def assign(self, names, type, value):
        """Stores a value, converted to the variable's type."""
        variable = self.find(names[0])
        if not variable:
            raise OraError(6550, 1, 1, f"PLS-00201: identifier '{'.'.join(names)}' must be declared")
        variable.written = True
        if len(names) > 1:
            variable.value[names[1]] = type, value
        elif variable.type.kind in ("cursor", "table", "record"):
            variable.value = value
        else:
            variable.value = self.engine.converted(type, variable.type, value)
            if variable.type.kind == "text" and variable.value:
                if len(variable.value) > variable.type.size > 0:
                    raise OraError(6502)
                if variable.type.fixed:
                    variable.value = variable.value.ljust(variable.type.size)


class Block(Tokens):
    """Parses blocks and routines of one text."""

    def __init__(self, text, engine, types=None):
        super().__init__(text)
        self.engine = engine
        self.types = dict(types or {})      # table types by name

    # Pieces of text

    def piece(self, *ends):
        """The text up to one of the words or symbols `ends`, outside of parentheses and CASE."""
        start, depth = self.token.start, 0
        while self.token.kind != "end":
            token = self.token
            if not depth and token.kind in ("word", "symbol") and token.text in ends:
                break
            if token.kind in ("word", "symbol"):
                depth += {"(": 1, "CASE": 1, ")": -1, "END": -1}.get(token.text, 0)
            if depth < 0:
                break
            self.next()
        return self.text[start:self.tokens[self.at - 1].end] if self.token.start > start else ""

    def line(self, token=None):
        token = token or self.token
        before = self.text[:token.start]
        return before.count("\n") + 1, token.start - before.rfind("\n")

    def fail(self, text, token=None):
        line, column = self.line(token)
        return OraError(6550, line, column, text)

    def need(self, word):
        if not self.accept(word):
            found = self.token.text or "end-of-file"
            raise self.fail(f'PLS-00103: Encountered the symbol "{found}" when expecting one of the following:\n\n'
                            f"   {word}\n")

    def type(self):
        """A type: (Type, element type of a table)."""
        self.accept("SYS", ".")
        name = self.token.text
        if name in self.types:
            self.next()
            return TABLE, self.types[name]
        if self.tokens[self.at + 1].text == "." and self.tokens[self.at + 1].kind == "symbol":
            names = [self.name()]
            while self.accept("."):
                names.append(self.name())
            if self.accept("%"):
                self.next()
                return self.engine.catalog.table(names[-2]).columns[names[-1]].type, None
            package = self.engine.catalog.get("PACKAGE", names[-2])
            if package and names[-1] in package.types:
                return TABLE, package.types[names[-1]]
            raise self.fail(f"PLS-00201: identifier '{'.'.join(names)}' must be declared")
        if self.tokens[self.at + 1].text == "%":
            self.next(), self.next(), self.next()
            return RECORD, None
        parser = Queries(self.text[self.token.start:], [], self.engine)
        type = parser.type()
        self.at += parser.at
        return type, None

    # Declarations

    def declarations(self):
        """Steps that fill a new frame, up to BEGIN or END."""
        steps = []
        while not self.peek("BEGIN") and not self.peek("END") and self.token.kind != "end":
            if self.accept("TYPE") or self.accept("SUBTYPE"):
                name = self.name()
                self.need("IS")
                if self.accept("TABLE", "OF") or self.accept("VARRAY"):
                    self.types[name], _ = self.type()
                elif self.accept("REF", "CURSOR"):
                    self.types[name] = None
                self.piece(";")
            elif self.accept("CURSOR"):
                name = self.name()
                self.piece("IS")
                self.need("IS")
                text = self.piece(";")
                steps.append(lambda frame, name=name, text=text: frame.queries.__setitem__(name, text))
                steps.append(lambda frame, name=name: frame.variables.__setitem__(name, Variable(CURSOR)))
            elif self.peek("PROCEDURE") or self.peek("FUNCTION"):
                routine = self.routine()
                steps.append(lambda frame, routine=routine: frame.declare(routine))
                continue
            elif self.accept("PRAGMA"):
                self.piece(";")
            else:
                steps.append(self.variable())
            self.need(";")
        return steps

    def variable(self):
        name = self.name()
        self.accept("CONSTANT")
        if self.accept("EXCEPTION"):
            return lambda frame: frame.variables.__setitem__(name, Variable(Type("exception"), name))
        type, element = self.type()
        if self.accept("NOT"):
            self.need("NULL")
        text = self.piece(";") if self.accept(":=") or self.accept("DEFAULT") else ""

        def declare(frame):
            frame.variables[name] = Variable(type, {} if type in (TABLE, RECORD) else None, element)
            if text:
                frame.assign([name], *frame.engine.evaluate(text, frame))
        return declare

    def routine(self):
        """PROCEDURE or FUNCTION with its body, if it has one."""
        is_function = self.next().text == "FUNCTION"
        names = [self.name()]
        while self.accept("."):
            names.append(self.name())
        routine = Routine(names[-1], [])
        while self.accept("(") or self.accept(","):
            name = self.name()
            direction = " ".join(word for word in ("IN", "OUT") if self.accept(word)) or "IN"
            self.accept("NOCOPY")
            type, element = self.type()
            if type.kind == "text":     # as long as what it is given, or what takes its value
                type = dataclasses.replace(type, size=0, fixed=False)
            default = self.piece(",", ")") if self.accept(":=") or self.accept("DEFAULT") else ""
            routine.parameters.append(Parameter(name, direction, type, default, element))
        self.accept(")")
        if is_function:
            self.need("RETURN")
            routine.result, _ = self.type()
        while self.token.text in ("DETERMINISTIC", "AUTHID", "CURRENT_USER", "DEFINER", "PIPELINED", "PARALLEL_ENABLE"):
            self.next()
        if self.accept("IS") or self.accept("AS"):
            routine.body = self.block(self.declarations())
        self.need(";")
        return routine

    def package(self):
        """CREATE PACKAGE [BODY]: what lies between IS and END."""
        body = self.accept("BODY")
        name = self.name()
        while self.accept("."):
            name = self.name()
        if not (self.accept("IS") or self.accept("AS")):
            self.need("IS")
        known = self.engine.catalog.get("PACKAGE", name) if body else None
        if known:
            self.types |= known.types
        frame = Frame(self.engine)
        if known:
            frame.routines = {key: list(overloads) for key, overloads in known.routines.items()}
        for step in self.declarations():
            step(frame)
        return Package(name, frame.routines, self.types)

    # Statements

    def block(self, declarations=()):
        """From BEGIN to END [name]."""
        self.need("BEGIN")
        steps = self.statements("END", "EXCEPTION")
        handlers = []
        if self.accept("EXCEPTION"):
            while self.accept("WHEN"):
                names = [self.name()]
                while self.accept("OR"):
                    names.append(self.name())
                self.need("THEN")
                handlers.append((names, self.statements("WHEN", "END")))
        self.need("END")
        if self.token.kind in ("word", "name"):
            self.next()

        def run(outer):
            frame = Frame(outer.engine, outer)
            try:
                for step in declarations:
                    step(frame)
                for step in steps:
                    step(frame)
            except OraError as error:
                for names, handler in handlers:
                    if "OTHERS" in names or any(EXCEPTIONS.get(name, getattr(error, "name", None)) in (
                            error.code, name) for name in names):
                        frame.variables["SQLCODE"] = Variable(INTEGER, frame.engine.number(-error.code))
                        frame.variables["SQLERRM"] = Variable(TEXT, error.text.strip())
                        for step in handler:
                            self.again(step, error)(frame)
                        return
                raise
        return run

    @staticmethod
    def again(step, error):
        """A step of a handler: RAISE alone raises the same error."""
        def run(frame):
            if step is Block.reraise:
                raise error
            step(frame)
        return run

    @staticmethod
    def reraise(frame):
        raise OraError(6510)

    def statements(self, *ends):
        steps = []
        while self.token.text not in ends:
            if self.token.kind == "end":
                self.need(ends[0])
            while self.accept("<<"):
                self.name(), self.need(">>")
            steps.append(self.statement())
            self.need(";")
        return steps

    def statement(self):
        token = self.token
        handler = {
            "NULL": self.null, "IF": self.if_, "LOOP": self.loop, "FOR": self.for_, "WHILE": self.while_,
            "EXIT": self.leave, "CONTINUE": self.leave, "RETURN": self.return_, "RAISE": self.raise_,
            "OPEN": self.open, "FETCH": self.fetch, "CLOSE": self.close, "EXECUTE": self.execute_immediate,
            "SELECT": self.sql, "INSERT": self.sql, "UPDATE": self.sql, "DELETE": self.sql, "MERGE": self.sql,
            "WITH": self.sql, "COMMIT": self.control, "ROLLBACK": self.control, "SAVEPOINT": self.control,
            "SET": self.control, "LOCK": self.control,
        }.get(token.text) if token.kind == "word" and self.tokens[self.at + 1].text not in (":=", ".") else None
        if handler:
            return handler()
        if self.accept("DECLARE"):
            return self.block(self.declarations())
        if self.peek("BEGIN"):
            return self.block()
        return self.assignment_or_call()

    def null(self):
        self.next()
        return lambda frame: None

    def condition(self, *ends):
        text = self.piece(*ends)
        self.next()
        return lambda frame: bool(frame.engine.evaluate(text, frame)[1])

    def if_(self):
        arms = []
        while self.accept("IF") or self.accept("ELSIF"):
            arms.append((self.condition("THEN"), self.statements("ELSIF", "ELSE", "END")))
        if self.accept("ELSE"):
            arms.append((lambda frame: True, self.statements("END")))
        self.need("END"), self.need("IF")

        def run(frame):
            for test, steps in arms:
                if test(frame):
                    for step in steps:
                        step(frame)
                    return
        return run

    def body(self):
        self.need("LOOP")
        steps = self.statements("END")
        self.need("END"), self.need("LOOP")
        if self.token.kind == "word":
            self.next()

        def run(frame):
            """One round; false when the loop ends."""
            frame.engine.watch_block()
            try:
                for step in steps:
                    step(frame)
            except Leave as leave:
                if leave.kind == "RETURN":
                    raise
                return leave.kind == "CONTINUE"
            return True
        return run

    def loop(self):
        body = self.body()

        def run(frame):
            while body(frame):
                pass
        return run

    def while_(self):
        self.next()
        text = self.piece("LOOP")
        body = self.body()

        def run(frame):
            while frame.engine.evaluate(text, frame)[1] and body(frame):
                pass
        return run

    def for_(self):
        self.next()
        name = self.name()
        self.need("IN")
        backwards = self.accept("REVERSE")
        text = self.piece("LOOP", "..")
        if self.accept(".."):
            last = self.piece("LOOP")
            body = self.body()

            def count(frame):
                low, high = (frame.engine.integer(part, frame) for part in (text, last))
                inner = Frame(frame.engine, frame)
                for value in reversed(range(low, high + 1)) if backwards else range(low, high + 1):
                    inner.variables[name] = Variable(INTEGER, frame.engine.number(value))
                    if not body(inner):
                        break
            return count
        body = self.body()

        def each(frame):
            query = text[1:-1] if text.startswith("(") else frame.find(text.upper(), "queries")
            inner = Frame(frame.engine, frame)
            for record in frame.engine.records(query, frame):
                inner.variables[name] = Variable(RECORD, record)
                if not body(inner):
                    break
        return each

    def leave(self):
        kind = self.next().text
        if self.token.kind == "word" and not self.peek("WHEN"):
            self.next()
        text = self.piece(";") if self.accept("WHEN") else ""

        def run(frame):
            if not text or frame.engine.evaluate(text, frame)[1]:
                raise Leave(kind)
        return run

    def return_(self):
        self.next()
        text = self.piece(";")

        def run(frame):
            raise Leave("RETURN", frame.engine.evaluate(text, frame) if text else None)
        return run

    def raise_(self):
        self.next()
        if self.peek(";"):
            return Block.reraise
        name = self.name()

        def run(frame):
            error = OraError(EXCEPTIONS[name]) if name in EXCEPTIONS else OraError(6510)
            error.name = name
            raise error
        return run

    def sql(self):
        text = self.piece(";")
        return lambda frame: frame.engine.run_sql(text, frame)

    def control(self):
        text = self.piece(";")
        return lambda frame: frame.engine.control(text.split()[0].upper(), text)

    def names(self):
        """A variable, field or bind that takes a value."""
        token = self.next()
        if token.kind == "bind":
            return [":" + token.text]
        names = [token.text]
        while self.accept("."):
            names.append(self.name())
        return names

    def open(self):
        self.next()
        names = self.names()
        text = self.piece(";") if self.accept("FOR") else ""

        def run(frame):
            query = text or frame.find(names[0], "queries")
            if query[0] in "':" or frame.type_of([query.upper()]):
                query = frame.engine.evaluate(query, frame)[1]
            frame.assign(names, CURSOR, frame.engine.run_sql(query, frame))
        return run

    def fetch(self):
        self.next()
        cursor = self.names()
        self.need("INTO")
        targets = [self.names()]
        while self.accept(","):
            targets.append(self.names())

        def run(frame):
            result = frame.find(cursor[0]).value
            if not result:
                raise OraError(1001)
            row = next(result.rows, None)
            result.found = row is not None
            if row:
                result.count += 1
                frame.engine.spread(frame, targets, result, row)
        return run

    def close(self):
        self.next()
        names = self.names()
        return lambda frame: setattr(frame.find(names[0]), "value", None)

    def execute_immediate(self):
        self.next(), self.need("IMMEDIATE")
        text = self.piece("INTO", "USING", ";")
        into, using = [], []
        if self.accept("INTO"):
            into = [self.names()]
            while self.accept(","):
                into.append(self.names())
        if self.accept("USING"):
            while not using or self.accept(","):
                self.accept("IN")
                using.append(self.piece(",", ";"))

        def run(frame):
            query = frame.engine.evaluate(text, frame)[1]
            frame.engine.run_dynamic(query, [frame.engine.evaluate(part, frame) for part in using], frame, into)
        return run

    def assignment_or_call(self):
        token = self.token
        names = self.names()
        if self.peek("(") and token.kind != "bind":         # an element of a table, or a call
            start = self.at
            self.skip_group()
            if self.accept(":="):
                end, self.at = self.at, start + 1
                index = self.piece(")")
                self.at = end
                text = self.piece(";")

                def element(frame):
                    variable = frame.find(names[0])
                    type, value = frame.engine.evaluate(text, frame)
                    value = frame.engine.converted(type, variable.element, value)
                    variable.value[frame.engine.integer(index, frame)] = value
                return element
            self.at = start
        if self.accept(":="):
            text = self.piece(";")
            return lambda frame: frame.assign(names, *frame.engine.evaluate(text, frame))
        arguments = []
        if self.accept("("):
            while not self.accept(")"):
                name = ""
                if self.tokens[self.at + 1].text == "=>":
                    name = self.name()
                    self.next()
                arguments.append((name, self.piece(",", ")")))
                self.accept(",")
        return lambda frame: frame.engine.call_procedure(names, arguments, frame, self.line(token))
