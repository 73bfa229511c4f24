// The tokens of a declaration, before it is scanned.
#include "frontend/templates/lookahead.h"

#include <algorithm>

#include "frontend/decl/declarations.h"
#include "frontend/decl/microsoft_modifiers.h"
#include "frontend/lex/token_stream.h"
#include "frontend/symbols/access.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/partial_specializations.h"
#include "frontend/types/predicates.h"

namespace fe {

// Peeks at the tokens of a declaration to tell what it declares and which class made from a
// template it belongs to. Small helpers step over specifiers, attributes and argument lists and
// return the distance behind them, so that one's result can start the next.
// class_around_function() walks to the declared name and hands its distance to class_around(),
// which tries longer and longer beginnings of that name as a type. Only that trial scans tokens,
// and it does so on a replay of them.
bool is_class_key(a_token_kind kind) { return kind == tok_class || kind == tok_struct || kind == tok_union; }

bool befriends() {
  const size_t start = end_of_template_arguments(0);
  // One `inline` may stand before `friend`; other specifiers there make the answer false.
  return peek_token(peek_token(start).kind == tok_inline ? start + 1 : start).kind == tok_friend;
}

// The result is 0 if the current token isn't `template`.
size_t distance_behind_further_parameters() {
  size_t distance = 0;
  while (peek_token(distance).kind == tok_template) distance = end_of_template_arguments(distance + 1);
  return distance;
}

size_t distance_behind_specifiers(size_t distance) {
  for (;; ++distance) {
    switch (peek_token(distance).kind) {
      case tok_const:
      case tok_volatile:
      case tok_extern:
      case tok_static:
      case tok_inline:
      case tok_typedef:
      case tok_register:
      case tok_auto:
        // This continues the loop, not the switch, and so steps to the next token.
        continue;
      default:
        return distance;
    }
  }
}

static size_t distance_behind_attributes(size_t distance) {
  while (peek_token(distance).kind == tok_attribute || peek_token(distance).kind == tok_declspec)
    distance = distance_behind_brackets(distance + 1);
  return distance;
}

size_t distance_behind_class_key(size_t class_key) { return distance_behind_attributes(class_key + 1); }

size_t name_of_class(size_t class_key) {
  if (!is_class_key(peek_token(class_key).kind)) return 0;
  const size_t name = distance_behind_class_key(class_key);
  const size_t end = extent_of_name(name).end;
  const a_token_kind next = peek_token(distance_behind_class_modifiers(end)).kind;
  // An unnamed class, as `struct {`, has an empty name, so that end equals name. 0 can mean "none"
  // because a name stands at least one token behind the class-key.
  return end > name && (next == tok_lbrace || next == tok_colon || next == tok_semicolon) ? name : 0;
}

bool defines_class() {
  if (!is_class_key(curr_token)) return false;
  const size_t name = distance_behind_class_key();
  const a_token_kind next = peek_token(name + 1).kind;
  // A specialisation such as `struct A<T*> {` gives false, since "<" follows the identifier.
  return peek_token(name).kind == tok_identifier && (next == tok_lbrace || next == tok_colon);
}

// In Microsoft's C++ `abstract` and `sealed` may come first.
bool is_class_definition_start() {
  const a_token_kind next = peek_token(distance_behind_class_modifiers(0)).kind;
  return next == tok_lbrace || next == tok_colon;
}

namespace {

// What is private may be defined outside its class, too.
a_class_around class_named_by(size_t start, size_t end) {
  a_token_span tokens = tokens_since(curr_token_place());
  // The end has to be set before the start moves, as both distances count from the same token.
  tokens.end = tokens.first + end;
  tokens.first += start;
  const a_token_replay replay(tokens);
  const a_delayed_access_check nobody_asks;
  const a_type* type = f_skip_typerefs(type_name());
  return {is_class_struct_union_type(type) ? type->class_type_supplement->instance : nullptr, tokens};
}

// As in `T (&A<T>::items())[4]` and `T (A<T>::max)()`. Otherwise the "(" opens the parameters.
bool encloses_declarator(size_t parenthesis) {
  const a_token_kind first = peek_token(parenthesis + 1).kind;
  if (first == tok_star || first == tok_ampersand || first == tok_and_and) return true;
  return peek_token(distance_behind_brackets(parenthesis)).kind == tok_lparen;
}

// Behind a type come the declarator or more specifiers.
bool ends_declared_name(const a_name_extent& extent) {
  const size_t end = distance_behind_attributes(extent.end);
  const a_token_kind next = peek_token(end).kind;
  // In `A<T>::operator=` the name stops right behind its last `::`, so the operator is the member.
  // In `A<T> operator+` the class is only the return type.
  if (next == tok_operator) return extent.end == extent.separator + 1;
  if (next == tok_lparen && encloses_declarator(end)) return false;
  return next != tok_identifier && next != tok_star && next != tok_ampersand && next != tok_and_and &&
         next != tok_gt && next != tok_comma && next != tok_friend && distance_behind_specifiers(end) == end;
}

}  // namespace

a_class_around class_around(size_t name) {
  a_class_around found;
  const size_t last = extent_of_name(name).separator;
  for (size_t distance = name; distance < last;) {
    const bool is_template = names_template(distance);
    distance = is_template ? end_of_template_arguments(distance + 1) : distance + 1;
    if (!is_template || distance > last) continue;
    const a_class_around named = class_named_by(name, distance);
    if (named.instance) found = named;
    // For `A<int>::B<U>::f` the walk passes `A<int>`, which isn't dependent, and stops at
    // `A<int>::B<U>`, which replaces it as the result.
    if (!named.instance || named.instance->type->class_type_supplement->is_dependent) break;
  }
  return found;
}

// The name of a function is the first that a "(", "=", ";", "[" or "{" follows.
a_class_around class_around_function() {
  for (size_t distance = 0;;) {
    const a_token_kind kind = peek_token(distance).kind;
    if (kind == tok_attribute || kind == tok_declspec || kind == tok_decltype || kind == tok_typeof) {
      // Names inside these brackets aren't the declared one.
      distance = distance_behind_brackets(distance + 1);
      continue;
    }
    if (kind == tok_lparen && encloses_declarator(distance)) {
      ++distance;
      continue;
    }
    if (kind == tok_lparen || kind == tok_assign || kind == tok_semicolon || kind == tok_lbrace ||
        kind == tok_end_of_source)
      return {};
    const a_name_extent extent = extent_of_name(distance);
    if (extent.has_arguments && ends_declared_name(extent)) return class_around(distance);
    // The extent is empty at a token such as `*`, and the walk must still move on.
    distance = std::max(extent.end, distance + 1);
  }
}

}  // namespace fe
