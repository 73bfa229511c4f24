// A fork runs some of the lanes first and puts the others onto a stack in scalar registers, from where a join
// takes them. Lanes that were parted meet again before they have to do something together, and at the end of
// their function.
#include "sc/core/compiler.h"
#include "sc/lower/wave_code.h"

namespace sc {

namespace {

// From s0 on: 4 for each half that a wave of 64 lanes may leave behind.
constexpr int32_t kStackRegisters = 24;

// Reads the stack's height, three bits of the mode register.
SCInst* CreateCSPSave(SCBuilder& b) { return b.sop(op::s_getreg_b32, 1 | 29 << 6 | 2 << 11); }

// ---- what would lie in the stack's way ----

// Takes inputs out of the registers that the stack needs.
void MoveInputs(SCBlock* entry) {
  CompilerBase* compiler = entry->cfg->compiler;
  for (SCInst* input : entry->insts) {
    SCOperand* dst = input->Dst();
    if (!input->Is(op::sys_input, op::init_opnd) || dst->kind != SCREG_S_FIX || dst->num >= kStackRegisters)
      continue;
    const int32_t num = dst->num;
    SCInst* copy = MakeSCInst(compiler, op::merge);
    copy->SetDstOperand(0, dst);
    copy->SetDstRegWithSize(0, SCREG_STEMP, compiler->NewTemp(SCREG_STEMP), dst->size);
    input->SetDstRegWithSize(0, SCREG_S_FIX, num, dst->size);
    copy->SetSrcOperand(0, input->Dst());
    entry->InsertAfter(input, copy);
  }
}

// ---- blocks that all lanes reach together ----

// What the walk over the functions finds out about each.
struct FuncRecord : CFRegionPhaseData {
  bool hasBarrier = false;  // or calls a function that has one
};

// True if the block has a barrier. Lanes meet at its start, wherever in it the barrier has come to stand.
bool LanesMeet(const SCBlock* block) {
  for (const SCInst* inst : block->insts)
    if (inst->IsBarrier()) return true;
  return block->calledFunc && block->calledFunc->Data<FuncRecord>()->hasBarrier;
}

// The block through which all paths lead to a block's instructions; it has only phis.
SCBlock* GetBlockInFront(SCBlock* block) {
  if (block->cfg->SplitBlockBefore(block, block->GetFirstAfterPhis()) != block) return block;
  SCBlock* pred = block->GetPredecessor(0);
  SCBlock* between = CreateBlockOnEdge(pred, block, false);
  RetargetBranch(pred, block, between);
  return between;
}

// ---- one function ----

class ForkJoiner {
 public:
  ForkJoiner(FuncRegion* func, SCBlock* end) : func_(func), end_(end), b_(func->header->cfg->compiler) {}

  void Run() {
    Arena* arena = &func_->header->cfg->compiler->passArena;
    Vector<SCBlock*> parted(arena), meetings(arena);
    FindPartedBlocks(&parted);
    if (!stack_) return;
    for (SCBlock* block : parted) {
      if (LanesMeet(block)) meetings.push_back(block);
      KeepStackAcrossTraps(block);
      if (block->calledFunc) KeepStackAcross(block);
    }
    SaveEntryState();
    if (!meetings.empty()) staying_ = CreateExecSave(b_, GetActiveExec(func_));
    for (SCBlock* block : meetings) AppendJoin(GetBlockInFront(block), staying_);
    if (!func_->exit->preds.empty()) ConnectForks(JoinBeforeExit());
  }

 private:
  // Finds the blocks that a wave may run while other lanes wait on the stack: all that a fork leads to, be it
  // backwards.
  void FindPartedBlocks(Vector<SCBlock*>* parted) {
    const auto addSuccessors = [parted](const SCBlock* block) {
      for (SCBlock* succ : block->succs)
        if (succ->VisitOnce()) parted->push_back(succ);
    };
    func_->header->cfg->NewVisit();
    for (SCBlock* block = func_->header; block != end_; block = block->Next()) {
      if (!block->IsFork()) continue;
      TakeStack(block->GetCFInst());
      addSuccessors(block);
    }
    for (uint32_t i = 0; i < parted->size(); ++i) addSuccessors((*parted)[i]);
  }

  // Every fork reads the stack, the first one, too: in a loop, lanes of earlier iterations wait there. So the
  // registers are the stack's from the function's start on.
  void TakeStack(SCInst* fork) {
    constexpr uint16_t kSize = 4 * kStackRegisters;
    if (!stack_) stack_ = fork->arena()->New<SCOperand>(SCREG_S_FIX, 0, kSize);
    fork->SetDstRegWithSize(0, SCREG_S_FIX, 0, kSize);
    fork->SetSrcOperand(fork->NumSrcs(), stack_);
  }

