// Tables of virtual functions, and what constructors do to lead objects to them.
//
// An entry tells the function and how far its object lies from the place that points to the table; the first
// entry is about the whole object. While a class with virtual bases is built or destroyed as a part of
// another, its bases don't lie where they would in an object of its own. So the class around it hands over a
// list of tables, by way of the part's own pointer to its table.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// Of the tables. Pointers to member functions have it, too.
struct a_table_entry_type {
  a_type* type = nullptr;
  a_field* distance = nullptr;  // added to the object's address
  a_field* number = nullptr;    // 0 in a table
  a_field* function = nullptr;
};
const a_table_entry_type& table_entry_type();
// Of its first two fields. The class is to blame for a value that doesn't fit.
a_constant* table_entry_number(a_targ_ptrdiff_t value, const a_type* class_type);

// Calls what the object's table has for the function. `object` is the address of an object of its class.
an_expr_node* virtual_call(an_expr_node* function, an_expr_node* object, an_expr_node* arguments,
                           a_type* type);
// The address of the part that points to the object's table, and the table's own. `pointer` has no side
// effects.
struct an_object_table {
  an_expr_node* place;
  an_expr_node* table;
};
an_object_table table_of_object(an_expr_node* pointer);
// Where the object begins whose part the pointer leads to.
an_expr_node* complete_object_address(an_expr_node* pointer);

// What constructors and destructors of a class with virtual functions or bases do besides. The statements go
// in front of the body, each behind the one before.
class a_table_setup {
 public:
  // `completeness` is the routine's parameter that tells whether it works on a complete object.
  a_table_setup(an_expr_node* self, const a_type* class_type, a_variable* completeness);

  a_statement* find_tables(bool is_constructor);
  // What the base needs before its own constructor or destructor runs, or null.
  an_expr_node* preparation_of_base(const a_base_class* base) const;
  a_statement* point_to_tables() const;

 private:
  an_expr_node* self() const;

  an_expr_node* const self_;
  const a_type* const class_type_;
  a_variable* const completeness_;
  a_variable* tables_ = nullptr;  // the list for this object, if the class has virtual bases
};

// For the end of the file scope: fills the tables that have been asked for.
void define_virtual_tables();

}  // namespace fe
