"""Starts a stand-in database; the first line printed is its port.

It ends when its standard input closes, so it never outlives who started it.
"""

import os
import socket
import sys
import threading

from standin.engine import Database
from standin.faults import Faults
from standin.marshal import Writer
from standin.options import parse
from standin.session import Session


def end_with_input(database):
    sys.stdin.read()
    database.remove()
    os._exit(0)


def main():
    options = parse()
    Writer.counted_texts = options.counted_texts
    database = Database()
    listener = socket.create_server((options.host, options.port),
                                    family=socket.AF_INET6 if ":" in options.host else socket.AF_INET)
    print(listener.getsockname()[1], flush=True)
    if not sys.stdin.isatty():
        threading.Thread(target=end_with_input, args=[database], daemon=True).start()
    while True:
        sock, _ = listener.accept()
        sock.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        threading.Thread(target=Session(sock, options, Faults(options), database).run, daemon=True).start()


if __name__ == "__main__":
    main()
