// Reads the selectors of vector components.
#include "frontend/expr/vector_selector.h"

#include <bitset>

namespace fe {
namespace {

constexpr std::string_view kLetters = "xyzw";
constexpr std::string_view kDigits = "0123456789abcdefghijklmnopqrstuv";

struct a_half_selector {
  std::string_view name;
  bool upper_half;
  unsigned first;
  unsigned stride;
};

constexpr a_half_selector kHalfSelectors[] = {
    {"hi", true, 0, 1}, {"lo", false, 0, 1},   {"odd", false, 1, 2},
    {"o", false, 1, 2}, {"even", false, 0, 2}, {"e", false, 0, 2},
};

const a_half_selector* find_half_selector(std::string_view selector) {
  for (const a_half_selector& half : kHalfSelectors)
    if (half.name == selector) return &half;
  return nullptr;
}

bool is_numeric(std::string_view selector) { return !selector.empty() && (selector[0] | 0x20) == 's'; }

// The element that a character names, or npos.
size_t element_named(char c, bool numeric) {
  if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return (numeric ? kDigits : kLetters).find(c);
}

}  // namespace

a_vector_selection vector_project_parse_selector(unsigned element_count, std::string_view selector) {
  a_vector_selection selection;
  if (const a_half_selector* half = find_half_selector(selector)) {
    selection.count = (element_count + 1) / 2;
    const unsigned first = half->upper_half ? selection.count : half->first;
    for (unsigned i = 0; i < selection.count; ++i) selection.indices[i] = first + i * half->stride;
  } else {
    const bool numeric = is_numeric(selector);
    for (unsigned at = numeric ? 1 : 0; at < selector.size(); ++at) {
      const size_t element = element_named(selector[at], numeric);
      if (element >= element_count || selection.count == max_vector_components) {
        selection.error_offset = at;
        return selection;
      }
      selection.indices[selection.count++] = element;
    }
  }
  const unsigned count = selection.count;
  selection.valid = count == 3 || (count != 0 && (count & (count - 1)) == 0);
  return selection;
}

unsigned vector_project_duplicated_index(std::string_view selector) {
  if (find_half_selector(selector)) return 0;
  const bool numeric = is_numeric(selector);
  std::bitset<max_vector_components> seen;
  for (unsigned at = numeric ? 1 : 0; at < selector.size(); ++at) {
    const size_t element = element_named(selector[at], numeric);
    if (seen[element]) return at;
    seen[element] = true;
  }
  return 0;
}

std::string_view vector_element_selector(unsigned index) {
  // Each ends with a null character, so that the IL can point to it.
  static constexpr auto kSelectors = [] {
    std::array<std::array<char, 3>, max_vector_components> selectors{};
    for (unsigned i = 0; i < selectors.size(); ++i) selectors[i] = {'s', kDigits[i], '\0'};
    return selectors;
  }();
  return kSelectors[index].data();
}

}  // namespace fe
