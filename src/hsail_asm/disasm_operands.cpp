/*
 * Turns one operand of an instruction into HSAIL text on outStream_. An immediate takes its type
 * from the instruction, while other operands go through printOperandText, which checks their
 * references and then dispatches to the overload for their kind. Damage is reported through
 * invalid() or unsupported(), and printing goes on.
 */
#include "hsail_asm/disasm.h"
#include "hsail_asm/names.h"

// The text of each operand.
namespace HSAIL_ASM {

// Whatever kind of symbol an operand names, right or wrong; "" for a directive that is none.
static SRef getSymbolName(const Directive& symbol) {
  // A conversion to the wrong class yields an item that tests false, so the first class that fits
  // supplies the name.
  if (const DirectiveExecutable executable = symbol) return executable.name();
  if (const DirectiveVariable variable = symbol) return variable.name();
  if (const DirectiveLabel label = symbol) return label.name();
  return DirectiveFbarrier(symbol).name();
}

void Disassembler::printOperand(const Inst& inst, unsigned i) {
  const Operand operand = inst.operand(i);
  const OperandImmed immediate = operand;
  if (!operand) {
    outStream_ << invalid("operands", inst.operandRef(i));
  } else if (!immediate) {
    printOperandText(operand);
  } else {
    BrigTypeX type = getImmOperandType(inst, i, getMachineType());
    // Opaque types print as 32 plain bits. A b128 becomes sixteen u8 lanes here, so the
    // single-number form of printWide isn't used for it.
    if (isOpaqueType(type)) type = BRIG_TYPE_B32;
    if (type == BRIG_TYPE_B128) type = BRIG_TYPE_U8X16;
    printOperandImmed(immediate, type);
  }
}

void Disassembler::printOperandText(const Operand& operand) {
  // Reports bad references but leaves no mark in the text, because checkReferences drops the
  // marker that invalid() returns.
  checkReferences(operand);
  // The dispatcher calls the lambda just for a kind it knows, so a flag still false afterwards
  // means that nothing was printed.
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
  // Size zero has to be tested first, since no byte count is below it. Surplus bytes are ignored:
  // eight bytes read as a 4-byte type give the value of the first four. A b1 takes a whole byte,
  // of which the lowest bit counts.
  if (size == 0)
    unsupported("Imm Operand Type", type, immediate);
  else if (bytes.size() < size)
    outStream_ << invalid("byteCount", immediate.byteCount());
  else if (type == BRIG_TYPE_B1)
    outStream_ << (bytes[0] & 1);
  else
    printValue(outStream_, formatOptions_ & floatFormatMask, type, bytes.data());
}

void Disassembler::printOperand(const OperandWavesize&) { outStream_ << "WAVESIZE"; }

// ---- registers and addresses ----

void Disassembler::printOperand(const OperandReg& reg) { outStream_ << reg.reg(); }

void Disassembler::printOperand(const OperandRegVector& vector) {
  outStream_ << '(';
  for (unsigned i = 0; i < vector.regs().size(); ++i) outStream_ << (i > 0 ? "," : "") << vector.regs()[i];
  outStream_ << ')';
}

void Disassembler::printOperand(const OperandAddress& address) {
  const bool isNarrow = getBitSize(address.type()) <= 32;
  // A narrow address drops the upper half of its stored offset, so 0x100000008 becomes 8.
  const uint64_t offset = isNarrow ? static_cast<uint32_t>(address.offset()) : address.offset();
  const bool hasSymbol = address.symbolRef() != 0;
  if (hasSymbol) outStream_ << '[' << getSymbolName(address.symbol<Directive>()) << ']';
  if (address.regRef() != 0) {
    // Beside a register the offset is a signed distance: a narrow 0xFFFFFFFC prints as -4, but
    // without a register as 4294967292. A negative number brings its own sign.
    const int64_t distance = isNarrow ? static_cast<int32_t>(offset) : static_cast<int64_t>(offset);
    outStream_ << '[' << address.reg();
    if (distance > 0) outStream_ << '+' << distance;
    if (distance < 0) outStream_ << distance;
    outStream_ << ']';
  } else if (offset != 0 || !hasSymbol) {
    // A zero offset is left out after a symbol. With neither symbol nor register it must stay, as
    // [0], or the address would have no text.
    outStream_ << '[' << offset << ']';
  }
}

// ---- names ----

void Disassembler::printOperand(const OperandArgumentList& arguments) {
  const auto elements = arguments.elements();
  outStream_ << '(';
  for (unsigned i = 0; i < elements.size(); ++i)
    outStream_ << (i > 0 ? ", " : "") << getSymbolName(container_.directives().at(elements.ref(i)));
  outStream_ << ')';
}

void Disassembler::printOperand(const OperandFunctionList& functions) {
  outStream_ << '[';
  printNames(functions.elements());
  outStream_ << ']';
}

void Disassembler::printOperand(const OperandFbarrierRef& o) {
  // Read as a plain Directive, so a reference to another kind of symbol still prints that symbol's
  // name.
  outStream_ << getSymbolName(o.ref<Directive>());
}
void Disassembler::printOperand(const OperandFunctionRef& o) { outStream_ << o.ref().name(); }
void Disassembler::printOperand(const OperandLabelRef& o) { outStream_ << o.label().name(); }
void Disassembler::printOperand(const OperandLabelTargetsRef& o) { outStream_ << o.targets().name(); }
void Disassembler::printOperand(const OperandSignatureRef& o) { outStream_ << o.ref().name(); }
void Disassembler::printOperand(const OperandLabelVariableRef& o) { outStream_ << o.symbol().name(); }

}  // namespace HSAIL_ASM
