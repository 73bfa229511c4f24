// Loads, stores and samples of images that have one level.
#include <algorithm>
#include <cmath>

#include "atomics.h"
#include "descriptors.h"
#include "formats.h"
#include "half.h"
#include "lanes.h"
#include "vector_memory.h"

namespace wave {

namespace {

using B = hx5_field;

// A texel's column, row and slice. An array's layer follows its last dimension.
using Place = std::array<int64_t, 3>;

class Texels {
 public:
  Texels(Wave& w, const Instruction& i) : memory_(w.group.memory) {
    using namespace image_field;
    if (i.get(B::R128)) throw Trouble("has r128, which the executor lacks");
    const auto image = readDescriptor<8>(w, i.get(B::SRSRC));
    const auto kind = static_cast<ImageType>(image.get(type));
    if (kind < ImageType::Line) throw Trouble("has a descriptor that is no image's");
    if (isArray(kind) != (i.get(B::DA) != 0)) throw Trouble("and its image disagree on being an array");

    format = {image.get(dataFormat), image.get(numberFormat), image.get(selects)};
    base_ = (uint64_t{image.get(baseHigh)} << 32 | image.get(baseLow)) << baseShift;
    dimensions = dimensionsOf(kind);
    isCube = kind == ImageType::Cube;
    coordinates = dimensions + (isArray(kind) || isCube);
    sizes = {image.get(lastColumn) + 1, image.get(lastRow) + 1, image.get(lastSlice) + 1};
    if (isArray(kind)) sizes[dimensions] = image.get(lastLayer) + 1;
    if (isCube) sizes[dimensions] = facesOf(kind);
  }

  uint8_t* at(const Place& place, bool writes) const {
    uint64_t index = 0;
    for (unsigned d = coordinates; d-- > 0;) {
      if (place[d] < 0 || place[d] >= sizes[d])
        throw Trouble("accesses texel " + std::to_string(place[d]) + " of " + std::to_string(sizes[d]) +
                      " in dimension " + std::to_string(d));
      index = index * sizes[d] + place[d];
    }
    return memory_.at(base_ + index * format.bytes(), format.bytes(), writes);
  }
  Components load(const Place& place) const { return format.load(at(place, false)); }

  Format format;
  bool isCube;
  unsigned dimensions, coordinates;
  Place sizes;

 private:
  Memory& memory_;
  uint64_t base_;
};

// ---- Sampling ----

// The chip rounds a coordinate to so many steps of a texel, whatever the filter.
constexpr int64_t texelSteps = 256;

int64_t modulo(int64_t value, int64_t divisor) { return (value % divisor + divisor) % divisor; }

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
      return std::min(modulo(index, 2 * size), modulo(~index, 2 * size));
    case Addressing::Edge:
      return std::clamp<int64_t>(index, 0, size - 1);
    case Addressing::MirrorOnce:
      return std::min(std::max(index, ~index), size - 1);
    case Addressing::None:
      return index;
    case Addressing::Border:
      return index >= 0 && index < size ? std::optional(index) : std::nullopt;
  }
  throw Trouble("has a sampler with an unknown addressing mode");
}

class Sampling {
 public:
  Sampling(Wave& w, const Instruction& i, const Texels& texels)
      : texels_(texels),
        sampler_(readDescriptor<4>(w, i.get(B::SSAMP))),
        isNormalized_(!i.get(B::UNORM) && !sampler_.get(sampler_field::isUnnormalized)),
        isLinear_(static_cast<Filter>(sampler_.get(sampler_field::filter)) == Filter::Linear) {
    if (isLinear_ && texels.format.isInteger()) throw Trouble("filters an image of integers");
  }

  // With a reference, each texel counts as 1 or 0, as the comparison says.
  Components at(const Components& coordinates, uint32_t offsets, const uint32_t* reference) const {
    const auto [first, steps] = find(coordinates, offsets, isLinear_);
    return isLinear_ ? blend(first, steps, reference) : fetch(first, reference);
  }

