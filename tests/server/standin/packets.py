"""TNS packets on a socket, seen from the server.

A packet is an 8-byte header and its body:
    length (2, big-endian, header included) | 0 0 | type | flags | 0 0
A DATA body starts with 2 bytes of data flags; 0x40 says that the client closes.
A MARKER body is 01 00 n: n = 1 break, 2 reset.
"""

import select
import socket
import ssl
import struct
import time

CONNECT, ACCEPT, REFUSE, REDIRECT, DATA, RESEND, MARKER = 1, 2, 4, 5, 6, 11, 12
BREAK, RESET = 1, 2


class ClientGone(Exception):
    """The client closed the connection."""


class Interrupted(Exception):
    """The client sent a break marker."""


class Packets:
    """Sends and receives the packets of one connection.

    `faults` (see faults.py) may cut, delay, damage or drop what is sent.
    """

    def __init__(self, sock, faults):
        self.sock = sock
        self.faults = faults
        self.sdu = 8192
        self.sealer = None      # network encryption, see services.py
        self.round_trips = 0    # replies sent
        self.received = b""
        self.holds_breaks = False   # until the work that they aren't meant for is done

    def start_tls(self, options, certificate):
        """A handshake; a second one knows nothing of the first."""
        if not certificate:
            return
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(certificate)
        if options.tls_version:
            context.minimum_version = context.maximum_version = ssl.TLSVersion[options.tls_version]
        self.sock = context.wrap_socket(socket.socket(fileno=self.sock.detach()), server_side=True)

    # Receiving

    def _exactly(self, count):
        while len(self.received) < count:
            piece = self.sock.recv(65536)
            if not piece:
                raise ClientGone()
            self.received += piece
        result, self.received = self.received[:count], self.received[count:]
        return result

    def receive(self):
        """The next packet: its type and its body."""
        length, _, kind, _, _ = struct.unpack(">HHBBH", self._exactly(8))
        if length < 8:
            raise ClientGone()
        return kind, self._exactly(length - 8)

    def receive_data(self):
        """The payload of the next DATA packet that has one."""
        while True:
            kind, body = self.receive()
            if kind == MARKER:
                raise Interrupted()
            if kind != DATA:
                raise ClientGone()
            if body[0:2] == b"\x00\x40":
                raise ClientGone()
            if len(body) > 2:
                payload = body[2:]
                return self.sealer.open(payload) if self.sealer else payload

    def check_break(self):
        """Raises Interrupted when a break marker waits while a call runs."""
        if self.holds_breaks:
            return
        while select.select([self.sock], [], [], 0)[0]:
            piece = self.sock.recv(65536)
            if not piece:
                raise ClientGone()
            self.received += piece
        if self.received[4:5] == bytes([MARKER]) and len(self.received) >= 11:
            self.receive()
            raise Interrupted()

    def sleep(self, seconds):
        """Waits like a slow statement: a break ends it."""
        until = time.monotonic() + seconds
        while (left := until - time.monotonic()) > 0:
            if select.select([self.sock], [], [], left)[0]:
                self.check_break()
                time.sleep(min(left, 0.01))

    # Sending

    def send(self, kind, body):
        self.faults.send(self.sock, struct.pack(">HHBBH", len(body) + 8, 0, kind, 0, 0) + body)

    def send_data(self, payload):
        """Sends a message in as many DATA packets as it needs."""
        self.round_trips += 1
        room = self.faults.cut or self.sdu - 10 - 128 * bool(self.sealer)
        if not self.sealer and self.faults.idle:
            full = struct.pack(">HHBBHH", room + 10, 0, DATA, 0, 0, 0)
            pieces = []
            for start in range(0, len(payload) - room, room):
                pieces += [full, payload[start:start + room]]
            rest = payload[len(pieces) // 2 * room:]
            pieces += [struct.pack(">HHBBHH", len(rest) + 10, 0, DATA, 0, 0, 0), rest]
            self.sock.sendall(b"".join(pieces))
            return
        for start in range(0, len(payload), room):
            piece = bytes(payload[start:start + room])
            self.send(DATA, b"\0\0" + (self.sealer.seal(piece) if self.sealer else piece))

    def send_marker(self, value):
        self.send(MARKER, bytes([1, 0, value]))

    def await_reset(self):
        """Drops everything up to the client's reset marker."""
        while True:
            kind, body = self.receive()
            if kind == MARKER and body[2] == RESET:
                break
            if kind == DATA and body[0:2] == b"\x00\x40":
                raise ClientGone()
            if self.sealer and kind == DATA and len(body) > 2:
                self.sealer.open(body[2:])  # dropped, but its key stream is used up
        if self.sealer:
            self.sealer.reset()
