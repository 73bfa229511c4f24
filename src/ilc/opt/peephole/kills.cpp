// Pixels that are given up compare by themselves.
#include <iterator>
#include <utility>

#include "ilc/opt/flags.h"
#include "ilc/opt/peephole/tree.h"

namespace ilc {
namespace {

// A comparison's result isn't 0.
bool KillByComparison(Tree& t) {
  constexpr std::pair<Op, Op> kKills[] = {
      {IrSetE_Dx10, IrKillEFloat}, {IrSetGTDx10, IrKillGTFloat}, {IrSetGE_Dx10, IrKillGEFloat},
      {IrSetNE_Dx10, IrKillNEFloat}, {IrSetEInt, IrKillEInt}, {IrSetGTInt, IrKillGTInt}, {IrSetGEInt, IrKillGEInt},
      {IrSetGTUint, IrKillGTUint}, {IrSetGEUint, IrKillGEUint}, {IrSetNEInt, IrKillNEInt}};
  const IRInst* set = t.Def(t.root, 1);
  if (!set || !t.IsPlain(t.root, 1) || !t.IsNumber(t.root, 2, 0)) return false;
  const Operand outer = t.root->In(1);
  for (const auto& [comparison, kill] : kKills) {
    if (set->op() != comparison) continue;
    t.root->SetOpCode(kill);
    for (const int i : {1, 2}) t.Read(t.root, i, set->In(i), outer);
    return true;
  }
  return false;
}

// x + y > 0 where x > -y. That differs for infinities, and where the sum is too small to be told from 0.
bool KillBySum(Tree& t) {
  if (!t.IsFast()) return false;
  for (const int i : {1, 2}) {
    const IRInst* sum = t.Def(t.root, i, IrAddFloat);
    const Operand outer = t.root->In(i);
    if (!sum || outer.absolute || !t.IsNumber(t.root, 3 - i, 0)) continue;
    for (const int k : {1, 2}) t.Read(t.root, k, sum->In(k), outer);
    t.Negate(t.root, outer.negate != (i == 2) ? 1 : 2);
    return true;
  }
  return false;
}

constexpr TreeRule kRules[] = {
    {IrKillNEInt, ILCFLAG_KILLS, KillByComparison},
    {IrKillNEFloat, ILCFLAG_KILLS, KillBySum},
    {IrKillGEFloat, ILCFLAG_KILLS, KillBySum},
    {IrKillGTFloat, ILCFLAG_KILLS, KillBySum},
};

}  // namespace

TreeRules KillRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
