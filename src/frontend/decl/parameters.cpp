// Scans the parameter list of a function declarator.
#include <algorithm>
#include <iterator>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/default_arguments.h"
#include "frontend/decl/linkage.h"
#include "frontend/decl/microsoft_attributes.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/member_access.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/preproc/extensions.h"
#include "frontend/symbols/dependent_types.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/packs.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_type* adjust_parameter_type(a_type* type, a_source_position position) {
  if (is_array_type(type)) {
    return f_make_qualified_type(type_after_array_to_pointer_transformation(type),
                                 f_skip_typerefs(type)->qualifiers);
  }
  if (is_function_type(type)) {
    if (function_pointers_are_allowed()) return make_pointer_type(type);
    pos_diagnostic(ec_opencl_function_pointer, position);
    return error_type();
  }
  if (analyze_image_type(type) != unannotated_image) return type;
  if (is_image_supported) {
    return get_opencl_annotated_imagetype(skip_typerefs_not_is_ocltype(type), read_only_image);
  }
  pos_diagnostic(ec_opencl_sema_notsupported_image, position);
  return error_type();
}

// The type that a pointer leads to, a function returns or an array has; null for other types.
const a_type* next_component(const a_type* type) {
  if (is_ptr_or_ref_type(type)) return type_pointed_to(type);
  if (is_function_type(type)) return return_type_of(type);
  return is_array_type(type) ? array_element_type(type) : nullptr;
}

// Older compilers take a pointer to an array of any size.
void check_for_unknown_bound(const a_type* type, a_source_position position) {
  if (is_cfront()) return;
  const a_type* pointer = nullptr;
  for (; type; type = next_component(type)) {
    if (is_ptr_or_ref_type(type)) pointer = type;
    if (!pointer || !is_incomplete_array_type(type)) continue;
    if (is_reference_type(pointer))
      pos_diagnostic(ec_param_type_ref_array_of_unknown_bound, position);
    else if (!settings.microsoft_mode)
      pos_diagnostic(ec_param_type_ptr_to_array_of_unknown_bound, position);
    return;
  }
}

a_type* check_and_adjust_parameter_type(a_type* type, a_source_position position) {
  if (check_for_half_type(type, position)) return error_type();
  if (is_qualified_function_type(type)) {
    pos_diagnostic(ec_bad_qualified_function_type_parameter, position);
    return error_type();
  }
  if (is_void_type(type)) {
    pos_diagnostic(ec_void_param_not_allowed, position);
    return error_type();
  }
  type = adjust_parameter_type(type, position);
  if (is_cplusplus()) check_for_unknown_bound(type, position);
  type = type_without_space_of_argument(type);
  if (address_space_of(type) == as_none) return type;
  if (address_space_of(type) != as_private) pos_diagnostic(ec_named_address_space_for_parameter, position);
  return type_without_named_address_space_qualifiers(type);
}

// The name hides others for the rest of the list, but for older compilers. A repeated one is dropped, and
// only older GNU C++ and GNU's lists of mere names say nothing.
void enter_parameter_name(a_locator& locator, a_type* type, const a_func_info& info) {
  const std::vector<a_param_id>& earlier_ones = info.param_ids;
  const bool may_be_repeated =
      settings.gpp_mode ? settings.gnu_version < 40300 : settings.gcc_mode && info.has_identifier_list;
  const bool is_repeated =
      std::any_of(earlier_ones.begin(), earlier_ones.end(), [&](const a_param_id& earlier) {
        return earlier.locator.header == locator.header && !earlier.locator.error_name;
      });
  if (is_repeated) {
    if (!may_be_repeated) pos_diagnostic(ec_dupl_param_name, locator.position);
    locator.error_name = true;
  } else if (!settings.parameters_visible_late) {
    enter_symbol(sk_parameter, locator, decl_scope_level)->type = type;
  }
  locator.symbol = nullptr;
}

// Where private memory is an address space of its own, that is where a plain pointer leads.
void qualify_private_pointer_target(a_decl_specifiers& specifiers) {
  if (settings.kiv_opencl_enable_pvt_space && !is_x86_target() &&
      (curr_token == tok_star || is_reference_operator(curr_token)) &&
      address_space_of(specifiers.type) == as_none && !is_void_type(specifiers.type)) {
    specifiers.type = f_make_qualified_type(specifiers.type, getAddressSpaceQualifier(as_private));
  }
}

// float* restrcit x    Behind the first name the declarator goes on as if that were a qualifier.
void take_name_for_qualifier(a_decl_parse_state& state) {
  diagnostic(ec_exp_rparen);
  declarator(state);
}

