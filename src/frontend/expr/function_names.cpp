// The operands that name the function around them. They are strings in __constant, so that printf takes them.
#include <cstring>

#include "frontend/classes/object_spaces.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/lex/scanner.h"
#include "frontend/mangle/mangle.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/signatures.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

bool is_function_name(a_token_kind token) {
  return token == tok_func_name || token == tok_function_name || token == tok_pretty_function_name ||
         token == tok_decorated_function_name;
}

// Elsewhere they are variables, which don't join the literals beside them.
bool is_literal(a_token_kind token) {
  // Up to and including 30399 in GNU C mode, and always in Microsoft mode, the names behave like
  // literals. `tok_func_name` never does, as the line below excludes it.
  const bool are_literals = settings.microsoft_mode || (settings.gcc_mode && settings.gnu_version <= 30399);
  return token == tok_string_literal || (are_literals && is_function_name(token) && token != tok_func_name);
}

std::string name_with_arguments(const a_source_correspondence& entity) {
  // An entity without a symbol, or one that isn't an instance of a template, is written with its
  // bare name.
  const a_template_instance* instance = entity.symbol ? instance_with_symbol(*entity.symbol) : nullptr;
  return form_name(entity) + (instance ? form_template_arguments(instance->arguments) : "");
}

// N::C<int>::f
std::string qualified_name(const a_routine& routine) {
  std::string name = form_name(routine.source_corresp);
  // Walks from the innermost scope outwards and puts each name in front: "f" becomes "C<int>::f"
  // and then "N::C<int>::f". Scopes of other kinds add nothing. The function's own template
  // arguments aren't included; `form_signature` deals with them.
  for (const a_scope* scope = routine.source_corresp.parent_scope; scope; scope = scope->parent) {
    if (scope->kind == sck_class_struct_union)
      name = name_with_arguments(scope->assoc_type->source_corresp) + "::" + name;
    else if (scope->kind == sck_namespace)
      name = form_name(scope->assoc_namespace->source_corresp) + "::" + name;
  }
  return name;
}

std::string form_bindings(const a_routine& routine) {
  const a_function_supplement* function = function_supplement(&routine);
  const a_template_instance* own = function ? function->instance : nullptr;
  std::string text;
  // The first instance opens the bracket and later ones follow a comma, as in " [with T = int, U =
  // char]". Without instances the text stays empty and no bracket is closed.
  for (const a_template_instance* instance : instances_behind(own, routine.source_corresp.parent_scope))
    text += (text.empty() ? " [with " : ", ") + form_bindings(*instance, " = ");
  return text.empty() ? text : text + ']';
}

std::string form_signature(const a_routine& routine) {
  const a_function_supplement* function = function_supplement(&routine);
  const a_special_function_kind kind = special_kind_of(&routine);
  std::string name = qualified_name(routine);
  // Microsoft's form has the arguments right behind the name, "f<int>", and so leaves out the
  // bindings that the last line appends in the other modes.
  if (settings.microsoft_mode && function && function->instance)
    name += form_template_arguments(function->instance->arguments);
  const bool returns_nothing = kind == sfk_constructor || kind == sfk_destructor || kind == sfk_conversion;
  // A constructor, destructor or conversion function is written without a return type, so only the
  // declarator is formed. It needs the function type itself, hence the skipping of typerefs.
  std::string text = returns_nothing ? name + form_function_declarator(f_skip_typerefs(routine.type))
                                     : form_declaration(routine.type, name);
  if (settings.gpp_mode && function && function->is_static_member) text = "static " + text;
  return settings.microsoft_mode ? text : text + form_bindings(routine);
}

std::string form_function_name(a_token_kind token) {
  // Outside a function the name is the empty text; `scan_function_name` lets this happen in GNU
  // modes and reports it in the others.
  if (!innermost_function_scope) return "";
  const a_routine& routine = *innermost_function_scope->routine;
  const char* simple_name = routine.source_corresp.name ? routine.source_corresp.name : "";
  switch (token) {
    case tok_pretty_function_name:
      return is_cplusplus() ? form_signature(routine) : simple_name;
    case tok_decorated_function_name:
      // In C, f becomes "_f"; in C++ it is the mangled name.
      return is_cplusplus() ? mangled_function_name(&routine) : '_' + std::string(simple_name);
    default: {
      // In C, and in C++ where neither condition holds, the result is the plain name without its
      // scopes.
      const bool is_qualified =
          is_cplusplus() && (settings.microsoft_mode || (settings.cpp11_mode && token == tok_func_name));
      return is_qualified ? qualified_name(routine) : simple_name;
    }
  }
}

