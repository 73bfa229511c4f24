// Puts a copy of the callee's body in place of each call. Bodies are still single lists of instructions, with
// labels in them. Only the kernel grows: calls in a copy take their turn later.
#include <algorithm>

#include "sc/brig/passes.h"
#include "sc/brig/translator.h"
#include "sc/ir/builder.h"

namespace sc {

namespace {

// Replaces the calls in a kernel with clones of the called bodies. InlineAllCalls first has
// MeasureInlined add up the final size, then walks the kernel's list of call sites, which grows as
// CallInliner registers the calls it finds in a copied body. For one site the inliner copies the
// arguments in, clones the body in front of the call, copies the results out and only then removes
// the call. Its two maps, from callee registers and labels to their new counterparts, live in the
// temporary arena and last for one call.
constexpr uint64_t kMostInstructions = 1 << 20;  // of a kernel with its callees

class CallInliner {
 public:
  // Takes the callee and the instruction out of the call site at once, because adding call sites
  // later may move the list that `call` refers to.
  CallInliner(BrigTranslator& t, const HSACall& call)
      : t_(t),
        callee_(call.callee),
        call_(call.inst),
        builder_(t.compiler),
        registers_(&t.compiler->tempArena),
        labels_(&t.compiler->tempArena) {
    builder_.Before(call_);
    // These values belong to callee and kernel alike, so they are mapped up front and CopyOf makes
    // no fresh registers for them.
    for (uint32_t i = 0; i < kHSAValueCount; ++i)
      if (callee_->values[i].Exists()) registers_.Insert(callee_->values[i].Sc(), t.kernel->values[i].Sc());
  }

  void InsertClonedCallee() {
    // What a callee sets on some paths only would otherwise seem to come from the kernel's start.
    for (SCOperand* reg : callee_->registers) builder_.into(CopyOf(reg), op::undefined);
    // Arguments start at source 2 of the call, and results below at destination 1.
    for (uint32_t i = 0; i < callee_->inputs.size(); ++i)
      builder_.into(CopyOf(callee_->inputs[i]->sc), op::merge, SCSource(call_, i + 2));
    CloneFuncBody();
    for (uint32_t i = 0; i < callee_->outputs.size(); ++i)
      builder_.into(call_->GetDstOperand(i + 1), op::merge, CopyOf(callee_->outputs[i]->sc));
    // The call goes last, since the copies above read its operands and are placed in front of it.
    t_.cfg->RemoveFromRootSet(call_);
    call_->block->Remove(call_);
  }

 private:
  static bool IsReturn(const SCInst* inst, int32_t exitLabel) {
    return inst->Is(op::s_branch) && inst->GetSrcOperand(0)->num == exitLabel;
  }

  // Returns from the middle jump behind the copy.
  void CloneFuncBody() {
    const int32_t exitLabel = callee_->Value(HSAValue::ExitLabel).Sc()->num;
    uint32_t calls = 0;
    // `calls` counts the call instructions passed so far, so callee_->calls must list its sites in
    // the order of the body.
    for (const SCInst* inst : callee_->body->insts) {
      // A return at the very end needs no jump: the copy runs on into the moves of the results.
      if (!inst->Next() && IsReturn(inst, exitLabel)) break;
      SCInst* copy = builder_.insert(Copy(inst));
      if (t_.cfg->IsInRootSet(inst)) t_.cfg->AddToRootSet(copy);
      if (inst->Is(op::call)) t_.kernel->AddCallSite(callee_->calls[calls++].callee, copy);
    }
    // The label is in the map only if a copied instruction named it, so a body whose sole return
    // is its last instruction gets none.
    if (labels_.Contains(exitLabel)) {
      SCInst* end = MakeSCInst(t_.compiler, op::label);
      end->SetSrcLabel(0, CopyOf(exitLabel));
      builder_.insert(end);
    }
  }

  SCInst* Copy(const SCInst* inst) {
    SCInst* copy = inst->Duplicate(&t_.compiler->instArena, t_.compiler);
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      SCOperand* dst = inst->GetDstOperand(i);
      // Such a destination keeps its number and gets no register from CopyOf.
      if (dst && dst->kind == SCREG_UNKNOWN)
        copy->SetDstRegWithSize(i, dst->kind, dst->num, dst->size);
      else
        copy->SetDstOperand(i, CopyOf(dst));
    }
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) CopySource(inst, i, copy);
    copy->location = inst->location;
    return copy;
  }

  void CopySource(const SCInst* inst, uint32_t i, SCInst* copy) {
    SCOperand* operand = inst->GetSrcOperand(i);
    if (operand && operand->IsLabel()) return copy->SetSrcLabel(i, CopyOf(operand->num));
    copy->SetSrcOperand(i, CopyOf(operand));
    // Size and sub-location belong to the use, not to the register, so each source carries over
    // its own.
    copy->SetSrcSize(i, inst->GetSrcSize(i));
    copy->SetSrcSubLoc(i, inst->GetSrcSubLoc(i));
  }

  // Each copy has registers and labels of its own.
  SCOperand* CopyOf(SCOperand* operand) {
    if (!operand || operand->IsConstant()) return operand;
    if (SCOperand* known = registers_.Lookup(operand)) return known;
    // A temporary becomes a new one, while a physical register gets a new operand with the same
    // number.
    SCOperand* copy = operand->IsTemp() ? t_.symbols.CreateSc(operand->kind, operand->size)
                                        : t_.symbols.CreateScPhys(operand->kind, operand->size, operand->num);
    registers_.Insert(operand, copy);
    return copy;
  }
  int32_t CopyOf(int32_t label) {
    // Whichever comes first, a jump or the label itself, fixes the new number, so jumps in both
    // directions meet their label.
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

// Calls of calls of calls multiply. Returns how many instructions the kernel gets.
uint64_t MeasureInlined(const BrigTranslator& t) {
  // Callees must come before their callers in calledFunctions, and the kernel last, as its size is
  // the one left over to return.
  uint64_t size = 0;
  InternalAssociatedList<HSAFunction*, uint64_t> sizes(&t.compiler->passArena);
  for (HSAFunction* function : t.calledFunctions) {
    size = function->body->insts.TraverseAllToCount();
    // A function of 10 instructions with two calls of a 100-instruction callee counts 210. The cap
    // keeps the sums from overflowing, yet an excess still shows: the caller adds at least its
    // call instruction to the capped size.
    for (const HSACall& call : function->calls)
      size += std::min(sizes.Lookup(call.callee), kMostInstructions);
    sizes.Insert(function, size);
  }
  return size;
}

}  // namespace

void InlineAllCalls(BrigTranslator& translator) {
  if (!translator.InlinesCalls()) return;
  if (MeasureInlined(translator) > kMostInstructions)
    translator.Fail(SCERR_OUT_OF_MEMORY, "The kernel gets too large when its calls are inlined");
  Vector<HSACall>& calls = translator.kernel->calls;
  // The size is read anew in each round, because inlining appends the calls of the copied body.
  for (uint32_t i = 0; i < calls.size(); ++i) {
    CallInliner(translator, calls[i]).InsertClonedCallee();
    // The inliner is gone by the end of the previous statement, so nothing uses its maps in this
    // arena any more.
    translator.compiler->tempArena.ReleaseInternal();
  }
}

}  // namespace sc
