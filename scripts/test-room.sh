#!/usr/bin/env bash
# Builds and runs one room's tests alone, without sanitizers. Further words go to the test program.
#
#   scripts/test-room.sh frontend --gtest_filter='Preprocessor.*'
set -euo pipefail
cd "$(dirname "$0")/.."
program=${1:?name a folder of tests/, such as sc or llvm_ext/target}
program=${program//\//_}_tests
shift
scripts/setup.sh

cmake -S . -B build-room -G Ninja -DCMAKE_BUILD_TYPE=Debug -DKCL_BUILD_TESTS=ON -DKCL_WERROR=ON >/dev/null
ninja -C build-room "$program"
exec "$(find build-room/tests -type f -name "$program")" "$@"
