// Rings: where vertices lie on their way to a geometry program, and from there to the copy shader, which
// hands them to the rasterizer (sc/emit/copy_shader.cpp).
//
// In memory a ring keeps each channel of a wave's vertices together. A program can also have both rings in
// the memory of its group, where a vertex lies in one piece.
#include "ilc/bridge/handlers.h"
#include "sc/ir/access_limits.h"

namespace ilc {

using namespace sc;

namespace {

constexpr uint32_t kSlotBytes = 16;  // an output with its four channels

// Places in the driver's internal table.
constexpr uint32_t kRingOfVertices = 8, kRingForGeometry = 12, kRingsOfStreams = 16;

bool GoesPastCaches(uint32_t overrides, int shift) { return (overrides >> shift & 3) != 2; }

// At an offset that the instruction may not reach by itself.
void SetOffset(SCInstMemBuf* access, uint32_t i, uint32_t offset, SCBuilder& b) {
  const uint32_t own = offset % kBufferOffsets;
  access->offset = own;
  if (own == offset) return;
  b.Before(access);
  access->SetSrcOperand(i, b.sop(op::s_mov_b32, offset - own)->Dst());
  b.AtEnd(access->block);
}

// ---- what a geometry program reads ----

void FetchVertex(IRTranslator& t, const IRInst* inst) {
  if (t.info->IsDomainShader()) return LoadPatch(t, inst);
  constexpr uint32_t kLanes = 64;
  const FetchPayload& how = inst->Data<FetchPayload>();
  const bool isOnChip = t.info->GetOnchipGs();
  SCSource place = t.b.vop(op::v_lshl_b32, t.Read(inst, 1, t.FirstPosition(inst, 1)), 2);
  const uint32_t channelBytes = isOnChip ? 4 : 4 * kLanes;
  if (how.indexedAccess) {
    const SCSource slot = t.Read(inst, 2, t.FirstPosition(inst, 2));
    place = t.b.vop(op::v_add_i32, place, t.b.vop(op::v_lshl_b32, slot, isOnChip ? 4 : 10));
  }
  const SCSource ring = isOnChip ? SCSource(0) : t.inputs.InternalBuffer(kRingForGeometry, t.b);
  const uint32_t channels = ChannelsRead(inst);
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] != kWritten || !(channels >> c & 1)) continue;
    const uint32_t offset = (static_cast<uint32_t>(4 * how.elements + c)) * channelBytes;
    SCInst* load;
    if (isOnChip) {
      load = t.b.vop(op::ds_read_b32, place);
      load->As<SCInstDataShare>()->SetOffset(offset);
      t.order.Reads(load, MemoryLds);
    } else {
      load = t.b.vop(op::buffer_load_dword, place, ring, 0);
      auto* access = load->As<SCInstMemBuf>();
      SetOffset(access, 2, offset, t.b);
      access->glc = true;
      access->slc = GoesPastCaches(t.info->GetDrvReadSlcOverride(), 2);
      // Nobody writes to this ring any more, so the load has no order.
    }
    NoteInputUsage(t, how.usage, load, 1u << c);
    t.SetResult(inst, c, load);
  }
}

// ---- what it makes ----

uint32_t ElementsOf(const SCShaderInfoGS& info, int32_t stream) {
  return info.GetNumOutputStreamVertexElements(static_cast<uint32_t>(stream));
}

// The place of the program's first vertex of a stream in the group's memory. There the streams of a primitive
// follow each other.
SCSource FirstVertexOnChip(IRTranslator& t, int32_t stream) {
  const auto& info = *static_cast<const SCShaderInfoGS*>(t.info);
  uint32_t before = 0, all = 0;
  for (int32_t other = 0; other < 4; ++other) {
    if (!(info.activeStreams >> other & 1)) continue;
    const uint32_t bytes = kSlotBytes * ElementsOf(info, other) * info.maxOutputVertices;
    if (other < stream) before += bytes;
    all += bytes;
  }
  const SCSource start =
      t.b.sop(op::s_add_i32, t.inputs.RingStart(t.b), t.inputs.stage().Of(WaveInput::OutputRing));
  const SCSource lane = t.b.vop(op::lane_id);
  const SCSource own = t.b.vop(op::v_mul_u32_u24, lane, all);
  return t.b.vop(op::v_add_i32, t.b.sop(op::s_add_i32, start, before), own);
}

