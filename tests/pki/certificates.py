"""Makes certificates: one a line on stdin, `name issuer option...`, as name.pem with name.key.

The issuer "-" is the certificate itself. Options:
  cn=TEXT  dns=NAME  ip=ADDRESS  ca[=PATH LENGTH]  usage=BIT,...  purpose=OID  days=FROM..TO (from today)
  hash=md5|sha1 (of an issuer with an RSA key)  pss  key=rsa|ec|ed|ed25519|NAME (that certificate's key)  bits=NUMBER
  permit=NAME  exclude=NAME (a host, a network, @ and the end of mail addresses)  unknown (a critical extension that nobody knows)  crl=URL  serial=NUMBER

A line `list NAME issuer option...` makes a revocation list as NAME.crl:
  revoked=CERTIFICATE  good=CERTIFICATE (revoked, then taken off the list)  days=FROM..TO  key=CERTIFICATE
  cas (only those)  delta
"""
import datetime
import ipaddress
import subprocess
import sys

from cryptography import x509
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import ec, ed25519, padding, rsa

now = datetime.datetime.now(datetime.timezone.utc)
made = {}


def new_key(kind, bits):
    if kind == "rsa" and bits < 1024:  # the package makes no such keys any more
        program = subprocess.run(["openssl", "genrsa", str(bits)], check=True, capture_output=True)
        return serialization.load_pem_private_key(program.stdout, None)
    if kind == "rsa":
        return rsa.generate_private_key(65537, bits)
    return ed25519.Ed25519PrivateKey.generate() if kind == "ed" else ec.generate_private_key(ec.SECP256R1())


def general_name(text):
    if text.startswith("@"):
        return x509.RFC822Name(text[1:])
    try:
        return x509.IPAddress(ipaddress.ip_network(text) if "/" in text else ipaddress.ip_address(text))
    except ValueError:
        return x509.DNSName(text)


def read_options(words):
    options = {}
    for word in words:
        key, _, value = word.partition("=")
        options.setdefault(key, []).append(value)
    return options


def make_list(name, issuer, *words):
    options = read_options(words)
    begin, end = (int(n) for n in options.get("days", ["-1..30"])[0].split(".."))
    builder = (x509.CertificateRevocationListBuilder().issuer_name(made[issuer][0].subject)
               .last_update(now + datetime.timedelta(begin)).next_update(now + datetime.timedelta(end)))
    for kind in "revoked", "good":
        for certificate in options.get(kind, []):
            entry = (x509.RevokedCertificateBuilder().serial_number(made[certificate][0].serial_number)
                     .revocation_date(now))
            if kind == "good":
                entry = entry.add_extension(x509.CRLReason(x509.ReasonFlags.remove_from_crl), False)
            builder = builder.add_revoked_certificate(entry.build())
    if "cas" in options:
        builder = builder.add_extension(
            x509.IssuingDistributionPoint(None, None, False, True, None, False, False), True)
    if "delta" in options:
        builder = builder.add_extension(x509.DeltaCRLIndicator(1), True)
    key = made[options.get("key", [issuer])[0]][1]
    with open(name + ".crl", "wb") as file:
        file.write(builder.sign(key, hashes.SHA256()).public_bytes(serialization.Encoding.DER))


def sign_anew(certificate, key, hash):
    """The same certificate with an older signature; all of RSA's have the same length."""
    rsa_with = bytes.fromhex("2a864886f70d0101")
    text, whole = (part.replace(rsa_with + b"\x0b", rsa_with + {"md5": b"\4", "sha1": b"\5"}[hash]) for part in (
        certificate.tbs_certificate_bytes, certificate.public_bytes(serialization.Encoding.DER)))
    signature = key.sign(text, padding.PKCS1v15(), getattr(hashes, hash.upper())())
    return x509.load_der_x509_certificate(whole[:-len(signature)] + signature)


for line in sys.stdin:
    name, issuer, *words = line.split()
    if name == "list":
        make_list(issuer, *words)
        continue
    options = read_options(words)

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
        algorithm = hashes.SHA256()
    certificate = builder.sign(issuer_key, algorithm)
    if "hash" in options:  # an old one, which the package refuses to sign with
        certificate = sign_anew(certificate, issuer_key, get("hash"))
    made[name] = certificate, key
    with open(name + ".pem", "wb") as file:
        file.write(certificate.public_bytes(serialization.Encoding.PEM))
    with open(name + ".key", "wb") as file:
        file.write(key.private_bytes(serialization.Encoding.PEM, serialization.PrivateFormat.PKCS8,
                                     serialization.NoEncryption()))
