// Finds the function that a call of an overload set means. Programs call few builtins often, so these choices
// are remembered.
#include "frontend/overload/resolution.h"

#include <algorithm>
#include <functional>
#include <map>

#include "frontend/host/memory.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/overload/arguments.h"
#include "frontend/symbols/argument_lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/folding.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// All that the choice of a builtin depends on: the set, which is known by its newest member as it may grow,
// and of each argument the type and whether it is a null pointer constant.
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

// Most calls need no conversion, and one look at each builtin finds that.
a_symbol* find_exact_match(a_symbol* overload_set, const an_arg_operand_list& arguments) {
  a_symbol* match = find_overload(overload_set, [&](a_symbol* function) {
    const a_routine* routine = skip_projection(function)->routine;
    const a_param_type* parameter = routine_type_info(routine->type)->param_type_list;
    for (const an_operand& argument : arguments) {
      if (!parameter || f_skip_typerefs(argument.type) != f_skip_typerefs(parameter->type)) return false;
      parameter = parameter->next;
    }
    return parameter == nullptr;
  });
  return skip_projection(match);
}

}  // namespace

bool takes_values_only(a_symbol* functions, const an_arg_operand_list& arguments) {
  const auto is_class = [](const an_operand& argument) { return is_class_struct_union_type(argument.type); };
  const auto is_no_builtin = [](a_symbol* function) {
    function = skip_projection(function);
    return function->kind != sk_routine || function->routine->builtin_function_kind == bfk_none;
  };
  return std::none_of(arguments.begin(), arguments.end(), is_class) &&
         !find_overload(functions, is_no_builtin);
}

a_symbol* select_overloaded_builtin(a_symbol* overload_set, const an_arg_operand_list& arguments,
                                    a_source_position position) {
  if (has_error(arguments)) return nullptr;
  a_symbol*& winner = run_state<the_resolved_calls>().winners[signature_of_call(overload_set, arguments)];
  if (!winner) winner = find_exact_match(overload_set, arguments);
  if (!winner) winner = select_overloaded_function({overload_set}, {arguments}, position);
  return winner;
}

namespace {

// A member of a class and what a block declares keep the arguments from bringing in others; what a block's
// using-declaration names doesn't.
bool lets_arguments_bring_others(a_symbol* found) {
  if (found->member_of) return found->member_of->kind != sck_class_struct_union;
  return found->scope_number == file_scope_number || !found->is_function() ||
         !find_overload(found, [=](const a_symbol* function) {
           return function->kind != sk_projection && function->scope_number == found->scope_number;
         });
}

}  // namespace

std::vector<a_symbol*> functions_called_by(const an_operand& function, const an_arg_operand_list& arguments) {
  std::vector<a_symbol*> functions;
  const a_symbol* symbol = function.symbol;
  if (function.is_unqualified_name && !arguments.empty() && lets_arguments_bring_others(function.symbol)) {
    std::vector<const a_type*> types;
    for (const an_operand& argument : arguments) types.push_back(argument.type);
    const bool has_template_arguments =
        function.kind == ok_indefinite_function && function.template_arguments != nullptr;
    functions =
        argument_dependent_lookup(symbol->header, types, symbol,
                                  has_template_arguments ? function.position : arguments.front().position);
  }
  if (symbol->is_function()) functions.insert(functions.begin(), function.symbol);
  return functions;
}

a_symbol* select_overloaded_function(const std::vector<a_symbol*>& functions, const a_call& call,
                                     a_source_position position) {
  if (has_error(call.arguments)) return nullptr;
  a_candidate_list candidates;
  for (a_symbol* set : functions) add_candidates(candidates, set, call);
  select_best_candidate(candidates);
  if (candidates.size() == 1) return candidates.front().function;
  report_failed_selection(candidates, functions.front(), call, position);
  return nullptr;
}

}  // namespace fe
