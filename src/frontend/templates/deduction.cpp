// Finds arguments from calls, conversions and other declarations, and orders templates by what they take.
#include "frontend/templates/deduction.h"

#include "frontend/classes/object_spaces.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/overload/candidates.h"
#include "frontend/overload/constructors.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/matching.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/template_ids.h"
#include "frontend/types/compare.h"
#include "frontend/types/parameter_packs.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// A value's own qualifiers don't matter, and its array or function is passed as a pointer.
const a_type* type_of_passed_value(const an_operand& argument) {
  // Only the outermost qualifiers go: a `const int` gives `int`, but a `const char[4]` gives
  // `const char*`, since there the `const` belongs to the elements.
  if (is_array_type(argument.type)) return type_after_array_to_pointer_transformation(argument.type);
  if (is_function_type(argument.type)) return make_pointer_type(argument.type);
  return make_unqualified_type(argument.type);
}

// `index` is that of the argument among those for a pack.
bool match_parameter(a_deduction& deduction, const a_param_type& parameter, size_t index, const a_type* type,
                     const a_type* pattern, a_tolerance tolerance = {}) {
  // The number from `pack_element_of` is one too high, so that 0 can mean that the parameter isn't
  // an element of a pack. An element has its place already, and `index` is ignored for it.
  if (const uint32_t element = pack_element_of(parameter))
    return deduction.match_element(element - 1, type, pattern, tolerance);
  return is_parameter_pack(parameter) ? deduction.match_element(index, type, pattern, tolerance)
                                      : deduction.match(type, pattern, tolerance);
}

// A function counts as an lvalue here. What is expiring or new doesn't, so that `T&&` gets the
// plain type for it.
bool is_lvalue_to_forward(const an_operand& argument) {
  return (argument.is_lvalue() || argument.state == os_function) && !argument.is_expiring &&
         !is_new_object(argument);
}

// An overload set tells something if one of its functions alone fits. Otherwise it is left to the conversion,
// once other arguments have told the type.
bool deduce_from_functions(a_deduction& deduction, const an_operand& functions, const a_param_type& parameter,
                           size_t index) {
  const a_type* pattern = parameter.type;
  const bool is_reference = is_reference_type(pattern);
  if (is_reference) pattern = type_pointed_to(pattern);
  const a_type* only = nullptr;
  // Falls when a second function fits or when a template comes without arguments. It never rises
  // again, because the test of `is_clear` below leaves before the assignment is reached.
  bool is_clear = true;
  for_each_overload(functions.symbol, [&](a_symbol* member) {
    member = skip_projection(member);
    const a_type* type = nullptr;
    if (member->kind == sk_function_template && functions.template_arguments) {
      const a_template_instance* instance = instance_named_by(*member->templ, *functions.template_arguments);
      type = instance ? instance->type : nullptr;
    } else if (member->kind == sk_function_template) {
      is_clear = false;
    } else if (!functions.template_arguments) {
      // With arguments, as in `f<int>`, an ordinary function can't be meant. Its type stays null
      // and it is passed over.
      type = member->routine->type;
    }
    if (!type || !is_clear) return;
    // A nonstatic member gets a pointer to member even for a reference pattern. Any other function
    // keeps its bare type there, since the reference has been taken off the pattern, too.
    if (is_nonstatic_member_function(member))
      type = make_ptr_to_member_type(member->routine->type, member->member_of->assoc_type);
    else if (!is_reference)
      type = make_pointer_type(const_cast<a_type*>(type));
    // The match is tried on a copy, so that a function that doesn't fit, or one of several that
    // do, binds nothing in `deduction`. The copy starts with what earlier arguments have told,
    // which can rule functions out.
    a_deduction trial = deduction;
    if (!trial.match(type, pattern, {true, false})) return;
    is_clear = !only;
    only = type;
  });
  // True although nothing was learned: the set doesn't rule the template out. If no other argument
  // tells the parameter, that comes out when the deduction is finished.
  if (!is_clear || !only) return true;
  return match_parameter(deduction, parameter, index, only, pattern, {true, false});
}

