/*
 * Reads an ELF file into sections and symbols that can be edited, and writes them out as a new
 * file. Contents stay where they are: a section holds pieces that point into the caller's memory,
 * which must outlive the image. The name and symbol tables are the exception, for they are dropped
 * after reading and made anew from the sections and symbols whenever contents are asked for or
 * written. Section and symbol numbers shift on removal, so references are renumbered along with
 * it. The entry point and program headers of a file that is read aren't kept.
 */
#include "support/elf_image.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <limits>

#include "support/bytes.h"

namespace kcl {

namespace {

// Reads or writes the fields of a structure in the image's byte order. Addresses, offsets and sizes are as
// wide as the class.
class FieldCodec {
 public:
  explicit FieldCodec(ElfFormat format) : format_(format) {}
  ElfClass elfClass() const { return format_.elfClass; }

 protected:
  int nativeWidth() const { return format_.elfClass == ElfClass::k64 ? 8 : 4; }
  // How far the byte at this place in the file is shifted within the value. Byte 0 of 4 is shifted
  // by 0 bits in little-endian files and by 24 in big-endian ones.
  int shiftOf(int byte, int width) const {
    return 8 * (format_.byteOrder == ElfByteOrder::kLittle ? byte : width - 1 - byte);
  }

 private:
  ElfFormat format_;
};

// Takes fields one after the other and checks no bounds: the caller must know that the whole
// structure is there.
class FieldReader : public FieldCodec {
 public:
  FieldReader(const void* from, ElfFormat format)
      : FieldCodec(format), from_(static_cast<const uint8_t*>(from)) {}

  // The type of the member decides how many bytes are taken, so it must be as wide as the field in
  // the file.
  template <class T>
  void field(T& value) {
    value = static_cast<T>(take(sizeof(T)));
  }
  void native(uint64_t& value) { value = take(nativeWidth()); }

 private:
  uint64_t take(int width) {
    uint64_t value = 0;
    for (int i = 0; i < width; ++i) value |= uint64_t{*from_++} << shiftOf(i, width);
    return value;
  }

  const uint8_t* from_;
};

// Has the same interface as the reader, so that one description of a structure serves both
// directions and they can't drift apart.
class FieldWriter : public FieldCodec {
 public:
  FieldWriter(void* to, ElfFormat format) : FieldCodec(format), to_(static_cast<uint8_t*>(to)) {}

  template <class T>
  void field(const T& value) {
    put(value, sizeof(T));
  }
  void native(const uint64_t& value) { put(value, nativeWidth()); }

 private:
  void put(uint64_t value, int width) {
    for (int i = 0; i < width; ++i) *to_++ = static_cast<uint8_t>(value >> shiftOf(i, width));
  }

  uint8_t* to_;
};

// The order of these calls is the layout in the file. Moving one breaks reading and writing alike.
template <class Codec, class Header>
void codeHeader(Codec& codec, Header& header) {
  codec.field(header.type);
  codec.field(header.machine);
  codec.field(header.version);
  codec.native(header.entry);
  codec.native(header.programHeaderOffset);
  codec.native(header.sectionHeaderOffset);
  codec.field(header.flags);
  codec.field(header.headerSize);
  codec.field(header.programHeaderSize);
  codec.field(header.programHeaderCount);
  codec.field(header.sectionHeaderSize);
  codec.field(header.sectionCount);
  codec.field(header.nameTable);
}

template <class Codec, class Header>
void codeSectionHeader(Codec& codec, Header& header) {
  codec.field(header.name);
  codec.field(header.type);
  codec.native(header.flags);
  codec.native(header.address);
  codec.native(header.offset);
  codec.native(header.size);
  codec.field(header.link);
  codec.field(header.info);
  codec.native(header.alignment);
  codec.native(header.entrySize);
}

// The entry's type is deduced too, which lets a constant entry be written.
template <class Codec, class Entry>
void codeSymbol(Codec& codec, Entry& entry) {
  codec.field(entry.name);
  // The two classes order the fields differently: 4+4+4+1+1+2 = 16 bytes here, but 4+1+1+2+8+8 =
  // 24 in the 64-bit class, where value and size come last.
  if (codec.elfClass() == ElfClass::k32) {
    codec.native(entry.value);
    codec.native(entry.size);
  }
  codec.field(entry.info);
  codec.field(entry.other);
  codec.field(entry.section);
  if (codec.elfClass() == ElfClass::k64) {
    codec.native(entry.value);
    codec.native(entry.size);
  }
}

// Copies names out of a string table. Many entries may refer to the same long name, so the budget
// bounds the sum of all copied lengths, not just each one.
class NameReader {
 public:
  NameReader(ElfPiece table, uint64_t imageSize) : table_(table), budget_(largestGrowth(imageSize)) {}

