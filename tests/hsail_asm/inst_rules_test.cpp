// The rules that opcodes set for their instructions, and the messages that tell which one is broken.
#include "hsail_asm/inst_rules.h"

#include <gtest/gtest.h>

#include <functional>

#include "hsail_asm/names.h"
#include "hsail_asm/parser.h"
#include "hsail_asm/validate.h"

using namespace HSAIL_ASM;

namespace {

// The two versions differ in the machine model alone, which sets the address size that several
// rules compare with.
const std::string kLarge = "version 0:95:$full:$large;";
const std::string kSmall = "version 0:95:$full:$small;";
// Stands for the instruction itself in Case::blamed, where operands are numbered from 0.
constexpr int kInstruction = -1;

struct Complaint {
  std::string message;
  // Stays 0 when there is no complaint. Offsets count from the start of a section, so the number
  // alone doesn't tell whether code or an operand is meant.
  uint32_t offset = 0;  // of the item to blame, in the code or the operand section
};

// Checks one instruction and not the program around it. Validation stops with an exception at the
// first broken rule, so there is one message at most, and an empty one means that validateInst
// returned.
Complaint complaintAbout(const BrigContainer& program, const Inst& inst) {
  ValidatorImpl state(program);
  // Set before machineType is called below. The version is a program's first directive and so lies
  // at offset 4.
  state.version = program.directives().at(4);
  try {
    InstValidator(state.machineType()).validateInst(inst);
    return {};
  } catch (const BrigFormatError& error) {
    // Tells a broken instruction rule from other format errors, which the same exception type can
    // carry under another code.
    EXPECT_EQ(error.code, kBrokenInstRule);
    return {error.message, error.offset};
  }
}

// A statement, changed or not, and what is wrong with it.
struct Case {
  std::string statement;
  // Empty for a statement that keeps the rules; blamed isn't looked at then.
  std::string message;
  int blamed = kInstruction;  // or an operand
  // Runs on the assembled instruction, for faults that the text can't express or that the parser
  // wouldn't produce.
  std::function<void(const Inst&)> change = {};
  std::string version = kLarge;
};

// Declares one symbol of each sort that the statements name, and opens the kernel. Nothing in it
// makes an instruction, so the statement under test is the first one in the code section.
const std::string kBefore = R"(
extension "IMAGE"; extension "kiv:qrn";
global_u32 &word; group_u32 &shared; global_roimg &picture; global_rwimg &canvas; global_samp &sampler;
function &f()(); signature &sig();
kernel &k(kernarg_u32 %arg) {
  labeltargets %targets = {@here}; fbarrier %fb;
  )";
// Defines the label that %targets and the branches refer to. Without it no case would assemble.
const std::string kBehind = "\n@here: ret; };";

void expectComplaints(const std::vector<Case>& cases) {
  for (const Case& test : cases) {
    SCOPED_TRACE(test.statement);
    const std::string text = test.version + kBefore + test.statement + kBehind;
    BrigContainer program;
    std::string report;
    if (!assemble(text, program, &report)) {
      // A statement that doesn't assemble fails the test, but the other cases still run.
      ADD_FAILURE() << report;
      continue;
    }
    // Offset 4 is the first instruction, which is the one from test.statement, even where it
    // stands in a block of its own or behind a table.
    const Inst inst = program.insts().at(4);
    if (test.change) test.change(inst);
    const Complaint complaint = complaintAbout(program, inst);
    EXPECT_EQ(complaint.message, test.message);
    // A valid statement has no item to blame, so its offset isn't compared.
    if (test.message.empty()) continue;
    // An operand is blamed by its offset in the operand section. A missing operand has no item
    // there, so those cases blame the instruction.
    EXPECT_EQ(complaint.offset,
              test.blamed == kInstruction ? inst.brigOffset() : inst.operandRef(unsigned(test.blamed)));
  }
}

// Wraps an edit of one instruction format as a change of a plain Inst. The edit is captured by
// copy because the returned function is stored in a Case and called later.
template <class Format, class Edit>
std::function<void(const Inst&)> change(Edit edit) {
  return [=](const Inst& inst) { edit(Format(inst)); };
}
// A null operand stands for a missing one.
const auto withoutOperand1 = change<Inst>([](const Inst& inst) { inst.operand(1, Operand()); });

}  // namespace

