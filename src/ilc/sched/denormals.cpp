/*
 * Chooses the denormal treatment that a program begins with, and marks the blocks that need the
 * other one or mix both. Each block stands for the precision of its first float or double
 * operation, and the blocks vote by loop depth. A second pass then compares each block with the
 * winner.
 */
#include "ilc/sched/denormals.h"

#include <cmath>

namespace ilc {
namespace {

enum class Precision { None, Single, Double };

Precision PrecisionOf(const IRInst* inst) {
  if (inst->Is(Attr::DoubleMode)) return Precision::Double;
  return inst->Is(Attr::FloatMode) ? Precision::Single : Precision::None;
}

// The precision of the block's first operation that has one.
Precision PrecisionOf(const Block* block, bool* isMixed) {
  // Sets isMixed but doesn't clear it. ChooseDenormals adds its own reason with |= afterwards, so
  // a mixed block stays marked.
  Precision first = Precision::None;
  for (const IRInst* inst : block->insts) {
    const Precision precision = PrecisionOf(inst);
    if (precision == Precision::None) continue;
    if (first == Precision::None) first = precision;
    if (precision != first) {
      *isMixed = true;
      break;
    }
  }
  return first;
}

}  // namespace

void ChooseDenormals(CFG* cfg) {
  if (!cfg->compiler->OptFlagIsOn(sc::SCFLAG_SWITCH_DENORMALS)) {
    cfg->keepsDoubleDenormals = cfg->compiler->OptFlagIsOn(sc::SCFLAG_KEEP_DENORMALS_F64);
    return;
  }
  const sc::Vector<Block*>& blocks = cfg->ReversePostOrder();
  sc::Vector<Precision> precisions(&cfg->compiler->passArena);
  double singles = 0, doubles = 0;
  for (Block* block : blocks) {
    const Precision precision = PrecisionOf(block, &block->switchesDenormals);
    precisions.push_back(precision);
    // Four times as much per loop level: 1 outside, 4 in a loop, 16 in two.
    const double weight = std::ldexp(1.0, 2 * block->loopDepth);
    if (precision == Precision::Single) singles += weight;
    if (precision == Precision::Double) doubles += weight;
  }
  // A tie goes to floats, also 0 against 0.
  cfg->keepsDoubleDenormals = singles < doubles;
  const Precision usual = cfg->keepsDoubleDenormals ? Precision::Double : Precision::Single;
  for (uint32_t i = 0; i < blocks.size(); ++i)
    blocks[i]->switchesDenormals |= precisions[i] != Precision::None && precisions[i] != usual;
}

}  // namespace ilc
