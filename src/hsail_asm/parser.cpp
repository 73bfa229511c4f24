/*
 * Parses HSAIL text by recursive descent and writes items through the builder while it reads.
 * `assemble` wraps the run and turns exceptions into a report; inside it, control passes from the
 * source to its programs, their top-level statements, and the statements of kernel and function
 * bodies. The functions share the scanner's current token, so each must step over exactly its own
 * construct. Bodies and argument scopes are opened in the builder before their first statement and
 * closed after the last.
 */
#include "hsail_asm/parser.h"

#include <sstream>

#include "hsail_asm/literals.h"
#include "support/float_environment.h"

// The structure of a program: versions, kernels and functions, and the statements of their bodies.
namespace HSAIL_ASM {

namespace {

// What is wrong with the text, or nothing.
std::string reportOfParse(std::string_view text, BrigContainer& container) {
  // An empty report means success to the caller, so a handler must write something. The handler
  // for SyntaxError comes first because it has a position to print.
  std::ostringstream report;
  try {
    Scanner scanner(text);
    Parser(scanner, container).parseSource();
  } catch (const SyntaxError& error) {
    printError(report, text, error.where(), error.what());
  } catch (const std::exception& error) {
    report << error.what() << '\n';
  }
  return report.str();
}

}  // namespace

bool assemble(std::string_view text, BrigContainer& container, std::string* errorReport) {
  try {
    // Writing the report can itself throw, which the outer catch turns into a plain false with
    // `errorReport` untouched. Success leaves it untouched too, so old text in it stays.
    std::string report = reportOfParse(text, container);
    if (report.empty()) return true;
    if (errorReport) *errorReport = std::move(report);
  } catch (...) {
    // No memory is left for a report.
  }
  return false;
}

SRef Parser::takeText() {
  // The text must be read first, since the scan makes the next token current.
  const SRef text = scanner_.tokenText();
  scanner_.scan();
  return text;
}

SRef Parser::takeText(ETokens kind, const char* what) {
  scanner_.require(kind, what);
  return takeText();
}

void Parser::parseSource() {
  // A text without tokens is no error and needs no linking.
  if (scanner_.tokenKind() == EInputEnd) return;
  // Lives until the function returns, so it covers the literals of all programs in the text.
  const kcl::DefaultFloatEnvironment forLiterals;
  while (scanner_.tokenKind() != EInputEnd) parseProgram();
  // Links what the programs declare and define. That walks the whole container, so once must do for them all.
  builder_.endProgram();
}

void Parser::parseProgram() {
  builder_.startProgram();
  // The parser outlives a single program, so without this reset an extension enabled in one would
  // stay enabled in the next.
  qrnExtensionEnabled_ = false;
  parseVersion();
  while (scanner_.tokenKind() != EInputEnd && scanner_.tokenKind() != EWordVersion) parseTopLevelStatement();
  // Picks up the comments behind the last statement, which no following statement would store.
  storeComments();
}

void Parser::parseVersion() {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EWordVersion);
  const auto major = readIntValue<uint16_t, ConvertIfNonNegativeInt>(scanner_);
  scanner_.expect(EColon);
  const auto minor = readIntValue<uint16_t, ConvertIfNonNegativeInt>(scanner_);
  // The colon is only checked, not stepped over: `scanTargetOption` must read the next token
  // itself, and `expect` would already have scanned it as an ordinary one. The same holds for the
  // machine model below.
  scanner_.require(EColon);
  if (scanner_.scanTargetOption() != EProfileOption) scanner_.syntaxError("Expected target profile");
  const auto profile = static_cast<BrigProfile>(scanner_.tokenValue());
  scanner_.scan();
  scanner_.require(EColon);
  if (scanner_.scanTargetOption() != EMachineModelOption) scanner_.syntaxError("Expected machine model");
  const auto model = static_cast<BrigMachineModel>(scanner_.tokenValue());
  scanner_.scan();
  scanner_.expect(ESemicolon);
  builder_.version(major, minor, model, profile, &where);
}

void Parser::parseTopLevelStatement() {
  storeComments();
  switch (scanner_.tokenKind()) {
    case EWordKernel:
    case EWordFunction:
    case EWordConst:
    case EWordAlign:
    case ELinkageWord:
    case ESegmentWord: {
      // Kernels, functions and variables can start with the same words, so the prefix is read
      // before it is known which one follows. Kernels and functions then refuse the parts that do
      // not suit them.
      const DeclPrefix prefix = parseDeclPrefix();
      if (scanner_.tokenKind() == EWordKernel) return parseKernel(prefix);
      if (scanner_.tokenKind() == EWordFunction) return parseFunction(prefix);
      if (scanner_.tokenKind() != ESegmentWord)
        scanner_.syntaxError("Unexpected token after declaration prefix");
      // `parseDecl` leaves the semicolon to its caller, because a formal argument ends with a
      // comma or parenthesis instead.
      parseDecl(Place::TopLevel, prefix);
      return scanner_.expect(ESemicolon);
    }
    case EWordPragma:
      return parsePragma();
    case EWordExtension:
      return parseExtension();
    case EWordFile:
      return parseFileDecl();
    case EWordBlock:
      return parseBlock();
    case EWordSignature:
      return parseSignature();
    case EWordFbarrier:
      return parseFbarrier(EGlobalName);
    case EControlWord:
      return parseControl();
    default:
      scanner_.syntaxError("Unexpected token at top level");
  }
}

