// What a name stands for at the current point of the source.
//
// Each lookup answers null for a locator in error. It leaves its answer in the locator, and answers a
// locator that has a symbol with that symbol: clear it before another kind of lookup.
//
// In C the head of a name chain is the answer. In C++ the scopes with members are searched on the way out,
// from the innermost to the one that holds the head of the chain. Answers are never projections; but the
// members of overload sets may be.
#pragma once

#include "frontend/driver/settings.h"
#include "frontend/symbols/sought_names.h"
#include "frontend/symbols/translation_units.h"

namespace fe {

// Among the ordinary identifiers. A name that only an `extern` in a closed block declares is declared
// again, with a warning.
a_symbol* normal_id_lookup(a_locator& locator, a_sought sought = a_sought::any);
// The typedef, or in C++ the tag, that the name stands for, or null. It declares nothing and leaves no
// answer.
a_symbol* type_name_lookup(const a_symbol_header* header);
// The only type of that name in a class of the innermost namespace, for old programs.
a_symbol* find_nested_type(const a_symbol_header* header);
a_symbol* type_name_lookup(const a_locator& locator);  // of a name with a qualifier
// The same in C++, where a tag is an ordinary name too.
a_symbol* innermost_ordinary_name(const a_symbol_header* header);
// The innermost ordinary symbol as the table has it, without builtins that are still pending.
inline a_symbol* peek_id_lookup(const a_symbol_header* header) {
  return is_cplusplus() ? innermost_ordinary_name(header)
                        : known_to_translation_unit(header->current_symbols[ns_ordinary]);
}

// Where an operator stands: its functions, but for those of the classes around it.
a_symbol* nonmember_operator_lookup(a_symbol_header* header);

// Only in the scope that receives declarations.
a_symbol* curr_scope_id_lookup(a_locator& locator, a_name_space name_space = ns_ordinary);
a_symbol* file_scope_id_lookup(a_locator& locator);

// The innermost tag of the name, of whatever kind.
a_symbol* curr_tag_symbol(a_locator& locator);
// The same behind `friend class`, which doesn't look out of the innermost namespace.
a_symbol* friend_class_lookup(a_locator& locator, a_sought sought);
// A member of a class, also one that a base or an anonymous member brings in.
a_symbol* class_qualified_id_lookup(a_locator& locator, a_type* class_type);
// In C++, a member of a class or its bases, or of an enumeration. In a namespace it finds only the own
// members; for the others see using_directives.h.
a_symbol* find_member(const a_scope* scope, const a_symbol_header* header);
// A label of the current function, or a local label of a block that is open.
a_symbol* find_label_symbol(const a_symbol_header* header);

// The extern symbol to which a declaration with linkage refers. In C++ it is of the same namespace, unless
// both have C's language linkage; and `routine_type`, null for a variable, chooses among overloads.
a_symbol* find_external_symbol(const a_locator& locator, const a_type* routine_type = nullptr);

}  // namespace fe
