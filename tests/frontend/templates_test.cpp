// What templates accept and refuse. That their instances compute right is shown by programs on the device.
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <regex>

#include "frontend/fixture.h"
#include "source_path.h"

namespace fe::test {
namespace {

TEST(Templates, AreReportedWhereTheyAreWrong) {
  const std::pair<std::string, std::string> cases[] = {
      {"template <class T> struct A { T a; }; A<int> x();", ""},
      {"template <class T> struct A { T a; };\nint f() { A<int, int> x; return 0; }", "2: error 446"},
      {"template <class T, int N> struct A { T a[N]; };\nint f() { A<int> x; return 0; }", "2: error 445"},
      {"template <class T> struct A { T a; };\ntemplate <class T, class U> struct A;", "2: error 509"},
      {"template <class T> struct A { T a; };\ntemplate <class T> struct A { T b; };", "2: error 250"},
      {"template <class T = int> struct A;\ntemplate <class T = int> struct A;", "2: error 310"},
      {"template <void V> struct A;", "1: error 601"},
      {"template <class T> struct A { T a; };\nA x;", "2: error 444"},
      {"template <class... T, class U> struct A;", "1: error 1915"},
      {"template <class T> typedef T t;", "1: error 484"},
      {"template <class> struct A;\nint f() { A<int> x; return 0; }", "2: error 70"},
      {"template <int N> struct A { int a[N]; };\nint f(int n) { return sizeof(A<n>); }", "2: error 28"},
      // A wrong body serves those types for which it isn't wrong.
      {"template <class T> struct A { T t; int f() {\nreturn t.a; } int g() { return 1; } };\n"
       "int h() { A<int> x; return x.g(); }",
       ""},
      {"template <class T> struct A { T t; int f() {\nreturn t.a; } };\nint h() { A<int> x; return x.f(); }",
       "2: error 156"},
      {"template <class T> struct A { int f(); };\ntemplate <class T> int A<T>::g() { return 1; }\n"
       "int h() { A<int> x; return x.f(); }",
       "2: error 745"},
      // Specialisations.
      {"template <class T> struct A { int a; };\nint f() { A<int> x; x.a = 1; return x.a; }\n"
       "template <> struct A<int> {};",
       "3: error 792"},
      {"template <class A, class B> struct S {}; template <class A> struct S<A, int> {};\n"
       "template <class B> struct S<int, B> {};\nS<int, int> f();\nint g() { return sizeof(S<int, int>); }",
       "4: error 841"},
      // What never ends.
      {"template <class T> struct R { R<T*> r; };\nint f() { return sizeof(R<int>); }", "1: error 459"},
      {"template <int N> struct F { enum { value = N * F<N - 1>::value }; };\nint f() { return F<3>::value; "
       "}",
       "1: error 459; 1: error 135"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compile(source, {"--c++", "--diag_suppress=177"}).messages(), messages) << source;
}

// Each class asks for two others, or has a name that is twice as long as the one before.
TEST(Templates, EndHoweverManyInstancesTheyAskFor) {
  const std::pair<std::string, std::string> cases[] = {
      {"template <class T, int N> struct X { X<T*, N - 1> a; X<T[2], N - 1> b; };\n"
       "template <class T> struct X<T, 0> { int a; };\nint f() { return sizeof(X<int, 40>); }",
       "1: error 459"},
      {"template <class A, class B> struct P {};\n"
       "template <class T, int N> struct D { typedef typename D<P<T, T>, N - 1>::type type; };\n"
       "template <class T> struct D<T, 0> { typedef T type; };\nint f() { D<int, 50>::type t; return t; }",
       "4: error 416"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compile(source, {"--c++", "--diag_suppress=552"}).messages(), messages) << source;
}

// Names are bound where the template stands, however late it is instantiated.
TEST(Templates, SeeTheNamesOfTheirPlace) {
  const std::pair<std::string, std::string> cases[] = {
      {"template <class T> struct A { int f() { return later; } };\nconstant int later = 1;\n"
       "int g() { A<int> a; return a.f(); }",
       "1: error 20"},
      {"typedef char t[2]; template <class T> struct A { static int f() { typedef int s[sizeof(t) == 2 ? 1 : "
       "-1]; "
       "return sizeof(s); } };\nint g() { typedef char t[3]; return A<int>::f() + sizeof(t); }",
       ""},
      {"namespace n { enum { e = 1 }; template <class T> struct A { int a[e == 1 ? 1 : -1]; }; }\n"
       "namespace m { enum { e = 2 }; int f() { n::A<int> a; a.a[0] = 1; return a.a[0]; } }",
       ""},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compile(source, {"--c++", "--diag_suppress=177,549"}).messages(), messages) << source;
}

// The source with one token left out, written twice or exchanged with the next.
std::vector<std::string> mutantsOf(const std::string& source, size_t stride) {
  const std::regex token(R"(\w+|::|<<|>>|&&|[^\w\s])");
  std::vector<std::string> mutants;
  size_t count = 0;
  for (std::sregex_iterator i(source.begin(), source.end(), token), end; i != end; ++i) {
    if (count++ % stride != 0) continue;
    const std::string text = i->str();
    const size_t start = i->position(), behind = start + text.size();
    mutants.push_back(source.substr(0, start) + source.substr(behind));
    mutants.push_back(source.substr(0, behind) + ' ' + source.substr(start));
    const auto next = std::next(i);
    if (next != end)
      mutants.push_back(source.substr(0, start) + next->str() + ' ' + text +
                        source.substr(next->position() + next->length()));
  }
  return mutants;
}

TEST(Templates, SurviveDamage) {
  for (const char* name : {"class_templates", "function_templates"}) {
    std::ifstream file(sourcePath("tests/cplusplus/programs/") + name + ".cl");
    const std::string source{std::istreambuf_iterator<char>(file), {}};
    const size_t stride = std::getenv("KCL_ALL_MUTANTS") ? 1 : 97;
    for (const std::string& mutant : mutantsOf(source, stride)) compile(mutant, {"--c++"});
  }
}

}  // namespace
}  // namespace fe::test