  // False when the offset lies outside the table or no zero ends the name.
  bool read(uint32_t offset, std::string& name) {
    // Without a table, offset 0 is still a valid way to have no name; the name is left as it was.
    if (offset == 0 && table_.size == 0) return true;
    if (offset >= table_.size) return false;
    const auto* start = reinterpret_cast<const char*>(table_.data + offset);
    const size_t room = static_cast<size_t>(table_.size - offset);
    const size_t length = strnlen(start, room);
    // strnlen gives the whole room when it meets no zero.
    if (length == room || length > budget_) return false;
    budget_ -= length;
    name.assign(start, length);
    return true;
  }

 private:
  ElfPiece table_;
  uint64_t budget_;
};

// A section that was just read has at most one piece, so this is all of its contents.
ElfPiece firstPiece(const ElfSection& section) {
  return section.pieces.empty() ? ElfPiece{} : section.pieces.front();
}

// Relies on the pieces being in ascending order, which append and removeBytes keep. A section
// without pieces ends at 0, whatever its size in memory.
uint64_t endOf(const ElfSection& section) {
  return section.pieces.empty() ? 0 : section.pieces.back().offset + section.pieces.back().size;
}

}  // namespace

size_t elfHeaderSize(ElfClass elfClass) { return elfClass == ElfClass::k64 ? 64 : 52; }
size_t elfSectionHeaderSize(ElfClass elfClass) { return elfClass == ElfClass::k64 ? 64 : 40; }
size_t elfSymbolSize(ElfClass elfClass) { return elfClass == ElfClass::k64 ? 24 : 16; }

std::optional<ElfFormat> elfFormatOf(const void* ident) {
  const auto* bytes = static_cast<const uint8_t*>(ident);
  if (!std::equal(elf::kMagic.begin(), elf::kMagic.end(), bytes)) return std::nullopt;
  // Byte 4 is the class and byte 5 the byte order. ELF defines just 1 and 2 for either, so the
  // casts below yield valid values.
  if (bytes[4] < 1 || bytes[4] > 2 || bytes[5] < 1 || bytes[5] > 2) return std::nullopt;
  return ElfFormat{static_cast<ElfClass>(bytes[4]), static_cast<ElfByteOrder>(bytes[5])};
}

ElfFileHeader decodeElfHeader(const void* from, ElfFormat format) {
  FieldReader reader(static_cast<const uint8_t*>(from) + elf::kIdentSize, format);
  ElfFileHeader header;
  codeHeader(reader, header);
  return header;
}

ElfSectionHeader decodeElfSectionHeader(const void* from, ElfFormat format) {
  FieldReader reader(from, format);
  ElfSectionHeader header;
  codeSectionHeader(reader, header);
  return header;
}

ElfSymbolEntry decodeElfSymbol(const void* from, ElfFormat format) {
  FieldReader reader(from, format);
  ElfSymbolEntry entry;
  codeSymbol(reader, entry);
  return entry;
}

// ELF reserves entry 0 of both tables, so 0 can mean "none" for sections and symbols everywhere
// here. The null symbol isn't entered in byName_ and thus can't be found, but it gives addSymbol a
// serial number to count on from.
ElfImage::ElfImage(ElfFormat format) : format_(format) {
  ElfSection null;
  null.type = elf::kNull;
  null.alignment = 0;
  sections_.push_back(std::move(null));
  ElfSymbol nullSymbol;
  nullSymbol.info = 0;
  symbols_.push_back({std::move(nullSymbol), 0});
}

std::optional<ElfImage> ElfImage::read(const void* data, size_t size) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  if (!bytes || size < elf::kIdentSize) return std::nullopt;
  const std::optional<ElfFormat> format = elfFormatOf(bytes);
  // The size of the header depends on the class, which is known only after the first check has let
  // the identification be read.
  if (!format || size < elfHeaderSize(format->elfClass)) return std::nullopt;
  ElfImage image(*format);
  if (!image.readSections(bytes, size)) return std::nullopt;
  return image;
}