void ExportVertexOnChip(IRTranslator& t, const IRInst* inst) {
  const InterfacePayload& how = inst->Data<InterfacePayload>();
  const uint32_t vertexBytes =
      kSlotBytes * ElementsOf(*static_cast<const SCShaderInfoGS*>(t.info), how.stream);
  const SCSource vertex = t.b.vop(op::v_mul_u32_u24, t.Read(inst, 2, t.FirstPosition(inst, 2)), vertexBytes);
  const SCSource place = t.b.vop(op::v_add_i32, vertex, FirstVertexOnChip(t, how.stream));
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] != kWritten) continue;
    SCInst* store = t.b.run(op::ds_write_b32, place, t.Read(inst, 1, c));
    store->As<SCInstDataShare>()->SetOffset(kSlotBytes * static_cast<uint32_t>(how.slot) +
                                            4 * static_cast<uint32_t>(c));
    t.order.Writes(store, MemoryLds);
  }
}

// Each channel has room for all vertices that a primitive may become.
void ExportVertex(IRTranslator& t, const IRInst* inst) {
  if (t.info->IsHullShader()) return StorePatch(t, inst);
  const InterfacePayload& how = inst->Data<InterfacePayload>();
  if (!t.streams->Has(how.stream, how.slot)) return;
  if (t.info->GetOnchipGs()) return ExportVertexOnChip(t, inst);
  const uint32_t channelBytes = 4 * static_cast<const SCShaderInfoGS*>(t.info)->maxOutputVertices;
  const SCSource place = t.b.vop(op::v_lshl_b32, t.Read(inst, 2, t.FirstPosition(inst, 2)), 2);
  const SCSource ring = t.inputs.InternalBuffer(kRingsOfStreams + 4 * static_cast<uint32_t>(how.stream), t.b);
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] != kWritten) continue;
    const uint32_t offset = static_cast<uint32_t>(4 * how.slot + c) * channelBytes;
    SCSource at = place;
    if (offset >= kBufferOffsets) at = t.b.vop(op::v_add_i32, offset, place);
    SCInst* store = t.b.run(op::buffer_store_dword, at, t.Read(inst, 1, c), ring,
                            t.inputs.stage().Of(WaveInput::OutputRing));
    auto* access = store->As<SCInstMemBuf>();
    if (offset < kBufferOffsets) access->offset = offset;
    access->glc = true;
    access->slc = GoesPastCaches(t.info->client().writeSlcOverride, 4);
    t.order.Writes(store, MemoryRing);
  }
}

// ---- messages ----

enum Message : uint32_t { Done = 1, Emit, Cut, EmitThenCut };

void Send(IRTranslator& t, Message what, uint32_t stream) {
  SCInst* m0 = t.b.run(op::s_mov_b32, t.inputs.stage().Of(WaveInput::GeometryWave));
  SCInst* inst = t.b.run(op::s_sendmsg, SCSource(t.b.add(m0, SCREG_MTEMP, 4)));
  auto* message = inst->As<SCInstScalarOppMisc>();
  message->message = what;
  message->messageOp = stream;
  // One token: what comes behind it is the mask of a message.
  t.order.Writes(inst, t.info->GetOnchipGs() ? MemoryLds : MemoryRing);
  t.graph->AddToRootSet(inst);
}

void EmitOrCut(IRTranslator& t, const IRInst* inst) {
  uint32_t stream = 0;
  t.IsKnown(inst, 2, t.FirstPosition(inst, 2), &stream);
  if (!t.streams->IsWanted(static_cast<int32_t>(stream))) return;
  Send(t, inst->op() == IrCut ? Cut : inst->op() == IrEmit ? Emit : EmitThenCut, stream);
}

