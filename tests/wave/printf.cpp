// OpenCL's `printf`: that of C, with vectors ("%v4hlf").
#include "printf.h"

#include <cstdio>
#include <cstring>

#include "half.h"
#include "support/bytes.h"

namespace wave {
namespace {

using Bytes = std::basic_string_view<uint8_t>;

// Walks the record from front to back, so next() must be called in the order of the arguments. The
// views it returns point into the record's own bytes, which have to outlive them.
class Entries {
 public:
  explicit Entries(const std::vector<uint8_t>& record) : rest_(record.data(), record.size()) {}

  Bytes next() {
    constexpr size_t word = sizeof(uint32_t);
    const size_t size = rest_.size() < word ? 0 : kcl::loadAs<uint32_t>(rest_.data());
    // The subtraction can't wrap: with fewer than four bytes left, size is 0 and the first test
    // throws already.
    if (!size || size > rest_.size() - word) throw Fault("A record of printf lacks an argument.");
    const Bytes value = rest_.substr(word, size);
    // The value is rounded up to whole words: one of 5 bytes takes 8, so 12 go together with its
    // size. The min lets the last entry come without its padding.
    rest_.remove_prefix(std::min(rest_.size(), word + (size + word - 1) / word * word));
    return value;
  }

 private:
  Bytes rest_;
};

struct Conversion {
  std::string style;  // "%", flags, width and precision
  size_t elements = 1;
  size_t narrowedTo = sizeof(uint64_t);  // by "h" or "hh"
  char letter = 0;
};

// Takes a conversion from the front of the format.
Conversion readConversion(std::string_view& format) {
  const auto take = [&](const char* letters) {
    const std::string_view taken = format.substr(0, format.find_first_not_of(letters));
    format.remove_prefix(taken.size());
    return std::string(taken);
  };
  Conversion conversion;
  format.remove_prefix(1);
  conversion.style = "%" + take("-+ #0123456789.");
  // Without digits atoi gives 0, which becomes one element.
  if (!take("v").empty()) conversion.elements = std::max(std::atoi(take("0123456789").c_str()), 1);
  const std::string length = take("hl");
  // For "%v4hlf" the length is "hl", which is neither "h" nor "hh", so the elements keep their
  // full size.
  if (length == "h" || length == "hh") conversion.narrowedTo = length == "h" ? 2 : 1;
  if (format.empty()) return conversion;
  conversion.letter = format[0];
  format.remove_prefix(1);
  return conversion;
}

// Bytes that the value doesn't fill stay 0, and those past the eighth are dropped.
uint64_t bitsOf(Bytes value) {
  uint64_t bits = 0;
  std::memcpy(&bits, value.data(), std::min(value.size(), sizeof bits));
  return bits;
}

// The size of the value picks its type, not the length letters: 8 bytes are a double, 4 a float,
// others a half.
double floatOf(Bytes value) {
  if (value.size() == sizeof(double)) return kcl::loadAs<double>(value.data());
  if (value.size() == sizeof(float)) return kcl::loadAs<float>(value.data());
  return toDouble(Half{static_cast<uint16_t>(bitsOf(value))});
}

template <class T>
std::string print(const std::string& format, T value) {
  // The first call only measures. A negative result, which tells of an error, counts as an empty
  // text.
  std::string text(static_cast<size_t>(std::max(std::snprintf(nullptr, 0, format.c_str(), value), 0)), ' ');
  std::snprintf(text.data(), text.size() + 1, format.c_str(), value);
  return text;
}

std::string printElement(const Conversion& conversion, Bytes value, const Syscall& call) {
  const auto& [style, elements, narrowedTo, letter] = conversion;
  if (letter == 's') return print(style + letter, call.readString(bitsOf(value)).c_str());
  if (letter == 'c') return print(style + letter, static_cast<int>(value[0]));
  if (letter == 'p') return "0x" + print(style + "lx", bitsOf(value));
  if (std::strchr("aAeEfFgG", letter)) return print(style + letter, floatOf(value));
  const Bytes kept = value.substr(0, narrowedTo);
  if (std::strchr("ouxX", letter)) return print(style + 'l' + letter, bitsOf(kept));
  // Shifting up and back down copies the sign bit: for "%hd" 48 bits are unused, and 0xFFFE
  // becomes -2.
  const size_t unused = 64 - 8 * kept.size();
  return print(style + "ld", static_cast<int64_t>(bitsOf(kept) << unused) >> unused);
}

std::string printArgument(const Conversion& conversion, Bytes value, const Syscall& call) {
  // Three elements may come with a fourth.
  const bool isPadded = conversion.elements == 3 && value.size() % 3 != 0;
  // Three floats in 16 bytes are padded, since 16 isn't a multiple of 3, and give 16 / 4 = 4 bytes
  // each. In 12 bytes they give 12 / 3, also 4.
  const size_t size = value.size() / (isPadded ? 4 : conversion.elements);
  if (!size) throw Fault("An argument of printf is shorter than its vector.");
  std::string text;
  for (size_t i = 0; i < conversion.elements; ++i)
    text += (i ? "," : "") + printElement(conversion, value.substr(i * size, size), call);
  return text;
}

}  // namespace

std::string formatRecord(const Syscall& call) {
  Entries entries(call.record);
  // The string is kept in a variable because the view in the loop points into it.
  const std::string whole = call.readString(bitsOf(entries.next()));
  std::string text;
  for (std::string_view format = whole; !format.empty();) {
    if (format[0] != '%') {
      text += format[0];
      format.remove_prefix(1);
      continue;
    }
    const Conversion conversion = readConversion(format);
    // The letter is tested for 0 first, as strchr would find the terminator too. "%%" ends in the
    // other branch: it prints "%" and takes no entry.
    if (conversion.letter && std::strchr("diouxXaAeEfFgGcsp", conversion.letter))
      text += printArgument(conversion, entries.next(), call);
    else if (conversion.letter)
      text += conversion.letter;
  }
  return text;
}

}  // namespace wave
