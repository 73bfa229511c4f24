// Finds qualifiers that say nothing.
#include "frontend/decl/own_qualifiers.h"

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/declarations.h"

namespace fe {
namespace {

// A using-directive may have brought the name from elsewhere.
an_error_severity severity_for(a_locator declared) {
  const bool is_own = explicit_declaration != an_explicit_declaration::none || curr_scope_id_lookup(declared);
  if (is_own && !settings.strict_ansi_mode) return es_remark;
  if (settings.gpp_mode) return es_warning;
  return in_template_pattern ? es_error : es_discretionary_error;
}

}  // namespace

void drop_qualifier_of_own_scope(a_locator& declared, bool is_friend) {
  const bool is_instance = innermost_scope().hides_locals_below != 0;
  if (is_friend && !settings.gpp_mode) return;  // it stands in the class
  if (declared.error_name || is_instance || declared.qualified->class_type ||
      declared.qualified->template_class)
    return;
  const a_scoped_value level(decl_scope_level, is_friend ? decl_level_around_class() : decl_scope_level);
  const a_scope* scope = decl_scope().il_scope;
  a_locator sought = declared;
  if (!at_namespace_scope() || declared.qualified->scope != scope || !normal_id_lookup(sought)) return;
  const an_error_severity severity = severity_for(declared);
  pos_diagnostic(severity,
                 is_friend                           ? ec_friend_qualification_ignored
                 : scope->kind == sck_file           ? ec_nonstd_qualifier_in_global_scope_decl
                 : severity < es_discretionary_error ? ec_nonstd_qualifier_in_namespace_member_decl
                                                     : ec_qualifier_in_namespace_member_decl,
                 declared.position);
  if (severity == es_error) declared.error_name = true;
  auto* name = alloc_record<a_qualified_name>(*declared.qualified);
  name->scope = nullptr;
  declared.qualified = name->special_kind == sfk_none && !name->template_arguments ? nullptr : name;
}

}  // namespace fe
