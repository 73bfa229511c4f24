// The functions that clients call, and their table.
#include <new>

#include "sc/client.h"
#include "sc/driver/external.h"
#include "sc/dump/dump.h"
#include "support/float_environment.h"

using namespace sc;

namespace {

// Stands in the table for code 1 and is also the answer for codes beyond the table's end.
constexpr const char* kUnknownError = "Unknown shader compiler error";

// By return code.
constexpr const char* kMessages[] = {
    "",
    kUnknownError,
    "Shader compiler had memory allocation problem",
    "Failed to initiate the compiler",
    "Likely a problem in input program, however cannot be more specific",
    "May be a problem in input program, or a problem due to SC, however cannot be more specific",
    "More texture stages than hw allows",
    "More loop nesting than hw allows",
    "More boolean const than hw allows",
    "More float const than hw allows",
    "More integer const than hw allows",
    "More tex indirect level than hw allows, for Vintle",
    "Unknown chip",
    "if/brk/continue hw cannot support",
    "Use loop relative indexing on something hw cannot supports",
    "Vertex shader needs a position export",
    "GPGPU, hw cannot provide thread-id",
    "GPGPU, hw cannot support double-fp or memory export",
    "GPGPU, exceed the local data storage limit",
    "Client does not give enough gpr even to hold shader inputs",
    "Not enough gprs to compile the shader",
    "Missing streamout dcls for gs emit stream",
    "Shader refers to undefined literal",
    "There is a call to an undefined label",
    "Func name appears more than once",
    "Macro call should have been expanded",
    "Size of the type of data structure used to hold value too small",
    "Not enough scratch space for spilling",
    "Shader uses an IL instruction not supported on this target",
    "BRIG directive not found",
    "2 different literals defined with the same name and different values",
    "Shader refers to undefined lds id",
    "Shader uses receivelane but dooesn't declare correct wave size",
};

// ---- handles ----

_E_SC_RETURNCODE SCDestroy(CompilerExternal* handle) {
  if (!handle) return E_SC_NOT_INITIALIZED;
  // A copy, not a reference: client() refers to a member of the handle, and freeSysMem is still
  // needed after the destructor has ended that member's life.
  const _SC_SC2CLIENT_INTERFACE client = handle->client();
  // The handle was built by placement new in memory from the client's allocSysMem, so it is
  // destroyed by hand and its memory goes back through freeSysMem. A plain delete would give it to
  // the wrong allocator.
  handle->~CompilerExternal();
  client.freeSysMem(client.client, handle);
  return E_SC_OK;
}

// The table's way to a handle, stricter than SCCreate: it also wants an instruction set from 7 to
// E_SC_INSTRUCTION_SET_BRIMMEL. Families 70 to 85, for which SCGetInstructionSet gives 1 to 6,
// therefore get null here. The last argument is ignored, and a null `caps` is left for SCCreate to
// refuse.
CompilerExternal* Create(const _SC_SC2CLIENT_INTERFACE* client, const _SC_CLIENT2SC_CAPS* caps, int) {
  if (!client || client->instructionSet < 7 || client->instructionSet > E_SC_INSTRUCTION_SET_BRIMMEL)
    return nullptr;
  return SCCreate(client, caps);
}

// The handle stays usable. It forgets the program it validated last, so the next BRIG compile
// validates again, even for the same serial number.
_E_SC_RETURNCODE SCTrimMemory(CompilerExternal* handle) {
  if (!handle) return E_SC_NOT_INITIALIZED;
  handle->TrimSpace();
  return E_SC_OK;
}

// ---- compiles ----

_E_SC_RETURNCODE SCCompileBRIG(CompilerExternal* handle, const _SC_SRCBRIG* source, _SC_HWSHADER* output) {
  // Named, so that it lives until the return value has been computed and thus covers the whole
  // compile. An unnamed temporary would be gone at the end of its own statement.
  const kcl::DefaultFloatEnvironment floats;
  return handle ? handle->CompileBRIG(source, output) : E_SC_NOT_INITIALIZED;
}

_E_SC_RETURNCODE SCCompileShader(CompilerExternal* handle, const _SC_SRCSHADER* source,
                                 _SC_HWSHADER* output) {
  const kcl::DefaultFloatEnvironment floats;
  return handle ? handle->CompileShader(source, output) : E_SC_NOT_INITIALIZED;
}

_E_SC_RETURNCODE SCMergeShaderPair(CompilerExternal* handle, const _SC_SRCSHADER* first,
                                   const _SC_SRCSHADER* second, _SC_HWSHADER* output) {
  const kcl::DefaultFloatEnvironment floats;
  return handle ? handle->MergeShaderPair(first, second, output) : E_SC_NOT_INITIALIZED;
}

_E_SC_RETURNCODE SCCompileShaderPair(void* pair) { return pair ? E_SC_OK : E_SC_NOT_INITIALIZED; }

// Macros belong to token streams, which no compiler here reads yet.
_E_SC_RETURNCODE ILMacroExpand(void*, const void*, uint32_t, void* (*)(void*, uint32_t), int,
                               SCExpandedTokens*) {
  return E_SC_UNSUPPORTED_INSTRUCTION;
}

// ---- dumps ----

void SCDumpILShader(void* client, const void* tokens, uint32_t size, SCPrintCallback print) {
  DumpILShader(client, tokens, size, print);
}

void SCDumpSrcShaderData(void* client, const _SC_SRCSHADER* source, SCPrintCallback print) {
  const kcl::DefaultFloatEnvironment floats;
  DumpSrcShaderData(client, source, print);
}

void SCDumpHwShader(void* client, const _SC_HWSHADER* shader, const void* code, const void* copyShaderCode,
                    SCPrintCallback print) {
  const kcl::DefaultFloatEnvironment floats;
  DumpHwShader(client, shader, code, copyShaderCode, print);
}

void SCDumpHwShaderData(void* client, const _SC_HWSHADER* shader, SCPrintCallback print) {
  const kcl::DefaultFloatEnvironment floats;
  DumpHwShaderData(client, shader, print);
}

void SCDumpHwFetchShader(void* client, const void* code, uint32_t size, uint32_t instructionSet,
                         const SCPrintCallback* print) {
  const kcl::DefaultFloatEnvironment floats;
  DumpHwFetchShader(client, code, size, instructionSet, print);
}

void SCDumpHwShaderRaw() {}

// Filled by position, so the order must be that of the fields in SCExportTable. The type check
// can't catch every mix-up: SCDestroy and SCTrimMemory have the same signature, and swapping them
// would compile.
constexpr SCExportTable kExports = {Create,
                                    SCDestroy,
                                    SCCompileShader,
                                    SCCompileBRIG,
                                    SCMergeShaderPair,
                                    SCDumpILShader,
                                    SCCompileShaderPair,
                                    SCGetInstructionSet,
                                    SCGetSCOption,
                                    SCSetSCOption,
                                    SCDumpSrcShaderData,
                                    SCDumpHwShader,
                                    SCDumpHwShaderData,
                                    SCDumpHwFetchShader,
                                    SCDumpHwShaderRaw,
                                    ILMacroExpand,
                                    SCGetErrorMessage,
                                    SCTrimMemory};

}  // namespace

