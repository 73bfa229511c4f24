// Passes that are made of a function.
#include "llvm_ext/support/pass.h"

#include "llvm/IR/Function.h"
#include "llvm/IR/OptBisect.h"

namespace llvm {
namespace {

constexpr PassDescription kDescriptions[] = {
#define KCL_PASS(id, argument, name) {argument, name, false},
#define KCL_OPTIMIZATION(id, argument, name) {argument, name, true},
#include "llvm_ext/support/passes.def"
};

template <class Base, class Body>
struct PassOfBody : NamedPass<Base> {
  PassOfBody(PassId id, DeclareUsage usage, std::function<Body> run)
      : NamedPass<Base>(id), declare(std::move(usage)), run(std::move(run)) {}
  void getAnalysisUsage(AnalysisUsage& usage) const override { declare(usage); }

  const DeclareUsage declare;
  const std::function<Body> run;
};

struct PassOverFunction : PassOfBody<FunctionPass, bool(Function&, Pass&)> {
  using PassOfBody::PassOfBody;
  bool runOnFunction(Function& function) override { return isWanted(function) && run(function, *this); }

 private:
  // LLVM's `skipFunction` would also spare functions that aren't to be optimised.
  bool isWanted(const Function& function) const {
    OptPassGate& gate = function.getContext().getOptPassGate();
    return !gate.isEnabled() || !describe(id).isOptimization ||
           gate.shouldRunPass(this, ("function (" + function.getName() + ")").str());
  }
};

struct PassOverModule : PassOfBody<ModulePass, bool(Module&)> {
  using PassOfBody::PassOfBody;
  bool runOnModule(Module& module) override { return run(module); }
};

}  // namespace

const PassDescription& describe(PassId id) { return kDescriptions[static_cast<size_t>(id)]; }

char& identityOf(PassId id) {
  static char identities[std::size(kDescriptions)];
  return identities[static_cast<size_t>(id)];
}

Pass* makeFunctionPass(PassId id, DeclareUsage usage, std::function<bool(Function&, Pass&)> run) {
  return new PassOverFunction(id, std::move(usage), std::move(run));
}

Pass* makeFunctionPass(PassId id, DeclareUsage usage, std::function<bool(Function&)> run) {
  return new PassOverFunction(id, std::move(usage),
                              [run](Function& function, Pass&) { return run(function); });
}

Pass* makeModulePass(PassId id, DeclareUsage usage, std::function<bool(Module&)> run) {
  return new PassOverModule(id, std::move(usage), std::move(run));
}

}  // namespace llvm
