/*
 * Fills a compiler's tables of functions, one for each phase, from this library or from others
 * that the options name. loadPhases() goes through the phases in a fixed order and stops at the
 * first error, and unloadPhases() takes the libraries away again. Between the two,
 * fillEmptySlots() puts this library's functions wherever a slot is still null. The exported pair
 * at the end hands the same functions to another instance's tables; it keeps the driver's former
 * table in a map guarded by a mutex, so that unloading can bring it back.
 */
#include <dlfcn.h>

#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "api/compiler.h"
#include "api/phases.h"
#include "finalizer/hsail_stage.h"
#include "frame/log.h"
#include "frame/os.h"
#include "frame/records.h"
#include "sc/client.h"

// Loads phase libraries, and is one: kclLoader_OnLoad fills the tables of another instance.
namespace kcl {
namespace {

constexpr kclClLoader ownDriver = {ownHeader(sizeof(kclClLoader), if_kclCompilerInit, if_kclCompilerFini),
                                   if_kclCompile,
                                   if_kclLink,
                                   if_kclGetCompilerLog,
                                   if_kclRetrieveType,
                                   if_kclSetType,
                                   if_kclConvertType,
                                   if_kclDisassemble,
                                   if_kclGetDeviceBinary,
                                   if_kclInsertSection,
                                   if_kclExtractSection,
                                   if_kclRemoveSection,
                                   if_kclInsertSymbol,
                                   if_kclExtractSymbol,
                                   if_kclRemoveSymbol,
                                   if_kclQueryInfo,
                                   if_kclDbgAddArgument,
                                   if_kclDbgRemoveArgument};

// Indexed by kclPhase. The shader compiler's table has one entry of its own kind, see below.
struct OwnPhase {
  // Null for the shader compiler, so neither fillEmptyEntries() nor copyOwnEntries() may be called
  // for that phase.
  const void* table;
  // The number of bytes that both copying functions go up to, and the size that kclLoader_OnLoad
  // demands of a table.
  size_t size;
};
constexpr OwnPhase ownPhases[] = {
    {&ownDriver, sizeof ownDriver},
    {&ownFrontEnd, sizeof ownFrontEnd},
    {&ownLinker, sizeof ownLinker},
    {&ownOptimizer, sizeof ownOptimizer},
    {&ownCodeGenerator, sizeof ownCodeGenerator},
    {&ownBackEnd, sizeof ownBackEnd},
    {nullptr, sizeof(kclScLoader)},
};

// From here on a table is nothing but entries.
constexpr size_t entriesBegin = offsetof(kclLoaderHeader, init);

// Takes the table as a row of slots as wide as a pointer and compares their bytes with zero, so
// one loop serves every phase whatever the types of its functions. Slots that a phase library has
// filled stay as they are.
void fillEmptyEntries(void* table, kclPhase phase) {
  auto* to = static_cast<char*>(table);
  auto* from = static_cast<const char*>(ownPhases[phase].table);
  constexpr char empty[sizeof(void*)] = {};
  for (size_t i = entriesBegin; i < ownPhases[phase].size; i += sizeof empty)
    if (std::memcmp(to + i, empty, sizeof empty) == 0) std::memcpy(to + i, from + i, sizeof empty);
}

// Overwrites every entry, filled or not. The header's fields before `init` stay, so the size and
// the library's handle survive.
void copyOwnEntries(void* table, kclPhase phase) {
  auto* from = static_cast<const char*>(ownPhases[phase].table);
  std::memcpy(static_cast<char*>(table) + entriesBegin, from + entriesBegin,
              ownPhases[phase].size - entriesBegin);
}

bool fillShaderCompilerExports(SCExportTable* exports) {
  // The version and the table's size are checked first; the functions are asked for only if both
  // suit.
  return SCCheckCompatibility(SC_INTERFACE_VERSION, sizeof *exports) == E_SC_OK &&
         SCGetExportFunctions(exports) == E_SC_OK;
}

using LoaderFunction = kclError (*)(void* table, kclPhase phase);

LoaderFunction loaderFunction(void* library, const char* name) {
  return reinterpret_cast<LoaderFunction>(kiv::Os::getSymbol(library, name));
}

// A library that can't be loaded changes nothing; one that doesn't know its job is an error.
kclError loadPhaseLibrary(kclLoaderHeader& table, kclPhase phase, const char* path) {
  void* library = path ? kiv::Os::loadLibrary(path) : nullptr;
  if (!library) return KCL_SUCCESS;
  LoaderFunction onLoad = loaderFunction(library, "kclLoader_OnLoad");
  // The library gets the header's address as the table's, which works because each table begins
  // with its header.
  if (!onLoad || onLoad(&table, phase) != KCL_SUCCESS) {
    kiv::Os::unloadLibrary(library);
    return KCL_ERROR_SYSTEM;
  }
  // The handle is recorded only after OnLoad has succeeded, so unloadPhaseLibrary() never calls
  // OnUnload for a library that failed here.
  table.builtIn = 0;
  table.libraryPath = path;
  table.libraryHandle = library;
  return KCL_SUCCESS;
}

void unloadPhaseLibrary(kclLoaderHeader& table, kclPhase phase) {
  void* library = table.libraryHandle;  // read first: the library may restore the whole table
  if (!library) return;
  // OnUnload is optional, and its result doesn't matter: kclLoader_OnUnload below gives an error
  // for every phase but the driver.
  if (LoaderFunction onUnload = loaderFunction(library, "kclLoader_OnUnload")) onUnload(&table, phase);
  // Cleared before the library goes, so a second call finds no handle and returns at once.
  table.libraryHandle = nullptr;
  kiv::Os::unloadLibrary(library);
}

kclError loadPhase(kclLoaderHeader& table, kclPhase phase, const char* path) {
  // Must be set before the library is called, since kclLoader_OnLoad compares it with its own size
  // and refuses a table that differs.
  table.size = ownPhases[phase].size;
  table.builtIn = 1;
  return loadPhaseLibrary(table, phase, path);
}

// The driver works from the start. The other phases get the library's own entries before a compile, in the
// slots that no phase library has filled.
kclError kclCLLoaderInit(kclClLoader& table, const char* path) {
  // Has to precede loadPhase(): a library's OnLoad saves the table as it finds it, and these are
  // the entries that unloading brings back.
  copyOwnEntries(&table, KCL_PHASE_CL);
  return loadPhase(table.header, KCL_PHASE_CL, path);
}
kclError kclFELoaderInit(kclFeLoader& table, const char* path) {
  return loadPhase(table.header, KCL_PHASE_FE, path);
}
kclError kclOptLoaderInit(kclOptLoader& table, const char* path) {
  return loadPhase(table.header, KCL_PHASE_OPT, path);
}
kclError kclLinkLoaderInit(kclLinkLoader& table, const char* path) {
  return loadPhase(table.header, KCL_PHASE_LINK, path);
}
kclError kclCGLoaderInit(kclCgLoader& table, const char* path) {
  return loadPhase(table.header, KCL_PHASE_CG, path);
}
kclError kclBELoaderInit(kclBeLoader& table, const char* path) {
  return loadPhase(table.header, KCL_PHASE_BE, path);
}

kclError kclSCLoaderInit(kclCompiler& compiler, const char* path) {
  auto* exports = static_cast<SCExportTable*>(kclutAlloc(&compiler)(sizeof(SCExportTable)));
  if (!exports) return KCL_ERROR_MEMORY;
  // Stored before it is filled, so that kclSCLoaderFini() can release the memory even if the next
  // step fails.
  compiler.sc.exports = exports;
  if (!fillShaderCompilerExports(exports)) return KCL_ERROR_SYSTEM;
  kclError error = loadPhase(compiler.sc.header, KCL_PHASE_SC, path);

  // A phase library puts a table from malloc in place of the record's own, which only the record's
  // callback can release. Keep the contents, not the memory.
  if (compiler.sc.exports != exports && compiler.sc.exports) {
    std::memcpy(exports, compiler.sc.exports, sizeof *exports);
    std::free(compiler.sc.exports);
  }
  // Also needed when the phase library has left null here: the record ends up with its own table
  // in each case.
  compiler.sc.exports = exports;
  return error;
}

void kclCLLoaderFini(kclClLoader& table) { unloadPhaseLibrary(table.header, KCL_PHASE_CL); }
void kclFELoaderFini(kclFeLoader& table) { unloadPhaseLibrary(table.header, KCL_PHASE_FE); }
void kclOptLoaderFini(kclOptLoader& table) { unloadPhaseLibrary(table.header, KCL_PHASE_OPT); }
void kclLinkLoaderFini(kclLinkLoader& table) { unloadPhaseLibrary(table.header, KCL_PHASE_LINK); }
void kclCGLoaderFini(kclCgLoader& table) { unloadPhaseLibrary(table.header, KCL_PHASE_CG); }
void kclBELoaderFini(kclBeLoader& table) { unloadPhaseLibrary(table.header, KCL_PHASE_BE); }

void kclSCLoaderFini(kclCompiler& compiler) {
  void* exports = compiler.sc.exports;  // read first, as the handle
  unloadPhaseLibrary(compiler.sc.header, KCL_PHASE_SC);
  const kclFreeCallback release = kclutFree(&compiler);
  if (exports) release(exports);
  compiler.sc.exports = nullptr;
}

// Driver tables as kclLoader_OnLoad found them, by the table's address.
std::mutex savedDriversLock;

// Never destroyed: a host may release its compilers at exit, after the library's destructors have run.
std::map<void*, kclClLoader>& savedDrivers() {
  using Drivers = std::map<void*, kclClLoader>;
  // Plain static memory has no destructor to run at exit, and the map built in it is never
  // deleted.
  alignas(Drivers) static char memory[sizeof(Drivers)];
  static auto* drivers = new (memory) Drivers;
  return *drivers;
}

// The table's address is the key, so saving the same table again replaces the earlier copy.
void saveDriver(void* table) {
  std::lock_guard lock(savedDriversLock);
  std::memcpy(&savedDrivers()[table], table, sizeof(kclClLoader));
}

void restoreDriver(void* table) {
  std::lock_guard lock(savedDriversLock);
  auto saved = savedDrivers().find(table);
  // A table that was never saved, or has been restored already, is left alone.
  if (saved == savedDrivers().end()) return;
  std::memcpy(table, &saved->second, sizeof(kclClLoader));
  savedDrivers().erase(saved);
}

}  // namespace

kclError loadPhases(kclCompiler& compiler, const kclCompilerOptions* options) {
  constexpr kclCompilerOptions ownPhasesOnly = {};
  const kclCompilerOptions& o = options ? *options : ownPhasesOnly;
  // A phase's own path goes before the common one. With only commonLibrary set, every phase gets
  // that library; with feLibrary set too, the front end alone differs. If both are null, no
  // library is loaded.
  auto pathOr = [&](const char* path) { return path ? path : o.commonLibrary; };

  kclError error = kclCLLoaderInit(compiler.cl, o.commonLibrary);
  // After an error the remaining phases are skipped, but those loaded before it stay loaded until
  // unloadPhases() is called.
  if (!error) error = kclFELoaderInit(compiler.fe, pathOr(o.feLibrary));
  if (!error) error = kclOptLoaderInit(compiler.opt, pathOr(o.optLibrary));
  if (!error) error = kclLinkLoaderInit(compiler.link, pathOr(o.linkLibrary));
  if (!error) error = kclCGLoaderInit(compiler.cg, pathOr(o.cgLibrary));
  if (!error) error = kclBELoaderInit(compiler.be, pathOr(o.beLibrary));
  if (!error) error = kclSCLoaderInit(compiler, pathOr(o.scLibrary));
  return error;
}

void unloadPhases(kclCompiler& compiler) {
  kivcl::releaseShaderCompiler(compiler);  // its callbacks may lie in the back end's library
  kclFELoaderFini(compiler.fe);
  kclOptLoaderFini(compiler.opt);
  kclLinkLoaderFini(compiler.link);
  kclCGLoaderFini(compiler.cg);
  kclBELoaderFini(compiler.be);
  kclSCLoaderFini(compiler);
  kclCLLoaderFini(compiler.cl);
}

// A phase library that exports kclCompilerInit is taken for a copy of this one. dladdr() then
// gives the base address of the object that holds that function and of the one that holds
// ownPhases. Equal addresses mean that the same copy was loaded again, which is fine; different
// ones mean a second copy, which is refused. If a lookup fails, the phase is accepted.
kclError checkLlvmOf(kclCompiler& compiler, const kclLoaderHeader& phase) {
  const void* entry =
      phase.libraryHandle ? kiv::Os::getSymbol(phase.libraryHandle, "kclCompilerInit") : nullptr;
  Dl_info own = {}, its = {};
  if (!entry || !dladdr(entry, &its) || !dladdr(ownPhases, &own) || its.dli_fbase == own.dli_fbase)
    return KCL_SUCCESS;
  appendLogToCL(&compiler, "Error: another copy of the library can't serve single phases with modules.");
  return KCL_ERROR_LIBRARY;
}

// The driver isn't here because kclCLLoaderInit() has filled it already, nor the shader compiler,
// which has no table to copy from.
void fillEmptySlots(kclCompiler& compiler) {
  fillEmptyEntries(&compiler.cg, KCL_PHASE_CG);
  fillEmptyEntries(&compiler.link, KCL_PHASE_LINK);
  fillEmptyEntries(&compiler.fe, KCL_PHASE_FE);
  fillEmptyEntries(&compiler.opt, KCL_PHASE_OPT);
  fillEmptyEntries(&compiler.be, KCL_PHASE_BE);
}

}  // namespace kcl

