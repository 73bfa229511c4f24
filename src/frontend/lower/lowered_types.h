// Types, variables and functions that only lowered programs have.
#pragma once

#include <initializer_list>

#include "frontend/il/il_def.h"

namespace fe {

struct a_lowered_member {
  const char* name;
  a_type* type;
};
a_type* make_lowered_struct(const char* name, std::initializer_list<a_lowered_member> members,
                            a_type_kind kind = tk_struct);

// Without a name, and with an initializer that has no elements yet.
a_variable* make_static_array(a_type* element, a_targ_size_t count);

// A function of the library that programs are linked with. It is declared by its first call.
an_expr_node* runtime_call(const char* name, a_type* result, std::initializer_list<an_expr_node*> arguments);
a_routine* runtime_routine(const char* name, a_type* result, std::initializer_list<a_type*> parameters = {});

}  // namespace fe
