// Finds the type that `auto` stands for.
#include "frontend/decl/auto_types.h"

#include "frontend/expr/operand.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/overload/constructors.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// The address of this value is what marks a type as `auto`. There must be one per run, as
// is_auto_type compares nothing else.
struct the_auto_types {
  a_template_param_type value{{}, "auto"};
};

// Null if the pattern has pointers where the type has none.
a_type* type_for_auto(const a_type* pattern, a_type* type) {
  const a_type_qualifier_set added = f_get_type_qualifiers(pattern);
  if (is_auto_type(pattern)) {
    // Qualifiers that the pattern spells out are taken off, because replace_auto puts them back.
    // With `const auto*` and a `const int*`, `auto` is int; with plain `auto*` nothing is added,
    // and it is const int.
    const a_type_qualifier_set kept = f_get_type_qualifiers(type) & ~added;
    return added ? f_make_qualified_type(make_unqualified_type(type), kept) : type;
  }
  const bool is_pointer = is_pointer_type(pattern) && is_pointer_type(type);
  // Pattern and type are peeled in step, one pointer at a time. `auto* p = 5` ends here with null,
  // as int has no pointer to match.
  return is_pointer ? type_for_auto(type_pointed_to(pattern), type_pointed_to(type)) : nullptr;
}

// Rebuilds the declared type from the inside out, with the qualifiers of each level. The pattern
// must hold a placeholder beneath its pointers and references, or the recursion has no end to
// reach.
a_type* replace_auto(a_type* pattern, a_type* type) {
  const a_type_qualifier_set qualifiers = f_get_type_qualifiers(pattern);
  a_type* bare = f_skip_typerefs(pattern);
  if (is_auto_type(bare)) return f_make_qualified_type(type, qualifiers);
  a_type* target = replace_auto(bare->type_pointed_to, type);
  if (!bare->is_reference) return f_make_qualified_type(make_pointer_type(target), qualifiers);
  // A reference to a reference collapses: for `auto&&` on an lvalue of type int the target is int&
  // already, and stays so.
  if (is_reference_type(target)) return target;
  return bare->is_rvalue_reference ? make_rvalue_reference_type(target) : make_reference_type(target);
}

// What the variable would hold by value, or what a reference would lead to.
a_type* type_offered_by(const an_operand& initializer, const a_type* declared) {
  a_type* type = initializer.type;
  if (is_reference_type(declared)) {
    const bool is_lvalue = initializer.is_lvalue() && !initializer.is_expiring && !is_new_object(initializer);
    // `auto&& r = x` with an int x offers int&, while `auto&& r = 5` offers int and becomes int&&.
    const bool takes_both = is_rvalue_reference_type(declared) && is_auto_type(type_pointed_to(declared));
    return takes_both && is_lvalue ? make_reference_type(type) : type;
  }
  // By value, an array of three ints offers int*, and a const int offers int. The reference case
  // above has returned before that, so references keep the array and the const.
  if (is_array_type(type)) return type_after_array_to_pointer_transformation(type);
  if (is_function_type(type)) return make_pointer_type(type);
  return type_without_named_address_space_qualifiers(make_unqualified_type(type));
}

}  // namespace

// Each call makes a new node, because deduce_auto_type stores its result in it. A shared node
// would carry the type of one declaration into the next.
a_type* make_auto_type() {
  a_type* type = alloc_type(tk_template_param);
  type->template_param = &run_state<the_auto_types>().value;
  type->size = type->alignment = 1;
  type->source_corresp.name = "auto";
  return type;
}

bool is_auto_type(const a_type* type) {
  type = f_skip_typerefs(type);
  return type->kind == tk_template_param && type->template_param == &run_state<the_auto_types>().value;
}

bool has_auto_type(const a_type* type) {
  while (is_ptr_or_ref_type(type)) type = type_pointed_to(type);
  return is_auto_type(type);
}

a_type* deduce_auto_type(a_type* declared, const an_operand& initializer, a_source_position position,
                         an_error_code inconsistency) {
  if (initializer.is_error()) return error_type();
  const a_type* pattern = is_reference_type(declared) ? type_pointed_to(declared) : declared;
  // A set of overloaded functions has no single type, and void can't be the type of a variable.
  const bool has_type = initializer.kind != ok_indefinite_function && !is_void_type(initializer.type);
  a_type* type = has_type ? type_for_auto(pattern, type_offered_by(initializer, declared)) : nullptr;
  if (!type) {
    pos_diagnostic(ec_cannot_deduce_auto_type, position);
    return error_type();
  }
  a_type* placeholder = declared;
  while (is_ptr_or_ref_type(placeholder)) placeholder = type_pointed_to(placeholder);
  // This is a reference into the placeholder, which all declarators of the declaration share. In
  // `auto a = 1, b = 2.0;` the first leaves int there, and the second finds it and reports double
  // against int.
  a_type*& earlier = f_skip_typerefs(placeholder)->typeref_type;
  if (earlier && !f_identical_types(earlier, type)) pos_diagnostic(inconsistency, position, type, earlier);
  // Stored after a mismatch too, so a third declarator is compared with the second. Each variable
  // keeps the type of its own initializer.
  earlier = type;
  return replace_auto(declared, type);
}

void check_use_of_auto_type(a_decl_parse_state& state) {
  if (!has_auto_type(state.type)) return;
  // A named variable could have had an initializer, so the message goes to its name. Otherwise
  // `auto` itself is out of place, and the specifiers are blamed.
  const bool may_have_initializer = state.is_named() && state.storage_class != sc_typedef;
  pos_diagnostic(may_have_initializer ? ec_auto_type_requires_initializer : ec_auto_not_allowed_here,
                 may_have_initializer ? state.locator.position : state.specifiers.position);
  state.type = error_type();
}

}  // namespace fe
