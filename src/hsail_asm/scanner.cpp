/*
 * Turns HSAIL text into tokens and reports errors in it. Scanner holds a cursor and the start of
 * the current token: scan skips blanks and comments, looks at the next byte, and hands the rest of
 * the text to a word table, a name loop, a number ruler or the punctuation list, then finish
 * records the kind and moves the cursor. Suffixes, listed words and string contents depend on what
 * came before, so the caller must ask for them at the right moment instead of calling scan. Errors
 * leave as a SyntaxError with a zero-based place, from which printError builds a report with a
 * caret.
 */
#include "hsail_asm/scanner.h"

#include <algorithm>
#include <cstring>
#include <ostream>

namespace HSAIL_ASM {
namespace {

// No <cctype>: its answers follow the host's locale.
constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool isOctalDigit(char c) { return c >= '0' && c <= '7'; }
constexpr bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool isHexDigit(char c) { return isDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }
constexpr bool isNameStart(char c) { return isLetter(c) || c == '_'; }
constexpr bool isNamePart(char c) { return isNameStart(c) || isDigit(c); }
constexpr bool isSign(char c) { return c == '+' || c == '-'; }
constexpr char toLower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }
// Has a meaning for hex digits alone, so test with isHexDigit first. '7' gives 7; 'C' folds to 'c'
// and gives 2 + 10 = 12.
constexpr unsigned digitValue(char c) {
  return static_cast<unsigned>(isDigit(c) ? c - '0' : toLower(c) - 'a' + 10);
}

// ---- numbers ----

// Measures a number at the start of a text: each step moves on over what it is named for, or stays.
class NumberRuler {
 public:
  explicit NumberRuler(std::string_view text) : text_(text) {}

  size_t length() const { return at_; }
  // Past the end this gives NUL, which none of the tests used here accept. That is what keeps at_
  // from passing the end without a bounds check in each step.
  char next(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }

  bool step(bool matches) {
    at_ += matches;
    return matches;
  }
  bool sign() { return step(isSign(next())); }
  bool letter(char lower) { return step(toLower(next()) == lower); }
  bool prefix(char lower) {
    const bool matches = next() == '0' && toLower(next(1)) == lower;
    if (matches) at_ += 2;
    return matches;
  }
  // Returns how many digits it passed, so 0 serves as false to callers that need at least one.
  size_t digits(bool (*isOne)(char), size_t most = SIZE_MAX) {
    const size_t from = at_;
    while (at_ - from < most && isOne(next())) ++at_;
    return at_ - from;
  }
  // A letter, a sign if there is one, and decimal digits; all of it or nothing.
  bool exponent(char lower) {
    // Remembered so that a letter without digits can be given back: in "1.5e+" the number ends
    // after "1.5" and the 'e' starts the next token.
    const size_t from = at_;
    if (letter(lower)) {
      sign();
      if (digits(isDigit)) return true;
    }
    at_ = from;
    return false;
  }

