/*
 * Checks both directions of the line table: what Encode writes for a step in line and address, and
 * which rows Parse gets back from such bytes. Sections are built from a default header with
 * opcodes or rows appended, and TextOf turns rows into text so that whole tables can be compared.
 * Shortened and damaged sections go through Parse too, which must refuse an incomplete header or
 * another version.
 */
#include "sc/emit/debug_line.h"

#include <gtest/gtest.h>

#include "sc/emit/hex.h"

using namespace sc;

namespace {

using Lines = llvm_sc::DWARFDebugLine;

TEST(DebugLine, WritesRowsAsShortlyAsItCan) {
  // A single byte does for a line step of -5 to 8: 13 + (line + 5) + 14 * address, as long as that
  // is at most 255. For -1 and 17 it's 13 + 4 + 238 = 255. For 0 and 17 it would be 256, so 08
  // moves the address by 17 first and 12 adds the row. Larger steps get 03 for the line and 02 for
  // the address.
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
    Lines table;
    table.SetupDefaultPrologue();
    const size_t start = table.GetData().size();
    table.Encode(c.line, c.address);
    EXPECT_EQ(Hex(table.GetData(), start), c.bytes) << c.line << ", " << c.address;
    table.AddLine();
    ASSERT_EQ(table.table().rows.size(), 1u) << c.bytes;
    // Lines count from 1. A step back below that wraps around in 32 bits, so -5 gives 4294967292.
    EXPECT_EQ(table.row().line, static_cast<uint32_t>(1 + c.line)) << c.bytes;
    EXPECT_EQ(table.row().address, c.address) << c.bytes;
  }
}

TEST(DebugLine, EndsBehindTheCode) {
  const std::pair<uint64_t, const char*> cases[] = {
      {0, "02 00 00 01 01"}, {4, "02 04 00 01 01"}, {17, "08 00 01 01"}};
  for (const auto& [address, bytes] : cases) {
    Lines table;
    table.SetupDefaultPrologue();
    const size_t start = table.GetData().size();
    table.Encode(Lines::kEndSequence, address);
    EXPECT_EQ(Hex(table.GetData(), start), bytes) << address;
  }
}

TEST(DebugLine, HasTheHeaderThatDebuggersKnow) {
  Lines table;
  table.SetupDefaultPrologue();
  table.Encode(Lines::kEndSequence, 4);
  table.DumpLineTableToBuffer();
  EXPECT_EQ(Hex(table.GetData()),
            "39 00 00 00 02 00 2e 00 00 00 01 01 fb 0e 0d "
            "00 00 00 00 00 00 00 00 00 00 00 00 "
            "3c 6e 6f 20 64 69 72 65 63 74 6f 72 79 3e 00 00 "  // <no directory>
            "3c 73 68 61 64 65 72 3e 00 01 00 00 00 "           // <shader>
            "02 04 00 01 01");
}

// ---- whole sections ----

std::vector<uint8_t> DefaultHeader() {
  Lines table;
  table.SetupDefaultPrologue();
  table.DumpLineTableToBuffer();
  return table.GetData();
}

std::string TextOf(const std::vector<Lines::Row>& rows) {
  std::ostringstream text;
  for (const Lines::Row& row : rows) {
    text << row.address << " " << row.file << ":" << row.line << ":" << row.column
         << (row.isStmt ? "" : " part") << (row.basicBlock ? " block" : "")
         << (row.prologueEnd ? " body" : "") << (row.epilogueBegin ? " leaves" : "")
         << (row.isa ? " other" : "") << (row.endSequence ? " end" : "") << "\n";
  }
  return text.str();
}

// An extended opcode is a 0, the count of the bytes that follow, and its number, so the unknown
// 0x80 can be skipped by its count of 3.
const std::vector<uint8_t> kEveryOpcode = {
    0, 9, 2,    0,    1, 0, 0,  0,  0,  0, 0,  // at 256
    0, 6, 3,    'b',  0, 2, 0,  0,             // a file in a directory that isn't listed
    0, 3, 0x80, 1,    1,                       // nobody knows this one
    4, 2, 5,    7,    6, 7, 10, 11, 12, 1, 1,  // all flags
    9, 2, 1,    0x13,                          // 258 bytes and a line
    0, 1, 1,    1};

TEST(DebugLine, RunsEveryOpcode) {
  std::vector<uint8_t> section = DefaultHeader();
  section.insert(section.end(), kEveryOpcode.begin(), kEveryOpcode.end());
  Lines::LineTable table;
  ASSERT_TRUE(Lines::Parse({section.data(), section.size()}, table));
  // Flags such as block and body last for one row, while part and other stay until the sequence
  // ends. The last row shows that the end resets everything, also the address.
  EXPECT_EQ(
      TextOf(table.rows),
      "256 2:1:7 part block body leaves other\n514 2:2:7 part other\n514 2:2:7 part other end\n0 1:1:0\n");
  std::string files;
  for (uint32_t i = 0; i < 4; ++i) {
    std::string name, directory;
    files += table.prologue.GetFile(i, name, directory) ? directory + "/" + name + " " : "none ";
  }
  EXPECT_EQ(files, "none <no directory>/<shader> /b none ");
}

TEST(DebugLine, SurvivesDamagedSections) {
  std::vector<uint8_t> section = DefaultHeader();
  section.insert(section.end(), kEveryOpcode.begin(), kEveryOpcode.end());
  for (size_t i = 0; i < section.size(); ++i) {
    Lines::LineTable cut;
    const bool read = Lines::Parse({section.data(), i}, cut);
    // A cut inside the header must be refused, but one among the opcodes may go either way.
    EXPECT_TRUE(!read || i >= DefaultHeader().size());
    for (uint8_t byte : {0x00, 0x7f, 0xff}) {
      std::vector<uint8_t> damaged = section;
      damaged[i] = byte;
      Lines::LineTable table;
      const bool isVersion = i == 4 || (i == 5 && byte != 0);
      // Bytes 4 and 5 hold version 2 as 02 00, so a zero in byte 5 changes nothing. Parse stands
      // in front of && so that it runs for each damaged byte, also where its answer doesn't
      // matter.
      EXPECT_FALSE(Lines::Parse({damaged.data(), damaged.size()}, table) && isVersion);
    }
  }
}

TEST(DebugLine, ReadsWhatItWroteFromRows) {
  std::vector<Lines::Row> rows;
  // The reference is good only until the next row is added, as the vector may move its rows.
  const auto add = [&](uint64_t address, uint32_t line) -> Lines::Row& {
    Lines::Row& row = rows.emplace_back(true);
    row.address = address;
    row.line = line;
    return row;
  };
  add(64, 1);
  add(68, 3).column = 4;
  add(1000, 4).file = 2;
  add(1004, 900);
  add(1008, 20);
  add(5000, 2);
  add(5000, 90);
  add(5100, 91).endSequence = true;
  add(8, 7);
  add(12, 7).endSequence = true;

  const std::vector<uint8_t> header = DefaultHeader();
  Lines::LineTable table;
  ASSERT_TRUE(Lines::Parse({header.data(), header.size()}, table));
  for (uint8_t addressSize : {4, 8}) {
    kcl::ByteWriter section;
    table.prologue.Append(section);
    Lines::AppendLineTableData(table.prologue, rows, addressSize, section);
    Lines::LineTable again;
    ASSERT_TRUE(Lines::Parse({section.bytes().data(), section.size()}, again));
    EXPECT_EQ(TextOf(again.rows), TextOf(rows));
  }
}

}  // namespace
