#pragma once
#include "ilc/ir/channels.h"
#include "sc/ir/inst_classes.h"
#include "sc/target/target_info.h"

namespace ilc {

// How a program says that the elements of a raw or structured buffer look. Without a format they are dwords.
struct ElementFormat {
  int32_t format = 0;
  int32_t numberFormat = 0;

  explicit operator bool() const { return format != 0 || numberFormat != 0; }
  // The same for so many neighbours. Some chips only know three dwords as an element.
  ElementFormat For(int count, const sc::TargetInfo& target) const {
    constexpr int32_t k32 = 4, kUint = 5;
    const bool isElement = !*this && count == 3 && !target.HasHwOpcode(sc::op::buffer_load_dwordx3);
    return isElement ? ElementFormat{k32, kUint} : *this;
  }
  // Of one component, in bytes. 0: they are packed.
  uint32_t size() const {
    constexpr uint8_t kSizes[] = {4, 1, 2, 1, 4, 2, 0, 0, 0, 0, 1, 4, 2, 4, 4};
    return format >= 0 && format < static_cast<int32_t>(std::size(kSizes)) ? kSizes[format] : 0;
  }
  // With which channel a load begins that writes these ones.
  int FirstChannel(int first, int last) const {
    if (size() == 0) return 0;
    // Several small components have to be aligned together.
    return size() < 4 && first == 1 && last > 1 ? 0 : first;
  }
  // For an access to so many components at once.
  void SetFields(sc::SCInstMemBuf* access, int count) const {
    constexpr uint8_t k8[] = {1, 3, 10, 10}, k16[] = {2, 5, 12, 12}, k32[] = {4, 11, 13, 14};
    const uint8_t* bySize = size() == 1 ? k8 : size() == 2 ? k16 : k32;
    access->dfmt = size() == 0 ? static_cast<uint32_t>(format) : bySize[count - 1];
    access->nfmt = static_cast<uint32_t>(numberFormat);
  }
};

}  // namespace ilc
