/*
 * Checks what single instructions do and know: reading and replacing sources and results, copying,
 * input widths, masks, and the encoding and denormal rules of vector operations. Most tests parse
 * one-block programs through Insts, change an instruction and compare its printed text, or walk a
 * table of texts with the answers wanted. The last tests derive the denormal tables from a small
 * model with one setting for the output and one for the inputs.
 */
#include <gtest/gtest.h>

#include "sc/ir/builder.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/opt/cfg_passes.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// Some instructions, in the order of their text, and what they look like.
struct Insts {
  explicit Insts(const std::string& text) {
    // The text needs no block header, as it becomes the body of B0.
    ParseIR(*c.get(), "B0\n" + text);
    for (SCInst* inst : c->cfg->blocks.First()->insts) all.push_back(inst);
  }
  SCInst* operator[](size_t i) { return all[i]; }

  TestCompiler c;
  std::vector<SCInst*> all;
};

TEST(ScInst, ReadingASourceThatIsntThereChangesNothing) {
  Insts i("vt1 = v_mov_b32 vt0");
  EXPECT_EQ(i[0]->GetSrcOperand(5), nullptr);
  // An index past the end gives null or 0 and must not make the lists longer.
  EXPECT_EQ(i[0]->GetSrcSize(5), 0);
  EXPECT_EQ(i[0]->NumSrcs(), 1u);
  EXPECT_EQ(i[0]->GetDstOperand(3), nullptr);
  EXPECT_EQ(i[0]->NumDsts(), 1u);
}

TEST(ScInst, TakesPiecesOfImmediates) {
  struct Case {
    uint64_t immed;
    // Where the piece starts and how many bytes of it are wanted.
    uint16_t size, from, wanted;
    uint64_t piece;
  };
  // Taking 2 bytes from byte 4 of 0x1122334455667788 shifts by 32 bits to 0x11223344 and keeps
  // 0x3344. In the last case byte 12 lies behind the 8 bytes, which gives 0.
  const Case cases[] = {
      {0x1122334455667788, 8, 4, 4, 0x11223344},
      {0x1122334455667788, 8, 4, 2, 0x3344},
      {0x1122334455667788, 8, 0, 4, 0x55667788},
      {0x11223344, 4, 1, 2, 0x2233},
      {0x11223344, 4, 3, 1, 0x11},
      {0x1122, 2, 1, 1, 0x11},
      {0x1122334455667788, 8, 12, 4, 0},
  };
  Insts i("vt1 = v_mov_b32 vt0");
  for (const Case& test : cases) {
    SCOperand immed(SCOPND_IMMED, 0, test.size);
    immed.SetImmed(test.immed);
    i[0]->SetSrcOperandSublocSize(0, &immed, test.from, test.wanted);
    EXPECT_EQ(i[0]->GetSrcImmed(0), test.piece);
    // The piece is stored as an immediate of its own, so no offset into the old one is left
    // behind.
    EXPECT_EQ(i[0]->GetSrcSize(0), 4);
    EXPECT_EQ(i[0]->GetSrcSubLoc(0), 0);
  }
}

TEST(ScInst, WidensAnImmediateAsTheRegisterThatItReplaces) {
  for (const SCExtendType extend : {SCEXTEND_ZERO, SCEXTEND_SIGN}) {
    Insts i("vt1 = v_add_i32 vt0[1:1], vt2");
    i[0]->AsSCInstVectorAlu()->SetSrcExtend(0, extend);
    SCOperand immed(SCOPND_IMMED, 0, 4);
    immed.SetImmed(0x1122f344);
    // The source keeps its byte position and its extension when the operand is replaced. Byte 1 of
    // 0x1122f344 is 0xf3, and folding widens it to 0xfffffff3 with the sign or to 0xf3 without.
    i[0]->ReplaceSrcOperand(0, &immed);
    FoldImmediateModifier(i[0], 0);
    EXPECT_EQ(i[0]->GetSrcImmed(0), extend == SCEXTEND_SIGN ? 0xfffffff3 : 0xf3);
  }
}

