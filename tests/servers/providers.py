"""A stand-in for the mail servers of large providers: providers.py PROFILE IMAP-PORT SMTP-PORT CONTROL-PORT

It has one account and accepts any password. A script sent to the control port acts as the user's phone, or changes
what the server does. It is written in Python and may use all names below; what it prints is sent back.
"""
import asyncio
import contextlib
import dataclasses
import email
import email.header
import email.policy
import html
import io
import itertools
import random
import re
import sys
import time
import traceback
import urllib.parse
from email.utils import getaddresses


@dataclasses.dataclass
class Profile:
    greeting: str
    capabilities: str  # before the login
    extensions: str  # after the login
    mailboxes: dict  # names and attributes
    sent: str
    trash: str
    delimiter: str = "/"
    files_sent: bool = True  # puts what is sent through its SMTP server into the Sent folder
    has_labels: bool = False  # a message is one object, however many mailboxes show it
    estimates_sizes: bool = False
    keeps_keywords: bool = True
    refuses_logins: bool = False  # if there are too many connections; otherwise it hangs up
    connections: int = 10
    window: int | None = None  # only so many of the latest messages of a mailbox are visible
    quota: int | None = None


PROFILES = {
    "gmail": Profile(
        greeting="Gimap ready for requests from 10.0.0.1 x17mb",
        capabilities="IMAP4rev1 UNSELECT IDLE NAMESPACE QUOTA ID XLIST CHILDREN X-GM-EXT-1 XYZZY SASL-IR "
                     "AUTH=XOAUTH2 AUTH=PLAIN AUTH=PLAIN-CLIENTTOKEN AUTH=OAUTHBEARER",
        extensions="IMAP4rev1 UNSELECT IDLE NAMESPACE QUOTA ID XLIST CHILDREN X-GM-EXT-1 UIDPLUS COMPRESS=DEFLATE "
                   "ENABLE MOVE CONDSTORE ESEARCH UTF8=ACCEPT LIST-EXTENDED LIST-STATUS LITERAL- SPECIAL-USE "
                   "APPENDLIMIT=35651584",
        mailboxes={
            "INBOX": "\\HasNoChildren",
            "Work": "\\HasNoChildren",
            "[Gmail]": "\\HasChildren \\Noselect",
            "[Gmail]/Alle Nachrichten": "\\All \\HasNoChildren",
            "[Gmail]/Entw&APw-rfe": "\\Drafts \\HasNoChildren",
            "[Gmail]/Gesendet": "\\HasNoChildren \\Sent",
            "[Gmail]/Markiert": "\\Flagged \\HasNoChildren",
            "[Gmail]/Papierkorb": "\\HasNoChildren \\Trash",
            "[Gmail]/Spam": "\\HasNoChildren \\Junk",
            "[Gmail]/Wichtig": "\\HasNoChildren \\Important",
        },
        sent="[Gmail]/Gesendet",
        trash="[Gmail]/Papierkorb",
        has_labels=True,
        refuses_logins=True,
        connections=15,
    ),
    "exchange": Profile(
        greeting="The Microsoft Exchange IMAP4 service is ready. [QgBZADIA]",
        capabilities="IMAP4 IMAP4rev1 AUTH=PLAIN AUTH=XOAUTH2 SASL-IR UIDPLUS ID UNSELECT CHILDREN IDLE NAMESPACE "
                     "LITERAL+",
        extensions="IMAP4 IMAP4rev1 AUTH=PLAIN AUTH=XOAUTH2 SASL-IR UIDPLUS MOVE ID UNSELECT CLIENTACCESSRULES "
                   "CLIENTNETWORKPRESENCELOCATION BACKENDAUTHENTICATE CHILDREN IDLE NAMESPACE LITERAL+",
        mailboxes={
            "Archive": "\\HasNoChildren",
            "Calendar": "\\HasChildren",
            "Calendar/Birthdays": "\\HasNoChildren",
            "Contacts": "\\HasNoChildren",
            "Conversation History": "\\HasNoChildren",
            "Deleted Items": "\\HasNoChildren \\Trash",
            "Drafts": "\\HasNoChildren \\Drafts",
            "INBOX": "\\Marked \\HasNoChildren",
            "Junk Email": "\\HasNoChildren \\Junk",
            "Notes": "\\HasNoChildren",
            "Outbox": "\\HasNoChildren",
            "Sent Items": "\\HasNoChildren \\Sent",
            "Tasks": "\\HasNoChildren",
            "Work": "\\HasNoChildren",
        },
        sent="Sent Items",
        trash="Deleted Items",
        estimates_sizes=True,
        keeps_keywords=False,
        connections=20,
    ),
    "yahoo": Profile(
        greeting="[CAPABILITY IMAP4rev1 SASL-IR AUTH=PLAIN AUTH=XOAUTH2 ID MOVE NAMESPACE XYMHIGHESTMODSEQ UIDPLUS "
                 "LITERAL+ CHILDREN] IMAP4rev1 Hello",
        capabilities="IMAP4rev1 SASL-IR AUTH=PLAIN AUTH=XOAUTH2 ID MOVE NAMESPACE XYMHIGHESTMODSEQ UIDPLUS LITERAL+ "
                     "CHILDREN",
        extensions="IMAP4rev1 ID MOVE NAMESPACE XYMHIGHESTMODSEQ UIDPLUS LITERAL+ CHILDREN X-MSG-EXT UNSELECT OBJECTID",
        mailboxes={
            "Archive": "\\Archive \\HasNoChildren",
            "Bulk": "\\Junk \\HasNoChildren",
            "Draft": "\\Drafts \\HasNoChildren",
            "Inbox": "\\HasNoChildren",
            "Sent": "\\Sent \\HasNoChildren",
            "Trash": "\\Trash \\HasNoChildren",
            "Work": "\\HasNoChildren",
        },
        sent="Sent",
        trash="Trash",
        connections=5,
        window=1000,
    ),
    "icloud": Profile(
        greeting="[CAPABILITY XAPPLEPUSHSERVICE IMAP4 IMAP4rev1 SASL-IR AUTH=ATOKEN AUTH=PTOKEN] iSCREAM ready to rumble",
        capabilities="XAPPLEPUSHSERVICE IMAP4 IMAP4rev1 SASL-IR AUTH=ATOKEN AUTH=PLAIN",
        extensions="XAPPLEPUSHSERVICE IMAP4 IMAP4rev1 ACL QUOTA LITERAL+ NAMESPACE UIDPLUS CHILDREN BINARY UNSELECT "
                   "SORT CATENATE URLAUTH LANGUAGE ESEARCH ESORT THREAD=ORDEREDSUBJECT THREAD=REFERENCES "
                   "CONTEXT=SEARCH CONTEXT=SORT WITHIN SASL-IR SEARCHRES XSENDER X-NETSCAPE XSERVERINFO X-SUN-SORT "
                   "ANNOTATE-EXPERIMENT-1 X-UNAUTHENTICATE X-SUN-IMAP X-ANNOTATEMORE XUM1 ID IDLE",
        mailboxes=dict.fromkeys(
            ["INBOX", "Archive", "Deleted Messages", "Drafts", "Junk", "Notes", "Sent Messages", "Work"],
            "\\HasNoChildren"),
        sent="Sent Messages",
        trash="Deleted Messages",
    ),
    "zoho": Profile(
        greeting="IMAP4 Server (Zoho Mail IMAP4rev1 Server version 1.0)",
        capabilities="IMAP4rev1 UNSELECT CHILDREN XLIST NAMESPACE IDLE MOVE ID AUTH=PLAIN SASL-IR ESEARCH",
        extensions="IMAP4rev1 UNSELECT CHILDREN XLIST NAMESPACE IDLE MOVE ID AUTH=PLAIN SASL-IR ESEARCH",
        mailboxes={
            "INBOX": "\\HasNoChildren",
            "Drafts": "\\Drafts \\HasNoChildren",
            "Templates": "\\HasNoChildren",
            "Snoozed": "\\HasNoChildren",
            "Sent": "\\Sent \\HasNoChildren",
            "Spam": "\\Junk \\HasNoChildren",
            "Trash": "\\Trash \\HasNoChildren",
            "Newsletter": "\\HasNoChildren",
            "Notification": "\\HasNoChildren",
            "Work": "\\HasNoChildren",
        },
        sent="Sent",
        trash="Trash",
    ),
    # A small provider with an unchanged Dovecot.
    "small": Profile(
        greeting="Dovecot ready.",
        capabilities="IMAP4rev1 SASL-IR LITERAL+ ID ENABLE IDLE AUTH=PLAIN",
        extensions="IMAP4rev1 SASL-IR LITERAL+ ID ENABLE IDLE CHILDREN NAMESPACE UIDPLUS UNSELECT MOVE SPECIAL-USE "
                   "QUOTA",
        mailboxes={
            "INBOX": "\\HasChildren",
            "INBOX.Drafts": "\\HasNoChildren \\Drafts",
            "INBOX.Junk": "\\HasNoChildren \\Junk",
            "INBOX.Sent": "\\HasNoChildren \\Sent",
            "INBOX.Trash": "\\HasNoChildren \\Trash",
            "INBOX.Work": "\\HasNoChildren",
        },
        sent="INBOX.Sent",
        trash="INBOX.Trash",
        delimiter=".",
        files_sent=False,
    ),
}


