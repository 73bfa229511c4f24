#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "hsail_asm/container.h"
#include "hsail_asm/names.h"
#include "hsail_asm/validator.h"

// What the rules of the validator share. Each file validate_*.cpp and inst_rules.cpp holds one family of
// rules; the first rule that fails raises a BrigFormatError, which ends the validation.
namespace HSAIL_ASM {

constexpr uint32_t kNewestHsailMinor = 98;  // of major version 0
constexpr uint32_t kNewestBrigMinor = 4;

constexpr int kBrokenFormat = 100;  // BrigFormatError::code
constexpr int kBrokenInstRule = 101;

// Blames a place, or an item, for breaking a rule.
[[noreturn]] void fail(BrigSectionId section, uint32_t offset, const std::string& message,
                       int code = kBrokenFormat);
[[noreturn]] void fail(const ItemBase& item, const std::string& message, int code = kBrokenFormat);

inline void validate(const ItemBase& item, bool holds, const char* message) {
  if (!holds) fail(item, message);
}
// Adds " = " and the value to the message.
inline void validate(const ItemBase& item, bool holds, const char* message, uint64_t value) {
  if (!holds) fail(item, message + (" = " + std::to_string(value)));
}

// Offsets of items of one section. Items start at multiples of 4.
class OffsetSet {
 public:
  OffsetSet() = default;
  explicit OffsetSet(uint32_t sectionSize) : bits_(sectionSize / 4 + 1) {}

  // False when it was there.
  bool insert(uint32_t offset) {
    if (contains(offset)) return false;
    return bits_[offset / 4] = true;
  }
  void erase(uint32_t offset) { bits_[offset / 4] = false; }
  bool contains(uint32_t offset) const {
    return offset % 4 == 0 && offset / 4 < bits_.size() && bits_[offset / 4];
  }

 private:
  std::vector<bool> bits_;
};

// One validation. What a rule reads here was found by those that ran before it.
struct ValidationState {
  explicit ValidationState(const BrigContainer& program)
      : container(program), bodyInsts(program.insts().size()), identifiers(program.strings().size()) {}

  const BrigContainer& container;
  OffsetSet items[BRIG_SECTION_COUNT];  // where items start, by BrigSectionId
  DirectiveVersion version;             // the program's first one
  OffsetSet bodyInsts;                  // the instructions of kernels and functions
  OffsetSet identifiers;                // strings known to be names behind their prefix
  uint64_t comparedArguments = 0;       // in all calls so far

  bool isLargeModel() const { return version.machineModel() == BRIG_MACHINE_LARGE; }
  // The type of an address in flat memory.
  BrigTypeX machineType() const { return isLargeModel() ? BRIG_TYPE_B64 : BRIG_TYPE_B32; }

  // The null view behind the last one.
  Directive next(const Directive& directive) const { return container.directives().at(directive.brigEnd()); }
};

// ---- the families of rules, in the order in which they run ----

// Walks the items of a section and finds where they start.
void validateSection(ValidationState& state, BrigSectionId section);
void validateFields(const ValidationState& state, const Directive& directive);
void validateFields(const ValidationState& state, const Inst& inst);
void validateFields(const ValidationState& state, const Operand& operand);
// From here on, every field that refers to an item refers to one.

void validateDirective(ValidationState& state, const Directive& directive);
void validateOperand(const ValidationState& state, const Operand& operand);
// The rules of the instruction's opcode.
void validateInst(const ValidationState& state, const Inst& inst);
void validateCall(ValidationState& state, const Inst& call);
// Where names are declared and used, and how kernels and functions are built.
void validateBrigDefs(const ValidationState& state);

// ---- rules and facts that several families need ----

// An offset that an item holds in an element of a list must lead to an item of the section.
void validateListOffset(const ValidationState& state, const ItemBase& item, BrigSectionId section,
                        uint32_t offset, const char* structure, const char* field);

// Whether the directive stands before an instruction, and so has the field `code`.
inline bool hasCode(const Directive& directive) {
  return !BlockEnd(directive) && !BlockNumeric(directive) && !BlockString(directive) &&
         !DirectiveSamplerInit(directive);
}

// A program of the large model may reach segments with 32-bit addresses through 64-bit ones as well.
bool fitsSegment(const ValidationState& state, BrigTypeX addressType, BrigSegment segment);

// In bytes. A declaration that names no alignment has that of its type.
inline unsigned naturalAlignment(unsigned type) { return std::max(1u, getTypeSize(type) / 8); }
template <class Declaration>
unsigned alignmentOf(const Declaration& declaration) {
  return declaration.align() ? declaration.align() : naturalAlignment(declaration.type());
}

inline bool isOpaqueType(unsigned type) {
  return type == BRIG_TYPE_SAMP || type == BRIG_TYPE_ROIMG || type == BRIG_TYPE_RWIMG;
}

}  // namespace HSAIL_ASM
