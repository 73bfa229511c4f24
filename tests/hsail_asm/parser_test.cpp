/*
 * Feeds HSAIL text to the parser and compares what comes out, either the items in the container
 * written as one line of text or the position and message of the first error. Most tests are
 * tables of rows: a helper puts a row's text behind a version line, or into a whole kernel, runs
 * it and returns a string to compare. The remaining tests look at links between items, source
 * positions, the host's floating point state, list limits, damaged input and running time. The
 * last one reads the corpus files and demands that they contain each opcode and item kind.
 */
#include "hsail_asm/parser.h"

#include <gtest/gtest.h>
#include <xmmintrin.h>

#include <cfenv>
#include <filesystem>
#include <fstream>
#include <set>

#include "growth.h"
#include "item_text.h"
#include "source_path.h"

using namespace HSAIL_ASM;

namespace {

const std::string kVersion = "version 0:95:$full:$large;";

// A kernel around statements; these begin on the second line.
std::string inKernel(const std::string& statements) {
  return kVersion +
         "extension \"kiv:qrn\"; global_u32 &g; group_u32 &s; fbarrier &fb; signature &sig(arg_u32);"
         "function &f()(arg_u32 %a); kernel &k(kernarg_u32 %arg) {\n" +
         statements + "\n};";
}

// A file that can't be opened gives an empty string, not an error.
std::string readFile(const std::filesystem::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// "line,column message" of the first error, empty for a text without one.
std::string complaintOf(const std::string& text) {
  BrigContainer container;
  // The parser is driven directly here, so the position is the raw one from the error, with line
  // and column counted from zero. Only SyntaxError is turned into text; another exception leaves
  // the helper and fails the test.
  try {
    Scanner scanner(text);
    Parser(scanner, container).parseSource();
  } catch (const SyntaxError& error) {
    return std::to_string(error.where().line) + "," + std::to_string(error.where().column) + " " +
           error.what();
  }
  return "";
}

// All directives from the one at `first` on.
std::string directivesOf(const std::string& text, unsigned first) {
  BrigContainer container;
  std::string report;
  // On failure the report takes the place of the result, so the comparison in the calling test
  // fails and prints what the assembler complained about.
  if (!assemble(text, container, &report)) return report;
  std::string result;
  // `first` counts down as directives are skipped. With 1 the version directive is left out, with
  // 2 also the kernel that follows it.
  for (const Directive directive : container.directives()) {
    if (first > 0) {
      --first;
    } else {
      result += (result.empty() ? "" : " | ") + itemText(directive);
    }
  }
  return result;
}

// The last instruction before the end of the kernel, and its operands.
std::string instructionOf(const std::string& statements) {
  BrigContainer container;
  std::string report;
  if (!assemble(inKernel(statements), container, &report)) return report;
  Inst last;
  Inst previous;
  // The end of a kernel body adds an instruction of its own, so the one that a row is about is
  // next to last. For "nop_u32;" the loop ends with `last` on the added instruction and `previous`
  // on the nop. When a row holds several instructions, only the final one is shown.
  for (const Inst inst : container.insts()) {
    previous = last;
    last = inst;
  }
  std::string result = itemText(previous);
  // Empty operand slots are passed over without a mark, so "barrier;" yields the instruction
  // alone.
  for (unsigned i = 0; i < Inst::kOperands; ++i)
    if (previous.operandRef(i)) result += " | " + itemText(previous.operand(i));
  return result;
}

struct Row {
  const char* text;
  const char* expected;
};

}  // namespace

// Types, segments and modifiers appear as their numbers. Register operands take their type from
// the register: 12 for $c, 15 for $s, 16 for $d and 17 for $q. Several rows are there for what is
// filled in when the text leaves it out: a plain ld gets width=1, brn to a label gets width=34,
// the same as width(all), and brn through a register gets width=1.
TEST(Parser, FillsInstructions) {
  // A width that is a power of two is stored as its exponent plus one: width(2) gives 2, width(4)
  // gives 3 and width(64) gives 7. Offsets wrap at 64 bits, so subtracting 0xFFFFFFFFFFFFFFFF is
  // the same as adding 1. Immediate bytes are little-endian, 1.0f being 0000803f, and a packed
  // literal puts its last element first: _f32x2(1.0f, 2.0f) starts with the bytes of 2.0f. A call
  // with a single list takes it as inputs and gets an empty list for the outputs.
  const Row rows[] = {
      {"add_f32 $s0, $s1, $s2;",
       "InstBasic add f32 | OperandReg reg=$s0 type=15 | OperandReg reg=$s1 type=15 | OperandReg reg=$s2 "
       "type=15"},
      {"add_ftz_f32 $s0, $s1, $s2;",
       "InstMod add f32 modifier=17 pack=0 | OperandReg reg=$s0 type=15 | OperandReg reg=$s1 type=15 | "
       "OperandReg reg=$s2 type=15"},
      {"add_pp_u16x2 $s0, $s1, $s2;",
       "InstMod add u16x2 modifier=0 pack=1 | OperandReg reg=$s0 type=15 | OperandReg reg=$s1 type=15 | "
       "OperandReg reg=$s2 type=15"},
      {"add_up_f32 $s0, $s1, $s2;",
       "InstMod add f32 modifier=3 pack=0 | OperandReg reg=$s0 type=15 | OperandReg reg=$s1 type=15 | "
       "OperandReg reg=$s2 type=15"},
      {"cvt_f32_f64 $s0, $d1;",
       "InstCvt cvt f32 sourceType=11 modifier=1 | OperandReg reg=$s0 type=15 | OperandReg reg=$d1 type=16"},
      {"cvt_zero_f32_f64 $s0, $d1;",
       "InstCvt cvt f32 sourceType=11 modifier=2 | OperandReg reg=$s0 type=15 | OperandReg reg=$d1 type=16"},
      {"cvt_s32_f32 $s0, $s1;",
       "InstCvt cvt s32 sourceType=10 modifier=6 | OperandReg reg=$s0 type=15 | OperandReg reg=$s1 type=15"},
      {"cvt_f64_f32 $d0, $s1;",
       "InstCvt cvt f64 sourceType=10 modifier=0 | OperandReg reg=$d0 type=16 | OperandReg reg=$s1 type=15"},
      {"cmp_sgtu_ftz_b1_f32 $c0, $s1, 1.0f;",
       "InstCmp cmp b1 sourceType=10 modifier=16 compare=27 pack=0 | OperandReg reg=$c0 type=12 | OperandReg "
       "reg=$s1 type=15 | OperandImmed type=15 byteCount=4 0000803f"},
      {"ld_f32 $s0, [$d1-8];",
       "InstMem ld f32 width=1 segment=1 modifier=0 equivClass=0 | OperandReg reg=$s0 type=15 | "
       "OperandAddress symbol=- reg=$d1 offset=-8 type=16"},
      {"ld_f32 $s0, [$d1 - 0xFFFFFFFFFFFFFFFF];",
       "InstMem ld f32 width=1 segment=1 modifier=0 equivClass=0 | OperandReg reg=$s0 type=15 | "
       "OperandAddress symbol=- reg=$d1 offset=1 type=16"},
      {"st_global_f32 $s0, [&g][$d1+16];",
       "InstMem st f32 width=0 segment=2 modifier=0 equivClass=0 | OperandReg reg=$s0 type=15 | "
       "OperandAddress symbol=&g reg=$d1 offset=16 type=16"},
      {"ld_v2_width(all)_global_aligned_equiv(3)_u32 ($s0, $s1), [&g][16];",
       "InstMem ld u32 width=34 segment=2 modifier=1 equivClass=3 | OperandRegVector type=15 regCount=2 $s0 "
       "$s1 | OperandAddress symbol=&g reg= offset=16 type=16"},
      {"ld_width(64)_group_u32 $s0, [&s];",
       "InstMem ld u32 width=7 segment=5 modifier=0 equivClass=0 | OperandReg reg=$s0 type=15 | "
       "OperandAddress symbol=&s reg= offset=0 type=15"},
      {"atomic_add_global_u32 $s0, [&g], 1;",
       "InstAtomic atomic u32 segment=2 memoryOrder=1 memoryScope=3 atomicOperation=0 | OperandReg reg=$s0 "
       "type=15 | OperandAddress symbol=&g reg= offset=0 type=16 | OperandImmed type=15 byteCount=4 "
       "01000000"},
      {"atomicnoret_st_group_rel_wg_b32 [&s], $s0;",
       "InstAtomic atomicnoret b32 segment=5 memoryOrder=3 memoryScope=1 atomicOperation=9 | OperandAddress "
       "symbol=&s reg= offset=0 type=15 | OperandReg reg=$s0 type=15"},
      {"rdimage_v4_2da_f32_roimg_s32 ($s0, $s1, $s2, $s3), $d0, $d1, ($s4, $s5, $s6);",
       "InstImage rdimage f32 imageType=19 coordType=7 geometry=5 | OperandRegVector type=15 regCount=4 $s0 "
       "$s1 $s2 $s3 | OperandReg reg=$d0 type=16 | OperandReg reg=$d1 type=16 | OperandRegVector type=15 "
       "regCount=3 $s4 $s5 $s6"},
      {"atomicimage_cas_3d_b32_rwimg_u32 $s0, $d1, ($s0, $s1, $s2), $s4, $s5;",
       "InstAtomicImage atomicimage b32 imageType=20 coordType=3 geometry=2 atomicOperation=2 | OperandReg "
       "reg=$s0 type=15 | OperandReg reg=$d1 type=16 | OperandRegVector type=15 regCount=3 $s0 $s1 $s2 | "
       "OperandReg reg=$s4 type=15 | OperandReg reg=$s5 type=15"},
      {"barrier;", "InstBar barrier  width=34 memoryOrder=0 memoryScope=3 memoryFence=3"},
      {"sync;", "InstBar sync  width=0 memoryOrder=1 memoryScope=3 memoryFence=3"},
      {"initfbar &fb;",
       "InstBar initfbar  width=0 memoryOrder=0 memoryScope=0 memoryFence=0 | OperandFbarrierRef ref=&fb"},
      {"waitfbar_width(2)_cmp_fgroup $s0;",
       "InstBar waitfbar  width=2 memoryOrder=0 memoryScope=2 memoryFence=1 | OperandReg reg=$s0 type=15"},
      {"brn @l; @l:", "InstBr brn  width=34 | OperandLabelRef label=@l"},
      {"brn $d0;", "InstBr brn  width=1 | OperandReg reg=$d0 type=16"},
      {"cbr_width(2) $c0, @l; @l:",
       "InstBr cbr  width=2 | OperandReg reg=$c0 type=12 | OperandLabelRef label=@l"},
      {"lda_global_u64 $d0, [0x10];",
       "InstAddr lda u64 segment=2 | OperandReg reg=$d0 type=16 | OperandAddress symbol=- reg= offset=16 "
       "type=16"},
      {"qrn_atomic_append_u32 $s0, [$s1];",
       "InstAddr qrn_atomic_append u32 segment=9 | OperandReg reg=$s0 type=15 | OperandAddress symbol=- "
       "reg=$s1 offset=0 type=15"},
      {"stof_group_u64_u32 $d0, $s0;",
       "InstSeg stof u64 sourceType=3 segment=5 | OperandReg reg=$d0 type=16 | OperandReg reg=$s0 type=15"},
      {"alloca_private_u32 $s0, 4;",
       "InstSeg alloca u32 sourceType=0 segment=6 | OperandReg reg=$s0 type=15 | OperandImmed type=15 "
       "byteCount=4 04000000"},
      {"masklane_width(4)_b64_b1 $d0, $c1;",
       "InstLane masklane b64 sourceType=12 width=3 | OperandReg reg=$d0 type=16 | OperandReg reg=$c1 "
       "type=12"},
      {"sendlane_b32 $s0, $s1, WAVESIZE;",
       "InstLane sendlane b32 sourceType=0 width=1 | OperandReg reg=$s0 type=15 | OperandReg reg=$s1 type=15 "
       "| OperandWavesize type=15"},
      {"popcount_v2_u32_b32 $s0, $s1;",
       "InstSourceType popcount u32 sourceType=15 | OperandReg reg=$s0 type=15 | OperandReg reg=$s1 type=15"},
      {"combine_v4_b128_b32 $q0, ($s0, $s1, $s2, $s3);",
       "InstSourceType combine b128 sourceType=15 | OperandReg reg=$q0 type=17 | OperandRegVector type=15 "
       "regCount=4 $s0 $s1 $s2 $s3"},
      {"nop_u32;", "InstBasic nop "},
      {"qrn_madu $d0, $s1, 7, $d3;",
       "InstBasic qrn_madu b32 | OperandReg reg=$d0 type=16 | OperandReg reg=$s1 type=15 | OperandImmed "
       "type=15 byteCount=4 07000000 | OperandReg reg=$d3 type=16"},
      {"mov_b64 $d0, _f32x2(1.0f, 2.0f);",
       "InstBasic mov b64 | OperandReg reg=$d0 type=16 | OperandImmed type=16 byteCount=8 000000400000803f"},
      {"ldc_u64 $d0, [@l]; @l:", "InstBasic ldc u64 | OperandReg reg=$d0 type=16 | OperandLabelRef label=@l"},
      {"{ arg_u32 %x; call &f (%x); }",
       "InstBr call  width=34 | OperandArgumentList elementCount=0 | OperandFunctionRef ref=&f | "
       "OperandArgumentList elementCount=1 %x"},
      {"{ arg_u32 %x; arg_u32 %y; call $d0 (%x) (%y, %x) [&f, &f]; }",
       "InstBr call  width=34 | OperandArgumentList elementCount=1 %x | OperandReg reg=$d0 type=16 | "
       "OperandArgumentList elementCount=2 %y %x | OperandFunctionList elementCount=2 &f &f"},
      {"{ arg_u32 %x; call_width(2) $d0 (%x %x,) &sig; }",
       "InstBr call  width=2 | OperandArgumentList elementCount=0 | OperandReg reg=$d0 type=16 | "
       "OperandArgumentList elementCount=2 %x %x | OperandSignatureRef ref=&sig"},
      {"labeltargets %t = {@l, @m}; brn $d0, %t; @l: @m:",
       "InstBr brn  width=1 | OperandReg reg=$d0 type=16 | OperandLabelTargetsRef targets=%t"},
      {"global_u64 %t[2] = {@l, @m}; brn $d0, %t; @l: @m:",
       "InstBr brn  width=1 | OperandReg reg=$d0 type=16 | OperandLabelVariableRef symbol=%t"},
  };
  // The row's text is added to the message because the expected string alone doesn't tell which
  // source it came from.
  for (const Row& row : rows) EXPECT_EQ(instructionOf(row.text), row.expected) << row.text;
}

// The rows cover directives outside a body, including kernels and functions whose arguments follow
// them as variables of their own. Output arguments are stored before input arguments, so for
// &x(arg_u32 %r)(...) firstInArg is %a, the second variable. An empty kernel body still counts one
// instruction, the one added at its end.
TEST(Parser, FillsDirectivesOfTheProgram) {
  // The modifier is a sum of bits: 1 for static, 4 for a declaration, 16 for an array and 32 for
  // an array without a size. So "static global_u32 &x[4]" with values has 17, an argument %a[] has
  // 52 and a static function without a body has 5. An array written as [] takes its dim from the
  // initializer, 3 for {1, 2, 3}, and then loses the 32. With x[4] = {1, 2} dim stays 4 while
  // elementCount is 2. Image properties that aren't named keep defaults such as array=1.
  const Row rows[] = {
      {"pragma \"a\" \"b\";", "DirectivePragma name=ab"},
      {"extension \"IMAGE\";", "DirectiveExtension name=IMAGE"},
      {"file 7 \"x.cl\";", "DirectiveFile fileid=7 filename=x.cl"},
      {"/* a\nb */ pragma \"c\"; // d",
       "DirectiveComment name=//  a | DirectiveComment name=// b  | DirectivePragma name=c | "
       "DirectiveComment name=// d"},
      {"block \"rti\" blocknumeric_u16 1, 2; blockstring \"s\"; endblock;",
       "BlockStart name=rti | BlockNumeric type=2 elementCount=2 data=01000200 | BlockString string=s | "
       "BlockEnd"},
      {"align 8 static global_u32 &x[4] = {1, 2};",
       "DirectiveVariable name=&x init=kind22 type=3 segment=2 align=8 dim=4 modifier=17 | "
       "DirectiveVariableInit data=0100000002000000 elementCount=2 type=15"},
      {"extern const readonly_f32 &x[];",
       "DirectiveVariable name=&x init=- type=10 segment=3 align=0 dim=0 modifier=30"},
      {"global_u8 &x[];", "DirectiveVariable name=&x init=- type=1 segment=2 align=0 dim=0 modifier=48"},
      {"global_u8 &x[] = {1, 2, 3};",
       "DirectiveVariable name=&x init=kind22 type=1 segment=2 align=0 dim=3 modifier=16 | "
       "DirectiveVariableInit data=010203 elementCount=3 type=13"},
      {"global_b128 &x = 0x10000000000000002;",
       "DirectiveVariable name=&x init=kind22 type=17 segment=2 align=0 dim=0 modifier=0 | "
       "DirectiveVariableInit data=02000000000000000100000000000000 elementCount=1 type=17"},
      {"global_roimg &x = {width = 3, order = bgra, format = half_float, height = 2};",
       "DirectiveVariable name=&x init=kind12 type=19 segment=2 align=0 dim=0 modifier=0 | "
       "DirectiveImageInit width=3 height=2 depth=0 array=1 order=9 format=13"},
      {"global_rwimg &x = {};",
       "DirectiveVariable name=&x init=kind12 type=20 segment=2 align=0 dim=0 modifier=0 | "
       "DirectiveImageInit width=0 height=0 depth=0 array=1 order=17 format=16"},
      {"global_roimg &x[] = {depth = 1};",
       "DirectiveVariable name=&x init=kind12 type=19 segment=2 align=0 dim=1 modifier=16 | "
       "DirectiveImageInit width=0 height=0 depth=1 array=1 order=17 format=16"},
      {"readonly_samp &x = {boundaryW = border, boundaryV = wrap, boundaryU = mirroronce, coord = "
       "unnormalized, filter = linear};",
       "DirectiveVariable name=&x init=kind19 type=18 segment=3 align=0 dim=0 modifier=0 | "
       "DirectiveSamplerInit modifier=65 boundaryU=5 boundaryV=3 boundaryW=2"},
      {"fbarrier &x;", "DirectiveFbarrier name=&x"},
      {"signature &x;", "DirectiveSignature name=&x inArgCount=0 outArgCount=0"},
      {"signature &x(arg_u8, align 4 arg_u32 %a[]);",
       "DirectiveSignature name=&x inArgCount=2 outArgCount=0 (type=1 align=0 modifier=4 dim=0) (type=3 "
       "align=4 modifier=52 dim=0)"},
      {"signature &x(arg_f32)(arg_u8[3], const arg_samp);",
       "DirectiveSignature name=&x inArgCount=2 outArgCount=1 (type=10 align=0 modifier=4 dim=0) (type=1 "
       "align=0 modifier=20 dim=3) (type=18 align=0 modifier=4 dim=0)"},
      {"static function &x(arg_u32 %r)(align 16 arg_b128 %a, arg_u8 %b[]);",
       "DirectiveFunction name=&x inArgCount=2 outArgCount=1 firstInArg=%a firstScopedDirective=- "
       "nextTopLevelDirective=- instCount=0 modifier=5 | DirectiveVariable name=%r init=- type=3 segment=8 "
       "align=0 dim=0 modifier=4 | DirectiveVariable name=%a init=- type=17 segment=8 align=16 dim=0 "
       "modifier=4 | DirectiveVariable name=%b init=- type=1 segment=8 align=0 dim=0 modifier=52"},
      {"kernel &x();",
       "DirectiveKernel name=&x inArgCount=0 outArgCount=0 firstInArg=- firstScopedDirective=- "
       "nextTopLevelDirective=- instCount=0 modifier=4"},
      {"kernel &x(kernarg_roimg %i) { };",
       "DirectiveKernel name=&x inArgCount=1 outArgCount=0 firstInArg=%i firstScopedDirective=- "
       "nextTopLevelDirective=- instCount=1 modifier=0 | DirectiveVariable name=%i init=- type=19 segment=4 "
       "align=0 dim=0 modifier=4"},
  };
  for (const Row& row : rows) EXPECT_EQ(directivesOf(kVersion + row.text, 1), row.expected) << row.text;
}

// Names may be used before they are defined: the label targets and label initializers come out
// with @a and @b filled in although both labels stand behind them. In the last row the comment is
// written first, yet the label's directive precedes it in the container.
TEST(Parser, FillsDirectivesOfABody) {
  const Row rows[] = {
      {"requiredgridsize 1, WAVESIZE, 4294967295;",
       "DirectiveControl control=8 type=3 valueCount=3 {OperandImmed type=15 byteCount=4 01000000} "
       "{OperandWavesize type=15} {OperandImmed type=15 byteCount=4 ffffffff}"},
      {"requirenopartialworkgroups;", "DirectiveControl control=10 type=3 valueCount=0"},
      {"loc 1 2;", "DirectiveLoc fileid=1 line=2 column=0"},
      {"loc 1 2 3 0;", "DirectiveLoc fileid=1 line=2 column=3"},
      {"section;", ""},
      {"{ arg_u8 %x; }",
       "DirectiveArgScopeStart | DirectiveVariable name=%x init=- type=1 segment=8 align=0 dim=0 modifier=0 "
       "| DirectiveArgScopeEnd"},
      {"fbarrier %x;", "DirectiveFbarrier name=%x"},
      {"labeltargets %x = {@a, @b}; @a: @b:",
       "DirectiveLabelTargets name=%x labelCount=2 @a @b | DirectiveLabel name=@a | DirectiveLabel name=@b"},
      {"global_u64 %x[] = {@a, @b}; @a: @b:",
       "DirectiveVariable name=%x init=kind15 type=4 segment=2 align=0 dim=2 modifier=16 | "
       "DirectiveLabelInit labelCount=2 @a @b | DirectiveLabel name=@a | DirectiveLabel name=@b"},
      {"spill_u32 %x;", "DirectiveVariable name=%x init=- type=3 segment=7 align=0 dim=0 modifier=0"},
      {"// c\n@a: ret;", "DirectiveLabel name=@a | DirectiveComment name=// c"},
  };
  // The first two directives, version and kernel, are skipped. A row that adds no directive, such
  // as "section;", therefore gives an empty string.
  for (const Row& row : rows)
    EXPECT_EQ(directivesOf(kVersion + "kernel &k() {" + row.text + "};", 2), row.expected) << row.text;
}

// The links are checked against positions in the list of directives: 0 is the version, 1 the
// function, 2 the output %r, 3 and 4 the inputs %a and %b, 5 the fbarrier in the body and 6 the
// fbarrier behind the function.
TEST(Parser, LinksArgumentsAndBodies) {
  BrigContainer container;
  ASSERT_TRUE(assemble(kVersion + "function &f(arg_u32 %r)(arg_u32 %a, arg_u32 %b) { fbarrier %fb; ret; };"
                                  "fbarrier &next;",
                       container));
  std::vector<Directive> directives;
  for (const Directive directive : container.directives()) directives.push_back(directive);
  const DirectiveFunction function = directives[1];
  EXPECT_EQ(function.firstInArg(), directives[3]);
  EXPECT_EQ(function.firstScopedDirective(), directives[5]);
  EXPECT_EQ(function.nextTopLevelDirective(), directives[6]);
  // One is the ret that is written, the other is added where the body closes.
  EXPECT_EQ(function.instCount(), 2u);
  EXPECT_FALSE(function.modifier().isDeclaration());
}

// Each version line starts another program within the same text. The caller only declares &f as
// extern, and after assembling, its call has to refer to the definition in the other program. Both
// orders are tried, since the definition may come before or after the call.
TEST(Parser, LinksAFunctionThatAnotherProgramDefines) {
  const std::string caller = kVersion + "extern function &f()(); kernel &k() { { call &f () (); } };";
  const std::string callee = kVersion + "function &f()() { ret; };";
  for (const std::string& text : {caller + callee, callee + caller}) {
    BrigContainer container;
    ASSERT_TRUE(assemble(text, container));
    DirectiveFunction called;
    // Converting an operand of another kind to OperandFunctionRef gives an empty item, which the
    // test below skips, so the loop ends with the function reference of the one call.
    for (const OperandFunctionRef target : container.operands())
      if (target) called = target.ref();
    EXPECT_EQ(called.name(), "&f");
    EXPECT_FALSE(called.modifier().isDeclaration());
  }
  // Without a declaration of its own a program doesn't know the names of another.
  EXPECT_EQ(complaintOf(callee + "\n" + kVersion + "kernel &k() {\ncall &f () (); };"),
            "2,5 Unknown function");
}

// Positions count from zero. A variable begins at its segment and type rather than at its prefix,
// so "const global_u8" is recorded at column 6, and its initializer at the opening brace, column
// 23. The instruction behind a label has its own column, 6, not that of the label at 2.
TEST(Parser, RecordsWhereEachItemBegins) {
  BrigContainer container;
  ASSERT_TRUE(assemble(kVersion + "\nconst global_u8 &x[] = { 1 };\n"
                                  " kernel &k() {\n"
                                  "  @l: ld_v2_u8 ($s0, $s1), [&x][4];\n"
                                  "};",
                       container));
  const auto placesIn = [](const auto& section) {
    std::string places;
    for (const ItemBase item : section) {
      // The pointer is null for items that no text stands for. Here that is the instruction added
      // at the end of the kernel, shown as "-".
      const SourceInfo* where = item.srcInfo();
      places += where ? std::to_string(where->line) + "," + std::to_string(where->column) + " " : "- ";
    }
    return places;
  };
  EXPECT_EQ(placesIn(container.directives()), "0,0 1,6 1,23 2,1 3,2 ");
  EXPECT_EQ(placesIn(container.insts()), "3,6 - ");
  EXPECT_EQ(placesIn(container.operands()), "3,15 3,27 ");
}

// Reading a decimal number involves rounding, denormals and overflow, and each of them depends on
// settings that the host program may have changed. The result must be the same bytes under all of
// them, and the host must find its settings as it left them.
TEST(Parser, ReadsFloatsAlikeHoweverTheHostComputes) {
  const std::string text = kVersion +
                           "global_f32 &x[] = {0.1, 0.7, 0.1f, 0.7f, 1e-40, 1e300};"
                           "global_f64 &y[] = {0.1, 0.7, 0F00000001};";
  const std::string expected = directivesOf(text, 1);
  // These are two bits of the SSE control register: 0x8000 flushes denormal results to zero and
  // 0x0040 treats denormal inputs as zero. 1e-40 is below the smallest normal float, about
  // 1.18e-38, so it would be lost with them.
  constexpr unsigned kFlushDenormals = 0x8040;
  for (const int rounding : {FE_UPWARD, FE_DOWNWARD}) {
    std::fenv_t usual;
    std::fegetenv(&usual);
    std::fesetround(rounding);
    // Overflow now raises a signal instead of giving infinity. Narrowing 1e300 to a float under
    // the host's settings would end the whole test program.
    feenableexcept(FE_OVERFLOW);
    // The bits are added to the current value, which keeps the rounding direction and the overflow
    // trap set just before.
    _mm_setcsr(_mm_getcsr() | kFlushDenormals);
    // The register also holds sticky flags for exceptions that have occurred. Comparing the
    // complete value thus requires that parsing leaves no such flag behind, besides restoring the
    // modes.
    const unsigned hosts = _mm_getcsr();
    const std::string read = directivesOf(text, 1);
    const unsigned afterwards = _mm_getcsr();
    // The usual environment comes back before anything is compared or printed, so the altered
    // rounding and the trap act on the assembler alone.
    std::fesetenv(&usual);
    EXPECT_EQ(read, expected);
    EXPECT_EQ(afterwards, hosts);
  }
}

TEST(Parser, PutsDebugBlocksInTheirSection) {
  BrigContainer container;
  ASSERT_TRUE(assemble(kVersion + "block \"debug\" blockstring \"s\"; endblock;", container));
  EXPECT_EQ(itemText(*container.debugInfo().begin()), "BlockStart name=debug");
  // Four bytes ahead of the items plus the version directive are all there is, so no part of the
  // block went into the ordinary directives.
  EXPECT_EQ(container.directives().size(), 4u + DirectiveVersion::kSize);
}

// Each expected text is "line,column message" with both numbers from zero, and the column belongs
// to the token where parsing stopped. A missing token is thus reported at what stands in its
// place: "kernel &k() {}" has 14 characters, and its missing ';' is found at column 14, the end of
// the text.
TEST(Parser, TellsWhereATextIsWrong) {
  // These rows are complete programs, as it is the version line itself that is wrong.
  const Row programs[] = {
      {"kernel &k();", "0,0 'version' expected"},
      {"version 0:95:$large:$full;", "0,13 Expected target profile"},
      {"version 0:95:$full:$full;", "0,19 Expected machine model"},
      {"version 65536:95:$full:$large;", "0,8 value is out of bounds"},
  };
  for (const Row& row : programs) EXPECT_EQ(complaintOf(row.text), row.expected) << row.text;

  // The header is followed by a newline, so columns count from the start of the row's text.
  // Surplus elements are reported at the first one too many: in &x[2] = {1, 2, 3} that is the 3 at
  // column 26. A repeated image or sampler property is reported at its second value, and a missing
  // boundary at the closing brace.
  const Row topLevel[] = {
      {"@l:", "1,0 Unexpected token at top level"},
      {"add_u32 $s0, $s1, $s2;", "1,0 Unexpected token at top level"},
      {"static static global_u32 &x;", "1,7 only one attribute is allowed"},
      {"const align 4 const global_u32 &x;", "1,14 only one const modificator is allowed"},
      {"align 4 align 4 global_u32 &x;", "1,8 only one align modificator is allowed"},
      {"align 0 global_u32 &x;", "1,6 positive value is expected"},
      {"align 256 global_u32 &x;", "1,6 value is out of bounds"},
      {"const pragma \"p\";", "1,6 Unexpected token after declaration prefix"},
      {"extern kernel &k();", "1,7 Extern/static is not allowed with kernels"},
      {"align 4 function &f()();", "1,8 Align is not allowed with functions"},
      {"const kernel &k();", "1,6 Const is not allowed with kernels"},
      {"align 4 kernel &k();", "1,8 Align is not allowed with kernels"},
      {"const function &f()();", "1,6 Const is not allowed with functions"},
      {"fbarrier &b; fbarrier &b;", "1,22 duplicate symbol declaration"},
      {"function &f();", "1,13 '(' expected"},
      {"kernel %k();", "1,7 global identifier expected"},
      {"kernel &k(kernarg_u32 %a = 1);", "1,25 ')' expected"},
      {"kernel &k() {}", "1,14 ';' expected"},
      {"kernel &k() {", "1,13 Unexpected token in body statement"},
      {"global &x;", "1,6 type expected"},
      {"global_u32 %x;", "1,11 global identifier expected"},
      {"global_u32 &x[0];", "1,14 positive value is expected"},
      {"global_u32 &x[4294967296];", "1,14 value is out of bounds"},
      {"global_u32 &x[2] = {1, 2, 3};", "1,26 elements more than expected"},
      {"global_u32 &x[2] = 1, 2;", "1,19 '{' expected"},
      {"global_u64 &x = @l;",
       "1,16 label initializers can be placed only inside func/kernel body definition"},
      {"global_roimg &x = {width = 1, width = 2};", "1,38 Width already set"},
      {"global_roimg &x = {height = 1, height = 2};", "1,40 Height already set"},
      {"global_roimg &x = {depth = 1, depth = 2};", "1,38 Depth already set"},
      {"global_roimg &x = {format = float, format = float};", "1,42 Format already set"},
      {"global_roimg &x = {order = r, order = r};", "1,36 Order already set"},
      {"global_roimg &x = {filter = linear};", "1,19 Invalid image property name"},
      {"global_samp &x = {coord = normalized, coord = normalized};", "1,46 Duplicate sampler property"},
      {"global_samp &x = {width = 1};", "1,18 Invalid sampler object property name"},
      {"global_samp &x = {coord = linear};", "1,26 sampler coord value expected"},
      {"global_samp &x = {coord = normalized};", "1,37 boundaryU value missing"},
      {"signature &x(kernarg_u32);", "1,13 only arg segment allowed in signature declaration"},
      {"signature &x(align 512 arg_u32);", "1,19 value is out of bounds"},
      {"file 0 \"f\";", "1,5 positive value is expected"},
      {"pragma 1;", "1,7 \" expected"},
      {"block \"rtl\" endblock;", "1,12 unsupported block name"},
      {"block \"rti\" blocknumeric_samp 1;", "1,24 invalid blocknumeric type"},
      {"block \"rti\" blocknumeric_u32_u32 1;", "1,28 no more modifiers expected"},
      {"block \"rti\" pragma \"p\"; endblock;", "1,12 unexpected token inside block"},
  };
  for (const Row& row : topLevel)
    EXPECT_EQ(complaintOf(kVersion + "\n" + row.text), row.expected) << row.text;

  // The parts of a mnemonic have a fixed order, and the column is where the first misplaced part
  // begins: in ld_global_width(all)_u32 the width comes after the segment, so a type is expected
  // at 9. Numbers just outside a range show that nothing is cut off silently: 4294967297 would
  // turn into a width of 1 in 32 bits, and 4294967296 into an offset of 0. An undefined label is
  // reported where it is used, not at the end of the body.
  const Row statements[] = {
      {"file 1 \"f\";", "1,0 Unexpected token in body statement"},
      {"{ { } }", "1,2 Nested argument scope is not allowed"},
      {"arg_u32 %x;", "1,0 no argument scope available at this location"},
      {"@l: @l:", "1,4 Duplicate label declaration"},
      {"ret;\n  brn @nowhere;", "2,6 label doesn't exist"},
      {"loc 1 2 3 7; ret;", "1,13 only 0 is currently supported for options"},
      {"requireddim -1;", "1,13 positive value or zero is expected"},
      {"maxflatgridsize 4294967296;", "1,16 value is out of bounds"},
      {"global_u64 %x[2] = {@k};", "1,22 more labels expected"},
      {"global_u64 %x[1] = {@k, @l};", "1,24 Too many elements"},
      {"labeltargets %x = {};", "1,19 label expected"},
      // mnemonics
      {"codeblockend;", "1,12 Instruction codeblockend is not allowed in HSAIL code"},
      {"add $s0, $s1, $s2;", "1,3 data type expected"},
      {"add_near_ftz_f32 $s0, $s1, $s2;", "1,8 data type expected"},
      {"ret_u32;", "1,3 no more modifiers expected"},
      {"cmp_eq_b1 $c0, $s0, $s1;", "1,9 source type expected"},
      {"cmp_b1_f32 $c0, $s0, $s1;", "1,3 compare modifier expected"},
      {"ld_global_width(all)_u32 $s0, [$d0];", "1,9 data type expected"},
      {"ld_width(0)_u32 $s0, [$d0];", "1,10 Invalid width"},
      {"ld_width(3)_u32 $s0, [$d0];", "1,10 Width must be a power of two"},
      {"ld_width(4294967297)_u32 $s0, [$d0];", "1,19 Invalid width"},
      {"ld_equiv(256)_u32 $s0, [$d0];", "1,12 equivalence class should be in the 0..255 range"},
      {"ld_width_u32 $s0, [$d0];", "1,8 Syntax error"},
      {"ld_equiv(1_u32 $s0, [$d0];", "1,10 Syntax error"},
      {"brn_width(2, 4) $d0;", "1,11 ')' expected"},
      {"cvt $s0, $s1;", "1,3 destination type expected"},
      {"ldimage_2d_f32_roimg_u32 $s0;", "1,7 vector size specifier expected"},
      {"atomicimage_add_s32_rwimg_u32 $s0;", "1,15 geometry modifier expected"},
      {"atomic_global_add_u32 $s0, [$d0], 1;", "1,6 atomic operation expected"},
      {"rdimage_v2_2d_f32_roimg_f32 $s0;", "1,10 only v4 vector allowed"},
      // operands
      {"add_u32 $s0, $s1,;", "1,17 unexpected operand"},
      {"add_u32 $s0, $s1, 4294967296;", "1,18 value doesn't fit into destination"},
      {"syscall_u32 $s0, 1, 2, 3, 4, 5;", "1,29 ';' expected"},
      {"nop $s1;", "1,4 ';' expected"},
      {"ld_v2_f32 $s1, [$d0];", "1,10 Expected a 2-element vector operand"},
      {"ld_f32 ($s1, $s2), [$d0];", "1,7 Unexpected vector operand"},
      {"ld_v2_f32 ($s1), [$d0];", "1,10 vector operand must contain 2, 3 or 4 registers"},
      {"ld_v2_f32 (1, 2), [$d0];", "1,11 register expected"},
      {"ld_v4_f32 ($s1, $s2, $s3, $s4, $s5), [$d0];", "1,29 ')' expected"},
      {"combine_b64_b32 $d0, ($s0, $s1);", "1,0 Expected v2 or v4 modifier"},
      {"ld_u32 $s0, [];", "1,13 Invalid operand"},
      {"ld_u32 $s0, [-4];", "1,13 Register or offset expected"},
      {"ld_u32 $s0, [$d0 8];", "1,17 ']' expected"},
      {"ld_group_u32 $s0, [$s1+16859841002250];", "1,19 The offset is too large for addresses of 32 bits"},
      {"st_private_u32 $s0, [$s1-4294967296];", "1,21 The offset is too large for addresses of 32 bits"},
      {"lda_spill_u32 $s0, [4294967296];", "1,20 The offset is too large for addresses of 32 bits"},
      {"mov_samp $d0, 1;", "1,14 unexpected type"},
      {"mov_b64 $d0, -9223372036854775809;", "1,14 invalid literal"},
      {"expand_v4_b32_b128 ($s0, $s1), $q0;", "1,19 Expected a 4-element vector operand"},
      {"st_v3_u32; ret;", "1,11 Expected a 3-element vector operand"},
      {"ld_u32 $s0, [&nowhere];", "1,12 Symbol not found"},
      {"mov_u32 $s0, &nowhere;", "1,13 identifier not found"},
      {"mov_u32 $s0, &g;", "1,13 invalid symbol reference"},
      // calls
      {"call 5 ();", "1,5 invalid call target"},
      {"call &g ();", "1,5 Unknown function"},
      {"call &f;", "1,7 missing call argument list"},
      {"call &f ($s0);", "1,9 unexpected argument"},
      {"call &f (%nowhere);", "1,9 Symbol not found"},
      {"call $d0 () [&g];", "1,15 function not found"},
      {"call $d0 () &f;", "1,12 Unknown signature"},
  };
  for (const Row& row : statements) EXPECT_EQ(complaintOf(inKernel(row.text)), row.expected) << row.text;
  EXPECT_EQ(complaintOf(kVersion + "kernel &k() {\nqrn_max_u32 $s0, $s1, $s2;\n};"),
            "2,0 Qrn extension isn't enabled");
}

// Lists end where an item's size field does.
TEST(Parser, RefusesListsThatNoItemHolds) {
  // Joins `count` copies with commas and nothing behind the last. A count of zero would still give
  // one element.
  const auto repeat = [](const std::string& element, unsigned count) {
    std::string list = element;
    for (unsigned i = 1; i < count; ++i) list += "," + element;
    return list;
  };
  const auto control = [&](unsigned count) {
    return inKernel("maxflatgridsize " + repeat("1", count) + ";");
  };
  // The longest list that fits and the next longer one are tried for each kind. The column
  // confirms which element is refused: "maxflatgridsize " takes 16 characters and each value with
  // its comma 2, so value 16379 stands at 16 + 2 * 16378 = 32772.
  EXPECT_EQ(complaintOf(control(16378)), "");
  EXPECT_EQ(complaintOf(control(16379)), "1,32772 too many control values");
  const auto signature = [&](unsigned count) {
    return kVersion + "signature &x(" + repeat("arg_u8", count) + ");";
  };
  EXPECT_EQ(complaintOf(signature(5459)), "");
  // Only the message is looked for here and in the call below; the position is left open.
  EXPECT_NE(complaintOf(signature(5460)).find("too many signature arguments"), std::string::npos);
  const auto call = [&](unsigned count) {
    return inKernel("{ arg_u8 %x; call $d0 (" + repeat("%x", count) + "); }");
  };
  EXPECT_EQ(complaintOf(call(16380)), "");
  EXPECT_NE(complaintOf(call(16381)).find("OperandArgumentList overflow"), std::string::npos);
  const auto functions = [&](unsigned count) {
    return inKernel("call $d0 () [" + repeat("&f", count) + "];");
  };
  EXPECT_EQ(complaintOf(functions(16380)), "");
  // The last &f begins at 13 + 3 * 16380 = 49153, and the error is two columns further, at the
  // closing bracket, when the name has already been read.
  EXPECT_EQ(complaintOf(functions(16381)), "1,49155 OperandFunctionList overflow");
  const auto targets = [&](unsigned count) {
    return inKernel("labeltargets %t = {" + repeat("@l", count) + "}; @l:");
  };
  EXPECT_EQ(complaintOf(targets(16378)), "");
  // Here the error is at the surplus label itself: 19 + 3 * 16378 = 49153.
  EXPECT_EQ(complaintOf(targets(16379)), "1,49153 LabelList is full");
}

TEST(Parser, ReportsTheLineOfAnError) {
  BrigContainer container;
  std::string report;
  EXPECT_FALSE(assemble(kVersion + "\n\tglobal_u32 &x[];\n\tkernel;", container, &report));
  EXPECT_EQ(report, "\n> \tkernel;\n> \t      ^\ninput(3,8): global identifier expected\n");
}

TEST(Parser, ReadsAMnemonicAlone) {
  BrigContainer container;
  Brigantine builder(container);
  // An instruction can only be added inside a body, so a program and a kernel are opened first.
  builder.startProgram();
  builder.declKernel("&k");
  builder.startBody();
  EXPECT_EQ(itemText(parseMnemo("ld_v3_global_f32", builder)),
            "InstMem ld f32 width=1 segment=2 modifier=0 equivClass=0");
  // Text that doesn't begin with a mnemonic gives an empty instruction, whereas one that begins
  // well and then lacks a type throws.
  EXPECT_FALSE(parseMnemo("", builder));
  EXPECT_FALSE(parseMnemo(";", builder));
  EXPECT_THROW(parseMnemo("ld_global", builder), SyntaxError);
}

TEST(Parser, ReadsAnFbarCount) {
  BrigContainer container;
  Scanner scanner(": fbar(3) ;");
  Parser parser(scanner, container);
  // The first call takes the whole clause, colon included. The second finds none and must leave
  // the scanner where it is, at the semicolon.
  EXPECT_EQ(parser.tryParseFBar(), 3);
  EXPECT_EQ(parser.tryParseFBar(), std::nullopt);
  EXPECT_EQ(scanner.tokenKind(), ESemicolon);
}

// Whatever is wrong with a text, its report says something and the container can be walked.
TEST(Parser, SurvivesDamagedTexts) {
  for (const char* name : {"control", "directives", "small_model"}) {
    const std::string text = readFile(sourcePath("tests/hsail_asm/corpus/") + std::string(name) + ".hsail");
    // At each eleventh position the text is once cut off and once stripped of a single character.
    // `at` stays below the size, so substr(at + 1) is at most at the end, where it gives an empty
    // string instead of throwing.
    for (size_t at = 0; at < text.size(); at += 11) {
      for (const std::string& damaged : {text.substr(0, at), text.substr(0, at) + text.substr(at + 1)}) {
        BrigContainer container;
        std::string report;
        // Losing one character may leave a valid text, for instance inside a comment, so success
        // isn't ruled out. What has to hold is that a failure comes with a report and a success
        // without one.
        const bool isGood = assemble(damaged, container, &report);
        EXPECT_EQ(isGood, report.empty());
        // The sections are checked after failures too, when the container holds whatever was built
        // up to the error.
        for (int id = 0; id < BRIG_SECTION_COUNT; ++id)
          ASSERT_TRUE(container.sectionById(id)->isWellFormed()) << damaged;
      }
    }
  }
}

// Many small programs in one text also exercise the linking between programs, since each declares
// the same &f. Kernels and labels carry the program's number, so no two kernels share a name.
TEST(Parser, TakesTimeInProportionToTheText) {
  const auto secondsFor = [](int programs) {
    std::string text;
    for (int i = 0; i < programs; ++i) {
      const std::string n = std::to_string(i);
      text += kVersion + "function &f()(); kernel &k" + n + "() { brn @l" + n + "; @l" + n + ": ret; };";
    }
    BrigContainer container;
    // The text is complete before the clock starts, so only assembling is measured.
    const double start = processorSeconds();
    // An ASSERT macro returns from a void function and can't be used in this lambda, which returns
    // the time.
    EXPECT_TRUE(assemble(text, container));
    return processorSeconds() - start;
  };
  EXPECT_TRUE(growsByLength(secondsFor, 500));
}

// The corpus is what the tests of everything behind the parser use.
TEST(Parser, CorpusHasEveryOpcodeAndKindOfItem) {
  std::set<std::string> seen;
  // Each file in the directory has to assemble by itself, a newly added one included. What they
  // contain is collected over all of them, so a single file needn't be complete.
  for (const auto& entry : std::filesystem::directory_iterator(sourcePath("tests/hsail_asm/corpus"))) {
    BrigContainer container;
    std::string report;
    ASSERT_TRUE(assemble(readFile(entry.path()), container, &report)) << entry.path() << report;
    for (const Directive directive : container.directives())
      seen.insert(anyEnum2str(BrigDirectiveKinds(directive.kind())));
    for (const Operand operand : container.operands())
      seen.insert(anyEnum2str(BrigOperandKinds(operand.kind())));
    for (const Inst inst : container.insts()) {
      seen.insert(anyEnum2str(BrigInstKinds(inst.kind())));
      seen.insert(anyEnum2str(inst.opcode()));
    }
  }
  std::string missing;
  for (const std::string name : {
// The three macros turn the list of enumerations into the elements of this braced list: each value
// becomes its name as a string with a comma, while the lines that open and close an enumeration
// vanish.
#define BRIG_ENUM(name, type)
#define BRIG_VALUE(name, number, text) #name,
#define BRIG_ENUM_END(name)
#include "hsail_asm/brig_enums.def"
       }) {
    // Other enumerations in the list are ignored; rfind with position 0 tests for a prefix. A
    // value added to one of these four families makes the test fail until some corpus file uses
    // it.
    for (const char* family : {"BRIG_OPCODE_", "BRIG_DIRECTIVE_", "BRIG_INST_", "BRIG_OPERAND_"})
      if (name.rfind(family, 0) == 0 && seen.count(name) == 0) missing += name + " ";
  }
  // The names are gathered first, so a failure shows all that are absent at once.
  EXPECT_EQ(missing, "");
}
