#include "ilc/groups/whole_quads.h"

namespace ilc {
namespace {

// Coordinates are compared with the neighbours'. What goes to scratch memory comes back from there.
bool WantsWholeQuads(const IRInst* inst) {
  if (inst->Is(Attr::Texture) || inst->Is(Attr::Derivative) || inst->Is(InstControl) ||
      inst->op() == IrSetCFIndex || inst->op() == IrScratchStore)
    return true;
  return inst->Is(InstRoot) && !inst->Is(InstExport) && !inst->Is(Attr::Export) && !inst->Is(Attr::Kill) &&
         !inst->Is(Attr::UavStore) && !inst->Is(Attr::Gds);
}

}  // namespace

bool KnowsWholeQuads(const CFG* cfg) {
  // Results of subroutines and elements of arrays can't be followed to where they come from.
  return cfg->shaderType == ShaderType::Pixel && cfg->compiler->OptFlagIsOn(sc::SCFLAG_VALID_PIXELS) &&
         cfg->subroutines.empty() && cfg->arrayRegisters == 0;
}

void MarkWholeQuads(CFG* cfg) {
  if (!KnowsWholeQuads(cfg)) return;
  sc::Vector<const IRInst*> work(&cfg->compiler->passArena, 64);
  const auto needInputs = [&](const IRInst* inst, int count) {
    for (int i = 1; i <= count; ++i) {
      IRInst* def = inst->GetParm(i);
      if (!def || def->Is(InstWholeQuads)) continue;
      def->Mark(InstWholeQuads);
      work.push_back(def);
    }
  };
  for (const Block* block : cfg->blocks)
    for (const IRInst* inst : block->insts)
      if (WantsWholeQuads(inst)) needInputs(inst, inst->NumInputs() - inst->HasPWInput());
  while (!work.empty()) {
    const IRInst* inst = work.pop_back();
    needInputs(inst, inst->NumInputs());  // what it keeps is part of the value
  }
}

bool CanSkipHelperLanes(const Block* first, const Block* last) {
  if (!KnowsWholeQuads(first->cfg)) return false;
  for (const Block* block = first;; block = block->Next()) {
    // Pixels that don't get to a loop's end would run it forever.
    if (block->Is(BlockKind::Break) || block->Is(BlockKind::Continue) || block->Is(BlockKind::SyncBarrier))
      return false;
    for (const IRInst* inst : block->insts) {
      if (inst->Is(InstWholeQuads)) return false;
      const bool onlyLooks = inst->Is(Attr::Texture) || inst->Is(Attr::Derivative) || inst->Is(InstControl);
      if (!onlyLooks && WantsWholeQuads(inst)) return false;
    }
    if (block == last) return true;
  }
}

}  // namespace ilc
