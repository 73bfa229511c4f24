#!/bin/sh
# The library exports just what its headers declare. Arguments: the library, then the headers.
set -e
library=$1
shift
found=$(mktemp -d)
trap 'rm -rf "$found"' EXIT

# The name of the version is listed, too, as an absolute symbol.
nm -D --defined-only "$library" | awk '$2 != "A" { sub(/@.*/, "", $3); print $3 }' | sort > "$found/exported"
grep -hv '^#define' "$@" | tr '\n' ' ' | grep -o 'KCL_API [^(;]*(' | grep -o '[A-Za-z0-9_]*($' | tr -d '(' |
  sort > "$found/declared"
test -s "$found/declared"
diff "$found/declared" "$found/exported"
