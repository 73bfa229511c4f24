// Initializers in each kind of storage, and the rarer declarations, as device code.
#include <gtest/gtest.h>

#include "wave/runtime.h"

namespace {

using Numbers = std::vector<int>;

// Runs the kernel `k(out, one)` in one work-item, optimised and not.
void expectOutput(const std::string& source, const Numbers& expected, const std::string& options = "",
                  bool isAlsoCplusplus = true) {
  for (const std::string level : {"", "-O0", "-x clc++"}) {
    if (level == "-x clc++" && !isAlsoCplusplus) continue;
    Numbers numbers(expected.size(), -1);
    wave::Executable(wave::Language::OpenCl, "#define put(x) (*out++ = (x))\n" + source,
                     {wave::Chip::Sabrel, options + ' ' + level})
        .run("k", {{1}, {1}}, {numbers, 1});
    EXPECT_EQ(numbers, expected) << level << '\n' << source;
  }
}

struct Initializer {
  const char* type;
  const char* list;  // V(n) is n: a constant, or in private memory also a value that is computed
  Numbers words;
};

constexpr const char* kTypes = R"(
    struct P { int x, y; };
    struct Q { int a; struct P p[2]; int b; };
    struct A { int a; union { int i; struct { int j, k; }; }; int z; };
    union U { int i; struct P p; };
    struct Text { char s[8]; int n; };
    struct Vectors { int4 v; int2 w[2]; };
    struct __attribute__((packed)) Packed { char a; int b; char c[3]; };
)";

const Initializer kInitializers[] = {
    {"int[4]", "{V(1)}", {1, 0, 0, 0}},
    {"int[2][3]", "{{V(1)}, 2, V(3)}", {1, 0, 0, 2, 3, 0}},
    {"int[7]", "{[5] = V(1), 2, [1 ... 3] = 7, [2] = V(3)}", {0, 7, 3, 7, 0, 1, 2}},
    {"struct Q", "{1, V(2), 3, V(4)}", {1, 2, 3, 4, 0, 0}},
    {"struct Q", "{.p[1].y = V(1), V(2), .p = {[0].y = 3}, .a = V(4)}", {4, 0, 3, 0, 0, 2}},
    {"struct P[3]", "{[0 ... 2].x = 5, [1].y = V(6), (struct P){V(7), 8}}", {5, 0, 5, 6, 7, 8}},
    {"struct A", "{.k = V(1), V(2)}", {0, 0, 1, 2}},
    {"union U[2]", "{{.p = {V(1), 2}}, [1].i = 9, [1].p.y = V(3)}", {1, 2, 0, 3}},
    {"struct Text", "{\"abcde\", V(1), .s[1] = V('B')}", {0x64634261, 0x65, 1}},
    {"struct Vectors",
     "{(int4)((int2)(V(1), 2), (int2)(V(3))), {V(4), {5, V(6)}}}",
     {1, 2, 3, 3, 4, 4, 5, 6}},
    {"struct Packed", "{1, V(0x05040302), {[2] = V(8)}}", {0x04030201, 0x08000005}},
};

struct Storage {
  const char* name;
  const char* atFileScope;  // of the object `v`, from T and LIST
  const char* inKernel;
  const char* space;
  bool isPrivate = false;
};

constexpr Storage kStorages[] = {
    {"Constant", "constant T v = LIST;", "", "constant"},
    {"ConstantInKernel", "", "constant T v = LIST;", "constant"},
    {"StaticConst", "static const T v = LIST;", "", "const"},
    {"Private", "", "T v = LIST;", "", true},
    {"CompoundLiteral", "", "T *literal = &(T)LIST;\n#define v (*literal)", "", true},
};

class Initializers : public testing::TestWithParam<Storage> {};

// Each object is read at run-time indices. A private one is then spoilt, and initialized again by a jump
// back.
std::string kernelFor(const Storage& storage, bool computed) {
  std::string atFileScope, inKernel;
  int number = 0;
  for (const Initializer& initializer : kInitializers) {
    const std::string n = std::to_string(number++);
    const std::string names =
        "#undef v\n#undef T\n#undef LIST\n#undef literal\n#define T T" + n + "\n#define literal literal" + n +
        "\n#define LIST " + initializer.list + "\n" +
        (std::string_view(storage.inKernel).find("literal") == std::string::npos ? "#define v v" + n + "\n"
                                                                                 : "");
    atFileScope += names + "typedef __typeof__(" + initializer.type + ") T;\n" + storage.atFileScope + "\n";
    inKernel += names + storage.inKernel + "\nfor (int i = 0; i < sizeof v / 4 * one; ++i) { put(((" +
                storage.space + " int *)&v)[i]);" + (storage.isPrivate ? "((int *)&v)[i] = -1;" : "") + "}\n";
  }
  return std::string("#define V(n) (n") + (computed ? " * one" : "") + ")\n" + kTypes + atFileScope +
         "kernel void k(global int *out, int one) { int round = 0; again:;\n" + inKernel +
         "if (++round < 2) goto again; }";
}

