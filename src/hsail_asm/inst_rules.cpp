/*
 * Checks an instruction against a row of rules chosen by its opcode. The rows come from
 * inst_rules.def, which is included twice with different macros: first to define an array of steps
 * for each row, then to fill a table from opcodes to rows at compile time. validateInst walks the
 * row in order, keeps track of which variant applies, and hands the steps that apply to
 * validateRule. A failed step raises an error and ends the walk, so later steps can build on
 * earlier ones.
 */
#include "hsail_asm/inst_rules.h"

#include "hsail_asm/inst_values.h"
#include "hsail_asm/names.h"
#include "hsail_asm/validator.h"

namespace HSAIL_ASM {

// One step of a row.
struct InstValidator::Rule {
  enum Kind : uint8_t { kFormat, kValue, kTypeSize, kOperands, kWhen, kEnd };

  // The macros below fill the members by position, so their order matters. Each kind uses only
  // some of them and leaves the rest at their defaults.
  Kind kind;
  InstProperty property = {};
  ValueSet values = {};
  InstProperty property2 = {};  // of kWhen, the same as `property` unless there are two
  ValueSet values2 = {};
  TypeSizeRule typeSize = {};
  uint8_t firstOperand = 0;
  uint8_t lastOperand = 0;
  OperandRule operands = {};
};

namespace {
using Rule = InstValidator::Rule;
using namespace rules;

// ---- the rows ----

constexpr Rule typeSizeRule(InstProperty type, TypeSizeRule size) {
  // Set by name, as the members of kWhen come before it.
  Rule rule{Rule::kTypeSize, type};
  rule.typeSize = size;
  return rule;
}

constexpr Rule operandRule(uint8_t first, uint8_t last, OperandRule operands) {
  Rule rule{Rule::kOperands};
  rule.firstOperand = first;
  rule.lastOperand = last;
  rule.operands = operands;
  return rule;
}

// The step macros end in a comma, so a row lists its steps without separators.
#define FORMAT(kind) FORMAT2(kind, kind)
#define FORMAT2(kind1, kind2) {Rule::kFormat, {}, ValueSet(BRIG_INST_##kind1) | BRIG_INST_##kind2},
#define IS(property, values) {Rule::kValue, InstProperty::property, values},
#define ATMOP(set) IS(atomicOperation, ATMOP_VALUES_##set)
#define FTZ(set) IS(ftz, FTZ_VALUES_##set)
#define GEOM(set) IS(geometry, GEOM_VALUES_##set)
#define MEMFNC(set) IS(memoryFence, MEMFNC_VALUES_##set)
#define MEMORD(set) IS(memoryOrder, MEMORD_VALUES_##set)
#define MEMSCP(set) IS(memoryScope, MEMSCP_VALUES_##set)
#define OPERATOR(set) IS(compare, OPERATOR_VALUES_##set)
#define PACKING(set) IS(pack, PACKING_VALUES_##set)
#define ROUNDING(set) IS(round, ROUNDING_VALUES_##set)
#define SEGMENT(set) IS(segment, SEGMENT_VALUES_##set)
#define WIDTH(set) IS(width, WIDTH_VALUES_##set)
#define TYPESIZE(set) typeSizeRule(InstProperty::type, TYPESIZE_VALUES_##set),
#define STYPESIZE(set) typeSizeRule(InstProperty::sourceType, TYPESIZE_VALUES_##set),
#define DST(set, size) operandRule(0, 0, {true, OPERAND_VALUES_##set, OPERAND_ATTR_##size}),
#define SRC(i, set, size) operandRule(i, i, {false, OPERAND_VALUES_##set, OPERAND_ATTR_##size}),
#define EMPTY(first, last) operandRule(first, last, {false, OPERAND_VALUES_NULL, OPERAND_ATTR_NONE}),
// Testing the same condition twice changes nothing, and invalidVariant recognises a single
// property by the repetition.
#define WHEN(property, values) WHEN2(property, values, property, values)
#define WHEN2(property1, values1, property2, values2) \
  {Rule::kWhen, InstProperty::property1, values1, InstProperty::property2, values2},
#define END {Rule::kEnd},
#define ROW(name, opcodes, rules) constexpr Rule name[] = {rules};
#include "hsail_asm/inst_rules.def"

struct Row {
  const Rule* begin = nullptr;
  const Rule* end = nullptr;
};

struct RowsByOpcode {
  // An opcode that no row lists also keeps an empty entry and is reported as invalid. If two rows
  // list the same opcode, the later one replaces the earlier.
  Row rows[kOpcodeCount + 1] = {};  // the last one, which is empty, for numbers that are no opcodes

  constexpr RowsByOpcode() {
#define OP(name) BRIG_OPCODE_##name,
#define ROW(name, opcodes, rules) \
  for (const BrigOpcode opcode : {opcodes}) rows[opcodeIndex(opcode)] = {std::begin(name), std::end(name)};
#include "hsail_asm/inst_rules.def"
  }
};
constexpr RowsByOpcode kRowsByOpcode;

bool holds(const Inst& inst, const Rule& when) {
  return when.values.contains(valueOf(inst, when.property)) &&
         when.values2.contains(valueOf(inst, when.property2));
}
}  // namespace

// ---- the checks ----

void InstValidator::validateRule(const Inst& inst, const Rule& rule) const {
  // Takes only steps that check something: kWhen and kEnd are dealt with in validateInst and would
  // be mistaken for operand rules here.
  if (rule.kind == Rule::kFormat) {
    if (!rule.values.contains(inst.kind())) invalidFormat(inst, rule.values);
  } else if (rule.kind == Rule::kValue) {
    const unsigned value = valueOf(inst, rule.property);
    if (!rule.values.contains(value)) brigPropError(inst, rule.property, value, rule.values);
  } else if (rule.kind == Rule::kTypeSize) {
    validateTypeSz(inst, rule.property == InstProperty::sourceType, rule.typeSize);
  } else {
    // The last slot is included.
    for (unsigned i = rule.firstOperand; i <= rule.lastOperand; ++i) validateOperand(inst, i, rule.operands);
  }
}

void InstValidator::validateInst(const Inst& inst) const {
  const Row& row = kRowsByOpcode.rows[opcodeIndex(inst.opcode())];
  Validator::validate(inst, -1, "Invalid instruction opcode", row.begin != row.end);
  const Rule* when = nullptr;  // the latest
  bool applies = true;         // whether the rule is for this instruction
  bool matched = false;        // whether one of the WHENs since the last END was
  for (const Rule* rule = row.begin; rule != row.end; ++rule) {
    if (rule->kind == Rule::kWhen) {
      when = rule;
      // The first WHEN that holds wins, and later ones in the block are skipped even if they hold
      // too. With WHENs for s32 and then u32, a u32 instruction skips the first group of steps and
      // runs the second; an f32 one runs neither and fails at END.
      applies = !matched && holds(inst, *rule);
      matched |= applies;
    } else if (rule->kind == Rule::kEnd) {
      // The message names the properties of the last WHEN only, so a block should test the same
      // ones throughout. An END needs a WHEN before it, or the pointer is null. Steps after it
      // apply to every variant again.
      if (!matched) invalidVariant(inst, when->property, when->property2);
      applies = true;
      matched = false;
    } else if (applies) {
      validateRule(inst, *rule);
    }
  }
}

}  // namespace HSAIL_ASM
