#include <string>

#include "api/driver.h"
#include "api/driver_call.h"
#include "api/llvm/spir_stage.h"
#include "api/phases.h"
#include "finalizer/hsail_stage.h"
#include "frame/bif/bif.h"
#include "frame/log.h"
#include "frame/records.h"
#include "frame/stage.h"

// What a binary holds: its sections and symbols, and the representations of the program that lie in them.
namespace kcl {
namespace {

// The answer for whatever a container refuses.
template <class Edit>
kclError edit(kclBinary* binary, Edit edit) {
  if (!binary || !binary->container) return KCL_ERROR_ELF;
  return guarded([&] { return edit(*kclutGetBIF(binary)) ? KCL_SUCCESS : KCL_ERROR_ELF; });
}

template <class Find>
const void* extract(kclBinary* binary, kclError* error, Find find) {
  const void* data = nullptr;
  const kclError result =
      edit(binary, [&](bifbase& container) { return (data = find(container)) != nullptr; });
  if (error) *error = result;
  return data;
}

// Where a representation is kept that belongs to a kernel.
struct Place {
  kclSection section;
  std::string symbol;
};

Place placeOf(kclType type, const char* name) {
  const auto ofKind = [name](oclBIFSymbolID kind) {
    const oclBIFSymbolStruct& symbol = bifSymbol(kind);
    return Place{symbol.gpuSection, symbol.name(name)};
  };
  switch (type) {
    case KCL_TYPE_ISA:
      return ofKind(BIF_SYMBOL_ISA_BINARY);
    case KCL_TYPE_SPIR_TEXT:
    case KCL_TYPE_SPIR_BINARY:
      return {KCL_SECTION_SPIR, name};
    case KCL_TYPE_KIVIL_TEXT:
      return ofKind(BIF_SYMBOL_KIVIL_TEXT);
    case KCL_TYPE_KIVIL_BINARY:
      return ofKind(BIF_SYMBOL_KIVIL_BINARY);
    case KCL_TYPE_HSAIL_TEXT:
      return ofKind(BIF_SYMBOL_HSAIL_TEXT);
    case KCL_TYPE_HSAIL_BINARY:
      return ofKind(BIF_SYMBOL_BRIG_CODE);
    case KCL_TYPE_X86_TEXT:
    case KCL_TYPE_X86_BINARY:
      return {KCL_SECTION_CG, name};
    default:
      return {KCL_SECTION_LLVMIR, name};
  }
}

// For whoever asked for a kernel that isn't there.
std::string listKernels(const kclBinary& binary, const char* missing) {
  const oclBIFSymbolStruct& code = bifSymbol(BIF_SYMBOL_ISA_BINARY);
  const bifbase& container = *kclutGetBIF(&binary);
  std::string list;
  for (SymbolIter symbol = container.symbol_begin(); symbol != container.symbol_end(); ++symbol)
    if (const auto kernel = code.kernelOf(symbol.name()))
      list += (list.empty() ? "" : ", ") + std::string(*kernel);
  const std::string start = "Error: There is no kernel " + std::string(missing);
  return start + (list.empty() ? ", nor device code of any other" : " among " + list);
}

bool isStored(kclType type) { return type >= KCL_TYPE_LLVMIR_TEXT && type <= KCL_TYPE_X86_BINARY; }

}  // namespace

// ---- The driver's entries ----

kclError if_kclInsertSection(kclCompiler*, kclBinary* binary, const void* data, size_t size,
                             kclSection section) {
  return edit(binary, [&](bifbase& container) { return container.addSection(section, data, size); });
}

const void* if_kclExtractSection(kclCompiler*, kclBinary* binary, size_t* size, kclSection section,
                                 kclError* error) {
  return extract(binary, error, [&](bifbase& container) { return container.getSection(section, size); });
}

kclError if_kclRemoveSection(kclCompiler*, kclBinary* binary, kclSection section) {
  return edit(binary, [&](bifbase& container) { return container.removeSection(section); });
}

kclError if_kclInsertSymbol(kclCompiler*, kclBinary* binary, const void* data, size_t size,
                            kclSection section, const char* symbol) {
  return edit(binary, [&](bifbase& container) { return container.addSymbol(section, symbol, data, size); });
}

const void* if_kclExtractSymbol(kclCompiler*, kclBinary* binary, size_t* size, kclSection section,
                                const char* symbol, kclError* error) {
  return extract(binary, error,
                 [&](bifbase& container) { return container.getSymbol(section, symbol, size); });
}

kclError if_kclRemoveSymbol(kclCompiler*, kclBinary* binary, kclSection section, const char* symbol) {
  return edit(binary, [&](bifbase& container) { return container.removeSymbol(section, symbol); });
}

kclError if_kclSetType(kclCompiler* compiler, kclBinary* binary, const char* name, kclType type,
                       const void* data, size_t size) {
  return guarded([&] {
    const Place place = placeOf(type, name);
    return compiler->cl.insertSymbol(compiler, binary, data, size, place.section, place.symbol.c_str());
  });
}

const void* if_kclRetrieveType(kclCompiler* compiler, kclBinary* binary, const char* name, size_t* size,
                               kclType type, kclError* error) {
  const void* data = nullptr;
  const kclError result = guarded([&] {
    const Place place = placeOf(type, name);
    kclError missing = KCL_SUCCESS;
    data = compiler->cl.extractSymbol(compiler, binary, size, place.section, place.symbol.c_str(), &missing);
    return missing;
  });
  if (error) *error = result;
  return data;
}

// Only SPIR is converted on demand.
kclError if_kclConvertType(kclCompiler* compiler, kclBinary* binary, const char* name, kclType type) {
  const bool isSpir = type == KCL_TYPE_SPIR_TEXT || type == KCL_TYPE_SPIR_BINARY;
  size_t size = 0;
  kclError error = KCL_SUCCESS;
  if (type == KCL_TYPE_KIVIL_TEXT || type == KCL_TYPE_KIVIL_BINARY) return KCL_ERROR_SYSTEM;
  if (isSpir || type == KCL_TYPE_LLVMIR_TEXT || type == KCL_TYPE_LLVMIR_BINARY) {
    const kclSection section = isSpir ? KCL_SECTION_SPIR : KCL_SECTION_LLVMIR;
    const void* data = compiler->cl.extractSection(compiler, binary, &size, section, &error);
    if (isSpir && error == KCL_SUCCESS)
      return guarded([&] {
        return convertModule(*compiler, *binary, type, {static_cast<const char*>(data), size});
      });
  } else {
    if (!name) return KCL_ERROR_ARGUMENT;
    if_kclRetrieveType(compiler, binary, name, &size, type, &error);
  }
  return error != KCL_SUCCESS ? error : KCL_ERROR_UNSUPPORTED;
}

const void* if_kclGetDeviceBinary(kclCompiler* compiler, kclBinary* binary, const char* kernel, size_t* size,
                                  kclError* error) {
  kclError result = KCL_SUCCESS;
  const void* code = if_kclRetrieveType(compiler, binary, kernel, size, KCL_TYPE_ISA, &result);
  if (result == KCL_ERROR_ELF && kclValidateBinary(binary))
    guarded([&] { return appendLogToCL(compiler, listKernels(*binary, kernel)), result; });
  if (error) *error = result;
  return code;
}

kclError if_kclDisassemble(kclCompiler* compiler, kclBinary* binary, const char* kernel, kclLogCallback log) {
  const auto disassemble = [&](kclLoaderData* data, kclError* error) {
    size_t size = 0;
    const void* code = compiler->cl.getDeviceBinary(compiler, binary, kernel, &size, error);
    if (*error != KCL_SUCCESS) return;
    *error = compiler->be.disassemble(data, kernel, code, size);
    if (*error != KCL_SUCCESS) return;
    // Whoever gets the device code's text is told what it was made of.
    kivcl::CompilerStage stage(compiler, binary, log);
    kivcl::HSAIL::disassembleBRIG(stage);
  };
  const kclLoaderHeader& backEnd = headerFor(compiler->be, ownBackEnd, &kclBeLoader::disassemble);
  const kclError error = guarded([&] { return runPhase(*compiler, *binary, log, backEnd, disassemble); });
  if (error != KCL_SUCCESS) reportFailure(compiler, error, log);
  return error;
}

}  // namespace kcl

