// Loops of a work-item's own that only index arrays count bytes instead of elements. An index has 32 bits and
// an address 64, so each iteration would widen and shift the index.
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

using namespace PatternMatch;

class ByteCounter {
 public:
  ByteCounter(const Loop& loop, PHINode& phi)
      : loop_(loop), phi_(phi), before_(*loop.getLoopPreheader()), end_(*loop.getLoopLatch()) {}

  // Whether nothing but addresses and the loop's end wants the counter.
  bool find() {
    next_ = dyn_cast<BinaryOperator>(phi_.getIncomingValueForBlock(&end_));
    test_ = loop_.getLatchCmpInst();
    testsNext_ = test_ && test_->getOperand(0) == next_;
    if (!phi_.getType()->isIntegerTy(32) || !next_ || !phi_.hasNUses(testsNext_ ? 2 : 3) ||
        !next_->hasNUses(testsNext_ ? 2 : 1) || !match(next_, m_c_Add(m_Specific(&phi_), m_Value(step_))) ||
        !loop_.isLoopInvariant(step_) || !test_ || !test_->hasOneUse() ||
        !(testsNext_ || test_->getOperand(0) == &phi_) || !loop_.isLoopInvariant(test_->getOperand(1)) ||
        isSharedByWave(*phi_.getIncomingValueForBlock(&before_)))
      return false;
    for (User* user : phi_.users())
      if (user != next_ && user != test_) wide_ = dyn_cast<CastInst>(user);
    if (!wide_ || !wide_->getType()->isIntegerTy(64)) return false;
    const bool isExact = isa<SExtInst>(wide_)   ? next_->hasNoSignedWrap() && !test_->isUnsigned()
                         : isa<ZExtInst>(wide_) ? next_->hasNoUnsignedWrap() && !test_->isSigned()
                                                : false;
    return isExact && all_of(wide_->users(), [this](User* user) { return takeElement(*user); }) &&
           !elements_.empty();
  }

  void replace() {
    IRBuilder<> before(before_.getTerminator()), end(end_.getTerminator());
    PHINode* const bytes = PHINode::Create(before.getInt64Ty(), 2, "", &phi_);
    Value* const step = inBytes(before, step_);
    Value* const next = end.CreateAdd(bytes, step);
    bytes->addIncoming(inBytes(before, phi_.getIncomingValueForBlock(&before_)), &before_);
    bytes->addIncoming(next, &end_);
    for (GetElementPtrInst* element : elements_) {
      IRBuilder<> builder(element);
      Value* const base = builder.CreateBitCast(element->getPointerOperand(),
                                                builder.getInt8PtrTy(element->getPointerAddressSpace()));
      element->replaceAllUsesWith(
          builder.CreateBitCast(builder.CreateGEP(builder.getInt8Ty(), base, bytes), element->getType()));
      element->eraseFromParent();
    }
    // Bytes never wrap around, so a test of the old count can take the next one, a step further.
    Value* bound = inBytes(before, test_->getOperand(1));
    if (!testsNext_) bound = before.CreateAdd(bound, step);
    test_->replaceAllUsesWith(end.CreateICmp(test_->getPredicate(), next, bound));
    test_->eraseFromParent();
    wide_->eraseFromParent();
    RecursivelyDeleteDeadPHINode(&phi_);
  }

 private:
  static constexpr uint64_t kLargestElement = 1 << 16;

  bool takeElement(User& user) {
    auto* const element = dyn_cast<GetElementPtrInst>(&user);
    if (!element || !loop_.contains(element) || element->getNumIndices() != 1 ||
        element->getType()->isVectorTy() || !loop_.isLoopInvariant(element->getPointerOperand()) ||
        !isOneOf(element->getPointerAddressSpace(), unsigned{kGlobal}, unsigned{kConstant}))
      return false;
    const uint64_t size =
        element->getModule()->getDataLayout().getTypeAllocSize(element->getSourceElementType());
    if (size == 0 || size > kLargestElement || (size_ != 0 && size != size_)) return false;
    size_ = size;
    elements_.push_back(element);
    return true;
  }

  Value* inBytes(IRBuilder<>& builder, Value* count) {
    return builder.CreateMul(builder.CreateCast(wide_->getOpcode(), count, builder.getInt64Ty()),
                             builder.getInt64(size_));
  }

  const Loop& loop_;
  PHINode& phi_;
  BasicBlock &before_, &end_;
  BinaryOperator* next_ = nullptr;
  Value* step_ = nullptr;
  ICmpInst* test_ = nullptr;
  bool testsNext_ = false;
  CastInst* wide_ = nullptr;
  SmallVector<GetElementPtrInst*, 4> elements_;
  uint64_t size_ = 0;  // of an element
};

}  // namespace

bool countBytes(Function& function, const Settings&) {
  const DominatorTree dominators(function);
  const LoopInfo loops(dominators);
  bool changed = false;
  for (const Loop* loop : loops.getLoopsInPreorder()) {
    if (!loop->getLoopPreheader() || !loop->getLoopLatch()) continue;
    for (PHINode& phi : loop->getHeader()->phis())
      if (ByteCounter counter(*loop, phi); counter.find()) {
        counter.replace();
        changed = true;
        break;  // the loop's end has one counter
      }
  }
  return changed;
}

}  // namespace llvm::HSAIL
