// Declarations that name no type, which old C took for `int`.
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct an_objection {
  an_error_severity severity;
  an_error_code message;
};

an_objection objection_in_old_cplusplus(bool is_function, bool is_main, bool has_specifiers,
                                        an_error_code usual) {
  if (is_main) return {es_remark, usual};
  if (is_function) return {is_cfront() ? es_remark : es_warning, ec_nonstd_implicit_int};
  if (has_specifiers) return {es_warning, ec_nonstd_implicit_int};
  return {es_discretionary_error, usual};
}

an_objection objection_in_old_c(bool is_function, bool is_definition, bool has_specifiers,
                                an_error_code usual) {
  if (!is_function) {
    const bool is_lenient = has_specifiers || settings.gcc_mode || settings.microsoft_mode;
    return {is_lenient ? es_warning : es_discretionary_error, usual};
  }
  if (is_definition || has_specifiers)
    return {settings.gcc_mode && settings.c99_mode ? es_warning : es_remark, ec_missing_type_specifier};
  return {settings.strict_ansi_mode ? strict_severity() : es_warning, usual};
}

an_objection objection_to_missing_type(bool is_function, an_untyped_role role, bool has_specifiers) {
  const bool is_main = role == an_untyped_role::main_function;
  const an_error_code usual = is_main          ? ec_implicit_int_on_main
                              : has_specifiers ? ec_missing_type_specifier
                                               : ec_missing_decl_specifiers;
  if (settings.C_dialect == C_dialect_pcc) return {is_function ? es_none : es_warning, usual};
  const bool is_old_cplusplus = is_cfront() || (settings.microsoft_mode && settings.microsoft_version < 1400);
  if (is_cplusplus() && is_old_cplusplus && !settings.auto_type_specifier_enabled)
    return objection_in_old_cplusplus(is_function, is_main, has_specifiers, usual);
  const bool is_old_c = !settings.c99_mode || settings.gcc_mode || settings.microsoft_mode;
  if (!is_cplusplus() && is_old_c) {
    if (is_main) return {es_none, usual};
    return objection_in_old_c(is_function, role == an_untyped_role::function_definition, has_specifiers,
                              usual);
  }
  if (!is_main) return {es_discretionary_error, is_function ? ec_missing_type_specifier : usual};
  const bool is_lenient = !settings.strict_ansi_mode && !settings.auto_type_specifier_enabled;
  return {is_lenient ? es_remark : strict_severity(), usual};
}

}  // namespace

void report_missing_type_specifier(const a_decl_parse_state& state, an_untyped_role role) {
  const a_decl_specifiers& specifiers = state.specifiers;
  if (specifiers.has_type_specifier || state.locator.error_name || is_conversion_function(state.locator) ||
      is_constructor_or_destructor(state.locator))
    return;
  const an_objection objection =
      objection_to_missing_type(is_function_type(state.type), role, !specifiers.is_empty);
  if (objection.severity != es_none)
    pos_diagnostic(objection.severity, objection.message, specifiers.position);
}

}  // namespace fe
