// What a type tells about the parameters in a pattern.
#include "frontend/templates/matching.h"

#include <algorithm>
#include <cstring>

#include "frontend/diag/error_trap.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/exported.h"
#include "frontend/templates/function_checks.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/parameter_uses.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/template_ids.h"
#include "frontend/types/compare.h"
#include "frontend/types/parameter_packs.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Several sources may declare it.
bool is_one_template(const a_template& a, const a_template& b) {
  // The addresses suffice within one source. The slower comparison is needed only when there are
  // several, each with its own object for the same template.
  return &a == &b || (translation_units && is_same_template(a, b));
}

// What has no address space is private.
an_address_space space_in(a_type_qualifier_set qualifiers) {
  const an_address_space space = address_space_in(qualifiers);
  // This makes `private int` and plain `int` equal for suits() and match_parameter().
  return space == as_private ? as_none : space;
}

// A function that is named by its type has none.
a_type* type_without_default_arguments(a_type* type) {
  const a_type* bare = f_skip_typerefs(type);
  if (bare->kind == tk_pointer && is_function_type(bare->type_pointed_to) &&
      has_default_argument(bare->type_pointed_to)) {
    // Others may use the type, so the change goes into a copy. The recursion also handles pointers
    // to pointers to functions only as far as each level points to a function itself.
    a_type* pointer = copy_type(bare);
    pointer->type_pointed_to = type_without_default_arguments(bare->type_pointed_to);
    return pointer;
  }
  if (bare->kind != tk_routine || !has_default_argument(bare)) return type;
  a_type* function = copy_type(bare);
  for (a_param_type* parameter : each(function->routine_type_supplement->param_type_list))
    if (has_default_argument(parameter)) parameter->supplement = nullptr;
  return function;
}

// A bound that is a parameter counts, as in `T[N]`, although its number isn't known yet. `T[]` has
// none.
bool has_bound(const a_type& array) { return array.template_param || !is_incomplete_array_type(&array); }

// Goes through a class's arguments. Those of its pack, which is the last, follow the others: `C<T...>` may
// name a class with a pack or without.
class an_argument_walk {
 public:
  explicit an_argument_walk(const a_template_arg_list& list) : rest_(list) {}

  // Null at the end.
  const a_template_arg* next() {
    while (rest_.count > 0 && rest_[0].is_pack) rest_ = rest_[0].pack;
    // An empty pack has just replaced the list by one with a count of 0, so `C<int>` with an empty
    // pack ends after int.
    if (rest_.count == 0) return nullptr;
    --rest_.count;
    return rest_.args++;
  }

 private:
  // Entering a pack overwrites this view, and whatever stood behind the pack would be lost. That
  // is why the pack has to be the last argument.
  a_template_arg_list rest_;
};

// As in `A<T..., int>`: nothing tells how many of the arguments belong to the pack.
bool has_expansion_before_end(const a_template_arg_list& list) {
  an_argument_walk arguments(list);
  bool has_expansion = false;
  while (const a_template_arg* argument = arguments.next()) {
    // In `A<T..., int>` the int arrives after the flag has been set. In `A<int, T...>` the walk
    // ends right after the expansion, and the answer is false.
    if (has_expansion) return true;
    has_expansion = argument->is_expansion;
  }
  return false;
}

}  // namespace

a_type* type_without(a_type_qualifier_set removed, a_type* type) {
  if (is_array_type(type)) {
    // An array's qualifiers are those of its elements, so removing const from `const int[3]` means
    // making a new array of int. Without anything to remove, the type stays as it is, with its
    // typedefs.
    if (!(get_original_type_qualifiers(type) & removed)) return type;
    a_type* array = copy_type(f_skip_typerefs(type));
    array->element_type = type_without(removed, array->element_type);
    return array;
  }
  const a_type_qualifier_set has = f_get_type_qualifiers(type);
  // Typedefs are skipped only when something has to go, because the qualifier may sit in one of
  // them. The other qualifiers are put back: `const volatile int` without const becomes `volatile
  // int`.
  return has & removed ? f_make_qualified_type(skip_typerefs_not_is_ocltype(type), has & ~removed) : type;
}

