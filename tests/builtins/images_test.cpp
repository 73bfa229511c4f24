// Images are read, sampled, written and asked about, from source and from SPIR. The host follows OpenCL's
// formulas.
#include <algorithm>
#include <cmath>
#include <random>

#include "kernels.h"

namespace {

using wave::Addressing;
using wave::Argument;
using wave::ChannelOrder;
using wave::ChannelType;
using wave::Chip;
using wave::Filter;
using wave::ImageType;
using wave::Language;
using wave::Model;
using wave::Sampler;

using Float4 = std::array<float, 4>;
using Int4 = std::array<int32_t, 4>;

// ---- the host's images ----

struct Kind {
  ImageType type;
  std::string name;
  std::string coordinates;  // as a selection from a vector of four
  // Width first, and for arrays the layers last. Within each kind below the sizes differ, so
  // swapped dimensions show in a result.
  std::vector<uint32_t> sizes;
};
const Kind kBuffer = {ImageType::Buffer, "image1d_buffer_t", "x", {23}};
const Kind kLine = {ImageType::Line, "image1d_t", "x", {7}};
const Kind kLineArray = {ImageType::LineArray, "image1d_array_t", "xy", {6, 3}};
const Kind kPlane = {ImageType::Plane, "image2d_t", "xy", {11, 7}};
const Kind kPlaneArray = {ImageType::PlaneArray, "image2d_array_t", "xyzw", {3, 5, 4}};
const Kind kVolume = {ImageType::Volume, "image3d_t", "xyzw", {5, 3, 6}};

// Of floats in four channels.
struct Image {
  explicit Image(const Kind& kind) : Image(kind.type, kind.sizes) {}
  Image(ImageType type, const std::vector<uint32_t>& sizes)
      : shape{type, sizes}, texels(shape.bytes() / sizeof(Float4)) {
    // Seeding with the number of texels gives images of equal size equal contents, so an output
    // begins with the very texels of an input of its kind. A kernel that is to prove its writes
    // has to store something else, as the mirrored image and the doubled channels do.
    std::mt19937 random(texels.size());
    // Whole numbers below 256 stay exact under small weights and factors, which lets several tests
    // compare floats for equality.
    for (Float4& texel : texels)
      for (float& channel : texel) channel = static_cast<float>(random() % 256);
  }
  // The argument refers to texels rather than to a copy: tests find a kernel's writes there, so
  // the image must outlive the run.
  operator Argument() { return Argument::image(shape, texels); }

  // The border is transparent black.
  Float4 at(const Int4& place) const {
    size_t index = 0;
    // Starts with the slowest dimension: for sizes {3, 5, 4}, place {2, 1, 3} gives (3 * 5 + 1) *
    // 3 + 2 = 50.
    for (size_t d = shape.sizes.size(); d-- > 0;) {
      // As unsigned, -1 becomes a huge number, so one comparison catches both ends.
      if (static_cast<uint32_t>(place[d]) >= shape.sizes[d]) return {};
      index = index * shape.sizes[d] + place[d];
    }
    return texels[index];
  }

