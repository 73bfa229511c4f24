// An instruction must obey the rules of its opcode, which inst_rules.def lists.
#include "hsail_asm/inst_operands.h"
#include "hsail_asm/inst_props.h"
#include "hsail_asm/operand_checks.h"
#include "hsail_asm/validator.h"

namespace HSAIL_ASM {

namespace {
// ---- the values that rules name ----

constexpr ValueSet NONE(0), NO(0), YES(1);

constexpr ValueSet U8(BRIG_TYPE_U8), U16(BRIG_TYPE_U16), U32(BRIG_TYPE_U32), U64(BRIG_TYPE_U64);
constexpr ValueSet S8(BRIG_TYPE_S8), S16(BRIG_TYPE_S16), S32(BRIG_TYPE_S32), S64(BRIG_TYPE_S64);
constexpr ValueSet F16(BRIG_TYPE_F16), F32(BRIG_TYPE_F32), F64(BRIG_TYPE_F64);
constexpr ValueSet B1(BRIG_TYPE_B1), B32(BRIG_TYPE_B32), B64(BRIG_TYPE_B64), B128(BRIG_TYPE_B128);
constexpr ValueSet SAMP(BRIG_TYPE_SAMP), ROIMG(BRIG_TYPE_ROIMG), RWIMG(BRIG_TYPE_RWIMG);
constexpr ValueSet U8X4(BRIG_TYPE_U8X4), U8X8(BRIG_TYPE_U8X8), U8X16(BRIG_TYPE_U8X16);
constexpr ValueSet U16X2(BRIG_TYPE_U16X2), U16X4(BRIG_TYPE_U16X4), U16X8(BRIG_TYPE_U16X8);
constexpr ValueSet U32X2(BRIG_TYPE_U32X2), U32X4(BRIG_TYPE_U32X4), U64X2(BRIG_TYPE_U64X2);
constexpr ValueSet S8X4(BRIG_TYPE_S8X4), S8X8(BRIG_TYPE_S8X8), S8X16(BRIG_TYPE_S8X16);
constexpr ValueSet S16X2(BRIG_TYPE_S16X2), S16X4(BRIG_TYPE_S16X4), S16X8(BRIG_TYPE_S16X8);
constexpr ValueSet S32X2(BRIG_TYPE_S32X2), S32X4(BRIG_TYPE_S32X4), S64X2(BRIG_TYPE_S64X2);
constexpr ValueSet F16X2(BRIG_TYPE_F16X2), F16X4(BRIG_TYPE_F16X4), F16X8(BRIG_TYPE_F16X8);
constexpr ValueSet F32X2(BRIG_TYPE_F32X2), F32X4(BRIG_TYPE_F32X4), F64X2(BRIG_TYPE_F64X2);
constexpr ValueSet U = U8 | U16 | U32 | U64;
constexpr ValueSet S = S8 | S16 | S32 | S64;
constexpr ValueSet F = F16 | F32 | F64;
constexpr ValueSet INT = U32 | U64 | S32 | S64;  // those that registers hold

// Packed types: by their elements, and by their size
constexpr ValueSet U8X = U8X4 | U8X8 | U8X16;
constexpr ValueSet U16X = U16X2 | U16X4 | U16X8;
constexpr ValueSet U32X = U32X2 | U32X4;
constexpr ValueSet U64X = U64X2;
constexpr ValueSet S8X = S8X4 | S8X8 | S8X16;
constexpr ValueSet S16X = S16X2 | S16X4 | S16X8;
constexpr ValueSet S32X = S32X2 | S32X4;
constexpr ValueSet S64X = S64X2;
constexpr ValueSet F16X = F16X2 | F16X4 | F16X8;
constexpr ValueSet F32X = F32X2 | F32X4;
constexpr ValueSet F64X = F64X2;
constexpr ValueSet UX = U8X | U16X | U32X | U64X;
constexpr ValueSet SX = S8X | S16X | S32X | S64X;
constexpr ValueSet FX = F16X | F32X | F64X;
constexpr ValueSet X = UX | SX | FX;
constexpr ValueSet X32 = U8X4 | U16X2 | S8X4 | S16X2 | F16X2;
constexpr ValueSet X64 = U8X8 | U16X4 | U32X2 | S8X8 | S16X4 | S32X2 | F16X4 | F32X2;

constexpr ValueSet PP(BRIG_PACK_PP);
constexpr ValueSet UNARY(BRIG_PACK_S, BRIG_PACK_P);
constexpr ValueSet BINARY_UNSATURATED(BRIG_PACK_PP, BRIG_PACK_SS);
constexpr ValueSet BINARY = BINARY_UNSATURATED | ValueSet(BRIG_PACK_PPSAT, BRIG_PACK_SSSAT);

constexpr ValueSet FLOAT_ROUNDS(BRIG_ROUND_FLOAT_NEAR_EVEN, BRIG_ROUND_FLOAT_MINUS_INFINITY);
constexpr ValueSet INTEGER_ROUNDS(BRIG_ROUND_INTEGER_NEAR_EVEN, BRIG_ROUND_INTEGER_MINUS_INFINITY_SAT);

constexpr ValueSet EQUALITY(BRIG_COMPARE_EQ, BRIG_COMPARE_NE);
constexpr ValueSet ORDERINGS(BRIG_COMPARE_EQ, BRIG_COMPARE_GE);
constexpr ValueSet ANY_COMPARE(BRIG_COMPARE_EQ, BRIG_COMPARE_SGTU);

constexpr ValueSet ANY_ORDER(BRIG_MEMORY_ORDER_RELAXED, BRIG_MEMORY_ORDER_SEQUENTIALLY_CONSISTENT);
constexpr ValueSet LOAD_ORDERS = ValueSet(BRIG_MEMORY_ORDER_RELAXED, BRIG_MEMORY_ORDER_ACQUIRE) |
                                 BRIG_MEMORY_ORDER_SEQUENTIALLY_CONSISTENT;
constexpr ValueSet STORE_ORDERS = ValueSet(BRIG_MEMORY_ORDER_RELAXED) | BRIG_MEMORY_ORDER_RELEASE |
                                  BRIG_MEMORY_ORDER_SEQUENTIALLY_CONSISTENT;
constexpr ValueSet ANY_SCOPE(BRIG_MEMORY_SCOPE_WORKGROUP, BRIG_MEMORY_SCOPE_SYSTEM);
constexpr ValueSet ANY_FENCE(BRIG_MEMORY_FENCE_GROUP, BRIG_MEMORY_FENCE_BOTH);

constexpr ValueSet CAS(BRIG_ATOMIC_CAS), EXCH(BRIG_ATOMIC_EXCH), LD(BRIG_ATOMIC_LD), ST(BRIG_ATOMIC_ST);
constexpr ValueSet INC_DEC = ValueSet(BRIG_ATOMIC_INC) | BRIG_ATOMIC_DEC;
constexpr ValueSet AND_OR_XOR = ValueSet(BRIG_ATOMIC_AND) | BRIG_ATOMIC_OR | BRIG_ATOMIC_XOR;
constexpr ValueSet ADD_SUB_MIN_MAX =
    ValueSet(BRIG_ATOMIC_ADD) | BRIG_ATOMIC_SUB | BRIG_ATOMIC_MIN | BRIG_ATOMIC_MAX;
constexpr ValueSet ARITHMETIC = INC_DEC | AND_OR_XOR | ADD_SUB_MIN_MAX;

constexpr ValueSet D1(BRIG_GEOMETRY_1D), D1A(BRIG_GEOMETRY_1DA), D1B(BRIG_GEOMETRY_1DB);
constexpr ValueSet D2(BRIG_GEOMETRY_2D), D2A(BRIG_GEOMETRY_2DA), D3(BRIG_GEOMETRY_3D);

constexpr ValueSet FLAT(BRIG_SEGMENT_FLAT), GLOBAL(BRIG_SEGMENT_GLOBAL), GROUP(BRIG_SEGMENT_GROUP);
constexpr ValueSet PRIVATE(BRIG_SEGMENT_PRIVATE), REGION(BRIG_SEGMENT_EXTSPACE0);
constexpr ValueSet ANY_SEGMENT_BUT_FLAT(BRIG_SEGMENT_GLOBAL, BRIG_SEGMENT_ARG);
constexpr ValueSet ANY_SEGMENT = FLAT | ANY_SEGMENT_BUT_FLAT;
constexpr ValueSet WRITABLE = FLAT | GLOBAL | GROUP | PRIVATE | BRIG_SEGMENT_SPILL | BRIG_SEGMENT_ARG;

constexpr ValueSet WIDTH_ALL(BRIG_WIDTH_ALL);
constexpr ValueSet ANY_WIDTH(BRIG_WIDTH_1, BRIG_WIDTH_ALL);

// ---- the rules ----

struct Rule {
  enum Kind : uint8_t {
    kOpcode,
    kFormat,
    kValue,
    kSegmentSize,
    kModelSize,
    kAtomicSize,
    kOperands,
    kWhen,
    kEnd,
  };