a_tolerance tolerance_for_value(const a_type* pattern, a_tolerance tolerance) {
  // Only a parameter that is the whole type, as `T`, may differ in its address space. For `T*` the
  // space belongs to what is pointed to and has to be kept.
  tolerance.spaces = f_skip_typerefs(pattern)->kind == tk_template_param;
  return tolerance;
}

bool is_forwarding_reference(const a_type* pattern) {
  if (!is_rvalue_reference_type(pattern)) return false;
  const a_type* object = type_pointed_to(pattern);
  // Neither typedefs nor qualifiers are skipped here, so `const T&&` doesn't count. Depth 0 marks
  // a type that depends on parameters in some other way, as `typename A<T>::X`, and that isn't one
  // either.
  return object->kind == tk_template_param && object->template_param->coordinates.depth > 0;
}

// Takes the arguments that were written out, before anything is matched. Their kinds aren't
// compared here but in complete_list() and complete_pack(). False if there are more than
// parameters.
bool a_deduction::give(const a_template_arg_list& list) {
  for (const a_template_arg& argument : list) {
    if (given_ == slots_.size()) return false;
    // given_ stays at a pack, which therefore takes all that follow. With `<class T, class... R>`
    // and `<int, char, long>`, T gets int, R gets char and long, and given_ ends as 1.
    if (templ_.params[given_].is_pack)
      packs_[given_].given.push_back(argument);
    else
      slots_[given_++] = argument;
  }
  return true;
}

bool a_deduction::match_element(size_t index, const a_type* type, const a_type* pattern,
                                a_tolerance tolerance) {
  return match_expanded(index, [&] { return match(type, pattern, tolerance); });
}

