/*
 * Turns statements into directives through the builder, while blocks append their items straight
 * to a section of the container. The method for a whole statement starts with its keyword as the
 * current token and ends behind the semicolon. Control values and signature arguments are not
 * gathered first: for each one growItem widens the directive, a counter is raised and the new slot
 * is filled. This works only while the directive is the last item of its section, so nothing else
 * may be added there in between. One setting outlives its statement: parseExtension raises a flag
 * that parseInst looks at.
 */
#include "hsail_asm/literals.h"
#include "hsail_asm/names.h"
#include "hsail_asm/parser.h"

// Directives other than declarations: comments, pragmas, extensions, control directives, source positions,
// data blocks, signatures and lists of jump targets.
namespace HSAIL_ASM {

// Makes room in the item that is being read, which is the last of its section.
void Parser::growItem(const ItemBase& item, uint32_t size, const char* overflowMessage) const {
  // The size is that of the whole item after growing, not the increase, and it is checked before
  // the section is touched.
  if (size > BrigSectionImpl::kLargestItem) scanner_.syntaxError(overflowMessage);
  item.section()->growItem(item.brigOffset(), size);
}

void Parser::storeComments() {
  if (scanner_.comments().empty()) return;
  for (const std::string& text : scanner_.comments()) builder_.addComment(text);
  // Without this the next call would store the same comments again.
  scanner_.comments().clear();
}

void Parser::parsePragma() {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.scan();
  const std::string text = scanner_.readString();
  scanner_.expect(ESemicolon);
  // Added only after the semicolon, so a statement that fails leaves no directive behind.
  builder_.addDirective<DirectivePragma>(&where).name(text);
}

void Parser::parseExtension() {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.scan();
  const std::string name = scanner_.readString();
  scanner_.expect(ESemicolon);
  builder_.addExtension(name, &where);
  // Nothing here lowers the flag, so it holds for the instructions that follow. Only this exact
  // name raises it; other extensions are merely recorded.
  if (name == "kiv:qrn") qrnExtensionEnabled_ = true;
}

// The values are optional. Each becomes an operand of its own, a number as an immediate and
// WAVESIZE as a special operand, and the directive refers to it by its offset.
void Parser::parseControl() {
  const SourceInfo start = scanner_.tokenLoc();
  const auto directive = builder_.addDirective<DirectiveControl>(&start);
  directive.control(static_cast<BrigControlDirective>(scanner_.tokenValue()));
  directive.type(BRIG_TYPE_U32);
  scanner_.scan();
  if (scanner_.accept(ESemicolon)) return;
  do {
    const uint16_t count = directive.valueCount();
    // The basic size has room for one value already: the first value needs no growth, and with 2
    // values present the item becomes kSize + 8 bytes, which makes room for a third.
    growItem(directive, DirectiveControl::kSize + 4 * count, "too many control values");
    const SourceInfo where = scanner_.tokenLoc();
    Operand value;
    if (scanner_.accept(EWordWavesize)) {
      value = builder_.createWaveSz(BRIG_TYPE_U32, &where);
    } else {
      const OperandImmed number = builder_.createImmed(&where);
      setImmed(number, readIntValue<uint32_t, ConvertIfNonNegativeInt>(scanner_), BRIG_TYPE_U32);
      value = number;
    }
    // The variable still has the old number, which is the index of the new slot.
    directive.valueCount(count + 1);
    directive.values().ref(count, value.brigOffset());
  } while (scanner_.accept(EComma));
  scanner_.expect(ESemicolon);
}

void Parser::parseFileDecl() {
  const SourceInfo where = scanner_.tokenLoc();
  const auto directive = builder_.addDirective<DirectiveFile>(&where);
  scanner_.scan();
  directive.fileid(readIntValue<uint32_t, ConvertIfPositiveInt>(scanner_));
  directive.filename(scanner_.readString());
  scanner_.expect(ESemicolon);
}

void Parser::parseLocation() {
  const SourceInfo where = scanner_.tokenLoc();
  // A sign is not counted as an integer, so a signed number ends the list and fails at the
  // semicolon.
  const auto isInteger = [this] {
    const ETokens kind = scanner_.tokenKind();
    return kind == EDecimalInteger || kind == EOctalInteger || kind == EHexInteger;
  };
  scanner_.scan();
  const auto fileid = readIntValue<uint32_t, ConvertIfPositiveInt>(scanner_);
  const auto line = readIntValue<uint32_t, ConvertIfPositiveInt>(scanner_);
  uint32_t column = 0;
  uint32_t options = 0;
  if (isInteger()) {
    // A written column is positive, which leaves 0 free to mean that there is none.
    column = readIntValue<uint32_t, ConvertIfPositiveInt>(scanner_);
    if (isInteger()) options = readIntValue<uint32_t, ConvertIfNonNegativeInt>(scanner_);
  }
  scanner_.expect(ESemicolon);
  const auto directive = builder_.addDirective<DirectiveLoc>(&where);
  directive.fileid(fileid);
  directive.line(line);
  directive.column(column);
  // The options are not stored: they are read just so that a written 0 is accepted.
  if (options != 0) scanner_.syntaxError("only 0 is currently supported for options");
}

// "section;" means nothing.
void Parser::parseDebug() {
  scanner_.scan();
  scanner_.expect(ESemicolon);
}

void Parser::parseBlock() {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EWordBlock);
  const std::string name = scanner_.readString();
  if (name != "rti" && name != "debug") scanner_.syntaxError("unsupported block name");
  BrigSectionImpl& section =
      *container().sectionById(name == "rti" ? BRIG_SECTION_DIRECTIVE : BRIG_SECTION_DEBUG);
  const auto start = container().appendTo<BlockStart>(section, &where);
  start.name(name);
  // Records how many instructions there are so far, which ties the block to its place in the code.
  start.code(container().insts().size());
  // Only the closing word ends the loop. Any token that starts no item is an error, the end of the
  // text included, so an unclosed block can't keep it running.
  while (scanner_.tokenKind() != EWordEndBlock) {
    if (scanner_.tokenKind() == EWordBlockNumeric)
      parseBlockNumeric(section);
    else if (scanner_.tokenKind() == EWordBlockString)
      parseBlockString(section);
    else
      scanner_.syntaxError("unexpected token inside block");
  }
  // The end item gets the position of the closing word, which has to be kept before scan() leaves
  // it.
  const SourceInfo end = scanner_.tokenLoc();
  container().appendTo<BlockEnd>(section, &end);
  scanner_.scan();
  scanner_.expect(ESemicolon);
}

