#!/usr/bin/env python3
"""Writes src/crypto/ECCurves.inc from the curves that openssl knows: ec_curves.py > FILE"""
import re
import subprocess

# The SSH names of curves that have a short one; the others use their object identifier.
ROWS = """
secp160r1 1.3.132.0.8|secp160r2 1.3.132.0.30|secp160k1 1.3.132.0.9|secp192r1 1.2.840.10045.3.1.1 nistp192
secp192k1 1.3.132.0.31|secp224r1 1.3.132.0.33 nistp224|secp224k1 1.3.132.0.32|secp256r1 1.2.840.10045.3.1.7 nistp256
secp256k1 1.3.132.0.10|secp384r1 1.3.132.0.34 nistp384|secp521r1 1.3.132.0.35 nistp521|sect163r1 1.3.132.0.2
sect163r2 1.3.132.0.15|sect163k1 1.3.132.0.1 nistk163|sect193r1 1.3.132.0.24|sect193r2 1.3.132.0.25
sect233r1 1.3.132.0.27 nistb233|sect233k1 1.3.132.0.26 nistk233|sect239k1 1.3.132.0.3|sect283r1 1.3.132.0.17
sect283k1 1.3.132.0.16 nistk283|sect409r1 1.3.132.0.37 nistb409|sect409k1 1.3.132.0.36 nistk409
sect571r1 1.3.132.0.39|sect571k1 1.3.132.0.38 nistt571
"""
OPENSSL_NAMES = {"secp192r1": "prime192v1", "secp256r1": "prime256v1"}

for row in re.split(r"[|\n]", ROWS.strip()):
    name, oid, *ssh = row.split()
    text = subprocess.run(["openssl", "ecparam", "-name", OPENSSL_NAMES.get(name, name), "-param_enc", "explicit",
                           "-text", "-noout"], capture_output=True, text=True, check=True).stdout
    fields = {}
    for label, value in re.findall(r"^([A-Z]\w+|[AB])\b[^:\n]*:((?: .*)?(?:\n    .*)*)", text, re.MULTILINE):
        digits = re.sub(r"\(.*?\)|0x|[\s:]", "", value).upper()
        fields[label] = digits if label == "Generator" else digits.lstrip("0") or "0"
    field = fields.get("Prime") or fields["Polynomial"]
    size = (len(fields["Generator"]) // 2 - 1) // 2
    print(f'    {{{name}, {size}, "{oid}", "{ssh[0] if ssh else oid}",')
    values = [field, fields["A"], fields["B"], fields["Order"], fields["Generator"]]
    print(",\n".join(f'     "{value}"' for value in values) + "},")
