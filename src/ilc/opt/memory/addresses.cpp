#include "ilc/opt/memory/addresses.h"

namespace ilc {
namespace {

// Into channel x, before the access.
Value Compute(IRInst* access, const Value& value, Op op, uint32_t number) {
  IRInst* inst = NewIRInst(op, access->cfg);
  inst->SetDest(RegR, inst->id);
  inst->mask = ScalarMask[0];
  inst->SetParm(1, value.leader);
  inst->In(1).swizzle = ScalarSwizzle[value.channel];
  inst->In(2).swizzle = ScalarSwizzle[0];
  SetConstArg(inst, 2, static_cast<int32_t>(number));
  access->block->InsertBefore(access, inst);
  return Value::Of(inst, 0);
}

}  // namespace

void WriteAddress(IRInst* access, const Location& place) {
  const int input = AddressInputOf(access);
  access->In(input).swizzle = ScalarSwizzle[0];
  if (place.base.kind != Value::Channel) return SetConstArg(access, input, static_cast<int32_t>(place.offset));
  Value value = place.base;
  if ((place.scale & (place.scale - 1)) != 0)
    value = Compute(access, value, IrMulLowInt, place.scale);
  else if (place.scale > 1)
    value = Compute(access, value, IrLshlInt, static_cast<uint32_t>(__builtin_ctz(place.scale)));
  if (place.offset != 0) value = Compute(access, value, IrAddInt, place.offset);
  access->SetParm(input, value.leader);
  access->In(input).swizzle = ScalarSwizzle[value.channel];
}

void SimplifyAddresses(CFG* cfg) {
  for (Block* block : cfg->blocks) {
    for (IRInst* inst : block->insts) {
      if (AddressInputOf(inst) == 0) continue;
      Location place = LocationOf(inst);
      place.offset -= OwnOffsetOf(inst);
      if (place.base.kind == Value::Channel && place.operations > (place.scale != 1) + (place.offset != 0))
        WriteAddress(inst, place);
    }
  }
}

}  // namespace ilc
