// Fetches from textures, and the words before them that set what doesn't fit into one.
#include <algorithm>

#include "ilc/asm/assembler.h"
#include "ilc/chip/usage.h"
#include "ilc/groups/clause.h"

namespace ilc {

using namespace words;

namespace {

// Counts on the array types standing together in the enumeration, from 1D arrays to multisampled
// 2D ones. For these z is a layer's number, which decides how coordinates are read and how many
// dimensions have offsets.
bool IsArray(const FetchPayload& how) {
  return how.textureType >= Texture1dArray && how.textureType <= Texture2dArrayMultisampled;
}

// The gathers form two runs in the enumeration of operations, so one that is added outside of them
// wouldn't be recognized, and would get its texels in the wrong order.
bool IsGather(Op op) {
  return (op >= IrFetch4 && op <= IrGather4_C_O) || (op >= IrGather4_B && op <= IrGather4_C_LZ_O);
}

// Whether the value that texels are compared with lies in z.
bool ComparesInZ(Op op) { return op == IrSampleCL || op == IrSampleCB; }

// The program gives the texture's level itself.
bool SamplesLevel(Op op) {
  // AppendTextureFetch gathers the answers for the whole program in samplesLevels: one such fetch
  // is enough to set it.
  switch (op) {
    case IrFetchTextureLOD:
    case IrSampleL:
    case IrSampleCL:
    case IrSample_L_CA:
    case IrSampleCL_CA:
    case IrSample_L_EXT:
    case IrSampleCL_EXT:
    case IrSampleCL_PD:
    case IrSampleCL_EXT_PD:
      return true;
    default:
      return false;
  }
}

// Their result is a single number, which ResultOrder spreads over all channels. It asks for
// gathers first, as those that compare still give four values.
bool IsCompared(Op op) {
  return op == IrSampleC || op == IrSampleCLZ || (op >= IrSampleCL && op <= IrSampleCB);
}

// Fills in what a fetch and the words that set its offsets or gradients have in common. The input
// is counted from 1, and 0 means that there is no source to read.
FetchWord NewTextureFetch(const MachineAssembler& a, const IRInst* inst, int32_t opcode, int sourceInput) {
  const Encoder& encode = a.flow.encode;
  const FetchPayload& how = inst->Data<FetchPayload>();
  // The chip's tables give a negative number for an operation that it doesn't have.
  if (opcode < 0)
    a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip has no such access to a texture");
  FetchWord word;
  encode.Set(word, Pad, kPadding);
  encode.Set(word, TTexInst, opcode);
  encode.Set(word, TResourceId, std::max(0, how.resource));
  encode.Set(word, TSamplerId, how.params.sampler);
  // The modes are one above the number of the index register. The sampler gets one only if the
  // operation reads a sampler at all.
  if (how.indexedAccess) {
    encode.Set(word, TResourceIndexMode, 1 + kResourceIndex);
    if (ReadsSampler(inst)) encode.Set(word, TSamplerIndexMode, 1 + kSamplerIndex);
  }
  // By default nothing is written, which is right for words that only set offsets or gradients.
  // The fetch itself gets its destination later, from SetDestination.
  for (int c = 0; c < 4; ++c) encode.Set(word, TDstSelX + c, kSelectMasked);
  if (sourceInput == 0) return word;
  const RegisterOperand source = RegisterOperandOf(a, inst, sourceInput);
  encode.Set(word, TSrcGpr, source.gpr);
  for (int c = 0; c < 4; ++c) {
    encode.Set(word, TSrcSelX + c, source.selects[c]);
    // A layer is counted, not measured from 0 to 1, so z of an array stays unnormalized even where
    // the other coordinates are normalized.
    const bool isLayer = c == 2 && IsArray(how);
    encode.Set(word, TCoordTypeX + c, !isLayer && how.coordinates != CoordMode::Unnormalized);
  }
  return word;
}

// In which order the chip gives a gather's texels.
SwizzleOrMaskInfo GatherOrder(const MachineAssembler& a) {
  // Entry c is the channel in which the chip leaves what the program expects in channel c. With
  // {1, 2, 0, 3} the program's x is found in the chip's y, its y in z and its z in x.
  const bool isShifted = a.OptionIsOn(sc::SCFLAG_SHIFTED_GATHER);
  if (a.chip.facts.generation == Generation::Quen) return isShifted ? SwizzleOrMaskInfo{{2, 0, 1, 3}} : kXYZW;
  return isShifted ? kXYZW : SwizzleOrMaskInfo{{1, 2, 0, 3}};
}

// Where some accesses gather single channels, the client may want samples to have one, too.
bool HasOneChannel(const MachineAssembler& a, const FetchPayload& how) {
  // As an unsigned number a negative resource becomes huge and fails the test against 256, which
  // comes before the array is read. Resource 37, for example, has bit 5 of word 1.
  const auto resource = static_cast<uint32_t>(how.resource);
  return a.OptionIsOn(sc::SCFLAG_RED_WHERE_GATHERED) && resource < 256 &&
         a.cfg->compiler->output->fetch4ResourceUsage[resource / 32] >> resource % 32 & 1;
}

// Joins two mappings: which channel of the texel the instruction wants in each place, and where
// the chip puts that channel.
SwizzleOrMaskInfo ResultOrder(const MachineAssembler& a, const IRInst* inst) {
  SwizzleOrMaskInfo order = inst->Data<FetchPayload>().swizzle;
  const Op op = FetchOpOf(inst);
  const SwizzleOrMaskInfo texel = IsGather(op)     ? GatherOrder(a)
                                  : IsCompared(op) ? SwizzleOrMaskInfo{{0, 0, 0, 0}}
                                  : inst->Is(Attr::TexSample) && HasOneChannel(a, inst->Data<FetchPayload>())
                                      ? SwizzleOrMaskInfo{{0, kZero, kZero, kOne}}
                                      : kXYZW;
  // Entries from 4 on aren't channels of the texel and stay as they are. If the program wants y of
  // a texture that has one channel, 1 becomes kZero here, and w becomes kOne.
  for (int c = 0; c < 4; ++c)
    if (order[c] < 4) order[c] = texel[order[c]];
  return order;
}

// The field counts in steps of eight sixteenths, half a texel, in five bits of two's complement.
// An offset of 16 becomes 2, and -8 becomes -1, which the mask turns into 31. A shifted gather
// gets half a texel in each dimension instead of the program's own offsets.
void SetTexelOffsets(const MachineAssembler& a, const IRInst* inst, FetchWord& word) {
  constexpr int32_t kSixteenthsPerStep = 8, kMask = 31;
  const FetchPayload& how = inst->Data<FetchPayload>();
  // Layers can't be offset, so arrays get two dimensions like flat textures.
  const int dimensions = how.textureType == Texture1d || how.textureType == Texture2d ||
                                 how.textureType == Texture2dMultisampled || IsArray(how)
                             ? 2
                             : 3;
  const bool isShifted = IsGather(FetchOpOf(inst)) && a.OptionIsOn(sc::SCFLAG_SHIFTED_GATHER);
  for (int d = 0; d < dimensions; ++d)
    a.flow.encode.Set(word, TOffsetX + d, isShifted ? 1 : how.params.offset[d] / kSixteenthsPerStep & kMask);
}

// Gradients that the clause's last samples have set hold for the next one, if it is of the same kind.
void SetGradients(const MachineAssembler& a, const IRInst* inst, std::vector<FetchWord>& clause) {
  // Inputs 2 and 3 hold the gradients, horizontal and vertical. Both words are built in full
  // before it is known whether they are needed, so that they can be compared with those in the
  // clause.
  FetchWord gradients[] = {NewTextureFetch(a, inst, a.cfg->ops().HwOpcode(IrSetGradientsH), 2),
                           NewTextureFetch(a, inst, a.cfg->ops().HwOpcode(IrSetGradientsV), 3)};
  for (FetchWord& word : gradients)
    a.flow.encode.Set(word, TFetchWholeQuad, a.OptionIsOn(sc::SCFLAG_WHOLE_QUAD_GRADIENTS));
  const auto isSame = [](const FetchWord& left, const FetchWord& right) {
    return std::equal(std::begin(left.word), std::end(left.word), std::begin(right.word));
  };
  // Goes back over the samples of the same kind at the clause's end to the words before them. In a
  // clause of H, V, sample, the place is 2, and words 0 and 1 are compared. Without such a sample
  // the place stays at the end, and the gradients are set anew.
  size_t place = clause.size();
  while (place > 0 && a.flow.encode.Get(clause[place - 1], TTexInst) == a.cfg->ops().HwOpcode(inst->op()))
    --place;
  if (place < clause.size() && place >= 2 && isSame(clause[place - 2], gradients[0]) &&
      isSame(clause[place - 1], gradients[1]))
    return;
  clause.insert(clause.end(), std::begin(gradients), std::end(gradients));
}

}  // namespace

// Words that set something go before the fetch that uses it. Gradients come before offsets,
// because the search in SetGradients starts at the clause's end and would stop at once at a word
// with offsets.
void AppendTextureFetch(MachineAssembler& a, const IRInst* inst, std::vector<FetchWord>& clause) {
  const Encoder& encode = a.flow.encode;
  const FetchPayload& how = inst->Data<FetchPayload>();
  const Op op = FetchOpOf(inst);
  if (how.halfResult)
    a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip's fetches give no halves");
  if (inst->Is(Attr::ExplicitGradients)) SetGradients(a, inst, clause);
  if (const int offsets = OffsetsInput(inst))
    clause.push_back(NewTextureFetch(a, inst, encode.codes.texSetOffsets, offsets));

  const bool hasSource = op != IrGetSampleInfo;
  FetchWord word = NewTextureFetch(a, inst, a.cfg->ops().HwOpcode(inst->op()), hasSource ? 1 : 0);
  a.program.samplesLevels |= SamplesLevel(op);
  // The fetch reads the UAV by way of a resource, so its number is replaced. The mask of used UAVs
  // keeps the original number, one bit for each.
  if (how.uavResource) {
    encode.Set(word, TResourceId, ResourceOfUav(a.cfg, how.resource));
    a.program.uavs |= 1u << how.resource;
  }
  const bool isFlat = how.textureType == Texture1d || how.textureType == Texture2d ||
                      how.textureType == Texture2dMultisampled;
  // A flat texture has no third coordinate, so z is replaced by zero, unless the value to compare
  // with lies there.
  if (isFlat && inst->Is(Attr::TexSample) && !ComparesInZ(op)) encode.Set(word, TSrcSelZ, kSelectZero);
  SetTexelOffsets(a, inst, word);
  // Channel 0 needs no entry in the word, so chips before Marb can still gather that one.
  const bool choosesChannel = IsGather(op) && how.params.gatherComponent != 0;
  if (choosesChannel && a.chip.facts.generation < Generation::Marb)
    a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION,
                          "the chip only gathers a texture's first channel");
  if (choosesChannel) encode.Set(word, TInstMod, how.params.gatherComponent);
  // The same field holds a gather's channel, the wish for fine derivatives and the mark of a fetch
  // of sample places. What is set last wins.
  if (how.fine && a.chip.facts.generation >= Generation::Marb) encode.Set(word, TInstMod, 1);
  if (op == IrFetchLoadFptr) {  // where the samples' values lie, not a texel
    encode.Set(word, TSrcSelW, kSelectZero);
    encode.Set(word, TInstMod, 1);
  }
  SetDestination(a, inst, ResultOrder(a, inst), word);
  clause.push_back(word);
}

}  // namespace ilc
