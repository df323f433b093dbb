"""Format models: dates and numbers to text and back."""

import datetime
import re
from decimal import Decimal, InvalidOperation, ROUND_HALF_UP

from .errors import OraError

MONTHS = ["January", "February", "March", "April", "May", "June", "July", "August", "September", "October",
          "November", "December"]
DAYS = ["Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"]

ELEMENT = re.compile(r"""FM|FX|YYYY|RRRR|SYYYY|YEAR|YYY|YY|RR|Y|MONTH|MON|MM|MI|DDD|DAY|DD|DY|D|HH24|HH12|HH|SSSSS|SS|
                         X?FF\d?|AM|PM|A\.M\.|P\.M\.|TZH|TZM|TZR|TZD|IYYY|IW|WW|W|Q|CC|J|"[^"]*"|.""",
                     re.VERBOSE | re.IGNORECASE | re.DOTALL)


def zone_text(moment, part="TZR"):
    offset = moment.utcoffset() or datetime.timedelta()
    minutes = int(offset.total_seconds()) // 60
    sign, minutes = "-" if minutes < 0 else "+", abs(minutes)
    return {"TZH": f"{sign}{minutes // 60:02}", "TZM": f"{minutes % 60:02}"}.get(
        part, f"{sign}{minutes // 60:02}:{minutes % 60:02}")