# The account.

class Message:
    def __init__(self, raw):
        self.raw = raw
        self.date = time.time()
        self.id = (email.message_from_bytes(raw)["Message-ID"] or "").strip()
        self.size = len(raw) + (random.Random(raw).randint(50, 900) if profile.estimates_sizes else 0)
        self.flags = set()  # those that all labels share


class Entry:
    """A message in one mailbox."""

    def __init__(self, uid, message):
        self.uid = uid
        self.message = message
        self.flags = set()
        self.revision = 0

    def all_flags(self):
        return self.flags | self.message.flags

    def change(self, add=(), remove=()):
        for flag in {*add, *remove}:
            flags = self.message.flags if profile.has_labels and flag != "\\Deleted" else self.flags
            (flags.add if flag in add else flags.discard)(flag)
        for box in mailboxes:
            for entry in box.entries:
                if entry is self or (profile.has_labels and entry.message is self.message):
                    entry.revision += 1
                    box.changes += 1


class Mailbox:
    def __init__(self, name, attributes="\\HasNoChildren", subscribed=True):
        self.name = name
        self.attributes = attributes
        self.subscribed = subscribed
        self.rights = "lrswipkxtea"
        self.validity = 7
        self.next = 1
        self.entries = []
        self.changes = 1  # of flags

    def visible(self):
        return self.entries[-profile.window:] if profile.window else list(self.entries)

    def add(self, message, flags=()):
        """Returns the entry, which is an old one if the message has this label already."""
        for entry in self.entries:
            if profile.has_labels and entry.message is message:
                return entry
        entry = Entry(self.next, message)
        self.next += 1
        self.entries.append(entry)
        entry.change(add=flags)
        return entry

    def expunge(self, wanted=lambda uid: True):
        self.entries = [each for each in self.entries if "\\Deleted" not in each.flags or not wanted(each.uid)]


