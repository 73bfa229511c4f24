// Pointers to members. A function's object is known only where it is called.
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/special_definitions.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/member_access.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/lex/scanner.h"
#include "frontend/overload/conversion_search.h"
#include "frontend/overload/operator_functions.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// `&A::m.x` and `&A::m[1]` are about the member of `*this`.
bool is_selected_further(a_token_kind next) {
  // Pointers to members are made, applied and compared here. `&A::m` becomes a constant that holds
  // a field with an offset or a routine. The operators `.*` and `->*` bring the left side to an
  // object of the pointer's class and then yield either the member or a function with its object
  // attached. A comparison first converts both sides to one type; pointers to data are then
  // compared as numbers, and constant pointers to functions by routine and offset.
  return next == tok_period || next == tok_arrow || next == tok_lbracket || next == tok_lparen;
}

// A static function has an ordinary address.
bool needs_object(a_symbol* member) {
  // An overload set counts as soon as one of its functions is nonstatic, since the choice is made
  // later.
  return member->kind == sk_field || find_overload(member, is_nonstatic_member_function);
}

// They may be there without a declaration.
bool names_constructor_or_destructor() {
  // The qualified name is used without a check, so scan_name_with_qualifier must have succeeded
  // before.
  const a_qualified_name& name = *locator_for_curr_id.qualified;
  if (locator_for_curr_id.error_name || !name.class_type) return false;
  const char* class_name = name.class_type->source_corresp.name;
  // A constructor is recognised by having the name of its class. An unnamed class has no name to
  // compare with.
  return name.special_kind == sfk_destructor ||
         (class_name && locator_for_curr_id.header->text() == class_name);
}

// The member that the current token names with its class, or null.
a_symbol* member_of_curr_name() {
  const a_qualified_name* name = locator_for_curr_id.qualified;
  // Null isn't an error here. It tells scan_member_address to give up without a message and
  // without consuming the name.
  if (locator_for_curr_id.error_name || !name->class_type || !name->scope ||
      is_selected_further(next_token()))
    return nullptr;
  a_symbol* member = find_member(name->scope, locator_for_curr_id.header);
  // The member is returned as found, not what it stands for, because the access check needs the
  // former.
  return member && needs_object(skip_projection(member)) ? member : nullptr;
}

an_operand make_field_pointer(const a_symbol* member, a_source_position position) {
  a_field* field = member->field;
  if (is_reference_type(field->type))
    pos_diagnostic(ec_bad_member_type_in_ptr_to_member, position, field->type);
  else if (field->is_bit_field)
    pos_diagnostic(ec_address_of_bit_field, position);
  // Both kinds of field have been reported above, and no pointer can be made for either.
  if (is_reference_type(field->type) || field->is_bit_field) return make_error_operand();
  a_constant pointer;
  // This gives the constant its type and its member_address, so it must come before that is filled
  // in.
  make_zero_of_proper_type(make_ptr_to_member_type(field->type, member->member_of->assoc_type), pointer);
  pointer.member_address->field = field;
  // A member of an anonymous struct or union is named as if it were the outer class's own, so the
  // places of all enclosing anonymous fields are added up. With one at 8 inside another at 16 the
  // offset is 24.
  for (const a_symbol* outer = member->anonymous_parent; outer; outer = outer->anonymous_parent)
    pointer.member_address->offset += outer->field->offset;
  return make_constant_operand(pointer);
}

// Only the type that is asked for chooses among overloads.
an_operand make_member_pointer(a_symbol* member, a_source_position position) {
  // A single routine becomes a pointer at once. An overload set or a template stays a function
  // operand until a type is asked for.
  if (member->kind == sk_field) return make_field_pointer(member, position);
  return member->kind == sk_routine ? make_member_function_pointer(member, position)
                                    : make_function_operand(member, position);
}

// The value as a number, in which two pointers to the same member agree.
void read_as_number(an_operand& pointer) {
  a_type* number = integer_type(targ_ptrdiff_t_int_kind);
  if (pointer.is_constant())
    replace_operand(pointer, make_integer_constant_operand(
                                 member_address_value(*pointer.constant.member_address), number));
  else
    replace_operand(pointer, make_expression_operand(add_cast(pointer.expr, number)));
}

