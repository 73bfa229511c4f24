// Ranges of values, float modes, and compares of constants.
#include "sc/peephole/predicates.h"

#include <cmath>

#include "sc/ir/shader_info.h"

namespace sc {

// ---- ranges ----

namespace {

// How many low bits tell a dword, as an unsigned and as a signed number.
struct Width {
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
  return {length(value), length(value ^ ShiftRightSigned(value, 31)) + 1};
}

Width Wider(const Width& a, const Width& b) {
  return {std::max(a.asUnsigned, b.asUnsigned), std::max(a.asSigned, b.asSigned)};
}

uint32_t Less(uint32_t bits, uint32_t dropped) { return bits > dropped ? bits - dropped : 0; }

Width WidthOfResult(SCInst* inst, uint32_t depth);

Width WidthOf(const SourceRead& read, uint32_t depth) {
  constexpr uint32_t kDeepest = 5;
  const SCInstVectorAlu* alu = read.inst->AsSCInstVectorAlu();
  if (alu && (alu->GetSrcNegate(read.src) || alu->GetSrcAbsVal(read.src))) return Width::Unknown();
  if (alu && read.size() < 4)
    return alu->GetSrcExtend(read.src) == SCEXTEND_SIGN   ? Width::Signed(8u * read.size())
           : alu->GetSrcExtend(read.src) == SCEXTEND_ZERO ? Width::Unsigned(8u * read.size())
                                                          : Width::Unknown();
  if (read.operand()->IsImmed()) return WidthOfConstant(static_cast<uint32_t>(read.immed()));
  SCInst* def = read.operand()->Def();
  const bool isWholeResult = def && def->Dst() == read.operand() && read.subLoc() == 0 && read.size() == 4;
  return isWholeResult && depth < kDeepest ? WidthOfResult(def, depth + 1) : Width::Unknown();
}

// The amount of a shift or the width of an extract; `otherwise` when it is no constant.
uint32_t AmountOf(const SCInst* inst, uint32_t src, uint32_t otherwise) {
  return inst->SrcIsImmed(src) ? static_cast<uint32_t>(inst->GetSrcImmed(src) % 32) : otherwise;
}

Width WidthOfShiftRight(SCInst* inst, uint32_t value, bool isArithmetic, uint32_t depth) {
  const Width before = WidthOf({inst, value}, depth);
  const uint32_t amount = AmountOf(inst, 1 - value, 0);
  if (!isArithmetic) return Width::Unsigned(Less(before.asUnsigned, amount));
  return {before.asUnsigned < 32 ? Less(before.asUnsigned, amount) : 32,
          Less(before.asSigned - 1, amount) + 1};
}

Width WidthOfResult(SCInst* inst, uint32_t depth) {
  const auto source = [&](uint32_t i) { return WidthOf({inst, i}, depth); };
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
      return Width::Signed(std::max(1u, std::min(AmountOf(inst, 2, 32), source(0).asSigned)));
    default:
      return Width::Unknown();
  }
}

}  // namespace

bool OperandIsZeroExtended(const SourceRead& read, uint32_t bits) {
  return WidthOf(read, 0).asUnsigned <= bits;
}
bool OperandIsSignExtended(const SourceRead& read, uint32_t bits) {
  return WidthOf(read, 0).asSigned <= bits;
}

// ---- float modes ----

bool RequiresIeee(const SCInst* inst) {
  return inst->block->cfg->compiler->shaderInfo->RequireIEEECompliance();
}

bool AllowDenorm(const SCInstVectorAlu* inst) {
  return DenormModifierTraits::replaceability[DENORM_KEEP_KEEP][inst->denormMode] || !RequiresIeee(inst);
}

