// Arithmetic on the elements of packed values.
#include "sc/brig/arithmetic.h"
#include "sc/brig/packed_elements.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- elements ----

PackedType::PackedType(uint32_t packedType)
    : element(packedType2elementType(packedType)),
      computeType(packedType2baseType(packedType)),
      bits(getBitSize(element)),
      count(getPackedTypeDim(packedType)),
      chunkBits(std::max(bits, 32u)),
      chunks(bits * count / chunkBits) {}

// Elements narrower than 32 bits are cut out of a 32-bit chunk and extended by their sign or with
// zeros. Element 5 of a u8x8 starts at bit 40, which is bit 8 of chunk 1.
AnyOperand GenPackedElement(BrigTranslator& t, const AnyOperand& packed, const PackedType& type, uint32_t i) {
  const uint32_t bit = i * type.bits;
  const uint32_t chunk = bit / type.chunkBits;
  const AnyOperand piece = packed.Piece(chunk * type.chunkBits / 8, type.chunkBits / 8);
  if (type.bits >= 32) return piece;
  const bool isSigned = BrigTranslator::IsSignedType(type.element);
  return t.GenOp(isSigned ? op::v_bfe_i32 : op::v_bfe_u32, piece, bit % 32, type.bits);
}

void PackedValue::Set(uint32_t i, const AnyOperand& element) {
  if (type_.bits >= 32) {
    chunks_[i] = element;
    return;
  }
  // Element 1 of a u8x4 gets a shift of 8 and a mask of 0xFF00. Wide elements have returned above,
  // so 1u is shifted by less than 32.
  const uint32_t shift = i * type_.bits % 32;
  AnyOperand& chunk = chunks_[i * type_.bits / 32];
  const AnyOperand placed = shift ? AnyOperand(t_.GenOp(op::v_lshl_b32, element, shift)) : element;
  const uint32_t mask = ((1u << type_.bits) - 1) << shift;
  // The mask also cuts off what a result has above its element, such as a carry or sign bits. The
  // first element of a chunk clears the rest of it; later ones keep what is there.
  chunk =
      chunk.IsNone() ? t_.GenOp(op::v_and_b32, mask, placed) : t_.GenOp(op::v_bfi_b32, mask, placed, chunk);
}

SCInst* PackedValue::Merge(const AnyOperand& dst) {
  // Elements that were never set end up as zero. The zero has the chunk's size, so that the merged
  // pieces add up to the whole value.
  for (AnyOperand& chunk : chunks_)
    if (chunk.IsNone()) chunk = type_.chunkBits == 64 ? AnyOperand(uint64_t{0}) : AnyOperand(0);
  return t_.GenOpList(dst, op::merge, chunks_, type_.chunks);
}

// ---- arithmetic ----

