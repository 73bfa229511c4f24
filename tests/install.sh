#!/usr/bin/env bash
# Installs a build under a new prefix, builds the example against that alone, and runs it.
#
#   tests/install.sh BUILD [COMPILER-FLAG...]
set -euo pipefail
root=$(cd "$(dirname "$0")/.." && pwd)
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT

cmake --install "$1" --prefix "$prefix" >/dev/null
shift
export PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name kcl.pc)")
cc -std=c99 -Wall -Werror "$@" "$root/examples/compile.c" $(pkg-config --cflags --libs kcl) -o "$prefix/compile"
readelf -d "$prefix/compile" | grep 'libkcl\.so\.0\]'
LD_LIBRARY_PATH=$(pkg-config --variable=libdir kcl) "$prefix/compile" "$root/examples/saxpy.hsail" '&saxpy' | grep s_endpgm
