// Hostile source ends in a program or a message, whatever the caller's stack.
#include <gtest/gtest.h>
#include <pthread.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

constexpr size_t kSmallStack = 256 << 10;
constexpr int kLevels = 100000;

// The IL isn't turned into text: that of deep nesting is mostly indentation.
an_exit_status compileOnSmallStack(const std::string& source, std::string& log) {
  an_exit_status status{};
  std::function<void()> body = [&] {
    status = dizcpfe({{"--support_all_extensions"}, "test.cl", source, [] {}}, log);
  };
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kSmallStack);
  const auto call = [](void* function) -> void* {
    (*static_cast<std::function<void()>*>(function))();
    return nullptr;
  };
  pthread_t thread;
  EXPECT_EQ(pthread_create(&thread, &attributes, call, &body), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  return status;
}

std::string repeated(const std::string& text, int count) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

struct Nesting {
  const char* name;
  const char* head;
  const char* opening;
  const char* core;
  const char* closing;
  const char* tail;
};

constexpr const char* kValue = "int g(int); int f(int i, global int* p) { return ";
constexpr const char* kBody = "void f(int i) { ";

constexpr Nesting kNestings[] = {
    {"Parentheses", kValue, "(", "i", ")", "; }"},
    {"Negations", kValue, "~", "i", "", "; }"},
    {"Casts", kValue, "(int)", "i", "", "; }"},
    {"Sizeofs", kValue, "sizeof ", "i", "", "; }"},
    {"Calls", kValue, "g(", "i", ")", "; }"},
    {"Subscripts", kValue, "p[", "i", "]", "; }"},
    {"Sums", kValue, "", "i", "+i", "; }"},
    {"Conjunctions", kValue, "", "i", "&&i", "; }"},
    {"Commas", kValue, "", "g(i)", ",g(i)", "; }"},
    {"Assignments", kValue, "i=", "1", "", "; }"},
    {"Conditionals", kValue, "i?i:", "i", "", "; }"},
    {"StatementExpressions", kValue, "({", "i", ";})", "; }"},
    {"Swizzles", "int2 f(int2 v) { return ", "", "v", ".yx", "; }"},
    {"VectorLiterals", "int2 f(int i) { return ", "(int2)(", "i", ")", "; }"},
    {"Blocks", kBody, "{", "", "}", "}"},
    {"Ifs", kBody, "if(i)", "++i;", "", "}"},
    {"ElseIfs", kBody, "if(i)++i;else ", "++i;", "", "}"},
    {"Loops", kBody, "for(;i;)", "--i;", "", "}"},
    {"Switches", kBody, "switch(i)case 1:", "--i;", "", "}"},
    {"Pointers", "void f(int ", "*", "p", "", ");"},
    {"Declarators", "typedef int ", "(", "t", ")", ";"},
    {"Arrays", "typedef int ", "", "t", "[1]", ";"},
    {"Typeofs", "typedef ", "__typeof__(", "int", ")", " t;"},
    {"Structs", "typedef ", "struct{", "int", " m;}", " t;"},
    {"Initializers", "constant int a[] = ", "{", "1", "}", ";"},
    {"AttributeArguments", "void f(void) __attribute__((unknown(", "(", "", ")", ")));"},
    {"Groups", "", "#if 1\n", "", "#endif\n", ""},
    {"SkippedGroups", "", "#if 0\n", "", "#endif\n", ""},
    {"Conditions", "#if ", "(", "1", ")", "\n#endif"},
    {"Invocations", "#define I(x) x\n", "I(", "", ")", ""},
    {"PragmaOperators", "", "_Pragma(", "\"\"", ")", ""},
    {"Splices", "", "\\\n", "\n", "", ""},
};

class DeepNesting : public testing::TestWithParam<Nesting> {};

TEST_P(DeepNesting, CompilesOrIsRefused) {
  const Nesting& n = GetParam();
  std::string log;
  const an_exit_status status = compileOnSmallStack(
      n.head + repeated(n.opening, kLevels) + n.core + repeated(n.closing, kLevels) + n.tail, log);
  EXPECT_TRUE(status == exit_compiled || log.find("error: ") != std::string::npos) << log.substr(0, 500);
}

