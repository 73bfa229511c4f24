/*
 * Feeds short texts to the scanner and compares what comes back: token kinds and texts, the
 * numbers behind words, suffixes, comments, joined strings, and the place and wording of
 * complaints. Small helpers turn a scan or a SyntaxError into a plain value that tables can hold.
 * A scanner stands on its first token as soon as it is constructed, so loops look at the current
 * token before they call scan(). The last tests check how printError shows a place in its source
 * line.
 */
#include "hsail_asm/scanner.h"

#include <gtest/gtest.h>

#include <locale>
#include <sstream>

#include "hsail_asm/names.h"

using namespace HSAIL_ASM;

namespace {

struct Token {
  ETokens kind;
  std::string text;
  bool operator==(const Token& other) const { return kind == other.kind && text == other.text; }
};
std::ostream& operator<<(std::ostream& out, const Token& token) { return out << token.kind << token.text; }

struct Suffix {
  ETokens kind;
  int value;
  bool operator==(const Suffix& other) const { return kind == other.kind && value == other.value; }
};
std::ostream& operator<<(std::ostream& out, const Suffix& suffix) {
  return out << suffix.kind << "=" << suffix.value;
}

// All tokens up to the end, or up to what is no token: that shows as EInputEnd with the text "!".
std::vector<Token> tokensOf(std::string_view text) {
  std::vector<Token> tokens;
  try {
    // Constructing the scanner already reads the first token and may throw, which is why the loop
    // sits inside the try. The vector is declared outside it, so tokens read before the error are
    // kept: "%a.b" gives "%a", "." and then the marker.
    for (Scanner scanner(text); scanner.tokenKind() != EInputEnd; scanner.scan())
      tokens.push_back({scanner.tokenKind(), std::string(scanner.tokenText())});
  } catch (const SyntaxError&) {
    tokens.push_back({EInputEnd, "!"});
  }
  return tokens;
}

std::string locate(const SyntaxError& error) {
  return std::to_string(error.where().line) + "," + std::to_string(error.where().column) + " " + error.what();
}

// Scans a whole text, its strings included, and gives "line,column message" of what is wrong with it.
std::string complaintOf(std::string_view text) {
  try {
    Scanner scanner(text);
    while (scanner.tokenKind() != EInputEnd) {
      if (scanner.tokenKind() == EDoubleQuote) {
        // The current token is only the opening quote, so scan() would go on into the string's
        // content. readString() consumes the whole literal and leaves the scanner on the token
        // after it; no further scan() is needed.
        scanner.readString();
      } else {
        scanner.scan();
      }
    }
  } catch (const SyntaxError& error) {
    return locate(error);
  }
  return "";
}

template <class Action>
std::string complaintAfter(std::string_view text, Action action) {
  // This stands outside the try: only what the action throws is turned into text, while an error
  // in the very first token escapes and fails the test.
  Scanner scanner(text);
  try {
    action(scanner);
  } catch (const SyntaxError& error) {
    return locate(error);
  }
  return "";
}

}  // namespace

