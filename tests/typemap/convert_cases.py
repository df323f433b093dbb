#!/usr/bin/env python3
"""Writes convert_cases.txt: conversions of single values, with the results that Python's
own types give (struct, decimal, datetime, uuid).

    ./convert_cases.py > convert_cases.txt

A line:  source type | destination type | length | scale | status | value | result
Value and result are the bytes of a record, or of the text, as hexadecimal; packed decimals
(type 20) stand as text. The result is what is stored when errors are ignored.
"""
import math
import struct
import uuid
from datetime import date, datetime, timedelta
from decimal import ROUND_DOWN, Decimal, getcontext

getcontext().prec = 100

TEXT, BYTES, GUID, BOOLEAN = 1, 27, 39, 26
SINGLE, FLOAT, EXTENDED, CURRENCY, BCD, FMTBCD = range(15, 21)
DATE, TIME, DATETIME, STAMP, STAMP_OFFSET = range(21, 26)
(OK, BINARY_CUT, STRING_CUT, DATA_CUT, FRACTION_CUT, BAD_BINARY, _, _, BAD_SCALE, OVERFLOW, OUT_OF_RANGE,
 BAD_BOOLEAN, BAD_GUID, _, BAD_DATE, BAD_STAMP, BAD_INTEGER, BAD_NUMBER) = range(18)

INTEGERS = {7: "b", 8: "h", 9: "i", 10: "q", 11: "B", 12: "H", 13: "I", 14: "Q"}
FORMATS = {**INTEGERS, SINGLE: "f", FLOAT: "d", CURRENCY: "d", BCD: "q", DATE: "i", TIME: "i", DATETIME: "d",
           BOOLEAN: "h", STAMP: "hHHHHHI", STAMP_OFFSET: "hHHHHHIhh"}
MAX_WHOLE = 922337203685477


def limits(code):
    bits = 8 * struct.calcsize(INTEGERS[code])
    return (-(1 << bits - 1), (1 << bits - 1) - 1) if code < 11 else (0, (1 << bits) - 1)


def image(code, value):
    if code == FMTBCD:
        return f"{Decimal(value):f}"
    if isinstance(value, str):
        return value.encode().hex() or "-"
    if isinstance(value, bytes):
        return value.hex() or "-"
    fields = value if isinstance(value, tuple) else (value,)
    return struct.pack("<" + FORMATS[code], *fields).hex()


def case(source, value, dest, result, status=OK, length=0, scale=0):
    if dest in (TEXT, BYTES) and length == 0:
        length = 64
    print(source, dest, length, scale, status, image(source, value), image(dest, result))


def to_integer(source, value, dest, number, status=OK):
    """`number` is whole; a fault found before is kept."""
    low, high = limits(dest)
    fitting = min(max(number, low), high)
    if fitting != number and status == OK:
        status = OUT_OF_RANGE
    case(source, value, dest, fitting, status)


def integers():
    for source in INTEGERS:
        low, high = limits(source)
        for value in sorted({low, max(low, -129), max(low, -1), 0, 1, min(high, 200), high}):
            for dest in INTEGERS:
                if dest != source:
                    to_integer(source, value, dest, value)
            case(source, value, FLOAT, float(value))
            case(source, value, BOOLEAN, -1 if value else 0)
            case(source, value, TEXT, str(value))
            case(source, value, FMTBCD, value)
            whole = min(max(value, -MAX_WHOLE), MAX_WHOLE)
            case(source, value, BCD, whole * 10000, OK if whole == value else OUT_OF_RANGE)
            case(source, value, BYTES, struct.pack("<" + INTEGERS[source], value))
    for value in (MAX_WHOLE, -MAX_WHOLE):
        case(10, value, BCD, value * 10000)
        case(10, value + (1 if value > 0 else -1), BCD, value * 10000, OUT_OF_RANGE)
    case(9, -5, TEXT, "-", OVERFLOW, 1)
    case(9, 12345, FMTBCD, 999, OUT_OF_RANGE, 3)
    case(9, 12300, FMTBCD, 12300, OK, 3)
    case(9, 1, BYTES, b"\1\0", BINARY_CUT, 2)


