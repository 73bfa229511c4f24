/*
 * Compiles HSAIL kernels with debug information and checks the resulting ELF image through the
 * text that readelf prints for it. Readelf runs the tool, and OutlineOf and RowsOf boil its output
 * down to the tree of entries and the line table. The tests trace rows back to the source
 * instructions, compare one whole outline, and run the corpus kernels to see that their results
 * stay right. The machine needs readelf on its path.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <sstream>

#include "hsail_asm/parser.h"
#include "kernels/compile.h"
#include "sc/emit/device_code.h"

using namespace sc;

// What debuggers get, as readelf understands it.

namespace {

constexpr TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL};

// Debug information is asked for either way. With stops, the first test expects an s_nop at the
// start of each new line.
CompiledKernel CompileToDebug(const std::string& text, TargetChip chip, bool stops = true) {
  const uint32_t flags = SCCLIENT_DEBUG_INFO | (stops ? SCCLIENT_DEBUG_SUPPORT : 0);
  return CompileKernel(text, chip, {{}, 256, 102, flags});
}

std::string Readelf(const std::vector<uint8_t>& image, const std::string& options) {
  // The process id keeps test processes that run side by side from overwriting each other's image.
  const std::string file = testing::TempDir() + "debug_info_test." + std::to_string(getpid());
  // The stream is a temporary, so the file is flushed and closed when this statement ends, before
  // readelf opens it.
  std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(image.data()), image.size());
  // LC_ALL=C keeps the labels in the English that the parsers look for, and 2>&1 brings warnings
  // into the text, where the search for "readelf: " finds them.
  std::FILE* output = popen(("LC_ALL=C readelf -W " + options + " " + file + " 2>&1").c_str(), "r");
  std::string text;
  for (char part[4096]; const size_t size = std::fread(part, 1, sizeof part, output);)
    text.append(part, size);
  EXPECT_EQ(pclose(output), 0);
  std::remove(file.c_str());
  EXPECT_EQ(text.find("readelf: "), std::string::npos) << text;
  return text;
}

// A line for each entry: its tag, name, type, and where its code ends.
std::string OutlineOf(const std::vector<uint8_t>& image) {
  std::istringstream lines(Readelf(image, "--debug-dump=info"));
  std::string outline;
  for (std::string line; std::getline(lines, line);) {
    const auto has = [&](const char* text) { return line.find(text) != std::string::npos; };
    // The third character of such a line is the entry's depth, a single digit. The length loses 8
    // characters, 7 for DW_TAG_ and one for the closing bracket, so DW_TAG_variable at depth 1
    // becomes "variable" after two spaces. Attributes are then appended to the line of the tag
    // before them.
    if (const size_t tag = line.find("DW_TAG_"); tag != std::string::npos)
      outline += "\n" + std::string(2 * (line[2] - '0'), ' ') + line.substr(tag + 7, line.size() - tag - 8);
    else if (has("DW_AT_name") || has("DW_AT_type") || has("DW_AT_high_pc"))
      outline += line.substr(line.rfind(' '));
  }
  return outline + "\n";
}

struct Row {
  uint32_t line;
  uint32_t address;
};
std::vector<Row> RowsOf(const std::vector<uint8_t>& image) {
  std::istringstream lines(Readelf(image, "--debug-dump=decodedline"));
  std::vector<Row> rows;
  for (std::string line; std::getline(lines, line);) {
    Row row;
    // Headings and lines without a number in both places don't match, so a row with unset fields
    // is never kept.
    if (std::sscanf(line.c_str(), "<shader> %u %x", &row.line, &row.address) == 2) rows.push_back(row);
  }
  return rows;
}

// ---- what the code was made from ----

const std::string kDistinctive = R"(version 0:95:$full:$large;
kernel &k(kernarg_u64 %numbers) {
  ld_kernarg_u64 $d0, [%numbers];
  ld_global_u32 $s0, [$d0];
  bitrev_b32 $s1, $s0;
  barrier;
  popcount_u32_b32 $s2, $s0;
  st_v2_global_u32 ($s1, $s2), [$d0];
  ret;
};
)";
// What only one of its instructions becomes.
const std::map<std::string, HSAIL_ASM::BrigOpcode> kMadeFrom = {
    {"v_bfrev_b32", HSAIL_ASM::BRIG_OPCODE_BITREV},
    {"s_barrier", HSAIL_ASM::BRIG_OPCODE_BARRIER},
    {"v_bcnt_u32_b32", HSAIL_ASM::BRIG_OPCODE_POPCOUNT},
};

TEST(DebugInfo, LeadsFromTheCodeToTheProgram) {
  HSAIL_ASM::BrigContainer program;
  std::string errors;
  ASSERT_TRUE(HSAIL_ASM::assemble(kDistinctive, program, &errors)) << errors;
  for (const TargetChip chip : kChips) {
    for (const bool stops : {false, true}) {
      SCOPED_TRACE(std::to_string(chip) + (stops ? ", with stops" : ""));
      const CompiledKernel kernel = CompileToDebug(kDistinctive, chip, stops);
      ASSERT_EQ(kernel.code, E_SC_OK);
      // The code follows the header in the object. Row addresses count bytes from the end of that
      // header, hence the division by 4 to index 32-bit words.
      const auto* code = reinterpret_cast<const uint32_t*>(kernel.object.data() + sizeof(kiv_kernel_code_t));
      size_t found = 0;
      uint32_t lastLine = 0;
      for (const Row& row : RowsOf(kernel.debugImage)) {
        ASSERT_LT(row.address + sizeof(kiv_kernel_code_t), kernel.object.size());
        const std::string listing = ListingOf(chip, code + row.address / 4, 1);
        const std::string opcode = listing.substr(0, listing.find_first_of(" \n"));
        // The stop comes first, so the instruction itself is met in a later row of the same line.
        if (stops && row.line != lastLine) {
          EXPECT_EQ(opcode, "s_nop") << row.line;
        }
        lastLine = row.line;
        const auto origin = kMadeFrom.find(opcode);
        if (origin == kMadeFrom.end()) continue;
        ++found;
        // A row's line is not a line of text but the position of an instruction in the BRIG
        // program, which insts() can look up.
        EXPECT_EQ(program.insts().at(row.line).opcode(), origin->second) << opcode;
      }
      // Each of the three opcodes is written once in the program, so a smaller count means a lost
      // row and a larger one a repeated row.
      EXPECT_EQ(found, kMadeFrom.size());
    }
  }
}

// ---- functions and variables ----

TEST(DebugInfo, NamesFunctionsAndVariables) {
  const std::string text = R"(version 0:95:$full:$large;
group_u32 &shared[64];
function &twice(arg_u32 %r)(arg_u32 %x) {
  ld_arg_u32 $s0, [%x];
  add_u32 $s0, $s0, $s0;
  st_arg_u32 $s0, [%r];
  ret;
};
kernel &k(kernarg_u64 %out, kernarg_u32 %a, kernarg_u64 %b) {
  private_u32 %p[2];
  ld_kernarg_u64 $d0, [%out];
  ld_kernarg_u32 $s0, [%a];
  st_private_u32 $s0, [%p];
  {
    arg_u32 %x;
    arg_u32 %r;
    st_arg_u32 $s0, [%x];
    call &twice (%r) (%x);
    ld_arg_u32 $s0, [%r];
  }
  st_global_u32 $s0, [$d0];
  ret;
};
function &behind()() { ret; };
)";
  const CompiledKernel kernel = CompileToDebug(text, SCCHIP_SABREL);
  ASSERT_EQ(kernel.code, E_SC_OK);
  std::ostringstream end;
  // The kernel's code ends where the object does, not counting the header. In the outline only &k
  // and its block carry an end.
  end << " 0x" << std::hex << kernel.object.size() - sizeof(kiv_kernel_code_t);
  // Base types are named after memory segments. The three kernel arguments are of two types, u64
  // and u32, and two kernel_arg entries are expected. The variables of the inner argument block
  // stand beside %p in the kernel's one lexical block.
  EXPECT_EQ(OutlineOf(kernel.debugImage), R"(
compile_unit HSA
  base_type group
  variable &shared group
  subprogram &twice
    lexical_block
    formal_parameter %r formal_arg
    formal_parameter %x formal_arg
  base_type formal_arg
  subprogram &k)" + end.str() + R"(
    lexical_block)" + end.str() + R"(
      variable %p scratch
      variable %x actual_arg
      variable %r actual_arg
    formal_parameter %out kernel_arg
    formal_parameter %a kernel_arg
    formal_parameter %b kernel_arg
  base_type kernel_arg
  base_type kernel_arg
  base_type scratch
  base_type actual_arg
  subprogram &behind
    lexical_block
)");
}

// ---- all kernels ----

TEST(DebugInfo, LeavesResultsAsTheyAre) {
  for (const CorpusKernel& kernel : kCorpus) {
    for (const TargetChip chip : kChips) {
      SCOPED_TRACE(std::string(kernel.name) + " on " + std::to_string(chip));
      const CompiledKernel compiled = CompileToDebug(kernel.Text(), chip);
      ASSERT_EQ(compiled.code, E_SC_OK);
      // An empty string means that the kernel ran and its buffers held what the launch expects.
      EXPECT_EQ(RunKernel(compiled.object, chip, kernel.launch()), "");
      EXPECT_FALSE(RowsOf(compiled.debugImage).empty());
      EXPECT_NE(OutlineOf(compiled.debugImage).find("subprogram"), std::string::npos);
    }
  }
}

}  // namespace