bool ElfImage::readSections(const uint8_t* data, uint64_t size) {
  const ElfFileHeader header = decodeElfHeader(data, format_);
  type = header.type;
  machine = header.machine;
  flags = header.flags;
  const uint32_t count = header.sectionCount;
  // A file may lack sections altogether. A count of 0 with a section table is ELF's way to say
  // that the number doesn't fit the field, and such files are refused.
  if (count == 0) return header.sectionHeaderOffset == 0;
  if (header.sectionHeaderSize != elfSectionHeaderSize(format_.elfClass) || header.nameTable >= count ||
      !fits(header.sectionHeaderOffset, uint64_t{count} * header.sectionHeaderSize, size)) {
    return false;
  }

  std::vector<uint32_t> names = {0};
  uint64_t room = size;  // sections don't overlap, so together they are no larger than the file
  // layOut may pad by nearly a whole alignment before each section, so the sum of the alignments
  // is bounded as well.
  uint64_t gaps = largestGrowth(size);
  for (uint32_t i = 1; i < count; ++i) {
    const ElfSectionHeader from = decodeElfSectionHeader(
        data + header.sectionHeaderOffset + uint64_t{i} * header.sectionHeaderSize, format_);
    // 8 & 7 is 0 but 12 & 11 is 8. An alignment of 0 passes too; it means none, and the layout
    // takes it as 1.
    const bool isPowerOf2 = (from.alignment & (from.alignment - 1)) == 0;
    if (from.link >= count || from.alignment > gaps || !isPowerOf2) return false;
    gaps -= from.alignment;
    ElfSection section{{},        from.type, from.flags,     from.alignment,
                       from.link, from.info, from.entrySize, from.address};
    section.readOffset = from.offset;
    if (from.type == elf::kNoBits) {
      // Such a section takes no bytes in the file, so its offset and size aren't checked against
      // the file and it gets no piece.
      section.sizeInMemory = from.size;
    } else if (from.type != elf::kNull && from.size != 0) {
      if (!fits(from.offset, from.size, size) || from.size > room) return false;
      room -= from.size;
      section.pieces.push_back({data + from.offset, from.size, 0});
    }
    names.push_back(from.name);
    sections_.push_back(std::move(section));
  }

  nameTable_ = header.nameTable;
  // Names have to wait until all sections are known, because the table that holds them may come
  // after sections that use it.
  NameReader nameReader(firstPiece(sections_[nameTable_]), size);
  for (uint32_t i = 1; i < count; ++i) {
    if (!nameReader.read(names[i], sections_[i].name)) return false;
    // The first symbol table is the one that is taken apart; a further one stays an ordinary
    // section with its bytes.
    if (!symbolTable_ && sections_[i].type == elf::kSymbolTable) symbolTable_ = i;
  }
  for (uint32_t table : {nameTable_, symbolNameTable()}) {
    if (table != 0 && sections_[table].type != elf::kStringTable) return false;
  }
  if (symbolTable_ && !readSymbols(size)) return false;
  // makeTables makes these contents from now on. They can be dropped only here, after the names
  // and symbols were read from them.
  for (uint32_t table : {nameTable_, symbolTable_, symbolNameTable()}) sections_[table].pieces.clear();
  return true;
}

