// Values that are cheaper to make again than to keep.
#include <algorithm>

#include "sc/regalloc/spill.h"

namespace sc {

// ---- what is computed from constants ----

namespace {

constexpr uint32_t kDepthLimit = 2;

bool IsCopy(const SCInst* inst) {
  if (!inst->Is(op::s_mov_b32, op::s_mov_b64, op::v_mov_b32, op::v_mov_b64, op::merge, op::undefined))
    return false;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if (InstHasSrcModifiers(inst, i)) return false;
  return true;
}

// Gives the same anywhere, and disturbs nothing there. Reads of hardware registers and of other lanes don't,
// nor do operations that follow the float modes or write VCC or the condition code.
bool IsSelfContained(const SCInst* inst) {
  if (inst->Is(op::s_mul_i32, op::s_bfm_b32, op::s_brev_b32, op::s_sext_i32_i8, op::s_sext_i32_i16))
    return true;
  const SCOpcodeInfo& info = inst->Info();
  if (info.inputType == SCTYPE_FLOAT || info.outputType == SCTYPE_FLOAT) return false;
  if (inst->WritesVCC() || !inst->Dst()->IsVector() || inst->Has(SCINST_EXEC_DEPENDENT)) return false;
  return info.instClass == SCInstClass::VectorOp1 || info.instClass == SCInstClass::VectorOp2 ||
         info.instClass == SCInstClass::VectorOp3 || info.instClass == SCInstClass::VectorOp3WithTwoOperands;
}

// A copy needs no register for such a source: it takes the constant itself.
bool TakesConstant(const SCInst* inst, uint32_t src) {
  const SCInst* def = inst->GetSrcDef(src);
  return IsCopy(inst) && inst->GetSrcSize(src) == 4 && def->Is(op::s_mov_b32, op::v_mov_b32) && IsCopy(def);
}

}  // namespace

// Whether the result can be computed anew. A source that has to be computed for it takes the result's
// register, so there can be one at most.
bool Spiller::CanRematerializeInst(const SCInst* inst, uint32_t depth) {
  if (depth >= kDepthLimit || inst->NumDsts() != 1 || !inst->Dst() || WritesPartOfRegister(inst))
    return false;
  if (inst->Dst()->IsVector() && (inst->Has(SCINST_WHOLE_QUAD) || inst->block->wholeQuad)) return false;
  if (!IsCopy(inst) && !IsSelfContained(inst)) return false;
  uint32_t dwords = 0;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    if (inst->SrcIsImmed(i)) continue;
    const SCOperand* source = inst->GetSrcOperand(i);
    if (!source->Def() || !CanRematerializeInst(source->Def(), depth + 1)) return false;
    if (TakesConstant(inst, i)) continue;
    dwords += source->DwordSize();
    if (source->kind != inst->Dst()->kind || dwords > 1 || inst->Dst()->DwordSize() > 1) return false;
  }
  return true;
}

void Spiller::MarkRematerialize() {
  for (const Value* value : rangeInfo_)
    if (value) RegData(value->def)->rematerializable = !value->fixed && CanRematerializeInst(value->def, 0);
}

SCInst* Spiller::CreateRecomputed(SCInst* reader, const Value& value, RegColor color) {
  const auto repeat = [&](const SCInst* def) {
    SCInst* again = def->Clone(&regAlloc_.compiler->instArena, regAlloc_.compiler);
    if (again->Is(op::merge)) RegData(reader->block)->merges.push_back(again);
    return again;
  };
  SCBuilder b = GetReloadInstPosition(reader);
  SCInst* again = repeat(value.def);
  for (uint32_t i = 0; i < again->NumSrcs() && !IsWideLoad(value); ++i) {
    const SCInst* def = again->GetSrcDef(i);
    if (!def) continue;
    if (TakesConstant(again, i))
      again->CopySrcOperand(i, 0, def);
    else
      again->ReplaceSrcOperand(i, Record(b.insert(repeat(def)), color, value.range)->Dst());
  }
  return Record(b.insert(again), color, value.range);
}

// ---- wide scalar loads ----

// Such as descriptors. They are made again near their readers when they would take too many registers in
// between.

