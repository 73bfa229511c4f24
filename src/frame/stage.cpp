#include "frame/stage.h"

#include "frame/log.h"

namespace kivcl {

CompilerStage::CompilerStage(kclCompiler* compiler, kclBinary* binary, kclLogCallback logCallback)
    : compiler(compiler),
      binary(binary),
      options(binary ? static_cast<kiv::option::Options*>(binary->options) : nullptr),
      logCallback(logCallback) {}

void CompilerStage::flushLog() {
  kcl::appendLogToCL(compiler, log);
  log.clear();
}

}  // namespace kivcl
