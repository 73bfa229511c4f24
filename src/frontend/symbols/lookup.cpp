// Finds what a name stands for. The head of a name chain is the answer to most questions; a builtin is
// declared when it first would be.
#include "frontend/symbols/lookup.h"

#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/opencl/environment.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

template <class Search>
a_symbol* look_up_once(a_locator& locator, Search search) {
  if (locator.error_name) return nullptr;
  if (!locator.symbol) locator.symbol = search(locator.header);
  return locator.symbol;
}

a_symbol* find_in_scope(a_symbol_header* header, a_name_space name_space, a_scope_number scope) {
  if (scope == file_scope_number && name_space == ns_ordinary) declare_pending_builtins(header);
  a_symbol* symbol = header->current_symbols[name_space];
  while (symbol && symbol->scope_number > scope) symbol = symbol->next_in_name_chain;
  return symbol && symbol->scope_number == scope ? symbol : nullptr;
}

a_symbol* redeclare_out_of_scope_extern(const a_locator& locator) {
  const a_symbol* external = find_external_symbol(locator);
  if (!external || external->extern_descr->implicitly_declared) return nullptr;

  pos_diagnostic(ec_using_out_of_scope_declaration, locator.position, external);
  a_locator name = locator;
  a_symbol* symbol = decl_implicit_extern(name, external->extern_descr->type);
  source_corresp_entry_for_symbol(symbol)->referenced = true;
  return symbol;
}

bool declares_same_routine(const a_symbol* external, const a_type* routine_type) {
  const an_extern_symbol_descr& descr = *external->extern_descr;
  if (!routine_type_info(routine_type)->prototyped) return true;
  if (descr.routine && descr.routine == il_header.main_routine) return true;
  return is_function_type(descr.type) &&
         param_types_are_compatible(f_skip_typerefs(routine_type), f_skip_typerefs(descr.type));
}

}  // namespace

a_symbol* normal_id_lookup(a_locator& locator) {
  return look_up_once(locator, [&](a_symbol_header* header) {
    a_symbol* symbol = peek_id_lookup(header);
    if (symbol && symbol->scope_number != file_scope_number) return symbol;
    symbol = find_in_scope(header, ns_ordinary, file_scope_number);
    return symbol ? symbol : redeclare_out_of_scope_extern(locator);
  });
}

a_symbol* type_name_lookup(const a_symbol_header* header) {
  a_symbol* symbol = peek_id_lookup(header);
  return symbol && symbol->kind == sk_type ? symbol : nullptr;
}

a_symbol* curr_scope_id_lookup(a_locator& locator, a_name_space name_space) {
  return look_up_once(locator, [=](a_symbol_header* header) {
    return find_in_scope(header, name_space, decl_scope().number);
  });
}

a_symbol* file_scope_id_lookup(a_locator& locator) {
  return look_up_once(
      locator, [](a_symbol_header* header) { return find_in_scope(header, ns_ordinary, file_scope_number); });
}

a_symbol* curr_tag_symbol(a_locator& locator) {
  return look_up_once(locator, [](a_symbol_header* header) { return header->current_symbols[ns_tag]; });
}

a_symbol* class_qualified_id_lookup(a_locator& locator, a_type* class_type) {
  return look_up_once(locator, [=](a_symbol_header* header) {
    return find_in_member_table(f_skip_typerefs(class_type), header);
  });
}

// A member function of a local class doesn't see the labels around the class.
a_symbol* find_label_symbol(const a_symbol_header* header) {
  a_symbol* symbol = header->current_symbols[ns_label];
  if (!symbol || depth_innermost_function_scope == no_scope_depth) return symbol;
  return symbol->scope_number >= scope_stack[depth_innermost_function_scope].number ? symbol : nullptr;
}

a_symbol* find_external_symbol(const a_locator& locator, a_type* routine_type) {
  if (locator.error_name) return nullptr;
  declare_pending_builtins(locator.header);
  a_symbol* variable = nullptr;
  for (a_symbol* symbol = locator.header->current_symbols[ns_extern]; symbol;
       symbol = symbol->next_in_name_chain) {
    if (!routine_type) return symbol;
    if (symbol->kind == sk_extern_routine && declares_same_routine(symbol, routine_type)) return symbol;
    if (symbol->kind == sk_extern_variable && !variable) variable = symbol;
  }
  return variable;
}

}  // namespace fe
