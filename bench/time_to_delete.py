#!/usr/bin/env python3
"""time_to_delete.py BENCH_FOLDER [COUNT]

Selects all messages of an Inbox in the real program, presses Delete, and measures the time until they are in the Trash
and the program is idle again. If Claws Mail is installed, it does the same in turn. Needs a display with a window
manager, and xdotool.
"""

import os
import pathlib
import shutil
import subprocess
import sys
import tempfile
import time

TEXT = "From: Ann <ann@example.org>\nTo: bob@example.org\nSubject: Message {0}\nMessage-ID: <m{0}@example.org>\n" \
       "Date: Mon, 4 May 2026 10:00:00 +0200\n\n" + "x" * 2000 + "\n"
CLAWS_ACCOUNT = "[Account: 1]\naccount_name=Ann\nis_default=1\nname=Ann\naddress=ann@example.org\nprotocol=0\n" \
                "receive_server=localhost\nsmtp_server=localhost\nuser_id=ann\n"
CLAWS_FOLDERS = """<?xml version="1.0" encoding="UTF-8"?>
<folderlist><folder type="mh" name="Mail" path="{}" collapsed="0">
<folderitem name="inbox" path="inbox" type="inbox" /><folderitem name="trash" path="trash" type="trash" />
</folder></folderlist>
"""
IDLE = 2


def xdotool(*words):
    return subprocess.run(["xdotool", *map(str, words)], capture_output=True, text=True).stdout.split()


def wait_until_idle(process):
    """Returns when the program has last used the processor."""
    def used():
        with open(f"/proc/{process.pid}/stat") as stat:
            return sum(map(int, stat.read().rsplit(")", 1)[1].split()[11:13]))
    before, busy = used(), time.monotonic()
    while time.monotonic() - busy < IDLE:
        time.sleep(0.1)
        if (now := used()) > before + 1:  # a blinking caret is no work
            busy = time.monotonic()
        before = now
    return busy


def time_deletion(command, window_class, place, clicks, key, **options):
    """`place` is a point in the window, in percent, that gives the focus to the message list."""
    process = subprocess.Popen(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, **options)
    try:
        while not (windows := xdotool("search", "--onlyvisible", "--class", window_class)):
            time.sleep(0.1)
        wait_until_idle(process)
        window = windows[-1]
        xdotool("windowactivate", "--sync", window)
        for x, y, times in [*clicks, (*place, 1)]:
            xdotool("mousemove", "--window", window, x, y, "click", "--repeat", times, "--delay", 100, 1)
            wait_until_idle(process)
        xdotool("key", "ctrl+a")
        wait_until_idle(process)
        start = time.monotonic()
        xdotool("key", key)
        return wait_until_idle(process) - start
    finally:
        process.kill()
        process.wait()


def main():
    programs = pathlib.Path(sys.argv[1]).resolve()
    count = int(sys.argv[2]) if len(sys.argv) > 2 else 50_000
    with tempfile.TemporaryDirectory() as name:
        top = pathlib.Path(name)
        inbox, trash, settings = top / "Mail/inbox", top / "Mail/trash", top / "claws"
        for folder in (inbox, trash, settings):
            folder.mkdir(parents=True)
        for number in range(1, count + 1):
            (inbox / str(number)).write_text(TEXT.format(number))
        (top / "password").write_text("only for this benchmark\n")
        subprocess.run([programs / "make_data_folder", "--password-file", top / "password", top / "velora/MAIL"],
                       check=True, text=True, input="".join(f"{path}\n" for path in inbox.iterdir()))
        with open(top / "password") as password:
            seconds = time_deletion([programs.parent / "velora", "/PASSWORD_FD:0", "/NOLOGO"], "velora", (700, 150), [],
                                    "Delete", stdin=password,
                                    env=os.environ | {"XDG_DATA_HOME": name, "XDG_CONFIG_HOME": name})
        print(f"Velora: {seconds:.1f} s")
        if not shutil.which("claws-mail"):
            return
        (settings / "accountrc").write_text(CLAWS_ACCOUNT)
        (settings / "folderlist.xml").write_text(CLAWS_FOLDERS.format(top / "Mail"))
        (settings / "clawsrc").write_text("[Common]\nconfig_version=4\n")
        other = time_deletion(["claws-mail", "--alternate-config-dir", settings], "claws-mail", (420, 150),
                              [(80, 143, 2)], "ctrl+d")
        left = len([path for path in inbox.iterdir() if path.name.isdigit()])
        print(f"Claws Mail: {other:.1f} s{f' ({left} messages were left)' if left else ''}; ratio {seconds / other:.2f}")


if __name__ == "__main__":
    main()
