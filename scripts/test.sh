#!/usr/bin/env bash
# Builds the library and all tests with sanitizers and warnings as errors, and runs them.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/setup.sh

cmake -S . -B build-test -G Ninja -DCMAKE_BUILD_TYPE=Debug -DKCL_BUILD_TESTS=ON -DKCL_WERROR=ON \
  -DKCL_SANITIZE=address,undefined
ninja -C build-test
ctest --test-dir build-test --output-on-failure -j "$(nproc)" "$@"

# The thread sanitizer doesn't mix with the others.
cmake -S . -B build-threads -G Ninja -DCMAKE_BUILD_TYPE=Debug -DKCL_BUILD_TESTS=ON -DKCL_SANITIZE=thread
ninja -C build-threads threads_tests
build-threads/tests/threads_tests
