#include "sc/ir/inst_classes.h"
#include "sc/regalloc/spill.h"

// The instructions that keep values elsewhere and bring them back.

namespace {

constexpr uint32_t kLargestOffset = 4095;

SCBuilder AtEndOf(const SCBlock* block, CompilerBase* compiler) {
  SCBuilder b(compiler);
  return block->GetCFInst() ? b.BeforeCF(const_cast<SCBlock*>(block)) : b.AtEnd(const_cast<SCBlock*>(block));
}

}  // namespace

// ---- where it goes ----

SCBuilder SCRegSpill::PlaceFor(SCInst* inst) const {
  SCBuilder b(alloc_.compiler);
  if (!RegData(inst)->tiedTo || inst->IsCF()) return b.Before(inst);
  for (SCInst* copy : RegData(inst->block)->phiCopies)
    if (!copy->Has(SCINST_REMOVED)) return b.Before(copy);
  return AtEndOf(inst->block, alloc_.compiler);
}

SCBuilder SCRegSpill::PlaceBehind(const Value& value) const {
  SCBuilder b(alloc_.compiler);
  if (value.def->IsPhi()) {
    SCBlock* block = value.def->block;
    SCInst* position = RegData(block)->entryPosition;
    return group_ == SCREGS_SCALAR || !position ? b.AfterPhis(block) : b.After(position);
  }
  const bool waits = group_ == SCREGS_VECTOR && RegData(value.def)->beforeScratchSetup;
  return b.After(waits ? alloc_.result->scratchSetup : value.def);
}

// ---- single dwords ----

SCInst* SCRegSpill::Record(SCInst* inst, SCRegColor color, uint32_t range) {
  if (const SCOperand* dst = inst->Dst(); dst && dst->IsTemp())
    inst->SetDstRegWithSize(0, dst->kind, context_.NewRange(GroupOf(dst->kind), dst->DwordSize()), dst->size);
  SCInstRegAllocData* record = alloc_.MakeRecord(inst);
  record->dsts[0].color = color;
  record->spillRange = static_cast<int32_t>(range);
  return inst;
}

int32_t SCRegSpill::NewSlots(uint32_t count) {
  int32_t& end = context_.Subr()->spillEnd;
  end += static_cast<int32_t>(count);
  return end - static_cast<int32_t>(count);
}

namespace {

// An access to a slot: where its offset is too large for the instruction, a register has it.
void SetOffset(SCInst* access, uint32_t offset, bool inRegister) {
  auto* buffer = access->As<SCInstMemBuf>();
  buffer->scratch = true;
  buffer->offen = inRegister;
  buffer->offset = inRegister ? 0 : offset;
}

}  // namespace

SCSource SCRegSpill::AddressOf(SCBuilder& b, uint32_t offset, SCRegColor color) {
  if (offset <= kLargestOffset) return SCSource(0);
  SCInst* address = Record(b.vop(op::v_mov_b32, offset), color, 0);
  RegData(address)->spillAddress = true;
  return address;
}

SCInst* SCRegSpill::StoreDword(SCBuilder& b, int32_t slot, const SCSource& source, uint32_t range) {
  const SCInst* setup = alloc_.result->scratchSetup;
  if (!setup) alloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  const SCRegAlloc::SpillArea& area = alloc_.SpillingScratchBase();
  const uint32_t offset = 4 * (area.offset + static_cast<uint32_t>(slot));
  const SCSource address = AddressOf(b, offset, {SCRegColor::kSpillAddress, 0});
  SCInst* store = b.run(op::buffer_store_dword, address, source, setup->GetDstOperand(0),
                        setup->GetDstOperand(1), area.definition);
  store->SetDstRegWithSize(0, SCMEM_SCRATCH, area.buffer, 4);
  SetOffset(store, offset, offset > kLargestOffset);
  Record(store, {}, range);
  RegData(store)->spillSlot = slot;
  alloc_.spilled[SCREGS_VECTOR] = true;
  return store;
}

SCInst* SCRegSpill::LoadDword(SCBuilder& b, Value* value, uint32_t dword, SCRegColor color) {
  const uint32_t range = value->range + dword;
  if (group_ == SCREGS_SCALAR) {
    SCInst* load = Record(b.sop(op::v_readlane_b32, value->stores[dword], 0), color, range);
    load->Set(SCINST_WHOLE_QUAD);
    RegData(load->block)->scalarReloads = true;
    return load;
  }
  const SCRegAlloc::SpillArea& area = alloc_.SpillingScratchBase();
  const SCInst* setup = alloc_.result->scratchSetup;
  const int32_t slot = value->slot + static_cast<int32_t>(dword);
  const uint32_t offset = 4 * (area.offset + static_cast<uint32_t>(slot));
  const SCSource address = AddressOf(b, offset, color);
  const SCInst* before = value->stores ? value->stores[dword] : area.definition;
  SCInst* load =
      b.vop(op::buffer_load_dword, address, setup->GetDstOperand(0), setup->GetDstOperand(1), before);
  SetOffset(load, offset, offset > kLargestOffset);
  Record(load, color, range);
  RegData(load)->spillSlot = slot;
  return load;
}

// ---- whole values ----

