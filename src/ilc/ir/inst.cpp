// Instructions and their reads.
#include "ilc/ir/inst.h"

#include <cstring>

#include "ilc/ir/cfg.h"

namespace ilc {

// Appends, which keeps the readers in the order in which they came. An operand has only one pair
// of links, so it must be in no list when it comes here; SetParm and SetRegister drop the old read
// first.
void ReaderList::Add(Operand* read) {
  read->previous_ = last_;
  read->next_ = nullptr;
  (last_ ? last_->next_ : first_) = read;
  last_ = read;
  ++size_;
}

// The read must be in this very list. One without neighbours counts as the sole entry, so a stray
// one would empty both ends.
void ReaderList::Remove(Operand* read) {
  (read->previous_ ? read->previous_->next_ : first_) = read->next_;
  (read->next_ ? read->next_->previous_ : last_) = read->previous_;
  read->previous_ = read->next_ = nullptr;
  --size_;
}

// `read` is a copy at a new address that already carries the old links. The neighbours, or the
// ends of the list, are turned to it; place and size stay.
void ReaderList::Moved(Operand* read) {
  (read->previous_ ? read->previous_->next_ : first_) = read;
  (read->next_ ? read->next_->previous_ : last_) = read;
}

namespace {

template <class T>
void* New(sc::Arena* arena) {
  return arena->New<T>();
}
template <class T>
void* Copied(sc::Arena* arena, const void* data) {
  return arena->New<T>(*static_cast<const T*>(data));
}

// By Payload.
constexpr struct {
  // The payload's enumerator is the index, so the entries must keep the enum's order, or Data
  // would cast to the wrong type. The first entry is for operations without a payload.
  void* (*make)(sc::Arena* arena);
  void* (*copy)(sc::Arena* arena, const void* data);
} kPayloads[] = {
    {nullptr, nullptr},
#define PAYLOAD(type) \
  { New<type>, Copied<type> }
    PAYLOAD(LiteralPayload),     PAYLOAD(ComparePayload),
    PAYLOAD(InterfacePayload),   PAYLOAD(FetchPayload),
    PAYLOAD(UavPayload),         PAYLOAD(MemoryPayload),
    PAYLOAD(FencePayload),       PAYLOAD(FlatPayload),
    PAYLOAD(GdsPayload),         PAYLOAD(ProjectionPayload),
    PAYLOAD(AllocationPayload),  PAYLOAD(VertexInputPayload),
    PAYLOAD(RegisterKeyPayload), PAYLOAD(LdsPayload),
    PAYLOAD(LanePayload),        PAYLOAD(InterpolationPayload),
#undef PAYLOAD
};

}  // namespace

void IRInst::NewPayload() {
  const auto& payload = kPayloads[static_cast<int>(info->shape.payload)];
  payload_ = payload.make ? payload.make(cfg->arena) : nullptr;
}

IRInst* NewIRInst(Op op, CFG* cfg) {
  const OpcodeInfo& info = cfg->ops().Info(op);
  assert(info.name);
  auto* inst = new (cfg->arena->Malloc(sizeof(IRInst))) IRInst(&info, cfg, cfg->numInsts++);
  const OpShape& shape = info.shape;
  inst->writesRegister = shape.flags & OpShape::Value;
  inst->marks =
      (shape.flags & OpShape::Root ? InstRoot : 0u) | (shape.flags & OpShape::Control ? InstControl : 0u) |
      (shape.flags & OpShape::Pseudo ? InstNoSlot : 0u) | (shape.flags & OpShape::Export ? InstExport : 0u);
  if (op == IrExport || op == IrExportFloat) inst->mask = kWriteNone;
  inst->NewPayload();
  // One place more than the shape asks for, so that a first resource or partial write does not
  // move the operands.
  inst->Reserve(shape.inputs + 1);
  for (int i = 0; i < shape.inputs; ++i) inst->AddInput();
  // The scalar slot has places of its own for its inputs.
  if (cfg->ops().IsScalarOp(op))
    for (int i = 1; i <= shape.inputs; ++i) inst->In(i).swizzle = ScalarSwizzle[i == 1 ? 3 : 0];
  return inst;
}

IRInst* Clone(const IRInst* inst) {
  CFG* cfg = inst->cfg;
  auto* clone = new (cfg->arena->Malloc(sizeof(IRInst))) IRInst(inst->info, cfg, cfg->numInsts++);
  clone->marks = inst->marks & ~InstAlive;
  clone->line = inst->line;
  clone->destType = inst->destType;
  clone->destNumber = inst->destNumber;
  clone->destOffset = inst->destOffset;
  clone->mask = inst->mask;
  clone->writesRegister = inst->writesRegister;
  clone->clamp = inst->clamp;
  clone->shift = inst->shift;
  clone->rounding = inst->rounding;
  clone->denormals = inst->denormals;
  clone->precise = inst->precise;
  if (inst->payload_)
    clone->payload_ = kPayloads[static_cast<int>(inst->info->shape.payload)].copy(cfg->arena, inst->payload_);
  clone->Reserve(inst->count_);
  clone->marks &= ~InstPartialWrite;  // AddInput would insert before it
  for (int i = 1; i <= inst->count_; ++i) {
    clone->AddInput();
    clone->CopyOperand(i, inst->In(i));
  }
  clone->Mark(InstPartialWrite, inst->HasPWInput());
  if (inst->dest_) clone->SetDest(inst->dest_);
  return clone;
}

// For a scalar operation, inputs 1 to 4 look at positions 3, 0, 1 and 1. Input 2 thus reads
// position 0 even when channel 2 is computed. Resources, a partial write and operations of class
// Double follow the channel.
int PositionFor(const IRInst* inst, int i, int channel) {
  constexpr int kPositions[] = {3, 0, 1, 1};
  const OpTables& ops = inst->cfg->ops();
  const bool isFixed =
      ops.IsScalarOp(inst->op()) && inst->info->opClass != OpClass::Double && i <= inst->OperationInputs();
  return isFixed ? kPositions[i - 1] : channel;
}

void IRInst::Drop(Operand& input) {
  if (input.def_) input.def_->readers_.Remove(&input);
  if (input.reg_) input.reg_->readers_.Remove(&input);
  input.def_ = nullptr;
  input.reg_ = nullptr;
}

// The read goes to the end of the new value's list, even if that is the value it read before.
void IRInst::SetParm(int i, IRInst* def) {
  Operand& input = In(i);
  Drop(input);
  input.def_ = def;
  if (def) def->readers_.Add(&input);
}

void IRInst::SetRegister(int i, VRegInfo* reg) {
  Operand& input = In(i);
  Drop(input);
  input.reg_ = reg;
  if (reg) reg->readers_.Add(&input);
}

void IRInst::CopyOperand(int i, const Operand& from) {
  const Operand copy = from;  // it may be an input of this very instruction
  copy.reg_ ? SetRegister(i, copy.reg_) : SetParm(i, copy.def_);
  In(i).swizzle = copy.swizzle;
  In(i).negate = copy.negate;
  In(i).absolute = copy.absolute;
}

// The links in `first` are out of date after the first copy. That does no harm, as CopyOperand
// takes only what is read, the swizzle and the modifiers.
void IRInst::ExchangeSourceOperands(int i, int j) {
  const Operand first = In(i);
  CopyOperand(i, In(j));
  CopyOperand(j, first);
}

// At least doubles the room: 4 places become 8 when a fifth is needed. The operands get new
// addresses, so a reference from In() does not outlast a call that adds inputs.
void IRInst::Reserve(int count) {
  if (count <= capacity_) return;
  const int capacity = count > 2 * capacity_ ? count : 2 * capacity_;
  Operand* inputs = cfg->arena->NewArray<Operand>(capacity);
  for (int i = 0; i < count_; ++i) {
    // Copy and relink one operand at a time. If inputs 1 and 2 read the same value, moving 1
    // corrects the link in the old 2, which is then copied already right.
    inputs[i] = inputs_[i];
    if (inputs[i].def_) inputs[i].def_->readers_.Moved(&inputs[i]);
    if (inputs[i].reg_) inputs[i].reg_->readers_.Moved(&inputs[i]);
  }
  inputs_ = inputs;
  capacity_ = capacity;
}

// Room for a new input i; those from there on move up.
void IRInst::InsertInput(int i) {
  Reserve(count_ + 1);
  ++count_;
  inputs_[count_ - 1] = Operand();
  inputs_[count_ - 1].reader_ = this;
  // From the top down, so that no operand is overwritten before it has moved.
  for (int k = count_; k > i; --k) CopyOperand(k, In(k - 1));
  Drop(In(i));
  In(i).swizzle = kXYZW;
  In(i).negate = In(i).absolute = false;
}

int IRInst::AddInput(IRInst* def) {
  // With three inputs, the last a partial write, the new one becomes input 3 and the partial write
  // input 4. Without one, it becomes input 4.
  const int i = HasPWInput() ? count_ : count_ + 1;
  InsertInput(i);
  if (def) SetParm(i, def);
  return i;
}

// A phi gets no input; the 0 that comes back is no valid index for In().
int IRInst::AddResource(IRInst* def) { return op() == IrPhi ? 0 : AddInput(def); }

void IRInst::RemoveInput(int i) {
  if (i == count_) Mark(InstPartialWrite, false);
  // Later inputs move down by one, so a loop that removes several must run from the highest.
  for (int k = i; k < count_; ++k) CopyOperand(k, In(k + 1));
  Drop(In(count_));
  --count_;
}

void IRInst::TruncateInputs(int count) {
  while (count_ > count) RemoveInput(count_);
}

void IRInst::SetPWInput(IRInst* def) {
  if (!def) {
    if (HasPWInput()) RemoveInput(count_);
    return;
  }
  if (!HasPWInput()) {
    // Add first, mark after: with the mark set, AddInput would put the new input before the last
    // one.
    AddInput();
    Mark(InstPartialWrite);
  }
  In(count_).swizzle = kXYZW;
  SetParm(count_, def);
}

void IRInst::ReplaceUses(IRInst* def) {
  assert(def != this);
  for (Operand *use = readers_.first(), *next; use; use = next) {
    // SetParm links the operand into the list of `def`, so the next one must be known before. If
    // `def` itself reads this instruction, it will read itself afterwards.
    next = use->next_;
    use->reader_->SetParm(use->reader_->IndexOf(*use), def);
  }
}

void IRInst::SetDest(VRegInfo* reg) {
  dest_ = reg;
  if (!reg) return;
  destType = reg->type;
  destNumber = reg->number;
}

void IRInst::SetDest(RegType type, int32_t number) {
  SetDest(nullptr);
  destType = type;
  destNumber = number;
}

void IRInst::NameResult() {
  VRegInfo* reg = dest_;
  if (!reg) return;
  // Only the link to the register goes; type and number stay, and they are the final name unless
  // the result becomes a temporary below.
  SetDest(nullptr);
  // What a function reads of the chip's values is a value of its own: its callers hand it over.
  const bool isHandedOver = op() == IrPhi && RegTypeIsGpr(reg->type);
  if (!reg->IsTemp() && !isHandedOver) return;
  destType = RegR;
  destNumber = id;
}

void IRInst::SetOpCode(Op op) {
  const OpcodeInfo& next = cfg->ops().Info(op);
  // Counted while `info` is still the old operation. Going from three own inputs to two, with a
  // resource as input 4, drops input 3 and makes the resource input 3.
  const int old = OperationInputs();
  const int own = next.shape.operationInputs < 0 ? old : next.shape.operationInputs;
  for (int i = old; i > own; --i) RemoveInput(i);
  for (int i = old; i < own; ++i) InsertInput(i + 1);

  constexpr uint32_t kOfShape = InstRoot | InstControl | InstNoSlot;
  const uint32_t flags = next.shape.flags;
  Mark(kOfShape, false);
  Mark((flags & OpShape::Root ? InstRoot : 0u) | (flags & OpShape::Control ? InstControl : 0u) |
       (flags & OpShape::Pseudo ? InstNoSlot : 0u));
  // A payload of the same type keeps its contents; another type starts afresh. NewPayload goes by
  // `info`, so it has to come after the change.
  const bool samePayload = info->shape.payload == next.shape.payload;
  info = &next;
  if (!samePayload) NewPayload();
}

void IRInst::Kill() {
  if (block) {
    // Must come before Remove, while Prev() still leads to the neighbour in the block.
    if (cfg->lastLoad_ == this) cfg->lastLoad_ = Prev();
    Remove();
    block = nullptr;
  }
  Mark(InstAlive, false);
  for (int i = 1; i <= count_; ++i) Drop(In(i));
  SetDest(nullptr);
}

// Goes no further: a value that loses its last reader here stays until it is asked about itself.
void IRInst::KillIfNotUsed() {
  if (readers_.empty() && !Is(InstRoot)) Kill();
}

}  // namespace ilc
