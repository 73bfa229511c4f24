// UAVs, scratch memory, fences.
#include "ilc/bridge/handlers.h"
#include "sc/ir/access_limits.h"

namespace ilc {

using namespace sc;

namespace {

// ---- UAVs ----

constexpr int32_t kBufferTexture = 7;
constexpr int kByte = 6, kShort = 7;  // UavPayload::elementWidth

constexpr SCOpcode kLoads[] = {op::buffer_load_dword, op::buffer_load_dwordx2, op::buffer_load_dwordx3,
                               op::buffer_load_dwordx4};
constexpr SCOpcode kStores[] = {op::buffer_store_dword, op::buffer_store_dwordx2, op::buffer_store_dwordx3,
                                op::buffer_store_dwordx4};
constexpr SCOpcode kTypedLoads[] = {op::buffer_load_format_x, op::buffer_load_format_xy,
                                    op::buffer_load_format_xyz, op::buffer_load_format_xyzw};
constexpr SCOpcode kTypedStores[] = {op::buffer_store_format_x, op::buffer_store_format_xy,
                                     op::buffer_store_format_xyz, op::buffer_store_format_xyzw};

// The UAV of an access, as the program declares it.
struct UavAccess {
  UavAccess(IRTranslator& t, const IRInst* inst) : how(inst->Data<UavPayload>()) {
    if (how.uav >= 0) uav = t.il->uavs[static_cast<uint32_t>(how.uav)];
    isTyped = uav.kind == uav_info::Typed;
    // Images have an operation of their own for each access.
    if (uav.kind == uav_info::NotDeclared ||
        (isTyped && uav.textureType != kBufferTexture && uav.textureType != 0))
      t.Unsupported(inst);
    hasIndex = isTyped || uav.kind == uav_info::Structured || how.indexedAccess;
  }

