// The form in which builtin functions, and macros beside them, are described. A row stands for every
// combination of an element type, a vector width and an address space from its domain; the types of its
// result and parameters are patterns that say how they follow from that combination.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "frontend/opencl/builtin_kinds.h"
#include "frontend/opencl/opencl_types.h"

namespace fe {

// The rows of a group are entered together.
enum class a_builtin_group : uint8_t {
  gnu,
  gnu_language,  // what only GNU C and C++ have
  macros,
  c_words,  // macros for what C++ has as keywords
  double_macros,
  tabled,     // the language's functions under the names that the built-in library has
  generated,  // instead, with --no_table_builtin
  generated_1_0,
  image_queries,
  conversions,
  gpu,
  cpu,
  cpu_private_space,
  // Those of extensions.
  global_int32_base_atomics,
  global_int32_extended_atomics,
  local_int32_base_atomics,
  local_int32_extended_atomics,
  int64_base_atomics,
  int64_extended_atomics,
  c11_atomics,
  counters32,
  counters64,
  printf,
  popcnt,
  media_ops,
  media_ops2,
  region,
  semaphore,
  subgroups,
};

enum an_element_code : uint8_t {
  // What a domain is made of: the scalars, then the images in the order of an_image_kind.
  ec_char,
  ec_uchar,
  ec_short,
  ec_ushort,
  ec_int,
  ec_uint,
  ec_long,
  ec_ulong,
  ec_float,
  ec_double,
  ec_first_image,

  ec_none = ec_first_image + image_kind_count,
  ec_void,
  ec_bool,
  ec_half,
  ec_long_long,
  ec_ulong_long,
  ec_long_double,
  ec_size_t,
  ec_sampler,
  ec_event,
  ec_fence_flags,
  ec_memory_order,
  ec_memory_scope,
  ec_counter32,
  ec_counter64,
  ec_sema,

  // Those that follow from the combination.
  ec_generic,
  ec_named,     // the element that the function's name spells
  ec_signed,    // of the same size
  ec_unsigned,  // of the same size
  ec_floating,  // of the same size
  ec_wider,     // of twice the size
  ec_relation,  // what a comparison yields: int for a scalar, else signed and of the same size
  ec_read_only,
  ec_write_only,
};

// Of the scalars, by their codes.
inline constexpr an_integer_kind integer_kinds[] = {ik_char, ik_unsigned_char, ik_short, ik_unsigned_short,
                                                    ik_int,  ik_unsigned_int,  ik_long,  ik_unsigned_long};
inline constexpr a_float_kind float_kinds[] = {fk_float, fk_double};

constexpr const char* opencl_scalar_name(int element_code) {
  return element_code < ec_float ? opencl_integer_names[integer_kinds[element_code]].spelling
                                 : opencl_float_names[float_kinds[element_code - ec_float]].spelling;
}

// A width is a number of elements, or one of these.
enum a_width_code : int8_t {
  wc_generic = -1,
  wc_second = -2,
  wc_image_dimension = -3,
  wc_image_coordinate = -4,
};

enum a_space_code : uint8_t {
  // What a domain is made of.
  sp_private,  // `__private` where that is a space of its own, else none
  sp_none,
  sp_local,
  sp_global,
  sp_constant,
  sp_region,

  sp_generic,
  sp_opposite,  // global for local, and local for global
  sp_not_a_pointer,
};

struct a_type_pattern {
  an_element_code element = ec_none;
  int8_t width = 1;
  a_space_code pointer_space = sp_not_a_pointer;
  uint8_t qualifiers = TQ_NONE;  // of what is pointed to
};

// A set of small numbers: element codes, widths or space codes.
class a_code_set {
 public:
  constexpr a_code_set(std::initializer_list<int> codes) {
    for (const int code : codes) bits_ |= 1u << code;
  }

  // Its members, in ascending order.
  constexpr a_code_set begin() const { return *this; }
  constexpr std::nullptr_t end() const { return nullptr; }
  constexpr bool operator!=(std::nullptr_t) const { return bits_ != 0; }
  constexpr int operator*() const { return __builtin_ctz(bits_); }
  constexpr void operator++() { bits_ &= bits_ - 1; }

 private:
  uint32_t bits_ = 0;
};

inline constexpr a_code_set all_widths = {1, 2, 3, 4, 8, 16};

struct a_builtin_domain {
  a_code_set elements = {ec_int};
  a_code_set widths = {1};
  a_code_set spaces = {sp_none};
  a_code_set second_widths = {1};
  a_code_set named_elements = {ec_int};
};

enum class a_builtin_form : uint8_t {
  plain,          // one function, known to the linker by its own name
  variadic,       // the same, with further arguments
  overloaded,     // instances with names of their own
  macro,          // no function; its text is the row's suffix, where the marks mean what they do in the name
  argument_list,  // no function, but the type of what va_start begins
};

constexpr int max_builtin_parameters = 6;

struct a_builtin_row {
  a_builtin_form form;
  a_builtin_group group;
  int lowest_version;
  a_builtin_function_kind kind;
  a_builtin_domain domain;
  // Separated by blanks. A name with "#" stands for one function per width, with the width in that place
  // unless it is 1; a name with "%" for one per named element.
  std::string_view names;
  // An instance's name is "__", the function's name and this text, in which "$2" stands for the code of the
  // second parameter's type.
  std::string_view suffix;
  std::array<a_type_pattern, 1 + max_builtin_parameters> signature;  // the result comes first
};

// One point of a row's domain.
struct a_builtin_instance {
  an_element_code element;
  an_element_code named_element;
  int width;
  int second_width;
  a_space_code space;
};

// Calls `visit` with each word of a text in which single blanks separate them.
template <class Visit>
constexpr void for_each_word(std::string_view words, Visit visit) {
  while (!words.empty()) {
    const size_t length = std::min(words.find(' '), words.size());
    visit(words.substr(0, length));
    words.remove_prefix(std::min(length + 1, words.size()));
  }
}

// Null when the language version or the enabled extensions don't have the type.
a_type* type_for_pattern(const a_type_pattern& pattern, const a_builtin_instance& instance);
// One of the ten scalars.
a_type* opencl_scalar_type(int element_code);

}  // namespace fe
