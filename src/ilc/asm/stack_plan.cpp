// Callers are planned before what they call, as that begins with the stack that they leave.
#include "ilc/asm/stack_plan.h"

#include <algorithm>

namespace ilc {
namespace {

class StackPlanner {
 public:
  explicit StackPlanner(const CFG* cfg)
      : cfg_(cfg), facts_(cfg->chip->facts.groups), limit_(cfg->chip->client->stackEntryLimit) {
    plan_.bases.resize(cfg->subroutines.size());
    plan_.inRegister.resize(cfg->numBlocks);
  }

  StackPlan Run() {
    std::vector<size_t> open(plan_.bases.size());  // callers that aren't planned yet
    for (const Subroutine* callee : cfg_->subroutines) open[IndexOf(callee)] = callee->callers.size();
    std::vector<const Block*> ready = {cfg_->entry};
    for (const Subroutine* callee : cfg_->subroutines)
      if (callee->callers.empty()) ready.push_back(callee->entry);
    while (!ready.empty()) {
      const Block* first = ready.back();
      ready.pop_back();
      calls_.clear();
      Walk(first, first->IsSubrEntry() ? plan_.bases[IndexOf(first->subroutine)] : 0);
      for (const Subroutine* callee : calls_)
        if (--open[IndexOf(callee)] == 0) ready.push_back(callee->entry);
    }
    return std::move(plan_);
  }

 private:
  static size_t IndexOf(const Subroutine* subroutine) { return static_cast<size_t>(subroutine->index); }

  static constexpr int32_t kMostAroundIndex = 31;  // entries below a loop whose index the chip keeps

  int32_t Used() const { return (depth_ + facts_.stackUnitsPerEntry - 1) / facts_.stackUnitsPerEntry; }
  bool Leaves(int32_t entries) const { return Used() < limit_ - entries; }

  void Walk(const Block* first, int32_t base) {
    depth_ = base;
    int32_t registers = 0;  // constructs around the block that have theirs
    for (const Block* block = first; block; block = block->Next()) {
      switch (block->kind) {
        case BlockKind::IfHeader:
          if (!block->ifRegion->isStatic) Enter(block, 1, &registers, sc::SCERR_IF_NESTING);
          break;
        case BlockKind::IfFooter:
          if (!block->ifRegion->isStatic) Leave(block->ifRegion->header, 1, &registers);
          break;
        case BlockKind::LoopHeader:
          Enter(block, facts_.stackUnitsPerLoop, &registers, sc::SCERR_LOOP_NESTING);
          break;
        case BlockKind::LoopFooter:
          Leave(block->loop->header, facts_.stackUnitsPerLoop, &registers);
          break;
        case BlockKind::Call: {
          const int32_t inUse = depth_ + facts_.stackUnitsPerCall + (registers != 0);
          int32_t& callees = plan_.bases[IndexOf(block->subroutine)];
          callees = std::max(callees, inUse);
          calls_.push_back(block->subroutine);
          break;
        }
        case BlockKind::Exit:
        case BlockKind::SubrExit:
          return;
        default:
          break;
      }
    }
  }

  void Enter(const Block* header, int32_t units, int32_t* registers, sc::ErrorCode error) {
    const bool isCounted = header->IsLoopHeader() && !header->loop->isWhile;
    const bool usesRegister = !isCounted && (*registers != 0 || !Leaves(2));
    if ((isCounted || *registers == 0) && !Leaves(1)) cfg_->compiler->Error(error);
    if (isCounted && header->loop->indexUsed && Used() > kMostAroundIndex) cfg_->compiler->Error(error);
    plan_.inRegister[header->id] = usesRegister;
    if (usesRegister)
      ++*registers;
    else
      depth_ += units;
  }
  void Leave(const Block* header, int32_t units, int32_t* registers) {
    if (plan_.inRegister[header->id])
      --*registers;
    else
      depth_ -= units;
  }

  const CFG* const cfg_;
  const GroupFacts& facts_;
  const int64_t limit_;
  StackPlan plan_;
  int32_t depth_ = 0;
  std::vector<const Subroutine*> calls_;  // of the routine that is walked through
};

}  // namespace

StackPlan PlanStack(const CFG* cfg) { return StackPlanner(cfg).Run(); }

}  // namespace ilc
