// Programs as applications have them, by way of a driver that knows only what their records tell: it gives
// them the buffers, images and samplers that these name, and no others. They take little more than what a
// careful hand needs.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>

#include "any_chip.h"
#include "source_path.h"
#include "wave/runtime_older_stages.h"
#include "wave/runtime_stages.h"

namespace ilc {
namespace {

using Floats = std::vector<float>;
using wave::Vec4;

// Runs whole programs on many chips and checks both their results and their cost. Functions such
// as Lit or Sum make a scene: the data a program reads, and the results as the host computes them.
// CostOf makes that scene anew, picks the runtime of the chip's family, and lets a runner bind,
// run and flatten the results into floats, which it compares one by one. The first test does this
// on every chip that can run the program; the second also weighs the cost against counts made by
// hand.
constexpr uint32_t kWidth = 8, kPixels = kWidth * kWidth;  // of a picture, and of a wave
// NaN equals nothing, not even itself, so CostOf finds these places with isnan and skips them. A
// NaN that the host computes by mistake would be skipped as well.
constexpr float kAny = NAN;                                // where a result may be anything
// RunAlone fills the picture with it, and Foliage expects it where a pixel is given up.
constexpr float kBefore = -9;                              // in the target

// ---- what an application has ----

struct Buffer {
  Floats values;
  // In bytes. Particles sets 32, for elements of eight floats; the other scenes leave 0.
  uint32_t stride = 0;
};

// Scenes fill the fields by position, so their order matters, and a new one belongs at the end
// with a default.
struct Scene {
  uint32_t items = kPixels;
  std::map<uint32_t, Floats> constants = {};
  std::map<uint32_t, Floats> inputs = {};    // four floats for each vertex, or for the corners of the picture
  std::map<uint32_t, Floats> textures = {};  // as large as the picture
  std::map<uint32_t, Buffer> buffers = {}, uavs = {};
  // Flat, in the order in which Append writes results: for a vertex its position and then its
  // parameters.
  Floats expected = {};  // of all vertices, of the picture or in the last UAV
  uint32_t rows = 1;     // of items
};

const wave::ImageShape kTexture = {wave::ImageType::Plane, {kWidth, kWidth}};
// Host code mirrors these settings: places wrap around with % kWidth, and Shadow compares with <=,
// its reference on the left.
const wave::Sampler kSampler = {wave::Addressing::Repeat, wave::Filter::Nearest, true,
                                wave::Comparison::LessOrEqual};

// ---- the driver ----

template <size_t N>
bool IsNamed(const uint32_t (&words)[N], uint32_t number) {
  // The bits run through 32-bit words: number 37 is bit 5 of words[1]. The number must be below 32
  // * N.
  return words[number / 32] >> number % 32 & 1;
}

// Before Vessa records don't tell which of the twelve UAVs they mean.
template <class Shader>
void Bind(Shader& shader, const _SC_HWSHADER& record, bool namesUavs, Scene& scene) {
  for (auto& [number, values] : scene.constants)
    if (record.constBufUsage >> number & 1)
      shader.bind(IMM_CONST_BUFFER, number, values.data(), 4 * values.size());
  for (auto& [number, texels] : scene.textures)
    if (IsNamed(record.texResourceUsage, number))
      shader.bindImage(IMM_RESOURCE, number, kTexture, texels.data());
  // Textures and buffers share one set of numbers in the record, so a scene must not give the same
  // number to both.
  for (auto& [number, buffer] : scene.buffers)
    if (IsNamed(record.texResourceUsage, number))
      shader.bind(IMM_RESOURCE, number, buffer.values.data(), 4 * buffer.values.size(), buffer.stride);
  for (auto& [number, buffer] : scene.uavs)
    if (!namesUavs || IsNamed(record.uavResourceUsage, number))
      shader.bind(IMM_UAV, number, buffer.values.data(), 4 * buffer.values.size(), buffer.stride);
  // Scenes don't describe samplers: whichever of the 16 a record names gets the same one.
  for (uint32_t number = 0; number < 16; ++number)
    if (record.texSamplerUsage >> number & 1) shader.bindSampler(number, kSampler);
}
void Bind(wave::Shader& shader, Scene& scene) { Bind(shader, shader.record.common.head, true, scene); }
void Bind(wave::OlderShader& shader, Scene& scene) {
  // The head is read by way of the vertex record whatever the stage is; StageOf finds the stage
  // itself there.
  Bind(shader, shader.records.vertex.common.head, false, scene);
}
uint32_t StageOf(const wave::Shader& shader) { return shader.record.common.head.shaderStage; }
uint32_t StageOf(const wave::OlderShader& shader) { return shader.records.vertex.common.head.shaderStage; }

double CostOf(const wave::Shader& shader) { return static_cast<double>(shader.instructions); }
// Groups here and instructions for the newer chips: the two can't be compared with each other, so
// Program has a number for each.
double CostOf(const wave::OlderShader& shader) { return static_cast<double>(shader.groups()); }

void Append(Floats& results, const std::vector<wave::RasterVertex>& vertices) {
  for (const wave::RasterVertex& vertex : vertices) {
    results.insert(results.end(), vertex.position.begin(), vertex.position.end());
    // The parameters come in the order of their container, and scenes have to list their expected
    // values in that order.
    for (const auto& [meaning, values] : vertex.parameters)
      results.insert(results.end(), values.begin(), values.end());
  }
}

struct Outcome {
  Floats results = {};
  double cost = 1;  // of the last program
};

template <class Shader, class Client>
Outcome RunAlone(const std::string& text, const Client& client, Scene& scene) {
  Shader shader(text, client);
  Bind(shader, scene);
  Floats results;
  // The stage comes from the record, not from the caller, and decides what is bound and where the
  // results are found.
  if (StageOf(shader) == SC_STAGE_VERTEX) {
    for (const auto& [number, values] : scene.inputs) shader.bindVertices(number, values.data());
    Append(results, shader.makeVertices(scene.items));
  } else if (StageOf(shader) == SC_STAGE_PIXEL) {
    for (const auto& [number, corners] : scene.inputs) shader.bindInput(number, corners.data());
    results.assign(4 * kPixels, kBefore);
    shader.bindTarget(0, results.data());
    shader.run({kWidth, kWidth});
  } else {
    shader.run({scene.items, scene.rows});
    // The program wrote straight into the scene's own vectors, so the results are there already.
    // The map is sorted, so the last entry has the highest number: UAV 2 for Product. A compute
    // scene needs at least one.
    results = scene.uavs.rbegin()->second.values;
  }
  return {results, CostOf(shader)};
}

const std::vector<std::vector<wave::RasterVertex>>& DrawnOf(const wave::OlderGeometryPipeline& pipeline) {
  return pipeline.strips;
}
const std::vector<std::vector<wave::RasterVertex>>& DrawnOf(const wave::GeometryPipeline& pipeline) {
  // The newer pipeline has several lists of strips; the expected vertices are those of the first.
  return pipeline.strips[0];
}

template <class Pipeline, class Client>
Outcome RunSprites(const std::string& vertices, const std::string& text, const Client& client, Scene& scene) {
  Pipeline pipeline(vertices, text, client);
  // Each stage is bound by its own record, so a buffer goes to the stages that name it.
  for (auto* shader : {&pipeline.vertexShader(), &pipeline.geometryShader()}) Bind(*shader, scene);
  for (const auto& [number, values] : scene.inputs)
    pipeline.vertexShader().bindVertices(number, values.data());
  // One vertex for each primitive: the geometry program gets points.
  pipeline.run(scene.items, 1);
  Floats results;
  for (const auto& strip : DrawnOf(pipeline)) Append(results, strip);
  return {results, CostOf(pipeline.geometryShader())};
}

template <class Pipeline, class Client>
Outcome RunPatches(const std::string (&texts)[3], const Client& client, Scene& scene,
                   const std::vector<wave::TessellationPipeline::Point>& points) {
  Pipeline pipeline(texts[0], texts[1], texts[2], client);
  for (auto* shader : {&pipeline.vertexShader(), &pipeline.hullShader(), &pipeline.domainShader()})
    Bind(*shader, scene);
  for (const auto& [number, values] : scene.inputs)
    pipeline.vertexShader().bindVertices(number, values.data());
  // Three corners make a patch, so the 6 items of the scene Patch are two patches, and the points
  // must name one of these.
  pipeline.run(scene.items / 3, points);
  Floats results;
  Append(results, pipeline.results);
  return {results, CostOf(pipeline.domainShader())};
}

// ---- the programs, and what the host computes ----

Floats Numbers(size_t count, uint32_t seed) {
  // The same seed gives the same numbers in each run, so the expected values can be computed apart
  // from the inputs.
  Floats numbers;
  for (size_t i = 0; i < count; ++i) {
    // Unsigned overflow wraps, and the generator needs that.
    seed = seed * 1664525 + 1013904223;
    // The top 8 bits become steps of 1/64 from -2 to 1.984375: 200 gives 72 / 64 = 1.125. Such
    // numbers are exact in a float.
    numbers.push_back(static_cast<float>(static_cast<int>(seed >> 24) - 128) / 64);
  }
  return numbers;
}
Vec4 At(const Floats& values, size_t place) {
  return {values[4 * place], values[4 * place + 1], values[4 * place + 2], values[4 * place + 3]};
}
float Dot(const Vec4& a, const Vec4& b, size_t count) {
  float sum = 0;
  for (size_t c = 0; c < count; ++c) sum += a[c] * b[c];
  return sum;
}
Vec4 Normal(Vec4 v) {
  // Three channels count, and w is left as it was. A vector of length 0 would give NaN, so the
  // inputs have to avoid it.
  const float length = std::sqrt(Dot(v, v, 3));
  for (size_t c = 0; c < 3; ++c) v[c] /= length;
  return v;
}
float Saturate(float x) { return std::min(std::max(x, 0.0f), 1.0f); }
void Append(Floats& results, const Vec4& values) {
  results.insert(results.end(), values.begin(), values.end());
}
// By the four rows of buffer 0.
Vec4 Project(const Floats& rows, const Vec4& v) {
  return {Dot(v, At(rows, 0), 4), Dot(v, At(rows, 1), 4), Dot(v, At(rows, 2), 4), Dot(v, At(rows, 3), 4)};
}

Scene Transform() {
  // Eight rows: 0 to 3 project the position, 4 to 6 turn the normal, and row 7 holds a scale in
  // its first two numbers and an offset in the others.
  const Floats rows = Numbers(32, 1);
  Scene scene{kPixels,
              {{0, rows}},
              {{0, Numbers(4 * kPixels, 2)}, {1, Numbers(4 * kPixels, 3)}, {2, Numbers(4 * kPixels, 4)}}};
  for (uint32_t i = 0; i < kPixels; ++i) {
    const Vec4 normal = At(scene.inputs[1], i), place = At(scene.inputs[2], i);
    Append(scene.expected, Project(rows, At(scene.inputs[0], i)));
    Append(scene.expected,
           {Dot(normal, At(rows, 4), 3), Dot(normal, At(rows, 5), 3), Dot(normal, At(rows, 6), 3), kAny});
    Append(scene.expected, {place[0] * rows[28] + rows[30], place[1] * rows[29] + rows[31], kAny, kAny});
  }
  return scene;
}

Scene Skin() {
  constexpr uint32_t kBones = 64;
  // A bone has three rows of four floats, 12 in all.
  const Floats rows = Numbers(16, 1), bones = Numbers(12 * kBones, 5);
  Floats numbers(4 * kPixels), weights = Numbers(4 * kPixels, 6);
  std::vector<uint32_t> chosen;
  for (uint32_t i = 0; i < numbers.size(); ++i) chosen.push_back(i * 7 % kBones);
  // The numbers of the bones are integers, but inputs are floats here. Copying the bits keeps them
  // as they are, where a conversion would change them.
  std::memcpy(numbers.data(), chosen.data(), 4 * chosen.size());
  Scene scene{kPixels,
              {{0, rows}, {1, bones}},
              {{0, Numbers(4 * kPixels, 2)}, {1, Numbers(4 * kPixels, 3)}, {2, weights}, {3, numbers}}};
  for (uint32_t i = 0; i < kPixels; ++i) {
    Vec4 blended[3] = {};
    // The matrices are blended first and the vertex is transformed once. Row 2 of bone 7 begins at
    // 12 * 7 + 4 * 2 = 92.
    for (uint32_t bone = 0; bone < 4; ++bone)
      for (uint32_t row = 0; row < 3; ++row)
        for (size_t c = 0; c < 4; ++c)
          blended[row][c] += weights[4 * i + bone] * bones[12 * chosen[4 * i + bone] + 4 * row + c];
    Vec4 place = At(scene.inputs[0], i), normal = At(scene.inputs[1], i);
    // With 1 in w the fourth column of the bones moves the position, whatever w the input had. The
    // normal below uses three channels and so isn't moved.
    place[3] = 1;
    Append(scene.expected, Project(rows, {Dot(place, blended[0], 4), Dot(place, blended[1], 4),
                                          Dot(place, blended[2], 4), 1}));
    Append(scene.expected,
           {Dot(normal, blended[0], 3), Dot(normal, blended[1], 3), Dot(normal, blended[2], 3), kAny});
  }
  return scene;
}

// A picture whose first input has the places of its pixels, so that each meets its own texel.
const Floats kPlaces = {0, 0, 0.25f, 2, 1, 0, 0.5f, 2, 0, 1, 0.75f, 2};
Vec4 InputOf(const Floats& corners, uint32_t pixel) {
  // The corners lie at (0, 0), (1, 0) and (0, 1) of the picture, and the plane through them goes
  // on over the rest. Values are taken at centres: pixel 9 has x = y = 1.5 / 8 = 0.1875.
  const float x = (static_cast<float>(pixel % kWidth) + 0.5f) / kWidth,
              y = (static_cast<float>(pixel / kWidth) + 0.5f) / kWidth;
  Vec4 input = At(corners, 0);
  for (size_t c = 0; c < 4; ++c)
    input[c] += (corners[4 + c] - corners[c]) * x + (corners[8 + c] - corners[c]) * y;
  return input;
}
// Takes a scene without results and asks colorOf for each pixel, row by row, in the order of the
// target. It calls it before it returns, so lambdas may refer to locals of their scene.
template <class F>
Scene Picture(Scene scene, F&& colorOf) {
  for (uint32_t pixel = 0; pixel < kPixels; ++pixel) Append(scene.expected, colorOf(scene, pixel));
  return scene;
}
Floats Texels(uint32_t seed) {
  Floats texels = Numbers(4 * kPixels, seed);
  // Moves the numbers from -2 up to 2 into the range from 0 up to 1: -2 gives 0, and 1.984375
  // gives 0.99609375.
  for (float& texel : texels) texel = texel / 4 + 0.5f;
  return texels;
}

Scene Lit() {
  // Rows of four: the direction of the lamp, already of length 1, with the exponent 8 in w; the
  // lamp's colour; what is added without it; and the place that the view comes from.
  const Floats constants = {0, 0.6f, 0.8f, 8, 0.5f, 0.75f, 1, 0, 0.25f, 0.125f, 0.5f, 0, 1, 2, 5, 0};
  return Picture(
      {kPixels,
       {{0, constants}},
       {{0, kPlaces}, {1, {0, 1, 3, 0, 1, 1, 2, 0, -1, 2, 2, 0}}, {2, {0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0}}},
       {{0, Texels(1)}}},
      [&](const Scene& scene, uint32_t pixel) {
        const Vec4 normal = Normal(InputOf(scene.inputs.at(1), pixel)),
                   place = InputOf(scene.inputs.at(2), pixel), lamp = At(constants, 0);
        // The vector half starts as the place of the view and turns step by step into the
        // direction between view and lamp. It is normalised before the lamp is added, and once
        // more in the last dot product.
        Vec4 half = At(constants, 3), color = At(scene.textures.at(0), pixel);
        for (size_t c = 0; c < 3; ++c) half[c] -= place[c];
        half = Normal(half);
        for (size_t c = 0; c < 3; ++c) half[c] += lamp[c];
        const float light = Saturate(Dot(normal, lamp, 3)),
                    shine = std::pow(Saturate(Dot(normal, Normal(half), 3)), lamp[3]);
        // Three channels are lit; w stays that of the texel.
        for (size_t c = 0; c < 3; ++c)
          color[c] = color[c] * (light * constants[4 + c] + constants[8 + c]) + shine * constants[4 + c];
        return color;
      });
}

Scene Shadow() {
  const float step = 1.0f / kWidth;
  const Floats constants = {-step, -step, 0, step, 0.125f, 0.5f, 0, 0};
  // The first input goes from 0 to 2 with z = 1 and w = 2. Divided by w, that is a place from 0 to
  // 1 and the 0.5 that the host compares.
  return Picture({kPixels,
                  {{0, constants}},
                  {{0, {0, 0, 1, 2, 2, 0, 1, 2, 0, 2, 1, 2}}, {1, {1, 2, 3, 4, 5, 6, 7, 8, 4, 3, 2, 1}}},
                  {{0, Texels(2)}}},
                 [](const Scene& scene, uint32_t pixel) {
                   float lit = 0;
                   // Four texels: the rows above and below, and in each the column to the left and
                   // the pixel's own. Adding kWidth - 1 steps back by one under the remainder and
                   // keeps the unsigned numbers from going below 0.
                   for (const uint32_t down : {kWidth - 1, 1u})
                     for (const uint32_t right : {kWidth - 1, 0u}) {
                       // The row in the pixel's number is a multiple of kWidth and falls out of
                       // the remainder. For pixel 0 the first texel is in column 7 of row 7.
                       const uint32_t x = (pixel + right) % kWidth, y = (pixel / kWidth + down) % kWidth;
                       lit += 0.5f <= scene.textures.at(0)[4 * (y * kWidth + x)];
                     }
                   Vec4 color = InputOf(scene.inputs.at(1), pixel);
                   // Each texel that passes adds an eighth: none gives half of the colour, and
                   // four give all of it.
                   for (size_t c = 0; c < 3; ++c) color[c] *= lit * 0.125f + 0.5f;
                   return color;
                 });
}

Scene Blur() {
  Floats constants;
  // The weights add up to 1, so an even picture would stay as it is.
  const float weights[] = {0.03125f, 0.109375f, 0.21875f, 0.28125f, 0.21875f, 0.109375f, 0.03125f};
  // One row of constants for each sample: the way in x, from -3 to 3 texels, and its weight in z.
  for (int i = 0; i < 7; ++i) Append(constants, {static_cast<float>(i - 3) / kWidth, 0, weights[i], 0});
  return Picture({kPixels, {{0, constants}}, {{0, kPlaces}}, {{0, Texels(3)}}},
                 [&](const Scene& scene, uint32_t pixel) {
                   Vec4 color = {};
                   for (uint32_t i = 0; i < 7; ++i) {
                     // Stays in the pixel's row and wraps at its ends. For pixel 8 and i = 0 that
                     // is 8 + 13 % 8 = 13, three texels to the left of column 0.
                     const uint32_t texel = pixel / kWidth * kWidth + (pixel + i + kWidth - 3) % kWidth;
                     for (size_t c = 0; c < 4; ++c)
                       color[c] += weights[i] * scene.textures.at(0)[4 * texel + c];
                   }
                   return color;
                 });
}

Scene Foliage() {
  const Floats constants = {0, 0.6f, 0.8f, 0.5f, 0.5f, 0.75f, 1, 0.75f, 0, 0, 0, 0.25f};
  return Picture({kPixels,
                  {{0, constants}},
                  {{0, kPlaces}, {1, {0, 0, 1, 0, 1, 0, 0, 0, 0, -1, -1, 0}}},
                  {{0, Texels(4)}}},
                 [&](const Scene& scene, uint32_t pixel) {
                   Vec4 color = At(scene.textures.at(0), pixel);
                   // The program gives up such a pixel, so the target keeps what it had. Both
                   // returns must be of type Vec4 for the lambda to have one result type.
                   if (color[3] < constants[3]) return Vec4{kBefore, kBefore, kBefore, kBefore};
                   const float fog = InputOf(kPlaces, pixel)[2];
                   const float light =
                       std::abs(Dot(InputOf(scene.inputs.at(1), pixel), At(constants, 0), 3)) * 0.75f + 0.25f;
                   for (size_t c = 0; c < 3; ++c)
                     color[c] = color[c] * light + fog * (constants[4 + c] - color[c] * light);
                   return color;
                 });
}

Scene Bumps() {
  const Floats constants = {0.5f, 0.75f, 1, 0, 0.25f, 0.125f, 0.5f, 0};
  return Picture({kPixels,
                  {{0, constants}},
                  {{0, kPlaces}, {1, {0, 1, 3, 0, 1, 1, 2, 0, -1, 2, 2, 0}}},
                  {{0, Texels(5)}, {1, Texels(6)}}},
                 [&](const Scene& scene, uint32_t pixel) {
                   Vec4 bump = At(scene.textures.at(1), pixel), color = At(scene.textures.at(0), pixel);
                   // Texels from 0 to 1 stand for directions from -1 to 1.
                   for (size_t c = 0; c < 2; ++c) bump[c] = 2 * bump[c] - 1;
                   // The texture's own z isn't used: z follows from x and y so that the length is
                   // 1. Where these are longer than 1 already, as 0.9 and 0.9 are, the clamp keeps
                   // the root from a negative number and z is 0.
                   bump[2] = std::sqrt(Saturate(1 - Dot(bump, bump, 2)));
                   const float light = Saturate(Dot(bump, Normal(InputOf(scene.inputs.at(1), pixel)), 3));
                   for (size_t c = 0; c < 3; ++c) color[c] *= light * constants[c] + constants[4 + c];
                   return color;
                 });
}

Scene Tones() {
  // The lambda repeats these numbers, as it captures nothing; both have to change together.
  const Floats constants = {4, -0.25f, 6.25f, 0.5f, 1.75f, 0.0625f, 0, 0};
  return Picture({kPixels, {{0, constants}}, {{0, kPlaces}}, {{0, Texels(7)}}},
                 [](const Scene& scene, uint32_t pixel) {
                   Vec4 color = At(scene.textures.at(0), pixel);
                   for (size_t c = 0; c < 3; ++c) {
                     const float x = std::max(4 * color[c] - 0.25f, 0.0f);
                     // As x isn't below 0, the divisor is at least 0.0625. Channels up to 0.0625
                     // give x = 0 and so 0.
                     color[c] = x * (6.25f * x + 0.5f) / (x * (6.25f * x + 1.75f) + 0.0625f);
                   }
                   color[3] = 1;
                   return color;
                 });
}

Scene Sprite() {
  // Five rows: a way from the centre for each of four corners, and row 4, whose channels the
  // corners pass on in orders of their own.
  const Floats corners = Numbers(20, 1);
  Scene scene{kPixels, {{0, corners}}, {{0, Numbers(4 * kPixels, 2)}, {1, Numbers(4 * kPixels, 3)}}};
  // Corner 1, for instance, gives the channels z, y, x, w.
  constexpr size_t kOrders[][4] = {{0, 1, 2, 3}, {2, 1, 0, 3}, {0, 3, 2, 1}, {2, 3, 0, 1}};
  // Each point becomes four vertices with eight floats, written point by point as the strips are.
  for (uint32_t i = 0; i < kPixels; ++i)
    for (size_t corner = 0; corner < 4; ++corner) {
      Vec4 place = At(scene.inputs[0], i), own = At(corners, 4);
      for (size_t c = 0; c < 4; ++c) place[c] += corners[4 * corner + c] * scene.inputs[1][4 * i];
      Append(scene.expected, place);
      for (const size_t c : kOrders[corner]) scene.expected.push_back(own[c]);
    }
  return scene;
}

std::vector<wave::TessellationPipeline::Point> PointsOfPatches() {
  std::vector<wave::TessellationPipeline::Point> points;
  for (uint32_t i = 0; i < kPixels; ++i)
    points.push_back({i % 2, static_cast<float>(i % 8) / 16, static_cast<float>(i / 8) / 16});
  return points;
}

Scene Patch() {
  Floats constants = Numbers(16, 1);
  // The 0.5 is how far a point moves along its normal, as the loop below does.
  Append(constants, {3, 0.5f, 0, 0});
  Scene scene{6, {{0, constants}}, {{0, Numbers(24, 2)}, {1, Numbers(24, 3)}}};
  for (const auto& point : PointsOfPatches()) {
    const float weights[] = {point.u, point.v, 1 - point.u - point.v};
    Vec4 place = {}, normal = {};
    for (uint32_t corner = 0; corner < 3; ++corner)
      for (size_t c = 0; c < 3; ++c) {
        // Corner 2 of patch 1 is vertex 5, whose floats begin at 20.
        place[c] += weights[corner] * scene.inputs[0][4 * (3 * point.patch + corner) + c];
        normal[c] += weights[corner] * scene.inputs[1][4 * (3 * point.patch + corner) + c];
      }
    // Weighted normals are shorter than 1, so the length is restored before the point moves along
    // them.
    normal = Normal(normal);
    for (size_t c = 0; c < 3; ++c) place[c] += normal[c] * 0.5f;
    place[3] = 1;
    normal[3] = kAny;
    Append(scene.expected, Project(constants, place));
    Append(scene.expected, normal);
  }
  return scene;
}

Scene Particles() {
  // Four particles fewer than there are items: the last four must stay as they were, and a program
  // that ignored the count would show there.
  constexpr uint32_t kLast = 60;
  Floats constants = {0, -1, 0.25f, 0.125f, 1, 2, 3, -0.5f, 0, 8, 0, 0};
  // The count is an integer among floats, so its bits are copied.
  std::memcpy(&constants[8], &kLast, sizeof kLast);
  Scene scene{kPixels, {{0, constants}}, {}, {}, {}, {{0, {Numbers(8 * kPixels, 1), 32}}}};
  // Starts from the state before the step, as the program changes its buffer in place.
  scene.expected = scene.uavs[0].values;
  for (uint32_t i = 0; i < kLast; ++i) {
    float* const place = &scene.expected[8 * i];
    float* const speed = place + 4;
    // The speed changes first, and the place then moves by the new speed. In the other order the
    // results would differ.
    for (size_t c = 0; c < 3; ++c) speed[c] += constants[c] * 0.125f, place[c] += speed[c] * 0.125f;
    place[3] -= 0.125f;
    if (place[1] < 0) place[1] = -place[1], speed[1] *= -0.5f;
    // Comes after the bounce, so a new particle gets exactly this place and time, but keeps the
    // speed it had.
    if (place[3] < 0) place[0] = 1, place[1] = 2, place[2] = 3, place[3] = 8;
  }
  return scene;
}

Scene Sum() {
  // One number for each of 128 items, and a single float for the result.
  Scene scene{2 * kPixels, {}, {}, {}, {{0, {Numbers(2 * kPixels, 1)}}}, {{0, {{0}}}}, {0}};
  // All are multiples of 1/64 and their sum stays within 256, so floats hold each partial sum
  // exactly and the order of adding doesn't matter.
  for (const float number : scene.buffers[0].values) scene.expected[0] += number;
  return scene;
}

// The first tile of a product, from two tiles of each matrix.
Scene Product() {
  constexpr uint32_t kTile = 16, kSize = 2 * kTile;
  // UAV 2 gets a copy of the product while it is still zero; the loops below fill this one for the
  // comparison.
  Floats constants(4), product(kSize * kSize);
  std::memcpy(constants.data(), &kSize, sizeof kSize);
  Scene scene{kTile, {{0, constants}},
              {},    {},
              {},    {{0, {Numbers(kSize * kSize, 1)}}, {1, {Numbers(kSize * kSize, 2)}}, {2, {product}}}};
  // 16 items in each of 16 rows make the 256 that fill four waves.
  scene.rows = kTile;
  // One tile is computed, though k goes over both tiles. The rest of the product stays 0 and is
  // compared too, so a write outside of the tile would be found.
  for (uint32_t row = 0; row < kTile; ++row)
    for (uint32_t column = 0; column < kTile; ++column)
      for (uint32_t k = 0; k < kSize; ++k)
        product[row * kSize + column] +=
            scene.uavs[0].values[row * kSize + k] * scene.uavs[1].values[k * kSize + column];
  scene.expected = product;
  return scene;
}

// What a careful hand needs for a wave with the same algorithm: groups on Larrow, and instructions on Vessa.
// The first row has, on Larrow, a group for each of seven dot products and one for the sum of a product; on
// Vessa the call for the vertex, two loads of constants and a wait for them, 16 + 9 + 4 operations, 0 and 1
// for what o2 lacks, three exports and the end. All are counted so, with what the chips and records ask for:
// groups that only interpolate, exec for whole quads, s_nop that fill a pixel's export up to four words, an
// index for each element of a constant buffer, and on Larrow the round in which a loop ends. The driver lets
// accesses to group memory have offsets.
const struct Program {
  // TextOf looks the program up by this name, and Run knows sprite and patch by it, since they
  // need other stages first.
  const char* name;
  double groups, instructions;
  // Called for each run, because a program may write into the buffers of its scene.
  Scene (*scene)();
} kPrograms[] = {
    {"transform", 8, 39, Transform},
    {"skin", 26, 119, Skin},
    {"lit", 18, 73, Lit},
    {"shadow", 12, 49, Shadow},
    {"blur", 12, 72, Blur},
    {"foliage", 10, 39, Foliage},
    {"bumps", 11, 50, Bumps},
    {"tones", 9, 44, Tones},
    {"sprite", 8, 75, Sprite},
    {"patch", 20, 70, Patch},
    {"particles", 8, 32, Particles},
    {"sum", 74, 126, Sum},                  // two waves
    {"matrix_product", 344, 520, Product},  // four waves
};

std::string TextOf(const std::string& name) {
  // Read once, at the first call, and kept for the others.
  static const std::string all = [] {
    std::ifstream in(sourcePath("tests/ilc/programs/everyday.kivil"));
    return std::string(std::istreambuf_iterator<char>(in), {});
  }();
  // A program begins at a line with ;; and its name. A name without such a line has a file of its
  // own.
  const size_t begin = all.find(";; " + name + "\n");
  if (begin == std::string::npos) {
    std::ifstream in(sourcePath("tests/ilc/programs/") + name + ".kivil");
    return {std::istreambuf_iterator<char>(in), {}};
  }
  // The 5 takes in the closing end with its line breaks.
  return all.substr(begin, all.find("\nend\n", begin) + 5 - begin);
}

template <class Shader, class Geometry, class Tessellation, class Client>
Outcome Run(const std::string& name, const Client& client, Scene& scene) {
  if (name == "sprite") return RunSprites<Geometry>(TextOf("points"), TextOf(name), client, scene);
  if (name == "patch")
    return RunPatches<Tessellation>({TextOf("points"), TextOf("corners"), TextOf(name)}, client, scene,
                                    PointsOfPatches());
  return RunAlone<Shader>(TextOf(name), client, scene);
}

// Gives its cost.
double CostOf(const Program& program, const AnyChip& chip) {
  SCOPED_TRACE(std::string(program.name) + " on " + chip.Name());
  wave::ShaderClient client;
  // These options go to the newer chips alone; the older client below is made from the chip and
  // nothing else.
  client.options = {SCOption_TRAVO_DS_OFFSET_FOLDING};
  if (chip.newer) client.chip = *chip.newer;
  Scene scene = program.scene();
  Outcome outcome;
  // Compiling and running both happen inside, so one program that throws is noted as a failure and
  // the loops over the others go on.
  try {
    if (chip.newer)
      outcome =
          Run<wave::Shader, wave::GeometryPipeline, wave::TessellationPipeline>(program.name, client, scene);
    else
      outcome = Run<wave::OlderShader, wave::OlderGeometryPipeline, wave::OlderTessellationPipeline>(
          program.name, wave::OlderShaderClient{*chip.older}, scene);
  } catch (const std::exception& problem) {
    ADD_FAILURE() << problem.what();
    // Not 0, as the logarithm of the cost is taken later.
    return 1;
  }
  EXPECT_EQ(outcome.results.size(), scene.expected.size());
  // A wrong size is reported above; the smaller one keeps the loop within both vectors.
  for (size_t i = 0; i < std::min(outcome.results.size(), scene.expected.size()); ++i)
    if (const float expected = scene.expected[i]; !std::isnan(expected)) {
      // Relative for large numbers and absolute for small ones: 50 may be off by 0.005, and 0.01
      // by 0.0001.
      EXPECT_NEAR(outcome.results[i], expected, 1e-4 * std::max(1.0f, std::abs(expected))) << "number " << i;
      // Ten times the tolerance means that the result is plainly wrong, and further numbers would
      // just fill the log.
      if (std::abs(outcome.results[i] - expected) > 1e-3 * std::max(1.0f, std::abs(expected))) break;
    }
  return outcome.cost;
}

TEST(EverydayPrograms, RunOnWhatTheirRecordsName) {
  for (const Program& program : kPrograms)
    for (const AnyChip& chip : kAllChips) {
      // The functions themselves are compared, so these four rows are left out on plain chips even
      // if their names change.
      const bool isForNewerOnes = program.scene == Patch || program.scene == Particles ||
                                  program.scene == Sum || program.scene == Product;
      if (!chip.IsPlain() || !isForNewerOnes) CostOf(program, chip);
    }
}

TEST(EverydayPrograms, CostLittleMoreThanByHand) {
  // Holds for the mean of the ratios, not for each program: one that costs 1.21 times as much is
  // made up for by another that costs just what the hand needs.
  constexpr double kMostInTheMean = 1.1;
  for (const AnyChip& chip : {AnyChip(sc::SCCHIP_LARROW), AnyChip(wave::Chip::Vessa)}) {
    double logarithms = 0;
    std::string table;
    for (const Program& program : kPrograms) {
      const double hand = chip.newer ? program.instructions : program.groups, cost = CostOf(program, chip);
      // The mean of logarithms is that of ratios multiplied, so twice the cost in one program and
      // half of it in another cancel out.
      logarithms += std::log(cost / hand);
      table += std::string(program.name) + ": " + std::to_string(int(cost)) + " in place of " +
               std::to_string(int(hand)) + "\n";
    }
    EXPECT_LE(std::exp(logarithms / std::size(kPrograms)), kMostInTheMean) << chip.Name() << "\n" << table;
  }
}

}  // namespace
}  // namespace ilc
