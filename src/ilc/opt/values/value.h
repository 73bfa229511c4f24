#pragma once
#include "ilc/ir/inst.h"

// What is known of the channels of values. The unit is a channel: it has its value from the instruction that
// had it first, or it is a constant.
namespace ilc {

struct Value {
  enum Kind : uint8_t { Unseen, Constant, Channel };

  static Value OfBits(uint32_t bits) { return {Constant, 0, bits, nullptr}; }
  static Value Of(IRInst* leader, int channel) { return {Channel, static_cast<uint8_t>(channel), 0, leader}; }
  bool IsConstant() const { return kind == Constant; }
  friend bool operator==(const Value& a, const Value& b) {
    return a.kind == b.kind && a.channel == b.channel && a.bits == b.bits && a.leader == b.leader;
  }
  friend bool operator!=(const Value& a, const Value& b) { return !(a == b); }

  Kind kind;
  uint8_t channel;
  uint32_t bits;
  IRInst* leader;
};

// What an operation reads for one channel.
struct Term {
  static constexpr uint32_t kSign = 0x80000000;

  static Term OfBits(uint32_t bits) { return {Value::OfBits(bits), false, false}; }
  // Of a constant.
  uint32_t Bits() const {
    const uint32_t bits = absolute ? value.bits & ~kSign : value.bits;
    return negate ? bits ^ kSign : bits;
  }
  bool IsPlain() const { return !negate && !absolute; }
  friend bool operator==(const Term& a, const Term& b) {
    return a.value == b.value && a.negate == b.negate && a.absolute == b.absolute;
  }

  Value value;
  bool negate;  // behind `absolute`
  bool absolute;
};

// How one channel is computed.
struct Expression {
  Op op;
  int8_t count;  // of terms
  int8_t shift;
  bool clamp;
  uint8_t rounding;
  uint8_t denormals;
  bool precise;
  Term in[3];
};

}  // namespace ilc
