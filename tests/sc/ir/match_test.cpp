/*
 * Parses an instruction and a pattern into one block and checks what Match() says of them, with
 * flags.ignore naming the differences it should overlook. One table holds pairs that match at once
 * or with the right flags, a second holds pairs that no flags bring together. The last test turns
 * to MatchModifiers(), which compares a single source of each side.
 */
#include <gtest/gtest.h>

#include "sc/ir/parse.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

TEST(ScInstMatch, ComparesWhatAnInstructionDoes) {
  struct Case {
    const char* inst;
    const char* pattern;
    uint32_t mayDiffer;  // the flags that make them match; 0: they match as they are
  };
  // Registers differ in nearly every row and a constant may stand for a register, so operands
  // themselves don't count here. A field counts only where the operation uses it: {offset1 4}
  // needs a flag on ds_write2_b32 but none on ds_write_b32, and the denorm mode matters to
  // v_add_f32 but not to v_mov_b32.
  const Case cases[] = {
      {"vt1 = v_add_i32 vt2, vt3", "vt7 = v_add_i32 vt8, #5", 0},
      {"vt1 = v_add_i32 vt2, vt3", "vt7 = v_sub_i32 vt8, vt9", SCMATCH_OPCODE},
      {"st1 = s_add_i32 st2, st3", "vt7 = v_add_i32 vt8, vt9", 0},  // its scalar twin
      {"b1 = v_cmp_f32.lt vt2, vt3", "b7 = v_cmp_f32.le vt8, vt9", SCMATCH_CONDITION},
      {"vt1 = v_add_f32 vt2, vt3 {clamp}", "vt7 = v_add_f32 vt8, vt9", SCMATCH_CLAMP},
      {"vt1 = v_add_f32 vt2, vt3 {omod mul2}", "vt7 = v_add_f32 vt8, vt9", SCMATCH_OUTPUT_MODIFIER},
      {"vt1 = v_add_f32 vt2, vt3 {round zero}", "vt7 = v_add_f32 vt8, vt9", SCMATCH_ROUND_MODE},
      // The instruction has to do what the pattern wants, not the other way round.
      {"vt1 = v_add_f32 vt2, vt3 {denorm any_any}", "vt7 = v_add_f32 vt8, vt9 {denorm keep_keep}", 0},
      {"vt1 = v_add_f32 vt2, vt3 {denorm keep_keep}", "vt7 = v_add_f32 vt8, vt9 {denorm any_any}",
       SCMATCH_DENORM_MODE},
      {"vt1 = v_mov_b32 vt2 {denorm keep_keep}", "vt7 = v_mov_b32 vt8 {denorm any_any}", 0},
      {"vt1 = v_mov_b32 vt2 {no_merge}", "vt7 = v_mov_b32 vt8", 0},
      {"ds_write_b32 vt1, vt2 {offset 4}", "ds_write_b32 vt7, vt8", SCMATCH_OFFSET},
      {"ds_write2_b32 vt1, vt2, vt3 {offset1 4}", "ds_write2_b32 vt7, vt8, vt9", SCMATCH_OFFSET1},
      {"ds_write_b32 vt1, vt2 {offset1 4}", "ds_write_b32 vt7, vt8", 0},
      {"vt1 = buffer_load_dword vt2 {offset 4, glc}", "vt7 = buffer_load_dword vt8",
       SCMATCH_BUFFER_OFFSET | SCMATCH_GLC},
      {"vt1 = image_load vt2 {unorm}", "vt7 = image_load vt8", SCMATCH_UNORM},
      {"vt1 = image_load vt2 {dmask 3}", "vt7 = image_load vt8", 0},
      {"s_sendmsg #0 {message 2}", "s_sendmsg #0", SCMATCH_MESSAGE},
      {"fence {sync_barrier}", "fence", SCMATCH_BARRIER},
  };
  for (const Case& test : cases) {
    TestCompiler c;
    // Both lines go into B0, which makes the pattern the instruction right after the one under
    // test.
    ParseIR(*c.get(), std::string("B0\n") + test.inst + "\n" + test.pattern);
    const SCInst* inst = c->cfg->blocks.First()->insts.First();
    const SCInst* pattern = inst->Next();
    MatchFlags flags;
    // With fresh flags a row has to match exactly when its mayDiffer is 0, so a flag listed
    // without need fails here.
    EXPECT_EQ(inst->Match(pattern, flags), test.mayDiffer == 0) << test.inst;
    flags.ignore = test.mayDiffer;
    EXPECT_TRUE(inst->Match(pattern, flags)) << test.inst;
  }
}

TEST(ScInstMatch, NothingMakesTheseMatch) {
  // The first row turns the scalar twin from above round: a vector instruction doesn't match a
  // scalar pattern. The next two differ in the number of sources and of results.
  const char* cases[][2] = {
      {"vt1 = v_add_i32 vt2, vt3", "st7 = s_add_i32 st8, st9"},
      {"vt1 = v_add_i32 vt2, vt3", "vt7 = v_add_i32 vt8"},
      {"vt1, b1 = v_add_i32 vt2, vt3", "vt7 = v_add_i32 vt8, vt9"},
      {"vt1 = v_add_f32 vt2, vt3 {no_merge}", "vt7 = v_add_f32 vt8, vt9"},
      {"vt1 = v_mov_b32 vt2 {alloc_copy}", "vt7 = v_mov_b32 vt8"},
      {"vt1 = v_read_other_b32 vt2 {lane row_move}", "vt7 = v_read_other_b32 vt8"},
  };
  for (const auto& test : cases) {
    TestCompiler c;
    ParseIR(*c.get(), std::string("B0\n") + test[0] + "\n" + test[1]);
    const SCInst* inst = c->cfg->blocks.First()->insts.First();
    MatchFlags flags;
    // Every bit is set, so no combination of flags can excuse these differences.
    flags.ignore = ~0u;
    EXPECT_FALSE(inst->Match(inst->Next(), flags)) << test[0];
  }
}

TEST(ScInstMatch, ComparesModifiersOfSources) {
  TestCompiler c;
  ParseIR(*c.get(), R"(
    B0
      vt1 = v_add_f32 -vt2, |vt3|
      vt4 = v_add_f32 |vt3|, vt2
      st1 = s_add_i32 st2, st3
  )");
  const SCInst* inst = c->cfg->blocks.First()->insts.First();
  const SCInst* pattern = inst->Next();
  const SCInst* scalar = pattern->Next();
  MatchFlags flags;
  // Source 1 of inst and source 0 of the pattern are both |vt3|. The next call sets -vt2 against a
  // plain vt2 and has to fail.
  EXPECT_TRUE(inst->MatchModifiers(1, pattern, 0, flags));
  EXPECT_FALSE(inst->MatchModifiers(0, pattern, 1, flags));
  EXPECT_FALSE(scalar->MatchModifiers(0, pattern, 0, flags));
  EXPECT_TRUE(scalar->MatchModifiers(0, pattern, 1, flags));
  // Bit n excuses a differing negation in source n of the pattern, not of the instruction. Bit 1
  // therefore lets -vt2, source 0 of inst, match vt2, source 1 of the pattern, which failed above.
  flags.negate = 1u << 1;  // of the pattern's source 1
  EXPECT_TRUE(inst->MatchModifiers(0, pattern, 1, flags));
}

}  // namespace
