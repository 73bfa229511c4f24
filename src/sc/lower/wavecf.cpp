// Turns the regions of a program into changes of EXEC and into branches of the whole wave.

#include "sc/lower/wavecf.h"

#include "sc/core/compiler.h"
#include "sc/ir/structure.h"
#include "sc/lower/valid_mask.h"
#include "sc/lower/wave_code.h"

namespace sc {

// ---- what the steps share ----

SCOperand* GetActiveExec(const FuncRegion* func) {
  SCBlock* entry = func->header;
  for (SCInst* inst = entry->GetFirstAfterPhis(); inst; inst = inst->Next())
    if (inst->Is(op::sys_input, op::init_opnd) && inst->Dst() && inst->Dst()->kind == SCREG_EXEC)
      return inst->Dst();
  SCBuilder b(entry->cfg->compiler);
  return SetActiveLanes(b.AfterPhis(entry).run(func->isMain ? op::sys_input : op::init_opnd))->Dst();
}

SCInst* SetActiveLanes(SCInst* inst) {
  inst->SetDstRegWithSize(inst->NumDsts(), SCREG_EXEC, 0, 8);
  return inst;
}

SCInst* AppendBranch(SCBlock* from, SCOpcode opcode, SCBlock* to) {
  assert(!from->GetCFInst());
  SCInst* branch = MakeSCInst(from->cfg->compiler, opcode);
  branch->SetSrcLabel(0, to);
  from->Append(branch);
  from->cfg->AddToRootSet(branch);
  return branch;
}

void InsertUnconditionalJump(SCBlock* from, SCBlock* to) {
  if (from->GetCFInst()) from = CreateBlockOnEdge(from, to, true);
  AppendBranch(from, op::s_branch, to);
}

void JumpToSuccessor(SCBlock* block) {
  SCBlock* succ = block->NumSuccs() == 1 ? block->GetSuccessor(0) : nullptr;
  const SCInst* last = block->GetCFInst();
  if (succ && succ != block->Next() && !(last && last->IsBranch())) InsertUnconditionalJump(block, succ);
}

namespace {

// ---- branches of the whole wave ----

// How a branch that all lanes take together is written: a comparison, and a branch that is taken when it
// doesn't hold.
struct WaveTest {
  SCOpcode branch;
  SCOpcode vectorCompare;
  SCOpcode scalarCompare;
};
constexpr WaveTest kWaveTests[] = {
    {op::if_wv_f32, op::v_cmp_f32, op::none},      {op::if_wv_f64, op::v_cmp_f64, op::none},
    {op::if_wv_i32, op::v_cmp_i32, op::s_cmp_i32}, {op::if_wv_u32, op::v_cmp_u32, op::s_cmp_u32},
    {op::if_wv_i64, op::v_cmp_i64, op::none},      {op::if_wv_u64, op::v_cmp_u64, op::none},
    {op::if_wv_bit0, op::none, op::s_bitcmp0_b32}, {op::if_wv_bit1, op::none, op::s_bitcmp1_b32},
};

const WaveTest* FindWaveTest(const SCInst* branch) {
  for (const WaveTest& test : kWaveTests)
    if (branch->Is(test.branch)) return &test;
  return nullptr;
}

// A vector instruction reads one scalar register at most, and comparisons want their second value in a vector
// register.
SCSource SecondInVector(SCBuilder& b, const SCInst* branch) {
  const SCSource second(branch, 1);
  if (branch->GetSrcOperand(1)->IsVector()) return second;
  return b.vop(second.size() > 4 ? op::v_mov_b64 : op::v_mov_b32, second);
}

SCInst* CompareVectors(SCBuilder& b, SCOpcode opcode, const SCInst* branch) {
  SCInst* compare = b.run(opcode, SCSource(branch, 0), SecondInVector(b, branch));
  compare->cond = branch->cond;
  return compare;
}

struct Taken {
  SCOpcode opcode;  // the branch that is taken when the condition doesn't hold
  SCOperand* flag;  // what it looks at
};

Taken WriteFlag(SCInst* compare, SCRegType flag, SCOpcode opcode) {
  compare->SetDstRegWithSize(0, flag, 0, flag == SCREG_VCC ? 8 : 4);
  return {opcode, compare->Dst()};
}

Taken TestWave(const SCInst* branch, SCOperand* execInput, SCBuilder& b) {
  const SCSource first(branch, 0);
  if (branch->Is(op::if_wv_vccnz, op::if_wv_vccz)) {
    // The mask may have bits for lanes that don't run.
    SCInst* copy = b.run(op::s_and_b64, first, execInput);
    return WriteFlag(copy, SCREG_VCC, branch->Is(op::if_wv_vccnz) ? op::s_cbranch_vccz : op::s_cbranch_vccnz);
  }
  const WaveTest* test = FindWaveTest(branch);
  if (!test) b.block()->cfg->compiler->Error(SCERR_INTERNAL);
  const bool isScalar = !branch->GetSrcOperand(0)->IsVector() && !branch->GetSrcOperand(1)->IsVector();
  if (test->scalarCompare == op::none || !isScalar)
    return WriteFlag(CompareVectors(b, test->vectorCompare, branch), SCREG_VCC, op::s_cbranch_vccz);

  SCInst* compare = b.run(test->scalarCompare, first, SCSource(branch, 1));
  const bool isUnequal = branch->cond == SCCMP_NE;  // the older chips lack this comparison for some types
  compare->cond = isUnequal ? SCCMP_EQ : branch->cond;
  return WriteFlag(compare, SCREG_SCC, isUnequal ? op::s_cbranch_scc1 : op::s_cbranch_scc0);
}

// The wave goes on to the next block when the condition holds, to `otherwise` when it doesn't.
void EmitWholeWaveBranch(SCInst* branch, SCOperand* execInput, SCBlock* otherwise) {
  SCBlock* block = branch->block;
  SCBuilder b(block->cfg->compiler);
  const Taken taken = TestWave(branch, execInput, b.Before(branch));
  branch->RemoveAndDelete();
  AppendBranch(block, taken.opcode, otherwise)->SetSrcOperand(1, taken.flag);
}

// ---- which lanes take the first path of an if ----

struct LaneCondition {
  SCSource mask;
  bool wanted;  // the bit of those lanes
};

// Also for branches of the whole wave, where only some lanes may be there.
LaneCondition GetLaneCondition(const SCInst* branch, SCBuilder& b) {
  if (IsForLanes(branch)) return {SCSource(branch, 0), branch->Is(op::if_th_bit1)};
  if (branch->Is(op::if_wv_vccnz, op::if_wv_vccz)) return {SCSource(branch, 0), branch->Is(op::if_wv_vccnz)};
  if (branch->Is(op::if_wv_bit0, op::if_wv_bit1)) {
    SCInst* bit = b.vop(op::v_bfe_u32, SCSource(branch, 0), SecondInVector(b, branch), 1);
    return {b.cmp(op::v_cmp_u32, SCCMP_NE, 0, bit), branch->Is(op::if_wv_bit1)};
  }
  const WaveTest* test = FindWaveTest(branch);
  if (!test) b.block()->cfg->compiler->Error(SCERR_INTERNAL);
  SCInst* compare = CompareVectors(b, test->vectorCompare, branch);
  return {SCSource(b.add(compare, SCREG_BOOL, 8)), true};
}

// Keeps those active whose bit is as wanted, or the others.
void NarrowTo(const LaneCondition& condition, bool others, const SCSource& lanes, SCBuilder& b) {
  const SCOpcode opcode = condition.wanted != others ? op::s_and_b64 : op::s_andn2_b64;
  SetActiveLanes(b.run(opcode, lanes, condition.mask));
}

// ---- the walk ----

class WaveCFGen {
 public:
  WaveCFGen(SCCFG* cfg, const PixelLanes& pixels)
      : cfg_(cfg),
        b_(cfg->compiler),
        pixels_(pixels),
        ifs_(&cfg->compiler->passArena, 16),
        loops_(&cfg->compiler->passArena, 16),
        parted_(&cfg->compiler->passArena, 16),
        seenFor_(&cfg->compiler->passArena) {}

