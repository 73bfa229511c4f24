// Reads words and numbers of a program's text.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace ilc::kivil {

struct SyntaxError {
  std::string message;
};

[[noreturn]] inline void fail(std::string message = "syntax error") { throw SyntaxError{std::move(message)}; }

inline bool isDigit(char c) { return '0' <= c && c <= '9'; }

class TextCursor {
 public:
  explicit TextCursor(std::string_view text) : text_(text) {}

  bool isAtEnd() const { return at_ == text_.size(); }
  char peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }
  std::string_view rest() const { return text_.substr(at_); }
  void advance(size_t count) { at_ += count; }
  int line() const { return line_; }

  void skipBlanks();
  void skipLine();

  // `accept` and `expect` skip blanks first, but only when the character follows.
  bool accept(char c);
  void expect(char c) {
    if (!accept(c)) fail();
  }

  // What stands behind the blanks; moves there only when it is one of these.
  bool isNext(std::string_view characters);

  // The letters, digits and "_" that stand here. Doesn't move.
  std::string_view word() const;
  // Whether this text stands here, in any case of letters.
  bool isAt(std::string_view expected) const;
  bool acceptText(std::string_view expected);

  // An unsigned number, with or without "0x", that is at most `max`. `what` names it in messages.
  uint32_t number(uint32_t max = ~0u, std::string_view what = "number");
  double real();
  // A literal's bits. A decimal number without a point is a float when `asFloat` says so.
  uint32_t literal(bool asFloat);
  bool isAtLiteral() const;

 private:
  std::string_view text_;
  size_t at_ = 0;
  int line_ = 1;
};

}  // namespace ilc::kivil
