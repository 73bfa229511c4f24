#include "sc/regalloc/spill.h"

#include <algorithm>

SCRegSpill::SCRegSpill(SCRegAlloc& alloc)
    : alloc_(alloc),
      group_(alloc.group),
      context_(*alloc.context),
      arena_(alloc.arena),
      numRegs_(alloc.available.SpillingRegAvail(alloc.group)),
      numRanges_(context_.rangeCount[group_]),
      values_(arena_),
      blocks_(arena_),
      lost_(arena_),
      owners_(arena_, numRegs_),
      laneRegs_(arena_, numRegs_),
      live_(arena_, numRanges_),
      nextUses_(arena_),
      sources_(arena_) {
  const SCInst* setup = alloc.result->scratchSetup;
  scratchIsReady_ = !setup || RegData(setup->block)->context != &context_;
}

void SCRegSpill::Spill() {
  FindValues();
  const Vector<SCBlock*>& postOrder = context_.blocks[group_];
  for (uint32_t i = postOrder.size(); i-- > 0;) SpillBlock(postOrder[i], postOrder.size() - i);
  RestoreLostValues();
}

// ---- values ----

namespace {

// An instruction that gives the same everywhere. Reads of hardware registers or of other lanes don't.
bool IsConstant(const SCInst* inst) {
  if (inst->Is(op::undefined)) return true;
  if (!inst->Is(op::s_mov_b32, op::s_mov_b64, op::v_mov_b32, op::merge) || WritesPartOfRegister(inst))
    return false;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if (!inst->SrcIsImmed(i)) return false;
  return inst->NumDsts() == 1;
}

}  // namespace

void SCRegSpill::FindValues() {
  if (group_ == SCREGS_VECTOR) {
    laneRegs_.AddAll(alloc_.laneRegs.ofFunction);
    laneRegs_.AddAll(alloc_.laneRegs.ofCallees);
  }
  if (numRanges_) values_[numRanges_ - 1] = nullptr;
  const Vector<SCBlock*>& postOrder = context_.blocks[group_];
  for (uint32_t b = 0; b < postOrder.size(); ++b)
    for (SCInst* inst : postOrder[b]->insts) {
      if (!IsConcerned(inst) || RegData(inst)->noRange) continue;
      const bool constant = IsConstant(inst);
      for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
        const SCOperand* dst = inst->GetDstOperand(i);
        if (!dst || dst->kind != TempKind(group_)) continue;
        if (inst->Is(op::v_writelane_b32)) continue;
        RegData(inst)->dsts[i].color = {};
        auto* value = arena_->New<Value>();
        value->def = inst;
        value->dst = i;
        value->range = static_cast<uint32_t>(dst->num);
        value->dwords = dst->DwordSize();
        value->order = postOrder.size() - b;
        value->fixed = RegData(inst)->fixed || inst->IsCF();
        value->constant = constant;
        for (uint32_t k = 0; k < value->dwords; ++k) values_[value->range + k] = value;
      }
    }
}

SCRegSpill::Value* SCRegSpill::ValueRead(const SCInst* inst, uint32_t src) const {
  const SCOperand* operand = inst->GetSrcOperand(src);
  if (!operand || operand->kind != TempKind(group_)) return nullptr;
  const int32_t range = alloc_.GetSrcRangeId(inst, src, group_);
  return range < 0 ? nullptr : values_[static_cast<uint32_t>(range)];
}

// ---- blocks ----

void SCRegSpill::SpillBlock(SCBlock* block, uint32_t order) {
  EnterBlock(block, order);
  PlacePhis(block);
  FindNextUses(block);
  phiInputsPlaced_ = false;
  for (SCInst *inst = block->GetFirstAfterPhis(), *next; inst; inst = next) {
    next = inst->Next();
    if (inst == alloc_.result->scratchSetup) scratchIsReady_ = true;
    if (IsVisited(inst)) Visit(inst);
  }
  LeaveBlock(block);
}

void SCRegSpill::EnterBlock(SCBlock* block, uint32_t order) {
  auto* state = arena_->New<BlockState>(arena_, numRanges_);
  state->order = order;
  blocks_[block->id] = state;
  owners_.clear();
  for (uint32_t reg = 0; reg < numRegs_; ++reg) owners_.push_back(laneRegs_.Has(reg) ? &physical_ : nullptr);
  live_.Copy(RegData(block)->live->liveIn);
  LiveSetIterator it(live_);
  for (uint32_t range; (range = it.NextBit()) < context_.fixedCount[group_];)
    if (range < numRegs_) owners_[range] = &physical_;
  if (block == context_.func->header) HoldArguments(block);
  FindEnteringValues(block, state);
}

