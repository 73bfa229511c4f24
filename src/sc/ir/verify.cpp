// Checks of a graph's edges, regions, values and dominator trees.
#include "sc/ir/verify.h"

#include <algorithm>
#include <vector>

#include "sc/core/compiler.h"
#include "sc/ir/cfg.h"

namespace sc {
namespace {

// ---- how faults are told ----

std::string Word(const char* text) { return text; }
std::string Word(uint32_t number) { return std::to_string(number); }
std::string Word(const SCInst* inst) { return inst->Info().mnemonic; }
// Edges and parents may be null in a broken graph, and a message about them must still be
// possible.
std::string Word(const SCBlock* block) { return block ? "B" + std::to_string(block->id) : "no block"; }
std::string Word(const SCOperand* operand) {
  return GetOpndStr(operand->kind, false) + std::to_string(operand->num);
}
std::string Word(const CFRegion* region) {
  if (!region) return "no region";
  const char* kind = region->IsFuncRegion()        ? "the function at "
                     : region->IsWhileLoop()       ? "the loop at "
                     : region->IsJumpTableRegion() ? "the jump table at "
                                                   : "the if at ";
  return kind + Word(region->header);
}

// Collects one line for each fault. An empty text means that none was found, and the checks use
// this to decide whether later ones can rely on earlier ones.
struct Report {
  template <class... Words>
  void Say(const Words&... words) {
    ((text += Word(words)), ...);
    text += '\n';
  }
  std::string text;
};

// ---- blocks and edges ----

// Where blocks stand in the layout, counted from 1. 0: not in it.
class Layout {
 public:
  // Blocks are found by their id, so there is an entry for each id that was given out. A block
  // that is no longer in the layout, but still named by an edge or a label, keeps its 0.
  explicit Layout(const SCCFG& cfg) : places_(cfg.NumBlockIds()) {
    uint32_t count = 0;
    for (const SCBlock* block : cfg.blocks) places_[block->id] = ++count;
  }
  uint32_t Of(const SCBlock* block) const { return places_[block->id]; }
  bool Has(const SCBlock* block) const { return Of(block) != 0; }
  // Whether a block lies in a region, given that regions nest in the layout.
  bool IsIn(const SCBlock* block, const CFRegion* region) const {
    // A region takes up everything from its header to its end: with places 3 and 7, a block at 5
    // is inside. This holds only after CheckNesting() found no fault.
    return Of(region->header) <= Of(block) && Of(block) <= Of(region->IfEnd());
  }

 private:
  std::vector<uint32_t> places_;
};

using Edges = Vector<SCBlock*> SCBlock::*;

// The two member pointers choose the list to walk and the list at the other end that must name
// this block in turn. So one function serves successors and predecessors, for real and for
// sequencing edges.
void CheckEdges(const SCBlock* block, Edges there, Edges back, const char* arrow, const Layout& layout,
                Report& report) {
  const Vector<SCBlock*>& ends = block->*there;
  for (uint32_t i = 0; i < ends.size(); ++i) {
    SCBlock* end = ends[i];
    if (!end || !layout.Has(end))
      report.Say(block, arrow, end, ": not in the layout");
    else if (ends.Find(end) != static_cast<int>(i))
      report.Say(block, arrow, end, ": twice");
    else if (!(end->*back).Contains(const_cast<SCBlock*>(block)))
      report.Say(block, arrow, end, ": unknown to ", end);
  }
}

void CheckEdges(const SCBlock* block, const Layout& layout, Report& report) {
  // Each kind of edge is checked from both ends, because an edge that only one of the two blocks
  // knows shows up only in that block's list.
  CheckEdges(block, &SCBlock::succs, &SCBlock::preds, " -> ", layout, report);
  CheckEdges(block, &SCBlock::preds, &SCBlock::succs, " <- ", layout, report);
  CheckEdges(block, &SCBlock::seqSuccs, &SCBlock::seqPreds, " ..> ", layout, report);
  CheckEdges(block, &SCBlock::seqPreds, &SCBlock::seqSuccs, " <.. ", layout, report);
}

// ---- instructions ----

void CheckPhi(const SCBlock* block, const SCInst* phi, Report& report) {
  // Phis at a function's entry choose by the call, not by the predecessor, so they need a source
  // for each call site.
  const FuncRegion* func = block->IsFuncEntry() ? block->region->AsFuncRegion() : nullptr;
  const uint32_t preds = func ? func->callSites.size() : block->NumPreds();
  if (phi->NumSrcs() != preds)
    report.Say(block, ": phi has ", phi->NumSrcs(), " sources for ", preds,
               func ? " calls" : " predecessors");
  // Looking at the direct neighbour is enough: when several phis stand behind another instruction,
  // the first of them is reported.
  if (phi->Prev() && !phi->Prev()->IsPhi()) report.Say(block, ": phi stands behind ", phi->Prev());
}

void CheckSources(const SCBlock* block, const SCInst* inst, const Layout& layout, Report& report) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const SCOperand* operand = inst->GetSrcOperand(i);
    // A missing operand has to be caught first, since the label is read from it. A label that
    // isn't in the layout would be a jump to a block that is gone.
    if (!operand)
      report.Say(block, ": ", inst, " has no source ", i);
    else if (operand->Label() && !layout.Has(operand->Label()))
      report.Say(block, ": ", inst, " names ", operand->Label(), ", which is not in the layout");
  }
}