  const UavPayload& how;
  uav_info uav;
  bool isTyped;
  bool hasIndex;
};

SCSource DescriptorOf(IRTranslator& t, const IRInst* inst, const UavAccess& uav) {
  constexpr uint32_t kDwords = 4;
  if (!uav.how.resourceInRegister)
    return t.inputs.Descriptor(SC_INTF_UAV, static_cast<uint32_t>(uav.how.uav), kDwords, t.b);
  const int input = inst->OperationInputs() + 1;
  const SCSource index = t.Uniform(t.Read(inst, input, t.FirstPosition(inst, input)));
  const auto first = static_cast<uint32_t>(uav.how.uav);
  return t.inputs.Descriptor(SC_INTF_UAV, first ? SCSource(t.b.sop(op::s_add_i32, index, first)) : index,
                             kDwords, t.b);
}

// The address as the instruction takes it: an index, an offset, or both.
SCSource AddressOf(IRTranslator& t, const IRInst* inst, const UavAccess& uav) {
  const int position = t.FirstPosition(inst, 2);
  const bool isPair = uav.how.address64 || (uav.hasIndex && !uav.isTyped);
  return isPair ? t.ReadWide(inst, 2, position, 2) : t.Read(inst, 2, position);
}

void SetFields(SCInst* inst, const UavAccess& uav, uint32_t offset) {
  auto* access = inst->As<SCInstMemBuf>();
  access->idxen = uav.hasIndex;
  access->offen = !uav.isTyped && !uav.how.address64;
  access->addr64 = uav.how.address64;
  access->offset = offset;
  access->glc = uav.how.glcRequest;
  if (uav.uav.kind == uav_info::Structured) access->stride = 4 * static_cast<uint32_t>(uav.uav.stride);
}

void MarkUsed(IRTranslator& t, const UavAccess& uav, bool isWritten) {
  if (!uav.how.resourceInRegister)
    return t.info->SetUavResourceUsage(static_cast<uint32_t>(uav.how.uav), isWritten);
  for (uint32_t i = 0; i < t.il->uavs.size(); ++i)
    if (t.il->uavs[i].kind != uav_info::NotDeclared && !t.il->uavs[i].skipUsage)
      t.info->SetUavResourceUsage(i, isWritten);
}

void LoadUav(IRTranslator& t, const IRInst* inst) {
  const UavAccess uav(t, inst);
  const int from = FindFirstWrittenChannel(inst->mask), last = FindLastWrittenChannel(inst->mask);
  if (from < 0) return;
  const int first = uav.isTyped || uav.how.elementWidth ? 0 : from;
  SCOpcode opcode = (uav.isTyped ? kTypedLoads : kLoads)[last - first];
  if (uav.how.elementWidth == kByte)
    opcode = uav.how.signExtend ? op::buffer_load_sbyte : op::buffer_load_ubyte;
  if (uav.how.elementWidth == kShort)
    opcode = uav.how.signExtend ? op::buffer_load_sshort : op::buffer_load_ushort;
  const SCSource address = AddressOf(t, inst, uav);
  SCInst* load = t.b.vop(opcode, address, DescriptorOf(t, inst, uav), 0);
  SetFields(load, uav, static_cast<uint32_t>(uav.how.offset + 4 * first));
  t.order.Reads(load, MemoryGlobal);
  MarkUsed(t, uav, false);
  for (int c = from; c <= last; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, load, uav.how.elementWidth ? 0 : c - first);
}

void StoreUav(IRTranslator& t, const IRInst* inst) {
  const UavAccess uav(t, inst);
  MarkUsed(t, uav, true);
  const SCSource address = AddressOf(t, inst, uav);
  const SCSource descriptor = DescriptorOf(t, inst, uav);
  const auto store = [&](SCOpcode opcode, int first, int count) {
    const SCSource data = count == 1 ? t.Read(inst, 1, first) : t.ReadWide(inst, 1, first, count);
    SCInst* made = t.b.run(opcode, address, data, descriptor, 0);
    SetFields(made, uav, static_cast<uint32_t>(uav.how.offset + 4 * first));
    t.order.Writes(made, MemoryGlobal);
  };
  if (uav.isTyped)
    return store(kTypedStores[FindLastWrittenChannel(inst->mask)], 0, FindLastWrittenChannel(inst->mask) + 1);
  if (uav.how.elementWidth == kByte || uav.how.elementWidth == kShort)
    return store(uav.how.elementWidth == kByte ? op::buffer_store_byte : op::buffer_store_short, 0, 1);
  // One store for each run of channels.
  for (int first = 0; first < 4; ++first) {
    int end = first;
    while (end < 4 && inst->mask[end] == kWritten) ++end;
    if (end == first) continue;
    store(kStores[end - first - 1], first, end - first);
    first = end;
  }
}

// Somebody reads what was there before. Later accesses read the memory, not the value.
bool ReturnsOld(const IRInst* inst) {
  if (inst->destType != RegUAV && inst->destType != RegLDS)
    return inst->Has<UavPayload>() || inst->NumUses() != 0;
  for (const Operand* use = inst->readers().first(); use; use = use->NextReader())
    if (use->reader()->op() == IrProjection && use->reader()->destType != inst->destType) return true;
  return false;
}

void AtomicUav(IRTranslator& t, const IRInst* inst) {
  const UavAccess uav(t, inst);
  MarkUsed(t, uav, true);
  // The new value comes first, then the one to compare with.
  const bool compares = inst->op() == IrUavCmpSt;
  const SCSource data = compares ? t.ReadWide(inst, 1, 0, 2) : t.Read(inst, 1, t.FirstPosition(inst, 1));
  const SCSource address = AddressOf(t, inst, uav);
  SCInst* atomic = t.b.run(t.OpcodeOf(inst), address, data, DescriptorOf(t, inst, uav), 0);
  SetFields(atomic, uav, static_cast<uint32_t>(uav.how.offset));
  t.order.Writes(atomic, MemoryGlobal);
  if (!ReturnsOld(inst)) return;
  atomic->SetDstReg(0, SCREG_VTEMP, t.compiler->NewTemp(SCREG_VTEMP));
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, atomic);
}

// ---- scratch memory ----

// Elements of four channels follow one another in the memory of each work-item.
struct ScratchPlace {
  SCSource address;
  uint32_t offset;  // of the element's first channel
  bool hasAddress;
};

ScratchPlace PlaceOf(IRTranslator& t, const IRInst* inst) {
  constexpr uint32_t kElementBytes = 16;
  const MemoryPayload& how = inst->Data<MemoryPayload>();
  int32_t elements = how.offset;
  if (how.offsetKind == RegLOAD_STORE_OFFSET) elements += how.offsetValue;
  uint32_t offset = t.inputs.ScratchPlace(how.buffer) + static_cast<uint32_t>(elements) * kElementBytes;
  uint32_t index;
  if (t.IsKnown(inst, 2, t.FirstPosition(inst, 2), &index)) {
    offset += index * kElementBytes;
    if (offset + kElementBytes <= kBufferOffsets) return {0, offset, false};
    return {offset, 0, true};
  }
  SCSource address = t.b.vop(op::v_lshl_b32, t.Read(inst, 2, t.FirstPosition(inst, 2)), 4);
  if (offset + kElementBytes <= kBufferOffsets) return {address, offset, true};
  return {t.b.vop(op::v_add_i32, offset, address), 0, true};
}

void SetFields(SCInst* inst, const ScratchPlace& place, int channel) {
  auto* access = inst->As<SCInstMemBuf>();
  access->scratch = true;
  access->offen = place.hasAddress;
  access->offset = place.offset + 4 * static_cast<uint32_t>(channel);
}

void LoadScratch(IRTranslator& t, const IRInst* inst) {
  const ScratchPlace place = PlaceOf(t, inst);
  t.ForEachChannel(inst, [&](int c) {
    SCInst* load =
        t.b.vop(op::buffer_load_dword, place.address, t.inputs.ScratchBase(), t.inputs.ScratchOffset());
    SetFields(load, place, c);
    t.order.Reads(load, MemoryScratch);
    return load;
  });
}

void StoreScratch(IRTranslator& t, const IRInst* inst) {
  const ScratchPlace place = PlaceOf(t, inst);
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] != kWritten) continue;
    SCInst* store = t.b.run(op::buffer_store_dword, place.address, t.Read(inst, 1, c), t.inputs.ScratchBase(),
                            t.inputs.ScratchOffset());
    SetFields(store, place, c);
    t.order.Writes(store, MemoryScratch);
  }
}

