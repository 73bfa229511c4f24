// Lets what a loop hands on to its next iteration take the register of the old value. Whoever still reads
// that moves before the instruction that makes the new one; else a copy, and often a branch, would stand at
// the loop's end. Lanes that leave take the old value along, so those that stay make the new one behind the
// break.
#include "sc/core/compiler.h"
#include "sc/ir/structure.h"
#include "sc/sched/sched.h"

namespace sc {
namespace {

constexpr int kFarthest = 32;

bool Reads(const SCInst* inst, const SCOperand* value) {
  for (const SCInst::src_desc& source : inst->Srcs())
    if (source.operand == value) return true;
  return false;
}

// True if the instruction only makes a value of others. It may leave something in VCC, too.
bool MakesValue(const SCInst* inst) {
  const auto isTemp = [](const SCOperand* operand) {
    return operand && (operand->IsTemp() || operand->IsImmed());
  };
  for (const SCInst::src_desc& source : inst->Srcs())
    if (!isTemp(source.operand)) return false;
  return inst->IsAlu() && inst->IsVector() && inst->NumDsts() == 1 && isTemp(inst->Dst()) &&
         !inst->IsOptRestrictedByExecMask();
}

bool IsFree(const SCInst* inst) { return MakesValue(inst) && !inst->WritesVCC(); }

// True if the instruction may stand before `place`, which comes earlier in its block.
bool CanMoveBefore(const SCInst* inst, const SCInst* place) {
  if (!IsFree(inst)) return false;
  for (const SCInst* other = inst->Prev(); other; other = other->Prev()) {
    for (const SCOperand* result : other->Dsts())
      if (result && Reads(inst, result)) return false;
    if (other == place) return true;
  }
  return false;
}

void ReadEarlier(const SCInst* phi, SCInst* next) {
  int seen = 0;
  for (SCInst* inst = next->Next(); inst && ++seen < kFarthest;) {
    SCInst* behind = inst->Next();
    if (Reads(inst, phi->Dst())) {
      if (!CanMoveBefore(inst, next)) return;
      inst->block->Remove(inst);
      next->block->InsertBefore(next, inst);
    }
    inst = behind;
  }
}

// ---- loops whose lanes take old values along ----

class LateValues {
 public:
  explicit LateValues(SCCFG* cfg)
      : cfg_(cfg), reads_(&cfg->compiler->passArena), isReadBehind_(&cfg->compiler->passArena) {}

  void Run() {
    for (const SCBlock* block : cfg_->blocks)
      if (block->IsLoopHeader()) MoveBehindBreak(block->region->AsWhileLoop());
  }

 private:
  void MoveBehindBreak(WhileLoop* loop) {
    const IfWithBreak* test = FindOnlyBreak(loop);
    const int back = loop->header->WhichPredecessor(loop->footer);
    if (!test || back < 0 || loop->footer->GetCFInst()) return;
    if (reads_.empty()) CountReads();
    for (SCInst* phi = loop->header->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
      SCInst* next = phi->GetSrcDef(static_cast<uint32_t>(back));
      if (!next || !isReadBehind_.Get(phi->id) || !IsOnlyForPhi(next, phi) ||
          next->block->region->GetLoopAround() != loop || !ComesBefore(test, next->block, loop))
        continue;
      next->block->Remove(next);
      loop->footer->Append(next);
    }
  }

  void CountReads() {
    ForEachRead(cfg_, [this](const SCInst* reader, uint32_t src, const SCInst* def) {
      ++reads_[def->id];
      if (def->IsPhi() && !ScalarHoldsIn(def->block, reader->block)) isReadBehind_[def->id] = true;
      vccIsShared_ |= reader->GetSrcOperand(src)->kind == SCREG_VCC && def->block != reader->block;
    });
  }

  // A sum or the like, which looks at no other lanes. Nobody else reads it, and what it is made of takes no
  // more registers than itself.
  bool IsOnlyForPhi(const SCInst* next, const SCInst* phi) const {
    if (next->Class() != SCInstClass::VectorOp2 || !MakesValue(next) || reads_.Get(next->id) != 1 ||
        phi->Dst()->kind != SCREG_VTEMP || next->block->wholeQuad || (next->WritesVCC() && vccIsShared_))
      return false;
    uint32_t others = 0;
    for (const SCInst::src_desc& source : next->Srcs())
      if (source.operand->IsVector() && source.operand != phi->Dst()) others += source.operand->DwordSize();
    return others <= 1;
  }

  // Whether each iteration comes by the block before it comes to the test.
  static bool ComesBefore(const IfWithBreak* test, const SCBlock* block, const WhileLoop* loop) {
    for (const SCBlock* before = test->header; before; before = before->dom.parent)
      if (before == block || before == loop->header) return before == block;
    return false;
  }

  SCCFG* const cfg_;
  // By the instruction that made the value.
  Vector<uint32_t> reads_;
  Vector<bool> isReadBehind_;  // of a phi, whether somebody behind the loop reads it
  bool vccIsShared_ = false;
};

}  // namespace

void ReadPhisEarly(SCCFG* cfg) {
  LateValues(cfg).Run();
  for (const SCBlock* block : cfg->blocks) {
    if (!block->IsLoopHeader()) continue;
    const int back = block->WhichPredecessor(block->region->footer);
    if (back < 0) continue;
    for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
      SCInst* next = phi->GetSrcDef(static_cast<uint32_t>(back));
      if (phi->Dst()->kind == SCREG_VTEMP && next && next->block && !next->IsPhi() &&
          next->block->region->EnclosedIn(block->region) && !Reads(next, phi->Dst()))
        ReadEarlier(phi, next);
    }
  }
}

}  // namespace sc
