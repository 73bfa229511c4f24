#pragma once
#include <array>
#include <cstdint>

#include "kcl.h"

// The architectures and chips that the library knows. Whoever asks about a chip asks here.
namespace kcl {

struct Device {
  const char* family;
  const char* chip;           // what lookups by name compare
  const char* codeGenerator;  // the code generator's name for the chip
  uint32_t library;           // which built-in library programs for it link
  uint32_t chipId;            // the hardware's own number
  uint64_t options;
  bool isEnabled;
  bool isDefault;  // of the rows that share a name, the one that the name means
  uint32_t familyId;

  // Lookups by name and lists leave out the other rows; binaries may still name them.
  bool isListed() const { return isEnabled && isDefault; }
};

inline constexpr Device kUnknownDevice = {
    "UnknownFamily", "UnknownChip", "UnknownCodeGen", 0, 0, 0, false, false, 0};

struct Architecture {
  const char* name;
  const char* triple;
  const Device* devices;  // a target's chip is an index; row 0 stands for an unknown chip
  uint32_t deviceCount;   // with row 0

  const Device* begin() const { return devices; }
  const Device* end() const { return devices + deviceCount; }
};

// By KCL_ARCH_...; the unknown architecture has no devices.
extern const std::array<Architecture, 7> kArchitectures;

// The kinds of architectures, each with 32 and 64 bits.
inline bool isHsail(const kclTargetInfo& target) {
  return target.arch == KCL_ARCH_HSAIL || target.arch == KCL_ARCH_HSAIL_64;
}
inline bool isKivil(const kclTargetInfo& target) {
  return target.arch == KCL_ARCH_KIVIL || target.arch == KCL_ARCH_KIVIL_64;
}
inline bool isX86(const kclTargetInfo& target) {
  return target.arch == KCL_ARCH_X86 || target.arch == KCL_ARCH_X86_64;
}

// The target's row; that of an unknown chip when the table has none for the target.
const Device& getDevice(const kclTargetInfo& target);

// The numbers of the target's row; 0 for an unknown chip or architecture.
uint32_t getLibraryType(const kclTargetInfo* target);
uint32_t getChipEnum(const kclTargetInfo* target);
uint32_t getFamilyEnum(const kclTargetInfo* target);

// The name of the target's chip, or of its architecture when the chip is unknown; never null.
const char* getDeviceName(const kclTargetInfo* target);

}  // namespace kcl
