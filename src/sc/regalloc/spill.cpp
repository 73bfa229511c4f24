// The spiller's walk through blocks and instructions.
#include "sc/regalloc/spill.h"

#include <algorithm>
#include <optional>

#include "sc/ir/lanes.h"

namespace sc {

// `rangeInfo_` gets a quarter more room than there are ranges, since reloads add ranges of their
// own.
Spiller::Spiller(AllocationState& regAlloc)
    : regAlloc_(regAlloc),
      group_(regAlloc.group),
      context_(*regAlloc.context),
      own_(regAlloc.compiler),
      numRegsAvail_(regAlloc.available.SpillingRegAvail(group_)),
      rangeInfo_(arena_, context_.rangeCount[group_] + context_.rangeCount[group_] / 4),
      reloadPhis_(arena_),
      keptPhis_(arena_),
      physToRange_(arena_, numRegsAvail_),
      holders_(arena_, numRegsAvail_),
      physical_(arena_),
      avoidRegs_(arena_, numRegsAvail_),
      live_(arena_, context_.rangeCount[group_]),
      found_(arena_, numRegsAvail_),
      layout_(arena_),
      nextUses_(arena_),
      sources_(arena_),
      work_(arena_),
      queued_(arena_) {
  const SCInst* setup = regAlloc.result->scratchSetup;
  // False only in the main function, when there is a set-up and the group spills to scratch
  // memory. SpillBlock turns it true once the walk has passed the set-up.
  scratchIsReady_ = !setup || !context_.func->isMain || !regAlloc.SpillsToScratch(group_);
}

// FindValues comes first because DescribeBlocks looks values up by their ranges. Positions count
// from 1, so the walk skips entry 0 of the layout, which is null.
void Spiller::Spill() {
  FindValues();
  MarkRematerialize();
  DescribeBlocks();
  for (uint32_t i = 1; i < layout_.size(); ++i) SpillBlock(layout_[i]);
  ReconstructSSA();
}

// ---- values and blocks ----

void Spiller::FindValues() {
  for (const SCBlock* block : context_.blocks[group_])
    for (SCInst* inst : regAlloc_.Listed(block)) {
      if (!IsConcerned(inst) || RegData(inst)->noRange) continue;
      for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
        SCOperand* dst = inst->GetDstOperand(i);
        if (!dst || dst->kind != TempKind(group_)) continue;
        auto* value = arena_->New<Value>(arena_);
        value->operand = dst;
        value->def = inst;
        value->desc = &RegData(inst)->dsts[i];
        // Drops any earlier colour; PlaceDestination sets the one that the walk finds.
        value->desc->color = {};
        value->range = static_cast<uint32_t>(dst->num);
        value->dwords = dst->DwordSize();
        value->fixed = RegData(inst)->fixed || inst->IsCF() || value->desc->rule == SCRULE_PHYSICAL;
        // Each dword leads to the same value, so an operand's number is enough to find it: a value
        // of two dwords with range 40 fills entries 40 and 41.
        for (uint32_t k = 0; k < value->dwords; ++k) rangeInfo_[value->range + k] = value;
      }
    }
}

SpillValue* Spiller::ValueOf(const SCOperand* operand) const {
  if (!operand || operand->kind != TempKind(group_) || !operand->Def()) return nullptr;
  return RegData(operand->Def())->noRange ? nullptr : rangeInfo_[operand->num];
}

// Where blocks stand, and which of them read each value.
void Spiller::DescribeBlocks() {
  // The wave may pass blocks that no lane comes to.
  for (const SCBlock* block : context_.blocks[SCREGS_SCALAR]) RegData(block)->spill = nullptr;
  const Vector<SCBlock*>& postOrder = context_.blocks[group_];
  for (const SCBlock* block : postOrder) RegData(block)->spill = arena_->New<BlockSpills>(arena_);
  BlockSpills::Loop* loop = nullptr;
  uint32_t position = 0;
  layout_.push_back(nullptr);
  for (SCBlock* block = context_.func->header; block && position < postOrder.size(); block = block->Next()) {
    if (!RegData(block)->spill) continue;
    BlockSpills& state = State(block);
    state.position = ++position;
    layout_.push_back(block);
    if (block->IsLoopHeader())
      loop = arena_->New<BlockSpills::Loop>(BlockSpills::Loop{position, position, loop});
    state.loop = loop;
    // The footer itself still belongs to the loop, since `state.loop` is set before the step
    // outwards. A header at 3 and a footer at 7 give a loop from 3 to 7, and the block at 8 counts
    // to the outer one unless it starts a loop itself.
    if (loop && block->IsLoopFooter()) {
      loop->last = position;
      loop = loop->outer;
    }
    FindPreds(block);
    // Positions rise during the walk, so a look at the last entry keeps `readIn` ascending and
    // free of duplicates, however often a block reads the value.
    for (const SCInst* inst : regAlloc_.Listed(block))
      for (uint32_t i = 0; i < inst->NumSrcs() && IsConcerned(inst); ++i)
        if (Value* value = ValueRead(inst, i);
            value && (value->readIn.empty() || value->readIn.back() < position))
          value->readIn.push_back(position);
  }
}

