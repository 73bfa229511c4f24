/*
 * Turns the statements of a program, told one by one, into blocks and edges of the CFG. frames_ is
 * the stack of open constructs, above a frame for the program or subroutine itself; emit_.block is
 * where instructions go, and null where nobody goes on. Those who leave early wait in gone_ until
 * their path ends, and an if may stay open as a Rest that holds what follows it. Begin() or
 * BeginBehind() comes first; subroutines come after EndProgram(), one at a time, since each needs
 * an empty stack.
 */
#include "ilc/il2ir/flow.h"

namespace ilc::il2ir {
namespace {

// What `left` holds.
constexpr int32_t kBreak = 1, kReturn = 2;

// Sets of those who may have left.
constexpr uint64_t kBreakLeaver = 1;
// Function 2 has bit 3, the value 8, and FunctionOf gets back to it as 62 - 60. Its set must not
// be empty, as __builtin_clzll has no defined result for 0.
constexpr uint64_t LeaverOf(uint32_t function) { return uint64_t{2} << function; }
// The innermost function among them; -1: they only left a switch.
int32_t FunctionOf(uint64_t leavers) { return 62 - __builtin_clzll(leavers); }

}  // namespace

// ---- blocks ----

void Flow::Place(Block* block) {
  emit_.cfg->InsertAfter(last_, block);
  last_ = block;
}

// Goes on in `next`, which comes next in the program.
void Flow::Enter(Block* from, Block* next) {
  emit_.cfg->MakeEdge(from, next);
  Place(next);
  emit_.block = next;
}

void Flow::Begin() {
  last_ = emit_.cfg->entry;
  Enter(last_, emit_.cfg->NewBlock());
  Push(Kind::If);  // without a region: the program
}

// Cuts the edge into the exit and goes on from where it came, with new blocks placed in front of
// the exit. EndProgram() makes such an edge anew.
void Flow::BeginBehind() {
  Block* exit = emit_.cfg->exit;
  if (exit->predecessors.empty()) return emit_.cfg->compiler->Error(sc::SCERR_BAD_PROGRAM);
  Block* end = exit->predecessors[0];
  emit_.cfg->RemoveEdge(end, exit);
  last_ = exit->Prev();
  Enter(end, emit_.cfg->NewBlock());
  Push(Kind::If);
}

void Flow::EndProgram() {
  if (frames_.empty()) return;  // its last statement said so
  CloseRest();
  // Those who returned come back here, so that they reach the exit as well.
  GoOn();
  if (emit_.block) emit_.cfg->MakeEdge(emit_.block, emit_.cfg->exit);
  emit_.block = nullptr;
  frames_.clear();
}

// `ifs` starts from 0 in each loop, since a jump leaves just the ifs within its loop. The
// reference holds until the next push, which may move the frames.
Flow::Frame& Flow::Push(Kind kind) {
  Frame frame;
  frame.kind = kind;
  if (!frames_.empty()) {
    frame.loop = frames_.back().loop;
    frame.ifs = frames_.back().ifs + (kind == Kind::If);
  }
  if (kind == Kind::Loop) {
    frame.loop = static_cast<int32_t>(frames_.size());
    frame.ifs = 0;
  }
  frames_.push_back(frame);
  return frames_.back();
}

// Constructs behind a jump are passed over.
bool Flow::Skips() {
  // The count lets SkipsEnd() tell the end of this construct from that of an open one around it.
  if (emit_.block) return false;
  ++skipped_;
  return true;
}
bool Flow::SkipsEnd() {
  if (skipped_ == 0) return false;
  --skipped_;
  return true;
}

// Whoever has left comes back.
void Flow::GoOn() {
  if (!emit_.block) emit_.block = gone_;
  gone_ = nullptr;
}

// ---- ifs ----

IfRegion* Flow::InnermostIf() const {
  for (size_t i = frames_.size(); i-- > 0;)
    if (frames_[i].region) return frames_[i].region;
  return nullptr;
}

void Flow::OpenIf(IRInst* comparison) {
  if (Skips()) return comparison->Kill();
  CFG* cfg = emit_.cfg;
  IfRegion* region = cfg->NewIf(comparison, InnermostIf())->ifRegion;
  cfg->MakeEdge(emit_.block, region->header);
  Place(region->header);
  Place(region->thenBlock);
  emit_.block = last_;
  Push(Kind::If).region = region;
}

// Sums up the path just written and clears its state, so that the next one starts without leavers.
// A null block means that a jump ended the path; a block that isn't live holds only those who have
// left.
Flow::PathEnd Flow::EndPath() {
  PathEnd end;
  end.block = emit_.block ? emit_.block : gone_;
  end.last = last_;
  end.isLive = emit_.block != nullptr;
  end.leavers = frames_.back().leavers;
  frames_.back().leavers = 0;
  emit_.block = gone_ = nullptr;
  return end;
}

void Flow::Else() {
  if (skipped_ != 0) return;
  CloseRest();
  Frame& frame = frames_.back();
  frame.other = EndPath();
  frame.hasElse = true;
  frame.region->elseBlock = emit_.cfg->NewBlock();
  Enter(frame.region->header, frame.region->elseBlock);
}

// The paths meet. `last` is the last block of both.
void Flow::Join(const PathEnd& first, const PathEnd& second, Block* last, IfRegion* region) {
  // EndPath() has left emit_.block null, so when both paths jumped away and the footer has no
  // predecessor, what follows is dropped. When all who arrive have left, the new block becomes
  // gone_ instead.
  last_ = last;
  Place(region->footer);
  for (Block* end : {first.block, second.block})
    if (end) emit_.cfg->MakeEdge(end, region->footer);
  if (region->footer->predecessors.empty()) return;
  Enter(region->footer, emit_.cfg->NewBlock());
  if (first.isLive || second.isLive) return;
  gone_ = emit_.block;
  emit_.block = nullptr;
}

void Flow::CloseIf() {
  if (SkipsEnd()) return;
  CloseRest();
  if (!frames_.back().hasElse) Else();
  const PathEnd first = frames_.back().other, second = EndPath();
  const Leavers leavers = first.leavers | second.leavers;
  frames_[frames_.size() - 2].leavers |= leavers;

  // If one path goes on whole and the other not at all, what follows can stand on the first
  // without a test of left_. For "if (a) return; b;" the first path isn't live and the empty else
  // is, so b goes there. A loop's break needs none of this, as its edge passes the footer by.
  const bool firstGoesOn = first.isLive && first.leavers == 0 && !second.isLive;
  const bool secondGoesOn = second.isLive && second.leavers == 0 && !first.isLive;
  const bool isLeft = leavers != 0 || frames_.back().continues;
  if (isLeft && !frames_.back().isCase && (firstGoesOn || secondGoesOn)) {
    Frame& frame = frames_.back();
    frame.kind = Kind::Rest;
    frame.restIsFirst = firstGoesOn;
    frame.function = leavers == 0 ? -1 : FunctionOf(leavers);
    frame.other = firstGoesOn ? second : first;
    emit_.block = (firstGoesOn ? first : second).block;
    // New blocks have to follow those of their own path, which may stand in front of the other's.
    last_ = (firstGoesOn ? first : second).last;
    return;
  }
  const Frame frame = frames_.back();
  frames_.pop_back();
  Join(first, second, second.last, frame.region);
  if (leavers != 0 && !frame.isCase && emit_.block) Guard(leavers);
}

// What follows is for those who haven't left.
void Flow::Guard(Leavers leavers) {
  // The leavers get an empty else path that is complete at once; its isLive stays false. It
  // carries no leavers, because the callers have already handed them to the frame around.
  IRInst* test = emit_.Make(IrCmp1D, nullptr, {Value(left_).Channel(0)});
  test->Data<ComparePayload>().relation = RelIntEq;
  OpenIf(test);
  Frame& frame = frames_.back();
  Block* first = emit_.block;
  frame.region->elseBlock = emit_.cfg->NewBlock();
  Enter(frame.region->header, frame.region->elseBlock);
  frame.kind = Kind::Rest;
  frame.restIsFirst = true;
  frame.function = FunctionOf(leavers);
  frame.other.block = frame.other.last = emit_.block;
  // Writing returns to the then block, in front of the else block that was just placed.
  emit_.block = last_ = first;
}

// Ends the ifs in which the rest of a path stands, or only those of one function.
void Flow::CloseRest(int32_t function) {
  // Rests nest, so the innermost closes first and passes its leavers outwards. With a function
  // given, the loop stops at another one's rest, which goes on behind this function's end.
  while (frames_.back().kind == Kind::Rest && (function < 0 || frames_.back().function == function)) {
    const PathEnd rest = EndPath();
    const Frame frame = frames_.back();
    frames_.pop_back();
    frames_.back().leavers |= rest.leavers;
    Join(frame.other, rest, frame.restIsFirst ? frame.other.last : rest.last, frame.region);
  }
}

// ---- returns ----

void Flow::SetLeft(const Value& value) {
  // The register is made at the first need and zeroed in the entry block, so that a guard reads 0
  // where nobody has left.
  if (!left_) {
    left_ = emit_.Temp();
    Block* block = emit_.block;
    emit_.block = emit_.cfg->entry;
    emit_.Emit(IrMovFloat, Result(left_, ScalarMask[0]), {0});
    emit_.block = block;
  }
  emit_.Emit(IrMovFloat, Result(left_, ScalarMask[0]), {value});
}

void Flow::Leave(int32_t reason, Leavers leaver) {
  if (!emit_.block) return;
  SetLeft(reason);
  frames_.back().leavers |= leaver;
  gone_ = emit_.block;
  emit_.block = nullptr;
}

void Flow::Return(uint32_t number, uint32_t loops) {
  if (loops == 0 || !emit_.block) return Leave(kReturn, LeaverOf(number));
  SetLeft(kReturn);
  LeaveLoop(LeaverOf(number), loops);
}

void Flow::LeaveLoop(Leavers leavers, uint32_t loops) {
  // The leavers go to the loop's frame, not the if's, because a jump ends this path; CloseLoop()
  // deals with them. For a return out of three loops outerLoops is 2 here, then 1 and 0 in the
  // frames of the next two.
  Frame& loop = frames_[frames_.back().loop];
  loop.leavers |= leavers;
  loop.outerLoops = loops - 1;
  Jump(BlockKind::Break);
}

void Flow::EndFunction(uint32_t number) {
  if (skipped_ != 0) return;
  CloseRest(static_cast<int32_t>(number));
  if (!(frames_.back().leavers & LeaverOf(number))) return;
  frames_.back().leavers &= ~LeaverOf(number);
  GoOn();
  // Without this, later guards would still take those who came back for gone.
  if (emit_.block) SetLeft(0);
}

// ---- loops ----

Flow::Frame& Flow::OpenRegion(IRInst* start) {
  CFG* cfg = emit_.cfg;
  const int32_t outer = frames_.back().loop;
  LoopRegion* around = outer < 0 ? nullptr : frames_[outer].loopRegion;
  LoopRegion* region = cfg->NewLoop(start, around)->loop;
  cfg->MakeEdge(emit_.block, region->header);
  Place(region->header);
  Enter(region->header, cfg->NewBlock());
  Frame& frame = Push(Kind::Loop);
  frame.loopRegion = region;
  return frame;
}

LoopRegion* Flow::OpenLoop(IRInst* start) {
  if (Skips()) {
    start->Kill();
    return nullptr;
  }
  return OpenRegion(start).loopRegion;
}

LoopRegion* Flow::OpenCountedLoop(IRInst* start, const Value& first, const Value& step) {
  if (Skips()) {
    start->Kill();
    return nullptr;
  }
  if (first.reg && first.reg->type == RegI && !emit_.cfg->chip->IsPDFamily()) {
    // Operations of these chips can't read the client's integers.
    Frame& frame = OpenRegion(start);
    frame.body = emit_.block;
    return frame.loopRegion;
  }
  // The first value is set before the region opens, or each iteration would set it again.
  // CloseLoop() adds the step.
  VRegInfo* index = emit_.Temp();
  emit_.Emit(IrMovFloat, Result(index, ScalarMask[0]), {first});
  Frame& frame = OpenRegion(start);
  frame.reg = index;
  frame.step = step;
  return frame.loopRegion;
}

Flow::Frame* Flow::CountedLoop() {
  for (int32_t i = frames_.empty() ? -1 : frames_.back().loop; i >= 0;) {
    Frame& frame = frames_[i];
    if (frame.reg || frame.body) return &frame;
    // A loop's frame names itself in `loop`, so the frame before it tells the next loop outwards.
    i = i == 0 ? -1 : frames_[static_cast<size_t>(i) - 1].loop;
  }
  return nullptr;
}

VRegInfo* Flow::LoopIndex() {
  Frame* frame = CountedLoop();
  if (!frame || frame->reg) return frame ? frame->reg : nullptr;
  IRInst* start = frame->loopRegion->start;
  frame->loopRegion->indexUsed = true;
  frame->reg = emit_.Temp();
  // The index is read in the block that begins the body, not where the translation stands: that
  // may be on one path of an if, and later readers share the register.
  Block* block = std::exchange(emit_.block, frame->body);
  emit_.Emit(IrLoopIndex, Result(frame->reg, ScalarMask[0]), {Value(start->In(1).reg())});
  emit_.block = block;
  return frame->reg;
}

void Flow::CloseLoop() {
  if (SkipsEnd()) return;
  CloseRest();
  GoOn();
  CFG* cfg = emit_.cfg;
  const Frame frame = frames_.back();
  LoopRegion* region = frame.loopRegion;
  frames_.pop_back();
  if (emit_.block) cfg->MakeEdge(emit_.block, region->footer);
  Place(region->footer);
  if (!region->footer->predecessors.empty()) {
    emit_.block = region->footer;
    // `body` marks the loops that the chip counts, whose `reg` LoopIndex() may have set as well.
    // The step stands in the footer, where continues arrive too.
    const bool countsItself = frame.reg && !frame.body;
    if (countsItself) emit_.Emit(IrAddInt, Result(frame.reg, ScalarMask[0]), {Value(frame.reg), frame.step});
    cfg->MakeEdge(region->footer, region->header);
  }
  // Other loops are left only by breaks, so without one nothing behind them is reached.
  if (!region->isWhile) {
    Enter(region->header, cfg->NewBlock());
    cfg->MakeEdge(emit_.block, region->postFooter);
  }
  Place(region->postFooter);
  emit_.block = nullptr;
  if (region->postFooter->predecessors.empty()) return;
  Enter(region->postFooter, cfg->NewBlock());
  if (frame.leavers == 0) return;

  if (frame.outerLoops == 0) {
    frames_.back().leavers |= frame.leavers;
    return Guard(frame.leavers);
  }
  // The return has more loops to leave, so those who have left break again. That is an edge, and
  // the others need no guard.
  IRInst* test = emit_.Make(IrCmp1D, nullptr, {Value(left_).Channel(0)});
  test->Data<ComparePayload>().relation = RelIntNe;
  OpenIf(test);
  LeaveLoop(frame.leavers, frame.outerLoops);
  CloseIf();
}

void Flow::Jump(BlockKind kind) {
  if (!emit_.block) return;
  LoopRegion* loop = frames_[frames_.back().loop].loopRegion;
  Block* jump = emit_.cfg->NewBlock(kind);
  jump->loop = loop;
  jump->ifDepth = frames_.back().ifs;
  ++(kind == BlockKind::Break ? loop->numBreaks : loop->numContinues);
  Enter(emit_.block, jump);
  emit_.cfg->MakeEdge(jump, kind == BlockKind::Break ? loop->postFooter : loop->footer);
  emit_.block = nullptr;
}

void Flow::Break() { Jump(BlockKind::Break); }

// From an if that stands in the loop itself, or in the rest of such ones, the path leads to the iteration's
// end. Too many of them would be nested too deep.
void Flow::Continue() {
  constexpr int32_t kMostIfs = 8;
  if (!emit_.block) return;
  // Finds the frame around the if and the rests that hold it. When that is the loop, the path
  // waits in gone_ and CloseIf() puts what follows on the other one. Any other continue is an
  // edge, even one that stands directly in the loop.
  size_t around = frames_.size() - 1;
  if (frames_[around].kind == Kind::If && !frames_[around].isCase && frames_[around].ifs <= kMostIfs)
    while (frames_[--around].kind == Kind::Rest) continue;
  if (frames_[around].kind != Kind::Loop || around + 1 == frames_.size()) return Jump(BlockKind::Continue);
  frames_.back().continues = true;
  gone_ = std::exchange(emit_.block, nullptr);
}

// ---- switches ----

// Each case is an if, on whose other path the next one stands. Many would be nested too deep: they are the
// leaves of a tree.
void Flow::OpenSwitch(const Value& selector, const std::vector<uint32_t>& values) {
  if (Skips()) return;
  VRegInfo* reg = emit_.Temp();
  emit_.Emit(IrMovFloat, Result(reg, ScalarMask[0]), {selector.Channel(0)});
  Frame& frame = Push(Kind::Switch);
  frame.reg = reg;
  frame.switchBlock = emit_.block;
  if (values.empty()) return;
  frame.isInTree = true;
  trees_.push_back({{values.begin(), values.end()}, emit_.Temp()});
  emit_.Emit(IrMovFloat, Result(trees_.back().isMissed, ScalarMask[0]), {0});
}

void Flow::OpenTest(RelOp relation, int32_t value) {
  // This is a copy, as OpenIf() pushes a frame and may move the others.
  const Frame around = frames_.back();
  IRInst* test = emit_.Make(IrCmp2, nullptr, {Value(around.reg).Channel(0), value});
  test->Data<ComparePayload>().relation = relation;
  OpenIf(test);
  Frame& frame = frames_.back();
  frame.isCase = true;
  frame.isInTree = around.isInTree;
  frame.reg = around.reg;
  frame.region->isSwitchPart = true;
  frame.region->switchBlock = around.switchBlock;
  frame.switchBlock = frame.region->header;
}

void Flow::OpenCase(int32_t value) {
  if (skipped_ != 0) return;
  if (frames_.back().isInTree && trees_.back().next++ == trees_.back().leafEnd) FindLeaf(trees_.back());
  OpenTest(RelEqInt, value);
}

// Goes to the next one.
void Flow::FindLeaf(Tree& tree) {
  constexpr size_t kLargestLeaf = 4;
  // With ten values the first call tests for less than values[5], then values[2], which leaves
  // cases 0 and 1 as a leaf. The next leaf, cases 2 to 4, is the inner test's second path. The
  // outer one's second path is split again, into 5 to 6 and 7 to 9.
  size_t end = tree.values.size();
  if (tree.leafEnd != 0) {
    CloseLeaf(tree);
    // While cases that were told are still to come, some node is on its first path, so the nodes
    // don't run out.
    for (; tree.nodes.back().isOnSecond; tree.nodes.pop_back()) CloseIf();
    Else();
    tree.nodes.back().isOnSecond = true;
    end = tree.nodes.back().end;
  }
  for (tree.leaf = tree.leafEnd; end - tree.leaf > kLargestLeaf;) {
    const size_t middle = tree.leaf + (end - tree.leaf) / 2;
    OpenTest(RelLtInt, tree.values[middle]);
    tree.nodes.push_back({end, false});
    end = middle;
  }
  tree.leafEnd = end;
}

void Flow::CloseLeaf(const Tree& tree) {
  // This has to come before the ifs close: behind them stand those who took a case, too.
  if (emit_.block) emit_.Emit(IrMovFloat, Result(tree.isMissed, ScalarMask[0]), {1});
  for (size_t i = tree.leaf; i < tree.leafEnd; ++i) CloseIf();
}

void Flow::EndCase() { Else(); }

void Flow::OpenDefault() {
  // Without a tree nothing is to be done: EndCase() has already gone to the last case's other
  // path, where the default belongs.
  if (skipped_ != 0 || !frames_.back().isInTree) return;
  const Tree& tree = trees_.back();
  CloseLeaf(tree);
  for (size_t i = 0; i < tree.nodes.size(); ++i) CloseIf();
  // Each leaf has a path that took no case. isMissed gathers them, so that the default is written
  // once.
  IRInst* test = emit_.Make(IrCmp1D, nullptr, {Value(tree.isMissed).Channel(0)});
  test->Data<ComparePayload>().relation = RelIntNe;
  OpenIf(test);
  frames_.back().isCase = true;
}

void Flow::BreakSwitch() { Leave(kBreak, kBreakLeaver); }

void Flow::CloseSwitch() {
  if (SkipsEnd()) return;
  for (CloseRest(); frames_.back().isCase;) CloseIf();
  if (frames_.back().isInTree) trees_.pop_back();
  const Leavers leavers = frames_.back().leavers, returns = leavers & ~kBreakLeaver;
  frames_.pop_back();
  frames_.back().leavers |= returns;
  if (leavers & kBreakLeaver) {
    GoOn();
    // A break left 1 and a return 2: 1 & 2 is 0 and 2 & 2 stays 2, so only those who returned
    // still count as gone.
    SetLeft(returns != 0 ? emit_.Emit(IrAndInt, {Value(left_).Channel(0), kReturn}) : Value(0));
  }
  if (returns != 0 && emit_.block) Guard(returns);
}

// ---- subroutines ----

void Flow::Call(uint32_t label) {
  if (!emit_.block) return;
  if (IfRegion* around = InnermostIf()) around->noCall = false;
  Subroutine* callee = SubroutineOf(label);
  Enter(emit_.block, emit_.cfg->NewCall(callee));
  Enter(emit_.block, emit_.cfg->NewBlock());
}

Subroutine* Flow::SubroutineOf(uint32_t label) {
  // Whichever comes first makes it, a call or the subroutine itself.
  Subroutine*& subroutine = subroutines_[label];
  if (!subroutine) subroutine = emit_.cfg->NewSubroutine(static_cast<int32_t>(label))->subroutine;
  return subroutine;
}

// Subroutines stand behind the program's exit.
void Flow::BeginSubroutine(uint32_t label) {
  subroutine_ = SubroutineOf(label);
  last_ = emit_.cfg->blocks.Last();
  Place(subroutine_->entry);
  Enter(subroutine_->entry, emit_.cfg->NewBlock());
  Push(Kind::If);
}

void Flow::EndSubroutine() {
  // Returns of a subroutine count as function 0's. The callers share left_, so it has to be 0
  // again for those who returned.
  EndFunction(0);
  if (emit_.block) emit_.cfg->MakeEdge(emit_.block, subroutine_->exit);
  Place(subroutine_->exit);
  emit_.block = nullptr;
  frames_.clear();
}

// ---- barriers ----

void Flow::Barrier(IRInst* fence) {
  if (!emit_.block) return fence->Kill();
  Block* block = emit_.cfg->NewBlock(BlockKind::SyncBarrier);
  block->barrier = fence;
  // The fence gets a block of its own, so it is appended between the two calls of Enter().
  Enter(emit_.block, block);
  emit_.Append(fence);
  Enter(block, emit_.cfg->NewBlock());
  emit_.cfg->compute.hasBarrier |= fence->Has<FencePayload>() && fence->Data<FencePayload>().threads;
}

}  // namespace ilc::il2ir
