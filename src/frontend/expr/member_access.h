// Members of a class in expressions, in C++.
#pragma once

#include <optional>

#include "frontend/expr/operand.h"
#include "frontend/symbols/base_classes.h"

namespace fe {

struct a_locator;

// The member of the object, an lvalue or a value of the class. A name with a qualifier says to which base it
// belongs.
an_operand select_member(const an_operand& object, a_symbol* member, const a_locator& name);

// The same of `*this`, for a name without an object. A nonstatic member where there is no such object is an
// error.
an_operand make_implicit_member_operand(a_symbol* member, const a_locator& name);

// While the type behind the "->" of a member function is scanned, whose parameters have no variables yet: its
// class, of which the members so far are known. Null elsewhere.
a_type* class_of_declared_function();
// Meanwhile, those of its `*this`.
inline thread_local a_type_qualifier_set qualifiers_of_declared_function = TQ_NONE;

// `this`, also that of a function around a lambda; null where there is none.
std::optional<an_operand> value_of_this(bool is_needed = true);

// The part of a class object that is of a base class. An ambiguous or inaccessible base is reported.
void select_base(an_operand& object, const a_type* base);

// The same for a base that the object's class lists, or a virtual one of any of its bases. There may be
// others of that class.
void select_listed_base(an_operand& object, const a_base_class* base);

bool is_accessible(const a_base_path& path);

// The class of which the object may be a base's part that select_base has made.
const a_type* class_of_whole_object(const an_operand& object);

// Gives a member function the object on which it is called.
void set_object(an_operand& function, const an_operand& object);

// A member may belong to a base of the object's class; then the object becomes that part of it.
void select_owner_of(const a_symbol* member, an_operand& object);

}  // namespace fe
