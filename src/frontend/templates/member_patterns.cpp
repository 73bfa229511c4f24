// Scans the member's declaration once more, among the names of its class.
#include "frontend/templates/member_patterns.h"

#include <map>
#include <optional>
#include <unordered_map>
#include <vector>

#include "frontend/decl/declarations.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/error_trap.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/scopes.h"

namespace fe {
namespace {

// A message about such a scan, which can only be fatal, is content with less.
thread_local bool is_scanning = false;

bool opens(a_token_kind kind) { return kind == tok_lbrace || kind == tok_lparen || kind == tok_lbracket; }
bool closes(a_token_kind kind) { return kind == tok_rbrace || kind == tok_rparen || kind == tok_rbracket; }
bool is_access_specifier(a_token_kind kind) {
  return kind == tok_public || kind == tok_protected || kind == tok_private;
}

// The declarations of each class template, by the places of their words.
struct the_declarations {
  using a_place = std::pair<a_seq_number, a_column_number>;
  std::unordered_map<const a_template*, std::map<a_place, a_token_span>> by_template;
};

// Each reaches from behind the end of the member before it to the ";" or body behind the name.
std::map<the_declarations::a_place, a_token_span> declarations_in(const a_token_span& class_body) {
  std::map<the_declarations::a_place, a_token_span> declarations;
  std::vector<a_source_position> words;
  const a_token_cache& tokens = *class_body.tokens;
  a_token_span declaration{class_body.tokens, 0, 0};
  int depth = 0;
  for (size_t place = class_body.first; place < class_body.end; ++place) {
    const a_token_kind kind = tokens[place].kind;
    if (depth == 1 && (kind == tok_semicolon || kind == tok_lbrace || kind == tok_colon)) {
      declaration.end = place;
      for (const a_source_position word : words)
        declarations.emplace(the_declarations::a_place(word.seq, word.column), declaration);
      words.clear();
    }
    depth += opens(kind) - closes(kind);
    if (depth != 1) continue;
    const bool is_label = kind == tok_colon && is_access_specifier(tokens[place - 1].kind);
    if (kind == tok_lbrace || kind == tok_rbrace || kind == tok_semicolon || is_label)
      declaration.first = place + 1;
    words.push_back(tokens[place].position);
  }
  return declarations;
}

std::optional<a_token_span> declaration_at(const a_template& class_template, a_source_position name) {
  auto& by_template = run_state<the_declarations>().by_template;
  const auto known = by_template.find(&class_template);
  const auto& declarations =
      known != by_template.end()
          ? known->second
          : by_template.emplace(&class_template, declarations_in(class_template.definition.tokens))
                .first->second;
  const auto found = declarations.find({name.seq, name.column});
  return found == declarations.end() ? std::nullopt : std::optional(found->second);
}

// By the names that one of its declarations gives them.
void declare_parameters_as_themselves(const a_template& templ, const a_template_param_list& params) {
  push_scope(sck_template_declaration);
  for (size_t i = 0; i < params.size(); ++i)
    if (params[i].name)
      declare_argument({params[i].name, params[i].position},
                       parameter_as_argument(templ, params[i], int(i) + 1));
}

// Null after an error.
const a_type* scan_declared_type(const a_token_span& declaration, a_decl_context context) {
  const an_error_trap trap;
  const a_scoped_value pattern(in_template_pattern, true);
  const a_token_replay replay(declaration);
  const a_decl_specifiers specifiers = decl_specifiers(context);
  a_decl_parse_state state(specifiers, context);
  declarator(state);
  return trap.has_caught() ? nullptr : state.type;
}

}  // namespace

const a_type* type_in_class_template(const a_symbol& member) {
  const a_template_instance* instance =
      member.member_of ? instance_of_class_scope(*member.member_of) : nullptr;
  if (!instance || !instance->source || !instance->source->definition.exists() || is_scanning ||
      depth_scope_stack < file_scope_depth)
    return nullptr;
  const std::optional<a_token_span> declaration = declaration_at(*instance->source, member.position);
  if (!declaration || (*declaration->tokens)[declaration->first].kind == tok_template) return nullptr;
  const a_scoped_value scanning(is_scanning, true);
  const a_scope_depth_guard scopes;
  reopen_scope(member.member_of);
  const a_scoped_value level(decl_scope_level, depth_scope_stack);
  declare_parameters_as_themselves(*instance->source, *instance->source->definition.params);
  return scan_declared_type(*declaration, a_decl_context::member);
}

const a_type* type_in_definition(a_template_instance& class_instance, const a_template_text& definition) {
  const a_scoped_value scanning(is_scanning, true);
  const a_scope_depth_guard scopes;
  open_template_scope(class_instance, &definition);
  const a_scoped_value level(decl_scope_level, decl_level_around_class());
  declare_parameters_as_themselves(*class_instance.source, *definition.params);
  const a_delayed_access_check nobody_asks;
  return scan_declared_type(definition.tokens, a_decl_context::ordinary);
}

}  // namespace fe
