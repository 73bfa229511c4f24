#include "ilc/opt/memory/known_resources.h"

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
  int64_t numbers[2] = {how.resource, how.params.sampler};
  for (int i = first; i <= last; ++i) {
    const Value number = TraceValue(fetch->In(i));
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
    if (!level.IsConstant() || level.bits << 1 != 0) return;
    sample->SetOpCode(row.ofFirst);
    SwizzleOrMaskInfo& place = sample->In(1).swizzle;
    place[kLevel] = row.compares ? place[kCompared] : kAny;
    if (row.compares) place[kCompared] = kAny;
    return;
  }
}

}  // namespace

void NameKnownResources(CFG* cfg) {
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts) {
      if (!inst->Has<FetchPayload>()) continue;
      NameResource(inst);
      SampleFirstLevel(inst);
    }
}

}  // namespace ilc
