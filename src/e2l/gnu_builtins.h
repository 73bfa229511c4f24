// GNU C's builtin functions whose arguments are known only at run time.
#pragma once

#include "e2l/build.h"
#include "frontend/opencl/builtin_kinds.h"

namespace diz2llvm {

// Those that are a few instructions. Their result may have any width.
constexpr bool isGnuBuiltin(a_builtin_function_kind kind) {
  return kind == bfk_constant_p || (kind >= bfk_builtin_abs && kind <= bfk_builtin_popcount) ||
         classifies_floats(kind);
}
llvm::Value* transGnuBuiltin(E2lBuild& builder, a_builtin_function_kind kind,
                             llvm::ArrayRef<llvm::Value*> arguments);

}  // namespace diz2llvm
