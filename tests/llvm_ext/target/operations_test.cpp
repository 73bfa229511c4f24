// Operations of LLVM IR, on corner values, as device code. LLVM's constant folder tells what they must give.
#include <cmath>
#include <random>

#include "kernels.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"

namespace target_test {
namespace {

using namespace llvm;
using Operations = std::vector<std::string>;

// An operation computes %r of type $T from %a, %b and %c, element by element. $B is the type of truth values
// and $S a suffix for intrinsics; $[type] has as many elements as $T, and $(n) is n in each. Lines end with
// ";".
std::string binary(const std::string& name) { return "%r = " + name + " $T %a, %b"; }
// For fshl on <3 x i32> this spells "@llvm.fshl.v3i32". The call stays on one line, from which
// withDeclarations derives the declaration.
std::string intrinsic(const std::string& name, const std::string& operands) {
  return "%r = call $T @llvm." + name + ".$S(" + operands + ")";
}
// %r is %c where the comparison holds and %a where it doesn't, so the truth value shows in a
// result of type $T.
std::string choice(const std::string& comparison) {
  return "%x = " + comparison + " $T %a, %b; %r = select $B %x, $T %c, $T %a";
}
// The way back is needed because the table stores and compares only results of type $T. On i32,
// trunc to i8 and sext turn 0x80 into 0xffffff80.
std::string roundTrip(const std::string& there, const std::string& type, const std::string& back) {
  return "%x = " + there + " $T %a to $[" + type + "]; %r = " + back + " $[" + type + "] %x to $T";
}

// No wanted results stand here: evaluate() folds the same text. Cases whose result LLVM leaves
// undefined, such as a shift by the width or more, are skipped there, so plain shifts may take any
// corner as distance.
Operations integerOperations(unsigned bits) {
  // Two of these choose bits: ((a ^ b) & c) ^ b and (~c & b) | (c & a) both take the bits of %a
  // where %c is set and those of %b elsewhere.
  Operations all = {"%x = freeze $T %a; %r = add $T %x, %c",
                    "%x = mul $T %a, %b; %r = add $T %x, %c",
                    "%r = sub $T $(0), %a",
                    "%x = xor $T %a, %b; %y = and $T %x, %c; %r = xor $T %y, %b",
                    "%x = xor $T %c, $(-1); %y = and $T %x, %b; %z = and $T %c, %a; %r = or $T %y, %z",
                    intrinsic("abs", "$T %a, i1 false"),
                    intrinsic("ctlz", "$T %a, i1 false"),
                    intrinsic("cttz", "$T %a, i1 false"),
                    intrinsic("ctpop", "$T %a"),
                    intrinsic("bitreverse", "$T %a")};
  for (const char* name : {"add", "sub", "mul", "and", "or", "xor", "shl", "lshr", "ashr"})
    all.push_back(binary(name));
  for (const char* name : {"eq", "ne", "ult", "ule", "ugt", "uge", "slt", "sle", "sgt", "sge"})
    all.push_back(choice(std::string("icmp ") + name));
  for (const char* name : {"smin", "smax", "umin", "umax", "sadd.sat", "uadd.sat", "ssub.sat", "usub.sat"})
    all.push_back(intrinsic(name, "$T %a, $T %b"));
  // Overflow replaces the wrapped value by %c, so both members of the returned pair reach the
  // result.
  for (const std::string name : {"sadd", "uadd", "ssub", "usub", "smul", "umul"})
    all.push_back("%x = call {$T, $B} @llvm." + name +
                  ".with.overflow.$S($T %a, $T %b); %y = extractvalue {$T, $B} %x, 0;"
                  "%z = extractvalue {$T, $B} %x, 1; %r = select $B %z, $T %c, $T %y");
  // LLVM has bswap only for widths that are multiples of 16, so i1, i8, i33 and i65 go without.
  if (bits % 16 == 0) all.push_back(intrinsic("bswap", "$T %a"));
  // For 0x00ccbbaa the shifts give 0x0000ccbb and 0xccbbaa00, and the low half of their `or` is
  // 0xeebb. A swap of the two low bytes would give 0xaabb.
  if (bits > 16)  // no swap of bytes, as the third one comes in
    for (const std::string both :
         {"%x = lshr $T %a, $(8); %y = shl $T %a, $(8)", "%x = ashr $T %a, $(8); %y = shl $T %a, $(8)",
          "%x = lshr $T %a, $(8); %y = mul $T %a, $(256)"})
      all.push_back(both + "; %z = or $T %y, %x; %r = and $T $(65535), %z");
  // Funnel shifts take their distance modulo the width, so every corner is a valid distance. With
  // %a twice they are rotations. Of the widths tested below, only 65 is left out.
  if (isPowerOf2_32(bits) || bits < 64) {
    for (const char* operands :
         {"$T %a, $T %b, $T %c", "$T %a, $T %a, $T %c", "$T %a, $T %a, $T $(8)", "$T %a, $T %b, $T $(5)"})
      for (const char* name : {"fshl", "fshr"}) all.push_back(intrinsic(name, operands));
  }
  // i1 has to stay out: sext needs a wider target, and constants like 15 don't fit into one bit.
  if (bits > 1) {
    all.push_back("%x = lshr $T %a, $(3); %r = and $T %x, $(15)");
    all.push_back("%x = icmp slt $T %a, %b; %r = sext $B %x to $T");
    // The mask keeps each distance below the width, so no case is undefined: it is 31 for i32 and
    // for i33, 63 for i65.
    for (const char* name : {"shl", "lshr", "ashr"})
      all.push_back("%x = and $T %b, $(" + std::to_string(PowerOf2Floor(bits) - 1) + "); %r = " + name +
                    " $T %a, %x");
  }
  if (bits == 64) {  // distances that cross a word, reach it and leave it behind
    for (const std::string distance : {"9", "32", "45"}) {
      all.push_back(intrinsic("fshl", "$T %a, $T %b, $T $(" + distance + ")"));
      all.push_back(intrinsic("fshr", "$T %b, $T %b, $T $(" + distance + ")"));
      // After a shift by 9 the truncated half holds 23 bits of the low word and 9 of the high one.
      // After a shift by 45 only 19 bits of the high word are left.
      all.push_back("%x = lshr $T %a, $(" + distance +
                    "); %y = trunc $T %x to $[i32]; %r = zext $[i32] %y to $T");
    }
  }
  // trunc must make the type narrower, so i8 goes through i1 only, and i1 gets no round trip at
  // all.
  for (const unsigned narrower : {1, 8, 16, 32})
    for (const char* back : {"sext", "zext"})
      if (narrower < bits) all.push_back(roundTrip("trunc", "i" + std::to_string(narrower), back));
  if (bits > 64) return all;

  // Division by zero is undefined behaviour, so a zero divisor becomes 1. The smallest value
  // divided by -1 overflows; the folder gives poison for it, and the case isn't compared.
  for (const std::string name : {"udiv", "urem", "sdiv", "srem"}) {
    all.push_back("%x = icmp eq $T %b, $(0); %y = select $B %x, $T $(1), $T %b; %r = " + name + " $T %a, %y");
    if (bits > 1) all.push_back("%r = " + name + " $T %a, $(7)");
    if (bits > 1) all.push_back("%r = " + name + " $T %a, $(-100)");
  }
  // The largest i32 becomes 2147483648.0 as a float, which fptosi can't bring back. Such cases
  // fold to poison and are skipped.
  for (const char* real : {"float", "double"}) {
    all.push_back(roundTrip("sitofp", real, "fptosi"));
    all.push_back(roundTrip("uitofp", real, "fptoui"));
  }
  return all;
}

Operations floatOperations(unsigned bits) {
  // Multiplying by 2.0 is exact, so fmuladd gives the same bits whether it is fused or not. The
  // two selects look like minimum and maximum, but with a NaN the first takes %b and the second
  // %a.
  Operations all = {"%r = fneg $T %a", intrinsic("fma", "$T %a, $T %b, $T %c"),
                    intrinsic("fmuladd", "$T %a, $T $(2.0), $T $(1.0)"),
                    "%x = fcmp olt $T %a, %b; %r = select $B %x, $T %a, $T %b",
                    "%x = fcmp ugt $T %a, %b; %r = select $B %x, $T %a, $T %b"};
  for (const char* name : {"fadd", "fsub", "fmul", "fdiv"}) all.push_back(binary(name));
  // With a NaN operand the comparisons that start with "o" are false and those that start with "u"
  // are true, so the NaN corners tell the two kinds apart.
  for (const char* name :
       {"oeq", "one", "olt", "ole", "ogt", "oge", "ord", "uno", "ueq", "une", "ult", "ule", "ugt", "uge"})
    all.push_back(choice(std::string("fcmp ") + name));
  for (const char* name :
       {"fabs", "sqrt", "floor", "ceil", "trunc", "rint", "nearbyint", "round", "roundeven"})
    all.push_back(intrinsic(name, "$T %a"));
  for (const char* name : {"copysign", "minnum", "maxnum", "minimum", "maximum"})
    all.push_back(intrinsic(name, "$T %a, $T %b"));
  // 100.75 comes back as 100.0 from each of these. 65504.0 doesn't fit into i8: the plain casts
  // leave that undefined and the case is skipped, while the saturating one must give 127.
  for (const std::string integer : {"i8", "i32", "i64"}) {
    all.push_back(roundTrip("fptosi", integer, "sitofp"));
    all.push_back(roundTrip("fptoui", integer, "uitofp"));
    all.push_back("%x = call $[" + integer + "] @llvm.fptosi.sat." + integer + ".$S($T %a); %r = sitofp $[" +
                  integer + "] %x to $T");
  }
  if (bits > 16) all.push_back(roundTrip("fptrunc", "half", "fpext"));
  if (bits > 32) all.push_back(roundTrip("fptrunc", "float", "fpext"));
  return all;
}

// Spells one type and the operations on it in IR. {"i32", 32, 3} is <3 x i32> with the suffix
// v3i32; {"half", 16, 0} is half with the suffix f16, which is why the suffix is built from the
// bits and not from the element's name.
struct Shape {
  std::string element;
  unsigned bits;
  unsigned count;  // 0: a scalar

