// Reads words and numbers. The process's locale has no say in it.
#include "ilc/kivil/text_cursor.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "support/text.h"

namespace ilc::kivil {
namespace {

bool isLetter(char c) { return ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z'); }

uint32_t bitsOf(double value) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  const bool isTooLarge = std::abs(value) > std::numeric_limits<float>::max();
  const float number = isTooLarge ? (value < 0 ? -kInfinity : kInfinity) : static_cast<float>(value);
  uint32_t bits;
  std::memcpy(&bits, &number, sizeof bits);
  return bits;
}

}  // namespace

void TextCursor::skipBlanks() {
  for (; !isAtEnd() && std::strchr(" \t\r\n", text_[at_]); ++at_) line_ += text_[at_] == '\n';
}

void TextCursor::skipLine() { at_ = std::min(text_.find('\n', at_), text_.size()); }

bool TextCursor::isNext(std::string_view characters) {
  const TextCursor start = *this;
  skipBlanks();
  if (!isAtEnd() && characters.find(peek()) != characters.npos) return true;
  *this = start;
  return false;
}

bool TextCursor::accept(char c) {
  if (!isNext({&c, 1})) return false;
  ++at_;
  return true;
}

std::string_view TextCursor::word() const {
  size_t length = 0;
  while (isLetter(peek(length)) || isDigit(peek(length)) || peek(length) == '_') ++length;
  return text_.substr(at_, length);
}

bool TextCursor::isAt(std::string_view expected) const {
  return kcl::equalsIgnoringCase(rest().substr(0, expected.size()), expected);
}

bool TextCursor::acceptText(std::string_view expected) {
  if (!isAt(expected)) return false;
  advance(expected.size());
  return true;
}

uint32_t TextCursor::number(uint32_t max, std::string_view what) {
  skipBlanks();
  const int base = acceptText("0x") ? 16 : 10;
  uint64_t value = 0;
  const char* end = text_.data() + text_.size();
  const auto [stop, error] = std::from_chars(text_.data() + at_, end, value, base);
  if (error == std::errc::invalid_argument) fail();
  at_ = stop - text_.data();
  while (std::strchr("uUlL", peek()) && peek()) ++at_;
  if (error != std::errc() || value > max)
    fail(std::string(what) + " " + (error == std::errc() ? std::to_string(value) : "") +
         " not in range [0 - " + std::to_string(max) + "]");
  return static_cast<uint32_t>(value);
}

double TextCursor::real() {
  skipBlanks();
  const bool isNegative = peek() == '-';
  if (isNegative || peek() == '+') ++at_;
  if (!isDigit(peek()) && !(peek() == '.' && isDigit(peek(1)))) fail();
  double value = 0;
  const char* begin = text_.data() + at_;
  const auto [stop, error] = std::from_chars(begin, text_.data() + text_.size(), value);
  if (error == std::errc::result_out_of_range) {
    const bool isSmall = std::string_view(begin, stop - begin).find('-') != std::string_view::npos;
    value = isSmall ? 0 : std::numeric_limits<double>::infinity();
  }
  at_ = stop - text_.data();
  if (std::strchr("dfmDFM", peek()) && peek()) ++at_;
  return isNegative ? -value : value;
}

bool TextCursor::isAtLiteral() const {
  const bool hasSign = peek() == '-' || peek() == '+';
  return isDigit(peek(hasSign)) || (peek(hasSign) == '.' && isDigit(peek(hasSign + 1)));
}

uint32_t TextCursor::literal(bool asFloat) {
  skipBlanks();
  const bool hasSign = peek() == '-' || peek() == '+';
  size_t digits = hasSign;
  while (isDigit(peek(digits))) ++digits;
  const bool isHex = !hasSign && peek() == '0' && (peek(1) == 'x' || peek(1) == 'X');
  const bool isReal = std::strchr(".eEdfmDFM", peek(digits)) && peek(digits);
  if (!isHex && (asFloat || isReal)) return bitsOf(real());
  const bool isNegative = peek() == '-';
  if (hasSign) ++at_;
  return isNegative ? 0u - number(0x80000000u) : number();
}

}  // namespace ilc::kivil
