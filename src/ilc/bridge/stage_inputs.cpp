/*
 * Finds out which inputs a graphics program reads, gives them registers in the hardware's order,
 * and turns loads into reads of those registers or of the triangle's parameters. The steps must
 * keep their order: LookAt sees the instructions and gathers bits and lists, Define assigns
 * registers from these, and Read or ReadAt look up what was assigned. A pixel's inputs go through
 * KindOf in the first step and in the last, so that both agree on the register. The numbers of the
 * other stages go through NumberOf in the same way.
 */
#include "ilc/bridge/stage_inputs.h"

#include <algorithm>

#include "ilc/bridge/vertex_fetch.h"
#include "sc/target/target_info.h"

namespace ilc {

using namespace sc;

namespace {

// What the hardware can deliver for a pixel, in the order of its registers.
enum PixelKind : int {
  // These values are bits in kinds_ and indexes into kRegisters and registers_, so their order
  // can't change alone. KindOf counts on it, too: from a Sample entry, 1 leads to Centre and 2 to
  // Centroid.
  PerspectiveSample,
  PerspectiveCentre,
  PerspectiveCentroid,
  PerspectivePull,  // what the others are made of: both divided by the depth, and 1 divided by it
  LinearSample,
  LinearCentre,
  LinearCentroid,
  LineStipple,
  PositionX,
  // Leaves 8 to 11 to the four channels of the position, which KindOf reaches as PositionX +
  // channel. kDepth is 10, its z.
  FrontFace = 12,
  Ancillary,
  Coverage
};
enum PositionLocation : uint32_t { AtCentre, AtCentroid, AtSample };
// How many registers a kind fills. DefinePixel adds these up to find where the next kind starts.
constexpr int kRegisters[] = {2, 2, 2, 3, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1};
// Bits 0 to 6, from PerspectiveSample to LinearCentroid.
constexpr uint32_t kWaysThroughTriangle = 0x7F;   // one of the first kinds has to be there
constexpr int kParameter = -1;                    // a corner's, as it is
constexpr int32_t kMostInputs = 32;               // that the client's record holds
constexpr uint32_t kPassesPrimitiveIds = 1 << 0;  // of the client's stage flags

// Tells which kind a channel comes from, or kParameter when a corner's value is wanted unchanged.
// The register's type is tested first; the channel's usage counts only for what is left.
int KindOf(const InterfacePayload& what, int channel) {
  if (what.type == RegBARY_COORD && what.number == 0) return PerspectivePull;
  // Without perspective and at the centroid, for example, this is 4 + 1 + 1 = 6, LinearCentroid.
  // atSample wins over centroid.
  if (what.type == RegBARY_COORD)
    return (what.noPerspective ? LinearSample : PerspectiveSample) + (what.atSample ? 0 : 1 + what.centroid);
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
      // Nothing lies between two primitives' numbers.
      if (what.constant || what.channel[channel].usage == UsagePrimitiveId) return kParameter;
      return (what.noPerspective ? LinearSample : PerspectiveSample) +
             (what.atSample ? 0 : 1 + what.centroid);
  }
}
// Also true of kParameter, which is -1, and of barycentric coordinates, which share the first
// kinds. Where only values of the corners are meant, the type has to be tested for RegBARY_COORD
// as well.
bool IsParameter(int kind) { return kind < LineStipple; }

// Whether the patches of a domain program lie outside the chip.
bool IsPlaceOfPatches(const IRInst* inst) {
  // NumberOf gives -1 for register 2, as 4 * 2 is beyond its eight numbers, so LookAt and Read
  // have to ask this first.
  return inst->cfg->shaderType == ShaderType::Domain && inst->op() == IrLoadTemp && inst->destType == RegPD &&
         inst->destNumber == 2;
}

}  // namespace

// Gathers the channels that the swizzles of all readers name. Readers with xxxx and xzzz give 1 |
// 5 = 5. A value that nobody reads gives 0.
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
      pixelInputs_(&il->compiler->passArena),
      parameters_(&il->compiler->passArena),
      places_(&il->compiler->passArena),
      vertexInputs_(&il->compiler->passArena),
      vertexRegisters_(&il->compiler->passArena) {}

// ---- what the program needs ----

