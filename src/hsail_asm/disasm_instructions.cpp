/*
 * Writes an instruction as its opcode, the suffixes of its format and its operands. printInst
 * dispatches on the format, which selects the overload of printSuffixes, and then hands the
 * operands to printCallArgs or printInstArgs. The suffix helpers leave out what is usual for the
 * instruction, such as its default width or rounding, by passing or producing empty text. Numbers
 * become words through small members around the name tables, and those that use known report a
 * number without a word and print the marker. The order of the calls in each overload is the order
 * of the suffixes in the text.
 */
#include "hsail_asm/disasm.h"
#include "hsail_asm/names.h"

// An instruction: its opcode, the suffixes of its format, and its operands.
namespace HSAIL_ASM {

// ---- opcodes ----

// Whether the opcode's text names a type.
static bool hasType(const Inst& inst) {
  // These opcodes print no type, whatever number the type field holds. Just typeSuffix asks; the
  // overloads that call type2str directly write the type for any opcode.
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
      return false;
    default:
      return true;
  }
}

// The format counts too: a call opcode in another format is printed with the ordinary operand
// list.
static bool isCall(const Inst& inst) { return InstBr(inst) && inst.opcode() == BRIG_OPCODE_CALL; }

// ---- numbers as HSAIL's words ----

SRef Disassembler::atomicOperation2str(BrigAtomicOperation value) {
  // The qualified name reaches the free function. Without it this member would be found first and
  // would call itself.
  return known(HSAIL_ASM::atomicOperation2str(value), "AtomicOperation", value);
}
SRef Disassembler::cmpOp2str(BrigCompareOperation value) {
  return known(compareOperation2str(value), "CompareOperation", value);
}
SRef Disassembler::imageGeometry2str(BrigImageGeometry value) {
  return known(HSAIL_ASM::imageGeometry2str(value), "Geom", value);
}
SRef Disassembler::memoryOrder2str(BrigMemoryOrder value) {
  return known(HSAIL_ASM::memoryOrder2str(value), "MemoryOrder", value);
}
SRef Disassembler::pack2str(BrigPack value) { return known(HSAIL_ASM::pack2str(value), "Packing", value); }
SRef Disassembler::seg2str(BrigSegment value) { return known(segment2str(value), "Segment", value); }
SRef Disassembler::type2str(BrigTypeX value) { return known(typeX2str(value), "Type", value); }
SRef Disassembler::width2str(BrigWidth value) { return known(HSAIL_ASM::width2str(value), "width", value); }
SRef Disassembler::round2str(BrigRound value) {
  // No rounding is a valid state, so it gives empty text and no report.
  return value == BRIG_ROUND_NONE ? SRef() : known(HSAIL_ASM::round2str(value), "round aluModifiers", value);
}

// An unknown scope or fence is left out like one that isn't named.
SRef Disassembler::memoryScope2str(BrigMemoryScope value) {
  // Doesn't go through known, so nothing is reported here.
  const char* text = HSAIL_ASM::memoryScope2str(value);
  return text ? text : SRef();
}
SRef Disassembler::memoryFence2str(BrigMemoryFence value) {
  const char* text = HSAIL_ASM::memoryFence2str(value);
  // A fence for both is left out too, so its absence in the text doesn't tell it from an unknown
  // one.
  return text && value != BRIG_MEMORY_FENCE_BOTH ? text : SRef();
}

// ---- suffixes ----

void Disassembler::suffix(SRef text) {
  // Empty text writes no underscore either. This is how optional suffixes vanish from the lists
  // given to suffixes.
  if (!text.empty()) outStream_ << '_' << text;
}

void Disassembler::suffixes(std::initializer_list<SRef> texts) {
  for (const SRef text : texts) suffix(text);
}

void Disassembler::typeSuffix(const Inst& inst) {
  if (hasType(inst)) suffix(type2str(inst.type()));
}

