#include "api/driver.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <memory>

#include "api/compiler.h"
#include "api/phases.h"
#include "frame/bif/bif.h"
#include "frame/devices.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/records.h"

// The exported compile and link, and what the built-in driver shares between them.
namespace kcl {
namespace {

constexpr char versionString[] = "KIV-COMP-LIB-v0.8-internal (0)";
constexpr int dumpBinaryFlag = 0x80;

// Tells the dump files of one binary from those of another.
std::atomic<uint32_t> nextBuildIdentity = 0;

kclError parseOptions(kclCompiler* compiler, kclBinary* binary, const std::string& text, bool forLink) {
  kiv::option::Options& options = *kclutGetOptions(binary);
  bool parsed = kiv::option::parseAllOptions(text, options, forLink);
  appendLogToCL(compiler, options.message);
  return parsed ? KCL_SUCCESS : KCL_ERROR_OPTION;
}

}  // namespace

void ensureOptions(kclBinary& binary) {
  if (binary.options) return;
  auto* options = createOwned<kiv::option::Options>(binary);
  options->buildIdentity = nextBuildIdentity++;
  binary.options = options;
}

kclError prepareCompile(kclCompiler* compiler, const char* optionText, kclBinary* binary) {
  if (!compiler || !binary) return KCL_ERROR_ARGUMENT;
  ensureOptions(*binary);

  std::string text = optionText ? optionText : "";
  if (isKivil(binary->target)) text += " -Wb,-enable-tail-merge=0";
  const kclError error = parseOptions(compiler, binary, text, false);
  if (error != KCL_SUCCESS) return error;

  kiv::option::Options& options = *kclutGetOptions(binary);
  const bool isForGpu = isHsail(binary->target) || isKivil(binary->target);
  options.setPerBuildInfo(getDeviceName(&binary->target), 0, isForGpu);
  options.libraryType = getLibraryType(&binary->target);
  initElfDeviceCaps(binary);
  fillEmptySlots(*compiler);
  return KCL_SUCCESS;
}

std::string kernelName(const kclBinary& binary) {
  const char* name = kclutGetOptions(&binary)->text("kernel");
  return name ? name : "main";
}

kclError recordComment(kclCompiler& compiler, kclBinary& binary, const std::string& symbol,
                       std::string_view text) {
  size_t size = 0;
  kclError missing = KCL_SUCCESS;
  const void* old =
      compiler.cl.extractSymbol(&compiler, &binary, &size, KCL_SECTION_COMMENT, symbol.c_str(), &missing);
  if (missing == KCL_ERROR_MEMORY) return missing;
  if (missing == KCL_SUCCESS && old) {
    if (std::string_view(static_cast<const char*>(old), size) == text) return KCL_SUCCESS;
    kclError error = compiler.cl.removeSymbol(&compiler, &binary, KCL_SECTION_COMMENT, symbol.c_str());
    if (error != KCL_SUCCESS) return error;
  }
  return compiler.cl.insertSymbol(&compiler, &binary, text.data(), text.size(), KCL_SECTION_COMMENT,
                                  symbol.c_str());
}

kclError forgetHsailText(kclCompiler& compiler, kclBinary& binary, std::string_view present) {
  const oclBIFSymbolStruct& symbol = bifSymbol(BIF_SYMBOL_HSAIL_TEXT);
  const std::string name = symbol.name("main");
  size_t size = 0;
  kclError missing = KCL_SUCCESS;
  const void* old =
      compiler.cl.extractSymbol(&compiler, &binary, &size, symbol.gpuSection, name.c_str(), &missing);
  if (missing == KCL_SUCCESS && old && std::string_view(static_cast<const char*>(old), size) != present)
    compiler.cl.removeSymbol(&compiler, &binary, symbol.gpuSection, name.c_str());
  return KCL_SUCCESS;
}

kclError finalizeBinary(kclCompiler* compiler, kclBinary* binary) {
  if (!binary || !binary->container || !binary->options) return KCL_ERROR_ARGUMENT;
  if (!compiler) return KCL_SUCCESS;
  kclError error = recordComment(*compiler, *binary, "kcl_version_string", versionString);
  if (error != KCL_SUCCESS) return error;

  const kiv::option::Options& options = *kclutGetOptions(binary);
  if (options.integer("dump-flags") & dumpBinaryFlag) {
    std::string path = options.dumpFileRoot + ".bif";
    if (kclWriteToFile(binary, path.c_str()) != KCL_SUCCESS)
      std::printf("Error - Failure in saving BIF file %s.\n", path.c_str());
  }
  return KCL_SUCCESS;
}

std::optional<std::string> readFile(const std::string& path) {
  std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path.c_str(), "rb"), std::fclose);
  if (!file) return std::nullopt;
  constexpr size_t block = 1 << 16;  // in the text itself: the caller's stack may be as small
  std::string text;
  for (size_t size = 0, count = block; count > 0; size += count) {
    text.resize(size + block);
    count = std::fread(text.data() + size, 1, block, file.get());
    text.resize(size + count);
  }
  if (std::ferror(file.get())) return std::nullopt;
  return text;
}

}  // namespace kcl