// Of the wave, as the chip tells it with the wave's number.
void StreamOfWave(IRTranslator& t, const IRInst* inst) {
  if (!t.info->IsGeomShader()) t.Unsupported(inst);
  constexpr uint32_t kFirstBit = 24, kBits = 2;
  SCInst* stream =
      t.b.sop(op::s_bfe_u32, t.inputs.stage().Of(WaveInput::GeometryWave), kBits << 16 | kFirstBit);
  t.ForEachChannel(inst, [stream](int) { return stream; });
}

constexpr Handler kRows[] = {
    {IrStreamId, StreamOfWave}, {IrFetchVertex, FetchVertex}, {IrExportRing, ExportVertex},
    {IrEmit, EmitOrCut},        {IrCut, EmitOrCut},           {IrEmitThenCut, EmitOrCut},
};

}  // namespace

void EndVertices(IRTranslator& t) { Send(t, Done, 0); }

// ---- what a vertex program leaves for a geometry program ----

void LeaveInRing(IRTranslator& t) {
  auto* info = static_cast<SCShaderInfoVS*>(t.info);
  info->highestOutputSlot = -1;
  for (const IRInst* inst : t.exports) DeclareSlot(info, inst);
  const bool isOnChip = info->GetOnchipGs();
  const SCSource wave = t.inputs.stage().Of(WaveInput::InputRing);
  SCSource place = 0, ring = 0;
  if (isOnChip) {
    const SCSource own =
        t.b.vop(op::v_mul_u32_u24, t.b.vop(op::lane_id), kSlotBytes * info->GetNumOutputVertexElements());
    place = t.b.vop(op::v_add_i32, wave, own);
  } else {
    ring = t.inputs.InternalBuffer(kRingOfVertices, t.b);
  }
  for (const IRInst* inst : t.exports) {
    const int32_t slot = inst->Data<InterfacePayload>().slot;
    for (int c = 0; slot >= 0 && c < 4; ++c) {
      if (inst->mask[c] != kWritten) continue;
      const SCSource value = t.Read(inst, 1, c);
      const uint32_t offset = kSlotBytes * static_cast<uint32_t>(slot) + 4 * static_cast<uint32_t>(c);
      if (isOnChip) {
        SCInst* store = t.b.run(op::ds_write_b32, place, value);
        store->As<SCInstDataShare>()->SetOffset(offset);
        t.order.Writes(store, MemoryLds);
        continue;
      }
      SCInst* store = t.b.run(op::buffer_store_dword, 0, value, ring, wave);
      auto* access = store->As<SCInstMemBuf>();
      access->offen = false;
      access->offset = offset;
      access->glc = true;
      access->slc = GoesPastCaches(info->client().writeSlcOverride, 2);
      t.order.Writes(store, MemoryRing);
    }
  }
}

void NoteInputUsage(IRTranslator& t, int32_t usage, const SCInst* load, uint32_t channels) {
  if (usage == 0) return;
  constexpr SCInputUsage::Kind kKinds[] = {SCInputUsage::PatchConstant, SCInputUsage::ControlPoint,
                                           SCInputUsage::HullInput, SCInputUsage::GeometryInput};
  const InputUsage& read = t.il->inputUsages.Get(usage - 1);
  auto* note = t.compiler->irArena.New<SCInputUsage>();
  *note = {};
  note->kind = kKinds[read.kind];
  note->indexUnknown = read.vertex >= InputUsage::kUnknown || read.element >= InputUsage::kUnknown;
  note->mask = static_cast<uint8_t>(channels);
  note->index[0] = static_cast<uint32_t>(read.vertex);
  note->index[1] = static_cast<uint32_t>(read.element);
  t.info->inputUsage[load->id] = note;
}

const Handlers kRingHandlers = kRows;

}  // namespace ilc
