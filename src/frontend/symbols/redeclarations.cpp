#include "frontend/symbols/redeclarations.h"

#include <algorithm>
#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

struct a_name_hidden_by_loop {
  const a_symbol* symbol;
  const a_symbol* loop_variable;
  a_scope_number scope;  // that of the loop statement
};

struct the_names_hidden_by_loops {
  std::vector<a_name_hidden_by_loop> list;
};

bool is_open(a_scope_number scope) {
  int depth = depth_scope_stack;
  while (depth > file_scope_depth && scope_stack[depth].number > scope) --depth;
  return scope_stack[depth].number == scope;
}

// Of the template that is being declared, no parameter can be hidden.
void check_template_parameter(const a_symbol* symbol, const a_scope_stack_entry& templ) {
  if (settings.microsoft_mode) return;
  bool is_innermost = true;
  for (int depth = depth_scope_stack; depth > templ.depth; --depth)
    is_innermost &= scope_stack[depth].kind != sck_template_declaration;
  const bool is_error = is_innermost || (settings.strict_ansi_mode && !settings.strict_errors_are_warnings);
  pos_diagnostic(is_error ? ec_redeclaration_of_template_param_name : ec_decl_hides_template_parameter,
                 symbol->position, symbol->name());
}

void check_name_of_statement(const a_symbol* symbol, const a_symbol* older, const a_scope_stack_entry& scope,
                             a_declared_part part) {
  const bool is_loop_body = scope.loop_body_depth == scope.depth;
  if (part == a_declared_part::condition) {
    pos_diagnostic(ec_redeclaration_of_condition_decl_name, symbol->position, symbol->name());
  } else if (part == a_declared_part::for_init) {
    if (is_loop_body && !settings.gpp_mode && !settings.use_nonstandard_for_init_scope)
      pos_diagnostic(ec_redeclaration_of_for_init_decl_name, symbol->position, symbol->name());
  } else if (part != a_declared_part::none && older->kind == sk_variable) {
    pos_diagnostic(settings.gpp_mode ? ec_decl_hides_catch_parameter : ec_id_already_declared,
                   symbol->position, symbol->name());
  }
}

bool is_handler_of_function(const a_scope_stack_entry& scope) {
  return scope.declares == a_declared_part::handler_of_function ||
         scope_stack[scope.depth - 1].declares == a_declared_part::handler_of_function;
}

}  // namespace

void check_names_declared_around(const a_symbol* symbol, const a_scope_stack_entry& scope) {
  if (scope.kind == sck_template_declaration || symbol->kind == sk_undefined || symbol->kind == sk_label)
    return;
  const a_scope_number hidden_below = innermost_scope().hides_locals_below;
  for (const a_symbol* older = symbol->header->current_symbols[ns_ordinary];
       older && older->scope_number > file_scope_number; older = older->next_in_name_chain) {
    if (older->scope_number >= scope.number) continue;
    const int depth = older->scope_number < hidden_below ? no_scope_depth : scope_depth_of_symbol(older);
    if (depth == no_scope_depth) return;
    const a_scope_stack_entry& outer = scope_stack[depth];
    if (outer.kind == sck_template_declaration) return check_template_parameter(symbol, outer);
    if (scope.kind != sck_block) continue;
    if (outer.kind == sck_function && older->kind == sk_variable && older->variable->is_parameter &&
        is_handler_of_function(scope))
      return pos_diagnostic(ec_handler_redeclares_parameter, symbol->position, symbol->name());
    // A loop's condition declares one name, the last of its head.
    const bool is_of_init = outer.declares == a_declared_part::condition && older != outer.last_symbol;
    if (depth + 1 == scope.depth)
      return check_name_of_statement(symbol, older, scope,
                                     is_of_init ? a_declared_part::for_init : outer.declares);
  }
}

void note_names_of_loop() {
  const a_scope_number scope = scope_stack[depth_scope_stack - 1].number;
  std::vector<a_name_hidden_by_loop>& list = run_state<the_names_hidden_by_loops>().list;
  for (const a_symbol* declared = innermost_scope().symbols; declared; declared = declared->next_in_scope) {
    if (declared->kind != sk_variable || is_unnamed_symbol(declared)) continue;
    const a_symbol* outer = declared->next_in_name_chain;
    if (!outer || outer->kind != sk_variable || outer->scope_number == scope) continue;
    list.push_back({outer, declared, scope});
    any_names_hidden_by_loops = true;
  }
}

void check_use_behind_loop(const a_symbol* symbol, a_source_position position) {
  std::vector<a_name_hidden_by_loop>& list = run_state<the_names_hidden_by_loops>().list;
  while (!list.empty() && !is_open(list.back().scope)) list.pop_back();
  any_names_hidden_by_loops = !list.empty();
  for (const a_name_hidden_by_loop& hidden : list)
    if (hidden.symbol == symbol && is_open(hidden.scope))
      return pos_diagnostic(ec_hidden_by_old_for_init, position, symbol, hidden.loop_variable);
}

bool is_known_behind_loop(const a_symbol* symbol) {
  return symbol->kind == sk_variable && symbol->variable &&
         symbol->variable->source_corresp.is_local_to_function &&
         symbol->variable->source_corresp.symbol != symbol;
}

}  // namespace fe
