#!/usr/bin/env python3
"""Writes files that each include many of the sources, so that headers and templates are compiled once for all of them.

    join.py FOLDER SOURCE...

The joined files lie in FOLDER and are printed, one a line. Only sources of one folder come together, and only where
each means the same as alone: none may use a name that another keeps to itself.
"""
import functools
import os
import re
import sys

MOST_BYTES = 120_000  # of a joined file's sources, so that all processors have work

COMMENT_OR_TEXT = re.compile(r'R"(\w*)\(.*?\)\1"|//[^\n]*|/\*.*?\*/|"(?:\\.|[^"\\\n])*"|\'(?:\\.|[^\'\\\n])+\'', re.S)
UNNAMED_NAMESPACE = re.compile(r"\bnamespace \{")
# Whatever is defined there begins its line. Its name is the first word before one of these signs.
DEFINED = re.compile(r"^(?!template\b|namespace\b|using namespace\b|static_assert\b|INSTANTIATE_|.*\boperator\b)"
                     r"[\w}].*?([\w:]*\w)(?: final)?(?= ?[(\[={;:](?!:)|$)", re.M)
NO_NAMES = {"class", "enum", "int", "struct", "union", "unsigned", "uint8_t", "uint16_t", "uint32_t", "uint64_t"}
IMPORTED = re.compile(r"^using ([\w:]+::(\w+));", re.M)
ENUMERATION = re.compile(r"^enum \w*(?: : \w+)? ?\{.*?\}", re.M | re.S)
MACRO = re.compile(r"^#define (\w+)", re.M)
DIRECTIVE = re.compile(r"^using namespace [\w:]+;", re.M)
INCLUDE = re.compile(r'^#include "([\w./]+)"', re.M)


def read(path):
    with open(path, encoding="utf-8") as file:
        return file.read()


def words_of(text):
    return set(re.findall(r"[A-Za-z_]\w*", text))


@functools.lru_cache(maxsize=None)
def find_header(folder, name):
    """Looks beside the file, in the folders above it, and in their folders `src`."""
    while True:
        for path in (os.path.join(folder, name), os.path.join(folder, "src", name)):
            if os.path.isfile(path):
                return os.path.normpath(path)
        if folder == os.path.dirname(folder):
            return None
        folder = os.path.dirname(folder)


@functools.lru_cache(maxsize=None)
def header(path):
    """A header's words, and the headers that it includes."""
    text = read(path)
    found = (find_header(os.path.dirname(path), name) for name in INCLUDE.findall(text))
    return words_of(COMMENT_OR_TEXT.sub('""', text)), [other for other in found if other]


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
        text = read(path)
        self.path = path
        self.size = len(text)
        self.headers = set()
        new = {find_header(os.path.dirname(path), name) for name in INCLUDE.findall(text)} - {None}
        while new:
            self.headers |= new
            new = {other for one in new for other in header(one)[1]} - self.headers
        text = COMMENT_OR_TEXT.sub('""', text)
        self.words = words_of(text)
        self.directives = set(DIRECTIVE.findall(text))
        self.own = set(MACRO.findall(text))
        for part in [*unnamed_namespaces(text), *re.findall(r"^static .*", text, re.M)]:
            self.own.update(name for name in DEFINED.findall(part) if "::" not in name)
        for part in ENUMERATION.findall(text):
            self.own.update(re.findall(r"\w+", part))
        self.own -= NO_NAMES
        self.imported = {name: full for full, name in IMPORTED.findall(text)}

    def keeps_from(self, other, words):
        """Whether one of the words means something else once this source stands before the other."""
        return (not self.own.isdisjoint(words)
                or any(name in words and other.imported.get(name) != full for name, full in self.imported.items()))

    def may_follow(self, other):
        return (other.directives <= self.directives
                and not self.keeps_from(other, other.words)
                and not other.keeps_from(self, self.words)
                and not any(other.keeps_from(self, header(path)[0]) for path in self.headers - other.headers))


def group(sources):
    groups = []
    for source in sorted(sources, key=lambda source: len(source.directives)):
        for members in groups:
            if (sum(member.size for member in members) + source.size <= MOST_BYTES
                    and all(source.may_follow(member) for member in members)):
                members.append(source)
                break
        else:
            groups.append([source])
    return groups


def main():
    target, *paths = sys.argv[1:]
    root = os.path.commonpath([os.path.dirname(path) for path in paths])
    folders = {}
    for path in sorted(paths):
        folders.setdefault(os.path.dirname(path), []).append(Source(path))
    for sources in folders.values():
        for members in group(sources):
            first = members[0].path
            if len(members) == 1:
                print(first)
                continue
            joined = os.path.join(target, os.path.relpath(first, root))
            folder = os.path.dirname(joined)
            # Relative paths let all checkouts share the compiler's cache.
            text = "".join(f'#include "{os.path.relpath(member.path, folder)}"\n' for member in members)
            if not os.path.exists(joined) or read(joined) != text:
                os.makedirs(folder, exist_ok=True)
                with open(joined, "w", encoding="utf-8") as file:
                    file.write(text)
            print(joined)


main()
