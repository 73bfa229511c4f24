// What the expression scanner refuses and warns about. Each wrong program has a valid neighbour.
#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

// The statements of a case stand in line 2, where they can use all these names.
std::string program(const std::string& statements) {
  return "struct S { int a; int b[2]; }; struct Later; union U { int i; float f; }; "
         "__constant int k[2] = {1, 2}; int g(int); void take(int*); "
         "void f(int i, uint u, float x, int4 i4, uint4 u4, float4 f4, int3 i3, const float4 c4, struct S s, "
         "int* p, __global int* gp, __local int* lp, __constant int4* cp, __global half* h, "
         "__global float4* vp, struct Later* later, read_only image2d_t in, write_only image2d_t out) {\n" +
         statements + "\n}\n";
}

struct Case {
  const char* wrong;
  int message;
  const char* neighbour;
};

void expectOne(const char* severity, std::initializer_list<Case> cases, Options options = {}) {
  options.push_back("--diag_suppress=553");  // set but never used
  for (const Case& each : cases) {
    const Compiled wrong = compile(program(each.wrong), options);
    EXPECT_EQ(wrong.messages(), std::string("2: ") + severity + ' ' + std::to_string(each.message))
        << each.wrong;
    EXPECT_EQ(wrong.il.empty(), severity == std::string("error")) << each.wrong;
    const Compiled neighbour = compile(program(each.neighbour), options);
    EXPECT_EQ(neighbour.messages(), "") << each.neighbour;
    EXPECT_EQ(neighbour.status, exit_compiled) << each.neighbour;
  }
}

TEST(Expressions, OperandsHaveTheTypesOfTheirOperators) {
  expectOne("error", {
                         {"i = missing + missing;", 20, "i = i + i;"},
                         {"i = 1 + ;", 29, "i = 1 + +1;"},
                         {"i = (i + 1;", 18, "i = (i + 1);"},
                         {"i = x % 2;", 31, "i = u % 2;"},
                         {"i = ~x;", 31, "i = !x;"},
                         {"i = s * 2;", 32, "i = s.a * 2;"},
                         {"if (s) g(1);", 41, "if (p) g(1);"},
                         {"p = p + p;", 31, "i = p - p;"},
                         {"later++;", 855, "p++;"},
                         {"i = p == x;", 42, "i = p == 0;"},
                         {"s = i ? s : 1;", 42, "s = i ? s : s;"},
                         {"i = *i;", 75, "i = *&i;"},
                         {"i = i[1];", 144, "i = 1[p];"},
                         {"i = s.c;", 136, "i = s.b[1];"},
                         {"i = i.a;", 157, "i = (&s)->a;"},
                         {"i = s->a;", 44, "i = (*&s).a;"},
                         {"i = later->a;", 396, "i = later != 0;"},
                         {"i = (struct S)i;", 119, "x = ((union U)x).f;"},
                         {"i = sizeof(struct Later);", 70, "i = sizeof(later);"},
                         {"switch (x) { default: ; }", 31, "switch (s.a) { default: ; }"},
                     });
}

TEST(Expressions, OnlyModifiableLvaluesAreTargets) {
  expectOne("error", {
                         {"i + 1 = 2;", 139, "*(p + 1) = 2;"},
                         {"s.b = p;", 139, "p = s.b;"},
                         {"(i ? i : u) = 2;", 139, "*(i ? &i : p) = 2;"},
                         {"k[0] = 1;", 139, "i = k[0];"},
                         {"cp->x = 1;", 139, "i = cp->x;"},
                         {"cp[0].x++;", 139, "i4.x++;"},
                         {"c4.xy = 1;", 139, "f4.xy = c4.zw;"},
                         {"f4.xx = 1;", 138, "f4.xy = f4.xx;"},
                         {"f4.s010.lo += 1;", 138, "f4.s310.lo += 1;"},
                         {"p = &(i + 1);", 161, "p = &(int){i + 1};"},
                         {"p = &i4.x;", 2340, "p = (int*)&i4;"},
                     });
}

