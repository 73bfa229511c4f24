#include <algorithm>
#include <cstring>
#include <set>
#include <string_view>

#include "finalizer/multi_binary/image.h"
#include "support/bytes.h"

// Writes the image of a multi-binary record.
namespace kcl::pemabi {
namespace {

constexpr uint32_t nameOf(std::string_view section) {
  return static_cast<uint32_t>(kSectionNames.find(section));
}

class NoteWriter {
 public:
  NoteWriter(ByteWriter& out, const PEMabiEncodingInfo& encoding) : out_(out), encoding_(encoding) {}

  void list(uint32_t type, uint32_t entrySize, uint32_t count, const void* entries) {
    const size_t size = size_t{count} * entrySize;
    writeHead(type, size);
    out_.writeBytes(entries, size);
  }
  void word(uint32_t type, uint32_t value) { list(type, sizeof value, 1, &value); }
  void bytes(uint32_t type, const uint8_t (&bytes)[128]) { list(type, 1, sizeof bytes, bytes); }
  void constants(uint32_t type, ConstantKind kind) {
    std::vector<ConstantIndex> indices;
    for (uint32_t i = 0; i < encoding_.literalConstantCount; ++i)
      if (encoding_.literalConstants[i].kind == kind)
        indices.push_back({encoding_.literalConstants[i].index});
    list(type, sizeof(ConstantIndex), static_cast<uint32_t>(indices.size()), indices.data());
  }

 private:
  void writeHead(uint32_t type, size_t size) {
    out_.write(Elf32_Nhdr{sizeof kNoteName, static_cast<uint32_t>(size), type});
    out_.write(kNoteName);
  }