// Lanes follow the edges. The wave follows sequencing edges, too, and jumps over code for which it has no
// lanes. Where a loop has only lanes left that help others, these leave it with such a jump.
void Spiller::FindPreds(const SCBlock* block) {
  // Works from the edge's source: the block enters itself in the lists of those it leads to.
  // Blocks that the group doesn't list have no record and are passed over.
  const auto leadsTo = [&](const SCBlock* to) {
    if (to && RegData(to)->spill) State(to).preds.push_back(&State(block));
  };
  for (const SCBlock* to : block->succs) leadsTo(to);
  const SCInst* branch = block->GetCFInst();
  const SCBlock* target = branch ? branch->GetSrcOperand(0)->Label() : nullptr;
  if (group_ == SCREGS_VECTOR) {
    // Where an edge leads to the target, the loop above has already added it.
    const bool takesLanes = target && branch->Is(op::s_cbranch_vccz) && !HasEdge(block, target);
    return takesLanes ? leadsTo(target) : void();
  }
  for (const SCBlock* to : block->seqSuccs) leadsTo(to);
  if (target && branch->Is(op::s_cbranch_execz)) leadsTo(target);
}

// ---- one block ----

void Spiller::SpillBlock(SCBlock* block) {
  block_ = block;
  EnterBlock(block);
  FindNextUses();
  PlacePhis();
  PlaceEntryPhis();
  std::optional<int32_t> firstWithFewerLanes;  // the first instruction made since some left, by its id
  for (SCInst *inst = block->GetFirstAfterPhis(), *next; inst; inst = next) {
    // Taken before the visit, so that code which the visit puts right behind the instruction isn't
    // walked.
    next = inst->Next();
    if (IsVisited(inst)) Visit(inst);
    if (inst == regAlloc_.result->scratchSetup) scratchIsReady_ = true;
    if (group_ != SCREGS_VECTOR || !WritesExec(inst)) continue;
    if (ActivatesLanes(inst)) {
      // A vector load fills only the lanes that are on, so those switched on here lack what was
      // loaded before. With 0 as the bound, no reload is too old to go.
      EvictReloads(0);
      if (block->wholeQuad) EvictValuesReadHere();
      firstWithFewerLanes.reset();
    } else if (!firstWithFewerLanes) {
      // Ids grow as instructions are made, so the first such point covers the later ones. If the
      // next id is 500 here, a reload with id 480 stays at the block's end and one with 500 or
      // more goes.
      firstWithFewerLanes = regAlloc_.compiler->nextInstId;
    }
  }
  // Lanes that fail the first of several tests go on without what was loaded for the others.
  if (firstWithFewerLanes) EvictReloads(*firstWithFewerLanes);
  LeaveBlock();
}

void Spiller::EnterBlock(const SCBlock* block) {
  physToRange_.clear();
  for (uint32_t reg = 0; reg < numRegsAvail_; ++reg) physToRange_.push_back(nullptr);
  live_.Assign(RegData(block)->live->liveIn);
  LiveSetIterator it(RegData(block)->live->liveIn);
  // Ranges below the fixed count are the registers themselves, so the range is also the index.
  // They come in ascending order, which lets the first one past the bound end the loop.
  for (uint32_t range; (range = it.NextBit()) < std::min(context_.fixedCount[group_], numRegsAvail_);)
    physToRange_[range] = &physical_;
  if (block == context_.func->header) HoldArguments(block);
  FindEnteringValues();
}

void Spiller::HoldArguments(const SCBlock* block) {
  ForEachArgumentRegister(block, group_, [&](uint32_t reg) {
    if (reg < numRegsAvail_) physToRange_[reg] = &physical_;
  });
}

