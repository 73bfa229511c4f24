#pragma once

namespace llvm {

// OpenCL's kinds of memory, as the IR numbers them. A flat pointer may point into any of the others.
enum OpenCLAddressSpace : unsigned {
  kPrivateSpace,
  kGlobalSpace,
  kConstantSpace,
  kLocalSpace,
  kFlatSpace,
  kRegionSpace,
};

// The device's own memory, which has the large objects.
constexpr bool isDeviceMemory(unsigned space) { return space == kGlobalSpace || space == kConstantSpace; }

}  // namespace llvm
