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
  const auto require = [&](bool holds, const char* message) {
    if (!holds) fail(section.id(), offset, message);
  };
  require(fits(offset, 4, section.size()), "Last item does not fit in section");
  const uint8_t* item = section.data() + offset;
  const bool isString = section.id() == BRIG_SECTION_STRING;
  const uint64_t length = isString ? loadAs<uint32_t>(item) : 0;
  const uint64_t size = isString ? 4 + alignUp(length, 4) : loadAs<uint16_t>(item);
  const unsigned least = isString ? 4 : fixedItemSize(section.id(), loadAs<uint16_t>(item + 2));
  require(least != 0, "Invalid item kind");
  require(size % 4 == 0, "Item size must be a multiple of 4");
  require(size >= least, "Invalid item size");
  require(fits(offset, size, section.size()), "Item does not fit in section");
  if (isString) {
    require(isPadded(item + 4, length, size - 4), "Padding bytes at the end of string elements must be 0");
  }
  return static_cast<uint32_t>(size);
}

void validateSection(ValidationState& state, BrigSectionId id) {
  const BrigSectionImpl& section = *state.container.sectionById(id);
  if (section.size() < 4 || loadAs<uint32_t>(section.data()) != section.size())
    fail(id, 0, "Section must start with 32-bit section size");
  state.items[id] = OffsetSet(section.size());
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

struct Allowed {
  bool zero = false;
  bool end = false;  // behind the section's last item
};

static void validateOffset(const ValidationState& state, const ItemBase& item, BrigSectionId section,
                           uint32_t offset, const char* structure, const char* field, Allowed allowed) {
  if (state.items[section].contains(offset)) return;
  const uint32_t end = state.container.sectionById(section)->size();
  if ((offset == 0 && allowed.zero) || (offset == end && allowed.end)) return;
  const char* fault = offset == 0    ? "cannot be 0"
                      : offset < end ? "points at the middle of an item"
                                     : "is out of section";
  fail(item, std::string("Invalid offset to ") + sectionText(section) + " section: " + structure + "." +
                 field + " " + fault);
}

void validateListOffset(const ValidationState& state, const ItemBase& item, BrigSectionId section,
                        uint32_t offset, const char* structure, const char* field) {
  validateOffset(state, item, section, offset, structure, field, {});
}

// ---- values ----

namespace {
struct ValueRule {
  const char* (*textOf)(unsigned value);  // nullptr for a number that means nothing
  const char* message;
};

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

template <class Number>
void validateValue(const ItemBase& item, Number value) {
  if constexpr (std::is_enum_v<Number>) {
    constexpr ValueRule rule = ruleOf(Number());
    validate(item, rule.textOf(value) != nullptr, rule.message, value);
  }
}

void validateLinkage(const ItemBase& item, BrigLinkage linkage) {
  validate(item, linkage <= BRIG_LINKAGE_EXTERN, "Invalid linkage value", linkage);
}
void validateModifier(const ItemBase& item, AluModifier modifier) {
  validate(item, modifier.allBits < 32, "Invalid ALU modifier value", modifier.allBits);
}
void validateModifier(const ItemBase& item, MemoryModifier modifier) {
  validate(item, modifier.allBits <= 1, "Invalid memory modifier value", modifier.allBits);
}
void validateModifier(const ItemBase& item, SamplerModifier modifier) {
  validate(item, modifier.allBits < 128, "Invalid sampler modifier value", modifier.allBits);
}
void validateModifier(const ItemBase& item, ExecutableModifier modifier) {
  validate(item, modifier.allBits < 8, "Invalid executable modifier value", modifier.allBits);
  validateLinkage(item, modifier.linkage());
}
void validateModifier(const ItemBase& item, SymbolModifier modifier) {
  validate(item, modifier.allBits < 64, "Invalid symbol modifier value", modifier.allBits);
  validate(item, modifier.isArray() || !modifier.isFlexArray(),
           "Invalid symbol modifier value ('flex' = 1, but 'array' = 0)", modifier.allBits);
  validateLinkage(item, modifier.linkage());
}

// ---- items ----

// The numbers with rules of their own.
template <class Item>
void validateNumbers(const Item&) {}
void validateNumbers(const DirectiveFile& file) {
  validate(file, file.fileid() != 0, "Invalid DirectiveFile; file id must be positive");
}
void validateNumbers(const DirectiveLoc& location) {
  validate(location, location.fileid() != 0, "Invalid DirectiveLoc; file id must be positive");
}
void validateNumbers(const DirectiveImageInit& image) {
  validate(image, image.array() != 0, "Invalid image initializer; 'array' value must be positive");
}

bool isAlignment(unsigned bytes) { return bytes <= 16 && (bytes & (bytes - 1)) == 0; }
void validateNumbers(const DirectiveVariable& variable) {
  validate(variable, isAlignment(variable.align()), "Invalid alignment value", variable.align());
}

// What the references of an item to directives may hold besides one.
template <class Item>
constexpr Allowed allowedIn(unsigned at) {
  if constexpr (std::is_base_of_v<DirectiveExecutable, Item>) return {false, true};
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
}  // namespace

#define BRIG_CODE(at) \
  validateOffset(state, item, BRIG_SECTION_CODE, item.code(), structure, "code", {false, true});
#define BRIG_NUM(type_, name, at, initial) validateValue(item, item.name());
#define BRIG_MOD(type_, name, at) validateModifier(item, item.name());
#define BRIG_RSV(type_, at)                                                         \
  validate(item, item.template get<type_>(at) == 0, "Invalid reserved field value", \
           item.template get<type_>(at));
#define BRIG_STR(name, at, initial)                                                    \
  validateOffset(state, item, BRIG_SECTION_STRING, item.name##Ref(), structure, #name, \
                 {std::is_same_v<OperandAddress, View>, false});
#define BRIG_REF(Target, name, at)                                                 \
  validateOffset(state, item, BRIG_SECTION_DIRECTIVE, item.name##Ref(), structure, \
                 std::is_base_of_v<OperandRef, View> ? "ref" : #name, allowedIn<View>(at));
#define BRIG_ITEM(Class, Base, Kind, Size)                                        \
  static void validateFieldsOf(const ValidationState& state, const Class& item) { \
    using View = Class;                                                           \
    constexpr const char* structure = nameOf<View>(#Class);                       \
    (void)state, (void)structure;
#define BRIG_ITEM_END(Class) \
  validateNumbers(item);     \
  }
#include "hsail_asm/brig_items.def"

void validateFields(const ValidationState& state, const Directive& directive) {
  dispatchByItemKind_gen(directive, [&](const auto& item) { validateFieldsOf(state, item); });
}

void validateFields(const ValidationState& state, const Inst& inst) {
  for (unsigned i = 0; i < Inst::kOperands; ++i) {
    validateOffset(state, inst, BRIG_SECTION_OPERAND, inst.operandRef(i), "Inst", "operands[*]",
                   {true, false});
  }
  validateValue(inst, inst.opcode());
  validateValue(inst, inst.type());
  dispatchByItemKind_gen(inst, [&](const auto& item) { validateFieldsOf(state, item); });
}

void validateFields(const ValidationState& state, const Operand& operand) {
  dispatchByItemKind_gen(operand, [&](const auto& item) { validateFieldsOf(state, item); });
}

}  // namespace HSAIL_ASM
