/*
 * Supplies link-time fallbacks for the public kcl calls and for their if_kcl counterparts in
 * namespace kcl. A call that returns kclError gives the code directly; one that returns a pointer
 * and takes an error parameter goes through one helper, which stores the code and gives null.
 * Where the signature has no room for an error, the result is null, zero or an empty string, or
 * nothing happens. The functions share no state, need no order of calls and leave their arguments
 * alone except for the error.
 */
#include "api/devices.h"
#include "api/phases.h"

// The functions of the interface that aren't built yet. They answer that they are unsupported, and are weak:
// a definition elsewhere takes their place, after which the one here can go.
#define PENDING __attribute__((weak))

namespace {

// The result is nullptr_t so that one helper serves kclBinary* and const void* alike, since it
// converts to either. A null error pointer is allowed; the caller then has just the null result to
// go by.
std::nullptr_t unsupported(kclError* error) {
  if (error) *error = KCL_ERROR_UNSUPPORTED;
  return nullptr;
}

}  // namespace

namespace kcl {

// There is no error parameter, so a caller can't tell this zero from a real answer.
PENDING uint32_t getLibraryType(const kclTargetInfo*) { return 0; }
PENDING const char* getDeviceName(const kclTargetInfo*) { return ""; }

// The size isn't written on this path, so a caller must look at the result or the error before it
// reads the size.
PENDING const void* if_kclRetrieveType(kclCompiler*, kclBinary*, const char*, size_t*, kclType,
                                       kclError* error) {
  return unsupported(error);
}
// A replacement has to keep the namespace and the exact parameter types: a different signature is
// another overload, and calls with this one would still end here.
PENDING kclError if_kclSetType(kclCompiler*, kclBinary*, const char*, kclType, const void*, size_t) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclError if_kclConvertType(kclCompiler*, kclBinary*, const char*, kclType) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclError if_kclDisassemble(kclCompiler*, kclBinary*, const char*, kclLogCallback) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING const void* if_kclGetDeviceBinary(kclCompiler*, kclBinary*, const char*, size_t*, kclError* error) {
  return unsupported(error);
}
PENDING kclError if_kclInsertSection(kclCompiler*, kclBinary*, const void*, size_t, kclSection) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING const void* if_kclExtractSection(kclCompiler*, kclBinary*, size_t*, kclSection, kclError* error) {
  return unsupported(error);
}
PENDING kclError if_kclRemoveSection(kclCompiler*, kclBinary*, kclSection) { return KCL_ERROR_UNSUPPORTED; }
PENDING kclError if_kclInsertSymbol(kclCompiler*, kclBinary*, const void*, size_t, kclSection, const char*) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING const void* if_kclExtractSymbol(kclCompiler*, kclBinary*, size_t*, kclSection, const char*,
                                        kclError* error) {
  return unsupported(error);
}
PENDING kclError if_kclRemoveSymbol(kclCompiler*, kclBinary*, kclSection, const char*) {
  return KCL_ERROR_UNSUPPORTED;
}
// Neither the buffer nor the size is written. A caller that asks for the size first and then
// allocates must stop at this error.
PENDING kclError if_kclQueryInfo(kclCompiler*, kclBinary*, kclQuery, const char*, void*, size_t*) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclError if_kclDbgAddArgument(kclCompiler*, kclBinary*, const char*, const char*, bool) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclError if_kclDbgRemoveArgument(kclCompiler*, kclBinary*, const char*, const char*) {
  return KCL_ERROR_UNSUPPORTED;
}

}  // namespace kcl

