/*
 * Checks the debug information generated for an assembled program by reading it back with outside
 * eyes. The text goes through parse into a container, describe generates DWARF, stores it in the
 * container and extracts it as an ELF image, and readelf prints that image. entriesOf and rowsOf
 * reduce the printout to short text, turning code addresses into source lines and directive
 * addresses into variable names. The expected strings therefore don't depend on offsets. The last
 * test reads the relocations from the image itself, and the others need readelf on the path.
 */
#include "hsail_asm/debug_info.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <map>
#include <regex>
#include <set>

#include "hsail_asm/parser.h"
#include "support/elf_image.h"

using namespace HSAIL_ASM;

namespace {

// Directives that name another source don't matter: debuggers show the HSAIL text.
constexpr const char* kText = R"(version 0:95:$full:$large;
file 7 "copy.cl";
global_u32 &counter;
function &declared()(arg_u32 %x);
function &twice(arg_u32 %out)(arg_u32 %in, arg_u32 %unused)
{
  loc 7 100 3;
  ld_arg_u32 $s1, [%in]; add_u32 $s1, $s1, $s1;
  st_arg_u32 $s1, [%out];
  ret;
};
kernel &copy(kernarg_u64 %to)
{
  private_u32 %p;
  {
    arg_u32 %a;
    private_u32 %q;
    arg_u32 %r;
    call &twice(%r)(%a, %a);
  }
  {
    arg_u32 %r2;
    call &twice(%r2)(%r2, %r2);
  }
  ret;
};
)";

// A failed ASSERT leaves only this function; the calling test goes on with whatever the container
// holds.
void parse(BrigContainer& program, const std::string& text) {
  std::string errors;
  ASSERT_TRUE(assemble(text, program, &errors)) << errors;
}

// storeInBrig has to come before the extraction, which reads the debug data from the container and
// not from the generator.
std::vector<char> describe(BrigContainer& program) {
  auto debugInfo = BrigDebug::BrigDwarfGenerator::Create("an assembler", "/src", "copy.hsail");
  EXPECT_TRUE(debugInfo.generate(program));
  debugInfo.storeInBrig(program);
  std::vector<char> image;
  program.ExtractDebugInformationToVector(image);
  return image;
}

// The lines that readelf prints of the image.
std::vector<std::string> readelf(const std::vector<char>& image, const std::string& options) {
  // mkstemp replaces the six X in place, so path names the real file from then on.
  std::string path = testing::TempDir() + "debug_info_XXXXXX";
  const int file = mkstemp(path.data());
  EXPECT_EQ(write(file, image.data(), image.size()), ssize_t(image.size()));
  close(file);
  std::vector<std::string> lines;
  // It complains about relocations of a machine that it doesn't know.
  FILE* output = popen(("readelf " + options + " " + path + " 2>/dev/null").c_str(), "r");
  // Lines keep their newline, which is why the patterns below end in \s*. A line of 1000
  // characters or more would arrive in pieces.
  char line[1000];
  while (std::fgets(line, sizeof line, output)) lines.push_back(line);
  pclose(output);
  std::remove(path.c_str());
  return lines;
}

uint32_t hex(const std::string& digits) { return uint32_t(std::stoul(digits, nullptr, 16)); }

// The line of the instruction at an address.
std::string lineAt(const BrigContainer& program, const std::string& address) {
  // Addresses are offsets in the code section. The end of the last kernel is the section's end,
  // where no instruction starts, so it becomes "none".
  const Inst inst = program.insts().at(hex(address));
  // Stored lines count from 0, those in the debug information from 1.
  return inst && inst.srcInfo() ? std::to_string(inst.srcInfo()->line + 1) : "none";
}

// The tree of entries, a line for each: its tag and then its attributes' values. Addresses are shown as what
// they refer to.
std::string entriesOf(const BrigContainer& program, const std::vector<char>& image) {
  // Tags that readelf has no name for are printed as "User TAG value" and show up in the tree as
  // their number, such as 0x8000.
  static const std::regex entry(
      R"( <(\d+)><\w+>: Abbrev Number: \d+ \((?:DW_TAG_|User TAG value: )(\w+)\)\s*)");
  // The value ends at the first tab, which drops the explanation that readelf may add.
  static const std::regex attribute(R"(\s+<\w+>\s+(?:DW_AT_|Unknown AT value: )(\w+)\s*: (.*?)(\t.*)?\s*)");
  static const std::regex location(R"(.*\(DW_OP_addr: (\w+)\)\s*)");
  std::string tree = "\n";
  std::smatch match;
  for (const std::string& line : readelf(image, "--debug-dump=info")) {
    if (std::regex_match(line, match, entry)) {
      if (tree.size() > 1) tree += "\n";
      // The depth becomes the indentation, so nesting is part of the comparison.
      tree += std::string(std::stoul(match[1]), ' ') + match[2].str();
    }
    if (!std::regex_match(line, match, attribute)) continue;
    // Name and value are copied because the match against location below overwrites match.
    const std::string name = match[1];
    std::string value = match[2];
    if (name == "sibling" || name == "stmt_list") continue;  // the encoder's own
    if (name == "low_pc" || name == "high_pc") value = lineAt(program, value);
    // A variable's address is the offset of its directive, so it can be shown as the name stored
    // there.
    if (std::regex_match(line, match, location))
      value = DirectiveVariable(program.directives().at(hex(match[1]))).name();
    tree += " " + name + "=" + value;
  }
  return tree + "\n";
}

