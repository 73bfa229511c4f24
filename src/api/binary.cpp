#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>

#include "api/compiler.h"
#include "api/driver.h"
#include "frame/bif/bif.h"
#include "frame/options.h"
#include "frame/records.h"

// The life of a binary record: made anew, from an image or from another record, and written out again.
namespace kcl {
namespace {

constexpr size_t kOlderOptionsSize = offsetof(kclBinaryOptions, alloc);

uint16_t machineOf(uint32_t arch) { return kBifMachines[arch < kBifMachines.size() ? arch : 0]; }

uint32_t archOf(const bifbase& container) {
  uint16_t machine = 0;
  uint32_t platform = 0;
  if (!container.getTarget(&machine, &platform) || platform != BIF_PLATFORM_30) return KCL_ARCH_X86_64;
  const auto* found = std::find(kBifMachines.begin() + KCL_ARCH_X86, kBifMachines.end(), machine);
  return found != kBifMachines.end() ? static_cast<uint32_t>(found - kBifMachines.begin()) : +KCL_ARCH_X86_64;
}

bool is64Bit(const kclTargetInfo* target) {
  return target && (target->arch == KCL_ARCH_X86_64 || target->arch == KCL_ARCH_HSAIL_64 ||
                    target->arch == KCL_ARCH_KIVIL_64);
}

bool areSound(const kclBinaryOptions& options, const kclTargetInfo* target) {
  const bool isKnown =
      options.size == 0 || options.size == kOlderOptionsSize || options.size == sizeof options;
  return isKnown && (options.elfClass == 1 || (options.elfClass == 2 && is64Bit(target))) &&
         (options.elfEncoding == 1 || options.elfEncoding == 2);
}

struct ReleaseBinary {
  void operator()(kclBinary* binary) const { kclBinaryFini(binary); }
};
using BinaryPointer = std::unique_ptr<kclBinary, ReleaseBinary>;

kclAllocCallback allocatorOf(size_t recordSize, const kclBinaryOptions* options) {
  const bool hasCallback = recordSize == sizeof(kclBinary) && options && options->size == sizeof *options;
  return hasCallback && options->alloc ? options->alloc : std::malloc;
}

// A record without container and options.
BinaryPointer constructBinary(size_t size, const kclTargetInfo* target, const kclBinaryOptions* options) {
  if (size == kOldestBinarySize) size = kOlderBinarySize;
  if (size != kOlderBinarySize && size != sizeof(kclBinary)) return nullptr;
  auto* binary = static_cast<kclBinary*>(allocate(allocatorOf(size, options), size));
  if (!binary) return nullptr;
  std::memset(binary, 0, size);
  binary->size = size;
  binary->target = target ? *target : kclTargetInfo{sizeof(kclTargetInfo), KCL_ARCH_UNKNOWN, 0};
  binary->binaryOptions.size = size == kOlderBinarySize ? kOlderOptionsSize : sizeof(kclBinaryOptions);
  kclutCopyBinOpts(&binary->binaryOptions, options, is64Bit(target));

  kclDeviceCaps* caps = kclutGetCaps(binary);
  caps->size = sizeof *caps;
  for (uint32_t bit : {KCL_CAP_KEEP_SOURCE, KCL_CAP_KEEP_LLVMIR, KCL_CAP_KEEP_CG, KCL_CAP_KEEP_EXE})
    setFlag(caps, bit);
  return BinaryPointer(binary);
}

bool hasKnownLayout(const kclBinary& binary) {
  return binary.size == kOldestBinarySize || binary.size == kOlderBinarySize || binary.size == sizeof binary;
}

// Null for whatever is no record or has no container.
bifbase* containerOf(const kclBinary* binary) {
  return binary && hasKnownLayout(*binary) ? kclutGetBIF(binary) : nullptr;
}

// Null when the container can't be made of the arguments.
template <class Container, class... Arguments>
bifbase* makeContainer(const kclBinary& binary, const Arguments&... arguments) {
  bifbase* container = createOwned<Container>(binary, arguments...);
  if (!container->failed()) return container;
  destroyOwned(binary, container);
  return nullptr;
}

// A copy of the record with its container in another layout, or in the same one.
template <class Layout>
BinaryPointer createELFCopy(const kclBinary& source) {
  const bool hasOptions = source.size != kOldestBinarySize;
  BinaryPointer copy =
      constructBinary(source.size, &source.target, hasOptions ? &source.binaryOptions : nullptr);
  if (!copy) return nullptr;
  if (hasOptions) *kclutGetCaps(copy.get()) = *kclutGetCaps(const_cast<kclBinary*>(&source));
  ensureOptions(*copy);
  if (source.options) {
    const std::string& text = kclutGetOptions(&source)->optionText;
    kiv::option::parseAllOptions(text, *kclutGetOptions(copy.get()), false);
  }
  copy->container = makeContainer<Layout>(*copy, *kclutGetBIF(&source));
  return copy->container ? std::move(copy) : nullptr;
}

kclError makeEmpty(kclBinary& binary, const kclTargetInfo* target) {
  const auto elfClass = static_cast<uint8_t>(binary.binaryOptions.elfClass);
  const auto elfEncoding = static_cast<uint8_t>(binary.binaryOptions.elfEncoding);
  bifbase* container = makeContainer<bifbase>(binary, elfClass, elfEncoding, nullptr, 0, kclutAlloc(&binary),
                                              kclutFree(&binary));
  if (!container) return KCL_ERROR_ELF;
  binary.container = container;
  if (target) {
    container->setTarget(machineOf(target->arch), BIF_PLATFORM_30);
    container->setElfFlags(target->chip);
  }
  container->setType(elf::kTypeRelocatable);
  container->detectBIFVersion();
  ensureOptions(binary);
  return KCL_SUCCESS;
}

kclError openImage(kclBinary& binary, const void* data, size_t size) {
  const auto elfEncoding = static_cast<uint8_t>(binary.binaryOptions.elfEncoding);
  bifbase* container = makeContainer<bifbase>(binary, uint8_t{1}, elfEncoding, data, size);
  if (!container) return KCL_ERROR_ELF;
  binary.container = container;

  // The library works on the 3.0 layout. What can't be brought into it stays as it is.
  if (container->version() != BIF_VERSION_30) {
    if (bifbase* newer = makeContainer<bif30>(binary, *container)) {
      destroyOwned(binary, container);
      binary.container = container = newer;
    }
  }
  constexpr size_t classByte = 4;
  binary.binaryOptions.elfClass = static_cast<const uint8_t*>(data)[classByte];
  binary.target.arch = archOf(*container);
  binary.target.chip = container->getChip();
  return KCL_SUCCESS;
}

// The record when all went well; otherwise it is released.
kclBinary* finish(BinaryPointer binary, kclError result, kclError* error) {
  if (error) *error = result;
  return result == KCL_SUCCESS ? binary.release() : nullptr;
}

}  // namespace
}  // namespace kcl

