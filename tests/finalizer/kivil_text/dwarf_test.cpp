/*
 * Gives assembler text of debug sections to a CompUnit and checks the bytes, texts and label
 * values that its KIVILDwarf makes of it. Single directives come first, then lines that must
 * throw, then labels, which may be used before they are defined and across sections. The last test
 * covers labels whose values are line numbers in the text of the functions, because debug data
 * refer to code by line.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "kcl_kivil_text.h"

namespace {

using namespace llvm;
using Bytes = std::vector<uint8_t>;

// The debug text must end with a line break, so that the closing marker stands on a line of its
// own. Functions go before it, as the line numbers of their labels count from the start of the
// whole text.
CompUnit unitOf(const std::string& debugText, const std::string& functions = "") {
  return CompUnit(functions + ";DEBUGSTART\n" + debugText + ";DEBUGEND\n");
}

// No section is named before the line, so its bytes are looked up in .debug_info, where text
// without a section goes.
Bytes assemble(const std::string& line) {
  CompUnit unit = unitOf(line + "\n");
  return unit.getDebugData().getDwarfBitstream(KIVILDwarf::DEBUG_INFO);
}

TEST(KivilDwarf, AssemblesEachDirective) {
  // Numbers are cut to their width and stored with the low byte first: 300 is 256 + 44, so .byte
  // keeps 44. As .uleb128 it is 2 * 128 + 44, which gives 0xAC, the 44 with the continuation bit,
  // and then 2. Sums go from left to right, so 1-2+5 is 4. In strings \101 is one byte, but \777,
  // which is 511, takes four, and so does \x12.
  const struct {
    std::string line;
    Bytes bytes;
  } cases[] = {
      {"\t.byte\t300", {44}},
      {"\t.byte\t-1", {255}},
      {"\t.short\t513 ; a comment", {1, 2}},
      {"\t.long\t67305985", {1, 2, 3, 4}},
      {"\t.quad\t578437695752307201", {1, 2, 3, 4, 5, 6, 7, 8}},
      {"\t.sleb128\t-129", {0xFF, 0x7E}},
      {"\t.uleb128\t0", {0}},
      {"\t.uleb128\t300", {0xAC, 2}},
      {"\t.long\t1-2+5", {4, 0, 0, 0}},
      {"\t.long\t-1", {255, 255, 255, 255}},
      {"\t.long\t(9-(2+3))", {4, 0, 0, 0}},
      {"\t.long\t9-(2-(3-1))+1", {10, 0, 0, 0}},
      {"\t.ascii\t \"a\\tb\\101\"", {'a', 9, 'b', 'A'}},
      {"\t.asciz\t \"two  blanks ; \\\"1\\\"\" ; \"no\"",
       {'t', 'w', 'o', ' ', ' ', 'b', 'l', 'a', 'n', 'k', 's', ' ', ';', ' ', '"', '1', '"', 0}},
      {"\t.ascii\t \"\\777\\x12\"", {0xFF, 1, 0, 0, 0x12, 0, 0, 0}},
      {"\t.zero\t4", {}},
      {"\t.section\telsewhere", {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    EXPECT_EQ(assemble(c.line), c.bytes);
  }
}

TEST(KivilDwarf, SaysWhatIsWrong) {
  for (const std::string line :
       {"\t.word\t1", ";x", "\t.byte", "\t.byte\tone", "\t.long\t4294967296", "\t.long\t;.nowhere",
        "\t.long\t;.nowhere-1", "\t.long\t7*2-1", "\t.long\t(1+2", "\t.long\t1)+2", "\t.asciz\ta", "  ",
        "\t.ascii\t\"a\\\"", "\t.ascii\t\"\\xg\"", "\t.global", "\t.offset", ";.func_begin0:"}) {
    SCOPED_TRACE(line);
    EXPECT_THROW(assemble(line), KIVILDwarfError);
  }
  // Nesting this deep must end in the same error as other bad input and not exhaust the stack.
  EXPECT_THROW(assemble("\t.long\t" + std::string(100000, '(') + "-1"), KIVILDwarfError);
}

TEST(KivilDwarf, ResolvesLabelsWithinAndBetweenSections) {
  // The .long, .quad and .offset take 4 + 8 + 4 bytes, so the difference of the two labels is 16.
  // The label ;.there follows one byte of .debug_str and is 1, though it is defined after both
  // uses.
  CompUnit unit = unitOf(
      "\t.section\t.debug_info\n;.info_begin:\n\t.long\t;.info_end-;.info_begin\n\t.quad\t;.there\n"
      "\t.offset;.there\n; a comment\n;.info_end:\n"
      "\t.section\t.debug_str,\"a\"\n\t.byte\t7\n;.there:\n\t.byte\t8\n");
  const KIVILDwarf& dwarf = unit.getDebugData();
  // Asking again gives the same object, so the reference above stays good and the text isn't
  // assembled twice.
  EXPECT_EQ(&dwarf, &unit.getDebugData());
  EXPECT_EQ(dwarf.getDwarfBitstream(KIVILDwarf::DEBUG_INFO),
            (Bytes{16, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0}));
  EXPECT_EQ(dwarf.getDwarfBitstream(KIVILDwarf::DEBUG_STR), (Bytes{7, 8}));
  EXPECT_EQ(dwarf.getDwarfString(KIVILDwarf::DEBUG_INFO),
            "\t\n\t\t.long\t;.info_end-;.info_begin\n\t\t.quad\t;.there\n\t\t.offset;.there; a "
            "comment\n\t;.info_end:");
  EXPECT_EQ(dwarf.getDwarfString(KIVILDwarf::DEBUG_STR), "");
  std::ostringstream out;
  out << dwarf;
  // The escapes are octal, so \7\10 are the bytes 7 and 8 of .debug_str.
  EXPECT_NE(out.str().find("\t.section\t.debug_str\n.text\n.binary\n\7\10\n\t.section\t.debug_frame\n"),
            std::string::npos);
}

// The kernel's lines are those of the function behind the one that is named for it.
TEST(KivilDwarf, GivesFunctionsTheirLinesAsAddresses) {
  const std::string functions =
      "func 1 ; other\n;.L1:\nendfunc ; other\n"
      "func 2 ; __OpenCL_k_kernel\n;.L1:\n;.L2:\nendfunc ; __OpenCL_k_kernel\n"
      "func 3 ; k\nret\nendfunc ; k\n";
  CompUnit unit = unitOf(
      "\t.section\t.debug_line\n\t.byte\t0\n;.func_end9:\n"
      ";.func_begin0:\t; @__OpenCL_k_kernel\n;.func_begin1:\t; @unknown\n\t.global:k\n\t.global:size:77\n"
      ";.func_end0:\n;.text_end0:\n",
      functions);
  const KIVILDwarf& dwarf = unit.getDebugData();
  const uint32_t k = unit.functions[2]->getBaseLineNum();
  const uint32_t end = unit.functions[2]->getLineNum();
  const struct {
    std::string label;
    uint32_t value;
  } cases[] = {{";.func_end9", 1},
               {";.func_begin0", k},
               {";.func_begin1", k},
               {";.func_begin", k},
               {"k", k},
               {"size", 77},
               {";.func_end0", end},
               {";.text_end0", end},
               {";.L1", 2},
               {";.L2", unit.functions[1]->getBaseLineNum() + 3}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.label);
    EXPECT_EQ(dwarf.tokenToValue(c.label), c.value);
  }
  // An unknown label gives no value here, whereas a directive that uses one throws.
  EXPECT_EQ(dwarf.tokenToValue(";.L3"), std::nullopt);
}

}  // namespace
