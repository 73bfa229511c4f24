// Exports, and inputs that come out of those of a triangle's corners.
#include "lanes.h"

namespace wave {

namespace {

using B = hx5_field;

void exportValues(Wave& w, const Instruction& i) {
  if (!w.exports.empty() && w.exports.back().isLast && i.get(B::TARGET) < 12)
    throw Trouble("comes behind the last export");
  Export result{i.get(B::TARGET), i.get(B::EN), i.get(B::COMPR) != 0, i.get(B::DONE) != 0, w.exec(), {}};
  constexpr B sources[] = {B::VSRC0, B::VSRC1, B::VSRC2, B::VSRC3};
  for (unsigned c = 0; c < 4; ++c) {
    const bool isRead = result.packed ? c < 2 && result.channels >> 2 * c & 3 : result.channels >> c & 1;
    if (isRead) std::copy_n(w.readVector(i.get(sources[c]), 1), laneCount, result.values[c].begin());
  }
  if (i.get(B::VM)) w.validLanes = w.exec();
  w.exports.push_back(result);
}

// The parameters of the channel that the instruction names.
const std::array<float, 3>& parametersOf(Wave& w, const Instruction& i) {
  if (!w.triangle) throw Trouble("has no triangle");
  if (i.raw.encoding->id != hx5_enc::VINTRP) throw Trouble("has a long form, which the executor lacks");
  if (w.readScalar(M0) != w.triangle->id) throw Trouble("finds no triangle by M0");
  const size_t place = 4 * i.get(B::ATTR) + i.get(B::CHAN);
  if (place >= w.triangle->parameters.size()) throw Trouble("reads an input that isn't there");
  return w.triangle->parameters[place];
}

template <class F>
void interpolate(Wave& w, const Instruction& i, F f) {
  const uint32_t* words = w.execWords();
  uint32_t* to = w.writeVector(i.get(B::VDST), 1);
  for (unsigned l = 0; l < laneCount; ++l) {
    if (!words[l]) continue;
    const float value = f(l);
    storeAs(&to[l], value);
  }
}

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
  constexpr unsigned places[] = {1, 2, 0};
  const unsigned which = i.get(B::VSRC0);
  if (which > 2) throw Trouble("names no corner");
  const float value = parametersOf(w, i)[places[which]];
  interpolate(w, i, [=](unsigned) { return value; });
}

}  // namespace

void addGraphicsOperations(Table& t) {
  t["exp"] = {exportValues};
  t["v_interp_p1_f32"] = {addPart<false>, Floats::Single};
  t["v_interp_p2_f32"] = {addPart<true>, Floats::Single};
  t["v_interp_mov_f32"] = {moveParameter};
}

}  // namespace wave
