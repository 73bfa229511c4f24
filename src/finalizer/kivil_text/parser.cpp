/*
 * Reads a compile unit by recursive descent with one token of lookahead, held in token_. parse()
 * loads the first token and calls parseRun() until the input ends; parseRun() picks a component's
 * method by the token that opens it. The methods move on through take(), which throws SyntaxError
 * at a token of the wrong kind, and parse() turns that into false. Taking a token can also change
 * the scanner's mode, so tokens have to be taken in the order of the text.
 */
#include "finalizer/kivil_text/parser.h"

#include <cstdlib>
#include <utility>

namespace llvm {
inline namespace kivil {
namespace {

// As much of a text as is a number. Numbers are as wide as a machine word and keep their low half.
uint32_t toNumber(const std::string& text) {
  // strtol stops at the first character that isn't a digit: "12a" gives 12, and a word without
  // leading digits gives 0.
  return static_cast<uint32_t>(std::strtol(text.c_str(), nullptr, 10));
}

}  // namespace

bool KIVILMDParser::parse() {
  try {
    advance();
    // The body runs before the test, so a text without tokens fails in takeText() and counts as a
    // syntax error.
    do parseRun();
    while (!isAt(KIVILToken::END_OF_INPUT));
    return true;
  } catch (const SyntaxError&) {
    return false;
  }
}

// ---- tokens ----

std::string KIVILMDParser::take(int kind) {
  if (!isAt(kind)) throw SyntaxError();
  // Copied first, because advance() replaces token_.
  std::string text(token_.text);
  advance();
  return text;
}

uint32_t KIVILMDParser::takeNumber() { return toNumber(take(KIVILToken::NUMBER)); }

std::string KIVILMDParser::takeWords(const char* separator) {
  std::string words;
  while (isAt(KIVILToken::TEXT) || isAt(KIVILToken::NUMBER)) {
    // In the name of a type.
    const bool isTag = words == "struct" || words == "class" || words == "union" || words == "enum";
    // With an empty separator, "unsigned" and "int" become "unsignedint", but "struct" and "Foo"
    // become "struct Foo".
    if (!words.empty()) words += isTag ? " " : separator;
    // A number is added by its value, so "007" comes out as "7".
    words += isAt(KIVILToken::NUMBER) ? std::to_string(takeNumber()) : takeText();
  }
  return words;
}

void KIVILMDParser::takeLines(Statements& statements) {
  // One line has to be there: a function or macro with an empty body is a syntax error.
  do statements.push_back(takeText());
  while (isAt(KIVILToken::TEXT));
}

// ---- components ----

void KIVILMDParser::parseRun() {
  static constexpr struct {
    int start;
    std::unique_ptr<Component> (KIVILMDParser::*parse)();
  } kComponents[] = {
      {KIVILToken::FUNC, &KIVILMDParser::parseFunction},
      {KIVILToken::MDEF, &KIVILMDParser::parseMacro},
      {KIVILToken::DEBUGSTART, &KIVILMDParser::parseDebugSection},
      {KIVILToken::DATASTART, &KIVILMDParser::parseDataSection},
      {KIVILToken::ARGSTART, &KIVILMDParser::parseMetadataBlock},
  };
  for (const auto& component : kComponents) {
    if (!isAt(component.start)) continue;
    std::vector<std::unique_ptr<Component>> run;
    while (isAt(component.start)) run.push_back((this->*component.parse)());
    unit_.addComponents(std::move(run));
    return;
  }
  if (isAt(KIVILToken::MAINSTART))
    unit_.setMain(parseMainFunction());
  else
    takeText();  // stray words behind a component's last one
}

std::unique_ptr<MainFunc> KIVILMDParser::parseMainFunction() {
  Statements statements{take(KIVILToken::MAINSTART)};
  auto function = std::make_unique<MainFunc>(statements.front());
  takeLines(statements);
  statements.push_back(take(KIVILToken::ENDMAIN));
  function->statements = std::move(statements);
  return function;
}

std::unique_ptr<Component> KIVILMDParser::parseFunction() {
  take(KIVILToken::FUNC);
  const std::string id = takeText();
  take(';');
  const std::string name = takeText();
  auto function = std::make_unique<ILFunc>(toNumber(id), name);
  // A second semicolon and its word may follow the name. Both are dropped.
  if (isAt(';')) {
    advance();
    takeText();
  }
  Statements& statements = function->statements;
  // The opening line is kept as two statements: "func 12 ; foo" gives "func 12" and ";foo". The
  // closing line is split the same way below.
  statements = {"func " + id, ";" + name};
  takeLines(statements);
  statements.push_back(take(KIVILToken::ENDFUNC));
  take(';');
  statements.push_back(";" + takeText());
  return function;
}

std::unique_ptr<Component> KIVILMDParser::parseMacro() {
  const std::string openKeyword = take(KIVILToken::MDEF);
  const std::string header = takeText();
  // The digits count wherever they stand in the header.
  const bool isDummy = header.find("16383") != std::string::npos;
  std::unique_ptr<Macro> macro =
      isDummy ? std::make_unique<DummyMacro>(header) : std::make_unique<Macro>(header);
  macro->openKeyword = openKeyword;
  takeLines(macro->statements);
  macro->closeKeyword = take(KIVILToken::MEND);
  return macro;
}

std::unique_ptr<Component> KIVILMDParser::parseDebugSection() {
  take(KIVILToken::DEBUGSTART);
  auto section = std::make_unique<DBSection>();
  // takeLines() would throw on an empty section.
  if (!isAt(KIVILToken::DEBUGEND)) takeLines(section->statements);
  take(KIVILToken::DEBUGEND);
  return section;
}

std::unique_ptr<Component> KIVILMDParser::parseDataSection() {
  take(KIVILToken::DATASTART);
  take(':');
  std::string name = "Software";
  std::string size = takeText();
  const bool hasName = isAt(':');
  if (hasName) {
    advance();
    // In ";#DATASTART:2:64" the first field, "2", lands in size. The second colon shows that it
    // was the name, so it moves there and "64" takes its place.
    name = std::exchange(size, takeText());
  }
  auto section = std::make_unique<DataSection>(name, toNumber(size));
  // The closing line starts with ";#" like the data lines, so both characters are taken before the
  // test for DATAEND.
  for (take(';'), take('#'); !isAt(KIVILToken::DATAEND); take(';'), take('#')) {
    Data data;
    data.name = takeWords("");
    do {
      take(':');
      data.values.push_back(takeText());
    } while (isAt(':'));
    section->dataLines.push_back(std::move(data));
  }
  if (section->dataLines.empty()) throw SyntaxError();
  advance();
  // The closing line has a name just when the opening line had one. The two aren't compared.
  if (hasName) {
    take(':');
    takeNumber();
  }
  return section;
}

std::unique_ptr<Component> KIVILMDParser::parseMetadataBlock() {
  take(KIVILToken::ARGSTART);
  take(':');
  auto block = std::make_unique<MDBlock>(takeText());
  do {
    if (std::unique_ptr<MDType> record = parseItem()) block->records.push_back(std::move(record));
  } while (!isAt(KIVILToken::ARGEND));
  advance();
  take(':');
  takeText();
  return block;
}

}  // namespace kivil
}  // namespace llvm
