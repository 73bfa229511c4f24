// The casts that C hasn't: `T(a)`, the named ones, and those to references.
#include "frontend/classes/object_spaces.h"
#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/casts.h"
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
#include "frontend/lex/scanner.h"
#include "frontend/overload/constructors.h"
#include "frontend/overload/initialization.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_cast_kind cast_kind_of(a_token_kind keyword) {
  switch (keyword) {
    case tok_static_cast:
      return ck_static_cast;
    case tok_const_cast:
      return ck_const_cast;
    case tok_reinterpret_cast:
      return ck_reinterpret_cast;
    default:
      return ck_dynamic_cast;
  }
}

const char* cast_name(a_cast_kind kind) {
  constexpr const char* names[] = {"cast", "static_cast", "const_cast", "reinterpret_cast", "dynamic_cast"};
  return names[kind];
}

void fail(an_operand& operand, an_error_code message, a_source_position position) {
  if (!operand.is_error()) pos_diagnostic(message, position);
  conv_to_error_operand(operand);
}

// What only some kinds of cast may do. An error is reported.
bool is_allowed(a_cast_kind kind, const an_operand& operand, const a_type* to, a_source_position position) {
  const a_type* const from = operand.type;
  if (kind == ck_any_cast) return true;
  if (kind == ck_const_cast && settings.microsoft_bugs && is_enum_type(to) &&
      f_identical_types(from, to, TCF_IGNORE_QUALIFIERS)) {
    pos_diagnostic(ec_enum_const_cast, position);
    return true;
  }
  if (kind == ck_const_cast) {
    if (!is_pointer_type(to))
      pos_diagnostic(ec_bad_const_cast_type, position);
    else if (!differ_in_qualifiers_only(from, to))
      pos_diagnostic(ec_bad_const_cast, position);
    else
      return true;
    return false;
  }
  if (kind == ck_reinterpret_cast && settings.gpp_mode && !is_pointer_type(to) &&
      f_types_are_compatible(from, to, TCF_IGNORE_QUALIFIERS)) {
    pos_diagnostic(ec_nonstd_reinterpret_cast, position);
    return true;
  }
  if (casts_away_qualifiers(from, to) && !pointer_cast_different_addrspace(from, to)) {
    pos_diagnostic(ec_cannot_cast_away_const, position, cast_name(kind));
    return false;
  }
  a_std_conv_descr conversion;
  // A null pointer's constant may become any pointer.
  const a_conversion_source source =
      kind == ck_static_cast ? conversion_source(operand) : a_conversion_source{from};
  const bool is_possible = expl_conversion_possible(source, to, ec_bad_cast, conversion);
  const bool is_of_kind = kind == ck_static_cast
                              ? !conversion.is_reinterpret
                              : conversion.is_reinterpret ||
                                    ((is_pointer_type(from) || is_pointer_type(to)) && !is_bool_type(to));
  if (!is_possible || is_of_kind) return true;  // what is impossible is reported by the cast itself
  pos_diagnostic(ec_bad_cast, position);
  return false;
}

// Functions of the classes do it.
void cast_object_to_value(a_type* type, an_operand& operand, a_source_position position) {
  // No constructor copies bits, but the copy has a destructor.
  const bool copies_object =
      needs_functions_for_copies(type) && copies_bits(operand, type, a_conversion_context::direct);
  if (copies_object || can_construct(type, operand)) {
    an_arg_operand_list arguments{operand};
    a_dynamic_init* init = construct_object(type, arguments, a_conversion_context::direct, position);
    operand.ref_entry = nullptr;
    return replace_operand(operand, init ? make_temporary_operand(type, init) : make_error_operand());
  }
  const a_conversion conversion = find_conversion(operand, type, a_conversion_context::direct);
  if (conversion.level == ml_none) return report_missing_conversion(operand, type, ec_bad_cast, position);
  apply_conversion(operand, conversion);
  // `(const A)a` is const, though it may be the very object that `a` would be.
  if (is_class_struct_union_type(type) && operand.is_expression())
    operand.type = operand.expr->type = rvalue_type(type);
}

