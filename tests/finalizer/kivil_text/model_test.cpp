#include <gtest/gtest.h>

#include "kcl_kivil_text.h"

namespace {

using namespace llvm;

const std::string function(int id, const std::string& name, const std::string& lines = "ret\n") {
  return "func " + std::to_string(id) + " ; " + name + "\n" + lines + "endfunc ; " + name + "\n";
}
const std::string metadata(const std::string& lines) { return ";ARGSTART:&k\n" + lines + ";ARGEND:&k\n"; }

const std::string kProgram =
    "mdef(16383)_out(1)_in(2)\nmov r0, in0\nmend\n"
    "mdef(222)_out(1)_in(2)\nmov r0, in1\nmend\n"
    "il_cs_2_0\ncall 3\n;.L1:here\nendmain\n" +
    function(3, "__OpenCL_first_kernel", "\tcall 7 ; the helper\n;.L1:a\n  ;.L1\n;.L2\n \t\n;.L2:b\nret\n") +
    metadata(";uniqueid:3\n;function:2:7:9\n;memory:local:1\n") +
    metadata(";uniqueid:3\n;memory:local:100\n") + function(7, "helper") +
    metadata(";uniqueid:7\n;function:2:7:3\n;memory:local:10\n") + function(8, "__OpenCL_second_kernel") +
    ";DEBUGSTART: x\n;DIE 1\n \n;DEBUGEND and more\n;DEBUGSTART\n;DEBUGEND\n"
    ";#DATASTART:Hardware:24\n;#int 4:8:4:1:2\n;#float:x\n;#DATAEND:24\n"
    ";#DATASTART:16\n;#int:1\n;#DATAEND\nend\n";

TEST(CompUnit, KnowsWhatItsTextHolds) {
  const CompUnit unit(kProgram);
  ASSERT_EQ(unit.syntaxError(), "");

  ASSERT_EQ(unit.getNumKernels(), 2u);
  EXPECT_EQ(unit.getKernelName(1), "__OpenCL_second_kernel");
  EXPECT_EQ(unit.getKernelMDStruct(0).localSize, 11u);  // of the first block with its id, and of its callee
  EXPECT_EQ(unit.getKernelMDStruct(1).localSize, 0u);
  EXPECT_EQ(unit.getMDStruct().localSize, 1u);
  EXPECT_EQ(unit.getAllDepFuncs(*unit.function(7)), (std::set<uint32_t>{3, 7}));
  EXPECT_EQ(unit.function(9), nullptr);

  ASSERT_TRUE(unit.dummyMacro);
  EXPECT_EQ(unit.dummyMacro->name, "(16383)_out(1)_in(2)");
  ASSERT_EQ(unit.macros.size(), 1u);
  EXPECT_EQ(unit.macros[0]->statements, std::vector<std::string>{"mov r0, in1"});

  // The main function has four lines, and six stand in front of it.
  const ILFunc& first = *unit.kernels[0];
  EXPECT_EQ(first.getBaseLineNum(), 10u);
  EXPECT_EQ(first.statements,
            (std::vector<std::string>{"func 3", ";__OpenCL_first_kernel", "\tcall 7 ", "; the helper",
                                      ";.L1:a", "  ;.L1", ";.L2", " \t", ";.L2:b", "ret", "endfunc ",
                                      ";__OpenCL_first_kernel"}));
  EXPECT_EQ(first.getTmpLineNumber(";.L1"), 14);
  EXPECT_EQ(first.getTmpLineNumber(";.L2"), 18);
  EXPECT_EQ(first.getTmpLineNumber(";.L"), -1);
  EXPECT_EQ(unit.function(7)->getBaseLineNum(), 22u);

  ASSERT_EQ(unit.debugSections.size(), 2u);
  EXPECT_EQ(unit.debugSections[0]->statements, (std::vector<std::string>{": x", ";DIE 1"}));
  ASSERT_EQ(unit.dataSections.size(), 2u);
  const DataSection& data = *unit.dataSections[0];
  EXPECT_EQ(data.name + std::to_string(data.size), "Hardware24");
  ASSERT_EQ(data.dataLines.size(), 2u);
  EXPECT_EQ(data.dataLines[0].name, "int4");
  EXPECT_EQ(data.dataLines[0].offset, 8u);
  EXPECT_EQ(data.dataLines[0].second, 4u);
  EXPECT_EQ(data.dataLines[0].values, (std::vector<std::string>{"1", "2"}));
  EXPECT_EQ(data.dataLines[1].values, std::vector<std::string>{"x"});
  EXPECT_EQ(unit.dataSections[1]->name, "Software");
}

// Components of one kind that follow each other are lost together when one is damaged.
TEST(CompUnit, KeepsWhatStandsBeforeAnError) {
  const struct {
    std::string text;
    size_t components;
  } cases[] = {
      {"", 0},
      {"func 1 ; k\nret\n", 0},
      {"func 1 ; k\nendfunc ; k\n", 0},
      {function(1, "k") + function(2, "k").substr(0, 20), 0},
      {function(1, "k") + metadata(";uniqueid:1\n") + metadata(";uniqueid:one\n"), 1},
      {function(1, "k") + metadata(""), 1},
      {function(1, "k") + "?", 1},
      {function(1, "k") + ";#DATASTART:16\n;#int:1\n;#DATAEND:16\n", 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    const CompUnit unit(c.text);
    EXPECT_EQ(unit.syntaxError(), "syntax error");
    EXPECT_EQ(unit.components.size(), c.components);
  }
}

TEST(CompUnit, SurvivesDamagedText) {
  for (size_t at = 0; at < kProgram.size(); ++at) {
    for (const char c : {'\0', '\n', ';', ':', '9', ' '}) {
      std::string damaged = kProgram;
      damaged[at] = c;
      const CompUnit unit(damaged);
      for (unsigned i = 0; i < unit.getNumKernels(); ++i) unit.getKernelMDStruct(i);
    }
    const CompUnit unit(std::string_view(kProgram).substr(0, at));
  }
}

}  // namespace