using namespace kcl;

// ---- Sections and symbols ----

kclError kclInsertSection(kclCompiler* compiler, kclBinary* binary, const void* data, size_t size,
                          kclSection section) {
  if (!data || size == 0) return KCL_ERROR_ARGUMENT;
  if (section >= KCL_SECTION_NONE) return KCL_ERROR_SECTION;
  return callDriver(&kclClLoader::insertSection, compiler, binary, data, size, section);
}

const void* kclExtractSection(kclCompiler* compiler, kclBinary* binary, size_t* size, kclSection section,
                              kclError* error) {
  const kclError argumentError = section >= KCL_SECTION_NONE ? KCL_ERROR_SECTION
                                 : !size                     ? KCL_ERROR_ARGUMENT
                                                             : KCL_SUCCESS;
  return callDriverForData(error, argumentError, &kclClLoader::extractSection, compiler, binary, size,
                           section);
}

kclError kclRemoveSection(kclCompiler* compiler, kclBinary* binary, kclSection section) {
  if (section >= KCL_SECTION_NONE) return KCL_ERROR_SECTION;
  return callDriver(&kclClLoader::removeSection, compiler, binary, section);
}

kclError kclInsertSymbol(kclCompiler* compiler, kclBinary* binary, const void* data, size_t size,
                         kclSection section, const char* symbol) {
  if (!data || size == 0 || !symbol) return KCL_ERROR_ARGUMENT;
  if (section >= KCL_SECTION_NONE) return KCL_ERROR_SECTION;
  return callDriver(&kclClLoader::insertSymbol, compiler, binary, data, size, section, symbol);
}

