/* The shader compiler behind libkcl, for runtimes and tools that hand it single shaders: a kernel in BRIG, or
 * a token stream of KIVIL. Clients get a table of functions, whose size and order never change:
 *
 *     SCExportTable sc;
 *     if (SCCheckCompatibility(SC_INTERFACE_VERSION, sizeof sc) != E_SC_OK) return;
 *     SCGetExportFunctions(&sc);
 *     client.instructionSet = sc.getInstructionSet(client.chipFamily, client.chipRevision);
 *     CompilerExternal* compiler = sc.create(&client, &caps, 0);
 *     _E_SC_RETURNCODE code = sc.compileBRIG(compiler, &source, &output.common.head);
 *     if (code != E_SC_OK) puts(sc.getErrorMessage(code));
 *     sc.destroy(compiler);
 *
 * The output records are those of kcl_shader.h. A handle serves one thread at a time. For C99 and C++. */
#ifndef KCL_SHADER_COMPILER_H
#define KCL_SHADER_COMPILER_H

#include <stdarg.h>
#include <stdbool.h>
#include <stdint.h>
#include <stdio.h>

#include "kcl.h"
#include "kcl_shader.h"
#include "kcl_shader_dovr.h"

#define SC_INTERFACE_VERSION 0x10004

#ifdef __cplusplus
#define KCL_U32 : uint32_t
extern "C" {
#else
#define KCL_U32
#endif

// ---- codes ----

typedef enum _E_SC_RETURNCODE KCL_U32 {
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
  // The others, up to 32, have only a text: see getErrorMessage.
} _E_SC_RETURNCODE;

typedef enum SCOption {
#define SC_OPTION(name) SCOption_##name,
#include "kcl_shader_options.def"
#undef SC_OPTION
  SCOption_COUNT
} SCOption;

// ---- the client ----

typedef int32_t (*SCPrintCallback)(void* client, const char* prefix, const char* format, va_list arguments);

// What the client offers: its chip, and functions that get `client` as their first argument. Those up to
// readFile have to be there, save for outputDebugString.
typedef struct _SC_SC2CLIENT_INTERFACE {
  // The families: 71 Drall, 81 Tarsk (both in some revisions), 90 Larrow, 100 Zindar, 110 Vessa, 120 Sabrel,
  // 130 Brimmel. The compiler goes by the instruction set alone.
  uint32_t chipFamily;
  uint32_t chipRevision;
  uint32_t instructionSet;  // what getInstructionSet says of these two, or a constant of kcl_shader.h
  uint32_t reserved[9];
  void* client;
  void* (*allocSysMem)(void* client, uint32_t size);
  int32_t (*freeSysMem)(void* client, void* memory);
  int32_t (*queryRegistry)(void* client, const char* key, uint32_t* value);
  SCPrintCallback outputDebugString;
  FILE* (*openFile)(void* client, const char* name, int32_t mode);
  int32_t (*closeFile)(void* client, FILE* file);
  uint32_t (*writeFile)(void* client, FILE* file, const void* data, uint32_t size, uint32_t count);
  uint32_t (*readFile)(void* client, FILE* file, void* data, uint32_t size);
  // For what the client keeps after the compile: device code, and all else that the output refers to.
  void* (*allocShaderMem)(void* client, uint32_t size, void** address);
  void* (*allocRetainedSysMem)(void* client, uint32_t size, void** address);
  // Where the client placed a global variable: 0 and its address, or another code.
  int32_t (*brigDirectiveAllocOffset)(void* client, uint32_t directive, uint64_t* offset);
} _SC_SC2CLIENT_INTERFACE;

typedef struct _SC_CLIENT2SC_CAPS {
  uint32_t words[3];
} _SC_CLIENT2SC_CAPS;

// Where a vertex that is streamed out has a value.
typedef struct SCStreamDcl {
  uint32_t semanticIndex;
  uint32_t offset;
  uint32_t slot;
  uint32_t writeMask;
  uint32_t stream;
} SCStreamDcl;

// How a shader may get its inputs: by themselves or in tables, whose addresses lie in registers. Both may
// also stand in the extended table, to which a register points.
typedef enum SCLaunchFlag {
  SCLAUNCH_IMMEDIATES = 1 << 0,
  SCLAUNCH_TABLES = 1 << 1,
  SCLAUNCH_IMMEDIATES_EXT = 1 << 2,
  SCLAUNCH_TABLES_EXT = 1 << 3,
  SCLAUNCH_INDIRECT_RESOURCES = 1 << 4,  // the table's address lies in memory
  SCLAUNCH_INDIRECT_INTERNALS = 1 << 5,
  SCLAUNCH_INDIRECT_UAVS = 1 << 6,
  SCLAUNCH_CLIENT_PLACES = 1 << 7,  // the client's elements say where everything lies
  SCLAUNCH_SHORT_IMAGES = 1 << 8,   // descriptors of images have seven dwords
} SCLaunchFlag;

typedef enum SCClientFlag {
  SCCLIENT_STREAM_IO = 1 << 3,
  SCCLIENT_SHORT_PLANES = 1 << 6,   // descriptors of images of one or two dimensions have four dwords
  SCCLIENT_DEBUG_INFO = 1 << 7,     // make debug information
  SCCLIENT_DEBUG_SUPPORT = 1 << 8,  // make code that a debugger can stop
  SCCLIENT_ONCHIP_GS = 1 << 9,
  SCCLIENT_OFFCHIP_PC = 1 << 10,
  SCCLIENT_HALF_LDS = 1 << 11,
  SCCLIENT_OFFCHIP_HS = 1 << 1 | 1 << 12,  // either
} SCClientFlag;

// Where the hardware runs a shader.
typedef enum SCHwStage {
  SCHW_LOCAL,  // vertices for a hull shader
  SCHW_HULL,
  SCHW_EXPORT,  // vertices, of a domain shader, too, for a geometry shader
  SCHW_GEOMETRY,
  SCHW_VERTEX,  // vertices, of a domain shader, too, for the rasterizer
  SCHW_PIXEL,
  SCHW_COMPUTE,
} SCHwStage;

// What the client says about the device and the compile in general, for the chips from Vessa on.
typedef struct SCClientCompileState {
  uint32_t wavefrontSize;
  uint32_t shaderEngines;
  uint32_t vectorRegisters;
  uint32_t scalarRegisters;
  uint32_t userDataScalarRegisters;
  uint32_t firstUserScalarRegister;
  // Of the client's tables: how many entries they have, and how many stand in each part of a table that is
  // split; 0: it isn't.
  uint32_t apiResourceLimit;
  uint32_t internalResourceLimit;
  uint32_t samplerLimit;
  uint32_t constBufferLimit;
  uint32_t reserved0[2];
  uint32_t uavLimit;
  uint32_t resourceSplit;
  uint32_t internalResourceSplit;
  uint32_t samplerSplit;
  uint32_t constBufferSplit;
  uint32_t reserved10[2];
  uint32_t uavSplit;
  uint32_t launchModeFlags;  // SCLAUNCH_ bits; IMMEDIATES and TABLES together suit any program
  uint32_t hwShaderStage;    // an SCHwStage
  uint32_t stageFlags;       // SCCLIENT_ bits
  // Constant buffers of the client's own.
  uint32_t constRegBufferId;  // has the constant registers
  uint32_t intConstRegBufferId;
  uint32_t immedConstBufferId;
  uint32_t lsHsConstBufferId;
  uint32_t sampleInfoBufferId;
  uint32_t samplePaletteBufferId;
  uint32_t computeConstBufferId;  // a launch's groups in x, y and z, and then the work-items of each
  uint32_t subroutineBufferId;
  uint32_t subroutineFuncTableOffset;
  uint32_t subroutineThisPtrOffset;
  uint32_t userElementCapacity;
  void* userElements;
  uint32_t reserved3[2];
  void* copyShaderUserElements;  // a geometry shader's copy shader has up to two
  uint32_t extUserElementCapacity;
  uint32_t extUserTableSize;  // of the extended table, in bytes
  void* extUserElements;
  uint32_t reserved6;
  uint32_t colorFormats[8];  // of a pixel shader's targets
  uint32_t streamDclCount;
  SCStreamDcl streamDcls[512];
  uint32_t streamBufferStrides[4];  // in dwords
  uint32_t rasterizerMultiStream;   // 2: the stream below is a mask of streams
  uint32_t rasterizerStream;
  uint32_t pointCoordInterpMode;      // +1: at the centroid; +2: without perspective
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
} SCClientCompileState;

// A component of a constant buffer.
typedef struct SCConstantSlot {
  uint32_t index;
  uint32_t component;
} SCConstantSlot;

// The same for the older chips, Drall to Zindar. A launch's size lies in constant buffer 19. Fetches know
// constant buffer N as resource 128 + N and, on Larrow and Zindar, UAV N as 154 + 2 * N, unless options or
// the fields below say otherwise.
typedef struct SCDovrCompileState {
  uint32_t reserved0[18];
  uint32_t sampleInfoRtBuffer;
  uint32_t samplePaletteBuffer;
  uint32_t samplerLodInfoBuffer;
  uint32_t psFogAddrEnable;
  uint32_t psFogMergeEnable;
  uint32_t psParamGenInterpMode;
  uint32_t psPrimIdMode;
  uint32_t vsOutSemanticMode;
  uint32_t vsExportMode;  // 0 to the rasterizer, 1 to an export stage, 2 with the primitive's id, 3 to a hull
                          // shader
  uint32_t dsExportMode;
  uint32_t gsStreamIoEnable;
  SCStreamDcl streamDcls[512];
  uint32_t streamOutputCount;
  uint32_t streamStride[4];
  uint32_t rasterizerStreamEnable;
  uint32_t rasterizerStream;
  // Of two shaders that run as one.
  uint32_t mergeResource;
  uint32_t mergeFlags;
  uint32_t mergeTexResourceStart;
  uint32_t mergeTexSamplerStart;
  uint32_t mergeConstBufStart;
  uint32_t mergeRestrictBits;
  uint32_t stackEntryLimit;  // 0: neither ifs nor loops
  uint32_t gprLimit;         // 0: no program at all
  uint32_t clauseTempLimit;
  uint32_t copyStackEntryLimit;
  uint32_t copyShaderTempLimit;
  uint32_t minRegFetchClauseSize;
  uint32_t minRegLookAheadLimit;
  uint32_t reserved1;
  uint32_t constRegBuffId;
  uint32_t ieeeOverride;
  uint32_t uavFormatMask;  // a bit for each UAV that has a typed format
  uint32_t wavefrontSize;
  uint32_t shaderEngines;
  uint32_t jumpAddrConstBuffId;
  uint32_t thisConstBuffId;
  // Where tessellation finds its sizes.
  uint32_t lsHsConstBuffId;
  SCConstantSlot lsStride;
  SCConstantSlot hsNumPatchConst;
  SCConstantSlot hsCPStride;
  SCConstantSlot patchOutputSize;
  SCConstantSlot hsOutputBase;
  SCConstantSlot patchConstSize;
  SCConstantSlot patchConstBase;
  uint32_t primIdInfoConstIndex;
  uint32_t vertexIndexConstIndex;
  uint32_t indexBufferFetchConstId;
  uint32_t dsPrimIdExportSlotConstIndex;
  uint32_t resourceSizeConstBuffId;
  uint32_t hsMode;
  SCConstantSlot offchipTFThreshold;
  uint32_t cachedResourceConsts[3][12];  // by channels: any, two, four
  uint32_t dynamicUavResourceConsts[12];
  uint32_t dynamicUavGlobalRtnBufConsts[8];
  uint32_t sinTableSampler;
  uint32_t sinTableTexture;
  uint32_t sinTableSize;
  uint32_t reserved2;
} SCDovrCompileState;

// ---- BRIG ----

// One kernel to compile: a BRIG program and the kernel's directive in it.
typedef struct _SC_SRCBRIG {
  uint32_t reserved0[47];
  // 0, or a number that the client gives to no other program. It saves the comparison with the latest one.
  uint32_t programSerial;
  const SCClientCompileState* state;
  uint32_t u32SCOptions[4];  // see setSCOption
  const void* directives;
  uint32_t directivesSize;  // in bytes, as all sizes
  const void* operands;
  uint32_t operandsSize;
  const void* strings;
  uint32_t stringsSize;
  const void* code;
  uint32_t codeSize;
  uint32_t kernelDirective;
} _SC_SRCBRIG;

// ---- token streams ----

typedef struct SCSourceIntConstant {
  int32_t count;
  int32_t loopStart;
  int32_t loopStep;
  uint32_t reserved;
} SCSourceIntConstant;

typedef struct SCSourceFloatConstant {
  uint32_t slot;  // the constant register that it is meant for
  float x, y, z, w;
} SCSourceFloatConstant;

// What a constant buffer holds in one place.
typedef struct SCKnownConstant {
  SCConstantBufferUse place;
  uint32_t value;
} SCKnownConstant;

// One shader as a stream of KIVIL tokens. Its constants are those that are known when it is drawn, by
// SCShaderStage: vertex to compute.
typedef struct _SC_SRCSHADER {
  struct {
    const SCSourceIntConstant* lists[4];
    uint32_t counts[4];
  } intConstants;
  struct {
    const uint32_t* lists[4];
    uint32_t counts[4];
  } boolConstants;
  struct {
    const SCSourceFloatConstant* lists[4];
    uint32_t counts[4];
  } floatConstants;
  uint32_t unboundResources[8];  // a bit for each that the client didn't bind
  uint32_t knownConstantCount;
  const SCKnownConstant* knownConstants;
  const void* state;  // the compile state of the chip's generation
  uint32_t u32SCOptions[4];
  const void* tokens;
  uint32_t tokensSize;
  // Constant registers that the client leaves to the compiler. Loops on the older chips need integers.
  _SC_CONSTANTUSAGE fConstantsAvailable;
  _SC_CONSTANTUSAGE iConstantsAvailable;
  _SC_CONSTANTUSAGE bConstantsAvailable;
  uint32_t reserved;
  // Null, or words: whether the others can be relied on, and for each constant buffer those that may share
  // its memory, as bits.
  const uint32_t* constantBufferAliases;
} _SC_SRCSHADER;

// A token stream whose macros are expanded.
typedef struct SCExpandedTokens {
  uint32_t status;  // 0; 2: a macro isn't defined; 3: one is called with another number of arguments;
                    // 4: the stream is damaged, or its macros unfold without end
  uint32_t macro;   // that macro's number
  void* tokens;     // the caller's, from `allocate`
  uint32_t size;
} SCExpandedTokens;

// ---- the functions ----

// A compiler for one client and one chip.
typedef struct CompilerExternal CompilerExternal;

typedef struct SCExportTable {
  // As SCCreate, but null for instruction sets before Larrow's and behind Brimmel's: call that for Drall and
  // Tarsk. The last argument means nothing.
  CompilerExternal* (*create)(const _SC_SC2CLIENT_INTERFACE*, const _SC_CLIENT2SC_CAPS*, int);
  _E_SC_RETURNCODE (*destroy)(CompilerExternal*);
  // The output is the whole record of the chip and the stage, as _SC_PD_HWSHADER_CS or _SC_MARB_HWSHADER_CS.
  // Its size isn't looked at. A stream that calls macros goes through ilMacroExpand first.
  _E_SC_RETURNCODE (*compileShader)(CompilerExternal*, const _SC_SRCSHADER*, _SC_HWSHADER*);
  _E_SC_RETURNCODE (*compileBRIG)(CompilerExternal*, const _SC_SRCBRIG*, _SC_HWSHADER*);
  // Two shaders that run as one.
  _E_SC_RETURNCODE(*mergeShaderPair)
  (CompilerExternal*, const _SC_SRCSHADER* first, const _SC_SRCSHADER* second, _SC_HWSHADER*);
  void (*dumpILShader)(void* client, const void* tokens, uint32_t size, SCPrintCallback);
  _E_SC_RETURNCODE (*compileShaderPair)(void*);  // does nothing

  // The instruction set of a chip, 0 when there is no such chip.
  uint32_t (*getInstructionSet)(uint32_t family, uint32_t revision);
  // Options are bits in four words; those behind SCOption_COUNT mean nothing.
  int (*getSCOption)(const uint32_t* words, int option);
  void (*setSCOption)(uint32_t* words, int option, int on);

  // Records and code as text, piece by piece through the callback.
  void (*dumpSrcShaderData)(void* client, const _SC_SRCSHADER*, SCPrintCallback);
  void (*dumpHwShader)(void* client, const _SC_HWSHADER*, const void* code, const void* copyShaderCode,
                       SCPrintCallback);
  void (*dumpHwShaderData)(void* client, const _SC_HWSHADER*, SCPrintCallback);
  void (*dumpHwFetchShader)(void* client, const void* code, uint32_t size, uint32_t instructionSet,
                            const SCPrintCallback*);
  void (*dumpHwShaderRaw)(void);  // prints nothing

  // `words` is the stream's length in words of 32 bits.
  _E_SC_RETURNCODE(*ilMacroExpand)
  (void* client, const void* tokens, uint32_t words, void* (*allocate)(void* client, uint32_t size), int,
   SCExpandedTokens*);
  const char* (*getErrorMessage)(uint32_t code);
  // Gives back what a handle keeps between compiles.
  _E_SC_RETURNCODE (*trimMemory)(CompilerExternal*);
} SCExportTable;

// E_SC_OK when a client built against this interface version and table size can be served.
KCL_API _E_SC_RETURNCODE SCCheckCompatibility(uint32_t version, uint32_t tableSize);
KCL_API _E_SC_RETURNCODE SCGetExportFunctions(SCExportTable* table);

// Null when the interface lacks a function that has to be there, or memory ends. Takes all instruction sets.
KCL_API CompilerExternal* SCCreate(const _SC_SC2CLIENT_INTERFACE* client, const _SC_CLIENT2SC_CAPS* caps);

// ---- KIVIL as text ----

typedef struct _XLT_SOURCE {
  const char* text;  // ends with a zero
  uint32_t size;     // isn't read
} _XLT_SOURCE;

// Each function gets `clientData` first, and may be null.
typedef struct _XLT_CALLBACKS {
  int32_t mode;  // 0
  void* clientData;
  void* (*mallocFn)(void* clientData, uint32_t size);  // this one, the next and the last two aren't called
  void (*freeFn)(void* clientData, void* memory);
  int32_t (*printfFn)(void* clientData, const char* message);  // what is wrong with the text
  // The token stream, which is the callee's only during the call. It lacks the statements that have errors.
  void (*outputBufferFn)(void* clientData, void* tokens, uint32_t size);
  void (*assertFn)(void* clientData);
  int32_t (*floatToStringFn)(void* clientData, char* buffer, float value);
} _XLT_CALLBACKS;

// Makes a token stream of a text. 1 when the text has no errors, else 0. The flags, which may be null, tell
// whether the program declares its inputs and outputs by usage, and whether it reads the fog input.
KCL_API int32_t ILXltText2Stream(const _XLT_SOURCE* source, const _XLT_CALLBACKS* callbacks,
                                 bool* usesGenericIo, bool* readsFog);

#ifdef __cplusplus
}
#endif
#undef KCL_U32

#endif
