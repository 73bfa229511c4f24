// How a value changes from pixel to pixel, and what inputs are elsewhere in a pixel.
#include <algorithm>

#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

bool ComesEveryLane(const Translator& t) {
  return !t.flow.InnermostIf() && !t.flow.IsInLoop() && !t.flow.IsInFunction();
}

// Older chips have their derivatives from the texture unit, but the client may want another way. A wave's
// lanes leave the value in group memory, each at a place of its own, and read those of two neighbours. Only
// the texture unit also reads lanes that don't come here.
bool GoesThroughLds(const Translator& t) {
  const sc::CompilerBase& compiler = *t.cfg->compiler;
  return ComesEveryLane(t) && !t.chip.IsPDFamily() && t.cfg->shaderType == ShaderType::Pixel &&
         compiler.OptFlagIsOn(sc::SCFLAG_GRADIENTS_THROUGH_LDS) && compiler.OptFlagIsOn(sc::SCFLAG_REWRITE);
}

Value DeriveThroughLds(Translator& t, bool isInX, const Value& value, bool isFine) {
  constexpr int32_t kWord = 4, kWaveBytes = 64 * kWord, kAlignment = 16;
  int32_t& total = t.cfg->compute.ldsBytes;
  if (t.gradientArea < 0) {
    t.gradientArea = (total + kAlignment - 1) & -kAlignment;
    total = t.gradientArea + kWaveBytes;
    if (total > t.chip.facts.sharedMemoryBytes) t.cfg->compiler->Error(sc::SCERR_LDS_LIMIT);
  }
  const Value lane = t.emit.Emit(IrMbcnt64, {-1}).Channel(0);
  const Value own = t.emit.Emit(IrAddInt, {t.emit.Emit(IrLshlInt, {lane, 2}).Channel(0), t.gradientArea});
  // The first lane of the quad, or with fine derivatives of the row or column.
  const int32_t step = isInX ? kWord : 2 * kWord;
  const Value first = t.emit.Emit(IrAndInt, {own.Channel(0), isFine ? ~(step | 3) : -4 * kWord});
  const Value next = t.emit.Emit(IrAddInt, {first.Channel(0), step});
  const Value derivative(t.emit.Temp());
  for (int c = 0; c < 4; ++c)
    t.emit.Emit(IrSwGradient, Result(derivative.reg, ScalarMask[c]),
                {value.Channel(c), own.Channel(0), first.Channel(0), next.Channel(0)});
  return derivative;
}

Value Derive(Translator& t, Op op, const Value& value, bool isFine) {
  if (GoesThroughLds(t)) return DeriveThroughLds(t, op == IrDsx, value, isFine);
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
  const bool isFine = statement.field(23, 1);
  // Dovr and Selk have one for the whole quad only.
  if (isFine && t.chip.facts.generation < Generation::Marb) t.Unsupported(statement);
  t.Move(statement.destinations[0], Derive(t, op, t.ReadPlain(statement, 0), isFine));
}

void SumOfDerivatives(Translator& t, const Statement& statement) {
  const Value value = t.ReadPlain(statement, 0);
  const Value x = Derive(t, IrDsx, value, false), y = Derive(t, IrDsy, value, false);
  t.WriteTo(statement.destinations[0], IrAddFloat, [&](const Result& result) {
    t.emit.Emit(IrAddFloat, result, {x.Abs(), y.Abs()});
  });
}

// ---- inputs at other places ----

