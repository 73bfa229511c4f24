// What the translator makes computes right, as device code.
#include <gtest/gtest.h>

#include <numeric>

#include "runtime.h"

namespace {

using Ints = std::vector<int32_t>;

// The body runs in one work-item. `in` holds 0, 1, 2 and so on, which the optimiser doesn't know.
struct Case {
  // It also becomes the name of the test, so it may hold only letters, digits and underscores, and
  // no two cases may share one.
  const char* name;
  // Stands before the kernel at file scope, for types, tables and functions that the body uses.
  const char* declarations;
  const char* body;
  // Its length is also that of `out`, so a body may write no further. Elements that the body
  // leaves alone stay 0.
  Ints expected;
};

// GoogleTest prints a failing parameter with this; the name tells more than the bytes of the
// struct.
std::ostream& operator<<(std::ostream& out, const Case& c) { return out << c.name; }

// Some of the numbers: the padded struct has its int at 4 and its shorts at 8, so it takes 12
// bytes and the table of two 24. The packed one has no gaps and takes 1 + 4 + 8 + 4 = 17. A shift
// by in[33] counts modulo 32 for an int, so 1 << 33 gives 2. In ThreeLanes the upper half of an
// int3 starts at z, so (8, 9) leaves 8 there and the 9 has no lane.
const Case kCases[] = {
    {"TablesOfPaddedStructs",
     "constant struct { char a; int b; short c[2]; } t[] = {{1, 2, {3}}, {4, 5, {6, 7}}};",
     "out[0] = t[in[1]].b; out[1] = t[in[1]].c[1]; out[2] = t[in[0]].c[1]; out[3] = sizeof t;",
     {5, 7, 0, 24}},
    {"UnionsAndStrings",
     R"(constant union { long l; char c[3]; } u[] = {{.c = {1, 2}}, {7}}; constant char s[2][8] = {"ab", "c"};)",
     "out[0] = u[in[0]].c[1]; out[1] = u[in[1]].l; out[2] = s[in[1]][0]; out[3] = s[in[0]][7];",
     {2, 7, 'c', 0}},
    {"SparseAndRepeated",
     "constant int t[20000] = {[3 ... 5] = 9, [19999] = 4};",
     "out[0] = t[in[2]]; out[1] = t[in[5]]; out[2] = t[19998 + in[1]]; constant int* p = &t[4]; out[3] = "
     "p[in[1]];",
     {0, 9, 4, 9}},
    {"PackedMembers",
     "struct __attribute__((packed)) P { char c; int i; long l; short s[2]; };",
     "local struct P p[2]; p[in[1]].i = 70000; p[in[1]].l = -3; p[in[1]].s[in[1]] = 5; p[in[1]].c = 1;"
     "struct P q = p[in[1]]; out[0] = q.i; out[1] = q.l; out[2] = q.s[1]; out[3] = sizeof q;",
     {70000, -3, 5, 17}},
    {"StructsAreValues",
     "typedef struct { int a[40]; float3 v; } S; S bump(S s, int i) { s.a[i]++; s.v.z = i; return s; }",
     "S a = {{1, 2}}; S b = bump(a, in[1]); a = in[0] ? a : bump(b, in[2]); out[0] = b.a[1] + b.a[2]; out[1] "
     "= a.a[2];"
     "out[2] = bump(a, 3).v.z; out[3] = (b = a).a[0];",
     {3, 1, 3, 1}},
    {"LargePrivateInitialiser",
     "#define T(n) n, n + 1, n + 2, n + 3, n + 4, n + 5, n + 6, n + 7\n",
     "for (int k = 0; k < in[2]; ++k) { int t[] = {T(1), T(9), T(17), T(25), T(33)}; t[in[39]] += k; out[k] "
     "= t[39]; }",
     {40, 41}},
    {"TablesOfOneName",
     "static const int t[] = {1, 2}; int f(int i) { return t[i]; }",
     "constant int t[] = {3, 4}; out[0] = f(in[1]); out[1] = t[in[1]];",
     {2, 4}},
    {"CaseRanges",
     "int f(int i) { switch (i) { case -9 ... 1: return 1; case 3: i++; case 5 ... 2000000000: return i; }"
     "return 0; }",
     "for (int i = 0; i < 6; ++i) out[i] = f(in[i]);",
     {1, 1, 0, 4, 0, 5}},
    {"DivisionsWithoutResultLeaveTheRest",
     "",
     "int a = 5 / in[0], b = (int)0x80000000 / -in[1], c = 1e30f * in[1]; out[0] = 1;"
     "if ((a ^ b ^ c) == 12345) out[2] = 0; out[1] = 2;",
     {1, 2, 0}},
    {"NarrowIntegersWrap",
     "",
     "char c = 126 + in[1]; c++; out[0] = c < 0; char2 v = (char2)(127, in[1]); v += (char)1;"
     "out[1] = v.x < 0; out[2] = in[1] << in[33];",
     {1, 1, 2}},
    {"Subscripts",
     "",
     "out[0] = 3[in]; out[1] = (in + 9)[(char)-in[2]]; out[2] = &in[7] - &in[2]; out[3] = \"xyz\"[in[1]];",
     {3, 7, 5, 'y'}},
    {"ThreeLanes",
     "",
     "int3 v = (int3)(in[1], in[2], in[3]); v.hi = (int2)(8, 9); out[0] = v.z; out[1] = v.odd.x;"
     "out[2] = as_int4(v).z; out[3] = as_float3((int4)(0x40000000)).z;",
     {8, 2, 8, 2}},
    {"StatementExpressions",
     "typedef struct { int a, b; } S;",
     "out[0] = ({ int t = in[2]; t * t; }); out[1] = ({ S s = {1, in[7]}; s; }).b;",
     {4, 7}},
    {"OwnFunctionsOfTheCLibrary",
     "int toascii(int x) { return x + 1; } int ffs(int x) { return 50; }",
     "out[0] = toascii(in[3]); out[1] = ffs(4);",
     {4, 50}},
    {"TablesOfAddresses",
     R"(constant char* constant names[] = {"ab", "cd"}; constant int t[] = {4, 5, 6};
        typedef struct { int n; constant int* p; } S; constant S rows[] = {{1, t}, {2, t + 1}, {3, 0}};)",
     "out[0] = names[in[1]][1]; S s = rows[in[1]]; out[1] = s.p[s.n - 1]; out[2] = !rows[in[2]].p;",
     {'d', 6, 1}},
    {"CasesThatFallThroughInPairs",
     "",
     "switch (in[2] & 3) { case 2: out[0] += 2; case 1: out[1] = 1; break;"
     "case 0: out[2] = in[7]; out[4] = 5; case 3: out[3] = 3; }",
     {2, 1, 0, 0, 0}},
    {"LocalArraysAreNotNull",
     "__attribute__((noinline)) int first(local int* p) { return p ? *p : -1; }",
     "local int a[2]; a[0] = in[5]; out[0] = first(a); out[1] = first(0);",
     {5, -1}},
    {"PointerSizedReinterpretations",
     "",
     "out[0] = as_ptrdiff_t(-(size_t)in[1]) < 0; out[1] = as_size_t(in - &in[1]) > 0;",
     {1, 1}},
    {"StaticTablesAreNotNull",
     "static const int t[] = {3, 4}; __attribute__((noinline)) int first(const int* p) { return p ? *p : -1; "
     "}",
     "out[0] = first(t); out[1] = first(0);",
     {3, -1}},
    {"AtomicsWithoutTheirPragma", "", "atom_add(out, 3); atom_max(out + 1, 4);", {3, 4}},
};