extern "C" {

// The upper 16 bits of `version` may be 0 or 1, and the lower ones don't matter: 0x1FFFF passes,
// 0x20000 doesn't. The table size must match exactly, because SCGetExportFunctions writes a whole
// table into the client's memory.
_E_SC_RETURNCODE SCCheckCompatibility(uint32_t version, uint32_t tableSize) {
  return version >> 16 <= 1 && tableSize == sizeof(SCExportTable) ? E_SC_OK : E_SC_BAD_PROGRAM;
}

_E_SC_RETURNCODE SCGetExportFunctions(SCExportTable* table) {
  if (!table) return E_SC_NOT_INITIALIZED;
  *table = kExports;
  return E_SC_OK;
}

// Gives a complete handle or null, never one without a compiler. The caller ends it with
// SCDestroy. Of `caps` only its presence is checked.
CompilerExternal* SCCreate(const _SC_SC2CLIENT_INTERFACE* client, const _SC_CLIENT2SC_CAPS* caps) {
  if (!client || !caps) return nullptr;
  // These callbacks must all be there. brigDirectiveAllocOffset is not among them, as the handle's
  // constructor puts in a function of its own when that is null.
  if (!client->allocSysMem || !client->freeSysMem || !client->queryRegistry || !client->openFile ||
      !client->closeFile || !client->writeFile || !client->readFile)
    return nullptr;
  void* memory = client->allocSysMem(client->client, sizeof(CompilerExternal));
  if (!memory) return nullptr;
  auto* handle = new (memory) CompilerExternal(*client);
  // The handle's own memory was granted, but its constructor asks the client for a second block,
  // for the compiler, and that request may have failed. SCDestroy copes with such a handle and
  // returns the first block.
  if (handle->CompilerConstructionSucceeded()) return handle;
  SCDestroy(handle);
  return nullptr;
}

// Maps a chip's family and revision to the number that clients put into `instructionSet`.
// Revisions matter only in some families, and an unlisted family gives
// E_SC_INSTRUCTION_SET_UNKNOWN.
uint32_t SCGetInstructionSet(uint32_t family, uint32_t revision) {
  // Both ends belong to the range: in family 71, revisions 41 and 60 give 3, while 40 and 61 give
  // 2.
  const auto within = [revision](uint32_t first, uint32_t last) {
    return revision >= first && revision <= last;
  };
  switch (family) {
    case 70:
      return 1;
    case 71:
    case 72:
      return within(41, 60) ? 3 : 2;
    case 75:
      return 5;
    case 81:
    case 82:
      return within(1, 20) ? 4 : 6;
    case 85:
      return 6;
    case 90:
    case 91:
    case 95:
      return 7;
    case 100:
      // Revisions 20 to 79 count with families 90 to 95, the others get a number of their own.
      return within(20, 79) ? 7 : 9;
    case 105:
      return 10;
    case 110:
      return E_SC_INSTRUCTION_SET_VESSA;
    case 120:
    case 125:
      return E_SC_INSTRUCTION_SET_SABREL;
    case 130:
      return E_SC_INSTRUCTION_SET_BRIMMEL;
    case 135:
      return within(33, 254) ? E_SC_INSTRUCTION_SET_QUOR : E_SC_INSTRUCTION_SET_BRIMMEL;
    default:
      return E_SC_INSTRUCTION_SET_UNKNOWN;
  }
}

// The options are 128 bits in four words, lowest bit first. Option 37 is bit 5 of words[1]. A
// number outside 0 to 127 reads as off, without touching the words.
int SCGetSCOption(const uint32_t* words, int option) {
  return option >= 0 && option < 128 && (words[option / 32] >> option % 32 & 1);
}

void SCSetSCOption(uint32_t* words, int option, int on) {
  if (option < 0 || option >= 128) return;
  // Option 70 gives words[2] and the mask 1 << 6, which is 0x40. The constant is unsigned so that
  // bit 31 of a word can be formed as well.
  const uint32_t bit = 1u << option % 32;
  words[option / 32] = on ? words[option / 32] | bit : words[option / 32] & ~bit;
}

// Takes return codes, not the compiler's ErrorCode values, which ConvertErrorCode translates
// first. The table covers 0 to 32, and 33 or more gives the general message, so the result is
// never null. The strings are static and not for the caller to free.
const char* SCGetErrorMessage(uint32_t code) {
  return code < sizeof kMessages / sizeof *kMessages ? kMessages[code] : kUnknownError;
}

}  // extern "C"
