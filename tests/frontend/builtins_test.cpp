// What a program finds declared, and which instance a call of a builtin names.
#include <gtest/gtest.h>

#include <set>

#include "frontend/builtin_instances.h"
#include "frontend/il/walk.h"

namespace fe::test {
namespace {

// The names that the linker sees of the routines that the source's functions call, in order.
std::vector<std::string> calleesOf(const std::string& source, const Options& options = {}) {
  struct Callees final : an_il_walker {
    bool enter_expr(an_expr_node* node) override {
      if (node->kind == enk_routine) names.push_back(node->routine->source_corresp.name);
      return true;
    }
    std::vector<std::string> names;
  } callees;
  const Compiled result = compile(source, options, [&] {
    for (a_routine* routine : each(il_header.primary_scope->routines))
      if (routine->assoc_scope) callees.traverse(routine->assoc_scope->assoc_block);
  });
  EXPECT_EQ(result.log.substr(0, 2000), "");
  return callees.names;
}

void expectEachInstanceIsChosenForItsOwnTypes(const Options& options) {
  const std::vector<BuiltinInstance> instances = allBuiltinInstances(options);
  ASSERT_GT(instances.size(), 7000u);
  std::string source = kEnableBuiltinExtensions;
  std::set<std::string> linkNames;
  for (const BuiltinInstance& instance : instances) {
    EXPECT_TRUE(linkNames.insert(instance.linkName).second) << instance.linkName;
    source += instance.caller("call" + std::to_string(linkNames.size()));
  }
  const std::vector<std::string> callees = calleesOf(source, options);
  ASSERT_EQ(callees.size(), instances.size());
  for (size_t i = 0; i < instances.size(); ++i) EXPECT_EQ(callees[i], instances[i].linkName);
}

TEST(Builtins, EachInstanceIsChosenForItsOwnTypes) {
  expectEachInstanceIsChosenForItsOwnTypes({"--opencl=2.0", "--march=gpu-64"});
}

TEST(Builtins, EachGeneratedInstanceIsChosenForItsOwnTypes) {
  expectEachInstanceIsChosenForItsOwnTypes({"--no_table_builtin"});
}

TEST(Builtins, InstancesHaveTheLibrarysNames) {
  struct Case {
    const char* call;
    const char* callee;
  };
  const Case cases[] = {
      {"ldexp(f4, i4)", "__ldexp_4f32"},
      {"fract(f4.x, g)", "__fract_gf32"},
      {"frexp(f4, &i4)", "__frexp_4f32_p4i32"},
      {"select(f4, f4, u4)", "__select_4f32_4u32"},
      {"shuffle2(f4, f4, u4.xy)", "__shuffle2_4f32_2u32"},
      {"vload4(0, c)", "__vload4_cf32"},
      {"vstore4(f4, 0, g)", "__vstore4_gf32"},
      {"vstore_half4_rtz(f4, 0, h)", "__vstore_half4_rtz_gf16_4f32"},
      {"convert_int4_sat_rte(f4)", "__convert_int4_sat_rte_4f32"},
      {"convert_uchar_sat_rtz(f4.x)", "__convert_uchar_sat_f32"},
      {"convert_float4_rte(i4)", "__convert_float4_4i32"},
      {"async_work_group_copy(l, g, 1, 0)", "__async_work_group_copy_lf32"},
      {"read_imagef(image, s, f4.xy)", "__read_imagef_image2d_2f32"},
      {"read_imagef(image, i4.xy)", "__read_imagef_image2d"},
      {"get_image_dim(image)", "__get_image_dim_image2d"},
      {"atomic_xchg(l, 1.0f)", "__atomic_xchg_lf32"},
      {"atomic_load_explicit(g, memory_order_relaxed)", "__atomic_load_explicit_no_mem_scope_gf32"},
      {"get_global_id(0)", "get_global_id"},
  };
  for (const Case& each : cases) {
    const std::string source =
        "void f(float4 f4, int4 i4, uint4 u4, global float* g, local float* l, constant float* c,"
        "global half* h, read_only image2d_t image, sampler_t s) {" +
        std::string(each.call) + "; }";
    for (const char* form : {"--table_builtin", "--no_table_builtin"})
      EXPECT_EQ(calleesOf(source, {"--opencl=2.0", form}), std::vector<std::string>{each.callee});
  }
}

TEST(Builtins, OnlyThoseThatAreNamedAreDeclared) {
  size_t routines = 0;
  compile("float f(float x) { float step = x; return sin(step); }", {"--no_remove_unneeded_entities"},
          [&] { routines = list_length(il_header.primary_scope->routines); });
  EXPECT_EQ(routines, 1u + 12);
}

TEST(Builtins, NamesBelongToTheProgramWhereTheLanguageDoesNotHaveThem) {
  struct Case {
    const char* source;
    const char* freeWith;
    const char* takenWith;
  };
  const Case cases[] = {
      {"typedef float float3;", "--opencl=1.0", "--opencl=1.1"},
      {"enum { shuffle };", "--opencl=1.0", "--opencl=1.1"},
      {"enum { popcount };", "--opencl=1.1", "--opencl=1.2"},
      {"enum { image1d_t };", "--opencl=1.1", "--opencl=1.2"},
      {"enum { memory_order };", "--opencl=1.2", "--opencl=2.0"},
      {"enum { memory_scope_device };", "--opencl=1.2", "--opencl=2.0"},
      {"enum { atomic_load };", "--opencl=1.2", "--opencl=2.0"},
      {"enum { debug_break };", "--march=gpu", "--march=x86"},
      {"enum { __builtin_ia32_addps };", "--mmmx", "--msse"},
      {"enum { __builtin_ia32_pcmov };", "--mavx", "--msse5"},
      {"enum { char32 };", "--msse4.2", "--mavx"},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(compile(each.source, {each.freeWith}).log, "") << each.source;
    EXPECT_EQ(compile(each.source, {each.takenWith}).status, exit_errors) << each.source;
  }
}

TEST(Builtins, OneAtomicsExtensionHidesNoOther) {
  const std::vector<std::string> callees = calleesOf(R"(
      #pragma OPENCL EXTENSION cl_khr_int64_base_atomics : enable
      int add(global int* p, global long* q, local uint* r) { return atom_add(p, 1) + atom_add(q, 1) + atom_max(r, 1); })",
                                                     {"--march=gpu-64"});
  EXPECT_EQ(callees, (std::vector<std::string>{"__atom_add_gi32", "__atom_add_gi64", "__atom_max_lu32"}));
}

TEST(Builtins, AnExtensionAddsToNamesThatAreInUse) {
  const std::vector<std::string> callees = calleesOf(R"(
      int popcnt(int x);
      int before(global int* p) { return atomic_inc(p); }
      #pragma OPENCL EXTENSION cl_kiv_popcnt : enable
      #pragma OPENCL EXTENSION cl_ext_atomic_counters_32 : enable
      #pragma OPENCL EXTENSION cl_kiv_c11_atomics : enable
      int after(counter32_t c, global atomic_int* p) {
        return popcnt(atomic_inc(c)) + atomic_load_explicit(p, memory_order_acquire, memory_scope_device);
      })");
  EXPECT_EQ(callees, (std::vector<std::string>{"__atomic_inc_gi32", "popcnt", "__atomic_inc_counter32",
                                               "__atomic_load_explicit_gi32"}));
}

TEST(Builtins, NoAtomicsWithoutOpenClsTypes) {
  const std::string enable = "#pragma OPENCL EXTENSION cl_kiv_c11_atomics : enable\n";
  EXPECT_EQ(compile(enable, {"--opencl=0"}).log, "");
  EXPECT_EQ(compile(enable, {"--c++", "--opencl=0"}).log, "");
}

TEST(Builtins, ADeclarationInABlockMeansTheBuiltin) {
  size_t routines = 0;
  compile(
      "uint f(void) { uint get_work_dim(void); return get_work_dim(); } uint g(void) { return "
      "get_work_dim(); }",
      {}, [&] { routines = list_length(il_header.primary_scope->routines); });
  EXPECT_EQ(routines, 3u);
}

TEST(Builtins, FencesTakeAnyFlagsWithoutAWarning) {
  const Compiled result = compile(R"(void f(uint mask) {
      cl_mem_fence_flags flags = CLK_LOCAL_MEM_FENCE;
      flags |= CLK_GLOBAL_MEM_FENCE;
      barrier(flags); barrier(0); barrier(mask); mem_fence(flags);
      barrier(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE);
    })");
  EXPECT_EQ(result.log, "");
}