// Only plain C has them.
TEST(Expressions, BitFieldsHaveNoSizeAndNoAddress) {
  const auto messages = [](const std::string& value) {
    return compile("struct { unsigned a : 3; int b; } s; int f(void) { return " + value + "; }",
                   {"--opencl=0"})
        .messages();
  };
  EXPECT_EQ(messages("sizeof s.a"), "1: error 71");
  EXPECT_EQ(messages("*&s.a"), "1: error 141");
  EXPECT_EQ(messages("sizeof(+s.a) + *&s.b + (s.a - 8 < 0)"), "");
}

TEST(Expressions, VectorsMatchInShapeAndElements) {
  expectOne("error",
            {
                {"f4 = f4 + i4;", 1697, "f4 = f4 + i;"},
                {"i4 = i4 + i3;", 1691, "i3 = i4.xyz + i3;"},
                {"i4 = i4 * p;", 32, "i4 = i4 + 1.5f;"},
                {"i4 = i4 & p;", 1690, "i4 = i4 & u;"},
                {"f4 = f4 & f4;", 1698, "i4 = f4 && f4;"},
                {"f4 = ~f4;", 1698, "i4 = !f4;"},
                {"f4 <<= 1;", 1698, "u4 <<= i4;"},
                {"f4 >>= f4;", 1698, "u4 = u4 >> i4;"},
                {"f4 %= 2;", 1698, "i4 %= 2;"},
                {"f4 = f4 % 2;", 31, "i4 = i4 % 2;"},
                {"i = 2 << i4;", 31, "i4 = i4 << 2;"},
                {"f4++;", 31, "i4++;"},
                {"i += i4;", 516, "i4 += i;"},
                {"f4 = i4;", 516, "f4 = convert_float4(i4);"},
                {"f4 = (float4)i4;", 174, "f4 = (float4)i;"},
                {"i4 = i4 < u4;", 42, "i4 = u4 < 2;"},
                {"if (i4) g(1);", 852, "if (any(i4)) g(1);"},
                {"f4 = i ? f4 : i4;", 42, "f4 = i ? f4 : 1;"},
                {"f4 = f4 ? f4 : f4;", 2301, "f4 = u4 ? f4 : f4;"},
                {"i3 = i4 ? i3 : i3;", 2301, "f4 = i4 ? 1 : 2.5f;"},
                {"char4 c = i; c = c ? 1 : 0;", 2301, "char4 c = i; c = c ? c.x : c.y; i4 = i4 ? c.x : c.y;"},
                {"f4 = i4 ? f4 : i4;", 2293, "f4 = i4 ? x : f4;"},
                {"x = f4[1];", 2321, "x = f4.S1;"},
                {"i = i3.w;", 137, "i = ((int8)(i4, i4)).w + ((int16)1).wzyx.x;"},
                {"x = f4.xs0;", 137, "x = f4->X;"},
                {"f4 = f4.xyzwx;", 137, "f4 = f4.xyzwxyzw.odd;"},
                {"f4 = f4.s0000000000000000000000000000000000000000000000000000000000000000;", 137,
                 "f4 = f4.s0000;"},
            });
  expectOne("error", {{"x = f4[4];", 178, "f4[i] = f4[3];"}, {"x = f4[x];", 31, "x = f4[u];"}},
            {"--vecsubscript"});
}

TEST(Expressions, PointersStayInTheirAddressSpace) {
  expectOne("error", {
                         {"gp = lp;", 516, "*gp = *lp;"},
                         {"gp = p;", 516, "gp = 0;"},
                         {"take(gp);", 170, "__private int j = 1; __private int* q = &j; take(q);"},
                         {"gp = (__global int*)lp;", 174, "gp = (__global int*)vp;"},
                         {"i = gp == lp;", 42, "i = gp == (void*)0;"},
                         {"i = gp - lp;", 42, "i = gp - (const __global int*)gp;"},
                         {"gp = i ? gp : lp;", 42, "gp = i ? gp + 1 : 0;"},
                         {"i = (__local int){1};", 1325, "i = (int[]){1, 2}[i];"},
                     });
  EXPECT_EQ(compile(program("gp = lp; lp = (__local int*)gp;"), {"--relax"}).log, "");
}

