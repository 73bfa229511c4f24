/*
 * Tests of the HSAIL validator. A program text is assembled into a BrigContainer, a Validator runs
 * over it, and the resulting complaint is compared with the expected one, where an empty string
 * means the program was accepted. The tests of broken rules are tables: a '^' in each text marks
 * the item to blame, and expectComplaints turns that mark into a line and column. The last tests
 * use the validator directly, for its error codes and messages, for use from two threads and for
 * how its running time grows.
 */
#include "hsail_asm/validator.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "growth.h"
#include "hsail_asm/parser.h"
#include "source_path.h"

using namespace HSAIL_ASM;

namespace {

// Fixes the full profile and the large machine model for the cases that start with it; some
// expected messages depend on that, such as rejecting a u32 array of labels. The closing newline
// matters too: expectComplaints relies on a line break standing somewhere before the mark.
const std::string kVersion = "version 0:95:$full:$large;\n";

// Returns the assembler's report if the text doesn't parse, so a case with a syntax error shows up
// as a mismatch instead of passing as valid. The text goes to getErrorMsg as well, which lets the
// message point into the source.
std::string complaintOf(const std::string& text) {
  BrigContainer program;
  std::string report;
  if (!assemble(text, program, &report)) return report;
  Validator validator(program);
  return validator.validate() ? "" : validator.getErrorMsg(text);
}

// A text that parses but breaks one rule.
struct BadText {
  std::string text;  // the mark '^' stands before the item to blame
  // Only the wording of the rule; the position and the quoted source are added by printError.
  const char* message;
};

// Each text needs a '^', and only the first one counts. Since the whole message is compared, a
// text that trips over some other rule fails even though it is rejected.
void expectComplaints(const std::vector<BadText>& cases) {
  for (const auto& [marked, message] : cases) {
    // All the cases share one EXPECT, so the trace is what tells which text failed.
    SCOPED_TRACE(marked);
    std::string text = kVersion + marked;
    const size_t mark = text.find('^');
    text.erase(mark, 1);
    const SourceInfo where{int(std::count(text.begin(), text.begin() + mark, '\n')),
                           int(mark - (text.rfind('\n', mark - 1) + 1))};
    std::ostringstream expected;
    // The expected text comes from the same printer, so these tests pin the position and the
    // wording but not the layout of a message.
    printError(expected, text, where, message);
    EXPECT_EQ(complaintOf(text), expected.str());
  }
}

// Statements in a kernel, behind some names to use.
std::string inKernel(const std::string& statements) {
  return "global_u32 &g; function &f()(arg_u32 %a) { ret; }; signature &sig(arg_u32);\n"
         "kernel &k(kernarg_u32 %arg) {\n" +
         statements + "\n};";
}

}  // namespace

// Any file put into the corpus directory becomes a case; its path is printed on failure because
// the text alone doesn't tell where it came from.
TEST(Validator, AcceptsGoodPrograms) {
  for (const auto& entry : std::filesystem::directory_iterator(sourcePath("tests/hsail_asm/corpus"))) {
    std::ifstream file(entry.path());
    EXPECT_EQ(complaintOf(std::string(std::istreambuf_iterator<char>(file), {})), "") << entry.path();
  }
}