  wave::ImageShape shape;
  std::vector<Float4> texels;
};

// The two texels around a coordinate, and the weight of the second.
struct Neighbours {
  int32_t index[2];
  double weight;
};

Neighbours neighboursOf(double s, int32_t size, const Sampler& sampler) {
  if (sampler.addressing == Addressing::Repeat) s -= std::floor(s);
  // Folds s into 0 to 1: 1.25 gives |1.25 - 2| = 0.75, and -0.25 gives 0.25.
  if (sampler.addressing == Addressing::Mirror) s = std::fabs(s - 2 * std::rint(s / 2));
  const bool isLinear = sampler.filter == Filter::Linear;
  // A texel's centre lies at its index plus 1/2, so a linear filter steps back by that much: u =
  // 2.25 then mixes 3/4 of texel 2 with 1/4 of texel 3.
  const double u = s * (sampler.isNormalized ? size : 1) - (isLinear ? 0.5 : 0);
  const auto first = static_cast<int32_t>(std::floor(u));
  Neighbours neighbours = {{first, first + 1}, isLinear ? u - first : 0};
  for (int32_t& index : neighbours.index) {
    // The folded coordinate leaves indices from -1 to size. Adding size first keeps the operand of
    // % from being negative: -1 becomes size - 1, and size becomes 0.
    if (sampler.addressing == Addressing::Repeat) index = (index + size) % size;
    // Border leaves an index outside, where at() answers with the border's colour.
    if (sampler.addressing != Addressing::Border) index = std::clamp(index, 0, size - 1);
  }
  return neighbours;
}

// Adds up the 2^dimensions texels around the coordinate. Bit d of corner picks the first or second
// neighbour along dimension d, and the weights multiply: in a plane, corner 2 is the first column
// of the second row. With Nearest only corner 0 has a weight other than 0.
Float4 sample(const Image& image, const Sampler& sampler, const Float4& at) {
  const unsigned dimensions = dimensionsOf(image.shape.type);
  Int4 place = {};
  // A layer is neither filtered nor subject to the sampler's addressing: it is rounded to the
  // nearest whole number and held within the array.
  if (isArray(image.shape.type))
    place[dimensions] = std::clamp<int32_t>(std::lrint(at[dimensions]), 0, image.shape.sizes.back() - 1);
  Float4 sum = {};
  for (unsigned corner = 0; corner < 1u << dimensions; ++corner) {
    double weight = 1;
    for (unsigned d = 0; d < dimensions; ++d) {
      const Neighbours neighbours = neighboursOf(at[d], image.shape.sizes[d], sampler);
      place[d] = neighbours.index[corner >> d & 1];
      weight *= corner >> d & 1 ? neighbours.weight : 1 - neighbours.weight;
    }
    for (size_t c = 0; c < sum.size(); ++c) sum[c] += static_cast<float>(weight * image.at(place)[c]);
  }
  return sum;
}

// A NaN in a counts as infinite, since std::max would let it pass unnoticed; so the device's
// result goes first. b must be at least as long as a.
float largestDifference(const std::vector<Float4>& a, const std::vector<Float4>& b) {
  float largest = 0;
  for (size_t i = 0; i < a.size(); ++i)
    for (size_t c = 0; c < a[i].size(); ++c)
      largest = std::max(largest, std::isnan(a[i][c]) ? INFINITY : std::fabs(a[i][c] - b[i][c]));
  return largest;
}

// ---- samplers ----

struct NamedSampler {
  // The same sampler twice, as a value for an argument and as source text for a constant. Tests
  // that compare the two need them to agree.
  Sampler sampler;
  std::string text;
};

// All that OpenCL gives a meaning.
std::vector<NamedSampler> allSamplers() {
  constexpr std::pair<Addressing, const char*> kModes[] = {{Addressing::None, "NONE"},
                                                           {Addressing::Edge, "CLAMP_TO_EDGE"},
                                                           {Addressing::Border, "CLAMP"},
                                                           {Addressing::Repeat, "REPEAT"},
                                                           {Addressing::Mirror, "MIRRORED_REPEAT"}};
  std::vector<NamedSampler> samplers;
  // Repeat and Mirror go with normalized coordinates only, so 4 of the 20 combinations fall out
  // and 16 remain.
  for (const auto& [addressing, name] : kModes)
    for (const Filter filter : {Filter::Nearest, Filter::Linear})
      for (const bool isNormalized : {false, true})
        if (isNormalized || (addressing != Addressing::Repeat && addressing != Addressing::Mirror))
          samplers.push_back(
              {{addressing, filter, isNormalized},
               std::string("CLK_ADDRESS_") + name +
                   (filter == Filter::Linear ? " | CLK_FILTER_LINEAR" : " | CLK_FILTER_NEAREST") +
                   " | CLK_NORMALIZED_COORDS_" + (isNormalized ? "TRUE" : "FALSE")});
  return samplers;
}

// Far beyond the edges, if the sampler allows it. Those for a filter need no rounding; the others come closer
// to a texel's edge than the chip can tell.
std::vector<Float4> coordinatesFor(const Image& image, const Sampler& sampler) {
  constexpr float kParts[] = {0.001f, 0.3f, 0.5f, 0.999f};
  const bool staysInside = sampler.addressing == Addressing::None;
  std::mt19937 random(1);
  std::vector<Float4> coordinates(64);
  for (Float4& at : coordinates)
    for (size_t d = 0; d < image.shape.sizes.size(); ++d) {
      const int32_t size = image.shape.sizes[d];
      // Inside, the whole part reaches size - 2 at most, so even the second texel of a linear
      // sample, at size - 1, exists; this needs a size of at least 2. Otherwise the whole part
      // runs from -2 * size to 3 * size - 1.
      at[d] = staysInside ? random() % (size - 1) : random() % (5 * size) - 2.0f * size;
      // For a linear filter the 1/2 cancels the one that neighboursOf takes off, which leaves
      // weights in eighths.
      at[d] += sampler.filter == Filter::Linear ? 0.5f + random() % 8 / 8.0f
                                                : kParts[random() % std::size(kParts)];
      // A layer keeps its plain number, so only the true dimensions are divided.
      if (sampler.isNormalized && d < dimensionsOf(image.shape.type)) at[d] /= size;
    }
  return coordinates;
}

// ---- the roads ----

struct Road {
  const char* name;
  Language language;
  wave::Build build;
  // Goes to clang on the way to SPIR; a road from source ignores it. By default clang's own passes
  // stay off, so its code arrives unoptimised.
  const char* clangOptions = "-Xclang -disable-llvm-passes";
};
std::ostream& operator<<(std::ostream& out, const Road& road) { return out << road.name; }

// Each test runs once per road. build() compiles the kernels in the road's way, so the tests
// themselves need not know about language, chip or model.
class Images : public testing::TestWithParam<Road> {
 protected:
  static wave::Executable build(const std::string& kernels) {
    const Road& road = GetParam();
    const std::string source = "#pragma OPENCL EXTENSION cl_khr_3d_image_writes : enable\n" + kernels;
    if (road.language == Language::OpenCl) return {road.language, source, road.build};
    // The pointer width of SPIR has to match the memory model: 32 bits for Small, 64 otherwise.
    return {road.language, spirOf(source, road.clangOptions, road.build.model == Model::Small ? 32 : 64),
            road.build};
  }
  // In the kernels, IMAGE is the kind's type and AT takes its coordinates from a vector of four.
  static wave::Executable build(const Kind& kind, const std::string& kernels) {
    // The parentheses around v let a kernel pass a whole expression, as in AT(last - at).
    return build("#define IMAGE " + kind.name + "\n#define AT(v) (v)." + kind.coordinates + "\n" + kernels);
  }
};

INSTANTIATE_TEST_SUITE_P(
    Roads, Images,
    testing::Values(
        Road{"SourceVessa", Language::OpenCl, {Chip::Vessa}},
        Road{"SourceSabrelUnoptimized", Language::OpenCl, {Chip::Sabrel, "-O0"}},
        Road{"SourceBrimmelSmall", Language::OpenCl, {Chip::Brimmel, "", Model::Small}},
        Road{"SpirVessaSmallUnoptimized", Language::Spir, {Chip::Vessa, "-O0", Model::Small}},
        Road{"OptimizedSpirVessaUnoptimized", Language::Spir, {Chip::Vessa, "-O0"}, "-O2"},
        Road{"OptimizedSpirSabrel", Language::Spir, {Chip::Sabrel}, "-O2"},
        Road{"OptimizedSpirBrimmelWithCalls", Language::Spir, {Chip::Brimmel, "-fno-inline"}, "-O2"}),
    [](const auto& info) { return info.param.name; });

// ---- programs ----

TEST_P(Images, ABlurEqualsTheHost) {
  Image in(ImageType::Plane, {20, 12}), out = in, expected = in;
  for (int i = 0; i < 20 * 12; ++i) {
    expected.texels[i] = {};
    // The weights (2 - |x|) * (2 - |y|) are 4 in the middle, 2 beside it and 1 in the corners, 16
    // in all. Sixteenths of such whole numbers are exact in a float, so equality may be asked.
    for (int y = -1; y <= 1; ++y)
      for (int x = -1; x <= 1; ++x)
        for (int c = 0; c < 4; ++c)
          expected.texels[i][c] += in.at({std::clamp(i % 20 + x, 0, 19), std::clamp(i / 20 + y, 0, 11)})[c] *
                                   (2 - std::abs(x)) * (2 - std::abs(y)) / 16;
  }
  // The range of 24 by 16 items is larger than the image of 20 by 12, so put() has to drop the
  // writes outside. The sampler edge reaches the read as a parameter of row().
  build(R"(
    constant sampler_t edge = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST | CLK_NORMALIZED_COORDS_FALSE;
    float4 row(read_only image2d_t in, sampler_t sampler, int2 at) {
      float4 sum = 0;
      for (int x = -1; x <= 1; ++x) sum += read_imagef(in, sampler, at + (int2)(x, 0)) * (x ? 1.0f : 2.0f);
      return sum;
    }
    void put(write_only image2d_t out, int2 at, float4 texel) {
      if (all(at < get_image_dim(out))) write_imagef(out, at, texel);
    }
    kernel void blur(read_only image2d_t in, write_only image2d_t out) {
      int2 at = (int2)(get_global_id(0), get_global_id(1)), down = (int2)(0, 1);
      put(out, at, (row(in, edge, at - down) + 2 * row(in, edge, at) + row(in, edge, at + down)) / 16);
    })")
      .run("blur", {{24, 16}, {8, 8}}, {in, out});
  EXPECT_EQ(out.texels, expected.texels);
}

TEST_P(Images, ABilinearResizeEqualsTheHost) {
  // Widens 11 columns to 25 and shrinks 7 rows to 5, so both directions of scaling occur.
  Image in(kPlane), out(ImageType::Plane, {25, 5});
  build(R"(
    kernel void resize(read_only image2d_t in, write_only image2d_t out) {
      const sampler_t smooth = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_LINEAR | CLK_NORMALIZED_COORDS_TRUE;
      int2 at = (int2)(get_global_id(0), get_global_id(1));
      write_imagef(out, at, read_imagef(in, smooth, (convert_float2(at) + 0.5f) / convert_float2(get_image_dim(out))));
    })")
      .run("resize", {{25, 5}, {25, 5}}, {in, out});
  std::vector<Float4> expected;
  for (int i = 0; i < 25 * 5; ++i)
    expected.push_back(
        sample(in, {Addressing::Edge, Filter::Linear, true}, {(i % 25 + 0.5f) / 25, (i / 25 + 0.5f) / 5}));
  // Weights are off by half a step of 1/256 in two dimensions, between texels below 256.
  EXPECT_LT(largestDifference(out.texels, expected), 1);
}

TEST_P(Images, EachSamplerWorksAsArgumentAndAsConstant) {
  const std::vector<NamedSampler> samplers = allSamplers();
  std::string source = R"(
    #define READ(sampler) out[get_global_id(0)] = read_imagef(in, sampler, AT(at[get_global_id(0)]))
    kernel void given(global float4* out, read_only IMAGE in, global float4* at, sampler_t s) { READ(s); }
    kernel void own(global float4* out, read_only IMAGE in, global float4* at, int which) {
  )";
  // which counts down along the chain of ifs: with which = 2, s0 sees 2, s1 sees 1, and s2 sees 0
  // and reads. So one kernel holds all the samplers as constants.
  for (size_t i = 0; i < samplers.size(); ++i)
    source += "const sampler_t s" + std::to_string(i) + " = " + samplers[i].text +
              "; if (which-- == 0) { READ(s" + std::to_string(i) + "); return; }\n";
  // Buffers are left out, as they are read without a sampler.
  for (const Kind& kind : {kLine, kLineArray, kPlane, kPlaneArray, kVolume}) {
    wave::Executable program = build(kind, source + "}");
    Image image(kind);
    // i is handed to the kernel own as its int which, so its type must have the size of that int.
    for (uint32_t i = 0; i < samplers.size(); ++i) {
      SCOPED_TRACE(kind.name + ", " + samplers[i].text);
      std::vector<Float4> at = coordinatesFor(image, samplers[i].sampler), given(at.size()), own(at.size()),
                          expected;
      for (const Float4& one : at) expected.push_back(sample(image, samplers[i].sampler, one));
      program.run("given", itemsInRow(at.size()), {given, image, at, samplers[i].sampler});
      program.run("own", itemsInRow(at.size()), {own, image, at, i});
      // Only the result with the argument is compared with the host, within a tolerance; the
      // constant's must then equal it exactly.
      ASSERT_LT(largestDifference(given, expected),
                0.01f);  // the host takes a quotient's rounding for a weight
      ASSERT_EQ(own, given);
    }
  }
}

TEST_P(Images, WholeCoordinatesAreSampled) {
  for (const Kind& kind : {kLine, kLineArray, kPlane, kPlaneArray, kVolume}) {
    const Sampler sampler = {Addressing::Border};
    Image image(kind);
    std::vector<Float4> at(64), out(at.size()), expected;
    std::mt19937 random(2);
    for (Float4& one : at) {
      // Runs from -1 to size, one step beyond each edge, so the border is met; a layer is clamped
      // by sample() instead.
      for (size_t d = 0; d < kind.sizes.size(); ++d) one[d] = random() % (kind.sizes[d] + 2) - 1.0f;
      expected.push_back(sample(image, sampler, one));
    }
    build(kind, R"(kernel void k(global float4* out, sampler_t s, read_only IMAGE in, global float4* at) {
      out[get_global_id(0)] = read_imagef(in, s, AT(convert_int4(at[get_global_id(0)])));
    })")
        .run("k", itemsInRow(at.size()), {out, sampler, image, at});
    EXPECT_EQ(out, expected) << kind.name;
  }
}

