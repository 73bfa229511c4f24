#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "kcl_multi_binary.h"

// A program among others, for one machine and shader type. Its lists belong to someone else, except for those
// that an image holds in another form.
struct PEMabiEncodingInfo : PEMabiEncodingDescription {
  PEMabiEncodingInfo() : PEMabiEncodingDescription{} {}
  explicit PEMabiEncodingInfo(const PEMabiEncodingDescription& description)
      : PEMabiEncodingDescription(description) {}

  uint32_t subConstantBufferCount = 0;
  const void* subConstantBuffers = nullptr;
  std::shared_ptr<const std::vector<PEMabiLiteralConstant>> unpackedConstants;
  std::shared_ptr<const std::vector<PEMabiSymbol>> unpackedSymbols;
};

struct PEMabiMultiBinaryInfo {
  // The first one that matches, else null.
  PEMabiEncodingInfo* find(uint32_t machine, uint32_t type) const;

  std::vector<std::unique_ptr<PEMabiEncodingInfo>> encodings;
};

namespace kcl::pemabi {

// None when the record holds an encoding twice, or more than an image can.
std::optional<std::vector<uint8_t>> pack(const PEMabiMultiBinaryInfo& record);

// Callers don't tell how long an image is. But an image tells the size of each part twice, and nothing is
// read by a number that the other one contradicts: one damaged number never leads outside.

// The size that an image has by its headers, 0 when it is none.
uint32_t sizeOf(const uint8_t* image);
// Fills an empty record. False when the image is damaged or holds no encoding.
bool unpack(PEMabiMultiBinaryInfo& record, const uint8_t* image);

}  // namespace kcl::pemabi
