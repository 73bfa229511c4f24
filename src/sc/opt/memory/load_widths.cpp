// Drops the channels of image samples that nobody reads. A sample's result has a dword for each channel that
// it fetches, and one more for the status if it asks for that.
#include "sc/core/compiler.h"
#include "sc/ir/inst_classes.h"
#include "sc/opt/memory/fetches.h"

namespace sc {
namespace {

// A bit for each dword of a sample's result.
struct OpndReduceLoadWidthsData : SCOpndPhaseData {
  uint32_t used = 0;
  uint32_t dropped = 0;
};
using Dwords = OpndReduceLoadWidthsData;

uint32_t BitsBelow(uint32_t count) { return (1u << count) - 1; }
uint32_t CountBits(uint32_t bits) { return static_cast<uint32_t>(__builtin_popcount(bits)); }

template <class Visit>
void ForEachReader(const SCCFG* cfg, Visit visit) {
  for (const SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
        if (Dwords* dwords = inst->GetSrcOperand(i)->Data<Dwords>()) visit(inst, i, *dwords);
}

// The chip fetches one channel at least, so the last stays if no other does.
bool Narrow(SCInstImage* sample) {
  constexpr uint32_t kChannels = 4;
  Dwords& dwords = *sample->Dst()->Data<Dwords>();
  const uint32_t fetched = sample->dmask;
  for (uint32_t channel = 0; channel < kChannels; ++channel) {
    const uint32_t bit = 1u << channel, dword = 1u << CountBits(fetched & BitsBelow(channel));
    if (!(fetched & bit) || (dwords.used & dword) || sample->dmask == bit) continue;
    sample->dmask = static_cast<uint8_t>(sample->dmask & ~bit);
    sample->Dst()->size -= 4;
    dwords.dropped |= dword;
  }
  return dwords.dropped != 0;
}

}  // namespace

bool ReduceLoadWidths(SCCFG* cfg) {
  Arena* arena = &cfg->compiler->passArena;
  Vector<SCInstImage*> samples(arena);
  for (const SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      if (inst->Is(op::image_sample, op::image_sample_o, op::image_sample_cl_o) &&
          !inst->As<SCInstImage>()->d16)
        samples.push_back(inst->As<SCInstImage>());

  for (const SCInst* sample : samples) sample->Dst()->phaseData = arena->New<Dwords>();
  ForEachReader(cfg, [](const SCInst* reader, uint32_t i, Dwords& dwords) {
    dwords.used |= BitsBelow(reader->GetSrcDwordSize(i)) << reader->GetSrcSubLoc(i) / 4;
  });
  bool changed = false;
  for (SCInstImage* sample : samples) changed |= Narrow(sample);
  ForEachReader(cfg, [](SCInst* reader, uint32_t i, const Dwords& dwords) {
    const uint32_t from = reader->GetSrcSubLoc(i);
    reader->SetSrcSubLoc(i,
                         static_cast<uint16_t>(from - 4 * CountBits(dwords.dropped & BitsBelow(from / 4))));
  });
  for (const SCInst* sample : samples) sample->Dst()->phaseData = nullptr;
  return changed;
}

}  // namespace sc
