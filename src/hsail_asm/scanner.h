#pragma once
#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

#include "hsail_asm/container.h"
#include "hsail_asm/vocabulary.h"

// HSAIL text, one token at a time.
namespace HSAIL_ASM {

// Kinds of tokens. Messages show the numbers of kinds that have no description, so these are fixed.
enum ETokens : int {
  EInputEnd = 1,
  EDoubleQuote = 2,  // readSingleStringLiteral reads what follows
  EOpenBrace = 3,
  ECloseBrace = 4,
  EOpenParen = 5,
  ECloseParen = 6,
  EOpenBracket = 7,
  ECloseBracket = 8,
  ELessThan = 9,
  EGreaterThan = 10,
  EPeriod = 11,
  EComma = 12,
  ESemicolon = 13,
  EColon = 14,
  EPlusSign = 15,
  EMinusSign = 16,
  EEqualsSign = 17,
  EWordVersion = 18,
  EWordKernel = 19,
  EWordFunction = 20,
  EWordPragma = 21,
  EWordSection = 22,
  EWordRti = 23,
  EWordLoc = 24,
  EWordConst = 25,
  EWordAlign = 26,
  EWordExtension = 27,
  EWordFile = 28,
  EWordWidth = 29,
  EWordHeight = 30,
  EWordDepth = 31,
  EWordFormat = 32,
  EWordOrder = 33,
  EWordBoundaryU = 34,
  EWordBoundaryV = 35,
  EWordBoundaryW = 36,
  EWordCoord = 37,
  EWordFilter = 38,
  EBoundaryModeWord = 39,  // value: BrigSamplerBoundaryMode
  ECoordModeWord = 40,     // value: 1 for normalized, 0 for unnormalized
  EFilterModeWord = 41,    // value: BrigSamplerFilter
  EWordBlock = 42,
  EWordBlockNumeric = 43,
  EWordBlockString = 44,
  EWordEndBlock = 45,
  EWordFbar = 46,
  EWordLabelTargets = 47,
  EWordSignature = 48,
  EWordAll = 49,
  EWordFbarrier = 50,
  EDecimalInteger = 51,
  EOctalInteger = 52,
  EHexInteger = 53,
  EHalfBits = 54,
  ESingleBits = 55,
  EDoubleBits = 56,
  EHalfDecimalFloat = 57,
  ESingleDecimalFloat = 58,
  EDoubleDecimalFloat = 59,
  EHalfHexFloat = 60,
  ESingleHexFloat = 61,
  EDoubleHexFloat = 62,
  EPackedPrefix = 63,  // value: BrigTypeX
  ELabelName = 64,
  EGlobalName = 65,
  ELocalName = 66,
  ERegisterName = 67,
  ELinkageWord = 68,  // value: BrigLinkage
  ESegmentWord = 69,  // value: BrigSegment
  EWordWavesize = 71,
  EControlWord = 72,         // value: BrigControlDirective
  EMachineModelOption = 73,  // scanTargetOption only; value: BrigMachineModel
  EProfileOption = 74,       // scanTargetOption only; value: BrigProfile
  EMnemonic = 93,            // value: BrigOpcode
  EMnemonicVx = 94,          // ld, st, combine, expand and their like: operands may be vectors

  // Suffixes, which only scanModifier reads.
  EModDataType = 95,     // value: BrigTypeX
  EModPacking = 96,      // value: BrigPack
  EModMemoryOrder = 97,  // value: BrigMemoryOrder
  EModMemoryScope = 98,  // value: BrigMemoryScope
  EModAtomicOp = 99,     // value: BrigAtomicOperation
  EModSegment = 100,     // value: BrigSegment
  EModWidth = 101,
  EModVectorSize = 102,  // value: 2, 3 or 4
  EModEquiv = 103,
  EModRounding = 104,  // value: BrigRound
  EModFtz = 105,
  EModCompare = 107,        // value: BrigCompareOperation
  EModGeometry = 108,       // value: BrigImageGeometry
  EModImage = 109,          // never read; it words an expectation
  EModAligned = 111,        // value: 1
  EModFenceSegments = 112,  // value: BrigMemoryFence
  EModUnknown = 113,
  EModNone = 114,  // no suffix here; scan goes on
};

// There is always one current token. The text stays the caller's and must outlive the scanner and every
// SRef taken from it; it may hold any bytes. Every error is a SyntaxError, after which the scanner is done.
class Scanner {
 public:
  // Makes the first token current.
  explicit Scanner(std::string_view text, bool dropComments = false);

