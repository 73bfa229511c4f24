/*
 * Checks that SCBuilder puts new instructions at the chosen place and that SCSource describes the
 * right bytes and modifiers of an operand. Programs are parsed from text, changed or read through
 * the builder, and compared as printed text.
 */
#include "sc/ir/builder.h"

#include <gtest/gtest.h>

#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

TEST(SCBuilder, WritesInstructionsWhereTheyAreWanted) {
  TestCompiler c;
  ParseIR(*c.get(), R"(
    B0 -> B1, B2
      vt1 = phi
      vt2 = v_div_u32 vt1, vt1
      vt3 = v_mov_b32 vt2
      if_th_bit1 b1
    B1
    B2
  )");
  SCBlock* block = c->cfg->blocks.First();
  SCInst* division = block->insts.First()->Next();
  SCInst* x = block->insts.First();

  SCBuilder b(c);
  // New instructions keep going in before the division, so they stand in the order in which they
  // are made. The nested add is made before the select that uses it.
  b.Before(division);
  SCInst* high = b.vop(op::v_mul_hi_u32, x, 0xcccccccdu);
  SCInst* enough = b.cmp(op::v_cmp_u32, SCCMP_GE, high, x);
  // The select takes over the division's result, so vt3 goes on reading vt2 and the division can
  // be removed afterwards.
  b.into(division->Dst(), op::v_cndmask_b32, enough, high, b.vop(op::v_add_i32, high, 1));
  b.AfterPhis(block).sop(op::s_mov_b64, 1ull << 40);
  b.BeforeCF(block).merge(SCREG_VTEMP, {high, SCSource(x)});
  b.AtEnd(c->cfg->blocks.Last()).run(op::s_endpgm, 0);
  block->Remove(division);

  EXPECT_EQ(ToText(*block), R"(B0 -> B1, B2
  vt1 = phi
  st0:8 = s_mov_b64 #0x10000000000:8
  vt4 = v_mul_hi_u32 vt1, #0xcccccccd
  b2 = v_cmp_u32.ge vt4, vt1
  vt5 = v_add_i32 vt4, #1
  vt2 = v_cndmask_b32 b2, vt4, vt5
  vt3 = v_mov_b32 vt2
  vt6:8 = merge vt4, vt1
  if_th_bit1 b1
)");
  EXPECT_EQ(ToText(*c->cfg->blocks.Last()), "B2 (B0)\n  s_endpgm #0 {no root}\n");
}

TEST(SCBuilder, ReadsPiecesAndModifiedSources) {
  TestCompiler c;
  ParseIR(*c.get(), R"(
    B0
      vt1 = v_add_f32 -|vt2[4:4]|, sext(vt3[0:2])
      vt4 = v_mov_b32 #0x1234567890abcdef:8
  )");
  SCInst* first = c->cfg->blocks.First()->insts.First();
  SCOperand wide(SCREG_VTEMP, 9, 16);
  SCBuilder b(c);
  b.AtEnd(first->block);
  const SCSource taken(first, 0);
  const SCSource immed(first->Next(), 0);
  // Prints the source as the operand of a new instruction and cuts off the mnemonic up to the
  // first space.
  const auto text = [&](const SCSource& source) {
    const std::string whole = ToText(*b.run(op::v_mul_f32, source));
    return whole.substr(whole.find(' ') + 1);
  };
  EXPECT_EQ(text(taken), "-|vt2[4:4]| {no root}");
  EXPECT_EQ(text(-taken), "|vt2[4:4]| {no root}");
  EXPECT_EQ(text((-taken).Abs()), "|vt2[4:4]| {no root}");
  EXPECT_EQ(text(SCSource(first, 1)), "sext(vt3:2) {no root}");
  // Bytes 8 to 15 of the 16, and of those the upper four, start at byte 12.
  EXPECT_EQ(text(SCSource(&wide).Bytes(8, 8).Hi()), "vt9[12:4] {no root}");
  EXPECT_EQ(text(immed.Hi()), "#0x12345678 {no root}");
  // The low half is 0x90abcdef, and its bytes 2 and 3 are 0x90ab.
  EXPECT_EQ(text(immed.Lo().Bytes(2, 2)), "#0x90ab:2 {no root}");
  EXPECT_EQ(text(-2.5f), "#-2.5 {no root}");
  EXPECT_EQ(text(SCSource(-1)), "#-1 {no root}");
}

}  // namespace
