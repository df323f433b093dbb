"""Misbehaviour on demand: what happens to packets on their way to the client."""


class Faults:
    def __init__(self, options):
        self.cut = 0    # largest payload of a DATA packet; 0 fills packets

    def send(self, sock, packets):
        sock.sendall(packets)
