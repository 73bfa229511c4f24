/*
 * Walks backwards from each barrier that guards group memory to the nearest access on each way,
 * and makes that access return something. The walk within the barrier's own block comes first;
 * blocks reached from there wait in a list, and a visit mark lets each enter it once.
 */
#include "ilc/sched/drain_stores.h"

#include "ilc/groups/slots.h"

namespace ilc {
namespace {

// The same with what was there before as its result; IrLDSRead: there is none.
Op ReturningForm(Op op) {
  // Adding one distance works only while both ranges of opcodes list their operations in the same
  // order.
  constexpr int kDistance = IrLDSReadAdd - IrLDSAdd;
  if (op >= IrLDSAdd && op <= IrLDSMskor) return static_cast<Op>(op + kDistance);
  return op == IrLDSWrite ? IrLDSReadXchg : op == IrLDSCmp ? IrLDSCmpXchg : IrLDSRead;
}

bool GuardsGroupMemory(const Block* block) {
  if (!block->Is(BlockKind::SyncBarrier) || !block->barrier->Has<FencePayload>()) return false;
  const FencePayload& fence = block->barrier->Data<FencePayload>();
  return fence.lds || fence.threads;
}

class StoreDrainer {
 public:
  explicit StoreDrainer(CFG* cfg) : cfg_(cfg), waiting_(&cfg->compiler->passArena), seen_(cfg->NewVisit()) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      if (GuardsGroupMemory(block)) Walk(block, block->barrier->Prev());
    while (!waiting_.empty()) {
      Block* block = waiting_.pop_back();
      Walk(block, block->insts.Last());
    }
  }

 private:
  // From an instruction back to the last access before it.
  void Walk(Block* block, IRInst* from) {
    // Starts empty if the barrier is the block's first instruction; the walk then goes straight on
    // to the blocks before.
    for (IRInst* inst = from; inst; inst = inst->Prev()) {
      if (inst->Is(Attr::Lds)) return Drain(inst);
      // What lies before another barrier is found by that barrier's own walk.
      if (GuardsGroupMemory(block) && inst == block->barrier) return;
    }
    // A subroutine's entry leads back to its callers. Behind a call, both the subroutine's exit
    // and the calling block are followed.
    const sc::Vector<Block*>& ways = block->IsSubrEntry() ? block->subroutine->callers : block->predecessors;
    for (Block* before : ways) {
      Add(before);
      if (before->IsCall() && !block->IsSubrEntry()) Add(before->subroutine->exit);
    }
  }
  void Add(Block* block) {
    if (block->visit == seen_) return;
    block->visit = seen_;
    waiting_.push_back(block);
  }

  void Drain(IRInst* access) {
    // It returns a result already.
    if (FillsQueue(access)) return;
    const Op returning = ReturningForm(access->op());
    if (returning != IrLDSRead) return access->SetOpCode(returning);
    const bool isByte = access->Is(Attr::LdsWriteByte), isShort = access->Is(Attr::LdsWriteShort);
    // With no returning form, a read of the same address, offset and width follows the access.
    IRInst* read = NewIRInst(isByte ? IrLDSReadUByte : isShort ? IrLDSReadUShort : IrLDSRead, cfg_);
    read->SetDest(RegR, read->id);
    read->mask = ScalarMask[0];
    read->CopyOperand(1, access->In(1));
    read->Data<LdsPayload>().offset = access->Data<LdsPayload>().offset;
    read->AddResource(access);
    access->block->InsertAfter(access, read);
  }

  CFG* const cfg_;
  sc::Vector<Block*> waiting_;
  const uint32_t seen_;
};

}  // namespace

void DrainStores(CFG* cfg) {
  if (cfg->chip->facts.groups.barriersPassStores && !cfg->compiler->OptFlagIsOn(sc::SCFLAG_KEEP_STORES))
    StoreDrainer(cfg).Run();
}

}  // namespace ilc
