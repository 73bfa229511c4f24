// What the statement scanner says about misplaced, unreachable and doubtful statements.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

struct Case {
  const char* body;  // begins in line 1
  const char* messages;
};

void expectMessages(std::initializer_list<Case> cases, const Options& options = {}) {
  for (const Case& each : cases) {
    const Compiled result =
        compile(std::string("__attribute__((noreturn)) void die(void); int g(int); void f(int x) { ") +
                    each.body + "}",
                options);
    EXPECT_EQ(result.messages(), each.messages) << each.body << '\n' << result.log;
  }
}

TEST(Statements, NeedTheirSurroundings) {
  expectMessages({
      {"\nbreak;", "2: error 116"},
      {"switch (x) { case 1:\ncontinue; }", "2: error 115"},
      {"while (x) switch (x) { case 1: continue; default: break; }", ""},
      {"\ncase 1: g(1);", "2: error 121"},
      {"\ndefault: g(1);", "2: error 122"},
      {"\nelse g(1);", "2: error 127"},
      {"if (x)\n", "2: error 127"},
      {"switch (x) { default:\n}", "2: warning 127"},
      {"if (x)\nint y = g(1); ", "2: error 528"},
      {"switch (x) { default:\nint y = 1; g(y); }", "2: warning 1075"},
      {"do g(1);\n(x);", "2: error 112"},
      {"for (int i = 0; i < x; ++i) g(i);\ng(i);", "2: error 20"},
      {"\nreturn g(x);", "2: warning 118"},
  });
}

TEST(Statements, OfLoopsAndBlocksMayHaveAttributes) {
  expectMessages({
      {"__attribute__((hint(4)))\nfor (int i = 0; i < x; ++i) g(i);", "1: warning 1100"},
      {"\n#pragma unroll 4\n__attribute__((hint)) for (int i = 0; i < x; ++i) g(i);", "3: warning 1100"},
      {"if (x) __attribute__((hint)) { g(x); }", "1: warning 1100"},
      {"g(x); __attribute__((unused)) int i; __attribute__((aligned(8))) int j = x; g(j);", ""},
  });
}

TEST(Statements, CaseValuesAreDistinctInTheSelectorsType) {
  expectMessages({
      {"switch (x) { case 1:\ncase 1: ; }", "2: error 1581"},
      {"switch (x) { case 1 ... 5:\ncase 3: ; }", "2: error 1581"},
      {"switch (x) { case 3: case 9:\ncase 1 ... 5: ; }", "2: error 1581"},
      {"switch (x) { case 6 ... 9: case 1 ... 5: case 0: case -3 ... -1: ; }", ""},
      {"switch (x) {\ncase 5 ... 1: ; }", "2: error 1118"},
      {"switch ((uint)x) { case 0xffffffff:\ncase (uint)-1L: ; }", "2: error 1581"},
      {"switch ((long)x) { case 1: case 0x100000001: ; }", ""},
      {"switch (x) { default:\ndefault: ; }", "2: error 124"},
      {"switch (x) { case 1: switch (x) { case 1: default: ; } default: ; }", ""},
  });
}

TEST(Statements, IrreducibleFlowIsOnlyAMatterForGpus) {
  const char* interlaced = "switch (x) { case 0: while (g(0)) {\ncase 1: ; } }";
  const char* jump = "\ngoto end; end: ;";
  expectMessages({{interlaced, "2: warning 2345"}, {jump, "2: warning 2344"}});
  expectMessages({{"switch (x) { case 0: while (g(0)) switch (x) { case 1: ; } }", ""}});
  expectMessages({{interlaced, ""}, {jump, ""}}, {"--march=x86-64"});
}

TEST(Statements, UnreachableCodeIsReportedOncePerStretch) {
  expectMessages(
      {
          {"return;\ng(1);\ng(2);", "2: warning 111"},
          {"if (x) goto a; return; a: return;\ng(1);", "2: warning 111"},
          {"for (;;) g(1);\ng(2);", "2: warning 111"},
          {"do g(1); while (1);\ng(2);", "2: warning 111"},
          {"while (1) if (g(1)) break; g(2);", ""},
          {"while (x) return; g(2);", ""},
          {"do { if (x) continue; return; } while (g(1)); g(2);", ""},
          {"if (1) return;\ng(2);", "2: warning 111"},
          {"if (x) return; else return;\ng(2);", "2: warning 111"},
          {"if (x) return; g(2);", ""},
          {"switch (x) { case 1: return; } g(2);", ""},
          {"switch (x) { case 1: break; default: return; } g(2);", ""},
          {"switch (x) { case 1: default: return; }\ng(2);", "2: warning 111"},
          {"switch (x) {\ng(1); case 1: ; }", "2: warning 111"},
          {"return;\nwhile (x) { g(1); }", "2: warning 128"},
          {"goto in; while (x) { in: g(1); }", ""},
          {"x && ({ if (g(1)) return; else return; 1; }); g(2);", "1: warning 111"},
      },
      {"--march=x86-64"});
}

