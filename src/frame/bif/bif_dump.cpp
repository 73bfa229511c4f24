#include <array>
#include <cstring>
#include <iomanip>
#include <iostream>
#include <locale>

#include "frame/bif/bif.h"

namespace kcl {

// What a developer sees of a container: the image as it would be written, and the pieces behind it.

namespace {

struct FlagName {
  uint32_t bit;
  std::string_view name;
};

constexpr std::array<FlagName, 11> kFlagNames = {{{0x1, "ELF_F_LAYOUT"},
                                                  {0x2, "ELF_F_DIRTY"},
                                                  {0x100, "ELF_F_ARCHIVE"},
                                                  {0x200, "ELF_F_ARCHIVE_SYSV"},
                                                  {0x10000, "LIBELF_F_AR_HEADER"},
                                                  {0x20000, "LIBELF_F_AR_VARIANT_SVR4"},
                                                  {0x40000, "LIBELF_F_DATA_MALLOCED"},
                                                  {0x80000, "LIBELF_F_RAWFILE_MALLOC"},
                                                  {0x100000, "LIBELF_F_RAWFILE_MMAP"},
                                                  {0x200000, "LIBELF_F_SHDRS_LOADED"},
                                                  {0x400000, "LIBELF_F_SPECIAL_FILE"}}};

constexpr std::array<std::string_view, 19> kSectionTypes = {
    "SHT_NULL",       "SHT_PROGBITS",      "SHT_SYMTAB", "SHT_STRTAB",      "SHT_RELA",
    "SHT_HASH",       "SHT_DYNAMIC",       "SHT_NOTE",   "SHT_NOBITS",      "SHT_REL",
    "SHT_SHLIB",      "SHT_DYNSYM",        "unknown",    "unknown",         "SHT_INIT_ARRAY",
    "SHT_FINI_ARRAY", "SHT_PREINIT_ARRAY", "SHT_GROUP",  "SHT_SYMTAB_SHNDX"};

std::string_view sectionType(uint32_t type) {
  return type < kSectionTypes.size() ? kSectionTypes[type] : "unknown";
}

std::string_view dataType(uint32_t sectionType) {
  if (sectionType == elf::kSymbolTable) return "ELF_T_SYM";
  return sectionType == elf::kNote ? "ELF_T_NOTE" : "ELF_T_BYTE";
}

// Every flag word goes by these names, whatever its bits mean.
std::string flagNames(uint64_t flags) {
  std::string names;
  for (uint32_t bit = 1; bit != 0; bit <<= 1) {
    if ((flags & bit) == 0) continue;
    std::string name = "unk" + std::to_string(bit);
    for (const FlagName& known : kFlagNames) {
      if (known.bit == bit) name = std::string(known.name) + ' ';
    }
    names += name;
  }
  return names;
}

class Dump {
 public:
  Dump(const ElfImage& image, const std::vector<uint8_t>& file, std::ostream& out)
      : image_(image), file_(file), out_(out), header_(decodeElfHeader(file.data(), image.format())) {
    for (uint32_t i = 0; i < image.sectionCount(); ++i) {
      const size_t at = header_.sectionHeaderOffset + size_t{i} * header_.sectionHeaderSize;
      sections_.push_back(decodeElfSectionHeader(file.data() + at, image.format()));
    }
  }

  void print() {
    printHeader();
    printSectionHeaders();
    printSections();
    printPieces();
  }

 private:
  template <class... Values>
  void columns(const Values&... values) {
    ((out_ << std::setw(12) << values), ...);
  }

  void printHeader() {
    out_ << "Elf Header:\n\tPointer: " << static_cast<const void*>(&image_) << " Magic: ";
    for (size_t i = 0; i < elf::kIdentSize; ++i) out_ << int{file_[i]} << ' ';
    out_ << "\n\tType: " << header_.type << "\n\tMachine: " << header_.machine
         << "\n\tVersion: " << header_.version << "\n\tStart Address: " << header_.entry
         << "\n\tPHDR File Offset: " << header_.programHeaderOffset
         << "\n\tSHDR File Offset: " << header_.sectionHeaderOffset << "\n\tEH Size: " << header_.headerSize
         << "\n\tPHDR Entry Size: " << header_.programHeaderSize
         << "\n\tPHDR Count: " << header_.programHeaderCount
         << "\n\tSHDR Entry Size: " << header_.sectionHeaderSize << "\n\tSHDR Count: " << header_.sectionCount
         << "\n\tSection Header String Table Index: " << header_.nameTable
         << "\n\tFlags: " << flagNames(header_.flags) << "\n\n";
  }

