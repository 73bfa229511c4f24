/*
 * Buffers text for a stream and writes BRIG values as HSAIL literals. printValue chooses the form
 * by type, and for a packed type printPacked calls it again for the lanes. Numbers are formed by
 * to_chars, which ignores the locale. Text reaches the stream when the buffer fills or flush() is
 * called, and that is also when its length is checked.
 */
#include "hsail_asm/disasm_output.h"

#include <charconv>
#include <cmath>
#include <stdexcept>

#include "hsail_asm/float_text.h"
#include "hsail_asm/names.h"

namespace HSAIL_ASM {

// ---- text ----

void TextOutput::send(const char* text, size_t size) {
  // Counted before writing, so the piece that crosses the limit isn't written, while earlier
  // pieces stay in the stream.
  written_ += size;
  if (written_ > kLongestText) throw std::length_error("text is too long");
  stream_->write(text, static_cast<std::streamsize>(size));
}

void TextOutput::flush() {
  if (used_) send(buffer_, used_);
  used_ = 0;
}

// Reached when the text exceeds the space left. Flushing first keeps the order and empties the
// buffer, so a text of up to 4096 bytes then fits and the call back to operator<< can't return
// here. A longer one goes straight to the stream.
TextOutput& TextOutput::writeLong(SRef text) {
  flush();
  if (text.size() <= kCapacity) return *this << text;
  send(text.data(), text.size());
  return *this;
}

// Twenty characters hold the longest cases, -9223372036854775808 and 18446744073709551615. The
// result points into the caller's array, which must outlive it.
template <class Number>
static SRef digitsOf(Number number, char (&digits)[20]) {
  return {digits, size_t(std::to_chars(std::begin(digits), std::end(digits), number).ptr - digits)};
}
TextOutput& TextOutput::writeNumber(int64_t number) {
  char digits[20];
  return *this << digitsOf(number, digits);
}
TextOutput& TextOutput::writeNumber(uint64_t number) {
  char digits[20];
  return *this << digitsOf(number, digits);
}

// ---- floats ----

// Lowercase digits, the most significant byte first.
static void printHexDigits(TextOutput& out, uint64_t bits, size_t bytes) {
  // Keeps leading zeros: four bytes give eight digits, the first from a shift by 28 and the last
  // from a shift by 0.
  for (size_t left = 2 * bytes; left > 0; --left) out << "0123456789abcdef"[bits >> 4 * (left - 1) & 15];
}

// Six significant digits with a decimal point, as "%#g" of C has them where the locale's point is one.
static void printDecimal(TextOutput& out, double value) {
  constexpr int kDigits = 6;
  char text[32];
  const auto write = [&](std::chars_format format, int decimals) {
    return SRef(text,
                size_t(std::to_chars(std::begin(text), std::end(text), value, format, decimals).ptr - text));
  };
  // Written in scientific form first to learn the exponent after rounding: 999999.9 becomes
  // 1.00000e+06 and so stays scientific.
  const SRef scientific = write(std::chars_format::scientific, kDigits - 1);
  // Infinities and NaNs have no exponent to look for.
  if (!std::isfinite(value)) {
    out << scientific;
    return;
  }
  const size_t exponentAt = scientific.find('e') + 1;
  int exponent = 0;
  // from_chars accepts a minus but no plus, so a plus is skipped.
  std::from_chars(text + exponentAt + (scientific[exponentAt] == '+'), scientific.end(), exponent);
  if (exponent < -4 || exponent >= kDigits) {
    out << scientific;
    return;
  }
  // Overwrites the buffer that `scientific` points into. The decimals make up six significant
  // digits: 1.0 has exponent 0 and gives 1.00000, while 123456 has exponent 5, gets no decimals
  // and needs the point added below.
  out << write(std::chars_format::fixed, kDigits - 1 - exponent);
  if (exponent == kDigits - 1) out << '.';
}

static double toDouble(f16_t value) { return value.toFloat(); }
static double toDouble(f64_t value) { return value; }

template <class T>
void printFloatValue(TextOutput& out, unsigned format, T value) {
  using Traits = IEEE754BasicTraits<T>;
  switch (format) {
    case floatAsBits:
      out << Traits::hexPrefix;
      return printHexDigits(out, kcl::loadAs<typename Traits::Bits>(&value), sizeof value);
    case floatAsC99:
      out << toC99str(value);
      return;
    case floatAsDecimal:
      printDecimal(out, toDouble(value));
      out << Traits::suffix;
      return;
  }
}
// The template is defined here, so other files link to these three instances.
template void printFloatValue(TextOutput&, unsigned, f16_t);
template void printFloatValue(TextOutput&, unsigned, f32_t);
template void printFloatValue(TextOutput&, unsigned, f64_t);

// ---- values ----

unsigned valueSize(BrigTypeX type) { return (brigtype_get_length(type) + 7) / 8; }

static void printWide(TextOutput& out, b128_t value) {
  // A value that fits 64 bits is decimal. Otherwise both halves are written in full, 32 digits,
  // because the zeros inside the low half count.
  if (value.high == 0) {
    out << value.low;
    return;
  }
  out << "0X";
  printHexDigits(out, value.high, sizeof value.high);
  printHexDigits(out, value.low, sizeof value.low);
}

// Lanes are written from the highest to the lowest.
static void printPacked(TextOutput& out, unsigned floatFormat, BrigTypeX type, const char* bytes) {
  const BrigTypeX lane = packedType2elementType(type);
  out << '_' << typeX2str(type) << '(';
  for (unsigned left = getPackedTypeDim(type); left > 0; --left) {
    // Lane 0 lies at the lowest address, so sixteen 1-byte lanes start with byte 15 and end with
    // byte 0.
    printValue(out, floatFormat, lane, bytes + (left - 1) * valueSize(lane));
    if (left > 1) out << ',';
  }
  out << ')';
}

static void printInteger(TextOutput& out, BrigTypeX type, const void* bytes) {
  uint64_t number = 0;
  std::memcpy(&number, bytes, valueSize(type));
  // Moves the value's sign bit to the top and back to extend it: the single byte 0xFF is shifted
  // by 56 both ways and becomes -1.
  const unsigned unused = 64 - 8 * valueSize(type);
  if (isSignedType(type))
    out << (static_cast<int64_t>(number << unused) >> unused);
  else
    out << number;
}

void printValue(TextOutput& out, unsigned floatFormat, BrigTypeX type, const void* bytes) {
  switch (type) {
    case BRIG_TYPE_F16:
      return printFloatValue(out, floatFormat, kcl::loadAs<f16_t>(bytes));
    case BRIG_TYPE_F32:
      return printFloatValue(out, floatFormat, kcl::loadAs<f32_t>(bytes));
    case BRIG_TYPE_F64:
      return printFloatValue(out, floatFormat, kcl::loadAs<f64_t>(bytes));
    case BRIG_TYPE_B128:
      return printWide(out, kcl::loadAs<b128_t>(bytes));
    default:
      if (isPackedType(type)) return printPacked(out, floatFormat, type, static_cast<const char*>(bytes));
      if (isIntType(type)) printInteger(out, type, bytes);
  }
}

// ---- strings ----

static char escapeLetter(char character) {
  switch (character) {
    case '\a':
      return 'a';
    case '\b':
      return 'b';
    case '\t':
      return 't';
    case '\n':
      return 'n';
    case '\f':
      return 'f';
    case '\r':
      return 'r';
    case '"':
    case '\\':
      return character;
    default:
      // Means that there is no short escape. A zero character also ends here and is written as
      // \x00.
      return '\0';
  }
}

void printStringLiteral(TextOutput& out, SRef text) {
  out << '"';
  for (const char character : text) {
    // Tested before the printable range, which contains the quote and the backslash too.
    if (const char letter = escapeLetter(character)) {
      out << '\\' << letter;
    } else if (character >= 32 && character <= 126) {
      out << character;
    } else {
      out << "\\x";
      printHexDigits(out, static_cast<uint8_t>(character), 1);
    }
  }
  out << '"';
}

}  // namespace HSAIL_ASM