// Holds what all paths to the block that are known have in the same holder.
void Spiller::FindEnteringValues() {
  BlockSpills& state = State(block_);
  uint32_t preds = 0;
  work_.clear();
  // A new stamp makes the notes in values stale without a pass to clear them. It also keeps each
  // value in `work_` only once.
  NewStamp();
  for (const BlockSpills* pred : state.preds) {
    // Counts the walked blocks only. Behind a back edge, `atExit` is still empty.
    preds += pred->done;
    pred->atExit.ForEach([&](SCOperand* holder) {
      Value* value = ValueIn(holder);
      if (value->stamp != stamp_) {
        value->stamp = stamp_;
        value->found = holder;
        value->preds = 0;
        value->predsDiffer = false;
        value->isOverwritten = false;
        work_.push_back(value);
      }
      ++value->preds;
      value->predsDiffer |= value->found != holder;
    });
  }
  FindOverwritten();
  for (Value* value : work_) {
    if (value->isOverwritten) continue;
    // A phi needs an input from each edge, so here back edges count, too. With two known edges
    // that have the value in different registers and one back edge still open, 2 of 3 isn't
    // enough, and the next reader loads it again.
    if (value->predsDiffer && value->preds == state.preds.size()) queued_.push_back(value);
    if (value->predsDiffer || !IsLive(*value, live_) || !ReachesOnAllEdges(*value, preds)) continue;
    // Only live dwords need their register to be free. If just the first dword of a pair is live,
    // somebody else may already have the second register.
    const auto first = static_cast<uint32_t>(GetCurrentRangeColor(*value, value->found));
    bool isFree = true;
    for (uint32_t k = 0; k < value->dwords && first + k < numRegsAvail_; ++k)
      isFree &= !live_.Has(value->range + k) || !physToRange_[first + k];
    // A fixed value can't be loaded again elsewhere, so a collision ends the allocation. Any other
    // is just left out.
    if (!isFree && value->fixed) regAlloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
    if (!isFree) continue;
    Hold(value, value->found);
  }
  NoteEntry();
}

// Since the lanes that come here left the first of the blocks before, the wave may have run others. Code for
// all lanes reads and writes registers of those that wait, so a value is only there if it was all the time.
void Spiller::FindOverwritten() {
  const BlockLiveness& live = *RegData(block_)->live;
  const bool isConcerned = live.lanesWaited || (block_->region && RegData(block_->region->header)->wholeQuad);
  if (group_ != SCREGS_VECTOR || !isConcerned) return;
  uint32_t position = State(block_).position;
  for (const BlockSpills* pred : State(block_).preds)
    if (pred->done) position = std::min(position, pred->position);
  // Behind a loop, others may have come by its first blocks again.
  if (block_->IsPostLoopFooter()) position = std::min(position, State(block_->region->header).position - 1);
  // The position moves on before the look, so the start and this block are left out. With blocks
  // before it at 4 and 6, block 7 looks at 5 and 6. Behind a loop, the start lies one before the
  // header, so that the header is looked at, too.
  while (++position < State(block_).position) {
    const SCBlock* between = layout_[position];
    // Starts from the assumption that a value live at the end of the block is lost there; finding
    // the same holder in `atExit` takes that back.
    for (Value* value : work_) value->isLost = IsLive(*value, RegData(between)->live->liveOut);
    State(between).atExit.ForEach([&](const SCOperand* holder) {
      Value* value = ValueIn(holder);
      if (value->stamp == stamp_ && value->found == holder) value->isLost = false;
    });
    // The exchange resets the mark for the next block, while `isOverwritten` gathers the answers
    // of all of them. Fixed values are exempt, since they aren't evicted.
    for (Value* value : work_) value->isOverwritten |= std::exchange(value->isLost, false) && !value->fixed;
  }
}

void Spiller::NoteEntry() {
  NewStamp();
  for (uint32_t reg = 0; reg < numRegsAvail_; ++reg) {
    Value* value = physToRange_[reg];
    const bool begins = value && value->holder && value->stamp != stamp_;
    // A wide holder is noted once, under its lowest register: one in 4 and 5 stands at 4, and 5
    // stays null.
    holders_[reg] = begins ? value->holder : nullptr;
    if (begins) value->stamp = stamp_;
  }
  const Holders* similar = nullptr;
  for (const BlockSpills* pred : State(block_).preds)
    if (pred->done) similar = &pred->atExit;
  State(block_).atEntry.Assign(holders_, similar);
}

// Values that the paths have in different holders take the registers that are left.
void Spiller::PlaceEntryPhis() {
  for (Value* value : queued_) {
    if (!MayGetPhi(block_, *value)) continue;
    const int32_t reg = GetCurrentRangeColor(*value, value->found);
    Run run{reg, CostOf(*value, static_cast<uint32_t>(reg))};
    // Where the first holder's registers aren't free of cost, any other run will do.
    if (run.cost != 0) run = FindCheapestRun(*value);
    // The phi is worth it only if nobody has to leave for it. Otherwise the value stays out until
    // it is read.
    if (!run.Evicts()) Hold(value, CreateReloadPhi(block_, value, run.first));
  }
  queued_.clear();
}

