// Makes the arithmetic of addresses cheaper: constants move outwards and into accesses, products become
// narrow.

#include "sc/opt/values/predicates.h"
#include "sc/opt/values/simplify.h"

namespace sc {

// ---- sums with constants ----

// What a source reads, as one addition whose register can be read in another block, too.
std::optional<Simplifier::Sum> Simplifier::AsSum(const SCInst* inst, uint32_t src, const SCBlock* readIn) {
  const SCInst* add = inst->GetSrcDef(src);
  if (!add || !add->Is(op::v_add_i32) || add->Dst() != inst->GetSrcOperand(src) || ModifiesResult(add) ||
      !ReadsPlainWord(inst, src) || !ReadsPlainWord(add, 0) || !ReadsPlainWord(add, 1))
    return std::nullopt;
  const uint32_t base = values_.ConstantOf(add, 0) ? 1 : 0;
  const auto offset = values_.ConstantOf(add, 1 - base);
  const SCOperand* reg = add->GetSrcOperand(base);
  if (!offset || !IsSingleDefOperand(reg) || !HoldsIn(reg, readIn)) return std::nullopt;
  return Sum{add, base, static_cast<uint32_t>(*offset)};
}

// Follows a chain of additions from the reader's first source, while their sum is accepted. The bound keeps a
// long chain with a reader at each link from costing its square.
template <class Accept>
std::optional<Simplifier::Sum> Simplifier::LongestSum(const SCInst* reader, Accept accept) {
  constexpr int kLongestChain = 64;
  Sum sum = {reader, 0, 0};
  for (int links = 0; links < kLongestChain; ++links) {
    std::optional<Sum> next = AsSum(sum.add, sum.base, reader->block);
    if (!next || uint64_t{sum.offset} + next->offset > INT32_MAX) break;
    next->offset += sum.offset;
    if (!accept(*next)) break;
    sum = *next;
  }
  return sum.add != reader ? std::optional(sum) : std::nullopt;
}

// (x + d) * b becomes x * b + d * b: neighbours share the product, and an access may take the constant.
bool Simplifier::TryMakeExplicitMemoryOffset(SCInst* inst) {
  const bool shifts = inst->Is(op::v_lshl_b32);
  if ((!shifts && !IsIntMultiply(inst->Opcode())) || inst == distributed_ || !inst->Dst()->IsVector() ||
      ModifiesResult(inst) || !ReadsPlainWord(inst, 1))
    return false;
  const auto constant = values_.ConstantOf(inst, 1);
  // A narrow multiplication drops the top bits of its factors, and so what a sum carries into them.
  const bool isNarrow = inst->Is(op::v_mul_u32_u24, op::v_mul_i32_i24);
  const uint32_t largest = inst->Is(op::v_mul_u32_u24) ? kLargestU24 : kLargestI24;
  if (!constant || *constant > (isNarrow ? largest : INT32_MAX)) return false;
  const auto sum = LongestSum(inst, [&](const Sum& next) {
    return !isNarrow || values_.RangeOf(next.add, next.base).LiesIn(0, int64_t{largest} - next.offset);
  });
  if (!sum) return false;

  const auto factor = static_cast<uint32_t>(*constant);
  SCBuilder b(compiler_);
  SCInst* product = b.After(inst).vop(inst->Opcode(), SCSource(sum->add, sum->base), factor);
  SCInst* add =
      b.into(inst->Dst(), op::v_add_i32, product, sum->offset * (shifts ? 1u << factor % 32 : factor));
  product->location = add->location = inst->location;
  distributed_ = product;
  inst->RemoveAndDelete();
  return true;
}

// The chip adds the offset without wrapping around, so the rest of the address has to be known to leave room.
void Simplifier::TryFoldDSOffset(SCInst* inst) {
  constexpr uint32_t kLargestOffset = 0xffff;
  auto* access = inst->As<SCInstDataShare>();
  if (access->DoubleReference() || access->IsGWS() || access->Class() == SCInstClass::DataShareSrc2 ||
      access->Is(op::ds_swizzle_b32, op::ds_append, op::ds_consume, op::ds_ordered_count))
    return;
  const auto fits = [&](uint64_t more) { return access->offset0 + more <= kLargestOffset; };

  if (const auto address = values_.ConstantOf(access, 0)) {
    if (!fits(*address)) return;
    access->SetSrcImmed(0, 0u);
    access->offset0 += static_cast<uint32_t>(*address);
    return;
  }
  const auto sum = LongestSum(access, [&](const Sum& next) {
    return fits(next.offset) &&
           values_.RangeOf(next.add, next.base).LiesIn(0, UINT32_MAX - kLargestOffset - 1);
  });
  if (!sum) return;
  access->CopySrcOperand(0, sum->base, sum->add);
  access->offset0 += sum->offset;
}

// ---- products of 24 bits ----

namespace {

bool FitsU24(ValueRange range) { return range.LiesIn(0, kLargestU24); }
bool FitsI24(ValueRange range) { return range.Signed().LiesIn(~int64_t{kLargestI24}, kLargestI24); }

constexpr struct {
  SCOpcode wide;
  SCOpcode narrow;
  bool (*fits)(ValueRange factor);
} kNarrowProducts[] = {
    {op::v_mul_hi_i32, op::v_mul_hi_i32_i24, FitsI24},
    {op::v_mul_hi_u32, op::v_mul_hi_u32_u24, FitsU24},
    {op::v_mul_lo_i32, op::v_mul_i32_i24, FitsI24},
    {op::v_mul_lo_u32, op::v_mul_u32_u24, FitsU24},
};

}  // namespace

void Simplifier::TryConvertToMul24(SCInst* inst) {
  for (const auto& product : kNarrowProducts)
    if (inst->Is(product.wide) && product.fits(values_.RangeOf(inst, 0)) &&
        product.fits(values_.RangeOf(inst, 1)))
      inst->SetOpcode(product.narrow);
}

}  // namespace sc