profile = PROFILES[sys.argv[1]]
mailboxes = [Mailbox(*each) for each in profile.mailboxes.items()]
sent_mail = []  # what was sent through SMTP
interruptions = []  # see refuse and cut
log = []  # the lines of all IMAP connections
is_away = False


def find_mailbox(name):
    for box in mailboxes:
        if box.name == name or box.name.upper() == name.upper() == "INBOX":
            return box
    return None


def with_attribute(name):
    return next((box for box in mailboxes if name in box.attributes.split()), None)


def add_message(box, message, flags=()):
    entry = box.add(message, flags)
    everything = with_attribute("\\All")
    if everything and not is_outside(box):
        everything.add(message)
    return entry


def is_outside(box):
    """With labels, a message in one of these has no other label."""
    return box in (find_mailbox(profile.trash), with_attribute("\\Junk"))


def copy_entry(source, entry, target):
    if profile.has_labels and is_outside(target):
        for box in mailboxes:
            if box is not target:
                box.entries = [each for each in box.entries if each.message is not entry.message]
    if profile.has_labels and is_outside(source) and not is_outside(target):
        source.entries.remove(entry)
    return add_message(target, entry.message, entry.flags)


def move_entry(source, entry, target):
    copy = copy_entry(source, entry, target)
    if entry in source.entries:
        source.entries.remove(entry)
    return copy


def is_full():
    size = sum(len(entry.message.raw) for box in mailboxes for entry in box.entries)
    return profile.quota is not None and size > profile.quota


def uid_code(name, *values):
    """Returns the response code, which needs UIDPLUS."""
    return f"[{' '.join(map(str, (name, *values)))}] " if "UIDPLUS" in profile.extensions else ""


# For scripts: what the user does on the phone, and what else happens at the provider.

def text(subject, body="Hello", sender="Bob <bob@mail.test>", headers=""):
    return (f"From: {sender}\r\nTo: ann@mail.test\r\nSubject: {subject}\r\nDate: Mon, 1 Jun 2026 12:00:00 +0000\r\n"
            f"Message-ID: <{subject}@mail.test>\r\n{headers}\r\n{body}\r\n").encode()


def add(name, *subjects, flags=(), **parts):
    for subject in subjects:
        add_message(find_mailbox(name), Message(text(subject, **parts)), flags)


def find(name, subject):
    line = f"Subject: {subject}\r\n".encode()
    return next(entry for entry in find_mailbox(name).entries
                if line in entry.message.raw and "\\Deleted" not in entry.flags)


def move(name, subject, target):
    move_entry(find_mailbox(name), find(name, subject), find_mailbox(target))


def delete(name, subject):
    move(name, subject, profile.trash)


def mark(name, subject, *flags):
    find(name, subject).change(add=flags)


def unmark(name, subject, *flags):
    find(name, subject).change(remove=flags)


def create(name):
    mailboxes.append(Mailbox(name))


