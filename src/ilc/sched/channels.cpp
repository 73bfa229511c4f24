/*
 * Chooses the channels that results are written to, so that fewer moves are needed and pairs of
 * coordinates don't crowd the same two channels. FoldMoves lets an operation write directly what a
 * move would make of its result, and SpreadCoordinates sends every second pair to z and w. The
 * other functions tell whether a result of one channel could go to another, and carry that out.
 * MoveWrite changes the writer alone, so its caller must see to the readers.
 */
#include "ilc/sched/channels.h"

#include <utility>

#include "ilc/groups/clause.h"

namespace ilc {
namespace {

// A phi joins values of one register. A move to another channel mostly keeps both values alive, which could
// have one register but for the new channel.
bool WantsItsPlace(const IRInst* reader, int input) {
  return reader->op() == IrPhi || reader->Is(Attr::Move) || TakesAsItStands(reader, input);
}

// With an input for kept channels, the written channel decides which old value is replaced, so it
// isn't free to change.
bool IsResultFree(const IRInst* inst) {
  return RegTypeIsGpr(inst->destType) && !inst->Is(InstPreNamed) && !inst->Is(InstExport) &&
         !inst->Is(InstCoalescingCopy) && !inst->HasPWInput();
}

// Whether the operation could write other channels, for all that it is itself.
bool CanPermute(const IRInst* inst) {
  const OpTables& ops = inst->cfg->ops();
  const SlotNeed need = SlotNeedOf(inst);
  if (need != SlotNeed::Channels && need != SlotNeed::Trans) return false;
  if (inst->info->opClass == OpClass::Double || ops.CannotPermuteOutputs(inst->op())) return false;
  return (need != SlotNeed::Channels || ops.ParallelOp(inst->op())) && IsResultFree(inst);
}

// What a fetch brings to each channel; null: it can't choose.
SwizzleOrMaskInfo* OrderOf(IRInst* inst) {
  const ClauseKind kind = KindOf(inst);
  if (kind != ClauseKind::Fetch && kind != ClauseKind::VertexFetch) return nullptr;
  if (inst->op() == IrCbLoad) return &inst->Data<MemoryPayload>().swizzle;
  if (inst->op() == IrUavLoad) {
    UavPayload& how = inst->Data<UavPayload>();
    return how.fetchStatus ? nullptr : &how.swizzle;
  }
  const bool isFetch =
      inst->Is(Attr::TexSample) || inst->op() == IrLdBuffer || inst->op() == IrImmedConstLoad;
  return isFetch && !inst->Data<FetchPayload>().fetchStatus ? &inst->Data<FetchPayload>().swizzle : nullptr;
}

bool IsPlainMove(const IRInst* inst) {
  if (!inst->Is(Attr::Move) || inst->destType != RegR || inst->In(1).negate || inst->In(1).absolute ||
      inst->clamp || inst->shift != 0 || inst->NumInputs() != 1 + inst->HasPWInput() ||
      inst->Is(InstPreNamed) || inst->Is(InstExport) || inst->Is(InstRoot) || inst->Is(InstCoalescingCopy))
    return false;
  return RemoveOneZeroes(inst->mask) == inst->mask;
}

// What stands anywhere in its block: it reads registers and constants that are always there.
bool ReadsValuesOnly(const IRInst* inst) {
  for (int i = 1; i <= inst->NumInputs(); ++i) {
    const IRInst* def = inst->GetParm(i);
    if (!def || def->Is(Attr::Lds) ||
        !(def->IsLoadConst() || def->destType == Regkc || RegTypeIsGpr(def->destType)))
      return false;
  }
  // Further inputs, such as one for kept channels, would tie the instruction to its place.
  return inst->NumInputs() == inst->OperationInputs();
}

// The operation writes what the move would have made of its result. False: it can't. A slot for each channel
// does what a move would take one for.
bool ComputeFor(const IRInst* move, IRInst* inst) {
  // Nothing changes before the last return of false, so a refusal leaves the operation as it was.
  const SwizzleOrMaskInfo& read = move->In(1).swizzle;
  for (int c = 0; c < 4; ++c)
    if (move->mask[c] == kWritten && (!SrcChannelHasData(read[c]) || inst->mask[read[c]] != kWritten))
      return false;
  if (const int channel = WrittenChannel(move->mask); channel >= 0 && WrittenChannel(inst->mask) >= 0) {
    MoveWrite(inst, channel);
    return true;
  }
  if (SlotNeedOf(inst) != SlotNeed::Channels) return false;
  for (int i = 1; i <= inst->OperationInputs(); ++i) {
    // Joins the two swizzles. If the move writes x and y from y and x, the operation's x takes
    // before[1] and its y takes before[0]. If the move spreads x over x, y and z, three channels
    // compute the same.
    const SwizzleOrMaskInfo before = inst->In(i).swizzle;
    for (int c = 0; c < 4; ++c) inst->In(i).swizzle[c] = move->mask[c] == kWritten ? before[read[c]] : kAny;
  }
  inst->mask = move->mask;
  return true;
}

}  // namespace

void FoldMoves(CFG* cfg) {
  for (Block* block : cfg->blocks)
    for (IRInst* move : block->insts) {
      if (!IsPlainMove(move)) continue;
      // The move must be its one use, as another reader would find the channels changed.
      IRInst* const inst = move->GetParm(1);
      if (!inst || inst->block != block || !inst->HasSingleUse() || inst->Is(Attr::Move) ||
          inst->Is(InstRoot) || !CanPermute(inst) || !ReadsValuesOnly(inst) || !ComputeFor(move, inst))
        continue;
      // The operation goes down to the move, because the value whose channels the move keeps may
      // be made in between.
      inst->Remove();
      block->InsertBefore(move, inst);
      if (IRInst* kept = move->GetPWInput()) inst->SetPWInput(kept);
      move->ReplaceUses(inst);
      move->Kill();
    }
}

void SpreadCoordinates(CFG* cfg) {
  constexpr SwizzleOrMaskInfo kLower = {{kWritten, kWritten, kMasked, kMasked}},
                              kUpper = {{kMasked, kMasked, kWritten, kWritten}};
  for (Block* block : cfg->blocks) {
    bool isNextUpper = false;
    for (IRInst* inst : block->insts) {
      if (!inst->Is(Attr::Alu) || inst->mask != kLower || !inst->HasSingleUse() || !CanPermute(inst) ||
          SlotNeedOf(inst) != SlotNeed::Channels)
        continue;
      Operand* use = inst->readers().first();
      if (!use->reader()->Is(Attr::TexSample) || use->reader()->IndexOf(*use) != 1) continue;
      // The first pair of a block stays in x and y, the second goes to z and w, the third stays
      // again. Only pairs that pass the tests above count.
      if (std::exchange(isNextUpper, !isNextUpper)) {
        for (int i = 1; i <= inst->NumInputs(); ++i) {
          const SwizzleOrMaskInfo before = inst->In(i).swizzle;
          inst->In(i).swizzle = {{kAny, kAny, before[0], before[1]}};
        }
        inst->mask = kUpper;
        // The one reader follows: 0 and 1 become 2 and 3, and other selectors stay.
        for (int p = 0; p < 4; ++p)
          if (use->swizzle[p] < 2) use->swizzle[p] = static_cast<uint8_t>(use->swizzle[p] + 2);
      }
    }
  }
}

bool CanMoveWrite(const IRInst* inst) {
  if (WrittenChannel(inst->mask) < 0) return false;
  // A fetch moves its result by changing the order in which it brings channels. Here the order is
  // only tested for being there, not written.
  return CanPermute(inst) || (IsResultFree(inst) && OrderOf(const_cast<IRInst*>(inst)));
}

bool TakesAsItStands(const IRInst* reader, int input) {
  const bool isLoad = reader->Is(Attr::UavLoad) || reader->op() == IrScratchLoad;
  if (isLoad && KindOf(reader) == ClauseKind::None) return true;  // it is no fetch
  return reader->Is(Attr::MemStore) || reader->Is(Attr::UavStore) || reader->Is(Attr::Gds) ||
         reader->Is(InstExport) || (reader->HasPWInput() && input == reader->NumInputs());
}

// A single reader that wants the value in its channel is enough for a refusal. So are more than 16
// readers, which bounds the search.
bool InstHasAlternativeForm(const IRInst* inst) {
  constexpr uint32_t kMostReaders = 16;
  if (!CanMoveWrite(inst) || inst->readers().size() > kMostReaders) return false;
  for (const Operand* use = inst->readers().first(); use; use = use->NextReader())
    if (WantsItsPlace(use->reader(), use->reader()->IndexOf(*use))) return false;
  return true;
}

// Needs a result of one channel, as the old channel is used as an index. It is returned so that
// the caller can redirect readers.
int MoveWrite(IRInst* inst, int channel) {
  const int before = WrittenChannel(inst->mask);
  if (before == channel) return before;
  SwizzleOrMaskInfo* const order = OrderOf(inst);
  if (order) (*order)[channel] = (*order)[before];
  for (int i = 1; !order && i <= inst->NumInputs(); ++i) {
    // An input that is read at the same position for both channels stays as it is. Otherwise its
    // selector moves along: if the positions are 1 and 3, the selector at 1 goes to 3 and leaves
    // kAny behind.
    const int from = PositionFor(inst, i, before), to = PositionFor(inst, i, channel);
    if (from == to) continue;
    SwizzleOrMaskInfo& swizzle = inst->In(i).swizzle;
    swizzle[to] = std::exchange(swizzle[from], kAny);
  }
  inst->mask = ScalarMask[channel];
  return before;
}

}  // namespace ilc
