// Damaged texts and streams are read to their end, whatever they say.
#include <gtest/gtest.h>

#include "ilc/kivil/macros.h"
#include "ilc/kivil/program_reader.h"
#include "ilc/text.h"

using namespace ilc::kivil;

namespace {

// The program must be free of faults, because the first test asserts that before it starts
// damaging it. It mixes a macro with its call, declarations, an indexed source inside another
// index, modifiers and nested control flow, so that a damaged word can fall into many kinds of
// statement.
const char* const kProgram = R"(mdef(3)_out(1)_in(2)
mul out0, in0, in1
mend
il_cs_2_0
;comment
dcl_immed_cbcount = 2 0x3f800000 7
dcl_literal l0, 1, 2, 3, 4
dcl_num_thread_per_group 64, 2, 1
dcl_function_table_id(2) = { 1, 2, 3 }
dcl_arena_uav_id(1)
dcl_raw_uav_id(2)
uav_add_arena_id(1) r0, r1
uav_raw_load_ext_indirect_untyped_stride(4)_id(2) r0, r1, r2
sample_ext_resource(1)_sampler(2)_resourcetype(2d)_aoffimmi(1, 2, 3) r0, r1.xy, r2.x, r3.x
mov x2[r1.y+3].xy__, v[cb1[r3.x+2].x+2][7]_neg(x)
mcall(3)(r0),(r1, r2_abs)
switch r0.x
case 2
  if_logicalnz r1
    break
  endif
default
  call 7
endswitch
read_other_mask(7)_disable_row(3) r0, r1
endmain
func 7
ret_logicalz r3
ret
end
)";

// Reads all that can be read, and asks each statement whether it makes sense.
void readAll(const std::vector<uint32_t>& tokens) {
  // A copy of the right size shows reads beyond the end.
  const std::vector<uint32_t> exact(tokens.begin(), tokens.end());
  TokenReader reader(exact.data(), exact.size());
  Statement statement;
  // Reading starts at each word and not only where statements begin, so operands and literals are
  // also taken for opcodes.
  for (size_t position = 0; position < exact.size(); ++position)
    if (const auto next = reader.read(position, statement)) {
      findInvalidField(statement);
      std::vector<uint32_t> copy;
      if (info(statement.opcode).operands[0] != 'T') write(statement, copy);
    }
  textOf(exact);
  expandMacros(exact.data(), exact.size());
  try {
    // A ProgramFault is an accepted outcome for a damaged stream, so it is swallowed. Another
    // exception would escape and fail the test.
    ProgramReader program(exact.data(), exact.size(), {});
    while (program.next(statement)) continue;
  } catch (const ProgramFault&) {
  }
}

}  // namespace

TEST(Damaged, Streams) {
  ASSERT_EQ(faultsOf(kProgram), "");
  const std::vector<uint32_t> tokens = tokensOf(kProgram);
  for (size_t length = 0; length < tokens.size(); ++length)
    readAll({tokens.begin(), tokens.begin() + length});
  for (size_t i = 0; i < tokens.size(); ++i) {
    // A fresh copy for each i keeps the damage to one word at a time.
    std::vector<uint32_t> damaged = tokens;
    for (int bit = 0; bit < 32; ++bit) {
      // The shift binds tighter than the exclusive or, and the flip starts from the intact word,
      // so exactly one bit differs.
      damaged[i] = tokens[i] ^ 1u << bit;
      readAll(damaged);
    }
    for (const uint32_t word : {0u, ~0u, 0x7FFFFFFFu, 347u, 314u, 15u}) {
      damaged[i] = word;
      readAll(damaged);
    }
  }
}

TEST(Damaged, Texts) {
  const std::string text = kProgram;
  for (size_t i = 0; i < text.size(); ++i) {
    readAll(tokensOf(text.substr(0, i)));
    readAll(tokensOf(text.substr(0, i) + text.substr(i + 1)));
    // The length is given because the list holds a zero character, at which the string would
    // otherwise end after four.
    for (const char c : std::string("_(.9\0\xFF", 6)) {
      std::string damaged = text;
      damaged[i] = c;
      readAll(tokensOf(damaged));
    }
  }
}

TEST(Damaged, DeepNestingIsAnError) {
  std::string text = "mov r0, ";
  for (int depth = 0; depth < 100000; ++depth) text += "x0[";
  EXPECT_NE(faultsOf(text + "r1.x"), "");
  // Each index register has one of its own.
  std::vector<uint32_t> tokens(100000, 4u << 16 | 2u << 23);
  // The first word is the opcode and the rest are register words that each ask for another, so the
  // stream ends before the nesting does.
  tokens[0] = il_mov;
  Statement statement;
  EXPECT_FALSE(TokenReader(tokens.data(), tokens.size()).read(0, statement));
}
