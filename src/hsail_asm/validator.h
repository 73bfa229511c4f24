#pragma once
#include <cstdint>
#include <string>

#include "hsail_asm/container.h"

// Checks a finished BRIG program, structure and meaning, and tells the first rule that it breaks.
//
//   Validator validator(container);
//   if (!validator.validate()) log << validator.getErrorMsg();
//
// Any bytes may be checked: nothing but a good program passes, and nothing is changed. Validations share no
// state, so several threads may each run their own.
namespace HSAIL_ASM {

// The rule that an item breaks.
struct BrigFormatError {
  std::string message;
  int code = 0;
  BrigSectionId section = BRIG_SECTION_DIRECTIVE;
  uint32_t offset = 0;  // of the item in its section
};

class Validator {
 public:
  // Every rule holds in every mode.
  enum ValidationMode : int { kWholeProgram = 0 };

  explicit Validator(const BrigContainer& container) : container_(container) {}

  // `withItemText` adds the HSAIL text of the item in question to the error text.
  bool validate(ValidationMode mode = kWholeProgram, bool withItemText = false);

  // "" when the last validation found no fault. With the text from which the program was assembled, the
  // message tells its line and column.
  std::string getErrorMsg(SRef sourceText = {}) const;
  // 0 when the last validation found no fault, 101 for an instruction that breaks its opcode's rules, 100
  // for anything else.
  int getErrorCode() const { return error_.message.empty() ? 0 : error_.code; }

  // A rule of one instruction: raises a BrigFormatError of code 101 unless `holds`. `operand` names the
  // operand to blame, -1 blames the instruction.
  static void validate(const Inst& inst, int operand, SRef message, bool holds);

 private:
  std::string itemText() const;

  const BrigContainer& container_;
  BrigFormatError error_;  // without a message when all is well
  bool withItemText_ = false;
};

}  // namespace HSAIL_ASM