void Parser::parseBlockNumeric(BrigSectionImpl& section) {
  const SourceInfo where = scanner_.tokenLoc();
  const auto block = container().appendTo<BlockNumeric>(section, &where);
  if (scanner_.scanModifier() != EModDataType) scanner_.throwTokenExpected(EModDataType);
  const auto type = static_cast<BrigTypeX>(scanner_.tokenValue());
  if (isOpaqueType(type)) scanner_.syntaxError("invalid blocknumeric type");
  // Nothing may be glued on behind the type. readTypeSuffix has no such check, as it steps on at
  // once.
  if (scanner_.scanModifier() != EModNone) scanner_.throwTokenExpected(EModNone);
  scanner_.scan();
  ArbitraryData bytes;
  block.type(type);
  // The 0 lets the list have any number of values. The bytes are complete only after this call, so
  // the data is stored behind it.
  block.elementCount(parseValueList(scanner_, type, bytes, 0));
  block.data({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  scanner_.expect(ESemicolon);
}

void Parser::parseBlockString(BrigSectionImpl& section) {
  const SourceInfo where = scanner_.tokenLoc();
  const auto block = container().appendTo<BlockString>(section, &where);
  scanner_.scan();
  block.string(scanner_.readString());
  scanner_.expect(ESemicolon);
}

void Parser::parseSignature() {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EWordSignature);
  const DirectiveSignature signature = builder_.declSignature(takeText(EGlobalName), &where);
  if (scanner_.tokenKind() == EOpenParen) {
    // Whether this list has outputs shows only when a second one follows, so it is read as outputs
    // for now.
    parseSigArgs(signature, Output);
    if (scanner_.tokenKind() == EOpenParen) {
      parseSigArgs(signature, Input);
    } else {  // a single list has the inputs
      // The records stay where they are and only the counts change: two records read as outputs
      // become 2 inputs and 0 outputs. The inputs have to be set first, or the number would be
      // lost.
      signature.inArgCount(signature.outArgCount());
      signature.outArgCount(0);
    }
  }
  scanner_.expect(ESemicolon);
}

void Parser::parseSigArgs(const DirectiveSignature& signature, ArgKind kind) {
  scanner_.expect(EOpenParen);
  // An empty pair still counts as a list, so "()" in front of a second list says that there are no
  // outputs.
  if (scanner_.accept(ECloseParen)) return;
  do {
    parseSigArg(signature, kind);
  } while (scanner_.accept(EComma));
  scanner_.expect(ECloseParen);
}

// Adds a record behind those that the signature has. Only type, alignment and shape count.
void Parser::parseSigArg(const DirectiveSignature& signature, ArgKind kind) {
  const DeclPrefix prefix = parseDeclPrefix();
  scanner_.require(ESegmentWord);
  if (scanner_.tokenValue() != BRIG_SEGMENT_ARG)
    scanner_.syntaxError("only arg segment allowed in signature declaration");
  const BrigTypeX type = readTypeSuffix();
  // A name may be written, but it is not kept.
  scanner_.accept(ELocalName);
  SymbolModifier modifier;
  modifier.isDeclaration(true);
  uint64_t dim = 0;
  if (scanner_.accept(EOpenBracket)) {
    modifier.isArray(true);
    modifier.isFlexArray(scanner_.tokenKind() == ECloseBracket);
    if (!modifier.isFlexArray()) dim = readIntValue<uint64_t, ConvertIfPositiveInt>(scanner_);
    scanner_.expect(ECloseBracket);
  }

  // This is also the index of the new record, so it is taken before a counter rises. With 2
  // records the item grows to hold 3.
  const unsigned count = signature.args().size();  // a new signature has room for one
  growItem(signature, DirectiveSignature::kSize + DirectiveSignatureArgument::kSize * count,
           "too many signature arguments");
  // Only the two counters tell outputs from inputs in the one array of records. All outputs
  // therefore have to be added before the first input, as parseSignature does.
  if (kind == Output)
    signature.outArgCount(signature.outArgCount() + 1);
  else
    signature.inArgCount(signature.inArgCount() + 1);
  const DirectiveSignatureArgument argument = signature.args()[count];
  argument.type(type);
  // A 0 stands for an alignment that was not given.
  argument.align(prefix.alignment.value_or(0));
  argument.modifier(modifier);
  argument.dim(dim);
}

void Parser::parseLabelTargets() {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.expect(EWordLabelTargets);
  const SRef name = takeText(ELocalName);
  scanner_.expect(EEqualsSign);
  scanner_.expect(EOpenBrace);
  const DirectiveLabelTargets targets = builder_.createLabelTargets(name, &where);
  // At least one label is needed, as the first is read without a look for the closing brace.
  do {
    const SourceInfo labelAt = scanner_.tokenLoc();
    builder_.appendLabelRef(targets, takeText(ELabelName), &labelAt);
  } while (scanner_.accept(EComma));
  scanner_.expect(ECloseBrace);
  scanner_.expect(ESemicolon);
}

}  // namespace HSAIL_ASM
