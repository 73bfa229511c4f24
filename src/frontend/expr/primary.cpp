// The operands that are one token: literals and names.
#include <limits>

#include "frontend/classes/lambdas.h"
#include "frontend/classes/named_assignments.h"
#include "frontend/decl/auto_types.h"
#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/member_access.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/preproc/extensions.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/member_variables.h"
#include "frontend/templates/trials.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Gives the operand the current token's place, and takes the token.
an_operand take_token_as(an_operand operand) {
  // The range is saved before get_token, which moves on to the next token. The argument is
  // evaluated before this function is entered, so in `take_token_as(operand_for_literal())` the
  // literal is still current while its operand is made.
  const a_source_range range{pos_curr_token, end_pos_curr_token};
  get_token();
  set_operand_positions(operand, range.start, range.end);
  return operand;
}

// This leaves the token current. Callers that must get past it wrap the result in take_token_as.
an_operand error_at_curr_token(an_error_code message) {
  pos_diagnostic(message, pos_curr_token);
  return make_error_operand();
}

an_operand make_float_operand(long double value) {
  a_constant constant;
  set_float_constant(constant, value, float_type(fk_float));
  return make_constant_operand(constant);
}

an_operand make_imaginary_unit_operand() {
  a_constant constant;
  // C99 outside GNU mode has a separate imaginary type, in which the unit is simply 1. Elsewhere
  // it is the complex number 0 + 1i, with float parts.
  if (settings.c99_mode && !is_gnu()) {
    set_float_constant(constant, 1, imaginary_type(fk_float));
    return make_constant_operand(constant);
  }
  clear_constant(constant, ck_complex);
  constant.type = complex_type(fk_float);
  constant.complex_value = new_il(an_internal_complex_value{0.0L, 1.0L});
  return make_constant_operand(constant);
}

// As wide as a pointer, so that `__null` can't be mistaken for a smaller argument of a "...".
a_type* integer_type_like_pointer() {
  // With pointers of 8 bytes and chars of 8 bits, this asks for an integer kind of 64 bits.
  const a_targ_size_t size = size_of_type(make_pointer_type(void_type()));
  return integer_type(int_kind_for_bit_size(size * targ_char_bit, true));
}

// Reads the current token without taking it. The last two cases use const_for_curr_token, which
// belongs to that token, so this must run before the next get_token.
an_operand operand_for_literal() {
  switch (curr_token) {
    case tok_nan:
      return make_float_operand(std::numeric_limits<long double>::quiet_NaN());
    case tok_infinity:
      return make_float_operand(std::numeric_limits<long double>::infinity());
    case tok_imaginary_unit:
      return make_imaginary_unit_operand();
    case tok_true:
    case tok_false:
      return make_integer_constant_operand(curr_token == tok_true, bool_type());
    case tok_nullptr:
      return make_integer_constant_operand(0, nullptr_type());
    case tok_null:
      return make_integer_constant_operand(0, integer_type_like_pointer());
    case tok_string_literal:
      return make_string_constant_operand(const_for_curr_token);
    default:
      return make_constant_operand(const_for_curr_token);
  }
}

// Its error has been told.
static bool has_value_in_error(const a_variable& variable) {
  // Tells operand_for_variable whether a missing value already has its message. Initializers of
  // other kinds than those tested here count as free of errors.
  if (variable.init_kind == initk_static) return variable.initializer.constant->kind == ck_error;
  if (variable.init_kind != initk_dynamic) return false;
  const a_dynamic_init& init = *variable.initializer.dynamic;
  return init.kind == dik_constant     ? init.constant->kind == ck_error
         : init.kind == dik_expression ? init.expression->kind == enk_error
                                       : false;
}

