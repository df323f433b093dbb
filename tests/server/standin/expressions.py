"""Translates SQL expressions into those of the data store, with their types."""

import dataclasses
from decimal import Decimal

from . import values
from .conversions import CONVERSIONS
from .errors import OraError
from .functions import FUNCTIONS, KINDS
from .lexer import Cursor
from .sqltypes import (ANYDATA, BOOL, CLOB, DATE, DOUBLE, INTEGER, INTERVAL_DS, INTERVAL_YM, NUMBER, RAW, ROWID, SIMPLE,
                       TEXT, XMLTYPE, Type, unify)

MOMENTS = ("date", "timestamp", "timestamp_tz", "timestamp_ltz")
BINARY = ("double", "float")
COMPARISONS = {"=": "=", "<>": "<>", "!=": "<>", "^=": "<>", "<": "<", ">": ">", "<=": "<=", ">=": ">="}
PSEUDO = {"SYSDATE": "SYSDATE", "SYSTIMESTAMP": "SYSTIMESTAMP", "CURRENT_DATE": "CURRENT_DATE",
          "CURRENT_TIMESTAMP": "CURRENT_TIMESTAMP", "LOCALTIMESTAMP": "LOCALTIMESTAMP"}
AGGREGATES = {"COUNT", "SUM", "AVG", "MIN", "MAX", "LISTAGG", "ROW_NUMBER", "RANK", "DENSE_RANK", "LAG", "LEAD",
              "FIRST_VALUE", "LAST_VALUE"}


@dataclasses.dataclass
class Expression:
    sql: str
    type: Type | None = None        # None for NULL
    parts: list | None = None       # of a condition: what AND joins
    outer: str = ""                 # source marked with (+)
    argument: str = ""              # of a call that names it


def literal(value):
    """A string as SQL text."""
    return "'" + value.replace("'", "''") + "'"


def image(data):
    return f"x'{data.hex()}'"


def quoted(name):
    return '"' + name.replace('"', '""') + '"'


