// Names that stand for nothing, for something else, or for what they may not, each with its message.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

struct Case {
  std::string source, messages;
  Options options = {"--c++"};
};

void expectMessages(const std::vector<Case>& cases) {
  for (const auto& [source, messages, options] : cases)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

const Options strict = {"--c++", "--strict"}, host = {"--c++", "--opencl=0"},
              microsoft = {"--c++", "--microsoft"};

TEST(WrongNames, Qualified) {
  expectMessages({
      {"struct A {}; void g(int A::p) {}", "1: error 286"},
      {"void g(int ::p) {}", "1: error 284"},
      {"struct A {}; int A::;", "1: error 40"},
      {"void g(int operator+) {}", "1: error 505"},
      {"struct ::N* f();", "1: error 473"},
      {"struct A { int n; }; void f(struct A::n* p) {}", "1: error 474"},
      {"struct A {}; struct B : A::X {};", "1: error 1021"},
      {"struct B : ::X {};", "1: error 1022"},
      {"void f(int n) { n::~n(); }", "1: error 479; 1: error 627"},
      {"struct A; int f() { return A::x; }", "1: error 70"},
      {"struct A; int A::x;", "1: error 70", host},
      {"struct A; int A::f() { return 1; }", "1: error 70"},
      {"struct A { ~A(); }; void f(A* a) { a->~m(); }", "1: error 627"},
      {"struct A { ~A(); }; void f(A* a) { a->~int(); }", "1: error 825"},
      {"struct A { ~A(); }; struct B { ~B(); }; void f(A* a) { a->A::~B(); }", "1: error 480"},
      {"struct A { ~A(); }; struct B : A { ~B(); }; void f(B* b) { b->B::~A(); }", "1: error 904"},
      {"namespace M { struct N { int m; }; struct D : N {}; } int f(M::D d) { return d.N::m + d.D::m; }", ""},
      {"struct A { int f(); }; struct B : A { int g() { return A::__super::f(); } };", "1: error 1150",
       microsoft},
      {"int g() { return __super::f(); }", "1: error 1151", microsoft},
      {"struct A { int f(); }; struct B : A { int g() { return __super; } };", "1: error 1152", microsoft},
      {"struct A { int f(); }; struct B : A { int g() { return __super::h(); } };", "1: error 1149",
       microsoft},
      {"struct A { int f(); }; struct A2 { float f(float); };\n"
       "struct B : A, A2 { int g() { return __super::f() + __super::f(1.0f); } };",
       "", microsoft},
  });
}

TEST(WrongNames, WithAQualifierThatSaysNothing) {
  const std::string known = "namespace n { int f(int); ";
  expectMessages({
      {"namespace n { int n::f(int); }", "1: error 745"},
      {known + "int n::f(int); }", ""},
      {known + "int n::f(int); }", "1: error 759", strict},
      {known + "} int n::f(int i) { return i; }", "", strict},
      {known + "} namespace m { using namespace n; int m::f(int); }", "1: warning 1288"},
      {known + "} using namespace n; int ::f(int);", "1: warning 1375"},
      {known + "} using namespace n; struct S { friend int ::f(int); };", "1: warning 973"},
      {"int f(int); struct S { friend int ::f(int); };", "", strict},
      {"namespace n { template <class T> int f(T); template <class T> int n::f(T); }", "1: error 759",
       strict},
      {"namespace n { template <class T> int f(T); } template <class T> int n::f(T t) { return t; }", "",
       strict},
  });
}

TEST(WrongNames, BroughtByUsing) {
  const std::string base = "class A { int f(int); protected: int f(); int g(); int g(int); };\n";
  expectMessages({
      {base + "struct B : A { using A::f; };", "2: error 268"},
      {base + "struct B : A { using A::g; };", ""},
  });
}

TEST(WrongNames, OfVariablesKnownBehindTheirLoop) {
  const std::string source = "void f() { for (int i = 0; i < 2; ++i); int i = 1; (void)i; }";
  expectMessages({
      {source, "1: warning 1203", {"--c++", "--microsoft_version=1300"}},
      {source, "1: error 101", {"--c++", "--microsoft_version=1200"}},
      {source, "", {"--c++", "--microsoft_version=1310"}},
  });
}

TEST(WrongNames, InInlineDefinitions) {
  const Options c99 = {"--opencl=0"};
  const std::string before =
      "static int s; static const int c = 1; static int g(void) { return s + c; } "
      "int u(void) { s = 1; return g(); }\n";
  expectMessages({
      {before + "inline int f(void) { static int n; return c + ++n; }", "2: error 1033", c99},
      {before + "inline int f(void) { return g() + s; }", "2: error 1034; 2: error 1034", c99},
      {before + "inline int f(void) { return s; }\nextern int f(void);", "", c99},
      {before + "static inline int f(void) { return s; } int h(void) { return f(); }", "", c99},
      {before + "inline int f(void) { return s; }", "", {"--opencl=0", "--gcc89_inlining"}},
      {"static int g(void) { return 1; } inline int f(void) { return g(); }", "", {}},
      {"inline int f(void) { return 1; }\nint f(void) { return 2; }", "2: error 250", c99},
  });
}

TEST(WrongNames, OfTemplates) {
  expectMessages({
      {"struct A {}; A<int> f();", "1: error 522"},
      {"nothing<int> f();", "1: error 867"},
      {"int f(); f<int> g();", "1: error 897"},
      {"template <class T, class U> struct A {}; A<int, > f();", "1: error 899"},
      {"template <template <class> class T> struct A {}; template <class T, class U> struct B {}; A<B> f();",
       "1: error 1002"},
      {"template <template <class> class T> struct A {}; template <class T> struct B {}; void f(A<B> a) {}",
       ""},
      {"template <class T> struct A { template <class U> struct B {}; }; A<int>::template B<int> f();",
       "1: error 1142", strict},
      {"template <class T> struct A { int T; }; void f(A<int> a) {}", "1: error 499"},
      {"template <class T> struct A { struct T* p; }; struct S {}; void f(A<S> a) {}", "1: warning 797"},
      {"template <class T> struct A { struct T* p; }; struct S {}; void f(A<S> a) {}", "1: error 797",
       strict},
      {"template <class T> struct A { union T* p; }; struct S {}; void f(A<S> a) {}",
       "1: warning 797; 1: error 558"},
      {"struct S {}; typedef S T; struct T* f();", "1: error 1204"},
      {"struct S { void f(); template void f(); };", "1: warning 761; 1: error 488", microsoft},
      {"struct S { template <> int f() { return 1; } template <> int x = 1; };", "1: error 804; 1: error 804",
       microsoft},
  });
}

TEST(WrongNames, Inaccessible) {
  expectMessages({
      {"class A { A(int); }; void f() { A a(1); }", "1: error 333"},
      {"struct A { private: A& operator=(const A&); }; void f(A& a, A& b) { a = b; }", "1: error 333"},
      {"class A { struct T {}; }; A::T f();", "1: error 268"},
      {"class A { struct T {}; }; A::T f();", "1: warning 485", {"--cfront_2.1"}},
      {"struct A { static int f(); }; struct B : A {}; struct C : A {}; struct D : B, C {};\n"
       "int g(D d) { return d.f(); }",
       ""},
  });
}

// What a message calls a type is the type's name in the program.
TEST(WrongNames, TypesInMessagesAreTheProgramsOwn) {
  const std::string declarations = R"(
namespace N {
struct S { int a; struct I { int b; }; enum E { e }; typedef int T; };
template <class T> struct P { T t; struct Q { T q; }; };
template <class T, int n> struct V { T t[n]; };
template <template <class> class C, class T> struct M { C<T> c; };
namespace O { struct S { float f; }; }
extern constant int g;
}
struct S { char c; };
enum E { e };
template <E x> struct X { int x_; };
template <class T> struct Y { int a; };
template <class T, T x> struct Z { int a; };
template <class T, class U> struct same;
template <class T> struct same<T, T> { int ok; };
struct Other { int z; };
)";
  const char* const types[] = {
      "N::S",
      "S",
      "N::O::S",
      "N::S::I",
      "N::S::E",
      "N::P<N::P<S>>",
      "N::P<float4>::Q",
      "N::V<uchar, 3>",
      "N::M<N::P, int>",
      "N::P<N::S::T>",
      "const N::S",
      "N::P<int (*)[3]>",
      "N::P<global float4*>",
      "Y<constant int* const*>",
      "Y<int[3]>",
      "Y<int(int, char)>",
      "Y<void (*)(int, ...)>",
      "Y<int N::S::*>",
      "Y<int (N::S::*)(int) const>",
      "Y<const int&>",
      "Y<int&&>",
      "X<e>",
      "Y<unsigned long>",
      "Y<image2d_t>",
      "Y<volatile int* const>",
      "Y<int (*(*)(int))[2]>",
      "Y<const S[2]>",
      "Y<signed char>",
      "Y<bool>",
      "Z<bool, true>",
      "Z<char, '\\n'>",
      "Z<uchar, 'a'>",
      "Z<short, -3>",
      "Z<ulong, 5000000000>",
      "Z<N::S::E, N::S::e>",
      "Z<E, (E)7>",
      "Z<constant int*, &N::g>",
      "Z<constant int&, N::g>",
      "Z<int N::S::*, &N::S::a>",
  };
  for (const std::string type : types) {
    const std::string source = declarations + "void f(" + type + "* t) { Other other = t; }";
    const std::string log = compile(source, {"--c++11", "--relax"}).log;
    const std::string before = "convert from \"", behind = "\" to \"Other\"";
    const size_t start = log.find(before) + before.size(), end = log.find(behind);
    ASSERT_NE(end, std::string::npos) << type << log;
    const std::string shown = log.substr(start, end - start);
    const std::string check = "int g() { same<" + shown + ", " + type + "*> s; s.ok = 1; return s.ok; }";
    EXPECT_EQ(compile(declarations + check, {"--c++11", "--relax"}).messages(), "") << type << shown;
  }
}

