"""Value images against Python's own decimal, datetime and struct."""

import datetime
import random
import unittest
from decimal import Decimal

from standin import formats, values


class Values(unittest.TestCase):
    def test_known_images(self):
        for value, image in (("0", "80"), ("42", "c12b"), ("-1", "3e6466"), ("100", "c202"), ("0.01", "c002"),
                             ("-123456.789", "3c59432d170b66"), ("1E125", "ff0b")):
            with self.subTest(value):
                self.assertEqual(values.number(Decimal(value)).hex(), image)
        moment = datetime.datetime(2024, 2, 29, 13, 5, 9, 123456)
        self.assertEqual(values.timestamp(moment).hex(), "787c021d0e060a075bca00")
        self.assertEqual(values.rowid_text(values.rowid(1, 0x123 << 12)), "AAAAABAAEAAAAEjAAA")

    def test_numbers_keep_value_and_order(self):
        numbers = [Decimal(random.randrange(-10 ** digits, 10 ** digits)).scaleb(random.randrange(-50, 50))
                   for digits in range(1, 39) for _ in range(50)]
        self.assertEqual([values.decimal(values.number(number)) for number in numbers], numbers)
        self.assertEqual(sorted(numbers), sorted(numbers, key=values.number))

    def test_numbers_round_to_forty_digits(self):
        self.assertEqual(values.decimal(values.number(Decimal("9" * 41))), Decimal("1E41"))
        self.assertEqual(values.decimal(values.number(Decimal("1." + "4" * 45))), Decimal("1." + "4" * 38))

    def test_other_kinds_come_back(self):
        east = datetime.timezone(datetime.timedelta(hours=-3, minutes=-30))
        for store, load, value in (
                (values.timestamp, values.moment, datetime.datetime(1, 1, 1)),
                (values.timestamp_tz, values.moment_tz, datetime.datetime(2024, 1, 1, 0, 30, tzinfo=east)),
                (values.interval_ds, values.delta, datetime.timedelta(days=-3, seconds=5, microseconds=7)),
                (values.interval_ym, values.months, -14),
                (lambda number: values.binary(number, 8), values.real, -1.5e-300)):
            with self.subTest(value):
                self.assertEqual(load(store(value)), value)

    def test_formats(self):
        moment = datetime.datetime(2024, 2, 29, 13, 5, 9, 123456)
        for model, text in (("YYYY-MM-DD HH24:MI:SS.FF3", "2024-02-29 13:05:09.123"), ("DD-MON-RR", "29-FEB-24"),
                            ("fmDay, DD Month YYYY HH:MI am", "Thursday, 29 February 2024 1:5 PM"), ("Q WW DDD", "1 09 060")):
            with self.subTest(model):
                self.assertEqual(formats.date_to_text(moment, model), text)
        self.assertEqual(formats.text_to_date("29-FEB-24 01.05.09.123456 PM", "DD-MON-RR HH.MI.SSXFF AM"), moment)
        for value, model, text in (("1234.5", "9,999.99", " 1,234.50"), ("-0.5", "FM990.00", "-0.50"), ("5", "000", " 005")):
            with self.subTest(model):
                self.assertEqual(formats.number_to_model(Decimal(value), model), text)


if __name__ == "__main__":
    unittest.main()
