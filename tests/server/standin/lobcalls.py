"""The LOB call: function 96."""

from .errors import OraError
from .lobs import FILES
from .marshal import ProtocolError

LENGTH, READ, TRIM, WRITE, OPEN, CREATE, FREE, CLOSE, EXISTS = 1, 2, 32, 64, 256, 272, 273, 512, 2048


class LobCalls:
    """What a session's statements add for LOBs; `engine` and `level` are theirs."""

    def free_lobs(self, locators):
        at = 0
        while at < len(locators):
            size = int.from_bytes(locators[at:at + 2], "big") + 2
            self.engine.lobs.free(locators[at:at + size])
            at += size

    def lob(self, r, reply):
        r.pointer()
        size = r.u4()
        target = r.pointer()
        target_size = r.u4()
        r.u4(), r.u4()
        has_charset = r.pointer()
        r.u1()
        wants_result = r.pointer()
        operation = r.u4()
        r.pointer()
        options = r.u4()
        offset, target_offset = r.u4(), r.u4()
        has_amount = r.pointer()
        r.raw(6)
        locator = r.raw(size)
        other = r.raw(target_size) if target else b""
        charset = r.u4() if has_charset else 0
        for _ in range(options):
            r.u4()
        amount = r.u4() if has_amount else 0
        data = None
        if operation == WRITE:
            r.skip(b"\x0e")
            data = r.clr()

        lobs, result = self.engine.lobs, 0
        if operation == CREATE:
            locator = lobs.temporary("clob" if target_offset == 112 else "blob", national=offset == 2)
        elif operation == FREE:
            lobs.free(locator)
        elif operation == EXISTS:
            result = lobs.file(locator) in FILES
        elif operation in (OPEN, CLOSE):
            lobs.open(locator)
        else:
            lob = lobs.open(locator)
            text = lob.kind == "clob"
            as_utf8 = text and not locator[6] & 0x80
            if operation == LENGTH:
                amount = lob.length()
            elif operation == READ:
                if offset < 1:
                    raise OraError(24801)
                data = lob.read(offset, amount)
                amount = len(data) // lob.unit
                if as_utf8:
                    data = data.decode("utf-16-be", "replace").encode()
                if data:
                    reply.u1(14).clr(data)
            elif operation == WRITE:
                if not lob.temporary:
                    self.engine.begin()
                data = data.decode().encode("utf-16-be") if as_utf8 else data
                if text and not lob.national:
                    data = lobs.keep(data)
                lob.write(offset, data)
                amount = len(data) // lob.unit
            elif operation == TRIM:
                lob.trim(amount)
            else:
                raise ProtocolError(f"LOB operation {operation}")
        reply.u1(8)
        reply += locator + other
        if has_charset:
            reply.u(charset)
        if has_amount:
            reply.u(amount)
        if wants_result:
            reply.u(result)
        reply.u1(9)
