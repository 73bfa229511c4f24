// Lets instructions read the values that copies pass on, rather than the copies.
#include "sc/core/compiler.h"
#include "sc/opt/cfg_passes.h"
#include "sc/target/target_info.h"

namespace sc {

// ---- what sources can do to their value ----

namespace {

// Only the short form of an instruction has room for such a constant, and none for signs.
bool TakesLiteral(const SCInstVectorAlu* inst, uint32_t i) {
  const CompilerBase* compiler = inst->block->cfg->compiler;
  return inst->SrcIsImmed(i) &&
         !compiler->target->CanEncodeImmediate32(static_cast<uint32_t>(inst->GetSrcImmed(i)));
}

// Takes the source as a float, whose sign it may change on the way.
bool TakesSign(const SCInstVectorAlu* inst, uint32_t i) {
  switch (inst->Opcode()) {
    case op::v_mov_b32:
    case op::v_mov_b64:
      return true;
    case op::v_madak_f16:
    case op::v_madak_f32:
    case op::v_madmk_f16:
    case op::v_madmk_f32:
      return false;
    case op::v_cndmask_b32:
      // For sources 1 and 2, 3 - i is the other of the two: 2 when i is 1. A literal there needs
      // the short form, which couldn't hold this source's sign.
      return i > 0 && !TakesLiteral(inst, 3 - i);
    // The other sources are integers.
    case op::v_cmp_class_f16:
    case op::v_cmp_class_f32:
    case op::v_cmp_class_f64:
    case op::v_cmpx_class_f16:
    case op::v_cmpx_class_f32:
    case op::v_cmpx_class_f64:
    case op::v_cvt_pk_u8_f32:
    case op::v_ldexp_f16:
    case op::v_ldexp_f32:
    case op::v_ldexp_f64:
    case op::v_trig_preop_f64:
      return i == 0;
    default:
      return inst->Info().inputType == SCTYPE_FLOAT && !inst->IsInterp() && !inst->InputBool(i);
  }
}

// Takes a narrower value in place of a dword.
bool TakesParts(const SCInstVectorAlu* inst, uint32_t i) {
  // A source holds one extension, so one that already extends can't take on a move's as well.
  return inst->GetInputWidth(i) == 4 && inst->GetSrcExtend(i) == SCEXTEND_NONE &&
         !inst->Is(op::v_readfirstlane_b32, op::v_read_other_b32, op::v_writelane_b32);
}

// Whether what it reads lies in registers on which both sides of a call agree.
bool NeedsItsRegisters(const SCInst* inst) { return inst->Is(op::call, op::hcall, op::ret_values); }

// The first lane's value is that of all lanes when they can't have different ones.
bool ReadsOneForAll(const SCInst* inst) {
  return inst->Is(op::v_readfirstlane_b32) && !inst->GetSrcOperand(0)->IsVector();
}

bool IsGeneral(const SCOperand* operand) { return operand->IsVector() || operand->IsScalar(); }

// ---- the path back through copies ----

class SourceWalk {
 public:
  SourceWalk(SCInst* reader, uint32_t src)
      : reader_(reader),
        alu_(reader->AsSCInstVectorAlu()),
        src_(src),
        operand_(reader->GetSrcOperand(src)),
        from_(reader->GetSrcSubLoc(src)),
        size_(reader->GetSrcSize(src)) {
    if (!alu_) return;
    negate_ = alu_->GetSrcNegate(src);
    absolute_ = alu_->GetSrcAbsVal(src);
    extendSign_ = alu_->GetSrcExtend(src) == SCEXTEND_SIGN;
  }

  // True when there was a copy.
  bool Run() {
    // `seen` is a mark that moves up after steps 2, 3, 5, 9 and so on. The gaps double, so they
    // outgrow a circle of whatever length, and the walk meets its mark again: with three operands
    // in the circle, the mark of step 5 is met at step 8. The reader hasn't been touched by then.
    const SCOperand* seen = operand_;
    for (uint32_t steps = 0, pause = 1; Step(); ++steps) {
      // Copies that lead in a circle can't be reached by the program.
      if (operand_ == seen) return false;
      if (steps == pause) seen = operand_, pause *= 2;
    }
    return operand_ != reader_->GetSrcOperand(src_);
  }

  void Write() {
    if (operand_->IsImmed())
      reader_->SetImmedBits(src_, BytesOfImmed(operand_->Immed(), from_, size_),
                            static_cast<uint16_t>(size_));
    else
      reader_->SetSrcOperandSublocSize(src_, operand_, static_cast<uint16_t>(from_),
                                       static_cast<uint16_t>(size_));
    // The modifiers follow the operand, and folding comes last, because it reads both back from
    // the instruction.
    if (!alu_) return;
    alu_->SetSrcNegate(src_, negate_);
    alu_->SetSrcAbsVal(src_, absolute_);
    alu_->SetSrcExtend(src_, extendSign_ ? SCEXTEND_SIGN : SCEXTEND_NONE);
    FoldImmediateModifier(alu_, src_);
  }

