// Expands parameter packs.
#include "frontend/templates/packs.h"

#include <algorithm>
#include <utility>

#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_symbol* enter_pack(a_locator name, a_pack* pack) {
  name.symbol = nullptr;
  a_symbol* symbol = enter_symbol(sk_pack, name, depth_scope_stack, /*quiet=*/true);
  symbol->defined = symbol->referenced = true;
  symbol->pack = pack;
  any_packs = true;
  return symbol;
}

// Those that are being scanned within each other.
thread_local const a_pack_expansion* innermost_expansion = nullptr;

// Of a pattern, where a parameter stands for itself. One that is a template may be a pack.
bool is_pack_parameter(const a_symbol* symbol) {
  if (!symbol) return false;
  if (symbol->kind == sk_type && symbol->type->kind == tk_template_param)
    return symbol->type->template_param->is_pack;
  if (symbol->kind == sk_constant && symbol->constant->kind == ck_template_param)
    return symbol->constant->template_param->is_pack;
  return symbol->kind == sk_class_template && symbol->templ->kind == templk_template_param;
}

}  // namespace

// Also where the name means an element at the moment: an expansion within another one goes through the whole
// pack.
a_symbol* pack_named(const a_symbol_header* name) {
  a_symbol* symbol = innermost_ordinary_name(name);
  if (!symbol || symbol->kind == sk_pack) return symbol;
  for (const a_pack_expansion* expansion = innermost_expansion; expansion;
       expansion = expansion->enclosing_) {
    if (symbol->scope_number != expansion->scope_) continue;
    for (a_symbol* pack : expansion->packs_)
      if (pack->header == name) return pack;
  }
  return nullptr;
}

namespace {

// What is in error, as all arguments of a template on trial, stands for any number of elements.
bool is_in_error(const a_pack& pack) {
  if (pack.size() != 1) return false;
  if (pack.is_of_function) {
    const a_symbol& parameter = *pack.parameters[0];
    return is_error_type(parameter.kind == sk_variable ? parameter.variable->type : parameter.type);
  }
  const a_template_arg& element = pack.elements[0];
  switch (element.kind) {
    case tpk_type:
      return is_error_type(element.type);
    case tpk_nontype:
      return element.constant->kind == ck_error;
    case tpk_template:
      return element.templ->kind == templk_template_param;
  }
  return false;
}

struct a_pack_search {
  std::vector<a_symbol*> packs;
  size_t parameters = 0;  // of patterns

  // Expansions within the tokens have their own packs.
  void search(size_t distance, size_t end) {
    check_stack();
    a_pack_search element;
    for (; distance < end; ++distance) {
      const a_cached_token& token = peek_token(distance);
      size_t last = distance;  // of brackets
      if (token.kind == tok_identifier) {
        element.note(token.header);
        if (names_template(distance)) last = end_of_template_arguments(++distance) - 1;
      } else if (token.kind == tok_lparen || token.kind == tok_lbracket || token.kind == tok_lbrace) {
        last = distance_behind_brackets(distance) - 1;
      } else if (token.kind == tok_sizeof && peek_token(distance + 1).kind == tok_ellipsis) {
        distance = last = distance_behind_brackets(distance + 2) - 1;
      } else if (token.kind == tok_comma || token.kind == tok_ellipsis) {
        if (token.kind == tok_comma) take(element);
        element = {};
      }
      last = std::min(last, end);
      if (last > distance) element.search(distance + 1, last);
      distance = std::max(distance, last);
    }
    take(element);
  }

 private:
  void note(const a_symbol_header* name) {
    a_symbol* pack = pack_named(name);
    if (pack && pack->kind == sk_pack) packs.push_back(pack);
    parameters += in_template_pattern && is_pack_parameter(innermost_ordinary_name(name));
  }

  void take(const a_pack_search& element) {
    packs.insert(packs.end(), element.packs.begin(), element.packs.end());
    parameters += element.parameters;
  }
};

}  // namespace

void note_ellipses(const a_token_span& tokens) {
  for (size_t place = tokens.first; place < tokens.end && !any_packs; ++place)
    any_packs = (*tokens.tokens)[place].kind == tok_ellipsis;
}

void note_ellipses_ahead() {
  for (size_t distance = 0; !any_packs; ++distance) {
    const a_token_kind kind = peek_token(distance).kind;
    any_packs = kind == tok_ellipsis;
    if (kind == tok_lbrace || kind == tok_semicolon || kind == tok_end_of_source) return;
  }
}

size_t distance_of_ellipsis() {
  const std::initializer_list<a_token_kind> ends = {tok_ellipsis, tok_comma, tok_rparen};
  const size_t end = end_of_expression(0, ends);
  if (peek_token(end).kind == tok_ellipsis) return end;
  // int (&... rows)[N]
  for (size_t distance = 0; distance < end; ++distance) {
    if (peek_token(distance).kind != tok_lparen) continue;
    const size_t ellipsis = skip_pointer_operators(distance + 1);
    if (peek_token(ellipsis).kind == tok_ellipsis && peek_token(ellipsis + 1).kind == tok_identifier)
      return ellipsis;
    distance = distance_behind_brackets(distance) - 1;
  }
  return end;
}

