// Defines functions: makes their parameters variables, and has their bodies scanned.
#include <unordered_map>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/mem_initializers.h"
#include "frontend/decl/parse_state.h"
#include "frontend/host/debug.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/debug_display.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/packs.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// The names of an identifier list, each with its entry once a declaration has given it one.
using an_old_style_parameter_map = std::unordered_map<const a_symbol_header*, a_param_type*>;

void scan_old_style_declaration(an_old_style_parameter_map& parameters) {
  const a_stop_token semicolon(tok_semicolon), brace(tok_lbrace);
  const a_decl_specifiers specifiers = decl_specifiers(a_decl_context::parameter);
  do {
    a_decl_parse_state state(specifiers, a_decl_context::parameter);
    declarator(state);
    const auto entry = parameters.find(state.locator.header);
    if (entry == parameters.end()) {
      pos_diagnostic(ec_decl_should_be_of_param, state.locator.position);
    } else if (entry->second) {
      pos_diagnostic(ec_id_already_declared, state.locator.position, state.locator.header->name);
    } else {
      entry->second = declare_parameter(state);
    }
  } while (loop_token(tok_comma));
  required_token(tok_semicolon, ec_exp_semicolon);
}

a_param_type* implicit_int_parameter(const a_locator& name) {
  pos_diagnostic(ec_undeclared_parameter, name.position,
                 alloc_symbol(sk_parameter, name.header, name.position));
  a_param_type* parameter = make_param_type(integer_type(ik_int));
  parameter->declared_type = parameter->type;
  parameter->name = name.header->name;
  return parameter;
}

// int f(a, b) int a; float b; { ... }
void scan_old_style_parameters(a_decl_parse_state& state) {
  an_old_style_parameter_map declared;
  for (const a_param_id& id : state.func_info.param_ids) declared[id.locator.header] = nullptr;
  push_scope(sck_func_prototype, state.type);
  while (is_decl_start() && curr_token != tok_extension) scan_old_style_declaration(declared);
  state.func_info.prototype_symbols = innermost_scope().symbols;
  pop_scope();

  a_param_type** link = &routine_type_info(state.type)->param_type_list;
  uint32_t number = 0;
  for (const a_param_id& id : state.func_info.param_ids) {
    const a_param_type* entry = declared[id.locator.header];
    *link = entry ? new_il(*entry) : implicit_int_parameter(id.locator);
    (*link)->param_num = ++number;
    link = &(*link)->next;
  }
}

// These say something about the variable, not about the function's type.
void attach_parameter_variable_attributes(a_variable* variable, const a_param_type& parameter) {
  an_attribute* all = copy_of_attributes_list(parameter.attributes);
  attach_attributes(extract_attributes(all, {ak_unused, ak_max_constant_size, ak_pointer_target_aligned}),
                    variable, iek_variable);
}

void decl_parameter(a_param_type& parameter, a_param_id id) {
  a_variable* variable = alloc_variable(id.storage_class);
  variable->type = f_make_qualified_type(parameter.type, parameter.qualifiers);
  variable->is_parameter = true;
  variable->assoc_param_type = &parameter;
  variable->source_corresp.is_local_to_function = true;
  variable->source_corresp.referenced = false;
  variable->source_corresp.decl_position = id.locator.position;
  if (is_incomplete_type(variable->type)) {
    pos_diagnostic(ec_incomplete_type_not_allowed, id.locator.position);
    variable->type = error_type();
  }
  add_to_parameters_list(variable, innermost_function_scope);

  if (id.locator.error_name) return;
  if (id.is_pack_element) {
    a_symbol* element = alloc_symbol(sk_variable, id.locator.header, id.locator.position);
    element->variable = variable;
    set_source_corresp(variable->source_corresp, element);
    mark_variable_value_set(element);
    innermost_ordinary_name(id.locator.header)->pack->parameters.push_back(element);
    return;
  }
  if (!id.locator.header) {
    if (!is_cplusplus()) pos_diagnostic(ec_all_proto_params_must_be_named, id.locator.position);
    return;
  }
  a_symbol* symbol = enter_local_symbol(sk_variable, id.locator);
  symbol->variable = variable;
  set_source_corresp(variable->source_corresp, symbol);
  record_symbol_declaration(rk_declaration | rk_definition, symbol, id.locator.position);
  mark_variable_value_set(symbol);
  attach_parameter_variable_attributes(variable, parameter);
}

// What `this` points to has the address space for which the routine was made.
void declare_this(const a_routine* routine) {
  a_type* object_type = f_skip_typerefs(routine->type)->object_type;
  if (!object_type) return;
  a_variable* variable = alloc_variable(sc_auto);
  variable->type = f_make_qualified_type(make_pointer_type(object_type), TQ_CONST);
  variable->is_parameter = variable->is_this_parameter = true;
  variable->source_corresp.name = "this";
  variable->source_corresp.is_local_to_function = true;
  add_to_parameters_list(variable, innermost_function_scope);
}

