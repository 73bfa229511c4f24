// Writing to the log or to a file.
#include "frontend/host/output.h"

#include <cerrno>
#include <cstdarg>

namespace fe {

// Appends text to a string or writes it to a stdio stream, and holds back a write error until
// `close` returns it.
void an_output::write(std::string_view text) {
  if (text_) {
    text_->append(text);
  } else if (file_ && !text.empty() && std::fwrite(text.data(), text.size(), 1, file_) != 1) {
    error_number_ = errno;
  }
}

void an_output::print(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(nullptr, 0, format, arguments);
  va_end(arguments);
  if (length <= 0) return;

  std::string text(length, '\0');
  // The measuring pass has used up the arguments, so they are started afresh.
  va_start(arguments, format);
  std::vsnprintf(text.data(), text.size() + 1, format, arguments);
  va_end(arguments);
  write(text);
}

int an_output::close() {
  // Closing flushes the buffer, so a write may fail only here.
  if (file_ && std::fclose(file_) != 0 && !error_number_) error_number_ = errno;
  file_ = nullptr;
  return error_number_;
}

}  // namespace fe