TEST(InstRules, KnowEveryOpcodeAndNoOther) {
  BrigContainer program;
  const auto inst = program.append<InstBasic>();
  // Tries each value that the 16-bit opcode field can hold on a single InstBasic. Known opcodes
  // may well complain about the format or the operands; only the message about the opcode itself
  // counts.
  for (unsigned opcode = 0; opcode <= 0xFFFF; ++opcode) {
    inst.opcode(BrigOpcode(opcode));
    const bool isUnknown = complaintAbout(program, inst).message == "Invalid instruction opcode";
    // opcode2str has a name for just the known opcodes, so rules and names must cover the same
    // set.
    EXPECT_EQ(isUnknown, opcode2str(opcode) == nullptr) << opcode;
  }
}

TEST(InstRules, AskForAFormat) {
  BrigContainer program;
  const auto check = [&](const Inst& inst, BrigOpcode opcode) {
    // The appended items have no operands, so the expected messages also show that the format is
    // checked before the operands.
    inst.opcode(opcode);
    return complaintAbout(program, inst).message;
  };
  EXPECT_EQ(check(program.append<InstCmp>(), BRIG_OPCODE_ADD),
            "Invalid instruction format, expected InstBasic or InstMod");
  EXPECT_EQ(check(program.append<InstBasic>(), BRIG_OPCODE_CVT),
            "Invalid instruction format, expected InstCvt");
  EXPECT_EQ(check(program.append<InstMod>(), BRIG_OPCODE_POPCOUNT),
            "Invalid instruction format, expected InstSourceType");
}

TEST(InstRules, NameTheValuesOfAProperty) {
  // A plain modifier has no rounding, which the parser wouldn't leave out: add_f32 as written is
  // valid. The row that uses this says ftz, so that the instruction is an InstMod and has the
  // field to clear.
  const auto noRound = change<InstMod>([](const InstMod& i) { i.modifier(AluModifier()); });
  const std::string have = "Instruction has invalid ";
  // Each message names the property, the value found and the values allowed for this opcode,
  // sorted as text, so width(1024) comes before width(128). What is allowed can depend on other
  // fields. Conversion from f16 to f32 is exact and takes no rounding, while f32 to s32 wants an
  // integer rounding such as neari. A brn to a label must have width(all), but one through a
  // register may have width(1).
  expectComplaints({
      // arithmetic
      {"mad_u8 $s0, $s1, $s2, $s3;", have + "type (u8), expected one of: s32, s64, u32, u64"},
      {"nfma_u32 $s0, $s1, $s2, $s3;", have + "type (u32), expected one of: f16, f32, f64"},
      {"add_pp_u32 $s0, $s1, $s2;", have + "packing (pp), expected: none"},
      {"add_u16x2 $s0, $s1, $s2;",
       have + "packing (none), expected one of: pp, pp_sat, ps, ps_sat, sp, sp_sat, ss, ss_sat"},
      {"add_pp_sat_u16x2 $s0, $s1, $s2;", ""},
      {"max_ftz_s32 $s0, $s1, $s2;", have + "modifier (ftz), expected: none"},
      {"max_ftz_f32 $s0, $s1, $s2;", ""},
      {"add_ftz_f32 $s0, $s1, $s2;", have + "rounding (none), expected one of: down, near, up, zero",
       kInstruction, noRound},
      {"add_f32 $s0, $s1, $s2;", ""},

      // comparisons and conversions
      {"cmp_lt_b1_b32 $c0, $s1, $s2;", have + "comparison operator (lt), expected one of: eq, ne"},
      {"cmp_equ_b1_f32 $c0, $s1, $s2;", ""},
      {"cmp_eq_pp_u16x2_s8x4 $s0, $s1, $s2;", have + "type (u16x2), expected: u8x4"},
      {"cvt_u32_s32 $s0, $s1;",
       have + "src type (s32), expected one of: b1, f16, f32, f64, s16, s64, s8, u16, u64, u8"},
      {"cvt_near_s32_f32 $s0, $s1;",
       have + "rounding (near), expected one of: downi, downi_sat, neari, neari_sat, upi, upi_sat, zeroi, "
              "zeroi_sat"},
      {"cvt_near_f32_f16 $s0, $s1;", have + "rounding (near), expected: none"},
      {"cvt_ftz_near_f32_s32 $s0, $s1;", have + "modifier (ftz), expected: none"},
      {"combine_v2_b64_b64 $d0, ($d0, $d1);", have + "combination of src type and type"},
      {"unpack_s32_u8x4 $s0, $s1, 1;",
       have + "src type (u8x4), expected one of: s16x2, s16x4, s16x8, s32x2, s32x4, s8x16, s8x4, s8x8"},

      // memory
      {"st_kernarg_u32 $s0, [%arg];",
       have + "storage class (kernarg), expected one of: arg, flat, global, group, private, spill"},
      {"qrn_ld_global_u32 $s0, [&word];", have + "storage class (global), expected: region"},
      {"ld_global_u32 $s0, [&word];",
       have + "width (none), expected one of: width(1), width(1024), width(1048576), width(1073741824), "
              "width(128), width(131072), width(134217728), width(16), width(16384), width(16777216), "
              "width(2), width(2048), width(2097152), width(2147483648), width(256), width(262144), "
              "width(268435456), width(32), width(32768), width(33554432), width(4), width(4096), "
              "width(4194304), width(512), width(524288), width(536870912), width(64), width(65536), "
              "width(67108864), width(8), width(8192), width(8388608), width(all), width(WAVESIZE)",
       kInstruction, change<InstMem>([](const InstMem& i) { i.width(BRIG_WIDTH_NONE); })},
      {"atomic_add_global_b32 $s0, [&word], 1;", have + "type (b32), expected one of: s32, s64, u32, u64"},
      {"atomicnoret_exch_global_b32 [&word], 1;",
       have +
           "atomic operation (exch), expected one of: add, and, cas, dec, inc, max, min, or, st, sub, xor"},
      {"atomic_ld_global_rel_b32 $s0, [&word];",
       have + "memory order (rel), expected one of: acq, relaxed, sc"},
      {"atomic_add_global_u32 $s0, [&word], 1;",
       have + "memory scope (none), expected one of: cmp, system, wg", kInstruction,
       change<InstAtomic>([](const InstAtomic& i) { i.memoryScope(BRIG_MEMORY_SCOPE_NONE); })},

      // images
      {"rdimage_v4_1db_f32_roimg_f32 ($s0, $s1, $s2, $s3), $d0, $d1, $s4;",
       have + "geom (1db), expected one of: 1d, 1da, 2d, 2da, 3d"},
      {"stimage_v4_1d_f32_roimg_u32 ($s0, $s1, $s2, $s3), $d0, $s4;",
       have + "image type (roimg), expected: rwimg"},
      {"ldimage_v4_1d_f32_roimg_s32 ($s0, $s1, $s2, $s3), $d0, $s4;",
       have + "coord type (s32), expected: u32"},

      // control
      {"brn_width(1) @here;", have + "width (width(1)), expected: width(all)"},
      {"brn_width(1) $d0;", ""},
      {"barrier;", have + "memory order (relaxed), expected: none", kInstruction,
       change<InstBar>([](const InstBar& i) { i.memoryOrder(BRIG_MEMORY_ORDER_RELAXED); })},
      {"sync;", have + "memory fence (none), expected one of: fboth, fglobal, fgroup", kInstruction,
       change<InstBar>([](const InstBar& i) { i.memoryFence(BRIG_MEMORY_FENCE_NONE); })},
  });
}

