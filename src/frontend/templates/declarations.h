// Scans the declarations that begin with `template`.
#pragma once

#include "frontend/decl/parse_state.h"
#include "frontend/templates/template.h"

namespace fe {

// template <parameters> declaration   or   template declaration, which asks for an instance
// It stands in the file scope, a namespace or a class. `extern`, `inline` or `export` may come before it.
void template_declaration();

// Declarations about single instances: behind `template <>` the program defines one itself, and behind a
// `template` alone it asks for one.
enum class an_explicit_declaration : uint8_t { none, specialization, instantiation };
inline thread_local an_explicit_declaration explicit_declaration = an_explicit_declaration::none;
inline bool in_explicit_specialization() {
  return explicit_declaration == an_explicit_declaration::specialization;
}
// For one that lacks the `template <>`, as the first compilers had it.
void check_old_specialization_allowed(const a_symbol* symbol, a_source_position position);
// For the declaration of a class that is named with its template arguments. False, after a message, if it
// can't be defined any more.
bool begin_class_specialization(a_symbol* class_symbol, a_source_position position);
// The same for the definition of a class within such a class.
bool begin_member_class_specialization(a_symbol* class_symbol, a_source_position position);
// For a definition of a member that the class has declared; the same.
bool check_member_specialization(const a_symbol& member, const a_locator& locator);
// For a declarator that names an instance of a function template: its function, which the program defines
// itself. Null after a message.
a_symbol* function_for_specialization(a_decl_parse_state& state);
// For a function declarator outside of classes. Tells whether there was a body.
bool declare_function_specialization(a_decl_parse_state& state);

}  // namespace fe
