// Parameter packs, and their expansion: `f(g(ts)...)`.
//
// In an instance the name of a pack is an sk_pack. An expansion is scanned once for each element, in a scope
// where the names of its packs mean that element.
#pragma once

#include <initializer_list>
#include <optional>

#include "frontend/templates/template.h"

namespace fe {

inline thread_local bool any_packs = false;  // or "..." that might expand one, in the program's templates
void note_ellipses(const a_token_span& tokens);
void note_ellipses_ahead();  // in a function's declaration

struct a_pack {
  a_template_param_kind kind = tpk_type;
  a_template_arg_list elements;
  std::vector<a_symbol*> parameters;  // instead, of a function parameter pack: the variables
  bool is_of_function = false;

  size_t size() const { return is_of_function ? parameters.size() : elements.count; }
};

void declare_pack(a_locator name, const a_template_arg& argument);
// Of a function, in its body. The variables are added as they are declared.
a_pack& declare_parameter_pack(a_locator name);

// That of the "..." of the parameter that begins at the current token, if it has one.
size_t distance_of_ellipsis();

// Whether a list in parentheses that begins with an expansion has parameters, as `T... t`, or values, as
// `t...`.
enum class a_first_expansion { none, of_parameters, of_values };
a_first_expansion first_expansion_of_list();

// Looks for an expansion ahead, which ends at the first of these tokens that lies in no brackets:
//
//   a_pack_expansion expansion({tok_comma, tok_rparen});
//   if (expansion) while (expansion.go_to_next_element()) scan_it();
//
// For each element the parser stands at the first token again, and an end of the source follows the last. In
// the end it stands behind the "...". That lies at the end of an expression, but before the name of a
// parameter.
class a_pack_expansion {
 public:
  explicit a_pack_expansion(std::initializer_list<a_token_kind> ends, bool is_parameter = false);
  ~a_pack_expansion();
  a_pack_expansion(const a_pack_expansion&) = delete;
  a_pack_expansion& operator=(const a_pack_expansion&) = delete;

  explicit operator bool() const { return is_expansion_; }
  bool go_to_next_element();
  // In a pattern, the element may be an expansion itself.
  bool is_at_expansion() const;
  // Where the pattern expands packs that aren't known yet, too: which of their elements it is at, from 1.
  uint32_t element_of_unknown_packs() const { return has_unknown_packs_ ? uint32_t(next_) : 0; }

 private:
  friend a_symbol* pack_named(const a_symbol_header* name);
  void close_element();

  bool is_expansion_ = false;
  bool has_unknown_packs_ = false;
  size_t length_ = 0;  // of the whole, in tokens
  a_token_span pattern_;
  std::vector<a_symbol*> packs_;
  a_scope_number scope_ = 0;  // of the current element
  const a_pack_expansion* enclosing_ = nullptr;
  size_t count_ = 0;
  size_t next_ = 0;
  int depth_ = 0;
  std::optional<a_token_replay> replay_;
};

// While a function parameter pack is expanded, "..." stands before the declared name.
inline thread_local bool in_parameter_expansion = false;

// sizeof...(name), from the "..." on.
size_t scan_size_of_pack();

}  // namespace fe
