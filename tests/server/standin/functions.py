"""SQL functions: what the data store calls for them.

Functions are written on Python's own values; a signature says which kinds of
arguments they take ("?" after optional ones, "*" after one that repeats) and
give. Text without characters is NULL, and most functions of NULL are NULL.
"""

import datetime
import decimal
import math
import os
import re
from decimal import Decimal

from . import formats, values, zones
from .errors import OraError
from .sqltypes import BFILE, BOOL, DATE, INTERVAL_DS, INTERVAL_YM, NUMBER, RAW, ROWID, TEXT, TIMESTAMP, TIMESTAMP_TZ, Type

decimal.DefaultContext.prec = 40
decimal.setcontext(decimal.Context(prec=40, rounding=decimal.ROUND_HALF_UP))
decimal.DefaultContext.rounding = decimal.ROUND_HALF_UP

DOUBLE = Type("double")
KINDS = {"text": TEXT, "number": NUMBER, "date": DATE, "timestamp": TIMESTAMP, "timestamp_tz": TIMESTAMP_TZ,
         "interval_ds": INTERVAL_DS, "interval_ym": INTERVAL_YM, "raw": RAW, "rowid": ROWID, "bool": BOOL, "bfile": BFILE,
         "double": DOUBLE, "timestamp_ltz": Type("timestamp_ltz", scale=6), "float": Type("float")}


def _same(value):
    return value


# By kind: image to Python value and back
LOAD = {"number": values.decimal, "date": values.moment, "timestamp": values.moment, "timestamp_ltz": values.moment,
        "timestamp_tz": values.moment_tz, "interval_ds": values.delta, "interval_ym": values.months,
        "double": values.real, "float": values.real}
STORE = {"number": values.number, "date": values.date, "timestamp": values.timestamp,
         "timestamp_ltz": values.timestamp, "timestamp_tz": values.timestamp_tz,
         "interval_ds": values.interval_ds, "interval_ym": values.interval_ym,
         "double": lambda value: values.binary(value, 8), "float": lambda value: values.binary(value, 4),
         "text": lambda value: value or None}


class Function:
    """One function that SQL can call: `kinds` of its arguments and of its result."""

    def __init__(self, call, result, kinds, nulls, session):
        self.call, self.result, self.nulls, self.session = call, result, nulls, session
        self.repeats = bool(kinds) and kinds[-1].endswith("*")
        self.least = sum(not kind.endswith(("?", "*")) for kind in kinds)
        self.kinds = [kind.rstrip("?*") for kind in kinds]
        self.loads = [LOAD.get(kind, _same) for kind in self.kinds]

    def kind(self, place):
        """The kind of argument `place`; None beyond the last."""
        if place < len(self.kinds):
            return self.kinds[place]
        return self.kinds[-1] if self.repeats else None

    def bind(self, session):
        """What the data store of `session` calls."""
        call, nulls, last = self.call, self.nulls, len(self.loads) - 1
        loads, store = self.loads, STORE.get(self.result, _same)
        extra = (session,) if self.session else ()

        def run(*arguments):
            try:
                if None in arguments and not nulls:
                    return None
                result = call(*extra, *[argument if argument is None else loads[min(place, last)](argument)
                                        for place, argument in enumerate(arguments)])
                return None if result is None else store(result)
            except OraError as error:
                session.failure = error
            except (OverflowError, decimal.Overflow):
                session.failure = OraError(1426)
            except (decimal.DivisionByZero, ZeroDivisionError, decimal.InvalidOperation):
                session.failure = OraError(1476)
            raise ValueError
        return run


FUNCTIONS = {}


def function(result, *kinds, name=None, nulls=False, session=False):
    """Declares a SQL function; `nulls` when it wants to see NULLs, `session` as its first argument."""
    def declare(call):
        title = (name or call.__name__).strip("_").upper()
        FUNCTIONS[title] = Function(call, result, kinds, nulls, session)
        return call
    return declare


# Text

