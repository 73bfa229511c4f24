// Arguments and results pass through named variables. A call is a scope that declares them, stores the
// arguments, calls, and loads the result.
#include "hsail_asm/names.h"
#include "llvm/CodeGen/SelectionDAG.h"
#include "llvm_ext/target/function_info.h"
#include "llvm_ext/target/target.h"

namespace llvm {
namespace {

using namespace Brig;
using namespace HSAIL;

// Loads and stores the parts of one list of parameters, in the order of a chain.
class Traffic {
 public:
  // The chain is the caller's own variable, held by reference: ordered loads and stores move it
  // forward, and the caller goes on from there. The location is a reference too, so both must
  // outlive this object.
  Traffic(SelectionDAG& dag, const SDLoc& at, SDValue& chain, Parameters parameters,
          BrigSegment segment = BRIG_SEGMENT_ARG)
      : dag_(dag), at_(at), chain_(chain), parameters_(std::move(parameters)), segment_(segment) {}

  const Parameters& parameters() const { return parameters_; }

  // Formal arguments stay outside of the chain.
  void load(ArrayRef<ISD::InputArg> wanted, bool areFormal, SmallVectorImpl<SDValue>& values) {
    // Parts and inputs are paired by position alone, so both lists must split the parameters in
    // the same order.
    for (const auto& [part, input] : zip(parameters_.parts, wanted)) {
      const MVT carrier = carrierOf(part, input.VT);
      const bool is64Bit = carrier.getSizeInBits() == 64;
      SmallVector<SDValue, 8> operands = addressOf(part, typeToLoad(part, input), BRIG_WIDTH_1);
      SDNode* load;
      if (areFormal) {
        load = dag_.getMachineNode(is64Bit ? ld_param_b64 : ld_param_b32, at_, carrier, operands);
      } else {
        // The chain is the last operand of an ordered load and its new state is result 1. Passing
        // it on keeps the next access, or the end of the call's scope, behind this load.
        operands.push_back(chain_);
        load = dag_.getMachineNode(getAccessOpcode(false, is64Bit), at_, carrier, MVT::Other, operands);
        chain_ = SDValue(load, 1);
      }
      // Back from the register's type to the one LLVM asked for: an i1 is loaded as an i32 and
      // truncated here.
      values.push_back(resize(SDValue(load, 0), input.VT));
    }
  }

  void store(ArrayRef<SDValue> values) {
    for (const auto& [part, value] : zip(parameters_.parts, values)) {
      const MVT carrier = carrierOf(part, value.getSimpleValueType());
      SmallVector<SDValue, 8> operands = addressOf(part, part.type, BRIG_WIDTH_NONE);
      // The stored value goes in front of the memory operands, which getMemoryOperand finds by
      // counting from the end.
      operands.insert(operands.begin(), HSAIL_ASM::isOpaqueType(part.type) ? handleOf(value, part.type)
                                                                           : resize(value, carrier));
      operands.push_back(chain_);
      chain_ = SDValue(dag_.getMachineNode(getAccessOpcode(true, carrier.getSizeInBits() == 64), at_,
                                           MVT::Other, operands),
                       0);
    }
  }

 private:
  // Handles have 64 bits in both models, and control registers can't be loaded or stored.
  static MVT carrierOf(const Part& part, MVT type) {
    return HSAIL_ASM::isOpaqueType(part.type) ? MVT::i64 : type == MVT::i1 ? MVT::i32 : type;
  }
  SDValue resize(SDValue value, MVT type) const {
    // Integers are extended with zeros or cut; other types pass unchanged, since carrierOf keeps
    // them as they are.
    return type.isInteger() ? dag_.getZExtOrTrunc(value, at_, type) : value;
  }

  static BrigTypeX typeToLoad(const Part& part, const ISD::InputArg& input) {
    // Where LLVM expects a sign-extended value, the load itself has to extend the sign: the byte
    // 0xFF must arrive as -1, while a load as U8 would give 255. Wider types need no change.
    if (!input.Flags.isSExt()) return part.type;
    return part.type == BRIG_TYPE_U8 ? BRIG_TYPE_S8 : part.type == BRIG_TYPE_U16 ? BRIG_TYPE_S16 : part.type;
  }

  // A literal sampler is a variable, whose handle has to be loaded.
  SDValue handleOf(SDValue value, BrigTypeX type) const {
    // Only a constant of the sampler type is a literal. Any other value already is a handle and
    // just gets its 64 bits.
    const auto* literal = dyn_cast<ConstantSDNode>(value);
    if (!literal || type != BRIG_TYPE_SAMP) return resize(value, MVT::i64);
    HSAILImageHandles& handles = subtargetOf(dag_.getMachineFunction()).moduleInfo.imageHandles;
    const auto operands = address(handles.findOrCreateSampler(literal->getZExtValue()), 0, type,
                                  BRIG_SEGMENT_READONLY, BRIG_WIDTH_1);
    return SDValue(dag_.getMachineNode(ld_param_b64, at_, MVT::i64, operands), 0);
  }

