"""Measures the module against the stand-in database, whose rows come from memory.

usage: ./dev bench
"""

import ctypes
import datetime
import pathlib
import resource
import subprocess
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


def judged(value, mark, what):
    """The remark on a value that has a mark."""
    return f"{value:.2f} {what}; the mark is {mark}" + (": MISSED" if round(value, 2) > mark else "")


def peak_memory():
    return resource.getrusage(resource.RUSAGE_SELF).ru_maxrss * 1024


def best_of(work, count):
    """The quickest of three runs, for comparisons: the machine has other things to do."""
    return min((measure(work, count)[1] for _ in range(3)), key=lambda times: times.cpu)


def added_memory(work):
    """Megabytes that the process needs more at the work's peak."""
    def kilobytes(name):
        return int(pathlib.Path("/proc/self/status").read_text().split(name + ":")[1].split()[0])

    ctypes.CDLL(None).malloc_trim(0)    # what is free already would not count
    pathlib.Path("/proc/self/clear_refs").write_text("5")   # forgets the last peak
    before = kilobytes("VmRSS")
    work()
    return (kilobytes("VmHWM") - before) / 1024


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
            report("rows over TLS", count, times, judged(times.cpu / plain, 1.3, "times the processor time"))


FIRST_QUERY = """
import time, oracle
cursor = oracle.connect(**{parameters!r}).cursor()
start = time.perf_counter()
cursor.execute("select * from bench_rows({count}, 'nptsf')").fetchall()
print(time.perf_counter() - start)
"""


def first_query(count, parameters):
    """What the first query of a program takes; microseconds for each row, at best."""
    program = [sys.executable, "-c", FIRST_QUERY.format(count=count, parameters=parameters)]
    return min(float(subprocess.run(program, stdout=subprocess.PIPE, check=True).stdout) for _ in range(10)) * 1e6 / count


def over_ssh(parameters):
    """Whole seconds count here: the kernels of both ends may wait for each other."""
    if not pathlib.Path("/usr/sbin/sshd").exists():
        return print("rows over SSH: there is no sshd")
    program = pathlib.Path(__file__).parents[1] / "tests" / "ssh" / "sshd.py"
    with subprocess.Popen(["/usr/bin/python3", program], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True) as sshd:
        port, user, folder = sshd.stdout.readline().split()
        way = {"UseSSH": True, "SSHHostName": "127.0.0.1", "SSHPort": port, "SSHUserName": user,
               "SSHClientKey": f"{folder}/rsa", "SSHServerKey": f"{folder}/host_ed25519.pub"}
        count = 100_000
        plain, tunnelled = (first_query(count, parameters | options) for options in ({}, way))
        print(f"{'rows over SSH':<34}{count:>8,}{tunnelled:>30.2f}{1e6 / tunnelled:>14,.0f}   "
              + judged(tunnelled / plain, 1.5, "times the time"))


def long_parameters(cursor):
    count = 100_000
    insert = "insert into bench_sink values (:a, :b)"
    rows = [(i, "short") for i in range(count)]
    short = best_of(lambda: cursor.executemany(insert, rows), count)
    rows[count // 2] = (0, "x" * 3900)
    memory = added_memory(lambda: cursor.executemany(insert, rows))
    times = best_of(lambda: cursor.executemany(insert, rows), count)
    report("executemany: one long text", count, times, judged(times.cpu / short.cpu, 1.5, "times all short"))
    print(f"{'':<34}{judged(memory, 40, 'MB at the peak')}")

    size = 20
    text = "x" * (size << 20)
    encoding = best_of(lambda: text.encode("utf-16-be"), size)
    for kind, value in ("CLOB", text), ("BLOB", text.encode()):
        cursor.execute(f"create table bench_lobs (a {kind.lower()})")
        insert = "insert into bench_lobs values (:a)"
        memory = added_memory(lambda: cursor.execute(insert, [value]))
        times = best_of(lambda: cursor.execute(insert, [value]), size)
        report(f"{kind} parameters: megabytes", size, times, judged(times.cpu / encoding.cpu, 2, "times str.encode"))
        print(f"{'':<34}{judged(memory / size, 1.5, 'times their size at the peak')}")
        cursor.execute("drop table bench_lobs")


def parameters_by_name(cursor):
    count, width = 2000, 200
    names = [f"parameter_{n}" for n in range(width)]
    insert = f"insert into bench_sink values ({', '.join(':' + name for name in names)})"
    by_place = [tuple(range(width))] * count
    by_name = [dict(zip(names, range(width))) for _ in range(count)]
    place, name = (best_of(lambda: cursor.executemany(insert, rows), count) for rows in (by_place, by_name))
    report(f"runs with {width} names", count, name, judged(name.cpu / place.cpu, 2, "times by place"))


def long_columns(cursor):
    count = 20_000
    for name, kind, length, mark in ("LONG", "long", 12, 3), ("small CLOB", "clob", 3000, 3):
        best = []
        for kind in "varchar2(4000)", kind:
            cursor.execute(f"create table bench_long (a number, b {kind})")
            cursor.executemany("insert into bench_long values (:a, :b)", [(i, f"{i:0{length}}") for i in range(count)])
            query = "select b from bench_long"
            cursor.execute(query).fetchall()    # the next time the LOBs come along
            best.append(best_of(lambda: cursor.execute(query).fetchall(), count))
            cursor.execute("drop table bench_long")
        report(f"rows with a {name}", count, best[1], judged(best[1].cpu / best[0].cpu, mark, "times VARCHAR2"))


def calls(cursor, round_trips):
    """One round trip describes the procedure, which may be another by now."""
    count = 3000
    cursor.execute("create procedure bench_call(a in number) is begin null; end;")
    before = round_trips()
    _, times = measure(lambda: [cursor.callproc("bench_call", (i,)) for i in range(count)], count)
    report("repeated calls", count, times, judged((round_trips() - before - 1) / count, 2, "round trips each"))


def main():
    with launch.StandIn() as server:
        parameters = dict(Direct=True, Host=server.host, Port=server.port, ServiceName=server.service,
                          UserName=server.user, Password=server.password)
        connection = oracle.connect(**parameters)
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
        # The kernel's part is the price of new memory, which differs between machines.
        report("rows: both", count, execute + fetch, judged(execute.user + fetch.user, 0.75, "µs user"))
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
        over_ssh(parameters)
        long_parameters(cursor)
        parameters_by_name(cursor)
        long_columns(cursor)
        calls(cursor, round_trips)
        connection.close()


main()
