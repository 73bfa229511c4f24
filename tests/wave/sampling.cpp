/*
 * Finds single texels in an image of one level and reads images as a sampler would, with
 * addressing, blending, comparison and gathering. An image's owner calls `describe` first, since
 * bounds, byte offsets and scaling all rest on the sizes that it sets. `at` and `gather` turn
 * coordinates into a texel and a remainder with `find`. Each texel then goes through `fetch`,
 * which applies the addressing modes before `load` checks the place and reads it. A `Sampling`
 * keeps a reference to its `Texels`, which therefore have to outlive it.
 */
#include "sampling.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "support/bytes.h"
#include "wave_state.h"

namespace wave {

using kcl::loadAs;
using kcl::storeAs;

// The register bits are taken as signed integers, so that a negative coordinate stays negative and
// `Texels::at` can refuse it.
TexelPlace placeOf(const Components& coordinates) {
  const auto whole = [&](unsigned d) { return static_cast<int32_t>(coordinates[d]); };
  return {whole(0), whole(1), whole(2)};
}

// ---- images ----

void Texels::describe(const Descriptor<8>& image) {
  using namespace image_field;
  const auto kind = static_cast<ImageType>(image.get(type));
  format = {image.get(dataFormat), image.get(numberFormat), image.get(selects)};
  dimensions = dimensionsOf(kind);
  isCube = kind == ImageType::Cube;
  // A layer or a cube's face takes one more coordinate behind the dimensions, and its count
  // replaces whatever the slice field left in that place of `sizes`.
  coordinates = dimensions + (isArray(kind) || isCube);
  sizes = {image.get(lastColumn) + 1, image.get(lastRow) + 1, image.get(lastSlice) + 1};
  if (isArray(kind)) sizes[dimensions] = image.get(lastLayer) + 1;
  if (isCube) sizes[dimensions] = facesOf(kind);
}

// The first coordinate runs fastest. With sizes 4 and 3, the place (1, 2) gives 2, then 2 * 4 + 1
// = 9, which is multiplied by the bytes of a texel.
uint8_t* Texels::at(const TexelPlace& place, bool writes) const {
  uint64_t index = 0;
  for (unsigned d = coordinates; d-- > 0;) {
    if (place[d] < 0 || place[d] >= sizes[d])
      throw Trouble("accesses texel " + std::to_string(place[d]) + " of " + std::to_string(sizes[d]) +
                    " in dimension " + std::to_string(d));
    index = index * sizes[d] + place[d];
  }
  return bytesAt(index * format.bytes(), writes);
}

// Takes the longer of the two steps to the neighbours, in texels. Normalized coordinates that
// differ by 1/64 in an image 256 wide are 4 texels apart, which gives level 2. Equal coordinates
// give minus infinity.
float Texels::levelOf(const uint32_t* address, unsigned first, bool isNormalized) const {
  double longest = 0;
  for (const unsigned neighbour : {first + 1, first + 2}) {
    double sum = 0;
    for (unsigned d = 0; d < dimensions; ++d) {
      const uint32_t* row = address + d * laneCount;
      const double distance = (loadAs<float>(&row[neighbour]) - loadAs<float>(&row[first])) *
                              (isNormalized ? static_cast<double>(sizes[d]) : 1.0);
      sum += distance * distance;
    }
    longest = std::max(longest, std::sqrt(sum));
  }
  return static_cast<float>(std::log2(longest));
}

// ---- samples ----

namespace {

// The chip rounds a coordinate to so many steps of a texel, whatever the filter.
constexpr int64_t texelSteps = 256;

// C++ remainders take the sign of the dividend, so the divisor is added once more: -1 modulo 8 is
// 7.
int64_t modulo(int64_t value, int64_t divisor) { return (value % divisor + divisor) % divisor; }

// `llrint` has no defined result for NaN or for what exceeds its range. The limit also leaves room
// for the sums that follow.
int64_t rounded(double value) {
  constexpr double limit = 0x1p40;
  return std::isnan(value) ? 0 : std::llrint(std::clamp(value, -limit, limit));
}

// Nothing for the border.
std::optional<int64_t> addressed(int64_t index, int64_t size, Addressing addressing) {
  switch (addressing) {
    case Addressing::Repeat:
      return modulo(index, size);
    case Addressing::Mirror:
      // One of the two counts forwards and the other backwards through a period of twice the size.
      // With size 4, index 5 gives 5 and 2, so texel 2; index -1 gives 7 and 0, so texel 0.
      return std::min(modulo(index, 2 * size), modulo(~index, 2 * size));
    case Addressing::Edge:
      return std::clamp<int64_t>(index, 0, size - 1);
    case Addressing::MirrorOnce:
      // `~index` is -1 - index, so -3 becomes 2. Beyond the mirrored image the last texel repeats.
      return std::min(std::max(index, ~index), size - 1);
    case Addressing::None:
      // Stays as it is, so that `Texels::at` throws for an index outside.
      return index;
    case Addressing::Border:
      return index >= 0 && index < size ? std::optional(index) : std::nullopt;
  }
  throw Trouble("has a sampler with an unknown addressing mode");
}

}  // namespace

Sampling::Sampling(const Texels& texels, const Descriptor<4>& sampler, bool mayBeNormalized)
    : texels_(texels),
      sampler_(sampler),
      isNormalized_(mayBeNormalized && !sampler_.get(sampler_field::isUnnormalized)),
      isLinear_(static_cast<Filter>(sampler_.get(sampler_field::filter)) == Filter::Linear) {
  if (isLinear_ && texels.format.isInteger()) throw Trouble("filters an image of integers");
}

Components Sampling::at(const Components& coordinates, uint32_t offsets, const uint32_t* reference) const {
  const auto [first, steps] = find(coordinates, offsets, isLinear_);
  return isLinear_ ? blend(first, steps, reference) : fetch(first, reference);
}

Components Sampling::gather(const Components& coordinates, uint32_t offsets, const uint32_t* reference,
                            unsigned component) const {
  // Looks for the texels as a linear filter does, even if the sampler's filter is another. With a
  // reference, only component 0 holds the comparison's result.
  const TexelPlace first = find(coordinates, offsets, true).first;
  const TexelPlace corners[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}};
  Components result;
  for (unsigned i = 0; i < result.size(); ++i)
    result[i] = fetch({first[0] + corners[i][0], first[1] + corners[i][1], first[2]}, reference)[component];
  return result;
}