// False drops the template for this call. True only means that the argument doesn't contradict it,
// not that it has told a parameter.
bool deduce_from_argument(a_deduction& deduction, const an_operand& argument, const a_param_type& parameter,
                          size_t index, a_conversion_context context) {
  const a_type* pattern = parameter.type;
  // Such a function isn't even declared: `typename T::type f(T, A)` for a T without that, where this is no A.
  if (!is_dependent_type(pattern)) return find_conversion(argument, parameter.type, context).level != ml_none;
  if (!deduction.can_deduce_from(pattern) || argument.is_error()) return true;
  if (argument.kind == ok_indefinite_function)
    return deduce_from_functions(deduction, argument, parameter, index);
  const bool is_reference = is_reference_type(pattern);
  // This and the test for a forwarding reference need the pattern with its reference, so both must
  // come before the reference is taken off.
  const a_tolerance as_argument = tolerance_for_value(pattern, {true, true});
  const a_type* type = is_reference ? argument.type : type_of_passed_value(argument);
  // For `T&&` and an `int` variable, `int&` is matched with `T`, so T is `int&` and the parameter
  // collapses to `int&`. For the value `5`, `int` is matched and T is `int`.
  if (is_forwarding_reference(pattern) && is_lvalue_to_forward(argument))
    type = make_reference_type(argument.type);
  if (is_reference) pattern = type_pointed_to(pattern);
  return match_parameter(deduction, parameter, index, type, pattern, as_argument);
}

const a_param_type* first_parameter(const a_template& templ) {
  return routine_type_info(templ.pattern)->param_type_list;
}

// The common last step of the functions below that return an instance or its function. Null if the
// deduction yields no list of arguments, so callers have to test the result.
a_template_instance* finish(a_template& templ, a_deduction& deduction) {
  const std::optional<a_template_arg_list> arguments = deduction.arguments();
  return arguments ? instance_of_function_template(templ, *arguments) : nullptr;
}

a_type* without_reference(a_type* type) { return is_reference_type(type) ? type_pointed_to(type) : type; }

// `operator T`. Only its result tells anything.
bool is_conversion_template(const a_template& templ) {
  // The nine characters include the blank, so a header that starts with `operator*` doesn't fit.
  // The empty parameter list keeps out the likes of `operator new`, which takes a size.
  return !first_parameter(templ) && templ.symbol->header->text().substr(0, 9) == "operator ";
}

bool is_member(const a_template& templ) { return templ.scope->kind == sck_class_struct_union; }

// Beside an operator of a class, a free one is ordered without its first parameter, which stands for the
// object.
const a_param_type* first_ordered_parameter(const a_template& templ, const a_template& other) {
  // Say a free `operator+(A, T)` meets a member `operator+(T)`: the second parameter of the free
  // one is compared with the first of the member. Callers ask twice with the roles swapped to get
  // both lists.
  const a_param_type* first = first_parameter(templ);
  return first && !is_member(templ) && is_member(other) ? first->next : first;
}

// Whether the patterns of `general` could be made those of `special`.
bool covers(const a_template& general, const a_template& special, size_t count) {
  // Only the parameters of `general` are looked for; those of `special` are types like others. So
  // `f(T)` covers `f(T*)` with its T as the other's `T*`, but `T*` can't be made a mere `T`.
  a_deduction deduction(general);
  if (general.kind == templk_class)
    return deduction.match_arguments(special.specialized_for, general.specialized_for);
  if (is_conversion_template(general))
    return deduction.match(without_reference(return_type_of(special.pattern)),
                           without_reference(return_type_of(general.pattern)));
  const a_param_type* const first = first_ordered_parameter(general, special);
  const a_param_type* pattern = first;
  const a_param_type* type = first_ordered_parameter(special, general);
  size_t compared = 0, index = 0;
  // The loop ends with the shorter list or after `count` parameters, and neither is a failure. For
  // one argument, `f(T)` and `f(T, int = 0)` are compared by their first parameters alone.
  for (; compared < count && pattern && type; ++compared, type = type->next) {
    // References and outer qualifiers are left out here. They count only between patterns that
    // cover each other, in `compare_equal_patterns`.
    const a_type* bare_pattern = type_without(TQ_CVR, without_reference(pattern->type));
    const a_type* bare_type = type_without(TQ_CVR, without_reference(type->type));
    // A single parameter can't stand for a pack, so `f(T)` doesn't cover `f(Ts...)`. The other way
    // round, the pack takes the parameters one by one, with `index` as the place in it.
    if (is_parameter_pack(*type) && !is_parameter_pack(*pattern)) return false;
    if (!match_parameter(deduction, *pattern, index, bare_type, bare_pattern)) return false;
    if (is_parameter_pack(*pattern))
      ++index;
    else
      pattern = pattern->next;
  }
  return deduction.tells_all_in(first, compared);
}

