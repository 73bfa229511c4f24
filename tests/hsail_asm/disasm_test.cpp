/*
 * Assembles HSAIL text into a BrigContainer, prints it with Disassembler and compares the text,
 * the logged errors and the result. The first tests work on what the parser makes and expect a
 * fixed layout, or text that assembles into the same bytes again. Later ones overwrite fields of
 * assembled items before printing, so that the printer meets values that text can't express. Data
 * passes from parse, which fills a container, to print, which gathers text, errors and result;
 * bodyText joins both for the statements of one kernel.
 */
#include "hsail_asm/disasm.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <locale>
#include <regex>
#include <sstream>

#include "hsail_asm/parser.h"
#include "source_path.h"

using namespace HSAIL_ASM;

namespace {

// Returns void because ASSERT_TRUE leaves its function with a plain return. That ends this helper
// alone: after a failed assembly the calling test goes on with whatever brig holds.
void parse(const std::string& text, BrigContainer& brig) {
  std::string report;
  ASSERT_TRUE(assemble(text, brig, &report)) << report;
}

struct Printed {
  std::string text;
  std::string errors;
  int result;
};
Printed print(const BrigContainer& brig, unsigned options = floatAsBits) {
  std::ostringstream text, errors;
  Disassembler disassembler(brig, options);
  disassembler.log(errors);
  const int result = disassembler.run(text);
  return {text.str(), errors.str(), result};
}

// What is printed between the braces of the only kernel, whose statements are `body`.
std::string bodyText(const std::string& body, unsigned options = floatAsBits) {
  BrigContainer brig;
  parse("version 0:95:$full:$large; kernel &k() {" + body + "};", brig);
  const Printed printed = print(brig, options);
  EXPECT_EQ(printed.errors, "");
  // Skips the two characters of "{\n" and stops before the last "};", so blocks inside the body
  // stay whole. For "ret; ret;" without offsets the result is "\tret;\n\tret;\n".
  const size_t start = printed.text.find("{\n") + 2;
  return printed.text.substr(start, printed.text.rfind("};") - start);
}

void expectEqualSections(const BrigContainer& a, const BrigContainer& b) {
  for (int id = 0; id < BRIG_SECTION_COUNT; ++id) {
    const BrigSectionImpl &x = *a.sectionById(id), &y = *b.sectionById(id);
    // With both ends given, std::equal also fails when the lengths differ and doesn't read past
    // the shorter section.
    EXPECT_TRUE(std::equal(x.data(), x.data() + x.size(), y.data(), y.data() + y.size())) << "section " << id;
  }
}

}  // namespace

TEST(Disassembler, PrintsWhatTheParserReadsBack) {
  const std::filesystem::path corpus = sourcePath("tests/hsail_asm/corpus");
  for (const auto& entry : std::filesystem::directory_iterator(corpus)) {
    SCOPED_TRACE(entry.path());
    std::ifstream file(entry.path(), std::ios::binary);
    const std::string source{std::istreambuf_iterator<char>(file), {}};
    BrigContainer first, second;
    // The usual rounding is never printed, and an instruction that doesn't name one may be a simpler item.
    parse(std::regex_replace(source, std::regex("_near_f64 "), "_f64 "), first);
    const Printed printed = print(first);
    EXPECT_EQ(printed.errors, "");
    parse(printed.text, second);
    expectEqualSections(first, second);
    // Equal sections must give equal text, so a difference here would mean that printing depends
    // on something besides the sections.
    EXPECT_EQ(print(second).text, printed.text);
  }
}

