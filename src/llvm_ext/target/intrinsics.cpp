// Finds intrinsics by their names. A family of intrinsics.def is spelt out when a name first comes near it:
// all of them would take as long as a small compile.
#include "llvm_ext/target/intrinsics.h"

#include <array>
#include <atomic>
#include <deque>
#include <mutex>

#include "llvm/ADT/StringMap.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/IR/Intrinsics.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/types.h"

namespace llvm {
namespace HSAIL {
namespace {

// Ids start at the count of LLVM's own intrinsics, so the two ranges can't overlap, and 0 stays
// free for lookupName to return for an unknown name.
constexpr unsigned kFirstId = llvm::Intrinsic::num_intrinsics;
// A family owns a block of this many ids, full or not, so its ids are fixed before it is spelt
// out. Member 5 of the family at position 2 has the id kFirstId + 2053, from which getIntrinsic
// gets back 2 and 5.
constexpr unsigned kIdsOfFamily = 1024;
constexpr StringLiteral kPrefix = "llvm.HSAIL.";

// The columns are the same for a family's patterns and for a set's members: a member's text in one
// column replaces the set in that column of the pattern.
enum Column { kBuiltinName, kName, kMnemonic, kTypes, kColumns };
using Spellings = std::array<const char*, kColumns>;
using Texts = std::array<std::string, kColumns>;

// clang-format off
#define WORD(word) Spellings{word, word, word, word}
#define TYPE(name, mnemonic, type) Spellings{name, name, mnemonic, type}
#define SHAPE(name, types) Spellings{name, name, name, types}
// clang-format on

Slot parseSlot(StringRef word) {
  // A leading digit is the count of registers: "4f32" gives 4 and F32, while "f32" leaves 0, one
  // value that may be an immediate. The word must not be empty, as its first letter is read at
  // once.
  Slot slot;
  if (word.front() >= '1' && word.front() <= '4') {
    slot.registers = word.front() - '0';
    word = word.drop_front();
  }
  slot.kind = StringSwitch<Slot::Kind>(word)
                  .Case("i1", Slot::I1)
                  .Case("i32", Slot::I32)
                  .Case("i64", Slot::I64)
                  .Case("f32", Slot::F32)
                  .Case("f64", Slot::F64)
                  .Case("address", Slot::Address)
                  .Case("image", Slot::Image)
                  .Case("sampler", Slot::SamplerHandle)
                  .Case("immediate", Slot::Immediate)
                  .Case("unused", Slot::Unused)
                  .Default(Slot::None);
  return slot;
}

using Sets = StringMap<std::vector<Spellings>>;

// One row of patterns with the intrinsics it stands for. Once they are spelt out, the vector and
// the map no longer change, so pointers to members stay valid and can be read without the lock.
class Family {
 public:
  Family(const Spellings& patterns, Treatment treatment, unsigned firstId, const Sets& sets)
      : patterns_(patterns),
        builtinStem_(stemOf(patterns[kBuiltinName])),
        stem_(stemOf(patterns[kName])),
        treatment_(treatment),
        firstId_(firstId),
        sets_(sets) {}

  const std::vector<Intrinsic>& members() {
    // This load pairs with the release store below: a thread that sees true also sees the finished
    // members and indexes. Other threads wait at the lock and test again.
    if (isSpelt_.load(std::memory_order_acquire)) return members_;
    const std::lock_guard lock(spelling_);
    if (isSpelt_) return members_;  // meanwhile, by another thread
    members_.clear();               // memory may have ended before
    indexes_.clear();
    spellOut({patterns_[kBuiltinName], patterns_[kName], patterns_[kMnemonic], patterns_[kTypes]});
    isSpelt_.store(true, std::memory_order_release);
    return members_;
  }

  // `rest` is the name without its prefix.
  const Intrinsic* find(StringRef name, StringRef rest) {
    // If the prefix was taken off, `rest` is the shorter one and is compared with the stem of the
    // second name, otherwise with that of the builtin name.
    const StringRef stem = rest.size() < name.size() ? stem_ : builtinStem_;
    // Many stems begin alike, so the last letter tells more than the first.
    if (!stem.empty() && (rest.size() < stem.size() || rest[stem.size() - 1] != stem.back())) return nullptr;
    if (!rest.startswith(stem)) return nullptr;
    // This has to come before the lookup, because it fills the map. The map holds whole names,
    // prefix included, so it is asked for `name` and not for `rest`.
    const std::vector<Intrinsic>& all = members();
    const auto found = indexes_.find(name);
    return found == indexes_.end() ? nullptr : &all[found->second];
  }

 private:
  // What the names of all members begin with.
  static StringRef stemOf(StringRef pattern) { return pattern.split('{').first; }