  // One component of the four texels that a filter would blend, anticlockwise from the lower left.
  Components gather(const Components& coordinates, uint32_t offsets, const uint32_t* reference,
                    unsigned component) const {
    const Place first = find(coordinates, offsets, true).first;
    const Place corners[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}};
    Components result;
    for (unsigned i = 0; i < result.size(); ++i)
      result[i] = fetch({first[0] + corners[i][0], first[1] + corners[i][1], first[2]}, reference)[component];
    return result;
  }

 private:
  // The texel and how many steps behind it the place lies. Offsets have six bits for each dimension.
  std::pair<Place, Place> find(const Components& coordinates, uint32_t offsets, bool isLinear) const {
    Place first = {}, steps = {};
    for (unsigned d = 0; d < texels_.dimensions; ++d) {
      const double scale = isNormalized_ ? texels_.sizes[d] : 1;
      // A filter goes by the texels' centres.
      const int64_t position =
          rounded((loadAs<float>(&coordinates[d]) - texels_.isCube) * scale * texelSteps) -
          (isLinear ? texelSteps / 2 : 0);
      steps[d] = modulo(position, texelSteps);
      const uint32_t offset = offsets >> 8 * d & 63;
      first[d] = (position - steps[d]) / texelSteps + offset - (offset & 32 ? 64 : 0);
    }
    if (const unsigned d = texels_.dimensions; d < texels_.coordinates)
      first[d] =
          std::clamp<int64_t>(rounded(std::floor(loadAs<float>(&coordinates[d]))), 0, texels_.sizes[d] - 1);
    return {first, steps};
  }

  Components fetch(Place place, const uint32_t* reference) const {
    const Components texel = fetch(place);
    if (!reference) return texel;
    const float a = loadAs<float>(reference), b = loadAs<float>(&texel[0]);
    const uint32_t relation = a < b ? 1 : a == b ? 2 : 4;
    Components result = {};
    storeAs(&result[0], sampler_.get(sampler_field::comparison) & relation ? 1.0f : 0.0f);
    return result;
  }

  Components fetch(Place place) const {
    for (unsigned d = 0; d < texels_.dimensions; ++d) {
      const auto addressing = static_cast<Addressing>(sampler_.get(sampler_field::addressing[d]));
      const std::optional<int64_t> index = addressed(place[d], texels_.sizes[d], addressing);
      if (!index) return texels_.format.border();
      place[d] = *index;
    }
    return texels_.load(place);
  }

  // Of the texel `first` and those behind it, which have `steps` of the weight in each dimension.
  Components blend(const Place& first, const Place& steps, const uint32_t* reference) const {
    std::array<double, 4> sums = {};
    for (unsigned corner = 0; corner < 1u << texels_.dimensions; ++corner) {
      Place place = first;
      double weight = 1;
      for (unsigned d = 0; d < texels_.dimensions; ++d) {
        const bool isBehind = corner >> d & 1;
        place[d] += isBehind;
        weight *= static_cast<double>(isBehind ? steps[d] : texelSteps - steps[d]) / texelSteps;
      }
      if (weight == 0) continue;
      const Components texel = fetch(place, reference);
      for (unsigned c = 0; c < sums.size(); ++c) sums[c] += weight * loadAs<float>(&texel[c]);
    }
    Components result;
    for (unsigned c = 0; c < sums.size(); ++c) storeAs(&result[c], static_cast<float>(sums[c]));
    return result;
  }

  const Texels& texels_;
  Descriptor<4> sampler_;
  bool isNormalized_, isLinear_;
};

// ---- Instructions ----

// Data registers hold the components that the mask names, without gaps.
unsigned dataWords(const Instruction& i) { return __builtin_popcount(i.get(B::DMASK)); }

template <class F>
void eachComponent(const Instruction& i, F f) {
  for (unsigned c = 0, row = 0; c < 4; ++c)
    if (i.get(B::DMASK) >> c & 1) f(c, row++);
}

template <class F>
void eachLane(Wave& w, const uint32_t* address, unsigned count, F f) {
  for (uint64_t left = w.exec(); left; left &= left - 1) {
    const unsigned lane = __builtin_ctzll(left);
    Components coordinates = {};
    for (unsigned d = 0; d < count; ++d) coordinates[d] = address[d * laneCount + lane];
    f(lane, coordinates);
  }
}

Place placeOf(const Components& coordinates) {
  const auto whole = [&](unsigned d) { return static_cast<int32_t>(coordinates[d]); };
  return {whole(0), whole(1), whole(2)};
}

// The registers that a load writes. Behind the components may stand one that tells of pages that aren't there
// and of levels that had to be left out: none.
class Result {
 public:
  Result(Wave& w, const Instruction& i, const Texels& texels, unsigned words)
      : to_(w.vector[i.get(B::VDATA)]),
        words_(words),
        hasStatus_(i.get(B::TFE) || i.get(B::LWE)),
        hasHalves_(i.get(B::D16)),
        isInteger_(texels.format.isInteger()) {
    issueVectorMemory(w, i, Order::Vector, words + hasStatus_, 0);
  }
  void set(unsigned lane, unsigned word, uint32_t value) {
    if (hasHalves_ && isInteger_) value &= 0xFFFF;
    if (hasHalves_ && !isInteger_) value = toHalf(loadAs<float>(&value), Rounding::NearestEven, true).bits;
    to_[word * laneCount + lane] = value;
    if (hasStatus_) to_[words_ * laneCount + lane] = 0;
  }