  bool isFloat() const { return element[0] != 'i'; }
  std::string of(const std::string& type) const {
    return count ? "<" + std::to_string(count) + " x " + type + ">" : type;
  }
  std::string suffix() const {
    return (count ? "v" + std::to_string(count) : "") + (isFloat() ? "f" : "i") + std::to_string(bits);
  }

  // A vector constant repeats the type at each element: "5" becomes "<i32 5, i32 5, i32 5>" for <3
  // x i32>, and stays "5" for a scalar.
  std::string splat(const std::string& number) const {
    std::string elements;
    for (unsigned i = 0; i < count; ++i) elements += (i ? ", " : "") + element + " " + number;
    return count ? "<" + elements + ">" : number;
  }
  // Its values get the number behind their names.
  std::string spell(std::string text, size_t number) const {
    // Each replacement removes its mark and brings in no new one, so searching from the start
    // again comes to an end.
    for (size_t at; (at = text.find("$[")) != std::string::npos;)
      text.replace(at, text.find(']', at) - at + 1, of(text.substr(at + 2, text.find(']', at) - at - 2)));
    for (size_t at; (at = text.find("$(")) != std::string::npos;)
      text.replace(at, text.find(')', at) - at + 1, splat(text.substr(at + 2, text.find(')', at) - at - 2)));
    std::replace(text.begin(), text.end(), ';', '\n');
    // Names from r on belong to the operation and get the number: with 7, %x becomes %x7, while
    // the inputs %a, %b and %c stay. The number goes right behind the first letter, so only names
    // of one letter work here.
    for (size_t at = 0; (at = text.find('%', at)) != std::string::npos; at += 2)
      if (text[at + 1] >= 'r') text.insert(at + 2, std::to_string(number));
    return substitute(text, {{"T", of(element)}, {"B", of("i1")}, {"S", suffix()}}) + "\n";
  }
};

std::vector<Constant*> cornersOf(Type* type) {
  std::vector<Constant*> corners;
  if (type->isFloatingPointTy()) {
    // Several of these sit where rounding easily goes wrong: in float, 0.49999997 + 0.5 gives 1.0,
    // though the value itself must round to 0, and 2.5 tells round (3) from roundeven (2). In half
    // the large ones become infinite.
    for (const double value : {0.0,
                               0.5,
                               1.0,
                               1.5,
                               2.5,
                               0.49999997,
                               3.0,
                               100.75,
                               65504.0,
                               8388609.0,
                               0x1p31,
                               0x1p32,
                               0x1.8p40,
                               0x1p62,
                               0x1.fp63,
                               0x1p97,
                               0x1p127,
                               1e-3,
                               double{INFINITY},
                               double{NAN}})
      for (const double sign : {1, -1}) corners.push_back(ConstantFP::get(type, sign * value));
    return corners;
  }
  // Eight values and their complements make 16 corners; ~value turns 0 into -1 and the largest
  // signed value into the smallest. Narrow types see some of them twice, which only repeats a
  // case.
  const unsigned bits = type->getIntegerBitWidth();
  const uint64_t mixed[] = {0x9e3779b97f4a7c15, 0x0123456789abcdef};
  for (const APInt& value :
       {APInt(bits, 0), APInt(bits, 1), APInt(bits, 7), APInt(bits, bits - 1), APInt(bits, 0x80000000),
        APInt(bits, 0x100000000), APInt::getSignedMaxValue(bits), APInt(128, mixed).zextOrTrunc(bits)})
    for (const APInt& either : {value, ~value}) corners.push_back(ConstantInt::get(type, either));
  return corners;
}

// The value of a function of one block. Null where the folder doesn't tell one.
Constant* evaluate(Function& function, ArrayRef<Constant*> arguments) {
  const DataLayout& layout = function.getParent()->getDataLayout();
  DenseMap<Value*, Constant*> known;
  for (Argument& argument : function.args()) known[&argument] = arguments[argument.getArgNo()];
  for (Instruction& instruction : function.front()) {
    SmallVector<Constant*, 4> operands;
    // The callee of a call is an operand too, and being a Constant it needs no entry in known.
    for (Value* operand : instruction.operands())
      operands.push_back(isa<Constant>(operand) ? cast<Constant>(operand) : known[operand]);
    // An earlier instruction that didn't fold left a null in known, so nothing that uses it can be
    // told either.
    if (is_contained(operands, nullptr)) break;
    // Poison is an UndefValue as well, so this covers both: where any result would be right there
    // is nothing to compare.
    if (isa<ReturnInst>(instruction)) return isa<UndefValue>(operands[0]) ? nullptr : operands[0];
    // Passing the operand of a freeze on is right because the operations freeze only %a, which is
    // a defined corner.
    known[&instruction] =
        isa<CmpInst>(instruction)
            ? ConstantExpr::getCompare(cast<CmpInst>(instruction).getPredicate(), operands[0], operands[1])
        : isa<FreezeInst>(instruction) ? operands[0]
                                       : ConstantFoldInstOperands(&instruction, operands, layout);
  }
  return nullptr;
}

// Floats give their bit pattern, by which 0.0 and -0.0 differ.
APInt bitsOf(const Constant* value) {
  return isa<ConstantFP>(value) ? cast<ConstantFP>(value)->getValueAPF().bitcastToAPInt()
                                : cast<ConstantInt>(value)->getValue();
}

// Floats flush their denormals, and their quotients and roots may be a little off.
bool agrees(const APInt& got, const Constant* wanted, const std::string& operation) {
  const auto* real = dyn_cast<ConstantFP>(wanted);
  if (!real) return got == bitsOf(wanted);
  const APFloat value(real->getValueAPF().getSemantics(), got);
  const auto has = [&](const char* word) { return operation.find(word) != std::string::npos; };
  if (real->isNaN()) return value.isNaN();
  // minnum and maxnum may give either zero for 0.0 and -0.0. In the operation's text their names
  // are followed by a dot, so "num." finds just these two. For other operations the sign of a
  // wanted zero counts.
  if (real->getValueAPF().isDenormal() || (real->isZero() && has("num.")))
    return value.isZero() || got == bitsOf(wanted);
  // Neighbouring floats differ by 1 in their bits, so quotients and roots may be two steps off:
  // where 0x3f800000 is wanted, 0x3f800002 agrees and 0x3f800003 doesn't. Doubles and other
  // operations must match exactly.
  return (got - bitsOf(wanted)).abs().ule(got.getBitWidth() < 64 && (has("fdiv") || has("sqrt")) ? 2 : 0);
}

// Tests all operations of one shape in a single kernel. Each work-item owns a row of slots: three
// inputs, then one result per operation. kernelText() writes the kernel that loads the inputs and
// stores the results. check() takes the program compiled from that text, fills the inputs, runs
// it, and compares each lane with what evaluate() folds from a scalar function of the same
// operation.
class Table {
 public:
  explicit Table(Shape shape)
      : shape_(std::move(shape)),
        operations_(shape_.isFloat() ? floatOperations(shape_.bits) : integerOperations(shape_.bits)) {}