def show(name):
    """Prints the subjects in sorted order, each with the initials of its flags: "a:FS b:"."""
    rows = []
    for entry in find_mailbox(name).entries:
        subject = email.message_from_bytes(entry.message.raw)["Subject"]
        rows.append(f"{subject}:" + "".join(sorted(flag.strip("\\$")[0] for flag in entry.all_flags())))
    print(" ".join(sorted(rows)), end="")


def refuse(command, answer, times=1):
    """The next commands of this name, such as "UID FETCH", get this answer and do nothing."""
    interruptions.extend([(command, answer)] * times)


def cut(command):
    """The connection breaks when the next command of this name has been carried out, before its answer."""
    interruptions.append((command, None))


def leave():
    """The IMAP server cannot be reached until come_back."""
    global is_away
    is_away = True
    for session in Session.sessions:
        session.writer.close()


def come_back():
    global is_away
    is_away = False


def take_interruption(command):
    for each in interruptions:
        if each[0] == command:
            interruptions.remove(each)
            return each
    return None


# The answers to FETCH.

def quoted(value):
    if value is None:
        return b"NIL"
    value = str(value).encode("utf-8", "replace")
    if re.search(rb'["\\\r\n\x7f-\xff]', value):
        return b"{%d}\r\n" % len(value) + value
    return b'"' + value + b'"'


def listed(items):
    return b"(" + b" ".join(items) + b")" if items else b"NIL"


def header(part, name):
    value = part.get(name)
    return None if value is None else re.sub(r"\r?\n\s*", " ", str(value))


def addresses(value):
    people = [(name, *address.partition("@")[::2]) for name, address in getaddresses([value or ""])]
    return b"(" + b"".join(
        listed([quoted(name or None), b"NIL", quoted(user), quoted(host)])
        for name, user, host in people) + b")" if any(user for _, user, _ in people) else b"NIL"


def envelope(part):
    sender = header(part, "From")
    return listed([
        quoted(header(part, "Date")),
        quoted(header(part, "Subject")),
        *(addresses(header(part, name) or sender) for name in ("From", "Sender", "Reply-To")),
        *(addresses(header(part, name)) for name in ("To", "Cc", "Bcc")),
        quoted(header(part, "In-Reply-To")),
        quoted(header(part, "Message-ID")),
    ])


def split(raw):
    head, _, body = raw.partition(b"\r\n\r\n")
    return head + b"\r\n\r\n", body


def parameters(part, name):
    words = []
    for key, value in (part.get_params(header=name) or [])[1:]:
        if isinstance(value, tuple):  # an encoded one with its charset and language
            key, value = key + "*", "{}'{}'{}".format(*value[:2], urllib.parse.quote(value[2], encoding="latin-1"))
        words += [quoted(key), quoted(value)]
    return listed(words)


def structure(part):
    if part.get_content_maintype() == "multipart":
        return (b"(" + b"".join(map(structure, part.get_payload())) + b" " + quoted(part.get_content_subtype()) + b" "
                + parameters(part, "Content-Type") + b" NIL NIL)")
    body = split(part.as_bytes(policy=email.policy.SMTP))[1]
    fields = [quoted(part.get_content_maintype()), quoted(part.get_content_subtype()),
              parameters(part, "Content-Type"), quoted(part.get("Content-ID")), b"NIL",
              quoted(part.get("Content-Transfer-Encoding") or "7BIT"), b"%d" % len(body)]
    if part.get_content_type() == "message/rfc822":
        fields += [envelope(part.get_payload(0)), structure(part.get_payload(0))]
    if part.get_content_maintype() in ("text", "message"):
        fields.append(b"%d" % body.count(b"\n"))
    disposition = part.get_content_disposition()
    fields += [b"NIL", listed([quoted(disposition), parameters(part, "Content-Disposition")] if disposition else []),
               b"NIL"]
    return listed(fields)


def section(raw, name):
    if name == "":
        return raw
    path, _, what = name.rpartition(".") if not name[-1].isdigit() else (name, "", "BODY")
    part = email.message_from_bytes(raw)
    for number in filter(None, path.split(".")):
        if part.is_multipart() and int(number) <= len(part.get_payload()):
            part = part.get_payload(int(number) - 1)
        elif number != "1":
            return b""
    head, body = split(part.as_bytes(policy=email.policy.SMTP) if path else raw)
    return head if what in ("HEADER", "MIME") else body


