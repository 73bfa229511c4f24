// Loops of a work-item's own that only index arrays count bytes instead of elements. An index has 32 bits and
// an address 64, so each iteration would widen and shift the index.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/support/latch_test.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

using namespace PatternMatch;

class ByteCounter : LatchTest {
 public:
  using LatchTest::LatchTest;

  // Whether nothing but addresses and the loop's end wants the counter.
  bool find() {
    const bool testsNext = count == next;
    if (!test || !test->hasOneUse() || !(testsNext || count == counter) || !loop.isLoopInvariant(bound) ||
        next->getOpcode() != Instruction::Add || !counter->getType()->isIntegerTy(32) ||
        !counter->hasNUses(testsNext ? 2 : 3) || !next->hasNUses(testsNext ? 2 : 1) || isSharedByWave(*start))
      return false;
    for (User* user : counter->users())
      if (user != next && user != test) wide_ = dyn_cast<CastInst>(user);
    if (!wide_ || !wide_->getType()->isIntegerTy(64)) return false;
    // To a test without a sign, a number below 0 is larger than all others. Extended by its sign it still is,
    // and so are its bytes.
    const bool isExact = isa<SExtInst>(wide_)
                             ? next->hasNoSignedWrap() && (testsNext || !test->isUnsigned())
                             : isa<ZExtInst>(wide_) && next->hasNoUnsignedWrap() && !test->isSigned();
    return isExact && all_of(wide_->users(), [this](User* user) { return takeElement(*user); }) &&
           !elements_.empty();
  }

  void replaceCounter() {
    BasicBlock *const preheader = loop.getLoopPreheader(), *const latch = loop.getLoopLatch();
    IRBuilder<> before(preheader->getTerminator()), end(latch->getTerminator());
    PHINode* const bytes = PHINode::Create(before.getInt64Ty(), 2, "", counter);
    Value *const bytesOfStep = inBytes(before, step), *const nextBytes = end.CreateAdd(bytes, bytesOfStep);
    bytes->addIncoming(inBytes(before, start), preheader);
    bytes->addIncoming(nextBytes, latch);
    for (GetElementPtrInst* element : elements_) {
      IRBuilder<> builder(element);
      Value* const base = builder.CreateBitCast(element->getPointerOperand(),
                                                builder.getInt8PtrTy(element->getPointerAddressSpace()));
      element->replaceAllUsesWith(
          builder.CreateBitCast(builder.CreateGEP(builder.getInt8Ty(), base, bytes), element->getType()));
      element->eraseFromParent();
    }
    // Bytes never wrap around, so a test of the old count can take the next one, a step further.
    bound = inBytes(before, bound);
    if (count == counter) bound = before.CreateAdd(bound, bytesOfStep);
    count = nextBytes;
    replace();
    wide_->eraseFromParent();
    RecursivelyDeleteDeadPHINode(counter);
  }

 private:
  static constexpr uint64_t kLargestElement = 1 << 16;

  bool takeElement(User& user) {
    auto* const element = dyn_cast<GetElementPtrInst>(&user);
    if (!element || !loop.contains(element) || element->getNumIndices() != 1 ||
        element->getType()->isVectorTy() || !loop.isLoopInvariant(element->getPointerOperand()) ||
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

  CastInst* wide_ = nullptr;
  SmallVector<GetElementPtrInst*, 4> elements_;
  uint64_t size_ = 0;  // of an element
};

}  // namespace

bool countBytes(Function& function, const Settings&) {
  const OwnDominators dominators(function);
  const OwnLoops loops(*dominators);
  bool changed = false;
  for (const Loop* loop : loops->getLoopsInPreorder())
    if (ByteCounter counter(*loop); counter.find()) {
      counter.replaceCounter();
      changed = true;
    }
  return changed;
}

}  // namespace llvm::HSAIL