  // The loop visits the blocks that it makes, too.
  void Run() {
    for (SCBlock* block = cfg_->blocks.First(); block; block = block->Next()) Visit(block);
  }

 private:
  struct OpenIf {
    CFRegion* region;
    SCBlock* elseStart;  // null: there is nothing to do
    SCOperand* lanes;    // those that came to the if; null when the wave takes one path
    uint32_t left;       // how often lanes had left the loop before
  };
  struct OpenLoop {
    WhileLoop* loop;
    bool endsByPixels;  // see EndsByPixelsOnly
    uint32_t parted;    // ifs around the loop in which lanes are parted
    uint32_t left;      // breaks and continues so far that not all lanes take
    // Null until they are needed.
    SCInst* execSave;      // those that came to the loop
    SCInst* breakMask;     // those that are still in it; breaks take lanes out
    SCInst* continueMask;  // those that aren't yet done with this iteration; continues take lanes out
  };

  // The innermost one.
  const OpenLoop& Loop() const { return loops_.end()[-1]; }

  void Visit(SCBlock* block) {
    CFRegion* region = block->region;
    // Also when that side begins with a region of its own.
    if (!ifs_.empty() && ifs_.back().elseStart == block) EmitElseStart(block);
    if (region->header == block) {
      if (region->IsFuncRegion()) execInput_ = GetActiveExec(region->AsFuncRegion());
      if (region->IsIf()) EmitIfStart(region);
      if (region->IsWhileLoop()) EmitLoopStart(region->AsWhileLoop());
      if (region->IsJumpTableRegion()) EmitJumpTable(region->AsJumpTableRegion());
    } else if (region->IfEnd() == block) {
      if (region->IsIf()) EmitIfEnd(block);
      if (region->IsWhileLoop()) EmitLoopEnd(block);
    }
    if (block->IsLoopFooter() && !block->GetCFInst()) GoBack(region->AsWhileLoop());
    LeaveLoop(block);
  }

