"""Translates queries and data changes."""

import dataclasses

from . import objects
from .errors import OraError
from .expressions import BOOL, Expression, Expressions, literal, quoted
from .functions import FUNCTIONS
from .sqltypes import CURSOR, NUMBER, RAW, ROWID, TEXT, Type

CLAUSES = ("FROM", "WHERE", "GROUP", "HAVING", "ORDER", "UNION", "INTERSECT", "MINUS", "EXCEPT", "CONNECT", "START",
           "FETCH", "OFFSET", "FOR", "RETURNING", "RETURN", "INTO", "BULK")
PSEUDO = ("ROWID", "NEXTVAL", "CURRVAL", "LEVEL", "ROWNUM")
JOINS = ("JOIN", "INNER", "LEFT", "RIGHT", "FULL", "CROSS", "NATURAL", "ON", "USING", "WHERE", "SET", "VALUES",
         "SELECT", "WHEN", "WITH", "LOG", "NOLOGGING", "PARTITION", "SAMPLE", "PIVOT", *CLAUSES)


@dataclasses.dataclass
class Source:
    """A table or subquery that names can be looked up in."""
    alias: str
    sql: str
    columns: dict               # name to Type
    table: int = 0              # object number of a real table: its rows have a ROWID
    join: str = ""              # how it is joined to those before it, with its condition
    outer: list = dataclasses.field(default_factory=list)
    nullable: dict = dataclasses.field(default_factory=dict)


@dataclasses.dataclass
class Statement:
    """A translated statement."""
    kind: str                                   # select, insert, update, delete, merge
    sql: str
    parameters: list
    columns: list = dataclasses.field(default_factory=list)     # (name, Type, nullable) of its rows
    into: list = dataclasses.field(default_factory=list)        # keys of the binds that take them
    table: str = ""
    steps: list = dataclasses.field(default_factory=list)       # MERGE: statements that follow
    lock: str = ""                              # FOR UPDATE: "wait" or "nowait"


class Scope:
    def __init__(self, parent=None):
        self.parent = parent
        self.sources = []
        self.limits = []        # conditions on ROWNUM
        self.merged = set()     # columns that USING made one


