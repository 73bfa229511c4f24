// Enters symbols into their scopes and name chains, and takes them out again.
//
// A name chain is ordered by scope, the innermost first. Scope numbers grow with the depth, so the chain is
// ordered by them too, and a symbol finds its place without a look at the scope stack.
#include "frontend/symbols/symbol_table.h"

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/opencl/environment.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/redeclarations.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_symbol*& name_chain_of(const a_symbol* symbol) {
  return symbol->header->current_symbols[name_space_for_symbol_kind(symbol->kind)];
}

// The pointer that leads to the symbol in its name chain, or the null at the chain's end.
a_symbol*& link_to(const a_symbol* symbol) {
  a_symbol** link = &name_chain_of(symbol);
  while (*link && *link != symbol) link = &(*link)->next_in_name_chain;
  return *link;
}

// The two pointers that lead to a symbol in its scope's list.
a_symbol*& forward_link(a_scope_stack_entry& scope, const a_symbol* symbol) {
  return symbol->prev_in_scope ? symbol->prev_in_scope->next_in_scope : scope.symbols;
}
a_symbol*& backward_link(a_scope_stack_entry& scope, const a_symbol* symbol) {
  return symbol->next_in_scope ? symbol->next_in_scope->prev_in_scope : scope.last_symbol;
}

// The predeclared ones have no position.
void link_symbol_into_scope(a_symbol* symbol, a_scope_stack_entry& scope) {
  if (symbol->position.seq != 0) symbol->translation_unit = scope.translation_unit;
  symbol->prev_in_scope = scope.last_symbol;
  symbol->next_in_scope = nullptr;
  forward_link(scope, symbol) = backward_link(scope, symbol) = symbol;
}

// In old C a function's parameters are declared around its body.
bool hides_old_parameter(const a_symbol* symbol, const a_symbol* older) {
  const bool is_old = settings.C_dialect == C_dialect_pcc || settings.cfront_2_1_mode ||
                      (settings.gcc_mode && settings.gnu_version <= 30399);
  const auto is_parameter = [](const a_symbol* variable) {
    return variable->kind == sk_variable && variable->variable && variable->variable->is_parameter;
  };
  return is_old && is_parameter(older) && !is_parameter(symbol);
}

bool is_local_variable(const a_symbol* symbol) {
  return symbol->kind == sk_variable && symbol->variable &&
         symbol->variable->source_corresp.is_local_to_function;
}

// Where the variable of a loop is known behind it, Microsoft's later compilers let others take its name. It
// has a second symbol there.
bool takes_name_of_loop(const a_symbol* symbol, const a_symbol* older) {
  return has_microsoft_of(1300) && symbol->kind == sk_variable && is_known_behind_loop(older);
}

void warn_of_name_of_loop(const a_symbol* symbol, const a_symbol* older) {
  if (!settings.use_nonstandard_for_init_scope) return;
  a_diagnostic message(ec_declaration_hides_for_init, symbol->position);
  message.add_diag_info(ec_for_init_hidden_declaration, {older->position});
  message.issue();
}

bool hides_field_of_anonymous_member(const a_symbol* symbol, const a_symbol* older, bool quiet) {
  const bool is_allowed = settings.gcc_mode || (is_cplusplus() && settings.microsoft_bugs);
  return is_allowed && symbol->kind == sk_field && older->kind == sk_field &&
         (older->anonymous_parent || quiet);
}

// A class may be called as a builtin function, and so may a template of classes, which hides that.
bool has_only_builtins(const a_symbol* functions) {
  return functions->is_function() &&
         !find_overload(const_cast<a_symbol*>(functions), [](const a_symbol* function) {
           return function->kind != sk_routine || function->routine->builtin_function_kind == bfk_none;
         });
}

// Of two symbols with one name, in one scope and name space.
void check_redeclaration(a_symbol* symbol, const a_symbol* older, bool quiet) {
  if (hides_field_of_anonymous_member(symbol, older, quiet)) {
    if (!symbol->invisible) pos_diagnostic(ec_hidden_anonymous_union_field, symbol->position, older);
    symbol->invisible = true;
  } else if (quiet || (symbol->kind == sk_class_template && has_only_builtins(older))) {
    return;
  } else if (takes_name_of_loop(symbol, older)) {
    warn_of_name_of_loop(symbol, older);
  } else if (hides_old_parameter(symbol, older)) {
    pos_diagnostic(ec_decl_hides_function_parameter, symbol->position, symbol->name());
  } else if (symbol->kind == sk_type && older->kind == sk_type) {
    pos_diagnostic(ec_bad_type_name_redeclaration, symbol->position, older);
  } else {
    pos_diagnostic(ec_id_already_declared, symbol->position, symbol->name());
  }
}

