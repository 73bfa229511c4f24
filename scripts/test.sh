#!/usr/bin/env bash
# Builds the library and all tests with sanitizers and warnings as errors, and runs them.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/setup.sh

# Reports name functions and lines, and -g1 tells these.
options=(-G Ninja -DCMAKE_BUILD_TYPE=Debug -DCMAKE_CXX_FLAGS_DEBUG=-g1 -DKCL_BUILD_TESTS=ON)

cmake -S . -B build-test "${options[@]}" -DKCL_WERROR=ON -DKCL_SANITIZE=address,undefined
ninja -C build-test
ctest --test-dir build-test --output-on-failure -j "$(nproc)" "$@"

# clang builds the library for the fuzzers alone, so nothing else would tell when it can't.
cmake -S . -B build-clang -G Ninja -DCMAKE_BUILD_TYPE=Debug -DCMAKE_CXX_FLAGS_DEBUG= -DKCL_FUZZ=ON \
  -DKCL_SANITIZE=address -DCMAKE_C_COMPILER=clang-14 -DCMAKE_CXX_COMPILER=clang++-14
ninja -C build-clang kcl-fuzz kcl-fuzz-frontend
build-clang/kcl-fuzz examples/saxpy.cl examples/saxpy.hsail

# The thread sanitizer doesn't mix with the others.
cmake -S . -B build-threads "${options[@]}" -DKCL_SANITIZE=thread
ninja -C build-threads threads_tests
build-threads/tests/threads_tests
