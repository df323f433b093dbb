"""Random tables, values and batches, read back through several open cursors."""

import datetime
import random
import unittest

import oracle
from support import DatabaseTest

LENGTHS = [0, 1, 2, 9, 30, 127, 128, 251, 252, 253, 254, 255, 256, 509, 510, 511, 1000, 2000]  # at the borders of chunks


class RandomTest(DatabaseTest):
    options = ("--level", "18")

    def text(self, longest):
        size, text = min(self.random.choice(LENGTHS), longest), ""
        letters = self.random.choice(["abc xyz", "a'\\:;é€中😀\n"])
        while len(text.encode()) + 4 <= size:
            text += self.random.choice(letters)
        return text or None

    def moment(self, microsecond=0):
        pick = self.random.randint
        return datetime.datetime(self.random.choice([1, 1899, 1970, 9999]), pick(1, 12), pick(1, 28), pick(0, 23),
                                 pick(0, 59), pick(0, 59), microsecond)

    def value(self, column):
        pick = self.random
        return {
            "number": lambda: float(pick.choice([0, 1, -1, 100, -10**14, pick.randint(-2**53, 2**53)])),
            "number(9)": lambda: pick.randint(-10**9 + 1, 10**9 - 1),
            "number(18)": lambda: pick.randint(-10**18 + 1, 10**18 - 1),
            "binary_double": lambda: pick.randint(-2**40, 2**40) / 4,    # a bind keeps 15 digits
            "varchar2(4000)": lambda: self.text(4000), "varchar2(30)": lambda: self.text(30),
            "nvarchar2(1000)": lambda: self.text(1000),
            "raw(2000)": lambda: pick.randbytes(pick.choice(LENGTHS)) or None,
            "date": self.moment, "timestamp": lambda: self.moment(pick.choice([0, 1, 999999])),
            "clob": lambda: (self.text(4000) or "x") * pick.choice([1, 30]),
            "blob": lambda: pick.randbytes(pick.choice([1, 300, 20000])),
        }[column]()

    def test_what_goes_in_comes_back(self):
        self.random = random.Random(20240229)
        kinds = ["number", "number(9)", "number(18)", "binary_double", "varchar2(4000)", "varchar2(30)",
                 "nvarchar2(1000)", "raw(2000)", "date", "timestamp"]
        waiting = []
        for number in range(24):
            columns = self.random.choices(kinds + ["clob", "blob"] * (number % 4 == 0), k=self.random.choice([1, 3, 9, 17]))
            self.cursor.execute(f"create table r{number} (id number(9), "
                                + ", ".join(f"c{place} {kind}" for place, kind in enumerate(columns)) + ")")
            insert = f"insert into r{number} values (:id" + "".join(f", :{place}" for place in range(len(columns))) + ")"
            rows = []
            for _ in range(self.random.randint(1, 3)):
                batch = []
                for _ in range(self.random.choice([1, 2, 50, 211] if number % 4 else [1, 5])):
                    row = [None if self.random.random() < 0.2 else self.value(kind) for kind in columns]
                    if batch and self.random.random() < 0.4:    # repeated values aren't sent
                        row[0] = batch[-1][1]
                    batch.append((len(rows) + len(batch), *row))
                self.cursor.executemany(insert, batch)
                rows += batch
                with self.assertRaises(oracle.Error):
                    self.cursor.execute("select nosuch from dual")
            cursor = self.connection.cursor().execute(f"select * from r{number} order by id")
            waiting.append((columns, cursor, rows, []))
            for _, cursor, _, found in waiting:
                found += cursor.fetchmany(self.random.choice([0, 1, 24, 25, 26, 60]))
            if len(waiting) > 5 or number == 23:
                for columns, cursor, rows, found in waiting:
                    self.assertEqual(found + cursor.fetchall(), rows, columns)
                waiting = []


class OldRelease(RandomTest):
    options = ("--level", "11", "--cut", "7")


class NextRelease(RandomTest):
    options = ("--level", "12", "--cut", "253")


class NewRelease(RandomTest):
    options = ("--level", "25", "--cut", "1")


if __name__ == "__main__":
    unittest.main()