 private:
  uint32_t* const to_;
  const unsigned words_;
  const bool hasStatus_, hasHalves_, isInteger_;
};

template <class TexelAt>
void read(Wave& w, const Instruction& i, const Texels& texels, const uint32_t* address, unsigned coordinates,
          TexelAt texelAt) {
  Result result(w, i, texels, dataWords(i));
  eachLane(w, address, coordinates, [&](unsigned lane, const Components& place) {
    const Components texel = texelAt(place);
    eachComponent(i, [&](unsigned c, unsigned row) { result.set(lane, row, texel[c]); });
  });
}

void load(Wave& w, const Instruction& i) {
  const Texels texels(w, i);
  read(w, i, texels, w.readVector(i.get(B::VADDR), texels.coordinates), texels.coordinates,
       [&](const Components& coordinates) { return texels.load(placeOf(coordinates)); });
}

void checkLevel(uint32_t level) {
  if (level != 0) throw Trouble("reads level " + std::to_string(level) + " of an image that has one");
}

void loadLevel(Wave& w, const Instruction& i) {
  const Texels texels(w, i);
  const unsigned last = texels.coordinates;
  read(w, i, texels, w.readVector(i.get(B::VADDR), last + 1), last + 1, [&](const Components& coordinates) {
    checkLevel(coordinates[last]);
    return texels.load(placeOf(coordinates));
  });
}

void sizes(Wave& w, const Instruction& i) {
  const Texels texels(w, i);
  read(w, i, texels, w.readVector(i.get(B::VADDR), 1), 1, [&](const Components& level) -> Components {
    checkLevel(level[0]);
    const auto size = [&](unsigned d) { return static_cast<uint32_t>(texels.sizes[d]); };
    return {size(0), size(1), size(2), 1};
  });
}

// What an address holds besides the coordinates. Images have one level here, so that nothing that chooses a
// level matters.
enum : unsigned { Offsets = 1, Bias = 2, Gradients = 4, Level = 8, Gather = 16, Compared = 32 };
constexpr unsigned LeastLevel = Level;  // stands in the same place

template <unsigned parts>
void sample(Wave& w, const Instruction& i) {
  const Texels texels(w, i);
  const Sampling sampling(w, i, texels);
  const unsigned hasOffsets = parts & Offsets ? 1 : 0;
  const unsigned reference = hasOffsets + (parts & Bias ? 1 : 0);
  const unsigned first =
      reference + (parts & Compared ? 1 : 0) + (parts & Gradients ? 2 * texels.dimensions : 0);
  const unsigned count = first + texels.coordinates + (parts & Level ? 1 : 0);
  const uint32_t* address = w.readVector(i.get(B::VADDR), count);
  constexpr bool isGather = parts & Gather;
  Result result(w, i, texels, isGather ? 4 : dataWords(i));
  eachLane(w, address + first * laneCount, texels.coordinates, [&](unsigned lane, const Components& place) {
    const uint32_t offsets = hasOffsets ? address[lane] : 0;
    const uint32_t* compared = parts & Compared ? &address[reference * laneCount + lane] : nullptr;
    if (isGather) {
      const Components four = sampling.gather(place, offsets, compared, __builtin_ctz(i.get(B::DMASK)));
      for (unsigned c = 0; c < four.size(); ++c) result.set(lane, c, four[c]);
      return;
    }
    const Components texel = sampling.at(place, offsets, compared);
    eachComponent(i, [&](unsigned c, unsigned row) { result.set(lane, row, texel[c]); });
  });
}

// The level that the lanes of a four would take together. The first lane's neighbours are the second, to its
// right, and the third, below it.
float levelOf(const Texels& texels, const uint32_t* address, unsigned first, bool isNormalized) {
  double longest = 0;
  for (const unsigned neighbour : {first + 1, first + 2}) {
    double sum = 0;
    for (unsigned d = 0; d < texels.dimensions; ++d) {
      const uint32_t* row = address + d * laneCount;
      const double distance = (loadAs<float>(&row[neighbour]) - loadAs<float>(&row[first])) *
                              (isNormalized ? static_cast<double>(texels.sizes[d]) : 1.0);
      sum += distance * distance;
    }
    longest = std::max(longest, std::sqrt(sum));
  }
  return static_cast<float>(std::log2(longest));
}