  // ---- the current token ----
  ETokens tokenKind() const { return tokenKind_; }
  // Kinds without a value leave that of an earlier token.
  int tokenValue() const { return tokenValue_; }
  SRef tokenText() const { return text_.substr(tokenStart_, cursor_ - tokenStart_); }
  // Line and column from 0, the column in bytes.
  SrcLoc tokenLoc() const { return locationOf(tokenStart_); }

  // ---- moving on ----
  ETokens scan();
  // The suffix that begins right after the current token ("_f32"), or EModNone.
  ETokens scanModifier();
  // Where a word of a list is expected after ':' or '='.
  ETokens scanTargetOption();
  BrigImageOrder scanImageOrder();
  BrigImageFormat scanImageFormat();

  // Steps over the current token when it is of this kind.
  bool accept(ETokens kind) {
    if (tokenKind_ != kind) return false;
    scan();
    return true;
  }
  // Throws unless the current token is of this kind. `what` words the message where the kind is too vague.
  void require(ETokens kind, const char* what = nullptr) const {
    if (tokenKind_ != kind) throwTokenExpected(kind, what);
  }
  // Requires a token and steps over it.
  void expect(ETokens kind, const char* what = nullptr) {
    require(kind, what);
    scan();
  }

  // Appends the characters of the literal whose opening quote is current. The cursor is then past its closing
  // quote; the next scan goes on from there.
  void readSingleStringLiteral(std::string& out);
  // One or more literals in a row as one string; steps over them.
  std::string readString();

  // ---- errors: at the current token unless a place is given ----
  [[noreturn]] void syntaxError(const std::string& message) const;
  [[noreturn]] void syntaxError(const std::string& message, const SrcLoc& where) const;
  // "<what or the kind's description> expected"
  [[noreturn]] void throwTokenExpected(ETokens kind, const char* what = nullptr) const;

  // Comments skipped and not yet taken, oldest first; one entry for each line of a block comment.
  std::vector<std::string>& comments() { return comments_; }

 private:
  // Bytes past the end read as NUL, which no token contains.
  char at(size_t offset) const { return offset < text_.size() ? text_[offset] : '\0'; }
  SrcLoc locationOf(size_t offset) const {
    return {static_cast<int>(lineNumber_), static_cast<int>(offset - lineStart_)};
  }
  // Ends the current token, which is `length` bytes long.
  ETokens finish(ETokens kind, size_t length) {
    cursor_ = tokenStart_ + length;
    return tokenKind_ = kind;
  }
  ETokens finish(const WordMatch& word) {
    if (word.value != WordMatch::kNoValue) tokenValue_ = word.value;
    return finish(static_cast<ETokens>(word.kind), word.length);
  }

  void skipWhitespaces();
  void skipOneLinearComment();
  void skipMultilineComment();
  size_t lineBreakAt(size_t offset) const;
  void nextLine();
  void keepComment(const char* opening, size_t from, size_t to);

  ETokens scanName(ETokens kind);
  ETokens scanPackedPrefix();
  [[noreturn]] ETokens badToken() const { syntaxError("Syntax error"); }
  WordMatch scanListedWord(WordMatch (*match)(std::string_view), const char* complaint);
  char readEscape();
  unsigned readEscapeDigits(unsigned base, size_t most);

  std::string_view text_;
  size_t tokenStart_ = 0;
  size_t cursor_ = 0;
  size_t lineStart_ = 0;
  size_t lineNumber_ = 0;
  ETokens tokenKind_ = EInputEnd;
  int tokenValue_ = 0;
  bool dropComments_;
  std::vector<std::string> comments_;
};

// The part of a source line that a report shows, and the index in it under which the caret goes.
struct ContextLine {
  std::string text;
  int caret;
};
ContextLine getContextString(std::string_view source, const SrcLoc& where);

// Shows the line of `source` with a caret under the place, then "input(line,column): message".
void printError(std::ostream& out, std::string_view source, const SrcLoc& where, std::string_view message);

}  // namespace HSAIL_ASM
