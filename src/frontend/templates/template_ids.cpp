// Scans template arguments as their parameters demand.
#include "frontend/templates/template_ids.h"

#include <algorithm>
#include <optional>

#include "frontend/decl/declarations.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/contexts.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/error_trap.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/overload/conversion_search.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/packs.h"
#include "frontend/templates/parameter_uses.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/compare.h"
#include "frontend/types/conversions.h"
#include "frontend/types/folding.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

using an_optional_argument = std::optional<a_template_arg>;

// How many are being scanned within each other.
thread_local uint64_t depth_of_default_arguments = 0;

a_template_arg dependent_argument(a_template_param_type* value, a_type* type, const a_token_span& tokens) {
  a_constant constant;
  clear_constant(constant, ck_template_param);
  constant.type = type ? type : unknown_type();
  constant.template_param = value;
  constant.source_corresp.name = copy_string(spell_tokens(tokens));
  a_template_arg argument;
  argument.kind = tpk_nontype;
  argument.constant = new_il(constant);
  return argument;
}

// Whether a value of the one type may stand for a parameter of the other. No pointer is converted but
// nullptr.
bool suits_parameter(const a_constant& value, const a_type* type) {
  if (is_reference_type(type)) return f_types_are_compatible(value.type, type);
  a_std_conv_descr conversion;
  return impl_conversion_possible({value.type, &value}, type, ec_no_error, conversion, CONV_STRICT) &&
         !conversion.base_class &&
         (!conversion.pointer_conversion || is_nullptr_type(value.type) || settings.microsoft_mode);
}

an_optional_argument converted_constant(const a_constant& value, a_type* type) {
  if (value.kind == ck_error || is_error_type(type) || !suits_parameter(value, type)) return std::nullopt;
  a_constant constant = value;
  if (is_integral_type(type) && value.kind == ck_integer)
    set_integer_constant(constant, is_bool_type(type) ? value.integer_value != 0 : value.integer_value, type);
  else if (is_nullptr_type(value.type))
    make_zero_of_proper_type(type, constant);
  else if (is_ptr_or_ref_type(type))
    constant.type = type;
  else if (!type_change_constant(constant, type, /*is_implicit=*/true,
                                 {pos_curr_token, /*constant_required=*/true}))
    return std::nullopt;
  return make_constant_argument(constant);
}

// Of an overload set, the function counts that has the type, or that `f<int>` names alone. An array is passed
// as a pointer.
an_operand scan_constant_operand(const a_type* type) {
  an_operand operand = scan_template_argument();
  if (operand.kind != ok_indefinite_function && !(operand.type && is_array_type(operand.type)))
    return operand;
  return in_expr_context(ek_init_constant, [&] {
    if (type) choose_function_by_type(operand, type);
    do_operand_transformations(operand, keep_nothing);
    return operand;
  });
}

// As its address.
an_operand scan_referenced_object(a_type* type) {
  return in_expr_context(ek_init_constant, [&] {
    an_operand operand = scan_rvalue(prec_assignment, keep_for_conversion);
    choose_function_by_type(operand, type);
    const bool is_object = operand.is_lvalue() || operand.state == os_function;
    if (is_object && f_types_are_compatible(operand.type, type_pointed_to(type), TCF_IGNORE_QUALIFIERS))
      take_reference_to_lvalue(operand, type);
    operand.ref_entry = nullptr;
    return operand;
  });
}

// Whether others can't name the entity, or it has no name.
bool is_non_external(const a_constant& value) {
  if (value.kind != ck_address) return false;
  if (value.address.kind == abk_routine) return value.address.routine->storage_class == sc_static;
  if (value.address.kind != abk_variable) return true;
  const a_variable& variable = *value.address.variable;
  return variable.storage_class == sc_static || variable.source_corresp.is_local_to_function;
}

