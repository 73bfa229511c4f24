// Compares patterns with types, and remembers what stands where the pattern has a parameter.
#include "frontend/templates/deduction.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/overload/candidates.h"
#include "frontend/overload/constructors.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/function_checks.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/template_ids.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// How a type may differ from its pattern, as an argument is converted afterwards.
struct a_tolerance {
  bool qualifiers = false;  // the pattern may have more of them
  bool bases = false;       // a class may stand for one that it derives from
};

constexpr a_type_qualifier_set TQ_CV = TQ_CONST | TQ_VOLATILE | TQ_RESTRICT;

// What has no address space is private.
an_address_space space_in(a_type_qualifier_set qualifiers) {
  const an_address_space space = address_space_in(qualifiers);
  return space == as_private ? as_none : space;
}

// Those of an array are its elements'.
a_type* type_without(a_type_qualifier_set removed, a_type* type) {
  if (is_array_type(type)) {
    a_type* array = copy_type(f_skip_typerefs(type));
    array->element_type = type_without(removed, array->element_type);
    return array;
  }
  const a_type_qualifier_set has = f_get_type_qualifiers(type);
  return has & removed ? f_make_qualified_type(skip_typerefs_not_is_ocltype(type), has & ~removed) : type;
}

// A function that is named by its type has none.
a_type* type_without_default_arguments(a_type* type) {
  const a_type* bare = f_skip_typerefs(type);
  if (bare->kind == tk_pointer && is_function_type(bare->type_pointed_to) &&
      has_default_argument(bare->type_pointed_to)) {
    a_type* pointer = copy_type(bare);
    pointer->type_pointed_to = type_without_default_arguments(bare->type_pointed_to);
    return pointer;
  }
  if (bare->kind != tk_routine || !has_default_argument(bare)) return type;
  a_type* function = copy_type(bare);
  for (a_param_type* parameter : each(function->routine_type_supplement->param_type_list))
    if (parameter->supplement && parameter->supplement->default_argument) parameter->supplement = nullptr;
  return function;
}

bool has_bound(const a_type& array) { return array.template_param || !is_incomplete_array_type(&array); }

class a_deduction {
 public:
  explicit a_deduction(const a_template& templ)
      : templ_(templ),
        slots_(templ.params.size()),
        elements_(templ.params.size()),
        given_elements_(templ.params.size()),
        is_bound_(templ.params.size()) {}

  // False if there are too many. Those of a pack are its first: more may be deduced.
  bool give(const a_template_arg_list& list) {
    for (const a_template_arg& argument : list) {
      if (given_ == slots_.size()) return false;
      if (templ_.params[given_].is_pack)
        given_elements_[given_].push_back(argument);
      else
        slots_[given_++] = argument;
    }
    return true;
  }

  // One of the types for which the pattern stands, that is the type of a parameter pack.
  bool match_element(const a_type* type, const a_type* pattern, a_tolerance tolerance = {}) {
    return match_next([&] { return match(type, pattern, tolerance); });
  }

  // Whether the pattern could tell an argument that wasn't given. Otherwise anything may stand for it that
  // can be converted.
  bool can_deduce_from(const a_type* pattern) const {
    check_stack();
    pattern = f_skip_typerefs(pattern);
    switch (pattern->kind) {
      case tk_template_param: {
        const a_dependent_member* member = dependent_member_of(*pattern->template_param);
        return member ? can_deduce_from(member->qualifier) : is_open(pattern->template_param->coordinates);
      }
      case tk_pointer:
        return can_deduce_from(pattern->type_pointed_to);
      case tk_ptr_to_member:
        return can_deduce_from(pattern->type_pointed_to) || can_deduce_from(pattern->class_of_which_a_member);
      case tk_array:
        return (pattern->template_param && is_open(pattern->template_param->coordinates)) ||
               can_deduce_from(pattern->element_type);
      case tk_routine:
        for (const a_param_type* parameter : each(pattern->routine_type_supplement->param_type_list))
          if (can_deduce_from(parameter->type)) return true;
        return can_deduce_from(pattern->return_type);
      case tk_struct:
      case tk_union: {
        const a_template_instance* instance = pattern->class_type_supplement->instance;
        return instance && can_deduce_from(*instance);
      }
      default:
        return false;
    }
  }

