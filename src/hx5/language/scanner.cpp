// Tokens, and what identifiers mean.
#include "hx5/language/scanner.h"

#include <cerrno>
#include <cstdlib>
#include <fstream>

#include "hx5/isa.h"

namespace hx5 {
namespace {

// Turns source text into tokens, one at a time and on request. The texts form a stack: an include
// puts one on top, and when that is used up the one below goes on. next() skips blanks, picks a
// reader by the first character, and the readers move forward through take(). A word is tried as a
// register, then as a keyword, then as a name, whose kind depends on the chip and on what is
// declared at that moment, so the caller must not read ahead of a declaration.
constexpr struct {
  std::string_view text;
  int kind;
} keywords[] = {
    {"assigned", ASSIGNED}, {"bits", BITS},     {"else", ELSE},     {"elsif", ELSIF},   {"end", END},
    {"for", FOR},           {"if", IF},         {"in", IN},         {"label", LABEL},   {"print", PRINT},
    {"reg", REG},           {"repeat", REPEAT}, {"return", RETURN}, {"shader", SHADER}, {"temp", TEMP},
    {"function", FUNCTION}, {"until", UNTIL},   {"var", VAR},       {"while", WHILE},   {"param", PARAM},
};

// The longest first, of those that begin alike.
constexpr struct {
  std::string_view text;
  int kind;
} operators[] = {
    {">>>=", CSAR}, {">>>", SAR},  {">>=", CSHR}, {"<<=", CSHL}, {"&&=", CAND}, {"||=", COR},
    {"^^=", CXOR},  {"<:=", CMIN}, {">:=", CMAX}, {"&&", DAND},  {"||", DOR},   {"^^", DXOR},
    {"==", DEQ},    {"!=", NEQ},   {"<=", LEQ},   {">=", GEQ},   {"<:", MIN},   {">:", MAX},
    {"<<", SHL},    {">>", SHR},   {"+=", CADD},  {"-=", CSUB},  {"*=", CMUL},  {"/=", CDIV},
    {"&=", CBAND},  {"|=", CBOR},  {"^=", CBXOR}, {"++", INCR},  {"--", DECR},
};

// A numbered register needs digits or a bracket behind its letters, as in v5 or v[; the others
// match only as a whole word, so p0 is one of them although it ends in a digit.
constexpr struct {
  std::string_view text;
  uint32_t code;
  bool is_numbered;
} registers[] = {
    {"v", reg::vector, true},   {"s", reg::scalar, true},   {"mrt", reg::mrt, true},
    {"mrtz", reg::mrtz, false}, {"pos", reg::pos, true},    {"param", reg::param, true},
    {"attr", reg::attr, true},  {"null", reg::null, false}, {"off", reg::off, false},
    {"p10", reg::p10, false},   {"p20", reg::p20, false},   {"p0", reg::p0, false},
};

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_hex(char c) { return is_digit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }
bool is_name(char c) { return is_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; }

}  // namespace

std::string token_name(int kind) {
  // In the order of the token kinds from ASSIGNED up to UNDEFINED, since the kind gives the index;
  // a new kind needs its name at the same position.
  static constexpr const char* names[] = {
      "ASSIGNED", "DECR",     "END",    "ELSE",   "ELSIF",  "EOL",     "FUNCTION", "FOR",  "IDENT",
      "IF",       "IN",       "INCR",   "LABEL",  "OPCODE", "OPCODE0", "OPCODEC",  "NUM",  "PARAM",
      "PRINT",    "REG",      "REPEAT", "RETURN", "RSLICE", "SHADER",  "SWIZZLE",  "TEMP", "UNTIL",
      "VAR",      "VARIDENT", "WHILE",  "CMAX",   "CMIN",   "CXOR",    "COR",      "CAND", "CBXOR",
      "CBOR",     "CBAND",    "CSAR",   "CSHR",   "CSHL",   "CDIV",    "CMUL",     "CSUB", "CADD",
      "MAX",      "MIN",      "DXOR",   "DOR",    "DAND",   "NEQ",     "DEQ",      "GEQ",  "LEQ",
      "SAR",      "SHR",      "SHL",    "BITS"};
  if (kind == END_OF_INPUT) return "$end";
  if (kind >= ASSIGNED && kind < UNDEFINED) return names[kind - ASSIGNED];
  constexpr std::string_view characters = "=#?:|^&<>+-*/%!~([.),];";
  if (kind > 0 && kind < 128 && characters.find(static_cast<char>(kind)) != characters.npos)
    return std::string("'") + static_cast<char>(kind) + "'";
  return "$undefined";
}

scanner::scanner(program& p, std::string text, const std::string& file)
    : program_(p), asic_(p.context().asic) {
  memory_share memory(program_.memory());
  memory.take(text.size());
  sources_.push_back({std::move(text), std::move(memory), 0, std::make_shared<const std::string>(file), 0});
}

hx5_place scanner::place() const { return {sources_.back().file, sources_.back().line + 1}; }

uint32_t scanner::tree_place() {
  hx5_place here = place();
  if (at_line_end_) --here.line;
  return program_.keep_place(here);
}

char scanner::peek(size_t ahead) const {
  const source& s = sources_.back();
  return s.at + ahead < s.text.size() ? s.text[s.at + ahead] : '\0';
}

bool scanner::starts(std::string_view text) const {
  const source& s = sources_.back();
  return s.text.compare(s.at, text.size(), text) == 0;
}

// The token's text is a view into the source, not a copy, and isn't to be used once that source is
// popped.
token scanner::take(int kind, size_t length) {
  source& s = sources_.back();
  token result;
  result.kind = kind;
  result.text = std::string_view(s.text).substr(s.at, length);
  s.at += length;
  return result;
}

// Blanks, comments and line ends behind a backslash.
void scanner::skip_blanks() {
  source& s = sources_.back();
  for (;;) {
    if (peek() == ' ' || peek() == '\t') {
      ++s.at;
    } else if (peek() == '\\' && peek(1) == '\n') {
      s.at += 2;
      ++s.line;
    } else if (!skip_comment()) {
      return;
    }
  }
}

bool scanner::skip_comment() {
  source& s = sources_.back();
  if (starts("//")) {
    // Stops before the line end, which is still to become an EOL.
    s.at = std::min(s.text.find('\n', s.at), s.text.size());
    return true;
  }
  if (!s.closes_comments || !starts("/*")) return false;
  // Searched from behind the opening, whose star can't also close the comment. If there is no end,
  // closes_comments remembers it: later openings skip the search, and their slash and star come
  // out as operators.
  const size_t end = s.text.find("*/", s.at + 2);
  s.closes_comments = end != s.text.npos;
  if (!s.closes_comments) return false;
  for (; s.at < end + 2; ++s.at) s.line += s.text[s.at] == '\n';
  return true;
}

token scanner::next() {
  program_.spend();
  at_line_end_ = false;
  if (after_point_) {
    after_point_ = false;
    while (peek() == ' ' || peek() == '\t') ++sources_.back().at;
    // A component is tried only after a point, so x stays an ordinary name elsewhere. Kind 0 means
    // there was none, and the usual reading goes on.
    token t = component();
    if (t.kind) return t;
  }
  for (;;) {
    skip_blanks();
    source& s = sources_.back();
    if (s.at == s.text.size()) {
      // Only the outermost text ends the input. No EOL is added at the end of an included one.
      if (sources_.size() == 1) return {};
      sources_.pop_back();
    } else if (starts("#include")) {
      include();
    } else {
      break;
    }
  }

  const char c = peek();
  if (c == '\n') {
    token end = take(EOL, 1);
    ++sources_.back().line;
    at_line_end_ = true;
    return end;
  }
  if (c == '"') return string();
  if (is_digit(c)) return number();
  if (is_name(c)) return word();
  return operation();
}

// What may follow a point; nothing else is taken.
token scanner::component() {
  constexpr std::string_view all = "01WXYZ_wxyz", components = "xyzw";
  size_t length = 0;
  while (peek(length) && all.find(peek(length)) != all.npos) ++length;
  if (!length) return {};
  token t = take(SWIZZLE, length);
  if (length > 1) et_error("SWIZZL", "swizzle '" + std::string(t.text) + "' too long");
  const size_t i = components.find(t.text[0]);
  if (i == components.npos)
    et_error("SWIZZX", "swizzle '" + std::string(t.text) + "' has unknown components");
  t.number = static_cast<uint32_t>(i);
  return t;
}

token scanner::operation() {
  for (const auto& o : operators)
    if (starts(o.text)) return take(o.kind, o.text.size());
  token t = take(static_cast<unsigned char>(peek()), 1);
  // A zero byte in the text would otherwise look like the end of the input.
  if (t.kind >= 128 || t.kind == 0) t.kind = UNDEFINED;
  after_point_ = t.kind == '.';
  return t;
}

// Knows a backslash before another one and before n, r and t. Any other pair vanishes whole, as
// does a lone backslash at the end: a\qb becomes ab.
std::string scanner::unescape(std::string_view text) const {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\') {
      result += text[i];
      continue;
    }
    if (++i == text.size()) break;
    constexpr std::string_view escapes = "\\nrt", characters = "\\\n\r\t";
    if (const size_t e = escapes.find(text[i]); e != escapes.npos) result += characters[e];
  }
  return result;
}