bool StageInputs::LookAt(const IRInst* inst) {
  // A load that doesn't fit the program's stage still counts as an input, but nothing is noted for
  // it.
  if (inst->op() == IrLoadInterp) {
    if (info_->IsPixelShader()) LookAtPixelInput(inst);
  } else if (inst->op() == IrLoad) {
    if (info_->IsVertexShader()) LookAtVertexInput(inst);
  } else if (IsPlaceOfPatches(inst)) {
    // No bit is needed: DefineWaveInputs takes this register by the stage and the client's flags.
    return true;
  } else if (inst->op() == IrLoadTemp && NumberOf(inst, 0) >= 0) {
    info_->usesPrimitiveId |= inst->destType == RegPRIM;
    const uint32_t channels = ChannelsRead(inst);
    // When channel 0 has a number, the other channels have one too, so the shift is never by -1.
    // For register 1 of RegPD they are 4 to 7.
    for (int c = 0; c < 4; ++c)
      if (channels >> c & 1) numbersRead_ |= 1u << NumberOf(inst, c);
  } else {
    // These are outputs, hence false. But AddDepth holds them against the triangle's depth, which
    // must be asked for before Define runs.
    if (inst->destType == RegEZLE || inst->destType == RegEZGE) LookAtOwnDepth();
    return false;
  }
  return true;
}

// Which of the hardware's numbers a channel of a register is; -1: none.
int StageInputs::NumberOf(const IRInst* load, int channel) const {
  const bool isHull = info_->IsHullShader();
  switch (load->destType) {
    case RegPhysical:
    case RegPD:
      // A hull program finds both the patch and the control point in number 1. Read takes them
      // apart.
      if (isHull && load->destNumber == 0) return channel == 0 ? 0 : 1;
      // Four to a register: channel 2 of register 1 is number 6. From register 2 on there is none.
      return 4 * load->destNumber + channel < kNumbers ? 4 * load->destNumber + channel : -1;
    case RegPRIM:
      return isHull ? 0 : info_->IsDomainShader() ? 3 : 2;
    case RegGS_INSTANCE_ID:
      return 7;
    case RegDOMAIN:
      // There are two coordinates, so z and w give the second again.
      return std::min(channel, 1);
    case RegOCP_ID:
      return 1;
    default:
      return -1;
  }
}

// A promised depth is held against the triangle's. Where that is taken counts for the whole position.
void StageInputs::LookAtOwnDepth() {
  auto* info = static_cast<SCShaderInfoPS*>(info_);
  constexpr uint32_t kPosition = 15u << PositionX;
  // A load of the position that was seen earlier has chosen the place already, and its choice
  // stays.
  if (!(kinds_ & kPosition) && info->perSample[0]) info->posFloatLocation = AtSample;
  // This is the position's z. DefinePixel gives it a register even if no load reads it, and Depth
  // hands that out.
  kinds_ |= 1u << kDepth;
}

// Sorts the channels that are read into kinds of the hardware, noted in kinds_, and parameters,
// which get a place in pixelInputs_. An interpolated channel is both: it needs coordinates and a
// place.
void StageInputs::LookAtPixelInput(const IRInst* load) {
  const InterfacePayload& what = load->Data<InterfacePayload>();
  auto* info = static_cast<SCShaderInfoPS*>(info_);
  const uint32_t channels = ChannelsRead(load);
  uint32_t parameters = 0;
  // Stays one past the highest number of the loads seen, read or not, so that TakeHandedOnId finds
  // a free one.
  nextInput_ = std::max(nextInput_, what.number + 1);
  for (int c = 0; c < 4; ++c) {
    if (!(channels >> c & 1)) continue;
    const int kind = KindOf(what, c);
    // A load with operands brings its own coordinates to ReadAt and asks the hardware for none. A
    // corner's value needs none either, and -1 can't be shifted by.
    if (kind != kParameter && load->NumInputs() == 0) kinds_ |= 1u << kind;
    // Places on a point and a handed-on number stay out of `parameters`. DefinePixel puts the
    // first behind all inputs, and TakeHandedOnId makes an input for the second.
    if (what.channel[c].usage == UsagePrimitiveCoord)
      info->pointSprite = true;
    else if (what.channel[c].usage == UsagePrimitiveId && info->client().stageFlags & kPassesPrimitiveIds)
      idPlace_ = 0;  // it isn't known yet
    else if (IsParameter(kind) && what.type != RegBARY_COORD)
      parameters |= 1u << c;
    // The position is taken in one way for all its channels. The last load that reads it decides.
    if (kind >= PositionX && kind < FrontFace) {
      info->posFloatLocation = what.atSample ? AtSample : what.centroid ? AtCentroid : AtCentre;
      info->perSample[0] |= what.atSample;
    }
    // One channel that is wanted for each sample marks the whole program, and |= keeps what
    // earlier loads found.
    info->perSample[0] |=
        kind == PerspectiveSample || kind == LinearSample || what.channel[c].usage == UsageSampleIndex;
  }
  if (parameters == 0) return;
  // The first load to read a channel settles how it is declared. The pointers lead into the
  // payloads of instructions, which have to live until the last ParameterOf.
  PixelInput& input = pixelInputs_[PlaceOf(what)];
  for (int c = 0; c < 4; ++c)
    if (parameters >> c & 1 && !input.how[c]) input.how[c] = &what;
}

