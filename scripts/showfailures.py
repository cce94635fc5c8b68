#!/usr/bin/env python3
"""showfailures.py FOLDER: prints why the tests of ctest's last run failed. FOLDER is the build's Testing/Temporary."""

import re
import sys
from pathlib import Path

MAX_LINES = 40  # for each test
# The first line of a failure, and how many of the lines after it are worth showing.
SIGNS = [
    (re.compile(r": Failure$"), 6),
    (re.compile(r"(ERROR|WARNING): \w+Sanitizer|runtime error: "), 14),
    (re.compile(r"^ +Previous .* of size|^freed by thread"), 6),
    (re.compile(r"^\[  FAILED  \] .* ms\)$|^SUMMARY: \w+Sanitizer|\bFAILED: |\bASSERT"), 0),
]


def find_failures(lines):
    shown = []
    last = -1
    for number, line in enumerate(lines):
        for sign, following in SIGNS:
            if sign.search(line):
                last = max(last, number + following)
        if number <= last and line:
            shown.append(line)
    return shown


def main(folder):
    failed = {line.partition(":")[2] for line in (folder / "LastTestsFailed.log").read_text().splitlines()}
    log = (folder / "LastTest.log").read_text(errors="replace")
    for name, output in re.findall(r"^\d+/\d+ Test: (\S+)$.*?^Output:\n-+\n(.*?)<end of output>$", log, re.M | re.S):
        if name not in failed:
            continue
        lines = output.splitlines()
        failures = find_failures(lines)
        print(f"\n==== {name}")
        if not failures:
            # After a crash or a time-out, the last case that began is the one to look at.
            failures = [line for line in lines[:-12] if line.startswith("[ RUN ")][-1:] + lines[-12:]
        for line in failures[:MAX_LINES]:
            print(line[:200])
        if len(failures) > MAX_LINES:
            print(f"... and {len(failures) - MAX_LINES} more lines in {folder / 'LastTest.log'}")


main(Path(sys.argv[1]))
