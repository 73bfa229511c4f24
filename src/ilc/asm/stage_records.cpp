// What the client gets of a vertex or pixel program besides its code. All of it stands in the program's entry
// and exit, as FitStages left them.
#include <algorithm>
#include <cstring>

#include "ilc/asm/assembler.h"
#include "ilc/asm/pixel_inputs.h"
#include "ilc/asm/records.h"
#include "ilc/asm/stages.h"
#include "ilc/chip/stages/usages.h"

namespace ilc {
namespace {

constexpr uint32_t kNoSelect = 8;

uint32_t BitsOf(SwizzleOrMaskInfo mask) {
  uint32_t bits = 0;
  for (int c = 0; c < 4; ++c) bits |= static_cast<uint32_t>(mask[c] == kWritten) << c;
  return bits;
}

void SetSelects(uint32_t channels, uint32_t (&selects)[4]) {
  for (uint32_t c = 0; c < 4; ++c) selects[c] = channels >> c & 1 ? c : kNoSelect;
}

// PA_CL_VS_OUT_CNTL; a bit for each channel of the vector of sundries, and for each distance.
uint32_t OutputControl(const CFG* cfg, uint32_t misc, uint32_t clip, uint32_t cull) {
  constexpr int kFirstOfMisc = 16;  // as MiscChannel has them
  uint32_t control = misc << kFirstOfMisc | cull << 8 | clip;
  control |= static_cast<uint32_t>(misc != 0) << 21;
  control |= static_cast<uint32_t>(((clip | cull) & 0x0F) != 0) << 22;
  control |= static_cast<uint32_t>(((clip | cull) & 0xF0) != 0) << 23;
  const bool takesSideBus =
      misc != 0 && cfg->chip->facts.generation != Generation::Dovr &&
      (!cfg->compiler->OptFlagIsOn(sc::SCFLAG_MISC_WITHOUT_DISTANCES) || (clip | cull) == 0);
  return control | static_cast<uint32_t>(takesSideBus) << 24;
}

// ---- vertices ----

class VertexDescriber {
 public:
  VertexDescriber(const CFG* cfg, SCDovrVertexInfo* info)
      : cfg_(cfg), client_(*cfg->chip->client), info_(*info) {}

  void Describe() {
    constexpr uint32_t kVectors = 2;  // outputs are matched whole, not by their components
    constexpr uint32_t kOff = 0, kWithIds = 1, kForGeometry = 3;
    info_.VsOutSemanticMode = client_.vsOutSemanticMode == kVectors ? kVectors : 1;
    info_.MemExportSize = 0;
    const uint32_t mode =
        cfg_->shaderType == ShaderType::Domain ? client_.dsExportMode : client_.vsExportMode;
    info_.GS_MODE = mode == 0 || cfg_->shaderType == ShaderType::Hull ? kOff
                    : mode == 2                                       ? kWithIds
                                                                      : kForGeometry;
    info_.UsesVertexId = info_.UsesPrimId = info_.isPointSprite = 0;
    ListInputs();
    ListOutputs();
  }

  uint32_t OutputControl() const { return ilc::OutputControl(cfg_, misc_, clip_, cull_); }

 private:
  // The client has left there what its vertices' elements mean, by their number.
  void ListInputs() {
    _SC_DovrVSSHADERDCL_IN elements[std::size(decltype(info_.inputs){})];
    std::copy(std::begin(info_.inputs), std::end(info_.inputs), elements);
    info_.inputCount = 0;
    for (const IRInst* inst : cfg_->entry->insts) {
      if (inst->op() == IrLoadTemp && inst->destType == RegPhysical) info_.UsesVertexId = 1;
      if (inst->op() == IrLoadTemp && inst->destType == RegPRIM) info_.UsesPrimId = 1;
      if (inst->op() != IrLoad) continue;
      const auto [number, vertex] = inst->Data<VertexInputPayload>();
      _SC_DovrVSSHADERDCL_IN& input = info_.inputs[info_.inputCount++];
      input = elements[number];
      input.gpr = static_cast<int8_t>(inst->destNumber);
      input.originalIndex = static_cast<int8_t>(number);
      input.vertex = static_cast<int8_t>(vertex);
    }
  }

