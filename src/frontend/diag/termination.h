// The ends of a run.
#pragma once

namespace fe {

// Thrown after a fatal message, and caught at the front end's entry.
struct a_terminated_compilation {};

// The line that counts the errors, if there were any.
void write_signoff();

[[noreturn]] void term_compilation();

}  // namespace fe