// What callers leave in registers is there before the instructions that name it.
void SCRegSpill::HoldArguments(const SCBlock* block) {
  for (const SCInst* inst : block->insts)
    for (uint32_t i = 0; i < inst->NumDsts() && inst->NumSrcs() == 0 && IsConcerned(inst); ++i) {
      const SCOperand* dst = inst->GetDstOperand(i);
      const DstDesc& desc = RegData(inst)->dsts[i];
      if (!dst || dst->kind != TempKind(group_) || desc.rule != SCRULE_PHYSICAL) continue;
      for (uint32_t reg = desc.arg; reg < std::min(desc.arg + dst->DwordSize(), numRegs_); ++reg)
        owners_[reg] = &physical_;
    }
}

// Holds what every way to the block has in the same registers. Where not all of them are known, only a
// definition's own registers count: reloads are made anew in each round of a loop.
void SCRegSpill::FindEnteringValues(const SCBlock* block, BlockState* state) {
  Vector<Value*> found(arena_);
  uint32_t ways = 0;
  bool allKnown = true;
  ForEachWayTo(block, [&](const SCBlock* from) {
    const BlockState* before = blocks_[from->id];
    if (!before || !before->done) {
      allKnown = false;
      return;
    }
    ++ways;
    for (const Held& held : before->atExit) {
      Value& value = *held.value;
      if (value.seenIn != block) {
        value.seenIn = block;
        value.entering = held.by;
        value.ways = 0;
        found.push_back(&value);
      }
      ++value.ways;
      if (value.entering != held.by) value.entering = nullptr;
    }
  });
  for (Value* value : found) {
    if (!value->entering || (!allKnown && value->entering != value->def)) continue;
    if (live_.none(value->range, value->dwords) || !ReachesOnAllWays(*value, block, ways)) continue;
    const auto first = static_cast<uint32_t>(RegisterOf(*value, value->entering));
    bool isFree = true;
    for (uint32_t k = 0; k < value->dwords; ++k)
      isFree &= !live_.get(value->range + k) || !owners_[first + k];
    if (!isFree) continue;
    Hold(value, value->entering);
    if (value->current == value->def) state->counted.set(value->range);
  }
}

// A wave may come round a value's definition. None of its lanes reads the value then.
bool SCRegSpill::ReachesOnAllWays(const Value& value, const SCBlock* block, uint32_t knownWays) const {
  uint32_t ways = value.ways;
  if (ways < knownWays)
    ForEachWayTo(block, [&](const SCBlock* from) {
      const BlockState* before = blocks_[from->id];
      ways += before && before->done && before->order < value.order;
    });
  return ways == knownWays;
}

void SCRegSpill::FindNextUses(const SCBlock* block) {
  nextUses_.clear();
  uint32_t place = 0;
  for (const SCInst* inst = block->insts.Last(); inst && !inst->IsPhi(); inst = inst->Prev()) {
    if (!IsVisited(inst)) continue;
    ++place;
    for (uint32_t i = inst->NumSrcs(); i-- > 0;) {
      Value* value = ValueRead(inst, i);
      if (!value) continue;
      nextUses_.push_back(value->usedIn == block ? value->nextUse : 0);
      value->usedIn = block;
      value->nextUse = place;
    }
  }
}

void SCRegSpill::LeaveBlock(SCBlock* block) {
  BlockState* state = blocks_[block->id];
  const LiveSet& liveOut = RegData(block)->live->liveOut;
  for (Value* value : owners_) {
    if (!value || value == &physical_ || value->leftFrom == block) continue;
    value->leftFrom = block;
    if (!liveOut.none(value->range, value->dwords)) state->atExit.push_back({value, value->current});
  }
  state->done = true;
  FindLostValues(block);
  for (Value* value : owners_) {
    if (!value || value == &physical_) continue;
    value->current = nullptr;
    value->pinned = false;
  }
}

// ---- phis ----

bool SCRegSpill::HasAllInputs(const SCInst* phi) const {
  if (RegData(phi)->branchPhi) return true;
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
    const SCInst* copy = phi->GetSrcDef(i);
    const BlockState* before = copy ? blocks_[copy->block->id] : nullptr;
    if (before && before->done && RegData(copy)->dsts[0].color.IsNone()) return false;
  }
  return true;
}