void Disassembler::widthSuffix(const Inst& inst, BrigWidth width) {
  // The usual width depends on the instruction, so the same width may be written for one and left
  // out for another.
  if (width != getDefWidth(inst)) suffix(width2str(width));
}

// `usual` is the rounding that the text implies when it names none. A modifier without rounding
// adds nothing even where `usual` is another one, since round2str gives empty text for it.
void Disassembler::roundingSuffixes(AluModifier modifier, BrigRound usual) {
  if (modifier.ftz()) outStream_ << "_ftz";
  if (modifier.round() != usual) suffix(round2str(modifier.round()));
}

// The number of registers in the operand that may be a vector.
void Disassembler::print_v(const Inst& inst) {
  // The vector is operand 0 except in a combine, which has it as its source, operand 1.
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
    // Three registers give "_v3"; five are reported, and the marker stands where the count would.
    if (count < 2 || count > 4) return suffix(invalid("vX register count", count));
    outStream_ << "_v" << count;
  } else if (!operand) {
    // There is no operand to take a kind from, so all bits set are reported instead.
    suffix(invalid("vX operand", ~0u));
  } else if (!OperandReg(operand) && !OperandImmed(operand) && !OperandWavesize(operand)) {
    suffix(invalid("vX operand", operand.kind()));
  }
}

// ---- formats ----

void Disassembler::printSuffixes(const InstBasic& inst) { typeSuffix(inst); }

void Disassembler::printSuffixes(const InstAtomic& inst) {
  suffixes({atomicOperation2str(inst.atomicOperation()), seg2str(inst.segment()),
            memoryOrder2str(inst.memoryOrder()), memoryScope2str(inst.memoryScope()), type2str(inst.type())});
}

void Disassembler::printSuffixes(const InstAtomicImage& inst) {
  suffixes({atomicOperation2str(inst.atomicOperation()), imageGeometry2str(inst.geometry()),
            type2str(inst.type()), type2str(inst.imageType()), type2str(inst.coordType())});
}

void Disassembler::printSuffixes(const InstBar& inst) {
  widthSuffix(inst, inst.width());
  suffixes({memoryOrder2str(inst.memoryOrder()), memoryScope2str(inst.memoryScope()),
            memoryFence2str(inst.memoryFence())});
  // Asks hasType first, because barrier and sync, among others, name no type.
  typeSuffix(inst);
}

void Disassembler::printSuffixes(const InstBr& inst) {
  widthSuffix(inst, inst.width());
  typeSuffix(inst);
}

void Disassembler::printSuffixes(const InstCmp& inst) {
  suffix(cmpOp2str(inst.compare()));
  // The usual rounding depends on the opcode and the type.
  roundingSuffixes(inst.modifier(), getDefRounding(inst.opcode(), inst.type()));
  suffixes({pack2str(inst.pack()), type2str(inst.type()), type2str(inst.sourceType())});
}

void Disassembler::printSuffixes(const InstCvt& inst) {
  // For a conversion the usual rounding follows from both types, the source type first.
  roundingSuffixes(inst.modifier(), getDefRoundingForCvt(inst.sourceType(), inst.type()));
  suffixes({type2str(inst.type()), type2str(inst.sourceType())});
}

void Disassembler::printSuffixes(const InstImage& inst) {
  print_v(inst);
  suffixes({imageGeometry2str(inst.geometry()), type2str(inst.type()), type2str(inst.imageType()),
            type2str(inst.coordType())});
}

void Disassembler::printSuffixes(const InstLane& inst) {
  widthSuffix(inst, inst.width());
  suffixes({type2str(inst.type()), type2str(inst.sourceType())});
}

// The parts have a fixed order: a load of two registers in class 3 gets "_v2", the width if it is
// unusual, the segment, "_aligned" if set, "_equiv(3)" and the type.
void Disassembler::printSuffixes(const InstMem& inst) {
  print_v(inst);
  widthSuffix(inst, inst.width());
  suffix(seg2str(inst.segment()));
  if (inst.modifier().aligned()) outStream_ << "_aligned";
  // Class 0 is the default and isn't written.
  if (inst.equivClass() != 0) outStream_ << "_equiv(" << inst.equivClass() << ')';
  suffix(type2str(inst.type()));
}

