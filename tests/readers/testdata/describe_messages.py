"""Reads names of message files, one on each line, and says what they hold, in the words of
bench/describe_messages.cpp but with Python's own reader."""

import email
import email.policy
import hashlib
import json
import sys

AS_RECEIVED = email.policy.default.clone(refold_source="none", linesep="\r\n")


def describe_date(date):
    return f"{date:%a}, {date.day} {date:%b %Y %H:%M:%S %z}"


def people(message, name):
    field = message[name]
    return [{"name": a.display_name, "address": a.addr_spec} for a in field.addresses] if field else []


def leaves(part):
    if part.get_content_maintype() == "multipart":
        for below in part.iter_parts():
            yield from leaves(below)
    else:
        yield part


def describe_part(part):
    is_message = part.get_content_type() == "message/rfc822"
    body = part.get_payload(0).as_bytes(policy=AS_RECEIVED) if is_message else part.get_payload(decode=True)
    facts = {
        "type": part.get_content_type(),
        "charset": (part.get_param("charset") or "").lower(),
        "name": part.get_filename() or "",
        "disposition": part.get_content_disposition() or "",
        "contentId": (part["content-id"] or "").strip("<>"),
        "size": len(body),
        "sha256": hashlib.sha256(body).hexdigest(),
    }
    if is_message:
        facts["message"] = describe(part.get_payload(0))
    return facts


def describe(message):
    return {
        "subject": str(message["subject"] or ""),
        "from": people(message, "from"),
        "to": people(message, "to"),
        "cc": people(message, "cc"),
        "date": describe_date(message["date"].datetime) if message["date"] else None,
        "messageId": str(message["message-id"] or "").strip("<>"),
        "parts": [describe_part(part) for part in leaves(message)],
    }


for path in sys.stdin.read().splitlines():
    with open(path, "rb") as file:
        message = email.message_from_bytes(file.read(), policy=email.policy.default)
    print(json.dumps({"file": path, **describe(message)}, ensure_ascii=False, separators=(",", ":")))