 private:
  // Goes past one copy. When the answer is false, the fields must still describe the last operand
  // reached, since Run keeps what earlier steps gained. So nothing may be changed before GoTo has
  // agreed.
  bool Step() {
    const SCInst* def = operand_->Def();
    if (!def) return false;
    if (def->IsPhi()) return PassPhi(def);
    // M0 and states of memory are needed where they are.
    if (!IsGeneral(operand_) || (def->IsOptRestrictedByExecMask() && !ReadsOneForAll(def))) return false;
    switch (def->Opcode()) {
      case op::s_mov_b32:
      case op::s_mov_b64:
      case op::v_readfirstlane_b32:
        // A first lane's value can't be replaced by its vector source: with 5, 6, 7 in the lanes
        // the copy gives 5 to all, while the source would give each lane its own.
        return !def->GetSrcOperand(0)->IsVector() && PassScalarMove(def);
      case op::v_mov_b32:
      case op::v_mov_b64:
        return PassVectorMove(def->AsSCInstVectorAlu());
      case op::merge:
        return PassMerge(def);
      default:
        return false;
    }
  }

  bool PassScalarMove(const SCInst* move) {
    const SCOperand* source = move->GetSrcOperand(0);
    // A phi gets a scalar only whole and as its definition's Dst(). If the move takes 4 bytes of
    // an 8-byte scalar, the phi goes on reading the move. Constants are exempt.
    if (reader_->IsPhi() && !source->IsConstant() &&
        (move->GetSrcSubLoc(0) != 0 || move->GetSrcSize(0) != source->size || !source->Def() ||
         source->Def()->Dst() != source))
      return false;
    return ReadsWithin(move) && GoTo(move, 0, from_);
  }

  bool PassVectorMove(const SCInstVectorAlu* move) {
    // The move has to write all of the operand and leave the value as it is, apart from sign and
    // extension, which the reader may be able to take over.
    const uint32_t width = move->GetOutputWidth(0);
    if (move->NumDsts() != 1 || move->NumSrcs() != 1 || operand_->size != width || move->dstWidth < 4 ||
        move->dstOffset != 0 || move->clamp || move->outputModifier != SCOMOD_NONE)
      return false;
    // The sign stands at the top.
    const bool signs = (move->GetSrcNegate(0) || move->GetSrcAbsVal(0)) && from_ + size_ == width;
    // The read may reach past the move's source, into bytes that the move filled by extending.
    // Signs matter only to a read that includes the top byte: for an 8-byte move, bytes 4 to 7
    // need the modifiers, bytes 0 to 3 don't.
    const bool extends = !ReadsWithin(move);
    if (signs && (extends || !alu_ || !TakesSign(alu_, src_) || size_ != reader_->GetInputWidth(src_)))
      return false;
    // The reader must want the whole dword, which then becomes the narrower source plus an
    // extension. As size_ falls below 4, this happens at most once in a walk.
    if (extends && (width != 4 || from_ != 0 || size_ != 4 || !alu_ || !TakesParts(alu_, src_))) return false;
    if (!GoTo(move, 0, from_)) return false;

    if (extends) {
      size_ = move->GetSrcSize(0);
      extendSign_ = move->GetSrcExtend(0) == SCEXTEND_SIGN;
    }
    // The absolute value is taken before the negation. A reader's own absolute value therefore
    // hides the move's modifiers, as |-x| is |x|. Otherwise they combine: a negating reader of
    // -|y| ends up with |y|.
    if (signs && !absolute_) {
      negate_ ^= move->GetSrcNegate(0);
      absolute_ = move->GetSrcAbsVal(0);
    }
    return true;
  }

  bool PassMerge(const SCInst* merge) {
    if (merge->NumDsts() != 1) return false;
    uint32_t start = 0;
    // The sources lie end to end. With sizes 4, 4 and 8, a read of 4 bytes at 8 lands at byte 0 of
    // source 2. One at byte 2 crosses a border, so it stays with the merge.
    for (uint32_t i = 0; i < merge->NumSrcs() && start <= from_; ++i) {
      const uint32_t end = start + merge->GetSrcSize(i);
      if (from_ + size_ <= end) return GoTo(merge, i, from_ - start);
      start = end;
    }
    return false;
  }

  // Phis at a function's start choose between its callers' values.
  bool PassPhi(const SCInst* phi) {
    const int value = phi->block->IsFuncEntry() ? -1 : IsUselessPhi(phi);
    return value >= 0 && GoTo(phi, static_cast<uint32_t>(value), from_);
  }

  bool ReadsWithin(const SCInst* move) const { return from_ + size_ <= move->GetSrcSize(0); }

  bool GoTo(const SCInst* copy, uint32_t i, uint32_t from) {
    SCOperand* source = copy->GetSrcOperand(i);
    if (!source || !MayRead(source)) return false;
    operand_ = source;
    from_ = copy->GetSrcSubLoc(i) + from;
    return true;
  }

