// Programs compute the same at every level as they do unoptimised.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "llvm_ext/opencl_passes/pipeline.h"
#include "program.h"
#include "runtime.h"
#include "source_path.h"

namespace {

using Words = std::vector<uint32_t>;

constexpr const char* kKernels[] = {"loops", "private_arrays", "structs",   "vectors",
                                    "math",  "calls",          "invariants"};

Program& provideMath(Program& program) {
  const auto provide = [&](const char* name, auto function) {
    program.provide(name, reinterpret_cast<void*>(+function));
  };
  provide("__sin_f32", [](float x) { return std::sin(x); });
  provide("__cos_f32", [](float x) { return std::cos(x); });
  provide("__sincos_pf32", [](float x, float* cosine) { return *cosine = std::cos(x), std::sin(x); });
  provide("__pow_f32", [](float x, float y) { return std::pow(x, y); });
  provide("__sqrt_f32", [](float x) { return std::sqrt(x); });
  provide("__fma_f32", [](float a, float b, float c) { return std::fma(a, b, c); });
  return program;
}

std::vector<Words> resultsOf(Program& program) {
  provideMath(program);
  std::mt19937 random(1);
  std::vector<Words> results;
  for (const char* kernel : kKernels) {
    for (const int n : {0, 1, 37}) {
      Words in(256), out(256, 5);
      for (uint32_t& word : in) word = random();
      program.function<void(uint32_t*, uint32_t*, int)>(kernel)(out.data(), in.data(), n);
      results.push_back(out);
    }
  }
  return results;
}

std::string kernels() { return readText(buildPath("tests/llvm_ext/opt/kernels.ll")); }

void expectUnchangedResults(Program& optimized) {
  Program plain(kernels());
  const std::vector<Words> expected = resultsOf(plain), actual = resultsOf(optimized);
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(actual[i], expected[i]) << kKernels[i / 3];
}

class Level : public testing::TestWithParam<std::tuple<bool, unsigned>> {};
INSTANTIATE_TEST_SUITE_P(GpuAndCpu, Level, testing::Combine(testing::Bool(), testing::Range(0u, 6u)));

TEST_P(Level, KeepsResults) {
  const auto [isGpu, level] = GetParam();
  Program program(kernels());
  program.hook.IsGPU = isGpu;
  program.hook.IsPreLink = true;
  program.hook.RegisterBudget = 32;
  if (level != 0) optimizeBeforeLink(program.module(), nullptr);
  program.hook.IsPreLink = false;
  program.optimize(level);
  if (isGpu) {
    EXPECT_EQ(program.count("define "), std::size(kKernels) + 1) << "only `mixed` stays a function";
  }
  EXPECT_EQ(program.count("call spir_func float @__cos_f32"), level == 0);
  EXPECT_EQ(program.count("kiv-held"), 0u);
  expectUnchangedResults(program);
}

TEST(Pipeline, DividesOnceForAQuotientAndItsRemainder) {
  Program program(R"(define spir_kernel void @f(i32 %a, i32 %b, i32 addrspace(1)* %p) {
    %rest = srem i32 %a, %b
    store i32 %rest, i32 addrspace(1)* %p
    %quotient = sdiv i32 %a, %b
    %q = getelementptr i32, i32 addrspace(1)* %p, i32 1
    store i32 %quotient, i32 addrspace(1)* %q
    ret void
  })");
  program.optimize();
  EXPECT_EQ(program.count("sdiv") + program.count("srem"), 1u) << program.text();
}

TEST(Pipeline, KeepsVariablesInRegistersForADebugger) {
  Program program(kernels());
  optimizeForDebugging(program.module(), true);
  EXPECT_GT(program.count("dbgmove"), 0u);
  EXPECT_EQ(program.count("alloca float"), 0u);
  expectUnchangedResults(program);
}

TEST(Pipeline, KeepsCallsWhenAskedToAndOnlyThen) {
  const auto functions = [](unsigned level, const std::vector<std::string>& options) {
    return Program(kernels()).optimize(level, options).count("define ") - std::size(kKernels);
  };
  EXPECT_EQ(functions(0, {"-disable-inlining"}), 4u);
  EXPECT_EQ(functions(2, {"-experimental-enable-calls", "-force-always-inliner-pass"}), 4u);
  EXPECT_EQ(functions(2, {"-force-always-inliner-pass"}), 1u);
}

