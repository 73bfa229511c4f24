// Wrong declarations of templates, each beside a valid one that differs in little.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

struct Case {
  const char* before;  // the first line
  const char* wrong;   // the second
  const char* message;
  const char* valid;  // in its place
};

constexpr const char* kClass = "template <class T> struct A { T t; int g() { return 1; } };";
constexpr const char* kPair = "template <class T, class U> struct P { int a; };";
constexpr const char* kFunction = "template <class T> int g(T) { return 1; }";

const Case kCases[] = {
    // Parameters.
    {"", "template <class T,> struct B;", "error 443", "template <class T> struct B;"},
    {"", "template <class T = int, class U> struct B;", "error 309",
     "template <class T, class U = T> struct B;"},
    {"", "template <void V> struct B;", "error 601", "template <void* V> struct B;"},
    {"struct S {};", "template <S V> struct B;", "error 955", "template <S* V> struct B;"},
    {"", "template <int4 V> struct B;", "error 1721", "template <int V> struct B;"},
    {"", "template <float V> struct B;", "error 608", "template <char V> struct B;"},
    {"", "template <template class C> struct B;", "error 710",
     "template <template <class> class C> struct B;"},
    {"", "template <template <> class C> struct B;", "error 997",
     "template <template <int> class C> struct B;"},
    {"", "template <template <class> struct C> struct B;", "error 999",
     "template <template <class, int> class C> struct B;"},
    {"", "template <template <class C> class C> struct B;", "error 1009",
     "template <template <class D> class C> struct B;"},
    {"", "template <template <class T = int, class U> class C> struct B;", "error 309",
     "template <template <class T, class U = int> class C> struct B;"},
    {"", "template <class B> struct B;", "error 511", "template <class C> struct B;"},
    {"", "template <class... T, class U> struct B;", "error 1915",
     "template <class U, class... T> struct B;"},
    {"", "template <class T> template <class U> int f(T, U);", "error 780",
     "template <class T, class U> int f(T, U);"},
    {"", "template <class T> template <> struct B;", "error 791", "template <class T> struct B;"},

    // Class templates.
    {kClass, "template <class T, class U> struct A;", "error 509", "template <class U> struct A;"},
    {kClass, "template <> template <class U> struct A<int>:: {};", "error 40",
     "template <> struct A<int> {};"},
    {kClass, "template <class T> union A;", "error 150", "template <class T> class A;"},
    {kClass, "template <class T> struct A { T b; };", "error 250", "template <class T> struct B { T b; };"},
    {"struct S {};", "template <class T> struct S {};", "error 101", "template <class T> struct R {};"},
    {"struct S {};", "template <class T> struct ::S {};", "error 733", "template <class T> struct R {};"},
    {"", "template <class T> const struct B {};", "error 1017", "template <class T> struct B {};"},
    {"", "template <class T> typedef struct B {};", "error 938", "template <class T> union B {};"},
    {"", "template <class T> friend struct B;", "error 242",
     "struct S { template <class T> friend struct B; };"},
    {"", "struct S { template <class T> friend struct B {}; };", "error 667",
     "struct S { template <class T> friend struct B; template <class T> struct C {}; };"},
    {kClass, "struct S { template <class T> friend struct A<T*>; };", "error 868",
     "struct S { template <class T> friend struct A; };"},
    {"", "int f() { struct L { template <class T> friend struct B; }; return 0; }", "error 981",
     "struct L { template <class T> friend struct B; };"},
    {"", "int f() { template <class T> struct B; return 0; }", "error 440", "template <class T> struct B;"},
    {"", "int f() { struct L { template <class T> int g(T); }; return 0; }", "error 440",
     "struct L { template <class T> int g(T); };"},
    {"", "extern \"C\" { template <class T> struct B; }", "error 803",
     "extern \"C++\" { template <class T> struct B; }"},
    {"", "extern template <class T> struct B;", "error 484", "template <class T> struct B;"},
    {"", "inline template <class T> int f(T);", "error 329", "template <class T> inline int f(T);"},
    {"", "export template <class T> struct B;", "error 1076", "template <class T> struct B;"},

    // Partial specialisations.
    {kPair, "template <class T = int> struct P<T, T> {};", "error 844",
     "template <class T> struct P<T, T> {};"},
    {kPair, "template <class T, class U> struct P<T, int> {};", "warning 845",
     "template <class T> struct P<T, int> {};"},
    {kPair, "template <class T, class U> struct P<T, U> {};", "error 843",
     "template <class T, class U> struct P<U, T> {};"},
    {kPair, "template <class T> struct P<int, char> {};", "error 837", "template <> struct P<int, char> {};"},
    {kPair, "template <class T> union P<T, T> {};", "error 472", "template <class T> class P<T, T> {};"},
    {"template <class T, T V> struct B {};", "template <class T> struct B<T, 1> {};", "error 847",
     "template <int V> struct B<int, V> {};"},
    {"namespace n { template <class T> struct B; }", "template <class T> struct n::B<T*> {};", "error 860",
     "namespace n { template <class T> struct B<T*> {}; }"},
    {"template <class T> struct B {}; int f() { return sizeof(B<int*>); }",
     "template <class T> struct B<T*> { int a; };", "warning 848",
     "template <class T> struct B<T[2]> { int a; };"},

    // Members outside their class.
    {"template <class T> struct B { int f(); }; int h() { B<int> b; return b.f(); }",
     "template <class T> int B<T>::g() { return 1; }", "error 745",
     "template <class T> int B<T>::f() { return 1; }"},
    {"template <class T> struct B { int f(); };", "template <class T = int> int B<T>::f() { return 1; }",
     "error 956", "template <class T> int B<T>::f() { return 1; }"},
    {"template <class T> struct B { template <class U> int f(U); };",
     "template <class U> int B<int>::f(U) { return 1; }", "error 779",
     "template <> template <class U> int B<int>::f(U) { return 1; }"},

    // Explicit specialisations.
    {kClass, "template <> template <> struct A<int> {};", "warning 779", "template <> struct A<int> {};"},
    {"struct S;", "template <> struct S {};", "error 795", "struct S {};"},
    {"int f(int);", "template <> int f(int);", "error 795", "int f(int);"},
    {"", "template <> int h(int);", "error 804", "int h(int);"},
    {kFunction, "int f() { template <> int g(int); return 0; }", "error 793", "template <> int g(int);"},
    {"template <class T> int g(T) { return 1; } int f() { return g(1); }", "template <> int g(int);",
     "error 1452", "template <> int g(char);"},
    {"template <class T> struct B { int g() { return 1; } }; int f() { B<int> b; return b.g(); }",
     "template <> int B<int>::g() { return 2; }", "error 1452", "template <> int B<char>::g() { return 2; }"},
    {"template <class T> struct B { int b; }; int f() { return sizeof(B<int>); }",
     "template <> struct B<int> {};", "error 792", "template <> struct B<char> {};"},
    {"namespace n { template <class T> int g(T); }", "template <> int n::g(int);", "error 506",
     "namespace n { template <> int g(int); }"},
    {"template <class T> int g(T*);", "template <> int g(int);", "error 496", "template <> int g(int*);"},

    // Explicit instantiations.
    {kFunction, "template int x;", "error 487", "template int g(int);"},
    {"struct S {};", "template struct S;", "error 488", "struct S;"},
    {"int f(int);", "template int f(int);", "error 488", "int f(int);"},
    {"template <class T> struct B;", "template struct B<int>;", "error 70",
     "template <class T> struct B {}; template struct B<int>;"},
    {"template <class T> int g(T);", "template int g(int);", "error 492",
     "template <class T> int g(T) { return 1; } template int g(int);"},
    {kFunction, "template int g(int); template int g(int);", "error 763",
     "template int g(int); template int g(char);"},
    {kFunction, "template int g(int); extern template int g(int);", "warning 1604",
     "extern template int g(int); template int g(int);"},
    {kFunction, "struct S { template int g(int); };", "error 761", "template int g(int);"},
    {kFunction, "template typedef int g(int);", "error 938", "template int g(int);"},
    {kFunction, "template register int g(int);", "error 80", "template inline int g(int);"},
    {kFunction, "namespace n { template int ::g(int); }", "error 762", "template int ::g(int);"},
    {kClass, "template int A<int>::h();", "error 745", "template int A<int>::g();"},

    // Uses.
    {kClass, "A<int, int> f();", "error 446", "A<int> f();"},
    {kPair, "P<int> f();", "error 445", "P<int, int> f();"},
    {kClass, "A f();", "error 444", "A<A<int> > f();"},
    {"template <int N> struct B { int b[N]; };", "int f(int n) { return sizeof(B<n>); }", "error 28",
     "int f(int n) { return sizeof(B<3>); }"},
    {kPair,
     "template <class T> struct P<T, int> {}; template <class T> struct P<int, T> {}; int f() { return "
     "sizeof(P<int, int>); }",
     "error 841",
     "template <class T> struct P<T, int> {}; template <class T> struct P<int, T> {}; int f() { return "
     "sizeof(P<char, int>); }"},
    {"template <class T> int g(T, T) { return 1; }", "int f() { return g(1, 'a'); }", "error 1770",
     "int f() { return g<int>(1, 'a'); }"},
};

