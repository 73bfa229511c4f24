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

}  // namespace llvm
