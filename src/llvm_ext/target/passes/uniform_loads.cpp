// Tells what is the same for many work-items. Where that is a load's address, one scalar load can serve a
// wave.
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Analysis/DivergenceAnalysis.h"
#include "llvm/Analysis/SyncDependenceAnalysis.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/target/intrinsics.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

using namespace Brig;

// The intrinsics that tell work-items apart, with the number of work-items for which each gives the same.
constexpr std::pair<const char*, BrigWidth> kIdWidths[] = {
    {"__hsail_get_global_id", BRIG_WIDTH_1},         {"__hsail_get_local_id", BRIG_WIDTH_1},
    {"__hsail_workitemid_flat", BRIG_WIDTH_1},       {"get_lane_id", BRIG_WIDTH_1},
    {"__hsail_get_dynwave_id", BRIG_WIDTH_1},        {"__hsail_get_group_id", BRIG_WIDTH_WAVESIZE},
    {"__hsail_get_local_size", BRIG_WIDTH_WAVESIZE}, {"__hsail_get_cu", BRIG_WIDTH_WAVESIZE}};

BrigWidth widthOfMemory(const LoadInst& load) {
  const unsigned space = load.getPointerAddressSpace();
  if (!load.isSimple()) return BRIG_WIDTH_1;
  return space == kGlobal || space == kConstant ? BRIG_WIDTH_ALL
         : space == kGroup                      ? BRIG_WIDTH_WAVESIZE
                                                : BRIG_WIDTH_1;
}

// For how many work-items the instruction gives the same when its operands are the same.
BrigWidth ownWidth(const Instruction& instruction) {
  // LLVM takes a phi of one value and undef for that value. Work-items that never set it have another.
  if (const auto* phi = dyn_cast<PHINode>(&instruction))
    return phi->hasConstantOrUndefValue() && !phi->hasConstantValue() ? BRIG_WIDTH_1 : BRIG_WIDTH_ALL;
  if (const auto* load = dyn_cast<LoadInst>(&instruction)) return widthOfMemory(*load);
  const auto* call = dyn_cast<CallInst>(&instruction);
  if (!call) return BRIG_WIDTH_ALL;
  const Function* const callee = call->getCalledFunction();
  if (!callee || !callee->isDeclaration() || !callee->doesNotAccessMemory()) return BRIG_WIDTH_1;
  if (const Intrinsic* intrinsic = findIntrinsic(*callee))
    for (const auto& [name, width] : kIdWidths)
      if (intrinsic->builtinName == name) return width;
  return BRIG_WIDTH_ALL;
}

// A scalar load ignores the lowest two bits of its address.
bool mayBeWide(const LoadInst& load, const Settings& settings) {
  return load.getAlign() >= 4 && (load.getPointerAddressSpace() == kConstant || settings.uniformNonConstant);
}

// What isn't the same for all work-items, though its operands are.
using Sources = std::vector<std::pair<const Instruction*, BrigWidth>>;

// Returns whether there are any.
bool markLoads(ArrayRef<LoadInst*> loads, DivergenceAnalysisImpl&& analysis, const Sources& sources,
               BrigWidth width) {
  const Function& function = *loads.front()->getFunction();
  if (!isKernelFunc(function))
    for (const Argument& argument : function.args()) analysis.markDivergent(argument);
  for (const auto& [source, ownWidth] : sources)
    if (ownWidth < width) analysis.markDivergent(*source);
  analysis.compute();

  LLVMContext& context = function.getContext();
  MDNode* mark =
      MDNode::get(context, ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(context), width)));
  bool found = false;
  for (LoadInst* load : loads) {
    if (analysis.isDivergent(*load) || analysis.isDivergentUse(load->getOperandUse(0))) continue;
    load->setMetadata(kWidthMetadata, mark);
    found = true;
  }
  return found;
}

}  // namespace

bool isSharedByWave(const Value& value, unsigned depth) {
  constexpr unsigned kDeepest = 6;
  if (isa<Constant>(value)) return true;
  if (const auto* argument = dyn_cast<Argument>(&value)) return isKernelFunc(*argument->getParent());
  return depth <= kDeepest && isa<BinaryOperator, CastInst, CallInst>(value) &&
         ownWidth(cast<Instruction>(value)) >= BRIG_WIDTH_WAVESIZE &&
         all_of(cast<Instruction>(value).operands(),
                [&](const Use& use) { return isSharedByWave(*use, depth + 1); });
}

// Behind this step no load may move to where its work-items are others, or in other iterations. LLVM's passes
// on machine instructions keep to that by what the target tells them: `shouldSink`, and that control flow has
// to stay structured. They hoist only loads that could stand there from the start, and leave those of calls'
// results where they are, as they have no memory operand.
bool markUniformLoads(Function& function, const Settings& settings) {
  std::vector<LoadInst*> loads;
  Sources sources;
  for (Instruction& instruction : instructions(function)) {
    if (const BrigWidth width = ownWidth(instruction); width != BRIG_WIDTH_ALL)
      sources.emplace_back(&instruction, width);
    if (auto* load = dyn_cast<LoadInst>(&instruction); load && mayBeWide(*load, settings))
      loads.push_back(load);
  }
  if (loads.empty()) return false;

  const OwnDominators dominators(function);
  const OwnLoops loops(*dominators);
  ReversePostOrderTraversal<const Function*> order(&function);
  if (containsIrreducibleCFG<const BasicBlock*>(order, *loops)) return false;
  const OwnPostDominators postDominators(function);
  SyncDependenceAnalysis joins(*dominators, *postDominators, *loops);
  const auto mark = [&](BrigWidth width) {
    return markLoads(loads, {function, nullptr, *dominators, *loops, joins, /*IsLCSSAForm=*/false}, sources,
                     width);
  };
  // What is the same for all is so for a wave, and the other way round if nothing is the same for a wave
  // only.
  const bool differ =
      any_of(sources, [](const auto& source) { return source.second == BRIG_WIDTH_WAVESIZE; });
  bool changed = differ && mark(BRIG_WIDTH_WAVESIZE);
  if (changed || !differ) changed |= mark(BRIG_WIDTH_ALL);
  return changed;
}

}  // namespace llvm::HSAIL
