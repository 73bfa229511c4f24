/*
 * Pins the exact bytes of debug entries, their abbreviations and the ELF image around them. The
 * entry tests drive a DwarfWriterSC from BeginModule through its records to EndModule and only
 * then compare its output as hex text. The image tests fill an ELFWriter by hand or assemble a
 * small Program and read its debug data back. Expected strings contain offsets into the section,
 * so an entry that grows changes references elsewhere too.
 */
#include <gtest/gtest.h>

#include "sc/emit/dwarf_writer.h"
#include "sc/emit/elf_writer.h"
#include "sc/emit/hex.h"
#include "sc/emit/program.h"

using namespace sc;

// The bytes by which debuggers know entries and the image around them.

namespace {

using namespace llvm_sc;

// The unit's header takes 11 bytes and the root entry 38, so its first child starts at 49.
// References count from the same point, which is why the first child appears as 0x31 in them.
constexpr size_t kFirstChild = 49;  // in .debug_info

TEST(DebugEntries, AreWrittenAsDebuggersKnowThem) {
  DwarfWriterSC writer;
  writer.BeginModule(4);
  writer.BeginFunction({0, "&k", 0x20, 0});
  writer.RecordScope();
  writer.RecordFormalParameter({3, "%a", 0x30, 0}, {"k", 32});
  writer.RecordFormalParameter({3, "%b", 0x40, 4}, {"k", 32});
  writer.RecordVariable({200, "%p", 0x50, 16}, {"s", 8});
  writer.SetLowHiPCs(4, 0x104);
  writer.EndModule();
  // The first word is 0xaa = 170, the section's 174 bytes without that word. The function begins
  // with the offset of its next sibling, 0x9f, where type k stands, and its scope with 0x70, where
  // %a stands. The parameters are the function's own children, so they follow the scope, while the
  // variable lies inside it.
  EXPECT_EQ(Hex(writer.info()),
            "aa 00 00 00 02 00 00 00 00 00 04 "
            "01 00 00 00 00 53 68 61 64 65 72 20 43 6f 6d 70 69 6c 65 72 00 "              // Shader Compiler
            "02 48 53 41 00 6d 79 64 69 72 00 05 03 00 00 00 00 "                          // HSA, mydir
            "02 9f 00 00 00 26 6b 00 01 20 00 00 00 00 00 00 00 04 00 00 00 04 01 00 00 "  // &k
            "03 70 00 00 00 04 00 00 00 04 01 00 00 "                                      // its scope
            "04 25 70 00 a4 00 00 00 05 03 10 00 00 00 50 00 00 00 00 00 00 00 c8 01 00 "  // %p
            "05 25 61 00 9f 00 00 00 05 03 00 00 00 00 30 00 00 00 00 00 00 00 03 "        // %a
            "05 25 62 00 9f 00 00 00 05 03 04 00 00 00 40 00 00 00 00 00 00 00 03 00 "     // %b
            "06 07 6b 00 04 06 07 73 00 01 00 "                                            // types
            "00 00 00 00");
  EXPECT_EQ(Hex(writer.abbreviations()),
            "01 11 01 10 06 25 08 13 0b 03 08 1b 08 82 60 0a 00 00 "
            "02 2e 01 01 13 03 08 3c 0c 84 60 07 11 06 12 06 00 00 "
            "03 0b 01 01 13 11 06 12 06 00 00 "
            "04 34 00 03 08 49 13 02 0a 84 60 07 83 60 0f 00 00 "
            "05 05 00 03 08 49 13 02 0a 84 60 07 83 60 0f 00 00 "
            "06 24 00 3e 0b 03 08 0b 0b 00 00 00");
}

// What a variable with these attributes and the types that it needs come to.
std::string BytesOfVariable(const std::function<void(DwarfWriterSC&, DIE&)>& describe) {
  DwarfWriterSC writer;
  writer.BeginModule(8);
  describe(writer, writer.unit().root.AddChild(DIE(DW_TAG_variable)));
  writer.EndModule();
  const std::vector<uint8_t>& info = writer.info();
  // Cuts off the variable's abbreviation number and all before it, and at the end the zero that
  // closes the root's children with four more zeros.
  return Hex({info.begin() + kFirstChild + 1, info.end() - 5});
}

TEST(DebugEntries, TakeTheSmallestForms) {
  // 255 is the last number that fits one byte, and each of the others is the first that needs the
  // next larger form of 2, 4 or 8 bytes.
  const std::pair<uint64_t, const char*> numbers[] = {
      {255, "ff"}, {256, "00 01"}, {65536, "00 00 01 00"}, {1ull << 32, "00 00 00 00 01 00 00 00"}};
  for (const auto& number : numbers)
    EXPECT_EQ(
        BytesOfVariable([&](auto&, DIE& die) { die.AddUInt(DW_AT_byte_size, kSmallestForm, number.first); }),
        number.second);

  const std::pair<int, const char*> blocks[] = {{255, "ff 07"}, {256, "00 01"}};
  for (const auto& [size, start] : blocks) {
    DIEBlock block;
    for (int i = 0; i < size; ++i) block.AddUInt(DW_FORM_data1, 7);
    EXPECT_EQ(BytesOfVariable([&](auto&, DIE& die) { die.AddBlock(DW_AT_location, block); }).substr(0, 5),
              start);
  }
}

TEST(DebugEntries, DescribeRegistersAndFrames) {
  // Registers up to 31 have opcodes of their own (0x50 + 31 = 6f), while 32 has to follow a 90. A
  // value that is in the register itself drops its offset, here 9. Offsets are signed, so 64
  // becomes c0 00, as a lone 40 would read as -64.
  const std::pair<MachineLocation, const char*> cases[] = {{{true, 31, 9}, "01 6f"},
                                                           {{true, 32, 0}, "02 90 20"},
                                                           {{false, 1, -2}, "02 71 7e"},
                                                           {{false, 200, 64}, "05 92 c8 01 c0 00"}};
  for (const auto& c : cases)
    EXPECT_EQ(
        BytesOfVariable([&](auto&, DIE& die) { DwarfWriterSC::AddAddress(die, DW_AT_location, c.first); }),
        c.second);
}

// Behind the variable stand the element's type at 0x36, the index's at 0x3b, and the array at 0x3e.
TEST(DebugEntries, DescribeArrays) {
  // Equal bounds leave the subrange bare, and a lower bound of 0 is left out. Others are signed,
  // and -129 is just too small for one byte.
  const std::pair<SubrangeType, const char*> cases[] = {
      {{3, 3}, ""}, {{0, 9}, "3b 00 00 00 09 "}, {{-129, 9}, "3b 00 00 00 7f ff 09 "}};
  for (const auto& c : cases)
    EXPECT_EQ(BytesOfVariable([&](auto& writer, DIE& die) {
                writer.AddType(die, ArrayType{{"g", 16}, c.first});
              }),
              std::string("3e 00 00 00 03 07 67 00 02 04 04 05 05 36 00 00 00 67 00 06 ") + c.second + "00");
}

TEST(DebugEntries, LeaveOutNamesThatGlobalVariablesLack) {
  DwarfWriterSC writer;
  writer.BeginModule(4);
  writer.RecordGlobalVariable({1, "", 2, 8}, {"", 32});
  writer.EndModule();
  EXPECT_EQ(Hex(writer.info(), kFirstChild),
            "02 05 03 08 00 00 00 02 00 00 00 00 00 00 00 01 00 00 00 00 00");
}

TEST(DebugEntries, FindWorkItemIdsInPrivateMemory) {
  DwarfWriterSC writer;
  writer.BeginModule(4);
  writer.DumpWorkItemID();
  writer.EndModule();
  const std::string info(writer.info().begin(), writer.info().end());
  const std::string last = "absolute flat workgroup id";
  ASSERT_NE(info.find(last), std::string::npos);
  // One type for all, and the fourth word.
  EXPECT_EQ(Hex(writer.info(), info.find(last) + last.size()).substr(0, 32),
            "00 31 00 00 00 05 03 0c 00 00 00");
}

// ---- the image ----

TEST(DebugImage, PutsSectionsSideBySide) {
  ELFWriter elf;
  elf.Begin();
  elf.AddSection(".odd", {1, 2, 3});
  const std::string rest = " 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00";  // of a section's header
  // Contents follow the 52-byte header without gaps: 3 bytes at 0x34, then 16 bytes of names at
  // 0x37. They end at 0x47, so an ab fills the space up to 0x48, where the section headers start.
  EXPECT_EQ(Hex(elf.Finish()),
            "7f 45 4c 46 01 01 01 00 00 00 00 00 00 00 00 00 01 00 fd 03 01 00 00 00 00 00 00 00 00 00 00 00 "
            "48 00 00 00 00 00 00 00 34 00 00 00 00 00 28 00 03 00 02 00 "
            "01 02 03 00 2e 6f 64 64 00 2e 73 68 73 74 72 74 61 62 00 ab "
            "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 34 00 00 00 00 00 00 00" +
                rest + " 01 00 00 00 01 00 00 00 00 00 00 00 00 00 00 00 34 00 00 00 03 00 00 00" + rest +
                " 06 00 00 00 03 00 00 00 00 00 00 00 00 00 00 00 37 00 00 00 10 00 00 00" + rest);
}

TEST(DebugImage, HasLinesOfCodeThatWasMadeFromNoKernel) {
  // Line 4 at the start or none at all, and 8 bytes of code.
  for (const auto& [location, lines] : {std::pair(6, "15 02 08 00 01 01"), std::pair(0, "02 08 00 01 01")}) {
    Program program(SCCHIP_SABREL, "B0 -> B1\n B1\n s4 = s_mov_b32 #7\n s_endpgm #0");
    program.compiler.state.stageFlags = SCCLIENT_DEBUG_INFO;
    program.compiler->cfg->GetMainExit()->insts.First()->location = location;
    program.Assemble();
    EXPECT_STREQ(program.info->debugDataName, ".sc_elf");
    const auto image = kcl::ElfImage::read(program.info->debugData, program.info->debugDataSize);
    ASSERT_TRUE(image);
    std::string sections;
    for (uint32_t i = 1; i < image->sectionCount(); ++i) sections += image->section(i).name;
    EXPECT_EQ(sections, ".debug_abbrev.debug_info.debug_line.shstrtab");
    // The first 56 bytes are the table's header. 15 raises the line from 1 to 4 and adds a row, 02
    // 08 moves on by 8 bytes, and 00 01 01 ends the sequence.
    EXPECT_EQ(Hex(image->contents(3), 56), lines);
  }
}

}  // namespace
