// Instructions from short calls.
#include "sc/ir/builder.h"

#include <cstring>

namespace sc {
namespace {

template <class Bits, class T>
Bits BitsOf(T value) {
  // Equal sizes keep the copy from reading past `value` or leaving part of `bits` unset.
  static_assert(sizeof(Bits) == sizeof(T));
  Bits bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return bits;
}

}  // namespace

// The bits are kept, not the number: 1.0f is stored as 0x3F800000, with the upper half of `immed_`
// zero.
SCSource::SCSource(float value) : immed_(BitsOf<uint32_t>(value)), size_(4) {}
SCSource::SCSource(double value) : immed_(BitsOf<uint64_t>(value)), size_(8) {}

SCSource::SCSource(const SCInst* reader, uint32_t i)
    : operand_(reader->GetSrcOperand(i)), size_(reader->GetSrcSize(i)), subLoc_(reader->GetSrcSubLoc(i)) {
  // An immediate is cut down to the bytes that the reader sees, so its offset is used up here and
  // must not be applied again.
  if (operand_ && operand_->IsImmed()) {
    immed_ = BytesOfImmed(operand_->Immed(), subLoc_, size_);
    operand_ = nullptr;
    subLoc_ = 0;
  }
  if (const SCInstVectorAlu* alu = reader->AsSCInstVectorAlu()) {
    negate_ = alu->GetSrcNegate(i);
    absolute_ = alu->GetSrcAbsVal(i);
    signExtend_ = alu->GetSrcExtend(i) == SCEXTEND_SIGN;
  }
}

SCSource SCSource::Bytes(uint32_t from, uint32_t size) const {
  SCSource piece = *this;
  piece.size_ = static_cast<uint16_t>(size);
  // Offsets into an operand add up: Hi() of a piece at 4 starts at 8. An immediate has its bits
  // taken out at once.
  if (operand_)
    piece.subLoc_ = static_cast<uint16_t>(subLoc_ + from);
  else
    piece.immed_ = BytesOfImmed(immed_, from, size);
  return piece;
}

SCSource SCSource::operator-() const {
  SCSource negated = *this;
  negated.negate_ = !negate_;
  return negated;
}

SCSource SCSource::Abs() const {
  SCSource absolute = *this;
  absolute.absolute_ = true;
  // The sign inside is lost anyway, as |-x| is |x|. A minus applied afterwards sets the flag again
  // and gives -|x|.
  absolute.negate_ = false;
  return absolute;
}

SCInst* SCBuilder::emit(SCOpcode opcode, SCRegType kind, const SCSource* sources, uint32_t count) {
  SCInst* inst = MakeSCInst(compiler_, opcode);
  assert(inst);
  for (uint32_t i = 0; i < count; ++i) SetSource(inst, i, sources[i]);
  if (kind != SCREG_UNKNOWN) inst->SetDstReg(0, kind, compiler_->NewTemp(kind));
  return insert(inst);
}

void SCBuilder::SetSource(SCInst* inst, uint32_t i, const SCSource& source) {
  if (source.operand_)
    inst->SetSrcOperandSublocSize(i, source.operand_, source.subLoc_, source.size_);
  else
    inst->SetImmedBits(i, source.immed_, source.size_);
  // Plain sources stop here, so instructions of every class can take them.
  if (!source.negate_ && !source.absolute_ && !source.signExtend_) return;
  SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  assert(alu && "only vector operations modify their sources");
  alu->SetSrcNegate(i, source.negate_);
  alu->SetSrcAbsVal(i, source.absolute_);
  alu->SetSrcExtend(i, source.signExtend_ ? SCEXTEND_SIGN : SCEXTEND_NONE);
}

SCOperand* SCBuilder::add(SCInst* inst, SCRegType kind, uint16_t size) {
  // The count before the call is the index of the new result, so an instruction without results
  // gets its result 0.
  const uint32_t i = inst->NumDsts();
  inst->SetDstRegWithSize(i, kind, compiler_->NewTemp(kind), size);
  return inst->GetDstOperand(i);
}

SCInst* SCBuilder::merge(SCRegType kind, std::initializer_list<SCSource> pieces) {
  // The result is as wide as its pieces together: two of 4 bytes make 8.
  uint32_t size = 0;
  for (const SCSource& piece : pieces) size += piece.size();
  SCInst* inst = Emit(op::merge, SCREG_UNKNOWN, pieces);
  add(inst, kind, static_cast<uint16_t>(size));
  return inst;
}

SCInst* SCBuilder::insert(SCInst* inst) {
  // `next_` stays where it is, so later instructions land behind earlier ones. A position must
  // have been chosen first, since `block_` starts out null.
  if (next_)
    block_->InsertBefore(next_, inst);
  else
    block_->Append(inst);
  return inst;
}

}  // namespace sc
