// Opens and closes scopes, and gives them their IL scopes.
#include "frontend/symbols/scope_stack.h"

#include <algorithm>

#include "frontend/decl/attributes.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/lower/lower.h"
#include "frontend/symbols/correspondence_checks.h"
#include "frontend/symbols/inline_definitions.h"
#include "frontend/symbols/scope_wrapup.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/scopes.h"

namespace fe {
namespace {

constexpr int first_capacity = 32;

thread_local a_scope_number next_scope_number = file_scope_number;

void grow_scope_stack() {
  const int capacity = std::max(first_capacity, 2 * scope_stack.capacity);
  auto** entries = alloc_array<a_scope_stack_entry*>(capacity);
  std::copy_n(scope_stack.entries, scope_stack.capacity, entries);
  for (int depth = scope_stack.capacity; depth < capacity; ++depth)
    entries[depth] = alloc_record<a_scope_stack_entry>();
  scope_stack = {entries, capacity};
}

// What a struct of C declares besides its fields belongs to the scope around it. The parameters of a template
// are entered by its depth.
bool receives_declarations(a_scope_kind kind) {
  return kind == sck_class_struct_union
             ? is_cplusplus()
             : kind != sck_pragma && kind != sck_template_declaration && kind != sck_instantiation;
}

a_scope_stack_entry& push_entry(a_scope_kind kind) {
  if (++depth_scope_stack == scope_stack.capacity) grow_scope_stack();
  a_scope_stack_entry& entry = innermost_scope() = {};
  entry.number = next_scope_number++;
  entry.kind = kind;
  entry.depth = depth_scope_stack;
  entry.fp_contract_at_push = curr_fp_contract_state;
  entry.fenv_access_at_push = curr_fenv_access_state;
  entry.cx_limited_range_at_push = curr_cx_limited_range_state;
  entry.decl_scope_at_push = decl_scope_level;
  entry.function_depth = depth_innermost_function_scope;
  if (kind != sck_file) {
    const a_scope_stack_entry& enclosing = scope_stack[entry.depth - 1];
    entry.loop_body_depth = enclosing.loop_body_depth;
    if (is_cplusplus()) {
      entry.member_scope_depth = has_members(kind) ? entry.depth : enclosing.member_scope_depth;
      entry.hides_locals_below = enclosing.hides_locals_below;
      entry.newest_visible = enclosing.newest_visible;
      entry.instance = enclosing.instance;
      entry.template_text = enclosing.template_text;
    }
  }
  if (receives_declarations(kind)) decl_scope_level = entry.depth;
  return entry;
}

void append_child_scopes(a_scope_stack_entry& entry, a_scope* first, a_scope* last) {
  (entry.last_child_scope ? entry.last_child_scope->next : entry.first_child_scope) = first;
  entry.last_child_scope = last;
}

// Only at its end is it known whether a block has an IL scope, and so whose the blocks inside it are.
void link_il_scopes(const a_scope_stack_entry& entry) {
  a_scope_stack_entry& enclosing = scope_stack[entry.depth - 1];
  if (!entry.il_scope) {
    if (entry.first_child_scope)
      append_child_scopes(enclosing, entry.first_child_scope, entry.last_child_scope);
    return;
  }
  for (a_scope* child : each(entry.first_child_scope)) {
    child->parent = entry.il_scope;
    child->next = nullptr;
    add_to_scopes_list(child, entry.il_scope);
  }
  if (entry.kind == sck_block) append_child_scopes(enclosing, entry.il_scope, entry.il_scope);
}

void restore_external_types(const a_scope_stack_entry& entry) {
  for (const an_etype_fixup* fixup : each(entry.etype_fixups))
    (fixup->routine ? fixup->routine->type : fixup->variable->type) = fixup->earlier_type;
}

void restore_function_scope(int depth) {
  depth_innermost_function_scope = depth;
  innermost_function_scope = depth == no_scope_depth ? nullptr : scope_stack[depth].il_scope;
}

// Only the file scope is seen from within an instantiation.
void hide_scopes_below(a_scope_stack_entry& instantiation) {
  instantiation.member_scope_depth = file_scope_depth;
  instantiation.hides_locals_below = instantiation.number;
}

void finish_function_body_processing(a_scope* body) {
  lower_function_body(body);
  body->routine->defined = true;
}

}  // namespace

void push_file_scope(a_scope* file_scope) { push_entry(sck_file).il_scope = file_scope; }

a_scope* push_scope(a_scope_kind kind, a_type* type, a_routine* routine) {
  a_scope_stack_entry& entry = push_entry(kind);
  entry.type = type;
  entry.routine = routine;
  if (kind == sck_instantiation) hide_scopes_below(entry);
  if (kind == sck_class_struct_union || kind == sck_function || kind == sck_namespace || kind == sck_enum) {
    entry.il_scope = alloc_scope(kind, entry.number, routine);
    entry.il_scope->parent = ensure_il_scope_exists(scope_stack[entry.decl_scope_at_push]);
    entry.il_scope->assoc_type = type;
  }
  if (kind == sck_function) {
    routine->assoc_scope = innermost_function_scope = entry.il_scope;
    entry.function_depth = depth_innermost_function_scope = entry.depth;
  }
  return entry.il_scope;
}

void leave_open_function() {
  innermost_scope().function_depth = no_scope_depth;
  decl_scope_level = file_scope_depth;
  restore_function_scope(no_scope_depth);
}

void return_to_function(int depth) {
  innermost_scope().function_depth = depth;
  restore_function_scope(depth);
}

void reopen_scope(a_scope* scope, bool for_specialization) {
  const auto is_open = [](auto is_sought) {
    int depth = depth_scope_stack;
    while (depth > file_scope_depth && scope_stack[depth].kind != sck_instantiation)
      if (is_sought(scope_stack[depth--])) return true;
    return is_sought(scope_stack[file_scope_depth]);
  };
  a_template_instance* instance =
      is_cplusplus() && !for_specialization ? instance_of_class_scope(*scope) : nullptr;
  if (instance) {
    const bool declares_parameters = is_open([=](const a_scope_stack_entry& entry) {
      return entry.kind == sck_template_declaration && entry.instance == instance;
    });
    if (!declares_parameters) open_template_scope(*instance);
  } else {
    a_scope* around = scope->parent;
    const auto is_around = [&](const a_scope_stack_entry& entry) { return entry.il_scope == around; };
    while (around && !is_open(is_around) && around->kind != sck_file && !has_members(around->kind))
      around = around->parent;  // the blocks around a local class, and its function, are opened once
    if (around && !is_open(is_around)) reopen_scope(around, for_specialization);
  }
  a_scope_stack_entry& entry = push_entry(scope->kind);
  entry.il_scope = scope;
  if (scope->kind == sck_class_struct_union || scope->kind == sck_enum) entry.type = scope->assoc_type;
}

int decl_level_around_class() {
  int depth = decl_scope_level;
  while (scope_stack[depth].kind == sck_class_struct_union || scope_stack[depth].kind == sck_func_prototype)
    depth = scope_stack[depth].decl_scope_at_push;
  return depth;
}

a_scope* innermost_namespace_scope() {
  int depth = innermost_scope().member_scope_depth;
  while (depth && scope_stack[depth].kind != sck_namespace) depth = scope_stack[depth - 1].member_scope_depth;
  return scope_stack[depth].il_scope;
}

void pop_scopes_down_to(int depth) {
  while (depth_scope_stack > depth) pop_scope();
}

a_scope* ensure_il_scope_exists(a_scope_stack_entry& entry) {
  if (entry.il_scope) return entry.il_scope;
  a_scope* scope = entry.il_scope = alloc_scope(entry.kind, entry.number);
  scope->parent =
      innermost_function_scope ? innermost_function_scope : scope_stack[file_scope_depth].il_scope;
  if (entry.kind == sck_func_prototype && entry.type) {
    scope->assoc_type = entry.type;
    entry.type->routine_type_supplement->prototype_scope = scope;
  }
  return scope;
}

void pop_scope() {
  const a_scope_stack_entry& entry = innermost_scope();
  check_symbols_at_scope_end(entry);
  for (a_symbol* symbol = entry.last_symbol; symbol; symbol = symbol->prev_in_scope)
    unlink_symbol_from_symbol_table(symbol);
  if (entry.kind == sck_class_struct_union &&
      (settings.trans_unit_test_mode || settings.export_template_allowed))
    note_class_members(*entry.il_scope, entry.symbols);
  link_il_scopes(entry);
  restore_external_types(entry);
  if (entry.kind == sck_function) finish_function_body_processing(entry.il_scope);
  if (entry.unit_at_push) switch_translation_unit(entry.unit_at_push);
  if (entry.kind == sck_function || entry.kind == sck_instantiation)
    restore_function_scope(scope_stack[entry.depth - 1].function_depth);
  if (entry.kind != sck_pragma) {
    curr_fp_contract_state = entry.fp_contract_at_push;
    curr_fenv_access_state = entry.fenv_access_at_push;
    curr_cx_limited_range_state = entry.cx_limited_range_at_push;
  }
  decl_scope_level = entry.decl_scope_at_push;
  --depth_scope_stack;
}

void wrapup_file_scope() {
  process_alias_fixup_list();
  check_symbols_at_scope_end(scope_stack[file_scope_depth]);
  check_inline_definitions();
  if (is_cplusplus()) check_members_of_classes();
}

int scope_depth_of_symbol(const a_symbol* symbol) {
  if (is_cplusplus() && symbol->member_of) {
    int depth = innermost_scope().member_scope_depth;
    while (depth && scope_stack[depth].il_scope != symbol->member_of)
      depth = scope_stack[depth - 1].member_scope_depth;
    return depth ? depth : no_scope_depth;
  }
  a_scope_stack_entry** const end = scope_stack.entries + (depth_scope_stack + 1);
  a_scope_stack_entry** const found = std::partition_point(
      scope_stack.entries, end,
      [=](const a_scope_stack_entry* entry) { return entry->number < symbol->scope_number; });
  return found != end && (*found)->number == symbol->scope_number ? (*found)->depth : no_scope_depth;
}

an_etype_fixup* alloc_etype_fixup() {
  an_etype_fixup*& list = innermost_scope().etype_fixups;
  return list = alloc_record<an_etype_fixup>(list, nullptr, nullptr, nullptr);
}

}  // namespace fe
