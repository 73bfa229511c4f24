// Constant buffers, literals, and what the chip supplies.
#include <algorithm>
#include <utility>

#include "ilc/bridge/handlers.h"
#include "sc/opt/memory/fetches.h"

namespace ilc {

using namespace sc;

namespace {

// ---- constant buffers ----

constexpr int kElementBytes = 16;
// Indexed by the number of dwords less one. LoadConstant rounds three up to four before it looks
// here.
constexpr SCOpcode kLoads[] = {op::buffer_load_dword, op::buffer_load_dwordx2, op::buffer_load_dwordx3,
                               op::buffer_load_dwordx4};

// The buffer is either fixed, by the number in destNumber, or chosen at run time through an
// IrSetCFIndex. byIndex matters only for the fixed kind; the vector path sets it, as it addresses
// by element rather than by byte.
SCSource BufferOf(IRTranslator& t, const IRInst* inst, bool byIndex = false) {
  const IRInst* buffer = inst->GetParm(1);
  const auto number = static_cast<uint32_t>(buffer->destNumber);
  if (buffer->op() != IrSetCFIndex)
    return byIndex ? t.inputs.IndexedBuffer(number, t.b)
                   : t.inputs.Descriptor(SC_INTF_CONST_BUFFER, number, 4, t.b);
  // A descriptor sits in scalar registers, so its index must be one value for all lanes.
  const SCSource index = t.Uniform(t.Read(buffer, 1, t.FirstPosition(buffer, 1)));
  return t.inputs.Descriptor(SC_INTF_CONST_BUFFER, index, 4, t.b);
}

// Scalar loads fetch 1, 2, 4 ... dwords.
uint32_t ScalarDwords(int count) { return count == 3 ? 4 : static_cast<uint32_t>(count); }

// Single constants may lie in user data.
bool TakeFromUserData(IRTranslator& t, const IRInst* inst, uint32_t element) {
  // A buffer chosen at run time has no number to look up.
  if (inst->GetParm(1)->op() == IrSetCFIndex) return false;
  const auto buffer = static_cast<uint32_t>(inst->GetParm(1)->destNumber);
  // All or nothing: the results are set only once each written channel is found. On false none has
  // been set, and the caller goes on to load the whole element.
  SCSource found[4] = {0, 0, 0, 0};
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten && !t.inputs.FindConstant(buffer, element, c, t.b, &found[c])) return false;
  t.ForEachChannel(inst, [&](int c) { return t.b.sop(op::s_mov_b32, found[c]); });
  return true;
}

void LoadConstant(IRTranslator& t, const IRInst* inst) {
  const int firstWritten = FindFirstWrittenChannel(inst->mask);
  int first = firstWritten;
  const int count = FindLastWrittenChannel(inst->mask) - first + 1;
  // A mask without written channels gives a negative first. The count above is meaningless then,
  // and is not used before this return.
  if (first < 0) return;
  // Scalar loads, which others may become, have four dwords in place of three. These begin at x, as nothing
  // may lie behind the element.
  const uint32_t dwords = ScalarDwords(count);
  // With yzw written, count is 3 and dwords is 4, so first drops from 1 to 0. With zw it stays at
  // 2, as two dwords still end at the element's end.
  first = std::min(first, 4 - static_cast<int>(dwords));
  const auto offset = static_cast<uint32_t>(inst->Data<MemoryPayload>().offset);
  const int position = t.FirstPosition(inst, 2);
  uint32_t index;
  SCInst* load;
  if (t.IsKnown(inst, 2, position, &index)) {
    if (TakeFromUserData(t, inst, index + offset)) return;
    // In bytes: index 2, offset 1 and first = 2 give 3 * 16 + 8 = 56.
    const uint32_t place = (index + offset) * kElementBytes + 4 * static_cast<uint32_t>(first);
    load = t.b.run(op::s_buffer_load_dword, BufferOf(t, inst), place);
    // The size of the result is in bytes, so four dwords make 16.
    t.b.add(load, SCREG_STEMP, static_cast<uint16_t>(4 * dwords));
  } else {
    SCSource element = t.Read(inst, 2, position);
    // The offset counts elements, as the index does, so it is added before the stride scales the
    // sum to bytes.
    if (offset != 0) element = t.b.vop(op::v_add_i32, offset, element);
    load = t.b.vop(kLoads[dwords - 1], element, BufferOf(t, inst, true), 0);
    auto* access = load->As<SCInstMemBuf>();
    access->idxen = true;
    access->offen = false;
    access->offset = 4 * static_cast<uint32_t>(first);
    access->stride = kElementBytes;
  }
  // Runs over the written span, but components count from first, which may lie lower: for yzw
  // loaded from x, y takes component 1.
  for (int c = firstWritten; c < firstWritten + count; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, load, c - first);
}

// ---- work-items ----

void LoadRegister(IRTranslator& t, const IRInst* inst) {
  const bool isId = InfoOf(inst->destType).kind == RegKind::ThreadOrBlockInfo;
  if (isId && inst->cfg->shaderType != ShaderType::Compute) t.Unsupported(inst);
  // Channels nobody reads get no move, so their inputs are not asked for either.
  const uint32_t isRead = ChannelsRead(inst);
  const auto set = [&](auto&& value) {
    for (int c = 0; c < 3; ++c)
      if (isRead >> c & 1) t.SetResult(inst, c, t.b.vop(op::v_mov_b32, value(c)));
  };
  switch (inst->destType) {
    case RegI_TID:
      return set([&](int c) { return t.inputs.WorkitemId(c); });
    case RegT_BID:
      return set([&](int c) { return t.inputs.GroupId(c); });
    case RegUD: {
      const uint32_t channels = ChannelsRead(inst);
      for (int c = 0; c < 4; ++c)
        if (channels >> c & 1)
          t.SetResult(
              inst, c,
              t.b.sop(op::s_mov_b32, t.inputs.UserValue(static_cast<uint32_t>(inst->destNumber), c, t.b)));
      return;
    }
    case RegB: {
      const auto number = static_cast<uint32_t>(inst->destNumber);
      // Extracts one bit with its sign, so true becomes all ones and false 0. Boolean 37 is bit 5
      // of its dword, which makes the operand 5 | 0x10000.
      const SCInst* value = t.b.sop(op::s_bfe_i32, t.inputs.Booleans(number, t.b), number % 32 | 1 << 16);
      return t.ForEachChannel(inst, [value](int) { return value; });
    }
    case RegPhysical:
    case RegPD:
    case RegPRIM:
    case RegDOMAIN:
    case RegOCP_ID:
    case RegGS_INSTANCE_ID:
      return t.info->IsComputeShader() || t.info->IsPixelShader() ? t.Unsupported(inst) : LoadInput(t, inst);
    case RegKN:  // the pixels that live: their masks find their way by themselves
      return;
    default:
      // The first state of a memory is no value.
      if (InfoOf(inst->destType).kind != RegKind::ExportSlot) t.Unsupported(inst);
  }
}

// ---- the hardware ----

// A field of the register in which a wave finds its place on the chip.
SCInst* HardwareId(IRTranslator& t, int firstBit, int bits) {
  constexpr uint32_t kRegister = 4;
  // s_getreg_b32 packs its operand: the register in bits 0 to 5, the first bit from bit 6, the
  // width less one from bit 11. Four bits from bit 8 give 3 << 11 | 8 << 6 = 6656, and 6660 with
  // the register.
  const auto field = static_cast<uint32_t>((bits - 1) << 11 | firstBit << 6);
  return t.b.sop(op::s_getreg_b32, field | kRegister);
}

void SetAll(IRTranslator& t, const IRInst* inst, SCInst* result) {
  t.ForEachChannel(inst, [result](int) { return result; });
}

void PlaceOfWave(IRTranslator& t, const IRInst* inst) {
  const int engineBits = t.target.GetWaveHwIdSeIdSize();
  // The number of a compute unit counts through all engines.
  const auto inUnit = [&](int firstBit, int bits) {
    // Shifting the unit makes room for the smaller number below it: unit 3 and wave 5 of 6 bits
    // give 3 * 64 + 5 = 197. The width passed must therefore be the width of the field that is
    // added.
    SCInst* unit = t.b.sop(op::s_lshl_b32, HardwareId(t, 8, engineBits + 5), static_cast<uint32_t>(bits));
    return t.b.sop(op::s_add_i32, unit, HardwareId(t, firstBit, bits));
  };
  switch (inst->op()) {
    case IrWaveId:
      return SetAll(t, inst, inUnit(0, 6));
    case IrSimdId:
      // These two bits are the upper part of the six that IrWaveId reads.
      return SetAll(t, inst, inUnit(4, 2));
    case IrCuId:
      return SetAll(t, inst, HardwareId(t, 8, engineBits + 5));
    case IrShId:
      // Starts one bit below the engine's field, so the number runs on from one engine to the
      // next.
      return SetAll(t, inst, HardwareId(t, 12, engineBits + 1));
    case IrSeId:
      return SetAll(t, inst, HardwareId(t, 13, engineBits));
    case IrTgId:
      return SetAll(t, inst, HardwareId(t, 16, 4));
    case IrQueueId:
      return SetAll(t, inst, HardwareId(t, 24, 3));
    default:
      // By kRows, only IrStateId gets here.
      return SetAll(t, inst, HardwareId(t, 27, 3));
  }
}

// Accesses to memory stay on their side of it.
void Timer(IRTranslator& t, const IRInst* inst) {
  SCInst* time = t.b.run(t.OpcodeOf(inst));
  t.b.add(time, SCREG_STEMP, 8);
  t.order.Writes(time, MemoryGlobal);
  // The time has two dwords: x and z take the low one, y and w the high one.
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, time, c & 1);
}

