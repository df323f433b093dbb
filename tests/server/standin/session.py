"""One connection: from the CONNECT packet to the logoff."""

import re
import sys
import traceback

from . import packets
from .errors import OraError
from .logon import Logon
from .marshal import ProtocolError, Reader, Writer
from .messages import write_error
from .packets import ClientGone, Interrupted, Packets
from .services import negotiate
from .statements import Statements

# By TTC level: release, number of the version call, banner
RELEASES = {
    11: (0x0B100700, "Oracle Database 11g Release 11.1.0.7.0 - 64bit Production"),
    12: (0x0B200400, "Oracle Database 11g Enterprise Edition Release 11.2.0.4.0 - 64bit Production"),
    13: (0x0C100200, "Oracle Database 12c Enterprise Edition Release 12.1.0.2.0 - 64bit Production"),
    15: (0x0C200100, "Oracle Database 12c Enterprise Edition Release 12.2.0.1.0 - 64bit Production"),
    17: (0x12000000, "Oracle Database 18c Enterprise Edition Release 18.0.0.0.0 - Production"),
    18: (0x13000000, "Oracle Database 19c Enterprise Edition Release 19.0.0.0.0 - Production"),
    21: (0x15000000, "Oracle Database 21c Enterprise Edition Release 21.0.0.0.0 - Production"),
    25: (0x17000000, "Oracle Database 23ai Enterprise Edition Release 23.0.0.0.0 - Production"),
}


def statement_call(name):
    """A call that only a user who logged on may make."""
    def call(session, reply):
        if not session.statements:
            raise OraError(1012)
        getattr(session.statements, name)(session.reader, reply)
    return call


def release(level):
    return RELEASES[max(known for known in RELEASES if known <= level)]


