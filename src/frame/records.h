#pragma once
#include <memory>
#include <new>
#include <string_view>

#include "kcl.h"

namespace kiv::option {
class Options;
}

// Small services around the records that cross the interface, whichever layout a record has.
namespace kcl {

class bifbase;

// Who allocates for a record: its callback, or malloc and free where it has none.
kclAllocCallback kclutAlloc(const kclCompilerOptions* options);
kclFreeCallback kclutFree(const kclCompilerOptions* options);
kclAllocCallback kclutAlloc(const kclCompiler* compiler);
kclFreeCallback kclutFree(const kclCompiler* compiler);
kclAllocCallback kclutAlloc(const kclBinary* binary);
kclFreeCallback kclutFree(const kclBinary* binary);

// For where no exception may go through: null when there is no memory, which a callback may also say by
// throwing.
void* allocate(kclAllocCallback callback, size_t size);

// Makes an object that a binary owns, in memory from the binary's callback, and destroys it. Without memory
// the first throws std::bad_alloc.
template <class Object, class... Arguments>
Object* createOwned(const kclBinary& binary, const Arguments&... arguments) {
  std::unique_ptr<void, kclFreeCallback> memory(kclutAlloc(&binary)(sizeof(Object)), kclutFree(&binary));
  if (!memory) throw std::bad_alloc();
  new (memory.get()) Object(arguments...);
  return static_cast<Object*>(memory.release());
}
template <class Object>
void destroyOwned(const kclBinary& binary, Object* object) {
  if (!object) return;
  object->~Object();
  const kclFreeCallback release = kclutFree(&binary);
  release(object);
}

// Sizes of the binary records that came before. The second lacks the callbacks of the binary options. Nothing
// but the first 40 bytes is known of the first, so it can only be copied, written and released.
constexpr size_t kOldestBinarySize = 80, kOlderBinarySize = 104;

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
bool checkFlag(const kclDeviceCaps* caps, uint32_t bit);

// Fills in the binary options of a new record, whose size tells its layout, from options of any layout.
// Without a source, or with one of size 0, they get their defaults; the ELF class then follows `is64Bit`.
void kclutCopyBinOpts(kclBinaryOptions* to, const kclBinaryOptions* from, bool is64Bit);

// True for bare LLVM bitcode, and for bitcode with or without its wrapper.
inline bool isBcMagic(std::string_view data) { return data.substr(0, 2) == "BC"; }
inline bool isBitcode(std::string_view data) {
  return isBcMagic(data) ? data.substr(2, 2) == "\xC0\xDE" : data.substr(0, 4) == "\xDE\xC0\x17\x0B";
}

// Decide what the binary keeps: as the options say, or nothing but device code.
void setOptionCaps(const kiv::option::Options& options, kclDeviceCaps* caps);
void setEncryptCaps(kclDeviceCaps* caps);
void initElfDeviceCaps(kclBinary* binary);

}  // namespace kcl