token scanner::string() {
  const source& s = sources_.back();
  // A quote ends the string even behind a backslash. Without one on the line, the rest up to the
  // line end comes back as UNDEFINED, and the EOL still follows.
  const size_t end = s.text.find_first_of("\"\n", s.at + 1);
  if (end == s.text.npos || s.text[end] == '\n') return take(UNDEFINED, std::min(end, s.text.size()) - s.at);
  token t = take(NUM, end + 1 - s.at);
  t.type = static_cast<uint8_t>(value_kind::string);
  t.number = program_.keep_string(unescape(t.text.substr(1, t.text.size() - 2)));
  return t;
}

// Of 32 bits. A negative one may come with all the digits that 64 bits have.
static uint32_t whole_number(const std::string& text) {
  // The lowest negative number of 32 bits, written with 64: 0xFFFFFFFF80000000. From there up the
  // low half is kept, so 0xFFFFFFFFFFFFFFFF gives 0xFFFFFFFF, but 0x100000000 is refused.
  constexpr uint64_t negative = ~uint64_t{0x7FFFFFFF};
  char* end = nullptr;
  errno = 0;
  // Base 0 reads a leading 0 as octal: 010 is 8, while 08 stops at the 8 and is refused.
  const uint64_t number = std::strtoull(text.c_str(), &end, 0);
  if (errno == ERANGE || *end || (number > UINT32_MAX && number < negative))
    et_error("NUMBER", "'" + text + "' is no number of 32 bits");
  return static_cast<uint32_t>(number);
}

