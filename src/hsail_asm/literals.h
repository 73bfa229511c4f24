#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "hsail_asm/scanner.h"
#include "hsail_asm/values.h"

// Numbers of HSAIL text, read as values of a BRIG type. Every reader starts at the value's first token,
// leaves the token after it current, and throws a SyntaxError.
namespace HSAIL_ASM {

// A number as written: s64 after a minus sign, else u64; or f16, f32, f64 and the float's bits.
struct ValueVariant {
  BrigTypeX type;
  uint64_t bits;
};

// The bytes of a list of values.
using ArbitraryData = std::vector<uint8_t>;

// The value's bytes as they lie in memory, lane 0 first.
struct TypedValue {
  std::array<uint8_t, 16> bytes{};
  unsigned size = 0;
};

// Reads a sign if there is one; the literal itself stays current.
ValueVariant readValueVariant(Scanner& scanner);

// A single literal as a value of the type.
TypedValue readValue(Scanner& scanner, BrigTypeX type);
// A packed literal ("_u8x4(1, 2, 3, 4)") as a value of the type; EPackedPrefix must be current.
TypedValue readPackedLiteral(Scanner& scanner, BrigTypeX type);
// Either of them, whichever stands there.
TypedValue readLiteral(Scanner& scanner, BrigTypeX type);

// An integer for a directive or a modifier, in the range that the policy allows:
// readIntValue<uint16_t, ConvertIfPositiveInt>(scanner).
template <class To, class Policy>
To readIntValue(Scanner& scanner);

// Appends the bytes of a comma-separated list to `data` and returns the number of values. More than
// `expectedCount` values are an error; 0 sets no limit. Types that have no literals read nothing.
uint32_t parseValueList(Scanner& scanner, BrigTypeX type, ArbitraryData& data, uint32_t expectedCount);

// Reads a value of the type into an immediate, which must be the last operand.
void ReadAndSetImmediate(Scanner& scanner, const OperandImmed& operand, BrigTypeX type);

// ---- implementation ----

template <class To, class Policy>
To readIntValue(Scanner& scanner) {
  const ValueVariant number = readValueVariant(scanner);
  if (number.type != BRIG_TYPE_S64 && number.type != BRIG_TYPE_U64) {
    scanner.syntaxError("integer constant expected");
  }
  try {
    const To value = number.type == BRIG_TYPE_S64 ? convert<To, Policy>(static_cast<int64_t>(number.bits))
                                                  : convert<To, Policy>(number.bits);
    scanner.scan();
    return value;
  } catch (const ConversionError& error) {
    scanner.syntaxError(error.what());
  }
}

}  // namespace HSAIL_ASM
