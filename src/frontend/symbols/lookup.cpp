// Finds what a name stands for. The head of a name chain is the answer to most questions; a builtin is
// declared when it first would be.
#include "frontend/symbols/lookup.h"

#include "frontend/decl/declarations.h"
#include "frontend/decl/linkage.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/opencl/environment.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/qualified_names.h"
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

// C++ alone.

// The innermost of a name chain, without the locals of a function that an instantiation interrupts.
a_symbol* innermost_on_chain(const a_symbol_header* header, a_name_space name_space) {
  const a_scope_number hidden_below = innermost_scope().hides_locals_below;
  a_symbol* symbol = header->current_symbols[name_space];
  while (symbol && symbol->scope_number < hidden_below && symbol->scope_number != file_scope_number)
    symbol = symbol->next_in_name_chain;
  return symbol;
}

// The same for members of the scopes that are open, down to the scope of `local`.
a_symbol* innermost_member(const a_symbol_header* header, bool is_tag, const a_symbol* local) {
  const a_scope_number number_of_local = local ? local->scope_number : file_scope_number;
  for (int depth = innermost_scope().member_scope_depth; depth;
       depth = scope_stack[depth - 1].member_scope_depth) {
    if (scope_stack[depth].number <= number_of_local) break;
    if (a_symbol* member = find_member(scope_stack[depth].il_scope, header, is_tag)) return member;
  }
  return nullptr;
}

a_symbol* innermost_symbol(const a_symbol_header* header, a_name_space name_space) {
  a_symbol* local = innermost_on_chain(header, name_space);
  a_symbol* member = innermost_member(header, name_space == ns_tag, local);
  return member ? member : local;
}

a_symbol* qualified_id_lookup(const a_locator& locator) {
  const a_scope* scope = locator.qualified->scope;
  if (!scope) return nullptr;
  const auto find = [&](a_name_space name_space) {
    return scope->kind == sck_file ? find_in_scope(locator.header, name_space, file_scope_number)
                                   : find_member(scope, locator.header, name_space == ns_tag);
  };
  a_symbol* symbol = find(ns_ordinary);
  return symbol ? symbol : find(ns_tag);
}

a_symbol* as_type_name(a_symbol* symbol) {
  return symbol && (symbol->kind == sk_type || symbol->is_tag()) ? symbol : nullptr;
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

bool declares_same_entity(const a_symbol* external, const a_type* routine_type) {
  const an_extern_symbol_descr& descr = *external->extern_descr;
  if (external->member_of != innermost_namespace_scope() &&
      !(descr.has_c_linkage && in_c_linkage_specification))
    return false;
  if (!routine_type) return external->kind == sk_extern_variable;
  return external->kind == sk_extern_routine && is_function_type(descr.type) &&
         param_types_are_identical(routine_type, descr.type);
}

}  // namespace

// A tag is an ordinary name, too; in one scope the other name hides it.
a_symbol* innermost_ordinary_name(const a_symbol_header* header) {
  a_symbol* symbol = innermost_symbol(header, ns_ordinary);
  a_symbol* tag = innermost_symbol(header, ns_tag);
  if (!symbol || !tag) return symbol ? symbol : tag;
  return scope_depth_of_symbol(tag) > scope_depth_of_symbol(symbol) ? tag : symbol;
}

a_symbol* type_name_lookup(const a_locator& locator) {
  if (!locator.qualified->is_qualified()) return type_name_lookup(locator.header);
  return as_type_name(qualified_id_lookup(locator));
}

a_symbol* normal_id_lookup(a_locator& locator) {
  return look_up_once(locator, [&](a_symbol_header* header) {
    if (locator.qualified && locator.qualified->is_qualified()) return qualified_id_lookup(locator);
    a_symbol* symbol = peek_id_lookup(header);
    if (symbol && (symbol->scope_number != file_scope_number || symbol->member_of)) return symbol;
    symbol = find_in_scope(header, ns_ordinary, file_scope_number);
    if (!symbol && is_cplusplus()) return innermost_symbol(header, ns_tag);
    return symbol ? symbol : redeclare_out_of_scope_extern(locator);
  });
}

a_symbol* type_name_lookup(const a_symbol_header* header) { return as_type_name(peek_id_lookup(header)); }

a_symbol* curr_scope_id_lookup(a_locator& locator, a_name_space name_space) {
  return look_up_once(locator, [=](a_symbol_header* header) {
    const a_scope_stack_entry& scope = decl_scope();
    if (is_cplusplus() && has_members(scope.kind))
      return find_in_member_table(scope.il_scope, header, name_space == ns_tag);
    return find_in_scope(header, name_space, scope.number);
  });
}

a_symbol* file_scope_id_lookup(a_locator& locator) {
  return look_up_once(
      locator, [](a_symbol_header* header) { return find_in_scope(header, ns_ordinary, file_scope_number); });
}

a_symbol* curr_tag_symbol(a_locator& locator) {
  return look_up_once(locator, [](a_symbol_header* header) {
    return is_cplusplus() ? innermost_symbol(header, ns_tag) : header->current_symbols[ns_tag];
  });
}

a_symbol* find_member(const a_scope* scope, const a_symbol_header* header, bool is_tag) {
  return find_in_member_table(scope, header, is_tag);
}

a_symbol* class_qualified_id_lookup(a_locator& locator, a_type* class_type) {
  return look_up_once(locator, [=](a_symbol_header* header) {
    return find_member(f_skip_typerefs(class_type)->assoc_scope, header);
  });
}

// A member function of a local class doesn't see the labels around the class.
a_symbol* find_label_symbol(const a_symbol_header* header) {
  a_symbol* symbol = header->current_symbols[ns_label];
  if (!symbol || depth_innermost_function_scope == no_scope_depth) return symbol;
  return symbol->scope_number >= scope_stack[depth_innermost_function_scope].number ? symbol : nullptr;
}

a_symbol* find_external_symbol(const a_locator& locator, const a_type* routine_type) {
  if (locator.error_name) return nullptr;
  declare_pending_builtins(locator.header);
  a_symbol* symbol = locator.header->current_symbols[ns_extern];
  while (is_cplusplus() && symbol && !declares_same_entity(symbol, routine_type))
    symbol = symbol->next_in_name_chain;
  return symbol;
}

}  // namespace fe
