// Scans declarators.
//
// A declarator is read from the name outwards, but its type is built from the specifiers inwards: in
// `int (*a[3])[4]`, `a` is an array of pointers to arrays of int. So the operators are first collected, in
// that order, and then applied to the specifiers' type from the last to the first.
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/auto_types.h"
#include "frontend/decl/declared_names.h"
#include "frontend/decl/microsoft_modifiers.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/expr/expr.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/packs.h"
#include "frontend/templates/parameters.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"

namespace fe {
namespace {

// One operator of a declarator.
struct a_derivation {
  a_type* type;  // an array or function whose component is open, the error type, or null for a pointer
  a_source_position position;
  a_type_qualifier_set qualifiers = TQ_NONE;  // of a pointer
  bool is_reference = false;
  bool is_rvalue_reference = false;   // besides `is_reference`
  a_type* member_of = nullptr;        // the class of a pointer to member
  a_type* trailing_return = nullptr;  // of a function: the type behind its "->"
};

a_type* report(an_error_code message, a_source_position position) {
  pos_diagnostic(message, position);
  return error_type();
}

// A reference to a reference that a name stands for is a reference to its object: `&&` only to a `&&`.
a_type* derive_reference(const a_derivation& reference, a_type* target, bool may_collapse) {
  if (is_reference_type(target) && may_collapse) {
    a_type* type = reference.is_rvalue_reference ? target : make_reference_type(type_pointed_to(target));
    db_trace("ref_to_ref", [&] {
      return "Ref-to-ref resulted in (line " + std::to_string(pos_curr_token.seq) + "): " + form_type(type) +
             '\n';
    });
    return type;
  }
  if (is_reference_type(target)) return report(ec_reference_to_reference, reference.position);
  if (is_void_type(target)) return report(ec_reference_to_void, reference.position);
  if (is_qualified_function_type(target))
    return report(ec_ptr_or_ref_to_qualified_function_type, reference.position);
  if (reference.qualifiers & ~TQ_RESTRICT) pos_diagnostic(ec_qualified_reference_type, reference.position);
  return f_make_qualified_type(
      reference.is_rvalue_reference ? make_rvalue_reference_type(target) : make_reference_type(target),
      reference.qualifiers & TQ_RESTRICT);
}

a_type* derive_pointer(const a_derivation& pointer, a_type* target) {
  if (is_reference_type(target)) return report(ec_pointer_to_reference, pointer.position);
  if (analyze_image_type(target) != not_an_image)
    return report(ec_opencl_sema_pointer_image, pointer.position);
  if (is_function_type(target) && !function_pointers_are_allowed())
    return report(ec_opencl_function_pointer, pointer.position);
  if (is_qualified_function_type(target))
    return report(ec_ptr_or_ref_to_qualified_function_type, pointer.position);
  a_type* type = make_pointer_type(target);
  a_type_qualifier_set qualifiers = pointer.qualifiers;
  if ((qualifiers & TQ_RESTRICT) && !restrict_qualifier_is_allowed(type, pointer.position)) {
    qualifiers &= ~TQ_RESTRICT;
  }
  return f_make_qualified_type(type, qualifiers);
}

a_type* derive_ptr_to_member(const a_derivation& pointer, a_type* member) {
  if (is_error_type(pointer.member_of)) return error_type();
  if (is_function_type(member)) {
    if (!function_pointers_are_allowed()) return report(ec_opencl_function_pointer, pointer.position);
    a_type* object = f_make_qualified_type(pointer.member_of, qualifiers_of_object(member));
    member = member_function_type(member, object, as_none);
  }
  if (is_reference_type(member) || is_void_type(member)) {
    pos_diagnostic(ec_bad_member_type_in_ptr_to_member, pointer.position, member);
    return error_type();
  }
  return f_make_qualified_type(make_ptr_to_member_type(member, pointer.member_of), pointer.qualifiers);
}

a_type* derive_array(const a_derivation& array, a_type* element) {
  if (is_reference_type(element)) return report(ec_array_of_reference, array.position);
  if (is_function_type(element)) return report(ec_array_of_function, array.position);
  if (is_void_type(element)) return report(ec_array_of_void, array.position);
  if (is_incomplete_array_type(element) || analyze_image_type(element) != not_an_image) {
    return report(ec_bad_array_element_type, array.position);
  }
  if (is_cplusplus()) check_not_abstract(element, array.position, ec_array_of_abstract_class);
  if (f_skip_typerefs(element)->contains_flexible_array_member) {
    if (!is_gnu()) return report(ec_flexible_array_member_not_allowed, array.position);
    pos_diagnostic(ec_nonstandard_array_with_flexible_array_element, array.position);
  }
  array.type->element_type = element;
  if (is_incomplete_type(element)) {
    if (settings.strict_ansi_mode && !is_cplusplus())
      pos_diagnostic(strict_severity(), ec_array_of_incomplete_type, array.position);
    add_to_dependent_type_fixup_list(f_skip_typerefs(skip_array_types(element)), array.type, array.position);
    return array.type;
  }
  error_position = array.position;
  return set_array_type_size(array.type) ? array.type : error_type();
}

a_type* checked_return_type(a_type* type, a_source_position position, const a_decl_specifiers& specifiers) {
  if (is_function_type(type)) return report(ec_function_returning_function, position);
  if (is_array_type(type)) return report(ec_function_returning_array, position);
  type = type_without_space_of_argument(type);
  if (address_space_of(type) != as_none) return report(ec_function_returning_named_address_space, position);
  if (check_for_half_type(type, specifiers.position)) return error_type();
  const bool is_object = is_class_struct_union_type(type) || f_skip_typerefs(type)->kind == tk_template_param;
  if (is_cplusplus() && (is_object || innermost_scope().instance)) return type;
  const bool is_specifier_type = type == specifiers.type;
  if ((f_get_type_qualifiers(type) & ~TQ_RESTRICT) && (specifiers.has_qualifier || !is_specifier_type)) {
    const bool is_noreturn_idiom = is_void_type(type) && f_get_type_qualifiers(type) == TQ_VOLATILE;
    pos_diagnostic(is_noreturn_idiom ? es_remark : es_warning, ec_useless_type_qualifier_on_return_type,
                   is_specifier_type ? specifiers.qualifier_position : position);
  }
  return type;
}

// False after an error.
bool scan_array_bound(a_type* array) {
  array->template_param = scan_dependent_array_bound();
  array->bound_is_zero = array->template_param;
  if (array->template_param) return true;
  const a_source_position position = pos_curr_token;
  const a_constant bound = scan_integral_constant_expression();
  if (bound.kind != ck_integer) return false;
  if (value_of_integer_constant(bound) < 0) {
    pos_diagnostic(ec_array_size_must_be_positive, position);
    return false;
  }
  array->number_of_elements = bound.integer_value;
  array->bound_is_zero = bound.integer_value == 0;
  const bool may_be_zero =
      is_gnu() || (settings.microsoft_mode && decl_scope().kind == sck_class_struct_union);
  if (array->bound_is_zero && !may_be_zero) {
    pos_diagnostic(ec_array_size_must_be_positive, position);
    return false;
  }
  if (array->bound_is_zero && settings.report_gnu_extensions)
    pos_diagnostic(ec_zero_length_array_is_gnu_extension, position);
  return true;
}

// Only a function itself passes its parameters on.
void refuse_dependencies_of_parameters(const a_type* function) {
  for (const a_param_type* parameter : each(routine_type_info(function)->param_type_list))
    for (an_attribute* attribute : each(parameter->attributes)) {
      if (attribute->kind != ak_carries_dependency) continue;
      pos_diagnostic(es_error, ec_wrong_entity_for_attribute, attribute->position, attribute->name);
      attribute->kind = ak_unrecognized;
    }
}

class a_declarator_scanner {
 public:
  explicit a_declarator_scanner(a_decl_parse_state& state) : state_(state) {}