bool takes_any_number(const a_template& templ) {
  for (const a_param_type* parameter = first_parameter(templ); parameter; parameter = parameter->next)
    if (is_parameter_pack(*parameter)) return true;
  return false;
}

// Counts the arguments up to the first expansion, and tells whether there is one.
bool count_fixed_arguments(const a_template_arg_list& list, int& count) {
  // `<int, T, Us...>` gives 2 and true. A pack isn't counted itself; its contents are added to the
  // same count, which callers must start at 0.
  for (const a_template_arg& argument : list) {
    if (argument.is_expansion || (argument.is_pack && count_fixed_arguments(argument.pack, count)))
      return true;
    count += !argument.is_pack;
  }
  return false;
}

// Between partial specialisations that cover each other, or neither.
int compare_expansions(const a_template& a, const a_template& b) {
  int fixed_in_a = 0, fixed_in_b = 0;
  const bool a_expands = count_fixed_arguments(a.specialized_for, fixed_in_a);
  const bool b_expands = count_fixed_arguments(b.specialized_for, fixed_in_b);
  // If both expand, the one with more fixed arguments is the more special: `<T, U, Us...>` against
  // `<T, Us...>` is 1 - 2, so -1. If only one expands, it is the less special. Without expansions
  // the result is 0.
  return a_expands && b_expands ? fixed_in_b - fixed_in_a : a_expands - b_expands;
}

// Between equal patterns, the reference to the more qualified type is the more special one, and `T&` is
// before `T&&`; then the function without a pack is.
int compare_equal_patterns(const a_template& a, const a_template& b, size_t count) {
  const a_param_type* of_a = first_ordered_parameter(a, b);
  const a_param_type* of_b = first_ordered_parameter(b, a);
  bool a_has_more = false, b_has_more = false;
  for (; count > 0 && of_a && of_b; --count, of_a = of_a->next, of_b = of_b->next) {
    const int references = is_reference_type(of_a->type) + is_reference_type(of_b->type);
    // Two values tell nothing. A value beside a reference counts only with the nonstandard
    // setting.
    if (references == 0 || (references == 1 && !settings.use_nonstd_partial_ordering)) continue;
    const bool a_takes_values = is_rvalue_reference_type(of_a->type);
    // The first pair that differs in this decides at once, whatever qualifiers were noted before.
    // Qualifiers are gathered over all the pairs compared.
    if (a_takes_values != is_rvalue_reference_type(of_b->type)) return a_takes_values ? 1 : -1;
    const a_type_qualifier_set in_a = get_original_type_qualifiers(without_reference(of_a->type)) & TQ_CVR;
    const a_type_qualifier_set in_b = get_original_type_qualifiers(without_reference(of_b->type)) & TQ_CVR;
    // `const T&` against `T&` sets only `a_has_more`, so the result below is 0 - 1, and the first
    // is the more special.
    a_has_more |= (in_a & ~in_b) != 0;
    b_has_more |= (in_b & ~in_a) != 0;
  }
  // If each has more somewhere, as `f(const T&, U&)` and `f(T&, const U&)`, qualifiers decide
  // nothing and only the packs are left to compare.
  if (a_has_more != b_has_more) return b_has_more - a_has_more;
  return takes_any_number(a) - takes_any_number(b);
}

