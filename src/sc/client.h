#pragma once
#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "kcl_shader.h"

// What crosses the border between the shader compiler and its client: the entry points in their table, the
// records that they take, and the codes that they return. Clients include this and nothing else of the shader
// compiler.
//
//   SCExportTable table;
//   SCGetExportFunctions(&table);
//   sc::CompilerExternal* handle = table.create(&interface, &caps, 0);
//   _E_SC_RETURNCODE code = table.compileBRIG(handle, &source, &output);

namespace sc {
class CompilerExternal;
}

#define SC_OFFSET(record, field, bytes) \
  static_assert(offsetof(record, field) == bytes, #record "::" #field " has to stay in its place")

// ---- codes ----

enum _E_SC_RETURNCODE : int32_t {
  E_SC_OK = 0,
  E_SC_ERROR = 1,
  E_SC_OUT_OF_MEMORY = 2,
  E_SC_NOT_INITIALIZED = 3,  // also: a null argument
  E_SC_BAD_PROGRAM = 4,
  E_SC_UNCLEAR = 5,  // the program's fault or the compiler's
  E_SC_UNKNOWN_CHIP = 12,
  E_SC_OUT_OF_REGISTERS = 20,
  E_SC_UNDEFINED_LABEL = 23,
  E_SC_UNSUPPORTED_INSTRUCTION = 28,
  E_SC_NO_SUCH_DIRECTIVE = 29,
  // The others have only a text: see SCGetErrorMessage.
};

enum SCOption : int {
#define SC_OPTION(name) SCOption_##name,
#include "sc/client_options.def"
#undef SC_OPTION
  SCOption_COUNT
};

// ---- records ----

// What the client offers: its chip, and functions that get `client` as their first argument.
struct _SC_SC2CLIENT_INTERFACE {
  uint32_t chipFamily;
  uint32_t chipRevision;
  uint32_t instructionSet;  // what SCGetInstructionSet says of these two
  uint32_t reserved[9];
  void* client;
  void* (*allocSysMem)(void* client, uint32_t size);
  int32_t (*freeSysMem)(void* client, void* memory);
  int32_t (*queryRegistry)(void* client, const char* key, uint32_t* value);
  int32_t (*outputDebugString)(void* client, const char* prefix, const char* format, va_list arguments);
  FILE* (*openFile)(void* client, const char* name, int32_t mode);
  int32_t (*closeFile)(void* client, FILE* file);
  uint32_t (*writeFile)(void* client, FILE* file, const void* data, uint32_t size, uint32_t count);
  uint32_t (*readFile)(void* client, FILE* file, void* data, uint32_t size);
  void* (*allocShaderMem)(void* client, uint32_t size, void** address);
  void* (*allocRetainedSysMem)(void* client, uint32_t size, void** address);
  // Where the client placed a global variable: 0 and its address, or another code.
  int32_t (*brigDirectiveAllocOffset)(void* client, uint32_t directive, uint64_t* offset);
};
SC_OFFSET(_SC_SC2CLIENT_INTERFACE, client, 48);
SC_OFFSET(_SC_SC2CLIENT_INTERFACE, brigDirectiveAllocOffset, 136);
static_assert(sizeof(_SC_SC2CLIENT_INTERFACE) == 144);

struct _SC_CLIENT2SC_CAPS {
  uint32_t words[3];
};
static_assert(sizeof(_SC_CLIENT2SC_CAPS) == 12);

// Where a vertex that is streamed out has a value.
struct SCStreamDcl {
  uint32_t semanticIndex;
  uint32_t offset;
  uint32_t slot;
  uint32_t writeMask;
  uint32_t stream;
};

// What the client says about the device and the compile in general.
struct SCClientCompileState {
  uint32_t wavefrontSize;
  uint32_t shaderEngines;
  uint32_t vectorRegisters;
  uint32_t scalarRegisters;
  uint32_t userDataScalarRegisters;
  uint32_t firstUserScalarRegister;
  uint32_t apiResourceLimit;
  uint32_t reserved0[13];
  uint32_t launchModeFlags;
  uint32_t hwShaderStage;
  uint32_t stageFlags;
  uint32_t constRegBufferId;
  uint32_t reserved1;
  uint32_t immedConstBufferId;
  uint32_t bufferIds[5];
  uint32_t reserved2[2];
  uint32_t userElementCapacity;
  void* userElements;
  uint32_t reserved3[2];
  void* copyShaderUserElements;  // a geometry shader's copy shader has up to two
  uint32_t extUserElementCapacity;
  uint32_t reserved5;
  void* extUserElements;
  uint32_t reserved6;
  uint32_t colorFormats[8];  // of a pixel shader's targets
  uint32_t streamDclCount;
  SCStreamDcl streamDcls[512];
  uint32_t streamBufferStrides[4];  // in dwords
  uint32_t rasterizerMultiStream;   // 2: the stream below is a mask of streams
  uint32_t rasterizerStream;
  uint32_t reserved9;
  uint32_t preferredVectorRegisters;  // 0: no preference
  uint32_t preferredScalarRegisters;
  uint32_t reserved7[4];
  uint32_t schedulerStrategy;
  uint32_t regAllocStrategy;
  uint32_t readGlcOverride;
  uint32_t writeGlcOverride;
  uint32_t readSlcOverride;
  uint32_t writeSlcOverride;
  uint32_t loadGroupSizes[3];  // vector memory, scalar memory, LDS
  uint32_t loadGroupRegisters[3];
  uint32_t reserved8[2];
  uint32_t fastDynamicIndexingLimit;
};
constexpr uint32_t kStageOffchipHs = 1u << 1 | 1u << 12;  // either
constexpr uint32_t kStageStreamIO = 1u << 3;
constexpr uint32_t kStageWantsDebugInfo = 1u << 7;
constexpr uint32_t kStageWantsDebugSupport = 1u << 8;
constexpr uint32_t kStageOnchipGs = 1u << 9;
constexpr uint32_t kStageOffchipPC = 1u << 10;
constexpr uint32_t kStageHalfLDS = 1u << 11;
SC_OFFSET(SCClientCompileState, launchModeFlags, 80);
SC_OFFSET(SCClientCompileState, stageFlags, 88);
SC_OFFSET(SCClientCompileState, immedConstBufferId, 100);
SC_OFFSET(SCClientCompileState, userElementCapacity, 132);
SC_OFFSET(SCClientCompileState, userElements, 136);
SC_OFFSET(SCClientCompileState, extUserElementCapacity, 160);
SC_OFFSET(SCClientCompileState, extUserElements, 168);
SC_OFFSET(SCClientCompileState, colorFormats, 180);
SC_OFFSET(SCClientCompileState, streamDcls, 216);
SC_OFFSET(SCClientCompileState, streamBufferStrides, 10456);
SC_OFFSET(SCClientCompileState, preferredVectorRegisters, 10484);
SC_OFFSET(SCClientCompileState, schedulerStrategy, 10508);
SC_OFFSET(SCClientCompileState, loadGroupRegisters, 10544);
SC_OFFSET(SCClientCompileState, fastDynamicIndexingLimit, 10564);
static_assert(sizeof(SCClientCompileState) == 10568);

// One kernel to compile: a BRIG program and the kernel's directive in it.
struct _SC_SRCBRIG {
  uint32_t reserved0[47];
  // 0, or a number that the client gives to no other program. It saves the comparison with the latest one.
  uint32_t programSerial;
  const SCClientCompileState* state;
  uint32_t u32SCOptions[4];  // see SCGetSCOption
  const void* directives;
  uint32_t directivesSize;
  const void* operands;
  uint32_t operandsSize;
  const void* strings;
  uint32_t stringsSize;
  const void* code;
  uint32_t codeSize;
  uint32_t kernelDirective;
};
SC_OFFSET(_SC_SRCBRIG, state, 192);
SC_OFFSET(_SC_SRCBRIG, u32SCOptions, 200);
SC_OFFSET(_SC_SRCBRIG, directives, 216);
SC_OFFSET(_SC_SRCBRIG, operands, 232);
SC_OFFSET(_SC_SRCBRIG, strings, 248);
SC_OFFSET(_SC_SRCBRIG, code, 264);
SC_OFFSET(_SC_SRCBRIG, kernelDirective, 276);
static_assert(sizeof(_SC_SRCBRIG) == 280);

struct SCSourceIntConstant {
  int32_t count;
  int32_t loopStart;
  int32_t loopStep;
  uint32_t reserved;
};
struct SCSourceFloatConstant {
  uint32_t slot;  // the constant register that it is meant for
  float x, y, z, w;
};
static_assert(sizeof(SCSourceFloatConstant) == 20);

// The constants that are known when the shader is drawn, by SCShaderStage: vertex to compute.
template <class Constant>
struct SCSourceConstants {
  const Constant* lists[4];
  uint32_t counts[4];
};

// One shader of the older road.
struct _SC_SRCSHADER {
  SCSourceConstants<SCSourceIntConstant> intConstants;
  SCSourceConstants<uint32_t> boolConstants;
  SCSourceConstants<SCSourceFloatConstant> floatConstants;
  uint32_t reserved0[12];
  const SCClientCompileState* state;
  uint32_t u32SCOptions[4];
  const void* tokens;
  uint32_t tokensSize;
  _SC_CONSTANTUSAGE fConstantsAvailable;
  _SC_CONSTANTUSAGE iConstantsAvailable;
  _SC_CONSTANTUSAGE bConstantsAvailable;
  uint32_t reserved1[3];
};
SC_OFFSET(_SC_SRCSHADER, boolConstants, 0x30);
SC_OFFSET(_SC_SRCSHADER, floatConstants.counts, 0x80);
SC_OFFSET(_SC_SRCSHADER, state, 192);
SC_OFFSET(_SC_SRCSHADER, tokens, 216);
SC_OFFSET(_SC_SRCSHADER, fConstantsAvailable, 0xe4);
static_assert(sizeof(_SC_SRCSHADER) == 336);

// ---- entry points ----

using SCPrintCallback = int32_t (*)(void* client, const char* prefix, const char* format, va_list arguments);

struct SCExportTable {
  sc::CompilerExternal* (*create)(const _SC_SC2CLIENT_INTERFACE*, const _SC_CLIENT2SC_CAPS*, int);
  _E_SC_RETURNCODE (*destroy)(sc::CompilerExternal*);
  _E_SC_RETURNCODE (*compileShader)(sc::CompilerExternal*, const _SC_SRCSHADER*, _SC_HWSHADER*);
  _E_SC_RETURNCODE (*compileBRIG)(sc::CompilerExternal*, const _SC_SRCBRIG*, _SC_HWSHADER*);
  _E_SC_RETURNCODE(*mergeShaderPair)
  (sc::CompilerExternal*, const _SC_SRCSHADER*, const _SC_SRCSHADER*, _SC_HWSHADER*);
  void (*dumpILShader)(void* client, const void* tokens, uint32_t count, SCPrintCallback);
  _E_SC_RETURNCODE (*compileShaderPair)(void*);
  uint32_t (*getInstructionSet)(uint32_t family, uint32_t revision);
  int (*getSCOption)(const uint32_t* words, int option);
  void (*setSCOption)(uint32_t* words, int option, int on);
  void (*dumpSrcShaderData)(void* client, const _SC_SRCSHADER*, SCPrintCallback);
  void (*dumpHwShader)(void* client, const _SC_HWSHADER*, const void* code, const void* secondCode,
                       SCPrintCallback);
  void (*dumpHwShaderData)(void* client, const _SC_HWSHADER*, SCPrintCallback);
  void (*dumpHwFetchShader)(void* client, const void* code, uint32_t size, uint32_t instructionSet,
                            const SCPrintCallback*);
  void (*dumpHwShaderRaw)();
  _E_SC_RETURNCODE(*ilMacroExpand)
  (void* client, const void* tokens, uint32_t count, void* (*allocate)(void* client, uint32_t size), int,
   void* result);
  const char* (*getErrorMessage)(uint32_t code);
  _E_SC_RETURNCODE (*trimMemory)(sc::CompilerExternal*);
};
static_assert(sizeof(SCExportTable) == 144);

extern "C" {
// 0 when a client built against this interface version and table size can be served.
_E_SC_RETURNCODE SCCheckCompatibility(uint32_t version, uint32_t tableSize);
_E_SC_RETURNCODE SCGetExportFunctions(SCExportTable* table);

// Null when the interface lacks a function that has to be there, or memory ends.
sc::CompilerExternal* SCCreate(const _SC_SC2CLIENT_INTERFACE* interface, const _SC_CLIENT2SC_CAPS* caps);
_E_SC_RETURNCODE SCDestroy(sc::CompilerExternal* handle);
_E_SC_RETURNCODE SCCompileBRIG(sc::CompilerExternal* handle, const _SC_SRCBRIG* source, _SC_HWSHADER* output);
// Gives back what a handle keeps between compiles.
_E_SC_RETURNCODE SCTrimMemory(sc::CompilerExternal* handle);
uint32_t SCGetInstructionSet(uint32_t family, uint32_t revision);
// Options are bits in four words; the rest of the 128 has no meaning yet.
int SCGetSCOption(const uint32_t* words, int option);
void SCSetSCOption(uint32_t* words, int option, int on);
const char* SCGetErrorMessage(uint32_t code);

// The older road, from token streams. The compiler behind a handle compiles none of them and reports success.
_E_SC_RETURNCODE SCCompileShader(sc::CompilerExternal* handle, const _SC_SRCSHADER* source,
                                 _SC_HWSHADER* output);
_E_SC_RETURNCODE SCMergeShaderPair(sc::CompilerExternal* handle, const _SC_SRCSHADER* first,
                                   const _SC_SRCSHADER* second, _SC_HWSHADER* output);
_E_SC_RETURNCODE SCCompileShaderPair(void* pair);

// Records and code as text, piece by piece through the callback.
void SCDumpILShader(void* client, const void* tokens, uint32_t count, SCPrintCallback print);
void SCDumpSrcShaderData(void* client, const _SC_SRCSHADER* source, SCPrintCallback print);
void SCDumpHwShader(void* client, const _SC_HWSHADER* shader, const void* code, const void* secondCode,
                    SCPrintCallback print);
void SCDumpHwShaderData(void* client, const _SC_HWSHADER* shader, SCPrintCallback print);
void SCDumpHwFetchShader(void* client, const void* code, uint32_t size, uint32_t instructionSet,
                         const SCPrintCallback* print);
void SCDumpHwShaderRaw();  // prints nothing
}
