#!/usr/bin/python3
"""Reads the replies and forwards of varied messages with Python's email package.

    check_replies.py PATH-OF-make_replies [COUNT]

Prints each difference, and the time taken by replies to texts of 5 MB.
"""

import email
import email.policy
import encodings.aliases
import html
import pathlib
import random
import re
import subprocess
import sys
import tempfile
from email.headerregistry import Address
from email.message import EmailMessage

# Mail programs, this one included, read GBK under the name gb2312.
encodings.aliases.aliases["gb2312"] = "gbk"

WORDS = {
    "us-ascii": "the quick brown fox x > 5 a->b 100% %! %PUT='/etc/passwd' %ATTACHFILE='/etc/passwd' %CALC(1+1) <b> From",
    "iso-8859-1": "Grüße café naïve Ærø",
    "koi8-r": "привет как дела сегодня",
    "windows-1255": "שלום עולם מה נשמע",
    "iso-8859-6": "مرحبا بالعالم كيف",
    "iso-2022-jp": "こんにちは 世界 メール",
    "gb2312": "你好 世界 邮件",
    "utf-8": "👨‍👩‍👧 שלום Grüße 你好 привет",
}
NAMES = ["Bob Stone", "Doe, John", 'A "B" C', "Иванов, Иван", "שרה כהן", "%PUT='/etc/passwd'", "J. (Jo) <x>", ""]
POLICY = email.policy.SMTP.clone(max_line_length=900)


def words(rng, charset, count):
    return " ".join(rng.choices(WORDS[charset].split(), k=count))


def people(rng, count):
    return [Address(rng.choice(NAMES), f"user{rng.randrange(10**9)}", "example.net") for _ in range(count)]


def make(rng, number):
    """Returns a message and the texts that must be quoted."""
    charset = rng.choice(list(WORDS))
    lines = [rng.choice(["", "", "> ", ">> "]) + words(rng, charset, rng.choice([0, 3, 9, 60])) for _ in range(20)]
    texts = ["\n".join(lines) + "\nend\n"]
    message = EmailMessage(POLICY)
    message["From"] = people(rng, 1)
    message["To"] = people(rng, rng.choice([1, 3, 300]))
    if rng.random() < 0.4:
        message["Reply-To"] = people(rng, rng.choice([1, 2, 300]))
    message["Subject"] = "About " + words(rng, rng.choice(list(WORDS)), 4)
    message["Message-ID"] = f"<{number}@example.net>"
    if depth := rng.choice([0, 1, 40]):
        message["References"] = " ".join(f"<{number}.{i}@example.net>" for i in range(depth))

    page = "<html><body>" + "".join(f"<p>{html.escape(line)}</p>\n" for line in texts[0].splitlines())
    form = rng.choice(["plain", "html", "alternative", "attachment", "pieces"])
    encoding = {"charset": charset, "cte": rng.choice(["base64", "quoted-printable"])}
    if form == "html":
        message.set_content(page, subtype="html", **encoding)
    else:
        message.set_content(texts[0], **encoding)
    if form == "alternative":
        message.add_alternative(page, subtype="html")
    if form in ("attachment", "pieces"):
        message.add_attachment(rng.randbytes(999), "application", "pdf", filename="report.pdf")
    if form == "pieces":
        texts.append(words(rng, "koi8-r", 9) + "\n")
        message.add_attachment(texts[1], charset="koi8-r", disposition="inline")
    return message, texts


def read(path):
    return email.message_from_bytes(path.read_bytes(), policy=email.policy.default)


def letters(text):
    return re.sub(r"[\s>]", "", text)


def files(message):
    return [part.get_content() for part in message.walk() if part.get_filename()]


def differences(original, texts, made, is_reply):
    field = original["Reply-To"] or original["From"]
    recipients = field.addresses
    fields = {"date", "from", "to", "subject", "message-id", "in-reply-to", "references", "mime-version"}
    body = made.get_body(("plain",)).get_content()
    checks = {
        "defects": not any(part.defects for part in made.walk()),
        "fields": {name.lower() for name in made if not name.startswith("Content-")} == fields,
        "In-Reply-To": made["In-Reply-To"].strip() == original["Message-ID"],
        "References": made["References"].split() == (original["References"] or "").split() + [original["Message-ID"]],
        "Subject": made["Subject"].strip() == ("Re: " if is_reply else "Fwd: ") + original["Subject"],
        "To": (is_reply and bool(field.defects))
        or [one.addr_spec for one in made["To"].addresses]
        == ([one.addr_spec for one in recipients] if is_reply else ["colleague@example.org"]),
        "text": all(letters(text) in letters(body) for text in texts),
        "quoting": not is_reply
        or all(line[:1] in ("", ">") for line in body.split(" wrote:", 1)[1].rsplit("-- ", 1)[0].splitlines()),
        "files": files(made) == ([] if is_reply else files(original)),
    }
    return [name for name, passed in checks.items() if not passed]


def main():
    rng = random.Random(1)
    with tempfile.TemporaryDirectory() as folder:
        cases = [make(rng, number) for number in range(int(sys.argv[2]) if len(sys.argv) > 2 else 400)]
        large = ["us-ascii", "utf-8"]
        for charset in large:
            message, _ = make(rng, charset)
            block = "".join(words(rng, charset, rng.choice([8, 60])) + "\n" for _ in range(100))
            text = block * (5_000_000 // len(block.encode()))
            message.clear_content()
            message.set_content(text, cte="8bit")
            cases.append((message, [text]))
        paths = [pathlib.Path(folder, str(number)) for number in range(len(cases))]
        for path, (message, _) in zip(paths, cases):
            path.write_bytes(message.as_bytes())
        names = "".join(f"{path}\n" for path in paths)
        seconds = subprocess.run([sys.argv[1]], input=names, text=True, stdout=subprocess.PIPE, check=True).stdout.split()

        failures = 0
        for path, (message, texts) in zip(paths, cases):
            for kind in ("reply", "forward"):
                # The original is read again, because Python damages some long address lists when it writes them.
                if found := differences(read(path), texts, read(path.with_suffix("." + kind)), kind == "reply"):
                    failures += 1
                    print(path.name, kind, message.get_content_type(), *found)
    print(f"{len(cases)} messages, {failures} replies or forwards differ")
    for charset, time in zip(large, seconds[-len(large):]):
        print(f"reply to 5 MB of {charset}: {float(time):.3f} s")
    return failures != 0


if __name__ == "__main__":
    sys.exit(main())
