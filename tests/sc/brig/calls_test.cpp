/*
 * Compiles HSAIL programs with function calls and checks what they compute, which errors they
 * raise and how large they grow. Tests of results go through Run, which translates the text,
 * builds the graph, puts the data into the program's memory, runs a single workgroup and reads the
 * same words back. Tests of refused programs go through ErrorOf, which stops after the graph. Both
 * use Translate, where the test parameter decides about inlining, so an expectation has to hold in
 * both modes unless it asks GetParam().
 */
#include <gtest/gtest.h>

#include "sc/brig/hsail.h"

using namespace sc;

namespace {

// Every program runs with real calls and with inlined ones.
struct Calls : testing::TestWithParam<bool> {
  static constexpr uint32_t kInlineAll = 113;  // the client's option

  HsailProgram Translate(std::string_view text) {
    uint32_t options[4] = {};
    // The options are a bit set in 32-bit words: option 113 is bit 17 of word 3, the last of the
    // four.
    if (GetParam()) options[kInlineAll / 32] |= 1u << kInlineAll % 32;
    return HsailProgram(text, SCCHIP_SABREL, options);
  }
  // The first words of a buffer that the program gets as its only argument.
  std::vector<uint32_t> Run(std::string_view text, const std::vector<uint32_t>& data,
                            uint32_t workitems = 1) {
    // The graph has to be built before the program runs. Grid and workgroup get the same size, so
    // the work-items share one group and can meet at barriers.
    HsailProgram program = Translate(text);
    program.BuildGraph();
    const uint64_t address = program.memory.Put(data);
    program.Run({{workitems, 1, 1}, {workitems, 1, 1}}, address);
    return program.memory.Get<uint32_t>(address, data.size());
  }
  // Translation and graph building are both inside the try, so it doesn't matter which of them
  // refuses the text. Exceptions other than CompileError pass through and fail the test.
  ErrorCode ErrorOf(std::string_view text) {
    try {
      Translate(text).BuildGraph();
    } catch (const CompileError& error) {
      return error.code;
    }
    return SCERR_NONE;
  }
};
// Bool() gives false and true, so each test runs twice, and the name tells which mode failed.
INSTANTIATE_TEST_SUITE_P(Brig, Calls, testing::Bool(),
                         [](const auto& info) { return info.param ? "Inlined" : "Called"; });

using Words = std::vector<uint32_t>;

// The kernel loads 1 from the first word and passes {5, 1, 6, 7}, which the callee stores over the
// data. Word 4 shows what the kernel reads from the first word afterwards: it must be 5, and a
// kernel that reused its earlier load would write 1. Word 5 is the 7 that the callee read at byte
// 12 of its argument and returned.
TEST_P(Calls, CalleesStoreWhatCallersReload) {
  const Words result = Run(R"(
    function &store(arg_u32 %last)(align 16 arg_u32 %values[4], arg_u64 %to) {
      ld_arg_u64 $d0, [%to];
      ld_v4_arg_u32 ($s0, $s1, $s2, $s3), [%values];
      st_v4_global_u32 ($s0, $s1, $s2, $s3), [$d0];
      ld_arg_u32 $s4, [%values][12];
      st_arg_u32 $s4, [%last];
    };
    kernel &k(kernarg_u64 %data) {
      ld_kernarg_u64 $d0, [%data];
      ld_global_u32 $s0, [$d0];
      {
        align 16 arg_u32 %values[4];
        arg_u64 %to;
        arg_u32 %last;
        mov_b32 $s1, 5;
        mov_b32 $s2, 6;
        mov_b32 $s3, 7;
        st_v4_arg_u32 ($s1, $s0, $s2, $s3), [%values];
        st_arg_u64 $d0, [%to];
        call &store (%last) (%values, %to);
        ld_arg_u32 $s1, [%last];
      }
      ld_global_u32 $s2, [$d0];
      st_global_u32 $s2, [$d0+16];
      st_global_u32 $s1, [$d0+20];
    };)",
                           {1, 2, 3, 4, 0, 0});
  EXPECT_EQ(result, (Words{5, 1, 6, 7, 5, 7}));
}

