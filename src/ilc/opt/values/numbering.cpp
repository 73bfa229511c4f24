// Finds the values of channels.
#include "ilc/opt/values/numbering.h"

#include <algorithm>
#include <utility>

#include "ilc/opt/dead_code.h"
#include "ilc/opt/rules/rules.h"
#include "ilc/opt/values/dot_products.h"
#include "ilc/opt/values/doubles.h"
#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/relations.h"

namespace ilc {
namespace {

// Gives channels their values: a constant, or the instruction and channel that stand for all equal
// ones. Run repeats Walk until a round changes nothing. In a round, Number asks NewValue about
// each channel, which folds it, passes on the source of a move, or looks up its simplified
// expression in known_; FindTwin does the like for whole operations. reached_ and values_ carry
// over between rounds, while known_ and wholes_ start empty. Reverse post-order brings inputs
// before their readers, except along back edges.
bool IsPlainMove(const Expression& e) {
  return (e.op == IrMovFloat || e.op == IrMov) && e.shift == 0 && !e.clamp && !e.in[0].negate &&
         !e.in[0].absolute;
}

}  // namespace

Numbering::Numbering(CFG* cfg)
    : cfg_(cfg),
      values_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)),
      reached_(&cfg->compiler->passArena, cfg->numBlocks),
      known_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)),
      firstWay_(&cfg->compiler->passArena, cfg->numBlocks),
      wholes_(&cfg->compiler->passArena),
      definitions_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)) {}

void Numbering::Run() {
  // The values hold only once a round changes nothing; before that they may rest on a guess that a
  // later round gives up. If 10 rounds don't settle it, all values are dropped and one walk
  // without guesses is made.
  constexpr int kMostRounds = 10;
  uint32_t ways = 0;
  for (const Block* block : cfg_->blocks) {
    // With 0, 1 and 2 predecessors, three blocks get 0, 0 and 1. FindOrCreatePhi adds the number
    // of the input, from 1, so the second block has way 1 and the third has ways 2 and 3.
    firstWay_[block->id] = ways;
    ways += block->predecessors.size();
  }
  for (int round = 0; round < kMostRounds; ++round) {
    changed_ = false;
    Walk();
    if (!changed_) return;
  }
  // What is sure without hope.
  isHopeful_ = false;
  // Now IsEntered accepts any block, and phis of loop headers and subroutine entries keep their
  // own values. Nothing waits for a back edge, so one walk is enough.
  values_.Assign(static_cast<uint32_t>(cfg_->numInsts), {});
  Walk();
}

void Numbering::Walk() {
  // These entries were built on the values of the last round, which may have changed since.
  known_.Clear();
  wholes_.Clear();
  for (Block* block : cfg_->ReversePostOrder()) {
    if (!IsReached(block)) {
      if (!IsEntered(block)) continue;
      // A reached block stays reached. A new one calls for another round, since a loop header
      // numbered earlier may have an input from it.
      reached_[block->id] = changed_ = true;
    }
    for (IRInst* inst : block->insts) Number(inst);
  }
}

// A way counts if its block is reached and no decided condition leads elsewhere. An undecided
// condition leaves both paths open. The entry of a subroutine is judged by its callers.
bool Numbering::IsEntered(const Block* block) const {
  if (!isHopeful_ || block == cfg_->entry) return true;
  const sc::Vector<Block*>& ways = block->IsSubrEntry() ? block->subroutine->callers : block->predecessors;
  for (const Block* from : ways) {
    if (!IsReached(from)) continue;
    if (!from->IsIfHeader()) return true;
    const Block* path = DecidedPath(*from->ifRegion);
    if (!path || path == block) return true;
  }
  return false;
}

// ---- what is there already ----

Value Numbering::ValueOf(IRInst* inst, int channel) const {
  // Constants are told apart by their bits, so 0.0 and -0.0 are two values.
  if (inst->IsLoadConst())
    return inst->KonstIsDefined(channel) ? Value::OfBits(inst->Data<LiteralPayload>().value[channel].value)
                                         : Value::Of(inst, channel);
  return values_[inst->id].value[channel];
}

Value Numbering::ValueOf(const Operand& input, int position) const {
  // A negative position asks for the single channel that a broadcast input reads. Negate and
  // absolute aren't part of the value; callers must apply them.
  const int selector = position < 0 ? FindBroadcastSwizzle(input.swizzle) : input.swizzle[position];
  if (selector == kZero || selector == kOne) return Value::OfBits(selector == kOne ? 0x3F800000 : 0);
  return SrcChannelHasData(selector) && input.parm() ? ValueOf(input.parm(), selector) : Value{};
}

// ---- new values ----