token scanner::number() {
  const bool is_hexadecimal = peek() == '0' && peek(1) == 'x' && is_hex(peek(2));
  auto digits = [&](size_t from) {
    while (is_hexadecimal ? is_hex(peek(from)) : is_digit(peek(from))) ++from;
    return from;
  };
  size_t length = digits(is_hexadecimal ? 2 : 0);
  const size_t fraction = digits(length + 1);
  // A point counts only with a digit behind it; otherwise 1. is the whole number 1 and a point
  // token. Without a fraction no exponent is taken either, so 1e5 is 1 and the name e5.
  const bool is_float = peek(length) == '.' && fraction > length + 1;
  if (is_float) {
    length = fraction;
    const char exponent = static_cast<char>(peek(length) | 0x20);
    if (exponent == (is_hexadecimal ? 'p' : 'e')) {
      size_t end = length + 1;
      if (peek(end) == '+' || peek(end) == '-') ++end;
      if (is_digit(peek(end))) {
        while (is_digit(peek(end))) ++end;
        // Moves on only if the exponent has digits. 0x1.8p1 is read to its end, length 7, and
        // gives 1.5 * 2 = 3.
        length = end;
      }
    }
  }
  token t = take(NUM, length);
  const std::string text(t.text);
  if (is_float) {
    t.type = static_cast<uint8_t>(value_kind::real);
    t.number = as_word(static_cast<float>(std::strtod(text.c_str(), nullptr)));
  } else {
    t.number = whole_number(text);
  }
  return t;
}

// Takes nothing and returns false if the word is no register, as with v1a, where a letter follows
// the digits. v12 becomes the code of v with the number 12.
bool scanner::register_name(std::string_view text, token& t) {
  const size_t letters = std::min(text.find_first_of("0123456789"), text.size());
  const std::string_view name = text.substr(0, letters), digits = text.substr(letters);
  for (const auto& r : registers) {
    if (r.is_numbered ? r.text != name : r.text != text) continue;
    if (r.is_numbered && digits.empty()) {
      // Letters alone are a register only with a bracket right behind, which the token includes;
      // otherwise v is free as a name.
      if (peek(text.size()) != '[') return false;
      t = take(RSLICE, text.size() + 1);
      t.number = r.code;
      return true;
    }
    if (digits.find_first_not_of("0123456789") != digits.npos) return false;
    unsigned long number = r.is_numbered ? std::strtoul(std::string(digits).c_str(), nullptr, 0) : 0;
    if (number > reg::last_of(r.code)) et_error("REGNUM", "there is no register " + std::string(text));
    t = take(NUM, text.size());
    t.type = static_cast<uint8_t>(value_kind::reg);
    t.number = r.code | reg::whole | static_cast<uint32_t>(number);
    return true;
  }
  return false;
}

token scanner::word() {
  size_t length = 0;
  while (is_name(peek(length))) ++length;
  const source& s = sources_.back();
  const std::string_view text = std::string_view(s.text).substr(s.at, length);
  token t;
  // Comes before the keywords, as param is in both tables: param0 and param[ are registers, param
  // alone is the keyword.
  if (register_name(text, t)) return t;
  for (const auto& k : keywords)
    if (k.text == text) return take(k.kind, length);
  return name(text);
}