a_constant make_string(std::string_view text, a_character_kind kind) {
  const size_t width = kind == chk_char ? 1 : size_of_integer_kind(targ_wchar_t_int_kind);
  std::string bytes;
  // Each character is widened with zero bytes behind it, the little-endian layout. With a width of
  // 4, "ab" takes 8 bytes and the terminator below another 4.
  for (const char character : text) bytes.append(1, character).append(width - 1, '\0');
  bytes.append(width, '\0');
  a_constant string;
  clear_constant(string, ck_string);
  // The type counts characters and `length` counts bytes, both with the terminator: for a wide
  // "ab" that is 3 and 12.
  string.type = string_literal_type(kind, text.size() + 1);
  string.character_kind = kind;
  string.length = bytes.size();
  string.value = copy_string(bytes);
  return string;
}

// The text of the current literal, and of those behind it.
std::string take_literals() {
  std::string text;
  do {
    // The length includes the terminator, which is dropped so that the next piece joins directly.
    // Passing a length also keeps null characters inside a literal.
    text += curr_token == tok_string_literal
                ? std::string(const_for_curr_token.value, const_for_curr_token.length - 1)
                : form_function_name(curr_token);
    // Each text is taken before its token is passed, since the constant and the token kind
    // describe the current token only.
    get_token();
  } while (is_literal(curr_token));
  return text;
}

}  // namespace

// Looks one token ahead and takes nothing. `is_literal` also accepts string literals, so the first
// test is what limits the answer to function names.
bool joins_function_name() { return next_token() != tok_string_literal && is_literal(next_token()); }

an_operand scan_function_name() {
  const a_source_position start = pos_curr_token;
  const a_source_position end = end_pos_curr_token;
  // A string can't take part in an integral constant expression, so the name is refused here,
  // before any text is formed.
  if (expr_stack->kind == ek_integral_constant && expr_stack->is_constant_expression()) {
    pos_diagnostic(expr_not_integral_or_any_enum_code(), start);
    // The token is passed even after an error, so that the caller goes on behind the operand.
    get_token();
    return make_error_operand();
  }
  if (!innermost_function_scope && !is_gnu()) {
    pos_diagnostic(ec_id_can_only_appear_in_function, start, curr_token_text);
    get_token();
    return make_error_operand();
  }
  std::string text;
  // Where the names count as literals, neighbours are joined into one string; elsewhere the name
  // stands alone and exactly one token is taken.
  if (is_literal(curr_token)) {
    text = take_literals();
  } else {
    text = form_function_name(curr_token);
    get_token();
  }
  an_operand result = make_string_constant_operand(make_string(text, chk_char));
  set_operand_positions(result, start, end);
  return result;
}

// __LPREFIX ( string-literal )    is a wide literal.
an_operand scan_wide_prefix_operator() {
  const a_source_position start = pos_curr_token;
  an_operand result = make_error_operand();
  // Only remembered here and applied at the end, so the tokens of the operator are scanned in any
  // case and the parser stays in step.
  const bool is_allowed = check_address_is_allowed(start);
  get_token();
  required_token(tok_lparen, ec_exp_lparen);
  const a_stop_token parenthesis(tok_rparen);
  if (!is_literal(curr_token)) {
    syntax_error(ec_exp_string_literal);
  } else if (curr_token == tok_string_literal && const_for_curr_token.character_kind > chk_wchar_t) {
    pos_diagnostic(ec_lprefix_and_uliteral, pos_curr_token);
    get_token();
  } else if (curr_token == tok_string_literal && const_for_curr_token.character_kind == chk_wchar_t) {
    // A literal that is already wide is used as it is; widening it again would pad each of its
    // bytes.
    result = make_string_constant_operand(const_for_curr_token);
    get_token();
  } else {
    // What remains is a narrow literal or a function name, joined with its neighbours and then
    // widened as a whole.
    result = make_string_constant_operand(make_string(take_literals(), chk_wchar_t));
  }
  if (!is_allowed) conv_to_error_operand(result);
  set_operand_positions(result, start, close_parenthesis());
  return result;
}

}  // namespace fe