  bool match(const a_type* type, const a_type* pattern, a_tolerance tolerance = {}) {
    check_stack();
    db_trace("mtt", [&] {
      return "matches_template_type starting evaluation of type: " + form_type(type) + "\ntemplate type: " +
             form_type(pattern) + '\n';
    });
    if (!is_dependent_type(pattern)) return tolerance.qualifiers || f_identical_types(type, pattern);
    const a_type* bare = f_skip_typerefs(pattern);
    const a_type* bare_type = f_skip_typerefs(type);
    if (bare->kind == tk_template_param) return match_parameter(type, pattern, tolerance);
    if (bare->kind != bare_type->kind) return false;
    if (bare->kind != tk_array &&
        !suits(f_get_type_qualifiers(type), f_get_type_qualifiers(pattern), tolerance))
      return false;
    switch (bare->kind) {
      case tk_pointer:
        return bare->is_reference == bare_type->is_reference &&
               bare->is_rvalue_reference == bare_type->is_rvalue_reference &&
               match(bare_type->type_pointed_to, bare->type_pointed_to, tolerance);
      case tk_array:
        return match_bound(*bare_type, *bare) &&
               match(bare_type->element_type, bare->element_type, tolerance);
      case tk_routine:
        return match_functions(*bare_type, *bare);
      case tk_ptr_to_member:
        return match(bare_type->class_of_which_a_member, bare->class_of_which_a_member) &&
               (!is_function_type(bare->type_pointed_to) ||
                qualifiers_of_object(bare_type->type_pointed_to) == qualifiers_of_object(bare->type_pointed_to)) &&
               match(bare_type->type_pointed_to, bare->type_pointed_to);
      case tk_struct:
      case tk_union:
        return match_classes(bare_type, *bare, tolerance);
      default:
        return false;
    }
  }

  bool match_arguments(const a_template_arg_list& arguments, const a_template_arg_list& patterns) {
    size_t next = 0;
    for (const a_template_arg& pattern : patterns) {
      for (; pattern.is_expansion && next < arguments.count; ++next)
        if (!match_next([&] { return match_argument(arguments[next], pattern); })) return false;
      if (pattern.is_expansion) continue;
      if (next == arguments.count || arguments[next].is_expansion) return false;
      if (!match_argument(arguments[next++], pattern)) return false;
    }
    return next == arguments.count;
  }

  // With the defaults for what is still open. Null if there are none.
  std::optional<a_template_arg_list> arguments() {
    std::vector<a_template_arg> found;
    for (size_t i = 0; i < slots_.size(); ++i) {
      if (templ_.params[i].is_pack && !slots_[i]) {
        const std::vector<a_template_arg>& given = given_elements_[i];
        if (elements_[i].size() < given.size())
          elements_[i].insert(elements_[i].end(), given.begin() + elements_[i].size(), given.end());
        for (size_t element = 0; element < elements_[i].size(); ++element)
          if (templ_.params[i].kind == tpk_nontype &&
              !convert_to_parameter_type(templ_, found, i, elements_[i][element], element >= given.size()))
            return std::nullopt;
        found.push_back(make_pack_argument(templ_.params[i].kind, elements_[i]));
        continue;
      }
      if (!slots_[i]) {
        const a_template_arg* argument = default_template_argument(templ_, found);
        if (!argument) return std::nullopt;
        found.push_back(*argument);
        continue;
      }
      if (slots_[i]->kind != templ_.params[i].kind) return std::nullopt;
      found.push_back(*slots_[i]);
      if (slots_[i]->kind == tpk_nontype && !slots_[i]->is_pack &&
          !convert_to_parameter_type(templ_, found, i, found.back(), i >= given_ && !is_bound_[i]))
        return std::nullopt;
    }
    return keep_template_arguments(found);
  }

  // Whether the pattern has parts that name parameters, but can't tell them, as `typename T::type`.
  bool has_undeduced_parts() const { return has_undeduced_parts_; }

  // The first parameter that is neither known nor a pack, or null.
  const a_template_param* first_unknown() const {
    for (size_t i = 0; i < slots_.size(); ++i)
      if (!slots_[i] && !templ_.params[i].is_pack) return &templ_.params[i];
    return nullptr;
  }