def date_to_text(moment, model):
    result, fill = [], True
    for element in ELEMENT.findall(model):
        name = element.upper()
        if name == "FM":
            fill = not fill
            continue
        if name in ("FX", "X"):
            continue
        if name[0] == '"':
            result.append(element[1:-1])
            continue
        if name in ("MONTH", "MON", "DAY", "DY"):
            word = MONTHS[moment.month - 1] if name[0] == "M" else DAYS[moment.weekday()]
            word = word[:3] if name in ("MON", "DY") else word.ljust(9) if fill else word
            result.append(word if element[:2].istitle() else word.upper() if element.isupper() else word.lower())
            continue
        if name.lstrip("X")[:2] == "FF":
            places = int(name[-1]) if name[-1].isdigit() else 6
            result.append(("." if name[0] == "X" else "") + f"{moment.microsecond:06}000"[:places])
            continue
        if name in ("AM", "PM", "A.M.", "P.M."):
            half = "PM" if moment.hour >= 12 else "AM"
            result.append(half if len(name) == 2 else f"{half[0]}.{half[1]}.")
            continue
        if name in ("TZH", "TZM", "TZR", "TZD"):
            result.append(zone_text(moment, name))
            continue
        numbers = {
            "YYYY": (moment.year, 4), "SYYYY": (moment.year, 5), "RRRR": (moment.year, 4),
            "YYY": (moment.year % 1000, 3),
            "YY": (moment.year % 100, 2), "RR": (moment.year % 100, 2), "Y": (moment.year % 10, 1),
            "MM": (moment.month, 2), "DD": (moment.day, 2), "DDD": (moment.timetuple().tm_yday, 3),
            "D": (moment.isoweekday() % 7 + 1, 1), "HH24": (moment.hour, 2), "HH": ((moment.hour + 11) % 12 + 1, 2),
            "HH12": ((moment.hour + 11) % 12 + 1, 2), "MI": (moment.minute, 2), "SS": (moment.second, 2),
            "SSSSS": (moment.hour * 3600 + moment.minute * 60 + moment.second, 5), "Q": ((moment.month + 2) // 3, 1),
            "WW": ((moment.timetuple().tm_yday + 6) // 7, 2), "W": ((moment.day + 6) // 7, 1),
            "IW": (moment.isocalendar()[1], 2), "IYYY": (moment.isocalendar()[0], 4),
            "CC": ((moment.year + 99) // 100, 2), "J": (moment.toordinal() + 1721425, 7),
        }
        if name in numbers:
            number, width = numbers[name]
            result.append(f"{number:0{width}}" if fill else str(number))
        elif element.isalnum():
            raise OraError(1821)
        else:
            result.append(element)
    return "".join(result)


def text_to_date(text, model):
    """The datetime that `text` names; with an offset when the model has one."""
    today = datetime.date.today()
    found = {"year": today.year, "month": today.month, "day": 1, "hour": 0, "minute": 0, "second": 0, "microsecond": 0}
    text = text.strip()
    at, afternoon, offset, hours = 0, None, None, None

    def digits(width, code):
        nonlocal at
        match = re.compile(rf"\d{{1,{width}}}").match(text, at)
        if not match:
            raise OraError(code if at < len(text) else 1840)
        at = match.end()
        return int(match[0])

    for element in ELEMENT.findall(model):
        name = element.upper()
        if name in ("FM", "FX"):
            continue
        if at >= len(text):
            if name.isalnum() and name not in ("HH24", "HH", "HH12", "MI", "SS", "AM", "PM", "X", "TZH", "TZM", "TZR") \
                    and name.lstrip("X")[:2] != "FF":
                raise OraError(1840)
            continue
        if name in ("YYYY", "RRRR", "SYYYY"):
            found["year"] = digits(4, 1841)
        elif name in ("YY", "RR"):
            year, width = digits(4, 1841), at
            century = today.year // 100 * 100
            if year < 100:
                near = (year >= 50) - (today.year % 100 >= 50) if name == "RR" else 0
                year += century - 100 * near
            found["year"] = year
        elif name == "MM":
            found["month"] = digits(2, 1843)
        elif name in ("MON", "MONTH"):
            match = re.compile(r"[A-Za-z]+").match(text, at)
            start = match[0].upper()[:3] if match else ""
            numbers = [n for n, month in enumerate(MONTHS, 1) if month[:3].upper() == start]
            if not numbers:
                raise OraError(1843)
            found["month"], at = numbers[0], match.end()
        elif name == "DD":
            found["day"] = digits(2, 1847)
        elif name == "HH24":
            found["hour"] = digits(2, 1850)
        elif name in ("HH", "HH12"):
            hours = digits(2, 1849)
        elif name == "MI":
            found["minute"] = digits(2, 1851)
        elif name == "SS":
            found["second"] = digits(2, 1852)
        elif name.lstrip("X")[:2] == "FF":
            if name[0] == "X" and text[at] in ".,":
                at += 1
            start = at
            fraction = digits(9, 1880)
            found["microsecond"] = int(fraction * 10 ** (6 - (at - start))) if at - start < 7 else \
                fraction // 10 ** (at - start - 6)
        elif name in ("AM", "PM", "A.M.", "P.M."):
            afternoon = text[at:at + 1].upper() == "P"
            at += len(name)
        elif name in ("TZH", "TZR"):
            pattern = r"([+-]?)(\d{1,2})(?::(\d\d))?" if name == "TZR" else r"([+-]?)(\d{1,2})"
            match = re.compile(pattern).match(text, at)
            if not match:
                raise OraError(1882)
            sign = -1 if match[1] == "-" else 1
            offset = sign * (int(match[2]) * 60 + int((match[3] if name == "TZR" else 0) or 0))
            at = match.end()
        elif name == "TZM":
            minutes = digits(2, 1857)
            offset = (offset or 0) + (-minutes if (offset or 0) < 0 else minutes)
        elif name[0] == '"':
            at += len(element) - 2
        elif element.isalnum() and name != "X":
            raise OraError(1821)
        else:
            at += text[at:at + 1] == element[:1] or not text[at].isalnum()
    if text[at:].strip():
        raise OraError(1830)
    if hours is not None:
        found["hour"] = hours % 12 + (12 if afternoon else 0)
    zone = datetime.timezone(datetime.timedelta(minutes=offset)) if offset is not None else None
    if not 1 <= found["month"] <= 12:
        raise OraError(1843)
    for part, limit, code in ("hour", 23, 1850), ("minute", 59, 1851), ("second", 59, 1852):
        if found[part] > limit:
            raise OraError(code)
    try:
        return datetime.datetime(**found, tzinfo=zone)
    except ValueError:
        raise OraError(1847 if not 1 <= found["day"] <= 31 else 1839) from None


def number_to_text(value):
    """A number as text without a model: at most 40 digits."""
    text = f"{value.normalize():f}"
    if len(text) > 40:
        mantissa, exponent = f"{value:.33E}".split("E")
        return f"{mantissa.rstrip('0').rstrip('.')}E{int(exponent):+03}"
    return text[1:] if text.startswith("0.") else "-" + text[2:] if text.startswith("-0.") else text


def number_to_model(value, model):
    """TO_CHAR of a number with a model of 9, 0, D, G, ",", ".", FM, S, MI and $."""
    name = model.upper()
    fill = not name.startswith("FM")
    body = name.removeprefix("FM").removeprefix("S").removeprefix("$").removesuffix("MI").removesuffix("S")
    if not re.fullmatch(r"[09,G]*([.D][09]*)?", body):
        raise OraError(1481)
    whole, _, part = body.replace("D", ".").partition(".")
    rounded = abs(value).quantize(Decimal(1).scaleb(-len(part)), ROUND_HALF_UP)
    digits, _, fraction = f"{rounded:f}".partition(".")
    digits = "" if digits == "0" else digits
    places = whole.replace(",", "").replace("G", "")
    if len(digits) > len(places):
        return "#" * (len(body) + 1)
    least = len(places) - places.index("0") if "0" in places else 0
    digits = digits.zfill(least) if least else digits or ("0" if not part else "")
    text = ""
    for symbol in reversed(whole):
        if symbol in ",G":
            text = ("," if digits else "") + text
        elif digits:
            digits, text = digits[:-1], digits[-1] + text
    if part:
        kept = 0 if fill else part.rfind("0") + 1
        text += "." + (fraction if fill else fraction[:kept] + fraction[kept:].rstrip("0"))
    sign = "-" if value < 0 and rounded else "+" if "S" in name else ""
    text = sign + ("$" if "$" in name else "") + text
    return text.rjust(len(body) + 1 + ("$" in name)) if fill else text


def text_to_number(text, model=None):
    text = text.strip()
    if model:
        text = text.replace(",", "").replace("$", "")
    try:
        if not re.fullmatch(r"[+-]?(\d+\.?\d*|\.\d+)([eE][+-]?\d+)?", text):
            raise InvalidOperation
        return Decimal(text)
    except InvalidOperation:
        raise OraError(1722) from None
