// The instructions that keep values in slots and bring them back.
#include "sc/ir/inst_classes.h"
#include "sc/regalloc/spill.h"

namespace sc {

SCBuilder Spiller::GetReloadInstPosition(SCInst* inst) const {
  return SCBuilder(regAlloc_.compiler).Before(IsPhiCopy(inst) ? RegData(inst->block)->phiCopies[0] : inst);
}

// Makes an instruction known as spill code for a range.
SCInst* Spiller::Record(SCInst* inst, RegColor color, uint32_t range) {
  if (const SCOperand* dst = inst->Dst(); dst && dst->kind == TempKind(group_))
    inst->SetDstRegWithSize(0, dst->kind, context_.NewRange(group_, dst->DwordSize()), dst->size);
  if (group_ == SCREGS_SCALAR) inst->Set(SCINST_WHOLE_QUAD);  // the wave needs it, whichever lanes run
  InstRegAllocData* record = MakeRecord(regAlloc_.compiler, inst);
  record->dsts[0].color = color;
  record->SetSpillInfo(range, -1);
  return inst;
}

// ---- single dwords of vector values ----

namespace {

void SetOffset(SCInst* access, uint32_t offset) {
  auto* buffer = access->As<SCInstMemBuf>();
  buffer->scratch = true;
  buffer->offen = offset > AllocationState::SpillArea::kLargestOffset;
  buffer->offset = buffer->offen ? 0 : offset;
}

int32_t SlotOf(const SpillValue& value, uint32_t dword) { return value.slot + static_cast<int32_t>(dword); }

}  // namespace

// Where a slot's offset is too large for the instruction, a register has it.
SCSource Spiller::AddressOf(SCBuilder& b, int32_t slot, RegColor color) {
  const uint32_t offset = regAlloc_.SpillingScratchBase().OffsetOf(slot);
  if (offset <= AllocationState::SpillArea::kLargestOffset) return SCSource(0);
  SCInst* address = Record(b.vop(op::v_mov_b32, offset), color, 0);
  RegData(address)->spillAddress = true;
  return address;
}

SCInst* Spiller::CreateOneVectorSpill(SCBuilder& b, const Value& value, uint32_t dword,
                                      const SCSource& source) {
  const AllocationState::SpillArea& area = regAlloc_.SpillingScratchBase();
  const SCSource address = AddressOf(b, SlotOf(value, dword), RegColor(RegColor::kSpillAddress));
  SCInst* store =
      b.run(op::buffer_store_dword, address, source, area.resource, area.waveOffset, area.definition);
  store->SetDstRegWithSize(0, SCMEM_SCRATCH, area.buffer, 4);
  SetOffset(store, area.OffsetOf(SlotOf(value, dword)));
  if (!value.spillInst[dword]) value.spillInst[dword] = store->Dst();
  return Record(store, {}, value.range + dword);
}

SCInst* Spiller::CreateOneVectorReload(SCBuilder& b, const Value& value, uint32_t dword, RegColor color) {
  const AllocationState::SpillArea& area = regAlloc_.SpillingScratchBase();
  const SCSource address = AddressOf(b, SlotOf(value, dword), color);
  SCOperand* stored = value.spillInst[dword] ? value.spillInst[dword] : area.definition->Dst();
  SCInst* load = b.vop(op::buffer_load_dword, address, area.resource, area.waveOffset, stored);
  SetOffset(load, area.OffsetOf(SlotOf(value, dword)));
  return Record(load, color, value.range + dword);
}

// ---- single dwords of scalar values ----

// Spill code names a lane of a vector register that doesn't take part in the allocation. All stores of a phi
// write the same operand; the first counts as its definition.
SCInst* Spiller::CreateOneScalarSpill(SCBuilder& b, const Value& value, uint32_t dword,
                                      const SCSource& source) {
  SCOperand* lane = value.spillInst[dword];
  SCInst* first = lane->Def();
  lane->SetDef(nullptr);
  SCInst* store = Record(b.into(lane, op::v_writelane_b32, source, 0), {}, value.range + dword);
  if (first) lane->SetDef(first);
  RegData(store)->noRange = true;
  RegData(store)->touches[SCREGS_VECTOR] = false;
  return store;
}

SCInst* Spiller::CreateOneScalarReload(SCBuilder& b, const Value& value, uint32_t dword, RegColor color) {
  SCInst* load = Record(b.sop(op::v_readlane_b32, value.spillInst[dword], 0), color, value.range + dword);
  RegData(load)->touches[SCREGS_VECTOR] = false;
  return load;
}

void Spiller::CreateOneSpill(SCBuilder& b, Value* value, uint32_t dword, const SCSource& source) {
  SCInst* store = group_ == SCREGS_SCALAR ? CreateOneScalarSpill(b, *value, dword, source)
                                          : CreateOneVectorSpill(b, *value, dword, source);
  RegData(store)->spillSlot = SlotOf(*value, dword);
}

SCInst* Spiller::CreateOneReload(SCBuilder& b, const Value& value, uint32_t dword, RegColor color) {
  SCInst* load = group_ == SCREGS_SCALAR ? CreateOneScalarReload(b, value, dword, color)
                                         : CreateOneVectorReload(b, value, dword, color);
  RegData(load)->spillSlot = SlotOf(value, dword);
  return load;
}

// ---- whole values ----

// Gives the value its slots and stores it there. Edges to a phi that are still to come do that themselves.
void Spiller::CreateSpill(Value* value) {
  int32_t& nextSlot = context_.SlotsEnd(group_);
  value->slot = nextSlot;
  nextSlot += static_cast<int32_t>(value->dwords);
  value->spillInst = arena_->NewArray<SCOperand*>(value->dwords);
  for (uint32_t k = 0; k < value->dwords && group_ == SCREGS_SCALAR; ++k)
    value->spillInst[k] = regAlloc_.compiler->irArena.New<SCOperand>(SCREG_VTEMP, 0, uint16_t{4});

  SCInst* def = value->def;
  if (def->IsPhi()) {
    for (uint32_t i = 0; i < def->NumSrcs(); ++i)
      if (SCInst* copy = def->GetSrcDef(i); RegData(copy->block)->spill && State(copy->block).phiInputsPlaced)
        StorePhiInput(copy, value);
    return;
  }
  const bool waits = regAlloc_.SpillsToScratch(group_) && RegData(def)->beforeScratchSetup;
  SCBuilder b(regAlloc_.compiler);
  b.After(waits ? regAlloc_.result->scratchSetup : def);
  for (uint32_t k = 0; k < value->dwords; ++k)
    if (!value->desc->dead.Has(k)) CreateOneSpill(b, value, k, SCSource(value->operand).Dword(k));
}

SCOperand* Spiller::CreateReload(SCInst* reader, Value* value, int32_t reg) {
  // Other values may lie where dwords lay that have ended. Merges leave them alone.
  if (IsRecomputed(*value) && (IsWhole(*value, live_) || value->def->Is(op::merge, op::undefined)))
    return NoteHolder(CreateRecomputed(reader, *value, RegColor(reg)), value);

  if (value->slot < 0) CreateSpill(value);
  SCBuilder b = GetReloadInstPosition(reader);
  if (value->dwords == 1) return NoteHolder(CreateOneReload(b, *value, 0, RegColor(reg)), value);
  SCInst* merge = MakeSCInst(regAlloc_.compiler, op::merge);
  for (uint32_t k = 0; k < value->dwords; ++k)
    if (live_.Has(value->range + k))
      merge->SetSrcOperand(k, CreateOneReload(b, *value, k, RegColor(reg + static_cast<int32_t>(k)))->Dst());
    else
      merge->SetSrcImmed(k, 0);
  merge->SetDstRegWithSize(0, TempKind(group_), 0, static_cast<uint16_t>(4 * value->dwords));
  Record(b.insert(merge), RegColor(reg), value->range);
  RegData(merge->block)->merges.push_back(merge);
  return NoteHolder(merge, value);
}

SCOperand* Spiller::NoteHolder(SCInst* inst, Value* value) {
  rangeInfo_[inst->Dst()->num] = value;
  return inst->Dst();
}

// The registers are free.
void Spiller::ReloadInto(SCInst* reader, Value* value, int32_t reg) {
  Hold(value, CreateReload(reader, value, reg));
  value->pinned = true;
}

// ---- phis ----

void Spiller::CreatePhiSpill(Value* phi) {
  CreateSpill(phi);
  phi->def->Set(SCINST_REMOVED);
}

// The copy reads a holder. Only for a phi without registers its input may lie in a slot instead.
void Spiller::StorePhiInput(SCInst* copy, Value* phi) {
  const Value* input = ValueRead(copy, 0);
  if (input == phi) return;
  const bool inSlot = phi->desc->color.IsNone() && !input->holder;
  SCBuilder b = GetReloadInstPosition(copy);
  for (uint32_t k = 0; k < phi->dwords; ++k) {
    if (phi->desc->dead.Has(k)) continue;
    CreateOneSpill(b, phi, k,
                   inSlot ? CreateOneReload(b, *input, k, RegColor(RegColor::kSpillReload))
                          : SCSource(copy, 0).Dword(k));
  }
}

}  // namespace sc