void CheckInstructions(const SCBlock* block, const Layout& layout, Report& report) {
  for (const SCInst* inst : block->insts) {
    if (inst->block != block) report.Say(block, ": ", inst, " believes to be in ", inst->block);
    if (inst->Has(SCINST_REMOVED)) report.Say(block, ": ", inst, " believes to be removed");
    // The client's code, which fetches a vertex, comes back.
    const bool endsBlock = inst->IsCF() && !inst->Is(op::s_swappc_b64);
    if (endsBlock && inst->Next()) report.Say(block, ": ", inst, " stands before ", inst->Next());
    if (inst->IsPhi()) CheckPhi(block, inst, report);
    CheckSources(block, inst, layout, report);
  }
}

// ---- regions ----

// Regions open at their headers and close at their ends, the last opened first.
void CheckNesting(const SCCFG& cfg, Report& report) {
  // Holds the innermost region that is open in front of the current block. Take a function from B1
  // to B5 with an if from B2 to B4: B1 opens the function, B2 the if, B4 goes back to the
  // function, and B5 leaves nothing open.
  const CFRegion* open = nullptr;
  for (const SCBlock* block : cfg.blocks) {
    const CFRegion* region = block->region;
    if (!region) {
      report.Say(block, ": in no region");
      continue;
    }
    // A header opens its region, so what has to be open in front of it is the region's parent.
    // Other blocks have to find their own region open.
    const CFRegion* around = region->header == block ? region->parent : region;
    if (around != open) report.Say(block, ": in ", around, ", but ", open, " is open");
    if (!around && !region->IsFuncRegion()) report.Say(block, ": opens ", region, " outside functions");
    // This goes by the block's own region, not by what was open before, so one fault doesn't make
    // all later blocks look wrong. A region of a single block is opened and closed in one step.
    open = region->IfEnd() == block ? region->parent : region;
  }
  if (open) report.Say(open, " has no end");
}

void CheckLoop(const WhileLoop* loop, Report& report) {
  // The parent can't be null here, because CheckNesting() reports loops outside of functions and
  // CheckRegions() stops after such a fault.
  const uint32_t around = loop->parent->LoopDepth();
  if (loop->depth != around + 1) report.Say(loop, " has depth ", loop->depth, " in depth ", around);
  if (loop->footer->region != loop)
    report.Say(loop, " has its footer ", loop->footer, " in ", loop->footer->region);
  if (!HasEdge(loop->footer, loop->header)) report.Say(loop, " has no way back from ", loop->footer);
}

// At its footer, or in front of it, where the wave leaves a loop that has only discarded pixels left.
bool EndsIteration(const SCBlock* block) {
  // In the second case the block leads only to the footer, nobody else does, and a sequencing edge
  // to the loop's exit shows the other way that the wave may take.
  const SCBlock* next = block->NumSuccs() == 1 ? block->GetSuccessor(0) : nullptr;
  return block->IsLoopFooter() || (next && next->IsLoopFooter() && next->NumPreds() == 1 &&
                                   HasSequencingEdge(block, next->region->exit));
}

// Only an if with a break may be left early, and only for the exit or the end of an iteration of a
// loop around it. CheckBorders() asks this for each region that an edge leaves, so a normal if
// between the break and the loop is still a fault.
bool IsBreakOrContinue(const SCBlock* to, const CFRegion* left) {
  return left->IsIfWithBreak() && (to->IsPostLoopFooter() || EndsIteration(to)) &&
         left->EnclosedIn(to->region);
}

// Behind a break outside of ifs nobody would go on, also those who wait there for the next iteration.
bool LeavesWithoutIf(const SCBlock* from, const SCBlock* to) {
  if (!to->IsPostLoopFooter() || from->GetRegionBehind() != to->region) return false;
  // A block that only the loop's header leads to is excepted: it is the header's own exit edge
  // with a block put on it, the form that FindHeaderExit() knows, too.
  return from->NumSuccs() == 1 && !(from->NumPreds() == 1 && from->GetPredecessor(0)->IsLoopHeader());
}

