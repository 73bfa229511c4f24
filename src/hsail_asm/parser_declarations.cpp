/*
 * Reads one declaration from the scanner and records it through the builder as a directive, which
 * it returns. The prefix is taken first by parseDeclPrefix and handed to parseDecl, which reads
 * segment, type and name, adds the directive and then lets the dimension and the initial value
 * complete it. The later steps meet only in the directive: each loads its modifier, changes it and
 * stores it again, so their order matters. Errors go to syntaxError(), which does not return, so
 * the code behind a check may rely on it.
 */
#include "hsail_asm/literals.h"
#include "hsail_asm/parser.h"

// Declarations of variables, images and samplers with their initial values.
namespace HSAIL_ASM {

// Takes the words in any order and stops at the first token that is none of them, which stays
// current for the caller. Each kind may stand once. A missing alignment or linkage leaves its
// optional empty, so parseDecl can tell it from one that was written.
Parser::DeclPrefix Parser::parseDeclPrefix() {
  DeclPrefix prefix;
  for (;;) {
    switch (scanner_.tokenKind()) {
      case EWordAlign:
        if (prefix.alignment) scanner_.syntaxError("only one align modificator is allowed");
        scanner_.scan();
        prefix.alignment = readAlignment();
        break;
      case ELinkageWord:
        if (prefix.linkage) scanner_.syntaxError("only one attribute is allowed");
        // The value belongs to the current token, so it is read before scan() replaces that token.
        prefix.linkage = static_cast<BrigLinkage>(scanner_.tokenValue());
        scanner_.scan();
        break;
      case EWordConst:
        if (prefix.isConst) scanner_.syntaxError("only one const modificator is allowed");
        prefix.isConst = true;
        scanner_.scan();
        break;
      default:
        return prefix;
    }
  }
}

// Reads into 16 bits and checks the bound here, because the result has only 8: 256 would turn into
// 0 in the cast. The position is kept from before the number, since the scanner has moved past it
// by the time of the check.
uint8_t Parser::readAlignment() {
  const SourceInfo where = scanner_.tokenLoc();
  const auto alignment = readIntValue<uint16_t, ConvertIfPositiveInt>(scanner_);
  if (alignment > 0xFF) scanner_.syntaxError("value is out of bounds", where);
  return static_cast<uint8_t>(alignment);
}

// The type glued to the current word ("global_u32"); steps over both.
BrigTypeX Parser::readTypeSuffix() {
  if (scanner_.scanModifier() != EModDataType) scanner_.throwTokenExpected(EModDataType, "type");
  const auto type = static_cast<BrigTypeX>(scanner_.tokenValue());
  scanner_.scan();
  return type;
}

// Stops behind the last part that it finds, so the caller takes whatever ends the declaration. An
// argument gets no initial value: an equals sign behind it stays unread.
DirectiveVariable Parser::parseDecl(Place place, const DeclPrefix& prefix) {
  const SourceInfo where = scanner_.tokenLoc();
  scanner_.require(ESegmentWord);
  // The segment has to be taken here, as readTypeSuffix replaces the token that carries it.
  const auto segment = static_cast<BrigSegment>(scanner_.tokenValue());
  const BrigTypeX type = readTypeSuffix();
  const SRef name = takeText(place == Place::TopLevel ? EGlobalName : ELocalName);
  const DirectiveVariable variable = addVariable(name, segment, type, where);
  if (prefix.alignment) variable.align(*prefix.alignment);
  SymbolModifier modifier = variable.modifier();
  modifier.isConst(prefix.isConst);
  if (prefix.linkage) modifier.linkage(*prefix.linkage);
  // Asks the modifier, not the prefix, so the linkage counts even if no word for it was written.
  // An extern variable is thus a declaration in any place, and an argument is one with any
  // linkage.
  modifier.isDeclaration(place == Place::Argument || modifier.linkage() == BRIG_LINKAGE_EXTERN);
  // Has to be stored before the dimension is read: parseDimension loads the modifier again and
  // looks at its linkage. The copy held here is out of date from then on.
  variable.modifier(modifier);

  if (scanner_.accept(EOpenBracket)) parseDimension(variable);
  if (place != Place::Argument && scanner_.accept(EEqualsSign)) parseInitializer(variable);
  return variable;
}

DirectiveVariable Parser::addVariable(SRef name, BrigSegment segment, BrigTypeX type,
                                      const SourceInfo& where) {
  if (type == BRIG_TYPE_SAMP) return builder_.addSampler(name, segment, &where);
  if (type != BRIG_TYPE_ROIMG && type != BRIG_TYPE_RWIMG)
    return builder_.addVariable(name, segment, type, &where);
  // addImage takes no type, so which of the two image types it is has to be set afterwards.
  const DirectiveVariable image = builder_.addImage(name, segment, &where);
  image.type(type);
  return image;
}

// An open dimension ("[]") is that of the definition elsewhere, of the initial values or of the call's
// argument.
void Parser::parseDimension(const DirectiveVariable& variable) {
  SymbolModifier modifier = variable.modifier();
  modifier.isArray(true);
  // "[]" stores no dimension, and the array counts as flexible unless it is extern. "[8]" stores
  // 8; zero is refused, because the number has to be positive.
  if (scanner_.tokenKind() == ECloseBracket)
    modifier.isFlexArray(modifier.linkage() != BRIG_LINKAGE_EXTERN);
  else
    variable.dim(readIntValue<uint32_t, ConvertIfPositiveInt>(scanner_));
  variable.modifier(modifier);
  scanner_.expect(ECloseBracket);
}

// Runs behind the equals sign and after parseDimension, whose results decide the form: an array
// has braces round its values, a single variable has none. Samplers and images read their own
// braces.
void Parser::parseInitializer(const DirectiveVariable& variable) {
  SymbolModifier modifier = variable.modifier();
  const BrigTypeX type = variable.type();
  // The initializer of a sampler or an image counts as one element.
  uint64_t length = 1;
  if (type == BRIG_TYPE_SAMP) {
    variable.init(parseSamplerInitializer());
  } else if (type == BRIG_TYPE_ROIMG || type == BRIG_TYPE_RWIMG) {
    variable.init(parseImageInitializer());
  } else {
    const SourceInfo where = scanner_.tokenLoc();
    if (modifier.isArray()) scanner_.expect(EOpenBrace);
    // An open dimension is still 0 here and so sets no limit. The cast loses nothing of a written
    // one, as parseDimension reads 32 bits.
    const Directive init = parseVariableInitializer(type, static_cast<uint32_t>(variable.dim()), where);
    if (modifier.isArray()) scanner_.expect(ECloseBrace);
    variable.init(init);
    // The handle is empty if the directive is of another kind, which tells labels from values.
    const DirectiveLabelInit labels = init;
    length = labels ? labels.labelCount() : DirectiveVariableInit(init).elementCount();
  }
  // The length is known now, so the array is no longer flexible. "[] = {1, 2, 3}" gets the
  // dimension 3, while "[4] = {1, 2}" keeps its 4.
  modifier.isFlexArray(false);
  variable.modifier(modifier);
  if (modifier.isArray() && variable.dim() == 0) variable.dim(length);
}

// A list of values or of labels; `count` is the declared length, 0 for any. Values may be fewer.
Directive Parser::parseVariableInitializer(BrigTypeX type, uint32_t count, const SourceInfo& where) {
  if (scanner_.tokenKind() == ELabelName) {
    if (!builder_.inBody())
      scanner_.syntaxError("label initializers can be placed only inside func/kernel body definition");
    const DirectiveLabelInit labels = builder_.createLabelInit(&where);
    parseLabelList(labels, count);
    return labels;
  }
  const DirectiveVariableInit init = builder_.createVariableInitializer(type, &where);
  ArbitraryData bytes;
  // parseValueList fills the bytes and returns the number of elements, so it has to run before the
  // data is handed over.
  init.elementCount(parseValueList(scanner_, type, bytes, count));
  init.data({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  return init;
}

// Unlike values, labels have to match a declared length exactly. With a length of 2, a third label
// fails before it is appended and a single one fails after the loop; with 0 neither check can
// fire.
void Parser::parseLabelList(const DirectiveLabelInit& list, uint32_t count) {
  do {
    if (count != 0 && list.labelCount() == count) scanner_.syntaxError("Too many elements");
    const SourceInfo where = scanner_.tokenLoc();
    builder_.appendLabelRef(list, takeText(ELabelName), &where);
  } while (scanner_.accept(EComma));
  if (list.labelCount() < count) scanner_.syntaxError("more labels expected");
}

DirectiveImageInit Parser::parseImageInitializer() {
  const SourceInfo where = scanner_.tokenLoc();
  const DirectiveImageInit image = builder_.createImageInitializer(&where);
  scanner_.expect(EOpenBrace);
  // Empty braces are allowed and leave the properties as the builder made them.
  if (scanner_.accept(ECloseBrace)) return image;
  do {
    parseImageProperty(image);
  } while (scanner_.accept(EComma));
  scanner_.expect(ECloseBrace);
  return image;
}

void Parser::parseImageProperty(const DirectiveImageInit& image) {
  const SourceInfo where = scanner_.tokenLoc();
  const ETokens property = scanner_.tokenKind();
  scanner_.scan();
  // The equals sign is checked but stays current, because scanImageFormat and scanImageOrder start
  // from it to scan the next word. The sizes step over it in readSize.
  scanner_.require(EEqualsSign);
  // Zero stands for a size that is not set yet. It can't be confused with a written size, since
  // only positive numbers are accepted.
  const auto readSize = [this](uint32_t known, const char* repeated) {
    scanner_.scan();
    if (known != 0) scanner_.syntaxError(repeated);
    return readIntValue<uint32_t, ConvertIfPositiveInt>(scanner_);
  };
  switch (property) {
    case EWordWidth:
      // Returns at once, as reading the number has already moved past it. Format and order go on
      // to the scan() at the end, which steps over their word.
      return image.width(readSize(image.width(), "Width already set"));
    case EWordHeight:
      return image.height(readSize(image.height(), "Height already set"));
    case EWordDepth:
      return image.depth(readSize(image.depth(), "Depth already set"));
    case EWordFormat:
      if (image.format() != BRIG_FORMAT_UNKNOWN) scanner_.syntaxError("Format already set");
      image.format(scanner_.scanImageFormat());
      break;
    case EWordOrder:
      if (image.order() != BRIG_ORDER_UNKNOWN) scanner_.syntaxError("Order already set");
      image.order(scanner_.scanImageOrder());
      break;
    default:
      scanner_.syntaxError("Invalid image property name", where);
  }
  scanner_.scan();
}

namespace {

struct SamplerProperty {
  ETokens name;
  ETokens value;
  const char* missing;
};
// The order is fixed: the index of a row is also the index of its value in
// parseSamplerInitializer, which reads the values back by the numbers 0 to 4.
constexpr SamplerProperty kSamplerProperties[] = {
    {EWordBoundaryU, EBoundaryModeWord, "boundaryU value missing"},
    {EWordBoundaryV, EBoundaryModeWord, "boundaryV value missing"},
    {EWordBoundaryW, EBoundaryModeWord, "boundaryW value missing"},
    {EWordCoord, ECoordModeWord, "coord value missing"},
    {EWordFilter, EFilterModeWord, "filter value missing"},
};
constexpr unsigned kSamplerPropertyCount = std::size(kSamplerProperties);

}  // namespace

// Gathers the values first and fills the directive only when every property has been given exactly
// once, in whatever order.
DirectiveSamplerInit Parser::parseSamplerInitializer() {
  const SourceInfo start = scanner_.tokenLoc();
  const DirectiveSamplerInit sampler = builder_.createSamplerInitializer(&start);
  // Optional, because 0 is a proper value: a coord of 0 means unnormalized.
  std::optional<int> values[kSamplerPropertyCount];
  scanner_.expect(EOpenBrace);
  do {
    const SourceInfo where = scanner_.tokenLoc();
    const ETokens name = scanner_.tokenKind();
    scanner_.scan();
    scanner_.expect(EEqualsSign);
    unsigned i = 0;
    while (i < kSamplerPropertyCount && kSamplerProperties[i].name != name) ++i;
    if (i == kSamplerPropertyCount) scanner_.syntaxError("Invalid sampler object property name", where);
    if (values[i]) scanner_.syntaxError("Duplicate sampler property");
    scanner_.require(kSamplerProperties[i].value);
    values[i] = scanner_.tokenValue();
    scanner_.scan();
  } while (scanner_.accept(EComma));
  scanner_.expect(ECloseBrace);
  // Reports the first gap in the order of the table: if only coord and filter are given, the
  // message is about boundaryU.
  for (unsigned i = 0; i < kSamplerPropertyCount; ++i)
    if (!values[i]) scanner_.syntaxError(kSamplerProperties[i].missing);

  sampler.boundaryU(static_cast<BrigSamplerBoundaryMode>(*values[0]));
  sampler.boundaryV(static_cast<BrigSamplerBoundaryMode>(*values[1]));
  sampler.boundaryW(static_cast<BrigSamplerBoundaryMode>(*values[2]));
  SamplerModifier modifier;
  modifier.isUnnormalized(*values[3] == 0);
  modifier.filter(static_cast<BrigSamplerFilter>(*values[4]));
  sampler.modifier(modifier);
  return sampler;
}

}  // namespace HSAIL_ASM