// The texel and how many steps behind it the place lies.
std::pair<TexelPlace, TexelPlace> Sampling::find(const Components& coordinates, uint32_t offsets,
                                                 bool isLinear) const {
  TexelPlace first = {}, steps = {};
  for (unsigned d = 0; d < texels_.dimensions; ++d) {
    const double scale = isNormalized_ ? texels_.sizes[d] : 1;
    // A filter goes by the texels' centres.
    const int64_t position = rounded((loadAs<float>(&coordinates[d]) - texels_.isCube) * scale * texelSteps) -
                             (isLinear ? texelSteps / 2 : 0);
    steps[d] = modulo(position, texelSteps);
    // Six bits with a sign: 63 means -1.
    const uint32_t offset = offsets >> 8 * d & 63;
    first[d] = (position - steps[d]) / texelSteps + offset - (offset & 32 ? 64 : 0);
  }
  if (const unsigned d = texels_.dimensions; d < texels_.coordinates)
    first[d] =
        std::clamp<int64_t>(rounded(std::floor(loadAs<float>(&coordinates[d]))), 0, texels_.sizes[d] - 1);
  return {first, steps};
}

Components Sampling::fetch(TexelPlace place, const uint32_t* reference) const {
  const Components texel = fetch(place);
  if (!reference) return texel;
  const float a = loadAs<float>(reference), b = loadAs<float>(&texel[0]);
  // One bit for each relation of reference to texel, which the comparison field selects as a mask:
  // 3 passes less or equal. NaN counts as 4, like greater.
  const uint32_t relation = a < b ? 1 : a == b ? 2 : 4;
  Components result = {};
  storeAs(&result[0], sampler_.get(sampler_field::comparison) & relation ? 1.0f : 0.0f);
  return result;
}

Components Sampling::fetch(TexelPlace place) const {
  // Goes through the dimensions only, as `find` has already clamped a layer or face.
  for (unsigned d = 0; d < texels_.dimensions; ++d) {
    const auto addressing = static_cast<Addressing>(sampler_.get(sampler_field::addressing[d]));
    const std::optional<int64_t> index = addressed(place[d], texels_.sizes[d], addressing);
    if (!index) return texels_.format.border();
    place[d] = *index;
  }
  return texels_.load(place);
}

// Of the texel `first` and those behind it, which have `steps` of the weight in each dimension.
Components Sampling::blend(const TexelPlace& first, const TexelPlace& steps,
                           const uint32_t* reference) const {
  std::array<double, 4> sums = {};
  for (unsigned corner = 0; corner < 1u << texels_.dimensions; ++corner) {
    TexelPlace place = first;
    double weight = 1;
    for (unsigned d = 0; d < texels_.dimensions; ++d) {
      // Bit d of the corner's number chooses the neighbour in dimension d. With 64 steps, the
      // first texel weighs 0.75 and the one behind it 0.25.
      const bool isBehind = corner >> d & 1;
      place[d] += isBehind;
      weight *= static_cast<double>(isBehind ? steps[d] : texelSteps - steps[d]) / texelSteps;
    }
    // A texel without weight isn't read at all: it may lie outside the image, where reading throws
    // if there is no addressing, and an infinite value times 0 would make the sum NaN.
    if (weight == 0) continue;
    const Components texel = fetch(place, reference);
    for (unsigned c = 0; c < sums.size(); ++c) sums[c] += weight * loadAs<float>(&texel[c]);
  }
  Components result;
  for (unsigned c = 0; c < sums.size(); ++c) storeAs(&result[c], static_cast<float>(sums[c]));
  return result;
}

}  // namespace wave