TEST_P(Images, ASamplerThatCannotRepeatStillReadsTheInside) {
  Image image(kLine);
  std::vector<Float4> out(image.texels.size());
  // OpenCL ties REPEAT to normalized coordinates, so wrapping has no meaning here. The test reads
  // only coordinates 0 to 6, all inside the line.
  build(R"(kernel void k(read_only image1d_t in, global float4* out) {
    const sampler_t s = CLK_ADDRESS_REPEAT | CLK_FILTER_NEAREST | CLK_NORMALIZED_COORDS_FALSE;
    out[get_global_id(0)] = read_imagef(in, s, (int)get_global_id(0));
  })")
      .run("k", itemsInRow(out.size()), {image, out});
  EXPECT_EQ(out, image.texels);
}

TEST_P(Images, EachKindIsLoadedAndStored) {
  for (const Kind& kind : {kBuffer, kLine, kLineArray, kPlane, kPlaneArray, kVolume}) {
    Image in(kind), out(kind);
    // In a dimension that the range lacks, the id is 0 and the size 1, so last - at is 0 there and
    // one kernel serves all kinds.
    build(kind, R"(kernel void mirror(read_only IMAGE in, write_only IMAGE out) {
      int4 at = (int4)(get_global_id(0), get_global_id(1), get_global_id(2), 0);
      int4 last = (int4)(get_global_size(0), get_global_size(1), get_global_size(2), 1) - 1;
      write_imagef(out, AT(last - at), read_imagef(in, AT(at)));
    })")
        .run("mirror", {kind.sizes, kind.sizes}, {in, out});
    // Mirroring in every dimension reverses the order in memory: in 11 by 7 texels, index i goes
    // to 76 - i.
    std::reverse(in.texels.begin(), in.texels.end());
    EXPECT_EQ(out.texels, in.texels) << kind.name;
  }
}

