// Phis in the spiller's walk. The first edge that reaches a block decides which of its phis get registers,
// and which ones. The others lie in their slots, where every edge stores its input. So do all where lanes go
// on that waited: meanwhile code for all lanes may have overwritten their registers.
#include "sc/regalloc/spill.h"

namespace sc {

// The phi of the group that a copy serves, or null.
SpillValue* Spiller::TargetOf(const SCInst* copy) const {
  return copy->Has(SCINST_REMOVED) ? nullptr : ValueOf(RegData(copy)->tiedTo->Dst());
}

bool Spiller::IsPhiInputLive(const SCInst* copy) const { return ValueRead(copy, 0)->holder; }

// ---- the decision ----

// `copies` are those of the edge that has come to the block's phis.
void Spiller::PlanPhis(const SCBlock* block, const Vector<SCInst*>& copies) {
  if (State(block).phisPlanned) return;
  State(block).phisPlanned = true;
  const auto forEachOpenPhi = [&](auto&& visit) {
    for (const SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
      if (Value* value = IsConcerned(phi) ? ValueOf(phi->Dst()) : nullptr;
          value && value->desc->color.IsNone())
        visit(value);
  };
  const auto forEachOpenCopy = [&](auto&& visit) {
    for (const SCInst* copy : copies)
      if (Value* phi = TargetOf(copy); phi && phi->desc->color.IsNone()) visit(copy, phi);
  };
  forEachOpenPhi([&](Value* phi) {
    if (!phi->fixed) return;
    PlanPhi(phi, true);
    if (phi->desc->color.IsNone()) regAlloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  });
  if (RegData(block)->live->lanesWaited) {
    forEachOpenPhi([&](Value* phi) { CreatePhiSpill(phi); });
    return avoidRegs_.Clear();
  }
  forEachOpenCopy([&](const SCInst* copy, Value* phi) {
    const Value& input = *ValueRead(copy, 0);
    if (MayTakeOver(*phi, input)) Plan(phi, GetCurrentRangeColor(input, input.holder));
  });
  forEachOpenCopy([&](const SCInst* copy, Value* phi) {
    PlanPhi(phi, IsPhiInputLive(copy) || IsRecomputed(*ValueRead(copy, 0)));
  });
  forEachOpenPhi([&](Value* phi) { CreatePhiSpill(phi); });
  avoidRegs_.Clear();
}

// The input ends at its copy, and no other phi has its registers.
bool Spiller::MayTakeOver(const Value& phi, const Value& input) const {
  if (!input.holder || input.fixed || IsLive(input, RegData(block_)->live->liveOut)) return false;
  const auto first = static_cast<uint32_t>(GetCurrentRangeColor(input, input.holder));
  for (uint32_t k = 0; k < phi.dwords; ++k)
    if (avoidRegs_.Has(first + k)) return false;
  return phi.desc->alignment == 0 || first % phi.desc->alignment == 0;
}

void Spiller::PlanPhi(Value* phi, bool mayEvict) {
  const Run run = FindCheapestRun(*phi);
  if (run.first >= 0 && (mayEvict || !run.Evicts())) Plan(phi, run.first);
}

void Spiller::Plan(Value* phi, int32_t reg) {
  phi->desc->color = RegColor(reg);
  avoidRegs_.AddRun(static_cast<uint32_t>(reg), phi->dwords);
}

// ---- at the start of their block ----

void Spiller::PlacePhis() {
  PlanPhis(block_, Vector<SCInst*>(arena_));
  for (const SCInst* phi = block_->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
    Value* value = ValueOf(phi->Dst());
    if (!value) continue;
    if (const RegColor color = value->desc->color; !color.IsNone()) {
      EvictAssignedRegs(static_cast<uint32_t>(color.reg), value->dwords);
      PlaceDestination(value, color.reg);
    } else {
      live_.AddRun(value->range, value->dwords);
    }
    EndDeadResults(phi);
  }
}

// ---- at the end of an edge to them ----

void Spiller::PlacePhiInputs() {
  if (State(block_).phiInputsPlaced) return;
  const Vector<SCInst*>& copies = RegData(block_)->phiCopies;
  for (const SCInst* copy : copies)
    if (TargetOf(copy)) nextUses_.pop_back();
  PlanPhis(RegData(copies[0])->tiedTo->block, copies);
  StoreInputsOfSpilledPhis();
  if (!BringBackPhiInputs()) {
    EvictAll();
    if (!BringBackPhiInputs()) regAlloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  }
  for (SCInst* copy : copies) {
    Value* phi = TargetOf(copy);
    if (!phi) continue;
    copy->ReplaceSrcOperand(0, ValueRead(copy, 0)->holder);
    if (phi->slot >= 0) StorePhiInput(copy, phi);
  }
  for (const SCInst* copy : copies)
    if (const Value* phi = TargetOf(copy))
      EvictAssignedRegs(static_cast<uint32_t>(phi->desc->color.reg), phi->dwords);
  State(block_).phiInputsPlaced = true;
}

// One after the other, first those that are in registers. None is a phi of the same block (PrepareForSpill).
void Spiller::StoreInputsOfSpilledPhis() {
  for (bool inRegisters : {true, false})
    for (SCInst* copy : RegData(block_)->phiCopies) {
      Value* phi = TargetOf(copy);
      if (!phi || !phi->desc->color.IsNone() || (inRegisters && !IsPhiInputLive(copy))) continue;
      Value* input = ValueRead(copy, 0);
      // Vector values have a register for the move from one slot to another.
      if (input != phi && (input->holder || group_ == SCREGS_SCALAR || IsRecomputed(*input))) {
        sources_.clear();
        sources_.push_back(input);
        PlaceSources(copy);
        input->pinned = false;
      } else if (input != phi && input->slot < 0) {
        CreateSpill(input);
      }
      StorePhiInput(copy, phi);
      copy->Set(SCINST_REMOVED);
      input->nextUse = 0;
    }
}

// Has all inputs in registers at once, at best in those of their phis. False when there isn't room.
bool Spiller::BringBackPhiInputs() {
  const Vector<SCInst*>& copies = RegData(block_)->phiCopies;
  for (const SCInst* copy : copies)
    if (TargetOf(copy)) ValueRead(copy, 0)->pinned = IsPhiInputLive(copy);
  for (SCInst* copy : copies) {
    const Value* phi = TargetOf(copy);
    if (!phi || IsPhiInputLive(copy)) continue;
    Value* input = ValueRead(copy, 0);
    int32_t reg = phi->desc->color.reg;
    if (CanEvictAssignedRegs(static_cast<uint32_t>(reg), input->dwords))
      EvictAssignedRegs(static_cast<uint32_t>(reg), input->dwords);
    else
      reg = FindUnusedRegsForRange(*input);
    if (reg < 0) return false;
    ReloadInto(copy, input, reg);
  }
  return true;
}

}  // namespace sc
