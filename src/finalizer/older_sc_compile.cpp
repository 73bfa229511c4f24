// What the IL compiler is given for the older chips, and what it gives back.
#include "finalizer/older_sc_compile.h"

#include <algorithm>
#include <cstring>

#include "finalizer/older_output.h"
#include "frame/devices.h"
#include "support/bytes.h"

namespace kivcl {
namespace {

// ---- chips ----

struct ChipOption {
  SCOption option;
  uint32_t family;
  uint32_t firstChip = 0;
  uint32_t lastChip = UINT32_MAX;
};
constexpr ChipOption kChipOptions[] = {
    {SCOption_MARB_EXPORT_RAT_MARK_WORKAROUND_BUG164460, 90, 1, 1},
    {SCOption_MARB_EXPORT_RAT_MARK_WORKAROUND_BUG164460, 90, 20, 20},
    {SCOption_MARXX_CF_ALU_STACK_ENTRY_WORKAROUND, 90, 40},
    {SCOption_MARXX_CF_ALU_STACK_ENTRY_WORKAROUND, 91},
    {SCOption_MARXX_CF_ALU_STACK_ENTRY_WORKAROUND, 95},
    {SCOption_MARXX_CF_ALU_STACK_ENTRY_WORKAROUND, 100, 20},
    {SCOption_QUEN_BRANCH_IN_NESTED_LOOPS_WORKAROUND_BUG281276, 100, 0, 19},
    {SCOption_QUEN_CBPATH_RATNORAT_WORKAROUND, 100, 0, 19},
    {SCOption_QUEN_BRANCH_IN_NESTED_LOOPS_WORKAROUND_BUG281276, 105},
    {SCOption_QUEN_CBPATH_RATNORAT_WORKAROUND, 105},
    {SCOption_VELMONT_DBPATH_WAW_WORKAROUND, 105},
};

// The resources through which kernels write memory.
constexpr uint32_t kCachedResources[3][12] = {
    {144, 145, 146, 148, 149, 150, 151, 152, 0, 0, 0, 153},
    {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 174},
    {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 175},
};
constexpr uint32_t kDynamicUavs[12] = {154, 155, 156, 157, 158, 159, 160, 161, 162, 163, 164, 173};
constexpr uint32_t kReturnBuffers[8] = {165, 166, 167, 168, 169, 170, 171, 172};

// ---- what the shader compiler reads and fills ----

class scStateSMQ : public scStateBase {
 public:
  // An output record without code.
  void reset();

  OlderOutput& shader() const { return *reinterpret_cast<OlderOutput*>(output()); }

  OlderConstants constants;

 protected:
  scStateSMQ(kclCompiler* compiler, kclBinary* binary, const devStateSMQ& device, uint32_t outputSize);

  SCDovrCompileState compileState_{};

