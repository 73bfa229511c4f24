/*
 * Answers questions about builtins by searching a constant table that the preprocessor makes from
 * builtins.def. The macros below turn an entry of that list into a row or into nothing, and both
 * lookups walk the rows in order and compare the name with the patterns of each. Nothing is
 * allocated or changed, so the lookups need no order or setup.
 */
#include "support/builtin_names.h"

#include <algorithm>

namespace kcl {
namespace {

struct Row {
  std::string_view names;  // separated by blanks; "#" stands for the width of vectors
  const char* suffix;
  unsigned parameterCount;
  bool isElementwise;
};

// Of a row's types, the first is the result's.
constexpr unsigned countParameters(std::string_view types) {
  unsigned count = 0, depth = 0;
  for (const char c : types) {
    if (c == '(') ++depth;
    if (c == ')') --depth;
    // A comma inside parentheses belongs to a single type. Since the first type is the result's,
    // "R, f(A, B), C" has two outer commas and so two parameters.
    if (c == ',' && depth == 0) ++count;
  }
  return count;
}

#define ROW(names, suffix, isElementwise, ...) {names, suffix, countParameters(#__VA_ARGS__), isElementwise},
#define FAMILY(group, version, domain, names, suffix, ...) ROW(names, suffix, false, __VA_ARGS__)
#define ELEMENTWISE(group, version, domain, names, suffix, ...) ROW(names, suffix, true, __VA_ARGS__)
#define TABLED(...) FAMILY(tabled, __VA_ARGS__)
// Entries of these kinds leave no row, so a name that only they have gives null and false.
#define PLAIN(...)
#define CONVERSION(...)
#define VARIADIC(...)
#define GNU(...)
#define MACRO(...)
constexpr Row kRows[] = {
#include "support/builtins.def"
};

bool fits(std::string_view pattern, std::string_view name) {
  const size_t mark = pattern.find('#');
  if (mark == pattern.npos) return name == pattern;
  const std::string_view end = pattern.substr(mark + 1);
  // The length comes first so that the parts before and after the mark can't share characters: "a"
  // doesn't fit "a#a".
  if (name.size() < mark + end.size() || name.substr(0, mark) != pattern.substr(0, mark) ||
      name.substr(name.size() - end.size()) != end)
    return false;
  // For the pattern "x#_y", "x16_y" leaves "16" and fits, "x5_y" leaves "5" and doesn't. "x_y"
  // fits too, as the width may be empty.
  const std::string_view width = name.substr(mark, name.size() - mark - end.size());
  constexpr std::string_view kWidths[] = {"", "2", "3", "4", "8", "16"};
  return std::find(std::begin(kWidths), std::end(kWidths), width) != std::end(kWidths);
}

bool names(const Row& row, std::string_view name) {
  for (std::string_view rest = row.names; !rest.empty();) {
    const size_t length = std::min(rest.find(' '), rest.size());
    if (fits(rest.substr(0, length), name)) return true;
    // The last name has no blank behind it, so the prefix is limited to what is left.
    rest.remove_prefix(std::min(length + 1, rest.size()));
  }
  return false;
}

}  // namespace

const char* builtinSuffix(std::string_view name, unsigned parameterCount) {
  for (const Row& row : kRows)
    if (row.parameterCount == parameterCount && names(row, name)) return row.suffix;
  return nullptr;
}

bool isElementwiseBuiltin(std::string_view name) {
  return std::any_of(std::begin(kRows), std::end(kRows),
                     [&](const Row& row) { return row.isElementwise && names(row, name); });
}

}  // namespace kcl
