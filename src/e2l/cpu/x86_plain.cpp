// The vector builtins of x86 that are plain IR: operations lane by lane, comparisons, shuffles, accesses to
// memory and to single lanes.
#include <llvm/IR/IntrinsicsX86.h>

#include "e2l/cpu/cpu.h"

namespace diz2llvm {
namespace {

using llvm::StringRef;
using llvm::Value;
using Values = llvm::ArrayRef<Value*>;
using Lanes = llvm::SmallVector<int, 16>;
using Predicate = llvm::CmpInst::Predicate;

// ---- What they do, by their names behind "__builtin_ia32_" ----

struct LaneRow {
  llvm::Instruction::BinaryOps operation;
  StringRef names;
};
constexpr LaneRow kLaneOperations[] = {
    {llvm::Instruction::FAdd, "addps addpd"},
    {llvm::Instruction::FSub, "subps subpd"},
    {llvm::Instruction::FMul, "mulps mulpd"},
    {llvm::Instruction::FDiv, "divps divpd"},
    {llvm::Instruction::Add, "paddb128 paddw128 paddd128 paddq128"},
    {llvm::Instruction::Sub, "psubb128 psubw128 psubd128 psubq128"},
    {llvm::Instruction::Mul, "pmullw128 pmulld128"},
    {llvm::Instruction::And, "andps andpd pand128"},
    {llvm::Instruction::Or, "orps orpd por128"},
    {llvm::Instruction::Xor, "xorps xorpd pxor128"},
};

struct PredicateRow {
  StringRef name;  // between "cmp" and the type
  Predicate predicate;
};
constexpr PredicateRow kPredicates[] = {
    {"eq", Predicate::FCMP_OEQ},  {"lt", Predicate::FCMP_OLT},    {"le", Predicate::FCMP_OLE},
    {"gt", Predicate::FCMP_OGT},  {"ge", Predicate::FCMP_OGE},    {"neq", Predicate::FCMP_UNE},
    {"nlt", Predicate::FCMP_UGE}, {"nle", Predicate::FCMP_UGT},   {"ngt", Predicate::FCMP_ULE},
    {"nge", Predicate::FCMP_ULT}, {"unord", Predicate::FCMP_UNO}, {"ord", Predicate::FCMP_ORD},
};

// The second operand's lanes follow the first one's.
struct ShuffleRow {
  StringRef names;
  int lanes[4];
};
constexpr ShuffleRow kShuffles[] = {
    {"movss", {4, 1, 2, 3}},    {"movsd", {2, 1}},
    {"movhlps", {6, 7, 2, 3}},  {"movlhps", {0, 1, 4, 5}},
    {"movddup", {0, 0}},        {"movshdup", {1, 1, 3, 3}},
    {"movsldup", {0, 0, 2, 2}}, {"pswapdsf pswapdsi", {1, 0}},
};

template <class Row, size_t count>
const Row* findNamed(const Row (&rows)[count], StringRef name) {
  const auto* row = llvm::find_if(rows, [&](const Row& each) {
    llvm::SmallVector<StringRef, 4> names;
    each.names.split(names, ' ');
    return llvm::is_contained(names, name);
  });
  return row == std::end(rows) ? nullptr : row;
}

// ---- Helpers ----

int lanesOf(const Value* vector) {
  return static_cast<int>(llvm::cast<llvm::FixedVectorType>(vector->getType())->getNumElements());
}

uint64_t immediateOf(const Value* value) {
  const auto* constant = llvm::dyn_cast<llvm::ConstantInt>(value);
  if (!constant) cannotTranslate("an immediate operand that is not constant");
  return constant->getZExtValue();
}

class PlainX86Builtin {
 public:
  PlainX86Builtin(E2lBuild& builder, StringRef name, Values arguments, llvm::Type* result)
      : builder_(builder), name_(name), arguments_(arguments), result_(result) {}

  // Null for a builtin of another kind.
  Value* translate() {
    Value* value = lanewise();
    if (!value) value = shuffle();
    if (!value) value = memoryAccess();
    if (!value) value = singleLane();
    return value ? value : scalar();
  }

 private:
  Value* operand(size_t i) const { return arguments_[i]; }
  llvm::FixedVectorType* vectorOf(llvm::Type* element, unsigned lanes) const {
    return llvm::FixedVectorType::get(element, lanes);
  }
  Value* asLongs(Value* vector) {
    return builder_.emitReinterpret(vector, vectorOf(builder_.getInt64Ty(), 2));
  }
  Value* asResult(Value* value) { return builder_.emitReinterpret(value, result_); }

