#!/usr/bin/env bash
# Installs the Debian packages that the build and the tests need. Does nothing where they are there.
set -euo pipefail

packages=(g++ cmake ninja-build lld ccache binutils pkg-config python3 llvm-14-dev clang-14 libclang-rt-14-dev
  zlib1g-dev libtinfo-dev libdwarf-dev libgtest-dev libmpfr-dev)

missing=()
for package in "${packages[@]}"; do
  dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done
[ ${#missing[@]} -eq 0 ] && exit 0

as_root=()
[ "$(id -u)" -eq 0 ] || as_root=(sudo)
"${as_root[@]}" apt-get update -qq
"${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}"
