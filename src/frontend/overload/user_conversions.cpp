// Finds the functions that can convert an operand, and the best of them.
//
// Each is a candidate with one argument, the operand. Between functions that take it equally well the
// conversion of the result decides.
#include "frontend/overload/user_conversions.h"

#include <algorithm>

#include "frontend/classes/object_spaces.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/calls.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/member_access.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/overload/constructors.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/templates/deduction.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Stands for what a function would return.
an_operand make_result_of_type(a_type* type) {
  an_expr_node* node = alloc_expr_node(enk_temp_init);
  node->is_lvalue = is_reference_type(type);
  node->type = node->is_lvalue ? type_pointed_to(type) : rvalue_type(type);
  an_operand result = make_expression_operand(node);
  result.is_expiring = is_rvalue_reference_type(type) && result.is_lvalue();
  return result;
}

// An explicit one counts in the `direct` context only.
void add_conversion_functions(a_candidate_list& candidates, const an_operand& source, a_type* destination,
                              a_conversion_context context) {
  const an_arg_operand_list no_arguments;
  for (const a_conversion_function* function :
       conversion_functions_of(source.type, /*with_templates=*/true)) {
    a_symbol* symbol = function->function;
    if (symbol->kind == sk_function_template) symbol = function_for_conversion(*symbol->templ, destination);
    if (!symbol) continue;
    if (symbol->function->is_explicit && context != a_conversion_context::direct) continue;
    const size_t count = candidates.size();
    const a_conversion result = find_conversion(make_result_of_type(return_type_of(symbol->routine->type)),
                                                destination, a_conversion_context::standard);
    if (result.level != ml_none) add_candidates(candidates, symbol, {no_arguments, &source});
    if (candidates.size() > count) candidates.back().result = result;
  }
}

// A constructor makes the value of a class, to which a reference may be bound.
a_type* class_to_construct(a_type* destination) {
  a_type* type = is_reference_type(destination) ? type_pointed_to(destination) : destination;
  if (!is_class_struct_union_type(type)) return nullptr;
  return !is_reference_type(destination) || may_bind_temporary(destination) ? rvalue_type(type) : nullptr;
}

bool is_constructor(const a_symbol* function) {
  return function->function && function->function->special_kind == sfk_constructor;
}

void construct_from(an_operand& operand, const a_conversion& conversion) {
  a_type* type = class_to_construct(conversion.type);
  an_arg_operand_list arguments{operand};
  a_dynamic_init* init = construct_object(type, arguments, a_conversion_context::direct, operand.position);
  operand.ref_entry = nullptr;
  if (init)
    replace_operand(operand, make_temporary_operand(type, init));
  else
    conv_to_error_operand(operand);
}

}  // namespace

std::vector<const a_conversion_function*> conversion_functions_of(const a_type* type, bool with_templates) {
  std::vector<const a_conversion_function*> functions;
  if (!is_cplusplus() || !is_class_struct_union_type(type)) return functions;
  for (const a_type* each_class : class_and_bases(type)) {
    for (const a_conversion_function* function :
         each(each_class->class_type_supplement->conversion_functions)) {
      if (function->function->kind == sk_function_template && !with_templates) continue;
      const bool is_hidden =
          std::any_of(functions.begin(), functions.end(), [=](const a_conversion_function* nearer) {
            return nearer->function->member_of != function->function->member_of &&
                   f_identical_types(nearer->type, function->type);
          });
      if (!is_hidden) functions.push_back(function);
    }
  }
  return functions;
}

a_conversion find_user_conversion(const an_operand& source, a_type* destination,
                                  a_conversion_context context) {
  a_candidate_list candidates;
  add_conversion_functions(candidates, source, destination, context);
  if (a_type* type = class_to_construct(destination))
    add_converting_constructors(candidates, source, type, context);
  a_conversion conversion;
  conversion.type = destination;
  if (candidates.empty()) return conversion;
  select_best_candidate(candidates);
  conversion.level = ml_user_conversion;
  conversion.is_ambiguous = candidates.size() > 1;
  conversion.function = candidates[0].function;
  conversion.level_of_result = candidates[0].result.level;
  conversion.standard = candidates[0].result.standard;
  return conversion;
}

void apply_user_conversion(an_operand& operand, const a_conversion& conversion) {
  if (conversion.is_ambiguous)
    return error_in_operand(ec_ambiguous_conversion_function, operand, operand.type, conversion.type);
  if (is_constructor(conversion.function)) return construct_from(operand, conversion);
  an_operand function = make_function_operand(conversion.function, operand.position);
  set_object(function, operand);
  an_arg_operand_list no_arguments;
  replace_operand(operand, make_call(function, no_arguments, operand.end_position));
}

void convert_object_to_bool(an_operand& operand) {
  if (!is_cplusplus() || !is_class_struct_union_type(operand.type)) return;
  const a_conversion conversion = find_user_conversion(operand, bool_type(), a_conversion_context::direct);
  if (conversion.level != ml_none) apply_conversion(operand, conversion);
}

void convert_object_to_builtin_type(an_operand& operand, bool (*fits)(const a_type*)) {
  const a_conversion_function* chosen = nullptr;
  for (const a_conversion_function* function : conversion_functions_of(operand.type)) {
    const a_type* type = is_reference_type(function->type) ? type_pointed_to(function->type) : function->type;
    if (!fits(type)) continue;
    if (chosen) return error_in_operand(ec_ambiguous_conversion_to_builtin, operand, operand.type);
    chosen = function;
  }
  if (!chosen) return;
  a_conversion conversion;
  conversion.function = chosen->function;
  apply_user_conversion(operand, conversion);
  do_operand_transformations(operand);
}

}  // namespace fe