  bool MayRead(const SCOperand* source) const {
    if (source->IsImmed())
      return IsGeneral(operand_) && (size_ == 4 || size_ == 8 || size_ == 2 || size_ == 1);
    // Equal kinds pass first, which lets phis of M0 or of memory states be skipped too. Below, a
    // scalar that replaces a vector must hold in the reader's block.
    if (source->kind == operand_->kind) return true;
    if (!IsGeneral(source) || !IsGeneral(operand_)) return false;
    if (source->IsVector()) return operand_->IsVector() || (reader_->IsPhi() && reader_->Dst()->IsVector());
    return !source->Def() || ScalarHoldsIn(source->Def()->block, reader_->block);
  }

  SCInst* const reader_;
  SCInstVectorAlu* const alu_;  // the reader, when it can change what it reads
  const uint32_t src_;

  SCOperand* operand_;
  uint32_t from_;  // the first byte that is read
  uint32_t size_;
  bool negate_ = false;
  bool absolute_ = false;
  bool extendSign_ = false;
};

}  // namespace

// Follows a whole chain in one call and changes only the reader; the copies stay where they are.
bool SimpleCopyPropagation(SCInst* inst, uint32_t src) {
  const SCInst* def = inst->GetSrcDef(src);
  if (!def || !IsCopy(def) || NeedsItsRegisters(inst)) return false;
  SourceWalk walk(inst, src);
  if (!walk.Run()) return false;
  walk.Write();
  return true;
}

// Has to include each opcode that SourceWalk::Step can pass, or no walk would start there. The
// walk may still refuse a particular copy.
bool IsCopy(const SCInst* inst) {
  return inst->Is(op::v_mov_b32, op::merge, op::phi, op::s_mov_b32, op::v_mov_b64, op::s_mov_b64,
                  op::v_readfirstlane_b32);
}

// ---- constants ----

namespace {

uint64_t Extend(uint64_t bits, uint32_t size, SCExtendType extend) {
  bits = BytesOfImmed(bits, 0, size);
  // Flipping the sign bit and subtracting it fills the upper bits: for one byte, 0xF0 becomes
  // 0x70, and less 0x80 that is -16. 0x70 comes back unchanged. The size must be 1 to 8.
  const uint64_t sign = uint64_t{1} << (8 * size - 1);
  return extend == SCEXTEND_SIGN ? (bits ^ sign) - sign : bits;
}

}  // namespace

void FoldImmediateModifier(SCInst* inst, uint32_t src) {
  SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (!alu || !alu->SrcIsImmed(src)) return;
  const uint32_t width = alu->GetInputWidth(src);
  // Extension goes first, since the sign handled below is that of the full input width.
  if (const SCExtendType extend = alu->GetSrcExtend(src); extend != SCEXTEND_NONE) {
    const uint64_t bits = alu->GetSrcImmed(src) >> (8 * (alu->GetSrcSubLoc(src) % 4));
    const uint64_t value = Extend(bits, alu->GetSrcSize(src), extend);
    alu->SetSrcExtend(src, SCEXTEND_NONE);
    alu->SetImmedBits(src, BytesOfImmed(value, 0, width), static_cast<uint16_t>(width));
  }

  const bool negate = alu->GetSrcNegate(src), absolute = alu->GetSrcAbsVal(src);
  // An 8-byte input whose immediate is narrower keeps its modifiers, because the top bit isn't
  // among the bits held.
  const bool hasSign = width == 2 || width == 4 || (width == 8 && alu->GetSrcSize(src) == 8);
  if ((!negate && !absolute) || !hasSign) return;
  const uint64_t sign = uint64_t{1} << (8 * width - 1);
  uint64_t bits = alu->GetSrcImmed(src);
  // In this order both together give -|x|. The flags are cleared afterwards, or the sign would be
  // applied twice.
  if (absolute) bits &= ~sign;
  if (negate) bits ^= sign;
  alu->SetImmedBits(src, bits, alu->GetSrcSize(src));
  alu->SetSrcNegate(src, false);
  alu->SetSrcAbsVal(src, false);
}

// ---- phis ----

namespace {

bool ReadTheSame(const SCInst::src_desc& a, const SCInst::src_desc& b) {
  if (a.subLoc != b.subLoc) return false;
  return a.operand == b.operand || (a.operand->IsImmed() && b.operand->IsImmed(a.operand->Immed()));
}

}  // namespace

int IsUselessPhi(const SCInst* phi) {
  int value = -1;
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
    const SCInst::src_desc& source = phi->Srcs().begin()[i];
    // Inputs without an operand and the phi's own result add no value: for x = phi(x, a, a) the
    // answer is 1. If nothing else is merged, it is -1, as for differing values.
    if (!source.operand || source.operand == phi->Dst()) continue;
    if (value < 0)
      value = static_cast<int>(i);
    else if (!ReadTheSame(phi->Srcs().begin()[value], source))
      return -1;
  }
  return value;
}

}  // namespace sc
