"""Measures the module against the stand-in database, whose rows come from memory.

usage: ./dev bench
"""

import datetime
import pathlib
import resource
import sys
import tempfile
import time

import oracle

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests" / "server"))
import launch  # noqa: E402


def measure(work, count):
    """Runs the work; microseconds of processor time and of waiting for each item."""
    cpu, wall = time.process_time(), time.perf_counter()
    result = work()
    cpu, wall = time.process_time() - cpu, time.perf_counter() - wall
    return result, 1e6 * cpu / count, 1e6 * wall / count


def report(what, count, cpu, wall, remark=""):
    print(f"{what:<34}{count:>8,}{cpu:>10.2f}{wall:>10.2f}{1e6 / wall:>14,.0f}   {remark}")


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
            _, cpu, wall = measure(lambda: cursor.execute(query).fetchall(), count)
            report("rows over TLS", count, cpu, wall, f"{cpu / plain:.2f} times the processor time; the mark is 1.3")


def main():
    with launch.StandIn() as server:
        connection = oracle.connect(Direct=True, Host=server.host, Port=server.port, ServiceName=server.service,
                                    UserName=server.user, Password=server.password)
        cursor = connection.cursor()

        def round_trips():
            return cursor.execute("select round_trips from standin").fetchone()[0]

        print(f"{'':<34}{'count':>8}{'µs cpu':>10}{'µs':>10}{'a second':>14}")

        count = 500_000
        query = f"select * from bench_rows({count}, 'nptsf')"
        cursor.execute("select * from bench_rows(1000, 'nptsf')").fetchall()
        before = peak_memory()
        _, cpu_execute, wall_execute = measure(lambda: cursor.execute(query), count)
        held = (peak_memory() - before) / count
        rows, cpu, wall = measure(cursor.fetchall, count)
        size = sum(8 if isinstance(value, (int, float)) else 11 if isinstance(value, datetime.datetime) else len(value)
                   for value in rows[-1])
        report("rows: execute", count, cpu_execute, wall_execute, f"{held:.0f} bytes a row held, {size} of them data")
        report("rows: fetchall", count, cpu, wall)
        report("rows: both", count, cpu + cpu_execute, wall + wall_execute, "the mark is 0.75 µs cpu")
        del rows
        over_tls(count, cpu + cpu_execute)

        count = 100_000
        values = [(i, i / 4, f"name {i}", datetime.datetime(2024, 1, 1), i * 0.1) for i in range(count)]
        _, cpu, wall = measure(lambda: cursor.executemany("insert into bench_sink values (:a, :b, :c, :d, :e)", values), count)
        report("executemany: inserted rows", count, cpu, wall)

        count = 10_000
        before = round_trips()
        _, cpu, wall = measure(lambda: [cursor.execute("select 1 from dual").fetchall() for _ in range(count)], count)
        report("small queries", count, cpu, wall, f"{(round_trips() - before) / count:.2f} round trips each")

        cursor.execute("create table bench_dml (a number)")
        before = round_trips()
        _, cpu, wall = measure(lambda: [cursor.execute("insert into bench_dml values (:a)", i) for i in range(count)], count)
        report("repeated inserts", count, cpu, wall, f"{(round_trips() - before) / count:.2f} round trips each")
        connection.close()


main()
