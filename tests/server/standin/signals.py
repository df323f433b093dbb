"""DBMS_ALERT and DBMS_PIPE: messages between sessions.

An alert reaches every session that registered for it once its sender commits. A
pipe message is a list of items that one receiver takes.
"""

import collections
import threading
import time
from decimal import Decimal

from . import values
from .functions import function
from .routines import native
from .sqltypes import INTEGER, TEXT, Type

ITEM_TYPES = {"number": 6, "text": 9, "rowid": 11, "date": 12, "raw": 23}
TIMEOUT = 1


class Signals:
    """What all sessions share: waiting alerts by session and name, pipes by name."""

    def __init__(self):
        self.lock = threading.Lock()
        self.alerts = {}
        self.pipes = collections.defaultdict(list)

    def deliver(self, name, message):
        with self.lock:
            for waiting in self.alerts.values():
                if name in waiting:
                    waiting[name] = message, True


def wait(engine, seconds, find):
    """Calls `find` until it gives something or the time is over; a break ends it."""
    until = time.monotonic() + float(seconds)
    while True:
        with engine.database.signals.lock:
            found = find()
        if found or time.monotonic() >= until:
            return found
        engine.net.sleep(0.01)


@native("DBMS_ALERT.REGISTER")
def register(engine, name, *_):
    engine.database.signals.alerts.setdefault(engine.sid, {})[name.get().upper()] = None, False


@native("DBMS_ALERT.REMOVE")
def remove(engine, name):
    engine.database.signals.alerts.get(engine.sid, {}).pop(name.get().upper(), None)


@native("DBMS_ALERT.SIGNAL")
def signal(engine, name, message):
    engine.begin()
    engine.at_commit.append((name.get().upper(), message.get()))


@native("DBMS_ALERT.WAITANY")
def wait_any(engine, name, message, status, timeout=None):
    waiting = engine.database.signals.alerts.get(engine.sid, {})

    def find():
        for key, (text, signalled) in waiting.items():
            if signalled:
                waiting[key] = None, False
                return key, text
        return None
    found = wait(engine, timeout.integer() if timeout else 86400000, find)
    status.set(INTEGER, values.number(0 if found else TIMEOUT))
    if found:
        name.set(TEXT, found[0])
        message.set(TEXT, found[1])


@native("DBMS_PIPE.PACK_MESSAGE")
def pack_message(engine, item):
    engine.packed.append(engine.evaluate(item.text, item.frame))


@native("DBMS_PIPE.UNPACK_MESSAGE")
def unpack_message(engine, item):
    item.set(*engine.unpacked.pop(0))


@native("DBMS_PIPE.PURGE")
def purge(engine, name):
    engine.database.signals.pipes.pop(name.get().upper(), None)


@function("number", "text", "number?", "number?", name="DBMS_PIPE.SEND_MESSAGE", session=True)
def send_message(session, name, _timeout=0, _size=0):
    with session.database.signals.lock:
        session.database.signals.pipes[name.upper()].append(session.packed)
    session.packed = []
    return 0


@function("number", "text", "number?", name="DBMS_PIPE.RECEIVE_MESSAGE", session=True)
def receive_message(session, name, timeout=Decimal(86400000)):
    pipe = session.database.signals.pipes[name.upper()]
    found = wait(session, timeout, lambda: pipe and [pipe.pop(0)])
    session.unpacked = found[0] if found else []
    return 0 if found else TIMEOUT


@function("number", name="DBMS_PIPE.NEXT_ITEM_TYPE", session=True)
def next_item_type(session):
    return ITEM_TYPES[(session.unpacked[0][0] or Type("text")).kind] if session.unpacked else 0
