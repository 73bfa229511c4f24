// A statement of a token stream with its operands as values, and the one reader of token streams.
#pragma once
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "ilc/kivil/instructions.h"
#include "ilc/kivil/registers.h"

namespace ilc::kivil {

struct Source;

// One index of an operand: number + offset + what it is relative to. The offset counts in arrays only;
// elsewhere streams have it for a register's index.
struct Index {
  enum class Base : uint8_t { None, Loop, Address, Register };

  int32_t number = 0;  // for an array (RegisterFileInfo::Array) its own number, not part of the index
  uint32_t offset = 0;
  bool hasOffset = false;
  Base base = Base::None;
  uint8_t component = 0;  // of the address register
  uint16_t addressRegister = 0;
  std::shared_ptr<const Source> baseRegister;  // for Base::Register
};

struct Operand {
  RegisterFile file = RegisterFile::Temp;
  bool hasModifiers = false;  // a word of modifiers stands in the stream, maybe one that changes nothing
  bool hasSecond = false;
  Index index;
  Index second;
  uint32_t position = 0;  // of the operand's first word in the statement's tokens

  int32_t number() const { return index.number; }
  const RegisterFileInfo& fileInfo() const { return info(file); }
  bool holdsIntegers() const { return file == RegisterFile::BoolConst || file == RegisterFile::IntConst; }
};

// The modifiers work in the order in which they stand here.
struct Source : Operand {
  // Whether the index stands in words of its own, and the register number names an array.
  bool isArray() const {
    return file == RegisterFile::ConstBuffer ? !hasSecond : fileInfo().has(RegisterFileInfo::Array);
  }

  enum Select : uint8_t { X, Y, Z, W, Zero, One };  // streams may hold 6 and 7, which mean nothing

  uint8_t select[4] = {X, Y, Z, W};
  bool invert = false;  // 1 - value
  bool bias = false;    // value - 0.5
  bool timesTwo = false;
  bool sign = false;     // -1, 0 or 1
  uint8_t divideBy = 0;  // 1 to 3: by the component y, z or w; 4: by an unknown one
  bool absolute = false;
  uint8_t negate = 0;  // a bit for each channel, x lowest
  bool clamp = false;
};

struct Destination : Operand {
  bool isArray() const {
    if (file == RegisterFile::GenericOutput) return index.base != Index::Base::None;
    return fileInfo().has(RegisterFileInfo::Array);
  }

  enum Write : uint8_t { Skip, Value, Zero, One };

  uint8_t write[4] = {Value, Value, Value, Value};
  bool saturate = false;
  uint8_t shift = 0;     // 1 to 3: times 2, 4, 8; 4 to 6: divided by 2, 4, 8
  uint8_t rounding = 0;  // 1 to 4: to nearest even, up, down, to zero
  uint8_t flush = 0;     // 1 to 4: of denormals everywhere, in results, in sources, nowhere
};

struct Statement {
  Opcode opcode = il_none;
  uint32_t first = 0;                          // the instruction's first word, with its control field
  std::optional<uint32_t> primary, secondary;  // words of modifiers
  std::optional<uint32_t> resource;  // what an access with "_ext" or "_indirect" says of its resource
  std::optional<uint32_t> offsets;   // of a texture access: x, y, z in bytes, with one fraction bit
  std::vector<Destination> destinations;
  std::vector<Source> sources;
  std::vector<uint32_t> values;  // labels, sizes, literals, the data of an immediate constant buffer
  std::string_view comment;

  const uint32_t* tokens = nullptr;  // where the statement stands in its stream
  size_t tokenCount = 0;

  uint32_t field(int bit, int width) const { return first >> bit & ((1u << width) - 1); }
  uint32_t control() const { return field(16, 14); }
  uint32_t primaryField(int bit, int width) const { return primary.value_or(0) >> bit & ((1u << width) - 1); }
  // More sources than the instruction's row tells: an index of the resource, or two for a sampler as well.
  bool isExtended() const { return extensionSources() != 0; }
  int extensionSources() const;
  // The resource is named by an index, and the words tell what it is.
  bool isIndirect() const;
  // The immediate form of "dcl_cb": the values are the buffer.
  bool isImmediateBuffer() const { return opcode == il_dcl_cb && first >> 31; }
};

// Why a statement can't be translated: a field holds a value without a meaning. Null when all is well.
// The disassembler shows such statements, so that reading one is no fault.
const char* findInvalidField(const Statement& statement);

// Appends the statement's words to a stream. Bits that announce words are set as far as these are there.
void write(const Statement& statement, std::vector<uint32_t>& tokens);

// Reads the statements of a stream, in any order. Nothing outside the given words is read, and whatever is
// announced in there is compared with what is there.
class TokenReader {
 public:
  TokenReader(const uint32_t* tokens, size_t count) : tokens_(tokens), count_(count) {}

  // Reads the statement at `position` and gives the position behind it; none when the stream ends within it,
  // or it is no instruction: then `fault` says so.
  std::optional<size_t> read(size_t position, Statement& statement);
  const char* fault() const { return fault_; }

  // Where the language word stands, behind leading comments and macro definitions. The version word follows,
  // and then the program's first instruction.
  std::optional<size_t> findProgram();

  size_t size() const { return count_; }
  const uint32_t* tokens() const { return tokens_; }

 private:
  friend class StatementDecoder;

  const uint32_t* tokens_;
  size_t count_;
  const char* fault_ = nullptr;
  // Atomics on UAVs that are declared as arenas have no word of modifiers. These were, and those were read as
  // others.
  std::bitset<1024> arenas_, others_;
};

// The version word of a program.
struct Version {
  enum Stage : uint8_t { Vertex, Pixel, Geometry, Compute, Hull, Domain };

  uint8_t minor, major, stage;  // a stage above 5 is none
  bool mp, rt;                  // carried from the text; nothing here depends on them

  explicit Version(uint32_t word)
      : minor(word & 0xFF),
        major(word >> 8 & 0xFF),
        stage(word >> 16 & 0xFF),
        mp(word >> 24 & 1),
        rt(word >> 25 & 1) {}
};

}  // namespace ilc::kivil
