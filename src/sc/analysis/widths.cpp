// How many bits a value has, seen from the few operations before it.
#include "sc/analysis/widths.h"

#include <algorithm>

#include "sc/core/compiler.h"
#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

// How many low bits tell a dword, as an unsigned and as a signed number.
struct Width {
  // A value of n unsigned bits has zeros above them, so n + 1 signed bits hold it: 8 give at most
  // 9. Nothing follows the other way, since a negative number has its top bits set.
  Width(uint32_t asUnsigned, uint32_t asSigned)
      : asUnsigned(std::min(asUnsigned, 32u)), asSigned(std::min({asSigned, asUnsigned + 1, 32u})) {}

  static Width Unsigned(uint32_t bits) { return {bits, 32}; }
  static Width Signed(uint32_t bits) { return {32, bits}; }
  static Width Unknown() { return {32, 32}; }

  uint32_t asUnsigned;
  uint32_t asSigned;
};

Width WidthOfConstant(uint32_t value) {
  const auto length = [](uint32_t bits) {
    return bits ? 32u - static_cast<uint32_t>(__builtin_clz(bits)) : 0;
  };
  // A negative number is inverted first, so that its leading ones count as zeros; one more bit
  // holds the sign. 255 gives 8 and 9, 0xffffffff gives 32 and 1.
  return {length(value), length(static_cast<int32_t>(value) < 0 ? ~value : value) + 1};
}

Width Wider(const Width& a, const Width& b) {
  return {std::max(a.asUnsigned, b.asUnsigned), std::max(a.asSigned, b.asSigned)};
}

uint32_t Less(uint32_t bits, uint32_t dropped) { return bits > dropped ? bits - dropped : 0; }

Width WidthOfResult(const SCInst* inst, uint32_t depth);

// Goes from a source to its definition, and WidthOfResult from there to that one's sources.
// `depth` counts the definitions passed; the limit bounds the work, as the paths branch.
Width WidthOf(const SCInst* reader, uint32_t src, uint32_t depth) {
  constexpr uint32_t kDeepest = 5;
  const SCInst::src_desc& read = reader->Srcs()[src];
  const SCInstVectorAlu* alu = reader->AsSCInstVectorAlu();
  // These act on the sign bit of what is read, so the width of the register or constant no longer
  // tells anything.
  if (alu && (alu->GetSrcNegate(src) || alu->GetSrcAbsVal(src))) return Width::Unknown();
  if (alu && read.size < 4)
    return alu->GetSrcExtend(src) == SCEXTEND_SIGN   ? Width::Signed(8u * read.size)
           : alu->GetSrcExtend(src) == SCEXTEND_ZERO ? Width::Unsigned(8u * read.size)
                                                     : Width::Unknown();
  if (read.operand->IsImmed())
    return WidthOfConstant(
        static_cast<uint32_t>(BytesOfImmed(read.operand->Immed(), read.subLoc, read.size)));
  const SCInst* def = read.operand->Def();
  // The rules in WidthOfResult hold for an instruction's first result as a whole, not for a piece
  // of it or a further result.
  const bool isWholeResult = def && def->Dst() == read.operand && read.subLoc == 0 && read.size == 4;
  return isWholeResult && depth < kDeepest ? WidthOfResult(def, depth + 1) : Width::Unknown();
}

// The amount of a shift or the width of an extract; `otherwise` when it is no constant.
uint32_t AmountOf(const SCInst* inst, uint32_t src, uint32_t otherwise) {
  return inst->SrcIsImmed(src) ? static_cast<uint32_t>(inst->GetSrcImmed(src) % 32) : otherwise;
}

// `value` is the index of the shifted source, 0 or 1; the other source is the amount. An unknown
// amount counts as 0, as it may drop nothing.
Width WidthOfShiftRight(const SCInst* inst, uint32_t value, bool isArithmetic, uint32_t depth) {
  const Width before = WidthOf(inst, value, depth);
  const uint32_t amount = AmountOf(inst, 1 - value, 0);
  if (!isArithmetic) return Width::Unsigned(Less(before.asUnsigned, amount));
  // The sign bit stays and the rest shrinks: 16 signed bits shifted by 4 leave 15 - 4 + 1 = 12.
  // Below 32 unsigned bits the top bit is 0, so zeros come in; otherwise ones may, and the
  // unsigned width stays 32.
  return {before.asUnsigned < 32 ? Less(before.asUnsigned, amount) : 32,
          Less(before.asSigned - 1, amount) + 1};
}

