"""Prints what other libraries read from an exported vCard file and LDIF file."""
import sys

import ldif
import vobject

sys.stdout.reconfigure(encoding="utf-8")
with open(sys.argv[1], encoding="utf-8") as file:
    for card in vobject.readComponents(file.read(), allowQP=True):
        print("card", card.fn.value, card.n.value.family, card.email.value, card.note.value, card.photo.value.hex(), sep="|")

with open(sys.argv[2], "rb") as file:
    parser = ldif.LDIFRecordList(file)
    parser.parse()
records = dict(parser.all_records)
for entry in records.values():
    name = entry["cn"][0].decode()
    if b"groupOfNames" in entry["objectclass"]:
        print("group", name, *(records[dn.decode()]["cn"][0].decode() for dn in entry["member"]), sep="|")
    else:
        print("person", name, entry["comment"][0].decode(), entry["photo;binary"][0].hex(), sep="|")
