// Operands: a register's prefix and number, indices in brackets, then a write mask, or a swizzle and
// modifiers.
#include "ilc/kivil/operand_parser.h"

#include <algorithm>
#include <unordered_map>

#include "support/text.h"

namespace ilc::kivil {
namespace {

// Turns the text at a shared cursor into Destination and Source values. A destination takes its
// result modifiers first, then its register and a write mask; a source takes its register first,
// then swizzles and modifiers in any order. Both use readRegister(), which hands brackets to
// readIndex(), and that calls source() again when a register serves as an index, down to the depth
// set here. Each step leaves the cursor behind what it used, so their order is the grammar. The
// caller has to set hasGenericIo before the operands that it concerns.
constexpr int kMaxIndexDepth = 4;

// Built at the first call and kept. The keys are in lower case, so readRegister() has to lower a
// name before it looks it up.
const std::unordered_map<std::string, RegisterFile>& registerFiles() {
  static const std::unordered_map<std::string, RegisterFile> all = [] {
    std::unordered_map<std::string, RegisterFile> files;
// A prefix that begins with "!" can't be written in a text and gets no entry. As emplace() keeps
// what is there, the earlier row wins where two files share a prefix.
#define REGISTERS(number, name, pixelPrefix, prefix, traits)                               \
  if (*pixelPrefix != '!') files.emplace(kcl::lowerCase(pixelPrefix), RegisterFile::name); \
  if (*prefix != '!') files.emplace(kcl::lowerCase(prefix), RegisterFile::name);
#include "ilc/kivil/registers.def"
#undef REGISTERS
    // More spellings for files of the table. Coming last, they can't displace a prefix that a row
    // has set.
    files.emplace("vpos", RegisterFile::Position);
    files.emplace("vtid", RegisterFile::ThreadInGroupFlat);
    files.emplace("vatid", RegisterFile::ThreadFlat);
    files.emplace("vtgroupid", RegisterFile::ThreadGroupFlat);
    files.emplace("vtblockid", RegisterFile::ThreadGroupFlat);
    return files;
  }();
  return all;
}

// No text here begins with another one, so the order of the rows doesn't matter to
// findResultModifier(). The values are the indices of the tables with which
// textOfResultModifiers() writes them.
constexpr ResultModifier kResultModifiers[] = {{"_x2", &Destination::shift, 1},
                                               {"_x4", &Destination::shift, 2},
                                               {"_x8", &Destination::shift, 3},
                                               {"_d2", &Destination::shift, 4},
                                               {"_d4", &Destination::shift, 5},
                                               {"_d8", &Destination::shift, 6},
                                               {"_rte", &Destination::rounding, 1},
                                               {"_rtp", &Destination::rounding, 2},
                                               {"_rtn", &Destination::rounding, 3},
                                               {"_rtz", &Destination::rounding, 4},
                                               {"_fall", &Destination::flush, 1},
                                               {"_fout", &Destination::flush, 2},
                                               {"_fin", &Destination::flush, 3},
                                               {"_fnone", &Destination::flush, 4},
                                               {"_sat", nullptr, 0}};

bool isColor(char letter) { return std::string_view("rgbaRGBA").find(letter) != std::string_view::npos; }

}  // namespace

int componentOf(char letter) {
  // Each run of four letters names the channels in order, so the remainder is the component: "g"
  // stands at 5 and gives 1, "A" at 15 and gives 3.
  constexpr std::string_view kLetters = "xyzwrgbaXYZWRGBA";
  const size_t position = kLetters.find(letter);
  return position == kLetters.npos ? -1 : static_cast<int>(position % 4);
}

void ResultModifier::applyTo(Destination& destination) const {
  destination.hasModifiers = true;
  // Modifiers that share a field replace each other: after "_x2_x4", the shift is 2, which means
  // "_x4".
  if (field)
    destination.*field = value;
  else
    destination.saturate = true;
}

const ResultModifier* findResultModifier(std::string_view text) {
  for (const ResultModifier& each : kResultModifiers) {
    const std::string_view expected = each.text;
    // Only the beginning is compared, so the text may go on with more modifiers or the register.
    // substr() copes with a text that is shorter than the row's.
    if (kcl::equalsIgnoringCase(text.substr(0, expected.size()), expected)) return &each;
  }
  return nullptr;
}

// A register's name, number and indices.
void OperandParser::readRegister(Operand& operand, int depth) {
  cursor_.skipBlanks();
  const std::string_view word = cursor_.word();
  // A name ends at its number or at the first modifier, which belong to the same word: of
  // "r12_abs", only "r" is looked up, and the cursor then stands at "12_abs".
  const size_t letters = std::min(word.find_first_of("0123456789_"), word.size());
  const auto found = registerFiles().find(kcl::lowerCase(word.substr(0, letters)));
  if (found == registerFiles().end()) fail();
  cursor_.advance(letters);
  operand.file = found->second;
  if (hasGenericIo && operand.file == RegisterFile::Input) operand.file = RegisterFile::GenericInput;
  if (hasGenericIo && operand.file == RegisterFile::VertexOutput) operand.file = RegisterFile::GenericOutput;
  // One file serves for reading and writing fog, and only the first letter tells them apart. Once
  // set, the flag stays for the whole program.
  if (operand.file == RegisterFile::Fog) readsFog |= word[0] == 'v' || word[0] == 'V';

  const RegisterFileInfo& file = operand.fileInfo();
  const bool hasNumber = isDigit(cursor_.peek());
  if (hasNumber && !file.has(RegisterFileInfo::Unnumbered))
    operand.index.number = static_cast<int32_t>(cursor_.number(0xFFFF, "register number"));
  // A numbered array needs its number before the bracket, and another array must not have one. The
  // number goes to index.number and what the brackets add to index.offset, so neither overwrites
  // the other.
  if (file.has(RegisterFileInfo::Array) && hasNumber == file.has(RegisterFileInfo::Numbered)) {
    cursor_.expect('[');
    readIndex(operand.index, true, depth);
  } else if (file.has(RegisterFileInfo::Array) && operand.file != RegisterFile::ConstBuffer) {
    // Constant buffers are let past this test and go on to the branches below.
    fail();
  } else if (!hasNumber && cursor_.accept('[')) {
    readIndex(operand.index, false, depth);
    operand.hasSecond = cursor_.accept('[');
    if (operand.hasSecond) readIndex(operand.second, false, depth);
  } else if (!hasNumber && !file.has(RegisterFileInfo::Single)) {
    // Only a file with a single register may have neither number nor brackets.
    fail();
  }
}

// The number in an array's index stands in a word of its own, as does that of a register's index.
void OperandParser::readIndex(Index& index, bool isArray, int depth) {
  cursor_.skipBlanks();
  const std::string_view word = cursor_.word();
  bool hasNumber = true;
  // The caller has taken the opening bracket. The cases are tried from the narrowest: "al", then
  // "a" with a digit, then a plain number, and whatever is left must be a register.
  if (kcl::equalsIgnoringCase(word, "al")) {
    cursor_.advance(word.size());
    index.base = Index::Base::Loop;
    hasNumber = cursor_.accept('+');
  } else if (word.size() > 1 && (word[0] == 'a' || word[0] == 'A') && isDigit(word[1])) {
    cursor_.advance(1);
    index.base = Index::Base::Address;
    index.addressRegister = static_cast<uint16_t>(cursor_.number(0xFFFF, "register number"));
    if (cursor_.peek() == '.') {
      // A scratch source lends its swizzle reader, and only the first selection counts: "a0.y"
      // gives component 1.
      Source swizzle;
      readSwizzle(swizzle);
      index.component = swizzle.select[0];
    }
    hasNumber = cursor_.accept('+');
  } else if (!cursor_.isAtLiteral()) {
    // Each register within an index is read one level deeper, so the recursion is bounded whatever
    // the text holds. An operand starts at 0, and a register at level 4 can't have another
    // register as its index.
    if (depth == kMaxIndexDepth) fail("the indices are nested too deep");
    Source base = source(depth + 1);
    // Set only after source() has returned. Set earlier, it would make source() replace the
    // register's selections by all four channels.
    base.hasModifiers = true;
    index.base = Index::Base::Register;
    index.baseRegister = std::make_shared<const Source>(std::move(base));
    hasNumber = cursor_.accept('+');
  }
  index.hasOffset = isArray || index.base == Index::Base::Register;
  // After a base, a number is there only if a "+" was. In "[a0.x+3]", the 3 becomes the offset for
  // an array but the number for other registers; in "[r1.x+4]", the 4 is an offset for both.
  if (hasNumber && index.hasOffset) index.offset = cursor_.number();
  if (hasNumber && !index.hasOffset) index.number = static_cast<int32_t>(cursor_.number(0xFFFF, "index"));
  cursor_.expect(']');
}

Destination OperandParser::destination(Destination destination) {
  while (cursor_.isNext("_")) {
    const ResultModifier* modifier = findResultModifier(cursor_.rest());
    if (!modifier) fail();
    // The search doesn't move the cursor, so this does; otherwise the loop would find the same
    // modifier again.
    cursor_.acceptText(modifier->text);
    modifier->applyTo(destination);
  }
  readRegister(destination, 0);
  // A destination with two indices needs constant ones, since textOf() writes just their two
  // numbers.
  const bool isPlain =
      destination.index.base == Index::Base::None && destination.second.base == Index::Base::None;
  if (destination.hasSecond && !(isPlain && destination.fileInfo().has(RegisterFileInfo::SecondIndex)))
    fail("a destination can't have these indices");
  if (cursor_.isNext(".")) readMask(destination);
  return destination;
}

// Each letter names its channel, and "_", "0" and "1" the next one.
void OperandParser::readMask(Destination& destination) {
  cursor_.advance(1);
  destination.hasModifiers = true;
  // Channels that the mask doesn't name stay unwritten.
  std::fill(destination.write, std::end(destination.write), Destination::Skip);
  const std::string_view mask = cursor_.word();
  if (mask.empty()) fail();
  if (mask.size() > 4) fail("write mask " + std::string(mask) + " is too long");
  int last = -1;
  for (const char letter : mask) {
    const int component = componentOf(letter);
    const bool isOther = letter == '_' || letter == '0' || letter == '1';
    if (component < 0 && !isOther) fail();
    const int channel = isOther ? last + 1 : component;
    // Channels must rise from letter to letter. "x_w" sets channels 0, 1 and 3 and leaves 2
    // skipped; "yx" fails because 0 comes after 1, and "w1" because the "1" would be channel 4.
    if (channel > 3 || channel <= last)
      fail("Error: invalid mask index(" + std::to_string(channel) + ") largest(" + std::to_string(last) +
           ")");
    last = channel;
    destination.write[channel] = letter == '_'   ? Destination::Skip
                                 : letter == '0' ? Destination::Zero
                                 : letter == '1' ? Destination::One
                                                 : Destination::Value;
  }
  cursor_.advance(mask.size());
}

Source OperandParser::source(int depth) {
  Source source;
  readRegister(source, depth);
  // This holds only for an operand without anything behind its register. A swizzle overwrites it,
  // and other modifiers alone bring back all four channels below.
  if (source.fileInfo().has(RegisterFileInfo::Scalar))
    std::fill(source.select, std::end(source.select), Source::X);
  bool hasSwizzle = false;
  while (cursor_.isNext("._")) {
    if (cursor_.peek() == '.') {
      readSwizzle(source);
      hasSwizzle = true;
    } else {
      readSourceModifier(source);
    }
    source.hasModifiers = true;
  }
  // With modifiers, an operand reads all channels unless a swizzle says otherwise.
  if (source.hasModifiers && !hasSwizzle)
    for (uint8_t channel = 0; channel < 4; ++channel) source.select[channel] = channel;
  return source;
}

// Takes at most four letters and leaves the first that doesn't fit to the caller. The last one
// fills the remaining channels: ".xy" becomes x, y, y, y.
void OperandParser::readSwizzle(Source& source) {
  cursor_.advance(1);
  int count = 0;
  bool hasColors = false, hasAxes = false;
  for (; count < 4; ++count, cursor_.advance(1)) {
    const char letter = cursor_.peek();
    const int component = componentOf(letter);
    if (component < 0 && letter != '0' && letter != '1') break;
    // "0" and "1" count as neither kind, so they can stand among axes or colours, while a mixture
    // such as ".xr" is refused.
    hasColors |= component >= 0 && isColor(letter);
    hasAxes |= component >= 0 && !isColor(letter);
    source.select[count] = static_cast<uint8_t>(component >= 0  ? component
                                                : letter == '0' ? Source::Zero
                                                                : Source::One);
  }
  // A swizzle without letters must end here, as the next line reads the selection before `count`.
  if (count == 0 || (hasColors && hasAxes)) fail();
  std::fill(source.select + count, std::end(source.select), source.select[count - 1]);
}

void OperandParser::readSourceModifier(Source& source) {
  if (cursor_.acceptText("_neg(")) return readNegation(source);
  if (cursor_.acceptText("_divcomp(")) return readDivisor(source);
  constexpr struct {
    const char* text;
    bool Source::*field;
  } kFlags[] = {{"_invert", &Source::invert}, {"_bias", &Source::bias},    {"_x2", &Source::timesTwo},
                {"_sign", &Source::sign},     {"_abs", &Source::absolute}, {"_clamp", &Source::clamp}};
  // The only modifier that sets two flags, which is why it isn't a row of the table.
  if (cursor_.acceptText("_bx2")) {
    source.bias = source.timesTwo = true;
    return;
  }
  for (const auto& flag : kFlags)
    if (cursor_.acceptText(flag.text)) {
      source.*flag.field = true;
      return;
    }
  // Whatever isn't known ends the reading, so the loop in source() advances with each round.
  fail();
}

void OperandParser::readNegation(Source& source) {
  for (; cursor_.peek() != ')'; cursor_.advance(1)) {
    const int component = componentOf(cursor_.peek());
    if (component < 0) fail();
    // One bit for each channel: "xz" gives 1 | 4 = 5. Repeated negations add up their channels and
    // don't cancel each other.
    source.negate |= static_cast<uint8_t>(1 << component);
  }
  cursor_.advance(1);
}

void OperandParser::readDivisor(Source& source) {
  constexpr const char* kDivisors[] = {"none", "y", "z", "w", "unknown"};
  // The position is the code that Source keeps, with 0 for no division. A word that isn't listed
  // is left standing, and the bracket expected next then refuses it.
  for (uint8_t i = 0; i < std::size(kDivisors); ++i)
    if (cursor_.acceptText(kDivisors[i])) source.divideBy = i;
  cursor_.expect(')');
}

}  // namespace ilc::kivil
