#pragma once
#include "llvm/CodeGen/SelectionDAGTargetInfo.h"
#include "llvm/CodeGen/TargetFrameLowering.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"
#include "llvm/Target/TargetMachine.h"
#include "llvm_ext/target/instructions.h"
#include "llvm_ext/target/intrinsics.h"
#include "llvm_ext/target/isel/lowering.h"
#include "llvm_ext/target/kernel_info.h"
#include "llvm_ext/target/types.h"

// The target machine and its parts. It serves one module at a time, whose settings and `moduleInfo` it only
// refers to.
namespace llvm {

namespace HSAIL {
inline const char* tripleFor(bool is64Bit) {
  return is64Bit ? "hsail64-pc-unknown-kivopencl" : "hsail-pc-unknown-kivopencl";
}

// What decides, besides the settings, which passes a prepared module needs.
struct ModuleShape {
  explicit ModuleShape(const Module& module);
  bool hasLoops;
  // Values may be many more than registers, so that LLVM's thorough allocator takes too long.
  bool isLarge;
  // As (y + 1) * width beside y * width, in the addresses of an image's rows.
  bool multipliesSums;
};
}  // namespace HSAIL

// HSAIL has no stack pointer: frame objects lie in two arrays of the function.
class HSAILFrameLowering : public TargetFrameLowering {
 public:
  HSAILFrameLowering()
      : TargetFrameLowering(StackGrowsUp, Align(HSAIL::kMaxAlignment), 0, Align(1), /*StackReal=*/false) {}
  void emitPrologue(MachineFunction&, MachineBasicBlock&) const override {}
  void emitEpilogue(MachineFunction&, MachineBasicBlock&) const override {}
  bool hasFP(const MachineFunction&) const override { return false; }
  void processFunctionBeforeFrameFinalized(MachineFunction& function, RegScavenger*) const override;
};

class HSAILSubtarget : public TargetSubtargetInfo {
 public:
  HSAILSubtarget(const TargetMachine& machine, const HSAIL::Settings& settings, HSAILModuleInfo& moduleInfo);

  const HSAILInstrInfo* getInstrInfo() const override { return &instructions_; }
  const HSAILRegisterInfo* getRegisterInfo() const override { return &registers_; }
  const HSAILFrameLowering* getFrameLowering() const override { return &frames_; }
  const HSAILTargetLowering* getTargetLowering() const override { return &lowering_; }
  const SelectionDAGTargetInfo* getSelectionDAGInfo() const override { return &dagInfo_; }
  RegisterScheduler::FunctionPassCtor getDAGScheduler(CodeGenOpt::Level level) const override;
  // It costs time without bound where many values live, and the shader compiler renames all registers.
  bool enableRALocalReassignment(CodeGenOpt::Level) const override { return false; }

  const HSAIL::Settings& settings;
  HSAILModuleInfo& moduleInfo;

 private:
  HSAILInstrInfo instructions_;
  HSAILRegisterInfo registers_;
  HSAILFrameLowering frames_;
  HSAILTargetLowering lowering_;
  SelectionDAGTargetInfo dagInfo_;
};

inline const HSAILSubtarget& subtargetOf(const MachineFunction& function) {
  return function.getSubtarget<HSAILSubtarget>();
}

class HSAILTargetMachine : public LLVMTargetMachine {
 public:
  HSAILTargetMachine(StringRef dataLayout, const HSAIL::Settings& settings, HSAILModuleInfo& moduleInfo);
  ~HSAILTargetMachine() override;

  const HSAILSubtarget& subtarget() const { return subtarget_; }
  const HSAILSubtarget* getSubtargetImpl(const Function&) const override { return &subtarget_; }
  const TargetIntrinsicInfo* getIntrinsicInfo() const override { return &intrinsics_; }
  TargetLoweringObjectFile* getObjFileLowering() const override { return objectFile_.get(); }
  TargetTransformInfo getTargetTransformInfo(const Function& function) override;
  TargetPassConfig* configurePasses(PassManagerBase& passes, const HSAIL::ModuleShape& shape);
  bool isNoopAddrSpaceCast(unsigned from, unsigned to) const override;

 private:
  HSAILSubtarget subtarget_;
  HSAILIntrinsicInfo intrinsics_;
  std::unique_ptr<TargetLoweringObjectFile> objectFile_;
};

}  // namespace llvm
