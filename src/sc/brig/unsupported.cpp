// Instructions for which there is no code leave a mark. A program fails only when it needs one of them.
#include <string>

#include "sc/brig/passes.h"
#include "sc/brig/translator.h"
#include "sc/core/bitset.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// SCInstInternalOp0::inputKind of what stands for such an instruction.
uint32_t KindOfMark(MissingPart missing) { return 1 + static_cast<uint32_t>(missing); }

// SCInstInternalOp0::inputValue of the same: what the message has to name.
uint32_t ValueOfMark(const Inst& inst, MissingPart missing) {
  // Apart from the atomic case the opcode is enough, as WhatIsMissing turns it back into a name
  // with opcode2str.
  if (missing != MissingPart::AtomicOpcode) return inst.opcode();
  // The operation goes into the high half and the type into the low one, so operation 3 with type
  // 4 gives 0x30004. WhatIsMissing takes the two apart again. Widening the operation first keeps
  // the shift unsigned.
  return uint32_t{InstAtomic(inst).atomicOperation()} << 16 | inst.type();
}

std::string WhatIsMissing(MissingPart missing, uint32_t value) {
  // Reads the value as an opcode, so the packed value of AtomicOpcode must not come here.
  const auto refuse = [&](const char* detail) {
    return std::string("The instruction ") + opcode2str(value) + " isn't supported" + detail;
  };
  switch (missing) {
    case MissingPart::Operation:
      break;
    case MissingPart::Type:
      return refuse(" for its type");
    case MissingPart::SourceType:
      return refuse(" for its source type");
    case MissingPart::Address:
      return refuse(" for its address");
    case MissingPart::AtomicOpcode:
      return "An atomic operation isn't supported for its segment and type: ao=" +
             std::to_string(value >> 16) + " type=" + std::to_string(value & 0xffff);
    case MissingPart::DoubleRounding:
      return "Double to Int64 conversion requires V_RNDNE_F64,V_CEIL_F64,V_FLOOR_F64              "
             "HW instructions availabe only on OX and onwards";
  }
  // MissingPart::Operation ends up here: the opcode as such has no code, so no detail follows its
  // name.
  return refuse("");
}

// Whether the instruction matters only to those who read its result.
bool OnlyComputes(const Inst& inst) {
  // The listed ones do more than write a result, so they count even when nobody reads one. That
  // includes atomics that return a value.
  switch (inst.opcode()) {
    case BRIG_OPCODE_ST:
    case BRIG_OPCODE_ATOMIC:
    case BRIG_OPCODE_ATOMICNORET:
    case BRIG_OPCODE_STIMAGE:
    case BRIG_OPCODE_ATOMICIMAGE:
    case BRIG_OPCODE_ATOMICIMAGENORET:
    case BRIG_OPCODE_CBR:
    case BRIG_OPCODE_BRN:
    case BRIG_OPCODE_INITFBAR:
    case BRIG_OPCODE_JOINFBAR:
    case BRIG_OPCODE_WAITFBAR:
    case BRIG_OPCODE_ARRIVEFBAR:
    case BRIG_OPCODE_LEAVEFBAR:
    case BRIG_OPCODE_RELEASEFBAR:
    case BRIG_OPCODE_CALL:
    case BRIG_OPCODE_SYSCALL:
    case BRIG_OPCODE_SETDETECTEXCEPT:
    case BRIG_OPCODE_QRNST:
    case BRIG_OPCODE_QRNATOMIC:
    case BRIG_OPCODE_QRNATOMICNORET:
    case BRIG_OPCODE_QRNCONSUME:
    case BRIG_OPCODE_QRNAPPEND:
      return false;
    default:
      // Without a register to write there is no reader through whom the mark could be found, so
      // such an instruction counts as needed.
      return OperandReg(inst.operand(0)) || OperandRegVector(inst.operand(0));
  }
}

}  // namespace

// The mark takes the instruction's place and translation goes on. RefuseUnsupported decides later
// whether the program needs it.
void BrigTranslator::Unsupported(Inst inst, MissingPart missing) {
  SCInst* mark = MakeInst(op::undefined);
  mark->As<SCInstInternalOp0>()->inputKind = KindOfMark(missing);
  mark->As<SCInstInternalOp0>()->inputValue = ValueOfMark(inst, missing);
  if (OnlyComputes(inst)) {
    // A vector operand has up to four registers. Each becomes a result of the same mark, so a
    // reader of any one leads to it.
    AnyOperand results[4];
    const uint32_t count = GenBrigVecOperand(results, inst, 0);
    for (uint32_t i = 0; i < count; ++i) GenDstOperand(results[i], mark, i);
  } else {
    // No result leads to this mark, so only its place in the root set makes FindNeededMark see it.
    GenDstOperand(AnyOperand::NullDst(), mark, 0);
    cfg->AddToRootSet(mark);
  }
  AppendToIRList(mark);
}

namespace {

// Undefined values that are no marks have kind 0. KindOfMark adds 1 so that a MissingPart of 0
// can't be mistaken for them.
bool IsMark(const SCInst* inst) {
  return inst->Is(op::undefined) && inst->As<SCInstInternalOp0>()->inputKind != 0;
}

bool HasMarks(const SCCFG& cfg) {
  for (const SCBlock* block : cfg.blocks)
    for (const SCInst* inst : block->insts)
      if (IsMark(inst)) return true;
  return false;
}

// The first mark that the program's roots need.
const SCInst* FindNeededMark(const SCCFG& cfg) {
  Arena* arena = &cfg.compiler->passArena;
  // Instructions' ids serve as indices, so the set has to span all ids given out so far.
  BitSet seen(arena, static_cast<uint32_t>(cfg.compiler->nextInstId));
  Vector<const SCInst*> open(arena);
  const auto need = [&](const SCInst* inst) {
    // A source may have no definition. The set also ends the walk where definitions form a cycle,
    // as in loops.
    if (!inst || seen.Has(static_cast<uint32_t>(inst->id))) return;
    seen.Add(static_cast<uint32_t>(inst->id));
    open.push_back(inst);
  };
  for (const SCBlock* block : cfg.blocks)
    for (const SCInst* inst : block->insts)
      if (inst->IsCF() || cfg.IsInRootSet(inst)) need(inst);
  // The latest entry is taken first, so with several needed marks the one reported needn't be the
  // first in program order.
  while (!open.empty()) {
    const SCInst* inst = open.pop_back();
    if (IsMark(inst)) return inst;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) need(inst->GetSrcDef(i));
  }
  return nullptr;
}

}  // namespace

void RefuseUnsupported(SCCFG* cfg) {
  const SCInst* mark = HasMarks(*cfg) ? FindNeededMark(*cfg) : nullptr;
  if (!mark) return;
  const auto* what = mark->As<SCInstInternalOp0>();
  const auto missing = static_cast<MissingPart>(what->inputKind - 1);
  const std::string reason = WhatIsMissing(missing, what->inputValue);
  cfg->compiler->Fail(SCERR_UNSUPPORTED_INSTRUCTION, reason.c_str());
}

}  // namespace sc