class Kernels : public testing::TestWithParam<Case> {};

TEST_P(Kernels, ComputeRight) {
  const Case& c = GetParam();
  const std::string source =
      std::string(c.declarations) + "\nkernel void k(global int* out, global int* in) {" + c.body + "}";
  // Each case is built once with optimisation and once without, on different chips, the second
  // also with the small memory model. A failure names the options, which are empty for the first
  // build.
  const wave::Build builds[] = {{wave::Chip::Sabrel, ""}, {wave::Chip::Vessa, "-O0", wave::Model::Small}};
  for (const wave::Build& build : builds) {
    // in[i] is i, so a body may take any index up to 63 from it.
    Ints out(c.expected.size()), in(64);
    std::iota(in.begin(), in.end(), 0);
    wave::Executable(wave::Language::OpenCl, source, build).run("k", {{1}, {1}}, {out, in});
    EXPECT_EQ(out, c.expected) << build.options;
  }
}
// Each case becomes a test of its own, called after its `name`, so that one can be run alone.
INSTANTIATE_TEST_SUITE_P(Translator, Kernels, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

TEST(Translator, ASamplerMayBeZero) {
  // The sampler is given as a plain 0 instead of the usual combination of constants.
  const char* const source = R"(
    constant sampler_t s = 0;
    kernel void k(read_only image2d_t i, global float4* out) { *out = read_imagef(i, s, (int2)(1, 0)); })";
  for (const char* options : {"", "-O0"}) {
    // The image has 2 by 2 texels with four floats each. All are 7, so the result doesn't depend
    // on which texel is read, only on a read that works.
    std::vector<float> texels(4 * 4, 7.0f), out(4);
    wave::Executable(wave::Language::OpenCl, source, {wave::Chip::Sabrel, options})
        .run("k", {{1}, {1}}, {wave::Argument::image({wave::ImageType::Plane, {2, 2}}, texels), out});
    EXPECT_EQ(out[0], 7.0f) << options;
  }
}

