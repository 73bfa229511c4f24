// Ordinary functions that are instances of templates.
#include <gtest/gtest.h>

#include "fixture.h"
#include "frontend/driver/settings.h"

namespace fe::test {
namespace {

const Options guided = {"--c++", "--opencl=0", "--guiding_decls"};

Options with(Options options, const Options& more) {
  options.insert(options.end(), more.begin(), more.end());
  return options;
}

TEST(GuidingDeclarations, FunctionsGetTheTemplatesBody) {
  const std::string sum = "template <class T> T f(T t, T u) { return t + u; }\n";
  const std::string caller = "int g() { return f(1, 'a'); }\n";
  for (const std::string& program : {"int f(int, int);\n" + sum + caller, sum + "int f(int, int);\n" + caller,
                                     sum + "int h() { return f(1, 2); }\nint f(int, int);\n" + caller}) {
    const Compiled compiled = compile(program, guided);
    EXPECT_EQ(compiled.messages(), "") << program;
    EXPECT_NE(compiled.il.find("return (t + u)"), std::string::npos) << program << compiled.il;
  }
  EXPECT_EQ(compile(sum + caller, guided).messages(), "2: error 1770");
}

struct Case {
  const char* program;
  const char* messages;
  Options options = {};
};

TEST(GuidingDeclarations, MustAgreeWithTheTemplate) {
  const Case cases[] = {
      {"int f(int);\nint g() { return f(1); }\ntemplate <class T> T f(T t) { return t; }", "3: error 753"},
      {"int f(int i) { return i; }\nint g() { return f(1); }\ntemplate <class T> T f(T t) { return t; }", ""},
      {"int f(int);\nint g() { return f(1); }\ntemplate <class T> T f(T t) { return t; }",
       "",
       {"--microsoft", "--microsoft_version=1200"}},
      {"template <class T> T f(T t) { return t; }\nint f(int i) { return i; }", ""},
      {"template <class T> T f(T t) { return t; }\nint f(int i) { return i; }",
       "2: error 798",
       {"--no_old_specializations"}},
      {"template <class T> inline T f(T t) { return t; }\nint g() { return f(1); }\nint f(int i) { return i; "
       "}",
       "3: error 615"},
      {"static int f(int);\ntemplate <class T> T f(T t) { return t; }", "2: warning 556"},
      {"inline int f(int);\ntemplate <class T> T f(T t) { return t; }", "2: warning 660"},
      {"template <class T> int f(T, int);\ntemplate <class T> int f(int, T);\nint f(int, int);",
       "3: error 875"},
      {"namespace N { template <class T> T f(T t) { return t; } }\nint N::f(int i) { return i; }",
       "2: error 755"},
      {"namespace N { template <class T> T f(T t) { return t; } int f(int); }\nint N::f(int i) { return i; }",
       ""},
  };
  for (const Case& test : cases)
    EXPECT_EQ(compile(test.program, with(guided, test.options)).messages(), test.messages) << test.program;
}

TEST(FunctionTemplates, OldCompilersKnowNoDefaultArguments) {
  const std::string program = "template <class T = int> int f(T* = 0) { return 1; }\nint g() { return f(); }";
  const Options options = {"--c++", "--opencl=0"};
  const auto refuse = [] { settings.function_template_default_args_allowed = false; };
  EXPECT_EQ(compile(program, options).messages(), "");
  EXPECT_EQ(compile(program, options, {}, refuse).messages(), "1: error 708; 2: error 1770");
  EXPECT_EQ(
      compile(program, with(options, {"--microsoft", "--microsoft_version=1200"}), {}, refuse).messages(),
      "1: warning 708; 2: error 1770");
}

}  // namespace
}  // namespace fe::test
