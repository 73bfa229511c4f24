// Types as C declares them.
//
// What C++ passes by reference or as a hidden argument is a pointer: the object of a member function, objects
// that copy themselves, and the place for a result of that sort. A pointer to a data member is a number.
#pragma once

#include <string_view>
#include <unordered_set>
#include <vector>

#include "frontend/c_writer/c_text.h"
#include "frontend/c_writer/names.h"

namespace fe {

// The name of the place where a function builds its result, or of the variable that holds it.
inline constexpr std::string_view result_name = "__RESULT";

class a_type_writer {
 public:
  a_type_writer(a_c_text& text, a_name_table& names) : text_(text), names_(names) {}

  // An object that the program initialises at run time is not const, nor are its elements.
  void write_declarator(const a_type* type, std::string_view name, bool is_initialised_later = false);
  void write_type(const a_type* type) { write_declarator(type, ""); }
  void write_pointer_to(const a_type* type);

  // With the scope of its body, the parameters have names.
  void write_routine_head(const a_type* type, std::string_view name, const a_scope* scope = nullptr);

  // Each type stands before what needs it complete, whatever their order here.
  void write_definitions(const std::vector<const a_type*>& types);

 private:
  struct a_spelling;

  // What stands before the declared name, and what behind it.
  void write_first_part(const a_type* type, bool drops_const, a_type_qualifier_set outer, bool is_pointed_to);
  void write_second_part(const a_type* type, bool drops_const, bool is_pointed_to);
  void write_specifier(const a_type* type);

  void write_result_type(const a_type* routine_type);
  void write_parameter(const a_type* type, std::string_view name);
  void write_parameters(const a_type* routine_type, const a_scope* scope);
  void write_old_style_parameters(const a_scope& scope);

  void write_enum_definition(const a_type* type);
  void write_vector_definition(const a_type* type);
  void write_typedef(const a_type* type);
  void write_class_definition(const a_type* type);
  void write_field(const a_field* field);
  void write_padding(a_targ_size_t bytes, const std::string& name);
  void complete(const a_type* type);

  a_c_text& text_;
  a_name_table& names_;
  std::unordered_set<const a_type*> typedefs_;  // those that have been written
  std::unordered_set<const a_type*> classes_;
};

}  // namespace fe