// From an address of 64 bits, which all lanes share.
void LoadFromAddress(IRTranslator& t, const IRInst* inst) {
  const int first = t.FirstPosition(inst, 1);
  SCInst* low = t.b.sop(op::v_readfirstlane_b32, t.Read(inst, 1, first));
  // The high half is in the channel behind the low one. The limit of 3 keeps the channel in range
  // when the address begins at w.
  SCInst* high = t.b.sop(op::v_readfirstlane_b32, t.Read(inst, 1, std::min(first + 1, 3)));
  SCInst* address = t.b.merge(SCREG_STEMP, {low, high});
  // Each channel has its own offset and so its own load of one dword. An offset known now goes
  // into the instruction; any other must first be made the same for all lanes.
  t.ForEachChannel(inst, [&](int c) {
    uint32_t offset;
    if (t.IsKnown(inst, 2, c, &offset)) return t.b.sop(op::s_load_dword, address, offset);
    return t.b.sop(op::s_load_dword, address, t.Uniform(t.Read(inst, 2, c)));
  });
}

// Values reads literals by itself, and memories have no value.
void Nothing(IRTranslator&, const IRInst*) {}

constexpr Handler kRows[] = {
    {IrCbLoad, LoadConstant},   {IrSetCFIndex, Nothing},
    {IrLoadTemp, LoadRegister}, {IrLoadConst, Nothing},
    {IrMemInit, Nothing},       {IrWaveId, PlaceOfWave},
    {IrSimdId, PlaceOfWave},    {IrCuId, PlaceOfWave},
    {IrShId, PlaceOfWave},      {IrSeId, PlaceOfWave},
    {IrTgId, PlaceOfWave},      {IrQueueId, PlaceOfWave},
    {IrStateId, PlaceOfWave},   {IrTimer, Timer},
    {IrRealTimer, Timer},       {IrLoadDwordAtAddr, LoadFromAddress},
};

}  // namespace