// Turns the mark that LookAtPixelInput left in idPlace_ into a real input. All loads must have
// been seen: with inputs 0 to 3, nextInput_ is 4 and collides with none of them.
void StageInputs::TakeHandedOnId() {
  if (idPlace_ < 0) return;
  auto* id = il_->compiler->passArena.New<InterfacePayload>();
  id->type = RegPIVO;
  id->number = nextInput_;
  id->constant = true;
  id->channel[0] = {static_cast<uint16_t>(nextInput_), UsagePrimitiveId};
  idPlace_ = PlaceOf(*id);
  pixelInputs_[idPlace_].how[0] = id;
}

// Two inputs of 16 bits may have one together. In memory each has its own.
bool StageInputs::HaveOnePlace(const InterfacePayload& a, const InterfacePayload& b) const {
  if (a.type != b.type) return false;
  // Partners differ in the lowest bit alone: 4 goes with 5, but 5 doesn't go with 6.
  return a.number == b.number || (a.paired && b.paired && a.number == (b.number ^ 1) && !info_->OffchipPC());
}

// Loads of the same input, maybe taken in other ways, share its place.
int32_t StageInputs::PlaceOf(const InterfacePayload& what) {
  uint32_t place = 0;
  while (place < pixelInputs_.size() && !HaveOnePlace(*pixelInputs_[place].what, what)) ++place;
  if (place == pixelInputs_.size()) pixelInputs_.push_back({&what, {}});
  if (place >= kMostInputs) il_->compiler->Fail(SCERR_BAD_PROGRAM, "there are too many inputs");
  return static_cast<int32_t>(place);
}

namespace {

void DeclarePixelInput(SCShaderInfoPS* info, uint32_t place, const InterfacePayload& what, uint32_t channels,
                       bool isFlat) {
  for (const Declared& declared : DeclarationsOf(what, channels)) {
    _SC_PD_SHADERDCL dcl = {};
    dcl.usage = declared.usage;
    dcl.d16 = what.half;
    dcl.pair = what.paired && !info->OffchipPC();
    // Both halves go by the even index, 5 becoming 4. Declare does the same for outputs, so the
    // two sides agree.
    dcl.usageIndex = dcl.pair ? declared.usageIndex & ~1u : declared.usageIndex;
    dcl.mask = declared.channels;
    dcl.defaultValue = DefaultOf(what);
    dcl.valid = true;
    dcl.flatShading = isFlat;
    dcl.linear = what.noPerspective;
    dcl.custom = what.custom;
    info->SetInterpUsage(place, dcl);
  }
}

}  // namespace

