// The scalar unit's operations, each with the condition code that it leaves.
#include "sc/opt/eval/alu_in.h"

namespace sc::eval {

namespace {

// Most operations exist for 32 and for 64 bits, and are written once for both.
uint32_t InputBits(const AluIn& in) { return 8 * in.Info().inputWidths[0]; }
uint32_t OutputBits(const AluIn& in) { return 8 * in.Info().outputWidth; }

// A result that leaves the condition code alone, and one that sets it unless it is zero.
AluOut Untested(const AluIn& in, uint64_t result) { return Value(result & LowBits(OutputBits(in))); }
// The result is cut to the output's width before the test. Otherwise s_not_b32 of 0xffffffff would
// leave ones in the upper half, and its zero would set the condition code.
AluOut Tested(const AluIn& in, uint64_t result) {
  result &= LowBits(OutputBits(in));
  return {result, result != 0};
}

// Signed overflow shows when the low 32 bits, read as a signed number, differ from the exact sum:
// 0x7fffffff + 1 is 2147483648 but reads back as -2147483648.
AluOut WithOverflow(int64_t exact) { return {static_cast<uint32_t>(exact), exact != SignExtend(exact, 32)}; }
// One test serves carry and borrow, because a difference below zero wraps to a huge 64-bit number:
// 0 - 1 exceeds UINT32_MAX and leaves 0xffffffff.
AluOut WithCarry(uint64_t exact) { return {static_cast<uint32_t>(exact), exact > UINT32_MAX}; }
// The condition code tells whether the first source was chosen. The comparisons below are strict,
// so equal sources leave it clear.
AluOut FirstIf(const AluIn& in, bool condition) { return {in.U32(condition ? 0 : 1), condition}; }

Outcome EvalArithmetic(const AluIn& in) {
  switch (in.opcode) {
    case op::s_add_i32:
      return WithOverflow(int64_t{in.I32(0)} + in.I32(1));
    case op::s_sub_i32:
      return WithOverflow(int64_t{in.I32(0)} - in.I32(1));
    case op::s_addc_u32:
      return WithCarry(uint64_t{in.U32(0)} + in.U32(1) + in.carryIn);
    case op::s_subb_u32:
      return WithCarry(uint64_t{in.U32(0)} - in.U32(1) - in.carryIn);
    case op::s_min_i32:
      return FirstIf(in, in.I32(0) < in.I32(1));
    case op::s_min_u32:
      return FirstIf(in, in.U32(0) < in.U32(1));
    case op::s_max_i32:
      return FirstIf(in, in.I32(0) > in.I32(1));
    case op::s_max_u32:
      return FirstIf(in, in.U32(0) > in.U32(1));
    case op::s_mul_i32:
      // The low 32 bits of a product are the same for signed and unsigned factors, and unsigned
      // ones may wrap without undefined behaviour.
      return Untested(in, in.U32(0) * in.U32(1));
    case op::s_div_i32:
      return Untested(in, Divide(in.I32(0), in.I32(1)));
    case op::s_div_u32:
      return Untested(in, Divide(in.U32(0), in.U32(1)));
    case op::s_mod_i32:
      return Untested(in, Remainder(in.I32(0), in.I32(1)));
    case op::s_mod_u32:
      return Untested(in, Remainder(in.U32(0), in.U32(1)));
    default:
      return {};
  }
}

Outcome EvalLogic(const AluIn& in) {
  const uint64_t x = in.src[0], y = in.src[1];
  switch (in.opcode) {
    case op::s_not_b32:
    case op::s_not_b64:
      return Tested(in, ~x);
    case op::s_and_b32:
    case op::s_and_b64:
      return Tested(in, x & y);
    case op::s_or_b32:
    case op::s_or_b64:
      return Tested(in, x | y);
    case op::s_xor_b32:
    case op::s_xor_b64:
      return Tested(in, x ^ y);
    case op::s_andn2_b32:
    case op::s_andn2_b64:
      return Tested(in, x & ~y);
    case op::s_orn2_b32:
    case op::s_orn2_b64:
      return Tested(in, x | ~y);
    case op::s_nand_b32:
    case op::s_nand_b64:
      return Tested(in, ~(x & y));
    case op::s_nor_b32:
    case op::s_nor_b64:
      return Tested(in, ~(x | y));
    case op::s_xnor_b32:
    case op::s_xnor_b64:
      return Tested(in, ~(x ^ y));
    default:
      return {};
  }
}

// Each group of four bits is filled if it has a one.
uint64_t WholeQuads(uint64_t lanes) {
  constexpr uint64_t kFirstOfEachQuad = 0x1111111111111111;
  // The shifts gather each group into its lowest bit; the mask then drops what leaked in from the
  // group above, and the product spreads the bit over the four. From 0x20 come 0x3c, 0x10 and at
  // last 0xf0.
  return ((lanes | lanes >> 1 | lanes >> 2 | lanes >> 3) & kFirstOfEachQuad) * 0xf;
}

Outcome EvalShiftsAndFields(const AluIn& in) {
  const uint32_t width = OutputBits(in);
  const uint64_t x = in.src[0] & LowBits(width);
  // The modulo runs before the switch, so the output's width must not be zero for an opcode that
  // gets this far, even one that isn't listed here.
  const uint32_t shift = in.U32(1) % width;
  // The field opcodes pack both numbers into the second source, the offset at the bottom and the
  // size from bit 16. Seven bits leave room for a size of 64. With 0x80004, eight bits from bit 4
  // are taken, so 0xabcd gives 0xbc.
  const uint32_t fieldSize = in.U32(1) >> 16 & 0x7f;
  switch (in.opcode) {
    case op::s_lshl_b32:
    case op::s_lshl_b64:
      return Tested(in, x << shift);
    case op::s_lshr_b32:
    case op::s_lshr_b64:
      return Tested(in, x >> shift);
    case op::s_ashr_i32:
    case op::s_ashr_i64:
      // The mask above removed any sign beyond the width, so it is restored before the shift:
      // 0x80000000 by 4 gives 0xf8000000 in 32 bits.
      return Tested(in, SignExtend(x, width) >> shift);
    case op::s_bfe_u32:
    case op::s_bfe_u64:
      return Tested(in, ExtractField(x, shift, fieldSize, width, false));
    case op::s_bfe_i32:
    case op::s_bfe_i64:
      return Tested(in, ExtractField(x, shift, fieldSize, width, true));
    case op::s_bfm_b32:
    case op::s_bfm_b64:
      return Untested(in, FieldMask(x, shift, width));
    case op::s_sext_i32_i8:
    case op::s_sext_i32_i16:
      // The sign sits at the top of the narrow input, not of the output: a byte of 0x80 becomes
      // 0xffffff80.
      return Untested(in, SignExtend(x, InputBits(in)));
    case op::s_brev_b32:
    case op::s_brev_b64:
      return Untested(in, ReverseBits(x, width));
    case op::s_wqm_b32:
    case op::s_wqm_b64:
      return Tested(in, WholeQuads(x));
    default:
      return {};
  }
}

Outcome EvalSearches(const AluIn& in) {
  // The input's width counts here, since the result is a number of bits or a position whatever the
  // source's size.
  const uint32_t width = InputBits(in);
  // Flipping only the bits within the width keeps the upper half of a 32-bit source from being
  // counted as 32 more zeros.
  const uint64_t ones = in.src[0] & LowBits(width), zeros = ones ^ LowBits(width);
  switch (in.opcode) {
    case op::s_bcnt0_i32_b32:
    case op::s_bcnt0_i32_b64:
      return Tested(in, CountOnes(zeros));
    case op::s_bcnt1_i32_b32:
    case op::s_bcnt1_i32_b64:
      return Tested(in, CountOnes(ones));
    case op::s_ff0_i32_b32:
    case op::s_ff0_i32_b64:
      // Unlike the two counts above, the searches leave the condition code alone.
      return Value(FirstOneFromBottom(zeros));
    case op::s_ff1_i32_b32:
    case op::s_ff1_i32_b64:
      return Value(FirstOneFromBottom(ones));
    case op::s_flbit_i32_b32:
    case op::s_flbit_i32_b64:
      return Value(FirstOneFromTop(ones, width));
    case op::s_flbit_i32:
    case op::s_flbit_i32_i64:
      return Value(FirstUnlikeSign(ones, width));
    default:
      return {};
  }
}

}  // namespace

Outcome EvalScalarOp(const AluIn& in) {
  // The four evaluators share no opcode, so their order doesn't affect the result.
  return FirstOf(in, EvalArithmetic, EvalLogic, EvalShiftsAndFields, EvalSearches);
}

}  // namespace sc::eval