// Its declaration may need the call itself: `auto f(F g, int) -> decltype(f(g))`.
bool can_take(const a_template& templ, size_t argument_count) {
  size_t required = 0, allowed = 0;
  for (const a_param_type* parameter : each(first_parameter(templ))) {
    if (is_parameter_pack(*parameter)) return argument_count >= required;
    ++allowed;
    // Ends as the place of the last parameter without a default. `f(T, int = 0)` needs 1 argument
    // and allows 2.
    if (!has_default_argument(parameter)) required = allowed;
  }
  const bool is_any_number = routine_type_info(templ.pattern)->has_ellipsis;
  return (argument_count >= required || !templ.further_defaults.empty()) &&
         (argument_count <= allowed || is_any_number);
}

}  // namespace

// `leaves_out_space` is written only once an instance has been found; after a null result it tells
// nothing.
a_symbol* function_for_call(a_template& templ, const a_call& call, bool& leaves_out_space) {
  if (!can_take(templ, call.arguments.size())) return nullptr;
  a_deduction deduction(templ);
  if (call.explicit_template_arguments) {
    // What the call names goes in before its arguments are looked at, so they are matched with
    // those parameters already settled.
    if (!deduction.give(*call.explicit_template_arguments)) return nullptr;
  }
  const a_param_type* parameter = first_parameter(templ);
  size_t index = 0;
  for (const an_operand& argument : call.arguments) {
    // Only arguments for an ellipsis get here: `can_take` has refused other surplus ones, and a
    // pack is never stepped past.
    if (!parameter) break;
    if (!deduce_from_argument(deduction, argument, *parameter, index, call.context)) return nullptr;
    if (is_parameter_pack(*parameter))
      ++index;
    else
      parameter = parameter->next;
  }
  a_template_instance* instance = finish(templ, deduction);
  if (!instance) return nullptr;
  leaves_out_space = deduction.leaves_out_space() || instance->leaves_out_space;
  return function_of_instance(*instance);
}

a_template_instance* instance_named_by(a_template& templ, const a_template_arg_list& arguments) {
  a_deduction deduction(templ);
  return deduction.give(arguments) ? finish(templ, deduction) : nullptr;
}

// Reference and outer qualifiers are taken off both sides. For a conversion to `const int&`,
// `operator T` is matched with `int`, so T is `int`.
a_symbol* function_for_conversion(a_template& templ, a_type* type) {
  a_deduction deduction(templ);
  const a_type* bare = make_unqualified_type(without_reference(type));
  const a_type* pattern = make_unqualified_type(without_reference(return_type_of(templ.pattern)));
  if (!deduction.match(bare, pattern, {true, false})) return nullptr;
  a_template_instance* instance = finish(templ, deduction);
  return instance ? function_of_instance(*instance) : nullptr;
}

static a_template_instance* deduce_for_function_type(a_template& templ, const a_type* type,
                                                     const a_template_arg_list* explicit_arguments,
                                                     bool& leaves_out_space) {
  a_deduction deduction(templ);
  if (explicit_arguments) {
    if (!deduction.give(*explicit_arguments)) return nullptr;
  }
  // The whole function type is matched at once, result included: `int (int*)` against `T f(T*)`
  // gives T as `int` twice.
  if (!deduction.match(type, templ.pattern, {false, false, /*forwards=*/true, /*spaces=*/true}))
    return nullptr;
  a_template_instance* instance = finish(templ, deduction);
  // A match only finds arguments. A part that tells nothing, such as `typename T::type`, may still
  // come out as another type, so the finished type is compared once more.
  if (!instance || !f_types_are_compatible(instance->type, type)) return nullptr;
  leaves_out_space = deduction.leaves_out_space() || instance->leaves_out_space;
  return instance;
}

a_template_instance* deduce_for_function_type(a_template& templ, const a_type* type,
                                              const a_template_arg_list* explicit_arguments) {
  bool leaves_out_space = false;
  return deduce_for_function_type(templ, type, explicit_arguments, leaves_out_space);
}

