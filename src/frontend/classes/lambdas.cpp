// Writes the classes of lambdas, and finds what they capture.
#include "frontend/classes/lambdas.h"

#include "frontend/classes/member_functions.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_members.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/auto_types.h"
#include "frontend/decl/tags.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/member_access.h"
#include "frontend/expr/operators.h"
#include "frontend/expr/ref_entries.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/overload/constructors.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/packs.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_lambda_class* curr_lambda() {
  return innermost_function_scope ? lambda_with_body(innermost_function_scope->routine) : nullptr;
}

bool is_in_static_function_of_lambda() {
  const a_scope* scope =
      innermost_function_scope ? innermost_function_scope->routine->source_corresp.parent_scope : nullptr;
  return scope && scope->kind == sck_class_struct_union && scope->assoc_type->class_type_supplement->lambda;
}

const a_capture* find_capture(const a_lambda_class& lambda, const a_symbol* variable) {
  for (const a_capture& capture : lambda.captures)
    if (capture.variable ? variable && capture.variable->variable == variable->variable : !variable)
      return &capture;
  return nullptr;
}

// Nobody finds it by its name: the body means the variable.
a_field* add_field(a_type* closure, const char* name, a_type* type, a_source_position position) {
  a_field* field = new_il<a_field>();
  field->type = type_without_named_address_space_qualifiers(type);
  a_symbol* symbol = alloc_symbol(sk_field, nullptr, position);
  symbol->field = field;
  symbol->member_of = closure->assoc_scope;
  set_source_corresp(field->source_corresp, symbol);
  field->source_corresp.name = name;
  field->source_corresp.is_class_member = true;
  set_parent_scope(field->source_corresp, closure->assoc_scope);
  a_field** link = &closure->field_list;
  while (*link) link = &(*link)->next;
  return *link = field;
}

// Whether the function around the lambda sees the variable as a copy that it may not change: that of a lambda
// around.
bool is_seen_as_constant(const a_lambda_class& lambda, const a_symbol* variable) {
  const int depth = scope_depth_of_symbol(variable);
  if (!lambda.around || depth == no_scope_depth ||
      scope_stack[depth].function_depth == lambda.depth_of_function_around)
    return false;
  const a_lambda_class& around = *lambda.around;
  const a_capture* capture = find_capture(around, variable);
  const bool is_by_reference =
      capture ? capture->is_by_reference : around.by_default == a_capture_default::by_reference;
  return is_by_reference ? is_seen_as_constant(around, variable) : !around.is_mutable;
}

void add_capture(a_lambda_class& lambda, a_symbol* variable, bool is_by_reference,
                 a_source_position position) {
  a_type* type = variable ? variable->variable->type : lambda.type_of_this;
  if (is_reference_type(type) && !is_function_type(type_pointed_to(type))) type = type_pointed_to(type);
  if (is_by_reference && is_seen_as_constant(lambda, variable)) type = f_make_qualified_type(type, TQ_CONST);
  a_type* held = is_by_reference ? make_reference_type(type) : type;
  lambda.captures.push_back({variable, is_by_reference,
                             add_field(lambda.closure, variable ? variable->name() : "this", held, position),
                             position});
}

// The object of the class in whose `operator()` we are.
an_operand closure_object() {
  an_operand object = make_expression_operand(var_rvalue_expr(innermost_function_scope->parameters));
  dereference(object, object.position);
  return object;
}

// Reports at the current token.
an_operand refuse_capture(an_error_code message) {
  pos_diagnostic(message, pos_curr_token);
  return make_error_operand();
}

bool is_parameter_of(const a_scope* function, const a_variable* variable) {
  for (const a_variable* parameter : each(function->parameters))
    if (parameter == variable) return true;
  return false;
}

}  // namespace