TEST(ScInst, ImmediatesBelongToOneSource) {
  Insts i("vt1 = v_sub_i32 #1, #2");
  SCOperand* first = i[0]->GetSrcOperand(0);
  SCOperand* second = i[0]->GetSrcOperand(1);
  // The source takes the value and not the operand. So first still holds 1 for the next line, and
  // the later change of source 0 to -1 leaves second at 2.
  i[0]->SetSrcOperand(0, second);
  i[0]->SetSrcOperand(1, first);
  EXPECT_EQ(ToText(*i[0]), "vt1 = v_sub_i32 #2, #1");
  i[0]->SetSrcImmed(0, -1);
  EXPECT_EQ(i[0]->GetSrcImmed(0), 0xffffffffu);
  EXPECT_EQ(second->Immed(), 2u);
}

TEST(ScInst, ModifiersMoveWithTheirSources) {
  Insts i("vt1 = v_fma_f32 -vt2, |vt3|, -|vt4|");
  // There is no source 7, so nothing happens.
  i[0]->RemoveSrcOperand(7);
  // What stood behind the removed source moves up together with its minus and bars.
  i[0]->RemoveSrcOperand(1);
  EXPECT_EQ(ToText(*i[0]), "vt1 = v_fma_f32 -vt2, -|vt4|");
  i[0]->RemoveSrcOperand(0);
  EXPECT_EQ(ToText(*i[0]), "vt1 = v_fma_f32 -|vt4|");
  // Slot 1 held -|vt4| a moment ago, yet a source that is put there anew starts without modifiers.
  i[0]->SetSrcOperand(1, i[0]->Dst());
  EXPECT_EQ(ToText(*i[0]), "vt1 = v_fma_f32 -|vt4|, vt1");
}

TEST(ScInst, TakesOverAResultWithItsReaders) {
  Insts i(R"(
    vt1, b1 = v_add_i32 vt0, #1
    vt2 = v_mov_b32 vt1
    vt3 = v_mov_b32 b1[0:4]
    vt4 = v_mul_lo_u32 vt0, #3
  )");
  // An operand has one definition, so the add loses vt1 and readers of vt1 now find the
  // multiplication. The add keeps an empty slot in its place, as its carry must remain result 1.
  i[3]->SetDstOperand(0, i[0]->GetDstOperand(0));
  EXPECT_EQ(i[1]->GetSrcDef(0), i[3]);
  EXPECT_EQ(ToText(*i[0]), "_, b1 = v_add_i32 vt0, #1");
  EXPECT_EQ(i[0]->GetCarryOutIndex(), 1);

  // Setting result 2 leaves a gap at 1. The add has now lost both results, and empty slots at the
  // end don't count.
  i[3]->SetDstOperand(2, i[0]->GetDstOperand(1));
  EXPECT_EQ(i[2]->GetSrcDef(0), i[3]);
  EXPECT_EQ(ToText(*i[3]), "vt1, _, b1 = v_mul_lo_u32 vt0, #3");
  EXPECT_EQ(i[0]->NumDsts(), 0u);
}

TEST(ScInst, LeavesOperandsOfTheTableAlone) {
  Insts i("vt1 = v_mov_b32 v7");
  SCOperand* v7 = i[0]->GetSrcOperand(0);
  const SCInst* table = v7->Def();
  ASSERT_TRUE(table->Is(op::sc_opnd_table));
  SCInst* inst = MakeSCInst(i.c, op::v_mov_b32);
  // v7 is defined by the table and shared by its readers, so using it as a result mustn't change
  // its definition.
  inst->SetDstOperand(0, v7);
  EXPECT_EQ(v7->Def(), table);

  // The instruction gets an operand of its own here instead of changing the shared v7, which the
  // parsed move goes on reading.
  inst->SetDstReg(0, SCREG_V_FIX, 8);
  EXPECT_EQ(ToText(*inst), "v8 = v_mov_b32");
  EXPECT_EQ(ToText(*i[0]), "vt1 = v_mov_b32 v7");
  const SCOperand* v8 = inst->Dst();
  inst->SetDstReg(0, SCREG_V_FIX, 9);
  EXPECT_EQ(inst->Dst(), v8) << "its own operand changes for all readers";
}

