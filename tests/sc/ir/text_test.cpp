/*
 * Turns IR text into a graph and back, and compares the two texts or inspects the graph between
 * them. Most tests go through ExpectReadsAndPrints. Others walk the blocks that ParseIR made, to
 * see regions and the links from operands to definitions, or expect it to throw with a message.
 * The last test goes the other way: it builds instructions directly, prints them and reads them
 * back.
 */
#include <gtest/gtest.h>

#include "sc/ir/builder.h"
#include "sc/ir/inst_fields.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// The text of each line without its indentation, so that tests may indent as they like.
std::string Plain(std::string_view text) {
  // Both searches may find nothing, so they are clamped to the text's end. Lines of spaces alone
  // vanish, which drops the empty first line of a raw string: "\n  B0\n" becomes "B0\n".
  std::string plain;
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find('\n', start), text.size());
    const size_t first = std::min(text.find_first_not_of(' ', start), end);
    if (first < end) plain.append(text.substr(first, end - first)).append("\n");
    start = end + 1;
  }
  return plain;
}

void ExpectReadsAndPrints(const char* text, const char* printed) {
  TestCompiler c;
  EXPECT_EQ(Plain(ToText(*ParseIR(*c.get(), text))), Plain(printed));
}
void ExpectSameText(const char* text) { ExpectReadsAndPrints(text, text); }

TEST(ScIrText, GraphsAreReadAsTheyWerePrinted) {
  // The numbers here are ones that a careless printer would lose: an infinity of eight bytes, the
  // smallest denormal float and the sign of a negative zero. A size of four bytes goes unwritten,
  // others follow a colon. vt6[4:4] is the upper half of the eight bytes that merge made.
  ExpectSameText(R"(
    main:
    B0 -> B1
      vt1 = init_opnd
      st4:16 = init_opnd
      b1 = v_cmp_u32.eq vt1, #0
      vcc = s_mov_b64 b1
    B1 (B0) -> B2, B3  if exit B4
      if_th_bit1 b1
    B2 (B1) -> B4
      vt2 = v_add_i32 vt1, #1
      vt3 = buffer_load_dword vt2, st4:16, #0, uav0 {offset 16, glc, scope system, order acquire}
    B3 (B1) -> B4
      vt4 = v_mul_f32 -|vt1|, #0.5 {clamp, omod mul2}
    B4 (B2, B3)
      vt5 = phi vt3, vt4
      vt6:8 = merge vt5, vt1
      vt7 = v_mov_b32 vt6[4:4]
      vt8 = v_add_f32 sext(vt7[2:2]), #1e+10 {no_merge}
      vt9:8 = v_add_f64 #0.1:8, #0x7ff0000000000000:8
      vt10 = v_add_f32 #1e-45, #-0.0
      _, b5 = v_add_i32 _, #0x12345678
      buffer_store_dword vt2, vt8, st4:16, #-1, uav0 {no offen}
      uav0 = ds_write_b32 vt2, vt8 {gds, root}
      s_endpgm #0
  )");
}

TEST(ScIrText, RegionsAreReadAsTheyWerePrinted) {
  ExpectSameText(R"(
    main:
    B0 -> B1
    B1 (B0, B6) -> B2  loop footer B6 exit B7, unroll 8
    B2 (B1) -> B4, B3  break_if stay B4
    B3 (B2) -> B7
    B4 (B2) -> B5, B8  if exit B9
    B5 (B4) -> B9  calls func1
    B8 (B4) -> B9 ~> B5
    B9 (B5, B8) -> B6  whole_quad
    B6 (B9) -> B1
    B7 (B3) -> B10
    B10 (B7)
    func1:
    B11 -> B12
    B12 (B11)
  )");
}

TEST(ScIrText, WhatFollowsFromTheRestMayBeLeftOut) {
  // Predecessors are derived from the arrows in the order of the blocks' text, so B2 gets B4, then
  // B7. That order matters, since a phi's sources belong to the predecessors by position.
  ExpectReadsAndPrints(R"(
    B4 -> B2, B7     // a remark
      if_th_bit0 b3
    B7 -> B2
    B2
      vt5 = phi vt3, vt4
  )",
                       R"(
    main:
    B4 -> B2, B7
      if_th_bit0 b3
    B7 (B4) -> B2
    B2 (B4, B7)
      vt5 = phi vt3, vt4
  )");
}

