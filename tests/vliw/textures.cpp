// Fetches from textures. Programs expect the chip to do what the newer ones do, as far as that isn't a matter
// of where things stand in registers.
#include "vliw/textures.h"

#include "sc/dump/older/format.h"
#include "support/bytes.h"
#include "vliw/wave.h"
#include "wave/wave_state.h"

namespace vliw {
namespace {

// What stands in the coordinates' z or w besides.
bool comparesInZ(TexOp op) { return op == TexOp::SAMPLE_C_L || op == TexOp::SAMPLE_C_LB; }
// The ranges here and below count on the order of TexOp's values, so an operation put between
// their ends joins the class.
bool compares(TexOp op) {
  return (op >= TexOp::SAMPLE_C && op <= TexOp::SAMPLE_C_G_LZ) || op == TexOp::GATHER4_C ||
         op == TexOp::GATHER4_C_O;
}
bool gathers(TexOp op) { return op == TexOp::FETCH4 || (op >= TexOp::GATHER4 && op <= TexOp::GATHER4_C_O); }
bool takesOffsets(TexOp op) { return op == TexOp::GATHER4_O || op == TexOp::GATHER4_C_O; }
bool samples(TexOp op) { return gathers(op) || (op >= TexOp::SAMPLE && op <= TexOp::SAMPLE_C_G_LZ); }

// In bytes, one for each dimension. Instructions have them in halves of texels.
uint32_t offsetsOf(const TexInst& inst) {
  // Each byte holds whole texels in its low six bits, as a signed number. The exclusive or and the
  // subtraction extend the sign of a five-bit field: 30 becomes 14 - 16 = -2 halves, which is -1
  // texel, kept as 63.
  uint32_t offsets = 0;
  for (int d = 0; d < 3; ++d) {
    if (inst.offsets[d] % 2) throw Trouble{"no semantics for offsets of half a texel"};
    const int texels = (inst.offsets[d] ^ 16) - 16;
    offsets |= static_cast<uint32_t>(texels / 2 & 63) << 8 * d;
  }
  return offsets;
}

// Marb has another order than the chips behind it.
wave::Components inChipOrder(const wave::Components& four, sc::ChipGeneration generation) {
  // Gathered texels a, b, c, d become c, a, b, d, except on Quen.
  if (generation == sc::SCGEN_QUEN) return four;
  return {four[2], four[0], four[1], four[3]};
}

}  // namespace

// Reads the coordinates of all lanes, then serves the operations in the order of what they need:
// no texture, a texture, and last a texture with a sampler. So gradients can be taken with nothing
// bound.
void Wave::fetchTexture(const TexInst& inst) {
  std::array<Lanes, 4> source = {};
  for (int c = 0; c < 4; ++c) {
    const Select select = inst.src.selects[c];
    // Selects that are neither a channel nor One leave the zeros that source began with.
    if (select <= Select::W)
      source[c] = at(registerOf(inst.src.gpr, inst.src.relative, 0), static_cast<int>(select));
    else if (select == Select::One)
      source[c].fill(0x3f800000);
  }
  // Writes active lanes only. valueOf may still read other lanes of source, as the gradients do
  // within their quad.
  const auto give = [&](auto valueOf) {
    for (int lane = 0; lane < kLanes; ++lane) {
      if (!(active >> lane & 1)) continue;
      const wave::Components value = valueOf(lane);
      writeFetched(inst.dst, lane, {value[0], value[1], value[2], value[3]});
    }
  };
  switch (inst.op) {
    case TexOp::SET_GRADIENTS_H:  // there is one level
    case TexOp::SET_GRADIENTS_V:
      return;
    case TexOp::SET_TEXTURE_OFFSETS:
      // Copied for every lane, active or not, and kept until a fetch that samples has run.
      std::copy_n(source.begin(), offsets_.size(), offsets_.begin());
      hasOffsets_ = true;
      return;
    case TexOp::GET_GRADIENTS_H:
    case TexOp::GET_GRADIENTS_V: {
      const int distance = inst.op == TexOp::GET_GRADIENTS_H ? 1 : 2;
      return give([&](int lane) {
        // For lane 7 and V, the modifier gives first = 5 and the difference of lanes 7 and 5.
        // Without it first is 4, and the whole quad gets that of lanes 6 and 4.
        wave::Components result;
        // Those of the lane's own row or column, or of the first.
        const int first = lane & ~(inst.modifier ? distance : 3);
        for (int c = 0; c < 4; ++c)
          kcl::storeAs(&result[c], kcl::loadAs<float>(&source[c][first + distance]) -
                                       kcl::loadAs<float>(&source[c][first]));
        return result;
      });
    }
    default:
      break;
  }

  // Mode 0 adds nothing, and mode 1 adds cfIndex_[0].
  const uint32_t number = inst.resource + (inst.resourceIndexMode ? cfIndex_[inst.resourceIndexMode - 1] : 0);
  // Answered before the texture is looked up, so none has to be bound. A number without a count
  // gives 0.
  if (inst.op == TexOp::GET_SAMPLE_INFO)
    return give([&](int) { return wave::Components{machine_.sampleCounts[number], 0, 0, 0}; });
  const auto texture = machine_.textures.find(number);
  if (texture == machine_.textures.end()) throw Trouble{Format("there is no texture %u", number)};
  const BoundTexels texels(texture->second);
  const auto placeOf = [&](int lane) {
    return texels.placed({source[0][lane], source[1][lane], source[2][lane], source[3][lane]});
  };
  try {
    if (inst.op == TexOp::RESINFO_TEX) {
      const auto size = [&](int d) { return static_cast<uint32_t>(texels.sizes[d]); };
      return give([&](int) { return wave::Components{size(0), size(1), size(2), 1}; });
    }
    if (inst.op == TexOp::LD) {
      const uint32_t offsets = offsetsOf(inst);
      return give([&](int lane) {
        wave::TexelPlace place = wave::placeOf(placeOf(lane));
        // Bit 5 moves up to the byte's sign and back: 63 becomes 252, which is -4 as a signed
        // byte, and then -1. An array's layer lies at index dimensions, so the loop doesn't shift
        // it.
        for (unsigned d = 0; d < texels.dimensions; ++d)
          place[d] += static_cast<int8_t>(offsets >> 8 * d << 2) >> 2;
        return texels.load(place);
      });
    }
    if (inst.op == TexOp::GET_COMP_TEX_LOD) {
      const bool isNormalized = inst.isNormalized[0];
      return give([&](int lane) {
        wave::Components result = {};
        // The lanes of a quad all pass its first lane, as the level belongs to the quad.
        kcl::storeAs(&result[0],
                     texels.levelOf(source[0].data(), static_cast<unsigned>(lane) & ~3u, isNormalized));
        return result;
      });
    }
    if (!samples(inst.op)) throw Trouble{std::string("no semantics for ") + NameOf(inst.op)};

    const uint32_t unit = inst.sampler + (inst.samplerIndexMode ? cfIndex_[inst.samplerIndexMode - 1] : 0);
    const auto sampler = machine_.samplers.find(unit);
    if (sampler == machine_.samplers.end()) throw Trouble{Format("there is no sampler %u", unit)};
    const wave::Sampling sampling(texels, sampler->second, inst.isNormalized[0]);
    const uint32_t offsets = offsetsOf(inst);
    if (takesOffsets(inst.op) && !hasOffsets_) throw Trouble{"the offsets of texels aren't set"};
    give([&](int lane) {
      uint32_t own = offsets;
      if (takesOffsets(inst.op)) {
        // The lane's own offsets replace the instruction's. They count whole texels, so nothing is
        // halved, and -1 becomes 63 as in offsetsOf().
        own = 0;
        for (int d = 0; d < 3; ++d) own |= (offsets_[d][lane] & 63) << 8 * d;
      }
      // The reference stands in z for the two operations of comparesInZ(), otherwise in w.
      const uint32_t* reference = compares(inst.op) ? &source[comparesInZ(inst.op) ? 2 : 3][lane] : nullptr;
      if (!gathers(inst.op)) return sampling.at(placeOf(lane), own, reference);
      return inChipOrder(sampling.gather(placeOf(lane), own, reference, inst.modifier),
                         machine_.chip.generation);
    });
    // Offsets last for one sampling fetch, whether it took them or not. LD and the queries return
    // earlier and leave them set.
    hasOffsets_ = false;
  } catch (const wave::Trouble& trouble) {
    throw Trouble{std::string("the fetch ") + trouble.what()};
  }
}

}  // namespace vliw
