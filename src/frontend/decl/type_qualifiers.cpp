// `const` and its like, and the named address spaces.
#include "frontend/decl/type_qualifiers.h"

#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/keywords.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// What the current token adds to a type's qualifiers, if anything.
a_type_qualifier_set qualifier_for_curr_token() {
  // Only looks at the token and leaves it in place, so is_type_qualifier_start can ask the
  // question without consuming anything. TQ_NONE means that the token is no qualifier here.
  switch (curr_token) {
    case tok_const:
      return TQ_CONST;
    case tok_volatile:
      return TQ_VOLATILE;
    case tok_restrict:
    case tok_gnu_restrict:
      return TQ_RESTRICT;
    case tok_pointer_modifier:
      return memory_attribute(curr_token_text);
    case tok_private:  // in C, a macro for the address space
      return is_opencl() ? getAddressSpaceQualifier(as_private) : TQ_NONE;
    default:
      // This test has to come first, because the result of the lookup below is dereferenced
      // without a check.
      if (!curr_id_is_named_address_space()) return TQ_NONE;
      return getAddressSpaceQualifier(peek_id_lookup(locator_for_curr_id.header)->address_space);
  }
}

constexpr a_type_qualifier_set TQ_MEMORY = TQ_NEAR | TQ_FAR;

}  // namespace

// Consumes one token whatever the outcome, so the loop in collect_type_qualifiers moves on even
// after an error. On a conflict the set stays as it was, and the earlier qualifier wins.
void scan_type_qualifier(a_type_qualifier_set& qualifiers) {
  const a_type_qualifier_set qualifier = qualifier_for_curr_token();
  if (curr_token == tok_gnu_restrict && settings.report_gnu_extensions)
    diagnostic(ec_gnu_restrict_is_nonstandard);
  if ((qualifier & TQ_ADDRESS_SPACE) && (qualifiers & TQ_ADDRESS_SPACE)) {
    diagnostic(ec_multiple_named_address_spaces);
  } else if ((qualifier | (qualifiers & TQ_MEMORY)) == TQ_MEMORY) {
    // Reached when `near` meets `far`: the new bit and the one already there together make up
    // TQ_MEMORY. A `const` behind them brings a bit from outside the mask, so the two sides differ
    // and it passes.
    diagnostic(ec_mem_attrib_incompatible);
  } else {
    // C99 allows a repeated qualifier, so the strict severity is for strict mode without C99.
    // Elsewhere a repetition is a warning.
    const bool is_strict = settings.strict_ansi_mode && !settings.c99_mode;
    if (qualifier & qualifiers & TQ_MEMORY)
      diagnostic(ec_dupl_mem_attrib);
    else if (qualifiers & qualifier)
      diagnostic(is_strict ? strict_severity() : es_warning, ec_dupl_type_qualifier);
    // Also reached after a repetition, which changes nothing in a set of bits.
    qualifiers |= qualifier;
  }
  get_token();
}

// What has no address space is private, so `__private` says nothing unless it is a space of its own.
static a_type_qualifier_set without_implied_address_space(a_type_qualifier_set qualifiers) {
  const bool is_explicit = settings.kiv_opencl_enable_pvt_space && !is_x86_target();
  // Two cases keep the set whole: the space is not private, or private is a space of its own on
  // this target.
  if (address_space_in(qualifiers) != as_private || is_explicit) return qualifiers;
  return qualifiers & ~TQ_ADDRESS_SPACE;
}