 private:
  std::string_view text_;
  size_t at_ = 0;
};

struct Number {
  ETokens kind = EInputEnd;
  size_t length = 0;  // 0: not such a number
};

// A float without a suffix is a double; the explicit double suffix is merely stepped over when
// present. The letter differs between notations, so the caller passes it. Suffixes match in either
// case: "1.0F" is a single of length 4.
Number withSuffix(NumberRuler number, ETokens half, ETokens single, ETokens dbl, char doubleSuffix) {
  if (number.letter('h')) return {half, number.length()};
  if (number.letter('f')) return {single, number.length()};
  number.letter(doubleSuffix);
  return {dbl, number.length()};
}

Number measureHexFloat(std::string_view text) {
  NumberRuler number(text);
  number.sign();
  // At least one digit must come before the point, so "0x.8p1" is not a hex float.
  if (!number.prefix('x') || !number.digits(isHexDigit)) return {};
  if (number.step(number.next() == '.')) number.digits(isHexDigit);
  // The exponent is what makes it a float. "0x1.8p3" is one token of 7 bytes, while "0x1.8" is
  // refused here and later splits into the integer "0x1" and the float ".8".
  if (!number.exponent('p')) return {};
  return withSuffix(number, EHalfHexFloat, ESingleHexFloat, EDoubleHexFloat, 'l');
}

Number measureDecimalFloat(std::string_view text) {
  NumberRuler number(text);
  number.sign();
  const size_t whole = number.digits(isDigit);
  // A point counts after a whole part ("1.") or before a digit (".5"). A lone point is refused,
  // which leaves it to become EPeriod in scan.
  const bool hasPoint = number.step(number.next() == '.' && (whole || isDigit(number.next(1))));
  if (hasPoint) number.digits(isDigit);
  const bool hasExponent = (whole || hasPoint) && number.exponent('e');
  // Plain digits such as "12" are left to measureInteger.
  if (!hasPoint && !hasExponent) return {};
  return withSuffix(number, EHalfDecimalFloat, ESingleDecimalFloat, EDoubleDecimalFloat, 'd');
}

// The bits of a float: all their digits or nothing.
Number measureBits(std::string_view text, char prefix, size_t digits, ETokens kind) {
  NumberRuler number(text);
  // The digit count is capped as well as required: "0h3C00" is 6 bytes long and a further hex
  // digit would begin the next token. With too few digits nothing matches, and "0h3C0" falls back
  // to the integer "0".
  if (!number.prefix(prefix) || number.digits(isHexDigit, digits) != digits) return {};
  return {kind, number.length()};
}

Number measureInteger(std::string_view text) {
  NumberRuler number(text);
  if (number.prefix('x') && number.digits(isHexDigit)) return {EHexInteger, number.length()};
  // Starts over, because prefix may have moved past an "0x" that no digit follows. In that case
  // only the "0" is the number.
  number = NumberRuler(text);
  if (!number.step(number.next() == '0')) return {EDecimalInteger, number.digits(isDigit)};
  // An octal number ends at the first digit above 7: "0178" gives "017" and leaves "8". A zero
  // with no octal digit after it stands alone as a decimal, so "089" gives "0" and leaves "89".
  return number.digits(isOctalDigit) ? Number{EOctalInteger, number.length()} : Number{EDecimalInteger, 1};
}

// The longest number at the start of a text that begins with a digit, a point or a sign.
Number measureNumber(std::string_view text) {
  // Floats are tried before integers, since an integer would also match their beginning: "1.5"
  // would end after "1".
  if (const Number number = measureHexFloat(text); number.length) return number;
  if (const Number number = measureDecimalFloat(text); number.length) return number;
  // A sign belongs to floats only. "+1.5" is one token, but for "+1" this returns no number, and
  // scan makes EPlusSign of the sign and reads "1" next.
  if (!isDigit(text[0])) return {};
  if (const Number number = measureBits(text, 'h', 4, EHalfBits); number.length) return number;
  if (const Number number = measureBits(text, 'f', 8, ESingleBits); number.length) return number;
  if (const Number number = measureBits(text, 'd', 16, EDoubleBits); number.length) return number;
  return measureInteger(text);
}

// ---- messages ----

// Kinds that are not here show their number.
constexpr struct {
  ETokens kind;
  const char* text;
} kDescriptions[] = {
    {EDoubleQuote, "\""},
    {EOpenBrace, "'{'"},
    {ECloseBrace, "'}'"},
    {EOpenParen, "'('"},
    {ECloseParen, "')'"},
    {EOpenBracket, "'['"},
    {ECloseBracket, "']'"},
    {EGreaterThan, ">"},
    {EComma, "','"},
    {ESemicolon, "';'"},
    {EColon, "':'"},
    {EEqualsSign, "'='"},
    {EWordVersion, "'version'"},
    {EBoundaryModeWord, "sampler boundary mode value"},
    {ECoordModeWord, "sampler coord value"},
    {EFilterModeWord, "sampler filter"},
    {ELabelName, "label"},
    {EGlobalName, "global identifier"},
    {ELocalName, "local identifier"},
    {ESegmentWord, "memory segment"},
    {EModDataType, "data type"},
    {EModPacking, "packing control"},
    {EModAtomicOp, "atomic operation"},
    {EModSegment, "memory segment"},
    {EModVectorSize, "vector size specifier"},
    {EModCompare, "compare modifier"},
    {EModGeometry, "geometry modifier"},
    {EModImage, "image modifier"},
    {EModNone, "no more modifiers"},
};

// Returns null for a kind without a description; throwTokenExpected then shows the number.
const char* describe(ETokens kind) {
  for (const auto& description : kDescriptions) {
    if (description.kind == kind) return description.text;
  }
  return nullptr;
}

// Characters that are a token or begin a name, in the order of their kinds.
constexpr std::string_view kPunctuation = "\"{}()[]<>.,;:+-=";
// scan computes a kind as EDoubleQuote plus the index in this string, so '+' at index 13 is 2 + 13
// = EPlusSign. The assertion checks the count alone; the order must be kept by hand.
static_assert(EDoubleQuote + kPunctuation.size() - 1 == EEqualsSign);
constexpr std::string_view kSigils = "@&%$";
// Same arithmetic for names: '&' at index 1 gives 64 + 1 = EGlobalName.
static_assert(ELabelName + kSigils.size() - 1 == ERegisterName);

}  // namespace

