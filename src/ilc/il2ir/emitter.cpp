// Writes instructions, within the limits of each operation.
#include "ilc/il2ir/emitter.h"

namespace ilc::il2ir {
namespace {

bool IsBroadcast(const Value& value, SwizzleOrMaskInfo mask) {
  return IsBroadcastSwizzle(WildcardUnrequiredSwizzle(value.swizzle, MarkUnmaskedChannels(mask)));
}

}  // namespace

// Operations that don't work channel by channel may need all.
SwizzleOrMaskInfo NeededPositions(const OpcodeInfo& info, SwizzleOrMaskInfo mask) {
  // Their results are no numbers for two channels each.
  if (info.op == IrFREXP64 || info.op == IrMQsadU32U8) return kWriteAll;
  switch (info.opClass) {
    case OpClass::Ordinary:
    case OpClass::Half:
      return info.Is(Attr::Alu) ? mask : kWriteAll;
    case OpClass::Double:
    case OpClass::Int64:
    case OpClass::Shift64:
      for (int c = 0; c < 4; ++c)
        if (mask[c] == kWritten) mask[c & 2] = mask[c | 1] = kWritten;
      return mask;
    default:
      return kWriteAll;
  }
}

void SetSource(IRInst* inst, int i, const Value& value) {
  Operand& input = inst->In(i);
  input.swizzle = value.swizzle;
  input.negate = value.negate;
  input.absolute = value.absolute;
  if (value.reg) return inst->SetRegister(i, value.reg);
  Konst literals[4];
  for (int c = 0; c < 4; ++c)
    if (SrcChannelHasData(value.swizzle[c])) literals[c] = value.literal[value.swizzle[c]];
  SetConstArg(inst, i, literals);
}

void Emitter::Append(IRInst* inst) {
  if (!block) return inst->Kill();
  const uint32_t flags =
      inst->Is(Attr::Alu) && !cfg->ops().GetINSTFlag(inst->op(), InstInt) ? preciseChannels : 0;
  for (int c = 0; c < 4; ++c) inst->precise |= inst->mask[c] == kWritten && flags >> c & 1;
  block->Append(inst);
}

IRInst* Emitter::Make(Op op, const Result& result, const Value* sources, size_t count) {
  IRInst* inst = NewIRInst(op, cfg);
  inst->SetDest(result.reg);
  inst->mask = result.mask;
  inst->clamp = result.clamp;
  inst->rounding = result.rounding;
  inst->denormals = result.denormals;
  inst->shift = result.shift;
  const RequiredChannels needed = MarkUnmaskedChannels(NeededPositions(*inst->info, inst->mask));
  for (size_t i = 0; i < count; ++i) {
    Value source = sources[i];
    source.swizzle = WildcardUnrequiredSwizzle(source.swizzle, needed);
    if (IsScalar(op)) source.swizzle = ScalarSwizzle[std::max(0, FindBroadcastSwizzle(source.swizzle))];
    SetSource(inst, static_cast<int>(i) + 1, source);
  }
  return inst;
}

void Emitter::Compute(Op op, const Result& result, const Value* sources, size_t count) {
  const int first = FindFirstWrittenChannel(result.mask);
  if (first < 0) return;
  if (!cfg->ops().ScalarOut(op) || cfg->ops().Info(op).opClass == OpClass::Double ||
      WritesOneChannel(result.mask))
    return Append(Make(op, result, sources, count));
  bool isOne = !IsScalar(op);  // the same for all channels
  bool readsResult = false;
  if (!isOne)
    isOne =
        std::all_of(sources, sources + count, [&](const Value& v) { return IsBroadcast(v, result.mask); });
  for (size_t i = 0; i < count; ++i) readsResult |= sources[i].reg == result.reg;

  Result part = result;
  if (isOne) {
    part.reg = Temp();
    part.mask = ScalarMask[first];
    Append(Make(op, part, sources, count));
    Emit(IrMovFloat, Result(result.reg, result.mask), {Value(part.reg).Channel(first)});
    return;
  }
  if (readsResult) part.reg = Temp();
  for (int c = first; c < 4; ++c) {
    if (result.mask[c] != kWritten) continue;
    part.mask = ScalarMask[c];
    Append(Make(op, part, sources, count));
  }
  if (readsResult) Emit(IrMovFloat, Result(result.reg, result.mask), {Value(part.reg)});
}

void AddMemory(IRInst* inst, VRegInfo* memory) { inst->SetRegister(inst->AddInput(), memory); }

}  // namespace ilc::il2ir
