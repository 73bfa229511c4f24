#include <gtest/gtest.h>

#include <locale>
#include <sstream>
#include <stdexcept>

#include "kcl_kivil_text.h"

namespace {

using namespace llvm;

const std::string kDummyMacro = "mdef(16383)_out(1)_in(2)\nmov r0, in0\nmend\n";
const std::string kMacro = "mdef(222)_out(1)_in(2)\nmov r0, in1\nmend\n";
const std::string kHelper = "func 2\n;helper\nret\nendfunc\n;helper\n";
const std::string kKernel = "func 7\n;__OpenCL_k_kernel\ncall 2\nendfunc\n;__OpenCL_k_kernel\n";
const std::string kOther = "func 9\n;__OpenCL_other_kernel\nret\nendfunc\n;__OpenCL_other_kernel\n";
const std::string kKernelBlock =
    ";ARGSTART:k\n;uniqueid:7\n;function:1:2\n;pointer:p:float:1:1:16:uav:8:4:RW:0:0\n;ARGEND:k\n";
const std::string kHelperBlock = ";ARGSTART:helper\n;uniqueid:2\n;memory:hwlocal:64\n;ARGEND:helper\n";
const std::string kSections =
    ";#DATASTART:16\n;#int:12:4:1:2:3:4:5:6\n;#DATAEND\n"
    ";#DATASTART:3:5\n;#int:2:4:1:x:300\n;#DATAEND:3\n";

std::string mainFunction(const std::string& call) { return "il_cs_2_0\n" + call + "\nendmain\n"; }

std::string print(const CompUnit& unit) {
  std::ostringstream out;
  out << unit;
  return out.str();
}

const std::string kProgram = kDummyMacro + kMacro + mainFunction(";$$$$$$$$$$") + kHelper + kKernel + kOther +
                             kKernelBlock + kHelperBlock + kSections + "end\n";

TEST(KivilText, ComesBackAsItWas) {
  const CompUnit unit(kProgram);
  ASSERT_EQ(unit.syntaxError(), "");
  const std::string main = mainFunction(";$$$$$$$$$$");
  EXPECT_EQ(print(unit), kDummyMacro + main + kDummyMacro + kMacro + kHelper + kKernel + kOther +
                             kKernelBlock + kHelperBlock + kSections + "end \n");
  EXPECT_EQ(unit.getILStr(), kDummyMacro + main + kMacro + kHelper + kKernel + kOther + "end\n");
  EXPECT_EQ(unit.getMD(), kKernelBlock);
  EXPECT_EQ(CompUnit(print(unit)).getILStr(), unit.getILStr());
  EXPECT_EQ(CompUnit("").getMD(), "");
}

TEST(KivilText, OfAKernelHasWhatItCalls) {
  const CompUnit unit(kProgram);
  EXPECT_EQ(unit.getKernelStr(0),
            kDummyMacro + mainFunction("call 7 ") + kHelper + kKernel + kMacro + "end\n");
  EXPECT_EQ(unit.getKernelStr(1), kDummyMacro + mainFunction("call 9 ") + kOther + kMacro + "end\n");
  EXPECT_EQ(unit.getKernelMD(0), kHelperBlock + kKernelBlock);
  EXPECT_EQ(unit.getKernelMD(1), "");
}

TEST(KivilText, HasPlainNumbersWhateverTheLocale) {
  struct Grouped : std::numpunct<char> {
    std::string do_grouping() const override { return "\1"; }
  };
  const CompUnit unit(kProgram);
  const std::locale hosts = std::locale::global({std::locale(), new Grouped});
  const std::string text = unit.getKernelStr(0), metadata = unit.getKernelMD(0);
  std::locale::global(hosts);
  EXPECT_EQ(text, unit.getKernelStr(0));
  EXPECT_EQ(metadata, kHelperBlock + kKernelBlock);
}

TEST(KivilText, NumbersLinesOnDemand) {
  CompUnit unit(
      "il_cs_2_0\nret\nendmain\nfunc 1 ; __OpenCL_k_kernel\nret\nendfunc ; __OpenCL_k_kernel\nend\n");
  unit.setLineNumberDisplay(true);
  const std::string text =
      "il_cs_2_0 ; 0 \nret ; 1 \nendmain ; 2 \n"
      "func 1 ; 3\n;__OpenCL_k_kernel ; 4\nret ; 5\nendfunc  ; 6\n;__OpenCL_k_kernel ; 7\n";
  EXPECT_EQ(print(unit), text + "end ;8\n");
  EXPECT_EQ(unit.getKernelStr(0), text + "end ; 8\n");
}

TEST(KivilText, GivesTheContentOfItsDataSections) {
  const std::vector<KIVILDataSection> sections = CompUnit(kProgram).getDataSections();
  ASSERT_EQ(sections.size(), 2u);
  EXPECT_EQ(sections[0].sectionId, 0u);
  EXPECT_EQ(sections[0].bytes, (std::vector<uint8_t>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4}));
  EXPECT_EQ(sections[1].sectionId, 3u);
  EXPECT_EQ(sections[1].bytes, (std::vector<uint8_t>{0, 0, 1, 1, 44}));

  const CompUnit huge(";#DATASTART:4294967295\n;#int:4294967290:4:1\n;#DATAEND\n");
  EXPECT_THROW(huge.getDataSections(), std::length_error);
}

}  // namespace
