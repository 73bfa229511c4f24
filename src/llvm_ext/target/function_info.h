#pragma once
#include <optional>
#include <string>
#include <vector>

#include "hsail_asm/brig.h"
#include "llvm/CodeGen/MachineFunction.h"

// What the target keeps for one function: its arguments' variables and its stacks.
namespace llvm {
class TargetLowering;

namespace HSAIL {

// A variable of the kernarg or arg segment.
struct Parameter {
  std::string name;
  Brig::BrigTypeX type;
  unsigned elementCount;  // 0 when it is no array
  unsigned argumentNo;    // of the function's argument that it holds, or a part of which
};

// A piece of an argument or result that fits into a register, and where it lies.
struct Part {
  unsigned parameter;
  uint64_t offset;
  Brig::BrigTypeX type;
};

// The variables for a list of values. The parts come in the order in which LLVM splits the values.
struct Parameters {
  std::vector<Parameter> variables;
  std::vector<Part> parts;
};

// A kernel has a variable for each part, "%arg_p0" and so on. A function has one for each argument, which is
// an array when the argument has several parts.
Parameters getFormalArguments(const Function& function, const TargetLowering& lowering);
// The same for a caller, "%param_p0" and so on.
Parameters getCallArguments(const Function& callee, const TargetLowering& lowering);
// "%ret_r0", for callee and caller.
Parameters getResult(const Function& function, const TargetLowering& lowering);

// An array of bytes that holds frame objects.
struct Stack {
  const char* name;
  Brig::BrigSegment segment;
  uint64_t size = 0;
  Align alignment = Align(4);
};

}  // namespace HSAIL

struct HSAILMachineFunctionInfo : MachineFunctionInfo {
  explicit HSAILMachineFunctionInfo(MachineFunction&) {}

  HSAIL::Stack& stackOf(const MachineFrameInfo& frame, int index);

  // The names of the arguments that are images or samplers.
  std::vector<const char*> imageArguments;

  // How many of the 64 pairs of register slots go to 32-bit registers. Fixed when it is first needed.
  mutable std::optional<unsigned> registerCut;

  HSAIL::Stack privateStack{"%privateStack", Brig::BRIG_SEGMENT_PRIVATE};
  HSAIL::Stack spillStack{"%spillStack", Brig::BRIG_SEGMENT_SPILL};
  std::vector<uint64_t> frameOffsets;  // by frame index, within the object's stack
};

}  // namespace llvm
