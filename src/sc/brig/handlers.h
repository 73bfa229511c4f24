#pragma once
#include "sc/brig/translator.h"

namespace sc {

// Which function translates which opcode. Each file of handlers exports a list of rows:
//
//   void Shift(BrigTranslator& t, HSAIL_ASM::InstBasic inst) { ... }
//
//   constexpr BrigHandler kRows[] = {
//       BrigHandler::Of<Shift>(HSAIL_ASM::BRIG_OPCODE_SHL),
//       BrigHandler::Of<Shift>(HSAIL_ASM::BRIG_OPCODE_SHR),
//   };
//   const BrigHandlers kBitHandlers = kRows;
//
// The function names the format of its instructions by the view that it takes (HSAIL_ASM::Inst for any) and
// never gets a null view. An opcode without a row counts as unsupported.
struct BrigHandler {
  using Function = void (*)(BrigTranslator& t, HSAIL_ASM::Inst inst);

  template <auto handler>
  static constexpr BrigHandler Of(HSAIL_ASM::BrigOpcode opcode) {
    return {opcode, [](BrigTranslator& t, HSAIL_ASM::Inst inst) { Call(handler, t, inst); }};
  }

  HSAIL_ASM::BrigOpcode opcode;
  Function run;

 private:
  template <class Format>
  static void Call(void (*handler)(BrigTranslator&, Format), BrigTranslator& t, HSAIL_ASM::Inst inst) {
    const Format view(inst);
    if (!view) t.Fail(SCERR_BAD_PROGRAM, "An instruction has a format that its opcode can't have");
    handler(t, view);
  }
};

// An instruction's operands, translated in their order: BrigOperands x(t, inst). Those that it lacks are
// none.
struct BrigOperands {
  BrigOperands(BrigTranslator& t, HSAIL_ASM::Inst inst)
      : dst(t.GenBrigOperand(inst, 0)),
        a(t.GenBrigOperand(inst, 1)),
        b(t.GenBrigOperand(inst, 2)),
        c(t.GenBrigOperand(inst, 3)),
        d(t.GenBrigOperand(inst, 4)) {}
  AnyOperand dst, a, b, c, d;
};

struct BrigHandlers {
  constexpr BrigHandlers() = default;
  template <size_t N>
  constexpr BrigHandlers(const BrigHandler (&rows)[N]) : first(rows), count(N) {}
  const BrigHandler* begin() const { return first; }
  const BrigHandler* end() const { return first + count; }

  const BrigHandler* first = nullptr;
  size_t count = 0;
};

extern const BrigHandlers kMemoryHandlers;             // load_store.cpp: ld, st
extern const BrigHandlers kAtomicHandlers;             // atomics.cpp
extern const BrigHandlers kVariableHandlers;           // variables.cpp: lda, segmentp, ftos, stof
extern const BrigHandlers kCallHandlers;               // calls.cpp
extern const BrigHandlers kControlFlowHandlers;        // control_flow.cpp: branches, barriers, syscall
extern const BrigHandlers kDispatchQueryHandlers;      // dispatch_queries.cpp: ids, sizes, clock
extern const BrigHandlers kIntegerArithmeticHandlers;  // integer_arithmetic.cpp: floats in these opcodes, too
extern const BrigHandlers kFloatArithmeticHandlers;    // float_arithmetic.cpp
extern const BrigHandlers kCompareHandlers;            // compares.cpp: cmp, cmov
extern const BrigHandlers kConversionHandlers;         // conversions.cpp
extern const BrigHandlers kBitHandlers;                // bits.cpp
extern const BrigHandlers kPackedDataHandlers;         // packed_data.cpp: moves and multimedia, too
extern const BrigHandlers kImageHandlers;              // images.cpp
extern const BrigHandlers kExtensionHandlers;          // extensions.cpp

// Calls the handler of the instruction's opcode.
void VisitInstruction(BrigTranslator& t, HSAIL_ASM::Inst inst);

}  // namespace sc
