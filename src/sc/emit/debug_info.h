#pragma once
#include "sc/emit/debug_line.h"
#include "sc/emit/dwarf_writer.h"

namespace sc {

class CompilerBase;

// What debuggers are told about a kernel: sections of DWARF 2 in a small ELF image. They speak of the BRIG
// program and not of a source text: a line is the offset of an instruction in the BRIG code, and functions
// and variables carry the offsets of their directives.
//
// The assembler calls these in the order in which they stand. Addresses are in bytes from the code's start.
class DebuggerInterface {
 public:
  explicit DebuggerInterface(CompilerBase* compiler) : compiler_(compiler) {}

  void SetupDefaultPrologue() { lines_.SetupDefaultPrologue(); }
  // The code from this address on was made from that line.
  void Encode(uint32_t line, uint32_t address);
  // The code ends here.
  void EncodeEndSequence(uint32_t address);
  // Leaves the image to the client, if that keeps memory.
  void DumpLineTableToBuffer();

 private:
  void AddLine(int64_t lineDelta, uint32_t address);
  void DescribeSymbols(llvm_sc::DwarfWriterSC& writer) const;

  CompilerBase* const compiler_;
  llvm_sc::DWARFDebugLine lines_;
};

}  // namespace sc
