#!/usr/bin/env python3
"""Compares ten years of occurrences of 200 random rules with those of dateutil.

    check_occurrences.py build/release/bench/occurrences [SEED]

Two kinds of rule differ by design, and are compared after an adjustment:
- A stop date is exclusive here and inclusive there.
- Week numbers stay within their year here: the days before week 1 are in week 0, and the last days of December
  are in week 53 even if ISO 8601 gives them to the next year. Only weeks 2 to 51 are drawn.
"""
import itertools
import random
import subprocess
import sys
from datetime import datetime, timedelta

from dateutil.rrule import DAILY, HOURLY, MINUTELY, MONTHLY, WEEKLY, YEARLY, rrule, weekdays

LIMIT = datetime(2034, 1, 1)
DAYS = ["MO", "TU", "WE", "TH", "FR", "SA", "SU"]
WORKING, OTHERS = weekdays[:5], weekdays[5:]


def iso(time):
    return time.strftime("%Y%m%dT%H%M%S")


def bits(numbers):
    return sum(1 << n for n in numbers)


def joined(numbers):
    return ",".join(map(str, numbers))


def kinds(r):
    """Returns one rule of each kind, as our properties and dateutil's arguments."""
    days, months, hours = r.sample(range(7), r.randint(1, 4)), r.sample(range(12), 3), r.sample(range(24), 5)
    day, month, ordinal, n, m = r.randrange(7), r.randrange(12), r.randrange(5), r.randint(1, 31), r.randint(1, 366)
    nth, few, step = -1 if ordinal == 4 else ordinal + 1, r.randint(1, 8), r.choice([97, 181, 1500])
    weeks, listed = r.sample(range(2, 52), 4), [r.randint(1, 31), -r.randint(1, 31)]
    on_months = [x + 1 for x in months]
    return [
        ({45: 1, 44: step}, dict(freq=MINUTELY, interval=step)),
        ({45: 2, 44: 5, 3: 4, 28: joined(hours), 6: 1}, dict(freq=HOURLY, interval=5, byhour=hours, byweekday=WORKING)),
        ({45: 3}, dict(freq=DAILY)),
        ({45: 3, 6: 3, 7: bits(days), 13: 1, 14: bits(months)}, dict(freq=DAILY, byweekday=days, bymonth=on_months)),
        ({45: 3, 6: 4, 9: joined(listed)}, dict(freq=DAILY, bymonthday=listed)),
        ({45: 3, 6: 4, 8: 1, 9: joined([m, -n])}, dict(freq=DAILY, byyearday=[m, -n])),
        ({45: 3, 15: 2, 21: joined(hours), 22: "*/25", 23: "7"}, dict(freq=DAILY, byhour=hours, byminute=[0, 25, 50], bysecond=7)),
        ({45: 4, 46: bits(days)}, dict(freq=WEEKLY, byweekday=days)),
        ({45: 4, 47: 1, 6: 2}, dict(freq=WEEKLY, byweekday=OTHERS)),
        ({45: 5, 48: 2, 49: n}, dict(freq=MONTHLY, bymonthday=n)),
        ({45: 5, 48: 2, 49: n, 50: 1}, dict(freq=MONTHLY, bymonthday=-n)),
        ({45: 5, 48: 2, 49: few, 50: 2}, dict(freq=MONTHLY, byweekday=WORKING, bysetpos=few)),
        ({45: 5, 48: 2, 49: few, 50: 5}, dict(freq=MONTHLY, byweekday=OTHERS, bysetpos=-few)),
        ({45: 5, 48: 3, 51: ordinal, 52: day}, dict(freq=MONTHLY, byweekday=weekdays[day](nth))),
        ({45: 5, 48: 4, 6: 4, 8: 2, 9: f"BYDAY={nth}{DAYS[day]},-2SU"}, dict(freq=MONTHLY, byweekday=[weekdays[day](nth), weekdays[6](-2)])),
        ({45: 6, 53: 5, 54: min(n, 29), 55: month}, dict(freq=YEARLY, bymonth=month + 1, bymonthday=min(n, 29))),
        ({45: 6, 53: 6, 56: ordinal, 57: day, 58: month}, dict(freq=YEARLY, bymonth=month + 1, byweekday=weekdays[day](nth))),
        ({45: 6, 53: 6, 56: ordinal, 57: 7, 58: month}, dict(freq=YEARLY, bymonth=month + 1, byweekday=WORKING, bysetpos=nth)),
        ({45: 6, 53: 7, 59: 5 * n, 60: 2}, dict(freq=YEARLY, byweekday=WORKING, bysetpos=5 * n)),
        ({45: 6, 53: 8, 10: 2, 12: joined(weeks), 6: 3, 7: bits(days)}, dict(freq=YEARLY, byweekno=weeks, byweekday=days)),
    ]


def draw(r, index):
    ours, theirs = kinds(r)[index % 20]
    start = datetime(2023, 1, 1) + timedelta(minutes=r.randrange(365 * 24 * 60))
    interval = ours.get(44, r.choice([1, 1, 2, 3]))
    ours |= {42: 1, 44: interval, 30: iso(start), 16: iso(start)}
    theirs |= dict(dtstart=start, interval=interval, wkst=0)
    if index % 7 == 0:
        ours[61], ours[62] = 1, theirs.setdefault("count", r.randint(1, 300))
    elif index % 7 == 1:
        stop = start + timedelta(days=r.randrange(3000))
        ours[61], ours[63], theirs["until"] = 2, iso(stop), stop - timedelta(seconds=1)
    return " ".join(f"{key}={value}" for key, value in ours.items()), rrule(**theirs)


def main():
    r = random.Random(sys.argv[2] if len(sys.argv) > 2 else "1")
    rules = [draw(r, index) for index in range(200)]
    lines = subprocess.run([sys.argv[1], iso(LIMIT)], input="".join(text + "\n" for text, _ in rules), text=True,
                           capture_output=True, check=True).stdout.splitlines()
    total = different = 0
    for (text, rule), line in zip(rules, lines, strict=True):
        expected = [iso(time) for time in itertools.takewhile(lambda time: time < LIMIT, rule)]
        total += len(expected)
        if line.split() != expected:
            different += 1
            print(text, "differs in", sorted(set(line.split()) ^ set(expected))[:3])
    print(f"{len(rules)} rules, {total} occurrences, {different} rules differ")
    return 1 if different else 0


if __name__ == "__main__":
    sys.exit(main())
