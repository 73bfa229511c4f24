/*
 * Cuts the text into tokens with a stack of modes, the top one deciding how the next characters
 * are read. yylex() looks up the row of that mode in kRules, deals with line ends and blanks
 * itself, and leaves the rest to the row's scan method. These methods push and pop modes when they
 * meet words that open or close something, and line ends pop the modes that last for one line.
 * Tokens are views into the input, cut from the front of rest_, so nothing is copied.
 */
#include "finalizer/kivil_text/scanner.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "support/text.h"

namespace llvm {
inline namespace kivil {
namespace {

using kcl::startsWith;

// ---- characters ----

// The letters, the digits and some others.
class CharSet {
 public:
  // The cast keeps a character above 127 from becoming a negative index where char is signed.
  constexpr explicit CharSet(std::string_view others) : isIn_() {
    for (int c = '0'; c <= 'z'; ++c)
      isIn_[c] = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    for (const char c : others) isIn_[static_cast<uint8_t>(c)] = true;
  }
  constexpr bool holds(char c) const { return isIn_[static_cast<uint8_t>(c)]; }

 private:
  std::array<bool, 256> isIn_;
};
// Has no semicolon, so that a comment behind an instruction becomes a token of its own.
constexpr CharSet kLineCharacters(" \t\"#()+,-./:@[\\]_`~");
// Has neither colon nor semicolon nor blank, since these separate fields and words.
constexpr CharSet kWordCharacters("!\"#&()*,-./@[\\]_`");
constexpr CharSet kDataCharacters("");

bool isBlank(char c) { return c == ' ' || c == '\t'; }
bool isLineEnd(char c) { return c == '\n' || c == '\r'; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isDebugCharacter(char c) { return c == '\t' || c == '\f' || (c >= ' ' && c <= '~'); }

// How many characters at the start of the text are of a kind.
template <class IsOfKind>
size_t span(std::string_view text, IsOfKind isOfKind) {
  return static_cast<size_t>(std::find_if_not(text.begin(), text.end(), isOfKind) - text.begin());
}
size_t span(std::string_view text, const CharSet& set) {
  return span(text, [&set](char c) { return set.holds(c); });
}

// Its kind is none of the enum's. yylex() keeps such tokens to itself and scans on, so a method
// that gives one must have taken at least one character, or the loop wouldn't end.
constexpr KIVILToken kSkipped{-2, {}};
constexpr KIVILToken kJammed{KIVILToken::INVALID, {}};

}  // namespace

// ---- tables ----

struct KIVILMDScanner::Rules {
  Mode mode;
  bool skipsBlanks;
  int popsAtLineEnd;  // so many modes end with the line
  KIVILToken (KIVILMDScanner::*scan)();
};
// The rows stand in the order of Mode, because yylex() uses the mode as the index. FUNC_HEAD
// doesn't end with its line, so the semicolon and the name may stand on the next one. FUNC_NAME
// ends itself and the FUNC_HEAD below it.
constexpr KIVILMDScanner::Rules KIVILMDScanner::kRules[] = {
    {INITIAL, true, 0, &KIVILMDScanner::scanTopLevel},
    {IL_BODY, false, 0, &KIVILMDScanner::scanFunctionLine},
    {FUNC_HEAD, true, 0, &KIVILMDScanner::scanFunctionHead},
    {FUNC_NAME, true, 2, &KIVILMDScanner::scanFunctionHead},
    {MACRO_BODY, false, 0, &KIVILMDScanner::scanMacroLine},
    {DEBUG_HEAD, false, 1, &KIVILMDScanner::scanDebugHead},
    {DEBUG_BODY, false, 0, &KIVILMDScanner::scanDebugLine},
    {ARG_ITEMS, true, 0, &KIVILMDScanner::scanItem},
    {ITEM_FIELDS, true, 1, &KIVILMDScanner::scanField},
    {BLOCK_HEAD, true, 1, &KIVILMDScanner::scanBlockName},
    {DATA_BODY, true, 0, &KIVILMDScanner::scanData},
    {DATA_TAIL, false, 1, &KIVILMDScanner::scanDataTail},
};

// What begins at the top level, and the modes that it enters. The last one is the first to end.
struct KIVILMDScanner::Start {
  std::string_view text;
  int kind;
  Mode modes[2];
};
// An entry matches as a prefix. Modes that aren't given are INITIAL, which scanTopLevel() doesn't
// push.
constexpr KIVILMDScanner::Start KIVILMDScanner::kStarts[] = {
    {"il_cs_2_0", KIVILToken::MAINSTART, {IL_BODY}},
    {"func", KIVILToken::FUNC, {IL_BODY, FUNC_HEAD}},
    {"end", kSkipped.kind, {}},
    {"mdef", KIVILToken::MDEF, {MACRO_BODY}},
    {";DEBUGSTART", KIVILToken::DEBUGSTART, {DEBUG_BODY, DEBUG_HEAD}},
    {";ARGSTART", KIVILToken::ARGSTART, {ARG_ITEMS, BLOCK_HEAD}},
    {";#DATASTART", KIVILToken::DATASTART, {DATA_BODY}},
};

struct KIVILMDScanner::Keyword {
  std::string_view text;
  int kind;
};
// The first entry that is a prefix of the line wins, so a keyword that begins with another one has
// to stand before it.
constexpr KIVILMDScanner::Keyword KIVILMDScanner::kItems[] = {
    {";version", KIVILToken::INTLIST_ITEM},  {";device", KIVILToken::STRING_ITEM},
    {";error", KIVILToken::MESSAGE_ITEM},    {";warning", KIVILToken::MESSAGE_ITEM},
    {";memory", KIVILToken::MEMORY},         {";uniqueid", KIVILToken::INT_ITEM},
    {";sampler", KIVILToken::SAMPLER},       {";image", KIVILToken::IMAGE},
    {";counter", KIVILToken::COUNTER},       {";sema", KIVILToken::SEMAPHORE},
    {";value", KIVILToken::VALUE},           {";pointer", KIVILToken::POINTER},
    {";uavid", KIVILToken::INT_ITEM},        {";printfid", KIVILToken::INT_ITEM},
    {";cbid", KIVILToken::INT_ITEM},         {";privateid", KIVILToken::INT_ITEM},
    {";printf", KIVILToken::PRINTF},  // behind the longer word
    {";function", KIVILToken::INTLIST_ITEM}, {";intrinsic", KIVILToken::INTLIST_ITEM},
    {";cws", KIVILToken::INTLIST_ITEM},      {";crs", KIVILToken::INTLIST_ITEM},
    {";lws", KIVILToken::INT_ITEM},          {";limitgroupsize", KIVILToken::FLAG_ITEM},
    {";reflection", KIVILToken::REFLECTION}, {";constarg", KIVILToken::CONSTARG},
};

// ---- scanning ----

KIVILToken KIVILMDScanner::yylex() {
  // Checks the last row, which is out of place as soon as a row is missing or added.
  static_assert(kRules[DATA_TAIL].mode == DATA_TAIL, "each mode has its row");
  while (!rest_.empty()) {
    const Rules& rules = kRules[modes_.back()];
    if (isLineEnd(rest_[0])) {
      take(1);
      // "\r\n" comes through here twice. The second time pops nothing, because the modes that come
      // to light when a line ends have 0 in their rows. INITIAL has 0 as well, so the stack
      // doesn't run empty.
      modes_.resize(modes_.size() - static_cast<size_t>(rules.popsAtLineEnd));
    } else if (rules.skipsBlanks && isBlank(rest_[0])) {
      take(1);
    } else {
      const KIVILToken token = (this->*rules.scan)();
      // With the rest dropped, the call after an INVALID token gives END_OF_INPUT.
      if (token.kind == kJammed.kind) rest_ = {};
      if (token.kind != kSkipped.kind) return token;
    }
  }
  return {};
}

std::string_view KIVILMDScanner::take(size_t length) {
  const std::string_view text = rest_.substr(0, length);
  // The length must not exceed what is left: substr() would cut it, but remove_prefix() doesn't
  // check.
  rest_.remove_prefix(length);
  return text;
}

KIVILToken KIVILMDScanner::scanTopLevel() {
  for (const Start& start : kStarts) {
    if (!startsWith(rest_, start.text)) continue;
    // Pushed in the order of the table: behind "func" comes FUNC_HEAD, and IL_BODY takes over when
    // the first line is done.
    for (const Mode mode : start.modes)
      if (mode != INITIAL) push(mode);
    return take(start.kind, start.text.size());
  }
  return kJammed;
}

// ---- functions and macros ----

KIVILToken KIVILMDScanner::scanFunctionLine() {
  const size_t blanks = span(rest_, isBlank);
  // A comment runs to the line feed, with the blanks before it and whatever characters it has.
  // "mov r1, r2 ; x" therefore gives two tokens, "mov r1, r2 " and "; x".
  if (startsWith(rest_.substr(blanks), ";")) {
    const size_t comment = std::min(rest_.find('\n'), rest_.size());
    return comment == 1 ? take(';', 1) : take(KIVILToken::TEXT, comment);
  }
  const size_t length = span(rest_, kLineCharacters);
  if (length == 0) return kJammed;
  const std::string_view line = take(length);
  if (line == "\t") return kSkipped;
  // Has to be the whole stretch, whereas "endfunc" just has to begin it, as the blank before its
  // semicolon belongs to the stretch.
  if (line == "endmain") {
    pop();
    return {KIVILToken::ENDMAIN, line};
  }
  if (startsWith(line, "endfunc")) {
    pop();
    // The closing line is read like the opening one. IL_BODY is gone by now, so its end leads back
    // to the top level.
    push(FUNC_HEAD);
    return {KIVILToken::ENDFUNC, line};
  }
  return {KIVILToken::TEXT, line};
}

KIVILToken KIVILMDScanner::scanFunctionHead() {
  if (rest_[0] != ';') return scanWord();
  // Pushed at the first semicolon only. A second one would otherwise leave a mode on the stack, as
  // the line end pops two.
  if (modes_.back() == FUNC_HEAD) push(FUNC_NAME);
  return take(';', 1);
}

KIVILToken KIVILMDScanner::scanMacroLine() {
  const size_t length = span(rest_, kLineCharacters);
  if (length == 0) return kJammed;
  const std::string_view line = take(length);
  if (line != "mend") return {KIVILToken::TEXT, line};
  pop();
  return {KIVILToken::MEND, line};
}

// ---- debug sections ----

KIVILToken KIVILMDScanner::scanDebugHead() {
  const size_t length = span(rest_, isDebugCharacter);
  return length == 0 ? kJammed : take(KIVILToken::TEXT, length);
}

KIVILToken KIVILMDScanner::scanDebugLine() {
  const KIVILToken line = scanDebugHead();
  // A jam has an empty text, passes both tests and is returned as it is.
  if (line.text.size() == 1 && isBlank(line.text[0])) return kSkipped;
  if (!startsWith(line.text, ";DEBUGEND")) return line;
  pop();
  return {KIVILToken::DEBUGEND, line.text};
}

// ---- metadata blocks ----

KIVILToken KIVILMDScanner::scanItem() {
  if (startsWith(rest_, ";ARGEND")) {
    pop();
    // Reads the colon and the name; the line end then leads back to the top level.
    push(BLOCK_HEAD);
    return take(KIVILToken::ARGEND, 7);
  }
  // Code generators write some lines with a semicolon of their own, so that these have two.
  if (startsWith(rest_, ";;")) return take(kSkipped.kind, 1);
  // Others of their lines say nothing that a runtime gets.
  if (startsWith(rest_, ";printf_fmt:") || startsWith(rest_, ";argmap:"))
    return take(kSkipped.kind, span(rest_, [](char c) { return c != '\n'; }));
  for (const Keyword& item : kItems) {
    if (!startsWith(rest_, item.text)) continue;
    push(ITEM_FIELDS);
    return take(item.kind, item.text.size());
  }
  return kJammed;
}

KIVILToken KIVILMDScanner::scanField() {
  const size_t digits = span(rest_, isDigit);
  // A number is a word of nothing but digits. "128" has 3 digits in 3 characters and is one;
  // "64bitABI" has 2 in 8 and is text.
  if (digits > 0 && digits == span(rest_, kWordCharacters)) return take(KIVILToken::NUMBER, digits);
  return scanBlockName();
}

KIVILToken KIVILMDScanner::scanBlockName() { return rest_[0] == ':' ? take(':', 1) : scanWord(); }

KIVILToken KIVILMDScanner::scanWord() {
  const size_t length = span(rest_, kWordCharacters);
  return length == 0 ? kJammed : take(KIVILToken::TEXT, length);
}

// ---- data sections ----

KIVILToken KIVILMDScanner::scanData() {
  if (rest_[0] == ';' || rest_[0] == ':' || rest_[0] == '#') return take(rest_[0], 1);
  const size_t length = span(rest_, kDataCharacters);
  if (length == 0) return kJammed;
  const std::string_view word = take(length);
  // Numbers are text here, too. A word that begins with "DATAEND" closes the section wherever it
  // stands.
  if (!startsWith(word, "DATAEND")) return {KIVILToken::TEXT, word};
  pop();
  push(DATA_TAIL);
  return {KIVILToken::DATAEND, word};
}

KIVILToken KIVILMDScanner::scanDataTail() {
  if (rest_[0] == ':') return take(':', 1);
  const size_t digits = span(rest_, isDigit);
  return digits == 0 ? kJammed : take(KIVILToken::NUMBER, digits);
}

std::optional<uint32_t> getAsUnsignedInteger(std::string_view text) {
  uint32_t value = 0;
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, value);
  // Stricter than the parser's toNumber(): "12a" leaves characters over and "4294967296" is out of
  // range, so both give none.
  return error == std::errc() && stop == end ? std::optional(value) : std::nullopt;
}

}  // namespace kivil
}  // namespace llvm