def floats():
    for value in (0.0, 2.5, -2.5, 300.0, 300.7, -1.0, 40000.0, 2.0**31, 2.0**63, -(2.0**63), 1e19, 2.0**64, 1e30,
                  math.inf, -math.inf):
        for dest in INTEGERS:
            inside = (0 <= value < 2**64) if dest == 14 else (-(2**63) <= value < 2**63)
            if not inside:
                case(FLOAT, value, dest, 0, OUT_OF_RANGE)
            else:
                to_integer(FLOAT, value, dest, math.trunc(value), OK if value == math.trunc(value) else FRACTION_CUT)
    case(FLOAT, math.nan, 9, -(2**31), FRACTION_CUT)
    single = struct.unpack("<f", struct.pack("<f", 3.4e38))[0]
    for value, result in ((1.1, 1.1), (3.4e38, single), (-3.4e38, -single)):
        case(FLOAT, value, SINGLE, result)
    for value, result in ((3.402e38, single), (-1e300, -single), (math.inf, single)):
        case(FLOAT, value, SINGLE, result, OUT_OF_RANGE)
    for value in (0.1, 1 / 3, -0.5, 123456.5, 1e14, 1e15, 1e20, 1.5e-7, 1.7976931348623157e308, 5e-324):
        text = f"{value:.15g}".replace("e", "E").replace("E+", "E").replace("E-0", "E-")
        case(FLOAT, value, TEXT, text)
        if abs(value) < 1e60 and value > 1e-60:
            case(FLOAT, value, FMTBCD, Decimal(text))
    for text in ("0.1", "1.1", "0.3333333", "16777216"):  # no digits that the 4 bytes don't have
        case(SINGLE, float(text), TEXT, text)
    # A text is cut behind the point, and keeps its exponent.
    case(FLOAT, 3.14159, TEXT, "3.14", FRACTION_CUT, 4)
    case(FLOAT, 123456.5, TEXT, "1234", OVERFLOW, 4)
    case(FLOAT, 1.23456789012346e20, TEXT, "1.23456E20", FRACTION_CUT, 10)
    case(FLOAT, -1.5e200, TEXT, "-1E200", FRACTION_CUT, 7)
    case(FLOAT, 1.5e200, TEXT, "1.5", OVERFLOW, 3)

    for value, status in ((1.2345, OK), (1.23456, FRACTION_CUT), (-0.5, OK), (1234567890.1, OK), (0.07, OK),
                          (99999999.9999, OK), (1e-5, FRACTION_CUT)):
        case(FLOAT, value, BCD, int(Decimal(repr(value)).scaleb(4)), status)
    for sign in (1, -1):
        case(FLOAT, sign * 1e15, BCD, sign * MAX_WHOLE * 10000, OUT_OF_RANGE)
        case(FLOAT, sign * 1.25, BCD, sign * 12000, BAD_SCALE, 0, 1)
    case(CURRENCY, 1.000001, BCD, 10000)
    case(CURRENCY, 1.00002, BCD, 10000, FRACTION_CUT)
    case(FLOAT, 1.000001, BCD, 10000, FRACTION_CUT)
    case(FLOAT, 1e300, FMTBCD, 0, OUT_OF_RANGE)


def decimals():
    values = ["0", "1.5", "-1.5", "0.5", "-0.5", "200", "-200", "255.25", "12.345", "-12.345", "0.0005", "1.23456",
              str(MAX_WHOLE), "922337203685477.5807", "-922337203685477.5808", "1e15", "-1e20", "18446744073709551615",
              "1234567890123456789012345678901234567890.1234567890123456789", "1e-20"]
    for text in values:
        value = Decimal(text)
        whole = int(value)
        cut = OK if value == whole else FRACTION_CUT
        money = value.scaleb(4)
        sources = [(FMTBCD, value)]
        if money == int(money) and -(2**63) <= money < 2**63:
            sources.append((BCD, int(money)))
        for source, held in sources:
            for dest in INTEGERS:
                to_integer(source, held, dest, whole, cut)
            case(source, held, BOOLEAN, -1 if whole else 0, cut)
            case(source, held, FLOAT, float(value))
            case(source, held, FMTBCD, value)
            case(source, held, TEXT, f"{value:f}", OK, 90)
            for precision, scale in ((10, 2), (5, 2), (5, 0), (2, 1), (0, 2), (2, 3), (64, 30)):
                result = value.quantize(Decimal(1).scaleb(-scale), ROUND_DOWN) if -value.as_tuple().exponent > scale else value
                status = OK if result == value else BAD_SCALE
                digits = len(str(abs(int(result.scaleb(max(0, -result.as_tuple().exponent))))).strip("0"))
                if precision and digits > precision:
                    result = (Decimal(10) ** max(precision - scale, 0) - Decimal(1).scaleb(-scale)).copy_sign(value)
                    status = OUT_OF_RANGE
                case(source, held, FMTBCD, result, status, precision, scale)
        fitting = min(max(int(money), -(2**63)), 2**63 - 1)
        case(FMTBCD, value, BCD, fitting, OUT_OF_RANGE if fitting != int(money) else OK if money == int(money) else FRACTION_CUT)
    for value in (12345, -12345):
        case(BCD, value, BCD, int(math.copysign(12300, value)), BAD_SCALE, 10, 2)
    case(BCD, 125000, TEXT, "12", FRACTION_CUT, 2)
    case(BCD, 125000, TEXT, "1", OVERFLOW, 1)