an_operand operand_for_variable(a_variable* variable, a_ref_entry* reference) {
  // This comes first because the tests below read the variable's type.
  if (is_cplusplus()) complete_type_of_member_variable(variable);
  // The type is still `auto` while the initializer is being scanned, as in `auto x = x;`.
  if (is_cplusplus() && has_auto_type(variable->type))
    return error_at_curr_token(ec_auto_variable_in_own_initializer);
  // With `const int n = f();`, using `n` where an integral constant is required ends here, because
  // the variable is const and integral but has no known value. A variable that isn't const is not
  // stopped by this test.
  const bool is_unknown_constant = is_cplusplus() && expr_stack->kind == ek_integral_constant &&
                                   expr_stack->is_constant_expression() && is_integral_type(variable->type) &&
                                   is_const_qualified_type(variable->type) && !var_constant_value(variable);
  if (is_unknown_constant)
    return has_value_in_error(*variable) ? make_error_operand()
                                         : error_at_curr_token(ec_constant_value_not_known);
  an_operand operand = make_lvalue_variable_operand(variable);
  // The entry has to be attached before reading_lvalue is called below, since that function is
  // given nothing but the operand.
  operand.ref_entry = reference;
  // A reference is read at once; what is done to its object isn't done to the variable.
  if (is_reference_type(variable->type)) reading_lvalue(operand);
  // An image may be named in the arguments of a call, or where nothing is evaluated; elsewhere it
  // is an error.
  const bool is_misused_image = analyze_image_type(variable->type) != not_an_image &&
                                expr_stack->potentially_evaluated && !expr_stack->in_call_arguments;
  if (is_misused_image) error_in_operand(ec_opencl_sema_use_image, operand);
  if (operand.is_error()) conv_to_error_operand(operand);
  return operand;
}

// A later parameter of a prototype may ask for the size or the type of an earlier one.
an_operand operand_for_parameter(const a_symbol* parameter) {
  a_type* type = type_of_parameter_symbol(parameter);
  // In `void f(int n, int (*a)[sizeof n])` the use of `n` is fine because it isn't evaluated. A
  // parameter whose type isn't known is refused with the same message.
  if (expr_stack->potentially_evaluated || !type) return error_at_curr_token(ec_param_not_allowed);
  // The variable is made up to carry the type and isn't stored in the symbol, so two uses of one
  // parameter yield two different variables.
  a_variable* variable = alloc_variable(sc_auto);
  variable->type = type;
  return make_lvalue_variable_operand(variable);
}

// The current token is the function's name.
an_operand operand_for_function(a_symbol* symbol) {
  // The message doesn't end the function: an operand for `main` is still made.
  if (is_cplusplus() && !settings.gpp_mode && !settings.microsoft_mode && expr_stack->potentially_evaluated &&
      symbol->kind == sk_routine && symbol->routine == il_header.main_routine)
    pos_diagnostic(ec_bad_use_of_main, pos_curr_token);
  an_operand function = make_function_operand(symbol, pos_curr_token);
  // Without a "(" there are no arguments to settle which function is meant. next_token looks ahead
  // and leaves the name current, as the code below still needs it.
  const bool is_open = function.kind == ok_indefinite_function && next_token() != tok_lparen;
  if (is_open && expr_stack->kind == ek_integral_constant && expr_stack->is_constant_expression())
    return error_at_curr_token(ec_expr_not_constant);
  // The arguments are copied now because locator_for_curr_id describes the current token, which
  // the caller is about to take.
  if (function.kind == ok_indefinite_function && locator_for_curr_id.qualified)
    function.template_arguments = locator_for_curr_id.qualified->template_arguments;
  return function;
}

}  // namespace

// The field of an anonymous union that is a variable.
static an_operand operand_for_shared_variable(const a_symbol* field) {
  // Unnamed unions and structs can be nested, so the walk goes up through the fields until it
  // reaches the variable that holds them all. select_field then leads back down to the field.
  const a_symbol* object = field;
  while (object->kind == sk_field) object = object->anonymous_parent;
  // The test is made on the variable, because a field has no function of its own to be local to.
  if (is_cplusplus() && expr_stack->potentially_evaluated && is_local_to_other_function(object))
    return error_at_curr_token(lambda_with_body(innermost_function_scope->routine)
                                   ? ec_anon_union_ref_in_lambda
                                   : ec_ref_to_nested_function_var);
  return select_field(make_lvalue_variable_operand(object->variable), field, /*through_pointer=*/false);
}

