// A local array of wide elements becomes one array for each piece of an element. That is possible when its
// elements are only ever loaded and stored whole.
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"
#include "llvm_ext/opencl_passes/bank_pieces.h"
#include "llvm_ext/opencl_passes/passes.h"
#include "llvm_ext/support/address_spaces.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

cl::opt<int> Threshold(
    "SRAE-threshold", cl::init(1024), cl::value_desc("bytes"),
    cl::desc("Maximum size of the local array element aggregrates that will be scalar replaced."));
cl::opt<int> BankWidth("bank-width", cl::init(4), cl::value_desc("bytes"), cl::desc("bank width"));
cl::opt<int> HalfWavefront("half-wavefront", cl::init(32), cl::value_desc("work-items"),
                           cl::desc("# of work-items in a half-wavefront"));
cl::opt<bool> Stress("stress-SRAE",
                     cl::desc("Replace the elements of every array for which that is possible"));

struct Limits {
  unsigned bankBytes, halfWavefront, maxElementBytes;
};

std::optional<BankPieces> piecesOfCandidate(const GlobalVariable& array, const Limits& limits) {
  const auto* type = dyn_cast<ArrayType>(array.getValueType());
  if (!type || array.use_empty() || !array.hasLocalLinkage() ||
      !isa<ConstantAggregateZero>(array.getInitializer()))
    return {};
  const DataLayout& layout = array.getParent()->getDataLayout();
  const bool pays = array.getAddressSpace() == kLocalSpace &&
                    layout.getTypeStoreSize(type->getElementType()) <= limits.maxElementBytes &&
                    type->getNumElements() >= limits.halfWavefront &&
                    type->getNumElements() % limits.halfWavefront == 0;
  if (!pays && !Stress) return {};
  return BankPieces::of(type->getElementType(), layout, 8 * limits.bankBytes, Stress);
}

// A kernel's annotation has a list of its local variables, each cast to `i8*`.
struct ListEntry {
  Constant* entry;
  GlobalVariable* list;
};

std::optional<ListEntry> findListEntry(Constant& cast) {
  Constant* entry = &cast;
  while (entry->hasOneUse() && isa<ConstantExpr>(entry->user_back()))
    entry = llvm::cast<Constant>(entry->user_back());
  auto* entries = entry->hasOneUse() ? dyn_cast<ConstantArray>(entry->user_back()) : nullptr;
  auto* list = entries && entries->hasOneUse() ? dyn_cast<GlobalVariable>(entries->user_back()) : nullptr;
  if (!list || !list->hasLocalLinkage() || entry->getType() != Type::getInt8PtrTy(cast.getContext()) ||
      any_of(list->users(), [](User* user) { return !isa<ConstantExpr>(user); }))
    return {};
  return ListEntry{entry, list};
}

class ArraySplitter {
 public:
  ArraySplitter(GlobalVariable& array, BankPieces pieces) : array_(array), pieces_(std::move(pieces)) {}

  bool acceptsUses();
  void rewrite();

 private:
  using Row = SmallVector<Value*, 8>;  // a value for each piece

  bool acceptsUseOfArray(User& user);
  bool acceptsUseOfAddress(Use& use);
  void createArrays();
  void rewriteList(const ListEntry& listed);
  void rewriteAddresses();
  void rewriteAccess(Instruction& access);

  GlobalVariable& array_;
  const BankPieces pieces_;
  SetVector<Instruction*> addresses_;  // of elements, each behind the one that it is derived from
  SmallVector<Instruction*, 16> accesses_;
  std::optional<ListEntry> listed_;
  MapVector<Value*, Row> rows_;
};

bool ArraySplitter::acceptsUseOfArray(User& user) {
  if (auto* cast = dyn_cast<ConstantExpr>(&user)) return !listed_ && (listed_ = findListEntry(*cast));
  auto* address = dyn_cast<GetElementPtrInst>(&user);
  if (!address || address->getNumIndices() != 2 ||
      !PatternMatch::match(address->getOperand(1), PatternMatch::m_Zero()))
    return false;
  addresses_.insert(address);
  return true;
}

bool ArraySplitter::acceptsUseOfAddress(Use& use) {
  auto* user = cast<Instruction>(use.getUser());
  if (isa<LoadInst>(user) ||
      (isa<StoreInst>(user) && use.getOperandNo() == StoreInst::getPointerOperandIndex())) {
    accesses_.push_back(user);
    return !user->isVolatile() && !user->isAtomic();
  }
  addresses_.insert(user);
  return isa<PHINode>(user) ||
         (isa<GetElementPtrInst>(user) && cast<GetElementPtrInst>(user)->getNumIndices() == 1);
}

bool ArraySplitter::acceptsUses() {
  array_.removeDeadConstantUsers();
  if (!all_of(array_.users(), [&](User* user) { return acceptsUseOfArray(*user); })) return false;
  for (size_t i = 0; i < addresses_.size(); ++i)
    if (!all_of(addresses_[i]->uses(), [&](Use& use) { return acceptsUseOfAddress(use); })) return false;
  const auto isAddress = [&](Value* value) { return addresses_.count(dyn_cast<Instruction>(value)); };
  return all_of(addresses_, [&](Instruction* address) {
    return address->getType()->isPointerTy() &&
           (!isa<PHINode>(address) || all_of(address->operand_values(), isAddress));
  });
}

