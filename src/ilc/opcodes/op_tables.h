#pragma once
#include "ilc/opcodes/op.h"

namespace ilc {

// The chips' generations, as far as their operations differ.
enum class Generation : uint8_t { Dovr, Selk, Marb, Quen, PD };

// What a chip generation's table says of an operation, one bit each.
enum InstFlag : uint32_t {
  InstCommutes = 1u << 0,      // the first two inputs may be exchanged
  InstVector = 1u << 1,        // runs in the vector slots
  InstScalar = 1u << 2,        // runs only in the scalar slot
  InstCoissue = 1u << 3,       // may stand in a group with others
  InstOp2 = 1u << 4,           // has the encoding with two sources
  InstProjection = 1u << 6,    // makes one value of several channels
  InstCrossChannel = 1u << 7,  // a result's channel depends on other channels of the inputs
  InstScalarOut = 1u << 8,     // writes one channel
  InstNoPermute = 1u << 9,     // its results must stay in their channels
  InstNoResultShift = 1u << 11,
  InstInt = 1u << 14,
  InstFloatToInt = 1u << 15,
  InstParallelLike = 1u << 16,  // counted and encoded as a vector operation, though InstVector is off
  InstFloatResult = 1u << 18
};

// Rules for slots that an operation has of its own; it is the highest byte of a flags word.
enum OpFlavor : uint8_t {
  FlavorOrdinary = 0,
  FlavorReduction = 3,
  FlavorTranscendental = 5,
  FlavorControl = 7,
  FlavorInterpolation = 9,
  FlavorDouble = 10,
  FlavorDoubleRoot = 11
};

// What differs between chips in the shape of some operations.
struct ShapeSwitches {
  bool newIR = false;                  // the shader compiler makes the code
  bool twoOperandPredicates = false;   // predicate sets compare two inputs, not one with 0
  bool aluDerivatives = false;         // derivatives run in the ALU
  bool scratchThroughMemory = false;   // scratch memory has instructions of its own
  bool scratchViaVertexFetch = false;  // scratch loads are vertex fetches
};

// The operations as one chip has them. An instruction points at its row, which never changes.
class OpTables {
 public:
  OpTables(Generation generation, const ShapeSwitches& switches);
  OpTables(const OpTables&) = delete;
  OpTables& operator=(const OpTables&) = delete;

  const OpcodeInfo& Info(Op op) const { return rows_[op].info; }

  bool GetINSTFlag(Op op, uint32_t flags) const { return rows_[op].flags & flags & 0xFFFFFF; }
  bool Commutes(Op op) const { return GetINSTFlag(op, InstCommutes); }
  bool IsScalarOp(Op op) const { return GetINSTFlag(op, InstScalar); }
  bool CanCoissue(Op op) const { return GetINSTFlag(op, InstCoissue); }
  bool Projection(Op op) const { return GetINSTFlag(op, InstProjection); }
  bool CrossChannel(Op op) const { return GetINSTFlag(op, InstCrossChannel); }
  bool ScalarOut(Op op) const { return GetINSTFlag(op, InstScalarOut); }
  bool CannotPermuteOutputs(Op op) const { return GetINSTFlag(op, InstNoPermute); }
  // Works channel by channel, in the vector slots.
  bool ParallelOp(Op op) const { return GetINSTFlag(op, InstVector) && !CrossChannel(op); }
  int Flavor(Op op) const { return static_cast<int>(rows_[op].flags >> 24); }
  // The number in the chip's instruction words, -1 when it has no instruction. The shader compiler's
  // operations have no numbers here: see IsOpcodeSupported.
  int HwOpcode(Op op) const { return rows_[op].hwOpcode; }
  bool IsOpcodeSupported(Op op) const { return rows_[op].supported; }

 private:
  struct Row {
    OpcodeInfo info;
    uint32_t flags;
    int16_t hwOpcode;
    bool supported;
  };
  void Adjust(const ShapeSwitches& switches);

  Row rows_[kOpCount] = {};
};

}  // namespace ilc