const void* kclExtractSymbol(kclCompiler* compiler, kclBinary* binary, size_t* size, kclSection section,
                             const char* symbol, kclError* error) {
  const kclError argumentError = section >= KCL_SECTION_NONE ? KCL_ERROR_SECTION
                                 : !size || !symbol          ? KCL_ERROR_ARGUMENT
                                                             : KCL_SUCCESS;
  return callDriverForData(error, argumentError, &kclClLoader::extractSymbol, compiler, binary, size, section,
                           symbol);
}

kclError kclRemoveSymbol(kclCompiler* compiler, kclBinary* binary, kclSection section, const char* symbol) {
  if (!symbol) return KCL_ERROR_ARGUMENT;
  if (section >= KCL_SECTION_NONE) return KCL_ERROR_SECTION;
  return callDriver(&kclClLoader::removeSymbol, compiler, binary, section, symbol);
}

// ---- Representations ----

kclError kclSetType(kclCompiler* compiler, kclBinary* binary, const char* name, kclType type,
                    const void* data, size_t size) {
  if (!data || !name || size == 0 || !isStored(type)) return KCL_ERROR_ARGUMENT;
  return callDriver(&kclClLoader::setType, compiler, binary, name, type, data, size);
}

const void* kclRetrieveType(kclCompiler* compiler, kclBinary* binary, const char* name, size_t* size,
                            kclType type, kclError* error) {
  const kclError argumentError = !name || !size || !isStored(type) ? KCL_ERROR_ARGUMENT : KCL_SUCCESS;
  return callDriverForData(error, argumentError, &kclClLoader::retrieveType, compiler, binary, name, size,
                           type);
}

kclError kclConvertType(kclCompiler* compiler, kclBinary* binary, const char* name, kclType type) {
  if (!isStored(type)) return KCL_ERROR_ARGUMENT;
  return callDriver(&kclClLoader::convertType, compiler, binary, name, type);
}

const void* kclGetDeviceBinary(kclCompiler* compiler, kclBinary* binary, const char* kernel, size_t* size,
                               kclError* error) {
  const kclError argumentError = !kernel || !size ? KCL_ERROR_ARGUMENT : KCL_SUCCESS;
  return callDriverForData(error, argumentError, &kclClLoader::getDeviceBinary, compiler, binary, kernel,
                           size);
}

kclError kclDisassemble(kclCompiler* compiler, kclBinary* binary, const char* kernel, kclLogCallback log) {
  if (!kernel) return KCL_ERROR_ARGUMENT;
  kclError error = validateRecords(compiler, binary);
  if (error == KCL_SUCCESS) error = guarded([&] { return prepareCompile(compiler, "", binary); });
  return error == KCL_SUCCESS ? compiler->cl.disassemble(compiler, binary, kernel, log) : error;
}
