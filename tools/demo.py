"""Shows the module at work: connects, creates a table, inserts, queries and prints.

usage: ./dev demo [NAME=VALUE...]

Without arguments it starts the stand-in database of the tests. The connect parameters of
a real server (Host=db.example ServiceName=orcl UserName=scott Password=...) run it there.
"""

import contextlib
import datetime
import pathlib
import sys

import oracle

TABLE = "lumaris_demo"


def show(cursor):
    """Prints a result as a table, numbers to the right."""
    rows = [tuple("" if value is None else str(value) for value in row) for row in cursor]
    names = [column.name for column in cursor.description]
    numeric = [column.type_code in oracle.NUMBER for column in cursor.description]
    widths = [max(map(len, column)) for column in zip(names, *rows)]
    for line in (names, ["-" * width for width in widths], *rows):
        print("  ".join(text.rjust(width) if right else text.ljust(width)
                        for text, width, right in zip(line, widths, numeric)).rstrip())


def run(parameters):
    connection = oracle.connect(**parameters)
    cursor = connection.cursor()
    with contextlib.suppress(oracle.DatabaseError):
        cursor.execute(f"drop table {TABLE}")
    cursor.execute(f"create table {TABLE} (id number(9), name varchar2(40), price number(10, 2), since date)")
    cursor.executemany(f"insert into {TABLE} values (:id, :name, :price, :since)", [
        (1, "Espresso", 2.2, datetime.datetime(2019, 5, 1)),
        (2, "Crème brûlée", 6.5, datetime.datetime(2021, 11, 20, 18, 30)),
        (3, "Daily special", None, None),
    ])
    print(f"{cursor.rowcount} rows inserted\n")
    show(cursor.execute(f"select * from {TABLE} order by id"))
    cursor.execute(f"drop table {TABLE}")
    connection.close()


def main(arguments):
    if any("=" not in argument for argument in arguments):
        sys.exit(__doc__)
    if arguments:
        try:
            return run({"Direct": True} | dict(argument.split("=", 1) for argument in arguments))
        except oracle.Error as error:
            sys.exit(f"demo: {error}")
    sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests" / "server"))
    import launch
    with launch.StandIn() as server:
        run({"Direct": True, "Host": server.host, "Port": server.port, "ServiceName": server.service,
             "UserName": server.user, "Password": server.password})


main(sys.argv[1:])
