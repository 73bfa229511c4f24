#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// ELF images in memory, both classes and byte orders: built section by section, or opened from bytes that
// come from outside.
namespace kcl {

enum class ElfClass : uint8_t { k32 = 1, k64 = 2 };
enum class ElfByteOrder : uint8_t { kLittle = 1, kBig = 2 };

struct ElfFormat {
  ElfClass elfClass = ElfClass::k32;
  ElfByteOrder byteOrder = ElfByteOrder::kLittle;
};

namespace elf {
constexpr size_t kIdentSize = 16;
constexpr std::array<uint8_t, 4> kMagic = {0x7F, 'E', 'L', 'F'};
constexpr uint16_t kTypeNone = 0, kTypeRelocatable = 1, kTypeExecutable = 2, kTypeShared = 3;
constexpr uint32_t kNull = 0, kProgramBits = 1, kSymbolTable = 2, kStringTable = 3, kRela = 4, kNote = 7,
                   kNoBits = 8, kRel = 9;
constexpr uint64_t kAlloc = 0x2, kExecutable = 0x4, kStrings = 0x20, kInfoLink = 0x40;
constexpr uint32_t kFirstReservedSection = 0xFF00;
constexpr uint8_t kObject = 1, kFunction = 2, kSectionSymbol = 3;  // local binding
}  // namespace elf

// The structures of the file, wide enough for either class.
struct ElfFileHeader {
  uint16_t type = 0;
  uint16_t machine = 0;
  uint32_t version = 1;
  uint64_t entry = 0;
  uint64_t programHeaderOffset = 0;
  uint64_t sectionHeaderOffset = 0;
  uint32_t flags = 0;
  uint16_t headerSize = 0;
  uint16_t programHeaderSize = 0;
  uint16_t programHeaderCount = 0;
  uint16_t sectionHeaderSize = 0;
  uint16_t sectionCount = 0;
  uint16_t nameTable = 0;  // index of the section that holds the sections' names
};

struct ElfSectionHeader {
  uint32_t name = 0;  // offset in the name table
  uint32_t type = 0;
  uint64_t flags = 0;
  uint64_t address = 0;
  uint64_t offset = 0;
  uint64_t size = 0;
  uint32_t link = 0;
  uint32_t info = 0;
  uint64_t alignment = 0;
  uint64_t entrySize = 0;
};

struct ElfSymbolEntry {
  uint32_t name = 0;  // offset in the table of the symbols' names
  uint8_t info = 0;
  uint8_t other = 0;
  uint16_t section = 0;
  uint64_t value = 0;
  uint64_t size = 0;
};

// Sizes in the file: 52 or 64, 40 or 64, 16 or 24.
size_t elfHeaderSize(ElfClass elfClass);
size_t elfSectionHeaderSize(ElfClass elfClass);
size_t elfSymbolSize(ElfClass elfClass);

// The class and byte order that 16 identification bytes name; none when the magic or a value is wrong.
std::optional<ElfFormat> elfFormatOf(const void* ident);
// `from` holds as many bytes as the sizes above tell.
ElfFileHeader decodeElfHeader(const void* from, ElfFormat format);
ElfSectionHeader decodeElfSectionHeader(const void* from, ElfFormat format);
ElfSymbolEntry decodeElfSymbol(const void* from, ElfFormat format);

// Names and data may share their bytes in an image from outside, and alignment may ask for any gap; ours has
// each by itself and every gap in full. An image that would grow beyond this measure is none that a tool has
// made.
constexpr uint64_t largestGrowth(uint64_t imageSize) { return 16 * imageSize + (uint64_t{1} << 20); }

// A stretch of a section's contents. The bytes belong to someone else and outlive the image.
struct ElfPiece {
  const uint8_t* data = nullptr;
  uint64_t size = 0;
  uint64_t offset = 0;  // within the section; what no piece covers is written as zeros
};

struct ElfSection {
  std::string name;
  uint32_t type = elf::kProgramBits;
  uint64_t flags = 0;
  uint64_t alignment = 1;
  uint32_t link = 0;
  uint32_t info = 0;
  uint64_t entrySize = 0;  // that of the symbol table is set by the image
  uint64_t address = 0;
  uint64_t sizeInMemory = 0;  // elf::kNoBits only
  std::vector<ElfPiece> pieces = {};
  uint64_t readOffset = 0;  // where it lay in the file that it was read from
};

struct ElfSymbol {
  std::string name;
  uint64_t value = 0;  // offset within the section
  uint64_t size = 0;
  uint8_t info = elf::kObject;
  uint8_t other = 0;
  uint32_t section = 0;
};

// Sections are numbered as in the file; number 0 is the null section, which every image has, and as an answer
// means "none". The sections' names, the symbols and the symbols' names are kept as such; the tables that
// hold them in the file are made when they are asked for. These tables are sections like others and stand
// where they were added:
//
//   ElfImage image({ElfClass::k32, ElfByteOrder::kLittle});
//   uint32_t code = image.addSection({".code"});
//   image.append(code, bytes, size, 4);
//   image.addSymbol({"main", 0, size, elf::kFunction, 0, code});
//   uint32_t names = image.addSection({".strtab", elf::kStringTable, elf::kStrings});
//   image.setSymbolTable(image.addSection({".symtab", elf::kSymbolTable, 0, 8, names}));
//   image.setNameTable(image.addSection({".shstrtab", elf::kStringTable, elf::kStrings}));
//   std::optional<std::vector<uint8_t>> file = image.write();
class ElfImage {
 public:
  explicit ElfImage(ElfFormat format);

