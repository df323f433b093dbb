"""What the database knows of its objects. All sessions share one catalog."""

import dataclasses
import datetime
import itertools
import threading

from .errors import OraError
from .sqltypes import Type


@dataclasses.dataclass
class TableColumn:
    name: str
    type: Type
    nullable: bool = True
    default: str = ""           # source text
    identity: str = ""          # sequence that fills it


@dataclasses.dataclass
class Constraint:
    name: str
    table: str
    kind: str                   # P, U, R or C as the dictionary says
    columns: list
    refers: str = ""            # table and columns of a foreign key
    refers_columns: list = dataclasses.field(default_factory=list)


@dataclasses.dataclass
class Index:
    name: str
    table: str
    columns: list
    unique: bool


@dataclasses.dataclass
class Table:
    name: str
    columns: dict               # name to TableColumn
    temporary: bool = False


@dataclasses.dataclass
class View:
    name: str
    text: str
    names: list


@dataclasses.dataclass
class Sequence:
    name: str
    value: int                  # next one
    step: int = 1


@dataclasses.dataclass
class Object:
    """What every object has in common."""
    kind: str
    number: int
    created: datetime.datetime
    definition: object


class Catalog:
    def __init__(self):
        self.lock = threading.RLock()
        self.numbers = itertools.count(70001)
        self.system_names = itertools.count(7001)
        self.objects = {}       # name to Object
        self.constraints = {}
        self.indexes = {}
        self.persistent = {}    # objects that REFs lead to
        self.version = 0        # changes with every definition

    def add(self, kind, definition, replace=False):
        with self.lock:
            if definition.name in self.objects and not (replace and self.objects[definition.name].kind == kind):
                raise OraError(955)
            now = datetime.datetime.now().replace(microsecond=0)
            self.objects[definition.name] = Object(kind, next(self.numbers), now, definition)
            self.version += 1

    def drop(self, kind, name):
        code = {"TABLE": 942, "VIEW": 942, "SEQUENCE": 2289}.get(kind, 4043)
        with self.lock:
            if name not in self.objects or self.objects[name].kind != kind:
                raise OraError(code, name)
            del self.objects[name]
            for kept in self.constraints, self.indexes:
                for key in [key for key, item in kept.items() if item.table == name]:
                    del kept[key]
            self.version += 1

    def get(self, kind, name):
        """The definition, or None."""
        found = self.objects.get(name)
        return found.definition if found and found.kind == kind else None

    def table(self, name):
        table = self.get("TABLE", name)
        if not table:
            raise OraError(942)
        return table

    def system_name(self):
        return f"SYS_C00{next(self.system_names)}"

    def next_value(self, name):
        with self.lock:
            sequence = self.get("SEQUENCE", name)
            if not sequence:
                raise OraError(2289)
            value = sequence.value
            sequence.value += sequence.step
            return value
