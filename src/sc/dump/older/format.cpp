/*
 * Builds a std::string from a printf format in two passes, the first to measure the text and the
 * second to write it.
 */
#include "sc/dump/older/format.h"

#include <cstdarg>
#include <cstdio>

namespace sc::older {

std::string Format(const char* format, ...) {
  va_list arguments, again;
  va_start(arguments, format);
  // The measuring pass uses up its argument list, so the writing pass needs a copy.
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, arguments);
  std::string text(length > 0 ? length : 0, '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  va_end(arguments);
  return text;
}

}  // namespace sc::older
