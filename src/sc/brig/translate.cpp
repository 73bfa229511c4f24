// From a kernel's BRIG to its graph in SSA form.
#include "sc/brig/passes.h"
#include "sc/brig/translator.h"

namespace sc {

void TranslateBrig(CompilerBase& compiler, PassState& state) {
  BrigTranslator* translator = TranslateKernel(*state.program, state.kernelDirective, &compiler);
  InlineAllCalls(*translator);
  BuildCFG(compiler.cfg);
  EarlierFlow earlier;
  compiler.cfg->structured = AnalyzeStructure(compiler.cfg, &earlier);
  if (!compiler.cfg->structured) compiler.SwitchOffStructuredPasses();
  BuildSSA(compiler.cfg, earlier);
  RefuseUnsupported(compiler.cfg);
  FoldAddressOffsets(compiler.cfg);
}

}  // namespace sc
