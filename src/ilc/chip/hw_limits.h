#pragma once
#include "ilc/opcodes/op_tables.h"
#include "sc/core/compiler.h"

namespace ilc {

// What a chip can do, as far as that is a fact. What stands here holds for a chip that says nothing. A fact
// comes with its first reader.
struct ChipFacts {
  Generation generation = Generation::Dovr;
  ShapeSwitches shapes;

  int32_t wavefrontSize = 64;
  int32_t numUavs = 0;
  int32_t sharedMemoryBytes = 0;  // of a group, and of the global data share

  bool numRecordsInBytes = false;  // in a buffer's descriptor; otherwise it counts elements
  bool ieeeFloatMath = false;
  bool signed24BitMultiply = false;
  uint8_t atomicCompareChannel = 1;  // of an atomic's data: the value to compare with
};

// A chip as the compiler sees it during one compile, in whose arena it lives. Facts are data; virtual is only
// what computes.
class HwLimits {
 public:
  HwLimits(const ChipFacts& facts, sc::CompilerBase* compiler)
      : facts(facts), ops(facts.generation, facts.shapes), compiler_(compiler) {}
  HwLimits(const HwLimits&) = delete;
  HwLimits& operator=(const HwLimits&) = delete;

  const ChipFacts facts;
  const OpTables ops;

  // The shader compiler makes the code.
  bool UseNewIR() const { return facts.shapes.newIR; }

  // Whether an instruction can multiply its result by 2 to this power, or bring it between 0 and 1.
  virtual bool IsLegalResultShift(int shift, Op op) const;
  virtual bool IsLegalResultClamp(Op op) const;

 protected:
  ~HwLimits() = default;  // what lives in an arena is never destroyed

  sc::CompilerBase* const compiler_;
};

// Null for a chip that the IL compiler doesn't know.
HwLimits* NewHwLimits(sc::TargetChip chip, sc::CompilerBase* compiler);

}  // namespace ilc