  void scan() {
    state_.locator.position = pos_curr_token;
    r_declarator();
    scan_gnu_asm_name();
    an_attribute* postfix = scan_attributes(al_postfix);
    attributes_.append(postfix);
    state_.first_postfix = postfix;
    if (!state_.has_parenthesized_initializer && may_have_initializer())
      state_.has_parenthesized_initializer = loop_token(tok_lparen);
    state_.attributes = attributes_.first();

    const a_source_position resume_position = error_position;
    state_.type = declared_type();
    error_position = resume_position;
    if (is_function_type(state_.type) && curr_token != tok_lbrace && curr_token != tok_semicolon)
      expect_body_or_semicolon(state_.specifiers.position);
    if (is_cplusplus() && state_.context == a_decl_context::parameter && has_auto_type(state_.type))
      state_.type = report(ec_auto_not_allowed_here, state_.specifiers.position);
    if (state_.locator.qualified && state_.locator.qualified->special_kind != sfk_none &&
        !state_.locator.error_name && !is_function_type(state_.type) && !is_error_type(state_.type)) {
      pos_diagnostic(state_.locator.qualified->special_kind == sfk_destructor ? ec_bad_destructor_decl
                                                                              : ec_function_type_required,
                     state_.locator.position);
      state_.type = error_type();
    }
  }