// "0078" splits into octal "007" and decimal "8", yet "0078.5" is one float. A sign joins a float
// but not an integer, so "-1" is two tokens and "-1.0" is one. A word that breaks off falls back
// to a known beginning: "orde" gives "or", then the error.
TEST(Scanner, TakesTheLongestTokenAtEachPlace) {
  const struct {
    const char* text;
    std::vector<Token> tokens;
  } cases[] = {
      {" \t// nothing\n/* at all */", {}},
      {"{}()[]<>.,;:+-=\"",
       {{EOpenBrace, "{"},
        {ECloseBrace, "}"},
        {EOpenParen, "("},
        {ECloseParen, ")"},
        {EOpenBracket, "["},
        {ECloseBracket, "]"},
        {ELessThan, "<"},
        {EGreaterThan, ">"},
        {EPeriod, "."},
        {EComma, ","},
        {ESemicolon, ";"},
        {EColon, ":"},
        {EPlusSign, "+"},
        {EMinusSign, "-"},
        {EEqualsSign, "="},
        {EDoubleQuote, "\""}}},
      {"@a &_x9 %_ $s0",
       {{ELabelName, "@a"}, {EGlobalName, "&_x9"}, {ELocalName, "%_"}, {ERegisterName, "$s0"}}},
      {"%a.b", {{ELocalName, "%a"}, {EPeriod, "."}, {EInputEnd, "!"}}},

      {"0 08 0078 037",
       {{EDecimalInteger, "0"},
        {EDecimalInteger, "0"},
        {EDecimalInteger, "8"},
        {EOctalInteger, "007"},
        {EDecimalInteger, "8"},
        {EOctalInteger, "037"}}},
      {"0078.5 07e3 1. .5",
       {{EDoubleDecimalFloat, "0078.5"},
        {EDoubleDecimalFloat, "07e3"},
        {EDoubleDecimalFloat, "1."},
        {EDoubleDecimalFloat, ".5"}}},
      {"0x1.8 0x1.p2 0X1fP-3F 0x1p3d",
       {{EHexInteger, "0x1"},
        {EDoubleDecimalFloat, ".8"},
        {EDoubleHexFloat, "0x1.p2"},
        {ESingleHexFloat, "0X1fP-3F"},
        {EDoubleHexFloat, "0x1p3"},
        {EInputEnd, "!"}}},
      {"0h12345 0F3F800000 0d0123456789abcdef 0h123",
       {{EHalfBits, "0h1234"},
        {EDecimalInteger, "5"},
        {ESingleBits, "0F3F800000"},
        {EDoubleBits, "0d0123456789abcdef"},
        {EDecimalInteger, "0"},
        {EInputEnd, "!"}}},
      {"1.0f16 2.H 3e-1D 1e",
       {{ESingleDecimalFloat, "1.0f"},
        {EDecimalInteger, "16"},
        {EHalfDecimalFloat, "2.H"},
        {EDoubleDecimalFloat, "3e-1D"},
        {EDecimalInteger, "1"},
        {EInputEnd, "!"}}},
      {"1.5e+", {{EDoubleDecimalFloat, "1.5"}, {EInputEnd, "!"}}},
      {"-1 -1.0 -.5 +1e3 -0x1 -0x1p0 +0x1.8 +",
       {{EMinusSign, "-"},
        {EDecimalInteger, "1"},
        {EDoubleDecimalFloat, "-1.0"},
        {EDoubleDecimalFloat, "-.5"},
        {EDoubleDecimalFloat, "+1e3"},
        {EMinusSign, "-"},
        {EHexInteger, "0x1"},
        {EDoubleHexFloat, "-0x1p0"},
        {EPlusSign, "+"},
        {EHexInteger, "0x1"},
        {EDoubleDecimalFloat, ".8"},
        {EPlusSign, "+"}}},

      {"kernelversion block_",
       {{EWordKernel, "kernel"}, {EWordVersion, "version"}, {EWordBlock, "block"}, {EInputEnd, "!"}}},
      {"atomicimagen", {{EMnemonic, "atomicimage"}, {EInputEnd, "!"}}},
      {"fbarrier fbarr", {{EWordFbarrier, "fbarrier"}, {EWordFbar, "fbar"}, {EInputEnd, "!"}}},
      {"order orde", {{EWordOrder, "order"}, {EMnemonic, "or"}, {EInputEnd, "!"}}},
      {"static stati", {{ELinkageWord, "static"}, {EMnemonicVx, "st"}, {EInputEnd, "!"}}},
      {"maxflatgridsize maxc", {{EControlWord, "maxflatgridsize"}, {EMnemonic, "max"}, {EInputEnd, "!"}}},
      {"qrn_atomicNoRet qrn_ld qrn_l",
       {{EMnemonic, "qrn_atomicNoRet"}, {EMnemonicVx, "qrn_ld"}, {EInputEnd, "!"}}},
      {"requirenopartialworkgroups", {{EControlWord, "requirenopartialworkgroups"}}},
      {"_u8x16 _u8x4x", {{EPackedPrefix, "_u8x16"}, {EPackedPrefix, "_u8x4"}, {EInputEnd, "!"}}},
  };
  for (const auto& c : cases) EXPECT_EQ(tokensOf(c.text), c.tokens) << c.text;
}

