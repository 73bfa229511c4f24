/*
 * Ties ordinary functions to the template instances of the same type, so that `void f(int);` can
 * stand for the instance of `template <class T> void f(T)` with T = int. A template's first
 * declaration takes in functions declared before it, while declarations after the template are
 * matched to an instance by their type. Function and instance refer to each other, and both links
 * have to change together. Declarations that aren't friends are also noted in a set for the run,
 * which later helps to decide whether an adopted function is a specialization or gets its body
 * from the template.
 */
#include "frontend/templates/guiding_declarations.h"

#include <unordered_set>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/deduction.h"
#include "frontend/templates/instances.h"

namespace fe {
namespace {

struct the_declared_functions {
  std::unordered_set<const a_symbol*> symbols;  // not only as friends
};

void specialize(a_template_instance& instance, const a_symbol& function, a_source_position position) {
  // A function can be settled several times, by its declaration and then by its definition; only
  // the first time counts.
  if (instance.is_explicit_specialization) return;
  check_old_specialization_allowed(&function, position);
  instance.is_explicit_specialization = instance.is_old_specialization = true;
  a_routine& routine = *function.routine;
  // Merged linkage suits instances that several sources may each make. A specialization that isn't
  // inline is an ordinary function with a single definition.
  if (routine.source_corresp.name_linkage == nlk_merged && !routine.is_inline)
    routine.source_corresp.name_linkage = nlk_cplusplus;
}

// The template says whether its instance is static, and that it is inline.
void follow_template(const a_template_instance& instance, a_symbol& function, a_source_position position) {
  const a_decl_parse_state& declared = declaration_of_function(instance);
  a_routine& routine = *function.routine;
  const bool is_static = declared.storage_class == sc_static;
  if (is_static != (routine.storage_class == sc_static)) {
    pos_diagnostic(ec_template_and_instance_linkage_conflict, position, &function);
    routine.storage_class = is_static ? sc_static : sc_extern;
  }
  if (declared.specifiers.is_inline && !routine.is_inline) {
    // Calls made before this point took the function as not inline, hence the message.
    if (routine.called) pos_diagnostic(ec_called_function_redeclared_inline, position, &function);
    routine.is_inline = true;
  } else if (routine.is_inline && !declared.specifiers.is_inline) {
    pos_diagnostic(ec_incompatible_inline_specifier_on_specific_decl, position, &function);
  }
  routine.source_corresp.name_linkage = is_static ? nlk_internal : nlk_merged;
}

bool may_be_adopted(const a_symbol& function) {
  // A function that already belongs to an instance is left out, so a second template can't claim
  // it.
  return function.kind == sk_routine && function.routine->builtin_function_kind == bfk_none &&
         !instance_with_symbol(function) && function.routine->source_corresp.name_linkage != nlk_external;
}

void adopt(a_template& templ, a_symbol& function) {
  a_template_instance* instance = deduce_for_function_type(templ, function.routine->type, nullptr);
  // Either the type doesn't fit the template, or the instance already has its function.
  if (!instance || instance->symbol) return;
  const a_source_position position = templ.symbol->position;
  templ.has_instances = true;
  instance->symbol = &function;
  if (!function.function) function.function = alloc_record<a_function_supplement>();
  function.function->instance = instance;
  const bool is_declared = run_state<the_declared_functions>().symbols.count(&function);
  // Such a function counts as written by hand, so it becomes a specialization and returns before a
  // body is requested. Otherwise, with `void f(int);` before `template <class T> void f(T) {}`, f
  // takes the template's linkage and waits for its body.
  if (function.routine->assoc_scope || (settings.microsoft_mode && is_declared))
    return specialize(*instance, function, function.position);
  if (is_used_function(function)) pos_diagnostic(ec_template_instance_already_used, position, &function);
  follow_template(*instance, function, position);
  a_pending_body body;
  body.instance = instance;
  add_pending_body(body);
}

}  // namespace

a_template_instance* instance_for_declaration(a_decl_parse_state& state, a_symbol* functions) {
  bool is_ambiguous = false;
  a_template_instance* instance = best_instance_with_type(functions, state.type, nullptr, is_ambiguous);
  if (!is_ambiguous) return instance;
  pos_diagnostic(ec_ambiguous_guiding_decl, state.locator.position, functions, state.type);
  // Null also means that no instance fits, so this mark is what tells the caller of an ambiguity.
  state.locator.error_name = true;
  return nullptr;
}

bool report_missing_guide(const a_locator& locator, const a_type* type, a_symbol* functions) {
  bool is_ambiguous = false;
  a_template_instance* instance = best_instance_with_type(functions, type, nullptr, is_ambiguous);
  if (instance) pos_diagnostic(ec_no_prior_declaration, locator.position, function_of_instance(*instance));
  // The pointer turns into the result: true exactly if a message was given.
  return instance;
}

void take_over_instance(a_template_instance& instance, a_symbol* function) {
  if (instance.symbol == function) return;
  // The instance must already have a symbol. Its supplement goes to the new function, so that the
  // link back to the instance is kept.
  function->function = instance.symbol->function;
  instance.symbol = function;
}

void settle_guiding_declaration(const a_decl_parse_state& state, bool is_definition) {
  if (state.locator.error_name) return;
  const a_symbol& function = *state.symbol;
  const bool is_friend = state.specifiers.is_friend;
  // Noted before the return below, as a function without an instance may still be adopted by a
  // later template.
  if (!is_friend) run_state<the_declared_functions>().symbols.insert(&function);
  a_template_instance* instance = function.function ? function.function->instance : nullptr;
  // A definition always specializes the instance. A mere declaration does so only in Microsoft
  // mode, and not as a friend.
  if (!instance || (!is_definition && (!settings.microsoft_mode || is_friend))) return;
  if (is_definition && function.routine->is_inline && function.routine->called)
    pos_diagnostic(ec_specialization_of_called_inline_template_function, state.locator.position);
  specialize(*instance, function, state.locator.position);
}

void adopt_earlier_functions(a_template& templ, a_symbol* functions) {
  // The functions are real ones even if a template is being scanned, so their instances mustn't be
  // treated as part of a pattern.
  const a_scoped_value pattern(in_template_pattern, false);
  for_each_overload(functions, [&](a_symbol* function) {
    if (may_be_adopted(*function)) adopt(templ, *function);
  });
}

}  // namespace fe
