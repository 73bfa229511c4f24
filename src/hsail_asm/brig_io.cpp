#include "hsail_asm/brig_io.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <iostream>
#include <limits>
#include <system_error>

#include "support/elf_image.h"

namespace HSAIL_ASM {

using kcl::ElfClass;
using kcl::ElfSectionHeader;
using kcl::fits;
namespace elf = kcl::elf;

// ---- adapters ----

namespace {
int fail(std::ostream& errs, const std::string& message) {
  errs << message;
  return 1;
}

class MemoryAdapter : public ReadWriteAdapter {
 public:
  MemoryAdapter(void* buffer, size_t size, std::ostream& errors)
      : IOAdapter(errors), ReadWriteAdapter(errors), buffer_(static_cast<uint8_t*>(buffer)), size_(size) {}

  int pread(void* to, size_t count, uint64_t offset) override {
    if (!fits(offset, count, size_)) return fail(errs, "Reading beyond the end of the buffer");
    if (count) std::memcpy(to, buffer_ + offset, count);
    return 0;
  }

  int write(const void* data, size_t count) override {
    if (!fits(position_, count, size_)) return fail(errs, "Writing beyond the end of the buffer");
    if (count) std::memcpy(buffer_ + position_, data, count);
    position_ += count;
    return 0;
  }

 private:
  uint8_t* buffer_;
  size_t size_;
  size_t position_ = 0;
};

std::string systemError() {
  const int number = errno;
  return "Error " + std::to_string(number) + " (" + std::generic_category().message(number) + ")";
}

class FileAdapter : public ReadWriteAdapter {
 public:
  explicit FileAdapter(std::ostream& errors) : IOAdapter(errors), ReadWriteAdapter(errors) {}
  ~FileAdapter() override {
    if (descriptor_ >= 0) ::close(descriptor_);
  }

  static std::unique_ptr<FileAdapter> open(const std::string& path, int flags, std::ostream& errors) {
    auto file = std::make_unique<FileAdapter>(errors);
    file->descriptor_ = ::open(path.c_str(), flags | O_CLOEXEC, 0666);
    if (file->descriptor_ >= 0) return file;
    errors << systemError() + " opening \"" + path + "\"";
    return nullptr;
  }

  int pread(void* to, size_t count, uint64_t offset) override {
    return transfer("Read ", count, [&](size_t done) {
      return ::pread(descriptor_, static_cast<char*>(to) + done, count - done,
                     static_cast<off_t>(offset + done));
    });
  }

  int write(const void* data, size_t count) override {
    return transfer("Wrote ", count, [&](size_t done) {
      return ::write(descriptor_, static_cast<const char*>(data) + done, count - done);
    });
  }

 private:
  // Moves bytes until `count` of them have passed or none do any more. `step` passes some of the rest.
  template <class Step>
  int transfer(const char* verb, size_t count, Step step) {
    size_t done = 0;
    while (done < count) {
      const ssize_t passed = step(done);
      if (passed < 0 && errno == EINTR) continue;  // the host's signals are no failure of ours
      if (passed < 0) return fail(errs, systemError());
      if (passed == 0)
        return fail(errs, verb + std::to_string(done) + " bytes instead of " + std::to_string(count));
      done += static_cast<size_t>(passed);
    }
    return 0;
  }

  int descriptor_ = -1;
};
}  // namespace

std::ostream& BrigIO::defaultErrs() { return std::cerr; }

std::unique_ptr<ReadAdapter> BrigIO::memoryReadingAdapter(const void* data, size_t size, std::ostream& errs) {
  return std::make_unique<MemoryAdapter>(const_cast<void*>(data), size, errs);  // a ReadAdapter can't write
}
std::unique_ptr<WriteAdapter> BrigIO::memoryWritingAdapter(void* buffer, size_t capacity,
                                                           std::ostream& errs) {
  return std::make_unique<MemoryAdapter>(buffer, capacity, errs);
}
std::unique_ptr<ReadAdapter> BrigIO::fileReadingAdapter(const std::string& path, std::ostream& errs) {
  return FileAdapter::open(path, O_RDONLY, errs);
}
std::unique_ptr<WriteAdapter> BrigIO::fileWritingAdapter(const std::string& path, std::ostream& errs) {
  return FileAdapter::open(path, O_RDWR | O_CREAT | O_TRUNC, errs);
}

// ---- the sections in the image ----

namespace {
// The sections that ELF keeps for itself, numbered apart from those of BRIG.
enum : int { kSymbolNames = -1, kSymbols = -2, kSectionNames = -3 };

struct SectionDesc {
  int sectionId;
  const char* brigName;    // FILE_FORMAT_PLAIN; null: the format has no such section
  const char* bifName;     // FILE_FORMAT_BIF
  const char* symbolName;  // FILE_FORMAT_BIF; null: no symbol
  uint32_t sectionType;
  uint64_t sectionFlags;
  uint64_t sectionAlign;