// Only the C cast reaches bases that nobody may see.
void check_access_to_base(const a_type* from, const a_type* to, a_source_position position) {
  if (!is_pointer_type(from) || !is_pointer_type(to)) return;
  from = type_pointed_to(from);
  to = type_pointed_to(to);
  if (is_derived_from(from, to) && !is_accessible(find_base_path(from, to)))
    pos_diagnostic(ec_inaccessible_base_class, position, to);
  if (is_derived_from(to, from) && !is_accessible(find_base_path(to, from)))
    pos_diagnostic(ec_conv_from_inaccessible_base_class, position, from);
}

void cast_to_value(a_type* type, an_operand& operand, a_cast_kind kind, a_source_position position) {
  const bool has_class = is_class_struct_union_type(type) || is_class_struct_union_type(operand.type);
  if (has_class && !is_void_type(type) && (kind == ck_any_cast || kind == ck_static_cast))
    return cast_object_to_value(type, operand, position);
  do_operand_transformations(operand, is_void_type(type) ? drop_value : keep_nothing);
  if (operand.is_error()) return;
  // It knows nothing of bases.
  if (kind == ck_reinterpret_cast && is_pointer_type(operand.type) && is_pointer_type(type))
    cast_operand(make_pointer_type(f_make_qualified_type(
                     void_type(), get_original_type_qualifiers(type_pointed_to(operand.type)))),
                 operand, false);
  if (kind == ck_static_cast) check_access_to_base(operand.type, type, position);
  if (is_allowed(kind, operand, type, position))
    apply_value_cast(type, operand, position);
  else
    conv_to_error_operand(operand);
}

// The object itself, seen as another type: `*(T*)&a`.
void cast_object(a_type* type, an_operand& operand, a_cast_kind kind, a_source_position position) {
  if (!operand.is_lvalue()) return error_in_operand(ec_expr_not_an_lvalue, operand);
  take_address_of_lvalue(operand, position);
  cast_to_value(make_pointer_type(type), operand, kind, position);
  if (!operand.is_error()) dereference(operand, position);
}

// Such an object is what the cast asks for, though a constructor might make another of it.
bool may_be_part_of(const an_operand& object, const a_type* derived) {
  return object.is_lvalue() && is_derived_from(derived, object.type) &&
         !has_virtual_step(find_base_path(derived, object.type));
}

void cast_to_reference(a_type* reference, an_operand& operand, a_cast_kind kind, a_source_position position) {
  a_type* type = type_pointed_to(reference);
  const bool is_rvalue_reference = is_rvalue_reference_type(reference);
  if (is_rvalue_reference && is_incomplete_type(type))
    return error_in_operand(ec_cast_to_rvalue_ref_to_incomplete, operand, f_skip_typerefs(type));
  a_conversion conversion;
  if (kind == ck_any_cast || kind == ck_static_cast) {
    // The cast says that the object may be moved, if nobody else has.
    operand.is_expiring |= is_rvalue_reference && operand.is_lvalue();
    conversion = find_conversion(operand, reference, a_conversion_context::direct);
  }
  // A cast in C's form reaches private bases, too.
  const a_scoped_value access(is_access_ignored,
                              is_access_ignored || (kind == ck_any_cast && !conversion.function));
  if (conversion.level != ml_none && (conversion.binds_directly || !may_be_part_of(operand, type)))
    apply_conversion(operand, conversion);
  else
    cast_object(type, operand, kind, position);
  if (conversion.binds_directly && operand.is_lvalue()) operand.type = type;  // with its qualifiers
  operand.is_expiring = is_rvalue_reference && operand.is_lvalue();
}

bool has_virtual_functions(const a_type* type) {
  type = f_skip_typerefs(type);
  return is_class_struct_union_type(type) && type->class_type_supplement &&
         type->class_type_supplement->any_virtual_functions;
}

// The object itself tells whether it has a part of the class.
void cast_by_object(a_type* type, an_operand& operand, a_source_position position) {
  const bool is_reference = is_reference_type(type);
  if (is_reference) take_address_of_lvalue(operand, position);
  if (!is_reference) do_operand_transformations(operand);
  a_type* pointer = make_pointer_type(type_pointed_to(type));
  if (!operand.is_error() && casts_away_qualifiers(operand.type, pointer))
    error_in_operand(ec_cannot_cast_away_const, operand, cast_name(ck_dynamic_cast));
  if (operand.is_error()) return;
  replace_operand(operand, make_expression_operand(
                               make_operator_node(is_reference ? eok_ref_dynamic_cast : eok_dynamic_cast,
                                                  pointer, make_node_from_operand(operand))));
  if (is_reference) dereference(operand, position);
}