bool is_local_to_other_function(const a_symbol* symbol) {
  if (symbol->kind != sk_variable || has_static_storage(symbol->variable)) return false;
  // While a pack is expanded, its elements are declared in the innermost scope.
  if (any_packs && symbol->variable->is_parameter)
    return innermost_function_scope && !is_parameter_of(innermost_function_scope, symbol->variable);
  const int depth = scope_depth_of_symbol(symbol);
  return depth != no_scope_depth && scope_stack[depth].function_depth != depth_innermost_function_scope;
}

namespace {

// While a lambda gets the values that it holds from the one around it.
thread_local bool is_for_inner_lambda = false;

an_operand operand_for_captured_variable(a_lambda_class& lambda, a_symbol* variable) {
  if (has_auto_type(variable->variable->type)) return refuse_capture(ec_auto_variable_in_own_initializer);
  // A value that is known needs no place in the closure, unless the program may want its address.
  const a_constant* value = var_constant_value(variable->variable);
  if (value && expr_stack->needs_constant()) return make_constant_operand(*value);
  if (!find_capture(lambda, variable)) {
    if (value && lambda.by_default == a_capture_default::none) return make_constant_operand(*value);
    if (lambda.is_in_default_argument) return refuse_capture(ec_ref_to_nested_function_var);
    if (lambda.by_default == a_capture_default::none)
      return refuse_capture(is_for_inner_lambda ? ec_no_implicit_capture_on_enclosing_lambda
                                                : ec_not_captured_local_var_in_lambda);
    add_capture(lambda, variable, lambda.by_default == a_capture_default::by_reference, pos_curr_token);
  }
  return make_field_operand(closure_object(), find_capture(lambda, variable)->field, false);
}

class a_lambda_scanner {
 public:
  an_operand scan() {
    lambda_.around = curr_lambda();
    lambda_.depth_of_function_around = depth_innermost_function_scope;
    lambda_.is_in_default_argument = expr_stack->in_default_argument;
    lambda_.closure = make_closure();
    {
      const a_scope_depth_guard scopes;
      lambda_.closure->assoc_scope = push_scope(sck_class_struct_union, lambda_.closure);
    }
    if (const std::optional<an_operand> this_pointer = value_of_this(/*is_needed=*/false))
      lambda_.type_of_this = rvalue_type(this_pointer->type);
    scan_captures();
    const uint64_t errors_before = total_errors;
    if (!declare_call_operator()) return make_error_operand();
    scan_pending_bodies(a_body_time::end_of_definition);
    if (total_errors == errors_before && lambda_.captures.empty() &&
        lambda_.by_default == a_capture_default::none && function_pointers_are_allowed())
      declare_conversion_to_pointer();
    do_class_layout(lambda_.closure);
    check_special_member_functions(lambda_.closure);
    return make_object();
  }

 private:
  a_type* make_closure() const {
    a_locator unnamed;
    unnamed.position = position_;
    a_type* type = declare_tag(sk_struct, unnamed)->type;
    type->class_type_supplement->lambda = const_cast<a_lambda_class*>(&lambda_);
    type->class_type_supplement->has_defaulted_copy_constructor = true;
    return type;
  }

  // [] [=] [&] [a, &b, this]
  void scan_captures() {
    const a_stop_token bracket(tok_rbracket), comma(tok_comma);
    get_token();
    const bool is_reference_default =
        curr_token == tok_ampersand && (next_token() == tok_rbracket || next_token() == tok_comma);
    if (is_reference_default || curr_token == tok_assign) {
      lambda_.by_default =
          is_reference_default ? a_capture_default::by_reference : a_capture_default::by_copy;
      get_token();
      if (curr_token == tok_comma) {
        if (next_token() == tok_rbracket) diagnostic(ec_nonstd_extra_comma);
        get_token();
      }
    }
    while (curr_token != tok_rbracket && curr_token != tok_end_of_source) {
      a_pack_expansion expansion({tok_comma, tok_rbracket});
      if (!expansion) scan_capture();
      while (expansion.go_to_next_element()) scan_capture();
      if (!loop_token(tok_comma)) break;
    }
    required_token(tok_rbracket, ec_exp_rbracket);
  }