TEST(Scanner, WordsCarryTheirNumbers) {
  const struct {
    const char* text;
    ETokens kind;
    int value;
  } cases[] = {
      {"undefined", EBoundaryModeWord, 0}, {"mirroronce", EBoundaryModeWord, 5},
      {"unnormalized", ECoordModeWord, 0}, {"normalized", ECoordModeWord, 1},
      {"linear", EFilterModeWord, 1},      {"extern", ELinkageWord, 2},
      {"flat", ESegmentWord, 1},           {"arg", ESegmentWord, 8},
      {"requireddim", EControlWord, 7},    {"_f16x2(", EPackedPrefix, 41},
      {"_f64x2", EPackedPrefix, 107},      {"expand_v2", EMnemonicVx, 42},
      {"stimage", EMnemonic, 79},          {"region", EInputEnd, 0},
  };
  for (const auto& c : cases) {
    // EInputEnd marks a word that is no token at the start of a text. "region" is known as a
    // suffix, as in "atomic_cas_region"; here the constructor throws, so this row has to go
    // through complaintOf().
    if (c.kind == EInputEnd) {
      EXPECT_EQ(complaintOf(c.text), "0,0 Syntax error") << c.text;
    } else {
      Scanner scanner(c.text);
      EXPECT_EQ(scanner.tokenKind(), c.kind) << c.text;
      EXPECT_EQ(scanner.tokenValue(), c.value) << c.text;
    }
  }
  int mnemonics = 0;
  // Tries every 16-bit number, since the opcodes are not contiguous. Each name must come back
  // whole and with its own opcode, so a shorter mnemonic that begins a longer one may not win.
  for (int opcode = 0; opcode <= 0xFFFF; ++opcode) {
    const char* name = opcode2str(opcode);
    if (!name) continue;
    Scanner scanner(name);
    EXPECT_TRUE(scanner.tokenKind() == EMnemonic || scanner.tokenKind() == EMnemonicVx) << name;
    EXPECT_EQ(scanner.tokenValue(), opcode) << name;
    EXPECT_EQ(scanner.tokenText(), name);
    ++mnemonics;
  }
  // Keeps the loop from passing without having tested anything, and has to be raised when a
  // mnemonic is added.
  EXPECT_EQ(mnemonics, 165);
}

// scanModifier() takes one suffix per call and gives EModNone, consuming nothing, when none
// follows. What a suffix means depends on the mnemonic: "_global" is a segment after "ld", while
// "_flat" after "add" is unknown. Unknown suffixes are consumed too, so "add_u32x_sat_U32_ftzz"
// gives four and leaves nothing.
TEST(Scanner, ReadsSuffixesRightAfterAWord) {
  const struct {
    const char* text;
    std::vector<Suffix> suffixes;
    const char* left;
  } cases[] = {
      {"cmp_sgtu_b1_f32 ", {{EModCompare, 27}, {EModDataType, 12}, {EModDataType, 10}}, " "},
      {"cvt_downi_sat_u8_f32", {{EModRounding, 12}, {EModDataType, 1}, {EModDataType, 10}}, ""},
      {"ld_v4_global_aligned_u32",
       {{EModVectorSize, 4}, {EModSegment, 2}, {EModAligned, 1}, {EModDataType, 3}},
       ""},
      {"atomic_cas_region_ar_cmp_b128",
       {{EModAtomicOp, 2}, {EModSegment, 9}, {EModMemoryOrder, 4}, {EModMemoryScope, 2}, {EModDataType, 17}},
       ""},
      {"barrier_fboth", {{EModFenceSegments, 3}}, ""},
      {"rdimage_1da_1dx", {{EModGeometry, 3}, {EModGeometry, 0}}, "x"},
      {"add_s_s_pp_satx", {{EModPacking, 5}, {EModPacking, 5}, {EModPacking, 7}}, "x"},
      {"add_pp_ _ftz", {{EModPacking, 1}}, "_ _ftz"},
      {"add_u32x_sat_U32_ftzz", {{EModUnknown, 0}, {EModUnknown, 0}, {EModUnknown, 0}, {EModUnknown, 0}}, ""},
      {"ld_width(1)", {{EModWidth, 73}}, "(1)"},  // no value of its own: the mnemonic's stays
      {"add_ftz", {{EModFtz, 3}}, ""},
      {"add_flat", {{EModUnknown, 0}}, ""},
      {"add_3", {}, "_3"},
      {"add__u32", {}, "__u32"},
      {"add _u32", {}, " _u32"},
  };
  for (const auto& c : cases) {
    Scanner scanner(c.text);
    std::vector<Suffix> suffixes;
    while (scanner.scanModifier() != EModNone)
      suffixes.push_back({scanner.tokenKind(), scanner.tokenValue()});
    EXPECT_EQ(suffixes, c.suffixes) << c.text;
    // The texts have a single line, so the column is also the index of the first unread character:
    // for "add_3" it is 3, which leaves "_3".
    EXPECT_EQ(c.text + scanner.tokenLoc().column, std::string(c.left));
  }
}