TEST(ScOperandTable, HandsOutOneOperandForEachRegister) {
  TestCompiler c;
  auto* table = static_cast<SCInstOperandTable*>(MakeSCInst(c, op::sc_opnd_table));
  SCOperand* vt5 = table->FindOrCreateOperand(SCREG_VTEMP, 5, 4);
  // Kind and number decide which operand is found. The size doesn't, and that of the first request
  // stays.
  EXPECT_EQ(table->FindOrCreateOperand(SCREG_VTEMP, 5, 8), vt5);
  EXPECT_EQ(vt5->size, 4);
  EXPECT_EQ(vt5->Def(), table);
  EXPECT_NE(table->FindOrCreateOperand(SCREG_STEMP, 5, 4), vt5);
  // Immediates are told apart by their value.
  SCOperand* seven = table->FindOrCreateOperand(SCOPND_IMMED, 0, 4, 7);
  EXPECT_EQ(table->FindOrCreateOperand(SCOPND_IMMED, 0, 4, 7), seven);
  EXPECT_NE(table->FindOrCreateOperand(SCOPND_IMMED, 0, 4, 8), seven);
  EXPECT_EQ(seven->Immed(), 7u);
}

TEST(ScInst, CopiesDoTheSame) {
  const char* text = "vt1, b1 = v_add_i32 vt0[4:4], #5 {clamp, no_merge}";
  Insts i(text);
  // Duplicate takes the opcode and the modifiers without operands. Clone also takes the sources
  // but makes new results, vt2 and b2 here.
  EXPECT_EQ(ToText(*i[0]->Duplicate(&i.c->irArena, i.c)), "v_add_i32 {clamp, no_merge}");
  EXPECT_EQ(ToText(*i[0]->Clone(&i.c->irArena, i.c)), "vt2, b2 = v_add_i32 vt0[4:4], #5 {clamp, no_merge}");
  // Before SSA a register may be written more than once, so this copy names the same registers. It
  // still has operand objects of its own, defined by the copy.
  SCInst* copy = i[0]->CloneBeforeSSA(&i.c->irArena, i.c);
  EXPECT_EQ(ToText(*copy), text);
  EXPECT_NE(copy->Dst(), i[0]->Dst());
  EXPECT_EQ(copy->Dst()->Def(), copy);

  // What orders memory and waves counts as well.
  for (const char* ordered :
       {"buffer_load_dword {scope system, order acquire}", "ds_gws_init {wave_sync 3}"}) {
    Insts other(ordered);
    EXPECT_EQ(ToText(*other[0]->Duplicate(&other.c->irArena, other.c)), ordered);
  }
  // An operand table can't be duplicated.
  EXPECT_EQ(MakeSCInst(i.c, op::sc_opnd_table)->Duplicate(&i.c->irArena, i.c), nullptr);
}

TEST(ScInst, KnowsHowMuchItReads) {
  struct Case {
    const char* text;
    // Bytes read by the sources in turn, starting with source 0.
    std::vector<uint32_t> widths;
  };
  // The 24-bit factors read 3 bytes. The address of a buffer access has 4 bytes for the offset,
  // which is on by default, and 4 more with an index: 4, 8 with idxen, 0 with no offen. With
  // addr64 it is 8.
  const Case cases[] = {
      {"v_mad_u32_u24", {3, 3, 4, 0, 4, 4}},
      {"ds_write_b8", {4, 1}},
      {"exp", {4, 4, 4, 4}},
      {"buffer_load_dword", {4, 0}},
      {"buffer_load_dword {idxen}", {8}},
      {"buffer_load_dword {no offen}", {0}},
      {"buffer_store_dword {addr64}", {8, 4}},
  };
  for (const Case& test : cases) {
    Insts i(test.text);
    for (uint32_t src = 0; src < test.widths.size(); ++src)
      EXPECT_EQ(i[0]->GetInputWidth(src), test.widths[src]) << test.text << " " << src;
  }
}

TEST(ScInst, FindsWhatRunsBeforeIt) {
  TestCompiler c;
  ParseIR(*c.get(), R"(
    B0 -> B1
      vt1 = v_mov_b32 #1
    B1 -> B2
    B2 -> B3
      vt2 = phi vt1
    B3
      vt3 = phi vt2
      vt4 = v_mov_b32 vt3
      vt5 = v_mov_b32 vt4
  )");
  SCInst* vt5 = c->cfg->blocks.Last()->insts.Last();
  SCInst* vt4 = vt5->PrevInstInLayout();
  EXPECT_EQ(ToText(*vt4), "vt4 = v_mov_b32 vt3");
  // The way back skips the phis vt3 and vt2 and the empty block B1, and ends with null at the
  // start of the program.
  SCInst* vt1 = vt4->PrevInstInLayout();
  ASSERT_NE(vt1, nullptr);
  EXPECT_EQ(ToText(*vt1), "vt1 = v_mov_b32 #1");
  EXPECT_EQ(vt1->PrevInstInLayout(), nullptr);
}

