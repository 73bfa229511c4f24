#pragma once

// The passes that know the builtins by their names.
namespace llvm {
class Pass;

// Folds calls of the math library, and expands them where a cheaper form gives the same.
Pass* createKIVSimplifyLibCallsPass(bool unsafeMath = false);

// Calls the native forms of the math functions in `names`, which is a list with commas, "all" or null.
Pass* createKIVUseNativeCallsPass(const char* names = nullptr);

// Tells LLVM which builtins only compute, so that their calls are merged, moved and dropped.
Pass* createKIVPureBuiltinsPass();

// KIVIL's builtins: image reads get their constant samplers, and the query for constants its answer.
Pass* createKIVPeepholeOpt();

}  // namespace llvm