void Parser::parseKernel(const DeclPrefix& prefix) {
  if (prefix.alignment) scanner_.syntaxError("Align is not allowed with kernels");
  if (prefix.isConst) scanner_.syntaxError("Const is not allowed with kernels");
  if (prefix.linkage) scanner_.syntaxError("Extern/static is not allowed with kernels");
  // Taken before the scan, so the kernel is located at its keyword and not at its name.
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.scan();
  const DirectiveKernel kernel = builder_.declKernel(takeText(EGlobalName), &where);
  parseFormalArguments(Input);
  parseBodyIfAny(kernel);
}

void Parser::parseFunction(const DeclPrefix& prefix) {
  if (prefix.alignment) scanner_.syntaxError("Align is not allowed with functions");
  if (prefix.isConst) scanner_.syntaxError("Const is not allowed with functions");
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.scan();
  const DirectiveFunction function = builder_.declFunc(takeText(EGlobalName), &where);
  // Changed in a local and written back whole, which keeps the other parts of the modifier.
  ExecutableModifier modifier = function.modifier();
  modifier.linkage(prefix.linkage.value_or(BRIG_LINKAGE_NONE));
  function.modifier(modifier);
  // A function has two lists, outputs first, as in "function &f(arg_u32 %r)(arg_u32 %x)". A kernel
  // has only the second.
  parseFormalArguments(Output);
  parseFormalArguments(Input);
  parseBodyIfAny(function);
}

void Parser::parseFormalArguments(ArgKind kind) {
  scanner_.expect(EOpenParen);
  // Handles "()", since the loop below reads at least one argument.
  if (scanner_.accept(ECloseParen)) return;
  do {
    const DirectiveVariable argument = parseDecl(Place::Argument, parseDeclPrefix());
    if (kind == Output)
      builder_.addOutputParameter(argument);
    else
      builder_.addInputParameter(argument);
  } while (scanner_.accept(EComma));
  scanner_.expect(ECloseParen);
}

// A kernel or function without a body is only declared.
void Parser::parseBodyIfAny(const DirectiveExecutable& executable) {
  if (scanner_.tokenKind() == EOpenBrace) {
    parseCodeBlock();
  } else {
    ExecutableModifier modifier = executable.modifier();
    modifier.isDeclaration(true);
    executable.modifier(modifier);
  }
  // Ends both forms, after the closing brace of a body as well as after a bare declaration.
  scanner_.expect(ESemicolon);
}

void Parser::parseCodeBlock() {
  scanner_.expect(EOpenBrace);
  builder_.startBody();
  while (scanner_.tokenKind() != ECloseBrace) parseBodyStatement();
  scanner_.scan();
  builder_.endBody();
}

void Parser::parseBodyStatement() {
  switch (scanner_.tokenKind()) {
    case EMnemonic:
    case EMnemonicVx:
      // Comes before `parseInst` writes anything, so that the comments precede their instruction
      // in the container.
      storeComments();
      parseInst();
      return;
    case ELabelName:
      return parseLabel();
    case EOpenBrace:
      return parseArgScope();
    case EWordConst:
    case EWordAlign:
    case ELinkageWord:
    case ESegmentWord:
      parseDecl(Place::Body, parseDeclPrefix());
      return scanner_.expect(ESemicolon);
    case EWordPragma:
      return parsePragma();
    case EWordSection:
      return parseDebug();
    case EWordLoc:
      return parseLocation();
    case EWordBlock:
      return parseBlock();
    case EWordLabelTargets:
      return parseLabelTargets();
    case EWordFbarrier:
      return parseFbarrier(ELocalName);
    case EControlWord:
      return parseControl();
    default:
      // The end of the text inside a body also arrives here. The loops over statements stop only
      // at a closing brace, so without this error they would not end.
      scanner_.syntaxError("Unexpected token in body statement");
  }
}

// The builder refuses a scope inside another one, so this nests no deeper than that.
void Parser::parseArgScope() {
  const SourceInfo start = scanner_.tokenLoc();
  builder_.startArgScope(&start);
  scanner_.expect(EOpenBrace);
  while (scanner_.tokenKind() != ECloseBrace) parseBodyStatement();
  // Read while the closing brace is still current, so the scope's end is located there and not at
  // the token behind it.
  const SourceInfo end = scanner_.tokenLoc();
  builder_.endArgScope(&end);
  scanner_.scan();
}

void Parser::parseLabel() {
  const SourceInfo where = scanner_.tokenLoc();
  const SRef name = takeText();
  scanner_.expect(EColon);
  builder_.addLabel(name, &where);
}

void Parser::parseFbarrier(ETokens nameKind) {
  scanner_.expect(EWordFbarrier);
  // The keyword is already stepped over, so the location is that of the name.
  const SourceInfo where = scanner_.tokenLoc();
  builder_.addFbarrier(takeText(nameKind), &where);
  scanner_.expect(ESemicolon);
}

std::optional<uint16_t> Parser::tryParseFBar() {
  // Without a colon nothing is consumed and the caller can go on. Once the colon is taken, the
  // rest is obligatory: ": fbar(2)" gives 2, and ": fbar(0)" gives a present 0, which differs from
  // no value.
  if (!scanner_.accept(EColon)) return std::nullopt;
  scanner_.expect(EWordFbar);
  scanner_.expect(EOpenParen);
  const auto count = readIntValue<uint16_t, ConvertIfNonNegativeInt>(scanner_);
  scanner_.expect(ECloseParen);
  return count;
}

}  // namespace HSAIL_ASM
