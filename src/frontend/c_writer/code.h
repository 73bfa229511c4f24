// What routines do, as C: constants, expressions, statements and variables.
//
// A routine's automatic variables are all declared at its top. Jumps out of a block destroy its objects
// behind the body, where the block's own declarations couldn't be seen. The order of a call's arguments is
// the C compiler's.
#pragma once

#include <string>
#include <unordered_map>

#include "frontend/c_writer/types.h"

namespace fe {

[[noreturn]] void cannot_write(std::string_view what, a_source_position position);

// An operator that stands between its operands, with its blanks; null for others.
const char* infix_text(an_expr_operator_kind op);

// Whether the function on the right constructs the object on the left.
bool builds_result_in_target(const an_expr_node* assignment);

class a_code_writer {
 public:
  a_code_writer(a_c_text& text, a_name_table& names, a_type_writer& types)
      : text_(text), names_(names), types_(types) {}

  void write_routine_body(const a_routine* routine);
  void write_asm_entry(const an_asm_entry* entry);

  // Behind the storage class. An object that isn't initialised here may still be const.
  void write_variable_declaration(const a_variable* variable, bool with_initializer);

  // An initializer has braces where an expression has a compound literal.
  void write_initializer(const a_constant* constant, const a_type* type);

 private:
  // Constants.
  void write_constant(const a_constant* constant);
  void write_integer(const a_constant& constant, const a_type* type);
  void write_address(const a_constant& constant);
  void write_compound_literal(const a_constant* constant, const a_type* type);
  void write_members(const a_constant* first, const a_type* type);

  // Expressions. An operand has parentheses if it needs them.
  void write_expression(const an_expr_node* node);
  void write_operand(const an_expr_node* node);
  void write_operation(const an_expr_node* node);
  void write_infix(const an_expr_node* left, std::string_view op);
  void write_cast(const an_expr_node* node);
  void write_assignment(const an_expr_node* node);
  void write_variable(const a_variable* variable);
  void write_field(const an_expr_node* selection, bool as_object);

  // An object as an lvalue, and the pointer to it. What isn't an object gets a temporary.
  void write_object(const an_expr_node* node);
  void write_object_address(const an_expr_node* node);
  void write_va_list(const an_expr_node* list);

  // Vectors. These two are false for what has no form of its own.
  bool write_vector_operation(const an_expr_node* node);
  bool write_builtin_call(const an_expr_node* call);
  void write_reinterpretation(const an_expr_node* value, const a_type* type);
  void write_conversion(const an_expr_node* value, const a_type* type);
  void write_vector_part(const an_expr_node* node);
  void write_pointer_to_vector(const std::string& pointer, const an_expr_node* vector);
  void write_vector_part_assignment(const an_expr_node* target, const an_expr_node* value);
  void write_vector_test(const an_expr_node* node);
  void write_vector_step(const an_expr_node* node);
  void write_splat(const an_expr_node* value, const a_type* type);
  void write_zero_vector(const a_type* type);

  template <class WritePlace>
  void write_call(const an_expr_node* call, WritePlace write_place);
  void write_call_with_ordered_arguments(const an_expr_node* call);
  void write_call_to_temporary(const an_expr_node* call, std::string_view prefix);

  // Statements.
  void write_statement(const a_statement* statement);
  void write_body(const a_statement* statement);
  void write_condition(const an_expr_node* condition);
  void write_if(const a_statement* statement);
  void write_for(const a_statement* statement);
  void write_switch_case(const a_statement* statement);
  void write_return(const a_statement* statement);
  void write_initialization(const a_variable* variable, const a_constant* constant);
  void write_dynamic_init(const a_dynamic_init* init);
  void write_statement_expression(const an_expr_node* node);
  void write_block_contents(const a_statement* block);
  void write_scope_entry(const a_scope* scope);
  void write_static_local(const a_variable* variable);

  a_c_text& text_;
  a_name_table& names_;
  a_type_writer& types_;

  // Of the routine that is being written.
  const a_routine* routine_ = nullptr;
  bool has_result_variable_ = false;
  int argument_depth_ = 0;                                                   // of calls within arguments
  std::unordered_map<const an_expr_node*, std::string> object_temporaries_;  // of calls that return objects
  std::unordered_map<const a_statement*, std::string> value_temporaries_;    // of statement expressions
};

}  // namespace fe
