#include "ilc/asm/predicates.h"

#include <utility>

#include "ilc/asm/assembler.h"

namespace ilc {
namespace {

// By relation. Those that the chip lacks exchange their sources.
struct Predicate {
  Op op;
  bool isSwapped;
  RelOp complement;  // RelNone: it isn't one for numbers that are none
};

constexpr Predicate kPredicates[] = {{IrPredSetE, false, RelNone},        {IrPredSetNE, false, RelEq},
                                     {IrPredSetGT, false, RelNone},       {IrPredSetGE, false, RelNone},
                                     {IrPredSetGT, true, RelNone},        {IrPredSetGE, true, RelNone},
                                     {IrPredSetEInt, false, RelIntNe},    {IrPredSetNEInt, false, RelIntEq},
                                     {IrPredSetEInt, false, RelNeInt},    {IrPredSetNEInt, false, RelEqInt},
                                     {IrPredSetGTInt, false, RelLeInt},   {IrPredSetGEInt, false, RelLtInt},
                                     {IrPredSetGTInt, true, RelGeInt},    {IrPredSetGEInt, true, RelGtInt},
                                     {IrPredSetGTUint, false, RelLeUint}, {IrPredSetGEUint, false, RelLtUint},
                                     {IrPredSetGTUint, true, RelGeUint},  {IrPredSetGEUint, true, RelGtUint}};

constexpr struct {
  Op op;
  bool isSwapped;
} kComparisons[] = {{IrSetEFloat, false}, {IrSetNEFloat, false}, {IrSetGTFloat, false}, {IrSetGEFloat, false},
                    {IrSetGTFloat, true}, {IrSetGEFloat, true},  {IrSetEInt, false},    {IrSetNEInt, false},
                    {IrSetEInt, false},   {IrSetNEInt, false},   {IrSetGTInt, false},   {IrSetGEInt, false},
                    {IrSetGTInt, true},   {IrSetGEInt, true},    {IrSetGTUint, false},  {IrSetGEUint, false},
                    {IrSetGTUint, true},  {IrSetGEUint, true}};

IRInst* Insert(IRInst* before, Op op) {
  IRInst* inst = NewIRInst(op, before->cfg);
  inst->SetDest(RegPRED, 0);
  inst->mask = ScalarMask[0];
  before->block->InsertBefore(before, inst);
  return inst;
}

// A comparison with a single input compares it with 0.
void TakeSources(IRInst* test, const IRInst* compare, bool isSwapped) {
  test->CopyOperand(1, compare->In(1));
  if (compare->OperationInputs() > 1)
    test->CopyOperand(2, compare->In(2));
  else
    SetConstArg(test, 2, 0);
  if (isSwapped) test->ExchangeSourceOperands(1, 2);
}

}  // namespace

void InsertPredicate(const MachineAssembler& a, IRInst* compare, bool isInverted) {
  RelOp relation = compare->Data<ComparePayload>().relation;
  // Neither a > b nor a <= b holds for numbers that are none.
  const bool lacksComplement = isInverted && kPredicates[relation].complement == RelNone;
  if (isInverted && !lacksComplement) relation = kPredicates[relation].complement;
  const Predicate& row = kPredicates[relation];

  IRInst* test = Insert(compare, lacksComplement ? kComparisons[relation].op : row.op);
  TakeSources(test, compare, row.isSwapped);
  if (lacksComplement) {
    // The numbers are compared first, and the next group tests what came out.
    test->SetDest(RegR, a.registers.PreviousVector());
    IRInst* result = std::exchange(test, Insert(compare, IrPredSetEInt));
    test->SetParm(1, result);
    test->In(1).swizzle = ScalarSwizzle[0];
    SetConstArg(test, 2, 0);
  }
  compare->Kill();
}

void InsertComparison(IRInst* compare, int32_t number) {
  const auto& row = kComparisons[compare->Data<ComparePayload>().relation];
  IRInst* test = Insert(compare, row.op);
  test->SetDest(RegR, number);
  TakeSources(test, compare, row.isSwapped);
  compare->Kill();
}

}  // namespace ilc
