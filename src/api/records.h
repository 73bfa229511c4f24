#pragma once
#include <string_view>

#include "kcl.h"

class bifbase;
namespace kiv::option {
class Options;
}

// Small services around the records that cross the interface, whichever layout a record has.
namespace kcl {

// Who allocates for a record: its callback, or malloc and free where it has none.
kclAllocCallback kclutAlloc(const kclCompilerOptions* options);
kclFreeCallback kclutFree(const kclCompilerOptions* options);
kclAllocCallback kclutAlloc(const kclCompiler* compiler);
kclFreeCallback kclutFree(const kclCompiler* compiler);
kclAllocCallback kclutAlloc(const kclBinary* binary);
kclFreeCallback kclutFree(const kclBinary* binary);

// True when an options record reaches as far as its callbacks.
bool hasCallbacks(const kclCompilerOptions* options);

// The parts of a binary record. The capabilities lie behind the binary options, whose size depends on the
// record's layout.
inline bifbase* kclutGetBIF(const kclBinary* binary) { return static_cast<bifbase*>(binary->container); }
inline kiv::option::Options* kclutGetOptions(const kclBinary* binary) {
  return static_cast<kiv::option::Options*>(binary->options);
}
inline kclBinaryOptions* kclutGetBinOpts(kclBinary* binary) { return &binary->binaryOptions; }
inline kclTargetInfo* kclutGetTargetInfo(kclBinary* binary) { return &binary->target; }
kclDeviceCaps* kclutGetCaps(kclBinary* binary);

// Bits of the capabilities, 0 to 127.
void setFlag(kclDeviceCaps* caps, uint32_t bit);
void clearFlag(kclDeviceCaps* caps, uint32_t bit);
void flipFlag(kclDeviceCaps* caps, uint32_t bit);
bool checkFlag(const kclDeviceCaps* caps, uint32_t bit);

// Fills in the binary options of a new record, whose size tells its layout, from options of any layout.
// Without a source, or with one of size 0, they get their defaults; the ELF class then follows `is64Bit`.
void kclutCopyBinOpts(kclBinaryOptions* to, const kclBinaryOptions* from, bool is64Bit);

// True for LLVM bitcode.
inline bool isBcMagic(std::string_view data) { return data.substr(0, 2) == "BC"; }

// Decide what the binary keeps: as the options say, or nothing but device code.
void setOptionCaps(const kiv::option::Options& options, kclDeviceCaps* caps);
void setEncryptCaps(kclDeviceCaps* caps);
void initElfDeviceCaps(kclBinary* binary);

}  // namespace kcl
