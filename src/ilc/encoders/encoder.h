#pragma once
#include <cstdint>

#include "ilc/ir/give_up.h"
#include "ilc/opcodes/op_tables.h"

// The instruction words of the chips that issue groups. A new word is all zeros, and its fields are set by
// name:
//
//   const Encoder encode(Generation::Marb);
//   AluWord word;
//   encode.Set(word, AluSel0, 5);
//
// cf_fields.def, alu_fields.def and fetch_fields.def tell where they lie in each generation.
namespace ilc::words {

struct CFWord {
  uint32_t word[2] = {};
};
struct AluWord {
  uint32_t word[2] = {};
};
struct FetchWord {
  uint32_t word[4] = {};
};

#define FIELD(name, word, bit, width) name,
#define FIELDS(name, dovr, selk, marb, quen) name,
enum CFField : uint8_t {
#include "ilc/encoders/cf_fields.def"
};
enum AluField : uint8_t {
#include "ilc/encoders/alu_fields.def"
};
enum FetchField : uint8_t {
#include "ilc/encoders/fetch_fields.def"
};
#undef FIELD
#undef FIELDS

// The field so many behind another one.
constexpr CFField operator+(CFField field, int n) {
  return static_cast<CFField>(static_cast<int>(field) + n);
}
constexpr AluField operator+(AluField field, int n) {
  return static_cast<AluField>(static_cast<int>(field) + n);
}
constexpr FetchField operator+(FetchField field, int n) {
  return static_cast<FetchField>(static_cast<int>(field) + n);
}

// What fields hold, apart from the numbers of operations in the chips' tables.

enum CfCode : uint8_t {
  CfNop = 0,
  CfTex = 1,
  CfLoopStart = 4,
  CfLoopEnd = 5,
  CfLoopStartDX10 = 6,
  CfLoopStartNoAL = 7,
  CfJump = 10,
  CfPush = 11,
  CfElse = 13,
  CfPop = 14,
  CfCall = 18,
  CfReturn = 20,
  CfWaitAck = 26
};

enum AluClause : uint8_t {
  ClauseAlu = 8,
  ClausePushBefore,  // the execution mask is pushed before the clause
  ClausePopAfter,
  ClausePop2After,
  ClauseExtended,  // further constant windows of the clause behind it
  ClauseContinue,
  ClauseBreak,
  ClauseElseAfter
};

enum Condition : uint8_t { WhenActive, Always, WhenTrue, WhenFalse };  // the last two: of a boolean constant

enum MemoryOp : uint8_t {
  ReadScratch = 0,
  ReadReduction = 1,
  ReadScatter = 2,
  WriteLocalShare = 4,  // on Selk
  ReadLocalShare = 5,
  WriteGlobalShare = 6,
  ReadGlobalShare = 7,
  GdsOperation = 4,  // on Marb and Quen
  WriteTessFactor = 5
};

enum ExportType : uint8_t {
  ExportIndexed = 1,
  ExportAcknowledged = 2,
  ExportRead = 2
};  // Dovr reads memory so
enum ExportPlace : uint8_t {
  ExportPixel,
  ExportPosition,
  ExportParameter,
  kExportPlaces
};  // ... of other exports

constexpr int kMemoryInst = 2;  // of fetches: an access to memory or a data share
constexpr int32_t kPadding = 0x0DEADFEC;

// What sets the generations apart besides the places of fields. -1: there is no such instruction.
struct Codes {
  int16_t cfVertexFetch = 2;
  int16_t cfGds = -1;
  int16_t cfContinue = 8;
  int16_t cfBreak = 9;
  int16_t cfReduction = 37;
  int16_t cfExportDone = 40;
  int16_t cfJumpTable = -1;
  int16_t cfWaveSync = -1;
  int16_t cfRat = -1;  // writes to UAVs: cached, without the cache, with the address in the data
  int16_t cfRatCacheless = -1;
  int16_t cfRatCombined = -1;
  int16_t cfEnd = -1;
  int16_t cfExportDoneEndIsNext = -1;
  int16_t ratStoreDword = 0;

  int16_t texSetOffsets = -1;
  int16_t texCubeIndex = 14;

  int16_t aluNop = 26;
  int16_t aluSetMode = -1;
  int16_t aluSetIndex = -1;  // from the address register: the first of two; -1: a move into it does it alone
  int16_t aluCountLow = -1;  // of a mask's bits, and of those before the lane
  int16_t aluCountHigh = -1;
  int16_t aluCountBeforeLow = -1;
  int16_t aluCountBeforeHigh = -1;
};

class Encoder {
 public:
  explicit Encoder(Generation generation);

  // A value that its field can't hold ends the attempt to compile the program.
  void Set(CFWord& word, CFField field, int32_t value) const { Put(word.word, kCFPlaces[field], value); }
  void Set(AluWord& word, AluField field, int32_t value) const { Put(word.word, kAluPlaces[field], value); }
  void Set(FetchWord& word, FetchField field, int32_t value) const {
    Put(word.word, kFetchPlaces[field], value);
  }
  int32_t Get(const CFWord& word, CFField field) const { return Take(word.word, kCFPlaces[field]); }
  int32_t Get(const AluWord& word, AluField field) const { return Take(word.word, kAluPlaces[field]); }
  int32_t Get(const FetchWord& word, FetchField field) const { return Take(word.word, kFetchPlaces[field]); }

  const Codes codes;

  int StreamOut(int stream, int buffer) const;
  int RingExport(int stream) const;
  // The form of an operation that takes the group's previous result in place of a source, 0 when there is
  // none.
  int WithPreviousResult(Op op) const;
  // What stands for an opcode when the client asks for results as IEEE has them, by `flags`.
  int ReplaceIeeeOpcode(uint32_t flags, int opcode) const;

  void SetLdsOp(AluWord& word, Op op) const;
  void SetLdsWriteOffset(AluWord& word, int offset) const;  // of a second element, in dwords
  // An operation that only reads the slot's previous result.
  AluWord ReadsPrevious(int slot) const;

 private:
  struct Place {
    uint8_t word = 0;
    uint8_t bit = 0;
    uint8_t width = 0;  // 0: there is no such field
  };
  struct Places {
    Place of[4];
  };
  static const Places kCFPlaces[];
  static const Places kAluPlaces[];
  static const Places kFetchPlaces[];

  static constexpr uint32_t MaskOf(Place place) {
    return static_cast<uint32_t>((uint64_t{1} << place.width) - 1);
  }
  void Put(uint32_t* words, const Places& places, int32_t value) const {
    const Place place = places.of[generation_];
    const uint32_t mask = MaskOf(place), bits = static_cast<uint32_t>(value);
    if (bits & ~mask) GiveUp(sc::SCERR_INTERNAL, "a number is too large for its place in the code");
    words[place.word] = (words[place.word] & ~(mask << place.bit)) | bits << place.bit;
  }
  int32_t Take(const uint32_t* words, const Places& places) const {
    const Place place = places.of[generation_];
    return static_cast<int32_t>(words[place.word] >> place.bit & MaskOf(place));
  }
  bool IsMarbOrLater() const { return generation_ >= static_cast<int>(Generation::Marb); }

  const int generation_;
};

}  // namespace ilc::words
