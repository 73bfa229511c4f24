// The table of math functions, and the grammar of their names.
#include "llvm_ext/libcalls/math_names.h"

#include "llvm/ADT/Twine.h"
#include "llvm/Support/MathExtras.h"

namespace llvm {
namespace {

using numbers::e, numbers::pi;

constexpr SpecialValue kOdd[] = {{0, 0}, {-0.0, -0.0}};
constexpr SpecialValue kEven[] = {{0, 1}, {-0.0, 1}};
constexpr SpecialValue kAcos[] = {{0, pi / 2}, {-0.0, pi / 2}, {1, 0}, {-1, pi}};
constexpr SpecialValue kAcosh[] = {{1, 0}};
constexpr SpecialValue kAcospi[] = {{0, 0.5}, {-0.0, 0.5}, {1, 0}, {-1, 1}};
constexpr SpecialValue kAsin[] = {{0, 0}, {-0.0, -0.0}, {1, pi / 2}, {-1, -pi / 2}};
constexpr SpecialValue kAsinpi[] = {{0, 0}, {-0.0, -0.0}, {1, 0.5}, {-1, -0.5}};
constexpr SpecialValue kAtan[] = {{0, 0}, {-0.0, -0.0}, {1, pi / 4}, {-1, -pi / 4}};
constexpr SpecialValue kAtanpi[] = {{0, 0}, {-0.0, -0.0}, {1, 0.25}, {-1, -0.25}};
constexpr SpecialValue kCbrt[] = {{0, 0}, {-0.0, -0.0}, {1, 1}, {-1, -1}};
constexpr SpecialValue kExp[] = {{0, 1}, {-0.0, 1}, {1, e}};
constexpr SpecialValue kExp2[] = {{0, 1}, {-0.0, 1}, {1, 2}};
constexpr SpecialValue kExp10[] = {{0, 1}, {-0.0, 1}, {1, 10}};
constexpr SpecialValue kLog[] = {{1, 0}, {e, 1}};
constexpr SpecialValue kLog2[] = {{1, 0}, {2, 1}};
constexpr SpecialValue kLog10[] = {{1, 0}, {10, 1}};
constexpr SpecialValue kRsqrt[] = {{1, 1}, {2, 1 / numbers::sqrt2}};
constexpr SpecialValue kSqrt[] = {{0, 0}, {1, 1}, {2, numbers::sqrt2}};
constexpr SpecialValue kTgamma[] = {{1, 1}, {2, 1}, {3, 2}, {4, 6}};

constexpr bool kNative = true, kNoNative = false;

const MathFunction kFunctions[] = {
    {"acos", 1, kNoNative, kAcos},
    {"acosh", 1, kNoNative, kAcosh},
    {"acospi", 1, kNoNative, kAcospi},
    {"asin", 1, kNoNative, kAsin},
    {"asinh", 1, kNoNative, kOdd},
    {"asinpi", 1, kNoNative, kAsinpi},
    {"atan", 1, kNoNative, kAtan},
    {"atanh", 1, kNoNative, kOdd},
    {"atanpi", 1, kNoNative, kAtanpi},
    {"cbrt", 1, kNoNative, kCbrt},
    {"cos", 1, kNative, kEven, MathRule::SinCos},
    {"cosh", 1, kNoNative, kEven},
    {"cospi", 1, kNoNative, kEven},
    {"degrees", 1, kNoNative, {}},
    {"erfc", 1, kNoNative, kEven},
    {"erf", 1, kNoNative, kOdd},
    {"exp", 1, kNative, kExp, MathRule::Exp, numbers::log2e},
    {"exp2", 1, kNative, kExp2, MathRule::Exp},
    {"exp10", 1, kNative, kExp10, MathRule::Exp, numbers::ln10 / numbers::ln2},
    {"expm1", 1, kNoNative, kOdd},
    {"log", 1, kNative, kLog, MathRule::Log, numbers::ln2},
    {"log2", 1, kNative, kLog2, MathRule::Log},
    {"log10", 1, kNative, kLog10, MathRule::Log, numbers::ln2 / numbers::ln10},
    {"radians", 1, kNoNative, {}},
    {"rsqrt", 1, kNative, kRsqrt},
    {"sin", 1, kNative, kOdd, MathRule::SinCos},
    {"sinh", 1, kNoNative, kOdd},
    {"sinpi", 1, kNoNative, kOdd},
    {"sqrt", 1, kNative, kSqrt, MathRule::Sqrt},
    {"tan", 1, kNative, kOdd},
    {"tanh", 1, kNoNative, kOdd},
    {"tanpi", 1, kNoNative, kOdd},
    {"ncos", 1, kNoNative, kEven},
    {"nexp2", 1, kNoNative, kExp2},
    {"nlog2", 1, kNoNative, kLog2},
    {"nrsqrt", 1, kNoNative, kRsqrt},
    {"nsin", 1, kNoNative, kOdd},
    {"nsqrt", 1, kNoNative, kSqrt},
    {"tgamma", 1, kNoNative, kTgamma},
    {"recip", 1, kNative, {}, MathRule::Recip},
    {"divide", 2, kNative, {}, MathRule::Divide},
    {"fmod", 2, kNoNative, {}, MathRule::Fmod},
    {"remainder", 2, kNoNative, {}, MathRule::Remainder},
    {"pow", 2, kNoNative, {}, MathRule::Pow},
    {"powr", 2, kNative, {}, MathRule::Powr},
    {"pown", 2, kNoNative, {}, MathRule::Pown},
    {"rootn", 2, kNoNative, {}, MathRule::Rootn},
    {"fma", 3, kNoNative, {}, MathRule::Fma},
    {"mad", 3, kNoNative, {}, MathRule::Fma},
    {"nfma", 3, kNoNative, {}},
};

constexpr StringLiteral kPrefixes[] = {"__", "__native_", "__half_", "__hsail_"};  // by MathBuiltin::Kind

bool parseType(StringRef suffix, MathBuiltin& builtin) {
  if (suffix.find_first_of("lgp") == 0) suffix = suffix.drop_front();
  builtin.isDouble = suffix.consume_back("f64");
  if (!builtin.isDouble && !suffix.consume_back("f32")) return false;
  builtin.width = 1;
  constexpr StringLiteral kWidths[] = {"2", "3", "4", "8", "16"};
  return suffix.empty() || (is_contained(kWidths, suffix) && !suffix.getAsInteger(10, builtin.width));
}

}  // namespace

std::optional<MathBuiltin> MathBuiltin::parseFunctionName(StringRef name) {
  constexpr size_t kMaxLength = 64;
  if (name.size() > kMaxLength || !name.startswith(kPrefixes[Plain])) return {};
  MathBuiltin builtin{};
  for (const Kind kind : {Native, Half, Hsail})
    if (name.startswith(kPrefixes[kind])) builtin.kind = kind;

  // The type of a later argument may follow that of the first.
  const auto [base, types] = name.drop_front(kPrefixes[builtin.kind].size()).split('_');
  const auto [type, tail] = types.split('_');
  if (tail.contains('_') || !parseType(type, builtin)) return {};
  builtin.function =
      find_if(kFunctions, [&, base = base](const MathFunction& row) { return row.name == base; });
  if (builtin.function == std::end(kFunctions)) return {};
  return builtin;
}

std::string MathBuiltin::getFunctionName(StringRef other) const {
  return (kPrefixes[kind == Hsail ? Plain : kind] + other + "_" + (width > 1 ? Twine(width) : Twine()) +
          (isDouble ? "f64" : "f32"))
      .str();
}

}  // namespace llvm