TEST(Disassembler, LaysOutAModule) {
  BrigContainer brig;
  parse(R"(version 0:95:$base:$small;
    global_u32 &table[2] = {1, 2};
    signature &many(arg_u32)(arg_u8, arg_u16);
    extern function &declared()();
    function &twice(arg_u32 %out)(arg_u32 %in) { add_u32 $s0, $s0, $s0; };
    kernel &main(kernarg_u32 %from, align 8 kernarg_u8 %to[8]) {
      cbr $c0, @end;
      @end:
      { arg_u32 %a; call &twice (%a) (%a); }
      ret;
    };)",
        brig);
  // The signature gets a second output: its records are the outputs and then the inputs.
  for (const DirectiveSignature signature : brig.directives()) {
    // Conversion to a directive of another kind gives an item that tests false, so only signatures
    // get past this line.
    if (!signature) continue;
    // The source has one output and two inputs. With 2 and 1 the sum is still three records, so
    // arg_u8 moves from the second list into the first.
    signature.outArgCount(2);
    signature.inArgCount(1);
  }
  const Printed printed = print(brig);
  EXPECT_EQ(printed.text, R"(version 0:95:$base:$small;
global_u32 &table[2] = {1, 2};
signature &many(arg_u32, arg_u8)(arg_u16);

extern function &declared()();

function &twice(arg_u32 %out)(arg_u32 %in)
{
	add_u32	$s0, $s0, $s0;
};

kernel &main(
	kernarg_u32 %from,
	align 8 kernarg_u8 %to[8])
{
	cbr	$c0, @end;

@end:
	{
		arg_u32 %a;
		call	&twice (%a) (%a);
	}
	ret;
};
)");
  EXPECT_EQ(printed.errors, "");
  EXPECT_EQ(printed.result, 0);
}

TEST(Disassembler, WritesFloatsInTheChosenFormat) {
  struct Row {
    const char* source;
    const char* asBits;
    const char* asC99;
    const char* asDecimal;
  };
  // Decimal text keeps six significant digits. 999999.6 is stored as 999999.625, which rounds up
  // to 1000000 and so switches to an exponent, while 100000 just fits and keeps a bare point.
  const Row rows[] = {
      {"mov_f32 $s0, 1.0f;", "0F3f800000", "0x1.0p0f", "1.00000f"},
      {"mov_f32 $s0, 0F00000000;", "0F00000000", "0.0f", "0.00000f"},
      {"mov_f32 $s0, 100000.0f;", "0F47c35000", "0x1.86Ap16f", "100000.f"},
      {"mov_f32 $s0, 999999.6f;", "0F497423fa", "0x1.E847F4p19f", "1.00000e+06f"},
      {"mov_f32 $s0, -0.0001f;", "0Fb8d1b717", "-0x1.A36E2Ep-14f", "-0.000100000f"},
      {"mov_f16 $s0, 0.5h;", "0H3800", "0x1.0p-1h", "0.500000h"},
      {"mov_f64 $d0, 1.0e100;", "0D54b249ad2594c37d", "0x1.249AD2594C37Dp332", "1.00000e+100"},
  };
  for (const Row& row : rows) {
    const auto value = [&](unsigned format) {
      const std::string text = bodyText(row.source, format);
      // Cuts out what lies between the first ", " and the first ';': "\tmov_f32\t$s0,
      // 0F3f800000;\n" gives "0F3f800000".
      return text.substr(text.find(", ") + 2, text.find(';') - text.find(", ") - 2);
    };
    EXPECT_EQ(value(floatAsBits), row.asBits);
    EXPECT_EQ(value(floatAsC99), row.asC99);
    EXPECT_EQ(value(floatAsDecimal), row.asDecimal);
  }
}

TEST(Disassembler, IgnoresTheHostsLocale) {
  // A stream that followed this locale would write 1,000,000 and 1,50000, which the parser
  // couldn't read as single numbers.
  struct Commas : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    std::string do_grouping() const override { return "\3"; }
  };
  // The new locale owns the facet and deletes it. Streams take the global locale when they are
  // built, so this has to come before bodyText makes its own.
  const std::locale before = std::locale::global(std::locale(std::locale(), new Commas));
  const std::string text = bodyText("mov_u32 $s0, 1000000; mov_f32 $s0, 1.5f;", floatAsDecimal);
  // The global locale belongs to the whole process and would otherwise reach the tests that run
  // later.
  std::locale::global(before);
  EXPECT_EQ(text, "\tmov_u32\t$s0, 1000000;\n\tmov_f32\t$s0, 1.50000f;\n");
}