// In C++ a tag is an ordinary name as well, and shares it only with functions and objects.
void check_tag_against_name(const a_symbol* symbol, const a_symbol* older) {
  const a_symbol* tag = symbol->is_tag() ? symbol : older;
  const a_symbol* other = symbol->is_tag() ? older : symbol;
  if (other->kind == sk_projection && other->projected)
    other = other->projected;  // unless it is just being made
  const bool is_old_gnu = settings.gpp_mode && settings.gnu_version < 40300;
  if (other->kind == sk_type) {
    const bool is_same = other->is_injected_class_name || is_error_type(other->type) ||
                         (tag->type && f_identical_types(tag->type, other->type));
    if (!is_same) pos_diagnostic(ec_bad_type_name_redeclaration, symbol->position, older);
  } else if (other->kind == sk_class_template || (other->kind == sk_namespace && !is_old_gnu) ||
             (other->kind == sk_function_template && settings.strict_ansi_mode)) {
    pos_diagnostic(ec_id_already_declared, symbol->position, symbol->name());
  }
}

// The symbol of the same scope and name in the other one of the two name spaces that C++ takes for one.
const a_symbol* namesake_in_other_space(const a_symbol* symbol, const a_scope_stack_entry& scope) {
  if (!is_cplusplus() || scope.instance) return nullptr;
  if (!symbol->is_tag() && name_space_for_symbol_kind(symbol->kind) != ns_ordinary) return nullptr;
  if (has_members(scope.kind)) return find_in_member_table(scope.il_scope, symbol->header, !symbol->is_tag());
  a_symbol* other = symbol->header->current_symbols[symbol->is_tag() ? ns_ordinary : ns_tag];
  while (other && other->scope_number > scope.number) other = other->next_in_name_chain;
  other = known_to_translation_unit(other);
  return other && other->scope_number == scope.number ? other : nullptr;
}

void link_symbol_into_name_chain(a_symbol* symbol, bool quiet) {
  a_symbol** link = &name_chain_of(symbol);
  while (*link && (*link)->scope_number > symbol->scope_number) link = &(*link)->next_in_name_chain;

  const a_symbol* older = known_to_translation_unit(*link);
  while (older && older->kind == sk_undefined) older = known_to_translation_unit(older->next_in_name_chain);
  if (older && older->scope_number == symbol->scope_number) {
    check_redeclaration(symbol, older, quiet);
    if (symbol->invisible) link = &(*link)->next_in_name_chain;
  } else if (older && symbol->kind == sk_variable && is_local_variable(older)) {
    pos_diagnostic(ec_local_variable_hidden, symbol->position, older);
  }
  symbol->next_in_name_chain = *link;
  *link = symbol;
}

bool is_only_member(const a_symbol* symbol) { return is_cplusplus() && symbol->member_of; }

// The scope whose list has the symbol. The entities of namespaces are judged with those of the file scope, as
// a namespace may be opened again until the source ends.
a_scope_stack_entry& listing_scope(const a_symbol* symbol) {
  const bool is_in_namespace = is_only_member(symbol) && symbol->member_of->kind == sck_namespace;
  return scope_stack[is_in_namespace ? file_scope_depth : scope_depth_of_symbol(symbol)];
}

void add_member(a_symbol* symbol, const a_scope_stack_entry& scope, bool quiet) {
  symbol->member_of = scope.il_scope;
  symbol->access = scope.access;
  if (scope.kind == sck_namespace) symbol->scope_number = file_scope_number;
  if (symbol->outside_name_chains) return;
  link_symbol_into_scope(symbol, listing_scope(symbol));
  if (is_unnamed_symbol(symbol)) return;
  const a_symbol* older = find_in_member_table(scope.il_scope, symbol->header, symbol->is_tag());
  if (older && older->kind != sk_undefined) check_redeclaration(symbol, older, quiet);
  if (!symbol->invisible) add_to_member_table(symbol);
}

