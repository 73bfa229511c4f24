// What a graphics program hands to the next stage.
#include <algorithm>
#include <iterator>

#include "ilc/asm/assembler.h"
#include "ilc/asm/stages.h"
#include "ilc/chip/stages/usages.h"

namespace ilc {

using namespace words;

namespace {

// Depth has 61 among the pixel exports. The second vector of the position has the same number, but
// the export place keeps the two apart.
constexpr int32_t kFirstPosition = 60, kDepth = 61;

// Where an export goes. AssembleExport mixes the selects in others with those of the source,
// channel by channel.
struct Target {
  ExportPlace place;
  int32_t number;
  int32_t others[4];  // what channels have that the program doesn't write
};

// The first leaves channels out of the export altogether. The second fills them with (0, 0, 0, 1).
constexpr int32_t kNothing[4] = {kSelectMasked, kSelectMasked, kSelectMasked, kSelectMasked},
                  kOrigin[4] = {kSelectZero, kSelectZero, kSelectZero, kSelectOne};

void Fill(int32_t (&others)[4], const int32_t (&with)[4]) { std::copy(with, with + 4, others); }

// For parameters the payload decides about the missing channels. A negative value masks the
// channel, 0 gives zero and anything else one.
void SetParameter(const IRInst* inst, Target* target) {
  uint32_t written = 0;
  for (int c = 0; c < 4; ++c) written |= static_cast<uint32_t>(inst->mask[c] == kWritten) << c;
  const std::array<int, 4> values = UnwrittenChannelsOf(inst->Data<InterfacePayload>(), written);
  for (size_t c = 0; c < 4; ++c)
    target->others[c] = values[c] < 0 ? kSelectMasked : values[c] == 0 ? kSelectZero : kSelectOne;
}

// Starts as a position, numbered from 60, which the first three register types keep. They differ
// in the filling: RegEP gets one in w, while the other two get zeros throughout.
Target TargetOf(MachineAssembler& a, const IRInst* inst) {
  Target target = {ExportPosition, kFirstPosition + inst->destNumber, {}};
  switch (inst->destType) {
    case RegEP:
      Fill(target.others, kOrigin);
      return target;
    case RegES:
    case RegCLD:
      std::fill(target.others, target.others + 4, kSelectZero);
      return target;
    case RegSLOT:
      target = {ExportParameter, inst->destNumber, {}};
      SetParameter(inst, &target);
      return target;
    case RegEC:
    case RegEZ:
      target = {ExportPixel, inst->destType == RegEZ ? kDepth : inst->destNumber, {}};
      Fill(target.others, kNothing);
      return target;
    default:
      // No return follows, so this relies on Fail not coming back.
      a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip has no such output");
  }
}

}  // namespace

// Exports needn't wait for those right before them.
int MachineAssembler::AppendExport(ExportPlace place, int32_t number, int32_t gpr,
                                   const int32_t (&selects)[4]) {
  const Encoder& encode = flow.encode;
  // An export may skip the barrier if the word right before it is the latest export of some kind.
  // The test for an empty flow is needed because last would then be -1, the same negative mark
  // that lastExports has for a kind without exports.
  const int last = flow.size() - 1;
  const bool isBehindExport =
      last >= 0 && std::find(lastExports, std::end(lastExports), last) != std::end(lastExports);
  CFWord word;
  encode.Set(word, CFEInst, cfg->ops().HwOpcode(IrExportFloat));
  encode.Set(word, ExportBarrier, !isBehindExport);
  encode.Set(word, EType, place);
  encode.Set(word, ExportArrayBase, number);
  encode.Set(word, ERwGpr, gpr);
  for (int c = 0; c < 4; ++c) encode.Set(word, ESelX + c, selects[c]);
  // Several elements of the position go one by one.
  FlowProgram::Burst burst;
  if (place != ExportPosition && OptionIsOn(sc::SCFLAG_BURST_COLOURS)) burst.most = 16;
  // The index is kept by place, because FinishExports has to find the last export of each kind
  // again.
  return lastExports[place] = flow.AppendExport(word, burst);
}

// Ring exports take another path. For the others the written channels come from the source and the
// rest from the target. Pixel outputs have no slot in the client's buffers and are left out there.
void AssembleExport(MachineAssembler& a, const IRInst* inst) {
  if (inst->destType == RegMEM) return AssembleRingExport(a, inst);
  const Target target = TargetOf(a, inst);
  const RegisterOperand source = RegisterOperandOf(a, inst, 1);
  int32_t selects[4];
  for (int c = 0; c < 4; ++c) selects[c] = inst->mask[c] == kWritten ? source.selects[c] : target.others[c];
  a.AppendExport(target.place, target.number, source.gpr, selects);
  if (target.place != ExportPixel) a.WriteToBuffers(inst->Data<InterfacePayload>().slot, source.gpr);
}

namespace {

// Whether the channels are neighbours, as a word can write them.
bool IsRun(uint32_t channels) {
  // Shifts the run down to bit 0 and tests for a number of the form 2^n - 1. 0b0110 becomes 0b11
  // and passes, 0b0101 fails. The mask must not be zero, since __builtin_ctz is undefined for it.
  const uint32_t run = channels >> __builtin_ctz(channels);
  return (run & (run + 1)) == 0;
}

}  // namespace

// An output that the client wants in buffers, too. A word writes channels as the register has them, so that x
// would lie before the first one that is wanted. Where there is no room for it, they move up.
void MachineAssembler::WriteToBuffers(int32_t slot, int32_t gpr, int32_t stream) {
  const SCDovrCompileState& client = *chip.client;
  // A negative slot means that no declaration can match.
  if (client.gsStreamIoEnable == 0 || slot < 0) return;
  const uint32_t count = StreamOutputCount(client);
  // Declarations with an empty mask are skipped, which also keeps zero away from the bit counts
  // below.
  const auto isWanted = [&](const SCStreamDcl& write) {
    return write.semanticIndex == static_cast<uint32_t>(slot) &&
           write.stream == static_cast<uint32_t>(stream) && (write.writeMask & 15) != 0;
  };
  for (uint32_t i = 0; i < count; ++i) {
    const SCStreamDcl& write = client.streamDcls[i];
    if (!isWanted(write)) continue;
    uint32_t channels = write.writeMask & 15;
    // What follows in the register and in the buffer goes along.
    for (; i + 1 < count; ++i) {
      // Advancing i here also consumes the merged declaration, so the outer loop doesn't write it
      // again. The first one that doesn't fit ends the search, even if a later one would.
      const SCStreamDcl& next = client.streamDcls[i + 1];
      const uint32_t more = next.writeMask & 15;
      // The next piece must go to the same buffer, have higher channels, and start where this one
      // ends. Mask x at offset 4 and mask yz at offset 5 join to xyz at offset 4.
      if (!isWanted(next) || next.slot != write.slot || (more & channels) != 0 || more < channels ||
          next.offset != write.offset + static_cast<uint32_t>(__builtin_popcount(channels)) ||
          !IsRun(channels | more))
        break;
      channels |= more;
    }
    // The word addresses the place of x. For yz at offset 3, first is 1, so the base is 2 and y
    // lands at 3. At offset 0 the base would be -1, so the register is rotated until y stands in
    // x.
    const int32_t first = __builtin_ctz(channels), offset = static_cast<int32_t>(write.offset);
    const bool movesUp = offset < first;
    if (movesUp) RotateChannels(gpr, first);
    CFWord word;
    flow.encode.Set(word, CFEInst, flow.encode.StreamOut(stream, static_cast<int>(write.slot & 3)));
    flow.encode.Set(word, ExportBarrier, 1);
    flow.encode.Set(word, ExportArrayBase, movesUp ? offset : offset - first);
    // The size is stored less one and counts from the base, so without a rotation it includes the
    // channels before the first. For yz that is 2 unrotated and 1 rotated.
    flow.encode.Set(word, ExportArraySize, __builtin_popcount(channels) - 1 + (movesUp ? 0 : first));
    flow.encode.Set(word, ERwGpr, gpr);
    flow.encode.Set(word, ECompMask, static_cast<int32_t>(movesUp ? channels >> first : channels));
    flow.Append(word);
    // Completes the turn to four channels, which restores the register for later declarations and
    // exports that read it.
    if (movesUp) RotateChannels(gpr, 4 - first);
  }
}

// With 1, x gets the old y, y the old z, z the old w, and w the old x. The moves must act on the
// old values together. The callers pass 1 to 3, and a negative number would break the remainders.
void MachineAssembler::RotateChannels(int32_t gpr, int32_t by) {
  AppendMoves(gpr, {{gpr, by % 4}, {gpr, (1 + by) % 4}, {gpr, (2 + by) % 4}, {gpr, (3 + by) % 4}});
}

// An output of a vertex, for the program behind this one. A geometry program counts the vertices that it
// makes.
void AssembleRingExport(MachineAssembler& a, const IRInst* inst) {
  // Slots are elements of four dwords, while the word counts in dwords. Slot 3 thus has base 12.
  constexpr int32_t kWords = 4;
  a.NoteRingExport();
  const Encoder& encode = a.flow.encode;
  const int32_t slot = inst->Data<InterfacePayload>().slot;
  const bool isCounted = inst->op() == IrExportRing;
  const int32_t stream = isCounted ? inst->Data<InterfacePayload>().stream : 0;
  Konst first;
  // An ordinary ring export has no index and counts as known. Then the constant isn't looked up,
  // so it may be used only if isCounted holds as well.
  const bool isKnown = !isCounted || SrcIsDuplicatedConst(inst, 2, ScalarMask[0], &first);
  const int32_t place = isCounted && isKnown ? slot + static_cast<int32_t>(first.value) : slot;
  // With the index in a register, the size covers what lies behind the slot. For 3 elements, at
  // most 4 vertices and slot 1 it is 3 * 4 - 1 - 1 = 10.
  const int32_t size = isKnown ? 0 : ElementsOfVertex(a.cfg, stream) * a.cfg->geometry.maxVertices - slot - 1;
  CFWord word;
  encode.Set(word, CFEInst, encode.RingExport(stream));
  encode.Set(word, ExportBarrier, 1);
  encode.Set(word, EType, isKnown ? 0 : int32_t{ExportIndexed});
  encode.Set(word, ExportArrayBase, kWords * place);
  encode.Set(word, ExportArraySize, size);
  if (!isKnown) encode.Set(word, EIndexGpr, RegisterOperandOf(a, inst, 2).gpr);
  encode.Set(word, ERwGpr, RegisterOperandOf(a, inst, 1).gpr);
  encode.Set(word, EElemSize, kWords - 1);
  int32_t channels = 0;
  for (int c = 0; c < 4; ++c) channels |= (inst->mask[c] == kWritten) << c;
  // The word has a mask and no selects, so channels go to the ring in the order the register has
  // them.
  encode.Set(word, ECompMask, channels);
  FlowProgram::Burst burst;
  // Tells the flow when exports may share a word: the bases lie four dwords apart, and indexed
  // sizes shrink by one from slot to slot.
  burst.step = kWords;
  burst.beginsEven = true;
  burst.hasSize = isKnown;
  burst.sizeStep = isKnown ? 0 : -1;
  if (a.OptionIsOn(sc::SCFLAG_BURST_VERTICES)) burst.most = 2;
  a.flow.AppendExport(word, burst);
}

// The chip wants parameters of every vertex, or a write to the ring, and to know the last export of each
// kind.
void MachineAssembler::FinishExports() {
  // The write has an empty mask and so stores nothing, but it gives the chip the export it
  // expects.
  if (feedsRing_ && !writesRing_) {
    CFWord word;
    flow.encode.Set(word, CFEInst, flow.encode.RingExport(0));
    flow.encode.Set(word, ExportBarrier, 1);
    flow.Append(word);
    program.registers = std::max(program.registers, 1);  // it names the first
  }
  if (feedsRasterizer_ && lastExports[ExportParameter] < 0) AppendExport(ExportParameter, 0, 0, kNothing);
  // Swaps the instruction of each remembered export for the one that ends its kind. Exports
  // appended after this point would follow one already marked as last.
  for (const int place : lastExports)
    if (place >= 0) flow.encode.Set(flow[place], CFEInst, flow.encode.codes.cfExportDone);
  // With the option, an operation that does nothing is put behind the exports of a program that
  // feeds the rasterizer.
  if (!feedsRasterizer_ || !OptionIsOn(sc::SCFLAG_CLAUSE_BEHIND_EXPORTS)) return;
  AluWord nop;
  flow.encode.Set(nop, AluInst, flow.encode.codes.aluNop);
  AppendOperation(nop);
}

}  // namespace ilc
