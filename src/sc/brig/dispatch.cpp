// From an opcode to its handler.
#include <array>

#include "sc/brig/handlers.h"
#include "sc/brig/passes.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

constexpr uint32_t kOpcodes = BRIG_OPCODE_WORKITEMID + 1;
constexpr uint32_t kFirstExtension = BRIG_OPCODE_QRNMADU;
// The extensions are numbered apart from the other opcodes. The table leaves out the gap and puts
// them right behind.
constexpr uint32_t kExtensions = BRIG_OPCODE_QRNMIN - kFirstExtension + 1;

// The place of an opcode in the table; past its end for numbers that are none.
uint32_t PlaceOf(uint32_t opcode) {
  if (opcode < kFirstExtension) return opcode < kOpcodes ? opcode : kOpcodes + kExtensions;
  // The opcode is at least kFirstExtension here, so the difference can't wrap around. Numbers past
  // the extensions end in the extra last place, like those in the gap.
  return kOpcodes + std::min(opcode - kFirstExtension, kExtensions);
}

using HandlerTable = std::array<BrigHandler::Function, kOpcodes + kExtensions + 1>;

HandlerTable CollectHandlers() {
  HandlerTable table;
  // Filled first, so that every place has a function and the rows below replace what they handle.
  // The last place keeps this one.
  table.fill([](BrigTranslator& t, Inst inst) { t.Unsupported(inst); });
  for (BrigOpcode nothing : {BRIG_OPCODE_NOP, BRIG_OPCODE_CODEBLOCKEND})
    table[PlaceOf(nothing)] = [](BrigTranslator&, Inst) {};
  for (const BrigHandlers* family :
       {&kMemoryHandlers, &kAtomicHandlers, &kVariableHandlers, &kCallHandlers, &kControlFlowHandlers,
        &kDispatchQueryHandlers, &kIntegerArithmeticHandlers, &kFloatArithmeticHandlers, &kCompareHandlers,
        &kConversionHandlers, &kBitHandlers, &kPackedDataHandlers, &kImageHandlers, &kExtensionHandlers})
    for (const BrigHandler& row : *family) table[PlaceOf(row.opcode)] = row.run;
  return table;
}

}  // namespace

void VisitInstruction(BrigTranslator& t, Inst inst) {
  // Built once, at the first instruction, and shared by all translators from then on.
  static const HandlerTable kHandlers = CollectHandlers();
  kHandlers[PlaceOf(inst.opcode())](t, inst);
}

}  // namespace sc