 private:
  static bool suits(a_type_qualifier_set has, a_type_qualifier_set pattern, a_tolerance tolerance) {
    if (space_in(has) != space_in(pattern)) return false;
    return tolerance.qualifiers || (has & TQ_CV) == (pattern & TQ_CV);
  }

  bool can_deduce_from(const a_template_instance& instance) const {
    if (instance.templ->kind == templk_template_param &&
        is_open({instance.templ->depth, instance.templ->position}))
      return true;
    return std::any_of(instance.arguments.begin(), instance.arguments.end(),
                       [this](const a_template_arg& argument) {
                         if (argument.is_pack) return true;
                         if (argument.kind == tpk_type) return can_deduce_from(argument.type);
                         if (argument.kind == tpk_template)
                           return argument.templ->kind == templk_template_param &&
                                  is_open({argument.templ->depth, argument.templ->position});
                         return argument.constant->kind == ck_template_param &&
                                is_open(argument.constant->template_param->coordinates);
                       });
  }

  bool is_open(a_template_param_coordinates coordinates) const {
    return belongs_here(coordinates) && size_t(coordinates.position) > given_;
  }

  // What is deduced for packs meanwhile are their next elements.
  template <class Match>
  bool match_next(Match matches) {
    if (!matches()) return false;
    for (size_t i = 0; i < slots_.size(); ++i) {
      if (!templ_.params[i].is_pack || !slots_[i] || slots_[i]->is_pack) continue;
      const size_t index = elements_[i].size();
      elements_[i].push_back(index < given_elements_[i].size() ? given_elements_[i][index] : *slots_[i]);
      slots_[i].reset();
      matched_.clear();
    }
    return true;
  }

  // What depends on parameters otherwise has no coordinates.
  bool belongs_here(a_template_param_coordinates coordinates) const {
    return coordinates.depth == templ_.depth;
  }

  // For a match that can take anything there.
  bool passes_over(a_template_param_coordinates coordinates) {
    if (belongs_here(coordinates)) return false;
    has_undeduced_parts_ |= coordinates.depth == 0;
    return true;
  }

  // False if something else has been deduced before.
  bool deduce(int position, const a_template_arg& argument) {
    std::optional<a_template_arg>& slot = slots_[position - 1];
    if (!slot) slot = argument;
    if (slot->kind != argument.kind) return false;
    // The type of a value comes with the parameter.
    if (argument.kind == tpk_nontype && slot->constant->kind == ck_integer &&
        argument.constant->kind == ck_integer)
      return slot->constant->integer_value == argument.constant->integer_value;
    return same_template_arguments({&*slot, 1}, {&argument, 1});
  }

  // What the pattern adds to the parameter isn't a part of the argument.
  bool match_parameter(const a_type* type, const a_type* pattern, a_tolerance tolerance) {
    const a_template_param_coordinates coordinates = f_skip_typerefs(pattern)->template_param->coordinates;
    if (const a_dependent_member* member = dependent_member_of(*f_skip_typerefs(pattern)->template_param))
      return match_member(type, *member);
    if (passes_over(coordinates)) return true;
    const a_type_qualifier_set has =
        is_array_type(type) ? get_original_type_qualifiers(type) : f_get_type_qualifiers(type);
    const a_type_qualifier_set added = f_get_type_qualifiers(pattern);
    if (space_in(added) != as_none && space_in(added) != space_in(has)) return false;
    if (!tolerance.qualifiers && (added & TQ_CV & ~has)) return false;
    const a_type_qualifier_set added_space = space_in(added) == as_none ? TQ_NONE : TQ_ADDRESS_SPACE;
    a_type* rest = type_without((added & TQ_CV) | added_space, const_cast<a_type*>(type));
    if (!settings.nonstandard_default_arg_deduction) rest = type_without_default_arguments(rest);
    return deduce(coordinates.position, make_type_argument(rest));
  }

  // `typename A<T>::X`, where an option lets the class around the type tell T.
  bool match_member(const a_type* type, const a_dependent_member& pattern) {
    const a_source_correspondence& entity = f_skip_typerefs(type)->source_corresp;
    const a_scope* around = entity.parent_scope;
    return around && around->kind == sck_class_struct_union && entity.name &&
           std::strcmp(entity.name, pattern.name) == 0 && match(around->assoc_type, pattern.qualifier);
  }

