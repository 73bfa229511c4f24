/*
 * Joins neighbouring reads of group memory within a block, two at a time. The walk holds back one
 * read, with the move behind it, until the next turns up. If both agree in resource and offset, a
 * double access and one move replace the four instructions, and the readers turn to the new move.
 * A write to group memory drops the read held back, so no pair reaches across it. Where slot x is
 * to stay free, a second pass over the block shifts vectors of results out of channel x.
 */
#include "ilc/sched/paired_reads.h"

#include "ilc/groups/slots.h"
#include "ilc/sched/channels.h"

namespace ilc {
namespace {

// An access, and the move that takes its result from the queue.
struct QueuedRead {
  IRInst* access = nullptr;
  IRInst* taker = nullptr;
};

// The move must stand directly behind its access and write one channel. Clamp and shift rule it
// out, as the move that replaces it is built without them.
QueuedRead ReadAt(IRInst* inst) {
  IRInst* taker = inst->op() == IrLDSRead ? inst->Next() : nullptr;
  const bool isPlain = taker && taker->GetParm(1) == inst && taker->Is(Attr::Move) && !taker->clamp &&
                       !taker->shift && !taker->Is(InstRoot) && WrittenChannel(taker->mask) >= 0;
  return isPlain ? QueuedRead{inst, taker} : QueuedRead();
}

// Whether the second result completes a vector that nobody reads without it.
bool MakeVector(const QueuedRead& first, const QueuedRead& second) {
  // With a single use, the first result is wanted only by the second move, so the pair may stand
  // at the second access. Equal masks would give two results one channel.
  return second.taker->GetPWInput() == first.taker && first.taker->HasSingleUse() &&
         first.taker->mask != second.taker->mask && first.taker->destType == second.taker->destType &&
         !first.taker->Is(InstPreNamed) && !second.taker->Is(InstPreNamed);
}

// The joint access has two addresses, but takes its offset and resource from the first read alone.
bool AreNear(const QueuedRead& first, const QueuedRead& second) {
  const IRInst *a = first.access, *b = second.access;
  return a->NumInputs() == 2 && b->NumInputs() == 2 && a->GetParm(2) == b->GetParm(2) &&
         a->Data<LdsPayload>().offset == b->Data<LdsPayload>().offset;
}

// `passed` marks the instructions up to the second access.
bool IsReadBetween(const QueuedRead& first, const QueuedRead& second, uint32_t passed) {
  // The walk marks what it reaches, so a marked reader in this block stands before the second
  // access, or is part of the second read itself.
  for (const Operand* use = first.taker->readers().first(); use; use = use->NextReader())
    if (use->reader()->block == second.access->block && use->reader()->visit == passed) return true;
  return false;
}

// Has the value computed before `place`, if all that it takes is there.
bool ComputeBefore(IRInst* value, IRInst* place, int depth = 3) {
  if (value->block != place->block || value->IsLoadConst() || value->op() == IrPhi ||
      value->block->Precedes(value, place))
    return true;
  // With a depth of 3, a chain of three operations can move; a fourth that would have to move,
  // too, is refused.
  if (depth == 0 || !value->Is(Attr::Alu) || value->Is(Attr::Lds) || value->destType != RegR ||
      value->Is(InstPreNamed) || value->Is(InstRoot) || SlotNeedOf(value) != SlotNeed::Channels)
    return false;
  for (int i = 1; i <= value->NumInputs(); ++i) {
    IRInst* input = value->GetParm(i);
    // An address made from the first result fails here: the move that takes this result reads the
    // queue, not a RegR.
    if (!input || !(input->IsLoadConst() || input->destType == RegR) ||
        !ComputeBefore(input, place, depth - 1))
      return false;
  }
  // The inputs were moved before this, so they stand ahead of the value.
  value->Remove();
  place->block->InsertBefore(place, value);
  return true;
}

// Readers of the one result then find it in a channel of the other instruction.
void MoveReaders(IRInst* from, IRInst* to, uint8_t channel) {
  const int before = WrittenChannel(from->mask);
  for (Operand *use = from->readers().first(), *next; use; use = next) {
    // SetParm hands the use to another instruction, so its successor is fetched first.
    next = use->NextReader();
    for (int c = 0; c < 4; ++c)
      if (use->swizzle[c] == before) use->swizzle[c] = channel;
    use->reader()->SetParm(use->reader()->IndexOf(*use), to);
  }
}

// Both new instructions go directly before `place`, so it must lie behind the computation of both
// addresses and ahead of the readers of either result.
void Pair(const QueuedRead& first, const QueuedRead& second, IRInst* place, bool leavesSlotX) {
  CFG* cfg = first.access->cfg;
  Block* block = place->block;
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
  taker->SetParm(1, access);
  block->InsertBefore(place, access);
  block->InsertBefore(place, taker);
  if (MakeVector(first, second)) {
    const int channels[] = {WrittenChannel(first.taker->mask), WrittenChannel(second.taker->mask)};
    taker->mask = kWriteNone;
    taker->In(1).swizzle = kAnySwizzle;
    // Each result goes to the channel that its old move wrote: for y and then w, y takes 0 from
    // the queue and w takes 1.
    for (uint8_t i = 0; i < 2; ++i) {
      taker->mask[channels[i]] = kWritten;
      taker->In(1).swizzle[channels[i]] = i;
    }
    // If the first move continued a vector itself, the new one keeps those channels in its stead.
    if (IRInst* kept = first.taker->GetPWInput()) taker->SetPWInput(kept);
    second.taker->ReplaceUses(taker);
  } else {
    // Separate results go to x and y, or to z and w where x is to stay free.
    const uint8_t channel = leavesSlotX ? 2 : 0;
    taker->mask = kWriteNone;
    taker->In(1).swizzle = kAnySwizzle;
    for (uint8_t i = 0; i < 2; ++i) {
      taker->mask[channel + i] = kWritten;
      taker->In(1).swizzle[channel + i] = i;
    }
    MoveReaders(first.taker, taker, channel);
    MoveReaders(second.taker, taker, channel + 1);
  }
  // Users die before what they use: the second move may keep the first, and each move reads its
  // access.
  for (const QueuedRead& read : {second, first}) {
    read.taker->Kill();
    read.access->Kill();
  }
}

// False: the two can't be one.
bool Join(const QueuedRead& first, const QueuedRead& second, uint32_t passed, bool leavesSlotX) {
  if (!AreNear(first, second)) return false;
  if (!MakeVector(first, second)) {
    // Separate results change channels, which both moves must allow.
    if (!InstHasAlternativeForm(first.taker) || !InstHasAlternativeForm(second.taker)) return false;
    // Who wants the first result already may have both.
    if (IsReadBetween(first, second, passed)) {
      // At the first access the second address may not exist yet. What computes it moves up, or
      // the reads stay apart.
      if (!ComputeBefore(second.access->GetParm(1), first.access)) return false;
      Pair(first, second, first.access, leavesSlotX);
      return true;
    }
  }
  Pair(first, second, second.access, leavesSlotX);
  return true;
}

// ---- vectors of results ----

// A move from the queue into a vector that others have begun, or begin.
bool TakesResult(const IRInst* inst) {
  return inst && inst->Is(Attr::Move) && inst->destType == RegR && inst->GetParm(1) &&
         inst->GetParm(1)->destType == RegLDS_Q && !inst->Is(InstPreNamed) && !inst->Is(InstRoot);
}

// Accesses issue in slot x, so a move into x waits for a group without one. A vector that leaves w free
// stands in y, z and w instead.
void LeaveSlotX(IRInst* last) {
  constexpr uint32_t kMostReaders = 16;
  if (last->readers().size() > kMostReaders) return;
  for (const Operand* use = last->readers().first(); use; use = use->NextReader()) {
    const IRInst* reader = use->reader();
    if (reader->op() == IrPhi || !reader->Is(Attr::Alu) || TakesAsItStands(reader, reader->IndexOf(*use)))
      return;
  }
  // The whole chain is checked before a part changes, as parts and readers must shift together.
  // Another reader of an inner part would still look in the old channels.
  for (const IRInst* part = last; part; part = part->GetPWInput())
    if (!TakesResult(part) || part->mask[3] != kMasked || (part != last && !part->HasSingleUse())) return;
  for (IRInst* part = last; part; part = part->GetPWInput()) {
    // Only the places shift, not what is taken from the queue: 0 and 1 in x and y become 0 and 1
    // in y and z.
    SwizzleOrMaskInfo& from = part->In(1).swizzle;
    from = {{kAny, from[0], from[1], from[2]}};
    part->mask = {{kMasked, part->mask[0], part->mask[1], part->mask[2]}};
  }
  for (Operand* use = last->readers().first(); use; use = use->NextReader())
    for (int c = 0; c < 4; ++c)
      if (use->swizzle[c] < 3) ++use->swizzle[c];
}

}  // namespace

void PairReads(CFG* cfg, bool leavesSlotX) {
  const uint32_t passed = cfg->NewVisit();
  for (Block* block : cfg->blocks) {
    QueuedRead waiting;
    for (IRInst *inst = block->insts.First(), *next; inst; inst = next) {
      next = inst->Next();
      inst->visit = passed;
      if (inst->destType == RegLDS) waiting = {};  // the memory changes
      const QueuedRead read = ReadAt(inst);
      if (!read.access) continue;
      // Fetched before the join, which kills both instructions of the read.
      next = read.taker->Next();
      read.taker->visit = passed;
      const bool isJoined = waiting.access && Join(waiting, read, passed, leavesSlotX);
      // A read that can't join takes the place of the one that waited. If A and B differ in
      // offset, B may still pair with C, but A stays alone.
      waiting = isJoined ? QueuedRead() : read;
    }
    if (!leavesSlotX) continue;
    for (IRInst* inst : block->insts)
      if (inst->HasPWInput() && TakesResult(inst)) LeaveSlotX(inst);
  }
}

}  // namespace ilc
