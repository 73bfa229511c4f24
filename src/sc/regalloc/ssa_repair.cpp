// Values that come to a block in several holders, and values that a loop's first block expects in a holder
// which a back edge to it has lost. Where every edge has the value in some registers, a phi joins them. Else
// the blocks that counted on the holder load the value again, into the same registers, before they read it.
// To load it on the back edge instead would cost as much in every iteration, even without a read.
//
//   B1:          vt1 = ...
//   B2 (B1, B3): ... = vt1    B1 brings it, and the walk doesn't know B3 yet
//   B3 (B2):     vt5 = ...    takes vt1's registers. So B2 becomes: vt2 = load; ... = vt2
#include <algorithm>

#include "sc/ir/lanes.h"
#include "sc/regalloc/constraints.h"
#include "sc/regalloc/spill.h"

namespace sc {

namespace {

// Takes the smallest number out of the set, or returns -1.
int32_t TakeFirst(BitSet& set) {
  for (uint32_t i = 0; i < set.wordCount(); ++i)
    if (uint32_t& word = set.words()[i]; word != 0) {
      const auto bit = static_cast<uint32_t>(__builtin_ctz(word));
      word &= word - 1;
      return static_cast<int32_t>(32 * i + bit);
    }
  return -1;
}

// The walk comes to one of its edges only later.
bool IsPredProvisional(const BlockSpills& block) {
  return std::any_of(block.preds.begin(), block.preds.end(),
                     [&](const BlockSpills* pred) { return pred->position >= block.position; });
}

}  // namespace

void Spiller::ReconstructSSA() {
  const Vector<SCBlock*>& postOrder = context_.blocks[group_];
  bool changed = true;
  for (uint32_t round = 1; changed; ++round) {
    changed = false;
    for (uint32_t i = postOrder.size(); i-- > 0;) changed |= FindLostHolders(&State(postOrder[i]), round);
  }
  for (uint32_t i = postOrder.size(); i-- > 0;)
    if (!State(postOrder[i]).lost.empty()) RestoreLostValues(postOrder[i]);
  KeepReloadPhis();
}

// Notes in the values how a block leaves them.
void Spiller::NoteExit(const BlockSpills& pred) {
  NewStamp();
  pred.atExit.ForEach([&](SCOperand* holder) {
    Value* value = ValueIn(holder);
    value->stamp = stamp_;
    value->found = holder;
    value->isLost = false;
    value->restored = nullptr;
  });
  for (const BlockSpills::Lost& lost : pred.lost) {
    Value* value = ValueIn(lost.holder);
    if (value->stamp != stamp_ || value->found != lost.holder) continue;
    value->isLost = true;
    value->restored = lost.restored;
  }
}

// True when there are new ones. There are many blocks and few that lose something, so this doesn't look at
// the values that all of them hold.
bool Spiller::FindLostHolders(BlockSpills* block, uint32_t round) {
  bool any = false;
  const auto add = [&](uint32_t reg) {
    if (block->lostAtEntry && block->lostAtEntry->Has(reg)) return;
    found_.Add(reg);
    any = true;
  };
  for (const BlockSpills* pred : block->preds) {
    // What a back edge doesn't bring at all is known behind the first round.
    if (pred->position >= block->position && round == 1)
      block->atEntry.ForEachUnlike(pred->atExit, [&](uint32_t reg, const SCOperand* holder) {
        const Value& value = *ValueIn(holder);
        const auto first = static_cast<uint32_t>(GetCurrentRangeColor(value, holder));
        if (!value.fixed && pred->atExit.Find(holder, first, value.dwords) < 0) add(reg);
      });
    if (pred->lostInRound + 1 < round) continue;  // nothing new since then
    for (const BlockSpills::Lost& lost : pred->lost) {
      const int32_t reg = block->atEntry.Find(lost.holder, lost.first, lost.dwords);
      if (reg >= 0 && pred->atExit.Find(lost.holder, lost.first, lost.dwords) >= 0)
        add(static_cast<uint32_t>(reg));
    }
    if (any) AddLost(block, round);
    any = false;
  }
  return block->lostInRound == round;
}

// Adds the values that are found, in the order of their registers.
void Spiller::AddLost(BlockSpills* block, uint32_t round) {
  if (!block->lostAtEntry) block->lostAtEntry = arena_->New<BitSet>(arena_, numRegsAvail_);
  block->lostAtEntry->AddAll(found_);
  block->lostInRound = round;
  block->lost.Reserve(block->lost.size() + found_.Count());
  for (int32_t reg; (reg = TakeFirst(found_)) >= 0;) {
    SCOperand* holder = block->atEntry.At(static_cast<uint32_t>(reg));
    const Value& value = *ValueIn(holder);
    const auto first = static_cast<uint16_t>(GetCurrentRangeColor(value, holder));
    block->lost.push_back({holder, nullptr, first, static_cast<uint16_t>(value.dwords), true});
  }
}

// Notes in the values what stands for lost holders where a block ends.
void Spiller::NoteRestored(const BlockSpills& pred) {
  NewStamp();
  for (const BlockSpills::Lost& lost : pred.lost) {
    if (!lost.restored) continue;
    Value* value = ValueIn(lost.holder);
    value->stamp = stamp_;
    value->found = lost.holder;
    value->restored = lost.restored;
  }
}

// What stands for a lost holder at the block's entry: the reload that all edges bring, or a phi of theirs.
void Spiller::FindRestored(SCBlock* block) {
  BlockSpills& state = State(block);
  const bool isHeader = IsPredProvisional(state);
  // A single edge brings the holder lost, too, so there's nothing to join.
  const bool mayGetPhis = MayGetPhis(block) && (isHeader || state.preds.size() > 1);
  for (uint32_t i = 0; i < state.preds.size() && (mayGetPhis || !isHeader); ++i) {
    const BlockSpills& pred = *state.preds[i];
    if (mayGetPhis)
      NoteExit(pred);
    else
      NoteRestored(pred);
    for (BlockSpills::Lost& lost : state.lost) {
      const Value& value = *ValueIn(lost.holder);
      const bool isHeld = value.stamp == stamp_;
      const bool arrives = !isHeader && isHeld && value.found == lost.holder &&
                           (mayGetPhis || pred.atExit.Find(lost.holder, lost.first, lost.dwords) >= 0);
      lost.restored = arrives && (i == 0 || lost.restored == value.restored) ? value.restored : nullptr;
      lost.isOnAllEdges &= isHeld && (isHeader || !value.isLost || value.restored);
    }
  }
  for (BlockSpills::Lost& lost : state.lost) {
    Value* value = ValueIn(lost.holder);
    if (mayGetPhis && !lost.restored && lost.isOnAllEdges && MayGetPhi(block, *value))
      lost.restored = CreateReloadPhi(block, value, GetCurrentRangeColor(*value, lost.holder));
  }
}

bool Spiller::ReadsLostValue(const BlockSpills& block) const {
  return std::any_of(block.lost.begin(), block.lost.end(), [&](const BlockSpills::Lost& lost) {
    const Vector<uint32_t>& readIn = ValueIn(lost.holder)->readIn;
    return std::binary_search(readIn.begin(), readIn.end(), block.position);
  });
}

void Spiller::RestoreLostValues(SCBlock* block) {
  BlockSpills& state = State(block);
  FindRestored(block);
  if (!ReadsLostValue(state)) return;
  live_.Assign(RegData(block)->live->liveIn);
  NewStamp();
  for (const BlockSpills::Lost& lost : state.lost) {
    Value* value = ValueIn(lost.holder);
    value->stamp = stamp_;
    value->found = lost.holder;
    value->restored = lost.restored;
  }
  bool lanesLeft = false;  // without what is loaded from then on
  for (SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next()) {
    for (uint32_t i = 0; i < inst->NumSrcs() && IsConcerned(inst); ++i) {
      Value* value = ValueRead(inst, i);
      if (!value || value->stamp != stamp_ || value->found != inst->GetSrcOperand(i)) continue;
      SCOperand* restored = value->restored;
      if (!restored) restored = CreateReload(inst, value, GetCurrentRangeColor(*value, value->found));
      if (!lanesLeft) value->restored = restored;
      inst->ReplaceSrcOperand(i, restored);
    }
    if (group_ != SCREGS_VECTOR || !WritesExec(inst)) continue;
    lanesLeft = !ActivatesLanes(inst);
    if (lanesLeft) continue;
    for (const BlockSpills::Lost& lost : state.lost) ValueIn(lost.holder)->restored = lost.restored;
  }
  for (BlockSpills::Lost& lost : state.lost) lost.restored = ValueIn(lost.holder)->restored;
}

// ---- phis that join holders ----

// Copies for it must have a place at the end of each edge, with the right lanes. A scalar is back from its
// lane as fast as it is copied, and so is a constant.
bool Spiller::MayGetPhi(const SCBlock* block, const Value& value) const {
  return MayGetPhis(block) && !IsRecomputed(value) && IsWhole(value, RegData(block)->live->liveIn);
}

bool Spiller::MayGetPhis(const SCBlock* block) const {
  if (RegData(block)->live->lanesWaited) return false;  // what the phi's inputs lie in may be overwritten
  if (group_ != SCREGS_VECTOR || block->NumPreds() != State(block).preds.size() || !KeepsLanesForPhis(block))
    return false;
  return std::all_of(block->preds.begin(), block->preds.end(),
                     [](const SCBlock* pred) { return pred->NumSuccs() == 1; });
}

// The phi has no inputs until it turns out to be read.
SCOperand* Spiller::CreateReloadPhi(SCBlock* block, Value* value, int32_t reg) {
  SCInst* phi = MakeSCInst(regAlloc_.compiler, op::phi);
  phi->SetDstRegWithSize(0, TempKind(group_), 0, static_cast<uint16_t>(4 * value->dwords));
  block->InsertAfterPhis(phi);
  reloadPhis_.push_back(phi);
  return NoteHolder(Record(phi, RegColor(reg), value->range), value);
}

// Keeps those that the program reads, directly or through others of them.
void Spiller::KeepReloadPhis() {
  if (reloadPhis_.empty()) return;
  for (const SCBlock* block : context_.blocks[group_])
    for (const SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next())
      for (uint32_t i = 0; i < inst->NumSrcs() && IsConcerned(inst); ++i)
        KeepIfReloadPhi(inst->GetSrcOperand(i));
  while (!keptPhis_.empty()) {
    SCInst* phi = keptPhis_.pop_back();
    TransformPhi(regAlloc_.compiler, phi);
    for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
      SCInst* copy = phi->GetSrcDef(i);
      EmitOrFixupBackedgePhiReload(copy, ValueOf(phi->Dst()));
      KeepIfReloadPhi(copy->GetSrcOperand(0));
    }
  }
  for (SCInst* phi : reloadPhis_)
    if (phi->NumSrcs() == 0) phi->block->Remove(phi);
}

