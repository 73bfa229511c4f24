/*
 * Maps field names, operations and flags to the bit positions and numbers of one generation's
 * instruction words. The place tables include the same .def files as the enums in the header, so
 * an enumerator is the index of its row, and the generation picks the column that Set and Get use.
 * The constructor takes that generation's row of kCodes, and the other methods return numbers or
 * write fields through the same tables. Nothing here changes an Encoder once it is built; the
 * words belong to the caller.
 */
#include "ilc/encoders/encoder.h"

#include <cassert>
#include <iterator>

namespace ilc::words {

// ---- places ----

#define AT(word, bit, width) \
  { word, bit, width }
// Leaves the width at 0, so the mask is 0: Set gives up on anything but 0, and Get returns 0.
#define NONE \
  {}
// The columns stand in the order of Generation's values, as kCodes does, because one index serves
// both.
#define FIELDS(name, dovr, selk, marb, quen) {{dovr, selk, marb, quen}},
#define FIELD(name, word, bit, width) \
  FIELDS(name, AT(word, bit, width), AT(word, bit, width), AT(word, bit, width), AT(word, bit, width))
const Encoder::Places Encoder::kCFPlaces[] = {
#include "ilc/encoders/cf_fields.def"
};
const Encoder::Places Encoder::kAluPlaces[] = {
#include "ilc/encoders/alu_fields.def"
};
const Encoder::Places Encoder::kFetchPlaces[] = {
#include "ilc/encoders/fetch_fields.def"
};

// ---- codes ----

namespace {

constexpr Codes Marb() {
  Codes codes;
  codes.cfGds = 3;
  codes.cfReduction = -1;
  codes.cfExportDone = 84;
  codes.cfJumpTable = 29;
  codes.cfWaveSync = 30;
  codes.cfRat = 86;
  codes.cfRatCacheless = 87;
  codes.cfRatCombined = 92;
  codes.ratStoreDword = 2;
  codes.texSetOffsets = 9;
  codes.texCubeIndex = -1;
  codes.aluSetMode = 87;
  codes.aluSetIndex = 88;
  codes.aluCountHigh = 170;
  codes.aluCountBeforeHigh = 179;
  codes.aluCountLow = 182;
  codes.aluCountBeforeLow = 183;
  return codes;
}

// Starts from Marb's numbers, so a change there reaches Quen too unless it is overridden here.
constexpr Codes Quen() {
  Codes codes = Marb();
  codes.cfVertexFetch = CfTex;
  codes.cfContinue = codes.cfBreak = -1;
  codes.cfEnd = 32;
  codes.cfExportDoneEndIsNext = 94;
  codes.ratStoreDword = 20;
  codes.aluSetIndex = -1;
  return codes;
}

constexpr Codes kCodes[] = {Codes(), Codes(), Marb(), Quen()};

}  // namespace

Encoder::Encoder(Generation generation)
    : codes(kCodes[static_cast<int>(generation)]), generation_(static_cast<int>(generation)) {
  assert(generation != Generation::PD);
}

int Encoder::StreamOut(int stream, int buffer) const {
  // Stream 1 with buffer 2 gives 64 + 4 + 2 = 70 from Marb on; before, the stream is ignored and
  // buffer 2 gives 34.
  return IsMarbOrLater() ? 64 + 4 * stream + buffer : 32 + buffer;
}

int Encoder::RingExport(int stream) const {
  constexpr int kRings[] = {82, 88, 89, 90};
  return IsMarbOrLater() ? kRings[stream] : 38;
}

int Encoder::WithPreviousResult(Op op) const {
  // Earlier generations switch on IrNone and so reach the default, 0.
  switch (IsMarbOrLater() ? op : IrNone) {
    case IrMulFloat:
      return 209;
    case IrMulIEEE:
      return 210;
    case IrAddFloat:
      return 211;
    case IrMulAddFloat:
      return 212;
    case IrMulAddIEEE:
      return 213;
    default:
      return 0;
  }
}

int Encoder::ReplaceIeeeOpcode(uint32_t flags, int opcode) const {
  // A flag that stands before another one for the same opcode gives way to it.
  struct Replacement {
    uint8_t flag;
    uint8_t opcode;
    uint8_t by;
  };
  static constexpr Replacement kSelk[] = {{0, 2, 1},     {1, 20, 16},   {1, 21, 17},   {1, 22, 18},
                                          {1, 23, 19},   {2, 81, 80},   {3, 99, 98},   {5, 102, 100},
                                          {4, 102, 101}, {7, 105, 103}, {6, 105, 104}, {0, 0, 0}};
  static constexpr Replacement kMarb[] = {{0, 2, 1},     {1, 24, 20},   {2, 175, 208}, {2, 191, 190},
                                          {3, 131, 130}, {5, 134, 132}, {4, 134, 133}, {7, 137, 135},
                                          {6, 137, 136}, {0, 0, 0}};
  // The first row that fits wins, so the order of rows matters: on Selk, opcode 102 with flags 4
  // and 5 both set becomes 100, and with flag 4 alone 101. A row with opcode 0 ends the table, so
  // opcode 0 is never replaced.
  for (const Replacement* row = IsMarbOrLater() ? kMarb : kSelk; row->opcode != 0; ++row)
    if (row->opcode == opcode && flags >> row->flag & 1) return row->by;
  return opcode;
}

// ---- group memory ----

namespace {

// By operation, from IrLDSRead on.
constexpr uint8_t kLdsOps[] = {50, 51, 52, 13, 14, 15, 0,  3,  4,  1,  2,  5,  6,  7,  8,  9,  10, 11,
                               12, 16, 32, 35, 36, 33, 34, 37, 38, 39, 40, 41, 42, 43, 44, 45, 46, 48};
// From IrLDSReadByte on.
constexpr uint8_t kLdsSmallOps[] = {54, 56, 55, 57, 18, 19};

}  // namespace

void Encoder::SetLdsOp(AluWord& word, Op op) const {
  assert((op >= IrLDSRead && op <= IrLDSCmpXchg) || (op >= IrLDSReadByte && op <= IrLDSWriteShort));
  // Both tables are indexed by distance in the Op enum. An operation inserted into either range
  // there shifts the ones behind it and needs an entry here.
  const int code = op >= IrLDSReadByte ? kLdsSmallOps[op - IrLDSReadByte] : kLdsOps[op - IrLDSRead];
  Set(word, AluDstGpr, code);
}

// The offset's bits stand where other operations have modifiers and the destination.
void Encoder::SetLdsWriteOffset(AluWord& word, int offset) const {
  constexpr struct { uint8_t word, bit; } kBits[] = {{1, 27}, {1, 12}, {1, 28}, {1, 31}, {0, 12}, {0, 25}};
  assert(offset >= 0 && offset < 1 << std::size(kBits));
  // Bit i of the offset goes to kBits[i]: 5 sets bits 27 and 28 of the second word and clears the
  // other four. As zeros are written too, an earlier offset leaves nothing behind.
  for (size_t i = 0; i < std::size(kBits); ++i) {
    uint32_t& bits = word.word[kBits[i].word];
    const uint32_t bit = 1u << kBits[i].bit;
    bits = offset >> i & 1 ? bits | bit : bits & ~bit;
  }
}

AluWord Encoder::ReadsPrevious(int slot) const {
  constexpr int kPreviousVector = 254, kPreviousScalar = 255, kTrans = 4;
  // Slot 2 reads select 254 in channel 2; slot 4 reads select 255 in channel 0, since 4 % 4 is 0.
  const int select = slot == kTrans ? kPreviousScalar : kPreviousVector, channel = slot % kTrans;
  AluWord word;
  for (const AluField field : {AluSel0, AluSel1}) Set(word, field, select);
  for (const AluField field : {AluChan0, AluChan1, AluDstChan}) Set(word, field, channel);
  Set(word, AluInst, codes.aluNop);
  return word;
}

}  // namespace ilc::words
