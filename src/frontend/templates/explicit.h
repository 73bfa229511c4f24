// Declarations about single instances. By an explicit specialisation a program defines an instance itself,
// and by an explicit instantiation it asks for one: `template <> struct A<int> {...};`, `template struct
// A<int>;`.
#pragma once

#include "frontend/decl/parse_state.h"
#include "frontend/lex/scanner.h"
#include "frontend/templates/template.h"

namespace fe {

// Begins behind `template`. `prefix` is what stands before that, or tok_template: `extern template` says that
// another unit has the instance.
void explicit_instantiation(a_token_kind prefix);

// Something is explicitly instantiated that has been before.
void report_second_request(const a_symbol* symbol, a_source_position position);

// For the end of the source: the classes that `#pragma can_instantiate` has named.
void complete_allowed_classes();

// Begins behind `template <>`.
void explicit_specialization();

// template <> int A<int>::f() {...}    A function or variable that the class's template has, and the program
// defines for this class alone.
void note_specialized_member(const a_symbol* member);
bool is_specialized_member(const a_symbol* member);

// For both of them: the namespace, or the file scope, in which the declaration stands.
inline thread_local const a_scope* scope_of_explicit_declaration = nullptr;
const a_scope* namespace_around(const a_scope* scope);

// The `operator T` whose instance the declarator names by another type. Null if the class has none.
a_symbol* named_conversion_template(const a_decl_parse_state& state);
// The functions that the declarator names, or null.
a_symbol* named_functions(const a_decl_parse_state& state);
// The instance that the declarator names, or null after a message. `not_a_template` is for a function that no
// template has made.
a_template_instance* named_instance(a_decl_parse_state& state, an_error_code not_a_template);

}  // namespace fe
