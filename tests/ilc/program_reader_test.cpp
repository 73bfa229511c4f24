// The control flow that a translator sees.
#include "ilc/kivil/program_reader.h"

#include <gtest/gtest.h>

#include "ilc/text.h"

using namespace ilc::kivil;

namespace {

std::string lineOf(const Statement& statement) {
  if (statement.opcode == il_end_case) return "end_case\n";
  if (statement.opcode == il_break_switch) return "break_switch\n";
  std::vector<uint32_t> tokens = {0, 0x30200};
  write(statement, tokens);
  const std::string text = textOf(tokens);
  std::string line = text.substr(text.find('\n') + 1);
  if (statement.opcode == il_ret_dyn || statement.opcode == il_endfunc)
    line.insert(line.size() - 1, " " + std::to_string(statement.values.at(0)));
  return line;
}

// The statements' lines, or what is wrong with the program.
std::string readingOf(const std::string& body, ProgramReader::Options options = {}) {
  const std::string program = "il_cs_2_0\n" + body + "end\n";
  EXPECT_EQ(faultsOf(program), "");
  const std::vector<uint32_t> tokens = tokensOf(program);
  std::vector<Statement> statements;
  try {
    ProgramReader reader(tokens.data(), tokens.size(), options);
    for (Statement statement; reader.next(statement);)
      if (statements.size() < 100) statements.push_back(statement);
  } catch (const ProgramFault& fault) {
    return std::string(fault.reason) + " " + std::to_string(fault.value);
  }
  std::string lines;
  for (const Statement& statement : statements) lines += lineOf(statement);
  return lines;
}

}  // namespace

TEST(ProgramReader, PutsFunctionsInPlaceOfCalls) {
  const std::string program = R"(call 1
call_logicalnz r0.x, 2
endmain
func 1
mov r1, r1
call 2
ret
endfunc
func 2
if_logicalz r2
  ret_dyn
  mov r9, r9
endif
mov r2, r2
ret
)";
  EXPECT_EQ(readingOf(program), R"(mov r1, r1
if_logicalz r2
ret_dyn 2
endif
mov r2, r2
endfunc 2
if_logicalnz r0.x
if_logicalz r2
ret_dyn 1
endif
mov r2, r2
endfunc 1
endif
)");
  ProgramReader::Options kept;
  kept.keepCalls = true;
  EXPECT_EQ(readingOf(program, kept), R"(call 1
if_logicalnz r0.x
call 2
endif
endmain
func 1
mov r1, r1
call 2
ret
func 2
if_logicalz r2
ret_dyn 0
endif
mov r2, r2
ret
)");
}

// The steps behind refuse functions that call themselves.
TEST(ProgramReader, KeepsCallsWithoutWhichTheProgramWouldBeEndless) {
  std::string ladder = "call 0\nendmain\n", chain = ladder;
  for (int i = 0; i < 32; ++i) {
    const std::string call = "call " + std::to_string(i + 1) + "\n",
                      function = "func " + std::to_string(i) + "\n";
    chain += function + call + "ret\n";
    if (i < 16) ladder += function + call + call + "ret\n";
  }
  for (const std::string& program : {ladder + "func 16\nmov r1, r1\nret\n", chain + "func 32\nret\n",
                                     std::string("call 1\nendmain\nfunc 1\ncall 1\nret\n")})
    EXPECT_EQ(readingOf(program).find("call"), 0u) << program;
}

TEST(ProgramReader, GivesEachCaseItsStatements) {
  EXPECT_EQ(readingOf(R"(whileloop
switch r0.x
case 1
  mov r1, r1
case 2
  if_logicalz r9
    break
  endif
  mov r2, r2
  break
  mov r3, r3
default
  mov r4, r4
case 5
  continue
endswitch
break_logicalnz r5
endloop
)"),
            R"(whileloop
switch r0.x
case 1
mov r1, r1
if_logicalz r9
break_switch
endif
mov r2, r2
end_case
case 2
if_logicalz r9
break_switch
endif
mov r2, r2
end_case
case 5
continue
end_case
default
mov r4, r4
continue
endswitch
if_logicalnz r5
break
endif
endloop
)");
}

TEST(ProgramReader, SortsManyCases) {
  std::string cases, sorted;
  for (int i = 0; i < 20; ++i)
    cases += "case " + std::to_string((7 * i + 3) % 20) + "\nmov r" + std::to_string(i) + ", r0\nbreak\n";
  for (int i = 0; i < 20; ++i)
    sorted +=
        "case " + std::to_string(i) + "\nmov r" + std::to_string(3 * (i + 17) % 20) + ", r0\nend_case\n";
  EXPECT_EQ(readingOf("switch r0.x\n" + cases + "case 5\nmov r9, r9\nendswitch\n"),
            "switch r0.x\n" + sorted + "endswitch\n");
}