  void scan_capture() {
    const bool is_by_reference = loop_token(tok_ampersand);
    const a_source_position position = pos_curr_token;
    if (curr_token == tok_this) {
      get_token();
      if (is_by_reference) return pos_diagnostic(ec_cannot_capture_this_by_reference, position);
      if (!lambda_.type_of_this) return pos_diagnostic(ec_this_used_incorrectly, position);
      return capture(nullptr, false, position);
    }
    if (curr_token != tok_identifier) return syntax_error(ec_exp_identifier);
    a_locator name = locator_for_curr_id;
    a_symbol* symbol = normal_id_lookup(name);
    get_token();
    if (name.error_name) return;
    if (!symbol) return pos_diagnostic(ec_undefined_identifier, position, name.header->text());
    if (symbol->kind != sk_variable) return pos_diagnostic(ec_not_a_variable, position, symbol);
    if (has_static_storage(symbol->variable))
      return pos_diagnostic(ec_capture_of_static_duration_variable, position);
    if (is_local_to_other_function(symbol) && !curr_lambda())
      return pos_diagnostic(ec_captured_local_var_not_in_innermost_function, position);
    if (lambda_.is_in_default_argument) return pos_diagnostic(ec_ref_to_nested_function_var, position);
    capture(symbol, is_by_reference, position);
  }

  void capture(a_symbol* variable, bool is_by_reference, a_source_position position) {
    const a_capture_default kind =
        is_by_reference ? a_capture_default::by_reference : a_capture_default::by_copy;
    if (kind == lambda_.by_default && variable) pos_diagnostic(ec_capture_mode_matches_default, position);
    if (find_capture(lambda_, variable)) return pos_diagnostic(ec_more_than_one_capture, position);
    add_capture(lambda_, variable, is_by_reference, position);
  }

  // [(parameters) [mutable] [-> type]] body   False without a body.
  bool declare_call_operator() {
    a_decl_specifiers specifiers;
    specifiers.position = pos_curr_token;
    specifiers.type = make_auto_type();
    specifiers.has_type_specifier = true;
    a_decl_parse_state state(specifiers, a_decl_context::member);
    auto* name = alloc_record<a_qualified_name>();
    name->special_kind = sfk_operator;
    name->op = tok_lparen;
    state.locator = {operator_function_header(tok_lparen), position_, nullptr, false, name};
    state.func_info.object_qualifiers = TQ_CONST;
    const size_t start = curr_token_place();
    scan_declarator(state);
    lambda_.is_mutable = state.func_info.object_qualifiers == TQ_NONE;
    if (state.type->return_type == specifiers.type) lambda_.implicit_return = specifiers.type;
    if (curr_token != tok_lbrace) {
      syntax_error(ec_missing_lambda_body);
      return false;
    }
    lambda_.is_single_return = body_is_single_return();
    lambda_.body_position = pos_curr_token;
    const a_scope_depth_guard scopes;
    reopen_scope(lambda_.closure->assoc_scope);
    declare_member_function(state);
    function_ = state.symbol;
    text_ = tokens_since(start);
    return true;
  }

  // { return ... ; }
  static bool body_is_single_return() {
    if (next_token() != tok_return) return false;
    int depth = 0;
    for (size_t distance = 2;; ++distance) {
      const a_token_kind kind = peek_token(distance).kind;
      if (kind == tok_end_of_source) return false;
      if (kind == tok_semicolon && depth == 0) return peek_token(distance + 1).kind == tok_rbrace;
      if (kind == tok_lbrace) ++depth;
      if (kind == tok_rbrace) --depth;
    }
  }

