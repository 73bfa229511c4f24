// Takes token streams apart.
#include "ilc/kivil/statement.h"

#include <cstring>

namespace ilc::kivil {
namespace {

// The control words behind an instruction's first, and what "_ext" adds.
struct ControlWords {
  // In the stream they follow the first word in the order primary, secondary, resource, offsets.
  bool primary = false, secondary = false;  // bits 31 and 30 announce them
  uint8_t extensionBit = 0;                 // 0 when there is no "_ext"
  uint8_t extensionSources = 0;
  bool extensionWord = false;  // the kind of the resource
  bool offsets = false;        // bit 29 announces them
};

// A `Fetch` may have all four words, and "_ext" in bit 28 adds two sources and the resource word;
// `FetchSamples` has the same flag in bit 26 and no offsets.
constexpr ControlWords Bare{}, Standard{true, true}, Import{true}, Fetch{true, true, 28, 2, true, true},
    FetchInfo{true, true, 28, 2, true}, FetchBuffer{true, true, 28, 2, false, true},
    FetchSamples{true, true, 26, 2, true}, Buffer{true, true, 28, 1}, Uav{true, false, 28, 1},
    UavAtomic = Uav;

// Indexed by the number of a `Group`, so modifiers.def must list the groups in the order of the
// enum.
constexpr ControlWords kControlWords[] = {
#define GROUP(name, words, ...) words,
#include "ilc/kivil/modifiers.def"
};

bool isUav(Group group) { return group >= Group::UavLoad && group <= Group::UavAtomic; }

const ControlWords& controlWords(const Statement& statement) {
  return kControlWords[static_cast<int>(info(statement.opcode).group)];
}

// An index register may be indexed itself, and so on. Programs have no use for more than this.
constexpr int kMaxIndexDepth = 4;

// Stays inside this file: `TokenReader::read` catches it and turns it into `fault_` and an empty
// result.
struct Fault {
  const char* reason;
};

// `width` must be below 32, since the shift isn't defined for more. From 0x00550000, 6 bits at 16
// are 0x15.
constexpr uint32_t bits(uint32_t word, int first, int width) { return word >> first & ((1u << width) - 1); }
constexpr uint8_t byteOf(uint32_t word, int first, int width) {
  return static_cast<uint8_t>(bits(word, first, width));
}

}  // namespace

// Reads one statement. Throws a Fault when it can't be one.
class StatementDecoder {
 public:
  StatementDecoder(TokenReader& reader, size_t position, Statement& statement)
      : reader_(reader), start_(position), next_(position), statement_(statement) {}

  // `take` and the readers move `next_`, so the order of the calls is the layout of the stream:
  // first word, control words, operands by the instruction's letters, then the sources that "_ext"
  // adds. Returns where the next statement begins.
  size_t decode() {
    // Callers reuse statements, and the lists below are only appended to.
    statement_ = {};
    statement_.first = take();
    statement_.opcode = static_cast<Opcode>(statement_.first & 0xFFFF);
    const InstructionInfo& instruction = info(statement_.opcode);
    if (!instruction.name) throw Fault{"unknown instruction"};
    readControlWords(instruction.group);
    if (statement_.isImmediateBuffer())
      readValues(take());
    else
      for (const char* operand = instruction.operands; *operand; ++operand) readOperand(*operand);
    readSources(statement_.extensionSources());
    if (statement_.opcode == il_dcl_arena_uav) declareArena(statement_.field(16, 10));
    statement_.tokens = reader_.tokens_ + start_;
    statement_.tokenCount = next_ - start_;
    return next_;
  }

 private:
  // Can't wrap when the start lies in the stream, since `next_` only moves on after a comparison
  // with this.
  size_t left() const { return reader_.count_ - next_; }

  uint32_t take() {
    if (left() == 0) throw Fault{"the stream ends within an instruction"};
    return reader_.tokens_[next_++];
  }

  void readControlWords(Group group) {
    const ControlWords& words = controlWords(statement_);
    // For an atomic on an arena, bit 31 announces no primary word. `isArena` comes last because
    // asking it leaves a mark.
    if (words.primary && statement_.field(31, 1) && !(group == Group::UavAtomic && isArena()))
      statement_.primary = take();
    if (words.secondary && statement_.field(30, 1)) statement_.secondary = take();
    const bool isIndirect = isUav(group) && statement_.primaryField(0, 1);
    if (isIndirect || (words.extensionWord && statement_.isExtended())) statement_.resource = take();
    if (words.offsets && statement_.field(29, 1)) statement_.offsets = take();
  }

  // Of an atomic whose first word announces another.
  bool isArena() {
    const uint32_t uav = statement_.field(16, 10);
    if (!reader_.arenas_[uav]) reader_.others_.set(uav);
    return reader_.arenas_[uav];
  }

