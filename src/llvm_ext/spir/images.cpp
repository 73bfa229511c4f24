// Samplers and image formats, whose numbers differ between SPIR and the device.
//
// A sampler ends up as the front end's pointer; a literal one is its recoded bits, cast to that. SPIR 1.2 has
// an integer for a sampler. clang has a pointer, and makes a literal one by a call.
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Operator.h"
#include "llvm/Support/KnownBits.h"
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

// Bits 1 and 2 tell the addressing: none, clamp to edge, clamp, repeat in SPIR.
uint32_t convertSamplerValue(uint32_t value) {
  constexpr uint32_t kAddressing = 6, kKnownBits = 0xffff;
  constexpr uint32_t kDeviceAddressing[] = {0, 4, 6, 2};
  return (value & kKnownBits & ~kAddressing) | kDeviceAddressing[(value & kAddressing) >> 1];
}

// Normalised, mirrored and linear. There is no addressing beyond the mirrored one.
constexpr uint32_t kLastSamplerValue = 0x29;
bool isSamplerValue(uint32_t value) {
  constexpr uint32_t kAddressing = 0xe, kMirrored = 8;
  return (value & kAddressing) <= kMirrored;
}

// Null unless the value is a literal sampler, or the content of a variable that is one.
Constant* recodedLiteral(Value* value) {
  if (Operator::getOpcode(value) == Instruction::IntToPtr) {
    Constant* bits = recodedLiteral(cast<User>(value)->getOperand(0));
    return bits ? ConstantExpr::getIntToPtr(bits, value->getType()) : nullptr;
  }
  if (auto* load = dyn_cast<LoadInst>(value))
    if (auto* variable = dyn_cast<GlobalVariable>(load->getPointerOperand());
        variable && variable->hasInitializer())
      value = variable->getInitializer();
  const auto* bits = dyn_cast<ConstantInt>(value);
  if (!bits || bits->isMinusOne()) return nullptr;
  return ConstantInt::get(bits->getType(), convertSamplerValue(bits->getLimitedValue()));
}

// Follows integer samplers back from where they are used, and recodes the literals that it comes to.
class LiteralFinder {
 public:
  void start(Use& sampler) { uses_.insert(&sampler); }

  void recode() {
    for (size_t i = 0; i < uses_.size(); ++i) visit(*uses_[i]);
  }

 private:
  void visit(Use& use) {
    Value* value = use.get();
    if (Constant* literal = recodedLiteral(value)) return use.set(literal);
    if (auto* pointer = dyn_cast<IntToPtrInst>(value)) start(pointer->getOperandUse(0));
    if (auto* phi = dyn_cast<PHINode>(value))
      for (Use& incoming : phi->incoming_values()) start(incoming);
    if (auto* select = dyn_cast<SelectInst>(value))
      for (Use& choice : drop_begin(select->operands())) start(choice);
    if (auto* load = dyn_cast<LoadInst>(value); load && isa<AllocaInst>(load->getPointerOperand()))
      for (User* user : load->getPointerOperand()->users())
        if (auto* store = dyn_cast<StoreInst>(user)) start(store->getOperandUse(0));
    if (auto* argument = dyn_cast<Argument>(value))
      for (Use& callee : argument->getParent()->uses())
        if (auto* call = dyn_cast<CallInst>(callee.getUser()); call && call->isCallee(&callee))
          start(call->getArgOperandUse(argument->getArgNo()));
  }

  SetVector<Use*> uses_;
};

void recodeIntegerSamplers(Module& module) {
  LiteralFinder finder;
  for (Function& function : module) {
    if (!function.getName().startswith("__read_image") || function.arg_size() != 3) continue;
    for (User* user : function.users())
      if (auto* call = dyn_cast<CallInst>(user); call && call->getCalledFunction() == &function)
        finder.start(call->getArgOperandUse(1));
  }
  finder.recode();
}

