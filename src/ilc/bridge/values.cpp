#include "ilc/bridge/values.h"

#include "sc/ir/subr_descriptor.h"

namespace ilc {

using namespace sc;

Values::Values(CFG* il, SCCFG* graph, const BlockMap& blocks, const SCBuilder& b)
    : il_(il),
      graph_(graph),
      arena_(&il->compiler->passArena),
      blocks_(blocks),
      b_(b),
      table_(arena_, static_cast<uint32_t>(il->numInsts)),
      openPhis_(arena_),
      frames_(arena_),
      calls_(arena_),
      undefined_(arena_) {
  for (uint32_t i = 0; i < il->subroutines.size(); ++i) frames_.push_back(arena_->New<Frame>(arena_));
}

// ---- results ----

Values::Channels* Values::Entry(const IRInst* inst) {
  Channels*& entry = table_[inst->id];
  if (entry) return entry;
  auto* made = arena_->New<Channels>();
  *made = {};
  const IRInst* kept = inst->GetPWInput();
  for (uint8_t c = 0; c < 4; ++c) {
    Value& value = made->value[c];
    if (inst->IsLoadConst()) {
      const bool isKnown = inst->KonstIsDefined(c);
      if (isKnown)
        value = {Value::Constant, c, 0, inst->Data<LiteralPayload>().value[c].value, inst, nullptr, nullptr};
      continue;
    }
    if (inst->op() == IrUndefined) continue;
    if (inst->mask[c] == kMasked) {
      if (kept) value = Entry(kept)->value[c];
    } else if (IsConstantWrite(inst->mask[c])) {
      value = {Value::Constant, c, 0, inst->mask[c] == kWriteOne ? 0x3F800000u : 0, inst, nullptr, nullptr};
    } else {
      value = {Value::Register, c, 0, 0, inst, nullptr, nullptr};
    }
  }
  // Entries of earlier values may have moved the table.
  return table_[inst->id] = made;
}

void Values::Set(const IRInst* inst, int channel, SCOperand* operand, int dword, bool isCarry) {
  Value& value = Entry(inst)->value[channel];
  const bool isMask = operand->kind == SCREG_BOOL;
  value.kind = !isMask ? Value::Register : isCarry ? Value::Carry : Value::Mask;
  value.operand = operand;
  value.dword = static_cast<uint8_t>(dword);
}

void Values::SetSame(const IRInst* inst, int channel, int i, int position) {
  const Value value = Find(inst->In(i), position);
  Entry(inst)->value[channel] = value;
}

// ---- reading ----

Values::Value Values::Find(const Operand& input, int position) {
  const int selector = input.swizzle[position];
  if (selector == kZero || selector == kOne)
    return {Value::Constant, 0, 0, selector == kOne ? 0x3F800000u : 0, nullptr, nullptr, nullptr};
  if (selector == kAny || !input.parm()) return {};
  return Latest(Entry(input.parm())->value[selector]);
}

// A call asks for results before their instructions are translated. Whoever keeps channels of these has what
// they were then, and they may turn out to be other instructions' or constants.
Values::Value Values::Latest(Value value) {
  while (value.owner) {
    const Value& own = Own(value);
    if (own.owner == value.owner && own.channel == value.channel) return own;
    value = own;
  }
  return value;
}

SCSource Values::Read(const Value& value) {
  if (value.kind == Value::Constant) return value.bits;
  if (value.kind == Value::Nothing) return Undefined(b_.block());
  Value& own = Own(value);
  if (own.kind == Value::Mask || own.kind == Value::Carry) return NumberOf(own);
  return SCSource(Make(own)).Dword(own.dword);
}

SCOperand* Values::ReadMask(const IRInst* inst, int i, int position, bool* isCarry) {
  const Value value = Find(inst->In(i), position);
  if (!value.owner || value.kind == Value::Constant) return nullptr;
  const Value& own = Own(value);
  if (isCarry) *isCarry = own.kind == Value::Carry;
  return own.kind == Value::Mask || own.kind == Value::Carry ? own.operand : nullptr;
}

bool Values::IsKnown(const IRInst* inst, int i, int position, uint32_t* bits) {
  const Value value = Find(inst->In(i), position);
  *bits = value.bits;
  return value.kind == Value::Constant;
}

// Right behind the mask, where it serves everybody.
SCOperand* Values::NumberOf(Value& mask) {
  if (mask.number) return mask.number;
  SCBuilder b(graph_->compiler);
  b.After(mask.operand->Def());
  return mask.number = b.vop(op::v_cndmask_b32, mask.operand, 0, mask.kind == Value::Carry ? 1 : -1)->Dst();
}

SCOperand* Values::Undefined(const SCBlock* block) {
  const FuncRegion* func = block->GetOwningFunc();
  SCOperand*& operand = undefined_[func->header->id];
  if (!operand) {
    SCBuilder b(graph_->compiler);
    operand = b.AfterPhis(func->header).vop(op::undefined)->Dst();
  }
  return operand;
}

// ---- what is made for its first reader ----

SCOperand* Values::Make(Value& value) {
  if (value.operand) return value.operand;
  if (value.owner->op() == IrCalleeDef) return value.operand = NewResult(value);
  if (value.owner->op() != IrPhi) graph_->compiler->Error(SCERR_INTERNAL);
  return value.operand = value.owner->block->IsSubrEntry() ? NewArgument(value) : NewPhi(value);
}

SCOperand* Values::NewPhi(const Value& value) {
  SCInst* phi = MakeSCInst(graph_->compiler, op::phi);
  phi->SetDstReg(0, SCREG_VTEMP, graph_->compiler->NewTemp(SCREG_VTEMP));
  blocks_.Of(value.owner->block)->Insert(phi);
  openPhis_.push_back({value.owner, value.channel, phi});
  return phi->Dst();
}

void Values::SetSource(SCInst* reader, uint32_t i, const Value& value, const SCBlock* block) {
  if (value.kind == Value::Constant) return reader->SetSrcImmed(i, value.bits);
  if (value.kind == Value::Nothing) return reader->SetSrcOperand(i, Undefined(block));
  Value& own = Own(value);
  if (own.kind != Value::Register) return reader->SetSrcOperand(i, NumberOf(own));
  SCOperand* operand = Make(own);
  reader->SetSrcOperandSublocSize(i, operand, static_cast<uint16_t>(4 * own.dword), 4);
}

void Values::Fill(const OpenPhi& open) {
  const Vector<SCBlock*>& preds = open.phi->block->preds;
  for (uint32_t k = 0; k < preds.size(); ++k) {
    const SCBlock* pred = preds.begin()[k];
    const int edge = blocks_.WhichPredecessor(open.def->block, pred);
    SetSource(open.phi, k, edge < 0 ? Value{} : Find(open.def->In(edge + 1), open.channel), pred);
  }
}

// ---- calls ----

void Values::SetCall(const Block* call, SCInst* inst) { calls_[call->id] = inst; }

SCOperand* Values::NewArgument(const Value& value) {
  Frame& frame = FrameOf(value.owner->block->subroutine);
  frame.arguments.push_back(value);
  return SCBuilder(graph_->compiler).add(frame.initArgs, SCREG_VTEMP, 4);
}

// All calls of a subroutine give the same results, in the same order.
SCOperand* Values::NewResult(const Value& value) {
  const Block* call = value.owner->block->predecessors[0];
  Frame& frame = FrameOf(call->subroutine);
  const IRInst* def = value.owner->GetParm(1);
  const Value result = def ? Entry(def)->value[value.channel] : Value{};
  uint32_t place = 0;
  while (place < frame.results.size() &&
         (frame.results[place].owner != result.owner || frame.results[place].channel != result.channel))
    ++place;
  if (place == frame.results.size()) frame.results.push_back(result);
  SCInst* inst = calls_[call->id];
  if (!inst->GetDstOperand(place + 1))
    inst->SetDstRegWithSize(place + 1, SCREG_VTEMP, graph_->compiler->NewTemp(SCREG_VTEMP), 4);
  return inst->GetDstOperand(place + 1);
}

void Values::HandOver(SCInst* reader, const Value& value) {
  const uint32_t i = reader->NumSrcs();
  SetSource(reader, i, value, reader->block);
  if (!reader->SrcIsImmed(i) && reader->GetSrcOperand(i)->IsVector()) return;
  SCBuilder b(graph_->compiler);
  reader->SetSrcOperand(i, b.Before(reader).vop(op::v_mov_b32, SCSource(reader, i))->Dst());
}

// Hands over what was asked for since the last time. False when that was nothing.
bool Values::Pass(const Subroutine* subroutine) {
  Frame& frame = FrameOf(subroutine);
  if (frame.passed == frame.arguments.size() && frame.returned == frame.results.size()) return false;
  for (; frame.passed < frame.arguments.size(); ++frame.passed) {
    const Value argument = frame.arguments[frame.passed];
    for (uint32_t k = 0; k < subroutine->callers.size(); ++k) {
      const Block* caller = subroutine->callers.begin()[k];
      SCInst* call = calls_.Get(caller->id);
      if (!call) continue;  // nobody gets there
      HandOver(call, Find(argument.owner->In(static_cast<int>(k) + 1), argument.channel));
    }
  }
  for (; frame.returned < frame.results.size(); ++frame.returned) {
    // A call may have asked before the subroutine was translated.
    const Value result = frame.results[frame.returned];
    HandOver(frame.retValues, Latest(result));
  }
  return true;
}

void Values::Finish() {
  for (bool more = true; more;) {
    while (!openPhis_.empty()) Fill(openPhis_.pop_back());
    more = false;
    for (const Subroutine* subroutine : il_->subroutines) more |= Pass(subroutine);
  }
  // Results that a call drops need a place all the same.
  for (const Subroutine* subroutine : il_->subroutines) {
    const Frame& frame = FrameOf(subroutine);
    for (const Block* caller : subroutine->callers)
      if (SCInst* call = calls_.Get(caller->id))
        for (uint32_t i = 1; i <= frame.results.size(); ++i)
          if (!call->GetDstOperand(i))
            call->SetDstRegWithSize(i, SCREG_VTEMP, graph_->compiler->NewTemp(SCREG_VTEMP), 4);
  }
}

}  // namespace ilc
