"""Answers for comparison: one question a line on stdin, one answer a line on stdout.

Bytes are hexadecimal, "-" for none; numbers are hexadecimal with a sign.
"""
import hashlib
import hmac
import math
import sys

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

try:
    from cryptography.hazmat.decrepit.ciphers import algorithms as old_algorithms
except ImportError:  # before release 43
    old_algorithms = algorithms


def cipher(name, mode, key, iv, data):
    algorithm = getattr(old_algorithms if hasattr(old_algorithms, name) else algorithms, name)(key)
    mode = {"ECB": lambda: modes.ECB(), "CBC": lambda: modes.CBC(iv), "CTR": lambda: modes.CTR(iv),
            "-": lambda: None}[mode]()
    encryptor = Cipher(algorithm, mode).encryptor()
    return encryptor.update(data) + encryptor.finalize()


def aead(name, key, nonce, aad, data):
    from cryptography.hazmat.primitives.ciphers import aead as ciphers
    return getattr(ciphers, name)(key).encrypt(nonce, data, aad)


def curve(name):
    from cryptography.hazmat.primitives.asymmetric import ec
    return getattr(ec, name.upper())(), ec


def ecdsa_verify(name, point, digest, signature):
    """Whether a signature of ours is good."""
    from cryptography.exceptions import InvalidSignature
    from cryptography.hazmat.primitives import hashes
    from cryptography.hazmat.primitives.asymmetric import utils
    group, ec = curve(name)
    key = ec.EllipticCurvePublicKey.from_encoded_point(group, point)
    try:
        key.verify(signature, digest, ec.ECDSA(utils.Prehashed(hashes.SHA512())))
        return b"\1"
    except InvalidSignature:
        return b"\0"


def ecdsa_sign(name, secret, digest):
    """A public point and its signature of the digest."""
    from cryptography.hazmat.primitives import hashes, serialization
    from cryptography.hazmat.primitives.asymmetric import utils
    group, ec = curve(name)
    key = ec.derive_private_key(int.from_bytes(secret, "big"), group)
    point = key.public_key().public_bytes(serialization.Encoding.X962, serialization.PublicFormat.UncompressedPoint)
    return point + key.sign(digest, ec.ECDSA(utils.Prehashed(hashes.SHA512())))


def ecdh(name, secret, point):
    group, ec = curve(name)
    peer = ec.EllipticCurvePublicKey.from_encoded_point(group, point)
    return ec.derive_private_key(int.from_bytes(secret, "big"), group).exchange(ec.ECDH(), peer)


def x25519(secret, point):
    from cryptography.hazmat.primitives.asymmetric import x25519 as keys
    return keys.X25519PrivateKey.from_private_bytes(secret).exchange(keys.X25519PublicKey.from_public_bytes(point))


def ed25519(seed, message):
    from cryptography.hazmat.primitives.asymmetric import ed25519 as keys
    return keys.Ed25519PrivateKey.from_private_bytes(seed).sign(message)


def inverse(a, m):
    try:
        return pow(a, -1, m)
    except ValueError:
        return 0


def truncated(a, b):
    quotient = abs(a) // abs(b)
    return quotient if (a < 0) == (b < 0) else -quotient


NUMBERS = {
    "add": lambda a, b, m: a + b,
    "sub": lambda a, b, m: a - b,
    "mul": lambda a, b, m: a * b,
    "div": lambda a, b, m: truncated(a, b),
    "mod": lambda a, b, m: a % abs(b),
    "gcd": lambda a, b, m: math.gcd(a, b),
    "pow": lambda a, b, m: pow(abs(a), abs(b), abs(m)),
    "inverse": lambda a, b, m: inverse(abs(a), abs(b)),
}
BYTES = {
    "hash": lambda name, data: hashlib.new(name, data).digest(),
    "blake2b": lambda size, key, data: hashlib.blake2b(data, digest_size=int(size), key=key).digest(),
    "hmac": lambda name, key, data: hmac.new(key, data, name).digest(),
    "pbkdf2": lambda name, password, salt, count, size:
        hashlib.pbkdf2_hmac(name, password, salt, int(count), int(size)),
    "cipher": cipher,
    "aead": aead,
    "ecdsa_verify": ecdsa_verify,
    "ecdsa_sign": ecdsa_sign,
    "ecdh": ecdh,
    "x25519": x25519,
    "ed25519": ed25519,
}


def parse(text):
    """Names and decimal numbers are marked with a colon in front."""
    return text[1:] if text.startswith(":") else b"" if text == "-" else bytes.fromhex(text)


for line in sys.stdin:
    operation, *arguments = line.split()
    if operation in NUMBERS:
        print(format(NUMBERS[operation](*(int(a, 16) for a in arguments)), "X"))
    else:
        print(BYTES[operation](*map(parse, arguments)).hex() or "-")