void Spiller::KeepIfReloadPhi(const SCOperand* holder) {
  const Value* value = ValueOf(holder);
  if (!value || holder == value->operand) return;
  SCInst* phi = holder->Def();
  if (!phi->IsPhi() || phi->NumSrcs() != 0) return;
  for (uint32_t i = 0; i < phi->block->NumPreds(); ++i)
    phi->SetSrcOperandSublocSize(i, GetBlkLastReloadInst(phi->block->preds[i], value), 0, holder->size);
  AllocateLastUse(regAlloc_.compiler, phi);
  keptPhis_.push_back(phi);
}

// The holder with which the walk left the block. There is one.
SCOperand* Spiller::GetBlkLastReloadInst(const SCBlock* block, const Value* value) const {
  return State(block).atExit.FindIf([&](const SCOperand* holder) { return ValueIn(holder) == value; });
}

// The holder that the copy reads may be a lost one.
void Spiller::EmitOrFixupBackedgePhiReload(SCInst* copy, Value* value) {
  for (const BlockSpills::Lost& lost : State(copy->block).lost) {
    if (lost.holder != copy->GetSrcOperand(0)) continue;
    live_.Assign(RegData(copy->block)->live->liveOut);
    const int32_t reg = GetCurrentRangeColor(*value, lost.holder);
    return copy->ReplaceSrcOperand(0, lost.restored ? lost.restored : CreateReload(copy, value, reg));
  }
}

}  // namespace sc
