#include <gtest/gtest.h>

#include <set>

#include "sc/brig/hsail.h"

namespace {

using namespace HSAIL_ASM;

// ---- places ----

constexpr const char* kTypes[] = {"u8",    "s8",   "u16",   "s16",   "f16",   "u32",   "s32",
                                  "f32",   "u64",  "s64",   "f64",   "b128",  "u8x4",  "s16x2",
                                  "f32x2", "u8x8", "u64x2", "u32x4", "roimg", "rwimg", "samp"};

std::string DeclareAll(const std::string& segment, const std::string& prefix) {
  std::string text;
  for (const std::string type : kTypes) {
    const std::string name = " " + prefix + segment + "_" + type;
    text += segment + "_" + type + name + ";\n";
    const bool isOpaque = type == "roimg" || type == "rwimg" || type == "samp";
    if (!isOpaque) text += "align 16 " + segment + "_" + type + name + "_array[3];\n";
  }
  return text;
}

// Private and spill variables share a segment.
int SegmentKey(const DirectiveVariable& variable) {
  return variable.segment() == BRIG_SEGMENT_SPILL ? int{BRIG_SEGMENT_PRIVATE} : int{variable.segment()};
}

TEST(BrigVariables, HaveAPlaceOfTheirOwn) {
  HsailProgram program(DeclareAll("group", "&") + DeclareAll("private", "&") + "kernel &k(kernarg_u8 %a," +
                       "kernarg_u64 %b, kernarg_roimg %c, kernarg_u8 %d[3], kernarg_samp %e) {" +
                       DeclareAll("group", "%") + DeclareAll("private", "%") + DeclareAll("spill", "%") +
                       "};");
  BrigTranslator& t = program.translator();
  std::set<std::tuple<int, uint64_t, uint64_t>> places;  // segment, begin, end
  for (Directive d : t.program.directives()) {
    const DirectiveVariable directive = d;
    if (!directive) continue;
    const HSAVariable* variable = t.kernel->scope.LookupVariable(directive);
    ASSERT_NE(variable, nullptr) << directive.name();
    EXPECT_TRUE(variable->allocated);
    EXPECT_GE(variable->size, std::max<uint64_t>(directive.dim(), 1) * getBitSize(directive.type()) / 8);
    EXPECT_EQ(variable->offset % std::max(1u, t.GetTypeNaturalAlignment(directive.type())), 0u);
    EXPECT_EQ(variable->offset % std::max<uint32_t>(1, directive.align()), 0u) << directive.name();
    places.emplace(SegmentKey(directive), variable->offset, variable->offset + variable->size);
  }
  EXPECT_GT(places.size(), 150u);
  for (auto place = places.begin(), next = std::next(place); next != places.end(); place = next++) {
    const auto& [segment, begin, end] = *place;
    EXPECT_TRUE(segment != std::get<0>(*next) || end <= std::get<1>(*next)) << segment << ", " << begin;
  }
  const KernelInfo& info = *program.compiler().kernel;
  EXPECT_EQ(info.kernargSize, 16u + 48 + 3 + 13 + 32);
  EXPECT_EQ(info.groupSize, t.groupAllocator.next());
}

TEST(BrigVariables, TooLargeOnesEndTheCompile) {
  const struct {
    const char* text;
    SCErrorCode error;
  } kCases[] = {
      {"kernel &k() { private_u64 %a[4294967295]; };", SCERR_SCRATCH_LIMIT},
      {"group_u8 &a[4294967295]; kernel &k() { group_u8 %b[2]; };", SCERR_LDS_LIMIT},
  };
  for (const auto& [text, error] : kCases) {
    try {
      HsailProgram program(text);
      ADD_FAILURE() << text;
    } catch (const SCCompileError& e) {
      EXPECT_EQ(e.code, error) << text;
    }
  }
}

// ---- kernel arguments ----

TEST(BrigVariables, KernelArgumentsOfAllTypes) {
  HsailProgram program(R"(
      kernel &k(kernarg_u64 %out, kernarg_u8 %a, kernarg_s8 %b, kernarg_u16 %c, kernarg_s16 %d,
                kernarg_f32 %e, kernarg_s64 %f, kernarg_f64 %g, kernarg_u8 %h[8], kernarg_u32 %i) {
        ld_kernarg_u64 $d0, [%out];
        ld_kernarg_u8 $s0, [%a];
        ld_kernarg_s8 $s1, [%b];
        ld_kernarg_u16 $s2, [%c];
        ld_kernarg_s16 $s3, [%d];
        st_v4_global_u32 ($s0, $s1, $s2, $s3), [$d0];
        ld_kernarg_f32 $s0, [%e];
        ld_v3_kernarg_u8 ($s1, $s2, $s3), [%h][1];
        st_v4_global_u32 ($s0, $s1, $s2, $s3), [$d0+16];
        ld_kernarg_s64 $d1, [%f];
        ld_kernarg_f64 $d2, [%g];
        st_v2_global_u64 ($d1, $d2), [$d0+32];
        ld_kernarg_u32 $s0, [%i];
        ld_kernarg_u64 $d1, [%i];
        ld_kernarg_u8 $s1, [%h][$d1+2];
        ld_kernarg_u32 $s2, [%h][3];
        st_v3_global_u32 ($s0, $s1, $s2), [$d0+48];
      };)");
  const uint64_t out = program.memory.Allocate(64);
  const std::array<uint8_t, 8> h = {10, 11, 0x8c, 13, 14, 15, 16, 17};
  program.Run({}, out, uint8_t{0xfe}, int8_t{-2}, uint16_t{0xfffd}, int16_t{-3}, 1.5f, int64_t{-5}, 2.5, h,
              3u, uint32_t{0});
  EXPECT_EQ(program.memory.Get<int32_t>(out, 4), (std::vector<int32_t>{0xfe, -2, 0xfffd, -3}));
  EXPECT_EQ(program.memory.Get<float>(out + 16), 1.5f);
  EXPECT_EQ(program.memory.Get<uint32_t>(out + 20, 3), (std::vector<uint32_t>{11, 0x8c, 13}));
  EXPECT_EQ(program.memory.Get<int64_t>(out + 32), -5);
  EXPECT_EQ(program.memory.Get<double>(out + 40), 2.5);
  EXPECT_EQ(program.memory.Get<uint32_t>(out + 48, 3), (std::vector<uint32_t>{3, 15, 0x100f0e0d}));
}

// An image or sampler in a register is the address of the object.
TEST(BrigVariables, ImagesAreKnownByTheirAddress) {
  HsailProgram program(R"(
      kernel &k(kernarg_u64 %out, kernarg_roimg %image, kernarg_samp %sampler) {
        ld_kernarg_u64 $d0, [%out];
        ld_kernarg_roimg $d1, [%image];
        ld_kernarg_samp $d2, [%sampler];
        ld_global_u32 $s0, [$d1+8];
        ld_global_u32 $s1, [$d2+4];
        st_v2_global_u32 ($s0, $s1), [$d0];
      };)");
  const uint64_t out = program.memory.Allocate(8);
  program.Run({}, out, uint64_t{0}, std::array<uint32_t, 12>{1, 2, 3}, std::array<uint32_t, 8>{4, 5});
  EXPECT_EQ(program.memory.Get<uint32_t>(out, 2), (std::vector<uint32_t>{3, 5}));
}

}  // namespace
