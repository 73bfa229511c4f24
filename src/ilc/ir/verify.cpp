// Checks of a graph's edges, regions and values.
#include "ilc/ir/verify.h"

#include <vector>

#include "ilc/ir/dominators.h"
#include "ilc/ir/print.h"

namespace ilc {
namespace {

std::string Word(const char* text) { return text; }
std::string Word(const Block* block) { return block ? "B" + std::to_string(block->id) : "no block"; }
// Printing may give several lines. Only the first is kept, without its leading blanks, so that a
// fault stays on one line.
std::string Word(const IRInst* inst) {
  std::string text = ToText(*inst);
  text.erase(0, text.find_first_not_of(' '));
  return text.substr(0, text.find('\n'));
}

// Gathers faults as lines of text and goes on after each, so one run can show several. Edges, phis
// and nesting come first, and the check of values builds on what they establish.
class Verifier {
 public:
  explicit Verifier(CFG* cfg) : cfg_(cfg), isPlaced_(cfg->numBlocks) {
    // Ids serve as indexes here, so they must be below numBlocks. A block that an edge names but
    // the list lacks stays false.
    for (const Block* block : cfg->blocks) isPlaced_[block->id] = true;
  }

  std::string Run() {
    for (const Block* block : cfg_->blocks) {
      CheckEdges(block, block->successors, &Block::WhichPredecessor, " -> ");
      CheckEdges(block, block->predecessors, &Block::WhichSuccessor, " <- ");
      CheckInstructions(block);
    }
    CheckNesting();
    // CheckValues picks a phi's predecessor by the number of its input and needs dominators, so it
    // runs only when edges and input counts were found to agree.
    if (cfg_->inSsa && faults_.empty()) CheckValues();
    return faults_;
  }

 private:
  template <class... Words>
  void Say(const Words&... words) {
    ((faults_ += Word(words)), ...);
    faults_ += '\n';
  }

  void CheckEdges(const Block* block, const sc::Vector<Block*>& ends,
                  int (Block::*placeOf)(const Block*) const, const char* arrow) {
    for (const Block* end : ends) {
      // An end outside the block list is reported as such, and its own edges aren't asked.
      if (!isPlaced_[end->id])
        Say(block, arrow, end, ": stands nowhere");
      else if ((end->*placeOf)(block) < 0)
        Say(block, arrow, end, ": unknown to ", end);
    }
  }

  // A phi at a subroutine's entry has an input for each caller, in the order of this list.
  // Elsewhere the inputs follow the predecessors.
  static const sc::Vector<Block*>& WaysTo(const Block* block) {
    return block->IsSubrEntry() ? block->subroutine->callers : block->predecessors;
  }

  // What chooses the way from a header on.
  static const IRInst* Decider(const Block* block) {
    if (block->IsIfHeader()) return block->ifRegion->condition;
    if (block->IsLoopHeader()) return block->loop->start;
    // A block without such a choice gives null, which equals no instruction, so the test in
    // CheckInstructions passes over it.
    return block->Is(BlockKind::JumpTableHeader) ? block->table->inst : nullptr;
  }

  void CheckInstructions(const Block* block) {
    for (const IRInst* inst : block->insts) {
      if (inst->block != block || !inst->IsAlive()) Say(block, ": doesn't own ", inst);
      if (inst == Decider(block) && inst->Next()) Say(block, ": goes on behind ", inst);
      if (inst->op() != IrPhi) continue;
      // Looking one instruction back is enough: in phi, add, phi, phi the third is reported and
      // the fourth isn't.
      if (inst->Prev() && inst->Prev()->op() != IrPhi) Say(block, ": has before a phi ", inst->Prev());
      if (static_cast<uint32_t>(inst->NumInputs()) != WaysTo(block).size())
        Say(block, ": has other predecessors than ", inst);
    }
  }

  // Regions close in the reverse order of their opening.
  void CheckNesting() {
    std::vector<const void*> open;
    const auto close = [&](const Block* block, const void* region) {
      // Nothing is popped on a mismatch, so one wrong footer can lead to further lines, up to the
      // one for regions left open.
      if (open.empty() || open.back() != region)
        return Say(block, ": closes what isn't the innermost region");
      open.pop_back();
    };
    for (const Block* block : cfg_->blocks) {
      switch (block->kind) {
        case BlockKind::IfHeader:
        case BlockKind::LoopHeader:
        case BlockKind::JumpTableHeader:
        case BlockKind::SubrEntry:
          open.push_back(RegionOf(block));
          break;
        case BlockKind::IfFooter:
        case BlockKind::PostLoopFooter:
        case BlockKind::JumpTableFooter:
        case BlockKind::SubrExit:
          close(block, RegionOf(block));
          break;
        // The loop's footer leaves the region open, since it is the post-loop footer that closes
        // it.
        case BlockKind::LoopFooter:
          if (open.empty() || open.back() != block->loop)
            Say(block, ": ends a loop that isn't the innermost");
          break;
        default:
          break;
      }
    }
    if (!open.empty()) Say("a region has no end");
  }
  static const void* RegionOf(const Block* block) {
    if (block->HasIf()) return block->ifRegion;
    if (block->HasLoop()) return block->loop;
    return block->IsSubrEntry() || block->Is(BlockKind::SubrExit)
               ? static_cast<const void*>(block->subroutine)
               : block->table;
  }

  void CheckValues() {
    sc::Vector<Block*> reached(&cfg_->compiler->passArena, cfg_->numBlocks);
    FindDominators(cfg_, &reached);
    std::vector<bool> isReached(cfg_->numBlocks);
    for (const Block* block : reached) isReached[block->id] = true;
    const Dominators dominators(cfg_);

    for (const Block* block : reached) {
      for (const IRInst* inst : block->insts) {
        for (int i = 1; i <= inst->NumInputs(); ++i) {
          if (inst->In(i).reg()) Say(block, ": reads a register in ", inst);
          const IRInst* value = inst->GetParm(i);
          const bool isPhi = inst->op() == IrPhi;
          // A phi reads at the end of the way its input belongs to, so input 2 is checked against
          // WaysTo(block)[1] and not against the phi's own block.
          const Block* from = isPhi ? WaysTo(block)[i - 1] : block;
          // The block at hand is reached, but a predecessor that a phi names may not be.
          if (!isReached[from->id]) continue;
          // Null must be sorted out before the tests below follow the pointer. It counts as a
          // fault here in a phi alone.
          if (!value) {
            if (isPhi) Say(block, ": has no value from ", from, " in ", inst);
          } else if (!value->IsAlive()) {
            Say(block, ": reads what is gone in ", inst);
          } else if (value->IsLoadConst() || value->Is(Attr::MemInit) || value->Is(Attr::Undefined) ||
                     value->Is(InstPreNamed)) {
            continue;  // what holds everywhere
          } else if (inst->op() == IrCalleeDef || inst->Is(InstCoalescingCopy)) {
            continue;  // results pass through calls
          } else if (isPhi ? !dominators.Dominates(value->block, from)
                           : value == inst || !dominators.Dominates(value, inst)) {
            // For a phi it is enough that the value's block dominates, so a loop's phi may read
            // itself through the back edge. Other instructions need the value itself to come
            // before them.
            Say(block, ": reads too soon in ", inst);
          }
        }
      }
    }
  }

  CFG* cfg_;
  std::vector<bool> isPlaced_;  // by block id
  std::string faults_;
};

}  // namespace

std::string Verify(CFG* cfg) { return Verifier(cfg).Run(); }

}  // namespace ilc
