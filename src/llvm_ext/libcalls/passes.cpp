// The passes over calls of builtins.
#include "llvm_ext/libcalls/passes.h"

#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/MDBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/KnownBits.h"
#include "llvm_ext/libcalls/engine.h"
#include "llvm_ext/support/address_spaces.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

SmallVector<CallInst*, 16> directCalls(Function& function) {
  SmallVector<CallInst*, 16> calls;
  for (Instruction& instruction : instructions(function))
    if (auto* call = dyn_cast<CallInst>(&instruction); call && call->getCalledFunction())
      calls.push_back(call);
  return calls;
}

// ---- Native forms ----

// A program that was linked before holds library functions, whose accuracy mustn't suffer.
bool useNativeCalls(Function& function, StringRef names) {
  if (function.hasWeakODRLinkage() && function.getName().startswith("__")) return false;
  SmallVector<StringRef, 8> listed;
  names.split(listed, ',');
  bool changed = false;
  for (CallInst* call : directCalls(function)) {
    const std::optional<MathBuiltin> builtin = KIVLibCalls::builtinOf(*call);
    if (!builtin || builtin->kind != MathBuiltin::Plain || builtin->isDouble ||
        !builtin->function->hasNativeForm ||
        (names != "all" && !is_contained(listed, builtin->function->name)))
      continue;
    const std::string native = ("__native_" + call->getCalledFunction()->getName().ltrim('_')).str();
    call->setCalledFunction(function.getParent()->getOrInsertFunction(native, call->getFunctionType()));
    changed = true;
  }
  return changed;
}

// ---- Pure builtins ----

constexpr StringLiteral kPureBuiltins[] = {
    "__hsail_get_global_id",   "__hsail_get_group_id",   "__hsail_get_local_id", "__hsail_get_local_size",
    "__hsail_get_global_size", "__hsail_get_num_groups", "__hsail_bitalign_b32", "__hsail_bytealign_b32"};

// One instruction, or few. Longer ones a wave is better off to jump over.
constexpr StringLiteral kShortBuiltins[] = {
    "abs_",      "bitalign_", "bitselect_", "bytealign_", "ceil_",  "copysign_", "firstbit_", "floor_",
    "fma_f32",   "ftz_",      "mad24_",     "max_",       "min_",   "mul24_",    "mulhi_s32", "mulhi_u32",
    "ncos_",     "nexp2_",    "nfma_",      "nlog2_",     "nrcp_",  "nrsqrt_",   "nsin_",     "nsqrt_",
    "popcount_", "round_",    "sad",        "sqrt_ftz_",  "trunc_", "unpackcvt_"};

bool isShort(const Function& function) {
  StringRef name = function.getName();
  return function.isDeclaration() && name.consume_front("__hsail_") &&
         any_of(kShortBuiltins, [&](StringRef each) { return name.startswith(each); });
}

bool onlyComputes(const Function& function) {
  const StringRef name = function.getName();
  if (function.isDeclaration() &&
      (is_contained(kPureBuiltins, name) || name.startswith("__hsail_bitselect_")))
    return true;
  return MathBuiltin::parseFunctionName(name) &&
         none_of(function.args(), [](const Argument& each) { return each.getType()->isPointerTy(); });
}

// The largest result.
uint64_t mostOf(const CallInst& call) {
  const StringRef name = call.getCalledFunction()->getName();
  // A launch has 16 bits for each size of its work-groups.
  if (name == "__hsail_get_local_id" || name == "__hsail_get_local_size") return UINT16_MAX;
  if (name == "__hsail_popcount_u32_b32") return 32;
  Type* const word = call.getType();
  if (name != "__hsail_sad_u32_u32" ||
      call.getFunctionType() != FunctionType::get(word, {word, word, word}, false))
    return UINT32_MAX;
  const DataLayout& layout = call.getModule()->getDataLayout();
  const auto mostOfTerm = [&](unsigned i) {  // of |a - b| + c
    return computeKnownBits(call.getArgOperand(i), layout).getMaxValue().getZExtValue();
  };
  return std::max(mostOfTerm(0), mostOfTerm(1)) + mostOfTerm(2);
}

