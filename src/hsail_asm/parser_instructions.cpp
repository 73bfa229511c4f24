/*
 * Reads one statement at a time and returns the instruction that it added. parseInst has the
 * mnemonic parsers turn the suffixes into an instruction; parseInstRest then steps to the
 * operands, lets the method from getOperandParser fill the slots and takes the semicolon. An
 * instruction thus exists before its operands, and the operand code may ask it for what the
 * suffixes said, such as the segment. The size of a vector suffix travels beside the instruction
 * and is compared with the operand once that is set.
 */
#include "hsail_asm/literals.h"
#include "hsail_asm/names.h"
#include "hsail_asm/parser.h"

// Instruction statements: a mnemonic, its operands and a semicolon.
namespace HSAIL_ASM {

Inst Parser::parseInst() {
  // Kept because the token is gone after the mnemonic is read, while the extension check at the
  // end still needs the opcode.
  const auto opcode = static_cast<BrigOpcode>(scanner_.tokenValue());
  Inst inst;
  if (scanner_.tokenKind() == EMnemonic) {
    const SourceInfo where = scanner_.tokenLoc();
    inst = parseMnemo(scanner_, builder_);
    parseInstRest(inst, where);
  } else if (opcode == BRIG_OPCODE_COMBINE || opcode == BRIG_OPCODE_EXPAND) {
    // The vector is a source of combine, in slot 1, but the result of expand, in slot 0.
    inst = parseInstCombineExpand(opcode == BRIG_OPCODE_COMBINE ? 1 : 0);
  } else {
    inst = parseInstLdSt();
  }
  // The opcodes from BRIG_OPCODE_QRNMADU upwards need the extension, so other opcodes must not be
  // numbered above it. The flag comes from parseExtension, so the extension has to be declared
  // earlier in the text.
  if (opcode >= BRIG_OPCODE_QRNMADU && !qrnExtensionEnabled_)
    scanner_.syntaxError("Qrn extension isn't enabled");
  return inst;
}

Inst Parser::parseInstLdSt() {
  const SourceInfo where = scanner_.tokenLoc();
  unsigned vectorSize = 1;
  const Inst inst = parseMnemoMem(scanner_, builder_, &vectorSize);
  parseInstRest(inst, where);
  // Slot 0 is filled by parseInstRest, so the check can't come earlier.
  checkVxIsValid(vectorSize, inst.operand(0));
  return inst;
}

Inst Parser::parseInstCombineExpand(unsigned vectorSlot) {
  const SourceInfo where = scanner_.tokenLoc();
  unsigned vectorSize = 1;
  const Inst inst = parseMnemoSourceType(scanner_, builder_, &vectorSize);
  parseInstRest(inst, where);
  // Without a suffix the size is still 1 and fails here too, as does v3. The error points at the
  // mnemonic, because the scanner is already behind the semicolon.
  if (vectorSize != 2 && vectorSize != 4) scanner_.syntaxError("Expected v2 or v4 modifier", where);
  checkVxIsValid(vectorSize, inst.operand(vectorSlot));
  return inst;
}

// What follows the suffixes of a mnemonic.
void Parser::parseInstRest(const Inst& inst, const SourceInfo& mnemonic) {
  inst.annotate(mnemonic);
  // The scanner still stands at the end of the suffixes; this step brings the first operand or the
  // semicolon.
  scanner_.scan();
  (this->*getOperandParser(inst.opcode()))(inst);
  scanner_.expect(ESemicolon);
}

// The operand that a vector suffix speaks of must have as many registers.
void Parser::checkVxIsValid(unsigned vectorSize, const Operand& operand) const {
  const OperandRegVector vector = operand;
  // An operand that is no register vector counts as one register. With v2, "($s0, $s1)" has 2 and
  // passes, while "$s0" has 1 and fails.
  if ((vector ? vector.regCount() : 1) == vectorSize) return;
  const SourceInfo* known = operand.srcInfo();
  // An operand without a recorded position is reported where the scanner stands now.
  const SourceInfo where = known ? *known : scanner_.tokenLoc();
  if (vectorSize == 1) scanner_.syntaxError("Unexpected vector operand", where);
  scanner_.syntaxError("Expected a " + std::to_string(vectorSize) + "-element vector operand", where);
}

// A call needs a parser of its own, because no commas part its operands and their order in the
// text is not that of the slots.
Parser::OperandParser Parser::getOperandParser(BrigOpcode opcode) {
  if (opcode == BRIG_OPCODE_NOP) return &Parser::parseNoOperands;
  return opcode == BRIG_OPCODE_CALL ? &Parser::parseCallOperands : &Parser::parseOperands;
}

void Parser::parseOperands(const Inst& inst) {
  if (scanner_.tokenKind() == ESemicolon) return;
  // Operands fill the slots from 0 in the order of the text. One more than there are slots stays
  // unread and fails at the semicolon that parseInstRest expects.
  for (unsigned slot = 0; slot < Inst::kOperands; ++slot) {
    builder_.setOperand(inst, slot, parseOperandGeneric(inst, slot));
    if (!scanner_.accept(EComma)) return;
  }
}

// The first token alone decides the kind of operand. It is still current when the chosen method
// starts, so that method can note its position and read it.
Operand Parser::parseOperandGeneric(const Inst& inst, unsigned slot) {
  // Worked out only when asked for, since registers, labels and names need no type. It depends on
  // the instruction, the slot and the machine type.
  const auto constantType = [&] { return getImmOperandType(inst, slot, builder_.getMachineType()); };
  switch (scanner_.tokenKind()) {
    case ERegisterName:
      return parseOperandReg();
    case EOpenParen:
      return parseOperandRegVector();
    case EOpenBracket:
      return parseOperandInBraces(inst);
    case ELabelName:
      return parseLabelOperand();
    case EGlobalName:
    case ELocalName:
      return parseOperandRef();
    case EWordWavesize: {
      const SourceInfo where = scanner_.tokenLoc();
      scanner_.scan();
      return builder_.createWaveSz(constantType(), &where);
    }
    case EPlusSign:
    case EMinusSign:
    case EDecimalInteger:
    case EOctalInteger:
    case EHexInteger:
    case EHalfBits:
    case ESingleBits:
    case EDoubleBits:
    case EHalfDecimalFloat:
    case ESingleDecimalFloat:
    case EDoubleDecimalFloat:
    case EHalfHexFloat:
    case ESingleHexFloat:
    case EDoubleHexFloat:
    case EPackedPrefix:
      return parseConstantGeneric(constantType());
    default:
      // No return is needed behind this call, because it does not come back.
      scanner_.syntaxError("unexpected operand");
  }
}

OperandImmed Parser::parseConstantGeneric(BrigTypeX type) {
  const SourceInfo where = scanner_.tokenLoc();
  const OperandImmed immediate = builder_.createImmed(&where);
  ReadAndSetImmediate(scanner_, immediate, type);
  return immediate;
}

OperandRef Parser::parseOperandRef() {
  const SourceInfo where = scanner_.tokenLoc();
  return builder_.createDirectiveRef(takeText(), &where);
}

OperandReg Parser::parseOperandReg() {
  const SourceInfo where = scanner_.tokenLoc();
  return builder_.createOperandReg(takeText(), &where);
}

OperandRegVector Parser::parseOperandRegVector() {
  constexpr unsigned kMaxRegisters = 4;
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EOpenParen);
  SRef names[kMaxRegisters];
  unsigned count = 0;
  do {
    // The bound is tested before the comma is taken. After four registers a further comma stays
    // current and fails as a missing parenthesis, so the array can't overrun.
    names[count++] = takeText(ERegisterName, "register");
  } while (count < kMaxRegisters && scanner_.accept(EComma));
  const OperandRegVector vector = builder_.createOperandRegVec(names, count, &where);
  scanner_.expect(ECloseParen);
  return vector;
}

