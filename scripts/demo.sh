#!/usr/bin/env bash
# Builds the library, compiles a kernel to device code and shows it. Without arguments it takes
# examples/saxpy.cl, and also runs the device code on the host.
#
#   scripts/demo.sh [FILE KERNEL [CHIP]]
set -euo pipefail
root=$(cd "$(dirname "$0")/.." && pwd)
"$root/scripts/setup.sh"

cmake -S "$root" -B "$root/build" -G Ninja -DCMAKE_BUILD_TYPE=Release >/dev/null
ninja -C "$root/build" compile kcl-wave >&2  # a terminal shows its progress in one line
[ $# -eq 0 ] || exec "$root/build/compile" "$@"

"$root/build/compile" "$root/examples/saxpy.cl" saxpy

data=$(mktemp -d)
trap 'rm -rf "$data"' EXIT
floats() { python3 -c 'import array, sys; array.array("f", map(float, sys.argv[1:])).tofile(sys.stdout.buffer)' "$@"; }
show() { echo "$1 =" $(od -An -v -t f4 "$2"); }
floats 1 2 3 4 5 6 7 8 >"$data/x"
floats 10 20 30 40 50 60 70 80 >"$data/y"

echo
show "x        " "$data/x"
show "y        " "$data/y"
"$root/build/kcl-wave" "$root/examples/saxpy.cl" --chip Sabrel --grid 64 --group 64 in:"$data/x" inout:"$data/y" f32:0.5 u32:8
show "0.5 x + y" "$data/y"
