#include "ilc/asm/whole_quads.h"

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

std::vector<bool> FindWholeQuads(const CFG* cfg) {
  // Results of subroutines and elements of arrays can't be followed to where they come from.
  if (cfg->shaderType != ShaderType::Pixel || !cfg->compiler->OptFlagIsOn(sc::SCFLAG_VALID_PIXELS) ||
      !cfg->subroutines.empty() || cfg->arrayRegisters != 0)
    return {};
  std::vector<bool> isWhole(static_cast<size_t>(cfg->numInsts));
  std::vector<const IRInst*> work;
  const auto needInputs = [&](const IRInst* inst, int count) {
    for (int i = 1; i <= count; ++i) {
      const IRInst* def = inst->GetParm(i);
      if (!def || isWhole[static_cast<size_t>(def->id)]) continue;
      isWhole[static_cast<size_t>(def->id)] = true;
      work.push_back(def);
    }
  };
  for (const Block* block : cfg->blocks)
    for (const IRInst* inst : block->insts)
      if (WantsWholeQuads(inst)) needInputs(inst, inst->NumInputs() - inst->HasPWInput());
  while (!work.empty()) {
    const IRInst* inst = work.back();
    work.pop_back();
    needInputs(inst, inst->NumInputs());  // what it keeps is part of the value
  }
  return isWhole;
}

bool CanSkipHidden(const std::vector<bool>& wholeQuads, const Block* first, const Block* last) {
  if (wholeQuads.empty()) return false;
  for (const Block* block = first;; block = block->Next()) {
    // Pixels that don't get to a loop's end would run it forever.
    if (block->Is(BlockKind::Break) || block->Is(BlockKind::Continue) || block->Is(BlockKind::SyncBarrier))
      return false;
    for (const IRInst* inst : block->insts) {
      const auto id = static_cast<size_t>(inst->id);
      if (id >= wholeQuads.size() || wholeQuads[id]) return false;
      const bool onlyLooks = inst->Is(Attr::Texture) || inst->Is(Attr::Derivative) || inst->Is(InstControl);
      if (!onlyLooks && WantsWholeQuads(inst)) return false;
    }
    if (block == last) return true;
  }
}

}  // namespace ilc
