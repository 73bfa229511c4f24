#pragma once

namespace wave {

// Reciprocals, roots, exponentials, logarithms and sines are the nearest numbers, so that results can be
// compared with the host's. With this they are what the chips' own tables give: the last bit of a float may
// be wrong, and a double has no more digits than a float.
inline bool hasChipDigits = false;

}  // namespace wave
