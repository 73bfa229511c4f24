#pragma once

namespace fe {

// Writes to `f_debug` how many records of each kind the IL has, and what memory the run takes.
void show_space_used();

}  // namespace fe
