#!/usr/bin/env bash
# Builds the library, compiles a kernel to device code and shows it.
#
#   scripts/demo.sh [FILE.hsail KERNEL [CHIP]]
set -euo pipefail
root=$(cd "$(dirname "$0")/.." && pwd)
"$root/scripts/setup.sh"

cmake -S "$root" -B "$root/build" -G Ninja -DCMAKE_BUILD_TYPE=Release >/dev/null
ninja -C "$root/build" --quiet compile
if [ $# -eq 0 ]; then
  set -- "$root/examples/saxpy.hsail" '&saxpy'
fi
exec "$root/build/compile" "$@"