TEST(Translator, WorkItemsWriteLanesOfOneVector) {
  // Two work-items write different lanes of the same vector. If one of them loaded the vector,
  // changed its lanes and stored it whole, it could undo what the other has written. The last lane
  // is written by nobody and must keep its 4.
  wave::Executable program(wave::Language::OpenCl, R"(
    kernel void k(global int4* v) {
      if (get_global_id(0) == 0) (*v).xz = (int2)(1, 3);
      if (get_global_id(0) == 1) v[0].y = 2;
    })");
  Ints v = {0, 0, 0, 4};
  program.run("k", {{2}, {2}}, {v});
  EXPECT_EQ(v, (Ints{1, 2, 3, 4}));
}

// The work-items of a wave go in step, which programs use to save barriers.
TEST(Translator, VolatileLoadsSeeWhatOtherWorkItemsStored) {
  // There is no barrier: each step reads what another work-item stored in the step before. The
  // stores to s[t + 32] come first, so that they clear the upper part before the lower is filled.
  wave::Executable program(wave::Language::OpenCl, R"(
    kernel void k(volatile global int* sums) {
      volatile local int s[96];
      int t = get_local_id(0);
      s[t + 32] = 0;
      s[t] = sums[t];
      s[t] += s[t + 32], s[t] += s[t + 16], s[t] += s[t + 8], s[t] += s[t + 4];
      sums[t] = s[t];
      sums[t] += sums[t + 2], sums[t] += sums[t + 1];
    })");
  // 66 elements because the last work-item, 63, reads sums[t + 2]. All are 1, and each of the six
  // additions doubles what work-item 0 has: 2, 4, 8, 16, 32, 64.
  std::vector<int> sums(66, 1);
  program.run("k", {{64}, {64}}, {sums});
  EXPECT_EQ(sums[0], 64);
}

