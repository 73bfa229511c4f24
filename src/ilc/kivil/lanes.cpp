// The pattern lies in the instruction's first word. How far it shifts, its mask, and the rows and banks that
// are left out lie in the word of modifiers.
#include "ilc/kivil/lanes.h"

namespace ilc::kivil {
namespace {

// By number.
constexpr const char* kPatterns[] = {
    "_wf", "_row", "_row_mirror", "_row_half_mirror", "_row_bcast(15)", "_row_bcast(31)", "_qp", "_mask"};
constexpr const char* kShifts[] = {"_shl", "_shr", "_rol", "_ror"};

struct Argument {
  const char* text;
  int bit, width;  // in the word of modifiers
};
constexpr Argument kRows{"_disable_row", 0, 4}, kBanks{"_disable_bank", 4, 4}, kShift{"", 8, 4},
    kMask{"", 12, 16};

uint32_t argument(TextCursor& cursor, int width) {
  cursor.expect('(');
  const uint32_t value = cursor.number((1u << width) - 1);
  cursor.expect(')');
  return value;
}

void read(TextCursor& cursor, const Argument& place, Statement& statement) {
  statement.primary = statement.primary.value_or(0) | argument(cursor, place.width) << place.bit;
}

void set(Statement& statement, int bit, int width, uint32_t value) {
  statement.first = (statement.first & ~(((1u << width) - 1) << bit)) | value << bit;
}

}  // namespace

void readLanes(TextCursor& cursor, Statement& statement) {
  for (const Argument& place : {kRows, kBanks})
    if (cursor.acceptText(place.text)) return read(cursor, place, statement);
  if (cursor.acceptText("_bound(off)")) return set(statement, 29, 1, 1);
  if (cursor.acceptText("_bound(zero)")) return set(statement, 29, 1, 0);
  for (uint32_t kind = 0; kind < std::size(kShifts); ++kind)
    if (cursor.acceptText(kShifts[kind])) {
      set(statement, 24, 2, kind);
      return read(cursor, kShift, statement);
    }
  // From the last on, as "_row" begins others.
  for (uint32_t pattern = std::size(kPatterns); pattern-- != 0;)
    if (cursor.acceptText(kPatterns[pattern])) {
      set(statement, 26, 3, pattern);
      if (pattern == 6) set(statement, 16, 8, argument(cursor, 8));
      if (pattern == 7) read(cursor, kMask, statement);
      return;
    }
  fail();
}

std::string textOfLanes(const Statement& statement) {
  constexpr uint32_t kDefaults = 1 << 8 | 31 << 12;
  const auto field = [&](const Argument& place) {
    return statement.primary.value_or(kDefaults) >> place.bit & ((1u << place.width) - 1);
  };
  const auto parenthesized = [](uint32_t value) { return '(' + std::to_string(value) + ')'; };
  const uint32_t pattern = statement.field(26, 3);
  std::string text = kPatterns[pattern];
  if (pattern <= 1) text += kShifts[statement.field(24, 2)] + parenthesized(field(kShift));
  if (pattern == 6) text += parenthesized(statement.field(16, 8));
  if (pattern == 7) text += parenthesized(field(kMask));
  if (statement.field(29, 1)) text += "_bound(off)";
  for (const Argument& place : {kRows, kBanks})
    if (const uint32_t disabled = field(place))
      text += std::string(place.text) + "(0x" + "0123456789abcdef"[disabled] + ')';
  return text;
}

}  // namespace ilc::kivil