// Channels that are taken in other ways are declared apart. The rasterizer is told once for all four whether
// there is nothing between the corners.
void StageInputs::DeclarePixelInputs(SCShaderInfoPS* info) {
  // May add an input, so it has to come before the loop and before highestInputSlot is set.
  TakeHandedOnId();
  for (uint32_t place = 0; place < pixelInputs_.size(); ++place) {
    const PixelInput& input = pixelInputs_.Get(place);
    const bool isFlat = std::all_of(std::begin(input.how), std::end(input.how),
                                    [](const InterfacePayload* how) { return !how || how->constant; });
    // Groups the channels by noPerspective. With x and z in perspective and y not, x collects mask
    // 5 and y mask 2. z finds that x is the earliest of its group and declares nothing.
    for (int first = 0; first < 4; ++first) {
      if (!input.how[first]) continue;
      // A copy, since the channels of a group may come from different loads.
      InterfacePayload what = *input.how[first];
      uint32_t alike = 0;
      int earliest = first;
      // Runs downwards, so that `earliest` ends as the lowest channel of the group.
      for (int c = 3; c >= 0; --c) {
        if (!input.how[c] || input.how[c]->noPerspective != what.noPerspective) continue;
        what.channel[c] = input.how[c]->channel[c];
        alike |= 1u << c;
        earliest = c;
      }
      if (earliest == first) DeclarePixelInput(info, place, what, alike, isFlat);
    }
  }
  // -1 when there are no inputs. DefinePixel adds 1 to get their count.
  info->highestInputSlot = static_cast<int32_t>(pixelInputs_.size()) - 1;
}

void StageInputs::LookAtVertexInput(const IRInst* load) {
  // A load that nobody reads gets no registers. LoadInput and FetchInput skip it as well, so they
  // don't ask Read for it.
  if (ChannelsRead(load) == 0) return;
  const int32_t number = load->Data<VertexInputPayload>().input;
  if (number < 0 || number >= kMostInputs) il_->compiler->Fail(SCERR_BAD_PROGRAM, "there is no such input");
  vertexInputs_.push_back(load);
  // Taken after the push, so this is the index plus one. Read subtracts the one again.
  places_[load->id] = static_cast<int32_t>(vertexInputs_.size());
}

// ---- registers ----

SCInst* StageInputs::SystemInput(SCBuilder& start, SCRegType kind, int32_t number) {
  SCInst* input = start.run(op::sys_input);
  input->SetDstRegWithSize(0, kind, number, 4);
  graph_->AddToRootSet(input);
  return input;
}

// nextScalar is the first scalar register that is still free. It is moved on for each one the
// hardware fills, so the caller finds it behind the last.
void StageInputs::Define(SCBuilder& start, int32_t& nextScalar) {
  if (info_->IsPixelShader()) return DefinePixel(start, nextScalar);
  DefineVertex(start);
  DefineWaveInputs(start, nextScalar);
}

void StageInputs::DefinePixel(SCBuilder& start, int32_t& nextScalar) {
  auto* info = static_cast<SCShaderInfoPS*>(info_);
  // A program without interpolated inputs gets one pair all the same, in registers 0 and 1.
  if (!(kinds_ & kWaysThroughTriangle)) kinds_ |= 1u << PerspectiveCentre;
  info->inputAddr = kinds_;
  int32_t next = 0;
  DeclarePixelInputs(info);
  // What was asked for is packed without gaps, in the order of the kinds. With PerspectiveCentre,
  // the position's x and FrontFace, the coordinates are in 0 and 1, x in 2 and the face in 3, and
  // `next` ends at 4.
  for (int kind = 0; kind < kKinds; ++kind) {
    if (!(kinds_ >> kind & 1)) continue;
    for (int i = 0; i < kRegisters[kind]; ++i)
      registers_[kind][i] = start.merge(SCREG_VTEMP, {SystemInput(start, SCREG_V_FIX, next + i)});
    next += kRegisters[kind];
  }
  info->RaiseVgprCount(static_cast<uint32_t>(next));

  // Counts its scalar register even when there are no parameters and the function returns below.
  SCInst* primitive = SystemInput(start, SCREG_S_FIX, nextScalar++);
  // Behind the inputs of the triangle come the places on a point.
  const int32_t places = info->highestInputSlot + 1 + info->pointSprite;
  if (places == 0) return;
  SCInst* m0 = start.run(op::s_mov_b32, primitive);
  m0_ = start.add(m0, SCREG_MTEMP, 4);
  // Has to replace the centroid's registers before Read hands them out.
  PreferCentre(PerspectiveCentroid, PerspectiveCentre, primitive, start);
  PreferCentre(LinearCentroid, LinearCentre, primitive, start);
  for (int32_t i = 0; i < 4 * places; ++i) {
    SCInst* parameter = start.run(op::sys_input);
    parameter->SetDstRegWithSize(0, SCIMP_PARAM, i, 4);
    parameters_.push_back(parameter);
  }
  // v_interp_mov_f32 names the first corner 2, the second 0 and the third 1.
  constexpr uint32_t kCorners[] = {2, 0, 1};
  // With parameters in memory, StoreParameters exports just the place of its vertex, the same in
  // all channels. Each corner's is fetched once here, for LoadCorner.
  for (uint32_t i = 0; info_->OffchipPC() && i < 3; ++i)
    corners_[i] = start.vop(op::v_interp_mov_f32, parameters_[0], kCorners[i], m0_);
}

