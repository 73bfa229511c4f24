#pragma once
#include <string_view>
#include <vector>

#include "support/bytes.h"
#include "support/elf_image.h"

namespace sc {

namespace llvm_sc {

// The small ELF image that holds a kernel's debug sections. Debuggers know it by these bytes, which aren't
// those of kcl::ElfImage: sections follow one another without gaps, the null section has an offset like the
// others, and 0xab fills up to the section headers.
class ELFWriter {
 public:
  // Comes before all else.
  void Begin() { AddSection("", {}, kcl::elf::kNull); }
  void AddSection(std::string_view name, std::vector<uint8_t> contents,
                  uint32_t type = kcl::elf::kProgramBits);
  // An empty unit, for code that wasn't made from a kernel.
  void AddEmptySections();
  // Gives the image.
  std::vector<uint8_t> Finish();

 private:
  struct Section {
    std::string_view name;
    uint32_t type;
    std::vector<uint8_t> contents;
    uint32_t nameOffset = 0;
  };

  void EmitSectionTableStringTable();
  void OutputHeader(uint32_t sectionTable);
  void OutputSectionsAndSectionTable();
  void WriteWord(size_t value) { out_.write(static_cast<uint32_t>(value)); }
  void WriteHalf(size_t value) { out_.write(static_cast<uint16_t>(value)); }

  std::vector<Section> sections_;
  kcl::ByteWriter out_;
};

}  // namespace llvm_sc

}  // namespace sc
