// Where a run writes: its log, and the files that options name.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

namespace fe {

class an_output {
 public:
  explicit an_output(std::string& text) : text_(&text) {}
  explicit an_output(std::FILE* file) : file_(file) {}
  ~an_output() { close(); }
  an_output(const an_output&) = delete;
  an_output& operator=(const an_output&) = delete;

  void write(std::string_view text);
  [[gnu::format(printf, 2, 3)]] void print(const char* format, ...);
  // The system's error number if something couldn't be written, else 0.
  int close();

 private:
  std::string* text_ = nullptr;
  std::FILE* file_ = nullptr;
  int error_number_ = 0;
};

// Messages and traces. Both are the caller's log unless an option names a file.
inline thread_local an_output* f_error = nullptr;
inline thread_local an_output* f_debug = nullptr;

// Null unless an option asks for them.
inline thread_local an_output* f_pp_output = nullptr;
inline thread_local an_output* f_raw_listing = nullptr;
inline thread_local an_output* f_xref_info = nullptr;

}  // namespace fe