  Value* lanewise() {
    if (const LaneRow* row = findNamed(kLaneOperations, name_)) {
      if (!llvm::Instruction::isBitwiseLogicOp(row->operation))
        return builder_.CreateBinOp(row->operation, operand(0), operand(1));
      return asResult(builder_.CreateBinOp(row->operation, asLongs(operand(0)), asLongs(operand(1))));
    }
    if (name_ == "andnps" || name_ == "andnpd" || name_ == "pandn128")
      return asResult(builder_.CreateAnd(builder_.CreateNot(asLongs(operand(0))), asLongs(operand(1))));
    if (name_ == "pmuludq128") {
      const auto lowHalves = [&](Value* vector) { return builder_.CreateAnd(asLongs(vector), UINT32_MAX); };
      return asResult(builder_.CreateMul(lowHalves(operand(0)), lowHalves(operand(1))));
    }
    if (name_ == "pcmpeqq" || name_ == "pcmpgtq")
      return builder_.CreateSExt(name_ == "pcmpeqq" ? builder_.CreateICmpEQ(operand(0), operand(1))
                                                    : builder_.CreateICmpSGT(operand(0), operand(1)),
                                 result_);
    return comparison();
  }

  // A lane of all ones is true. Those of one lane hand on the others.
  Value* comparison() {
    StringRef name = name_;
    if (!name.consume_front("cmp") || name.size() < 2) return nullptr;
    const bool isScalar = name.drop_back().endswith("s");
    const auto* row =
        llvm::find_if(kPredicates, [&](const PredicateRow& each) { return each.name == name.drop_back(2); });
    if (row == std::end(kPredicates)) return nullptr;
    Value* mask = builder_.CreateSExt(builder_.CreateFCmp(row->predicate, operand(0), operand(1)), result_);
    if (!isScalar) return mask;
    return builder_.CreateInsertElement(asResult(operand(0)),
                                        builder_.CreateExtractElement(mask, uint64_t{0}), uint64_t{0});
  }

  // ---- Shuffles ----

  Value* shuffle() {
    if (const ShuffleRow* row = findNamed(kShuffles, name_))
      return shuffled({row->lanes, row->lanes + lanesOf(operand(0))});
    if (name_ == "movq128") return shuffled({0, 2}, llvm::Constant::getNullValue(result_));
    if (name_.startswith("unpck") || (name_.startswith("punpck") && name_.endswith("128")))
      return interleave();
    if (name_ == "palignr" || name_ == "palignr128") return alignBytes();
    if (name_ == "shufpd") {
      const int choice = immediate(2);
      return shuffled({choice & 1, 2 + (choice >> 1 & 1)});
    }
    if (name_ == "shufps") return shuffled({chosen(2, 0), chosen(2, 1), 4 + chosen(2, 2), 4 + chosen(2, 3)});
    if (name_ == "pshufd") return shuffled({chosen(1, 0), chosen(1, 1), chosen(1, 2), chosen(1, 3)});
    if (name_ == "pshuflw" || name_ == "pshufhw") {
      Lanes lanes = {0, 1, 2, 3, 4, 5, 6, 7};
      const int first = name_ == "pshufhw" ? 4 : 0;
      for (int i = 0; i < 4; ++i) lanes[first + i] = first + chosen(1, i);
      return shuffled(lanes);
    }
    return nullptr;
  }

  Value* shuffled(const Lanes& lanes, Value* second = nullptr) {
    if (!second) second = arguments_.size() > 1 ? operand(1) : operand(0);
    if (second->getType() != operand(0)->getType()) second = operand(0);  // an immediate
    return builder_.CreateShuffleVector(operand(0), second, lanes, "shuffle");
  }

  int immediate(size_t i) const { return static_cast<int>(immediateOf(operand(i)) & 255); }
  // One of the immediate's four numbers.
  int chosen(size_t i, int which) const { return immediate(i) >> 2 * which & 3; }

  // Of the lower or of the higher halves.
  Value* interleave() {
    const int count = lanesOf(operand(0));
    const int first = name_.ltrim('p').startswith("unpckh") ? count / 2 : 0;
    Lanes lanes;
    for (int i = first; i < first + count / 2; ++i) lanes.append({i, count + i});
    return shuffled(lanes);
  }

  // The second operand's bytes and then the first one's, from a distance on that counts bits.
  Value* alignBytes() {
    const int count = name_ == "palignr" ? 8 : 16;
    const auto distance = static_cast<int>(std::min<uint64_t>(immediateOf(operand(2)) / 8, 2 * count));
    auto* type = vectorOf(builder_.getInt8Ty(), count);
    Value* bytes[] = {builder_.emitReinterpret(operand(1), type), builder_.emitReinterpret(operand(0), type),
                      llvm::Constant::getNullValue(type), llvm::Constant::getNullValue(type)};
    Lanes lanes;
    for (int i = 0; i < count; ++i) lanes.push_back(distance % count + i);
    Value** low = bytes + distance / count;
    return asResult(builder_.CreateShuffleVector(low[0], low[1], lanes, "shuffle"));
  }

  // ---- Memory ----

