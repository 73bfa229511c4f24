/*
 * Lays out global and readonly variables in one block of program memory, fills in their first
 * values and records where each one went. loadVariables walks the directives to build a Layout,
 * has the runtime allocate the block, initializes it and stores a map from directive offsets to
 * device addresses in the binary. findVariable later reads that map. Layout comes entirely before
 * allocation, because the runtime is told the total size.
 */
#include <algorithm>
#include <cstring>
#include <vector>

#include "finalizer/brig_walk.h"
#include "finalizer/loader_map.h"
#include "hsail_asm/names.h"

// Gives the global variables of a program their places and first values, before its kernels are compiled.
namespace kivcl {
namespace {

using namespace HSAIL_ASM;

// ---- samplers ----

uint32_t getHsaSamplerAddressMode(BrigSamplerBoundaryMode mode) {
  // Indexed by the BRIG mode. A value beyond the table gets 5, the same as mode 0.
  constexpr uint32_t modes[] = {5, 3, 4, 0, 1, 2};
  return mode < std::size(modes) ? modes[mode] : 5;
}
uint32_t getHsaSamplerFilterType(unsigned filter) { return filter == BRIG_FILTER_LINEAR; }

// The runtime reports these, since it decides how a sampler looks in memory.
struct SamplerSize {
  uint32_t size = 0;
  uint32_t alignment = 0;
};

// ---- places ----

struct Variable {
  DirectiveVariable directive;
  uint64_t offset;  // in the program's memory, in bytes
};

struct Layout {
  std::vector<Variable> variables;
  uint64_t size = 0;
};

struct Extent {
  uint64_t elementSize;
  uint64_t alignment;
};

Extent extentOf(const DirectiveVariable& variable, const SamplerSize& sampler) {
  const BrigTypeX type = variable.type();
  if (type == BRIG_TYPE_SAMP) return {sampler.size, sampler.alignment};
  // Images take no room here, yet they still get an offset and an entry in the map.
  if (type == BRIG_TYPE_ROIMG || type == BRIG_TYPE_RWIMG) return {0, 0};
  const uint64_t size = getBitSize(type) / 8;
  // An element is aligned to its own size unless the variable asks for more.
  return {size, size};
}

// The conversion gives a null variable for other directives, so this test must come before the
// segment is read.
bool isPlaced(const DirectiveVariable& variable) {
  return variable &&
         (variable.segment() == BRIG_SEGMENT_GLOBAL || variable.segment() == BRIG_SEGMENT_READONLY);
}

// False when the variable doesn't fit into any memory, or has more values than room.
bool place(Layout& layout, const DirectiveVariable& variable, const SamplerSize& sampler) {
  constexpr uint64_t largestProgram = uint64_t{1} << 47;
  const Extent extent = extentOf(variable, sampler);
  const uint64_t count = std::max<uint64_t>(1, variable.dim());
  const uint64_t alignment = std::max({uint64_t{1}, uint64_t{variable.align()}, extent.alignment});
  // With 5 bytes in use, a 4-byte variable goes to offset 8 and the layout then ends at 12.
  const uint64_t offset = kcl::alignUp(layout.size, alignment);
  // Dividing the limit instead of multiplying the count keeps the product below from overflowing.
  if (extent.elementSize != 0 && count > largestProgram / extent.elementSize) return false;
  const uint64_t size = count * extent.elementSize;
  if (!kcl::fits(offset, size, largestProgram)) return false;
  // initialize copies the values without checking their size, so it relies on this test.
  if (DirectiveVariableInit(variable.init()).data().size() > size) return false;
  // The layout changes only after the checks have passed, so a refused variable leaves it as it
  // was.
  layout.variables.push_back({variable, offset});
  layout.size = offset + size;
  return true;
}

// ---- values ----

void initialize(uint8_t* memory, const DirectiveVariable& variable, uint64_t context,
                kclSamplerCallback makeSampler) {
  if (variable.type() == BRIG_TYPE_SAMP) {
    const DirectiveSamplerInit init = variable.init();
    // Without an initializer the sampler's bytes stay zero.
    if (!init) return;
    const SamplerModifier modifier = init.modifier();
    makeSampler(context, modifier.isUnnormalized(), getHsaSamplerFilterType(modifier.filter()),
                getHsaSamplerAddressMode(init.boundaryU()), getHsaSamplerAddressMode(init.boundaryV()),
                getHsaSamplerAddressMode(init.boundaryW()), memory);
    return;
  }
  // There may be fewer values than elements. The remainder keeps the zeros written before.
  const SRef values = DirectiveVariableInit(variable.init()).data();
  if (!values.empty()) std::memcpy(memory, values.data(), values.size());
}

bool storeMap(kclCompiler* compiler, kclBinary* binary, const Layout& layout, uint64_t directiveSize,
              uint64_t deviceAddress) {
  std::vector<LoadMap> map;
  // Variables were collected in directive order, which leaves the map sorted by directive offset,
  // as the search in findVariable expects.
  for (const Variable& variable : layout.variables)
    map.push_back({variable.directive.brigOffset(), deviceAddress + variable.offset});
  // A closing entry marks the end of the memory. Its key, the size of the directive section, lies
  // beyond each directive's offset and so keeps the order.
  map.push_back({directiveSize, deviceAddress + layout.size});
  return compiler->cl.insertSymbol(compiler, binary, map.data(), map.size() * sizeof(LoadMap),
                                   kLoaderMapSection, kLoaderMapSymbol) == KCL_SUCCESS;
}

}  // namespace

bool loadVariables(kclCompiler* compiler, kclBinary* binary, uint64_t context, kclProgramAllocCallback alloc,
                   kclSamplerSizeCallback samplerSize, kclSamplerCallback makeSampler) {
  SamplerSize sampler;
  // Has to come before the layout, where samplers are placed by this size and alignment.
  samplerSize(&sampler.size, &sampler.alignment);
  const BrigContainer program(storedBrigSection(compiler, binary, BRIG_SECTION_STRING),
                              storedBrigSection(compiler, binary, BRIG_SECTION_DIRECTIVE), {nullptr, 0},
                              {nullptr, 0}, {nullptr, 0});
  if (!program.strings().data() || !program.directives().data()) return false;

  Layout layout;
  bool fits = true;
  // Stopping at a variable that doesn't fit still makes walkItems return true, hence the two
  // separate results.
  const bool isWhole = walkItems(program.directives(), [&](const Directive& directive) {
    if (isPlaced(directive)) fits = place(layout, directive, sampler);
    return fits;
  });
  if (!isWhole || !fits) return false;

  uint64_t deviceAddress = 0;
  // A program without such variables allocates nothing. Its map holds just the closing entry, with
  // address 0.
  if (layout.size != 0) {
    // The count passed along is that of the map's entries: one per variable and the closing one.
    auto* memory =
        static_cast<uint8_t*>(alloc(context, layout.size, &deviceAddress, layout.variables.size() + 1));
    if (!memory) return false;
    // Must precede the initializers, which write only the bytes they have values for.
    std::memset(memory, 0, layout.size);
    for (const Variable& variable : layout.variables)
      initialize(memory + variable.offset, variable.directive, context, makeSampler);
  }
  return storeMap(compiler, binary, layout, program.directives().size(), deviceAddress);
}

std::optional<uint64_t> findVariable(kclCompiler* compiler, kclBinary* binary, uint32_t directive) {
  size_t size = 0;
  kclError error = KCL_SUCCESS;
  const auto* map = static_cast<const uint8_t*>(
      compiler->cl.extractSymbol(compiler, binary, &size, kLoaderMapSection, kLoaderMapSymbol, &error));
  if (error != KCL_SUCCESS || !map) return std::nullopt;
  const auto entry = [map](size_t i) { return kcl::loadAs<LoadMap>(map + i * sizeof(LoadMap)); };
  // Bytes behind the last whole entry are ignored.
  const size_t count = size / sizeof(LoadMap);
  // The loader writes its entries in order, so halving finds them. In a runtime's own map it only chooses
  // where the search begins.
  size_t first = 0;
  // Ends at the first entry whose key is not below the wanted one. For keys 8, 40, 96, 120 and a
  // search for 96, middle 2 sets end to 2, then middle 1 moves first to 2.
  for (size_t end = count; first < end;) {
    const size_t middle = first + (end - first) / 2;
    if (entry(middle).directive < directive)
      first = middle + 1;
    else
      end = middle;
  }
  // Starts at that guess and wraps around, so each entry is tried once at most and an unsorted map
  // still gives its match. If first equals count, the remainder brings it back to 0. An empty map
  // never enters the loop, so there is no division by zero.
  for (size_t i = 0; i < count; ++i) {
    const LoadMap found = entry((first + i) % count);
    if (found.directive == directive) return found.address;
  }
  return std::nullopt;
}

}  // namespace kivcl
