/*
 * Translates calls of the older interface into calls of the newer one: it converts targets and
 * forms, reorders arguments, and reduces error codes to a bool or a null pointer. Compiling has
 * three patterns. Text goes into a new binary, a single kernel is compiled inside the caller's
 * binary, and a change from one representation to the next works on a copy. Where a new binary is
 * made, the caller gets it only after success; after a failure the helpers release it. Nothing is
 * kept here between calls.
 */
#include <cstring>
#include <string>

#include "api/compiler.h"
#include "frame/log.h"

// The older interface, each function over one or a few of the newer one.
using namespace kcl;

namespace {

bool succeeded(kclError error) { return error == KCL_SUCCESS; }

// The first field is the size of the newer record itself, not anything from the older one.
kclTargetInfo convertTarget(const oclTargetRecord& target) {
  return {sizeof(kclTargetInfo), target.arch, target.chip};
}

// Only 1 means text. Every other number, 0 or 2 for example, is taken as the binary form.
constexpr int textForm = 1;
kclType kivilForm(int form) { return form == textForm ? KCL_TYPE_KIVIL_TEXT : KCL_TYPE_KIVIL_BINARY; }
kclType hsailForm(int form) { return form == textForm ? KCL_TYPE_HSAIL_TEXT : KCL_TYPE_HSAIL_BINARY; }

// Gives null so that a caller can release a binary and return its failure in one expression.
kclBinary* releaseBinary(kclBinary* binary) {
  kclBinaryFini(binary);
  return nullptr;
}

// Compiles a text in a new binary.
kclBinary* compileText(kclCompiler* compiler, const char* text, size_t size, const char* options,
                       const oclTargetRecord* target, kclType from, kclType to, kclLogCallback log) {
  // Without a target the record stays empty and isn't passed on: kclBinaryInit gets null instead.
  kclTargetInfo info = target ? convertTarget(*target) : kclTargetInfo{};
  kclError error = KCL_SUCCESS;
  kclBinary* binary = kclBinaryInit(sizeof(kclBinary), target ? &info : nullptr, nullptr, &error);
  if (!binary) return nullptr;
  // The binary may exist although its making reported an error. Each step therefore looks at the
  // error so far, and the last line releases the binary if any of them failed.
  if (error == KCL_SUCCESS) error = kclInsertSection(compiler, binary, text, size, KCL_SECTION_SOURCE);
  if (error == KCL_SUCCESS) error = kclCompile(compiler, binary, options, from, to, log);
  return error == KCL_SUCCESS ? binary : releaseBinary(binary);
}

kclBinary* compileAssembly(kclCompiler* compiler, const char* text, const char* options,
                           const oclTargetRecord* target, uint32_t arch, kclType from, kclLogCallback log) {
  if (!text) return reportFailure(nullptr, KCL_ERROR_SOURCE, log), nullptr;
  // The architecture must match exactly. oclilCompileSource, for example, refuses a target with
  // KCL_ARCH_HSAIL, and also one with KCL_ARCH_KIVIL_64. A missing target is an error here, while
  // compileText() by itself would accept it.
  if (!target || target->arch != arch) return reportFailure(nullptr, KCL_ERROR_TARGET, log), nullptr;
  // The length comes from strlen(), so the text must end with a zero and is read only up to the
  // first one.
  return compileText(compiler, text, std::strlen(text), options, target, from, KCL_TYPE_ISA, log);
}

kclBinary* compileSources(kclCompiler* compiler, const char** sources, uint32_t count, const char* options,
                          const oclTargetRecord* target, kclType to, kclLogCallback log) {
  if (!sources) {
    // The message goes to the compiler's log as well, but only if the caller gave a callback and
    // the compiler proves valid.
    if (log && kclValidateCompiler(compiler, false))
      appendLogToCL(compiler, kclGetErrorString(KCL_ERROR_SOURCE));
    return reportFailure(nullptr, KCL_ERROR_SOURCE, log), nullptr;
  }
  // Stays null if joining the text throws, so the guard's own result isn't needed.
  kclBinary* binary = nullptr;
  guarded([&] {
    std::string text;
    // The parts are joined with nothing between them, and null parts are skipped: "int a;", null
    // and "int b;" give "int a;int b;". A count of 0 gives an empty text, which is still compiled.
    for (uint32_t i = 0; i < count; ++i)
      if (sources[i]) text += sources[i];
    binary = compileText(compiler, text.data(), text.size(), options, target, KCL_TYPE_OPENCL, to, log);
    return KCL_SUCCESS;
  });
  return binary;
}

// Works in the caller's binary and never releases it, whatever the result.
bool compileKernel(kclCompiler* compiler, kclBinary* binary, const char* options, const char* kernel,
                   kclType from, kclLogCallback log) {
  return succeeded(guarded([&] {
    if (!kernel) return KCL_ERROR_ARGUMENT;
    // The kernel's name travels as one more option at the end: "-O3" and "foo" give "-O3
    // -kernel=foo". Null options count as empty. Building the string may throw, hence the guard.
    std::string text = std::string(options ? options : "") + " -kernel=" + kernel;
    return kclCompile(compiler, binary, text.c_str(), from, KCL_TYPE_ISA, log);
  }));
}

// The given binary is const and compiling changes a binary, so the work is done on a copy of the
// same version. The caller then has two binaries to release.
kclBinary* compileCopy(kclCompiler* compiler, const kclBinary* binary, const char* options, kclType from,
                       kclType to, kclLogCallback log) {
  kclBinary* copy = kclCreateFromBinary(binary, kclBinaryVersion(binary));
  if (!copy) return nullptr;
  return succeeded(kclCompile(compiler, copy, options, from, to, log)) ? copy : releaseBinary(copy);
}

}  // namespace