void SCRegSpill::Store(Value* value) {
  value->stores = arena_->NewArray<SCInst*>(value->dwords);
  if (group_ == SCREGS_VECTOR) value->slot = NewSlots(value->dwords);
  SCBuilder b = PlaceBehind(*value);
  const SCSource source = value->def->GetDstOperand(value->dst);
  for (uint32_t k = 0; k < value->dwords; ++k) {
    if (RegData(value->def)->dsts[value->dst].dead.Has(k)) continue;
    if (group_ == SCREGS_VECTOR) {
      value->stores[k] =
          StoreDword(b, value->slot + static_cast<int32_t>(k), source.Dword(k), value->range + k);
      continue;
    }
    SCInst* store = Record(b.vop(op::v_writelane_b32, source.Dword(k), 0), {}, value->range + k);
    store->Set(SCINST_WHOLE_QUAD);
    RegData(store)->fixed = true;
    RegData(store->block)->scalarReloads = true;
    value->stores[k] = store;
  }
}

SCInst* SCRegSpill::Repeat(SCBuilder& b, const Value& value, SCRegColor color) {
  SCInst* again = b.insert(value.def->Clone(&alloc_.compiler->irArena, alloc_.compiler));
  Record(again, color, value.range);
  if (again->Is(op::merge)) RegData(again->block)->merges.push_back(again);
  return again;
}

SCInst* SCRegSpill::Reload(SCBuilder& b, Value* value, int32_t reg, const LiveSet& live) {
  const auto colorOf = [reg](uint32_t dword) {
    return SCRegColor{static_cast<int16_t>(reg + static_cast<int32_t>(dword)), 0};
  };
  // Others may lie where dwords lay that have ended. Merges leave them alone.
  bool isWhole = true;
  for (uint32_t k = 0; k < value->dwords; ++k) isWhole &= live.get(value->range + k);
  if (value->constant && (isWhole || value->def->Is(op::merge, op::undefined)))
    return Repeat(b, *value, colorOf(0));
  if (value->slot < 0 && !value->stores) Store(value);
  if (value->dwords == 1) return LoadDword(b, value, 0, colorOf(0));

  SCInst* merge = MakeSCInst(alloc_.compiler, op::merge);
  for (uint32_t k = 0; k < value->dwords; ++k)
    if (live.get(value->range + k))
      merge->SetSrcOperand(k, LoadDword(b, value, k, colorOf(k))->Dst());
    else
      merge->SetSrcImmed(k, 0);
  merge->SetDstRegWithSize(0, TempKind(group_), 0, static_cast<uint16_t>(4 * value->dwords));
  Record(b.insert(merge), colorOf(0), value->range);
  RegData(merge->block)->merges.push_back(merge);
  if (group_ == SCREGS_SCALAR) merge->Set(SCINST_WHOLE_QUAD);
  return merge;
}

// False when there is no room.
bool SCRegSpill::ReloadBefore(SCInst* inst, Value* value) {
  const int32_t reg = FindRegisters(*value);
  if (reg < 0) return false;
  SCBuilder b = PlaceFor(inst);
  Hold(value, Reload(b, value, reg, live_));
  value->pinned = true;
  return true;
}

// ---- phis in memory ----

void SCRegSpill::SpillPhi(SCInst* phi, Value* value) {
  value->slot = value->inputSlot = NewSlots(value->dwords);
  phi->Set(SCINST_REMOVED);
  bool isLoop = false;
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
    SCInst* copy = phi->GetSrcDef(i);
    const BlockState* before = blocks_[copy->block->id];
    if (before && before->done)
      StorePhiInput(copy, *value);
    else
      isLoop = true;
  }
  for (uint32_t k = 0; k < value->dwords; ++k)
    if (!RegData(phi)->dsts[0].dead.Has(k)) live_.set(value->range + k);
  if (!isLoop) return;

  // At the end of a round the value is still read while the next one is being stored.
  SCBuilder b = PlaceBehind(*value);
  const int32_t home = NewSlots(value->dwords);
  for (uint32_t k = 0; k < value->dwords; ++k) {
    if (RegData(phi)->dsts[0].dead.Has(k)) continue;
    const SCInst* input = LoadDword(b, value, k, {SCRegColor::kSpillReload, 0});
    StoreDword(b, home + static_cast<int32_t>(k), input, value->range + k);
  }
  value->slot = home;
}

// The copy's color tells whether its source is in a register.
void SCRegSpill::StorePhiInput(SCInst* copy, const Value& phi) {
  constexpr SCRegColor kTransfer{SCRegColor::kSpillReload, 0};
  SCBuilder b = PlaceFor(copy);
  Value* missing = RegData(copy)->dsts[0].color.IsNone() ? ValueRead(copy, 0) : nullptr;
  if (missing && missing->slot < 0) Store(missing);
  const SCSource source(copy, 0);
  for (uint32_t k = 0; k < phi.dwords; ++k) {
    if (RegData(phi.def)->dsts[0].dead.Has(k)) continue;
    SCSource dword = source.Dword(k);
    if (missing)
      dword = LoadDword(b, missing, copy->GetSrcSubLoc(0) / 4 + k, kTransfer);
    else if (!copy->GetSrcOperand(0)->IsVector())
      dword = Record(b.vop(op::v_mov_b32, dword), kTransfer, 0);
    StoreDword(b, phi.inputSlot + static_cast<int32_t>(k), dword, phi.range + k);
  }
  copy->Set(SCINST_REMOVED);
}
