#pragma once
#include <cstdint>

namespace ilc {

// One channel of a literal.
struct Konst {
  enum Kind : uint32_t {
    None,   // the channel holds nothing
    Named,  // a value that the driver supplies: a code in the low half, its argument in the high one
    Float,  // the bits of a float
    Integer
  };

  Kind kind = None;
  uint32_t value = 0;

  static Konst OfFloat(float number);
  static constexpr Konst OfInt(int32_t number) { return {Integer, static_cast<uint32_t>(number)}; }
  static constexpr Konst OfName(uint16_t code, uint16_t argument) {
    return {Named, code | static_cast<uint32_t>(argument) << 16};
  }
  // The compiler knows its bits.
  constexpr bool IsDefined() const { return kind >= Float; }
  friend constexpr bool operator==(Konst a, Konst b) { return a.kind == b.kind && a.value == b.value; }
  friend constexpr bool operator!=(Konst a, Konst b) { return !(a == b); }
};

// The 32 bits of a channel, as an integer or a float.
struct NumberRep {
  uint32_t bits = 0;

  float AsFloat() const;
  int32_t AsInt() const { return static_cast<int32_t>(bits); }
  static NumberRep OfFloat(float number);
};

// What is known of four channels.
struct ChannelNumberReps {
  NumberRep value[4];
  bool known[4] = {};
};

}  // namespace ilc