  void ListOutputs() {
    info_.outputCount = info_.exportCount = 0;
    int distances = 0;
    for (const IRInst* inst : cfg_->exit->insts) {
      if (inst->op() != IrExportFloat) continue;
      const uint32_t written = BitsOf(inst->mask);
      const ComponentSemantic* channels = inst->Data<InterfacePayload>().channel;
      switch (inst->destType) {
        case RegES:
          misc_ = written;
          if (written >> MiscPointSize & 1) Declare(SCUSAGE_POINTSIZE, 0, 0, 1);
          break;
        case RegCLD:
          for (int c = 0; c < 4; ++c)
            if (written >> c & 1)
              (channels[c].usage == UsageClipDistance ? clip_ : cull_) |= 1u << (4 * distances + c);
          ++distances;
          break;
        case RegMEM: {
          constexpr uint32_t kElement = 16;
          const auto place = static_cast<uint32_t>(inst->destNumber);
          info_.MemExportSize = std::max(info_.MemExportSize, kElement * (place + 1));
          const uint8_t usage = channels[FindFirstWrittenChannel(inst->mask)].usage;
          Declare(UsageOf(usage), inst->destNumber, inst->destNumber, 15);
          break;
        }
        case RegSLOT:
          ++info_.exportCount;
          for (const Declared& declared : DeclarationsOf(inst->Data<InterfacePayload>(), written))
            Declare(declared.usage, static_cast<int>(declared.usageIndex), inst->destNumber,
                    declared.channels);
          break;
        default:
          break;
      }
    }
    if (!FeedsGeometry(cfg_)) info_.exportCount = std::max(info_.exportCount, 1u);  // an empty one
  }

  void Declare(int usage, int index, int32_t place, uint32_t channels) {
    constexpr uint32_t kLast = std::size(decltype(info_.outputs){}) - 1;
    if (info_.outputCount > kLast) cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are too many outputs");
    _SC_DovrVSSHADERDCL_OUT& output = info_.outputs[info_.outputCount++];
    output.usage = static_cast<uint8_t>(usage);
    output.usageIndex = static_cast<int8_t>(index);
    output.slot = static_cast<int8_t>(place);
    SetSelects(channels, output.selects);
    if (usage == SCUSAGE_FOG) std::fill(output.selects, output.selects + 4, 0);
  }