// When all pixels are covered whole, the hardware leaves out the coordinates of their centroids, if it has
// those of their centres. The highest bit tells.
void StageInputs::PreferCentre(int centroid, int centre, SCInst* primitive, SCBuilder& start) {
  if (!(kinds_ >> centroid & 1) || !(kinds_ >> centre & 1)) return;
  // As a signed number it is below 0 exactly when the highest bit is set. v_cndmask_b32 then takes
  // its last operand, the centre's coordinate.
  SCInst* isLeftOut = start.cmp(op::v_cmp_i32, SCCMP_LT, primitive, 0);
  for (int i = 0; i < 2; ++i)
    registers_[centroid][i] =
        start.vop(op::v_cndmask_b32, isLeftOut, registers_[centroid][i], registers_[centre][i]);
}

void StageInputs::DefineVertex(SCBuilder& start) {
  // VertexInGroup hands out number 1 without a load that LookAt could have seen, so its bit is set
  // here. StoreParameters depends on it.
  if (info_->VertexForLS() || (info_->IsVertexShader() && info_->OffchipPC())) numbersRead_ |= 2;
  for (int32_t i = 0; i < kNumbers; ++i)
    if (numbersRead_ >> i & 1 || i == 0)
      numbers_[i] = start.merge(SCREG_VTEMP, {SystemInput(start, SCREG_V_FIX, i)});
  int32_t next = 4;  // behind a vertex's numbers
  for (const IRInst* load : vertexInputs_) {
    // The number of an element is in x.
    const uint32_t channels = FetchesOwnInputs(*info_) ? 1 : ChannelsRead(load);
    // If only x and y are read, the bytes of z and w become 1, which makes 0x01010000.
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
    // Unread channels leave a gap, so channel c of entry i in vertexInputs_ is in register 4 + 4 *
    // i + c.
    next += 4;
  }
  info_->RaiseVgprCount(static_cast<uint32_t>(next));
}

// Each stage has its own, in this order.
void StageInputs::DefineWaveInputs(SCBuilder& start, int32_t& nextScalar) {
  constexpr int kFirstWay = 1 << 1;  // SCCLIENT_OFFCHIP_HS: patches may lie in both memories
  const bool isOffchip = info_->GetOffchipHs(), isDomain = info_->IsDomainShader();
  const bool mayBeEither = isOffchip && info_->client().stageFlags & kFirstWay;
  // Names the next scalar register. The calls below follow the order in which the hardware fills
  // them, so moving one shifts all that come after it.
  const auto take = [&](WaveInput input, uint32_t i = 0) {
    waveInputs_[static_cast<size_t>(input) + i] =
        start.merge(SCREG_STEMP, {SystemInput(start, SCREG_S_FIX, nextScalar++)});
  };
  // The register is there in either case. Where patches can't lie in both memories, it is counted
  // here but not named.
  const auto takeStreamInfo = [&] { mayBeEither ? take(WaveInput::StreamInfo) : void(++nextScalar); };
  if (info_->IsHullShader()) {
    if (isOffchip) take(WaveInput::OffchipOffset);
    take(WaveInput::FactorOffset);
  } else if (info_->IsGeomShader()) {
    take(WaveInput::OutputRing);
    take(WaveInput::GeometryWave);
  } else if (info_->VertexForES() || info_->DomainForES()) {
    if (isOffchip && isDomain) {
      take(WaveInput::OffchipOffset);
      takeStreamInfo();
    }
    take(WaveInput::InputRing);
  } else if (!info_->VertexForLS()) {
    // A domain program with patches off the chip that writes buffers 0 and 2 takes StreamInfo,
    // StreamIndex, two offsets and OffchipOffset: five registers.
    const bool writesBuffers = info_->GSStreamIOEnabled();
    if (writesBuffers)
      take(WaveInput::StreamInfo);
    else if (isOffchip && isDomain)
      takeStreamInfo();
    if (writesBuffers) {
      take(WaveInput::StreamIndex);
      // Only buffers that stream 0 writes have an offset. Slots 0 and 2 give 5, and the entries of
      // the other two stay null.
      uint32_t buffers = 0;
      for (uint32_t i = 0; i < info_->GetNumStreamDcls(); ++i)
        if (info_->GetStreamId(i) == 0) buffers |= 1u << (info_->GetStreamSlot(i) & 3);
      for (uint32_t i = 0; i < 4; ++i)
        if (buffers >> i & 1) take(WaveInput::StreamOffset, i);
      static_cast<SCShaderInfoVS*>(info_)->streamOutBuffers[0] = buffers;
    }
    if (isOffchip && isDomain) take(WaveInput::OffchipOffset);
  }
}

