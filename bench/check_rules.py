#!/usr/bin/python3
"""check_rules.py APPLY_RULES [COUNT]

Makes varied messages and rules of every condition kind, and compares what apply_rules picks with what this
script decides from the facts that each message was made of. Exits with 1 if they differ.
"""
import collections
import datetime as dt
import email.policy
import email.utils
import fnmatch
import json
import os
import random
import re
import subprocess
import sys
import tempfile
import types
from email.headerregistry import Address
from email.message import EmailMessage

PEOPLE = [("Bob Stone", "bob@example.org"), ("Müller, Jörg", "jm@example.de"), ("", "news@shop.example"),
          ("Иван", "ivan@example.ru"), ("Ann", "ann@example.net"), ("Team", "team@example.net")]
WORDS = "invoice Straße привет urgent meeting lottery report 4711 café ORDER draft 2024-17".split()
NOW = dt.datetime.now().astimezone()


def make(rnd):
    m = types.SimpleNamespace(
        sender=rnd.choice(PEOPLE), to=rnd.sample(PEOPLE, rnd.randint(1, 2)), cc=rnd.sample(PEOPLE, rnd.randint(0, 1)),
        subject=" ".join(rnd.choices(WORDS, k=rnd.randint(1, 6))), comment=rnd.choice(["", "", "see café"]),
        body=" ".join(rnd.choices(WORDS, k=rnd.randint(1, 8))), priority=rnd.choice([1, 3, 3, 5]),
        date=(NOW - dt.timedelta(days=rnd.randint(0, 400), hours=rnd.randint(1, 22))).astimezone(),
        files=rnd.sample(["a.pdf", "Übersicht.PDF", "x.zip"], rnd.choice([0, 0, 1, 2])),
        mailing_list=rnd.choice(["", "dev.example.org"]), tags=rnd.sample(["work", "home"], rnd.randint(0, 2)))
    mail = EmailMessage(email.policy.SMTP)
    for name, people in ("From", [m.sender]), ("To", m.to), ("Cc", m.cc):
        if people:
            mail[name] = [Address(shown, addr_spec=address) for shown, address in people]
    zone = dt.timezone(dt.timedelta(hours=rnd.randint(-11, 11)))
    for name, value in [("Subject", m.subject), ("Comments", m.comment), ("List-Id", m.mailing_list),
                        ("Date", email.utils.format_datetime(m.date.astimezone(zone))),
                        ("X-Priority", str(m.priority)), ("X-Message-Tags", "; ".join(m.tags))]:
        if value:
            mail[name] = value
    charset = rnd.choice([c for c in ("utf-8", "koi8-r", "iso-8859-1")
                          if m.body.encode(c, "replace").decode(c) == m.body])
    is_html = rnd.random() < 0.3
    mail.set_content(f"<html><body><p>{m.body}</p></body></html>" if is_html else m.body, charset=charset,
                     subtype="html" if is_html else "plain", cte=rnd.choice(["base64", "quoted-printable", "8bit"]))
    for name in m.files:
        mail.add_attachment(rnd.randbytes(rnd.randint(10, 6000)), "application", "octet-stream", filename=name)
    m.raw = mail.as_bytes()
    return m


def has(text, part):
    return part.casefold() in text.casefold()


def minute(m):
    return m.date.hour * 60 + m.date.minute