  const CFG* const cfg_;
  const SCDovrCompileState& client_;
  SCDovrVertexInfo& info_;
  uint32_t misc_ = 0, clip_ = 0, cull_ = 0;  // a bit for each
};

// What goes to buffers.
void DescribeStreamOut(const CFG* cfg, SCDovrStreamOut* out) {
  const SCDovrCompileState& client = *cfg->chip->client;
  out->enable = client.gsStreamIoEnable != 0;
  out->declarationCount = StreamOutputCount(client);
  for (uint32_t i = 0; i < out->declarationCount; ++i) {
    const SCStreamDcl& write = client.streamDcls[i];
    out->declarations[i] = {write.semanticIndex, write.offset, write.slot, write.writeMask, 0};
  }
  std::copy(std::begin(client.streamStride), std::end(client.streamStride), out->strides);
}
// VGT_STRMOUT_CONFIG. `written` has a bit for each stream; -1: none is drawn.
uint32_t StreamOutConfigOf(const CFG* cfg, uint32_t written, int32_t drawn) {
  constexpr uint32_t kNone = 4;
  if (cfg->chip->client->gsStreamIoEnable == 0) return 0;
  return written | (drawn < 0 ? kNone : static_cast<uint32_t>(drawn) & 7) << 4;
}

// ---- primitives ----

// VGT_GS_OUT_PRIM_TYPE: points, lines or triangles.
uint32_t PrimitiveTypeOf(const CFG* cfg, int32_t stream = 0) {
  const int32_t topology = cfg->geometry.topology[stream];
  return topology == 1 || topology == 2 ? static_cast<uint32_t>(topology) : 0;
}

// Gives PA_CL_VS_OUT_CNTL of the copy shader.
uint32_t DescribeCopyShader(const AssembledProgram& copy, const CFG* cfg, SCDovrGeometryInfo* info) {
  constexpr uint32_t kWord = 8, kWords = 4;
  const int32_t drawn = std::max(0, StreamsOf(cfg).Drawn());
  info->MemExportVertexSize = kWords * static_cast<uint32_t>(ElementsOfVertex(cfg, drawn));
  info->MaxOutputVertexCount = static_cast<uint32_t>(cfg->geometry.maxVertices);
  info->copyVsOutSemanticMode = 1;
  info->copyCodeLen = static_cast<uint32_t>(copy.code.words.size() * sizeof(uint32_t));
  info->copyPGM_END_CF = copy.code.flowEnd / kWord;
  info->copyPGM_END_ALU = copy.code.aluEnd / kWord;
  info->copyPGM_END_FETCH = copy.code.fetchEnd / kWord;
  info->copyOutputCount = info->copyExportCount = 0;
  uint32_t misc = 0, clip = 0, cull = 0;
  int distances = 0;
  for (const CopiedElement& element : CopiedElements(cfg, drawn)) {
    bool hasDistances = false;
    for (const StreamOutput& output : element.outputs) {
      const uint8_t usage = output.semantic.usage;
      if (usage == UsagePointSize) misc |= 1u << MiscPointSize;
      if (usage == UsageRenderTarget) misc |= 1u << MiscRenderTarget;
      if (usage == UsageViewport) misc |= 1u << MiscViewport;
      if (usage == UsageClipDistance) clip |= output.channels << 4 * distances;
      if (usage == UsageCullDistance) cull |= output.channels << 4 * distances;
      hasDistances |= usage == UsageClipDistance || usage == UsageCullDistance;
    }
    distances += hasDistances;
    if (!element.isParameter) continue;
    if (info->copyOutputCount == std::size(info->copyOutputs))
      cfg->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are too many outputs");
    _SC_DovrVSSHADERDCL_OUT& declared = info->copyOutputs[info->copyOutputCount++];
    const ComponentSemantic& semantic = element.outputs.back().semantic;
    declared = {};
    declared.usage = static_cast<uint8_t>(UsageOf(semantic));
    declared.usageIndex = static_cast<int8_t>(semantic.usageIndex);
    declared.slot = static_cast<int8_t>(info->copyExportCount++);
    SetSelects(element.channels, declared.selects);
  }
  info->copyExportCount = std::max(info->copyExportCount, 1u);  // an empty one
  for (const IRInst* inst : cfg->entry->insts) info->UsesPrimId |= inst->destType == RegPRIM;
  return OutputControl(cfg, misc, clip & 0xFF, cull & 0xFF);
}

// Each has a memory of its own.
void DescribeStreams(const CFG* cfg, _SC_MARB_HWSHADER_GS* record) {
  constexpr uint32_t kWords = 4;
  const GeometryInfo& geometry = cfg->geometry;
  std::fill(std::begin(record->streamVertexSizes), std::end(record->streamVertexSizes), 0);
  record->streamVertexSizes[0] = record->info.MemExportVertexSize;
  const bool isWritten = cfg->chip->client->gsStreamIoEnable != 0;
  int32_t last = 0;
  for (int32_t stream = 0; isWritten && geometry.declaresStreams && stream < Streams::kCount; ++stream) {
    if (!(geometry.streams >> stream & 1)) continue;
    record->streamVertexSizes[stream] = kWords * static_cast<uint32_t>(ElementsOfVertex(cfg, stream));
    last = stream;
  }
  record->VGT_GS_OUT_PRIM_TYPE = PrimitiveTypeOf(cfg, last);
  record->copyVGT_STRMOUT_CONFIG =
      StreamOutConfigOf(cfg, geometry.declaresStreams ? geometry.streams : 1, StreamsOf(cfg).Drawn());
}

void DescribePrimitives(const AssembledProgram& program, CFG* cfg, _SC_HWSHADER* record) {
  const AssembledProgram copy = AssembleCopyShader(cfg);
  const bool isMarb = cfg->chip->facts.generation >= Generation::Marb;
  auto* marb = reinterpret_cast<_SC_MARB_HWSHADER_GS*>(record);
  marb->info.UsesPrimId = 0;
  const uint32_t control = DescribeCopyShader(copy, cfg, &marb->info);
  void* address = nullptr;
  void* code = cfg->compiler->VessaCodeBuffer(marb->info.copyCodeLen, &address);
  std::copy(copy.code.words.begin(), copy.code.words.end(), static_cast<uint32_t*>(code));
  std::memcpy(&marb->info.reserved[1], &address,
              sizeof address);  // the copy shader's code has its place there
  if (!isMarb) {
    auto* dovr = reinterpret_cast<_SC_DOVR_HWSHADER_GS*>(record);
    record->recordSize = sizeof *dovr;
    dovr->SQ_PGM_RESOURCES = ResourcesOf(program, cfg);
    dovr->VGT_GS_OUT_PRIM_TYPE = PrimitiveTypeOf(cfg);
    dovr->MergeFlags = 0;
    dovr->MergeFetchFlags = cfg->chip->client->mergeRestrictBits;
    dovr->copySQ_PGM_RESOURCES = ResourcesOf(copy, cfg);
    dovr->copyPA_CL_VS_OUT_CNTL = control;
    DescribeStreamOut(cfg, &dovr->copyStreamOut);
    return;
  }
  record->recordSize = sizeof *marb;
  DescribeUavs(program, cfg, &marb->uavs);
  marb->SQ_PGM_RESOURCES = ResourcesOf(program, cfg);
  marb->SQ_PGM_RESOURCES_2 = marb->copySQ_PGM_RESOURCES_2 = FloatModesOf(cfg);
  marb->copySQ_PGM_RESOURCES = ResourcesOf(copy, cfg);
  marb->copyPA_CL_VS_OUT_CNTL = control;
  const auto instances = static_cast<uint32_t>(cfg->geometry.instances);
  marb->VGT_GS_INSTANCE_CNT = instances > 0 ? 1 | (instances & 0x7F) << 2 : 0;
  DescribeStreams(cfg, marb);
  marb->hasOneViewport = cfg->geometry.hasOneViewport;
}

// ---- pixels ----

// What the hardware does for a pixel before its program runs, and behind it.
struct PixelFacts {
  const InterfacePayload* position = nullptr;
  uint32_t positionGpr = 0;
  bool readsDepth = false;
  int32_t miscGpr = -1, sampleGpr = -1, stippleGpr = -1;
  int32_t objectGpr = -1;     // on Dovr and Selk, where it isn't beside the face
  int32_t generatedGpr = -1;  // what the hardware tells of points and lines
  int32_t fogPlace = -1;
  uint32_t inputs = 0;     // places of those that come from the stage before, up to the last one
  uint32_t centroids = 0;  // of these
  bool isLinear = false, isPerspective = false, isPerSample = false;
  uint32_t ways = 0;  // a bit for each TriangleWay
  bool isPulled = false;