// Null for the `void` that stands for no parameters.
a_param_type* scan_parameter(a_func_info& info, bool is_kernel) {
  a_decl_specifiers specifiers = decl_specifiers(a_decl_context::parameter);
  if (info.param_ids.empty() && curr_token == tok_rparen && is_void_type(specifiers.type) &&
      f_get_type_qualifiers(specifiers.type) == TQ_NONE && specifiers.storage_class == sc_unspecified) {
    return nullptr;
  }
  if (specifiers.defines_tag && is_cplusplus()) {
    pos_diagnostic(ec_type_definition_not_allowed, specifiers.position);
    specifiers.type = error_type();
  }
  if (!is_kernel) qualify_private_pointer_target(specifiers);
  a_decl_parse_state state(specifiers, a_decl_context::parameter);
  if (specifiers.is_empty) {
    state.locator = make_error_locator();
    state.type = error_type();
    syntax_error(ec_exp_type_specifier);
  } else {
    declarator(state);
    if (state.is_named() && (curr_token == tok_identifier || curr_token == tok_star) && !is_decl_start())
      take_name_for_qualifier(state);
    report_missing_type_specifier(state);
  }
  a_param_type_supplement* supplement = nullptr;
  if (curr_token == tok_assign && is_cplusplus())
    supplement = scan_default_argument_tokens(info.may_have_default_arguments);
  else if (curr_token == tok_assign)
    syntax_error(ec_initializer_in_param);
  a_param_type* parameter = declare_parameter(state);
  if (state.is_pack && in_template_pattern && !in_parameter_expansion) {
    if (!supplement) supplement = new_il<a_param_type_supplement>();
    supplement->is_parameter_pack = true;
  }
  parameter->supplement = supplement;
  const bool is_pack_element = in_parameter_expansion && state.is_named() && !info.packs.empty() &&
                               info.packs.back().header == state.locator.header;
  if (state.is_named() && !is_pack_element) enter_parameter_name(state.locator, parameter->type, info);
  info.param_ids.push_back(
      {state.locator, state.storage_class == sc_register ? sc_register : sc_auto, is_pack_element});
  return parameter;
}

// The name behind the "...", if there is one.
void note_pack_name(a_func_info& info) {
  const a_cached_token& name = peek_token(distance_of_ellipsis() + 1);
  if (name.kind == tok_identifier) info.packs.push_back({name.header, name.position});
}

// Takes the comma. One that is missing before a type does no harm.
bool another_parameter_follows() {
  if (loop_token(tok_comma)) return true;
  if (curr_token == tok_rparen || !is_decl_start()) return false;
  if (is_type_qualifier_start() && !next_is_type_name_start()) return false;  // it stands behind the list
  diagnostic(ec_exp_comma);
  return true;
}

void scan_prototype(a_routine_type_supplement& prototype, a_func_info& info, bool is_kernel) {
  prototype.prototyped = true;
  a_param_type** link = &prototype.param_type_list;
  do {
    if (settings.microsoft_mode && !is_cplusplus() && curr_token == tok_comma && next_token() == tok_ellipsis)
      get_token();
    prototype.has_ellipsis = loop_token(tok_ellipsis);
    if (prototype.has_ellipsis) return;
    a_pack_expansion expansion({tok_comma, tok_rparen}, /*is_parameter=*/true);
    if (expansion) note_pack_name(info);
    const a_scoped_value expands(in_parameter_expansion, bool(expansion));
    while (!expansion || expansion.go_to_next_element()) {
      if (settings.microsoft_mode && curr_token == tok_lbracket) scan_microsoft_attributes_of_parameter();
      *link = scan_parameter(info, is_kernel);
      if (!*link) return;
      if (const uint32_t element = expansion.element_of_unknown_packs()) {
        if (!(*link)->supplement) (*link)->supplement = new_il<a_param_type_supplement>();
        (*link)->supplement->pack_element = element;
      }
      (*link)->param_num = uint32_t(info.param_ids.size());
      link = &(*link)->next;
      if (!expansion) break;
    }
    if (curr_token == tok_ellipsis && !is_cplusplus()) diagnostic(ec_exp_comma);
    prototype.has_ellipsis = loop_token(tok_ellipsis);  // C++ needs no comma before them
  } while (!prototype.has_ellipsis && another_parameter_follows());
}

bool is_identifier_list_start() {
  return (!is_cplusplus() || settings.anachronisms_allowed) && curr_token == tok_identifier &&
         !is_type_start() && (next_token() == tok_comma || next_token() == tok_rparen);
}

