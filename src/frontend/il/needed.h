// Drops from the file scope what the back end doesn't need.
#pragma once

namespace fe {

// For the end of the translation unit, after lowering. Marks as `needed` the routines and variables that are
// visible from outside or asked for by an attribute, and all that these refer to.
void set_needed_flags_at_end_of_file_scope();

// Takes the routines and variables without that mark off the lists of the file scope.
void eliminate_unneeded_il_entries();

}  // namespace fe
