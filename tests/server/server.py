"""Starts a stand-in database; the first line printed is its port.

It ends when its standard input closes, so it never outlives who started it.
"""

import socket
import sys
import threading

from standin.faults import Faults
from standin.options import parse
from standin.session import Session


def main():
    options = parse()
    listener = socket.create_server((options.host, options.port))
    print(listener.getsockname()[1], flush=True)
    if not sys.stdin.isatty():
        threading.Thread(target=lambda: (sys.stdin.read(), listener.shutdown(socket.SHUT_RDWR)), daemon=True).start()
    while True:
        try:
            sock, _ = listener.accept()
        except OSError:
            return
        sock.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        threading.Thread(target=Session(sock, options, Faults(options)).run, daemon=True).start()


if __name__ == "__main__":
    main()