// A template's parameter may be a reference.
static an_operand operand_for_constant(const a_constant& constant) {
  // For a parameter such as `int& r` the constant is the address of the object. The added
  // indirection makes the operand stand for the object instead of its address.
  if (constant.kind != ck_address || !is_reference_type(constant.type))
    return make_constant_operand(constant);
  return make_expression_operand(
      add_ref_indirection_to_node(make_node_from_operand(make_constant_operand(constant))));
}

an_operand operand_for_symbol(a_symbol* symbol) {
  // A naming class that is already set is kept; otherwise it is worked out from the symbol and the
  // current name. It must be in place before the calls below.
  const a_scoped_value naming(naming_class,
                              naming_class ? naming_class : class_naming(symbol, locator_for_curr_id));
  // Functions leave before ref_entry is called, so no entry is made for them here;
  // make_function_operand gets the symbol and the position instead.
  if (symbol->is_function()) return operand_for_function(symbol);
  a_ref_entry* reference = ref_entry(symbol, pos_curr_token);
  switch (symbol->kind) {
    case sk_variable:
      return operand_for_variable(symbol->variable, reference);
    case sk_constant:
      // A member that is only a name for its value doesn't have it yet.
      if (!symbol->constant) return error_at_curr_token(ec_constant_value_not_known);
      return operand_for_constant(*symbol->constant);
    case sk_parameter:
      return operand_for_parameter(symbol);
    case sk_field:
      return operand_for_shared_variable(symbol);
    case sk_pack:
      pos_diagnostic(ec_pack_not_expanded, pos_curr_token, symbol->name());
      return make_error_operand();
    case sk_type:
    case sk_struct:
    case sk_union:
    case sk_enum:
      return error_at_curr_token(ec_type_identifier_not_allowed);
    case sk_class_template:
      pos_diagnostic(ec_missing_template_arg_list, pos_curr_token, symbol);
      return make_error_operand();
    case sk_namespace:
      return error_at_curr_token(ec_namespace_name_not_allowed);
    case sk_named_address_space:
      return error_at_curr_token(ec_named_address_space_not_allowed);
    default:
      return make_error_operand();  // an undeclared name that has had its message
  }
}

// A default argument is scanned again with each call, where the locals beside the function are out of reach.
static bool names_hidden_local(const a_symbol_header* name) {
  // In `void f() { int n; void g(int = n); }` the `n` is such a local. Variables at file scope and
  // those with static storage remain in reach.
  const a_symbol* symbol = name->current_symbols[ns_ordinary];
  return expr_stack->in_default_argument && symbol && symbol->kind == sk_variable &&
         symbol->scope_number != file_scope_number && !has_static_storage(symbol->variable);
}

void report_undefined_name(a_symbol* symbol) {
  // In C++ a name already marked as unknown is neither entered nor reported again, so `x + x`
  // gives one message.
  if (is_cplusplus() && is_unknown_name(symbol->header)) return;
  enter_undefined_symbol(symbol);
  pos_diagnostic(ec_undefined_identifier, symbol->position, symbol->name());
}

