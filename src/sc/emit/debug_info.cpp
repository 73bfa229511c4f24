/*
 * Records which code came from which line, then packs the line table and the descriptions of the
 * symbols into an ELF image for the client. Encode and EncodeEndSequence append to one growing
 * line table, whose rows later give the kernel's code range as well. DumpLineTableToBuffer
 * therefore has to come last, after the end of the sequence is encoded.
 */
#include "sc/emit/debug_info.h"

#include <cstring>

#include "sc/brig/kernel_info.h"
#include "sc/emit/elf_writer.h"
#include "sc/emit/stage_info.h"

namespace sc {

// ---- lines ----

void DebuggerInterface::Encode(uint32_t line, uint32_t address) {
  AddLine(int64_t{line} - lines_.row().line, address);
}

void DebuggerInterface::EncodeEndSequence(uint32_t address) {
  AddLine(llvm_sc::DWARFDebugLine::kEndSequence, address);
}

// Steps count from where the table's own machine stands.
void DebuggerInterface::AddLine(int64_t lineDelta, uint32_t address) {
  lines_.Encode(lineDelta, address - lines_.row().address);
  // Runs the opcodes just written so that row() moves on; otherwise the next step would count from
  // the old row.
  lines_.AddLine();
}

// ---- functions and variables ----

// The code is the kernel's, from its first line on, whichever function comes last.
void DebuggerInterface::DescribeSymbols(llvm_sc::DwarfWriterSC& writer) const {
  const auto& rows = lines_.table().rows;
  // Needs at least one row, the end row. Rows at 0, 8 and 24 give the range 0 to 24; with the end
  // row alone, low is 0.
  const auto low = static_cast<uint32_t>(rows.size() > 1 ? rows.front().address : 0);
  const auto high = static_cast<uint32_t>(rows.back().address);
  writer.BeginModule(compiler_->kernel->largeModel ? 8 : 4);
  for (const KernelSymbol& symbol : compiler_->kernel->symbols) {
    const llvm_sc::GlobalVariable record = {symbol.memoryRegion, symbol.name, symbol.directive,
                                            symbol.address};
    switch (symbol.kind) {
      case KernelSymbol::Kernel:
      case KernelSymbol::Function:
        writer.BeginFunction(record);
        writer.RecordScope();
        if (symbol.kind == KernelSymbol::Kernel) writer.SetLowHiPCs(low, high);
        break;
      case KernelSymbol::GlobalVariable:
        writer.RecordGlobalVariable(record, {symbol.typeName, symbol.bits});
        break;
      case KernelSymbol::FormalParameter:
        writer.RecordFormalParameter(record, {symbol.typeName, symbol.bits});
        break;
      case KernelSymbol::Variable:
        writer.RecordVariable(record, {symbol.typeName, symbol.bits});
        break;
    }
  }
  writer.EndModule();
}

// ---- the image ----

void DebuggerInterface::DumpLineTableToBuffer() {
  // Fills in the lengths in the header, so it has to precede GetData.
  lines_.DumpLineTableToBuffer();
  llvm_sc::ELFWriter elf;
  elf.Begin();
  if (compiler_->kernel) {
    llvm_sc::DwarfWriterSC writer;
    DescribeSymbols(writer);
    elf.AddSection(".debug_info", writer.info());
    elf.AddSection(".debug_abbrev", writer.abbreviations());
  } else {
    elf.AddEmptySections();
  }
  elf.AddSection(".debug_line", lines_.GetData());
  const std::vector<uint8_t> image = elf.Finish();

  const auto size = static_cast<uint32_t>(image.size());
  void* memory = compiler_->VessaClientBuffer(size);
  // Without memory from the client, shaderInfo stays as it was.
  if (!memory) return;
  std::memcpy(memory, image.data(), size);
  SCShaderInfo& info = *compiler_->shaderInfo;
  info.debugDataName = ".sc_elf";
  info.debugData = memory;
  info.debugDataSize = size;
}

}  // namespace sc