// The registers of one texel are free for the next at once.
TEST_P(Images, ChannelsAreSplit) {
  Image in(kPlane), red(kPlane), green(kPlane), blue(kPlane);
  build(R"(
    kernel void split(read_only image2d_t in, write_only image2d_t red, write_only image2d_t green,
                      write_only image2d_t blue, float scale) {
      int2 at = (int2)(get_global_id(0), get_global_id(1));
      float4 texel = read_imagef(in, at);
      write_imagef(red, at, (float4)(texel.x * scale, 0, 0, 0));
      write_imagef(green, at, (float4)(texel.y * scale, 0, 0, 0));
      write_imagef(blue, at, (float4)(texel.z * scale, 0, 0, 0));
    })")
      .run("split", {kPlane.sizes, kPlane.sizes}, {in, red, green, blue, 2.0f});
  for (size_t i = 0; i < in.texels.size(); ++i) {
    EXPECT_EQ(red.texels[i], (Float4{2 * in.texels[i][0]}));
    EXPECT_EQ(green.texels[i], (Float4{2 * in.texels[i][1]}));
    EXPECT_EQ(blue.texels[i], (Float4{2 * in.texels[i][2]}));
  }
}

TEST_P(Images, TellTheirSizes) {
  Image buffer(ImageType::Buffer, {70000}), line(ImageType::Line, {16384}), lines(kLineArray), plane(kPlane),
      planes(kPlaneArray), volume(kVolume);
  std::vector<Int4> out(7);
  // The char among the images shifts what follows, so the later images are found only if host and
  // kernel agree on the padding. Its 9 comes back in out[3].
  build(R"(kernel void k(global int4* out, image1d_buffer_t buffer, image1d_t line, char between,
                         write_only image1d_array_t lines, image2d_t plane, image2d_array_t planes, image3d_t volume) {
    out[0] = (int4)(get_image_width(buffer), get_image_width(line), get_image_width(lines), get_image_array_size(lines));
    out[1] = (int4)(get_image_width(plane), get_image_height(plane), get_image_dim(plane));
    out[2] = (int4)(get_image_width(planes), get_image_height(planes), get_image_dim(planes));
    out[3] = (int4)(get_image_width(volume), get_image_height(volume), get_image_depth(volume), between);
    out[4] = get_image_dim(volume);
    out[5] = get_image_array_size(planes);
    #define IS_FLOAT4(i) (get_image_channel_order(i) == CLK_RGBA && get_image_channel_data_type(i) == CLK_FLOAT)
    out[6] = (int4)(IS_FLOAT4(buffer), IS_FLOAT4(line) && IS_FLOAT4(lines), IS_FLOAT4(planes), IS_FLOAT4(volume));
  })")
      .run("k", {{1}, {1}}, {out, buffer, line, int8_t{9}, lines, plane, planes, volume});
  EXPECT_EQ(out, (std::vector<Int4>{{70000, 16384, 6, 3},
                                    {11, 7, 11, 7},
                                    {3, 5, 3, 5},
                                    {5, 3, 6, 9},
                                    {5, 3, 6, 0},
                                    {4, 4, 4, 4},
                                    {1, 1, 1, 1}}));
}