namespace {

// A name that is called declares a function; any other is reported once.
a_symbol* declare_undefined_name(a_locator& locator) {
  // Enabling an extension may declare the name, so the lookup is repeated, and what it finds is
  // used without a message.
  if (enable_extensions_for_undeclared(locator.header->text()) && normal_id_lookup(locator))
    return locator.symbol;
  // The symbol is made before any report, so that the caller gets one on each path and can go on
  // without a test for null.
  a_symbol* symbol = make_symbol(sk_undefined, locator);
  // Such a name does exist, so it gets a message of its own and isn't entered as undefined.
  if (names_hidden_local(locator.header)) {
    pos_diagnostic(ec_ref_to_nested_function_var, locator.position);
    return symbol;
  }
  // In C, `f(1)` declares `f` implicitly. Where a constant is needed a call would be of no use, so
  // the name is reported as undefined instead.
  if (next_token() == tok_lparen && !is_cplusplus() && !expr_stack->needs_constant()) {
    decl_default_function(symbol);
    // The function is declared in both cases; strictness changes just the message.
    const bool is_strict = settings.c99_mode && settings.strict_ansi_mode;
    pos_diagnostic(is_strict ? ec_undefined_identifier : ec_implicit_func_decl, locator.position,
                   symbol->name());
  } else {
    report_undefined_name(symbol);
  }
  return symbol;
}

// The arguments may still bring in a function.
an_operand operand_for_undefined_function(a_locator& locator) {
  // Nothing is reported here. The symbol stays undefined, and the function operand carries it to
  // the call, where the arguments are known.
  if (enable_extensions_for_undeclared(locator.header->text()) && normal_id_lookup(locator))
    return operand_for_symbol(locator.symbol);
  return make_function_operand(make_symbol(sk_undefined, locator), locator.position);
}

an_operand operand_for_called_name(a_locator& locator) {
  an_operand function =
      locator.symbol ? operand_for_symbol(locator.symbol) : operand_for_undefined_function(locator);
  // The mark is for functions. An operand of another state that happens to stand before a "(",
  // such as one in error, doesn't get it.
  function.is_unqualified_name = function.state == os_function;
  return function;
}

// `operator=`, where the class has only what the compiler makes.
a_symbol* find_generated_assignments(const a_locator& locator) {
  if (!locator.qualified) return nullptr;
  // Outside a member function there may be no `this`, which is no error here; the search then gets
  // a null class.
  const std::optional<an_operand> self = value_of_this(/*is_needed=*/false);
  return generated_assignments_named(locator, self ? type_pointed_to(self->type) : nullptr);
}

// `operator T()` of the class itself or, with a qualifier, of a base.
a_symbol* find_conversion_instance(const a_locator& locator) {
  if (!locator.qualified || locator.qualified->special_kind != sfk_conversion) return nullptr;
  const std::optional<an_operand> self = value_of_this(/*is_needed=*/false);
  // A class named in the qualifier takes precedence over that of `*this`. Even so, without a
  // `this` the answer is null.
  const a_type* named = locator.qualified->class_type;
  return self ? instance_for_conversion_name(locator,
                                             f_skip_typerefs(named ? named : type_pointed_to(self->type)))
              : nullptr;
}

// A name may have a qualifier, and may be that of a member of `*this`.
an_operand scan_cplusplus_identifier() {
  // Saved before scan_qualified_name, which may move past the colons.
  const bool starts_with_colons = curr_token == tok_colon_colon;
  if (!scan_qualified_name()) {
    // If the `::` is still current, nothing was taken. It is taken here, as a caller would
    // otherwise meet the same token again. In the other case the current token is left alone.
    return starts_with_colons && curr_token == tok_colon_colon
               ? take_token_as(error_at_curr_token(ec_exp_identifier))
               : make_error_operand();  // the qualifier has had its message
  }
  // This has to come before the lookup: in `T(1)` the name is a type, which operand_for_symbol
  // would reject.
  if (is_functional_cast_start()) return scan_functional_cast();
  // This is a copy with its symbol cleared, so a symbol found in it later comes from the lookups
  // below and not from an earlier one.
  a_locator locator = locator_for_curr_id;
  locator.symbol = nullptr;
  // The order matters: assignments that the compiler makes, then the normal lookup, then
  // conversion templates. Each step runs if the ones before it found nothing.
  a_symbol* symbol = find_generated_assignments(locator);
  if (!symbol) symbol = normal_id_lookup(locator);
  if (!symbol) symbol = find_conversion_instance(locator);
  if (locator.error_name) return take_token_as(make_error_operand());
  const bool is_class_member =
      symbol && symbol->member_of && symbol->member_of->kind == sck_class_struct_union;
  // A symbol of kind sk_variable leaves here even if a "(" follows or it belongs to a class, so
  // the branches below deal with other kinds.
  if (symbol && symbol->kind == sk_variable) return take_token_as(operand_for_local_variable(symbol));
  // The symbol may be null here, as in `f(x)` where the class of `x` brings in `f`. Qualified
  // names and class members are kept out, since their lookup is already settled.
  if (next_token() == tok_lparen && !is_qualified(locator) && !is_class_member)
    return take_token_as(operand_for_called_name(locator));
  // A qualified name is reported against its qualifier and doesn't get as far as
  // declare_undefined_name.
  if (!symbol && is_qualified(locator)) {
    report_missing_name(locator);
    return take_token_as(make_error_operand());
  }
  // From here on the symbol isn't null. is_class_member was set while it still was, so a name
  // declared here goes to operand_for_symbol.
  if (!symbol) symbol = declare_undefined_name(locator);
  return take_token_as(is_class_member ? make_implicit_member_operand(symbol, locator)
                                       : operand_for_symbol(symbol));
}

}  // namespace