an_operand compare_member_function_pointers(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  // Unless both are known, the comparison is left to run time.
  if (!left.is_constant() || !right.is_constant())
    return build_binary_result_operand(operation, boolean_result_type());
  const a_member_address& a = *left.constant.member_address;
  const a_member_address& b = *right.constant.member_address;
  // Two null pointers are equal whatever their offsets are. Otherwise the same routine with
  // different offsets means different parts of the object, so the pointers differ.
  const bool are_equal = a.routine == b.routine && (!a.routine || a.offset == b.offset);
  // One comparison serves both operators: if the pointers differ, `!=` compares false with false
  // and gives 1, while `==` compares false with true and gives 0.
  return make_integer_constant_operand(are_equal == (op == eok_eq), boolean_result_type());
}

bool check_object(an_operand& object, bool through_pointer) {
  // `->*` gets its pointer dereferenced here, so that select_by_pointer has an object in both
  // cases.
  if (through_pointer) {
    do_operand_transformations(object);
    // This has to succeed before the type behind the pointer may be asked for.
    if (!check_pointer_operand(object, ec_expr_not_pointer)) return false;
    if (!is_class_struct_union_type(type_pointed_to(object.type)))
      error_in_operand(ec_expr_not_ptr_to_class, object);
    else
      dereference(object, object.position);
  } else if (!is_class_struct_union_type(object.type)) {
    error_in_operand(ec_expr_not_class, object);
  }
  return !object.is_error();
}

// `*this` has all qualifiers of the object.
an_operand select_function(const an_operand& object, const an_operand& member) {
  a_type* function = f_skip_typerefs(member.type)->type_pointed_to;
  // What remains is what the object has and the function doesn't promise to respect. A const
  // object with a function that isn't const leaves const over, which is an error. Address spaces
  // are left out of this comparison.
  if (f_get_type_qualifiers(object.type) & ~TQ_ADDRESS_SPACE & ~qualifiers_of_object(function)) {
    a_diagnostic message(es_error, ec_unqual_function_with_qual_object, object.position);
    message.add_diag_info(ec_object_type_is, {form_type(object.type)});
    message.issue();
    return make_error_operand();
  }
  an_operand result = make_expression_operand(make_node_from_operand(member));
  if (result.is_error()) return result;
  set_object(result, object);
  // set_object has just set this to true. The pointer itself says which function is called, so the
  // call mustn't be treated as a virtual one by name.
  result.is_virtual_call = false;
  return result;
}

// The member has the qualifiers and the address space of the object.
an_operand select_by_pointer(an_operand& object, an_operand& member) {
  const a_type* pointer = f_skip_typerefs(member.type);
  a_type* owner = pointer->class_of_which_a_member;
  // A pointer to a member of a base may be applied to a derived object, which then becomes that
  // base part. An ambiguous base ends in an error here.
  if (f_skip_typerefs(object.type) != owner) {
    if (!is_derived_from(object.type, owner)) {
      error_in_operand(ec_incompatible_ptr_to_member_selection_operands, member, object.type, owner);
      return member;
    }
    select_base(object, owner);
    if (object.is_error()) return object;
  }
  if (is_function_type(pointer->type_pointed_to)) {
    // A function needs an object with an address for its `this`, so a plain value is held in a
    // temporary first.
    if (!object.is_lvalue() && !becomes_part_of_object(object)) hold_in_temporary(object, object.type);
    return select_function(object, member);
  }
  // Through a const object even a member declared without const is const.
  a_type* type = f_make_qualified_type(pointer->type_pointed_to, f_get_type_qualifiers(object.type));
  an_expr_node* operands = chain({make_node_from_operand(object), make_node_from_operand(member)});
  an_operand result = object;
  replace_operand(
      result, make_expression_operand(object.is_lvalue()
                                          ? make_lvalue_operator_node(eok_pm_field, type, operands)
                                          : make_operator_node(eok_pm_field, rvalue_type(type), operands)));
  // A member of an expiring object is expiring too.
  result.is_expiring = object.is_expiring;
  return result;
}

}  // namespace

an_operand make_member_function_pointer(a_symbol* function, a_source_position position) {
  check_not_deleted(function, position);
  a_routine* routine = routine_for_object_space(function, as_none);
  // With its address taken, the routine may be called from places that don't name it.
  routine->address_taken = true;
  a_constant pointer;
  make_zero_of_proper_type(make_ptr_to_member_type(routine->type, function->member_of->assoc_type), pointer);
  pointer.member_address->routine = routine;
  return make_constant_operand(pointer);
}

