// Overload resolution. Each member that can take the arguments is a candidate, with a match level for each
// argument. The winner must be among the best for every argument; of several builtins that are, the one
// whose conversions are the most natural wins. Programs call few builtins often, so winners are remembered.
#include "frontend/overload/resolution.h"

#include <algorithm>
#include <functional>
#include <map>
#include <tuple>

#include "frontend/host/memory.h"
#include "frontend/il_text/il_text.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/compare.h"
#include "frontend/types/folding.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// From best to worst.
enum a_match_level : unsigned char { ml_exact, ml_qualifiers_added, ml_std_conversion, ml_ellipsis, ml_none };

struct a_candidate_function {
  a_symbol* function;
  std::vector<a_match_level> levels;  // by argument
  int scalars_widened = 0;
  int promotions = 0;
  int conversions_to_double = 0;

  // Less is better.
  auto tie_break() const { return std::tuple(scalars_widened, -promotions, conversions_to_double); }
};

using a_candidate_list = std::vector<a_candidate_function>;

a_match_level determine_arg_match_level(const an_operand& argument, a_type* parameter,
                                        a_candidate_function& candidate) {
  if (is_void_type(argument.type)) return ml_none;
  if (f_types_are_compatible(argument.type, parameter, TCF_IGNORE_QUALIFIERS)) return ml_exact;
  if (is_integral_type(argument.type) && is_opencl_sampler(parameter)) return ml_exact;
  a_std_conv_descr conversion;
  if (is_class_struct_union_type(parameter) ||
      !impl_conversion_possible(conversion_source(argument), parameter, ec_simple_incompatible_param,
                                conversion, CONV_STRICT))
    return ml_none;
  const bool keeps_pointee = is_pointer_type(argument.type) && is_pointer_type(parameter) &&
                             f_types_are_compatible(type_pointed_to(argument.type),
                                                    type_pointed_to(parameter), TCF_IGNORE_QUALIFIERS);
  if (keeps_pointee && conversion.message == ec_no_error) return ml_qualifiers_added;
  const a_type* lane = f_skip_typerefs(skip_vector_type(parameter));
  candidate.scalars_widened += is_vector_type(parameter);
  candidate.promotions += conversion.promotion;
  candidate.conversions_to_double += lane->kind == tk_float && lane->float_kind == fk_double;
  return ml_std_conversion;
}

bool determine_function_viability(a_candidate_function& candidate, const an_arg_operand_list& arguments) {
  const a_routine_type_supplement* info = routine_type_info(candidate.function->routine->type);
  const a_param_type* parameter = info->param_type_list;
  const size_t parameter_count = list_length(parameter);
  if (arguments.size() < parameter_count || (arguments.size() > parameter_count && !info->has_ellipsis))
    return false;
  for (const an_operand& argument : arguments) {
    const a_match_level level =
        parameter ? determine_arg_match_level(argument, parameter->type, candidate) : ml_ellipsis;
    if (level == ml_none) return false;
    candidate.levels.push_back(level);
    if (parameter) parameter = parameter->next;
  }
  return true;
}

// In the order of their declarations.
a_candidate_list try_overloaded_function_match(const a_symbol* overload_set,
                                               const an_arg_operand_list& arguments) {
  a_candidate_list candidates;
  for (a_symbol* member = overload_set->overloads; member; member = member->next_in_name_chain) {
    a_candidate_function candidate{skip_projection(member), {}};
    if (determine_function_viability(candidate, arguments)) candidates.push_back(std::move(candidate));
  }
  std::reverse(candidates.begin(), candidates.end());
  return candidates;
}

template <class Predicate>
void keep_only(a_candidate_list& candidates, Predicate keep) {
  candidates.erase(std::remove_if(candidates.begin(), candidates.end(), std::not_fn(keep)), candidates.end());
}

void break_ties_of_builtins(a_candidate_list& candidates) {
  const auto is_builtin = [](const a_candidate_function& candidate) {
    return candidate.function->routine->builtin_function_kind != bfk_none;
  };
  if (!std::all_of(candidates.begin(), candidates.end(), is_builtin)) return;
  auto best = candidates.front().tie_break();
  for (const a_candidate_function& candidate : candidates) best = std::min(best, candidate.tie_break());
  keep_only(candidates, [&](const a_candidate_function& candidate) { return candidate.tie_break() == best; });
}

// Leaves the winner, or the rivals of an ambiguous call.
void select_best_candidate_functions(a_candidate_list& candidates) {
  if (candidates.empty()) return;
  std::vector<a_match_level> best = candidates.front().levels;
  for (const a_candidate_function& candidate : candidates)
    for (size_t i = 0; i < best.size(); ++i) best[i] = std::min(best[i], candidate.levels[i]);

  const auto is_best_for_all = [&](const a_candidate_function& candidate) {
    return candidate.levels == best;
  };
  if (std::any_of(candidates.begin(), candidates.end(), is_best_for_all)) {
    keep_only(candidates, is_best_for_all);
    break_ties_of_builtins(candidates);
    return;
  }
  keep_only(candidates, [&](const a_candidate_function& candidate) {
    return !std::equal(best.begin(), best.end(), candidate.levels.begin(), std::not_equal_to());
  });
}

void report_failure(const a_symbol* overload_set, const a_candidate_list& rivals,
                    const an_arg_operand_list& arguments, a_source_position position) {
  a_diagnostic message(es_error, rivals.empty() ? ec_no_matching_function : ec_ambiguous_overloaded_function,
                       position, {overload_set});
  for (const a_candidate_function& rival : rivals)
    message.add_diag_info(ec_candidate_function_line, {rival.function});
  std::string types;
  for (const an_operand& argument : arguments)
    types += (types.empty() ? "" : ", ") + form_type(argument.type);
  if (!arguments.empty()) message.add_diag_info(ec_argument_types_are, {types});
  message.issue();
}

// All that the choice depends on: the set, which is known by its newest member as it may grow, and of each
// argument the type and whether it is a null pointer constant.
using a_call_signature = std::pair<const a_symbol*, std::vector<std::pair<const a_type*, bool>>>;

struct the_resolved_calls {
  std::map<a_call_signature, a_symbol*> winners;
};

a_call_signature signature_of_call(const a_symbol* overload_set, const an_arg_operand_list& arguments) {
  a_call_signature signature{overload_set->overloads, {}};
  for (const an_operand& argument : arguments)
    signature.second.emplace_back(argument.type,
                                  argument.is_constant() && is_null_pointer_constant(argument.constant));
  return signature;
}

}  // namespace

a_symbol* select_overloaded_function(a_symbol* overload_set, const an_arg_operand_list& arguments,
                                     a_source_position position) {
  if (std::any_of(arguments.begin(), arguments.end(), std::mem_fn(&an_operand::is_error))) return nullptr;
  a_symbol*& winner = run_state<the_resolved_calls>().winners[signature_of_call(overload_set, arguments)];
  if (winner) return winner;
  a_candidate_list candidates = try_overloaded_function_match(overload_set, arguments);
  select_best_candidate_functions(candidates);
  if (candidates.size() == 1)
    winner = candidates.front().function;
  else
    report_failure(overload_set, candidates, arguments, position);
  return winner;
}

}  // namespace fe
