#include <string>
#include <vector>

#include "api/compiler.h"
#include "api/driver.h"
#include "api/llvm/context.h"
#include "api/phases.h"
#include "frame/bif/bif.h"
#include "frame/log.h"
#include "frame/records.h"

// The built-in driver of a link: joins the LLVM IR of several binaries in the first.
namespace kcl {
namespace {

class Link {
 public:
  Link(kclCompiler& compiler, kclBinary& binary, kclLogCallback log)
      : compiler_(compiler), binary_(binary), log_(log) {}

  kclError run(uint32_t count, kclBinary** binaries);

 private:
  kclError load(kclBinary& input, kclLlvmModule*& module);
  kclError checkLoaded(kclBinary& input, const kclLlvmModule* module, uint32_t number);
  kclError store(kclLlvmModule* program);

  kclCompiler& compiler_;
  kclBinary& binary_;
  const kclLogCallback log_;
  CompileContext context_;
};

// Takes the LLVM IR of a binary, or else its SPIR. With neither, the module stays null.
kclError Link::load(kclBinary& input, kclLlvmModule*& module) {
  for (const kclSection section : {KCL_SECTION_LLVMIR, KCL_SECTION_SPIR}) {
    size_t size = 0;
    kclError missing = KCL_SUCCESS;
    const void* bytes = compiler_.cl.extractSection(&compiler_, &input, &size, section, &missing);
    if (missing == KCL_ERROR_MEMORY) return missing;
    if (missing != KCL_SUCCESS || !bytes) continue;

    const std::string copy(static_cast<const char*>(bytes), size);
    const kclType type = section == KCL_SECTION_SPIR ? KCL_TYPE_SPIR_BINARY : KCL_TYPE_LLVMIR_BINARY;
    const kclFeLoader fe = chooseFrontEnd(compiler_.fe, type, KCL_TYPE_LLVMIR_BINARY);
    if (const kclError error = checkLlvmOf(compiler_, fe.header); error != KCL_SUCCESS) return error;
    return runPhase(compiler_, binary_, log_, fe.header, [&](kclLoaderData* data, kclError* error) {
      module = fe.toModule(data, copy.data(), copy.size(), context_.get(), error);
    });
  }
  return KCL_SUCCESS;
}

kclError Link::store(kclLlvmModule* program) {
  std::string bitcode;
  kclError error = context_.writeBitcode(compiler_, binary_, program, bitcode);
  if (error != KCL_SUCCESS) return error;
  compiler_.cl.removeSection(&compiler_, &binary_, KCL_SECTION_LLVMIR);  // a binary of SPIR has none
  error =
      compiler_.cl.insertSection(&compiler_, &binary_, bitcode.data(), bitcode.size(), KCL_SECTION_LLVMIR);
  if (error != KCL_SUCCESS) return error;
  kclutGetBIF(&binary_)->setType(elf::kTypeShared);
  return finalizeBinary(&compiler_, &binary_);
}

// A program that was never compiled, or beyond its LLVM IR, has nothing to link. One that is empty isn't missed.
kclError Link::checkLoaded(kclBinary& input, const kclLlvmModule* module, uint32_t number) {
  const auto holds = [&](kclSection section) { return kclutGetBIF(&input)->isSection(section); };
  if (module || !(holds(KCL_SECTION_SOURCE) || holds(KCL_SECTION_CG) || holds(KCL_SECTION_BRIG_CODE) ||
                  holds(KCL_SECTION_ISA)))
    return KCL_SUCCESS;
  appendLogToCL(&compiler_, "Error: Program " + std::to_string(number) +
                                " of the link has no LLVM IR: compile it to KCL_TYPE_LLVMIR_BINARY.");
  return KCL_ERROR_LINK;
}

kclError Link::run(uint32_t count, kclBinary** binaries) {
  kclLlvmModule* program = nullptr;
  kclError error = load(binary_, program);
  if (error == KCL_SUCCESS) error = checkLoaded(binary_, program, 1);
  if (error == KCL_SUCCESS && !program) error = KCL_ERROR_ELF;
  std::vector<kclLlvmModule*> libraries(count);
  for (uint32_t i = 0; i < count && error == KCL_SUCCESS; ++i) {
    error = load(*binaries[i], libraries[i]);
    if (error == KCL_SUCCESS) error = checkLoaded(*binaries[i], libraries[i], i + 2);
  }
  if (error != KCL_SUCCESS) return error;

  const kclLoaderHeader& linker = headerFor(compiler_.link, ownLinker, &kclLinkLoader::link);
  error = checkLlvmOf(compiler_, linker);
  if (error != KCL_SUCCESS) return error;
  error = runPhase(compiler_, binary_, log_, linker, [&](kclLoaderData* data, kclError* error) {
    program = compiler_.link.link(data, program, count, libraries.data(), context_.get(), error);
  });
  return error == KCL_SUCCESS ? store(program) : error;
}

}  // namespace

kclError if_kclLink(kclCompiler* compiler, kclBinary* binary, uint32_t count, kclBinary** binaries,
                    kclType type, const char*, kclLogCallback log) {
  if (!compiler || !binary || (count != 0 && !binaries)) return KCL_ERROR_ARGUMENT;
  kclError error = guarded([&] {
    if (type != KCL_TYPE_LLVMIR_BINARY && type != KCL_TYPE_RENDERSCRIPT) return KCL_ERROR_UNSUPPORTED;
    return Link(*compiler, *binary, log).run(count, binaries);
  });
  if (error != KCL_SUCCESS) reportFailure(compiler, error, log);
  return error;
}

}  // namespace kcl