// NULs may end the text, as they do where it comes with its terminator. Any other is a character like the
// rest, or what follows it would be dropped without a word.
Scanner::Scanner(std::string_view text, bool dropComments)
    : text_(text.substr(0, text.find_last_not_of('\0') + 1)), dropComments_(dropComments) {
  // The constructor can therefore throw a SyntaxError. For a text of nothing but NULs,
  // find_last_not_of gives npos, npos + 1 wraps to 0, and the first token is EInputEnd.
  scan();
}

// ---- between tokens ----

// The length of the line break at an offset, 0 when none is there.
size_t Scanner::lineBreakAt(size_t offset) const {
  if (at(offset) == '\n') return 1;
  // A '\r' without '\n' is no line break, so each break ends in '\n'. getContextString relies on
  // this when it counts lines by '\n' alone.
  return at(offset) == '\r' && at(offset + 1) == '\n' ? 2 : 0;
}

// Call it after the cursor has moved past the break, because the cursor becomes the start of the
// new line, from which columns are counted.
void Scanner::nextLine() {
  ++lineNumber_;
  lineStart_ = cursor_;
}

void Scanner::skipWhitespaces() {
  for (;;) {
    const char c = at(cursor_);
    if (c == ' ' || c == '\t') {
      ++cursor_;
    } else if (const size_t length = lineBreakAt(cursor_)) {
      cursor_ += length;
      nextLine();
    } else if (c == '/' && at(cursor_ + 1) == '/') {
      // The comment stops before its line break, which the next turn of the loop then counts.
      skipOneLinearComment();
    } else if (c == '/' && at(cursor_ + 1) == '*') {
      skipMultilineComment();
    } else {
      return;
    }
  }
}

void Scanner::keepComment(const char* opening, size_t from, size_t to) {
  if (dropComments_) return;
  comments_.emplace_back(opening).append(text_.substr(from, to - from));
}

void Scanner::skipOneLinearComment() {
  // Starts at the slashes, so the kept text has its own "//" and needs no opening. The loop below
  // also stops at a NUL inside the text, which scan then refuses.
  const size_t start = cursor_;
  while (cursor_ < text_.size() && text_[cursor_] != '\0' && !lineBreakAt(cursor_)) ++cursor_;
  keepComment("", start, cursor_);
}

void Scanner::skipMultilineComment() {
  cursor_ += 2;
  size_t start = cursor_;
  for (;;) {
    const char c = at(cursor_);
    if (c == '*' && at(cursor_ + 1) == '/') break;
    // Covers the end of the text and a NUL within it. The place is given because tokenStart_ still
    // belongs to the previous token.
    if (c == '\0') syntaxError("Premature end of comment", locationOf(cursor_));
    if (const size_t length = lineBreakAt(cursor_)) {
      // Each line becomes a line comment of its own: a block holding " a", a break and " b " is
      // kept as "//  a" and "//  b ".
      keepComment("// ", start, cursor_);
      cursor_ += length;
      nextLine();
      start = cursor_;
    } else {
      ++cursor_;
    }
  }
  keepComment("// ", start, cursor_);
  cursor_ += 2;
}

// ---- tokens ----

ETokens Scanner::scan() {
  skipWhitespaces();
  tokenStart_ = cursor_;
  // The cursor stays at the end, so further calls give EInputEnd again.
  if (cursor_ == text_.size()) return finish(EInputEnd, 0);
  const std::string_view rest = text_.substr(cursor_);
  const char c = rest[0];
  if (isLetter(c)) {
    const WordMatch word = matchWord(rest);
    return word.length ? finish(word) : badToken();
  }
  if (const size_t sigil = kSigils.find(c); sigil != kSigils.npos)
    return scanName(ETokens(ELabelName + sigil));
  // A sign or point that begins no number falls through to the punctuation below.
  if (isDigit(c) || isSign(c) || c == '.') {
    if (const Number number = measureNumber(rest); number.length) return finish(number.kind, number.length);
  }
  if (c == '_') return scanPackedPrefix();
  const size_t mark = kPunctuation.find(c);
  return mark != kPunctuation.npos ? finish(ETokens(EDoubleQuote + mark), 1) : badToken();
}

