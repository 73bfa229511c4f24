#include "ilc/opt/memory/addresses.h"

namespace ilc {
namespace {

// Into channel x, before `position`.
Value Compute(IRInst* position, const Value& value, Op op, uint32_t number) {
  IRInst* inst = NewIRInst(op, position->cfg);
  inst->SetDest(RegR, inst->id);
  inst->mask = ScalarMask[0];
  inst->SetParm(1, value.leader);
  inst->In(1).swizzle = ScalarSwizzle[value.channel];
  inst->In(2).swizzle = ScalarSwizzle[0];
  SetConstArg(inst, 2, static_cast<int32_t>(number));
  position->block->InsertBefore(position, inst);
  return Value::Of(inst, 0);
}

}  // namespace

void WriteAddress(IRInst* access, const Location& place, IRInst* position) {
  const int input = AddressInputOf(access);
  access->In(input).swizzle = ScalarSwizzle[0];
  if (place.base.kind != Value::Channel)
    return SetConstArg(access, input, static_cast<int32_t>(place.offset));
  Value value = place.base;
  if ((place.scale & (place.scale - 1)) != 0)
    value = Compute(position, value, IrMulLowInt, place.scale);
  else if (place.scale > 1)
    value = Compute(position, value, IrLshlInt, static_cast<uint32_t>(__builtin_ctz(place.scale)));
  if (place.offset != 0) value = Compute(position, value, IrAddInt, place.offset);
  access->SetParm(input, value.leader);
  access->In(input).swizzle = ScalarSwizzle[value.channel];
}

void SimplifyAddresses(CFG* cfg) {
  for (Block* block : cfg->blocks) {
    for (IRInst* inst : block->insts) {
      if (AddressInputOf(inst) == 0) continue;
      Location place = LocationOf(inst);
      place.offset -= OwnOffsetOf(inst);
      // It may be computed outside a loop. What was short already is found equal when values are numbered.
      if (place.base.kind == Value::Channel && place.operations > 1)
        WriteAddress(inst, place, inst->GetParm(AddressInputOf(inst)));
    }
  }
}

}  // namespace ilc
