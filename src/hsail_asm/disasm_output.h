#pragma once
#include <cstdint>
#include <cstring>
#include <ostream>
#include <type_traits>

#include "hsail_asm/values.h"

// Text on its way to a stream, and the texts of BRIG's values.
namespace HSAIL_ASM {

// Collects pieces of text for a stream. Numbers look the same whatever locale the host has set.
class TextOutput {
 public:
  // A few bytes of BRIG can repeat a long string over and over. No sound program's text is longer than this;
  // one that is ends in std::length_error.
  static constexpr uint64_t kLongestText = uint64_t(1) << 29;

  TextOutput() = default;
  explicit TextOutput(std::ostream& stream) : stream_(&stream) {}

  // Starts a new text. What wasn't flushed is forgotten.
  void open(std::ostream& stream) {
    stream_ = &stream;
    used_ = 0;
    written_ = 0;
  }
  // Text reaches the stream at the latest now.
  void flush();

  TextOutput& operator<<(SRef text) {
    if (text.size() > kCapacity - used_) return writeLong(text);
    if (!text.empty()) std::memcpy(buffer_ + used_, text.data(), text.size());
    used_ += text.size();
    return *this;
  }
  TextOutput& operator<<(char character) {
    if (used_ == kCapacity) flush();
    buffer_[used_++] = character;
    return *this;
  }
  template <class Integer, std::enable_if_t<std::is_integral_v<Integer>, int> = 0>
  TextOutput& operator<<(Integer number) {
    static_assert(!std::is_same_v<Integer, bool>);
    return std::is_signed_v<Integer> ? writeNumber(int64_t(number)) : writeNumber(uint64_t(number));
  }

 private:
  static constexpr size_t kCapacity = 4096;

  TextOutput& writeLong(SRef text);
  TextOutput& writeNumber(int64_t number);
  TextOutput& writeNumber(uint64_t number);
  void send(const char* text, size_t size);

  std::ostream* stream_ = nullptr;
  size_t used_ = 0;
  uint64_t written_ = 0;
  char buffer_[kCapacity];
};

// How floats are written; the two lowest bits of a disassembler's format options.
enum FloatFormat : unsigned {
  floatAsBits = 0,     // 0F3f800000
  floatAsC99 = 1,      // 0x1.0p0f
  floatAsDecimal = 2,  // 1.00000f, rounded to six digits
  floatFormatMask = 3  // the fourth format writes nothing
};

// Defined for f16_t, f32_t and f64_t.
template <class T>
void printFloatValue(TextOutput& out, unsigned format, T value);

// The bytes of a value of this type; 0 when the type has no values.
unsigned valueSize(BrigTypeX type);
// The value at `bytes`, written as HSAIL writes a literal of this type.
void printValue(TextOutput& out, unsigned floatFormat, BrigTypeX type, const void* bytes);

// A string in quotes.
void printStringLiteral(TextOutput& out, SRef text);

}  // namespace HSAIL_ASM
