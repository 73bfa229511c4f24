// Accesses to memory and to other lanes that the chip can make only in several steps.

#include "sc/ir/access_limits.h"
#include "sc/ir/structure.h"
#include "sc/lower/expansions.h"

namespace sc {

// ---- descriptors ----

bool ExpandDescriptor(SCInst* inst, int source, uint16_t size) {
  if (source < 0) return false;
  // A negative index leaves the instruction as it is.
  const auto i = static_cast<uint32_t>(source);
  const bool looped = ExpandNonUniformInst(inst, i, false);
  // The load is expanded on the left of the `||`, so that step runs even when a loop was made
  // before; with the operands swapped, `looped` would skip it.
  return ExpandDescriptorLoad(inst, i, size) || looped;
}

// ---- three dwords at once ----

namespace {

constexpr uint32_t kLargestOffset = kBufferOffsets - 1;

// Makes a buffer access begin some bytes later.
void AdjustBufferAddress(SCInstMemBuf* access, uint32_t bytes) {
  // The offset field takes the bytes if the sum still fits. Otherwise it keeps its old value, and
  // only `bytes` goes into the address.
  if (access->offset + bytes <= kLargestOffset) {
    access->offset += bytes;
    return;
  }
  SCBuilder b = WriteBefore(access);
  const SCSource address(access, 0);
  const auto setAddress = [&](const SCInst* now) { access->SetSrcOperand(0, now->Dst()); };
  if (access->addr64) {
    const Halves sum = GenerateAddU64(b, Halves(address), {bytes, 0});
    setAddress(b.merge(SCREG_VTEMP, {sum.lo, sum.hi}));
  } else if (access->idxen && access->offen) {
    // With both flags the address is a pair, index below and offset above. Only the offset may
    // grow: a change to the index would count in records, not in bytes.
    SCInst* offset = b.vop(op::v_add_i32, address.Hi(), bytes);
    setAddress(b.merge(SCREG_VTEMP, {address.Lo(), offset}));
  } else if (access->offen) {
    setAddress(b.vop(op::v_add_i32, address, bytes));
  } else {
    // No offset is in a register yet, so the bytes become one, behind the index if there is one.
    // Without `offen` the access would not read it.
    if (access->idxen)
      setAddress(b.merge(SCREG_VTEMP, {address, bytes}));
    else
      access->SetSrcImmed(0, bytes);
    access->offen = true;
  }
}

// An access like `inst`, before it, to the first two dwords.
SCInst* AccessFirstTwo(SCInst* inst, SCOpcode opcode) {
  SCCFG* cfg = inst->block->cfg;
  SCInst* first = inst->Clone(inst->arena(), cfg->compiler);
  first->SetOpcode(opcode);
  inst->block->InsertBefore(inst, first);
  if (cfg->IsInRootSet(inst)) cfg->AddToRootSet(first);
  return first;
}

}  // namespace

void ExpandBufferLoad(SCInst* inst) {
  SCCFG* cfg = inst->block->cfg;
  SCOperand* whole = inst->Dst();
  SCInst* first = AccessFirstTwo(inst, op::buffer_load_dwordx2);
  // The copy writes a temporary of its own, since the whole result now belongs to the merge.
  first->SetDstReg(0, SCREG_VTEMP, first->Dst()->num);

  SCInst* merge = SCBuilder(cfg->compiler).After(inst).run(op::merge);
  // The merge takes over the old destination operand, so that readers of the whole result stay as
  // they are. `inst` gets a new temporary for the third dword.
  merge->SetDstOperand(0, whole);
  inst->SetOpcode(op::buffer_load_dword);
  inst->SetDstReg(0, SCREG_VTEMP, cfg->compiler->NewTemp(SCREG_VTEMP));
  merge->SetSrcOperand(0, first->Dst());
  merge->SetSrcOperand(1, inst->Dst());
  // The first access covers bytes 0 to 7, the third dword begins at 8. The copy was made before
  // this shift and keeps the old address.
  AdjustBufferAddress(inst->As<SCInstMemBuf>(), 8);
}

void ExpandBufferStore(SCInst* inst) {
  SCInst* first = AccessFirstTwo(inst, op::buffer_store_dwordx2);
  first->SetSrcSize(1, 8);
  inst->SetOpcode(op::buffer_store_dword);
  // Source 1 holds the data: the first store reads 8 bytes of it, this one the 4 bytes behind
  // them.
  inst->SetSrcOperandSublocSize(1, inst->GetSrcOperand(1), inst->GetSrcSubLoc(1) + 8, 4);
  // The second store comes after the first.
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const SCRegType kind = inst->GetSrcOperand(i)->kind;
    if (kind < SCMEM_LDS || kind > SCMEM_FLAT_ADDR) continue;
    inst->SetSrcOperand(i, first->Dst());
    break;
  }
  AdjustBufferAddress(inst->As<SCInstMemBuf>(), 8);
}

// ---- lanes ----

void ExpandReceiveLane(SCInst* inst) {
  if (inst->GetSrcOperand(0)->IsVector()) {
    // One readlane serves all active lanes, so the lane number in source 1 has to be made uniform
    // before. A source that is no vector holds the same value for each lane, and the number
    // doesn't matter below.
    ExpandNonUniformInst(inst, 1, false);
    SCBuilder b = WriteBefore(inst);
    SCInst* received = b.vop(op::v_mov_b32, b.sop(op::v_readlane_b32, SCSource(inst, 0), SCSource(inst, 1)));
    received->Set(SCINST_EXEC_DEPENDENT);
    return ReplaceInst(inst, received);
  }
  SCBuilder b = WriteBefore(inst);
  ReplaceInst(inst, b.vop(op::v_mov_b32, SCSource(inst, 0)));
}

}  // namespace sc