TEST(ScIrText, ReaderBuildsRegions) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1
    B1 -> B2  loop footer B5 exit B6
    B2 -> B3, B4  if exit B4
    B3 -> B4
    B4 -> B5
    B5 -> B1
    B6
  )");
  std::vector<SCBlock*> blocks;
  // Indices below are places in the layout. They equal the block numbers because the text lists B0
  // to B6 in order.
  for (SCBlock* block : cfg->blocks) blocks.push_back(block);
  EXPECT_TRUE(cfg->structured);
  EXPECT_TRUE(blocks[0]->IsMainEntry());
  EXPECT_FALSE(blocks[6]->IsMainExit()) << "the loop's exit lies in the loop";
  EXPECT_TRUE(blocks[1]->IsLoopHeader() && blocks[5]->IsLoopFooter() && blocks[6]->IsPostLoopFooter());
  EXPECT_TRUE(blocks[2]->IsIfHeader() && blocks[4]->IsIfFooter());
  // B3 lies in the if, whose parent is the loop. An if adds nothing to the loop depth, hence 1.
  EXPECT_EQ(blocks[3]->region->parent, blocks[1]->region);
  EXPECT_EQ(blocks[3]->LoopDepth(), 1u);
  EXPECT_EQ(blocks[5]->region, blocks[1]->region);
  EXPECT_EQ(blocks[1]->region->parent, cfg->functions.First());
}

TEST(ScIrText, ReaderFindsTheDefinitionThatReachesAPlace) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1, B2
      uav0 = buffer_store_dword vt1, vt1, st4:16, #0, uav0
    B1 -> B3
      uav0 = buffer_store_dword vt1, vt1, st4:16, #0, uav0
    B2 -> B3
      vt2 = buffer_load_dword vt1, st4:16, #0, uav0
    B3 -> B3, B4
      uav0 = phi uav0, uav0, uav0
      uav0 = buffer_store_dword vt1, vt1, st4:16, #0, uav0
    B4
      vt3 = buffer_load_dword vt1, st4:16, #0, uav0
  )");
  std::vector<SCBlock*> blocks;
  for (SCBlock* block : cfg->blocks) blocks.push_back(block);
  const auto first = [&](int i) { return blocks[static_cast<size_t>(i)]->insts.First(); };
  // Nothing in the text defines uav0 before the first store, so that store reads the table of
  // initial operands. The resource is source 4 of a store and source 3 of a load.
  EXPECT_TRUE(first(0)->GetSrcDef(4)->Is(op::sc_opnd_table));
  EXPECT_EQ(first(1)->GetSrcDef(4), first(0));
  EXPECT_EQ(first(2)->GetSrcDef(3), first(0));
  EXPECT_EQ(first(3)->GetSrcDef(0), first(1));
  // B2 has no store of its own and hands on the one from B0.
  EXPECT_EQ(first(3)->GetSrcDef(1), first(0));
  // The third source comes along B3's edge to itself, so its definition stands behind the phi that
  // reads it.
  EXPECT_EQ(first(3)->GetSrcDef(2), blocks[3]->insts.Last());
  EXPECT_EQ(blocks[3]->insts.Last()->GetSrcDef(4), first(3));
  EXPECT_EQ(first(4)->GetSrcDef(3), blocks[3]->insts.Last());
  // The text uses vt1 to vt3. Temporaries made later must not clash with them.
  EXPECT_EQ(c->NewTemp(SCREG_VTEMP), 4);
}

TEST(ScIrText, ReadersOfOtherDefinitionsSayWhich) {
  // A number behind the quote is needed where the operand reads something else than the definition
  // that reaches it: '0 is the state before the first store, '1 the first store. The plain uav0 in
  // B1 means the second store.
  ExpectSameText(R"(
    main:
    B0 -> B1
      uav0 = buffer_store_dword vt1, vt1, st4:16, #0, uav0
      uav0 = buffer_store_dword vt1, vt1, st4:16, #0, uav0'0
      vt2 = buffer_load_dword vt1, st4:16, #0, uav0'1
      vt3 = buffer_load_dword vt1, st4:16, #0, uav0
    B1 (B0)
      vt4 = buffer_load_dword vt1, st4:16, #0, uav0
      vt5 = buffer_load_dword vt1, st4:16, #0, uav0'1
  )");
}

