#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "sc/brig/kernel_info.h"
#include "support/bytes.h"

class SCAssembler;

// What debuggers are told about a kernel: sections of DWARF 2 in a small ELF image. They speak of the BRIG
// program and not of a source text: a line is the offset of an instruction in the BRIG code, and functions
// and variables carry the offsets of their directives.

// Describes the code that the assembler made, and leaves the image to the client if that keeps memory.
void SCStoreDebugInfo(const SCAssembler& assembler);

namespace llvm_sc {

// .debug_line: from which lines the code was made.
class DWARFDebugLine {
 public:
  DWARFDebugLine();

  // Adds a row, so far behind the one before it. The first counts from line 1 and address 0.
  void Encode(int64_t lineDelta, uint64_t addressDelta);
  // Tells where the code ends, and completes the section.
  void EncodeEndSequence(uint64_t addressDelta);

  const std::vector<uint8_t>& bytes() const { return section_.bytes(); }

 private:
  void AdvanceAddress(uint64_t delta);

  kcl::ByteWriter section_;
  size_t headerSize_;
};

// .debug_info and .debug_abbrev: the functions and variables.
class DwarfWriterSC {
 public:
  // The kernel's code begins and ends at these addresses.
  DwarfWriterSC(const KernelInfo& kernel, uint32_t lowPc, uint32_t highPc);

  std::vector<uint8_t> info;
  std::vector<uint8_t> abbreviations;
};

// The image that holds the sections.
struct DebugSection {
  std::string_view name;
  const std::vector<uint8_t>& bytes;
};
std::vector<uint8_t> WriteDebugImage(const std::vector<DebugSection>& sections);

}  // namespace llvm_sc

// Built in: debug_info.cpp (SCStoreDebugInfo, the image), debug_line.cpp, debug_entries.cpp (DwarfWriterSC)
