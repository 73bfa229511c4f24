// Writes the parts of linker names. They are joined by "__", and a name within the name has its length before
// it: `void A::f(int)` is "f__1AFi".
#pragma once

#include <string>
#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

struct a_template_arg;
struct a_template_arg_list;

class a_name_encoder {
 public:
  const std::string& text() const { return text_; }
  // Whether the name has a part that another unit may use for something else.
  bool is_known_to_unit_only() const { return is_known_to_unit_only_; }

  void add_function(const a_routine* routine);
  void add_variable(const a_variable* variable);
  void add_type(const a_type* type);
  void add_type_name(const a_type* type) { add_path(type->source_corresp.parent_scope, type); }
  void add_constant(const a_constant& constant);

 private:
  void add(std::string_view text);
  template <class Write>
  void add_with_length(Write write) {
    const size_t start = text_.size();
    write();
    text_.insert(start, std::to_string(text_.size() - start));
  }

  // Scopes.
  void add_scopes(const a_scope* scope) { add_path(scope, nullptr); }
  void add_path(const a_scope* scope, const a_type* innermost);
  void add_last_name(const a_type* type);
  void add_local_suffix(size_t index, const a_routine* routine);

  // Functions.
  void add_function_without_parameters(const a_routine* routine);
  void add_base_name(const a_routine* routine);
  void add_overridden_class(const a_routine* routine);
  void add_parameters(const a_type* routine_type);

  // Types.
  void add_qualifiers(a_type_qualifier_set qualifiers);
  void add_template_arguments(const a_template_arg_list& arguments, std::string_view marker);
  void add_template_argument(const a_template_arg& argument);

  // Values.
  void add_typed_constant(const a_constant& constant);
  void add_counted(std::string digits);
  void add_address(const a_constant& constant);
  void add_member_address(const a_constant& constant);

  std::string text_;
  bool is_known_to_unit_only_ = false;
};

}  // namespace fe
