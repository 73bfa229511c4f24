// Which instructions read and write EXEC.
#include "sc/ir/lanes.h"

namespace sc {
namespace {

bool NamesExec(const SCInst* inst) {
  // A source place can be empty, so the operand is tested before its kind.
  for (const SCInst::src_desc& src : inst->Srcs())
    if (src.operand && src.operand->kind == SCREG_EXEC) return true;
  return false;
}

}  // namespace

bool WritesExec(const SCInst* inst) {
  for (const SCOperand* dst : inst->Dsts())
    if (dst && dst->kind == SCREG_EXEC) return true;
  return false;
}

bool ActivatesLanes(const SCInst* inst) {
  // An and can only clear bits of the mask it starts from: 1100 & 1010 = 1000. The three and-forms
  // and the compares therefore don't count; every other write of EXEC does, even one that happens
  // to leave the mask smaller.
  return WritesExec(inst) && !inst->IsCmp() &&
         !inst->Is(op::s_and_b64, op::s_andn2_b64, op::s_and_saveexec_b64);
}

bool ReadsExec(const SCInst* inst) {
  if (inst->IsVector() || inst->IsKill() || NamesExec(inst)) return true;
  // Whoever takes over runs with the same lanes.
  if (inst->Is(op::call, op::hcall, op::ret, op::s_trap, op::s_sendmsg, op::s_cbranch_fork,
               op::s_cbranch_g_fork))
    return true;
  for (const SCOperand* dst : inst->Dsts())  // copies into vector registers
    if (dst && dst->IsVector() && !inst->Is(op::init_opnd, op::sys_input, op::init_args)) return true;
  return false;
}

bool KeepsLanesForPhis(const SCBlock* block) {
  // An if's footer passes this test, but a phi with a vector result below still makes the answer
  // true.
  if (block->NumPreds() > 1 && !block->IsIfFooter()) return true;
  // Phis stand at the head of a block, so the first other instruction ends the search.
  for (const SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
    if (phi->Dst()->IsVector()) return true;
  return false;
}

}  // namespace sc
