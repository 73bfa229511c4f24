// What declarations leave in the IL and in the kernels' records.
#include <gtest/gtest.h>

#include "fixture.h"
#include "frontend/il/il_def.h"
#include "frontend/opencl/kernel_meta.h"
#include "frontend/types/layout.h"

namespace fe::test {
namespace {

void inspect(const std::string& source, const std::function<void()>& check, const Options& options = {}) {
  bool inspected = false;
  const Compiled compiled = compile(source, options, [&] {
    inspected = true;
    check();
  });
  EXPECT_TRUE(inspected) << source.substr(0, 200) << "\n" << compiled.log.substr(0, 1000);
}

const a_variable* variableNamed(std::string_view name) {
  for (const a_variable* variable : each(il_header.primary_scope->variables)) {
    if (variable->source_corresp.name && variable->source_corresp.name == name) return variable;
  }
  throw std::logic_error("no variable " + std::string(name));
}

// "{3x0 .b 7}": three zeros, then 7 for the member b of a union.
std::string shapeOf(const a_constant* constant) {
  switch (constant->kind) {
    case ck_init_repeat:
      return std::to_string(constant->count) + "x" + shapeOf(constant->constant);
    case ck_designator:
      return std::string(".") + constant->field->source_corresp.name;
    case ck_string:
      return '"' + std::string(constant->value) + '"';
    case ck_aggregate: {
      std::string members;
      for (const a_constant* member : each(constant->first_constant)) {
        members += (members.empty() ? "" : " ") + shapeOf(member);
      }
      return "{" + members + "}";
    }
    default:
      return std::to_string(constant->integer_value);
  }
}

TEST(DeclaredIl, InitializersAreOrderedAndStaySparse) {
  const std::pair<const char*, const char*> cases[] = {
      {"int v[1000000000] = {1}", "{1}"},
      {"char v[] = {[3999999999] = 1, [1] = 2}", "{0 2 3999999997x0 1}"},
      {"char v[2000000000] = {[0 ... 1999999999] = 7, [5] = 1}", "{5x7 1 1999999994x7}"},
      {"int v[4][2] = {[0 ... 2][0] = 1, [1 ... 3][1] = 2}", "{{1} 2x{1 2} {0 2}}"},
      {"int v[2][2] = {[0 ... 1] = 1, 2}", "{{1} {1 2}}"},
      {"int v[2][2] = {{1, 2}, {3, 4}, [0] = {5}, [1] = 6}", "{{5} {6 4}}"},
      {"union { int a; struct { int x, y; } b; } v = {1, .b.y = 2}", "{.b {0 2}}"},
      {"union { int a, b; } v = {.b = 2, .a = 1}", "{1}"},
      {"struct { int a; struct { int b; union { int c, d; }; }; int e; } v = {.d = 1, 2}",
       "{0 {0 {.d 1}} 2}"},
      {"struct { char s[4]; int n; } v[] = {\"ab\", 1, [0].s[1] = 9}", "{{{97 9 0} 1}}"},
      {"char v[] = {\"ab\"}", "\"ab\""},
      {"struct { int n, rest[]; } v = {1, {2, 3}}", "{1 {2 3}}"},
  };
  for (const auto& [declaration, shape] : cases) {
    inspect(std::string("constant ") + declaration + ";", [&, declaration = declaration, shape = shape] {
      EXPECT_EQ(shapeOf(variableNamed("v")->initializer.constant), shape) << declaration;
    });
  }
}

TEST(DeclaredIl, DescendingDesignatorsAndManyFieldsAreFoundByIndex) {
  constexpr int count = 20000;
  std::string fields, byField, byIndex;
  for (int i = count; i-- > 0;) {
    fields += "int f" + std::to_string(count - 1 - i) + ";";
    byField += ".f" + std::to_string(i) + " = 1,";
    byIndex += "[" + std::to_string(i) + "] = 1,";
  }
  inspect("constant struct {" + fields + "} s = {" + byField + "}; constant int a[] = {" + byIndex + "};",
          [] {
            EXPECT_EQ(list_length(variableNamed("s")->initializer.constant->first_constant), size_t{count});
            EXPECT_EQ(size_of_type(variableNamed("a")->type), 4u * count);
          });
}

TEST(DeclaredIl, LocalVariablesMoveToTheFileScopeWithTheirAlignment) {
  inspect(R"(
    kernel void k(global int *out) {
      local char flag;
      local int tile[3] __attribute__((aligned(64)));
      *out = flag + tile[*out];
    })",
          [] {
            const a_variable* tile = variableNamed("k_cllocal_tile");
            EXPECT_EQ(address_space_of(tile->type), as_local);
            EXPECT_EQ(alignment_of_variable(tile), 64u);
            EXPECT_EQ(oclMetaInstance->getKernelEntry("k")->localArrays.size, 64u + 12);
          });
}

TEST(DeclaredIl, AlignedBehindAStarIsTheDeclarationsAlone) {
  inspect("constant int *__attribute__((aligned(32))) constant a = 0; constant int *constant b = 0;", [] {
    EXPECT_EQ(alignment_of_variable(variableNamed("a")), 32u);
    EXPECT_EQ(alignment_of_variable(variableNamed("b")), 4u);
  });
}

TEST(DeclaredIl, EnumerationsGetTheFirstTypeThatHoldsTheirValues) {
  const std::pair<const char*, an_integer_kind> cases[] = {
      {"enum { a, b }", ik_unsigned_int},
      {"enum { a = -1, b }", ik_int},
      {"enum { a = -1, b = 0xffffffff }", ik_long},
      {"enum { a = 0xffffffff, b }", ik_unsigned_long},
      {"enum { a = 200, b } __attribute__((packed))", ik_unsigned_char},
      {"enum __attribute__((packed)) { a = -200, b }", ik_short},
  };
  for (const auto& [type, kind] : cases) {
    inspect(std::string("constant ") + type + " v = b;", [type = type, kind = kind] {
      EXPECT_EQ(f_skip_typerefs(variableNamed("v")->type)->int_kind, kind) << type;
    });
  }
}

TEST(DeclaredIl, KernelAttributesAreRecorded) {
  inspect(R"(
    kernel __attribute__((reqd_work_group_size(8, 4, 2), vec_type_hint(uint4)))
    void k(constant float table[16], constant int *p __attribute__((max_constant_size(1024))),
           global int *out __attribute__((pointer_target_aligned(256)))) {})",
          [] {
            const OclKernel& kernel = *oclMetaInstance->getKernelEntry("k");
            EXPECT_EQ(kernel.reqdWorkGroupSize, (a_work_size{8, 4, 2}));
            EXPECT_TRUE(is_vector_type(kernel.vecTypeHint));
            EXPECT_FALSE(kernel.vecTypeHintIsSigned);
            EXPECT_EQ(kernel.constPtrParamSizes, (std::map<std::string, int>{{"p", 1024}, {"table", 64}}));
            const a_scope* body = il_header.primary_scope->last.routine->assoc_scope;
            EXPECT_EQ(body->last.parameter->pointer_target_alignment, 256u);
          });
}

