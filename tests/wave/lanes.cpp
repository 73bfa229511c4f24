// Sources and results of vector instructions, with their modifiers.
#include "lanes.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>

namespace wave {

namespace {

// The lane that a DPP control lets a lane read; nothing when it would lie outside.
std::optional<unsigned> dppSource(unsigned control, unsigned lane) {
  unsigned row = lane & 0x30, column = lane & 15;
  unsigned distance = control & 15;
  switch (control >> 4) {
    case 16:  // row_shl
      if (distance == 0) break;
      return column + distance < 16 ? std::optional(lane + distance) : std::nullopt;
    case 17:  // row_shr
      if (distance == 0) break;
      return column >= distance ? std::optional(lane - distance) : std::nullopt;
    case 18:  // row_ror
      if (distance == 0) break;
      return row | ((column - distance) & 15);
  }
  if (control < 256) return (lane & ~3u) | (control >> 2 * (lane & 3) & 3);  // quad_perm
  switch (control) {
    case 304:  // wave_shl:1
      return lane < 63 ? std::optional(lane + 1) : std::nullopt;
    case 308:  // wave_rol:1
      return (lane + 1) & 63;
    case 312:  // wave_shr:1
      return lane > 0 ? std::optional(lane - 1) : std::nullopt;
    case 316:  // wave_ror:1
      return (lane - 1) & 63;
    case 320:  // row_mirror
      return row | (15 - column);
    case 321:  // row_half_mirror
      return (lane & ~7u) | (7 - (lane & 7));
    case 322:  // row_bcast:15
      return row ? row - 1 : lane;
    case 323:  // row_bcast:31
      return lane >= 32 ? 31 : lane;
  }
  throw Trouble("has the DPP control " + std::to_string(control) + ", which means nothing");
}

// What the lane reads; nothing when its source is outside or inactive.
std::optional<unsigned> dppActiveSource(const Wave& wave, const Instruction& i, unsigned lane) {
  auto from = dppSource(i.raw.get_extra(hx5_field::DPP_CTRL), lane);
  return from && (wave.exec() >> *from & 1) ? from : std::nullopt;
}

struct Part {
  unsigned shift, bits;
};
Part sdwaPart(uint32_t selector) {
  if (selector < 4) return {selector * 8, 8};
  if (selector < 6) return {(selector - 4) * 16, 16};
  if (selector == 6) return {0, 32};
  throw Trouble("has the SDWA selector " + std::to_string(selector) + ", which means nothing");
}

uint32_t extend(uint32_t value, unsigned bits, bool isSigned) {
  if (bits == 32) return value;
  uint32_t mask = (1u << bits) - 1, sign = 1u << (bits - 1);
  value &= mask;
  return isSigned && (value & sign) ? value | ~mask : value;
}

void selectPart(const Instruction& i, unsigned index, uint32_t* rows) {
  bool second = index == 1;
  Part part = sdwaPart(i.raw.get_extra(second ? hx5_field::SRC1_SEL : hx5_field::SRC0_SEL));
  bool isSigned = i.raw.get_extra(second ? hx5_field::SRC1_SEXT : hx5_field::SRC0_SEXT);
  for (unsigned l = 0; l < laneCount; ++l) rows[l] = extend(rows[l] >> part.shift, part.bits, isSigned);
}

// Puts the result into the part of the register that the instruction names.
void placePart(Wave& wave, const Instruction& i, uint32_t* result) {
  Part part = sdwaPart(i.raw.get_extra(hx5_field::DST_SEL));
  if (part.bits == 32) return;
  enum { Pad, SignExtend, Preserve };
  uint32_t unused = i.raw.get_extra(hx5_field::DST_UNUSED);
  const uint32_t* old = unused == Preserve ? wave.readVector(i.destination - VECTOR, 1) : nullptr;
  uint32_t mask = ((1u << part.bits) - 1) << part.shift;
  for (unsigned l = 0; l < laneCount; ++l) {
    uint32_t value = extend(result[l], part.bits, unused == SignExtend) << part.shift;
    result[l] = old ? (value & mask) | (old[l] & ~mask) : value;
  }
}

// Doubling, quadrupling or halving, then clamping to 0 ... 1.
template <class T>
void modifyOutput(const Wave& wave, const Instruction& i, uint32_t* result) {
  constexpr T factors[] = {1, 2, 4, T(0.5)};
  bool scales = i.omod && !wave.ieee() && !wave.keepsResults(sizeof(T) == 8);
  constexpr unsigned words = sizeof(T) / 4;
  for (unsigned l = 0; l < laneCount; ++l) {
    uint32_t bits[words];
    for (unsigned w = 0; w < words; ++w) bits[w] = result[w * laneCount + l];
    T value = loadAs<T>(bits);
    if (scales) value = std::fpclassify(value) == FP_ZERO ? 0 : value * factors[i.omod];
    if (i.clamp) {
      if (std::isnan(value)) {
        if (wave.dx10Clamp()) value = 0;
      } else {
        value = value > 0 ? std::min(value, T(1)) : 0;
      }
    }
    storeAs(bits, value);
    for (unsigned w = 0; w < words; ++w) result[w * laneCount + l] = bits[w];
  }
}

void clampHalf(const Wave& wave, uint32_t* result) {
  constexpr uint32_t one = 0x3C00, infinity = 0x7C00;
  for (unsigned l = 0; l < laneCount; ++l) {
    bool isNan = (result[l] & 0x7FFF) > infinity;
    if (isNan && !wave.dx10Clamp()) continue;
    result[l] = isNan || (result[l] & 0x8000) ? 0 : std::min(result[l], one);
  }
}

void fill(uint32_t* rows, unsigned words, uint64_t value) {
  for (unsigned w = 0; w < words; ++w)
    std::fill_n(rows + w * laneCount, laneCount, w < 2 ? static_cast<uint32_t>(value >> 32 * w) : 0);
}

}  // namespace

const uint32_t* fetch(Wave& wave, const Instruction& i, unsigned index, unsigned words, unsigned bits,
                      Wave::Type type, uint32_t* buffer) {
  unsigned code = i.source[index];
  if (code >= VECTOR) {
    const uint32_t* rows = wave.readVector(code - VECTOR, words);
    if (!i.modified) return rows;
    if (words > 1 && i.raw.extra()) throw Trouble("takes 64 bits, but has an SDWA or DPP word");
    if (index == 0 && i.isDpp()) {
      wave.hazards.check(Hazard::VectorToOtherLanes, code - VECTOR);
      wave.hazards.check(Hazard::ExecToOtherLanes);
      for (unsigned l = 0; l < laneCount; ++l) {
        auto from = dppActiveSource(wave, i, l);
        buffer[l] = from ? rows[*from] : 0;
      }
    } else {
      std::copy_n(rows, words * laneCount, buffer);
    }
    if (index < 2 && i.isSdwa()) selectPart(i, index, buffer);
  } else if (code < 128) {
    fill(buffer, words, words == 1 ? wave.readScalar(code) : wave.readScalarPair(code));
  } else {
    fill(buffer, words, wave.constant(i, code, words > 1 ? 64 : bits < 32 ? 16 : 32, type));
  }
  if ((i.absolute | i.negated) >> index & 1) {
    uint32_t* top = buffer + (words - 1) * laneCount;
    uint32_t sign = bits == 16 ? 0x8000 : 0x80000000;
    uint32_t cleared = i.absolute >> index & 1 ? sign : 0, flipped = i.negated >> index & 1 ? sign : 0;
    for (unsigned l = 0; l < laneCount; ++l) top[l] = (top[l] & ~cleared) ^ flipped;
  }
  return buffer;
}

uint64_t writtenLanes(Wave& wave, const Instruction& i) {
  uint64_t lanes = wave.exec();
  if (!i.isDpp()) return lanes;
  uint32_t rows = i.raw.get_extra(hx5_field::ROW_MASK), banks = i.raw.get_extra(hx5_field::BANK_MASK);
  bool readsZero = i.raw.get_extra(hx5_field::BOUND_CTRL);
  for (unsigned l = 0; l < laneCount; ++l) {
    bool enabled = (rows >> l / 16 & 1) && (banks >> l % 16 / 4 & 1);
    if (!enabled || !(readsZero || dppActiveSource(wave, i, l))) lanes &= ~(uint64_t{1} << l);
  }
  return lanes;
}

void finish(Wave& wave, const Instruction& i, unsigned words, unsigned bits, Wave::Type type,
            uint32_t* result) {
  if (type == Wave::Type::Float && (i.omod || i.clamp)) {
    if (bits == 64) modifyOutput<double>(wave, i, result);
    if (bits == 32) modifyOutput<float>(wave, i, result);
    if (bits == 16 && i.clamp) clampHalf(wave, result);
  }
  uint32_t* to = wave.writeVector(i.destination - VECTOR, words);
  const uint32_t* active = wave.execWords();
  if (i.modified) {
    if (i.isSdwa()) placePart(wave, i, result);
    uint64_t lanes = writtenLanes(wave, i);
    for (unsigned l = 0; l < laneCount; ++l)
      if (!(lanes >> l & 1)) result[l] = to[l];
  }
  for (unsigned w = 0; w < words; ++w, to += laneCount, result += laneCount)
    for (unsigned l = 0; l < laneCount; ++l) to[l] = (result[l] & active[l]) | (to[l] & ~active[l]);
}

uint64_t packBits(const uint32_t* words) {
  uint64_t bits = 0;
  for (unsigned l = 0; l < laneCount; l += 4) {
    __m128i four = _mm_loadu_si128(reinterpret_cast<const __m128i*>(words + l));
    bits |= static_cast<uint64_t>(_mm_movemask_ps(_mm_castsi128_ps(four))) << l;
  }
  return bits;
}

void finishCompare(Wave& wave, const Instruction& i, uint64_t lanes, bool narrows) {
  lanes &= writtenLanes(wave, i);
  wave.writeMask(i.mask, lanes);
  if (!narrows) return;
  wave.setPair(EXEC, lanes);
  wave.hazards.note(Hazard::ExecToOtherLanes);
}

}  // namespace wave
