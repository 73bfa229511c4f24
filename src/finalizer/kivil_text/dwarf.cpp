// The debug sections' text, assembled.
#include <algorithm>
#include <charconv>
#include <iostream>
#include <limits>

#include "finalizer/kivil_text/dwarf_parser.h"
#include "support/bytes.h"
#include "support/leb128.h"
#include "support/text.h"

namespace llvm {
inline namespace kivil {
namespace {

using kcl::startsWith;

struct SectionNames {
  std::string_view section;
  std::string_view begin;
  std::string_view end;
};
constexpr SectionNames kSections[] = {
    {".debug_info", ";.info_begin", ";.info_end"},
    {".debug_abbrev", ";.abbrev_begin", ";.abbrev_end"},
    {".debug_line", ";.line_begin", ";.line_end"},
    {".debug_pubnames", ";.pubnames_begin", ";.pubnames_end"},
    {".debug_pubtypes", ";.pubtypes_begin", ";.pubtypes_end"},
    {".debug_loc", ";.loc_begin", ";.loc_end"},
    {".debug_aranges", ";.aranges_begin", ";.aranges_end"},
    {".debug_ranges", ";.ranges_begin", ";.ranges_end"},
    {".debug_macinfo", ";.macinfo_begin", ";.macinfo_end"},
    {".debug_str", ";.str_begin", ";.str_end"},
    {".debug_frame", ";.debug_frame_common_begin", ";.debug_frame_common_end"},
    {".debug_static_func", ";.static_func_begin", ";.static_func_end"},
    {".debug_static_vars", ";.static_vars_begin", ";.static_vars_end"},
    {".debug_weaknames", ";.weaknames_begin", ";.weaknames_end"},
};
static_assert(std::size(kSections) == KIVILDwarf::SECTION_COUNT);

bool isDigit(char c) { return c >= '0' && c <= '9'; }

std::string beforeColon(std::string_view text) { return std::string(text.substr(0, text.find(':'))); }

// The decimal number that a text begins with. Unsigned ones may be negative and wrap.
template <class Number>
Number numberIn(std::string_view text) {
  const bool isNegative = startsWith(text, "-");
  const std::string_view digits = text.substr(isNegative || startsWith(text, "+") ? 1 : 0);
  const uint64_t most = static_cast<uint64_t>(std::numeric_limits<Number>::max()) +
                        (std::is_signed_v<Number> && isNegative ? 1 : 0);
  uint64_t value = 0;
  const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (result.ec != std::errc() || value > most)
    throw KIVILDwarfError("Not a number, or one that is too large: " + std::string(text));
  return static_cast<Number>(isNegative ? 0 - value : value);
}

// Kernels have a function of their own name around the one with their code.
std::string_view kernelNameOf(std::string_view name) {
  constexpr std::string_view kStart = "__OpenCL_", kEnd = "_kernel";
  const bool isWrapped = name.size() >= kStart.size() + kEnd.size() &&
                         name.find(kStart) != std::string_view::npos &&
                         name.find(kEnd) != std::string_view::npos;
  return isWrapped ? name.substr(kStart.size(), name.size() - kStart.size() - kEnd.size()) : name;
}

// ---- bytes ----

// Up to three digits behind a backslash, octal but for the first. Too large for a byte, they make a word.
size_t writeOctalEscape(kcl::ByteWriter& bytes, std::string_view text) {
  uint32_t value = static_cast<uint32_t>(text[0] - '0');
  size_t length = 1;
  for (; length < 3 && length < text.size() && text[length] >= '0' && text[length] <= '7'; ++length)
    value = value * 8 + static_cast<uint32_t>(text[length] - '0');
  if (value <= 0xFF)
    bytes.write(static_cast<uint8_t>(value));
  else
    bytes.write(value);
  return length;
}

// All digits behind "\x" make one word, or a double one.
size_t writeHexEscape(kcl::ByteWriter& bytes, std::string_view text) {
  const size_t digits = std::min(text.find_first_not_of("0123456789abcdefABCDEF", 1), text.size()) - 1;
  const std::string_view number = text.substr(1, digits);
  uint64_t value = 0;
  const auto result = std::from_chars(number.data(), number.data() + digits, value, 16);
  if (result.ec != std::errc()) throw KIVILDwarfError("Not a character: \\" + std::string(text));
  if (digits <= 8)
    bytes.write(static_cast<uint32_t>(value));
  else
    bytes.write(value);
  return 1 + digits;
}

// Writes what a text behind a backslash stands for and gives its length.
size_t writeEscape(kcl::ByteWriter& bytes, std::string_view text) {
  constexpr std::string_view kLetters = "bfnrt", kMeanings = "\b\f\n\r\t";
  if (isDigit(text[0])) return writeOctalEscape(bytes, text);
  if (text[0] == 'x' || text[0] == 'X') return writeHexEscape(bytes, text);
  const size_t letter = kLetters.find(text[0]);
  bytes.write(letter == std::string_view::npos ? text[0] : kMeanings[letter]);
  return 1;
}

void writeString(kcl::ByteWriter& bytes, std::string_view text) {
  while (!text.empty()) {
    const size_t plain = std::min(text.find('\\'), text.size());
    bytes.writeText(text.substr(0, plain));
    text.remove_prefix(plain);
    if (text.size() > 1) text.remove_prefix(1 + writeEscape(bytes, text.substr(1)));
  }
}

}  // namespace

// ---- the assembler ----

// Goes through the lines once. References wait until all labels are known.
class __attribute__((visibility("hidden"))) KIVILDwarf::Assembler {
 public:
  Assembler(KIVILDwarf& dwarf, const std::vector<ILFunc*>& functions);

  void add(const KIVILDwarfParser& line);
  void finish();

 private:
  struct Fixup {
    DwarfSection section;
    size_t offset;
    bool isFormula;
    std::string value;
  };
  struct SameName {
    size_t first;
    size_t last;
  };

  void addNumberOrFixup(const KIVILDwarfParser& line, size_t size);
  void addFixup(const KIVILDwarfParser& line, size_t size);
  void enterSection(std::string_view name);

  void defineLabel(const KIVILDwarfParser& line);
  void beginFunction(std::string_view token, std::string_view comment);
  void endFunction(const std::string& label);
  void defineGlobal(std::string_view value);

  kcl::ByteWriter& bytes() { return bytes_[current_]; }
  uint32_t offset() { return static_cast<uint32_t>(bytes().size()); }

  KIVILDwarf& dwarf_;
  const std::vector<ILFunc*>& functions_;
  std::map<std::string_view, SameName> functionsByName_;
  std::vector<Fixup> fixups_;
  std::array<kcl::ByteWriter, SECTION_COUNT> bytes_;
  std::array<KIVILDwarfParser::Range, SECTION_COUNT> texts_;

  DwarfSection current_ = DEBUG_INFO;
  ILFunc* function_ = nullptr;         // whose labels are being defined
  const ILFunc* lineBlock_ = nullptr;  // that has its lines
};

KIVILDwarf::Assembler::Assembler(KIVILDwarf& dwarf, const std::vector<ILFunc*>& functions)
    : dwarf_(dwarf), functions_(functions) {
  for (size_t i = 0; i < functions.size(); ++i)
    functionsByName_.try_emplace(functions[i]->name, SameName{i, i}).first->second.last = i;
}

void KIVILDwarf::Assembler::add(const KIVILDwarfParser& line) {
  switch (line.tokenKind()) {
    case KIVILDwarfParser::ASCII:
      return writeString(bytes(), line.value());
    case KIVILDwarfParser::ASCIZ:
      writeString(bytes(), line.value());
      return bytes().write('\0');
    case KIVILDwarfParser::SECTION:
      if (line.valueKind() == KIVILDwarfParser::LABEL) enterSection(line.value());
      return;
    case KIVILDwarfParser::LABEL:
      return defineLabel(line);
    case KIVILDwarfParser::GLOBAL:
      return defineGlobal(line.value());
    case KIVILDwarfParser::BYTE:
      return bytes().write(static_cast<uint8_t>(numberIn<uint16_t>(line.value())));
    case KIVILDwarfParser::SHORT:
      return bytes().write(numberIn<uint16_t>(line.value()));
    case KIVILDwarfParser::LONG:
      return addNumberOrFixup(line, 4);
    case KIVILDwarfParser::QUAD:
      return addNumberOrFixup(line, 8);
    case KIVILDwarfParser::SLEB128:
      return kcl::WriteSLEB128(bytes(), numberIn<int64_t>(line.value()));
    case KIVILDwarfParser::ULEB128:
      return kcl::WriteULEB128(bytes(), numberIn<uint64_t>(line.value()));
    case KIVILDwarfParser::OFFSET:
      return addFixup(line, 4);
    case KIVILDwarfParser::NONE:
      throw KIVILDwarfError("Token: " + line.token() + " Value: " + line.value());
    default:
      return;  // directives that add nothing
  }
}

void KIVILDwarf::Assembler::addNumberOrFixup(const KIVILDwarfParser& line, size_t size) {
  if (line.valueKind() != KIVILDwarfParser::NUMBER)
    addFixup(line, size);
  else if (size == 4)
    bytes().write(numberIn<uint32_t>(line.value()));
  else
    bytes().write(numberIn<uint64_t>(line.value()));
}

void KIVILDwarf::Assembler::addFixup(const KIVILDwarfParser& line, size_t size) {
  const bool isFormula = line.valueKind() == KIVILDwarfParser::CALCULATION;
  fixups_.push_back({current_, bytes().size(), isFormula, line.value()});
  constexpr uint64_t kZeros = 0;
  bytes().writeBytes(&kZeros, size);
}

void KIVILDwarf::Assembler::enterSection(std::string_view name) {
  for (size_t i = 0; i < SECTION_COUNT; ++i) {
    if (name.find(kSections[i].section) == std::string_view::npos) continue;
    current_ = static_cast<DwarfSection>(i);
    return;
  }
}

// ---- labels ----

void KIVILDwarf::Assembler::defineLabel(const KIVILDwarfParser& line) {
  const std::string& token = line.token();
  const std::string label = beforeColon(token);
  const auto begins = [&token](std::string_view start) { return startsWith(token, start); };
  KIVILDwarfParser::Range& text = texts_[current_];
  if (begins(";.func_begin")) {
    beginFunction(token, line.value());
  } else if (begins(";.func_end")) {
    endFunction(label);
  } else if (begins(";.text_begin") || begins(";.text_end") || begins(";.data_begin") ||
             begins(";.data_end")) {
    if (function_) function_->tmpLineTable[label] = lineBlock_->getLineNum();
  } else if (begins(kSections[current_].begin)) {
    dwarf_.labels_[label] = offset();
    text = line.rest();
    text.end = text.begin;  // until the end label comes
  } else if (begins(kSections[current_].end)) {
    dwarf_.labels_[label] = offset();
    if (text.section == line.rest().section) text.end = line.rest().begin;
  } else {
    dwarf_.labels_[token.substr(0, token.size() - 1)] = offset();
  }
}

void KIVILDwarf::Assembler::beginFunction(std::string_view token, std::string_view comment) {
  const std::string_view name = comment.substr(comment.find('@') + 1);
  if (const auto found = functionsByName_.find(name); found != functionsByName_.end()) {
    const size_t index = found->second.first;
    const bool isWrapper = kernelNameOf(name) != name && index + 1 < functions_.size();
    function_ = functions_[index];
    lineBlock_ = functions_[isWrapper ? index + 1 : index];
  }
  const size_t colon = std::min(token.find(':'), token.size());
  if (function_) {
    // The function's own label lacks the last digit of its number.
    const size_t length = colon < token.size() ? colon - 1 : colon;
    function_->tmpLineTable[std::string(token.substr(0, length))] = lineBlock_->getBaseLineNum();
  }
  dwarf_.labels_[std::string(token.substr(0, colon))] = function_ ? lineBlock_->getBaseLineNum() : offset();
}

void KIVILDwarf::Assembler::endFunction(const std::string& label) {
  if (function_) function_->tmpLineTable[label] = lineBlock_->getLineNum();
  dwarf_.labels_[label] = function_ ? lineBlock_->getLineNum() : offset();
}

// Either a label of the current function with its number, or the name of functions.
void KIVILDwarf::Assembler::defineGlobal(std::string_view value) {
  if (!function_) return;
  const size_t colon = value.find(':');
  if (colon != std::string_view::npos) {
    function_->tmpLineTable[std::string(value.substr(0, colon))] =
        numberIn<uint32_t>(value.substr(colon + 1));
    return;
  }
  const auto found = functionsByName_.find(kernelNameOf(value));
  if (found != functionsByName_.end())
    function_->tmpLineTable[std::string(value)] = functions_[found->second.last]->getBaseLineNum();
}

// ---- references ----

// What the debug sections define comes before the functions' labels, of which the first function's win.
void KIVILDwarf::Assembler::finish() {
  for (const ILFunc* function : functions_)
    dwarf_.labels_.insert(function->tmpLineTable.begin(), function->tmpLineTable.end());
  for (const Fixup& fixup : fixups_) {
    const std::optional<uint32_t> value =
        fixup.isFormula ? evalFormula(dwarf_.tokenToFormula(fixup.value)) : dwarf_.tokenToValue(fixup.value);
    if (!value) throw KIVILDwarfError("Token: " + fixup.value);
    bytes_[fixup.section].patch(fixup.offset, *value);
  }
  for (size_t i = 0; i < SECTION_COUNT; ++i) {
    dwarf_.sections_[i].bytes = bytes_[i].take();
    if (texts_[i].end > texts_[i].begin)
      dwarf_.sections_[i].text = KIVILDwarfParser::getSectionStr(texts_[i]);
  }
}

std::optional<uint32_t> KIVILDwarf::tokenToValue(const std::string& label) const {
  const auto found = labels_.find(label);
  return found == labels_.end() ? std::nullopt : std::optional(found->second);
}

std::string KIVILDwarf::tokenToFormula(std::string_view formula) const {
  std::string numbers;
  while (!formula.empty()) {
    const size_t plain = std::min(formula.find(';'), formula.size());
    numbers += formula.substr(0, plain);
    formula.remove_prefix(plain);
    const std::string label(formula.substr(0, formula.find_first_of("()+-")));
    formula.remove_prefix(label.size());
    if (label.empty()) continue;
    const std::optional<uint32_t> value = tokenToValue(label);
    if (!value) throw KIVILDwarfError("Token: " + label);
    numbers += std::to_string(*value);
  }
  return numbers;
}

// Each number is added or subtracted at once: a minus in front of a group turns the signs within.
std::optional<uint32_t> KIVILDwarf::evalFormula(std::string_view formula) {
  if (formula.empty()) return std::nullopt;
  std::vector<bool> groups{false};  // whether signs are turned in the open ones
  bool isNegative = false;
  uint32_t result = 0;
  while (!formula.empty()) {
    size_t length = 1;
    if (formula[0] == '+' || formula[0] == '-') {
      isNegative = groups.back() != (formula[0] == '-');
    } else if (formula[0] == '(') {
      groups.push_back(isNegative);
    } else if (formula[0] == ')' && groups.size() > 1) {
      groups.pop_back();
    } else {
      uint32_t number = 0;
      const auto parsed = std::from_chars(formula.data(), formula.data() + formula.size(), number);
      if (parsed.ec != std::errc()) return std::nullopt;
      result += isNegative ? 0 - number : number;
      length = static_cast<size_t>(parsed.ptr - formula.data());
    }
    formula.remove_prefix(length);
  }
  return groups.size() == 1 ? std::optional(result) : std::nullopt;
}

// ---- the whole ----

KIVILDwarf::KIVILDwarf(const std::vector<DBSection*>& debugSections, const std::vector<ILFunc*>& functions) {
  Assembler assembler(*this, functions);
  KIVILDwarfParser parser(debugSections);
  while (parser.next()) assembler.add(parser);
  assembler.finish();
}

std::ostream& operator<<(std::ostream& out, const KIVILDwarf& dwarf) {
  for (size_t i = 0; i < KIVILDwarf::SECTION_COUNT; ++i) {
    const auto section = static_cast<KIVILDwarf::DwarfSection>(i);
    const std::vector<uint8_t>& bytes = dwarf.getDwarfBitstream(section);
    out << "\t.section\t" << kSections[i].section << "\n.text\n"
        << dwarf.getDwarfString(section) << ".binary\n";
    out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()))
        << '\n';
  }
  return out;
}

void KIVILDwarf::dump() const { std::cerr << *this; }

const KIVILDwarf& CompUnit::getDebugData() {
  if (!debugData) debugData = std::make_unique<KIVILDwarf>(debugSections, functions);
  return *debugData;
}

}  // namespace kivil
}  // namespace llvm