// A pointer to an object of a class, or the object itself.
bool check_dynamic_cast_operand(const a_type* type, an_operand& operand) {
  if (operand.is_error()) return false;
  const bool is_reference = is_reference_type(type);
  const bool has_form =
      is_reference ? operand.is_lvalue() || is_rvalue_reference_type(type) : is_pointer_type(operand.type);
  const a_type* object = has_form && !is_reference ? type_pointed_to(operand.type) : operand.type;
  if (has_form && is_class_struct_union_type(object) && !is_incomplete_type(object)) return true;
  error_in_operand(!is_reference                    ? ec_bad_ptr_dynamic_cast_operand
                   : is_rvalue_reference_type(type) ? ec_bad_rvalue_ref_dynamic_cast_operand
                                                    : ec_bad_ref_dynamic_cast_operand,
                   operand);
  return false;
}

// Without virtual functions, only an implicit conversion is left.
void apply_dynamic_cast(a_type* type, an_operand& operand, a_source_position position) {
  if (!check_not_in_constant_expression(position)) return conv_to_error_operand(operand);
  const a_type* target = is_ptr_or_ref_type(type) ? type_pointed_to(type) : type;
  const bool is_class = is_class_struct_union_type(target) && !is_incomplete_type(target);
  if (!is_ptr_or_ref_type(type) || !(is_class || (is_void_type(target) && is_pointer_type(type))))
    return fail(operand, ec_bad_dynamic_cast_type, position);
  if (!is_reference_type(type)) do_operand_transformations(operand);
  if (!check_dynamic_cast_operand(type, operand)) return;
  const a_type* source = is_pointer_type(operand.type) ? type_pointed_to(operand.type) : operand.type;
  const a_conversion conversion = find_conversion(operand, type, a_conversion_context::standard);
  if (has_virtual_functions(source) && (conversion.level == ml_none || is_void_type(target))) {
    if (!settings.rtti_enabled) return fail(operand, ec_dynamic_cast_without_rtti, position);
    return cast_by_object(type, operand, position);
  }
  if (conversion.level == ml_none)
    return error_in_operand(ec_dynamic_cast_operand_must_be_polymorphic, operand);
  apply_conversion(operand, conversion);
}

// T()
an_operand make_value_initialized_operand(a_type* type) {
  if (is_error_type(type)) return make_error_operand();
  if (is_void_type(type))
    return make_expression_operand(make_node_from_operand(make_integer_constant_operand(0, type)));
  if (is_class_struct_union_type(type)) {
    a_dynamic_init* init = alloc_dynamic_init(dik_constant);
    init->constant = alloc_constant(ck_aggregate);  // without a value, each member is zero
    init->constant->type = type;
    if (expr_stack->kind == ek_init_constant) return make_constant_operand(*init->constant);
    return make_temporary_operand(type, init);
  }
  a_constant zero;
  make_zero_of_proper_type(type, zero);
  return make_constant_operand(zero);
}

an_operand convert_arguments(a_type* type, an_arg_operand_list& arguments, a_source_position position) {
  if (is_error_type(type)) return make_error_operand();
  if (has_constructors(type)) {
    a_dynamic_init* init = initialize_from_arguments(type, arguments, position);
    return init ? make_temporary_operand(type, init) : make_error_operand();
  }
  if (arguments.empty() && is_reference_type(type)) {
    pos_diagnostic(ec_bad_cast, position);
    return make_error_operand();
  }
  if (arguments.empty()) return make_value_initialized_operand(type);
  if (arguments.size() > 1) {
    pos_diagnostic(ec_too_many_cast_operands, arguments[1].position);
    return make_error_operand();
  }
  apply_cplusplus_cast(type, arguments[0], ck_any_cast, position);
  return arguments[0];
}

