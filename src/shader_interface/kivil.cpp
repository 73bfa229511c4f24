// Texts, token streams and macros of KIVIL for clients.
#include "shader_interface/kivil.h"

#include <cstring>
#include <new>

#include "ilc/kivil/assembler.h"
#include "ilc/kivil/disassembler.h"
#include "ilc/kivil/macros.h"
#include "support/float_environment.h"

using namespace ilc::kivil;

namespace {

// The callback takes a va_list, so the variable arguments are packed into one here. The attribute
// has the compiler check them against the format, which is parameter 3.
__attribute__((format(printf, 3, 4))) void print(SCPrintCallback callback, void* client, const char* format,
                                                 ...) {
  va_list arguments;
  va_start(arguments, format);
  callback(client, "", format, arguments);
  va_end(arguments);
}

}  // namespace

_E_SC_RETURNCODE ILMacroExpand(void* client, const void* tokens, uint32_t words,
                               void* (*allocate)(void* client, uint32_t size), int,
                               SCExpandedTokens* result) try {
  if (!tokens || !allocate || !result) return E_SC_NOT_INITIALIZED;
  const MacroExpansion expansion = expandMacros(static_cast<const uint32_t*>(tokens), words);
  // An empty expansion asks the client for no memory: the tokens are null, the size is 0 and the
  // call still succeeds.
  const auto size = static_cast<uint32_t>(expansion.tokens.size() * sizeof(uint32_t));
  *result = {expansion.status, expansion.macro, size ? allocate(client, size) : nullptr, size};
  // The status, the macro and the size are stored by now, so the client gets them even when its
  // memory ran out.
  if (size != 0 && !result->tokens) return E_SC_OUT_OF_MEMORY;
  if (size != 0) std::memcpy(result->tokens, expansion.tokens.data(), size);
  return E_SC_OK;
} catch (const std::bad_alloc&) {
  return E_SC_OUT_OF_MEMORY;
}

void SCDumpILShader(void* client, const void* tokens, uint32_t size, SCPrintCallback callback) try {
  if (!tokens || !callback) return;
  // The size counts bytes but the disassembler takes words: 10 bytes make 2 words and the last 2
  // bytes are dropped. A line goes through "%s" because a percent sign in it would otherwise be
  // read as a format.
  disassemble(static_cast<const uint32_t*>(tokens), size / sizeof(uint32_t),
              [&](const std::string& line) { print(callback, client, "%s", line.c_str()); });
} catch (const std::bad_alloc&) {
  print(callback, client, "There isn't enough memory to print the rest.\n");
}

extern "C" int32_t ILXltText2Stream(const _XLT_SOURCE* source, const _XLT_CALLBACKS* callbacks,
                                    bool* usesGenericIo, bool* readsFog) try {
  if (!source || !source->text || !callbacks) return 0;
  const kcl::DefaultFloatEnvironment floats;
  Assembly assembly = assemble(source->text, [&](const std::string& message) {
    if (callbacks->printfFn) callbacks->printfFn(callbacks->clientData, message.c_str());
  });
  if (usesGenericIo) *usesGenericIo = assembly.usesGenericIo;
  if (readsFog) *readsFog = assembly.readsFog;
  const auto size = static_cast<uint32_t>(assembly.tokens.size() * sizeof(uint32_t));
  // The tokens are handed over even after errors, which the return value tells. They lie in a
  // local vector, so the pointer is good only until this function returns.
  if (callbacks->outputBufferFn)
    callbacks->outputBufferFn(callbacks->clientData, assembly.tokens.data(), size);
  return assembly.errors == 0;
} catch (const std::bad_alloc&) {
  return 0;
}
