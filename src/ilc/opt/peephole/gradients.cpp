// Derivatives that the chip lacks come by way of group memory.
#include <iterator>

#include "ilc/opt/peephole/tree.h"

namespace ilc {
namespace {

// The value is stored for the neighbours, and the difference is that of two of them. From the value, its
// address and the addresses of the two.
bool DifferenceOfNeighbours(Tree& t) {
  IRInst* const gradient = t.root;
  const auto readOne = [&](IRInst* inst, int i, int from) {
    const Operand source = gradient->In(from);
    const auto selector = static_cast<uint8_t>(FindBroadcastSwizzle(source.swizzle));
    inst->CopyOperand(i, source);
    inst->In(i).swizzle = {{selector, kAny, kAny, kAny}};
  };
  IRInst* store = t.New(IrLDSWrite);
  store->SetDest(RegLDS, 0);
  store->mask = kWriteAll;
  readOne(store, 1, 2);
  readOne(store, 2, 1);
  IRInst* neighbours[2];
  for (int k = 0; k < 2; ++k) {
    neighbours[k] = t.New(IrLDSRead);
    neighbours[k]->mask = ScalarMask[0];
    readOne(neighbours[k], 1, 3 + k);
    neighbours[k]->AddResource(store);
  }
  gradient->SetOpCode(IrAddFloat);
  for (const int i : {1, 2}) {
    t.Read(gradient, i, neighbours[2 - i]);
    gradient->In(i).swizzle = ScalarSwizzle[0];
  }
  t.Negate(gradient, 2);
  return true;
}

constexpr TreeRule kRules[] = {{IrSwGradient, sc::SCFLAG_REWRITE, DifferenceOfNeighbours}};

}  // namespace

TreeRules GradientRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
