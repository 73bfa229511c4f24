// The values and types of literals.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

std::string messagesOf(const std::string& condition) {
  return compile("typedef int holds[(" + condition + ") ? 1 : -1];").messages();
}

TEST(Scanner, GivesLiteralsTheirTypes) {
  const std::pair<std::string, std::string> cases[] = {
      {"2147483647", "int"},    {"2147483648", "long"}, {"0x80000000", "uint"},
      {"020000000000", "uint"}, {"1u", "uint"},         {"4294967296u", "ulong"},
      {"1l", "long"},           {"1LU", "ulong"},       {"0xFFFFFFFFFFFFFFFF", "ulong"},
      {"1.f", "float"},         {".5e-1F", "float"},    {"1e3", "double"},
      {"0x1.8p1f", "float"},    {"'a'", "int"},         {"L'a'", "int"},
  };
  for (const auto& [literal, type] : cases) {
    EXPECT_EQ(messagesOf("__builtin_types_compatible_p(__typeof__(" + literal + "), " + type + ')'), "")
        << literal;
  }
  EXPECT_EQ(compile("typedef int t[sizeof 0.1 == 4 ? 1 : -1];", {"--single_precision_constant"}).log, "");
}

TEST(Scanner, GivesLiteralsTheirValues) {
  for (
      const char* condition : {
          "010 == 8 && 0x1f == 31 && 0 == 00",
          "(int)0x1.8p1f == 3 && (int)25e-1f == 2",
          R"('\n' == 10 && '\e' == 27 && '\'' == 39 && '\101' == 65 && '\x41' == 65 && '\xff' == -1)",
          R"(L'\xff' == 255 && L'\u20ac' == 0x20ac)",
          R"(sizeof "a\0b" "\x41" "1" == 6 && sizeof "\u00e4\u20ac\U0001F600" == 10 && sizeof("a" L"b") == 12)",
      }) {
    EXPECT_EQ(messagesOf(condition), "") << condition;
  }
  EXPECT_EQ(messagesOf("'ab' == 0x6162"), "1: warning 1425");
  EXPECT_EQ(messagesOf("'abcde' == 0x62636465"), "1: warning 1657");
  EXPECT_EQ(compile("typedef int t['\\xff' == 255 ? 1 : -1];", {"--unsigned_chars"}).log, "");
}

TEST(Scanner, ReportsEachBadLiteralOnce) {
  const std::pair<std::string, std::string> cases[] = {
      {"08", "error 24"},
      {"0x", "error 22"},
      {"1x", "error 19"},
      {"1uu", "error 19"},
      {"1.2.3", "error 19"},
      {"18446744073709551616", "error 23"},
      {"18446744073709551615", "warning 1300"},
      {"1e+", "error 169"},
      {"0x1.8", "error 169"},
      {"1e-46f", "error 30"},
      {"0x1p-150f", "warning 30"},
      {"0x1.0000001p0f", "warning 1049"},
      {"2i", "error 1444"},
      {"''", "error 25"},
      {"'a", "error 8"},
      {"\"a\\\"", "error 8"},
      {"'\\x'", "error 22"},
      {"'\\q'", "warning 195"},
      {"'\\400'", "warning 27"},
      {"\"\\x100000000000000000\"", "warning 27"},
      {"\"\\u12\"", "error 968"},
      {"\"\\ud800\"", "warning 1664"},
  };
  for (const auto& [literal, message] : cases) {
    EXPECT_EQ(compile("typedef __typeof__(" + literal + "\n) t;").messages(), "1: " + message) << literal;
  }
}

TEST(Scanner, KnowsKeywordsByVersion) {
  EXPECT_EQ(compile("void f(int vec_step);", {"--opencl=1.0"}).log, "");
  EXPECT_EQ(compile("void f(int vec_step);", {"--opencl=1.1"}).status, exit_errors);
  EXPECT_EQ(compile("__kernel void k(global int* __restrict__ $p) <% $p<:0:> = __alignof__(int); %>").log,
            "");
}

}  // namespace
}  // namespace fe::test