TEST(TemplateErrors, AreOneMessageEachBesideAValidNeighbour) {
  const Options options = {"--c++", "--diag_suppress=177"};
  for (const Case& c : kCases) {
    const std::string before = std::string(c.before) + '\n';
    const std::string message = *c.message ? std::string("2: ") + c.message : "";
    EXPECT_EQ(compile(before + c.wrong, options).messages(), message) << c.before << '\n' << c.wrong;
    EXPECT_EQ(compile(before + c.valid, options).messages(), "") << c.before << '\n' << c.valid;
  }
}

// The error stands in the template; the lines below it tell for whom the template was scanned.
TEST(TemplateErrors, TellTheInstancesThatTheyComeFrom) {
  const Compiled compiled = compile(
      "template <class T> struct Inner { T t; int get() {\n"
      "return t.member; } };\n"
      "template <class T> int outer(T t) {\n"
      "Inner<T> i; i.t = t; return i.get(); }\n"
      "struct S { int member; };\n"
      "int good() { S s; s.member = 1; return outer(s); }\n"
      "int bad() { return outer(1); }",
      {"--c++"});
  EXPECT_EQ(compiled.messages(), "2: error 156");
  const size_t member = compiled.log.find("instantiation of class \"Inner<int>\" at line 4");
  const size_t function = compiled.log.find("instantiation of function \"outer<int>\" at line 7");
  EXPECT_NE(member, std::string::npos) << compiled.log;
  EXPECT_NE(function, std::string::npos) << compiled.log;
  EXPECT_LT(member, function);
}

}  // namespace
}  // namespace fe::test