bool ElfImage::readSymbols(uint64_t imageSize) {
  const ElfPiece table = firstPiece(sections_[symbolTable_]);
  const size_t entrySize = elfSymbolSize(format_.elfClass);
  if (table.size % entrySize != 0) return false;
  NameReader names(firstPiece(sections_[symbolNameTable()]), imageSize);
  // Starts behind the null symbol, which the constructor has made. Symbols thus keep the numbers
  // they have in the file.
  for (uint64_t at = entrySize; at < table.size; at += entrySize) {
    const ElfSymbolEntry entry = decodeElfSymbol(table.data + at, format_);
    ElfSymbol symbol{{}, entry.value, entry.size, entry.info, entry.other, entry.section};
    if (!names.read(entry.name, symbol.name)) return false;
    // Numbers in the reserved range aren't indices but special values, such as that for absolute
    // symbols, so they needn't name a section.
    if (entry.section >= sections_.size() && entry.section < elf::kFirstReservedSection) return false;
    addSymbol(std::move(symbol));
  }
  return true;
}

// The first section of that name, or 0 when there is none.
uint32_t ElfImage::findSection(std::string_view name) const {
  for (uint32_t i = 1; i < sections_.size(); ++i) {
    if (sections_[i].name == name) return i;
  }
  return 0;
}

uint32_t ElfImage::addSection(ElfSection section) {
  sections_.push_back(std::move(section));
  return sectionCount() - 1;
}

// Symbols of the section go with it, references to it become 0 and higher numbers fall by one.
// Section numbers that a caller has kept are out of date afterwards.
void ElfImage::removeSection(uint32_t index) {
  assert(index != 0 && index < sections_.size());
  // When 3 is removed, 3 becomes 0, 5 becomes 4, and 2 and the reserved numbers stay.
  const auto renumber = [index](uint32_t& reference) {
    if (reference == index) reference = 0;
    if (reference > index && reference < elf::kFirstReservedSection) --reference;
  };
  // The names must go first: their keys are made from the symbols that are erased next.
  for (const NumberedSymbol& symbol : symbols_)
    if (symbol.section == index) byName_.erase({symbol.name, symbol.serial});
  symbols_.erase(std::remove_if(symbols_.begin() + 1, symbols_.end(),
                                [index](const ElfSymbol& symbol) { return symbol.section == index; }),
                 symbols_.end());
  for (ElfSymbol& symbol : symbols_) renumber(symbol.section);
  sections_.erase(sections_.begin() + index);
  for (ElfSection& section : sections_) {
    renumber(section.link);
    // In other sections this field isn't a section number. In a symbol table, for one, it tells
    // where the local symbols end, and renumbering would spoil it.
    const bool refersToSection =
        section.type == elf::kRel || section.type == elf::kRela || (section.flags & elf::kInfoLink) != 0;
    if (refersToSection) renumber(section.info);
  }
  renumber(nameTable_);
  renumber(symbolTable_);
}

// Refers to the data without copying it and returns where it starts in the section. With an end at
// 10 and an alignment of 8 that is 16; no piece covers the gap, which is written as zeros.
uint64_t ElfImage::append(uint32_t section, const void* data, uint64_t size, uint64_t alignment) {
  ElfSection& to = sections_[section];
  to.alignment = std::max(to.alignment, alignment);
  const uint64_t offset = alignUp(endOf(to), std::max<uint64_t>(alignment, 1));
  to.pieces.push_back({static_cast<const uint8_t*>(data), size, offset});
  return offset;
}

// Serial numbers rise along symbols_ and stay with their symbols, while indices shift on removal.
// That is why byName_ holds serials. The last one may be given again after its symbol is removed,
// since its entry in byName_ is gone by then.
uint32_t ElfImage::addSymbol(ElfSymbol symbol) {
  const uint64_t serial = symbols_.back().serial + 1;
  // The name is copied before the symbol is moved from. If the vector then can't grow, the entry
  // is taken back so that both containers agree.
  const auto entry = byName_.emplace(symbol.name, serial).first;
  try {
    symbols_.push_back({std::move(symbol), serial});
  } catch (...) {
    byName_.erase(entry);
    throw;
  }
  return symbolCount() - 1;
}

