#!/usr/bin/env bash
# The code keeps to the table of arrows, and the check would notice if it didn't.
set -euo pipefail
root=$(cd "$(dirname "$0")/.." && pwd)
"$root/scripts/check_arrows.py"

copy=$(mktemp -d)
trap 'rm -rf "$copy"' EXIT
cp -r "$root/src" "$root/include" "$copy"
echo '#include "api/phases.h"' >"$copy/src/frame/planted.h"
echo '#include <llvm/IR/Module.h>' >"$copy/src/sc/ir/planted.h"
faults=$("$root/scripts/check_arrows.py" "$copy" 2>&1) && exit 1
[ "$faults" = 'src/frame/planted.h:1: frame may not include api/phases.h
src/sc/ir/planted.h:1: sc/ir may not include llvm/IR/Module.h' ]