TEST(WrongNames, ConstantsInMessagesAreWrittenAsInPrograms) {
  const std::string declarations =
      "struct S { enum E { a, b }; int m; }; namespace N { int g; } template <class T, T x> struct Z {}; ";
  const std::pair<const char*, const char*> arguments[] = {
      {"bool, 1", "bool, true"},
      {"char, 97", "char, 'a'"},
      {"S::E, (S::E)1", "S::E, S::b"},
      {"S::E, (S::E)7", "S::E, (S::E)7"},
      {"int&, N::g", "int &, N::g"},
      {"int*, &N::g", "int *, &N::g"},
      {"int S::*, &S::m", "int S::*, &S::m"},
  };
  for (const auto& [written, shown] : arguments) {
    const std::string log =
        compile(declarations + "int i = Z<" + written + ">();", {"--c++", "--opencl=0"}).log;
    EXPECT_NE(log.find("\"Z<" + std::string(shown) + ">\""), std::string::npos) << written << log;
  }
}

TEST(WrongNames, DeclaredAgain) {
  expectMessages({
      {"int f(int n) { if (int i = n) { int i = 2; return i; } return 0; }", "1: error 707"},
      {"int f(int n) { for (int i = 0; i < n; ++i) { int i = 2; n -= i; } return n; }", "1: error 782",
       strict},
      {"int f(int n) { for (int i = 0; i < n; ++i) { int i = 2; n -= i; } return n; }", ""},
      {"int f(int a) try { return a; } catch (int a) { return a; }", "1: warning 1206", host},
      {"int f(int a) { try { return a; } catch (int b) { int b = 1; return b; } }", "1: warning 1213", host},
      {"int f(a) int a; { int a = 1; return a; }", "1: error 463", {"--old_c"}},
      {"int f(int n) {\nint i = 5; { for (int i = 0; i < n; ++i);\nn += i; } return n + i; }",
       "3: warning 783"},
      {"int f(int n) { int i = 5; for (int i = 0; i < n; ++i); return n + i; }", ""},
  });
}