  // What isn't said about the return type stays the specifiers'.
  static void scan_declarator(a_decl_parse_state& state) {
    a_type* returned = state.specifiers.type;
    if (loop_token(tok_lparen)) {
      state.type = function_declarator(state.func_info, false);
      if (is_type_qualifier_start()) {
        diagnostic(ec_type_qualifier_on_lambda);
        collect_type_qualifiers();
      }
      if (loop_token(tok_mutable)) state.func_info.object_qualifiers = TQ_NONE;
      if (curr_token == tok_throw) scan_exception_specification(*routine_type_info(state.type));
      state.attributes = scan_attributes(al_postfix);
      if (curr_token == tok_arrow) returned = scan_trailing_return_type(*state.type, state.func_info);
    } else {
      state.type = make_routine_type(nullptr);
      state.func_info.from_declarator = true;
    }
    state.type->return_type = returned;
  }

  // A lambda that holds nothing can be called without its object, too. The closure converts to a pointer to a
  // static function with the same text. A lambda that such a text returns would be another one each time, and
  // nobody can name the type of the pointer.
  void declare_conversion_to_pointer() {
    if (!function_ || !function_->routine || returns_lambda(*function_->routine)) return;
    const a_scope_depth_guard scopes;
    reopen_scope(lambda_.closure->assoc_scope);
    const a_symbol* entry = declare_static_function(f_skip_typerefs(function_->routine->type)->return_type);
    if (entry && entry->routine) declare_conversion_function(*entry);
    scan_pending_bodies(a_body_time::end_of_definition);
  }

  static bool returns_lambda(const a_routine& function) {
    const a_type* returned = f_skip_typerefs(f_skip_typerefs(function.type)->return_type);
    return is_class_struct_union_type(returned) && returned->class_type_supplement->lambda;
  }

  const a_symbol* declare_static_function(a_type* returned) const {
    a_decl_specifiers specifiers;
    specifiers.position = position_;
    specifiers.type = returned;
    specifiers.has_type_specifier = true;
    specifiers.storage_class = sc_static;
    a_decl_parse_state state(specifiers, a_decl_context::member);
    state.locator = make_locator("_FUN", position_);
    const a_token_replay replay(text_);
    scan_declarator(state);
    state.func_info.object_qualifiers = TQ_NONE;
    declare_member_function(state);
    return state.symbol;
  }

  // operator P() const { return _FUN; }
  void declare_conversion_function(const a_symbol& entry) const {
    a_decl_specifiers specifiers;
    specifiers.position = position_;
    specifiers.type = make_pointer_type(entry.routine->type);
    a_decl_parse_state state(specifiers, a_decl_context::member);
    auto* name = alloc_record<a_qualified_name>();
    name->special_kind = sfk_conversion;
    name->type = specifiers.type;
    state.locator = {conversion_function_header(name->type), position_, nullptr, false, name};
    state.type = make_routine_type(specifiers.type);
    state.func_info.from_declarator = true;
    state.func_info.object_qualifiers = TQ_CONST;
    auto* body = alloc_record<a_token_cache>();
    for (const a_token_kind kind : {tok_lbrace, tok_return, tok_identifier, tok_semicolon, tok_rbrace}) {
      a_cached_token& token = body->emplace_back();
      token.kind = kind;
      token.position = token.end_position = position_;
      token.sequence_number = body->size();
      if (kind == tok_identifier) token.header = entry.header;
    }
    const a_token_replay replay(*body);
    declare_member_function(state);
    if (state.symbol && state.symbol->routine) state.symbol->routine->compiler_generated = true;
  }

  // Each member gets the value that its variable has now.
  an_operand make_object() {
    a_constant* members = alloc_constant(ck_aggregate);
    members->type = lambda_.closure;
    for (const a_capture& capture : lambda_.captures) {
      a_constant* value = value_of(capture);
      if (!value) return make_error_operand();
      append_to_aggregate(*members, value);
    }
    a_dynamic_init* init =
        alloc_dynamic_init(lambda_.captures.empty() ? dik_constant : dik_nonconstant_aggregate);
    init->constant = members;
    return make_temporary_operand(lambda_.closure, init);
  }