// Drops step by step what the type can't take or already implies, and makes the qualified type
// from the rest. Where nothing is left or nothing is allowed, the type comes back as it was.
a_type* apply_qualifiers(a_type* type, a_type_qualifier_set qualifiers, a_source_position position) {
  if (qualifiers == TQ_NONE || is_error_type(type)) return type;
  if (analyze_image_type(type) != not_an_image) {
    pos_diagnostic(ec_type_qualifier_not_allowed, position);
    return type;
  }
  if (is_reference_type(type) && (qualifiers & (TQ_CONST | TQ_VOLATILE))) {
    // Inside an instance the qualifiers go silently. Elsewhere the message depends on whether a
    // reference operator is the current token.
    if (!innermost_scope().instance)
      pos_diagnostic(is_reference_operator(curr_token) ? ec_type_qualifiers_ignored_on_reference
                                                       : ec_useless_type_qualifiers_in_type_name,
                     position);
    // Other bits, such as TQ_RESTRICT, remain and go through the checks below.
    qualifiers &= ~(TQ_CONST | TQ_VOLATILE);
  }
  // What is so anyway needn't be said.
  const bool is_far = is_function_type(type) ? il_header.far_code_pointers : il_header.far_data_pointers;
  // With far pointers as the default, TQ_FAR is dropped and TQ_NEAR stays; otherwise it is the
  // other way round. Functions go by the setting for code, other types by that for data.
  qualifiers &= ~(is_far ? TQ_FAR : TQ_NEAR);
  if (qualifiers == TQ_NONE) return type;
  an_address_space space = address_space_in(qualifiers);
  if (space == as_autothis && !is_function_type(type)) {
    pos_diagnostic(ec_opencl_autoas_not_allowed, position);
    qualifiers &= ~TQ_ADDRESS_SPACE;
    // Without this reset, the test for two address spaces below would complain about a space that
    // has just been dropped.
    space = as_none;
  }
  if (is_function_type(type)) {
    if (space != as_none) {
      pos_diagnostic(ec_named_address_space_on_function_type, position);
    } else {
      pos_diagnostic(ec_cv_qualified_function_type, position);
    }
    // A function type is returned unqualified after either message.
    return type;
  }
  if (space != as_none && address_space_of(type) != as_none) {
    // The same space twice is a warning, and the new mention replaces the one in the type. A
    // different space is an error, and the type keeps its own.
    const bool repeats_space = space == address_space_of(type);
    pos_diagnostic(repeats_space ? es_warning : es_error, ec_multiple_named_address_spaces, position);
    // Now the declaration says so itself, wherever the type has its own from.
    if (repeats_space)
      type = type_without_named_address_space_qualifiers(type);
    else
      qualifiers &= ~TQ_ADDRESS_SPACE;
  }
  if (qualifiers & f_get_type_qualifiers(type) & ~TQ_ADDRESS_SPACE)
    pos_diagnostic(es_remark, ec_dupl_type_qualifier, position);
  // Looks through arrays, so for an array of pointers the question is put to the pointers.
  if ((qualifiers & TQ_RESTRICT) && !restrict_qualifier_is_allowed(skip_array_types(type), position)) {
    qualifiers &= ~TQ_RESTRICT;
  }
  return f_make_qualified_type(type, without_implied_address_space(qualifiers));
}

bool is_type_qualifier_start() { return qualifier_for_curr_token() != TQ_NONE; }

// Collects as many qualifiers as follow one another, possibly none. Unless keep_private is set, a
// private address space that is merely implied is taken out of the result.
a_type_qualifier_set collect_type_qualifiers(bool keep_private) {
  a_type_qualifier_set qualifiers = TQ_NONE;
  for (;;) {
    if (is_type_qualifier_start()) {
      scan_type_qualifier(qualifiers);
    } else if (settings.microsoft_mode && curr_token == tok_inline) {
      // Such an `inline` is reported and skipped without ending the run, so a `const` behind it
      // still counts.
      diagnostic(ec_inline_qualifier_ignored);
      get_token();
    } else {
      break;
    }
  }
  return keep_private ? qualifiers : without_implied_address_space(qualifiers);
}

// Issues its own message whenever it returns false, so the caller has only to drop the qualifier.
// An error type passes without one, as its error is already known.
bool restrict_qualifier_is_allowed(const a_type* type, a_source_position position) {
  if (is_error_type(type)) return true;
  if (is_pointer_type(type) && !is_function_type(type_pointed_to(type))) return true;
  // In g++ mode, a type that is no pointer gets the message about an ignored qualifier if it is a
  // typedef or if this is an instance. A pointer to a function doesn't take this way out.
  const bool may_come_from_elsewhere = type->kind == tk_typeref || innermost_scope().instance;
  if (!is_pointer_type(type) && settings.gpp_mode && may_come_from_elsewhere) {
    pos_diagnostic(ec_restrict_qualifier_ignored, position);
    return false;
  }
  pos_diagnostic(is_pointer_type(type) ? ec_restrict_pointer_to_function : ec_restrict_not_allowed, position);
  return false;
}

}  // namespace fe
