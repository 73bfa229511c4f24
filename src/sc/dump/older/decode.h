#pragma once
#include <cstdint>

#include "sc/dump/older/ops.h"

// The instruction words of the chips before the PD family as values, the same for all four generations. A
// program is a list of control-flow words, some of which start clauses: arithmetic in groups of up to five
// slots, or fetches. Fields that a generation lacks are 0.
namespace sc::older {

// Addresses of clauses and jumps count these.
struct CodeWord {
  uint32_t word0;
  uint32_t word1;
};

// Two code words, of which the last half is padding.
struct FetchWord {
  uint32_t word0;
  uint32_t word1;
  uint32_t word2;
};

// ---- control flow ----

enum class CfEncoding : uint8_t { Plain, Export, Alu };
CfEncoding EncodingOf(const CodeWord& word);

enum class Condition : uint8_t { None, False, Bool, NotBool };

struct CfInst {
  CfOp op;
  bool hasUnknownOp;  // `op` is the opcode as it stands
  bool barrier;
  bool wholeQuadMode;
  bool validPixelMode;
  bool endOfProgram;
  uint8_t count;  // of a clause's instructions, less one
  uint32_t addr;
  uint8_t popCount;
  uint8_t constant;  // the loop's, or the condition's
  Condition cond;
  uint8_t callCount;
};
CfInst DecodeCf(const CodeWord& word, ChipGeneration generation);

enum class AluCfOp : uint8_t {
  ALU = 8,
  ALU_PUSH_BEFORE,
  ALU_POP_AFTER,
  ALU_POP2_AFTER,
  ALU_EXT,  // further constant windows for the clause behind it
  ALU_CONTINUE,
  ALU_BREAK,
  ALU_ELSE_AFTER
};

// A part of a constant buffer that an ALU clause can read.
struct ConstantWindow {
  uint8_t buffer;
  enum Mode : uint8_t { Off, OneLine, TwoLines, TwoLinesAtLoopIndex } mode;  // other values are errors
  uint8_t line;       // the first, in lines of 16 constants
  uint8_t indexMode;  // above 0: CF index register `indexMode` - 1 is added to the buffer
};

struct CfAlu {
  AluCfOp op;
  bool barrier;
  bool wholeQuadMode;
  bool usesWaterfall;
  bool altConst;
  uint8_t count;  // of code words, literals too, less one
  uint32_t addr;
  ConstantWindow windows[2];  // those of ALU_EXT are the clause's third and fourth
  uint8_t indexModes[4];      // of ALU_EXT, for all four windows
};
CfAlu DecodeCfAlu(const CodeWord& word, ChipGeneration generation);

enum class Select : uint8_t { X, Y, Z, W, Zero, One, Masked = 7 };

struct CfExport {
  ExportOp op;
  bool hasUnknownOp;
  bool barrier;
  bool wholeQuadMode;
  bool validPixelMode;
  bool endOfProgram;
  uint16_t arrayBase;
  uint8_t elemSize;  // in words, less one
  uint8_t type;      // what is exported, or how memory is written: + 1 indexed, + 2 acknowledged (Dovr: read)
  uint8_t gpr;
  bool isGprRelative;
  uint8_t indexGpr;
  uint8_t burstCount;  // less one
  Select selects[4];
  uint16_t arraySize;
  uint8_t compMask;
  bool mark;  // asks for an acknowledgement
  uint8_t ratId;
  RatOp ratOp;
  uint8_t ratIndexMode;

  bool IsRat() const;    // a write to a UAV
  bool IsPlain() const;  // to the fixed functions behind the shader, not to memory
};
CfExport DecodeCfExport(const CodeWord& word, ChipGeneration generation);

// Marb and Quen only.
struct CfJumpTable {
  bool barrier;
  bool wholeQuadMode;
  bool validPixelMode;
  uint32_t addr;
  uint8_t constant;
  Condition cond;
  uint8_t select;  // constant a to d, index 0 and 1
};
CfJumpTable DecodeCfJumpTable(const CodeWord& word, ChipGeneration generation);

struct CfWaveSync {
  uint16_t value;
  uint8_t resource;
  bool isSigned;
  uint8_t valueIndexMode;
  uint8_t resourceIndexMode;
  enum Op : uint8_t { SEMA_V, SEMA_P, BARRIER, INIT } op;
  bool barrier;
  Condition cond;
};
CfWaveSync DecodeCfWaveSync(const CodeWord& word);

// ---- arithmetic ----

// How a register or constant is reached, beyond its number.
enum class Relative : uint8_t { None, ArX, ArY, ArZ, ArW, Loop, Global, GlobalArX };

// The values of source selects.
enum SourceSelect : uint16_t {
  kWindow0 = 128,
  kWindow1 = 160,
  kQueueA = 219,
  kQueueB,
  kQueueAPop,
  kQueueBPop,
  kLdsDirectA,
  kLdsDirectB,
  kTimerHigh = 227,
  kTimerLow,
  kMaskHigh,
  kMaskLow,
  kWaveId,
  kSimdId,
  kShaderEngineId,
  kParamBase = 240,
  kNewPrimMask,
  kPrimMaskHigh,
  kPrimMaskLow,
  kZero = 248,
  kOne,
  kOneInt,
  kMinusOneInt,
  kHalf,
  kLiteral,
  kPreviousVector,
  kPreviousScalar,
  kConstantFile = 256,
  kWindow2 = 768,
  kWindow3 = 800,
  kParams = 960,
  kParamsEnd = 994
};

struct AluSource {
  uint16_t select;
  Relative relative;
  uint8_t channel;
  bool negate;
  bool absolute;

