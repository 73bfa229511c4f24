// Literals and the pool that shares them.
#include "ilc/ir/literals.h"

#include <cstring>

#include "ilc/ir/cfg.h"

namespace ilc {

Konst Konst::OfFloat(float number) { return {Float, NumberRep::OfFloat(number).bits}; }

float NumberRep::AsFloat() const {
  float number;
  // Copies the bits unchanged, so negative zero and NaNs survive the way there and back.
  std::memcpy(&number, &bits, sizeof number);
  return number;
}
NumberRep NumberRep::OfFloat(float number) {
  NumberRep rep;
  std::memcpy(&rep.bits, &number, sizeof number);
  return rep;
}

LiteralPool::LiteralPool(CFG* cfg) : cfg_(cfg), holders_(cfg->arena, 64) {}

// Takes one to four values and says in `channels` where each lies. It looks at a single holder of
// the first value; if that one lacks any of the others, a new literal is made.
IRInst* LiteralPool::FindOrCreate(const Konst* values, int count, SwizzleOrMaskInfo* channels) {
  // Floats and integers of the same bits are one value; a name is another.
  const auto key = [](Konst value) {
    // The float 1.0 and the integer 0x3f800000 share the key 0x3f800000, so a literal found may
    // hold another kind than was asked for. A name with these bits has the key 0x13f800000.
    return value.value | static_cast<uint64_t>(value.kind == Konst::Named) << 32;
  };
  *channels = kAnySwizzle;
  if (const Holder* first = holders_.Find(key(values[0]))) {
    IRInst* inst = first->inst;
    const Konst(&held)[4] = inst->Data<LiteralPayload>().value;
    int found = 0;
    for (; found < count; ++found) {
      int channel = 0;
      // An empty channel has value 0 and would pass for the number zero without the test of its
      // kind.
      while (channel < 4 && (held[channel].kind == Konst::None || key(held[channel]) != key(values[found])))
        ++channel;
      if (channel == 4) break;
      (*channels)[found] = static_cast<uint8_t>(channel);
    }
    if (found == count) return inst;
  }

  IRInst* inst = NewIRInst(IrLoadConst, cfg_);
  inst->SetDest(RegK, nextNumber_--);
  cfg_->InsertLoad(inst);
  for (int i = 0; i < count; ++i) {
    inst->Data<LiteralPayload>().value[i] = values[i];
    (*channels)[i] = static_cast<uint8_t>(i);
    // Entered under every value, so that a later search can begin with any of them.
    holders_.Insert({key(values[i]), inst, static_cast<int8_t>(i)});
  }
  return inst;
}

// Values 1, 2, 1, 2 under a swizzle that reads all positions give the distinct ones 1, 2 and the
// places 0, 1, 0, 1. The input's `negate` and `absolute` stay and act on the new literal too.
void SetConstArg(IRInst* inst, int i, const Konst (&values)[4]) {
  Operand& input = inst->In(i);
  Konst distinct[4];
  int count = 0;
  SwizzleOrMaskInfo place = kAnySwizzle;  // of each position's value among the distinct ones
  for (int position = 0; position < 4; ++position) {
    if (input.swizzle[position] == kAny) continue;
    int k = 0;
    while (k < count && distinct[k] != values[position]) ++k;
    if (k == count) distinct[count++] = values[position];
    place[position] = static_cast<uint8_t>(k);
  }
  // No position is read, but the pool needs at least one value.
  if (count == 0) distinct[count++] = values[0];
  SwizzleOrMaskInfo channels;
  inst->SetParm(i, inst->cfg->literals.FindOrCreate(distinct, count, &channels));
  input.swizzle = CombineSwizzle(channels, place);
}

void SetConstArg(IRInst* inst, int i, Konst value) { SetConstArg(inst, i, {value, value, value, value}); }

// On false, `values` may be partly filled. On true, there may still be nothing known, if no
// position in the mask takes a channel with data.
bool SrcIsConstGetValue(const IRInst* inst, int i, SwizzleOrMaskInfo mask, ChannelNumberReps* values,
                        int size) {
  const Operand& input = inst->In(i);
  if (!input.parm() || !input.parm()->IsLoadConst()) return false;
  for (int position = 0; position < 4; ++position) {
    const int channel = input.swizzle[position];
    if (mask[position] != kWritten || !SrcChannelHasData(channel)) continue;
    if (!input.parm()->KonstIsDefined(channel)) return false;
    uint32_t bits = input.parm()->Data<LiteralPayload>().value[channel].value;
    const uint32_t sign = size == 2 ? 0x8000u : 0x80000000u;
    // In a value of 8 bytes the sign lies in the upper half, at the odd positions. With 4 bytes,
    // `negate` turns 0x3f800000 into 0xbf800000. A phi's modifiers are not applied.
    if (inst->op() != IrPhi && (size != 8 || position & 1)) {
      if (input.absolute) bits &= ~sign;
      if (input.negate) bits ^= sign;
    }
    values->value[position].bits = bits;
    values->known[position] = true;
  }
  return true;
}

bool SrcIsDuplicatedConst(const IRInst* inst, int i, SwizzleOrMaskInfo mask, Konst* value) {
  ChannelNumberReps values;
  if (!SrcIsConstGetValue(inst, i, mask, &values)) return false;
  int first = -1;
  for (int position = 0; position < 4; ++position) {
    if (!values.known[position]) continue;
    if (first < 0) first = position;
    // Compares bits, not numbers: 0.0 and -0.0 differ.
    if (values.value[position].bits != values.value[first].bits) return false;
  }
  if (first < 0) return false;
  *value = inst->GetParm(i)->Data<LiteralPayload>().value[inst->In(i).swizzle[first]];
  // The kind comes from the literal, the bits from after the modifiers.
  value->value = values.value[first].bits;
  return true;
}

}  // namespace ilc
