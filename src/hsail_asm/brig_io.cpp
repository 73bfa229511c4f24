#include "hsail_asm/brig_io.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <iostream>
#include <limits>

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

class MemoryReader : public ReadAdapter {
 public:
  MemoryReader(const void* data, size_t size, std::ostream& errs)
      : ReadAdapter(errs), data_(static_cast<const uint8_t*>(data)), size_(size) {}

  int pread(void* to, size_t count, uint64_t offset) override {
    if (!fits(offset, count, size_)) return fail(errs, "Reading beyond the end of the buffer");
    if (count) std::memcpy(to, data_ + offset, count);
    return 0;
  }

 private:
  const uint8_t* data_;
  size_t size_;
};

class MemoryWriter : public WriteAdapter {
 public:
  MemoryWriter(void* buffer, size_t capacity, std::ostream& errs)
      : WriteAdapter(errs), buffer_(static_cast<uint8_t*>(buffer)), capacity_(capacity) {}

  int write(const void* data, size_t count) override {
    if (!fits(position_, count, capacity_)) return fail(errs, "Writing beyond the end of the buffer");
    if (count) std::memcpy(buffer_ + position_, data, count);
    position_ += count;
    return 0;
  }

 private:
  uint8_t* buffer_;
  size_t capacity_;
  size_t position_ = 0;
};

std::string systemError() {
  const int number = errno;
  return "Error " + std::to_string(number) + " (" + std::strerror(number) + ")";
}

class File {
 public:
  File(const std::string& path, int flags) : descriptor_(::open(path.c_str(), flags | O_CLOEXEC, 0666)) {}
  File(File&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
  ~File() {
    if (descriptor_ >= 0) ::close(descriptor_);
  }
  bool isOpen() const { return descriptor_ >= 0; }

  // Moves bytes until `count` of them have passed or none do any more. `step` passes some of the rest.
  template <class Step>
  int transfer(std::ostream& errs, const char* verb, size_t count, Step step) const {
    size_t done = 0;
    while (done < count) {
      const ssize_t passed = step(descriptor_, done, count - done);
      if (passed < 0) return fail(errs, systemError());
      if (passed == 0)
        return fail(errs, verb + std::to_string(done) + " bytes instead of " + std::to_string(count));
      done += static_cast<size_t>(passed);
    }
    return 0;
  }

 private:
  int descriptor_;
};

class FileReader : public ReadAdapter {
 public:
  FileReader(File file, std::ostream& errs) : ReadAdapter(errs), file_(std::move(file)) {}

  int pread(void* to, size_t count, uint64_t offset) override {
    return file_.transfer(errs, "Read ", count, [&](int descriptor, size_t done, size_t rest) {
      return ::pread(descriptor, static_cast<char*>(to) + done, rest, static_cast<off_t>(offset + done));
    });
  }

 private:
  File file_;
};

class FileWriter : public WriteAdapter {
 public:
  FileWriter(File file, std::ostream& errs) : WriteAdapter(errs), file_(std::move(file)) {}

  int write(const void* data, size_t count) override {
    return file_.transfer(errs, "Wrote ", count, [&](int descriptor, size_t done, size_t rest) {
      return ::write(descriptor, static_cast<const char*>(data) + done, rest);
    });
  }

 private:
  File file_;
};

template <class Adapter>
std::unique_ptr<Adapter> openFile(const std::string& path, int flags, std::ostream& errs) {
  File file(path, flags);
  if (file.isOpen()) return std::make_unique<Adapter>(std::move(file), errs);
  errs << systemError() + " opening \"" + path + "\"";
  return nullptr;
}
}  // namespace

std::ostream& BrigIO::defaultErrs() { return std::cerr; }

std::unique_ptr<ReadAdapter> BrigIO::memoryReadingAdapter(const void* data, size_t size, std::ostream& errs) {
  return std::make_unique<MemoryReader>(data, size, errs);
}
std::unique_ptr<WriteAdapter> BrigIO::memoryWritingAdapter(void* buffer, size_t capacity,
                                                           std::ostream& errs) {
  return std::make_unique<MemoryWriter>(buffer, capacity, errs);
}
std::unique_ptr<ReadAdapter> BrigIO::fileReadingAdapter(const std::string& path, std::ostream& errs) {
  return openFile<FileReader>(path, O_RDONLY, errs);
}
std::unique_ptr<WriteAdapter> BrigIO::fileWritingAdapter(const std::string& path, std::ostream& errs) {
  return openFile<FileWriter>(path, O_RDWR | O_CREAT | O_TRUNC, errs);
}