  bool operator==(const AluSource& other) const;
};

struct AluInst {
  bool isOp2;
  bool hasUnknownOp;
  uint16_t number;  // Op2 or Op3
  uint8_t predicateSelect;
  uint8_t bankSwizzle;
  bool updateExecMask;
  bool updatePredicate;
  bool fogMerge;
  bool last;  // of its group
  uint8_t executeMaskOp;

  uint8_t dstGpr;
  Relative dstRelative;
  uint8_t dstChannel;
  uint8_t outputModifier;  // 1 to 3: times 2, times 4, halved
  bool clamp;
  bool writeMask;

  AluSource sources[3];
  DsOp ldsOp;  // of LDS_IDX_OP
  uint8_t ldsOffset;

  bool Is(Op2 op) const { return isOp2 && number == static_cast<uint16_t>(op); }
  bool Is(Op3 op) const { return !isOp2 && number == static_cast<uint16_t>(op); }
  const AluOpFacts* Facts() const;
  int NumSources() const;
};
AluInst DecodeAlu(const CodeWord& word, ChipGeneration generation);

// ---- clauses of fetches, and of operations on memory and data shares ----

struct FetchRegister {
  uint8_t gpr;
  Relative relative;
  Select selects[4];
};

struct TexInst {
  TexOp op;
  uint8_t resource;
  uint8_t sampler;
  uint8_t lodBias;     // 7 bits, the last 4 behind the point
  uint8_t offsets[3];  // 5 bits, the last behind the point
  bool wholeQuad;
  bool isNormalized[4];
  bool altConst;
  bool bcFracMode;
  uint8_t modifier;
  uint8_t resourceIndexMode;
  uint8_t samplerIndexMode;
  FetchRegister dst;
  FetchRegister src;
};
TexInst DecodeTex(const FetchWord& word, ChipGeneration generation);

// How the bytes in memory become numbers.
struct FetchFormat {
  uint8_t dataFormat;
  uint8_t numFormat;  // norm, int, scaled
  bool isSigned;
  bool noZero;
  uint8_t endianSwap;
};

struct VtxInst {
  VtxOp op;
  uint8_t buffer;
  uint16_t offset;
  bool wholeQuad;
  uint8_t fetchType;  // by vertex, by instance, without an index offset
  bool megaFetch;
  uint8_t megaFetchCount;
  bool usesConstFields;  // the format is the fetch constant's
  FetchFormat format;
  bool constBufNoStride;
  bool altConst;
  uint8_t bufferIndexMode;
  bool coalescedRead;
  FetchRegister dst;
  uint8_t semantic;
  FetchRegister src;  // selects[0] only
};
VtxInst DecodeVtx(const FetchWord& word, ChipGeneration generation);

// Whether the word is a read of memory or an operation on a data share.
bool IsMemInst(const FetchWord& word);

// Not on Dovr.
struct MemRead {
  MemOp op;
  uint16_t arrayBase;
  uint16_t arraySize;
  uint8_t elemSize;  // less one
  bool wholeQuad;
  FetchFormat format;
  uint8_t burstCount;  // less one
  bool indexed;
  bool uncached;
  bool coalescedRead;
  FetchRegister dst;
  FetchRegister src;  // selects[0] only
};
MemRead DecodeMemRead(const FetchWord& word, ChipGeneration generation);

// Selk only: the data share is written at the owner's place, and read from anywhere.
struct LocalWrite {
  MemOp op;
  bool isSimdRelative;
  uint8_t index;
  uint8_t stride;
  FetchRegister src;
};
LocalWrite DecodeLocalWrite(const FetchWord& word);

struct LocalRead {
  MemOp op;
  uint8_t offset;
  uint8_t muxControl;
  bool waterfall;
  bool broadcast;
  uint8_t dstMask;
  FetchRegister dst;  // no selects
  FetchRegister src;  // selects[0] and [1] only
};
LocalRead DecodeLocalRead(const FetchWord& word);

// Marb and Quen only.
struct GdsInst {
  MemOp op;
  bool hasUnknownOp;
  DsOp dsOp;
  uint8_t offset;
  uint8_t uav;
  bool allocConsume;
  FetchRegister dst;
  FetchRegister src;  // no selects[3]
};
GdsInst DecodeGds(const FetchWord& word);

}  // namespace sc::older