// That level, and what the image has of it.
void findLevel(Wave& w, const Instruction& i) {
  const Texels texels(w, i);
  const uint32_t* address = w.readVector(i.get(B::VADDR), texels.coordinates);
  std::array<float, laneCount> levels;
  for (unsigned lane = 0; lane < laneCount; ++lane)
    levels[lane] = levelOf(texels, address, lane & ~3u, !i.get(B::UNORM));
  Result result(w, i, texels, dataWords(i));
  eachLane(w, address, 0, [&](unsigned lane, const Components&) {
    const uint32_t both[4] = {loadAs<uint32_t>(&levels[lane])};
    eachComponent(i, [&](unsigned c, unsigned row) { result.set(lane, row, both[c]); });
  });
}

// On texels of one component of 32 bits. What compares has the expected value behind the new one.
template <bool compares, class Function>
Operation atomic(Function f) {
  static const Function kept = f;
  return {[](Wave& w, const Instruction& i) {
            constexpr unsigned words = compares ? 2 : 1;
            const Texels texels(w, i);
            if (dataWords(i) != words || texels.format.bytes() != 4)
              throw Trouble("changes texels of other sizes than its data's");
            const uint32_t* address = w.readVector(i.get(B::VADDR), texels.coordinates);
            const uint32_t* data = w.readVector(i.get(B::VDATA), words);
            const bool returns = i.get(B::GLC);
            issueVectorMemory(w, i, Order::Vector, returns ? 1 : 0, words);
            uint32_t* to = w.vector[i.get(B::VDATA)];
            eachLane(w, address, texels.coordinates, [&](unsigned lane, const Components& place) {
              uint8_t* at = texels.at(placeOf(place), true);
              const auto old = loadAs<uint32_t>(at);
              const uint32_t expected = data[(words - 1) * laneCount + lane];
              storeAs(at, static_cast<uint32_t>(kept(old, data[lane], expected)));
              if (returns) to[lane] = old;
            });
          },
          Floats::Exact};
}

void store(Wave& w, const Instruction& i) {
  const Texels texels(w, i);
  if (i.get(B::D16)) throw Trouble("stores halves, which the executor can't");
  const uint32_t* address = w.readVector(i.get(B::VADDR), texels.coordinates);
  const uint32_t* data = w.readVector(i.get(B::VDATA), dataWords(i));
  issueVectorMemory(w, i, Order::Vector, 0, dataWords(i));
  eachLane(w, address, texels.coordinates, [&](unsigned lane, const Components& coordinates) {
    Components texel = {};
    eachComponent(i, [&](unsigned c, unsigned row) { texel[c] = data[row * laneCount + lane]; });
    texels.format.store(texels.at(placeOf(coordinates), true), texel);
  });
}

}  // namespace

void addImageOperations(Table& t) {
  t["image_load"] = {load, Floats::Exact};
  t["image_store"] = {store, Floats::Exact};
  t["image_load_mip"] = {loadLevel, Floats::Exact};
  t["image_get_resinfo"] = {sizes, Floats::Exact};
  t["image_get_lod"] = {findLevel, Floats::Exact};
  eachAtomic<uint32_t>([&](const std::string& name, auto f) {
    t["image_atomic_" + name] = name == "cmpswap" || name == "fcmpswap" ? atomic<true>(f) : atomic<false>(f);
  });
  // Kernels have no neighbours to take a level from, and images here no level but the first.
  t["image_sample"] = t["image_sample_lz"] = {sample<0>, Floats::Exact};
  t["image_sample_o"] = t["image_sample_lz_o"] = {sample<Offsets>, Floats::Exact};
  t["image_sample_b"] = {sample<Bias>, Floats::Exact};
  t["image_sample_b_o"] = {sample<Offsets | Bias>, Floats::Exact};
  t["image_sample_d"] = {sample<Gradients>, Floats::Exact};
  t["image_sample_d_cl"] = {sample<Gradients | LeastLevel>, Floats::Exact};
  t["image_sample_d_o"] = {sample<Offsets | Gradients>, Floats::Exact};
  t["image_sample_l"] = {sample<Level>, Floats::Exact};
  t["image_sample_l_o"] = {sample<Offsets | Level>, Floats::Exact};
  t["image_sample_c"] = t["image_sample_c_lz"] = {sample<Compared>, Floats::Exact};
  t["image_sample_c_b"] = {sample<Compared | Bias>, Floats::Exact};
  t["image_sample_c_d"] = {sample<Compared | Gradients>, Floats::Exact};
  t["image_sample_c_l"] = {sample<Compared | Level>, Floats::Exact};
  t["image_gather4_c_lz"] = {sample<Gather | Compared>, Floats::Exact};
  t["image_gather4_lz"] = {sample<Gather>, Floats::Exact};
  t["image_gather4_lz_o"] = {sample<Gather | Offsets>, Floats::Exact};
}

}  // namespace wave
