// Which calls of inline routines are replaced, and by what.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

// The lines of the last routine's body, between semicolons.
std::string lastBody(const std::string& source, const Options& options = {}) {
  const Compiled compiled = compile(source, options);
  if (compiled.status != exit_compiled) return compiled.log;
  std::string body;
  std::istringstream lines(compiled.il.substr(compiled.il.rfind("\n{\n")));
  for (std::string line; std::getline(lines >> std::ws, line);)
    if (line != "{" && line != "}") body += (body.empty() ? "" : "; ") + line;
  return body;
}

bool staysACall(const std::string& source, const Options& options = {}) {
  return lastBody(source, options).find("callee(") != std::string::npos;
}

TEST(Inlining, FoldsConstantArguments) {
  EXPECT_EQ(
      lastBody("inline int f(int a, int b) { return a > b ? a * 2 : b; } int g(void) { return f(4, 3); }"),
      "return 8");
}

TEST(Inlining, KeepsLogicalResultsNormal) {
  EXPECT_NE(lastBody("inline int f(int a, int b) { return a && b; } int g(int x) { return f(1, x); }"),
            "return x");
  EXPECT_EQ(lastBody("inline int f(int a, int b) { return a && b; } int g(int x) { return f(0, x); }"),
            "return 0");
}

TEST(Inlining, DoesNotTakeAPointerForNonNull) {
  const std::string body =
      lastBody("inline int f(__global int* p) { return p == 0; } int g(__global int* q) { return f(q); }");
  EXPECT_NE(body.find("q =="), std::string::npos) << body;
}

TEST(Inlining, ArgumentsThatMayChangeGetTemporaries) {
  EXPECT_EQ(lastBody("inline int f(int a) { return a + a; } int g(int x) { return f(x++); }"),
            "int <unnamed>; return ((<unnamed> = (post ++ x)) , (<unnamed> + <unnamed>))");
  EXPECT_EQ(lastBody("inline void f(int a) { a = 1; } void g(int x) { f(x); }"),
            "int <unnamed>; (<unnamed> = x); (<unnamed> = 1); return");
  const std::string aliased =
      lastBody("inline int f(int a, int* p) { *p = 1; return a; } int g(int x) { return f(x, &x); }");
  EXPECT_NE(aliased.find("(<unnamed> = x)"), std::string::npos) << aliased;
}

TEST(Inlining, LeavesCallsThatItCannotCopy) {
  const std::string loop = "inline int callee(int n) { while (n > 9) n /= 2; return n; }";
  EXPECT_FALSE(staysACall(loop + "void g(int x) { callee(x); }"));
  EXPECT_TRUE(staysACall(loop + "int g(int x) { return callee(x); }"));

  const std::string caller = "int g(int x) { return callee(x); }";
  EXPECT_TRUE(staysACall("inline int callee(int n) { if (n) return 1; return 2; }" + caller));
  EXPECT_TRUE(staysACall("inline int callee(int n) { switch (n) { case 1: n = 2; } return n; }" + caller));
  EXPECT_TRUE(staysACall("inline int callee(int n) { return n; }" + caller, {"--no_inlining"}));
}

TEST(Inlining, DoesNotDoubleTheProgramWithoutEnd) {
  std::string source = "static inline int f0(int a) { return a * a; }\n";
  for (int i = 1; i <= 64; ++i) {
    const std::string before = "f" + std::to_string(i - 1);
    source += "static inline int f" + std::to_string(i) + "(int a) { return " + before + "(a) + " + before +
              "(a + 1); }\n";
  }
  EXPECT_EQ(compile(source + "int g(int x) { return f64(x); }").status, exit_compiled);
}

}  // namespace
}  // namespace fe::test