// Where that is in the triangle. What the coordinates there are made of changes steadily from pixel to pixel.
Value PlaceInTriangle(Translator& t, const Value& offset, bool isLinear) {
  constexpr int32_t kPull = 0, kLinearCentre = 2;  // as DeclareCoordinates numbers them
  IRInst* load = t.FindInput(RegBARY_COORD, isLinear ? kLinearCentre : kPull);
  load->Data<InterfacePayload>().noPerspective = isLinear;
  const Value here(load->dest());
  // Lanes that go another way may lose what only this one needs. The newer chips' compiler keeps it for them,
  // but not for functions.
  const bool isEarly = t.chip.IsPDFamily() ? t.flow.IsInFunction() : !ComesEveryLane(t);
  Block* block = t.emit.block;
  if (isEarly) t.emit.block = t.cfg->entry;
  const Value x = Derive(t, IrDsx, here, true), y = Derive(t, IrDsy, here, true);
  t.emit.block = block;
  Value there = t.emit.Emit(IrMulAddIEEE, {x, offset.Channel(0), here});
  there = t.emit.Emit(IrMulAddIEEE, {y, offset.Channel(1), there});
  if (isLinear) return there;
  return t.emit.Emit(IrMulIEEE, {there, t.emit.Compute(IrRecipIEEE, {there.Channel(2)}).Channel(0)});
}

// What the chip says of a pixel itself is the same all over it.
bool ComesFromCorners(const InterfacePayload& how) {
  constexpr ImportUsage kOfPixels[] = {UsagePosition, UsageWinCoord,    UsageFace,         UsageIsFrontFace,
                                       UsageCoverage, UsageSampleIndex, UsagePrimitiveType};
  return std::none_of(std::begin(how.channel), std::end(how.channel), [&](const ComponentSemantic& channel) {
    return std::find(std::begin(kOfPixels), std::end(kOfPixels), channel.usage) != std::end(kOfPixels);
  });
}

void Evaluate(Translator& t, const Statement& statement) {
  const Source& input = statement.sources[0];
  const bool isCentroid = statement.opcode == il_eval_centroid;
  Value offset(0);
  if (!isCentroid) offset = t.ReadPlain(statement, 1);
  if (statement.opcode == il_eval_sample_index) offset = PlaceInPixel(t, offset.Channel(0));
  const Value value = t.TakeInterpolated(input, [&](const IRInst* declared) {
    const InterfacePayload how = declared->Data<InterfacePayload>();
    if (how.constant || !ComesFromCorners(how)) return Value(declared->dest());
    const Value place = isCentroid ? Value(0) : PlaceInTriangle(t, offset, how.noPerspective);
    VRegInfo* there = t.emit.Temp();
    IRInst* load = t.emit.Make(IrLoadInterp, there, {});
    load->Data<InterfacePayload>() = how;
    load->Data<InterfacePayload>().atSample = false;
    load->Data<InterfacePayload>().centroid = isCentroid;
    if (!isCentroid) SetSource(load, load->AddInput(), place);
    t.emit.Append(load);
    return Value(there);
  });
  t.Move(statement.destinations[0], t.ReadAs(value, input, statement.opcode, 0));
}

// A corner's own value, or by how much two others differ from it.
void LoadCorner(Translator& t, const Statement& statement) {
  const Value value = t.TakeInterpolated(statement.sources[0], [&](const IRInst* declared) {
    if (!ComesFromCorners(declared->Data<InterfacePayload>())) return Value(declared->dest());
    VRegInfo* corner = t.emit.Temp();
    IRInst* load = t.emit.Make(IrLoadInterp, corner, {});
    load->Data<InterfacePayload>() = declared->Data<InterfacePayload>();
    load->Data<InterfacePayload>().constant = true;
    load->Data<InterfacePayload>().corner = statement.opcode - il_interp_mov_p0;
    t.emit.Append(load);
    return Value(corner);
  });
  t.Move(statement.destinations[0], t.ReadAs(value, statement.sources[0], statement.opcode, 0));
}

constexpr Handler kRows[] = {
    {il_eval_centroid, Evaluate},   {il_eval_snapped, Evaluate},    {il_eval_sample_index, Evaluate},
    {il_interp_mov_p0, LoadCorner}, {il_interp_mov_p1, LoadCorner}, {il_interp_mov_p2, LoadCorner},
    {il_dsx, Derivative},           {il_dsy, Derivative},           {il_fwidth, SumOfDerivatives},
};

}  // namespace

const Handlers kDerivativeHandlers = kRows;

}  // namespace ilc::il2ir
