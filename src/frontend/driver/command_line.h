// Turns the words of a command line into settings.
#pragma once

#include <string>
#include <vector>

#include "frontend/preproc/predefined_macros.h"

namespace fe {

// Traces also follow how keywords, macros and builtins are entered before the source is read.
inline thread_local bool kiv_opencl_enable_debug_predefined_entities = false;

// Also opens the files that the options name. A wrong word ends the run. Returns the "-D" and "-U" options,
// which point into the words.
std::vector<a_def_undef> proc_command_line(const std::vector<std::string>& words);

// Ends the run if the options name a file that only one source can have.
void check_options_for_several_sources();

// For a source whose "-D", "-U" and "-I" are `own_words`: those among `words` don't count, and no file is
// opened.
std::vector<a_def_undef> proc_command_line_for_preprocessor(const std::vector<std::string>& words,
                                                            const std::vector<std::string>& own_words);

}  // namespace fe
