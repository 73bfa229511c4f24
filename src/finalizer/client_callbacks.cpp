/*
 * Serves the shader compiler's requests and connects them to the compile in progress. The client
 * pointer is a handle that leads to the compiler, whose allocator is used, and to the compile
 * object, which takes output memory and debug text. setupClientFunctions puts the functions into
 * the interface table. Requests for a variable's place are answered from the map that
 * loadVariables stores in the binary, so that has to come first.
 */
#include "finalizer/client_callbacks.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#include "finalizer/loader_map.h"
#include "finalizer/sc_compile.h"
#include "frame/log.h"
#include "frame/records.h"

// What the shader compiler calls back for: memory, files, text and the places of variables. It is built apart
// from its clients, so no exception may reach it.
namespace kivcl {
namespace {

ShaderCompilerHandle& handle(void* client) { return *static_cast<ShaderCompilerHandle*>(client); }
scCompileImpl& object(void* client) { return *handle(client).user; }

// Without a client the memory is the C library's.
kclAllocCallback allocatorOf(void* client) {
  // Must choose by the same rule as releaserOf, or memory would be freed by a library that did not
  // allocate it.
  return client ? kcl::kclutAlloc(handle(client).compiler) : std::malloc;
}
kclFreeCallback releaserOf(void* client) {
  return client ? kcl::kclutFree(handle(client).compiler) : std::free;
}

void* scClientAllocSysMem(void* client, uint32_t size) {
  // The callback itself is compared, so a compiler that was given plain malloc takes the calloc
  // path too.
  const kclAllocCallback callback = allocatorOf(client);
  // Pages fresh from the system are zero already. The C library knows them.
  if (callback == std::malloc) return std::calloc(1, size);
  void* memory = kcl::allocate(callback, size);
  return memory ? std::memset(memory, 0, size) : nullptr;
}

// Gives 0 after freeing and 1 when there was nothing to free.
int32_t scClientFreeSysMem(void* client, void* memory) {
  if (!memory) return 1;
  releaserOf(client)(memory);
  return 0;
}

// For the code.
void* scClientLocalAllocShaderMem(void* client, uint32_t size, void** address) {
  // With a client the compile object keeps the memory. Without one it is plain zeroed memory that
  // the caller has to free.
  void* memory = client ? object(client).allocateOutput(size) : scClientAllocSysMem(client, size);
  if (address) *address = memory;
  return memory;
}
// For whatever else the output record refers to. The compile object owns both alike.
constexpr auto scClientAllocRetainedSysMem = scClientLocalAllocShaderMem;

// Answers 0 and leaves the output value untouched.
int32_t scClientQueryRegistry(void*, const char*, uint32_t*) { return 0; }

FILE* scClientOpenFile(void*, const char* name, int32_t mode) {
  // The mode is the index: 1 reads, 2 writes, 3 updates an existing file. Index 0 is a filler that
  // the range check keeps out.
  constexpr const char* modes[] = {nullptr, "r", "w", "r+"};
  return mode >= 1 && mode <= 3 ? std::fopen(name, modes[mode]) : nullptr;
}
// Nonzero means success here, the reverse of scClientFreeSysMem.
int32_t scClientCloseFile(void*, FILE* file) { return file && std::fclose(file) == 0; }
uint32_t scClientReadFile(void*, FILE* file, void* data, uint32_t size) {
  return file && data ? static_cast<uint32_t>(std::fread(data, 1, size, file)) : 0;
}
uint32_t scClientWriteFile(void*, FILE* file, const void* data, uint32_t size, uint32_t) {
  return file && data ? static_cast<uint32_t>(std::fwrite(data, 1, size, file)) : 0;
}

// On failure *offset stays unwritten. With HSA_ENABLE_AQL set to "0" the result is the address
// divided by 8, so 4096 becomes 512.
int32_t BrigDirectiveAllocOffset(void* client, uint32_t directive, uint64_t* offset) {
  const scStateBase* state = client ? object(client).state() : nullptr;
  if (!state || !state->compiler || !state->binary) return E_SC_NO_SUCH_DIRECTIVE;
  const std::optional<uint64_t> address = findVariable(state->compiler, state->binary, directive);
  if (!address) {
    kcl::appendLogToCL(state->compiler,
                       "A variable has no address yet: kclHsaLoader places those of a program compiled to "
                       "KCL_TYPE_CG.");
    return E_SC_NO_SUCH_DIRECTIVE;
  }
  *offset = isSwitchedOff("HSA_ENABLE_AQL") ? *address / 8 : *address;
  return E_SC_OK;
}

}  // namespace

int32_t scClientOutputDebugString(void* client, const char*, const char* format, va_list arguments) {
  va_list again;
  // The measuring call uses up the argument list, so the second pass needs its own copy, taken
  // beforehand.
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, arguments);
  int32_t result = length;
  try {
    if (length > 0) {
      std::string text(static_cast<size_t>(length), '\0');
      // The size includes the terminator, which lands on the string's own closing zero.
      std::vsnprintf(text.data(), text.size() + 1, format, again);
      object(client).appendDebugPrint(text);
    }
  } catch (const std::bad_alloc&) {
    // The exception ends here. The object is told that text was lost, and the caller gets -1.
    object(client).loseDebugPrint();
    result = -1;
  }
  va_end(again);
  return result;
}

// An unset variable, an empty one or "00" does not count as switched off.
bool isSwitchedOff(const char* variable) {
  const char* value = std::getenv(variable);
  return value && std::strcmp(value, "0") == 0;
}

void setupClientFunctions(_SC_SC2CLIENT_INTERFACE& client) {
  client.allocSysMem = scClientAllocSysMem;
  client.freeSysMem = scClientFreeSysMem;
  client.queryRegistry = scClientQueryRegistry;
  client.outputDebugString = scClientOutputDebugString;
  client.openFile = scClientOpenFile;
  client.closeFile = scClientCloseFile;
  client.writeFile = scClientWriteFile;
  client.readFile = scClientReadFile;
  client.allocShaderMem = scClientLocalAllocShaderMem;
  client.allocRetainedSysMem = scClientAllocRetainedSysMem;
  client.brigDirectiveAllocOffset = BrigDirectiveAllocOffset;
}

}  // namespace kivcl
