// Reads the names of conversions, and replaces those that need no library.
#include "llvm_ext/spir/conversions.h"

namespace KivSpir {
namespace {

constexpr StringLiteral kIntegers[] = {"char", "uchar", "short", "ushort", "int", "uint", "long", "ulong"};
constexpr StringLiteral kFloats[] = {"float", "double", "half"};
constexpr StringLiteral kWidths[] = {"2", "3", "4", "8", "16"};
constexpr StringLiteral kRoundings[] = {"_rte", "_rtz", "_rtp", "_rtn"};

// Empty when none of the words comes next.
StringRef consumeOneOf(StringRef& text, ArrayRef<StringLiteral> words) {
  for (StringRef word : words)
    if (text.consume_front(word)) return word;
  return "";
}

bool isTrivialConv(const Conversion& conversion, Type* from, Type* to, bool fromUnsigned) {
  if (from == to && (to->isFPOrFPVectorTy() || fromUnsigned == conversion.toUnsigned)) return true;
  const bool widens = to->getScalarSizeInBits() > from->getScalarSizeInBits();
  if (to->isFPOrFPVectorTy()) return widens || conversion.rounding.empty();
  if (from->isFPOrFPVectorTy()) return !conversion.saturates && conversion.rounding.empty();
  return !conversion.saturates || (widens && (fromUnsigned || !conversion.toUnsigned));
}

}  // namespace

std::optional<Conversion> Conversion::parse(StringRef builtin) {
  StringRef rest = builtin;
  if (!rest.consume_front("convert_")) return std::nullopt;
  const StringRef integer = consumeOneOf(rest, kIntegers);
  if (integer.empty() && consumeOneOf(rest, kFloats).empty()) return std::nullopt;
  consumeOneOf(rest, kWidths);
  Conversion conversion{builtin.drop_back(rest.size()), integer.startswith("u"), rest.consume_front("_sat"),
                        consumeOneOf(rest, kRoundings)};
  if (conversion.rounding == (integer.empty() ? "_rte" : "_rtz")) conversion.rounding = "";
  return rest.empty() ? std::optional(conversion) : std::nullopt;
}

void replaceTrivialConversion(Function& function, const Conversion& conversion, bool fromUnsigned) {
  Type* const from = function.getArg(0)->getType();
  Type* const to = function.getReturnType();
  const auto holdsNumbers = [](Type* type) { return type->isIntOrIntVectorTy() || type->isFPOrFPVectorTy(); };
  if (!holdsNumbers(from) || !holdsNumbers(to) || from->getWithNewType(to->getScalarType()) != to) return;
  if (!isTrivialConv(conversion, from, to, fromUnsigned)) return;
  replaceCalls(function, [&](IRBuilder<>& builder, CallInst& call) {
    Value* value = call.getArgOperand(0);
    const auto opcode = CastInst::getCastOpcode(value, !fromUnsigned, to, !conversion.toUnsigned);
    // Of constants, too: a float beyond the integer's range would be folded to poison.
    return builder.Insert(CastInst::Create(opcode, value, to), "conv");
  });
}

}  // namespace KivSpir