  void declareArena(uint32_t uav) {
    // Both sets last as long as the reader. Once a program has been read through without this
    // fault, a second reading in any order takes each atomic the same way.
    if (reader_.others_[uav]) throw Fault{"an arena is declared behind its use"};
    reader_.arenas_.set(uav);
  }

  void readOperand(char kind) {
    switch (kind) {
      case 'D':
        return readDestinations(1);
      case 'S':
        return readSources(1);
      case 'L':
      case 'X':
      case 'W':
        return readValues(1);
      case '#':
        // "#" has its count in the control field, "*" in a word of its own before the values.
        return readValues(statement_.control());
      case '*':
        return readValues(take());
      case 'M':
        return readMacroCall();
      case 'T':
        return readComment();
    }
  }

  void readValues(size_t count) {
    // Compared before anything is added, so that a huge count from the stream neither overflows
    // nor reads past its end.
    if (count > left()) throw Fault{"the stream ends within a list"};
    statement_.values.insert(statement_.values.end(), reader_.tokens_ + next_,
                             reader_.tokens_ + next_ + count);
    next_ += count;
  }

  void readMacroCall() {
    const uint32_t counts = take();
    // 0x00020003 stands for two destinations, then three sources.
    readDestinations(bits(counts, 16, 14));
    readSources(counts & 0xFFFF);
  }

  void readComment() {
    const size_t length = take() & 0xFFFF;
    if (length > left()) throw Fault{"the stream ends within a comment"};
    const char* text = reinterpret_cast<const char*>(reader_.tokens_ + next_);
    // The text ends at its first zero byte or with its words, while `next_` passes them all:
    // "hello" in three words gives 5 characters and moves on by 3.
    statement_.comment = {text, strnlen(text, length * sizeof(uint32_t))};
    next_ += length;
  }

  void readDestinations(size_t count) {
    while (count-- != 0) statement_.destinations.push_back(readDestination());
  }

  void readSources(size_t count) {
    while (count-- != 0) statement_.sources.push_back(readSource(0));
  }

  // The fields that both kinds of operands have.
  uint32_t readHead(Operand& operand, uint32_t& modifiers) {
    operand.position = static_cast<uint32_t>(next_ - start_);
    const uint32_t word = take();
    operand.file = static_cast<RegisterFile>(bits(word, 16, 6));
    operand.hasModifiers = bits(word, 22, 1);
    operand.hasSecond = bits(word, 25, 1);
    if (operand.hasModifiers) modifiers = take();
    operand.index.number = numberOf(word);
    return word;
  }

  static int32_t numberOf(uint32_t word) {
    const bool isNegative =
        bits(word, 16, 6) == static_cast<uint32_t>(RegisterFile::Temp) && bits(word, 27, 1);
    // Only temporaries can have negative numbers: 0xFFFF with bit 27 is -1, otherwise 65535.
    return isNegative ? static_cast<int16_t>(word & 0xFFFF) : static_cast<int32_t>(word & 0xFFFF);
  }

  void readAddress(uint32_t word, Index& index) {
    // Bits 23 and 24 tell how the index is relative: 1 means an address word, 2 a register that
    // `readIndexRegister` reads.
    if (bits(word, 23, 2) != 1) return;
    const uint32_t address = take();
    index.base = bits(address, 16, 1) ? Index::Base::Loop : Index::Base::Address;
    index.component = byteOf(address, 17, 3);
    index.addressRegister = address & 0xFFFF;
  }

  void readIndexRegister(uint32_t word, Index& index, int depth) {
    if (bits(word, 23, 2) == 2) {
      index.base = Index::Base::Register;
      index.baseRegister = std::make_shared<const Source>(readSource(depth + 1));
    }
    index.hasOffset = bits(word, 26, 1);
    if (index.hasOffset) index.offset = take();
  }

  Destination readDestination() {
    Destination result;
    // Two bits a channel, 01 in each: all four are written. For a scalar file the 1 below leaves
    // just the first.
    uint32_t modifiers = 0x55;
    const uint32_t word = readHead(result, modifiers);
    readAddress(word, result.index);
    if (result.hasSecond) {
      if (!result.fileInfo().has(RegisterFileInfo::SecondIndex))
        throw Fault{"a destination of this kind has no second index"};
      // It comes before the index register, other than in a source, where it comes last.
      result.second.number = static_cast<int32_t>(take() & 0xFFFF);
    }
    readIndexRegister(word, result.index, 0);
    if (!result.hasModifiers && result.fileInfo().has(RegisterFileInfo::Scalar)) modifiers = 1;
    for (int channel = 0; channel < 4; ++channel) result.write[channel] = byteOf(modifiers, 2 * channel, 2);
    result.saturate = bits(modifiers, 8, 1);
    result.shift = byteOf(modifiers, 9, 4);
    result.rounding = byteOf(modifiers, 13, 3);
    result.flush = byteOf(modifiers, 16, 3);
    return result;
  }