// A lookup passes by what can't stand where the name does.
TEST(WrongNames, OfAnotherKindHideNothing) {
  const std::string classes = "struct A { enum { x = 4 }; }; namespace N { int y; }\n";
  expectMessages({
      {classes + "int f(int A) { int N = 3; return A::x + N::y + A + N; }", "", host},
      {classes + "void f() { int A = 1; struct B : A { int b; } b = {}; b.b = A; (void)b; }", "2: error 288",
       host},
      {classes + "int f() { int N = 3; using namespace N; namespace M = N; return y + M::y + N; }", "", host},
      {classes + "namespace Q { typedef int A; int a[A::x]; }", "", host},
      {classes + "namespace Q { typedef int A; int a[A::x]; }",
       "2: error 279",
       {"--c++", "--strict", "--opencl=0"}},
      {"struct C { C(); C(int); }; void f() { C::C c(1); } struct D : C { D() : C::C(1) {} };", "", host},
      {"struct A { int a; }; typedef A T; struct T* p;", "1: error 1204", host},
      {"typedef enum { e } T; enum T t;", "", {"--c++", "--opencl=0", "--gnu_version=30300"}},
      {"struct s { int a; }; void f(union s* p) { (void)p; }",
       "1: warning 234",
       {"--c89", "--no_gcc", "--opencl=0"}},
  });
}