a_first_expansion first_expansion_of_list() {
  const size_t ellipsis = any_packs ? distance_of_ellipsis() : 0;
  if (ellipsis == 0 || peek_token(ellipsis).kind != tok_ellipsis) return a_first_expansion::none;
  for (size_t distance = 0; distance < ellipsis; ++distance) {
    const a_cached_token& token = peek_token(distance);
    const a_symbol* pack = token.kind == tok_identifier ? pack_named(token.header) : nullptr;
    const bool is_value = pack && pack->kind == sk_pack &&
                          (pack->pack->is_of_function || (ellipsis == 1 && pack->pack->kind == tpk_nontype));
    if (is_value) return a_first_expansion::of_values;
  }
  return a_first_expansion::of_parameters;
}

void declare_pack(a_locator name, const a_template_arg& argument) {
  auto* pack = alloc_record<a_pack>();
  pack->kind = argument.kind;
  pack->elements = argument.pack;
  enter_pack(name, pack);
}

a_pack& declare_parameter_pack(a_locator name) {
  auto* pack = alloc_record<a_pack>();
  pack->is_of_function = true;
  enter_pack(name, pack);
  return *pack;
}

a_pack_expansion::a_pack_expansion(std::initializer_list<a_token_kind> ends, bool is_parameter) {
  if (!any_packs) return;
  length_ = end_of_expression(0, ends);
  const size_t ellipsis = is_parameter ? distance_of_ellipsis() : length_ - 1;
  if (length_ < 2 || ellipsis >= length_ || peek_token(ellipsis).kind != tok_ellipsis) return;
  a_pack_search search;
  search.search(0, ellipsis);
  if (is_parameter) search.search(std::min(ellipsis + 2, length_), length_);  // the bounds behind the name
  packs_ = std::move(search.packs);
  if (packs_.empty()) {
    const bool is_variadic = is_parameter && ellipsis + 1 == length_;  // (T t...)  has no packs
    const bool is_in_template = in_template_pattern || innermost_scope().instance;
    if (search.parameters || is_variadic || !is_in_template) return;
    pos_diagnostic(ec_expansion_contains_no_packs, peek_token(ellipsis).position);
    if (in_template_pattern) return;
  }
  is_expansion_ = true;
  has_unknown_packs_ = search.parameters > 0 && !packs_.empty();
  const auto first = std::find_if(packs_.begin(), packs_.end(),
                                  [](const a_symbol* pack) { return !is_in_error(*pack->pack); });
  count_ = first == packs_.end() ? 1 : (*first)->pack->size();
  for (auto pack = first; pack != packs_.end(); ++pack) {
    if ((*pack)->pack->size() == (*first)->pack->size() || is_in_error(*(*pack)->pack)) continue;
    diagnostic(ec_pack_length_mismatch, (*pack)->name(), (*first)->name());
    count_ = 0;
  }
  pattern_ = tokens_since(curr_token_place());
  pattern_.end = pattern_.first + (is_parameter ? length_ : length_ - 1);
  enclosing_ = std::exchange(innermost_expansion, this);
}

void a_pack_expansion::close_element() {
  if (!replay_) return;
  if (curr_token != tok_end_of_source) syntax_error(ec_exp_comma);
  pop_scopes_down_to(depth_);
  replay_.reset();
}

bool a_pack_expansion::go_to_next_element() {
  close_element();
  if (next_ == count_) return false;
  depth_ = depth_scope_stack;
  push_scope(sck_template_declaration);
  scope_ = innermost_scope().number;
  for (const a_symbol* symbol : packs_) {
    const a_pack& pack = *symbol->pack;
    const size_t element = is_in_error(pack) ? 0 : next_;
    if (pack.is_of_function)
      enter_copy_of_symbol(pack.parameters[element], depth_scope_stack, /*quiet=*/true);
    else
      declare_argument({symbol->header, symbol->position}, pack.elements[element]);
  }
  ++next_;
  // The elements belong to the expression and the function around them.
  an_expr_stack_entry* const expressions = expr_stack;
  const a_body_in_progress body = curr_body;
  replay_.emplace(pattern_);
  expr_stack = expressions;
  curr_body = body;
  return true;
}

bool a_pack_expansion::is_at_expansion() const {
  return std::any_of(packs_.begin(), packs_.end(), [this](const a_symbol* symbol) {
    const a_pack& pack = *symbol->pack;
    return !pack.is_of_function && !is_in_error(pack) && pack.elements[next_ - 1].is_expansion;
  });
}

a_pack_expansion::~a_pack_expansion() {
  close_element();
  if (!is_expansion_) return;
  innermost_expansion = enclosing_;
  skip_tokens(length_);
}

size_t scan_size_of_pack() {
  get_token();
  required_token(tok_lparen, ec_exp_lparen);
  const a_symbol* symbol = curr_token == tok_identifier ? pack_named(locator_for_curr_id.header) : nullptr;
  const bool is_pack = symbol && symbol->kind == sk_pack;
  if (!is_pack) {
    const bool is_in_template = in_template_pattern || innermost_scope().instance;
    diagnostic(is_in_template ? ec_sizeof_operand_not_parameter_pack
                              : ec_sizeof_pack_in_non_variadic_context);
  }
  if (curr_token == tok_identifier) get_token();
  return is_pack ? symbol->pack->size() : 0;
}

}  // namespace fe
