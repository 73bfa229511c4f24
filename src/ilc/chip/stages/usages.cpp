// What the client's records say of a stage's inputs and outputs, whichever chip it is for.
#include "ilc/chip/stages/usages.h"

#include <iterator>

namespace ilc {

SCUsage UsageOf(uint8_t usage) {
  constexpr uint8_t kUsages[] = {0, 1, 2, 3, 4, 5, 6, 2, 2, 6, 6, 0, 17, 18, 7, 8, 9, 12, 20, 6, 6, 6, 6, 25};
  return static_cast<SCUsage>(usage < std::size(kUsages) ? kUsages[usage] : uint8_t{SCUSAGE_GENERIC});
}

std::vector<Declared> DeclarationsOf(const InterfacePayload& what, uint32_t channels) {
  std::vector<Declared> declared;
  while (channels != 0) {
    const ComponentSemantic& first = what.channel[__builtin_ctz(channels)];
    uint32_t same = 0;
    for (int c = 0; c < 4; ++c)
      if (channels >> c & 1 && what.channel[c].usage == first.usage &&
          what.channel[c].usageIndex == first.usageIndex)
        same |= 1u << c;
    channels &= ~same;
    // Each primary colour has a secondary one behind it.
    const bool isSecondary = first.usage == UsageSecondaryColour;
    const bool isLitColour = isSecondary || first.usage == UsagePrimaryColour;
    declared.push_back(
        {UsageOf(first), isLitColour ? 2u * first.usageIndex + isSecondary : first.usageIndex, same});
  }
  return declared;
}

// Whichever channel was the last to mean something new decides.
std::array<int, 4> UnwrittenChannelsOf(const InterfacePayload& what, uint32_t written) {
  std::array<int, 4> values = {-1, -1, -1, -1};
  for (const Declared& declared : DeclarationsOf(what, written)) {
    const uint8_t usage = what.channel[__builtin_ctz(declared.channels)].usage;
    if (usage == UsagePrimaryColour)
      values = {1, 1, 1, 1};
    else if (usage == UsageSecondaryColour)
      values = {0, 0, 0, 0};
    else if (usage != UsageColour)
      values = {0, 0, 0, 1};
  }
  return values;
}

uint32_t DefaultOf(const InterfacePayload& input) {
  constexpr uint8_t kZero = 1, kOne = 2;
  const auto are = [&input](uint8_t xyz, uint8_t w) {
    const ComponentSemantic* channels = input.channel;
    return channels[0].absent == xyz && channels[1].absent == xyz && channels[2].absent == xyz &&
           channels[3].absent == w;
  };
  return are(kZero, kOne) ? 1 : are(kOne, kZero) ? 2 : are(kOne, kOne) ? 3 : 0;
}

}  // namespace ilc
