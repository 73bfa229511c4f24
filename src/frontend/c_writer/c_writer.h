// Writes a finished program as C for a compiler that knows GNU C.
//
// The text declares what the IL declares, with the same sizes and offsets, and does what it does. Lines of
// the source keep their numbers. No option asks for it: a program that embeds the front end calls it as a
// back end.
#pragma once

namespace fe {

// Without a file name, the text goes to standard output.
void generate_c_translation_unit(const char* gen_c_file_name);

}  // namespace fe