  std::string kernelText() const {
    std::string body = "%first = mul i32 %id, " + std::to_string(slotsPerItem() * kSlotBytes) + "\n";
    // Appends the lines that compute the address and returns the operand, so it has to run before
    // the load or store itself is appended. Slot 2 gets the offset 64. $T stays in the text until
    // the last substitution.
    const auto address = [&](size_t slot) {
      body += substitute(
          "%o$n = add i32 %first, $offset\n%p$n = getelementptr i8, i8 addrspace(1)* %slots, i32 %o$n\n"
          "%q$n = bitcast i8 addrspace(1)* %p$n to $T addrspace(1)*\n",
          {{"n", std::to_string(slot)}, {"offset", std::to_string(slot * kSlotBytes)}});
      return "$T addrspace(1)* %q" + std::to_string(slot) + "\n";
    };
    for (size_t i = 0; i < kInputs; ++i) {
      const std::string place = address(i);
      body += std::string("%") + "abc"[i] + " = load $T, " + place;
    }
    for (size_t i = 0; i < operations_.size(); ++i) {
      const std::string place = address(kInputs + i);
      body += shape_.spell(operations_[i], i) + "store $T %r" + std::to_string(i) + ", " + place;
    }
    return kernel("i8 addrspace(1)* %slots", substitute(body, {{"T", shape_.of(shape_.element)}}));
  }

