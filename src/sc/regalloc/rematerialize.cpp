#include "sc/regalloc/spill.h"

// Scalar loads of many dwords, such as descriptors, are made again near their readers when they would take
// too many registers in between.

namespace {

constexpr uint32_t kNarrow = 3;  // dwords
constexpr uint32_t kSpare = 12;  // registers

}  // namespace

bool SCRegSpill::IsWideLoad(const Value& value) const {
  return value.def->Is(op::s_load_dword) && value.dwords > kNarrow && value.def != alloc_.cfg->scratchBase;
}

void SCRegSpill::Rematerialize() {
  FindValues();
  for (const SCBlock* block : context_.blocks[group_]) ChooseLoads(block);
  for (SCBlock* block : context_.blocks[group_]) RepeatLoads(block);
}

// Follows the live values against the order of the code. Chosen ones don't count any more.
void SCRegSpill::ChooseLoads(const SCBlock* block) {
  if (numRegs_ < kSpare) return;
  live_.reset();
  uint32_t count = 0;
  const auto add = [&](uint32_t range) {
    const Value* value = values_[range];
    if (live_.get(range) || (value && value->constant && IsWideLoad(*value))) return;
    live_.set(range);
    ++count;
  };
  LiveSetIterator it(RegData(block)->live->liveOut);
  for (uint32_t range; (range = it.NextBit()) != LiveSet::kNone;) add(range);
  for (const SCInst* inst = block->insts.Last(); inst && !inst->IsPhi(); inst = inst->Prev()) {
    if (!IsConcerned(inst)) continue;
    for (const SCOperand* dst : inst->Dsts())
      for (uint32_t k = 0; dst && GroupOf(dst->kind) == group_ && k < dst->DwordSize(); ++k)
        count -= live_.reset(static_cast<uint32_t>(dst->num) + k);
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const int32_t first = alloc_.GetSrcRangeId(inst, i, group_);
      for (uint32_t k = 0; first >= 0 && k < inst->GetSrcDwordSize(i); ++k)
        add(static_cast<uint32_t>(first) + k);
    }
    while (count > numRegs_ - kSpare) {
      Value* load = FindWidestLoad();
      if (!load) break;
      load->constant = true;
      for (uint32_t k = 0; k < load->dwords; ++k) count -= live_.reset(load->range + k);
    }
  }
}

SCRegSpill::Value* SCRegSpill::FindWidestLoad() const {
  Value* widest = nullptr;
  LiveSetIterator it(live_);
  for (uint32_t range; (range = it.NextBit()) != LiveSet::kNone;) {
    Value* value = values_[range];
    if (value && IsWideLoad(*value) && (!widest || value->dwords > widest->dwords)) widest = value;
  }
  return widest;
}

// Readers share a load when nothing between them needs a register.
void SCRegSpill::RepeatLoads(SCBlock* block) {
  const Value* last = nullptr;
  SCInst* again = nullptr;
  for (SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next()) {
    if (!IsConcerned(inst)) continue;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const Value* value = ValueRead(inst, i);
      if (!value || !value->constant || !IsWideLoad(*value) || value->def->block == block) continue;
      if (!ScalarHoldsIn(value->def->block, block)) continue;
      if (value != last) {
        SCBuilder b = PlaceFor(inst);
        again = Repeat(b, *value, {});
        RegData(again)->spillRange = -1;
        last = value;
      }
      inst->ReplaceSrcOperand(i, again, 0);
    }
    for (const SCOperand* dst : inst->Dsts())
      if (dst && GroupOf(dst->kind) == group_) last = nullptr;
  }
}