// ---- formats ----

template <class T>
std::vector<uint8_t> bytesOf(std::initializer_list<T> channels) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(channels.begin());
  return {bytes, bytes + channels.size() * sizeof(T)};
}

// written goes in through a write function, stored is the texel's memory afterwards, and read is
// what comes back. For BGRA, {0, 0.2, 0.4, 1} is stored with blue first, as {102, 51, 0, 255}.
struct FormatCase {
  ChannelOrder order;
  const char* orderName;
  ChannelType type;
  const char* typeName;
  const char* suffix;  // of the functions that read and write it
  std::array<double, 4> written;
  // Normalized values are clamped and rounded on the way: 2 becomes 255, and 0.5 * 255 = 127.5
  // becomes 128.
  std::vector<uint8_t> stored;
  // Colours that the order lacks come back as 0 and a missing alpha as 1: RG gives {5, 6, 0, 1}.
  // Intensity and Luminance repeat their one channel.
  std::array<double, 4> read;
};

// The order and the type each come twice, as our enumerator and as the text that follows CLK_ in
// OpenCL, because the two spellings differ.
#define FORMAT(order, orderName, type, typeName) ChannelOrder::order, #orderName, ChannelType::type, #typeName
// clang-format off
const FormatCase kFormats[] = {
    {FORMAT(RGBA, RGBA, Unorm8, UNORM_INT8), "f", {-1, 0.2, 0.5, 2}, {0, 51, 128, 255}, {0, 0.2, 128 / 255., 1}},
    {FORMAT(BGRA, BGRA, Unorm8, UNORM_INT8), "f", {0, 0.2, 0.4, 1}, {102, 51, 0, 255}, {0, 0.2, 0.4, 1}},
    {FORMAT(ARGB, ARGB, Snorm8, SNORM_INT8), "f", {-2, 0, 0.5, 1}, {127, 129, 0, 64}, {-1, 0, 64 / 127., 1}},
    {FORMAT(RGBA, RGBA, Unorm16, UNORM_INT16), "f", {NAN, 0.2, 0.4, 1},
     bytesOf<uint16_t>({0, 13107, 26214, 65535}), {0, 0.2, 0.4, 1}},
    {FORMAT(RA, RA, Snorm16, SNORM_INT16), "f", {-1, 1, 1, 0}, bytesOf<int16_t>({-32767, 0}), {-1, 0, 0, 0}},
    {FORMAT(RGBA, RGBA, Half, HALF_FLOAT), "f", {1, -2.5, 1e6, 2049},
     bytesOf<uint16_t>({0x3C00, 0xC100, 0x7C00, 0x6800}), {1, -2.5, INFINITY, 2048}},
    {FORMAT(RGBA, RGBA, Float, FLOAT), "f", {1, -2, 0.1, 1e30}, bytesOf<float>({1, -2, 0.1f, 1e30f}), {1, -2, 0.1, 1e30}},
    {FORMAT(R, R, Float, FLOAT), "f", {5, 6, 7, 8}, bytesOf<float>({5}), {5, 0, 0, 1}},
    {FORMAT(A, A, Float, FLOAT), "f", {5, 6, 7, 8}, bytesOf<float>({8}), {0, 0, 0, 8}},
    {FORMAT(Intensity, INTENSITY, Float, FLOAT), "f", {5, 6, 7, 8}, bytesOf<float>({5}), {5, 5, 5, 5}},
    {FORMAT(Luminance, LUMINANCE, Float, FLOAT), "f", {5, 6, 7, 8}, bytesOf<float>({5}), {5, 5, 5, 1}},
    {FORMAT(RGB, RGB, Unorm565, UNORM_SHORT_565), "f", {1, 1 / 63., 0, 0}, bytesOf<uint16_t>({0xF820}), {1, 1 / 63., 0, 1}},
    {FORMAT(RGB, RGB, Unorm555, UNORM_SHORT_555), "f", {1, 1 / 31., 0, 0}, bytesOf<uint16_t>({0x7C20}), {1, 1 / 31., 0, 1}},
    {FORMAT(RGB, RGB, Unorm101010, UNORM_INT_101010), "f", {1, 0, 1 / 1023., 0},
     bytesOf<uint32_t>({0x3FF00001}), {1, 0, 1 / 1023., 1}},
    {FORMAT(RGBA, RGBA, Signed8, SIGNED_INT8), "i", {-200, -1, 5, 200}, {128, 255, 5, 127}, {-128, -1, 5, 127}},
    {FORMAT(RGBA, RGBA, Signed16, SIGNED_INT16), "i", {-1e5, -1, 5, 1e5},
     bytesOf<int16_t>({-32768, -1, 5, 32767}), {-32768, -1, 5, 32767}},
    {FORMAT(RGBA, RGBA, Signed32, SIGNED_INT32), "i", {-2e9, -1, 5, 2e9},
     bytesOf<int32_t>({-2000000000, -1, 5, 2000000000}), {-2e9, -1, 5, 2e9}},
    {FORMAT(RGBA, RGBA, Unsigned8, UNSIGNED_INT8), "ui", {0, 5, 200, 300}, {0, 5, 200, 255}, {0, 5, 200, 255}},
    {FORMAT(RGBA, RGBA, Unsigned16, UNSIGNED_INT16), "ui", {0, 5, 4e4, 1e5},
     bytesOf<uint16_t>({0, 5, 40000, 65535}), {0, 5, 4e4, 65535}},
    {FORMAT(RGBA, RGBA, Unsigned32, UNSIGNED_INT32), "ui", {0, 5, 6, 4e9},
     bytesOf<uint32_t>({0, 5, 6, 4000000000}), {0, 5, 6, 4e9}},
    {FORMAT(RG, RG, Unsigned8, UNSIGNED_INT8), "ui", {5, 6, 7, 8}, {5, 6}, {5, 6, 0, 1}},
};
// clang-format on
#undef FORMAT

