#include "frontend/decl/type_keywords.h"

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/il/make_types.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

a_type* integer_type_for(const a_type_keywords& keywords) {
  // By a_length: the signed kind, and the unsigned one.
  constexpr an_integer_kind kinds[][2] = {{ik_int, ik_unsigned_int},
                                          {ik_short, ik_unsigned_short},
                                          {ik_long, ik_unsigned_long},
                                          {ik_long_long, ik_unsigned_long_long}};
  const an_integer_kind kind = kinds[int(keywords.length)][keywords.sign == tok_unsigned];
  return keywords.sign == tok_signed ? signed_integer_type(kind) : integer_type(kind);
}

// It was another name of `double` once.
void report_long_float() {
  if (settings.C_dialect == C_dialect_pcc) return;
  if (is_gnu())
    diagnostic(es_discretionary_error, ec_bad_combination_of_type_specifiers);
  else
    diagnostic(ec_nonstandard_long_float);
}

a_type* floating_type_for(const a_type_keywords& keywords) {
  a_float_kind kind = keywords.basic == tok_half    ? fk_half
                      : keywords.basic == tok_float ? fk_float
                                                    : fk_double;
  if (keywords.is_modified()) {
    if (keywords.sign != tok_error || keywords.length != a_length::long_int || kind == fk_half)
      return nullptr;
    if (kind == fk_float) report_long_float();
    kind = kind == fk_float ? fk_double : fk_long_double;
  }
  return keywords.domain == tok_complex     ? complex_type(kind)
         : keywords.domain == tok_imaginary ? imaginary_type(kind)
                                            : float_type(kind);
}

}  // namespace

a_type* type_for(const a_type_keywords& keywords) {
  switch (keywords.basic) {
    case tok_error:
      return keywords.is_nonreal() ? floating_type_for(keywords) : integer_type_for(keywords);
    case tok_int:
      return integer_type_for(keywords);
    case tok_char:
      if (keywords.length != a_length::plain) return nullptr;
      if (keywords.sign == tok_error) return integer_type(plain_char_int_kind);
      return integer_type(keywords.sign == tok_signed ? ik_signed_char : ik_unsigned_char);
    case tok_half:
    case tok_float:
    case tok_double:
      return floating_type_for(keywords);
    case tok_void:
      return keywords.is_modified() ? nullptr : void_type();
    case tok_c99_bool:
      return keywords.is_modified() ? nullptr : bool_type();
    case tok_wchar_t:
      return keywords.is_modified() ? nullptr : character_type(chk_wchar_t);
    case tok_char16_t:
      return keywords.is_modified() ? nullptr : character_type(chk_char16_t);
    case tok_char32_t:
      return keywords.is_modified() ? nullptr : character_type(chk_char32_t);
    case tok_int64:
      if (keywords.length != a_length::plain) return nullptr;
      return integer_type_for(
          {tok_int, keywords.sign, targ_sizeof_long == 8 ? a_length::long_int : a_length::long_long_int});
    default:
      return nullptr;
  }
}

}  // namespace fe