void Numbering::Number(IRInst* inst) {
  if (!inst->writesRegister || inst->IsLoadConst()) return;
  IRInst* const twin = FindTwin(inst);
  for (int c = 0; c < 4; ++c) {
    Value value = NewValue(inst, c);
    if (twin != inst && inst->mask[c] == kWritten) {
      // All channels of a dot product are the same.
      const int channel = CountProducts(inst->op()) != 0 ? FindFirstWrittenChannel(twin->mask) : c;
      // Twins may write different channels. A dot product written to w can take the value its twin
      // has in x; other operations need the same channel written in both.
      if (channel >= 0 && twin->mask[channel] == kWritten) value = ValueOf(twin, channel);
    }
    Value& known = values_[inst->id].value[c];
    changed_ |= known != value;
    known = value;
  }
}

// Beyond the constants that lie in the program are zeros.
uint32_t Numbering::ImmediateAt(uint32_t element, int channel) const {
  const sc::Vector<uint32_t>& numbers = cfg_->immediateBuffer;
  return element < numbers.size() ? numbers[4 * element + static_cast<uint32_t>(channel)] : 0;
}

Value Numbering::NewValue(IRInst* inst, int channel) {
  // A definition from an earlier round must not outlive its value: this channel may turn out to be
  // a constant or equal to another now.
  definitions_.Forget(Value::Of(inst, channel));
  if (inst->op() == IrPhi) return PhiValue(inst, channel);
  const int code = inst->mask[channel];
  if (code == kMasked && inst->HasPWInput()) {
    const Value kept = ValueOf(inst->GetPWInput(), channel);
    return kept.kind == Value::Unseen ? Value::Of(inst, channel) : kept;
  }
  if (code == kWritten && inst->op() == IrImmedConstLoad) {
    const Value index = ValueOf(inst->In(1), -1);
    if (index.IsConstant()) return Value::OfBits(ImmediateAt(index.bits, channel));
  }
  uint32_t bits;
  if (code == kWritten && inst->info->opClass == OpClass::Double && FoldDouble(inst, channel, &bits))
    return Value::OfBits(bits);
  if (code == kWritten && FoldDotProduct(inst, &bits)) return Value::OfBits(bits);
  Expression expression;
  // Such a channel gets a value of its own and no definition, so ValueWriter has nothing to
  // compute it anew from.
  if (code != kWritten || !IsOrdinary(inst) || !Describe(inst, channel, &expression))
    return Value::Of(inst, channel);
  // A plain move has the value of its source, so a chain of copies comes down to one value.
  return IsPlainMove(expression) ? expression.in[0].value : FindOrCreate(inst, channel, expression);
}

bool Numbering::FoldDouble(const IRInst* inst, int channel, uint32_t* half) const {
  const DoubleOperation* operation = FindDoubleOperation(inst->op());
  if (!operation) return false;
  // The low half is in channel 0 or 2. For channel 3, low is 2: the inputs are read at 2 and 3,
  // and the upper 32 bits of the result are returned.
  const int low = channel & ~1;
  uint64_t in[3] = {};
  for (int i = 0; i < inst->OperationInputs(); ++i) {
    const Value halves[2] = {ValueOf(inst->In(i + 1), low),
                             IsNarrow(*operation) ? Value::OfBits(0) : ValueOf(inst->In(i + 1), low + 1)};
    if (!halves[0].IsConstant() || !halves[1].IsConstant()) return false;
    in[i] = halves[0].bits | uint64_t{halves[1].bits} << 32;
  }
  uint64_t result;
  if (!Evaluate(*operation, inst, in, &result)) return false;
  *half = static_cast<uint32_t>(channel == low ? result : result >> 32);
  return true;
}

bool Numbering::FoldDotProduct(const IRInst* inst, uint32_t* sum) const {
  const int count = CountProducts(inst->op());
  if (count == 0) return false;
  const bool isSum = inst->OperationInputs() == 3;
  constexpr int kAddend = 2;  // its place
  uint32_t in[3][4] = {};
  for (int i = 0; i < inst->OperationInputs(); ++i)
    for (int p = i == 2 ? kAddend : 0; p < (i == 2 ? kAddend + 1 : count); ++p) {
      // Factors are read at positions 0 to count - 1, the third operand only at 2. A single number
      // that isn't constant ends the attempt.
      const Value value = ValueOf(inst->In(i + 1), p);
      if (!value.IsConstant()) return false;
      in[i][p] = Term{value, inst->In(i + 1).negate, inst->In(i + 1).absolute}.Bits();
    }
  return Evaluate(inst, in[0], in[1], isSum ? in[2][kAddend] : 0, sum);
}