 private:
  void setupShaderState(const devStateSMQ& device);
  void allocateConstants();
};

struct scStateSelXX : scStateSMQ {
  scStateSelXX(kclCompiler* compilerRecord, kclBinary* binaryRecord, const devStateSMQ& device)
      : scStateSMQ(compilerRecord, binaryRecord, device, outputSizeOf(SC_STAGE_COMPUTE, true)) {}
};

// For all later families. Their chips differ only in kChipOptions.
struct scStateTWGM : scStateSMQ {
  scStateTWGM(kclCompiler* compiler, kclBinary* binary, const devStateSMQ& device);
};

scStateSMQ::scStateSMQ(kclCompiler* compilerRecord, kclBinary* binaryRecord, const devStateSMQ& device,
                       uint32_t outputSize)
    : scStateBase(compilerRecord, binaryRecord, device, outputSize) {
  setOption(SCOption_DOVR_ERROR_ON_DOUBLE_MEMEXP, true);
  setOption(SCOption_SET_VPM_FOR_SCATTER, true);
  setOption(SCOption_SELECTIVE_INLINE, false);
  setupShaderState(device);
  reset();
}

scStateTWGM::scStateTWGM(kclCompiler* compilerRecord, kclBinary* binaryRecord, const devStateSMQ& device)
    : scStateSMQ(compilerRecord, binaryRecord, device, outputSizeOf(SC_STAGE_COMPUTE, false)) {
  for (int option : {SCOption_MARB_GLOBAL_RETURN_BUFFER, SCOption_MARB_DYNAMIC_UAV_RESOURCE_MAPPING,
                     SCOption_MARB_UAV_EXTENDED_CACHING, SCOption_MARB_UAV_NONUAV_SYNC_WORKAROUND_BUG216513_1,
                     SCOption_MARB_UAV_NONARRAY_FIXUP})
    setOption(option, true);
  for (const ChipOption& each : kChipOptions)
    if (each.family == device.family && device.chip >= each.firstChip && device.chip <= each.lastChip)
      setOption(each.option, true);
  std::memcpy(compileState_.cachedResourceConsts, kCachedResources, sizeof kCachedResources);
  std::memcpy(compileState_.dynamicUavResourceConsts, kDynamicUavs, sizeof kDynamicUavs);
  std::memcpy(compileState_.dynamicUavGlobalRtnBufConsts, kReturnBuffers, sizeof kReturnBuffers);
}

void scStateSMQ::setupShaderState(const devStateSMQ& device) {
  SCDovrCompileState& state = compileState_;
  state.vsOutSemanticMode = 2;
  state.stackEntryLimit = device.stackEntryLimit;
  state.gprLimit =
      registerLimit("limit-vector-registers", device.registerLimit,
                    "Warning: the requested number of registers was too high, using default value.");
  state.clauseTempLimit = device.clauseRegisterLimit;
  state.minRegFetchClauseSize = 4;
  state.wavefrontSize = device.wavefrontSize;
  state.shaderEngines = device.shaderEngines;
  srcShader.state = &state;
}

// The compiler may use the last 32 float constants and all integer ones for its own.
void scStateSMQ::allocateConstants() {
  srcShader.fConstantsAvailable.words[7] = UINT32_MAX;
  srcShader.iConstantsAvailable.words[0] = UINT32_MAX;
  constants = {};
  setConstantTables(*output(), constants);
}

void scStateSMQ::reset() {
  const uint32_t size = output()->recordSize;
  std::memset(static_cast<void*>(output()), 0, size);
  OlderOutput& shader = this->shader();
  shader.head.recordSize = size;
  allocateConstants();
  shader.code = &shader.code;  // the sign for none
  describeShader(shader.head, SC_STAGE_COMPUTE, client.instructionSet);
}

scStateSMQ& stateOf(const std::unique_ptr<scStateBase>& state) { return static_cast<scStateSMQ&>(*state); }

template <class State>
std::unique_ptr<scStateBase> makeState(kclCompiler* compiler, kclBinary* binary) {
  const kcl::Device& device = kcl::getDevice(binary->target);
  return std::make_unique<State>(compiler, binary, devStateSMQ(device.familyId, device.chipId));
}

std::string targetChipOf(const kclBinary* binary) {
  constexpr uint32_t kLarger[] = {1, 2, 10, 61, 62};
  const uint32_t chip = kcl::getDevice(binary->target).chipId;
  return std::find(std::begin(kLarger), std::end(kLarger), chip) == std::end(kLarger) ? "m" : "w";
}

// ---- images ----

// An image holds the record, the constants, the tables and the code, one behind the other. Where the record
// has an address, its image has an offset.
template <class Pointer>
void storeOffset(Pointer& pointer, uint64_t offset) {
  static_assert(sizeof pointer == sizeof offset);
  std::memcpy(&pointer, &offset, sizeof offset);
}

void append(std::vector<uint8_t>& image, const void* data, size_t size) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  image.insert(image.end(), bytes, bytes + size);
}

void storeOffsets(OlderOutput& shader) {
  uint64_t offset = shader.head.recordSize;
  for (auto& table : shader.head.internalConstants) {
    storeOffset(table, offset);
    offset += sizeof(OlderConstants::internal) / 3;
  }
  for (auto& table : shader.head.definedConstants) {
    storeOffset(table, offset);
    offset += sizeof(OlderConstants::defined) / 3;
  }
  storeOffset(shader.head.tables, offset);
  storeOffset(shader.code, offset + shader.head.tablesSize);
}

// Whether a record from outside is one that the compile object could have made.
bool isLike(const OlderOutput& shader, const OlderOutput& own) {
  const auto isSmall = [](uint32_t count) { return count <= kMostConstants; };
  const _SC_HWSHADER& head = shader.head;
  return head.recordSize == own.head.recordSize && head.shaderStage == own.head.shaderStage &&
         head.instructionSet == own.head.instructionSet &&
         std::all_of(std::begin(head.internalConstantCounts), std::end(head.internalConstantCounts),
                     isSmall) &&
         std::all_of(std::begin(head.definedConstantCounts), std::end(head.definedConstantCounts), isSmall);
}

}  // namespace

const void* scCompileSMQ::code() const { return stateOf(state_).shader().code; }

std::vector<uint8_t> scCompileSMQ::getBinary() const {
  const scStateSMQ& state = stateOf(state_);
  const OlderOutput& shader = state.shader();
  std::vector<uint8_t> image;
  append(image, &shader, shader.head.recordSize);
  storeOffsets(*reinterpret_cast<OlderOutput*>(image.data()));
  append(image, &state.constants, sizeof state.constants);
  append(image, shader.head.tables, shader.head.tablesSize);
  append(image, shader.code, shader.CodeLen);
  return image;
}

bool scCompileSMQ::setBinary(const void* image, size_t size) {
  releaseOutput();
  scStateSMQ& state = stateOf(state_);
  state.reset();
  OlderOutput& shader = state.shader();
  kcl::ByteReader reader(image, size);
  const std::string_view record = reader.readBytes(shader.head.recordSize);
  if (!reader.ok()) return false;
  const auto head = kcl::loadAs<OlderOutput>(record.data());
  const std::string_view constants = reader.readBytes(sizeof(OlderConstants));
  const std::string_view tables = reader.readBytes(head.head.tablesSize);
  const std::string_view code = reader.readBytes(head.CodeLen);
  if (!reader.ok() || !isLike(head, shader)) return false;

  const void* tablesCopy = copyOutput(tables);
  const void* codeCopy = copyOutput(code);
  std::memcpy(static_cast<void*>(&shader), record.data(), record.size());
  std::memcpy(static_cast<void*>(&state.constants), constants.data(), constants.size());
  setConstantTables(shader.head, state.constants);
  shader.head.tables = tablesCopy;
  shader.code = codeCopy ? codeCopy : &shader.code;
  return true;
}

scCompileSelXX::scCompileSelXX(kclCompiler* compiler, kclBinary* binary)
    : scCompileSMQ(makeState<scStateSelXX>(compiler, binary), targetChipOf(binary)) {}

scCompileMQ::scCompileMQ(kclCompiler* compiler, kclBinary* binary)
    : scCompileSMQ(makeState<scStateTWGM>(compiler, binary), "c") {}

}  // namespace kivcl