TEST(Environment, MacrosAndEnumeratorsHaveTheirValues) {
  const std::pair<const char*, const char*> cases[] = {
      {"--opencl=1.2",
       "CL_VERSION_1_0 == 100 && CL_VERSION_1_1 == 110 && __OPENCL_C_VERSION__ == CL_VERSION_1_2"},
      {"--opencl=1.1",
       "__OPENCL_VERSION__ == 110\n#if defined CL_VERSION_1_2 || defined __OPENCL_C_VERSION__\n&& "
       "0\n#endif\n"},
      {"--opencl=2.0", "(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE | CLK_IMAGE_MEM_FENCE) == 7"},
      {"--opencl=2.0", "memory_scope_work_group == 0 && memory_scope_all_svm_devices == 2"},
      {"--opencl=1.2", "CLK_Rx == 2 && CLK_RGx == 4 && CLK_RGBx == 8"},
      {"--march=gpu", "sizeof(size_t) == 4 && sizeof(intptr_t) == 4"},
      {"--march=gpu-64", "sizeof(size_t) == 8 && sizeof(ptrdiff_t) == 8 && sizeof(double3) == 32"},
  };
  for (const auto& [option, condition] : cases)
    EXPECT_EQ(compile(std::string("typedef int check[") + condition + " ? 1 : -1];", {option}).log, "")
        << condition;
}

TEST(Builtins, MayBeMembersOfNamespaces) {
  const std::string source =
      "namespace std { using ::sqrt; struct C { float v; }; C sqrt(C c) { return c; } }\n"
      "float f(float x) { using namespace std; C c = { x }; return sqrt(x) + sqrt(c).v + std::sqrt(x); }";
  EXPECT_EQ(compile(source, {"--c++", "--opencl=1.2"}).messages(), "");
}

}  // namespace
}  // namespace fe::test
