#!/usr/bin/env python3
"""check_quits.py PROGRAM FOLDER [COUNT [SEED]]

Ends the program at random moments while it works, and checks after each restart that every message exists once.

PROGRAM is the built bench program quit_under_load, best with the sanitizers. FOLDER must be empty or missing. Mail
arrives on real POP3 and IMAP servers, rules move it, and the program acts as a busy user. In turn its window is closed,
or it is ended by /EXIT, by SIGTERM or by SIGKILL, and must be gone within 15 seconds. At the next start, each message
that a server took or that was saved must be in exactly one folder, and none may have been sent twice. Afterwards no
file may hold a password or a message's text.
"""
import base64
import collections
import os
import pathlib
import pwd
import random
import re
import shutil
import signal
import subprocess
import sys
import threading
import time
import zlib

PROGRAM = pathlib.Path(sys.argv[1]).resolve()
TOP = pathlib.Path(sys.argv[2]).resolve()
COUNT = int(sys.argv[3]) if len(sys.argv) > 3 else 100
RANDOM = random.Random(int(sys.argv[4]) if len(sys.argv) > 4 else time.time_ns())
SECRETS = ["mastering swans", "correct horse", "secret", "quietlighthouse"]
LIMIT = 15
SETTLE_LIMIT = 120

problems = []


def report(line):
    print(f"{time.strftime('%H:%M:%S')} {line}", flush=True)


def problem(line):
    problems.append(line)
    report("PROBLEM " + line)


class Servers:
    def __init__(self):
        (TOP / "servers").mkdir(mode=0o755)
        self.process = subprocess.Popen([PROGRAM, "servers"], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True,
                                        env=os.environ | {"TMPDIR": str(TOP / "servers")})
        *self.ports, imap = self.process.stdout.readline().split()
        self.imap = pathlib.Path(imap)
        self.pop = next(path.parent for path in (TOP / "servers").glob("*/exim.conf"))
        self.delivered = collections.Counter()
        nobody = pwd.getpwnam("nobody") if os.getuid() == 0 else None
        self.owner = (nobody.pw_uid, nobody.pw_gid) if nobody else (-1, -1)
        self.number = 0

    def deliver(self):
        """Puts a message into one of the mailboxes."""
        self.number += 1
        kind = RANDOM.choice("pi")
        subject = f"{kind}{self.number}" + (" urgent" if RANDOM.random() < 0.4 else "")
        box = self.pop / "mail" if kind == "p" else self.imap
        name = f"{1_700_000_000 + self.number}.quits"
        text = (f"From: Bob <bob@mail.test>\r\nTo: ann@mail.test\r\nSubject: {subject}\r\n"
                f"Message-ID: <{self.number}@mail.test>\r\n\r\n" + "quietlighthouse calls\r\n" * RANDOM.randrange(1, 900))
        (box / "tmp" / name).write_text(text, newline="")
        os.chown(box / "tmp" / name, *self.owner)
        os.rename(box / "tmp" / name, box / "new" / name)
        self.delivered[subject] += 1

    def messages(self):
        """Yields the place and subject of each message that is not deleted."""
        for top, where in ((self.pop / "mail", "pop"), (self.imap, "imap")):
            for path in top.rglob("*"):
                if path.parent.name not in ("cur", "new") or "T" in path.name.partition(":2,")[2]:
                    continue
                try:
                    head = path.read_bytes()[:4000].decode("utf-8", "replace")
                except FileNotFoundError:
                    continue
                yield f"{where}:{path.parent.parent.name}", re.search(r"^Subject: (.*?)\r?$", head, re.M)[1]

    def sent(self):
        """How often each Message-ID was accepted for sending."""
        log = self.pop / "output.log"
        return collections.Counter(re.findall(r" <= .* id=(\S+)", log.read_text())) if log.exists() else {}

    def stop(self):
        self.process.stdin.close()
        self.process.wait()


class Run:
    """One start of the program, and what it has reported."""

    def __init__(self, number):
        self.lines, self.stored, self.messages, self.settled = [], [], [], threading.Event()
        self.moved = 0
        self.errors = TOP / f"errors-{number}.txt"
        read, write = os.pipe()
        os.write(write, SECRETS[0].encode() + b"\n")
        os.close(write)
        with open(self.errors, "wb") as errors:
            self.process = subprocess.Popen([PROGRAM, f"/PASSWORD_FD:{read}", "/NOLOGO"], stdin=subprocess.PIPE,
                                            stdout=subprocess.PIPE, stderr=errors, pass_fds=[read],
                                            env=ENVIRONMENT | {"QUIT_RUN": str(number)})
        os.close(read)
        self.reader = threading.Thread(target=self.read)
        self.reader.start()

    def read(self):
        for line in self.process.stdout:
            kind, _, rest = line.decode("utf-8", "replace").rstrip("\n").partition(" ")
            if kind == "message":
                self.messages.append(rest.split("|", 2))
            elif kind == "stored":
                self.stored.append(rest)
            elif kind == "moved":
                self.moved += int(rest)
            elif kind == "settled":
                self.settled.set()
            else:
                self.lines.append(f"{kind} {rest}")

    def tell(self, order):
        """Lets it "list" the local messages again, or "work"."""
        self.process.stdin.write(order[:1].encode())
        self.process.stdin.flush()

    def list(self):
        self.messages, self.settled = [], threading.Event()
        self.tell("list")
        return self.settled.wait(LIMIT)

    def end(self, how):
        start = time.monotonic()
        if how == "closed":
            self.process.send_signal(signal.SIGUSR1)
        elif how == "/EXIT":
            subprocess.run([PROGRAM, "/EXIT"], env=ENVIRONMENT, timeout=60, stdout=subprocess.DEVNULL)
        else:
            self.process.send_signal(signal.SIGTERM if how == "SIGTERM" else signal.SIGKILL)
        try:
            code = self.process.wait(LIMIT)
        except subprocess.TimeoutExpired:
            dump = subprocess.run(["gdb", "-p", str(self.process.pid), "-batch", "-ex", "thread apply all bt 25"],
                                  capture_output=True, text=True).stdout if shutil.which("gdb") else ""
            self.errors.with_suffix(".stacks").write_text(dump)
            self.process.kill()
            code = "hang"
        self.process.wait()
        self.reader.join()
        return code, time.monotonic() - start


