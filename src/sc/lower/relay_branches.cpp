// Which branches are long is decided before registers are allocated, since a long one needs two of them. Code
// that spills much grows by more than was allowed for. A short branch that no longer reaches its target then
// gets there over jumps on the way, which need no register.

#include <map>

#include "sc/core/compiler.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/wave_code.h"

namespace sc {
namespace {

// In words.
constexpr int64_t kReach = INT16_MAX;
// Jumps on the way are at most twice as far apart. That leaves half of their reach for other such jumps.
constexpr int64_t kStretch = kReach / 4;

// Generously, with the waits that the assembler may put in front of it.
int64_t SizeOf(const SCInst* inst) {
  if (inst->Is(op::phi, op::merge, op::mem_merge, op::undefined) || inst->Has(SCINST_NO_CODE)) return 0;
  return inst->IsInternal() || inst->IsCF() || inst->IsAtomic() ? 10 : 4;
}

int64_t SizeOf(const SCBlock* block) {
  int64_t size = 0;
  for (const SCInst* inst : block->insts) size += SizeOf(inst);
  return size;
}

// Which source is the label of a short branch; -1 for other instructions.
int FindShortLabel(const SCInst* branch) {
  if (!branch || branch->Is(op::call)) return -1;
  // The first result of a short fork is its stack.
  const bool hasRegisters = branch->Dst() && branch->Dst()->IsScalar();
  if (hasRegisters && (!branch->Is(op::s_cbranch_fork) || branch->NumDsts() > 1)) return -1;
  for (uint32_t i = 0; i < branch->NumSrcs(); ++i)
    if (branch->GetSrcOperand(i)->Label()) return static_cast<int>(i);
  return -1;
}

SCBlock* TargetOf(const SCInst* branch) {
  return branch->GetSrcOperand(static_cast<uint32_t>(FindShortLabel(branch)))->Label();
}

class BranchRelayer {
 public:
  explicit BranchRelayer(SCCFG* cfg)
      : cfg_(cfg),
        arena_(&cfg->compiler->passArena),
        stretchOf_(arena_),
        stretches_(arena_),
        jumps_(arena_) {}

  void Run() {
    Vector<SCInst*> far(arena_);
    FindFarBranches(&far);
    if (far.empty()) return;
    for (SCBlock* block : cfg_->blocks) SplitLongBlock(block);
    FormStretches();
    for (SCInst* branch : far) Relay(branch);
  }

 private:
  // Blocks that follow each other. Jumps on the way stand in front of the first one.
  struct Stretch {
    SCBlock* first;
    bool hasJumps;
  };
  using JumpKey = std::pair<uint32_t, uint32_t>;  // the stretch, and the id of the last target

  void FindFarBranches(Vector<SCInst*>* far) const {
    Vector<int64_t> starts(arena_, cfg_->NumBlockIds());
    int64_t size = 0;
    for (const SCBlock* block : cfg_->blocks) {
      starts[block->id] = size;
      size += SizeOf(block);
    }
    for (const SCBlock* block : cfg_->blocks) {
      SCInst* branch = block->GetCFInst();
      if (FindShortLabel(branch) < 0) continue;
      const int64_t end = block->Next() ? starts[block->Next()->id] : size;
      if (std::abs(starts[TargetOf(branch)->id] - end) > kReach) far->push_back(branch);
    }
  }

  void SplitLongBlock(SCBlock* block) {
    int64_t size = 0;
    for (SCInst* inst = block->insts.Last(); inst && inst->Prev();) {
      SCInst* before = inst->Prev();
      size += SizeOf(inst);
      if (size >= kStretch) {
        cfg_->SplitBlockBefore(block, inst);
        size = 0;
      }
      inst = before;
    }
  }

  void FormStretches() {
    int64_t size = kStretch;
    for (SCBlock* block : cfg_->blocks) {
      if (size >= kStretch) {
        stretches_.push_back({block, false});
        size = 0;
      }
      stretchOf_[block->id] = stretches_.size() - 1;
      size += SizeOf(block);
    }
  }

  // From the target back to the branch, a jump at each border between stretches leads to the one before.
  void Relay(SCInst* branch) {
    SCBlock* const target = TargetOf(branch);
    const uint32_t from = stretchOf_[branch->block->id], to = stretchOf_[target->id];
    SCBlock* next = target;
    for (uint32_t i = to; i != from;) {
      const uint32_t border = from < to ? i-- : ++i;
      SCBlock*& jump = jumps_[{border, target->id}];
      if (!jump) jump = AddJump(stretches_[border], next);
      next = jump;
    }
    branch->SetSrcLabel(static_cast<uint32_t>(FindShortLabel(branch)), next);
  }

  // A wave that comes from the code before goes around the jumps.
  SCBlock* AddJump(Stretch& stretch, SCBlock* to) {
    if (!std::exchange(stretch.hasJumps, true)) InsertJump(stretch.first, stretch.first);
    return InsertJump(stretch.first, to);
  }

  SCBlock* InsertJump(SCBlock* before, SCBlock* to) {
    SCBlock* block = cfg_->CreateBlockBefore(before);
    block->region = block->Prev()->GetRegionBehind();
    AppendBranch(block, op::s_branch, to);
    return block;
  }

  SCCFG* cfg_;
  Arena* arena_;
  Vector<uint32_t> stretchOf_;  // by block id
  Vector<Stretch> stretches_;
  // Branches to one target share their jumps.
  std::map<JumpKey, SCBlock*, std::less<>, ProviderAllocator<std::pair<const JumpKey, SCBlock*>>> jumps_;
};

}  // namespace

void RelayFarBranches(SCCFG* cfg) { BranchRelayer(cfg).Run(); }

}  // namespace sc
