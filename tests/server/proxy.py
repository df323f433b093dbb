#!/usr/bin/env python3
"""An HTTP proxy that opens tunnels (CONNECT) and nothing else.

Prints its port and runs until its input ends. On a line of its input it prints where the
tunnels since the last one have led.
"""

import socket
import sys
import threading

targets = []


def relay(source, target):
    try:
        while data := source.recv(65536):
            target.sendall(data)
    except OSError:
        pass
    for sock in source, target:
        try:
            sock.shutdown(socket.SHUT_RDWR)
        except OSError:
            pass


def serve(client):
    request = b""
    while not request.endswith(b"\r\n\r\n"):
        request += client.recv(1)
    target = request.split()[1].decode()
    targets.append(target)
    host, port = target.rsplit(":", 1)
    server = socket.create_connection((host.strip("[]"), int(port)))
    client.sendall(b"HTTP/1.0 200 Connection established\r\n\r\n")
    threading.Thread(target=relay, args=[server, client], daemon=True).start()
    relay(client, server)


def accept():
    while True:
        threading.Thread(target=serve, args=[listener.accept()[0]], daemon=True).start()


listener = socket.create_server(("127.0.0.1", 0))
print(listener.getsockname()[1], flush=True)
threading.Thread(target=accept, daemon=True).start()
for _ in sys.stdin:
    print(*targets, flush=True)
    targets.clear()