  void printSectionHeaders() {
    for (uint32_t i = 0; i < sections_.size(); ++i) {
      const ElfSectionHeader& section = sections_[i];
      out_ << "SHeader:  " << std::setw(12) << ' ' << section.name << ' ' << sectionType(section.type) << ' '
           << section.address << ' ' << section.offset << ' ' << section.size << ' ' << section.link << ' '
           << section.info << ' ' << section.alignment << ' ' << section.entrySize
           << " Pointer: " << pointerTo(i) << ' ' << flagNames(section.flags) << '\n';
    }
  }

  void printSections() {
    out_ << "#:";
    columns("Offset", "RawOff", "Size", "Pointer");
    out_ << " Flags\n";
    for (uint32_t i = 0; i < sections_.size(); ++i) {
      out_ << i << ':';
      columns(sections_[i].offset, image_.section(i).readOffset, sections_[i].size, pointerTo(i));
      out_ << " \n";
    }
  }

  void printPieces() {
    out_ << "SData #:";
    columns("Buffer", "Align", "Size", "Offset", "Type", "Version", "Section ");
    out_ << std::setw(15) << "Flags\n";
    for (uint32_t i = 1; i < sections_.size(); ++i) {
      for (const ElfPiece& piece : piecesOf(i)) printPiece(i, piece);
    }
  }

  // Each symbol and each name of the image's tables counts as a piece.
  std::vector<ElfPiece> piecesOf(uint32_t index) const {
    const bool isSymbols = index == image_.symbolTable();
    if (!isSymbols && index != image_.nameTable() && index != image_.symbolNameTable())
      return image_.section(index).pieces;
    std::vector<ElfPiece> pieces;
    const ElfSectionHeader& table = sections_[index];
    for (uint64_t at = 0; at < table.size; at += pieces.back().size) {
      const uint8_t* entry = file_.data() + table.offset + at;
      const size_t size = isSymbols ? table.entrySize : std::strlen(reinterpret_cast<const char*>(entry)) + 1;
      pieces.push_back({entry, size, at});
    }
    return pieces;
  }

  void printPiece(uint32_t index, const ElfPiece& piece) {
    const ElfSectionHeader& section = sections_[index];
    out_ << static_cast<const void*>(&piece);
    columns(static_cast<const void*>(piece.data), section.alignment, piece.size, piece.offset,
            dataType(section.type), 1, pointerTo(index));
    out_ << ' ' << std::setw(15) << "" << '\n';
    if (index == image_.symbolTable()) printSymbol(piece);
    if (section.type == elf::kStringTable) printStrings(piece);
  }

  void printSymbol(const ElfPiece& piece) {
    const ElfSymbolEntry entry = decodeElfSymbol(piece.data, image_.format());
    out_ << ' ' << entry.name << ' ' << int{entry.info} << ' ' << int{entry.other} << ' ' << entry.section
         << ' ' << entry.value << ' ' << entry.size << ' ' << static_cast<const void*>(piece.data) << ' '
         << std::setw(20) << image_.symbol(static_cast<uint32_t>(piece.offset / piece.size)).name << '\n';
  }

  void printStrings(const ElfPiece& piece) {
    const std::string_view text(reinterpret_cast<const char*>(piece.data), piece.size);
    for (size_t at = 0; at < text.size();) {
      const std::string_view string = text.substr(at, text.find('\0', at) - at);
      out_ << at << ") " << string << '\n';
      at += string.size() + 1;
    }
  }

  const void* pointerTo(uint32_t section) const { return &image_.section(section); }

  const ElfImage& image_;
  const std::vector<uint8_t>& file_;
  std::ostream& out_;
  const ElfFileHeader header_;
  std::vector<ElfSectionHeader> sections_;
};

}  // namespace

void bifbase::dump() const {
  std::ostream out(std::cerr.rdbuf());  // with the formatting of its own
  out.imbue(std::locale::classic());    // the host's may group digits
  out << " Status: " << (failed_ ? "Failure" : "Ok") << " Elf: " << static_cast<const void*>(&image_)
      << " Version: " << version_ << " shstrtab: " << image_.nameTable()
      << " strtab: " << image_.symbolNameTable() << '\n';
  const std::optional<std::vector<uint8_t>> file = image_.write();
  if (!file) return;
  out << "Elf Container Contents:\n Ref count: 1 Endian: " << static_cast<int>(image_.format().byteOrder)
      << " Class: " << static_cast<int>(image_.format().elfClass)
      << " Command: ELF_C_RDWR FD: -1 Kind: 3 Parent: 0 raw: " << reinterpret_cast<uintptr_t>(file->data())
      << " rawsize: " << file->size() << " version: 1 Flags: \nELF Kind data:\n number phdr: 0"
      << " SectionCount: " << image_.sectionCount() << " String table index: " << image_.symbolNameTable()
      << '\n';
  Dump(image_, *file, out).print();
  out << '\n';
}

}  // namespace kcl
