#include "frame/bif/bif.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "support/bytes.h"

namespace kcl {

// The container's memory, sections, notes and header.

namespace {

constexpr uint16_t kFirstGpuMachine = 1001, kLastGpuMachine = 1035;
constexpr uint16_t kFirstCpuMachine = 2001, kLastCpuMachine = 2016;

// Notes hold their sizes in the byte order of the image.
uint32_t inOrderOf(const ElfImage& image, uint32_t word) {
  return image.format().byteOrder == ElfByteOrder::kLittle ? word : __builtin_bswap32(word);
}

bool isElfFormat(uint8_t elfClass, uint8_t elfEncoding) {
  return elfClass >= 1 && elfClass <= 2 && elfEncoding >= 1 && elfEncoding <= 2;
}

ElfFormat elfFormat(uint8_t elfClass, uint8_t elfEncoding) {
  if (!isElfFormat(elfClass, elfEncoding)) return {};
  return {static_cast<ElfClass>(elfClass), static_cast<ElfByteOrder>(elfEncoding)};
}

}  // namespace

bifbase::Memory::Memory(kclAllocCallback alloc, kclFreeCallback free)
    : alloc_(alloc ? alloc : std::malloc), free_(free ? free : std::free) {}

bifbase::Memory::~Memory() {
  for (void* buffer : buffers_)
    if (buffer) free_(buffer);
}

const void* bifbase::Memory::keep(const void* data, size_t size) {
  buffers_.push_back(nullptr);  // first, so that no copy is lost when this throws
  auto* copy = size < SIZE_MAX ? static_cast<uint8_t*>(alloc_(size + 1)) : nullptr;
  if (!copy) return nullptr;
  buffers_.back() = copy;
  if (size != 0) std::memcpy(copy, data, size);
  copy[size] = 0;
  return copy;
}

bifbase::bifbase(uint8_t elfClass, uint8_t elfEncoding, const void* image, size_t size,
                 kclAllocCallback alloc, kclFreeCallback free)
    : memory_(alloc, free), image_(elfFormat(elfClass, elfEncoding)) {
  failed_ = image && size != 0 ? !InitRaw(image, size) : !isElfFormat(elfClass, elfEncoding);
  InitElf();
  detectBIFVersion();
}

bifbase::bifbase(const bifbase& source)
    : version_(source.version_), memory_(source.memory_), image_(source.image_.format()) {
  const std::optional<std::vector<uint8_t>> image = source.image_.write();
  failed_ = source.failed_ || !image || !InitRaw(image->data(), image->size());
  InitElf();
}

bifbase::~bifbase() = default;

// Each section gets memory of its own: callers take its contents for records, or for a text that ends.
bool bifbase::InitRaw(const void* image, size_t size) {
  std::optional<ElfImage> opened = ElfImage::read(image, size);
  if (!opened) return false;
  for (uint32_t i = 1; i < opened->sectionCount(); ++i) {
    for (ElfPiece& piece : opened->section(i).pieces) {
      piece.data = static_cast<const uint8_t*>(memory_.keep(piece.data, piece.size));
      if (!piece.data) return false;
    }
  }
  image_ = std::move(*opened);
  return true;
}

// Adds the tables that sections and symbols need. Images from elsewhere may lack some, too.
void bifbase::InitElf() {
  if (!image_.nameTable()) image_.setNameTable(newSection(KCL_SECTION_SHSTRTAB));
  if (image_.symbolNameTable()) return;
  uint32_t names = image_.findSection(kBifSections[KCL_SECTION_STRTAB].name);
  if (!names || image_.section(names).type != elf::kStringTable) names = newSection(KCL_SECTION_STRTAB);
  if (!image_.symbolTable()) image_.setSymbolTable(newSection(KCL_SECTION_SYMTAB));
  image_.section(image_.symbolTable()).link = names;
}

void* bifbase::serialize(size_t* size) const {
  if (!size) return nullptr;
  *size = 0;
  const std::optional<std::vector<uint8_t>> image = image_.write();
  if (!image) return nullptr;
  auto* copy = static_cast<uint8_t*>(memory_.allocate(image->size() + 1));
  if (!copy) return nullptr;
  std::copy(image->begin(), image->end(), copy);
  copy[image->size()] = 0;
  *size = image->size();
  return copy;
}

bool bifbase::isTable(kclSection section) const {
  return section == KCL_SECTION_SHSTRTAB || section == KCL_SECTION_STRTAB || section == KCL_SECTION_SYMTAB;
}

uint32_t bifbase::getSectionDesc(kclSection section) const {
  if (section == KCL_SECTION_SHSTRTAB) return image_.nameTable();
  if (section == KCL_SECTION_STRTAB) return image_.symbolNameTable();
  if (section == KCL_SECTION_SYMTAB) return image_.symbolTable();
  return section < KCL_SECTION_NONE ? image_.findSection(kBifSections[section].name) : 0;
}

uint32_t bifbase::newSection(kclSection section) {
  const BifSection& row = kBifSections[section];
  return image_.addSection({std::string(row.name), row.type, row.flags, row.alignment});
}

const void* bifbase::getSection(kclSection section, size_t* size) {
  if (!size) return nullptr;
  *size = 0;
  const uint32_t index = getSectionDesc(section);
  if (!index) return nullptr;
  std::vector<ElfPiece>& pieces = image_.section(index).pieces;
  if (!isTable(section) && pieces.empty()) return nullptr;
  if (isTable(section) || pieces.size() > 1 || pieces[0].offset != 0) {
    const std::vector<uint8_t> contents = image_.contents(index);
    const void* joined = memory_.keep(contents.data(), contents.size());
    if (!joined) return nullptr;
    pieces = {{static_cast<const uint8_t*>(joined), contents.size(), 0}};
  }
  *size = pieces[0].size;
  return pieces[0].data;
}

bool bifbase::addSection(kclSection section, const void* data, size_t size) {
  if (section >= KCL_SECTION_NONE || isTable(section) || (!data && size != 0)) return false;
  const void* copy = memory_.keep(data, size);
  if (!copy) return false;
  removeSection(section);
  const uint32_t index = newSection(section);
  if (size != 0) image_.append(index, copy, size, kBifSections[section].alignment);
  return true;
}

bool bifbase::removeSection(kclSection section) {
  const uint32_t index = isTable(section) ? 0 : getSectionDesc(section);
  if (index) image_.removeSection(index);
  return index != 0;
}

bool bifbase::addNote(const char* name, const void* description, uint32_t nameSize,
                      uint32_t descriptionSize) {
  if (nameSize == 0 && descriptionSize == 0) return false;
  if ((nameSize != 0 && !name) || (descriptionSize != 0 && !description)) return false;
  ByteWriter record;
  record.write(inOrderOf(image_, nameSize));
  record.write(inOrderOf(image_, descriptionSize));
  record.write(uint32_t{0});  // type
  record.writeBytes(name, nameSize);
  record.writeBytes(description, descriptionSize);
  const void* copy = memory_.keep(record.bytes().data(), record.size());
  if (!copy) return false;
  const uint32_t present = getSectionDesc(KCL_SECTION_NOTE);
  image_.append(present ? present : newSection(KCL_SECTION_NOTE), copy, record.size(), 1);
  return true;
}

const void* bifbase::getNote(const char* name, size_t* size) {
  if (!name || !size) return nullptr;
  size_t notesSize = 0;
  const void* notes = getSection(KCL_SECTION_NOTE, &notesSize);
  *size = 0;
  ByteReader reader(notes, notesSize);
  while (reader.remaining() != 0) {
    const uint32_t nameSize = inOrderOf(image_, reader.read<uint32_t>());
    const uint32_t descriptionSize = inOrderOf(image_, reader.read<uint32_t>());
    reader.skip(sizeof(uint32_t));
    const std::string_view found = reader.readBytes(nameSize);
    const std::string_view description = reader.readBytes(descriptionSize);
    if (!reader.ok()) return nullptr;
    if (found != name) continue;
    *size = description.size();
    return description.data();
  }
  return nullptr;
}

void bifbase::setTarget(uint16_t number, uint32_t platform) {
  const uint16_t first = platform == BIF_PLATFORM_2X_GPU   ? kFirstGpuMachine
                         : platform == BIF_PLATFORM_2X_CPU ? kFirstCpuMachine
                                                           : 0;
  image_.machine = static_cast<uint16_t>(first + number);
}

bool bifbase::getTarget(uint16_t* number, uint32_t* platform) const {
  const uint16_t machine = image_.machine;
  if (std::find(kBifMachines.begin(), kBifMachines.end(), machine) != kBifMachines.end()) {
    *number = machine;
    *platform = BIF_PLATFORM_30;
  } else if (machine >= kFirstGpuMachine && machine <= kLastGpuMachine) {
    *number = machine - kFirstGpuMachine;
    *platform = BIF_PLATFORM_2X_GPU;
  } else if (machine >= kFirstCpuMachine && machine <= kLastCpuMachine) {
    *number = machine - kFirstCpuMachine;
    *platform = BIF_PLATFORM_2X_CPU;
  } else {
    return false;
  }
  return true;
}

// The 2.x layouts have no machine numbers for HSAIL targets. Such images show their layout in the symbols
// that the layouts name apart.
bool bifbase::isHsail2x() const {
  if (image_.machine != kMachineHsail && image_.machine != kMachineHsail64) return false;
  const auto has = [this](const oclBIFSymbolStruct& row) {
    const uint32_t section = getSectionDesc(row.gpuSection);
    for (uint32_t i = 1; section && i < image_.symbolCount(); ++i)
      if (image_.symbol(i).section == section && row.kernelOf(image_.symbol(i).name)) return true;
    return false;
  };
  bool hasOlderName = false;
  for (const oclBIFSymbolStruct& older : kBif2xSymbols) {
    const oclBIFSymbolStruct& current = bifSymbol(older.kind);
    if (older.name() == current.name()) continue;
    if (has(current)) return false;
    hasOlderName = hasOlderName || has(older);
  }
  return hasOlderName;
}

void bifbase::detectBIFVersion() {
  uint16_t number = 0;
  uint32_t platform = BIF_PLATFORM_30;
  getTarget(&number, &platform);
  const bool is21 = image_.type == elf::kTypeRelocatable || image_.type == elf::kTypeExecutable;
  const bool is30 = platform == BIF_PLATFORM_30 && !isHsail2x();
  version_ = is30 ? BIF_VERSION_30 : is21 ? BIF_VERSION_21 : BIF_VERSION_20;
}

}  // namespace kcl