// A class keeps its name to itself: only fields may have it, too. Functions of that name are constructors.
void check_for_name_of_class(const a_symbol* symbol, const a_scope_stack_entry& scope) {
  const a_symbol* name = scope.type ? scope.type->source_corresp.symbol : nullptr;
  const bool may_clash = symbol->is_tag() || symbol->kind == sk_variable || symbol->kind == sk_constant ||
                         (symbol->kind == sk_type && !symbol->is_injected_class_name);
  if (!name || !may_clash || symbol->header != name->header || is_unnamed_symbol(symbol)) return;
  const bool means_class = symbol->kind == sk_type && f_skip_typerefs(symbol->type) == scope.type;
  pos_diagnostic(means_class && !settings.strict_ansi_mode ? es_warning : es_error,
                 ec_class_and_member_name_conflict, symbol->position);
}

void push_on_name_chain(a_symbol* symbol) {
  symbol->next_in_name_chain = std::exchange(name_chain_of(symbol), symbol);
}

void add_to_overload_set(a_symbol* member, a_symbol* set) {
  member->next_in_name_chain = std::exchange(set->overloads, member);
  member->scope_number = set->scope_number;
  member->member_of = set->member_of;
  member->in_overload_set = true;
}

// The set takes the routine's place in the name chain and in the scope.
a_symbol* make_overload_set(a_symbol* routine) {
  a_symbol* set = alloc_symbol(sk_overloaded_function, routine->header, routine->position);
  set->scope_number = routine->scope_number;
  set->translation_unit = routine->translation_unit;
  set->decl_seq_number = routine->decl_seq_number;
  set->translation_unit = routine->translation_unit;
  set->member_of = routine->member_of;
  if (is_only_member(routine)) {
    replace_in_member_table(routine, set);
  } else {
    set->next_in_name_chain = routine->next_in_name_chain;
    link_to(routine) = set;
  }

  a_scope_stack_entry& scope = listing_scope(routine);
  set->prev_in_scope = std::exchange(routine->prev_in_scope, nullptr);
  set->next_in_scope = std::exchange(routine->next_in_scope, nullptr);
  forward_link(scope, set) = backward_link(scope, set) = set;

  add_to_overload_set(routine, set);
  return set;
}

}  // namespace

void add_symbol_to_symbol_table(a_symbol* symbol, int scope_depth, bool quiet) {
  if (scope_depth == no_scope_depth) {
    symbol->scope_number = no_scope_number;
    if (!symbol->outside_name_chains) push_on_name_chain(symbol);
    return;
  }
  a_scope_stack_entry& scope = scope_stack[scope_depth];
  symbol->scope_number = scope.number;
  if (is_cplusplus() && !quiet && !symbol->outside_name_chains && scope_depth != file_scope_depth)
    check_names_declared_around(symbol, scope);
  if (!quiet && !symbol->outside_name_chains && !is_unnamed_symbol(symbol)) {
    if (const a_symbol* other = namesake_in_other_space(symbol, scope)) check_tag_against_name(symbol, other);
  }
  if (is_cplusplus() && scope.kind == sck_class_struct_union && !scope.instance && !quiet)
    check_for_name_of_class(symbol, scope);
  if (is_cplusplus() && has_members(scope.kind)) return add_member(symbol, scope, quiet);
  if (symbol->kind == sk_field) symbol->member_of = scope.il_scope;
  if (symbol->outside_name_chains) return;

  if (scope_depth == file_scope_depth && name_space_for_symbol_kind(symbol->kind) == ns_ordinary)
    declare_pending_builtins(symbol->header);
  link_symbol_into_scope(symbol, scope);
  if (is_unnamed_symbol(symbol)) return;
  link_symbol_into_name_chain(symbol, quiet);
  if (symbol->kind == sk_field && !symbol->invisible) add_to_member_table(symbol);
}

a_symbol* enter_symbol(a_symbol_kind kind, a_locator& locator, int scope_depth, bool quiet) {
  a_symbol* symbol = make_symbol(kind, locator);
  add_symbol_to_symbol_table(symbol, scope_depth, quiet);
  return symbol;
}

a_symbol* full_enter_symbol(std::string_view name, a_symbol_kind kind, int scope_depth) {
  a_locator locator = make_locator(name);
  return enter_symbol(kind, locator, scope_depth);
}