  bool match_bound(const a_type& array, const a_type& pattern) {
    if (has_bound(array) != has_bound(pattern)) return false;
    if (!pattern.template_param) return array.number_of_elements == pattern.number_of_elements;
    const a_template_param_coordinates coordinates = pattern.template_param->coordinates;
    if (passes_over(coordinates)) return true;
    if (array.template_param) return deduce_pattern_value(coordinates.position, *array.template_param);
    a_constant bound;
    set_integer_constant(bound, array.number_of_elements, integer_type(targ_size_t_int_kind));
    if (!slots_[coordinates.position - 1]) is_bound_[coordinates.position - 1] = true;
    return deduce(coordinates.position, make_constant_argument(bound));
  }

  bool deduce_template(const a_template& pattern, const a_template& templ) {
    if (passes_over({pattern.depth, pattern.position})) return true;
    a_template_arg argument;
    argument.kind = tpk_template;
    argument.templ = const_cast<a_template*>(&templ);
    return deduce(pattern.position, argument);
  }

  bool deduce_pattern_value(int position, const a_template_param_type& value) {
    a_constant constant;
    constant.kind = ck_template_param;
    constant.type = unknown_type();
    constant.template_param = const_cast<a_template_param_type*>(&value);
    a_template_arg argument;
    argument.kind = tpk_nontype;
    argument.constant = alloc_record<a_constant>(constant);
    return deduce(position, argument);
  }

  bool match_functions(const a_type& function, const a_type& pattern) {
    const a_routine_type_supplement& info = *function.routine_type_supplement;
    const a_routine_type_supplement& expected = *pattern.routine_type_supplement;
    if (info.has_ellipsis != expected.has_ellipsis || !match(function.return_type, pattern.return_type))
      return false;
    const a_param_type* parameter = info.param_type_list;
    for (const a_param_type* wanted : each(expected.param_type_list)) {
      const bool is_any_number = wanted->supplement && wanted->supplement->is_parameter_pack;
      for (; is_any_number && parameter; parameter = parameter->next)
        if (!match_element(parameter->type, wanted->type)) return false;
      if (is_any_number) continue;
      if (!parameter || !match(parameter->type, wanted->type)) return false;
      parameter = parameter->next;
    }
    return !parameter;
  }

  bool match_classes(const a_type* type, const a_type& pattern, a_tolerance tolerance) {
    const a_template_instance* wanted = pattern.class_type_supplement->instance;
    const a_template_instance* instance = type->class_type_supplement->instance;
    if (!wanted) return false;
    if (instance && match_instances(*instance, *wanted)) return true;
    return tolerance.bases && match_base(type, pattern);
  }

  bool match_instances(const a_template_instance& instance, const a_template_instance& wanted) {
    if (wanted.templ->kind == templk_template_param) {
      if (!deduce_template(*wanted.templ, *instance.templ)) return false;
    } else if (wanted.templ != instance.templ) {
      return false;
    }
    if (has_expansion_before_end(wanted.arguments)) return has_undeduced_parts_ = true;
    const std::pair<const void*, const void*> classes{&instance, &wanted};
    if (matched_.count(classes)) return true;
    const std::vector<std::optional<a_template_arg>> before = slots_;
    if (match_arguments(instance.arguments, wanted.arguments)) {
      matched_.insert(classes);
      return true;
    }
    return_to(before);
    return false;
  }

  // Nobody can tell how much it takes.
  static bool has_expansion_before_end(const a_template_arg_list& list) {
    return std::any_of(list.begin(), list.end(), [&](const a_template_arg& argument) {
      return argument.is_pack ? has_expansion_before_end(argument.pack)
                              : argument.is_expansion && &argument + 1 != list.end();
    });
  }

  void return_to(const std::vector<std::optional<a_template_arg>>& slots) {
    slots_ = slots;
    matched_.clear();
  }

  // Exactly one base must do.
  bool match_base(const a_type* type, const a_type& pattern) {
    check_stack();
    if (is_incomplete_type(type)) return false;
    const std::vector<std::optional<a_template_arg>> before = slots_;
    std::optional<std::vector<std::optional<a_template_arg>>> found;
    for (const a_base_class* base : each(type->class_type_supplement->base_classes)) {
      return_to(before);
      if (!match_classes(f_skip_typerefs(base->type), pattern, {false, true})) continue;
      if (found) return false;
      found = slots_;
    }
    return_to(found ? *found : before);
    return found.has_value();
  }