// Both the argument and the expected texel pass through here, since 0.2 as a double differs from
// the float that a kernel sees.
Float4 rounded(const std::array<double, 4>& channels) {
  Float4 floats;
  std::copy(channels.begin(), channels.end(), floats.begin());
  return floats;
}

TEST_P(Images, EachFormatIsWrittenAndRead) {
  // KERNELS makes a writing and a reading kernel for each suffix, so c.suffix completes the
  // kernel's name. Texels travel as float4 and are converted in the kernel, so the host needs just
  // one type.
  const std::string source = R"(
    #define KERNELS(k, T) \
      kernel void write_##k(write_only IMAGE out, float4 texel) { write_image##k(out, AT((int4)0), convert_##T(texel)); } \
      kernel void read_##k(read_only IMAGE in, global float4* texel) { *texel = convert_float4(read_image##k(in, AT((int4)0))); }
    KERNELS(f, float4) KERNELS(i, int4) KERNELS(ui, uint4))";
  for (const Kind& kind : {kBuffer, kPlane}) {
    wave::Executable program = build(kind, source);
    for (const FormatCase& c : kFormats) {
      if (kind.type == ImageType::Buffer && c.order == ChannelOrder::RGB) continue;
      SCOPED_TRACE(kind.name + " " + c.orderName + " " + c.typeName);
      // The filling shows a write that didn't happen: no row of kFormats expects a texel of
      // nothing but 0xEE.
      std::vector<uint8_t> stored(c.stored.size(), 0xEE);
      std::vector<Float4> read(1);
      // Every dimension is 1, so the image is the one texel in stored. Both runs share that
      // memory: the read sees what the write left, so their order counts.
      const Argument image =
          Argument::image({kind.type, std::vector<uint32_t>(kind.sizes.size(), 1), c.order, c.type}, stored);
      program.run(std::string("write_") + c.suffix, {{1}, {1}}, {image, Argument::value(rounded(c.written))});
      program.run(std::string("read_") + c.suffix, {{1}, {1}}, {image, read});
      EXPECT_EQ(stored, c.stored);
      EXPECT_EQ(read[0], rounded(c.read));
    }
  }
}

