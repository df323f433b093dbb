"""Definitions: CREATE, ALTER, DROP and what else changes the catalog."""

import dataclasses

from .catalog import Constraint, Index, Sequence, Table, TableColumn, View
from . import objects
from .errors import OraError
from .expressions import quoted
from .queries import Queries, Scope, Source

# Command codes that the error block tells
COMMANDS = {"CREATE TABLE": 1, "CREATE INDEX": 9, "CREATE SEQUENCE": 13, "CREATE VIEW": 21, "CREATE SYNONYM": 19,
            "CREATE PROCEDURE": 24, "CREATE FUNCTION": 91, "CREATE PACKAGE": 94, "CREATE TYPE": 77, "CREATE USER": 51,
            "DROP TABLE": 12, "DROP INDEX": 10, "DROP SEQUENCE": 16, "DROP VIEW": 22, "DROP SYNONYM": 20,
            "DROP PROCEDURE": 68, "DROP FUNCTION": 93, "DROP PACKAGE": 95, "DROP TYPE": 78,
            "ALTER TABLE": 15, "ALTER SESSION": 42, "TRUNCATE TABLE": 85, "COMMENT ON": 29}


@dataclasses.dataclass
class Synonym:
    name: str
    target: str


class Definitions(Queries):
    """Runs one definition; `run` gives its command code."""

    def run(self):
        word = self.next().text
        replace = self.accept("OR", "REPLACE")
        while self.token.text in ("UNIQUE", "GLOBAL", "TEMPORARY", "PUBLIC", "FORCE", "EDITIONABLE", "NONEDITIONABLE",
                                  "PRIVATE", "BITMAP"):
            self.next()
        kind = self.next().text
        handler = getattr(self, f"{word}_{kind}".lower(), None)
        if not handler:
            if word in ("GRANT", "REVOKE", "COMMENT", "ANALYZE", "LOCK", "EXPLAIN") or (word, kind) == ("CREATE", "USER"):
                return COMMANDS.get(f"{word} {kind}", 17)
            raise OraError(900)
        if word == "DROP" or kind in ("VIEW", "SYNONYM"):
            handler(kind, replace)
        else:
            handler()
        return COMMANDS.get(f"{word} {kind}", 0)

    def object_name(self):
        names = [self.name(903)]
        while self.accept("."):
            names.append(self.name(903))
        return names[-1]

    def execute(self, sql):
        self.session.db.execute(sql)

    # Tables

    def create_table(self):
        name = self.object_name()
        if name in self.catalog.objects:
            raise OraError(955)
        columns, constraints = {}, []
        selection = ""
        if self.accept("("):
            while True:
                constraint = self.table_constraint(name)
                if constraint:
                    constraints.append(constraint)
                else:
                    column = self.column_definition(name, constraints)
                    if column.name in columns:
                        raise OraError(957)
                    columns[column.name] = column
                if not self.accept(","):
                    break
            self.expect(")")
        self.at = self.find("AS")
        if self.accept("AS"):
            selection, selected = self.subquery()
            if not columns:
                columns = {label: TableColumn(label, type, nullable) for label, type, nullable in selected}
            else:
                for column, (_, type, _) in zip(columns.values(), selected):
                    column.type = column.type or type
        parts = [quoted(column.name) + " NOT NULL" * (not column.nullable) for column in columns.values()]
        parts += [sql for _, sql in constraints if sql]
        self.execute(f"CREATE TABLE {quoted(name)}({', '.join(parts)})")
        table = Table(name, columns, "TEMPORARY" in self.text[:40].upper())
        self.catalog.add("TABLE", table)
        for constraint, _ in constraints:
            self.keep(constraint)
        if selection:
            self.execute(f"INSERT INTO {quoted(name)} {selection}")

    def keep(self, constraint):
        self.catalog.constraints[constraint.name] = constraint
        if constraint.kind in "PU":
            self.catalog.indexes[constraint.name] = Index(constraint.name, constraint.table, constraint.columns, True)

    def column_definition(self, table, constraints):
        name = self.name()
        column = TableColumn(name, self.type())
        if column.type.kind == "text" and column.type.size > (32767 if self.session.level >= 13 else 4000):
            raise OraError(910)
        while True:
            if self.accept("DEFAULT"):
                self.accept("ON", "NULL")
                start = self.token.start
                self.expression()
                column.default = self.text[start:self.tokens[self.at - 1].end]
            elif self.accept("GENERATED"):
                while not self.accept("IDENTITY"):
                    self.next()
                if self.peek("("):
                    self.skip_group()
                column.identity = f"ISEQ$$_{next(self.catalog.system_names)}"
                column.nullable = False
                self.catalog.add("SEQUENCE", Sequence(column.identity, 1))
            else:
                label = self.name() if self.accept("CONSTRAINT") else self.catalog.system_name()
                if self.accept("NOT", "NULL"):
                    column.nullable = False
                    constraints.append((Constraint(label, table, "C", [name]), ""))
                elif self.accept("NULL") or self.accept("ENABLE") or self.accept("VISIBLE"):
                    pass
                else:
                    found = self.constraint(table, label, [name], {name: column.type})
                    if not found:
                        return column
                    column.nullable = column.nullable and found[0].kind != "P"
                    constraints.append(found)

    def table_constraint(self, table):
        if self.token.text not in ("CONSTRAINT", "PRIMARY", "UNIQUE", "FOREIGN", "CHECK") or self.token.kind == "name":
            return None
        label = self.name() if self.accept("CONSTRAINT") else self.catalog.system_name()
        return self.constraint(table, label, None, None)

    def constraint(self, table, label, columns, types):
        """One constraint and its SQL, or None when no constraint stands here."""
        sql = f"CONSTRAINT {quoted(label)} "
        if self.accept("PRIMARY", "KEY") or self.accept("UNIQUE"):
            kind = "P" if self.tokens[self.at - 1].text == "KEY" else "U"
            columns = columns or self.column_names()
            if self.accept("USING", "INDEX"):
                pass
            listed = ", ".join(map(quoted, columns))
            sql += f"{'PRIMARY KEY' if kind == 'P' else 'UNIQUE'}({listed})"
            return Constraint(label, table, kind, columns), sql
        if self.accept("CHECK"):
            start = self.at
            self.skip_group()
            end, self.at = self.at, start
            self.scope = Scope()
            self.scope.sources = [Source("", "", types or self.known_types(start))]
            condition = self.expression().sql
            self.at = end
            return Constraint(label, table, "C", columns or []), f"{sql}CHECK({condition})"
        if self.accept("FOREIGN", "KEY"):
            columns = self.column_names()
        if self.accept("REFERENCES"):
            target = self.object_name()
            primary = [each.columns for each in self.catalog.constraints.values()
                       if each.table == target and each.kind == "P"]
            keys = self.column_names() if self.peek("(") else primary[0] if primary else []
            sql += f"FOREIGN KEY({', '.join(map(quoted, columns))}) REFERENCES {quoted(target)}" \
                   f"({', '.join(map(quoted, keys))})"
            if self.accept("ON", "DELETE"):
                sql += " ON DELETE " + ("CASCADE" if self.accept("CASCADE") else "SET NULL")
                self.accept("SET", "NULL")
            return Constraint(label, table, "R", columns, target, keys), sql
        return None

    def known_types(self, end):
        """Types of the columns declared before token `end` of this text."""
        types = {}
        at, self.at = self.at, 0
        while self.at < end and not self.accept("("):
            self.next()
        depth = 0
        while self.at < end:
            if not depth and self.tokens[self.at - 1].text in ("(", ",") and self.token.text not in (
                    "CONSTRAINT", "PRIMARY", "UNIQUE", "FOREIGN", "CHECK"):
                name = self.name()
                types[name] = self.type()
                continue
            depth += {"(": 1, ")": -1}.get(self.next().text, 0)
        self.at = at
        return types

    def alter_table(self):
        name = self.object_name()
        table = self.catalog.table(name)
        if self.accept("RENAME", "TO"):
            new = self.name()
            self.execute(f"ALTER TABLE {quoted(name)} RENAME TO {quoted(new)}")
            self.catalog.objects[new] = self.catalog.objects.pop(name)
            table.name = new
        elif self.accept("RENAME", "COLUMN"):
            old = self.name()
            self.expect("TO")
            new = self.name()
            self.execute(f"ALTER TABLE {quoted(name)} RENAME COLUMN {quoted(old)} TO {quoted(new)}")
            table.columns = {new if key == old else key: column for key, column in table.columns.items()}
            table.columns[new].name = new
        elif self.accept("DROP"):
            if self.accept("CONSTRAINT"):
                label = self.name()
                self.execute(f"DROP INDEX IF EXISTS {quoted(label)}")
                self.catalog.constraints.pop(label, None)
                return
            self.accept("COLUMN")
            for column in self.column_names() if self.peek("(") else [self.name()]:
                if column not in table.columns:
                    raise OraError(904, quoted(column))
                self.execute(f"ALTER TABLE {quoted(name)} DROP COLUMN {quoted(column)}")
                del table.columns[column]
        elif self.accept("ADD") or self.accept("MODIFY"):
            self.add_or_modify(table, self.tokens[self.at - 1].text == "ADD")
        else:
            raise OraError(1735)
        self.catalog.version += 1

    def add_or_modify(self, table, adding):
        found = adding and self.table_constraint(table.name)
        if found:
            constraint, _ = found
            if constraint.kind in "PU":
                self.execute(f"CREATE UNIQUE INDEX {quoted(constraint.name)} ON {quoted(table.name)}"
                             f"({', '.join(map(quoted, constraint.columns))})")
            self.keep(constraint)
            return
        group = self.accept("(")
        while True:
            start = self.at
            if not adding:
                name = self.name()
                if name not in table.columns:
                    raise OraError(904, quoted(name))
                column = table.columns[name]
                if self.token.text not in ("NULL", "NOT", "DEFAULT"):
                    self.at = start
                    column.type = self.column_definition(table.name, []).type
            else:
                column = self.column_definition(table.name, [])
                if column.name in table.columns:
                    raise OraError(1430)
                self.execute(f"ALTER TABLE {quoted(table.name)} ADD COLUMN {quoted(column.name)}")
                table.columns[column.name] = column
                if column.default:
                    self.execute(f"UPDATE {quoted(table.name)} SET {quoted(column.name)} = "
                                 f"{self.stored(self.default(column), table.name, column)}")
            if not (group and self.accept(",")):
                break

    def truncate_table(self):
        name = self.object_name()
        self.catalog.table(name)
        self.execute(f"DELETE FROM {quoted(name)}")

    # Other objects

    def create_index(self):
        name = self.object_name()
        if name in self.catalog.indexes:
            raise OraError(955)
        self.expect("ON", 969)
        table = self.object_name()
        self.scope = Scope()
        known = self.catalog.table(table).columns
        self.scope.sources = [Source("", "", {key: column.type for key, column in known.items()})]
        self.expect("(")
        start = self.at
        unique = any(token.text == "UNIQUE" for token in self.tokens[:3])
        columns = [token.text for token in self.tokens[start:self.find()] if token.kind in ("word", "name")]
        keys = self.ordering().replace(" NULLS LAST", "").replace(" NULLS FIRST", "")
        self.expect(")")
        self.execute(f"CREATE {'UNIQUE ' * unique}INDEX {quoted(name)} ON {quoted(table)}({keys})")
        self.catalog.indexes[name] = Index(name, table, columns, unique)

    def create_sequence(self):
        sequence = Sequence(self.object_name(), 1)
        while self.token.kind == "word":
            word = self.next().text
            if word in ("START", "INCREMENT"):
                self.accept("WITH") or self.accept("BY")
                sign = -1 if self.accept("-") else 1
                value = sign * int(self.next().text)
                if word == "START":
                    sequence.value = value
                else:
                    sequence.step = value
        self.catalog.add("SEQUENCE", sequence)

    def create_view(self, _kind, replace):
        name = self.object_name()
        names = self.column_names() if self.peek("(") else []
        self.expect("AS", 905)
        text = self.text[self.token.start:].rstrip().rstrip(";")
        self.subquery()
        self.catalog.add("VIEW", View(name, text, names), replace)

    def create_synonym(self, _kind, replace):
        name = self.object_name()
        self.expect("FOR", 905)
        self.catalog.add("SYNONYM", Synonym(name, self.object_name()), replace)

    def create_type(self):
        objects.define(self, self.object_name(), self.text)

    def alter_type(self):
        """DROP ATTRIBUTE. Values that are stored stay as they are."""
        found = objects.find(self.catalog, self.object_name())
        self.expect("DROP")
        self.expect("ATTRIBUTE")
        name = self.name()
        found.attributes = [each for each in found.attributes if each.name != name]
        found.version += 1

    def create_procedure(self):
        self.session.create_routine(self.text)

    create_function = create_package = create_procedure

    def drop_table(self, kind, _replace):
        name = self.object_name()
        self.catalog.table(name)
        self.execute("PRAGMA foreign_keys = OFF")
        self.execute(f"DROP TABLE {quoted(name)}")
        self.execute("PRAGMA foreign_keys = ON")
        self.catalog.drop(kind, name)

    def drop_index(self, _kind, _replace):
        name = self.object_name()
        if not self.catalog.indexes.pop(name, None):
            raise OraError(1418)
        self.execute(f"DROP INDEX {quoted(name)}")

    def drop_view(self, kind, _replace):
        self.catalog.drop(kind, self.object_name())

    drop_sequence = drop_synonym = drop_procedure = drop_function = drop_type = drop_view

    def drop_package(self, kind, _replace):
        self.accept("BODY")
        self.catalog.drop(kind, self.object_name())

    def alter_session(self):
        self.expect("SET", 922)
        while self.token.kind == "word":
            name = self.name()
            self.expect("=")
            value = self.next().text
            if name == "CURRENT_SCHEMA":
                self.session.schema = value
            else:
                self.session.nls[name] = value
                if name == "TIME_ZONE":
                    self.session.new_zone = self.session.zone()
        self.session.statements.clear()
