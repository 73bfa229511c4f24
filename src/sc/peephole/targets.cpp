// Builds the instructions that take the place of a match.
#include "sc/opt/cfg_passes.h"
#include "sc/peephole/match_state.h"
#include "sc/peephole/rule.h"

namespace sc {
namespace {

// Turns a match into code: each target of the pattern becomes an instruction placed before one
// that was found, then the rule's own finishing function runs, and at the end the old results pass
// to the new instructions. Everything goes through the match state, which supplies the found
// instructions and their reads and collects the new ones in `made`. The old instructions stay in
// their blocks here, merely without the results that were taken over.
class TargetBuilder {
 public:
  explicit TargetBuilder(MatchState* state)
      : state_(*state), pattern_(*state->pattern), compiler_(state->compiler) {}

  // Results change hands last, so that the rule's functions see the old instructions whole.
  void Build() {
    const Vector<PatternInst*>& targets = pattern_.tgtInsts;
    // A target may read the result of another through `made`, so in the list the producer has to
    // come before its reader.
    for (uint32_t i = 0; i < targets.size(); ++i) state_.made[i] = Make(*targets[i]);
    if (pattern_.rule.fix) pattern_.rule.fix(state_);
    for (uint32_t i = 0; i < targets.size(); ++i)
      if (targets[i]->takesOver != PatternInst::kNone) TakeOver(Found(targets[i]->takesOver), state_.made[i]);
  }

 private:
  SCInst* Found(int i) const { return i == PatternInst::kNone ? nullptr : state_.insts[i]; }

  SCInst* Make(const PatternInst& target) const {
    const SCOpcode opcode = target.Opcode(state_.altIndex);
    const SCInst* model = Found(target.model);
    SCInst* inst = model ? model->Duplicate(&compiler_->instArena, compiler_) : MakeSCInst(compiler_, opcode);
    // Set before all else, because modes, constant sizes and the kind of result are looked up by
    // the new opcode.
    inst->SetOpcode(opcode);
    TakeModes(inst);
    for (const PatternAttribute* attribute : target.attributes)
      attribute->set(*inst, Found(pattern_.compare));

    for (uint32_t i = 0; i < target.numSrcs; ++i) SetSource(inst, i, target.srcs[i]);
    // Sources of the model beyond those that its pattern names go to the end: if the pattern names
    // 2 of 4, sources 2 and 3 are appended.
    if (model)
      for (uint32_t i = pattern_.srcInsts[target.model]->numSrcs; i < model->NumSrcs(); ++i)
        inst->CopySrcOperand(inst->NumSrcs(), i, model);
    // Comes after the sources, since the size of a merge follows from their number. The others
    // wait for TakeOver.
    if (target.takesOver == PatternInst::kNone) AddResult(inst, target);

    SCInst* place = Found(target.place);
    if (place->Has(SCINST_NO_MERGE)) inst->Set(SCINST_NO_MERGE);
    inst->location = place->location;
    place->block->InsertBefore(place, inst);
    return inst;
  }

  void TakeModes(SCInst* inst) const {
    SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
    if (!alu || !state_.Target().IsDenormModeSupported(inst->Opcode())) return;
    for (uint32_t i = 0; i < pattern_.srcInsts.size(); ++i) {
      const SCInstVectorAlu* old = state_.insts[i]->AsSCInstVectorAlu();
      if (!old || !state_.Target().IsDenormModeSupported(old->Opcode())) continue;
      alu->denormMode = old->denormMode;
      alu->ieeeMode = old->ieeeMode;
      if (inst->Info().flags & SCOP_ROUNDS) alu->roundMode = old->roundMode;
      return;
    }
  }

  void SetSource(SCInst* inst, uint32_t i, const PatternOperand& source) const {
    if (source.role == PatternOperand::Fixed || source.role == PatternOperand::Computed) {
      // The same constant can serve operands of different widths: ~0 becomes 0xffffffff where 4
      // bytes are read.
      const uint16_t size = ConstantSize(inst, i);
      return inst->SetImmedBits(i, BytesOfImmed(Constant(source), 0, size), size);
    }
    const SourceRead& read = state_.reads[source.slot];
    if (source.role == PatternOperand::Fresh)
      inst->SetSrcOperand(i, state_.made[source.index]->Dst());
    else
      inst->CopySrcOperand(i, read.src, read.inst);
    // The offset counts from where the source already begins: a[4:4] of one that starts at byte 8
    // reads bytes 12 to 15.
    if (source.part == PatternOperand::Piece)
      inst->SetSrcOperandSublocSize(i, inst->GetSrcOperand(i),
                                    static_cast<uint16_t>(inst->GetSrcSubLoc(i) + source.from), source.size);

    SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
    if (!alu) return;
    const SCInstVectorAlu* old = source.carriesModifiers ? read.inst->AsSCInstVectorAlu() : nullptr;
    alu->SetSrcNegate(i, old ? old->GetSrcNegate(read.src) : source.negate);
    alu->SetSrcAbsVal(i, old ? old->GetSrcAbsVal(read.src) : source.absolute);
    if (old) alu->SetSrcExtend(i, old->GetSrcExtend(read.src));
    FoldImmediateModifier(alu, i);
  }

  uint64_t Constant(const PatternOperand& source) const {
    if (source.role == PatternOperand::Fixed) return source.value;
    const Rule::Let& let = pattern_.rule.lets[source.index];
    // A narrow result is widened with zeros, so -1 arrives as 0x00000000ffffffff. A 64-bit operand
    // that needs the upper half set takes a wide function.
    return let.narrow ? let.narrow(state_) : let.wide(state_);
  }

  void AddResult(SCInst* inst, const PatternInst& target) const {
    const bool isMask = target.makesMask || inst->Class() == SCInstClass::VectorOpc;
    // v_readfirstlane_b32 is named because it writes a scalar register without being a scalar
    // instruction.
    const bool isScalar = inst->IsScalar() || inst->Is(op::v_readfirstlane_b32);
    const SCRegType kind = isMask ? SCREG_BOOL : isScalar ? SCREG_STEMP : SCREG_VTEMP;
    const uint32_t size = inst->Is(op::merge) ? 4 * inst->NumSrcs() : inst->GetOutputWidth(0);
    inst->SetDstRegWithSize(0, kind, compiler_->NewTemp(kind), static_cast<uint16_t>(size));
  }

  static void TakeOver(SCInst* old, SCInst* now) {
    for (uint32_t i = 0; i < old->NumDsts(); ++i) now->SetDstOperand(i, old->GetDstOperand(i));
    SCCFG* cfg = old->block->cfg;
    // Membership in the root set belongs to the instruction, not to its result, and so has to be
    // moved separately.
    if (!cfg->IsInRootSet(old)) return;
    cfg->RemoveFromRootSet(old);
    cfg->AddToRootSet(now);
  }

  MatchState& state_;
  const PeepholePattern& pattern_;
  CompilerBase* const compiler_;
};

}  // namespace

void BuildTargets(MatchState* state) { TargetBuilder(state).Build(); }

}  // namespace sc
