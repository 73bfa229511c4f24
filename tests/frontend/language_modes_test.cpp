// Which language the options choose. Each program is one that a mode takes and another refuses.
#include <gtest/gtest.h>

#include <tuple>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

struct Case {
  std::string source;
  Options taking, refusing;
  std::string messages;  // of the mode that refuses; empty: any
};

void expectDifferences(const std::vector<Case>& cases) {
  for (const auto& [source, taking, refusing, messages] : cases) {
    const Compiled taken = compile(source, taking), refused = compile(source, refusing);
    EXPECT_EQ(taken.status, exit_compiled) << source << '\n' << taken.log;
    EXPECT_NE(refused.status, exit_compiled) << source;
    if (!messages.empty()) {
      EXPECT_EQ(refused.messages(), messages) << source;
    }
  }
}

TEST(LanguageModes, StrictCHasNoExtensions) {
  expectDifferences({
      {"int typeof(int asm) { return asm; }", {"--strict"}, {}, ""},
      {"struct S { int a[0]; };", {}, {"--strict"}, "1: error 94"},
      {"struct S {};", {}, {"--strict"}, "1: error 172"},
      {"int f(int a) { return ({ a; }); }", {}, {"--strict"}, "1: error 29"},
      {"int f(int a) { return a ?: 1; }", {}, {"--strict"}, "1: error 29"},
      {"int f(int a) { switch (a) { case 1 ... 3: return 1; } return 0; }", {}, {"--strict"}, ""},
      {"int f(void* a) { return a + 1 != a; }", {}, {"--strict"}, "1: error 855"},
      {"int f(int a$) { return a$; }", {"--strict", "--dollar"}, {"--strict"}, ""},
      {"#define F(a...) a\nint f();", {}, {"--strict"}, ""},
      {"int f();;", {}, {"--strict"}, "1: error 384"},
      {"struct S { int a; }; int f(void* p) { return new (p) S->a; }",
       {"--c++"},
       {"--c++", "--strict"},
       "1: error 1365"},
      {"", {"--strict_warnings"}, {"--strict"}, "0: error 96"},
  });
}

TEST(LanguageModes, C89LacksWhatC99Brought) {
  expectDifferences({
      {"int f(int restrict, int inline) { return restrict + inline; }", {"--c89", "--strict"}, {"--c89"}, ""},
      {"int f(int a) { a = 2; int b = a; return b; }", {"--c89"}, {"--c89", "--strict"}, "1: error 271"},
      {"int f(int n) { for (int i = 0; i < n; ++i) n--; return n; }", {}, {"--c89"}, ""},
      {"int f(); // b", {"--c89"}, {"--c89", "--strict"}, ""},
      {"float f() { return 0x1p3f; }", {"--c89"}, {"--c89", "--strict"}, "1: error 1316"},
      {"struct S { int a, b; }; int f() { struct S s = { .b = 1 }; return s.a; }",
       {"--c89"},
       {"--c89", "--strict"},
       "1: error 29"},
      {"struct S { int a; }; int f() { return ((struct S){1}).a; }", {"--c89"}, {"--c89", "--strict"}, ""},
      {"#define F(...) __VA_ARGS__\nint f();", {"--c89"}, {"--c89", "--strict"}, ""},
  });
}

TEST(LanguageModes, OldC) {
  expectDifferences({
      {"int const(signed, volatile) int signed; int volatile; { return signed + volatile; }",
       {"--old_c"},
       {},
       ""},
      {"int f(a) int a; { a + = 08; return a; }", {"--old_c"}, {}, ""},
      {"int a[(unsigned char)0 - 1 > 0 ? 1 : -1];", {"--old_c", "--opencl=0"}, {"--opencl=0"}, "1: error 94"},
      {"#define S(x) \"x\"\n#define G(a, b) a/**/b\nint G(x, y)(); int f() { constant char* p = S(abc); "
       "return "
       "xy() + p[2]; }",
       {"--old_c"},
       {},
       ""},
  });
}

TEST(LanguageModes, OldCKnowsFieldsByTheirNamesAlone) {
  const std::string start =
      "struct A { int a, b; }; struct B { float x; int b, c; }; struct C { int q; float c; };\n"
      "int f(struct A* p, struct A s, int* ip, int n) { return ";
  const struct {
    const char* value;
    const char* old;
    const char* svr4;
    const char* present;
  } cases[] = {
      {"p->x", "warning 237", "warning 237", "error 136"},
      {"ip->b", "warning 237", "warning 237", "error 132"},
      {"s.x", "warning 236", "warning 236", "error 136"},
      {"n->b", "warning 237", "error 44", "error 44"},
      {"ip->c", "error 1579", "error 1579", "error 132"},
      {"p->d", "error 1580", "error 1580", "error 136"},
  };
  for (const auto& [value, old, svr4, present] : cases) {
    const std::string source = start + value + "; }";
    EXPECT_EQ(compile(source, {"--old_c"}).messages(), std::string("2: ") + old) << value;
    EXPECT_EQ(compile(source, {"--c89", "--svr4", "--no_gcc"}).messages(), std::string("2: ") + svr4)
        << value;
    EXPECT_EQ(compile(source).messages(), std::string("2: ") + present) << value;
  }
}

TEST(LanguageModes, OlderGnuVersions) {
  expectDifferences({
      {"#if __GNUC__ != 3 || __GNUC_MINOR__ != 4 || defined __CHAR16_TYPE__\n#error new\n#endif\n",
       {"--gnu_version=30400"},
       {},
       ""},
      {"template <class T> int f(T&& t) { return t; } int g() { int a = 1; return f<int>(a); }",
       {"--c++11"},
       {"--c++11", "--gnu_version=40500"},
       ""},
  });
}