void CheckBorders(const SCBlock* from, const SCBlock* to, const Layout& layout, Report& report) {
  if (LeavesWithoutIf(from, to)) report.Say(from, " -> ", to, ": leaves ", to->region, " outside of ifs");
  // Climbs from the innermost region of the source until one also holds the target. All regions on
  // the way are left by this edge, and each must be at its end or be left by a break or continue.
  for (const CFRegion* left = from->region; left && !layout.IsIn(to, left); left = left->parent)
    if (left->IfEnd() != from && !IsBreakOrContinue(to, left))
      report.Say(from, " -> ", to, ": leaves ", left, " before its end");
  // The same climb from the target's side finds the regions that the edge enters. An edge from
  // outside straight into a then part is reported, as the if's header would be passed by.
  for (const CFRegion* entered = to->region; entered && !layout.IsIn(from, entered);
       entered = entered->parent)
    if (entered->header != to) report.Say(from, " -> ", to, ": enters ", entered, " behind its header");
  // Going backwards is for a footer that leads to the header of its own loop. An edge from a block
  // to itself counts as backwards, too, since the places are then equal.
  const bool isBackEdge = from->IsLoopFooter() && from->region->header == to;
  if (layout.Of(to) <= layout.Of(from) && !isBackEdge)
    report.Say(from, " -> ", to, ": goes back without a loop");
}

void CheckRegions(const SCCFG& cfg, const Layout& layout, Report& report) {
  CheckNesting(cfg, report);
  // The checks below ask whether blocks lie in regions, and follow parents without a test for
  // null. With wrong nesting they would give false reports or fail.
  if (!report.text.empty()) return;
  for (SCBlock* block : cfg.blocks) {
    if (block->IsLoopHeader()) CheckLoop(block->region->AsWhileLoop(), report);
    if (block->IsIfHeader() && block->NumSuccs() != 2)
      report.Say(block->region, " has ", block->NumSuccs(), " successors instead of 2");
    // Jumps on the way to far targets have no edges at all.
    if (block->succs.empty() && !block->preds.empty() && !block->IsFuncExit())
      report.Say(block, " leads nowhere");
    for (const SCBlock* succ : block->succs) CheckBorders(block, succ, layout, report);
  }
}

// ---- dominators ----

// The tree of dominators, or of post-dominators, found by narrowing it down until nothing changes.
class DominatorTree {
 public:
  // Each function gets its own tree, but all share one order and one numbering. For
  // post-dominators the walk starts at the function's exit, and edges are followed backwards.
  DominatorTree(const SCCFG& cfg, bool post) : post_(post), nodes_(cfg.NumBlockIds()) {
    for (const FuncRegion* func : cfg.functions) {
      const size_t first = order_.size();
      Number(post ? func->exit : func->header);
      // The walk appends a block after what it leads to. Turned around, the function's root comes
      // first, and outside of loops each block stands behind its predecessors, so that few rounds
      // of narrowing are needed.
      std::reverse(order_.begin() + static_cast<std::ptrdiff_t>(first), order_.end());
      // The walk left a 1 as a mark on every block it reached; the real numbers replace it here.
      // They go on across functions, as they are places in the common order.
      for (size_t i = first; i < order_.size(); ++i)
        nodes_[order_[i]->id].number = static_cast<uint32_t>(i + 1);
      while (Narrow(first)) continue;
    }
    Measure();
  }

  bool Has(const SCBlock* block) const { return nodes_[block->id].number != 0; }
  const SCBlock* Parent(const SCBlock* block) const { return nodes_[block->id].parent; }
  // A block's subtree is a range of numbers: first 2 and size 3 cover 2, 3 and 4. A block
  // dominates itself. One that wasn't reached keeps the range 0 alone, while the others start at
  // 1, so it dominates no reached block.
  bool Dominates(const SCBlock* a, const SCBlock* b) const {
    const Node& above = nodes_[a->id];
    const Node& below = nodes_[b->id];
    return above.first <= below.first && below.first < above.first + above.size;
  }

 private:
  struct Node {
    const SCBlock* parent = nullptr;
    uint32_t number = 0;  // from 1 on, parents before their children; 0: not reached
    // The numbers of the blocks below, itself included, in another order.
    uint32_t first = 0;
    uint32_t size = 1;
    uint32_t taken = 1;
  };