void declare_parameters(const a_routine* routine, const a_func_info& info) {
  for (const a_locator& pack : info.packs) declare_parameter_pack(pack);
  const std::vector<a_param_id>& ids = info.param_ids;
  a_param_id missing{make_error_locator()};
  size_t index = 0;
  for (a_param_type* parameter : each(routine_type_info(routine->type)->param_type_list)) {
    decl_parameter(*parameter, index < ids.size() ? ids[index++] : missing);
  }
}

bool is_generated_assignment(const a_routine* routine) {
  return routine->compiler_generated && special_kind_of(routine) == sfk_operator;
}

void record_lint_argsused_and_varargs_state(a_routine_type_supplement& type) {
  if (extract_specific_pragmas(pk_lint_argsused)) type.lint_argsused_flag = true;
  const a_pending_pragma* varargs = extract_specific_pragmas(pk_lint_varargs);
  if (varargs && !type.prototyped) type.lint_varargs_count = varargs->lint_count;
}

}  // namespace

void scan_function_body(a_routine* routine, const a_func_info& info, a_source_position position,
                        bool missing_return_is_warning) {
  const a_debug_trace trace(3, "scan_function_body");
  check_function_return_type(routine->type, position, false, routine);
  routine->fp_contract = curr_fp_contract_state;
  routine->fenv_access = curr_fenv_access_state;
  routine->cx_limited_range = curr_cx_limited_range_state;
  routine_type_info(routine->type)->assoc_routine = routine;

  const a_fresh_stop_token_set stop_tokens;
  const a_scoped_value explicit_one(explicit_declaration, an_explicit_declaration::none);
  a_scope* scope = push_scope(sck_function, nullptr, routine);
  routine->assoc_scope = scope;
  if (is_cplusplus()) declare_this(routine);
  declare_parameters(routine, info);
  reactivate_prototype_scope_symbols(info.prototype_symbols);
  const bool is_try_block = is_cplusplus() && loop_token(tok_try);
  if (is_cplusplus()) scope->constructor_inits = member_initializations(routine);
  scope->assoc_block = function_body(missing_return_is_warning, is_try_block);
  if (is_generated_assignment(routine)) add_member_assignments(scope->assoc_block);
  db_trace("dump_stmts",
           [&] { return "terminating compound statement for " + db_statement(scope->assoc_block) + '\n'; });
  if (is_cplusplus()) scan_pending_bodies(a_body_time::end_of_definition);
  pop_scope();
  if (!is_try_block) required_closing_brace(scope->assoc_block->position);
}

void function_definition(a_decl_parse_state& state) {
  if (state.first_postfix) pos_diagnostic(ec_attributes_in_rout_defn, state.first_postfix->position);
  if (state.asm_name) pos_diagnostic(ec_asm_name_in_rout_defn, state.asm_name_position);
  if (!state.func_info.from_declarator) {
    pos_diagnostic(ec_function_type_must_come_from_declarator, state.locator.position);
    state.type = copy_type(f_skip_typerefs(state.type));
  }
  if (state.func_info.has_identifier_list) scan_old_style_parameters(state);
  decl_routine(state, true);
  a_routine* routine = state.symbol->routine;
  record_lint_argsused_and_varargs_state(*routine_type_info(routine->type));
  process_curr_construct_pragmas(state.symbol);
  if (curr_token != tok_try && !required_token_no_advance(tok_lbrace, ec_exp_lbrace)) return;
  if (has_body_elsewhere(*routine)) {
    skip_function_body();
    if (routine->storage_class == sc_unspecified) routine->storage_class = sc_extern;
    return;
  }
  scan_function_body(routine, state.func_info, state.locator.position, state.specifiers.has_type_specifier);
}

bool check_function_return_type(a_type* routine_type, const a_source_position& position, bool in_call,
                                a_routine* routine) {
  a_type*& result = f_skip_typerefs(routine_type)->return_type;
  if (is_void_type(result)) return true;
  if (!is_incomplete_type(result)) {
    // Other compilers than GNU's refuse the declaration.
    if (settings.gpp_mode) check_not_abstract(result, position, ec_function_returning_abstract_class);
    return true;
  }
  if (routine && routine->source_corresp.symbol) {
    pos_diagnostic(ec_incomplete_function_return_type, position, routine->source_corresp.symbol, result);
  } else {
    pos_diagnostic(ec_incomplete_return_type, position, result);
  }
  if (!in_call) result = error_type();
  return false;
}

}  // namespace fe