@function("text", "text", "number", "number?")
def substr(text, start, length=None):
    start, length = int(start), None if length is None else int(length)
    start = start - 1 if start > 0 else len(text) + start if start else 0
    if start < 0 or length is not None and length < 1:
        return None
    return text[start:None if length is None else start + length]


@function("number", "text", "text", "number?", "number?")
def instr(text, part, start=1, times=1):
    start = int(start)
    at = start - 2 if start > 0 else len(text) + start + 1
    for _ in range(int(times)):
        at = text.find(part, at + 1) if start > 0 else text.rfind(part, 0, at - 1 + len(part)) if at > 0 else -1
        if at < 0:
            return 0
    return at + 1


@function("text", "text", "number", "text?")
def lpad(text, size, fill=" "):
    size = int(size)
    return (fill * size)[:max(0, size - len(text))] + text[:max(0, size)]


@function("text", "text", "number", "text?", session=True)
def rpad(session, text, size, fill=" "):
    size = min(int(size), session.longest)
    return (text + fill * size)[:max(0, size)]


@function("text", "text", "text", "text?", nulls=True)
def replace(text, old, new=None):
    return text and (text.replace(old, new or "") if old else text)


@function("text", "text", "text", "text", nulls=True)
def translate(text, old, new):
    if not (text and old and new):
        return None
    return text.translate({ord(c): new[at] if at < len(new) else None for at, c in reversed(list(enumerate(old)))})


@function("text", "text", "text?")
def ltrim(text, characters=" "):
    return text.lstrip(characters)


@function("text", "text", "text?")
def rtrim(text, characters=" "):
    return text.rstrip(characters)


@function("text", "text", "text", "number?", "number?", "text?", "number?")
def regexp_substr(text, pattern, start=1, times=1, flags="", group=0):
    found = [match[int(group)] for match in re.finditer(pattern, text[int(start) - 1:], "i" in flags and re.I)]
    return found[int(times) - 1] if len(found) >= times else None


@function("text", "text", "text", "text?", nulls=True)
def regexp_replace(text, pattern, new=None):
    return text and re.sub(pattern, new or "", text)


@function("bool", "text", "text", "text?")
def regexp_like(text, pattern, flags=""):
    return int(bool(re.search(pattern, text, re.I if "i" in flags else 0)))


@function("bfile", "text", "text")
def bfilename(directory, file):
    """The locator: the length of the rest, a head, both names with their lengths."""
    names = b"".join(len(name.encode()).to_bytes(2, "big") + name.encode() for name in (directory, file))
    return (14 + len(names)).to_bytes(2, "big") + b"\0\x01\x08\x08\0\0\0\x01" + bytes(6) + names


FUNCTIONS |= {
    "UPPER": Function(str.upper, "text", ["text"], False, False),
    "LOWER": Function(str.lower, "text", ["text"], False, False),
    "NLS_UPPER": Function(str.upper, "text", ["text"], False, False),
    "INITCAP": Function(lambda text: re.sub(r"[^\W_]+", lambda word: word[0].capitalize(), text),
                        "text", ["text"], False, False),
    "LENGTH": Function(len, "number", ["text"], False, False),
    "LENGTHB": Function(lambda text: len(text.encode()), "number", ["text"], False, False),
    "ASCII": Function(lambda text: ord(text[0]), "number", ["text"], False, False),
    "CHR": Function(lambda code: int(code).to_bytes(4, "big").lstrip(b"\0").decode(errors="replace") or "\0",
                    "text", ["number"], False, False),
    "UNISTR": Function(lambda text: re.sub(r"\\([0-9A-Fa-f]{4})", lambda unit: chr(int(unit[1], 16)), text)
                       .encode("utf-16", "surrogatepass").decode("utf-16"), "text", ["text"], False, False),
}


# Numbers

@function("number", "number", "number")
def add(a, b):
    return a + b


@function("number", "number", "number")
def subtract(a, b):
    return a - b


