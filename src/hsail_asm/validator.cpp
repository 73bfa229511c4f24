#include "hsail_asm/validator.h"

#include <algorithm>
#include <sstream>

#include "hsail_asm/disasm.h"
#include "hsail_asm/scanner.h"
#include "hsail_asm/validate.h"

namespace HSAIL_ASM {

// ---- errors ----

static BrigErrorSection errorSectionOf(BrigSectionId section) {
  switch (section) {
    case BRIG_SECTION_DIRECTIVE:
      return kErrorInDirectives;
    case BRIG_SECTION_CODE:
      return kErrorInCode;
    case BRIG_SECTION_OPERAND:
      return kErrorInOperands;
    case BRIG_SECTION_DEBUG:
      return kErrorInDebug;
    default:
      return kErrorInStrings;
  }
}

void fail(BrigSectionId section, uint32_t offset, const std::string& message, int code) {
  throw BrigFormatError{message, code, errorSectionOf(section), offset};
}

void fail(const ItemBase& item, const std::string& message, int code) {
  fail(item.section()->id(), item.brigOffset(), message, code);
}

void Validator::validate(const Inst& inst, int operand, SRef message, bool holds) {
  if (holds) return;
  const bool isSlot = operand >= 0 && operand < int(Inst::kOperands);
  const Operand blamed = isSlot ? inst.operand(unsigned(operand)) : Operand();
  if (blamed) fail(blamed, std::string(message), kBrokenInstRule);
  fail(inst, std::string(message), kBrokenInstRule);
}

// ---- rules of the program as a whole ----

// Blames the first string that comes again.
static void validateStrings(const ValidationState& state) {
  const StringSection& strings = state.container.strings();
  std::vector<std::pair<SRef, uint32_t>> all;
  for (uint32_t at = 4; strings.holdsString(at); at += uint32_t(4 + kcl::alignUp(strings.get(at).size(), 4)))
    all.emplace_back(strings.get(at), at);
  std::sort(all.begin(), all.end(), [](const auto& a, const auto& b) {
    if (a.first.size() != b.first.size()) return a.first.size() < b.first.size();
    const int order = a.first.compare(b.first);
    return order != 0 ? order < 0 : a.second < b.second;
  });
  uint32_t first = 0;
  for (size_t i = 1; i < all.size(); ++i)
    if (all[i].first == all[i - 1].first && (first == 0 || all[i - 1].second < first))
      first = all[i - 1].second;
  if (first != 0) fail(BRIG_SECTION_STRING, first, "Identical entries in string section are not allowed");
}

static void validateVersion(ValidationState& state) {
  const DirectiveVersion version = state.container.directives().at(4);
  if (!version) fail(BRIG_SECTION_DIRECTIVE, 0, "Program must start with Version directive");
  validate(version, version.hsailMajor() == 0, "Unsupported major HSAIL version");
  validate(version, version.hsailMinor() <= kNewestHsailMinor, "Unsupported minor HSAIL version");
  validate(version, version.brigMajor() == 0, "Unsupported major BRIG version");
  validate(version, version.brigMinor() <= kNewestBrigMinor, "Unsupported minor BRIG version");
  state.version = version;
}

static void validateOrder(const ValidationState& state) {
  uint32_t previous = 4;
  for (const Directive directive : state.container.directives()) {
    if (!hasCode(directive)) continue;
    const auto code = directive.get<uint32_t>(4);
    validate(directive, code >= previous, "Directives must be ordered with respect to 'code' values");
    previous = code;
  }
}

static void validateInsts(ValidationState& state) {
  for (const Inst inst : state.container.insts()) {
    validateInst(state, inst);
    validate(inst, state.bodyInsts.contains(inst.brigOffset()),
             "Instruction does not belong to any kernel/function");
    if (inst.opcode() == BRIG_OPCODE_CALL) validateCall(state, inst);
  }
}

static void validateProgram(ValidationState& state) {
  const BrigContainer& program = state.container;
  validateSection(state, BRIG_SECTION_STRING);
  validateStrings(state);
  for (const auto id : {BRIG_SECTION_DIRECTIVE, BRIG_SECTION_CODE, BRIG_SECTION_OPERAND})
    validateSection(state, id);
  for (const Directive directive : program.directives()) validateFields(state, directive);
  for (const Inst inst : program.insts()) validateFields(state, inst);
  for (const Operand operand : program.operands()) validateFields(state, operand);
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
  message_.clear();
  try {
    ValidationState state(container_);
    validateProgram(state);
    return true;
  } catch (const BrigFormatError& error) {
    message_ = error.message;
    code_ = error.code;
    section_ = error.section;
    offset_ = error.offset;
    return false;
  }
}

std::string Validator::getErrorMsg(SRef sourceText) const {
  if (message_.empty()) return "";
  const Directive directive =
      section_ == kErrorInDirectives ? container_.directives().at(offset_) : Directive();
  const Inst inst = section_ == kErrorInCode ? container_.insts().at(offset_) : Inst();
  const Operand operand = section_ == kErrorInOperands ? container_.operands().at(offset_) : Operand();
  const SourceInfo* where = directive ? directive.srcInfo() : inst ? inst.srcInfo() : operand.srcInfo();
  if (where && !sourceText.empty()) {
    std::ostringstream text;
    printError(text, sourceText, *where, message_);
    return text.str();
  }
  constexpr const char* kSections[kErrorSectionCount] = {".directives", ".code", ".operands", ".debug",
                                                         ".strtab"};
  std::string text = std::string("Error in ") + kSections[section_] + " section, at offset " +
                     std::to_string(offset_) + ":\n" + message_;
  if (withItemText_ && (directive || inst || operand)) {
    Disassembler disassembler(container_);
    text += ": ";
    text += directive ? disassembler.get(directive)
            : inst    ? disassembler.get(inst)
                      : disassembler.get(operand);
  }
  return text;
}

}  // namespace HSAIL_ASM
