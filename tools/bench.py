"""Measures the module against the stand-in database, whose rows come from memory.

usage: ./dev bench
"""

import datetime
import pathlib
import resource
import sys
import tempfile
import time
import typing

import oracle

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests" / "server"))
import launch  # noqa: E402


def measure(work, count):
    """Runs the work; microseconds for each item."""
    before, start = resource.getrusage(resource.RUSAGE_SELF), time.perf_counter()
    result = work()
    after, end = resource.getrusage(resource.RUSAGE_SELF), time.perf_counter()
    user, system = after.ru_utime - before.ru_utime, after.ru_stime - before.ru_stime
    return result, Times(*(1e6 * seconds / count for seconds in (user, user + system, end - start)))


class Times(typing.NamedTuple):
    user: float     # the module's own processor time,
    cpu: float      # the same with the kernel's,
    wall: float     # and with all waiting

    def __add__(self, other):
        return Times(*map(sum, zip(self, other)))


def report(what, count, times, remark=""):
    print(f"{what:<34}{count:>8,}{times.user:>10.2f}{times.cpu:>10.2f}{times.wall:>10.2f}{1e6 / times.wall:>14,.0f}   {remark}")


def peak_memory():
    return resource.getrusage(resource.RUSAGE_SELF).ru_maxrss * 1024


def over_tls(count, plain):
    """The same rows, encrypted."""
    with tempfile.TemporaryDirectory() as folder:
        certificate = launch.make_certificate(folder)
        with launch.StandIn("--tls", certificate) as server:
            cursor = oracle.connect(Direct=True, Server=f"tcps://{server.address}", UserName=server.user,
                                    Password=server.password, SSLCACert=certificate).cursor()
            query = f"select * from bench_rows({count}, 'nptsf')"
            cursor.execute("select * from bench_rows(1000, 'nptsf')").fetchall()
            _, times = measure(lambda: cursor.execute(query).fetchall(), count)
            report("rows over TLS", count, times, f"{times.cpu / plain:.2f} times the processor time; the mark is 1.3")


def main():
    with launch.StandIn() as server:
        connection = oracle.connect(Direct=True, Host=server.host, Port=server.port, ServiceName=server.service,
                                    UserName=server.user, Password=server.password)
        cursor = connection.cursor()

        def round_trips():
            return cursor.execute("select round_trips from standin").fetchone()[0]

        print(f"{'':<34}{'count':>8}{'µs user':>10}{'µs cpu':>10}{'µs':>10}{'a second':>14}")

        count = 500_000
        query = f"select * from bench_rows({count}, 'nptsf')"
        cursor.execute("select * from bench_rows(1000, 'nptsf')").fetchall()
        before = peak_memory()
        _, execute = measure(lambda: cursor.execute(query), count)
        held = (peak_memory() - before) / count
        rows, fetch = measure(cursor.fetchall, count)
        size = sum(8 if isinstance(value, (int, float)) else 11 if isinstance(value, datetime.datetime) else len(value)
                   for value in rows[-1])
        report("rows: execute", count, execute, f"{held:.0f} bytes a row held, {size} of them data")
        report("rows: fetchall", count, fetch)
        report("rows: both", count, execute + fetch, "the mark is 0.75 µs cpu")
        del rows
        over_tls(count, execute.cpu + fetch.cpu)

        count = 100_000
        values = [(i, i / 4, f"name {i}", datetime.datetime(2024, 1, 1), i * 0.1) for i in range(count)]
        _, times = measure(lambda: cursor.executemany("insert into bench_sink values (:a, :b, :c, :d, :e)", values), count)
        report("executemany: inserted rows", count, times)

        count = 30_000
        before = round_trips()
        _, times = measure(lambda: [cursor.execute("select 1 from dual").fetchall() for _ in range(count)], count)
        report("small queries", count, times, f"{(round_trips() - before) / count:.2f} round trips each")

        cursor.execute("create table bench_dml (a number)")
        before = round_trips()
        _, times = measure(lambda: [cursor.execute("insert into bench_dml values (:a)", i) for i in range(count)], count)
        report("repeated inserts", count, times, f"{(round_trips() - before) / count:.2f} round trips each")
        connection.close()


main()