def fetched(entry, items):
    """Returns the values of the items, and reads the message if they ask for its text."""
    message = entry.message
    parsed = email.message_from_bytes(message.raw)
    values = []
    for item in [each.decode().upper() for each in items]:
        if item == "UID":
            value = b"%d" % entry.uid
        elif item == "FLAGS":
            value = b"(" + " ".join(sorted(entry.all_flags())).encode() + b")"
        elif item == "RFC822.SIZE":
            value = b"%d" % message.size
        elif item == "INTERNALDATE":
            value = time.strftime('"%d-%b-%Y %H:%M:%S +0000"', time.gmtime(message.date)).encode()
        elif item == "ENVELOPE":
            value = envelope(parsed)
        elif item == "BODYSTRUCTURE":
            value = structure(parsed)
        else:
            peek, name, first, count = re.fullmatch(r"BODY(\.PEEK)?\[(.*)\](?:<(\d+)\.(\d+)>)?", item).groups()
            data = section(message.raw, name)
            item = f"BODY[{name}]"
            if first:
                data = data[int(first):int(first) + int(count)]
                item += f"<{first}>"
            value = b"{%d}\r\n" % len(data) + data
            if not peek:
                entry.change(add=["\\Seen"])
        values.append(item.encode() + b" " + value)
    return b" ".join(values)


# The IMAP connections.

def decoded(value):
    return str(email.header.make_header(email.header.decode_header(value or "")))


def searched(raw, with_header):
    """Returns the text of a message as a reader sees it, without the source of HTML."""
    message = email.message_from_bytes(raw)
    texts = [f"{name}: {decoded(value)}" for name, value in message.items()] if with_header else []
    for part in message.walk():
        if part.get_content_maintype() == "text":
            text = part.get_payload(decode=True).decode(part.get_content_charset("utf-8"), "replace")
            texts.append(html.unescape(re.sub("<[^>]*>", " ", text)) if part.get_content_subtype() == "html" else text)
    return "\n".join(texts)


def matcher(numbers, highest):
    ranges = []
    for each in numbers.decode().replace("*", str(highest)).split(","):
        first, _, last = each.partition(":")
        ranges.append(sorted((int(first), int(last or first))))
    return lambda number: any(first <= number <= last for first, last in ranges)


def criterion(words):
    """Takes one search key from the words, and returns its test of a sequence number and an entry."""
    word = words.pop(0)
    if isinstance(word, list):
        tests = []
        while word:
            tests.append(criterion(word))
        return lambda number, entry: all(test(number, entry) for test in tests)
    key = word.decode().upper()
    flags = {"SEEN", "FLAGGED", "ANSWERED", "DELETED", "DRAFT"}
    if key == "ALL":
        return lambda number, entry: True
    if key == "NOT":
        test = criterion(words)
        return lambda number, entry: not test(number, entry)
    if key == "OR":
        first, second = criterion(words), criterion(words)
        return lambda number, entry: first(number, entry) or second(number, entry)
    if key.removeprefix("UN") in flags:
        flag = "\\" + key.removeprefix("UN").capitalize()
        return lambda number, entry: (flag in entry.all_flags()) != key.startswith("UN")
    if key == "UID":
        test = matcher(words.pop(0), 1 << 32)
        return lambda number, entry: test(entry.uid)
    if key in ("KEYWORD", "UNKEYWORD"):
        flag = words.pop(0).decode()
        return lambda number, entry: (flag in entry.all_flags()) == (key == "KEYWORD")
    if key in ("TEXT", "BODY", "SUBJECT", "FROM", "TO", "CC", "BCC"):
        wanted = words.pop(0).decode("utf-8", "replace").lower()

        def contains(number, entry):
            raw = entry.message.raw
            return wanted in (searched(raw, key == "TEXT") if key in ("TEXT", "BODY")
                              else decoded(header(email.message_from_bytes(raw), key))).lower()
        return contains
    if key == "HEADER":
        name, value = words.pop(0).decode(), words.pop(0).decode().lower()
        return lambda number, entry: value in (header(email.message_from_bytes(entry.message.raw), name) or "").lower()
    test = matcher(word, 1 << 32)
    return lambda number, entry: test(number)


def parse(line, literals):
    """Returns the words of a command. A parenthesised list becomes a list."""
    words, outer = [], []
    token = rb'\s*(?:(\()|(\))|"((?:[^"\\]|\\.)*)"|\0(\d+)\0|([\w.]+\[[^\]]*\](?:<[\d.]+>)?|[^\s()]+))'
    for match in re.finditer(token, line):
        opening, closing, string, literal, atom = match.groups()
        if opening:
            outer.append(words)
            words = []
        elif closing:
            outer[-1].append(words)
            words = outer.pop()
        else:
            words.append(re.sub(rb"\\(.)", rb"\1", string) if string is not None else literals[int(literal)] if literal
                         else atom)
    return words