TEST(Disassembler, TellsWhereInstructionsLie) {
  // The first instruction lies at offset 4 and takes 28 bytes, so the second one lies at 32.
  EXPECT_EQ(bodyText("ret; ret;", showInstOffsets), "\t/* I@4 */\tret;\n\t/* I@32 */\tret;\n");
}

TEST(Disassembler, PrintsSingleItems) {
  BrigContainer brig;
  parse("version 0:95:$full:$large; global_b128 &g = 1; kernel &k() { mov_b128 $q0, 7; };", brig);
  Disassembler disassembler(brig);
  const Inst mov = *brig.insts().begin();
  // Within its instruction the 128-bit value is printed as sixteen bytes, highest first, so the 7
  // comes last. The operand on its own is printed as a plain number.
  EXPECT_EQ(disassembler.get(mov), "mov_b128\t$q0, _u8x16(0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,7);");
  EXPECT_EQ(disassembler.get(mov.operand(1)), "7");
  EXPECT_EQ(disassembler.get(*++brig.directives().begin()), "global_b128 &g = 1;");
  EXPECT_EQ(disassembler.get(Directive()) + disassembler.get(Inst()) + disassembler.get(Operand()), "");
}

// ---- BRIG that no parser makes ----

namespace {
// An instruction with its fields changed, and how it is printed then.
struct Change {
  const char* source;
  // An Inst points into its container, so the change reaches the program in spite of the const
  // reference. Calls of set take byte offsets: 2 is the format, 4 the opcode, 6 the type, and
  // operand n lies at 8 + 4 * n.
  void (*change)(const Inst&);
  const char* text;
  // Empty when the odd value is printed without complaint.
  const char* errors;
};
}  // namespace

TEST(Disassembler, MarksWhatHasNoMeaning) {
  // In the symbol row 32 is the kernel's offset, 4 plus the 28 bytes of the version, so &k is
  // printed and still reported. The constant of mov_b32 has four bytes, too few once the type is
  // u64.
  const Change changes[] = {
      {"ret;", [](const Inst& i) { i.set<uint16_t>(2, 0); }, ";", ""},
      {"ret;", [](const Inst& i) { i.set<uint16_t>(2, 15); }, "/* Unsupported Instruction Format 15 */;",
       "Unsupported Instruction Format 15 at offset 4\n"},
      {"ret;", [](const Inst& i) { i.set<uint16_t>(4, 999); }, "/*INVALID*/;",
       "Invalid Brig::Opcode value 999\n"},
      {"add_u32 $s0, $s1, $s2;", [](const Inst& i) { i.set<uint16_t>(6, 21); },
       "add_/*INVALID*/\t$s0, $s1, $s2;", "Invalid Brig::Type value 21\n"},
      {"add_u32 $s0, $s1, $s2;", [](const Inst& i) { i.set<uint32_t>(12, 0x10000); },
       "add_u32\t$s0, /*INVALID*/, $s2;", "Invalid Brig::operands value 65536\n"},
      {"mov_b32 $s0, 1;", [](const Inst& i) { i.type(BRIG_TYPE_U64); }, "mov_u64\t$s0, /*INVALID*/;",
       "Invalid Brig::byteCount value 4\n"},
      {"mov_b32 $s0, 1;", [](const Inst& i) { i.operand(1).set<uint16_t>(2, 13); },
       "mov_b32\t$s0, /* Unsupported Operand Kind 13 */;", "Unsupported Operand Kind 13 at offset 16\n"},
      {"and_b1 $c0, $c1, 1;", [](const Inst& i) { i.operand(2).set<uint8_t>(8, 2); }, "and_b1\t$c0, $c1, 0;",
       ""},
      {"ld_v4_u32 ($s0, $s1, $s2, $s3), [$d0];", [](const Inst& i) { i.operand(0).set<uint16_t>(6, 5); },
       "ld_/*INVALID*/_u32\t($s0,$s1,$s2,$s3), [$d0];",
       "Invalid Brig::vX register count value 5\nInvalid Brig::regCount value 5\n"},
      {"ld_u32 $s0, [$d0];", [](const Inst& i) { i.set<uint32_t>(8, 0); }, "ld_/*INVALID*/_u32;",
       "Invalid Brig::vX operand value 4294967295\n"},
      {"ld_u32 $s0, [$d0];", [](const Inst& i) { i.operand(1).set<uint32_t>(8, 2); }, "ld_u32\t$s0, [];",
       "Invalid Brig::reg value 2\n"},
      {"ld_u32 $s0, [$d0];", [](const Inst& i) { i.operand(1).set<uint32_t>(4, 32); },
       "ld_u32\t$s0, [&k][$d0];", "Invalid Brig::symbol value 32\n"},
      {"atomic_add_u32 $s0, [$d0], 1;", [](const Inst& i) { InstAtomic(i).memoryScope(BrigMemoryScope(9)); },
       "atomic_add_rlx_u32\t$s0, [$d0], 1;", ""},
  };
  for (const Change& change : changes) {
    SCOPED_TRACE(change.text);
    BrigContainer brig;
    parse(std::string("version 0:95:$full:$large; kernel &k() {") + change.source + "};", brig);
    const Inst inst = *brig.insts().begin();
    change.change(inst);
    std::ostringstream errors;
    Disassembler disassembler(brig);
    disassembler.log(errors);
    EXPECT_EQ(disassembler.get(inst), change.text);
    // Compared before run, which prints the same instruction again and would add to the same log.
    EXPECT_EQ(errors.str(), change.errors);
    std::ostringstream module;
    // The result is 1 just for the rows that log an error; damage that is printed silently leaves
    // it at 0.
    EXPECT_EQ(disassembler.run(module), change.errors[0] != '\0');
  }
}