  Value* memoryAccess() {
    if (name_ == "loadaps") return load(result_, llvm::Align(16));
    if (name_ == "loadups256" || name_ == "loadupd256" || name_ == "loaddqu256")
      return load(result_, llvm::Align(1));
    if (name_ == "storeaps") return store(operand(1), llvm::Align(16));
    if (name_ == "loadss")
      return builder_.CreateInsertElement(llvm::Constant::getNullValue(result_),
                                          load(builder_.getFloatTy(), llvm::Align(4)), uint64_t{0});
    if (name_ == "storess") return store(firstLane(), llvm::Align(4));
    if (name_ == "loadddup")
      return builder_.CreateVectorSplat(2, load(builder_.getDoubleTy(), llvm::Align(1)), "splat");
    if (name_ == "loadhps" || name_ == "loadlps" || name_ == "loadhpd" || name_ == "loadlpd") {
      Value* half = builder_.CreateAlignedLoad(
          builder_.getInt64Ty(), builder_.emitPointerCast(operand(1), builder_.getInt64Ty()->getPointerTo()),
          llvm::Align(1));
      return asResult(builder_.CreateInsertElement(asLongs(operand(0)), half, uint64_t{name_[4] == 'h'}));
    }
    if (name_.startswith("movnt") && arguments_.size() == 2) {
      const bool isScalar = name_ == "movntss" || name_ == "movntsd";
      llvm::StoreInst* stored = store(isScalar ? firstLane() : operand(1));
      stored->setMetadata(
          llvm::LLVMContext::MD_nontemporal,
          llvm::MDNode::get(builder_.getContext(), llvm::ConstantAsMetadata::get(builder_.getInt32(1))));
      return stored;
    }
    return nullptr;
  }

  Value* firstLane() { return builder_.CreateExtractElement(operand(1), uint64_t{0}); }
  Value* load(llvm::Type* type, llvm::Align alignment) {
    return builder_.CreateAlignedLoad(type, builder_.emitPointerCast(operand(0), type->getPointerTo()),
                                      alignment);
  }
  llvm::StoreInst* store(Value* value, llvm::MaybeAlign alignment = {}) {
    return builder_.CreateAlignedStore(
        value, builder_.emitPointerCast(operand(0), value->getType()->getPointerTo()), alignment);
  }

  // ---- Single lanes ----

  Value* singleLane() {
    if (name_ == "pextrw" || name_.startswith("vec_ext_")) {
      Value* lane = builder_.CreateExtractElement(operand(0), laneNumber(operand(1)));
      return lane->getType()->isIntegerTy() ? builder_.CreateZExt(lane, result_) : lane;
    }
    if (name_ == "pinsrw" || name_.startswith("vec_set_"))
      return builder_.CreateInsertElement(operand(0), asLane(operand(1)), laneNumber(operand(2)));
    if (!name_.startswith("vec_init_")) return nullptr;
    Value* vector = llvm::UndefValue::get(result_);
    for (size_t i = 0; i < arguments_.size(); ++i)
      vector = builder_.CreateInsertElement(vector, asLane(operand(i)), i);
    return vector;
  }

  // The chip looks at as many bits as it needs.
  Value* laneNumber(Value* number) { return builder_.CreateAnd(number, lanesOf(operand(0)) - 1); }
  Value* asLane(Value* value) {
    llvm::Type* type = result_->getScalarType();
    return type->isIntegerTy() ? builder_.CreateZExtOrTrunc(value, type) : value;
  }

  // ---- Scalars ----

  Value* scalar() {
    if (name_ == "bsrsi" || name_ == "bsrdi") {  // of 0, any number
      Value* zeros = builder_.CreateBinaryIntrinsic(llvm::Intrinsic::ctlz, operand(0), builder_.getTrue());
      return builder_.CreateXor(zeros, result_->getIntegerBitWidth() - 1);
    }
    if ((name_.startswith("rol") || name_.startswith("ror")) && name_.size() == 5) {
      Value* value = builder_.CreateZExtOrTrunc(operand(0), result_);
      return builder_.CreateIntrinsic(name_[2] == 'l' ? llvm::Intrinsic::fshl : llvm::Intrinsic::fshr,
                                      result_,
                                      {value, value, builder_.CreateZExtOrTrunc(operand(1), result_)});
    }
    if (name_ != "rdtscp") return nullptr;
    Value* both = builder_.CreateIntrinsic(llvm::Intrinsic::x86_rdtscp, {}, {});
    store(builder_.CreateExtractValue(both, 1));
    return builder_.CreateExtractValue(both, 0);
  }

  E2lBuild& builder_;
  const StringRef name_;
  const Values arguments_;
  llvm::Type* const result_;
};

}  // namespace

Value* transPlainX86Builtin(E2lBuild& builder, StringRef name, Values arguments, llvm::Type* result) {
  return PlainX86Builtin(builder, name, arguments, result).translate();
}

}  // namespace diz2llvm