// Without a type, the value keeps its own until the parameter is known.
// `start` is the place of its first token, as a name with its arguments may have become one token.
an_optional_argument scan_value(a_type* type, size_t start = curr_token_place()) {
  const a_source_position position = pos_curr_token;
  skip_tokens(end_of_expression(curr_token_place() > start, {tok_comma, tok_gt, tok_ellipsis}));
  const a_token_span tokens = tokens_since(start);
  if (tokens.empty()) {
    diagnostic(ec_exp_primary_expr);
    return std::nullopt;
  }
  if (a_template_param_type* value = dependent_value_of(tokens))
    return dependent_argument(value, type, tokens);
  const a_token_replay replay(tokens);
  an_operand operand =
      type && is_reference_type(type) ? scan_referenced_object(type) : scan_constant_operand(type);
  if (curr_token != tok_end_of_source && !operand.is_error()) syntax_error(ec_exp_comma_or_gt);
  if (operand.is_error()) return std::nullopt;
  if (settings.gpp_mode && is_floating_type(operand.type) && !operand.is_lvalue()) {
    pos_diagnostic(expr_not_integral_or_any_enum_code(), position);
    return std::nullopt;
  }
  const a_constant value = extract_constant_from_operand(operand);
  if (value.kind == ck_error) return std::nullopt;
  if (!type || is_dependent_type(type)) {
    a_constant constant = value;
    if (type) constant.type = type;
    return make_constant_argument(constant);
  }
  if (is_non_external(value)) {
    pos_diagnostic(ec_nonexternal_entity_in_template_arg, position);
    return std::nullopt;
  }
  const an_optional_argument argument = converted_constant(value, type);
  if (!argument) pos_diagnostic(ec_bad_nontype_template_arg, position, value.type, type);
  return argument;
}

an_optional_argument scan_type() {
  const a_source_position position = pos_curr_token;
  a_type* type = type_name();
  if (is_error_type(type)) return std::nullopt;
  if (const an_error_code objection = objection_to_type_argument(type); objection != ec_no_error) {
    pos_diagnostic(objection, position);
    return std::nullopt;
  }
  return make_type_argument(type);
}

// T::template name
an_optional_argument scan_dependent_template_name() {
  const size_t end = extent_of_name(0).end;
  const a_template_param_type* value = end > 1 ? dependent_value_ahead(end) : nullptr;
  if (!value) return std::nullopt;
  a_template_arg argument;
  argument.kind = tpk_template;
  argument.templ = alloc_record<a_template>();
  argument.templ->kind = templk_template_param;
  argument.templ->depth = 0;
  argument.templ->dependent_name = value->text;
  argument.templ->symbol = make_unnamed_symbol(sk_class_template, pos_curr_token);
  argument.templ->symbol->templ = argument.templ;
  skip_tokens(end);
  return argument;
}

bool has_pack(const a_template_param_list& params) {
  return std::any_of(params.begin(), params.end(),
                     [](const a_template_param& param) { return param.is_pack; });
}

// Whether templates with the first parameters can be used as ones with the others. The type of a value may
// name parameters, as in `template <class T, T value>`, and is known in an instance only.
bool suit(const a_template_param_list& params, const a_template_param_list& wanted) {
  check_stack();
  const auto agree = [](const a_template_param& a, const a_template_param& b) {
    if (a.kind != b.kind) return false;
    if (a.kind == tpk_template) return suit(a.shape->params, b.shape->params);
    return a.kind == tpk_type || is_dependent_type(a.type) || is_dependent_type(b.type) ||
           f_identical_types(a.type, b.type);
  };
  return has_pack(params) || has_pack(wanted) ||
         std::equal(params.begin(), params.end(), wanted.begin(), wanted.end(), agree);
}

bool suits(const a_template& templ, const a_template_param_list& wanted) {
  return templ.dependent_name || suit(templ.params, wanted);
}

// `param` is the parameter, if it is known, and `params` are those of its templates.
an_optional_argument scan_template_name(const a_template_param* param = nullptr,
                                        const a_template_param_list& params = {}) {
  if (const an_optional_argument argument = scan_dependent_template_name()) return argument;
  if (!scan_qualified_name()) {
    syntax_error(ec_exp_identifier);
    return std::nullopt;
  }
  a_locator locator = locator_for_curr_id;
  locator.symbol = nullptr;
  get_token();
  const a_symbol* symbol = normal_id_lookup(locator);
  a_template_arg argument;
  argument.kind = tpk_template;
  argument.templ = class_template_of(symbol);
  if (argument.templ && param && !suits(*argument.templ, params)) {
    pos_diagnostic(ec_not_compatible_with_templ_templ_param, locator.position, symbol, param->shape->symbol);
    return std::nullopt;
  }
  if (argument.templ) return argument;
  if (symbol)
    pos_diagnostic(ec_sym_not_a_class_template, locator.position, symbol);
  else if (!locator.error_name)
    report_missing_name(locator);
  return std::nullopt;
}

