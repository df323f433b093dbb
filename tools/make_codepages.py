#!/usr/bin/env python3
"""Writes src/base/CodePages.inc: the characters of the single-byte code pages.

The system's iconv is asked for each byte. A page whose first half is ASCII is
written as its second half only.
"""
import ctypes
import pathlib
import unicodedata

NAMES = {20866: "KOI8-R", 21866: "KOI8-U", 38598: "ISO-8859-8", 20106: "DIN_66003", 20107: "SEN_850200_B",
         20108: "NS_4551-1", 10000: "MACINTOSH"}
PAGES = [37, 437, 500, 737, 775, *range(850, 853), 855, 856, 857, 858, *range(860, 867), 869, 870, 874, 1026, 1047,
         *range(1140, 1150), *range(1250, 1259), 10000, 20106, 20107, 20108, 20273, 20277, 20278, 20280, 20284, 20285,
         20290, 20297, 20420, 20423, 20424, 20866, 20871, 21866, *range(28591, 28600), 28603, 28605, 38598]

libc = ctypes.CDLL(None)
libc.iconv_open.restype = ctypes.c_void_p
libc.iconv.restype = ctypes.c_size_t


def name(page):
    if page in NAMES:
        return NAMES[page]
    if 28590 < page < 28610:
        return f"ISO-8859-{page - 28590}"
    if 20200 < page < 21000:
        return f"IBM{page - 20000}"
    return f"IBM{page:03}" if page < 850 and page != 737 else f"CP{page}"


def characters(page):
    text = ""
    for byte in range(256):
        converter = libc.iconv_open(b"UTF-16LE", name(page).encode())
        if converter == ctypes.c_void_p(-1).value:
            return None
        source, target = ctypes.create_string_buffer(bytes([byte]), 1), ctypes.create_string_buffer(8)
        source_at, target_at = ctypes.c_void_p(ctypes.addressof(source)), ctypes.c_void_p(ctypes.addressof(target))
        source_left, target_left = ctypes.c_size_t(1), ctypes.c_size_t(8)
        handle = ctypes.c_void_p(converter)
        for start in (ctypes.byref(source_at), None):  # the second call writes what is held back
            libc.iconv(handle, start, ctypes.byref(source_left), ctypes.byref(target_at), ctypes.byref(target_left))
        libc.iconv_close(handle)
        found = target.raw[:8 - target_left.value].decode("utf-16-le")
        text += found if len(found) == 1 else "\N{REPLACEMENT CHARACTER}"
    return text


def literal(text):
    out = ""
    for c in text:
        if ord(c) < 32 or 127 <= ord(c) < 160:
            out += f"\\{ord(c):03o}"
        elif c in '"\\':
            out += "\\" + c
        elif ord(c) == 160 or c == "\N{REPLACEMENT CHARACTER}" or unicodedata.bidirectional(c) in ("R", "AL", "NSM") \
                or unicodedata.category(c)[0] in "CMZ" and c != " ":
            out += f"\\u{ord(c):04X}"
        else:
            out += c
    return f'u"{out}"'


lines = ["// Made by tools/make_codepages.py: do not edit.", "// \\uFFFD stands for a byte without a character, as do missing ones."]
for page in PAGES:
    text = characters(page)
    if text is None:
        print(f"no {name(page)} here: left out")
        continue
    if text[:128] == "".join(map(chr, range(128))):
        text = text[128:]
    text = text.rstrip("\N{REPLACEMENT CHARACTER}")
    lines.append(f"{{{page}, " + "\n    ".join(literal(text[i:i + 64]) for i in range(0, len(text), 64)) + "},")
path = pathlib.Path(__file__).parent.parent / "src/base/CodePages.inc"
path.write_text("\n".join(lines) + "\n", encoding="utf-8")