  // Its type counts, too, which a bound hasn't told.
  bool deduce_value(int position, const a_template_arg& value) {
    if (!deduce(position, value)) return false;
    if (is_bound_[position - 1]) slots_[position - 1] = value;
    is_bound_[position - 1] = false;
    return true;
  }

  bool match_argument(const a_template_arg& argument, const a_template_arg& pattern) {
    if (argument.kind != pattern.kind || argument.is_pack != pattern.is_pack) return false;
    if (argument.is_pack) return match_arguments(argument.pack, pattern.pack);
    switch (pattern.kind) {
      case tpk_type:
        return match(argument.type, pattern.type);
      case tpk_nontype: {
        if (pattern.constant->kind != ck_template_param)
          return same_template_arguments({&argument, 1}, {&pattern, 1});
        const a_template_param_coordinates coordinates = pattern.constant->template_param->coordinates;
        return passes_over(coordinates) || deduce_value(coordinates.position, argument);
      }
      case tpk_template:
        if (pattern.templ->kind != templk_template_param) return argument.templ == pattern.templ;
        return deduce_template(*pattern.templ, *argument.templ);
    }
    return false;
  }

  const a_template& templ_;
  std::vector<std::optional<a_template_arg>> slots_;
  std::vector<std::vector<a_template_arg>> elements_;  // of packs
  std::vector<std::vector<a_template_arg>> given_elements_;
  size_t given_ = 0;  // how many of the first were written in the call
  bool has_undeduced_parts_ = false;
  std::vector<bool> is_bound_;  // of an array, which any integral type may hold
  // Classes that have told what they can. `P<T, T>` doubles at each level that names the one below.
  std::set<std::pair<const void*, const void*>> matched_;
};

// A value's own qualifiers don't matter, and its array or function is passed as a pointer.
const a_type* type_of_passed_value(const an_operand& argument) {
  if (is_array_type(argument.type)) return type_after_array_to_pointer_transformation(argument.type);
  if (is_function_type(argument.type)) return make_pointer_type(argument.type);
  return make_unqualified_type(argument.type);
}

bool is_pack(const a_param_type& parameter) {
  return parameter.supplement && parameter.supplement->is_parameter_pack;
}

// `T&&`, which takes an lvalue as `U&` and a value as `U&&`.
bool forwards(const a_type* pattern) {
  if (!is_rvalue_reference_type(pattern)) return false;
  const a_type* object = type_pointed_to(pattern);
  return object->kind == tk_template_param && object->template_param->coordinates.depth > 0;
}

bool is_lvalue_to_forward(const an_operand& argument) {
  return (argument.is_lvalue() || argument.state == os_function) && !argument.is_expiring &&
         !is_new_object(argument);
}

// The function that the template arguments of `f<int>` tell alone, or null.
const a_type* type_of_named_instance(a_template& templ, const a_template_arg_list& arguments) {
  a_deduction deduction(templ);
  const std::optional<a_template_arg_list> all = deduction.give(arguments) ? deduction.arguments() : std::nullopt;
  const a_template_instance* instance = all ? instance_of_function_template(templ, *all) : nullptr;
  return instance ? instance->type : nullptr;
}

// An overload set tells something if one of its functions alone fits. Otherwise it is left to the conversion, once
// other arguments have told the type.
bool deduce_from_functions(a_deduction& deduction, const an_operand& functions, const a_type* pattern) {
  const bool is_reference = is_reference_type(pattern);
  if (is_reference) pattern = type_pointed_to(pattern);
  const a_type* only = nullptr;
  bool is_clear = true;
  for_each_overload(functions.symbol, [&](a_symbol* member) {
    member = skip_projection(member);
    const a_type* type = nullptr;
    if (member->kind == sk_function_template && functions.template_arguments)
      type = type_of_named_instance(*member->templ, *functions.template_arguments);
    else if (member->kind == sk_function_template || (member->member_of && member->member_of->kind != sck_namespace))
      is_clear = false;
    else if (!functions.template_arguments)
      type = member->routine->type;
    if (!type || !is_clear) return;
    if (!is_reference) type = make_pointer_type(const_cast<a_type*>(type));
    a_deduction trial = deduction;
    if (!trial.match(type, pattern, {true, false})) return;
    is_clear = !only;
    only = type;
  });
  return !is_clear || !only || deduction.match(only, pattern, {true, false});
}

