// Makes symbols, and connects them with the IL entities that they declare.
#include <iterator>

#include "frontend/host/memory.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// Every symbol record starts here, filled in by kind: a table indexed by kind gives the name
// space, which decides whether the record needs an extern descriptor. Making a symbol puts it in
// no scope list or name chain; that is left to the symbol table. The link between symbol and
// entity has two halves: set_source_corresp writes the entity's side, and
// source_corresp_entry_for_symbol reads the symbol's. As set_source_corresp judges locality by the
// symbol's scope, the symbol needs its scope first.
struct a_symbol_kind_info {
  const char* name;
  a_name_space name_space;
};

// By a_symbol_kind.
constexpr a_symbol_kind_info symbol_kinds[] = {
    {"keyword", ns_keyword},
    {"macro", ns_macro},
    {"constant", ns_ordinary},
    {"type", ns_ordinary},
    {"class or struct", ns_tag},
    {"union", ns_tag},
    {"enum", ns_tag},
    {"variable", ns_ordinary},
    {"field", ns_member},
    {"routine", ns_ordinary},
    {"label", ns_label},
    {"undefined", ns_ordinary},
    {"extern variable", ns_extern},
    {"extern routine", ns_extern},
    {"overloaded function", ns_ordinary},
    {"parameter", ns_ordinary},
    {"named address space", ns_ordinary},
    {"namespace", ns_ordinary},
    {"class template", ns_ordinary},
    {"function template", ns_ordinary},
    {"projection", ns_ordinary},
    {"parameter pack", ns_ordinary},
};
// This catches a missing row, but not two swapped ones: rows must follow the order of the
// enumeration, whose last member is sk_pack.
static_assert(std::size(symbol_kinds) == sk_pack + 1);

// No source can spell these.
constexpr std::string_view error_name = "<error>";
constexpr std::string_view unnamed_name = "<unnamed>";

template <class Entity>
a_source_correspondence* head_of(Entity* entity) {
  return entity ? &entity->source_corresp : nullptr;
}

}  // namespace

const char* symbol_kind_name(a_symbol_kind kind) { return symbol_kinds[kind].name; }

a_name_space name_space_for_symbol_kind(a_symbol_kind kind) { return symbol_kinds[kind].name_space; }

a_symbol* alloc_symbol(a_symbol_kind kind, a_symbol_header* header, a_source_position position) {
  auto* symbol = alloc_record<a_symbol>();
  symbol->header = header ? header : find_symbol_header(error_name);
  // A symbol under the error name must never be found, so it is kept out of the chains.
  symbol->outside_name_chains = !header;
  symbol->scope_number = no_scope_number;
  symbol->position = position;
  set_symbol_kind(symbol, kind);
  return symbol;
}

// The entity pointers share a union with extern_descr, so set the entity after the kind, or it is
// lost.
void set_symbol_kind(a_symbol* symbol, a_symbol_kind kind) {
  const bool is_extern = name_space_for_symbol_kind(kind) == ns_extern;
  symbol->kind = kind;
  symbol->extern_descr = is_extern ? alloc_record<an_extern_symbol_descr>() : nullptr;
  symbol->anonymous_parent = nullptr;
}

a_symbol* make_symbol(a_symbol_kind kind, a_locator& locator) {
  a_symbol* symbol = alloc_symbol(kind, locator.header, locator.position);
  // Or-ing keeps the flag that alloc_symbol set for a null header.
  symbol->outside_name_chains |= locator.error_name;
  locator.symbol = symbol;
  return symbol;
}

a_symbol* make_unnamed_symbol(a_symbol_kind kind, a_source_position position) {
  a_symbol* symbol = alloc_symbol(kind, find_symbol_header(unnamed_name), position);
  symbol->scope_number = decl_scope().number;
  return symbol;
}

bool is_unnamed_symbol(const a_symbol* symbol) { return symbol->header->text() == unnamed_name; }

void set_source_corresp(a_source_correspondence& entity, a_symbol* symbol) {
  entity.symbol = symbol;
  // Once the entity is mangled, its name is the linker's and must not be overwritten.
  if (!is_unnamed_symbol(symbol) && !entity.has_unmangled_name) entity.name = symbol->name();
  // A seq of 0 means no position yet, so the first declaration's position survives later calls.
  if (entity.decl_position.seq == 0) entity.decl_position = symbol->position;
  entity.referenced = false;
  const int depth = scope_depth_of_symbol(symbol);
  entity.is_local_to_function =
      depth != no_scope_depth && scope_stack[depth].function_depth != no_scope_depth;
}

a_source_correspondence* source_corresp_entry_for_symbol(const a_symbol* symbol) {
  switch (symbol->kind) {
    case sk_constant:
      return head_of(symbol->constant);
    case sk_type:
    case sk_struct:
    case sk_union:
    case sk_enum:
      return head_of(symbol->type);
    case sk_variable:
      return head_of(symbol->variable);
    case sk_field:
      return head_of(symbol->field);
    case sk_routine:
      return head_of(symbol->routine);
    case sk_label:
      return head_of(symbol->label);
    case sk_namespace:
      return head_of(symbol->name_space);
    // Overload sets, projections and templates end here too, so skip a projection first to reach
    // its target's entity.
    default:
      return nullptr;
  }
}

const a_symbol* symbol_of_scope(const a_scope& scope) {
  return scope.kind == sck_namespace ? scope.assoc_namespace->source_corresp.symbol
                                     : scope.assoc_type->source_corresp.symbol;
}

void set_mangled_name(a_source_correspondence& entity, std::string_view name) {
  if (entity.name && entity.name == name) return;
  // Only the first renaming saves the source's name: f renamed to _Z1fv and then _Z1fi still has f
  // as its unmangled name.
  if (!entity.has_unmangled_name) entity.unmangled_name_or_mangled_encoding = entity.name;
  entity.has_unmangled_name = true;
  entity.name = copy_string(name);
}

}  // namespace fe
