// Expands parameter packs.
#include "frontend/templates/packs.h"

#include <algorithm>

#include "frontend/diag/operation_messages.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/scopes.h"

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

}  // namespace

size_t distance_of_ellipsis() { return end_of_expression(0, {tok_ellipsis, tok_comma, tok_rparen}); }

void declare_pack(a_locator name, const a_template_arg_list& elements) {
  auto* pack = alloc_record<a_pack>();
  pack->elements = elements;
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
  if (is_parameter ? distance_of_ellipsis() >= length_
                   : length_ < 2 || peek_token(length_ - 1).kind != tok_ellipsis)
    return;
  for (size_t distance = 0; distance < length_; ++distance) {
    const a_cached_token& token = peek_token(distance);
    const a_symbol* symbol = token.kind == tok_identifier ? innermost_ordinary_name(token.header) : nullptr;
    if (symbol && symbol->kind == sk_pack) packs_.push_back(symbol);
  }
  if (packs_.empty()) return;
  is_expansion_ = true;
  count_ = packs_.front()->pack->size();
  for (const a_symbol* pack : packs_) {
    if (pack->pack->size() == count_) continue;
    diagnostic(ec_pack_length_mismatch, packs_.front()->name(), pack->name());
    count_ = 0;
  }
  pattern_ = tokens_since(curr_token_place());
  pattern_.end = pattern_.first + (is_parameter ? length_ : length_ - 1);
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
  for (const a_symbol* symbol : packs_) {
    const a_pack& pack = *symbol->pack;
    if (pack.is_of_function)
      enter_copy_of_symbol(pack.parameters[next_], depth_scope_stack, /*quiet=*/true);
    else
      declare_argument({symbol->header, symbol->position}, pack.elements[next_]);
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

a_pack_expansion::~a_pack_expansion() {
  close_element();
  if (is_expansion_) skip_tokens(length_);
}

size_t scan_size_of_pack() {
  get_token();
  required_token(tok_lparen, ec_exp_lparen);
  const a_symbol* symbol =
      curr_token == tok_identifier ? innermost_ordinary_name(locator_for_curr_id.header) : nullptr;
  const bool is_pack = symbol && symbol->kind == sk_pack;
  if (!in_template_pattern && !innermost_scope().instance)
    diagnostic(ec_sizeof_pack_in_non_variadic_context);
  else if (!is_pack)
    diagnostic(ec_sizeof_operand_not_parameter_pack);
  if (curr_token == tok_identifier) get_token();
  return is_pack ? symbol->pack->size() : 0;
}

}  // namespace fe
