// What later stages read in a module beyond its code, and what the translator refuses.
#include "e2l/options.h"
#include "frontend/driver/settings.h"
#include "translate.h"

namespace {

using Words = std::vector<std::string>;

// The front end decides the offsets, so padding that LLVM might place by its own rules has to be
// spelled out in the type, and each line below compares the full text of one type.
TEST(Module, HasStructsWithTheFrontEndsOffsets) {
  const Translation t(R"(
    struct A { char c; int i; }; struct __attribute__((packed)) P { char c; int i; };
    union U { int i; char c[6]; }; struct N { global struct M* m; char c; }; struct M { struct N n; float3 v; };
    void f(struct A* a, struct P* p, union U* u, struct N* n) {})");
  // The char takes byte 0 and the int has to start at byte 4, so three bytes of filling stand
  // between them.
  EXPECT_EQ(t.lineWith("%struct.A ="), "%struct.A = type { i8, [3 x i8], i32 }");
  // The angle brackets make the LLVM type packed. Without them LLVM would move the int from offset
  // 1 to 4.
  EXPECT_EQ(t.lineWith("%struct.P ="), "%struct.P = type <{ i8, i32 }>");
  // Six chars rounded up to the int's alignment make 8 bytes. The type has the int for the first
  // four and an array for the other four.
  EXPECT_EQ(t.lineWith("%union.U ="), "%union.U = type { i32, [4 x i8] }");
  // N points to M while M holds N by value, so the two types refer to each other. The vector
  // follows N without a written filling.
  EXPECT_EQ(t.lineWith("%struct.M ="), "%struct.M = type { %struct.N, <3 x float> }");
}

TEST(Module, GivesNoAliasOnlyToRestrict) {
  const std::string source = "kernel void k(global const int* a, global int* restrict b, char c) {}";
  const auto parameters = [&](const Words& words) {
    const std::string line = Translation(source, words).lineWith("define");
    // Cuts out the parameter list with both parentheses. "_kernel(" is 8 characters long, so
    // adding 7 lands on the opening one, and the length, last minus first plus 1, becomes rfind -
    // find - 6.
    return line.substr(line.find("_kernel(") + 7, line.rfind(')') - line.find("_kernel(") - 6);
  };
  EXPECT_EQ(parameters({}), "(i32 addrspace(1)* %a, i32 addrspace(1)* noalias %b, i8 signext %c)");
  // The option marks `a` as well, which has no `restrict` in the source, but leaves the char
  // alone, as it isn't a pointer.
  EXPECT_EQ(parameters({"--fkernel_alias"}),
            "(i32 addrspace(1)* noalias %a, i32 addrspace(1)* noalias %b, i8 signext %c)");
}

TEST(Module, FollowsTheOptionsForItsForm) {
  const struct {
    std::string option, source, part;  // which the option adds, or takes away
    bool adds = true;
  } rows[] = {
      {"--frestrict_noalias_disable", "kernel void k(global int* restrict b) {}", "noalias", false},
      {"--kernel_struct_abi",
       "struct S { int a[9]; }; kernel void k(struct S s, global int* p) { *p = s.a[1]; }",
       "%s.copy = alloca"},
      {"--disable_sret_lowering", "struct S { int a[9]; }; struct S f(global struct S* p) { return *p; }",
       " sret(", false},
      {"--disable_always_inline", "__attribute__((always_inline)) int f(int a) { return a; }", "alwaysinline",
       false},
      {"--force_target_triple", "int f(int a) { return a; }", "target triple = \"kivil-applecl-darwin11\""},
      {"--no_precise_fp32_divide_sqrt --precise_fp32_divide_sqrt", "float f(float a) { return 1 / a; }",
       "__precise_fp32_div"},
      {"--precise_fp32_divide_sqrt --no_precise_fp32_divide_sqrt", "float f(float a) { return 1 / a; }",
       "fdiv"},
  };
  // A row passes if the part is in the module exactly when `adds` says so. The option text goes
  // through splitOptions first, so a row may hold more than one option.
  for (const auto& [option, source, part, adds] : rows) {
    Words words;
    diz2llvm::splitOptions(option, words);
    EXPECT_EQ(Translation(source, words).has(part), adds) << option;
    // A single option has to make the difference, so the module without it must show the opposite.
    // The rows of two contrary options show only that the last one wins; which of them is the
    // default isn't checked.
    if (words.size() == 1) {
      EXPECT_EQ(Translation(source).has(part), !adds) << option;
    }
  }
}

// The objects stand in the source in the reverse of the order they should begin in, so only the
// priorities can tell it. An object without the attribute gets 65535, the largest and so the last.
TEST(Module, TellsAHostInWhichOrderItsObjectsBegin) {
  const Translation host(R"(
    struct A { A(); }; A last;
    A second __attribute__((init_priority(300))); A first __attribute__((init_priority(200)));)",
                         {"--c++", "--opencl=0", "--march=x86-64"});
  const std::string constructors = host.lineWith("@llvm.global_ctors");
  // Looks only for each priority's presence, not for its place in the list, as lower numbers run
  // first wherever they stand.
  for (const char* priority : {"i32 200,", "i32 300,", "i32 65535,"})
    EXPECT_NE(constructors.find(priority), std::string::npos) << constructors;
}

