// The text that listings are written into.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "hx5/hx5.h"

namespace hx5 {

static void append(hx5_text& out, std::string_view text) {
  out.text += text;
  size_t newline = text.rfind('\n');
  if (newline == std::string_view::npos)
    out.column += static_cast<int>(text.size());
  else
    out.column = static_cast<int>(text.size() - newline - 1);
}

void bprintf(hx5_text& out, const char* format, ...) {
  char text[256];
  va_list args, again;
  va_start(args, format);
  va_copy(again, args);
  int length = vsnprintf(text, sizeof text, format, args);
  if (length >= static_cast<int>(sizeof text)) {
    std::string longer(length, '\0');
    vsnprintf(longer.data(), longer.size() + 1, format, again);
    append(out, longer);
  } else if (length > 0) {
    append(out, {text, static_cast<size_t>(length)});
  }
  va_end(again);
  va_end(args);
}

void btab(hx5_text& out, int column) {
  int blanks = std::max(column - out.column, 1);
  out.text.append(blanks, ' ');
  out.column += blanks;
}

void bcmt(hx5_text& out, std::string_view text, std::string_view prefix, std::string_view line_prefix,
          std::string_view suffix) {
  out.text += prefix;
  for (char c : text) {
    out.text += c;
    if (c == '\n') out.text += line_prefix;
  }
  out.text += suffix;
}

std::string bget(hx5_text& out) { return std::exchange(out, {}).text; }

}  // namespace hx5