// Some compilers leave the object out.
void take_function_of_object(a_type* type, an_operand& operand, a_source_position position) {
  const a_type* target = is_pointer_type(type) ? type_pointed_to(type) : nullptr;
  const bool is_function = target && is_function_type(target);
  const bool is_pointer = is_ptr_to_member_type(operand.type);
  const bool is_extension = is_pointer && settings.gpp_mode && settings.gnu_version > 40399;
  const bool is_anachronism = !is_pointer && operand.is_expression() && settings.anachronisms_allowed;
  const bool is_address = is_function || (target && is_void_type(target));
  if (expr_stack->needs_constant() || !(is_extension ? is_address : is_anachronism && is_function))
    return error_in_operand(ec_bound_function_must_be_called, operand);
  pos_diagnostic(is_extension ? ec_conv_of_pm_to_func_ptr : ec_bound_function_cast_anachronism, position);
  an_operand* object = std::exchange(operand.object, nullptr);
  a_symbol* function = std::exchange(operand.symbol, nullptr);
  if (!is_pointer && !(operand.is_virtual_call && function->function->is_virtual)) {
    replace_operand(operand, make_expression_operand(function_addr_expr(operand.expr->routine)));
    return cast_operand(type, operand, false);
  }
  const an_operand member = is_pointer ? operand : make_member_function_pointer(function, operand.position);
  an_expr_node* operands = chain({make_node_from_operand(*object), make_node_from_operand(member)});
  replace_operand(operand, make_expression_operand(make_operator_node(eok_pm_field, type, operands)));
}

bool is_lone_float() { return curr_token == tok_float_constant && next_token() == tok_rparen; }

// < type-name > (    Null after a syntax error.
a_type* scan_type_of_named_cast() {
  if (!required_token(tok_lt, ec_exp_lt)) return nullptr;
  a_stop_token stop(tok_gt);
  const a_source_position position = pos_curr_token;
  a_type* type = check_cast_target_type(type_name(), position);
  return required_token(tok_gt, ec_exp_gt) && required_token(tok_lparen, ec_exp_lparen) ? type : nullptr;
}

}  // namespace

void apply_cplusplus_cast(a_type* type, an_operand& operand, a_cast_kind kind, a_source_position position) {
  if (is_error_type(type) || operand.is_error()) return conv_to_error_operand(operand);
  if (is_bound_function(operand)) return take_function_of_object(type, operand, position);
  choose_function_by_type(operand, type);
  if (kind == ck_dynamic_cast)
    apply_dynamic_cast(type, operand, position);
  else if (is_reference_type(type))
    cast_to_reference(type, operand, kind, position);
  else
    cast_to_value(type, operand, kind, position);
}

an_operand scan_functional_cast() {
  const a_source_position position = pos_curr_token;
  a_type* type = check_cast_target_type(simple_type_name(), position);
  get_token();  // the "("
  a_stop_token stop(tok_rparen);
  an_arg_operand_list arguments =
      in_cast_context(type, !settings.strict_ansi_mode || is_lone_float(), scan_argument_expression_list);
  an_operand result = convert_arguments(type, arguments, position);
  set_operand_positions(result, position, close_parenthesis());
  return result;
}

// static_cast < type-name > ( expression )
an_operand scan_named_cast() {
  const a_source_position position = pos_curr_token;
  const a_cast_kind kind = cast_kind_of(curr_token);
  embedded_cplusplus_noncompliance_diagnostic(
      position, kind == ck_dynamic_cast ? ec_rtti_in_embedded_cplusplus : ec_new_cast_in_embedded_cplusplus);
  get_token();
  a_stop_token stop(tok_rparen);
  a_type* type = scan_type_of_named_cast();
  if (!type) {
    loop_token(tok_rparen);
    return make_error_operand();
  }
  const bool takes_bound = kind == ck_reinterpret_cast && settings.gpp_mode && settings.gnu_version >= 40400;
  const unsigned kept = keep_for_conversion | (takes_bound ? keep_bound_functions : keep_nothing);
  an_operand operand = in_cast_context(type, is_lone_float(), [=] { return scan_rvalue(prec_comma, kept); });
  apply_cplusplus_cast(type, operand, kind, position);
  operand.string_literal = false;
  set_operand_positions(operand, position, close_parenthesis());
  return operand;
}

}  // namespace fe
