"""Makes certificates: one a line on stdin, `name issuer option...`, as name.pem with name.key.

The issuer "-" is the certificate itself. Options:
  cn=TEXT  dns=NAME  ip=ADDRESS  ca[=PATH LENGTH]  usage=BIT,...  purpose=OID  days=FROM..TO (from today)
  hash=NAME  pss  key=rsa|ec|ed|ed25519|NAME (that certificate's key)  bits=NUMBER
  permit=NAME  exclude=NAME  unknown (a critical extension that nobody knows)  crl=URL  serial=NUMBER
"""
import datetime
import ipaddress
import sys

from cryptography import x509
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import ec, ed25519, padding, rsa

now = datetime.datetime.utcnow()
made = {}


def new_key(kind, bits):
    if kind == "rsa":
        return rsa.generate_private_key(65537, bits)
    return ed25519.Ed25519PrivateKey.generate() if kind == "ed" else ec.generate_private_key(ec.SECP256R1())


def general_name(text):
    try:
        return x509.IPAddress(ipaddress.ip_network(text) if "/" in text else ipaddress.ip_address(text))
    except ValueError:
        return x509.DNSName(text)


for line in sys.stdin:
    name, issuer, *words = line.split()
    options = {}
    for word in words:
        key, _, value = word.partition("=")
        options.setdefault(key, []).append(value)

    def get(key, default=None):
        return options.get(key, [default])[0]

    kind = get("key", "ec")
    key = made[kind][1] if kind in made else new_key(kind, int(get("bits", "2048")))
    subject = x509.Name([x509.NameAttribute(x509.NameOID.COMMON_NAME, get("cn", name))])
    issuer_name, issuer_key = (subject, key) if issuer == "-" else (made[issuer][0].subject, made[issuer][1])
    begin, end = (int(n) for n in get("days", "-1..30").split(".."))
    builder = (x509.CertificateBuilder().subject_name(subject).issuer_name(issuer_name).public_key(key.public_key())
               .serial_number(int(get("serial", "0")) or x509.random_serial_number())
               .not_valid_before(now + datetime.timedelta(begin)).not_valid_after(now + datetime.timedelta(end)))
    if "ca" in options:
        length = get("ca")
        builder = builder.add_extension(x509.BasicConstraints(True, int(length) if length else None), True)
    names = [x509.DNSName(text) for text in options.get("dns", [])]
    names += [general_name(text) for text in options.get("ip", [])]
    if names:
        builder = builder.add_extension(x509.SubjectAlternativeName(names), False)
    if "usage" in options:
        bits = ["digital_signature", "content_commitment", "key_encipherment", "data_encipherment", "key_agreement",
                "key_cert_sign", "crl_sign", "encipher_only", "decipher_only"]
        builder = builder.add_extension(x509.KeyUsage(**{bit: bit in get("usage").split(",") for bit in bits}), True)
    if "purpose" in options:
        builder = builder.add_extension(
            x509.ExtendedKeyUsage([x509.ObjectIdentifier(oid) for oid in options["purpose"]]), False)
    if "permit" in options or "exclude" in options:
        lists = [[general_name(text) for text in options[key]] if key in options else None for key in ("permit", "exclude")]
        builder = builder.add_extension(x509.NameConstraints(*lists), True)
    if "unknown" in options:
        builder = builder.add_extension(x509.UnrecognizedExtension(x509.ObjectIdentifier("1.2.3.4"), b"\5\0"), True)
    if "crl" in options:
        points = [x509.DistributionPoint([x509.UniformResourceIdentifier(url)], None, None, None)
                  for url in options["crl"]]
        builder = builder.add_extension(x509.CRLDistributionPoints(points), False)
    algorithm = None
    if not isinstance(issuer_key, ed25519.Ed25519PrivateKey):
        algorithm = getattr(hashes, get("hash", "sha256").upper())()
    certificate = builder.sign(issuer_key, algorithm)
    made[name] = certificate, key
    with open(name + ".pem", "wb") as file:
        file.write(certificate.public_bytes(serialization.Encoding.PEM))
    with open(name + ".key", "wb") as file:
        file.write(key.private_bytes(serialization.Encoding.PEM, serialization.PrivateFormat.PKCS8,
                                     serialization.NoEncryption()))