// SPIR has other numbers for them than the front end.
TEST_P(Images, TellTheirFormatByOpenClsNames) {
  std::string source = "kernel void k(read_only image2d_t image, global char* is) {\n";
  for (const FormatCase& c : kFormats)
    source += std::string("*is++ = get_image_channel_order(image) == CLK_") + c.orderName +
              " && get_image_channel_data_type(image) == CLK_" + c.typeName + ";\n";
  wave::Executable program = build(source + "}");
  for (const FormatCase& c : kFormats) {
    std::vector<uint8_t> texel = c.stored, is(std::size(kFormats)), expected = is;
    // Only the row's own flag may be set, so no two rows may share both order and type. The index
    // comes from c's address, so c must be a reference into kFormats.
    expected[&c - kFormats] = true;
    program.run("k", {{1}, {1}}, {Argument::image({ImageType::Plane, {1, 1}, c.order, c.type}, texel), is});
    EXPECT_EQ(is, expected) << c.orderName << " " << c.typeName;
  }
}

// A function that isn't inlined gets addresses, and its lanes might have different ones.
TEST_P(Images, AreHandedToFunctions) {
  Image a(ImageType::Line, {64}), b(ImageType::Line, {16}), out(ImageType::Line, {64});
  // last() asks for coordinate 16 in an image of 16 texels, which edge clamps to 15. With the
  // sampler s, the items from 16 on get the border instead.
  build(R"(
    constant sampler_t edge = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST | CLK_NORMALIZED_COORDS_FALSE;
    __attribute__((noinline)) float4 get(read_only image1d_t in, sampler_t s, float x) { return read_imagef(in, s, x); }
    __attribute__((noinline)) float4 last(read_only image1d_t in) { return get(in, edge, get_image_width(in)); }
    __attribute__((noinline)) void put(write_only image1d_t out, int x, float4 texel) { write_imagef(out, x, texel); }
    kernel void k(read_only image1d_t a, read_only image1d_t b, sampler_t s, write_only image1d_t out) {
      int x = get_global_id(0);
      put(out, x, x % 3 == 0 ? get(a, edge, x) : x % 3 == 1 ? get(b, s, x) : last(b));
    })")
      .run("k", itemsInRow(64), {a, b, Sampler{Addressing::Border}, out});
  for (int x = 0; x < 64; ++x)
    ASSERT_EQ(out.texels[x], x % 3 == 0 ? a.at({x}) : x % 3 == 1 ? b.at({x}) : b.texels.back()) << x;
}