  const char* name(FileFormat format) const { return format == FILE_FORMAT_BIF ? bifName : brigName; }
};

constexpr unsigned NUM_PREDEFINED_ELF_SECTIONS = 8;
constexpr SectionDesc sectionDescs[NUM_PREDEFINED_ELF_SECTIONS] = {
    {BRIG_SECTION_DIRECTIVE, ".directives", ".brig_directives", "__BRIG__directives", elf::kProgramBits, 0,
     4},
    {BRIG_SECTION_CODE, ".code", ".brig_code", "__BRIG__code", elf::kProgramBits, 0, 4},
    {BRIG_SECTION_OPERAND, ".operands", ".brig_operands", "__BRIG__operands", elf::kProgramBits, 0, 4},
    {BRIG_SECTION_DEBUG, ".debug", ".debug_hsa", "__debug_brig__", elf::kProgramBits, 0, 4},
    {BRIG_SECTION_STRING, ".strtab", ".brig_strtab", "__BRIG__strtab", elf::kProgramBits, 0, 1},
    {kSymbolNames, nullptr, ".strtab", nullptr, elf::kStringTable, elf::kStrings, 1},
    {kSymbols, nullptr, ".symtab", nullptr, elf::kSymbolTable, 0, 8},
    {kSectionNames, ".shstrtab", ".shstrtab", nullptr, elf::kStringTable, elf::kStrings, 1},
};

const SectionDesc& descByKey(int id) {
  return *std::find_if(std::begin(sectionDescs), std::end(sectionDescs),
                       [id](const SectionDesc& desc) { return desc.sectionId == id; });
}

const SectionDesc* descByKey(const char* name, FileFormat format) {
  for (const SectionDesc& desc : sectionDescs)
    if (desc.name(format) && std::strcmp(name, desc.name(format)) == 0) return &desc;
  return nullptr;
}

// What an image of FILE_FORMAT_BIF says of itself.
constexpr uint16_t kBifMachine32 = 0xAF5A;
constexpr uint16_t kBifMachine64 = 0xAF5B;
constexpr uint32_t kBifFlags = 0x16;

// Gives the index of the new section.
uint32_t addSection(kcl::ElfImage& image, FileFormat format, const SectionDesc& desc) {
  kcl::ElfSection section;
  section.name = desc.name(format);
  section.type = desc.sectionType;
  section.flags = desc.sectionFlags;
  section.alignment = desc.sectionAlign;
  return image.addSection(std::move(section));
}

std::optional<std::vector<uint8_t>> makeImage(const BrigContainer& container, FileFormat format) {
  const bool isBif = format == FILE_FORMAT_BIF;
  kcl::ElfImage image({ElfClass::k32, kcl::ElfByteOrder::kLittle});
  for (int id = 0; id < BRIG_SECTION_COUNT; ++id) {
    const SectionDesc& desc = descByKey(id);
    const BrigSectionImpl& from = *container.sectionById(id);
    const uint32_t index = addSection(image, format, desc);
    image.append(index, from.data(), from.size(), desc.sectionAlign);
    if (isBif) image.addSymbol({desc.symbolName, 0, from.size(), elf::kObject, 0, index});
  }
  if (isBif) {
    image.type = elf::kTypeRelocatable;
    image.machine = kBifMachine32;
    image.flags = kBifFlags;
    const uint32_t symbolNames = addSection(image, format, descByKey(kSymbolNames));
    const uint32_t symbols = addSection(image, format, descByKey(kSymbols));
    image.section(symbols).link = symbolNames;
    image.setSymbolTable(symbols);
  }
  image.setNameTable(addSection(image, format, descByKey(kSectionNames)));
  return image.write();
}

// Reads one image of either ELF class. Every step gives 0 or, after its message, 1.
class BrigIOImpl {
 public:
  BrigIOImpl(ReadAdapter& from, FileFormat format, ElfClass elfClass)
      : from_(from), format_(format), elf_{elfClass, kcl::ElfByteOrder::kLittle} {}

  int readContainer(BrigContainer& container) {
    return readHeader() || detectFormat() || readSectionHeaders() || readNames() || readSections(container);
  }

 private:
  int readHeader() {
    uint8_t bytes[64];
    if (from_.pread(bytes, kcl::elfHeaderSize(elf_.elfClass), 0)) return fail(" reading ELF header");
    if (std::memcmp(bytes, elf::kMagic.data(), elf::kMagic.size()) != 0) return fail("Invalid ELF header");
    header_ = kcl::decodeElfHeader(bytes, elf_);
    return 0;
  }

  int detectFormat() {
    if (format_ != FILE_FORMAT_AUTO) return 0;
    if (header_.type && header_.machine == (is64() ? kBifMachine64 : kBifMachine32))
      format_ = FILE_FORMAT_BIF;
    else if (!header_.type && !header_.machine)
      format_ = FILE_FORMAT_PLAIN;
    else
      return fail("Unable to detect format with type=" + std::to_string(header_.type) +
                  ", machine = " + std::to_string(header_.machine));
    return 0;
  }