// ---- Compiler ----

kclCompiler* oclCompilerInit() { return kclCompilerInit(nullptr, nullptr); }
bool oclCompilerFini(kclCompiler* compiler) { return succeeded(kclCompilerFini(compiler)); }
uint32_t oclCompilerVersion(const kclCompiler* compiler) { return kclCompilerVersion(compiler, nullptr); }
size_t oclVersionSize(uint32_t version) { return kclVersionSize(version, nullptr); }
const char* oclGetCompilerLog(kclCompiler* compiler) { return kclGetCompilerLog(compiler); }

// ---- Targets ----

const char* oclGetChip(oclTargetRecord target) { return kclGetChip(convertTarget(target)); }
const char* oclGetFamily(oclTargetRecord target) { return kclGetFamily(convertTarget(target)); }
const char* oclGetArchitecture(oclTargetRecord target) { return kclGetArchitecture(convertTarget(target)); }

// The third parameter is ignored. The result is the pointer that came in, so null gives null.
oclTargetRecord* oclGetTargetInfo(oclTargetRecord* target, const char* arch, const char*, const char* chip) {
  kclTargetInfo info = kclGetTargetInfo(arch, chip, nullptr);
  // The older record has two places for the chip, and both get the same value.
  if (target) *target = {info.size, info.arch, info.chip, info.chip, 0};
  return target;
}

kclError oclGetDeviceInfo(const char* arch, const char** names, size_t* count) {
  return kclGetDeviceInfo(arch, names, count);
}
kclError oclGetArchInfo(const char** names, size_t* count) { return kclGetArchInfo(names, count); }
// Reports that there are no families: the count becomes 0 and the names are left untouched.
// oclGetAsicInfo does the same.
void oclGetFamilyInfo(const char*, const char**, size_t* count) {
  if (count) *count = 0;
}
void oclGetAsicInfo(const char*, const char**, size_t* count) {
  if (count) *count = 0;
}
int oclGetAsic() { return 0; }

// ---- Binaries ----

