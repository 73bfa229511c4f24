#pragma once

#include <cstddef>

namespace fe {

// The bytes that the run has taken from the system for its records.
size_t memory_in_use();

}  // namespace fe
