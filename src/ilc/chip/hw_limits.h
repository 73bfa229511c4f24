#pragma once
#include "ilc/opcodes/op_tables.h"
#include "sc/core/chip.h"

namespace ilc {

class CFG;
class IRInst;
enum RegType : int16_t;
struct ChannelNumberReps;
struct SwizzleOrMaskInfo;

// What a chip can do, as far as that is a fact. A chip's row begins as its predecessor's (chip_facts.cpp);
// what stands here holds for a chip that says nothing. A fact comes with its first reader.
struct ChipFacts {
  const char* name = "";
  Generation generation = Generation::Dovr;
  ShapeSwitches shapes;

  int32_t wavefrontSize = 64;
  int32_t numUavs = 0;
  int32_t sharedMemoryBytes = 0;  // of a group, and of the global data share
  int32_t numResources = 0;
  int32_t numTemps = 0;  // registers that a shader may have
  int32_t floatConstants = 0;
  int32_t intConstants = 0;
  int32_t boolConstants = 0;

  bool ieeeFloatMath = false;
  bool resultClamp = true;
  bool signed24BitMultiply = false;
  bool double64WritesTwoWords = false;  // roots and reciprocals, too
  bool sineInRadians = false;           // else the operand of sines counts turns ...
  bool constantRegisters = false;
  bool exportZeroAndOneByMask = false;
  bool nativeUavs = false;
  bool nativeBarrier = false;
  uint8_t atomicCompareChannel = 1;  // of an atomic's data: the value to compare with
};

// A chip as the compiler sees it. Facts are data; virtual is only what works on instructions.
class HwLimits {
 public:
  explicit HwLimits(const ChipFacts& facts) : facts(facts), ops(facts.generation, facts.shapes) {}
  virtual ~HwLimits() = default;
  HwLimits(const HwLimits&) = delete;
  HwLimits& operator=(const HwLimits&) = delete;

  const ChipFacts facts;
  const OpTables ops;

  // The shader compiler makes the code.
  bool UseNewIR() const { return facts.shapes.newIR; }

  // Input i of the instruction may read this definition, with these modifiers.
  virtual bool IsLegalInput(const IRInst* inst, int i, const IRInst* def, bool absolute, bool negate) const;
  virtual bool IsLegalSwizzle(const IRInst* inst, int i, SwizzleOrMaskInfo swizzle, const IRInst* def) const;
  virtual bool IsLegalResultShift(int shift, Op op) const;
  // The number by which instructions name these four values together, if the chip has one.
  virtual bool EncodeConstantValue(const ChannelNumberReps& values, SwizzleOrMaskInfo used,
                                   int32_t* encoding) const;

  // Work on the graph behind the translation.
  virtual void PostExpansionProcessing(CFG* cfg);
};

// The chip's description, or null for one that this compiler doesn't serve. Whoever asks owns it.
HwLimits* NewHwLimits(sc::TargetChip chip);

}  // namespace ilc
