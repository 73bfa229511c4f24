// Programs that are wrong in ways of which the parser once lost its footing. Each ends with messages.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

struct Case {
  std::string source, messages;
  Options options = {"--c++"};
};

const Options cpp11 = {"--c++11"}, microsoft = {"--c++", "--microsoft"}, cfront = {"--c++", "--cfront_3.0"};

TEST(BrokenPrograms, EndWithTheirMessages) {
  const Case cases[] = {
      {"struct T { int a; int s(); }; void f() { T t = { .s = 1 }; }", "1: error 136", {"--g++"}},
      {"kernel void (1)(global int* q) {}", "1: error 40"},
      {"namespace a::1 {}", "1: error 279"},
      {"constant int N = 3; struct S { const int N = N; int a[N]; };", "1: warning 385; 1: error 262"},
      {"struct S { friend N::Other; };", "1: error 279; 1: error 280"},
      {"namespace N { struct { friend N::Other; }; }", "1: error 280; 1: warning 64"},
      {"template<class{template<>A<>::n=",
       "1: error 867; 1: error 285; 0: error 29; 0: error 65; 1: error 67; 1: error 258; 0: error 709; 0: "
       "error 172",
       microsoft},
      {"#pragma include_alias(\"a.h", "1: error 8; 1: warning 13", microsoft},
      {"template<{}template<>Gauge<>::operator char(",
       "1: error 77; 1: error 709; 1: error 172; 1: error 867; 1: error 455; 0: error 79; 0: error 18; 1: "
       "error 804; 0: error 65",
       {"--microsoft_version=1600", "--c++11"}},
      {"template <class T> struct A { template <class F> void each(F f) { f(); } void go() { each([](int y) "
       "{}); } };\n"
       "void k() { A<int> a; a.go(); }",
       "1: error 1770", cpp11},
      {"typedef void a(); struct A { a: 1; };", "1: error 171"},
      {"[[align]] extern constant int a; [[align(32)]] constant int a = 1;", "1: error 1889", cpp11},
      {"struct Foo { int v; enum E : int; Foo(E e) : v(e) {} }; enum Foo::E : int { X }; Foo test = Foo::X;",
       "1: error 554; 1: error 2325", cpp11},
      {"void f() { a: [[noreturn]] }", "1: warning 127; 1: warning 180", cpp11},
      {"void f(int i) { switch (i) { [[noreturn]] case 3: [[align(3)]] } }", "1: error 1838; 1: warning 127",
       cpp11},
      {"struct A { int v; __declspec(property(get=g)) int p; int g(); A() : p(1) {} };", "1: error 295",
       microsoft},
      {"struct Q { int a; }; struct S { operator Q(); operator int(); }; int operator!(Q); int f(S s) { "
       "return !s; }",
       "1: error 353", cfront},
      {"template <class T> struct A { int f(); }; template <class T> int A<T>::3::f() { return 1; }\n"
       "void k() { A<int> a; }",
       "2: warning 180; 1: error 40"},
      {"#if [\n#elif 1 + ([1\n#endif", "1: error 29; 2: error 29; 2: error 18", cpp11},
      {"template <class T> struct A {};\n#pragma instantiate operator A <\nint f();",
       "2: error 79; 2: error 79; 2: error 487", cpp11},
  };
  for (const auto& [source, messages, options] : cases)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

}  // namespace
}  // namespace fe::test
