"""The describe call: function 119 answers with a tree of objects.

Every object begins with 0, its type, a length field and its place in a
package; what follows depends on the type. Optional things are announced by U 1
or U 0. `level` adds bytes at the end of most objects.
"""

from .errors import OraError
from .lexer import Cursor as Tokens
from .marshal import Writer
from .messages import write_error
from .objects import BUILT_IN
from .plsql import Package
from .sqltypes import WIRE

PLACEHOLDER, PROCEDURE, FUNCTION, PACKAGE, SYNONYM, ARGUMENT, LIST = 0, 3, 4, 5, 7, 10, 11
PROCEDURE_ARGUMENTS, FUNCTION_ARGUMENTS, SUBPROGRAMS = 2, 3, 4      # kinds of lists

# Types are named here as programs bind them
CODES = {"object": 108, "reference": 110, "timestamp": 187, "timestamp_tz": 188, "timestamp_ltz": 232, "interval_ym": 189, "interval_ds": 190,
         "rowid": 104, "table": 251, "record": 250}


def describe(engine, r, reply, level):
    """Reads the call and writes the object that it names."""
    r.pointer(), r.u4()
    r.u1()
    r.u4(), r.u4(), r.u4()
    words = Tokens(r.clr().decode())
    names = [words.name()]
    while words.accept("."):
        names.append(words.name())
    if len(names) > 1 and names[0] in (engine.user, "SYS", "PUBLIC"):
        names = names[1:]
    describer = Describer(engine, level)
    found = engine.catalog.objects.get(names[0])
    if not found:
        raise OraError(4043, ".".join(names))
    reply.u1(8).u(1)
    if len(names) > 1 and isinstance(found.definition, Package):
        overloads = found.definition.routines.get(names[1])
        if not overloads:
            raise OraError(4043, ".".join(names))
        reply += describer.routine(overloads[0], names[0])
    elif isinstance(found.definition, Package):
        reply += describer.package(found.definition)
    elif found.kind in ("PROCEDURE", "FUNCTION"):
        reply += describer.routine(found.definition)
    elif found.kind == "SYNONYM":
        reply += describer.synonym(found.definition)
    else:
        raise OraError(4043, ".".join(names))
    write_error(reply)


class Describer:
    def __init__(self, engine, level):
        self.engine, self.level = engine, level

    def since(self, *steps):
        """Zeros that newer levels add: (level, count) pairs."""
        return bytes(sum(count for level, count in steps if self.level >= level))

    @staticmethod
    def head(kind, place=0):
        return Writer().u(1).u1(0, kind).lf(b"").u(place)

    def list(self, kind, entries):
        """A flag, then the list of `entries`, each with its own announcement."""
        w = Writer().u1(1).u(1).u1(0, LIST).lf(b"").u(0)
        w += bytes(8)
        w.u1(kind).u(0).u1(int(bool(entries)))
        for entry in entries:
            w += entry
        return w.u(0) if entries else w

    def routine(self, routine, package=""):
        """A procedure or function; entry 0 of its arguments is the result or stands for none."""
        function = routine.result is not None
        w = self.head(FUNCTION if function else PROCEDURE, 1 if package else 0)
        if package:
            w += bytes(12 if function else 11)
        else:
            w.lf(routine.name)
        w.lf(routine.name).u(0)
        if not package:
            w += bytes(6 if function else 5)
            w.u(0).u1(0).u(0, 0)
        w.u(0)
        entries = [self.argument("", routine.result, "OUT")] if function else [self.placeholder()]
        entries += [self.argument(each.name, each.type, each.direction, each.default, each.element)
                    for each in routine.parameters]
        w += self.list(FUNCTION_ARGUMENTS if function else PROCEDURE_ARGUMENTS, entries)
        return w + bytes(19 if function else 20) + self.since((9, 12), (25, 4))

    def placeholder(self):
        return self.head(PLACEHOLDER) + bytes(18) + self.since((9, 6), (25, 2))

    def argument(self, name, type, direction, default="", element=None):
        column = type.column(name) if type.kind in WIRE else None
        code = CODES.get(type.kind) or column.type
        w = self.head(ARGUMENT)
        w += bytes(13)
        size = 0 if not column or type.kind == "text" else column.size
        w.u1(0).u(0, 0, size).u1(0, code).lf(name)
        w.u1(column.precision & 0xFF if column else 0).u(max(column.scale, 0) if column else 0)
        w.u(0).u1(0, {"IN": 0, "OUT": 1, "IN OUT": 2}[direction], 0, int(bool(default)))
        schema = "" if not type.name else "SYS" if type.name in BUILT_IN else self.engine.user
        w.u(873).u1(column.form if column else 0).lf(schema).lf(type.name).lf(b"").u1(0).lf(b"").u(0)
        if element:
            w += self.list(PROCEDURE_ARGUMENTS, [self.placeholder(), self.argument("", element, direction)])
            w += bytes(12) + self.since((9, 6), (25, 2))
        else:
            w.u1(0)
        return w + bytes(3) + self.since((9, 6), (25, 5))

    def package(self, package):
        w = self.head(PACKAGE).lf(package.name).lf(package.name).u(0)
        w += bytes(7)
        w.u(0).u1(0).u(1)
        w += self.list(SUBPROGRAMS, [
            self.routine(routine, package.name) for overloads in package.routines.values() for routine in overloads])
        return w + bytes(17) + self.since((25, 2)) + b"\0" + self.since((9, 12), (25, 2))

    def synonym(self, synonym):
        w = self.head(SYNONYM).lf(synonym.name).lf(synonym.name).u(0)
        w += bytes(8)
        w.u1(0).u(0, 0).lf(self.engine.user).lf(synonym.target)
        return w + bytes(7) + self.since((9, 6), (25, 2))
