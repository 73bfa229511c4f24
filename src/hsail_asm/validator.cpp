// The rules of the program as a whole, the order in which all rules run, and the text of an error.
#include "hsail_asm/validator.h"

#include <algorithm>
#include <sstream>
#include <tuple>

#include "hsail_asm/disasm.h"
#include "hsail_asm/inst_rules.h"
#include "hsail_asm/scanner.h"
#include "hsail_asm/validate.h"

namespace HSAIL_ASM {

// ---- errors ----

void fail(BrigSectionId section, uint32_t offset, const std::string& message, int code) {
  // Both overloads of fail end in this throw. Validator::validate catches it, so the first broken
  // rule ends the walk and no later rule runs.
  throw BrigFormatError{message, code, section, offset};
}

void fail(const ItemBase& item, const std::string& message, int code) {
  fail(item.section()->id(), item.brigOffset(), message, code);
}

// An index outside the operand slots, such as -1, blames the instruction, and so does a slot
// without an operand. The code is kBrokenInstRule either way.
void Validator::validate(const Inst& inst, int operand, SRef message, bool holds) {
  if (holds) return;
  const bool isSlot = operand >= 0 && operand < int(Inst::kOperands);
  const Operand blamed = isSlot ? inst.operand(unsigned(operand)) : Operand();
  if (blamed) fail(blamed, std::string(message), kBrokenInstRule);
  fail(inst, std::string(message), kBrokenInstRule);
}

// ---- rules of the program as a whole ----

// Blames the first string that comes again.
static void validateStrings(const ValidatorImpl& state) {
  const StringSection& strings = state.container.strings();
  std::vector<std::tuple<size_t, SRef, uint32_t>> all;  // equal texts lie side by side once they are sorted
  // Entries start at offset 4, and each takes 4 bytes of length plus its text padded to a multiple
  // of 4: a text of 5 bytes at 4 puts the next entry at 4 + 4 + 8 = 16. The step relies on the
  // stored lengths, so the section's structure must be checked first.
  for (uint32_t at = 4; strings.holdsString(at); at += uint32_t(4 + kcl::alignUp(strings.get(at).size(), 4)))
    all.emplace_back(strings.get(at).size(), strings.get(at), at);
  // Equal texts are ordered by offset, so all[i - 1] is the earlier of a pair. With "ab" at 4, "c"
  // at 12 and "ab" again at 20, offset 4 is blamed.
  std::sort(all.begin(), all.end());
  // No string starts at the section's end, so its size can stand for "no duplicate".
  uint32_t first = strings.size();
  for (size_t i = 1; i < all.size(); ++i)
    if (std::get<SRef>(all[i]) == std::get<SRef>(all[i - 1]))
      first = std::min(first, std::get<uint32_t>(all[i - 1]));
  if (first != strings.size())
    fail(BRIG_SECTION_STRING, first, "Identical entries in string section are not allowed");
}

static void validateVersion(ValidatorImpl& state) {
  const DirectiveVersion version = state.container.directives().at(4);
  if (!version) fail(BRIG_SECTION_DIRECTIVE, 0, "Program must start with Version directive");
  validate(version, version.hsailMajor() == 0, "Unsupported major HSAIL version");
  validate(version, version.hsailMinor() <= kNewestHsailMinor, "Unsupported minor HSAIL version");
  validate(version, version.brigMajor() == 0, "Unsupported major BRIG version");
  validate(version, version.brigMinor() <= kNewestBrigMinor, "Unsupported minor BRIG version");
  // Set only once the four version checks have passed.
  state.version = version;
}

static void validateOrder(const ValidatorImpl& state) {
  uint32_t previous = 4;
  for (const Directive directive : state.container.directives()) {
    const uint32_t code = getCode(directive);
    // Directives with code 0 take no part in the order and leave `previous` alone. Equal codes may
    // follow each other: 4, 0, 28, 28 passes, while 28, 4 blames the second.
    if (code == 0) continue;
    validate(directive, code >= previous, "Directives must be ordered with respect to 'code' values");
    previous = code;
  }
}

static void validateInsts(ValidatorImpl& state) {
  const InstValidator rules(state.machineType());
  for (const Inst inst : state.container.insts()) {
    rules.validateInst(inst);
    // bodyInsts has to be complete by now, so this pass can't move ahead of the one that fills it.
    validate(inst, state.bodyInsts.contains(inst.brigOffset()),
             "Instruction does not belong to any kernel/function");
    if (inst.opcode() == BRIG_OPCODE_CALL) validateCall(state, inst);
  }
}

static void validateProgram(ValidatorImpl& state) {
  const BrigContainer& program = state.container;
  // Structure comes first, because the loops below step through the items of these sections. Then
  // come the fields of every item, and only then the rules of meaning.
  validateSection(state, BRIG_SECTION_STRING);
  validateStrings(state);
  for (const auto id : {BRIG_SECTION_DIRECTIVE, BRIG_SECTION_CODE, BRIG_SECTION_OPERAND})
    validateSection(state, id);
  for (const Directive directive : program.directives()) ValidateDirectiveFields(state, directive);
  for (const Inst inst : program.insts()) ValidateInstFields(state, inst);
  for (const Operand operand : program.operands()) ValidateOperandFields(state, operand);
  validateVersion(state);
  validateOrder(state);
  for (const Directive directive : program.directives()) validateDirective(state, directive);
  for (const Operand operand : program.operands()) validateOperand(state, operand);
  validateInsts(state);
  validateBrigDefs(state);
}

// ---- Validator ----

bool Validator::validate(ValidationMode, bool withItemText) {
  withItemText_ = withItemText;
  // Clears the fault of an earlier run, so one Validator can be used again. Exceptions other than
  // BrigFormatError pass through to the caller.
  error_ = {};
  try {
    ValidatorImpl state(container_);
    validateProgram(state);
  } catch (const BrigFormatError& error) {
    error_ = error;
  }
  // An empty message means success, so every rule must fail with a text that isn't empty.
  return error_.message.empty();
}

// Looks the item up again by its offset, so the container must still be as it was when validated.
// Strings and debug data have no item text.
std::string Validator::itemText() const {
  Disassembler disassembler(container_);
  switch (error_.section) {
    case BRIG_SECTION_DIRECTIVE:
      return disassembler.get(container_.directives().at(error_.offset));
    case BRIG_SECTION_CODE:
      return disassembler.get(container_.insts().at(error_.offset));
    case BRIG_SECTION_OPERAND:
      return disassembler.get(container_.operands().at(error_.offset));
    default:
      return "";
  }
}

std::string Validator::getErrorMsg(SRef sourceText) const {
  if (error_.message.empty()) return "";
  // The position in the source is used only if the item has one and the caller passes the text;
  // otherwise the message names section and offset.
  const SourceInfo* where = container_.sectionById(error_.section)->srcInfo(error_.offset);
  if (where && !sourceText.empty()) {
    std::ostringstream text;
    printError(text, sourceText, *where, error_.message);
    return text.str();
  }
  // Indexed by BrigSectionId, so the names must keep the order of its values.
  constexpr const char* kSections[BRIG_SECTION_COUNT] = {".strtab", ".directives", ".code", ".operands",
                                                         ".debug"};
  const std::string text = std::string("Error in ") + kSections[error_.section] + " section, at offset " +
                           std::to_string(error_.offset) + ":\n" + error_.message;
  const std::string item = withItemText_ ? itemText() : "";
  return item.empty() ? text : text + ": " + item;
}

}  // namespace HSAIL_ASM