TEST(LanguageModes, Cplusplus) {
  const std::string loop = "int f() { for (int i = 0; i < 4; ++i); return i; }";
  expectDifferences({
      {"int f(int restrict) { return restrict; }", {"--c++", "--strict"}, {"--c++"}, ""},
      {"int f(int explicit, int typename, int true) { return explicit + typename + true; }",
       {"--cfront_2.1"},
       {"--c++"},
       ""},
      {loop, {"--cfront_3.0"}, {"--c++"}, "1: error 20"},
      {loop, {"--c++", "--microsoft_version=1200"}, {"--c++", "--microsoft"}, "1: error 20"},
      {loop, {"--c++", "--old_for_init"}, {"--c++", "--old_for_init", "--new_for_init"}, "1: error 20"},
  });
}

TEST(LanguageModes, SingleOptions) {
  const Options host = {"--c++", "--opencl=0"};
  const auto with = [&](std::initializer_list<std::string> more) {
    Options options = host;
    options.insert(options.end(), more);
    return options;
  };
  expectDifferences({
      {"namespace n { struct A {}; } struct B : n::A { A a; };", host, with({"--no_class_name_injection"}),
       "1: error 20"},
      {"int g(); namespace n { using g; }", with({"--nonstd_using_decl"}), host, "1: error 730"},
      {"extern inline int f() { return 1; }", with({"--strict"}), with({"--strict", "--no_extern_inline"}),
       "1: error 329"},
      {"struct S { operator int*(); int operator[](long); }; int f(S s) { return s[1]; }",
       with({"--special_subscript_cost"}), host, "1: error 353"},
      {"struct A {}; int f(A&, long); int f(const A&, int); int g(A a) { return f(a, 1); }",
       with({"--late_tiebreaker"}), host, "1: error 311"},
      {"template <class T> int f(T) { return g(1); } int g(int); int h() { return f(2); }",
       with({"--no_dep_name"}), host, "1: error 20"},
      {"struct A {}; struct B : A { B& operator=(const A&); const int c; B(); }; void f(B& a, B& b) { a = b; "
       "}",
       with({"--base_assign_op_is_default"}), host, ""},
      {"int twice(int); int f(int a) { return std::twice(a); }", with({"--ignore_std"}), host, ""},
      {"template <class T> struct __declspec(align(16)) A { T a; }; int b[sizeof(A<int>) == 16 ? 1 : -1];",
       with({"--microsoft"}), host, ""},
      {"using namespace std; namespace std { int a(); } int b() { return a(); }", host, with({"--no_g++"}),
       ""},
      {"namespace n { void b() { using namespace std; } } namespace std { int a(); } int c() { return "
       "std::a(); }",
       host, with({"--no_g++"}), ""},
      {"size_t a = sizeof(int); typedef unsigned size_t; size_t b;", with({"--microsoft"}), host, ""},
      {"void f() { throw 1; }", host, with({"--no_exceptions"}), "1: error 543"},
      {"void* operator new[](unsigned);", with({"--array_new_and_delete"}), host, "1: error 831"},
      {"__attribute__((stdcall)) void f(); void (*p)() = f;",
       with({"--default_calling_convention=__stdcall"}), host, "1: error 146"},
      {"int f(int typeid) { return typeid; }", host, with({"--rtti"}), ""},
      {"int f() { auto a = 1; return a; }", with({"--no_auto_storage"}), host, ""},
      {"namespace n {}", host, with({"--embedded_c++"}), "1: error 880"},
      {"int a[sizeof(int __far*) == 4 && sizeof(int*) == 2 ? 1 : -1]; int __far* f(int* p) { return p; }",
       {"--opencl=0", "--microsoft_16"},
       {"--opencl=0", "--microsoft"},
       ""},
      {"int* f(int __far* p) { return p; }", with({"--microsoft_16", "--far_data_pointers"}),
       with({"--microsoft_16"}), "1: error 120"},
  });
}