  void check(wave::Executable&& program) {
    const OwnedContext context = createContext();
    const std::unique_ptr<Module> references = scalarFunctions(*context);
    // The first function is f0, whose return type is the element type of the shape.
    const std::vector<Constant*> corners = cornersOf(references->begin()->getReturnType());
    const unsigned lanes = std::max(shape_.count, 1u), items = kCases / lanes;
    memory_.assign(items * slotsPerItem() * kSlotBytes / sizeof(uint64_t), 0);
    std::vector<std::array<Constant*, kInputs>> cases(items * lanes);
    // The seed depends on the shape alone, so every build gets the same cases.
    std::minstd_rand random(shape_.bits + shape_.count);
    for (size_t n = 0; n < cases.size(); ++n) {
      for (size_t i = 0; i < kInputs; ++i) {
        // %a runs through the corners in turn. %b equals %a during the first round, so equal
        // operands surely occur, and is random afterwards; %c is random throughout.
        cases[n][i] = corners[(i == 0 ? n : i == 1 && n < corners.size() ? n : random()) % corners.size()];
        // Cases fill the lanes first: with three lanes, case 7 is lane 1 of work-item 2.
        put(n / lanes, i, n % lanes, bitsOf(cases[n][i]));
      }
    }
    program.run("k", {{items}, {64}}, {memory_});

    for (size_t i = 0; i < operations_.size(); ++i) {
      Function& reference = *references->getFunction("f" + std::to_string(i));
      size_t compared = 0;
      for (size_t n = 0; n < cases.size(); ++n) {
        const Constant* wanted = evaluate(reference, cases[n]);
        if (!wanted) continue;
        ++compared;
        const APInt got = get(n / lanes, kInputs + i, n % lanes);
        if (agrees(got, wanted, operations_[i])) continue;
        const auto hex = [](const APInt& bits) { return toString(bits, 16, false); };
        ADD_FAILURE() << shape_.suffix() << ": " << operations_[i] << " of " << hex(bitsOf(cases[n][0]))
                      << ", " << hex(bitsOf(cases[n][1])) << ", " << hex(bitsOf(cases[n][2])) << " gives "
                      << hex(got) << ", not " << hex(bitsOf(wanted));
        // Ends this operation at its first wrong case; the next operations are still compared.
        break;
      }
      // An operation for which no case folds would otherwise pass without a single comparison.
      EXPECT_GT(compared, 0u) << shape_.suffix() << ": " << operations_[i];
    }
  }