// What the name is by itself: a constant of the chip, an opcode, or nothing.
static void classify(symbol& s, int asic) {
  const hx5_isa& isa = hx5_get_isa(asics[asic].backend);
  // Remembers the chip, so that the lookups run once for a name and again only if the chip
  // changes. The first table below that has the name wins.
  s.known_for = asic;
  s.is_deprecated = isa.lookup(hx5_nametree::deprecated, s.text).has_value();
  auto is = [&](int token, tree_kind tree, value_kind type, uint32_t number) {
    s.token = token;
    s.tree = tree;
    s.type = static_cast<uint8_t>(type);
    s.number = number;
  };
  if (auto format = isa.lookup(hx5_nametree::vtx_fmts, s.text))
    return is(NUM, tree_kind::literal, value_kind::constant, *format);
  for (size_t i = 0; i < asics.size(); ++i)
    if (s.text == asics[i].name)
      return is(NUM, tree_kind::literal, value_kind::asic, static_cast<uint32_t>(i));
  for (const asiccap_entry& cap : asiccaps)
    if (s.text == cap.name)
      return is(NUM, tree_kind::capability, value_kind::integer, static_cast<uint32_t>(cap.id));
  if (auto code = isa.lookup(hx5_nametree::spec_sels, s.text))
    return is(NUM, tree_kind::literal, value_kind::reg, reg::special | reg::whole | *code);
  if (auto code = isa.lookup(hx5_nametree::spec_vec_sels, s.text))
    return is(NUM, tree_kind::register_pair, value_kind::reg, reg::special | reg::whole | *code);
  if (auto code = isa.lookup(hx5_nametree::sgpr_name_sels, s.text))
    return is(NUM, tree_kind::literal, value_kind::reg, reg::system | reg::whole | *code);
  if (auto number = isa.lookup(hx5_nametree::consts, s.text))
    return is(NUM, tree_kind::literal, value_kind::integer, *number);
  // Asked first, so that an opcode in both lists counts as OPCODE0.
  if (isa.lookup(hx5_nametree::opcodes_0arg, s.text)) {
    s.token = OPCODE0;
  } else {
    s.token = isa.lookup(hx5_nametree::opcodes, s.text) ? OPCODE : IDENT;
  }
}

token scanner::name(std::string_view text) {
  symbol& s = program_.find_symbol(text);
  if (s.known_for != asic_) classify(s, asic_);
  token t = take(s.token, text.size());
  if (s.is_deprecated) {
    program_.context().place = place();
    et_warning(program_.context(), "DEPREC",
               "Symbolic name \"" + std::string(text) +
                   "\" is deprecated; refer to documentation for current names.");
  }
  t.name = &s;
  t.tree = s.tree;
  t.type = s.type;
  t.number = s.number;
  // Decided anew for each token, as declarations come and go. Only an IDENT changes, so a variable
  // can't take over the name of an opcode or a constant.
  if (t.kind == IDENT && (s.variable >= 0 || s.label >= 0)) t.kind = VARIDENT;
  return t;
}

void scanner::include() {
  constexpr size_t max_includes = 32, block = 65536;
  take(0, 8);
  source& s = sources_.back();
  while (peek() == ' ' || peek() == '\t') ++s.at;
  const size_t end = peek() == '"' ? s.text.find('"', s.at + 1) : s.text.npos;
  if (end == s.text.npos) et_error("NOINCL", "#include needs the name of a file in quotes");
  const std::string path = unescape(std::string_view(s.text).substr(s.at + 1, end - s.at - 1));
  s.at = end + 1;
  // The outermost text counts too, so 32 includes may nest and the next one fails, which also
  // stops a file that includes itself.
  if (sources_.size() > max_includes) et_error("NOINCL", "too many nested include files at '" + path + "'");

  std::ifstream in(path, std::ios::binary);
  std::string text;
  memory_share memory(program_.memory());
  while (in) {
    // Paid for before the text grows, so an endless file meets the memory limit. A file of 70000
    // bytes takes two blocks.
    memory.take(block);
    const size_t size = text.size();
    text.resize(size + block);
    in.read(text.data() + size, block);
    text.resize(size + in.gcount());
    program_.spend(in.gcount());
  }
  // A file that didn't open skips the loop and never reaches its end, which tells it apart from an
  // empty one.
  if (!in.eof()) et_error("NOINCL", "include file '" + path + "' not found");
  sources_.push_back({std::move(text), std::move(memory), 0, std::make_shared<const std::string>(path), 0});
}

}  // namespace hx5