// Many cases sit just beyond a limit. A u64 has a natural alignment of 8, so "align 4" is too
// small, while "align 3" is rejected even for a u8 because it is no power of two. For arrays of
// labels, f64 is the wrong kind of type, whereas u32 is the right kind but the wrong size for the
// large model.
TEST(Validator, NamesTheBrokenRuleOfADirective) {
  expectComplaints({
      {"^block \"rti\" endblock;", "Empty block sections are not allowed"},
      {"block \"rti\" ^blocknumeric_b1 1; endblock;", "Invalid blocknumeric type"},
      {"block \"rti\" ^blocknumeric_b128 1; endblock;", "Invalid blocknumeric type"},

      {inKernel("^requiredworkgroupsize 1, 2;"), "Control directive has invalid number of operands"},
      {inKernel("requireddim ^4;"), "Invalid operand (incorrect immediate value)"},
      {inKernel("maxflatgridsize ^0;"), "Invalid operand (incorrect immediate value)"},
      {inKernel("maxdynamicgroupsize ^WAVESIZE;"), "Invalid operand (wavesize is not accepted)"},

      {"^global_b1 &x;", "b1 is not a valid type for arguments and variables"},
      {"^spill_u32 &x;",
       "Only kernel/function scoped variables can be defined in Arg, Kernarg and Spill segments"},
      {"^group_samp &x;",
       "Images and samplers may only be defined in arg, kernarg, global and readonly segments"},
      {inKernel("^kernarg_u32 %x;"), "Kernarg segment variables must be defined as kernel parameters"},
      {"^global_u32 &x[];", "A flexible array may only be declared as the last function argument"},
      {inKernel("static ^global_u32 %x;"), "Variable defined in a kernel or a function cannot be static"},
      {inKernel("extern ^global_u32 %x;"), "Variable defined in a kernel or a function cannot be extern"},
      {"align 4 ^global_u64 &x;", "Specified alignment must be greater than or equal to natural alignment"},
      {"align 3 ^global_u8 &x;", "Invalid alignment value = 3"},

      {"const ^group_u32 &x;", "Only variables in global and readonly segments may be labelled as const"},
      {"extern ^global_u32 &x = 1;", "Variable declaration cannot have initializer"},
      {"^group_u32 &x = 1;", "Only variables in global and readonly segments may be initialized"},
      {inKernel("^global_u64 %x = @l; @l: ret;"), "Empty array of labels is not allowed"},
      {inKernel("^global_f64 %x[1] = {@l}; @l: ret;"),
       "Invalid type of array of labels, expected u32 or u64"},
      {inKernel("^global_u32 %x[1] = {@l}; @l: ret;"),
       "Invalid type of array of labels, must match machine model"},
      {"^global_roimg &x[2] = {width = 1};", "Arrays of images with dim > 1 cannot be initialized"},
      {"^global_samp &x = {filter = linear, coord = unnormalized, boundaryU = clamp, boundaryV = wrap, "
       "boundaryW = clamp};",
       "Wrap, mirror and mirroronce require normalized coordinates"},

      {"^signature &x(arg_u32, arg_u32)();", "Signature cannot have more than one output parameter"},
      {"^signature &x(arg_b1);", "Invalid argument type"},
      {"^signature &x(align 3 arg_u8);", "Invalid alignment value = 3"},
      {"^signature &x(align 4 arg_u64);",
       "Specified alignment must be greater than or equal to natural alignment"},
      {"^signature &x(arg_u32[], arg_u32);", "Only last argument of signature may be a flexible array"},

      {"^function &x(arg_u32 %a, arg_u32 %b)();", "Functions cannot have more than one output parameter"},
      {"function &x()(^kernarg_u32 %a);", "Invalid segment"},
      {"kernel &x(^arg_u32 %a) { ret; };", "Invalid segment"},
      {"function &x()(^arg_u32 %a[], arg_u32 %b);",
       "Flexible array is only allowed as the last function argument"},
      {"^kernel &x();", "Kernels cannot have declarations"},
      {"extern ^function &x()() { ret; };", "Function definition cannot be extern"},
      {inKernel("^global_roimg %x;"),
       "Images and samplers defined in kernel/function body must be allocated in arg segment"},
  });
}