// Only the first hundred statements are shown.
TEST(ProgramReader, GivesManyCasesTheSameStatements) {
  std::string labels, unfolded;
  for (int i = 0; i < 4000; ++i) {
    const std::string label = "case " + std::to_string(i) + "\n";
    labels += (i == 2000 ? "default\n" : "") + label;
    if (i < 33) unfolded += label + "mov r1, r0\nend_case\n";
  }
  EXPECT_EQ(readingOf("switch r0.x\n" + labels + "mov r1, r0\nbreak\nendswitch\n"),
            "switch r0.x\n" + unfolded);
}

TEST(ProgramReader, LeavesOutWhatConstantsExclude) {
  ProgramReader::Options options;
  options.decideConditions = true;
  const std::string definitions = "def c0, 1.0, 2.0, 0.5, 0.0\ndefb b3, 0\n";
  EXPECT_EQ(readingOf(definitions + R"(ifc_relop(lt) c0.x, c0.y_neg(x)
  mov r1, r1
else
  mov r2, r2
endif
ifc_relop(ge) c0.x, c0.y
  ret
endif
ifc_relop(gt) c0.x, c0.y
  ret
endif
ifc_relop(le) c0.y, c0.x
  ret
endif
ifnz b3
  mov r3, r3
endif
ifnz b[a0+3]
  ifc_relop(eq) c0.z_x2, c0.x
    ret
  endif
  mov r4, r4
endif
)",
                      options),
            definitions + "mov r2, r2\nifnz b[a0+3]\nret_dyn 0\nendif\n");

  // The client may give the registers other values.
  options.dropDefinitions = true;
  const std::string condition = "ifnz b3\nmov r3, r3\nendif\n";
  EXPECT_EQ(readingOf(definitions + condition, options), condition);
}

TEST(ProgramReader, JoinsForkPhases) {
  EXPECT_EQ(readingOf(R"(hs_fork_phase 3
mov r1, r1
endphase
hs_fork_phase 3
mov r2, r2
endphase
hs_join_phase 1
endphase
hs_join_phase 1
endphase
)"),
            "hs_fork_phase 3\nmov r1, r1\nmov r2, r2\nendphase\nhs_join_phase 1\nendphase\n"
            "hs_join_phase 1\nendphase\n");
}

TEST(ProgramReader, RefusesBrokenPrograms) {
  std::string cases = "switch r0.x\n";
  for (int i = 0; i < 3000; ++i) cases += "case " + std::to_string(i) + "\nmov r0, r1\n";
  const std::pair<std::string, const char*> programs[] = {
      {"endif\n", "isn't nested"},
      {"hs_fork_phase 1\nhs_join_phase 1\nendphase\nendphase\n", "a phase stands within control flow"},
      {"switch r0.x\nelse\nendswitch\n", "isn't nested"},
      {"if_logicalz r0\nelse\nelse\nendif\n", "an else has no if"},
      {"whileloop\n", "ends within control flow"},
      {"break\n", "a break stands outside"},
      {"switch r0.x\ncontinue\nendswitch\n", "a continue stands outside"},
      {"call 7\n", "There is a call to an undefined label 7"},
      {"endmain\nfunc 1\nret\nfunc 1\nret\n", "Func name appears more than once 1"},
      {"mcall(3)(),()\n", "Macro call should have been expanded 3"},
      {cases + "endswitch\n", "too many statements"},
  };
  for (const auto& [program, reason] : programs) {
    const std::string fault = readingOf(program);
    EXPECT_NE(fault.find(reason), std::string::npos) << fault;
  }
}

TEST(ProgramReader, SamplesWhatDecidesAboutAPixel) {
  EXPECT_EQ(readingOf("kill_stage(1)_sample r4\nkill_stage(1) r4\n"),
            "texld_stage(1)_shadowmode(never) r5, r4\nkill_stage(1) r5\nkill_stage(1) r4\n");
}

// Only a damaged stream has the instruction by which the reader sets up shared registers.
TEST(ProgramReader, KeepsItsOwnInstructionsToItself) {
  const uint32_t tokens[] = {0, 0x30200, il_init_shared_registers_2, il_end};
  ProgramReader reader(tokens, 4, {});
  Statement statement;
  EXPECT_THROW(reader.next(statement), ProgramFault);
}
