#include "frontend/symbols/sought_names.h"

#include "frontend/driver/settings.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"

namespace fe {

// Some compilers pass by the types that have no members, too.
static bool can_be_qualifier(const a_type* type) {
  const bool is_recent_gnu = settings.gpp_mode && settings.gnu_version >= 30400;
  if (type->enum_type) return settings.enum_qualifiers_enabled || !is_recent_gnu;
  return !settings.microsoft_mode && !is_recent_gnu;
}

// A template's parameter hides other names, whatever it stands for.
static bool names_template_argument(const a_symbol* symbol) {
  const int depth = symbol->member_of ? no_scope_depth : scope_depth_of_symbol(symbol);
  return depth != no_scope_depth && scope_stack[depth].kind == sck_template_declaration;
}

bool is_sought(const a_symbol* symbol, a_sought sought) {
  if (sought == a_sought::any || sought == a_sought::tag) return true;
  if (symbol->kind == sk_projection) symbol = symbol->projected;
  if (symbol->kind == sk_namespace) return sought != a_sought::class_name;
  if (sought == a_sought::name_space) return false;
  if (symbol->kind == sk_class_template || symbol->kind == sk_pack) return true;
  if (symbol->kind != sk_type && !symbol->is_tag()) return false;
  const a_type* type = symbol->type ? f_skip_typerefs(symbol->type) : nullptr;
  if (!type || is_error_type(type) || is_class_struct_union_type(type) || type->kind == tk_template_param)
    return true;
  return (sought == a_sought::qualifier && can_be_qualifier(type)) || names_template_argument(symbol);
}

}  // namespace fe
