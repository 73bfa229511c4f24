#!/usr/bin/env python3
"""Makes seeds for the fuzzers out of our tests' programs in C++.

    seeds.py FOLDER [--frontend]

Each program is written once for each language that may know it: with the options in its first line, or with the letter
that kcl-fuzz-frontend takes for them.
"""
import re
import sys
from pathlib import Path

TESTS = Path(__file__).resolve().parents[1]
# The words behind "-x clc++", and the letter.
CPP98 = [("", "a"), ("-Wf,--g++", "c"), ("-Wf,--microsoft", "f"), ("-Wf,--cfront_3.0", "h"), ("-Wf,--opencl=0", "i")]
CPP11 = [("-Wf,--c++11", "b"), ("-Wf,--g++ -Wf,--c++11", "d"), ("-Wf,--opencl=0 -Wf,--c++11", "j")]
MOST_BYTES = 1200  # of a seed: longer ones only make the fuzzer slow

TEXT = re.compile(r'R"(\w*)\((.*?)\)\1"|"((?:\\.|[^"\\\n])*)"', re.S)
ESCAPE = re.compile(r"\\(.)", re.S)


def read_literals(source):
    """The programs in a test: its literals, each together with those that follow it without a comma."""
    programs, end = [], None
    for match in TEXT.finditer(source):
        text = match[2] or ESCAPE.sub(lambda escape: {"n": "\n", "t": "\t"}.get(escape[1], escape[1]), match[3] or "")
        if end is not None and not source[end:match.start()].strip():
            programs[-1] += text
        else:
            programs.append(text)
        end = match.end()
    return programs


def read_declarations(source):
    """A program's declarations, which a blank line or a closing brace ends, joined to pieces of a seed's size."""
    pieces = [""]
    for declaration in re.split(r"(?<=\n\}\n)|(?<=\n\};\n)|(?<=\n\n)", source):
        if len(pieces[-1]) + len(declaration) > MOST_BYTES:
            pieces.append("")
        pieces[-1] += declaration
    return pieces


def main():
    folder = Path(sys.argv[1])
    is_for_frontend = "--frontend" in sys.argv[2:]
    folder.mkdir(parents=True, exist_ok=True)
    programs = set()
    for test in sorted(TESTS.glob("frontend/*_test.cpp")):
        programs.update(program for program in read_literals(test.read_text()) if re.search(r"[;}]\s*$", program))
    for program in sorted(TESTS.glob("cplusplus/programs/*.cl")):
        programs.update(read_declarations(program.read_text()))
    programs = sorted(program for program in programs if 12 < len(program) <= MOST_BYTES)
    for number, program in enumerate(programs):
        # One of each standard: so many programs try all options.
        for options, letter in (CPP98[number % len(CPP98)], CPP11[number % len(CPP11)]):
            start = letter if is_for_frontend else f"// -x clc++ {options}\n"
            (folder / f"{number}-{letter}").write_text(start + program)


if __name__ == "__main__":
    main()