  const Vector<SCBlock*>& Out(const SCBlock* block) const { return post_ ? block->preds : block->succs; }
  const Vector<SCBlock*>& In(const SCBlock* block) const { return post_ ? block->succs : block->preds; }

  // Appends what can be reached, each block behind those that it leads to.
  void Number(const SCBlock* root) {
    // The path is a list of its own instead of a recursion, so long chains of blocks can't use up
    // the stack. The number beside each block is the next edge to follow.
    std::vector<std::pair<const SCBlock*, uint32_t>> path = {{root, 0}};
    nodes_[root->id].number = 1;
    while (!path.empty()) {
      auto& [block, next] = path.back();
      if (next == Out(block).size()) {
        order_.push_back(block);
        path.pop_back();
        continue;
      }
      // The step to the next edge is stored before push_back() below, which may move the path's
      // elements and so end the life of both references.
      const SCBlock* succ = Out(block)[next++];
      if (nodes_[succ->id].number) continue;
      nodes_[succ->id].number = 1;
      path.push_back({succ, 0});
    }
  }

  bool Narrow(size_t root) {
    bool changed = false;
    // The root is skipped, so it keeps a null parent and has to be named on its own where
    // predecessors are chosen.
    for (size_t i = root + 1; i < order_.size(); ++i) {
      const SCBlock* parent = nullptr;
      // Predecessors without a parent are passed over. They either come later in the order, as the
      // source of a back edge does in the first round, and take part in the next one, or they
      // can't be reached and never do.
      for (const SCBlock* pred : In(order_[i]))
        if (Parent(pred) || pred == order_[root]) parent = parent ? Meet(parent, pred) : pred;
      const SCBlock* before = std::exchange(nodes_[order_[i]->id].parent, parent);
      changed |= before != parent;
    }
    return changed;
  }

  const SCBlock* Meet(const SCBlock* a, const SCBlock* b) const {
    while (a != b) {
      // Parents have smaller numbers than their children, so the block with the larger number
      // can't be above the other one and has to climb. With 7 and 4 the first goes up until it is
      // at 4 or below.
      const bool isBehind = nodes_[a->id].number > nodes_[b->id].number;
      isBehind ? a = Parent(a) : b = Parent(b);
    }
    return a;
  }

  void Measure() {
    // Backwards in the order, children come before their parents, so each size is complete when it
    // is added to the one above.
    for (size_t i = order_.size(); i-- > 0;)
      if (const SCBlock* parent = Parent(order_[i])) nodes_[parent->id].size += nodes_[order_[i]->id].size;
    uint32_t roots = 1;
    // Forwards, a parent has its range before its children take their parts. A root of size 4 with
    // children of sizes 2 and 1 gets 1 to 4, the children get 2 to 3 and 4, and the next
    // function's root starts at 5. The count of taken numbers starts at 1 because a block keeps
    // the first for itself.
    for (const SCBlock* block : order_) {
      Node& node = nodes_[block->id];
      uint32_t& next = node.parent ? nodes_[node.parent->id].taken : roots;
      node.first = next + (node.parent ? nodes_[node.parent->id].first : 0);
      next += node.size;
    }
  }

  bool post_;
  std::vector<Node> nodes_;
  std::vector<const SCBlock*> order_;
};

// ---- values ----

// What an operand table holds comes from outside the program.
bool HasDefinition(const SCOperand* operand) {
  if (operand->IsConstant()) return false;
  // An operand without a definition still counts when it is a temporary: it should have one, and
  // CheckSource() reports that it is missing. Physical registers may hold values that no
  // instruction here wrote.
  return operand->Def() ? !operand->Def()->Is(op::sc_opnd_table) : operand->IsTemp();
}

class ValueChecker {
 public:
  ValueChecker(const SCCFG& cfg, Report& report)
      : tree_(cfg, false),
        places_(static_cast<size_t>(cfg.compiler->nextInstId)),
        isRead_(places_.size()),
        report_(report) {
    // One count runs through all blocks in the order of the layout. Places are compared only
    // within a block; between blocks the tree decides.
    uint32_t count = 0;
    for (const SCBlock* block : cfg.blocks)
      for (const SCInst* inst : block->insts) places_[inst->id] = ++count;
  }

