// The selectors of vector components: v.xyz, v.s0a, v.hi. The translator reads them here, too.
#pragma once

#include <array>
#include <string_view>

namespace fe {

inline constexpr unsigned max_vector_components = 32;

struct a_vector_selection {
  bool valid = false;
  unsigned error_offset = 0;  // of the character that makes the selector invalid
  unsigned count = 0;
  std::array<unsigned char, max_vector_components> indices{};
};

// The elements that the selector names in a vector of `element_count`. The half selectors take three
// elements for four, so they may name the undefined element 3.
a_vector_selection vector_project_parse_selector(unsigned element_count, std::string_view selector);

// The offset in a valid selector of the first component that repeats an earlier one; 0 when all differ.
unsigned vector_project_duplicated_index(std::string_view selector);

// "s0" to "sv".
std::string_view vector_element_selector(unsigned index);

}  // namespace fe
