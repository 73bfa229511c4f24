// Patches: what vertex programs leave for hull programs, and what these bring out of the chip for domain
// programs and the tessellator.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

constexpr uint32_t kSlotBytes = 16;  // an output with its four channels

// Places in the driver's internal table.
constexpr uint32_t kFactors = 36, kPatches = 40;

// By the number of dwords, less one.
constexpr SCOpcode kLoads[] = {op::buffer_load_dword, op::buffer_load_dwordx2, op::buffer_load_dwordx3,
                               op::buffer_load_dwordx4};
constexpr SCOpcode kStores[] = {op::buffer_store_dword, op::buffer_store_dwordx2, op::buffer_store_dwordx3,
                                op::buffer_store_dwordx4};

// The tessellator needs address and value.
void WriteFactor(IRTranslator& t, const IRInst* inst) {
  const SCSource address = t.Read(inst, 1, 0), value = t.Read(inst, 1, 1);
  SCInst* store = t.b.run(op::buffer_store_dword, address, value, t.inputs.InternalBuffer(kFactors, t.b),
                          t.inputs.stage().Of(WaveInput::FactorOffset));
  store->As<SCInstMemBuf>()->glc = true;
  // MemoryRing makes AddTokens put the store into the root set, so it stays although nothing here
  // reads the factor back.
  t.order.Writes(store, MemoryRing);
}

constexpr Handler kRows[] = {{IrTfWrite, WriteFactor}};

}  // namespace

// One load spans everything from the first channel read to the last, gaps included. If y and w are
// read, first is 1 and last is 3: three dwords are loaded from 4 bytes further on, y is dword 0 of
// the result and w is dword 2.
void LoadPatch(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  const uint32_t channels = ChannelsRead(inst);
  // Must come before the bit counts below, which are undefined for 0.
  if (channels == 0) return;
  const int first = __builtin_ctz(channels), last = 31 - __builtin_clz(channels);
  const SCSource address = t.Read(inst, 1, t.FirstPosition(inst, 1));
  SCInst* load = t.b.vop(kLoads[last - first], address, t.inputs.InternalBuffer(kPatches, t.b),
                         t.inputs.stage().Of(WaveInput::OffchipOffset));
  auto* access = load->As<SCInstMemBuf>();
  access->offset = static_cast<uint32_t>(how.offset + 4 * first);
  access->glc = true;
  t.order.Reads(load, MemoryRing);
  NoteInputUsage(t, how.usage, load, channels);
  for (int c = first; c <= last; ++c) t.SetResult(inst, c, load, c - first);
}

// Unlike a load, a store can't span channels that aren't written, as it would overwrite what lies
// there. Each run of written channels gets its own store: for x, z and w that is one dword at 0
// and two dwords at 8, counted from the output's number.
void StorePatch(IRTranslator& t, const IRInst* inst) {
  const SCSource address = t.Read(inst, 2, t.FirstPosition(inst, 2));
  const SCSource buffer = t.inputs.InternalBuffer(kPatches, t.b);
  for (int first = 0; first < 4; ++first) {
    int end = first;
    while (end < 4 && inst->mask[end] == kWritten) ++end;
    // This channel isn't written, so the next one may start a run.
    if (end == first) continue;
    const SCSource data = end - first == 1 ? t.Read(inst, 1, first) : t.ReadWide(inst, 1, first, end - first);
    SCInst* store = t.b.run(kStores[end - first - 1], address, data, buffer,
                            t.inputs.stage().Of(WaveInput::OffchipOffset));
    auto* access = store->As<SCInstMemBuf>();
    access->offset = static_cast<uint32_t>(inst->Data<InterfacePayload>().number + 4 * first);
    access->glc = true;
    t.order.Writes(store, MemoryRing);
    // The loop's own step then goes on at end, which is either 4 or a channel that isn't written.
    first = end - 1;
  }
}

// Vertices lie in the memory of their group, one behind the other.
void LeaveForHull(IRTranslator& t) {
  auto* info = static_cast<SCShaderInfoVS*>(t.info);
  info->highestOutputSlot = -1;
  // All exports have to be declared before the stride is taken, because it depends on how many
  // elements a vertex has, and every address below depends on the stride.
  for (const IRInst* inst : t.exports) DeclareSlot(info, inst);
  info->lsStride = kSlotBytes * info->GetNumOutputVertexElements();
  // With three elements the stride is 48 bytes, so vertex 2 starts at 96. Its slot 1, channel 2
  // has the offset 16 + 8 and lies at 120.
  const SCSource place = t.b.vop(op::v_mul_u32_u24, t.inputs.stage().VertexInGroup(), info->lsStride);
  for (const IRInst* inst : t.exports) {
    const int32_t slot = inst->Data<InterfacePayload>().slot;
    // Exports with a negative slot store nothing.
    for (int c = 0; slot >= 0 && c < 4; ++c) {
      if (inst->mask[c] != kWritten) continue;
      SCInst* store = t.b.run(op::ds_write_b32, place, t.Read(inst, 1, c));
      store->As<SCInstDataShare>()->SetOffset(kSlotBytes * static_cast<uint32_t>(slot) +
                                              4 * static_cast<uint32_t>(c));
      t.order.Writes(store, MemoryLds);
    }
  }
}

const Handlers kPatchHandlers = kRows;

}  // namespace ilc