 private:
  // 192 divides by 1, 2, 3 and 4 lanes, so each shape gets all cases, and it exceeds the 40
  // corners of floats and the 16 of integers, so each corner serves as %a. A slot has to hold the
  // widest shape; i128 and <4 x float> take 16 bytes.
  static constexpr size_t kInputs = 3, kSlotBytes = 32, kSlotWords = kSlotBytes / sizeof(uint64_t),
                          kCases = 192;

  size_t slotsPerItem() const { return kInputs + operations_.size(); }
  uint64_t* slotAt(size_t item, size_t slot) { return &memory_[(item * slotsPerItem() + slot) * kSlotWords]; }
  // Lanes lie side by side without gaps: lane 2 of <3 x i32> is bits 64 to 95 of the slot, and
  // lane 3 of <4 x i1> is bit 3.
  APInt get(size_t item, size_t slot, unsigned lane) {
    return APInt(8 * kSlotBytes, {slotAt(item, slot), kSlotWords})
        .extractBits(shape_.bits, lane * shape_.bits);
  }
  // Reads the whole slot and writes it back, so the lanes put there before are kept.
  void put(size_t item, size_t slot, unsigned lane, const APInt& value) {
    APInt whole(8 * kSlotBytes, {slotAt(item, slot), kSlotWords});
    whole.insertBits(value, lane * shape_.bits);
    for (size_t i = 0; i < kSlotWords; ++i) slotAt(item, slot)[i] = whole.extractBitsAsZExtValue(64, 64 * i);
  }

