// `count[b[i] & 3]++`: data choose an element of a small private array. Where all other accesses name theirs,
// the index is compared with the number of each element, to read and to write. Then the array can become
// registers, and what is left of `count[k]++` is `count[k] += x == k`.
#include "llvm_ext/llvm_changes/chosen_elements.h"

#include <algorithm>
#include <map>
#include <optional>

#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/target/types.h"

namespace llvm {
namespace {

// Whether work-items may differ in a value. What they share is a faster index into registers.
class ItemSearch {
 public:
  explicit ItemSearch(const LoopInfo& loops) : loops_(loops) {}

  bool dependsOnItem(const Value& value) {
    constexpr unsigned kMostSeen = 64;
    if (const auto* argument = dyn_cast<Argument>(&value)) return !isKernelFunc(*argument->getParent());
    const auto* const inst = dyn_cast<Instruction>(&value);
    if (!inst || seen_.size() == kMostSeen || !seen_.insert(inst).second) return false;
    if (isItemNumber(value)) return true;
    const auto* const phi = dyn_cast<PHINode>(inst);
    return any_of(inst->operands(), [&](const Use& use) { return dependsOnItem(*use); }) ||
           (phi && !loops_.isLoopHeader(phi->getParent()) &&
            any_of(phi->blocks(), [&](const BasicBlock* from) { return isWayChosenByItem(from); }));
  }

 private:
  bool isWayChosenByItem(const BasicBlock* from) {
    constexpr unsigned kLongestWay = 8;  // blocks that nothing reaches may form a circle
    for (unsigned i = 0; i < kLongestWay && from->getSingleSuccessor() && from->getSinglePredecessor(); ++i)
      from = from->getSinglePredecessor();
    const auto* const branch = dyn_cast<BranchInst>(from->getTerminator());
    return branch && branch->isConditional() && dependsOnItem(*branch->getCondition());
  }

  const LoopInfo& loops_;
  SmallPtrSet<const Instruction*, 16> seen_;
};

class Array {
 public:
  explicit Array(AllocaInst& array) : array_(array), type_(array.getAllocatedType()) {
    if (auto* const vector = dyn_cast<FixedVectorType>(type_))
      element_ = vector->getElementType(), count_ = vector->getNumElements();
    else if (auto* const elements = dyn_cast<ArrayType>(type_))
      element_ = elements->getElementType(), count_ = elements->getNumElements();
  }

  // False unless some elements aren't known, few enough, and all accesses are in sight. Tables of constants
  // stay as they are.
  bool findChoices() {
    constexpr uint64_t kMostRead = 16, kMostWritten = 8, kMostSelects = 64, kWord = 4;  // in words
    const DataLayout& layout = array_.getModule()->getDataLayout();
    if (!element_ || !element_->isSingleValueType() || array_.isArrayAllocation()) return false;
    const uint64_t size = layout.getTypeAllocSize(element_);
    // Each byte would take a register and a selection of its own, where memory holds four in a word.
    const bool isPacked = layout.getTypeSizeInBits(element_->getScalarType()) < 8 * kWord;
    if (count_ > kMostRead || isPacked || layout.getTypeSizeInBits(element_) != 8 * size ||
        !visitNamed(array_) || pointers_.empty() || !visitChosen())
      return false;
    const uint64_t words = count_ * divideCeil(size, kWord);
    const bool isWritten = any_of(accesses_, [](auto* each) { return isa<StoreInst>(each); });
    return (isWritten || hasValues_) && words <= (isWritten ? kMostWritten : kMostRead) &&
           words * accesses_.size() <= kMostSelects;
  }

  // Each store selects for all elements. In a loop, memory is soon cheaper, unless they are only written, and
  // the way there tells which one: `for (j = 0; j < 8; j++) if (x < d[j]) { d[j] = x; break; }`.
  bool hasCheapStores(const LoopInfo& loops) const {
    constexpr uint64_t kMostChanged = 4;
    const auto isStoreInLoop = [&](const Instruction* each) {
      return isa<StoreInst>(each) && loops.getLoopFor(each->getParent());
    };
    return count_ <= kMostChanged || none_of(accesses_, isStoreInLoop) || all_of(accesses_, isNamedOnWay);
  }

  bool isChosenByItems(const LoopInfo& loops) const {
    return all_of(pointers_, [&](const Instruction* each) { return ItemSearch(loops).dependsOnItem(*each); });
  }

