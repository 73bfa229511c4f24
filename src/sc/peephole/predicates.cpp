// Float modes, and compares of constants.
#include "sc/peephole/predicates.h"

#include <cmath>

#include "sc/ir/shader_info.h"

namespace sc {

// ---- float modes ----

bool RequiresIeee(const SCInst* inst) {
  // The answer is one for the whole shader; the instruction only leads to it and must therefore
  // stand in a block.
  return inst->block->cfg->compiler->shaderInfo->RequireIEEECompliance();
}

bool AllowDenorm(const SCInstVectorAlu* inst) {
  return DenormModifierTraits::replaceability[DENORM_KEEP_KEEP][inst->denormMode] || !RequiresIeee(inst);
}

namespace {

// Extremes, selections and copies hand on one of these sources as it is; the rest have none.
struct HandedOn {
  // From first up to, but not including, end; equal numbers mean that there are none.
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
      // Source 0 is the mask, which never becomes part of the result.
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
    // A root halves the exponent: even the least denormal, 2^-149, gives about 2^-74.5, far above
    // 2^-126, where normal floats begin.
    case op::v_sqrt_f32:
    case op::v_rsq_f32:
    case op::v_mad_f32:
    case op::v_mac_f32:
      return true;
    case op::v_add_f32:
    case op::v_sub_f32:
    case op::v_mul_f32:
    case op::v_fma_f32:
      // Normal operands can give a denormal, as 1.5 * 2^-126 minus 2^-126 gives 2^-127, so here
      // the mode has to rule it out.
      return DenormModifierTraits::dont_care_in[inst->AsSCInstVectorAlu()->denormMode] == DENORM_FLUSH_ANY;
    default:
      return false;
  }
}

// Looks through loops: a phi that is met again has no other values than those that are looked at anyway.
class DenormalSearch {
 public:
  // True means only that a denormal can't be excluded; whatever the search doesn't understand
  // counts as a find.
  bool MayFind(const SourceRead& read) {
    if (read.subLoc() != 0 || read.size() != 4) return true;
    if (read.operand()->IsImmed()) return IsDenormalFloat(static_cast<uint32_t>(read.immed()));
    SCInst* const def = read.operand()->Def();
    if (!def || def->NumDsts() != 1 || def->Dst() != read.operand()) return true;
    auto* const end = seen_.begin() + count_;
    if (std::find(seen_.begin(), end, def) != end) return false;
    // When the array is full the search gives up with the cautious answer, which also bounds the
    // recursion.
    if (count_ == seen_.size()) return true;
    seen_[count_++] = def;
    const SCInstVectorAlu* const alu = def->AsSCInstVectorAlu();
    // An output modifier works on the finished result and could halve a normal value into a
    // denormal, so this comes before the opcode is judged.
    if (alu && (alu->outputModifier != SCOMOD_NONE || alu->dstWidth != 4)) return true;
    if (MakesNoDenormals(def)) return false;
    const HandedOn sources = SourcesHandedOn(def);
    for (uint32_t i = sources.first; i < sources.end; ++i)
      if (MayFind({def, i})) return true;
    // Reached with sources, this means that none of them may be a denormal; without sources
    // nothing is known.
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
  // A NaN fails all three comparisons and so ends up as kUnordered.
  return a < b ? kLess : a > b ? kGreater : a == b ? kEqual : kUnordered;
}

template <class Narrow, class Wide>
Order OrderByWidth(const SCInst* compare, uint64_t a, uint64_t b) {
  // The width of the first input, in bytes, decides for both.
  return compare->GetInputWidth(0) == 8 ? OrderOf<Wide>(compare, a, b) : OrderOf<Narrow>(compare, a, b);
}

}  // namespace

bool EvalCmpInstOnConstants(const SCInst* compare, uint64_t a, uint64_t b) {
  const SCOpcodeType type = compare->Info().inputType;
  // Types other than float and int compare without sign: 0xFFFFFFFF against 1 is kGreater there,
  // but kLess as SCTYPE_INT.
  const Order order = type == SCTYPE_FLOAT ? OrderByWidth<float, double>(compare, a, b)
                      : type == SCTYPE_INT ? OrderByWidth<int32_t, int64_t>(compare, a, b)
                                           : OrderByWidth<uint32_t, uint64_t>(compare, a, b);
  // Each order is one bit. For 3 and 5 it is kLess, 1, and NE holds 1 + 4 + 8 = 13, so the result
  // is true; a NaN gives 8, which NE has and LG, 5, has not.
  return kOrdersOf[compare->cond] & order;
}

}  // namespace sc