// What is never negative divides by shifts and masks, and what is small needs no mask.
void markSmallResults(Function& builtin) {
  if (!builtin.isDeclaration() || !builtin.getReturnType()->isIntegerTy(32)) return;
  for (User* user : builtin.users())
    if (auto* call = dyn_cast<CallInst>(user); call && call->getCalledFunction() == &builtin)
      if (const uint64_t most = mostOf(*call); most < UINT32_MAX)
        call->setMetadata(LLVMContext::MD_range,
                          MDBuilder(call->getContext()).createRange(APInt(32, 0), APInt(32, most + 1)));
}

// Without `willreturn`, LLVM keeps a call that nobody needs, as it might never end. It would keep loops, too:
// `for (i = l; i < 1; i += get_local_size(0))` only goes on for ever if the size is 0, and then nobody could
// tell where its work-items meet the others.
bool markPureBuiltins(Module& module) {
  for (Function& function : module) {
    if (onlyComputes(function)) {
      for (const Attribute::AttrKind weaker :
           {Attribute::ReadOnly, Attribute::WriteOnly, Attribute::ArgMemOnly, Attribute::InaccessibleMemOnly,
            Attribute::InaccessibleMemOrArgMemOnly})
        function.removeFnAttr(weaker);
      function.setDoesNotAccessMemory();
    }
    // A branch around such a call can become a select.
    if (isShort(function) && function.doesNotAccessMemory()) function.setSpeculatable();
    markSmallResults(function);
    function.setDoesNotThrow();  // nothing on a device does
    if (!function.isDeclaration()) function.setMustProgress();
    if (function.getName().startswith("__") && function.onlyReadsMemory()) function.setWillReturn();
  }
  return true;
}

// ---- KIVIL's builtins ----

bool isSampledRead(StringRef name) {
  constexpr StringLiteral kShapes[] = {"1d", "1d_array", "1d_buffer", "2d", "2d_array", "3d"};
  return name.consume_front("__kivil_image") &&
         (name.consume_back("_read_norm") || name.consume_back("_read_unnorm")) &&
         is_contained(kShapes, name);
}

bool propagateSampler(CallInst& read) {
  auto* load = read.arg_size() > 1 ? dyn_cast<LoadInst>(read.getArgOperand(1)) : nullptr;
  auto* variable = load ? dyn_cast<GlobalVariable>(load->getPointerOperand()) : nullptr;
  if (!variable || variable->getAddressSpace() != kPrivateSpace || !variable->hasInitializer() ||
      !variable->getValueType()->isIntegerTy(32))
    return false;
  load->replaceAllUsesWith(variable->getInitializer());
  return true;
}

bool runPeephole(Function& function) {
  const SmallVector<CallInst*, 16> calls = directCalls(function);
  bool changed = false;
  for (CallInst* call : calls)
    if (isSampledRead(call->getCalledFunction()->getName())) changed |= propagateSampler(*call);
  for (CallInst* call : calls) {
    if (!call->getCalledFunction()->getName().startswith("__kivil_is_constant") || call->arg_empty() ||
        !call->getType()->isIntegerTy())
      continue;
    call->replaceAllUsesWith(ConstantInt::get(call->getType(), isa<Constant>(call->getArgOperand(0))));
    call->eraseFromParent();
    changed = true;
  }
  return changed;
}

}  // namespace

Pass* createKIVSimplifyLibCallsPass(bool unsafeMath) {
  const auto usage = [](AnalysisUsage& usage) {
    usage.addRequired<AAResultsWrapperPass>().setPreservesCFG();
  };
  return makeFunctionPass(PassId::SimplifyLibCalls, usage, [=](Function& function, Pass& pass) {
    AAResults& aliases = pass.getAnalysis<AAResultsWrapperPass>().getAAResults();
    return KIVLibCalls(unsafeMath, KIVLibCalls::Internals::AreIntact, &aliases).foldCalls(function);
  });
}

Pass* createKIVUseNativeCallsPass(const char* names) {
  return makeFunctionPass(PassId::UseNativeCalls, preservesCFG,
                          [list = std::string(names ? names : "")](Function& function) {
                            return useNativeCalls(function, list);
                          });
}

Pass* createKIVPureBuiltinsPass() {
  return makeModulePass(PassId::PureBuiltins, preservesCFG, markPureBuiltins);
}

Pass* createKIVPeepholeOpt() { return makeFunctionPass(PassId::Peephole, preservesCFG, runPeephole); }

}  // namespace llvm
