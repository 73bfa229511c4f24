#include "sc/brig/passes.h"
#include "sc/brig/translator.h"
#include "sc/ir/builder.h"

// Puts a copy of the callee's body in place of each call. Bodies are still single lists of instructions, with
// labels in them. Callees come first, so what is copied holds no calls any more.

namespace {

// More can't be meant: calls of calls of calls multiply.
constexpr uint32_t kMostCopies = 1 << 20;

class CallInliner {
 public:
  CallInliner(BrigTranslator& t, HSAFunction* caller, const HSACall& call)
      : t_(t),
        callee_(call.callee),
        call_(call.inst),
        builder_(t.compiler),
        registers_(&t.compiler->tempArena),
        labels_(&t.compiler->tempArena) {
    builder_.Before(call_);
    for (uint32_t i = 0; i < kHSAValueCount; ++i)
      if (callee_->values[i].Exists()) registers_.Insert(callee_->values[i].Sc(), caller->values[i].Sc());
  }

  // Returns the number of instructions that were copied.
  uint32_t Run() {
    for (uint32_t i = 0; i < callee_->inputs.size(); ++i)
      builder_.into(CopyOf(callee_->inputs[i]->sc), op::merge, SCSource(call_, i + 2));
    const uint32_t copied = CopyBody();
    for (uint32_t i = 0; i < callee_->outputs.size(); ++i)
      builder_.into(call_->GetDstOperand(i + 1), op::merge, CopyOf(callee_->outputs[i]->sc));
    t_.cfg->RemoveFromRootSet(call_);
    call_->block->Remove(call_);
    return copied;
  }

 private:
  static bool IsReturn(const SCInst* inst, int32_t exitLabel) {
    return inst->Is(op::s_branch) && inst->GetSrcOperand(0)->num == exitLabel;
  }

  // Returns from the middle jump behind the copy.
  uint32_t CopyBody() {
    const int32_t exitLabel = callee_->Value(HSAValue::ExitLabel).Sc()->num;
    uint32_t copied = 0;
    for (const SCInst* inst : callee_->body->insts) {
      if (!inst->Next() && IsReturn(inst, exitLabel)) break;
      SCInst* copy = builder_.insert(Copy(inst));
      if (t_.cfg->IsInRootSet(inst)) t_.cfg->AddToRootSet(copy);
      ++copied;
    }
    if (labels_.Contains(exitLabel)) {
      SCInst* end = MakeSCInst(t_.compiler, op::label);
      end->SetSrcLabel(0, CopyOf(exitLabel));
      builder_.insert(end);
    }
    return copied;
  }

  SCInst* Copy(const SCInst* inst) {
    SCInst* copy = inst->Duplicate(&t_.compiler->irArena, t_.compiler);
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      SCOperand* dst = inst->GetDstOperand(i);
      if (dst && dst->kind == SCREG_UNKNOWN)
        copy->SetDstRegWithSize(i, dst->kind, dst->num, dst->size);
      else
        copy->SetDstOperand(i, CopyOf(dst));
    }
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) CopySource(inst, i, copy);
    copy->location[0] = inst->location[0];
    copy->location[1] = inst->location[1];
    return copy;
  }

  void CopySource(const SCInst* inst, uint32_t i, SCInst* copy) {
    SCOperand* operand = inst->GetSrcOperand(i);
    if (operand && operand->IsLabel()) return copy->SetSrcLabel(i, CopyOf(operand->num));
    copy->SetSrcOperand(i, CopyOf(operand));
    copy->SetSrcSize(i, inst->GetSrcSize(i));
    copy->SetSrcSubLoc(i, inst->GetSrcSubLoc(i));
  }

  // Each copy has registers and labels of its own.
  SCOperand* CopyOf(SCOperand* operand) {
    if (!operand || operand->IsConstant()) return operand;
    if (SCOperand* known = registers_.Lookup(operand)) return known;
    SCOperand* copy = operand->IsTemp() ? t_.symbols.CreateSc(operand->kind, operand->size)
                                        : t_.symbols.CreateScPhys(operand->kind, operand->size, operand->num);
    registers_.Insert(operand, copy);
    return copy;
  }
  int32_t CopyOf(int32_t label) {
    if (!labels_.Contains(label)) labels_.Insert(label, t_.symbols.CreateSc(SCOPND_LABEL, 0)->num);
    return labels_.Lookup(label);
  }

  struct ByNumber {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(int32_t number) { return HashInt32(static_cast<uint32_t>(number)); }
    static bool Equal(int32_t a, int32_t b) { return a == b; }
  };

  BrigTranslator& t_;
  HSAFunction* callee_;
  SCInst* call_;
  SCBuilder builder_;
  InternalAssociatedList<SCOperand*, SCOperand*> registers_;
  InternalAssociatedList<int32_t, int32_t, ByNumber> labels_;
};

}  // namespace

void SCInlineAllCalls(BrigTranslator& translator) {
  if (!translator.inlineCalls()) return;
  uint32_t copied = 0;
  for (HSAFunction* caller : translator.calledFunctions)
    for (const HSACall& call : caller->calls) {
      copied += CallInliner(translator, caller, call).Run();
      translator.compiler->tempArena.ReleaseInternal();
      if (copied > kMostCopies)
        translator.Fail(SCERR_OUT_OF_MEMORY, "The program gets too large when its calls are inlined");
    }
}