TEST(InstRules, CompareSizesWithTheMachineModel) {
  // On the large model a global address has 64 bits, so lda_global_u32 is too narrow, and the u32
  // source of stof_global is too. The last row turns this round: the small model bars a 64-bit
  // atomic operation. Its empty braces skip the change to reach the version field.
  expectComplaints({
      {"lda_global_u32 $s0, [&word];", "Instruction type must match segment kind and machine model"},
      {"lda_group_u64 $d0, [&shared];", ""},
      {"stof_global_u64_u32 $d0, $s1;", "Src type must match segment kind and machine model"},
      {"segmentp_global_b1_u32 $c0, $s1;", "Source type size must match machine model"},
      {"ldc_u32 $s0, @here;", "Instruction type size must match machine model"},
      {"atomic_add_global_u64 $d0, [$s1], $d2;",
       "Instruction type size 64 is not allowed with small machine model",
       kInstruction,
       {},
       kSmall},
  });
}

// Each row gives the index of the operand to blame, since the message and the blamed item are set
// apart from each other and could disagree.
TEST(InstRules, NameTheFormsOfAnOperand) {
  // Some limits are worked out from other fields. combine_v2_b128_b32 wants 128 / 32 = 4 registers
  // in spite of its v2, u8x4 has four lanes and so takes the indices 0 to 3, and a 2d image needs
  // two coordinates where a 3d one needs three. A repeated register is wrong in the destination of
  // a load, where two values would land in it, but fine as the source of a store.
  expectComplaints({
      {"not_b32 $s0, $s1;", "Missing operand 1, expected one of: an immediate or wavesize, a register",
       kInstruction, withoutOperand1},
      {"not_b32 3, $s1;", "Invalid operand 0, expected: a register", 0},
      {"not_b32 $s0, $s1, $s2;", "Invalid operand 2, expected: null", 2},
      {"not_b32 $d0, $s1;", "Operand 0 size does not match operation size", 0},
      {"cvt_f32_u32 $s0, $d1;", "", 1},  // a wider register may hold an integer
      {"popcount_u32_b64 $s0, $s1;", "Operand 1 size does not match source type size", 1},
      {"shl_u64 $d0, $d1, $d2;",
       "Invalid operand 2, expected one of: a 32-bit immediate or wavesize, an 's' register", 2},
      {"workitemid_u32 $s0, 2;", ""},
      {"workitemid_u32 $s0, 3;", "Invalid operand 1, expected: a 32-bit immediate with value 0, 1 or 2", 1},
      {"ld_v2_global_u32 ($s1, $s1), [&word];",
       "Destination vector operand must not include the same register more than once", 0},
      {"st_v2_global_u32 ($s1, $s1), [&word];", ""},
      {"ld_v2_global_b128 ($d0, $d1), [&word];", "Invalid operand 0, expected: a register", 0},
      {"combine_v2_b128_b32 $q0, ($s0, $s1);", "Invalid operand 1, expected: a vector of 4 registers", 1},
      {"atomic_add_global_u32 $s0, [&word], 1, 2;", "Invalid operand 3, expected: null", 3},
      {"unpackcvt_f32_u8x4 $s0, $s1, 4;",
       "Invalid operand 2, expected: a 32-bit immediate with value 0, 1, 2 or 3", 2},
      {"cmov_b32 $s0, $s1, $s2, $s3;",
       "Invalid operand 1, expected one of: an 1-bit immediate or wavesize, a 'c' register", 1},
      {"qrn_madu $d0, $s1, $s2, $s3;",
       "Invalid operand 3, expected one of: a 64-bit immediate or wavesize, a 'd' register", 3},
      {"initfbar $d0;", "Invalid operand 0, expected one of: an fbarrier, an 's' register", 0},

      // images are registers or symbols
      {"stimage_v4_1d_f32_rwimg_u32 ($s0, $s1, $s2, $s3), [&canvas], $s4;", ""},
      {"stimage_v4_1d_f32_rwimg_u32 ($s0, $s1, $s2, $s3), [&picture], $s4;",
       "Invalid operand 1, expected one of: a 'd' register, a read-write image", 1},
      {"rdimage_v4_1d_f32_roimg_f32 ($s0, $s1, $s2, $s3), [&picture], [&canvas], $s4;",
       "Invalid operand 2, expected one of: a 'd' register, a sampler", 2},
      {"ldimage_v4_2d_f32_roimg_u32 ($s0, $s1, $s2, $s3), $d0, $s4;",
       "Invalid operand 2, expected: a vector of 2 registers", 2},
      {"ldimage_v4_3d_f32_roimg_u32 ($s0, $s1, $s2, $s3), $d0, ($s4, $s5);",
       "Invalid operand 2, expected: a vector of 3 registers", 2},
      {"queryimagewidth_u32_roimg $s0, [&canvas];",
       "Invalid operand 1, expected one of: a 'd' register, a read-only image", 1},

      // of two faults the row's first one counts
      {"st_global_u32 $c0, 5;", "Operand 0 size does not match operation size", 0},
      {"qrn_st_region_u32 $c0, 5;", "Invalid operand 1, expected: an address", 1},
      {"cbr $s0, @here;", "Invalid operand 0, expected: a 'c' register", 0,
       change<InstBr>([](const InstBr& i) { i.width(BRIG_WIDTH_NONE); })},
  });
}

