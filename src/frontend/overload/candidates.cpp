// Collects the functions that can take the arguments of a call, and finds the best of them.
//
// The winner is at least as good as any other for each argument, and better for one. Builtins are ranked more
// coarsely, as a call that mixes types would else be ambiguous among their many types and widths: a promotion
// counts like any other conversion, and of several functions that are the best for each argument the one
// whose conversions are the most natural wins.
#include "frontend/overload/candidates.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <tuple>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/special_members.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/overload/builtin_operators.h"
#include "frontend/overload/user_conversions.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/deduction.h"
#include "frontend/templates/exported.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

bool takes_argument_count(const a_routine_type_supplement& info, size_t count) {
  const a_param_type* parameter = info.param_type_list;
  for (; parameter && count > 0; parameter = parameter->next) --count;
  return parameter ? has_default_argument(parameter) : count == 0 || info.has_ellipsis;
}

// The class whose member the function is for this object. A using-declaration makes a base's function one of
// the derived class, and a conversion counts as one. Null if it isn't a member.
a_type* class_found_in(const a_symbol* function, const a_symbol* found_through, const an_operand& object) {
  const bool is_conversion = function->function && function->function->special_kind == sfk_conversion;
  if (is_conversion) return f_skip_typerefs(object.type);
  const a_scope* scope = found_through->member_of;
  if (!scope || scope->kind != sck_class_struct_union) scope = function->member_of;
  return scope && scope->kind == sck_class_struct_union ? scope->assoc_type : nullptr;
}

// The object's address space must be one that the function accepts; `*this` has all qualifiers of the object.
a_conversion find_object_conversion(const an_operand& object, const a_symbol* function,
                                    const a_symbol* found_through) {
  a_conversion conversion;
  a_type* const own_class = class_found_in(function, found_through, object);
  const bool is_of_base = own_class && is_derived_from(object.type, own_class);
  if (is_of_base) conversion.base_class = own_class;
  const a_match_level best = is_of_base ? ml_std_conversion : ml_exact;
  if (!is_nonstatic_member_function(function)) {
    conversion.level = best;  // a static function doesn't look at the object
    return conversion;
  }
  const a_type_qualifier_set this_qualifiers =
      f_get_type_qualifiers(f_skip_typerefs(function->routine->type)->object_type);
  const a_type_qualifier_set before = f_get_type_qualifiers(object.type) & ~TQ_ADDRESS_SPACE;
  const a_type_qualifier_set after = this_qualifiers & ~TQ_ADDRESS_SPACE;
  conversion.type = make_reference_type(f_make_qualified_type(own_class, this_qualifiers));
  conversion.binds_directly = true;
  conversion.added_qualifiers = after & ~before;
  const bool accepts_space = function->function->object_spaces & object_space(object_space_of(object.type));
  const a_type_qualifier_set lost = before & ~after;
  const bool is_anachronism = settings.allow_nonconst_call_anachronism && lost == TQ_CONST;
  if (accepts_space && (!lost || is_anachronism)) conversion.level = lost ? ml_user_conversion : best;
  return conversion;
}

a_conversion ellipsis_conversion() {
  a_conversion conversion;
  conversion.level = ml_ellipsis;
  return conversion;
}

// `T x(a)` takes explicit constructors of T, but converts `a` like any argument. Only for a constructor that
// copies a whole object an explicit conversion to that will do.
a_conversion find_argument_conversion(const a_call& call, const an_operand& argument, a_type* type,
                                      bool copies_object) {
  if (call.context != a_conversion_context::direct) return find_conversion(argument, type, call.context);
  const a_conversion conversion = find_conversion(argument, type, a_conversion_context::copy);
  return conversion.level == ml_none && copies_object
             ? find_conversion_by_source(argument, type, a_conversion_context::direct)
             : conversion;
}

// False if an argument has no conversion.
bool find_argument_conversions(const a_call& call, const a_routine_type_supplement& info,
                               std::vector<a_conversion>& conversions, bool copies_object = false) {
  const a_param_type* parameter = info.param_type_list;
  conversions.reserve(conversions.size() + call.arguments.size());
  for (const an_operand& argument : call.arguments) {
    a_conversion conversion = parameter
                                  ? find_argument_conversion(call, argument, parameter->type, copies_object)
                                  : ellipsis_conversion();
    if (conversion.level == ml_none || is_void_type(argument.type)) return false;
    conversions.push_back(conversion);
    if (parameter) parameter = parameter->next;
  }
  return true;
}

