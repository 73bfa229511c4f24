/*
 * Reads the contextual words that modify classes and functions in Microsoft mode, and keeps the
 * inheritance kind of a class consistent with its bases. For a class the work has two steps:
 * scanning collects the words in an a_class_modifiers, and apply_class_modifiers later merges them
 * into the type. Function modifiers go straight into the a_func_info. The words are ordinary
 * identifiers to the lexer, so the scanners compare their text and, for classes, look ahead before
 * consuming any.
 */
#include "frontend/decl/microsoft_modifiers.h"

#include <utility>

#include "frontend/il/entity_lists.h"
#include "frontend/lex/scanner.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Indexed by an_inheritance_kind, so the order must follow that enumeration.
constexpr std::string_view inheritance_words[] = {"", "__single_inheritance", "__multiple_inheritance",
                                                  "__virtual_inheritance"};

// One underscore will do.
an_inheritance_kind curr_inheritance_kind() {
  for (const an_inheritance_kind kind : {ihk_single, ihk_multiple, ihk_virtual})
    if (curr_token_is_identifier_string(inheritance_words[kind]) ||
        curr_token_is_identifier_string(inheritance_words[kind].substr(1)))
      return kind;
  return ihk_any;
}

bool has_modifiers() {
  return settings.microsoft_mode && is_cplusplus() && settings.microsoft_version > 1399;
}

bool is_class_modifier(const a_cached_token& token) {
  return token.kind == tok_identifier &&
         (token.header->text() == "abstract" || token.header->text() == "sealed");
}

// The weakest kind that still fits the bases. A single base passes on its own need: a class
// derived from one that has two bases needs ihk_multiple itself.
an_inheritance_kind least_inheritance_kind(const a_type* type) {
  const a_class_type_supplement& info = *type->class_type_supplement;
  if (info.virtual_base_classes) return ihk_virtual;
  const a_base_class* base = info.base_classes;
  if (!base) return ihk_any;
  return base->next ? ihk_multiple : least_inheritance_kind(base->type);
}

// False for a repeated one.
bool set_modifier(bool& modifier, an_error_code repetition) {
  if (modifier) diagnostic(repetition);
  return !std::exchange(modifier, true);
}

}  // namespace

void scan_inheritance_kind(a_class_modifiers& modifiers, bool is_enum) {
  const an_inheritance_kind kind =
      settings.microsoft_mode && is_cplusplus() ? curr_inheritance_kind() : ihk_any;
  if (kind == ihk_any) return;
  if (is_enum)
    diagnostic(ec_inheritance_kind_ignored_on_enum);
  else
    modifiers.inheritance = kind;
  // The word is consumed even where it is ignored, so that the name behind it can be scanned.
  get_token();
}

size_t distance_behind_class_modifiers(size_t distance) {
  while (has_modifiers() && is_class_modifier(peek_token(distance))) ++distance;
  return distance;
}

void scan_class_modifiers(a_class_modifiers& modifiers, bool is_union) {
  if (!has_modifiers() || curr_token != tok_identifier) return;
  size_t count = 0;
  while (is_class_modifier(peek_token(count))) ++count;
  const a_token_kind next = peek_token(count).kind;
  // The words are modifiers only in front of a base list or a body. In `class A sealed;` nothing
  // is consumed, and `sealed` remains an ordinary name.
  if (count == 0 || (next != tok_colon && next != tok_lbrace)) return;
  if (is_union) diagnostic(ec_abstract_or_sealed_on_union);
  for (; count > 0; --count) {
    const bool is_sealed = curr_token_is_identifier_string("sealed");
    set_modifier(is_sealed ? modifiers.is_sealed : modifiers.is_abstract, ec_duplicate_class_modifier);
    get_token();
  }
}

void apply_class_modifiers(const a_class_modifiers& modifiers, a_type* type, a_source_position position) {
  if (!is_class_struct_union_type(type) || !type->class_type_supplement) return;
  a_class_type_supplement& info = *type->class_type_supplement;
  // Or-ing keeps what an earlier declaration of the class has set. Unions stay unmarked, although
  // their modifiers were scanned.
  info.abstract |= modifiers.is_abstract && !is_union_type(type);
  info.sealed |= modifiers.is_sealed && !is_union_type(type);
  if (modifiers.inheritance == ihk_any) return;
  if (info.inheritance_kind != ihk_any && info.inheritance_kind != modifiers.inheritance)
    return pos_diagnostic(ec_inheritance_kind_already_set, position, inheritance_words[info.inheritance_kind],
                          type->source_corresp.symbol);
  info.inheritance_kind = modifiers.inheritance;
  // The bases of an incomplete type aren't known yet, so there is nothing to compare with.
  if (!type->incomplete) check_inheritance_kind(type);
}

void check_inheritance_kind(const a_type* type) {
  const an_inheritance_kind kind = type->class_type_supplement->inheritance_kind;
  // Relies on the enumeration rising from single to multiple to virtual. `__single_inheritance` on
  // a class with two bases is reported, as ihk_single is less than ihk_multiple.
  if (kind != ihk_any && kind < least_inheritance_kind(type))
    pos_diagnostic(ec_invalid_inheritance_kind_for_class, type->source_corresp.decl_position,
                   inheritance_words[kind], type->source_corresp.symbol);
}

void scan_function_modifiers(a_func_info& info) {
  if (!has_modifiers()) return;
  for (;; get_token()) {
    bool* modifier = curr_token_is_identifier_string("abstract")   ? &info.is_abstract
                     : curr_token_is_identifier_string("override") ? &info.is_override
                     : curr_token_is_identifier_string("sealed")   ? &info.is_sealed
                                                                   : nullptr;
    if (!modifier) return;
    // The words come in any order, so the forbidden pair is tested after each new one. A repeated
    // word gets only its own diagnostic.
    if (set_modifier(*modifier, ec_duplicate_function_modifier) && info.is_abstract && info.is_sealed)
      diagnostic(ec_function_modifiers_abstract_and_sealed);
  }
}

}  // namespace fe
