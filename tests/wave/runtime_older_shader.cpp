#include "runtime_older_shader.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <regex>

#include "runtime_shader.h"
#include "support/bytes.h"

namespace wave {
namespace {

constexpr uint32_t kGroupInfoBuffer = 19, kClauseRegisters = 4, kProgramsOwnConstants = 15;
constexpr uint32_t kProgramsInteger = 4;  // the source of a constant that the compiler has placed
constexpr uint32_t kRegisterBuffer = 0;   // of constants, from Marb on

}  // namespace

std::optional<sc::TargetChip> findOlderChip(std::string_view name) {
  for (const sc::TargetChip chip :
       {sc::SCCHIP_DRALL, sc::SCCHIP_TARSK, sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR}) {
    const std::string_view known = sc::FactsOf(chip).name;
    if (known.size() == name.size() && strncasecmp(known.data(), name.data(), name.size()) == 0) return chip;
  }
  return {};
}

OlderShader::OlderShader(const std::string& text, const OlderShaderClient& client)
    : compile_(text),
      constants_(3 * 32),
      named_(16),
      positionBias_(client.positionBias),
      machine_(client.chip) {
  state_.gprLimit = client.registers;
  state_.clauseTempLimit = kClauseRegisters;
  state_.stackEntryLimit = client.stackEntries;
  state_.minRegFetchClauseSize = 4;
  state_.wavefrontSize = vliw::kLanes;
  state_.shaderEngines = 1;
  state_.vsExportMode = client.vertexExportMode;
  state_.hsMode = client.hsMode;
  state_.psPrimIdMode = client.pixelIdMode;
  state_.psFogAddrEnable = state_.psFogMergeEnable = client.mergesFog;
  state_.ieeeOverride = client.ieeeOverride;
  state_.dsExportMode = client.domainExportMode;
  state_.gsStreamIoEnable = !client.streamOutputs.empty();
  state_.streamOutputCount = static_cast<uint32_t>(client.streamOutputs.size());
  std::copy(client.streamOutputs.begin(), client.streamOutputs.end(), state_.streamDcls);
  state_.rasterizerStreamEnable = client.drawnStream >= 0;
  state_.rasterizerStream = static_cast<uint32_t>(std::max(client.drawnStream, 0));
  state_.lsHsConstBuffId = kPatchSizeBuffer;
  state_.lsStride = {0, 0};
  state_.hsCPStride = {0, 1};
  state_.hsNumPatchConst = {0, 2};
  state_.hsOutputBase = {0, 3};
  state_.patchConstSize = {1, 0};
  state_.patchConstBase = {1, 1};
  state_.patchOutputSize = {1, 2};
  state_.offchipTFThreshold = {1, 3};
  state_.primIdInfoConstIndex = 2;
  state_.vertexIndexConstIndex = 3;
  state_.dsPrimIdExportSlotConstIndex = 4;
  state_.indexBufferFetchConstId = static_cast<uint32_t>(client.indexBuffer);
  state_.sampleInfoRtBuffer = kSampleInfoBuffer;
  state_.samplePaletteBuffer = kSamplePlaceBuffer;
  state_.jumpAddrConstBuffId = kFunctionBuffer;
  state_.sinTableTexture = kSineTexture;
  state_.sinTableSampler = kSineSampler;
  state_.sinTableSize = client.sineTableSize;
  // Only the last UAV has resources that count by two and by four words.
  constexpr uint32_t kCached = 180, kLastUav = 11;
  for (uint32_t i = 0; i <= kLastUav; ++i) state_.cachedResourceConsts[0][i] = kCached + i;
  for (uint32_t i : {1, 2}) state_.cachedResourceConsts[i][kLastUav] = kCached + kLastUav + i;
  for (const SCOption option : client.options)
    machine_.sharesReturnBuffer |= option == SCOption_MARB_GLOBAL_RETURN_BUFFER;
  constexpr int kFloats = 0, kIntegers = 1;
  _SC_HWSHADER& head = record_.head;
  head.internalConstants[kFloats] = named_.data();
  head.internalConstantCapacities[kFloats] = static_cast<uint32_t>(named_.size());
  head.internalConstants[kIntegers] = constants_.data();
  head.internalConstantCapacities[kIntegers] = static_cast<uint32_t>(constants_.size());
  strides_ = compile_.strides();
  compile_.constantBufferAliases = client.constantBufferAliases;
  compile_.unboundResources = client.unboundResources;
  const auto setStarts = [](const OlderShaderClient::Starts& starts, SCDovrCompileState* state) {
    constexpr uint32_t kConstantBuffers = 128;
    state->mergeTexResourceStart = starts.textures;
    state->mergeTexSamplerStart = starts.samplers;
    state->mergeConstBufStart = kConstantBuffers + starts.constantBuffers;
  };
  state_.mergeFlags = client.mergeFlags;
  state_.mergeRestrictBits = client.foreignReads;
  SCDovrCompileState second = state_;
  setStarts(client.firstStarts, &state_);
  setStarts(client.secondStarts, &second);
  if (!client.second.empty()) compile_.goOnWith(client.second, &second);
  compile_.run(sc::FactsOf(client.chip).instructionSet, &state_, client.options, &head);
  constants_.resize(head.internalConstantCounts[kIntegers]);
  named_.resize(head.internalConstantCounts[kFloats]);
  setLoopConstants();
  if (!named_.empty() || compile_.definesRegisters()) setConstants({});
  if (head.tablesSize != 0)
    machine_.bindConstants(kProgramsOwnConstants, const_cast<void*>(head.tables), head.tablesSize);
}

void OlderShader::setLoopConstants() {
  for (const SCInternalConstant& constant : constants_) {
    if (constant.sourceType == kProgramsInteger) continue;
    vliw::LoopConstant& loop = machine_.loops[constant.number];
    switch (constant.component) {
      case 0:
        loop.count = constant.value;
        break;
      case 1:
        loop.start = static_cast<int32_t>(constant.value);
        break;
      default:
        loop.step = static_cast<int32_t>(constant.value);
    }
  }
}

void OlderShader::setTurns(uint32_t number, uint32_t count, int32_t firstIndex, int32_t step) {
  uint32_t place = number;
  for (const SCInternalConstant& constant : constants_)
    if (constant.sourceType == kProgramsInteger && constant.sourceNumber == number) place = constant.number;
  machine_.loops[place] = {count, firstIndex, step};
}

void OlderShader::setConstants(const ConstantRegisters& values) {
  constexpr uint32_t kFirstBias = 11;
  registers_ = values;
  for (const SCInternalConstant& constant : named_) {
    registers_.resize(std::max<size_t>(registers_.size(), constant.number + 1));
    registers_[constant.number][constant.component] =
        kcl::loadAs<uint32_t>(&positionBias_.at(constant.sourceType - kFirstBias));
  }
  compile_.setDefined(&registers_);
  if (isMarbOrLater())
    return machine_.bindConstants(kRegisterBuffer, registers_.data(), 16 * registers_.size());
  for (uint32_t i = 0; i < registers_.size(); ++i) machine_.constants[i] = registers_[i];
}

void OlderShader::bind(SCUserDataClass kind, uint32_t number, void* data, size_t size, uint32_t stride) {
  if (stride == 0) stride = strideOf(kind, number);
  constexpr uint32_t kUavs = 12, kResources = 128;
  if (number >= (kind == IMM_UAV ? kUavs : kind == IMM_RESOURCE ? kResources : kGroupInfoBuffer))
    throw std::runtime_error("there is no buffer " + std::to_string(number));
  if (kind == IMM_UAV) {
    bindUav(number, data, size, stride);
  } else if (kind == IMM_RESOURCE) {
    machine_.fetchBuffers[number] = {static_cast<uint8_t*>(data), size, 4, stride};
  } else if (number == kRegisterBuffer && isMarbOrLater() && compile_.definesRegisters()) {
    ConstantRegisters registers((size + 15) / 16);
    std::memcpy(registers.data(), data, size);
    setConstants(registers);
  } else {
    machine_.bindConstants(number, data, size);
  }
  if (kind == IMM_CONST_BUFFER && number == kSampleInfoBuffer)
    for (uint32_t i = 0; i < kResources; ++i)
      machine_.sampleCounts[i] = static_cast<const uint32_t*>(data)[4 * i];
}

void OlderShader::bindUav(uint32_t number, void* data, size_t size, uint32_t element) {
  if (!isMarbOrLater() && !machine_.uavs.empty() && machine_.uavs.begin()->second.bytes != data)
    throw std::runtime_error("the chip has one memory for all UAVs");
  machine_.bindUav(number, data, size, element);
  for (uint32_t i = 0; i < std::size(state_.cachedResourceConsts); ++i)
    if (const uint32_t resource = state_.cachedResourceConsts[i][number])
      machine_.fetchBuffers[resource] = {static_cast<uint8_t*>(data), size, 4u << i, element};
}

uint32_t OlderShader::strideOf(SCUserDataClass kind, uint32_t number) const {
  const auto stride = strides_.find({kind, number});
  return stride == strides_.end() ? 4 : stride->second;
}

void OlderShader::bindImage(SCUserDataClass kind, uint32_t number, const ImageShape& shape, void* texels) {
  if (shape.type == ImageType::Buffer) {
    const auto element = static_cast<uint32_t>(shape.bytes() / shape.sizes[0]);
    if (kind == IMM_UAV)
      bindUav(number, texels, shape.bytes(), element);
    else
      machine_.fetchBuffers[number] = {static_cast<uint8_t*>(texels), shape.bytes(), element, element};
    return;
  }
  const ImageObject object = objectOf(shape, 0);
  if (kind == IMM_UAV)
    machine_.bindUavTexture(number, object, texels);
  else
    machine_.bindTexture(number, object, texels);
}

uint32_t OlderShader::resources() const {
  switch (record_.head.shaderStage) {
    case SC_STAGE_VERTEX:
    case SC_STAGE_HULL:
    case SC_STAGE_DOMAIN:
      return isMarbOrLater() ? records.vertex.SQ_PGM_RESOURCES : records.dovrVertex.SQ_PGM_RESOURCES;
    case SC_STAGE_GEOMETRY:
      return isMarbOrLater() ? records.geometry.SQ_PGM_RESOURCES : records.dovrGeometry.SQ_PGM_RESOURCES;
    case SC_STAGE_PIXEL:
      return isMarbOrLater() ? records.pixel.SQ_PGM_RESOURCES : records.dovrPixel.SQ_PGM_RESOURCES;
    default:
      return isMarbOrLater() ? records.compute.SQ_PGM_RESOURCES : records.dovrCompute.SQ_PGM_RESOURCES;
  }
}

// As the record tells it.
vliw::Program OlderShader::program() const {
  constexpr uint32_t kLastRegister = 127;
  vliw::Program program;
  const auto* words = static_cast<const uint32_t*>(record_.code);
  program.code.assign(words, words + record_.CodeLen / sizeof(uint32_t));
  program.registers = resources() & 0xFF;
  program.stackEntries = resources() >> 8 & 0xFF;
  program.clauseRegisters = record_.head.statistics.clauseRegisters;
  program.discarded = kLastRegister - kClauseRegisters;
  if (isMarbOrLater() && record_.head.shaderStage == SC_STAGE_COMPUTE)
    program.groupBytes = (records.compute.SQ_LDS_ALLOC & 0x3FFF) * static_cast<uint32_t>(sizeof(uint32_t));
  program.scratchRegisters = record_.MaxScratchRegsNeeded;
  program.readsOneId = !isMarbOrLater() && record_.head.shaderStage == SC_STAGE_COMPUTE &&
                       records.dovrCompute.hasSlowSetup == 0;
  if (!isMarbOrLater() && record_.head.shaderStage == SC_STAGE_COMPUTE) {
    const _SC_DOVR_HWSHADER_CS& compute = records.dovrCompute;
    const uint32_t waves = (compute.NumThreadPerGroup + vliw::kLanes - 1) / vliw::kLanes;
    program.groupsTogether = compute.NumWavefrontPerSIMD / std::max(waves, 1u);
  }
  return program;
}

// The records of the first chips only have the product, but the application knows.
std::array<uint32_t, 3> OlderShader::groupSize() const {
  if (isMarbOrLater())
    return {std::max(records.compute.NumThreadPerGroup_x, 1u),
            std::max(records.compute.NumThreadPerGroup_y, 1u),
            std::max(records.compute.NumThreadPerGroup_z, 1u)};
  std::array<uint32_t, 3> size = {1, 1, 1};
  const std::string text = compile_.expandedText();
  std::smatch found;
  if (std::regex_search(text, found,
                        std::regex(R"(dcl_num_thread_per_group\s+(\d+)(?:,\s*(\d+))?(?:,\s*(\d+))?)")))
    for (size_t dim = 0; dim < 3; ++dim)
      if (found[dim + 1].matched) size[dim] = static_cast<uint32_t>(std::stoul(found.str(dim + 1)));
  if (size[0] * size[1] * size[2] != records.dovrCompute.NumThreadPerGroup)
    throw std::runtime_error("the record has another group size");
  return size;
}

uint64_t OlderShader::run(const std::vector<uint32_t>& items) {
  machine_.instructions = 0;
  switch (record_.head.shaderStage) {
    case SC_STAGE_VERTEX:
      runVertices(items[0]);
      break;
    case SC_STAGE_PIXEL:
      runPixels(items);
      break;
    case SC_STAGE_GEOMETRY:
    case SC_STAGE_HULL:
    case SC_STAGE_DOMAIN:
      throw std::runtime_error("such a program runs only between those before and behind it");
    default:
      runCompute(items);
  }
  return machine_.instructions;
}

// Each lane that the chip has at a time has places of its own.
void OlderShader::bindReturnBuffers(const SCMarbUavs& uavs) {
  constexpr size_t kWaves = 256, kLargestTexel = 16;
  if (uavs.GlobalRtnBufSlot != 0) {
    std::vector<uint8_t>& buffer = returned_[0];
    buffer.resize(kWaves * vliw::kLanes * uavs.GlobalRtnBufSlot * sizeof(uint32_t));
    return machine_.bindSharedReturnBuffer(buffer.data(), buffer.size());
  }
  for (uint32_t uav = 0; uav < std::size(uavs.UavRtnBufInfoTbl); ++uav) {
    const uint32_t places = uavs.UavRtnBufInfoTbl[uav].stride;
    if (places == 0) continue;
    std::vector<uint8_t>& buffer = returned_[uav];
    buffer.resize(kWaves * vliw::kLanes * places * kLargestTexel);
    machine_.bindReturnBuffer(uav, buffer.data(), buffer.size());
  }
}

// The registers behind the program's own have in y how many waves of a group are still missing.
void OlderShader::prepareBarrier() {
  const _SC_DOVR_HWSHADER_CS& record = records.dovrCompute;
  const auto waves = static_cast<float>((record.NumThreadPerGroup + vliw::kLanes - 1) / vliw::kLanes);
  for (uint32_t place = record.NumSharedGprUser; place < record.NumSharedGprTotal; ++place) {
    if (machine_.sharedRegisters.count(place) != 0) continue;
    auto& channels = machine_.sharedRegisters[place] = {};
    channels[1].fill(kcl::loadAs<uint32_t>(&waves));
  }
}

void OlderShader::runCompute(const std::vector<uint32_t>& items) {
  vliw::Grid grid;
  grid.items = {1, 1, 1};
  grid.group = groupSize();
  std::copy_n(items.begin(), std::min(items.size(), grid.items.size()), grid.items.begin());
  uint32_t info[8] = {};
  for (size_t dim = 0; dim < 3; ++dim) {
    info[dim] = grid.items[dim] / grid.group[dim];
    info[dim + 4] = grid.group[dim];
  }
  machine_.bindConstants(kGroupInfoBuffer, info, sizeof info);

  if (isMarbOrLater())
    bindReturnBuffers(records.compute.uavs);
  else
    prepareBarrier();
  if (isMarbOrLater()) machine_.globalShare.resize(records.compute.NumGDSBytes);
  machine_.run(program(), grid);
}

// Its address stands in the record.
const uint32_t* OlderShader::copyShader() const {
  return kcl::loadAs<const uint32_t*>(&records.geometry.info.reserved[1]);
}

std::string OlderShader::disassembly() const {
  const bool hasCopyShader = record_.head.shaderStage == SC_STAGE_GEOMETRY;
  return compile_.disassembly(record_.head, record_.code, hasCopyShader ? copyShader() : nullptr);
}

}  // namespace wave
