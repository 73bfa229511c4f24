// Moves what is left of a program out of the memory of all that passes removed.
#include "sc/ir/compaction.h"

#include "sc/core/compiler.h"
#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

class Compaction {
 public:
  explicit Compaction(SCCFG* cfg)
      : cfg_(cfg),
        compiler_(cfg->compiler),
        copies_(&compiler_->passArena, static_cast<uint32_t>(compiler_->nextInstId)),
        unlinked_(&compiler_->passArena) {}

  void Run() {
    Arena former(compiler_);
    former.Swap(compiler_->instArena);
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        SCInst* copy = CopyOf(inst);
        copy->DListNode::InsertBefore(inst);
        inst->DListNode::Remove();
      }
    cfg_->ReplaceRoots([this](SCInst* root) { return CopyOf(root); });
    for (SCInst** inst : {&cfg_->scratchBase, &cfg_->scratchOffset, &cfg_->flatScratchInit})
      if (*inst) *inst = CopyOf(*inst);
    // Sources may lead to instructions in no block, and so on.
    while (!unlinked_.empty()) CopySources(unlinked_.pop_back());
  }

 private:
  // The copy has its results, but no sources yet.
  SCInst* CopyOf(SCInst* inst) {
    SCInst*& copy = copies_[inst->id];
    if (copy) return copy;
    copy = inst->CopyWithId(&compiler_->instArena, compiler_);
    copy->block = inst->block;
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      SCOperand* dst = inst->GetDstOperand(i);
      if (dst && dst->Def() != inst)
        copy->SetDstOperand(i, dst);  // one of the operand table's
      else if (dst)
        copy->SetDstRegWithSize(i, dst->kind, dst->num, dst->size);
    }
    unlinked_.push_back(inst);
    return copy;
  }

  void CopySources(const SCInst* inst) {
    SCInst* copy = CopyOf(const_cast<SCInst*>(inst));
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      copy->SetSrcOperand(i, CopyOf(inst->GetSrcOperand(i)));
      copy->SetSrcSize(i, inst->GetSrcSize(i));
      copy->SetSrcSubLoc(i, inst->GetSrcSubLoc(i));
    }
  }

  SCOperand* CopyOf(SCOperand* operand) {
    if (!operand || operand->IsImmed() || operand->IsLabel()) return operand;  // copied for each source
    if (operand->IsConstant()) return compiler_->instArena.New<SCOperand>(*operand);
    SCInst* def = operand->Def();
    if (!def || def->Is(op::sc_opnd_table)) return operand;
    const int place = def->Dsts().Find(operand);
    assert(place >= 0);
    return CopyOf(def)->GetDstOperand(static_cast<uint32_t>(place));
  }

  SCCFG* const cfg_;
  CompilerBase* const compiler_;
  Vector<SCInst*> copies_;    // by the numbers of the instructions
  Vector<SCInst*> unlinked_;  // those whose copies have no sources yet
};

bool IsWorthwhile(const SCCFG* cfg) {
  constexpr size_t kLarge = 1 << 20, kBytesOfInstruction = 400;
  const size_t size = cfg->compiler->instArena.Size();
  if (size < kLarge) return false;
  size_t count = 0;
  for (const SCBlock* block : cfg->blocks) count += block->insts.TraverseAllToCount();
  return size > count * kBytesOfInstruction;
}

}  // namespace

void CompactInstructions(SCCFG* cfg) {
  if (IsWorthwhile(cfg)) Compaction(cfg).Run();
}

}  // namespace sc
