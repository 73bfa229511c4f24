/*
 * Collects what C99 inline definitions use or define that belongs to one source, and reports it
 * when the source ends. The two note functions filter by language rules and by symbol, then add to
 * one list that is kept for the run. check_inline_definitions has to come after the last
 * declaration, as the flag that it reads may have changed since. make_inline_functions_static
 * shares none of this and only rewrites the linkage of routines.
 */
#include "frontend/symbols/inline_definitions.h"

#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct an_objection {
  const a_routine* routine;
  an_error_code code;
  a_source_position position;
};

struct the_objections {
  std::vector<an_objection> list;
};

void note(an_error_code code, a_source_position position) {
  const a_routine* routine = innermost_function_scope ? innermost_function_scope->routine : nullptr;
  if (routine && routine->definition_for_inlining_only && !routine->gnu_c89_inline)
    run_state<the_objections>().list.push_back({routine, code, position});
}

// A static local has the same storage class as a static of the file, so it is told apart by its
// own flag. Constants don't count, also as elements: `static int a[3]` does, `static const int
// a[3]` doesn't.
bool has_internal_linkage(const a_symbol* symbol) {
  if (symbol->kind == sk_routine) return symbol->routine->storage_class == sc_static;
  return symbol->kind == sk_variable && symbol->variable->storage_class == sc_static &&
         !symbol->variable->source_corresp.is_local_to_function &&
         !is_const_qualified_type(skip_array_types(symbol->variable->type));
}

}  // namespace

bool has_c99_inline_rules() {
  return settings.c99_mode && !is_cplusplus() && settings.kiv_opencl_language_version == opencl_none &&
         !gnu_c89_inlining_requested && !(settings.gcc_mode && settings.gnu_version < 40300);
}

void note_use_in_inline_definition(const a_symbol* symbol, a_source_position position) {
  if (has_c99_inline_rules() && has_internal_linkage(symbol))
    note(ec_bad_linkage_of_ref_within_inline_function, position);
}

void note_static_in_inline_definition(const a_variable* variable, a_source_position position) {
  if (has_c99_inline_rules() && !is_const_qualified_type(skip_array_types(variable->type)))
    note(ec_static_variable_in_inline_function, position);
}

void check_inline_definitions() {
  if (!has_c99_inline_rules()) return;
  // The flag was set when the objection was noted; it is read again because only its final state
  // counts.
  for (const an_objection& objection : run_state<the_objections>().list)
    if (objection.routine->definition_for_inlining_only) pos_diagnostic(objection.code, objection.position);
}

void make_inline_functions_static() {
  for (a_routine* routine : each(il_header.primary_scope->routines)) {
    // Routines without a scope of their own and OpenCL kernels keep their linkage.
    if (!routine->is_inline || !routine->assoc_scope || routine->is_ocl_kernel) continue;
    routine->storage_class = sc_static;
    routine->source_corresp.name_linkage = nlk_internal;
  }
}

}  // namespace fe