 private:
  bool may_be_abstract() const {
    return state_.context == a_decl_context::parameter || state_.context >= a_decl_context::type_name;
  }

  static bool is_pointer_operator() {
    if (curr_token == tok_star) return true;
    return is_cplusplus() && (is_reference_operator(curr_token) || is_member_pointer_start());
  }

  // {(* | & | &&) qualifiers} (name | "(" declarator ")") {"[" bound "]" | "(" parameters ")"}
  void r_declarator() {
    check_stack();
    std::vector<a_derivation> pointers;
    attributes_.append(scan_attributes(al_declarator_id));
    while (is_pointer_operator()) pointers.push_back(pointer_declarator());
    if (state_.context == a_decl_context::new_type_name) {
      derivations_.assign(pointers.rbegin(), pointers.rend());
      return;
    }
    if (curr_token == tok_lparen) {
      scan_parenthesis();
    } else {
      scan_declarator_id();
    }
    if (curr_token == tok_lbracket && next_token() == tok_lbracket && settings.std_attributes_enabled)
      attributes_.append(scan_attributes(al_declarator_id));
    while (curr_token == tok_lbracket || curr_token == tok_lparen) {
      const a_source_position position = pos_curr_token;
      if (loop_token(tok_lparen)) {
        state_.has_parenthesized_initializer = may_have_initializer() && !is_parameter_list_start();
        if (state_.has_parenthesized_initializer) break;
        scan_parameter_list(position);
      } else {
        derivations_.push_back({array_declarator(), position});
      }
    }
    if (!pointers.empty()) check_pointer_operator_before_name(state_);
    derivations_.insert(derivations_.end(), pointers.rbegin(), pointers.rend());
  }

  static bool may_name_variable(const a_locator& name) {
    return !name.qualified || (name.qualified->class_type && name.qualified->special_kind == sfk_none);
  }

  // Behind the name, or behind what stands around it in parentheses: `int (&r)(x);`
  bool may_have_initializer() const {
    const auto is_pointer = [](const a_derivation& derivation) { return !derivation.type; };
    return is_cplusplus() && state_.context == a_decl_context::ordinary &&
           std::all_of(derivations_.begin(), derivations_.end(), is_pointer) && state_.is_named() &&
           may_name_variable(state_.locator) && state_.storage_class != sc_typedef &&
           state_.specifiers.has_type_specifier && !is_void_type(state_.type);
  }

