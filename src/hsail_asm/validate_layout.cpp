// Sections must consist of whole items, and every field must hold a value of its enumeration or lead to an
// item of the right section.
#include <algorithm>

#include "hsail_asm/validate.h"

namespace HSAIL_ASM {

using kcl::alignUp;
using kcl::fits;
using kcl::loadAs;

// ---- sections ----

static bool isPadded(const uint8_t* text, uint64_t length, uint64_t end) {
  return std::all_of(text + length, text + end, [](uint8_t byte) { return byte == 0; });
}

// Gives the size of the item, which lies within its section.
static uint32_t validateItem(const BrigSectionImpl& section, uint32_t offset) {
  // Binds the section and the item's offset, so that each rule below gives only its condition and
  // message. fail does not return, so a later rule may rely on the earlier ones.
  const auto require = [&](bool holds, const char* message) {
    if (!holds) fail(section.id(), offset, message);
  };
  // The first four bytes hold the length of a string, or the 16-bit size and 16-bit kind of other
  // items, so they must lie in the section before they are read.
  require(fits(offset, 4, section.size()), "Last item does not fit in section");
  const uint8_t* item = section.data() + offset;
  const bool isString = section.id() == BRIG_SECTION_STRING;
  // Held in 64 bits to leave room for rounding up and adding 4 when the length is near 2^32. A
  // string of 5 bytes gives 4 + 8 = 12.
  const uint64_t length = isString ? loadAs<uint32_t>(item) : 0;
  const uint64_t size = isString ? 4 + alignUp(length, 4) : loadAs<uint16_t>(item);
  const unsigned least = isString ? 4 : fixedItemSize(section.id(), loadAs<uint16_t>(item + 2));
  require(least != 0, "Invalid item kind");
  require(size % 4 == 0, "Item size must be a multiple of 4");
  // As least is not 0, an item of size 0, which passes as a multiple of 4, is refused here.
  // Without this the walk in validateSection would not advance.
  require(size >= least, "Invalid item size");
  // Bounds the read of the padding that follows and makes the narrowing cast at the end lossless,
  // since the section's size itself fits in 32 bits.
  require(fits(offset, size, section.size()), "Item does not fit in section");
  if (isString) {
    // For a string of 5 bytes, size is 12 and the text area ends at 8, so its bytes 5 to 7 must be
    // 0. A length that is a multiple of 4 leaves an empty range, which passes.
    require(isPadded(item + 4, length, size - 4), "Padding bytes at the end of string elements must be 0");
  }
  return static_cast<uint32_t>(size);
}

// Walks the section item by item and records where each one starts. validateOffset looks
// references up in this record, so a section must have been walked before offsets into it are
// checked.
void validateSection(ValidatorImpl& state, BrigSectionId id) {
  const BrigSectionImpl& section = *state.container.sectionById(id);
  if (section.size() < 4 || loadAs<uint32_t>(section.data()) != section.size())
    fail(id, 0, "Section must start with 32-bit section size");
  state.items[id] = OffsetSet(section.size());
  // Items begin after the size word, so a section of size 4 has none. Testing for inequality is
  // enough: validateItem refuses an item that reaches past the end, so the offset lands on the end
  // exactly.
  for (uint32_t offset = 4; offset != section.size();) {
    const uint32_t size = validateItem(section, offset);
    state.items[id].insert(offset);
    offset += size;
  }
}

// ---- references ----

static const char* sectionText(BrigSectionId section) {
  switch (section) {
    case BRIG_SECTION_STRING:
      return "string";
    case BRIG_SECTION_DIRECTIVE:
      return "directives";
    case BRIG_SECTION_CODE:
      return "code";
    case BRIG_SECTION_OPERAND:
      return "operands";
    default:
      return "";
  }
}

// Composes, for example, "Invalid offset to operands section: Inst.operands[*] cannot be 0".
[[noreturn]] static void invalidOffset(const ItemBase& item, BrigSectionId section, const char* structure,
                                       const char* field, const char* reason) {
  fail(item, std::string("Invalid offset to ") + sectionText(section) + " section: " + structure + "." +
                 field + " " + reason);
}

void validateOffset(const ValidatorImpl& state, const ItemBase& item, BrigSectionId section, uint32_t offset,
                    const char* structure, const char* field, Allowed allowed) {
  // Neither 0 nor the section's end is ever recorded as a start, so both need the caller's leave
  // below.
  if (state.items[section].contains(offset)) return;
  const uint32_t end = state.container.sectionById(section)->size();
  if ((offset == 0 && allowed.zero) || (offset == end && allowed.end)) return;
  // Offsets 1 to 3 count as the middle of an item although they lie in the size word, and the end
  // itself counts as outside when it is not allowed.
  invalidOffset(item, section, structure, field,
                offset == 0    ? "cannot be 0"
                : offset < end ? "points at the middle of an item"
                               : "is out of section");
}

// ---- values ----

void validateAlignmentValue(const ItemBase& item, unsigned bytes) {
  // The mask test gives 0 just for powers of two and for 0 itself, so 0, 1, 2, 4, 8 and 16 pass.
  // For 12, 12 & 11 is 8, so it fails.
  validate(item, bytes <= 16 && (bytes & (bytes - 1)) == 0, "Invalid alignment value", bytes);
}

namespace {
struct ValueRule {
  const char* (*textOf)(unsigned value);  // nullptr for a number that means nothing
  const char* message;
};

// The parameter serves only to choose the overload by its type. An enumeration without a ruleOf of
// its own makes validateValue fail to compile.
constexpr ValueRule ruleOf(BrigAtomicOperation) {
  return {atomicOperation2str, "Invalid atomicOperation value"};
}
constexpr ValueRule ruleOf(BrigCompareOperation) {
  return {compareOperation2str, "Invalid compare operation value"};
}
constexpr ValueRule ruleOf(BrigControlDirective) {
  return {controlDirective2str, "Invalid control type value"};
}
constexpr ValueRule ruleOf(BrigImageFormat) { return {imageFormat2str, "Invalid image format value"}; }
constexpr ValueRule ruleOf(BrigImageGeometry) { return {imageGeometry2str, "Invalid geometry value"}; }
constexpr ValueRule ruleOf(BrigImageOrder) { return {imageOrder2str, "Invalid image order value"}; }
constexpr ValueRule ruleOf(BrigMachineModel) { return {machineModel2str, "Invalid machine model value"}; }
constexpr ValueRule ruleOf(BrigMemoryFence) { return {memoryFence2str, "Invalid memoryFence value"}; }
constexpr ValueRule ruleOf(BrigMemoryOrder) { return {memoryOrder2str, "Invalid memoryOrder value"}; }
constexpr ValueRule ruleOf(BrigMemoryScope) { return {memoryScope2str, "Invalid memoryScope value"}; }
constexpr ValueRule ruleOf(BrigOpcode) { return {opcode2str, "Invalid opcode value"}; }
constexpr ValueRule ruleOf(BrigPack) { return {pack2str, "Invalid pack value"}; }
constexpr ValueRule ruleOf(BrigProfile) { return {profile2str, "Invalid version profile value"}; }
constexpr ValueRule ruleOf(BrigSamplerBoundaryMode) {
  return {samplerBoundaryMode2str, "Invalid sampler boundary value"};
}
constexpr ValueRule ruleOf(BrigSegment) { return {segment2str, "Invalid segment value"}; }
constexpr ValueRule ruleOf(BrigTypeX) { return {typeX2str, "Invalid data type value"}; }
constexpr ValueRule ruleOf(BrigWidth) { return {width2str, "Invalid width value"}; }

template <class Enum>
void validateValue(const ItemBase& item, Enum value) {
  constexpr ValueRule rule = ruleOf(Enum());
  validate(item, rule.textOf(value) != nullptr, rule.message, value);
}

void validateLinkage(const ItemBase& item, BrigLinkage linkage) {
  validate(item, linkage <= BRIG_LINKAGE_EXTERN, "Invalid linkage value", linkage);
}
void validateValue(const ItemBase& item, AluModifier modifier) {
  validate(item, modifier.allBits < 32, "Invalid ALU modifier value", modifier.allBits);
}
void validateValue(const ItemBase& item, MemoryModifier modifier) {
  validate(item, modifier.allBits <= 1, "Invalid memory modifier value", modifier.allBits);
}
void validateValue(const ItemBase& item, SamplerModifier modifier) {
  validate(item, modifier.allBits < 128, "Invalid sampler modifier value", modifier.allBits);
}
// The linkage is part of the same bits, so a value below 8 is still checked for a linkage out of
// range.
void validateValue(const ItemBase& item, ExecutableModifier modifier) {
  validate(item, modifier.allBits < 8, "Invalid executable modifier value", modifier.allBits);
  validateLinkage(item, modifier.linkage());
}
void validateValue(const ItemBase& item, SymbolModifier modifier) {
  validate(item, modifier.allBits < 64, "Invalid symbol modifier value", modifier.allBits);
  validate(item, modifier.isArray() || !modifier.isFlexArray(),
           "Invalid symbol modifier value ('flex' = 1, but 'array' = 0)", modifier.allBits);
  validateLinkage(item, modifier.linkage());
}

// The comma fold runs from left to right, so the order of the arguments decides which of several
// bad values is told.
template <class... Values>
void validateEach(const ItemBase& item, Values... values) {
  (validateValue(item, values), ...);
}

// ---- the values of each kind, in the order in which faults are told ----

void validateValues(const ItemBase&) {}

// Overload resolution picks the nearest base, so a kind with no overload of its own takes that of
// its base class, and in the end the empty one for ItemBase.
void validateValues(const BlockNumeric& d) { validateEach(d, d.type()); }
void validateValues(const DirectiveControl& d) { validateEach(d, d.control(), d.type()); }
void validateValues(const DirectiveExecutable& d) { validateEach(d, d.modifier()); }
void validateValues(const DirectiveVariableInit& d) { validateEach(d, d.type()); }
void validateValues(const DirectiveVersion& d) { validateEach(d, d.machineModel(), d.profile()); }
void validateValues(const DirectiveFile& d) {
  validate(d, d.fileid() != 0, "Invalid DirectiveFile; file id must be positive");
}
void validateValues(const DirectiveLoc& d) {
  validate(d, d.fileid() != 0, "Invalid DirectiveLoc; file id must be positive");
}
void validateValues(const DirectiveImageInit& d) {
  validate(d, d.array() != 0, "Invalid image initializer; 'array' value must be positive");
  validateEach(d, d.order(), d.format());
}
void validateValues(const DirectiveSamplerInit& d) {
  validateEach(d, d.modifier(), d.boundaryU(), d.boundaryV(), d.boundaryW());
}
// The alignment is a plain number with no enumeration, so it is checked on its own between the
// type and the segment, which keeps the order of faults.
void validateValues(const DirectiveVariable& d) {
  validateEach(d, d.type());
  validateAlignmentValue(d, d.align());
  validateEach(d, d.segment(), d.modifier());
}

// Opcode and type are absent from the instruction overloads because ValidateInstFields checks them
// before it dispatches.
void validateValues(const InstAddr& i) { validateEach(i, i.segment()); }
void validateValues(const InstBr& i) { validateEach(i, i.width()); }
void validateValues(const InstCvt& i) { validateEach(i, i.sourceType(), i.modifier()); }
void validateValues(const InstImage& i) { validateEach(i, i.imageType(), i.coordType(), i.geometry()); }
void validateValues(const InstLane& i) { validateEach(i, i.sourceType(), i.width()); }
void validateValues(const InstMem& i) { validateEach(i, i.segment(), i.modifier(), i.width()); }
void validateValues(const InstMod& i) { validateEach(i, i.modifier(), i.pack()); }
void validateValues(const InstSeg& i) { validateEach(i, i.sourceType(), i.segment()); }
void validateValues(const InstSourceType& i) { validateEach(i, i.sourceType()); }
void validateValues(const InstAtomic& i) {
  validateEach(i, i.segment(), i.memoryOrder(), i.memoryScope(), i.atomicOperation());
}
void validateValues(const InstAtomicImage& i) {
  validateEach(i, i.imageType(), i.coordType(), i.geometry(), i.atomicOperation());
}
void validateValues(const InstBar& i) {
  validateEach(i, i.memoryOrder(), i.memoryScope(), i.memoryFence(), i.width());
}
void validateValues(const InstCmp& i) {
  validateEach(i, i.sourceType(), i.modifier(), i.compare(), i.pack());
}

void validateValues(const OperandAddress& o) { validateEach(o, o.type()); }
void validateValues(const OperandImmed& o) { validateEach(o, o.type()); }
void validateValues(const OperandReg& o) { validateEach(o, o.type()); }
void validateValues(const OperandRegVector& o) { validateEach(o, o.type()); }
void validateValues(const OperandWavesize& o) { validateEach(o, o.type()); }

// ---- the offsets and reserved fields of each kind ----

// What the references of an item to directives may hold besides one.
template <class Item>
constexpr Allowed allowedIn(unsigned at) {
  // An executable may refer to the end of the directives, as nothing need follow it, but not to 0.
  if constexpr (std::is_base_of_v<DirectiveExecutable, Item>) return {false, true};
  // The parameter is the field's byte offset: of a variable's references just the one at byte 12
  // may be 0. An address may lack a symbol, so it too may hold 0.
  const bool isInitializer = std::is_same_v<DirectiveVariable, Item> && at == 12;
  return {isInitializer || std::is_same_v<OperandAddress, Item>, false};
}

// Blocks go by longer names in messages, as other directives do.
template <class Item>
constexpr const char* nameOf(const char* className) {
  if (std::is_same_v<Item, BlockStart>) return "DirectiveBlockStart";
  if (std::is_same_v<Item, BlockString>) return "DirectiveBlockString";
  return className;
}

#define BRIG_CODE(at) \
  validateOffset(state, item, BRIG_SECTION_CODE, item.code(), structure, "code", {false, true});
// The data of a numeric block are checked together with their size.
#define BRIG_STR(name, at, initial)                                                      \
  if constexpr (!std::is_same_v<BlockNumeric, View>)                                     \
    validateOffset(state, item, BRIG_SECTION_STRING, item.name##Ref(), structure, #name, \
                   {std::is_same_v<OperandAddress, View>, false});
#define BRIG_REF(Target, name, at)                                                 \
  validateOffset(state, item, BRIG_SECTION_DIRECTIVE, item.name##Ref(), structure, \
                 std::is_base_of_v<OperandRef, View> ? "ref" : #name, allowedIn<View>(at));
// Each item in the included list opens a function that BRIG_ITEM_END closes, and the field macros
// between them become its checks. Offsets are thus checked in the order in which the list gives
// the fields.
#define BRIG_ITEM(Class, Base, Kind, Size)                                                                \
  void validateOffsets([[maybe_unused]] const ValidatorImpl& state, [[maybe_unused]] const Class& item) { \
    using View = Class;                                                                                   \
    [[maybe_unused]] constexpr const char* structure = nameOf<View>(#Class);
#define BRIG_ITEM_END(Class) }
#include "hsail_asm/brig_items.def"

void validate_Reserved(const ItemBase& item, unsigned value) {
  validate(item, value == 0, "Invalid reserved field value", value);
}

#define BRIG_RSV(type_, at) validate_Reserved(item, item.get<type_>(at));
#define BRIG_ITEM(Class, Base, Kind, Size) void validateReservedFields([[maybe_unused]] const Class& item) {
#define BRIG_ITEM_END(Class) }
#include "hsail_asm/brig_items.def"

template <class Family>
void validateFields(const ValidatorImpl& state, const Family& any) {
  // Passes the item as its concrete class, so that the three calls resolve to the overloads for
  // that kind. Their order settles which fault is told when an item has several.
  dispatchByItemKind_gen(any, [&](const auto& item) {
    validateOffsets(state, item);
    validateValues(item);
    validateReservedFields(item);
  });
}
}  // namespace

void ValidateDirectiveFields(const ValidatorImpl& state, const Directive& directive) {
  validateFields(state, directive);
}

void ValidateInstFields(const ValidatorImpl& state, const Inst& inst) {
  // The operand slots are common to all instructions, so they are checked before the dispatch. An
  // offset of 0 stands for a slot left empty.
  for (unsigned i = 0; i < Inst::kOperands; ++i) {
    validateOffset(state, inst, BRIG_SECTION_OPERAND, inst.operandRef(i), "Inst", "operands[*]",
                   {true, false});
  }
  validateEach(inst, inst.opcode(), inst.type());
  validateFields(state, inst);
}

void ValidateOperandFields(const ValidatorImpl& state, const Operand& operand) {
  validateFields(state, operand);
}

}  // namespace HSAIL_ASM