  // Opens an image from outside after checking every offset and size; none when it is damaged. The pieces
  // point into `data`, which must outlive the image. Program headers are not kept.
  static std::optional<ElfImage> read(const void* data, size_t size);

  ElfFormat format() const { return format_; }

  uint16_t type = elf::kTypeNone;
  uint16_t machine = 0;
  uint32_t flags = 0;

  uint32_t sectionCount() const { return static_cast<uint32_t>(sections_.size()); }
  const ElfSection& section(uint32_t index) const { return sections_[index]; }
  ElfSection& section(uint32_t index) { return sections_[index]; }
  // The first section of that name, 0 when there is none.
  uint32_t findSection(std::string_view name) const;
  uint32_t addSection(ElfSection section);
  // Takes the section's symbols with it and renumbers what refers to later sections.
  void removeSection(uint32_t index);

  // The sections that hold the sections' names and the symbols; the latter's link names that of the symbols'
  // names, which may be the name table too. Whatever pieces these sections have are not written.
  void setNameTable(uint32_t index) { nameTable_ = index; }
  void setSymbolTable(uint32_t index) { symbolTable_ = index; }
  uint32_t nameTable() const { return nameTable_; }
  uint32_t symbolTable() const { return symbolTable_; }
  uint32_t symbolNameTable() const { return symbolTable_ ? sections_[symbolTable_].link : 0; }

  // Appends bytes to a section, aligned, and gives the offset at which they land.
  uint64_t append(uint32_t section, const void* data, uint64_t size, uint64_t alignment);
  // Takes a symbol out, with its bytes unless another symbol shares them. What follows moves down as far as
  // the section's alignment allows; the symbols keep pointing at their data.
  void removeSymbol(uint32_t index);

  // The null symbol, number 0, is always there.
  uint32_t symbolCount() const { return static_cast<uint32_t>(symbols_.size()); }
  const ElfSymbol& symbol(uint32_t index) const { return symbols_[index]; }
  // The numbers of the symbols of that name, ascending.
  std::vector<uint32_t> findSymbols(std::string_view name) const;
  uint32_t addSymbol(ElfSymbol symbol);

  // A section's contents as they stand in the file.
  std::vector<uint8_t> contents(uint32_t section) const;
  // The file: the header, the sections in order, each aligned, and the section headers. None when the image
  // is too large for its class.
  std::optional<std::vector<uint8_t>> write() const;

 private:
  struct Tables;
  Tables makeTables() const;
  uint64_t layOut(const Tables& tables, std::vector<ElfSectionHeader>& headers) const;
  void writeFileHeader(uint8_t* to, uint64_t sectionHeadersAt) const;
  bool readSections(const uint8_t* data, uint64_t size);
  bool readSymbols(uint64_t imageSize);
  void removeBytes(uint32_t section, uint64_t offset, uint64_t size);

  // Numbers change when a symbol goes, so the index knows symbols by serials, which ascend as the numbers do.
  struct NumberedSymbol : ElfSymbol {
    uint64_t serial;
  };

  ElfFormat format_;
  std::vector<ElfSection> sections_;
  std::vector<NumberedSymbol> symbols_;
  std::set<std::pair<std::string, uint64_t>> byName_;  // names and serials
  uint32_t nameTable_ = 0;
  uint32_t symbolTable_ = 0;
};

}  // namespace kcl