  // Replaces the first set of the builtin name by each of its members.
  void spellOut(const Texts& texts) {
    // Each level of the recursion settles one set, and a text without a set left is added. Two
    // sets of 3 and 2 members thus give 6 intrinsics. The builtin name alone steers this, so a set
    // used in another column must stand in it too.
    const StringRef builtinName = texts[kBuiltinName];
    const size_t open = builtinName.find('{');
    if (open == StringRef::npos) return add(texts);
    const StringRef set = builtinName.slice(open, builtinName.find('}') + 1);
    // The keys of the sets keep their braces, as `set` does here. The set must have been defined,
    // since the result of the lookup is used unchecked.
    for (const Spellings& member : sets_.find(set)->second) {
      Texts spelt = texts;
      // All places of the set, in all columns, get the same member, which keeps names, mnemonic
      // and types in step. A member's text must not contain the set itself, or the inner loop
      // would not end.
      for (unsigned column = 0; column < kColumns; ++column)
        for (size_t at; (at = StringRef(spelt[column]).find(set)) != StringRef::npos;)
          spelt[column].replace(at, set.size(), member[column]);
      spellOut(spelt);
    }
  }

  void add(const Texts& texts) {
    const unsigned index = members_.size();
    // A larger index would run into the ids of the next family.
    assert(index < kIdsOfFamily);
    // The first word is the result, the others are operands: "f32 f32 2i32" returns a float and
    // has two operands, made of three values. Exactly one space parts the words, since an empty
    // one can't be parsed.
    SmallVector<StringRef, 6> types;
    StringRef(texts[kTypes]).split(types, ' ');
    Intrinsic intrinsic{texts[kBuiltinName],
                        kPrefix.str() + texts[kName],
                        texts[kMnemonic],
                        parseSlot(types[0]),
                        {},
                        treatment_,
                        firstId_ + index};
    for (const StringRef type : drop_begin(types)) intrinsic.operands.push_back(parseSlot(type));
    // Both names lead to the same member. The index was taken before the push, so it is the place
    // where the member lands.
    indexes_[intrinsic.builtinName] = indexes_[intrinsic.name] = index;
    members_.push_back(std::move(intrinsic));
  }

  const Spellings patterns_;
  const StringRef builtinStem_, stem_;
  const Treatment treatment_;
  const unsigned firstId_;
  const Sets& sets_;
  std::mutex spelling_;
  std::atomic<bool> isSpelt_ = false;
  std::vector<Intrinsic> members_;
  StringMap<unsigned> indexes_;
};

class Vocabulary {
 public:
  Vocabulary() {
#define SET(name, ...) sets_["{" name "}"] = {__VA_ARGS__};
#define FAMILY(builtinName, name, mnemonic, types, treatment) \
  add({builtinName, name, mnemonic, types}, Treatment::treatment);
#include "llvm_ext/target/intrinsics.def"
  }

  const Intrinsic* find(StringRef name) {
    StringRef rest = name;
    rest.consume_front(kPrefix);
    for (Family& family : families)
      if (const Intrinsic* found = family.find(name, rest)) return found;
    return nullptr;
  }

  // A deque builds its elements in place and doesn't move them as it grows, which a family with
  // its mutex and atomic couldn't bear. The order matters: getIntrinsic finds a family by its
  // position.
  std::deque<Family> families;

 private:
  void add(const Spellings& patterns, Treatment treatment) {
    // The size is read before the family is added, so it is the position the family will get: the
    // first starts at kFirstId, the second at kFirstId + 1024.
    families.emplace_back(patterns, treatment, kFirstId + families.size() * kIdsOfFamily, sets_);
  }

