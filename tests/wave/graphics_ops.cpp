// Exports, and inputs that come out of those of a triangle's corners.
#include "half.h"
#include "lanes.h"

namespace wave {

namespace {

using B = hx5_field;

// Snapshots the exec mask and the source registers at the time of the export, so later writes to
// them don't alter what was recorded.
void exportValues(Wave& w, const Instruction& i) {
  // Once an export was marked as last, targets below 12 are refused, while those from 12 on may
  // still follow.
  if (!w.exports.empty() && w.exports.back().isLast && i.get(B::TARGET) < 12)
    throw Trouble("comes behind the last export");
  Export result{i.get(B::TARGET), i.get(B::EN), i.get(B::COMPR) != 0, i.get(B::DONE) != 0, w.exec(), {}};
  constexpr B sources[] = {B::VSRC0, B::VSRC1, B::VSRC2, B::VSRC3};
  for (unsigned c = 0; c < 4; ++c) {
    // A packed export has two channels in each register, so a pair of enable bits guards each of
    // the first two sources: 0b1100 reads only the second. Unpacked, each bit guards its own
    // source, and 0b0100 reads only the third.
    const bool isRead = result.packed ? c < 2 && result.channels >> 2 * c & 3 : result.channels >> c & 1;
    if (isRead) std::copy_n(w.readVector(i.get(sources[c]), 1), laneCount, result.values[c].begin());
  }
  // Replaces the mask of an earlier export that had this bit, so the latest one counts.
  if (i.get(B::VM)) w.validLanes = w.exec();
  w.exports.push_back(result);
}

// The parameters of a channel.
const std::array<float, 3>& parametersAt(Wave& w, size_t place) {
  if (!w.triangle) throw Trouble("has no triangle");
  // M0 has to be set to the triangle's id before any interpolation, even one that only moves a
  // parameter.
  if (w.readScalar(M0) != w.triangle->id) throw Trouble("finds no triangle by M0");
  if (place >= w.triangle->parameters.size()) throw Trouble("reads an input that isn't there");
  return w.triangle->parameters[place];
}
// Of the one that the instruction names.
const std::array<float, 3>& parametersOf(Wave& w, const Instruction& i) {
  if (i.raw.encoding->id != hx5_enc::VINTRP) throw Trouble("has a long form, which the executor lacks");
  // Each attribute takes four places, one for each channel: attribute 2, channel 1 is place 9.
  return parametersAt(w, 4 * i.get(B::ATTR) + i.get(B::CHAN));
}

template <class F>
void interpolate(Wave& w, const Instruction& i, F f) {
  const uint32_t* words = w.execWords();
  uint32_t* to = w.writeVector(i.get(B::VDST), 1);
  for (unsigned l = 0; l < laneCount; ++l) {
    // Lanes whose exec word is zero keep what the destination held.
    if (!words[l]) continue;
    const float value = f(l);
    storeAs(&to[l], value);
  }
}

// Interpolation takes two instructions. The first computes parameters[0] + parameters[1] *
// coordinate; the second adds parameters[2] * coordinate to what its destination already holds, so
// it must follow the first and name the same register.
template <bool isSecond>
void addPart(Wave& w, const Instruction& i) {
  const std::array<float, 3>& parameters = parametersOf(w, i);
  const uint32_t* coordinate = w.readVector(i.get(B::VSRC0), 1);
  const uint32_t* before = isSecond ? w.readVector(i.get(B::VDST), 1) : nullptr;
  interpolate(w, i, [&](unsigned l) {
    const float start = before ? loadAs<float>(&before[l]) : parameters[0];
    return start + parameters[isSecond ? 2 : 1] * loadAs<float>(&coordinate[l]);
  });
}

void moveParameter(Wave& w, const Instruction& i) {
  // Maps the instruction's code to the order of the parameters: code 0 reads parameters[1], 1
  // reads parameters[2] and 2 reads parameters[0].
  constexpr unsigned places[] = {1, 2, 0};
  const unsigned which = i.get(B::VSRC0);
  if (which > 2) throw Trouble("names no corner");
  const float value = parametersOf(w, i)[places[which]];
  interpolate(w, i, [=](unsigned) { return value; });
}

// The same for numbers of 16 bits, of which a parameter has two. The first part has 32.
template <bool isSecond>
void addHalfPart(Wave& w, const Instruction& i) {
  // This operand is no register but packed fields: six bits of attribute, two of channel and one
  // that picks the upper 16 bits. So 0x145 means attribute 5, channel 1, upper half.
  const uint32_t input = i.get(B::SRC0), attribute = input & 63, channel = input >> 6 & 3;
  const std::array<float, 3>& parameters = parametersAt(w, 4 * attribute + channel);
  const auto part = [&](unsigned n) {
    const auto both = loadAs<uint32_t>(&parameters[n]);
    return toDouble(Half{static_cast<uint16_t>(input >> 8 & 1 ? both >> 16 : both)});
  };
  // Operand codes from 256 on name vector registers: 259 is v3.
  constexpr unsigned kFirstVector = 256;
  const uint32_t* coordinate = w.readVector(i.get(B::SRC1) - kFirstVector, 1);
  const uint32_t* before = isSecond ? w.readVector(i.get(B::SRC2) - kFirstVector, 1) : nullptr;
  const uint32_t* words = w.execWords();
  uint32_t* to = w.writeVector(i.get(B::VDST), 1);
  for (unsigned l = 0; l < laneCount; ++l) {
    if (!words[l]) continue;
    const double start = before ? loadAs<float>(&before[l]) : part(0);
    const double sum = start + part(isSecond ? 2 : 1) * loadAs<float>(&coordinate[l]);
    // Only the final result is narrowed to a half, and writing it clears the register's upper 16
    // bits. The intermediate sum keeps 32 bits, which the second part reads back through its third
    // source.
    if (isSecond)
      to[l] = toHalf(sum, w.halfRounding(), w.keepsHalfResults()).bits;
    else
      storeAs(&to[l], static_cast<float>(sum));
  }
}

}  // namespace

void addGraphicsOperations(Table& t) {
  t["exp"] = {exportValues};
  t["v_interp_p1_f32"] = {addPart<false>, Floats::Single};
  t["v_interp_p2_f32"] = {addPart<true>, Floats::Single};
  t["v_interp_mov_f32"] = {moveParameter};
  t["v_interp_p1ll_f16"] = {addHalfPart<false>, Floats::Single};
  t["v_interp_p2_f16"] = {addHalfPart<true>, Floats::Double};
}

}  // namespace wave
