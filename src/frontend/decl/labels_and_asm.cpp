// Declares labels and scans inline assembly, for the statement scanner.
#include "frontend/decl/parse_state.h"
#include "frontend/expr/extasm.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// The label joins the list of the innermost function whichever scope its symbol goes to. The
// symbol of an ordinary label is entered at the function's own depth, so a `goto` in one block and
// the label in another meet in the same symbol; a locally declared one stays in its block.
a_symbol* declare_label(a_locator& locator, bool is_local) {
  a_symbol* symbol =
      enter_symbol(sk_label, locator, is_local ? decl_scope_level : depth_innermost_function_scope);
  a_label* label = alloc_label();
  label->locally_declared = is_local;
  symbol->label = label;
  set_source_corresp(label->source_corresp, symbol);
  add_to_labels_list(label, innermost_function_scope);
  return symbol;
}

// Tells whether `volatile` is among them.
bool scan_asm_qualifiers() {
  // Collecting moves past the qualifiers, so the place of the first one is kept for the messages.
  const a_source_position position = pos_curr_token;
  const a_type_qualifier_set qualifiers = collect_type_qualifiers();
  if (qualifiers & ~(TQ_CONST | TQ_VOLATILE)) pos_diagnostic(ec_invalid_asm_qualifiers, position);
  if (qualifiers & TQ_CONST) pos_diagnostic(ec_const_ignored, position);
  const bool is_volatile = qualifiers & TQ_VOLATILE;
  if (is_volatile && settings.report_gnu_extensions)
    pos_diagnostic(ec_volatile_asm_is_gnu_extension, position);
  return is_volatile;
}

a_constant* scan_asm_string() {
  // Nothing is consumed when the string is missing, so the caller still sees the token that stands
  // there. The error constant keeps `asm_string` from being null.
  if (!required_token_no_advance(tok_string_literal, ec_exp_asm_string)) return alloc_error_constant();
  a_constant* text = alloc_unshared_constant(const_for_curr_token);
  get_token();
  return text;
}

}  // namespace

// A use may come before the definition: the first mention of a name declares the label, and later
// ones find its symbol. A label comes back even after an error.
a_label* scan_label(bool is_definition, bool is_local_declaration) {
  if (curr_token != tok_identifier) {
    a_locator locator = make_error_locator();
    syntax_error(ec_exp_identifier);
    return declare_label(locator, is_local_declaration)->label;
  }
  a_locator locator = locator_for_curr_id;
  locator.symbol = nullptr;
  a_symbol* symbol = find_label_symbol(locator.header);
  if (symbol && is_local_declaration) {
    // A local declaration hides a label of the same name from an outer scope, so that symbol is
    // dropped and a new one made. In the same scope it is a duplicate, which is reported, and the
    // earlier label is used on.
    if (symbol->scope_number == decl_scope().number) {
      diagnostic(ec_already_defined, symbol);
    } else {
      symbol = nullptr;
    }
  }
  if (!symbol) symbol = declare_label(locator, is_local_declaration);

  if (is_definition || is_local_declaration) {
    record_symbol_declaration(is_definition ? rk_declaration | rk_definition : rk_declaration, symbol,
                              locator.position);
  } else {
    record_symbol_reference(rk_reference, symbol, locator.position);
  }
  get_token();
  return symbol->label;
}

// asm [qualifiers] ( string [: operands and clobbers] ) ;
an_asm_entry* asm_declaration(bool in_function) {
  const a_stop_token semicolon(tok_semicolon);
  cannot_bind_to_curr_construct();
  an_asm_entry* entry = new_il<an_asm_entry>();
  entry->source_corresp.decl_position = pos_curr_token;
  if (settings.microsoft_mode && curr_token_text != "asm") {
    // The instructions came with the token, and need no semicolon.
    entry->asm_string = make_string_constant(curr_token_text);
    entry->is_volatile = true;
    get_token();
    loop_token(tok_semicolon);
    if (!in_function) add_to_asm_entries_list(entry, il_header.primary_scope);
    return entry;
  }
  get_token();
  const bool written_volatile = scan_asm_qualifiers();
  {
    const a_stop_token parenthesis(tok_rparen);
    required_token(tok_lparen, ec_exp_lparen);
    entry->asm_string = scan_asm_string();
    // An empty list of outputs, as in `asm("nop" :: "r"(x))`, begins with the single token `::`.
    // Outside of a function no operands are scanned, and a colon there fails the test for the
    // closing parenthesis.
    entry->gnu_asm_form = in_function && (curr_token == tok_colon || curr_token == tok_colon_colon);
    if (entry->gnu_asm_form) scan_asm_operands_and_clobbers(*entry);
    required_token(tok_rparen, ec_exp_rparen);
  }
  required_token(tok_semicolon, ec_exp_semicolon);
  // Without an output among its operands the statement matters only for its effects, so it counts
  // as volatile even if nobody wrote that. Looking at the first operand is enough, as outputs are
  // written before inputs.
  entry->is_volatile = written_volatile || !entry->operands || !entry->operands->is_output_operand;
  if (!in_function) add_to_asm_entries_list(entry, il_header.primary_scope);
  return entry;
}

}  // namespace fe