// A template may take the number that other operators make of a float.
static bool literal_is_allowed() {
  const bool is_float = curr_token == tok_float_constant || curr_token == tok_imaginary_unit ||
                        curr_token == tok_nan || curr_token == tok_infinity;
  // This test stands first because the rules below would let through literals that the
  // preprocessor has no use for, such as strings.
  if (expr_stack->kind == ek_pp) return curr_token == tok_int_constant || curr_token == tok_char_constant;
  if (!expr_stack->is_constant_expression()) return true;
  // What is left after this line are constant expressions that may have strings. Of those, a
  // template argument refuses floating literals outside the g++ and Microsoft modes, which matches
  // check_operand_of_template_argument.
  if (expr_stack->kind == ek_integral_constant) return !is_float && curr_token != tok_string_literal;
  return !is_float || expr_stack->kind != ek_template_argument || settings.gpp_mode ||
         settings.microsoft_mode;
}

an_operand scan_literal() {
  // The rejected literal is taken as well, so that scanning goes on behind it.
  if (!literal_is_allowed()) return take_token_as(error_at_curr_token(expr_not_integral_or_any_enum_code()));
  if (expr_stack->kind == ek_pp) {
    // The token stands in for an identifier that isn't defined. In `#if 0 && X` the `X` isn't
    // evaluated, so nothing is said about it.
    if (undefined_id_for_curr_token && expr_stack->evaluated)
      pos_diagnostic(ec_undefined_preproc_id, pos_curr_token, undefined_id_for_curr_token->text());
  }
  // This is asked while the string is still current, since scan_function_name starts at that
  // token.
  if (curr_token == tok_string_literal && joins_function_name()) return scan_function_name();
  return take_token_as(operand_for_literal());
}

an_operand scan_identifier() {
  if (is_cplusplus()) return scan_cplusplus_identifier();
  // C has neither qualifiers nor implicit members, so one lookup is enough. A name that isn't
  // found gets a symbol from declare_undefined_name, so operand_for_symbol isn't handed a null.
  a_locator locator = locator_for_curr_id;
  locator.symbol = nullptr;
  a_symbol* symbol = normal_id_lookup(locator);
  return take_token_as(operand_for_symbol(symbol ? symbol : declare_undefined_name(locator)));
}

// && identifier
an_operand scan_address_of_label_operator() {
  const a_source_position start = pos_curr_token;
  // Starts out as an error, so that the paths that find no label can return it as it is.
  an_operand result = make_error_operand();
  if (next_token() != tok_identifier) {
    // Places the syntax error at the `&&` and not at the token behind it.
    error_position = start;
    syntax_error(ec_exp_primary_expr);
    return result;
  }
  // The answer is kept but not acted on until the end. The label is scanned even when its address
  // isn't allowed, so the tokens are taken and the label is still seen as used.
  const bool is_allowed = check_object_is_allowed(start);
  if (is_allowed && settings.report_gnu_extensions) pos_diagnostic(ec_nonstd_address_of_label, start);
  get_token();
  // Saved while the identifier is current, because both branches below move past it.
  const a_source_position end = end_pos_curr_token;
  // Labels belong to a function, so outside one there is nothing to refer to.
  if (innermost_function_scope && expr_stack->kind != ek_pp) {
    a_constant address;
    set_label_address_constant(scan_label(false, false), address);
    result = make_constant_operand(address);
  } else {
    // Called to report the error and take the identifier. The operand it returns is dropped,
    // because `result` is an error already.
    take_token_as(error_at_curr_token(ec_nonlocal_label_reference));
  }
  if (!is_allowed) conv_to_error_operand(result);
  // For `&&done` the range runs from the first `&` to the end of `done`.
  set_operand_positions(result, start, end);
  return result;
}

}  // namespace fe
