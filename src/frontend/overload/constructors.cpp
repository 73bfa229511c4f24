// Initialises class objects. The choice among constructors is that among any overloaded functions.
#include "frontend/overload/constructors.h"

#include <algorithm>
#include <functional>

#include "frontend/classes/object_spaces.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/ref_entries.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/overload/arguments.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_symbol* declared_constructors(const a_type* class_type) {
  const a_class_type_supplement* info = f_skip_typerefs(class_type)->class_type_supplement;
  return info ? info->constructors : nullptr;
}

void remove_explicit_ones(a_candidate_list& candidates, size_t first) {
  const auto is_explicit = [](const a_candidate_function& candidate) {
    return candidate.function->function->is_explicit;
  };
  candidates.erase(std::remove_if(candidates.begin() + first, candidates.end(), is_explicit),
                   candidates.end());
}

// The place where the object will be.
an_operand make_place_of_object(a_type* type) {
  an_expr_node* node = alloc_expr_node(enk_temp_init);
  node->type = type;
  node->is_lvalue = true;
  return make_expression_operand(node);
}

a_symbol* select_constructor(a_type* type, const an_arg_operand_list& arguments, a_conversion_context context,
                             a_source_position position) {
  a_symbol* constructors = declared_constructors(type);
  const an_operand place = make_place_of_object(type);
  const a_call call{arguments, &place, nullptr, context};
  a_candidate_list candidates;
  add_candidates(candidates, constructors, call);
  if (context != a_conversion_context::direct) remove_explicit_ones(candidates, 0);
  select_best_candidate(candidates);
  if (candidates.size() == 1) return candidates[0].function;
  report_failed_selection(candidates, constructors, call, position);
  return nullptr;
}

an_expr_node* chain_arguments(const an_arg_operand_list& arguments) {
  an_expr_node* first = nullptr;
  an_expr_node** link = &first;
  for (const an_operand& argument : arguments) {
    *link = make_node_from_operand(argument);
    link = &(*link)->next;
  }
  return first;
}

bool is_new_object(const an_operand& operand) {
  return operand.is_expression() && operand.expr->kind == enk_temp_init && operand.expr->dynamic_init &&
         !operand.expr->dynamic_init->is_reused_value && !operand.expr->dynamic_init->is_compound_literal;
}

}  // namespace

void add_converting_constructors(a_candidate_list& candidates, const an_operand& source,
                                 const a_type* class_type, a_conversion_context context) {
  a_symbol* constructors = declared_constructors(class_type);
  if (!constructors) return;
  const size_t first = candidates.size();
  const an_arg_operand_list arguments{source};
  add_candidates(candidates, constructors, {arguments, nullptr, nullptr, a_conversion_context::standard});
  if (context != a_conversion_context::direct) remove_explicit_ones(candidates, first);
  for (size_t i = first; i < candidates.size(); ++i) candidates[i].result.level = ml_exact;
}

bool has_constructors(const a_type* type) {
  return is_class_struct_union_type(type) && declared_constructors(type);
}

a_dynamic_init* construct_object(a_type* type, an_arg_operand_list& arguments, a_conversion_context context,
                                 a_source_position position) {
  if (std::any_of(arguments.begin(), arguments.end(), std::mem_fn(&an_operand::is_error))) return nullptr;
  a_symbol* constructor = select_constructor(type, arguments, context, position);
  if (!constructor) return nullptr;
  ref_entry(constructor, position);
  a_routine* routine = routine_for_object_space(constructor, object_space_of(type));
  if (expr_stack->potentially_evaluated) routine->called = true;
  if (!process_call_argument_list(arguments, routine->type, routine, position)) return nullptr;
  a_dynamic_init* init = alloc_dynamic_init(dik_constructor);
  init->object = alloc_record<an_object_init>();
  init->object->constructor = routine;
  init->object->arguments = chain_arguments(arguments);
  return init;
}

a_dynamic_init* initialize_object_from(an_operand& operand, a_type* type) {
  if (is_new_object(operand)) return operand.expr->dynamic_init;
  if (operand.is_lvalue() && declared_constructors(type)) {
    an_arg_operand_list arguments{operand};
    a_candidate_list candidates;
    add_converting_constructors(candidates, operand, type, a_conversion_context::copy);
    if (!candidates.empty())
      return construct_object(type, arguments, a_conversion_context::standard, operand.position);
  }
  do_operand_transformations(operand);
  if (operand.is_error()) return nullptr;
  a_dynamic_init* init = alloc_dynamic_init(operand.is_constant() ? dik_constant : dik_expression);
  if (operand.is_constant())
    init->constant = alloc_unshared_constant(operand.constant);
  else
    init->expression = operand.expr;
  return init;
}

}  // namespace fe
