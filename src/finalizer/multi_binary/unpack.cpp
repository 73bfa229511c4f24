#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <string_view>

#include "finalizer/multi_binary/image.h"
#include "support/bytes.h"

// Reads the image of a multi-binary record. Parts of encodings never share bytes, so that a small image can't
// ask for much work.
namespace kcl::pemabi {
namespace {

using namespace std::string_view_literals;

// ---- the file ----

bool isHeader(const Elf32_Ehdr& header) {
  const Headers expected(header.e_phnum / 2u);
  return std::equal(std::begin(kIdent), std::end(kIdent), header.e_ident) && header.e_type == ET_EXEC &&
         header.e_machine == kMachine && header.e_ehsize == sizeof header &&
         header.e_phoff == sizeof header && header.e_phentsize == sizeof(Elf32_Phdr) &&
         header.e_phnum == expected.programCount && header.e_shoff == expected.sections &&
         header.e_shentsize == sizeof(Elf32_Shdr) && header.e_shnum == expected.sectionCount;
}

class Image {
 public:
  explicit Image(const uint8_t* data) : data_(data) {}

  // Reads the headers. False when they are none, or don't agree on the image's size.
  bool open();
  uint32_t size() const { return size_; }

  uint32_t encodingCount() const { return header_.e_phnum / 2u; }
  DictionaryEntry entry(uint32_t i) const { return load<DictionaryEntry>(headers().dictionary, i); }
  uint32_t programCount() const { return header_.e_phnum; }
  Elf32_Phdr program(uint32_t i) const { return load<Elf32_Phdr>(header_.e_phoff, i); }
  uint32_t sectionCount() const { return header_.e_shnum; }
  Elf32_Shdr section(uint32_t i) const { return load<Elf32_Shdr>(header_.e_shoff, i); }

  std::string_view sectionNames() const { return bytes(headers().sectionNames, kSectionNames.size()); }

  bool holds(uint64_t offset, uint64_t size) const { return fits(offset, size, size_); }
  std::string_view bytes(uint64_t offset, uint64_t size) const {
    return {reinterpret_cast<const char*>(data_ + offset), static_cast<size_t>(size)};
  }
  std::string_view contents(const Elf32_Shdr& section) const {
    return bytes(section.sh_offset, section.sh_size);
  }

 private:
  Headers headers() const { return Headers(encodingCount()); }
  template <class Entry>
  Entry load(uint32_t table, uint32_t index) const {
    return loadAs<Entry>(data_ + table + index * sizeof(Entry));
  }

  const uint8_t* data_;
  uint32_t size_ = 0;
  Elf32_Ehdr header_{};
};

bool Image::open() {
  header_ = load<Elf32_Ehdr>(0, 0);
  if (!isHeader(header_)) return false;
  uint64_t bySegments = headers().end;
  for (uint32_t i = 0; i < programCount(); ++i) {
    const Elf32_Phdr segment = program(i);
    if (segment.p_type == PT_LOAD || segment.p_type == PT_NOTE) bySegments += segment.p_filesz;
  }
  uint64_t byDictionary = headers().end;
  for (uint32_t i = 0; i < encodingCount(); ++i) byDictionary += entry(i).size;
  size_ = static_cast<uint32_t>(bySegments);
  return bySegments == byDictionary && bySegments == size_;
}

// ---- notes ----

// The constants that the notes name, by their kinds.
struct ConstantNotes {
  std::string_view floats;
  std::string_view integers;
  std::string_view booleans;
};

// Puts one note where it belongs. Notes of other types are skipped.
class NoteReader {
 public:
  NoteReader(uint32_t type, std::string_view content, ConstantNotes& constants)
      : type_(type), content_(content), constants_(constants) {}

  bool ok() const { return ok_; }

