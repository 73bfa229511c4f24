// A set of memories with stores under way runs along the program's paths, until nothing changes any more.
#include "ilc/asm/acknowledgements.h"

#include <vector>

namespace ilc {

bool ReadsMemory(const IRInst* inst) {
  return inst->Is(Attr::UavLoad) || inst->Is(Attr::RbufLoad) || inst->op() == IrScratchLoad;
}
bool WritesMemory(const IRInst* inst) { return inst->Is(Attr::UavStore) || inst->op() == IrScratchStore; }

namespace {

using Memories = uint32_t;  // a bit for each UAV

constexpr Memories kAllUavs = 0xFFFF, kScratch = 1 << 16;
constexpr int kFirstShared = 8, kLastShared = 10;  // these UAVs lie over all others

Memories MemoryOf(const IRInst* inst) {
  if (!inst->Has<UavPayload>()) return kScratch;
  const UavPayload& how = inst->Data<UavPayload>();
  const bool isShared = how.resourceInRegister || (how.uav >= kFirstShared && how.uav <= kLastShared);
  return isShared ? kAllUavs : 1u << how.uav;
}

// Calls visit(block) for where the program may go on.
template <class Visit>
void ForEachNext(const Block* block, Visit&& visit) {
  if (block->IsCall()) return visit(block->subroutine->entry);
  for (const Block* next : block->successors) visit(next);
  if (!block->Is(BlockKind::SubrExit)) return;
  for (const Block* call : block->subroutine->callers)
    for (const Block* next : call->successors) visit(next);
}

// What is under way behind the block. Reads that have to wait get the number, unless it is 0.
Memories RunThrough(const Block* block, Memories pending, uint32_t number) {
  for (IRInst* inst : block->insts) {
    if (ReadsMemory(inst) && pending & MemoryOf(inst)) {
      pending = 0;
      if (number != 0) inst->visit = number;
    }
    if (WritesMemory(inst)) pending |= MemoryOf(inst);
    if (inst->Is(Attr::Fence) && inst->Has<FencePayload>() && inst->Data<FencePayload>().memory) pending = 0;
  }
  return pending;
}

}  // namespace

uint32_t FindWaitingReads(CFG* cfg) {
  const uint32_t number = cfg->NewVisit();
  std::vector<Memories> before(cfg->numBlocks);
  std::vector<const Block*> changed;
  std::vector<bool> isListed(cfg->numBlocks, true);
  for (const Block* block : cfg->blocks) changed.push_back(block);
  while (!changed.empty()) {
    const Block* block = changed.back();
    changed.pop_back();
    isListed[block->id] = false;
    const Memories behind = RunThrough(block, before[block->id], 0);
    ForEachNext(block, [&](const Block* next) {
      if ((behind & ~before[next->id]) == 0) return;
      before[next->id] |= behind;
      if (!isListed[next->id]) changed.push_back(next);
      isListed[next->id] = true;
    });
  }
  for (const Block* block : cfg->blocks) RunThrough(block, before[block->id], number);
  return number;
}

}  // namespace ilc