bool copies_whole_object(const a_symbol* function) {
  return settings.explicit_conversion_functions_enabled && function->function &&
         function->function->special_kind == sfk_constructor &&
         source_of_copy(function, function->member_of->assoc_type);
}

void add_candidate(a_candidate_list& candidates, a_symbol* member, const a_call& call) {
  db_trace("overload", [&] {
    return "try_overloaded_function_match: considering " + std::string(skip_projection(member)->name()) +
           '\n';
  });
  a_candidate_function candidate;
  candidate.function = skip_projection(member);
  if (candidate.function->kind == sk_function_template) {
    candidate.function = function_for_call(*candidate.function->templ, call, candidate.leaves_out_space);
    if (!candidate.function) return;
  } else if (candidate.function->kind != sk_routine || call.explicit_template_arguments) {
    return;
  }
  // A function that is a template's instance is found by both names.
  const auto is_same = [&](const a_candidate_function& other) {
    return other.function == candidate.function;
  };
  if (settings.guiding_decls_allowed && std::any_of(candidates.begin(), candidates.end(), is_same)) return;
  const a_routine_type_supplement& info = *routine_type_info(candidate.function->routine->type);
  if (call.object) {
    candidate.has_object = true;
    candidate.conversions.push_back(find_object_conversion(*call.object, candidate.function, member));
    if (candidate.conversions.back().level == ml_none) return;
  }
  if (takes_argument_count(info, call.arguments.size()) &&
      find_argument_conversions(call, info, candidate.conversions, copies_whole_object(candidate.function)))
    candidates.push_back(std::move(candidate));
}

template <class Predicate>
void keep_only(a_candidate_list& candidates, Predicate keep) {
  candidates.erase(std::remove_if(candidates.begin(), candidates.end(), std::not_fn(keep)), candidates.end());
}

// The instance of a template, or null.
a_template_instance* instance_of(const a_candidate_function& candidate) {
  const a_function_supplement* supplement = candidate.function ? candidate.function->function : nullptr;
  return supplement ? supplement->instance : nullptr;
}

// Of functions that are equally good, an ordinary one goes before a template's, and the more specialised
// template before the other.
int compare_templates_of(const a_candidate_function& a, const a_candidate_function& b) {
  const a_template_instance* instance_a = instance_of(a);
  const a_template_instance* instance_b = instance_of(b);
  if (!instance_a || !instance_b) return (instance_a != nullptr) - (instance_b != nullptr);
  return compare_templates(*instance_a->templ, *instance_b->templ, a.conversions.size() - a.has_object);
}

// The class of an object to which the function leads.
const a_type* class_returned_by(const a_candidate_function& candidate) {
  const a_type* type = return_type_of(candidate.function->routine->type);
  if (is_reference_type(type)) type = type_pointed_to(type);
  return is_pointer_type(type) ? type_pointed_to(type) : type;
}

// Of conversion functions whose results become one base, or pointers to members of one class, the one with
// the nearer class is better.
int compare_steps_to_base(const a_candidate_function& a, const a_candidate_function& b) {
  if (a.result.member_class && a.result.member_class == b.result.member_class) {
    const auto class_of = [](const a_candidate_function& candidate) {
      return f_skip_typerefs(return_type_of(candidate.function->routine->type))->class_of_which_a_member;
    };
    return is_derived_from(class_of(b), class_of(a)) - is_derived_from(class_of(a), class_of(b));
  }
  if (!a.result.base_class || a.result.base_class != b.result.base_class) return 0;
  const a_type* class_of_a = class_returned_by(a);
  const a_type* class_of_b = class_returned_by(b);
  return is_derived_from(class_of_a, class_of_b) - is_derived_from(class_of_b, class_of_a);
}

// What a function has returned is no constant: a member that may change it goes before a free operator that
// may not. Where it has an address, the conversions have told so already.
int compare_operators_for_value(const a_candidate_function& a, const a_candidate_function& b) {
  const auto takes_constant = [](const a_conversion& operand) {
    return operand.type && is_reference_type(operand.type) &&
           is_const_qualified_type(type_pointed_to(operand.type));
  };
  if (a.has_object == b.has_object) return 0;
  const a_conversion& object = (a.has_object ? a : b).conversions[0];
  const a_conversion& operand = (a.has_object ? b : a).conversions[0];
  const bool prefers_member = !operand.binds_directly && takes_constant(operand) && !takes_constant(object);
  return prefers_member ? b.has_object - a.has_object : 0;
}