TEST(Scanner, TellsWhereATextIsWrong) {
  using namespace std::string_literals;
  // The inputs are std::string because some contain NULs, where a plain C string would end. "\r\n"
  // ends one line and a tab is one column, hence "1,7" for the first row. Escape errors point at
  // the backslash: "\400" is octal for 256, more than a byte holds.
  const std::pair<std::string, const char*> cases[] = {
      {"ret;\r\n\t ret; !", "1,7 Syntax error"},
      {"$1", "0,0 Syntax error"},
      {"add, kern", "0,5 Syntax error"},
      {"_s64x4", "0,0 Syntax error"},
      {"ret\r;", "0,3 Syntax error"},
      {"ret;\x80", "0,4 Syntax error"},
      {"ret / ret", "0,4 Syntax error"},
      {"ret; /* a\n b *", "1,4 Premature end of comment"},
      {"ret; /* a\n", "1,0 Premature end of comment"},
      {"pragma \"a\nb\"", "0,9 Runaway string literal"},
      {"pragma \"a", "0,9 Runaway string literal"},
      {"pragma \"a\\q\"", "0,9 Invalid escape sequence"},
      {"pragma \"a\\xg\"", "0,9 Invalid escape sequence"},
      {"pragma \"a\\", "0,9 Invalid escape sequence"},
      {"pragma \"ab\\400\"", "0,10 Invalid character code"},
      // NULs may only end a text; elsewhere they would hide what follows.
      {"ret;\0\0\0"s, ""},
      {"ret;\0ret;"s, "0,4 Syntax error"},
      {"// a\0\nret;"s, "0,4 Syntax error"},
      {"/* a\0*/ret;"s, "0,4 Premature end of comment"},
      {"\"a\0b\""s, ""},
  };
  for (const auto& [text, complaint] : cases) EXPECT_EQ(complaintOf(text), complaint) << text;
}