TEST(ScInst, KnowsMasksAndConditionCodes) {
  struct Case {
    const char* text;
    bool readsVcc, writesVcc, outputBool;
    int inputBool;  // which source is a mask, -1 for none
  };
  // An addition without a second result writes VCC unseen. Naming b1 as the carry keeps VCC
  // untouched, and naming vcc makes the write explicit.
  const Case cases[] = {
      {"vt1 = v_add_i32 vt2, vt3", false, true, false, -1},
      {"vt1, b1 = v_add_i32 vt2, vt3", false, false, false, -1},
      {"vt1, vcc = v_add_i32 vt2, vt3", false, true, false, -1},
      {"vt1 = v_addc_u32 vt2, vt3, vcc", true, true, false, 2},
      {"vt1 = v_cndmask_b32 b1, vt2, vt3", false, false, false, 0},
      {"vt1 = v_div_fmas_f32 vt1, vt2, vt3, b1", false, false, false, 3},
      {"b1 = v_cmp_f32.lt vt2, vt3", false, false, true, -1},
      {"b1 = s_and_b64 b1, b2", false, false, true, 1},
      {"killz b1", false, false, false, 0},
  };
  for (const Case& test : cases) {
    Insts i(test.text);
    EXPECT_EQ(i[0]->ReadsVCC(), test.readsVcc) << test.text;
    EXPECT_EQ(i[0]->WritesVCC(), test.writesVcc) << test.text;
    EXPECT_EQ(i[0]->OutputBool(), test.outputBool) << test.text;
    // The table can name one mask source, so s_and_b64, both of whose sources are masks, is
    // handled here for source 0.
    for (uint32_t src = 0; src < i[0]->NumSrcs(); ++src)
      EXPECT_EQ(i[0]->InputBool(src),
                static_cast<int>(src) == test.inputBool || (i[0]->Is(op::s_and_b64) && src == 0))
          << test.text << " " << src;
  }
}

TEST(ScInst, TellsMovesCompareSamplingAndRestrictedOnes) {
  Insts i(R"(
    vt1 = v_mov_b32 vt0
    vt2 = v_mov_b32 vt0 {clamp}
    vt3:8 = merge vt1, vt2
    vt4 = merge vt1
    st1 = v_readfirstlane_b32 vt1
    vt5 = image_sample_c_lz
    vt6 = image_sample_cd
    vt7 = buffer_load_dword
  )");
  // A plain move and a merge of a single source cost nothing, as they can turn into no code at
  // all. A clamp or a second source makes them real work.
  EXPECT_EQ(i[0]->TimeCost(), 0u);
  EXPECT_EQ(i[1]->TimeCost(), 1u);
  EXPECT_EQ(i[2]->TimeCost(), 1u);
  EXPECT_EQ(i[3]->TimeCost(), 0u);
  EXPECT_EQ(i[7]->TimeCost(), 100u);
  // Which lane is first depends on EXEC. Once the instruction is marked uniform, it no longer
  // matters which lane is read.
  EXPECT_TRUE(i[4]->IsOptRestrictedByExecMask());
  i[4]->Set(SCINST_UNIFORM);
  EXPECT_FALSE(i[4]->IsOptRestrictedByExecMask());
  EXPECT_TRUE(i[5]->ResourceSampleC());
  // The cd in this name isn't the c that stands for a comparison.
  EXPECT_FALSE(i[6]->ResourceSampleC());
}

// ---- vector operations ----