// GNU C++ prefers a free operator function to a member that takes the object no better, though both make it
// const.
int compare_as_gnu_does(const a_candidate_function& a, const a_candidate_function& b) {
  if (a.has_object == b.has_object) return 0;
  const a_type_qualifier_set added = a.conversions[0].added_qualifiers;
  return added && added == b.conversions[0].added_qualifiers ? a.has_object - b.has_object : 0;
}

// Whose conversions are better, by the comparison.
struct a_comparison {
  template <class Compare>
  a_comparison(const a_candidate_function& a, const a_candidate_function& b, Compare compare) {
    for (size_t i = 0; i < a.conversions.size(); ++i) {
      const int order = compare(a.conversions[i], b.conversions[i]);
      a_wins |= order < 0;
      b_wins |= order > 0;
    }
  }
  bool a_wins = false, b_wins = false;
};

// Operator functions for enumerations replace the built-in operator.
bool replaces_builtin(const a_candidate_function& function, const a_candidate_function& builtin) {
  return function.function && !function.has_object && builtin.builtin_form && builtin.builtin_form[0] == 'E';
}

// Also if a conversion function returns what loses it.
int loses_const(const a_conversion& conversion) {
  return conversion.standard.loses_const || (conversion.result && conversion.result->standard.loses_const);
}

// Less than 0 if `a` is the better one, more if `b` is; 0 if neither is.
int compare_candidates(const a_candidate_function& a, const a_candidate_function& b) {
  const a_comparison by_conversion(a, b, compare_conversions);
  if (by_conversion.a_wins || by_conversion.b_wins) return by_conversion.b_wins - by_conversion.a_wins;
  if (settings.do_late_ovl_res_tiebreaker && !(is_cfront() && (instance_of(a) || instance_of(b)))) {
    const a_comparison by_qualifiers(a, b, compare_added_qualifiers);
    if (by_qualifiers.a_wins != by_qualifiers.b_wins) return by_qualifiers.b_wins - by_qualifiers.a_wins;
  }
  if (const int order = compare_operators_for_value(a, b)) return order;
  if (const int order = compare_templates_of(a, b)) return order;
  if (!a.function || !b.function) return replaces_builtin(b, a) - replaces_builtin(a, b);
  if (const int order = compare_conversions(a.result, b.result)) return order;
  if (const int order = compare_steps_to_base(a, b)) return order;
  // The `const` that is lost in constant memory counts after all that C++ asks for.
  if (const int order = loses_const(a.result) - loses_const(b.result)) return order;
  const a_comparison by_const(
      a, b, [](const a_conversion& x, const a_conversion& y) { return loses_const(x) - loses_const(y); });
  if (by_const.a_wins != by_const.b_wins) return by_const.b_wins - by_const.a_wins;
  return compare_as_gnu_does(a, b);
}

// What several sources of a run declare alike is one function.
bool is_same_function(const a_candidate_function& a, const a_candidate_function& b) {
  if (!a.function || !b.function || a.function == b.function) return a.function && a.function == b.function;
  if (a.function->kind == sk_routine && a.function->routine && a.function->routine == b.function->routine)
    return true;
  if (!translation_units) return false;
  if (canonical_entry(a.function->routine) == canonical_entry(b.function->routine)) return true;
  const a_template_instance* instance_a = instance_of(a);
  const a_template_instance* instance_b = instance_of(b);
  return instance_a && instance_b && is_same_template(*instance_a->templ, *instance_b->templ);
}

// Whether it takes an object for one to be moved that others may still need.
bool may_move_lvalue(const a_candidate_function& candidate) {
  return std::any_of(candidate.conversions.begin(), candidate.conversions.end(),
                     std::mem_fn(&a_conversion::may_move_lvalue));
}

// Removes those that count only where there are no others.
template <class Predicate>
void remove_last_resorts(a_candidate_list& candidates, Predicate is_last_resort) {
  if (!std::all_of(candidates.begin(), candidates.end(), is_last_resort))
    keep_only(candidates, std::not_fn(is_last_resort));
}

