// The memory of a work-group, and that which all groups share.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

// Notes which memory an instruction accesses, and where.
void Locate(IRTranslator& t, const IRInst* inst, SCInst* access) {
  auto* place = access->As<SCInstDataShare>();
  const bool isRead = inst->Is(Attr::LdsRead) || inst->Is(Attr::GdsRead);
  const Memory memory = inst->Is(Attr::Gds) ? MemoryGds : MemoryLds;
  isRead ? t.order.Reads(access, memory) : t.order.Writes(access, memory);
  if (const bool isLocal = memory == MemoryLds; isLocal) {
    const LdsPayload& how = inst->Data<LdsPayload>();
    if (isRead) NoteInputUsage(t, how.usage, access, ChannelsRead(inst));
    place->SetOffset(static_cast<uint32_t>(how.offset));
    if (!access->DoubleReference()) return;
    // Of two elements, places are counted in dwords.
    place->SetOffset0(static_cast<uint32_t>(how.offset / 4));
    place->SetOffset1(static_cast<uint32_t>((how.offset + how.distance) / 4));
    return;
  }
  const GdsPayload& how = inst->Data<GdsPayload>();
  const bool counts = inst->op() == IrGdsAlloc || inst->op() == IrGdsConsume;
  place->gds = true;
  place->SetOffset(static_cast<uint32_t>(counts ? 4 * how.counter : how.offset));
  // Ranges are told in M0.
  const SCSource range =
      t.inputs.GdsRange(counts ? SC_INTF_GDS_COUNTER_RANGE : SC_INTF_GDS_MEMORY_RANGE, t.b);
  SCInst* m0 = t.b.Before(access).run(op::s_mov_b32, range);
  t.order.SetM0(access, t.b.add(m0, SCREG_MTEMP, 4));
  t.b.AtEnd(access->block);
}

// Waves of all groups wait for each other.
void SynchronizeWaves(IRTranslator& t, const IRInst* inst) {
  const GdsPayload& how = inst->Data<GdsPayload>();
  const SCOpcode opcode = t.OpcodeOf(inst);
  const bool counts = opcode == op::ds_gws_barrier || opcode == op::ds_gws_init;
  SCInst* m0 = t.b.run(op::s_mov_b32, 0);
  SCOperand* zero = t.b.add(m0, SCREG_MTEMP, 4);
  SCInst* waves = counts ? t.b.vop(op::v_mov_b32, static_cast<uint32_t>(how.value)) : nullptr;
  SCInst* access = counts ? t.b.run(opcode, waves) : t.b.run(opcode);
  auto* place = access->As<SCInstDataShare>();
  place->gds = true;
  place->waveSyncOffset = static_cast<uint32_t>(how.counter);
  t.order.Writes(access, MemoryGds);
  t.order.SetM0(access, zero);
  t.graph->AddToRootSet(access);
}

// The chip serves the waves one after the other. M0 says which wave it is, and where its counters begin.
void CountInOrder(IRTranslator& t, const IRInst* inst) {
  const GdsPayload& how = inst->Data<GdsPayload>();
  constexpr uint32_t kFlags[] = {0, 1, 3, 0};  // the wave lets others go on, and is done with it
  const uint32_t stage = t.info->IsVertexShader() ? 2 : t.info->IsPixelShader() ? 1 : 0;
  const SCSource value = t.Read(inst, 1, t.FirstPosition(inst, 1));
  const SCSource base = t.Uniform(t.Read(inst, 2, t.FirstPosition(inst, 2)));
  const SCSource own = t.b.sop(op::s_or_b32, t.b.sop(op::s_lshl_b32, base, 16), t.inputs.WaveOrder(t.b));
  SCInst* m0 = t.b.run(op::s_mov_b32, own);
  SCOperand* place = t.b.add(m0, SCREG_MTEMP, 4);
  SCInst* access = t.b.vop(op::ds_ordered_count, value);
  auto* share = access->As<SCInstDataShare>();
  share->gds = true;
  share->SetOffset0(4 * static_cast<uint32_t>(how.offset));
  share->SetOffset1(kFlags[how.mode & 3] | stage << 2 | static_cast<uint32_t>(how.counter) << 4);
  t.order.Writes(access, MemoryGds);
  t.order.SetM0(access, place);
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, access);
}

constexpr Handler kRows[] = {
    {IrGdsOrderedCount, CountInOrder}, {GwsSemaV, SynchronizeWaves}, {GwsSemaP, SynchronizeWaves},
    {GwsBarrier, SynchronizeWaves},    {GwsInit, SynchronizeWaves},
};

}  // namespace

// The address comes first, then one or two values. What is returned goes to all channels that are written,
// or, if it is wide, to pairs of them.
void AccessDataShare(IRTranslator& t, const IRInst* inst) {
  const SCOpcode opcode = t.OpcodeOf(inst);
  const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
  // Behind the address a load has the state of the global data share.
  const int count = inst->Is(Attr::GdsRead) ? 1 : inst->OperationInputs();
  SCSource sources[3] = {0, 0, 0};
  const bool isWide = info.inputWidths[1] == 8 || info.memReadWidth >= 8 || info.memWriteWidth >= 8;
  for (int i = 1; i <= count; ++i) {
    const int position = t.FirstPosition(inst, i);
    sources[i - 1] = i > 1 && isWide ? t.ReadWide(inst, i, position, 2) : t.Read(inst, i, position);
  }
  // The chip names the value to compare with first.
  const bool returns = inst->Is(Attr::LdsRead) || inst->Is(Attr::LdsReturn) || inst->Is(Attr::GdsRead) ||
                       inst->Is(Attr::GdsReturn) || count == 0;
  SCInst* access =
      t.b.emit(opcode, returns ? SCREG_VTEMP : SCREG_UNKNOWN, sources, static_cast<uint32_t>(count));
  Locate(t, inst, access);
  if (!returns) return;
  const bool isPair = access->Dst()->size == 8;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, access, isPair ? c & 1 : 0);
}

const Handlers kDataShareHandlers = kRows;

}  // namespace ilc
