// The records of statements, and of initialisations that happen at run time.
#pragma once

#include "frontend/il/entry.h"

namespace fe {

enum a_statement_kind : uint8_t {
  stmk_expr,
  stmk_if,
  stmk_while,
  stmk_goto,  // also break and continue
  stmk_label,
  stmk_return,
  stmk_block,
  stmk_end_test_while,  // do ... while
  stmk_for,
  stmk_switch_case,
  stmk_switch,
  stmk_init,
  stmk_asm,
  stmk_decl,
  stmk_assigned_goto,
  stmk_empty,
  stmk_try_block,
};

struct a_block {
  a_source_position final_position;  // of the closing brace
  a_scope* assoc_scope = nullptr;    // null if nothing is declared
  bool end_of_block_reachable = true;
  bool is_statement_expression = false;
  bool is_function_try_block = false;  // the initialisations of members belong to it, too
};

struct a_for_loop {
  a_statement* initialization = nullptr;
  an_expr_node* increment = nullptr;
  a_scope* for_init_scope = nullptr;
  int unrollfactor = -1;  // negative: no `#pragma unroll`
};

struct a_switch_case_entry {
  a_statement* stmt = nullptr;
  a_constant* case_value = nullptr;  // null for default
  a_constant* range_end = nullptr;   // of `case a ... b`
  a_switch_case_entry* next = nullptr;
  a_switch_case_entry* next_on_sorted_list = nullptr;
  a_source_position position;
  bool reachable_by_fall_through = true;
};

struct a_switch_stmt_descr {
  a_switch_case_entry* cases = nullptr;  // in source order
  a_switch_case_entry* default_case = nullptr;
  a_switch_case_entry* sorted_cases = nullptr;
};

// A catch clause.
struct a_handler {
  a_handler* next = nullptr;
  a_variable* parameter = nullptr;  // null for `...`
  a_dynamic_init* dynamic_init = nullptr;
  a_routine* destructor = nullptr;  // of the parameter
  a_statement* statement = nullptr;
  a_source_position position;
};

struct a_statement {
  a_source_position position;
  a_source_position end_position;
  a_statement* next = nullptr;
  an_attribute* attributes = nullptr;
  a_statement_kind kind = stmk_empty;
  an_expr_node* expr = nullptr;  // the expression, condition, selector, target or returned value

  union {
    a_statement* then_statement = nullptr;  // stmk_if
    a_statement* loop_statement;            // stmk_while, stmk_end_test_while, stmk_for
    a_statement* body_statement;            // stmk_switch
    a_statement* statements;                // stmk_block, stmk_try_block
    a_statement* switch_statement;          // stmk_switch_case
    a_label* label;                         // stmk_goto, stmk_label
    a_dynamic_init* dynamic_init;           // stmk_init; of a stmk_return the result, if it is a class object
    an_asm_entry* asm_entry;                // stmk_asm
    an_il_entity_list_entry* entities;      // stmk_decl
  };
  union {
    a_statement* else_statement = nullptr;  // stmk_if
    a_for_loop* for_loop;                   // stmk_for
    a_switch_stmt_descr* switch_descr;      // stmk_switch
    a_block* block;                         // stmk_block
    a_switch_case_entry* case_entry;        // stmk_switch_case
    a_handler* handlers;                    // stmk_try_block
  };
};

enum a_dynamic_init_kind : uint8_t {
  dik_none,
  dik_zero,
  dik_constant,
  dik_expression,
  dik_nonconstant_aggregate,  // `constant` has members of kind ck_dynamic_init
  dik_constructor,            // `object` has the constructor and its arguments
  dik_bitwise_copy,           // of an object in `expression`, from any address space
};

// What the initialisation of an object needs if its class has constructors or a destructor.
//
// For an array, constructor and destructor are called for each element. An array that is copied is its
// constructor's first argument, and gives an element to each call.
struct an_object_init {
  a_routine* constructor = nullptr;         // of dik_constructor
  an_expr_node* arguments = nullptr;        // without `this`
  a_routine* destructor = nullptr;          // null if nothing happens at the end of the object's life
  bool value_initialization = false;        // the object is filled with zeros first
  bool lives_as_long_as_reference = false;  // a temporary that a reference is bound to
  bool is_base = false;                     // a part of a larger object, which sees to its virtual bases
  an_expr_node* preparation = nullptr;      // of a base, before its constructor or destructor is called
  bool builds_outer_object = false;         // a value of `c ? a : b` or `a, b`, which is that object
  bool is_returned = false;                 // the variable is the function's result: the caller destroys it

  // Of a return: the object that is copied, unless the function builds it as its result.
  a_variable* returned_variable = nullptr;

  // Lowering's own; see objects.h.
  a_dynamic_init* earlier_object = nullptr;  // that lives when this one is made
  size_t depth = 0;                          // the number of objects from the first to this one
  an_expr_node* place = nullptr;             // of what is no variable
  a_variable* is_constructed = nullptr;      // a flag, if the object may not exist
  bool ends_by_exception_only = false;       // nothing else destroys it
  an_expr_node* exit = nullptr;  // of a try block or handler, which is left like an object: what that takes
};

struct a_dynamic_init {
  an_object_init* object = nullptr;  // null in C
  a_variable* variable = nullptr;    // null for a temporary
  a_constant* constant = nullptr;
  an_expr_node* expression = nullptr;
  a_dynamic_init_kind kind = dik_none;
  bool is_compound_literal = false;
  bool is_reused_value = false;  // an enk_reuse_value refers to it
};

}  // namespace fe
