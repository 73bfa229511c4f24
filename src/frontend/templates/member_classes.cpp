// Keeps the definitions of member classes as tokens.
#include "frontend/templates/member_classes.h"

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "frontend/decl/parse_state.h"
#include "frontend/diag/error_trap.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/layout.h"
#include "frontend/types/local_pack.h"

namespace fe {
namespace {

struct a_waiting_class {
  a_token_span tokens;  // from the ":" or "{" to the "}"
  a_template_instance* instance;
  const a_template_text* text;
  a_scope* scope;  // the class around it
  an_alignment pack;
};

struct the_waiting_classes {
  std::unordered_map<const a_type*, a_waiting_class> by_type;
  std::unordered_map<const a_scope*, std::vector<a_type*>> by_scope;  // with those that wait no more
  std::unordered_set<const a_type*> specialized;
};

}  // namespace

bool postpone_member_class(a_type* type) {
  if (is_specialized_member_class(type) && innermost_scope().instance) {
    skip_tokens_before({tok_lbrace});
    skip_bracketed_tokens();
    return true;
  }
  const a_scope_stack_entry& around = decl_scope();
  if (around.kind != sck_class_struct_union || innermost_function_scope) return false;
  if (type->originally_unnamed || in_explicit_specialization()) return false;
  a_template_instance* instance = innermost_scope().instance;
  if (!instance || instance_around(around.il_scope) != instance) return false;
  const size_t body = end_of_expression(curr_token == tok_colon, {tok_lbrace, tok_semicolon});
  if (peek_token(body).kind != tok_lbrace) return false;
  const size_t end = distance_behind_brackets(body);
  if (peek_token(end).kind != tok_semicolon) return false;
  auto& waiting = run_state<the_waiting_classes>();
  waiting.by_type[type] = {skip_tokens(end), instance, innermost_scope().template_text, around.il_scope,
                           pragma_pack_alignment()};
  waiting.by_scope[around.il_scope].push_back(type);
  return true;
}

bool define_member_class(a_type* type) {
  auto& waiting = run_state<the_waiting_classes>().by_type;
  const auto found = waiting.find(type);
  if (found == waiting.end()) return false;
  const a_waiting_class definition = found->second;
  waiting.erase(found);
  check_stack();
  const an_error_trap_pause errors_are_given;
  const a_scoped_value access(is_access_ignored, false);
  const a_scoped_value naming(naming_class, nullptr);
  const a_scope_depth_guard scopes;
  const a_scoped_value pattern(in_template_pattern, false);
  const a_local_pack pack(definition.pack, type->source_corresp.symbol);
  open_template_scope(*definition.instance, definition.text);
  reopen_scope(definition.scope);
  const a_token_replay replay(definition.tokens);
  scan_class_definition(type);
  return true;
}

bool specialize_member_class(a_type* type) {
  auto& state = run_state<the_waiting_classes>();
  const bool is_open = state.by_type.erase(type) > 0 || !type->source_corresp.symbol->defined;
  return is_open && state.specialized.insert(type).second;
}

bool is_specialized_member_class(const a_type* type) {
  return run_state<the_waiting_classes>().specialized.count(type) > 0;
}

void define_classes_within(const a_type* type) {
  const std::vector<a_type*> members = run_state<the_waiting_classes>().by_scope[type->assoc_scope];
  for (a_type* member : members) {
    define_member_class(member);
    if (!member->incomplete) define_classes_within(member);
  }
}

}  // namespace fe
