// Between which numbers the result of an integer operation lies, given the same for its sources.
#include <algorithm>

#include "sc/opt/values/values.h"

namespace sc {
namespace {

constexpr ValueRange kAnyWord = {};
constexpr uint32_t kWordBits = 32;

// A result that may wrap around can be anything.
ValueRange Between(uint64_t lower, uint64_t upper) {
  return upper <= UINT32_MAX ? ValueRange{static_cast<uint32_t>(lower), static_cast<uint32_t>(upper)}
                             : kAnyWord;
}

ValueRange Sum(ValueRange a, ValueRange b) {
  return Between(uint64_t{a.lower} + b.lower, uint64_t{a.upper} + b.upper);
}

ValueRange Difference(ValueRange a, ValueRange b) {
  return a.lower >= b.upper ? Between(a.lower - b.upper, a.upper - b.lower) : kAnyWord;
}

// The operation takes its factors as they are up to `largest`.
ValueRange Product(ValueRange a, ValueRange b, uint32_t largest, uint32_t droppedBits) {
  if (std::max(a.upper, b.upper) > largest) return kAnyWord;
  return Between(uint64_t{a.lower} * b.lower >> droppedBits, uint64_t{a.upper} * b.upper >> droppedBits);
}

ValueRange ShiftedLeft(ValueRange a, ValueRange by) {
  return by.upper < kWordBits ? Between(uint64_t{a.lower} << by.lower, uint64_t{a.upper} << by.upper)
                              : kAnyWord;
}

ValueRange ShiftedRight(ValueRange a, ValueRange by) {
  return by.upper < kWordBits ? Between(a.lower >> by.upper, a.upper >> by.lower) : Between(0, a.upper);
}

// A smaller operand may have any of the bits below the top one of its bound.
ValueRange Either(ValueRange a, ValueRange b) {
  uint32_t bits = a.upper | b.upper;
  for (uint32_t step = 1; step < kWordBits; step *= 2) bits |= bits >> step;
  return {std::max(a.lower, b.lower), bits};
}

ValueRange Field(ValueRange width) { return {0, (1u << std::min(width.upper, kWordBits - 1)) - 1}; }

ValueRange ResultRange(SCOpcode opcode, ValueRange a, ValueRange b, ValueRange c) {
  switch (opcode) {
    case op::v_cndmask_b32:
      return {std::min(b.lower, c.lower), std::max(b.upper, c.upper)};
    case op::v_min_u32:
      return {std::min(a.lower, b.lower), std::min(a.upper, b.upper)};
    case op::v_max_u32:
      return {std::max(a.lower, b.lower), std::max(a.upper, b.upper)};
    case op::s_add_i32:
    case op::v_add_i32:
      return Sum(a, b);
    case op::s_sub_i32:
    case op::v_sub_i32:
      return Difference(a, b);
    case op::s_mul_i32:
    case op::v_mul_lo_i32:
    case op::v_mul_lo_u32:
      return Product(a, b, UINT32_MAX, 0);
    case op::v_mul_u32_u24:
      return Product(a, b, kLargestU24, 0);
    case op::v_mul_i32_i24:
      return Product(a, b, kLargestI24, 0);
    case op::v_mul_hi_u32:
      return Product(a, b, UINT32_MAX, kWordBits);
    case op::v_mul_hi_i32:
      return Product(a, b, INT32_MAX, kWordBits);
    case op::v_mul_hi_u32_u24:
      return Product(a, b, kLargestU24, kWordBits);
    case op::v_mul_hi_i32_i24:
      return Product(a, b, kLargestI24, kWordBits);
    case op::v_lshl_b32:
      return ShiftedLeft(a, b);
    case op::v_lshr_b32:
      return ShiftedRight(a, b);
    case op::v_ashr_i32:
      return a.upper <= INT32_MAX ? ShiftedRight(a, b) : kAnyWord;
    case op::s_and_b32:
    case op::v_and_b32:
      return {0, std::min(a.upper, b.upper)};
    case op::s_or_b32:
    case op::v_or_b32:
      return Either(a, b);
    case op::v_bfe_u32:
      return Field(c);
    default:
      return kAnyWord;
  }
}

// Of what no operation computes. A kernel's inputs in vector registers are its work-item's numbers in the
// group.
ValueRange InputRange(const SCInst* inst) {
  constexpr uint32_t kLargestGroup = 1024;
  if (inst->Is(op::ds_read_u8, op::buffer_load_ubyte, op::flat_load_ubyte)) return {0, UINT8_MAX};
  if (inst->Is(op::ds_read_u16, op::buffer_load_ushort, op::flat_load_ushort)) return {0, UINT16_MAX};
  const bool isNumber =
      inst->Is(op::sys_input) && inst->Dst()->IsVector() && inst->block->cfg->compiler->kernel;
  return isNumber ? ValueRange{0, kLargestGroup - 1} : kAnyWord;
}

}  // namespace

ValueRange ValueTable::RangeOf(const SCInst* inst, uint32_t src) {
  if (!ReadsPlainWord(inst, src)) return kAnyWord;
  const CurrentValue value = InputOf(inst, src).value;
  return value.IsConstant() ? Between(value.bits, value.bits) : value.leader->range;
}

// Only registers of one word get a range, so that no piece of a wider one has any.
void ValueTable::TryEvalBoundary(const SCInst* inst) {
  if (inst->NumDsts() != 1 || !inst->Dst() || inst->Dst()->size != 4 || ModifiesResult(inst)) return;
  ValueNote& prop = PropOf(inst->Dst());
  if (prop.value.leader != &prop) return;
  prop.range = inst->IsAlu()
                   ? ResultRange(inst->Opcode(), RangeOf(inst, 0), RangeOf(inst, 1), RangeOf(inst, 2))
                   : InputRange(inst);
}

}  // namespace sc
