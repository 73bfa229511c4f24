#pragma once
#include "ilc/opcodes/op_tables.h"
#include "sc/core/chip.h"
#include "sc/core/compiler.h"

namespace ilc {

class CFG;

// The chips before the PD family issue groups of operations: one for each channel, and on most of them a
// fifth, in the slot t. Groups stand in clauses.
struct GroupFacts {
  bool hasTransUnit = true;  // the slot t
  bool hasDoubles = true;
  int8_t constWindows = 2;  // through which a clause sees constant buffers, 32 constants each
  int8_t fetchesPerClause = 8;

  // Control flow. The stack of execution masks is counted in units, of which an entry has some.
  int8_t stackUnitsPerEntry = 4;
  int8_t stackUnitsPerLoop = 4;
  int8_t stackUnitsPerCall = 1;
  int8_t extraStackUnits = 0;   // that every program needs
  int8_t mostPops = 7;          // of one instruction
  bool jumpsNeedNops = true;    // a jump can't stand where another one leads
  bool aluLeavesLoops = false;  // an ALU operation itself can break or continue
  bool hasEndInst = false;      // the program's last instruction is one of its own

  // Fetches and memory.
  bool hasMegaFetch = true;
  bool hasCoalescedRead = false;
  bool acknowledgesStores = false;  // what reads memory must wait for the stores before it
  bool barriersPassStores = false;  // to group memory, which go on behind them
};

// The registers that a program can have on these chips, besides those of arrays. Behind the ordinary ones
// stand those that keep their value only within a clause, and last two numbers that no register has: a result
// with the first is read only as the previous group's result in its channel, one with the second as that of
// t.
struct RegisterFile {
  int32_t temps = 0;
  int32_t clauseTemps = 0;

  int32_t PreviousVector() const { return temps + clauseTemps; }
  int32_t PreviousScalar() const { return temps + clauseTemps + 1; }
  int32_t Total() const { return temps + clauseTemps + 2; }
  bool IsClauseTemp(int32_t number) const { return number >= temps && number < PreviousVector(); }
  bool IsPreviousOnly(int32_t number) const { return number >= PreviousVector(); }
};

// What a chip can do, as far as that is a fact that only this compiler asks for. What stands here holds for a
// chip that says nothing. A fact comes with its first reader.
struct ChipFacts {
  Generation generation = Generation::Dovr;
  ShapeSwitches shapes;

  int32_t wavefrontSize = 64;
  int32_t numUavs = 0;
  int32_t sharedMemoryBytes = 0;  // of a group, and of the global data share

  bool ieeeFloatMath = false;
  bool signed24BitMultiply = false;
  uint8_t atomicCompareChannel = 1;  // of an atomic's data: the value to compare with

  // What a result's modifiers can't do: keep denormals while they shift, and bring what is interpolated
  // between 0 and 1.
  bool shiftsFlushDenormals = false;
  bool halvesHaveDenormFlag = false;  // an option of their own
  bool clampsInterpolated = true;

  GroupFacts groups;
};

// A chip as the compiler sees it during one compile, in whose arena it lives. Facts are data; virtual is only
// what computes.
class HwLimits {
 public:
  HwLimits(sc::TargetChip chip, const ChipFacts& facts, sc::CompilerBase* compiler,
           const SCDovrCompileState* client = nullptr)
      : common(sc::FactsOf(chip)),
        facts(facts),
        ops(facts.generation, facts.shapes),
        client(client),
        compiler_(compiler) {}
  HwLimits(const HwLimits&) = delete;
  HwLimits& operator=(const HwLimits&) = delete;

  const sc::ChipFacts& common;  // what the shader compiler, too, knows of the chip
  const ChipFacts facts;
  const OpTables ops;
  const SCDovrCompileState* const client;  // of the chips that issue groups; null for the others

  // The shader compiler makes the code.
  bool IsPDFamily() const { return facts.shapes.newIR; }

  // Whether an instruction can multiply its result by 2 to this power, or bring it between 0 and 1.
  bool IsLegalResultShift(int shift, Op op) const;
  bool IsLegalResultClamp(Op op) const;

  // What the client leaves to the program. Only chips that issue groups have it.
  virtual RegisterFile Registers(const CFG* cfg) const;

 protected:
  ~HwLimits() = default;  // what lives in an arena is never destroyed

  sc::CompilerBase* const compiler_;
};

// Null for a chip that the IL compiler doesn't know. `client` is what the client says of a chip that issues
// groups; without it the program has all that the chip has.
HwLimits* NewHwLimits(sc::TargetChip chip, sc::CompilerBase* compiler,
                      const SCDovrCompileState* client = nullptr);

}  // namespace ilc
