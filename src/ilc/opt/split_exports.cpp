#include "ilc/opt/split_exports.h"

namespace ilc {
namespace {

// The export writes only these channels from now on, and another one in front of it the rest.
void Split(IRInst* inst, SwizzleOrMaskInfo rest) {
  IRInst* first = Clone(inst);
  inst->block->InsertBefore(inst, first);
  for (int c = 0; c < 4; ++c) (rest[c] == kMasked ? first : inst)->mask[c] = kMasked;
}

template <class Visit>
void ForEachExport(CFG* cfg, Visit&& visit) {
  for (IRInst* inst : cfg->exit->insts)
    if (inst->Is(Attr::Export) && inst->destType != RegES) visit(inst);
}

}  // namespace

void SplitAlphaFromExports(CFG* cfg) {
  constexpr SwizzleOrMaskInfo kColours = {{kWritten, kWritten, kWritten, kMasked}};
  ForEachExport(cfg, [&](IRInst* inst) {
    if (inst->destType != RegEP && !IsSplitRgbAlpha(inst->mask)) Split(inst, kColours);
  });
}

void SplitExportsByChannel(CFG* cfg) {
  if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_SPLIT_ALPHA)) return;
  ForEachExport(cfg, [&](IRInst* inst) {
    for (int c = 0; FindFirstWrittenChannel(inst->mask) != FindLastWrittenChannel(inst->mask); ++c)
      if (inst->mask[c] != kMasked) Split(inst, ScalarMask[c]);
  });
}

}  // namespace ilc
