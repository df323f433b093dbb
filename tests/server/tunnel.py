#!/usr/bin/env python3
"""A tunnel script: a web server that relays TCP connections in the bodies of its requests.

Prints its port and runs until its input ends. What src/http/Tunnel.h tells of the requests
is what it answers. On a line of its input it prints how many connections and requests there
were since the last one, and how many bytes it relayed.
"""

import argparse
import http.server
import select
import socket
import ssl
import sys
import threading
import time
import urllib.parse


class Lost(Exception):
    """The answer was given already, and it's no good."""


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True
    relays, sessions = {}, {}           # sockets by port; ports by session
    seen = {}                           # when a port was last asked for
    counts = {"connections": 0, "requests": 0, "written": 0}

    def setup(self):
        super().setup()
        self.counts["connections"] += 1
        time.sleep(options.delay / 1000)        # the way there and back that opening takes

    def do_GET(self):
        query = dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(self.path).query))
        action, port = query["a"], int(query["port"])
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        time.sleep(options.delay / 1000)
        self.counts["requests"] += 1
        if options.user and self.headers.get("Authorization") != options.user:
            return self.send_error(401)
        if len(body) > options.largest:
            return self.send_error(413)
        if action not in "ct":
            if port not in self.relays or time.monotonic() - self.seen[port] > options.lifetime:
                return self.reply(b"ER:No such connection")
            self.seen[port] = time.monotonic()
        try:
            self.reply(getattr(self, "do_" + action)(self.relays.get(port), query, body))
        except Lost:
            pass
        except OSError as error:
            self.reply(b"ER:" + str(error).encode())

    do_POST = do_GET

    def do_c(self, _, query, __):
        relay = socket.create_connection((query["s"], int(query["p"])))
        relay.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        port = relay.getsockname()[1]
        self.relays[port], self.seen[port] = relay, time.monotonic()
        self.sessions[query["id"]] = port
        while options.hold and port in self.relays:
            time.sleep(0.05)
        return b"OK:"

    def do_t(self, _, query, __):
        port = self.sessions.get(query["id"])
        return b"OK:%d\n %d \n" % (port, options.lifetime) if port else b"ER:Not yet"

    def do_w(self, relay, _, body):
        relay.sendall(body)
        self.counts["written"] += len(body)
        self.fail("w")
        return b"OK:"

    def do_s(self, relay, *_):
        return b"OK:" if select.select([relay], [], [], 5)[0] else b"NO:"

    def do_r(self, relay, *_):
        data = relay.recv(options.size)
        self.fail("r")
        return b"ok:" + data

    def do_l(self, *_):
        self.fail("l")
        return b"OK:"

    def do_x(self, relay, query, _):
        del self.relays[int(query["port"])]
        relay.close()
        return b"OK:"

    def fail(self, action):
        """Loses the answer of the requests from the one named by --lose on."""
        if options.lose and options.lose[0] == action:
            options.lose[1] = int(options.lose[1]) - 1
            if options.lose[1] < 0:
                self.send_error(504)
                raise Lost

    def reply(self, body):
        self.send_response(200)
        if options.body == "length":
            self.send_header("Content-Length", str(len(body)))
            self.end_headers()
            return self.wfile.write(body)
        step = max(7, len(body) // 7)           # cuts the flag from what follows, and that too
        pieces = [body[:2], body[2:5]] + [body[i:i + step] for i in range(5, len(body), step)]
        if options.body == "close":
            self.send_header("Connection", "close")
            self.end_headers()
            for piece in pieces:
                self.wfile.write(piece)
                time.sleep(0.001)
            return
        self.send_header("Transfer-Encoding", "chunked")
        self.end_headers()
        for piece in filter(None, pieces):
            self.wfile.write(b"%x;x=y\r\n%s\r" % (len(piece), piece))
            time.sleep(0.001)
            self.wfile.write(b"\n")
        self.wfile.write(b"0\r\n\r\n")

    def log_message(self, *_):
        pass


class Server(http.server.ThreadingHTTPServer):
    request_queue_size = 64

    def handle_error(self, *_):
        pass                                    # callers may leave when they like


parser = argparse.ArgumentParser(description=__doc__)
parser.add_argument("--body", choices=("length", "chunks", "close"), default="length", help="how the end of an answer shows")
parser.add_argument("--lose", nargs=2, metavar=("ACTION", "N"), help="answer 504 to this action, after N good ones")
parser.add_argument("--hold", action="store_true", help="let the request that connects last as long as the connection")
parser.add_argument("--delay", type=float, default=0, help="milliseconds for a way there and back")
parser.add_argument("--size", type=int, default=1 << 20, help="most bytes of one read")
parser.add_argument("--largest", type=int, default=1 << 20, help="most bytes of one request, as web servers are installed")
parser.add_argument("--lifetime", type=int, default=60, help="seconds without a sign of life")
parser.add_argument("--tls", help="speak TLS, with the certificate and the key of this PEM file")
parser.add_argument("--user", help="the only value of Authorization that is let in")
options = parser.parse_args()

server = Server(("127.0.0.1", 0), Handler)
print(server.server_port, flush=True)
if options.tls:
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(options.tls)
    server.socket = context.wrap_socket(server.socket, server_side=True)
threading.Thread(target=server.serve_forever, daemon=True).start()
for _ in sys.stdin:
    print(*Handler.counts.values(), flush=True)
    Handler.counts.update(connections=0, requests=0)
