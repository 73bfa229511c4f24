// What the encoder writes, as the disassembler reads it. Neither knows the other's tables.
#include <gtest/gtest.h>

#include "ilc/encoders/encoder.h"
#include "sc/dump/older/decode.h"

using namespace ilc;
using namespace ilc::words;
namespace older = sc::older;

namespace {

// Pairs the encoder's name for a generation with the decoder's, so that a word is written and read
// for the same chip.
struct Chip {
  Generation generation;
  sc::ChipGeneration decoded;
};
// The order is tied to the masks below: entry i belongs to bit i. Moving an entry without its mask
// would try fields on the wrong chips.
constexpr Chip kChips[] = {{Generation::Dovr, sc::SCGEN_DOVR},
                           {Generation::Selk, sc::SCGEN_SELK},
                           {Generation::Marb, sc::SCGEN_MARB},
                           {Generation::Quen, sc::SCGEN_QUEN}};
constexpr int kDovr = 1, kSelk = 2, kMarb = 4, kQuen = 8, kOlder = kDovr | kSelk, kLater = kMarb | kQuen,
              kAll = kOlder | kLater;

// A field's highest value, the chips that have it, and how it is read.
template <class Field, class Decoded>
struct Case {
  Field field;
  // The largest value that is written, not always a run of ones: an opcode field can stop at the
  // highest operation that is tried.
  int32_t highest;
  int chips;
  // A plain function pointer, so the lambdas that READ makes must not capture anything.
  int32_t (*read)(const Decoded&);
};

// Writes the field alone, and then all of the others' bits.
template <class Word, class Field, class Decoded, size_t N, class Decode>
void expectFields(const Case<Field, Decoded> (&cases)[N], Decode decode,
                  void (*prepare)(const Encoder&, Word&)) {
  // For each chip and each field it has, a word is encoded, decoded and compared. The field must
  // come back as written, and the other fields of the same table must read zero. Fields in
  // different tables are never compared with each other, so fields that belong to different
  // instructions can be listed apart.
  for (int i = 0; i < 4; ++i) {
    const Encoder encode(kChips[i].generation);
    for (const auto& it : cases) {
      // The shift comes before the mask. With kLater, which is 12, i = 2 gives 3 & 1, so the field
      // is tried, while i = 1 gives 6 & 1, so it is skipped.
      if (!(it.chips >> i & 1)) continue;
      // The highest value shows that the field is wide enough, and 1 shows that its lowest bit is
      // where the decoder expects it. For a field of one bit the two passes are the same.
      for (const int32_t value : {it.highest, 1}) {
        Word word;
        // The instruction must be in the word before decoding, since it can decide how the other
        // bits are read. Where the decoder needs no such hint, the caller passes nullptr.
        if (prepare) prepare(encode, word);
        encode.Set(word, it.field, value);
        const Decoded decoded = decode(word, kChips[i].decoded);
        EXPECT_EQ(it.read(decoded), value) << "field " << it.field << " of generation " << i;
        for (const auto& other : cases) {
          // A field that the encoder itself already reads as nonzero is left out. It either shares
          // bits with the one just written or was filled by prepare, so a zero can't be expected
          // of it.
          if (other.field == it.field || !(other.chips >> i & 1) || encode.Get(word, other.field) != 0)
            continue;
          EXPECT_EQ(other.read(decoded), 0)
              << "field " << it.field << " reaches " << other.field << " of " << i;
        }
      }
    }
  }
}

// The expression must call its argument d. The cast brings flags, enumerations and numbers to the
// one type that Case compares.
#define READ(Decoded, expression) [](const Decoded& d) { return static_cast<int32_t>(expression); }

// The decoder has word types of its own, so the raw words are handed over one by one, in the same
// order.
older::CodeWord codeWord(const uint32_t (&word)[2]) { return {word[0], word[1]}; }
older::FetchWord fetchWord(const FetchWord& word) { return {word.word[0], word.word[1], word.word[2]}; }

// This test has a loop of its own instead of expectFields, because its table lists overlapping
// fields: Count stands there twice, and CountHigh is read out of the same decoded count. Only the
// highest values are tried, and the other fields aren't looked at.
TEST(Decoded, ControlFlow) {
  using D = older::CfInst;
  // On Selk the count is split in two fields that the decoder joins: CountHigh = 1 alone gives a
  // count of 8, and 8 >> 3 is 1 again. The low three bits are tried on all chips, but the full six
  // only on the later ones. For CFInst the reader returns 26 only if the decoder finds WAIT_ACK;
  // another operation gives 1 and NOP gives 0, so both fail.
  const Case<CFField, D> cases[] = {
      {Addr, 0xffffff, kAll, READ(D, d.addr)},
      {PopCount, 7, kAll, READ(D, d.popCount)},
      {CfConst, 31, kAll, READ(D, d.constant)},
      {CFCond, 3, kAll, READ(D, d.cond)},
      {Count, 7, kAll, READ(D, d.count & 7)},
      {Count, 63, kLater, READ(D, d.count)},
      {CountHigh, 1, kSelk, READ(D, d.count >> 3)},
      {CallCount, 63, kAll, READ(D, d.callCount)},
      {ValidPixelMode, 1, kAll, READ(D, d.validPixelMode)},
      {CFInst, 26, kAll, READ(D, d.op == older::CfOp::WAIT_ACK ? 26 : d.op != older::CfOp::NOP)},
      {CFBarrier, 1, kAll, READ(D, d.barrier)},
  };
  for (const auto& it : cases) {
    for (int i = 0; i < 4; ++i) {
      if (!(it.chips >> i & 1)) continue;
      const Encoder encode(kChips[i].generation);
      CFWord word;
      encode.Set(word, it.field, it.highest);
      EXPECT_EQ(it.read(older::DecodeCf(codeWord(word.word), kChips[i].decoded)), it.highest)
          << "field " << it.field << " of generation " << i;
    }
  }
}

// Both layouts belong to the later chips alone. They are decoded by functions of their own that
// the test picks directly, so no instruction has to be set first.
TEST(Decoded, JumpTablesAndSynchronisation) {
  using Jump = older::CfJumpTable;
  const Case<CFField, Jump> jumps[] = {{CfJumpTableAddr, 0xffffff, kLater, READ(Jump, d.addr)},
                                       {CfJumpTableSel, 7, kLater, READ(Jump, d.select)}};
  // The word type is spelled out because it can't be deduced from a null prepare.
  expectFields<CFWord>(
      jumps, [](const CFWord& w, auto chip) { return older::DecodeCfJumpTable(codeWord(w.word), chip); },
      nullptr);
  using Sync = older::CfWaveSync;
  const Case<CFField, Sync> syncs[] = {{GwsValue, 1023, kLater, READ(Sync, d.value)},
                                       {GwsResource, 31, kLater, READ(Sync, d.resource)},
                                       {GwsSign, 1, kLater, READ(Sync, d.isSigned)},
                                       {GwsValIndexMode, 3, kLater, READ(Sync, d.valueIndexMode)},
                                       {GwsRSrcIndexMode, 3, kLater, READ(Sync, d.resourceIndexMode)},
                                       {GwsOpcode, 3, kLater, READ(Sync, d.op)}};
  // The second parameter stays unnamed, as this decoder doesn't ask for the chip, though
  // expectFields passes it to each decoder.
  expectFields<CFWord>(
      syncs, [](const CFWord& w, auto) { return older::DecodeCfWaveSync(codeWord(w.word)); }, nullptr);
}

// Two tables are tried under two instructions: ClauseAlu for the address, count and constant
// windows, and ClauseExtended for the index modes of the later chips.
TEST(Decoded, AluClauses) {
  using D = older::CfAlu;
  const auto decode = [](const CFWord& w, auto chip) { return older::DecodeCfAlu(codeWord(w.word), chip); };
  // Bank, mode and address of a window come from separate fields but must end up in the same entry
  // of windows. A mix-up of the two windows shows twice: the right one reads zero and the other
  // one doesn't.
  const Case<CFField, D> cases[] = {
      {AluAddr, 0x3fffff, kAll, READ(D, d.addr)},
      {ACount, 127, kAll, READ(D, d.count)},
      {UsesWaterfall, 1, kDovr, READ(D, d.usesWaterfall)},
      {AWholeQuadMode, 1, kAll, READ(D, d.wholeQuadMode)},
      {AluBarrier, 1, kAll, READ(D, d.barrier)},
      {AKcacheBank0, 15, kAll, READ(D, d.windows[0].buffer)},
      {AKcacheBank1, 15, kAll, READ(D, d.windows[1].buffer)},
      {AKcacheMode0, 3, kAll, READ(D, d.windows[0].mode)},
      {AKcacheMode1, 3, kAll, READ(D, d.windows[1].mode)},
      {AKcacheAddr0, 255, kAll, READ(D, d.windows[0].line)},
      {AKcacheAddr1, 255, kAll, READ(D, d.windows[1].line)},
  };
  // The plus turns the lambda into the function pointer that expectFields takes. CFAInst isn't in
  // the table, so its bits are never expected to be zero.
  expectFields<CFWord>(
      cases, decode, +[](const Encoder& encode, CFWord& w) { encode.Set(w, CFAInst, ClauseAlu); });
  // Four modes for two windows in the table above: here each mode is checked against the other
  // three only.
  const Case<CFField, D> indexes[] = {{AKcacheCfIndex0, 3, kLater, READ(D, d.indexModes[0])},
                                      {AKcacheCfIndex1, 3, kLater, READ(D, d.indexModes[1])},
                                      {AKcacheCfIndex2, 3, kLater, READ(D, d.indexModes[2])},
                                      {AKcacheCfIndex3, 3, kLater, READ(D, d.indexModes[3])}};
  expectFields<CFWord>(
      indexes, decode, +[](const Encoder& encode, CFWord& w) { encode.Set(w, CFAInst, ClauseExtended); });
}

// One decoder serves three layouts, and the instruction in the word tells which of them applies.
// Each table therefore has a prepare step that sets CFEInst first.
TEST(Decoded, Exports) {
  using D = older::CfExport;
  const auto decode = [](const CFWord& w, auto chip) {
    return older::DecodeCfExport(codeWord(w.word), chip);
  };
  // The chips differ at the edges here: the end of the program isn't tried on Quen, whole quad
  // mode only on the older chips, and the mark only on the later ones.
  const Case<CFField, D> memory[] = {
      {ExportArrayBase, 8191, kAll, READ(D, d.arrayBase)},
      {EType, 3, kAll, READ(D, d.type)},
      {ERwGpr, 127, kAll, READ(D, d.gpr)},
      {EIndexGpr, 127, kAll, READ(D, d.indexGpr)},
      {EElemSize, 3, kAll, READ(D, d.elemSize)},
      {ExportArraySize, 4095, kAll, READ(D, d.arraySize)},
      {ECompMask, 15, kAll, READ(D, d.compMask)},
      {EBurstCount, 15, kAll, READ(D, d.burstCount)},
      {EEndOfProgram, 1, kOlder | kMarb, READ(D, d.endOfProgram)},
      {CFEValidPixelMode, 1, kAll, READ(D, d.validPixelMode)},
      {CFEWholeQuadMode, 1, kOlder, READ(D, d.wholeQuadMode)},
      {ExportBarrier, 1, kAll, READ(D, d.barrier)},
      {ExportMark, 1, kLater, READ(D, d.mark)},
  };
  // The code is asked of the encoder that is passed in, since each generation can number its
  // stream outputs differently. A constant in its place would be right for some chips only.
  expectFields<CFWord>(
      memory, decode,
      +[](const Encoder& encode, CFWord& w) { encode.Set(w, CFEInst, encode.StreamOut(0, 0)); });
  // The selects are tried apart from the array fields above, so a bit shared between them isn't
  // reported as a clash.
  const Case<CFField, D> plain[] = {{ESelX, 7, kAll, READ(D, d.selects[0])},
                                    {ESelY, 7, kAll, READ(D, d.selects[1])},
                                    {ESelZ, 7, kAll, READ(D, d.selects[2])},
                                    {ESelW, 7, kAll, READ(D, d.selects[3])}};
  expectFields<CFWord>(
      plain, decode,
      +[](const Encoder& encode, CFWord& w) { encode.Set(w, CFEInst, encode.codes.cfExportDone); });
  // Type, register, index register and element size have encoder fields of their own here, yet
  // must arrive in the same members of CfExport as in the memory table.
  const Case<CFField, D> rats[] = {{ExpRatId, 15, kLater, READ(D, d.ratId)},
                                   {ExpRatInst, 63, kLater, READ(D, d.ratOp)},
                                   {ExpRatIdxMode, 3, kLater, READ(D, d.ratIndexMode)},
                                   {ExpRatType, 3, kLater, READ(D, d.type)},
                                   {ExpRatRwGpr, 127, kLater, READ(D, d.gpr)},
                                   {ExpRatRwRel, 1, kLater, READ(D, d.isGprRelative)},
                                   {ExpRatIdxGpr, 127, kLater, READ(D, d.indexGpr)},
                                   {ExpRatElemSize, 3, kLater, READ(D, d.elemSize)}};
  expectFields<CFWord>(
      rats, decode, +[](const Encoder& encode, CFWord& w) { encode.Set(w, CFEInst, encode.codes.cfRat); });
}

// Fields of instructions with two sources come first, then those of the third source, and then
// single operations that need more than one field to be set together.
TEST(Decoded, Arithmetic) {
  using D = older::AluInst;
  const auto decode = [](const AluWord& w, auto chip) { return older::DecodeAlu(codeWord(w.word), chip); };
  // The fog merge is tried on Dovr alone and the execute mask operation on Quen alone. A field
  // that is tried on one chip only is also left out of the comparison on the others.
  const Case<AluField, D> two[] = {
      {AluSel0, 255, kAll, READ(D, d.sources[0].select)},
      {AluChan0, 3, kAll, READ(D, d.sources[0].channel)},
      {AluNeg0, 1, kAll, READ(D, d.sources[0].negate)},
      {AluRel0, 1, kAll, READ(D, d.sources[0].relative)},
      {AluSel1, 255, kAll, READ(D, d.sources[1].select)},
      {AluChan1, 3, kAll, READ(D, d.sources[1].channel)},
      {AluNeg1, 1, kAll, READ(D, d.sources[1].negate)},
      {AluRel1, 1, kAll, READ(D, d.sources[1].relative)},
      {AluPredSel, 3, kAll, READ(D, d.predicateSelect)},
      {AluLast, 1, kAll, READ(D, d.last)},
      {AluAbs0, 1, kAll, READ(D, d.sources[0].absolute)},
      {AluAbs1, 1, kAll, READ(D, d.sources[1].absolute)},
      {AluUpdateExecuteMask, 1, kAll, READ(D, d.updateExecMask)},
      {AluUpdatePred, 1, kAll, READ(D, d.updatePredicate)},
      {AluDstWriteMask, 1, kAll, READ(D, d.writeMask)},
      {AluFogMerge, 1, kDovr, READ(D, d.fogMerge)},
      {Omod, 3, kAll, READ(D, d.outputModifier)},
      {AluBankSwizzle, 7, kAll, READ(D, d.bankSwizzle)},
      {AluDstGpr, 127, kAll, READ(D, d.dstGpr)},
      {AluDstRel, 1, kAll, READ(D, d.dstRelative)},
      {AluDstChan, 3, kAll, READ(D, d.dstChannel)},
      {AluDstClamp, 1, kAll, READ(D, d.clamp)},
      {AluExecuteMaskOp, 3, kQuen, READ(D, d.executeMaskOp)},
  };
  // Nothing is prepared, so apart from the field under test the word is zero, its opcode included.
  expectFields<AluWord>(two, decode, nullptr);
  const Case<AluField, D> three[] = {{AluSel2, 255, kAll, READ(D, d.sources[2].select)},
                                     {AluChan2, 3, kAll, READ(D, d.sources[2].channel)},
                                     {AluNeg2, 1, kAll, READ(D, d.sources[2].negate)},
                                     {AluRel2, 1, kAll, READ(D, d.sources[2].relative)}};
  // A third source exists only with an opcode of the three-source kind, so one is set before the
  // source is written.
  expectFields<AluWord>(
      three, decode, +[](const Encoder& encode, AluWord& w) { encode.Set(w, AluInst3, 28); });

  // The operations of the chips' tables.
  for (int i = 0; i < 4; ++i) {
    // The code for the empty operation comes from the encoder's table for this chip, and the
    // decoder must find NOP through its own table.
    const Encoder encode(kChips[i].generation);
    AluWord word;
    encode.Set(word, AluInst, encode.codes.aluNop);
    EXPECT_TRUE(decode(word, kChips[i].decoded).Is(older::Op2::NOP));
    // The word is cleared so that the opcode just written can't influence how the source is read.
    word = {};
    // Relative addressing takes two fields: AluRel0 switches it on, and the index mode says
    // relative to what. In the table above the mode stays 0 and the flag must read as 1; with mode
    // 4 the same flag must read as Loop.
    encode.Set(word, AluIndexMode, 4);
    encode.Set(word, AluRel0, 1);
    EXPECT_EQ(decode(word, kChips[i].decoded).sources[0].relative, older::Relative::Loop);
  }
  // One word serves the whole loop below. The opcode and the LDS operation are set once and must
  // survive each change of the offset.
  AluWord lds;
  const Encoder encode(Generation::Marb);
  encode.Set(lds, AluInst3, 17);
  encode.SetLdsOp(lds, IrLDSReadAdd);
  // All 64 offsets are tried, because the offset's bits are scattered over both words. Each call
  // must also clear the bits of the one before: from 31 to 32, five bits go and one comes.
  for (int offset = 0; offset < 64; ++offset) {
    encode.SetLdsWriteOffset(lds, offset);
    const older::AluInst inst = decode(lds, sc::SCGEN_MARB);
    EXPECT_EQ(inst.ldsOp, older::DsOp::ADD_RET);
    EXPECT_EQ(inst.ldsOffset, offset);
  }
}

// Fetches through a buffer, decoded without a prepare step. Besides the number of the operation,
// the decoder only needs the chip to find its fields.
TEST(Decoded, BufferFetches) {
  using D = older::VtxInst;
  // Relative flags are compared with Loop, so a decoder that finds some other kind of addressing
  // gives 0 and fails. Offset must come back as 65535, so it may not be sign-extended on its way.
  // The mega fetch fields aren't tried on Quen, and the coalesced read is tried only there.
  const Case<FetchField, D> cases[] = {
      {VtxInst, 1, kAll, READ(D, d.op)},
      {FetchType, 3, kAll, READ(D, d.fetchType)},
      {BufferId, 255, kAll, READ(D, d.buffer)},
      {SrcGpr, 127, kAll, READ(D, d.src.gpr)},
      {SrcRel, 1, kAll, READ(D, d.src.relative == older::Relative::Loop)},
      {SrcSelX, 3, kAll, READ(D, d.src.selects[0])},
      {MegaFetchCount, 63, kOlder | kMarb, READ(D, d.megaFetchCount)},
      {DstGpr, 127, kAll, READ(D, d.dst.gpr)},
      {DstSelX, 7, kAll, READ(D, d.dst.selects[0])},
      {DstSelY, 7, kAll, READ(D, d.dst.selects[1])},
      {DstSelZ, 7, kAll, READ(D, d.dst.selects[2])},
      {DstSelW, 7, kAll, READ(D, d.dst.selects[3])},
      {UseConstFields, 1, kAll, READ(D, d.usesConstFields)},
      {VfetchDataFormat, 63, kAll, READ(D, d.format.dataFormat)},
      {Offset, 65535, kAll, READ(D, d.offset)},
      {MegaFetch, 1, kOlder | kMarb, READ(D, d.megaFetch)},
      {VBufferIndexMode, 3, kLater, READ(D, d.bufferIndexMode)},
      {VFetchCoalescedRead, 1, kQuen, READ(D, d.coalescedRead)},
  };
  expectFields<FetchWord>(
      cases, [](const FetchWord& w, auto chip) { return older::DecodeVtx(fetchWord(w), chip); }, nullptr);
}

// The layout is chosen by calling DecodeMemRead and not by an opcode, so the words hold nothing
// but the field under test.
TEST(Decoded, ReadsOfMemory) {
  using D = older::MemRead;
  // Selk and the later chips make 2 | 12 = 14, which leaves out bit 0, so Dovr is skipped.
  constexpr int kHave = kSelk | kLater;
  // The format members are filled from five separate fields, and each is also checked against the
  // others. Of the destination selects only the first and the last are tried.
  const Case<FetchField, D> cases[] = {
      {MrElemSize, 3, kHave, READ(D, d.elemSize)},
      {MrUncached, 1, kHave, READ(D, d.uncached)},
      {MrIndexed, 1, kHave, READ(D, d.indexed)},
      {MrSrcGpr, 127, kHave, READ(D, d.src.gpr)},
      {MrSrcRel, 1, kHave, READ(D, d.src.relative == older::Relative::Loop)},
      {MrSrcSelX, 3, kHave, READ(D, d.src.selects[0])},
      {MrBurstCnt, 15, kHave, READ(D, d.burstCount)},
      {MrDstGpr, 127, kHave, READ(D, d.dst.gpr)},
      {MrDstRel, 1, kHave, READ(D, d.dst.relative == older::Relative::Loop)},
      {MrDstSelX, 7, kHave, READ(D, d.dst.selects[0])},
      {MrDstSelW, 7, kHave, READ(D, d.dst.selects[3])},
      {MrDataFormat, 63, kHave, READ(D, d.format.dataFormat)},
      {MrNumFormatAll, 3, kHave, READ(D, d.format.numFormat)},
      {MrFormatCompAll, 1, kHave, READ(D, d.format.isSigned)},
      {MrSrfModeAll, 1, kHave, READ(D, d.format.noZero)},
      {MemArrayBase, 8191, kHave, READ(D, d.arrayBase)},
      {MrEndianSwap, 3, kHave, READ(D, d.format.endianSwap)},
      {MemArraySize, 4095, kHave, READ(D, d.arraySize)},
      {MrCoalescedRead, 1, kQuen, READ(D, d.coalescedRead)},
  };
  expectFields<FetchWord>(
      cases, [](const FetchWord& w, auto chip) { return older::DecodeMemRead(fetchWord(w), chip); }, nullptr);
}

// The index modes and the modifier are limited to the later chips; the other fields must decode
// alike on all four.
TEST(Decoded, TextureFetches) {
  using D = older::TexInst;
  // The offsets are expected as raw bits: 31 must come back as 31 and not as a negative number. Of
  // the selects and coordinate types only X and W are tried, the two ends of each row.
  const Case<FetchField, D> cases[] = {
      {TTexInst, 3, kAll, READ(D, d.op)},
      {TFetchWholeQuad, 1, kAll, READ(D, d.wholeQuad)},
      {TResourceId, 255, kAll, READ(D, d.resource)},
      {TSrcGpr, 127, kAll, READ(D, d.src.gpr)},
      {TSrcRel, 1, kAll, READ(D, d.src.relative == older::Relative::Loop)},
      {TDstGpr, 127, kAll, READ(D, d.dst.gpr)},
      {TDstRel, 1, kAll, READ(D, d.dst.relative == older::Relative::Loop)},
      {TDstSelX, 7, kAll, READ(D, d.dst.selects[0])},
      {TDstSelW, 7, kAll, READ(D, d.dst.selects[3])},
      {TCoordTypeX, 1, kAll, READ(D, d.isNormalized[0])},
      {TCoordTypeW, 1, kAll, READ(D, d.isNormalized[3])},
      {TOffsetX, 31, kAll, READ(D, d.offsets[0])},
      {TOffsetY, 31, kAll, READ(D, d.offsets[1])},
      {TOffsetZ, 31, kAll, READ(D, d.offsets[2])},
      {TSamplerId, 31, kAll, READ(D, d.sampler)},
      {TSrcSelX, 7, kAll, READ(D, d.src.selects[0])},
      {TSrcSelW, 7, kAll, READ(D, d.src.selects[3])},
      {TInstMod, 3, kLater, READ(D, d.modifier)},
      {TResourceIndexMode, 3, kLater, READ(D, d.resourceIndexMode)},
      {TSamplerIndexMode, 3, kLater, READ(D, d.samplerIndexMode)},
  };
  expectFields<FetchWord>(
      cases, [](const FetchWord& w, auto chip) { return older::DecodeTex(fetchWord(w), chip); }, nullptr);
}

// Three layouts for shared memory: local reads and local writes, tried on Selk only, and global
// operations, tried on the later chips only. Each has its own decoder, and none of these takes the
// chip.
TEST(Decoded, DataShares) {
  using Read = older::LocalRead;
  // The four write flags are gathered in one mask with X lowest. DsrDstWrW alone gives 8, and 8 >>
  // 3 is 1; DsrDstWrX alone gives 1, which the shift turns into the 0 that is expected of W.
  const Case<FetchField, Read> reads[] = {{DsrSrcGpr, 127, kSelk, READ(Read, d.src.gpr)},
                                          {DsrSrcSelX, 7, kSelk, READ(Read, d.src.selects[0])},
                                          {DsrSrcSelY, 7, kSelk, READ(Read, d.src.selects[1])},
                                          {DsrRdOffset, 63, kSelk, READ(Read, d.offset)},
                                          {DsrDstGpr, 127, kSelk, READ(Read, d.dst.gpr)},
                                          {DsrDstWrX, 1, kSelk, READ(Read, d.dstMask & 1)},
                                          {DsrDstWrW, 1, kSelk, READ(Read, d.dstMask >> 3)},
                                          {DsrBroadcast, 1, kSelk, READ(Read, d.broadcast)},
                                          {DsrWaterfall, 1, kSelk, READ(Read, d.waterfall)},
                                          {DsrMuxCntl, 7, kSelk, READ(Read, d.muxControl)}};
  expectFields<FetchWord>(
      reads, [](const FetchWord& w, auto) { return older::DecodeLocalRead(fetchWord(w)); }, nullptr);

  using Write = older::LocalWrite;
  // The stride takes seven bits and the index six, so a stride that spills over shows up in the
  // other fields of this table.
  const Case<FetchField, Write> writes[] = {{DswSrcGpr, 127, kSelk, READ(Write, d.src.gpr)},
                                            {DswSrcSelX, 7, kSelk, READ(Write, d.src.selects[0])},
                                            {DswSrcSelW, 7, kSelk, READ(Write, d.src.selects[3])},
                                            {DswDstIndex, 63, kSelk, READ(Write, d.index)},
                                            {DswDstStride, 127, kSelk, READ(Write, d.stride)},
                                            {DswSimdThreadRel, 1, kSelk, READ(Write, d.isSimdRelative)}};
  expectFields<FetchWord>(
      writes, [](const FetchWord& w, auto) { return older::DecodeLocalWrite(fetchWord(w)); }, nullptr);

  using Gds = older::GdsInst;
  // GdsOpCode stops at 57, which is 111001 in binary. The decoded operation is compared as a
  // number, so the decoder's enumeration must keep the chip's own numbering.
  const Case<FetchField, Gds> global[] = {{GdsOpSrcGpr, 127, kLater, READ(Gds, d.src.gpr)},
                                          {GdsOpSrcSelX, 7, kLater, READ(Gds, d.src.selects[0])},
                                          {GdsOpSrcSelZ, 7, kLater, READ(Gds, d.src.selects[2])},
                                          {GdsOpDstGpr, 127, kLater, READ(Gds, d.dst.gpr)},
                                          {GdsOpCode, 57, kLater, READ(Gds, d.dsOp)},
                                          {GdsOpDsOffset, 127, kLater, READ(Gds, d.offset)},
                                          {GdsOpUavId, 15, kLater, READ(Gds, d.uav)},
                                          {GdsOpAllocCons, 1, kLater, READ(Gds, d.allocConsume)},
                                          {GdsOpDstSelX, 7, kLater, READ(Gds, d.dst.selects[0])},
                                          {GdsOpDstSelW, 7, kLater, READ(Gds, d.dst.selects[3])}};
  expectFields<FetchWord>(
      global, [](const FetchWord& w, auto) { return older::DecodeGds(fetchWord(w)); }, nullptr);
}

}  // namespace
