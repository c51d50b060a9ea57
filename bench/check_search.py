#!/usr/bin/env python3
"""check_search.py BENCH_FOLDER [COUNT]

Writes COUNT messages in many character sets and encodings, stores them enciphered, and compares the hits of
search_mail with those in the decoded texts, and its time with that of grep over the plain files.
"""

import base64
import os
import pathlib
import quopri
import random
import subprocess
import sys
import tempfile
import time

WORDS = {
    "iso-8859-1": "Grüße München café naïve",
    "windows-1251": "Привет встреча письмо",
    "koi8-r": "привет ВСТРЕЧА отчёт",
    "shift_jis": "会議 報告 請求書",
    "utf-8": "GRÜN grün встреча 会議 café",
}
ENCODINGS = {"8bit": bytes, "base64": base64.encodebytes, "quoted-printable": quopri.encodestring}
SEARCHES = [("00:встреча", "text"), ("00:CAFÉ", "text"), ("00:請求書", "text"), ("10:sender17@", "from"),
            ("30:number 4711", "subject"), ("on:2020-03-14", "day")]
FIRST_RECEIVED = time.mktime((2020, 1, 1, 0, 0, 0, 0, 0, -1))
YEAR = 365 * 86400


def write_mail(folder, count):
    chance = random.Random(1)
    filler = ["".join(chance.choices("abcdefghijklmnop", k=chance.randint(2, 10))) for _ in range(5000)]
    for number in range(count):
        charset, encoding = chance.choice(list(WORDS)), chance.choice(list(ENCODINGS))
        lines = [" ".join(chance.choices(filler, k=10)) for _ in range(chance.randint(10, 100))]
        if chance.random() < 0.05:
            lines[chance.randrange(len(lines))] = chance.choice(WORDS[charset].split())
        facts = {"from": f"sender{number % 500}@example.org", "subject": f"Number {number}", "text": "\n".join(lines)}
        received = FIRST_RECEIVED + number * YEAR // count
        facts["day"] = time.strftime("%Y-%m-%d", time.localtime(received))
        header = (f"From: {facts['from']}\nSubject: {facts['subject']}\nMIME-Version: 1.0\n"
                  f"Content-Type: text/plain; charset={charset}\nContent-Transfer-Encoding: {encoding}\n\n")
        path = folder / f"{number}.eml"
        path.write_bytes(header.encode() + ENCODINGS[encoding](facts["text"].encode(charset)))
        os.utime(path, (received, received))
        yield path, [line[3:].lower() in facts[field].lower() for line, field in SEARCHES]


def timed(command):
    start = time.monotonic()
    return subprocess.run(command, capture_output=True, text=True), time.monotonic() - start


def main():
    programs = pathlib.Path(sys.argv[1])
    with tempfile.TemporaryDirectory() as name:
        top = pathlib.Path(name)
        (top / "plain").mkdir()
        (top / "password").write_text("only for this benchmark\n")
        mail = list(write_mail(top / "plain", int(sys.argv[2]) if len(sys.argv) > 2 else 100_000))
        store = ["--password-file", top / "password", top / "MAIL"]
        subprocess.run([programs / "make_data_folder", *store], check=True, text=True,
                       input="".join(f"{path}\n" for path, _ in mail))
        wrong = 0
        for index, (line, _) in enumerate(SEARCHES):
            run, seconds = timed([programs / "search_mail", *store, line])
            _, grep = timed(["grep", "-ril", line[3:], top / "plain"])
            expected = [f"Number {number}" for number, (_, hits) in enumerate(mail) if hits[index]]
            equal = run.stdout.splitlines() == expected
            wrong += not equal
            first, last = run.stderr.split()
            print(f"{line}: {len(expected)} hits, {'equal' if equal else 'DIFFERENT'}; first after {first} ms, all "
                  f"after {last} ms; whole process {seconds:.2f} s, grep -ril {grep:.2f} s")
        return wrong


if __name__ == "__main__":
    sys.exit(main())
