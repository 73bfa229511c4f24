#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <new>

#include "finalizer/multi_binary/encoding.h"
#include "finalizer/older_output.h"
#include "frame/devices.h"
#include "kcl_shader.h"
#include "support/bytes.h"

// Turns encodings into the output records of the shader compiler.
namespace {

using kcl::getChipEnum;
using kcl::getFamilyEnum;
using kcl::storeAs;

// ---- machines ----

struct Machine {
  uint32_t number;
  uint32_t family;
  uint32_t chips[9];
};
constexpr Machine kMachines[] = {
    {4, 81, {1, 2, 10, 61, 62}},
    {9, 90, {1, 2}},
    {11, 81, {41, 42, 51}},
    {12, 81, {21, 22, 23}},
    {13, 90, {20, 21}},
    {14, 90, {40, 41}},
    {15, 90, {60, 61}},
    {17, 100, {1}},
    {18, 100, {80}},
    {19, 100, {20}},
    {20, 100, {40, 50}},
    {21, 100, {60}},
    {22, 95, {17, 18}},
    {23, 95, {1, 2}},
    {24, 95, {33, 34, 35, 36, 65}},
    {26, 110, {1, 5, 6}},
    {27, 110, {20, 21}},
    {28, 110, {40, 41}},
    {29, 105, {1, 2, 17, 18, 33, 34, 65, 66, 97}},
    {30, 105, {65, 66, 97, 98}},
    {32, 110, {60}},
    {33, 120, {20, 21}},
    {34, 125, {1}},
    {35, 125, {65}},
    {36, 125, {129}},
    {37, 110, {70}},
    {38, 120, {1}},
    {39, 120, {40}},
    {40, 120, {60}},
    {41, 130, {1}},
    {42, 130, {20}},
    {43, 125, {161}},
};

const PEMabiEncodingInfo* findEncoding(const PEMabiMultiBinaryInfo& record, const kclTargetInfo& target) {
  for (const auto& encoding : record.encodings)
    if (isEncodingValidForTarget(&target, encoding->machine)) return encoding.get();
  return nullptr;
}

// ---- program information ----

// In an image the list may begin anywhere.
PEMabiProgramInfo infoOf(const PEMabiEncodingInfo& encoding, uint32_t i) {
  return kcl::loadAs<PEMabiProgramInfo>(encoding.programInfos + i);
}

enum class Form { kWord, kByte, kHighestBits };

// Where the value of an address is written, or those of some addresses in a row.
struct Field {
  uint32_t address;
  size_t offset;
  uint32_t count = 1;
  size_t stride = 4;
  Form form = Form::kWord;
};

template <size_t count>
void store(uint8_t* record, const Field (&fields)[count], const PEMabiProgramInfo& info) {
  for (const Field& field : fields) {
    const uint32_t index = info.address - field.address;
    if (index >= field.count) continue;
    uint8_t* to = record + field.offset + index * field.stride;
    if (field.form == Form::kByte)
      *to = static_cast<uint8_t>(info.value);
    else
      storeAs(to, field.form == Form::kWord ? info.value : info.value >> 28);
    return;
  }
}

// ---- the older generations ----

constexpr size_t kReservedRegisters = offsetof(_SC_HWSHADER, statistics.clauseRegisters);

constexpr Field kOlderPixelFields[] = {
    {0x2301, kReservedRegisters, 1, 4, Form::kHighestBits},
    {0xA08F, 3624},                          // CB_SHADER_MASK
    {0xA1B3, 3604, 2},                       // SPI_PS_IN_CONTROL_0 and 1
    {0xA1B6, 3628},                          // SPI_INPUT_Z
    {0xA1B8, 3616},                          // SPI_BARYC_CNTL
    {0xA1B9, 3612},                          // SPI_PS_IN_CONTROL_2
    {0xA203, 3620},                          // DB_SHADER_CONTROL
    {0xA211, 3588, 3},                       // SQ_PGM_RESOURCES, its second word, SQ_PGM_EXPORTS_PS
    {0x80000000, 3496},                      // number of inputs
    {0x80000010, 3520, 12, 4, Form::kByte},  // strides of the UAVs' return buffers
    {0x8000001F, 3580, 2},                   // RatOpIsUsed, RatAtomicOpIsUsed
};
constexpr Field kOlderComputeFields[] = {
    {0x2301, kReservedRegisters, 1, 4, Form::kHighestBits},
    {0xA1BB, 2760, 3},  // NumThreadPerGroup_x, y and z
    {0x8000001C, 2760, 3},
    {0xA235, 2736, 2},  // SQ_PGM_RESOURCES and its second word
    {0xA23A, 2744},     // SQ_LDS_ALLOC
    {0x80000002, offsetof(kivcl::OlderOutput, MaxScratchRegsNeeded)},
    {0x80000003, 2748, 2},                   // NumSharedGprUser, NumSharedGprTotal
    {0x80000006, 2756},                      // NumThreadPerGroupFlattened
    {0x80000007, 2772},                      // TotalNumThreadGroup
    {0x8000000C, 2776},                      // SetBufferForNumGroup
    {0x80000010, 2668, 12, 4, Form::kByte},  // strides of the UAVs' return buffers
    {0x8000001F, 2728, 2},                   // RatOpIsUsed, RatAtomicOpIsUsed
};

// Usage, its index, the parameter and flags: a byte each, the first of an input's 20.
bool storeOlderPixelInput(uint8_t* record, const PEMabiProgramInfo& info) {
  constexpr uint32_t kFirst = 0xA191;
  const uint32_t input = info.address - kFirst;
  if (input >= 32) return false;
  const uint32_t value = info.value;
  storeAs(record + 2536 + 20 * input,
          (value & 15) | (value >> 4 & 15) << 8 | input << 16 | (value >> 8 & 31) << 24);
  return true;
}

void storeOlder(uint8_t* record, SCShaderStage stage, const PEMabiProgramInfo& info) {
  if (stage == SC_STAGE_COMPUTE)
    store(record, kOlderComputeFields, info);
  else if (stage == SC_STAGE_PIXEL && !storeOlderPixelInput(record, info))
    store(record, kOlderPixelFields, info);
}

// ---- the PD family ----

constexpr uint32_t kUserElementCount = 0x80001000;  // the address that tells it
constexpr uint32_t kMostUserElements = 1024;
constexpr size_t kUserElementSize = sizeof(_SC_PD_USER_DATA_ELEMENT);

constexpr Field kCommonFields[] = {
    {kUserElementCount, offsetof(_SC_PD_HWSHADER, userElementCount)},
    {0x80001041, offsetof(_SC_PD_HWSHADER, NumVgprs), 3},  // NumSgprs, FloatMode
    {0x80001044, offsetof(_SC_PD_HWSHADER, IeeeMode)},
    {0x80001045, offsetof(_SC_PD_HWSHADER, ScratchSize)},
};
constexpr Field kPixelFields[] = {
    {0x2C0B, offsetof(_SC_PD_HWSHADER_PS, SPI_SHADER_PGM_RSRC2_PS)},
    {0xA08F, offsetof(_SC_PD_HWSHADER_PS, CB_SHADER_MASK)},
    {0xA1B4, offsetof(_SC_PD_HWSHADER_PS, SPI_PS_INPUT_ADDR)},
    {0xA1B6, offsetof(_SC_PD_HWSHADER_PS, SPI_PS_IN_CONTROL)},
    {0xA1C4, offsetof(_SC_PD_HWSHADER_PS, SPI_SHADER_Z_FORMAT)},
    {0xA203, offsetof(_SC_PD_HWSHADER_PS, DB_SHADER_CONTROL)},
    {0x80000000, offsetof(_SC_PD_HWSHADER_PS, inputCount)},
    {0x80001046, offsetof(_SC_PD_HWSHADER_PS, posFloatLocation)},
    {0x80001047, offsetof(_SC_PD_HWSHADER_PS, exportCodeSize)},
    {0x80001048, offsetof(_SC_PD_HWSHADER_PS, exports), 8, sizeof(SCExportPatchTable)},
    {0x80001840, offsetof(_SC_PD_HWSHADER_PS, dx9TexCubeMask)},
};
constexpr Field kComputeFields[] = {
    {0x2E13, offsetof(_SC_PD_HWSHADER_CS, COMPUTE_PGM_RSRC2)},
    {0x8000001C, offsetof(_SC_PD_HWSHADER_CS, NumThreadX), 3},
    {0x80001841, offsetof(_SC_PD_HWSHADER_CS, bOrderedAppendEnable)},
};
constexpr Field kVertexFields[] = {
    {0x2C4B, offsetof(_SC_PD_HWSHADER_VS, SPI_SHADER_PGM_RSRC2_VS)},
    {0xA1B1, offsetof(_SC_PD_HWSHADER_VS, SPI_VS_OUT_CONFIG)},
    {0xA1C3, offsetof(_SC_PD_HWSHADER_VS, SPI_SHADER_POS_FORMAT)},
    {0xA207, offsetof(_SC_PD_HWSHADER_VS, PA_CL_VS_OUT_CNTL)},
    {0xA2E5, offsetof(_SC_PD_HWSHADER_VS, VGT_STRMOUT_CONFIG)},
    {0x8000000D, offsetof(_SC_PD_HWSHADER_VS, outputCount)},
    {0x80001800, offsetof(_SC_PD_HWSHADER_VS, inputs), 32},
    {0x80001820, offsetof(_SC_PD_HWSHADER_VS, outputs), 32},
};

constexpr size_t recordSizeOf(SCShaderStage stage) {
  return stage == SC_STAGE_PIXEL     ? sizeof(_SC_PD_HWSHADER_PS)
         : stage == SC_STAGE_COMPUTE ? sizeof(_SC_PD_HWSHADER_CS)
                                     : sizeof(_SC_PD_HWSHADER_VS);
}

// Four words for each of sixteen elements. Two of the words have only 24 bits.
void storeUserElement(uint8_t* elements, const PEMabiProgramInfo& info) {
  const uint32_t word = info.address - 0x80001001;
  if (word < 64) storeAs(elements + 4 * word, word % 2 == 0 ? info.value : info.value & 0xFFFFFF);
}

// Inputs count only once their number is known.
void storePixelInput(_SC_PD_HWSHADER_PS& record, const PEMabiProgramInfo& info) {
  const uint32_t input = info.address - 0xA191;
  if (input < 32 && input < record.inputCount)
    std::memcpy(&record.inputs[input], &info.value, sizeof info.value);
}

void storeExportWord(_SC_PD_HWSHADER_PS& record, const PEMabiProgramInfo& info) {
  const uint32_t word = info.address - 0x80001100;
  if (word < 320) record.exports[word / 40].variants[word / 4 % 10][word % 4] = info.value;
}

void storePD(uint8_t* record, SCShaderStage stage, const PEMabiProgramInfo& info) {
  store(record, kCommonFields, info);
  if (stage == SC_STAGE_COMPUTE) return store(record, kComputeFields, info);
  if (stage == SC_STAGE_VERTEX) return store(record, kVertexFields, info);
  store(record, kPixelFields, info);
  storePixelInput(*reinterpret_cast<_SC_PD_HWSHADER_PS*>(record), info);
  storeExportWord(*reinterpret_cast<_SC_PD_HWSHADER_PS*>(record), info);
}

// ---- records ----

// What a record refers to follows it, code included. Callers delete the whole as an array.
using Memory = std::unique_ptr<uint8_t[]>;
Memory allocate(uint64_t size) { return Memory(new (std::nothrow) uint8_t[size + 1]()); }

void describe(_SC_HWSHADER& head, SCShaderStage stage, const kclTargetInfo& target) {
  kivcl::describeShader(head, stage, SCGetInstructionSet(getFamilyEnum(&target), getChipEnum(&target)));
}

Memory convertOlder(const PEMabiEncodingInfo& encoding, const kclTargetInfo& target, uint64_t& size) {
  using namespace kivcl;
  const SCShaderStage stage = stageOf(encoding.type);
  const uint32_t recordSize = outputSizeOf(stage, false);
  const uint64_t wholeSize = uint64_t{recordSize} + sizeof(OlderConstants) + encoding.textSize;
  Memory memory = allocate(wholeSize);
  if (!memory) return memory;

  auto& output = *reinterpret_cast<OlderOutput*>(memory.get());
  uint8_t* tables = memory.get() + recordSize;
  uint8_t* code = tables + sizeof(OlderConstants);
  std::copy_n(static_cast<const uint8_t*>(encoding.text), encoding.textSize, code);
  for (uint32_t i = 0; i < encoding.programInfoCount; ++i)
    storeOlder(memory.get(), stage, infoOf(encoding, i));
  output.head.recordSize = recordSize;
  setConstantTables(output.head, *reinterpret_cast<OlderConstants*>(tables));
  output.code = code;
  output.CodeLen = encoding.textSize;
  if (encoding.type == kVertexShader) resetVertexInputs(output);
  describe(output.head, stage, target);
  size = wholeSize;
  return memory;
}

Memory convertPD(const PEMabiEncodingInfo& encoding, const kclTargetInfo& target, uint64_t& size) {
  const SCShaderStage stage = kivcl::stageOf(encoding.type);
  const size_t recordSize = recordSizeOf(stage);
  const uint64_t codeEnd = uint64_t{recordSize} + encoding.textSize;
  Memory memory = allocate(codeEnd + kMostUserElements * kUserElementSize);
  if (!memory) return memory;

  auto& output = *reinterpret_cast<_SC_PD_HWSHADER*>(memory.get());
  uint8_t* code = memory.get() + recordSize;
  uint8_t* userElements = memory.get() + codeEnd;
  std::copy_n(static_cast<const uint8_t*>(encoding.text), encoding.textSize, code);
  for (uint32_t i = 0; i < encoding.programInfoCount; ++i) {
    const PEMabiProgramInfo info = infoOf(encoding, i);
    storePD(memory.get(), stage, info);
    storeUserElement(userElements, info);
    if (info.address == kUserElementCount)
      output.userElements = reinterpret_cast<_SC_PD_USER_DATA_ELEMENT*>(userElements);
  }
  output.head.recordSize = static_cast<uint32_t>(recordSize);
  output.objectHeader = code;
  output.codeLenInByte = encoding.textSize;
  output.userElementCount = std::min(output.userElementCount, kMostUserElements);
  describe(output.head, stage, target);
  size = codeEnd + output.userElementCount * kUserElementSize;
  return memory;
}

_SC_HWSHADER* convertFirst(Memory (*convert)(const PEMabiEncodingInfo&, const kclTargetInfo&, uint64_t&),
                           PEMabiMultiBinaryRec record, uint64_t* size, const kclTargetInfo* target) {
  if (!target || !size) return nullptr;
  *size = 0;
  const PEMabiEncodingInfo* encoding = findEncoding(*record, *target);
  return encoding ? reinterpret_cast<_SC_HWSHADER*>(convert(*encoding, *target, *size).release()) : nullptr;
}

}  // namespace