  void Check(const SCBlock* block) {
    // Code that can't be reached has no dominators, so the question whether a definition comes
    // before a use has no answer there.
    if (!tree_.Has(block)) return;
    for (const SCInst* inst : block->insts) {
      for (const SCOperand* dst : inst->Dsts())
        if (dst && HasDefinition(dst) && dst->Def() != inst)
          report_.Say(block, ": ", inst, " defines ", dst, ", which has another definition");
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
        CheckSource(block, inst, i);
        CheckOnlyReader(block, inst->GetSrcDef(i));
      }
    }
  }

 private:
  // What removes the reader of such a move removes the move, too.
  void CheckOnlyReader(const SCBlock* block, const SCInst* move) {
    if (!move || !move->Has(SCINST_LEGALIZER_MOVE)) return;
    const auto id = static_cast<size_t>(move->id);
    // Sources are counted, not instructions: one that reads such a move in two of its operands is
    // reported as well.
    if (isRead_[id]) report_.Say(block, ": another reader of ", move->Dst(), ", a move for a single one");
    isRead_[id] = true;
  }

  void CheckSource(const SCBlock* block, const SCInst* inst, uint32_t i) {
    const SCOperand* operand = inst->GetSrcOperand(i);
    if (!operand || !HasDefinition(operand)) return;
    const SCInst* def = operand->Def();
    // An operand can still point to a definition that was taken out of its block, which is no
    // better than having none.
    if (!def || !def->IsLinked()) {
      report_.Say(block, ": ", inst, " reads ", operand, ", which has no definition");
    } else if (!inst->IsPhi()) {
      // Within a block the order of instructions decides, and an instruction that reads its own
      // result fails. Across blocks the definition's block must lie on every way here.
      const bool isAbove =
          def->block == block ? Place(def) < Place(inst) : tree_.Dominates(def->block, block);
      if (!isAbove) report_.Say(block, ": ", inst, " reads ", operand, " before ", def->block, " defines it");
    } else if (!block->IsFuncEntry() && block->GetPredecessor(static_cast<int>(i))) {
      const SCBlock* pred = block->GetPredecessor(static_cast<int>(i));
      // A phi's value has to be there at the end of the matching predecessor, not at the phi. So a
      // loop's phi may read what the footer defines further down, and a definition in the
      // predecessor itself is fine. Phis at a function's entry are left out, since their sources
      // belong to calls.
      if (tree_.Has(pred) && !tree_.Dominates(def->block, pred))
        report_.Say(block, ": phi reads ", operand, " from ", pred, ", which ", def->block,
                    " does not reach");
    }
  }

  uint32_t Place(const SCInst* inst) const { return places_[inst->id]; }

  DominatorTree tree_;
  std::vector<uint32_t> places_;  // of instructions in the layout
  std::vector<bool> isRead_;      // moves for a single reader
  Report& report_;
};

}  // namespace

std::string VerifyCFG(const SCCFG& cfg) {
  Report report;
  const Layout layout(cfg);
  for (const SCBlock* block : cfg.blocks) {
    CheckEdges(block, layout, report);
    CheckInstructions(block, layout, report);
  }
  // Regions are checked only for structured graphs, and only when edges and instructions had no
  // fault, because these checks follow edges without testing them.
  if (cfg.structured && report.text.empty()) CheckRegions(cfg, layout, report);
  return report.text;
}

// Dominance is computed anew from the edges, so values can be checked even while the links stored
// in the blocks are out of date. The edges themselves have to be right, which VerifyCFG() tells.
std::string VerifyValues(const SCCFG& cfg) {
  Report report;
  ValueChecker checker(cfg, report);
  for (const SCBlock* block : cfg.blocks) checker.Check(block);
  return report.text;
}

// Compares the links stored in the blocks with a tree found independently from the edges. Both
// directions of the links are checked: what each parent lists, and what each child names as its
// parent.
std::string VerifyDominators(const SCCFG& cfg, bool post) {
  Report report;
  const DominatorTree tree(cfg, post);
  const auto links = post ? &SCBlock::postDom : &SCBlock::dom;
  std::vector<uint32_t> listed(cfg.NumBlockIds());  // as a child, how often
  for (const SCBlock* block : cfg.blocks)
    for (const SCBlock* child = (block->*links).firstChild; child; child = (child->*links).next) {
      if ((child->*links).parent != block) report.Say(child, ": listed below ", block);
      // A child seen for the second time may mean that the list runs in a circle, as in A, B, A,
      // so the walk stops. The count of 2 stays and is reported below.
      if (++listed[child->id] > 1) break;
    }
  for (const SCBlock* block : cfg.blocks) {
    const SCBlock* parent = (block->*links).parent;
    if (parent != tree.Parent(block))
      report.Say(block, ": below ", parent, " instead of ", tree.Parent(block));
    else if (listed[block->id] != (parent ? 1 : 0))
      report.Say(block, ": listed ", listed[block->id], " times below ", parent);
  }
  return report.text;
}

}  // namespace sc