// An optimiser has merged the calls for several literals, and computes the bits in whatever way it likes. The
// code generator needs a choice among literals, so this is one among all that the bits may be.
Value* chooseLiteral(IRBuilder<>& builder, CallInst& call) {
  Value* const bits = call.getArgOperand(0);
  if (!bits->getType()->isIntegerTy(32)) return nullptr;
  const KnownBits known = computeKnownBits(bits, call.getModule()->getDataLayout());
  Value* chosen = nullptr;
  for (uint32_t value = 0; value <= kLastSamplerValue; ++value) {
    if (!isSamplerValue(value) || (known.Zero & value) != 0 || (known.One & ~value) != 0) continue;
    Value* const literal =
        ConstantExpr::getIntToPtr(builder.getInt32(convertSamplerValue(value)), call.getType());
    chosen = chosen
                 ? builder.CreateSelect(builder.CreateICmpEQ(bits, builder.getInt32(value)), literal, chosen)
                 : literal;
  }
  return chosen;
}

void recodeInitializedSamplers(Module& module) {
  Function* initializer = module.getFunction("__translate_sampler_initializer");
  if (!initializer || initializer->arg_size() != 1 || !initializer->getReturnType()->isPointerTy()) return;
  replaceCalls(*initializer, [](IRBuilder<>& builder, CallInst& call) -> Value* {
    Constant* literal = recodedLiteral(call.getArgOperand(0));
    return literal ? ConstantExpr::getIntToPtr(literal, call.getType()) : chooseLiteral(builder, call);
  });
}

// The code generator tells a kernel's samplers by their type.
void retypeSamplerArguments(Function& old, const Kernel& kernel) {
  std::vector<Type*> types = old.getFunctionType()->params();
  for (unsigned i = 0; i < types.size(); ++i)
    if (kernel.arguments[i].isSampler() && types[i]->isIntegerTy())
      types[i] = opaquePointer(old.getContext(), "sampler");
  if (old.getFunctionType()->params() != makeArrayRef(types)) changeParameters(old, types);
}

// By SPIR's number: R, A, RG, RA, RGB, RGBA, BGRA, ARGB, INTENSITY, LUMINANCE.
constexpr uint32_t kDeviceChannelOrders[] = {0, 1, 3, 5, 6, 7, 9, 10, 11, 12};
constexpr uint32_t kFirstChannelOrder = 0x10B0;
// The data types stand in the same order on both sides.
constexpr uint32_t kFirstChannelType = 0x10D0;

Value* toSpirChannelOrder(IRBuilder<>& builder, Value* deviceOrder) {
  Value* order = builder.getInt32(0);
  for (uint32_t i = 0; i < std::size(kDeviceChannelOrders); ++i)
    order = builder.CreateSelect(builder.CreateICmpEQ(deviceOrder, builder.getInt32(kDeviceChannelOrders[i])),
                                 builder.getInt32(kFirstChannelOrder + i), order);
  return order;
}

}  // namespace

void transformSampler(Module& module, ArrayRef<Kernel> kernels) {
  recodeIntegerSamplers(module);
  recodeInitializedSamplers(module);
  for (const Kernel& kernel : kernels) retypeSamplerArguments(kernel.functionIn(module), kernel);
}

void recodeImageFormats(Module& module) {
  for (Function& function : module) {
    const bool asksForOrder = function.getName().startswith("__get_image_channel_order_");
    if (!asksForOrder && !function.getName().startswith("__get_image_channel_data_type_")) continue;
    if (!function.getReturnType()->isIntegerTy(32)) continue;
    replaceCalls(function, [&](IRBuilder<>& builder, CallInst& call) {
      Value* answer = builder.Insert(call.clone());
      return asksForOrder ? toSpirChannelOrder(builder, answer)
                          : builder.CreateAdd(answer, builder.getInt32(kFirstChannelType));
    });
  }
}

}  // namespace KivSpir