a_symbol* enter_copy_of_symbol(const a_symbol* symbol, int scope_depth, bool quiet) {
  auto* copy = alloc_record<a_symbol>(*symbol);
  copy->next_in_name_chain = copy->next_in_scope = copy->prev_in_scope = nullptr;
  copy->member_of = nullptr;  // a block forgets it at its end; another scope makes it its own member
  add_symbol_to_symbol_table(copy, scope_depth, quiet);
  return copy;
}

a_symbol* enter_typedef_symbol(a_type* type, a_locator& locator, int scope_depth, bool quiet) {
  if (scope_stack[scope_depth].kind == sck_func_prototype && !locator.error_name && !is_error_type(type))
    pos_diagnostic(ec_decl_in_prototype_scope, locator.position);
  a_symbol* symbol = make_symbol(sk_type, locator);
  symbol->type = type;
  add_symbol_to_symbol_table(symbol, scope_depth, quiet);
  return symbol;
}

a_symbol* enter_keyword(int token, std::string_view text) {
  a_symbol* symbol = full_enter_symbol(text, sk_keyword, no_scope_depth);
  symbol->keyword = static_cast<uint16_t>(token);
  return symbol;
}

a_symbol* enter_extern_symbol(a_symbol_kind kind, const a_locator& locator) {
  a_locator name = locator;
  a_symbol* symbol = make_symbol(kind, name);
  symbol->scope_number = file_scope_number;
  if (!symbol->outside_name_chains) {
    push_on_name_chain(symbol);
    link_symbol_into_scope(symbol, scope_stack[file_scope_depth]);
  }
  return symbol;
}

void enter_undefined_symbol(a_symbol* symbol) {
  add_symbol_to_symbol_table(symbol, decl_scope_level, /*quiet=*/true);
}

void reactivate_prototype_scope_symbols(a_symbol* first) {
  while (a_symbol* symbol = first) {
    first = symbol->next_in_scope;
    add_symbol_to_symbol_table(symbol, depth_scope_stack, /*quiet=*/true);
  }
}

// A secondary source must leave the predeclared functions as they are.
static bool belongs_to_all_units(const a_symbol* functions, const a_locator& locator) {
  return curr_translation_unit && !functions->translation_unit && !functions->member_of &&
         locator.position.seq != 0 && scope_depth_of_symbol(functions) == file_scope_depth;
}

a_symbol* enter_overloaded_symbol(a_locator& locator, a_symbol* earlier, a_symbol_kind kind) {
  if (belongs_to_all_units(earlier, locator)) {
    earlier = make_joint_overload_set({earlier});
    earlier->position = locator.position;
    add_symbol_to_symbol_table(earlier, file_scope_depth, /*quiet=*/true);
  }
  a_symbol* set = earlier->kind == sk_overloaded_function ? earlier : make_overload_set(earlier);
  a_symbol* member = make_symbol(kind, locator);
  member->access = decl_scope().access;
  add_to_overload_set(member, set);
  return member;
}

a_symbol* make_joint_overload_set(const std::vector<a_symbol*>& functions) {
  const a_symbol* first = functions.front();
  a_symbol* set = alloc_symbol(sk_overloaded_function, first->header, first->position);
  for (a_symbol* found : functions)
    for_each_overload(found, [=](a_symbol* member) {
      a_symbol* projection = alloc_symbol(sk_projection, member->header, member->position);
      projection->projected = skip_projection(member);
      add_to_overload_set(projection, set);
    });
  return set;
}

void remove_from_overload_set(a_symbol* member, a_symbol* set) {
  a_symbol** link = &set->overloads;
  while (*link != member) link = &(*link)->next_in_name_chain;
  *link = std::exchange(member->next_in_name_chain, nullptr);
}

void unlink_symbol_from_symbol_table(a_symbol* symbol) {
  if (is_only_member(symbol)) return;
  if (a_symbol*& link = link_to(symbol)) link = std::exchange(symbol->next_in_name_chain, nullptr);
}

void remove_symbol(a_symbol* symbol) {
  if (symbol->outside_name_chains) return;
  if (is_only_member(symbol)) symbol->invisible = true;
  unlink_symbol_from_symbol_table(symbol);
  if (symbol->scope_number == no_scope_number) return;

  a_scope_stack_entry& scope = listing_scope(symbol);
  forward_link(scope, symbol) = symbol->next_in_scope;
  backward_link(scope, symbol) = symbol->prev_in_scope;
  symbol->next_in_scope = symbol->prev_in_scope = nullptr;
}

}  // namespace fe
