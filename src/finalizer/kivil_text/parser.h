#pragma once
#include <memory>
#include <string>
#include <vector>

#include "finalizer/kivil_text/scanner.h"
#include "kcl_kivil_text.h"

// Reads the components of a KIVIL compile unit from its text.
namespace llvm {
inline namespace kivil {

class KIVILMDParser {
 public:
  KIVILMDParser(std::string_view text, CompUnit& unit) : scanner_(text), unit_(unit) {}

  // Gives the unit its components and its main function. False at a syntax error: components of one kind that
  // follow each other come in together or, when one of them is wrong, not at all.
  bool parse();

 private:
  using Statements = std::vector<std::string>;
  struct SyntaxError {};

  // ---- tokens ----
  bool isAt(int kind) const { return token_.kind == kind; }
  void advance() { token_ = scanner_.yylex(); }
  std::string take(int kind);  // the text of a token that has to be there
  std::string takeText() { return take(KIVILToken::TEXT); }
  uint32_t takeNumber();
  // Words and numbers side by side, as one text. There may be none: types and arguments can lack names.
  std::string takeWords(const char* separator);
  void takeLines(Statements& statements);

  // ---- components ----
  void parseRun();
  std::unique_ptr<MainFunc> parseMainFunction();
  std::unique_ptr<Component> parseFunction();
  std::unique_ptr<Component> parseMacro();
  std::unique_ptr<Component> parseDebugSection();
  std::unique_ptr<Component> parseDataSection();
  std::unique_ptr<Component> parseMetadataBlock();

  // ---- lines of metadata ----
  std::unique_ptr<MDType> parseItem();
  std::unique_ptr<MDType> parseNumberItem(std::string keyword);
  std::unique_ptr<MDType> parseListItem(std::string keyword);
  std::unique_ptr<MDType> parseMessage(std::string keyword);
  std::unique_ptr<MDType> parseMemory(std::string keyword);
  std::unique_ptr<MDType> parsePrintf(std::string keyword);
  std::unique_ptr<MDType> parsePointer(std::string keyword);
  template <class Record>
  std::unique_ptr<MDType> parseNamedNumber();
  // The argument's name and then the fields, each a member of the record.
  template <class Record, class... Fields>
  std::unique_ptr<Record> parseArgument(std::string keyword, Fields... fields);

  // One field with the colon in front of it.
  void takeField(uint32_t& number);
  void takeField(std::string& words);
  void takeField(bool& negatedFlag);

  KIVILMDScanner scanner_;
  CompUnit& unit_;
  KIVILToken token_;  // the next one
};

}  // namespace kivil
}  // namespace llvm