// ---- the sections in the image ----

namespace {
struct SectionDesc {
  int sectionId;
  const char* brigName;    // FILE_FORMAT_PLAIN
  const char* bifName;     // FILE_FORMAT_BIF
  const char* symbolName;  // FILE_FORMAT_BIF
  uint64_t alignment;

  const char* name(FileFormat format) const { return format == FILE_FORMAT_BIF ? bifName : brigName; }
};

constexpr SectionDesc kSectionDescs[] = {
    {BRIG_SECTION_DIRECTIVE, ".directives", ".brig_directives", "__BRIG__directives", 4},
    {BRIG_SECTION_CODE, ".code", ".brig_code", "__BRIG__code", 4},
    {BRIG_SECTION_OPERAND, ".operands", ".brig_operands", "__BRIG__operands", 4},
    {BRIG_SECTION_DEBUG, ".debug", ".debug_hsa", "__debug_brig__", 4},
    {BRIG_SECTION_STRING, ".strtab", ".brig_strtab", "__BRIG__strtab", 1},
};

const SectionDesc& descById(int id) {
  return *std::find_if(std::begin(kSectionDescs), std::end(kSectionDescs),
                       [id](const SectionDesc& desc) { return desc.sectionId == id; });
}

const SectionDesc* descByName(const std::string& name, FileFormat format) {
  for (const SectionDesc& desc : kSectionDescs)
    if (name == desc.name(format)) return &desc;
  return nullptr;
}

// What an image of FILE_FORMAT_BIF says of itself.
constexpr uint16_t kBifMachine32 = 0xAF5A;
constexpr uint16_t kBifMachine64 = 0xAF5B;
constexpr uint32_t kBifFlags = 0x16;

std::optional<std::vector<uint8_t>> makeImage(const BrigContainer& container, FileFormat format) {
  const bool isBif = format == FILE_FORMAT_BIF;
  kcl::ElfImage image({ElfClass::k32, kcl::ElfByteOrder::kLittle});
  const auto addSection = [&](const char* name, uint32_t type, uint64_t flags, uint64_t alignment) {
    kcl::ElfSection section;
    section.name = name;
    section.type = type;
    section.flags = flags;
    section.alignment = alignment;
    return image.addSection(std::move(section));
  };

  for (int id = 0; id < BRIG_SECTION_COUNT; ++id) {
    const SectionDesc& desc = descById(id);
    const BrigSectionImpl& from = *container.sectionById(id);
    const uint32_t index = addSection(desc.name(format), elf::kProgramBits, 0, desc.alignment);
    image.append(index, from.data(), from.size(), desc.alignment);
    if (isBif) image.addSymbol({desc.symbolName, 0, from.size(), elf::kObject, 0, index});
  }
  if (isBif) {
    image.type = elf::kTypeRelocatable;
    image.machine = kBifMachine32;
    image.flags = kBifFlags;
    const uint32_t symbolNames = addSection(".strtab", elf::kStringTable, elf::kStrings, 1);
    const uint32_t symbols = addSection(".symtab", elf::kSymbolTable, 0, 8);
    image.section(symbols).link = symbolNames;
    image.setSymbolTable(symbols);
  }
  image.setNameTable(addSection(".shstrtab", elf::kStringTable, elf::kStrings, 1));
  return image.write();
}

// Reads one image. Every step gives 0 or, after its message, 1.
class ImageReader {
 public:
  ImageReader(ReadAdapter& from, FileFormat format, ElfClass elfClass)
      : from_(from), format_(format), elf_{elfClass, kcl::ElfByteOrder::kLittle} {}

  int read(BrigContainer& container) {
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
      const SectionDesc* desc = sections_[i].name < names_.size() ? descByName(nameOf(i), format_) : nullptr;
      if (desc && sections_[i].size) chosen[desc->sectionId] = i;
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
    return ImageReader(from, format, ElfClass(ident[4])).read(container);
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
