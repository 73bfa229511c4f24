/*
 * Builds the instructions that recompute numbered values: a binary operation that the caller still
 * has to place, or a chain of moves that collects chosen channels in front of a given instruction.
 */
#include "ilc/opt/values/compute.h"

#include "ilc/ir/cfg.h"

namespace ilc {
namespace {

void Read(IRInst* inst, int i, const Value& value) {
  inst->In(i).swizzle = ScalarSwizzle[value.channel];
  if (value.IsConstant())
    SetConstArg(inst, i, static_cast<int32_t>(value.bits));
  else
    inst->SetParm(i, value.leader);
}

}  // namespace

IRInst* NewOperation(CFG* cfg, Op op, const Value& a, const Value& b) {
  IRInst* inst = NewIRInst(op, cfg);
  inst->SetDest(RegR, inst->id);
  inst->mask = ScalarMask[0];
  Read(inst, 1, a);
  Read(inst, 2, b);
  return inst;
}

IRInst* Gather(IRInst* position, const Value (&channels)[4], SwizzleOrMaskInfo mask) {
  IRInst* all = nullptr;
  for (int c = 0; c < 4; ++c) {
    if (mask[c] != kWritten) continue;
    IRInst* move = NewIRInst(IrMovFloat, position->cfg);
    move->SetDest(RegR, move->id);
    move->mask = ScalarMask[c];
    Read(move, 1, channels[c]);
    for (int other = 0; other < 4; ++other)
      if (other != c) move->In(1).swizzle[other] = kAny;
    // Each move writes one channel and is linked to the move before it, so the last stands for
    // them all. For x and z, the z move takes the x move as this input and is returned.
    if (all) move->SetPWInput(all);
    position->block->InsertBefore(position, move);
    all = move;
  }
  // Null if the mask writes no channel.
  return all;
}

}  // namespace ilc
