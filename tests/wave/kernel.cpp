// Kernels as code objects hold them.
#include <strings.h>

#include <cstring>

#include "wave_state.h"

namespace wave {

constexpr const char* names[] = {"Vessa", "Sabrel", "Brimmel"};

const char* nameOf(Chip chip) { return names[static_cast<size_t>(chip)]; }

std::optional<Chip> findChip(std::string_view name) {
  for (size_t chip = 0; chip < std::size(names); ++chip)
    if (strlen(names[chip]) == name.size() && strncasecmp(names[chip], name.data(), name.size()) == 0)
      return static_cast<Chip>(chip);
  return {};
}

Kernel readKernel(Chip chip, const void* object, size_t size) {
  constexpr size_t headerSize = 256;
  const auto* bytes = static_cast<const uint8_t*>(object);
  if (size < headerSize) throw Fault("The code object is shorter than a kernel's header.");
  auto entry = loadAs<uint64_t>(bytes + 224);
  if (entry > size || entry % 4) throw Fault("The kernel's entry lies outside the code object.");
  auto flag = [&](size_t byte, unsigned bit) { return (bytes[byte] >> bit & 1) != 0; };

  Kernel kernel;
  kernel.chip = chip;
  kernel.model = bytes[49] ? Model::Large : Model::Small;
  kernel.code.resize((size - entry) / 4);
  if (!kernel.code.empty()) std::memcpy(kernel.code.data(), bytes + entry, kernel.code.size() * 4);

  kernel.groupBytes = loadAs<uint32_t>(bytes + 52);
  kernel.privateBytes = loadAs<uint32_t>(bytes + 64);
  kernel.scalarRegisters = loadAs<uint16_t>(bytes + 204);
  kernel.vectorRegisters = loadAs<uint16_t>(bytes + 206);

  kernel.privateSegmentBuffer = flag(236, 0);
  kernel.dispatchPointer = flag(236, 1);
  kernel.queuePointer = flag(236, 2);
  kernel.kernargPointer = flag(236, 3);
  kernel.dispatchId = flag(236, 4);
  kernel.flatScratchInit = flag(236, 5);
  kernel.groupCount = {flag(236, 6), flag(236, 7), flag(237, 0)};
  kernel.groupId = {flag(238, 0), flag(238, 1), flag(238, 2)};
  kernel.groupInfo = flag(238, 3);
  kernel.privateOffset = flag(238, 4);
  kernel.itemIdDimensions = (bytes[238] >> 5 & 3) + 1u;

  kernel.dx10Clamp = flag(239, 0);
  kernel.ieeeMode = flag(239, 1);
  kernel.floatMode = bytes[242];
  return kernel;
}

}  // namespace wave
