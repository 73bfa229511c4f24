// Hands the options to the pipeline, and reports its time and its result.
#include "api/llvm/optimizer_stage.h"

#include "frame/options.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/link/linker.h"
#include "llvm_ext/opencl_passes/pipeline.h"
#include "llvm_ext/spir/loader.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"

namespace kivcl {

void CLOptimizer::optimize(llvm::Module& program) {
  module = &program;
  if (!readAllFunctions(program)) throw llvm::FatalError("a function can't be read");
  hook.WholeProgram = true;
  setPointerWidth(program, pointerBits());
  prepare();
  program.getContext().setDiscardValueNames(!wantsNames());
  const Stopwatch stopwatch;
  optimizeModule(program,
                 {options->integer("O"), options->boolean("inline"), options->boolean("prt-opt-liveness")});
  program.getContext().setDiscardValueNames(false);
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
