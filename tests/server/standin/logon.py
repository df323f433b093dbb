"""Password verifiers and session keys, seen from the server.

Phase one hands the client a random session key under a key made from the
password; the client answers with its own session key and with its password
under a key that both session keys give. The three verifier types differ in how
the password becomes a key and in key lengths.
"""

import hashlib
import os

from . import crypto
from .crypto import aes_decrypt, aes_encrypt, pad, pbkdf2, unpad

ROUNDS, KEY_ROUNDS = 4096, 3


def des_hash(user, password):
    """The oldest verifier: 8 bytes from user name and password."""
    text = (user + password).upper().encode("utf-16-be")
    text += bytes(-len(text) % 8)
    first = crypto.des_encrypt(bytes.fromhex("0123456789ABCDEF"), text)[-8:]
    return crypto.des_encrypt(first, text)[-8:]


class Logon:
    """One logon dialogue. `padded` as capability byte 4 of the server says."""

    def __init__(self, user, password, verifier, padded):
        self.password = password.encode()
        self.verifier = verifier
        self.padded = padded and verifier == 6949
        self.combined_key = b""
        self.salt = b"" if verifier == 2361 else os.urandom(16 if verifier == 18453 else 10)
        self.key_salt = os.urandom(16) if verifier == 18453 else b""
        self.speedy_key = b""
        if verifier == 2361:
            self.password_key = des_hash(user, password) + bytes(8)
        elif verifier == 6949:
            self.password_key = hashlib.sha1(self.password + self.salt).digest() + bytes(4)
        else:
            self.speedy_key = pbkdf2(self.password, self.salt + b"AUTH_PBKDF2_SPEEDY_KEY", ROUNDS, 64)
            self.password_key = hashlib.sha512(self.speedy_key + self.salt).digest()[:32]
        size = {2361: 32, 6949: 40 if self.padded else 48, 18453: 32}[verifier]
        self.server_key = os.urandom(size)

    def challenge(self, rounds=""):
        """The pairs that answer phase one: name, value, flags."""
        key = pad(self.server_key) if self.padded else self.server_key
        pairs = [("AUTH_SESSKEY", aes_encrypt(self.password_key, key).hex().upper(), 0),
                 ("AUTH_VFR_DATA", self.salt.hex().upper(), self.verifier)]
        if self.verifier == 18453:
            pairs += [("AUTH_PBKDF2_CSK_SALT", self.key_salt.hex().upper(), 0),
                      ("AUTH_PBKDF2_VGEN_COUNT", rounds or str(ROUNDS), 0),
                      ("AUTH_PBKDF2_SDER_COUNT", str(KEY_ROUNDS), 0)]
        return pairs

    def check(self, pairs):
        """Whether phase two proves the password. Leaves the combined key."""
        try:
            client_key = aes_decrypt(self.password_key, bytes.fromhex(pairs["AUTH_SESSKEY"]))
            if self.padded:
                client_key = unpad(client_key)
            self.combined_key = self.combine(client_key)
            if self.open(pairs["AUTH_PASSWORD"]) != self.password:
                return False
            if self.verifier != 18453:
                return True
            speedy = aes_decrypt(self.combined_key, bytes.fromhex(pairs["AUTH_PBKDF2_SPEEDY_KEY"]))
            return speedy[16:] == self.speedy_key
        except (KeyError, TypeError, ValueError):
            return False

    def open(self, value):
        """A password as sent: 16 random bytes before it, padding behind."""
        return (unpad(aes_decrypt(self.combined_key, bytes.fromhex(value))) or b"")[16:]

    def combine(self, client_key):
        server_key = self.server_key
        length = {2361: 16, 6949: 24, 18453: 32}[self.verifier]
        if self.key_salt:
            both = (client_key[:length] + server_key[:length]).hex().upper().encode()
            return pbkdf2(both, self.key_salt, KEY_ROUNDS, length)
        mixed = bytes(a ^ b for a, b in zip(server_key[16:16 + length], client_key[16:16 + length], strict=True))
        if len(mixed) != length:
            raise ValueError("session key of the wrong length")
        return (hashlib.md5(mixed[:16]).digest() + hashlib.md5(mixed[16:]).digest())[:length]
