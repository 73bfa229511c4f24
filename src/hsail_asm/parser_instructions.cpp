#include "hsail_asm/literals.h"
#include "hsail_asm/names.h"
#include "hsail_asm/parser.h"

// Instruction statements: a mnemonic, its operands and a semicolon.
namespace HSAIL_ASM {

Inst Parser::parseInst() {
  const SourceInfo where = scanner_.tokenLoc();
  const bool takesVector = scanner_.tokenKind() == EMnemonicVx;
  unsigned vectorSize = 1;
  const Inst inst = parseMnemo(scanner_, builder_, &vectorSize);
  inst.annotate(where);
  scanner_.scan();
  if (inst.opcode() == BRIG_OPCODE_CALL)
    parseCallOperands(inst);
  else if (inst.opcode() != BRIG_OPCODE_NOP)
    parseOperands(inst);
  scanner_.expect(ESemicolon);
  if (takesVector) checkVectorOperand(inst, vectorSize, where);
  if (inst.opcode() >= BRIG_OPCODE_QRNMADU && !qrnExtensionEnabled_)
    scanner_.syntaxError("Qrn extension isn't enabled");
  return inst;
}

// The operand that a vector suffix speaks of must have as many registers.
void Parser::checkVectorOperand(const Inst& inst, unsigned vectorSize, const SourceInfo& mnemonic) const {
  const bool isCombine = inst.opcode() == BRIG_OPCODE_COMBINE;
  const bool isExpand = inst.opcode() == BRIG_OPCODE_EXPAND;
  if ((isCombine || isExpand) && vectorSize != 2 && vectorSize != 4)
    scanner_.syntaxError("Expected v2 or v4 modifier", mnemonic);
  const Operand operand = inst.operand(isCombine ? 1 : 0);
  const OperandRegVector vector = operand;
  if ((vector ? vector.regCount() : 1) == vectorSize) return;
  const SourceInfo* known = operand.srcInfo();
  const SourceInfo where = known ? *known : scanner_.tokenLoc();
  if (vectorSize == 1) scanner_.syntaxError("Unexpected vector operand", where);
  scanner_.syntaxError("Expected a " + std::to_string(vectorSize) + "-element vector operand", where);
}

void Parser::parseOperands(const Inst& inst) {
  if (scanner_.tokenKind() == ESemicolon) return;
  for (unsigned slot = 0; slot < Inst::kOperands; ++slot) {
    builder_.setOperand(inst, slot, parseOperand(inst, slot));
    if (!scanner_.accept(EComma)) return;
  }
}

Operand Parser::parseOperand(const Inst& inst, unsigned slot) {
  const SourceInfo where = scanner_.tokenLoc();
  switch (scanner_.tokenKind()) {
    case ERegisterName:
      return parseOperandReg();
    case EOpenParen:
      return parseOperandRegVector();
    case EOpenBracket:
      return parseOperandInBraces();
    case ELabelName:
      return parseLabelOperand();
    case EGlobalName:
    case ELocalName:
      return builder_.createDirectiveRef(takeText(), &where);
    case EWordWavesize:
      scanner_.scan();
      return builder_.createWaveSz(getImmOperandType(inst, slot, builder_.getMachineType()), &where);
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
    case EPackedPrefix: {
      const OperandImmed immediate = builder_.createImmed(&where);
      readImmediate(scanner_, immediate, getImmOperandType(inst, slot, builder_.getMachineType()));
      return immediate;
    }
    default:
      scanner_.syntaxError("unexpected operand");
  }
}

OperandReg Parser::parseOperandReg() {
  const SourceInfo where = scanner_.tokenLoc();
  return builder_.createOperandReg(takeText(), &where);
}

OperandRegVector Parser::parseOperandRegVector() {
  constexpr unsigned kMaxRegisters = 4;
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EOpenParen);
  std::vector<SRef> names;
  names.reserve(kMaxRegisters);
  do {
    scanner_.require(ERegisterName, "register");
    names.push_back(takeText());
  } while (names.size() < kMaxRegisters && scanner_.accept(EComma));
  const OperandRegVector vector = builder_.createOperandRegVec(names, &where);
  scanner_.expect(ECloseParen);
  return vector;
}

// [@label], [&name], [&name][address] or [address], an address being a register, a number or a register with
// a number.
Operand Parser::parseOperandInBraces() {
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
    if (!scanner_.accept(EOpenBracket)) return builder_.createRef(symbol, {}, 0, &where);
  }
  SRef base;
  if (scanner_.tokenKind() == ERegisterName) base = takeText();
  const int64_t offset = base.empty() ? readAbsoluteAddress() : readOffset();
  scanner_.expect(ECloseBracket);
  return builder_.createRef(symbol, base, offset, &where);
}

int64_t Parser::readAbsoluteAddress() {
  switch (scanner_.tokenKind()) {
    case EDecimalInteger:
    case EOctalInteger:
    case EHexInteger:
      return readIntValue<int64_t, StaticCastConvert>(scanner_);
    default:
      scanner_.syntaxError("Register or offset expected");
  }
}

// "+n", "-n" or nothing.
int64_t Parser::readOffset() {
  if (scanner_.accept(EPlusSign))
    return static_cast<int64_t>(readIntValue<uint64_t, StaticCastConvert>(scanner_));
  if (!scanner_.accept(EMinusSign)) return 0;
  const SourceInfo where = scanner_.tokenLoc();
  const auto magnitude = readIntValue<uint64_t, StaticCastConvert>(scanner_);
  if (magnitude > uint64_t(1) << 63) scanner_.syntaxError("value is out of bounds", where);
  return static_cast<int64_t>(-magnitude);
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
  scanner_.require(EGlobalName);
  return builder_.createSigRef(takeText(), &where);
}

// target [(outputs)] (inputs) [its possible functions or their signature]
void Parser::parseCallOperands(const Inst& call) {
  enum Slot { kOutputs, kTarget, kInputs, kCandidates };
  const bool isIndirect = scanner_.tokenKind() == ERegisterName;
  if (isIndirect)
    builder_.setOperand(call, kTarget, parseOperandReg());
  else if (scanner_.tokenKind() == EGlobalName)
    builder_.setOperand(call, kTarget, parseFunctionRef());
  else
    scanner_.syntaxError("invalid call target");

  if (scanner_.tokenKind() != EOpenParen) scanner_.syntaxError("missing call argument list");
  const OperandArgumentList first = parseActualParamList();
  if (scanner_.tokenKind() == EOpenParen) {
    builder_.setOperand(call, kOutputs, first);
    builder_.setOperand(call, kInputs, parseActualParamList());
  } else {
    builder_.setOperand(call, kOutputs, builder_.createArgList());
    builder_.setOperand(call, kInputs, first);
  }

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
  while (!scanner_.accept(ECloseParen)) {
    if (scanner_.tokenKind() != ELocalName) scanner_.syntaxError("unexpected argument");
    const SourceInfo argumentAt = scanner_.tokenLoc();
    const DirectiveVariable argument = builder_.findSymbol(takeText());
    if (!argument) scanner_.syntaxError("Symbol not found", argumentAt);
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
    const DirectiveFunction function = builder_.findSymbol(takeText());
    if (!function) scanner_.syntaxError("function not found");
    if (!builder_.appendElement(list, function)) scanner_.syntaxError("OperandFunctionList overflow");
  } while (scanner_.accept(EComma));
  scanner_.expect(ECloseBracket);
  return list;
}

}  // namespace HSAIL_ASM