extern "C" {

bool isEncodingValidForTarget(const kclTargetInfo* target, uint32_t machine) {
  if (target->arch != KCL_ARCH_KIVIL && target->arch != KCL_ARCH_KIVIL_64) return false;
  const auto* row = std::find_if(std::begin(kMachines), std::end(kMachines),
                                 [machine](const Machine& each) { return each.number == machine; });
  const uint32_t chip = getChipEnum(target);
  return row != std::end(kMachines) && row->family == getFamilyEnum(target) && chip != 0 &&
         std::find(std::begin(row->chips), std::end(row->chips), chip) != std::end(row->chips);
}

_SC_HWSHADER* convertPEMABIToSCHWSHADERPD(PEMabiMultiBinaryRec record, uint64_t* size,
                                          const kclTargetInfo* target) {
  return convertFirst(convertPD, record, size, target);
}

_SC_HWSHADER* convertPEMABIToSCHWSHADERMQX(PEMabiMultiBinaryRec record, uint64_t* size,
                                           const kclTargetInfo* target) {
  return convertFirst(convertOlder, record, size, target);
}

_SC_HWSHADER* convertPEMABIToSCHWSHADERDovXX(PEMabiMultiBinaryRec, uint64_t*, const kclTargetInfo*) {
  return nullptr;
}

_SC_HWSHADER* convertPEMABIToSCHWSHADER(PEMabiMultiBinaryRec record, uint64_t* size,
                                        const kclTargetInfo* target) {
  switch (target ? getFamilyEnum(target) : 0) {
    case 110:
    case 120:
    case 125:
    case 130:
      return convertPEMABIToSCHWSHADERPD(record, size, target);
    case 90:
    case 95:
    case 100:
    case 105:
      return convertPEMABIToSCHWSHADERMQX(record, size, target);
    case 81:
      return convertPEMABIToSCHWSHADERDovXX(record, size, target);
    default:
      return nullptr;
  }
}
}