def check(run, servers, stored):
    places = collections.defaultdict(list)
    for folder, number, subject in run.messages:
        places[subject].append(f"{folder} {number}")
    for where, subject in servers.messages():
        places[subject].append(where)
    bad = 0
    for subject in list(servers.delivered) + sorted(stored):
        if len(places[subject]) != 1:
            bad += 1
            if subject not in known:
                known.add(subject)
                problem(f"{subject!r} is in {places[subject]}")
        elif subject in known:
            known.remove(subject)
            report(f"{subject!r} is in order now")
    return bad


def search():
    needles = {}
    for text in SECRETS:
        needles[text.encode()] = text
        needles[text.encode("utf-16-le")] = text + " (UTF-16)"
        for shift in range(3):
            coded = base64.b64encode(b"\0" * shift + text.encode())
            # Only these characters are the same whatever is before and after the text.
            needles[coded[-(-shift * 8 // 6):(shift + len(text)) * 8 // 6]] = text + " (base64)"
    files = 0
    for top in (TOP / "home", TOP / "tmp", TOP / "run"):
        for path in top.rglob("*"):
            if not path.is_file() or path.is_symlink():
                continue
            files += 1
            contents = [path.read_bytes()]
            for start in re.finditer(rb"\x1f\x8b\x08|\x78[\x01\x5e\x9c\xda]|PK\x03\x04", contents[0]):
                for window in (31, 15, -15):
                    try:
                        contents.append(zlib.decompressobj(window).decompress(contents[0][start.start():start.start() + (1 << 16)]))
                    except zlib.error:
                        pass
            for needle, name in needles.items():
                if any(needle in content for content in contents):
                    problem(f"{path} holds {name}")
    report(f"searched {files} files for clear text")


TOP.mkdir(parents=True, exist_ok=True)
for name in ("home", "tmp", "run"):
    (TOP / name).mkdir(mode=0o700)
ENVIRONMENT = os.environ | {
    "HOME": str(TOP / "home"), "TMPDIR": str(TOP / "tmp"), "XDG_RUNTIME_DIR": str(TOP / "run"),
    "XDG_DATA_HOME": str(TOP / "home/data"), "XDG_CONFIG_HOME": str(TOP / "home/config"),
    "XDG_CACHE_HOME": str(TOP / "home/cache"), "QT_QPA_PLATFORM": os.environ.get("QT_QPA_PLATFORM", "offscreen"),
    "DBUS_SESSION_BUS_ADDRESS": "unix:path=/nonexistent", "DBUS_SYSTEM_BUS_ADDRESS": "unix:path=/nonexistent"}
known = set()
servers = Servers()
subprocess.run([PROGRAM, "setup", TOP / "home/data/velora/MAIL", *servers.ports], env=ENVIRONMENT, check=True)
stored, ends, moved = set(), collections.Counter(), 0
for _ in range(50):
    servers.deliver()
number = 0
while True:
    number += 1
    last = number > COUNT
    run = Run(number)
    early = not last and RANDOM.random() < 0.1
    if early:
        run.settled.wait(RANDOM.uniform(0, 3))
    else:
        if not run.settled.wait(SETTLE_LIMIT):
            problem(f"run {number} does not come to rest: {run.lines[-5:]}")
        # Interrupted moves to a server are finished a moment later.
        for _ in range(20):
            places = collections.Counter(subject for _, subject in servers.messages())
            places.update(subject for _, _, subject in run.messages)
            if all(places[subject] == 1 for subject in servers.delivered) or run.process.poll() is not None:
                break
            time.sleep(0.5)
            run.list()
        check(run, servers, stored)
        if not last:
            run.tell("work")
            end = time.monotonic() + RANDOM.uniform(0.2, 5)
            while time.monotonic() < end:
                servers.deliver()
                time.sleep(RANDOM.uniform(0, 0.1))
    how = "SIGTERM" if last else ("closed", "SIGTERM", "SIGKILL", "/EXIT", "SIGTERM", "SIGKILL")[number % 6]
    code, seconds = run.end(how)
    stored.update(run.stored)
    ends[how] += 1
    moved += run.moved
    errors = "\n".join(line for line in run.errors.read_text(errors="replace").splitlines()
                       if "This plugin does not support" not in line)
    report(f"{number}: {how}{' early' if early else ''} after {seconds:.1f} s, code {code}, {len(run.stored)} stored, "
           f"{len(servers.delivered)} delivered; {' | '.join(line for line in run.lines if 'TaskFinisher' not in line)[:600]}")
    if code == "hang":
        problem(f"run {number} did not end after {how}")
    elif code not in ((-9,) if how == "SIGKILL" else (0, -15, -10) if early else (0,)):
        problem(f"run {number} ended with {code} after {how}")
    if errors:
        problem(f"run {number} wrote: {errors[:1500]}")
    if last:
        break
for message, times in servers.sent().items():
    if times > 1:
        problem(f"{message} was sent {times} times")
report(f"{moved} messages moved, {sum(servers.sent().values())} sent, ends: {dict(ends)}")
search()
servers.stop()
report(f"{len(problems)} problems")
sys.exit(1 if problems else 0)
