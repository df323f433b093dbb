"""Misbehaviour on demand: what happens to packets on their way to the client.

A fault strikes packet number `at` of a connection, counted from 0, and with it
the connection is past saving:
    drop      the connection ends instead
    truncate  it ends in the middle of the packet
    hang      the rest of the packet never comes
    garbage   random bytes come instead
    damage    some bytes of it are changed, and of all that follow
    endless   packets follow without end, as one byte string that never closes
    type      the packet has a type that does not exist
    length    the packet announces 40000 bytes
"""

import random
import time

KINDS = ("drop", "truncate", "hang", "garbage", "damage", "endless", "type", "length")


class Struck(ConnectionError):
    """The fault ended the connection."""


class Faults:
    def __init__(self, options):
        self.cut = options.cut          # largest payload of a DATA packet; 0 fills packets
        self.delay = options.delay      # seconds before each send
        self.kind, self.left = options.fault, options.at
        self.random = random.Random(options.seed)
        self.refusals = []              # errors that answer the calls to come

    def strike(self, kind, after):
        """Arranges a fault for the packet after the next `after` ones."""
        self.kind, self.left = kind, after

    @property
    def idle(self):
        return not self.kind and not self.delay

    def send(self, sock, packet):
        if self.delay:
            time.sleep(self.delay)
        if self.kind and self.left <= 0:
            packet = getattr(self, self.kind)(sock, bytearray(packet))
        self.left -= 1
        sock.sendall(packet)

    def drop(self, sock, packet):
        raise Struck("dropped")

    def truncate(self, sock, packet):
        sock.sendall(packet[:len(packet) // 2])
        raise Struck("truncated")

    def hang(self, sock, packet):
        sock.sendall(packet[:len(packet) // 2])
        while sock.recv(65536):
            pass
        raise Struck("hung")

    def garbage(self, sock, packet):
        sock.sendall(self.random.randbytes(4096))
        raise Struck("garbage")

    def damage(self, sock, packet):
        for _ in range(self.random.randint(1, 4)):
            if len(packet) > 10:
                packet[self.random.randrange(10, len(packet))] = self.random.randrange(256)
        return packet

    def endless(self, sock, _packet):
        """A reply with one value of 2 GB in chunks that never end."""
        start, chunks = b"\x08\x01\x01\x04\x7f\xff\xff\xff\xfe", (b"\xff" + bytes(255)) * 32
        while True:         # ends when the client closes
            payload, start = start + chunks, b""
            sock.sendall((len(payload) + 10).to_bytes(2, "big") + b"\0\0\x06\0\0\0\0\0" + payload)

    def type(self, sock, packet):
        packet[4] = 20
        return packet

    def length(self, sock, packet):
        packet[0:2] = (40000).to_bytes(2, "big")
        return packet
