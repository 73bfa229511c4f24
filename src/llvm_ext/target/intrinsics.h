#pragma once
#include <string>
#include <vector>

#include "hsail_asm/brig.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Target/TargetIntrinsicInfo.h"

// The HSAIL operations that programs reach by calling functions without bodies. Each has a builtin name, by
// which OpenCL's library calls it, and a name that begins with "llvm.HSAIL.".
namespace llvm {
class FunctionType;
class LLVMContext;

namespace HSAIL {

// A result or operand of an intrinsic.
struct Slot {
  enum Kind : uint8_t { None, I1, I32, I64, F32, F64, Address, Image, SamplerHandle, Immediate, Unused };
  Kind kind = None;
  // So many values of the call make up the operand, all in registers. 0: one, which may be an immediate.
  uint8_t registers = 0;

  unsigned valueCount() const { return kind == None ? 0 : registers ? registers : 1; }
};

// How a call becomes instructions.
enum class Treatment : uint8_t {
  Pure,          // one instruction, which only computes
  Ordered,       // one instruction, which keeps its place among the accesses to memory
  Barrier,       // the same, and work-items must reach it together
  Atomic,        // ordered; without a result when nobody reads it
  AtomicStore,   // ordered; its declaration may have a result, which means nothing
  HighFirst,     // pure; the instruction takes the first two operands the other way round
  Id,            // pure, of a dimension; 0 beyond the third
  Size,          // the same; 1 beyond the third
  DispatchId,    // the low half of the instruction's result
  Generic,       // replaced by LLVM's intrinsic that the mnemonic names
  ToSignedLong,  // rounded by such an intrinsic, then converted
  ToUnsignedLong,
  Missing,  // no chip has it
};

struct Intrinsic {
  std::string builtinName;
  std::string name;
  std::string mnemonic;
  Slot result;
  SmallVector<Slot, 4> operands;
  Treatment treatment;
  unsigned id;  // behind those of LLVM's own

  bool isOrdered() const;
  Slot::Kind kindOfArgument(unsigned argumentNo) const;
  // That of its address, which is the one that its name tells.
  Brig::BrigSegment segment() const;
  // A type that its declaration may have; addresses are pointers to global memory.
  FunctionType* getType(LLVMContext& context) const;
  bool fits(const FunctionType& type) const;
};

std::vector<Intrinsic> allIntrinsics();
const Intrinsic& getIntrinsic(unsigned id);
// By either name; null for any other.
const Intrinsic* findIntrinsic(StringRef name);
// Null for a function with a body, whatever its name.
const Intrinsic* findIntrinsic(const Function& function);
// The module's function of a builtin name, declared if need be.
Function* declareIntrinsic(Module& module, StringRef builtinName);

}  // namespace HSAIL

// Tells LLVM's selection which calls are intrinsics.
class HSAILIntrinsicInfo : public TargetIntrinsicInfo {
 public:
  std::string getName(unsigned id, Type**, unsigned) const override { return HSAIL::getIntrinsic(id).name; }
  unsigned lookupName(const char* name, unsigned length) const override;
  bool isOverloaded(unsigned) const override { return false; }
  Function* getDeclaration(Module* module, unsigned id, Type**, unsigned) const override {
    return HSAIL::declareIntrinsic(*module, HSAIL::getIntrinsic(id).builtinName);
  }
};

}  // namespace llvm
