"""The ciphers that logon and network encryption need."""

import hashlib

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

try:
    from cryptography.hazmat.decrepit.ciphers.algorithms import TripleDES
except ImportError:  # before release 43
    TripleDES = algorithms.TripleDES

ZERO_IV = bytes(16)


def aes_encrypt(key, data, iv=ZERO_IV):
    """AES-CBC of whole blocks."""
    cipher = Cipher(algorithms.AES(key), modes.CBC(iv)).encryptor()
    return cipher.update(data) + cipher.finalize()


def aes_decrypt(key, data, iv=ZERO_IV):
    cipher = Cipher(algorithms.AES(key), modes.CBC(iv)).decryptor()
    return cipher.update(data) + cipher.finalize()


def pad(data):
    """PKCS#7 padding to whole AES blocks."""
    count = 16 - len(data) % 16
    return data + bytes([count]) * count


def unpad(data):
    """Removes PKCS#7 padding; None when there is none."""
    count = data[-1] if data else 0
    return data[:-count] if 1 <= count <= 16 and data.endswith(bytes([count]) * count) else None


def des_encrypt(key, data):
    """DES-CBC with a zero IV (as triple DES with three equal keys)."""
    cipher = Cipher(TripleDES(key * 3), modes.CBC(bytes(8))).encryptor()
    return cipher.update(data) + cipher.finalize()


def pbkdf2(password, salt, rounds, length):
    return hashlib.pbkdf2_hmac("sha512", password, salt, rounds, length)
