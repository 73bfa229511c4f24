/*
 * Runs a table of tiny HSAIL programs with a single work-item on a buffer of sixteen words and
 * compares the whole buffer afterwards. An entry gives the functions, the kernel's body and the
 * first words that should result. The test wraps these into a full program, compiles it for each
 * chip under two settings and runs both objects. Words that an entry doesn't list must keep their
 * first value, so a stray store within the buffer is a failure too.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "kernels/compile.h"

// Programs that each show one rule of HSAIL, as device code of all chips, with calls made and inlined.

namespace {

// One entry of the table. The texts are pasted into a program as they are, so each must be
// complete HSAIL, with its own closing semicolons.
struct SmallProgram {
  // Becomes part of the test's name, for which GoogleTest takes only letters, digits and
  // underscores, and no name twice.
  const char* name;
  // Stands in front of the kernel, so that variables declared here are known to the body as well.
  // Empty where the body calls nothing.
  const char* functions;
  const char* body;                // of the kernel; $d0 points to the words 1, 2, 3 ... 16
  // At most sixteen words, since they are copied over a buffer of that size. Floats are given by
  // their bits, as 0x40000000 for 2.0f.
  std::vector<uint32_t> expected;  // the first of them in the end
};
// GoogleTest prints parameters with this.
std::ostream& operator<<(std::ostream& out, const SmallProgram& program) { return out << program.name; }

// Results follow from the words 1 to 16. In CalleesSetRegistersOnSomeWays, 1 becomes 11 in the
// first inner call and stays 11 in the second, as it is above 5: 11 * 100 + 1 = 1101. The word 2
// becomes 3 twice, which gives 302. CalleeComputesAnAddress multiplies 2 by 12 and reads the byte
// at 24, the low one of the word 7. In AddressRegistersMayBeNegative the register holds -4, so
// that with the offset 8 the accesses meet at byte 4, where 77 + 2 = 79.
// UniformLoadsSeeEarlierStores doubles 1 three times, to 8.
const SmallProgram kPrograms[] = {
    {"CalleeStoresFourFloats",
     R"(function &store()(align 16 arg_f32 %v[4], arg_u64 %to) {
          ld_arg_u64 $d0, [%to];
          ld_v4_arg_f32 ($s0, $s1, $s2, $s3), [%v];
          st_v4_global_f32 ($s0, $s1, $s2, $s3), [$d0];
        };)",
     R"(ld_global_f32 $s0, [$d0+4];
        {
          align 16 arg_f32 %v[4];
          arg_u64 %to;
          st_arg_f32 1.0f, [%v]; st_arg_f32 2.0f, [%v][4]; st_arg_f32 $s0, [%v][8]; st_arg_f32 -1.0f, [%v][12];
          st_arg_u64 $d0, [%to];
          call &store () (%v, %to);
        }
        ld_global_f32 $s0, [$d0+4];
        st_global_f32 $s0, [$d0+16];)",
     {0x3f800000, 0x40000000, 2, 0xbf800000, 0x40000000}},
    {"ArgumentsAreWrittenInParts",
     R"(function &f(arg_u64 %out)(arg_u8x4 %in) {
          ld_arg_u32 $s0, [%in];
          st_arg_u16 0x2222, [%out][6]; st_arg_u16 0x1111, [%out][4]; st_arg_u32 $s0, [%out];
        };)",
     R"({
          arg_u64 %out;
          arg_u8x4 %in;
          st_arg_u8 4, [%in][3]; st_arg_u8 3, [%in][2]; st_arg_u8 2, [%in][1]; st_arg_u8 1, [%in];
          call &f (%out) (%in);
          ld_arg_u64 $d1, [%out];
        }
        st_global_u64 $d1, [$d0];)",
     {0x04030201, 0x22221111}},
    {"ArrayOfOpenLengthComesBeforeTheDispatch",
     R"(function &f(arg_u32 %out)(arg_u32 %rest[]) {
          ld_arg_u32 $s0, [%rest];
          workgroupsize_u32 $s1, 0;
          add_u32 $s0, $s0, $s1;
          st_arg_u32 $s0, [%out];
        };)",
     R"({
          arg_u32 %out;
          arg_u32 %rest[3];
          st_arg_u32 70, [%rest]; st_arg_u32 80, [%rest][4];
          call &f (%out) (%rest);
          ld_arg_u32 $s0, [%out];
        }
        st_global_u32 $s0, [$d0];)",
     {71}},
    {"CalleesSetRegistersOnSomeWays",
     R"(function &inner(arg_u32 %out)(arg_u32 %in) {
          ld_arg_u32 $s0, [%in];
          cmp_gt_b1_u32 $c0, $s0, 5;
          cbr $c0, @unset;
          cmp_eq_b1_u32 $c1, $s0, 1;
          add_u32 $s1, $s0, 10;
        @unset:
          cbr $c0, @end;
          cmov_b32 $s0, $c1, $s1, 3;
        @end:
          st_arg_u32 $s0, [%out];
        };
        function &outer(arg_u32 %out)(arg_u32 %in) {
          ld_arg_u32 $s0, [%in];
          { arg_u32 %a; arg_u32 %r; st_arg_u32 $s0, [%a]; call &inner (%r) (%a); ld_arg_u32 $s1, [%r]; }
          { arg_u32 %a; arg_u32 %r; st_arg_u32 $s1, [%a]; call &inner (%r) (%a); ld_arg_u32 $s2, [%r]; }
          mad_u32 $s0, $s2, 100, $s0;
          st_arg_u32 $s0, [%out];
        };)",
     R"(ld_v2_global_u32 ($s0, $s1), [$d0];
        { arg_u32 %a; arg_u32 %r; st_arg_u32 $s0, [%a]; call &outer (%r) (%a); ld_arg_u32 $s0, [%r]; }
        { arg_u32 %a; arg_u32 %r; st_arg_u32 $s1, [%a]; call &outer (%r) (%a); ld_arg_u32 $s1, [%r]; }
        st_v2_global_u32 ($s0, $s1), [$d0];)",
     {1101, 302}},
    {"CalleeMayRunForever",
     "function &hang(arg_u32 %out)(arg_u64 %to) { ld_arg_u64 $d0, [%to]; @l: st_global_u32 0, [$d0]; brn @l; "
     "};",
     R"(ld_global_u32 $s0, [$d0];
        cmp_eq_b1_u32 $c0, $s0, 1;
        cbr $c0, @fine;
        { arg_u64 %to; arg_u32 %r; st_arg_u64 $d0, [%to]; call &hang (%r) (%to); ld_arg_u32 $s0, [%r]; }
      @fine:
        st_global_u32 $s0, [$d0+4];)",
     {1, 1}},
    {"CalleeComputesAnAddress",
     R"(function &f(arg_u32 %out)(arg_u32 %in) {
          ld_arg_u32 $s0, [%in]; mul_u32 $s0, $s0, 12; st_arg_u32 $s0, [%out];
        };)",
     R"(ld_global_u32 $s1, [$d0+4];
        { arg_u32 %a; arg_u32 %r; st_arg_u32 $s1, [%a]; call &f (%r) (%a); ld_arg_u32 $s0, [%r]; }
        cvt_u64_u32 $d1, $s0;
        add_u64 $d1, $d0, $d1;
        ld_global_u8 $s2, [$d1];
        st_global_u32 $s2, [$d0];)",
     {7}},
    {"VariableIsUsedBeforeItsDefinition",
     R"(extern group_u32 &g;
        function &f()() { st_group_u32 77, [&g]; };
        group_u32 &g;)",
     "st_group_u32 1, [&g]; { call &f () (); } ld_group_u32 $s0, [&g]; st_global_u32 $s0, [$d0];",
     {77}},
    {"AddressRegistersMayBeNegative",
     "",
     R"(group_u32 %g[8];
        private_u32 %p[100];
        ld_global_u32 $s1, [$d0+12];
        neg_s32 $s1, $s1;
        st_group_u32 77, [%g][$s1+8];
        st_private_u32 78, [%p][$s1+8];
        atomicnoret_add_group_rlx_wg_u32 [%g][$s1+8], 2;
        ld_group_u32 $s2, [%g][4];
        ld_private_u32 $s3, [%p][4];
        st_v2_global_u32 ($s2, $s3), [$d0];)",
     {79, 78}},
    {"ConversionsTakeWiderRegisters",
     "",
     R"(ld_global_u64 $d1, [$d0+16];
        cvt_zeroi_s32_f32 $d2, -3.5f;
        cvt_u64_u32 $d3, $d1;
        cvt_f32_u32 $s0, $d1;
        cvt_b1_u32 $s1, $d1;
        cvt_u32_b1 $s2, $d1;
        cvt_u8_s32 $d4, -1;
        st_v2_global_u64 ($d2, $d3), [$d0];
        st_v3_global_u32 ($s0, $s1, $s2), [$d0+16];
        st_global_u64 $d4, [$d0+32];)",
     {0xfffffffd, 0xffffffff, 5, 0, 0x40a00000, 1, 1, 8, 255, 0}},
    {"HalfFloatsLoseDenormalsOnRequest",
     "",
     R"(ld_global_u32 $s0, [$d0];
        add_f16 $s1, $s0, $s0;
        add_ftz_f16 $s2, $s0, 0H0400;
        mul_ftz_f16 $s3, 0H8400, 0.5h;
        cmp_eq_ftz_u32_f16 $s4, $s0, 0.0h;
        cvt_ftz_upi_u32_f16 $s5, $s0;
        cvt_ftz_up_f16_f32 $s6, $s0;
        st_v3_global_u32 ($s1, $s2, $s3), [$d0];
        st_v3_global_u32 ($s4, $s5, $s6), [$d0+12];)",
     {2, 0x400, 0x8000, 0xffffffff, 0, 0}},
    {"UniformLoadsSeeEarlierStores",
     "",
     R"(ld_width(all)_global_u32 $s1, [$d0+8];
      @again:
        ld_width(all)_global_u32 $s0, [$d0];
        add_u32 $s0, $s0, $s0;
        st_global_u32 $s0, [$d0];
        st_global_u32 0, [$d0+8];
        sub_u32 $s1, $s1, 1;
        cmp_gt_b1_s32 $c0, $s1, 0;
        cbr $c0, @again;)",
     {8, 2, 0}},
    {"CallEndsOneWayToAJoin",
     R"(function &store()(arg_u64 %to, arg_u32 %value) {
          ld_arg_u64 $d0, [%to];
          ld_arg_u32 $s0, [%value];
          st_global_u32 $s0, [$d0];
        };)",
     R"(ld_global_u32 $s0, [$d0];
        mov_b32 $s1, 5;
        cmp_ne_b1_u32 $c0, $s0, 1;
        cbr $c0, @join;
        workgroupsize_u32 $s1, 0;
        {
          arg_u64 %to;
          arg_u32 %value;
          st_arg_u64 $d0, [%to]; st_arg_u32 7, [%value];
          call &store () (%to, %value);
        }
      @join:
        st_global_u32 $s1, [$d0+4];)",
     {7, 1}},
    {"CallWithoutArgumentsKeepsTheCallersValues",
     R"(group_u32 &word;
        function &set()() { st_group_u32 9, [&word]; };)",
     R"(workitemid_u32 $s0, 0;
        add_u32 $s0, $s0, 4;
        { call &set () (); }
        ld_group_u32 $s1, [&word];
        st_global_u32 $s0, [$d0];
        st_global_u32 $s1, [$d0+4];)",
     {4, 9}},
    {"HalfIsTheLowEndOfAConstant",
     "",
     R"(mov_b32 $s0, 0x40800000;
        cvt_f32_f16 $s1, $s0;
        class_b1_f16 $c0, $s0, 0x40;
        cvt_u32_b1 $s2, $c0;
        st_v2_global_u32 ($s1, $s2), [$d0];)",
     {0, 1}},
};

struct SmallPrograms : testing::TestWithParam<SmallProgram> {};
// The generator must return the entry's name unchanged, or failures could not be found in the
// table by it.
INSTANTIATE_TEST_SUITE_P(Kernels, SmallPrograms, testing::ValuesIn(kPrograms),
                         [](const auto& info) { return info.param.name; });

TEST_P(SmallPrograms, ComputeWhatTheyShould) {
  const SmallProgram& program = GetParam();
  // The load of $d0 comes before the body, which may then use it as the buffer's address from its
  // first instruction on. A body that needs the address must not overwrite $d0 before its last
  // access.
  const std::string text = std::string("version 0:95:$full:$large;") + program.functions +
                           "kernel &k(kernarg_u64 %data) { ld_kernarg_u64 $d0, [%data];" + program.body +
                           "};";
  // The word at byte offset 4 * k holds k + 1, so a load from [$d0+12] gives 4.
  std::vector<uint32_t> before(16);
  std::iota(before.begin(), before.end(), 1);
  std::vector<uint32_t> after = before;
  // The rest stays as in `before`. An entry may also name an untouched word between changed ones,
  // like the 8 in ConversionsTakeWiderRegisters, where bytes 28 to 31 aren't stored to.
  std::copy(program.expected.begin(), program.expected.end(), after.begin());
  // With one item in one group workgroupsize_u32 gives 1. Entries count on that: the array's first
  // element 70 becomes 71, and CallEndsOneWayToAJoin stores 1 as its second word.
  const KernelLaunch launch = KernelLaunch{{1, 1, 1}, {1, 1, 1}}.Buffer(before, after);
  for (const TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL}) {
    // Entries without functions are compiled under both settings as well; the option is the only
    // difference between the two rounds.
    for (const CompileSettings& settings : {CompileSettings(), CompileSettings{{SCOption_HSA_INLINE_ALL}}}) {
      SCOPED_TRACE("chip " + std::to_string(chip) + (settings.options.empty() ? "" : ", inlined"));
      const CompiledKernel compiled = CompileKernel(text, chip, settings);
      // Leaves the test for this program at the first failure to compile, as there would be no
      // object to run.
      ASSERT_EQ(compiled.code, E_SC_OK);
      EXPECT_EQ(RunKernel(compiled.object, chip, launch), "");
    }
  }
}

}  // namespace