  Kind kind = kOpcode;
  InstProperty property = {};
  ValueSet values = {};
  InstProperty property2 = {};  // of kWhen, the same as `property` unless there are two
  ValueSet values2 = {};
  uint16_t opcode = 0;
  OperandRule operands = {};
};

constexpr Rule opcodeRule(BrigOpcode opcode) {
  Rule rule;
  rule.opcode = opcode;
  return rule;
}

constexpr Rule operandRule(OperandRule operands) {
  Rule rule;
  rule.kind = Rule::kOperands;
  rule.operands = operands;
  return rule;
}

using namespace operands;

#define OP(name) opcodeRule(BRIG_OPCODE_##name),
#define FORMAT(kind) FORMAT2(kind, kind)
#define FORMAT2(kind1, kind2) {Rule::kFormat, {}, ValueSet(BRIG_INST_##kind1) | BRIG_INST_##kind2},
#define IS(property, values) {Rule::kValue, InstProperty::property, values},
#define SIZE_OF_SEGMENT(property) {Rule::kSegmentSize, InstProperty::property},
#define SIZE_OF_MODEL(property) {Rule::kModelSize, InstProperty::property},
#define SIZE_OF_ATOMIC {Rule::kAtomicSize},
#define DST(...) operandRule({0, 0, true, __VA_ARGS__}),
#define SRC(slot, ...) SRCS(slot, slot, __VA_ARGS__)
#define SRCS(first, last, ...) operandRule({first, last, false, __VA_ARGS__}),
#define EMPTY(first, last) SRCS(first, last, NOTHING)
#define WHEN(property, values) WHEN2(property, values, property, values)
#define WHEN2(property1, values1, property2, values2) \
  {Rule::kWhen, InstProperty::property1, values1, InstProperty::property2, values2},
#define END {Rule::kEnd},
constexpr Rule kRules[] = {
#include "hsail_asm/inst_rules.def"
    {}  // ends the last opcode's rules
};

// Where the rules of each opcode begin: the first table is for opcodes from 0, the second for those of
// vendors.
struct RuleIndex {
  static constexpr unsigned kVendorBit = 15;
  static constexpr unsigned kOpcodes = 256;
  uint16_t begin[2][kOpcodes] = {};  // 0 when there is no such opcode

