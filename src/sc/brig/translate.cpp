#include "sc/brig/passes.h"
#include "sc/brig/translator.h"

void TranslateBrig(CompilerBase& compiler, SCPassState& state) {
  auto* translator = compiler.passArena.New<BrigTranslator>(state.program, state.kernelDirective, &compiler);
  translator->Translate();
  SCInlineAllCalls(*translator);
  SCBuildCFG(compiler.cfg);
  compiler.cfg->structured = SCAnalyzeStructure(compiler.cfg);
  if (!compiler.cfg->structured) SwitchOffStructuredPasses(compiler);
  SCBuildSSA(compiler.cfg);
  SCRefuseUnsupported(compiler.cfg);
}