// These rules depend on what came earlier or on the enclosing block. The version cases clash with
// the kVersion put in front of them. A kVersion in the middle starts another module: names from
// before it still count as redefinitions, but file ids do not carry over, so "loc 1 1" finds none.
// For labels, the blame falls on the definition and not on the branch.
TEST(Validator, NamesTheBrokenRuleOfAScope) {
  expectComplaints({
      // modules and extensions
      {"^requireddim 1;", "Directive is not allowed at top level"},
      {"global_u32 &x; ^extension \"IMAGE\";",
       "Extension directive(s) must appear after version directive but before other directives"},
      {"extension \"IMAGE\"; ^extension \"CORE\";",
       "'CORE' extension is incompatible with any other extension"},
      {"extension \"CORE\"; ^extension \"any\";", "No extensions are compatible with 'CORE' extension"},
      {"^version 0:95:$full:$small;", "Version statements have incompatible machine models"},
      {"^version 0:95:$base:$large;", "Version statements have incompatible profiles"},
      {"^version 0:99:$full:$large;", "Unsupported minor HSAIL version"},
      {"file 1 \"a\"; ^file 1 \"b\";", "File id must be unique"},
      {"file 1 \"a\";" + kVersion + inKernel("^loc 1 1;"), "DirectiveLoc refers undefined file id"},
      {"extension \"kiv:qrn\";" +
           inKernel("^rdimage_v4_1d_f32_roimg_f32 ($s0, $s1, $s2, $s3), $d1, $d2, $s4;"),
       "IMAGE extension is not enabled"},

      // declarations
      {"global_u32 &x; ^global_u32 &x;", "Invalid identifier redefinition"},
      {"extern global_u32 &x; ^global_u64 &x;", "Invalid identifier redefinition"},
      {"extern global_u32 &x[3]; ^global_u32 &x[4];", "Invalid identifier redefinition"},
      {"function &x()(); ^function &x()(arg_u32 %a);", "Invalid identifier redefinition"},
      {"signature &x(arg_u32); ^signature &x(arg_u64);", "Invalid identifier redefinition"},
      {"global_u32 &x;" + kVersion + "^global_u32 &x;", "Invalid identifier redefinition"},
      {"static ^function &x()(); " + inKernel("{ call &x (); }"), "Undefined static function"},
      {inKernel("private_u32 %x; ^private_u64 %x;"), "Variable redefinition"},
      {inKernel("{ arg_u32 %x; ^arg_u32 %x; }"), "Variable redefinition"},
      {"kernel &x(kernarg_u32 %a, ^kernarg_u32 %a) { ret; };", "Duplicate argument declaration"},

      // bodies
      {inKernel("brn @l; ^add_u32 $s0, $s0, 1; @l: ret;"), "Unreachable code"},
      {inKernel("@l: ^requireddim 1;"),
       "Control directive(s) must appear before other directives in code block"},
      {inKernel("{ cbr $c0, @l; } ^@l: ret;"), "Invalid reference to label defined in another scope"},
      {inKernel("cbr $c0, @l; { ^@l: ret; }"), "Invalid reference to label defined in another scope"},

      // calls
      {"function &x()(); " + inKernel("^call &x ();"), "Calls cannot be used outside of an argument scope"},
      {"function &x()(); " + inKernel("{ call &x (); ^call &x (); }"),
       "Code block must not include more than one call operation"},
      {"function &f()(arg_u32 %a); function &x()(arg_u32 %a) { { ^call &f (%a); } };",
       "Call arguments must be defined in arg scope"},
      {inKernel("{ arg_u32 %a; call &f (%a); st_arg_u32 $s0, ^[%a]; }"),
       "Input arguments cannot be used after the call"},
      {inKernel("{ arg_u32 %a; lda_arg_u32 $s0, ^[%a]; }"),
       "Cannot take address of an arg variable which is not a formal parameter"},
  });
}

TEST(Validator, ComparesTheArgumentsOfACall) {
  // A function that calls another one, or a signature, with its own arguments or with new ones.
  const auto call = [](const std::string& formals, const std::string& actuals, const std::string& statement) {
    // Both &sig and &callee get the same formals, so one case can call either. The actuals stand
    // in the inner block, which is the arg scope of the call, and must bring their own semicolons;
    // the statement must not. %p and %open are there to be passed wrongly: one is private, the
    // other is a flexible array.
    return "signature &sig" + formals + "; function &callee" + formals +
           "; function &x()(arg_u32 %open[]) { private_u32 %p; { " + actuals + " call " + statement +
           "; } };";
  };
  // The first list holds the outputs, the second the inputs. A call with a single list passes
  // inputs only, so "(%a) (%b)" gives this callee an output it doesn't have.
  const std::string one = "()(arg_u32 %f)";
  const std::string array = "()(arg_u32 %f[2])";
  // The actuals differ from the formals in one property at a time, such as "align 8" against the
  // natural 4 of a u32. A call through $d0 names no function, so the formals have to come from the
  // list in brackets or from &sig. %open is also a formal parameter of &x, yet the complaint
  // expected is about its size, not its scope.
  expectComplaints({
      {call(one, "arg_f32 %a;", "&callee ^(%a)"), "Incompatible types of formal and actual parameters"},
      {call(one, "align 8 arg_u32 %a;", "&callee ^(%a)"),
       "Incompatible alignment of formal and actual parameters"},
      {call(one, "arg_u32 %a[2];", "&callee ^(%a)"), "Actual parameter must be scalar (not array)"},
      {call(one, "", "&callee ^(%p)"), "Call arguments must be defined in arg segment"},
      {call(array, "arg_u32 %a;", "&callee ^(%a)"), "Actual parameter must be an array"},
      {call(array, "arg_u32 %a[3];", "&callee ^(%a)"),
       "Incompatible formal and actual parameters: arrays must have the same length"},
      {call(array, "", "&callee ^(%open)"),
       "Actual parameter must have fixed size (cannot be flexible array)"},
      {call(one, "arg_u32 %a; arg_u32 %b;", "&callee ^(%a, %b)"), "Invalid number of input parameters"},
      {call(one, "arg_u32 %a; arg_u32 %b;", "&callee ^(%a) (%b)"), "Invalid number of output parameters"},
      {call(one, "arg_f32 %a;", "$d0 ^(%a) [&callee]"), "Incompatible types of formal and actual parameters"},

      {call(one, "arg_f32 %a;", "$d0 ^(%a) &sig"), "Incompatible types of formal and actual parameters"},
      {call("(arg_u32 %r)(arg_u32 %f)", "arg_f32 %a; arg_u32 %b;", "$d0 ^(%a) (%b) &sig"),
       "Incompatible types of formal and actual parameters"},
  });
}

