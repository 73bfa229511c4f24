// The macros that an installation predefines besides, in "lib/predefined_macros.txt".
#pragma once

namespace fe {

void read_predefined_macro_file();

}  // namespace fe
