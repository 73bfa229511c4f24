// Loads, stores and samples of images that have one level.
#include "atomics.h"
#include "descriptors.h"
#include "formats.h"
#include "half.h"
#include "lanes.h"
#include "sampling.h"
#include "vector_memory.h"

namespace wave {

namespace {

using B = hx5_field;

// The image that an instruction names, in the memory of the wave.
class MappedTexels final : public Texels {
 public:
  // Everything that could make the descriptor unusable is refused here, before describe fills in
  // the format and sizes that the loads and stores rely on.
  MappedTexels(Wave& w, const Instruction& i) : memory_(w.group.memory) {
    using namespace image_field;
    // The descriptor is read below with a fixed size of 8, so an instruction that asks for the
    // short form has to be turned away first.
    if (i.get(B::R128)) throw Trouble("has r128, which the executor lacks");
    const auto image = readDescriptor<8>(w, i.get(B::SRSRC));
    const auto kind = static_cast<ImageType>(image.get(type));
    if (kind < ImageType::Line) throw Trouble("has a descriptor that is no image's");
    // Instruction and descriptor each say whether there is a slice. If they differ, neither is
    // preferred and the instruction fails.
    if (isArray(kind) != (i.get(B::DA) != 0)) throw Trouble("and its image disagree on being an array");
    describe(image);
    // The high part is widened to 64 bits before it moves up by 32, a shift that a 32-bit value
    // couldn't take. The joined number counts units of 1 << baseShift bytes, hence the last shift.
    base_ = (uint64_t{image.get(baseHigh)} << 32 | image.get(baseLow)) << baseShift;
  }

 private:
  // The offset is in bytes from the image's base, and one access spans exactly one texel of the
  // format. Whether it writes is passed on to the memory.
  uint8_t* bytesAt(uint64_t offset, bool writes) const override {
    return memory_.at(base_ + offset, format.bytes(), writes);
  }

