// Declares the builtins of the table's rows.
//
// There are some ten thousand instances, of which a program calls a handful. So a builtin is at first only
// a note on its name's header, and is declared when the name is looked up or declared at file scope.
#include "frontend/opencl/builtins.h"

#include <string>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/builtin_table.h"
#include "frontend/opencl/environment.h"
#include "frontend/opencl/predeclared_types.h"
#include "frontend/preproc/predefined_macros.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"
#include "support/builtin_names.h"

namespace fe {

struct a_pending_builtin {
  a_pending_builtin* next;
  const a_builtin_row* row;
  an_element_code named_element;
  int named_width;  // 0 if the name doesn't spell one
};

namespace {

constexpr char type_mark = '$';

// Declaring one routine.

bool is_builtin_or_overload_set(const a_symbol* symbol) {
  if (symbol->kind == sk_routine) return symbol->routine->builtin_function_kind != bfk_none;
  return symbol->kind == sk_overloaded_function;
}

// Null if the program has taken the name before it enabled the extension that brings the builtin.
a_symbol* enter_builtin_symbol(a_symbol_header* name) {
  a_locator locator{name};
  a_symbol* earlier = file_scope_id_lookup(locator);
  if (!earlier || earlier->kind == sk_undefined) return enter_symbol(sk_routine, locator, file_scope_depth);
  return is_builtin_or_overload_set(earlier) ? enter_overloaded_symbol(locator, earlier) : nullptr;
}

a_routine* declare_builtin_routine(a_symbol_header* name, a_type* type, a_builtin_function_kind kind) {
  a_symbol* symbol = enter_builtin_symbol(name);
  if (!symbol) return nullptr;
  a_routine* routine = symbol->routine = new_il<a_routine>();
  routine->type = type;
  routine->storage_class = sc_extern;
  routine->builtin_function_kind = kind;
  routine->compiler_generated = true;
  routine->source_corresp.name_linkage = nlk_external;
  set_source_corresp(routine->source_corresp, symbol);
  add_to_routines_list(routine);
  return routine;
}

// A declaration of it in a block is to mean the same routine.
void declare_plain_builtin(a_symbol_header* name, a_type* type, a_builtin_function_kind kind) {
  a_routine* routine = declare_builtin_routine(name, type, kind);
  if (!routine) return;
  an_extern_symbol_descr& external = *enter_extern_symbol(sk_extern_routine, {name})->extern_descr;
  external.type = type;
  external.routine = routine;
}

void declare_instance(a_symbol_header* name, std::string_view instance_name, a_type* type,
                      a_builtin_function_kind kind) {
  if (a_routine* routine = declare_builtin_routine(name, type, kind))
    set_mangled_name(routine->source_corresp, instance_name);
}

// Expanding a row.

using a_signature = std::array<a_type*, 1 + max_builtin_parameters>;

// False if one of the types doesn't exist.
bool resolve_signature(const a_builtin_row& row, const a_builtin_instance& instance, a_signature& types) {
  for (size_t i = 0; i < types.size() && row.signature[i].element != ec_none; ++i) {
    types[i] = type_for_pattern(row.signature[i], instance);
    if (!types[i]) return false;
  }
  return true;
}

a_type* routine_type_for(const a_builtin_row& row, const a_signature& types) {
  a_type* type = make_routine_type(types[0]);
  for (size_t i = 1; i < types.size() && types[i]; ++i) add_param_type(type, types[i]);
  routine_type_info(type)->has_ellipsis = row.form == a_builtin_form::variadic;
  return type;
}

std::string instance_name_for(std::string_view name, std::string_view suffix, const a_signature& types) {
  std::string text = "__";
  text += name;
  for (size_t i = 0; i < suffix.size(); ++i) {
    if (suffix[i] == type_mark)
      text += opencl_get_mangled_arg_name(types[suffix[++i] - '0']);
    else
      text += suffix[i];
  }
  return text;
}

// The generated builtins are called as the tabled ones are.
std::string_view suffix_of(const a_builtin_row& row, std::string_view name, const a_type* type) {
  if (row.group != a_builtin_group::generated) return row.suffix;
  const char* tabled = kcl::builtinSuffix(name, list_length(routine_type_info(type)->param_type_list));
  return tabled ? tabled : "_$1";
}

void declare_row_instance(a_symbol_header* name, const a_builtin_row& row,
                          const a_builtin_instance& instance) {
  a_signature types{};
  if (!resolve_signature(row, instance, types)) return;
  a_type* type = routine_type_for(row, types);
  if (row.form == a_builtin_form::overloaded)
    declare_instance(name, instance_name_for(name->text(), suffix_of(row, name->text(), type), types), type,
                     row.kind);
  else
    declare_plain_builtin(name, type, row.kind);
}

void declare_row(a_symbol_header* name, const a_pending_builtin& pending) {
  const a_builtin_domain& domain = pending.row->domain;
  const a_code_set widths = pending.named_width ? a_code_set{pending.named_width} : domain.widths;
  for (const int element : domain.elements)
    for (const int width : widths)
      for (const int second_width : domain.second_widths)
        for (const int space : domain.spaces)
          declare_row_instance(name, *pending.row,
                               {static_cast<an_element_code>(element), pending.named_element, width,
                                second_width, static_cast<a_space_code>(space)});
}

// Making names known.

struct the_entered_builtins {
  std::vector<a_builtin_group> groups;  // in the order in which they were entered
  std::vector<a_symbol_header*> names;  // those of the program that some row has
};

void add_pending_builtin(a_symbol_header* header, const a_pending_builtin& pending) {
  a_pending_builtin** link = &header->pending_builtins;
  while (*link) link = &(*link)->next;
  *link = alloc_record<a_pending_builtin>(pending);
  if (!settings.kiv_enable_builtin_lazy) declare_pending_builtins(header);
}

void enter_builtin(a_symbol_header* header, const a_builtin_name& builtin) {
  const a_builtin_row& row = *builtin.row;
  if (row.lowest_version > settings.kiv_opencl_language_version) return;
  if (row.form == a_builtin_form::macro)
    enter_predef_macro(copy_string(builtin.spell(row.suffix)), header->text());
  else if (row.form == a_builtin_form::argument_list)
    enter_va_list(header->text());
  else
    add_pending_builtin(header, {nullptr, &row, builtin.element, builtin.width});
}

using a_builtin_list = std::vector<a_builtin_name>;

void enter_builtins(a_symbol_header* header, const a_builtin_list& builtins, a_builtin_group group) {
  for (const a_builtin_name& builtin : builtins)
    if (builtin.row->group == group) enter_builtin(header, builtin);
}

// The program doesn't have to mention a name for it to be declared or listed.
bool needs_all_builtins() { return !settings.kiv_enable_builtin_lazy || settings.list_macro_definitions; }

}  // namespace

void enter_builtin_group(a_builtin_group group) {
  if (needs_all_builtins()) {
    for (const a_builtin_name& builtin : builtins_of_group(group))
      enter_builtin(find_symbol_header(builtin.spell(builtin.pattern)), builtin);
    return;
  }
  auto& [groups, names] = run_state<the_entered_builtins>();
  groups.push_back(group);
  // A macro's text may bring new names, which have the group already.
  const size_t known_names = names.size();
  for (size_t i = 0; i < known_names; ++i)
    enter_builtins(names[i], builtins_of_name(names[i]->text(), names[i]->hash_value), group);
}

void enter_builtins_of_name(a_symbol_header* name) {
  const a_builtin_list builtins = builtins_of_name(name->text(), name->hash_value);
  if (builtins.empty() || needs_all_builtins()) return;
  auto& [groups, names] = run_state<the_entered_builtins>();
  names.push_back(name);
  for (const a_builtin_group group : groups) enter_builtins(name, builtins, group);
}

void declare_pending_builtins(a_symbol_header* header) {
  for (const a_pending_builtin* pending : each(std::exchange(header->pending_builtins, nullptr)))
    declare_row(header, *pending);
}

void enter_opencl_builtin_nonoverloaded(std::string_view name, a_type* type, a_builtin_function_kind kind) {
  declare_plain_builtin(find_symbol_header(name), type, kind);
}

void enter_builtin_instance(std::string_view name, std::string_view instance_name, a_type* type,
                            a_builtin_function_kind kind) {
  declare_instance(find_symbol_header(name), instance_name, type, kind);
}

}  // namespace fe
