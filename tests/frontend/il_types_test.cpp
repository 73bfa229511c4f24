// Which types agree and convert, how they are written in messages, and what of a program reaches the back
// end.
#include <gtest/gtest.h>

#include "frontend/fixture.h"
#include "frontend/il_text/debug_display.h"
#include "frontend/il_text/il_text.h"
#include "frontend/types/predicates.h"

namespace fe::test {
namespace {

TEST(TypeText, IsADeclarationAsCWritesIt) {
  const std::pair<const char*, const char*> cases[] = {
      {"__global const float4* restrict x", "const __global float4 *__restrict__ x"},
      {"unsigned long (*x)[2][3]", "ulong (*x)[2][3]"},
      {"const char* const* (*x)[4]", "const char *const *(*x)[4]"},
      {"struct S* x", "struct S *x"},
      {"Vector x", "int3 x"},
      {"const Number x", "const Number x"},
  };
  for (const auto& [declaration, expected] : cases) {
    std::string text;
    const std::string source =
        "struct S; typedef int3 Vector; typedef int Number; void f(" + std::string(declaration) + ") {}";
    const Compiled compiled = compile(source, {}, [&] {
      text = form_declaration(il_header.primary_scope->last.routine->assoc_scope->parameters->type, "x");
    });
    EXPECT_EQ(text, expected) << compiled.log;
  }
}

TEST(TypeText, ShowsEveryLevelToADeveloper) {
  std::string text;
  compile("typedef int Number; struct S { const Number* p; short2 v[3]; } s(void) {}", {},
          [&] { text = db_type(f_skip_typerefs(il_header.primary_scope->last.routine->type->return_type)); });
  EXPECT_EQ(text, R"(struct S {
  field "p", type = ptr to const typeref typeref "Number" int, offset = 0
  field "v", type = array [3] of typeref "short2" vector of short (size = 2 ), offset = 4
} : size = 16, alignment = 4)");
}

TEST(TypeConversions, KeepAddressSpacesAndVectorsApart) {
  enum Verdict { clean, warned, refused };
  const std::pair<const char*, Verdict> cases[] = {
      {"__global const int* q = g;", clean},
      {"__global void* q = g;", clean},
      {"__global int* q = (void*)0;", clean},
      {"__global float* q = (__global float*)g;", clean},
      {"__local float* q = (__local float*)tile;", clean},
      {"__local float (*q)[4] = tile;", clean},
      {"__constant char* q = \"text\";", clean},
      {"float4 q = 1;", clean},
      {"__global float* q = g;", warned},
      {"__global int* q = (__global const int*)g;", warned},
      {"__global int* q = (__global int*)4;", warned},
      {"__local int* q = g;", refused},
      {"int* q = g;", refused},
      {"void* q = g;", refused},
      {"__local int* q = (__local int*)g;", refused},
      {"__global float* q = (__global float*)tile;", refused},
      {"float4 q = (int4)1;", refused},
      {"float4 q = (float4)(float3)1;", refused},
  };
  for (const auto& [declaration, expected] : cases) {
    const Compiled compiled =
        compile("__kernel void k(__global int* g) { __local float tile[4][4]; tile[0][0] = 0; (void)tile;" +
                std::string(declaration) + " (void)q; }");
    const Verdict verdict = compiled.status != exit_compiled ? refused
                            : compiled.log.empty()           ? clean
                                                             : warned;
    EXPECT_EQ(verdict, expected) << declaration << '\n' << compiled.log;
  }
}

TEST(TypeCompatibility, DecidesOverRedeclarations) {
  const std::pair<const char*, bool> cases[] = {
      {"void f(signed int); void f(const int);", true},
      {"void f(int (*)[]); void f(int (*)[3]);", true},
      {"enum E { e = -1 }; void f(enum E); void f(int);", true},
      {"void f(char); void f(signed char);", false},
      {"void f(float3); void f(float4);", false},
      {"void f(__global int*); void f(__local int*);", false},
      {"void f(int (*)[]); void f(int (*)[3]); void f(int (*)[4]);", false},
      {"enum E { e }; enum F { g }; void f(enum E); void f(enum F);", false},
  };
  for (const auto& [source, compatible] : cases) {
    const Compiled compiled = compile(source);
    EXPECT_EQ(compiled.status == exit_compiled, compatible) << source << '\n' << compiled.log;
  }
}

TEST(TypeCompatibility, EndsOnTypesThatGrowWithoutBound) {
  std::string typedefs = "typedef int t0;";
  std::string functions = "typedef int t0, u0;";
  for (int i = 0; i < 100'000; ++i) {
    const std::string before = std::to_string(i), after = std::to_string(i + 1);
    typedefs += "typedef t" + before + " t" + after + ";";
    if (i < 60)
      for (const std::string name : {"t", "u"})
        functions += "typedef void " + name + after + "(" + name + before + "*, " + name + before + "*);";
  }
  EXPECT_EQ(compile(typedefs).status, exit_terminated);
  EXPECT_EQ(compile(functions + "t60 f; u60 f;").status, exit_terminated);
}

std::string namesInFileScope(const std::string& source, const Options& options = {}) {
  std::string names;
  const Compiled compiled = compile(source, options, [&] {
    for (const a_variable* variable : each(il_header.primary_scope->variables))
      names += form_name(variable->source_corresp) + ' ';
    for (const a_routine* routine : each(il_header.primary_scope->routines))
      names += form_name(routine->source_corresp) + ' ';
  });
  return compiled.status == exit_compiled ? names : compiled.log;
}

TEST(NeededEntities, AreThoseThatExportedOnesReach) {
  EXPECT_EQ(namesInFileScope(R"(
      static __constant int unused = 1, pointed_to = 2;
      static __constant int* __constant table[] = {&pointed_to};
      int declared(void);
      static int dead_leaf(void) { return unused; }
      static int dead(void) { return dead_leaf() + declared(); }
      static int leaf(void) { return *table[0]; }
      static __attribute__((used)) void kept(void) {}
      __kernel void k(__global int* out) { *out = leaf(); })"),
            "pointed_to table leaf kept k ");
}

TEST(NeededEntities, AreFoundAlongALongChainOfCalls) {
  std::string source = "static int f0(void) { return 0; }\n";
  for (int i = 1; i <= 5000; ++i)
    source += "static int f" + std::to_string(i) + "(void) { return f" + std::to_string(i - 1) + "(); }\n";
  EXPECT_EQ(namesInFileScope(source + "int top(void) { return f5000(); }").substr(0, 6), "f0 f1 ");
}

}  // namespace
}  // namespace fe::test