// The innermost function adds the work-item's number to the group size of 4, which gives 4 to 7.
// The kernel reaches it through another function, so what the dispatch supplies has to pass
// through two levels of calls.
TEST_P(Calls, CalleesOfCalleesSeeTheDispatch) {
  const Words result = Run(R"(
    function &id(arg_u32 %id)() {
      workitemid_u32 $s0, 0;
      workgroupsize_u32 $s1, 0;
      add_u32 $s0, $s0, $s1;
      st_arg_u32 $s0, [%id];
    };
    function &between(arg_u32 %id)() {
      {
        arg_u32 %inner;
        call &id (%inner) ();
        ld_arg_u32 $s0, [%inner];
      }
      st_arg_u32 $s0, [%id];
    };
    kernel &k(kernarg_u64 %data) {
      {
        arg_u32 %id;
        call &between (%id) ();
        ld_arg_u32 $s0, [%id];
      }
      ld_kernarg_u64 $d0, [%data];
      workitemid_u32 $s1, 0;
      mul_u32 $s1, $s1, 4;
      cvt_u64_u32 $d1, $s1;
      add_u64 $d0, $d0, $d1;
      st_global_u32 $s0, [$d0];
    };)",
                           {0, 0, 0, 0}, 4);
  EXPECT_EQ(result, (Words{4, 5, 6, 7}));
}

// Group memory is used by the callee only, private memory by both.
TEST_P(Calls, CalleesUseAllMemory) {
  const Words result = Run(R"(
    function &swap(arg_u32 %out)(arg_u32 %in) {
      group_u32 %shared[4];
      private_u32 %own;
      ld_arg_u32 $s0, [%in];
      st_private_u32 $s0, [%own];
      workitemid_u32 $s1, 0;
      mul_u32 $s1, $s1, 4;
      st_group_u32 $s0, [%shared][$s1];
      barrier;
      sub_u32 $s1, 12, $s1;
      ld_group_u32 $s2, [%shared][$s1];
      ld_private_u32 $s0, [%own];
      add_u32 $s0, $s0, $s2;
      barrier;
      st_arg_u32 $s0, [%out];
    };
    kernel &k(kernarg_u64 %data) {
      private_u32 %kept;
      ld_kernarg_u64 $d0, [%data];
      workitemid_u32 $s1, 0;
      mul_u32 $s1, $s1, 4;
      cvt_u64_u32 $d1, $s1;
      add_u64 $d0, $d0, $d1;
      ld_global_u32 $s0, [$d0];
      st_private_u32 $s0, [%kept];
      {
        arg_u32 %in;
        arg_u32 %out;
        st_arg_u32 $s0, [%in];
        call &swap (%out) (%in);
        ld_arg_u32 $s0, [%out];
      }
      ld_private_u32 $s2, [%kept];
      mul_u32 $s2, $s2, 100;
      add_u32 $s0, $s0, $s2;
      st_global_u32 $s0, [$d0];
    };)",
                           {1, 2, 3, 4}, 4);
  EXPECT_EQ(result, (Words{105, 205, 305, 405}));
}

// Otherwise the caller's set-up of a register that callees share would look dead.
TEST_P(Calls, CallsReadTheBaseOfPrivateMemory) {
  HsailProgram program = Translate(R"(
    function &load()() { ld_u32 $s0, [$d0]; };
    kernel &k() { { call &load () (); } };)");
  program.BuildGraph();
  const std::string text = program.Text();
  // With inlining the load itself stands in the kernel, otherwise the call stands for it.
  // Whichever it is, its printed line has to name flat_scratch among what it reads. If the text
  // has neither, reader is npos and substr throws, which fails the test too.
  const size_t reader = text.find(GetParam() ? "flat_load" : "= call");
  EXPECT_NE(text.substr(reader, text.find('\n', reader) - reader).find("flat_scratch"), std::string::npos)
      << text;
}

