#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "hsail_asm/container.h"

// What the rules of the validator share. Each file validate_*.cpp and inst_rules.cpp holds one family of
// rules; the first rule that fails raises a BrigFormatError, which ends the validation.
namespace HSAIL_ASM {

// The sections as error texts number them.
enum BrigErrorSection : int {
  kErrorInDirectives,
  kErrorInCode,
  kErrorInOperands,
  kErrorInDebug,
  kErrorInStrings,
  kErrorSectionCount
};
BrigErrorSection errorSectionOf(BrigSectionId section);

constexpr int kBrokenFormat = 100;  // BrigFormatError::code
constexpr int kBrokenInstRule = 101;

struct BrigFormatError {
  std::string message;
  int code;
  int section;  // a BrigErrorSection
  uint32_t offset;
};

// Offsets of items of one section. Items start at multiples of 4.
class OffsetSet {
 public:
  void reset(uint32_t sectionSize) { bits_.assign(sectionSize / 4 + 1, false); }
  void insert(uint32_t offset) { bits_[offset / 4] = true; }
  bool contains(uint32_t offset) const {
    return offset % 4 == 0 && offset / 4 < bits_.size() && bits_[offset / 4];
  }

 private:
  std::vector<bool> bits_;
};

// One validation. What a rule reads here was found by those that ran before it.
struct ValidationState {
  explicit ValidationState(const BrigContainer& program) : container(program) {}

  const BrigContainer& container;
  OffsetSet items[BRIG_SECTION_COUNT];  // where items start, by BrigSectionId
  OffsetSet bodyInsts;                  // the instructions of kernels and functions

  // from the version directive
  uint32_t hsailMajor = 0;
  uint32_t hsailMinor = 0;
  BrigProfile profile = BRIG_PROFILE_FULL;
  BrigMachineModel machineModel = BRIG_MACHINE_LARGE;

  bool isLargeModel() const { return machineModel == BRIG_MACHINE_LARGE; }
  // The type of an address in flat memory.
  BrigTypeX machineType() const { return isLargeModel() ? BRIG_TYPE_B64 : BRIG_TYPE_B32; }
};

// Blames an item for breaking a rule.
[[noreturn]] void fail(const ItemBase& item, std::string message, int code = kBrokenFormat);

inline void validate(const ItemBase& item, bool holds, const char* message) {
  if (!holds) fail(item, message);
}
// Adds " = " and the value to the message.
inline void validate(const ItemBase& item, bool holds, const char* message, uint64_t value) {
  if (!holds) fail(item, message + (" = " + std::to_string(value)));
}

// ---- the families of rules, in the order in which they run ----

// The rules of the instruction's opcode. Its fields, operands and the directives that they name have been
// checked one by one.
void validateInst(const ValidationState& state, const Inst& inst);

}  // namespace HSAIL_ASM
