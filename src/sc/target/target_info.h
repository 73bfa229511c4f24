#pragma once
#include <array>

#include "sc/ir/inst.h"

namespace sc {

// A compare instruction of the chip.
struct CompareOpEntry {
  int16_t opcode = -1;   // its own number; -1: there is no such compare
  int16_t swapped = -1;  // gives the same when the sources change places; -1: none does
  const char* name = nullptr;
};

// The instruction's bits that set rounding and denormals for its operands.
enum ModeField : uint8_t { SCMODE_NONE, SCMODE_F32, SCMODE_F16_F64 };
struct ModeFields {
  ModeField inputs;
  ModeField output;
};

// How a buffer's memory is cached: three bits of its descriptor.
using MTYPE = uint32_t;

// The chip of a compile, for everyone who needs to know. Answers don't change while a compile runs, save for
// the scalar register limit, which the code's use of flat scratch lowers.
class TargetInfo {
 public:
  // The code of a source that isn't an inline constant and has to follow the instruction.
  static constexpr int kLiteral = 255;

  explicit TargetInfo(CompilerBase* compiler);

  TargetChip chip() const { return facts.chip; }

  // Registers, as the client and the kernel allow.
  int GetWaveFrontSize() const;
  int GetVectorRegisterLimit() const;
  int GetScalarRegisterLimit() const;  // ends the compile when there are none

  // The codes of special registers as scalar operands.
  static constexpr int GetExecMaskSGPRId() { return 126; }
  static constexpr int GetVccSGPRId() { return 106; }
  static constexpr int GetM0SGPRId() { return 124; }

  // Sizes, features and wait states: see ChipFacts.
  int GetTotalLdsSize() const { return facts.totalLdsSize; }
  int GetWaveHwIdSeIdSize() const { return facts.waveHwIdSeIdSize; }
  int GetLog2LdsSizeUnit() const { return facts.log2LdsSizeUnit; }
  int GetExportCodeSize() const { return facts.exportCodeSize; }

  bool HasBufferLoadToLDS() const { return facts.bufferLoadToLDS; }
  bool MemWriteNeedsExpWait() const { return facts.memWriteNeedsExpWait; }
  bool HasScalarValuVmemInterlock() const { return facts.scalarValuVmemInterlock; }
  bool HasSubDWordAddressing() const { return facts.subDWordAddressing; }
  bool HasImageD16() const { return facts.imageD16; }
  bool TwoPassQSAD() const { return facts.twoPassQSAD; }
  bool SaluM0toGdsOrSendDataDependency() const { return facts.saluM0toGdsOrSendDataDependency; }
  bool FractHasBug301460() const { return facts.fractBug301460; }
  bool ScalarMemOffsetCanBeLiteral() const { return facts.scalarMemOffsetCanBeLiteral; }
  bool SupportsF16DenormModes() const { return facts.f16DenormModes; }

  int HazardForValuVgprToDPP() const { return facts.hazardForValuVgprToDPP; }
  int HazardForValuExecToDPP() const { return facts.hazardForValuExecToDPP; }
  int HazardForHwRegToHwRegWrite() const { return facts.hazardForHwRegToHwRegWrite; }
  int HazardForValuSgprToVmem() const { return facts.hazardForValuSgprToVmem; }
  int HazardForStore3x4xToVgpr() const { return facts.hazardForStore3x4xToVgpr; }

  // Operations.
  bool OpcodeIsSupported(SCOpcode opcode) const;
  bool HasHwOpcode(SCOpcode opcode) const { return SCOpcodeInfoTable::HwOpcode(opcode, chip()) >= 0; }
  // The chip's number for a compare with a condition, or -1.
  int ComparisonOpcode(SCOpcode opcode, SCCmpCond cond) const;
  const CompareOpEntry& GetCompareOp(int hwOpcode) const { return compares_[hwOpcode]; }

  // Floats. The widths are 0 for operations without float operands.
  int GetWidthOfFloatingInput(SCOpcode opcode) const;
  int GetWidthOfFloatingOutput(SCOpcode opcode) const;
  bool IsDenormModeSupported(SCOpcode opcode) const;
  ModeFields OperandsControlledBy(SCOpcode opcode) const;

  // Constants. The codes are those of source operands; kLiteral when the value has none.
  int EncodeImmediate16(uint16_t value) const;
  int EncodeImmediate32(uint32_t value) const;
  int EncodeImmediate64(uint64_t value) const;
  bool CanEncodeImmediate16(uint16_t value) const { return EncodeImmediate16(value) != kLiteral; }
  bool CanEncodeImmediate32(uint32_t value) const { return EncodeImmediate32(value) != kLiteral; }
  bool CanEncodeImmediate64(uint64_t value) const { return EncodeImmediate64(value) != kLiteral; }
  // The 32 bits from which the chip makes a 64-bit source of that type; 0 when it can't.
  uint32_t EncodeImm64AsLiteral(SCOpcodeType type, uint64_t value) const;
  bool ScalarMemOffsetInRange(uint32_t offset) const { return offset <= facts.largestScalarMemOffset; }

  // A buffer descriptor for untyped access to all memory from an address on.
  void EncodeImmediateBuffer(uint32_t words[4], uint64_t address, bool translate, MTYPE memoryType) const;

  const ChipFacts& facts;

 private:
  CompilerBase* compiler_;
  const std::array<CompareOpEntry, 256>& compares_;
};

}  // namespace sc