// Whoever inlined the loop would get its 64 rounds.
TEST(Pipeline, WeighsFunctionsAsTheyAreOnceSimplified) {
  Program program(R"(
    define internal i32 @rounds(i32 %x) {
      br label %loop
    loop:
      %i = phi i32 [ 0, %0 ], [ %next, %loop ]
      %a = phi i32 [ %x, %0 ], [ %e, %loop ]
      %b = mul i32 %a, %a
      %c = lshr i32 %a, 3
      %d = xor i32 %b, %c
      %e = add i32 %d, %i
      %next = add i32 %i, 1
      %more = icmp ult i32 %next, 64
      br i1 %more, label %loop, label %end
    end:
      ret i32 %e
    }
    define void @__OpenCL_k_kernel(i32 %x, i32* %out) {
      %once = call i32 @rounds(i32 %x)
      %twice = call i32 @rounds(i32 %once)
      store i32 %twice, i32* %out
      ret void
    })");
  program.optimize(3, {"-experimental-enable-calls"});
  EXPECT_EQ(program.count("call fastcc i32 @rounds"), 2u) << program.text();
}

// Where no inliner follows, nothing waits for it.
TEST(Pipeline, InlinesFunctionsOfCountersWhereOtherCallsStay) {
  std::string source = "define internal float @__wave_f32(float %x0) {\n";
  for (int i = 0; i < 100; ++i) {
    const std::string last = "%x" + std::to_string(i);
    source += "%x" + std::to_string(i + 1) + " = fmul float " + last + ", " + last + "\n";
  }
  Program program(source + R"(
      ret float %x100
    }
    define void @__OpenCL_k_kernel(i32 %n, float* %out) {
      br label %loop
    loop:
      %i = phi i32 [ 0, %0 ], [ %next, %loop ]
      %x = sitofp i32 %i to float
      %y = call float @__wave_f32(float %x)
      %place = getelementptr float, float* %out, i32 %i
      store float %y, float* %place
      %next = add i32 %i, 1
      %more = icmp slt i32 %next, %n
      br i1 %more, label %loop, label %end
    end:
      ret void
    })");
  program.optimize(2, {"-disable-kiv-inline-all"});
  EXPECT_EQ(program.count("call "), 0u) << program.text();
}

TEST(Pipeline, KnowsNoCLibrary) {
  Program program(R"(
    @text = constant [4 x i8] c"hi\0A\00"
    declare i32 @printf(i8*, ...)
    declare i32 @__hsail_get_local_id(i32)
    define internal float @round(float %x) noinline { ret float 7.0 }
    define void @__OpenCL_k_kernel(float* %out) {
      call i32 (i8*, ...) @printf(i8* getelementptr ([4 x i8], [4 x i8]* @text, i32 0, i32 0))
      %unused = call i32 @__hsail_get_local_id(i32 0)
      %own = call float @round(float 1.5)
      store float %own, float* %out
      ret void
    })");
  program.optimize();
  EXPECT_EQ(program.count("puts"), 0u);
  EXPECT_EQ(program.count("__hsail_get_local_id"), 0u);
  EXPECT_EQ(program.count("store float 7.0"), 1u);
}

TEST(Pipeline, KnowsWhichQueriesAreNeverNegative) {
  const std::string text = R"(
    declare i32 @__hsail_get_QUERY(i32)
    define void @__OpenCL_k_kernel(i32* %out) {
      %answer = call i32 @__hsail_get_QUERY(i32 0)
      %rest = srem i32 %answer, 64
      store i32 %rest, i32* %out
      ret void
    })";
  constexpr std::pair<const char*, unsigned> kSignedDivisions[] = {
      {"local_id", 0}, {"local_size", 0}, {"global_id", 1}};
  for (const auto& [query, count] : kSignedDivisions) {
    Program program(with(text, "QUERY", query));
    EXPECT_EQ(program.optimize().count("srem"), count) << program.text();
  }
}