void ArraySplitter::createArrays() {
  Row& arrays = rows_[&array_];
  for (Type* piece : pieces_.types()) {
    Type* type = ArrayType::get(piece, array_.getValueType()->getArrayNumElements());
    arrays.push_back(new GlobalVariable(*array_.getParent(), type, array_.isConstant(), array_.getLinkage(),
                                        Constant::getNullValue(type), array_.getName() + Twine(arrays.size()),
                                        &array_, array_.getThreadLocalMode(), array_.getAddressSpace()));
  }
}

void ArraySplitter::rewriteList(const ListEntry& listed) {
  GlobalVariable& old = *listed.list;
  SmallVector<Constant*, 16> entries;
  for (Value* entry : old.getInitializer()->operand_values()) {
    if (entry != listed.entry)
      entries.push_back(cast<Constant>(entry));
    else
      for (Value* array : rows_[&array_])
        entries.push_back(ConstantExpr::getPointerCast(cast<Constant>(array), entry->getType()));
  }
  auto* type = ArrayType::get(listed.entry->getType(), entries.size());
  auto* list = new GlobalVariable(*old.getParent(), type, old.isConstant(), old.getLinkage(),
                                  ConstantArray::get(type, entries), "", &old, old.getThreadLocalMode(),
                                  old.getAddressSpace());
  list->takeName(&old);
  old.replaceAllUsesWith(ConstantExpr::getBitCast(list, old.getType()));
  old.eraseFromParent();
}

// An index counts elements, so it stays as it is.
void ArraySplitter::rewriteAddresses() {
  for (Instruction* address : addresses_) {
    IRBuilder<> builder(address);
    Row row;
    if (auto* step = dyn_cast<GetElementPtrInst>(address)) {
      const SmallVector<Value*, 2> indices(step->indices());
      for (Value* base : rows_[step->getPointerOperand()])
        row.push_back(builder.CreateGEP(base->getType()->getPointerElementType(), base, indices));
    } else {
      for (Type* piece : pieces_.types())
        row.push_back(
            builder.CreatePHI(piece->getPointerTo(array_.getAddressSpace()), address->getNumOperands()));
    }
    rows_[address] = row;
  }
  for (Instruction* address : addresses_)
    if (auto* phi = dyn_cast<PHINode>(address))
      for (const Use& incoming : phi->incoming_values())
        for (const auto& [piece, value] : zip(rows_[phi], rows_[incoming]))
          cast<PHINode>(piece)->addIncoming(value, phi->getIncomingBlock(incoming));
}

void ArraySplitter::rewriteAccess(Instruction& access) {
  IRBuilder<> builder(&access);
  const Row& addresses = rows_[getLoadStorePointerOperand(&access)];
  if (auto* store = dyn_cast<StoreInst>(&access)) {
    const Row values = pieces_.split(builder, store->getValueOperand());
    for (const auto& [value, address] : zip(values, addresses)) builder.CreateStore(value, address);
  } else {
    Row values;
    for (Value* address : addresses)
      values.push_back(builder.CreateLoad(address->getType()->getPointerElementType(), address));
    access.replaceAllUsesWith(pieces_.join(builder, values));
  }
  access.eraseFromParent();
}

void ArraySplitter::rewrite() {
  createArrays();
  if (listed_) rewriteList(*listed_);
  rewriteAddresses();
  for (Instruction* access : accesses_) rewriteAccess(*access);
  for (Instruction* address : addresses_) address->dropAllReferences();
  for (Instruction* address : addresses_) address->eraseFromParent();
  array_.removeDeadConstantUsers();
  array_.eraseFromParent();
}

bool splitArrays(Module& module, const Limits& limits) {
  constexpr unsigned kWidestBank = 8;
  if (!limits.maxElementBytes || !limits.halfWavefront || !isPowerOf2_32(limits.bankBytes) ||
      limits.bankBytes > kWidestBank)
    return false;
  // A rewrite also replaces a list of variables, but those are no candidates.
  SmallVector<ArraySplitter, 4> candidates;
  for (GlobalVariable& array : module.globals())
    if (const std::optional<BankPieces> pieces = piecesOfCandidate(array, limits))
      candidates.emplace_back(array, *pieces);
  bool changed = false;
  for (ArraySplitter& candidate : reverse(candidates)) {
    if (!candidate.acceptsUses()) continue;
    candidate.rewrite();
    changed = true;
  }
  return changed;
}

}  // namespace

Pass* createKIVScalarReplArrayElemPass(unsigned bankBytes, unsigned halfWavefront, unsigned maxElementBytes) {
  return makeModulePass(PassId::ScalarReplArrayElem, preservesCFG, [=](Module& module) {
    return splitArrays(module, {bankBytes, halfWavefront, maxElementBytes});
  });
}

Pass* createKIVScalarReplArrayElemPass() {
  return createKIVScalarReplArrayElemPass(BankWidth, HalfWavefront, Threshold);
}

}  // namespace llvm