def texts():
    for text, number in (("42", 42), (" 42 ", 42), ("+7", 7), ("-129", -129), ("0x1F", 31), ("$1f", 31), ("x1F", 31),
                         ("%101", 5), ("&17", 15), ("1e3", 1000), ("300", 300), ("-300", -300),
                         ("9223372036854775807", 2**63 - 1), ("-9223372036854775808", -(2**63))):
        for dest in INTEGERS:
            if dest == 14 and number < 0:
                case(TEXT, text, dest, 0, OUT_OF_RANGE)
            else:
                to_integer(TEXT, text, dest, number)
    case(TEXT, "$" + "F" * 16, 7, -1)
    case(TEXT, "$" + "F" * 16, 14, 2**64 - 1)
    case(TEXT, "18446744073709551615", 14, 2**64 - 1)
    case(TEXT, "1.5E19", 14, 15 * 10**18)
    for text in ("9223372036854775808", "-9223372036854775809", "1e400", "Inf"):
        case(TEXT, text, 10, 0, OUT_OF_RANGE)
    for text in ("12.7", "-12.7"):
        to_integer(TEXT, text, 9, int(float(text)), FRACTION_CUT)
    for text in ("abc", "", "1 000", "1,5", "-", "0x", "1e", "--1", "+-1", "Nan", "1" * 256):
        case(TEXT, text, 9, 0, BAD_INTEGER)
    for text in ("abc", "", "1 000", "1,5", "1e", "infinity", "0x10", "1" * 256):
        case(TEXT, text, FLOAT, 0.0, BAD_NUMBER)
        if text != "1" * 256:
            case(TEXT, text, FMTBCD, 0, BAD_NUMBER)
    for text in ("0.1", " -2.5e3 ", "1e400", "-1e400", "1e-400", "Inf", "9007199254740993", "0.500000000000000166533453694",
                 "+.5", "5."):
        case(TEXT, text, FLOAT, float(text))
    for text in ("3.5E38", "-3.5E38"):
        case(TEXT, text, SINGLE, math.copysign(3.4e38, float(text)), OUT_OF_RANGE)
    case(TEXT, "-12.345", BCD, -123450)
    case(TEXT, "-12.34567", BCD, -123456, FRACTION_CUT)
    case(TEXT, "12345678901234567890123456789012345678.5", FMTBCD, Decimal("12345678901234567890123456789012345678.5"))
    for text, value in ((" true ", -1), ("TRUE", -1), ("1", -1), ("-0.5", -1), ("0", 0), ("false", 0), ("0.0", 0)):
        case(TEXT, text, BOOLEAN, value)
    for text in ("yes", "T", ""):
        case(TEXT, text, BOOLEAN, 0, BAD_BOOLEAN)
    case(TEXT, "hello", TEXT, "hello", OK, 5)
    case(TEXT, "hello", TEXT, "hel", STRING_CUT, 3)
    case(TEXT, "abc", BYTES, b"ab", BINARY_CUT, 2)


def stamp(value):
    return value.year, value.month, value.day, value.hour, value.minute, value.second, value.microsecond