namespace {

constexpr uint32_t kNarrow = 3;  // dwords
constexpr uint32_t kSpare = 12;  // registers

bool ReadsMemoryToken(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if (const SCOperand* source = inst->GetSrcOperand(i); source && IsMemoryToken(source->kind)) return true;
  return false;
}

}  // namespace

// A load that reads a memory token may find other contents behind a store, so it is never repeated.
bool Spiller::IsWideLoad(const Value& value) const {
  return value.def->Is(op::s_load_dword) && value.dwords > kNarrow &&
         value.def != regAlloc_.cfg->scratchBase && !ReadsMemoryToken(value.def);
}

bool Spiller::Rematerialize() {
  if (numRegsAvail_ < kSpare) return false;
  FindValues();
  if (std::none_of(rangeInfo_.begin(), rangeInfo_.end(),
                   [this](const Value* value) { return value && IsWideLoad(*value); }))
    return false;
  LiveSet live(arena_, context_.rangeCount[group_]);
  for (const SCBlock* block : context_.blocks[group_]) ChooseLoads(block, live);
  bool any = false;
  for (SCBlock* block : context_.blocks[group_]) any |= RepeatLoads(block);
  return any;
}

// Follows the live values against the order of the code. Chosen ones don't count any more.
void Spiller::ChooseLoads(const SCBlock* block, LiveSet& live) {
  live.Clear();
  uint32_t count = 0;
  const auto add = [&](uint32_t range) {
    const Value* value = rangeInfo_[range];
    if (live.Has(range) || (value && IsRecomputed(*value))) return;
    live.Add(range);
    ++count;
  };
  LiveSetIterator it(RegData(block)->live->liveOut);
  for (uint32_t range; (range = it.NextBit()) != LiveSet::kNone;) add(range);
  const AllocationState::InstRange insts = regAlloc_.Listed(block);
  for (SCInst* const* from = insts.end(); from != insts.begin();) {
    const SCInst* inst = *--from;
    if (inst->IsPhi()) break;
    if (!IsConcerned(inst)) continue;
    for (const SCOperand* dst : inst->Dsts())
      for (uint32_t k = 0; dst && GroupOf(dst->kind) == group_ && k < dst->DwordSize(); ++k)
        count -= live.Remove(static_cast<uint32_t>(dst->num) + k);
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const int32_t first = GetSrcRangeId(regAlloc_.compiler, inst, i, group_);
      for (uint32_t k = 0; first >= 0 && k < inst->GetSrcDwordSize(i); ++k)
        add(static_cast<uint32_t>(first) + k);
    }
    while (count > numRegsAvail_ - kSpare) {
      Value* load = FindWidestLoad(live);
      if (!load) break;
      RegData(load->def)->rematerializable = true;
      for (uint32_t k = 0; k < load->dwords; ++k) count -= live.Remove(load->range + k);
    }
  }
}

Spiller::Value* Spiller::FindWidestLoad(const LiveSet& live) const {
  Value* widest = nullptr;
  LiveSetIterator it(live);
  for (uint32_t range; (range = it.NextBit()) != LiveSet::kNone;) {
    Value* value = rangeInfo_[range];
    if (value && IsWideLoad(*value) && (!widest || value->dwords > widest->dwords)) widest = value;
  }
  return widest;
}

// Readers share a load when nothing between them needs a register.
bool Spiller::RepeatLoads(SCBlock* block) {
  const Value* last = nullptr;
  SCInst* again = nullptr;
  bool startsAnew = false;
  for (SCInst* inst : regAlloc_.Listed(block)) {
    if (!IsConcerned(inst) || inst->IsPhi()) continue;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const Value* value = ValueRead(inst, i);
      if (!value || !IsRecomputed(*value) || value->def->block == block) continue;
      if (!ScalarHoldsIn(value->def->block, block)) continue;
      if (value != last || (startsAnew && !IsConstraintCopy(inst))) {
        again = CreateRecomputed(inst, *value, {});
        RegData(again)->spillRange = -1;
        last = value;
        startsAnew = false;
      }
      inst->ReplaceSrcOperand(i, again, 0);
    }
    for (const SCOperand* dst : inst->Dsts()) startsAnew |= dst && GroupOf(dst->kind) == group_;
  }
  return again;
}

}  // namespace sc