  Source readSource(int depth) {
    // The operand itself has depth 0, so four nested registers pass and a fifth fails. This bounds
    // the recursion, whose depth the stream decides.
    if (depth > kMaxIndexDepth) throw Fault{"an operand's indices are nested too deep"};
    Source result;
    // Four bits a channel: three for the component, one for the sign. 0x3210 leaves the components
    // in their places; a nibble of 0xB takes component 3, negated.
    uint32_t modifiers = 0x3210;
    const uint32_t word = readHead(result, modifiers);
    readAddress(word, result.index);
    readIndexRegister(word, result.index, depth);
    if (result.hasSecond) readSecondIndex(result.second, depth);
    if (!result.hasModifiers && result.fileInfo().has(RegisterFileInfo::Scalar)) modifiers = 0;
    for (int channel = 0; channel < 4; ++channel) {
      result.select[channel] = byteOf(modifiers, 4 * channel, 3);
      if (bits(modifiers, 4 * channel + 3, 1)) result.negate |= static_cast<uint8_t>(1 << channel);
    }
    result.invert = bits(modifiers, 16, 1);
    result.bias = bits(modifiers, 17, 1);
    result.timesTwo = bits(modifiers, 18, 1);
    result.sign = bits(modifiers, 19, 1);
    result.absolute = bits(modifiers, 20, 1);
    result.divideBy = byteOf(modifiers, 21, 3);
    result.clamp = bits(modifiers, 24, 1);
    return result;
  }

  // A second index has the form of a source, whose modifiers mean nothing here.
  void readSecondIndex(Index& index, int depth) {
    Operand operand;
    uint32_t modifiers;
    const uint32_t word = readHead(operand, modifiers);
    if (operand.hasSecond) throw Fault{"an operand has more than two indices"};
    index = operand.index;
    readAddress(word, index);
    readIndexRegister(word, index, depth);
  }

  TokenReader& reader_;
  const size_t start_;
  size_t next_;
  Statement& statement_;
};

int Statement::extensionSources() const {
  const ControlWords& words = controlWords(*this);
  // Bit 0 belongs to the opcode, so 0 can say that there is no "_ext".
  return words.extensionBit != 0 && first >> words.extensionBit & 1 ? words.extensionSources : 0;
}

bool Statement::isIndirect() const {
  const Group group = info(opcode).group;
  if (isUav(group)) return primaryField(0, 1);
  // Two extension sources mark the fetches, which have this flag in bit 10 and not in bit 0.
  return controlWords(*this).extensionSources == 2 && primaryField(10, 1);
}

namespace {

// Writes one statement, as StatementDecoder reads it.
class StatementEncoder {
 public:
  StatementEncoder(const Statement& statement, std::vector<uint32_t>& tokens)
      : statement_(statement), tokens_(tokens) {}

  void encode() {
    writeControlWords();
    if (statement_.isImmediateBuffer()) return writeOperand('*');
    // Each letter takes the next operand of its kind; sources left over are those of "_ext", which
    // the reader expects at the end.
    for (const char* operand = info(statement_.opcode).operands; *operand; ++operand) writeOperand(*operand);
    while (nextSource_ < statement_.sources.size()) writeOperand('S');
  }

 private:
  void put(uint32_t word) { tokens_.push_back(word); }

  void writeControlWords() {
    const std::optional<uint32_t>& primary = statement_.primary;
    const std::optional<uint32_t>& secondary = statement_.secondary;
    const std::optional<uint32_t>& offsets = statement_.offsets;
    // The flags are added to those that `first` has, so an atomic on an arena keeps bit 31 without
    // a primary word. The resource has no flag here, as `first` or the primary word must already
    // announce it.
    put(statement_.first | primary.has_value() << 31 | secondary.has_value() << 30 |
        offsets.has_value() << 29);
    for (const auto& word : {primary, secondary, statement_.resource, offsets})
      if (word) put(*word);
  }

  void writeOperand(char kind) {
    switch (kind) {
      case 'D':
        return write(statement_.destinations[nextDestination_++]);
      case 'S':
        return write(statement_.sources[nextSource_++]);
      case 'L':
      case 'X':
      case 'W':
        return put(statement_.values[nextValue_++]);
      case '*':
        // The count goes first; for "#" it is already in the control field, which must match the
        // number of values.
        put(static_cast<uint32_t>(statement_.values.size() - nextValue_));
        [[fallthrough]];
      case '#':
        while (nextValue_ < statement_.values.size()) put(statement_.values[nextValue_++]);
        return;
      case 'M':
        return writeMacroCall();
      case 'T':
        return writeComment();
    }
  }