  // Stores come first, as they look for the load of what they change.
  void choose() {
    auto* const loads = std::stable_partition(accesses_.begin(), accesses_.end(),
                                              [](const Instruction* each) { return isa<StoreInst>(each); });
    for (Instruction* each : make_range(accesses_.begin(), loads)) write(*cast<StoreInst>(each));
    for (Instruction* each : make_range(loads, accesses_.end())) read(*cast<LoadInst>(each));
  }

 private:
  bool isElement(const Value& pointer) const {
    const auto* const address = dyn_cast<GetElementPtrInst>(&pointer);
    return address && address->getPointerOperand() == &array_ && address->getNumIndices() == 2 &&
           match(address->getOperand(1), PatternMatch::m_Zero());
  }

  static bool isNamedOnWay(const Instruction* access) {
    const auto* const store = dyn_cast<StoreInst>(access);
    const Value* const pointer = store ? store->getPointerOperand() : nullptr;
    const auto* const address = dyn_cast_or_null<GetElementPtrInst>(pointer);
    const auto* const phi = dyn_cast_or_null<PHINode>(address ? address->getOperand(2) : pointer);
    return phi && all_of(phi->incoming_values(), [](const Use& use) {
             const auto* const element = dyn_cast<GetElementPtrInst>(use);
             return isa<Constant>(use) || (element && element->hasAllConstantIndices());
           });
  }

  bool isSimple(const Instruction& inst, const Value& pointer) {
    const auto* const store = dyn_cast<StoreInst>(&inst);
    hasValues_ |= store && !isa<Constant>(store->getValueOperand());
    return isSimpleAccess(inst, pointer);
  }

  bool visitNamed(const Instruction& pointer) {
    return all_of(pointer.users(), [&](const User* user) {
      auto* const inst = const_cast<Instruction*>(cast<Instruction>(user));
      const auto* const address = dyn_cast<GetElementPtrInst>(inst);
      if (isa<BitCastInst>(inst) || (address && address->hasAllConstantIndices())) return visitNamed(*inst);
      if (!address && !isa<PHINode>(inst)) return inst->isLifetimeStartOrEnd() || isSimple(*inst, pointer);
      pointers_.insert(inst);
      return true;
    });
  }

  // Pointers to elements that aren't known, and phis of such and others.
  bool visitChosen() {
    for (size_t i = 0; i < pointers_.size(); ++i) {
      const auto* const phi = dyn_cast<PHINode>(pointers_[i]);
      if (phi ? !all_of(phi->incoming_values(), [&](const Use& use) { return isElement(*use); })
              : !isElement(*pointers_[i]))
        return false;
      for (User* user : pointers_[i]->users()) {
        auto* const inst = cast<Instruction>(user);
        if (isa<PHINode>(inst)) {
          pointers_.insert(inst);
          continue;
        }
        const bool isAccess = isa<LoadInst, StoreInst>(inst) && isSimple(*inst, *pointers_[i]);
        if (!isAccess || getLoadStoreType(inst) != element_) return false;
        accesses_.push_back(inst);
      }
    }
    return true;
  }

  // The number of the element, one for each pointer: a phi may have the same one twice. No private array is
  // so large that 32 bits don't tell.
  Value* indexOf(Value& pointer) {
    if (const auto known = indices_.find(&pointer); known != indices_.end()) return known->second;
    Value* index;
    if (auto* const phi = dyn_cast<PHINode>(&pointer)) {
      auto* const choice =
          PHINode::Create(Type::getInt32Ty(phi->getContext()), phi->getNumIncomingValues(), "", phi);
      for (unsigned i = 0; i < phi->getNumIncomingValues(); ++i)
        choice->addIncoming(indexOf(*phi->getIncomingValue(i)), phi->getIncomingBlock(i));
      index = choice;
    } else {
      IRBuilder<> builder(cast<Instruction>(&pointer));
      index = cast<Instruction>(pointer).getOperand(2);
      const auto* const widened = dyn_cast<CastInst>(index);
      index = widened && widened->getSrcTy()->isIntegerTy(32)
                  ? widened->getOperand(0)
                  : builder.CreateSExtOrTrunc(index, builder.getInt32Ty());
    }
    return indices_[&pointer] = index;
  }

  Value* placeOf(IRBuilder<>& builder, uint64_t number) {
    return builder.CreateConstInBoundsGEP2_64(type_, &array_, 0, number);
  }

