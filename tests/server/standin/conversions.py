"""Conversions between kinds of values, as SQL makes them unasked or with CAST."""

import datetime

from . import formats, values
from .errors import OraError
from .functions import FUNCTIONS, Function

UTC = datetime.timezone.utc
MOMENTS = ("date", "timestamp", "timestamp_tz", "timestamp_ltz")
MODELS = {"date": "NLS_DATE_FORMAT", "timestamp": "NLS_TIMESTAMP_FORMAT", "timestamp_tz": "NLS_TIMESTAMP_TZ_FORMAT",
          "timestamp_ltz": "NLS_TIMESTAMP_FORMAT"}


def between_moments(source, target):
    """From one kind of date or timestamp to another; the local kind is kept in UTC."""
    def call(session, moment):
        if source == "timestamp_ltz":
            moment = moment.replace(tzinfo=UTC).astimezone(session.zone())
        if moment.tzinfo is None:
            moment = moment.replace(tzinfo=session.zone())
        if target == "timestamp_tz":
            return moment
        if target == "timestamp_ltz":
            return moment.astimezone(UTC).replace(tzinfo=None)
        return moment.replace(tzinfo=None, microsecond=0 if target == "date" else moment.microsecond)
    return call


def moment_to_text(source):
    def call(session, moment):
        if source == "timestamp_ltz":
            moment = moment.replace(tzinfo=UTC).astimezone(session.zone())
        return formats.date_to_text(moment, session.nls[MODELS[source]])
    return call


def text_to_moment(target):
    def call(session, text):
        moment = formats.text_to_date(text, session.nls[MODELS[target]])
        return between_moments("timestamp", target)(session, moment)
    return call


def text_to_rowid(_session, text):
    try:
        return values.rowid_image(text)
    except ValueError:
        raise OraError(1410) from None


def interval_text(_session, interval):
    sign = "-" if interval < datetime.timedelta() else "+"
    interval = abs(interval)
    minutes, seconds = divmod(interval.seconds, 60)
    return f"{sign}{interval.days:02} {minutes // 60:02}:{minutes % 60:02}:{seconds:02}.{interval.microseconds:06}"


CONVERSIONS = {
    ("text", "number"): lambda _, text: formats.text_to_number(text),
    ("number", "text"): lambda _, number: formats.number_to_text(number),
    ("text", "raw"): lambda _, text: FUNCTIONS["HEXTORAW"].call(text),
    ("raw", "text"): lambda _, data: data.hex().upper(),
    ("text", "rowid"): text_to_rowid,
    ("rowid", "text"): lambda _, image: values.rowid_text(image),
    ("interval_ds", "text"): interval_text,
    ("interval_ym", "text"): lambda _, count: f"{'-' if count < 0 else '+'}{abs(count) // 12:02}-{abs(count) % 12:02}",
    ("text", "interval_ds"): lambda _, text: FUNCTIONS["TO_DSINTERVAL"].call(text),
    ("text", "interval_ym"): lambda _, text: FUNCTIONS["TO_YMINTERVAL"].call(text),
    ("clob", "text"): lambda session, locator: session.lobs.text(locator),
    ("text", "clob"): lambda session, text: session.lobs.temporary("clob", text),
    ("blob", "raw"): lambda session, locator: bytes(session.lobs.open(locator).data),
    ("raw", "blob"): lambda session, data: session.lobs.temporary("blob", data),
    ("text", "bool"): lambda _, text: int(text.strip().upper() in ("TRUE", "1", "YES", "ON", "T", "Y")),
    ("number", "bool"): lambda _, number: int(number != 0),
    ("bool", "number"): lambda _, value: value,
    ("bool", "text"): lambda _, value: "TRUE" if value else "FALSE",
    ("long", "text"): lambda _, text: text,
    ("long_raw", "raw"): lambda _, data: data,
}
for binary in "double", "float":
    CONVERSIONS |= {
        ("number", binary): lambda _, number: float(number),
        (binary, "number"): lambda _, value: repr(value),
        ("text", binary): lambda _, text: float(text),
        (binary, "text"): lambda _, value: repr(value),
    }
CONVERSIONS |= {("double", "float"): lambda _, value: value, ("float", "double"): lambda _, value: value}
for source in MOMENTS:
    CONVERSIONS[source, "text"] = moment_to_text(source)
    CONVERSIONS["text", source] = text_to_moment(source)
    for target in MOMENTS:
        if source != target:
            CONVERSIONS[source, target] = between_moments(source, target)

for (source, target), call in CONVERSIONS.items():
    FUNCTIONS[f"{source}_to_{target}".upper() + "_"] = Function(call, target, [source], False, True)
