#include <string>
#include <vector>

#include "api/compiler.h"
#include "api/driver.h"
#include "api/phases.h"
#include "frame/log.h"

// The built-in driver of a link: joins the LLVM IR of several binaries in the first.
namespace kcl {
namespace {

// Gives the LLVM IR of a binary, or else its SPIR.
kclError extractBitcode(kclCompiler& compiler, kclBinary& binary, std::string& bitcode) {
  kclError error = KCL_SUCCESS;
  for (kclSection section : {KCL_SECTION_LLVMIR, KCL_SECTION_SPIR}) {
    size_t size = 0;
    error = KCL_SUCCESS;
    const void* data = compiler.cl.extractSection(&compiler, &binary, &size, section, &error);
    if (error != KCL_SUCCESS || !data) continue;
    bitcode.assign(static_cast<const char*>(data), size);
    return KCL_SUCCESS;
  }
  return error == KCL_SUCCESS ? KCL_ERROR_ELF : error;
}

// The library has no LLVM of its own yet to write a linked module with.
kclError storeLinkedModule(kclLlvmModule*) { return KCL_ERROR_LINK; }

kclError linkBinaries(kclCompiler& compiler, kclBinary& binary, uint32_t count, kclBinary** binaries,
                      kclLogCallback log) {
  kclLlvmContext* context = nullptr;
  kclLlvmModule* program = nullptr;
  std::vector<kclLlvmModule*> libraries(count);  // null for a binary that has no LLVM IR

  kclError error =
      runPhase(compiler, binary, log, compiler.fe.header, [&](kclLoaderData* data, kclError* error) {
        std::string bitcode;
        *error = extractBitcode(compiler, binary, bitcode);
        if (*error != KCL_SUCCESS) return;
        program = compiler.fe.toModule(data, bitcode.data(), bitcode.size(), context, error);
        for (uint32_t i = 0; i < count && *error == KCL_SUCCESS; ++i)
          if (extractBitcode(compiler, *binaries[i], bitcode) == KCL_SUCCESS)
            libraries[i] = compiler.fe.toModule(data, bitcode.data(), bitcode.size(), context, error);
      });
  if (error != KCL_SUCCESS) return error;

  const kclLoaderHeader& linker = headerFor(compiler.link, ownLinker, &kclLinkLoader::link);
  error = runPhase(compiler, binary, log, linker, [&](kclLoaderData* data, kclError* error) {
    program = compiler.link.link(data, program, count, libraries.data(), context, error);
  });
  return error == KCL_SUCCESS ? storeLinkedModule(program) : error;
}

}  // namespace

kclError if_kclLink(kclCompiler* compiler, kclBinary* binary, uint32_t count, kclBinary** binaries,
                    kclType type, const char*, kclLogCallback log) {
  if (!compiler || !binary || (count != 0 && !binaries)) return KCL_ERROR_ARGUMENT;
  kclError error = guarded([&] {
    if (type != KCL_TYPE_LLVMIR_BINARY && type != KCL_TYPE_RENDERSCRIPT) return KCL_ERROR_UNSUPPORTED;
    return linkBinaries(*compiler, *binary, count, binaries, log);
  });
  if (error != KCL_SUCCESS) reportFailure(compiler, error, log);
  return error;
}

}  // namespace kcl
