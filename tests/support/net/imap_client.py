"""The other client of the IMAP tests: imap_client.py PORT USER PASSWORD, with a script on standard input."""
import imaplib
import re
import socket
import sys

imaplib._MAXLINE = 1 << 26
imap = imaplib.IMAP4("127.0.0.1", int(sys.argv[1]))
imap.sock.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
imap.login(sys.argv[2], sys.argv[3])


def ok(answer):
    assert answer[0] == "OK", answer
    return answer[1]


def text(subject, body="Hello"):
    return (f"From: Bob <bob@mail.test>\r\nTo: ann@mail.test\r\nSubject: {subject}\r\n"
            f"Date: Mon, 1 Jun 2026 12:00:00 +0000\r\n"
            f"Message-ID: <{subject}@mail.test>\r\n\r\n{body}\r\n").encode()


def no_id(body):
    return text("d", body).replace(b"Message-ID: <d@mail.test>\r\n", b"")


date = '"01-Jun-2026 12:00:00 +0000"'


def create(box):
    ok(imap.create(box))
    ok(imap.subscribe(box))


def add(box, *subjects, flags=None, **parts):
    for subject in subjects:
        ok(imap.append(box, flags, None, text(subject, **parts)))


def store(box, subject, change, flags):
    ok(imap.select(box))
    uids = ok(imap.uid("SEARCH", "SUBJECT", subject))[0].decode().replace(" ", ",")
    ok(imap.uid("STORE", uids, change, flags))


def mark(box, subject, *flags):
    store(box, subject, "+FLAGS", " ".join(flags))


def move(box, subject, target):
    ok(imap.select(box))
    ok(imap.uid("MOVE", ok(imap.uid("SEARCH", "SUBJECT", subject))[0].decode(), target))


def delete(box, subject):
    mark(box, subject, "\\Deleted")
    ok(imap.expunge())


def show(box):
    """Prints the subjects in sorted order, each with the initials of its flags: "a:FS b:"."""
    rows = []
    answer = imap.select(box, readonly=True)
    if answer[0] == "NO":
        print("(no such mailbox)", end="")
    elif int(ok(answer)[0]):
        for line in ok(imap.fetch("1:*", "(FLAGS ENVELOPE)")):
            envelope = re.search(rb'ENVELOPE \((?:NIL|"[^"]*") "([^"]*)"', line)
            if not envelope:  # The server also reports what another client changes just now.
                continue
            flags = sorted(flag.decode().lstrip("\\")[0] for flag in imaplib.ParseFlags(line) if flag != b"\\Recent")
            rows.append(envelope[1].decode() + ":" + "".join(flags))
    print(" ".join(sorted(rows)), end="")


def body(box, number):
    ok(imap.select(box, readonly=True))
    return next(part[1] for part in ok(imap.fetch(str(number), "(BODY.PEEK[])")) if isinstance(part, tuple))


exec(sys.stdin.read())