TEST(InstRules, CompareAddressesWithTheInstruction) {
  // Without a segment in its name an instruction expects a flat address, so a global symbol
  // doesn't fit but [$d1+4] does. The register must be as wide as an address: on the large model a
  // global one takes $d1 and refuses $s1, and on the small model $d1 is refused. The type of the
  // loaded value is compared with the symbol only where images are involved: f32 from a u32
  // variable passes.
  expectComplaints({
      {"ld_u32 $s0, [&word];", "Address segment does not match instruction segment (expected flat address)",
       1},
      {"ld_u32 $s0, [$d1+4];", ""},
      {"ld_group_u32 $s0, [&word];", "Address segment does not match instruction segment", 1},
      {"ld_global_u32 $s0, [$s1];", "Address size does not match instruction type", 1},
      {"ld_group_u32 $s0, [$d1];", ""},
      {"ld_global_u32 $s0, [$d1];", "Address size does not match instruction type", 1, {}, kSmall},
      {"ld_global_f32 $s0, [&word];", ""},
      {"ld_global_f32 $s0, [&picture];", "Opaque symbol used in address does not match instruction type", 1},
      {"ld_global_roimg $d0, [&word];", "Instruction type does not match address symbol type", 1},
  });
}

TEST(InstRules, CheckTablesOfTargets) {
  // The common start of the messages about a table that can't serve as a list of targets; each row
  // adds what was expected.
  const std::string invalid = "Invalid descriprion of jump targets; expected a reference to ";
  const auto table = [](auto edit) {
    // Follows operand 1 to the variable it refers to, so the edit changes the table's directive
    // and leaves the instruction alone.
    return change<Inst>([=](const Inst& i) { edit(OperandLabelVariableRef(i.operand(1)).symbol()); });
  };
  // Like table, for edits of the modifier bits. The lambda given to table holds its own copy of
  // edit, so it can still run after this call has returned.
  const auto modifier = [&](auto edit) {
    return table([=](const DirectiveVariable& variable) {
      // The modifier is read into a local copy, so without the call that writes it back the edit
      // would be lost.
      SymbolModifier bits = variable.modifier();
      edit(bits);
      variable.modifier(bits);
    });
  };
  // A valid start for the rows below: an initialized array with one element of u64, the size of a
  // code address on the large model.
  const std::string brn = "global_u64 %table[1] = {@here}; brn $d0, %table;";
  // Each damaged brn row breaks one property of the valid table, so the message can come from that
  // property alone. With type u32 the element type is still among the allowed ones, but its size
  // no longer fits the large model; s64 has the right size and the wrong type. Copying another
  // operand into the place of the list gives an operand that exists but has the wrong kind, which
  // blames that operand, while a null one blames the instruction.
  expectComplaints({
      {"brn $d0, %targets;", ""},
      {"brn @here, %targets;", "Invalid operand 1, expected: null", 1},
      {"brn $d0;", "Invalid operand 1, expected one of: a list of jump targets, null", 1,
       change<Inst>([](const Inst& i) { i.operand(1, i.operand(0)); })},
      {brn, ""},
      {brn, invalid + "an array initialized with labels", 1,
       modifier([](auto& bits) { bits.isArray(false); })},
      {brn, invalid + "an array initialized with labels", 1,
       table([](const DirectiveVariable& variable) { variable.init(Directive()); })},
      {brn, invalid + "an array definition", 1, modifier([](auto& bits) { bits.isDeclaration(true); })},
      {brn, invalid + "a non-empty array initialized with labels", 1,
       modifier([](auto& bits) { bits.isFlexArray(true); })},
      {brn, "Array of labels must have type u32 or u64", 1,
       table([](const DirectiveVariable& variable) { variable.type(BRIG_TYPE_S64); })},
      {brn, "Array type does not match machine model", 1,
       table([](const DirectiveVariable& variable) { variable.type(BRIG_TYPE_U32); })},

      {"{ call $d0 () () [&f]; }", ""},
      {"{ call $d0 () () &sig; }", ""},
      {"{ call &f () (); }", "Missing operand 2, expected: a list of arguments", kInstruction,
       change<Inst>([](const Inst& i) { i.operand(2, Operand()); })},
      {"{ call $d0 () (); }", "Invalid operand 3, expected one of: a list of call targets, null", 3,
       change<Inst>([](const Inst& i) { i.operand(3, i.operand(1)); })},
      {"{ call $d0 () () &sig; }", "Invalid operand 3, expected: null", 3, change<Inst>([](const Inst& i) {
         // Turns the call through a register into a direct call of a function, which must not have
         // a list of targets in operand 3. The new operand is appended to the program's own
         // container because operands are referred to by their offset in it.
         i.operand(1, i.container()->append<OperandFunctionRef>());
         // Set along with the function reference, so that the width suits a direct call and the
         // leftover &sig is the fault under test.
         InstBr(i).width(BRIG_WIDTH_ALL);
       })},
  });
}