std::vector<uint32_t> ElfImage::findSymbols(std::string_view name) const {
  std::vector<uint32_t> numbers;
  // Entries are ordered by name and then by serial, so this is the first of that name and the
  // resulting indices ascend.
  for (auto entry = byName_.lower_bound({std::string(name), 0});
       entry != byName_.end() && entry->first == name; ++entry) {
    // A binary search turns the serial into the present index. It needs symbols_ to be sorted by
    // serial.
    const auto place = std::partition_point(
        symbols_.begin(), symbols_.end(),
        [serial = entry->second](const NumberedSymbol& symbol) { return symbol.serial < serial; });
    numbers.push_back(static_cast<uint32_t>(place - symbols_.begin()));
  }
  return numbers;
}

// Takes the symbol's bytes out of the section as well, unless another symbol covers some of them.
void ElfImage::removeSymbol(uint32_t index) {
  assert(index != 0 && index < symbols_.size());
  byName_.erase({symbols_[index].name, symbols_[index].serial});
  const ElfSymbol removed = std::move(symbols_[index]);
  symbols_.erase(symbols_.begin() + index);
  if (removed.size == 0 || removed.section == 0 || removed.section >= sections_.size()) return;
  // A symbol that reaches beyond the contents, as any does in a section without pieces, loses just
  // its entry. The check also keeps the sum below from wrapping.
  if (!fits(removed.value, removed.size, endOf(sections_[removed.section]))) return;
  const uint64_t end = removed.value + removed.size;
  // With 16 to 32 removed, a symbol at 8 of size 12 shares bytes, since 12 > 8, but one of size 8
  // ends right before. The subtraction avoids a sum that could wrap.
  const bool shared = std::any_of(symbols_.begin(), symbols_.end(), [&](const ElfSymbol& other) {
    return other.section == removed.section && other.size != 0 && other.value < end &&
           (other.value >= removed.value || other.size > removed.value - other.value);
  });
  if (!shared) removeBytes(removed.section, removed.value, removed.size);
}

// Cuts the range out of the pieces, closes the gap as far as alignment allows and moves the
// symbols along. The bytes that the pieces point to aren't touched.
void ElfImage::removeBytes(uint32_t section, uint64_t offset, uint64_t size) {
  const uint64_t end = offset + size;
  std::vector<ElfPiece> kept;
  for (const ElfPiece& piece : sections_[section].pieces) {
    const uint64_t pieceEnd = piece.offset + piece.size;
    // A piece that spans the whole range passes both conditions and leaves two pieces, one from
    // each side.
    if (piece.offset < offset) {
      kept.push_back({piece.data, std::min(pieceEnd, offset) - piece.offset, piece.offset});
    }
    if (pieceEnd > end) {
      const uint64_t skipped = piece.offset < end ? end - piece.offset : 0;
      kept.push_back({piece.data + skipped, piece.size - skipped, piece.offset + skipped});
    }
  }

  // What follows keeps its alignment, so it moves by a multiple of it: the padding behind the removed bytes
  // goes with them, unless a symbol lies there.
  const uint64_t alignment = std::max<uint64_t>(sections_[section].alignment, 1);
  // Removing 16 to 28 at an alignment of 8 gives next = 32 and a shift of 16, so what was at 32
  // moves to 16. A symbol at 28 lowers next to 28 and the shift to 8, and it moves to 20.
  uint64_t next = alignUp(end, alignment);
  for (const ElfSymbol& symbol : symbols_) {
    if (symbol.section == section && symbol.value >= end) next = std::min(next, symbol.value);
  }
  const uint64_t shift = (next - offset) / alignment * alignment;
  for (ElfPiece& piece : kept) {
    if (piece.offset < end) continue;
    // The part of the piece before next is the padding that is dropped. It may use up the whole
    // piece, and the empty rest is erased below.
    const uint64_t padding = next > piece.offset ? std::min(next - piece.offset, piece.size) : 0;
    piece = {piece.data + padding, piece.size - padding, piece.offset + padding - shift};
  }
  kept.erase(std::remove_if(kept.begin(), kept.end(), [](const ElfPiece& piece) { return piece.size == 0; }),
             kept.end());
  sections_[section].pieces = std::move(kept);
  for (ElfSymbol& symbol : symbols_) {
    if (symbol.section != section || symbol.value < offset) continue;
    // Symbols inside the range end up where it began. For later ones the shift is at most their
    // distance from there, so they can't land before it.
    symbol.value = symbol.value < end ? offset : symbol.value - shift;
  }
}