// The declared type of a value, for these arguments before the parameter at the index.
a_type* type_for_arguments(const a_template_param& param, const a_template& templ,
                           const std::vector<a_template_arg>& arguments, size_t index) {
  if (param.declaration.empty()) return param.type;
  const a_scope_depth_guard scopes;
  open_template_scope(templ, templ.declaration, {arguments.data(), std::min(index, arguments.size())},
                      nullptr);
  const a_token_replay replay(param.declaration);
  const a_decl_specifiers specifiers = decl_specifiers(a_decl_context::parameter);
  a_decl_parse_state state(specifiers, a_decl_context::parameter);
  declarator(state);
  return make_unqualified_type(type_of_value_declared_as(state.type));
}

a_type* type_of_value_parameter(const a_template& templ, const std::vector<a_template_arg>& arguments,
                                size_t index) {
  return type_for_arguments(templ.params[index], templ, arguments, index);
}

// Those of a parameter that stands for templates: `template <class T, template <T> class Table>`.
a_template_param_list shape_for_arguments(const a_template& templ,
                                          const std::vector<a_template_arg>& arguments, size_t index) {
  a_template_param_list params = templ.params[index].shape->params;
  for (a_template_param& param : params)
    for (size_t i = 0; i < index && param.kind == tpk_nontype; ++i)
      if (names_parameter(param.type, {templ.depth, int(i) + 1}))
        param.type = type_for_arguments(param, templ, arguments, index);
  return params;
}

// All that follow a pack's first argument belong to it, too.
size_t parameter_of_next(const a_template& templ, size_t count) {
  size_t index = 0;
  while (index < count && index < templ.params.size() && !templ.params[index].is_pack) ++index;
  return index;
}

// The one for the parameter at the index.
an_optional_argument scan_argument(const a_template& templ, const std::vector<a_template_arg>& arguments,
                                   size_t index) {
  const a_template_param& param = templ.params[index];
  switch (param.kind) {
    case tpk_type:
      return scan_type();
    case tpk_nontype:
      return scan_value(type_of_value_parameter(templ, arguments, index));
    case tpk_template:
      return scan_template_name(&param, shape_for_arguments(templ, arguments, index));
  }
  return std::nullopt;
}

// `scan(arguments)` gives the next one. False after an error.
template <class Scan>
bool scan_list(std::vector<a_template_arg>& arguments, Scan scan) {
  const a_stop_token angle(tok_gt), comma(tok_comma);
  const a_scoped_value nested(open_template_argument_lists, open_template_argument_lists + 1);
  bool is_valid = true;
  get_token();
  get_token();
  if (curr_token == tok_gt) return true;
  const auto add_next = [&](bool is_expansion, uint32_t pack_element = 0) {
    an_optional_argument argument = scan(arguments);
    is_valid &= argument.has_value();
    if (!argument) return;
    argument->is_expansion = is_expansion || (in_template_pattern && loop_token(tok_ellipsis));
    argument->pack_element = pack_element;
    arguments.push_back(*argument);
  };
  for (;;) {
    if (is_valid) {
      a_pack_expansion expansion({tok_comma, tok_gt});
      if (!expansion) add_next(false);
      while (is_valid && expansion.go_to_next_element())
        add_next(expansion.is_at_expansion(), expansion.element_of_unknown_packs());
    }
    if (!is_valid) skip_tokens(end_of_template_argument(0));
    if (curr_token != tok_comma) break;
    get_token();
    if (curr_token != tok_gt) continue;
    diagnostic(ec_expected_template_arg);
    return false;
  }
  if (curr_token == tok_gt) {
    check_closing_template_angle();
    return is_valid;
  }
  if (is_valid) syntax_error(ec_exp_comma_or_gt);
  return false;
}

// Whether the token is the type of a parameter, as in `int(int)`, and not of a cast.
bool names_type(const a_cached_token& token, const a_cached_token& next) {
  if (next.kind == tok_lparen || next.kind == tok_colon_colon) return false;
  if (token.kind == tok_identifier) return type_name_lookup(token.header);
  const a_scoped_value as_current(curr_token, token.kind);
  return token.kind == tok_const || type_keyword();
}

