// Functions are looked at after all that call them.
#include "ilc/opt/flow/inline_calls.h"

#include <algorithm>
#include <utility>

#include "ilc/opt/flow/regions.h"

namespace ilc {
namespace {

constexpr int32_t kMostNestedCalls = 32;
constexpr int kShort = 6;  // instructions

class CallInliner {
 public:
  explicit CallInliner(CFG* cfg)
      : cfg_(cfg),
        arena_(&cfg->compiler->passArena),
        facts_(arena_, cfg->subroutines.size()),
        order_(arena_) {}

  void Run() {
    // Must come before FindOrder, which takes a listed function that it can't place for one that
    // calls itself.
    RemoveUncalled();
    FindOrder();
    const sc::CompilerBase& compiler = *cfg_->compiler;
    const bool isNewer = cfg_->chip->IsPDFamily();
    // On these chips calls stay unless the flag is set; by now the functions have still been
    // pruned and put in order.
    if (isNewer && !compiler.OptFlagIsOn(sc::SCFLAG_INLINE_CALLS)) return;
    const bool copiesShort = !isNewer || !compiler.OptFlagIsOn(sc::SCFLAG_KEEP_CALLS);
    for (Subroutine* callee : order_) {
      if (callee->callers.size() == 1)
        MoveToCall(callee);
      else if (copiesShort && IsShort(callee))
        CopyToCalls(callee);
    }
    // Must come before RemoveUnreachable, which starts from the entry of each listed function: one
    // that was moved or copied to its calls has no entry of its own any more.
    KeepOnly([](const Subroutine* subroutine) { return !subroutine->callers.empty(); });
    // Behind a function that never returns there is nobody.
    RemoveUnreachable(cfg_);
    UpdateRegions(cfg_);
  }

 private:
  struct Facts {
    bool isCalled;
    int32_t depth;     // the most calls that are open within it
    uint32_t visited;  // calls of it
  };
  Facts& Of(const Subroutine* subroutine) { return facts_[subroutine->index]; }

  template <class Visit>
  static void ForEachCall(const Block* first, const Block* last, Visit&& visit) {
    for (const Block* block = first; block != last; block = block->Next())
      if (block->IsCall()) visit(block->subroutine);
  }

  void RemoveUncalled() {
    sc::Vector<const Subroutine*> open(arena_);
    const auto reach = [&](const Subroutine* callee) {
      if (!std::exchange(Of(callee).isCalled, true)) open.push_back(callee);
    };
    ForEachCall(cfg_->entry, cfg_->exit, reach);
    while (!open.empty()) {
      const Subroutine* caller = open.pop_back();
      ForEachCall(caller->entry, caller->exit, reach);
    }
    for (const Subroutine* subroutine : cfg_->subroutines)
      if (!Of(subroutine).isCalled) RemoveBlocks(subroutine->entry, subroutine->exit);
    KeepOnly([this](const Subroutine* subroutine) { return Of(subroutine).isCalled; });
  }

  // The indices stay dense.
  template <class IsKept>
  void KeepOnly(IsKept&& isKept) {
    sc::Vector<Subroutine*> kept(arena_);
    for (Subroutine* subroutine : cfg_->subroutines)
      if (isKept(subroutine)) kept.push_back(subroutine);
    for (uint32_t i = 0; i < kept.size(); ++i) kept[i]->index = static_cast<int32_t>(i);
    cfg_->subroutines.Assign(kept);
    // The indices have changed, so the facts start again from zero, and isCalled is lost with
    // them.
    facts_.Assign(kept.size(), {});
  }

  // In this order they stand behind the program.
  void FindOrder() {
    // A function enters the order only when the last of its calls has been seen, so its depth is
    // final by then. If the program calls f and g, and f calls g, then g gets depth 1 from the
    // program and waits with one call of two; f, at depth 1, raises it to 2 and lets it in.
    const auto visitFrom = [this](const Block* first, const Block* last, int32_t depth) {
      ForEachCall(first, last, [&](Subroutine* callee) {
        Facts& facts = Of(callee);
        facts.depth = std::max(facts.depth, depth + 1);
        if (++facts.visited == callee->callers.size()) order_.push_back(callee);
      });
    };
    visitFrom(cfg_->entry, cfg_->exit, 0);
    Block* last = cfg_->exit;
    for (uint32_t i = 0; i < order_.size(); ++i) {
      const Subroutine* caller = order_[i];
      // Goes behind the end of the one placed before; its own exit is then the end for the next.
      caller->entry->MoveSubList(caller->exit, std::exchange(last, caller->exit));
      if (Of(caller).depth > kMostNestedCalls)
        cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "functions call each other too deep");
      visitFrom(caller->entry, caller->exit, Of(caller).depth);
    }
    // Functions on a cycle wait for each other's calls and never enter the order.
    if (order_.size() != cfg_->subroutines.size())
      cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "a function calls itself");
  }

  static void MakeSimple(Block* block) {
    block->kind = BlockKind::Simple;
    block->subroutine = nullptr;
  }

  void MoveToCall(Subroutine* callee) {
    Block* call = callee->callers[0];
    callee->entry->MoveSubList(callee->exit, call);
    // The edge behind the call now leads through the body: from the call to the entry, and from
    // the exit to the old successor.
    cfg_->SplitEdge(call, call->successors[0], callee->entry, callee->exit);
    for (Block* block : {call, callee->entry, callee->exit}) MakeSimple(block);
    callee->callers.clear();
  }

  // A function with calls never qualifies, as a call is a block of its own kind. Callers are
  // looked at first, so a callee that is put into one later doesn't change the answer for it.
  static bool IsShort(const Subroutine* subroutine) {
    const Block* body = subroutine->entry->successors[0];
    if (!body->Is(BlockKind::Simple) || body->successors.size() != 1 ||
        body->successors[0] != subroutine->exit)
      return false;
    int count = 0;
    // Stops at the seventh instruction, however long the block is.
    for (const IRInst* inst = body->insts.First(); inst && count <= kShort; inst = inst->Next()) ++count;
    return count <= kShort;
  }

  void CopyToCalls(Subroutine* callee) {
    for (Block* call : callee->callers) {
      for (const IRInst* inst : callee->entry->successors[0]->insts) call->Append(Clone(inst));
      MakeSimple(call);
    }
    callee->callers.clear();
    RemoveBlocks(callee->entry, callee->exit);
  }

  CFG* const cfg_;
  sc::Arena* const arena_;
  sc::Vector<Facts> facts_;  // by subroutine
  sc::Vector<Subroutine*> order_;
};

}  // namespace

void InlineCalls(CFG* cfg) {
  if (!cfg->subroutines.empty()) CallInliner(cfg).Run();
}

}  // namespace ilc