TEST(ScIrText, ReaderNamesTheLineThatItCantRead) {
  struct Case {
    const char* text;
    const char* message;
  };
  const Case cases[] = {
      {"B0\n vt1 = v_and_b31 vt2", "line 2: no operation is called 'v_and_b31'"},
      {"B0\n vt1 = v_nop", "line 2: no operation is called 'v_nop'"},
      {"B0\n vt1 = v_and_b32 xy2, vt3", "line 2: no operand is called 'xy'"},
      {"B0\n vt1 = v_and_b32 vt2 vt3", "line 2: expected the line's end"},
      {"B0\n vt1 = v_and_b32 |vt2", "line 2: expected '|'"},
      {"B0\n #1 = v_mov_b32 vt2", "line 2: a constant can't be a result"},
      {"B0\n vt1 = v_and_b32 vt2 {glc}", "line 2: this instruction has no field 'glc'"},
      {"B0\n b1 = v_cmp_u32.xx vt2, vt3", "line 2: unknown value xx"},
      {"B0\n s_branch B1", "line 2: no such block: B1"},
      {"B0 -> B1", "line 1: expected a block of this text"},
      {"B0\nB0", "line 2: this block exists"},
      {"B0 -> B2\nB1\nB2 (B1)", "the predecessors of B2 don't lead to it"},
      {"main:\nfunc1:\nB0", "line 2: a function needs a block"},
      {"B0 in B1\nB1", "no region begins with 'B1'"},
      {"B0 red", "line 1: unknown note on a block: red"},
      {"B0 calls func7", "there is no function func7"},
      {" s_endpgm #0", "line 1: an instruction needs a block"},
  };
  // The messages are compared as prefixes, so the reader may add details behind them. A text that
  // is read without complaint fails, too.
  for (const Case& wrong : cases) {
    TestCompiler c;
    try {
      ParseIR(*c.get(), wrong.text);
      ADD_FAILURE() << wrong.text;
    } catch (const std::runtime_error& error) {
      EXPECT_EQ(std::string(error.what()).substr(0, std::strlen(wrong.message)), wrong.message);
    }
  }
}

// ---- every operation ----

template <class T>
void ChangeFields(T& inst) {
  // Each field gets a value that differs from its old one: 0 becomes 1, 1 becomes 2, false becomes
  // true.
  WalkFields(inst, [&](const char*, auto member) {
    auto& field = inst.*member;
    using Field = std::remove_reference_t<decltype(field)>;
    if constexpr (std::is_same_v<Field, bool>)
      field = !field;
    else
      field = static_cast<Field>(field == 1 ? 2 : 1);
  });
}

void ChangeAllFields(SCInst* inst) {
  switch (inst->Class()) {
// The list expands to one case per class. The case casts to the type that holds the class's
// fields, so the cast is valid only under its own label.
#define SC_CLASS(name, fields, ...)            \
  case SCInstClass::name:                      \
    ChangeFields(static_cast<fields&>(*inst)); \
    break;
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
}

TEST(ScIrText, EveryOperationIsReadWithAllItsFields) {
  TestCompiler c;
  c->cfg = c->irArena.New<SCCFG>(c.get());
  SCBlock* block = c->cfg->CreateBlockAtEnd();
  auto* func = c->irArena.New<FuncRegion>(&c->irArena, block, block);
  func->isMain = true;
  c->cfg->functions.Append(func);
  block->region = func;

  SCBuilder b(c);
  b.AtEnd(block);
  SCInst* value = b.vop(op::v_mov_b32, 1);
  uint32_t made = 0;
  for (int32_t i = 0; i < op::kCount; ++i) {
    const auto opcode = static_cast<SCOpcode>(i);
    if (opcode == op::sc_op_unknown || opcode == op::v_nop) {
      EXPECT_EQ(MakeSCInst(c, opcode), nullptr);
      continue;
    }
    // Scalar operations are built by vop as well. The operands needn't suit the operation here,
    // since nothing but reading and printing follows.
    SCInst* inst = b.vop(opcode, value, 7);
    ASSERT_EQ(inst->Opcode(), opcode);
    ChangeAllFields(inst);
    inst->cond = SCCMP_GE;
    inst->Set(SCINST_UNIFORM);
    ++made;
  }
  // Adding or removing an operation changes this number.
  EXPECT_EQ(made, 795u);

  const std::string text = ToText(*c->cfg);
  // A second compiler reads the text, so nothing can come from the first one's state.
  TestCompiler other;
  EXPECT_EQ(ToText(*ParseIR(*other.get(), text)), text);
}

}  // namespace