TEST(Expressions, HalfsAndImagesAreOnlyForBuiltins) {
  expectOne("error", {
                         {"x = *h * *h;", 2359, "x = vload_half(0, h) * vload_half(1, &h[1]);"},
                         {"h[i] = x;", 2359, "vstore_half(x, sizeof *h, h + i);"},
                         {"g(*h);", 2359, "g(h != 0);"},
                         {"if (in) g(1);", 2331, "if (get_image_width(in)) g(1);"},
                         {"write_imagef(in, i4.xy, f4);", 2305, "write_imagef(out, i4.xy, f4);"},
                         {"f4 = read_imagef(out, 0, i4.xy);", 2304,
                          "f4 = read_imagef(in, CLK_FILTER_NEAREST, i4.xy);"},
                     });
  EXPECT_EQ(compile("float f(__global half* h) { return *h * *h; }").messages(), "1: error 2359");
}

TEST(Expressions, SomeCallsNeedTheirExtension) {
  const char* writes3d = "void f(write_only image3d_t i) { write_imagef(i, 0, 1); }";
  const std::tuple<const char*, std::string, std::string> cases[] = {
      {writes3d, "cl_khr_3d_image_writes", "2306"},
      {"void f(counter32_t c) { atomic_inc(c); }", "cl_ext_atomic_counters_32", "2310"},
      {"void f(counter64_t c) { atomic_dec(c); }", "cl_kiv_atomic_counters64", "2311"},
  };
  for (const auto& [source, extension, message] : cases) {
    const std::string pragma = "#pragma OPENCL EXTENSION " + extension;
    const std::string enable = pragma + " : enable\n", disable = pragma + " : disable\n";
    EXPECT_EQ(compile(source).messages(), "1: error " + message);
    EXPECT_EQ(compile(enable + source).messages(), "") << extension;
    EXPECT_EQ(compile(enable + disable + source).messages(), "3: error " + message);
  }
  EXPECT_EQ(compile(writes3d, {"--opencl=2.0"}).messages(), "");
}

TEST(Expressions, CallsMatchTheirFunctions) {
  expectOne("error", {
                         {"undeclared(1);", 226, "printf(\"%s %v4f\\n\", __func__, f4);"},
                         {"g();", 168, "g(x);"},
                         {"g(1, 2);", 142, "(g)(1);"},
                         {"g(s);", 170, "g(s.a);"},
                         {"i(1);", 109, "(*g)(1);"},
                         {"(i ? g : g)(1);", 2341, "i ? g(1) : g(2);"},
                         {"x = sin(i4);", 307, "x = sin(1);"},
                         {"x = max(i, x);", 311, "x = max((float)i, x);"},
                         {"i = sizeof(sin);", 302, "i = sizeof(sin(f4));"},
                         {"i = as_int(f4);", 2302, "i3 = as_int3(f4);"},
                         {"i4 = as_int4(s);", 2302, "i = as_short((ushort)i);"},
                         {"i = as_int(x, x);", 2292, "i = as_int(x);"},
                     });
}

TEST(Expressions, ConstantsAreKnownWithoutRunning) {
  expectOne("error",
            {
                {"int a[i]; take(a);", 28, "int a[sizeof i + vec_step(i3)]; take(a);"},
                {"int a[g(1)]; take(a);", 59, "int a[0 && g(1) ? i : 2]; take(a);"},
                {"int a[(1, 2)]; take(a);", 57, "int a[1 ? 1 : (i = 1, 1 / 0)]; take(a);"},
                {"int a[1.5f]; take(a);", 160, "int a[(int)(2.5f * 2)]; take(a);"},
                {"int a[k[1]]; take(a);", 28, "int a[&k[2] - k + \"ab\"[1]]; take(a);"},
                {"int a[i4.x]; take(a);", 28, "int a[((int4)(1, (int2)2, 4) * 2 > 3 ? 5 : 6).y]; take(a);"},
            });
}