// A function that returns from the middle, called in a loop and again behind it, once for nothing.
TEST_P(Calls, ReturnsFromTheMiddle) {
  // The start value makes the loop take both returns: 25, 15 and 12 are at least 10 and fall by
  // 10, while 5 and 2 rise by 7. The call behind the loop passes 5 and names no output, so it must
  // leave the 9 in $s5 alone.
  const Words result = Run(R"(
    function &step(arg_u32 %out)(arg_u32 %in) {
      ld_arg_u32 $s0, [%in];
      cmp_lt_b1_u32 $c0, $s0, 10;
      cbr $c0, @small;
      sub_u32 $s0, $s0, 10;
      st_arg_u32 $s0, [%out];
      ret;
    @small:
      add_u32 $s0, $s0, 7;
      st_arg_u32 $s0, [%out];
      ret;
    };
    kernel &k(kernarg_u64 %data) {
      ld_kernarg_u64 $d0, [%data];
      ld_global_u32 $s5, [$d0];
      mov_b32 $s6, 0;
    @loop:
      {
        arg_u32 %in;
        arg_u32 %out;
        st_arg_u32 $s5, [%in];
        call &step (%out) (%in);
        ld_arg_u32 $s5, [%out];
      }
      add_u32 $s6, $s6, 1;
      cmp_ne_b1_u32 $c0, $s6, 5;
      cbr $c0, @loop;
      {
        arg_u32 %in;
        st_arg_u32 $s6, [%in];
        call &step () (%in);
      }
      st_global_u32 $s5, [$d0];
    };)",
                           {25});
  EXPECT_EQ(result[0], 9u);  // 15, 5, 12, 2, 9
}

// Both modes refuse the same calls: of a function that is declared but has no body, of a function
// by itself, and of an address in a register.
TEST_P(Calls, CallsThatCantBeMade) {
  const char* kernel = "kernel &k() { { call &f () (); } };";
  EXPECT_EQ(ErrorOf(std::string("function &f()(); ") + kernel), SCERR_UNDEFINED_LABEL);
  EXPECT_EQ(ErrorOf(std::string("function &f()() { { call &f () (); } }; ") + kernel),
            SCERR_UNSUPPORTED_INSTRUCTION);
  EXPECT_EQ(ErrorOf("kernel &k() { { call $d0 () (); } };"), SCERR_UNSUPPORTED_INSTRUCTION);
}

// The bodies are of the kinds refused above, but the kernel doesn't reach them, so they must not
// stop it from compiling.
TEST_P(Calls, FunctionsWithoutCallersDontMatter) {
  EXPECT_EQ(ErrorOf(R"(
    function &recursive()() { { call &recursive () (); } };
    function &indirect()() { { call $d0 () (); } };
    kernel &k() {};)"),
            SCERR_NONE);
}

// Bounds the instructions by 20 for each function, 4000 in all. If each step of the chain copied
// again what the steps below had already copied, the laneid instructions alone would come to about
// 200 * 200 / 2 = 20000.
TEST_P(Calls, LongChainsAreCopiedOnce) {
  constexpr int kFunctions = 200;
  std::string text = "function &f0()() {};";
  for (int i = 1; i <= kFunctions; ++i)
    text += "function &f" + std::to_string(i) + "()() { laneid_u32 $s0; { call &f" + std::to_string(i - 1) +
            " () (); } };";
  HsailProgram program =
      Translate(text + "kernel &k() { { call &f" + std::to_string(kFunctions) + " () (); } };");
  program.BuildGraph();
  EXPECT_LT(program.compiler().nextInstId, 20 * kFunctions);
}

// Each function calls the one before it twice.
TEST_P(Calls, InlinedCallsMayNotMultiply) {
  std::string text = "function &f0()() {};";
  for (int i = 1; i < 40; ++i) {
    const std::string call = "{ call &f" + std::to_string(i - 1) + " () (); }";
    text += "function &f" + std::to_string(i) + "()() {" + call + call + "};";
  }
  EXPECT_EQ(ErrorOf(text + "kernel &k() { { call &f39 () (); } };"),
            GetParam() ? SCERR_OUT_OF_MEMORY : SCERR_NONE);
}

}  // namespace
