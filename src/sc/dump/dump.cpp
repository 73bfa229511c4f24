// The entries that print output records and device code, by chip and stage.
#include "sc/dump/dump.h"

#include <iterator>

#include "sc/core/chip.h"
#include "sc/dump/disassemble.h"
#include "sc/dump/older/disassemble.h"
#include "sc/dump/older/records.h"
#include "sc/dump/records.h"

namespace sc {

using namespace hx5;

// Hands format and arguments to the client's function unformatted, with a tag that tells the
// client which text this is. Here "cs" marks the line behind a copy shader.
void SHPrint(const DumpOutput& out, const char* tag, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  out.print(out.user, tag, format, arguments);
  va_end(arguments);
}

// The same with an empty tag. It repeats the steps of SHPrint because arguments behind an ellipsis
// can't be passed on to another function with one.
void DumpPrint(const DumpOutput& out, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  out.print(out.user, "", format, arguments);
  va_end(arguments);
}

namespace {

void ReportDamage(const DumpOutput& out) {
  DumpPrint(out, "The shader's record is damaged: its lengths don't fit together.\n");
}

// The record as that of its stage; null, and a message, when its lengths can't be true.
template <class Record>
const Record* As(const DumpOutput& out, const _SC_HWSHADER* shader) {
  const auto* common = reinterpret_cast<const _SC_PD_HWSHADER*>(shader);
  // The order of the two tests matters: the header field may be read only once the record is known
  // to be long enough. The second test keeps the subtraction in DumpBehindHeader from wrapping
  // around.
  if (shader->recordSize >= sizeof(Record) && common->objectHeaderByteSize <= common->codeLenInByte)
    return reinterpret_cast<const Record*>(shader);
  ReportDamage(out);
  return nullptr;
}

// Record is deduced from the dump function, so naming the function for a stage also chooses the
// size that the record must have.
template <class Record>
void DumpData(const DumpOutput& out, const _SC_HWSHADER* shader,
              void (*dump)(const DumpOutput&, const Record&)) {
  if (const auto* record = As<Record>(out, shader)) dump(out, *record);
}

// The code of an object of `length` bytes, which begins with a header as long as the record says.
void DumpBehindHeader(const DumpOutput& out, const _SC_PD_HWSHADER& record, const void* object,
                      uint32_t length, const char* name, hx5_shader_type kind) {
  // The caller has to make sure that the length isn't smaller than the header, as both are
  // unsigned. With a length of 1024 and a header of 256, the last 768 bytes are listed.
  const uint32_t header = record.objectHeaderByteSize;
  TravoDisassembler(out, FactsOfInstructionSet(record.head.instructionSet))
      .Disassemble(static_cast<const uint8_t*>(object) + header, length - header, name, kind);
}

void DumpShaderTravo(const DumpOutput& out, const _SC_HWSHADER* shader, const void* code) {
  constexpr hx5_shader_type kKinds[] = {HX5_VS, HX5_PS, HX5_GS, HX5_CS, HX5_HS, HX5_VS};  // by stage
  const auto* record = As<_SC_PD_HWSHADER>(out, shader);
  if (!record) return;
  // A stage number beyond the table is listed as a geometry shader, which matches the default case
  // in DumpHwShaderData.
  DumpBehindHeader(out, *record, code, record->codeLenInByte, nullptr,
                   shader->shaderStage < std::size(kKinds) ? kKinds[shader->shaderStage] : HX5_GS);
  DumpPrint(out, "\n");
}

// The copy shader's header is as long as the geometry shader's.
void DumpShaderTravoGSCopy(const DumpOutput& out, const _SC_HWSHADER* shader, const void* code) {
  // Asks for the geometry record, which is the one that holds the copy shader's fields.
  const auto* record = As<_SC_PD_HWSHADER_GS>(out, shader);
  if (!record) return;
  const uint32_t length = record->copyShader.common.codeLenInByte;
  // As has compared the header with the geometry shader's length. The copy shader has a length of
  // its own, so the comparison is made again.
  if (length < record->common.objectHeaderByteSize) return ReportDamage(out);
  DumpBehindHeader(out, record->common, code, length, "Copy_Shader", HX5_VS);
  SHPrint(out, "cs", "\n");
}

// There is no record here: the chip comes from the caller, and the code is listed from its first
// byte, with no header to skip.
void DumpFetchShaderTravo(const DumpOutput& out, const void* code, uint32_t byteLength,
                          const ChipFacts& chip) {
  TravoDisassembler(out, chip).Disassemble(code, byteLength, "FS", HX5_VS);
  DumpPrint(out, "\n");
}

// ---- the chips before the PD family ----

void ListOlderCode(const DumpOutput& out, const ChipFacts& chip, const older::CodeToList& code) {
  older::CodeStatistics statistics;
  older::Disassemble(out, chip, code, &statistics);
}

void DumpShaderDovr(const DumpOutput& out, const ChipFacts& chip, const _SC_HWSHADER* shader,
                    const void* code, const void* copyShaderCode) {
  const bool isGeometry = shader->shaderStage == SC_STAGE_GEOMETRY;
  if (shader->recordSize < (isGeometry ? sizeof(_SC_MARB_HWSHADER_GS) : sizeof(_SC_DOVR_HWSHADER)))
    return ReportDamage(out);
  older::CodeToList list;
  list.stage = static_cast<SCShaderStage>(shader->shaderStage);
  const SingleShaderStats& statistics = shader->statistics;
  // The two counts are set together, when either isn't zero. Without statistics the list keeps its
  // defaults.
  if (statistics.vectorRegisters || statistics.clauseRegisters) {
    list.gprCount = statistics.vectorRegisters;
    list.tempGprCount = statistics.clauseRegisters;
  }
  // The main code may be null, and a copy shader is then still listed below.
  if (code) {
    list.words = code;
    list.byteLength = reinterpret_cast<const _SC_DOVR_HWSHADER*>(shader)->CodeLen;
    ListOlderCode(out, chip, list);
    DumpPrint(out, "\n");
  }
  if (copyShaderCode && isGeometry) {
    // The list is used again: words, length and name are replaced, while the stage and the
    // register counts stay those of the geometry shader.
    list.words = copyShaderCode;
    list.byteLength = reinterpret_cast<const _SC_DOVR_HWSHADER_GS*>(shader)->info.copyCodeLen;
    list.name = "Copy_Shader";
    ListOlderCode(out, chip, list);
    SHPrint(out, "cs", "\n");
  }
}

// No record gives register counts or a stage here, so the stage is fixed and a flag marks the code
// as a fetch shader.
void DumpFetchShaderDovr(const DumpOutput& out, const ChipFacts& chip, const void* code,
                         uint32_t byteLength) {
  older::CodeToList list;
  list.words = code;
  list.byteLength = byteLength;
  list.name = "FS";
  list.stage = SC_STAGE_VERTEX;
  list.isFetchShader = true;
  ListOlderCode(out, chip, list);
  DumpPrint(out, "\n");
}

}  // namespace

void DumpHwShader(void* user, const _SC_HWSHADER* shader, const void* code, const void* copyShaderCode,
                  DumpPrintFunc print) {
  // The function and the record are tested before anything else, as the chip is looked up from the
  // record.
  if (!print || !shader) return;
  const DumpOutput out = {user, print};
  const ChipFacts& chip = FactsOfInstructionSet(shader->instructionSet);
  // An instruction set that belongs to no chip prints nothing, not even a message.
  if (chip.chip == SCCHIP_NONE) return;
  DumpGuarded(out, [&] {
    // Older chips go a way of their own, which handles both pieces of code. The return leaves the
    // lambda.
    if (chip.generation != SCGEN_PD) return DumpShaderDovr(out, chip, shader, code, copyShaderCode);
    // Either piece may be null without keeping the other from being printed.
    if (code) DumpShaderTravo(out, shader, code);
    // A copy shader is ignored for other stages, whose records have no fields for it.
    if (copyShaderCode && shader->shaderStage == SC_STAGE_GEOMETRY)
      DumpShaderTravoGSCopy(out, shader, copyShaderCode);
  });
}

void DumpHwShaderData(void* user, const _SC_HWSHADER* shader, DumpPrintFunc print) {
  if (!print || !shader) return;
  const DumpOutput out = {user, print};
  const ChipFacts& chip = FactsOfInstructionSet(shader->instructionSet);
  if (chip.chip == SCCHIP_NONE) return;
  DumpGuarded(out, [&] {
    if (chip.generation != SCGEN_PD) return older::DumpRecord(out, chip, *shader);
    // Vertex and domain shaders share a record type. Geometry has no case of its own: it takes the
    // default, together with stage numbers that aren't known.
    switch (shader->shaderStage) {
      case SC_STAGE_VERTEX:
      case SC_STAGE_DOMAIN:
        return DumpData(out, shader, DumpVSDataTravo);
      case SC_STAGE_PIXEL:
        return DumpData(out, shader, DumpPSDataTravo);
      case SC_STAGE_COMPUTE:
        return DumpData(out, shader, DumpCSDataTravo);
      case SC_STAGE_HULL:
        return DumpData(out, shader, DumpHSDataTravo);
      default:
        return DumpData(out, shader, DumpGSDataTravo);
    }
  });
}

void DumpHwFetchShader(void* user, const void* code, uint32_t byteLength, uint32_t instructionSet,
                       const DumpPrintFunc* print) {
  // The function comes through a pointer here, unlike in the other entries, so both the pointer
  // and what it points to are tested.
  if (!print || !*print || !code || byteLength == 0) return;
  const DumpOutput out = {user, *print};
  const ChipFacts& chip = FactsOfInstructionSet(instructionSet);
  if (chip.chip == SCCHIP_NONE) return;
  DumpGuarded(out, [&] {
    if (chip.generation != SCGEN_PD)
      DumpFetchShaderDovr(out, chip, code, byteLength);
    else
      DumpFetchShaderTravo(out, code, byteLength, chip);
  });
}

}  // namespace sc