  uint32_t colours = 0;   // a bit for each that is exported
  uint32_t targets = 0;   // and where they go
  uint32_t depth = 0;     // depth, stencil, mask of samples
  bool isFiller = false;  // the export is there, but says nothing
  uint32_t promise = 0;   // the depth doesn't come nearer, or go farther
  bool kills = false;
};

void LookAtInputs(const CFG* cfg, PixelFacts* facts) {
  constexpr int kDepth = 2;
  const bool interpolates = cfg->chip->facts.generation >= Generation::Marb;
  for (const IRInst* inst : cfg->entry->insts) {
    if (inst->op() != IrLoadInterp) continue;
    const InterfacePayload& what = inst->Data<InterfacePayload>();
    const PixelInput kind = KindOf(what);
    const auto place = static_cast<uint32_t>(inst->destNumber);
    // Later only parameters count.
    if (kind == PixelInput::Parameter ||
        (!interpolates &&
         (kind == PixelInput::Position || kind == PixelInput::Face || kind == PixelInput::SampleIndex)))
      facts->inputs = std::max(facts->inputs, place + 1);
    switch (kind) {
      case PixelInput::Position:
        facts->position = &what;
        facts->positionGpr = place;
        facts->readsDepth = inst->mask[kDepth] == kWritten;
        facts->isPerSample |= what.atSample;
        break;
      case PixelInput::Face:
      case PixelInput::Coverage:
        facts->miscGpr = inst->destNumber;
        break;
      case PixelInput::ObjectIndex:
        (interpolates ? facts->miscGpr : facts->objectGpr) = inst->destNumber;
        break;
      case PixelInput::PrimitiveType:
        (interpolates ? facts->miscGpr : facts->generatedGpr) = inst->destNumber;
        break;
      case PixelInput::SampleIndex:
        facts->sampleGpr = inst->destNumber;
        break;
      case PixelInput::LineStipple:
        facts->stippleGpr = inst->destNumber;
        break;
      case PixelInput::AnyPlace:
        facts->isPulled = true;
        break;
      case PixelInput::AnyLinearPlace:
        facts->ways |= 1u << LinearCentre;
        break;
      case PixelInput::PointCoord:
        facts->generatedGpr = inst->destNumber;
        [[fallthrough]];
      case PixelInput::Parameter:
        if (HasFog(what)) facts->fogPlace = inst->destNumber;
        facts->centroids += what.centroid;
        if (!what.constant) (what.noPerspective ? facts->isLinear : facts->isPerspective) = true;
        if (!what.constant) facts->ways |= 1u << WayOf(what);
        facts->isPerSample |= what.atSample;
    }
  }
}

void LookAtOutputs(const CFG* cfg, PixelFacts* facts) {
  for (const IRInst* inst : cfg->exit->insts) {
    if (inst->destType == RegEC) {
      facts->colours |= 1u << inst->destNumber;
      facts->targets |= 1u << inst->Data<InterfacePayload>().number;
    }
    if (inst->destType != RegEZ) continue;
    facts->depth = BitsOf(inst->mask);
    facts->isFiller = inst->Data<InterfacePayload>().isFiller;
    const RegType kind = inst->Data<InterfacePayload>().type;
    facts->promise = kind == RegEZLE ? 1 : kind == RegEZGE ? 2 : 0;
  }
  for (const Block* block : cfg->blocks)
    for (const IRInst* inst : block->insts) facts->kills |= inst->destType == RegKN;
}

// On Dovr and Selk all that lies in registers counts, later only what comes from the triangle's corners.
// Nobody has to supply what the chip makes of the primitive.
void ListInputs(const CFG* cfg, SCDovrPixelInfo* info) {
  info->inputCount = 0;
  for (const IRInst* inst : cfg->entry->insts) {
    if (inst->op() != IrLoadInterp) continue;
    const InterfacePayload& what = inst->Data<InterfacePayload>();
    const PixelInput kind = KindOf(what);
    const bool isGenerated = kind == PixelInput::PointCoord || kind == PixelInput::PrimitiveType ||
                             kind == PixelInput::ObjectIndex;
    if (isGenerated || (cfg->chip->facts.generation >= Generation::Marb && kind != PixelInput::Parameter))
      continue;
    uint32_t channels = 0;
    for (int c = 0; c < 4; ++c) channels |= static_cast<uint32_t>(inst->mask[c] != kMasked) << c;
    for (const Declared& declared : DeclarationsOf(what, channels)) {
      if (info->inputCount == std::size(info->inputs))
        cfg->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are too many inputs");
      _SC_DovrPSSHADERDCL_IN& input = info->inputs[info->inputCount++];
      input = {};
      input.usage = static_cast<uint8_t>(declared.usage);
      input.usageIndex = static_cast<int8_t>(declared.usageIndex);
      input.gpr = static_cast<int8_t>(inst->destNumber);
      input.defaultValue = DefaultOf(what) & 3;
      input.isFlat = what.constant || input.usage == SCUSAGE_COLOR || input.usage == SCUSAGE_BACKCOLOR;
      input.atCentroid = what.centroid;
      input.isLinear = what.noPerspective;
      input.atSample = what.atSample;
      SetSelects(declared.channels, input.selects);
    }
  }
}

uint32_t HighestBit(const uint32_t* words, uint32_t count) {
  while (count-- > 0)
    if (words[count] != 0) return 32 * count + 32 - static_cast<uint32_t>(__builtin_clz(words[count]));
  return 0;
}

void DescribePixels(const CFG* cfg, const PixelFacts& facts, const _SC_HWSHADER& head,
                    SCDovrPixelInfo* info) {
  ListInputs(cfg, info);
  info->NumTexStages =
      HighestBit(head.texResourceUsage, static_cast<uint32_t>(std::size(head.texResourceUsage)));
  info->texResources = head.texResourceUsage[0];
  info->TexCubeMaskBits = 0;
  for (uint32_t i = 0; i < 32; ++i)
    if (head.texResourceUsage[0] >> i & 1 && i < cfg->resources.size() && cfg->resources.Get(i).IsCube())
      info->TexCubeMaskBits |= 1u << i;
  info->SampleFreq = facts.isPerSample || facts.sampleGpr >= 0 || facts.objectGpr >= 0;
  info->MaxReductionBufferSize = KeptElements(cfg);
}

// SQ_PGM_EXPORTS_PS
uint32_t ExportsOf(const PixelFacts& facts) {
  return (2 * HighestBit(&facts.colours, 1) | static_cast<uint32_t>(facts.depth != 0)) & 0x1F;
}
// CB_SHADER_MASK
uint32_t TargetChannelsOf(uint32_t targets) {
  uint32_t channels = 0;
  for (uint32_t i = 0; i < 8; ++i)
    if (targets >> i & 1) channels |= 0xFu << 4 * i;
  return channels;
}

uint32_t Bit(bool value, int place) { return static_cast<uint32_t>(value) << place; }

uint32_t PositionControl(const PixelFacts& facts) {
  if (!facts.position) return 0;
  const InterfacePayload& how = *facts.position;
  return Bit(true, 8) | Bit(!how.atSample && how.centroid, 9) | (facts.positionGpr & 0x1F) << 10 |
         Bit(how.atSample, 30);
}

uint32_t FaceControl(const PixelFacts& facts) {
  return facts.miscGpr < 0 ? 0 : Bit(true, 8) | (static_cast<uint32_t>(facts.miscGpr) & 0x1F) << 12;
}

uint32_t DepthControl(const PixelFacts& facts) {
  const bool hasMask = facts.depth >> 2 & 1;
  return Bit(facts.depth & 1 && !facts.isFiller, 0) | Bit(facts.depth >> 1 & 1, 1) | Bit(facts.kills, 6) |
         Bit(hasMask, 8) | Bit(hasMask, 12);
}

void Describe(const AssembledProgram& program, const CFG* cfg, const PixelFacts& facts,
              _SC_DOVR_HWSHADER_PS* record) {
  constexpr int kFaceChannel = 3;
  record->common.head.recordSize = sizeof *record;
  DescribePixels(cfg, facts, record->common.head, &record->info);
  record->SQ_PGM_RESOURCES = ResourcesOf(program, cfg);
  record->SQ_PGM_EXPORTS_PS = ExportsOf(facts);
  const uint32_t places = facts.centroids == 0 ? 1 : facts.centroids < record->info.inputCount ? 2 : 0;
  record->SPI_PS_IN_CONTROL_0 = (facts.inputs & 0x3F) | places << 26 | Bit(facts.isPerspective, 28) |
                                Bit(facts.isLinear, 29) | Bit(facts.isPerSample, 31) | PositionControl(facts);
  record->SPI_PS_IN_CONTROL_1 = FaceControl(facts);
  if (facts.miscGpr >= 0) record->SPI_PS_IN_CONTROL_1 |= kFaceChannel << 9;
  if (facts.sampleGpr >= 0)
    record->SPI_PS_IN_CONTROL_1 |= 1 | (static_cast<uint32_t>(facts.sampleGpr) & 0x7F) << 1;
  if (facts.objectGpr >= 0)
    record->SPI_PS_IN_CONTROL_1 |= Bit(true, 24) | (static_cast<uint32_t>(facts.objectGpr) & 0x1F) << 25;
  if (facts.generatedGpr >= 0)
    record->SPI_PS_IN_CONTROL_0 |= 1u << (15 + (cfg->chip->client->psParamGenInterpMode & 3)) |
                                   (static_cast<uint32_t>(facts.generatedGpr) & 0x7F) << 19;
  // The chip wants a place for the fog, though the program doesn't read it.
  if (cfg->chip->client->psFogAddrEnable)
    record->SPI_PS_IN_CONTROL_1 |=
        (facts.fogPlace < 0 ? record->SQ_PGM_RESOURCES++ & 0x7F : static_cast<uint32_t>(facts.fogPlace))
        << 17;
  record->SPI_INPUT_Z = facts.readsDepth;
  // On Dovr targets before the last one count as written.
  const bool hasGaps = cfg->chip->facts.generation != Generation::Dovr;
  const uint32_t targets = hasGaps ? facts.targets : (1u << HighestBit(&facts.colours, 1)) - 1;
  record->CB_SHADER_MASK = TargetChannelsOf(targets);
  record->CB_SHADER_CONTROL = targets;
  record->DB_SHADER_CONTROL = DepthControl(facts) | 1 << 4;
}

void Describe(const AssembledProgram& program, const CFG* cfg, const PixelFacts& facts,
              _SC_MARB_HWSHADER_PS* record) {
  record->common.head.recordSize = sizeof *record;
  DescribePixels(cfg, facts, record->common.head, &record->info);
  DescribeUavs(program, cfg, &record->uavs);
  record->SQ_PGM_RESOURCES = ResourcesOf(program, cfg);
  record->SQ_PGM_RESOURCES_2 = FloatModesOf(cfg);
  record->SQ_PGM_EXPORTS_PS = ExportsOf(facts);
  constexpr uint32_t kLdsUnit = 16;  // of bytes
  record->SQ_LDS_ALLOC_PS = (static_cast<uint32_t>(cfg->compute.ldsBytes) + kLdsUnit - 1) / kLdsUnit;

  constexpr int kPlaces[kTriangleWays] = {8, 0, 4, 24, 16, 20};
  const uint32_t ways =
      facts.ways || facts.isPulled ? facts.ways : 1u << PerspectiveCentre;  // it wants one at least
  record->SPI_BARYC_CNTL = 0;
  for (int way = 0; way < kTriangleWays; ++way) record->SPI_BARYC_CNTL |= (ways >> way & 1) << kPlaces[way];
  record->SPI_BARYC_CNTL |= Bit(facts.isPulled, 12);
  record->SPI_PS_IN_CONTROL_0 = (facts.inputs & 0x3F) | Bit(facts.generatedGpr >= 0, 15) |
                                Bit(facts.isPerspective || !facts.ways, 28) |
                                Bit(facts.isLinear || facts.stippleGpr >= 0, 29) | PositionControl(facts);
  record->SPI_PS_IN_CONTROL_1 = FaceControl(facts);
  record->SPI_PS_IN_CONTROL_2 =
      facts.stippleGpr < 0 ? 0 : Bit(true, 8) | (static_cast<uint32_t>(facts.stippleGpr) & 0xFF);
  if (cfg->chip->client->psFogAddrEnable)
    record->SPI_PS_IN_CONTROL_1 |=
        (facts.fogPlace < 0 ? record->SPI_PS_IN_CONTROL_0++ & 0x3F : static_cast<uint32_t>(facts.fogPlace))
        << 17;
  if (facts.sampleGpr >= 0)
    record->SPI_PS_IN_CONTROL_1 |= Bit(true, 24) | (static_cast<uint32_t>(facts.sampleGpr) & 0x1F) << 25;
  record->SPI_INPUT_Z = facts.readsDepth;

  // What the program writes to memory has to be written for hidden pixels, too, unless it wants them tested
  // first.
  const bool hasDepth = facts.depth & 1, hasMask = facts.depth >> 2 & 1, writesMemory = program.uavs != 0,
             isLate = writesMemory && !cfg->earlyDepth;
  const uint32_t source = !hasMask ? 2 : hasDepth ? 0 : 1;
  record->DB_SHADER_CONTROL = DepthControl(facts) | Bit(!isLate, 4) | 1 << 9 | Bit(isLate, 10) |
                              Bit(writesMemory && cfg->earlyDepth, 11) | source << 13 |
                              Bit(cfg->earlyDepth, 15) | facts.promise << 16;
  record->CB_SHADER_MASK = TargetChannelsOf(facts.targets);
}

template <class Record>
void DescribeVertices(const AssembledProgram& program, const CFG* cfg, Record* record) {
  record->common.head.recordSize = sizeof *record;
  VertexDescriber describer(cfg, &record->info);
  describer.Describe();
  record->SQ_PGM_RESOURCES = ResourcesOf(program, cfg);
  record->PA_CL_VS_OUT_CNTL = describer.OutputControl();
}

// What the client has put into a vertex program of what a geometry program would do.
void DescribeMerge(const CFG* cfg, _SC_DOVR_HWSHADER_VS* record) {
  record->MergeFlags = 0;
  if (cfg->chip->client->vsExportMode != 0) return;
  const uint32_t flags = record->MergeFlags = cfg->chip->client->mergeFlags;
  if (flags >> 1 & 1) record->info.GS_MODE = 1;
  if (flags >> 2 & 1) record->info.GS_MODE = 2;
  record->info.isPointSprite = flags >> 3 & 1;
}

// Where a domain program leaves the primitive's number for a geometry program.
int32_t FindIdForGeometry(const CFG* cfg) {
  for (const IRInst* inst : cfg->exit->insts)
    if (inst->destType == RegMEM && inst->Data<InterfacePayload>().channel[0].usage == UsagePrimitiveId)
      return inst->destNumber;
  return 0;
}

void DescribePatches(const CFG* cfg, _SC_MARB_HWSHADER_VS* record) {
  constexpr int32_t kElement = 16, kFactorBytes[] = {8, 16, 24};
  const TessellationInfo& patches = cfg->tessellation;
  if (cfg->shaderType == ShaderType::Vertex) record->u32LsStride = kElement * patches.pointSlots;
  if (cfg->shaderType == ShaderType::Domain) record->u32PrimIdExportSlot = FindIdForGeometry(cfg);
  if (cfg->shaderType != ShaderType::Hull) return;
  constexpr int32_t kFewThreads = 3;
  record->u32HsNumInputCP = patches.inputPoints;
  record->u32HsNumOutputCP = patches.outputPoints;
  record->u32HsNumPatchConst = patches.constantSlots;
  record->u32HsCPStride = kElement * patches.pointSlots;
  record->u32HsNumThread = patches.threads;
  record->u32HsTessFactorStride = kFactorBytes[patches.domain];
  record->HsTessFactorBufferTFMajor = patches.threads <= kFewThreads;
  record->u32TsDomain = patches.domain;
  record->u32TsPartition = patches.partitioning;
  record->u32TsOutputPrimitive = patches.outputTopology;
  record->f32TsMaxTessFactor = patches.maxFactor;
}

}  // namespace

void DescribeStage(const AssembledProgram& program, CFG* cfg, _SC_HWSHADER* record) {
  if (cfg->shaderType == ShaderType::Geometry) return DescribePrimitives(program, cfg, record);
  const bool isMarb = cfg->chip->facts.generation >= Generation::Marb;
  if (cfg->shaderType != ShaderType::Pixel) {
    if (!isMarb) {
      auto* dovr = reinterpret_cast<_SC_DOVR_HWSHADER_VS*>(record);
      DescribeVertices(program, cfg, dovr);
      DescribeMerge(cfg, dovr);
      return DescribeStreamOut(cfg, &dovr->streamOut);
    }
    auto* marb = reinterpret_cast<_SC_MARB_HWSHADER_VS*>(record);
    DescribeVertices(program, cfg, marb);
    DescribeUavs(program, cfg, &marb->uavs);
    marb->SQ_PGM_RESOURCES_2 = FloatModesOf(cfg);
    const SCDovrCompileState& client = *cfg->chip->client;
    marb->VGT_STRMOUT_CONFIG = StreamOutConfigOf(
        cfg, 1, client.rasterizerStreamEnable ? static_cast<int32_t>(client.rasterizerStream) : -1);
    return DescribePatches(cfg, marb);
  }
  PixelFacts facts;
  LookAtInputs(cfg, &facts);
  LookAtOutputs(cfg, &facts);
  if (isMarb)
    Describe(program, cfg, facts, reinterpret_cast<_SC_MARB_HWSHADER_PS*>(record));
  else
    Describe(program, cfg, facts, reinterpret_cast<_SC_DOVR_HWSHADER_PS*>(record));
}

}  // namespace ilc