a_template_instance* best_instance_with_type(a_symbol* functions, const a_type* type,
                                             const a_template_arg_list* explicit_arguments,
                                             bool& is_ambiguous) {
  a_template_instance* best = nullptr;
  bool best_leaves_out_space = false;
  is_ambiguous = false;
  for_each_overload(functions, [&](a_symbol* member) {
    member = skip_projection(member);
    if (member->kind != sk_function_template) return;
    bool leaves_out_space = false;
    a_template_instance* instance =
        deduce_for_function_type(*member->templ, type, explicit_arguments, leaves_out_space);
    if (!instance) return;
    // The first instance wins by the -1. After that, one that leaves out an address space loses to
    // one that doesn't, and the templates are compared only if both are alike in this. `SIZE_MAX`
    // makes all parameters count.
    int order = best ? leaves_out_space - best_leaves_out_space : -1;
    if (order == 0) order = compare_templates(*instance->templ, *best->templ, SIZE_MAX);
    if (order > 0) return;
    // On a tie the newer one takes the place and the result is ambiguous, until a later template
    // beats it.
    is_ambiguous = order == 0;
    best = instance;
    best_leaves_out_space = leaves_out_space;
  });
  return best;
}

// What is in error, as are the arguments of a template on trial, has had its message.
static bool has_error(const a_type* type) {
  while (const a_type* part = f_underlying_type_of_derived_type(type)) type = part;
  if (!is_function_type(type)) return is_error_type(type);
  for (const a_param_type* parameter : each(routine_type_info(type)->param_type_list))
    if (has_error(parameter->type)) return true;
  return has_error(return_type_of(type));
}

a_template_instance* find_instance_with_type(a_symbol* functions, const a_type* type,
                                             const a_template_arg_list* explicit_arguments,
                                             a_source_position position) {
  bool is_ambiguous = false;
  a_template_instance* best = best_instance_with_type(functions, type, explicit_arguments, is_ambiguous);
  if (best && !is_ambiguous) return best;
  if (has_error(type)) return nullptr;
  // A `best` that gets here was ambiguous, so whether it is null chooses the message.
  pos_diagnostic(best ? ec_ambiguous_overloaded_function : ec_no_match_for_type_of_overloaded_function,
                 position, functions);
  return nullptr;
}

std::optional<a_template_arg_list> deduce_for_class(const a_template& specialization,
                                                    const a_template_arg_list& arguments) {
  a_deduction deduction(specialization);
  if (!deduction.match_arguments(arguments, specialization.specialized_for) || deduction.first_unknown())
    return std::nullopt;
  const std::optional<a_template_arg_list> bindings = deduction.arguments();
  // A part such as `typename T::type` in `S<T, typename T::type>` is not checked by the match. The
  // bindings are then put into the pattern, which has to name the class with just these arguments.
  const bool is_open = bindings && (deduction.has_undeduced_parts() || count_of_dropped_parameters);
  return is_open && !names_class_with_arguments(specialization, *bindings, arguments) ? std::nullopt
                                                                                      : bindings;
}

const a_template_param* parameter_without_deduction(const a_template& specialization) {
  a_deduction deduction(specialization);
  // The pattern is matched with itself, so each parameter that can be deduced finds itself. The
  // result of the match doesn't matter, only what is still unknown: the T of `S<typename
  // T::type>`.
  deduction.match_arguments(specialization.specialized_for, specialization.specialized_for);
  return deduction.first_unknown();
}

static int order_of_templates(const a_template& a, const a_template& b, size_t argument_count) {
  const bool a_covers_b = covers(a, b, argument_count);
  const bool b_covers_a = covers(b, a, argument_count);
  if (a_covers_b && b_covers_a && a.kind == templk_function)
    return compare_equal_patterns(a, b, argument_count);
  if (a_covers_b == b_covers_a && a.kind == templk_class) return compare_expansions(a, b);
  // If only `a` covers `b`, this is 1 and `a` is the less special, as `f(T)` beside `f(T*)`.
  // Functions of which neither covers the other get 0.
  return a_covers_b - b_covers_a;
}

int compare_templates(const a_template& a, const a_template& b, size_t argument_count) {
  const int order = order_of_templates(a, b, argument_count);
  db_trace("cft", [&] {
    const char* relation = order < 0 ? "more specialized" : order > 0 ? "less specialized" : "unordered";
    return "compare_function_template:\n  template1: " + std::string(a.symbol->name()) +
           "\n  template2: " + b.symbol->name() + "\ncompare_function_template: template1 " + relation +
           " template2\n";
  });
  return order;
}

}  // namespace fe
