#include "finalizer/kivil_text/dwarf_parser.h"

#include <algorithm>
#include <iostream>
#include <iterator>

#include "support/text.h"

namespace llvm {
inline namespace kivil {
namespace {

using kcl::startsWith;
using Parser = KIVILDwarfParser;

constexpr std::string_view kBlanks = " \t\n\r";

// Cuts a line at its blanks. Each blank ends a piece, so that there are empty ones between two.
class Pieces {
 public:
  explicit Pieces(std::string_view line) : rest_(line) {}

  std::string_view next() {
    if (isAtEnd_) throw KIVILDwarfError("Missing operand");
    const size_t length = rest_.find_first_of(kBlanks);
    const std::string_view piece = rest_.substr(0, length);
    isAtEnd_ = length == std::string_view::npos;
    rest_.remove_prefix(isAtEnd_ ? rest_.size() : length + 1);
    return piece;
  }
  std::string_view nextWord() {
    skipBlanks();
    return next();
  }
  // What stands between quotes. Quotes within have a backslash.
  std::string_view nextString() {
    skipBlanks();
    if (startsWith(rest_, "\"")) {
      for (size_t end = 1; end < rest_.size(); ++end) {
        if (rest_[end] == '"') return rest_.substr(1, end - 1);
        if (rest_[end] == '\\') ++end;
      }
    }
    throw KIVILDwarfError("Missing string");
  }

 private:
  void skipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(kBlanks), rest_.size())); }

  std::string_view rest_;
  bool isAtEnd_ = false;
};

// A number, a label or some of them with signs between.
Parser::TokenKind kindOfOperand(std::string_view operand) {
  if (operand.find_first_of("-+") != std::string_view::npos) return Parser::CALCULATION;
  return startsWith(operand, ";") ? Parser::LABEL : Parser::NUMBER;
}

}  // namespace

// ---- directives ----

struct KIVILDwarfParser::Directive {
  std::string_view text;
  TokenKind kind;
  TokenKind value = NONE;
};
constexpr KIVILDwarfParser::Directive KIVILDwarfParser::kDirectives[] = {
    {".byte", BYTE, NUMBER},
    {".short", SHORT, NUMBER},
    {".long", LONG, CALCULATION},
    {".quad", QUAD, CALCULATION},
    {".ascii", ASCII, STRING},
    {".asciz", ASCIZ, STRING},
    {".sleb128", SLEB128, NUMBER},
    {".uleb128", ULEB128, NUMBER},
    {".section", SECTION, LABEL},
    {".align", ALIGN, NUMBER},
    {".zero", ZERO},
    {".text", TEXT},
    {".data", DATA},
    {".loc", LOC},
    {".file", FILE_NAME},
    {".debug_range", DEBUG_RANGE},
    {".type", VARIABLE_TYPE},
    {".size", SIZE},
    {".weakref", WEAK_REF},
    {".weakdef", WEAK_DEF},
    {".weak_definition", WEAK_DEF},
    {";", COMMENT},
};

// ---- lines ----

bool KIVILDwarfParser::next() {
  while (section_ < sections_.size() && line_ == sections_[section_]->statements.size()) {
    ++section_;
    line_ = 0;
  }
  if (section_ == sections_.size()) return false;
  classify(sections_[section_]->statements[line_++]);
  return true;
}

void KIVILDwarfParser::setValue(TokenKind kind, std::string_view value) {
  valueKind_ = kind;
  value_ = value;
}

void KIVILDwarfParser::classify(std::string_view line) {
  tokenKind_ = NONE;
  token_.clear();
  setValue(NONE, {});
  if (line.find_first_not_of(kBlanks) == std::string_view::npos) return;

  Pieces pieces(line);
  const std::string_view word = pieces.nextWord();
  token_ = word;
  if (startsWith(word, ";.")) {
    tokenKind_ = LABEL;
    if (startsWith(word, ";.func_begin") && word.find(':') != std::string_view::npos) {
      pieces.nextWord();  // the mark of the comment that names the function
      setValue(TEXT, pieces.next());
    }
    return;
  }
  // Two directives have their operands in the same word.
  constexpr size_t kLength = 7;
  const bool isGlobal = startsWith(word, ".global");
  if (isGlobal || startsWith(word, ".offset")) {
    if (word.size() == kLength) throw KIVILDwarfError("Missing operand");
    tokenKind_ = isGlobal ? GLOBAL : OFFSET;
    token_ = word.substr(0, kLength);
    setValue(isGlobal ? GLOBAL_LABEL : LABEL, word.substr(isGlobal ? kLength + 1 : kLength));
    return;
  }
  for (const Directive& directive : kDirectives) {
    if (word != directive.text) continue;
    tokenKind_ = directive.kind;
    if (directive.value == NONE) return;
    const std::string_view operand = directive.value == STRING ? pieces.nextString() : pieces.next();
    TokenKind kind = directive.value;
    if (kind == CALCULATION) kind = kindOfOperand(operand);
    if (kind == LABEL && tokenKind_ == SECTION && !startsWith(operand, ".")) kind = STRING;
    setValue(kind, operand);
    return;
  }
  throw KIVILDwarfError("Unknown Token: " + token_);
}

// Comments go on in the line before them.
std::string KIVILDwarfParser::getSectionStr(const Range& range) {
  std::string text = "\t";
  for (size_t i = range.begin; i < range.end; ++i) {
    const std::string& line = range.section->statements[i];
    if (!startsWith(line, "; ")) text += "\n\t";
    text += line;
  }
  return text;
}

void KIVILDwarfParser::dump() const {
  static constexpr const char* kNames[] = {
      "ascii",         "asciz",  "section",  "label",    "global",  "global_label", "unknown",     "byte",
      "short",         "long",   "unknown",  "sleb128",  "uleb128", "offset",       "calculation", "text",
      "data",          "string", "number",   "loc",      "file",    "debug_range",  "comment",     "align",
      "variable_type", "size",   "weak_ref", "weak_def", "unknown"};
  static_assert(std::size(kNames) == NONE + 1);
  std::cerr << "{Token[" << kNames[tokenKind_] << "]: " << token_;
  if (valueKind_ != NONE) std::cerr << "\tValue[" << kNames[valueKind_] << "]: " << value_;
  std::cerr << "}\n";
}

}  // namespace kivil
}  // namespace llvm
