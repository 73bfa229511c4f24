/*
 * Pins down the exact s_waitcnt instructions that the assembler puts into small programs. Each
 * case holds IR text and the expected waits; the test assembles it, picks the waits out of the
 * listing together with the instruction behind each, and compares the two strings. A missing,
 * extra, stricter or misplaced wait therefore fails.
 */
#include <gtest/gtest.h>

#include "sc/emit/program.h"

using namespace sc;

// What programs wait for. That they wait for enough is the matter of random_programs_test.cpp; here it is
// that they don't wait for more.

namespace {

// One program and the waits expected in its listing. An empty waits string means that none may
// appear.
struct Case {
  const char* name;
  TargetChip chip;
  std::string text;
  const char* waits;  // each with the instruction behind it
  // Runs before the first Listing, while the compiler's settings still have an effect; null leaves
  // them alone.
  void (*change)(Program&) = nullptr;
};

void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

// Writes the line count times with its first question mark replaced by 20, 21 and so on: two
// rounds of v? = x give v20 = x and v21 = x. The line has to contain a question mark.
std::string Repeat(int count, const std::string& line) {
  std::string lines;
  for (int i = 0; i < count; ++i) {
    const size_t number = line.find('?');
    lines += line.substr(0, number) + std::to_string(20 + i) + line.substr(number + 1) + "\n";
  }
  return lines;
}

// A wait names how many operations may still be open, so the number is that of the younger ones.
// In the first case v20 to v35 are loaded; the sixteenth load can't be issued before the first is
// back, so v20 needs no wait, and v21 has 14 younger loads, hence vmcnt(14). With 17 data share
// reads, v24 is the fifth and has 12 behind it, hence lgkmcnt(12); the earlier lgkmcnt(14) had
// covered v20 and v21 at once. In the loop, v1 is read a round later with one younger load, hence
// vmcnt(1).
const Case kCases[] = {
    {"a full counter holds the wave back", SCCHIP_SABREL,
     "B0\n" + Repeat(16, "v? = buffer_load_dword v0, s4:16, #0") + "v1 = v_mov_b32 v20\n v2 = v_mov_b32 v21",
     "vmcnt(14) v_mov_b32 v2, v21\n"},
    {"but not for what others overtake", SCCHIP_SABREL,
     "B0\n v1 = buffer_load_dword v0, s4:16, #0\n" + Repeat(15, "flat_store_dword v2:8, v?, lds0, uav0") +
         "v4 = v_mov_b32 v1",
     "vmcnt(0) v_mov_b32 v4, v1\n"},
    {"a load that may be skipped isn't counted on", SCCHIP_SABREL, R"(B0
       v1 = buffer_load_dword v0, s4:16, #0
       v2 = buffer_load_dword v0, s8:16, #0 {indexed_resource}
       v3 = v_mov_b32 v1)",
     "vmcnt(0) v_mov_b32 v3, v1\n"},
    {"more than the counter of the data share holds", SCCHIP_SABREL,
     "B0\n" + Repeat(17, "v? = ds_read_b32 v0") +
         "v1 = v_mov_b32 v20\n v2 = v_mov_b32 v21\n v2 = v_mov_b32 v24",
     "lgkmcnt(14) v_mov_b32 v1, v20\nlgkmcnt(12) v_mov_b32 v2, v24\n"},
    {"scalar loads overtake each other", SCCHIP_SABREL, R"(B0
       v1 = ds_read_b32 v0
       v2 = ds_read_b32 v0
       v3 = v_mov_b32 v1
       s8 = s_load_dword s0:8, #0
       v4 = v_mov_b32 v2)",
     "lgkmcnt(1) v_mov_b32 v3, v1\nlgkmcnt(0) v_mov_b32 v4, v2\n"},
    {"a spilled scalar is there before it is loaded", SCCHIP_BRIMMEL, R"(B0
       scratch1 = s_buffer_store_dword s4:16, m0, s8, scratch0
       s9 = s_buffer_load_dword s4:16, s9, scratch0)",
     "lgkmcnt(0) s_buffer_load_dword s9, s[4:7], s9\n"},
    {"loads follow each other into a register", SCCHIP_SABREL, R"(B0
       v1 = buffer_load_dword v0, s4:16, #0
       v1 = buffer_load_dword v0, s4:16, #0
       v1 = ds_read_b32 v0)",
     "vmcnt(0) ds_read_b32 v1, v0\n"},
    {"stored data is read late", SCCHIP_VESSA, R"(B0
       buffer_store_dword v0, v1, s4:16, #0
       buffer_store_dword v0, v2, s4:16, #0
       v0 = v_mov_b32 #0
       v1 = v_mov_b32 #0)",
     "expcnt(1) v_mov_b32 v1, 0\n"},
    {"stored data is read at once", SCCHIP_SABREL, R"(B0
       buffer_store_dword v0, v1, s4:16, #0
       v1 = v_mov_b32 #0)",
     ""},
    {"a flat address may lead to group memory", SCCHIP_SABREL, R"(B0
       v4 = flat_load_dword v2:8, uav0
       v5 = flat_load_dword v2:8, uav0
       v6 = v_mov_b32 v4
       v7 = flat_load_dword v2:8, lds0, uav0
       v8 = flat_load_dword v2:8, uav0
       v9 = v_mov_b32 v5)",
     "vmcnt(1) & lgkmcnt(1) v_mov_b32 v6, v4\nvmcnt(0) & lgkmcnt(0) v_mov_b32 v9, v5\n"},
    {"the next round of a loop", SCCHIP_SABREL, R"(B0 -> B1
       v1 = v_mov_b32 #0
     B1 (B0, B1) -> B1, B2
       v2 = v_add_f32 v1, v2
       v1 = buffer_load_dword v0, s4:16, #0
       v3 = buffer_load_dword v0, s4:16, #0
       scc = s_cmp_u32.eq s0, #0
       s_cbranch_scc1 B1, scc
     B2
       s_endpgm #0)",
     "vmcnt(1) v_add_f32 v2, v1, v2\n"},
    {"old waits go", SCCHIP_SABREL, R"(B0
       v1 = buffer_load_dword v0, s4:16, #0
       s_waitcnt #0
       v2 = v_mov_b32 #0
       s_waitcnt #0
       v2 = v_mov_b32 v1)",
     "vmcnt(0) v_mov_b32 v2, v1\n"},
    {"wherever a wave goes, not only its lanes", SCCHIP_SABREL, R"(B0 -> B1, B2
       s_cbranch_execz B2, exec
     B1 -> B3
       v1 = buffer_load_dword v0, s4:16, #0
     B2 -> B3
       v1 = v_mov_b32 #0
     B3
       s_endpgm #0)",
     "vmcnt(0) v_mov_b32 v1, 0\n"},
    {"no wave runs on from a block that it doesn't reach", SCCHIP_SABREL, R"(B0 -> B1, B3
       v1 = buffer_load_dword v0, s4:16, #0
       s_cbranch_scc1 B3, scc
     B1 -> B2
       s_branch B4
     B2 -> B4
     B3 -> B4
       v2 = v_mov_b32 #0
     B4
       s_endpgm #0)",
     ""},
    {"before other lanes have their turn", SCCHIP_SABREL, R"(B0
       v1 = buffer_load_dword v0, s4:16, #0
       buffer_store_dword v0, v2, s4:16, #0
       ds_write_b32 v0, v2
       s_cbranch_join s25)",
     "vmcnt(1) s_cbranch_join s25\n"},
    {"all at once on demand", SCCHIP_SABREL, R"(B0
       v1 = buffer_load_dword v0, s4:16, #0
       v2 = buffer_load_dword v0, s4:16, #0
       v3 = v_mov_b32 v1
       v3 = v_mov_b32 v2)",
     "0x0000 v_mov_b32 v3, v1\n", [](Program& program) { program.info->alwaysWaitForAll = true; }},
};

class Waits : public testing::TestWithParam<Case> {};

TEST_P(Waits, AreAsShortAsTheyCan) {
  Program program(GetParam().chip, GetParam().text);
  if (GetParam().change) GetParam().change(program);
  std::string waits;
  std::istringstream lines(program.Listing());
  for (std::string line; std::getline(lines, line);) {
    const std::string prefix = "s_waitcnt ";
    if (line.rfind(prefix, 0) != 0) continue;
    // Joins the operand of the wait to the next line: s_waitcnt vmcnt(0) before v_mov_b32 v2, v1
    // becomes vmcnt(0) v_mov_b32 v2, v1.
    waits += line.substr(prefix.size()) + " ";
    // Takes the line behind the wait out of the stream, so it isn't itself looked at as a wait.
    std::getline(lines, line);
    waits += line + "\n";
  }
  EXPECT_EQ(waits, GetParam().waits);
}
INSTANTIATE_TEST_SUITE_P(Programs, Waits, testing::ValuesIn(kCases));

}  // namespace