  Sets sets_;
};

Vocabulary& vocabulary() {
  static Vocabulary words;
  return words;
}

// The name of an intrinsic that takes operands may be followed by their types.
const Intrinsic* findWithSuffixes(StringRef name) {
  // Drops one suffix at a time: "llvm.HSAIL.x.i32.i64" is tried as "llvm.HSAIL.x.i32", then as
  // "llvm.HSAIL.x". The name must begin with the prefix, whose dots bring the loop to its end;
  // without a dot, rsplit would return the same name forever.
  for (name = name.rsplit('.').first; name.size() > kPrefix.size(); name = name.rsplit('.').first)
    if (const Intrinsic* found = vocabulary().find(name)) return found->operands.empty() ? nullptr : found;
  return nullptr;
}

Type* typeOf(Slot::Kind kind, LLVMContext& context) {
  switch (kind) {
    case Slot::None:
      return Type::getVoidTy(context);
    case Slot::I1:
      return Type::getInt1Ty(context);
    case Slot::I64:
      return Type::getInt64Ty(context);
    case Slot::F32:
      return Type::getFloatTy(context);
    case Slot::F64:
      return Type::getDoubleTy(context);
    case Slot::Address:
    case Slot::Image:
      return Type::getInt8PtrTy(context, kGlobal);
    default:
      return Type::getInt32Ty(context);
  }
}

bool fitsOperand(Slot::Kind kind, Type* type) {
  // A pointer is judged by the kind alone, whatever its address space. A sampler may be a pointer
  // or, by the line below, an i32.
  if (type->isPointerTy()) return kind == Slot::Address || kind == Slot::Image || kind == Slot::SamplerHandle;
  return type == typeOf(kind, type->getContext());
}

// A result of several registers may be declared as a vector or as a struct: "4f32" fits both <4 x
// float> and a struct of four floats. Without a count, only the plain type fits.
bool fitsResult(const Intrinsic& intrinsic, Type* type) {
  if (intrinsic.treatment == Treatment::AtomicStore && type->isVoidTy()) return true;
  Type* const element = typeOf(intrinsic.result.kind, type->getContext());
  const unsigned count = intrinsic.result.registers;
  if (count == 0) return type == element;
  if (type->isVectorTy()) return type == FixedVectorType::get(element, count);
  return type->isStructTy() && type->getStructNumElements() == count &&
         all_of(type->subtypes(), [&](Type* member) { return member == element; });
}

}  // namespace

bool Intrinsic::isOrdered() const {
  return isOneOf(treatment, Treatment::Ordered, Treatment::Barrier, Treatment::Atomic,
                 Treatment::AtomicStore);
}

Slot::Kind Intrinsic::kindOfArgument(unsigned argumentNo) const {
  // Skips whole operands until the argument falls into one. With operands of 1, 2 and 1 values,
  // argument 2 becomes 1 after the first and lies in the second. Past the last operand the answer
  // is None, on which fits() relies.
  for (const Slot& operand : operands) {
    if (argumentNo < operand.valueCount()) return operand.kind;
    argumentNo -= operand.valueCount();
  }
  return Slot::None;
}

Brig::BrigSegment Intrinsic::segment() const {
  return StringRef(mnemonic).contains("_group_") ? Brig::BRIG_SEGMENT_GROUP : Brig::BRIG_SEGMENT_GLOBAL;
}

FunctionType* Intrinsic::getType(LLVMContext& context) const {
  SmallVector<Type*, 8> parameters;
  for (const Slot& operand : operands) parameters.append(operand.valueCount(), typeOf(operand.kind, context));
  Type* returned = typeOf(result.kind, context);
  // Any count of registers, even 1, makes the result a struct; fits() takes a vector as well.
  if (result.registers)
    returned = StructType::get(context, SmallVector<Type*, 4>(result.registers, returned));
  return FunctionType::get(returned, parameters, false);
}

bool Intrinsic::fits(const FunctionType& type) const {
  const unsigned count = type.getNumParams();
  for (unsigned i = 0; i < count; ++i)
    if (!fitsOperand(kindOfArgument(i), type.getParamType(i))) return false;
  // None at `count` proves that no operand lacks its argument. Surplus arguments have failed in
  // the loop already, as no parameter has the type that None stands for.
  return kindOfArgument(count) == Slot::None && !type.isVarArg() && fitsResult(*this, type.getReturnType());
}

std::vector<Intrinsic> allIntrinsics() {
  std::vector<Intrinsic> all;
  for (Family& family : vocabulary().families) append_range(all, family.members());
  return all;
}

const Intrinsic& getIntrinsic(unsigned id) {
  // Undoes the numbering of Vocabulary::add and Family::add. The id must be one that they gave
  // out, as nothing checks it here.
  const unsigned number = id - kFirstId;
  return vocabulary().families[number / kIdsOfFamily].members()[number % kIdsOfFamily];
}

const Intrinsic* findIntrinsic(StringRef name) {
  if (const Intrinsic* found = vocabulary().find(name)) return found;
  // "__atom_x" is looked up as "__atomic_x", and suffixes are not tried for it.
  if (name.consume_front("__atom_")) return vocabulary().find("__atomic_" + name.str());
  return name.startswith(kPrefix) ? findWithSuffixes(name) : nullptr;
}

const Intrinsic* findIntrinsic(const Function& function) {
  const bool isOfLLVM = function.getIntrinsicID() != llvm::Intrinsic::not_intrinsic;
  return function.isDeclaration() && !isOfLLVM ? findIntrinsic(function.getName()) : nullptr;
}

Function* declareIntrinsic(Module& module, StringRef builtinName) {
  // The name must be known, because the result is used without a test for null.
  const Intrinsic& intrinsic = *findIntrinsic(builtinName);
  FunctionType* type = intrinsic.getType(module.getContext());
  Function* known = module.getFunction(intrinsic.name);
  // LLVM keeps one object for each function type in a context, so comparing the pointers compares
  // the types.
  if (known && known->getFunctionType() == type) return known;
  // A name that is taken gets a suffix, with which it still names the intrinsic.
  return Function::Create(type, Function::ExternalLinkage, intrinsic.name, module);
}

}  // namespace HSAIL

unsigned HSAILIntrinsicInfo::lookupName(const char* name, unsigned length) const {
  const HSAIL::Intrinsic* intrinsic = HSAIL::findIntrinsic(StringRef(name, length));
  return intrinsic ? intrinsic->id : 0;
}

}  // namespace llvm