  a_derivation pointer_declarator() {
    a_derivation pointer{nullptr, pos_curr_token, TQ_NONE, is_reference_operator(curr_token),
                         curr_token == tok_and_and};
    if (curr_token != tok_star && !pointer.is_reference) pointer.member_of = scan_class_of_member_pointer();
    get_token();
    while (is_type_qualifier_start() || curr_token == tok_attribute || curr_token == tok_declspec ||
           (curr_token == tok_lbracket && next_token() == tok_lbracket && settings.std_attributes_enabled)) {
      if (curr_token == tok_declspec) {
        diagnostic(ec_decl_modifiers_ignored);
        scan_attributes(al_post_ptr_or_ref);
        continue;
      }
      const a_type_qualifier_set qualifiers = collect_type_qualifiers();
      if (qualifiers & TQ_ADDRESS_SPACE) pointer.qualifiers &= ~TQ_ADDRESS_SPACE;
      pointer.qualifiers |= qualifiers;
      attributes_.append(scan_attributes(al_post_ptr_or_ref));
    }
    return pointer;
  }

  // A nested declarator, or the parameters of an abstract one.
  void scan_parenthesis() {
    const a_source_position position = pos_curr_token;
    const bool has_convention = convention_before_curr_token != a_written_convention::none;
    get_token();
    unscan_attributes(scan_attributes(al_declarator_id));
    if (may_be_abstract() && !is_pointer_operator() &&
        (curr_token == tok_rparen || (curr_token == tok_ellipsis && next_token() != tok_identifier) ||
         first_expansion_of_list() == a_first_expansion::of_parameters || is_decl_start())) {
      return scan_parameter_list(position);
    }
    if (has_convention) pos_diagnostic(ec_calling_convention_may_not_precede_nested_declarator, position);
    const a_stop_token parenthesis(tok_rparen);
    {
      const a_scoped_value nested(is_nested_, true);
      r_declarator();
    }
    attributes_.append(scan_attributes(al_declarator_id));
    required_token(tok_rparen, ec_exp_rparen);
  }

  void scan_declarator_id() {
    if (is_cplusplus() && state_.context == a_decl_context::member) scan_constructor_name();
    if (state_.context == a_decl_context::parameter && (in_parameter_expansion || in_template_pattern))
      state_.is_pack = loop_token(tok_ellipsis);
    const uint64_t start = curr_token_sequence_number;
    if (state_.context != a_decl_context::type_name && scan_qualified_name(name_options())) {
      take_declared_name(state_);
      get_token();
    } else if (!may_be_abstract()) {
      state_.locator = make_error_locator();
      const bool has_reported_qualifier = curr_token_sequence_number != start;
      has_reported_qualifier ? flush_tokens() : syntax_error(ec_exp_identifier);
    } else if (state_.is_pack && is_nested_ && in_template_pattern) {
      diagnostic(ec_abstract_declarator_pack_is_nested);
    }
  }

  unsigned name_options() const {
    const bool is_member = state_.context == a_decl_context::member;
    const bool may_be_qualified = state_.context == a_decl_context::ordinary || state_.specifiers.is_friend ||
                                  (is_member && (settings.gpp_mode || settings.microsoft_mode));
    const unsigned destructor = may_be_abstract() ? qn_none : qn_destructor;
    const unsigned no_operator = state_.context == a_decl_context::parameter ? qn_no_operator : qn_none;
    const bool checks_access =
        state_.specifiers.is_friend && !settings.no_access_check_on_friend_declarator_ids;
    return qn_is_declarator | (checks_access ? qn_checks_access : qn_none) | destructor | no_operator |
           (may_be_qualified ? qn_none : qn_no_qualifier);
  }