// A kernel's inputs in vector registers are its work-item's numbers in the group.
Width WidthOfInput(const SCInst* inst) {
  constexpr uint32_t kBitsOfNumber = 10;
  const bool isNumber = inst->Dst()->IsVector() && inst->block->cfg->compiler->kernel;
  return isNumber ? Width::Unsigned(kBitsOfNumber) : Width::Unknown();
}

Width WidthOfResult(const SCInst* inst, uint32_t depth) {
  const auto source = [&](uint32_t i) { return WidthOf(inst, i, depth); };
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (alu && (alu->clamp || alu->outputModifier != SCOMOD_NONE || alu->dstWidth != 4))
    return Width::Unknown();
  switch (inst->Opcode()) {
    case op::ds_read_u8:
    case op::ds_read_u16:
    case op::buffer_load_ubyte:
    case op::buffer_load_ushort:
    case op::flat_load_ubyte:
    case op::flat_load_ushort:
      return Width::Unsigned(8 * inst->GetMemReadWidth());
    case op::ds_read_i8:
    case op::ds_read_i16:
    case op::buffer_load_sbyte:
    case op::buffer_load_sshort:
    case op::flat_load_sbyte:
    case op::flat_load_sshort:
      return Width::Signed(8 * inst->GetMemReadWidth());
    case op::sys_input:
      return WidthOfInput(inst);
    case op::s_mov_b32:
    case op::v_mov_b32:
      return source(0);
    case op::s_add_i32:
    case op::v_add_i32: {
      const Width wider = Wider(source(0), source(1));
      return {wider.asUnsigned + 1, wider.asSigned + 1};
    }
    case op::s_and_b32:
    case op::v_and_b32: {
      const Width a = source(0), b = source(1);
      // The narrower operand clears the high bits, but the sign reaches as far as in the wider
      // one. An unknown value and 255 give 8 and 32, which the constructor lowers to 8 and 9.
      return {std::min(a.asUnsigned, b.asUnsigned), std::max(a.asSigned, b.asSigned)};
    }
    case op::s_max_i32:
    case op::s_max_u32:
    case op::s_min_i32:
    case op::s_min_u32:
    case op::s_or_b32:
    case op::s_xor_b32:
    case op::v_max_i32:
    case op::v_max_u32:
    case op::v_min_i32:
    case op::v_min_u32:
    case op::v_or_b32:
    case op::v_xor_b32:
      return Wider(source(0), source(1));
    case op::v_cndmask_b32:
      return Wider(source(1), source(2));
    case op::s_lshl_b32:
    case op::v_lshl_b32: {
      const uint32_t amount = AmountOf(inst, 1, 32);
      return {source(0).asUnsigned + amount, source(0).asSigned + amount};
    }
    case op::v_mad_u32_u24: {
      // Factors of 10 and 6 bits have a product of up to 16 bits, and adding 12 bits to it may
      // carry, which makes 17.
      const uint32_t product = source(0).asUnsigned + source(1).asUnsigned;
      return Width::Unsigned(std::max(product, source(2).asUnsigned) + 1);
    }
    case op::s_lshr_b32:
    case op::v_lshr_b32:
    case op::v_lshrrev_b32:
      return WidthOfShiftRight(inst, inst->Is(op::v_lshrrev_b32), false, depth);
    case op::s_ashr_i32:
    case op::v_ashr_i32:
    case op::v_ashrrev_i32:
      return WidthOfShiftRight(inst, inst->Is(op::v_ashrrev_i32), true, depth);
    case op::v_bfe_u32:
      return Width::Unsigned(std::min(AmountOf(inst, 2, 32), source(0).asUnsigned));
    case op::v_bfe_i32:
      // An extract of 0 bits still counts as one signed bit, because WidthOfShiftRight subtracts 1
      // from this width and would wrap around at 0.
      return Width::Signed(std::max(1u, std::min(AmountOf(inst, 2, 32), source(0).asSigned)));
    default:
      return Width::Unknown();
  }
}

}  // namespace

// False means that no proof was found, not that higher bits are set.
bool IsZeroExtended(const SCInst* reader, uint32_t src, uint32_t bits) {
  return WidthOf(reader, src, 0).asUnsigned <= bits;
}
// An unsigned byte load needs 9 signed bits, so it fails here for 8: the top bit of 255 would
// count as a sign.
bool IsSignExtended(const SCInst* reader, uint32_t src, uint32_t bits) {
  return WidthOf(reader, src, 0).asSigned <= bits;
}

}  // namespace sc