kclBinary* constructOclElf(size_t size) { return kclBinaryInit(size, nullptr, nullptr, nullptr); }
bool destructOclElf(kclBinary* binary) { return succeeded(kclBinaryFini(binary)); }
uint32_t getBIFVersion(const kclBinary* binary) { return kclBinaryVersion(binary); }
kclBinary* createElfFromElf(const kclBinary* binary, uint32_t version) {
  return kclCreateFromBinary(binary, version);
}
// The newer function could give the reason for a failure. Null is passed for it here, so the
// caller sees only a null result.
kclBinary* readOclElfFromMem(const void* data, size_t size) { return kclReadFromMem(data, size, nullptr); }
kclBinary* readOclElfFromFile(const char* path) { return kclReadFromFile(path, nullptr); }
// The binary comes last in this interface and first in the newer one, so the arguments change
// places.
bool writeOclElfToMem(void** data, size_t* size, kclBinary* binary) {
  return succeeded(kclWriteToMem(binary, data, size));
}
bool writeOclElfToFile(const char* path, kclBinary* binary) {
  return succeeded(kclWriteToFile(binary, path));
}
bool elfInsertSection(kclCompiler* compiler, kclBinary* binary, const void* data, size_t size,
                      kclSection section) {
  return succeeded(kclInsertSection(compiler, binary, data, size, section));
}
// Passes no place for an error, so a null result doesn't tell why. The other functions here that
// extract or retrieve do the same.
const void* elfExtractSection(kclCompiler* compiler, kclBinary* binary, size_t* size, kclSection section) {
  return kclExtractSection(compiler, binary, size, section, nullptr);
}
bool elfInsertSymbol(kclCompiler* compiler, kclBinary* binary, const void* data, size_t size,
                     kclSection section, const char* symbol) {
  return succeeded(kclInsertSymbol(compiler, binary, data, size, section, symbol));
}
const void* elfExtractSymbol(kclCompiler* compiler, kclBinary* binary, size_t* size, kclSection section,
                             const char* symbol) {
  return kclExtractSymbol(compiler, binary, size, section, symbol, nullptr);
}
bool rtGetInfo(kclCompiler* compiler, kclBinary* binary, kclQuery query, const char* kernel, void* data,
               size_t* size) {
  return succeeded(kclQueryInfo(compiler, binary, query, kernel, data, size));
}

// ---- Representations ----

bool oclilConvertType(kclCompiler* compiler, kclBinary* binary, const char* name, int form) {
  // This group and the oclhsa one differ only in the helper that turns the form into a type: the
  // same form 1 means KCL_TYPE_KIVIL_TEXT here and KCL_TYPE_HSAIL_TEXT there.
  return succeeded(kclConvertType(compiler, binary, name, kivilForm(form)));
}
const void* oclilRetrieveType(kclCompiler* compiler, kclBinary* binary, const char* name, size_t* size,
                              int form) {
  return kclRetrieveType(compiler, binary, name, size, kivilForm(form), nullptr);
}
bool oclilSetType(kclCompiler* compiler, kclBinary* binary, const char* name, const void* data, size_t size,
                  int form) {
  return succeeded(kclSetType(compiler, binary, name, kivilForm(form), data, size));
}
bool oclhsaConvertType(kclCompiler* compiler, kclBinary* binary, const char* name, int form) {
  return succeeded(kclConvertType(compiler, binary, name, hsailForm(form)));
}
const void* oclhsaRetrieveType(kclCompiler* compiler, kclBinary* binary, const char* name, size_t* size,
                               int form) {
  return kclRetrieveType(compiler, binary, name, size, hsailForm(form), nullptr);
}
bool oclhsaSetType(kclCompiler* compiler, kclBinary* binary, const char* name, const void* data, size_t size,
                   int form) {
  return succeeded(kclSetType(compiler, binary, name, hsailForm(form), data, size));
}
const void* oclirRetrieveType(kclCompiler* compiler, kclBinary* binary, size_t* size) {
  // LLVM IR is asked for without a kernel's name, and only in its binary form, so this function
  // has no parameter for either.
  return kclRetrieveType(compiler, binary, nullptr, size, KCL_TYPE_LLVMIR_BINARY, nullptr);
}
bool oclirSetType(kclCompiler* compiler, kclBinary* binary, const void* data, size_t size) {
  return succeeded(kclSetType(compiler, binary, nullptr, KCL_TYPE_LLVMIR_BINARY, data, size));
}
// Linking isn't offered through this interface: the answer is false for every caller.
bool oclirLink() { return false; }

