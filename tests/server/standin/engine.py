"""Runs statements and gives results in the forms of the wire."""

import datetime
import re
import sqlite3

from . import values
from .errors import OraError
from .messages import DATE, NUMBER, VARCHAR, Column


class Result:
    def __init__(self, command, columns=(), rows=(), count=0, outs=None):
        self.command, self.columns, self.rows, self.count = command, list(columns), iter(rows), count
        self.outs = outs    # PL/SQL: the value of each bind that is set


class Engine:
    def __init__(self, user):
        self.user = user.upper()
        self.db = sqlite3.connect(":memory:")
        self.db.execute("CREATE TABLE dual(dummy)")
        self.db.execute("INSERT INTO dual VALUES('X')")
        self.db.create_function("sysdate_", 0, lambda: values.date(datetime.datetime.now()))

    def run(self, text, binds, rows):
        word = re.match(r"[\s(]*(\w*)", text)[1].upper()
        if word in ("BEGIN", "DECLARE"):
            outs = [b"+00:00" if "timezone" in text.lower() else None for _ in binds]
            return Result(47, outs=outs, count=1)
        if word not in ("SELECT", "WITH"):
            raise OraError(900)
        text = re.sub(r"\buser\b", f"'{self.user}'", re.sub(r"\bsysdate\b", "sysdate_()", text, flags=re.I), flags=re.I)
        text = re.sub(r":(\w+)", "?", text)
        try:
            cursor = self.db.execute(text, [row and row.decode() for row in rows[0]] if rows else [])
        except sqlite3.OperationalError as error:
            raise OraError(942 if "no such table" in str(error) else 904, str(error).split(": ")[-1]) from None
        rows = cursor.fetchall()
        columns = []
        for place, (name, *_) in enumerate(cursor.description):
            sample = next((row[place] for row in rows if row[place] is not None), "")
            kind = {int: NUMBER, float: NUMBER, bytes: DATE}.get(type(sample), VARCHAR)
            columns.append(Column(name.upper(), kind, {NUMBER: 22, DATE: 7}.get(kind, 4000), form=int(kind == VARCHAR)))
        return Result(3, columns, [tuple(map(image, row)) for row in rows])

    def describe(self, text):
        return self.run(text, [], [[None] * len(re.findall(r":\w+", text))]).columns


def image(value):
    if isinstance(value, str):
        return value.encode()
    if isinstance(value, (int, float)):
        return values.number(repr(value))
    return value
