// Finds what a call of a class object means.
#include "frontend/overload/object_calls.h"

#include <algorithm>
#include <functional>

#include "frontend/expr/calls.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/member_access.h"
#include "frontend/host/scoped_value.h"
#include "frontend/overload/candidates.h"
#include "frontend/overload/user_conversions.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

an_operand report_failure(const a_candidate_list& rivals, a_symbol* operators, const a_call& call) {
  const a_source_position position = call.object->position;
  const bool has_surrogate =
      std::any_of(rivals.begin(), rivals.end(), std::mem_fn(&a_candidate_function::surrogate));
  if (operators && !has_surrogate) {
    report_failed_selection(rivals, operators, call, position);
  } else {
    a_diagnostic message(es_error, rivals.empty() ? ec_bad_call_of_class_object : ec_ambiguous_class_call,
                         position, {call.object->type});
    add_rivals(message, rivals);
    message.issue();
  }
  return make_error_operand();
}

// The function, with its object, or the pointer.
an_operand make_callee(const a_candidate_function& chosen, const an_operand& object) {
  an_operand function =
      make_function_operand(chosen.surrogate ? chosen.surrogate : chosen.function, object.position);
  set_object(function, object);
  if (!chosen.surrogate) return function;
  an_arg_operand_list no_arguments;
  return make_call(function, no_arguments, object.end_position);
}

}  // namespace

an_operand call_object(an_operand object, an_arg_operand_list& arguments, a_source_position end) {
  if (object.is_error() ||
      std::any_of(arguments.begin(), arguments.end(), std::mem_fn(&an_operand::is_error)))
    return make_error_operand();
  a_type* type = f_skip_typerefs(object.type);
  complete_class_if_possible(type);
  const a_call call{arguments, &object};
  a_candidate_list candidates;
  a_symbol* operators =
      type->assoc_scope ? find_member(type->assoc_scope, operator_function_header(tok_lparen)) : nullptr;
  if (operators) add_candidates(candidates, operators, call);
  for (const a_conversion_function* function : conversion_functions_of(type))
    add_surrogate(candidates, function->function, call);
  select_best_candidate(candidates);
  if (candidates.size() != 1) return report_failure(candidates, operators, call);
  const a_scoped_value naming(naming_class, type);
  an_operand callee = make_callee(candidates[0], object);
  return make_call(callee, arguments, end);
}

}  // namespace fe
