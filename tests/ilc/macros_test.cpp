// Macros, inline and as functions.
#include "ilc/kivil/macros.h"

#include <gtest/gtest.h>

#include "ilc/text.h"

using namespace ilc::kivil;

namespace {

MacroExpansion expand(const std::string& program) {
  EXPECT_EQ(faultsOf(program), "");
  const std::vector<uint32_t> tokens = tokensOf(program);
  return expandMacros(tokens.data(), tokens.size());
}

// Two arguments, a temporary, a literal and an index of its own.
const std::string kMacro = R"(
dcl_literal l7, 1, 2, 3, 4
add r5, in0, in1_neg(x)
mov x1[r5.x+2], l7
mul out0, r5, r9
mend
il_cs_2_0
dcl_literal l0, 5, 6, 7, 8
mcall(3)(r1.x___),(r0, r2.y)
mcall(3)(_sat r2),(r1, l0)
end
)";

}  // namespace

TEST(Macros, AreCopiedWithTheirOwnRegisters) {
  EXPECT_EQ(textOf(expand("; about it\nmdef(3)_out(1)_in(2)" + kMacro).tokens), R"(il_cs_2_0
dcl_literal l0, 0x00000005, 0x00000006, 0x00000007, 0x00000008
mov r3, r0
mov r4, r2.y
dcl_literal l1, 0x00000001, 0x00000002, 0x00000003, 0x00000004
add r6, r3, r4_neg(x)
mov x1[r6.x+2], l1
mul r5, r6, r7
mov r1.x___, r5
mov r8, r1
mov r9, l0
dcl_literal l2, 0x00000001, 0x00000002, 0x00000003, 0x00000004
add r11, r8, r9_neg(x)
mov x1[r11.x+2], l2
mul r10, r11, r12
mov_sat r2, r10
endmain
end
)");
}

TEST(Macros, BecomeFunctions) {
  EXPECT_EQ(textOf(expand("mdef(3)_out(1)_in(2)_outline" + kMacro).tokens), R"(il_cs_2_0
dcl_literal l0, 0x00000005, 0x00000006, 0x00000007, 0x00000008
mov r3, r0
mov r4, r2.y
call 1
mov r1.x___, r5
mov r3, r1
mov r4, l0
call 1
mov_sat r2, r5
endmain
func 1
    dcl_literal l1, 0x00000001, 0x00000002, 0x00000003, 0x00000004
    add r6, r3, r4_neg(x)
    mov x1[r6.x+2], l1
    mul r5, r6, r7
    ret_dyn
endfunc
end
)");
}

TEST(Macros, FunctionsAreCopiedWhenTheyReturnAtTheirEnd) {
  const std::string functions = R"(endmain
func 1
    mov r1, r1
ret
endfunc
func 2
    if_logicalz r2
        ret
    endif
    mov r2, r2
ret
endfunc
end
)";
  EXPECT_EQ(textOf(expand("il_cs_2_0\ncall 1\ncall 2\n" + functions).tokens),
            textOf(tokensOf("il_cs_2_0\nmov r1, r1\ncall 2\n" + functions)));
}

TEST(Macros, LeaveCallsWithoutWhichTheProgramWouldBeEndless) {
  std::string program = "il_cs_2_0\ncall 0\nendmain\n";
  for (int i = 0; i < 30; ++i) {
    const std::string call = "call " + std::to_string(i + 1) + "\n";
    program += "func " + std::to_string(i) + "\n" + call + call + "ret\n";
  }
  program += "func 30\nmov r1, r1\nret\nend\n";
  EXPECT_EQ(textOf(expand(program).tokens), textOf(tokensOf(program)));
}

TEST(Macros, KeepEveryInstruction) {
  const std::string program = "il_cs_2_0\ndfma r0, r1, r2, r3\nflat_load_size(dword) r0, r1\nendmain\nend\n";
  EXPECT_EQ(textOf(expand(program).tokens), program);
}

TEST(Macros, FaultsHaveAStatus) {
  const MacroExpansion undefined = expand("il_cs_2_0\nmcall(9)(r0),(r1)\nend\n");
  EXPECT_EQ(undefined.status, MacroExpansion::UndefinedMacro);
  EXPECT_EQ(undefined.macro, 9u);
  EXPECT_NE(textOf(undefined.tokens).find("mcall(9)"), std::string::npos);
  EXPECT_EQ(expand("mdef(1)_out(1)_in(2)\nmend\nil_cs_2_0\nmcall(1)(r0),(r1)\nend\n").status,
            MacroExpansion::WrongCounts);
  EXPECT_EQ(expand("mdef(1)_out(0)_in(0)\nmcall(1)(),()\nmend\nil_cs_2_0\nmcall(1)(),()\nend\n").status,
            MacroExpansion::Broken);
  std::string doubling = "mdef(0)_out(0)_in(0)\nnop\nmend\n";
  for (int i = 1; i < 40; ++i) {
    const std::string call = "mcall(" + std::to_string(i - 1) + ")(),()\n";
    doubling += "mdef(" + std::to_string(i) + ")_out(0)_in(0)\n" + call + call + "mend\n";
  }
  EXPECT_EQ(expand(doubling + "il_cs_2_0\nmcall(39)(),()\nend\n").status, MacroExpansion::Broken);
}
