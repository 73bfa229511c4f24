/*
 * Keeps the constants a program defines and works out what a source operand reads from them.
 * Booleans, integers and floats are stored by register number, and elements of constant buffers by
 * buffer and index with a mask of known components. What isn't found here is looked up in others_,
 * if there is one, so an entry here hides the one there.
 */
#include "ilc/kivil/constants.h"

#include <cmath>
#include <cstring>

namespace ilc::kivil {

bool Constants::define(const Statement& definition) {
  const Destination& constant = definition.destinations[0];
  if (definition.opcode == il_defb) {
    const bool value = definition.values[0] != 0;
    // emplace keeps an entry that exists, so the first definition stays. The result is false when
    // a second one differs from it.
    return bools_.emplace(constant.number(), value).first->second == value;
  }
  Vector value;
  std::copy(definition.values.begin(), definition.values.end(), value.begin());
  if (constant.file == RegisterFile::FloatConst)
    return floats_.emplace(constant.number(), value).first->second == value;
  // Other register files are accepted without being stored.
  return constant.file != RegisterFile::IntConst ||
         ints_.emplace(constant.number(), value).first->second == value;
}

std::optional<bool> Constants::findBool(int32_t number) const {
  const auto found = bools_.find(number);
  if (found != bools_.end()) return found->second;
  return others_ ? others_->findBool(number) : std::nullopt;
}

const Constants::Vector* Constants::findInt(int32_t number) const {
  const auto found = ints_.find(number);
  if (found != ints_.end()) return &found->second;
  return others_ ? others_->findInt(number) : nullptr;
}

const Constants::Vector* Constants::findFloats(int32_t number) const {
  const auto found = floats_.find(number);
  if (found != floats_.end()) return &found->second;
  return others_ ? others_->findFloats(number) : nullptr;
}

void Constants::setComponent(int32_t buffer, uint32_t index, uint32_t component, uint32_t value) {
  Element& element = elements_[{buffer, index}];
  // The first value of a component stays, and later ones are ignored.
  if (element.known >> component & 1) return;
  element.known |= 1u << component;
  element.value[component] = value;
}

const Constants::Element* Constants::findElement(int32_t buffer, uint32_t index) const {
  const auto found = elements_.find({buffer, index});
  // An element is found whole, even if some of its components aren't known here. The others aren't
  // asked for the missing ones.
  if (found != elements_.end()) return &found->second;
  return others_ ? others_->findElement(buffer, index) : nullptr;
}

bool Constants::isUnbound(int32_t resource) const {
  const auto number = static_cast<uint32_t>(resource);
  // A negative number becomes a huge one and fails the range test. Resource 37 is bit 5 of word 1.
  if (number < 32 * unbound_.size() && unbound_[number / 32] >> number % 32 & 1) return true;
  return others_ && others_->isUnbound(resource);
}

std::optional<std::array<float, 4>> Constants::findFloat(const Source& source) const {
  const Vector* found = findFloats(source.number());
  const bool isIndexed = source.hasSecond || source.index.base != Index::Base::None;
  if (source.file != RegisterFile::FloatConst || !found || isIndexed) return {};
  // The selectors index this array: the constant's four components, then fixed 0 and 1.
  float components[6] = {0, 0, 0, 0, 0, 1};
  std::memcpy(components, found->data(), sizeof *found);

  std::array<float, 4> result;
  for (int channel = 0; channel < 4; ++channel) {
    if (source.select[channel] > Source::One) return {};
    float value = components[source.select[channel]];
    // The order of these steps counts: 0.75 with bias and timesTwo becomes 0.25 and then 0.5.
    if (source.invert) value = 1 - value;
    if (source.bias) value -= 0.5f;
    if (source.timesTwo) value *= 2;
    if (source.sign) value = value > 0 ? 1.0f : value < 0 ? -1.0f : 0.0f;
    result[channel] = value;
  }
  if (source.divideBy > 3) return {};
  // Copied before the loop, from a channel already selected and modified. A divideBy of 2 divides
  // channels 0 and 1 by channel 2.
  const float divisor = source.divideBy == 0 ? 1 : result[source.divideBy];
  for (int channel = 0; channel < 4; ++channel) {
    float& value = result[channel];
    if (channel < source.divideBy) value /= divisor;
    if (source.absolute) value = std::fabs(value);
    // Comes after the absolute value, so both together give a value that isn't positive.
    if (source.negate >> channel & 1) value = -value;
    // A NaN fails the comparison and becomes 0.
    if (source.clamp) value = value > 0 ? std::min(value, 1.0f) : 0;
  }
  return result;
}

}  // namespace ilc::kivil
