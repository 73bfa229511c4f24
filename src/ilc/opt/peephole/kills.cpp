// Pixels that are given up compare by themselves.
#include <iterator>
#include <utility>

#include "ilc/opt/dead_code.h"
#include "ilc/opt/peephole/tree.h"
#include "ilc/opt/values/operations.h"
#include "ilc/opt/values/relations.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

constexpr std::pair<Op, Op> kKills[] = {{IrSetE_Dx10, IrKillEFloat},   {IrSetGTDx10, IrKillGTFloat},
                                        {IrSetGE_Dx10, IrKillGEFloat}, {IrSetNE_Dx10, IrKillNEFloat},
                                        {IrSetEInt, IrKillEInt},       {IrSetGTInt, IrKillGTInt},
                                        {IrSetGEInt, IrKillGEInt},     {IrSetGTUint, IrKillGTUint},
                                        {IrSetGEUint, IrKillGEUint},   {IrSetNEInt, IrKillNEInt}};

// IrNone: there is none.
Op KillFor(Op comparison) {
  for (const auto& [op, kill] : kKills)
    if (op == comparison) return kill;
  return IrNone;
}

Value TestedValue(const Operand& input) {
  return IsBroadcastSwizzle(input.swizzle) ? TraceValue(input) : Value{};
}

bool NeverKills(const IRInst* kill) {
  Expression e = {IrNone, 2, 0, false, 0, 0, false, {}};
  for (const auto& [op, known] : kKills)
    if (known == kill->op()) e.op = op;
  for (const int i : {1, 2})
    e.in[i - 1] = {TestedValue(kill->In(i)), kill->In(i).negate, kill->In(i).absolute};
  uint32_t kills;
  return Evaluate(e, &kills) && !kills;
}

bool AsksTheSame(const IRInst* a, const IRInst* b) {
  if (a->op() != b->op()) return false;
  for (const int i : {1, 2}) {
    const Operand &x = a->In(i), &y = b->In(i);
    const Value value = TestedValue(x);
    if (value.kind == Value::Unseen || value != TestedValue(y) || x.negate != y.negate ||
        x.absolute != y.absolute)
      return false;
  }
  return true;
}

// One that gives up no pixel, or only those that another did right before it. A program may ask for all
// channels of a vector, whatever they are.
bool RemoveIdleKill(Tree& t) {
  constexpr int kMostBefore = 8;
  IRInst* const earlier = t.root->GetPWInput();
  if (!earlier && !t.root->readers().empty()) return false;
  bool isIdle = NeverKills(t.root);
  const IRInst* before = t.root->Prev();
  for (int i = 0; !isIdle && before && i < kMostBefore; ++i, before = before->Prev())
    isIdle = AsksTheSame(before, t.root);
  if (!isIdle) return false;
  if (earlier) t.root->ReplaceUses(earlier);
  t.root->Kill();
  return true;
}

// A comparison's result isn't 0.
bool KillByComparison(Tree& t) {
  const IRInst* set = t.Def(t.root, 1);
  if (!set || !t.IsPlain(t.root, 1) || !t.IsNumber(t.root, 2, 0)) return false;
  const Operand outer = t.root->In(1);
  // The inverse of a comparison kills where the comparison is 0. The opposite comparison doesn't do the same,
  // as both are false for NaNs.
  const IRInst* truth = set->op() == IrNotInt ? t.Def(set, 1) : nullptr;
  if (truth && t.IsPlain(set, 1) && (truth->op() == IrSetGTDx10 || truth->op() == IrSetGE_Dx10)) {
    t.root->SetOpCode(IrKillEInt);
    t.Read(t.root, 1, set->In(1), outer);
    return true;
  }
  const Op kill = KillFor(set->op());
  if (kill == IrNone) return false;
  if (kill == IrKillNEFloat && AsksForNaN(set, FindBroadcastSwizzle(outer.swizzle))) return false;
  t.root->SetOpCode(kill);
  for (const int i : {1, 2}) t.Read(t.root, i, set->In(i), outer);
  return true;
}

bool AlwaysKills(const IRInst* kill) {
  const Value a = TraceValue(kill->In(1)), b = TraceValue(kill->In(2));
  return Tree::IsPlain(kill, 1) && Tree::IsPlain(kill, 2) && a.IsConstant() && b.IsConstant() &&
         (a.bits == b.bits) == (kill->op() == IrKillEInt);
}

// What an if gives up at once is given up before it, and the if may go:
//
//   if (x < y) discard;
bool KillBeforeIf(Tree& t) {
  const Block* path = t.root->block;
  if (path->predecessors.size() != 1 || !path->predecessors[0]->IsIfHeader() || !AlwaysKills(t.root))
    return false;
  for (const IRInst* inst = path->insts.First(); inst != t.root; inst = inst->Next())
    if (HasEffect(inst)) return false;
  const Block* header = path->predecessors[0];
  const IRInst* condition = header->ifRegion->condition;
  if (!header->insts.HasOneNode() || header->predecessors.size() != 1) return false;
  Block* before = header->predecessors[0];
  if (!before->Is(BlockKind::Simple) || (condition->op() != IrCmp1D && condition->op() != IrCmp2))
    return false;
  RelOp relation = condition->Data<ComparePayload>().relation;
  if (path != header->ifRegion->thenBlock) relation = OppositeOf(relation);
  const RelationTest test = TestOf(relation);
  const Op kill = KillFor(test.op);
  // With one input, others than tests for 0 aren't known.
  if (kill == IrNone || (condition->op() == IrCmp1D && kill != IrKillEInt && kill != IrKillNEInt))
    return false;
  t.root->SetOpCode(kill);
  SetConstArg(t.root, 2, 0);
  for (int i = 1; i <= condition->OperationInputs(); ++i)
    t.Read(t.root, test.isReversed ? 3 - i : i, condition->In(i));
  t.root->Remove();
  before->Append(t.root);
  return true;
}

// x + y > 0 where x > -y. That differs where the sum is too small to be told from 0, and x + y >= 0 for
// infinities of different signs.
bool KillBySum(Tree& t) {
  if (t.root->precise || (t.root->op() == IrKillGEFloat && !t.IsFast())) return false;
  for (const int i : {1, 2}) {
    const IRInst* sum = t.Def(t.root, i, IrAddFloat);
    const Operand outer = t.root->In(i);
    if (!sum || sum->precise || outer.absolute || !t.IsNumber(t.root, 3 - i, 0)) continue;
    for (const int k : {1, 2}) t.Read(t.root, k, sum->In(k), outer);
    t.Negate(t.root, outer.negate != (i == 2) ? 1 : 2);
    return true;
  }
  return false;
}

constexpr TreeRule kRules[] = {
    {IrKillEFloat, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillGTFloat, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillGEFloat, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillNEFloat, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillEInt, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillNEInt, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillGTInt, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillGEInt, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillGTUint, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillGEUint, sc::SCFLAG_SIMPLIFY, RemoveIdleKill},
    {IrKillEInt, sc::SCFLAG_CODE_MOTION, KillBeforeIf},
    {IrKillNEInt, sc::SCFLAG_CODE_MOTION, KillBeforeIf},
    {IrKillNEInt, sc::SCFLAG_KILLS, KillByComparison},
    {IrKillNEFloat, sc::SCFLAG_KILLS, KillBySum},
    {IrKillGEFloat, sc::SCFLAG_KILLS, KillBySum},
    {IrKillGTFloat, sc::SCFLAG_KILLS, KillBySum},
};

}  // namespace

TreeRules KillRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