  // Only a reference, so this object mustn't outlive the wave's group. Each instruction builds its
  // own on the stack.
  Memory& memory_;
  uint64_t base_;
};

// The instruction's bit marks coordinates that are not normalized, while Sampling is told whether
// they are, so the bit is inverted. findLevel does the same.
Sampling samplingOf(Wave& w, const Instruction& i, const Texels& texels) {
  return {texels, readDescriptor<4>(w, i.get(B::SSAMP)), !i.get(B::UNORM)};
}

// ---- Instructions ----

// Data registers hold the components that the mask names, without gaps.
unsigned dataWords(const Instruction& i) { return __builtin_popcount(i.get(B::DMASK)); }

// Calls f with a component and the data register that holds it, counted from the first. A mask of
// 0b1010 gives f(1, 0) and f(3, 1), and an empty mask gives no call.
template <class F>
void eachComponent(const Instruction& i, F f) {
  for (unsigned c = 0, row = 0; c < 4; ++c)
    if (i.get(B::DMASK) >> c & 1) f(c, row++);
}

// Registers stand one after another with laneCount values each, so coordinate d of a lane is at d
// * laneCount + lane. Clearing the lowest set bit visits the active lanes in rising order: 0b101
// gives lanes 0 and 2. Coordinates from count on stay zero, and count mustn't exceed the size of
// Components.
template <class F>
void eachLane(Wave& w, const uint32_t* address, unsigned count, F f) {
  for (uint64_t left = w.exec(); left; left &= left - 1) {
    const unsigned lane = __builtin_ctzll(left);
    Components coordinates = {};
    for (unsigned d = 0; d < count; ++d) coordinates[d] = address[d * laneCount + lane];
    f(lane, coordinates);
  }
}

// The registers that a load writes. Behind the components may stand one that tells of pages that aren't there
// and of levels that had to be left out: none.
class Result {
 public:
  // Making a Result also issues the instruction, with the status register counted among those
  // written. The users fetch their address registers before that and set values after it.
  Result(Wave& w, const Instruction& i, const Texels& texels, unsigned words)
      : to_(w.vector[i.get(B::VDATA)]),
        words_(words),
        hasStatus_(i.get(B::TFE) || i.get(B::LWE)),
        hasHalves_(i.get(B::D16)),
        isInteger_(texels.format.isInteger()) {
    issueVectorMemory(w, i, Order::Vector, words + hasStatus_, 0);
  }
  // A half takes a register of its own, with nothing packed beside it: integers are cut to 16
  // bits, floats are rounded to nearest even. Only the given lane is written, so inactive lanes
  // keep what they had.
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

// The number of coordinates may exceed the image's own, as loadLevel passes the level as one more.
// texelAt delivers whole texels, and the mask picks from them afterwards.
template <class TexelAt>
void read(Wave& w, const Instruction& i, const Texels& texels, const uint32_t* address, unsigned coordinates,
          TexelAt texelAt) {
  Result result(w, i, texels, dataWords(i));
  // A lane's texel is complete before its first register is written, so the result may go to the
  // registers that held the address.
  eachLane(w, address, coordinates, [&](unsigned lane, const Components& place) {
    const Components texel = texelAt(place);
    eachComponent(i, [&](unsigned c, unsigned row) { result.set(lane, row, texel[c]); });
  });
}

void load(Wave& w, const Instruction& i) {
  const MappedTexels texels(w, i);
  read(w, i, texels, w.readVector(i.get(B::VADDR), texels.coordinates), texels.coordinates,
       [&](const Components& coordinates) { return texels.load(placeOf(coordinates)); });
}

// Being called for each active lane, this lets inactive lanes hold any level.
void checkLevel(uint32_t level) {
  if (level != 0) throw Trouble("reads level " + std::to_string(level) + " of an image that has one");
}

// The level stands in the register behind the coordinates, so one register more is read than load
// needs. With two coordinates it is coordinates[2].
void loadLevel(Wave& w, const Instruction& i) {
  const MappedTexels texels(w, i);
  const unsigned last = texels.coordinates;
  read(w, i, texels, w.readVector(i.get(B::VADDR), last + 1), last + 1, [&](const Components& coordinates) {
    checkLevel(coordinates[last]);
    return texels.load(placeOf(coordinates));
  });
}

// The address is a single register, the level asked about. The answer has three sizes and, as the
// fourth component, the number of levels, which is 1.
void sizes(Wave& w, const Instruction& i) {
  const MappedTexels texels(w, i);
  read(w, i, texels, w.readVector(i.get(B::VADDR), 1), 1, [&](const Components& level) -> Components {
    checkLevel(level[0]);
    const auto size = [&](unsigned d) { return static_cast<uint32_t>(texels.sizes[d]); };
    return {size(0), size(1), size(2), 1};
  });
}

// What an address holds besides the coordinates. Images have one level here, so that nothing that chooses a
// level matters.
enum : unsigned { Offsets = 1, Bias = 2, Gradients = 4, Level = 8, Gather = 16, Compared = 32 };
// Either one adds a register behind the coordinates. sample counts it but doesn't look at its
// value.
constexpr unsigned LeastLevel = Level;  // stands in the same place

// The address holds, in this order and only as far as parts has them: offsets, bias, reference,
// gradients, coordinates, level. With Offsets | Compared and two coordinates, reference is 1,
// first is 2 and count is 4. Bias, gradients and level are only stepped over, but must be counted
// or the coordinates would come from the wrong registers.
template <unsigned parts>
void sample(Wave& w, const Instruction& i) {
  const MappedTexels texels(w, i);
  const Sampling sampling = samplingOf(w, i, texels);
  const unsigned hasOffsets = parts & Offsets ? 1 : 0;
  const unsigned reference = hasOffsets + (parts & Bias ? 1 : 0);
  // There are two gradients for each dimension, counted by dimensions and not by coordinates. Two
  // dimensions put four registers before the coordinates.
  const unsigned first =
      reference + (parts & Compared ? 1 : 0) + (parts & Gradients ? 2 * texels.dimensions : 0);
  const unsigned count = first + texels.coordinates + (parts & Level ? 1 : 0);
  const uint32_t* address = w.readVector(i.get(B::VADDR), count);
  constexpr bool isGather = parts & Gather;
  Result result(w, i, texels, isGather ? 4 : dataWords(i));
  eachLane(w, address + first * laneCount, texels.coordinates, [&](unsigned lane, const Components& place) {
    const uint32_t offsets = hasOffsets ? address[lane] : 0;
    // Null stands for a sample without comparison.
    const uint32_t* compared = parts & Compared ? &address[reference * laneCount + lane] : nullptr;
    // A gather fills four registers whatever the mask says. The mask's lowest bit instead chooses
    // the component to gather: 0b0100 means component 2.
    if (isGather) {
      const Components four = sampling.gather(place, offsets, compared, __builtin_ctz(i.get(B::DMASK)));
      for (unsigned c = 0; c < four.size(); ++c) result.set(lane, c, four[c]);
      return;
    }
    const Components texel = sampling.at(place, offsets, compared);
    eachComponent(i, [&](unsigned c, unsigned row) { result.set(lane, row, texel[c]); });
  });
}

// That level, and what the image has of it.
void findLevel(Wave& w, const Instruction& i) {
  const MappedTexels texels(w, i);
  const uint32_t* address = w.readVector(i.get(B::VADDR), texels.coordinates);
  std::array<float, laneCount> levels;
  // A level comes from the addresses of four neighbouring lanes, of which lane & ~3u is the first:
  // lanes 4 to 7 all use 4. All levels are worked out before a result is written, so that a write
  // over the address registers can't disturb the other lanes of the four.
  for (unsigned lane = 0; lane < laneCount; ++lane)
    levels[lane] = texels.levelOf(address, lane & ~3u, !i.get(B::UNORM));
  Result result(w, i, texels, dataWords(i));
  // With no coordinates to fetch, eachLane serves just to walk the active lanes.
  eachLane(w, address, 0, [&](unsigned lane, const Components&) {
    // The level's bits are the first component, and the other three are zero.
    const uint32_t both[4] = {loadAs<uint32_t>(&levels[lane])};
    eachComponent(i, [&](unsigned c, unsigned row) { result.set(lane, row, both[c]); });
  });
}

// On texels of one component of 32 bits. What compares has the expected value behind the new one.
template <bool compares, class Function>
Operation atomic(Function f) {
  // A Step is a plain function pointer, so the lambda below can't capture f and finds it in this
  // static. There is one static for each type of Function, set by the first call, so every
  // operation must come with a type of its own, as a lambda has. Two plain functions of the same
  // signature would share the first one.
  static const Function kept = f;
  return {[](Wave& w, const Instruction& i) {
            constexpr unsigned words = compares ? 2 : 1;
            const MappedTexels texels(w, i);
            // The mask must name exactly as many registers as the operation takes, one or two with
            // a comparison.
            if (dataWords(i) != words || texels.format.bytes() != 4)
              throw Trouble("changes texels of other sizes than its data's");
            const uint32_t* address = w.readVector(i.get(B::VADDR), texels.coordinates);
            const uint32_t* data = w.readVector(i.get(B::VDATA), words);
            const bool returns = i.get(B::GLC);
            issueVectorMemory(w, i, Order::Vector, returns ? 1 : 0, words);
            uint32_t* to = w.vector[i.get(B::VDATA)];
            // Lanes take their turn one by one, so two that hit the same texel both count: adding
            // 1 from two lanes to a texel of 5 returns 5 and 6 and leaves 7.
            eachLane(w, address, texels.coordinates, [&](unsigned lane, const Components& place) {
              uint8_t* at = texels.at(placeOf(place), true);
              const auto old = loadAs<uint32_t>(at);
              // Without a comparison this is the new value once more.
              const uint32_t expected = data[(words - 1) * laneCount + lane];
              storeAs(at, static_cast<uint32_t>(kept(old, data[lane], expected)));
              // The old value goes to the registers that the data came from, so it is written only
              // after the lane's data has been used.
              if (returns) to[lane] = old;
            });
          },
          Floats::Exact};
}

template <bool atLevel>
void store(Wave& w, const Instruction& i) {
  const MappedTexels texels(w, i);
  const unsigned last = texels.coordinates;
  if (i.get(B::D16)) throw Trouble("stores halves, which the executor can't");
  const uint32_t* address = w.readVector(i.get(B::VADDR), last + atLevel);
  const uint32_t* data = w.readVector(i.get(B::VDATA), dataWords(i));
  issueVectorMemory(w, i, Order::Vector, 0, dataWords(i));
  eachLane(w, address, last + atLevel, [&](unsigned lane, const Components& coordinates) {
    if (atLevel) checkLevel(coordinates[last]);
    // Components that the mask leaves out are stored as zero; they don't keep the texel's old
    // value.
    Components texel = {};
    eachComponent(i, [&](unsigned c, unsigned row) { texel[c] = data[row * laneCount + lane]; });
    texels.format.store(texels.at(placeOf(coordinates), true), texel);
  });
}

}  // namespace

void addImageOperations(Table& t) {
  t["image_load"] = {load, Floats::Exact};
  t["image_store"] = {store<false>, Floats::Exact};
  t["image_store_mip"] = {store<true>, Floats::Exact};
  t["image_load_mip"] = {loadLevel, Floats::Exact};
  t["image_get_resinfo"] = {sizes, Floats::Exact};
  t["image_get_lod"] = {findLevel, Floats::Exact};
  eachAtomic<uint32_t>([&](const std::string& name, auto f) {
    // The two names that compare need a second data register, so they get the other form of
    // atomic.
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
  t["image_gather4_c_lz_o"] = {sample<Gather | Offsets | Compared>, Floats::Exact};
  t["image_gather4_lz"] = {sample<Gather>, Floats::Exact};
  t["image_gather4_lz_o"] = {sample<Gather | Offsets>, Floats::Exact};
  t["image_gather4_b"] = {sample<Gather | Bias>, Floats::Exact};
  t["image_gather4_b_o"] = {sample<Gather | Offsets | Bias>, Floats::Exact};
  t["image_gather4_l"] = {sample<Gather | Level>, Floats::Exact};
  t["image_gather4_l_o"] = {sample<Gather | Offsets | Level>, Floats::Exact};
}

}  // namespace wave
