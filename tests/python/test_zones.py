"""Times with the names of regions, whose numbers only the server knows."""

import datetime
import subprocess
import sys
import unittest
import zoneinfo

from support import DatabaseTest, direct_only, launch, parameters
import oracle

WINTER, SUMMER = datetime.datetime(2025, 1, 15, 23, 30), datetime.datetime(2025, 7, 15, 0, 30)


class ZonesTest(DatabaseTest):
    def stored(self, name, moment):
        return f"from_tz(timestamp '{moment}', '{name}')"

    def test_every_region_has_its_local_time(self):
        names = sorted(zoneinfo.available_timezones() - {"Factory", "localtime"})
        self.table("id number(5), z timestamp with time zone")
        for moment in WINTER, SUMMER:
            self.cursor.execute(f"insert into t select rownum, from_tz(timestamp '{moment}', tzname) from "
                                "(select distinct tzname from v$timezone_names where tzname not like 'Nowhere%')")
        self.assertGreater(len(names), 400)
        self.assertEqual([row[0] for row in self.query("select z from t")], [WINTER] * len(names) + [SUMMER] * len(names))

    def test_current_timestamp_of_a_session_in_a_region(self):
        self.table("z timestamp with time zone, l timestamp with local time zone")
        for name in "Asia/Tokyo", "America/Caracas":
            with self.subTest(name):
                self.cursor.execute(f"alter session set time_zone = '{name}'")
                self.cursor.execute("delete from t")
                self.cursor.execute("insert into t values (current_timestamp, current_timestamp)")
                now = datetime.datetime.now(zoneinfo.ZoneInfo(name)).replace(tzinfo=None)
                for found in self.query("select z, l from t")[0]:
                    self.assertLess(abs(now - found), datetime.timedelta(minutes=5))

    def test_a_region_without_data_hurts_only_its_row(self):
        self.table("id number(5), z timestamp with time zone")
        names = ["Europe/Rome", "Nowhere/Secret", "Asia/Dubai", "Nowhere/Strange", "Europe/Berlin"]
        for id, name in enumerate(names):
            self.cursor.execute(f"insert into t values ({id}, {self.stored(name, SUMMER)})")
        for cast in False, True:
            if cast:
                self.cursor.addtypecast("Z", str)
            self.check_rows(names, f"{SUMMER}.000000" if cast else SUMMER)

    def check_rows(self, names, expected):
        self.cursor.execute("select id, z from t order by id")
        for id, name in enumerate(names):
            if name.startswith("Nowhere"):
                with self.assertRaises(oracle.OperationalError) as caught:
                    self.cursor.fetchone()
                self.assertEqual((caught.exception.error_code, str(caught.exception)),
                                 ("1882", "ORA-01882: timezone region not found"))
            else:
                self.assertEqual(self.cursor.fetchone(), (id, expected))
        self.assertIsNone(self.cursor.fetchone())


@direct_only
class AskingTest(unittest.TestCase):
    """What a process learns stays with it, so each of these is one of its own."""

    def test_the_server_is_asked_once(self):
        program = f"""
import sys
sys.path[:0] = {sys.path!r}
import oracle
cursor = oracle.connect(**SETTINGS).cursor()
cursor.execute("create table t (id number(5), z timestamp with time zone)")
for id in range(1000):
    name = ("Europe/Berlin", "Europe/Rome", "Asia/Dubai", "Nowhere/Secret")[id // 250]
    cursor.execute(f"insert into t values ({{id}}, from_tz(timestamp '2025-07-15 00:30:00', '{{name}}'))")
def trips():
    return cursor.execute("select round_trips from standin").fetchone()[0]
def fetch():
    before = trips()
    cursor.execute("select id, z from t order by id")
    found = 0
    for _ in range(1000):
        try:
            cursor.fetchone()
            found += 1
        except oracle.OperationalError as error:
            assert error.error_code == "1882", error
    return found, trips() - before
first, again = fetch(), fetch()
print(first[0], again[0], first[1] > again[1], again[1] == fetch()[1])
"""
        for options, found in ((), 750), (("--secret-regions",), 250):
            with self.subTest(options), launch.StandIn(*options) as server:
                text = program.replace("SETTINGS", repr(parameters(server)))
                done = subprocess.run([sys.executable, "-c", text], capture_output=True, text=True, timeout=60)
                self.assertEqual((done.stdout, done.stderr), (f"{found} {found} True True\n", ""))


if __name__ == "__main__":
    unittest.main()