TEST(WrongNames, OfTagsAndOthersInOneScope) {
  expectMessages({
      {"struct S {}; static union { int S, T; }; int f() { return S + T; }", "", host},
      {"struct s { int a; }; int s(int); int t(); struct t { int b; };", "", host},
      {"typedef int A; struct A {};", "1: error 259", host},
      {"struct A {}; typedef A A; typedef struct B {} B;", "", host},
      {"struct A {}; namespace A {}", "1: error 101", host},
      {"struct A {}; namespace A {}", "", {"--c++", "--opencl=0", "--gnu_version=40200"}},
      {"template <class T> struct A {}; struct A {};", "1: error 101", host},
  });
}

// A member is named by way of a class, and each step to its own class can take access away.
TEST(WrongNames, InaccessibleByWayOfAClass) {
  const std::string bases =
      "struct B { int x; static int s; typedef int T; }; class D : private B {}; struct E : D {};\n";
  const std::string kept = "class A { protected: A(); int x; }; struct B : A { int f(A* a, B* b); };\n";
  expectMessages({
      {bases + "int f(D& d) { return d.x; }", "2: error 268", host},
      {bases + "int f() { return D::s; }", "2: error 268", host},
      {bases + "D::T t;", "2: error 268", host},
      {"class A { struct N { void f(); static int s; }; }; void A::N::f() { s = 1; } int A::N::s;\n"
       "int f() { return A::N::s; }",
       "2: error 268", host},
      {bases + "struct F : E { int f() { return x; } };", "2: error 268", host},
      {bases + "struct F : E { B* b; };", "2: error 268", host},
      {bases + "struct F : E { ::B* b; int f() { return b->x; } };", "", host},
      {"struct V { int x; }; struct A : private virtual V {}; struct B : virtual V {}; struct C : A, B {};\n"
       "int f(C& c) { return c.x; }",
       "", host},
      {"struct B { int x; }; class D : protected B {}; struct E : D { int f(D& d, E& e) {\nreturn e.x "
       "+\nd.x; } };",
       "3: error 413", host},
      {kept + "int B::f(A* a, B* b) { return b->x; }", "", host},
      {kept + "int B::f(A* a, B* b) { return a->x; }", "2: error 413", host},
      {kept + "int B::f(A* a, B* b) { A c; return x; }", "2: error 413", host},
      {"class A { int x; template <class T> friend class S; };\n"
       "template <class T> struct S { int f(T& t) { return t.x; } }; int f(A& a) { S<A> s; return s.f(a); }",
       "", host},
  });
}

// Messages name a member with its class, and a constructor without a type.
TEST(WrongNames, AreShownWithTheirScopes) {
  const std::string source =
      "namespace N { class A { A(int); int x; static int s; }; }\n"
      "int f(N::A& a) { N::A b(1); return a.x + a.s; }";
  const std::string log = compile(source, host).log;
  for (const std::string shown : {"\"N::A::A(int)\" (declared", "member \"N::A::x\"", "member \"N::A::s\""})
    EXPECT_NE(log.find(shown), std::string::npos) << shown << '\n' << log;
}