// An `__asm__` label replaces the name in the module. A weak declaration without a definition
// becomes `extern_weak`, so that its address may be null after linking.
TEST(Module, NamesWhatAHostLinksAsTheProgramSays) {
  const Translation host(R"(
    int answer(void) __asm__("other"); int w(void) __attribute__((weak)); extern int v __attribute__((weak));
    static int g(void) __attribute__((weakref("h"))); static int i(void) __attribute__((weakref("j"))); int j(void);
    extern int x __asm__("y"); int z __asm__("z1") = 3; int placed __attribute__((section("s"))) = 5;
    __attribute__((section("t"))) int f(void) { return w ? w() : answer() + g() + i() + j() + x + z + (&v ? v : 0); })",
                         {"--gcc", "--opencl=0", "--march=x86-64"});
  // `h` is reached only through a `weakref` and so stays weak, while `j` is also declared and
  // called by its own name, which makes it an ordinary declaration. The comparison of `w` with
  // null must survive, since folding it to true would call a missing function.
  for (const char* line :
       {"declare i32 @other()", "declare extern_weak i32 @w()", "declare extern_weak i32 @h()",
        "declare i32 @j()", "@v = extern_weak global i32", "@y = external global i32", "@z1 = global i32 3",
        "@placed = global i32 5, section \"s\"", "icmp ne (i32 ()* @w, i32 ()* null)",
        "define i32 @f() #0 section \"t\""})
    EXPECT_TRUE(host.has(line)) << line << host.text;
}

// Calls the front end directly, because `__thread` has to be turned on in its settings and the
// callback is the place for that.
TEST(Module, GivesEachThreadOfAHostItsVariables) {
  std::string text, log;
  diz2llvm::openclFrontEnd({{"--opencl=0", "--march=x86-64"},
                            "t.c",
                            "__thread int own; extern __thread int other; __thread int five = 5; int all;"
                            "int sum() { return own + other + five + all; }",
                            [] { fe::settings.thread_local_storage_specifier_enabled = true; }},
                           text, log, nullptr);
  // `all` is the counterexample: without `__thread` it stays one common variable that the threads
  // share.
  for (const char* line : {"@own = thread_local global i32 0", "@other = external thread_local global i32",
                           "@five = thread_local global i32 5", "@all = common global i32 0"})
    EXPECT_NE(text.find(line), std::string::npos) << line << '\n' << text << log;
}

TEST(Module, MarksWhatMayReachABarrier) {
  // `outer` is defined before the body of `inner` is seen, so the mark has to reach callers
  // whatever the order of the definitions. Without `--no_inlining` the call itself could vanish
  // and the test would show nothing about calls.
  const Translation t(R"(
    void inner(void); void outer(void) { inner(); } void inner(void) { barrier(CLK_LOCAL_MEM_FENCE); }
    float plain(float x) { return sin(x); })",
                      {"--no_inlining"});
  // Looks back from the definition to the nearest attribute comment. Of the 30 characters, ";
  // Function Attrs:" takes 17, which leaves 13 for " convergent" with its 11, so the word is found
  // only as the first attribute.
  const auto isConvergent = [&](const std::string& function) {
    const size_t definition = t.text.find(t.lineWith(function));
    return t.text.substr(t.text.rfind("; Function Attrs:", definition), 30).find("convergent") !=
           std::string::npos;
  };
  EXPECT_TRUE(isConvergent("define void @outer"));
  EXPECT_FALSE(isConvergent("define float @plain"));
}

TEST(Module, CarriesUnrollRequestsAndPreciseOperations) {
  const Translation t(
      "kernel void k(global float4* p) {\n#pragma unroll 4\nfor (int i = 0; i < 9; ++i) p[i] = sqrt(p[i]) / "
      "p[9]; }",
      {"--precise_fp32_divide_sqrt"});
  EXPECT_EQ(t.lineWith("!0 ="), "!0 = !{!\"t.cl\", i32 3, i32 1, i32 4}");
  EXPECT_TRUE(t.has("label %for.exit, !LoopPragmaInfo !0"));
  // The operands are float4, so the division and the root have to go to the functions for four
  // floats at once rather than to plain instructions.
  EXPECT_TRUE(t.has("@__precise_fp32_div_4f32") && t.has("@__precise_fp32_sqrt_4f32"));
}