// Leaves the winner, or the one that beats the most and its rivals. A using-declaration may have brought the
// winner a second time.
void select_winner(a_candidate_list& candidates) {
  size_t best = 0;
  for (size_t i = 1; i < candidates.size(); ++i)
    if (compare_candidates(candidates[i], candidates[best]) < 0) best = i;
  std::swap(candidates[0], candidates[best]);
  const a_candidate_function& winner = candidates[0];
  const auto is_beaten = [&](const a_candidate_function& candidate) {
    return is_same_function(winner, candidate) || compare_candidates(winner, candidate) < 0;
  };
  candidates.erase(std::remove_if(candidates.begin() + 1, candidates.end(), is_beaten), candidates.end());
}

bool keeps_const_of_values(const a_candidate_function& candidate) {
  return std::none_of(candidate.conversions.begin(), candidate.conversions.end(), loses_const_of_value) &&
         !loses_const_of_value(candidate.result);
}

// Whether an ordinary function takes as it is whatever loses its `const` for the other one.
bool spares_const(const a_candidate_function& function, const a_candidate_function& other) {
  if (!function.function || instance_of(function)) return false;
  const auto spares = [](const a_conversion& a, const a_conversion& b) {
    return !loses_const_of_value(b) || compare_conversions(a, b) <= 0;
  };
  return spares(function.result, other.result) &&
         std::equal(function.conversions.begin(), function.conversions.end(), other.conversions.begin(),
                    other.conversions.end(), spares);
}

// If nobody wins, somebody may among those that don't need constant memory to take the arguments. The best of
// these also wins if it takes the same texts, however well the other one takes the rest.
void select_best_function(a_candidate_list& candidates) {
  remove_last_resorts(candidates, may_move_lvalue);
  a_candidate_list keeping_const;
  if (!std::all_of(candidates.begin(), candidates.end(), keeps_const_of_values))
    std::copy_if(candidates.begin(), candidates.end(), std::back_inserter(keeping_const),
                 keeps_const_of_values);
  select_winner(candidates);
  if (keeping_const.empty() || (candidates.size() == 1 && keeps_const_of_values(candidates[0]))) return;
  select_winner(keeping_const);
  if (keeping_const.size() == 1 && (candidates.size() > 1 || spares_const(keeping_const[0], candidates[0])))
    candidates = std::move(keeping_const);
}

// Builtins.

bool is_builtin(const a_candidate_function& candidate) {
  return candidate.function && candidate.function->routine->builtin_function_kind != bfk_none;
}

enum a_builtin_match : uint8_t { bm_exact, bm_qualifiers_added, bm_converted, bm_ellipsis };

a_builtin_match builtin_match(const a_conversion& conversion) {
  if (conversion.level == ml_exact) return conversion.added_qualifiers ? bm_qualifiers_added : bm_exact;
  return conversion.level == ml_ellipsis ? bm_ellipsis : bm_converted;
}

// Less is better.
auto unnaturalness(const a_candidate_function& candidate) {
  int scalars_widened = 0, promotions = 0, conversions_to_double = 0;
  for (const a_conversion& conversion : candidate.conversions) {
    if (builtin_match(conversion) != bm_converted) continue;
    const a_type* lane = f_skip_typerefs(skip_vector_type(conversion.type));
    scalars_widened += conversion.level == ml_widening;
    promotions += conversion.level == ml_promotion;
    conversions_to_double += lane->kind == tk_float && lane->float_kind == fk_double;
  }
  return std::tuple(scalars_widened, -promotions, conversions_to_double);
}

// Leaves the winner, or the rivals of an ambiguous call.
void select_best_builtin(a_candidate_list& candidates) {
  std::vector<a_builtin_match> best(candidates.front().conversions.size(), bm_ellipsis);
  for (const a_candidate_function& candidate : candidates)
    for (size_t i = 0; i < best.size(); ++i)
      best[i] = std::min(best[i], builtin_match(candidate.conversions[i]));

  const auto count_of_best = [&](const a_candidate_function& candidate) {
    size_t count = 0;
    for (size_t i = 0; i < best.size(); ++i) count += builtin_match(candidate.conversions[i]) == best[i];
    return count;
  };
  const auto is_best_for_all = [&](const a_candidate_function& candidate) {
    return count_of_best(candidate) == best.size();
  };
  if (std::none_of(candidates.begin(), candidates.end(), is_best_for_all))
    return keep_only(candidates, count_of_best);
  keep_only(candidates, is_best_for_all);
  auto least = unnaturalness(candidates.front());
  for (const a_candidate_function& candidate : candidates) least = std::min(least, unnaturalness(candidate));
  keep_only(candidates,
            [&](const a_candidate_function& candidate) { return unnaturalness(candidate) == least; });
  // `using ::sqrt` brings the winner a second time.
  const auto is_winner = [&](const a_candidate_function& candidate) {
    return is_same_function(candidates.front(), candidate);
  };
  candidates.erase(std::remove_if(candidates.begin() + 1, candidates.end(), is_winner), candidates.end());
}

