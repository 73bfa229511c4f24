#pragma once
#include <iterator>

#include "ilc/ir/payload.h"
#include "kcl_shader.h"

namespace ilc {

// The client's name for what an input or output means.
inline SCUsage UsageOf(uint8_t usage) {
  constexpr uint8_t kUsages[] = {0, 1, 2, 3, 4, 5, 6, 2, 2, 6, 6, 0, 17, 18, 7, 8, 9, 12, 20, 6, 6, 6, 6, 25};
  return static_cast<SCUsage>(usage < std::size(kUsages) ? kUsages[usage] : uint8_t{SCUSAGE_GENERIC});
}
inline SCUsage UsageOf(const ComponentSemantic& semantic) { return UsageOf(semantic.usage); }

}  // namespace ilc