TEST(Pipeline, LoadsWhatIsLoadedAnywayBeforeTheChoice) {
  const std::string text = R"(
    define void @__OpenCL_k_kernel(i32* %in, i32* %out, i32 %n) {
      %value = load i32, i32* %in
      %is3 = icmp eq i32 %n, 3
      br i1 %is3, label %side, label %join
    side:
      %sum = add i32 %value, 5
      MORE
      br label %join
    join:
      %r = phi i32 [%sum, %side], [0, %0]
      store i32 %r, i32* %out
      ret void
    })";
  EXPECT_EQ(Program(with(text, "MORE", "")).optimize().count("br i1"), 0u);
  // Whoever doesn't come to a side that has to stay doesn't load for it.
  Program program(with(text, "MORE", "store volatile i32 1, i32* %out"));
  program.optimize();
  EXPECT_GT(program.text().find("load i32"), program.text().find("br i1")) << program.text();
}

TEST(Pipeline, ShowsImagesToTheCodeGeneratorAtLevelZero) {
  Program program(R"(
    %struct._image2d_t = type opaque
    declare void @use(%struct._image2d_t addrspace(1)*, i32*)
    define void @__OpenCL_k_kernel(%struct._image2d_t addrspace(1)* %image) {
      %slot = alloca %struct._image2d_t addrspace(1)*
      %variable = alloca i32
      store i32 1, i32* %variable
      store %struct._image2d_t addrspace(1)* %image, %struct._image2d_t addrspace(1)** %slot
      %loaded = load %struct._image2d_t addrspace(1)*, %struct._image2d_t addrspace(1)** %slot
      call void @use(%struct._image2d_t addrspace(1)* %loaded, i32* null)
      ret void
    })");
  EXPECT_EQ(program.optimize(0).count("%image, i32* null"), 1u);
  EXPECT_EQ(program.count("alloca i32"), 1u);
}

TEST(Barriers, KeepLoadsAndStoresOnTheirSides) {
  for (const char* options : {"-O0", "-O1", "-O3", "-O3 -fno-inline"}) {
    wave::Executable program(wave::Language::LlvmIr, readText(sourcePath("tests/llvm_ext/opt/barriers.ll")),
                             {wave::Chip::Sabrel, options});
    Words data(128), out(128), expected(128, 1);
    expected[64] = 11;
    program.run("k", {{128}, {128}}, {data, out});
    EXPECT_EQ(out, expected) << options;
  }
}

TEST(Barriers, TakeNoaliasOnlyFromWhatOthersMayWrite) {
  const std::string text = R"(
    declare void @FENCE()
    declare void @keep(i32 addrspace(1)**)
    declare i32 @__atomic_add_gi32(i32 addrspace(1)*, i32)
    define i32 addrspace(1)* @same(i32 addrspace(1)* %p) { ret i32 addrspace(1)* %p }
    define void @wait() { call void @FENCE()  ret void }
    define void @FUNCTION(i32 addrspace(1)* noalias %p) {
      %variable = alloca i32 addrspace(1)*
      store i32 addrspace(1)* %p, i32 addrspace(1)** %variable
      call void @wait()
      %held = load i32 addrspace(1)*, i32 addrspace(1)** %variable
      %q = call i32 addrspace(1)* @same(i32 addrspace(1)* %held)
      USE
      ret void
    })";
  constexpr const char *kStore = "store i32 0, i32 addrspace(1)* %q",
                       *kLoad = "%x = load i32, i32 addrspace(1)* %q", *kKernel = "__OpenCL_k_kernel";
  const struct {
    const char *fence, *use;
    bool keeps;
    const char* function = kKernel;
  } cases[] = {
      {"__kivil_barrier_global", kStore, false},
      {"__kivil_barrier_local", kStore, true},
      {"__hsail_barrier", kStore, false},
      {"barrier_price", kStore, true},
      {"__hsail_barrier", kLoad, true},
      {"__hsail_barrier", kLoad, false, "called"},  // its caller may have written
      {"__hsail_barrier", "call void @keep(i32 addrspace(1)** %variable)", false},
      {"__hsail_barrier", "%x = call i32 @__atomic_add_gi32(i32 addrspace(1)* %q, i32 1)", false},
  };
  for (const auto& [fence, use, keeps, function] : cases) {
    Program program(with(with(with(text, "FENCE", fence), "USE", use), "FUNCTION", function));
    EXPECT_EQ(program.run("kiv-remove-noalias").count("noalias"), keeps) << fence << ", " << use;
  }
}

}  // namespace