  // ---- ifs ----

  // The loop has one exit edge, and it begins in this if. An if stays one with a break when an earlier step
  // has removed that break.
  static bool IsOnlyExit(CFRegion* region) {
    const WhileLoop* loop = region->IsIfWithBreak() ? region->parent->AsWhileLoop() : nullptr;
    return loop && loop->simpleExit && loop->exit->GetPredecessor(0)->region == region;
  }

  void EmitIfStart(CFRegion* region) {
    SCInst* branch = region->header->GetCFInst();
    const bool isOnlyExit = IsOnlyExit(region);
    SeparatePaths(region);
    const uint32_t left = loops_.empty() ? 0 : loops_.back().left;
    const bool lanesMayStay = region->IsIfWithBreak() && !loops_.empty() && !AllLanesAreHere();
    if (isOnlyExit) return StopLanes(branch);
    if (IsForLanes(branch) || lanesMayStay)
      PartLanes(region, branch, left);
    else
      ChoosePath(region, branch, left);
  }

  // Each path needs a block of its own where lanes can be counted out.
  void SeparatePaths(CFRegion* region) {
    SCBlock* header = region->header;
    for (int i : {0, 1}) {
      SCBlock* succ = header->GetSuccessor(i);
      if (!LeavesIf(header, succ) && !(i == 0 && succ == region->IfEnd())) continue;
      SCBlock* between = CreateBlockOnEdge(header, succ, true);
      if (i == 0) continue;
      between->DListNode::Remove();
      between->DListNode::InsertBefore(region->IfEnd());
    }
  }

  // In loops with one exit edge.
  void StopLanes(SCInst* branch) {
    RunOnInto(branch->block->GetSuccessor(1));
    NarrowTo(GetLaneCondition(branch, b_.Before(branch)), true, execInput_, b_);
    branch->RemoveAndDelete();
  }

  // The lanes of the first path run, then those of the other one.
  void PartLanes(CFRegion* region, SCInst* branch, uint32_t left) {
    SCBlock* header = region->header;
    const LaneCondition condition = GetLaneCondition(branch, b_.Before(branch));
    SCOperand* lanes = CreateExecSaveForIf(branch);
    NarrowTo(condition, false, lanes, b_.Before(branch));
    branch->RemoveAndDelete();

    SCBlock* others = CreateBlockOnEdge(header, header->GetSuccessor(1), false);
    SkipWithoutLanes(header, others);
    ifs_.push_back({region, others, lanes, left});
    parted_.push_back(others);
  }

  void ChoosePath(CFRegion* region, SCInst* branch, uint32_t left) {
    SCBlock* other = region->header->GetSuccessor(1);
    EmitWholeWaveBranch(branch, execInput_, other);
    ifs_.push_back({region, other == region->IfEnd() ? nullptr : other, nullptr, left});
  }

  void SkipWithoutLanes(SCBlock* block, SCBlock* to) {
    AppendBranch(block, op::s_cbranch_execz, to)->SetSrcOperand(1, execInput_);
  }

  void EmitElseStart(SCBlock* block) {
    OpenIf& current = ifs_.back();
    SCBlock* end = current.region->IfEnd();
    if (!current.lanes) {
      if (HasEdge(block->Prev(), end)) InsertUnconditionalJump(block->Prev(), end);
      return;
    }
    SetActiveLanes(b_.AtEnd(block).run(op::s_andn2_b64, current.lanes, execInput_));
    if (LanesHaveLeft(current)) UpdateExecWithBreakContinue(execInput_);
    SkipWithoutLanes(block, end);
    RunOnInto(block);
    parted_.back() = end;
  }

