// Reads the sources that follow the one which is compiled.
#pragma once

#include <functional>

#include "frontend/frontend.h"
#include "frontend/host/debug.h"

namespace fe {

// Traces where the reading of a source begins and ends.
class a_translation_unit_trace {
 public:
  explicit a_translation_unit_trace(const char* source_name) : source_name_(source_name) {
    write("Processing");
  }
  ~a_translation_unit_trace() { write("Done processing"); }
  a_translation_unit_trace(const a_translation_unit_trace&) = delete;
  a_translation_unit_trace& operator=(const a_translation_unit_trace&) = delete;

 private:
  void write(const char* event) const {
    if (debug_level > 0 || debug_flag_is_set("trans_unit"))
      f_debug->print("%s translation unit %s\n", event, source_name_);
  }

  const a_debug_trace function_{1, "process_translation_unit"};
  const char* const source_name_;
};

// Preprocesses a source in a run of its own, as it has its own macros, and appends the messages to `log`.
using a_source_preprocessor =
    std::function<an_exit_status(const a_secondary_source& source, std::string& text, std::string& log)>;

// At the end of the first source. None is read that nobody needs, or behind an error.
void read_secondary_sources(const std::vector<a_secondary_source>& sources,
                            const a_source_preprocessor& preprocess);

}  // namespace fe