LIMIT = (NOW - dt.timedelta(days=100)).date()
# The name, the condition lines, the actions, and the expected result.
RULES = [
    ("sender", "0`0`0`JÖRG", "", lambda m: m.sender == PEOPLE[1]),
    ("sender is", "0`0`4`bob@example.org", "AddToAddressBook From groups Friends", lambda m: m.sender == PEOPLE[0]),
    ("recipient", "0`1`12`team@/0Aиван", "", lambda m: not {PEOPLE[3], PEOPLE[5]} & set(m.to + m.cc)),
    ("subject", "0`2`0`STRASSE", "SetColour 7", lambda m: has(m.subject, "straße")),
    ("subject pattern", "0`2`2`^(invoice|order) .*[0-9]{4}", "UserParam param kind value bill",
     lambda m: re.search("^(invoice|order) .*[0-9]{4}", m.subject, re.I)),
    ("subject ends", "0`2`8`draft\n1`2`6`urgent\n2`2`0`meeting", "SetMemo Text look",
     lambda m: m.subject.endswith("draft") or m.subject.startswith("urgent") and "meeting" not in m.subject),
    ("comment", "0`3`0`CAFÉ", "", lambda m: m.comment),
    ("body", "0`4`11`ПРИВЕТ/0Areport", "", lambda m: "привет" in m.body and "report" in m.body),
    ("body pattern", "0`4`14`lott.ry/0Acaf.", "", lambda m: re.search("lottery|café", m.body)),
    ("header", "0`5`2`^x-priority: 5$", "", lambda m: m.priority == 5),
    ("source", "0`6`1`4711\n0`16`1`2", "", lambda m: "4711" not in m.subject + m.body and not m.files),
    ("field", "0`7`list-id`0`DEV.", "", lambda m: m.mailing_list),
    ("memo", "0`8`4`look", "", lambda m: "subject ends" in m.matched),
    ("file", "0`9`0`*.pdf", "", lambda m: any(fnmatch.fnmatch(f.lower(), "*.pdf") for f in m.files)),
    ("size", "0`10`2`3\n1`10`0`9", "", lambda m: round(len(m.raw) / 1024) == 3 or len(m.raw) > 9 * 1024),
    ("age", "0`13`0`30\n0`13`1`200", "", lambda m: 30 < (NOW - m.date).days < 200),
    ("priority", "0`14`1", "Flag", lambda m: m.priority == 1),
    ("colour", "0`15`0`7\n0`2`0`ß", "", lambda m: "subject" in m.matched),
    ("state", "0`16`0`1\n0`16`0`2", "", lambda m: m.priority == 1 and m.files),
    ("tags", "0`31`1`WORK; home", "", lambda m: len(m.tags) == 2),
    ("book", "0`11`0`0", "", lambda m: m.sender == PEOPLE[0]),
    ("other book", "0`28`0`0`Other", "", lambda m: False),
    ("group", "0`12`friends`1`0", "", lambda m: m.sender != PEOPLE[0]),
    ("folders", "0`17`0`/5C/5CAnn/5CInbox\n0`18`0`\n{2\n0`14`1\n1`14`2\n}", "", lambda m: m.priority == 3),
    ("time", "0`20`2200`0630`1", "", lambda m: minute(m) > 22 * 60 or minute(m) < 6 * 60 + 30),
    ("saver, signature", "0`19`0\n1`30`2", "", lambda m: False),
    ("date", f"0`24`1`0`{LIMIT:%Y%m%d}", "", lambda m: m.date.date() < LIMIT),
    ("interval", "0`29`3`1", "", lambda m: (m.date.year, m.date.month) == (NOW.year, NOW.month)),
    ("parameter", "0`27`kind`0`bill", "", lambda m: "subject pattern" in m.matched),
    ("any", "0`21`", "", lambda m: True),
]


def escape(text):
    return re.sub(r"""[\x00-\x20"'=\\]""", lambda c: "\\%02X" % ord(c[0]), text)


def main():
    rnd = random.Random(1)
    with tempfile.TemporaryDirectory() as folder:
        with open(os.path.join(folder, "rules"), "w", encoding="utf-8") as rules:
            for name, lines, actions, _ in RULES:
                condition = escape("{0\n" + lines + "\n}")
                rules.write(f"beginFilter\nName: {escape(name)}\nFilter: {condition}\n{actions}\n"
                            "IsActive\nIsContinue\nendFilter\n")
        expected = {}
        for number in range(int(sys.argv[2]) if len(sys.argv) > 2 else 10000):
            m = make(rnd)
            path = os.path.join(folder, f"{number}.eml")
            with open(path, "wb") as file:
                file.write(m.raw)
            expected[path] = m.matched = []
            for name, _, _, test in RULES:
                if test(m):
                    m.matched.append(name)
        output = subprocess.run([sys.argv[1], rules.name], input="\n".join(expected), text=True, check=True,
                                stdout=subprocess.PIPE).stdout
    picked = {line["file"]: line["rules"] for line in map(json.loads, output.splitlines())}
    hits = collections.Counter(name for names in expected.values() for name in names)
    wrong = collections.Counter(name for path in expected for name in set(expected[path]) ^ set(picked[path]))
    for name, *_ in RULES:
        print(f"{name:18} {hits[name]:6} expected, {wrong[name]} differ")
    return 1 if wrong else 0


sys.exit(main())
