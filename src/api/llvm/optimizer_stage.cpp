// Hands the options to the pipeline, and reports its time and its result.
#include "api/llvm/optimizer_stage.h"

#include "frame/options.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm_ext/link/linker.h"
#include "llvm_ext/opencl_passes/pipeline.h"
#include "llvm_ext/spir/loader.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"

namespace kivcl {
namespace {

// While a context gives no names, LLVM frees those of a deleted function's parameters twice. So they wait
// here.
class ParameterNames {
 public:
  // Moves the parameters' names out of the module and leaves each saved parameter unnamed. It must
  // run before the context begins to discard names.
  void take(llvm::Module& module) {
    for (llvm::Function& function : module) {
      // LLVM makes a function's arguments on demand. Those not made yet have no names to save, and
      // args() would make them.
      if (function.hasLazyArguments()) continue;
      for (llvm::Argument& argument : function.args()) {
        if (!argument.hasName()) continue;
        names_.push_back({&function, argument.getArgNo(), argument.getName().str()});
        argument.setName("");
      }
    }
  }

  void restore() const {
    for (const auto& [function, number, name] : names_)
      if (llvm::Value* const left = function) llvm::cast<llvm::Function>(left)->getArg(number)->setName(name);
  }

 private:
  struct Name {
    // Turns null when the optimiser deletes the function, so restore() passes over that entry. A
    // plain pointer would dangle.
    llvm::WeakVH function;
    unsigned number;
    std::string name;
  };
  std::vector<Name> names_;
};

}  // namespace

void CLOptimizer::optimize(llvm::Module& program) {
  // Set before prepare(), whose overrides work on the member and not on the parameter.
  module = &program;
  if (!readAllFunctions(program)) throw llvm::FatalError("a function can't be read");
  hook.WholeProgram = true;
  hook.MayAddVariables = options->mayAddVariables;
  setPointerWidth(program, pointerBits());
  prepare();
  ParameterNames names;
  if (!wantsNames()) {
    names.take(program);
    program.getContext().setDiscardValueNames(true);
  }
  const Stopwatch stopwatch;
  optimizeModule(program,
                 {options->integer("O"), options->boolean("inline"), options->boolean("prt-opt-liveness")});
  // Names must be allowed again before restore(), since setName() keeps none for an argument while
  // the context discards them.
  program.getContext().setDiscardValueNames(false);
  names.restore();
  // The measured time covers optimizeModule() and the return of the names, but not prepare().
  reportTime("    LLVM Opt time: " + stopwatch.elapsed() + "us\n");
  dump(Dump::OptimizedModule, "_optimized.bc", program);
}

void GPUOptimizer::prepare() {
  hook.IsGPU = true;
  KivSpir::passSamplersAsPointers(*module);
}

void CPUOptimizer::prepare() {
  prepareForCpu(*module, options->boolean("wg-level") && options->integer("O") != 0);
}

}  // namespace kivcl
