// The names by which the linker knows the entities of a C++ program.
#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "frontend/fixture.h"
#include "frontend/il/entity_lists.h"
#include "frontend/mangle/mangle.h"

namespace fe::test {
namespace {

// The linker names of the program's own functions and variables, in the order of the source, and then those
// of the static variables in functions. Brackets are around what other units don't see.
std::string linkerNames(const std::string& source, std::vector<std::string> options = {}) {
  std::string names;
  const auto add = [&](const a_source_correspondence& entity) {
    if (entity.decl_position.seq == 0) return;
    const std::string name = entity.name ? entity.name : "";
    names += (names.empty() ? "" : " ") + (entity.name_linkage == nlk_internal ? "[" + name + "]" : name);
  };
  const std::function<void(const a_scope*)> addStatics = [&](const a_scope* scope) {
    for (const a_variable* variable : each(scope->variables))
      if (variable->source_corresp.has_unmangled_name) add(variable->source_corresp);
    for (const a_scope* inner : each(scope->scopes)) addStatics(inner);
  };
  options.insert(options.end(), {"--c++", "--no_inlining"});
  const Compiled result = compile(source, options, [&] {
    for (const a_routine* routine : each(il_header.primary_scope->routines)) add(routine->source_corresp);
    for (const a_variable* variable : each(il_header.primary_scope->variables)) add(variable->source_corresp);
    for (const a_routine* routine : each(il_header.primary_scope->routines))
      if (routine->assoc_scope) addStatics(routine->assoc_scope);
  });
  return result.log + names;
}

TEST(Mangling, NamesFunctions) {
  const std::pair<std::string, std::string> cases[] = {
      {"void f() {}", "f__Fv"},
      {"void f(int) {}", "f__Fi"},
      {"void f(int, int, int) {}", "f__FiN21"},
      {"void f(float, double, float) {}", "f__FfdT1"},
      {"void f(int, int, int, int, int, int, int, int, int, int) {}", "f__FiN91"},
      {"void f(int, int, int, int, int, int, int, int, int, int, int) {}", "f__FiN91T1"},
      {"void f(const int) {} void f(const int*) {}", "f__Fi f__FPCapi"},
      {"void f(global int*, local const char*, constant volatile float*) {}", "f__FPagiPCalcPVacf"},
      {"void f(float4, global int2*) {}", "f__Fa4_fPaga2_i"},
      {"void f(int (*)[4], image2d_t, image3d_t, sampler_t, event_t*) {}",
       "f__FPA4_iPag10_image2d_tPag10_image3d_tPac10_sampler_tPP8_event_t"},
      {"void f(unsigned char, signed char, ushort, ulong, bool, half*) {}", "f__FUcScUsUlbPh"},
      {"struct S { struct T { int a; } t; }; enum E { e }; void f(S, S::T, E) {}", "f__F1SQ2_1S1T1E"},
      {"typedef struct { int a; } S; void f(S) {}", "f__F1S"},
      {"namespace N { namespace M { struct S { int a; }; constant int i = 1; } int f(M::S) { return M::i; } "
       "}",
       "f__1NFQ3_1N1M1S i__Q2_1N1M"},
      {"constant int i = 1; extern \"C\" { int f() { return i; } } kernel void k(global int* p) { *p = f(); "
       "}",
       "f __OpenCL_k_kernel i"},
      // What only one unit knows by a name doesn't leave it.
      {"namespace { int f() { return 1; } } int g(int i) { return f(); }", "[f__3__NFv] g__Fi"},
      {"struct A { int a; float g(float) const; static int h() { return 1; } struct B { void operator+=(B); "
       "}; };"
       "float A::g(float f) const { return f; } void A::B::operator+=(B b) {} int operator-(A a, A b) { "
       "return 1; }"
       "bool operator!(A::B b) { return true; } int t() { return A::h(); }",
       "g__1ACapFf h__1ASFv __apl__Q2_1A1BFQ2_1A1B __mi__F1AT1 __nt__FQ2_1A1B t__Fv"},
      {"struct A { int a; int f() { return a; } }; int t(global A* a, constant A* b) { return a->f(); }",
       "t__FPag1APac1A f__1AagFv"},
      {"template <class T> struct A { T a; T m(T t) { return t; } }; void f(A<int>*, A<A<int> >*) {}"
       "int t(A<float>& a) { return a.m(1); }",
       "f__FP10A__tm__2_iP22A__tm__13_10A__tm__2_i t__FR10A__tm__2_f m__10A__tm__2_fFf_f"},
      {"template <class T> struct A { T a; T m() { return a; } A() {} ~A() {} static int s() { return 1; } };"
       "template <> int A<int>::m() { return 2; } template <> struct A<char> { int m() { return 3; } };"
       "int t(A<int>& a, A<char>& b) { A<float> c; return a.m() + b.m() + c.s(); }",
       "m__S__10A__tm__2_iFv_i m__10A__tm__2_cFv t__FR10A__tm__2_iR10A__tm__2_c __ct__10A__tm__2_fFv "
       "__dt__10A__tm__2_fFv s__10A__tm__2_fSFv_i"},
      {"template <class T, int N> struct A { T a; }; void f(A<int, 3>*, A<char, -1>*) {}",
       "f__FP19A__tm__10_iXCiL_1_3P20A__tm__11_cXCiL_2_n1"},
      // A long name tells a repeated part by its place, and a J by two.
      {"struct VeryLongClassName { int a; }; void f(VeryLongClassName*, VeryLongClassName**, global "
       "VeryLongClassName*) {}",
       "__CPR67__f__FP17VeryLongClassNamePPJ5JPagJ5J"},
      {"struct JustALongClassName { int a; }; void f(JustALongClassName*, JustALongClassName**) {}",
       "f__FP18JustALongClassNamePP18JustALongClassName"},
      {"int f() { struct L { int a; int m() { return a; } }; L l; return l.m(); }",
       "f__Fv [m__12L__L0__f__FvFv]"},
      {"struct A { int a; A(int i) : a(i) {} ~A() {} operator int() const { return a; } };"
       "int t() { A a(1); return a; }",
       "__ct__1AFi __dt__1AFv __opi__1ACapFv t__Fv"},
      {"struct A { int a; }; void operator+(A) {} void operator*(A) {} void operator&(A) {}"
       "void operator*=(A&, A) {} void operator%=(A&, A) {} void operator->*(A, A) {} void operator++(A&, "
       "int) {}",
       "__ps__F1A __de__F1A __ao__F1A __amu__FR1A1A __amd__FR1A1A __rm__F1AT1 __pp__FR1Ai"},
      // C has no names for operators.
      {"extern \"C\" { struct S { int a; }; int operator-(S, S) { return 1; } }", "__mi"},
      {"template <class T> T f(T t) { return t; } template <> char f(char c) { return 'a'; }"
       "int t() { return f(1) + f('a'); }",
       "f__tm__2_c__S__Fc_c t__Fv f__tm__2_i__Fi_i"},
      {"template <size_t N> struct A { int a; }; template <bool B> struct C { int a; };"
       "void f(A<sizeof(int)>*, C<true>*) {}",
       "f__FP19A__tm__10_XCUiL_1_4P17C__tm__9_XCbL_1_1"},
      {"template <class T> struct V { T t; }; template <template <class> class X> struct A { X<int> x; };"
       "namespace N { template <class T> struct W { T t; }; } void f(A<V>*, A<N::W>*) {}",
       "f__FP12A__tm__4_21VP16A__tm__8_61W__1N"},
  };
  for (const auto& [source, names] : cases) EXPECT_EQ(linkerNames(source), names) << source;
}

// What OpenCL doesn't allow.
TEST(Mangling, NamesFunctionsOfOtherPrograms) {
  const std::pair<std::string, std::string> cases[] = {
      {"void f(...) {} void g(int, ...) {}", "f__Fve g__Fie"},
      {"typedef void F(int, float); void f(F*) {}", "f__FPFif_v"},
      {"inline int f() { { static int count = 1; return ++count; } } int t() { return f(); }",
       "f__Fv t__Fv count__L1__f__Fv"},
      // The name of a variable outside of all scopes stays, however long.
      {"int a10abcdefghij10abcdefghij10abcdefghij10abcdefghij10abcdefghij10abcdefghij;",
       "a10abcdefghij10abcdefghij10abcdefghij10abcdefghij10abcdefghij10abcdefghij"},
      {"typedef struct { int a; } *P; typedef enum { e } *Q; int f(P, Q) { return 1; } int t() { return f(0, "
       "0); }",
       "[f__FP4__C1P4__E2] t__Fv"},
      {"int g() { return 1; } namespace N { int h() { return 1; } } template <int (*F)()> struct A { int a; "
       "};"
       "void f(A<g>*, A<N::h>*) {}",
       "g__Fv h__1NFv f__FP12A__tm__4_X1gP16A__tm__8_X5h__1N"},
      {"struct S { int a, b; }; template <int S::* P> struct A { int a; };"
       "void f(A<&S::b>*) {}",
       "f__FP21A__tm__12_XCM1SiL_1_5"},
      // Another unit may have a function or variable of the same name.
      {"static int g() { return 1; } template <int (*F)()> int call() { return F(); } int t() { return "
       "call<g>(); }",
       "[g__Fv] t__Fv [call__tm__4_X1g__Fv_i]"},
      {"template <int* P> int call() { return *P; } static int i = 1; int j; int t() { return call<&i>() + "
       "call<&j>(); }",
       "t__Fv [call__tm__4_X1i__Fv_i] call__tm__4_X1j__Fv_i [i] j"},
      {"template <class T> struct A { template <class U> U m(U u) { return u; } }; int t(A<int> a) { return "
       "a.m(1); }",
       "t__F10A__tm__2_i m__tm__2_i__10A__tm__2_iFi_i"},
  };
  for (const auto& [source, names] : cases) {
    EXPECT_EQ(linkerNames(source, {"--opencl=0", "--no_warnings"}), names) << source;
  }
}

TEST(Mangling, TellsWhatAFunctionOrVariableStandsFor) {
  const std::tuple<std::string, Options, std::string> cases[] = {
      {"struct B { virtual void f() = 0; }; struct D : B { void B::f(); }; void D::f() {}",
       {"--microsoft"},
       "f__1DO1BFv"},
      {"template <class T> struct A { static int n; }; template <class T> int A<T>::n; template <> int "
       "A<int>::n = 1;"
       "int t() { return A<int>::n + A<char>::n; }",
       {},
       "t__Fv n__S__10A__tm__2_i n__10A__tm__2_c"},
      {"struct S { virtual int f(); virtual int g(); }; template <int (S::*)()> struct A {}; void "
       "t(A<&S::g>) {}",
       {},
       "t__F35A__tm__26_XCM1SFv_iLM0_L_1_2_5g__1S"},
      // Where the names of templates' functions are those of any others.
      {"template <class T, int N> struct A {}; template <class T> T f(T t) { return t; }"
       "int t(A<int, -12>) { return f(1); }",
       {"--no_distinct_template_signatures"},
       "t__F19A__pt__10_iXCiL3n12 f__Fi"},
  };
  for (const auto& [source, mode, names] : cases) {
    Options options = {"--opencl=0", "--no_warnings"};
    options.insert(options.end(), mode.begin(), mode.end());
    EXPECT_EQ(linkerNames(source, options), names) << source;
  }
}

// Each level has the one before twice in its name.
TEST(Mangling, BoundsDoublingNames) {
  std::string source = "template <class T, class U> struct P { T* t; U* u; }; typedef P<int, int> P0;\n";
  for (int i = 1; i < 40; ++i) {
    const std::string last = "P" + std::to_string(i - 1);
    source += "typedef P<" + last + ", " + last + "> P" + std::to_string(i) + ";\n";
  }
  EXPECT_EQ(compile(source + "void f(P8*) {}", {"--c++"}).messages(), "");
  EXPECT_EQ(compile(source + "void f(P39*) {}", {"--c++"}).messages(), "41: error 1154");
}

}  // namespace
}  // namespace fe::test
