// The global data share, and what all waves of the chip wait for.
#include "ilc/asm/assembler.h"

namespace ilc {

using namespace words;

// For the tessellator: a place, and the factor.
static FetchWord WriteFactor(const MachineAssembler& a, const IRInst* inst) {
  // The source's x and y go along as place and factor, and the third operand is zero. Nothing
  // comes back, so the whole destination is masked.
  const Encoder& encode = a.flow.encode;
  const RegisterOperand source = RegisterOperandOf(a, inst, 1);
  FetchWord word;
  encode.Set(word, Pad, kPadding);
  encode.Set(word, VtxInst, kMemoryInst);
  encode.Set(word, MemOp, WriteTessFactor);
  encode.Set(word, GdsOpSrcGpr, source.gpr);
  encode.Set(word, GdsOpSrcSelX, source.selects[0]);
  encode.Set(word, GdsOpSrcSelX + 1, source.selects[1]);
  encode.Set(word, GdsOpSrcSelX + 2, kSelectZero);
  for (int c = 0; c < 4; ++c) encode.Set(word, GdsOpDstSelX + c, kSelectMasked);
  return word;
}

// The channels of the source are the address, the data, and what it is compared with. The result goes to x.
FetchWord AccessDataShare(MachineAssembler& a, const IRInst* inst) {
  constexpr int kOperands = 3;
  const Encoder& encode = a.flow.encode;
  const Op op = inst->op();
  // Tessellation factors have a memory operation of their own, so they leave before the opcode of
  // the data share is looked up.
  if (op == IrTfWrite) return WriteFactor(a, inst);
  const int code = a.cfg->ops().HwOpcode(op);
  // Either number is negative if the chip lacks it. The code is used right below, so this relies
  // on Fail not returning.
  if (encode.codes.cfGds < 0 || code < 0)
    a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip's data share has no such operation");
  FetchWord word;
  encode.Set(word, Pad, kPadding);
  encode.Set(word, VtxInst, kMemoryInst);
  encode.Set(word, MemOp, GdsOperation);
  encode.Set(word, GdsOpCode, code);
  const RegisterOperand source = RegisterOperandOf(a, inst, 1);
  encode.Set(word, GdsOpSrcGpr, source.gpr);
  // Alloc and consume take just the middle operand, the data. Address and comparand are sent as
  // zero instead of what the source has there.
  const bool counts = op == IrGdsAlloc || op == IrGdsConsume;
  for (int i = 0; i < kOperands; ++i)
    encode.Set(word, GdsOpSrcSelX + i, counts && i != 1 ? kSelectZero : source.selects[i]);
  // All channels start masked, and x alone is opened below if the instruction has a register for
  // the result. Operations without one keep the mask.
  for (int c = 0; c < 4; ++c) encode.Set(word, GdsOpDstSelX + c, kSelectMasked);
  if (RegTypeIsGpr(inst->destType)) {
    // The result is a single value in x, so an instruction that wants a register but doesn't write
    // x can't be encoded.
    if (inst->mask[0] != kWritten) a.InternalError();
    encode.Set(word, GdsOpUavId, inst->Data<GdsPayload>().counter);
    encode.Set(word, GdsOpDstGpr, a.RegisterOf(inst->destNumber));
    encode.Set(word, GdsOpDstSelX, 0);
  }
  if (counts) {
    encode.Set(word, GdsOpAllocCons, 1);
    encode.Set(word, GdsOpBcast, 1);
  }
  return word;
}

// The group memory of Selk, which lies in rows of four dwords.
FetchWord StoreInOwnMemory(MachineAssembler& a, const IRInst* inst) {
  // Offsets come in rows, while the word counts in dwords, hence the factor 4. The bytes of a
  // thread are rounded up to whole rows: 20 bytes take 2 rows and give a stride of 8, and row 1
  // has index 4.
  constexpr int32_t kRow = 4, kRowBytes = 16;
  const Encoder& encode = a.flow.encode;
  const RegisterOperand source = RegisterOperandOf(a, inst, 1);
  FetchWord word;
  encode.Set(word, Pad, kPadding);
  encode.Set(word, VtxInst, kMemoryInst);
  encode.Set(word, MemOp, WriteLocalShare);
  encode.Set(word, DswSrcGpr, source.gpr);
  // Channels that aren't written are masked, so that their dwords in the row stay as they are.
  for (int c = 0; c < 4; ++c)
    encode.Set(word, DswSrcSelX + c, inst->mask[c] == kWritten ? source.selects[c] : kSelectMasked);
  encode.Set(word, DswDstIndex, kRow * inst->Data<MemoryPayload>().offset);
  encode.Set(word, DswDstStride, kRow * ((a.cfg->compute.ldsBytesPerThread + kRowBytes - 1) / kRowBytes));
  encode.Set(word, DswSimdThreadRel, 1);
  return word;
}

// The source has the work-item, and the first dword of its part.
FetchWord LoadFromOwner(MachineAssembler& a, const IRInst* inst) {
  // The address is input 2, not 1 as in the store above, and just its x and y are used.
  const Encoder& encode = a.flow.encode;
  const RegisterOperand source = RegisterOperandOf(a, inst, 2);
  FetchWord word;
  encode.Set(word, Pad, kPadding);
  encode.Set(word, VtxInst, kMemoryInst);
  encode.Set(word, MemOp, ReadLocalShare);
  encode.Set(word, DsrSrcGpr, source.gpr);
  encode.Set(word, DsrSrcSelX, source.selects[0]);
  encode.Set(word, DsrSrcSelY, source.selects[1]);
  encode.Set(word, DsrDstGpr, a.RegisterOf(inst->destNumber));
  // This word has a write bit for each channel in place of selects, so a loaded value can't be
  // swizzled on the way.
  for (int c = 0; c < 4; ++c) encode.Set(word, DsrDstWrX + c, inst->mask[c] == kWritten);
  // One of the two modes is on and the other off, depending on the payload.
  const bool exchanges = inst->Data<MemoryPayload>().exchanges;
  encode.Set(word, DsrMuxCntl, exchanges);
  encode.Set(word, DsrWaterfall, !exchanges);
  return word;
}

// Waiting is a word of the control flow itself. It is appended directly and not returned for a
// fetch clause like the operations above.
void AssembleWaveSync(MachineAssembler& a, const IRInst* inst) {
  const Encoder& encode = a.flow.encode;
  if (encode.codes.cfWaveSync < 0)
    a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip's waves can't wait for each other");
  const GdsPayload& how = inst->Data<GdsPayload>();
  // The word is completed in place, by its index in the flow. The fields mode, counter and value
  // come unchanged from the payload.
  const int sync = a.flow.AppendInst(encode.codes.cfWaveSync);
  encode.Set(a.flow[sync], GwsOpcode, a.cfg->ops().HwOpcode(inst->op()));
  encode.Set(a.flow[sync], GwsSign, how.mode);
  encode.Set(a.flow[sync], GwsResource, how.counter);
  encode.Set(a.flow[sync], GwsValue, how.value);
}

}  // namespace ilc
