/*
 * Replaces short ifs by straight code in which both paths run and a conditional move picks each
 * result. IsWorthIt must have agreed before Run, which takes the shape it checked for granted. Run
 * moves both paths into the header, derives a test value from the condition, turns the footer's
 * phis into choices on it and then cuts the paths out. Ifs are taken in the order of their
 * footers, so an outer one is judged after its inner ones were flattened.
 */
#include "ilc/opt/flow/flatten_ifs.h"

#include "ilc/opt/dead_code.h"
#include "ilc/opt/flow/regions.h"
#include "ilc/opt/values/relations.h"

namespace ilc {
namespace {

bool IsFetch(const IRInst* inst) {
  const OpClass kind = inst->info->opClass;
  return (kind == OpClass::Texture || kind == OpClass::Buffer || inst->op() == IrCbLoad) &&
         inst->destType == RegR && !HasEffect(inst) && !ReadsKnownConstant(inst);
}

class IfFlattener {
 public:
  explicit IfFlattener(IfRegion* region)
      : region_(region), cfg_(region->header->cfg), isPDFamily_(cfg_->chip->IsPDFamily()) {}

  // Option 3 lifts the limits on length and on fetches of one path, but not the demands on shape,
  // purity and phis.
  bool IsWorthIt() const {
    const IRInst* condition = region_->condition;
    if (region_->isStatic || (condition->op() != IrCmp1D && condition->op() != IrCmp2)) return false;
    if (TestOf(condition->Data<ComparePayload>().relation).op == IrNone) return false;
    if (region_->footer->predecessors.size() != 2) return false;
    // What only one path fetches isn't worth its time on the other. From Vessa on neither is what both do:
    // an index may be right on its own path alone.
    bool thenFetches = false, elseFetches = false;
    if (!IsShort(region_->thenBlock, &thenFetches) || !IsShort(region_->elseBlock, &elseFetches) ||
        (thenFetches != elseFetches && !IsAlwaysOn()))
      return false;
    for (const IRInst* phi = region_->footer->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
      if (phi->destType != RegR || !phi->GetParm(1) || !phi->GetParm(2)) return false;
    return true;
  }

  void Run() {
    Block *const header = region_->header, *const footer = region_->footer;
    for (Block* path : {region_->thenBlock, region_->elseBlock})
      for (IRInst* inst : path->insts) MoveToHeader(inst);
    // The test is put in front of the condition and reads its operands, so this comes before
    // DissolveIf kills the condition.
    FindTest();
    const int thenInput = footer->WhichPredecessor(region_->thenBlock) + 1;
    for (IRInst* inst : footer->insts) {
      if (inst->op() != IrPhi) break;
      // Phi inputs are 1 and 2, so 3 - thenInput is the other path's: with thenInput 1 and a
      // reversed test, input 2 is taken where the test isn't 0.
      Choose(inst, isReversed_ ? 3 - thenInput : thenInput);
    }
    RemoveBlocks(header->Next(), footer->Prev());
    cfg_->MakeEdge(header, footer);
    DissolveIf(region_);
    Fuse(header);
    // Read now, as fusing may splice the footer out of the graph.
    Block* const behind = footer->successors[0];
    Fuse(footer);
    Fuse(behind);
  }

 private:
  bool IsAlwaysOn() const { return cfg_->compiler->options.IfConversion() == 3; }

  bool IsShort(const Block* path, bool* fetches) const {
    // From Vessa on a wave branches over more than four instructions when it has no lanes for them.
    const int most = isPDFamily_ ? 4 : 7;
    if (!path->Is(BlockKind::Simple) || path->predecessors.size() != 1 || path->successors.size() != 1 ||
        path->successors[0] != region_->footer)
      return false;
    int count = 0;
    for (const IRInst* inst : path->insts) {
      // Reads of known constants are free: they are neither counted nor taken for fetches.
      if (ReadsKnownConstant(inst)) continue;
      *fetches |= IsFetch(inst);
      count += isPDFamily_ ? CountInstructions(inst) : 1;
      // With a limit of 7, a path of seven counted instructions passes and the eighth ends it.
      if (count > most && !IsAlwaysOn()) return false;
      if (IsFetch(inst) ? isPDFamily_ : !IsPure(inst)) return false;
    }
    return true;
  }

  void MoveToHeader(IRInst* inst) {
    inst->Remove();
    region_->header->InsertBefore(region_->condition, inst);
  }
  IRInst* NewResult(Op op) {
    IRInst* inst = NewIRInst(op, cfg_);
    inst->SetDest(RegR, inst->id);
    inst->line = region_->condition->line;
    region_->header->InsertBefore(region_->condition, inst);
    return inst;
  }

  // A value that isn't 0 where the first path is taken; reversed: that is 0 there.
  void FindTest() {
    const IRInst* condition = region_->condition;
    const RelOp relation = condition->Data<ComparePayload>().relation;
    const Operand& first = condition->In(1);
    // A single input is compared with 0, so an integer test can use the value itself. Only its
    // register and channel are handed on, so a negated or absolute one must go the long way.
    if (condition->OperationInputs() == 1 && (relation == RelIntEq || relation == RelIntNe) &&
        !first.negate && !first.absolute) {
      test_ = first.parm();
      channel_ = static_cast<uint8_t>(FindBroadcastSwizzle(first.swizzle));
      isReversed_ = relation == RelIntEq;
      return;
    }
    const RelationTest test = TestOf(relation);
    test_ = NewResult(test.op);
    test_->mask = ScalarMask[0];
    for (int i = 1; i <= 2; ++i) {
      // A reversed test swaps its inputs, as a < b is b > a: input 1 goes to place 2 and input 2
      // to place 1.
      const int input = test.isReversed ? 3 - i : i;
      if (i > condition->OperationInputs()) {
        SetConstArg(test_, input, Konst{Konst::Integer, 0});
        continue;
      }
      test_->CopyOperand(input, condition->In(i));
      const auto selector = static_cast<uint8_t>(FindBroadcastSwizzle(condition->In(i).swizzle));
      test_->In(input).swizzle = {{selector, kAny, kAny, kAny}};
    }
  }

  void Choose(IRInst* phi, int ifNotZero) {
    IRInst* choice = NewResult(IrCndEInt);
    choice->mask = phi->mask;
    choice->SetParm(1, test_);
    for (int c = 0; c < 4; ++c) choice->In(1).swizzle[c] = phi->mask[c] == kWritten ? channel_ : kAny;
    // IrCndEInt takes its input 2 where the test is 0 and its input 3 elsewhere.
    choice->CopyOperand(2, phi->In(3 - ifNotZero));
    choice->CopyOperand(3, phi->In(ifNotZero));
    phi->ReplaceUses(choice);
    phi->Kill();
  }

  // Joins the block with the one before it, so that an if around them has one block on each path again.
  void Fuse(Block* block) {
    // Headers and footers of other regions aren't Simple, so nothing is joined across their
    // borders.
    if (!block->Is(BlockKind::Simple) || block->predecessors.size() != 1 || block->successors.size() != 1)
      return;
    Block* before = block->predecessors[0];
    if (!before->Is(BlockKind::Simple) || before->successors.size() != 1) return;
    for (IRInst* inst : block->insts) {
      inst->Remove();
      before->Append(inst);
    }
    cfg_->Splice(block);
  }

  IfRegion* const region_;
  CFG* const cfg_;
  const bool isPDFamily_;
  IRInst* test_ = nullptr;
  uint8_t channel_ = 0;
  bool isReversed_ = false;
};

}  // namespace

void FlattenIfs(CFG* cfg) {
  if (cfg->compiler->options.IfConversion() == 0) return;
  // The inner ones end first.
  sc::Vector<IfRegion*> regions(&cfg->compiler->passArena, 64);
  for (const Block* block : cfg->blocks)
    if (block->IsIfFooter()) regions.push_back(block->ifRegion);
  bool changed = false;
  for (IfRegion* region : regions) {
    IfFlattener flattener(region);
    if (!flattener.IsWorthIt()) continue;
    flattener.Run();
    changed = true;
  }
  if (changed) UpdateRegions(cfg);
}

}  // namespace ilc