// `Sum`, `lib::Sum`, `T::template Sum`
bool is_template_name_alone() {
  const a_name_extent extent = extent_of_name(0);
  const a_token_kind behind = peek_token(extent.end).kind;
  if (!extent.end || (behind != tok_comma && behind != tok_gt && behind != tok_ellipsis)) return false;
  if (extent.separator && peek_token(extent.separator + 1).kind == tok_template) return true;
  const a_cached_token& name = peek_token(extent.end - 1);
  if (name.kind != tok_identifier) return false;
  if (!extent.separator && curr_token == tok_identifier) {
    const a_symbol* symbol = innermost_ordinary_name(name.header);
    return symbol && symbol->kind == sk_class_template;
  }
  if (!may_name_template(name.header)) return false;
  a_token_span tokens = tokens_since(curr_token_place());
  tokens.end += extent.end;
  const a_token_replay replay(tokens);
  const an_error_trap trap;
  if (!scan_qualified_name()) return false;
  a_locator locator = locator_for_curr_id;
  locator.symbol = nullptr;
  const a_symbol* symbol = normal_id_lookup(locator);
  return symbol && symbol->kind == sk_class_template;
}

// Of the reference for which all of the functions want an object there, or null.
a_type* type_of_reference_at(a_symbol* functions, size_t index) {
  a_type* type = nullptr;
  const bool has_other = find_overload(functions, [&](a_symbol* member) {
    const a_symbol* function = skip_projection(member);
    if (function->kind != sk_function_template || index >= function->templ->params.size()) return false;
    const a_template_param& param = function->templ->params[index];
    if (param.kind != tpk_nontype || param.is_pack || !is_reference_type(param.type)) return true;
    if (type && !f_identical_types(type, param.type)) return true;
    type = param.type;
    return false;
  });
  return has_other || !type || is_dependent_type(type) ? nullptr : type;
}

// Of a function template's arguments, the parameter isn't known yet.
an_optional_argument scan_argument_of_unknown_kind(a_symbol* functions, size_t index) {
  if (is_template_name_alone()) return scan_template_name();
  const size_t start = curr_token_place();
  if (a_type* type = functions ? type_of_reference_at(functions, index) : nullptr)
    return scan_value(type, start);
  if (!is_type_start()) return scan_value(nullptr, start);
  // `T(1)` is a value, though it begins with a type.
  const size_t end = end_of_template_argument(0);
  const bool may_be_cast =
      (curr_token == tok_identifier || type_keyword()) && end > 1 && next_token() == tok_lparen;
  const size_t behind = may_be_cast ? distance_behind_brackets(1) : end;
  const a_token_kind next = behind < end ? peek_token(behind).kind : tok_rparen;
  const bool is_cast = may_be_cast && next != tok_lparen && next != tok_lbracket && next != tok_ellipsis &&
                       peek_token(2).kind != tok_rparen && peek_token(2).kind != tok_star &&
                       !names_type(peek_token(2), peek_token(3));
  return is_cast ? scan_value(nullptr, start) : scan_type();
}

}  // namespace

void group_packs(const a_template& templ, std::vector<a_template_arg>& arguments) {
  const size_t index = parameter_of_next(templ, arguments.size());
  if (index >= templ.params.size() || !templ.params[index].is_pack) return;
  const std::vector<a_template_arg> elements(arguments.begin() + index, arguments.end());
  arguments.resize(index);
  arguments.push_back(make_pack_argument(templ.params[index].kind, elements));
}

// What was declared before the declaration that gave the default argument. A further declaration sees
// everything.
static uint64_t newest_for_default(const a_template& templ, const a_template_param& param) {
  for (const a_template_text* text : {&templ.declaration, &templ.definition})
    if (text->params == param.names_in_default) return text->decl_seq_number;
  return 0;
}

