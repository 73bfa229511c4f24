#pragma once
#include <string>

#include "kcl.h"

namespace kiv::option {
class Options;
}

namespace kivcl {

// The work of one phase on one binary. A phase's initialisation creates its stage, its work entries run
// it, and its finalisation destroys it; between them the stage travels as kclLoaderData.
class CompilerStage {
 public:
  CompilerStage(kclCompiler* compiler, kclBinary* binary, kclLogCallback logCallback);
  virtual ~CompilerStage() = default;
  CompilerStage(const CompilerStage&) = delete;
  CompilerStage& operator=(const CompilerStage&) = delete;

  static CompilerStage* from(kclLoaderData* data) { return reinterpret_cast<CompilerStage*>(data); }
  kclLoaderData* asLoaderData() { return reinterpret_cast<kclLoaderData*>(this); }

  // Moves the stage's own log to the end of the compiler's build log.
  void flushLog();

  kclCompiler* const compiler;
  kclBinary* const binary;
  kiv::option::Options* const options;  // the binary's; null when it has none
  const kclLogCallback logCallback;     // may be null
  std::string output;                   // what the stage made, as raw bytes
  std::string log;
};

}  // namespace kivcl
