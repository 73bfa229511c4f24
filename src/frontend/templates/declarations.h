// Scans the declarations that begin with `template`.
#pragma once

#include "frontend/decl/parse_state.h"
#include "frontend/templates/template.h"

namespace fe {

// template <parameters> declaration   or   template declaration, which asks for an instance
// It stands in the file scope, a namespace or a class.
void template_declaration();

// In a declaration behind `template <>`, which defines an instance in the program's own way.
inline thread_local bool in_explicit_specialization = false;
// For the declaration of a class that is named with its template arguments. False, after a message, if it
// can't be defined any more.
bool begin_class_specialization(a_symbol* class_symbol, a_source_position position);
// For a function declarator outside of classes. Tells whether there was a body.
bool declare_function_specialization(a_decl_parse_state& state);

}  // namespace fe