TEST(Disassembler, LeavesOutTheEndOfACodeBlock) {
  BrigContainer brig;
  parse("version 0:95:$full:$large; kernel &k() { ret; nop; };", brig);
  Inst(*++brig.insts().begin()).opcode(BRIG_OPCODE_CODEBLOCKEND);
  EXPECT_NE(print(brig).text.find("{\n\tret;\n};\n"), std::string::npos);
}

TEST(Disassembler, ReportsAFileThatCannotBeWritten) {
  BrigContainer brig;
  parse("version 0:95:$full:$large;", brig);
  // This path can't be opened at all, whereas /dev/full opens normally and refuses the data once
  // it is written out.
  EXPECT_EQ(Disassembler(brig).run(std::string("/nonexistent/module.hsail")), 1);
  EXPECT_EQ(Disassembler(brig).run(std::string("/dev/full")), 1);  // the text is lost when the file is closed
}

// Damage that would make a small program's text endless.
TEST(Disassembler, PrintsNoBodyTwice) {
  BrigContainer brig;
  parse("version 0:95:$full:$large; kernel &a() { ret; ret; }; kernel &b() { nop; };", brig);
  for (const DirectiveKernel kernel : brig.directives()) {
    if (!kernel) continue;
    // Both kernels now claim five instructions from offset 4. The first prints all three
    // statements, the nop of &b among them; the second finds them printed already and gets empty
    // braces.
    kernel.code(4);
    kernel.instCount(5);
  }
  const Printed printed = print(brig);
  EXPECT_EQ(printed.result, 1);
  EXPECT_EQ(
      printed.text,
      "version 0:95:$full:$large;\n\nkernel &a()\n{\n\tret;\n\tret;\n\tnop;\n};\n\nkernel &b()\n{\n};\n");
}

TEST(Disassembler, StopsWhenAStringIsRepeatedWithoutEnd) {
  struct Sink : std::streambuf {
    // Counts the characters and drops them, so the test needs no memory for the text. Returning
    // count tells the stream that all were taken.
    std::streamsize xsputn(const char*, std::streamsize count) override {
      received += static_cast<uint64_t>(count);
      return count;
    }
    uint64_t received = 0;
  } sink;
  BrigContainer brig;
  const std::string name(1 << 20, 'x');
  // 3000 names of 1048576 characters would make more than three billion characters of text.
  for (int i = 0; i < 3000; ++i) brig.append<DirectiveFbarrier>().name(name);
  std::ostream out(&sink);
  EXPECT_EQ(Disassembler(brig).run(out), 1);
  EXPECT_LE(sink.received, TextOutput::kLongestText);
}
