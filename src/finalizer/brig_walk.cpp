/*
 * Finds the parts of a program's BRIG in a binary and binds them into one container. A section id
 * picks a row of the symbol table, the row gives the place and name to ask the compiler library
 * for, and StoredBrig hands on the pointers that come back. What is absent shows as null, so
 * callers ask isComplete before they use the program.
 */
#include "finalizer/brig_walk.h"

#include "frame/bif/bif.h"

namespace kivcl {
namespace {

// Indexed by section id, so the rows must keep the order of BrigSectionId.
constexpr kcl::oclBIFSymbolID kSymbols[HSAIL_ASM::BRIG_SECTION_COUNT] = {
    kcl::BIF_SYMBOL_BRIG_STRING_TABLE, kcl::BIF_SYMBOL_BRIG_DIRECTIVES, kcl::BIF_SYMBOL_BRIG_CODE,
    kcl::BIF_SYMBOL_BRIG_OPERANDS, kcl::BIF_SYMBOL_DEBUG_DATA};

}  // namespace

BrigSymbol brigSymbol(HSAIL_ASM::BrigSectionId section) {
  const kcl::oclBIFSymbolStruct& symbol = kcl::bifSymbol(kSymbols[section]);
  return {symbol.gpuSection, std::string(symbol.prefix)};
}

HSAIL_ASM::BrigContainer::Bytes storedBrigSection(kclCompiler* compiler, kclBinary* binary,
                                                  HSAIL_ASM::BrigSectionId section) {
  const BrigSymbol symbol = brigSymbol(section);
  size_t size = 0;
  kclError error = KCL_SUCCESS;
  // The second lookup overwrites both size and error, so the last call made decides the result.
  const void* data =
      compiler->cl.extractSymbol(compiler, binary, &size, symbol.section, symbol.name.c_str(), &error);
  // Who stores a program's sections need not name what is in them.
  if (error != KCL_SUCCESS || !data)
    data = compiler->cl.extractSection(compiler, binary, &size, symbol.section, &error);
  return error == KCL_SUCCESS && data ? HSAIL_ASM::BrigContainer::Bytes{data, size}
                                      : HSAIL_ASM::BrigContainer::Bytes{nullptr, 0};
}

StoredBrig::StoredBrig(kclCompiler* compiler, kclBinary* binary)
    : program_(storedBrigSection(compiler, binary, HSAIL_ASM::BRIG_SECTION_STRING),
               storedBrigSection(compiler, binary, HSAIL_ASM::BRIG_SECTION_DIRECTIVE),
               storedBrigSection(compiler, binary, HSAIL_ASM::BRIG_SECTION_CODE),
               storedBrigSection(compiler, binary, HSAIL_ASM::BRIG_SECTION_OPERAND), {nullptr, 0}) {}

// Judged by pointers, not sizes. The debug section, null by construction, is not asked about.
bool StoredBrig::isComplete() const {
  return program_.strings().data() && program_.directives().data() && program_.insts().data() &&
         program_.operands().data();
}

}  // namespace kivcl