  template <class Entry>
  void list(uint32_t type, uint32_t entrySize, uint32_t& count, const Entry*& entries) {
    if (type != type_) return;
    count = static_cast<uint32_t>(content_.size() / entrySize);
    entries = count == 0 ? nullptr : reinterpret_cast<const Entry*>(content_.data());
  }
  void word(uint32_t type, uint32_t& value) { copy(type, &value, sizeof value); }
  void bytes(uint32_t type, uint8_t (&bytes)[128]) { copy(type, bytes, sizeof bytes); }
  void constants(uint32_t type, ConstantKind kind) {
    if (type != type_) return;
    (kind == kFloat     ? constants_.floats
     : kind == kInteger ? constants_.integers
                        : constants_.booleans) = content_;
  }

 private:
  void copy(uint32_t type, void* to, size_t size) {
    if (type != type_) return;
    ok_ = content_.size() >= size;
    if (ok_) std::memcpy(to, content_.data(), size);
  }

  const uint32_t type_;
  const std::string_view content_;
  ConstantNotes& constants_;
  bool ok_ = true;
};

bool readNotes(std::string_view segment, PEMabiEncodingInfo& encoding, ConstantNotes& constants) {
  ByteReader reader(segment.data(), segment.size());
  while (reader.remaining() > 0) {
    const auto head = reader.read<Elf32_Nhdr>();
    reader.skip(head.n_namesz);
    NoteReader note(head.n_type, reader.readBytes(head.n_descsz), constants);
    if (!reader.ok()) return false;
    visitNotes(encoding, note);
    if (!note.ok()) return false;
  }
  return true;
}

// ---- encodings ----

// An encoding while its parts come in.
struct Parts {
  PEMabiEncodingInfo* encoding;
  uint64_t end;
  ConstantNotes notes;
  std::vector<PEMabiLiteralConstant> constants;
  std::vector<PEMabiSymbol> symbols;

  void handOver();
};

// The image has no such lists, so that the encoding keeps them.
template <class Entry>
void handOverList(std::vector<Entry>& list, std::shared_ptr<const std::vector<Entry>>& owner, uint32_t& count,
                  const Entry*& entries) {
  if (list.empty()) return;
  owner = std::make_shared<const std::vector<Entry>>(std::move(list));
  count = static_cast<uint32_t>(owner->size());
  entries = owner->data();
}

void Parts::handOver() {
  handOverList(constants, encoding->unpackedConstants, encoding->literalConstantCount,
               encoding->literalConstants);
  handOverList(symbols, encoding->unpackedSymbols, encoding->symbolCount, encoding->symbols);
}

class Unpacker {
 public:
  explicit Unpacker(const Image& image) : image_(image), sectionBytesLeft_(image.size()) {}

  bool unpack(PEMabiMultiBinaryInfo& record);

 private:
  // What begins at an offset belongs to the encoding whose range holds it.
  Parts* partsAt(uint64_t offset);

  bool readDictionary(PEMabiMultiBinaryInfo& record);
  bool readNoteSegments();
  bool readSections();
  bool readSection(const Elf32_Shdr& section, Parts& parts);
  bool readSymbols(const Elf32_Shdr& section, Parts& parts);

