#include "sc/emit/debug_info.h"

#include <algorithm>
#include <cstring>

#include "sc/emit/assembler.h"
#include "sc/emit/dwarf.h"
#include "support/elf_image.h"

namespace llvm_sc {

// Debuggers know the images by these bytes: sections follow one another without gaps, the one without
// contents lies behind the header like the others, and 0xab fills up to the section headers.
std::vector<uint8_t> WriteDebugImage(const std::vector<DebugSection>& sections) {
  constexpr uint16_t kMachine = 0x3fd;
  constexpr uint8_t kFiller = 0xab;
  constexpr size_t kOffsetInHeader = 16;
  constexpr kcl::ElfFormat kFormat = {kcl::ElfClass::k32, kcl::ElfByteOrder::kLittle};

  kcl::ElfImage image(kFormat);
  image.type = kcl::elf::kTypeRelocatable;
  image.machine = kMachine;
  for (const DebugSection& section : sections) {
    const uint32_t index = image.addSection({std::string(section.name)});
    image.append(index, section.bytes.data(), section.bytes.size(), 1);
  }
  image.setNameTable(image.addSection({".shstrtab", kcl::elf::kStringTable}));
  for (uint32_t i = 1; i < image.sectionCount(); ++i) image.section(i).alignment = 0;

  std::vector<uint8_t> file = image.write().value();
  const kcl::ElfFileHeader header = kcl::decodeElfHeader(file.data(), kFormat);
  uint8_t* headers = file.data() + header.sectionHeaderOffset;
  const uint8_t* lastHeader = headers + image.nameTable() * header.sectionHeaderSize;
  const kcl::ElfSectionHeader last = kcl::decodeElfSectionHeader(lastHeader, kFormat);
  std::fill(file.data() + last.offset + last.size, headers, kFiller);
  kcl::storeAs(headers + kOffsetInHeader, uint32_t{header.headerSize});
  return file;
}

}  // namespace llvm_sc

namespace {

std::vector<uint8_t> DescribeLines(const SCAssembler& assembler, uint32_t codeSize) {
  llvm_sc::DWARFDebugLine table;
  SCLineRow last = {0, 1};
  for (const SCLineRow& row : assembler.lines) {
    table.Encode(int64_t{row.line} - last.line, row.address - last.address);
    last = row;
  }
  table.EncodeEndSequence(codeSize - last.address);
  return table.bytes();
}

std::vector<uint8_t> DescribeCode(const SCAssembler& assembler) {
  const uint32_t codeSize = 4 * assembler.emitter.words.size();
  const std::vector<uint8_t> lines = DescribeLines(assembler, codeSize);
  const KernelInfo* kernel = assembler.compiler->kernel;
  if (!kernel) {
    // An empty unit, for code that wasn't made from a kernel.
    const std::vector<uint8_t> abbreviations = {
        1, llvm_sc::DW_TAG_compile_unit, 0, llvm_sc::DW_AT_stmt_list, llvm_sc::DW_FORM_data4, 0, 0, 0};
    const std::vector<uint8_t> info = {12, 0, 0, 0, 2, 0, 0, 0, 0, 0, 8, 1, 0, 0, 0, 0};
    return llvm_sc::WriteDebugImage(
        {{".debug_abbrev", abbreviations}, {".debug_info", info}, {".debug_line", lines}});
  }
  const uint32_t start = assembler.lines.empty() ? 0 : assembler.lines.begin()->address;
  const llvm_sc::DwarfWriterSC entries(*kernel, start, codeSize);
  return llvm_sc::WriteDebugImage(
      {{".debug_info", entries.info}, {".debug_abbrev", entries.abbreviations}, {".debug_line", lines}});
}

}  // namespace

void SCStoreDebugInfo(const SCAssembler& assembler) {
  const std::vector<uint8_t> image = DescribeCode(assembler);
  const auto size = static_cast<uint32_t>(image.size());
  void* memory = assembler.compiler->VessaClientBuffer(size);
  if (!memory) return;
  std::memcpy(memory, image.data(), size);
  assembler.shaderInfo->debugDataName = ".sc_elf";
  assembler.shaderInfo->debugData = memory;
  assembler.shaderInfo->debugDataSize = size;
}
