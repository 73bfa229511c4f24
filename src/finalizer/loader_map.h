#pragma once
#include <cstdint>
#include <optional>

#include "kcl.h"

// Where a program's global variables lie in the device's memory, as a binary records it.
namespace kivcl {

// The last one stands for the end of the program: the size of the directive section, and the end of the
// variables.
struct LoadMap {
  uint64_t directive;  // offset of the variable's directive
  uint64_t address;
};
static_assert(sizeof(LoadMap) == 16);

// The symbol's name and section.
constexpr const char* kLoaderMapSymbol = "__Loader_Map";
constexpr kclSection kLoaderMapSection = KCL_SECTION_CG;

// Gives the variables their places and first values in memory from `alloc`, and stores the map.
bool loadVariables(kclCompiler* compiler, kclBinary* binary, uint64_t context, kclProgramAllocCallback alloc,
                   kclSamplerSizeCallback samplerSize, kclSamplerCallback makeSampler);

// The address of the variable that a directive declares; none when the binary has no map or the map lacks it.
std::optional<uint64_t> findVariable(kclCompiler* compiler, kclBinary* binary, uint32_t directive);

}  // namespace kivcl
