// Turns types, names and constants back into source text, for messages.
#pragma once

#include <string>
#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

// OpenCL's spellings: "uint", "half".
const char* int_kind_name(an_integer_kind kind);
const char* float_kind_name(a_float_kind kind);

// The unmangled name, or "<unnamed>".
std::string form_name(const a_source_correspondence& entity);

// In C++, the classes, namespaces and enumerations around an entity: "N::A<int>::".
std::string form_enclosing_scopes(const a_scope* scope);
// With them before it.
std::string form_qualified_name(const a_source_correspondence& entity);

// As in a cast: "__global float4 *".
std::string form_type(const a_type* type);

// As in a declaration of the name: "int (*name)[4]".
std::string form_declaration(const a_type* type, std::string_view name);

// The parameters, in parentheses.
std::string form_function_declarator(const a_type* routine_type);

// The words, between blanks.
std::string form_type_qualifier(a_type_qualifier_set qualifiers);

// Long strings are cut.
std::string form_constant(const a_constant& constant);
// The object to which a reference is bound.
std::string form_lvalue_constant(const a_constant& reference);

// A character as it stands in a literal.
std::string form_char(char character);

}  // namespace fe