  void scan_parameter_list(a_source_position position) {
    const bool is_own = derivations_.empty() && !may_be_abstract();
    a_func_info other_info;
    a_func_info& info = is_own ? state_.func_info : other_info;
    const bool may_have_nonstandard_ones = !is_own && !derivations_.empty() && !derivations_.back().type;
    info.may_have_default_arguments = (is_own || may_have_nonstandard_ones) && is_cplusplus() &&
                                      state_.storage_class != sc_typedef && !names_operator_of_fixed_arity();
    const bool is_for_member_pointer = !derivations_.empty() && derivations_.back().member_of;
    a_type* function = function_declarator(info, is_own && state_.specifiers.is_kernel);
    derivations_.push_back({function, position});
    if (!is_own || state_.storage_class == sc_typedef) refuse_dependencies_of_parameters(function);
    if (may_have_nonstandard_ones && info.may_have_default_arguments && has_default_argument(function)) {
      const bool is_old = (settings.gpp_mode && settings.gnu_version < 30400) || is_cfront() ||
                          (settings.microsoft_mode && settings.microsoft_version < 1301);
      pos_diagnostic(is_old ? es_remark : es_discretionary_error, ec_nonstd_default_arg, position);
    }
    if (info.convention == a_written_convention::thiscall && routine_type_info(function)->has_ellipsis)
      pos_diagnostic(ec_vararg_thiscall, position);
    if (is_cplusplus() &&
        (is_type_qualifier_start() || (settings.microsoft_mode && curr_token == tok_inline))) {
      info.object_qualifiers_position = pos_curr_token;
      info.object_qualifiers = collect_type_qualifiers(/*keep_private=*/true);
      if (is_for_member_pointer || (is_own && state_.storage_class == sc_typedef))
        function->object_type = f_make_qualified_type(void_type(), info.object_qualifiers);
      else if (!is_own)
        pos_diagnostic(ec_function_qualifier_on_nonmember, info.object_qualifiers_position);
    }
    if (curr_token == tok_throw && is_cplusplus()) {
      if (state_.storage_class == sc_typedef) diagnostic(ec_exception_specification_not_allowed);
      scan_exception_specification(*routine_type_info(function));
    }
    if (is_own && state_.context == a_decl_context::member) scan_function_modifiers(info);
    if (curr_token == tok_arrow && settings.trailing_return_types_enabled) {
      if (is_nested_) diagnostic(ec_trailing_return_type_in_nested_declarator);
      derivations_.back().trailing_return = scan_trailing_return_type(*derivations_.back().type, info);
    }
    if (other_info.has_identifier_list)
      pos_diagnostic(settings.gcc_mode ? es_warning : es_error, ec_param_id_list_needs_function_def,
                     position);
  }

  bool names_operator_of_fixed_arity() const {
    const a_qualified_name* name = state_.locator.qualified;
    return name && name->special_kind == sfk_operator && name->op != tok_lparen && name->op != tok_new &&
           name->op != tok_delete;
  }

  a_type* array_declarator() {
    const a_stop_token bracket(tok_rbracket);
    get_token();
    a_type* array = alloc_type(tk_array);
    if (state_.context == a_decl_context::parameter && derivations_.empty()) {
      scan_parameter_array_qualifiers(array);
    } else if (is_type_qualifier_start()) {
      const a_source_position position = pos_curr_token;
      const bool is_restrict = collect_type_qualifiers() == TQ_RESTRICT;
      pos_diagnostic(is_restrict ? ec_restrict_not_allowed : ec_type_qualifier_not_allowed, position);
    }
    const bool has_bound = curr_token != tok_rbracket || array->is_static;
    const bool valid = !has_bound || scan_array_bound(array);
    required_token(tok_rbracket, ec_exp_rbracket);
    return valid ? array : error_type();
  }