TEST(Statements, JumpsIntoScopesAreReported) {
  expectMessages(
      {
          {"if (x)\ngoto end; int y = 1; g(y); end: ;", "2: warning 549"},
          {"if (x) goto end; { int y = 1; g(y); } end: ;", ""},
          {"int y = 1; if (x) goto end; g(y); end: ;", ""},
          {"if (x) goto end; int y; y = 1; g(y); end: ;", ""},
          {"{ int y = 1; in: g(y); } if (x)\ngoto in;", "2: warning 549"},
          {"again: ; int y = 1; if (g(y)) goto again;", ""},
          {"\nswitch (x) { case 0: ; int y = 1;\ncase 1: g(y);\ncase 2: g(y); }", "2: warning 549"},
          {"switch (x) { case 0: { int y = 1; g(y); } case 1: ; int z = 1; g(z); }", ""},
          {"if (x)\ngoto in; g(({ in: ; 1; }));", "2: error 1230"},
          {"g(({ in: ; 1; })); if (x)\ngoto in;", "2: error 1230"},
          {"g(({ if (x) goto out; in: if (g(1)) goto in; 1; })); out: ;", ""},
      },
      {"--march=x86-64"});
  const char* object = "struct S { S() {} }; if (x)\ngoto in; { S s; in: ; }";
  const char* number = "if (x)\ngoto in; { int y = 1; in: g(y); }";
  // What a reference keeps alive is destroyed with it.
  const char* reference = "struct S { S() {} ~S() {} };\nswitch (x) { case 0: const S& s = S(); case 1: ; }";
  expectMessages({{object, "2: error 549"}, {reference, "2: error 549"}, {number, "2: warning 549"}},
                 {"--c++", "--march=x86-64"});
  expectMessages({{object, "2: warning 549"}}, {"--c++", "--microsoft", "--march=x86-64"});
  expectMessages({{number, "2: error 549"}}, {"--c++", "--strict", "--march=x86-64"});
  const std::string log =
      compile("void f(int x) { switch (x) { default: ; int a = 1, b = a; case 1: x = b; } }").log;
  EXPECT_LT(log.find("variable \"a\""), log.find("variable \"b\"")) << log;
}

TEST(Statements, LabelsAreDefinedOnceAndUsed) {
  expectMessages(
      {
          {"\ngoto nowhere;", "2: error 114"},
          {"if (x) goto a; a:\na: ;", "2: error 250"},
          {"\nidle: ;", "2: warning 180"},
          {"idle: __attribute__((unused)) ;", ""},
          {"{ __label__ a; if (x) goto a; a: ; } { __label__ a; if (x) goto a; a: ; }", ""},
          {"{ __label__ a; if (x) goto a; a: ; }\ngoto a;", "2: error 114"},
          {"typedef int T; if ((T)x) goto T; T: ;", ""},
      },
      {"--march=x86-64"});
}

TEST(Statements, ValuesAreReturnedOnEveryPath) {
  const std::pair<const char*, const char*> cases[] = {
      {"int f(int x) { if (x) return 1;\n}", "2: warning 943"},
      {"int f(int x) { if (x) return 1; else return 2; }", ""},
      {"int f(int x) { for (;;) if (x) return 1; }", ""},
      {"int f(void) {\nreturn; }", "2: warning 117"},
      {"__attribute__((noreturn)) void die(void); int f(void) { die(); }", ""},
      {"__attribute__((noreturn)) void f(void) {\n}", "2: warning 1308"},
      {"__attribute__((noreturn)) void die(void); __attribute__((noreturn)) void f(void) { die(); }", ""},
  };
  for (const auto& [source, messages] : cases) EXPECT_EQ(compile(source).messages(), messages) << source;
}

TEST(Statements, RemarksPointAtLikelySlips) {
  expectMessages({{"if (x)\n;", "2: remark 1816"},
                  {"if (x) ; else\n;", "2: remark 1817"},
                  {"\nswitch (3) { default: g(x); }", "2: remark 240"}},
                 {"--remarks"});
}

TEST(Statements, ManyJumpsPastManyVariablesKeepTheLogSmall) {
  constexpr int count = 2000;
  std::string source = "int f(int x) {\n";
  for (int i = 0; i < count; ++i) source += "if (x) goto end;\n";
  for (int i = 0; i < count; ++i) source += "int v" + std::to_string(i) + " __attribute__((unused)) = 1;\n";
  const Compiled result = compile(source + "end: return x; }", {"--march=x86-64"});
  EXPECT_EQ(result.status, exit_compiled);
  EXPECT_LT(result.log.size(), count * 4000u);
}

}  // namespace
}  // namespace fe::test
