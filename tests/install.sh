#!/usr/bin/env bash
# Installs a build under a new prefix, builds programs against that alone, and runs them.
#
#   tests/install.sh BUILD [COMPILER-FLAG...]
set -euo pipefail
root=$(cd "$(dirname "$0")/.." && pwd)
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT

cmake --install "$1" --prefix "$prefix" >/dev/null
shift
export PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name kcl.pc)")
export LD_LIBRARY_PATH=$(pkg-config --variable=libdir kcl)
c="cc -std=c99 -Wall -Werror $*"
cxx="c++ -std=c++17 -Wall -Werror $*"
flags=$(pkg-config --cflags --libs kcl)

$c "$root/examples/compile.c" $flags -o "$prefix/compile"
readelf -d "$prefix/compile" | grep 'libkcl\.so\.0\]'
"$prefix/compile" "$root/examples/saxpy.hsail" '&saxpy' | grep s_endpgm

$c "$root/tests/install/chips.c" $flags -o "$prefix/chips"
"$prefix/chips" | grep '^family 135, revision 33: instruction set 14$'

$cxx "$root/tests/install/kivil_text.cpp" $flags -o "$prefix/kivil_text"
"$prefix/kivil_text" | tee "$prefix/shown"
grep -x 'mul r0, r1, r2' "$prefix/shown"
grep -x 'factor at 32' "$prefix/shown"
grep 'Not a number' "$prefix/shown"
