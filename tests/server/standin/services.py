"""Network services: the exchange after ACCEPT, and sealed packets.

Exchange packet (all integers big-endian, none of variable length):
    DEADBEEF | total length (2) | version (4) | number of services (2) | 00
    service: id (2) | number of items (2) | error (4)
    item:    length (2) | type (2) | data
Services are 4 supervisor, 1 authentication, 2 encryption, 3 integrity. With an
algorithm chosen, the integrity service also carries Diffie-Hellman parameters
and the client answers with its public value in a packet of its own.

Sealed payload: data, digest(data + key stream), zeros to a whole block, all
that in AES-CBC with a zero IV, number of zeros + 1, and a trailer that is 0
before the keys were mixed with those of the logon and 1 after.
"""

import hashlib
import os
import struct

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

from .crypto import aes_decrypt, aes_encrypt
from .marshal import ProtocolError

MAGIC = b"\xde\xad\xbe\xef"
SUPERVISOR, AUTHENTICATION, ENCRYPTION, INTEGRITY = 4, 1, 2, 3
RAW, BYTE, NUMBER, VERSION, STATUS = 1, 2, 3, 5, 6
CIPHERS = {15: 16, 16: 24, 17: 32}              # AES key bytes by identifier
DIGESTS = {5: "sha256", 6: "sha384", 4: "sha512"}

# The 1536-bit group of RFC 3526
PRIME = int("FFFFFFFFFFFFFFFFC90FDAA22168C234C4C6628B80DC1CD129024E088A67CC74020BBEA63B139B22514A08798E3404DD"
            "EF9519B3CD3A431B302B0A6DF25F14374FE1356D6D51C245E485B576625E7EC6F44C42E9A637ED6B0BFF5CB6F406B7ED"
            "EE386BFB5A899FA5AE9F24117C4B1FE649286651ECE45B3DC2007CB8A163BF0598DA48361C55D39A69163FA8FD24CF5F"
            "83655D23DCA3AD961C62F356208552BB9ED529077096966D670C354E4ABC9804F1746C08CA237327FFFFFFFFFFFFFFFF", 16)
BITS = PRIME.bit_length()


def read_services(packet):
    """Service id to its items' data."""
    magic, length, _version, count, _flags = struct.unpack_from(">4sHIHB", packet)
    if magic != MAGIC or length != len(packet):
        raise ProtocolError(f"network services packet of {len(packet)} bytes says {length}")
    services, at = {}, 13
    for _ in range(count):
        number, items, _error = struct.unpack_from(">HHI", packet, at)
        at += 8
        services[number] = []
        for _ in range(items):
            size, _kind = struct.unpack_from(">HH", packet, at)
            services[number].append(packet[at + 4:at + 4 + size])
            at += 4 + size
    return services


def write_services(version, services):
    """`services`: (id, items as (type, data), error)."""
    body = b""
    for number, items, error in services:
        items = [(VERSION, version), *items] if not error else []
        body += struct.pack(">HHI", number, len(items), error)
        body += b"".join(struct.pack(">HH", len(data), kind) + data for kind, data in items)
    return MAGIC + struct.pack(">H4sHB", len(body) + 13, version, len(services), 0) + body


def negotiate(net, encryption, integrity, version, bad_prime=b"", partial=False):
    """Answers the client's offers; gives the Sealer, or None when nothing is to be sealed.

    A `partial` answer leaves the integrity service out.
    A `bad_prime` is sent as it is, with a public value of its length.
    """
    offers = read_services(net.receive_data())
    body, secret = [], 0
    material = os.urandom(32)
    if encryption or integrity:
        secret = int.from_bytes(os.urandom(BITS // 8), "big")
        public = pow(2, secret, PRIME)
        prime = bad_prime or PRIME.to_bytes(BITS // 8, "big")
        bits = struct.pack(">H", 8 * len(prime))
        body = [(NUMBER, bits), (NUMBER, bits), (RAW, b"\x02"), (RAW, prime),
                (RAW, public.to_bytes(max(len(prime), BITS // 8), "big")[-len(prime):]), (RAW, material)]
    errors = [12650 if wanted not in offers[service][1] else 0
              for service, wanted in ((ENCRYPTION, encryption), (INTEGRITY, integrity))]
    answers = [
        (SUPERVISOR, [(STATUS, b"\0\x1f"), (RAW, MAGIC + struct.pack(">HIHH", 3, 2, SUPERVISOR, AUTHENTICATION))], 0),
        (AUTHENTICATION, [(STATUS, b"\xfb\xff")], 0),
        (ENCRYPTION, [(BYTE, bytes([encryption]))], errors[0]),
        (INTEGRITY, [(BYTE, bytes([integrity])), *body], errors[1])]
    net.send_data(write_services(version, answers[:3] if partial else answers))
    if not secret or any(errors):
        return None
    answer = read_services(net.receive_data())[INTEGRITY][0]
    if len(answer) != BITS // 8:
        raise ProtocolError(f"public value of {len(answer)} bytes")
    shared = pow(int.from_bytes(answer, "big"), secret, PRIME).to_bytes(BITS // 8, "big")
    return Sealer(shared, encryption, integrity, material)


class Sealer:
    """Seals what the server sends and opens what the client sent; `client` turns the sides round."""

    def __init__(self, secret, encryption, integrity, material, client=False):
        self.secret, self.material, self.client = secret, material, client
        self.key_size, self.digest = CIPHERS.get(encryption, 0), DIGESTS.get(integrity)
        self.trailer = 0
        self.set_keys()

    def set_keys(self):
        self.generator = self.stream(self.secret[:5] + b"\xff" + bytes(10), self.material[:16])
        self.state = bytes(32)
        self.sent = self.received = bytes(hashlib.new(self.digest).digest_size if self.digest else 0)
        self.reset()

    @staticmethod
    def stream(key, iv):
        """AES-CBC whose chain goes on from call to call."""
        return Cipher(algorithms.AES(key), modes.CBC(iv)).encryptor()

    def reset(self):
        """New key streams: after each exchange of break markers."""
        self.state = self.generator.update(self.state)
        key, iv = self.state[:16], self.state[16:]
        self.generator = self.stream(key, iv)
        streams = [self.stream(key[:5] + bytes([mark]) + key[6:], iv) for mark in (0xB4, 0x5A)]
        self.sending, self.receiving = reversed(streams) if self.client else streams

    def mix(self, key):
        """Once the user is logged on."""
        mixed = bytes(a ^ b for a, b in zip(self.secret, key))
        self.secret = mixed + self.secret[len(mixed):]
        self.trailer = 1
        self.set_keys()

    def seal(self, data):
        if self.digest:
            self.sent = self.sending.update(self.sent)
            data += hashlib.new(self.digest, data + self.sent).digest()
        if self.key_size:
            zeros = -len(data) % 16
            data = aes_encrypt(self.secret[:self.key_size], data + bytes(zeros)) + bytes([zeros + 1])
        return data + bytes([self.trailer])

    def open(self, data):
        if data[-1] != self.trailer:
            raise ProtocolError(f"sealed packet with trailer {data[-1]}")
        data = data[:-1]
        if self.key_size:
            zeros = data[-1] - 1
            data = aes_decrypt(self.secret[:self.key_size], data[:-1])
            data = data[:len(data) - zeros]
        if self.digest:
            self.received = self.receiving.update(self.received)
            size = len(self.received)
            data, digest = data[:-size], data[-size:]
            if digest != hashlib.new(self.digest, data + self.received).digest():
                raise ProtocolError("sealed packet with a wrong digest")
        return data
