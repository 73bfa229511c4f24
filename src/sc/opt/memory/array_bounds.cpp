// Marks the accesses to private memory whose address can't lead out of it, so that nobody has to compare it
// with the end.
#include <algorithm>

#include "sc/analysis/ranges.h"
#include "sc/core/compiler.h"
#include "sc/ir/inst_classes.h"
#include "sc/ir/shader_info.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/induction_vars.h"

namespace sc {
namespace {

// How often a loop goes on that counts down to 0 in its header; 0 when nothing is known.
int64_t CountTrips(const WhileLoop* loop) {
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
  return (int64_t{start} + step - 1) / step;
}

// x - x / n * n, where the quotient is the upper half of a product: the largest rest, if that is known.
std::optional<ValueRange> RangeOfRest(const SCInst* difference) {
  const SCInst* product = OriginDefOf(difference, 1);
  if (!product || !product->Is(op::v_mul_lo_u32, op::v_mul_lo_i32, op::v_mul_u32_u24, op::s_mul_i32))
    return std::nullopt;
  const std::optional<uint32_t> n = ConstantOf(product, 1);
  const SCInst* quotient = OriginDefOf(product, 0);
  uint32_t shift = 0;
  if (quotient && quotient->Is(op::v_lshr_b32, op::s_lshr_b32)) {
    const std::optional<uint32_t> amount = ConstantOf(quotient, 1);
    if (!amount || *amount >= 32) return std::nullopt;
    shift = *amount;
    quotient = OriginDefOf(quotient, 0);
  }
  if (!n || *n == 0 || !quotient || !quotient->Is(op::v_mul_hi_u32)) return std::nullopt;
  const std::optional<uint32_t> factor = ConstantOf(quotient, 1);
  const SCInst::src_desc divided = OriginOf(quotient, 0), whole = OriginOf(difference, 0);
  if (!factor || divided.operand != whole.operand || divided.subLoc != whole.subLoc) return std::nullopt;
  // The factor is 2^(32 + shift) / n, rounded up by so little that no quotient is too large.
  const uint64_t excess = uint64_t{*factor} * *n - (uint64_t{1} << (32 + shift));
  if (excess > uint64_t{1} << shift) return std::nullopt;
  return ValueRange{0, *n - 1};
}

// Knows more of indices than their operations tell.
class IndexSearch final : public RangeSearch {
  std::optional<ValueRange> RangeOfSpecial(const SCInst* inst, const SCInst* reader) override {
    if (inst->IsPhi()) return RangeOfPhi(inst, reader);
    return inst->Is(op::v_sub_i32, op::s_sub_i32) ? RangeOfRest(inst) : std::nullopt;
  }

  ValueRange RangeOfPhi(const SCInst* phi, const SCInst* reader) {
    if (phi->block->IsFuncEntry()) return {};
    int64_t largest = RangeOf(phi, 0).Unsigned().most;
    if (!phi->block->IsLoopHeader()) {
      if (phi->NumSrcs() == 2) largest = std::max(largest, RangeOf(phi, 1).Unsigned().most);
      return phi->NumSrcs() <= 2 ? ValueRange{0, largest} : ValueRange{};
    }
    const std::optional<InductionVariable> counter = FindInductionVariable(const_cast<SCInst*>(phi));
    const WhileLoop* loop = phi->block->region->AsWhileLoop();
    const int64_t trips = CountTrips(loop);
    if (!counter || counter->IsFloat() || counter->Subtracts() || trips == 0) return {};
    const std::optional<uint32_t> step = ConstantOf(counter->update, counter->stepSrc);
    if (!step) return {};
    // The header and what follows the loop also see the value with which it ends.
    const bool seesLast = reader->block == loop->header || !IsInLoop(reader->block, loop);
    largest += (seesLast ? trips : trips - 1) * *step;
    return {0, std::min<int64_t>(largest, UINT32_MAX)};
  }
};

bool StaysInside(const SCInstMemBuf* access, const SCShaderInfo& info) {
  if (!access->scratch || !access->offen || access->idxen || access->addr64 || access->SrcIsImmed(0))
    return false;
  const uint64_t largest = static_cast<uint64_t>(IndexSearch().RangeOf(access, 0).Unsigned().most);
  const uint64_t end =
      access->offset + largest + std::max(access->GetMemReadWidth(), access->GetMemWriteWidth());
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