  // The callee may use these registers for itself.
  void KeepStackAcross(SCBlock* call) {
    SCInst* saved = SaveStack(b_.BeforeCF(call));
    SCBlock* behind = CreateBlockOnEdge(call, call->GetSuccessor(0), true);
    RestoreStack(b_.AtEnd(behind), saved);
  }
  // The system's handler finds its arguments in some of them.
  void KeepStackAcrossTraps(SCBlock* block) {
    for (SCInst* inst : block->insts) {
      if (!inst->Is(op::s_trap)) continue;
      SCInst* saved = SaveStack(b_.Before(inst));
      RestoreStack(b_.After(inst), saved);
    }
  }
  SCInst* SaveStack(SCBuilder& b) {
    SCInst* saved = b.run(op::merge, stack_);
    b.add(saved, SCREG_STEMP, stack_->size);
    return saved;
  }
  void RestoreStack(SCBuilder& b, const SCInst* saved) {
    b.run(op::merge, saved)->SetDstRegWithSize(0, SCREG_S_FIX, 0, stack_->size);
  }

  void SaveEntryState() {
    SCBlock* entry = func_->header;
    lanes_ = CreateExecSave(b_.BeforeCF(entry), GetActiveExec(func_));
    height_ = CreateCSPSave(b_);
  }

  // Behind the join all lanes go on that are left.
  void AppendJoin(SCBlock* front, const SCInst* lanes) {
    SCInst* join = b_.AtEnd(front).run(op::s_cbranch_join, height_, stack_);
    front->cfg->AddToRootSet(join);
    CreateExecRestore(b_.AfterPhis(front->Next()), lanes);
  }

  // Returns the block with the join. Lanes that end here don't come to later meetings.
  SCBlock* JoinBeforeExit() {
    SCBlock* front = GetBlockInFront(func_->exit);
    if (staying_) {
      SCBlock* behind = CreateBlockOnEdge(front, func_->exit, true);
      SCInst* out = AppendBranch(front, op::break_, func_->exit);
      out->SetSrcOperand(1, staying_->Dst());
      out->SetSrcOperand(2, GetActiveExec(func_));
      front = behind;
    }
    AppendJoin(front, lanes_);
    return front;
  }

  // From the last join the wave goes back to lanes that wait behind a fork. Whatever scalars they need has to
  // last until then.
  void ConnectForks(SCBlock* join) {
    join->cfg->NewVisit();
    for (SCBlock* block = func_->header; block != end_; block = block->Next()) {
      if (!block->IsFork()) continue;
      for (SCBlock* succ : block->succs) {
        if (!succ->VisitOnce()) continue;
        join->seqSuccs.push_back(succ);
        succ->seqPreds.push_back(join);
      }
    }
  }

  FuncRegion* func_;
  SCBlock* end_;  // the next function's first block, or null
  SCBuilder b_;
  SCOperand* stack_ = nullptr;  // its registers as they are, whoever wrote them; null without forks
  SCInst* lanes_ = nullptr;     // those that entered the function
  SCInst* height_ = nullptr;    // of the stack at that time
  SCInst* staying_ = nullptr;   // lanes that haven't come to the function's end; null when nobody asks
};

// ---- the program ----

SCBlock* EndOf(const FuncRegion* func) { return func->Next() ? func->Next()->header : nullptr; }

bool HasBarrier(const FuncRegion* func) {
  for (const SCBlock* block = func->header; block != EndOf(func); block = block->Next())
    if (LanesMeet(block)) return true;
  return false;
}

// The path of a fork that isn't taken has to follow it.
void FollowFork(SCBlock* block) {
  SCBlock* next = block->GetSuccessor(0);
  if (next != block->Next()) AppendBranch(CreateBlockOnEdge(block, next, true), op::s_branch, next);
}

}  // namespace

void LowerUnstructuredFlow(SCCFG* cfg) {
  // Callees stand behind their callers.
  for (FuncRegion* func = cfg->functions.Last(); func; func = func->Prev()) {
    auto* record = cfg->compiler->passArena.New<FuncRecord>();
    func->phaseData = record;
    record->hasBarrier = HasBarrier(func);
  }

  bool hasForks = false;
  for (const SCBlock* block : cfg->blocks) hasForks |= block->IsFork();
  if (hasForks) MoveInputs(cfg->GetMainEntry());
  for (FuncRegion* func : cfg->functions) ForkJoiner(func, EndOf(func)).Run();
  for (SCBlock* block : cfg->blocks)
    if (block->IsFork())
      FollowFork(block);
    else if (block->GetRegionBehind()->IsFuncRegion())  // inside others, the wave runs on to the next lanes
      JumpToSuccessor(block);
  for (FuncRegion* func : cfg->functions) func->phaseData = nullptr;
}

}  // namespace sc