// Tells without a type to match whether the pattern holds a parameter that may still be deduced.
// One such place is enough.
bool a_deduction::can_deduce_from(const a_type* pattern) const {
  check_stack();
  pattern = f_skip_typerefs(pattern);
  switch (pattern->kind) {
    case tk_template_param: {
      const a_dependent_member* member = dependent_member_of(*pattern->template_param);
      return member ? can_deduce_from(member->qualifier) : is_open(pattern->template_param->coordinates);
    }
    // References have this kind, too.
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

bool a_deduction::match(const a_type* type, const a_type* pattern, a_tolerance tolerance) {
  check_stack();
  db_trace("mtt", [&] {
    return "matches_template_type starting evaluation of type: " + form_type(type) +
           "\ntemplate type: " + form_type(pattern) + '\n';
  });
  // Such a pattern has nothing to deduce. With tolerance for qualifiers even another type passes
  // here, so true doesn't mean that the types are the same.
  if (!is_dependent_type(pattern)) return tolerance.qualifiers || f_identical_types(type, pattern);
  const a_type* bare = f_skip_typerefs(pattern);
  const a_type* bare_type = f_skip_typerefs(type);
  // This must come before the kinds are compared, as a parameter can stand for a type of any kind.
  if (bare->kind == tk_template_param) return match_parameter(type, pattern, tolerance);
  // A struct and a union differ in kind, but one template parameter or template may have to take
  // either, so match_classes() decides.
  const bool are_classes = is_class_struct_union_type(bare) && is_class_struct_union_type(bare_type);
  if (bare->kind != bare_type->kind && !are_classes) return false;
  // An array's qualifiers are checked when its element type is matched below.
  if (bare->kind != tk_array &&
      !suits(f_get_type_qualifiers(type), f_get_type_qualifiers(pattern), tolerance))
    return false;
  switch (bare->kind) {
    case tk_pointer:
      return bare->is_reference == bare_type->is_reference &&
             bare->is_rvalue_reference == bare_type->is_rvalue_reference &&
             match(bare_type->type_pointed_to, bare->type_pointed_to, tolerance);
    case tk_array:
      return match_bound(*bare_type, *bare) && match(bare_type->element_type, bare->element_type, tolerance);
    case tk_routine:
      return match_functions(*bare_type, *bare, tolerance);
    case tk_ptr_to_member:
      // The tolerance isn't passed on, so both parts must fit exactly. match_functions() doesn't
      // look at the object's qualifiers, and without the check here `int (A::*)() const` would
      // match `R (C::*)()`.
      return match(bare_type->class_of_which_a_member, bare->class_of_which_a_member) &&
             (!is_function_type(bare->type_pointed_to) || qualifiers_of_object(bare_type->type_pointed_to) ==
                                                              qualifiers_of_object(bare->type_pointed_to)) &&
             match(bare_type->type_pointed_to, bare->type_pointed_to);
    case tk_struct:
    case tk_union:
      return match_classes(bare_type, *bare, tolerance);
    default:
      return false;
  }
}

bool a_deduction::match_arguments(const a_template_arg_list& arguments, const a_template_arg_list& patterns) {
  an_argument_walk rest(arguments);
  an_argument_walk wanted(patterns);
  while (const a_template_arg* pattern = wanted.next()) {
    const a_template_arg* argument = rest.next();
    if (!pattern->is_expansion) {
      const auto matches = [&] { return match_argument(*argument, *pattern); };
      // Counts from 1, and 0 means that the pattern isn't an element of a pack. What an element
      // tells must go to its place in packs_, hence the way through match_expanded().
      const uint32_t element = pattern->pack_element;
      // An argument that is itself an expansion stands for an unknown number of arguments and
      // can't suit a single pattern.
      if (!argument || argument->is_expansion ||
          !(element ? match_expanded(element - 1, matches) : matches()))
        return false;
      continue;
    }
    size_t count = 0;
    // An expansion takes all that is left. For `A<T...>` and `A<int, char>` T gets int at index 0
    // and char at 1, and count ends as 2. With nothing left it is 0, which is fine as well.
    for (; argument; argument = rest.next())
      if (!match_expanded(count++, [&] { return match_argument(*argument, *pattern); })) return false;
    if (!end_expansion(*pattern, count)) return false;
  }
  // Arguments that no pattern has taken make the match fail.
  return !rest.next();
}

std::optional<a_template_arg_list> a_deduction::arguments() {
  // Default arguments and conversions may report errors. In here an error only means that there is
  // no list, and it has to be asked for after complete_list() has run.
  const an_error_trap trap;
  const a_scoped_value access(is_access_ignored, settings.cpp11_sfinae_ignore_access);
  std::optional<a_template_arg_list> found = complete_list();
  return trap.has_caught() ? std::nullopt : found;
}

std::optional<a_template_arg> a_deduction::complete_pack(size_t position,
                                                         const std::vector<a_template_arg>& found) const {
  const a_template_param& param = templ_.params[position];
  const a_deduced_pack& pack = packs_[position];
  std::vector<a_template_arg> elements = pack.given;
  // Given elements win over deduced ones at the same index. If int was given and char deduced at
  // index 1, the loop starts at 1 and adds the char.
  for (size_t i = elements.size(); i < pack.elements.size(); ++i) {
    // A later element was deduced but not this one, which leaves a gap that nothing can fill.
    if (!pack.elements[i]) return std::nullopt;
    elements.push_back(*pack.elements[i]);
  }
  for (size_t i = 0; i < elements.size(); ++i) {
    if (elements[i].kind != param.kind) return std::nullopt;
    if (param.kind == tpk_nontype &&
        !convert_to_parameter_type(templ_, found, position, elements[i],
                                   i >= pack.given.size() && !is_bound_[position]))
      return std::nullopt;
  }
  // A pack that nothing was given to or deduced for becomes an empty one and isn't a failure.
  return make_pack_argument(param.kind, elements);
}

std::optional<a_template_arg_list> a_deduction::complete_list() {
  std::vector<a_template_arg> found;
  // The order matters: defaults and the types of values may name earlier parameters, as in `<class
  // T, T V>`, and find them in what has been collected so far.
  for (size_t i = 0; i < slots_.size(); ++i) {
    if (templ_.params[i].is_pack) {
      const std::optional<a_template_arg> pack = complete_pack(i, found);
      if (!pack) return std::nullopt;
      found.push_back(*pack);
      continue;
    }
    if (!slots_[i]) {
      // The number of arguments found tells which parameter is meant, so each turn of the loop
      // must add exactly one.
      const a_template_arg* argument = default_template_argument(templ_, found);
      if (!argument) return std::nullopt;
      found.push_back(*argument);
      continue;
    }
    if (slots_[i]->kind != templ_.params[i].kind) return std::nullopt;
    if (slots_[i]->kind == tpk_template && !suits_template_parameter(*slots_[i]->templ, templ_, found, i))
      return std::nullopt;
    // It is the copy in this list that is handed on for conversion below, while the slot is left
    // alone. The last flag there is true only for a value that was neither given nor told by an
    // array's bound.
    found.push_back(*slots_[i]);
    if (slots_[i]->kind == tpk_nontype &&
        !convert_to_parameter_type(templ_, found, i, found.back(), i >= given_ && !is_bound_[i]))
      return std::nullopt;
  }
  return keep_template_arguments(found);
}

bool a_deduction::tells_all_in(const a_param_type* parameters, size_t count) const {
  // Looks at the first count parameters, or fewer if the list is shorter. With T known and U not,
  // `f(T, U)` gives true for a count of 1 and false for 2. Packs don't count as unknown.
  for (; parameters && count > 0; parameters = parameters->next, --count)
    for (size_t i = 0; i < slots_.size(); ++i)
      if (!slots_[i] && !templ_.params[i].is_pack &&
          names_parameter(parameters->type, {templ_.depth, int(i) + 1}))
        return false;
  return true;
}

const a_template_param* a_deduction::first_unknown() const {
  // Default arguments aren't considered, so a parameter that has one is still reported.
  for (size_t i = 0; i < slots_.size(); ++i)
    if (!slots_[i] && !templ_.params[i].is_pack) return &templ_.params[i];
  return nullptr;
}

bool a_deduction::suits(a_type_qualifier_set has, a_type_qualifier_set pattern, a_tolerance tolerance) {
  // The address space has to agree whatever the tolerance, which covers only const, volatile and
  // restrict.
  if (space_in(has) != space_in(pattern)) return false;
  return tolerance.qualifiers || (has & TQ_CVR) == (pattern & TQ_CVR);
}

bool a_deduction::can_deduce_from(const a_template_instance& instance) const {
  if (instance.templ->kind == templk_template_param &&
      is_open({instance.templ->depth, instance.templ->position}))
    return true;
  return std::any_of(instance.arguments.begin(), instance.arguments.end(),
                     [this](const a_template_arg& argument) {
                       // The elements aren't examined; a pack counts as something to deduce from
                       // even when it is empty.
                       if (argument.is_pack) return true;
                       if (argument.kind == tpk_type) return can_deduce_from(argument.type);
                       if (argument.kind == tpk_template)
                         return argument.templ->kind == templk_template_param &&
                                is_open({argument.templ->depth, argument.templ->position});
                       return argument.constant->kind == ck_template_param &&
                              is_open(argument.constant->template_param->coordinates);
                     });
}

bool a_deduction::is_open(a_template_param_coordinates coordinates) const {
  // Positions count from 1. With one argument given, position 1 is closed and 2 is open. A pack
  // that was given some elements stays open, since give() doesn't count it.
  return belongs_here(coordinates) && size_t(coordinates.position) > given_;
}

// What is deduced for packs meanwhile is their element at the index. Another expansion may have told it
// before, and one around this may be at another.
template <class Match>
bool a_deduction::match_expanded(size_t index, Match matches) {
  const std::vector<std::optional<a_template_arg>> outer_slots = slots_;
  // The same pair of classes must be matched anew for each element. If it were remembered from
  // another index, nothing would be deduced for this one.
  auto outer_classes = std::exchange(matched_, {});
  for (size_t i = 0; i < slots_.size(); ++i) {
    if (!templ_.params[i].is_pack) continue;
    const a_deduced_pack& pack = packs_[i];
    // A known element goes into the slot, so the match has to agree with it: after `A<T>...` has
    // told int at index 0, `B<char>` fails for `B<T>...` there. An element that was given starts
    // empty, and complete_pack() prefers the given one.
    const bool is_known = index >= pack.given.size() && index < pack.elements.size();
    slots_[i] = is_known ? pack.elements[index] : std::nullopt;
  }
  bool is_match = matches();
  for (size_t i = 0; i < slots_.size(); ++i) {
    if (!templ_.params[i].is_pack) continue;
    a_deduced_pack& pack = packs_[i];
    // The pack grows only when something was deduced for it. If an earlier expansion has fixed its
    // length, a longer one is a contradiction.
    if (slots_[i] && index >= pack.elements.size()) {
      is_match &= !pack.is_complete;
      pack.elements.resize(index + 1);
    }
    if (slots_[i]) pack.elements[index] = slots_[i];
    // Only the slots of packs are put back. What the element has told about ordinary parameters
    // stays, and the next elements must agree with it.
    slots_[i] = outer_slots[i];
  }
  matched_ = std::move(outer_classes);
  return is_match;
}

// False if another expansion of a pack has had more elements.
template <class Pattern>
bool a_deduction::end_expansion(const Pattern& pattern, size_t count) {
  for (size_t i = 0; i < packs_.size(); ++i) {
    if (!templ_.params[i].is_pack || !expands_with(pattern, {templ_.depth, int(i) + 1})) continue;
    if (packs_[i].elements.size() > count) return false;
    // With equal numbers the length is settled, also for 0, and match_expanded() then refuses
    // further elements. Fewer elements than count mean that some told nothing, so the pack stays
    // open.
    packs_[i].is_complete |= packs_[i].elements.size() == count;
  }
  return true;
}

// What depends on parameters otherwise has no coordinates.
bool a_deduction::belongs_here(a_template_param_coordinates coordinates) const {
  return coordinates.depth == templ_.depth;
}

// For a match that can take anything there.
bool a_deduction::passes_over(a_template_param_coordinates coordinates) {
  if (belongs_here(coordinates)) return false;
  // Parameters of another depth pass without this mark, which is only for what has no coordinates.
  has_undeduced_parts_ |= coordinates.depth == 0;
  return true;
}

// False if something else has been deduced before.
bool a_deduction::deduce(int position, const a_template_arg& argument) {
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
bool a_deduction::match_parameter(const a_type* type, const a_type* pattern, a_tolerance tolerance) {
  const a_template_param_coordinates coordinates = f_skip_typerefs(pattern)->template_param->coordinates;
  // Has to come before passes_over(), which would accept such a type without comparing it.
  if (const a_dependent_member* member = dependent_member_of(*f_skip_typerefs(pattern)->template_param))
    return match_member(type, *member);
  if (passes_over(coordinates)) return true;
  const a_type_qualifier_set has =
      is_array_type(type) ? get_original_type_qualifiers(type) : f_get_type_qualifiers(type);
  const a_type_qualifier_set added = f_get_type_qualifiers(pattern);
  // A space that the pattern doesn't name is no obstacle and becomes part of the argument: `T*`
  // and `global int*` give `global int` for T.
  if (space_in(added) != as_none && space_in(added) != space_in(has)) return false;
  if (!tolerance.qualifiers && (added & TQ_CVR & ~has)) return false;
  // An option makes private memory an address space like the others.
  const bool is_private = settings.kiv_opencl_enable_pvt_space && address_space_in(added) == as_private &&
                          space_in(has) == as_none;
  const a_type_qualifier_set added_space =
      space_in(added) == as_none && !is_private ? TQ_NONE : TQ_ADDRESS_SPACE;
  // For `const T` and `const volatile int` the const is taken off and T becomes `volatile int`.
  // The cast is harmless because type_without() changes only copies.
  a_type* rest = type_without((added & TQ_CVR) | added_space, const_cast<a_type*>(type));
  if (!settings.nonstandard_default_arg_deduction) rest = type_without_default_arguments(rest);
  return deduce_type(coordinates.position, rest, tolerance);
}

// `fill(T* to, int count, T value)` takes an int for a buffer's elements, which are `global int`.
bool a_deduction::deduce_type(int position, a_type* type, a_tolerance tolerance) {
  const a_template_arg argument = make_type_argument(type);
  std::optional<a_template_arg>& slot = slots_[position - 1];
  const bool is_of_value = slot && is_value_[position - 1];
  // Remembers whether the slot was told by a parameter taken by value, which says nothing reliable
  // about the space. Any other place that tells the type ends that state.
  if (!slot || is_of_value) is_value_[position - 1] = tolerance.spaces;
  const bool may_differ = slot && slot->kind == tpk_type && (is_of_value || tolerance.spaces);
  if (!may_differ || !f_identical_types(type_without(TQ_ADDRESS_SPACE, slot->type),
                                        type_without(TQ_ADDRESS_SPACE, argument.type)))
    return deduce(position, argument);
  // Here the types differ in their space at most. In the example above, T is `global int` from the
  // pointer and stays so when the value brings int.
  leaves_out_space_ |= !f_identical_types(slot->type, argument.type);
  // In the other order, `f(T value, T* to)`, the int came first, and `global int` from the pointer
  // replaces it.
  if (is_of_value) slot = argument;
  return true;
}

// `typename A<T>::X`, where an option lets the class around the type tell T.
bool a_deduction::match_member(const a_type* type, const a_dependent_member& pattern) {
  const a_source_correspondence& entity = f_skip_typerefs(type)->source_corresp;
  const a_scope* around = entity.parent_scope;
  // Typedefs are gone by now, so a member that is a typedef for int can't be recognised. For a
  // class X inside `A<int>` the names agree, and matching `A<int>` with `A<T>` tells int.
  return around && around->kind == sck_class_struct_union && entity.name &&
         std::strcmp(entity.name, pattern.name) == 0 && match(around->assoc_type, pattern.qualifier);
}

bool a_deduction::match_bound(const a_type& array, const a_type& pattern) {
  if (has_bound(array) != has_bound(pattern)) return false;
  if (!pattern.template_param) return array.number_of_elements == pattern.number_of_elements;
  const a_template_param_coordinates coordinates = pattern.template_param->coordinates;
  if (passes_over(coordinates)) return true;
  // The array's own bound may be a parameter, too, when one pattern is matched with another.
  if (array.template_param) return deduce_pattern_value(coordinates.position, *array.template_param);
  a_constant bound;
  set_integer_constant(bound, array.number_of_elements, integer_type(targ_size_t_int_kind));
  // Must be set before deduce() fills the slot. It marks that the number is known but its type
  // isn't, until deduce_value() meets the value elsewhere.
  if (!slots_[coordinates.position - 1]) is_bound_[coordinates.position - 1] = true;
  return deduce(coordinates.position, make_constant_argument(bound));
}

bool a_deduction::deduce_template(const a_template& pattern, const a_template& templ) {
  if (passes_over({pattern.depth, pattern.position})) return true;
  a_template_arg argument;
  argument.kind = tpk_template;
  argument.templ = const_cast<a_template*>(&templ);
  return deduce(pattern.position, argument);
}

bool a_deduction::deduce_pattern_value(int position, const a_template_param_type& value) {
  a_constant constant;
  constant.kind = ck_template_param;
  constant.type = unknown_type();
  constant.template_param = const_cast<a_template_param_type*>(&value);
  a_template_arg argument;
  argument.kind = tpk_nontype;
  // The slot keeps the pointer beyond this call, so the local constant won't do.
  argument.constant = alloc_record<a_constant>(constant);
  return deduce(position, argument);
}

bool a_deduction::match_functions(const a_type& function, const a_type& pattern, a_tolerance tolerance) {
  const a_routine_type_supplement& info = *function.routine_type_supplement;
  const a_routine_type_supplement& expected = *pattern.routine_type_supplement;
  const auto tolerance_for = [&](const a_type* wanted) {
    // Of the tolerance only that for spaces reaches the parts of a function type. Qualifiers and
    // base classes must fit exactly there.
    return tolerance.spaces ? tolerance_for_value(wanted) : a_tolerance();
  };
  if (info.has_ellipsis != expected.has_ellipsis ||
      !match(function.return_type, pattern.return_type, tolerance_for(pattern.return_type)))
    return false;
  const a_param_type* parameter = info.param_type_list;
  for (const a_param_type* wanted : each(expected.param_type_list)) {
    const a_tolerance as_value = tolerance_for(wanted->type);
    const auto pattern_for = [&](const a_param_type& given) {
      // A function that takes `int&` suits `T&&` if T itself is `int&`, so the pattern is then T
      // instead of the reference to it.
      const bool is_forwarded = tolerance.forwards && is_forwarding_reference(wanted->type) &&
                                is_reference_type(given.type) && !is_rvalue_reference_type(given.type);
      return is_forwarded ? type_pointed_to(wanted->type) : wanted->type;
    };
    if (is_parameter_pack(*wanted)) {
      size_t count = 0;
      // The pack takes all the parameters that are left, so a pattern with another parameter
      // behind it fails below.
      for (; parameter; parameter = parameter->next)
        if (!match_element(count++, parameter->type, pattern_for(*parameter), as_value)) return false;
      if (!end_expansion(wanted->type, count)) return false;
      continue;
    }
    // A pack in the type has no known number of elements and can't suit a single parameter.
    if (!parameter || is_parameter_pack(*parameter)) return false;
    const uint32_t element = pack_element_of(*wanted);
    if (!(element ? match_element(element - 1, parameter->type, pattern_for(*parameter), as_value)
                  : match(parameter->type, pattern_for(*parameter), as_value)))
      return false;
    parameter = parameter->next;
  }
  return !parameter;
}

bool a_deduction::match_classes(const a_type* type, const a_type& pattern, a_tolerance tolerance) {
  const a_template_instance* wanted = pattern.class_type_supplement->instance;
  const a_template_instance* instance = type->class_type_supplement->instance;
  if (!wanted) return false;
  // An incomplete class counts, as its bases may become known once it is complete.
  const bool may_have_bases = type->incomplete || type->class_type_supplement->base_classes;
  if (!tolerance.bases || !may_have_bases) return instance && match_instances(*instance, *wanted);
  // A failed match may leave some parameters deduced, and those would spoil the attempt with a
  // base. The class itself comes first, and its bases are asked only if it doesn't fit.
  const a_deduction before = *this;
  if (instance && match_instances(*instance, *wanted)) return true;
  return_to(before);
  const a_type* base = only_matching_base(type, pattern);
  return base && match_classes(base, pattern, {});
}

bool a_deduction::match_instances(const a_template_instance& instance, const a_template_instance& wanted) {
  if (wanted.templ->kind == templk_template_param) {
    if (!deduce_template(*wanted.templ, *instance.templ)) return false;
  } else if (!is_one_template(*wanted.templ, *instance.templ)) {
    return false;
  }
  // Counts as a match that tells nothing. The assignment is intended: it sets the mark and returns
  // true.
  if (has_expansion_before_end(wanted.arguments)) return has_undeduced_parts_ = true;
  const std::pair<const void*, const void*> classes{&instance, &wanted};
  if (matched_.count(classes)) return true;
  if (!match_arguments(instance.arguments, wanted.arguments)) return false;
  // Only successful pairs are kept. They stand for what is in the slots, so whoever resets the
  // slots must reset these as well.
  matched_.insert(classes);
  return true;
}

void a_deduction::return_to(const a_deduction& before) {
  // has_undeduced_parts_ isn't put back. Anything else that a match changes has to be listed here,
  // or a failed attempt would leave traces.
  slots_ = before.slots_;
  packs_ = before.packs_;
  is_bound_ = before.is_bound_;
  is_value_ = before.is_value_;
  leaves_out_space_ = before.leaves_out_space_;
  matched_ = before.matched_;
}

// By what was written in the call, whatever its other arguments have told.
const a_type* a_deduction::only_matching_base(const a_type* type, const a_type& pattern) const {
  if (is_incomplete_type(type)) return nullptr;
  a_deduction given(templ_);
  std::copy_n(slots_.begin(), given_, given.slots_.begin());
  for (size_t i = 0; i < packs_.size(); ++i) given.packs_[i].given = packs_[i].given;
  given.given_ = given_;
  const a_type* only = nullptr;
  for (const a_type* base : class_and_bases(type)) {
    // Each base gets a fresh copy, so that one attempt doesn't influence the next. The class
    // itself is in the list and has been tried already.
    if (base == type || !a_deduction(given).match_classes(base, pattern, {})) continue;
    // With `struct D : A<int>, A<char>` both bases fit `A<T>`, and neither is chosen.
    if (only) return nullptr;
    only = base;
  }
  return only;
}

// Its type counts, too, which a bound hasn't told.
bool a_deduction::deduce_value(int position, const a_template_arg& value) {
  if (!deduce(position, value)) return false;
  // For `f(int (&)[N], A<N>)` the bound has told the number as a size_t. The argument of A brings
  // the value with its real type, which replaces it, and the mark is cleared.
  if (is_bound_[position - 1]) slots_[position - 1] = value;
  is_bound_[position - 1] = false;
  return true;
}

// What depends on parameters otherwise, as `N * 2`, doesn't stand for just any of them.
static bool is_only_one_of_many(const a_template_arg& argument, const a_template_arg& pattern) {
  // So the argument `M` doesn't match the pattern `N * 2`, although both depend on parameters.
  return is_dependent(pattern) && !parameter_named_by(pattern) && parameter_named_by(argument);
}

bool a_deduction::match_argument(const a_template_arg& argument, const a_template_arg& pattern) {
  if (argument.kind != pattern.kind || is_only_one_of_many(argument, pattern)) return false;
  switch (pattern.kind) {
    case tpk_type:
      return match(argument.type, pattern.type);
    case tpk_nontype: {
      // A value that isn't simply a parameter, as the 3 in `A<3, T>`, must be the same on both
      // sides and tells nothing.
      if (pattern.constant->kind != ck_template_param)
        return same_template_arguments({&argument, 1}, {&pattern, 1});
      const a_template_param_coordinates coordinates = pattern.constant->template_param->coordinates;
      return passes_over(coordinates) || deduce_value(coordinates.position, argument);
    }
    case tpk_template:
      if (pattern.templ->kind != templk_template_param)
        return is_one_template(*argument.templ, *pattern.templ);
      return deduce_template(*pattern.templ, *argument.templ);
  }
  return false;
}

}  // namespace fe