// The contents of the sections that the image makes itself. One section may hold both kinds of names.
struct ElfImage::Tables {
  std::vector<uint8_t> sectionNames;
  std::vector<uint8_t> symbolNames;
  std::vector<uint8_t> symbols;
  // Offsets of the section names, by section number.
  std::vector<uint32_t> nameOfSection;

  const std::vector<uint8_t>* find(const ElfImage& image, uint32_t section) const {
    if (section == 0) return nullptr;
    // Must come before the test for symbol names: when one section holds both kinds, makeTables
    // puts them all in sectionNames.
    if (section == image.nameTable()) return &sectionNames;
    if (section == image.symbolTable()) return &symbols;
    return section == image.symbolNameTable() ? &symbolNames : nullptr;
  }
};

ElfImage::Tables ElfImage::makeTables() const {
  const auto addName = [](std::vector<uint8_t>& table, const std::string& name) {
    // Each name table in use starts with a zero byte, so offset 0 reads as the empty name.
    if (name.empty()) return uint32_t{0};
    const auto offset = static_cast<uint32_t>(table.size());
    table.insert(table.end(), name.begin(), name.end());
    table.push_back(0);
    return offset;
  };

  Tables tables;
  tables.sectionNames.push_back(0);
  for (const ElfSection& section : sections_) {
    tables.nameOfSection.push_back(addName(tables.sectionNames, section.name));
  }
  if (!symbolTable_) return tables;
  const bool oneNameTable = symbolNameTable() == nameTable_;
  // With a shared table, symbol names are added behind the section names, whose offsets stay
  // valid.
  std::vector<uint8_t>& symbolNames = oneNameTable ? tables.sectionNames : tables.symbolNames;
  if (!oneNameTable) symbolNames.push_back(0);
  const size_t entrySize = elfSymbolSize(format_.elfClass);
  tables.symbols.resize(symbols_.size() * entrySize);
  for (size_t i = 0; i < symbols_.size(); ++i) {
    const ElfSymbol& symbol = symbols_[i];
    const ElfSymbolEntry entry{addName(symbolNames, symbol.name),     symbol.info,  symbol.other,
                               static_cast<uint16_t>(symbol.section), symbol.value, symbol.size};
    FieldWriter writer(tables.symbols.data() + i * entrySize, format_);
    codeSymbol(writer, entry);
  }
  return tables;
}

std::vector<uint8_t> ElfImage::contents(uint32_t section) const {
  // These sections have no pieces after reading. Every such call builds all the tables again, so
  // it is costly in a loop.
  if (section != 0 && (section == nameTable_ || section == symbolTable_ || section == symbolNameTable())) {
    return *makeTables().find(*this, section);
  }
  // The bytes start as zeros, which fills the gaps between pieces.
  std::vector<uint8_t> bytes(endOf(sections_[section]));
  for (const ElfPiece& piece : sections_[section].pieces) {
    std::copy_n(piece.data, piece.size, bytes.begin() + piece.offset);
  }
  return bytes;
}

