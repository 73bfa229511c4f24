// Blocks are walked in the program's order, so that what an instruction reads has left the loop before it. A
// loop's blocks stand together.
//
// Known constants stay where they are, as it costs nothing to read them there. They leave a loop with the
// first instruction that reads them and does so.
//
// All lanes of a loop have come by the block before it, helper lanes and killed pixels, too. So each has its
// value there, whichever iteration it leaves or waits in.
#include "ilc/opt/loops/hoist.h"

#include <algorithm>
#include <iterator>

#include "ilc/opt/dead_code.h"

namespace ilc {
namespace {

// How many channels may leave loops, to live as long as these run. From Vessa on they are instructions, as a
// loop may have no iteration in which they are needed.
int32_t GetLimit(const CFG* cfg) {
  constexpr int32_t kFromVessaOn = 32, kFewRegisters = 8;
  if (cfg->chip->IsPDFamily()) return kFromVessaOn;
  return 2 * (cfg->chip->Registers(cfg).temps - kFewRegisters);
}

class Hoister {
 public:
  explicit Hoister(CFG* cfg)
      : cfg_(cfg),
        places_(&cfg->compiler->passArena, cfg->numBlocks),
        loops_(&cfg->compiler->passArena, 16),
        isPDFamily_(cfg->chip->IsPDFamily()),
        limit_(GetLimit(cfg)) {}

  void Run() {
    uint32_t place = 0;
    for (const Block* block : cfg_->blocks) places_[block->id] = ++place;
    for (Block* block : cfg_->blocks) {
      ifs_ -= block->IsIfFooter();
      if (block->IsLoopHeader()) {
        loops_.push_back({block, nullptr, places_[block->id], ifs_});
      } else if (block->Is(BlockKind::PostLoopFooter)) {
        loops_.pop_back();
      } else if (!loops_.empty() && !block->Is(BlockKind::LoopFooter)) {
        for (IRInst* inst : block->insts) Hoist(inst);
      }
      ifs_ += block->IsIfHeader();
    }
  }

 private:
  struct Loop {
    Block* header;
    Block* before;  // takes what leaves the loop; made when something does
    uint32_t place;
    int32_t ifs;  // around it
  };

  // Whether it loads a constant, names its buffer itself, and writes all of its register.
  static bool IsFreeConstant(const IRInst* def) {
    return ReadsKnownConstant(def) && IsPure(def) && !def->HasPWInput() &&
           def->GetParm(1)->op() != IrSetCFIndex;
  }

  // The place of the last block that defines what an instruction reads.
  uint32_t LastPlaceOf(const IRInst* inst) const {
    uint32_t latest = 0;
    for (int i = 1; i <= inst->NumInputs(); ++i)
      if (const IRInst* def = inst->GetParm(i))
        latest = std::max(latest, IsFreeConstant(def) ? LastPlaceOf(def) : places_[def->block->id]);
    return latest;
  }

  static int32_t CountChannels(const IRInst* inst) {
    return static_cast<int32_t>(std::count(std::begin(inst->mask.c), std::end(inst->mask.c), kWritten));
  }

  void Hoist(IRInst* inst) {
    if (limit_ <= 0 || !IsPure(inst) || inst->Is(Attr::Move) || ReadsKnownConstant(inst)) return;
    // A load's index may be right only where the load stands.
    if (isPDFamily_ && inst->op() == IrCbLoad) return;
    const uint32_t latest = LastPlaceOf(inst);
    // The outermost loop that begins behind all that it reads.
    for (Loop& loop : loops_) {
      if (loop.place <= latest || (isPDFamily_ && loop.ifs != ifs_)) continue;
      limit_ -= isPDFamily_ ? CountInstructions(inst) : CountChannels(inst);
      for (int i = 1; i <= inst->NumInputs(); ++i) {
        IRInst* def = inst->GetParm(i);
        if (def && places_[def->block->id] >= loop.place) Move(def, loop);
      }
      return Move(inst, loop);
    }
  }

  void Move(IRInst* inst, Loop& loop) {
    inst->Remove();
    BlockBefore(loop)->Append(inst);
  }

  Block* BlockBefore(Loop& loop) {
    if (loop.before) return loop.before;
    Block* from = loop.header->predecessors[0];
    if (from->Is(BlockKind::Simple) && from->successors.size() == 1) return loop.before = from;
    loop.before = cfg_->NewBlock();
    cfg_->InsertBefore(loop.header, loop.before);
    cfg_->SplitEdge(from, loop.header, loop.before);
    places_[loop.before->id] = loop.place - 1;
    return loop.before;
  }

  CFG* const cfg_;
  sc::Vector<uint32_t> places_;  // by block id
  sc::Vector<Loop> loops_;       // around the block, the outermost first
  const bool isPDFamily_;
  int32_t limit_;
  int32_t ifs_ = 0;  // around the block
};

}  // namespace

void HoistInvariants(CFG* cfg) { Hoister(cfg).Run(); }

}  // namespace ilc