  void read(LoadInst& load) {
    IRBuilder<> builder(&load);
    Value* const index = indexOf(*load.getPointerOperand());
    Value* chosen = Constant::getNullValue(element_);
    const bool isInside = computeConstantRange(index, /*ForSigned=*/false).getUnsignedMax().ult(count_);
    for (uint64_t i = 0; i < count_; ++i) {
      Value* const value = builder.CreateAlignedLoad(element_, placeOf(builder, i), load.getAlign());
      chosen = i == 0 && isInside
                   ? value
                   : builder.CreateSelect(builder.CreateICmpEQ(index, builder.getInt32(i)), value, chosen);
    }
    load.replaceAllUsesWith(chosen);
    load.eraseFromParent();
  }

  // The load of the element that the store changes, as in `count[x]++`; else null.
  static const LoadInst* changedBy(const StoreInst& store) {
    const auto* const change = dyn_cast<BinaryOperator>(store.getValueOperand());
    if (!change || !change->isCommutative()) return nullptr;
    for (const Value* operand : change->operand_values()) {
      const auto* const load = dyn_cast<LoadInst>(operand);
      if (!load || load->getPointerOperand() != store.getPointerOperand() ||
          load->getParent() != store.getParent())
        continue;
      const Instruction* next = load;
      // In a block that nothing reaches, the load may stand behind the store.
      while (next && next != &store && !next->mayWriteToMemory()) next = next->getNextNode();
      if (next == &store) return load;
    }
    return nullptr;
  }

  void write(StoreInst& store) {
    IRBuilder<> builder(&store);
    Value* const index = indexOf(*store.getPointerOperand());
    const LoadInst* const changed = changedBy(store);
    for (uint64_t i = 0; i < count_; ++i) {
      Value* const place = placeOf(builder, i);
      Value* const old = builder.CreateAlignedLoad(element_, place, store.getAlign());
      Value* value = store.getValueOperand();
      if (changed) {
        Instruction* const change = cast<Instruction>(value)->clone();
        change->replaceUsesOfWith(const_cast<LoadInst*>(changed), old);
        change->dropPoisonGeneratingFlags();
        value = builder.Insert(change);
      }
      value = builder.CreateSelect(builder.CreateICmpEQ(index, builder.getInt32(i)), value, old);
      builder.CreateAlignedStore(value, place, store.getAlign());
    }
    store.eraseFromParent();
  }

  AllocaInst& array_;
  Type* const type_;
  Type* element_ = nullptr;
  uint64_t count_ = 0;
  bool hasValues_ = false;  // that aren't constants
  SmallSetVector<Instruction*, 8> pointers_;
  SmallVector<Instruction*, 8> accesses_;
  // An index may be read from the array itself: it is then followed to what replaces its load.
  std::map<const Value*, WeakTrackingVH> indices_;
};

}  // namespace

bool isSimpleAccess(const Instruction& inst, const Value& pointer) {
  if (const auto* const load = dyn_cast<LoadInst>(&inst)) return load->isSimple();
  if (const auto* const other = dyn_cast<MemIntrinsic>(&inst))
    return !other->isVolatile() && isa<ConstantInt>(other->getLength());
  const auto* const store = dyn_cast<StoreInst>(&inst);
  return store && store->isSimple() && store->getValueOperand() != &pointer;
}

bool isItemNumber(const Value& value) {
  constexpr StringLiteral kQueries[] = {"__hsail_get_global_id", "__hsail_get_local_id",
                                        "__hsail_workitemid_flat"};
  const auto* const call = dyn_cast<CallInst>(&value);
  return call && call->getCalledFunction() && is_contained(kQueries, call->getCalledFunction()->getName());
}

bool chooseElements(Function& function) {
  SmallVector<AllocaInst*, 8> arrays;
  for (Instruction& each : function.getEntryBlock())
    if (auto* const array = dyn_cast<AllocaInst>(&each)) arrays.push_back(array);
  bool changed = false;
  std::optional<OwnDominators> dominators;
  std::optional<OwnLoops> loops;  // choices leave the blocks as they are
  for (AllocaInst* each : arrays) {
    Array array(*each);
    if (!array.findChoices()) continue;
    if (!loops) loops.emplace(*dominators.emplace(function));
    if (!array.hasCheapStores(**loops) || !array.isChosenByItems(**loops)) continue;
    array.choose();
    changed = true;
  }
  return changed;
}

}  // namespace llvm
