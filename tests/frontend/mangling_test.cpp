// The names by which the linker knows the entities of a C++ program.
#include <gtest/gtest.h>

#include <map>

#include "frontend/fixture.h"
#include "frontend/il/entity_lists.h"
#include "frontend/mangle/mangle.h"

namespace fe::test {
namespace {

// The linker names of the program's own functions and variables, in the order of the source.
std::string linkerNames(const std::string& source) {
  std::string names;
  const auto add = [&](const a_source_correspondence& entity) {
    if (entity.decl_position.seq == 0) return;
    names += (names.empty() ? "" : " ") + std::string(entity.name);
  };
  const Compiled result = compile(source, {"--c++"}, [&] {
    for (const a_routine* routine : each(il_header.primary_scope->routines)) add(routine->source_corresp);
    for (const a_variable* variable : each(il_header.primary_scope->variables)) add(variable->source_corresp);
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
      {"namespace { int f() { return 1; } } int g(int i) { return f(); }", "f__3__NFv g__Fi"},
  };
  for (const auto& [source, names] : cases) EXPECT_EQ(linkerNames(source), names) << source;
}

}  // namespace
}  // namespace fe::test