using namespace kcl;

kclError kclLoader_OnLoad(void* table, kclPhase phase) {
  if (!table || phase > KCL_PHASE_SC) return KCL_ERROR_ARGUMENT;
  // The copying below writes as many bytes as this library's table has, so a table of another size
  // would be overrun or left half filled.
  if (static_cast<kclLoaderHeader*>(table)->size != ownPhases[phase].size) return KCL_ERROR_UNKNOWN;
  if (phase == KCL_PHASE_SC) {
    auto* exports = static_cast<SCExportTable*>(std::malloc(sizeof(SCExportTable)));
    if (!exports) return KCL_ERROR_MEMORY;
    if (!fillShaderCompilerExports(exports)) return std::free(exports), KCL_ERROR_SYSTEM;
    // The caller takes over this memory and must release it with free(), as kclSCLoaderInit() does
    // after copying it.
    static_cast<kclScLoader*>(table)->exports = exports;
    return KCL_SUCCESS;
  }
  return guarded([&] {
    // Must come before the copying, or the saved table would hold the new entries. Saving may
    // allocate and so throw, hence the guard.
    if (phase == KCL_PHASE_CL) saveDriver(table);
    copyOwnEntries(table, phase);
    return KCL_SUCCESS;
  });
}

kclError kclLoader_OnUnload(void* table, kclPhase phase) {
  // Only the driver's table was saved, so there is nothing to bring back for the other phases.
  if (phase != KCL_PHASE_CL) return KCL_ERROR_UNKNOWN;
  if (!table) return KCL_ERROR_ARGUMENT;
  restoreDriver(table);
  return KCL_SUCCESS;
}
