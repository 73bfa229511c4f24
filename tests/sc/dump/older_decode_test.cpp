/*
 * Packs instruction words by hand and checks what the decoders make of them: control flow,
 * exports, arithmetic and fetches, on chips of several generations. Most cases sit where
 * generations differ, such as an operation with another number or a field with another width or
 * place. No state passes between the tests; they call a decoder on literal words and compare
 * fields of the instruction it returns.
 */
#include <gtest/gtest.h>

#include "sc/dump/older/decode.h"

using namespace sc;
using namespace sc::older;

namespace {

// A control-flow word with an opcode of the given generation.
CodeWord cf(uint32_t opcode, ChipGeneration generation, uint32_t word1 = 0, uint32_t word0 = 0) {
  // The opcode begins at bit 22 from SCGEN_MARB on and at bit 23 before it, so the generation
  // given here has to be the one passed to the decoder.
  return {word0, word1 | opcode << (generation >= SCGEN_MARB ? 22 : 23)};
}

TEST(DecodeCf, OpcodesOfEachGeneration) {
  const struct {
    ChipGeneration generation;
    uint32_t opcode;
    CfOp op;
    // Must be checked beside op, because an unknown number may still come out as a named
    // operation: 30 on SCGEN_DOVR gives TC with the flag set, while 12 on SCGEN_MARB gives None
    // without it.
    bool unknown;
  } cases[] = {
      {SCGEN_DOVR, 1, CfOp::TEX, false},
      {SCGEN_DOVR, 29, CfOp::VTX_TC_ACK, false},
      {SCGEN_SELK, 26, CfOp::WAIT_ACK, false},
      {SCGEN_MARB, 1, CfOp::TC, false},
      {SCGEN_MARB, 12, CfOp::None, false},
      {SCGEN_MARB, 3, CfOp::GDS, false},
      {SCGEN_MARB, 28, CfOp::VC_ACK, false},
      {SCGEN_QUEN, 42, CfOp::SET_PRIORITY_GM, false},
      {SCGEN_MARB, 43, static_cast<CfOp>(43), true},
      {SCGEN_DOVR, 30, CfOp::TC, true},
  };
  for (const auto& it : cases) {
    const CfInst inst = DecodeCf(cf(it.opcode, it.generation), it.generation);
    EXPECT_EQ(inst.op, it.op) << it.generation << ' ' << it.opcode;
    EXPECT_EQ(inst.hasUnknownOp, it.unknown) << it.generation << ' ' << it.opcode;
  }
}

TEST(DecodeCf, EndAndCountLieElsewhereByGeneration) {
  const uint32_t kEnd = 1u << 21;
  EXPECT_TRUE(DecodeCf(cf(0, SCGEN_MARB, kEnd), SCGEN_MARB).endOfProgram);
  // Bit 21 ends a program on SCGEN_MARB but not on SCGEN_QUEN, where opcode 32 does so instead.
  EXPECT_FALSE(DecodeCf(cf(0, SCGEN_QUEN, kEnd), SCGEN_QUEN).endOfProgram);
  EXPECT_TRUE(DecodeCf(cf(32, SCGEN_QUEN), SCGEN_QUEN).endOfProgram);
  EXPECT_FALSE(DecodeCfExport(cf(83, SCGEN_QUEN, kEnd), SCGEN_QUEN).endOfProgram);

  // SCGEN_DOVR reads a count of 7 here and ignores bit 19; SCGEN_SELK adds that bit as 8, which
  // gives 15.
  const uint32_t kSeven = 7u << 10 | 1u << 19;
  EXPECT_EQ(DecodeCf(cf(1, SCGEN_DOVR, kSeven), SCGEN_DOVR).count, 7);
  EXPECT_EQ(DecodeCf(cf(1, SCGEN_SELK, kSeven), SCGEN_SELK).count, 15);
  EXPECT_EQ(DecodeCf(cf(1, SCGEN_MARB, 63u << 10), SCGEN_MARB).count, 63);
}

TEST(DecodeCf, ExportsHaveSelectsAndAMask) {
  // Selects take three bits each, so 2 | 7u << 9 reads Z, X, X, Masked.
  const CfExport plain = DecodeCfExport(cf(83, SCGEN_MARB, 2 | 7u << 9), SCGEN_MARB);
  EXPECT_EQ(plain.op, ExportOp::EXP);
  EXPECT_EQ(plain.selects[0], Select::Z);
  EXPECT_EQ(plain.selects[3], Select::Masked);
  EXPECT_EQ(plain.compMask, 15);

  // In a RAT write the low bits of word0 hold the id (11) and, from bit 4, the operation (2), so
  // arrayBase has to stay 0 although they are set. The last select reads W although no select bits
  // are given.
  const CfExport store =
      DecodeCfExport(cf(86, SCGEN_MARB, 1u << 12 | 1u << 30, 11 | 2u << 4 | 1u << 15), SCGEN_MARB);
  EXPECT_EQ(store.op, ExportOp::MEM_RAT);
  EXPECT_EQ(store.ratId, 11);
  EXPECT_EQ(store.ratOp, RatOp::STORE_RAW);
  EXPECT_EQ(store.arrayBase, 0);
  EXPECT_EQ(store.gpr, 1);
  EXPECT_EQ(store.compMask, 1);
  EXPECT_EQ(store.selects[3], Select::W);
  EXPECT_TRUE(store.mark);
}

TEST(DecodeCf, AFurtherWordHoldsTheBuffersIndexModes) {
  // In an ordinary clause these bits would be an address and a count. Here they hold index modes
  // of two bits each, from bit 4 for the first to bit 10 for the fourth, so addr and count must
  // come back as 0.
  const CfAlu inst = DecodeCfAlu({3u << 10 | 1u << 4 | 5u << 22, 12u << 26 | 9u << 2 | 1u << 18}, SCGEN_MARB);
  EXPECT_EQ(inst.op, AluCfOp::ALU_EXT);
  EXPECT_EQ(inst.windows[0].buffer, 5);
  EXPECT_EQ(inst.windows[0].line, 9);
  EXPECT_EQ(inst.indexModes[0], 1);
  EXPECT_EQ(inst.indexModes[3], 3);
  EXPECT_EQ(inst.addr, 0u);
  EXPECT_EQ(inst.count, 0);
}

TEST(DecodeAlu, SourcesCountAlikeInBothLayouts) {
  const struct {
    uint32_t field;
    ChipGeneration generation;
    // The number after both layouts are brought together: on SCGEN_MARB 300 becomes 300 + 512 =
    // 812, while 200 and 320 stay as they are, as does 300 on SCGEN_DOVR.
    int select;
  } cases[] = {{300, SCGEN_MARB, 812}, {300, SCGEN_DOVR, 300}, {256, SCGEN_QUEN, kWindow2},
               {320, SCGEN_MARB, 320}, {481, SCGEN_MARB, 993}, {200, SCGEN_MARB, 200}};
  for (const auto& it : cases) {
    EXPECT_EQ(DecodeAlu({it.field, 0}, it.generation).sources[0].select, it.select);
    EXPECT_EQ(DecodeAlu({it.field << 13, 0}, it.generation).sources[1].select, it.select);
    // The third source needs an operation with three operands, hence opcode 20 at bit 13.
    EXPECT_EQ(DecodeAlu({0, it.field | 20u << 13}, it.generation).sources[2].select, it.select);
  }
}

TEST(DecodeAlu, OpcodesOfEachGeneration) {
  const auto op2 = [](uint32_t opcode, ChipGeneration generation) {
    return DecodeAlu({0, opcode << (generation == SCGEN_DOVR ? 8 : 7)}, generation);
  };
  EXPECT_TRUE(op2(112, SCGEN_DOVR).Is(Op2::ASHR));
  EXPECT_TRUE(op2(112, SCGEN_SELK).Is(Op2::ASHR));
  EXPECT_TRUE(op2(21, SCGEN_MARB).Is(Op2::ASHR));
  EXPECT_TRUE(op2(204, SCGEN_QUEN).Is(Op2::MOVA_INT));
  EXPECT_TRUE(op2(90, SCGEN_DOVR).Is(Op2::None));
  EXPECT_FALSE(op2(90, SCGEN_DOVR).hasUnknownOp);
  EXPECT_TRUE(op2(227, SCGEN_MARB).hasUnknownOp);
  EXPECT_TRUE(DecodeAlu({0, 16u << 13}, SCGEN_SELK).Is(Op3::MULADD));
  EXPECT_TRUE(DecodeAlu({0, 20u << 13}, SCGEN_MARB).Is(Op3::MULADD));
  EXPECT_TRUE(DecodeAlu({0, 7u << 13}, SCGEN_MARB).Is(Op3::FMA));
}

TEST(DecodeAlu, LdsOperationsSpreadTheirOffset) {
  // Bit i of the offset sits at kBits[i]. Some of these places hold clamp (bit 31 of word1) or a
  // negate flag (bits 12 and 25 of word0) in other operations.
  constexpr CodeWord kBits[] = {{0, 1u << 27}, {0, 1u << 12}, {0, 1u << 28},
                                {0, 1u << 31}, {1u << 12, 0}, {1u << 25, 0}};
  for (int i = 0; i < 6; ++i) {
    const AluInst inst = DecodeAlu({kBits[i].word0, kBits[i].word1 | 17u << 13 | 50u << 21}, SCGEN_MARB);
    EXPECT_EQ(inst.ldsOffset, 1 << i);
    EXPECT_EQ(inst.ldsOp, DsOp::READ_RET);
    // The flags must stay clear, or an offset of 8 would also read as a clamp.
    EXPECT_FALSE(inst.writeMask || inst.clamp || inst.sources[0].negate || inst.sources[1].negate);
  }
}

TEST(DecodeFetch, OpcodesWithoutAnOperation) {
  EXPECT_EQ(DecodeTex({14, 0, 0}, SCGEN_MARB).op, TexOp::GET_BUFFER_RESINFO);
  EXPECT_EQ(DecodeTex({15, 0, 0}, SCGEN_MARB).op, TexOp::None);
  EXPECT_EQ(DecodeTex({15, 0, 0}, SCGEN_DOVR).op, TexOp::FETCH4);
  EXPECT_EQ(DecodeVtx({5, 0, 0}, SCGEN_MARB).op, VtxOp::None);
  EXPECT_EQ(DecodeVtx({5, 0, 0}, SCGEN_DOVR).op, static_cast<VtxOp>(5));
  EXPECT_EQ(DecodeMemRead({2 | 7u << 8, 0, 0}, SCGEN_MARB).op, MemOp::None);
  EXPECT_EQ(DecodeGds({2 | 4u << 8, 20u << 9, 0}).op, MemOp::GDS);
  // A share operation without a name leaves op at GDS and empties dsOp alone.
  EXPECT_EQ(DecodeGds({2 | 4u << 8, 20u << 9, 0}).dsOp, DsOp::None);
  EXPECT_TRUE(DecodeGds({2 | 7u << 8, 0, 0}).hasUnknownOp);
}

}  // namespace
