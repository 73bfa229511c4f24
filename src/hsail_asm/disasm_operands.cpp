#include "hsail_asm/disasm.h"
#include "hsail_asm/names.h"

// The text of each operand.
namespace HSAIL_ASM {

void Disassembler::printOperand(const Inst& inst, unsigned i) {
  const Operand operand = inst.operand(i);
  const OperandImmed immediate = operand;
  if (!operand) {
    out_ << invalid("operands", inst.operandRef(i));
  } else if (!immediate) {
    printOperandText(operand);
  } else {
    BrigTypeX type = getImmOperandType(inst, i, machineType_);
    if (type == BRIG_TYPE_SAMP || type == BRIG_TYPE_ROIMG || type == BRIG_TYPE_RWIMG) type = BRIG_TYPE_B32;
    if (type == BRIG_TYPE_B128) type = BRIG_TYPE_U8X16;
    printOperandImmed(immediate, type);
  }
}

void Disassembler::printOperandText(const Operand& operand) {
  checkReferences(operand);
  bool isKnown = false;
  dispatchByItemKind_gen(operand, [&](const auto& item) {
    isKnown = true;
    printOperand(item);
  });
  if (!isKnown) unsupported("Operand Kind", operand.kind(), operand);
}

// ---- values ----

void Disassembler::printOperand(const OperandImmed& immediate) {
  printOperandImmed(immediate, immediate.type());
}

// The value that the immediate's bytes have as one of `type`.
void Disassembler::printOperandImmed(const OperandImmed& immediate, BrigTypeX type) {
  const unsigned size = valueSize(type);
  const SRef bytes = immediate.bytes();
  if (size == 0)
    unsupported("Imm Operand Type", type, immediate);
  else if (bytes.size() < size)
    out_ << invalid("byteCount", immediate.byteCount());
  else if (type == BRIG_TYPE_B1)
    out_ << (bytes[0] & 1);
  else
    printValue(out_, formatOptions_ & floatFormatMask, type, bytes.data());
}

void Disassembler::printOperand(const OperandWavesize&) { out_ << "WAVESIZE"; }

// ---- registers and addresses ----

void Disassembler::printOperand(const OperandReg& reg) { out_ << reg.reg(); }

void Disassembler::printOperand(const OperandRegVector& vector) {
  out_ << '(';
  for (unsigned i = 0; i < vector.regs().size(); ++i) out_ << (i > 0 ? "," : "") << vector.regs()[i];
  out_ << ')';
}

void Disassembler::printOperand(const OperandAddress& address) {
  const bool isNarrow = getBitSize(address.type()) <= 32;
  const uint64_t offset = isNarrow ? static_cast<uint32_t>(address.offset()) : address.offset();
  const bool hasSymbol = address.symbolRef() != 0;
  if (hasSymbol) out_ << '[' << address.symbol().name() << ']';
  if (address.regRef() != 0) {
    const int64_t distance = isNarrow ? static_cast<int32_t>(offset) : static_cast<int64_t>(offset);
    out_ << '[' << address.reg();
    if (distance > 0) out_ << '+' << distance;
    if (distance < 0) out_ << distance;
    out_ << ']';
  } else if (offset != 0 || !hasSymbol) {
    out_ << '[' << offset << ']';
  }
}

// ---- names ----

void Disassembler::printOperand(const OperandArgumentList& arguments) {
  out_ << '(';
  printNames(arguments.elements());
  out_ << ')';
}

void Disassembler::printOperand(const OperandFunctionList& functions) {
  out_ << '[';
  printNames(functions.elements());
  out_ << ']';
}

void Disassembler::printOperand(const OperandFbarrierRef& o) { out_ << o.ref().name(); }
void Disassembler::printOperand(const OperandFunctionRef& o) { out_ << o.ref().name(); }
void Disassembler::printOperand(const OperandLabelRef& o) { out_ << o.label().name(); }
void Disassembler::printOperand(const OperandLabelTargetsRef& o) { out_ << o.targets().name(); }
void Disassembler::printOperand(const OperandSignatureRef& o) { out_ << o.ref().name(); }
void Disassembler::printOperand(const OperandLabelVariableRef& o) { out_ << o.symbol().name(); }

}  // namespace HSAIL_ASM
