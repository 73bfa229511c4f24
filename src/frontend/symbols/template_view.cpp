// Tells which names an instance sees, and looks through an expression for those that its arguments decide on.
//
// Nobody knows any more what a type or value was in the template's text. So the names are looked up, and the
// declarations of local variables are searched in turn; what is no variable, and doesn't belong to a
// namespace, counts as dependent.
#include "frontend/symbols/template_view.h"

#include <functional>

#include "frontend/host/memory.h"
#include "frontend/lex/token_stream.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/template.h"

namespace fe {
namespace {

// Builtins are declared when somebody asks for them, but were always there.
bool is_hidden_from_template(const a_symbol* symbol) {
  return symbol->decl_seq_number > innermost_scope().newest_visible &&
         !(symbol->kind == sk_routine && symbol->routine->builtin_function_kind != bfk_none);
}

class a_dependence_search {
 public:
  explicit a_dependence_search(const a_token_cache& tokens) : tokens_(tokens) {}

  bool finds_in(size_t first, size_t end) {
    check_stack();
    for (size_t place = first; place < end; ++place) {
      const a_token_kind before = place > first ? tokens_[place - 1].kind : tok_error;
      const bool is_member = before == tok_period || before == tok_arrow || before == tok_colon_colon;
      switch (tokens_[place].kind) {
        case tok_identifier:
          if (!is_member && is_dependent(tokens_[place], place)) return true;
          break;
        case tok_this:
        case tok_auto:
        case tok_decltype:
        case tok_typeof:
        case tok_lbrace:
          return true;
        default:
          break;
      }
    }
    return false;
  }

 private:
  bool is_dependent(const a_cached_token& name, size_t place) {
    a_symbol* symbol = innermost_ordinary_name(name.header);
    if (!symbol || class_template_of(symbol) || has_function_template(symbol)) return true;
    const bool is_of_namespace = symbol->member_of ? symbol->member_of->kind == sck_namespace
                                                   : symbol->scope_number == file_scope_number;
    return !is_of_namespace && (symbol->kind != sk_variable || is_declared_so(*symbol, place));
  }

  // By the words before the variable's name.
  bool is_declared_so(const a_symbol& variable, size_t place) {
    while (place > 0 && !(tokens_[place].position == variable.position)) --place;
    if (tokens_[place].header != variable.header || tokens_[place + 1].kind == tok_lbracket) return true;
    const size_t name = place;
    int parentheses = 0;
    for (; place > 0; --place) {
      const a_token_kind kind = tokens_[place - 1].kind;
      parentheses += (kind == tok_rparen) - (kind == tok_lparen);
      if (parentheses < 0 && is_pointer_operator(tokens_[place].kind)) parentheses = 0;  // `T (&t)[2]`
      if (kind == tok_gt || (kind == tok_rbrace && !may_start_declaration(tokens_[place].kind))) return true;
      if (parentheses < 0 || kind == tok_semicolon || kind == tok_lbrace || kind == tok_rbrace) break;
      if (kind == tok_comma && parentheses == 0 && variable.variable->is_parameter) break;
    }
    return place == name || finds_in(place, name);
  }

  static bool is_pointer_operator(a_token_kind kind) {
    return kind == tok_star || kind == tok_ampersand || kind == tok_and_and;
  }

  // Otherwise a "}" before it ends a list of values or a class, and the declaration goes on: `T a{}, b;`
  static bool may_start_declaration(a_token_kind kind) {
    return kind == tok_identifier || kind == tok_colon_colon || is_keyword_token(kind);
  }

  const a_token_cache& tokens_;
};

bool is_before(a_source_position a, a_source_position b) {
  return a.seq < b.seq || (a.seq == b.seq && a.column < b.column);
}

}  // namespace

a_symbol* as_template_sees(a_symbol* symbol) {
  if (!symbol || !innermost_scope().newest_visible) return symbol;
  if (symbol->kind != sk_overloaded_function) return is_hidden_from_template(symbol) ? nullptr : symbol;
  a_symbol* newest = find_overload(symbol, std::not_fn(is_hidden_from_template));
  if (newest == symbol->overloads || !newest) return newest ? symbol : nullptr;
  auto* set = alloc_record<a_symbol>(*symbol);
  set->overloads = newest;
  return set;
}

bool may_depend_on_parameters(a_source_position start, const a_symbol_header* called) {
  const a_token_span here = tokens_since(curr_token_place());
  size_t first = here.end;
  while (first > 0 && !is_before((*here.tokens)[first - 1].position, start)) --first;
  const bool gives_arguments = here.end - first > 1 && (*here.tokens)[first].header == called &&
                               (*here.tokens)[first + 1].kind == tok_lt;
  if (gives_arguments) ++first;
  return first == here.end || a_dependence_search(*here.tokens).finds_in(first, here.end);
}

}  // namespace fe
