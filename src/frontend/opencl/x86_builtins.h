// What the CPU device adds for programs that are written against the x86 vector instructions.
#pragma once

namespace fe {

// The builtins and feature macros of the instruction level that the options ask for.
void enter_x86_vector_builtins();

}  // namespace fe
