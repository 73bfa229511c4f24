#include "api/compiler.h"

#include <atomic>
#include <cstdlib>
#include <cstring>

#include "api/llvm/context.h"
#include "api/phases.h"
#include "frame/devices.h"
#include "frame/log.h"
#include "frame/record_layout.h"
#include "frame/records.h"
#include "support/unloading.h"

// The life of a compiler record, and the checks that every operation makes.
namespace kcl {
namespace {

// Record sizes of the layouts, by version; the last is the one that this library makes.
constexpr size_t compilerSizes[] = {64, 624, sizeof(kclCompiler)};
constexpr size_t currentVersion = 3;

// Options may end before the callbacks; a size of 0 means the same.
bool isReadable(const kclCompilerOptions* options) {
  return !options || options->size == 0 || options->size == offsetof(kclCompilerOptions, alloc) ||
         hasCallbacks(options);
}

void releaseCompiler(kclCompiler* compiler) {
  unloadPhases(*compiler);
  clearLog(*compiler);
  kclutFree(compiler)(compiler);
}

// Code generation makes HSAIL text instead of BRIG while the environment says so.
std::atomic<bool> disableBrigLowering = false;

bool readBrigLoweringSwitch() {
  const char* value = std::getenv("disable_brig_lowering");
  if (!value) value = std::getenv("disable-brig-lowering");
  return value && value[0] != '0';
}

}  // namespace

bool kclValidateCompiler(kclCompiler* compiler, bool clearLog) {
  if (!compiler || compiler->size != sizeof(kclCompiler)) return false;
  if (clearLog) kcl::clearLog(*compiler);
  return compiler->cl.header.size == sizeof compiler->cl && compiler->fe.header.size == sizeof compiler->fe &&
         compiler->opt.header.size == sizeof compiler->opt &&
         compiler->link.header.size == sizeof compiler->link &&
         compiler->cg.header.size == sizeof compiler->cg && compiler->be.header.size == sizeof compiler->be &&
         compiler->sc.header.size == sizeof compiler->sc;
}

bool kclValidateTarget(const kclTargetInfo* target) {
  return target && target->arch < kArchitectures.size() &&
         target->chip < kArchitectures[target->arch].deviceCount;
}

bool kclValidateBinary(const kclBinary* binary) {
  if (!binary || (binary->size != sizeof *binary && binary->size != kOlderBinarySize)) return false;
  return binary->container && kclValidateTarget(&binary->target);
}

bool brigLoweringDisabled() { return disableBrigLowering; }

kclLoaderData* if_kclCompilerInit(kclCompiler* compiler, kclBinary*, kclLogCallback, kclError* error) {
  static char initialised;
  if (!compiler->initMarker) compiler->initMarker = &initialised;
  watchForExit();
  configureLlvm();
  disableBrigLowering = readBrigLoweringSwitch();
  if (error) *error = KCL_SUCCESS;
  return reinterpret_cast<kclLoaderData*>(compiler);
}

kclError if_kclCompilerFini(kclLoaderData* data) { return data ? KCL_SUCCESS : KCL_ERROR_ARGUMENT; }

const char* if_kclGetCompilerLog(kclCompiler* compiler) { return compiler->log ? compiler->log : ""; }

}  // namespace kcl

using namespace kcl;

kclCompiler* kclCompilerInit(const kclCompilerOptions* options, kclError* error) {
  kclError unasked;
  if (!error) error = &unasked;
  if (!isReadable(options)) return *error = KCL_ERROR_ARGUMENT, nullptr;

  auto* compiler = static_cast<kclCompiler*>(allocate(kclutAlloc(options), sizeof(kclCompiler)));
  if (!compiler) return *error = KCL_ERROR_MEMORY, nullptr;
  std::memset(compiler, 0, sizeof *compiler);
  compiler->size = sizeof *compiler;
  compiler->alloc = kclutAlloc(options);
  compiler->free = kclutFree(options);

  *error = guarded([&] {
    kclError failure = loadPhases(*compiler, options);
    if (failure == KCL_SUCCESS)
      compiler->clData = compiler->cl.header.init(compiler, nullptr, nullptr, &failure);
    return failure;
  });
  if (*error == KCL_SUCCESS) return compiler;
  releaseCompiler(compiler);
  return *error = KCL_ERROR_SYSTEM, nullptr;
}

kclError kclCompilerFini(kclCompiler* compiler) {
  if (!compiler) return KCL_ERROR_ARGUMENT;
  if (!kclValidateCompiler(compiler, false)) return KCL_ERROR_COMPILER;
  compiler->cl.header.fini(compiler->clData);
  releaseCompiler(compiler);
  return KCL_SUCCESS;
}

uint32_t kclCompilerVersion(const kclCompiler* compiler, kclError* error) {
  kclError unasked;
  if (!error) error = &unasked;
  *error = KCL_SUCCESS;
  if (!compiler) return *error = KCL_ERROR_ARGUMENT, 0;
  for (uint32_t version = 1; version <= currentVersion; ++version)
    if (compiler->size == compilerSizes[version - 1]) return version;
  return *error = KCL_ERROR_UNSUPPORTED, 0;
}

size_t kclVersionSize(uint32_t version, kclError* error) {
  kclError unasked;
  if (!error) error = &unasked;
  *error = KCL_SUCCESS;
  if (version >= 1 && version <= currentVersion) return compilerSizes[version - 1];
  return *error = KCL_ERROR_ARGUMENT, 0;
}

const char* kclGetCompilerLog(kclCompiler* compiler) {
  return kclValidateCompiler(compiler, false) ? compiler->cl.getCompilerLog(compiler) : "";
}
