#!/usr/bin/env python3
"""Names every include that runs against the table in src/arrows.txt.

    scripts/check_arrows.py [ROOT]
"""
import re
import sys
from pathlib import Path

INCLUDE = re.compile(r'\s*#\s*include\s*[<"]([^>"]+)')


def read_arrows(file):
    rows = {}
    for line in file.read_text().splitlines():
        if line.strip() and not line.startswith('#'):
            name, words = line.split(':')
            rows[name] = [each for word in words.split() for each in (rows[word] if word[0] == '$' else [word])]
    return rows


def lies_in(path, folder):
    return path == folder or path.startswith(folder + '/')


def place_of(header, file, root):
    """Where a header lies, in the table's words; None for the system's headers and generated ones."""
    if header.startswith(('llvm/', 'llvm-c/')):
        return 'llvm'
    for folder in (file.parent, root / 'src'):
        if (folder / header).is_file():
            return str((folder / header).resolve().relative_to(root / 'src'))
    return 'include' if (root / 'include' / header).is_file() else None


def faults_of(file, rows, root):
    name = str(file.relative_to(root / 'src'))
    room = max((row for row in rows if lies_in(name, row)), key=len, default=None)
    if room is None:
        yield f'src/{name}: src/arrows.txt has no row for this folder'
        return
    for number, line in enumerate(file.read_text().splitlines(), 1):
        header = INCLUDE.match(line)
        place = header and place_of(header[1], file, root)
        if place and not any(lies_in(place, folder) for folder in [room, *rows[room]]):
            yield f'src/{name}:{number}: {room} may not include {header[1]}'


def main():
    root = Path(sys.argv[1] if len(sys.argv) > 1 else Path(__file__).parent.parent).resolve()
    rows = read_arrows(root / 'src/arrows.txt')
    files = sorted(file for file in root.glob('src/*/**/*') if file.suffix in ('.h', '.cpp', '.def', '.inc', '.cl'))
    faults = [fault for file in files for fault in faults_of(file, rows, root)]
    return '\n'.join(faults) or None


sys.exit(main())