class Session:
    sessions = []
    numbers = itertools.count(1)

    def __init__(self, reader, writer):
        self.reader = reader
        self.writer = writer
        self.number = next(self.numbers)
        self.box = None
        self.view = []  # the entries that the client knows, each with the revision of its flags
        self.is_logged_in = False
        self.is_idle = False

    def send(self, line):
        line = line if isinstance(line, bytes) else line.encode()
        log.append(f"{self.number} S: {line[:300].decode('latin-1')}")
        self.writer.write(line + b"\r\n")

    def report_changes(self):
        """Tells the client what has happened in its mailbox."""
        if not self.box:
            return
        now = self.box.visible()
        present = set(map(id, now))
        for index in reversed(range(len(self.view))):
            if id(self.view[index][0]) not in present:
                del self.view[index]
                self.send(f"* {index + 1} EXPUNGE")
        known = {id(entry) for entry, _ in self.view}
        for index, (entry, revision) in enumerate(self.view):
            if revision != entry.revision:
                self.send_flags(index)
        added = [[entry, entry.revision] for entry in now if id(entry) not in known]
        if added:
            self.view += added
            self.send(f"* {len(self.view)} EXISTS")

    def send_flags(self, index):
        entry = self.view[index][0]
        self.view[index][1] = entry.revision
        self.send(f"* {index + 1} FETCH (UID {entry.uid} FLAGS ({' '.join(sorted(entry.all_flags()))}))")

    async def read_command(self):
        line, literals = b"", []
        while True:
            text = await self.reader.readline()
            if not text:
                raise ConnectionResetError
            text = text.rstrip(b"\r\n")
            line += text
            literal = re.search(rb"\{(\d+)(\+?)\}$", text)
            if not literal:
                break
            if not literal[2]:
                self.send("+ Ready")
            line = line[:-len(literal[0])] + b"\0%d\0" % len(literals)
            literals.append(await self.reader.readexactly(int(literal[1])))
        log.append(f"{self.number} C: {line[:300].decode('latin-1')}")
        return parse(line, literals)

    async def run(self):
        if len(self.sessions) > profile.connections and not profile.refuses_logins:
            self.send("* BYE Maximum number of connections from user+IP exceeded")
            return
        self.send("* OK " + profile.greeting)
        while True:
            await self.writer.drain()
            tag, command, *words = await self.read_command()
            command = command.decode().upper()
            if command == "UID":
                command += " " + words.pop(0).decode().upper()
            interruption = take_interruption(command)
            if interruption and interruption[1]:
                answer = interruption[1]
            else:
                answer = self.carry_out(command, words)
                if command == "IDLE":
                    await self.reader.readline()
                    self.is_idle = False
            if interruption and not interruption[1]:
                return
            if command not in ("FETCH", "STORE", "SEARCH", "SELECT"):
                self.report_changes()
            self.send(tag + b" " + answer.encode())
            if command == "LOGOUT":
                return
            Session.publish()

    @classmethod
    def publish(cls):
        for session in cls.sessions:
            if session.is_idle:
                session.report_changes()

    def carry_out(self, command, words):
        name = command.lower().replace("uid ", "")
        function = getattr(self, "do_" + name, None)
        if not function:
            return "BAD Unknown command"
        if name in ("fetch", "store", "search", "copy", "move", "expunge", "close", "unselect") and not self.box:
            return "BAD Command received in Invalid state."
        if name in ("fetch", "store", "search", "copy", "move", "expunge"):
            return function(words, command.startswith("UID "))
        return function(words)

    def do_capability(self, words):
        self.send("* CAPABILITY " + (profile.extensions if self.is_logged_in else profile.capabilities))
        return "OK Success"

    def do_logout(self, words):
        self.send("* BYE LOGOUT Requested")
        return "OK Success"

    def do_login(self, words):
        if len(self.sessions) > profile.connections:
            return "NO [ALERT] Too many simultaneous connections. (Failure)"
        self.is_logged_in = True
        return "OK authenticated (Success)"

    def do_noop(self, words):
        return "OK Success"

    do_check = do_noop

    def do_idle(self, words):
        self.send("+ idling")
        self.report_changes()
        self.is_idle = True
        return "OK IDLE terminated (Success)"

    def do_namespace(self, words):
        prefix = "INBOX." if profile.delimiter == "." else ""
        self.send(f'* NAMESPACE (("{prefix}" "{profile.delimiter}")) NIL NIL')
        return "OK Success"

    def do_myrights(self, words):
        name = words[0].decode()
        self.send(f'* MYRIGHTS "{name}" {find_mailbox(name).rights}')
        return "OK Success"

    def do_list(self, words, verb="LIST"):
        special = verb == "LIST" and isinstance(words[0], list)
        reference, pattern = [word.decode() for word in words[special:special + 2]]
        if reference + pattern == "":
            self.send(f'* {verb} (\\Noselect) "{profile.delimiter}" ""')
            return "OK Success"
        pattern = re.escape(reference + pattern).replace(r"\*", ".*").replace("%", f"[^{profile.delimiter}]*")
        for box in mailboxes:
            if re.fullmatch(pattern, box.name, re.I if pattern.upper() == "INBOX" else 0) and (
                    verb == "LIST" or box.subscribed):
                self.send(f'* {verb} ({box.attributes}) "{profile.delimiter}" "{box.name}"')
        return "OK Success"

    def do_lsub(self, words):
        return self.do_list(words, "LSUB")

    def do_status(self, words):
        box = find_mailbox(words[0].decode())
        if not box or "\\Noselect" in box.attributes:
            return "NO [NONEXISTENT] Unknown Mailbox (Failure)"
        entries = box.visible()
        values = {
            "MESSAGES": len(entries),
            "RECENT": 0,
            "UIDNEXT": box.next,
            "UIDVALIDITY": box.validity,
            "HIGHESTMODSEQ": box.changes,
            "UNSEEN": sum("\\Seen" not in entry.all_flags() for entry in entries),
        }
        wanted = " ".join(f"{item.decode()} {values[item.decode().upper()]}" for item in words[1])
        self.send(f'* STATUS "{box.name}" ({wanted})')
        return "OK Success"

    def do_select(self, words):
        self.box = find_mailbox(words[0].decode())
        if self.box and "\\Noselect" in self.box.attributes:
            self.box = None
        if not self.box:
            return "NO [NONEXISTENT] Unknown Mailbox (Failure)"
        self.view = [[entry, entry.revision] for entry in self.box.visible()]
        flags = "\\Answered \\Flagged \\Draft \\Deleted \\Seen"
        self.send(f"* FLAGS ({flags})")
        permanent = flags + (" \\*" if profile.keeps_keywords else " $MDNSent")
        self.send(f"* OK [PERMANENTFLAGS ({permanent})] Flags permitted.")
        self.send(f"* OK [UIDVALIDITY {self.box.validity}] UIDs valid.")
        self.send(f"* {len(self.view)} EXISTS")
        self.send("* 0 RECENT")
        self.send(f"* OK [UIDNEXT {self.box.next}] Predicted next UID.")
        if "CONDSTORE" in profile.extensions:
            self.send(f"* OK [HIGHESTMODSEQ {self.box.changes}]")
        return "OK [READ-WRITE] selected. (Success)"

    do_examine = do_select

    def do_unselect(self, words):
        self.box = None
        return "OK Success"

    def do_close(self, words):
        self.box.expunge()
        return self.do_unselect(words)

    def do_subscribe(self, words, subscribed=True):
        box = find_mailbox(words[0].decode())
        if not box:
            return "NO [NONEXISTENT] Unknown Mailbox (Failure)"
        box.subscribed = subscribed
        return "OK Success"

    def do_unsubscribe(self, words):
        return self.do_subscribe(words, False)

    def do_create(self, words):
        name = words[0].decode()
        if find_mailbox(name):
            return "NO [ALREADYEXISTS] Duplicate folder name (Failure)"
        if profile.delimiter == "." and not name.startswith("INBOX."):
            return "NO Invalid mailbox name: it must begin with INBOX."
        mailboxes.append(Mailbox(name, subscribed=False))
        return "OK Success"

    def do_delete(self, words):
        mailboxes.remove(find_mailbox(words[0].decode()))
        return "OK Success"

    def do_rename(self, words):
        find_mailbox(words[0].decode()).name = words[1].decode()
        return "OK Success"

    def do_append(self, words):
        box = find_mailbox(words[0].decode())
        if is_full():
            return "NO [OVERQUOTA] Quota exceeded (mailbox for user is full)"
        if not box:
            return "NO [TRYCREATE] Unknown Mailbox (Failure)"
        message = Message(words[-1])
        if profile.has_labels and message.id:
            same = (entry.message for each in mailboxes for entry in each.entries if entry.message.id == message.id)
            message = next(same, message)
        flags = [flag.decode() for flag in words[1]] if isinstance(words[1], list) else []
        return f"OK {uid_code('APPENDUID', box.validity, add_message(box, message, flags).uid)}(Success)"

    def chosen(self, numbers, by_uid):
        """Returns the places in the view of the messages that a command names."""
        highest = (self.view[-1][0].uid if by_uid else len(self.view)) if self.view else 0
        test = matcher(numbers, highest)
        return [index for index, (entry, _) in enumerate(self.view) if test(entry.uid if by_uid else index + 1)]

    def do_search(self, words, by_uid):
        if words[0].upper() == b"CHARSET":
            del words[:2]
        test = criterion([words])
        found = [entry.uid if by_uid else number
                 for number, (entry, _) in enumerate(self.view, 1) if test(number, entry)]
        self.send(" ".join(["* SEARCH", *map(str, found)]))
        return "OK SEARCH completed (Success)"

    def do_fetch(self, words, by_uid):
        items = words[1] if isinstance(words[1], list) else [words[1]]
        if by_uid and b"UID" not in items:
            items.insert(0, b"UID")
        for index in self.chosen(words[0], by_uid):
            entry = self.view[index][0]
            if b"FLAGS" in items:
                self.view[index][1] = entry.revision
            self.send(b"* %d FETCH (" % (index + 1) + fetched(entry, items) + b")")
        return "OK Success"

    def do_store(self, words, by_uid):
        mode = words[1].decode().upper()
        flags = [flag.decode() for flag in (words[2] if isinstance(words[2], list) else words[2:])]
        if not profile.keeps_keywords and any(flag[0] != "\\" for flag in flags):
            return "BAD Command Argument Error. 11"
        for index in self.chosen(words[0], by_uid):
            self.view[index][0].change(**{"remove" if mode[0] == "-" else "add": flags})
            self.view[index][1] = self.view[index][0].revision
            if "SILENT" not in mode:
                self.send_flags(index)
        if profile.has_labels:  # A message that is marked as deleted loses the label at once.
            self.box.expunge()
        return "OK Success"

    def do_expunge(self, words, by_uid):
        if by_uid and "UIDPLUS" not in profile.extensions:
            return "BAD Unknown command"
        self.box.expunge(matcher(words[0], 1 << 32) if by_uid else lambda uid: True)
        return "OK Success"

    def do_copy(self, words, by_uid, transfer=copy_entry):
        target = find_mailbox(words[1].decode())
        if transfer is copy_entry and is_full():
            return "NO [OVERQUOTA] Quota exceeded (mailbox for user is full)"
        if not target:
            return "NO [TRYCREATE] Unknown Mailbox (Failure)"
        entries = [self.view[index][0] for index in self.chosen(words[0], by_uid)]
        entries = [entry for entry in entries if entry in self.box.entries]
        if not entries:
            return "OK No messages"
        copies = [transfer(self.box, entry, target) for entry in entries]
        sets = [",".join(str(entry.uid) for entry in each) for each in (entries, copies)]
        code = uid_code("COPYUID", target.validity, *sets)
        if transfer is copy_entry:
            return f"OK {code}(Success)"
        self.send(f"* OK {code}")
        return "OK (Success)"

    def do_move(self, words, by_uid):
        return self.do_copy(words, by_uid, move_entry)