// What the last of these ifs tells of a work-item decides the next one, too.
TEST(Translator, WorkItemsWithVolatileValuesMeetBehindEachIf) {
  // Adds up in a tree, again without barriers. Those that skip an `if` must wait behind it for
  // those inside, or they go on to the next round, and at last to s[0], too early.
  wave::Executable program(wave::Language::OpenCl, R"(
    kernel void k(global int* sums) {
      volatile local int s[128];
      int t = get_local_id(0);
      s[t] = t, s[t + 64] = 0;
      for (int other = 32; other > 0; other /= 2)
        if (t < other) s[t] += s[t + other];
      int sum = s[0];
      if (t == 0) sums[64] = 1;
      sums[t] = sum;
    })");
  // Everyone must read the finished 0 + 1 + ... + 63 = 2016 from s[0]. The one element more shows
  // that the `if` for work-item 0 was run.
  std::vector<int> sums(65), expected(65, 2016);
  expected[64] = 1;
  program.run("k", {{64}, {64}}, {sums});
  EXPECT_EQ(sums, expected);
}

// The one that has the lock gives it back before it waits for the others.
TEST(Translator, WorkItemsOfAWaveTakeALockInTurn) {
  // The lock is given back inside the `if`. Had the wave to meet behind the loop before that
  // store, the others would wait for ever, so a mistake here shows as a test that doesn't end.
  wave::Executable program(wave::Language::OpenCl, R"(
    kernel void k(global int* lock, global int* sum) {
      for (bool done = false; !done;)
        if (atomic_cmpxchg(lock, 0, 1) == 0) {
          *sum = *sum * 3 + 1;
          atomic_xchg(lock, 0);
          done = true;
        }
    })");
  // Both buffers hold a single 0. Ten rounds of x * 3 + 1 from there give 1, 4, 13 and so on up to
  // (3^10 - 1) / 2 = 29524. An update that is lost leaves a smaller number.
  std::vector<int> lock(1), sum(1);
  program.run("k", {{10}, {10}}, {lock, sum});
  EXPECT_EQ(sum[0], 29524);
}

// Both the sum and the lock stand in a loop whose barriers LLVM moves to its begin or behind another loop.
TEST(Translator, BarriersInALoopLeaveWorkItemsTogether) {
  // With the default options, without inlining, and without optimisation, as the loops and the
  // barriers lie differently in each.
  for (const char* options : {"", "-fno-inline", "-O0"}) {
    SCOPED_TRACE(options);
    wave::Executable program(wave::Language::OpenCl, R"(
      void take(volatile global int* lock, int number) {
        for (bool done = false; !done;)
          if (atomic_cmpxchg(lock, 0, 1) == 0) {
            lock[1] += number;
            done = true;
            atomic_xchg(lock, 0);
          }
      }
      kernel void sumOfThoseLeft(global int* sum, global const int* x, int n) {
        local int s[64];
        int t = get_local_id(0), size = get_local_size(0);
        s[t] = 0;
        if (t >= n) return;
        s[t] = x[t];
        barrier(CLK_LOCAL_MEM_FENCE);
        for (int i = size / 2; i > 0; i >>= 1) {
          if (t < i) s[t] += s[t + i];
          barrier(CLK_LOCAL_MEM_FENCE);
        }
        if (t == 0) *sum = s[0];
      }
      kernel void lockInEachRound(volatile global int* lock, global int* sums, int rounds) {
        int sum = 0;
        for (int i = 0; i < rounds; i++) {
          take(lock, get_local_id(0));
          barrier(CLK_GLOBAL_MEM_FENCE);
          sum += lock[1];
          barrier(CLK_GLOBAL_MEM_FENCE);
        }
        sums[get_local_id(0)] = sum;
      })",
                             {wave::Chip::Sabrel, options});
    Ints x(64), sum(1), lock(2), sums(64);
    std::iota(x.begin(), x.end(), 0);
    // Only the work-items 0 to 23 pass the early return, and the barriers must work among those
    // that are left. The others have put 0 in their places, so the sum is 0 + 1 + ... + 23 = 276.
    program.run("sumOfThoseLeft", {{64}, {64}}, {sum, x, 24});
    EXPECT_EQ(sum[0], 23 * 24 / 2);
    program.run("lockInEachRound", {{64}, {64}}, {lock, sums, 3});
    // Each round adds 2016 to lock[1], so everyone reads 2016, 4032 and 6048. The first barrier
    // makes sure that all have added before anyone reads, the second that no one adds again before
    // all have read.
    EXPECT_EQ(sums, Ints(64, 2016 * (1 + 2 + 3)));
  }
}