// The public calls answer by themselves and don't forward to the if_kcl functions, so replacing
// if_kclDisassemble alone leaves this one unsupported.
PENDING kclError kclDisassemble(kclCompiler*, kclBinary*, const char*, kclLogCallback) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclBinary* kclBinaryInit(size_t, const kclTargetInfo*, const kclBinaryOptions*, kclError* error) {
  return unsupported(error);
}
PENDING kclError kclBinaryFini(kclBinary*) { return KCL_ERROR_UNSUPPORTED; }
PENDING kclBinary* kclReadFromMem(const void*, size_t, kclError* error) { return unsupported(error); }
PENDING kclBinary* kclReadFromFile(const char*, kclError* error) { return unsupported(error); }
// Both outputs stay as they were, so there is no buffer to hand to kclFreeMem afterwards.
PENDING kclError kclWriteToMem(kclBinary*, void**, size_t*) { return KCL_ERROR_UNSUPPORTED; }
PENDING kclError kclWriteToFile(kclBinary*, const char*) { return KCL_ERROR_UNSUPPORTED; }
PENDING kclBinary* kclCreateFromBinary(const kclBinary*, uint32_t) { return nullptr; }
PENDING uint32_t kclBinaryVersion(const kclBinary*) { return 0; }
PENDING void kclDumpBinary(const kclBinary*) {}
PENDING kclError kclFreeMem(const kclBinary*, void*) { return KCL_ERROR_UNSUPPORTED; }
PENDING kclError kclInsertSection(kclCompiler*, kclBinary*, const void*, size_t, kclSection) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING const void* kclExtractSection(kclCompiler*, kclBinary*, size_t*, kclSection, kclError* error) {
  return unsupported(error);
}
PENDING kclError kclRemoveSection(kclCompiler*, kclBinary*, kclSection) { return KCL_ERROR_UNSUPPORTED; }
PENDING kclError kclInsertSymbol(kclCompiler*, kclBinary*, const void*, size_t, kclSection, const char*) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING const void* kclExtractSymbol(kclCompiler*, kclBinary*, size_t*, kclSection, const char*,
                                     kclError* error) {
  return unsupported(error);
}
PENDING kclError kclRemoveSymbol(kclCompiler*, kclBinary*, kclSection, const char*) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclError kclSetType(kclCompiler*, kclBinary*, const char*, kclType, const void*, size_t) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING const void* kclRetrieveType(kclCompiler*, kclBinary*, const char*, size_t*, kclType,
                                    kclError* error) {
  return unsupported(error);
}
PENDING kclError kclConvertType(kclCompiler*, kclBinary*, const char*, kclType) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING const void* kclGetDeviceBinary(kclCompiler*, kclBinary*, const char*, size_t*, kclError* error) {
  return unsupported(error);
}
PENDING kclError kclQueryInfo(kclCompiler*, kclBinary*, kclQuery, const char*, void*, size_t*) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclError kclDbgAddArgument(kclCompiler*, kclBinary*, const char*, const char*, bool) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclError kclDbgRemoveArgument(kclCompiler*, kclBinary*, const char*, const char*) {
  return KCL_ERROR_UNSUPPORTED;
}
PENDING kclError kclGetArchInfo(const char**, size_t*) { return KCL_ERROR_UNSUPPORTED; }
PENDING kclError kclGetDeviceInfo(const char*, const char**, size_t*) { return KCL_ERROR_UNSUPPORTED; }
// The record comes back by value and can't be null, so the error is what tells failure. The helper
// is called just to store it, and its null is dropped. The record carries its own size and two
// zeros.
PENDING kclTargetInfo kclGetTargetInfo(const char*, const char*, kclError* error) {
  unsupported(error);
  return {sizeof(kclTargetInfo), 0, 0};
}
PENDING kclTargetInfo kclGetTargetInfoFromChipID(const char*, uint32_t, kclError* error) {
  unsupported(error);
  return {sizeof(kclTargetInfo), 0, 0};
}
// Null comes without an error, so test it before using it as a string.
PENDING const char* kclGetArchitecture(kclTargetInfo) { return nullptr; }
PENDING const char* kclGetFamily(kclTargetInfo) { return nullptr; }
PENDING const char* kclGetChip(kclTargetInfo) { return nullptr; }
PENDING uint64_t kclGetChipOptions(kclTargetInfo) { return 0; }