const Handlers kConstantHandlers = kRows;

// Only as far apart as scalar registers can wait for their readers.
void JoinConstantLoads(SCCFG* graph) {
  constexpr int32_t kWindow = 64;  // in instructions
  struct Load {
    SCInst* inst;  // null: it has joined others
    int32_t place;
  };
  // Loads are gathered per block before any is merged, so merging cannot disturb the walk over the
  // instructions, and loads of different blocks never join.
  Vector<Load> loads(&graph->compiler->passArena);
  for (const SCBlock* block : graph->blocks) {
    loads.clear();
    int32_t place = 0;
    for (SCInst* inst : block->insts) {
      // Counts all instructions, not just loads, so the window measures real distance in the
      // block.
      ++place;
      if (inst->Is(op::s_buffer_load_dword) && MergeFetch::IsFetch(inst)) loads.push_back({inst, place});
    }
    for (uint32_t first = 0; first < loads.size(); ++first) {
      if (!loads[first].inst) continue;
      MergeFetch group(loads[first].inst, kWindow);
      // Starts at first itself, so the leader enters its group the same way as the others. A
      // leader at place 10 reaches loads up to place 73.
      for (uint32_t i = first; i < loads.size() && loads[i].place - loads[first].place < kWindow; ++i) {
        if (!loads[i].inst || !group.IsInGroup(loads[i].inst)) continue;
        // Clearing the entry keeps a load from joining or leading a second group. A load that does
        // not fit stays in the list and leads a group of its own later.
        group.AddToGroup(std::exchange(loads[i].inst, nullptr), loads[i].place);
      }
      group.MergeElements();
    }
  }
}

}  // namespace ilc
