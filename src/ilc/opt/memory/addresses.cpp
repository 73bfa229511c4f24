/*
 * Rewrites the addresses of memory accesses from the form base * scale + offset that LocationOf
 * finds. SimplifyAddresses replaces longer chains by at most one product or shift and one sum,
 * while FoldOffsetsInArrays moves the constant into the scratch access itself. Neither removes the
 * old operations.
 */
#include "ilc/opt/memory/addresses.h"

#include "ilc/opt/values/compute.h"
#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

Value Compute(IRInst* position, const Value& value, Op op, uint32_t number) {
  IRInst* inst = NewOperation(position->cfg, op, value, Value::OfBits(number));
  position->block->InsertBefore(position, inst);
  return Value::Of(inst, 0);
}

// Whether a value is made of numbers that aren't negative, by sums and products. Indices don't wrap.
bool IsNotNegative(CFG* cfg, const Value& value) {
  constexpr uint32_t kMost = 32;
  sc::Vector<Value> parts(&cfg->compiler->passArena, 8);  // each once
  parts.push_back(value);
  // The list grows while it is walked. As each part enters once, a cycle ends: for i = phi(0, i +
  // 1) it holds the phi, 0, the sum and 1, and the answer is true. Past kMost parts, anything but
  // a constant that isn't negative gives up.
  for (uint32_t next = 0; next < parts.size(); ++next) {
    const Value part = parts[next];
    if (part.IsConstant() && static_cast<int32_t>(part.bits) >= 0) continue;
    if (part.kind != Value::Channel || next >= kMost) return false;
    const IRInst* inst = part.leader;
    if (inst->op() != IrAddInt && inst->op() != IrMulLowInt && inst->op() != IrPhi) return false;
    const int inputs = inst->op() == IrPhi ? inst->NumInputs() : inst->OperationInputs();
    for (int i = 1; i <= inputs; ++i) {
      if (!inst->GetParm(i) || inst->In(i).negate || inst->In(i).absolute) return false;
      const int position = inst->op() == IrPhi ? part.channel : PositionRead(inst, i, part.channel);
      const Value source = TraceValue(inst->In(i), position);
      if (!parts.Contains(source)) parts.push_back(source);
    }
  }
  return true;
}

}  // namespace

void WriteAddress(IRInst* access, const Location& place, IRInst* position) {
  const int input = AddressInputOf(access);
  access->In(input).swizzle = ScalarSwizzle[0];
  if (place.base.kind != Value::Channel)
    return SetConstArg(access, input, static_cast<int32_t>(place.offset));
  Value value = place.base;
  // A scale of 12 has two bits set and takes a product; 16 becomes a shift by 4. The offset comes
  // after, as it isn't scaled.
  if ((place.scale & (place.scale - 1)) != 0)
    value = Compute(position, value, IrMulLowInt, place.scale);
  else if (place.scale > 1)
    value = Compute(position, value, IrLshlInt, static_cast<uint32_t>(__builtin_ctz(place.scale)));
  if (place.offset != 0) value = Compute(position, value, IrAddInt, place.offset);
  access->SetParm(input, value.leader);
  access->In(input).swizzle = ScalarSwizzle[value.channel];
}

void FoldOffsetsInArrays(CFG* cfg) {
  constexpr uint32_t kMost = 4095;
  for (Block* block : cfg->blocks) {
    for (IRInst* inst : block->insts) {
      if (inst->op() != IrScratchLoad && inst->op() != IrScratchStore) continue;
      const Location place = LocationOf(inst);
      // The offset found includes the access's own: index i + 3 with an own offset of 2 gives 5,
      // and the access then reads i. A negative sum compares as a huge unsigned number and is
      // refused.
      if (place.base.kind != Value::Channel || place.scale != 1 || place.offset == OwnOffsetOf(inst) ||
          place.offset > kMost || !IsNotNegative(cfg, place.base))
        continue;
      inst->SetParm(2, place.base.leader);
      inst->In(2).swizzle = ScalarSwizzle[place.base.channel];
      inst->Data<MemoryPayload>().offset = static_cast<int32_t>(place.offset);
    }
  }
}

void SimplifyAddresses(CFG* cfg) {
  for (Block* block : cfg->blocks) {
    for (IRInst* inst : block->insts) {
      if (AddressInputOf(inst) == 0) continue;
      Location place = LocationOf(inst);
      // The access goes on adding its own offset, which would otherwise count twice.
      place.offset -= OwnOffsetOf(inst);
      // The address may be computed outside a loop. What was short already is found equal when values are
      // numbered.
      if (place.base.kind == Value::Channel && place.operations > 1)
        WriteAddress(inst, place, inst->GetParm(AddressInputOf(inst)));
    }
  }
}

}  // namespace ilc