class Queries(Expressions):
    """`session` gives catalog, dictionary views and variables of PL/SQL."""

    def __init__(self, text, parameter_types, session, variables=None):
        super().__init__(text, parameter_types)
        self.session, self.catalog = session, session.catalog
        self.variables = variables
        self.scope = None
        self.common = {}        # WITH: name to columns

    # Names

    def reference(self):
        """A column, pseudo-column, sequence or variable, with its qualifiers."""
        start = self.token
        names = [self.name()]
        while self.peek(".") and self.tokens[self.at + 1].kind in ("word", "name"):
            self.next()
            names.append(self.name())
        if self.peek("(") and not self.peek("(", "+", ")"):
            return self.qualified_function(names, start)
        found = self.column(names) or self.pseudo_column(names) or self.variable(names)
        if not found:
            if self.peek("%") and self.tokens[self.at + 1].text in ("FOUND", "NOTFOUND", "ROWCOUNT", "ISOPEN"):
                self.next()
                found = self.variable([*names, "%" + self.next().text])
            elif (name := self.known_function(names)) and not FUNCTIONS[name].least:
                return self.call(name)
            else:
                found = self.no_arguments(names)
        if not found:
            raise OraError(904, ".".join(map(quoted, names)), offset=start.start)
        if self.accept("(", "+", ")"):
            found.outer = found.sql.split('"')[1]
        return found

    def column(self, names):
        scope = self.scope
        qualifier, name = names[-2] if len(names) > 1 else "", names[-1]
        while scope:
            found = [source for source in scope.sources if qualifier in ("", source.alias)
                     and (name in source.columns or name == "ROWID" and source.table)]
            if len(found) > 1 and name not in scope.merged:
                raise OraError(918)
            if found:
                source = found[0]
                alias = quoted(source.alias) + "." if source.alias else ""
                if name in source.columns:
                    return Expression(alias + quoted(name), source.columns[name])
                return Expression(f"rowid_({source.table}, {alias}rowid)", ROWID)
            scope = scope.parent
        return None

    def pseudo_column(self, names):
        name = names[-1]
        if name in ("NEXTVAL", "CURRVAL") and len(names) > 1:
            if not self.catalog.get("SEQUENCE", names[-2]):
                raise OraError(2289)
            return Expression(f"from_int_({name.lower()}_({literal(names[-2])}))", NUMBER)
        if len(names) > 1:
            return None
        if name == "ROWNUM":
            return Expression("from_int_(row_number() OVER ())", NUMBER)
        if name == "LEVEL" and any(source.alias == "~level" for source in self.scope.sources if self.scope):
            return Expression('from_int_("~level".i)', NUMBER)
        if name in ("USER", "UID", "SESSIONTIMEZONE", "DBTIMEZONE"):
            text = {"USER": self.session.user, "UID": "101", "SESSIONTIMEZONE": self.session.nls["TIME_ZONE"],
                    "DBTIMEZONE": "+00:00"}[name]
            return Expression(literal(text), Type("text", 128 if name == "USER" else 75))
        return None

    def bind(self, token):
        return self.variable([":" + token.text]) if self.variables else super().bind(token)

    def variable(self, names):
        """A variable of the PL/SQL block that this text is part of."""
        if not self.variables:
            return None
        type = self.variables(names)
        return self.parameter(tuple(names), type) if type else None

    def no_arguments(self, names):
        return self.session.routine_call(self, names, []) if self.session.is_function(names) else None

    @staticmethod
    def known_function(names):
        """The function of the server that a name with or without its package means."""
        return next((name for name in (".".join(names[-2:]), names[-1]) if name in FUNCTIONS), None)

    def qualified_function(self, names, start):
        self.expect("(")
        arguments = [] if self.accept(")") else self.items()
        handler = getattr(self, "_".join(["f", *names[-2:]]).lower(), None)
        if handler:
            return handler(*arguments)
        if (name := self.known_function(names)) and not self.session.is_function(names):
            return self.call(name, *arguments)
        if not self.session.is_function(names):
            raise OraError(904, ".".join(map(quoted, names)), offset=start.start)
        return self.session.routine_call(self, names, arguments)

    def special(self, word):
        if word == "CURSOR" and self.accept("("):
            start = self.token.start
            self.subquery()
            text = self.text[start:self.token.start]
            self.expect(")")
            return Expression(f"open_({literal(text)})", CURSOR)
        return super().special(word)

    def declared_type(self, token):
        if token.text == "REF":
            target = self.type()
            return Type("reference", name=target.name, oid=target.oid)
        found = self.catalog.get("TYPE", token.text)
        if not found:
            raise OraError(902, offset=token.start)
        return found.type

    def unknown_function(self, token, arguments):
        if found := self.catalog.get("TYPE", token.text):
            return objects.constructor(self, found, arguments)
        element = self.variables and self.variables([token.text, "()"])
        if element:
            table = self.variable([token.text])
            return Expression(f"element_({table.sql}, {self.to_int(arguments[0])})", element)
        if not self.session.is_function([token.text]):
            raise OraError(904, quoted(token.text), offset=token.start)
        return self.session.routine_call(self, [token.text], arguments)

    # Queries

    def subquery(self):
        """A query: its SQL and its columns (name, Type, nullable)."""
        outer, common = self.scope, dict(self.common)
        prefix = self.with_clause() if self.accept("WITH") else ""
        sql, columns = self.select(outer)
        scope = self.scope
        while self.token.text in ("UNION", "INTERSECT", "MINUS", "EXCEPT"):
            word = self.next().text.replace("MINUS", "EXCEPT") + " ALL" * self.accept("ALL")
            other, more = self.select(outer)
            if len(more) != len(columns):
                raise OraError(1789)
            columns = [(name, a if a == b else b if a is None else a if b is None else
                        Type(a.kind, max(a.size, b.size)), True) for (name, a, _), (_, b, _) in zip(columns, more)]
            sql += f" {word} {other}"
            scope = Scope(outer)
            scope.sources = [Source("", "", {name: type for name, type, _ in columns})]
        self.scope = scope
        if self.accept("ORDER"):
            self.accept("SIBLINGS")
            self.expect("BY")
            named = {name: type for name, type, _ in columns}
            self.scope = Scope(scope)
            self.scope.sources = [Source("", "", {name: type for name, type in named.items()
                                                  if not any(name in source.columns for source in scope.sources)})]
            sql += " ORDER BY " + self.ordering()
        sql += self.row_limits(scope)
        if self.accept("FOR", "UPDATE"):
            self.lock = "wait"
            while self.token.kind != "end" and not self.peek(")") and not self.peek(";"):
                if self.next().text in ("NOWAIT", "SKIP"):
                    self.lock = "nowait"
        self.scope, self.common = outer, common
        return prefix + sql, columns

    lock = ""

    def row_limits(self, scope):
        offset = f" OFFSET {self.to_int(self.sum())}" if self.accept("OFFSET") else ""
        self.accept("ROWS") or self.accept("ROW")
        limits = list(scope.limits)
        if self.accept("FETCH"):
            self.next()
            limits.append("1" if self.peek("ROW") else self.to_int(self.sum()))
            self.accept("ROWS") or self.accept("ROW")
            self.accept("ONLY")
        if not limits:
            return " LIMIT -1" + offset if offset else ""
        return f" LIMIT {limits[0] if len(limits) == 1 else 'min(' + ', '.join(limits) + ')'}{offset}"

    def with_clause(self):
        parts = []
        while not parts or self.accept(","):
            name = self.name()
            names = self.column_names() if self.peek("(") else []
            self.expect("AS", 905)
            self.expect("(")
            if names:       # may refer to itself
                self.common[name] = [(column, NUMBER, True) for column in names]
            sql, columns = self.subquery()
            self.expect(")")
            names = names or [column[0] for column in columns]
            self.common[name] = [(label, *column[1:]) for label, column in zip(names, columns)]
            parts.append(f"{quoted(name)}({', '.join(map(quoted, names))}) AS ({sql})")
        return "WITH RECURSIVE " + ", ".join(parts) + " "

    def column_names(self):
        self.expect("(")
        names = [self.name()]
        while self.accept(","):
            names.append(self.name())
        self.expect(")")
        return names

    def select(self, parent):
        if self.accept("("):
            sql, columns = self.subquery()
            self.expect(")")
            self.scope = Scope(parent)
            return f"SELECT * FROM ({sql})", columns
        self.expect("SELECT", 900)
        distinct = "DISTINCT " if self.accept("DISTINCT") or self.accept("UNIQUE") else ""
        self.accept("ALL")
        start = self.at
        self.at = source = self.find("FROM", "UNION", "INTERSECT", "MINUS", "EXCEPT", "ORDER")
        scope = self.scope = Scope(parent)
        if self.accept("FROM"):
            self.from_clause()
        elif self.session.level < 25:
            raise OraError(923, offset=self.token.start)
        conditions = self.conditions() if self.accept("WHERE") else []
        if self.peek("CONNECT"):
            self.connect_by()
        rest = ""
        if self.accept("GROUP", "BY"):
            rest = " GROUP BY " + ", ".join(item.sql for item in self.separated())
        if self.accept("HAVING"):
            rest += " HAVING " + self.expression().sql
        end, self.at = self.at, start       # the list comes first but needs the sources
        columns, items = self.select_list()
        self.into_clause()
        if self.at != source:
            raise OraError(923, offset=self.token.start)
        self.at = end
        sql = f"SELECT {distinct}{', '.join(items)}"
        if scope.sources:
            sql += " FROM" + self.joined(scope)
        if conditions:
            sql += " WHERE " + " AND ".join(conditions)
        return sql + rest, columns

    into_keys = ()

    def into_clause(self):
        """SELECT ... INTO of PL/SQL: the variables."""
        if not (self.accept("INTO") or self.accept("BULK", "COLLECT", "INTO")):
            return
        self.into_keys = self.targets()

    def targets(self):
        """Keys of the binds or variables that take values."""
        keys = []
        while not keys or self.accept(","):
            if self.token.kind == "bind":
                keys.append((":" + self.token.text,) if self.variables else self.bind_places.index(self.at))
                self.next()
            else:
                names = [self.name()]
                while self.accept("."):
                    names.append(self.name())
                keys.append(tuple(names))
        return keys

    def select_list(self):
        columns, items = [], []
        while not items or self.accept(","):
            if self.accept("*"):
                chosen = [source for source in self.scope.sources if source.alias != "~level"]
            elif self.tokens[self.at + 1].text == "." and self.tokens[self.at + 2].text == "*":
                alias = self.name()
                self.next(), self.next()
                chosen = [source for source in self.scope.sources if source.alias == alias]
                if not chosen:
                    raise OraError(904, quoted(alias))
            else:
                start = self.token.start
                value = self.expression()
                last = self.tokens[self.at - 1]
                plain = last.kind in ("word", "name") and (value.sql.endswith(quoted(last.text)) or last.text in PSEUDO)
                name = last.text if plain else "".join(self.text[start:last.end].upper().split())
                if self.accept("AS") or self.token.kind == "name" or self.token.kind == "word" \
                        and self.token.text not in CLAUSES:
                    name = self.name()
                columns.append((name, value.type or Type("text", 0), self.can_be_null(value)))
                items.append(f"{value.sql} AS {quoted(name)}")
                continue
            for source in chosen:
                for name, type in source.columns.items():
                    columns.append((name, type, source.nullable.get(name, True)))
                    items.append(f"{quoted(source.alias)}.{quoted(name)}")
        return columns, items

    def can_be_null(self, value):
        for source in self.scope.sources:
            for name, nullable in source.nullable.items():
                if value.sql == f"{quoted(source.alias)}.{quoted(name)}":
                    return nullable
        return True

    def conditions(self):
        """What WHERE says, apart from ROWNUM and old outer joins."""
        whole = self.expression()
        kept = []
        for part in whole.parts or [whole]:
            if part.outer:
                next(source for source in self.scope.sources if source.alias == part.outer).outer.append(part.sql)
            else:
                kept.append(part.sql)
        return kept

    def limit(self, left, operator, right):
        """ROWNUM compared with a number limits the rows."""
        if left.sql != "from_int_(row_number() OVER ())" or operator not in ("<", "<=", "="):
            return None
        limit = self.to_int(right)
        self.scope.limits.append(limit + (" - 1" if operator == "<" else ""))
        return Expression("1", BOOL)

    def connect_by(self):
        """CONNECT BY LEVEL <= n: a row for each number."""
        self.expect("CONNECT")
        self.expect("BY")
        self.accept("NOCYCLE")
        self.name()
        operator = self.next().text
        limit = self.to_int(self.sum()) + (" - 1" if operator == "<" else "")
        sql = f"(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < {limit}) SELECT i FROM n)"
        self.scope.sources.append(Source("~level", sql, {}, join=","))

    # Sources

    def from_clause(self):
        sources = self.scope.sources
        sources.append(self.source())
        while True:
            if self.accept(","):
                self.accept("LATERAL")
                sources.append(self.source())
                sources[-1].join = ","
                continue
            start = self.at
            while self.token.text in ("INNER", "LEFT", "RIGHT", "FULL", "OUTER", "CROSS", "NATURAL"):
                self.next()
            if not self.accept("JOIN"):
                self.at = start
                return
            words = " ".join(token.text for token in self.tokens[start:self.at])
            source = self.source()
            sources.append(source)
            source.join = f" {words} "
            if self.accept("ON"):
                source.outer.append(self.expression().sql)
            elif self.accept("USING"):
                for name in self.column_names():
                    left = next(other for other in sources if name in other.columns)
                    source.outer.append(f"{quoted(left.alias)}.{quoted(name)} = {quoted(source.alias)}.{quoted(name)}")
                    self.scope.merged.add(name)

    def source(self):
        if self.accept("(") or self.accept("TABLE", "("):
            sql, columns = self.subquery()
            self.expect(")")
            return Source(self.alias(f"~{self.at}"), f"({sql})", {name: type for name, type, _ in columns},
                          nullable={name: nullable for name, _, nullable in columns})
        token = self.token
        names = [self.name(903)]
        while self.accept("."):
            names.append(self.name(903))
        if self.accept("@"):
            self.name()
        name = names[-1]
        arguments = []
        if self.accept("("):
            arguments = self.items()
        if len(names) == 1 and name in self.common:
            columns = self.common[name]
            return Source(self.alias(name), quoted(name), {name: type for name, type, _ in columns})
        self.check_schema(names, token)
        return self.named_source(name, arguments, token)

    def check_schema(self, names, token):
        if len(names) > 1 and names[0] not in (self.session.user, self.session.schema, "SYS", "PUBLIC"):
            raise OraError(942, offset=token.start)

    def named_source(self, name, arguments, token):
        found = self.catalog.objects.get(name)
        if found and found.kind == "SYNONYM":
            name = found.definition.target
            found = self.catalog.objects.get(name)
        if found and found.kind == "TABLE":
            table = found.definition
            columns = table.columns.values()
            return Source(self.alias(name), quoted(name), {column.name: column.type for column in columns},
                          found.number, nullable={column.name: column.nullable for column in columns})
        if found and found.kind == "VIEW":
            view = Queries(found.definition.text, [], self.session)
            sql, columns = view.subquery()
            names = found.definition.names or [column[0] for column in columns]
            listed = ", ".join(f"{quoted(column[0])} AS {quoted(name)}" for column, name in zip(columns, names))
            return Source(self.alias(name), f"(SELECT {listed} FROM ({sql}))",
                          {name: column[1] for name, column in zip(names, columns)})
        columns = self.session.dictionary_view(name, arguments)
        if columns is None:
            raise OraError(942, offset=token.start)
        return Source(self.alias(name), quoted("~" + name), columns)

    def alias(self, name):
        self.accept("AS")
        if self.token.kind == "name" or self.token.kind == "word" and self.token.text not in JOINS:
            return self.name()
        return name

    def joined(self, scope):
        """The FROM clause; a source with conditions of an old outer join comes last."""
        sql = ""
        for source in sorted(scope.sources, key=lambda source: bool(source.outer and source.join in ("", ","))):
            join = source.join if sql else ""
            condition = ""
            if source.outer:
                join = " LEFT JOIN " if join in ("", ",") and sql else join
                condition = " ON " + " AND ".join(source.outer)
            sql += f"{join or ' '}{source.sql} AS {quoted(source.alias)}{condition}"
        return sql

    # Statements

    def statement(self):
        """The whole text as one statement."""
        word = self.token.text
        handler = {"SELECT": self.query, "WITH": self.query, "(": self.query, "INSERT": self.insert,
                   "UPDATE": self.update, "DELETE": self.delete, "MERGE": self.merge}[word]
        statement = handler()
        self.accept(";")
        if self.token.kind != "end":
            raise OraError(933, offset=self.token.start)
        return statement

    def query(self):
        sql, columns = self.subquery()
        return Statement("select", sql, self.parameters, columns, list(self.into_keys), lock=self.lock)

    def target(self):
        """The table of a data change, as the only source of its scope."""
        if self.accept("("):
            self.at -= 1
            raise OraError(1732)
        token = self.token
        names = [self.name(903)]
        while self.accept("."):
            names.append(self.name(903))
        self.check_schema(names, token)
        name = names[-1]
        found = self.catalog.objects.get(name)
        if found and found.kind == "SYNONYM":
            name = found.definition.target
            found = self.catalog.objects.get(name)
        if not found or found.kind != "TABLE":
            raise OraError(942, offset=token.start)
        alias = self.alias(name)
        self.scope = Scope()
        columns = found.definition.columns
        self.scope.sources = [Source(alias, quoted(name), {name: column.type for name, column in columns.items()},
                                     found.number)]
        return name, columns, alias

    def stored(self, value, table, column):
        """`value` as the column keeps it, checked against the column's type."""
        type = column.type
        kind = value.type.kind if value.type else ""
        if type.kind in ("clob", "blob"):
            if {kind, type.kind} == {"clob", "blob"}:
                raise OraError(932, type.kind.upper(), kind.upper())
            if type.kind == "clob" and kind not in ("text", "long", "clob", ""):
                value = self.convert(value, TEXT)
            elif type.kind == "blob" and kind not in ("raw", "long_raw", "blob", ""):
                value = self.convert(value, RAW)        # hexadecimal digits
            return value.sql if not kind else f"store_lob_({value.sql}, '{type.kind}', {int(type.national)})"
        sql = self.convert(value, type).sql
        if value.type is None:
            return sql
        where = literal(f'"{self.session.user}"."{table}"."{column.name}"')
        if type.kind == "text":
            if value.type.kind == "text" and not type.fixed and sql.startswith("'") and sql.isascii() and value.type.size <= type.size:
                return sql
            unit = "utf-16" if type.national else "characters" if type.chars else "bytes"
            return f"store_text_({sql}, {type.size}, '{unit}', {int(type.fixed)}, {where})"
        if type.kind == "object":
            return f"store_object_({sql}, {literal(type.name)})"
        if type.kind == "raw":
            return f"store_raw_({sql}, {type.size}, {where})"
        if type.kind == "number" and (type.precision or type.scale != -127):
            return f"store_number_({sql}, {type.precision}, {type.scale})"
        if type.kind.startswith("timestamp") and type.scale < 6:
            return f"store_timestamp_({sql}, {type.scale})"
        return sql

    def default(self, column):
        """The default of a column as an expression."""
        if column.identity:
            return Expression(f"from_int_(nextval_({literal(column.identity)}))", NUMBER)
        if not column.default:
            return Expression("NULL")
        return Queries(column.default, [], self.session).expression()

    def value_or_default(self, column):
        return self.default(column) if self.accept("DEFAULT") else self.expression()

    def insert(self):
        self.expect("INSERT")
        self.expect("INTO", 925)
        table, columns, _alias = self.target()
        names = self.column_names() if self.peek("(") and not self.peek("(", "SELECT") else list(columns)
        for name in names:
            if name not in columns:
                raise OraError(904, quoted(name))
        scope, self.scope = self.scope, None
        given = {}
        if self.accept("VALUES"):
            self.expect("(")
            for place, name in enumerate(names):
                if place:
                    self.expect(",", 947)
                given[name] = self.stored(self.value_or_default(columns[name]), table, columns[name])
            if self.peek(","):
                raise OraError(913, offset=self.token.start)
            self.expect(")")
            source = ""
        else:
            sql, selected = self.subquery()
            if len(selected) != len(names):
                raise OraError(913 if len(selected) > len(names) else 947)
            labels = [f"c{place}" for place in range(len(names))]
            source = " FROM q"
            prefix = f"WITH q({', '.join(labels)}) AS ({sql}) "
            for label, name, (_, type, _) in zip(labels, names, selected):
                given[name] = self.stored(Expression(label, type), table, columns[name])
        for name, column in columns.items():
            if name not in given and (column.default or column.identity):
                given[name] = self.stored(self.default(column), table, column)
        listed, given = ", ".join(map(quoted, given)), ", ".join(given.values())
        self.scope = scope
        if source:
            sql = f"{prefix}INSERT INTO {quoted(table)}({listed}) SELECT {given}{source} WHERE 1"
        else:
            sql = f"INSERT INTO {quoted(table)}({listed}) VALUES ({given})"
        return self.returning("insert", sql, table)

    def assignments(self, table, columns):
        items = []
        while not items or self.accept(","):
            if self.peek("("):
                names = self.column_names()
                self.expect("=", 927)
                self.expect("(")
                sql, _ = self.subquery()
                self.expect(")")
                items.append(f"({', '.join(map(quoted, names))}) = ({sql})")
                continue
            name = self.name()
            if self.accept("."):
                name = self.name()
            if name not in columns:
                raise OraError(904, quoted(name), offset=self.tokens[self.at - 1].start)
            self.expect("=", 927)
            items.append(f"{quoted(name)} = {self.stored(self.value_or_default(columns[name]), table, columns[name])}")
        return ", ".join(items)

    def update(self):
        self.expect("UPDATE")
        table, columns, alias = self.target()
        self.expect("SET", 971)
        sql = f"UPDATE {quoted(table)} AS {quoted(alias)} SET {self.assignments(table, columns)}"
        return self.returning("update", sql + self.where(), table)

    def delete(self):
        self.expect("DELETE")
        self.accept("FROM")
        table, _columns, alias = self.target()
        return self.returning("delete", f"DELETE FROM {quoted(table)} AS {quoted(alias)}" + self.where(), table)

    def where(self):
        if not self.accept("WHERE"):
            return ""
        sql = " WHERE " + " AND ".join(self.conditions())
        if self.scope.limits:
            source = self.scope.sources[0]
            sql = f" WHERE rowid IN (SELECT rowid FROM {source.sql} AS {quoted(source.alias)}{sql} " \
                  f"LIMIT {self.scope.limits[0]})"
        return sql

    def returning(self, kind, sql, table):
        """A data change with its RETURNING clause; the last row's ROWID comes always with an insert."""
        columns, into = [], []
        self.scope.sources[0].alias = ""        # the data store knows no alias here
        if self.accept("RETURNING") or self.accept("RETURN"):
            items = self.separated()
            self.accept("BULK", "COLLECT")
            self.expect("INTO", 925)
            into = self.targets()
            columns = [("", item.type or TEXT, True) for item in items]
            sql += " RETURNING " + ", ".join(item.sql for item in items)
        return Statement(kind, sql, self.parameters, columns, into, table)

    def merge(self):
        """MERGE as an UPDATE of the rows that match and an INSERT of those that don't."""
        self.expect("MERGE")
        self.expect("INTO", 925)
        table, columns, alias = self.target()
        self.expect("USING", 905)
        source = self.source()
        self.scope.sources.append(source)
        self.expect("ON", 969)
        self.expect("(")
        condition = self.expression().sql
        self.expect(")")
        using = f"{source.sql} AS {quoted(source.alias)}"
        steps = []
        while self.accept("WHEN"):
            matched = not self.accept("NOT")
            self.expect("MATCHED"), self.expect("THEN", 905)
            if matched:
                self.expect("UPDATE"), self.expect("SET", 971)
                sets = self.assignments(table, columns)
                also = f" AND {self.expression().sql}" if self.accept("WHERE") else ""
                steps.append(f"UPDATE {quoted(table)} AS {quoted(alias)} SET {sets} FROM {using} "
                             f"WHERE {condition}{also}")
            else:
                self.expect("INSERT")
                names = self.column_names() if self.peek("(") else list(columns)
                self.expect("VALUES"), self.expect("(")
                given = []
                for name in names:
                    if given:
                        self.expect(",", 947)
                    given.append(self.stored(self.value_or_default(columns[name]), table, columns[name]))
                self.expect(")")
                also = f" AND {self.expression().sql}" if self.accept("WHERE") else ""
                steps.append(f"INSERT INTO {quoted(table)}({', '.join(map(quoted, names))}) SELECT {', '.join(given)} "
                             f"FROM {using} WHERE NOT EXISTS (SELECT 1 FROM {quoted(table)} AS {quoted(alias)} "
                             f"WHERE {condition}){also}")
        return Statement("merge", "", self.parameters, table=table, steps=steps)