using namespace kcl;

kclBinary* kclBinaryInit(size_t size, const kclTargetInfo* target, const kclBinaryOptions* options,
                         kclError* error) {
  if (options && !areSound(*options, target)) return finish(nullptr, KCL_ERROR_ARGUMENT, error);
  BinaryPointer binary = constructBinary(size, target, options);
  if (!binary) return finish(nullptr, KCL_ERROR_MEMORY, error);
  const kclError result = guarded([&] { return makeEmpty(*binary, target); });
  return finish(std::move(binary), result, error);
}

kclError kclBinaryFini(kclBinary* binary) {
  if (!binary) return KCL_SUCCESS;
  if (!hasKnownLayout(*binary)) return KCL_ERROR_ARGUMENT;
  destroyOwned(*binary, kclutGetBIF(binary));
  destroyOwned(*binary, kclutGetOptions(binary));
  kclutFree(binary)(binary);
  return KCL_SUCCESS;
}

kclBinary* kclReadFromMem(const void* data, size_t size, kclError* error) {
  if (!data || size == 0) return finish(nullptr, KCL_ERROR_ARGUMENT, error);
  BinaryPointer binary = constructBinary(sizeof(kclBinary), nullptr, nullptr);
  if (!binary) return finish(nullptr, KCL_ERROR_MEMORY, error);
  const kclError result = guarded([&] { return openImage(*binary, data, size); });
  return finish(std::move(binary), result, error);
}

kclBinary* kclReadFromFile(const char* path, kclError* error) {
  if (!path) return finish(nullptr, KCL_ERROR_FILE, error);
  std::optional<std::string> image;
  const kclError result = guarded([&] {
    image = readFile(path);
    return image ? KCL_SUCCESS : KCL_ERROR_SYSTEM;
  });
  if (result != KCL_SUCCESS) return finish(nullptr, result, error);
  return kclReadFromMem(image->data(), image->size(), error);
}

kclError kclWriteToMem(kclBinary* binary, void** data, size_t* size) {
  if (!containerOf(binary) || !data || !size) return KCL_ERROR_ARGUMENT;
  *data = nullptr;
  *size = 0;
  return guarded([&] {
    *data = kclutGetBIF(binary)->serialize(size);
    return *data ? KCL_SUCCESS : KCL_ERROR_ELF;
  });
}

kclError kclWriteToFile(kclBinary* binary, const char* path) {
  if (!path) return KCL_ERROR_ARGUMENT;
  void* data = nullptr;
  size_t size = 0;
  const kclError error = kclWriteToMem(binary, &data, &size);
  if (error != KCL_SUCCESS) return error;
  FILE* file = std::fopen(path, "wb");
  bool isWritten = file && std::fwrite(data, 1, size, file) == size;
  if (file && std::fclose(file) != 0) isWritten = false;
  kclutFree(binary)(data);
  return isWritten ? KCL_SUCCESS : KCL_ERROR_SYSTEM;
}

kclBinary* kclCreateFromBinary(const kclBinary* binary, uint32_t version) {
  if (!containerOf(binary)) return nullptr;
  BinaryPointer copy;
  guarded([&] {
    if (version == BIF_VERSION_20) copy = createELFCopy<bif20>(*binary);
    if (version == BIF_VERSION_21) copy = createELFCopy<bif21>(*binary);
    if (version == BIF_VERSION_30) copy = createELFCopy<bif30>(*binary);
    return KCL_SUCCESS;
  });
  return copy.release();
}

uint32_t kclBinaryVersion(const kclBinary* binary) {
  return containerOf(binary) ? kclutGetBIF(binary)->version() : 0;
}

void kclDumpBinary(const kclBinary* binary) {
  if (!containerOf(binary)) return;
  guarded([&] { return kclutGetBIF(binary)->dump(), KCL_SUCCESS; });
}

kclError kclFreeMem(const kclBinary* binary, void* memory) {
  return binary && memory ? KCL_SUCCESS : KCL_ERROR_ARGUMENT;
}
