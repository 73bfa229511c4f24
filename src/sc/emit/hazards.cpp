#include "sc/emit/hazards.h"

#include <algorithm>

// ---- registers of one kind ----

void SCDataHazard::MarkBusy(const SCOperand* operand, int32_t from, uint32_t count) {
  if (operand->kind != kind_ || waitStates_ == 0) return;
  for (uint32_t i = 0; i < count; ++i) Add(operand->num + from + static_cast<int32_t>(i), now_ + waitStates_);
}

int SCDataHazard::BeforeRead(const SCInst* inst, uint32_t i) const {
  const SCOperand* operand = inst->GetSrcOperand(i);
  if (!operand || operand->kind != kind_) return 0;
  return MissingFor(operand->num + inst->GetSrcSubLoc(i) / 4, inst->GetSrcDwordSize(i));
}

int SCDataHazard::BeforeWrite(const SCOperand* operand) const {
  return operand->kind == kind_ ? MissingFor(operand->num, operand->DwordSize()) : 0;
}

int SCDataHazard::BeforeAll() const {
  int missing = 0;
  for (const Register& reg : busy_) missing = std::max(missing, reg.until - now_);
  return missing;
}

void SCDataHazard::Merge(const SCDataHazard& other) {
  for (const Register& reg : other.busy_)
    if (reg.until > other.now_) Add(reg.num, now_ + reg.until - other.now_);
}

int SCDataHazard::MissingFor(int32_t first, uint32_t count) const {
  int missing = 0;
  for (const Register& reg : busy_)
    if (first <= reg.num && reg.num < first + static_cast<int32_t>(count))
      missing = std::max(missing, reg.until - now_);
  return missing;
}

void SCDataHazard::Add(int32_t num, int32_t until) {
  Register* free = nullptr;
  for (Register& reg : busy_) {
    if (reg.num == num) {
      reg.until = std::max(reg.until, until);
      return;
    }
    if (reg.until <= now_) free = &reg;
  }
  if (free)
    *free = {num, until};
  else
    busy_.push_back({num, until});
}

// ---- a block's trackers ----

namespace {

constexpr SCDataHazard SCBlockHazards::*kTrackers[] = {
    &SCBlockHazards::laneReads,         &SCBlockHazards::vectorToDpp, &SCBlockHazards::execToDpp,
    &SCBlockHazards::scalarToMemory,    &SCBlockHazards::m0,          &SCBlockHazards::interpolated,
    &SCBlockHazards::hardwareRegisters, &SCBlockHazards::storeData,
};

}  // namespace

SCBlockHazards::SCBlockHazards(CompilerBase* compiler)
    : SCBlockHazards(&compiler->passArena, compiler->target->facts,
                     compiler->OptFlagIsOn(SCFLAG_SCALAR_MEMORY_HAZARDS),
                     compiler->OptFlagIsOn(SCFLAG_READLANE_HAZARDS)) {}

SCBlockHazards::SCBlockHazards(Arena* arena, const SCChipFacts& chip, bool scalarMemory, bool readlane)
    : laneReads(arena, SCREG_S_FIX, scalarMemory ? 4 : 0),
      vectorToDpp(arena, SCREG_V_FIX, chip.hazardForValuVgprToDPP),
      execToDpp(arena, SCREG_EXEC, chip.hazardForValuExecToDPP),
      scalarToMemory(arena, SCREG_S_FIX, chip.hazardForValuSgprToVmem),
      m0(arena, SCREG_M_FIX, chip.saluM0toGdsOrSendDataDependency),
      interpolated(arena, SCREG_V_FIX, readlane),
      hardwareRegisters(arena, SCREG_HW, chip.hazardForHwRegToHwRegWrite),
      storeData(arena, SCREG_V_FIX, chip.hazardForStore3x4xToVgpr) {}

void SCBlockHazards::Advance(int waitStates) {
  for (const auto tracker : kTrackers) (this->*tracker).Advance(waitStates);
}

int SCBlockHazards::BeforeAll() const {
  int missing = 0;
  for (const auto tracker : kTrackers) missing = std::max(missing, (this->*tracker).BeforeAll());
  return missing;
}

void SCBlockHazards::Merge(const SCBlockHazards& predecessor) {
  for (const auto tracker : kTrackers) (this->*tracker).Merge(predecessor.*tracker);
}
