#include <gtest/gtest.h>

#include "sc/emit/debug_info.h"
#include "sc/emit/program.h"
#include "support/elf_image.h"

namespace {

std::string Hex(const std::vector<uint8_t>& bytes, size_t from = 0) {
  std::string text;
  for (size_t i = from; i < bytes.size(); ++i) {
    char byte[4];
    std::snprintf(byte, sizeof byte, "%02x ", bytes[i]);
    text += byte;
  }
  return text.empty() ? text : text.substr(0, text.size() - 1);
}

TEST(DebugLine, WritesRowsAsShortlyAsItCan) {
  const struct {
    int64_t line;
    uint64_t address;
    const char* bytes;
  } cases[] = {
      {0, 0, "01"},
      {1, 0, "13"},
      {-5, 0, "0d"},
      {14, 0, "03 0e 01"},
      {14, 4, "03 0e 4a"},
      {0, 16, "f2"},
      {-1, 17, "ff"},
      {0, 17, "08 12"},
      {0, 18, "08 20"},
      {8, 17, "08 1a"},
      {9, 17, "03 09 08 12"},
      {-6, 0, "03 7a 01"},
      {0, 273, "02 91 02 12"},
      {64, 300, "03 c0 00 02 ac 02 01"},
  };
  for (const auto& c : cases) {
    llvm_sc::DWARFDebugLine table;
    const size_t start = table.bytes().size();
    table.Encode(c.line, c.address);
    EXPECT_EQ(Hex(table.bytes(), start), c.bytes) << c.line << ", " << c.address;
  }
}

TEST(DebugLine, EndsBehindTheCode) {
  const std::pair<uint64_t, const char*> cases[] = {
      {0, "02 00 00 01 01"}, {4, "02 04 00 01 01"}, {17, "08 00 01 01"}};
  for (const auto& [address, bytes] : cases) {
    llvm_sc::DWARFDebugLine table;
    const size_t start = table.bytes().size();
    table.EncodeEndSequence(address);
    EXPECT_EQ(Hex(table.bytes(), start), bytes) << address;
  }
}

TEST(DebugLine, HasTheHeaderThatDebuggersKnow) {
  llvm_sc::DWARFDebugLine table;
  table.EncodeEndSequence(4);
  EXPECT_EQ(Hex(table.bytes()),
            "39 00 00 00 02 00 2e 00 00 00 01 01 fb 0e 0d "
            "00 00 00 00 00 00 00 00 00 00 00 00 "
            "3c 6e 6f 20 64 69 72 65 63 74 6f 72 79 3e 00 00 "  // <no directory>
            "3c 73 68 61 64 65 72 3e 00 01 00 00 00 "           // <shader>
            "02 04 00 01 01");
}

TEST(DebugImage, PutsSectionsSideBySide) {
  const std::vector<uint8_t> odd = {1, 2, 3};
  const std::vector<uint8_t> image = llvm_sc::WriteDebugImage({{".odd", odd}});
  // The names take 16 bytes, which leaves a gap of one byte before the section headers.
  EXPECT_EQ(Hex(image, 52).substr(0, 3 * 20), "01 02 03 00 2e 6f 64 64 00 2e 73 68 73 74 72 74 61 62 00 ab ");
  EXPECT_EQ(image.size(), 72u + 3 * 40);
}

TEST(DebugImage, HasLinesOfCodeThatWasMadeFromNoKernel) {
  Program program(SCCHIP_SABREL, "B0 -> B1\n B1\n s4 = s_mov_b32 #7\n s_endpgm #0");
  program.compiler.state.stageFlags = kStageWantsDebugInfo;
  program.compiler->cfg->GetMainExit()->insts.First()->location[0] = 6;
  program.Assemble();
  EXPECT_STREQ(program.info->debugDataName, ".sc_elf");
  const auto image = kcl::ElfImage::read(program.info->debugData, program.info->debugDataSize);
  ASSERT_TRUE(image);
  std::string sections;
  for (uint32_t i = 1; i < image->sectionCount(); ++i) sections += image->section(i).name;
  EXPECT_EQ(sections, ".debug_abbrev.debug_info.debug_line.shstrtab");
  // Line 4 at the start, and 8 bytes of code.
  EXPECT_EQ(Hex(image->contents(3), 56), "15 02 08 00 01 01");
}

}  // namespace
