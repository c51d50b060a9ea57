#!/usr/bin/python3
"""mapi_client.py SOCKET FLAGS TO SUBJECT FILE

Sends a message with an attachment through Velora's Simple MAPI socket, and prints the result code. With the
flags 8 the editor opens. See docs/plugins.md."""
import socket
import struct
import sys


def words(*numbers):
    return struct.pack(f'<{len(numbers)}I', *numbers)


def text(value=''):
    return words(len(value.encode())) + value.encode()


path, flags, to, subject, file = sys.argv[1:]
recipients = words(1, 0, 1) + text() + text('SMTP:' + to) + words(0) + text()
files = words(1, 0, 0, 0xFFFFFFFF) + text(file) + text()
message = (words(0) + text(subject) + text('It is 100% done.') + text() + text() + text() + words(0, 0) +
           recipients + files)
request = words(0, 10, 0, 0) + message + words(int(flags))

with socket.socket(socket.AF_UNIX) as velora:
    velora.connect(path)
    velora.sendall(words(len(request)) + request)
    length, result = struct.unpack('<2I', velora.makefile('rb').read(8))
print(result)