// ---- values ----

SCInst* StageInputs::ParameterOf(const IRInst* load, int channel) const {
  // LookAt must have seen this load, or the search below finds no input and ends behind the last.
  const InterfacePayload& what = load->Data<InterfacePayload>();
  if (what.channel[channel].usage == UsagePrimitiveId && idPlace_ >= 0)
    return parameters_[4 * static_cast<uint32_t>(idPlace_)];
  const bool isOnPoint = what.channel[channel].usage == UsagePrimitiveCoord;
  uint32_t place = 0;
  // For a place on a point, the search runs to the end on purpose: DefinePixel added that place
  // behind the inputs. After three inputs, its x is parameter 4 * 3 + 2 = 14.
  while (place < pixelInputs_.size() && (isOnPoint || !HaveOnePlace(*pixelInputs_[place].what, what)))
    ++place;
  if (isOnPoint) channel = 2 + (channel & 1);  // the last two have them
  return parameters_[4 * place + static_cast<uint32_t>(channel)];
}

SCSource StageInputs::LoadCorner(const IRInst* load, int channel, uint32_t corner, SCBuilder& b) const {
  constexpr uint32_t kSlotBytes = 16;
  SCInst* value = b.vop(op::buffer_load_dword, corners_[corner], parameterRing_, 0);
  auto* access = value->As<SCInstMemBuf>();
  // The layout is that of StoreParameters: index 3, channel 2 lies 16 * 3 + 4 * 2 = 56 bytes
  // behind the vertex's place. It goes by the usage index, not by the place in pixelInputs_.
  access->offset = kSlotBytes * load->Data<InterfacePayload>().channel[channel].usageIndex +
                   4 * static_cast<uint32_t>(channel);
  access->glc = access->slc = true;
  return load->Data<InterfacePayload>().half ? b.vop(op::v_cvt_f32_f16, value) : value;
}

SCSource StageInputs::ReadAt(const IRInst* load, int channel, const SCSource& x, const SCSource& y,
                             SCBuilder& b) const {
  if (info_->OffchipPC()) {
    const SCSource first = LoadCorner(load, channel, 0, b), second = LoadCorner(load, channel, 1, b),
                   third = LoadCorner(load, channel, 2, b);
    // Reckons first + x * (second - first) + y * (third - first). Corners 2, 4 and 10 with x = 0.5
    // and y = 0.25 give 2 + 1 + 2 = 5.
    const SCSource across = b.vop(op::v_mad_f32, b.vop(op::v_sub_f32, second, first), x, first);
    const SCSource value = b.vop(op::v_mad_f32, b.vop(op::v_sub_f32, third, first), y, across);
    // LoadCorner has widened the halves for the sum, so the result is narrowed again.
    return load->Data<InterfacePayload>().half ? SCSource(b.vop(op::v_cvt_f16_f32, value)) : value;
  }
  const SCInst* parameter = ParameterOf(load, channel);
  if (load->Data<InterfacePayload>().half) return ReadHalfAt(load, parameter, x, y, b);
  // The first step takes the first corner's value and adds the share of x; the second adds that of
  // y to its result.
  SCInst* first = b.vop(op::v_interp_p1_f32, parameter, x, m0_);
  return b.vop(op::v_interp_p2_f32, parameter, y, m0_, first);
}

