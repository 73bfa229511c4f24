#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "kcl_kivil_text.h"

namespace llvm {
inline namespace kivil {

// Walks over the lines of debug sections and tells of each what it is and what it says.
//
//   KIVILDwarfParser parser(sections);
//   while (parser.next()) assemble(parser.tokenKind(), parser.value());
class KIVILDwarfParser {
 public:
  enum TokenKind {
    ASCII,
    ASCIZ,
    SECTION,
    LABEL,
    GLOBAL,
    GLOBAL_LABEL,
    ZERO,
    BYTE,
    SHORT,
    LONG,
    QUAD,
    SLEB128,
    ULEB128,
    OFFSET,
    CALCULATION,
    TEXT,
    DATA,
    STRING,
    NUMBER,
    LOC,
    FILE_NAME,
    DEBUG_RANGE,
    COMMENT,
    ALIGN,
    VARIABLE_TYPE,
    SIZE,
    WEAK_REF,
    WEAK_DEF,
    NONE,
  };
  // Some lines of one debug section.
  struct Range {
    const DBSection* section = nullptr;
    size_t begin = 0;
    size_t end = 0;
  };

  explicit KIVILDwarfParser(const std::vector<DBSection*>& sections) : sections_(sections) {}

  // Reads the next line; false when there is none. Throws a KIVILDwarfError at what no rule knows and where
  // an operand is missing.
  bool next();

  // ---- the line that was read; a blank one has the kind NONE ----
  TokenKind tokenKind() const { return tokenKind_; }
  const std::string& token() const { return token_; }
  TokenKind valueKind() const { return valueKind_; }  // NONE: there is no value
  const std::string& value() const { return value_; }
  // The lines behind the one that was read.
  Range rest() const { return {sections_[section_], line_, sections_[section_]->statements.size()}; }

  static std::string getSectionStr(const Range& range);

  void dump() const;  // for debugging: the line that was read, to the process's error stream

 private:
  struct Directive;
  static const Directive kDirectives[];

  void classify(std::string_view line);
  void setValue(TokenKind kind, std::string_view value);

  const std::vector<DBSection*>& sections_;
  size_t section_ = 0;
  size_t line_ = 0;  // the next one to read
  TokenKind tokenKind_ = NONE;
  TokenKind valueKind_ = NONE;
  std::string token_;
  std::string value_;
};

}  // namespace kivil
}  // namespace llvm
