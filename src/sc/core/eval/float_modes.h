#pragma once
#include <cstdint>

// What an instruction says about its float results.
namespace sc {

enum RoundMode : uint8_t { SCROUND_ANY, SCROUND_NEAREST, SCROUND_UP, SCROUND_DOWN, SCROUND_ZERO };
// The power of two that a result is multiplied by.
enum OutputModifier : int8_t { SCOMOD_NONE = 0, SCOMOD_MUL2 = 1, SCOMOD_MUL4 = 2, SCOMOD_DIV2 = -1 };

}  // namespace sc
