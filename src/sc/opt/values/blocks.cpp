// The step as a whole: in which order blocks are numbered, which of them run, and what follows the numbering.
#include <algorithm>

#include "sc/core/scc_walker.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/value_numbering.h"
#include "sc/opt/values/numbering.h"

namespace sc {
namespace {

// ---- branches ----

// The bit that a branch tests, where it is known and the same for all lanes.
std::optional<bool> TestedBit(const SCInst* branch, ValueTable& values) {
  if (branch->Is(op::if_th_bit0, op::if_th_bit1)) {
    const auto mask = values.ConstantOf(branch, 0);
    if (mask == 0u || mask == UINT64_MAX) return mask != 0u;
  } else if (branch->Is(op::if_wv_bit0, op::if_wv_bit1)) {
    const auto word = values.ConstantOf(branch, 0), bit = values.ConstantOf(branch, 1);
    if (word && bit) return (*word >> *bit % 32 & 1) != 0;
  }
  return std::nullopt;
}

bool MayGo(const SCBlock* from, const SCBlock* to, ValueTable& values) {
  const SCInst* branch = from->IsIfHeader() ? from->GetCFInst() : nullptr;
  const std::optional<bool> bit = branch ? TestedBit(branch, values) : std::nullopt;
  return !bit || to == from->GetSuccessor(*bit == branch->Is(op::if_th_bit1, op::if_wv_bit1) ? 0 : 1);
}

// ---- the order of blocks ----

struct BlockNotes : BlockExecuteFlag {
  uint32_t place = 0;  // in the layout
};

// Follows edges backwards, so that a block is delivered behind all that lead to it.
class BlockOrder final : public SccWalker<SCBlock> {
 public:
  // Appends all blocks to `numbered`, as they are done.
  BlockOrder(SCCFG* cfg, ValueTable& values, ValueNumbering& numbering, Vector<SCBlock*>* numbered)
      : SccWalker(cfg->compiler), cfg_(cfg), values_(values), numbering_(numbering), numbered_(numbered) {}

 private:
  // Most loops are done after two. Where each iteration only shows one more of a chain of phis to vary,
  // hoping on would cost the square of the chain's length.
  static constexpr int kMostIterations = 10;

  static BlockNotes& NotesOf(const SCBlock* block) { return *block->Data<BlockNotes>(); }

  void Init() override {
    uint32_t place = 0;
    for (SCBlock* block : cfg_->blocks) {
      block->phaseData = compiler_->passArena.New<BlockNotes>();
      NotesOf(block).executed = block->IsFuncEntry();
      NotesOf(block).place = place++;
    }
  }

  void SearchAll() override {
    for (SCBlock* block : cfg_->blocks) Search(block);
  }

  uint32_t NumEdges(const SCBlock* block) const override { return block->NumPreds(); }
  SCBlock* TargetOf(const SCBlock* block, uint32_t edge) const override { return block->preds[edge]; }

  void ProcessComponent() override {
    if (members_.size() == 1 && !members_[0]->IsLoopHeader()) {
      MarkExecutable(members_[0]);
    } else {
      std::sort(members_.begin(), members_.end(),
                [](const SCBlock* a, const SCBlock* b) { return NotesOf(a).place < NotesOf(b).place; });
      if (!SettleLoop()) AssumeNothing();
    }
    for (SCBlock* block : members_) {
      numbered_->push_back(block);
      if (IsExecuted(block)) numbering_.NumberValid(block);
    }
  }

  // True when it is found out now that the block runs.
  bool MarkExecutable(SCBlock* block) {
    const auto leadsHere = [&](const SCBlock* pred) {
      return IsExecuted(pred) && MayGo(pred, block, values_);
    };
    if (IsExecuted(block) || std::none_of(block->preds.begin(), block->preds.end(), leadsHere)) return false;
    NotesOf(block).executed = true;
    return true;
  }

  bool SettleLoop() {
    numbering_.BeginLoop();
    for (int iteration = 0; iteration < kMostIterations; ++iteration) {
      numbering_.BeginIteration();
      bool changed = false;
      for (SCBlock* block : members_) {
        changed |= MarkExecutable(block);
        if (IsExecuted(block)) changed |= numbering_.NumberInHope(block);
      }
      if (!changed) return true;
    }
    return false;
  }

  void AssumeNothing() {
    for (SCBlock* block : members_) {
      numbering_.Forget(block);
      NotesOf(block).executed = true;
    }
  }

  SCCFG* const cfg_;
  ValueTable& values_;
  ValueNumbering& numbering_;
  Vector<SCBlock*>* const numbered_;
};

bool AllAreExecuted(const SCCFG* cfg) {
  for (const SCBlock* block : cfg->blocks)
    if (!IsExecuted(block)) return false;
  return true;
}

}  // namespace

void ValueNumberingAndCodeMotion(SCCFG* cfg, int unrolledLoops, bool late) {
  CompilerBase* compiler = cfg->compiler;
  const bool movesCode = compiler->OptFlagIsOn(SCFLAG_CODE_MOTION);
  const bool mergesAtOnce = compiler->OptFlagIsOn(SCFLAG_BLOCK_VALUES);
  const bool walksTree = compiler->OptFlagIsOn(SCFLAG_VALUE_NUMBERING);
  if (!movesCode && !mergesAtOnce && !walksTree) return;

  BlockDominators dominators(cfg, false);
  ValueTable values(&compiler->passArena, static_cast<uint32_t>(compiler->nextInstId));
  Simplifier simplifier(compiler, values, dominators, late);
  CodeMotion motion(cfg, dominators);
  ValueMerger merger(cfg, values, dominators, movesCode && !mergesAtOnce ? &motion : nullptr);
  Vector<SCBlock*> numbered(&compiler->passArena);
  {
    ValueNumbering numbering(compiler, values, simplifier, movesCode || mergesAtOnce ? &merger : nullptr);
    BlockOrder(cfg, values, numbering, &numbered).Run();
  }

  if (!AllAreExecuted(cfg) && RemoveUnreachableBlocks(cfg)) {
    FindDominators(cfg);
    dominators.Renumber();
  }
  if (movesCode) motion.PlaceInstructions(numbered, unrolledLoops);
  if (walksTree) merger.MergeAlongTree();
  for (SCBlock* block : cfg->blocks) block->phaseData = nullptr;
}

}  // namespace sc
