#include "frame/devices.h"

#include <algorithm>
#include <cstring>

// Lookups in the device table, for the library and for its callers.
namespace kcl {
namespace {

kclTargetInfo targetOf(size_t arch, size_t chip) {
  return {sizeof(kclTargetInfo), static_cast<uint32_t>(arch), static_cast<uint32_t>(chip)};
}

kclTargetInfo noTarget(kclError* error) {
  if (error) *error = KCL_ERROR_TARGET;
  return targetOf(KCL_ARCH_UNKNOWN, 0);
}

size_t findArchitecture(const char* name) {
  size_t arch = KCL_ARCH_X86;
  while (arch < kArchitectures.size() && std::strcmp(kArchitectures[arch].name, name) != 0) ++arch;
  return arch;
}

}  // namespace

const Device& getDevice(const kclTargetInfo& target) {
  if (target.arch >= kArchitectures.size()) return kUnknownDevice;
  const Architecture& architecture = kArchitectures[target.arch];
  return target.chip < architecture.deviceCount ? architecture.devices[target.chip] : kUnknownDevice;
}

uint32_t getLibraryType(const kclTargetInfo* target) { return getDevice(*target).library; }
uint32_t getChipEnum(const kclTargetInfo* target) { return getDevice(*target).chipId; }
uint32_t getFamilyEnum(const kclTargetInfo* target) { return getDevice(*target).familyId; }

const char* getDeviceName(const kclTargetInfo* target) {
  if (target->chip != 0) return getDevice(*target).chip;
  return target->arch < kArchitectures.size() ? kArchitectures[target->arch].name : "";
}

}  // namespace kcl

using namespace kcl;

kclError kclGetArchInfo(const char** names, size_t* count) {
  constexpr size_t total = KCL_ARCH_KIVIL_64;
  if (!names && !count) return KCL_ERROR_ARGUMENT;
  if (!names) return *count = total, KCL_SUCCESS;
  const size_t wanted = count ? std::min(*count, total) : total;
  for (size_t i = 0; i < wanted; ++i) names[i] = kArchitectures[KCL_ARCH_X86 + i].name;
  return KCL_SUCCESS;
}

kclError kclGetDeviceInfo(const char* arch, const char** names, size_t* count) {
  if (!arch || (!names && !count)) return KCL_ERROR_ARGUMENT;
  size_t found = 0;
  const size_t index = findArchitecture(arch);
  if (index < kArchitectures.size()) {
    for (const Device& device : kArchitectures[index]) {
      if (!device.isListed()) continue;
      if (names) names[found] = device.chip;
      ++found;
    }
  }
  if (!names) *count = found;
  return KCL_SUCCESS;
}

kclTargetInfo kclGetTargetInfo(const char* arch, const char* chip, kclError* error) {
  if (error) *error = KCL_SUCCESS;
  if (!chip) return noTarget(error);
  const size_t first = arch ? findArchitecture(arch) : size_t{KCL_ARCH_X86};
  const size_t end = arch ? std::min(first + 1, kArchitectures.size()) : kArchitectures.size();
  for (size_t i = first; i < end; ++i) {
    const Architecture& architecture = kArchitectures[i];
    const Device* device = std::find_if(architecture.begin(), architecture.end(), [chip](const Device& each) {
      return each.isListed() && std::strcmp(each.chip, chip) == 0;
    });
    if (device != architecture.end()) return targetOf(i, device - architecture.begin());
  }
  return noTarget(error);
}

kclTargetInfo kclGetTargetInfoFromChipID(const char* arch, uint32_t chip, kclError* error) {
  if (error) *error = KCL_SUCCESS;
  const kclTargetInfo target = arch ? targetOf(findArchitecture(arch), chip) : kclTargetInfo{};
  return getDevice(target).isListed() ? target : noTarget(error);
}

const char* kclGetArchitecture(kclTargetInfo target) {
  return target.arch < kArchitectures.size() ? kArchitectures[target.arch].name : nullptr;
}
const char* kclGetFamily(kclTargetInfo target) { return getDevice(target).family; }
const char* kclGetChip(kclTargetInfo target) { return getDevice(target).chip; }
uint64_t kclGetChipOptions(kclTargetInfo target) { return getDevice(target).options; }
