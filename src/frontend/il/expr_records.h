// The records of expressions. Operands are chained through `next`, so an operation points to its first only.
#pragma once

#include "frontend/il/type_records.h"

namespace fe {

enum an_expr_node_kind : uint8_t {
  enk_error,
  enk_operation,
  enk_constant,
  enk_variable,
  enk_field,
  enk_temp_init,    // a temporary with its initialisation: a compound or vector literal
  enk_statement,    // `({ ... })`
  enk_reuse_value,  // the value of an earlier enk_temp_init, as in `a ?: b`
  enk_routine,
  enk_new_delete,
  enk_lambda,
  enk_typeid,
  enk_throw,
};

enum an_expr_operator_kind : uint8_t {
#define OPERATOR(kind, text) kind,
#include "frontend/il/operators.def"
  eok_last
};

constexpr bool is_incr_or_decr_operator(an_expr_operator_kind op) {
  return op >= eok_post_incr && op <= eok_pre_decr;
}
constexpr bool is_comparison_operator(an_expr_operator_kind op) { return op >= eok_eq && op <= eok_le; }
constexpr bool is_assignment_operator(an_expr_operator_kind op) {
  return op >= eok_assign && op <= eok_psubtract_assign;
}
// Of an lvalue in C++; in C they have a value only.
constexpr bool may_return_lvalue(an_expr_operator_kind op) {
  return is_assignment_operator(op) || op == eok_pre_incr || op == eok_pre_decr || op == eok_comma ||
         op == eok_question;
}
constexpr bool is_compound_assignment_operator(an_expr_operator_kind op) {
  return is_assignment_operator(op) && op != eok_assign;
}
constexpr an_expr_operator_kind operator_of_compound_assignment(an_expr_operator_kind assignment) {
  constexpr an_expr_operator_kind operators[] = {eok_add,       eok_subtract, eok_multiply, eok_divide,
                                                 eok_remainder, eok_shiftl,   eok_shiftr,   eok_and,
                                                 eok_or,        eok_xor,      eok_padd,     eok_psubtract};
  static_assert(sizeof operators / sizeof *operators == eok_psubtract_assign - eok_assign);
  return operators[assignment - eok_add_assign];
}

struct a_new_delete_supplement {
  a_type* type = nullptr;         // of the object, or of an array's elements
  an_expr_node* count = nullptr;  // of the elements of `new T[count]`
  a_routine* routine = nullptr;  // `operator new` or `operator delete`; null for placement in memory as it is
  an_expr_node* arguments = nullptr;  // of `operator new` behind the size; the operand of `delete`
  a_dynamic_init* dynamic_init = nullptr;
  a_routine* destructor = nullptr;    // of `delete`
  a_routine* deallocation = nullptr;  // of `new`: what frees the memory if an exception prevents the object
  a_dynamic_init* storage = nullptr;  // lowering's own: the memory until then, as a living object
  bool is_new = false;
  bool is_array = false;
};

struct a_lambda_capture {
  a_lambda_capture* next = nullptr;
  a_variable* variable = nullptr;  // null for `this`
  a_field* closure_field = nullptr;
  a_source_position position;
  bool by_reference = false;
};

struct a_lambda {
  a_lambda_capture* captures = nullptr;
  a_type* closure_class = nullptr;
  a_routine* call_operator = nullptr;
  a_dynamic_init* closure_init = nullptr;
};

struct a_typeid_operand {
  a_type* type = nullptr;
  an_expr_node* expr = nullptr;  // instead
};

struct a_throw_supplement {
  a_type* type = nullptr;
  a_dynamic_init* dynamic_init = nullptr;  // of the exception object; null to throw the present one again
  a_routine* destructor = nullptr;
};

struct an_expr_node {
  a_type* type = nullptr;
  an_expr_node* next = nullptr;  // the next operand or argument
  an_expr_node_kind kind = enk_error;
  bool is_lvalue = false;  // the node designates an object; otherwise it yields the value
  bool result_is_not_used = false;

  struct {
    an_expr_operator_kind kind = eok_last;
    a_type_kind type_kind = tk_unknown;  // the kind of type in which it is carried out
    bool returns_lvalue_instead_of_usual_rvalue = false;
    bool compiler_generated = false;
    bool is_gnu_two_operand_question_mark = false;
    bool pointer_operand_is_second = false;
    bool is_virtual_call = false;
    bool initializes =
        false;  // an assignment to an object without a value, where a call may build its result
  } operation;

  union {
    an_expr_node* operands = nullptr;   // enk_operation
    a_constant* constant;               // enk_constant
    a_variable* variable;               // enk_variable
    a_field* field;                     // enk_field
    a_dynamic_init* dynamic_init;       // enk_temp_init
    a_statement* statement;             // enk_statement
    a_dynamic_init* reused_value_init;  // enk_reuse_value
    a_routine* routine;                 // enk_routine
    a_new_delete_supplement* new_delete;
    a_lambda* lambda;
    a_typeid_operand* typeid_operand;
    a_throw_supplement* throw_supplement;
  };
  const char* component_selector = nullptr;  // eok_vector_proj: "xz", "s13", "hi", "even"

  a_source_range expr_range;
  a_source_position operator_position;
};

inline bool is_operation(const an_expr_node* node, an_expr_operator_kind op) {
  return node->kind == enk_operation && node->operation.kind == op;
}

}  // namespace fe