bool deduce_from_argument(a_deduction& deduction, const an_operand& argument, const a_param_type& parameter) {
  const a_type* pattern = parameter.type;
  if (!deduction.can_deduce_from(pattern) || argument.is_error()) return true;
  if (argument.kind == ok_indefinite_function) return deduce_from_functions(deduction, argument, pattern);
  constexpr a_tolerance as_argument{true, true};
  const bool is_reference = is_reference_type(pattern);
  const a_type* type = is_reference ? argument.type : type_of_passed_value(argument);
  if (forwards(pattern) && is_lvalue_to_forward(argument)) type = make_reference_type(argument.type);
  if (is_reference) pattern = type_pointed_to(pattern);
  return is_pack(parameter) ? deduction.match_element(type, pattern, as_argument)
                            : deduction.match(type, pattern, as_argument);
}

const a_param_type* first_parameter(const a_template& templ) {
  return routine_type_info(templ.pattern)->param_type_list;
}

a_template_instance* finish(a_template& templ, a_deduction& deduction) {
  const std::optional<a_template_arg_list> arguments = deduction.arguments();
  return arguments ? instance_of_function_template(templ, *arguments) : nullptr;
}

a_type* without_reference(a_type* type) { return is_reference_type(type) ? type_pointed_to(type) : type; }

// `operator T`. Only its result tells anything.
bool is_conversion_template(const a_template& templ) {
  return !first_parameter(templ) && templ.symbol->header->text().substr(0, 9) == "operator ";
}

// Whether the patterns of `general` could be made those of `special`.
bool covers(const a_template& general, const a_template& special, size_t count) {
  a_deduction deduction(general);
  if (general.kind == templk_class)
    return deduction.match_arguments(special.specialized_for, general.specialized_for);
  if (is_conversion_template(general))
    return deduction.match(without_reference(return_type_of(special.pattern)),
                           without_reference(return_type_of(general.pattern)));
  const a_param_type* pattern = first_parameter(general);
  const a_param_type* type = first_parameter(special);
  for (; count > 0 && pattern && type; --count, type = type->next) {
    const a_type* bare_pattern = type_without(TQ_CV, without_reference(pattern->type));
    const a_type* bare_type = type_without(TQ_CV, without_reference(type->type));
    if (is_pack(*type) && !is_pack(*pattern)) return false;
    if (!(is_pack(*pattern) ? deduction.match_element(bare_type, bare_pattern)
                            : deduction.match(bare_type, bare_pattern)))
      return false;
    if (!is_pack(*pattern)) pattern = pattern->next;
  }
  return true;
}

bool takes_any_number(const a_template& templ) {
  for (const a_param_type* parameter = first_parameter(templ); parameter; parameter = parameter->next)
    if (is_pack(*parameter)) return true;
  return false;
}

// Counts the arguments up to the first expansion, and tells whether there is one.
bool count_fixed_arguments(const a_template_arg_list& list, int& count) {
  for (const a_template_arg& argument : list) {
    if (argument.is_expansion || (argument.is_pack && count_fixed_arguments(argument.pack, count))) return true;
    count += !argument.is_pack;
  }
  return false;
}

// Between partial specialisations that cover each other, or neither.
int compare_expansions(const a_template& a, const a_template& b) {
  int fixed_in_a = 0, fixed_in_b = 0;
  const bool a_expands = count_fixed_arguments(a.specialized_for, fixed_in_a);
  const bool b_expands = count_fixed_arguments(b.specialized_for, fixed_in_b);
  return a_expands && b_expands ? fixed_in_b - fixed_in_a : a_expands - b_expands;
}

