#include <algorithm>

#include "api/driver_call.h"
#include "api/phases.h"
#include "finalizer/kernel_metadata.h"
#include "finalizer/loader_map.h"
#include "frame/bif/bif.h"
#include "frame/devices.h"

// What a runtime asks about a kernel, the arguments that its debugger adds, and the entry that places
// variables.
namespace kcl {
namespace {

// ---- Stored metadata ----

kclError readStored(kclCompiler& compiler, kclBinary& binary, const char* kernel, KernelMetadata& metadata) {
  const oclBIFSymbolStruct& symbol = bifSymbol(BIF_SYMBOL_KERNEL_METADATA);
  size_t size = 0;
  kclError error = KCL_SUCCESS;
  const void* data = compiler.cl.extractSymbol(&compiler, &binary, &size, symbol.gpuSection,
                                               symbol.name(kernel).c_str(), &error);
  if (error != KCL_SUCCESS) return error;
  std::optional<KernelMetadata> stored = deserializeCLMetadata(data, data ? size : 0);
  if (!stored) return KCL_ERROR_ELF;
  metadata = std::move(*stored);
  return KCL_SUCCESS;
}

// Takes the place of what is stored already.
kclError store(kclCompiler& compiler, kclBinary& binary, const char* kernel, const KernelMetadata& metadata) {
  const oclBIFSymbolStruct& symbol = bifSymbol(BIF_SYMBOL_KERNEL_METADATA);
  const std::vector<uint8_t> data = writeMetadata(metadata);
  return compiler.cl.insertSymbol(&compiler, &binary, data.data(), data.size(), symbol.gpuSection,
                                  symbol.name(kernel).c_str());
}

// ---- Queries ----

using Bytes = std::vector<uint8_t>;

template <class Value>
Bytes bytesOf(const Value& value) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
  return {bytes, bytes + sizeof value};
}

// The answer as it has to lie at `place`.
Bytes answer(const KernelMetadata& metadata, kclQuery query, const void* place) {
  const kclMetadata& header = metadata.header;
  switch (query) {
    case KCL_QUERY_VERSION:
      return bytesOf(header.version);
    case KCL_QUERY_DEVICE_NAME:
      return {metadata.deviceName.begin(), metadata.deviceName.end()};
    case KCL_QUERY_MEMORY_SIZES:
      return bytesOf(header.memorySizes);
    case KCL_QUERY_FLAGS:
      return bytesOf(header.flags);
    case KCL_QUERY_UNIQUE_ID:
      return bytesOf(header.uniqueId);
    case KCL_QUERY_RESOURCE_IDS:
      return bytesOf(header.resourceIds);
    case KCL_QUERY_WORKGROUP_SIZE:
      return bytesOf(header.workgroupSize);
    case KCL_QUERY_SECOND_SIZE:
      return bytesOf(header.secondSize);
    case KCL_QUERY_ARGUMENTS:
      return writeArguments(metadata.arguments, place);
    case KCL_QUERY_PRINTF_FORMATS:
      // A kernel without formats needs no room, but whoever asks for the data gets the record at the end.
      return metadata.printfs.empty() && !place ? Bytes{} : writePrintfs(metadata.printfs, place);
    case KCL_QUERY_LAST:
      break;
  }
  return {};
}

bool isAnswered(kclQuery query, const kclBinary& binary) {
  const bool isForGpu =
      query == KCL_QUERY_FLAGS || query == KCL_QUERY_UNIQUE_ID || query == KCL_QUERY_RESOURCE_IDS;
  return !isForGpu || binary.target.arch != KCL_ARCH_X86;
}

// ---- Arguments for the debugger ----

constexpr const char* kDebugPrefix = "_debug_";
constexpr uint32_t kSlotSize = 16;  // each argument begins a slot of the constant buffer

// Where the argument lies in the constant buffer; null for kinds that don't lie there.
uint32_t* offsetOf(kclArgument& argument) {
  switch (argument.kind) {
    case KCL_ARGUMENT_IMAGE:
      return &argument.info.image.offset;
    case KCL_ARGUMENT_COUNTER:
      return &argument.info.counter.offset;
    case KCL_ARGUMENT_VALUE:
      return &argument.info.value.offset;
    case KCL_ARGUMENT_POINTER:
      return &argument.info.pointer.offset;
    case KCL_ARGUMENT_SEMAPHORE:
      return &argument.info.semaphore.offset;
    default:
      return nullptr;
  }
}

uint32_t elementSize(uint32_t dataType) {
  constexpr uint32_t firstType = 5;
  constexpr uint32_t sizes[] = {8, 4, 4, 4, 8, 4, 4, 8, 16, 16};
  return dataType >= firstType && dataType - firstType < std::size(sizes) ? sizes[dataType - firstType] : 4;
}

uint32_t sizeOf(const kclArgument& argument) {
  if (argument.kind != KCL_ARGUMENT_VALUE) return kSlotSize;
  return std::max(kSlotSize, argument.info.value.elements * elementSize(argument.info.value.dataType));
}

uint32_t nextOffset(std::vector<KernelArgument>& arguments) {
  uint32_t next = 0;
  for (KernelArgument& argument : arguments) {
    const uint32_t* offset = offsetOf(argument.record);
    if (offset && *offset >= next) next = *offset + sizeOf(argument.record);
  }
  return next;
}

constexpr uint32_t kDebugConstantBuffer = 2, kDebugDataType = 8;

kclArgument debugValue(uint32_t offset) {
  kclArgument argument = kclArgument();
  argument.kind = KCL_ARGUMENT_VALUE;
  argument.info.value = {4, kDebugConstantBuffer, offset, kDebugDataType};
  return argument;
}

kclArgument debugPointer(uint32_t offset, uint32_t buffer) {
  kclArgument argument = kclArgument();
  argument.kind = KCL_ARGUMENT_POINTER;
  argument.info.pointer.elements = 1;
  argument.info.pointer.constantBuffer = kDebugConstantBuffer;
  argument.info.pointer.offset = offset;
  argument.info.pointer.buffer = buffer;
  argument.info.pointer.alignment = 4;
  argument.info.pointer.dataType = kDebugDataType;
  argument.info.pointer.memory = 1;
  argument.info.pointer.access = 3;
  return argument;
}

}  // namespace