  void writeMacroCall() {
    put(static_cast<uint32_t>(statement_.sources.size() | statement_.destinations.size() << 16));
    for (const Destination& destination : statement_.destinations) write(destination);
    while (nextSource_ < statement_.sources.size()) writeOperand('S');
  }

  void writeComment() {
    // The division and the 1 leave room for at least one zero byte: 3 characters take one word, 4
    // take two. `resize` fills with zeros what the text doesn't cover.
    const size_t length = statement_.comment.size() / sizeof(uint32_t) + 1;
    put(static_cast<uint32_t>(length));
    tokens_.resize(tokens_.size() + length);
    std::memcpy(&tokens_[tokens_.size() - length], statement_.comment.data(), statement_.comment.size());
  }

  static uint32_t head(const Operand& operand, const Index& index) {
    const bool isNegative = index.number < 0;
    const int relation = index.base == Index::Base::None ? 0 : index.base == Index::Base::Register ? 2 : 1;
    // -1 becomes 0xFFFF with bit 27, as `numberOf` reads it. The index is a parameter of its own
    // because a second index is written with the same file.
    return (index.number & 0xFFFF) | static_cast<uint32_t>(operand.file) << 16 | relation << 23 |
           index.hasOffset << 26 | isNegative << 27;
  }

  void writeAddress(const Index& index) {
    if (index.base == Index::Base::Loop) put(1 << 16);
    if (index.base == Index::Base::Address) put(index.addressRegister | index.component << 17);
  }

  void writeIndexRegister(const Index& index) {
    if (index.baseRegister) write(*index.baseRegister);
    if (index.hasOffset) put(index.offset);
  }

  void write(const Destination& operand) {
    put(head(operand, operand.index) | operand.hasModifiers << 22 | operand.hasSecond << 25);
    if (operand.hasModifiers) {
      uint32_t modifiers =
          operand.saturate << 8 | operand.shift << 9 | operand.rounding << 13 | operand.flush << 16;
      for (int channel = 0; channel < 4; ++channel) modifiers |= operand.write[channel] << 2 * channel;
      put(modifiers);
    }
    writeAddress(operand.index);
    if (operand.hasSecond) put(operand.second.number);
    writeIndexRegister(operand.index);
  }

  void write(const Source& operand) {
    put(head(operand, operand.index) | operand.hasModifiers << 22 | operand.hasSecond << 25);
    if (operand.hasModifiers) {
      uint32_t modifiers = operand.invert << 16 | operand.bias << 17 | operand.timesTwo << 18 |
                           operand.sign << 19 | operand.absolute << 20 | operand.divideBy << 21 |
                           operand.clamp << 24;
      for (int channel = 0; channel < 4; ++channel)
        modifiers |= (operand.select[channel] | (operand.negate >> channel & 1) << 3) << 4 * channel;
      put(modifiers);
    }
    writeAddress(operand.index);
    writeIndexRegister(operand.index);
    if (!operand.hasSecond) return;
    // This word has neither the modifier bit nor the bit for another index, which
    // `readSecondIndex` would refuse.
    put(head(operand, operand.second));
    writeAddress(operand.second);
    writeIndexRegister(operand.second);
  }

  const Statement& statement_;
  std::vector<uint32_t>& tokens_;
  size_t nextDestination_ = 0, nextSource_ = 0, nextValue_ = 0;
};

}  // namespace

void write(const Statement& statement, std::vector<uint32_t>& tokens) {
  StatementEncoder(statement, tokens).encode();
}

// Gives the position behind the statement. After a fault the statement may be half filled, and
// `fault_` says why until the next call.
std::optional<size_t> TokenReader::read(size_t position, Statement& statement) {
  fault_ = nullptr;
  try {
    return StatementDecoder(*this, position, statement).decode();
  } catch (const Fault& fault) {
    fault_ = fault.reason;
    return {};
  }
}

std::optional<size_t> TokenReader::findProgram() {
  Statement statement;
  size_t position = 0;
  for (int openMacros = 0; position < count_;) {
    const uint32_t opcode = tokens_[position] & 0xFFFF;
    // Stops at the program's opening word without reading it. Inside a macro's definition, any
    // statement is passed: a comment, "mdef", "add" and "mend" bring the count to 0, 1, 1 and 0.
    if (openMacros == 0 && opcode != il_comment && opcode != il_mdef) break;
    openMacros += (opcode == il_mdef) - (opcode == il_mend);
    const std::optional<size_t> next = read(position, statement);
    if (!next) return {};
    position = *next;
  }
  // Needs the opening word and the version; `version` and the start of the outline rely on both.
  if (count_ - position >= 2) return position;
  fault_ = "the stream has no version word";
  return {};
}

}  // namespace ilc::kivil