TEST(ScInstVectorAlu, SaysWhenItNeedsTheLongEncoding) {
  struct Case {
    const char* text;
    bool modifiers, masks;
  };
  // A minus, bars or a clamp ask for the long encoding, but not where the instruction works on
  // part of a register, as with {dst_width 2} or vt3[0:2]. A mask asks for it unless it is VCC.
  // v_fma_f32 answers yes to both without having either.
  const Case cases[] = {
      {"vt1 = v_add_f32 vt2, vt3", false, false},
      {"vt1 = v_add_f32 -vt2, vt3", true, false},
      {"vt1 = v_add_f32 vt2, vt3 {clamp}", true, false},
      {"vt1 = v_add_f32 -vt2, vt3 {dst_width 2}", false, false},
      {"vt1 = v_add_f32 -vt2, vt3[0:2]", false, false},
      {"vt1, b1 = v_add_i32 vt2, vt3", false, true},
      {"vt1, vcc = v_add_i32 vt2, vt3", false, false},
      {"vt1, vcc = v_addc_u32 vt2, vt3, b1", false, true},
      {"vt1 = v_cndmask_b32 vcc, vt2, |vt3|", true, false},
      {"vcc = v_cmp_f32.lt vt2, vt3 {clamp}", false, false},
      {"b1 = v_cmp_f32.lt vt2, |vt3|", true, true},
      {"vt1 = v_fma_f32 vt2, vt3, vt4", true, true},
      {"vt1:8 = v_mov_b64 vt2:8", false, true},
      {"vt1 = v_interp_p2_f32 param0, -vt2, vt3", true, false},
  };
  for (const Case& test : cases) {
    Insts i(test.text);
    const SCInstVectorAlu* alu = i[0]->AsSCInstVectorAlu();
    EXPECT_EQ(alu->ModifiersForceVop3(), test.modifiers) << test.text;
    EXPECT_EQ(alu->NonVccBoolsForceVop3(), test.masks) << test.text;
  }
}

TEST(ScInstVectorAlu, WidensNarrowSources) {
  Insts i("vt1 = v_add_f32 vt2[2:4], vt3[0:2]");
  SCInstVectorAlu* alu = i[0]->AsSCInstVectorAlu();
  EXPECT_EQ(alu->GetSrcExtend(0), SCEXTEND_ZERO);
  alu->SetSrcExtend(0, SCEXTEND_SIGN);
  // vt2[2:4] already has the 4 bytes that the input reads, so there is nothing to widen and the
  // request is ignored. The two bytes of vt3[0:2] do take the sign.
  EXPECT_EQ(alu->GetSrcExtend(0), SCEXTEND_ZERO) << "it isn't narrower than the input";
  alu->SetSrcExtend(1, SCEXTEND_SIGN);
  EXPECT_EQ(alu->GetSrcExtend(1), SCEXTEND_SIGN);
  alu->SetSrcExtend(1, SCEXTEND_ZERO);
  EXPECT_EQ(alu->GetSrcExtend(1), SCEXTEND_ZERO);
}

TEST(ScInstVectorAlu, ShortEncodingsWantVectorRegisters) {
  struct Case {
    const char* text;
    bool forced;
  };
  // The last source of an addition or a select must be a vector register. An ordinary comparison
  // is content with one on either side, as its sources can change places, and st3 with #1 has
  // none. A class comparison can't be turned around, so #1 as source 1 forces the long form.
  const Case cases[] = {
      {"vt1 = v_add_f32 #1, vt3", false},          {"vt1 = v_add_f32 vt2, st3", true},
      {"vt1 = v_cndmask_b32 vcc, #1, vt3", false}, {"vt1 = v_cndmask_b32 vcc, vt1, st3", true},
      {"vcc = v_cmp_f32.lt #1, vt3", false},       {"vcc = v_cmp_f32.lt vt3, #1", false},
      {"vcc = v_cmp_f32.lt st3, #1", true},        {"vcc = v_cmp_class_f32 vt3, #1", true},
  };
  for (const Case& test : cases) {
    Insts i(test.text);
    EXPECT_EQ(i[0]->AsSCInstVectorAlu()->NonVRegsForceVop3(*i.c->target), test.forced) << test.text;
  }
}

