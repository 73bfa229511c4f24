// Everyday slips in words and characters, each with the message that names it and no others behind it.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

struct Case {
  std::string source, messages;
  Options options = {};
};

void expectMessages(const std::vector<Case>& cases) {
  for (const auto& [source, messages, options] : cases)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

TEST(ForeignCharacters, AreToldOnceForEachRun) {
  expectMessages({
      {"constant char c = \u2018;", "1: error 7; 1: error 29"},
      {"int f() { return\u00a0\u00a01; }", "1: error 7; 1: error 29"},
      {"constant char text[] = \"\u201c\";  // \u201d", ""},
  });
}

}  // namespace
}  // namespace fe::test
