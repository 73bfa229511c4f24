#include "ilc/sched/paired_reads.h"

#include "ilc/sched/channels.h"

namespace ilc {
namespace {

// An access, and the move that takes its result from the queue.
struct QueuedRead {
  IRInst* access = nullptr;
  IRInst* taker = nullptr;
};

QueuedRead ReadAt(IRInst* inst) {
  IRInst* taker = inst->op() == IrLDSRead ? inst->Next() : nullptr;
  const bool isFree = taker && taker->GetParm(1) == inst && !taker->clamp && !taker->shift &&
                      !taker->Is(InstRoot) && InstHasAlternativeForm(taker);
  return isFree ? QueuedRead{inst, taker} : QueuedRead();
}

// `passed` marks the instructions up to the second access.
bool CanPair(const QueuedRead& first, const QueuedRead& second, uint32_t passed) {
  const IRInst *a = first.access, *b = second.access;
  if (a->NumInputs() != 2 || b->NumInputs() != 2 || a->GetParm(2) != b->GetParm(2) ||
      a->Data<LdsPayload>().offset != b->Data<LdsPayload>().offset)
    return false;
  for (const Operand* use = first.taker->readers().first(); use; use = use->NextReader())
    if (use->reader()->block == b->block && use->reader()->visit == passed) return false;
  return true;
}

// Who read the one result finds it in a channel of the other instruction.
void MoveReaders(IRInst* from, IRInst* to, uint8_t channel) {
  const int before = WrittenChannel(from->mask);
  for (Operand *use = from->readers().first(), *next; use; use = next) {
    next = use->NextReader();
    for (int c = 0; c < 4; ++c)
      if (use->swizzle[c] == before) use->swizzle[c] = channel;
    use->reader()->SetParm(use->reader()->IndexOf(*use), to);
  }
}

void Pair(const QueuedRead& first, const QueuedRead& second) {
  CFG* cfg = first.access->cfg;
  Block* block = second.access->block;
  constexpr SwizzleOrMaskInfo kBoth = {{kWritten, kWritten, kMasked, kMasked}};
  IRInst* access = NewIRInst(IrLDSRead2, cfg);
  access->SetDest(RegLDS_Q, access->id);
  access->mask = kBoth;
  access->Data<LdsPayload>().offset = first.access->Data<LdsPayload>().offset;
  access->CopyOperand(1, first.access->In(1));
  access->CopyOperand(2, second.access->In(1));
  access->AddResource(first.access->GetParm(2));
  IRInst* taker = NewIRInst(IrMovFloat, cfg);
  taker->SetDest(RegR, taker->id);
  taker->mask = kBoth;
  taker->SetParm(1, access);
  taker->In(1).swizzle = {{0, 1, kAny, kAny}};
  block->InsertBefore(second.access, access);
  block->InsertBefore(second.access, taker);
  MoveReaders(first.taker, taker, 0);
  MoveReaders(second.taker, taker, 1);
  for (const QueuedRead& read : {first, second}) {
    read.taker->Kill();
    read.access->Kill();
  }
}

}  // namespace

void PairReads(CFG* cfg) {
  const uint32_t passed = cfg->NewVisit();
  for (Block* block : cfg->blocks) {
    QueuedRead waiting;
    for (IRInst *inst = block->insts.First(), *next; inst; inst = next) {
      next = inst->Next();
      inst->visit = passed;
      if (inst->destType == RegLDS) waiting = {};  // the memory changes
      const QueuedRead read = ReadAt(inst);
      if (!read.access) continue;
      next = read.taker->Next();
      read.taker->visit = passed;
      if (waiting.access && CanPair(waiting, read, passed)) {
        Pair(waiting, read);
        waiting = {};
      } else {
        waiting = read;
      }
    }
  }
}

}  // namespace ilc