void Disassembler::printSuffixes(const InstAddr& inst) {
  // Relies on the numbers of these opcodes forming one unbroken range. Their text names no
  // segment.
  const bool isVendors = inst.opcode() >= BRIG_OPCODE_QRNMADU && inst.opcode() <= BRIG_OPCODE_QRNAPPEND;
  if (!isVendors) suffix(seg2str(inst.segment()));
  suffix(type2str(inst.type()));
}

void Disassembler::printSuffixes(const InstMod& inst) {
  roundingSuffixes(inst.modifier(), getDefRounding(inst.opcode(), inst.type()));
  suffix(pack2str(inst.pack()));
  typeSuffix(inst);
}

void Disassembler::printSuffixes(const InstSeg& inst) {
  suffixes({seg2str(inst.segment()), type2str(inst.type()), type2str(inst.sourceType())});
}

void Disassembler::printSuffixes(const InstSourceType& inst) {
  print_v(inst);
  suffixes({type2str(inst.type()), type2str(inst.sourceType())});
}

// ---- instructions ----

// The line of an instruction. The end of a code block has none.
void Disassembler::printInstFmt(const Inst& inst) {
  // printBody still counts this instruction and steps over it; it just leaves no line.
  if (inst.opcode() == BRIG_OPCODE_CODEBLOCKEND) return;
  indent();
  // The offset stands in a comment, so it doesn't become part of the instruction.
  if (formatOptions_ & showInstOffsets) outStream_ << "/* I@" << inst.brigOffset() << " */\t";
  printInst(inst);
  outStream_ << '\n';
}

void Disassembler::printInst(const Inst& inst) {
  bool isKnown = inst.kind() == 0;  // an instruction of no format is only a semicolon
  // `item` has the type of its format, which is what selects the overload of printSuffixes. If no
  // format matches, the function isn't called and isKnown keeps its first value.
  dispatchByItemKind_gen(inst, [&](const auto& item) {
    isKnown = true;
    // An unknown opcode shows the marker, and the suffixes and operands still follow.
    outStream_ << known(opcode2str(item.opcode()), "Opcode", item.opcode());
    printSuffixes(item);
    if (isCall(item))
      printCallArgs(item);
    else
      printInstArgs(item);
  });
  if (!isKnown) unsupported("Instruction Format", inst.kind(), inst);
  outStream_ << ';';
}

void Disassembler::printInstArgs(const Inst& inst) {
  // The first reference of 0 ends the list: references 8, 16, 0 print two operands, and whatever
  // stands behind the 0 is not looked at.
  for (unsigned i = 0; i < Inst::kOperands && inst.operandRef(i) != 0; ++i) {
    outStream_ << (i == 0 ? "\t" : ", ");
    printOperand(inst, i);
  }
}

// The function, the outputs if there are any, the inputs, and the functions that an indirect call may reach.
void Disassembler::printCallArgs(const Inst& call) {
  outStream_ << '\t';
  printOperand(call, 1);
  // The text puts the function, operand 1, before the outputs, operand 0. Unlike in printInstArgs,
  // a reference of 0 is skipped and doesn't end the list, so a call without outputs still shows
  // its inputs.
  for (const unsigned i : {0, 2, 3}) {
    if (call.operandRef(i) == 0) continue;
    // An empty output list is left out, while an empty input list is printed. The operand is
    // tested first, so that a reference leading nowhere isn't taken for an empty list.
    if (i == 0 && call.operand(i) && OperandArgumentList(call.operand(i)).elements().size() == 0) continue;
    outStream_ << ' ';
    printOperand(call, i);
  }
}

}  // namespace HSAIL_ASM
