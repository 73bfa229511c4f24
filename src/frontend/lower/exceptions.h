// What leads an exception to its handler, and destroys objects on the way.
//
// The library that programs are linked with keeps a stack of entries. A function with objects to destroy has
// one, with a table of regions: a region says what to destroy first if an exception leaves the current point,
// and which region remains then. `__eh_curr_region` has the current one's number. A try block has an entry to
// which the library jumps back, and a table of the types that its handlers catch.
//
// Without exceptions nothing here does anything.
#pragma once

#include <vector>

#include "frontend/lower/temporaries.h"

namespace fe {

// For an object that has just entered the chain of living ones (objects.h), and whose place is known: the
// step that tells the library of it. Null if there is nothing to tell.
an_expr_node* enter_region(const a_dynamic_init* object, an_expr_node* place);
// The same for one that stays behind when those before it are gone.
an_expr_node* move_region(const a_dynamic_init* object);
// For one that hasn't been constructed yet, when it gets another place among the living objects.
void link_region(const a_dynamic_init* object);
// The step that makes the region of the newest object the current one; null for none.
an_expr_node* return_to_region(const a_dynamic_init* newest);
// A handler's region ends the exception.
void add_handler_region(const a_dynamic_init* handler);

// The step behind which any call may read and change the variable, as far as the back end knows.
an_expr_node* show_to_library(a_variable* variable);

// While the elements of an array are built, the library may have to destroy the first of them.
class an_element_guard {
 public:
  // `count` says how many there are. Their constructor's arguments have these temporaries.
  an_element_guard(an_expr_node* first, a_variable* count, a_routine* destructor,
                   const std::vector<a_dynamic_init*>& temporaries);

  an_expr_node* around(an_expr_node* loop);
  // Behind the construction of an element, when its temporaries are gone.
  an_expr_node* end_element(an_expr_node* construction) const;

 private:
  an_expr_sequence steps_;
  int outer_region_ = 0;
  int region_ = -1;  // without one nothing is to be done
  bool has_temporaries_ = false;
};

// For the end of a function: its entry goes in front of the body. Returns what every return must do before it
// leaves, or null.
an_expr_node* add_exception_entries(a_scope* body);

// The memory that `new` has got, until the object is there. It is entered before the object's arguments are
// lowered; the steps come behind the allocation and the construction.
void enter_storage(a_new_delete_supplement& creation);
// `placement` has the arguments that `operator delete` gets besides the memory.
an_expr_node* begin_storage(const a_new_delete_supplement& creation, a_variable* pointer,
                            const std::vector<a_variable*>& placement);
an_expr_node* end_storage(const a_new_delete_supplement& creation);

// For the end of the source: the functions that regions need besides destructors.
void define_region_routines();

void lower_throw(an_expr_node* node);

// Turns a try statement into tests of what the library reports.
class a_try_lowering {
 public:
  // Before its statements are lowered.
  explicit a_try_lowering(a_statement* statement);
  // Brackets each handler, behind the block.
  void begin_handler();
  void end_handler(const a_handler& handler);
  void finish();

 private:
  a_statement* const statement_;
  a_statement* const body_;
  an_expr_sequence entering_;
  a_variable* const entry_;
  std::vector<a_variable*> changed_variables_;
  a_dynamic_init* part_ = nullptr;  // the block, and then the handler, in the chain of living objects
  a_statement* clauses_ = nullptr;
  a_statement** next_clause_ = &clauses_;
  int number_ = 0;
};

// The exception that a handler has caught, as an object of that type.
an_expr_node* caught_object(a_type* type);

}  // namespace fe
