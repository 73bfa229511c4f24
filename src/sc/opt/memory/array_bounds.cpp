// Marks the accesses to private memory whose address can't lead out of it, so that nobody has to compare it
// with the end.
#include <algorithm>

#include "sc/core/compiler.h"
#include "sc/ir/inst_classes.h"
#include "sc/ir/shader_info.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/induction_vars.h"

namespace sc {
namespace {

constexpr uint64_t kUnknown = UINT32_MAX;

// How often a loop goes on that counts down to 0 in its header; 0 when nothing is known.
uint64_t CountTrips(const WhileLoop* loop) {
  const SCInst* test = loop->header->GetCFInst();
  if (!test || !test->Is(op::if_wv_u32, op::if_wv_i32) || test->cond != SCCMP_GT || !test->SrcIsImmed(1) ||
      test->GetSrcImmed(1) != 0)
    return 0;
  const SCInst* counter = OriginDefOf(test, 0);
  if (!IsHeaderPhi(counter, loop) || !ConstantOf(counter, kEntryEdge)) return 0;
  const SCInst* next = OriginDefOf(counter, kBackEdge);
  if (!next || OriginDefOf(next, 0) != counter || !ConstantOf(next, 1)) return 0;
  const auto step = static_cast<int32_t>(next->Is(op::s_sub_i32)   ? *ConstantOf(next, 1)
                                         : next->Is(op::s_add_i32) ? 0 - *ConstantOf(next, 1)
                                                                   : 0);
  const auto start = static_cast<int32_t>(*ConstantOf(counter, kEntryEdge));
  if (step <= 0 || start <= 0 || (test->Is(op::if_wv_u32) && start % step != 0)) return 0;
  return (static_cast<uint64_t>(start) + static_cast<uint64_t>(step) - 1) / static_cast<uint64_t>(step);
}

// The largest value that a source may have, as a number without a sign.
uint64_t LargestOf(const SCInst* reader, uint32_t src, uint32_t depth = 0);

uint64_t LargestOfPhi(const SCInst* phi, const SCInst* reader, uint32_t depth) {
  if (phi->block->IsFuncEntry()) return kUnknown;
  if (phi->block->IsLoopHeader()) {
    const std::optional<InductionVariable> counter = FindInductionVariable(const_cast<SCInst*>(phi));
    const WhileLoop* loop = phi->block->region->AsWhileLoop();
    const uint64_t trips = CountTrips(loop);
    if (!counter || counter->IsFloat() || counter->Subtracts() || trips == 0) return kUnknown;
    const std::optional<uint32_t> step = ConstantOf(counter->update, counter->stepSrc);
    // The header and what follows the loop also see the value with which it ends.
    const bool seesLast = reader->block == loop->header || !IsInLoop(reader->block, loop);
    return step ? LargestOf(phi, kEntryEdge, depth) + (seesLast ? trips : trips - 1) * *step : kUnknown;
  }
  if (phi->NumSrcs() > 2) return kUnknown;
  uint64_t largest = 0;
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) largest = std::max(largest, LargestOf(phi, i, depth));
  return largest;
}

// x - x / n * n, where the quotient is the upper half of a product: the largest rest, or kUnknown.
uint64_t LargestRest(const SCInst* difference) {
  const SCInst* product = OriginDefOf(difference, 1);
  if (!product || !product->Is(op::v_mul_lo_u32, op::v_mul_lo_i32, op::v_mul_u32_u24, op::s_mul_i32))
    return kUnknown;
  const std::optional<uint32_t> n = ConstantOf(product, 1);
  const SCInst* quotient = OriginDefOf(product, 0);
  uint32_t shift = 0;
  if (quotient && quotient->Is(op::v_lshr_b32, op::s_lshr_b32)) {
    const std::optional<uint32_t> amount = ConstantOf(quotient, 1);
    if (!amount || *amount >= 32) return kUnknown;
    shift = *amount;
    quotient = OriginDefOf(quotient, 0);
  }
  if (!n || *n == 0 || !quotient || !quotient->Is(op::v_mul_hi_u32)) return kUnknown;
  const std::optional<uint32_t> factor = ConstantOf(quotient, 1);
  const SCInst::src_desc divided = OriginOf(quotient, 0), whole = OriginOf(difference, 0);
  if (!factor || divided.operand != whole.operand || divided.subLoc != whole.subLoc) return kUnknown;
  // The factor is 2^(32 + shift) / n, rounded up by so little that no quotient is too large.
  const uint64_t excess = uint64_t{*factor} * *n - (uint64_t{1} << (32 + shift));
  return excess <= uint64_t{1} << shift ? *n - 1 : kUnknown;
}

uint64_t LargestResultOf(const SCInst* inst, const SCInst* reader, uint32_t depth) {
  const auto of = [&](uint32_t src) { return LargestOf(inst, src, depth); };
  const auto amount = [&] { return inst->GetSrcImmed(1) & 31; };
  switch (inst->Opcode()) {
    case op::phi:
      return LargestOfPhi(inst, reader, depth);
    case op::v_mov_b32:
    case op::s_mov_b32:
    case op::v_readfirstlane_b32:
      return of(0);
    case op::v_cndmask_b32:
      return std::max(of(1), of(2));
    case op::v_and_b32:
    case op::s_and_b32:
    case op::v_min_u32:
    case op::s_min_u32:
      return std::min(of(0), of(1));
    case op::v_add_i32:
    case op::s_add_i32:
      return of(0) + of(1);
    case op::v_sub_i32:
    case op::s_sub_i32:
      return LargestRest(inst);
    case op::v_lshl_b32:
    case op::s_lshl_b32:
      return inst->SrcIsImmed(1) ? of(0) << amount() : kUnknown;
    case op::v_lshr_b32:
    case op::s_lshr_b32:
      return inst->SrcIsImmed(1) ? of(0) >> amount() : kUnknown;
    case op::v_mul_lo_u32:
    case op::v_mul_lo_i32:
    case op::v_mul_u32_u24:
    case op::s_mul_i32:
      return of(0) * of(1);
    case op::v_bfe_u32:
      return inst->SrcIsImmed(2) ? (uint64_t{1} << (inst->GetSrcImmed(2) & 31)) - 1 : kUnknown;
    case op::v_mod_u32:
    case op::s_mod_u32:
      return inst->SrcIsImmed(1) && inst->GetSrcImmed(1) != 0 ? inst->GetSrcImmed(1) - 1 : kUnknown;
    default:
      return kUnknown;
  }
}

uint64_t LargestOf(const SCInst* reader, uint32_t src, uint32_t depth) {
  constexpr uint32_t kDeepest = 6;
  const SCInst::src_desc& source = reader->Srcs()[src];
  if (source.operand->IsImmed()) return BytesOfImmed(source.operand->Immed(), source.subLoc, 4);
  const SCInst* def = source.operand->Def();
  const SCInstVectorAlu* alu = reader->AsSCInstVectorAlu();
  const bool isPlain = !alu || (alu->negateMask == 0 && alu->signExtendMask == 0);
  if (!def || !def->block || depth > kDeepest || source.subLoc != 0 || !isPlain || !HasPlainResult(def))
    return kUnknown;
  return std::min(LargestResultOf(def, reader, depth + 1), kUnknown);
}

bool StaysInside(const SCInstMemBuf* access, const SCShaderInfo& info) {
  if (!access->scratch || !access->offen || access->idxen || access->addr64 || access->SrcIsImmed(0))
    return false;
  const uint64_t end =
      access->offset + LargestOf(access, 0) + std::max(access->GetMemReadWidth(), access->GetMemWriteWidth());
  return std::any_of(
      info.scratchBuffers.begin(), info.scratchBuffers.end(), [&](const SCScratchBuffer& buffer) {
        const uint64_t begin = 4 * uint64_t{buffer.offset};
        return access->offset >= begin && end <= begin + 4 * uint64_t{buffer.count} * buffer.elementSize;
      });
}

}  // namespace

void MarkAccessesInBounds(SCCFG* cfg) {
  const SCShaderInfo* info = cfg->compiler->shaderInfo;
  if (!info || info->scratchBuffers.empty()) return;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      if (const auto* access = inst->As<SCInstMemBuf>(); access && StaysInside(access, *info))
        inst->Set(SCINST_IN_BOUNDS);
}

}  // namespace sc