an_error_code reason_for_no_match(a_symbol* functions, const a_call& call) {
  if (call.object) {
    a_candidate_list for_other_objects;
    add_candidates(for_other_objects, functions, {call.arguments});
    if (!for_other_objects.empty()) return ec_no_matching_function_due_to_selector;
  }
  return functions->kind == sk_overloaded_function ? ec_no_matching_function
                                                   : ec_function_does_not_match_arguments;
}

}  // namespace

bool accepts_object(const a_symbol* function, const an_operand& object) {
  return find_object_conversion(object, function, function).level != ml_none;
}

void add_candidates(a_candidate_list& candidates, a_symbol* functions, const a_call& call) {
  const size_t first = candidates.size();
  for_each_overload(functions, [&](a_symbol* member) { add_candidate(candidates, member, call); });
  // In the order of their declarations.
  std::reverse(candidates.begin() + first, candidates.end());
}

void add_surrogate(a_candidate_list& candidates, a_symbol* conversion_function, const a_call& call) {
  const a_type* type = return_type_of(conversion_function->routine->type);
  if (is_reference_type(type)) type = type_pointed_to(type);
  if (is_pointer_type(type)) type = type_pointed_to(type);
  if (!is_function_type(type)) return;
  a_candidate_function candidate;
  candidate.surrogate = conversion_function;
  candidate.has_object = true;
  a_conversion to_function = find_object_conversion(*call.object, conversion_function, conversion_function);
  if (to_function.level == ml_none) return;
  to_function.level = ml_user_conversion;
  to_function.function = conversion_function;
  candidate.conversions.push_back(to_function);
  const a_routine_type_supplement& info = *routine_type_info(type);
  if (takes_argument_count(info, call.arguments.size()) &&
      find_argument_conversions(call, info, candidate.conversions))
    candidates.push_back(std::move(candidate));
}

void select_best_candidate(a_candidate_list& candidates) {
  // `f(out, 1)` means `f(global T*, long)` rather than `f(T*, T)`.
  remove_last_resorts(candidates, std::mem_fn(&a_candidate_function::leaves_out_space));
  has_left_out_space |= !candidates.empty() && candidates.front().leaves_out_space;
  if (candidates.size() < 2) return;
  if (std::all_of(candidates.begin(), candidates.end(), is_builtin))
    select_best_builtin(candidates);
  else
    select_best_function(candidates);
  db_trace("overload", [&] {
    return "select_best_candidate_functions: " + std::to_string(candidates.size()) + " left\n";
  });
}

void add_rivals(a_diagnostic& message, const a_candidate_list& rivals, std::string_view op) {
  constexpr size_t most_rivals_listed = 20;
  for (size_t i = 0; i < std::min(rivals.size(), most_rivals_listed); ++i) {
    if (rivals[i].function)
      message.add_diag_info(ec_candidate_function_line, {rivals[i].function});
    else if (rivals[i].surrogate)
      message.add_diag_info(ec_surrogate_function_line, {rivals[i].surrogate});
    else
      message.add_diag_info(ec_builtin_operator_line, {form_builtin_operator(op, rivals[i].builtin_form)});
  }
}

void report_failed_selection(const a_candidate_list& rivals, a_symbol* functions, const a_call& call,
                             a_source_position position) {
  a_diagnostic message(
      es_error, rivals.empty() ? reason_for_no_match(functions, call) : ec_ambiguous_overloaded_function,
      position, {functions});
  add_rivals(message, rivals);
  std::string types;
  for (const an_operand& argument : call.arguments)
    types += (types.empty() ? "" : ", ") + form_type(argument.type);
  if (!call.arguments.empty()) message.add_diag_info(ec_argument_types_are, {types});
  if (call.object) message.add_diag_info(ec_object_type_is, {form_type(call.object->type)});
  message.issue();
}

}  // namespace fe