// What comes from callers has a value of its own in the subroutine, unless it is a constant.
Value Numbering::PhiValue(IRInst* phi, int channel) {
  // Dead ways, unseen inputs and the phi itself are passed over; if the rest agree, theirs is the
  // value. Take a counter that starts at 0 and whose step folds: round one finds 0 and 1, round
  // two sees them differ and gives the phi its own value, so the step no longer folds, and round
  // three changes nothing.
  const Value own = Value::Of(phi, channel);
  if (!isHopeful_ && (phi->block->IsLoopHeader() || phi->block->IsSubrEntry())) return own;
  const bool isArgument = phi->block->IsSubrEntry();
  const sc::Vector<Block*>& ways = isArgument ? phi->block->subroutine->callers : phi->block->predecessors;
  Value same = {};
  for (int i = 1; i <= phi->NumInputs(); ++i) {
    if (!IsReached(ways[i - 1])) continue;
    const Value value = ValueOf(phi->In(i), channel);
    if (value.kind == Value::Unseen || value == own) continue;
    if (same.kind != Value::Unseen && value != same) return isArgument ? own : FindOrCreatePhi(phi, channel);
    same = value;
  }
  return same.kind == Value::Unseen || (isArgument && !same.IsConstant()) ? own : same;
}

// Phis with the same first inputs have one value so far, which each further input may part.
Value Numbering::FindOrCreatePhi(IRInst* phi, int channel) {
  // Say the ways are 7 and 8. Phi a = (x, y) enters (none, x, 7) and (a, y, 8). Phi b = (x, z)
  // finds a for way 7 but nothing for (a, z, 8), and goes on as b; a later (x, z) takes the same
  // steps and ends at b. The way numbers keep phis of different blocks apart.
  const Value own = Value::Of(phi, channel);
  if (phi->destType != RegR || phi->dest()) return own;
  Expression inputs = {IrPhi, 3, 0, false, 0, 0, false, {}};
  Value alike = {};
  for (int i = 1; i <= phi->NumInputs(); ++i) {
    const bool isReached = IsReached(phi->block->predecessors[i - 1]);
    inputs.in[0].value = alike;
    inputs.in[1].value = isReached ? ValueOf(phi->In(i), channel) : Value{};
    inputs.in[2] = Term::OfBits(firstWay_.begin()[phi->block->id] + static_cast<uint32_t>(i));
    const Known* known = known_.Find(inputs);
    if (!known) known_.Insert({inputs, own});
    alike = known ? known->value : own;
  }
  return alike;
}

IRInst* Numbering::FindTwin(IRInst* inst) {
  const int count = inst->OperationInputs();
  if (IsOrdinary(inst) || inst->destType != RegR || inst->dest() || inst->Is(InstRoot) || count < 1 ||
      count > 3 ||
      (inst->op() != IrCbLoad && inst->op() != IrImmedConstLoad &&
       (!IsPure(inst) || inst->info->shape.payload != Payload::None)))
    return inst;
  Whole whole = {inst, {}};
  for (int i = 1; i <= count; ++i) {
    const Operand& input = inst->In(i);
    if (!input.parm()) return inst;
    for (int p = 0; p < 4; ++p) {
      if (input.swizzle[p] == kAny) continue;
      Value& value = whole.in[i - 1][p];
      // What is neither in RegR nor a constant is identified by the instruction that made it and
      // the channel read.
      value = input.parm()->destType == RegR || input.parm()->IsLoadConst()
                  ? ValueOf(input, p)
                  : Value::Of(input.parm(), input.swizzle[p]);
      if (value.kind == Value::Unseen) return inst;
    }
  }
  if (const Whole* known = wholes_.Find(whole)) return known->inst;
  wholes_.Insert(whole);
  return inst;
}

uint32_t Numbering::ByInputs::Hash(const Whole& whole) {
  // Modifiers and payload are left out of the hash; Equal compares them.
  uint32_t hash = static_cast<uint32_t>(whole.inst->op());
  for (const auto& input : whole.in)
    for (const Value& value : input) hash = sc::HashInt32(hash ^ ByExpression::Hash(value));
  return hash;
}

// Masks aren't compared, which is why Number checks what the twin has written.
bool Numbering::ByInputs::Equal(const Whole& a, const Whole& b) {
  const IRInst &x = *a.inst, &y = *b.inst;
  if (x.op() != y.op() || x.shift != y.shift || x.clamp != y.clamp || x.rounding != y.rounding ||
      x.denormals != y.denormals || x.precise != y.precise)
    return false;
  for (int i = 0; i < x.OperationInputs(); ++i) {
    const Operand &p = x.In(i + 1), &q = y.In(i + 1);
    if (p.negate != q.negate || p.absolute != q.absolute || !std::equal(a.in[i], a.in[i] + 4, b.in[i]))
      return false;
  }
  // Equal inputs aren't enough for IrCbLoad: buffer, offset and swizzle must match too.
  if (x.op() != IrCbLoad) return true;
  const MemoryPayload &from = x.Data<MemoryPayload>(), &other = y.Data<MemoryPayload>();
  return from.buffer == other.buffer && from.offset == other.offset && from.offsetKind == other.offsetKind &&
         from.offsetValue == other.offsetValue && from.swizzle == other.swizzle;
}