  ByteWriter& out_;
  const PEMabiEncodingInfo& encoding_;
};

// The parts of an encoding, each from its offset to that of the next.
struct Parts {
  uint32_t notes;
  uint32_t text;
  uint32_t constants;
  uint32_t symbols;
  uint32_t names;
  uint32_t end;
};

void writeConstants(ByteWriter& out, const PEMabiEncodingInfo& encoding) {
  uint8_t values[kConstantsSize] = {};
  for (uint32_t i = 0; i < encoding.literalConstantCount; ++i) {
    const PEMabiLiteralConstant& constant = encoding.literalConstants[i];
    if (const auto place = placeOf(constant))
      std::memcpy(values + place->offset, constant.values, place->size);
  }
  out.write(values);
}

void writeSymbols(ByteWriter& out, const PEMabiEncodingInfo& encoding) {
  out.write(Elf32_Sym{});
  uint32_t name = 1;
  for (uint32_t i = 0; i < encoding.symbolCount; ++i) {
    const PEMabiSymbol& symbol = encoding.symbols[i];
    out.write(Elf32_Sym{name, symbol.value, 0, 0, 0, static_cast<uint16_t>(symbol.section)});
    name += static_cast<uint32_t>(std::strlen(symbol.name) + 1);
  }
}

void writeNames(ByteWriter& out, const PEMabiEncodingInfo& encoding) {
  out.write('\0');
  for (uint32_t i = 0; i < encoding.symbolCount; ++i)
    out.writeBytes(encoding.symbols[i].name, std::strlen(encoding.symbols[i].name) + 1);
  out.write('\0');
}

Parts writeEncoding(ByteWriter& out, const PEMabiEncodingInfo& encoding) {
  const auto offset = [&out] { return static_cast<uint32_t>(out.size()); };
  Parts parts{};
  parts.notes = offset();
  NoteWriter notes(out, encoding);
  visitNotes(encoding, notes);
  parts.text = offset();
  out.writeBytes(encoding.text, encoding.textSize);
  parts.constants = offset();
  writeConstants(out, encoding);
  parts.symbols = offset();
  writeSymbols(out, encoding);
  parts.names = offset();
  writeNames(out, encoding);
  parts.end = offset();
  return parts;
}

// ---- headers ----

void writeFileHeader(ByteWriter& out, const Headers& headers) {
  Elf32_Ehdr header{};
  std::copy(std::begin(kIdent), std::end(kIdent), header.e_ident);
  header.e_type = ET_EXEC;
  header.e_machine = kMachine;
  header.e_version = EV_CURRENT;
  header.e_phoff = sizeof header;
  header.e_shoff = headers.sections;
  header.e_flags = 1;
  header.e_ehsize = sizeof header;
  header.e_phentsize = sizeof(Elf32_Phdr);
  header.e_phnum = static_cast<uint16_t>(headers.programCount);
  header.e_shentsize = sizeof(Elf32_Shdr);
  header.e_shnum = static_cast<uint16_t>(headers.sectionCount);
  header.e_shstrndx = 1;
  out.write(header);
}

void writeProgramHeaders(ByteWriter& out, const Headers& headers, const std::vector<Parts>& encodings) {
  out.write(Elf32_Phdr{kDictionary, headers.dictionary, 0, 0, headers.dictionarySize, 0, 0, 0});
  for (const Parts& parts : encodings) {
    const uint32_t loadSize = parts.end - parts.text;
    out.write(Elf32_Phdr{PT_NOTE, headers.end + parts.notes, 0, 0, parts.text - parts.notes, 0, 0, 0});
    out.write(Elf32_Phdr{PT_LOAD, headers.end + parts.text, 0, 0, loadSize, loadSize, 0, 0});
  }
}

void writeSectionHeaders(ByteWriter& out, const Headers& headers, const std::vector<Parts>& encodings) {
  const auto write = [&](const char* name, uint32_t type, uint32_t offset, uint32_t end, uint32_t link = 0,
                         uint32_t info = 0, uint32_t entrySize = 0) {
    out.write(Elf32_Shdr{nameOf(name), type, 0, 0, offset, end - offset, link, info, 0, entrySize});
  };
  out.write(Elf32_Shdr{});
  write(".shstrtab", SHT_STRTAB, headers.sectionNames, headers.sections);
  uint32_t section = 2;
  for (const Parts& parts : encodings) {
    const uint32_t base = headers.end;
    write(".text", SHT_PROGBITS, base + parts.text, base + parts.constants);
    write(".data", SHT_PROGBITS, base + parts.constants, base + parts.symbols, 0, 0, kConstantsSize);
    write(".symtab", SHT_SYMTAB, base + parts.symbols, base + parts.names, section + 3, 1, sizeof(Elf32_Sym));
    write(".strtab", SHT_STRTAB, base + parts.names, base + parts.end);
    section += 4;
  }
}

bool hasTwins(const PEMabiMultiBinaryInfo& record) {
  std::set<std::pair<uint32_t, uint32_t>> signatures;
  for (const auto& encoding : record.encodings)
    if (!signatures.emplace(encoding->machine, encoding->type).second) return true;
  return false;
}

}  // namespace

std::optional<std::vector<uint8_t>> pack(const PEMabiMultiBinaryInfo& record) {
  const Headers headers(record.encodings.size());
  if (headers.sectionCount > UINT16_MAX || hasTwins(record)) return std::nullopt;

  ByteWriter body;
  std::vector<Parts> encodings;
  for (const auto& encoding : record.encodings) {
    encodings.push_back(writeEncoding(body, *encoding));
    if (headers.end + body.size() > UINT32_MAX) return std::nullopt;
  }

  ByteWriter image;
  writeFileHeader(image, headers);
  writeProgramHeaders(image, headers, encodings);
  for (size_t i = 0; i < encodings.size(); ++i) {
    const Parts& parts = encodings[i];
    const PEMabiEncodingInfo& encoding = *record.encodings[i];
    image.write(DictionaryEntry{encoding.machine, encoding.type, headers.end + parts.notes,
                                parts.end - parts.notes, 0});
  }
  image.writeText(kSectionNames);
  writeSectionHeaders(image, headers, encodings);
  image.writeBytes(body.bytes().data(), body.size());
  return image.take();
}

}  // namespace kcl::pemabi
