#pragma once
#include "ilc/opt/values/float_range.h"
#include "sc/core/vector.h"

namespace ilc {

// Between which numbers a value lies, both included, when it is read as a signed integer.
struct Range {
  static constexpr int64_t kLeast = INT32_MIN, kMost = INT32_MAX;

  static Range OfNumber(uint32_t bits) { return {static_cast<int32_t>(bits), static_cast<int32_t>(bits)}; }
  // Of `bits` bits, of which the highest is the sign.
  static Range OfSigned(int bits) { return {-(int64_t{1} << (bits - 1)), (int64_t{1} << (bits - 1)) - 1}; }
  static Range OfUnsigned(int bits) { return {0, (int64_t{1} << bits) - 1}; }
  static Range OfTruth() { return {-1, 0}; }

  bool LiesIn(const Range& other) const { return least >= other.least && most <= other.most; }
  bool IsNegative() const { return most < 0; }
  bool MayBeNegative() const { return least < 0; }

  int64_t least = kLeast;
  int64_t most = kMost;
};

// How the channels were computed that had their values first.
class Definitions {
 public:
  Definitions(sc::Arena* arena, uint32_t insts) : bySlot_(arena, 4 * insts), arena_(arena) {}

  // Null for constants, and for what no ordinary operation computed.
  const Expression* Find(const Value& value) const {
    const Definition* definition = Slot(value);
    return definition ? &definition->expression : nullptr;
  }
  Range RangeOf(const Value& value) const;
  Range RangeOf(const Term& term) const { return term.IsPlain() ? RangeOf(term.value) : Range(); }
  FloatRange FloatRangeOf(const Term& term) const;

  void Set(const Value& leader, const Expression& expression);
  void Forget(const Value& leader) { bySlot_[SlotOf(leader)] = nullptr; }

 private:
  struct Definition {
    Expression expression;
    Range range;
    FloatRange floatRange;
  };
  static uint32_t SlotOf(const Value& value);
  const Definition* Slot(const Value& value) const {
    return value.kind == Value::Channel ? bySlot_[SlotOf(value)] : nullptr;
  }
  Range Compute(const Expression& expression) const;
  FloatRange ComputeFloat(const Expression& expression) const;

  sc::Vector<Definition*> bySlot_;
  sc::Arena* const arena_;
};

}  // namespace ilc