// A wave may come past a value's definition. None of its lanes reads the value then.
bool Spiller::ReachesOnAllEdges(const Value& value, uint32_t knownPreds) const {
  if (value.preds == knownPreds || value.fixed) return true;
  // Reloads and phis must come over each known edge; only the original definition may be missing
  // on some.
  if (group_ == SCREGS_VECTOR || value.found != value.operand) return false;
  // Adds the edges from blocks before the definition. For one in block 5 with known blocks at 4
  // and 6 before this one, 6 has the value and 4 counts as too early, which makes 2 of 2.
  uint32_t preds = value.preds;
  for (const BlockSpills* pred : State(block_).preds)
    preds += pred->done && pred->position < State(value.def->block).position;
  return preds == knownPreds;
}

void Spiller::FindNextUses() {
  nextUses_.clear();
  uint32_t place = 0;
  const AllocationState::InstRange insts = regAlloc_.Listed(block_);
  for (SCInst* const* from = insts.end(); from != insts.begin();) {
    const SCInst* inst = *--from;
    if (inst->IsPhi()) break;
    // Must pass over the same instructions as the walk in SpillBlock, or the stack would get out
    // of step with the reads that take from it.
    if (!IsVisited(inst)) continue;
    ++place;
    for (uint32_t i = inst->NumSrcs(); i-- > 0;) {
      Value* value = ValueRead(inst, i);
      if (!value) continue;
      // Pushes the use that follows this one, or 0. A value read at places 3 and 1, counted from
      // the end, pushes 0 and then 1; going forwards, the first read takes 1 and the second takes
      // 0.
      nextUses_.push_back(value->nextUseIn == block_ ? value->nextUse : 0);
      value->nextUseIn = block_;
      value->nextUse = place;
    }
  }
}

void Spiller::LeaveBlock() {
  BlockSpills& state = State(block_);
  live_.Assign(RegData(block_)->live->liveOut);
  for (uint32_t reg = 0; reg < numRegsAvail_; ++reg) {
    Value* value = physToRange_[reg];
    holders_[reg] = nullptr;
    if (!value || !value->holder) continue;
    if (IsLive(*value, live_)) holders_[reg] = value->holder;
    // Without a holder, the value's further registers are skipped above. Noted twice, it would
    // count as two edges in FindEnteringValues.
    value->holder = nullptr;
    value->pinned = false;
  }
  state.atExit.Assign(holders_, &state.atEntry);
  state.done = true;
}

// ---- one instruction ----

void Spiller::Visit(SCInst* inst) {
  const InstRegAllocData* record = RegData(inst);
  if (IsPhiCopy(inst)) return PlacePhiInputs();
  sources_.clear();
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    // Operands that aren't of the group leave a null, so that indices match those of the
    // instruction.
    sources_.push_back(ValueRead(inst, i));
    if (sources_.back()) sources_.back()->nextUse = nextUses_.pop_back();
  }
  PlaceSources(inst);
  // Frees what is read for the last time before results look for room, so that they can take these
  // registers. Sources that live on stay pinned meanwhile.
  EndSources(inst);
  if (GetSubrDescriptor(inst)) EvictCallerSaveRegisters(inst);
  if (!record->noRange) PlaceDestinations(inst);
  for (Value* value : sources_)
    if (value) value->pinned = false;
}

// Where the room is there but in pieces, everyone leaves and the widest come back first.
void Spiller::PlaceSources(SCInst* inst) {
  if (!BringBack(inst, sources_)) {
    work_.clear();
    for (Value* value : sources_)
      if (value) work_.push_back(value);
    // Widest first, then by range: widths 1, 4 and 2 come back as 4, 2, 1. Small ones placed
    // earlier could break up the run that a wide one needs.
    VectorSort(work_.begin(), work_.size(), [](const Value* a, const Value* b) {
      return std::make_pair(b->dwords, a->range) < std::make_pair(a->dwords, b->range) ? -1 : 1;
    });
    EvictAll();
    relaxed_ = true;
    if (!BringBack(inst, work_)) regAlloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
    relaxed_ = false;
  }
  // Operands change only now, because the second attempt may have given values new holders.
  for (uint32_t i = 0; i < sources_.size(); ++i)
    if (sources_[i]) inst->ReplaceSrcOperand(i, sources_[i]->holder);
}