// ---- fences ----

void Fence(IRTranslator& t, const IRInst* inst) {
  const FencePayload& how = inst->Data<FencePayload>();
  const int memories =
      (how.memory ? MemoryGlobal : 0) | (how.lds ? MemoryLds : 0) | (how.gds ? MemoryGds : 0);
  auto* fence = t.b.run(op::fence)->As<SCInstInternalMisc>();
  // The lanes of a wave are always at the same place.
  const uint32_t groupSize = t.info->GetMaxThreadGroupSize();
  fence->syncBarrier =
      how.threads && (groupSize == 0 || groupSize > static_cast<uint32_t>(t.target.GetWaveFrontSize()));
  t.order.Writes(fence, static_cast<uint8_t>(memories));
  t.graph->AddToRootSet(fence);
}

constexpr Handler kRows[] = {
    {IrUavLoad, LoadUav},      {IrUavStore, StoreUav},       {IrUavAdd, AtomicUav},
    {IrUavSub, AtomicUav},     {IrUavRsub, AtomicUav},       {IrUavMin, AtomicUav},
    {IrUavMax, AtomicUav},     {IrUavUmin, AtomicUav},       {IrUavUmax, AtomicUav},
    {IrUavAnd, AtomicUav},     {IrUavOr, AtomicUav},         {IrUavXor, AtomicUav},
    {IrUavCmpSt, AtomicUav},   {IrUavReadXchg, AtomicUav},   {IrUavIncUint, AtomicUav},
    {IrUavDecUint, AtomicUav}, {IrScratchLoad, LoadScratch}, {IrScratchStore, StoreScratch},
    {IrFence, Fence},
};

}  // namespace

const Handlers kMemoryHandlers = kRows;

}  // namespace ilc