// Fills the section headers and gives the offset behind the last section.
uint64_t ElfImage::layOut(const Tables& tables, std::vector<ElfSectionHeader>& headers) const {
  uint64_t end = elfHeaderSize(format_.elfClass);
  // Header 0 belongs to the null section and keeps its defaults.
  headers.resize(1);
  for (uint32_t i = 1; i < sections_.size(); ++i) {
    const ElfSection& section = sections_[i];
    const std::vector<uint8_t>* table = tables.find(*this, i);
    const uint64_t size = table ? table->size() : endOf(section);
    end = alignUp(end, std::max<uint64_t>(section.alignment, 1));
    ElfSectionHeader header;
    header.name = tables.nameOfSection[i];
    header.type = section.type;
    header.flags = section.flags;
    header.address = section.address;
    header.offset = end;
    // A section without bytes in the file states its size in memory here, while the offset of the
    // next one advances just by what its pieces take.
    header.size = section.type == elf::kNoBits ? section.sizeInMemory : size;
    header.link = section.link;
    header.info = section.info;
    header.alignment = section.alignment;
    header.entrySize = i == symbolTable_ ? elfSymbolSize(format_.elfClass) : section.entrySize;
    headers.push_back(header);
    end += size;
  }
  return end;
}

void ElfImage::writeFileHeader(uint8_t* to, uint64_t sectionHeadersAt) const {
  std::copy(elf::kMagic.begin(), elf::kMagic.end(), to);
  to[4] = static_cast<uint8_t>(format_.elfClass);
  to[5] = static_cast<uint8_t>(format_.byteOrder);
  to[6] = 1;  // version
  ElfFileHeader header;
  header.type = type;
  header.machine = machine;
  header.sectionHeaderOffset = sectionHeadersAt;
  header.flags = flags;
  header.headerSize = static_cast<uint16_t>(elfHeaderSize(format_.elfClass));
  header.sectionHeaderSize = static_cast<uint16_t>(elfSectionHeaderSize(format_.elfClass));
  header.sectionCount = static_cast<uint16_t>(sections_.size());
  header.nameTable = static_cast<uint16_t>(nameTable_);
  FieldWriter writer(to + elf::kIdentSize, format_);
  codeHeader(writer, header);
}

std::optional<std::vector<uint8_t>> ElfImage::write() const {
  // Higher section numbers would run into the reserved range, where they mean something else.
  if (sections_.size() >= elf::kFirstReservedSection) return std::nullopt;
  const Tables tables = makeTables();
  std::vector<ElfSectionHeader> headers;
  const bool is64 = format_.elfClass == ElfClass::k64;
  const uint64_t headersAt = alignUp(layOut(tables, headers), is64 ? 8 : 4);
  const size_t headerSize = elfSectionHeaderSize(format_.elfClass);
  const uint64_t fileSize = headersAt + headers.size() * headerSize;
  constexpr uint64_t kMax32 = std::numeric_limits<uint32_t>::max();
  // In the 32-bit class file offsets have 32 bits, so the whole file must stay within them. In the
  // 64-bit class that limit holds just for offsets of names.
  const uint64_t limited = is64 ? std::max(tables.sectionNames.size(), tables.symbolNames.size()) : fileSize;
  if (limited > kMax32) return std::nullopt;

  // Zeroed, so padding and the unset bytes of the identification need no writing.
  std::vector<uint8_t> file(fileSize);
  writeFileHeader(file.data(), headersAt);
  // Starts at 0 because the null section needs its header in the file, too, though it has no
  // contents.
  for (uint32_t i = 0; i < sections_.size(); ++i) {
    uint8_t* to = file.data() + headers[i].offset;
    if (const std::vector<uint8_t>* table = tables.find(*this, i)) {
      std::copy(table->begin(), table->end(), to);
    } else {
      for (const ElfPiece& piece : sections_[i].pieces)
        std::copy_n(piece.data, piece.size, to + piece.offset);
    }
    FieldWriter writer(file.data() + headersAt + i * headerSize, format_);
    codeSectionHeader(writer, headers[i]);
  }
  return file;
}

}  // namespace kcl