// The kind comes from the sigil, which stays part of the token's text. A name needs a letter or
// underscore right after it, so "%1" is an error.
ETokens Scanner::scanName(ETokens kind) {
  size_t end = tokenStart_ + 1;
  if (!isNameStart(at(end))) return badToken();
  while (isNamePart(at(end))) ++end;
  return finish(kind, end - tokenStart_);
}

ETokens Scanner::scanPackedPrefix() {
  WordMatch type = matchSuffix(text_.substr(tokenStart_ + 1));
  // Relies on the numeric order of the type values: those below BRIG_TYPE_PACK_32 are refused as
  // prefixes.
  if (type.kind != EModDataType || type.value < BRIG_TYPE_PACK_32) return badToken();
  type.kind = EPackedPrefix;
  // matchSuffix saw the text after the underscore, so its length lacks that one byte.
  ++type.length;
  return finish(type);
}

ETokens Scanner::scanModifier() {
  // Blanks are not skipped: a suffix must touch the token before it. Call this before scan, which
  // would move the cursor on.
  tokenStart_ = cursor_;
  if (at(cursor_) != '_') return finish(EModNone, 0);
  WordMatch word = matchSuffix(text_.substr(cursor_ + 1));
  size_t run = 0;  // of letters and digits; a word that ends within them is another, unknown one
  if (isLetter(at(cursor_ + 1))) {
    while (isLetter(at(cursor_ + 1 + run)) || isDigit(at(cursor_ + 1 + run))) ++run;
  }
  // If matchSuffix knew only the first 3 bytes of "f32x", the run of 4 would turn the whole word
  // into EModUnknown instead of leaving an "x" behind. An underscore ends the run, so chained
  // suffixes come one per call.
  if (word.length < run) word = {run, EModUnknown, 0};
  // Nothing is consumed here, not even the underscore, which the next scan will meet.
  if (!word.length) return finish(EModNone, 0);
  ++word.length;
  return finish(word);
}

WordMatch Scanner::scanListedWord(WordMatch (*match)(std::string_view), const char* complaint) {
  skipWhitespaces();
  // Set before the match, so that a complaint points at the word and not at the ':' or '=' before
  // it.
  tokenStart_ = cursor_;
  const WordMatch word = match(text_.substr(cursor_));
  if (!word.length) syntaxError(complaint);
  cursor_ += word.length;
  return word;
}

ETokens Scanner::scanTargetOption() {
  return finish(scanListedWord(matchTargetOption, "Invalid target info"));
}

// The word is passed over but the token kind and value stay as they were, so the caller must scan
// before it tests the next token. The same holds for scanImageFormat.
BrigImageOrder Scanner::scanImageOrder() {
  return static_cast<BrigImageOrder>(scanListedWord(matchImageOrder, "unknown image order").value);
}

BrigImageFormat Scanner::scanImageFormat() {
  return static_cast<BrigImageFormat>(scanListedWord(matchImageFormat, "unknown image format").value);
}

// ---- strings ----

void Scanner::readSingleStringLiteral(std::string& out) {
  // Line breaks end a run so that an unclosed literal is reported on its own line. A NUL inside
  // the text does not, and is copied like other characters.
  const auto endsRun = [](char c) { return c == '"' || c == '\\' || c == '\n' || c == '\r'; };
  for (;;) {
    tokenStart_ = cursor_;
    while (cursor_ < text_.size() && !endsRun(text_[cursor_])) ++cursor_;
    out.append(text_, tokenStart_, cursor_ - tokenStart_);
    // Moves the token start to the byte that ended the run, so that errors here and in readEscape
    // point at it and not at the opening quote.
    tokenStart_ = cursor_;
    const char c = at(cursor_);
    if (c != '"' && c != '\\') syntaxError("Runaway string literal");
    ++cursor_;
    if (c == '"') return;
    out += readEscape();
  }
}