  void EmitIfEnd(SCBlock* block) {
    if (ifs_.empty() || ifs_.back().region != block->region) return;  // lanes only stopped
    const OpenIf ended = ifs_.pop_back();
    if (!ended.lanes) return;
    parted_.pop_back();
    RunOnInto(block);
    b_.AfterPhis(block);
    if (!LanesHaveLeft(ended)) {
      CreateExecRestore(b_, ended.lanes);
      return;
    }
    SCInst* last = UpdateExecWithBreakContinue(ended.lanes);
    if (SCBlock* next = FindNextLanes()) {
      cfg_->SplitBlockBefore(block, last->Next());
      SkipWithoutLanes(block, next);
    }
  }

  bool LanesHaveLeft(const OpenIf& since) const {
    return !loops_.empty() && since.region->IsIfWithBreak() && Loop().left != since.left;
  }

  // Makes those of the lanes active that have left neither the loop nor its iteration.
  SCInst* UpdateExecWithBreakContinue(SCOperand* lanes) {
    SCInst* inLoop = SetActiveLanes(b_.run(op::s_and_b64, lanes, Loop().breakMask));
    return Loop().continueMask ? SetActiveLanes(b_.run(op::s_and_b64, execInput_, Loop().continueMask))
                               : inLoop;
  }

  // Where lanes of this iteration wait when none is active; null when there can't be any.
  SCBlock* FindNextLanes() const {
    const OpenLoop& loop = Loop();
    if (parted_.size() > loop.parted) return parted_.end()[-1];
    return loop.continueMask ? loop.loop->footer : nullptr;
  }

  // The wave comes from the block before, which is on another path for lanes.
  static void RunOnInto(SCBlock* block) {
    if (!HasEdge(block->Prev(), block)) AddSequencingEdge(block->Prev(), block);
  }

  SCOperand* CreateExecSaveForIf(SCInst* branch) {
    SCOperand* saved = LocatePreviousExecSaveForIf(branch);
    return saved ? saved : CreateExecSave(b_.Before(branch), execInput_)->Dst();
  }

  // The mask that the if before this one has just made active again, if nothing much happened since.
  static SCOperand* LocatePreviousExecSaveForIf(const SCInst* branch) {
    const SCBlock* block = branch->block;
    for (const SCInst* inst = branch->Prev(); inst; inst = inst->Prev())
      if (WritesExec(inst)) return nullptr;
    constexpr int kMostBetween = 4;
    for (int seen = 0;;) {
      if (block->NumPreds() != 1 || !block->seqPreds.empty()) return nullptr;
      block = block->GetPredecessor(0);
      if (block->NumSuccs() != 1 || !block->seqSuccs.empty()) return nullptr;
      for (const SCInst* inst = block->insts.Last(); inst; inst = inst->Prev()) {
        if (inst->Is(op::s_mov_b64) && WritesExec(inst) && block->IsIfFooter() &&
            inst->GetSrcOperand(0)->kind == SCREG_BOOL)
          return inst->GetSrcOperand(0);
        if (inst->IsScalar() || inst->IsCF() || WritesExec(inst) || ++seen > kMostBetween) return nullptr;
      }
    }
  }

  // ---- loops ----

  void EmitLoopStart(WhileLoop* loop) {
    const bool endsByPixels = pixels_.missStores && EndsByPixelsOnly(loop, pixels_.missAtomics, &seenFor_);
    loops_.push_back({loop, endsByPixels, parted_.size(), 0, nullptr, nullptr, nullptr});
    if (SCInst* branch = loop->header->GetCFInst())
      EmitWholeWaveBranch(branch, execInput_, loop->header->GetSuccessor(1));
    loop->simpleExit = CheckForSimpleSingleExitLoop(loop);
    if (loop->simpleExit) loops_.back().execSave = SaveBefore(loop);
  }

  SCInst* SaveBefore(const WhileLoop* loop) {
    return CreateExecSave(b_.BeforeCF(GetPreheader(loop)), execInput_);
  }

  // All lanes that run in the loop take the block that the walk has come to.
  bool AllLanesAreHere() const {
    const OpenLoop& loop = Loop();
    return parted_.size() == loop.parted && !loop.loop->HasContinue();
  }

