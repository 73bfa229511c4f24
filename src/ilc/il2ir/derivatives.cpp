// How a value changes from pixel to pixel.
#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

Value Derive(Translator& t, Op op, const Value& value, bool isFine) {
  VRegInfo* derivative = t.emit.Temp();
  IRInst* inst = t.emit.Make(op, derivative, {value});
  if (inst->Has<InterpolationPayload>())
    inst->Data<InterpolationPayload>().fine = isFine;
  else
    inst->Data<FetchPayload>().fine = isFine;
  t.emit.Append(inst);
  return Value(derivative);
}

void Derivative(Translator& t, const Statement& statement) {
  const Op op = statement.opcode == il_dsx ? IrDsx : IrDsy;
  t.Move(statement.destinations[0], Derive(t, op, t.ReadPlain(statement, 0), statement.field(23, 1)));
}

void SumOfDerivatives(Translator& t, const Statement& statement) {
  const Value value = t.ReadPlain(statement, 0);
  const Value x = Derive(t, IrDsx, value, false), y = Derive(t, IrDsy, value, false);
  t.WriteTo(statement.destinations[0], IrAddFloat,
            [&](const Result& result) { t.emit.Emit(IrAddFloat, result, {x.Abs(), y.Abs()}); });
}

constexpr Handler kRows[] = {
    {il_dsx, Derivative},
    {il_dsy, Derivative},
    {il_fwidth, SumOfDerivatives},
};

}  // namespace

const Handlers kDerivativeHandlers = kRows;

}  // namespace ilc::il2ir
