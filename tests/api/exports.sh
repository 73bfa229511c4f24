#!/bin/sh
# The library exports just what its C headers declare, and the classes of the KIVIL text model. Arguments: the
# library, then the headers.
set -e
library=$1
shift
found=$(mktemp -d)
trap 'rm -rf "$found"' EXIT

# The name of the version is listed, too, as an absolute symbol.
nm -D --defined-only "$library" | awk '$2 != "A" && $3 !~ /^_Z.*N4llvm5kivil|^_ZNK4llvm5kivil/ { sub(/@.*/, "", $3); print $3 }' | sort > "$found/exported"
grep -hv '^#define' "$@" | tr '\n' ' ' | grep -o 'KCL_API [^(;]*(' | grep -o '[A-Za-z0-9_]*($' | tr -d '(' |
  sort > "$found/declared"
test -s "$found/declared"
diff "$found/declared" "$found/exported"

# All of the first header's functions carry the version, but for five.
nm -D --defined-only "$library" | awk '$2 != "A" && $3 !~ /@@KCL_API_0.8$/ { print $3 }' > "$found/plain"
grep -ow -f "$found/plain" "$1" | LC_ALL=C sort -u > "$found/unversioned"
printf '%s\n' kclDumpBinary kclFreeMem kclGetChipOptions kclGetTargetInfoFromChipID kclRenderscriptCompile |
  diff - "$found/unversioned"