// Brings values back into registers that the instruction reads. False when there isn't room for all.
bool Spiller::BringBack(SCInst* inst, const Vector<Value*>& values) {
  // Pins what is already there before the first search, or making room for one source could evict
  // another.
  for (Value* value : values)
    if (value && value->holder) value->pinned = true;
  for (Value* value : values) {
    // A value that is read twice has its holder by the second time, so it is loaded once.
    if (!value || value->holder) continue;
    const int32_t reg = FindUnusedRegsForRange(*value);
    if (reg < 0) return false;
    ReloadInto(inst, value, reg);
  }
  return true;
}

void Spiller::EndSources(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const SCOperand* operand = inst->GetSrcOperand(i);
    // From bytes to dwords within the value: for a read that starts at byte 8, `from` is 2 and k =
    // 1 ends dword 3. In a fixed operand at register 10, that is register 13.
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
void Spiller::PlaceDestinations(SCInst* inst) {
  // In the second pass, a free choice can no longer take a register that a bound result must have.
  for (bool bound : {true, false})
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      const SCOperand* dst = inst->GetDstOperand(i);
      if (bound && dst && dst->kind == FixedKind(group_)) PlacePhysical(inst, i);
      Value* value = ValueOf(dst);
      int32_t reg = value ? BoundRegister(inst, i) : -1;
      if (!value || bound != (reg >= 0)) continue;
      if (bound)
        EvictAssignedRegs(static_cast<uint32_t>(reg), value->dwords);
      else
        reg = FindUnusedRegsForRange(*value);
      if (reg < 0) {
        // The first search spares the sources that live on. Only when it fails may they be
        // evicted.
        ReleaseSources(inst);
        reg = FindUnusedRegsForRange(*value);
      }
      if (reg < 0) regAlloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
      PlaceDestination(value, reg);
    }
  // Waits until all results are placed, so that none of them gets the registers of a dead one,
  // which the instruction still writes.
  EndDeadResults(inst);
}

// The instruction has read them, so that its results may take their registers. Where that would do harm,
// copies behind the instruction read them, too.
void Spiller::ReleaseSources(const SCInst* inst) {
  for (Value* value : sources_)
    if (value) value->pinned = false;
  for (const SCInst* next = inst->Next(); next && next->Is(op::merge, op::s_mov_b32, op::v_mov_b32);
       next = next->Next())
    if (Value* value = IsConstraintCopy(next) ? ValueRead(next, 0) : nullptr) value->pinned = value->holder;
}

// Where the destination has to lie, or -1.
int32_t Spiller::BoundRegister(const SCInst* inst, uint32_t dst) const {
  const DstDesc& desc = RegData(inst)->dsts[dst];
  if (desc.rule == SCRULE_PHYSICAL) return desc.arg;
  if (desc.rule != SCRULE_SAME_AS_SRC) return -1;
  const SCOperand* source = inst->GetSrcOperand(desc.arg);
  const auto from = static_cast<int32_t>(inst->GetSrcSubLoc(desc.arg) / 4);
  if (source->kind == FixedKind(group_)) return source->num + from;
  const Value* value = ValueOf(source);
  // The operand is the holder that PlaceSources put in. If it lies at register 8 and is read from
  // byte 4, the result has to lie at 9.
  return value ? GetCurrentRangeColor(*value, source) + from : -1;
}

void Spiller::PlaceDestination(Value* value, int32_t reg) {
  value->desc->color = RegColor(reg);
  live_.AddRun(value->range, value->dwords);
  Hold(value, value->operand);
  // Keeps the other results of the instruction from evicting it; EndDeadResults lifts the pin.
  value->pinned = true;
}

// The program's inputs are there from the start.
void Spiller::PlacePhysical(const SCInst* inst, uint32_t dst) {
  const SCOperand* operand = inst->GetDstOperand(dst);
  const auto first = static_cast<uint32_t>(operand->num);
  // An instruction without sources counts as such an input and evicts nobody.
  if (inst->NumSrcs()) EvictAssignedRegs(first, operand->DwordSize());
  for (uint32_t reg = first; reg < std::min(first + operand->DwordSize(), numRegsAvail_); ++reg)
    physToRange_[reg] = &physical_;
}

// What nobody reads needs its registers only for the moment.
void Spiller::EndDeadResults(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
    const SCOperand* dst = inst->GetDstOperand(i);
    Value* value = ValueOf(dst);
    if (value) value->pinned = false;
    for (uint32_t k = 0; dst && k < dst->DwordSize(); ++k) {
      if (!RegData(inst)->dsts[i].dead.Has(k)) continue;
      if (value) EndDword(value, k);
      if (dst->kind == FixedKind(group_)) FreePhysical(static_cast<uint32_t>(dst->num) + k);
    }
  }
}

}  // namespace sc
