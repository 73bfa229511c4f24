// Looks for a pattern at an instruction. The cheap questions come first: operations and operands, then
// attributes, then whether the new instructions may stand at their place, and last the rule's own.
#include "sc/peephole/match_state.h"
#include "sc/peephole/predicates.h"
#include "sc/peephole/rule.h"
#include "sc/peephole/uses.h"

namespace sc {
namespace {

// ---- single instructions and sources ----

bool IsOfKind(const SCOperand* operand, PatternOperand::Kinds kinds) {
  switch (kinds) {
    case PatternOperand::Any:
      return true;
    case PatternOperand::Constant:
      return operand->IsImmed();
    case PatternOperand::InVectors:
      return operand->IsVector();
    case PatternOperand::InScalars:
      return operand->IsScalar();
    case PatternOperand::InRegisters:
      return !operand->IsImmed();
    case PatternOperand::NotInVectors:
      return !operand->IsVector();
  }
  return false;
}

// Rules speak of whole values. Constants that are narrower than their operation are widened by zeros.
bool ReadsAllItNeeds(const SourceRead& read) {
  if (read.inst->Is(op::merge)) return read.size() == 4 && read.subLoc() % 4 == 0;
  if (!read.inst->IsAlu() || read.operand()->IsImmed()) return true;
  return read.size() >= read.inst->GetInputWidth(read.src) && read.subLoc() % 4 == 0;
}

bool ReadsResultAsAsked(const SourceRead& read, const PatternOperand& wanted) {
  if (wanted.part == PatternOperand::AnyPiece) return true;
  if (wanted.part == PatternOperand::Piece) return read.subLoc() == wanted.from && read.size() == wanted.size;
  const bool mayIgnoreTop = read.inst->IsAlu() || (read.inst->IsStore() && read.operand()->size == 4);
  return read.subLoc() == 0 && (mayIgnoreTop || read.size() == read.operand()->size);
}

// True if the result is what the operation says, whichever lanes run.
bool IsOrdinary(const SCInst* inst) {
  if (inst->Has(SCINST_BALLOT) || (inst->Has(SCINST_EXEC_DEPENDENT) && !inst->Is(op::v_readfirstlane_b32)))
    return false;
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return !alu || (alu->dstWidth == 4 && alu->dstOffset == 0);
}

// The chips can evaluate it, and its opposite.
bool HasOrdinaryCondition(const SCInst* compare) {
  return compare->cond != SCCMP_F && (compare->cond <= SCCMP_LE || compare->Info().inputType == SCTYPE_FLOAT);
}

// What a source reads is still there in another block.
bool HoldsIn(const SourceRead& read, const SCBlock* block) {
  const SCOperand* operand = read.operand();
  if (operand->IsImmed() || operand->IsVector()) return true;
  if (!operand->IsScalar()) return false;
  return read.inst->block == block || !operand->Def() || ScalarHoldsIn(operand->Def()->block, block);
}

// What a phi hands on can lie in the register of the value that it was made from. Where that is read for
// longer, it takes a copy.
bool IsReadByPhi(const SCInst* inst) {
  return !AllUses(inst->Dst(), [](const SourceRead& use) { return !use.inst->IsPhi(); });
}

// ---- the whole graph ----

class PatternMatcher {
 public:
  PatternMatcher(const PeepholePattern& pattern, MatchState* state) : pattern_(pattern), state_(*state) {
    state_.pattern = &pattern;
  }

  bool Match(SCInst* root, int least) {
    do {
      if (!MatchShape(root) || !MatchAttributes() || !TargetsFit()) continue;
      if (pattern_.rule.test && !pattern_.rule.test(state_)) continue;
      state_.benefit = pattern_.benefit - CostOfKept();
      if (state_.benefit > least) return true;
    } while (NextOrder());
    return false;
  }

 private:
  // Tries the other order at the last instruction that the match came to and that has one left.
  bool NextOrder() {
    for (; commuted_ > 0; --commuted_) {
      const uint32_t bit = 1u << (commuted_ - 1);
      if (commuteMask_ & bit) continue;
      commuteMask_ = (commuteMask_ & (bit - 1)) | bit;
      return true;
    }
    return false;
  }

  // From the root backwards: each instruction has been found by one that reads it.
  bool MatchShape(SCInst* root) {
    commuted_ = swapped_ = bound_ = 0;
    altIsChosen_ = false;
    state_.altIndex = 0;
    if (!MatchInstruction(pattern_.Root(), root)) return false;
    for (uint32_t i = pattern_.srcInsts.size(); i-- > 0;) {
      SCInst* inst = state_.insts[i];
      if (inst->Info().flags & SCOP_COMMUTES) swapped_ |= (commuteMask_ >> commuted_++ & 1) << i;
      const PatternInst& wanted = *pattern_.srcInsts[i];
      for (uint32_t j = 0; j < wanted.numSrcs; ++j)
        if (!MatchOperand(wanted.srcs[j], SourceOf(i, j))) return false;
    }
    return true;
  }

  SourceRead SourceOf(uint32_t inst, uint32_t src) const {
    return {state_.insts[inst], src < 2 ? src ^ (swapped_ >> inst & 1) : src};
  }