// The rows of the table of lines, each with the line of the instruction at its address.
std::string rowsOf(const BrigContainer& program, const std::vector<char>& image) {
  static const std::regex toAddress(R"(.* to 0x(\w+).*\s*)"), toLine(R"(.* Line by .* to (\d+).*\s*)"),
      toColumn(R"(.*Set column to (\d+)\s*)"), endsRow(R"(.*(Special opcode|Copy|End of Sequence).*\s*)");
  // These keep their values from one statement to the next, as the registers of DWARF's line
  // machine do. A statement that ends a row may also advance address and line, so the updates have
  // to be read before the row is written.
  std::string rows, address = "0", line, column;
  std::smatch match;
  for (const std::string& statement : readelf(image, "--debug-dump=rawline")) {
    if (std::regex_match(statement, match, toAddress)) address = match[1];
    if (std::regex_match(statement, match, toLine)) line = match[1];
    if (std::regex_match(statement, match, toColumn)) column = match[1];
    if (!std::regex_match(statement, match, endsRow)) continue;
    rows += match[1] == "End of Sequence" ? "end\n"
                                          : line + ":" + column + " of " + lineAt(program, address) + ", ";
  }
  return rows;
}

}  // namespace

TEST(DebugInfo, DescribesKernelsFunctionsAndVariables) {
  BrigContainer program;
  parse(program, kText);
  EXPECT_EQ(entriesOf(program, describe(program)), R"(
compile_unit language=36864 comp_dir=/src producer=an assembler
 variable location=&counter name=&counter decl_column=1 decl_file=1 decl_line=3
 subprogram name=&twice low_pc=8 high_pc=19 decl_column=1 decl_file=1 decl_line=5
  formal_parameter location=%out name=%out decl_column=17 decl_file=1 decl_line=5 3001=1
  formal_parameter location=%in name=%in decl_column=31 decl_file=1 decl_line=5
  formal_parameter location=%unused name=%unused decl_column=44 decl_file=1 decl_line=5
 subprogram name=&copy low_pc=19 high_pc=none decl_column=1 decl_file=1 decl_line=12 3000=1
  formal_parameter location=%to name=%to decl_column=14 decl_file=1 decl_line=12
  variable location=%p name=%p decl_column=3 decl_file=1 decl_line=14
  0x8000
   variable location=%a name=%a decl_column=5 decl_file=1 decl_line=16
   variable location=%r name=%r decl_column=5 decl_file=1 decl_line=18
  variable location=%q name=%q decl_column=5 decl_file=1 decl_line=17
  0x8000
   variable location=%r2 name=%r2 decl_column=5 decl_file=1 decl_line=22
)");
}

TEST(DebugInfo, TellsWhereInstructionsStandInTheText) {
  BrigContainer program;
  parse(program, kText);
  EXPECT_EQ(rowsOf(program, describe(program)),
            "8:3 of 8, 8:26 of 8, 9:3 of 9, 10:3 of 10, end\n"
            "19:5 of 19, 23:5 of 23, 25:3 of 25, end\n");
}

// BRIG that was read has no text.
TEST(DebugInfo, DoesWithoutPlaces) {
  BrigContainer text;
  parse(text, "version 0:95:$full:$large;\nkernel &k(kernarg_u64 %a)\n{\n  ret;\n};\n");
  BrigContainer program;
  for (int id = 0; id < BRIG_SECTION_COUNT; ++id) {
    const BrigSectionImpl& from = *text.sectionById(id);
    // Only the bytes of the sections are copied. Source positions aren't among them, so the copy
    // has none.
    program.sectionById(id)->assign({from.data(), from.data() + from.size()});
  }
  const std::vector<char> image = describe(program);
  // The decl attributes are left out altogether. low_pc is there but reads "none", because lineAt
  // finds no position for the instruction.
  EXPECT_EQ(entriesOf(program, image), R"(
compile_unit language=36864 comp_dir=/src producer=an assembler
 subprogram name=&k low_pc=none high_pc=none 3000=1
  formal_parameter location=%a name=%a
)");
  EXPECT_EQ(rowsOf(program, image), "");
}

TEST(DebugInfo, TellsCodeAddressesFromThoseOfDirectives) {
  BrigContainer program;
  parse(program, kText);
  const std::vector<char> bytes = describe(program);
  const auto image = kcl::ElfImage::read(bytes.data(), bytes.size());
  ASSERT_TRUE(image);
  EXPECT_EQ(image->machine, 0xAF5A);
  std::map<std::string, std::set<int>> types;
  for (const char* name : {".rel.debug_info", ".rel.debug_line"}) {
    const std::vector<uint8_t> relocations = image->contents(image->findSection(name));
    // An entry has 8 bytes: the offset to patch, then a word with the symbol in its upper 24 bits
    // and the type in the lowest 8.
    for (size_t at = 0; at < relocations.size(); at += 8) {
      const auto info = kcl::loadAs<uint32_t>(&relocations[at + 4]);
      // Groups the types by the section that the symbol lies in, so each kind of target can be
      // checked apart.
      types[image->section(image->symbol(info >> 8).section).name].insert(info & 0xFF);
    }
  }
  EXPECT_EQ(types[".brigcode"], std::set<int>{4});
  EXPECT_EQ(types[".brigdirectives"], std::set<int>{5});
  // References within the debug sections must use neither of the two types. A name that never
  // occurred gives an empty set here and passes too.
  EXPECT_EQ(types[".debug_abbrev"].count(4) + types[".debug_abbrev"].count(5), 0u);
}
