// Which variables hold a function's arguments and its result. Callers, callees and declarations all ask here.
#include "hsail_asm/names.h"
#include "llvm/CodeGen/Analysis.h"
#include "llvm/CodeGen/TargetLowering.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/function_info.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

using namespace Brig;

BrigTypeX typeFor(EVT type) {
  if (type == MVT::f32) return BRIG_TYPE_F32;
  if (type == MVT::f64) return BRIG_TYPE_F64;
  const uint64_t bits = type.getFixedSizeInBits();
  return bits <= 8 ? BRIG_TYPE_U8 : bits <= 16 ? BRIG_TYPE_U16 : bits <= 32 ? BRIG_TYPE_U32 : BRIG_TYPE_U64;
}

class Allotter {
 public:
  Allotter(const Function& function, const TargetLowering& lowering, StringRef stem)
      : function_(function), lowering_(lowering), stem_(stem) {}

  void addEachPart(Type* type, unsigned argumentNo) {
    for (const BrigTypeX part : partsOf(type)) {
      made.parts.push_back({unsigned(made.variables.size()), 0, part});
      addVariable(part, 0, argumentNo);
    }
  }

  // Narrow parts take 32 bits in an array. When the parts differ in type, each takes 64.
  void addWhole(Type* type, unsigned argumentNo) {
    SmallVector<BrigTypeX, 4> parts = partsOf(type);
    if (parts.empty() || (parts.size() == 1 && !type->isVectorTy())) return addEachPart(type, argumentNo);
    for (BrigTypeX& part : parts) part = HSAIL_ASM::expandSubwordType(part);
    const BrigTypeX element = is_splat(parts) ? parts.front() : BRIG_TYPE_U64;
    for (size_t i = 0; i < parts.size(); ++i)
      made.parts.push_back(
          {unsigned(made.variables.size()), i * HSAIL_ASM::getBitSize(element) / 8, parts[i]});
    addVariable(element, parts.size(), argumentNo);
  }

  Parameters made;

 private:
  void addVariable(BrigTypeX type, unsigned elementCount, unsigned argumentNo) {
    made.variables.push_back(
        {stem_.str() + std::to_string(made.variables.size()), type, elementCount, argumentNo});
  }

  SmallVector<BrigTypeX, 4> partsOf(Type* type) const {
    const OpaqueKind kind = type->isPointerTy() ? GetOpaqueType(type) : NotOpaque;
    if (isImageOrSampler(kind)) return {kind == Sampler ? BRIG_TYPE_SAMP : BRIG_TYPE_RWIMG};
    SmallVector<EVT, 4> values;
    ComputeValueVTs(lowering_, function_.getParent()->getDataLayout(), type, values);
    SmallVector<BrigTypeX, 4> parts;
    for (const EVT value : values)
      parts.append(lowering_.getNumRegisters(type->getContext(), value), typeFor(value.getScalarType()));
    return parts;
  }

  const Function& function_;
  const TargetLowering& lowering_;
  StringRef stem_;
};

Parameters allotArguments(const Function& function, const TargetLowering& lowering, StringRef stem) {
  Allotter allotter(function, lowering, stem);
  const auto add = isKernelFunc(function) ? &Allotter::addEachPart : &Allotter::addWhole;
  for (const Argument& argument : function.args()) (allotter.*add)(argument.getType(), argument.getArgNo());
  return std::move(allotter.made);
}

}  // namespace

Parameters getFormalArguments(const Function& function, const TargetLowering& lowering) {
  return allotArguments(function, lowering, "%arg_p");
}

Parameters getCallArguments(const Function& callee, const TargetLowering& lowering) {
  return allotArguments(callee, lowering, "%param_p");
}

Parameters getResult(const Function& function, const TargetLowering& lowering) {
  Allotter allotter(function, lowering, "%ret_r");
  if (!isKernelFunc(function)) allotter.addWhole(function.getReturnType(), 0);
  return std::move(allotter.made);
}

}  // namespace llvm::HSAIL