// The byte that an escape stands for; the cursor is past the backslash.
char Scanner::readEscape() {
  // The two strings run in step: the letter at an index in the first stands for the byte at that
  // index in the second.
  constexpr std::string_view kLetters = "\"'?\\abfnrtv", kBytes = "\"'?\\\a\b\f\n\r\t\v";
  const char c = at(cursor_);
  if (isOctalDigit(c)) {
    const unsigned code = readEscapeDigits(8, 3);
    // Three octal digits can exceed a byte: "\377" is 255 and passes, "\400" is 256 and does not.
    // Two hex digits reach at most 255 and need no check.
    if (code > 255) syntaxError("Invalid character code");
    return static_cast<char>(code);
  }
  ++cursor_;
  // An 'x' without a hex digit after it goes on to the search below, which does not find it and
  // reports an invalid escape.
  if (toLower(c) == 'x' && isHexDigit(at(cursor_))) return static_cast<char>(readEscapeDigits(16, 2));
  const size_t letter = kLetters.find(c);
  if (letter == kLetters.npos) syntaxError("Invalid escape sequence");
  return kBytes[letter];
}

unsigned Scanner::readEscapeDigits(unsigned base, size_t most) {
  unsigned code = 0;
  // Stops after `most` digits or at the first that does not fit the base. "1234" in base 8 with
  // three digits gives 83 and leaves the '4' as ordinary text.
  for (; most && isHexDigit(at(cursor_)) && digitValue(at(cursor_)) < base; --most) {
    code = code * base + digitValue(at(cursor_++));
  }
  return code;
}

std::string Scanner::readString() {
  std::string text;
  require(EDoubleQuote);
  while (tokenKind_ == EDoubleQuote) {
    readSingleStringLiteral(text);
    // The cursor is just past the closing quote, so this finds what follows the literal. Another
    // quote, even after blanks, comments or line breaks, continues the string: "ab" "c" gives abc.
    scan();
  }
  return text;
}

// ---- errors ----

void Scanner::syntaxError(const std::string& message) const { syntaxError(message, tokenLoc()); }

void Scanner::syntaxError(const std::string& message, const SrcLoc& where) const {
  throw SyntaxError(message, where);
}

void Scanner::throwTokenExpected(ETokens kind, const char* what) const {
  // The caller's wording wins over the table. With neither, EWordKernel reads "ETokens(19)
  // expected".
  if (!what) what = describe(kind);
  const std::string noun = what ? what : "ETokens(" + std::to_string(kind) + ")";
  syntaxError(noun + " expected");
}

static void chop(std::string_view& line) {
  if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
}

ContextLine getContextString(std::string_view source, const SrcLoc& where) {
  constexpr int kShown = 80;
  for (int line = 0; line < where.line && !source.empty(); ++line) {
    // On a last line without '\n', find gives npos, min picks size - 1, and the whole rest is
    // removed. The loop condition keeps size - 1 from wrapping on an empty source.
    source.remove_prefix(std::min(source.find('\n'), source.size() - 1) + 1);
  }
  source = source.substr(0, source.find('\n'));
  // A column under 80 shows the line from its start. Beyond that a window is cut with the caret in
  // its middle: column 100 shows bytes 60 to 139 with the caret at 40.
  const int caret = where.column < kShown ? where.column : kShown / 2;
  // The start is held within the line, since substr throws when it lies past the end.
  source = source.substr(std::min<size_t>(source.size(), where.column - caret), kShown);
  source = source.substr(0, source.find('\0'));
  chop(source);
  return {std::string(source), caret};
}

void printError(std::ostream& out, std::string_view source, const SrcLoc& where, std::string_view message) {
  const ContextLine line = getContextString(source, where);
  std::string blanks;
  for (int i = 0; i < line.caret; ++i) {
    // Tabs are repeated so that the caret lines up at whatever width the terminal gives them. The
    // caret may lie past the shown text, hence the size test.
    blanks += static_cast<size_t>(i) < line.text.size() && line.text[i] == '\t' ? '\t' : ' ';
  }
  // Numbers as text: a stream would write them in the manner of the host's locale.
  const auto number = [](int fromZero) { return std::to_string(static_cast<int64_t>(fromZero) + 1); };
  out << "\n> " << line.text << "\n> " << blanks << "^\ninput(" << number(where.line) << ","
      << number(where.column) << "): " << message << std::endl;
}

}  // namespace HSAIL_ASM
