// What this front end was built with, for the option "dump_configuration".
#pragma once

namespace fe {

// Writes the items to `f_error`, as macro definitions in alphabetical order.
void dump_configuration();

}  // namespace fe
