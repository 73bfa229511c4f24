// An operand must be complete in itself: its type, its registers, and the kind of directive that it names.
#include "hsail_asm/validate.h"

namespace HSAIL_ASM {

// ---- registers ----

namespace {
struct RegisterClass {
  char letter;
  BrigTypeX type;
  unsigned count;
};
// The count is an exclusive limit: the s registers run from $s0 to $s127, and $s128 is refused.
constexpr RegisterClass kRegisterClasses[] = {
    {'c', BRIG_TYPE_B1, 8},
    {'s', BRIG_TYPE_B32, 128},
    {'d', BRIG_TYPE_B64, 64},
    {'q', BRIG_TYPE_B128, 32},
};

// Takes "0" and "10" but not "01", so that each register has one spelling. The string must not be
// empty, which validateRegName ensures by its length test.
bool isIndex(SRef digits) {
  const bool hasLeadingZero = digits[0] == '0' && digits.size() > 1;
  return !hasLeadingZero && digits.find_first_not_of("0123456789") == SRef::npos;
}
}  // namespace

// Gives the type of the register.
static BrigTypeX validateRegName(const Operand& operand, SRef name) {
  constexpr const char* kBadName = "Invalid register name";
  // The length is tested before any character is read. At most three digits follow the prefix, so
  // the index built below cannot overflow.
  validate(operand, name.size() >= 3 && name.size() <= 5 && name[0] == '$' && isIndex(name.substr(2)),
           kBadName);
  for (const RegisterClass& known : kRegisterClasses) {
    if (known.letter != name[1]) continue;
    unsigned index = 0;
    // For $d64 the index goes from 6 to 64, which is not below the 64 registers of class d, so the
    // name is refused.
    for (const char digit : name.substr(2)) index = 10 * index + unsigned(digit - '0');
    validate(operand, index < known.count, "Invalid register index");
    return known.type;
  }
  fail(operand, kBadName);
}

// True when the item has room for a list of so many offsets from byte 8 on.
static bool holdsList(const Operand& operand, unsigned count) { return operand.size() - 8u >= 4 * count; }

// ---- the kinds of operands ----

static void validateKind(const ValidatorImpl&, const OperandImmed& immediate) {
  const BrigTypeX type = immediate.type();
  const unsigned byteCount = immediate.byteCount();
  validate(immediate, isBitType(type), "Invalid type of immediate operand");
  // A b1 value has 1 / 8 = 0 whole bytes, so it is raised to the one byte that it takes; b32 gives
  // 4.
  validate(immediate, byteCount == std::max(1u, getTypeSize(type) / 8),
           "Immediate operand size does not match its type");
  // The value starts at byte 8. This must hold before the b1 check reads that byte.
  validate(immediate, immediate.size() - 8u >= byteCount, "Invalid OperandImmed size");
  validate(immediate, type != BRIG_TYPE_B1 || immediate.get<uint8_t>(8) <= 1,
           "Immediate value of b1 type must be either 0 or 1");
}

static void validateKind(const ValidatorImpl&, const OperandWavesize& wavesize) {
  validate(wavesize, isBitType(wavesize.type()), "Invalid wavesize type");
}

static void validateKind(const ValidatorImpl&, const OperandReg& reg) {
  validate(reg, validateRegName(reg, reg.reg()) == reg.type(), "Invalid register type");
}

static void validateKind(const ValidatorImpl& state, const OperandRegVector& vector) {
  const BrigTypeX type = vector.type();
  const unsigned count = vector.regCount();
  validate(vector, count >= 2 && count <= 4, "Vector must include 2, 3 or 4 registers");
  validate(vector, type == BRIG_TYPE_B1 || type == BRIG_TYPE_B32 || type == BRIG_TYPE_B64,
           "Invalid vector type, expected b1, b32 or b64");
  // Three registers need 12 bytes after the first 8, so such an item must have at least 20 before
  // its offsets are read.
  validate(vector, holdsList(vector, count), "Invalid OperandRegVector size");
  const auto regs = vector.regs();
  BrigTypeX first = BRIG_TYPE_NONE;
  for (unsigned i = 0; i < count; ++i) {
    // Comes before regs[i], which follows the offset to the name.
    validateOffset(state, vector, BRIG_SECTION_STRING, regs.ref(i), "OperandRegVector", "regs[*]");
    const BrigTypeX regType = validateRegName(vector, regs[i]);
    if (i == 0) first = regType;
    validate(vector, regType == first, "All registers in a vector must be of the same type");
  }
  // Comes after the loop, so that a mixed vector is told as mixed and not as a mismatch with its
  // declared type.
  validate(vector, first == type, "Registers in a vector must have the same type as the vector");
}

// In the large model a 64-bit address suits every segment, even one whose own addresses are
// narrower. In the small model the sizes must be equal.
bool fitsSegment(BrigTypeX addressType, BrigSegment segment, BrigTypeX machineType) {
  const bool isLargeModel = machineType == BRIG_TYPE_B64;
  const unsigned size = getTypeSize(addressType);
  return size == getSegAddrSize(segment, isLargeModel) || (isLargeModel && size == 64);
}

static void validateKind(const ValidatorImpl& state, const OperandAddress& address) {
  const BrigTypeX type = address.type();
  validate(address, type == BRIG_TYPE_B32 || type == BRIG_TYPE_B64,
           "Invalid address type; must be b32 or b64");
  // An offset of 0 means that the address has no symbol. A symbol that is not a variable tests
  // false and has to be refused before its segment is read.
  if (address.symbolRef()) {
    const auto variable = address.symbol();
    validate(address, bool(variable), "Invalid symbol reference");
    validate(address, fitsSegment(type, variable.segment(), state.machineType()),
             "Address type does not match segment address size");
  }
  if (address.regRef()) {
    validate(address, validateRegName(address, address.reg()) == type,
             "Register type does not match address type");
  }
}

template <class List>
static void validateOperandList(const ValidatorImpl& state, const List& list, const char* structure) {
  const unsigned count = list.elementCount();
  validate(list, holdsList(list, count), "Invalid OperandList size");
  const auto elements = list.elements();
  for (unsigned i = 0; i < count; ++i) {
    validateOffset(state, list, BRIG_SECTION_DIRECTIVE, elements.ref(i), structure, "elements[*]");
    // The offset is known to start an item by now; the element tests false when that item is of a
    // kind the list does not take. The fault is told at the directive, not at the list.
    if (!elements[i]) fail(BRIG_SECTION_DIRECTIVE, elements.ref(i), "Invalid element kind");
  }
}

static void validateKind(const ValidatorImpl& state, const OperandArgumentList& list) {
  validateOperandList(state, list, "OperandArgumentList");
}

static void validateKind(const ValidatorImpl& state, const OperandFunctionList& list) {
  validate(list, list.elementCount() != 0, "List of functions must include at least one element");
  validateOperandList(state, list, "OperandFunctionList");
}

// The check of offsets shows only that a directive starts there; the reference tests false when
// that directive is of another kind.
static void validateKind(const ValidatorImpl&, const OperandFbarrierRef& reference) {
  validate(reference, bool(reference.ref()), "Invalid reference to fbarrier");
}
static void validateKind(const ValidatorImpl&, const OperandFunctionRef& reference) {
  validate(reference, bool(reference.ref()), "Invalid reference to function");
}
static void validateKind(const ValidatorImpl&, const OperandLabelRef& reference) {
  validate(reference, bool(reference.label()), "Invalid reference to label");
}
static void validateKind(const ValidatorImpl&, const OperandLabelTargetsRef& reference) {
  validate(reference, bool(reference.targets()), "Invalid reference to labeltargets");
}
static void validateKind(const ValidatorImpl&, const OperandSignatureRef& reference) {
  validate(reference, bool(reference.ref()), "Invalid reference to signature");
}
static void validateKind(const ValidatorImpl&, const OperandLabelVariableRef& reference) {
  validate(reference, bool(reference.symbol()), "Invalid reference to variable");
}

// There is no validateKind for ItemBase to fall back on, so a kind that fits no overload does not
// compile. References such as address.symbol() are followed without checking their offsets, so
// ValidateOperandFields must have passed first.
void validateOperand(const ValidatorImpl& state, const Operand& operand) {
  dispatchByItemKind_gen(operand, [&](const auto& item) { validateKind(state, item); });
}

}  // namespace HSAIL_ASM
