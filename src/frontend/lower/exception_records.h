// What the library that handles exceptions knows of a program: the form of its records, its variables, and
// the types that are thrown and caught.
#pragma once

#include <string_view>
#include <vector>

#include "frontend/lower/temporaries.h"

namespace fe {

constexpr int no_region = 0xffff;

enum an_entry_kind { ek_function = 1, ek_specification = 2, ek_try_block = 5 };

struct the_exception_types {
  a_type* any = nullptr;  // void *
  a_type* region = nullptr;
  a_type* array = nullptr;
  a_type* caught_type = nullptr;
  a_type* entry = nullptr;
  a_type* variant = nullptr;
  a_type* try_block = nullptr;
  a_type* function = nullptr;
};
const the_exception_types& exception_types();

// The library's own.
a_variable* library_variable(const char* name, a_type* type);
a_variable* current_region();
a_variable* newest_entry();
an_expr_node* library_call(const char* name);
an_expr_node* call_without_return(const char* name);

// Expressions. The first is the member of that name.
an_expr_node* part(an_expr_node* object, std::string_view name);
an_expr_node* read(an_expr_node* lvalue);
an_expr_node* set(an_expr_node* target, an_expr_node* value);
an_expr_node* integer(an_integer_value value);
an_expr_node* null_address();
an_expr_node* address_of(a_variable* variable);
an_expr_node* address_of_table(a_type* element, const std::vector<a_constant*>& rows);  // null without rows

// Constants, and rows of tables.
a_constant* number_constant(an_integer_value value, const a_field* field);
a_constant* address_constant(a_routine* routine);
a_constant* address_constant(a_variable* variable);
a_constant* null_constant();
a_constant* make_row(a_type* type, std::initializer_list<a_constant*> values);

// What the library needs besides the type at the bottom of the pointers.
struct a_thrown_type {
  const a_type* type;
  int shape = 0;
  a_variable* pointer_shapes = nullptr;  // of a pointer to a pointer: a byte for each level
};
a_thrown_type describe_thrown_type(const a_type* type);
// Null stands for any type.
a_constant* row_for_type(const a_type* type, bool is_last);

// The entries of the library's stack are variables of the functions.
an_expr_node* variant(a_variable* entry, std::string_view kind);
// Everything but the step that makes it the newest one.
a_variable* make_entry(an_expr_sequence& steps, an_entry_kind kind);
an_expr_node* push_entry(a_variable* entry);
an_expr_node* pop_entry(a_variable* entry);

}  // namespace fe
