// OpenCL C whose pointers and wide values LLVM gives a form that the chip doesn't have.
#include <gtest/gtest.h>

#include "runtime.h"

namespace {

struct SmallKernel {
  const char* name;
  const char* body;                // of the kernel; `out` has 64 words, `n` is 64, `table` is constant
  std::vector<uint32_t> expected;  // the first words in the end
};

const SmallKernel kKernels[] = {
    {"LastOfAGroupArray",
     "local uint s[64]; uint x = 0; s[l] = l; barrier(CLK_LOCAL_MEM_FENCE);"
     "local uint* last = &s[n - 1];"
     "for (local uint* p = s; p != last; ++p) x += *p;"
     "out[l] = x;",
     {1953, 1953}},
    {"GroupArrayFromBothEnds",
     "local uint s[64]; uint x = 0; s[l] = l; barrier(CLK_LOCAL_MEM_FENCE);"
     "for (local uint *p = s, *q = &s[n - 1]; p < q; ++p, --q) x += *p * *q;"
     "out[l] = x + (uint)(&s[n - 9] - s);",
     {20887, 20887}},
    {"LoopsThatBeginAnywhere",
     "out[l] = l; barrier(CLK_GLOBAL_MEM_FENCE); uint x = 0;"
     "for (int i = out[l]; i < n; i += 3) x += out[i];"
     "for (int i = out[l]; i >= 0; i -= 2) x += out[i] * 100;"
     "for (uint i = out[l]; i != n; i++) x += out[i] * 10000;"
     "barrier(CLK_GLOBAL_MEM_FENCE); out[l] = x;",
     {20160693, 20160751, 20150872}},
    {"LoopsWithoutASignThatBeginBelowZero",
     "out[l] = l; barrier(CLK_GLOBAL_MEM_FENCE); uint x = 0; global uint* p = out + 8; int end = n - 65;"
     "for (size_t j = (int)out[l] - 3; j < 5; j++) x += p[j];"
     "for (size_t j = min((int)out[l] - 6, -2); j < end; j++) x += p[j] * 100;"
     "barrier(CLK_GLOBAL_MEM_FENCE); out[l] = x;",
     {2000, 1800, 1500, 1150, 642, 633, 623}},
    {"UpperHalfOfALongShifted", "out[l] = (uint)(table[n - 63] >> 32) << 16;", {1432748032, 1432748032}},
    {"QuotientsOfLongsThatFitWordsOrDont",
     "ulong x = l + 1, w = n; x += l == 1 ? 1ul << 33 : 0; w += l == 2 ? 1ul << 32 : 0;"
     "long y = (long)l - 1; y *= n - 59;"
     "out[l] = (uint)(x % w) + (uint)(x / w) * 100 + (uint)(y / (n - 61)) * 1000;",
     {0xfffffc19, 2 + ((1u << 27) * 100), 1003}},
    {"ShortsOfThreeWords",
     "union { uint3 whole; ushort3 part; } u;"
     "u.whole = (uint3)(0x22221111, 0x44443333, 0x66665555) + (uint)(n - 64);"
     "vstore3(convert_uint3(u.part), 0, out);",
     {0x1111, 0x2222, 0x3333}},
    {"BytesOfThreeWords",
     "union { uint3 whole; uchar3 part; } u;"
     "u.whole = (uint3)(0x44332211, 0x88776655, 0xccbbaa99) + (uint)(n - 64);"
     "vstore3(convert_uint3(u.part), 0, out);",
     {0x11, 0x22, 0x33}},
};

TEST(OpenClPrograms, ReachElementsAndPartsOfValues) {
  std::string source = "constant ulong table[] = {0x1122334455667788, 0x3344556677889900};\n";
  for (const SmallKernel& kernel : kKernels)
    source += std::string("kernel void ") + kernel.name +
              "(global uint* out, int n) { uint l = get_local_id(0); " + kernel.body + " }\n";
  for (const wave::Build& build :
       {wave::Build{wave::Chip::Vessa}, wave::Build{wave::Chip::Sabrel}, wave::Build{wave::Chip::Brimmel},
        wave::Build{wave::Chip::Sabrel, "-O0"}}) {
    wave::Executable program(wave::Language::OpenCl, source, build);
    for (const SmallKernel& kernel : kKernels) {
      std::vector<uint32_t> out(64);
      program.run(kernel.name, {{64}, {64}}, {out, 64});
      out.resize(kernel.expected.size());
      EXPECT_EQ(out, kernel.expected) << kernel.name << " on " << nameOf(build.chip) << ' ' << build.options;
    }
  }
}

}  // namespace
