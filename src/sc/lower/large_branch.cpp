// Finds the branches that may not reach their targets, while they can still get registers to jump through.

#include "sc/core/compiler.h"
#include "sc/lower/wavecf.h"

namespace sc {
namespace {

// Sizes are counted in words, two for each instruction. That is more than most have, and a branch reaches
// four times as far as is asked here, so there is room for what the register allocator adds. Where it adds
// more, RelayFarBranches helps.
constexpr int32_t kReach = 8192;

class FarBranchRelay {
 public:
  explicit FarBranchRelay(SCCFG* cfg) : cfg_(cfg), places_(&cfg->compiler->passArena) {}

  bool EstimateAndAllocateSREGForLargeBranch() {
    if (cfg_->blocks.TraverseAllToCount() < 4 || EstimateCodeSize() < kReach) return false;
    for (SCBlock* block : cfg_->blocks) {
      SCInst* branch = block->GetCFInst();
      if (!branch || branch->Is(op::call) || IsLong(branch) || !LeadsFar(branch)) continue;
      MakeLong(branch);
    }
    return any_;
  }

 private:
  struct Place {
    int32_t start;
    int32_t end;
    bool isKnown;
  };

  int32_t EstimateCodeSize() {
    int32_t size = 0;
    for (SCBlock* block : cfg_->blocks) {
      Place& place = places_[block->id];
      place = {size, size + 2 * static_cast<int32_t>(block->insts.TraverseAllToCount()), true};
      size = place.end;
      if (cfg_->compiler->OptFlagIsOn(SCFLAG_FORK_BACKJUMP) && block->IsFork() &&
          GoesBack(block->GetCFInst()))
        MakeLong(block->GetCFInst());
    }
    return size;
  }

  Place PlaceOf(const SCBlock* block) const {
    return block->id < places_.size() ? places_.begin()[block->id] : Place{};
  }

  bool GoesBack(const SCInst* branch) const {
    for (const SCInst::src_desc& src : branch->Srcs())
      if (src.operand->Label() && PlaceOf(src.operand->Label()).isKnown) return true;
    return false;
  }

  static bool IsLong(const SCInst* branch) { return branch->Dst() && branch->Dst()->kind == SCREG_STEMP; }

  bool LeadsFar(const SCInst* branch) const {
    for (const SCInst::src_desc& src : branch->Srcs()) {
      const SCBlock* target = src.operand->Label();
      if (!target) continue;
      // Jump tables have entries of one size.
      if (branch->Is(op::s_branch) && branch->block->region->IsJumpTableRegion()) return true;
      const int32_t distance = PlaceOf(target).start - PlaceOf(branch->block).end;
      if (distance < -kReach || distance >= kReach) return true;
    }
    return false;
  }

  // The distance is computed in the first result. What the branch wrote before moves on, and VCC has to take
  // the condition of a fork when the registers are the same.
  void MakeLong(SCInst* branch) {
    any_ = true;
    SCOperand* before = branch->Dst();
    if (before && before->kind != SCREG_UNKNOWN) {
      branch->SetDstOperand(1, before);
      branch->SetDstRegWithSize(2, SCREG_VCC, 0, 8);
    }
    branch->SetDstRegWithSize(0, SCREG_STEMP, cfg_->compiler->NewTemp(SCREG_STEMP), 8);
  }

  SCCFG* cfg_;
  Vector<Place> places_;  // by block id
  bool any_ = false;      // branch was made long
};

}  // namespace

bool EstimateAndAllocateSREGForLargeBranch(SCCFG* cfg) {
  return FarBranchRelay(cfg).EstimateAndAllocateSREGForLargeBranch();
}

}  // namespace sc
