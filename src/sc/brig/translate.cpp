#include "sc/brig/passes.h"
#include "sc/brig/translator.h"

namespace sc {

void TranslateBrig(CompilerBase& compiler, SCPassState& state) {
  BrigTranslator* translator = brig_to_ir(state.program, state.kernelDirective, &compiler);
  SCInlineAllCalls(*translator);
  SCBuildCFG(compiler.cfg);
  compiler.cfg->structured = SCAnalyzeStructure(compiler.cfg);
  if (!compiler.cfg->structured) compiler.SwitchOffStructuredPasses();
  SCBuildSSA(compiler.cfg);
  SCRefuseUnsupported(compiler.cfg);
  SCFoldAddressOffsets(compiler.cfg);
}

}  // namespace sc