  SmallVector<SDValue, 8> addressOf(const Part& part, BrigTypeX type, BrigWidth width) const {
    // Several parts may belong to one variable; `part.parameter` is the index of that variable and
    // the offset tells the part's place in it.
    return address(parameters_.variables[part.parameter].name, part.offset, type, segment_, width);
  }
  SmallVector<SDValue, 8> address(StringRef name, uint64_t offset, BrigTypeX type, BrigSegment segment,
                                  BrigWidth width) const {
    const auto number = [&](uint64_t value) { return dag_.getTargetConstant(value, at_, MVT::i64); };
    // The order is that of MemoryOperand: base, index, offset, type, segment, width. The name is
    // copied into the machine function's memory because the node keeps only a pointer, and the
    // parameters' strings are gone sooner. NoRegister means that there is no index.
    return {dag_.getTargetExternalSymbol(dag_.getMachineFunction().createExternalSymbolName(name), MVT::i32),
            dag_.getRegister(NoRegister, MVT::i32),
            number(offset),
            number(type),
            number(segment),
            number(width)};
  }

  SelectionDAG& dag_;
  const SDLoc& at_;
  SDValue& chain_;
  Parameters parameters_;
  BrigSegment segment_;
};

}  // namespace

SDValue HSAILTargetLowering::LowerFormalArguments(SDValue chain, CallingConv::ID, bool,
                                                  const SmallVectorImpl<ISD::InputArg>& parts,
                                                  const SDLoc& location, SelectionDAG& dag,
                                                  SmallVectorImpl<SDValue>& values) const {
  MachineFunction& machineFunction = dag.getMachineFunction();
  const Function& function = machineFunction.getFunction();
  // A kernel finds its arguments in the kernarg segment, any other function in the arg segment.
  Traffic arguments(dag, location, chain, getFormalArguments(function, *this),
                    isKernelFunc(function) ? BRIG_SEGMENT_KERNARG : BRIG_SEGMENT_ARG);
  arguments.load(parts, true, values);
  // Records the names of the arguments with an opaque type, in the order of the parameters, copied
  // so that they live as long as the machine function.
  for (const Parameter& variable : arguments.parameters().variables)
    if (HSAIL_ASM::isOpaqueType(variable.type))
      machineFunction.getInfo<HSAILMachineFunctionInfo>()->imageArguments.push_back(
          machineFunction.createExternalSymbolName(variable.name));
  // Still the chain that came in, as the loads of formal arguments don't touch it.
  return chain;
}

SDValue HSAILTargetLowering::LowerCall(CallLoweringInfo& call, SmallVectorImpl<SDValue>& results) const {
  SelectionDAG& dag = call.DAG;
  const auto* address = dyn_cast<GlobalAddressSDNode>(call.Callee);
  // Only a direct call of a global can be lowered, because the variables are derived from the
  // callee's declaration. An operation that LLVM turns into a library call has just a symbol, and
  // ends the compilation here.
  if (!address)
    report_fatal_error("an operation of '" + dag.getMachineFunction().getName() + "' needs a library call");
  const auto& callee = cast<Function>(*address->getGlobal());
  const SDValue name = dag.getTargetGlobalAddress(&callee, call.DL, MVT::i32);
  // The result must be loaded and the scope closed after the call, so it can't be the last thing
  // the caller does.
  call.IsTailCall = false;

  // From here each step takes the chain of the one before: start of the scope, stores, call,
  // loads, end. Both Traffic objects update `chain` in place. If a link were missing, the
  // scheduler could move an access out of the scope, where its variable isn't declared.
  SDValue chain(dag.getMachineNode(arg_scope_start, call.DL, MVT::Other, name, call.Chain), 0);
  Traffic(dag, call.DL, chain, getCallArguments(callee, *this)).store(call.OutVals);
  chain = SDValue(dag.getMachineNode(target_call, call.DL, MVT::Other, name, chain), 0);
  Traffic(dag, call.DL, chain, getResult(callee, *this)).load(call.Ins, false, results);
  return SDValue(dag.getMachineNode(arg_scope_end, call.DL, MVT::Other, chain), 0);
}

SDValue HSAILTargetLowering::LowerReturn(SDValue chain, CallingConv::ID, bool,
                                         const SmallVectorImpl<ISD::OutputArg>&,
                                         const SmallVectorImpl<SDValue>& values, const SDLoc& location,
                                         SelectionDAG& dag) const {
  // Stores into the function's own result variable. `ret` then takes the updated chain, so it
  // stays behind the stores. Without values nothing is stored and it follows the incoming chain.
  Traffic(dag, location, chain, getResult(dag.getMachineFunction().getFunction(), *this)).store(values);
  return SDValue(dag.getMachineNode(ret, location, MVT::Other, chain), 0);
}

}  // namespace llvm
