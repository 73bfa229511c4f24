#include <algorithm>
#include <array>
#include <new>
#include <optional>

#include "frame/bif/bif.h"

namespace kcl {

// The conversions between the layouts. A conversion works on the new container's own copy of the image. It
// throws std::bad_alloc when there is no memory for an item, which would otherwise keep its old name.

namespace {

// The chips that the 2.x layouts number. Two numbers mean the same chip; the first is written.
constexpr std::array<std::string_view, 35> kChips = {
    "Pardan",  "Pardel",  "Pardis", "Pardom",   "Pardo",    "Pardo",     "Pistle", "Pilmo",  "Larrow",
    "Movell",  "Kestrin", "Pallow", "Halloway", "Orchland", "Crestmoor", "Torvis", "Devrin", "Grell",
    "Nobbin",  "Ferrin",  "Vessa",  "Dornal",   "Mirvane",  "Ombrant",   "Rukkel", "Plesk",  "Sabrel",
    "Fennick", "Harrel",  "Orkelm", "Quoril",   "Tuvenna",  "Brimmel",   "Zeltra", "Gastrow"};

// Chips that came later go by the number of one that runs the same code.
constexpr std::array<std::pair<std::string_view, std::string_view>, 4> kSameCode = {
    {{"Pardex", "Pardo"}, {"Pombar", "Pardo"}, {"Sultar", "Nobbin"}, {"Tarnog", "Crestmoor"}}};

bool isCpu(uint16_t machine) { return machine == kMachineX86 || machine == kMachineX86_64; }

kclTargetInfo targetOf(uint32_t arch, uint32_t chip) { return {sizeof(kclTargetInfo), arch, chip}; }

// None for a chip that the 2.x layouts have no number for.
std::optional<uint16_t> chipNumber2x(const char* chip) {
  std::string_view name = chip ? chip : "";
  for (const auto& [newer, older] : kSameCode) {
    if (name == newer) name = older;
  }
  const auto* found = std::find(kChips.begin(), kChips.end(), name);
  if (found == kChips.end()) return std::nullopt;
  return static_cast<uint16_t>(found - kChips.begin());
}

// The CPU that stands for an options word of the 2.x layouts: the first row whose bits are all set.
const char* cpuName(uint16_t options) {
  const auto x86Name = [](uint32_t row) { return kclGetChip(targetOf(KCL_ARCH_X86, row)); };
  const auto has = [options](uint16_t bits) { return (options & bits) == bits; };
  if (has(0xD)) return x86Name(52);
  if (has(0x9)) return x86Name(51);
  if (has(0x7)) return "Haswell";
  if (has(0x3)) return "IvyBridge";
  return has(0x1) ? x86Name(35) : "i686";
}

bool isSameSection(kclSection a, kclSection b) { return kBifSections[a].name == kBifSections[b].name; }

}  // namespace

// Without a new name the data becomes the contents of the section that it moves to.
bool bifbase::moveSymbol(kclSection from, const std::string& name, kclSection to, const char* newName) {
  if (newName && isSameSection(from, to) && name == newName) return true;
  size_t size = 0;
  const void* data = getSymbol(from, name.c_str(), &size);
  if (!data) return false;
  const bool added = newName ? addSymbol(to, newName, data, size) : addSection(to, data, size);
  if (!added) throw std::bad_alloc();
  removeSymbol(from, name.c_str());
  return true;
}

// The contents become a symbol of the section that they move to.
bool bifbase::moveSection(kclSection from, kclSection to, const std::string& name) {
  const uint32_t index = getSectionDesc(from);
  if (!index || image_.section(index).pieces.empty()) return false;
  size_t size = 0;
  const void* contents = getSection(from, &size);
  if (!contents) throw std::bad_alloc();
  if (!isSameSection(from, to)) {
    if (!addSymbol(to, name.c_str(), contents, size)) throw std::bad_alloc();
    return removeSection(from);
  }
  ElfSymbol symbol{name, 0, size, elf::kFunction, 0, getSectionDesc(to)};
  image_.addSymbol(std::move(symbol));
  return true;
}

// Each symbol's section and name.
std::vector<std::pair<std::string, std::string>> bifbase::collectOrigSymbols() const {
  std::vector<std::pair<std::string, std::string>> symbols;
  for (uint32_t i = 1; i < image_.symbolCount(); ++i) {
    const ElfSymbol& symbol = image_.symbol(i);
    if (symbol.name.empty() || symbol.section >= image_.sectionCount()) continue;
    symbols.emplace_back(image_.section(symbol.section).name, symbol.name);
  }
  return symbols;
}

void bifbase::convertSymbols(const BifSymbolTable& from, const BifSymbolTable& to, bool cpu) {
  // The list is taken before anything moves, so that nothing is converted twice.
  for (const auto& symbol : collectOrigSymbols()) {
    const std::string &sectionName = symbol.first, &name = symbol.second;
    const auto* row = std::find_if(from.begin(), from.end(), [&](const oclBIFSymbolStruct& each) {
      const kclSection section = each.section(cpu);
      return section != KCL_SECTION_NONE && kBifSections[section].name == sectionName && each.kernelOf(name);
    });
    const oclBIFSymbolStruct* toRow = row == from.end() ? nullptr : to.find(row->kind);
    if (!toRow || toRow->section(cpu) == KCL_SECTION_NONE) continue;
    const std::string newName = toRow->name(*row->kernelOf(name));
    moveSymbol(row->section(cpu), name, toRow->section(cpu), newName.empty() ? nullptr : newName.c_str());
  }
}

// Runs after the symbols have left, so that what a section still holds is what the whole section stands for.
void bifbase::convertSections(const BifSymbolTable& from, const BifSymbolTable& to, bool cpu) {
  for (const oclBIFSymbolStruct& row : from) {
    const kclSection section = row.section(cpu);
    const oclBIFSymbolStruct* toRow = to.find(row.kind);
    if (!row.prefix.empty() || !row.suffix.empty() || section == KCL_SECTION_NONE || !toRow) continue;
    const std::string name(toRow->prefix);
    if (hasSymbols(getSectionDesc(section))) {
      moveSymbol(section, "", toRow->section(cpu), name.c_str());
    } else {
      moveSection(section, toRow->section(cpu), name);
    }
  }
}

// A symbol that moves gets its data for itself. In an image from outside any number of symbols may share
// theirs, and the copies would fill all memory.
bool bifbase::canMoveSymbols() const {
  uint64_t held = 0;
  for (uint32_t i = 1; i < image_.sectionCount(); ++i)
    for (const ElfPiece& piece : image_.section(i).pieces) held += piece.size;
  uint64_t room = largestGrowth(held);
  for (uint32_t i = 1; i < image_.symbolCount(); ++i) {
    const ElfSymbol& symbol = image_.symbol(i);
    if (!symbolData(symbol)) continue;
    if (symbol.size > room) return false;
    room -= symbol.size;
  }
  return true;
}

void bifbase::convertItems(const BifSymbolTable& from, const BifSymbolTable& to) {
  failed_ = !canMoveSymbols();
  if (failed_) return;
  convertSymbols(from, to, isCpu(image_.machine));
  convertSections(from, to, isCpu(image_.machine));
}

void bifbase::convertBIF30To20() {
  const uint16_t machine = image_.machine;
  convertItems(kBif30Symbols, kBif2xSymbols);
  setType(elf::kTypeNone);

  const bool isKivil = machine == kMachineKivil || machine == kMachineKivil64;
  if (!isCpu(machine) && !isKivil) return;  // 2.x has no number for these; the header stays as in 3.0
  std::optional<uint16_t> number;
  if (isKivil) {
    const uint32_t arch = machine == kMachineKivil ? KCL_ARCH_KIVIL : KCL_ARCH_KIVIL_64;
    number = chipNumber2x(kclGetChip(targetOf(arch, getChip())));
  } else {
    const uint32_t arch = machine == kMachineX86 ? KCL_ARCH_X86 : KCL_ARCH_X86_64;
    number = static_cast<uint16_t>(kclGetChipOptions(targetOf(arch, getChip())) & 0xF);
  }
  if (!number) failed_ = true;
  if (failed_) return;
  setTarget(*number, isKivil ? BIF_PLATFORM_2X_GPU : BIF_PLATFORM_2X_CPU);
  setFlags(0);
}

void bifbase::convertBIF2XTo30() {
  uint16_t number = 0;
  uint32_t platform = BIF_PLATFORM_30;
  getTarget(&number, &platform);
  if (platform != BIF_PLATFORM_30) {
    const bool is32Bit = getType() == elf::kTypeRelocatable;
    const bool isGpu = platform == BIF_PLATFORM_2X_GPU;
    const char* arch = isGpu ? "kivil" : is32Bit ? "x86" : "x86-64";
    const char* chip = isGpu ? kChips[number].data() : cpuName(number);
    setElfFlags(kclGetTargetInfo(arch, chip, nullptr).chip);
    setTarget(isGpu ? kMachineKivil : is32Bit ? kMachineX86 : kMachineX86_64, BIF_PLATFORM_30);
  }
  convertItems(kBif2xSymbols, kBif30Symbols);
}

bif20::bif20(const bifbase& source) : bifbase(source) {
  if (!failed_ && version_ == BIF_VERSION_30) convertBIF30To20();
  setType(elf::kTypeNone);
  version_ = BIF_VERSION_20;
}

// The type tells whether the image holds code.
bif21::bif21(const bifbase& source) : bifbase(source) {
  if (!failed_ && version_ == BIF_VERSION_30) convertBIF30To20();
  if (version_ != BIF_VERSION_21) {
    setType(isSection(KCL_SECTION_TEXT) ? elf::kTypeExecutable : elf::kTypeRelocatable);
  }
  version_ = BIF_VERSION_21;
}

bif30::bif30(const bifbase& source) : bifbase(source) {
  if (!failed_ && version_ != BIF_VERSION_30) convertBIF2XTo30();
  version_ = BIF_VERSION_30;
}

}  // namespace kcl
