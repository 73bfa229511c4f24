// Names and their symbols: finding a name's header, making symbols, entering and removing them.
#pragma once

#include <string_view>
#include <vector>

#include "frontend/symbols/symbol.h"

namespace fe {

// The scope depth of what belongs to no scope: keywords and macros.
constexpr int no_scope_depth = -1;

// Names.

// The header of a name; it is made when the name is new.
a_symbol_header* find_symbol_header(std::string_view name);
a_symbol* find_macro_symbol_by_name(std::string_view name);

a_locator make_locator(std::string_view name, a_source_position position = {});
// The locator of a name that is missing or in error, at error_position.
a_locator make_error_locator();

// Symbols that aren't entered yet.

// Without a header the name is "<error>".
a_symbol* alloc_symbol(a_symbol_kind kind, a_symbol_header* header, a_source_position position);
// Also clears what belongs to the symbol's old kind. The name space must stay the same.
void set_symbol_kind(a_symbol* symbol, a_symbol_kind kind);
// The locator remembers the symbol.
a_symbol* make_symbol(a_symbol_kind kind, a_locator& locator);
// A symbol of the declaration scope for something without a name: a tag, a parameter, a member.
a_symbol* make_unnamed_symbol(a_symbol_kind kind, a_source_position position);
bool is_unnamed_symbol(const a_symbol* symbol);

// Entering. A second symbol of a name in one scope and name space is an error, unless `quiet` is set; it is
// entered all the same. A field that enters a struct's scope becomes its member.

void add_symbol_to_symbol_table(a_symbol* symbol, int scope_depth, bool quiet = false);
a_symbol* enter_symbol(a_symbol_kind kind, a_locator& locator, int scope_depth, bool quiet = false);
a_symbol* full_enter_symbol(std::string_view name, a_symbol_kind kind, int scope_depth);
a_symbol* enter_copy_of_symbol(const a_symbol* symbol, int scope_depth, bool quiet = false);
a_symbol* enter_typedef_symbol(a_type* type, a_locator& locator, int scope_depth, bool quiet = false);
a_symbol* enter_keyword(int token, std::string_view text);
a_symbol* enter_extern_symbol(a_symbol_kind kind, const a_locator& locator);
// Enters the symbol of an undeclared name, so that its later uses draw no further message.
void enter_undefined_symbol(a_symbol* symbol);
// Enters the symbols of a prototype scope that has ended into the innermost scope.
void reactivate_prototype_scope_symbols(a_symbol* first);

// Makes a routine symbol and puts it beside `earlier`, a routine or an overload set. A routine gives its
// place in its scope to a new set.
a_symbol* enter_overloaded_symbol(a_locator& locator, a_symbol* earlier, a_symbol_kind kind = sk_routine);
// Functions of several scopes, as one set that belongs to none.
a_symbol* make_joint_overload_set(const std::vector<a_symbol*>& functions);

// The set, which may be left empty, stays.
void remove_from_overload_set(a_symbol* member, a_symbol* set);

// Takes the symbol out of its name chain and its scope, which must still be open.
void remove_symbol(a_symbol* symbol);
// Only takes it out of its name chain.
void unlink_symbol_from_symbol_table(a_symbol* symbol);

// Symbols and their IL entities.

// Gives the entity its symbol, the symbol's name and, unless it has one, its position.
void set_source_corresp(a_source_correspondence& entity, a_symbol* symbol);
// Null for a symbol that has no entity.
a_source_correspondence* source_corresp_entry_for_symbol(const a_symbol* symbol);
// Of a class or a namespace.
const a_symbol* symbol_of_scope(const a_scope& scope);
// Gives the entity the name that the linker sees, and keeps the source's as the unmangled one.
void set_mangled_name(a_source_correspondence& entity, std::string_view name);

}  // namespace fe