  // They are meant for the pointer that the parameter becomes.
  static void scan_parameter_array_qualifiers(a_type* array) {
    array->is_static = settings.c99_mode && loop_token(tok_static);
    const a_source_position position = pos_curr_token;
    a_type_qualifier_set qualifiers = collect_type_qualifiers();
    if (qualifiers & TQ_ADDRESS_SPACE) pos_diagnostic(ec_named_address_space_not_allowed, position);
    qualifiers &= ~TQ_ADDRESS_SPACE;
    if (!settings.c99_mode && (qualifiers & ~TQ_RESTRICT)) {
      pos_diagnostic(ec_type_qualifier_not_allowed, position);
      qualifiers &= TQ_RESTRICT;
    }
    array->qualifiers = qualifiers;
    if (!array->is_static && settings.c99_mode) array->is_static = loop_token(tok_static);
  }

  // asm ("name")
  void scan_gnu_asm_name() {
    if (curr_token != tok_asm || may_be_abstract()) return;
    if (settings.report_gnu_extensions) diagnostic(ec_asm_name_is_gnu_extension);
    get_token();
    const a_stop_token parenthesis(tok_rparen);
    required_token(tok_lparen, ec_exp_lparen);
    if (required_token_no_advance(tok_string_literal, ec_exp_string_literal)) {
      if (const_for_curr_token.kind == ck_string) state_.asm_name = copy_string(const_for_curr_token.value);
      state_.asm_name_position = pos_curr_token;
      get_token();
    }
    required_token(tok_rparen, ec_exp_rparen);
  }

  // A trailing return type stands for an `auto` to which nothing has been added.
  a_type* return_type_of_function(const a_derivation& function, a_type* type) const {
    if (is_error_type(type)) return type;
    if (!function.trailing_return)
      return has_auto_type(type) ? report(ec_missing_trailing_return_type, function.position) : type;
    if (!has_auto_type(type)) return report(ec_trailing_return_type_requires_auto, function.position);
    const bool is_bare = type == state_.type && type->kind != tk_typeref;
    return is_bare ? function.trailing_return
                   : report(ec_trailing_return_type_function_without_simple_auto, function.position);
  }

  a_type* derive(const a_derivation& derivation, a_type* type) const {
    if (derivation.type && derivation.type->kind == tk_routine) {
      if (is_cplusplus()) type = return_type_of_function(derivation, type);
      derivation.type->return_type = checked_return_type(type, derivation.position, state_.specifiers);
      if (is_cplusplus() && !settings.gpp_mode)
        check_not_abstract(type, derivation.position, ec_function_returning_abstract_class);
      return derivation.type;
    }
    if (is_error_type(type) || derivation.type == error_type()) return error_type();
    if (derivation.type && is_cplusplus() && has_auto_type(type))
      return report(ec_auto_type_in_array_type, derivation.position);
    if (derivation.type) return derive_array(derivation, type);
    if (derivation.member_of) return derive_ptr_to_member(derivation, type);
    if (!derivation.is_reference) return derive_pointer(derivation, type);
    return derive_reference(derivation, type, type == state_.type);
  }

  a_type* declared_type() {
    // Wherever these two stand, they are about the specifiers' type.
    an_attribute* for_base = extract_attributes(state_.attributes, {ak_vector_size, ak_annotate});
    a_type* type = transform_type_with_gnu_attributes(state_.type, for_base);
    for (auto derivation = derivations_.rbegin(); derivation != derivations_.rend(); ++derivation) {
      type = derive(*derivation, type);
    }
    type = transform_type_with_gnu_attributes(type, state_.attributes);
    return declares_object() && check_for_half_type(skip_array_types(type), state_.specifiers.position)
               ? error_type()
               : type;
  }

  // A parameter is looked at once its type is adjusted.
  bool declares_object() const { return !may_be_abstract() && state_.storage_class != sc_typedef; }

  a_decl_parse_state& state_;
  std::vector<a_derivation> derivations_;
  an_attribute_list attributes_;
  bool is_nested_ = false;  // in parentheses
};

}  // namespace

void declarator(a_decl_parse_state& state) { a_declarator_scanner(state).scan(); }

}  // namespace fe
