// Some edges that are never taken lead to blocks that the program reaches, too. There, what the program
// defined on all its paths comes by some edges only. A phi hands it on, which is undefined for the others.
//
// Such a phi is a value for each lane, as a wave takes all edges. And behind a loop, which lanes leave in
// different iterations, a scalar that was written in it is no longer what each of them had.
#include "ilc/bridge/join_values.h"

#include "sc/analysis/dominators.h"
#include "sc/ir/builder.h"

namespace ilc {

using namespace sc;

namespace {

class ValueJoiner {
 public:
  explicit ValueJoiner(SCCFG* graph)
      : graph_(graph),
        arena_(&graph->compiler->passArena),
        dominators_(graph, false),
        joined_(arena_),
        phis_(arena_) {}

  void Run() {
    for (SCBlock* block : graph_->blocks)
      for (SCInst* inst : block->insts) Join(inst);
    while (!phis_.empty()) Join(phis_.pop_back());
    for (SCOperand* operand : joined_) operand->phaseData = nullptr;
  }

 private:
  struct Phis : SCOpndPhaseData {
    explicit Phis(Arena* arena) : insts(arena) {}
    Vector<SCInst*> insts;
    SCOperand* undefined = nullptr;
    SCOperand* byLane = nullptr;  // of a scalar
  };

  void Join(SCInst* reader) {
    if (reader->IsPhi() && reader->block->IsFuncEntry()) return;
    for (uint32_t i = 0; i < reader->NumSrcs(); ++i) {
      SCBlock* block = reader->IsPhi() ? reader->block->preds[i] : reader->block;
      SCOperand* operand = reader->GetSrcOperand(i);
      const SCInst* def = operand && !operand->IsConstant() ? operand->Def() : nullptr;
      if (!def || def->block->GetOwningFunc() != block->GetOwningFunc()) continue;
      const bool isThere = dominators_.Dominates(def->block, block);
      const bool hasLeft = isThere && HasLeftByHeader(def->block, block);
      if (isThere && !hasLeft && (!operand->IsScalar() || ScalarHoldsIn(def->block, reader->block))) continue;
      SCOperand* value = ByLane(operand);
      if (!isThere) value = ValueAt(block, value);
      if (hasLeft) value = PhiIn(def->block->region->exit, value);
      if (operand->kind == SCREG_BOOL)
        value = SCBuilder(graph_->compiler).Before(reader).cmp(op::v_cmp_i32, SCCMP_NE, value, 0)->Dst();
      reader->ReplaceSrcOperand(i, value);
    }
  }

  // What a header defines reaches the end of its exit edge, too. But whoever counts the iterations may let
  // lanes come by the header once more before they leave, and asks the exit's phis whether that is right.
  static bool HasLeftByHeader(const SCBlock* def, const SCBlock* block) {
    return def->IsLoopHeader() && def->NumSuccs() == 2 && !ScalarHoldsIn(def, block);
  }

  // The value in a vector register; a lane mask as a number.
  SCOperand* ByLane(SCOperand* operand) {
    if (!operand->IsScalar()) return operand;
    Phis& known = PhisOf(operand);
    if (known.byLane) return known.byLane;
    SCBuilder b(graph_->compiler);
    SCInst* def = operand->Def();
    def->IsPhi() ? b.AfterPhis(def->block) : b.After(def);
    SCInst* copy = operand->kind == SCREG_BOOL ? b.vop(op::v_cndmask_b32, operand, 0, -1)
                                               : b.merge(SCREG_VTEMP, {operand});
    return known.byLane = copy->Dst();
  }

  Phis& PhisOf(SCOperand* operand) {
    if (!operand->phaseData) {
      operand->phaseData = arena_->New<Phis>(arena_);
      joined_.push_back(operand);
    }
    return *operand->Data<Phis>();
  }

  // What holds the operand's value at the end of a block.
  SCOperand* ValueAt(SCBlock* block, SCOperand* operand) {
    const SCBlock* def = operand->Def()->block;
    for (;; block = block->dom.parent) {
      if (dominators_.Dominates(def, block)) return operand;
      if (dominators_.Dominates(block, def)) return Undefined(operand);
      if (!dominators_.Dominates(block->dom.parent, def)) continue;
      if (block->NumPreds() > 1) return PhiIn(block, operand);
      const SCInst* carrier = FindCarrier(block->GetPredecessor(0), operand);
      return carrier ? carrier->Dst() : Undefined(operand);
    }
  }

  // What takes the value along to the next iteration, out of which a loop's header may lead.
  const SCInst* FindCarrier(const SCBlock* header, const SCOperand* operand) const {
    if (!header->IsLoopHeader() || operand->size != 4) return nullptr;
    const auto back = static_cast<uint32_t>(header->WhichPredecessor(header->region->footer));
    for (const SCInst* phi = header->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
      if (phi->GetSrcOperand(back) == operand && phi->Dst()->kind == operand->kind) return phi;
    return nullptr;
  }

  SCOperand* PhiIn(SCBlock* block, SCOperand* operand) {
    Phis& phis = PhisOf(operand);
    for (const SCInst* known : phis.insts)
      if (known->block == block) return known->Dst();
    SCInst* phi = MakeSCInst(graph_->compiler, op::phi);
    phi->SetDstRegWithSize(0, operand->kind, graph_->compiler->NewTemp(operand->kind), operand->size);
    block->Insert(phi);
    phis.insts.push_back(phi);
    phis_.push_back(phi);
    for (uint32_t i = 0; i < block->NumPreds(); ++i) phi->SetSrcOperand(i, operand);
    return phi->Dst();
  }

  SCOperand* Undefined(SCOperand* operand) {
    Phis& phis = PhisOf(operand);
    if (phis.undefined) return phis.undefined;
    SCBuilder b(graph_->compiler);
    SCInst* inst = b.AfterPhis(operand->Def()->block->GetOwningFunc()->header).run(op::undefined);
    return phis.undefined = b.add(inst, operand->kind, operand->size);
  }

  SCCFG* const graph_;
  Arena* const arena_;
  const BlockDominators dominators_;
  Vector<SCOperand*> joined_;
  Vector<SCInst*> phis_;  // whose sources have yet to be joined
};

}  // namespace

void JoinValues(SCCFG* graph) { ValueJoiner(graph).Run(); }

}  // namespace ilc