bool Numbering::IsOrdinary(const IRInst* inst) {
  return inst->destType == RegR && !inst->dest() && !inst->Is(InstRoot) && IsFunctionOfChannels(inst->op());
}

bool Numbering::Describe(const IRInst* inst, int channel, Expression* expression) const {
  const int count = inst->OperationInputs();
  if (count < 1 || count > 3) return false;
  *expression = OperationOf(inst);
  for (int i = 1; i <= count; ++i) {
    const Operand& input = inst->In(i);
    const Value value = ValueOf(input, PositionRead(inst, i, channel));
    if (value.kind == Value::Unseen) return false;
    expression->in[i - 1] = {value, input.negate, input.absolute};
  }
  // Simplifying before the look-up lets expressions that come to the same form share one entry.
  Simplify(expression, cfg_, KnownDefinitions());
  return true;
}

Value Numbering::FindOrCreate(IRInst* inst, int channel, const Expression& expression) {
  if (const Known* known = known_.Find(expression)) return known->value;
  if (Commutes(expression.op)) {
    Expression exchanged = expression;
    // The hash depends on the order of the terms, so after a + b is entered, b + a is only found
    // by this second look-up. Negate and absolute move with their terms.
    std::swap(exchanged.in[0], exchanged.in[1]);
    if (const Known* known = known_.Find(exchanged)) return known->value;
  }
  const Value value = Value::Of(inst, channel);
  known_.Insert({expression, value});
  definitions_.Set(value, expression);
  return value;
}

uint32_t Numbering::ByExpression::Hash(const Value& value) {
  // Channel 2 of instruction 5 gives 0x80000016. A constant with these bits hashes alike, and
  // Equal has to tell them apart.
  return value.leader ? 4 * static_cast<uint32_t>(value.leader->id) + value.channel + 0x80000000 : value.bits;
}
uint32_t Numbering::ByExpression::Hash(const Expression& e) {
  uint32_t hash = static_cast<uint32_t>(e.op);
  for (int i = 0; i < e.count; ++i) hash = sc::HashInt32(hash ^ Hash(e.in[i].value)) + e.in[i].negate;
  return hash;
}

bool Numbering::ByExpression::Equal(const Known& known, const Expression& e) {
  const Expression& k = known.expression;
  // All three terms are compared whatever the count is, so unused ones must be left in their
  // initial state.
  return k.op == e.op && k.count == e.count && k.shift == e.shift && k.clamp == e.clamp &&
         k.rounding == e.rounding && k.denormals == e.denormals && k.precise == e.precise &&
         k.in[0] == e.in[0] && k.in[1] == e.in[1] && k.in[2] == e.in[2];
}

// ---- conditions ----

Block* DecidedPath(const IfRegion& region, Value first, Value second, const Definitions* definitions) {
  if (first.kind == Value::Unseen || second.kind == Value::Unseen) return nullptr;
  const IRInst* condition = region.condition;
  const RelationTest test = TestOf(condition->Data<ComparePayload>().relation);
  if (test.op == IrNone) return nullptr;
  Expression e = {test.op, 2, 0, false, 0, 0, false, {}};
  for (int i = 0; i < 2; ++i) {
    // For a reversed test the first input becomes the second term, and its modifiers go with it.
    Term& term = e.in[test.isReversed ? 1 - i : i];
    term.value = i == 0 ? first : second;
    if (i >= condition->OperationInputs()) continue;
    term.negate = condition->In(i + 1).negate;
    term.absolute = condition->In(i + 1).absolute;
  }
  Simplify(&e, condition->cfg, definitions);
  uint32_t holds;
  if (!Evaluate(e, &holds)) return nullptr;
  return holds ? region.thenBlock : region.elseBlock;
}

Block* Numbering::DecidedPath(const IfRegion& region) const {
  const IRInst* condition = region.condition;
  // A condition with one input is compared with 0.
  const Value second = condition->OperationInputs() > 1 ? ValueOf(condition->In(2), -1) : Value::OfBits(0);
  return ilc::DecidedPath(region, ValueOf(condition->In(1), -1), second, KnownDefinitions());
}

}  // namespace ilc
