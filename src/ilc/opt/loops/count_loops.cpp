#include "ilc/opt/loops/count_loops.h"

#include "ilc/opt/flow/regions.h"
#include "ilc/opt/loops/exit_test.h"
#include "ilc/opt/loops/iterations.h"

namespace ilc {
namespace {

constexpr int32_t kMostRounds = 4095;  // that the chip counts
constexpr uint32_t kMostCounts = 32;   // constants for them, which loops can share

class LoopCounter {
 public:
  explicit LoopCounter(CFG* cfg)
      : cfg_(cfg),
        tests_(cfg),
        copier_(cfg),
        reads_(&cfg->compiler->passArena, 16),
        counts_(&cfg->compiler->passArena, kMostCounts) {}

  void Run() {
    UpdateRegions(cfg_);
    for (const Block* block : cfg_->blocks)
      if (block->IsLoopHeader() && !block->loop->isWhile) counts_.push_back(-1);
    bool changed = false;
    for (Block *block = cfg_->blocks.First(), *next; block; block = next) {
      next = block->Next();
      if (block->Is(BlockKind::Break)) changed |= Convert(block);
    }
    if (changed) UpdateRegions(cfg_);
  }

 private:
  // The test that leads to a break and nothing else.
  static IfRegion* TestOf(const Block* end) {
    const Block* way = end->predecessors.size() == 1 ? end->predecessors[0] : nullptr;
    if (!way || !way->Is(BlockKind::Simple) || way->predecessors.size() != 1 || way->Next() != end ||
        !way->insts.IsEmpty() || !end->insts.IsEmpty())
      return nullptr;
    Block* header = way->predecessors[0];
    return header->IsIfHeader() && header->successors.size() == 2 ? header->ifRegion : nullptr;
  }

  static bool IsCandidate(const LoopRegion* loop, const Block* end) {
    if (loop->numBreaks != 1 || loop->numContinues != 0 || end->ifDepth != 1 ||
        loop->footer->predecessors.size() != 1 || loop->header->predecessors.size() != 2 ||
        loop->header->FirstAfterPhis() != loop->start)
      return false;
    for (const IRInst* phi = loop->header->insts.First(); phi->op() == IrPhi; phi = phi->Next())
      if (!phi->GetParm(1) || !phi->GetParm(2)) return false;
    return true;
  }

  bool Convert(Block* end) {
    LoopRegion* loop = end->loop;
    IfRegion* test = TestOf(end);
    if (!test || !IsCandidate(loop, end) || !BlockCopier::CanCopy(loop->header, loop->footer)) return false;
    Block* tested = test->header;
    const bool isLast = IsRestEmpty(loop, tested);  // what stands before it runs once more
    int32_t rounds = tests_.CountRounds(loop, *test, end->predecessors[0], kMostRounds - isLast);
    if (rounds < 0 || (!loop->isWhile && !LosesItsCount(loop, rounds))) return false;

    const bool hasCount = counts_.Contains(rounds) && (!isLast || counts_.Contains(rounds + 1));
    if ((!hasCount && counts_.size() >= kMostCounts) || (!isLast && !MayCopy(loop, tested))) return false;
    RemoveTest(test, end);
    AddExit(loop);
    FindReadsOutside(loop, tested);
    if (isLast && ReadLastIteration(loop))
      ++rounds;
    else
      ReadBehind(loop, tested);
    if (!counts_.Contains(rounds)) counts_.push_back(rounds);
    loop->start->SetOpCode(IrLoopStart);
    SetConstArg(loop->start, 1, rounds);
    return true;
  }

  // Some programs count no further than to a bound that the break comes before.
  static bool LosesItsCount(LoopRegion* loop, int32_t rounds) {
    if (CountOf(loop) <= rounds) return false;
    RemoveBlocks(loop->header->successors[1], loop->header->successors[1]);
    loop->start->SetOpCode(IrWhileStart);
    loop->isWhile = true;
    return true;
  }

  // A nest of loops could double at each level.
  bool MayCopy(const LoopRegion* loop, const Block* tested) {
    for (const Block* block = loop->header; block != tested->Next(); block = block->Next())
      for (const IRInst* inst = block->insts.First(); inst; inst = inst->Next()) --copiesLeft_;
    return copiesLeft_ >= 0;
  }