TEST(Module, ConvertsByInstructionsOnlyWhereTheyRoundAndSaturateRight) {
  // The flag tells whether a `@__convert_` function is called. An instruction will do where the
  // result is exact or already rounds as asked: a short fits a float, and float to int cuts off by
  // default. An int such as 16777217 has no exact float, so `_rtp` needs a call, as does
  // saturation where values can lie out of range, such as a negative int for ulong.
  const std::pair<const char*, bool> cases[] = {
      {"convert_float(s)", false},   {"convert_float_rtp(s)", false}, {"convert_int(f)", false},
      {"convert_int_sat(b)", false}, {"convert_float_rtp(i)", true},  {"convert_uchar_sat(i)", true},
      {"convert_int_rte(f)", true},  {"convert_ulong_sat(i)", true},  {"convert_float_rtz(d)", true}};
  for (const auto& [call, isCalled] : cases) {
    const Translation t(std::string("double g(uchar b, short s, int i, float f, double d) { return ") + call +
                        "; }");
    EXPECT_EQ(t.status, 0) << t.log;
    EXPECT_EQ(t.has("@__convert_"), isCalled) << call;
  }
}

TEST(Module, IsNotMadeOfWhatHasNoTranslation) {
  for (const char* statement : {"__asm__(\"nop\");", "void* p = &&l; goto *p; l:;",
                                "int t[1 << 24] = {[0 ... (1 << 24) - 1] = 1}; *o = t[*o];"}) {
    const Translation t(std::string("kernel void k(global int* o) {\n") + statement + "\n}");
    EXPECT_EQ(t.status, 2) << statement;
    EXPECT_NE(t.log.find("line 2: error"), std::string::npos) << t.log;
    // A refusal leaves no half-written module behind, so a caller can't mistake one for a result.
    EXPECT_EQ(t.text, "");
  }
}

TEST(Module, HasNoTwoFunctionsOfOneName) {
  // Three ways to one name: labels on two kernels, labels on two functions with a call before
  // either has a body, and a `mangled_name` that two instances of a template share because it
  // doesn't depend on T.
  const std::pair<const char*, const char*> cases[] = {
      {"kernel void a(global int* p) __asm__(\"x\"); kernel void b(global int* p) __asm__(\"x\");\n"
       "kernel void a(global int* p) {}\nkernel void b(global int* p) {}",
       "--opencl=1.2"},
      {"int a(int) __asm__(\"x\"); int b(int) __asm__(\"x\"); int c(int i) { return b(i); }\n"
       "int a(int i) { return i; }\nint b(int i) { return 2; }",
       "--opencl=1.2"},
      {"template <class T> __attribute__((mangled_name(x))) kernel void a(global T* p) {}\n"
       "template kernel void a(global int*);\ntemplate kernel void a(global char*);",
       "--c++"},
  };
  for (const auto& [source, option] : cases) {
    const Translation t(source, {option});
    EXPECT_EQ(t.status, 2) << source;
    EXPECT_NE(t.log.find("error: a second function of this name"), std::string::npos) << t.log;
    EXPECT_EQ(t.text, "");
  }
}

TEST(Options, AreSplitIntoWords) {
  // Quotes go away and join what touches them, and an empty pair makes an empty word. A backslash
  // is dropped before a quote or another backslash but kept before `n`. The block between the two
  // `--kiv-options` words is left out as a whole.
  const std::pair<const char*, Words> cases[] = {
      {" a\t b ", {"a", "b"}},
      {R"(-D"A=1 + 2"x -I "")", {"-DA=1 + 2x", "-I", ""}},
      {R"(-DS=\"a\\b\n\")", {R"(-DS="a\b\n")"}},
      {"a --kiv-options-begin -w -foo --kiv-options-end b", {"a", "b"}},
  };
  for (const auto& [text, expected] : cases) {
    Words words;
    EXPECT_TRUE(diz2llvm::splitOptions(text, words));
    EXPECT_EQ(words, expected);
  }
  Words words;
  // A quote that is never closed is reported by the return value.
  EXPECT_FALSE(diz2llvm::splitOptions("-D\"open", words));

  const diz2llvm::OclOption block("a --kiv-options-begin -cl-mad-enable -foo --kiv-options-end b");
  EXPECT_EQ(block.standardOptionList, std::vector<std::string_view>{"-cl-mad-enable"});
  // What isn't a standard option stays as it was written, blanks included: the one before the
  // removed word, the one before `-foo` and the one after it. The words outside the block appear
  // in neither member.
  EXPECT_EQ(block.extendedOptions, "  -foo ");
}

}  // namespace
