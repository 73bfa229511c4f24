#pragma once
#include "api/llvm/stage.h"

// The optimiser's stages.
namespace kivcl {

class CLOptimizer : public LLVMCompilerStage {
 public:
  using LLVMCompilerStage::LLVMCompilerStage;

  // Optimises a whole program as the option "O" says; it becomes the stage's module.
  void optimize(llvm::Module& program);

 protected:
  virtual void prepare() = 0;
};

class GPUOptimizer : public CLOptimizer {
 public:
  using CLOptimizer::CLOptimizer;

 private:
  void prepare() override;
};

// For whoever brings a code generator for x86: none of the library's own phases makes one.
class CPUOptimizer : public CLOptimizer {
 public:
  using CLOptimizer::CLOptimizer;

 private:
  void prepare() override;
};

}  // namespace kivcl