using namespace kcl;

kclError kclCompile(kclCompiler* compiler, kclBinary* binary, const char* options, kclType from, kclType to,
                    kclLogCallback log) {
  auto isKind = [](kclType type) { return type <= KCL_TYPE_RENDERSCRIPT && type != KCL_TYPE_RESERVED; };
  bool hasCompiler = kclValidateCompiler(compiler, true);
  kclError error = guarded([&] {
    if (!isKind(from) || !isKind(to)) return KCL_ERROR_ARGUMENT;
    if (!hasCompiler) return KCL_ERROR_COMPILER;
    if (!kclValidateBinary(binary)) return KCL_ERROR_BINARY;
    kclError failure = prepareCompile(compiler, options, binary);
    if (failure != KCL_SUCCESS || (from == to && from != KCL_TYPE_DEFAULT)) return failure;
    return compiler->cl.compile(compiler, binary, options, from, to, log);
  });
  if (error != KCL_SUCCESS) reportFailure(hasCompiler ? compiler : nullptr, error, log);
  return error;
}

namespace {

kclError checkLinkInput(kclBinary* binary, uint32_t count, kclBinary** binaries) {
  if (!kclValidateBinary(binary)) return KCL_ERROR_BINARY;
  for (uint32_t i = 0; i < count; ++i) {
    if (!binaries[i]) return KCL_ERROR_ARGUMENT;
    if (!kclValidateBinary(binaries[i])) return KCL_ERROR_BINARY;
  }
  return KCL_SUCCESS;
}

kclError prepareLink(kclCompiler* compiler, kclBinary* binary, const char* optionText) {
  ensureOptions(*binary);
  const kclError error = parseOptions(compiler, binary, optionText ? optionText : "", true);
  int& libraryType = kclutGetOptions(binary)->libraryType;
  if (libraryType == 0) libraryType = getLibraryType(&binary->target);
  fillEmptySlots(*compiler);
  return error;
}

}  // namespace

kclError kclLink(kclCompiler* compiler, kclBinary* binary, uint32_t count, kclBinary** binaries, kclType type,
                 const char* options, kclLogCallback log) {
  bool isLinkable = type == KCL_TYPE_LLVMIR_BINARY || type == KCL_TYPE_SPIR_BINARY ||
                    type == KCL_TYPE_HSAIL_BINARY || type == KCL_TYPE_RENDERSCRIPT;
  bool hasCompiler = kclValidateCompiler(compiler, true);
  kclError error = guarded([&] {
    if (!isLinkable || (count != 0 && !binaries)) return KCL_ERROR_ARGUMENT;
    if (!hasCompiler) return KCL_ERROR_COMPILER;
    kclError failure = checkLinkInput(binary, count, binaries);
    return failure == KCL_SUCCESS ? prepareLink(compiler, binary, options) : failure;
  });
  // The link itself reports its own failures.
  if (error == KCL_SUCCESS) return compiler->cl.link(compiler, binary, count, binaries, type, options, log);
  reportFailure(hasCompiler ? compiler : nullptr, error, log);
  return error;
}

int kclRenderscriptCompile(const char* path, void** data, size_t* size) {
  if (!path || !data || !size) return 0;
  kclError error = guarded([&] {
    std::optional<std::string> ir = readFile(path);
    if (!ir || ir->empty()) return KCL_ERROR_FILE;

    kclError failure = KCL_SUCCESS;
    std::unique_ptr<kclCompiler, kclError (*)(kclCompiler*)> compiler(kclCompilerInit(nullptr, &failure),
                                                                      kclCompilerFini);
    if (!compiler) return failure;
    kclTargetInfo target = kclGetTargetInfo("hsail", "Sabrel", &failure);
    if (failure != KCL_SUCCESS) return failure;
    std::unique_ptr<kclBinary, kclError (*)(kclBinary*)> binary(
        kclBinaryInit(sizeof(kclBinary), &target, nullptr, &failure), kclBinaryFini);
    if (!binary) return failure;

    failure = kclInsertSection(compiler.get(), binary.get(), ir->data(), ir->size(), KCL_SECTION_LLVMIR);
    if (failure != KCL_SUCCESS) return failure;
    auto print = [](const char* text, size_t) { std::puts(text); };
    failure = kclCompile(compiler.get(), binary.get(), "-save-temps=tmp", KCL_TYPE_RENDERSCRIPT, KCL_TYPE_ISA,
                         print);
    return failure == KCL_SUCCESS ? kclWriteToMem(binary.get(), data, size) : failure;
  });
  return error == KCL_SUCCESS;
}