TEST_P(Initializers, GiveEveryWordItsValueEachTime) {
  Numbers expected;
  for (int round = 0; round != 2; ++round) {
    for (const Initializer& each : kInitializers)
      expected.insert(expected.end(), each.words.begin(), each.words.end());
  }
  expectOutput(kernelFor(GetParam(), false), expected);
  if (GetParam().isPrivate) expectOutput(kernelFor(GetParam(), true), expected);
}

INSTANTIATE_TEST_SUITE_P(In, Initializers, testing::ValuesIn(kStorages),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(DeclaredObjects, AreZeroedBehindACaseLabel) {
  expectOutput(R"(
      kernel void k(global int *out, int one) {
        for (int i = 0; i < 2 * one; ++i) {
          switch (one) {
            case 1:;
              int a[3] = {one};
              put(a[2 * one]);
              a[2 * one] = 5;
          }
        }
      })",
               {0, 0});
}

TEST(DeclaredObjects, OverriddenInitializersKeepTheirSideEffects) {
  expectOutput(R"(
      kernel void k(global int *out, int one) {
        int n = 0;
        int a[2] = {++n, 2, [0] = 7};
        put(n); put(a[0]); put(((int[]){[1] = n += one, [1] = 3})[1]); put(n);
      })",
               {1, 7, 3, 2});
}

TEST(DeclaredObjects, FlexibleMembersAndTablesWithoutAnAddressSpace) {
  expectOutput(R"(
      constant struct { int n; int rest[]; } node = {5, {6, 7}};
      static const int squares[] = {0, 1, 4, 9};
      int pick(const int *from, int i) { return from[i]; }
      kernel void k(global int *out, int one) {
        int own[] = {10, 11};
        put(node.rest[one]);
        put(pick(squares, 3 * one)); put(pick(one ? squares : own, one)); put(pick(own, one));
      })",
               {7, 9, 1, 11});
}

TEST(DeclaredObjects, AreAlignedAsTheirTypesAsk) {
  expectOutput(R"(
      constant char a = 1;
      constant long4 b = (long4)(2);
      constant char c __attribute__((aligned(64))) = 3;
      constant double16 d[] = {(double16)(4)};
      constant struct { char c; int16 v; } e = {5, (int16)(6)};
      constant char f = 7;
      kernel void k(global int *out, int one) {
        put((size_t)&b % 32); put((size_t)&c % 64); put((size_t)&d % 128); put((size_t)&e % 64);
        constant char *bytes[] = {&a, &c, &e.c, &f};
        put(*bytes[0 * one]); put(*bytes[one]); put(*bytes[2 * one]); put(*bytes[3 * one]);
        put(((constant long*)&b)[3 * one]); put(((constant double*)&d)[15 * one]); put(((constant int*)&e.v)[15 * one]);
      })",
               {0, 0, 0, 0, 1, 3, 5, 7, 2, 4, 6});
}

TEST(DeclaredObjects, MayLieInAPrivateAddressSpaceOfTheirOwn) {
  expectOutput(R"(
      int second(int *p) { return p[1]; }
      kernel void k(global int *out, int one) {
        int a[] = {one, 2, 3};
        private int *p = &a[one];
        put(second(a)); put(second(p));
        int *plain = a;
        put(*plain);
        int exponent;
        put(100 * frexp(2.75f * one, &exponent)); put(exponent);
      })",
               {2, 3, 1, 68, 2}, "-Wf,--enable-pvt-space");
}

TEST(DeclaredFunctions, OldStyleImplicitAndBuiltinNames) {
  expectOutput(R"(
      int narrow(c, f) char c; float f; { return c + f; }
      float sqrt(float x) { return x + 1; }
      int clamp(int x) { return -x; }
      kernel void k(global int *out, int one) {
        int later(int);
        put(narrow(257 * one, 2.5f)); put(sqrt(9.0f * one)); put(sqrt((float2)(16 * one)).y); put(clamp(one)); put(later(one));
      }
      int later(int x) { return x + 1; })",
               {3, 10, 4, -1, 2}, "", false);
}

TEST(LoweredOperators, BoolAndComplex) {
  expectOutput(R"(
      kernel void k(global int *out, int one) {
        bool b[2] = {256 * one};
        int i = 0;
        put(b[i++]--); put(b[0]); put(--b[0]); put(b[0] += 2); put(b[1]++); put(b[1] *= 0.5f); put(i);

        _Complex float z = 3 * one, w = one;
        __imag z = 4; __imag w = 2;
        _Complex float p = z * w, q = -p / w;
        p += ~z; p++;
        put(__real p); put(__imag p); put(__real q); put(__imag q); put(q == -z); put(q != -z); put(z - z ? 1 : 2); put((int)z);
      })",
               {1, 0, 1, 1, 0, 1, 1, -1, 6, -3, -4, 1, 0, 2, 3}, "", false);
}

}  // namespace