SCSource StageInputs::ReadHalfAt(const IRInst* load, const SCInst* parameter, const SCSource& x,
                                 const SCSource& y, SCBuilder& b) const {
  if (!il_->compiler->target->HasHwOpcode(op::v_interp_p2_f16))
    il_->compiler->Fail(SCERR_UNSUPPORTED_INSTRUCTION, "the chip has no inputs of 16 bits");
  // Marks which half of the parameter is meant. Both steps need the same mark, since two inputs
  // may share the parameter.
  const auto in = [&](SCInst* inst) {
    inst->AsSCInstVectorAlu()->interpMode = load->Data<InterfacePayload>().highHalf;
    return inst;
  };
  constexpr uint32_t kFirst = 2;
  // v_interp_p1lv_f16 wants the first corner's value in a register, so v_interp_mov_f32 brings it
  // there. v_interp_p1ll_f16 gets it by itself.
  SCInst* first = info_->client().stageFlags & SCCLIENT_HALF_LDS
                      ? b.vop(op::v_interp_p1lv_f16, parameter, x,
                              b.vop(op::v_interp_mov_f32, parameter, kFirst, m0_), m0_)
                      : b.vop(op::v_interp_p1ll_f16, parameter, x, m0_);
  return in(b.vop(op::v_interp_p2_f16, parameter, y, in(first), m0_));
}

SCSource StageInputs::Interpolate(const IRInst* load, int channel, SCBuilder& b) const {
  const int kind = KindOf(load->Data<InterfacePayload>(), channel);
  constexpr uint32_t kCorners[] = {2, 0, 1};
  // The payload counts corners from 0 to 2. That indexes corners_ directly, but on the chip it has
  // to go through kCorners.
  if (kind == kParameter && info_->OffchipPC())
    return LoadCorner(load, channel, static_cast<uint32_t>(load->Data<InterfacePayload>().corner), b);
  if (kind == kParameter) {
    const uint32_t corner = kCorners[load->Data<InterfacePayload>().corner];
    SCInst* value = b.vop(op::v_interp_mov_f32, ParameterOf(load, channel), corner, m0_);
    // A pair's parameter holds both halves. The shift brings the upper one down; the lower one
    // keeps its neighbour in the bits above.
    return load->Data<InterfacePayload>().highHalf ? b.vop(op::v_lshr_b32, value, 16) : value;
  }
  return ReadAt(load, channel, registers_[kind][0], registers_[kind][1], b);
}

SCSource StageInputs::Read(const IRInst* load, int channel, SCBuilder& b) const {
  const auto refuse = [this] { il_->compiler->Fail(SCERR_BAD_PROGRAM, "there is no such input"); };
  if (IsPlaceOfPatches(load)) {
    // A program may name the register, too.
    if (!waveInputs_[static_cast<size_t>(WaveInput::StreamInfo)]) refuse();
    // The bit stays where it is, so the result is 0 or the mask itself, not 0 or 1.
    const uint32_t isOutside = info_->DomainForES() ? 1 : 1 << 23;
    return b.sop(op::s_and_b32, Of(WaveInput::StreamInfo), isOutside);
  }
  if (load->op() == IrLoadTemp) {
    const int number = NumberOf(load, channel);
    if (number < 0) refuse();
    if (!info_->IsHullShader() || number != 1) return numbers_[number];
    // Number 1 of a hull program holds the patch's number in the group, and that of the control point.
    const bool isPatch = load->destType == RegPD && channel == 1;
    // 0x0305, for example, is patch 5 and control point 3.
    return isPatch ? b.vop(op::v_bfe_u32, numbers_[1], 0, 8) : b.vop(op::v_bfe_u32, numbers_[1], 8, 5);
  }
  if (load->op() == IrLoad) {
    // The register is null for a channel that DefineVertex left out, so callers go by ChannelsRead
    // first.
    const int32_t place = places_[load->id] - 1;
    return vertexRegisters_[4 * place + channel];
  }
  const InterfacePayload& what = load->Data<InterfacePayload>();
  const int kind = KindOf(what, channel);
  // Has to come before IsParameter, which is true of these kinds as well. A pair has no third
  // value, so z and w give the second again; PerspectivePull has three.
  if (what.type == RegBARY_COORD) return registers_[kind][std::min(channel, kRegisters[kind] - 1)];
  if (IsParameter(kind)) return Interpolate(load, channel, b);
  const SCSource value = registers_[kind][0];
  // Three numbers share the Ancillary register: 2 bits from bit 0, 4 from bit 8 and 11 from bit
  // 16.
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
