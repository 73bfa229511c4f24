// Names of more than one word: `::x`, `A::B::x`, `A<int>::x`, `operator+`, `operator int`, `~A`, `f<int>`.
//
// Where the grammar has a name, the parser calls scan_qualified_name first. If the tokens from the current
// one on are such a name, they become one: `curr_token` is then tok_identifier, at the position of the first,
// and `locator_for_curr_id` tells the rest. From there on the name is treated like any other, and
// `normal_id_lookup` looks it up where its qualifier says. A second call on the same token does nothing, so
// nobody needs to know whether somebody else has called it. In C it costs one test.
#pragma once

#include "frontend/driver/settings.h"
#include "frontend/lex/scanner.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_template_arg_list;

enum a_special_function_kind : uint8_t {
  sfk_none,
  sfk_constructor,
  sfk_destructor,
  sfk_conversion,
  sfk_operator,
};

struct a_qualified_name {
  a_scope* scope = nullptr;      // of what stands before the last "::"; the file scope for a leading one
  a_type* class_type = nullptr;  // the same if that is a class; one that is incomplete has no scope

  a_special_function_kind special_kind = sfk_none;
  a_token_kind op = tok_error;  // of an operator function: tok_lparen for "()", tok_lbracket for "[]"
  a_type* type = nullptr;       // to which a conversion function converts, or that a destructor destroys

  bool names_bases = false;                         // `__super::`: of the bases of `class_type`
  const a_symbol_header* last_qualifier = nullptr;  // the name before the last "::"

  const a_template_arg_list* template_arguments = nullptr;  // those of a function
  a_symbol* template_class = nullptr;  // the class that a template's arguments have made: the name means this

  bool is_qualified() const { return scope || class_type; }
};

inline bool is_qualified(const a_locator& locator) {
  return locator.qualified && locator.qualified->is_qualified();
}

// `::f`
inline bool is_global(const a_locator& locator) {
  return is_qualified(locator) && locator.qualified->scope && locator.qualified->scope->kind == sck_file;
}

// `operator T`, whose name says what it returns.
inline bool is_conversion_function(const a_locator& locator) {
  return locator.qualified && locator.qualified->special_kind == sfk_conversion;
}

// `A::A(`, or `A(` within the class A; and `~A`.
inline bool is_constructor_or_destructor(const a_locator& locator) {
  return locator.qualified && (locator.qualified->special_kind == sfk_constructor ||
                               locator.qualified->special_kind == sfk_destructor);
}

// What a caller can't use is reported there, and makes the name an error.
enum a_qualified_name_option : unsigned {
  qn_none = 0,
  qn_no_qualifier = 1,    // a parameter's name, for instance
  qn_no_operator = 2,     // neither `operator` nor a conversion function
  qn_destructor = 4,      // `~A` is a name even without a qualifier
  qn_is_declarator = 8,   // the name is being declared: a constructor is no type, access isn't checked
  qn_checks_access = 16,  // although the name is being declared: a friend, whose class may be hidden
};

// `object_class` is that of `x` in `x.N::m`, whose members count for N.
bool scan_cplusplus_name(unsigned options, const a_type* object_class = nullptr);

// Tells whether the current token is an identifier now.
inline bool scan_qualified_name(unsigned options = qn_none) {
  return is_cplusplus() ? scan_cplusplus_name(options) : curr_token == tok_identifier;
}

// Whether `A::*` of a declarator begins here, or `A<int>::B::*`; or at that distance, and then where its "*"
// is, else 0.
bool is_member_pointer_start();
size_t star_of_member_pointer(size_t distance);
// Takes it up to the "*", which is then current. Returns the class, or the error type.
a_type* scan_class_of_member_pointer();

// Behind the "." or "->" of an object of the type. Its class's own templates count.
bool scan_member_name(const a_type* object_type);

// Whether the current token is a name with a qualifier now.
inline bool scan_name_with_qualifier() {
  return is_cplusplus() && scan_cplusplus_name(qn_none) && locator_for_curr_id.qualified;
}

// Whether the current token is the name of the class that is being declared in, and stands for its
// constructor now.
bool scan_constructor_name();

// Reports a name that stands for nothing of what was sought.
enum class a_sought_name { any, tag, class_name };
void report_missing_name(const a_locator& locator, a_sought_name sought = a_sought_name::any);

// The rest of a declaration is looked up in the scope of its name. That of an incomplete class is an error.
void open_scope_of_name(a_locator& declared);

// The names of functions that have none of their own. "operator+" and "~A" are names like others; a table
// finds them by this header. Constructors and conversion functions stand in their class's supplement.
a_symbol_header* operator_function_header(a_token_kind op, bool is_array = false);
a_symbol_header* conversion_function_header(a_type* type);  // one for all names of the type
const char* spelling_of_operator(a_token_kind op);
a_symbol_header* constructor_header(const a_type* class_type);
a_symbol_header* destructor_header(const a_type* class_type);

}  // namespace fe