def dates():
    day = timedelta(days=1)
    none = datetime(1899, 12, 30)

    def milliseconds(value):
        time = value - datetime.combine(value.date(), datetime.min.time())
        return time // timedelta(milliseconds=1)

    for value in (datetime(1, 1, 1), datetime(1582, 10, 15), none, datetime(1899, 12, 29, 6), datetime(1970, 1, 1, 0, 0, 1),
                  datetime(2000, 2, 29), datetime(2024, 3, 1, 10), datetime(2024, 5, 6, 7, 8, 9, 123456),
                  datetime(2024, 12, 31, 23, 59, 59, 999999), datetime(9999, 12, 31, 23, 59, 59), none.replace(hour=10)):
        number, msecs = value.date().toordinal(), milliseconds(value)
        exact = value.replace(microsecond=value.microsecond // 1000 * 1000)
        both = float(number * 86400000 + msecs)
        text = str(exact)[:19] if msecs else str(value.date())
        for source, held in ((STAMP, stamp(value)), (DATETIME, both)):
            case(source, held, DATE, number, DATA_CUT if msecs else OK)
            case(source, held, TIME, msecs, OK if value.date() == none.date() else DATA_CUT)
        case(STAMP, stamp(value), DATETIME, both)
        case(DATETIME, both, STAMP, stamp(exact))
        case(DATETIME, both, TEXT, text)
        case(STAMP, stamp(value), TEXT, str(value)[:19])
        case(DATE, number, TEXT, str(value.date()))
        case(DATE, number, DATETIME, float(number * 86400000))
        case(TIME, msecs, TEXT, str(value.time())[:8])
        case(TIME, msecs, STAMP, stamp(datetime.combine(none.date(), exact.time())))
        case(TEXT, str(value), STAMP, stamp(value))
        case(TEXT, str(value), DATETIME, both)
        case(TEXT, str(value), TIME, msecs)
        case(TEXT, str(value.date()), DATE, number)
        case(TEXT, str(value), STAMP_OFFSET, (*stamp(value), 0, 0))
    for text in ("2024-02-30", "2023-02-29", "2024-13-01", "abc", "", "10:61", "2024-05-06 10:11:12.5x"):
        case(TEXT, text, DATE, 693594, BAD_DATE)
        case(TEXT, text, TIME, 0, BAD_DATE)
        case(TEXT, text, STAMP, stamp(none), BAD_DATE)
    for fields in ((2024, 2, 30, 10, 0, 0, 0), (2024, 0, 1, 0, 0, 0, 0), (2024, 1, 1, 24, 0, 0, 0), (2024, 1, 1, 0, 0, 60, 0)):
        case(STAMP, fields, DATE, 693594, BAD_STAMP)
        case(STAMP, fields, DATETIME, 693594 * 86400000.0, BAD_STAMP)
    case(DATE, 0, DATETIME, 693594 * 86400000.0, BAD_DATE)
    case(DATE, -1, TEXT, "", BAD_DATE)
    case(TIME, -1, STAMP, stamp(none), BAD_DATE)
    for value in (-1e300, 1e300, math.nan, math.inf):
        case(DATETIME, value, DATE, 693594, BAD_DATE)
    case(STAMP, (0,) * 7, TIME, 0)
    case(DATE, date(2024, 5, 6).toordinal(), TEXT, "2024", OVERFLOW, 4)


def images():
    values = {7: -2, 8: -300, 9: 2**31 - 1, 10: -(2**63), 14: 2**64 - 1, SINGLE: 1.5, FLOAT: math.pi, BCD: 125000,
              DATE: 700000, TIME: 45296789, DATETIME: 6e13, STAMP: (2024, 5, 6, 7, 8, 9, 123456),
              STAMP_OFFSET: (2024, 5, 6, 7, 8, 9, 123456, -5, 30)}
    for code, value in values.items():
        data = struct.pack("<" + FORMATS[code], *(value if isinstance(value, tuple) else (value,)))
        case(BYTES, data, code, value)
        case(code, value, BYTES, data)
    case(BYTES, b"\1\2\3", 9, 0x030201, BAD_BINARY)
    case(BYTES, b"", 8, 0, BAD_BINARY)
    case(BYTES, b"\1", BOOLEAN, -1, BAD_BINARY)
    for day in (-1, 0, 7895160):
        case(BYTES, struct.pack("<i", day), DATE, 693594, BAD_DATE)
    case(BYTES, struct.pack("<i", -1), TIME, 0, BAD_DATE)
    case(BYTES, struct.pack("<d", -5), DATETIME, 693594 * 86400000.0, BAD_DATE)
    case(BYTES, bytes(7), DATETIME, 693594 * 86400000.0, BAD_BINARY)
    case(BYTES, struct.pack("<hHHHHHI", 2023, 2, 30, 0, 0, 0, 0), STAMP, (1899, 12, 30, 0, 0, 0, 0), BAD_STAMP)
    case(BYTES, b"AB\0\0", TEXT, "AB")
    case(BOOLEAN, 1, BYTES, b"\1\0")
    case(BOOLEAN, 1, TEXT, "True")
    case(BOOLEAN, 0, TEXT, "Fals", OVERFLOW, 4)
    case(BOOLEAN, 256, BCD, 10000)


def guids():
    value = uuid.UUID("00010203-0405-0607-0809-0a0b0c0d0e0f")
    text = "{" + str(value) + "}"
    none = "{" + str(uuid.UUID(int=0)) + "}"
    case(BYTES, value.bytes, GUID, text.upper())
    case(GUID, text, BYTES, value.bytes)
    case(GUID, text, TEXT, text)
    case(TEXT, " " + str(value), GUID, text)
    for bad in (value.hex, str(value)[:-1] + "g", "", "{"):
        case(TEXT, bad, GUID, none, BAD_GUID)
    case(BYTES, value.bytes[:15], GUID, none, BAD_GUID)


for group in (integers, floats, decimals, texts, dates, images, guids):
    group()
