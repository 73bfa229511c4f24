#include "ilc/opt/values/trace.h"

namespace ilc {

Value TraceValue(IRInst* def, int channel) {
  constexpr int kMostSteps = 64;
  for (int step = 0; step < kMostSteps; ++step) {
    if (def->KonstIsDefined(channel)) return Value::OfBits(def->Data<LiteralPayload>().value[channel].value);
    if (def->destType != RegR || def->op() == IrPhi) break;
    const int code = def->mask[channel];
    if (IsConstantWrite(code)) return Value::OfBits(code == kWriteOne ? 0x3F800000 : 0);
    if (code == kMasked) {
      if (!def->GetPWInput()) break;
      def = def->GetPWInput();
      continue;
    }
    if ((def->op() != IrMovFloat && def->op() != IrMov) || def->shift != 0 || def->clamp) break;
    const Operand& source = def->In(1);
    if (!source.parm() || source.negate || source.absolute || !SrcChannelHasData(source.swizzle[channel]))
      break;
    channel = source.swizzle[channel];
    def = source.parm();
  }
  return Value::Of(def, channel);
}

Value TraceValue(const Operand& input, int position) {
  const int selector = position < 0 ? FindBroadcastSwizzle(input.swizzle) : input.swizzle[position];
  if (selector == kZero || selector == kOne) return Value::OfBits(selector == kOne ? 0x3F800000 : 0);
  return SrcChannelHasData(selector) && input.parm() ? TraceValue(input.parm(), selector) : Value{};
}

}  // namespace ilc
