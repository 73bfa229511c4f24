#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// The operation that computes a relation, as -1 or 0, and whether its inputs change places.
struct RelationTest {
  Op op;
  bool isReversed;
};
constexpr RelationTest TestOf(RelOp relation) {
  constexpr RelationTest kTests[] = {{IrSetE_Dx10, false},  {IrSetNE_Dx10, false}, {IrSetGTDx10, false},
                                     {IrSetGE_Dx10, false}, {IrSetGTDx10, true},   {IrSetGE_Dx10, true},
                                     {IrSetEInt, false},    {IrSetNEInt, false},   {IrSetEInt, false},
                                     {IrSetNEInt, false},   {IrSetGTInt, false},   {IrSetGEInt, false},
                                     {IrSetGTInt, true},    {IrSetGEInt, true},    {IrSetGTUint, false},
                                     {IrSetGEUint, false},  {IrSetGTUint, true},   {IrSetGEUint, true}};
  return relation >= 0 && relation < RelNone ? kTests[relation] : RelationTest{IrNone, false};
}

// Where a relation doesn't hold. RelNone: nothing says that, for NaNs.
constexpr RelOp OppositeOf(RelOp relation) {
  constexpr RelOp kOpposites[] = {RelNe,    RelEq,    RelNone,   RelNone,   RelNone,   RelNone,
                                  RelIntNe, RelIntEq, RelNeInt,  RelEqInt,  RelLeInt,  RelLtInt,
                                  RelGeInt, RelGtInt, RelLeUint, RelLtUint, RelGeUint, RelGtUint};
  return relation >= 0 && relation < RelNone ? kOpposites[relation] : RelNone;
}

// Whether a comparison for being unequal has to hold for NaNs, which predicates and kills take for equal to
// anything. In fast mode only x != x asks for them.
inline bool AsksForNaN(const IRInst* comparison, int channel) {
  const Operand &a = comparison->In(1), &b = comparison->In(2);
  return !comparison->cfg->compiler->OptFlagIsOn(sc::SCFLAG_NO_IEEE) ||
         (a.parm() == b.parm() && SrcChannelHasData(channel) && a.swizzle[channel] == b.swizzle[channel]);
}

}  // namespace ilc
