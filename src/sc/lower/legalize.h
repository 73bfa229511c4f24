#pragma once
#include "sc/lower/expansions.h"
#include "sc/target/target_info.h"

namespace sc {

// The pass behind TransformForLegality. LegalizeInst chooses by an instruction's class what it needs; most
// needs are met by a move in front of it. Code that is added in places where the walk has been is legal when
// it is made, or is given to LegalizeInst.
//
// A vector instruction is short or long. The short form takes vector registers but for one source, which may
// also be a scalar value or a literal. The long form takes one scalar value wherever it likes, and no
// literal.
class Legalizer {
 public:
  explicit Legalizer(SCCFG* cfg) : cfg_(cfg), compiler_(cfg->compiler), target_(*compiler_->target) {}

  void TransformForLegality();

 private:
  void LegalizeInst(SCInst* inst);

  // What makes a compile fail: there is no legal form.
  [[noreturn]] void FatalError(const char* message);
  void Assert(bool condition, const char* message) {
    if (!condition) FatalError(message);
  }

  // ---- legalize_operands.cpp: values in other places ----

  // In a constant's place the instruction has a literal, a word behind it.
  bool OperandNeedsLiteral(const SCInst* inst, uint32_t i) const;
  // A constant of 64 bits that not even a literal can stand for.
  bool IsTooWide(const SCInst* inst, uint32_t i) const;

  // Each moves source i in front of the instruction. Modifiers stay with the instruction.
  void ReplaceOpndWithVreg(SCInst* inst, uint32_t i);
  void ReplaceOpndWithSreg(SCInst* inst, uint32_t i);
  void ReplaceOpndWithMreg(SCInst* inst, uint32_t i);
  void ReplaceImm64WithSregPair(SCInst* inst, uint32_t i);
  void ReplaceOpndWithBool(SCInst* inst, uint32_t i);
  // Turns a part of a register into a value of its own.
  void ReplaceOpndWithExtract(SCInst* inst, uint32_t i, SCExtendType extend);
  void ReplaceAllSDWAOperands(SCInstVectorAlu* inst);
  // The result comes in scalar registers and is moved behind the instruction.
  void ReplaceDstWithSreg(SCInst* inst, uint32_t i);
  // A source that has to begin at the start of a vector register.
  void RequireVreg(SCInst* inst, uint32_t i);

  // Leaves the instruction no more scalar values and literals than it can read.
  void CheckForMaxInputs(SCInst* inst, bool vop3);
  void LimitScalarInputs(SCInst* inst);
  void LimitVectorInputs(SCInst* inst, bool vop3);
  // A literal that the next instructions have, too, is worth a register. False when they don't.
  bool ShareLiteral(SCInst* inst, uint32_t i);
  bool IsSharableLiteral(const SCInst* inst, uint32_t i, uint32_t dwords) const;
  bool HasLiteral(const SCInst* inst, uint64_t value, uint32_t dwords) const;

  // ---- legalizer.cpp: memory, scalar operations, control flow ----

  // These serve typed buffers, too, and the second one atomic operations.
  void LegalizeUbufLoad(SCInstMemBuf* load);
  void LegalizeUbufStore(SCInstMemBuf* store);
  void LegalizeBufferAddress(SCInstMemBuf* access);
  void LegalizeOffset(SCInstMemBuf* access, uint32_t i);
  void LegalizeDataShare(SCInst* access);
  void LegalizeScalarMemLoad(SCInst* load);
  void LegalizeScalarMemStore(SCInst* store);
  void LegalizeScalarAddress(SCInst* access, const char* complaint);
  bool ScalarOffsetFits(const SCInst* access) const;
  void LegalizeScalarOp1(SCInst* inst);
  void LegalizeInternalMisc(SCInst* inst);
  void LegalizeExport(SCInstExport* inst);
  void LegalizeInternalCF(SCInst* branch);
  void LegalizeInternalOpn(SCInst* inst);
  // Lane masks come together by lane.
  void LegalizeBoolPhi(SCInst* phi);
  SCInst* InsertCndZeroOneIfNeeded(SCOperand* mask);
  SCInst* CvtImmedToVTemp(uint64_t value, SCBlock* block);

  // ---- legalize_vector.cpp ----

  void LegalizeVectorOp1(SCInstVectorAlu* inst);
  void LegalizeReadFirstLane(SCInstVectorAlu* inst);
  void LegalizeVectorMove(SCInstVectorAlu* inst);
  void LegalizeVectorMov(SCInstVectorAlu* move);
  void LegalizeVectorOp1ReadOther(SCInstVectorAlu* inst);
  void LegalizeVectorOp2(SCInstVectorAlu* inst);
  void LegalizeVectorOp2CarryIn(SCInstVectorAlu* inst);
  void LegalizeVectorOp2Cndmask(SCInstVectorAlu* inst);
  void LegalizeVectorOp2MadXk(SCInstVectorAlu* inst);
  void LegalizeVectorOp2Readlane(SCInstVectorAlu* inst);
  void LegalizeVectorOp2Writelane(SCInstVectorAlu* inst);
  void LegalizeVectorOp3(SCInstVectorAlu* inst);
  void LegalizeVectorOp3ReadsVcc(SCInstVectorAlu* inst);
  void LegalizeVectorOp3WritesBool(SCInstVectorAlu* inst);
  void LegalizeVectorOp3WithTwoOperands(SCInstVectorAlu* inst);
  void LegalizeVectorOpc(SCInstVectorAlu* compare);
  void LegalizeVectorInterp(SCInstVectorAlu* inst);
  // True when the instruction keeps to parts of registers; all its values are in vector registers then.
  bool LegalizeParts(SCInstVectorAlu* inst);
  bool CanSelectParts(const SCInstVectorAlu* inst) const;
  void RequireLaneMask(SCInst* inst, uint32_t i);
  bool ReplaceByLiteralMad(SCInstVectorAlu* mad);
  bool SplitMad(SCInstVectorAlu* mad);
  // The value of source i with its sign as the modifiers want it.
  SCInst* ApplySign(SCInstVectorAlu* inst, uint32_t i, bool absolute, bool negate);

  // ---- live_ranges.cpp: values that would lie in registers for too long ----

  void LocalizeDataShareAddress(SCInst* access);
  void FixScalarLiveRange(SCInst* inst);
  bool CanRecompute(const SCInst* def, const CFRegion* region) const;
  void RecomputeSource(SCInst* reader, uint32_t i);
  void PassMaskByLane(SCInst* reader, uint32_t i);
  void PassInVregs(SCInst* reader, uint32_t i);

  SCCFG* const cfg_;
  CompilerBase* const compiler_;
  const TargetInfo& target_;
  uint32_t instCount_ = 1;  // so many have been reached
};

inline bool IsVReg(const SCInst* inst, uint32_t i) {
  return inst->GetSrcOperand(i) && inst->GetSrcOperand(i)->IsVector();
}

// What source i reads, without its modifiers.
inline SCSource PlainSource(const SCInst* inst, uint32_t i) {
  return SCSource(inst->GetSrcOperand(i)).Bytes(inst->GetSrcSubLoc(i), inst->GetSrcSize(i));
}

// Where to write what source i of an instruction is to read: before it, or on a phi's edge.
SCBuilder WriteBeforeUse(SCInst* reader, uint32_t i);
// Right behind a definition.
SCBuilder WriteBehind(SCInst* def);

}  // namespace sc
