/*
 * Makes fetches simpler where tracing shows what their inputs are. Indexed resources and samplers
 * get fixed numbers, a constant level of zero goes into the opcode, and gradients that merely
 * repeat the coordinates' own differences are dropped in favour of an opcode that takes them
 * itself. The steps run in this order on each fetch, and each looks at the opcode that the one
 * before left. An opcode is changed only to one that the target supports.
 */
#include "ilc/opt/memory/known_resources.h"

#include <iterator>

#include "ilc/opt/memory/sample_levels.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

// The last inputs are the numbers to add: of the resource, and of the sampler where there is one.
void NameResource(IRInst* fetch) {
  constexpr int32_t kSamplers = 16;
  const Op plain = GetOpFromExtOp(fetch->op());
  FetchPayload& how = fetch->Data<FetchPayload>();
  const CFG* cfg = fetch->cfg;
  if (plain == IrNone || !cfg->ops().IsOpcodeSupported(plain) || how.wideResource || how.uavResource) return;
  const int first = cfg->ops().Info(plain).shape.operationInputs + 1, last = fetch->OperationInputs();
  // Sums are taken in 64 bits, so they can't wrap before the range checks. With resource 4 and a
  // constant 3 the fetch names resource 7; a constant of -1 would name 3.
  int64_t numbers[2] = {how.resource, how.params.sampler};
  for (int i = first; i <= last; ++i) {
    const Value number = TraceValue(fetch->In(i));
    // More than two added numbers, or one that isn't constant, leave the fetch as it was: nothing
    // is written until all checks have passed.
    if (!number.IsConstant() || i - first > 1) return;
    numbers[i - first] += static_cast<int32_t>(number.bits);
  }
  const auto resources = static_cast<int64_t>(cfg->resources.size());
  if (numbers[0] < 0 || numbers[0] >= resources ||
      !cfg->resources[static_cast<uint32_t>(numbers[0])].declared || numbers[1] < 0 ||
      numbers[1] >= kSamplers)
    return;
  how.resource = static_cast<int32_t>(numbers[0]);
  how.params.sampler = static_cast<int32_t>(numbers[1]);
  how.indexedAccess = false;
  fetch->SetOpCode(plain);
}

struct Level {
  Op withLevel;
  Op ofFirst;
  bool compares;  // with a value that stands before the level, and then in its place
};
constexpr Level kLevels[] = {
    {IrSampleL, IrSampleLZ, false},          {IrFetchTextureLOD, IrSampleLZ, false},
    {IrSample_L_CA, IrSample_LZ_CA, false},  {IrSample_L_EXT, IrSample_LZ_EXT, false},
    {IrSampleCL, IrSampleCLZ, true},         {IrSampleCL_CA, IrSampleCLZCA, true},
    {IrSampleCL_EXT, IrSampleCLZ_EXT, true},
};

void SampleFirstLevel(IRInst* sample) {
  constexpr int kCompared = 2, kLevel = 3;  // places among the coordinates
  for (const Level& row : kLevels) {
    if (sample->op() != row.withLevel || !sample->cfg->ops().IsOpcodeSupported(row.ofFirst)) continue;
    const Value level = TraceValue(sample->In(1), kLevel);
    // The shift drops the sign bit, so that -0.0 counts as zero like 0.0.
    if (!level.IsConstant() || level.bits << 1 != 0) return;
    sample->SetOpCode(row.ofFirst);
    SwizzleOrMaskInfo& place = sample->In(1).swizzle;
    // The compared value moves from the third place to the fourth, where the level stood; its old
    // place is then unused. Without a comparison only the level's place is freed.
    place[kLevel] = row.compares ? place[kCompared] : kAny;
    if (row.compares) place[kCompared] = kAny;
    return;
  }
}

// ---- gradients ----

