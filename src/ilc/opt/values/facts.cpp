#include "ilc/opt/values/facts.h"

#include "ilc/opt/values/relations.h"

namespace ilc {
namespace {

// The term that a known result gives away, and its number.
bool FindOrigin(const Expression& e, uint32_t result, Term* term, uint32_t* bits) {
  *term = e.in[0];
  if (e.op == IrNotInt) {
    *bits = ~result;
    return true;
  }
  if (e.count != 2 || !e.in[1].value.IsConstant()) return false;
  const uint32_t known = e.in[1].Bits();
  switch (e.op) {
    case IrXorInt:
      *bits = result ^ known;
      return true;
    case IrAddInt:
      *bits = result - known;
      return true;
    case IrSetEInt:
      *bits = known;
      return result != 0;
    case IrSetNEInt:
      *bits = known;
      return result == 0;
    default:
      return false;
  }
}

}  // namespace

void Facts::LearnFor(const Block* path) {
  if (path->predecessors.size() != 1 || !path->predecessors[0]->IsIfHeader()) return;
  const IfRegion* region = path->predecessors[0]->ifRegion;
  const IRInst* condition = region->condition;
  if (condition->op() != IrCmp1D && condition->op() != IrCmp2) return;
  const RelationTest test = TestOf(condition->Data<ComparePayload>().relation);
  if (test.op != IrSetEInt && test.op != IrSetNEInt) return;
  Value values[2] = {{}, Value::OfBits(0)};
  for (int i = 1; i <= condition->OperationInputs(); ++i) {
    const Operand& input = condition->In(i);
    if (input.negate || input.absolute) return;
    values[i - 1] = numbering_.ValueOf(input, -1);
  }
  if (values[0].IsConstant()) std::swap(values[0], values[1]);
  if (values[0].kind != Value::Channel || !values[1].IsConstant()) return;
  const bool areEqual = (test.op == IrSetEInt) == (path == region->thenBlock);
  if (areEqual) return Learn(values[0], values[1].bits);
  // A truth that isn't 0 is -1.
  if (values[1].bits == 0 && numbering_.RangeOf(values[0]).LiesIn(Range::OfTruth())) Learn(values[0], ~0u);
}

void Facts::Learn(Value value, uint32_t bits) {
  constexpr int kMostSteps = 16;
  for (int step = 0; step < kMostSteps && value.kind == Value::Channel; ++step) {
    Fact& fact = bySlot_[SlotOf(value)];
    if (fact.isKnown) return;
    fact = {true, bits};
    learnt_.push_back(SlotOf(value));
    const Expression* definition = numbering_.DefinitionOf(value);
    Term origin;
    if (!definition || definition->shift != 0 || definition->clamp ||
        !FindOrigin(*definition, bits, &origin, &bits) || !origin.IsPlain())
      return;
    value = origin.value;
  }
}

void Facts::ForgetAllBut(uint32_t size) {
  while (learnt_.size() > size) bySlot_[learnt_.pop_back()] = {};
}

bool Facts::Find(const Value& value, uint32_t* bits) const {
  if (value.kind != Value::Channel) return false;
  const Fact fact = bySlot_[SlotOf(value)];
  *bits = fact.bits;
  return fact.isKnown;
}

}  // namespace ilc
