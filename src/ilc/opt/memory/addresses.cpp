#include "ilc/opt/memory/addresses.h"

#include "ilc/opt/values/compute.h"

namespace ilc {
namespace {

Value Compute(IRInst* position, const Value& value, Op op, uint32_t number) {
  IRInst* inst = NewOperation(position->cfg, op, value, Value::OfBits(number));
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