TEST(WrongNames, OfFriends) {
  const std::string use = "class C { int f(N::D* d) { return d->p; } };";
  const std::string in_namespace = "class C; namespace N { class D { friend class C; int p; }; }\n" + use;
  const std::string nominated =
      "namespace M { class C; } using namespace M; namespace N { using namespace M; class D "
      "{ friend class C; int p; }; }\nnamespace M { " +
      use + " }";
  expectMessages({
      {in_namespace, "2: error 268", host},
      {in_namespace, "", {"--c++", "--opencl=0", "--gnu_version=30400"}},
      {in_namespace, "", microsoft},
      {"struct C { enum E { e }; friend int f(E) { return 1; } }; int g(C::E e) { return f(e); }", "", host},
      {"struct B { friend int f(B&) { return 1; } }; struct D : B {}; int g(D& d) { return f(d); }", "",
       host},
  });
}

// GNU C++ takes a namespace for a part of the one that uses it strongly.
TEST(WrongNames, InPartsOfNamespaces) {
  const std::string strong =
      "namespace D { struct S {}; int f(int); }\n"
      "namespace N { using namespace D __attribute__((strong)); int f(char*); int g(D::S); }\n";
  expectMessages({
      {strong + "int h(D::S s) { return N::f(3) + g(s); }", "", host},
      {"namespace D { int f(int); } namespace N { using namespace D; int f(char*); } int h() { return "
       "N::f(3); }",
       "1: error 170", host},
      {"namespace D {} void f() { using namespace D __attribute__((strong)); }", "1: error 1303", host},
  });
}

TEST(WrongNames, OfConversionsAndDestructors) {
  expectMessages({
      {"struct S { typedef int I; operator I*(); }; int* f(S& s) { return s.operator int*(); }", "", host},
      {"typedef int I; void f(I* p) { p->~I(); p->I::~I(); }", "", host},
  });
}

TEST(WrongNames, OfWhatShouldNotBeUsed) {
  const std::string old = "__attribute__((deprecated)) ";
  const Options cpp11 = {"--c++11", "--opencl=0"};
  expectMessages({
      {"int f() " + old + "; struct " + old + "S { S* p; int g() { return f(); } };", "", host},
      {"int f() " + old + "; int g() { return f(); }", "1: warning 1218", host},
      {"__declspec(deprecated(\"use g\")) int f(); int g() { return f(); }", "1: warning 1447", microsoft},
      {"struct S { S() = delete; S(const S&) = delete; S(int); }; void f() { S a; }", "1: error 1793", cpp11},
      {"struct S { S() = delete; S(const S&) = delete; S(int); }; void f() { S a = 1; }", "1: warning 1818",
       cpp11},
      {"struct S { S(int); S(S&&); S(const S&) = delete; }; S f() { return S(1); }", "", cpp11},
  });
}

// A handler takes what converts to its parameter, so that a later one may get nothing.
TEST(WrongNames, OfHandlersThatGetNothing) {
  const std::string classes =
      "struct A {}; struct B : A {}; struct C : private A {}; void g();\nvoid f() { try { g(); }\n";
  expectMessages({
      {classes + "catch (A&) {}\ncatch (B&) {} }", "4: warning 536", host},
      {classes + "catch (A*) {}\ncatch (B*) {} }", "4: warning 536", host},
      {classes + "catch (const void*) {}\ncatch (B*) {} }", "4: warning 536", host},
      {classes + "catch (B*) {}\ncatch (A*) {}\ncatch (const A*) {}\ncatch (C&) {} }", "", host},
      {classes + "catch (A&) {}\ncatch (C&) {} }", "", host},
      {classes + "catch (...) {}\ncatch (int) {} }", "4: error 535", host},
  });
}

TEST(WrongNames, NeverDefined) {
  expectMessages({
      {"inline int f(); int g() { return f(); }", "1: warning 824"},
      {"inline int f(); int g() { return f(); }", "1: error 824", strict},
      {"int f() { struct L { int g(); } l; return l.g(); }", "1: error 332"},
      {"struct A { inline int g(); }; int f(A a) { return a.g(); }", "1: warning 114"},
      {"extern inline int f(void);", "1: error 1055", {"--strict"}},
      {"namespace { extern int x; struct S { static int s; }; } int f() { return x +\nS::s; }",
       "1: error 114; 1: error 114", host},
      {"namespace { struct S { void f(); void g(); }; } void f(S* s) { s->f(); }", "1: warning 180", host},
      {"const int x = 1; static const int y = 2;", "1: warning 180; 1: warning 180", host},
  });
}

}  // namespace
}  // namespace fe::test