INSTANTIATE_TEST_SUITE_P(Limits, DeepNesting, testing::ValuesIn(kNestings),
                         [](const auto& test) { return test.param.name; });

TEST(Limits, MacrosThatDoubleAreStopped) {
  std::string chain = "#define M0\n";
  for (int i = 1; i <= 60; ++i) {
    const std::string lower = " M" + std::to_string(i - 1);
    chain += "#define M" + std::to_string(i) + lower + lower + '\n';
  }
  const std::string nested = repeated("D(", 60) + "x" + repeated(")", 60);
  for (const std::string& source :
       {chain + "M60", "#define D(x) x x\n" + nested, "#define P(x) x##x\n#define D(x) P(x)\n" + nested,
        "#define S(x) #x\n#define D(x) S(x)\n" + nested}) {
    std::string log;
    EXPECT_EQ(compileOnSmallStack(source, log), exit_terminated);
    EXPECT_NE(log.find("would be too large"), std::string::npos) << log;
  }
}

// What passes through many macros needs its room only once.
TEST(Limits, MuchTextMayPassThroughManyMacros) {
  const std::string head = "#define I(x) x\n#define D(x) x x\n";
  const std::string text = repeated("D(", 15) + ";" + repeated(")", 15);
  std::string log;
  EXPECT_EQ(compileOnSmallStack(head + repeated("I(", 80) + text + repeated(")", 80), log), exit_compiled)
      << log;
}

TEST(Limits, WarningsStopBeforeTheLogIsHuge) {
  std::string log;
  EXPECT_EQ(compileOnSmallStack(repeated("#warning w\n", 30000) + "#error last", log), exit_terminated);
  EXPECT_EQ(log.find("line 20000"), std::string::npos);
  EXPECT_NE(log.find("last"), std::string::npos);
}

TEST(Limits, EveryTruncationOfAProgramEnds) {
  const std::string sample = R"(#define AT(p, ...) (p)[__VA_ARGS__] /* c */
#if defined(A) || 1 // d
#pragma OPENCL EXTENSION cl_khr_subgroups : enable
#endif
typedef struct __attribute__((aligned(8))) s { int a[2]; union { float f; } u; } t;
enum e { E = 'x' }; constant t c = {.a = {[1] = 0x1}, {1.5f}};
static inline int g(int (*a)[2]) { return **a ? sizeof(t) : -E; }
kernel void k(global float4* p, int n) {
  local int l[4];
  _Pragma("unroll 2") for (int i = 0; i < n; ++i) AT(p, i).xy += (float2)(1, c.u.f);
  switch (n) { case 1 ... 2: do l[0]++; while (--n); default: printf("%d" "\n", g(&(t){0}.a)); }
})";
  std::string log;
  ASSERT_EQ(compileOnSmallStack(sample, log), exit_compiled) << log;
  for (size_t length = 0; length < sample.size(); ++length) {
    log.clear();
    const an_exit_status status = compileOnSmallStack(sample.substr(0, length), log);
    EXPECT_EQ(status == exit_compiled, log.find("error") == std::string::npos) << length << log;
    EXPECT_EQ(log.find("Error limit"), std::string::npos) << length << log;
  }
}

// Each jump destroys the objects that it leaves: jumps with one goal share the calls, others can't.
TEST(Limits, BoundTheCodeOfJumpsPastObjects) {
  constexpr int objects = 1000;
  std::string returns, gotos, labels;
  for (int i = 0; i < objects; ++i) {
    const std::string n = std::to_string(i), last = std::to_string(i * 7 % objects);
    const std::string object = "int a" + n + " __attribute__((cleanup(end))) = k; if (k == " + n + ") ";
    returns += object + "return 1;\n";
    gotos += "{ " + object + "goto l" + last + ";\n";
    labels = "l" + n + ": k++; }\n" + labels;
  }
  const std::string head = "void end(int* t) { *t = 0; }\nint f(int k) {\n";
  std::string log;
  EXPECT_EQ(compileOnSmallStack(head + returns + "return 0; }", log), exit_compiled) << log;
  EXPECT_EQ(compileOnSmallStack(head + gotos + labels + "return 0; }", log), exit_terminated);
  EXPECT_NE(log.find("program too large"), log.npos);
}

}  // namespace
}  // namespace fe::test
