/*
 * Replaces loops whose number of iterations is known by copies of their body, either all of them
 * or several per remaining iteration. One Unroller serves both entry points, which differ in their
 * limits and in whether a loop may be written out in part. It keeps a running size of the program
 * in slots, which each loop written out changes, so earlier loops use up room that later ones
 * could have had. Regions and phis are put in order once, at the end.
 */
#include "ilc/opt/loops/unroll.h"

#include "ilc/opt/flow/regions.h"
#include "ilc/opt/loops/iterations.h"
#include "ilc/ssa/build_ssa.h"

namespace ilc {
namespace {

// How long a program and a loop's body may be, in instructions.
struct Limits {
  int64_t program;
  int64_t body;
  bool inPart;
};
constexpr Limits kAtFirst = {4096, 4096, false}, kConverted = {2048, 256, true};

// An operation takes a slot for each channel, four of which make an instruction. Nothing is free, as whatever
// is copied takes time and memory.
int64_t SlotsOf(const Block* block) {
  // Each block costs one slot by itself. With an ALU operation on three channels and a fetch it
  // comes to 1 + 3 + 4 = 8 slots, or two instructions.
  int64_t slots = 1;
  for (const IRInst* inst : block->insts) {
    const AsmSlot kind = inst->info->shape.slot;
    const bool isAlu = kind == AsmSlot::Alu || kind == AsmSlot::Move;
    int64_t channels = 0;
    for (int c = 0; c < 4; ++c) channels += inst->mask[c] != kMasked;
    slots += kind == AsmSlot::None ? 1 : isAlu ? std::max<int64_t>(channels, 1) : 4;
  }
  return slots;
}

class Unroller {
 public:
  Unroller(CFG* cfg, const Limits& limits) : cfg_(cfg), limits_(limits), copier_(cfg) {}

  void Run() {
    UpdateRegions(cfg_);
    for (const Block* block : cfg_->blocks) program_ += SlotsOf(block);
    bool changed = false;
    // Backwards, an inner header comes before the outer one, whose size then includes the inner
    // copies. The next block is fetched first because Unroll may remove this one.
    for (Block *block = cfg_->blocks.Last(), *next; block; block = next) {
      next = block->Prev();
      if (block->IsLoopHeader()) changed |= Unroll(block->loop);
    }
    if (!changed) return;
    cfg_->hasUnrolledLoops = true;
    UpdateRegions(cfg_);
    RemoveUselessPhis(cfg_);
  }

 private:
  bool Unroll(LoopRegion* loop) {
    const int32_t rounds = CountOf(loop);
    if (rounds < 0 || !Iterations::CanWrite(loop)) return false;
    const bool isWhole = loop->unrollFactor <= 0 || loop->unrollFactor == rounds;
    // A loop of no iterations goes whatever its size or its unrollFactor.
    if (rounds == 0 || (isWhole && Fits(loop, rounds))) return WriteOut(loop, rounds);
    return limits_.inPart && WriteInPart(loop, rounds);
  }

  int64_t BodyOf(const LoopRegion* loop) const {
    int64_t slots = 0;
    for (const Block* block = loop->header; block != loop->postFooter; block = block->Next())
      slots += SlotsOf(block);
    return slots;
  }

  bool Fits(const LoopRegion* loop, int64_t copies) const {
    const int64_t body = BodyOf(loop);
    return body <= 4 * limits_.body && program_ + body * (copies - 1) <= 4 * limits_.program;
  }

  bool WriteOut(LoopRegion* loop, int32_t rounds) {
    // The loop itself goes, so five rounds add four bodies, and none takes one away.
    program_ += BodyOf(loop) * (rounds - 1);
    if (rounds > 0) Iterations(loop, &copier_, Iterations::BeforeLoop).Write(rounds);
    RemoveLoop(loop);
    return true;
  }

  // A count that several iterations at a time come to.
  static int32_t FactorOf(const LoopRegion* loop, int32_t rounds) {
    if (loop->unrollFactor > 0) return loop->unrollFactor;
    // The first divisor wins: 12 gives 4, 14 gives 7, 9 gives 3, and 11 gives 1, which leaves the
    // loop alone. If its copies don't fit, no smaller one is tried.
    for (int32_t factor : {4, 7, 5, 3, 2})
      if (rounds % factor == 0) return factor;
    return 1;
  }

  bool WriteInPart(LoopRegion* loop, int32_t rounds) {
    const int32_t factor = FactorOf(loop, rounds);
    if (!loop->isRep || factor <= 1 || factor >= rounds || rounds % factor != 0 || !Fits(loop, factor))
      return false;
    program_ += BodyOf(loop) * (factor - 1);
    // The old body stays as one of the copies. With 12 rounds and a factor of 4, three are added
    // and the loop counts to 3.
    Iterations(loop, &copier_, Iterations::InBody).Write(factor - 1);
    SetConstArg(loop->start, 1, rounds / factor);
    return true;
  }

  CFG* const cfg_;
  const Limits& limits_;
  BlockCopier copier_;
  int64_t program_ = 0;  // slots
};

}  // namespace

void UnrollLoops(CFG* cfg) { Unroller(cfg, kAtFirst).Run(); }
void UnrollConvertedLoops(CFG* cfg) { Unroller(cfg, kConverted).Run(); }

}  // namespace ilc
