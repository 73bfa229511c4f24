#pragma once
#include <array>
#include <vector>

#include "ilc/ir/payload.h"
#include "kcl_shader.h"

namespace ilc {

// The client's name for what an input or output means.
SCUsage UsageOf(uint8_t usage);
inline SCUsage UsageOf(const ComponentSemantic& semantic) { return UsageOf(semantic.usage); }

// Channels of an input or output that mean the same, as the client's records declare them. By usage and index
// the client finds the output for each input of the stage behind it.
struct Declared {
  SCUsage usage;
  uint32_t usageIndex;
  uint32_t channels;  // bit 0: x
};
std::vector<Declared> DeclarationsOf(const InterfacePayload& what, uint32_t channels);

// What the stage behind gets in the channels that a parameter doesn't write: 0, 1, or nothing (-1).
std::array<int, 4> UnwrittenChannelsOf(const InterfacePayload& what, uint32_t written);

// What a pixel's input has when no stage before supplies it, as the records have it: 0 to 3 for {0,0,0,0},
// {0,0,0,1}, {1,1,1,0} and {1,1,1,1}.
uint32_t DefaultOf(const InterfacePayload& input);

}  // namespace ilc
