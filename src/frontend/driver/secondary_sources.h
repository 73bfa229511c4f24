// Reads the sources that follow the one which is compiled.
#pragma once

#include <functional>

#include "frontend/frontend.h"

namespace fe {

// Preprocesses a source in a run of its own, as it has its own macros, and appends the messages to `log`.
using a_source_preprocessor =
    std::function<an_exit_status(const a_secondary_source& source, std::string& text, std::string& log)>;

// At the end of the first source. None is read that nobody needs, or behind an error.
void read_secondary_sources(const std::vector<a_secondary_source>& sources, const a_source_preprocessor& preprocess);

}  // namespace fe