// [@label], [&name], [&name][address] or [address], an address being a register, a number or a register with
// a number.
Operand Parser::parseOperandInBraces(const Inst& inst) {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EOpenBracket);
  if (scanner_.tokenKind() == ECloseBracket) scanner_.syntaxError("Invalid operand");
  if (scanner_.tokenKind() == ELabelName) {
    const OperandLabelRef label = parseLabelOperand();
    scanner_.expect(ECloseBracket);
    return label;
  }
  SRef symbol;
  if (scanner_.tokenKind() == EGlobalName || scanner_.tokenKind() == ELocalName) {
    symbol = takeText();
    scanner_.expect(ECloseBracket);
    // Without a second bracket the symbol is the whole operand, with no register and an offset of
    // 0.
    if (!scanner_.accept(EOpenBracket)) return builder_.createRef(symbol, {}, 0, &where);
  }
  SRef reg;
  int64_t offset = 0;
  // Kept for the range check, when the scanner has already passed the address.
  const SourceInfo addressAt = scanner_.tokenLoc();
  parseAddress(reg, offset);
  // The segment is read from the instruction, so the mnemonic parser has to have stored it by now.
  const BrigSegment segment = getSegment(inst);
  const bool isNarrow = segment != BRIG_SEGMENT_NONE &&
                        getSegAddrSize(segment, builder_.getMachineType() == BRIG_TYPE_B64) == 32;
  // With 32-bit addresses the offset may go from -4294967295 to 4294967295, so 4294967296 is
  // refused. The limit is widened to 64 bits before the minus sign applies; in 32 unsigned bits
  // the negation would give 1.
  if (isNarrow && (offset > UINT32_MAX || offset < -int64_t{UINT32_MAX}))
    scanner_.syntaxError("The offset is too large for addresses of 32 bits", addressAt);
  scanner_.expect(ECloseBracket);
  return builder_.createRef(symbol, reg, offset, &where);
}

