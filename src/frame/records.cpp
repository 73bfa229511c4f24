#include "frame/records.h"

#include <cstdlib>

#include "frame/options.h"
#include "support/host_call.h"

// Allocators, binary options and capabilities of the records.
namespace kcl {
namespace {

// Records of the layout before this one end their binary options before the callbacks.
bool hasCallbacks(const kclBinary* binary) { return binary->size == sizeof(kclBinary); }

}  // namespace

bool hasCallbacks(const kclCompilerOptions* options) {
  return options && options->size >= sizeof(kclCompilerOptions);
}

kclAllocCallback kclutAlloc(const kclCompilerOptions* options) {
  return hasCallbacks(options) && options->alloc ? options->alloc : std::malloc;
}

kclFreeCallback kclutFree(const kclCompilerOptions* options) {
  return hasCallbacks(options) && options->free ? options->free : std::free;
}

kclAllocCallback kclutAlloc(const kclCompiler* compiler) {
  return compiler->size == sizeof(kclCompiler) && compiler->alloc ? compiler->alloc : std::malloc;
}

kclFreeCallback kclutFree(const kclCompiler* compiler) {
  return compiler->size == sizeof(kclCompiler) && compiler->free ? compiler->free : std::free;
}

kclAllocCallback kclutAlloc(const kclBinary* binary) {
  return hasCallbacks(binary) && binary->binaryOptions.alloc ? binary->binaryOptions.alloc : std::malloc;
}

kclFreeCallback kclutFree(const kclBinary* binary) {
  return hasCallbacks(binary) && binary->binaryOptions.free ? binary->binaryOptions.free : std::free;
}

void* allocate(kclAllocCallback callback, size_t size) {
  return callHost([&] { return callback(size); });
}

kclDeviceCaps* kclutGetCaps(kclBinary* binary) {
  if (hasCallbacks(binary)) return &binary->caps;
  return reinterpret_cast<kclDeviceCaps*>(&binary->binaryOptions.alloc);
}

void kclutCopyBinOpts(kclBinaryOptions* to, const kclBinaryOptions* from, bool is64Bit) {
  constexpr size_t olderSize = offsetof(kclBinaryOptions, alloc);
  if (to == from) return;
  const bool isGiven = from && from->size != 0;
  if (isGiven && from->size != olderSize && from->size != sizeof *from) return;
  to->elfClass = isGiven ? from->elfClass : is64Bit ? 2 : 1;
  to->elfEncoding = isGiven ? from->elfEncoding : 1;
  to->name = isGiven ? from->name : "";
  to->value = isGiven ? from->value : 4;
  if (to->size != sizeof *to) return;
  const bool hasCallbacks = isGiven && from->size == sizeof *from;
  to->alloc = hasCallbacks && from->alloc ? from->alloc : std::malloc;
  to->free = hasCallbacks && from->free ? from->free : std::free;
}

void setFlag(kclDeviceCaps* caps, uint32_t bit) { caps->flags[bit / 32] |= 1u << bit % 32; }
void clearFlag(kclDeviceCaps* caps, uint32_t bit) { caps->flags[bit / 32] &= ~(1u << bit % 32); }
bool checkFlag(const kclDeviceCaps* caps, uint32_t bit) { return caps->flags[bit / 32] >> bit % 32 & 1; }

void setEncryptCaps(kclDeviceCaps* caps) {
  for (uint32_t bit :
       {KCL_CAP_KEEP_SOURCE, KCL_CAP_KEEP_LLVMIR, KCL_CAP_KEEP_CG, KCL_CAP_KEEP_SPIR, KCL_CAP_KEEP_KIVIL,
        KCL_CAP_KEEP_HSAIL, KCL_CAP_KEEP_DISASSEMBLY, KCL_CAP_KEEP_X86_TEXT})
    clearFlag(caps, bit);
  setFlag(caps, KCL_CAP_KEEP_EXE);
  setFlag(caps, KCL_CAP_ENCRYPTED);
}

void setOptionCaps(const kiv::option::Options& options, kclDeviceCaps* caps) {
  struct {
    const char* option;
    uint32_t bit;
  } constexpr keep[] = {
      {"bin-source", KCL_CAP_KEEP_SOURCE}, {"bin-llvmir", KCL_CAP_KEEP_LLVMIR},
      {"bin-cg", KCL_CAP_KEEP_CG},         {"bin-disasm", KCL_CAP_KEEP_DISASSEMBLY},
      {"bin-kivil", KCL_CAP_KEEP_KIVIL},   {"bin-hsail", KCL_CAP_KEEP_HSAIL},
      {"bin-as", KCL_CAP_KEEP_X86_TEXT},   {"bin-spir", KCL_CAP_KEEP_SPIR},
      {"bin-exe", KCL_CAP_KEEP_EXE},
  };
  for (const auto& [option, bit] : keep) options.boolean(option) ? setFlag(caps, bit) : clearFlag(caps, bit);
}

void initElfDeviceCaps(kclBinary* binary) {
  kclDeviceCaps* caps = kclutGetCaps(binary);
  if (caps->encrypt)
    setEncryptCaps(caps);
  else if (binary->options)
    setOptionCaps(*kclutGetOptions(binary), caps);
}

}  // namespace kcl