// Operands count from 0, so "not_b32 $s0" has its destination but lacks operand 1. As a missing
// operand has no place in the text, the instruction is blamed; a wrong operand is blamed itself,
// like the 64-bit $d2 in a 32-bit add.
TEST(Validator, BlamesTheItemThatBreaksAnOpcodesRule) {
  expectComplaints({
      {inKernel("^mad_u8 $s0, $s1, $s2, $s3;"),
       "Instruction has invalid type (u8), expected one of: s32, s64, u32, u64"},
      {inKernel("^not_b32 $s0;"), "Missing operand 1, expected one of: an immediate or wavesize, a register"},
      {inKernel("add_u32 $s0, $s1, ^$d2;"), "Operand 2 size does not match operation size"},
      {inKernel("ld_group_u32 $s0, ^[&g];"), "Address segment does not match instruction segment"},
  });
}

TEST(Validator, TellsWhereAndWhat) {
  const std::string text = kVersion + "global_u32 &x;\nglobal_b1 &y;";
  BrigContainer program;
  ASSERT_TRUE(assemble(text, program));
  Validator validator(program);
  EXPECT_FALSE(validator.validate(Validator::kWholeProgram, true));
  EXPECT_EQ(validator.getErrorCode(), 100);
  // Without the source text the message gives the section and offset and prints the item as HSAIL.
  // Offset 64 is the directive of &y; another directive in front of it would move it, here and in
  // the edit below.
  EXPECT_EQ(validator.getErrorMsg(),
            "Error in .directives section, at offset 64:\n"
            "b1 is not a valid type for arguments and variables: global_b1 &y;");

  // Mends the program in place and reuses the same validator, which must read the changed item and
  // drop the earlier code and message.
  DirectiveVariable(program.directives().at(64)).type(BRIG_TYPE_B8);
  EXPECT_TRUE(validator.validate());
  EXPECT_EQ(validator.getErrorCode(), 0);
  EXPECT_EQ(validator.getErrorMsg(text), "");
}

// Each of these programs is wrong in the other one's machine model.
TEST(Validator, ServesTwoThreadsAtOnce) {
  // A 32-bit address register fits a global load in the small model, a 64-bit one in the large. If
  // the threads shared the model or other state, one would check its loads by the other's rules;
  // 200 loads and 50 rounds make an overlap likely.
  const auto validateOften = [](const std::string& model, const std::string& load) {
    std::string text = "version 0:95:$full:" + model + "; kernel &k() {";
    for (int i = 0; i < 200; ++i) text += load;
    BrigContainer program;
    ASSERT_TRUE(assemble(text + "};", program));
    for (int i = 0; i < 50; ++i) ASSERT_TRUE(Validator(program).validate());
  };
  std::thread other(validateOften, "$small", "ld_global_u32 $s0, [$s1];");
  validateOften("$large", "ld_global_u32 $s0, [$d1];");
  // A failed ASSERT leaves only the lambda, so this line is still reached. Destroying a thread
  // that hasn't been joined would end the whole process.
  other.join();
}

TEST(Validator, TakesTimeInProportionToTheProgram) {
  // Label i is the target of branches 2i and 2i + 1, so with 4 steps the branches go to @l0, @l0,
  // @l1 and @l1. The distance back grows with i, and the constants all differ, so a search through
  // earlier labels or operands would show as more than linear time.
  const auto secondsFor = [](int count) {
    std::string text = kVersion + "kernel &k() {\n";
    for (int i = 0; i < count; ++i)
      text += "@l" + std::to_string(i) + ": cbr $c0, @l" + std::to_string(i / 2) + ";\nadd_u32 $s0, $s0, " +
              std::to_string(i) + ";\n";
    BrigContainer program;
    // EXPECT and not ASSERT, because ASSERT returns without a value and this lambda has to return
    // a number.
    EXPECT_TRUE(assemble(text + "};", program));
    // The clock starts after assembling, so only building and running the validator is measured.
    const double start = processorSeconds();
    EXPECT_TRUE(Validator(program).validate());
    return processorSeconds() - start;
  };
  EXPECT_TRUE(growsByLength(secondsFor, 2000));
}
