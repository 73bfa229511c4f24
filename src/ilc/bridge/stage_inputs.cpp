#include "ilc/bridge/stage_inputs.h"

#include <algorithm>

namespace ilc {

using namespace sc;

namespace {

// What the hardware can deliver for a pixel, in the order of its registers.
enum PixelKind : int {
  PerspectiveSample,
  PerspectiveCentre,
  PerspectiveCentroid,
  LinearSample = 4,
  LinearCentre,
  LinearCentroid,
  LineStipple,
  PositionX,
  FrontFace = 12,
  Ancillary,
  Coverage
};
constexpr int kRegisters[] = {2, 2, 2, 3, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1};
constexpr uint32_t kWaysThroughTriangle = 0x7F;  // one of the first kinds has to be there
constexpr int kParameter = -1;                   // a corner's, as it is
constexpr int32_t kMostInputs = 32;              // that the client's record holds

int KindOf(const InterfacePayload& what, int channel) {
  if (what.type == RegCoverage_Mask) return Coverage;
  if (what.type == RegLINE_STIPPLE) return LineStipple;
  switch (what.channel[channel].usage) {
    case UsagePosition:
    case UsageWinCoord:
      return PositionX + channel;
    case UsageFace:
    case UsageIsFrontFace:
      return FrontFace;
    case UsageCoverage:
      return Coverage;
    case UsageSampleIndex:
    case UsagePrimitiveType:
    case UsageObjectIndex:
      return Ancillary;
    default:
      if (what.constant) return kParameter;
      return (what.noPerspective ? LinearSample : PerspectiveSample) + (what.atSample ? 0 : 1 + what.centroid);
  }
}
bool IsParameter(int kind) { return kind < LineStipple; }

}  // namespace

SCUsage UsageOf(const ComponentSemantic& semantic) {
  constexpr uint8_t kUsages[] = {0, 1, 2, 3, 4, 5, 6, 2, 2, 6, 6, 0, 17, 18, 7, 8, 9, 12, 20, 6, 6, 6, 6, 25};
  return static_cast<SCUsage>(semantic.usage < std::size(kUsages) ? kUsages[semantic.usage]
                                                                  : uint8_t{SCUSAGE_GENERIC});
}

uint32_t ChannelsRead(const IRInst* inst) {
  uint32_t channels = 0;
  for (const Operand* use = inst->readers().first(); use; use = use->NextReader())
    for (int position = 0; position < 4; ++position)
      if (SrcChannelHasData(use->swizzle[position])) channels |= 1u << use->swizzle[position];
  return channels;
}

StageInputs::StageInputs(CFG* il, SCCFG* graph, SCShaderInfo* info)
    : il_(il),
      graph_(graph),
      info_(info),
      parameters_(&il->compiler->passArena),
      places_(&il->compiler->passArena),
      vertexInputs_(&il->compiler->passArena),
      vertexRegisters_(&il->compiler->passArena) {}

// ---- what the program needs ----

bool StageInputs::LookAt(const IRInst* inst) {
  if (inst->op() == IrLoadInterp) {
    if (info_->IsPixelShader()) LookAtPixelInput(inst);
  } else if (inst->op() == IrLoad) {
    if (info_->IsVertexShader()) LookAtVertexInput(inst);
  } else if (inst->op() == IrLoadTemp && inst->destType == RegPhysical) {
    vertexIdChannels_ |= ChannelsRead(inst);
  } else {
    if (inst->destType == RegEZLE || inst->destType == RegEZGE) kinds_ |= 1u << kDepth;
    return false;
  }
  return true;
}

void StageInputs::LookAtPixelInput(const IRInst* load) {
  const InterfacePayload& what = load->Data<InterfacePayload>();
  auto* info = static_cast<SCShaderInfoPS*>(info_);
  uint32_t channels = ChannelsRead(load), parameters = 0;
  for (int c = 0; c < 4; ++c) {
    if (!(channels >> c & 1)) continue;
    if (what.channel[c].usage == UsagePrimitiveCoord)
      il_->compiler->Fail(SCERR_UNSUPPORTED_INSTRUCTION, "places on a point can't be read");
    const int kind = KindOf(what, c);
    if (kind != kParameter) kinds_ |= 1u << kind;
    if (IsParameter(kind)) parameters |= 1u << c;
    info->perSample[0] |= kind == PerspectiveSample || kind == LinearSample ||
                          what.channel[c].usage == UsageSampleIndex;
  }
  if (parameters == 0) return;
  const int32_t place = ++info->highestInputSlot;
  if (place >= kMostInputs) il_->compiler->Fail(SCERR_BAD_PROGRAM, "there are too many inputs");
  places_[static_cast<uint32_t>(load->id)] = place + 1;
  // Channels that mean the same are declared together.
  while (parameters != 0) {
    const int first = __builtin_ctz(parameters);
    const ComponentSemantic& semantic = what.channel[first];
    _SC_PD_SHADERDCL dcl = {};
    dcl.usage = UsageOf(semantic);
    dcl.usageIndex = semantic.usageIndex;
    for (int c = first; c < 4; ++c)
      if (parameters >> c & 1 && what.channel[c].usage == semantic.usage &&
          what.channel[c].usageIndex == semantic.usageIndex)
        dcl.mask |= 1u << c;
    parameters &= ~dcl.mask;
    dcl.valid = true;
    dcl.flatShading = what.constant;
    dcl.linear = what.noPerspective;
    info->SetInterpUsage(static_cast<uint32_t>(place), dcl);
  }
}

void StageInputs::LookAtVertexInput(const IRInst* load) {
  if (ChannelsRead(load) == 0) return;
  const int32_t number = load->Data<VertexInputPayload>().input;
  if (number < 0 || number >= kMostInputs)
    il_->compiler->Fail(SCERR_BAD_PROGRAM, "there is no such input");
  vertexInputs_.push_back(load);
  places_[static_cast<uint32_t>(load->id)] = static_cast<int32_t>(vertexInputs_.size());
}

// ---- registers ----

SCInst* StageInputs::SystemInput(SCBuilder& start, SCRegType kind, int32_t number) {
  SCInst* input = start.run(op::sys_input);
  input->SetDstRegWithSize(0, kind, number, 4);
  graph_->AddToRootSet(input);
  return input;
}

void StageInputs::Define(SCBuilder& start, int32_t& nextScalar) {
  info_->IsPixelShader() ? DefinePixel(start, nextScalar) : DefineVertex(start);
}

void StageInputs::DefinePixel(SCBuilder& start, int32_t& nextScalar) {
  auto* info = static_cast<SCShaderInfoPS*>(info_);
  if (!(kinds_ & kWaysThroughTriangle)) kinds_ |= 1u << PerspectiveCentre;
  info->inputAddr = kinds_;
  int32_t next = 0;
  for (int kind = 0; kind < kKinds; ++kind) {
    if (!(kinds_ >> kind & 1)) continue;
    for (int i = 0; i < std::min(kRegisters[kind], 2); ++i)
      registers_[kind][i] = start.merge(SCREG_VTEMP, {SystemInput(start, SCREG_V_FIX, next + i)});
    next += kRegisters[kind];
  }
  info->RaiseVgprCount(static_cast<uint32_t>(next));

  SCInst* primitive = SystemInput(start, SCREG_S_FIX, nextScalar++);
  if (info->highestInputSlot < 0) return;
  SCInst* m0 = start.run(op::s_mov_b32, primitive);
  m0_ = start.add(m0, SCREG_MTEMP, 4);
  PreferCentre(PerspectiveCentroid, PerspectiveCentre, primitive, start);
  PreferCentre(LinearCentroid, LinearCentre, primitive, start);
  for (int32_t i = 0; i < 4 * (info->highestInputSlot + 1); ++i) {
    SCInst* parameter = start.run(op::sys_input);
    parameter->SetDstRegWithSize(0, SCIMP_PARAM, i, 4);
    parameters_.push_back(parameter);
  }
}

// When all pixels are covered whole, the hardware leaves out the coordinates of their centroids, if it has
// those of their centres. The highest bit tells.
void StageInputs::PreferCentre(int centroid, int centre, SCInst* primitive, SCBuilder& start) {
  if (!(kinds_ >> centroid & 1) || !(kinds_ >> centre & 1)) return;
  SCInst* isLeftOut = start.cmp(op::v_cmp_i32, SCCMP_LT, primitive, 0);
  for (int i = 0; i < 2; ++i)
    registers_[centroid][i] =
        start.vop(op::v_cndmask_b32, isLeftOut, registers_[centroid][i], registers_[centre][i]);
}

void StageInputs::DefineVertex(SCBuilder& start) {
  constexpr int32_t kIds = 4;  // registers of numbers, in front of the inputs
  for (int32_t c = 0; c < kIds; ++c)
    if (vertexIdChannels_ >> c & 1 || c == 0)
      vertexIds_[c] = start.merge(SCREG_VTEMP, {SystemInput(start, SCREG_V_FIX, c)});
  int32_t next = kIds;
  for (const IRInst* load : vertexInputs_) {
    const uint32_t channels = ChannelsRead(load);
    uint32_t unused = 0;  // a byte for each channel
    for (int32_t c = 0; c < 4; ++c) {
      SCInst* value = nullptr;
      if (channels >> c & 1)
        value = start.merge(SCREG_VTEMP, {SystemInput(start, SCREG_V_FIX, next + c)});
      else
        unused |= 1u << 8 * c;
      vertexRegisters_.push_back(value);
    }
    info_->SetVertexInputSlot(static_cast<uint32_t>(load->Data<VertexInputPayload>().input),
                              static_cast<uint32_t>(next), unused);
    next += 4;
  }
  info_->RaiseVgprCount(static_cast<uint32_t>(next));
}

// ---- values ----

SCSource StageInputs::Interpolate(const IRInst* load, int channel, SCBuilder& b) const {
  const int32_t place = places_[static_cast<uint32_t>(load->id)] - 1;
  const SCInst* parameter = parameters_[static_cast<uint32_t>(4 * place + channel)];
  const int kind = KindOf(load->Data<InterfacePayload>(), channel);
  constexpr uint32_t kFirstCorner = 2;
  if (kind == kParameter) return b.vop(op::v_interp_mov_f32, parameter, kFirstCorner, m0_);
  SCInst* first = b.vop(op::v_interp_p1_f32, parameter, registers_[kind][0], m0_);
  return b.vop(op::v_interp_p2_f32, parameter, registers_[kind][1], m0_, first);
}

SCSource StageInputs::Read(const IRInst* load, int channel, SCBuilder& b) const {
  if (load->op() == IrLoadTemp) return vertexIds_[channel];
  if (load->op() == IrLoad) {
    const int32_t place = places_[static_cast<uint32_t>(load->id)] - 1;
    return vertexRegisters_[static_cast<uint32_t>(4 * place + channel)];
  }
  const InterfacePayload& what = load->Data<InterfacePayload>();
  const int kind = KindOf(what, channel);
  if (IsParameter(kind)) return Interpolate(load, channel, b);
  const SCSource value = registers_[kind][0];
  switch (what.channel[channel].usage) {
    case UsageSampleIndex:
      return b.vop(op::v_bfe_u32, value, 8, 4);
    case UsagePrimitiveType:
      return b.vop(op::v_bfe_u32, value, 0, 2);
    case UsageObjectIndex:
      return b.vop(op::v_bfe_u32, value, 16, 11);
    default:
      return value;
  }
}

}  // namespace ilc