TEST(LanguageModes, WordsOfMissingFeaturesAreReserved) {
  const std::tuple<const char*, Options, const char*> cases[] = {
      {"int typeid();", {"--c++"}, "1: warning 563"},
      {"int typeid();", {}, ""},
      {"int using();", {"--c++", "--no_namespaces"}, "1: warning 563"},
      {"#if typeid\n#endif", {"--c++"}, ""},
      {"struct S { char a; int b; }; int a[__offsetof__(&((S*)0)->b)];", {"--opencl=0", "--c++"}, ""},
  };
  for (const auto& [source, options, messages] : cases)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

TEST(LanguageModes, MicrosoftScopedEnumerations) {
  expectDifferences({{"enum class E { a }; bool f(E e) { return e == E::a; }",
                      {"--c++", "--microsoft_version=1700"},
                      {"--c++", "--microsoft_version=1600"},
                      ""}});
}

TEST(LanguageModes, PackWithinWhatIsScannedLaterEndsThere) {
  const Options microsoft = {"--c++", "--microsoft", "--remarks"};
  const std::string test = "struct S { char c; int i; }; typedef char t[sizeof(S) == 8 ? 1 : -1];";
  const std::string pragma = "\n#pragma pack(1)\n";
  for (const std::string& source :
       {"struct A { void f() {" + pragma +
            "struct L { char c; int i; }; typedef char t[sizeof(L) == 5 ? 1 : -1]; } };\n" + test,
        "template <class T> struct A {" + pragma + "T t; };\ntypedef char u[sizeof(A<int>)];\n" + test}) {
    const Compiled result = compile(source, microsoft);
    EXPECT_NE(result.log.find("directive is local to"), std::string::npos) << source << result.log;
    EXPECT_EQ(result.log.find("error"), std::string::npos) << result.log;
  }
  EXPECT_EQ(compile("typedef __declspec(align(2)) int t;", {"--c++", "--microsoft"}).messages(),
            "1: warning 1289");
}

TEST(LanguageModes, FriendsAreNamesLikeOthersInOlderCompilers) {
  const std::string function = "struct A { friend int f(int) { return 1; } }; int g() { return f(1); }";
  const std::string type = "struct A { friend class B; }; B* g();";
  expectDifferences({
      {function, {"--c++", "--gnu_version=40099"}, {"--c++", "--gnu_version=40100"}, "1: error 20"},
      {function, {"--c++", "--microsoft"}, {"--c++", "--strict"}, "1: error 20"},
      {function,
       {"--c++", "--strict", "--friend_injection"},
       {"--c++", "--microsoft", "--no_friend_injection"},
       ""},
      {type, {"--c++", "--gnu_version=40000"}, {"--c++", "--gnu_version=40001"}, ""},
  });
}

TEST(LanguageModes, Anachronisms) {
  const Options old = {"--c++", "--anachronisms"}, cplusplus = {"--c++"};
  expectDifferences({
      {"int f(a, b) int a; int b; { return a + b; } int g() { return f(1, 2); }",
       {"--cfront_2.1"},
       cplusplus,
       ""},
      {"struct A { int a; A(int n) : a(n) {} }; struct B : A { B() : (3) {} };", old, cplusplus,
       "1: error 363; 1: error 294"},
      {"overload int f(int); overload int f(float); int g() { return f(1); }", old, cplusplus, ""},
      {"enum E { a, b }; int f() { E e = a; e = 1; return e; }", old, cplusplus, ""},
      {"struct S { int n; S& operator++() { ++n; return *this; } }; void f(S s) { s++; }", old, cplusplus,
       ""},
      {"struct S { int a; }; S make(); int f(S& s); int g() { return f(make()); }", old, cplusplus, ""},
  });
}

TEST(LanguageModes, Templates) {
  const Options cplusplus = {"--c++"}, cpp11 = {"--c++11"};
  const std::string unusedMember =
      "template <class T> struct A { int f() { return T::x; } };\nint a = sizeof(A<int>);";
  const std::string old =
      "template <class T> int f(T::type t); struct S { typedef int type; }; int a = f<S>(1);";
  const Options host = {"--c++", "--opencl=0"};
  expectDifferences({
      {"template <class T> int f(T t); int g() { struct L { int a; } l; return f(l); }", cpp11, cplusplus,
       ""},
      {"template <class T> struct A { T t; }; int g() { struct L { int a; };\nA<L> a; return a.t.a; }", cpp11,
       cplusplus, "2: error 471"},
      {old, {"--c++", "--opencl=0", "--implicit_typename"}, host, ""},
      {unusedMember, host, {"--c++", "--opencl=0", "--instantiate=all"}, ""},
      {unusedMember, host, {"--c++", "--opencl=0", "-tall"}, ""},
      {"template <class T> int f(T) { return T::x; } int g() { return f(1); }",
       {"--c++", "--instantiate=none"},
       cplusplus,
       ""},
      {"namespace N { struct S {}; int f(S); } int g(N::S s) { return f(s); }",
       cplusplus,
       {"--c++", "--no_arg_dep_lookup"},
       "1: error 20"},
      {"template <class... T> struct A {}; A<int, int> f();",
       cplusplus,
       {"--c++", "--no_variadic_templates"},
       ""},
      {"template <class T, int n = 1> struct A {}; void f() { A<A<int, (9 >> 1)>> a; }", cpp11, cplusplus,
       ""},
      {"template <class T> struct A {}; template <class T> void f();\nvoid g() { f<A<int>>(); }", cpp11,
       cplusplus, "2: error 871"},
      {"template <int n> struct A { int a[n]; }; A<16 >> 2>* f();", cplusplus, cpp11, ""},
  });
  EXPECT_EQ(compile(unusedMember + "\n#pragma instantiate A<int>\n", host).status, exit_errors);
  EXPECT_EQ(compile("#pragma instantiate x\nint f();", {"--display_error_number"}).messages(),
            "1: warning 164");
}

TEST(LanguageModes, Microsoft) {
  const std::string properties =
      "struct S { int v; int get(); void put(int); __declspec(property(get=get, put=put)) int P; "
      "__declspec(property(get=get)) int Q; };\n";
  expectDifferences({
      {"__int64 f(unsigned __int8 a) { return a; }", {"--microsoft"}, {}, ""},
      {"__declspec(align(16)) struct S { int b; }; int __stdcall g(int* __ptr64 p) { return *p; }",
       {"--microsoft"},
       {},
       ""},
      {properties + "int f(S* s) { s->P = 3; s->P += 4; return s->P + s->Q; }",
       {"--c++", "--microsoft"},
       {"--c++"},
       ""},
      {"struct S { __if_exists(none) { int a; } __if_not_exists(none) { int b; } };\n"
       "int f(S s) { __if_exists(S) { s.b = 1; } return s.b; }",
       {"--c++", "--microsoft"},
       {"--c++"},
       ""},
      {"struct A { int f(); }; struct B : A { int f() { __noop(1, 2); __assume(1 > 0); return __super::f(); "
       "}\n"
       "int __identifier(int); };",
       {"--c++", "--microsoft"},
       {"--c++"},
       ""},
      {"int g() { auto x = [](int a) { return a + 1; }; return x(1); }",
       {"--c++", "--microsoft"},
       {"--c++", "--microsoft_version=1500"},
       ""},
  });
  EXPECT_EQ(compile(properties + "void f(S s) {\ns.Q = 1; }", {"--c++", "--microsoft"}).messages(),
            "3: error 913");
}

TEST(LanguageModes, MicrosoftForEach) {
  const std::pair<const char*, const char*> cases[] = {
      {"int x on a) n += x;", "2: error 2119"},
      {"int x in &n) n += x;", "2: error 2115"},
      {"int x in None()) n += x;", "2: error 2115"},
      {"int x in Static()) n += x;", "2: error 2112"},
      {"int x in Parameter()) n += x;", "2: error 2113"},
      {"int x in Places<Incomparable>()) n += x;", "2: error 2262; 2: error 2263"},
      {"int x in Places<Immobile>()) n += x;", "2: error 2263"},
      {"int x in Places<Empty>()) n += x;", "2: error 2264"},
      {"constant1 in a) n += constant1;", "2: error 2269"},
      {"auto x in a) n += x;", ""},
  };
  for (const auto& [loop, messages] : cases)
    EXPECT_EQ(
        compile(
            std::string(
                "enum { constant1 }; struct None { int* begin(); }; struct Static { static int* begin(); "
                "int* end(); }; struct Parameter { int* begin(int); int* end(); }; template <class T> "
                "struct Places { T begin(); T end(); }; struct Incomparable { int a; }; struct Immobile { "
                "bool operator!=(Immobile); }; struct Empty { bool operator!=(Empty); void operator++(); "
                "}; int f(int n) { int a[2] = {};\nfor each (") +
                loop + " return n; }",
            {"--c++", "--microsoft", "--diag_suppress=177,180,550"})
            .messages(),
        messages)
        << loop;
}

TEST(LanguageModes, MicrosoftModifiers) {
  const std::string base =
      "struct A { virtual int f(); virtual int g() sealed; virtual int h() abstract; };\n";
  const std::pair<std::string, std::string> cases[] = {
      {"struct B sealed : A { int f() override; int h() { return 1; } }; int t(B b) { return b.f(); }", ""},
      {"struct B abstract { int abstract, sealed; }; int t(B* b) { return b->abstract; }", ""},
      {"struct B abstract { int b; }; B b;", "2: error 325"},
      {"struct B sealed {}; struct C : B {};", "2: error 1453"},
      {"struct B sealed sealed {};", "2: error 1454"},
      {"union B sealed { int b; };", "2: error 1600"},
      {"struct B : A { int g(); };", "2: error 1459"},
      {"struct B : A { int k() override; };", "2: error 1458"},
      {"struct B { virtual int k() sealed sealed; };", "2: error 1537"},
      {"struct B { virtual int k() sealed abstract; };", "2: error 1455"},
      {"struct B { int k() sealed; };", "2: error 1457"},
      {"A a;", "2: error 325"},
      {"struct __single_inheritance B : A {};\n"
       "struct __declspec(uuid(\"01234567-89ab-cdef-0123-456789ABCDEF\")) C {};",
       ""},
      {"struct B {}; struct __single_inheritance C : A, B {};", "2: error 942"},
      {"struct __single_inheritance B; struct __multiple_inheritance B {};", "2: error 887"},
      {"struct __declspec(uuid(\"01234567\")) B {};", "2: error 891"},
  };
  for (const auto& [source, messages] : cases)
    EXPECT_EQ(compile(base + source, {"--c++", "--microsoft", "--opencl=0"}).messages(), messages) << source;
}

TEST(LanguageModes, MicrosoftDeclarations) {
  const std::string guid = "12345678-9abc-def0-1234-56789ABCDEF0";
  const Options device = {"--c++", "--microsoft"}, host = {"--c++", "--microsoft", "--opencl=0"};
  struct Row {
    std::string source, messages;
    Options options;
  };
  const Row rows[] = {
      {"[module(name = \"x\")]; [helpstring(\"a\"), dual] struct A { int a; [propget] int f([in] int b); };",
       "", device},
      {"[nothing] struct A {};", "1: warning 2246", device},
      {"struct A { [propget] int a; };", "1: error 1278", device},
      {"[uuid] struct A { int a; };", "1: error 1271", device},
      {"[dual, ] struct A { int a; };", "1: error 1099", device},
      {"[uuid(\"1234\")] struct A { int a; };", "1: error 1281", device},
      {"struct __declspec(uuid(\"1234\")) A { int a; };", "1: error 891", device},
      {"struct __declspec(uuid(\"" + guid + "\")) A;\nstruct __declspec(uuid(\"{" + guid.substr(0, 35) +
           "1}\")) A {};",
       "2: error 657", device},
      {"struct A {}; int f() { return sizeof(__uuidof(A)); }", "1: error 890", device},
      {"void f() { __leave; }", "1: error 685", device},
      {"int f(int n) { __try { return 1; } __finally { n = 2; } }",
       "1: error 2400; 1: warning 111; 1: warning 553", device},
      {"int f(int p) { int __based(p)* q = 0; return *q; }", "1: error 719", device},
      {"class __single_inheritance S; class S { int a; };", "", device},
      {"__interface I { int f(); int g(int); }; struct S : I { int f() { return 1; } int g(int a) { return "
       "a; } };\n"
       "int h(I* i) { return i->f() + i->g(2); } S s; int k() { return h(&s); }",
       "", host},
      {"__interface I { int f(); }; I i;", "1: error 325", host},
      {"__interface I {\nint f;\nI();\nfriend struct X;\ntypedef int T;\nprivate: int g(); };",
       "2: error 1248; 3: error 1244; 4: error 1249; 5: error 1243; 6: error 1240", host},
      {"struct A {}; __interface I : A { int f(); };", "1: error 1241", host},
  };
  for (const auto& [source, messages, options] : rows)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

TEST(LanguageModes, EachTakesItsOwnExtensions) {
  const Options cplusplus = {"--c++", "--opencl=0"}, strict = {"--c++", "--opencl=0", "--strict"},
                microsoft = {"--c++", "--opencl=0", "--microsoft"},
                microsoft_2002 = {"--c++", "--opencl=0", "--microsoft", "--microsoft_version=1300"},
                cfront = {"--c++", "--opencl=0", "--cfront_2.1"}, cpp11 = {"--c++11", "--opencl=0"},
                c = {"--opencl=0"}, old_c = {"--opencl=0", "--c89", "--no_gcc"};
  expectDifferences({
      {"struct A { int f(); }; int f(const A& a) { return a.f(); }", cfront, cplusplus, "1: error 1089"},
      {"struct A { static int f(); }; int A.f() { return 1; }", cfront, cplusplus, ""},
      {"template <class T> struct A {}; extern template struct A<int>;", cplusplus, strict, ""},
      {"template <float f> struct A {};", microsoft_2002, cplusplus, "1: error 608"},
      {"struct A { int n, a[]; };", cplusplus, strict, "1: error 70"},
      {"struct A { int n, a[]; };", c, {"--strict", "--c89", "--opencl=0"}, "1: error 70"},
      {"int* p = L\"a\" \"b\";", c, old_c, "1: error 1285"},
      {"_Pragma(\"once\") int a;", c, old_c, ""},
      {"int \\u00c4;", c, {"--c89", "--opencl=0"}, "1: error 7; 1: error 40"},
      {"enum E { a = 4294967296 };", c, old_c, "1: error 66"},
      {"enum E { a = 4294967296 };", cplusplus, microsoft, "1: error 66"},
      {"int f(int n) { auto g = [](int i) { if (i) return 1; return 2; }; return g(n); }", microsoft, cpp11,
       "1: error 1742"},
      {"class A { struct N { void f(); }; }; class B { friend void A::N::f(); };",
       {"--c++", "--opencl=0", "--gnu_version=30300"},
       cplusplus,
       "1: error 268"},
      {"typedef int T; int f(T T, T x);",
       {"--c++", "--opencl=0", "--gnu_version=40300"},
       cplusplus,
       "1: error 760"},
      {"int f(int a, int a);", {"--c++", "--opencl=0", "--gnu_version=40200"}, cplusplus, "1: error 100"},
      {"enum E { a }; enum F { b }; extern enum E x; extern enum F x;",
       {"--opencl=0", "--gnu_version=30300"},
       c,
       "1: error 150"},
      {"enum E { a }; enum F { b }; extern enum E* x; extern enum F* x;",
       {"--opencl=0", "--microsoft"},
       c,
       "1: error 150"},
      {"enum { a = 1 << 33 };", c, old_c, "1: error 63"},
      {"enum { a = (int)3e9 };", c, cplusplus, "1: error 176"},
      {"int* p; short a = reinterpret_cast<short>(p);",
       cplusplus,
       {"--c++", "--opencl=0", "--no_g++"},
       "1: error 174"},
      {"void f() { __asm { mov eax, 1 ; that's it }\n } __asm int 3\n int __identifier(if) = 1; "
       "(void)__identifier(if); }",
       microsoft, cplusplus, ""},
  });
  const std::string heads =
      "template <class T> struct A abstract {}; template <class T> struct B sealed { int b; };\n";
  EXPECT_EQ(compile(heads + "int f(B<int> b) { return b.b; }", microsoft).messages(), "");
  EXPECT_EQ(compile(heads + "A<int> a;\nstruct C : B<int> {};", microsoft).messages(),
            "2: error 325; 3: error 1453");
  EXPECT_EQ(compile("#if 1 and not 0\nint a;\n#endif\nint b = a;", cplusplus).messages(), "");
  EXPECT_EQ(compile("float a = 1 / 0.0f;", microsoft).messages(), "1: warning 39");
  EXPECT_EQ(compile("float a = 1 / 0.0f;", cplusplus).messages(), "");
}

TEST(LanguageModes, OldExpressions) {
  const Options cplusplus = {"--c++", "--opencl=0"}, cpp11 = {"--c++11", "--opencl=0"}, c = {"--opencl=0"},
                microsoft = {"--c++", "--opencl=0", "--microsoft"},
                microsoft_c = {"--opencl=0", "--microsoft"}, cfront = {"--c++", "--opencl=0", "--cfront_2.1"},
                old_gnu_c = {"--opencl=0", "--gnu_version=30400"},
                old_gnu = {"--c++", "--opencl=0", "--gnu_version=30300"};
  struct Row {
    std::string source;
    Options taking;
    std::string warnings;
    Options refusing;
    std::string errors;
  };
  const std::string s = "struct S { int a; }; ", e = "enum E { e }; ";
  const Row rows[] = {
      {"int f(float a) { unsigned int(b)(a); return unsigned int(a) + const int(3) + (unsigned int(b)); }",
       microsoft, "1: warning 194", cplusplus, "1: error 257; 1: warning 180"},
      {s + "int f() { return struct S().a; }", microsoft, "", cplusplus, "1: error 29"},
      {s + "int f() { return struct S().a; }", old_gnu, "", cplusplus, "1: error 29"},
      {s + "int f() { return struct S const().a; }", microsoft, "", old_gnu, "1: error 1599"},
      {"typedef int A[2]; int f(A& a) { return ((A)a)[1]; }", microsoft, "1: warning 1214", cplusplus,
       "1: error 119"},
      {"typedef int A[2]; int f(int* a) { return ((int*)a)[1]; }", microsoft, "", cplusplus, ""},
      {e + "E f(E a) { return const_cast<E>(a); }", microsoft, "1: warning 1345", cplusplus, "1: error 720"},
      {"bool f(bool b, int* p) { return b ? b : p; }", microsoft, "1: warning 1387", cplusplus,
       "1: error 42"},
      {s + "bool f(bool b, int S::*p) { return b ? p : b; }", microsoft, "1: warning 1388", cplusplus,
       "1: error 42"},
      {"bool f(bool b) { return b ? b : nullptr; }", microsoft, "1: warning 1833", cpp11, "1: error 42"},
      {s + "struct B : S {}; struct C : B, S {}; int f(C* c) { return ((S*)c)->a; }", microsoft,
       "1: warning 1755", cplusplus, "1: error 289"},
      {"int f() { int* p = (void)0; p = (void)0; return !p; }", microsoft_c, "1: warning 146; 1: warning 146",
       c, "1: error 146; 1: error 516"},
      {"namespace std { class type_info { int a; }; } struct S; const std::type_info& f() { return "
       "typeid(S); }",
       {"--c++", "--opencl=0", "--microsoft", "--rtti"},
       "1: warning 1683",
       {"--c++", "--opencl=0", "--rtti"},
       "1: error 70"},
      {"template <class T> int f(T) { return typename T::n; } struct S { static const int n = 1; }; int a = "
       "f(S());",
       microsoft, "1: warning 1557", cplusplus, "1: error 257"},
      {"template <class T> int f(T) { return typename T::N(2) + typename T::g(); } "
       "struct S { typedef int N; static int g(); }; int a = f(S());",
       microsoft, "1: warning 1557", cplusplus, "1: error 760"},
      {"void f(global float4* p, float x) { *p = (float4)(unsigned int(x), x, x, x); }",
       {"--c++", "--microsoft"},
       "",
       {"--c++"},
       "1: error 18; 1: error 18; 1: error 29"},
      {"int typename a;", microsoft, "1: warning 1557", cplusplus, "1: error 1557"},
      {"struct A { int f(); }; typedef int (*F)(); F g() { return (F)&A::f; }", cfront, "1: warning 620",
       cplusplus, "1: error 174"},
      {"int f(int a) { (char)a = 500; return a; }", old_gnu_c, "1: warning 1159", c, "1: error 139"},
      {s + "int f(struct S* s) { (char)s->a = 5; ++(char)s->a; return s->a; }", old_gnu_c,
       "1: warning 1159; 1: warning 1159", old_gnu_c, "1: warning 1159; 1: warning 1159"},
      {"int f() { int a; (char)a = 5; return a; }", old_gnu_c, "1: warning 1159", c,
       "1: warning 552; 1: error 139"},
      {"int f(int* a) { (char)*a = 5; return *a; }", old_gnu_c, "1: warning 1159", c, "1: error 139"},
      {"int* f(int* a) { return &(char)*a; }", old_gnu_c, "1: warning 1159", c, "1: error 161"},
      {"int f(int a, int b) { int* p = &(a ? a : b); return *p; }", old_gnu_c, "", c, "1: error 161"},
      {"int* p = (void)0; struct { int* a[2]; } s = {{0, (void)0}};", microsoft_c,
       "1: warning 146; 1: warning 146", c, "1: error 28; 1: error 28"},
      {"struct A { int f(); }; typedef int (*F)(); void f() { static const F a[] = {(F)&A::f}; a[0](); }",
       cfront, "1: warning 620", cplusplus, "1: error 174"},
      {"struct A { int f(); }; typedef int (*F)(); F f(A a) { return (F)a.f; }",
       {"--c++", "--opencl=0", "--anachronisms"},
       "1: warning 382",
       cplusplus,
       "1: error 303"},
      {"template <class T> int f(T) { return (typename T::n) + 2 * (typename T::n + 1) + (typename T::t)2.5; "
       "} "
       "struct S { static const int n = 1; typedef int t; }; int a = f(S());",
       microsoft, "1: warning 1557; 1: warning 1557", cplusplus, "1: error 760; 1: error 760; 1: error 18"},
      {"int f(int i) { switch (i) { case (char*)1: return 1; } return 0; }", microsoft_c, "1: warning 160", c,
       "1: error 160"},
      {"void f(int); void g() { f(1, 2); }", microsoft_c, "1: warning 142", microsoft, "1: error 142"},
      {"struct S; void f(S* s) { throw s; }",
       {"--c++", "--opencl=0", "--exceptions", "--microsoft"},
       "1: warning 1275",
       {"--c++", "--opencl=0", "--exceptions"},
       "1: error 1275"},
      {"int a[sizeof(1.0f * 1.0f) == 8 ? 1 : -1], b[sizeof(1 << 2LL) == 8 ? 1 : -1];",
       {"--old_c", "--opencl=0"},
       "",
       c,
       "1: error 94; 1: error 94"},
      {"struct S; S& r(); int f() { return r(), 1; }", cplusplus, "", cplusplus, ""},
  };
  for (const Row& row : rows) {
    const Compiled taken = compile(row.source, row.taking);
    EXPECT_EQ(taken.status, exit_compiled) << row.source << '\n' << taken.log;
    EXPECT_EQ(taken.messages(), row.warnings) << row.source;
    EXPECT_EQ(compile(row.source, row.refusing).messages(), row.errors) << row.source;
  }
  EXPECT_EQ(compile("int i;\nvoid f() { decltype i a; }\ndecltype i b;", cpp11).messages(),
            "2: error 125; 3: error 125");
  const std::string direct_base = "struct B : S { int b; }; struct C : B, S {}; S* f(C* c) { return (S*)c; }";
  EXPECT_NE(compile(s + direct_base, microsoft).il.find("p+ 8"), std::string::npos);
}

TEST(LanguageModes, Types) {
  const Options gnu = {"--c++", "--opencl=0"}, strict = {"--c++", "--opencl=0", "--strict"},
                cpp11 = {"--c++", "--opencl=0", "--strict", "--c++11"};
  const std::string abstract = "struct A { virtual void f() = 0; };\n";
  struct Row {
    Options options;
    std::string source, messages;
  };
  const Row rows[] = {
      {gnu, abstract + "A f();", ""},
      {strict, abstract + "A f();", "2: error 326"},
      {gnu, abstract + "void f(void (*)(A));", "2: warning 606"},
      {strict, abstract + "void f(void (*)(A));", "2: error 606"},
      {gnu, "struct A; void f(A);\nextern A a[2];\n" + abstract, "1: error 606; 2: error 607"},
      {cpp11, "int f() { return 1; }\ninline int f();", "2: error 1658"},
      {gnu, "int f() { return 1; }\ninline int f();", ""},
      {gnu, "typedef int& R; int i; R& r = i;\nconst R& s = i;", "2: warning 1773"},
      {gnu, "template <class T> struct S { const T& t; }; S<int&>* f();", ""},
      {gnu, "template <class T> int f() { return sizeof(T*); } int i = f<int(int)>() + f<int(const int*)>();",
       ""},
      {gnu, "template <int n> int f() { return n; } typedef int I; int i = f<int(3)>() + f<I(4)>();", ""},
      {cpp11, "struct S {}; int f(S&&); char* f(const S&); const S g(); char* p = f(g());", ""},
      {cpp11, "int* f(bool b) { return b ? nullptr : 0; } bool g = 0 == nullptr, h = nullptr != 0;", ""},
      {gnu,
       "int f(int (&)[3]); char* f(const int (&)[3]); int a[3]; const int b[3] = {}; char* p = f(b);\nchar* "
       "q = f(a);",
       "2: error 146"},
      {gnu, "typedef int A[2][3]; int f(const A& a); int g() { A a; return f(a); }", ""},
      {gnu, "typedef int A[2][3]; int f(A& a);\nint g(const A& a) { return f(a); }", "2: error 436"},
      {{"--c++"}, "struct S { int a; }; constant S s = S(); constant S t[2] = {S(), {1}};", ""},
      {gnu, "struct S {}; const S f(); S g(S s) { return (const S)s; }", ""},
      {gnu, "void f(float a) { a + 1; }", "1: warning 177"},
      {gnu,
       "struct A { int f(); }; void f(A a, int (A::*p)(), A* q) { (a.*p)(); (q->*p)(); (void)(a.*p)(); }",
       ""},
      {gnu, "class A { protected: int p; }; struct B : A {\nint A::* f() { return &B::p; } };", ""},
      {gnu, "class A { protected: int p; }; struct B : A {\nint A::* f() { return &A::p; } };",
       "2: error 413"},
      {strict, "int f() { for (int i = 0; int j = i;) {\nint i = j; return i; } return 0; }", "2: error 782"},
      {{"--opencl=0", "--strict"}, "void f(void);\nvoid* p(void) { return (void*)f; }", "2: error 174"},
      {{"--opencl=0", "--strict_warnings"},
       "void f(void);\nvoid* p(void) { return (void*)f; }",
       "2: warning 1238"},
      {{"--opencl=0"}, "void f(void);\nvoid* p(void) { return (void*)f; }", ""},
      {{"--opencl=0"}, "void f(float a) { a + 1; }", ""},
      {cpp11, "int f() { const int n = 3; return [] { return n; }() + *[&] { return &n; }(); }", ""},
  };
  for (const auto& [options, source, messages] : rows)
    EXPECT_EQ(compile(source, options).messages(), messages) << source;
}

TEST(LanguageModes, HostileProgramsEnd) {
  const auto repeat = [](const std::string& text) {
    std::string all;
    for (int i = 0; i < 100000; ++i) all += text;
    return all;
  };
  const Options microsoft = {"--c++", "--microsoft"};
  EXPECT_EQ(compile(repeat("__cdecl ") + "int f();", microsoft).status, exit_compiled);
  EXPECT_EQ(compile("struct S {}; " + repeat("__if_exists(S) { "), microsoft).status, exit_terminated);
  for (const char* source :
       {"struct S {}; __if_exists(S) { ) ] x }", "struct S { __if_exists(S) { ) ] x } };",
        "struct S {}; void f() { __if_exists(S) { ) ] x } }", "int a __identifier("})
    EXPECT_EQ(compile(source, microsoft).status, exit_errors) << source;
}

// What an implicit conversion may do to a pointer or a complex number. The others give their own message as a
// warning.
TEST(LanguageModes, Conversions) {
  const Options gnu = {"--opencl=0"}, strict = {"--opencl=0", "--strict"}, plain = {"--opencl=0", "--no_gcc"},
                cplusplus = {"--opencl=0", "--c++"}, microsoft = {"--opencl=0", "--c++", "--microsoft"};
  const struct {
    const char* source;
    std::vector<std::pair<Options, const char*>> messages;
  } cases[] = {
      {"int* f(int i) { return i; }",
       {{gnu, "1: warning 120"}, {strict, "1: error 120"}, {plain, "1: error 120"}}},
      {"int* f(const int* p) { return p; }",
       {{gnu, "1: warning 120"},
        {strict, "1: error 120"},
        {plain, "1: error 120"},
        {cplusplus, "1: error 120"}}},
      {"unsigned* f(int* p) { return p; }",
       {{gnu, "1: warning 120"},
        {strict, "1: error 120"},
        {plain, "1: warning 120"},
        {cplusplus, "1: error 120"}}},
      {"float* f(int* p) { return p; }", {{gnu, "1: warning 120"}, {plain, "1: error 120"}}},
      {"void* f(int (*p)(int)) { return p; }",
       {{gnu, ""}, {strict, "1: error 120"}, {cplusplus, "1: warning 120"}, {microsoft, ""}}},
      {"void* f(int (*p)(int)) { return (void*)p; }", {{gnu, ""}, {strict, "1: error 174"}, {cplusplus, ""}}},
      {"const int** f(int** p) { return p; }",
       {{gnu, "1: warning 120"}, {strict, "1: error 120"}, {cplusplus, "1: warning 120"}}},
      {"double _Complex f(double d) { return d; }",
       {{cplusplus, ""},
        {{"--opencl=0", "--g++", "--gnu_version=40200"}, "1: error 120"},
        {{"--opencl=0", "--g++", "--gnu_version=40300"}, ""}}},
      {"double f(double _Complex c) { return c; }", {{gnu, ""}, {cplusplus, "1: error 120"}}},
      {"void f(const int**); void f(long); void g(int** p) { f(p); }", {{cplusplus, "1: error 307"}}},
  };
  for (const auto& [source, messages] : cases)
    for (const auto& [options, expected] : messages)
      EXPECT_EQ(compile(source, options).messages(), expected) << source << ' ' << options.back();
}

TEST(LanguageModes, CharacterTypes) {
  expectDifferences({
      {"struct S { int a(char16_t); int a(ushort); int a(char32_t); int a(uint); };\n"
       "static_assert(sizeof(u\"ab\") == 6 && sizeof(U\"ab\") == 12 && sizeof u\"\\U0001F600\" == 6, \"\");",
       {"--c++11"},
       {"--c++"},
       ""},
      {"constant int a = sizeof(u\"a\" \"b\");", {"--c++11"}, {"--c++"}, ""},
  });
  EXPECT_EQ(compile("constant int a = sizeof(u\"a\" U\"b\");", {"--c++11"}).messages(), "1: error 1285");
  EXPECT_EQ(compile("constant int a = u'\\U0001F600';", {"--c++11"}).messages(), "1: error 1538");
}

TEST(LanguageModes, NamesOfMicrosoftsCompiler) {
  const Options c = {"--microsoft", "--opencl=0"}, cplusplus = {"--microsoft", "--c++", "--opencl=0"};
  const auto version = [&](const char* number) {
    return Options{std::string("--microsoft_version=") + number, "--c++", "--opencl=0"};
  };
  const std::string loop = "int f() { int j = 0; for (int i = 0, j = 2; i < j; ++i) ++j; return i + j; }";
  expectDifferences({
      {"void* f() { return _alloca(8); }", c, {"--opencl=0"}, ""},
      {"size_t a = sizeof(int); typedef unsigned size_t; std::nullptr_t p = nullptr;", cplusplus, c, ""},
      {"int f() { int bool = 1; return bool; } bool g() { return f(); }", version("1200"), version("1310"),
       ""},
      {loop, version("1310"), version("1400"), "1: error 20"},
      {"int f(a, a) int a; { return a; }", {"--opencl=0"}, {"--opencl=0", "--strict"}, "1: error 100"},
  });
}

TEST(LanguageModes, SomeExcludeOthers) {
  const std::pair<Options, std::string> cases[] = {
      {{"--microsoft", "--gcc"}, "1030"},
      {{"--c++", "--microsoft", "--g++"}, "1030"},
      {{"--c89", "--svr4"}, "1030"},
      {{"--strict", "--gcc"}, "1030"},
      {{"--old_c", "--microsoft"}, "1030"},
      {{"--gcc", "--c++"}, "1030"},
      {{"--c++", "--cfront_2.1", "--microsoft"}, "652"},
      {{"--strict", "--old_c"}, "594"},
      {{"--strict", "--cfront_2.1"}, "595"},
      {{"--strict", "--microsoft"}, "651"},
      {{"--strict", "--c++", "--anachronisms"}, "603"},
      {{"--strict", "--report_gnu_extensions"}, "1606"},
      {{"--rtti"}, "693"},
      {{"--c++", "--designators"}, "960"},
      {{"--c89", "--svr4", "--no_gcc"}, ""},
      {{"--c89", "--c++11"}, ""},
  };
  for (const auto& [options, number] : cases) {
    Options words = options;
    words.push_back("--display_error_number");
    const Compiled result = compile("int f();", words);
    EXPECT_EQ(result.status, number.empty() ? exit_compiled : exit_terminated) << result.log;
    EXPECT_NE(result.log.find(number.empty() ? "" : "#" + number + ":"), std::string::npos) << result.log;
  }
}

}  // namespace
}  // namespace fe::test
