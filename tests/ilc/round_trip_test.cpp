// Every keyword, modifier and register file goes from text to tokens and back.
#include <gtest/gtest.h>

#include "ilc/kivil/modifiers.h"
#include "ilc/text.h"

using namespace ilc::kivil;

namespace {

// One keyword of the instruction table, with a letter for each of its operands, which operandsOf
// turns into text.
struct Row {
  const char* name;
  const char* operands;
  Group group;
};

// The table is included with IL defined to make a row of each entry, so a new keyword is tested
// without a change here. Entries under HIDDEN leave nothing behind.
constexpr Row kRows[] = {
#define HIDDEN(...)
#define IL(name, number, operands, sources, group, omba, vessa) {#name, operands, Group::group},
#include "ilc/kivil/instructions.def"
};

// Writes an example for each letter: DS becomes r1.x_z_, r2.yxwz_neg(xz) behind a space.
// `isExtended` adds the operands that go with an _ext modifier. The spelling needn't be the one
// textOf uses, as only the tokens are compared with it.
std::string operandsOf(const Row& row, bool isExtended) {
  std::string text, separator = " ";
  const auto add = [&](const std::string& operand) {
    text += separator + operand;
    separator = ", ";
  };
  if (row.group == Group::DclInterface) return "[7][8] = {4, 5}";
  for (const char* operand = row.operands; *operand; ++operand) switch (*operand) {
      case 'D':
        add("r1.x_z_");
        break;
      case 'S':
        add("r2.yxwz_neg(xz)");
        break;
      case 'L':
        add("7");
        break;
      case 'X':
        add("1.5");
        break;
      case 'N':
        add("3");
        break;
      case '#':
        add("64, 2, 1");
        break;
      case '*':
        // This list and the macro's operands below end the text at once, so nothing that follows
        // them, not even extended operands, is added.
        return text + " = { 4, 5 }";
      case 'M':
        return text + "( r1, r2.x___),(r3,r4.x)";
    }
  // Groups from Load to SampleInfo take two more and the others one. This counts on the order of
  // the enum.
  const int more = !isExtended ? 0 : row.group >= Group::Load && row.group <= Group::SampleInfo ? 2 : 1;
  for (int i = 0; i < more; ++i) add("r3.x");
  return text;
}

// An example of the modifier in a text; empty when the table says that it isn't written.
std::vector<std::string> examplesOf(const Modifier& modifier) {
  // Only what stands before a slash in the table is the modifier's text; without a slash it is the
  // whole.
  const std::string text(modifier.text,
                         std::string_view(modifier.text).find_first_of("/") == std::string::npos
                             ? std::string_view(modifier.text).size()
                             : std::string_view(modifier.text).find_first_of("/"));
  std::vector<std::string> examples;
  const auto forNames = [&](auto write) {
    // Goes on until nameOf has no more. Empty names are gaps in the table, and numbers above the
    // mask don't fit into the modifier's bits.
    for (uint32_t i = 0; const auto name = modifier.names->nameOf(i); ++i)
      if (i <= modifier.mask() && !name->empty()) examples.push_back(write(std::string(*name)));
  };
  if (modifier.flags & Modifier::Unwritten) return {};
  switch (modifier.form()) {
    case Modifier::Flag:
      return {text};
    case Modifier::Number:
    case Modifier::Hex:
      return {text + "(1)"};
    case Modifier::Name:
    case Modifier::CompareWith:
      forNames([&](const std::string& name) { return text + "(" + name + ")"; });
      break;
    case Modifier::Kind:
      forNames([&](const std::string& name) { return text + "(" + name + ",unnorm)"; });
      break;
    case Modifier::Word:
      // Here the name is itself the modifier, so the table's text isn't put before it.
      forNames([&](const std::string& name) { return "_" + name; });
      break;
    case Modifier::Fixed71:
    case Modifier::Fixed34:
      return {text + "(-1.5)"};
    case Modifier::Unroll:
      return {text + "(0)", text + "(4095)"};
    case Modifier::TexelOffsets:
      return {text + "(1.5,-0.5,-64)"};
    case Modifier::LanePattern:
      return {"_wf_shl(3)",
              "_row_ror(15)",
              "_row_mirror",
              "_row_half_mirror",
              "_row_bcast(31)",
              "_qp(27)",
              "_mask(31)_bound(off)_disable_row(0x3)_disable_bank(0x8)"};
    case Modifier::Arena:
      return {"_arena_id(1)"};
    case Modifier::Address64:
      return {"_addr(64)"};
    case Modifier::GlobalFlags:
      return {" refactoringAllowed | flat_address_ptr32"};
    default:
      // Modifiers of a form without a case above get no example, and so no round trip; a new form
      // needs a case here.
      return {};
  }
  return examples;
}

// What a modifier can't stand without.
std::string contextOf(const Row& row, const Modifier& modifier) {
  // The first test that fits decides, so the special cases of UAVs must stay above the general
  // ones.
  const std::string text = modifier.text;
  const bool isUav = row.group >= Group::UavLoad && row.group <= Group::UavAtomic;
  if (modifier.place == Modifier::Resource && isUav)
    return text == "_fmt"    ? "_ext_indirect_type(2d)"
           : text == "_type" ? "_ext_indirect"
                             : "_ext_indirect_untyped";
  if (text == "_untyped" || (text == "_access" && isUav))
    return "_ext_indirect" + std::string(text[1] == 'a' ? "_untyped" : "");
  // The letter behind the underscore tells the two apart: _access needs _untyped as well, while
  // _untyped is the example itself and would stand there twice.
  if (text == "_indirect" && isUav)
    return row.group == Group::UavLoad || row.group == Group::UavLoadMip || row.group == Group::UavStore ||
                   row.group == Group::UavAtomic
               ? "_ext_type(2d)"
               : "_ext_untyped";
  if (modifier.flags & Modifier::Extended) return "_ext_id(0)";
  if (text == "_ext" && !isUav && row.group != Group::SrvLoad) return "_id(0)";
  if (text == "_offset") return "_cntop(add)";
  if (text == "_cntop" || text == "_wvflag") return "_offset(1)_cntop(add)";
  return "";
}

// The line may come back in another spelling, so its text isn't compared with the first one.
// Instead the written text must give the same tokens, and these the same text once more.
void expectRoundTrip(const std::string& line) {
  // Any line that begins with u gets both declarations, which covers the uav keywords; the ids 0
  // and 1 are those used in the examples.
  const std::string declarations = line[0] == 'u' ? "dcl_raw_uav_id(0)\ndcl_arena_uav_id(1)\n" : "";
  const std::string program = "il_cs_2_0\n" + declarations + line + "\nend\n";
  ASSERT_EQ(faultsOf(program), "") << line;
  const std::vector<uint32_t> tokens = tokensOf(program);
  const std::string text = textOf(tokens);
  EXPECT_EQ(text.find("!!"), std::string::npos) << text;
  EXPECT_EQ(faultsOf(text), "") << line << " became\n" << text;
  EXPECT_EQ(tokensOf(text), tokens) << line << " became\n" << text;
  EXPECT_EQ(textOf(tokensOf(text)), text);
}

}  // namespace

