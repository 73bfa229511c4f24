// Keeps the bodies that wait, by the function in which their class is defined.
#include "frontend/classes/pending_bodies.h"

#include <deque>
#include <unordered_map>

#include "frontend/decl/default_arguments.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/scope_stack.h"

namespace fe {
namespace {

using a_body_queue = std::deque<a_pending_body>;

struct the_pending_bodies {
  // By the scope of the function around the class; null for classes and friends outside of functions.
  std::unordered_map<const a_scope*, a_body_queue> by_function;
  a_body_queue instances;
};

the_pending_bodies& pending() { return run_state<the_pending_bodies>(); }

const a_scope* function_around(const a_scope* scope) {
  while (scope && scope->kind != sck_function) scope = scope->parent;
  return scope;
}

void scan_body(const a_pending_body& body) {
  const a_token_replay replay(body.tokens);
  const a_scope_depth_guard scopes;
  reopen_scope(body.scope);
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

}  // namespace

void add_pending_body(const a_pending_body& body) {
  a_body_queue& bodies =
      body.instance ? pending().instances : pending().by_function[function_around(body.scope)];
  bodies.push_back(body);
}

a_token_span skip_function_body() {
  const size_t start = curr_token_place();
  if (curr_token == tok_colon) skip_tokens_before({tok_lbrace, tok_semicolon});
  if (curr_token == tok_lbrace) skip_bracketed_tokens();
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
  while (scan_first(queues[nullptr]) || scan_first(pending().instances)) {
  }
}

}  // namespace fe
