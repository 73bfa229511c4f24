/*
 * Keeps, for each kind of hazard, a list of busy registers with the time at which each becomes
 * free, measured on a clock that counts wait states. Marking a register stores the clock plus the
 * tracker's wait states, Advance moves the clock, and the queries compare the two and raise the
 * caller's `nops`. BlockHazards passes Advance, Clear, BeforeAll and Merge on to its eight
 * trackers.
 */
#include "sc/emit/hazards.h"

#include <algorithm>

namespace sc {

// ---- registers of one kind ----

void DataHazard::WriteOperand(const SCOperand* operand) {
  if (operand->kind == kind_) MarkRegBusy(operand->num, operand->DwordSize());
}

// The operand must exist; unlike ReadOperand, this doesn't check for null. A source may be part of
// an operand: with register 10, byte offset 4 and two dwords, 11 and 12 become busy.
void DataHazard::HoldSource(const SCInst* inst, uint32_t i) {
  const SCOperand* operand = inst->GetSrcOperand(i);
  if (operand->kind == kind_) MarkRegBusy(operand->num + inst->GetSrcSubLoc(i) / 4, inst->GetSrcDwordSize(i));
}

void DataHazard::ReadOperand(const SCInst* inst, uint32_t i, int& nops) const {
  const SCOperand* operand = inst->GetSrcOperand(i);
  if (operand && operand->kind == kind_)
    Await(operand->num + inst->GetSrcSubLoc(i) / 4, inst->GetSrcDwordSize(i), nops);
}

void DataHazard::WriteOperand(const SCOperand* operand, int& nops) const {
  if (operand->kind == kind_) Await(operand->num, operand->DwordSize(), nops);
}

int DataHazard::BeforeAll() const {
  int missing = 0;
  for (const Register& reg : busy_) missing = std::max(missing, reg.until - now_);
  return missing;
}

// The two clocks are independent, so only the time that remains is carried over: busy until 12 at
// time 10 there becomes busy until 5 at time 3 here.
void DataHazard::Merge(const DataHazard& other) {
  for (const Register& reg : other.busy_)
    if (reg.until > other.now_) Add(reg.num, now_ + reg.until - other.now_);
}

// Without wait states the list stays empty, and so the queries leave `nops` as it is.
void DataHazard::MarkRegBusy(int32_t first, uint32_t count) {
  if (waitStates_ == 0) return;
  for (uint32_t i = 0; i < count; ++i) Add(first + static_cast<int32_t>(i), now_ + waitStates_);
}

// Entries that have run out give zero or less, which can't lower a `nops` that starts at 0.
void DataHazard::Await(int32_t first, uint32_t count, int& nops) const {
  for (const Register& reg : busy_)
    if (first <= reg.num && reg.num < first + static_cast<int32_t>(count))
      nops = std::max(nops, reg.until - now_);
}

void DataHazard::Add(int32_t num, int32_t until) {
  Register* free = nullptr;
  for (Register& reg : busy_) {
    if (reg.num == num) {
      reg.until = std::max(reg.until, until);
      return;
    }
    // The slot is only remembered, as the register itself may still come later in the list, and it
    // must not be entered twice.
    if (reg.until <= now_) free = &reg;
  }
  if (free)
    *free = {num, until};
  else
    busy_.push_back({num, until});
}

// ---- a block's trackers ----

BlockHazards::BlockHazards(CompilerBase* compiler)
    : BlockHazards(&compiler->passArena, *compiler->target,
                   compiler->OptFlagIsOn(SCFLAG_SCALAR_MEMORY_HAZARDS),
                   compiler->OptFlagIsOn(SCFLAG_READLANE_HAZARDS)) {}

// As a number of wait states, `readlane` gives 1 or 0.
BlockHazards::BlockHazards(Arena* arena, const TargetInfo& target, bool scalarMemory, bool readlane)
    : laneReads(arena, scalarMemory ? 4 : 0),
      vectorToDpp(arena, target.HazardForValuVgprToDPP()),
      execToDpp(arena, target.HazardForValuExecToDPP()),
      scalarToMemory(arena, target.HazardForValuSgprToVmem()),
      m0(arena, target.SaluM0toGdsOrSendDataDependency()),
      interpolated(arena, readlane),
      hardwareRegisters(arena, target.HazardForHwRegToHwRegWrite()),
      storeData(arena, target.HazardForStore3x4xToVgpr()) {}

void BlockHazards::Advance(int waitStates) {
  for (DataHazard* tracker : TrackersOf(*this)) tracker->Advance(waitStates);
}

// The clocks run on; with empty lists their value doesn't matter.
void BlockHazards::Clear() {
  for (DataHazard* tracker : TrackersOf(*this)) tracker->Clear();
}

int BlockHazards::BeforeAll() const {
  int missing = 0;
  for (const DataHazard* tracker : TrackersOf(*this)) missing = std::max(missing, tracker->BeforeAll());
  return missing;
}

// Trackers are paired by position, which works because TrackersOf gives both sides the same order.
void BlockHazards::Merge(const BlockHazards& predecessor) {
  const auto own = TrackersOf(*this);
  const auto others = TrackersOf(predecessor);
  for (size_t i = 0; i < own.size(); ++i) own[i]->Merge(*others[i]);
}

}  // namespace sc
