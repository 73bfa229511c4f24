/*
 * Gathers what branch conditions prove about integers and carries it back to the values they were
 * computed from. LearnFor starts at the if above a block, and Learn follows definitions backwards.
 * At a phi, LearnWay may find out which way was taken and go on with that if's own condition. All
 * of them draw on one budget of steps and log what they overwrite, so a caller can note size()
 * before LearnFor and hand it to ForgetAllBut when it leaves the paths where the facts hold.
 */
#include "ilc/opt/values/facts.h"

#include "ilc/opt/values/relations.h"

namespace ilc {
namespace {

// What a known result tells of the term that it was computed from.
struct Origin {
  Term term;
  uint32_t bits;
  bool isEqual;  // it is that number, or any other
};

// Undoes one operation with a constant as its second term: if x + 3 is 5, x is 2.
bool FindOrigin(const Expression& e, uint32_t result, Origin* origin) {
  origin->term = e.in[0];
  origin->isEqual = true;
  if (e.op == IrNotInt) {
    origin->bits = ~result;
    return true;
  }
  if (e.count != 2 || !e.in[1].value.IsConstant()) return false;
  const uint32_t known = e.in[1].Bits();
  switch (e.op) {
    case IrXorInt:
      origin->bits = result ^ known;
      return true;
    case IrAddInt:
      // Unsigned, so it wraps just as the addition did: a result of 1 with 3 added comes from
      // 0xFFFFFFFE.
      origin->bits = result - known;
      return true;
    case IrSetEInt:
    case IrSetNEInt:
      origin->bits = known;
      // Equal if "equal" came out true or "not equal" came out 0; in the other two cases x is
      // known to differ.
      origin->isEqual = (e.op == IrSetEInt) == (result != 0);
      return true;
    default:
      return false;
  }
}

}  // namespace

void Facts::LearnFor(const Block* path) {
  // With a second way in, the condition wouldn't hold for everything that reaches the block.
  if (path->predecessors.size() != 1 || !path->predecessors[0]->IsIfHeader()) return;
  constexpr int kMostSteps = 64;
  steps_ = kMostSteps;
  const IfRegion* region = path->predecessors[0]->ifRegion;
  LearnCondition(region, path == region->thenBlock);
}

void Facts::LearnCondition(const IfRegion* region, bool holds) {
  const IRInst* condition = region->condition;
  if (condition->op() != IrCmp1D && condition->op() != IrCmp2) return;
  const RelationTest test = TestOf(condition->Data<ComparePayload>().relation);
  // Only these tie a value to a single number; an order such as x > 5 isn't recorded.
  if (test.op != IrSetEInt && test.op != IrSetNEInt) return;
  // A condition with one input compares it with 0, which stays in place as the second value.
  Value values[2] = {{}, Value::OfBits(0)};
  for (int i = 1; i <= condition->OperationInputs(); ++i) {
    const Operand& input = condition->In(i);
    if (input.negate || input.absolute) return;
    values[i - 1] = numbering_.ValueOf(input, -1);
  }
  if (values[0].IsConstant()) std::swap(values[0], values[1]);
  // x != 5 that failed proves as much as x == 5 that held: both tell that x is 5.
  if (values[1].IsConstant()) Learn(values[0], values[1].bits, (test.op == IrSetEInt) == holds);
}

void Facts::Learn(Value value, uint32_t bits, bool isEqual) {
  while (value.kind == Value::Channel && steps_-- > 0) {
    // A truth that isn't 0 is -1.
    if (!isEqual && bits == 0 && numbering_.RangeOf(value).LiesIn(Range::OfTruth())) {
      // Turned into an equality, the fact can be followed further back.
      bits = ~0u;
      isEqual = true;
    }
    Fact& fact = bySlot_[SlotOf(value)];
    // A known number stays, and of the numbers that a value isn't, only the first is kept. An "is
    // not" may still become an "is". Stopping here also ends walks that come round to the same
    // value.
    if (fact.kind == Fact::Is || (!isEqual && fact.kind == Fact::IsNot)) return;
    // Logged before it is overwritten, for ForgetAllBut.
    learnt_.push_back({SlotOf(value), fact});
    fact = {isEqual ? Fact::Is : Fact::IsNot, bits};
    if (value.leader->op() == IrPhi) return LearnWay(value, bits, isEqual);
    const Expression* definition = numbering_.DefinitionOf(value);
    Origin origin;
    // Only equalities go on from here, and only through operations that FindOrigin can undo
    // exactly.
    if (!isEqual || !definition || definition->shift != 0 || definition->clamp ||
        !FindOrigin(*definition, bits, &origin) || !origin.term.IsPlain())
      return;
    value = origin.term.value;
    bits = origin.bits;
    isEqual = origin.isEqual;
  }
}

// Behind an if, a number that only one of its ways gives, or doesn't, tells which was taken: then its
// condition is known, and what else came that way.
void Facts::LearnWay(const Value& value, uint32_t bits, bool isEqual) {
  const IRInst* phi = value.leader;
  if (!phi->block->IsIfFooter() || phi->NumInputs() != 2) return;
  int way = 0;
  for (int i = 1; i <= 2; ++i) {
    const Value source = numbering_.ValueOf(phi->In(i), value.channel);
    // Skips a way that can't have given what is known. If phi(1, 0) is 1, the second way drops
    // out; if it is known not to be 1, the first does.
    if (isEqual ? !MayBe(source, bits) : source == Value::OfBits(bits)) continue;
    // Both ways remain possible, so nothing follows.
    if (way != 0) return;
    way = i;
  }
  if (way == 0) return;
  // Phis stand first in their block and all take their inputs from the same way, so constants on
  // it are now their values.
  for (IRInst* other = phi->block->insts.First(); other && other->op() == IrPhi; other = other->Next()) {
    for (int c = 0; c < 4; ++c) {
      const Value source = numbering_.ValueOf(other->In(way), c);
      if (source.IsConstant()) Learn(numbering_.ValueOf(other, c), source.bits, true);
    }
  }
  if (isEqual) Learn(numbering_.ValueOf(phi->In(way), value.channel), bits, true);

  const IfRegion* region = phi->block->ifRegion;
  // Predecessors are in the order of the phi's inputs, which count from 1. From there it climbs
  // the dominator tree to the block right below the header, which tells the side of the if.
  const Block* path = phi->block->predecessors[way - 1];
  while (path && path->dom.parent != region->header && steps_-- > 0) path = path->dom.parent;
  if (path && path->dom.parent == region->header) LearnCondition(region, path == region->thenBlock);
}

// Errs towards true: what hasn't been seen yet may be anything, and a channel is ruled out by its
// range alone.
bool Facts::MayBe(const Value& value, uint32_t bits) const {
  if (value.IsConstant()) return value.bits == bits;
  return value.kind == Value::Unseen || Range::OfNumber(bits).LiesIn(numbering_.RangeOf(value));
}

// Newest first, because a slot may have changed twice, from "is not" to "is", and must end up with
// its oldest state.
void Facts::ForgetAllBut(uint32_t size) {
  while (learnt_.size() > size) {
    const Change change = learnt_.pop_back();
    bySlot_[change.slot] = change.before;
  }
}

// The bits are the value's number only if this returns true; for "is not" they hold the number it
// isn't.
bool Facts::Find(const Value& value, uint32_t* bits) const {
  if (value.kind != Value::Channel) return false;
  const Fact fact = bySlot_[SlotOf(value)];
  *bits = fact.bits;
  return fact.kind == Fact::Is;
}

bool Facts::Differs(const Value& value, uint32_t bits) const {
  if (value.kind != Value::Channel) return false;
  const Fact fact = bySlot_[SlotOf(value)];
  return fact.kind == Fact::IsNot && fact.bits == bits;
}

// Needs the constant as the second term. If x is known not to be 5, x == 5 is 0 and x != 5 is all
// ones.
bool Facts::Decide(const Expression& comparison, uint32_t* truth) const {
  const Term &a = comparison.in[0], &b = comparison.in[1];
  if ((comparison.op != IrSetEInt && comparison.op != IrSetNEInt) || comparison.shift != 0 ||
      comparison.clamp || !a.IsPlain() || !b.IsPlain() || !b.value.IsConstant() ||
      !Differs(a.value, b.value.bits))
    return false;
  *truth = comparison.op == IrSetNEInt ? ~0u : 0;
  return true;
}

}  // namespace ilc
