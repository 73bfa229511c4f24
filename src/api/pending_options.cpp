#include <dlfcn.h>

#include "api/options.h"
#include "api/os.h"

// Stands in for options.cpp and os.cpp until they are there, so that the room links.
#define PENDING __attribute__((weak))

namespace kiv::option {
PENDING ParsedOptions::ParsedOptions() = default;
PENDING bool ParsedOptions::boolean(std::string_view) const { return false; }
PENDING uint32_t ParsedOptions::integer(std::string_view) const { return 0; }
PENDING const char* ParsedOptions::text(std::string_view) const { return nullptr; }
PENDING void Options::setPerBuildInfo(std::string_view, int, bool) {}
PENDING bool parseAllOptions(std::string_view, Options&, bool) { return false; }
}  // namespace kiv::option

namespace kiv::Os {
PENDING void* loadLibrary(const std::string& path) { return dlopen(path.c_str(), RTLD_LAZY); }
PENDING void* getSymbol(void* library, const char* name) { return dlsym(library, name); }
PENDING void unloadLibrary(void* library) { dlclose(library); }
}  // namespace kiv::Os