const a_template_arg* default_template_argument(const a_template& templ,
                                                const std::vector<a_template_arg>& arguments) {
  check_stack();
  const a_template_param& param = templ.params[arguments.size()];
  if (param.is_pack) return alloc_record<a_template_arg>(make_pack_argument(param.kind, {}));
  if (param.default_argument.empty() || param.default_is_error) return nullptr;
  const a_scoped_value depth(depth_of_default_arguments, depth_of_default_arguments + 1);
  if (depth_of_default_arguments > settings.max_pending_instantiations) {
    diagnostic(ec_recursive_inst_of_templ_default_arg);
    return nullptr;
  }
  const a_template_instance* asker = innermost_scope().instance;
  const a_template_arg_list arguments_before{arguments.data(), arguments.size()};
  const a_context_guard context(
      {ec_processing_of_template_arguments, ec_detected_during_processing_of_arguments, templ.symbol,
       pos_curr_token, &arguments_before},
      asker, asker);
  const a_scope_depth_guard scopes;
  const a_template_text text{
      param.names_in_default, param.default_argument, {}, newest_for_default(templ, param)};
  open_template_scope(templ, text, {arguments.data(), arguments.size()}, nullptr);
  const a_token_replay replay(param.default_argument);
  const an_optional_argument argument = scan_argument(templ, arguments, arguments.size());
  return argument ? alloc_record<a_template_arg>(*argument) : nullptr;
}

bool check_default_argument(const a_template_param& param) {
  if (settings.microsoft_mode && !settings.nonclass_prototype_instantiations) return true;
  const a_token_replay replay(param.default_argument);
  const an_optional_argument argument = param.kind == tpk_type ? scan_type()
                                        : param.kind == tpk_nontype
                                            ? scan_value(param.type)
                                            : scan_template_name(&param, param.shape->params);
  if (argument && curr_token != tok_end_of_source) syntax_error(ec_exp_comma_or_gt);
  return argument && curr_token == tok_end_of_source;
}

bool suits_template_parameter(const a_template& argument, const a_template& templ,
                              const std::vector<a_template_arg>& arguments, size_t index) {
  return suits(argument, shape_for_arguments(templ, arguments, index));
}

bool convert_to_parameter_type(const a_template& templ, const std::vector<a_template_arg>& arguments,
                               size_t index, a_template_arg& value, bool is_exact) {
  if (value.constant->kind == ck_template_param || value.constant->kind == ck_error) return true;
  a_type* type = type_of_value_parameter(templ, arguments, index);
  if (is_exact && !f_identical_types(value.constant->type, type)) return false;
  const an_optional_argument converted = converted_constant(*value.constant, type);
  if (converted) value = *converted;
  return converted.has_value();
}

const a_template_arg_list* scan_template_arguments(const a_template& templ) {
  check_stack();
  const a_source_position position = pos_curr_token;
  std::vector<a_template_arg> arguments;
  bool has_too_many = false;
  const bool is_valid =
      scan_list(arguments, [&](const std::vector<a_template_arg>& before) -> an_optional_argument {
        const size_t index = parameter_of_next(templ, before.size());
        if (index < templ.params.size()) return scan_argument(templ, before, index);
        if (!has_too_many) pos_diagnostic(ec_too_many_template_args, position, templ.symbol);
        has_too_many = true;
        return std::nullopt;
      });
  if (!is_valid) return nullptr;
  // In a pattern, `C<T...>` may stand for a class with any number of arguments.
  const bool ends_with_expansion =
      templ.kind != templk_alias && !arguments.empty() && arguments.back().is_expansion;
  group_packs(templ, arguments);
  while (arguments.size() < templ.params.size() && !ends_with_expansion) {
    const a_template_arg* argument = default_template_argument(templ, arguments);
    if (!argument) {
      if (templ.params[arguments.size()].default_argument.empty())
        pos_diagnostic(ec_too_few_template_args, position, templ.symbol);
      return nullptr;
    }
    arguments.push_back(*argument);
  }
  return alloc_record<a_template_arg_list>(keep_template_arguments(arguments));
}

const a_template_arg_list* scan_explicit_arguments(a_symbol* functions) {
  check_stack();
  std::vector<a_template_arg> arguments;
  const bool is_valid = scan_list(arguments, [=](const std::vector<a_template_arg>& before) {
    return scan_argument_of_unknown_kind(functions, before.size());
  });
  return is_valid ? alloc_record<a_template_arg_list>(keep_template_arguments(arguments)) : nullptr;
}

}  // namespace fe