  // Null after an error.
  static a_constant* value_of(const a_capture& capture) {
    const a_scoped_value for_inner(is_for_inner_lambda, true);
    an_operand source =
        capture.variable ? operand_for_local_variable(capture.variable) : *value_of_this(/*is_needed=*/true);
    source.position = capture.position;
    a_type* type = capture.field->type;
    if (source.is_error()) return nullptr;
    if (is_array_type(type)) reading_lvalue(source);
    an_arg_operand_list arguments{source};
    a_dynamic_init* init = is_array_type(type) ? copy_member(arguments[0], type)
                                               : initialize_from_arguments(type, arguments, capture.position);
    if (!init) return nullptr;
    if (init->kind == dik_constant) return alloc_unshared_constant(*init->constant);
    a_constant* value = alloc_constant(ck_dynamic_init);
    value->type = type;
    value->dynamic_init = init;
    return value;
  }

  a_lambda_class& lambda_ = *alloc_record<a_lambda_class>();
  const a_source_position position_ = pos_curr_token;
  const a_symbol* function_ = nullptr;  // operator()
  a_token_span text_;                   // its declarator and its body
};

}  // namespace

a_lambda_class* lambda_with_body(const a_routine* routine) {
  const a_type* object = routine->compiler_generated ? nullptr : f_skip_typerefs(routine->type)->object_type;
  return object ? f_skip_typerefs(object)->class_type_supplement->lambda : nullptr;
}

an_operand scan_lambda() {
  check_stack();
  const bool is_in_constant = expr_stack->needs_constant() || (is_opencl() && !innermost_function_scope);
  if (!is_in_constant && expr_stack->potentially_evaluated) return a_lambda_scanner().scan();
  pos_diagnostic(is_in_constant ? ec_bad_constant_lambda : ec_bad_unevaluated_lambda, pos_curr_token);
  skip_tokens_before({tok_lbrace, tok_semicolon, tok_rparen, tok_comma});
  if (curr_token == tok_lbrace) skip_bracketed_tokens();
  return make_error_operand();
}

an_operand operand_for_local_variable(a_symbol* variable) {
  const bool is_for_default = expr_stack->in_default_argument && !has_static_storage(variable->variable);
  if (!is_for_default && !is_local_to_other_function(variable)) return operand_for_symbol(variable);
  a_lambda_class* lambda = is_for_default ? nullptr : curr_lambda();
  if (lambda) return operand_for_captured_variable(*lambda, variable);
  // Others can't reach the variable, but may ask for its type or for a value that is known.
  if (const a_constant* value = var_constant_value(variable->variable)) {
    if (expr_stack->needs_constant()) return operand_for_symbol(variable);
    const bool is_known_to_others = is_integral_type(value->type) || is_in_static_function_of_lambda();
    if (is_known_to_others && expr_stack->potentially_evaluated) return make_constant_operand(*value);
  }
  if (is_for_default || expr_stack->potentially_evaluated || settings.strict_ansi_mode)
    return refuse_capture(is_for_inner_lambda ? ec_bad_local_var_in_lambda : ec_ref_to_nested_function_var);
  pos_diagnostic(es_warning, ec_ref_to_nested_function_var, pos_curr_token);
  return operand_for_symbol(variable);
}

std::optional<an_operand> captured_this(a_lambda_class& lambda, bool is_needed) {
  if (!lambda.type_of_this) return std::nullopt;
  if (!is_needed) {
    an_expr_node* node = alloc_expr_node(enk_temp_init);
    node->type = lambda.type_of_this;
    return make_expression_operand(node);
  }
  if (!find_capture(lambda, nullptr)) {
    if (lambda.by_default == a_capture_default::none) return refuse_capture(ec_not_captured_this_in_lambda);
    add_capture(lambda, nullptr, false, pos_curr_token);
  }
  an_operand pointer = make_field_operand(closure_object(), find_capture(lambda, nullptr)->field, false);
  do_operand_transformations(pointer);
  return pointer;
}

}  // namespace fe