struct Gradients {
  Op withGradients;
  Op withOwn;  // takes the coordinates' differences between neighbouring pixels itself
  int first;   // input
};
constexpr Gradients kGradients[] = {
    {IrSampleG, IrFetchTextureMap, 2},       {IrSampleCG, IrSampleC, 2},
    {IrSample_G_CA, IrFetchTextureMapCA, 2}, {IrSampleCG_CA, IrSampleC_CA, 2},
    {IrSampleCG_PD, IrSampleC_PD, 3},
};

// By the types' numbers in declarations.
int DimensionsOf(int32_t textureType) {
  // A type outside the table counts as having four dimensions, so that more channels must match,
  // not fewer.
  constexpr int kDimensions[] = {4, 1, 2, 3, 3, 2, 4, 4, 1, 2, 2, 2, 3, 2};
  return textureType >= 0 && textureType < static_cast<int32_t>(std::size(kDimensions))
             ? kDimensions[textureType]
             : 4;
}

// The operation must have one of the two payloads. HasDifferences therefore tests the opcode
// first.
bool IsFine(const IRInst* difference) {
  return difference->Has<FetchPayload>() ? difference->Data<FetchPayload>().fine
                                         : difference->Data<InterpolationPayload>().fine;
}

// Whether an input has the differences of the sample's own coordinates. In a block that some pixels don't
// come to, they must have been taken there.
bool HasDifferences(const IRInst* sample, int i, Op difference, int dimensions, bool isAlways) {
  const Operand &gradient = sample->In(i), &place = sample->In(1);
  if (gradient.negate || gradient.absolute) return false;
  // Channels that the sample doesn't read need no gradient. For the others, the gradient's channel
  // is traced to its difference, and what that was taken of must be the same value as the
  // coordinate, with the same sign and absolute modifiers. Both sides are traced, so copies in
  // between don't matter.
  for (int c = 0; c < dimensions; ++c) {
    if (place.swizzle[c] == kAny) continue;
    const Value value = TraceValue(gradient, c);
    if (value.kind != Value::Channel || value.leader->op() != difference || value.leader->clamp ||
        value.leader->shift != 0 || IsFine(value.leader) ||
        (!isAlways && value.leader->block != sample->block))
      return false;
    const Operand& source = value.leader->In(1);
    if (source.negate != place.negate || source.absolute != place.absolute ||
        TraceValue(source, value.channel) != TraceValue(place, c))
      return false;
  }
  return true;
}

void TakeOwnGradients(IRInst* sample, bool isAlways) {
  for (const Gradients& row : kGradients) {
    if (sample->op() != row.withGradients || !sample->cfg->ops().IsOpcodeSupported(row.withOwn)) continue;
    const int dimensions = DimensionsOf(sample->Data<FetchPayload>().textureType);
    // The gradient in x stands in input `first` and the one in y right behind it. Both must match,
    // as the new opcode replaces the two together.
    if (HasDifferences(sample, row.first, IrDsx, dimensions, isAlways) &&
        HasDifferences(sample, row.first + 1, IrDsy, dimensions, isAlways))
      sample->SetOpCode(row.withOwn);
    return;
  }
}

}  // namespace

void NameKnownResources(CFG* cfg) {
  int depth = 0;  // of ifs, loops and subroutines
  for (Block* block : cfg->blocks) {
    // A region is left before its footer's instructions are seen and entered after its header's.
    // So for an if at the top, the header and the footer have depth 0 and the branches 1.
    depth -= block->IsIfFooter() || block->Is(BlockKind::PostLoopFooter) || block->Is(BlockKind::SubrExit);
    for (IRInst* inst : block->insts) {
      if (!inst->Has<FetchPayload>()) continue;
      // This must come first, as the tables of the later steps are searched by the opcode that it
      // may change. SampleByLevel comes last and sees only the gradients that TakeOwnGradients
      // left.
      NameResource(inst);
      SampleFirstLevel(inst);
      if (cfg->shaderType == ShaderType::Pixel) TakeOwnGradients(inst, depth == 0);
      if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_LEVELS_FOR_GRADIENTS)) SampleByLevel(inst);
    }
    depth += block->IsIfHeader() || block->IsLoopHeader() || block->IsSubrEntry();
  }
}

}  // namespace ilc