void SCRegSpill::PlacePhis(SCBlock* block) {
  for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
    if (!IsConcerned(phi) || phi->Dst()->kind != TempKind(group_)) continue;
    Value* value = values_[static_cast<uint32_t>(phi->Dst()->num)];
    const int32_t reg = HasAllInputs(phi) ? FindRegisters(*value) : -1;
    if (reg >= 0)
      PlaceDestination(phi, 0, reg);
    else if (group_ == SCREGS_VECTOR)
      SpillPhi(phi, value);
    else
      alloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  }
  for (const SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
    if (IsConcerned(phi)) EndDeadResults(phi);
}

// The values for the next block's phis are in registers when this one ends. A phi that isn't placed yet may
// do without: it goes to memory.
void SCRegSpill::PlacePhiInputs(SCBlock* block) {
  const Vector<SCInst*>& copies = RegData(block)->phiCopies;
  for (SCInst* copy : copies) {
    const SCInst* phi = RegData(copy)->tiedTo;
    if (!IsConcerned(copy) || phi->Dst()->kind != TempKind(group_)) continue;
    const Value* target = values_[static_cast<uint32_t>(phi->Dst()->num)];
    if (target->inputSlot < 0) continue;
    if (Value* value = ValueRead(copy, 0); value && value->current) UseCurrent(copy, 0, value);
    StorePhiInput(copy, *target);
  }
  Vector<Value*> values(arena_);
  SCInst* first = nullptr;
  for (SCInst* copy : copies) {
    if (!IsConcerned(copy)) continue;
    RegData(copy)->dsts[0].color.reg = 0;
    if (!first) first = copy;
    values.push_back(ValueRead(copy, 0));
  }
  if (!first) return;
  const bool needed = group_ == SCREGS_SCALAR || blocks_[RegData(first)->tiedTo->block->id];
  if (needed)
    BringBackAll(first, values);
  else
    BringBack(first, values);
  uint32_t i = 0;
  for (SCInst* copy : copies) {
    if (!IsConcerned(copy)) continue;
    const Value* value = values[i++];
    if (value && value->current) UseCurrent(copy, 0, value);
    if (value && !value->current) RegData(copy)->dsts[0].color.reg = -1;
  }
}

// ---- instructions ----

void SCRegSpill::Visit(SCInst* inst) {
  sources_.clear();
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    sources_.push_back(ValueRead(inst, i));
    if (sources_.back()) sources_.back()->nextUse = nextUses_.pop_back();
  }
  const SCInstRegAllocData* record = RegData(inst);
  if (record->tiedTo && !inst->IsCF()) {
    if (!phiInputsPlaced_) PlacePhiInputs(inst->block);
    phiInputsPlaced_ = true;
    return;
  }
  PlaceSources(inst);
  EndSources(inst);
  if (GetSubrDescriptor(inst)) EvictClobbered(inst);
  if (!record->noRange) PlaceDestinations(inst);
  for (Value* value : sources_)
    if (value) value->pinned = false;
}

void SCRegSpill::UseCurrent(SCInst* inst, uint32_t src, const Value* value) {
  if (value->current != value->def) inst->ReplaceSrcOperand(src, value->current, 0);
}

void SCRegSpill::PlaceSources(SCInst* inst) {
  BringBackAll(inst, sources_);
  for (uint32_t i = 0; i < sources_.size(); ++i)
    if (sources_[i]) UseCurrent(inst, i, sources_[i]);
}

// Brings values back into registers that the instruction reads. False when there isn't room for all.
bool SCRegSpill::BringBack(SCInst* inst, const Vector<Value*>& values) {
  for (Value* value : values)
    if (value && value->current) value->pinned = true;
  bool all = true;
  for (Value* value : values)
    if (value && !value->current) all &= ReloadBefore(inst, value);
  return all;
}

// Where the room is there but in pieces, everyone leaves and the widest come back first.
void SCRegSpill::BringBackAll(SCInst* inst, const Vector<Value*>& values) {
  if (BringBack(inst, values)) return;
  Vector<Value*> ordered(arena_);
  for (Value* value : values) {
    if (!value) continue;
    value->pinned = false;
    ordered.push_back(value);
  }
  VectorSort(ordered.begin(), ordered.size(), [](const Value* a, const Value* b) {
    return a->dwords != b->dwords ? static_cast<int>(b->dwords) - static_cast<int>(a->dwords)
                                  : static_cast<int>(a->range) - static_cast<int>(b->range);
  });
  for (Value* owner : owners_)
    if (owner && owner->current && MayEvict(*owner)) Evict(owner);
  takeAny_ = true;
  if (!BringBack(inst, ordered)) alloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  takeAny_ = false;
}

