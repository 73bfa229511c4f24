// What C++ has of its own: names, scopes, and tokens that are scanned again.
#include <gtest/gtest.h>

#include "frontend/diag/error_trap.h"
#include "frontend/expr/expr.h"
#include "frontend/fixture.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/token_stream.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"

namespace fe::test {
namespace {

Compiled compileCplusplus(const std::string& source, const std::function<void()>& inspect = {}) {
  return compile(source, {"--c++", "--diag_suppress=2326"}, inspect);
}

TEST(Cplusplus, FindsNamesInItsOwnWay) {
  const std::pair<std::string, std::string> cases[] = {
      {"struct S { int a; }; int f(S s) { return s.a; }", ""},
      // A function hides the tag of its scope, and an inner tag the outer function.
      {"struct S { int a; }; int S(int i) { return i; } int f() { struct S s = {1}; return S(s.a); }", ""},
      {"int S(int i) { return i; } int f() { struct S { int a; }; S s = {1}; return s.a; }", ""},
      {"struct S { struct T { int a; } t; enum E { e = 3 }; int b; }; int f() { S::T t = {S::e}; return t.a; "
       "}",
       ""},
      {"struct S { struct T { int a; } t; };\nT t;", "2: error 20"},
      {"int i(int); int f(int i) { return ::i(i); }", ""},
      {"int x(); int f() { return x::y; }", "1: error 279"},
      {"bool a = true;", "1: error 2325"},
      {"typedef int t[sizeof(true) == 4 && true + true == 2 && not false ? 1 : -1];", ""},
      {"#if true && !false && __cplusplus\nint f(private int* p) { return *p; }\n#endif\nint g() { return "
       "f(0); }",
       ""},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compileCplusplus(source).messages(), messages) << source;
  // These words are nobody's in C.
  EXPECT_EQ(compile("int class, new, this, not; int f(int i) { return i ? 1 :-1; }").messages(),
            compile("int a, b, c, d; int f(int i) { return i ? 1 :-1; }").messages());
}

TEST(Cplusplus, OverloadsFunctions) {
  const std::pair<std::string, std::string> cases[] = {
      {"int f(int); float f(float); int f(int, int); int f(int a) { return a; } int f(int);\n"
       "float g(float x) { return f(x) + f(1) + f(1, 2); }",
       ""},
      // The declaration in the block means the function of the file.
      {"int g() { int f(int); int f(char); return f(1); }\nint f(int a) { return a; } int f(int) { return 1; "
       "}",
       "2: error 250"},
      {"int f(int);\nfloat f(int);", "2: error 314"},
      {"int f(int a) { return a; }\nint f(int b) { return b; }", "2: error 250"},
      {"int f(); int g() { return f(1); }", "1: error 142"},
      {"int f() { return g(); }", "1: error 20"},
      {"namespace a { kernel void k(global int* p) {} }\nkernel void k(global float* p) {}", "2: error 341"},
      {"extern \"C\" { kernel void k(global int* p) {} }\nkernel void k(global float* p) {}", "2: error 341"},
      // A default argument knows no parameters, not even instead of a global of the name.
      {"constant int a = 1;\nint f(int a, int b = a);", "2: error 414"},
      {"constant int a = 1; struct S { int a; }; int f(int a, int b = sizeof(S().a));", ""},
      {"__attribute__((noinline)) int f(int x);\ninline int f(int x) { return x; }", "2: warning 1628"},
      {"__attribute__((noinline))\n__attribute__((always_inline)) int f(int x) { return x; }",
       "2: warning 1628"},
      {"__attribute__((overloadable)) int f(int a) { return a; }", "1: warning 1100"},
      // Of a builtin's name, the overloads with other parameters stay.
      {"struct S { int a; }; int max(S a, S b) { return max(a.a, b.a); }", ""},
      {"int max(int a, int b) { return 1; } float f(float x) { return max(x, x) + max(1, 2); }", ""},
      // The best of two may not be better than a third, in whatever order they stand.
      {"template <class T> int f(T&); template <class T, int n> int f(const T (&)[n]); template <class T> "
       "int "
       "f(T*);\nint g() { int a[3]; return f(a); }",
       "2: error 311"},
      {"template <class T> int f(T*); template <class T> int f(T&); template <class T, int n> int f(const T "
       "(&)[n]);\nint g() { int a[3]; return f(a); }",
       "2: error 311"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compileCplusplus(source).messages(), messages) << source;
}

TEST(Cplusplus, LooksInNamespaces) {
  const std::string program = R"(
namespace a {
int f(int x) { return x + 1; }
namespace b { int f(float); struct S { int v; }; enum E { e = 7 }; typedef int I; const int N = 3; }
int g(int x) { return f(x) + b::f(1.0f) + b::N; }
}
namespace a { namespace b { int f(float y) { return y * 2 + N; } } int h(int); }
namespace c = a::b;
namespace { int hidden(int i) { return i; } }
int a::h(int x) { return f(x) * hidden(10); }
using a::g;
)";
  const std::pair<std::string, std::string> cases[] = {
      {"int t() { using c::e; struct a::b::S s = {e}; c::S r = s; return r.v + g(1) + a::h(hidden(2)); }",
       ""},
      // Two functions of one name are overloads, wherever they come from.
      {"using namespace a; int t() { using namespace c; I i[N]; i[0] = 1; return f(i[0]) + f(1.0f); }", ""},
      {"int f(char c) { return c; } using a::f; int t() { return f('a') + f(1); }", ""},
      // An inner name hides the outer ones, also those of a nominated namespace.
      {"namespace d { using namespace a; int f(int, int); int t() { return f(1); } }", "12: error 168"},
      {"namespace x { int v(int); }\nnamespace y { float v(int); }\nusing namespace x; using namespace y;\n"
       "int t() { return v(1); }",
       "15: error 311"},
      {"namespace x { struct v {}; } namespace y { int v(int); }\nusing namespace x; using namespace y;\n"
       "int t() { return v(1); }",
       "14: error 269"},
      {"namespace x { int u(); } namespace y { using namespace x; } namespace x { using namespace y; }\n"
       "int t() { return x::u() + y::u() + y::v; }",
       "13: error 135"},
      {"int a::y(int i) { return i; }", "12: error 745"},
      {"int a::f(float x) { return x; }", "12: error 150"},
      {"int a::b::f(int x) { return x; }", "12: error 150"},
      {"int ::y(int i) { return i; }", "12: error 285"},
      {"void t() { namespace n { int u() { return 1; } } int i = 1; (void)i; }", "12: error 727"},
      {"namespace a = c;", "12: error 101"},
      {"using namespace g;", "12: error 728"},
      {"using a::nothing;", "12: error 135"},
      {"using f;", "12: error 730"},
      {"using a::b;", "12: error 731"},
      {"int g(int x) { return x; }", "12: error 737"},
      {"extern \"Q\" int q(int);", "12: error 339"},
      {"extern \"C\" { int q(int); }\nextern \"C\" int q(int i) { return i; } int q(int, int); int t() { "
       "return "
       "q(q(1), 1); }",
       ""},
      {"int q(int);\nextern \"C\" int q(int);", "13: error 340"},
      {"namespace {\n", "12: error 67"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compileCplusplus(program + source).messages(), messages) << source;
}

TEST(Cplusplus, ReportsWrongNames) {
  const std::string program = R"(
namespace n { int f(int); struct S { int a; enum { e }; int g(); }; }
namespace m { struct S { int a; }; enum { N = 1 }; }
namespace both { using namespace n; using namespace m; }
struct A { int a; int h(); };
class B { int h(int); struct Q {}; enum { e }; public: int b; };
struct C : A, B {};
struct D : private A {};
)";
  const std::pair<std::string, std::string> cases[] = {
      {"int t() { return n::h(1); }", "9: error 135"},
      {"int t() { return ::f(1); }", "9: error 285"},
      {"int t() { return o::f(1); }", "9: error 279"},
      {"int t() { return n::f::g(1); }", "9: error 279"},
      {"int t() { return n::; }", "9: error 40"},
      {"int t() { return n; }", "9: error 731"},
      {"int t() { return n(1); }", "9: error 731"},
      {"int t() { n x; return 1; }", "9: error 760"},
      {"int t() { return both::N; }", ""},
      {"int t(both::S s) { return 1; }", "9: error 269"},
      {"using namespace n; using namespace m; int t() { S s; return 1; }", "9: error 269"},
      {"using namespace n; int t(S s) { return s.a + s.n::S::a + s.S::e; }", ""},
      {"namespace o { int S(); } using namespace n; using namespace o; S t();", "9: error 269"},
      {"struct P { typedef int T; }; struct Q { typedef float T; }; struct R : P, Q {};\n"
       "template <class X> int u() {\ntypename X::T x = 1; return x; } int t() { return u<P>() + u<R>(); }",
       "11: error 269"},
      {"template <class T> struct P {}; template <class X> int u() { typename X::P p; return sizeof p; }\n"
       "int t() { return u<P<int> >(); }",
       ""},
      {"int t(n::S s) { return s.A::a; }", "9: error 247"},
      {"int t(n::S s) { return s.m::N; }", "9: error 247"},
      {"int t(n::S s) { return s.o::a; }", "9: error 279"},
      {"int t(n::S s) { return s.b; }", "9: error 135"},
      {"int t() { return A::a; }", "9: error 248"},
      {"int t(C c) { return c.a + c.b + c.A::h(); }", ""},
      {"int t(C c) { return c.h(); }", "9: error 269"},
      {"int t(D d) { return d.a; }", "9: error 268"},
      {"int t(B b) { return b.h(1); }", "9: error 268"},
      {"B::Q t();", "9: error 268"},
      {"int t() { return B::e; }", "9: error 268"},
      {"int A::i() { return 1; }", "9: error 745"},
      // A class may use what it has inherited only in its own objects.
      {"struct P { protected: int a; int f(); int f(int); static int s(); }; struct Q : P { int t(Q q) {\n"
       "return a + q.a + f() + f(1) + q.f(1) + P::f() + this->P::f(1) + q.P::a + P::s(); } };",
       ""},
      {"struct P { protected: int a; }; struct Q : P { int t(P p) { return p.a; } };", "9: error 413"},
      {"struct P { protected: int f(); int f(int); }; struct Q : P { int t(P p) { return p.f(1); } };",
       "9: error 413"},
      {"struct P { protected: int f(); }; struct R : P {}; struct Q : P { int t(R r) { return r.f(); } };",
       "9: error 413"},
      {"struct P { protected: int a; }; struct Q : P { friend int t(P p, Q q); };\n"
       "int t(P p, Q q) { return q.P::a +\np.a; } int u(Q q) {\nreturn q.P::a; }",
       "11: error 413; 12: error 268"},
      {"struct n::T { int a; };", "9: error 745"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compileCplusplus(program + source).messages(), messages) << source;
}

// In messages, with the scopes that lead there.
TEST(Cplusplus, TellsTypesAndValuesAsAProgramWritesThem) {
  const std::string declarations = R"(
namespace N {
struct A { int m; int f(); enum E { e }; };
enum class F { x, y };
int v;
int g(int);
}
template <int N::A::*, int (N::A::*)()> struct Members {};
template <int*, int&, int (*)(int)> struct Places {};
template <N::A::E, N::F, bool, char, unsigned char, int> struct Values {};
)";
  const std::pair<std::string, std::string> cases[] = {
      {"Members<&N::A::m, &N::A::f> a;", "Members<&N::A::m, &N::A::f>"},
      {"Places<&N::v, N::v, N::g> a;", "Places<&N::v, N::v, N::g>"},
      {"Values<N::A::e, N::F::y, true, 'a', '\\n', 'b'> a;",
       "Values<N::A::e, N::F::y, true, 'a', (uchar)'\\n', 98>"},
      {"Values<(N::A::E)7, N::F::x, false, '\\'', 0, 0> a;",
       "Values<(N::A::E)7, N::F::x, false, '\\'', (uchar)'\\000', 0>"},
      {"auto a = [](int i, char* p) { return i; };", "lambda [](int, char *)->int"},
      {"auto a = []() mutable -> float { return 1; };", "lambda []() mutable->float"},
      {"decltype(nullptr) a;", "std::nullptr_t"},
      {"struct { int i; } a;", "struct <unnamed>"},
  };
  for (const auto& [declaration, text] : cases) {
    const Compiled result =
        compile(declarations + "void t() { " + declaration + "\nint b = a; }",
                {"--c++", "--c++11", "--opencl=0", "--no_wrap_diagnostics", "--no_warnings"});
    EXPECT_NE(result.log.find("\"" + text + "\""), std::string::npos) << result.log;
  }
}

// Each level names the one below twice, so whoever follows every way takes 2^40 steps.
TEST(Cplusplus, SearchesWhatIsDoubledOnce) {
  std::string namespaces = "namespace a0 {} namespace b0 {}\n", classes = "struct a0 {}; struct b0 {};\n";
  std::string type = "typedef P<int, int> t0;\n";
  for (int level = 1; level <= 40; ++level) {
    const std::string here = std::to_string(level), below = std::to_string(level - 1);
    for (const std::string side : {"a", "b"}) {
      namespaces += "namespace " + side + here + " { using namespace a" + below + "; using namespace b" +
                    below + "; }\n";
      classes += "struct " + side + here + " : a" + below + ", b" + below + " {};\n";
    }
    type += "typedef P<t" + below + ", t" + below + "> t" + here + ";\n";
  }
  const std::string pair = "template <class T, class U> struct P {};\n" + type;
  const std::pair<std::string, std::string> cases[] = {
      {namespaces + "int t() { return a40::x; }", "82: error 135"},
      {namespaces + "using namespace a40; int t() { return x; }", "82: error 20"},
      {pair + "int t(t40 *p) { return f(p); }", "43: error 20"},
      {pair + "int t(t40 *p) { return p; }", "43: error 120"},
      {pair + "int f(t40 *p) { return 1; } int t(t40 *p) { return f(p); }", "43: error 1154"},
  };
  for (const auto& [source, messages] : cases) EXPECT_EQ(compileCplusplus(source).messages(), messages);
  // An object would have 2^40 parts.
  const std::string messages = compileCplusplus(classes + "int t(a40 *p) { return p->x; }").messages();
  EXPECT_EQ(messages.substr(0, 15), "18: error 103; ");
  EXPECT_EQ(messages.substr(messages.rfind(';')), "; 82: error 135");
}

TEST(Cplusplus, KeepsAddressSpacesApart) {
  const std::string parameters = R"(
struct A { int a; }; struct B : A { int b; }; int f(local int *); int h(local int &);
int t(int q, global int *g, local int *l, constant int *c, int *p, global B *gb, global A *ga, local A *la) {
)";
  const std::pair<std::string, std::string> cases[] = {
      {"return *(q ? g : c);", "4: error 42"},
      {"return *(q ? g : p);", "4: error 42"},
      {"return (q ? gb : la)->a;", "4: error 42"},
      {"return *(q ? g : 0) + (q ? gb : ga)->a + (q ? *g : *l);", ""},
      {"return g == l;", "4: error 42"},
      {"return *(local int *)g;", "4: error 174"},
      {"return ((local A *)gb)->a;", "4: error 174"},
      {"return *static_cast<local int *>(g);", "4: error 174"},
      {"return *reinterpret_cast<local int *>(g);", "4: error 174"},
      {"return *const_cast<local int *>(g);", "4: error 174"},
      {"return reinterpret_cast<local int &>(*g);", "4: error 174"},
      {"return ((global A *)gb)->a + static_cast<global B *>(ga)->b;", ""},
      {"return f(g);", "4: error 170"},
      {"return h(*g);", "4: error 436"},
      {"la = gb; return la->a;", "4: error 516"},
  };
  for (const auto& [body, messages] : cases)
    EXPECT_EQ(compileCplusplus(parameters + body + "}").messages(), messages) << body;
}

TEST(Cplusplus, ChecksStatements) {
  const std::pair<std::string, std::string> cases[] = {
      {"int f(int i) { if (i) int j = 1; switch (i) { case 1: int k = 2; return k; } return i; }", ""},
      {"struct S { int a; }; int f(int i, S s) {\nif (i) goto l; S t = s; l: return i; }",
       "2: warning 2344; 2: error 549"},
      {"void g() {} void f() { return g(); }", ""},
      {"int& f(int a, int b) {\nreturn a < b ? b : a; }\nint& g(int a) { return ++a; }\n"
       "int& h(int a, int b) { return (b, a); }",
       "2: warning 839; 3: warning 839; 4: warning 839"},
      {"struct A { int a; }; struct B : A {}; A* f() { B b;\nreturn &b; }", "2: warning 1059"},
      {"struct A { int a; }; struct B : A {}; A* f(B* b) { return b; }\n"
       "int& g(int& a, int* b) { return a < *b ? ++*b : (b = 0, a); }",
       ""},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compile(source, {"--c++", "--diag_suppress=177,180"}).messages(), messages) << source;
}

TEST(Cplusplus, DeclaresInConditions) {
  const std::pair<std::string, std::string> cases[] = {
      {"int f(int i) { if (int j = i) return j; else return j + 1; }", ""},
      {"int f(int i) { if (int j = i) return j;\nreturn j; }", "2: error 20"},
      {"int f(int i) { if (int j) return j; return 2; }", "1: error 705; 1: warning 552"},
      {"int f(int i) { if (int j = i) return 1; return 2; }", ""},
      {"int f(int i) { if (int j[2] = {1}) return 1; return 2; }", "1: error 704"},
      {"int f(int i) { if (int = 2) return 1; return 2; }", "1: error 706"},
      {"int f(int i) { if (struct S { int a; } *p = 0) return 1; return 2; }", "1: error 258"},
      {"int f(int i) { do i--; while (int j = i); return i; }", "1: error 257"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compileCplusplus(source).messages(), messages) << source;
}

a_token_cache tokensOf(std::string_view text) {
  a_token_cache cache;
  for (const a_pp_token& token : tokenize(text, {})) cache.push_back(convert_directive_token(token));
  return cache;
}

TEST(Cplusplus, ScansKeptTokensAgain) {
  bool inspected = false;
  compileCplusplus("", [&] {
    inspected = true;
    const a_token_cache tokens = tokensOf("{ f ( ] ) [ 2 + 3 ] } g , ( h , 4 ) ; i");
    const a_token_replay outer(tokens);
    const a_token_span braces = skip_bracketed_tokens();
    EXPECT_EQ(spell_tokens(braces).substr(0, 1), "{");
    EXPECT_TRUE(curr_token_is_identifier_string("g"));
    const a_token_span rest = skip_tokens_before({tok_semicolon});
    EXPECT_EQ(curr_token, tok_semicolon);
    EXPECT_EQ(next_token(), tok_identifier);

    for (int round = 0; round < 2; ++round) {
      const a_token_replay again(rest);
      EXPECT_TRUE(curr_token_is_identifier_string("g"));
      get_token();
      const size_t start = curr_token_place();
      get_token();
      EXPECT_EQ(skip_bracketed_tokens().end - start, 6u);
      EXPECT_EQ(curr_token, tok_end_of_source);
      EXPECT_EQ(get_token(), tok_end_of_source);
    }
    EXPECT_EQ(curr_token, tok_semicolon);
    EXPECT_EQ(get_token(), tok_identifier);
  });
  EXPECT_TRUE(inspected);
}

TEST(Cplusplus, TrapsErrors) {
  const Compiled result = compileCplusplus("", [] {
    const a_token_cache wrong = tokensOf("1 +"), right = tokensOf("1 + 2");
    const auto failsToScan = [](const a_token_cache& tokens) {
      const a_token_replay replay(tokens);
      const an_error_trap trap;
      scan_integral_constant_expression();
      return trap.has_caught();
    };
    EXPECT_TRUE(failsToScan(wrong));
    EXPECT_FALSE(failsToScan(right));
  });
  EXPECT_EQ(result.log, "");
  EXPECT_EQ(result.status, exit_compiled);
}

TEST(Cplusplus, ReopensScopes) {
  compileCplusplus("struct S { struct T { int a; } t; int b; };", [] {
    const auto finds = [](std::string_view name) {
      a_locator locator = make_locator(name);
      return normal_id_lookup(locator) != nullptr;
    };
    const a_scope* outer = type_name_lookup(find_symbol_header("S"))->type->assoc_scope;
    a_scope* inner = find_in_member_table(outer, find_symbol_header("T"), true)->type->assoc_scope;
    EXPECT_FALSE(finds("a") || finds("b") || finds("T"));
    const int depth = depth_scope_stack;
    reopen_scope(inner);
    EXPECT_TRUE(finds("a") && finds("b") && finds("T") && finds("S"));
    pop_scopes_down_to(depth);
    EXPECT_FALSE(finds("a") || finds("b") || finds("T"));
  });
}

TEST(Cplusplus, TemplatesTakePointersToAPrivateAddressSpace) {
  EXPECT_EQ(
      compile(
          "template <class T> T sum(T* p) { return p[0] + p[1]; } template <class T> T one(const T& x) { "
          "return x; } kernel void k(global int* o) { int a[2] = {3, 4}; *o = sum(a) + one(a[1]) + one(5); }",
          {"--c++", "--enable-pvt-space"})
          .messages(),
      "");
}

// Nobody knows which function the call takes before there is a U.
TEST(Cplusplus, UnusedTemplatesMayAssertWithPointersToFunctions) {
  const std::string source = R"(
    template <class T> struct Is { enum { value = 0 }; };
    template <bool> struct If { typedef int type; };
    template <> struct If<true> { typedef void* type; };
    template <class P> short test(void (*)(P), typename If<P::value>::type);
    template <class P> char test(void (*)(P), typename If<!P::value>::type);
    template <class T> struct Outer { template <class U> struct Inner {
      typedef U type; enum { size = sizeof(test((void (*)(Is<type>))0, 1)) }; }; };
    kernel void k(global int* o) {)";
  EXPECT_EQ(compile(source + "}", {"--c++", "--relax"}).messages(), "");
  EXPECT_EQ(compile(source + "int two[Outer<int>::Inner<int>::size == 2 ? 1 : -1]; }",
                    {"--c++", "--relax", "--no_warnings"})
                .messages(),
            "");
}

// Libraries look so at functors. Such a pointer can't be declared.
TEST(Cplusplus, PointersToFunctionsMayBeArgumentsOfTemplates) {
  const std::string traits =
      "template <class F> struct arity; template <class C, class R, class... A> struct arity<R (C::*)(A...) "
      "const> "
      "{ enum { n = sizeof...(A) }; }; template <class R, class... A> struct arity<R (*)(A...)> { enum { n = "
      "sizeof...(A) }; }; struct Add { int operator()(int a, int b) const { return a + b; } };\n";
  const std::pair<const char*, const char*> cases[] = {
      {"int two[arity<decltype(&Add::operator())>::n == 2 ? 1 : -1];", ""},
      {"int one[arity<int (*)(char)>::n == 1 ? 1 : -1];", ""},
      {"int (*f)(int);", "2: error 2399"},
  };
  for (const auto& [declaration, messages] : cases)
    EXPECT_EQ(compile(traits + "kernel void k(global int* o) { " + declaration + " }",
                      {"--c++", "--c++11", "--no_warnings"})
                  .messages(),
              messages)
        << declaration;
}

}  // namespace
}  // namespace fe::test