TEST(ScInstVectorAlu, TakesDenormalModesFromTheCompile) {
  // Makes a fresh instruction, so the mode seen is the one that the compile hands out. Names give
  // the output first: the conversion from 32 to 64 bits keeps its output and flushes its input.
  const auto modeOf = [](TargetChip chip, SCOpcode opcode) {
    TestCompiler c(chip);
    return MakeSCInst(c, opcode)->AsSCInstVectorAlu()->denormMode;
  };
  // By default only those of 32 bits are flushed.
  EXPECT_EQ(modeOf(SCCHIP_SABREL, op::v_add_f32), DENORM_FLUSH_FLUSH);
  EXPECT_EQ(modeOf(SCCHIP_SABREL, op::v_add_f64), DENORM_KEEP_KEEP);
  EXPECT_EQ(modeOf(SCCHIP_SABREL, op::v_cvt_f64_f32), DENORM_KEEP_FLUSH);
  EXPECT_EQ(modeOf(SCCHIP_SABREL, op::v_cvt_f32_f64), DENORM_FLUSH_KEEP);
  EXPECT_EQ(modeOf(SCCHIP_SABREL, op::v_add_f16), DENORM_ANY_ANY) << "the chip has no mode for them";
  EXPECT_EQ(modeOf(SCCHIP_BRIMMEL, op::v_add_f16), DENORM_KEEP_KEEP);
}

TEST(DenormModifierTraits, TablesFollowFromTheTwoSides) {
  enum { kFlush, kKeep, kAny };
  // Indexed by mode, with the output first and the inputs second. The first row is the unset mode,
  // which has no sides.
  constexpr int kSides[DENORM_COUNT][2] = {{-1, -1},       {kFlush, kFlush}, {kFlush, kKeep}, {kKeep, kFlush},
                                           {kKeep, kKeep}, {kAny, kAny},     {kFlush, kAny},  {kKeep, kAny},
                                           {kAny, kFlush}, {kAny, kKeep}};
  using Traits = DenormModifierTraits;
  const auto modeOf = [&](int out, int in) {
    // Starts behind the unset mode, because sides that can't be joined come in as -1 and would
    // otherwise match it.
    for (int mode = 1; mode < DENORM_COUNT; ++mode)
      if (kSides[mode][0] == out && kSides[mode][1] == in) return mode;
    return -1;
  };
  // A side that may be anything gives way to the other, equal sides stay, and flush against keep
  // has no answer. So FLUSH_ANY with ANY_KEEP makes FLUSH_KEEP.
  const auto both = [](int a, int b) { return a == b || b == kAny ? a : a == kAny ? b : -1; };
  for (int a = 1; a < DENORM_COUNT; ++a) {
    const int out = kSides[a][0], in = kSides[a][1];
    EXPECT_EQ(Traits::dont_care_out[a], modeOf(kAny, in));
    EXPECT_EQ(Traits::dont_care_in[a], modeOf(out, kAny));
    EXPECT_EQ(Traits::dont_care_to_flush[a], modeOf(out == kAny ? kFlush : out, in == kAny ? kFlush : in));
    for (int b = 1; b < DENORM_COUNT; ++b) {
      // This goes one way: b must ask for no more than a grants. FLUSH_FLUSH can stand in for
      // FLUSH_ANY, but not the other way round.
      const bool fits =
          (kSides[b][0] == kAny || kSides[b][0] == out) && (kSides[b][1] == kAny || kSides[b][1] == in);
      EXPECT_EQ(Traits::replaceability[a][b], fits) << a << " " << b;
      EXPECT_EQ(Traits::compatibility[a][b], modeOf(both(out, kSides[b][0]), both(in, kSides[b][1])))
          << a << " " << b;
    }
  }
}

TEST(DenormModifierTraits, JoinsMultiplyAndAdd) {
  using Traits = DenormModifierTraits;
  EXPECT_EQ(Traits::MulAddToMadFCombine(DENORM_UNSET, DENORM_UNSET), DENORM_ANY_ANY);
  // The output comes from the addition. The input joins the flush of the multiplication with the
  // addition's any.
  EXPECT_EQ(Traits::MulAddToMadFCombine(DENORM_KEEP_FLUSH, DENORM_FLUSH_ANY), DENORM_FLUSH_FLUSH);
  EXPECT_EQ(Traits::MulAddToMadFCombine(DENORM_FLUSH_ANY, DENORM_ANY_FLUSH), DENORM_ANY_FLUSH);
  // KEEP_KEEP in either operation rules out joining, even when the other one accepts anything.
  EXPECT_FALSE(Traits::MulAddToMadFMatch(DENORM_KEEP_KEEP, DENORM_ANY_ANY));
  EXPECT_FALSE(Traits::MulAddToMadFMatch(DENORM_FLUSH_FLUSH, DENORM_KEEP_KEEP));
}

}  // namespace
