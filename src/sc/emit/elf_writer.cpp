#include "sc/emit/elf_writer.h"

#include "sc/emit/dwarf.h"

namespace sc {

namespace llvm_sc {

namespace {

constexpr kcl::ElfClass kClass = kcl::ElfClass::k32;
constexpr uint16_t kMachine = 0x3fd;
constexpr uint8_t kVersion = 1;
constexpr uint8_t kFiller = 0xab;

}  // namespace

void ELFWriter::AddSection(std::string_view name, std::vector<uint8_t> contents, uint32_t type) {
  sections_.push_back({name, type, std::move(contents)});
}

void ELFWriter::AddEmptySections() {
  AddSection(".debug_abbrev",
             {1, DW_TAG_compile_unit, DW_CHILDREN_no, DW_AT_stmt_list, DW_FORM_data4, 0, 0, 0});
  // Length, version, where the abbreviations begin, the size of addresses, and the one entry.
  AddSection(".debug_info", {12, 0, 0, 0, 2, 0, 0, 0, 0, 0, 8, 1, 0, 0, 0, 0});
}

std::vector<uint8_t> ELFWriter::Finish() {
  EmitSectionTableStringTable();
  OutputSectionsAndSectionTable();
  return out_.take();
}

void ELFWriter::EmitSectionTableStringTable() {
  AddSection(".shstrtab", {}, kcl::elf::kStringTable);
  kcl::ByteWriter names;
  for (Section& section : sections_) {
    section.nameOffset = static_cast<uint32_t>(names.size());
    WriteCString(names, section.name);
  }
  sections_.back().contents = names.take();
}

void ELFWriter::OutputHeader(uint32_t sectionTable) {
  out_.write(kcl::elf::kMagic);
  out_.write(kClass);
  out_.write(kcl::ElfByteOrder::kLittle);
  out_.write(kVersion);
  out_.alignTo(kcl::elf::kIdentSize);
  WriteHalf(kcl::elf::kTypeRelocatable);
  WriteHalf(kMachine);
  WriteWord(kVersion);
  WriteWord(0);  // no entry
  WriteWord(0);  // no program headers
  WriteWord(sectionTable);
  WriteWord(0);  // no flags
  WriteHalf(kcl::elfHeaderSize(kClass));
  WriteHalf(0);  // size and number of program headers
  WriteHalf(0);
  WriteHalf(kcl::elfSectionHeaderSize(kClass));
  WriteHalf(sections_.size());
  WriteHalf(sections_.size() - 1);  // the names
}

void ELFWriter::OutputSectionsAndSectionTable() {
  size_t end = kcl::elfHeaderSize(kClass);
  for (const Section& section : sections_) end += section.contents.size();
  const auto sectionTable = static_cast<uint32_t>(kcl::alignUp(end, 4));

  OutputHeader(sectionTable);
  size_t offset = out_.size();
  for (const Section& section : sections_) out_.writeBytes(section.contents.data(), section.contents.size());
  while (out_.size() < sectionTable) out_.write(kFiller);
  for (const Section& section : sections_) {
    // No section has flags, an address, a link, information, an alignment or entries.
    const size_t fields[] = {
        section.nameOffset, section.type, 0, 0, offset, section.contents.size(), 0, 0, 0, 0};
    for (size_t field : fields) WriteWord(field);
    offset += section.contents.size();
  }
}

}  // namespace llvm_sc

}  // namespace sc
