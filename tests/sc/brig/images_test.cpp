/*
 * Tests the translation of image and sampler instructions by running small kernels on handmade
 * descriptors. ImageProgram wraps the instructions in a kernel that stores four results, and many
 * tests build it twice, with objects named by variables and by addresses. The expected values show
 * what the interpreter does in place of real texel access: loads and reads return their
 * coordinates and a number from the descriptor, while image stores and atomics leave a record at
 * the descriptor's address. Buffers are different, as their instructions change the elements in
 * memory themselves.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "sc/brig/hsail.h"
#include "sc/brig/passes.h"

using namespace sc;

namespace {

using Image = std::array<uint32_t, 12>;
using Sampler = std::array<uint32_t, 8>;

constexpr uint32_t kUnnormalized = 1 << 15;  // of a sampler's dword 0
constexpr uint32_t kLinear = 1 << 20;        // of its dword 2

// Sizes are stored less one, so each must be at least 1. MakeImage(10, 4, 1, 8) gives 9 | 3 << 14
// in dword 2 and 7 << 13 in dword 5. The 700 in dword 7 is a marker that loads return as their
// fourth value; 8 and 9 are what the queries for format and order expect.
Image MakeImage(uint32_t width, uint32_t height, uint32_t depth, uint32_t layers) {
  return {0,     0, (width - 1) | (height - 1) << 14, 3, (depth - 1), (layers - 1) << 13, 6, 700, 8, 9,
          width, 11};
}

// The same instructions with the objects named by their variables, and by their addresses in $d1 and $d2.
// They leave results in $s0 to $s3, which are stored at %out.
struct ImageProgram {
  // The four results are zeroed before the text runs, so a query that writes just $s0 yields
  // {value, 0, 0, 0}. The text may use $d0 freely, since the address of the output is loaded after
  // it, but it must not overwrite $d1 or $d2 before it has used them.
  ImageProgram(std::string text, bool byAddress, const std::string& declarations = "")
      : program(declarations + R"(
          kernel &k(kernarg_u64 %out, kernarg_rwimg %image, kernarg_samp %sampler) {
            ld_kernarg_rwimg $d1, [%image];
            ld_kernarg_samp $d2, [%sampler];
            mov_b32 $s0, 0; mov_b32 $s1, 0; mov_b32 $s2, 0; mov_b32 $s3, 0;
            )" + Named(std::move(text), byAddress) +
                R"(
            ld_kernarg_u64 $d0, [%out];
            st_v4_global_b32 ($s0, $s1, $s2, $s3), [$d0];
          };)") {
    program.BuildGraph();
  }

  // Static, because the constructor calls it while the program member is still being made.
  static std::string Named(std::string text, bool byAddress) {
    const auto replace = [&](const std::string& from, const std::string& to) {
      // Each search starts at the front again, which ends only because no replacement contains the
      // word it replaces: the variables' names are in lower case.
      for (size_t at; (at = text.find(from)) != std::string::npos;) text.replace(at, from.size(), to);
    };
    replace("IMAGE", byAddress ? "$d1" : "[%image]");
    replace("SAMPLER", byAddress ? "$d2" : "[%sampler]");
    return text;
  }

  // T must have 4 bytes, as four values are read from the 16 that the kernel stores.
  template <class T>
  std::vector<T> Run(const Image& image, const Sampler& sampler = {}) {
    const uint64_t out = program.memory.Allocate(16);
    // The zero only fills space. After the 8 bytes of %out, the image would land at byte 8, since
    // its dwords are aligned to 4; with the zero it starts at byte 16 and the sampler at byte 64.
    program.Run({}, out, uint64_t{0}, image, sampler);
    return program.memory.Get<T>(out, 4);
  }

  // The only instruction that accesses an image.
  const SCInst* Access() {
    // Accesses to buffers aren't SCInstImage and are recognized by "format" in their mnemonic. The
    // first match in the order of the blocks is returned, or null when there is none.
    for (const SCBlock* block : program.cfg().blocks)
      for (const SCInst* inst : block->insts)
        if (inst->As<SCInstImage>() ||
            std::string_view(inst->Info().mnemonic).find("format") != std::string::npos)
          return inst;
    return nullptr;
  }

  HsailProgram program;
};

using Dwords = std::vector<uint32_t>;
using Floats = std::vector<float>;

// ---- queries ----

TEST(BrigImages, QueriesReadTheDescriptors) {
  const struct {
    const char* text;
    uint32_t expected;
  } kCases[] = {
      {"queryimagewidth_u32_rwimg $s0, IMAGE;", 100},        {"queryimageheight_u32_rwimg $s0, IMAGE;", 200},
      {"queryimagedepth_u32_rwimg $s0, IMAGE;", 30},         {"queryimagearray_u32_rwimg $s0, IMAGE;", 40},
      {"queryimageformat_u32_rwimg $s0, IMAGE;", 8},         {"queryimageorder_u32_rwimg $s0, IMAGE;", 9},
      {"querysamplercoord_u32_samp $s0, SAMPLER;", 1},       {"querysamplerfilter_u32_samp $s0, SAMPLER;", 1},
      {"querysamplerboundary_u32_samp $s0, SAMPLER, 0;", 4},  // mirror
      {"querysamplerboundary_u32_samp $s0, SAMPLER, 1;", 1},  // clamp
      {"querysamplerboundary_u32_samp $s0, SAMPLER, 2;", 2},  // border
  };
  // The sampler's dword 0 has a field of three bits for each boundary. They hold 1, 2 and 6 here,
  // which the queries must report as 4, 1 and 2. Since the fields and the image's sizes all
  // differ, a query that reads the wrong one fails.
  for (const auto& test : kCases)
    for (bool byAddress : {false, true})
      EXPECT_EQ(ImageProgram(test.text, byAddress)
                    .Run<uint32_t>(MakeImage(100, 200, 30, 40),
                                   {kUnnormalized | 1 | 2 << 3 | 6 << 6, 0, kLinear, 0}),
                (Dwords{test.expected, 0, 0, 0}))
          << test.text;
}

// ---- reads ----

const std::string kCoordinates = "mov_b32 $s4, 5; mov_b32 $s5, 6; mov_b32 $s6, 7; ";

// The coordinates 5, 6 and 7 come back in the order in which the instruction takes them, with 0
// for those that a geometry lacks. An array's layer follows the other coordinates, so for 1da it
// is the second value. The image has a single texel, which doesn't matter, as nothing is limited
// to its size.
TEST(BrigImages, LoadsTakeCoordinatesAndDescriptor) {
  const struct {
    const char* text;
    Dwords expected;
    uint32_t dimension;
  } kCases[] = {
      {"ldimage_v4_1d_u32_rwimg_u32 ($s0, $s1, $s2, $s3), IMAGE, $s4;", {5, 0, 0, 700}, 1},
      {"ldimage_v4_2d_u32_rwimg_u32 ($s0, $s1, $s2, $s3), IMAGE, ($s4, $s5);", {5, 6, 0, 700}, 2},
      {"ldimage_v4_3d_u32_rwimg_u32 ($s0, $s1, $s2, $s3), IMAGE, ($s4, $s5, $s6);", {5, 6, 7, 700}, 3},
      {"ldimage_v4_1da_u32_rwimg_u32 ($s0, $s1, $s2, $s3), IMAGE, ($s4, $s5);", {5, 6, 0, 700}, 8},
      {"ldimage_v4_2da_u32_rwimg_u32 ($s0, $s1, $s2, $s3), IMAGE, ($s4, $s5, $s6);", {5, 6, 7, 700}, 9},
  };
  for (const auto& test : kCases)
    for (bool byAddress : {false, true}) {
      SCOPED_TRACE(test.text);
      ImageProgram program(kCoordinates + test.text, byAddress);
      EXPECT_EQ(program.Run<uint32_t>(MakeImage(1, 1, 1, 1)), test.expected);
      const auto* load = program.Access()->As<SCInstImage>();
      EXPECT_EQ(load->dimension, test.dimension);
      EXPECT_EQ(load->dmask, 15);
      EXPECT_TRUE(load->unorm);
    }
}

// A buffer's descriptor has an address and, from bit 48 on, the size of an element.
TEST(BrigImages, BuffersAreAccessedByIndex) {
  for (bool byAddress : {false, true}) {
    // The load takes element 2, at byte 2 * 16 = 32, where 1, 2, 3, 4 lie. The store then uses the
    // loaded $s0 = 1 as its index and writes the registers in reverse, so 4, 3, 2, 1 must appear
    // at byte 16.
    ImageProgram program(R"(
        mov_b32 $s4, 2;
        ldimage_v4_1db_u32_rwimg_u32 ($s0, $s1, $s2, $s3), IMAGE, $s4;
        stimage_v4_1db_u32_rwimg_u32 ($s3, $s2, $s1, $s0), IMAGE, $s0;)",
                         byAddress);
    const uint64_t data = program.program.memory.Put(Dwords{0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4});
    // Bit 16 of dword 1 is bit 48 of the descriptor, so this gives elements of 16 bytes. The other
    // dwords are zero.
    Image image = {static_cast<uint32_t>(data), static_cast<uint32_t>(data >> 32) | 16 << 16};
    EXPECT_EQ(program.Run<uint32_t>(image), (Dwords{1, 2, 3, 4}));
    EXPECT_EQ(program.program.memory.Get<uint32_t>(data + 16, 4), (Dwords{4, 3, 2, 1}));
  }
}

// Variables may hold addresses instead of objects, and arguments of calls always do.
TEST(BrigImages, VariablesWithAddresses) {
  const std::string kLoad = "ldimage_v4_1d_u32_rwimg_u32 ($s0, $s1, $s2, $s3), ";
  const std::string kStart = "kernel &k(kernarg_u64 %out, kernarg_rwimg %image) { mov_b32 $s4, 5; ";
  const std::string kEnd = "ld_kernarg_u64 $d0, [%out]; st_v4_global_b32 ($s0, $s1, $s2, $s3), [$d0]; ";
  // Has to be set before the programs are translated. It is removed at the end because the
  // environment belongs to the whole process, and other tests pass descriptors instead of
  // addresses.
  setenv("NON_UNIFORM_IMG_SAMP", "", 1);
  // The first program loads through the kernel's own argument. The second hands the address to a
  // function, whose call BuildGraph inlines.
  const std::string programs[] = {
      kStart + kLoad + "[%image], $s4; " + kEnd + "};",
      "function &f()(arg_rwimg %i, arg_u64 %out) { mov_b32 $s4, 5; " + kLoad + "[%i], $s4; " +
          "ld_arg_u64 $d0, [%out]; st_v4_global_b32 ($s0, $s1, $s2, $s3), [$d0]; ret; }; " + kStart +
          "ld_kernarg_u64 $d0, [%out]; ld_kernarg_rwimg $d1, [%image]; " +
          "{ arg_rwimg %i; arg_u64 %o; st_arg_rwimg $d1, [%i]; st_arg_u64 $d0, [%o]; call &f()(%i, %o); } };",
  };
  for (const std::string& text : programs) {
    HsailProgram program(text);
    program.BuildGraph();
    const uint64_t out = program.memory.Allocate(16);
    const Image image = MakeImage(1, 1, 1, 1);
    // Here the argument is the address of a descriptor in memory, where ImageProgram::Run passes
    // the descriptor itself.
    program.Run({}, out, uint64_t{0}, program.memory.Put(Dwords(image.begin(), image.end())));
    EXPECT_EQ(program.memory.Get<uint32_t>(out, 4), (Dwords{5, 0, 0, 700})) << text;
  }
  unsetenv("NON_UNIFORM_IMG_SAMP");
}

std::string ReadAt(const std::string& geometry, const std::string& coordinates, const std::string& sampler) {
  return "rdimage_v4_" + geometry + "_f32_rwimg_f32 ($s0, $s1, $s2, $s3), IMAGE, " + sampler + ", " +
         coordinates + ";";
}

// Only as many values are compared as are expected, so a test can leave out those it doesn't care
// about, such as the fourth one from the descriptors.
void ExpectNear(const Floats& actual, const Floats& expected) {
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(actual[i], expected[i], 1e-6) << i;
}

// Coordinates move to the corner of the texel that they lie in, unless the filter is linear.
TEST(BrigImages, ReadsOfTheNearestTexel) {
  const std::string coordinates = "mov_f32 $s4, 0.55f; mov_f32 $s5, 0.3f; mov_f32 $s6, 2.6f; ";
  const std::string read = coordinates + ReadAt("2da", "($s4, $s5, $s6)", "SAMPLER");
  for (bool byAddress : {false, true}) {
    ImageProgram program(read, byAddress);
    const Image image = MakeImage(10, 4, 1, 8);
    // In a width of 10, 0.55 is at 5.5, in texel 5 with its corner at 0.5. In a height of 4, 0.3
    // is at 1.2, in texel 1 with its corner at 0.25. The layer 2.6 is rounded to 3 with every
    // sampler. The same translated program gets all three samplers, so it must choose at run time.
    ExpectNear(program.Run<float>(image, {0, 0, 0}), {0.5f, 0.25f, 3});
    ExpectNear(program.Run<float>(image, {0, 0, kLinear}), {0.55f, 0.3f, 3});
    // Unnormalized coordinates count texels, so 0.55 and 0.3 both lie in texel 0.
    ExpectNear(program.Run<float>(image, {kUnnormalized, 0, 0}), {0, 0, 3});
    // Both descriptors reach the instruction.
    EXPECT_EQ(program.Run<uint32_t>(image, {0, 0, 0, 11})[3], 711u);
    const auto* sample = program.Access()->As<SCInstImage>();
    EXPECT_TRUE(sample->Is(op::image_sample));
    EXPECT_FALSE(sample->unorm);
    EXPECT_EQ(sample->dimension, 9u);
  }
}

// What a readonly variable holds is known beforehand.
TEST(BrigImages, ReadsOfKnownObjects) {
  const struct {
    const char* sampler;
    Floats expected;
  } kCases[] = {
      {"coord = normalized, filter = nearest", {0.5f, 0.25f}},
      {"coord = normalized, filter = linear", {0.55f, 0.3f}},
      {"coord = unnormalized, filter = nearest", {0, 0}},
  };
  // The sampler is a readonly variable in every case, the image only in the first round. Both
  // images are 10 by 4, so the results must be the same, and they equal those of samplers that are
  // read at run time.
  for (const auto& test : kCases)
    for (const char* image : {"[&i]", "IMAGE"}) {
      SCOPED_TRACE(std::string(test.sampler) + image);
      ImageProgram program(
          "mov_f32 $s4, 0.55f; mov_f32 $s5, 0.3f; rdimage_v4_2d_f32_rwimg_f32 ($s0, $s1, $s2, "
          "$s3), " +
              std::string(image) + ", [&s], ($s4, $s5);",
          false,
          "readonly_rwimg &i = {width = 10, height = 4}; readonly_samp &s = {" + std::string(test.sampler) +
              ", boundaryU = clamp, boundaryV = clamp, boundaryW = clamp};");
      ExpectNear(program.Run<float>(MakeImage(10, 4, 1, 1)), test.expected);
    }
}

TEST(BrigImages, ReadsAtIntegerCoordinates) {
  ImageProgram program(
      kCoordinates + "rdimage_v4_3d_u32_rwimg_s32 ($s0, $s1, $s2, $s3), IMAGE, SAMPLER, ($s4, $s5, $s6);",
      false);
  // The integers arrive as the floats 5, 6 and 7. The remaining dwords of the sampler are zero,
  // which means the nearest texel.
  ExpectNear(program.Run<float>(MakeImage(10, 10, 10, 1), {kUnnormalized}), {5, 6, 7});
}

TEST(BrigImages, LanesPickFromAnArray) {
  // Each lane multiplies its number by 48, the size of an Image, and uses the product as offset
  // into both the array and the output.
  HsailProgram program(R"(
      kernel &k(kernarg_u64 %out, kernarg_rwimg %images[2]) {
        workitemid_u32 $s0, 0;
        mul_u32 $s1, $s0, 48;
        cvt_u64_u32 $d1, $s1;
        ldimage_v4_1d_u32_rwimg_u32 ($s2, $s3, $s4, $s5), [%images][$d1], $s0;
        queryimagewidth_u32_rwimg $s6, [%images][$d1];
        ld_kernarg_u64 $d0, [%out];
        add_u64 $d0, $d0, $d1;
        st_v2_global_b32 ($s5, $s6), [$d0];
      };)");
  program.BuildGraph();
  // Lane 1 writes 8 bytes at offset 48, hence 56.
  const uint64_t out = program.memory.Allocate(56);
  Image images[2] = {MakeImage(10, 1, 1, 1), MakeImage(20, 1, 1, 1)};
  images[1][7] = 800;
  // Both lanes are in one group, so a single instruction has to work with a different descriptor
  // for each of them. The marker and the width tell the two images apart.
  program.Run({{2, 1, 1}, {2, 1, 1}}, out, uint64_t{0}, images[0], images[1]);
  EXPECT_EQ(program.memory.Get<uint32_t>(out, 2), (Dwords{700, 10}));
  EXPECT_EQ(program.memory.Get<uint32_t>(out + 48, 2), (Dwords{800, 20}));
}

// ---- writes ----

TEST(BrigImages, StoresAndAtomics) {
  const struct {
    const char* text;
    SCOpcode opcode;
    // One bit for each dword of data: 15 for a store of four, 3 for cas, which has two.
    uint8_t dmask;
    // Set for the atomics that return the old value, clear for the store and for atomicimagenoret.
    bool glc;
    Dwords coordinates;
    // For cas, the instruction names the compared value first and the new one second, but the data
    // holds the new one first: {7, 6} for $s5 = 6 and $s6 = 7.
    Dwords data;
  } kCases[] = {
      {"stimage_v4_2d_u32_rwimg_u32 ($s4, $s5, $s6, $s4), IMAGE, ($s6, $s5);",
       op::image_store,
       15,
       false,
       {7, 6},
       {5, 6, 7, 5}},
      {"atomicimage_add_1d_u32_rwimg_u32 $s0, IMAGE, $s4, $s5;", op::image_atomic_add, 1, true, {5}, {6}},
      {"atomicimage_max_1d_u32_rwimg_u32 $s0, IMAGE, $s4, $s5;", op::image_atomic_umax, 1, true, {5}, {6}},
      {"atomicimage_min_1d_s32_rwimg_u32 $s0, IMAGE, $s4, $s5;", op::image_atomic_smin, 1, true, {5}, {6}},
      {"atomicimage_exch_1d_b32_rwimg_u32 $s0, IMAGE, $s4, $s5;", op::image_atomic_swap, 1, true, {5}, {6}},
      {"atomicimage_cas_2d_b32_rwimg_u32 $s0, IMAGE, ($s4, $s5), $s5, $s6;",
       op::image_atomic_cmpswap,
       3,
       true,
       {5, 6},
       {7, 6}},
      {"atomicimagenoret_xor_3d_b32_rwimg_u32 IMAGE, ($s4, $s5, $s6), $s4;",
       op::image_atomic_xor,
       1,
       false,
       {5, 6, 7, 0},
       {5}},
  };
  for (const auto& test : kCases)
    for (bool byAddress : {false, true}) {
      SCOPED_TRACE(test.text);
      ImageProgram program(kCoordinates + test.text, byAddress);
      // The record has the coordinates in its first 16 bytes and the data in the other 16.
      const uint64_t record = program.program.memory.Allocate(32);
      program.Run<uint32_t>({static_cast<uint32_t>(record), static_cast<uint32_t>(record >> 32)});
      EXPECT_EQ(program.program.memory.Get<uint32_t>(record, test.coordinates.size()), test.coordinates);
      EXPECT_EQ(program.program.memory.Get<uint32_t>(record + 16, test.data.size()), test.data);
      const auto* write = program.Access()->As<SCInstImage>();
      EXPECT_EQ(write->Opcode(), test.opcode);
      EXPECT_EQ(write->dmask, test.dmask);
      EXPECT_EQ(write->glc, test.glc);
    }
}

TEST(BrigImages, AtomicsOnBuffersChangeAllBits) {
  ImageProgram program(R"(
      mov_b32 $s4, 1;
      mov_b64 $d3, 0x100000001;
      atomicimage_add_1db_u64_rwimg_u32 $d4, IMAGE, $s4, $d3;)",
                       false);
  // The atomic changes element 1, and 0xffffffff + 0x100000001 is 0x200000000. The carry out of
  // the low dword matters: two separate additions of 32 bits would give 0x100000000. Element 0
  // must stay 5.
  const uint64_t data = program.program.memory.Put(std::vector<uint64_t>{5, 0xffffffff});
  program.Run<uint32_t>({static_cast<uint32_t>(data), static_cast<uint32_t>(data >> 32) | 8 << 16});
  EXPECT_EQ(program.program.memory.Get<uint64_t>(data, 2), (std::vector<uint64_t>{5, 0x200000000}));
}

}  // namespace
