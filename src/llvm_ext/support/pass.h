#pragma once
#include <functional>

#include "llvm/ADT/StringRef.h"
#include "llvm/Pass.h"

// Most of our passes are plain functions over a function or a module. Here they get the shape that LLVM's
// pass managers want.
namespace llvm {

enum class PassId {
#define KCL_PASS(id, argument, name) id,
#include "llvm_ext/support/passes.def"
};

struct PassDescription {
  StringLiteral argument;
  StringLiteral name;
  bool isOptimization;
};
const PassDescription& describe(PassId id);
char& identityOf(PassId id);

// A pass class with the identity and name of its row.
template <class Base>
struct NamedPass : Base {
  explicit NamedPass(PassId id) : Base(identityOf(id)), id(id) {}
  StringRef getPassName() const override { return describe(id).name; }
  const PassId id;
};

using DeclareUsage = std::function<void(AnalysisUsage&)>;
inline void preservesNothing(AnalysisUsage&) {}
inline void preservesCFG(AnalysisUsage& usage) { usage.setPreservesCFG(); }
inline void preservesAll(AnalysisUsage& usage) { usage.setPreservesAll(); }

// `run` tells whether it changed something. It may ask the pass for the analyses that `usage` requires.
Pass* makeFunctionPass(PassId id, DeclareUsage usage, std::function<bool(Function&, Pass&)> run);
Pass* makeFunctionPass(PassId id, DeclareUsage usage, std::function<bool(Function&)> run);
Pass* makeModulePass(PassId id, DeclareUsage usage, std::function<bool(Module&)> run);

}  // namespace llvm