async def serve_imap(reader, writer):
    if is_away:
        writer.close()
        return
    session = Session(reader, writer)
    Session.sessions.append(session)
    try:
        await session.run()
    except (ConnectionError, asyncio.IncompleteReadError):
        pass
    finally:
        Session.sessions.remove(session)
        writer.close()


# The SMTP connections, and the scripts.

async def serve_smtp(reader, writer):
    def answer(line):
        writer.write(line.encode() + b"\r\n")

    answer("220 ready")
    while line := (await reader.readline()).strip().upper():
        interruption = take_interruption(line.split()[0].decode())
        if interruption:
            answer(interruption[1])
        elif line.startswith(b"EHLO"):
            answer("250-hello\r\n250-SIZE 35882577\r\n250-8BITMIME\r\n250 AUTH PLAIN")
        elif line.startswith(b"AUTH"):
            if line == b"AUTH PLAIN":
                answer("334 ")
                await reader.readline()
            answer("235 ok")
        elif line == b"DATA":
            answer("354 go")
            raw = b""
            while (line := await reader.readline()) != b".\r\n":
                if not line:  # The client has gone.
                    return writer.close()
                raw += line.removeprefix(b".")
            sent_mail.append(raw)
            if profile.files_sent:
                add_message(find_mailbox(profile.sent), Message(raw), ["\\Seen"])
                Session.publish()
            answer("250 ok")
        elif line == b"QUIT":
            answer("221 bye")
            break
        else:
            answer("250 ok")
    writer.close()


async def serve_script(reader, writer):
    script = await reader.read()
    output = io.StringIO()
    with contextlib.redirect_stdout(output):
        try:
            exec(script, globals())
            Session.publish()
        except Exception:
            print("FAILED " + traceback.format_exc())
    writer.write(output.getvalue().encode())
    writer.close()


async def main():
    servers = [
        await asyncio.start_server(serve, "127.0.0.1", int(port), limit=1 << 26)
        for serve, port in zip((serve_imap, serve_smtp, serve_script), sys.argv[2:])
    ]
    await asyncio.gather(*(server.serve_forever() for server in servers))


if __name__ == "__main__":
    asyncio.run(main())
