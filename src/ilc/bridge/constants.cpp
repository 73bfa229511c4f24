// Constant buffers, literals, and what the chip supplies.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

// ---- constant buffers ----

constexpr int kElementBytes = 16;
constexpr SCOpcode kLoads[] = {op::buffer_load_dword, op::buffer_load_dwordx2, op::buffer_load_dwordx3,
                               op::buffer_load_dwordx4};

SCSource BufferOf(IRTranslator& t, const IRInst* inst) {
  const IRInst* buffer = inst->GetParm(1);
  if (buffer->op() != IrSetCFIndex)
    return t.inputs.Descriptor(SC_INTF_CONST_BUFFER, static_cast<uint32_t>(buffer->destNumber), 4, t.b);
  const SCSource index = t.Uniform(t.Read(buffer, 1, t.FirstPosition(buffer, 1)));
  return t.inputs.Descriptor(SC_INTF_CONST_BUFFER, index, 4, t.b);
}

// Scalar loads fetch 1, 2, 4 ... dwords.
uint32_t ScalarDwords(int count) { return count == 3 ? 4 : static_cast<uint32_t>(count); }

void LoadConstant(IRTranslator& t, const IRInst* inst) {
  const int first = FindFirstWrittenChannel(inst->mask),
            count = FindLastWrittenChannel(inst->mask) - first + 1;
  if (first < 0) return;
  const auto offset = static_cast<uint32_t>(inst->Data<MemoryPayload>().offset);
  const int position = t.FirstPosition(inst, 2);
  uint32_t index;
  SCInst* load;
  if (t.IsKnown(inst, 2, position, &index)) {
    const uint32_t place = (index + offset) * kElementBytes + 4 * static_cast<uint32_t>(first);
    load = t.b.run(op::s_buffer_load_dword, BufferOf(t, inst), place);
    t.b.add(load, SCREG_STEMP, static_cast<uint16_t>(4 * ScalarDwords(count)));
  } else {
    SCSource element = t.Read(inst, 2, position);
    if (offset != 0) element = t.b.vop(op::v_add_i32, offset, element);
    load = t.b.vop(kLoads[count - 1], element, BufferOf(t, inst), 0);
    auto* access = load->As<SCInstMemBuf>();
    access->idxen = true;
    access->offen = false;
    access->offset = 4 * static_cast<uint32_t>(first);
    access->stride = kElementBytes;
  }
  for (int c = first; c < first + count; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, load, c - first);
}

// ---- work-items ----

uint32_t GroupSize(const IRTranslator& t, int dim) { return std::max(t.info->workgroupSize[dim], 1u); }

SCSource IdInGrid(IRTranslator& t, int dim) {
  SCInst* before = t.b.vop(op::v_mul_lo_u32, t.inputs.GroupId(dim), GroupSize(t, dim));
  return t.b.vop(op::v_add_i32, before, t.inputs.WorkitemId(dim));
}

SCSource FlatIdInGroup(IRTranslator& t) {
  SCSource id = t.inputs.WorkitemId(0);
  uint32_t size = GroupSize(t, 0);
  for (int dim = 1; dim < 3; size *= GroupSize(t, dim++)) {
    if (GroupSize(t, dim) == 1) continue;
    SCInst* before = t.b.vop(op::v_mul_lo_u32, t.inputs.WorkitemId(dim), size);
    id = t.b.vop(op::v_add_i32, id, before);
  }
  return id;
}

void LoadRegister(IRTranslator& t, const IRInst* inst) {
  const auto set = [&](auto&& value) {
    for (int c = 0; c < 3; ++c)
      if (inst->mask[c] == kWritten) t.SetResult(inst, c, t.b.vop(op::v_mov_b32, value(c)));
  };
  switch (inst->destType) {
    case RegI_TID:
      return set([&](int c) { return t.inputs.WorkitemId(c); });
    case RegT_BID:
      return set([&](int c) { return t.inputs.GroupId(c); });
    case RegA_TID:
      return set([&](int c) { return IdInGrid(t, c); });
    case RegI_TIDF:
      return set([&](int) { return FlatIdInGroup(t); });
    default:
      // The first state of a memory is no value.
      if (InfoOf(inst->destType).kind != RegKind::ExportSlot) t.Unsupported(inst);
  }
}

// Values reads literals by itself, and memories have no value.
void Nothing(IRTranslator&, const IRInst*) {}

constexpr Handler kRows[] = {
    {IrCbLoad, LoadConstant}, {IrSetCFIndex, Nothing}, {IrLoadTemp, LoadRegister},
    {IrLoadConst, Nothing},   {IrMemInit, Nothing},
};

}  // namespace

const Handlers kConstantHandlers = kRows;

}  // namespace ilc
