#include "sc/brig/passes.h"
#include "sc/brig/translator.h"

namespace sc {

void TranslateBrig(CompilerBase& compiler, PassState& state) {
  BrigTranslator* translator = TranslateKernel(*state.program, state.kernelDirective, &compiler);
  InlineAllCalls(*translator);
  BuildCFG(compiler.cfg);
  compiler.cfg->structured = AnalyzeStructure(compiler.cfg);
  if (!compiler.cfg->structured) compiler.SwitchOffStructuredPasses();
  BuildSSA(compiler.cfg);
  RefuseUnsupported(compiler.cfg);
  FoldAddressOffsets(compiler.cfg);
}

}  // namespace sc