  // The module lives in the given context, which must outlive it. A count of 0 makes each function
  // scalar, whatever the shape. The ";" behind the brace and before the ret become line ends, as
  // withDeclarations looks at one call per line.
  std::unique_ptr<Module> scalarFunctions(LLVMContext& context) const {
    const Shape scalar{shape_.element, shape_.bits, 0};
    std::string text, log;
    for (size_t i = 0; i < operations_.size(); ++i)
      text += scalar.spell(
          "define $T @f" + std::to_string(i) + "($T %a, $T %b, $T %c) {;" + operations_[i] + ";ret $T %r;}",
          i);
    auto module = readModule(withDeclarations(text), context, log);
    if (!module) throw std::runtime_error(log);
    return module;
  }

  // operations_ is initialised from shape_, so shape_ has to be declared before it.
  Shape shape_;
  Operations operations_;
  std::vector<uint64_t> memory_;
};

// Each test below runs once for each build of everyBuild() and compiles a new kernel for each of
// its shapes.
class Operation : public EveryBuild {
 protected:
  void check(std::initializer_list<Shape> shapes) {
    for (const Shape& shape : shapes) {
      SCOPED_TRACE(shape.suffix());
      Table table(shape);
      table.check(compile(table.kernelText()));
    }
  }
};
INSTANTIATE_TEST_SUITE_P(, Operation, testing::ValuesIn(everyBuild()), target_test::nameOf);

TEST_P(Operation, OnIntegers) { check({{"i8", 8, 0}, {"i16", 16, 0}, {"i32", 32, 0}, {"i64", 64, 0}}); }
// i33 and i65 reach just one bit into a further 32-bit word, where carries and signs are easily
// lost.
TEST_P(Operation, OnOddIntegers) { check({{"i1", 1, 0}, {"i33", 33, 0}, {"i65", 65, 0}, {"i128", 128, 0}}); }
TEST_P(Operation, OnFloats) { check({{"half", 16, 0}, {"float", 32, 0}, {"double", 64, 0}}); }
// <4 x i1> packs its lanes into half a byte, and <3 x i32> fills only 12 bytes of its slot.
TEST_P(Operation, OnVectorsOfIntegers) { check({{"i1", 1, 4}, {"i16", 16, 2}, {"i32", 32, 3}}); }
TEST_P(Operation, OnVectorsOfFloats) { check({{"half", 16, 3}, {"float", 32, 4}, {"double", 64, 2}}); }

}  // namespace
}  // namespace target_test