  int readSectionHeaders() {
    uint8_t bytes[64];
    for (uint32_t i = 0; i < header_.sectionCount; ++i) {
      const uint64_t at = header_.sectionHeaderOffset + uint64_t(i) * header_.sectionHeaderSize;
      if (at < header_.sectionHeaderOffset ||
          from_.pread(bytes, kcl::elfSectionHeaderSize(elf_.elfClass), at))
        return fail(" reading section headers");
      sections_.push_back(kcl::decodeElfSectionHeader(bytes, elf_));
    }
    return 0;
  }

  int readNames() {
    if (header_.nameTable >= header_.sectionCount)
      return fail("Section index " + std::to_string(header_.nameTable) + " out of bounds");
    std::vector<uint8_t> names;
    if (readBytes(header_.nameTable, names)) return 1;
    names_.assign(names.begin(), names.end());
    return 0;
  }

  // Where several sections have the name of one, the last counts; so no image makes us read more than five.
  int readSections(BrigContainer& container) {
    std::array<uint32_t, BRIG_SECTION_COUNT> chosen = {};
    for (uint32_t i = 1; i < header_.sectionCount; ++i) {
      if (sections_[i].name >= names_.size() || !sections_[i].size) continue;
      const SectionDesc* desc = descByKey(names_.c_str() + sections_[i].name, format_);
      if (desc && desc->sectionId >= 0) chosen[desc->sectionId] = i;
    }
    for (int id = 0; id < BRIG_SECTION_COUNT; ++id)
      if (chosen[id] && readSection(chosen[id], *container.sectionById(id))) return 1;
    return 0;
  }

  int readSection(uint32_t index, BrigSectionImpl& to) {
    std::vector<uint8_t> bytes;
    if (readBytes(index, bytes)) return 1;
    if (bytes.size() < 4) return fail("Section " + nameOf(index) + " is too small");
    const auto storedSize = kcl::loadAs<uint32_t>(bytes.data());
    to.assign(std::move(bytes));
    kcl::storeAs(to.writableBytes(0), storedSize);  // a wrong one is for the validator to find
    return 0;
  }

  int readBytes(uint32_t index, std::vector<uint8_t>& bytes) {
    const ElfSectionHeader& section = sections_[index];
    if (section.size > std::numeric_limits<uint32_t>::max())
      return fail("Section size more than 4GB is not supported");
    if (!isThere(section)) return fail(" reading section " + nameOf(index));
    bytes.resize(section.size);
    if (from_.pread(bytes.data(), bytes.size(), section.offset))
      return fail(" reading section " + nameOf(index));
    return 0;
  }

  // Looks for the last byte of a large section before memory is taken for the whole.
  bool isThere(const ElfSectionHeader& section) {
    constexpr uint64_t kLarge = 1 << 24;
    if (section.size < kLarge) return true;
    uint8_t last;
    const uint64_t room = std::numeric_limits<uint64_t>::max() - section.offset;
    return from_.pread(&last, 1, section.offset + std::min(section.size - 1, room)) == 0;
  }

  // A section's name, or its index when the name table doesn't tell.
  std::string nameOf(uint32_t index) const {
    const uint32_t at = sections_[index].name;
    return at < names_.size() ? names_.c_str() + at : std::to_string(index);
  }

  bool is64() const { return elf_.elfClass == ElfClass::k64; }
  int fail(const std::string& message) { return HSAIL_ASM::fail(from_.errs, message); }

  ReadAdapter& from_;
  FileFormat format_;
  kcl::ElfFormat elf_;
  kcl::ElfFileHeader header_;
  std::vector<ElfSectionHeader> sections_;
  std::string names_;
};

// Runs what may throw for want of memory.
template <class Action>
int guarded(std::ostream& errs, Action action) {
  try {
    return action();
  } catch (const std::exception& error) {
    return fail(errs, error.what());
  }
}
}  // namespace

int BrigIO::load(BrigContainer& container, FileFormat format, ReadAdapter& from) {
  return guarded(from.errs, [&] {
    uint8_t ident[elf::kIdentSize];
    if (from.pread(ident, sizeof ident, 0)) return 1;
    if (ident[4] != uint8_t(ElfClass::k32) && ident[4] != uint8_t(ElfClass::k64))
      return fail(from.errs, "Invalid ELFCLASS");
    return BrigIOImpl(from, format, ElfClass(ident[4])).readContainer(container);
  });
}

int BrigIO::save(const BrigContainer& container, FileFormat format, WriteAdapter& to) {
  return guarded(to.errs, [&] {
    if (format != FILE_FORMAT_PLAIN && format != FILE_FORMAT_BIF) return fail(to.errs, "Invalid file format");
    const auto image = makeImage(container, format);
    return image ? to.write(image->data(), image->size())
                 : fail(to.errs, "BRIG is too large for an ELF image");
  });
}

}  // namespace HSAIL_ASM
