// Vertices that the client has written to buffers.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

constexpr SCOpcode kStores[] = {op::buffer_store_dword, op::buffer_store_dwordx2, op::buffer_store_dwordx3,
                                op::buffer_store_dwordx4};

// The buffers add the lane's number. Of lanes whose vertices aren't written it goes beyond their ends.
SCSource FirstVertex(IRTranslator& t) {
  // s_bfe_u32 takes the width from bit 16 up and the start from the low bits, so this reads bits
  // 16 to 22 of the stream info. kBeyond is 0xFFFFFFC0: with lane 63 added it becomes 0xFFFFFFFF,
  // so the sum doesn't wrap round to a low index.
  constexpr uint32_t kCountShift = 16, kCountBits = 7, kBeyond = ~0u - 63;
  const StageInputs& stage = t.inputs.stage();
  const SCSource count =
      t.b.sop(op::s_bfe_u32, stage.Of(WaveInput::StreamInfo), kCountBits << 16 | kCountShift);
  const SCSource lane = t.b.vop(op::lane_id);
  SCInst* isWritten = t.b.cmp(op::v_cmp_u32, SCCMP_LT, lane, count);
  const SCSource first = t.b.vop(op::v_mov_b32, stage.Of(WaveInput::StreamIndex));
  return t.b.vop(op::v_cndmask_b32, isWritten, kBeyond, first);
}

}  // namespace

void WriteToBuffers(IRTranslator& t) {
  auto* info = static_cast<SCShaderInfoVS*>(t.info);
  if (!info->GSStreamIOEnabled() || info->streamOutBuffers[0] == 0) return;
  const SCSource vertex = FirstVertex(t);
  for (const IRInst* inst : t.exports) {
    const int32_t slot = inst->Data<InterfacePayload>().slot;
    SCShaderInfoVS::StreamWrite write;
    // A slot may have several writes; i counts them until NextStreamWrite finds no more. Exports
    // with a negative slot are skipped.
    for (uint32_t i = 0; slot >= 0 && info->NextStreamWrite(static_cast<uint32_t>(slot), 0, i, &write);) {
      // A mask of 0b0110 gives first 1 and count 2, so channels 1 and 2 go out with one
      // buffer_store_dwordx2. The mask needs at least one bit, and its bits must be adjacent, as
      // only these two numbers are kept.
      const int first = __builtin_ctz(write.mask), count = __builtin_popcount(write.mask);
      const SCSource data = count == 1 ? t.Read(inst, 1, first) : t.ReadWide(inst, 1, first, count);
      const SCSource buffer = t.inputs.Descriptor(SC_INTF_SO_BUFFER, write.buffer, 4, t.b);
      // Turns dwords into bytes, as the factor 4 for the access's own offset does.
      const SCSource offset = t.b.sop(op::s_lshl_b32, t.inputs.stage().StreamOffset(write.buffer), 2);
      SCInst* store = t.b.run(kStores[count - 1], vertex, data, buffer, offset);
      auto* access = store->As<SCInstMemBuf>();
      access->idxen = true;
      access->offen = false;
      access->offset = 4 * write.offset;
      access->glc = access->slc = true;
      access->rangeCheck = t.compiler->OptFlagIsOn(SCFLAG_CHECK_VECTOR_MEMORY);
      t.order.Writes(store, MemoryRing);
    }
  }
}

}  // namespace ilc
