// Values that are cheaper to make again, or to keep elsewhere, than to hold in a register all the way to
// their readers.
#include "sc/lower/legalize.h"

namespace sc {

// ---- addresses in the data share ----

namespace {

// An address that is a base plus a constant. It hangs on the instruction that adds them.
struct InstLegalizerPhaseData : SCInstPhaseData {
  SCOperand* baseOperand = nullptr;
  uint16_t baseSubLoc = 0;
  uint32_t constOffset = 0;
  SCOperand* address = nullptr;  // the newest register that holds it
  uint32_t lastUse = 0;          // 0: none so far
  bool isBaseOfOther = false;    // so it stays in its register anyway
};

bool IsGeneralTemp(const SCOperand* operand) {
  return operand->kind == SCREG_VTEMP || operand->kind == SCREG_STEMP;
}

// A constant, or a register that holds one; else null.
const SCOperand* FindConstant(const SCOperand* operand) {
  if (operand->IsImmed()) return operand;
  const SCInst* def = operand->Def();
  return def && def->Is(op::v_mov_b32, op::s_mov_b32) && def->SrcIsImmed(0) ? def->GetSrcOperand(0) : nullptr;
}

// Null for an address that is computed in another way.
InstLegalizerPhaseData* DescribeAddress(SCInst* def) {
  if (!def->Is(op::v_add_i32, op::v_mov_b32) || def->AsSCInstVectorAlu()->ModifiersForceVop3())
    return nullptr;
  InstLegalizerPhaseData data;
  bool hasConstant = def->Is(op::v_mov_b32);
  for (uint32_t i = 0; i < def->NumFunctionalInputs(); ++i) {
    SCOperand* source = def->GetSrcOperand(i);
    if (def->GetSrcSize(i) != 4) return nullptr;
    if (const SCOperand* constant = FindConstant(source)) {
      data.constOffset = static_cast<uint32_t>(constant->Immed());
      hasConstant = true;
    } else if (IsGeneralTemp(source)) {
      data.baseOperand = source;
      data.baseSubLoc = def->GetSrcSubLoc(i);
    }
  }
  if (!data.baseOperand || !hasConstant) return nullptr;
  data.address = def->Dst();
  if (SCInst* base = data.baseOperand->Def())
    if (auto* other = base->Data<InstLegalizerPhaseData>()) other->isBaseOfOther = true;
  return def->block->cfg->compiler->passArena.New<InstLegalizerPhaseData>(data);
}

}  // namespace

void Legalizer::LocalizeDataShareAddress(SCInst* access) {
  constexpr uint32_t kFar = 256;  // instructions
  if (compiler_->OptFlagIsOn(SCFLAG_DS_OFFSET_FOLDING)) return;
  SCInst* def = IsGeneralTemp(access->GetSrcOperand(0)) ? access->GetSrcDef(0) : nullptr;
  if (!def || def->block != access->block) return;
  auto* data = def->Data<InstLegalizerPhaseData>();
  if (!data) def->phaseData = data = DescribeAddress(def);
  if (!data) return;

  if (!data->isBaseOfOther && data->lastUse != 0 && instCount_ > data->lastUse + kFar) {
    SCBuilder b = WriteBefore(access);
    const SCSource base = SCSource(data->baseOperand).Bytes(data->baseSubLoc, 4);
    SCInst* again =
        def->Is(op::v_mov_b32) ? b.vop(op::v_mov_b32, base) : b.vop(op::v_add_i32, base, data->constOffset);
    LegalizeInst(again);
    data->address = again->Dst();
  }
  access->SetSrcOperand(0, data->address);
  data->lastUse = instCount_;
}

// ---- scalar values in graphs without regions ----

namespace {

// Lanes that take different paths take turns there, and on the path from a definition to a reader others may
// run that use the same scalar registers. Only along a straight path nothing comes between.
bool IsWithinReach(const SCBlock* from, const SCBlock* to) {
  constexpr int kLongestPath = 4;
  const SCBlock* entry = to->region->header;
  if (!from || from == entry || from == to || from->region != to->region) return true;
  if (entry->NumSuccs() == 1 && entry->GetSuccessor(0) == from && from->NumPreds() == 1) return true;
  for (int steps = 0; steps < kLongestPath && from->NumSuccs() == 1; ++steps) {
    from = from->GetSuccessor(0);
    const SCInst* first = from->GetFirstAfterPhis();
    if (first && first->Is(op::fence)) return false;
    if (from == to) return true;
  }
  return false;
}

// On an edge that leads straight from a fork to a phi, lanes may wait before they have taken its input.
void TakeInputsBeforeForks(SCInst* phi) {
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
    SCBuilder b = WriteBeforeUse(phi, i);
    if (phi->GetSrcOperand(i)->IsScalar() && b.block()->IsFork())
      phi->SetSrcOperand(i, b.merge(SCREG_VTEMP, {SCSource(phi, i)})->Dst());
  }
}

}  // namespace