// Between equal patterns, the reference to the more qualified type is the more special one, and `T&` is before
// `T&&`; then the function without a pack is.
int compare_equal_patterns(const a_template& a, const a_template& b, size_t count) {
  const a_param_type* of_a = first_parameter(a);
  const a_param_type* of_b = first_parameter(b);
  bool a_has_more = false, b_has_more = false;
  for (; count > 0 && of_a && of_b; --count, of_a = of_a->next, of_b = of_b->next) {
    const int references = is_reference_type(of_a->type) + is_reference_type(of_b->type);
    if (references == 0 || (references == 1 && !settings.use_nonstd_partial_ordering)) continue;
    const bool a_takes_values = is_rvalue_reference_type(of_a->type);
    if (a_takes_values != is_rvalue_reference_type(of_b->type)) return a_takes_values ? 1 : -1;
    const a_type_qualifier_set in_a = f_get_type_qualifiers(without_reference(of_a->type)) & TQ_CV;
    const a_type_qualifier_set in_b = f_get_type_qualifiers(without_reference(of_b->type)) & TQ_CV;
    a_has_more |= (in_a & ~in_b) != 0;
    b_has_more |= (in_b & ~in_a) != 0;
  }
  if (a_has_more != b_has_more) return b_has_more - a_has_more;
  return takes_any_number(a) - takes_any_number(b);
}

}  // namespace

a_symbol* function_for_call(a_template& templ, const a_call& call) {
  a_deduction deduction(templ);
  if (call.explicit_template_arguments) {
    if (!deduction.give(*call.explicit_template_arguments)) return nullptr;
  }
  const a_param_type* parameter = first_parameter(templ);
  for (const an_operand& argument : call.arguments) {
    if (!parameter) break;
    if (!deduce_from_argument(deduction, argument, *parameter)) return nullptr;
    if (!is_pack(*parameter)) parameter = parameter->next;
  }
  a_template_instance* instance = finish(templ, deduction);
  return instance ? function_of_instance(*instance) : nullptr;
}

a_symbol* function_for_conversion(a_template& templ, a_type* type) {
  a_deduction deduction(templ);
  const a_type* bare = make_unqualified_type(without_reference(type));
  const a_type* pattern = make_unqualified_type(without_reference(return_type_of(templ.pattern)));
  if (!deduction.match(bare, pattern, {true, false})) return nullptr;
  a_template_instance* instance = finish(templ, deduction);
  return instance ? function_of_instance(*instance) : nullptr;
}

a_template_instance* deduce_for_function_type(a_template& templ, const a_type* type,
                                              const a_template_arg_list* explicit_arguments) {
  a_deduction deduction(templ);
  if (explicit_arguments) {
    if (!deduction.give(*explicit_arguments)) return nullptr;
  }
  if (!deduction.match(type, templ.pattern)) return nullptr;
  a_template_instance* instance = finish(templ, deduction);
  return instance && f_types_are_compatible(instance->type, type) ? instance : nullptr;
}

a_template_instance* best_instance_with_type(a_symbol* functions, const a_type* type,
                                             const a_template_arg_list* explicit_arguments,
                                             bool& is_ambiguous) {
  a_template_instance* best = nullptr;
  is_ambiguous = false;
  for_each_overload(functions, [&](a_symbol* member) {
    member = skip_projection(member);
    if (member->kind != sk_function_template) return;
    a_template_instance* instance = deduce_for_function_type(*member->templ, type, explicit_arguments);
    const int order = !instance ? 1 : best ? compare_templates(*instance->templ, *best->templ, SIZE_MAX) : -1;
    if (order > 0) return;
    is_ambiguous = order == 0;
    best = instance;
  });
  return best;
}

a_template_instance* find_instance_with_type(a_symbol* functions, const a_type* type,
                                             const a_template_arg_list* explicit_arguments,
                                             a_source_position position) {
  bool is_ambiguous = false;
  a_template_instance* best = best_instance_with_type(functions, type, explicit_arguments, is_ambiguous);
  if (best && !is_ambiguous) return best;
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
  const bool is_open = bindings && deduction.has_undeduced_parts();
  return is_open && !names_class_with_arguments(specialization, *bindings, arguments) ? std::nullopt : bindings;
}

const a_template_param* parameter_without_deduction(const a_template& specialization) {
  a_deduction deduction(specialization);
  deduction.match_arguments(specialization.specialized_for, specialization.specialized_for);
  return deduction.first_unknown();
}

static int order_of_templates(const a_template& a, const a_template& b, size_t argument_count) {
  const bool a_covers_b = covers(a, b, argument_count);
  const bool b_covers_a = covers(b, a, argument_count);
  if (a_covers_b && b_covers_a && a.kind == templk_function)
    return compare_equal_patterns(a, b, argument_count);
  if (a_covers_b == b_covers_a && a.kind == templk_class) return compare_expansions(a, b);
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