class Session:
    def __init__(self, sock, options, faults, database):
        self.options = options
        self.level = options.level
        self.database = database
        self.net = Packets(sock, faults)
        self.reader = Reader(self.net.receive_data)
        self.logon = None
        self.statements = None
        self.user = ""
        self.mixing = False     # the next reply is the last before the sealer's keys change

    def run(self):
        """Serves the connection to its end."""
        try:
            self.net.start_tls(self.options, self.options.tls)
            if self.accept():
                self.negotiate()
                while True:
                    self.serve_call()
        except (ClientGone, OSError, ProtocolError) as error:
            if isinstance(error, ProtocolError):
                print("protocol error:", error, file=sys.stderr, flush=True)
        finally:
            if self.statements:
                self.statements.close()
            self.net.sock.close()

    # From CONNECT to the data types

    def accept(self):
        """Answers CONNECT; true when the connection stands."""
        options = self.options
        body, descriptor = self.read_connect()
        for _ in range(options.resends):
            self.net.send(packets.RESEND, b"")
            if options.tls_behind != "none":
                self.net.start_tls(options, options.tls_behind or options.tls)
            body, descriptor = self.read_connect()
        match = re.search(rb"\((SID|SERVICE_NAME)=([^)]*)\)", descriptor, re.IGNORECASE)
        known = match and match[2].decode().strip().lower() == options.service.lower()
        if options.refuse or not known:
            code = options.refuse or (12505 if match and match[1].upper() == b"SID" else 12514)
            text = f"(DESCRIPTION=(TMP=)(VSNNUM=0)(ERR={code})(ERROR_STACK=(ERROR=(CODE={code})(EMFI=4))))".encode()
            self.net.send(packets.REFUSE, b"\x22\0" + len(text).to_bytes(2, "big") + text)
            return False
        if self.database.redirected < options.redirects:
            self.database.redirected += 1
            host, port = self.net.sock.getsockname()[:2]
            text = f"(ADDRESS=(PROTOCOL=TCP)(HOST={host})(PORT={port}))".encode() + b"\0" + descriptor
            self.net.send(packets.REDIRECT, len(text).to_bytes(2, "big") + text)
            return False
        self.net.sdu = min(int.from_bytes(body[6:8], "big") or 8192, 8192)
        services = options.services != "off" and body[24] & 1
        self.net.send(packets.ACCEPT, bytes.fromhex("013A0000") + self.net.sdu.to_bytes(2, "big")
                      + bytes.fromhex("7FFF 0001 0000 0020") + (b"\x61\x41" if services else b"\4\4") + bytes(8))
        if services:
            version = release(self.level)[0].to_bytes(4, "big")
            self.net.sealer = negotiate(self.net, options.encryption, options.integrity, version,
                                        bytes.fromhex(options.prime), options.services == "partial")
        return True

    def read_connect(self):
        """The body of a CONNECT packet and the descriptor, which may come in a packet of its own."""
        kind, body = self.net.receive()
        if kind != packets.CONNECT or len(body) < 50:
            raise ClientGone()
        length, offset = int.from_bytes(body[16:18], "big"), int.from_bytes(body[18:20], "big")
        return body, body[offset - 8:offset - 8 + length] or self.reader.raw(length)

    def negotiate(self):
        """Protocol version, character sets, capabilities, data types."""
        r, level = self.reader, self.level
        r.skip(b"\x01")
        versions = []
        while version := r.u1():
            versions.append(version)
        if 6 not in versions:
            raise ProtocolError(f"protocol versions {versions}")
        while r.u1():
            pass
        national = bytes(3) + b"\x60\x01\x02\x01" + bytes(5) + (2000).to_bytes(2, "big") + bytes(20)
        capabilities = bytearray.fromhex("06010101 0F010106 01010101 0101017F FF030903 0301007F 017FFF01 07010139"
                                         "01020600 00000000 00000000 0000")
        capabilities[4] = 0x0D if self.padded_keys else 0x2F
        capabilities[7] = level - 6
        capabilities = capabilities[:37 if level < 13 else 46]
        runtime = bytes.fromhex("02010001180001")
        self.net.send_data(Writer().u1(1, 6, 0) + b"x86_64/Linux 2.4.xx\0"
                           + self.options.charset.to_bytes(2, "little") + b"\x01\0\0"
                           + len(national).to_bytes(2, "big") + national
                           + bytes([len(capabilities)]) + capabilities + bytes([len(runtime)]) + runtime)

        r.skip(b"\x02")
        charset = int.from_bytes(r.raw(2), "little")
        if charset not in (870, 871, 873):      # all texts travel as UTF-8 here
            raise ProtocolError(f"character set {charset}")
        # Nothing is converted between two sides of one character set.
        self.surrogates = charset == self.options.charset == 871
        r.raw(2)
        r.u1()
        r.raw(r.u1())
        r.raw(r.u1())
        reply = b"\x02"
        if level >= 13:
            reply += r.raw(15)
            r.raw(2)
        width = 2 if level >= 13 else 1
        while True:                         # the server answers with the table it was sent
            entry = r.raw(width)
            if any(entry):
                entry += r.raw(width)
                if any(entry[width:]):
                    entry += r.raw(2 * width)
            reply += entry
            if len(entry) == width:
                break
        self.net.send_data(reply)

    @property
    def padded_keys(self):
        return self.level in (11, 12)

    # Calls

    def serve_call(self):
        """Reads one call, with the piggybacks before it, and answers it."""
        r = self.reader
        reply = Writer()
        try:
            while True:
                kind = r.u1()
                if kind not in (3, 0x11):
                    raise ProtocolError(f"message type {kind} where a call begins")
                function = r.u1()
                r.u1()
                if self.level >= 25:
                    r.u1()
                if kind == 3:
                    break
                self.piggyback(function)
            handler = self.CALLS.get(function)
            if not handler:
                raise ProtocolError(f"function {function}")
            if self.net.faults.refusals:
                r.drop()
                code = self.net.faults.refusals.pop()
                raise OraError(code, text=f"ORA-{code:05}: refused\n")
            handler(self, reply)
        except OraError as error:
            self.fail(error)
            return
        except Interrupted:
            self.answer_break()
            return
        except (ClientGone, ProtocolError, ConnectionError):
            raise
        except Exception as error:      # a fault of the stand-in: say so and go on
            traceback.print_exc()
            self.fail(OraError(600, repr(error)))
            return
        self.check_end()
        self.net.send_data(reply)
        if self.mixing:
            self.net.sealer.mix(self.logon.combined_key)
            self.mixing = False

    def check_end(self):
        """A client waits for the reply before it sends more."""
        r = self.reader
        if not r.empty():
            raise ProtocolError(f"{len(r.data) - r.at} bytes left after a call")

    def fail(self, error):
        """Answers a call with an error; real servers reset the line first."""
        self.check_end()
        if not self.options.plain_errors:
            self.net.send_marker(packets.BREAK)
            self.net.send_marker(packets.RESET)
            self.net.await_reset()
        self.send_error(error)

    def send_error(self, error):
        reply = Writer()
        write_error(reply, error.code, error.text, error.done, error.cursor, error.offset, error.command)
        self.net.send_data(reply)

    def answer_break(self):
        """Ends a call with ORA-01013 after the exchange of reset markers."""
        self.reader.drop()
        if self.options.long_breaks:
            self.net.send_marker(packets.BREAK)
            self.net.await_reset()
            self.net.send_marker(packets.RESET)
        else:
            self.net.send_marker(packets.RESET)
            self.net.await_reset()
        self.send_error(OraError(1013))

    def piggyback(self, function):
        r = self.reader
        if function == 105:
            r.pointer()
            for cursor in [r.u4() for _ in range(r.u4())]:
                self.statements.forget(cursor)
        elif function == 96:
            r.pointer()
            total = r.u4()
            r.skip(bytes(7))
            r.u4()
            r.skip(bytes(11))
            self.statements.free_lobs(r.raw(total))
        else:
            raise ProtocolError(f"piggyback {function}")

    def read_pairs(self):
        """User name, mode and pairs of a logon call."""
        r = self.reader
        present = r.pointer()
        r.u4()
        mode = r.u4()
        r.pointer()
        count = r.u4()
        r.pointer(), r.pointer()
        user = r.clr().decode() if present else ""
        pairs = {}
        for _ in range(count):
            name = r.lf().decode()
            pairs[name] = r.lf().decode()
            r.u4()
        return user, mode, pairs

    def begin_logon(self, reply):
        self.user, _mode, _pairs = self.read_pairs()
        user = self.user[1:-1] if self.user.startswith('"') else self.user
        password = self.options.password if user.lower() == self.options.user.lower() else "\0unknown"
        verifier = self.options.verifier or (18453 if self.level >= 13 else 6949)
        self.logon = Logon(user, password, verifier, self.padded_keys)
        pairs = self.logon.challenge(self.options.rounds)
        reply.u1(8).u(len(pairs))
        for name, value, flags in pairs:
            reply.lf(name).lf(value).u(flags)
        write_error(reply)

    def finish_logon(self, reply):
        _user, _mode, pairs = self.read_pairs()
        if not self.logon or not self.logon.check(pairs):
            raise OraError(1017)
        if new_password := pairs.get("AUTH_NEWPASSWORD"):
            self.options.password = self.logon.open(new_password).decode()
        pairs = {"AUTH_VERSION_STRING": "- Production", "AUTH_DBNAME": self.options.service.upper(),
                 "AUTH_SESSION_ID": "1", "AUTH_SERIAL_NUM": "1"}
        if self.level >= 11:
            pairs["AUTH_VERSION_NO"] = str(release(self.level)[0])
        reply.u1(8).u(len(pairs))
        for name, value in pairs.items():
            reply.lf(name).lf(value).u(0)
        if self.options.expiring:
            reply.u1(15).u(28002, 0, 0).lf("ORA-28002: the password will expire within 7 days\n")
        else:
            write_error(reply)
        if self.statements:     # only a new password
            return
        self.mixing = self.net.sealer is not None
        self.statements = Statements(self, self.database, release(self.level)[1])

    def version(self, reply):
        r = self.reader
        r.pointer(), r.u4(), r.pointer(), r.pointer()
        if self.level >= 25:
            r.u1()
        number, banner = release(self.level)
        reply.u1(8).lf(banner).u(number).u1(9)

    def log_off(self, reply):
        if self.statements:
            self.statements.engine.commit()     # as real servers do
        reply.u1(9)

    CALLS = {0x76: begin_logon, 0x73: finish_logon, 59: version, 9: log_off,
             94: statement_call("execute"), 4: statement_call("reexecute"), 5: statement_call("fetch"),
             98: statement_call("describe"), 14: statement_call("commit"), 15: statement_call("rollback"),
             71: statement_call("execute_separately"), 2: statement_call("open_cursor"),
             8: statement_call("close_cursor"), 96: statement_call("lob"), 119: statement_call("describe_object")}