@function("number", "number", "number")
def multiply(a, b):
    return a * b


@function("number", "number", "number")
def divide(a, b):
    return a / b


@function("number", "number", "number")
def mod(a, b):
    return a % b if b else a


@function("number", "number", "number")
def power(a, b):
    return a ** b


def _rounding(mode):
    def call(value, places=0):
        return value.quantize(Decimal(1).scaleb(-int(places)), mode, decimal.Context(prec=200))
    return call


FUNCTIONS |= {
    "ROUND": Function(_rounding(decimal.ROUND_HALF_UP), "number", ["number", "number?"], False, False),
    "TRUNC": Function(_rounding(decimal.ROUND_DOWN), "number", ["number", "number?"], False, False),
    "CEIL": Function(_rounding(decimal.ROUND_CEILING), "number", ["number"], False, False),
    "FLOOR": Function(_rounding(decimal.ROUND_FLOOR), "number", ["number"], False, False),
    "ABS": Function(abs, "number", ["number"], False, False),
    "NEGATE": Function(lambda value: -value, "number", ["number"], False, False),
    "SIGN": Function(lambda value: (value > 0) - (value < 0), "number", ["number"], False, False),
    "SQRT": Function(Decimal.sqrt, "number", ["number"], False, False),
    "EXP": Function(Decimal.exp, "number", ["number"], False, False),
    "LN": Function(Decimal.ln, "number", ["number"], False, False),
    "LOG": Function(lambda base, value: value.ln() / base.ln(), "number", ["number", "number"], False, False),
    "SIN": Function(lambda value: Decimal(math.sin(value)), "number", ["number"], False, False),
    "COS": Function(lambda value: Decimal(math.cos(value)), "number", ["number"], False, False),
    # Between the data store's integers and NUMBER
    "FROM_INT": Function(_same, "number", ["int"], False, False),
    "TO_INT": Function(int, "int", ["number"], False, False),
    "DOUBLE_ADD": Function(lambda a, b: a + b, "double", ["double", "double"], False, False),
    "DOUBLE_SUBTRACT": Function(lambda a, b: a - b, "double", ["double", "double"], False, False),
    "DOUBLE_MULTIPLY": Function(lambda a, b: a * b, "double", ["double", "double"], False, False),
    "DOUBLE_DIVIDE": Function(lambda a, b: a / b if b else math.copysign(math.inf, a) if a else math.nan,
                              "double", ["double", "double"], False, False),
}


# Dates

@function("date", session=True)
def sysdate(session):
    return datetime.datetime.now().replace(microsecond=0)


@function("timestamp_tz", session=True)
def systimestamp(session):
    return datetime.datetime.now().astimezone()


@function("timestamp_tz", session=True)
def current_timestamp(session):
    return datetime.datetime.now(session.zone())


@function("timestamp", session=True)
def localtimestamp(session):
    return datetime.datetime.now(session.zone()).replace(tzinfo=None)


@function("date", session=True)
def current_date(session):
    return datetime.datetime.now(session.zone()).replace(tzinfo=None, microsecond=0)


def _days(count):
    return datetime.timedelta(seconds=round(float(count * 86400)))


@function("date", "date", "number")
def add_days(date, count):
    return date + _days(count)


@function("number", "date", "date")
def days_between(a, b):
    return Decimal(int((a - b).total_seconds())) / 86400


