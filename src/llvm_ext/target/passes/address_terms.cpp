// Separates what a whole wave adds to an index from what each work-item adds. `p[i + n]` becomes `(p +
// n)[i]`, so accesses near each other share their index, and the wave keeps a pointer for each.
#include <map>

#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

using namespace PatternMatch;

struct SharedTerm {
  Value* value;
  bool isSubtracted;
  bool operator==(const SharedTerm& other) const {
    return value == other.value && isSubtracted == other.isSubtracted;
  }
};

struct Address {
  GetElementPtrInst* element;
  const APInt* constant;  // added to the index, or null
  Value* own;             // the work-item's part of the index
  SmallVector<SharedTerm, 2> shared;
};

class AddressTerms {
 public:
  explicit AddressTerms(Function& function)
      : function_(function), dominators_(function), loops_(*dominators_) {}

  bool run() {
    std::vector<Address> addresses;
    for (Instruction& instruction : instructions(function_))
      if (auto* element = dyn_cast<GetElementPtrInst>(&instruction);
          element && loops_->getLoopFor(element->getParent()))
        if (Address address; split(element, &address) && !address.shared.empty())
          addresses.push_back(address);
    bool changed = false;
    for (const Address& address : addresses) changed |= rewrite(address);
    return changed;
  }

 private:
  bool split(GetElementPtrInst* element, Address* address) {
    const unsigned space = element->getPointerAddressSpace();
    if ((space != kGlobal && space != kConstant) || element->getNumIndices() != 1 ||
        element->getType()->isVectorTy() || !isSharedByWave(*element->getPointerOperand()))
      return false;
    Value* index = element->getOperand(1);
    *address = {element, nullptr, nullptr, {}};
    if (Value * rest; match(index, m_Add(m_Value(rest), m_APInt(address->constant)))) index = rest;
    if (!match(index, m_SExt(m_Value(address->own)))) return false;
    for (Value *a, *b;;) {
      if (match(address->own, m_NSWSub(m_Value(a), m_Value(b))) && isSharedByWave(*b))
        address->shared.push_back({b, true});
      else if (match(address->own, m_NSWAdd(m_Value(a), m_Value(b))) &&
               (isSharedByWave(*b) || isSharedByWave(*a)))
        address->shared.push_back({isSharedByWave(*b) ? b : std::exchange(a, b), false});
      else
        break;
      address->own = a;
    }
    return !isSharedByWave(*address->own);
  }

  // Where the wave's part is computed: before the outermost loop that doesn't change it.
  Instruction* findPlace(const Address& address) {
    const auto isKnownBefore = [](const Loop* loop, const Value* value) {
      const auto* instruction = dyn_cast<Instruction>(value);
      return !instruction || !loop->contains(instruction);
    };
    Instruction* place = address.element;
    for (const Loop* loop = loops_->getLoopFor(address.element->getParent()); loop;
         loop = loop->getParentLoop()) {
      if (!loop->getLoopPreheader() || !isKnownBefore(loop, address.element->getPointerOperand()) ||
          !all_of(address.shared, [&](const SharedTerm& term) { return isKnownBefore(loop, term.value); }))
        break;
      place = loop->getLoopPreheader()->getTerminator();
    }
    return place;
  }

  bool rewrite(const Address& address) {
    GetElementPtrInst* element = address.element;
    Instruction* place = findPlace(address);
    if (place == element) return false;
    IRBuilder<> builder(place);
    Type* wide = element->getOperand(1)->getType();
    Value* index = nullptr;
    for (const SharedTerm& term : address.shared) {
      Value* value = builder.CreateSExt(term.value, wide);
      if (term.isSubtracted)
        index = index ? builder.CreateSub(index, value) : builder.CreateNeg(value);
      else
        index = index ? builder.CreateAdd(index, value) : value;
    }
    Value* base = builder.CreateGEP(element->getSourceElementType(), element->getPointerOperand(), index);
    builder.SetInsertPoint(element);
    Value* own = widen(address.own, wide);
    if (address.constant) own = builder.CreateAdd(own, builder.getInt(*address.constant));
    element->replaceAllUsesWith(builder.CreateGEP(element->getSourceElementType(), base, own));
    element->eraseFromParent();
    return true;
  }

  // Once for all its readers.
  Value* widen(Value* own, Type* type) {
    Value*& wide = widened_[own];
    if (wide) return wide;
    auto* instruction = dyn_cast<Instruction>(own);
    Instruction* place = !instruction                ? &*function_.getEntryBlock().getFirstInsertionPt()
                         : isa<PHINode>(instruction) ? &*instruction->getParent()->getFirstInsertionPt()
                                                     : instruction->getNextNode();
    return wide = IRBuilder<>(place).CreateSExt(own, type);
  }

  Function& function_;
  const OwnDominators dominators_;
  const OwnLoops loops_;
  std::map<Value*, Value*> widened_;
};

}  // namespace

bool separateAddressTerms(Function& function, const Settings&) { return AddressTerms(function).run(); }

}  // namespace llvm::HSAIL