  void RemoveTest(IfRegion* test, Block* end) {
    // Values on their way out are read from where they are.
    Block* behind = end->successors[0];
    while (IRInst* phi = behind->insts.First()) {
      if (phi->op() != IrPhi) break;
      phi->ReplaceUses(ValueOnEdge(phi, 1));
      phi->Kill();
    }
    while (IRInst* move = end->insts.First()) {
      move->Remove();
      test->header->AppendBeforeControl(move);
    }
    RemoveBlocks(end->predecessors[0], end);
    DissolveIf(test);
  }

  void AddExit(LoopRegion* loop) {
    Block* exit = cfg_->NewBlock();
    exit->routine = loop->header->routine;
    cfg_->InsertAfter(loop->footer, exit);
    cfg_->MakeEdge(loop->header, exit);
    cfg_->MakeEdge(exit, loop->postFooter);
    loop->isWhile = false;
    loop->isRep = true;
    loop->numBreaks = 0;
  }

  static bool IsRestEmpty(const LoopRegion* loop, const Block* tested) {
    for (const Block* block = tested->Next(); block != loop->footer->Next(); block = block->Next())
      if (!block->insts.IsEmpty()) return false;
    return true;
  }

  // ---- who reads the loop's values behind it ----

  struct Read {
    IRInst* reader;
    int input;
  };

  void FindReadsOutside(const LoopRegion* loop, const Block* tested) {
    const uint32_t inside = cfg_->NewVisit();
    for (Block* block = loop->header; block != loop->postFooter; block = block->Next()) block->visit = inside;
    reads_.clear();
    for (const Block* block = loop->header; block != tested->Next(); block = block->Next())
      for (const IRInst* inst : block->insts)
        for (const Operand* use = inst->readers().first(); use; use = use->NextReader()) {
          IRInst* reader = use->reader();
          const int input = reader->IndexOf(*use);
          const Block* place = reader->block;
          // What a subroutine gets is read by its caller.
          if (reader->op() == IrPhi && place->IsSubrEntry()) place = place->subroutine->callers[input - 1];
          if (place->visit != inside) reads_.push_back({reader, input});
        }
  }

  // Phis of the header have what the last iteration left. False where a value would need one that can't be
  // made.
  bool ReadLastIteration(LoopRegion* loop) {
    const int back = BackEdgeOf(loop);
    const auto find = [&](const IRInst* value) {
      IRInst* phi = loop->header->insts.First();
      while (phi->op() == IrPhi && (phi->GetParm(back) != value || !IsStraightSwizzle(phi->In(back).swizzle)))
        phi = phi->Next();
      return phi->op() == IrPhi ? phi : nullptr;
    };
    for (const Read& read : reads_) {
      const IRInst* value = read.reader->GetParm(read.input);
      if (value->destType != RegR && !find(value)) return false;
    }
    for (const Read& read : reads_) {
      IRInst* value = read.reader->GetParm(read.input);
      IRInst* phi = find(value);
      if (phi) phi->In(back).swizzle = kXYZW;  // it may have been needed in some channels only
      read.reader->SetParm(read.input, phi ? phi : NewPhi(loop, value));
    }
    return true;
  }

  // A phi that holds the value of the last iteration. Nobody reads it before the loop has run.
  IRInst* NewPhi(LoopRegion* loop, IRInst* value) {
    IRInst* phi = NewIRInst(IrPhi, cfg_);
    phi->SetDest(RegR, phi->id);
    phi->AddInput();
    phi->AddInput();
    SetConstArg(phi, EntryEdgeOf(loop), 0);
    phi->SetParm(BackEdgeOf(loop), value);
    loop->header->Insert(phi);
    return phi;
  }

  // What stood before the test is done once more.
  void ReadBehind(LoopRegion* loop, Block* tested) {
    Block* first = loop->header->Next();
    Block* behind = loop->postFooter;
    copier_.Begin();
    copier_.Copy(first, tested, behind);
    cfg_->SplitEdge(behind, behind->successors[0], copier_.CopyOf(first), copier_.CopyOf(tested));
    for (const Read& read : reads_)
      read.reader->SetParm(read.input, copier_.CopyOf(read.reader->GetParm(read.input)));
  }

  CFG* const cfg_;
  ExitTests tests_;
  BlockCopier copier_;
  sc::Vector<Read> reads_;
  sc::Vector<int32_t> counts_;  // that loops have already
  int64_t copiesLeft_ = cfg_->numInsts;
};

}  // namespace

void CountLoops(CFG* cfg) { LoopCounter(cfg).Run(); }

}  // namespace ilc
