#include <algorithm>

#include "frame/bif/bif.h"
#include "support/bytes.h"

namespace kcl {

// The container's symbols: named stretches of its sections.

uint32_t bifbase::findSymbol(kclSection section, std::string_view name) const {
  if (section >= KCL_SECTION_NONE) return 0;
  for (const uint32_t i : image_.findSymbols(name)) {
    const ElfSymbol& symbol = image_.symbol(i);
    if (symbol.section == 0 || symbol.section >= image_.sectionCount()) continue;
    if (image_.section(symbol.section).name == kBifSections[section].name) return i;
  }
  return 0;
}

// A symbol's data lies in one piece: pieces are appended whole, and nothing is cut out that a symbol covers.
const void* bifbase::symbolData(const ElfSymbol& symbol) const {
  if (symbol.section >= image_.sectionCount()) return nullptr;
  const std::vector<ElfPiece>& pieces = image_.section(symbol.section).pieces;
  const auto piece = std::partition_point(pieces.begin(), pieces.end(), [&](const ElfPiece& each) {
    return !fits(symbol.value, symbol.size, each.offset + each.size);
  });
  return piece != pieces.end() && piece->offset <= symbol.value ? piece->data + (symbol.value - piece->offset)
                                                                : nullptr;
}

bool bifbase::hasSymbols(uint32_t section) const {
  for (uint32_t i = 1; i < image_.symbolCount(); ++i) {
    if (image_.symbol(i).section == section) return true;
  }
  return false;
}

const void* bifbase::getSymbol(kclSection section, const char* name, size_t* size) const {
  if (!name || !size) return nullptr;
  *size = 0;
  const uint32_t index = findSymbol(section, name);
  const void* data = index ? symbolData(image_.symbol(index)) : nullptr;
  if (data) *size = image_.symbol(index).size;
  return data;
}

bool bifbase::addSymbol(kclSection section, const char* name, const void* data, size_t size) {
  if (section >= KCL_SECTION_NONE || isTable(section) || !name || (!data && size != 0)) return false;
  const void* copy = memory_.keep(data, size);
  if (!copy) return false;
  removeSymbol(section, name);
  uint32_t index = getSectionDesc(section);
  if (!index) index = newSection(section);
  const BifSection& row = kBifSections[section];
  ElfSymbol symbol;
  symbol.name = name;
  symbol.value = size != 0 ? image_.append(index, copy, size, row.alignment) : 0;
  symbol.size = size;
  symbol.info = (row.flags & elf::kExecutable) != 0 ? elf::kFunction : elf::kObject;
  symbol.section = index;
  image_.addSymbol(std::move(symbol));
  return true;
}

bool bifbase::removeSymbol(kclSection section, const char* name) {
  if (!name) return removeSection(section);
  const uint32_t index = findSymbol(section, name);
  if (!index) return false;
  const uint32_t home = image_.symbol(index).section;
  image_.removeSymbol(index);
  if (image_.section(home).pieces.empty() && !hasSymbols(home)) image_.removeSection(home);
  return true;
}

kclSection bifbase::getSectionID(const char* name) const {
  if (!name) return KCL_SECTION_NONE;
  for (const uint32_t i : image_.findSymbols(name)) {
    const ElfSymbol& symbol = image_.symbol(i);
    if (symbol.section >= image_.sectionCount()) continue;
    const auto* row = std::find_if(kBifSections.begin(), kBifSections.end(), [&](const BifSection& each) {
      return each.name == image_.section(symbol.section).name;
    });
    return static_cast<kclSection>(row - kBifSections.begin());
  }
  return KCL_SECTION_NONE;
}

SymbolIter bifbase::symbol_begin() const { return {*this, 1}; }
SymbolIter bifbase::symbol_end() const { return {*this, image_.symbolCount()}; }

}  // namespace kcl
