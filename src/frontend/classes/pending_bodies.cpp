// Keeps the bodies that wait, by the function in which their class is defined.
#include "frontend/classes/pending_bodies.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <utility>

#include "frontend/classes/object_spaces.h"
#include "frontend/decl/default_arguments.h"
#include "frontend/diag/contexts.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il_text/il_text.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/explicit.h"
#include "frontend/templates/exported.h"
#include "frontend/templates/implicit_inclusion.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/member_variables.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/layout.h"
#include "frontend/types/local_pack.h"

namespace fe {
namespace {

using a_body_queue = std::deque<a_pending_body>;

struct the_pending_bodies {
  // By the scope of the function around the class; null for classes and friends outside of functions.
  std::unordered_map<const a_scope*, a_body_queue> by_function;
  a_body_queue instances;  // of templates, with the members of their classes
};

the_pending_bodies& pending() { return run_state<the_pending_bodies>(); }

const a_scope* function_around(const a_scope* scope) {
  while (scope && scope->kind != sck_function) scope = scope->parent;
  return scope;
}

// A local class in the instance is scanned with the function's own names.
bool is_of_instance(const a_pending_body& body) { return body.instance && !function_around(body.scope); }

}  // namespace

bool is_used(const a_routine* routine) {
  return routine && (routine->called || routine->address_taken || routine->source_corresp.referenced ||
                     routine->has_gnu_used_attribute);
}

bool is_used_function(const a_symbol& function) {
  const auto& routines = function.function->routine_by_space;
  return is_used(function.routine) || std::any_of(std::begin(routines), std::end(routines), is_used);
}

namespace {

// Of what templates make, only those bodies are scanned that somebody uses.
bool is_wanted(const a_pending_body& body) {
  const a_routine* routine = body.routine ? body.routine : body.instance->symbol->routine;
  if (body.instance->is_elsewhere && !routine->is_inline) return false;
  const bool is_asked_for = body.instance->is_explicitly_instantiated;
  const bool is_of_this_unit = routine->is_inline || routine->source_corresp.name_linkage == nlk_internal;
  if (settings.instantiation_mode == tim_none && !is_asked_for && !is_of_this_unit) return false;
  if (!body.routine) return is_used_function(*body.instance->symbol);
  if (is_asked_for || settings.instantiation_mode == tim_all) body.routine->has_gnu_used_attribute = true;
  return is_used(routine);
}

// A specialisation may have given the member of an instance another body since.
bool is_superseded(const a_pending_body& body) {
  const a_symbol* function = body.routine->source_corresp.symbol;
  if (!function || !function->function) return false;
  return (function->function->body && function->function->body->tokens.first != body.tokens.first) ||
         (!body.is_specialization && is_specialized_member(function));
}

// For messages in the body of a function that the program doesn't spell out.
void guard_context(const a_pending_body& body, std::optional<a_context_guard>& guard) {
  const a_symbol* symbol = body.routine->source_corresp.symbol;
  if (!symbol || !symbol->function || (body.instance && body.instance->is_trial)) return;
  const a_type* object = f_skip_typerefs(body.routine->type)->object_type;
  const an_address_space space = object ? object_space_of(object) : as_none;
  const a_first_use(&uses)[as_region + 1] = symbol->function->first_use;
  const a_first_use& use = uses[uses[space].position.seq ? space : as_none];
  a_message_context context{ec_instantiation_context, ec_detected_during_instantiation, symbol, use.position};
  if (body.routine->compiler_generated) {
    context.text = ec_implicit_generation;
    context.text_if_one = ec_detected_during_implicit_generation;
  } else if (!is_of_instance(body) || body.is_specialization) {
    if (space == as_none) return;
    context.is_for_errors = true;
  }
  if (context.position.seq) guard.emplace(context, body.instance, use.user);
}

void scan_body(const a_pending_body& body) {
  if (!body.routine) return give_body_to_instance(*body.instance);
  if (is_superseded(body)) return;
  std::optional<a_context_guard> context;
  guard_context(body, context);
  const a_translation_unit_guard unit(body.scope);
  const a_token_replay replay(body.tokens);
  const a_local_pack pack(body.pack, body.routine->source_corresp.symbol);
  const a_scope_depth_guard scopes;
  if (is_of_instance(body)) {
    db_trace("instantiations", [&] {
      return "instantiating: " + form_name(body.routine->source_corresp) + " based on " +
             body.instance->templ->symbol->name() + '\n';
    });
    open_template_scope(*body.instance, body.template_text);
  }
  // That has opened what surrounds the template; a class's members lie further in.
  if (!is_of_instance(body) || body.instance->templ->kind == templk_class)
    reopen_scope(body.scope, body.is_specialization);
  scan_function_body(body.routine, body.func_info, body.position, body.missing_return_is_warning);
}

// False if there is none left.
bool scan_first(a_body_queue& bodies) {
  if (bodies.empty()) return false;
  const a_pending_body body = std::move(bodies.front());
  bodies.pop_front();
  scan_body(body);
  return true;
}

// What a body asks for comes behind it, or is found by the next round. False if nothing was left to do.
bool scan_wanted_instances() {
  const a_body_queue bodies = std::exchange(pending().instances, {});
  bool has_scanned = false;
  for (const a_pending_body& body : bodies) {
    const bool scans = is_wanted(body);
    if (scans)
      scan_body(body);
    else
      pending().instances.push_back(body);
    has_scanned |= scans;
  }
  return has_scanned;
}

}  // namespace

void scan_bodies_of_trials() {
  for (a_body_queue& bodies = pending().instances; !bodies.empty();) {
    const a_pending_body body = std::move(bodies.front());
    bodies.pop_front();
    if (body.instance->is_trial && !body.instance->has_unknown_names) scan_body(body);
  }
}

// A lambda in a default argument of a member belongs to whoever makes the call.
static const a_scope* function_that_scans(const a_pending_body& body) {
  const a_scope* function = function_around(body.scope);
  const bool is_lambda = body.scope && body.scope->kind == sck_class_struct_union &&
                         body.scope->assoc_type->class_type_supplement->lambda;
  return is_lambda && !function ? innermost_function_scope : function;
}

void add_pending_body(const a_pending_body& body) {
  a_body_queue& bodies =
      is_of_instance(body) ? pending().instances : pending().by_function[function_that_scans(body)];
  bodies.push_back(body);
  bodies.back().pack = body.template_text ? body.template_text->pack : pragma_pack_alignment();
}

a_token_span skip_function_body() {
  const size_t start = curr_token_place();
  const bool is_try_block = loop_token(tok_try);
  if (curr_token == tok_colon) skip_tokens_before({tok_lbrace, tok_semicolon});
  if (curr_token == tok_lbrace) skip_bracketed_tokens();
  while (is_try_block && loop_token(tok_catch)) {
    if (curr_token == tok_lparen) skip_bracketed_tokens();
    if (curr_token == tok_lbrace) skip_bracketed_tokens();
  }
  return tokens_since(start);
}

void scan_pending_bodies(a_body_time time) {
  check_default_arguments();
  auto& queues = pending().by_function;
  const auto bodies = queues.find(innermost_function_scope);
  if (bodies != queues.end()) {
    while (scan_first(bodies->second)) {
    }
  }
  if (time != a_body_time::end_of_source) return;
  complete_allowed_classes();
  while (scan_first(queues[nullptr]) || scan_member_definitions() || scan_wanted_instances() ||
         define_wanted_variables() || include_definitions_of_members() || make_exported_instances()) {
  }
  report_undefined_variables();
}

}  // namespace fe