class Expressions(Cursor):
    """Parses expressions. Subclasses resolve names and parse subqueries."""

    def __init__(self, text, parameter_types):
        super().__init__(text)
        self.parameter_types = parameter_types      # by number or name of a bind
        self.parameters = []                        # keys of the values that the statement takes
        self.bind_places = [at for at, token in enumerate(self.tokens) if token.kind == "bind"]

    # Operators, weakest first

    def expression(self):
        left = self.conjunction()
        while self.accept("OR"):
            left = Expression(f"({left.sql} OR {self.conjunction().sql})", BOOL)
        return left

    def conjunction(self):
        parts = [self.negation()]
        while self.accept("AND"):
            parts.append(self.negation())
        if len(parts) == 1:
            return parts[0]
        parts = [part for each in parts for part in each.parts or [each]]
        return Expression("(" + " AND ".join(part.sql for part in parts) + ")", BOOL, parts)

    def negation(self):
        if self.accept("NOT"):
            return Expression(f"(NOT {self.negation().sql})", BOOL)
        return self.comparison()

    def comparison(self):
        left = self.sum()
        outer = left.outer
        while True:
            token = self.token
            if token.kind == "symbol" and token.text in COMPARISONS:
                self.next()
                if self.peek("ANY") or self.peek("SOME") or self.peek("ALL"):
                    left = self.quantified(left, token.text, self.next().text)
                    continue
                right = self.sum()
                outer = outer or right.outer
                left = self.limit(left, token.text, right) or self.compare(left, COMPARISONS[token.text], right)
            elif self.accept("IS"):
                negative = self.accept("NOT")
                self.expect("NULL", 908)
                left = Expression(f"({left.sql} IS {'NOT ' * negative}NULL)", BOOL)
            elif self.peek("NOT", "IN") or self.peek("NOT", "LIKE") or self.peek("NOT", "BETWEEN"):
                self.next()
                left = Expression(f"(NOT {self.predicate(left).sql})", BOOL)
            elif self.peek("IN") or self.peek("LIKE") or self.peek("BETWEEN"):
                left = self.predicate(left)
            else:
                break
            left.outer = outer
        return left

    def limit(self, left, operator, right):
        """A condition that is no ordinary comparison: see Queries."""

    def quantified(self, left, operator, word):
        self.expect("(")
        items = self.items()
        joined = (" AND " if word == "ALL" else " OR ").join(
            self.compare(left, COMPARISONS[operator], item).sql for item in items)
        return Expression(f"({joined})", BOOL)

    def predicate(self, left):
        if self.accept("BETWEEN"):
            low = self.sum()
            self.expect("AND", 905)
            low, high = self.compare(left, ">=", low), self.compare(left, "<=", self.sum())
            return Expression(f"({low.sql} AND {high.sql})", BOOL)
        if self.accept("LIKE"):
            text, pattern = self.convert(left, TEXT), self.convert(self.sum(), TEXT)
            escape = f" ESCAPE {self.convert(self.sum(), TEXT).sql}" if self.accept("ESCAPE") else ""
            return Expression(f"({text.sql} LIKE {pattern.sql}{escape})", BOOL)
        self.expect("IN")
        self.expect("(")
        if self.peek("SELECT") or self.peek("WITH"):
            sql, columns = self.subquery()
            self.expect(")")
            if left.type and len(columns) == 1 and columns[0][1]:
                left = self.convert(left, columns[0][1])
            return Expression(f"({left.sql} IN ({sql}))", BOOL)
        items = self.items()
        if left.type is None and left.sql.startswith("("):      # a row of values
            return Expression(f"({left.sql} IN (VALUES {', '.join(item.sql for item in items)}))", BOOL)
        return Expression("(" + " OR ".join(self.compare(left, "=", item).sql for item in items) + ")", BOOL)

    def items(self):
        """Expressions up to the closing parenthesis."""
        items = []
        while not items or self.accept(","):
            name = ""
            if self.tokens[min(self.at + 1, len(self.tokens) - 1)].text == "=>":
                name = self.name()
                self.next()
            items.append(self.expression())
            items[-1].argument = name
        self.expect(")")
        return items

    def sum(self):
        left = self.product()
        while self.token.kind == "symbol" and self.token.text in ("+", "-", "||"):
            operator = self.next().text
            right = self.product()
            left = self.concatenate(left, right) if operator == "||" else self.add(left, operator, right)
        return left

    def product(self):
        left = self.factor()
        while self.token.kind == "symbol" and self.token.text in ("*", "/"):
            name = "MULTIPLY" if self.next().text == "*" else "DIVIDE"
            left = self.arithmetic(name, left, self.factor())
        return left

    def factor(self):
        if self.accept("-"):
            value = self.factor()
            if value.type and value.type.kind == "interval_ds":
                return self.call("NEGATE_INTERVAL", value)
            if self.tokens[self.at - 1].kind == "number" and value.sql.startswith("x'"):
                return Expression(image(values.number(-values.decimal(bytes.fromhex(value.sql[2:-1])))), NUMBER)
            return self.call("NEGATE", value)
        if self.accept("+"):
            return self.factor()
        if self.accept("PRIOR"):
            return self.factor()
        value = self.primary()
        while self.accept("AT"):
            if not self.accept("LOCAL"):
                self.expect("TIME"), self.expect("ZONE"), self.sum()
        return value

    # Operations by type

    def compare(self, left, operator, right):
        if left.type and right.type and left.type != right.type:
            a, b = left.type, right.type
            if a.kind != b.kind:
                if "clob" in (a.kind, b.kind):
                    wanted = TEXT
                elif "text" in (a.kind, b.kind):
                    wanted = b if a.kind == "text" else a
                else:
                    wanted = unify([Type(type.kind) for type in (a, b)])
                left, right = self.convert(left, wanted), self.convert(right, wanted)
            elif a.kind == "text" and a.fixed and b.fixed:
                left, right = (Expression(f"rtrim({side.sql})", TEXT) for side in (left, right))
        return Expression(f"({left.sql} {operator} {right.sql})", BOOL)

    def concatenate(self, left, right):
        left, right = self.convert(left, TEXT), self.convert(right, TEXT)
        size = sum(side.type.size if side.type else 0 for side in (left, right))
        national = any(side.type and side.type.national for side in (left, right))
        return Expression(f"nullif(ifnull({left.sql}, '') || ifnull({right.sql}, ''), '')",
                          Type("text", min(size, 4000), national=national))

    def arithmetic(self, name, left, right):
        for side in left, right:
            if side.type and side.type.kind in BINARY:
                return self.call("DOUBLE_" + name, left, right)
        return self.call(name, left, right)

    def add(self, left, operator, right):
        a, b = (side.type.kind if side.type else "" for side in (left, right))
        if operator == "+" and b in MOMENTS:
            left, right, a, b = right, left, b, a
        if a in MOMENTS:
            if b in MOMENTS:
                return self.call("DAYS_BETWEEN" if a == b == "date" else "INTERVAL_BETWEEN", left, right)
            if b == "interval_ym":
                months = self.call("EXTRACT_YM", Expression("'YEAR'", TEXT), right)
                months = self.call("ADD", self.call("MULTIPLY", months, Expression(image(values.number(12)), NUMBER)),
                                   self.call("EXTRACT_YM", Expression("'MONTH'", TEXT), right))
                return self.call("ADD_MONTHS", left, self.call("NEGATE", months) if operator == "-" else months)
            if b == "interval_ds":
                right = self.call("NEGATE_INTERVAL", right) if operator == "-" else right
                moved = self.call("ADD_INTERVAL_TZ" if a == "timestamp_tz" else "ADD_INTERVAL", left, right)
                return self.convert(moved, left.type)
            return self.call("ADD_DAYS", left, self.call("NEGATE", right) if operator == "-" else right)
        return self.arithmetic("ADD" if operator == "+" else "SUBTRACT", left, right)

    def convert(self, value, type):
        """`value` as one of the kind of `type`."""
        if value.type is None or value.type.kind == type.kind:
            return value
        source, target = value.type.kind, type.kind
        if source.startswith("long"):
            source = "text" if source == "long" else "raw"
        if target.startswith("long"):
            target = "text" if target == "long" else "raw"
        if source == target:
            return Expression(value.sql, type)
        if (source, target) not in CONVERSIONS:
            if target in ("clob", "number") + MOMENTS + BINARY and (source, "text") in CONVERSIONS \
                    and ("text", target) in CONVERSIONS and (source in ("clob", "rowid") or target == "clob"):
                return self.convert(self.convert(value, TEXT), type)
            raise OraError(932, target.upper(), source.upper())
        return Expression(f"{source}_to_{target}_({value.sql})", type if type.kind != "text" else TEXT)

    def call(self, name, *arguments, code=909):
        """A function of functions.py with its arguments converted."""
        known = FUNCTIONS[name]
        if not known.least <= len(arguments) or not known.repeats and len(arguments) > len(known.kinds):
            raise OraError(code)
        converted = []
        for place, argument in enumerate(arguments):
            kind = known.kind(place)
            converted.append(self.convert(argument, KINDS[kind]).sql if kind in KINDS else argument.sql)
        return Expression(f"{name.replace('.', '_')}_({', '.join(converted)})", KINDS.get(known.result))

    def to_int(self, value):
        return f"to_int_({self.convert(value, NUMBER).sql})"

    # Operands

    def primary(self):
        token = self.next()
        if token.kind == "number":
            text = token.text
            if text[-1] in "fFdD":
                size = 4 if text[-1] in "fF" else 8
                return Expression(image(values.binary(float(text[:-1]), size)), Type("float") if size == 4 else DOUBLE)
            return Expression(image(values.number(Decimal(text))), NUMBER)
        if token.kind == "string":
            if not token.text:
                return Expression("NULL")
            size = len(token.text.encode("utf-16-be")) // 2 if token.national else len(token.text.encode())
            return Expression(literal(token.text), Type("text", size, national=token.national, fixed=True))
        if token.kind == "bind":
            return self.bind(token)
        if token.text == "(" and token.kind == "symbol":
            return self.group()
        if token.kind not in ("word", "name"):
            raise OraError(936, offset=token.start)
        if token.kind == "word":
            special = self.special(token.text)
            if special:
                return special
            if self.peek("(") and not self.peek("(", "+", ")"):
                return self.function(token)
        self.at -= 1
        return self.reference()

    def group(self):
        if self.peek("SELECT") or self.peek("WITH"):
            sql, columns = self.subquery()
            self.expect(")")
            return Expression(f"({sql})", columns[0][1])
        items = [self.expression()]
        while self.accept(","):
            items.append(self.expression())
        self.expect(")")
        if len(items) == 1:
            return Expression(f"({items[0].sql})", items[0].type, items[0].parts, items[0].outer)
        return Expression("(" + ", ".join(item.sql for item in items) + ")")

    def bind(self, token):
        key = self.bind_places.index(self.at - 1)
        return self.parameter(key, self.parameter_types[key] if key < len(self.parameter_types) else TEXT)

    def parameter(self, key, type):
        if key not in self.parameters:
            self.parameters.append(key)
        return Expression(f"?{self.parameters.index(key) + 1}", type)

    def special(self, word):
        """Words with a syntax of their own."""
        if word == "NULL":
            return Expression("NULL")
        if word in ("TRUE", "FALSE"):
            return Expression(str(int(word == "TRUE")), BOOL)
        if word == "CASE":
            return self.case()
        if word == "EXISTS":
            self.expect("(")
            sql, _ = self.subquery()
            self.expect(")")
            return Expression(f"EXISTS ({sql})", BOOL)
        if word in ("DATE", "TIMESTAMP", "INTERVAL") and self.token.kind == "string":
            return self.moment(word, self.next().text)
        if word == "CAST" and self.accept("("):
            value = self.expression()
            self.expect("AS", 905)
            type = self.type()
            self.expect(")")
            return self.cast(value, type)
        if word == "EXTRACT" and self.accept("("):
            part = Expression(literal(self.next().text), TEXT)
            self.expect("FROM", 905)
            value = self.expression()
            self.expect(")")
            kind = value.type.kind if value.type else ""
            name = {"interval_ds": "EXTRACT_DS", "interval_ym": "EXTRACT_YM"}.get(kind, "EXTRACT")
            return self.call(name, part, value)
        if word == "TRIM" and self.accept("("):
            side = self.next().text if self.token.text in ("LEADING", "TRAILING", "BOTH") else "BOTH"
            value = self.expression() if not self.peek("FROM") else Expression("' '", TEXT)
            arguments = [value]
            if self.accept("FROM"):
                arguments = [self.expression(), value]
            self.expect(")")
            for name, other in ("LTRIM", "TRAILING"), ("RTRIM", "LEADING"):
                if side != other:
                    arguments[0] = self.call(name, *arguments)
            return arguments[0]
        if word in PSEUDO:
            if self.accept("("):
                self.items()
            return self.call(PSEUDO[word])
        return None

    def cast(self, value, type):
        value = self.convert(value, type)
        if type.kind == "text" and type.size:
            width = f"substr({value.sql}, 1, {type.size})"
            return Expression(f"rpad_({width}, {image(values.number(type.size))})" if type.fixed else width, type)
        if type.kind == "number" and type.scale != -127:
            return Expression(f"round_({value.sql}, {image(values.number(type.scale))})", type)
        return Expression(value.sql, type)

    def moment(self, word, text):
        if word == "DATE":
            return self.call("TO_DATE", Expression(literal(text), TEXT), Expression("'YYYY-MM-DD'", TEXT))
        if word == "TIMESTAMP":
            zone = " TZR" * (text.count(":") == 3 or "+" in text or text.count("-") == 3)
            return self.call("TO_TIMESTAMP" + "_TZ" * bool(zone), Expression(literal(text), TEXT),
                             Expression(f"'YYYY-MM-DD HH24:MI:SSXFF{zone}'", TEXT))
        unit = self.next().text
        if self.peek("("):
            self.skip_group()
        last = unit
        if self.accept("TO"):
            last = self.next().text
            if self.peek("("):
                self.skip_group()
        value = Expression(literal(text), TEXT)
        if last in ("YEAR", "MONTH"):
            if unit == last:
                return self.call("NUMTOYMINTERVAL", value, Expression(literal(unit), TEXT))
            return Expression(self.call("TO_YMINTERVAL", value).sql, INTERVAL_YM)
        if unit == last:
            return self.call("NUMTODSINTERVAL", value, Expression(literal(unit), TEXT))
        parts = text.replace(" ", ":").split(":")
        names = ["DAY", "HOUR", "MINUTE", "SECOND"]
        full = ["0"] * names.index(unit) + parts + ["0"] * (3 - names.index(last))
        return Expression(self.call("TO_DSINTERVAL", Expression(
            literal(f"{full[0]} {full[1]}:{full[2]}:{full[3]}"), TEXT)).sql, INTERVAL_DS)

    def case(self):
        subject = None if self.peek("WHEN") else self.expression()
        whens, results = [], []
        while self.accept("WHEN"):
            test = self.expression()
            whens.append(self.compare(subject, "=", test) if subject else test)
            self.expect("THEN", 905)
            results.append(self.expression())
        results.append(self.expression() if self.accept("ELSE") else Expression("NULL"))
        self.expect("END", 905)
        return self.choice(whens, results)

    def choice(self, whens, results):
        type = unify([result.type for result in results])
        if type:
            results = [self.convert(result, type) for result in results]
        arms = " ".join(f"WHEN {when.sql} THEN {result.sql}" for when, result in zip(whens, results))
        return Expression(f"CASE {arms} ELSE {results[-1].sql} END", type)

    # Functions

    def function(self, token):
        name = token.text
        self.expect("(")
        if name in AGGREGATES:
            return self.aggregate(name)
        arguments = [] if self.accept(")") else self.items()
        handler = getattr(self, "f_" + name.lower(), None)
        if handler:
            return handler(*arguments)
        if name not in FUNCTIONS:
            return self.unknown_function(token, arguments)
        if name in ("ROUND", "TRUNC") and arguments and arguments[0].type and arguments[0].type.kind in MOMENTS:
            return self.call("TRUNC_DATE", *arguments)
        result = self.call(name, *arguments)
        if name in ("SUBSTR", "UPPER", "LOWER", "TRIM", "LTRIM", "RTRIM") and arguments[0].type:
            known = arguments[0].type
            if known.kind == "text":
                result.type = Type("text", known.size, national=known.national, chars=known.chars)
        return result

    def unknown_function(self, token, arguments):
        raise OraError(904, quoted(token.text), offset=token.start)

    def aggregate(self, name):
        distinct = self.accept("DISTINCT") or self.accept("UNIQUE")
        if self.accept("*"):
            arguments = []
            self.expect(")")
        else:
            arguments = [] if self.accept(")") else self.items()
        type = arguments[0].type if arguments else INTEGER
        inner = ("DISTINCT " * distinct) + ", ".join(argument.sql for argument in arguments)
        if name == "COUNT":
            sql, type = f"count({inner or '*'})", INTEGER
        elif name in ("SUM", "AVG"):
            sql, type = f"{name.lower()}_({'DISTINCT ' * distinct}{self.convert(arguments[0], NUMBER).sql})", NUMBER
        elif name == "LISTAGG":
            sql, type = f"group_concat({', '.join(self.convert(argument, TEXT).sql for argument in arguments)})", TEXT
            if self.accept("WITHIN", "GROUP"):
                self.skip_group()
        elif name in ("LAG", "LEAD"):
            offset = f", {self.to_int(arguments[1])}" if len(arguments) > 1 else ""
            sql = f"{name.lower()}({arguments[0].sql}{offset}{''.join(', ' + rest.sql for rest in arguments[2:])})"
        else:
            sql = f"{name.lower()}({inner})"
            type = type if name in ("MIN", "MAX", "FIRST_VALUE", "LAST_VALUE") else INTEGER
        if self.accept("OVER"):
            sql += f" OVER ({self.window()})"
        if type == INTEGER and name not in ("MIN", "MAX", "LAG", "LEAD", "FIRST_VALUE", "LAST_VALUE"):
            sql = f"from_int_({sql})"
        return Expression(sql, type)

    def window(self):
        self.expect("(")
        sql = ""
        if self.accept("PARTITION", "BY"):
            sql = "PARTITION BY " + ", ".join(item.sql for item in self.separated())
        if self.accept("ORDER", "BY"):
            sql += " ORDER BY " + self.ordering()
        start = self.token.start
        while not self.peek(")"):
            self.next()
        sql += " " + self.text[start:self.token.start]
        self.expect(")")
        return sql

    def separated(self):
        items = [self.expression()]
        while self.accept(","):
            items.append(self.expression())
        return items

    def ordering(self, names=()):
        """What follows ORDER BY; NULLs come last as if they were the greatest."""
        items = []
        while not items or self.accept(","):
            if self.token.kind == "number":
                sql = self.next().text
            else:
                sql = self.expression().sql
            down = self.accept("DESC")
            self.accept("ASC")
            first = down
            if self.accept("NULLS"):
                first = self.next().text == "FIRST"
            items.append(f"{sql} {'DESC' if down else 'ASC'} NULLS {'FIRST' if first else 'LAST'}")
        return ", ".join(items)

    def f_nvl(self, value, other):
        return self.f_coalesce(value, other)

    def f_coalesce(self, *arguments):
        type = unify([argument.type for argument in arguments[:1]]) or unify([argument.type for argument in arguments])
        items = ", ".join(self.convert(argument, type).sql if type else "NULL" for argument in arguments)
        if type and type.kind == "text":
            type = Type("text", max(argument.type.size for argument in arguments if argument.type), chars=type.chars,
                        national=type.national)
        return Expression(f"coalesce({items})", type)

    def f_nvl2(self, value, some, none):
        return self.choice([Expression(f"{value.sql} IS NOT NULL", BOOL)], [some, none])

    def f_nullif(self, left, right):
        return Expression(f"CASE WHEN {self.compare(left, '=', right).sql} THEN NULL ELSE {left.sql} END", left.type)

    def f_decode(self, value, *arguments):
        whens, results = [], []
        for test, result in zip(arguments[::2], arguments[1::2]):
            whens.append(self.compare(value, "IS", test))
            results.append(result)
        results.append(arguments[-1] if len(arguments) % 2 else Expression("NULL"))
        decoded = self.choice(whens, results)
        if decoded.type and decoded.type.fixed:
            decoded.type = Type("text", decoded.type.size)
        return decoded

    def f_greatest(self, *arguments, name="max"):
        type = arguments[0].type
        items = [self.convert(argument, type).sql if type else argument.sql for argument in arguments]
        return Expression(f"{name}({', '.join(items)})" if len(items) > 1 else items[0], type)

    def f_least(self, *arguments):
        return self.f_greatest(*arguments, name="min")

    def f_to_char(self, value, model=None, *_):
        if not model or not value.type:
            return self.convert(value, TEXT)
        kind = value.type.kind
        if kind in MOMENTS:
            return self.call("DATE_TO_CHAR" if kind == "date" else "TIMESTAMP_TO_CHAR", value, model)
        return self.call("NUMBER_TO_CHAR", value, model)

    def f_to_nchar(self, value, *rest):
        result = self.f_to_char(value, *rest)
        return Expression(result.sql, Type("text", result.type.size if result.type else 1, national=True))

    def f_to_date(self, value, *rest):
        return value if value.type and value.type.kind == "date" else self.call(
            "TO_DATE", Expression(value.sql, value.type or DATE) if value.type else value, *rest[:1])

    def f_to_number(self, value, *rest):
        return value if value.type and value.type.kind == "number" else self.call("TO_NUMBER", value, *rest[:1])

    def f_to_clob(self, value):
        return self.convert(value, CLOB) if value.type else Expression("NULL", CLOB)

    def f_to_binary_double(self, value):
        return self.convert(value, DOUBLE)

    def f_to_binary_float(self, value):
        return self.convert(value, Type("float"))

    def f_chartorowid(self, value):
        return self.convert(value, ROWID)

    def f_rowidtochar(self, value):
        return self.convert(value, TEXT)

    def f_length(self, value):
        if value.type and value.type.kind in ("clob", "blob"):
            return Expression(f"lob_length_({value.sql})", NUMBER)
        return self.call("LENGTH", value)

    f_dbms_lob_getlength = f_length

    def f_dbms_lob_substr(self, value, amount, offset):
        return self.call("SUBSTR", value, offset, amount)

    def f_empty_clob(self):
        return Expression("empty_lob_('clob')", CLOB)

    def f_empty_blob(self):
        return Expression("empty_lob_('blob')", Type("blob"))

    def f_xmltype(self, text):
        return Expression(f"xml_({self.convert(text, TEXT).sql})", XMLTYPE)

    def any_data(self, code, value, type):
        return Expression(f"any_({code}, {self.convert(value, type).sql})", ANYDATA)

    def f_anydata_convertnumber(self, value):
        return self.any_data(2, value, NUMBER)

    def f_anydata_convertvarchar2(self, value):
        return self.any_data(9, value, TEXT)

    def f_anydata_convertdate(self, value):
        return self.any_data(12, value, DATE)

    def f_anydata_convertclob(self, value):
        return self.any_data(112, value, CLOB)

    def f_anydata_convertobject(self, value):
        return Expression(f"any_(108, {value.sql}, {literal(value.type.name)})", ANYDATA)

    def f_anydata_convertcollection(self, value):
        return Expression(f"any_(122, {value.sql}, {literal(value.type.name)})", ANYDATA)

    def f_object_text(self, value):
        """The value of an object in words, for tests."""
        return Expression(f"object_text_({value.sql}, {literal(value.type.name)})", TEXT)

    def f_new_ref(self, value):
        """A REF to a new object that the server keeps."""
        return Expression(f"refer_({value.sql}, {literal(value.type.name)})",
                          Type("reference", name=value.type.name, oid=value.type.oid))

    def f_deref(self, value):
        return Expression(f"dereference_({value.sql})", Type("object", name=value.type.name, oid=value.type.oid))

    def f_utl_raw_cast_to_raw(self, value):
        return Expression(f"CAST({self.convert(value, TEXT).sql} AS BLOB)", RAW)

    # Types

    def type(self):
        """A declared type."""
        token = self.next()
        word = token.text
        if word in SIMPLE:
            return SIMPLE[word]
        if word in ("VARCHAR2", "VARCHAR", "CHAR", "CHARACTER", "NVARCHAR2", "NCHAR"):
            self.accept("VARYING")
            national, fixed = word[0] == "N", word in ("CHAR", "NCHAR", "CHARACTER")
            size, unit = self.size(), ""
            if size and self.tokens[self.at - 2].text in ("CHAR", "BYTE"):
                unit = self.tokens[self.at - 2].text
            return Type("text", size or (1 if fixed else 4000), national=national, chars=unit == "CHAR", fixed=fixed)
        if word in ("NUMBER", "NUMERIC", "DECIMAL", "DEC"):
            if not self.accept("("):
                return NUMBER if word == "NUMBER" else INTEGER
            precision = 38 if self.accept("*") else int(self.next().text)
            scale = 0
            if self.accept(","):
                sign = -1 if self.accept("-") else 1
                scale = sign * int(self.next().text)
            self.expect(")")
            return Type("number", precision=precision, scale=scale)
        if word == "FLOAT":
            return Type("number", precision=self.size() or 126)
        if word == "DOUBLE":
            self.expect("PRECISION")
            return Type("number", precision=126)
        if word == "TIMESTAMP":
            size = self.size(6)
            kind = "timestamp"
            if self.accept("WITH", "LOCAL"):
                kind = "timestamp_ltz"
            elif self.accept("WITH"):
                kind = "timestamp_tz"
            if kind != "timestamp":
                self.expect("TIME"), self.expect("ZONE")
            return Type(kind, scale=size)
        if word == "INTERVAL":
            year = self.next().text == "YEAR"
            precision = self.size(2)
            self.expect("TO"), self.next()
            if year:
                return Type("interval_ym", precision=precision, scale=0)
            return Type("interval_ds", precision=precision, scale=self.size(6))
        if word == "RAW":
            return Type("raw", self.size() or 2000)
        if word == "LONG":
            return Type("long_raw" if self.accept("RAW") else "long")
        if word == "SYS" and self.accept("."):
            return self.type()
        return self.declared_type(token)

    def declared_type(self, token):
        """One that CREATE TYPE made."""
        raise OraError(902, offset=token.start)

    def size(self, default=0):
        """A size in parentheses."""
        if not self.accept("("):
            return default
        size = int(self.next().text)
        self.accept("CHAR") or self.accept("BYTE")
        self.expect(")")
        return size