// (a, b, c)
void scan_identifier_list(a_func_info& info) {
  info.has_identifier_list = true;
  if (is_cplusplus()) diagnostic(ec_old_style_parameter_list);
  do {
    if (curr_token != tok_identifier) {
      syntax_error(curr_token == tok_ellipsis ? ec_ellipsis_not_allowed : ec_exp_identifier);
      continue;
    }
    if (curr_type_symbol())
      diagnostic(is_cplusplus() ? ec_type_cannot_be_param_name : ec_typedef_cannot_be_param_name);
    a_locator locator = locator_for_curr_id;
    locator.symbol = nullptr;
    enter_parameter_name(locator, integer_type(ik_int), info);
    info.param_ids.push_back({locator});
    get_token();
  } while (loop_token(tok_comma));
}

// Returns what else the list has declared; a body declares the parameters anew, as variables.
a_symbol* pop_prototype_scope() {
  for (a_symbol *symbol = innermost_scope().symbols, *next; symbol; symbol = next) {
    next = symbol->next_in_scope;
    if (symbol->kind == sk_parameter) remove_symbol(symbol);
  }
  a_symbol* others = innermost_scope().symbols;
  pop_scope();
  return others;
}

// A parameter may be a pointer to a function that nobody can call.
void check_parameter_is_not_abstract(const a_type* type, a_source_position position) {
  const bool is_lenient = settings.gpp_mode || settings.microsoft_mode || innermost_scope().instance;
  const bool is_of_parameter = scope_stack[depth_scope_stack - 1].kind == sck_func_prototype;
  if (is_class_struct_union_type(type) && f_skip_typerefs(type)->incomplete)
    return check_not_abstract_when_complete(f_skip_typerefs(type), position, ec_abstract_class_param_type);
  check_not_abstract(type, position, ec_abstract_class_param_type,
                     is_lenient && is_of_parameter ? es_warning : es_error);
}

}  // namespace

a_param_type* declare_parameter(a_decl_parse_state& state) {
  a_type* type = check_and_adjust_parameter_type(state.type, state.specifiers.position);
  if (is_cplusplus()) check_parameter_is_not_abstract(type, state.specifiers.position);
  a_param_type* parameter = make_param_type(make_unqualified_type(type));
  parameter->qualifiers = f_get_type_qualifiers(type);
  parameter->declared_type = state.type;
  if (state.is_named()) parameter->name = state.locator.header->name;
  attach_decl_attributes(state, parameter, iek_param_type);
  return parameter;
}

a_type* scan_trailing_return_type(const a_type& function, const a_func_info& info) {
  const a_scope_depth_guard scopes;
  const a_scoped_value qualifiers(qualifiers_of_declared_function, info.object_qualifiers);
  push_scope(sck_func_prototype);
  for (const a_locator& pack : info.packs) declare_parameter_pack(pack);
  auto id = info.param_ids.begin();
  for (const a_param_type* parameter : each(function.routine_type_supplement->param_type_list)) {
    a_locator name = (id++)->locator;
    if (!name.header || name.error_name) continue;
    a_symbol* symbol = alloc_symbol(sk_parameter, name.header, name.position);
    if (std::prev(id)->is_pack_element)
      innermost_ordinary_name(name.header)->pack->parameters.push_back(symbol);
    else
      symbol = enter_symbol(sk_parameter, name, decl_scope_level);
    symbol->type = parameter->type;
  }
  get_token();
  a_type* type = type_name();
  for (a_symbol *symbol = innermost_scope().symbols, *next; symbol; symbol = next) {
    next = symbol->next_in_scope;
    remove_symbol(symbol);
  }
  return type;
}

a_type* type_of_parameter_symbol(const a_symbol* parameter) { return parameter->type; }

a_type* function_declarator(a_func_info& info, bool is_kernel) {
  a_type* type = alloc_type(tk_routine);
  info.from_declarator = true;
  type->routine_type_supplement->has_c_linkage =
      settings.c_and_cpp_function_types_are_distinct && in_c_linkage_specification;
  const a_stop_token parenthesis(tok_rparen);
  if (curr_token != tok_rparen) {
    const a_stop_token comma(tok_comma);
    push_scope(sck_func_prototype, type);
    if (is_identifier_list_start()) {
      scan_identifier_list(info);
    } else {
      scan_prototype(*type->routine_type_supplement, info, is_kernel);
    }
    info.prototype_symbols = pop_prototype_scope();
  } else {
    type->routine_type_supplement->prototyped = is_cplusplus();
  }
  unscan_attributes(nullptr);  // those of `(__attribute__((x)))` belong to nothing
  if (curr_token == tok_lbrace || (is_type_qualifier_start() && next_token() == tok_lbrace)) {
    diagnostic(ec_exp_rparen);  // no more than that is missing before the body
    if (!is_cplusplus()) collect_type_qualifiers();
  } else {
    required_token(tok_rparen, ec_exp_rparen);
  }
  return type;
}

}  // namespace fe