namespace {

// Extremes, selections and copies hand on one of these sources as it is; the rest have none.
struct HandedOn {
  uint32_t first, end;
};
HandedOn SourcesHandedOn(const SCInst* inst) {
  switch (inst->Opcode()) {
    case op::phi:
    case op::v_mov_b32:
    case op::s_mov_b32:
    case op::v_max_f32:
    case op::v_min_f32:
    case op::v_max3_f32:
    case op::v_min3_f32:
    case op::v_med3_f32:
    case op::v_max_legacy_f32:
    case op::v_min_legacy_f32:
      return {0, inst->NumSrcs()};
    case op::v_cndmask_b32:
      return {1, 3};
    default:
      return {0, 0};
  }
}

bool MakesNoDenormals(const SCInst* inst) {
  switch (inst->Opcode()) {
    case op::v_cvt_f32_i32:
    case op::v_cvt_f32_u32:
    case op::v_ceil_f32:
    case op::v_floor_f32:
    case op::v_rndne_f32:
    case op::v_trunc_f32:
    case op::v_sqrt_f32:
    case op::v_rsq_f32:
    case op::v_mad_f32:
    case op::v_mac_f32:
      return true;
    case op::v_add_f32:
    case op::v_sub_f32:
    case op::v_mul_f32:
    case op::v_fma_f32:
      return DenormModifierTraits::dont_care_in[inst->AsSCInstVectorAlu()->denormMode] == DENORM_FLUSH_ANY;
    default:
      return false;
  }
}

// Looks through loops: a phi that is met again has no other values than those that are looked at anyway.
class DenormalSearch {
 public:
  bool MayFind(const SourceRead& read) {
    if (read.subLoc() != 0 || read.size() != 4) return true;
    if (read.operand()->IsImmed()) return IsDenormalFloat(static_cast<uint32_t>(read.immed()));
    SCInst* const def = read.operand()->Def();
    if (!def || def->NumDsts() != 1 || def->Dst() != read.operand()) return true;
    auto* const end = seen_.begin() + count_;
    if (std::find(seen_.begin(), end, def) != end) return false;
    if (count_ == seen_.size()) return true;
    seen_[count_++] = def;
    const SCInstVectorAlu* const alu = def->AsSCInstVectorAlu();
    if (alu && (alu->outputModifier != SCOMOD_NONE || alu->dstWidth != 4)) return true;
    if (MakesNoDenormals(def)) return false;
    const HandedOn sources = SourcesHandedOn(def);
    for (uint32_t i = sources.first; i < sources.end; ++i)
      if (MayFind({def, i})) return true;
    return sources.first == sources.end;
  }

 private:
  std::array<const SCInst*, 12> seen_ = {};
  size_t count_ = 0;
};

}  // namespace

bool HasNoDenormals(const SourceRead& read) { return !DenormalSearch().MayFind(read); }

bool MayFlushInputs(const SCInst* compare) {
  return compare->block->cfg->compiler->target->IsDenormModeSupported(compare->Opcode()) &&
         DenormModifierTraits::compatibility[DENORM_ANY_FLUSH][compare->AsSCInstVectorAlu()->denormMode] >= 0;
}

// ---- compares ----

namespace {

// How two values may stand to each other.
enum Order : uint8_t { kLess = 1, kEqual = 2, kGreater = 4, kUnordered = 8 };

// By condition, the orders for which it holds.
constexpr uint8_t kOrdersOf[] = {
    0,                               // F
    kEqual,                          // EQ
    kLess | kGreater | kUnordered,   // NE
    kGreater,                        // GT
    kGreater | kEqual,               // GE
    kLess,                           // LT
    kLess | kEqual,                  // LE
    kLess | kGreater,                // LG
    kLess | kEqual | kUnordered,     // NGT
    kLess | kUnordered,              // NGE
    kGreater | kEqual | kUnordered,  // NLT
    kGreater | kUnordered,           // NLE
    kEqual | kUnordered,             // NLG
};

template <class T>
Order OrderOf(const SCInst* compare, uint64_t aBits, uint64_t bBits) {
  T a = kcl::loadAs<T>(&aBits), b = kcl::loadAs<T>(&bBits);
  if constexpr (std::is_floating_point_v<T>)
    for (T* value : {&a, &b})
      if (std::fpclassify(*value) == FP_SUBNORMAL && MayFlushInputs(compare)) *value = 0;
  return a < b ? kLess : a > b ? kGreater : a == b ? kEqual : kUnordered;
}

template <class Narrow, class Wide>
Order OrderByWidth(const SCInst* compare, uint64_t a, uint64_t b) {
  return compare->GetInputWidth(0) == 8 ? OrderOf<Wide>(compare, a, b) : OrderOf<Narrow>(compare, a, b);
}

}  // namespace

bool EvalCmpInstOnConstants(const SCInst* compare, uint64_t a, uint64_t b) {
  const SCOpcodeType type = compare->Info().inputType;
  const Order order = type == SCTYPE_FLOAT ? OrderByWidth<float, double>(compare, a, b)
                      : type == SCTYPE_INT ? OrderByWidth<int32_t, int64_t>(compare, a, b)
                                           : OrderByWidth<uint32_t, uint64_t>(compare, a, b);
  return kOrdersOf[compare->cond] & order;
}

}  // namespace sc