  bool MatchInstruction(uint32_t i, SCInst* inst) {
    const PatternInst& wanted = *pattern_.srcInsts[i];
    state_.insts[i] = inst;
    if (wanted.hasRest ? inst->NumSrcs() < wanted.numSrcs : inst->NumSrcs() != wanted.numSrcs) return false;
    if (altIsChosen_ || wanted.opcodes.size() == 1) return MatchOpcode(wanted, inst);
    altIsChosen_ = true;
    for (; state_.altIndex < wanted.opcodes.size(); ++state_.altIndex)
      if (MatchOpcode(wanted, inst)) return true;
    return false;
  }

  bool MatchOpcode(const PatternInst& wanted, const SCInst* inst) const {
    const SCOpcode opcode = wanted.Opcode(state_.altIndex);
    return inst->Is(opcode) || (!wanted.takenOver && inst->Is(SCOpcodeInfoTable::Get(opcode).scalarTwin));
  }

  bool MatchOperand(const PatternOperand& wanted, const SourceRead& read) {
    const SCOperand* operand = read.operand();
    if (!operand) return false;
    if (wanted.role == PatternOperand::Fixed)
      return operand->IsImmed() &&
             read.immed() == BytesOfImmed(wanted.value, 0, ConstantSize(read.inst, read.src));
    if (!IsOfKind(operand, wanted.kinds)) return false;

    SourceRead& first = state_.reads[wanted.slot];
    const bool isResult = wanted.role == PatternOperand::Result;
    if (bound_ >> wanted.slot & 1) return isResult ? operand == first.operand() : read.SameValue(first);
    bound_ |= 1u << wanted.slot;
    first = read;
    if (!isResult) return true;
    SCInst* def = operand->Def();
    return def && def->Dst() == operand && MatchInstruction(wanted.index, def);
  }

  bool MatchAttributes() const {
    for (uint32_t i = 0; i < pattern_.srcInsts.size(); ++i) {
      const PatternInst& wanted = *pattern_.srcInsts[i];
      const SCInst* inst = state_.insts[i];
      if (!inst->Match(wanted.prototype, wanted.matchFlags) || !IsOrdinary(inst)) return false;
      if ((wanted.matchFlags.ignore & SCMATCH_CONDITION) && !HasOrdinaryCondition(inst)) return false;
      if (!pattern_.rule.exact && RequiresIeee(inst)) return false;
      for (uint32_t j = 0; j < wanted.numSrcs; ++j)
        if (!MatchModifiers(wanted, j, SourceOf(i, j))) return false;
    }
    return true;
  }

  static bool MatchModifiers(const PatternInst& wanted, uint32_t j, const SourceRead& read) {
    const PatternOperand& source = wanted.srcs[j];
    const bool isResult = source.role == PatternOperand::Result;
    if (isResult && !ReadsResultAsAsked(read, source)) return false;
    if ((isResult || !source.carriesModifiers) && !ReadsAllItNeeds(read)) return false;
    return read.inst->MatchModifiers(read.src, wanted.prototype, j, wanted.matchFlags);
  }

  bool TargetsFit() const {
    for (const PatternInst* target : pattern_.tgtInsts) {
      if (!state_.Target().OpcodeIsSupported(target->Opcode(state_.altIndex))) return false;
      const SCInst* place = state_.insts[target->place];
      for (uint32_t j = 0; j < target->numSrcs; ++j) {
        const PatternOperand& source = target->srcs[j];
        if (source.role != PatternOperand::Value && source.role != PatternOperand::Result) continue;
        const SourceRead& read = state_.reads[source.slot];
        if (read.inst != place && !HoldsIn(read, place->block)) return false;
      }
    }
    return true;
  }

  // An instruction stays when a new one reads it, or something outside the match; what that one reads stays
  // with it. Taking work out of the path to a loop gains nothing in the loop.
  int CostOfKept() const {
    const SCBlock* rootBlock = state_.Root()->block;
    uint32_t needed = 0;
    uint32_t cost = 0;
    for (uint32_t i = pattern_.Root(); i-- > 0;) {
      const PatternInst& wanted = *pattern_.srcInsts[i];
      const SCInst* inst = state_.insts[i];
      if (wanted.takenOver) continue;
      const bool stays = (needed >> i & 1) || NumUses(inst->Dst()) > wanted.maxUses ||
                         NumUses(inst->GetDstOperand(1)) > 0 ||
                         (inst->block != rootBlock && inst->block->LoopDepth() < rootBlock->LoopDepth());
      if (stays || wanted.readByTarget) cost += inst->TimeCost();
      if (stays && IsReadByPhi(inst)) ++cost;
      for (uint32_t j = 0; stays && j < wanted.numSrcs; ++j)
        if (wanted.srcs[j].role == PatternOperand::Result) needed |= 1u << wanted.srcs[j].index;
    }
    return static_cast<int>(cost);
  }

  const PeepholePattern& pattern_;
  MatchState& state_;
  uint32_t commuteMask_ = 0;  // bit n: the nth instruction that commutes is taken the other way round
  uint32_t commuted_ = 0;     // how many the match has come to
  uint32_t swapped_ = 0;      // the same bits by the pattern's instructions
  uint32_t bound_ = 0;        // letters that have their value
  bool altIsChosen_ = false;
};

}  // namespace

float MatchState::Float(char letter) const { return FloatOfBits((*this)[letter]); }

bool MatchPattern(const PeepholePattern& pattern, SCInst* root, int least, MatchState* state) {
  return PatternMatcher(pattern, state).Match(root, least);
}

}  // namespace sc