TEST(DeclaredIl, OverloadedKernelsHaveTheirOwnNamesAndRecords) {
  inspect(R"(
    __attribute__((reqd_work_group_size(1, 1, 1))) kernel void k(global int* o, constant int c[4]) {}
    __attribute__((reqd_work_group_size(2, 1, 1))) kernel void k(global float* o, constant int c[8]);
    __attribute__((reqd_work_group_size(3, 1, 1), mangled_name(third))) kernel void k(global char* o);
    kernel void k(global int* o, constant int c[4]);
    kernel void k(global float* o, constant int c[8]) {}
    kernel void k(global char* o) {}
    __attribute__((mangled_name(fourth))) kernel void other(constant int c[2]) {})",
          [] {
            const std::pair<const char*, std::pair<int, int>> kernels[] = {
                {"k", {1, 16}}, {"k__FPagfPaci", {2, 32}}, {"third", {3, 0}}, {"fourth", {0, 8}}};
            for (const auto& [name, facts] : kernels) {
              const OclKernel* kernel = oclMetaInstance->getKernelEntry(name);
              ASSERT_TRUE(kernel) << name;
              EXPECT_EQ(kernel->reqdWorkGroupSize.value_or(a_work_size{})[0], uint64_t(facts.first)) << name;
              const auto size = kernel->constPtrParamSizes.find("c");
              EXPECT_EQ(size == kernel->constPtrParamSizes.end() ? 0 : size->second, facts.second) << name;
            }
          },
          {"--c++"});
}

// Each truncation leaves the scanners of declarations in the middle of another construct.
TEST(DeclaredIl, EveryTruncationEndsWithAMessage) {
  const std::string source =
      "struct __attribute__((packed)) S { enum E { a = 1, b } e; union { int i; char c[4]; }; int (*p)[2]; };"
      "int old(x, y) char y; { return x + y; } int named(int, ...) asm(\"other\") __attribute__((nonnull(), "
      "const));"
      "kernel void k(global int *o) { struct S s[] = {{b, .i = *o}, [1 ... 2].c = \"a\"}; *o = "
      "(int2)(s[1].i, 2).y; }";
  EXPECT_EQ(compile(source, {"--relax"}).messages(), "1: warning 1054");
  for (size_t length = source.find("kernel") + 1; length != source.size(); ++length) {
    EXPECT_NE(compile(source.substr(0, length), {"--relax"}).messages().find("error"), std::string::npos)
        << length;
  }
  for (size_t length = 0; length != source.find("kernel"); ++length) {
    EXPECT_NE(compile(source.substr(0, length) + " @", {"--relax"}).messages().find("error"),
              std::string::npos)
        << length;
  }
}

}  // namespace
}  // namespace fe::test
