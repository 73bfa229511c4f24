#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "kcl.h"

// What a binary stores about each kernel, as the symbol of kind BIF_SYMBOL_KERNEL_METADATA: sizes, flags,
// arguments and printf formats.
namespace kcl {

// The sizes, counts, lengths and pointers in `record` and `header` are those of the stored form. Writing
// fills them in anew from the texts and lists here.
struct KernelArgument {
  kclArgument record = kclArgument();
  std::string name, typeName;
};

struct KernelPrintf {
  uint32_t id = 0;
  std::vector<uint32_t> sizes;  // of the arguments, in bytes
  std::string format;
};

struct KernelMetadata {
  kclMetadata header = kclMetadata();
  std::string kernelName, deviceName;
  std::vector<KernelArgument> arguments;
  std::vector<KernelPrintf> printfs;
};

// None when the data are damaged.
std::optional<KernelMetadata> deserializeCLMetadata(const void* data, size_t size);

// The stored form, in which all pointers are null: its readers go by the lengths.
std::vector<uint8_t> writeMetadata(const KernelMetadata& metadata);

// The records with their texts behind them. Pointers are set for bytes that lie at `place`; null leaves them
// null.
std::vector<uint8_t> writeArguments(const std::vector<KernelArgument>& arguments, const void* place);
std::vector<uint8_t> writePrintfs(const std::vector<KernelPrintf>& printfs, const void* place);

}  // namespace kcl
