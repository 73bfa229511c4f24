// Builds expression nodes and simple statements. Nothing is checked or reported; errors pass through.
#pragma once

#include <initializer_list>

#include "frontend/il/il_def.h"

namespace fe {

an_expr_node* error_node();
an_expr_node* var_lvalue_expr(a_variable* variable);
an_expr_node* var_rvalue_expr(a_variable* variable);
an_expr_node* var_addr_expr(a_variable* variable);
an_expr_node* function_lvalue_expr(a_routine* routine);
an_expr_node* function_rvalue_expr(a_routine* routine);  // of pointer type
an_expr_node* function_addr_expr(a_routine* routine);    // the same, and the address counts as taken
an_expr_node* field_expr(a_field* field);
an_expr_node* alloc_node_for_allocated_constant(a_constant* constant);
an_expr_node* alloc_node_for_constant(const a_constant& constant);
an_expr_node* node_for_integer_constant(an_integer_value value, an_integer_kind kind);

// `operands` is the head of a chain.
void set_node_operator(an_expr_node* node, an_expr_operator_kind op, a_type* type, bool is_lvalue,
                       an_expr_node* operands);
an_expr_node* make_operator_node(an_expr_operator_kind op, a_type* type, an_expr_node* operands);
an_expr_node* make_lvalue_operator_node(an_expr_operator_kind op, a_type* type, an_expr_node* operands);

// Chains the nodes and returns the first: `make_operator_node(eok_add, type, chain({a, b}))`.
an_expr_node* chain(std::initializer_list<an_expr_node*> nodes);

// These mark their node as compiler_generated, and take the operand off its chain.
an_expr_node* add_cast(an_expr_node* expr, a_type* type);
an_expr_node* add_cast_if_necessary(an_expr_node* expr, a_type* type);
an_expr_node* add_address_of_to_node(an_expr_node* expr);
an_expr_node* add_indirection_to_node(an_expr_node* expr);
an_expr_node* add_ref_indirection_to_node(an_expr_node* expr);  // eok_indirect; the operand becomes a pointer
an_expr_node* make_comma_node(an_expr_node* first, an_expr_node* second);
an_expr_node* vector_lvalue_proj_expr(an_expr_node* vector, a_type* type, const char* selector);

// `object.field`, or `object->field` for a pointer.
an_expr_node* field_lvalue_selection_expr(an_expr_node* object, a_field* field);

void set_expr_result_not_used(an_expr_node* expr);

// The target keeps its place in its chain, and what is known about its use.
void overwrite_node(an_expr_node* target, const an_expr_node* source);

// The copy shares the operands.
an_expr_node* copy_node(const an_expr_node* node);

// The statements of a statement expression are shared.
an_expr_node* copy_expr_tree(const an_expr_node* expr);

a_statement* alloc_expr_statement(an_expr_node* expr);

// `to` keeps its place in its list.
void copy_statement(const a_statement* from, a_statement* to);

// Returns what the statement was, now the only one in the block.
a_statement* change_statement_into_block(a_statement* statement);

// The type in which `a op= b` is computed.
a_type* compound_assignment_operation_type(const an_expr_node* node);
a_type_kind binary_operation_type_kind(an_expr_operator_kind op, const a_type* left, const a_type* right);

}  // namespace fe
