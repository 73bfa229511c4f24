#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "hsail_asm/container.h"
#include "hsail_asm/names.h"
#include "hsail_asm/validator.h"

// What the rules of the validator share. Each file validate_*.cpp and inst_*.cpp holds one family of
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
struct ValidatorImpl {
  explicit ValidatorImpl(const BrigContainer& program)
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
void validateSection(ValidatorImpl& state, BrigSectionId section);
void ValidateDirectiveFields(const ValidatorImpl& state, const Directive& directive);
void ValidateInstFields(const ValidatorImpl& state, const Inst& inst);
void ValidateOperandFields(const ValidatorImpl& state, const Operand& operand);
// From here on, every field that refers to an item refers to one.

void validateDirective(ValidatorImpl& state, const Directive& directive);
void validateOperand(const ValidatorImpl& state, const Operand& operand);
// After the rules of its opcode, which are InstValidator's.
void validateCall(ValidatorImpl& state, const Inst& call);
// Where names are declared and used, and how kernels and functions are built.
void validateBrigDefs(const ValidatorImpl& state);

// ---- rules and facts that several families need ----

// What an offset may hold besides the start of an item.
struct Allowed {
  bool zero = false;
  bool end = false;  // behind the section's last item
};

// An offset that an item holds in a field must lead to an item of the section.
void validateOffset(const ValidatorImpl& state, const ItemBase& item, BrigSectionId section, uint32_t offset,
                    const char* structure, const char* field, Allowed allowed = {});

// The field `align` of a variable or of a signature's argument.
void validateAlignmentValue(const ItemBase& item, unsigned bytes);

// A program of the large model may reach segments with 32-bit addresses through 64-bit ones as well.
bool fitsSegment(BrigTypeX addressType, BrigSegment segment, BrigTypeX machineType);

// In bytes. A declaration that names no alignment has that of its type.
inline unsigned naturalAlignment(unsigned type) { return std::max(1u, getTypeSize(type) / 8); }
template <class Declaration>
unsigned getPhysicalAlignment(const Declaration& declaration) {
  return declaration.align() ? declaration.align() : naturalAlignment(declaration.type());
}

}  // namespace HSAIL_ASM