TEST(RoundTrip, EveryKeywordWithEveryModifier) {
  for (const Row& row : kRows) {
    const std::string name = row.name;
    if (name == "end" || name == "init_semaphore" || name == "dcl_gws_thread_count" ||
        name == "semaphore_wait")
      continue;
    const bool needsModifier = (row.group >= Group::Load && row.group <= Group::SampleInfo) ||
                               row.group == Group::FlatLoad || row.group == Group::FlatAtomic;
    const bool isMacro = name == "mdef" || name == "mcall" || name == "dcl_max_output_vertex_count";
    if (name == "mdef") continue;  // it needs a body
    const std::string number = isMacro ? "(5)" : "";
    // These keywords aren't tried bare, but with the least that their group asks for.
    const std::string required = row.group == Group::OrderedCount  ? "_offset(1)_cntop(add)"
                                 : row.group == Group::DclUserData ? "_api_slot(1)"
                                 : row.group == Group::ReadOther   ? "_wf_shl(1)"
                                 : row.group == Group::FlatLoad    ? "_size(dword)"
                                 : row.group == Group::FlatAtomic  ? "_op(add)"
                                 : needsModifier                   ? "_resource(0)"
                                                                   : "";
    expectRoundTrip(name + required + number + operandsOf(row, false));
    // The list ends with a null pointer. Each example is a program of its own, so a failure names
    // one modifier of one keyword.
    for (const Modifier* const* modifier = modifiersOf(row.group); *modifier; ++modifier)
      for (const std::string& example : examplesOf(**modifier)) {
        // With no text its example would be a bare (1), which is no modifier by itself; the macros
        // get their number from `number`.
        if (!*(*modifier)->text && (*modifier)->form() == Modifier::Number) continue;
        const std::string modifiers = contextOf(row, **modifier) + example;
        // An _ext from the context counts like one in the example, since either calls for the
        // additional operands.
        expectRoundTrip(name + modifiers + number +
                        operandsOf(row, modifiers.find("_ext") != std::string::npos));
      }
  }
}