// clang's optimiser makes one read of them all, with a choice of its image and its sampler.
TEST_P(Images, AreChosenByEachWorkItem) {
  Image a(ImageType::Line, {64}), b(ImageType::Line, {16});
  const std::string source = R"(
    constant sampler_t edge = CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST | CLK_NORMALIZED_COORDS_FALSE;
    constant sampler_t border = CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST | CLK_NORMALIZED_COORDS_FALSE;
    QUALIFIER float4 get(read_only image1d_t in, sampler_t s, int x) { return read_imagef(in, s, x); }
    kernel void k(read_only image1d_t a, read_only image1d_t b, global float4* out) {
      int x = get_global_id(0);
      if (x % 3 == 0) out[x] = get(a, edge, x);
      else if (x % 3 == 1) out[x] = get(b, border, x);
      else out[x] = get(b, edge, x);
    })";
  for (const std::string qualifier : {"", "__attribute__((noinline))"}) {
    std::vector<Float4> out(64);
    // source starts with a line break, which ends the #define before it. With noinline the calls
    // remain, and images and samplers are passed to them.
    build("#define QUALIFIER " + qualifier + source).run("k", itemsInRow(64), {a, b, out});
    // Beyond texel 15 of b, at() gives what the border sampler should, and std::min does the
    // clamping of edge.
    for (int x = 0; x < 64; ++x)
      ASSERT_EQ(out[x], x % 3 == 0 ? a.at({x}) : b.at({x % 3 == 1 ? x : std::min(x, 15)})) << x << qualifier;
  }
}

}  // namespace