  const Image& image_;
  std::map<uint64_t, Parts> parts_;  // by their offset
  uint64_t sectionBytesLeft_;
};

Parts* Unpacker::partsAt(uint64_t offset) {
  auto next = parts_.upper_bound(offset);
  if (next == parts_.begin()) return nullptr;
  Parts& parts = std::prev(next)->second;
  return offset < parts.end ? &parts : nullptr;
}

bool Unpacker::readDictionary(PEMabiMultiBinaryInfo& record) {
  for (uint32_t i = 0; i < image_.encodingCount(); ++i) {
    const DictionaryEntry entry = image_.entry(i);
    const uint64_t end = uint64_t{entry.offset} + entry.size;
    if (entry.size == 0 || !image_.holds(entry.offset, entry.size)) return false;
    const auto next = parts_.lower_bound(entry.offset);
    if (partsAt(entry.offset) || (next != parts_.end() && next->first < end)) return false;

    record.encodings.push_back(std::make_unique<PEMabiEncodingInfo>());
    PEMabiEncodingInfo& encoding = *record.encodings.back();
    encoding.machine = entry.machine;
    encoding.type = entry.type;
    parts_[entry.offset] = {&encoding, end, {}, {}, {}};
  }
  return true;
}

void addConstants(std::vector<PEMabiLiteralConstant>& constants, std::string_view indices,
                  ConstantKind kind) {
  for (; indices.size() >= sizeof(ConstantIndex); indices.remove_prefix(sizeof(ConstantIndex)))
    constants.push_back({loadAs<ConstantIndex>(indices.data()).index, kind, {}});
}

bool Unpacker::readNoteSegments() {
  for (uint32_t i = 0; i < image_.programCount(); ++i) {
    const Elf32_Phdr segment = image_.program(i);
    Parts* parts = segment.p_type == PT_NOTE ? partsAt(segment.p_offset) : nullptr;
    if (!parts) continue;
    if (!image_.holds(segment.p_offset, segment.p_filesz)) return false;
    if (!readNotes(image_.bytes(segment.p_offset, segment.p_filesz), *parts->encoding, parts->notes))
      return false;
  }
  for (auto& [offset, parts] : parts_) {
    addConstants(parts.constants, parts.notes.floats, kFloat);
    addConstants(parts.constants, parts.notes.integers, kInteger);
    addConstants(parts.constants, parts.notes.booleans, kBoolean);
  }
  return true;
}

bool Unpacker::readSections() {
  for (uint32_t i = 0; i < image_.sectionCount(); ++i) {
    const Elf32_Shdr section = image_.section(i);
    Parts* parts = partsAt(section.sh_offset);
    if (!parts) continue;
    if (!image_.holds(section.sh_offset, section.sh_size) || section.sh_size > sectionBytesLeft_)
      return false;
    sectionBytesLeft_ -= section.sh_size;
    if (!readSection(section, *parts)) return false;
  }
  return true;
}

bool Unpacker::readSection(const Elf32_Shdr& section, Parts& parts) {
  const std::string_view names = image_.sectionNames();
  const auto isNamed = [&](std::string_view name) {
    return section.sh_name < names.size() && names.substr(section.sh_name, name.size()) == name;
  };
  const std::string_view contents = image_.contents(section);
  if (isNamed(".text\0"sv)) {
    parts.encoding->textSize = section.sh_size;
    parts.encoding->text = contents.data();
  } else if (isNamed(".data\0"sv)) {
    if (contents.size() < kConstantsSize) return false;
    for (PEMabiLiteralConstant& constant : parts.constants)
      if (const auto place = placeOf(constant))
        std::memcpy(constant.values, contents.data() + place->offset, place->size);
  } else if (isNamed(".symtab\0"sv)) {
    return readSymbols(section, parts);
  }
  return true;
}

bool Unpacker::readSymbols(const Elf32_Shdr& section, Parts& parts) {
  if (section.sh_link >= image_.sectionCount()) return false;
  const Elf32_Shdr nameSection = image_.section(section.sh_link);
  if (!image_.holds(nameSection.sh_offset, nameSection.sh_size)) return false;
  const std::string_view names = image_.contents(nameSection);
  if (names.empty() || names.back() != '\0') return false;

  parts.symbols.clear();
  std::string_view entries = image_.contents(section);
  while (entries.size() >= 2 * sizeof(Elf32_Sym)) {  // the first one stands for no symbol
    entries.remove_prefix(sizeof(Elf32_Sym));
    const auto symbol = loadAs<Elf32_Sym>(entries.data());
    if (symbol.st_name >= names.size()) return false;
    parts.symbols.push_back({names.data() + symbol.st_name, symbol.st_value, symbol.st_shndx});
  }
  return true;
}

bool Unpacker::unpack(PEMabiMultiBinaryInfo& record) {
  if (!readDictionary(record) || parts_.empty() || !readNoteSegments() || !readSections()) return false;
  for (auto& [offset, parts] : parts_) parts.handOver();
  return true;
}

}  // namespace

uint32_t sizeOf(const uint8_t* data) {
  Image image(data);
  return image.open() ? image.size() : 0;
}

bool unpack(PEMabiMultiBinaryInfo& record, const uint8_t* data) {
  Image image(data);
  return image.open() && Unpacker(image).unpack(record);
}

}  // namespace kcl::pemabi
