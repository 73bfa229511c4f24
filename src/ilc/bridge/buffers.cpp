// Buffers that a program only reads, and what descriptors say of buffers.
#include "ilc/bridge/element_format.h"
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

// Turns buffer reads into vector buffer loads, and questions about a buffer into moves or
// bit-field extracts from its descriptor. kRows ties each IR opcode to its handler, and
// kBufferHandlers hands that table out. The loads share one course: find the written channels in
// the mask, pick the opcode by how many components must be covered, set the addressing fields on
// the SCInstMemBuf, then pass the components back through SetResults. An instruction that writes
// no channel emits no load.
constexpr uint32_t kDwords = 4;  // of a descriptor
constexpr SCOpcode kPlain[] = {op::buffer_load_dword, op::buffer_load_dwordx2, op::buffer_load_dwordx3,
                               op::buffer_load_dwordx4};
constexpr SCOpcode kFormatted[] = {op::buffer_load_format_x, op::buffer_load_format_xy,
                                   op::buffer_load_format_xyz, op::buffer_load_format_xyzw};
constexpr SCOpcode kTyped[] = {op::tbuffer_load_format_x, op::tbuffer_load_format_xy,
                               op::tbuffer_load_format_xyz, op::tbuffer_load_format_xyzw};

// Component 0 of the load belongs to channel first, so first has to agree with where the load
// began: with first = 1, y takes component 0 and w takes component 2.
void SetResults(IRTranslator& t, const IRInst* inst, const SCInst* load, int first) {
  for (int c = first; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, load, c - first);
}

// The descriptor knows the format.
void LoadElement(IRTranslator& t, const IRInst* inst) {
  const int last = FindLastWrittenChannel(inst->mask);
  if (last < 0) return;
  const SCSource index = t.Read(inst, 1, t.FirstPosition(inst, 1));
  // Formatted loads begin at x, so the last written channel alone sets the width: a mask of only z
  // still loads xyz, and z takes component 2.
  SCInst* load = t.b.vop(kFormatted[last], index, ResourceDescriptor(t, inst, kDwords), 0);
  load->As<SCInstMemBuf>()->idxen = true;
  load->As<SCInstMemBuf>()->offen = false;
  if (inst->Data<FetchPayload>().fetchStatus) AddStatus(t, inst, load);
  SetResults(t, inst, load, 0);
}

// The program knows the format.
void LoadRaw(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  const ElementFormat own{how.format, how.numberFormat};
  const int last = FindLastWrittenChannel(inst->mask);
  if (last < 0) return;
  const int first = own.FirstChannel(FindFirstWrittenChannel(inst->mask), last);
  const ElementFormat format = own.For(last - first + 1, t.target);
  const bool isStructured = inst->op() == IrLdSrvStructBufferPD || inst->op() == IrLdSrvStructBufferPDExt;
  const int position = t.FirstPosition(inst, 1);
  // With both idxen and offen set, the hardware takes a pair of registers, the index before the
  // byte offset. Raw access has the offset alone.
  const SCSource address = isStructured ? t.ReadWide(inst, 1, position, 2) : t.Read(inst, 1, position);
  const SCSource descriptor = ResourceDescriptor(t, inst, kDwords);
  // A format that tests false means plain dwords. Both tables are indexed by the number of
  // components less one.
  SCInst* load = t.b.vop((format ? kTyped : kPlain)[last - first], address, descriptor, 0);
  auto* access = load->As<SCInstMemBuf>();
  access->idxen = isStructured;
  access->offen = true;
  // Skipped leading channels move the start: offset 16, first = 2 and a component size of 4 give
  // 24.
  access->offset = static_cast<uint32_t>(how.offset) + format.size() * static_cast<uint32_t>(first);
  if (isStructured && !how.indexedAccess)
    access->stride = 4 * static_cast<uint32_t>(t.il->resources.Get(how.resource).stride);
  if (format) format.SetFields(access, last - first + 1);
  if (how.fetchStatus) AddStatus(t, inst, load);
  SetResults(t, inst, load, first);
}

// The client keeps the constants that lie in the program in a buffer.
void LoadImmediateConstant(IRTranslator& t, const IRInst* inst) {
  // Both searches use the same mask, so testing first also covers last. Channels in a gap are
  // loaded but not handed on: x and z written load three dwords.
  const int first = FindFirstWrittenChannel(inst->mask), last = FindLastWrittenChannel(inst->mask);
  if (first < 0) return;
  const SCSource index = t.Read(inst, 1, t.FirstPosition(inst, 1));
  const uint32_t buffer = t.info->client().immedConstBufferId;
  SCInst* load = t.b.vop(kPlain[last - first], index,
                         t.inputs.Descriptor(SC_INTF_CONST_BUFFER, buffer, kDwords, t.b), 0);
  auto* access = load->As<SCInstMemBuf>();
  access->idxen = true;
  access->offen = false;
  access->offset = 4 * static_cast<uint32_t>(first);
  access->stride = 16;
  SetResults(t, inst, load, first);
}

// A field of the descriptor.
void GetField(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  const SCSource descriptor = ResourceDescriptor(t, inst, kDwords);
  const SCSource dword = descriptor.Dword(how.infoDword);
  // s_bfe_u32 takes the first bit in the low bits of its operand and the width from bit 16 up:
  // offset 8 and width 4 give 0x40008. A field of 32 bits is the whole dword and needs only a
  // move.
  const SCInst* field = how.infoWidth == 32
                            ? t.b.sop(op::s_mov_b32, dword)
                            : t.b.sop(op::s_bfe_u32, dword, how.infoOffset | how.infoWidth << 16);
  t.ForEachChannel(inst, [=](int) { return field; });
  MarkUavAsked(t, how);
}

constexpr Handler kRows[] = {
    {IrLdBuffer, LoadElement},
    {IrLdBufferExt, LoadElement},
    {IrLdSrvBufferPD, LoadRaw},
    {IrLdSrvBufferPDExt, LoadRaw},
    {IrLdSrvStructBufferPD, LoadRaw},
    {IrLdSrvStructBufferPDExt, LoadRaw},
    {IrImmedConstLoad, LoadImmediateConstant},
    {IrGetBufferInfo, GetField},
    {IrGetBufferInfoExt, GetField},
};

}  // namespace

const Handlers kBufferHandlers = kRows;

}  // namespace ilc