TEST(Scanner, WordsWhatItExpects) {
  // Without a description, expect() words the kind itself; a kind that has no wording shows as its
  // number, so those rows change when ETokens is renumbered. A description passed in replaces the
  // default.
  const struct {
    ETokens kind;
    const char* what;
    const char* complaint;
  } cases[] = {
      {ECloseParen, nullptr, "0,4 ')' expected"},
      {EDoubleQuote, nullptr, "0,4 \" expected"},
      {ELessThan, nullptr, "0,4 ETokens(9) expected"},
      {EModMemoryOrder, nullptr, "0,4 ETokens(97) expected"},
      {EModDataType, nullptr, "0,4 data type expected"},
      {EModDataType, "source type", "0,4 source type expected"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(
        complaintAfter("ret ;", [&](Scanner& scanner) { scanner.scan(), scanner.expect(c.kind, c.what); }),
        c.complaint);
  }
}

TEST(Scanner, ReadsTheWordsThatOnlySomePlacesKnow) {
  // The special methods read what follows the current token, so the scanner must stand on ":" or
  // "=" when they are called. Blanks and comments in between are skipped.
  Scanner scanner(": /* profile */ $full:$small;=rgbx,= sbgra,=rgbq");
  EXPECT_EQ(scanner.scanTargetOption(), EProfileOption);
  EXPECT_EQ(scanner.tokenValue(), BRIG_PROFILE_FULL);
  EXPECT_EQ(scanner.scan(), EColon);
  EXPECT_EQ(scanner.scanTargetOption(), EMachineModelOption);
  EXPECT_EQ(scanner.tokenValue(), BRIG_MACHINE_SMALL);
  for (BrigImageOrder order : {BRIG_ORDER_RGBX, BRIG_ORDER_SBGRA, BRIG_ORDER_RGB}) {
    scanner.scan();
    EXPECT_EQ(scanner.scan(), EEqualsSign);
    EXPECT_EQ(scanner.scanImageOrder(), order);
  }
  Scanner format("=unorm_short_101010");
  EXPECT_EQ(format.scanImageFormat(), BRIG_FORMAT_UNORM_SHORT_101010);
  EXPECT_EQ(format.scan(), EInputEnd);

  EXPECT_EQ(complaintAfter(": $fast", [](Scanner& s) { s.scanTargetOption(); }), "0,2 Invalid target info");
  EXPECT_EQ(complaintAfter("=s", [](Scanner& s) { s.scanImageOrder(); }), "0,1 unknown image order");
  EXPECT_EQ(complaintAfter("= unorm_int", [](Scanner& s) { s.scanImageFormat(); }),
            "0,2 unknown image format");
}

TEST(Scanner, KeepsCommentsLineByLine) {
  constexpr char kText[] = "// a \r\nret/**/; /* b\r\n c*\n*/ //";
  Scanner scanner(kText);
  while (scanner.tokenKind() != EInputEnd) scanner.scan();
  EXPECT_EQ(scanner.comments(), (std::vector<std::string>{"// a ", "// ", "//  b", "//  c*", "// ", "//"}));
  EXPECT_EQ(scanner.tokenLoc().line, 3);

  Scanner forgetful(kText, true);
  while (forgetful.tokenKind() != EInputEnd) forgetful.scan();
  EXPECT_TRUE(forgetful.comments().empty());
}

TEST(Scanner, JoinsStringsAndResolvesTheirEscapes) {
  // An octal escape takes at most three digits and a hex escape two: "\1234" is "S" (octal 123)
  // and "4", "\x4142" is "A" and "42". The comment and line break between the two literals do not
  // separate them.
  Scanner scanner("\"a\t\\101\\1234\\x4142\\XfF\" // go on\n \"\\\"\\'\\?\\\\\\a\\b\\f\\n\\r\\t\\v\\0\";");
  // The length 21 is given since the expected string ends in a NUL, which the constructor would
  // otherwise leave out.
  EXPECT_EQ(scanner.readString(), std::string("a\tAS4A42\xFF\"'?\\\a\b\f\n\r\t\v\0", 21));
  EXPECT_EQ(scanner.tokenKind(), ESemicolon);
}

// No result is compared: complaintOf() swallows only SyntaxError, so another exception or a crash
// is what fails here. Every byte of the text takes all 256 values in turn.
TEST(Scanner, SurvivesDamagedText) {
  const std::string text =
      "/*c*/kernel &k(){@l:ld_v2_u32 ($s1,$s2),[%a+0x1F];mov_f32 $s0,-1.5e+3f;//x\r\n"
      "pragma \"\\x41\\n\"; _u8x4(0h3C00,0x1.8p-2h,.5,017)};";
  for (size_t i = 0; i < text.size(); ++i) {
    for (int byte = 0; byte < 256; ++byte) {
      std::string damaged = text;
      damaged[i] = static_cast<char>(byte);
      complaintOf(damaged);
    }
    // A view into the full text, so the character after its end is not a NUL; the scanner has to
    // stop by length.
    complaintOf(std::string_view(text).substr(0, i));
  }
}

TEST(ErrorReport, ShowsThePlaceInItsLine) {
  std::string wide(150, '.');
  // Writes 100, 110 and so on at every tenth column, which makes the stretches of the line differ;
  // a window that starts at the wrong column cannot match by accident.
  for (size_t i = 0; i < wide.size(); i += 10) wide.replace(i, 3, std::to_string(100 + i));
  const struct {
    std::string source;
    // Counted from 0, while the report counts from 1, so INT32_MAX has to come out as 2147483648.
    // Long lines are cut to 80 columns around the place: for column 100 the cut starts at 60 and
    // the caret is indented by 40.
    SourceInfo where;
    std::string report;
  } cases[] = {
      {"ret", {0, 0}, "\n> ret\n> ^\ninput(1,1): no\n"},
      {"a\n\t\tret\r\nb", {1, 2}, "\n> \t\tret\n> \t\t^\ninput(2,3): no\n"},
      {wide, {0, 10}, "\n> " + wide.substr(0, 80) + "\n> " + std::string(10, ' ') + "^\ninput(1,11): no\n"},
      {wide,
       {0, 100},
       "\n> " + wide.substr(60, 80) + "\n> " + std::string(40, ' ') + "^\ninput(1,101): no\n"},
      {"ret", {0, 5}, "\n> ret\n>      ^\ninput(1,6): no\n"},
      {"short\nlines", {0, 200}, "\n> \n> " + std::string(40, ' ') + "^\ninput(1,201): no\n"},
      {"ret\n", {7, 1}, "\n> \n>  ^\ninput(8,2): no\n"},
      {"ret", {-5, -7}, "\n> ret\n> ^\ninput(-4,-6): no\n"},
      {"",
       {INT32_MAX, INT32_MAX},
       "\n> \n> " + std::string(40, ' ') + "^\ninput(2147483648,2147483648): no\n"},
  };
  for (const auto& c : cases) {
    std::ostringstream out;
    printError(out, c.source, c.where, "no");
    EXPECT_EQ(out.str(), c.report);
  }
}

TEST(ErrorReport, WritesNumbersAlikeInEveryLocale) {
  struct Grouped : std::numpunct<char> {
    // The character with value 3, not the digit: groups of three, which would turn 1234 into
    // "1,234".
    std::string do_grouping() const override { return "\3"; }
  };
  std::ostringstream out;
  // The locale takes ownership of the facet, so there is no delete.
  out.imbue(std::locale(out.getloc(), new Grouped));
  printError(out, "", {1233, 0}, "no");
  EXPECT_EQ(out.str(), "\n> \n> ^\ninput(1234,1): no\n");
}
