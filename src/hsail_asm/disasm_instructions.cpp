#include "hsail_asm/disasm.h"
#include "hsail_asm/names.h"

// An instruction: its opcode, the suffixes of its format, and its operands.
namespace HSAIL_ASM {

// ---- numbers as HSAIL's words ----

SRef Disassembler::text(BrigAtomicOperation value) {
  return known(atomicOperation2str(value), "AtomicOperation", value);
}
SRef Disassembler::text(BrigCompareOperation value) {
  return known(compareOperation2str(value), "CompareOperation", value);
}
SRef Disassembler::text(BrigImageGeometry value) { return known(imageGeometry2str(value), "Geom", value); }
SRef Disassembler::text(BrigMemoryOrder value) { return known(memoryOrder2str(value), "MemoryOrder", value); }
SRef Disassembler::text(BrigPack value) { return known(pack2str(value), "Packing", value); }
SRef Disassembler::text(BrigSegment value) { return known(segment2str(value), "Segment", value); }
SRef Disassembler::text(BrigTypeX value) { return known(typeX2str(value), "Type", value); }
SRef Disassembler::text(BrigWidth value) { return known(width2str(value), "width", value); }
SRef Disassembler::text(BrigRound value) {
  return value == BRIG_ROUND_NONE ? SRef() : known(round2str(value), "round aluModifiers", value);
}

// An unknown scope or fence is left out like one that isn't named.
SRef Disassembler::text(BrigMemoryScope value) {
  const char* text = memoryScope2str(value);
  return text ? text : SRef();
}
SRef Disassembler::text(BrigMemoryFence value) {
  const char* text = memoryFence2str(value);
  return text && value != BRIG_MEMORY_FENCE_BOTH ? text : SRef();
}

// ---- suffixes ----

void Disassembler::suffix(SRef text) {
  if (!text.empty()) out_ << '_' << text;
}

template <class... Numbers>
void Disassembler::suffixes(Numbers... numbers) {
  (suffix(text(numbers)), ...);
}

// The type, unless the opcode has none in its text.
void Disassembler::typeSuffix(const Inst& inst) {
  switch (inst.opcode()) {
    case BRIG_OPCODE_NOP:
    case BRIG_OPCODE_CBR:
    case BRIG_OPCODE_BRN:
    case BRIG_OPCODE_BARRIER:
    case BRIG_OPCODE_ARRIVEFBAR:
    case BRIG_OPCODE_INITFBAR:
    case BRIG_OPCODE_JOINFBAR:
    case BRIG_OPCODE_LEAVEFBAR:
    case BRIG_OPCODE_RELEASEFBAR:
    case BRIG_OPCODE_WAITFBAR:
    case BRIG_OPCODE_SYNC:
    case BRIG_OPCODE_CALL:
    case BRIG_OPCODE_RET:
    case BRIG_OPCODE_QRNMADU:
    case BRIG_OPCODE_QRNMADS:
    case BRIG_OPCODE_QRNREGIONALLOC:
    case BRIG_OPCODE_QRNMQSAD4:
      return;
    default:
      suffix(text(inst.type()));
  }
}

void Disassembler::widthSuffix(const Inst& inst, BrigWidth width) {
  if (width != getDefWidth(inst)) suffix(text(width));
}

void Disassembler::roundingSuffixes(AluModifier modifier, BrigRound usual) {
  if (modifier.ftz()) out_ << "_ftz";
  if (modifier.round() != usual) suffix(text(modifier.round()));
}

// The number of registers in the operand that may be a vector.
void Disassembler::vectorSuffix(const Inst& inst) {
  unsigned i = 0;
  switch (inst.opcode()) {
    case BRIG_OPCODE_COMBINE:
      i = 1;
      break;
    case BRIG_OPCODE_EXPAND:
    case BRIG_OPCODE_LD:
    case BRIG_OPCODE_ST:
    case BRIG_OPCODE_RDIMAGE:
    case BRIG_OPCODE_LDIMAGE:
    case BRIG_OPCODE_STIMAGE:
    case BRIG_OPCODE_QRNLD:
    case BRIG_OPCODE_QRNST:
      break;
    default:
      return;
  }
  const Operand operand = inst.operand(i);
  if (const OperandRegVector vector = operand) {
    const unsigned count = vector.regCount();
    if (count < 2 || count > 4) return suffix(invalid("vX register count", count));
    out_ << "_v" << count;
  } else if (!operand) {
    suffix(invalid("vX operand", ~0u));
  } else if (!OperandReg(operand) && !OperandImmed(operand) && !OperandWavesize(operand)) {
    suffix(invalid("vX operand", operand.kind()));
  }
}

// ---- formats ----

void Disassembler::printSuffixes(const InstBasic& inst) { typeSuffix(inst); }

void Disassembler::printSuffixes(const InstAtomic& inst) {
  suffixes(inst.atomicOperation(), inst.segment(), inst.memoryOrder(), inst.memoryScope(), inst.type());
}

void Disassembler::printSuffixes(const InstAtomicImage& inst) {
  suffixes(inst.atomicOperation(), inst.geometry(), inst.type(), inst.imageType(), inst.coordType());
}

void Disassembler::printSuffixes(const InstBar& inst) {
  widthSuffix(inst, inst.width());
  suffixes(inst.memoryOrder(), inst.memoryScope(), inst.memoryFence());
  typeSuffix(inst);
}

void Disassembler::printSuffixes(const InstBr& inst) {
  widthSuffix(inst, inst.width());
  typeSuffix(inst);
}

void Disassembler::printSuffixes(const InstCmp& inst) {
  suffixes(inst.compare());
  roundingSuffixes(inst.modifier(), getDefRounding(inst.opcode(), inst.type()));
  suffixes(inst.pack(), inst.type(), inst.sourceType());
}

void Disassembler::printSuffixes(const InstCvt& inst) {
  roundingSuffixes(inst.modifier(), getDefRoundingForCvt(inst.sourceType(), inst.type()));
  suffixes(inst.type(), inst.sourceType());
}

void Disassembler::printSuffixes(const InstImage& inst) {
  vectorSuffix(inst);
  suffixes(inst.geometry(), inst.type(), inst.imageType(), inst.coordType());
}

void Disassembler::printSuffixes(const InstLane& inst) {
  widthSuffix(inst, inst.width());
  suffixes(inst.type(), inst.sourceType());
}

void Disassembler::printSuffixes(const InstMem& inst) {
  vectorSuffix(inst);
  widthSuffix(inst, inst.width());
  suffixes(inst.segment());
  if (inst.modifier().aligned()) out_ << "_aligned";
  if (inst.equivClass() != 0) out_ << "_equiv(" << inst.equivClass() << ')';
  suffixes(inst.type());
}

void Disassembler::printSuffixes(const InstAddr& inst) {
  const bool isVendors = inst.opcode() >= BRIG_OPCODE_QRNMADU && inst.opcode() <= BRIG_OPCODE_QRNAPPEND;
  if (!isVendors) suffixes(inst.segment());
  suffixes(inst.type());
}

void Disassembler::printSuffixes(const InstMod& inst) {
  roundingSuffixes(inst.modifier(), getDefRounding(inst.opcode(), inst.type()));
  suffixes(inst.pack());
  typeSuffix(inst);
}

void Disassembler::printSuffixes(const InstSeg& inst) {
  suffixes(inst.segment(), inst.type(), inst.sourceType());
}

void Disassembler::printSuffixes(const InstSourceType& inst) {
  vectorSuffix(inst);
  suffixes(inst.type(), inst.sourceType());
}

// ---- instructions ----

// The line of an instruction. The end of a code block has none.
void Disassembler::printInstFmt(const Inst& inst) {
  if (inst.opcode() == BRIG_OPCODE_CODEBLOCKEND) return;
  indent();
  if (formatOptions_ & showInstOffsets) out_ << "/* I@" << inst.brigOffset() << " */\t";
  printInst(inst);
  out_ << '\n';
}

void Disassembler::printInst(const Inst& inst) {
  bool isKnown = inst.kind() == 0;  // an instruction of no format is only a semicolon
  dispatchByItemKind_gen(inst, [&](const auto& item) {
    isKnown = true;
    out_ << known(opcode2str(item.opcode()), "Opcode", item.opcode());
    printSuffixes(item);
    if (InstBr(item) && item.opcode() == BRIG_OPCODE_CALL)
      printCallArgs(item);
    else
      printInstArgs(item);
  });
  if (!isKnown) unsupported("Instruction Format", inst.kind(), inst);
  out_ << ';';
}

void Disassembler::printInstArgs(const Inst& inst) {
  for (unsigned i = 0; i < Inst::kOperands && inst.operandRef(i) != 0; ++i) {
    out_ << (i == 0 ? "\t" : ", ");
    printOperand(inst, i);
  }
}

// The function, the outputs if there are any, the inputs, and the functions that an indirect call may reach.
void Disassembler::printCallArgs(const Inst& call) {
  out_ << '\t';
  printOperand(call, 1);
  for (const unsigned i : {0, 2, 3}) {
    if (call.operandRef(i) == 0) continue;
    if (i == 0 && call.operand(i) && OperandArgumentList(call.operand(i)).elements().size() == 0) continue;
    out_ << ' ';
    printOperand(call, i);
  }
}

}  // namespace HSAIL_ASM