kclError if_kclQueryInfo(kclCompiler* compiler, kclBinary* binary, kclQuery query, const char* kernel,
                         void* data, size_t* size) {
  return guarded([&] {
    KernelMetadata metadata;
    const kclError error = readStored(*compiler, *binary, kernel, metadata);
    if (error != KCL_SUCCESS) return error;
    if (!isAnswered(query, *binary) || !size || (query == KCL_QUERY_LAST && data)) return KCL_ERROR_UNKNOWN;

    const Bytes bytes = answer(metadata, query, data);
    if (!data) {
      *size = bytes.size();
      return KCL_SUCCESS;
    }
    if (*size < bytes.size()) return KCL_ERROR_UNKNOWN;
    std::copy(bytes.begin(), bytes.end(), static_cast<uint8_t*>(data));
    return KCL_SUCCESS;
  });
}

kclError if_kclDbgAddArgument(kclCompiler* compiler, kclBinary* binary, const char* kernel,
                              const char* argument, bool byValue) {
  if (!isKivil(binary->target)) return KCL_ERROR_UNSUPPORTED;
  return guarded([&] {
    KernelMetadata metadata;
    const kclError error = readStored(*compiler, *binary, kernel, metadata);
    if (error != KCL_SUCCESS) return error;
    const uint32_t offset = nextOffset(metadata.arguments);
    const kclArgument record =
        byValue ? debugValue(offset) : debugPointer(offset, metadata.header.resourceIds[0]);
    metadata.arguments.push_back({record, std::string(kDebugPrefix) + argument, {}});
    return store(*compiler, *binary, kernel, metadata);
  });
}

kclError if_kclDbgRemoveArgument(kclCompiler* compiler, kclBinary* binary, const char* kernel,
                                 const char* argument) {
  if (!isKivil(binary->target)) return KCL_ERROR_UNSUPPORTED;
  return guarded([&] {
    KernelMetadata metadata;
    const kclError error = readStored(*compiler, *binary, kernel, metadata);
    if (error != KCL_SUCCESS) return error;

    std::vector<KernelArgument>& arguments = metadata.arguments;
    const auto removed = std::find_if(
        arguments.begin(), arguments.end(),
        [argument](const KernelArgument& each) { return each.name == std::string(kDebugPrefix) + argument; });
    if (removed == arguments.end()) return KCL_ERROR_ARGUMENT;
    const uint32_t* removedOffset = offsetOf(removed->record);
    const uint32_t hole = removedOffset ? *removedOffset : UINT32_MAX;
    arguments.erase(removed);
    for (KernelArgument& each : arguments) {
      uint32_t* offset = offsetOf(each.record);
      if (offset && *offset >= hole) *offset -= std::min(*offset, kSlotSize);
    }
    return store(*compiler, *binary, kernel, metadata);
  });
}

}  // namespace kcl

using namespace kcl;

kclError kclQueryInfo(kclCompiler* compiler, kclBinary* binary, kclQuery query, const char* kernel,
                      void* data, size_t* size) {
  if (!kernel || (!data && !size)) return KCL_ERROR_ARGUMENT;
  if (query > KCL_QUERY_LAST) return KCL_ERROR_QUERY;
  return callDriver(&kclClLoader::queryInfo, compiler, binary, query, kernel, data, size);
}

kclError kclDbgAddArgument(kclCompiler* compiler, kclBinary* binary, const char* kernel, const char* argument,
                           bool byValue) {
  if (!kernel || !argument) return KCL_ERROR_ARGUMENT;
  return callDriver(&kclClLoader::dbgAddArgument, compiler, binary, kernel, argument, byValue);
}

kclError kclDbgRemoveArgument(kclCompiler* compiler, kclBinary* binary, const char* kernel,
                              const char* argument) {
  if (!kernel || !argument) return KCL_ERROR_ARGUMENT;
  return callDriver(&kclClLoader::dbgRemoveArgument, compiler, binary, kernel, argument);
}

int kclHsaLoader(kclCompiler* compiler, kclBinary* binary, uint64_t context, kclProgramAllocCallback alloc,
                 kclSamplerSizeCallback samplerSize, kclSamplerCallback sampler) {
  if (!alloc || !samplerSize || !sampler) return 0;
  if (validateRecords(compiler, binary) != KCL_SUCCESS) return 0;
  bool loaded = false;
  guarded([&] {
    loaded = kivcl::loadVariables(compiler, binary, context, alloc, samplerSize, sampler);
    return KCL_SUCCESS;
  });
  return loaded;
}