namespace {

// Narrow products fit into 32 bits.
SCInst* GenNarrowMul(BrigTranslator& t, const AnyOperand& a, const AnyOperand& b, const PackedType& type,
                     bool high) {
  const bool isSigned = BrigTranslator::IsSignedType(type.element);
  // These multiply the low 24 bits of their sources, which is enough for elements of up to 16 bits
  // once they are extended.
  SCInst* product = t.GenOp(isSigned ? op::v_mul_i32_i24 : op::v_mul_u32_u24, a, b);
  if (!high) return product;
  // The high half is what lies above the element's width: for u8, 200 * 200 is 40000, and shifting
  // by 8 gives 156.
  return t.GenOp(isSigned ? op::v_ashr_i32 : op::v_lshr_b32, product, type.bits);
}

// Sums and differences are exact, and may be negative, even of unsigned elements.
SCInst* GenNarrowClamp(BrigTranslator& t, SCInst* value, const PackedType& type, uint32_t opcode) {
  // Only unsigned products need the unsigned clamp: 65535 * 65535 is 0xFFFE0001, which a signed
  // one would take for negative and turn into 0. A u8 difference of 3 - 5 is -2 and needs the
  // signed one to become 0.
  const bool isUnsigned = opcode == BRIG_OPCODE_MUL && !BrigTranslator::IsSignedType(type.element);
  return t.GenOp(isUnsigned ? op::v_med3_u32 : op::v_med3_i32, GetTypeMinValue(type.element), value,
                 GetTypeMaxValue(type.element));
}

// For elements of 32 and 64 bits, whose exact product fits no single register of their size. The
// high half shows whether the low half is the whole result.
SCInst* GenSaturatingMul(BrigTranslator& t, const ArithmeticSources& src, const PackedType& type) {
  const uint32_t size = type.bits / 8;
  const bool isLong = size == 8;
  const AnyOperand zero = GetTypeZeroValue(type.element);
  SCInst* low = GenArithmetic(t, BRIG_OPCODE_MUL, VTemp(size), src, type.element);
  SCInst* high = GenArithmetic(t, BRIG_OPCODE_MULHI, VTemp(size), src, type.element);
  const SCOpcode compare = isLong ? op::v_cmp_u64 : op::v_cmp_u32;
  const AnyOperand max = GetTypeMaxValue(type.element);
  if (!BrigTranslator::IsSignedType(type.element)) {
    // An unsigned product fits exactly when its high half is zero.
    SCInst* fits = t.GenOp(compare, high, zero, SCCMP_EQ);
    return t.GenCndMask(VTemp(size), fits, max, low);
  }
  // A signed product fits when its high half merely repeats the sign of the low half. For s32,
  // 65536 * 32768 has the halves 0 and 0x80000000; the sign gives -1, which differs from 0, so the
  // result is limited.
  SCInst* sign = t.GenOp(isLong ? op::v_ashr_i64 : op::v_ashr_i32, low, type.bits - 1);
  // The high half has the sign of the exact product even when the low half has lost it, so it
  // picks the limit.
  SCInst* isPositive = t.GenOp(isLong ? op::v_cmp_i64 : op::v_cmp_i32, high, zero, SCCMP_GE);
  SCInst* limit = t.GenCndMask(VTemp(size), isPositive, GetTypeMinValue(type.element), max);
  SCInst* overflows = t.GenOp(compare, high, sign, SCCMP_NE);
  return t.GenCndMask(VTemp(size), overflows, low, limit);
}

// Null when the operation has no meaning for the elements.
SCInst* GenElement(BrigTranslator& t, uint32_t opcode, const ArithmeticSources& src, const PackedType& type,
                   bool saturate) {
  const bool isMul = opcode == BRIG_OPCODE_MUL;
  if (isFloatType(type.element) || type.bits >= 32) {
    const bool isSum = opcode == BRIG_OPCODE_ADD || opcode == BRIG_OPCODE_SUB;
    const AnyOperand dst = VTemp(std::max(type.bits / 8, 4u));
    // Saturation matters only for integer sums, differences and products. Other operations ignore
    // it.
    if (!saturate || isFloatType(type.element) || !(isSum || isMul))
      return GenArithmetic(t, opcode, dst, src, type.element);
    return isMul ? GenSaturatingMul(t, src, type)
                 : GenAddOrSub(t, dst, src[0], src[1], type.element, opcode == BRIG_OPCODE_SUB, true);
  }
  // Narrow elements are computed in 32 bits, and the result isn't cut to their width here. The
  // clamp needs the exact value, and without a clamp PackedValue::Set masks it.
  SCInst* value = isMul || opcode == BRIG_OPCODE_MULHI
                      ? GenNarrowMul(t, src[0], src[1], type, !isMul)
                      : GenArithmetic(t, opcode, VTemp(4), src, type.computeType);
  return saturate && value ? GenNarrowClamp(t, value, type, opcode) : value;
}

// Passing this test isn't enough: GenElement can still return null for an opcode that its element
// type lacks.
bool IsPackedOpcode(uint32_t opcode) {
  switch (opcode) {
    case BRIG_OPCODE_ABS:
    case BRIG_OPCODE_ADD:
    case BRIG_OPCODE_CEIL:
    case BRIG_OPCODE_COPYSIGN:
    case BRIG_OPCODE_DIV:
    case BRIG_OPCODE_FLOOR:
    case BRIG_OPCODE_FRACT:
    case BRIG_OPCODE_MAX:
    case BRIG_OPCODE_MIN:
    case BRIG_OPCODE_MUL:
    case BRIG_OPCODE_MULHI:
    case BRIG_OPCODE_NEG:
    case BRIG_OPCODE_RINT:
    case BRIG_OPCODE_SQRT:
    case BRIG_OPCODE_SUB:
    case BRIG_OPCODE_TRUNC:
      return true;
    default:
      return false;
  }
}

}  // namespace

void BrigTranslator::GenPackedOperation(InstMod inst) {
  const uint32_t pack = inst.pack();
  if (!IsPackedOpcode(inst.opcode()) || !isPackedType(inst.type()) || !pack2str(pack))
    return UnsupportedType(inst);
  const PackedType type(inst.type());
  const uint32_t sources = isBinPacking(pack) ? 2 : 1;
  AnyOperand packed[2];
  ArithmeticSources elements;
  bool isEach = false;  // else one element is computed
  for (uint32_t i = 0; i < sources; ++i) {
    packed[i] = GenBrigOperand(inst, i + 1);
    // Each source has its own letter. One 'p' is enough to compute every element; if none has it,
    // only element 0 is computed.
    if (getPackingControl(i, pack) == 'p') isEach = true;
  }
  // Has to exist before the elements are computed, since their instructions are generated under
  // this rounding.
  const BrigRoundScope rounding(*this, inst.modifier().round());
  PackedValue result(*this, type);
  for (uint32_t i = 0; i < (isEach ? type.count : 1); ++i) {
    // A source without 'p' is read just once, and its element 0 serves all results: with "ps" they
    // are a0 + b0, a1 + b0 and so on.
    for (uint32_t j = 0; j < sources; ++j)
      if (i == 0 || getPackingControl(j, pack) == 'p')
        elements[j] = GenPackedElement(*this, packed[j], type, i);
    SCInst* element = GenElement(*this, inst.opcode(), elements, type, isSatPacking(pack));
    if (!element) return UnsupportedType(inst);
    result.Set(i, element);
  }
  result.Merge(GenBrigOperand(inst, 0));
}

}  // namespace sc
