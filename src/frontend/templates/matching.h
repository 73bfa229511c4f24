// Matches types with a template's pattern, and remembers what stands where the pattern has a parameter.
#pragma once

#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "frontend/templates/template.h"

namespace fe {

struct a_dependent_member;

constexpr a_type_qualifier_set TQ_CVR = TQ_CONST | TQ_VOLATILE | TQ_RESTRICT;

// Those of an array are its elements'.
a_type* type_without(a_type_qualifier_set removed, a_type* type);

// How a type may differ from its pattern, as an argument is converted afterwards.
struct a_tolerance {
  bool qualifiers = false;  // the pattern may have more of them
  bool bases = false;       // a class may stand for one that it derives from
  bool forwards = false;    // a function's `T&&` may be a `U&`
  bool spaces = false;      // a value is passed, which lies nowhere; of functions, so are their parameters
};

// For what is passed or returned by value, if the pattern is a parameter and nothing else.
a_tolerance tolerance_for_value(const a_type* pattern, a_tolerance tolerance = {});

// `T&&`, which takes an lvalue as `U&` and a value as `U&&`.
bool is_forwarding_reference(const a_type* pattern);

// What is known of the arguments for one template.
class a_deduction {
 public:
  explicit a_deduction(const a_template& templ)
      : templ_(templ),
        slots_(templ.params.size()),
        packs_(templ.params.size()),
        is_bound_(templ.params.size()),
        is_value_(templ.params.size()) {}

  // False if there are too many. Those of a pack are its first: more may be deduced.
  bool give(const a_template_arg_list& list);

  // The type at the index among those for which the pattern stands, that is the type of a parameter pack.
  bool match_element(size_t index, const a_type* type, const a_type* pattern, a_tolerance tolerance = {});

  // Whether the pattern could tell an argument that wasn't given. Otherwise anything may stand for it that
  // can be converted.
  bool can_deduce_from(const a_type* pattern) const;

  bool match(const a_type* type, const a_type* pattern, a_tolerance tolerance = {});

  bool match_arguments(const a_template_arg_list& arguments, const a_template_arg_list& patterns);

  // With the defaults for what is still open. Null if there are none, or if the arguments don't suit the
  // parameters.
  std::optional<a_template_arg_list> arguments();

  // Whether the pattern has parts that name parameters, but can't tell them, as `typename T::type`.
  bool has_undeduced_parts() const { return has_undeduced_parts_; }

  // Whether each template parameter is known that the first parameters of the function name.
  bool tells_all_in(const a_param_type* parameters, size_t count) const;

  // Whether a parameter stands for types that differ in their address spaces.
  bool leaves_out_space() const { return leaves_out_space_; }

  // The first parameter that is neither known nor a pack, or null.
  const a_template_param* first_unknown() const;

 private:
  std::optional<a_template_arg> complete_pack(size_t position,
                                              const std::vector<a_template_arg>& found) const;
  std::optional<a_template_arg_list> complete_list();
  static bool suits(a_type_qualifier_set has, a_type_qualifier_set pattern, a_tolerance tolerance);
  bool can_deduce_from(const a_template_instance& instance) const;
  bool is_open(a_template_param_coordinates coordinates) const;
  template <class Match>
  bool match_expanded(size_t index, Match matches);
  template <class Pattern>
  bool end_expansion(const Pattern& pattern, size_t count);
  bool belongs_here(a_template_param_coordinates coordinates) const;
  bool passes_over(a_template_param_coordinates coordinates);
  bool deduce(int position, const a_template_arg& argument);
  bool deduce_type(int position, a_type* type, a_tolerance tolerance);
  bool match_parameter(const a_type* type, const a_type* pattern, a_tolerance tolerance);
  bool match_member(const a_type* type, const a_dependent_member& pattern);
  bool match_bound(const a_type& array, const a_type& pattern);
  bool deduce_template(const a_template& pattern, const a_template& templ);
  bool deduce_pattern_value(int position, const a_template_param_type& value);
  bool match_functions(const a_type& function, const a_type& pattern, a_tolerance tolerance);
  bool match_classes(const a_type* type, const a_type& pattern, a_tolerance tolerance);
  bool match_instances(const a_template_instance& instance, const a_template_instance& wanted);
  void return_to(const a_deduction& before);
  const a_type* only_matching_base(const a_type* type, const a_type& pattern) const;
  bool deduce_value(int position, const a_template_arg& value);
  bool match_argument(const a_template_arg& argument, const a_template_arg& pattern);

  // What is known of a parameter pack. An element stays empty that nothing has told so far.
  struct a_deduced_pack {
    std::vector<std::optional<a_template_arg>> elements;
    std::vector<a_template_arg> given;  // its first, as written in the call
    bool is_complete = false;
  };

  const a_template& templ_;
  std::vector<std::optional<a_template_arg>> slots_;  // of a pack, its current element
  std::vector<a_deduced_pack> packs_;
  size_t given_ = 0;  // how many of the first were written in the call
  bool has_undeduced_parts_ = false;
  std::vector<bool> is_bound_;  // of an array, which any integral type may hold
  std::vector<bool> is_value_;  // known from values alone, which tell no address space
  bool leaves_out_space_ = false;
  // Classes that have told what they can. `P<T, T>` doubles at each level that names the one below.
  std::set<std::pair<const void*, const void*>> matched_;
};

}  // namespace fe