  // From inside an if, a break or a continue.
  static bool LeavesIf(const SCBlock* from, const SCBlock* to) {
    return (to->IsPostLoopFooter() || to->IsLoopFooter()) && from->GetRegionBehind() != to->region;
  }

  void LeaveLoop(SCBlock* block) {
    for (SCBlock* succ : block->succs) {
      if (!LeavesIf(block, succ)) continue;
      succ->IsPostLoopFooter() ? EmitLoopBreak(block, succ) : EmitLoopContinue(block, succ);
      return;
    }
  }

  void EmitLoopBreak(SCBlock* block, SCBlock* exit) {
    OpenLoop& loop = loops_.back();
    if (loop.loop->simpleExit) return SkipWithoutLanes(block, exit);
    if (AllLanesAreHere()) return InsertUnconditionalJump(block, exit);
    CountLanes(loop);
    TakeOut(block, op::break_, loop.breakMask, exit);
  }

  void EmitLoopContinue(SCBlock* block, SCBlock* footer) {
    OpenLoop& loop = loops_.back();
    CountLanes(loop);
    if (!loop.continueMask)
      loop.continueMask = CreateExecSave(b_.AfterPhis(loop.loop->header->GetSuccessor(0)), execInput_);
    TakeOut(block, op::continue_, loop.continueMask, footer);
  }

  void CountLanes(OpenLoop& loop) {
    ++loop.left;
    if (loop.breakMask) return;
    loop.execSave = SaveBefore(loop.loop);
    loop.breakMask = SaveBefore(loop.loop);
  }

  // The wave goes to `to` when this takes the last lanes.
  void TakeOut(SCBlock* block, SCOpcode opcode, SCInst* mask, SCBlock* to) {
    SCInst* out = AppendBranch(block, opcode, to);
    out->SetSrcOperand(1, mask->Dst());
    out->SetSrcOperand(2, execInput_);
    out->location = block->location;
  }

  void GoBack(WhileLoop* loop) {
    const OpenLoop& current = loops_.back();
    if (current.continueMask) CreateExecRestore(b_.AfterPhis(loop->footer), current.breakMask);
    LeaveWithoutPixels(loop);
    SCInst* jump = AppendBranch(loop->footer, op::s_branch, loop->header);
    if (current.breakMask) jump->SetSrcOperand(1, current.breakMask->Dst());  // needed in the next iteration
  }

  // Killed pixels that run on may never come to one of the loop's exits, nor may helper lanes that wait for
  // what only pixels do.
  void LeaveWithoutPixels(WhileLoop* loop) {
    SCBlock* end = loop->footer;
    SCOperand* pixels = loops_.back().endsByPixels ? FindCoveredPixelsLeft(pixels_, end)
                                                   : FindPixelsLeft(pixels_, end, end->insts.Last());
    if (!pixels) return;
    loop->footer = CreateBlockOnEdge(end, loop->header, true);
    const Taken taken =
        WriteFlag(b_.AtEnd(end).run(op::s_and_b64, execInput_, pixels), SCREG_VCC, op::s_cbranch_vccz);
    AppendBranch(end, taken.opcode, loop->exit)->SetSrcOperand(1, taken.flag);
    AddSequencingEdge(end, loop->exit);
  }

  void EmitLoopEnd(SCBlock* exit) {
    const OpenLoop ended = loops_.pop_back();
    if (!ended.execSave) return;
    SCInst* restore = CreateExecRestore(b_.AfterPhis(exit), ended.execSave);
    // Killed pixels left without the values that others bring.
    if (SCOperand* pixels = FindPixelsLeft(pixels_, exit, restore->Prev()))
      StopKilledPixels(restore, pixels, execInput_);
    if (ended.loop->simpleExit) MovePhisBehind(exit, b_);
  }

  // Copies for these phis would be made where the lanes that are done have stopped.
  static void MovePhisBehind(SCBlock* exit, SCBuilder& b) {
    for (SCInst* phi : exit->insts) {
      if (!phi->IsPhi()) return;
      if (!phi->Dst()->IsVector() && !phi->Dst()->IsScalar()) continue;
      exit->Remove(phi);
      phi->SetOpcode(op::merge);
      b.insert(phi);
    }
  }

  // ---- jump tables ----