TEST(Translator, VolatileStoresReachWhoWaitsForThem) {
  // Work-items from 64 on wait for a store that number 0 makes behind the barrier. The load must
  // stay in the loop and the store must not be dropped or held back; otherwise the test never
  // ends.
  wave::Executable program(wave::Language::OpenCl, R"(
    kernel void k(global int* answers) {
      volatile local int isReady;
      int t = get_local_id(0);
      if (t == 0) isReady = 0;
      barrier(CLK_LOCAL_MEM_FENCE);
      if (t == 0) isReady = 1;
      if (t >= 64) {
        while (!isReady) {}
        answers[t - 64] = t;
      }
    })");
  std::vector<int> answers(64);
  program.run("k", {{128}, {128}}, {answers});
  EXPECT_EQ(answers[63], 127);
}

// Nobody reads them in the program's own order.
TEST(Translator, LastStoresToGroupMemoryReachWhoWaitsForThem) {
  // Three ways to wait: a plain load with a fence, an atomic read, and a lock that work-items 0
  // and 64 take in turn. In each, the last store to `flag` has no later read in the same
  // work-item, so it could look dead. Without it the other side waits for ever.
  for (const std::string work : {
           "if (t == 64) flag[0] = 1; else if (t < 64) while (flag[0] == 0) mem_fence(CLK_LOCAL_MEM_FENCE);",
           "if (t == 64) flag[0] = 1; else if (t < 64) while (atomic_or(flag, 0) == 0) {}",
           "if (t % 64 == 0) { while (atomic_cmpxchg(flag, 0, 1) != 0) {} answers[0] += 1; flag[0] = 0; }",
       }) {
    wave::Executable program(wave::Language::OpenCl,
                             "kernel void k(global int* answers, local int* flag) {"
                             "  int t = get_local_id(0);"
                             "  if (t == 0) flag[0] = 0;"
                             "  barrier(CLK_LOCAL_MEM_FENCE);" +
                                 work + "answers[t + 1] = t; }");
    // One more than the work-items: element 0 counts for the lock, and each writes its number one
    // place further on, so the last one puts 127 in element 128.
    Ints answers(129);
    // Four bytes of group memory, room for the one int of `flag`.
    program.run("k", {{128}, {128}}, {answers, wave::Argument::local(4)});
    EXPECT_EQ(answers[128], 127) << work;
  }
}

TEST(Translator, OneBufferMayBePassedTwice) {
  // The pointer to `const` and the other one reach the same buffer. Since to[0] and from[0] are
  // then one element, the second read must be made anew and not reuse the first.
  wave::Executable program(wave::Language::OpenCl, R"(
    void twice(global const int* from, global int* to) { to[0] = from[0] + 1; to[1] = from[0] + 1; }
    kernel void k(global const int* from, global int* to, int shift) { twice(from, (global int*)from + shift); })");
  // With shift 0 the first store makes data[0] 2, and the second read gives 2 + 1 = 3. A reused
  // read would give 2 twice. The kernel needs `to` only as a parameter, hence the unused buffer.
  Ints data = {1, 0}, unused(1);
  program.run("k", {{1}, {1}}, {data, unused, 0});
  EXPECT_EQ(data, (Ints{2, 3}));
}

}  // namespace
