// What the language modes change for literals, directives, macros and pragmas.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

TEST(PreprocessingModes, Literals) {
  const Options old = {"--old_c"}, strict = {"--strict"}, gnu = {"--c++"}, cplusplus = {"--c++", "--strict"},
                cplusplus_11 = {"--c++", "--c++11"}, microsoft = {"--microsoft"}, c89 = {"--c89"};
  const struct {
    std::string source;
    Options options;
    std::string messages;
  } cases[] = {
      {"typedef char t[0xffffffff < 0 && sizeof 0xffffffff == 4 ? 1 : -1];", old, ""},
      {"typedef char t[18446744073709551615 > 0 ? 1 : -1];", c89, ""},
      {"typedef char t[300i8 == 44 ? 1 : -1];", microsoft, "1: warning 23"},
      {"constant long a = 1lL;", strict, "1: error 889"},
      {"constant int a = '\\e';", strict, "1: warning 195"},
      {"constant int a = '\\a';", old, "1: warning 195"},
      {"constant int a = 'abcde';", strict, "1: error 26"},
      {"constant int a = u'ab';", cplusplus_11, "1: error 26"},
      {"typedef char t[sizeof \"\\u0100\" == 3 ? 1 : -1];", gnu, ""},
      {"typedef char t[sizeof \"\\u0100\" == 2 ? 1 : -1];", cplusplus, "1: warning 2285"},
      {"typedef char t[sizeof \"\\u0041\"];", cplusplus_11, ""},
      {"typedef char t[sizeof \"\\u0041\"];", gnu, "1: warning 970"},
      {"typedef char t[sizeof \"\\u0081\"];", gnu, "1: warning 969"},
      {"typedef char t[sizeof \"\\ud800\"];", gnu, ""},
      {"typedef char t[sizeof \"\\ud800\"];", cplusplus_11, "1: warning 1664"},
      {std::string("typedef char t[sizeof \"a") + '\0' + "b\" == 3 ? 1 : -1];", microsoft, "1: warning 1195"},
      {"typedef char t[sizeof \"a\nb\" == 4 ? 1 : -1]; int f() { return a; }",
       {"--gnu_version=30200"},
       "2: error 20"},
      {"typedef char t[sizeof \"a\nb", {"--gnu_version=30200"}, "1: error 8; 0: error 17; 0: error 65"},
  };
  for (const auto& [source, options, messages] : cases)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

TEST(PreprocessingModes, Directives) {
  const Options old = {"--old_c"}, strict = {"--strict"}, microsoft = {"--microsoft"};
  const struct {
    const char* source;
    Options options;
    const char* messages;
  } cases[] = {
      {"#define W(x) L#x\ntypedef char t[sizeof W(abc) == sizeof L\"abc\" ? 1 : -1];", microsoft, ""},
      {"#define C(x) #@x\ntypedef char t[C(b) == 'b' ? 1 : -1];", microsoft, ""},
      {"#define __LINE__ 7\ntypedef char t[__LINE__ == 2 ? 1 : -1];", microsoft, "1: warning 46"},
      {"#define __LINE__ 7\ntypedef char t[__LINE__ == 2 ? 1 : -1];", strict, "1: error 46"},
      {"#undef __LINE__\ntypedef char t[__LINE__ == 2 ? 1 : -1];", strict, "1: error 45"},
      {"#undef __LINE__\nint __LINE__();", microsoft, "1: warning 45"},
      {"#warning a\nint f();", strict, "1: error 11"},
      {"#if 1\n#endif a\nint f();", strict, "2: error 14"},
      {"#if 1\n#else\n#else\n#endif a\nint f();", old, "3: warning 38"},
      {"#if 0\n#foo\n#pragma a\n#endif\nint f();", strict, "2: warning 11"},
      {"#define A 1\n#define A 2\nint f();", strict, "2: error 47"},
      {"#if defined(A\n#endif\nint f();", {"--microsoft_version=1200"}, ""},
      {"#if defined(A\n#endif\nint f();", microsoft, "1: error 18"},
      {"#pragma STDC FP_CONTRACT ON\nint f();", {"--c++"}, "1: warning 164"},
      {"#pragma GCC visibility pop\nint f();", {"--gnu_version=40100"}, "1: warning 164"},
      {"namespace N __attribute__((visibility(\"hidden\"))) {\n#pragma GCC visibility push(default)\nint "
       "f();\n"
       "#pragma GCC visibility pop\n}",
       {"--c++"},
       ""},
      {"namespace N __attribute__((visibility(\"hidden\"))) {\n#pragma GCC visibility push(default)\nint "
       "f();\n}",
       {"--c++"},
       "4: warning 1681"},
      {"#pragma db_name f\nint f();", {}, "1: error 1143"},
      {"#pragma pack(2\nint f();", strict, "1: error 18"},
      // GNU's and Microsoft's later compilers go by the order of the options, others undefine last.
      {"#ifdef A\nint;\n#endif\nint f();", {"--strict", "-UA", "-DA"}, ""},
      {"#ifdef A\n#warning a\n#endif\nint f();", {"-UA", "-DA"}, "2: warning 1108"},
      {"int f();", {"--microsoft", "-U1a"}, ""},
  };
  for (const auto& [source, options, messages] : cases)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

TEST(PreprocessingModes, MicrosoftPragmas) {
  const std::pair<const char*, const char*> cases[] = {
      {"#define A 1\n#pragma push_macro(\"A\")\n#undef A\n#define A 2\n#pragma pop_macro(\"A\")\n"
       "typedef char t[A == 1 ? 1 : -1];",
       ""},
      {"#pragma push_macro(\"A\")\n#define A 2\n#pragma pop_macro(\"A\")\nint A();", ""},
      {"#pragma pop_macro(\"A\")\nint f();", "1: warning 1436"},
      {"#pragma conform(forScope, off)\nint f() { for (int i = 0; i < 3; ++i); return i; }\n"
       "#pragma conform(forScope, show)\nint g();",
       "3: warning 1805"},
      {"#pragma conform(forScope, push, a)\n#pragma conform(forScope, pop, b)\nint g();", "2: warning 1804"},
      {"#pragma comment(lib, \"a\")\n__pragma(pack(push, 1)) struct A { char c; int i; };\n"
       "__pragma(pack(pop)) typedef char t[sizeof(A) == 5 ? 1 : -1];",
       ""},
      {"#pragma pack(2)\n#pragma pack(3)\n#pragma pack(pop)\nstruct A { char c; int i; };\n"
       "typedef char t[sizeof(A) == 6 ? 1 : -1];\n#pragma pack(show, 4)",
       "2: warning 663; 3: warning 692; 6: warning 1261; 6: warning 1262"},
      {"typedef struct __declspec(align(8)) __declspec(align(16)) A { char c; } A;\n"
       "typedef char t[sizeof(A) == 16 ? 1 : -1];\nenum __declspec(align(16)) E { e };",
       "1: warning 1265; 3: warning 1726"},
      {"#pragma comment(lib, L\"a\")\nint f();", "1: error 1790"},
      {"__pragma(hdrstop) int f();", "1: error 1254"},
      {"#pragma stop_map_region\nint f();", "1: warning 1554"},
      {"#pragma include_alias(\"a.h\", <b.h>)\nint f();", "1: warning 1875"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compile(source, {"--c++", "--microsoft"}).messages(), messages) << source;
}

TEST(PreprocessingModes, Preprocessing) {
  struct Row {
    Options options;
    std::string source;
    const char* messages;
  };
  const Row rows[] = {
      {{"--c++"},
       "struct B; void f() { int a[2]; (void)a<::B>; }",
       "1: warning 725; 1: error 29; 1: error 17"},
      {{"--strict", "--c89"}, "#define F(a) a 1\nint f() { return F(); }", "2: warning 76"},
      {{"--c89", "--svr4", "--no_gcc"}, "#define F(a, b) a/**/b\nint F(f, g)();", "1: warning 786"},
      {{"--strict"}, "#define A$ 1\nint f();", "1: error 768"},
      {{"--strict"}, "#ident \"a\"\nint f();", "1: error 521"},
      {{"--strict"}, "int f(); \\ \n", "1: warning 1753; 1: error 7; 1: error 172"},
      {{"--microsoft"}, "#undef __FILE__\nint f();", "1: warning 45"},
      {{"--old_c"}, "#define F(a) a\nint f() { return F(1, 2); }", "2: warning 55"},
      {{"--strict"}, "#define F(a, ...) a\nint f() { return F(1); }", "2: error 54"},
      {{"--strict"},
       "#define F(a, ...) f(a, ## __VA_ARGS__)\nint f(int, int); int g() { return F(1, 2); }",
       "2: error 1668"},
      {{"--strict"}, std::string("int f();") + '\0' + '\0' + "int g();", "1: error 864"},
      {{"--microsoft"}, "__int64 f() { return 1i7; }", "1: error 889"},
      {{"--c++", "--microsoft"}, "int f(wchar_t); int g() { return f(L''); }", "1: warning 1556"},
      {{"--c++", "--microsoft"}, "#using <mscorlib.dll> as_friend\nint f();", "1: error 1946"},
      // Of what headers declare, users need only a part; a preprocessed program names its own file first.
      {{}, "int g();\n# 5 \"a.h\"\nstatic int f() { return 1; }", ""},
      {{}, "# 1 \"a.h\"\nstatic int f() { return 1; }", "1: warning 180"},
  };
  for (const auto& [options, source, messages] : rows)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

// An argument that holds commas stays one when a macro passes it on.
TEST(PreprocessingModes, MicrosoftMacroArguments) {
  const Options microsoft = {"--microsoft"}, old = {"--microsoft_version=1300"};
  const struct {
    const char* source;
    Options options;
    const char* messages;
  } cases[] = {
      {"#define ONE(a) 0 + (a)\n#define ALL(...) ONE(__VA_ARGS__)\nint f(int i) { return ALL(i++, i); }",
       microsoft, ""},
      {"#define ONE(a) 0 + (a)\n#define ALL(...) ONE(__VA_ARGS__)\nint f(int i) { return ALL(i++, i); }",
       {},
       "3: error 55"},
      {"#define TWO(a, b) a + b\n#define CALL(x) TWO x\nint f() { return CALL((1, 2)); }", microsoft, ""},
      {"#define F(a, ...) g(a, __VA_ARGS__)\nint g(int); int f() { return F(1); }", microsoft, ""},
      {"#define F(a) a\nint f() { return F(1,); }", microsoft, ""},
      {"#define F(a, b) a - b\nint f() { return F(,3,1); }", old, ""},
      {"#define S(x) \"a\" #x\ntypedef char t[sizeof S() == 2 && sizeof S(b) == 3 ? 1 : -1];", microsoft, ""},
  };
  for (const auto& [source, options, messages] : cases)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
  EXPECT_EQ(compile("#define WIDE2(x) L ## x\n#define WIDE(x) WIDE2(x)\n"
                    "const wchar_t* f() { return WIDE(__FUNCTION__); }",
                    {"--c++", "--microsoft", "--opencl=0"})
                .messages(),
            "");
}

}  // namespace
}  // namespace fe::test