TEST(RoundTrip, EveryRegisterFile) {
  // The number of a file has six bits in a token, hence 64 of them; those without a prefix aren't
  // in use.
  for (uint32_t number = 0; number < 64; ++number) {
    const RegisterFileInfo& file = registerFileInfo(number);
    if (!file.prefix) continue;
    for (const std::string stage : {"ps", "vs"}) {
      const std::string prefix = stage == "ps" ? file.pixelPrefix : file.prefix;
      // A prefix with an exclamation mark can't be written in this stage, though perhaps in the
      // other.
      if (prefix[0] == '!') continue;
      const bool isGeneric = number == static_cast<uint32_t>(RegisterFile::GenericInput) ||
                             number == static_cast<uint32_t>(RegisterFile::GenericOutput);
      const std::string declaration = isGeneric ? "dcl_input_generic v0\n" : "";
      const std::string array = file.has(RegisterFileInfo::Numbered) ? "2[5]" : "[5]";
      const bool hasIndex =
          file.has(RegisterFileInfo::Array) || number == static_cast<uint32_t>(RegisterFile::This);
      // A prefix p becomes p2[5] or p[5] if it takes an index, p alone if it has no number, and p0
      // otherwise.
      const std::string name = prefix + (hasIndex                                 ? array
                                         : file.has(RegisterFileInfo::Unnumbered) ? ""
                                                                                  : "0");
      const std::string text =
          "il_" + stage + "_2_0\n" + declaration + "mov " + name + ".x___, " + name + ".y\nend\n";
      EXPECT_EQ(faultsOf(text), "") << text;
      EXPECT_EQ(textOf(tokensOf(text)), text);
      const std::vector<uint32_t> tokens = tokensOf(text);
      // Counted from the end, the source's register token is the third, or the fourth for arrays,
      // whose index takes a token more. Bits 16 to 21 hold the file, so this catches two files
      // that share a spelling, which the comparison of texts can't.
      EXPECT_EQ(tokens[tokens.size() - 3 - file.has(RegisterFileInfo::Array)] >> 16 & 63, number) << text;
    }
  }
}

TEST(RoundTrip, OperandsInAllForms) {
  // This text must come back letter for letter, so it follows the writer's own layout: the
  // indentation of blocks, the comment, and even the blanks at the ends of some lines, which an
  // editor must not strip.
  const std::string program = R"(mdef(3)_out(1)_in(2)_outline
add out0, in0, in1
mend
il_hs_2_0
; a 100% comment
dcl_cb cb0[12]
dcl_immed_cbcount = 2 
     0x3f800000 
     0x7 
dcl_literal l0, 0x3F800000, 0x00000001, 0x80000000, 0x7FC00000
def c1, 1.0, -0.5, 1.000000000e10, 0x7F800000
dcl_function_table_id(2) = { 1, 2, 3 }
dcl_interface_ptr_id(1)_dynamic(1)[4][5] = { 2 }
dcl_num_thread_per_group 64, 2, 1 
dcl_global_flags refactoringAllowed | enableDoubleOps
func 4
    mov_sat_x4_rtz_fnone r0.xy01, c[a0.y+4]_neg(xw)_invert_abs_divcomp(w)_clamp
    add_prec(xz) x2[r1.y+3], v[r1.x+2][7], cb3[al+1]
    add_prec o[r2.w+1], vicp[1][a0+2], icb[3].xx00
    mov vocp[2][1].x___, this[0]
    ifc_relop(ge) r0.x, r1.x
        mcall(3)( r0, r1.x___),(r2,r3.x)
    endif
ret
endfunc
end
)";
  EXPECT_EQ(faultsOf(program), "");
  // Stricter than expectRoundTrip, since the first text written must already equal the source.
  EXPECT_EQ(textOf(tokensOf(program)), program);
}
