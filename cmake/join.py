#!/usr/bin/env python3
"""Writes files that each include many of the sources, so that headers and templates are compiled once for all of them.

    join.py FOLDER SOURCE...

The joined files lie in FOLDER and are printed, one a line. Only sources of one folder come together, and only where
each means the same as alone: none may use a name that another keeps to itself.
"""
import os
import re
import sys

MOST_BYTES = 120_000  # of a joined file's sources, so that all processors have work

COMMENT_OR_TEXT = re.compile(r'R"(\w*)\(.*?\)\1"|//[^\n]*|/\*.*?\*/|"(?:\\.|[^"\\\n])*"|\'(?:\\.|[^\'\\\n])+\'', re.S)
UNNAMED_NAMESPACE = re.compile(r"\bnamespace \{")
# Whatever is defined there begins its line. Its name is the first word before one of these signs.
DEFINED = re.compile(r"^(?!template\b|namespace\b|using namespace\b)[\w}].*?\b(\w+)(?: final)?(?= ?[(\[={;:](?!:)|$)", re.M)
ENUMERATION = re.compile(r"^enum \w*(?: : \w+)? ?\{.*?\}", re.M | re.S)
MACRO = re.compile(r"^#define (\w+)", re.M)
DIRECTIVE = re.compile(r"^using namespace [\w:]+;", re.M)


def unnamed_namespaces(text):
    for start in UNNAMED_NAMESPACE.finditer(text):
        depth = 1
        end = start.end()
        while depth and end < len(text):
            depth += {"{": 1, "}": -1}.get(text[end], 0)
            end += 1
        yield text[start.end():end - 1]


class Source:
    def __init__(self, path):
        with open(path, encoding="utf-8") as file:
            text = file.read()
        self.path = path
        self.size = len(text)
        text = COMMENT_OR_TEXT.sub('""', text)
        self.words = set(re.findall(r"[A-Za-z_]\w*", text))
        self.directives = set(DIRECTIVE.findall(text))
        self.own = set(MACRO.findall(text))
        for part in [*unnamed_namespaces(text), *re.findall(r"^static .*", text, re.M)]:
            self.own.update(DEFINED.findall(part))
        for part in ENUMERATION.findall(text):
            self.own.update(re.findall(r"\w+", part))

    def goes_with(self, other):
        return (self.directives == other.directives and self.own.isdisjoint(other.words)
                and other.own.isdisjoint(self.words))


def group(sources):
    groups = []
    for source in sources:
        for members in groups:
            if (sum(member.size for member in members) + source.size <= MOST_BYTES
                    and all(source.goes_with(member) for member in members)):
                members.append(source)
                break
        else:
            groups.append([source])
    return groups


def main():
    target, *paths = sys.argv[1:]
    folders = {}
    for path in sorted(paths):
        folders.setdefault(os.path.dirname(path), []).append(Source(path))
    for folder, sources in folders.items():
        for members in group(sources):
            first = members[0].path
            if len(members) == 1:
                print(first)
                continue
            joined = os.path.join(target, os.path.basename(folder) + "." + os.path.basename(first))
            # Relative paths let all checkouts share the compiler's cache.
            text = "".join(f'#include "{os.path.relpath(member.path, target)}"\n' for member in members)
            if not os.path.exists(joined) or open(joined, encoding="utf-8").read() != text:
                os.makedirs(target, exist_ok=True)
                with open(joined, "w", encoding="utf-8") as file:
                    file.write(text)
            print(joined)


main()