@function("date", "date", "number")
def add_months(date, count):
    month = date.year * 12 + date.month - 1 + int(count)
    last = _month_end(month)
    day = last if date.day == _month_end(date.year * 12 + date.month - 1) else min(date.day, last)
    return date.replace(year=month // 12, month=month % 12 + 1, day=day)


def _month_end(month):
    following = datetime.date((month + 1) // 12, (month + 1) % 12 + 1, 1)
    return (following - datetime.timedelta(days=1)).day


@function("date", "date")
def last_day(date):
    return date.replace(day=_month_end(date.year * 12 + date.month - 1))


@function("number", "date", "date")
def months_between(a, b):
    whole = (a.year - b.year) * 12 + a.month - b.month
    if a.day == b.day or last_day(a).day == a.day and last_day(b).day == b.day:
        return whole
    seconds = (a.day - b.day) * 86400 + (a - a.replace(hour=0, minute=0, second=0)).seconds \
        - (b - b.replace(hour=0, minute=0, second=0)).seconds
    return whole + Decimal(seconds) / (31 * 86400)


@function("date", "date", "text?")
def trunc_date(date, model="DD"):
    date = date.replace(hour=date.hour if model[:2].upper() in ("HH", "MI") else 0,
                        minute=date.minute if model.upper() == "MI" else 0, second=0, microsecond=0)
    if model.upper() in ("YYYY", "YEAR", "YY", "Y"):
        return date.replace(month=1, day=1)
    if model.upper() in ("MM", "MONTH", "MON"):
        return date.replace(day=1)
    if model.upper() in ("Q",):
        return date.replace(month=(date.month - 1) // 3 * 3 + 1, day=1)
    return date


@function("timestamp", "timestamp", "interval_ds")
def add_interval(moment, interval):
    return moment + interval


@function("timestamp_tz", "timestamp_tz", "interval_ds")
def add_interval_tz(moment, interval):
    return moment + interval


@function("interval_ds", "timestamp", "timestamp")
def interval_between(a, b):
    return a - b


@function("interval_ds", "interval_ds")
def negate_interval(interval):
    return -interval


@function("interval_ds", "number", "text")
def numtodsinterval(count, unit):
    unit = unit.strip().lower().rstrip("s") + "s"
    return datetime.timedelta(**{unit: float(count)})


@function("interval_ym", "number", "text")
def numtoyminterval(count, unit):
    return int(count * 12 if unit.strip().upper() == "YEAR" else count)


@function("interval_ds", "text")
def to_dsinterval(text):
    match = re.fullmatch(r"\s*([+-]?)(\d+)\s+(\d+):(\d+):(\d+(?:\.\d+)?)\s*", text)
    if not match:
        raise OraError(1867)
    result = datetime.timedelta(days=int(match[2]), hours=int(match[3]), minutes=int(match[4]), seconds=float(match[5]))
    return -result if match[1] == "-" else result


@function("interval_ym", "text")
def to_yminterval(text):
    match = re.fullmatch(r"\s*([+-]?)(\d+)-(\d+)\s*", text)
    if not match:
        raise OraError(1867)
    return (-1 if match[1] == "-" else 1) * (int(match[2]) * 12 + int(match[3]))


@function("number", "text", "timestamp_tz")
def extract(part, moment):
    part = part.upper()
    if part.startswith("TIMEZONE"):
        minutes = int((moment.utcoffset() or datetime.timedelta()).total_seconds()) // 60
        return int(minutes / 60) if part.endswith("HOUR") else int(math.fmod(minutes, 60))
    if part == "SECOND":
        return moment.second + Decimal(moment.microsecond) / 1000000
    return getattr(moment, part.lower())


@function("number", "text", "interval_ds")
def extract_ds(part, interval):
    sign, interval = (-1, -interval) if interval < datetime.timedelta() else (1, interval)
    seconds = interval.seconds
    return sign * {"DAY": interval.days, "HOUR": seconds // 3600, "MINUTE": seconds // 60 % 60,
                   "SECOND": seconds % 60 + Decimal(interval.microseconds) / 1000000}[part.upper()]


@function("number", "text", "interval_ym")
def extract_ym(part, count):
    return int(count / 12) if part.upper() == "YEAR" else int(math.fmod(count, 12))


@function("text", "text", session=True)
def tz_offset(session, name):
    return name if re.fullmatch(r"[+-]\d\d?:\d\d", name) else "+00:00"


@function("timestamp_tz", "timestamp", "text")
def from_tz(moment, zone):
    return moment.replace(tzinfo=zones.zone(zone))


@function("text", "timestamp_tz")
def dump(moment):
    image = values.timestamp_tz(moment)
    return f"Typ=181 Len={len(image)}: {','.join(map(str, image))}"


# Conversions with a format model; those without are in conversions.py

@function("text", "date", "text", session=True)
def date_to_char(session, date, model):
    return formats.date_to_text(date, model)


@function("text", "timestamp_tz", "text", session=True)
def timestamp_to_char(session, moment, model):
    return formats.date_to_text(moment, model)


@function("text", "number", "text")
def number_to_char(value, model):
    return formats.number_to_model(value, model)


@function("date", "text", "text?", session=True)
def to_date(session, text, model=None):
    return formats.text_to_date(text, model or session.nls["NLS_DATE_FORMAT"]).replace(tzinfo=None, microsecond=0)


@function("timestamp", "text", "text?", session=True)
def to_timestamp(session, text, model=None):
    return formats.text_to_date(text, model or session.nls["NLS_TIMESTAMP_FORMAT"]).replace(tzinfo=None)


@function("timestamp_tz", "text", "text?", session=True)
def to_timestamp_tz(session, text, model=None):
    moment = formats.text_to_date(text, model or session.nls["NLS_TIMESTAMP_TZ_FORMAT"])
    return moment if moment.tzinfo else moment.replace(tzinfo=session.zone())


@function("number", "text", "text?")
def to_number(text, model=None):
    return formats.text_to_number(text, model)


@function("raw", "text")
def hextoraw(text):
    try:
        return bytes.fromhex(text if len(text) % 2 == 0 else "0" + text)
    except ValueError:
        raise OraError(1465) from None


@function("text", "raw")
def rawtohex(data):
    return data.hex().upper()


@function("bool", "number", name="INT_TO_BOOL")
def int_to_bool(number):
    return int(number != 0)


@function("number", "bool", name="BOOL_TO_INT")
def bool_to_int(value):
    return value


# About the session

@function("text", "bool?", session=True)
def local_transaction_id(session, start=0):
    if start:
        session.begin()
    return f"1.{session.sid}.100" if session.db.in_transaction else None


@function("raw", session=True)
def sys_guid(session):
    return os.urandom(16)


@function("text", "text", "text", "number?", session=True)
def sys_context(session, space, name, size=None):
    facts = {"CURRENT_SCHEMA": session.schema, "SESSION_USER": session.user, "CURRENT_USER": session.user,
             "SID": str(session.sid), "SESSIONID": str(session.sid), "DB_NAME": "ORCL", "HOST": "UNKNOWN",
             "CLIENT_IDENTIFIER": session.client_identifier, "LANG": "US", "SERVICE_NAME": "orcl",
             "LANGUAGE": "AMERICAN_AMERICA.AL32UTF8", "OS_USER": "Unknown", "DB_UNIQUE_NAME": "orcl"}
    if name.upper() not in facts:
        raise OraError(2003)
    return facts[name.upper()]


@function("number", "text")
def nls_charset_id(name):
    return {"AL32UTF8": 873, "UTF8": 871, "AL16UTF16": 2000, "WE8ISO8859P1": 31, "US7ASCII": 1}.get(name.upper())


@function("text", "number")
def nls_charset_name(number):
    return {873: "AL32UTF8", 871: "UTF8", 2000: "AL16UTF16", 31: "WE8ISO8859P1", 1: "US7ASCII"}.get(int(number))


class Sum:
    """SUM and AVG over NUMBER images, exactly."""
    average = False

    def __init__(self):
        self.total, self.count = Decimal(0), 0

    def step(self, image):
        if image is not None:
            self.total += values.decimal(image)
            self.count += 1

    def finalize(self):
        if not self.count:
            return None
        return values.number(self.total / self.count if self.average else self.total)

    def inverse(self, image):
        if image is not None:
            self.total -= values.decimal(image)
            self.count -= 1

    value = finalize


class Average(Sum):
    average = True
