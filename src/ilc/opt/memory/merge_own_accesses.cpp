#include "ilc/opt/memory/merge_own_accesses.h"

#include "ilc/opt/memory/forward_stores.h"
#include "ilc/opt/memory/location.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

constexpr int kMemory = 1, kPlace = 2;  // inputs of a load

// Nobody may have looked at the memory in between.
void TakeInEarlierStores(IRInst* store) {
  for (;;) {
    IRInst* const earlier = store->GetParm(StateInputOf(store, RegLDS));
    if (!earlier || earlier->op() != IrDSStore || earlier->block != store->block ||
        !earlier->HasSingleUse() ||
        earlier->Data<MemoryPayload>().offset != store->Data<MemoryPayload>().offset)
      return;
    const SwizzleOrMaskInfo channels = SubMasks(earlier->mask, store->mask);
    if (channels != kWriteNone && !AddChannels(store, earlier, channels)) return;
    earlier->ReplaceUses(earlier->GetParm(StateInputOf(earlier, RegLDS)));
    earlier->Kill();
  }
}

bool HasPlainResult(const IRInst* load) {
  return load->mask == RemoveOneZeroes(load->mask) && !load->clamp && load->shift == 0 &&
         !load->Data<MemoryPayload>().exchanges;
}

// The item whose memory it is, and the first dword there.
bool HaveOnePlace(const IRInst* a, const IRInst* b) {
  return a->GetParm(kMemory) == b->GetParm(kMemory) &&
         TraceValue(a->In(kPlace), 0) == TraceValue(b->In(kPlace), 0) &&
         TraceValue(a->In(kPlace), 1) == TraceValue(b->In(kPlace), 1);
}

void ReadFrom(IRInst* load, IRInst* source) { MakeMove(load, source, DefaultSwizzleFromMask(load->mask)); }

// Returns the load of what both want.
IRInst* Join(IRInst* first, IRInst* second) {
  if (first->HasPWInput()) {
    IRInst* all = Clone(first);
    all->SetDest(RegR, all->id);
    all->SetPWInput(nullptr);
    first->block->InsertBefore(first, all);
    ReadFrom(first, all);
    first = all;
  }
  first->mask = OrMasks(first->mask, second->mask);
  ReadFrom(second, first);
  return first;
}

}  // namespace

void MergeOwnAccesses(CFG* cfg) {
  if (cfg->chip->facts.generation != Generation::Selk) return;
  for (Block* block : cfg->blocks) {
    IRInst* last = nullptr;  // load
    for (IRInst* inst : block->insts) {
      if (inst->Is(Attr::Fence)) last = nullptr;
      if (inst->op() == IrDSStore) TakeInEarlierStores(inst);
      if (inst->op() == IrDSLoad && HasPlainResult(inst))
        last = last && HaveOnePlace(last, inst) ? Join(last, inst) : inst;
    }
  }
}

}  // namespace ilc