// ---- Device code ----

const void* oclisaGetBinaryBlob(kclCompiler* compiler, kclBinary* binary, const char* kernel, size_t* size) {
  return kclGetDeviceBinary(compiler, binary, kernel, size, nullptr);
}
kclError oclisaDisassemble(kclCompiler* compiler, kclBinary* binary, const char* kernel, kclLogCallback log) {
  return kclDisassemble(compiler, binary, kernel, log);
}

// ---- Compiling ----

kclBinary* oclilCompileSource(kclCompiler* compiler, const char* text, const char* options,
                              const oclTargetRecord* target, kclLogCallback log) {
  return compileAssembly(compiler, text, options, target, KCL_ARCH_KIVIL, KCL_TYPE_KIVIL_TEXT, log);
}
kclBinary* oclhsaCompileSource(kclCompiler* compiler, const char* text, const char* options,
                               const oclTargetRecord* target, kclLogCallback log) {
  return compileAssembly(compiler, text, options, target, KCL_ARCH_HSAIL, KCL_TYPE_HSAIL_TEXT, log);
}
// Changes the given binary and tells only whether it worked, whereas oclilCompileSource returns a
// new one. A null kernel gives false.
bool oclilCompileBinary(kclCompiler* compiler, kclBinary* binary, const char* options, const char* kernel,
                        kclLogCallback log) {
  return compileKernel(compiler, binary, options, kernel, KCL_TYPE_KIVIL_BINARY, log);
}
bool oclhsaCompileBinary(kclCompiler* compiler, kclBinary* binary, const char* options, const char* kernel,
                         kclLogCallback log) {
  return compileKernel(compiler, binary, options, kernel, KCL_TYPE_HSAIL_BINARY, log);
}
kclBinary* oclCompileSource(kclCompiler* compiler, const char** sources, uint32_t count, const char* options,
                            const oclTargetRecord* target, kclLogCallback log) {
  return compileSources(compiler, sources, count, options, target, KCL_TYPE_ISA, log);
}
// Stops at LLVM IR in binary form, which is what oclCompileIRToIL starts from.
kclBinary* oclCompileSourceToIR(kclCompiler* compiler, const char** sources, uint32_t count,
                                const char* options, const oclTargetRecord* target, kclLogCallback log) {
  return compileSources(compiler, sources, count, options, target, KCL_TYPE_LLVMIR_BINARY, log);
}
kclBinary* oclCompileBinary(kclCompiler* compiler, const kclBinary* binary, const char* options, int flag,
                            kclLogCallback log) {
  // A flag of 0 gives null at once, with no copy made and nothing logged. Any other value compiles
  // down to KCL_TYPE_ISA.
  return flag ? compileCopy(compiler, binary, options, KCL_TYPE_DEFAULT, KCL_TYPE_ISA, log) : nullptr;
}
// The unnamed number has no effect. The result ends at KCL_TYPE_CG, where oclCompileILToISA takes
// over; each of the two steps makes its own copy.
kclBinary* oclCompileIRToIL(kclCompiler* compiler, const kclBinary* binary, const char* options, int,
                            kclLogCallback log) {
  return compileCopy(compiler, binary, options, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_CG, log);
}
kclBinary* oclCompileILToISA(kclCompiler* compiler, const kclBinary* binary, const char* options, int,
                             kclLogCallback log) {
  return compileCopy(compiler, binary, options, KCL_TYPE_CG, KCL_TYPE_ISA, log);
}
