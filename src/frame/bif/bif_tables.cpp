#include <algorithm>

#include "frame/bif/bif.h"
#include "support/text.h"

namespace kcl {

// The sections of a container, and how each layout names its symbols.

using namespace elf;

const std::array<BifSection, KCL_SECTION_NONE> kBifSections = {{
    {".llvmir", 1, kProgramBits, 0, "ASIC-independent LLVM IR"},
    {".source", 1, kProgramBits, 0, "OpenCL source"},
    {".kivil", 1, kProgramBits, 0, "Kiv IL text"},
    {".astext", 1, kProgramBits, 0, "X86 assembly text"},
    {".text", 1, kProgramBits, kAlloc | kExecutable, "Kiv TeskImage"},
    {".text", 1, kProgramBits, kAlloc | kExecutable, "x86 dll"},
    {".strtab", 1, kStringTable, kStrings, "String table"},
    {".symtab", 8, kSymbolTable, 0, "Symbol table"},
    {".rodata", 1, kProgramBits, kAlloc, "Read-only data"},
    {".shstrtab", 1, kStringTable, kStrings, "Section names"},
    {".note", 1, kNote, 0, "used by loader for notes"},
    {".comment", 1, kProgramBits, 0, "Version string"},
    {".debugil", 1, kProgramBits, 0, "Kiv Debug IL"},
    {".debug_info", 1, kProgramBits, 0, "Dwarf debug info"},
    {".debug_abbrev", 1, kProgramBits, 0, "Dwarf debug abbrev"},
    {".debug_line", 1, kProgramBits, 0, "Dwarf debug line"},
    {".debug_pubnames", 1, kProgramBits, 0, "Dwarf debug pubnames"},
    {".debug_pubtypes", 1, kProgramBits, 0, "Dwarf debug pubtypes"},
    {".debug_loc", 1, kProgramBits, 0, "Dwarf debug loc"},
    {".debug_aranges", 1, kProgramBits, 0, "Dwarf debug aranges"},
    {".debug_ranges", 1, kProgramBits, 0, "Dwarf debug ranges"},
    {".debug_macinfo", 1, kProgramBits, 0, "Dwarf debug macinfo"},
    {".debug_str", 1, kProgramBits, 0, "Dwarf debug str"},
    {".debug_frame", 1, kProgramBits, 0, "Dwarf debug frame"},
    {".text", 1, kProgramBits, kAlloc | kExecutable, "x86 JIT Binary"},
    {".cg", 1, kProgramBits, 0, "Target dependent IL"},
    {".text", 1, kProgramBits, kAlloc | kExecutable, "Device specific ISA"},
    {".internal", 1, kProgramBits, 0, "Internal usage"},
    {".spir", 1, kProgramBits, 0, "Vendor/Device-independent LLVM IR"},
    {".header", 1, kProgramBits, 0, "header"},
    {".brig_code", 4, kProgramBits, 0, "BRIG .code section"},
    {".brig_directives", 4, kProgramBits, 0, "BRIG .directives section"},
    {".brig_operands", 4, kProgramBits, 0, "BRIG .operands section"},
    {".brig_strtab", 1, kProgramBits, 0, "BRIG .strtab section"},
    {".debug_hsa", 4, kProgramBits, 0, "debug info for HSA (BRIG or ISA)"},
}};

namespace {

// Row by row the kinds in order.
constexpr std::array<oclBIFSymbolStruct, 26> kRows30 = {{
    {BIF_SYMBOL_COMPILER_OPTIONS, "__OpenCL_", "compiler_options", KCL_SECTION_COMMENT, KCL_SECTION_COMMENT},
    {BIF_SYMBOL_KIVIL_COMPILER_OPTIONS, "__KIVIL_", "_compiler_options", KCL_SECTION_COMMENT,
     KCL_SECTION_NONE},
    {BIF_SYMBOL_HSAIL_COMPILER_OPTIONS, "__HSAIL_", "_compiler_options", KCL_SECTION_COMMENT,
     KCL_SECTION_NONE},
    {BIF_SYMBOL_LINKER_OPTIONS, "__OpenCL_", "linker_options", KCL_SECTION_COMMENT, KCL_SECTION_COMMENT},
    {BIF_SYMBOL_KERNEL_METADATA, "__OpenCL_", "_metadata", KCL_SECTION_RODATA, KCL_SECTION_CG},
    {BIF_SYMBOL_KERNEL, "__OpenCL_", "_kernel", KCL_SECTION_NONE, KCL_SECTION_CG},
    {BIF_SYMBOL_KERNEL_STUB, "__OpenCL_", "_stub", KCL_SECTION_NONE, KCL_SECTION_CG},
    {BIF_SYMBOL_GLOBAL_DATA, "__OpenCL_", "_global", KCL_SECTION_RODATA, KCL_SECTION_RODATA},
    {BIF_SYMBOL_ISA_METADATA, "__ISA_", "_metadata", KCL_SECTION_RODATA, KCL_SECTION_NONE},
    {BIF_SYMBOL_ISA_BINARY, "__ISA_", "_binary", KCL_SECTION_ISA, KCL_SECTION_NONE},
    {BIF_SYMBOL_KIVIL_TEXT, "__KIVIL_", "_text", KCL_SECTION_INTERNAL, KCL_SECTION_NONE},
    {BIF_SYMBOL_KIVIL_BINARY, "__KIVIL_", "_binary", KCL_SECTION_INTERNAL, KCL_SECTION_NONE},
    {BIF_SYMBOL_HSAIL_TEXT, "__HSAIL_", "_text", KCL_SECTION_CG, KCL_SECTION_NONE},
    {BIF_SYMBOL_BRIG_CODE, "__BRIG__code", "", KCL_SECTION_BRIG_CODE, KCL_SECTION_NONE},
    {BIF_SYMBOL_KIVIL_FUNCTION_METADATA, "__KIVIL_", "_fmetadata", KCL_SECTION_INTERNAL, KCL_SECTION_NONE},
    {BIF_SYMBOL_ISA_TEXT, "__ISA_", "_text", KCL_SECTION_INTERNAL, KCL_SECTION_NONE},
    {BIF_SYMBOL_BRIG_OPERANDS, "__BRIG__operands", "", KCL_SECTION_BRIG_OPERANDS, KCL_SECTION_NONE},
    {BIF_SYMBOL_BRIG_DIRECTIVES, "__BRIG__directives", "", KCL_SECTION_BRIG_DIRECTIVES, KCL_SECTION_NONE},
    {BIF_SYMBOL_BRIG_STRING_TABLE, "__BRIG__strtab", "", KCL_SECTION_BRIG_STRTAB, KCL_SECTION_NONE},
    {BIF_SYMBOL_X86_BARRIER, "__X86_", "_barrier", KCL_SECTION_NONE, KCL_SECTION_NONE},
    {BIF_SYMBOL_KIVIL_HEADER, "__KIVIL_", "_header", KCL_SECTION_INTERNAL, KCL_SECTION_NONE},
    {BIF_SYMBOL_DEBUG_DATA, "__debug_brig__", "__debug_isa__", KCL_SECTION_DEBUG_HSA, KCL_SECTION_NONE},
    {BIF_SYMBOL_DEBUG_IL_TEXT, "__debugil_text", "", KCL_SECTION_INTERNAL, KCL_SECTION_NONE},
    {BIF_SYMBOL_DEBUG_IL_BINARY, "__debugil_binary", "", KCL_SECTION_INTERNAL, KCL_SECTION_NONE},
    {BIF_SYMBOL_WHOLE_CPU_ASSEMBLY_SECTION, "", "", KCL_SECTION_NONE, KCL_SECTION_CG},
    {BIF_SYMBOL_WHOLE_CPU_CODE_SECTION, "", "", KCL_SECTION_NONE, KCL_SECTION_ISA},
}};

constexpr std::array<oclBIFSymbolStruct, 13> kRows2x = {{
    {BIF_SYMBOL_COMPILER_OPTIONS, "__OpenCL_compile_options", "", KCL_SECTION_COMMENT, KCL_SECTION_COMMENT},
    {BIF_SYMBOL_LINKER_OPTIONS, "__OpenCL_linker_options", "", KCL_SECTION_COMMENT, KCL_SECTION_COMMENT},
    {BIF_SYMBOL_KERNEL, "__OpenCL_", "_kernel", KCL_SECTION_NONE, KCL_SECTION_X86_DLL},
    {BIF_SYMBOL_ISA_BINARY, "__OpenCL_", "_kernel", KCL_SECTION_TEXT, KCL_SECTION_NONE},
    {BIF_SYMBOL_KERNEL_METADATA, "__OpenCL_", "_metadata", KCL_SECTION_RODATA, KCL_SECTION_X86_DLL},
    {BIF_SYMBOL_KIVIL_HEADER, "__OpenCL_", "_header", KCL_SECTION_RODATA, KCL_SECTION_NONE},
    {BIF_SYMBOL_GLOBAL_DATA, "__OpenCL_", "_global", KCL_SECTION_RODATA, KCL_SECTION_NONE},
    {BIF_SYMBOL_KIVIL_TEXT, "__OpenCL_", "_kivil", KCL_SECTION_KIVIL, KCL_SECTION_NONE},
    {BIF_SYMBOL_KIVIL_FUNCTION_METADATA, "__OpenCL_", "_fmetadata", KCL_SECTION_RODATA, KCL_SECTION_NONE},
    {BIF_SYMBOL_KERNEL_STUB, "__OpenCL_", "_stub", KCL_SECTION_NONE, KCL_SECTION_X86_DLL},
    {BIF_SYMBOL_DEBUG_IL_TEXT, "", "", KCL_SECTION_DEBUGIL, KCL_SECTION_NONE},
    {BIF_SYMBOL_WHOLE_CPU_ASSEMBLY_SECTION, "", "", KCL_SECTION_NONE, KCL_SECTION_ASTEXT},
    {BIF_SYMBOL_WHOLE_CPU_CODE_SECTION, "", "", KCL_SECTION_NONE, KCL_SECTION_X86_DLL},
}};

}  // namespace

const BifSymbolTable kBif30Symbols = {kRows30.data(), kRows30.size()};
const BifSymbolTable kBif2xSymbols = {kRows2x.data(), kRows2x.size()};

std::string oclBIFSymbolStruct::name(std::string_view kernel) const {
  return std::string(prefix).append(kernel).append(suffix);
}

std::optional<std::string_view> oclBIFSymbolStruct::kernelOf(std::string_view name) const {
  const size_t affixes = prefix.size() + suffix.size();
  if (name.size() < affixes || !startsWith(name, prefix) || !endsWith(name, suffix)) return std::nullopt;
  return name.substr(prefix.size(), name.size() - affixes);
}

const oclBIFSymbolStruct* BifSymbolTable::find(oclBIFSymbolID kind) const {
  const auto* row = std::find_if(begin(), end(), [kind](const auto& each) { return each.kind == kind; });
  return row == end() ? nullptr : row;
}

const oclBIFSymbolStruct& bifSymbol(oclBIFSymbolID kind) { return kRows30[kind]; }

}  // namespace kcl