TEST(Expressions, LikelySlipsDrawWarnings) {
  expectOne("warning",
            {
                {"i + 1;", 177, "(void)i;"},
                {"i = (u, 1);", 177, "i = (u++, u++, 1);"},
                {"i4 = (x * 2, 1);", 177, "i4 = (int4)(x * 2, 1, 1, 1);"},
                {"if (i = 0) g(1);", 190, "if (i = u) g(1);"},
                {"if (k) g(1);", 239, "if (*k) g(1);"},
                {"i = i / 0;", 39, "i = 0 ? i / 0 : 1;"},
                {"i %= 0;", 182, "i %= 3;"},
                {"i = i << 32;", 63, "i = (long)i << 32;"},
                {"i >>= -1;", 62, "i >>= 31;"},
                {"i = u < 0;", 189, "i = u > 0;"},
                {"i = u == -1L;", 517, "i = u == 1L;"},
                {"s.b[2] = 1;", 178, "p = &s.b[2];"},
                {"int m[2][3]; m[2][0] = 1; take(m[0]);", 178, "int m[2][3]; p = &m[2][0]; take(m[2]);"},
                {"i = (const int)x;", 194, "i = *(const int*)p;"},
                {"p = (void*)p + 1;", 1146, "p = (void*)(p + 1);"},
                {"p = i;", 516, "p = (void*)0;"},
                {"cp = (const __constant int4*)cp;", 516, "const __constant int4* q = cp; i4 = *q;"},
                {"int j; i = j;", 552, "int j; take(&j); i = j;"},
                {"int j; j = j + 1; i = j;", 552, "int4 j; j.x = 1, i = j.x;"},
                {"const int n = 2; int a[n]; take(a);", 1904, "enum { n = 2 }; int a[n]; take(a);"},
            });
  EXPECT_EQ(compile("int* f(void) { int a[2];\nreturn a + 1; }").messages(), "2: warning 1059");
  EXPECT_EQ(compile("int* f(int** p) { return *p + 1; }").messages(), "");
}

TEST(Expressions, FormatsAreComparedWithTheirArguments) {
  const std::string declarations =
      "int say(__constant char*, ...) __attribute__((format(printf, 1, 2)));"
      "int ask(__constant char*, ...) __attribute__((format(scanf, 1, 2)));"
      "void f(int i, long l, int* p, const int* c) {\n";
  const std::pair<const char*, const char*> cases[] = {
      {R"(say("%d%% %-*.*ld %s %hhx", i, i, i, l, "text", i);)", ""},
      {R"(say("%2$ld %1$d", i, l, i);)", ""},
      {R"(ask("%*d %d %*[]^%]", p);)", ""},
      {R"(say("%d %d", i);)", "2: warning 227"},
      {R"(say("%d", i, i);)", "2: warning 228"},
      {R"(say("%y", i);)", "2: warning 229"},
      {R"(say("%d %s", l, i);)", "2: warning 184; 2: warning 184"},
      {R"(ask("%d", c);)", "2: warning 184"},
      {R"(say("%0$d", i);)", "2: warning 1403"},
  };
  for (const auto& [call, messages] : cases)
    EXPECT_EQ(compile(declarations + call + "}", {"--relax"}).messages(), messages) << call;
}

TEST(Expressions, AsmOperandsAreChecked) {
  expectOne("error",
            {
                {R"(__asm__("" : "=r"(i + 1));)", 139, R"(__asm__("" : "=r"(i), "+m"(*p) : "r"(i + 1));)"},
                {R"(__asm__("%k[a]" :: [b] "r"(i));)", 1417, R"(__asm__("%k[a] %[a]" :: [a] "r"(i));)"},
                {R"(__asm__("" ::: "zax");)", 1121, R"(__asm__("" ::: "%eax", "memory", "cc");)"},
                {R"(__asm__("" ::: "rsp");)", 1134, R"(__asm__("" ::: "r8d");)"},
            },
            {"--march=x86-64"});
}

// A store that is refused must not get through as a warning: nothing could be translated for it.
TEST(Expressions, LoweredSeveritiesLetNoErrorOperandThrough) {
  for (const char* statement : {"f4.xx = 1;", "i += i4;", "k[0] = 1;"})
    EXPECT_EQ(compile(program(statement), {"--diag_warning=138,139,516"}).status, exit_errors) << statement;
}

TEST(Expressions, NarrowStoresNeedTheirExtensionInTheFirstVersion) {
  const std::string store = "void f(__global char* p) { char c; c = 1;\n*p = c; }";
  EXPECT_EQ(compile(store, {"--opencl=1.0"}).messages(), "2: error 2338");
  EXPECT_EQ(
      compile("#pragma OPENCL EXTENSION cl_khr_byte_addressable_store : enable\n" + store, {"--opencl=1.0"})
          .log,
      "");
}

}  // namespace
}  // namespace fe::test