std::optional<an_operand> scan_member_address(a_source_position ampersand) {
  // An empty result here or below says that this isn't a pointer to a member, and `&` is then
  // handled like any other.
  if (!scan_name_with_qualifier()) return std::nullopt;
  if (names_constructor_or_destructor()) {
    pos_diagnostic(ec_addr_of_constructor_or_destructor, ampersand);
    get_token();
    return make_error_operand();
  }
  a_symbol* member = member_of_curr_name();
  if (!member) return std::nullopt;
  // Access is judged from the class that the program wrote, which may be derived from the one that
  // declares the member.
  const a_scoped_value naming(naming_class, locator_for_curr_id.qualified->class_type);
  // An overload set isn't one function yet, so there is nothing to record as used or to check for
  // access.
  if (member->kind != sk_overloaded_function) {
    ref_entry(member, pos_curr_token);
    if (!is_cfront() && !settings.microsoft_mode)
      check_protected_access(skip_projection(member), f_skip_typerefs(naming_class), pos_curr_token);
  }
  // The pointer's class is the one that declares the member. If D inherits `m` from B, `&D::m`
  // points to a member of B.
  an_operand pointer = make_member_pointer(skip_projection(member), ampersand);
  // The end must be read before get_token moves on to the next token.
  const a_source_position end = end_pos_curr_token;
  get_token();
  set_operand_positions(pointer, ampersand, end);
  return pointer;
}

an_operand scan_member_pointer_operator(an_operand& left) {
  const a_token_kind token = curr_token;
  const a_source_position position = pos_curr_token;
  get_token();
  // The operand is kept just as written, because an operator function may still take it. The usual
  // transformations follow only when none does.
  an_operand member = scan_rvalue(prec_postfix, keep_all);
  // The positions are saved now, because applying the pointer changes both operands.
  const a_source_position start = left.position;
  const a_source_position end = member.end_position;
  // Only `->*` can be overloaded; `.*` always has its built-in meaning.
  if (token == tok_arrow_star && (may_have_operator_function(left) || may_have_operator_function(member)))
    if (std::optional<an_operand> call = call_binary_operator_function(token, left, member, position))
      return *call;
  do_operand_transformations(member);
  an_operand result = make_error_operand();
  // The checks run in this order and stop at the first that fails, so one mistake gives one
  // message. check_object also turns the left side into the object needed below.
  if (check_object_is_allowed(position) && check_not_in_constant_expression(position) &&
      check_object(left, token == tok_arrow_star) && !member.is_error()) {
    if (is_ptr_to_member_type(member.type))
      result = select_by_pointer(left, member);
    else
      error_in_operand(ec_expr_not_ptr_to_member, member);
  }
  set_operand_positions(result, start, end);
  return result;
}

// One of them may be a null pointer constant, or point to a member of a base of the other's class.
bool make_member_pointers_alike(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  // Both directions are looked up before either operand changes. With B a base of D, a pointer to
  // a member of B converts to one of D, but not the other way round.
  const a_conversion to_left = find_conversion(right, left.type, a_conversion_context::standard);
  const a_conversion to_right = find_conversion(left, right.type, a_conversion_context::standard);
  // The left type is preferred if both directions work. The conversion changes the operand in
  // place, so the caller finds both sides alike afterwards.
  if (is_ptr_to_member_type(left.type) && to_left.level != ml_none)
    apply_conversion(right, to_left);
  else if (is_ptr_to_member_type(right.type) && to_right.level != ml_none)
    apply_conversion(left, to_right);
  else
    operation.fail(ec_incompatible_operands);
  return !operation.has_error();
}

an_operand compare_member_pointers(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  // Pointers to members have no order, so only equality is allowed.
  if (op != eok_eq && op != eok_ne) return operation.fail(ec_incompatible_operands);
  // The message has been given by then, so this fails without another one.
  if (!make_member_pointers_alike(operation)) return operation.fail();
  // Both sides have one type now, so it is enough to look at the left one.
  if (is_ptr_to_member_function_type(left.type)) return compare_member_function_pointers(operation);
  // Data members are told apart by their place in the class, so integers can stand for them in the
  // ordinary comparison.
  read_as_number(left);
  read_as_number(right);
  return do_binary_operation(operation, boolean_result_type());
}

}  // namespace fe