void SCRegSpill::EndSources(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const SCOperand* operand = inst->GetSrcOperand(i);
    const uint32_t from = inst->GetSrcSubLoc(i) / 4;
    for (uint32_t k = 0; k < inst->GetSrcDwordSize(i); ++k) {
      if (!RegData(inst)->lastUses[i].Has(k)) continue;
      if (sources_[i])
        EndDword(sources_[i], from + k);
      else if (operand->kind == FixedKind(group_))
        FreePhysical(static_cast<uint32_t>(operand->num) + from + k);
    }
  }
}

// Results that can't lie just anywhere come first.
void SCRegSpill::PlaceDestinations(SCInst* inst) {
  for (bool bound : {true, false})
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      const SCOperand* dst = inst->GetDstOperand(i);
      if (!dst || GroupOf(dst->kind) != group_ || inst->Is(op::v_writelane_b32)) continue;
      if (dst->kind == FixedKind(group_)) {
        if (bound) PlacePhysical(inst, i);
        continue;
      }
      int32_t reg = BoundRegister(inst, i);
      if (bound != (reg >= 0)) continue;
      if (bound)
        EvictRun(static_cast<uint32_t>(reg), dst->DwordSize());
      else
        reg = FindRegisters(*values_[static_cast<uint32_t>(dst->num)]);
      if (reg < 0) {
        ReleaseSources(inst);
        reg = FindRegisters(*values_[static_cast<uint32_t>(dst->num)]);
      }
      if (reg < 0) alloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
      PlaceDestination(inst, i, reg);
    }
  EndDeadResults(inst);
}

// The instruction has read them, so that its results may take their registers. Where that would do harm,
// copies behind the instruction read them, too.
void SCRegSpill::ReleaseSources(const SCInst* inst) {
  for (Value* value : sources_)
    if (value) value->pinned = false;
  for (const SCInst* next = inst->Next(); next && next->Is(op::merge, op::s_mov_b32, op::v_mov_b32);
       next = next->Next())
    if (IsConcerned(next) && RegData(next)->noRange && !RegData(next)->tiedTo)
      if (Value* value = ValueRead(next, 0)) value->pinned = value->current != nullptr;
}

// Where the destination has to lie, or -1.
int32_t SCRegSpill::BoundRegister(const SCInst* inst, uint32_t dst) const {
  const DstDesc& desc = RegData(inst)->dsts[dst];
  if (desc.rule == SCRULE_PHYSICAL) return desc.arg;
  if (desc.rule != SCRULE_SAME_AS_SRC) return -1;
  const SCOperand* source = inst->GetSrcOperand(desc.arg);
  const auto from = static_cast<int32_t>(inst->GetSrcSubLoc(desc.arg) / 4);
  if (source->kind == FixedKind(group_)) return source->num + from;
  if (source->kind != TempKind(group_)) return -1;
  return RegData(source->Def())->dsts[GetDstIdOfSrcDef(inst, desc.arg)].color.reg + from;
}

void SCRegSpill::PlaceDestination(SCInst* inst, uint32_t dst, int32_t reg) {
  Value* value = values_[static_cast<uint32_t>(inst->GetDstOperand(dst)->num)];
  RegData(inst)->dsts[dst].color = {static_cast<int16_t>(reg), 0};
  live_.set(value->range, value->dwords);
  Hold(value, inst);
  value->pinned = true;
}

// The program's inputs are there from the start.
void SCRegSpill::PlacePhysical(const SCInst* inst, uint32_t dst) {
  const SCOperand* operand = inst->GetDstOperand(dst);
  const auto first = static_cast<uint32_t>(operand->num);
  if (inst->NumSrcs()) EvictRun(first, operand->DwordSize());
  for (uint32_t reg = first; reg < std::min(first + operand->DwordSize(), numRegs_); ++reg)
    owners_[reg] = &physical_;
}

// What nobody reads needs its registers only for the moment.
void SCRegSpill::EndDeadResults(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
    const SCOperand* dst = inst->GetDstOperand(i);
    if (!dst || GroupOf(dst->kind) != group_ || inst->Is(op::v_writelane_b32)) continue;
    const bool isPhysical = dst->kind == FixedKind(group_);
    Value* value = isPhysical ? nullptr : values_[static_cast<uint32_t>(dst->num)];
    if (value) value->pinned = false;
    for (uint32_t k = 0; k < dst->DwordSize(); ++k) {
      if (!RegData(inst)->dsts[i].dead.Has(k)) continue;
      if (isPhysical)
        FreePhysical(static_cast<uint32_t>(dst->num) + k);
      else
        EndDword(value, k);
    }
  }
}
