// An operand must have a form and a size that its place in the instruction allows.
#include "hsail_asm/inst_props.h"
#include "hsail_asm/operand_checks.h"
#include "hsail_asm/validate.h"

namespace HSAIL_ASM {

namespace {
// What a form's test needs to know, in one argument, so that the tests can share a signature and
// stand in a table. It refers to the instruction without owning it, and so must not outlive it.
struct Slot {
  BrigTypeX machineType;
  const Inst& inst;
  unsigned index;
  Operand operand;

  // Reports against the operand's index, where the tests of the whole instruction pass -1.
  void require(bool holds, SRef message) const { Validator::validate(inst, int(index), message, holds); }
};

// ---- forms ----
// Some tests raise an error of their own, where "expected an address" would say too little.

template <class View>
bool is(const Slot& slot) {
  // Relies on a view being false when the operand is of another kind.
  return bool(View(slot.operand));
}

// With 0 bits, a register of whatever size will do; the vector and immediate tests below follow
// the same convention.
template <unsigned bits>
bool isRegister(const Slot& slot) {
  const OperandReg reg = slot.operand;
  return reg && (bits == 0 || getTypeSize(reg.type()) == bits);
}

template <unsigned count, unsigned bits = 0>
bool isVector(const Slot& slot) {
  const OperandRegVector vector = slot.operand;
  return vector.regCount() == count && (bits == 0 || getTypeSize(vector.type()) == bits);
}

template <unsigned bits>
bool isImmediate(const Slot& slot) {
  // The wavesize stands wherever an immediate may, so its size comes from getOperandType, which is
  // given the operand and not one of the two views.
  if (!OperandImmed(slot.operand) && !OperandWavesize(slot.operand)) return false;
  return bits == 0 || getTypeSize(getOperandType(slot.operand)) == bits;
}

template <unsigned greatest>
bool isImmInRange(const Slot& slot) {
  const OperandImmed immediate = slot.operand;
  // The type is tested first, so that four bytes are read only from a 32-bit immediate. The
  // comparison is unsigned: -1 counts as 0xFFFFFFFF and is out of range.
  return immediate.type() == BRIG_TYPE_B32 && kcl::loadAs<uint32_t>(immediate.bytes().data()) <= greatest;
}

template <BrigTypeX type>
bool namesSymbolOf(const Slot& slot) {
  return OperandAddress(slot.operand).symbol().type() == type;
}

// False only means that the operand isn't an address, and lets checkOperandKind try other forms.
// An address that doesn't fit the instruction raises an error here, and no further form is tried.
bool checkAddrSeg(const Slot& slot) {
  const OperandAddress address = slot.operand;
  if (!address) return false;
  const BrigSegment segment = getSegment(slot.inst);
  if (const DirectiveVariable symbol = address.symbol()) {
    // Comes before the general comparison of segments, which would also fail for most symbols but
    // with a less helpful message.
    slot.require(segment != BRIG_SEGMENT_FLAT,
                 "Address segment does not match instruction segment (expected flat address)");
    slot.require(symbol.segment() == segment, "Address segment does not match instruction segment");
  }
  // Applies with or without a symbol, since the address has a type of its own.
  slot.require(fitsSegment(address.type(), segment, slot.machineType),
               "Address size does not match instruction type");
  return true;
}

bool checkAddrTSeg(const Slot& slot) {
  if (!checkAddrSeg(slot)) return false;
  const DirectiveVariable symbol = OperandAddress(slot.operand).symbol();
  // From here on the types differ. That is allowed as long as neither is opaque: a u32 instruction
  // may access an f32 symbol, but not a sampler.
  if (!symbol || symbol.type() == slot.inst.type()) return true;
  slot.require(!isOpaqueType(slot.inst.type()), "Instruction type does not match address symbol type");
  slot.require(!isOpaqueType(symbol.type()), "Opaque symbol used in address does not match instruction type");
  return true;
}

bool isCallTab(const Slot& slot) {
  return OperandFunctionList(slot.operand) || OperandSignatureRef(slot.operand);
}

// A reference to label targets passes as it is. A label variable must also prove to be a defined,
// non-empty array of labels with entries as wide as a flat address; once the operand is such a
// reference, a failure raises an error and doesn't return false.
bool isJumpTab(const Slot& slot) {
  if (OperandLabelTargetsRef(slot.operand)) return true;
  const OperandLabelVariableRef reference = slot.operand;
  if (!reference) return false;
  const auto table = reference.symbol();
  // Joins the message only on failure.
  const auto requireArray = [&](bool holds, const std::string& what) {
    if (!holds) slot.require(false, "Invalid descriprion of jump targets; expected a reference to " + what);
  };
  requireArray(table.modifier().isArray(), "an array initialized with labels");
  requireArray(!table.modifier().isDeclaration(), "an array definition");
  requireArray(table.dim() != 0 && !table.modifier().isFlexArray(),
               "a non-empty array initialized with labels");
  const BrigTypeX type = table.type();
  slot.require(type == BRIG_TYPE_U32 || type == BRIG_TYPE_U64, "Array of labels must have type u32 or u64");
  // Only sizes are compared, as the machine type is b32 or b64 and the array's is u32 or u64.
  slot.require(getTypeSize(type) == getTypeSize(slot.machineType), "Array type does not match machine model");
  requireArray(bool(table.init<DirectiveLabelInit>()), "an array initialized with labels");
  return true;
}

// A form as messages name it, and its test.
struct Form {
  const char* text;
  bool (*matches)(const Slot& slot);
};

// By the bit numbers of OperandValues.
constexpr Form kForms[] = {
    {"an address", checkAddrSeg},
    {"an address", checkAddrTSeg},
    {"a list of arguments", is<OperandArgumentList>},
    {"a list of call targets", isCallTab},
    {"an fbarrier", is<OperandFbarrierRef>},
    {"a function", is<OperandFunctionRef>},
    {"an immediate or wavesize", isImmediate<0>},
    {"an 1-bit immediate or wavesize", isImmediate<1>},
    {"a 32-bit immediate or wavesize", isImmediate<32>},
    {"a 64-bit immediate or wavesize", isImmediate<64>},
    {"a 32-bit immediate with value 0, 1 or 2", isImmInRange<2>},
    {"a 32-bit immediate with value 0, 1, 2 or 3", isImmInRange<3>},
    {"a list of jump targets", isJumpTab},
    {"a label", is<OperandLabelRef>},
    {"null", [](const Slot& slot) { return !slot.operand; }},
    {"a register", isRegister<0>},
    {"a vector of 2 registers", isVector<2>},
    {"a vector of 3 registers", isVector<3>},
    {"a vector of 4 registers", isVector<4>},
    {"a vector of 4 's' registers", isVector<4, 32>},
    {"a 'c' register", isRegister<1>},
    {"an 's' register", isRegister<32>},
    {"a 'd' register", isRegister<64>},
    {"a read-only image", namesSymbolOf<BRIG_TYPE_ROIMG>},
    {"a read-write image", namesSymbolOf<BRIG_TYPE_RWIMG>},
    {"a sampler", namesSymbolOf<BRIG_TYPE_SAMP>},
};

// The index of the lowest set bit is the index in the table. The set must not be empty, as
// __builtin_ctz is undefined for 0, and must have no bit above 25, the last entry.
const Form& firstOf(OperandValues values) { return kForms[__builtin_ctz(values)]; }

bool checkOperandKind(const Slot& slot, OperandValues values) {
  // Clears the lowest bit at each turn. For OPERAND_VAL_REG | OPERAND_VAL_IMM, bit 6 tests for an
  // immediate or the wavesize, then bit 15 for a register. The order matters where a test can
  // raise an error.
  for (; values != 0; values &= values - 1)
    if (firstOf(values).matches(slot)) return true;
  return false;
}

std::vector<std::string> textsOf(OperandValues values) {
  std::vector<std::string> texts;
  for (; values != 0; values &= values - 1) texts.push_back(firstOf(values).text);
  return texts;
}

// ---- sizes ----

std::string sizeProblem(const Slot& slot, OperandAttr attr, bool isWritten) {
  // Gives the message, or an empty string if the size fits. This case compares with the machine
  // type, whether the operand is read or written.
  if (attr == OPERAND_ATTR_MODEL) return validateOperandTypeSize(slot.inst, slot.index, slot.machineType);
  const Widening allowed{attr == OPERAND_ATTR_TYPE_EXP || attr == OPERAND_ATTR_STYPE_EXP, false};
  if (isWritten) return validateDstOperand(slot.inst, slot.index, allowed);
  // What remains is the source type, which covers image coordinates as well, since
  // OPERAND_ATTR_CTYPE is the same number as OPERAND_ATTR_STYPE.
  const bool isOperation = attr == OPERAND_ATTR_TYPE || attr == OPERAND_ATTR_TYPE_EXP;
  return validateSrcOperand(slot.inst, slot.index, allowed,
                            isOperation ? SourceSize::kOperation : SourceSize::kSourceType);
}

void validateOperandAttr(const Slot& slot, OperandAttr attr, bool isWritten) {
  const std::string problem = sizeProblem(slot, attr, isWritten);
  slot.require(problem.empty(), problem);
}
}  // namespace

void PropValidator::validateOperand(const Inst& inst, unsigned i, const OperandRule& rule) const {
  const Slot slot{machineType_, inst, i, inst.operand(i)};
  // The form comes first: a mismatch raises an error, so the checks below see only an operand of
  // an accepted form. An absent operand passes if the set has OPERAND_VAL_NULL.
  if (!checkOperandKind(slot, rule.values)) {
    slot.require(false, (slot.operand ? "Invalid operand " : "Missing operand ") + std::to_string(i) +
                            expectedText(textsOf(rule.values)));
  }
  // Operands that are only read skip this test and may repeat a register.
  slot.require(!rule.isWritten || validateDstVector(slot.operand),
               "Destination vector operand must not include the same register more than once");
  if (rule.attr != OPERAND_ATTR_NONE) validateOperandAttr(slot, rule.attr, rule.isWritten);
}

}  // namespace HSAIL_ASM
