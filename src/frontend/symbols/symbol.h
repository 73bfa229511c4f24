// The records of the symbol table. Each spelling of a name has one header; each thing that the name
// stands for has a symbol.
//
// A symbol of the file scope, a function or a block hangs from its header while it is visible. A member of a
// class, a namespace or an enumeration is found by its scope and name instead (members.h), so that a scope
// can be opened again. `member_of` tells the two apart.
//
// Tags have a name space of their own in C++ too. There an ordinary lookup also finds them: the inner scope
// wins, and in one scope the other name, as a function hides a class.
#pragma once

#include <cstdint>
#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

struct a_function_supplement;
struct a_label_jumps;
struct a_macro_def;
struct a_pack;
struct a_pending_builtin;
struct a_saved_macro_state;
struct a_dependent_type_fixup;
struct a_qualified_name;
struct a_template;

enum a_symbol_kind : uint8_t {
  sk_keyword,
  sk_macro,
  sk_constant,  // an enumerator
  sk_type,      // a typedef name
  sk_struct,
  sk_union,
  sk_enum,
  sk_variable,
  sk_field,
  sk_routine,
  sk_label,
  sk_undefined,  // a name that was used without a declaration
  sk_extern_variable,
  sk_extern_routine,
  sk_overloaded_function,
  sk_parameter,  // a name in a prototype; the body's parameters are variables
  sk_named_address_space,
  sk_namespace,  // or an alias of one
  sk_class_template,
  sk_function_template,
  sk_projection,  // what a using-declaration has brought here
  sk_pack,        // of template arguments or function parameters, which only an expansion can use
};

// Only symbols of one name space hide each other or conflict.
enum a_name_space : uint8_t {
  ns_label,
  ns_tag,
  ns_ordinary,
  ns_macro,
  ns_keyword,
  ns_extern,
  ns_member,
  ns_count,
};

const char* symbol_kind_name(a_symbol_kind kind);
a_name_space name_space_for_symbol_kind(a_symbol_kind kind);

struct a_symbol_header {
  const char* name;  // ends with a NUL, and lives as long as the file scope's IL
  size_t name_length;
  uint32_t hash_value;
  a_symbol* current_symbols[ns_count];      // by name space, the innermost scope's first
  a_pending_builtin* pending_builtins;      // declared when the name is first looked up at file scope
  a_saved_macro_state* saved_macro_states;  // by `#pragma push_macro`

  std::string_view text() const { return {name, name_length}; }
};

// Ties together the declarations of one variable or routine with linkage, whatever their scopes.
struct an_extern_symbol_descr {
  a_type* type;
  a_variable* variable;
  a_routine* routine;
  bool implicitly_declared;
  bool has_c_linkage;  // in C++
};

constexpr a_scope_number no_scope_number = -1;

struct a_symbol {
  a_symbol_header* header;
  a_symbol* next_in_name_chain;  // the symbol that this one hides; in an overload set, the next member
  a_symbol* next_in_scope;
  a_symbol* prev_in_scope;
  a_scope_number scope_number;
  uint64_t decl_seq_number;  // 0 until the declaration is recorded
  a_source_position position;
  a_scope* member_of;  // that of the class, namespace or enumeration; else null
  a_symbol_kind kind;
  an_access access;  // of a member of a class, as it was declared there

  bool referenced;
  bool defined;
  bool outside_name_chains;  // made for a name in error: it hides nothing and is never found
  bool invisible;            // a field of an anonymous member that another field hides
  bool in_overload_set;
  bool declared_as_alias;
  bool is_injected_class_name;  // an sk_type: the name of a class within the class
  bool value_set;               // of a variable
  bool value_used;
  // Of the file scope, once another source follows: the one that declares it. 0: predeclared, and known to
  // all.
  uint16_t translation_unit;

  union {
    uint16_t keyword;  // its token
    a_macro_def* macro;
    a_constant* constant;
    a_type* type;  // also of a tag
    a_variable* variable;
    a_field* field;
    a_routine* routine;
    a_label* label;
    an_extern_symbol_descr* extern_descr;  // made with the symbol
    a_symbol* overloads;                   // the newest first
    an_address_space address_space;
    a_namespace* name_space;
    a_template* templ;  // of a class or of functions
    a_pack* pack;
    a_symbol* projected;  // what a using-declaration names; never a projection itself
  };
  union {
    a_symbol* anonymous_parent;  // a field's: the unnamed member through which it is reached, or null
    a_dependent_type_fixup* dependent_type_fixups;  // a tag's
    a_label_jumps* jumps;                           // a label's
    a_function_supplement* function;                // a routine's in C++, or null; see object_spaces.h
  };

  const char* name() const { return header->name; }
  bool is_tag() const { return kind == sk_struct || kind == sk_union || kind == sk_enum; }
  bool is_function() const {
    return kind == sk_routine || kind == sk_overloaded_function || kind == sk_function_template;
  }
};

// What a using-declaration has brought, or the symbol itself.
inline a_symbol* skip_projection(a_symbol* symbol) {
  return symbol && symbol->kind == sk_projection ? symbol->projected : symbol;
}

// The first of an overload set, or the one function or template, that the test accepts; else null.
template <class Matches>
a_symbol* find_overload(a_symbol* functions, Matches matches) {
  if (functions->kind != sk_overloaded_function) return matches(functions) ? functions : nullptr;
  a_symbol* member = functions->overloads;
  while (member && !matches(member)) member = member->next_in_name_chain;
  return member;
}

template <class Visit>
void for_each_overload(a_symbol* functions, Visit visit) {
  find_overload(functions, [&](a_symbol* member) {
    visit(member);
    return false;
  });
}

// A name as it was written at one place.
struct a_locator {
  a_symbol_header* header = nullptr;
  a_source_position position{};
  a_symbol* symbol = nullptr;  // what was found for it, or made from it
  bool error_name = false;     // nothing is found for it, and its symbol enters no scope
  // What the name has besides its last word: a qualifier, an operator, template arguments. Null in C, and for
  // most names in C++; see qualified_names.h.
  const a_qualified_name* qualified = nullptr;
};

// The identifier that is the current token.
inline thread_local a_locator locator_for_curr_id{};

inline a_symbol* find_macro_symbol(const a_symbol_header* header) {
  return header->current_symbols[ns_macro];
}
inline a_symbol* find_keyword_symbol(const a_symbol_header* header) {
  return header->current_symbols[ns_keyword];
}

}  // namespace fe