  // A chain of comparisons in front of the targets.
  void EmitJumpTable(JumpTableRegion* region) {
    SCBlock* block = region->header;
    SCInst* jump = block->GetCFInst();
    const SCSource index(jump, 0);
    jump->RemoveAndDelete();
    for (uint32_t i = 0; block->NumSuccs() > 1; ++i) {
      SCBlock* target = block->GetSuccessor(0);
      SCInst* test = b_.AtEnd(block).run(op::if_wv_u32, index, region->GetTargetOffset(i));
      test->cond = SCCMP_NE;
      EmitWholeWaveBranch(test, execInput_, target);
      block = MoveOtherPaths(block);
    }
    JumpToSuccessor(block);
    for (SCBlock* pred : region->exit->preds) JumpToSuccessor(pred);
  }

  // Puts a block behind this one that has all its successors but the first.
  SCBlock* MoveOtherPaths(SCBlock* block) {
    SCBlock* rest = cfg_->CreateBlockAfter(block);
    rest->region = block->region;
    rest->location = block->location;
    while (block->NumSuccs() > 1) {
      SCBlock* succ = block->GetSuccessor(1);
      if (succ->dom.parent == block) {
        RemoveDomRelation(block, succ);
        AddDomRelation(rest, succ);
      }
      succ->preds[succ->WhichPredecessor(block)] = rest;
      rest->succs.push_back(succ);
      block->succs.RemoveAt(1);
    }
    AddEdge(block, rest);
    AddDomRelation(block, rest);
    return rest;
  }

  SCCFG* cfg_;
  SCBuilder b_;
  const PixelLanes pixels_;
  SCOperand* execInput_ = nullptr;
  Vector<OpenIf> ifs_;
  Vector<OpenLoop> loops_;
  // For each open if in which lanes are parted, where those go on that wait.
  Vector<SCBlock*> parted_;
  Vector<const WhileLoop*> seenFor_;  // see EndsByPixelsOnly
};

// ---- before and behind the walk ----

// A test in a loop's header becomes an if of its own, since lanes leave the loop there one after the other.
void MoveTestBehindHeader(WhileLoop* loop) {
  SCCFG* cfg = loop->header->cfg;
  SCInst* branch = loop->header->GetCFInst();
  SCBlock* test = cfg->SplitBlockBefore(loop->header, branch);
  SCBlock* out = test->GetSuccessor(1);
  if (out == loop->exit) out = CreateBlockOnEdge(test, out, true);
  SCBlock* stay = CreateBlockOnEdge(test, test->GetSuccessor(0), true);
  out->DListNode::Remove();
  out->DListNode::InsertAfter(test);
  std::swap(test->succs[0], test->succs[1]);
  branch->SetOpcode(branch->Is(op::if_th_bit1) ? op::if_th_bit0 : op::if_th_bit1);

  auto* region = cfg->compiler->irArena.New<IfWithBreak>(test, stay);
  region->parent = loop;
  for (SCBlock* block : {test, out, stay}) block->region = region;
}

void MoveTestsBehindHeaders(SCCFG* cfg) {
  for (SCBlock* block : cfg->blocks)
    if (block->IsLoopHeader() && block->GetCFInst() && IsForLanes(block->GetCFInst()))
      MoveTestBehindHeader(block->region->AsWhileLoop());
}

SCInst* FindReturnAddress(const FuncRegion* func) {
  SCInst* inst = func->header->insts.First();
  while (inst && !inst->Is(op::init_ret_addr)) inst = inst->Next();
  if (!inst) func->header->cfg->compiler->Error(SCERR_INTERNAL);
  return inst;
}

void EmitFunc(FuncRegion* func) {
  SCBlock* exit = func->exit;
  if (exit->GetCFInst()) return;
  SCBuilder b(exit->cfg->compiler);
  // The return address doesn't reach the end of a function that runs forever.
  const bool returns = !func->isMain && !exit->preds.empty();
  SCInst* end =
      returns ? b.AtEnd(exit).run(op::ret, FindReturnAddress(func)) : b.AtEnd(exit).run(op::s_endpgm, 0);
  if (func->isMain) end->Set(SCINST_MAIN_END);
  exit->cfg->AddToRootSet(end);
}

}  // namespace

void GenerateWaveCF(SCCFG* cfg) {
  for (const FuncRegion* func : cfg->functions) GetActiveExec(func);
  KeepMasksByLane(cfg);
  const PixelLanes pixels = RestrictLanes(cfg);
  // Graphs without regions may have some that expansions inserted.
  MoveTestsBehindHeaders(cfg);
  WaveCFGen(cfg, pixels).Run();
  if (!cfg->structured) LowerUnstructuredFlow(cfg);
  for (FuncRegion* func : cfg->functions) EmitFunc(func);
}

}  // namespace sc