// Addresses wrap around, so any offset of their size may be added or subtracted.
void Parser::parseAddress(SRef& reg, int64_t& offset) {
  switch (scanner_.tokenKind()) {
    case ERegisterName:
      // The offset is read as unsigned to cover all 64 bits, and a minus is done by unsigned
      // subtraction, which wraps without overflow: "- 1" gives 2^64 - 1, which is -1 as a signed
      // number.
      reg = takeText();
      if (scanner_.accept(EPlusSign))
        offset = static_cast<int64_t>(readIntValue<uint64_t, StaticCastConvert>(scanner_));
      else if (scanner_.accept(EMinusSign))
        offset = static_cast<int64_t>(0 - readIntValue<uint64_t, StaticCastConvert>(scanner_));
      return;
    case EDecimalInteger:
    case EOctalInteger:
    case EHexInteger:
      // A number without a register takes no sign: a leading minus ends in the default case.
      offset = readIntValue<int64_t, StaticCastConvert>(scanner_);
      return;
    default:
      scanner_.syntaxError("Register or offset expected");
  }
}

OperandLabelRef Parser::parseLabelOperand() {
  const SourceInfo where = scanner_.tokenLoc();
  return builder_.createLabelRef(takeText(), &where);
}

OperandFunctionRef Parser::parseFunctionRef() {
  const SourceInfo where = scanner_.tokenLoc();
  return builder_.createFuncRef(takeText(), &where);
}

OperandSignatureRef Parser::parseSigRef() {
  const SourceInfo where = scanner_.tokenLoc();
  return builder_.createSigRef(takeText(EGlobalName), &where);
}

// target [(outputs)] (inputs) [its possible functions or their signature]
void Parser::parseCallOperands(const Inst& call) {
  // The values are the slots of the operands. Their order differs from the text, where the target
  // comes first.
  enum Slot { kOutputs, kTarget, kInputs, kCandidates };
  const bool isIndirect = scanner_.tokenKind() == ERegisterName;
  if (isIndirect)
    builder_.setOperand(call, kTarget, parseOperandReg());
  else if (scanner_.tokenKind() == EGlobalName)
    builder_.setOperand(call, kTarget, parseFunctionRef());
  else
    scanner_.syntaxError("invalid call target");

  if (scanner_.tokenKind() != EOpenParen) scanner_.syntaxError("missing call argument list");
  // Read before its role is known: it has the outputs if a second list follows, otherwise the
  // inputs.
  const OperandArgumentList first = parseActualParamList();
  if (scanner_.tokenKind() == EOpenParen) {
    builder_.setOperand(call, kOutputs, first);
    builder_.setOperand(call, kInputs, parseActualParamList());
  } else {
    // The slot is filled even if there are no outputs, so the inputs keep their own slot.
    builder_.setOperand(call, kOutputs, builder_.createArgList());
    builder_.setOperand(call, kInputs, first);
  }

  // Only a call through a register may name candidates. Behind a direct call they stay unread and
  // fail at the semicolon.
  if (!isIndirect || scanner_.tokenKind() == ESemicolon) return;
  if (scanner_.tokenKind() == EOpenBracket)
    builder_.setOperand(call, kCandidates, parseFunctionList());
  else
    builder_.setOperand(call, kCandidates, parseSigRef());
}

// The commas between arguments may be left out.
OperandArgumentList Parser::parseActualParamList() {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EOpenParen);
  const OperandArgumentList list = builder_.createArgList(&where);
  // Any token but a local name or the closing parenthesis is an error, so an unclosed list ends
  // the loop as well.
  while (!scanner_.accept(ECloseParen)) {
    if (scanner_.tokenKind() != ELocalName) scanner_.syntaxError("unexpected argument");
    const SourceInfo argumentAt = scanner_.tokenLoc();
    // The name is looked up at once, so the argument has to be declared before the call. The
    // handle is also empty if the name belongs to something that is no variable.
    const DirectiveVariable argument = builder_.findSymbol(takeText());
    if (!argument) scanner_.syntaxError("Symbol not found", argumentAt);
    // A false result means that the list can take no more elements.
    if (!builder_.appendElement(list, argument))
      scanner_.syntaxError("OperandArgumentList overflow", argumentAt);
    scanner_.accept(EComma);
  }
  return list;
}

OperandFunctionList Parser::parseFunctionList() {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EOpenBracket);
  const OperandFunctionList list = builder_.createFuncList(&where);
  do {
    // As with arguments, the function has to be known already. Here the commas are needed, and so
    // is at least one name.
    const DirectiveFunction function = builder_.findSymbol(takeText());
    if (!function) scanner_.syntaxError("function not found");
    if (!builder_.appendElement(list, function)) scanner_.syntaxError("OperandFunctionList overflow");
  } while (scanner_.accept(EComma));
  scanner_.expect(ECloseBracket);
  return list;
}

}  // namespace HSAIL_ASM
