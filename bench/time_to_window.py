#!/usr/bin/env python3
"""time_to_window.py BENCH_FOLDER [WINDOW_CLASS PROGRAM [PARAMETER...]]

Measures the time from the start of the program until its main window is on the screen, with 1,000 stored messages.
If another program is named, both start in turn, and the median of the ratios is printed too. Needs a display with a
window manager, and xdotool.
"""

import os
import pathlib
import statistics
import subprocess
import sys
import tempfile
import time

STARTS = 9


def is_shown(window_class):
    found = subprocess.run(["xdotool", "search", "--onlyvisible", "--class", window_class], capture_output=True)
    return bool(found.stdout.strip())


def time_start(command, window_class, **options):
    start = time.monotonic()
    process = subprocess.Popen(command, stdout=subprocess.DEVNULL, **options)
    while not is_shown(window_class):
        if process.poll() is not None:
            sys.exit(f"{command[0]} has ended")
    seconds = time.monotonic() - start
    process.terminate()
    try:
        process.wait(timeout=5)
    except subprocess.TimeoutExpired:
        process.kill()  # some programs miss the signal while they start
        process.wait()
    while is_shown(window_class):
        time.sleep(0.1)
    return seconds


def main():
    programs = pathlib.Path(sys.argv[1]).resolve()
    other = sys.argv[2:]
    with tempfile.TemporaryDirectory() as name:
        top = pathlib.Path(name)
        (top / "password").write_text("only for this benchmark\n")
        mail = [top / f"{number}.eml" for number in range(1000)]
        for path in mail:
            path.write_text(f"From: Bob <bob@example.org>\nSubject: Report {path.stem}\n\nText\n")
        subprocess.run([programs / "make_data_folder", "--password-file", top / "password", top / "velora/MAIL"],
                       check=True, text=True, input="".join(f"{path}\n" for path in mail))
        environment = os.environ | {"XDG_DATA_HOME": name, "XDG_CONFIG_HOME": name}
        ours, ratios = [], []
        for _ in range(STARTS):
            with open(top / "password") as password:
                ours.append(time_start([programs.parent / "velora", "/PASSWORD_FD:0", "/NOLOGO"], "velora",
                                       stdin=password, env=environment))
            if other:
                ratios.append(ours[-1] / time_start(other[1:], other[0]))
        print(f"the window is shown after {statistics.median(ours):.2f} s", end="")
        print(f", {statistics.median(ratios):.2f} of the other program's time" if ratios else "")


if __name__ == "__main__":
    main()