  constexpr RuleIndex() {
    unsigned next = std::size(kRules) - 1;
    for (unsigned i = next; i-- > 0;) {
      if (kRules[i].kind != Rule::kOpcode)
        next = i;
      else
        begin[kRules[i].opcode >> kVendorBit][kRules[i].opcode % kOpcodes] = uint16_t(next);
    }
  }
};
constexpr RuleIndex kRuleIndex;

// nullptr for an unknown opcode.
const Rule* rulesOf(unsigned opcode) {
  const unsigned number = opcode & ((1 << RuleIndex::kVendorBit) - 1);
  if (number >= RuleIndex::kOpcodes) return nullptr;
  const unsigned begin = kRuleIndex.begin[opcode >> RuleIndex::kVendorBit][number];
  return begin ? &kRules[begin] : nullptr;
}

// ---- the checks ----

void require(const Inst& inst, bool holds, SRef message) { Validator::validate(inst, -1, message, holds); }

void validateFormat(const Inst& inst, const ValueSet& kinds) {
  if (kinds.contains(inst.kind())) return;
  // By BrigInstKinds.
  constexpr const char* kNames[] = {"",          "InstBasic", "InstAtomic",    "InstAtomicImage",
                                    "InstBar",   "InstBr",    "InstCmp",       "InstCvt",
                                    "InstImage", "InstLane",  "InstMem",       "InstAddr",
                                    "InstMod",   "InstSeg",   "InstSourceType"};
  std::string expected;
  for (unsigned kind = 0; kind < std::size(kNames); ++kind)
    if (kinds.contains(kind)) expected += (expected.empty() ? "" : " or ") + std::string(kNames[kind]);
  require(inst, false, "Invalid instruction format, expected " + expected);
}

void validateValue(const Inst& inst, InstProperty property, const ValueSet& allowed) {
  const unsigned value = valueOf(inst, property);
  if (!allowed.contains(value)) require(inst, false, invalidValueMessage(property, value, allowed));
}

void validateSegmentSize(const ValidationState& state, const Inst& inst, bool isSource) {
  const BrigTypeX type = isSource ? getSrcType(inst) : inst.type();
  require(inst, fitsSegment(state, type, getSegment(inst)),
          isSource ? "Src type must match segment kind and machine model"
                   : "Instruction type must match segment kind and machine model");
}

void validateRule(const ValidationState& state, const Inst& inst, const Rule& rule) {
  const bool isSource = rule.property == InstProperty::sourceType;
  const auto requireNone = [&](const std::string& problem) { require(inst, problem.empty(), problem); };
  switch (rule.kind) {
    case Rule::kFormat:
      return validateFormat(inst, rule.values);
    case Rule::kValue:
      return validateValue(inst, rule.property, rule.values);
    case Rule::kSegmentSize:
      return validateSegmentSize(state, inst, isSource);
    case Rule::kModelSize:
      return requireNone(validateInstTypeSize(inst, state.machineType(), isSource));
    case Rule::kAtomicSize:
      return requireNone(validateAtomicTypeSize(inst, state.machineType()));
    case Rule::kOperands:
      return validateOperands(state, inst, rule.operands);
    default:
      return;
  }
}

bool holds(const Inst& inst, const Rule& when) {
  return when.values.contains(valueOf(inst, when.property)) &&
         when.values2.contains(valueOf(inst, when.property2));
}

std::string unmatchedMessage(const Rule& when) {
  if (when.property == when.property2) return std::string("Instruction has invalid ") + nameOf(when.property);
  return std::string("Instruction has invalid combination of ") + nameOf(when.property) + " and " +
         nameOf(when.property2);
}
}  // namespace

void validateInst(const ValidationState& state, const Inst& inst) {
  const Rule* rule = rulesOf(inst.opcode());
  require(inst, rule != nullptr, "Invalid instruction opcode");
  const Rule* when = nullptr;  // the latest
  bool applies = true;         // whether the rule is for this instruction
  bool matched = false;        // whether one of the WHENs since the last END was
  for (; rule->kind != Rule::kOpcode; ++rule) {
    if (rule->kind == Rule::kWhen) {
      when = rule;
      applies = !matched && holds(inst, *rule);
      matched |= applies;
    } else if (rule->kind == Rule::kEnd) {
      if (!matched) require(inst, false, unmatchedMessage(*when));
      applies = true;
      matched = false;
    } else if (applies) {
      validateRule(state, inst, *rule);
    }
  }
}

}  // namespace HSAIL_ASM