void Legalizer::FixScalarLiveRange(SCInst* inst) {
  if (inst->IsPhi() && inst->Dst()->kind == SCREG_BOOL) return;  // such values come together by lane
  const bool isLanePhi = inst->IsPhi() && inst->Dst()->IsVector();
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const SCOperand* value = inst->GetSrcOperand(i);
    const SCInst* def = value->IsScalar() ? value->Def() : nullptr;
    if (!def || def->IsCF()) continue;
    // Lanes take a phi's input along at the end of their path to it, which may lie behind a fork.
    if (IsWithinReach(def->block, isLanePhi ? WriteBeforeUse(inst, i).block() : inst->block)) continue;
    if (CanRecompute(def, inst->block->region))
      RecomputeSource(inst, i);
    else if (value->kind == SCREG_BOOL && !def->Has(SCINST_BALLOT))
      PassMaskByLane(inst, i);
    else
      PassInVregs(inst, i);
  }
  if (isLanePhi) TakeInputsBeforeForks(inst);
}

// True for arithmetic on constants and one register that can be read anywhere.
bool Legalizer::CanRecompute(const SCInst* def, const CFRegion* region) const {
  if (!def->IsAlu() || def->IsOptRestrictedByExecMask() || def->Has(SCINST_BALLOT)) return false;
  const SCOperand* reg = nullptr;
  for (const SCInst::src_desc& source : def->Srcs()) {
    if (source.operand->IsImmed()) continue;
    if (reg || !(source.operand->IsVector() || source.operand->IsScalar())) return false;
    reg = source.operand;
  }
  if (!reg) return false;
  const SCBlock* block = reg->Def() ? reg->Def()->block : nullptr;
  return reg->IsVector() || !block || block == region->header || block->region != region;
}

void Legalizer::RecomputeSource(SCInst* reader, uint32_t i) {
  SCInst* def = reader->GetSrcDef(i);
  const int dst = def->Dsts().Find(reader->GetSrcOperand(i));
  SCInst* again = WriteBeforeUse(reader, i).insert(def->Clone(def->arena(), compiler_));
  reader->ReplaceSrcOperand(i, again, static_cast<uint32_t>(dst));
  LegalizeInst(again);
}

void Legalizer::PassMaskByLane(SCInst* reader, uint32_t i) {
  SCInst* lanes = InsertCndZeroOneIfNeeded(reader->GetSrcOperand(i));
  reader->ReplaceSrcOperand(i, WriteBeforeUse(reader, i).cmp(op::v_cmp_i32, SCCMP_NE, lanes, 0)->Dst());
}

namespace {

// A dword of a scalar value in a vector register, made behind `place` unless it is there already.
SCInst* KeepInVreg(SCInst* place, SCOperand* value, uint32_t dword) {
  SCInst* next = place->IsPhi() ? place->block->GetFirstAfterPhis() : place->Next();
  if (next && next->Is(op::v_mov_b32) && next->GetSrcOperand(0) == value &&
      next->GetSrcSubLoc(0) == 4 * dword && next->GetSrcSize(0) == 4 &&
      !next->AsSCInstVectorAlu()->ModifiersForceVop3())
    return next;
  return WriteBehind(place).vop(op::v_mov_b32, SCSource(value).Dword(dword));
}

}  // namespace

void Legalizer::PassInVregs(SCInst* reader, uint32_t i) {
  SCOperand* value = reader->GetSrcOperand(i);
  SCBuilder b = WriteBeforeUse(reader, i);
  SCInst* place = value->Def();
  SCInst* whole = value->DwordSize() > 1 ? MakeSCInst(compiler_, op::merge) : nullptr;
  for (uint32_t k = 0; k < value->DwordSize(); ++k) {
    place = KeepInVreg(place, value, k);
    SCInst* piece = b.sop(op::v_readfirstlane_b32, place);
    if (!whole) return reader->ReplaceSrcOperand(i, piece->Dst());
    whole->SetSrcOperand(k, piece->Dst());
  }
  if (!whole) return;
  b.insert(whole);
  reader->ReplaceSrcOperand(i,
                            b.add(whole, value->kind == SCREG_BOOL ? SCREG_BOOL : SCREG_STEMP, value->size));
}

}  // namespace sc
