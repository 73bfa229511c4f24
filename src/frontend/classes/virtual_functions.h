// Virtual functions and bases.
//
// A class with virtual functions has a table of them for each place in its objects that points to one. It has
// no pointer of its own if its first ordinary base with a table can serve: the table then begins with that
// base's functions. The tables themselves are made when the IL is lowered (lower/virtual_tables.h).
#pragma once

#include <functional>

#include "frontend/diag/diagnostics.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_decl_parse_state;

// The class's own function that overrides the base's, or null. One that does so in a single base counts only
// if the function is seen through that.
a_symbol* own_override(const a_type* class_type, const a_symbol* function,
                       const std::function<bool(const a_type* base)>& is_seen_through = nullptr);

// For a member that has just been declared: sees whether it is virtual, and scans its `= 0`.
void declare_virtual_function(a_decl_parse_state& state, bool is_definition);

// For the end of the list of bases. Bases of bases come first, as they are built first.
void collect_virtual_bases(a_type* class_type);
// The end of a class definition. Before its layout it gets the fields that point to tables and hold virtual
// bases; after that its functions can be checked.
void add_fields_for_virtual_members(a_type* class_type);
void check_virtual_functions(a_type* class_type);

// The base whose table pointer is the class's, too, or null.
const a_base_class* base_with_shared_table(const a_type* class_type);
bool has_table_pointer(const a_type* class_type);  // its own or the shared one
inline bool has_virtual_bases(const a_type* class_type) {
  return class_type->class_type_supplement && class_type->class_type_supplement->virtual_base_classes;
}

// Reports an abstract class, of which there are no objects. Then the answer is false.
bool check_not_abstract(const a_type* type, a_source_position position,
                        an_error_code message = ec_abstract_class_object_not_allowed,
                        an_error_severity severity = es_error);

}  // namespace fe
