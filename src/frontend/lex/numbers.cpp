// Turns a preprocessing number into an integer or floating constant.
#include <charconv>
#include <optional>

#include "frontend/diag/severity.h"
#include "frontend/driver/settings.h"
#include "frontend/host/characters.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/literals.h"
#include "frontend/lex/scanner.h"
#include "frontend/preproc/extensions.h"
#include "frontend/types/floats.h"
#include "frontend/types/integers.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The values are the bases themselves, as from_chars and the octal loop use them.
enum a_radix { octal = 8, decimal = 10, hexadecimal = 16 };

// A `sized_kind` decides the type by itself, except in `#if`, where every constant has the widest
// kind.
struct an_integer_suffix {
  bool is_unsigned = false;
  int longs = 0;
  std::optional<an_integer_kind> sized_kind;
};

// The types that an integer literal may have, in the order in which they are tried.
struct an_integer_candidate {
  an_integer_kind kind;
  bool is_unsigned;
  int longs;
};
// The first that fits wins, so smaller kinds must stay in front. `longs` is compared with the
// number of `l` in the suffix, which thus rules out the shorter kinds.
constexpr an_integer_candidate integer_candidates[] = {
    {ik_int, false, 0},          {ik_unsigned_int, true, 0}, {ik_long, false, 1},
    {ik_unsigned_long, true, 1}, {ik_long_long, false, 2},   {ik_unsigned_long_long, true, 2},
};

// Reads the token from left to right; each take function shortens `rest_` from the front. `rest_`
// stays a view of the token's text, so its start can be turned into a position for a message.
class a_number_reader {
 public:
  a_number_reader(const a_pp_token& token, a_constant& constant)
      : token_(token), constant_(constant), rest_(token.text()) {}

  a_token_kind convert() {
    is_hex_ = rest_.size() > 1 && rest_[0] == '0' && to_lower(rest_[1]) == 'x';
    if (is_hex_) rest_.remove_prefix(2);
    const std::string_view digits = take_digits(is_hex_);
    const char next = rest_.empty() ? '\0' : to_lower(rest_[0]);
    // `10i64` is an integer with a size, but `10i` is imaginary, so this must be asked before the
    // letter `i` leads to convert_float.
    if (next == 'i' && settings.microsoft_mode && rest_.size() > 1 && is_digit(rest_[1])) {
      convert_integer(digits);
      return tok_int_constant;
    }
    // Hexadecimal digits include `e`, so `0x1e` is an integer and only `p` begins an exponent
    // there.
    if (next == '.' || next == exponent_letter() || (!is_hex_ && (next == 'i' || next == 'j'))) {
      convert_float(!digits.empty());
      return tok_float_constant;
    }
    convert_integer(digits);
    return tok_int_constant;
  }

 private:
  char exponent_letter() const { return is_hex_ ? 'p' : 'e'; }

  // Takes a letter of either case.
  bool take(char c) {
    if (rest_.empty() || to_lower(rest_[0]) != c) return false;
    rest_.remove_prefix(1);
    return true;
  }

  std::string_view take_digits(bool hex) {
    size_t length = 0;
    while (length < rest_.size() && (hex ? is_hex_digit(rest_[length]) : is_digit(rest_[length]))) ++length;
    const std::string_view digits = rest_.substr(0, length);
    rest_.remove_prefix(length);
    return digits;
  }

  void fail(an_error_code message, const char* location) {
    pos_diagnostic(message, position_within(token_, location));
    set_error_constant(constant_);
  }

  // Microsoft's "i64" and its kin.
  void take_size(an_integer_suffix& suffix) {
    const char* const letter = rest_.data();
    take('i');
    const std::string_view digits = take_digits(false);
    const std::pair<std::string_view, an_integer_kind> sizes[] = {
        {"8", ik_signed_char},
        {"16", ik_short},
        {"32", ik_int},
        {"64", targ_sizeof_long == 8 ? ik_long : ik_long_long}};
    // Relies on each unsigned kind following its signed one directly in the enumeration.
    for (const auto& [size, kind] : sizes)
      if (digits == size) suffix.sized_kind = suffix.is_unsigned ? an_integer_kind(kind + 1) : kind;
    // Reported, but not fatal: the type is then chosen as if no size had been written.
    if (!suffix.sized_kind) pos_diagnostic(ec_bad_suffix, position_within(token_, letter));
  }

  an_integer_suffix take_integer_suffix() {
    an_integer_suffix suffix;
    char first_l = '\0';
    // Takes one `u` and up to two `l` in either order. Anything more stays in `rest_`, and
    // convert_integer reports it.
    for (;;) {
      const char letter = rest_.empty() ? '\0' : rest_[0];
      if (settings.microsoft_mode && rest_.size() > 1 && to_lower(rest_[0]) == 'i' && is_digit(rest_[1])) {
        // A size ends the suffix: in `10ui64` the `u` has been taken by then, while a `u` behind
        // the size is left over.
        take_size(suffix);
        return suffix;
      }
      if (!suffix.is_unsigned && take('u')) {
        suffix.is_unsigned = true;
      } else if (suffix.longs < 2 && take('l')) {
        if (++suffix.longs == 1) first_l = letter;
        // `lL` is reported in strict mode only. The letter has been taken already, hence the step
        // back by one.
        if (letter != first_l && settings.strict_ansi_mode)
          pos_diagnostic(ec_bad_suffix, position_within(token_, rest_.data() - 1));
      } else {
        return suffix;
      }
    }
  }

  // Before "long long", a decimal number too large for a "long" was unsigned.
  static bool has_long_long_promotion() { return settings.c99_mode || settings.cpp11_mode; }

  // K&R C's numbers are signed, whatever their bits.
  static an_integer_kind old_integer_kind_for(uint64_t value, a_radix radix, int longs) {
    // With an int of 32 bits, `0xFFFFFFFF` is an int here, though a decimal 4294967295 isn't.
    const an_integer_kind largest_int = radix == decimal ? ik_int : ik_unsigned_int;
    if (longs == 0 && in_range_for_integer_kind(value, largest_int)) return ik_int;
    return in_range_for_integer_kind(value, ik_unsigned_long) ? ik_long : ik_long_long;
  }

  an_integer_kind integer_kind_for(uint64_t value, a_radix radix, an_integer_suffix suffix) const {
    // Comes before the rest, since in `#if` the suffix matters only for the sign; a value too
    // large for the signed kind becomes unsigned.
    if (in_pp_if_expression) {
      const bool is_signed = !suffix.is_unsigned && in_range_for_integer_kind(value, targ_intmax_kind);
      return is_signed ? targ_intmax_kind : targ_uintmax_kind;
    }
    if (suffix.sized_kind) {
      if (!in_range_for_integer_kind(value, *suffix.sized_kind))
        pos_diagnostic(es_warning, ec_integer_too_large, token_.position);
      return *suffix.sized_kind;
    }
    if (settings.C_dialect == C_dialect_pcc && !suffix.is_unsigned && suffix.longs < 2)
      return old_integer_kind_for(value, radix, suffix.longs);
    for (const an_integer_candidate& candidate : integer_candidates) {
      // Unsigned kinds are open to numbers with a `u` and to those that aren't decimal. With an
      // int of 32 bits and a long of 64, 4294967295 skips unsigned int and is a long, while
      // `0xFFFFFFFF` is an unsigned int.
      const bool is_unsigned = suffix.is_unsigned || radix != decimal ||
                               (candidate.kind == ik_unsigned_long && !has_long_long_promotion());
      const bool sign_suits = candidate.is_unsigned ? is_unsigned : !suffix.is_unsigned;
      if (sign_suits && candidate.longs >= suffix.longs && in_range_for_integer_kind(value, candidate.kind)) {
        return candidate.kind;
      }
    }
    // A decimal number without `u` gets here if it fits none of the kinds open to it.
    if (settings.c99_mode) pos_diagnostic(ec_c99_constant_in_unsigned_long_long_range, token_.position);
    return ik_unsigned_long_long;
  }

  void convert_integer(std::string_view digits) {
    // Only `0x` without digits comes here like this, for instance `0xg`.
    if (digits.empty()) return fail(ec_bad_hex_digit, token_.start);
    const an_integer_suffix suffix = take_integer_suffix();
    if (!rest_.empty()) return fail(ec_extra_chars_on_number, rest_.data());
    if (suffix.longs == 2 && settings.strict_ansi_mode && !settings.long_long_is_standard)
      pos_diagnostic(strict_severity(), ec_nonstd_long_long, token_.position);

    // A plain `0` counts as octal, so `non_arithmetic` is set for it as well; `is_simple_zero`
    // tells it from `00`, `0x0` and `0L`.
    const a_radix radix = is_hex_ ? hexadecimal : digits[0] == '0' ? octal : decimal;
    const char* const end_of_digits = digits.data() + digits.size();
    uint64_t value = 0;
    // from_chars stops at the first character that is no digit of the radix, so `end` falls short
    // for `08`, at the 8. A value that is too large still passes over all its digits and shows
    // only in `failure`.
    const auto [end, failure] = std::from_chars(digits.data(), end_of_digits, value, radix);
    if (end != end_of_digits && settings.C_dialect == C_dialect_pcc) {
      value = 0;  // its octal digits go up to 9
      // `019` is 1 * 8 + 9 = 17.
      for (const char digit : digits) value = value * octal + digit_value(digit);
    } else if (end != end_of_digits)
      return fail(ec_bad_octal_digit, end);
    if (failure != std::errc()) return fail(ec_integer_too_large, token_.start);

    const an_integer_kind kind = integer_kind_for(value, radix, suffix);
    set_integer_constant(constant_, wrap_to_integer_kind(value, kind), kind);
    constant_.non_arithmetic = radix != decimal;
    constant_.is_simple_zero = token_.text() == "0";
  }

  // Fraction and exponent; false if the number is malformed.
  bool take_rest_of_float(bool has_digits) {
    if (take('.') && !take_digits(is_hex_).empty()) has_digits = true;
    // Without an exponent a decimal number is complete, but a hexadecimal one such as `0x1.8` is
    // malformed.
    if (!take(exponent_letter())) return !is_hex_;
    if (!take('+')) take('-');
    // An exponent needs digits of its own, and digits in front of it on either side of the point:
    // `1e` and `0x.p1` both fail.
    return !take_digits(false).empty() && has_digits;
  }

  bool take_imaginary_suffix() { return take('i') || take('j'); }

  // May report, so it is called only for a literal without `f` or `l`.
  a_float_kind unsuffixed_float_kind() const {
    if (settings.kiv_opencl_disable_doubleconstant) return fk_float;
    if (cl_khr_fp64_enable) return fk_double;
    pos_diagnostic(ec_opencl_sema_doubleliteral_notexact, token_.position);
    return fk_float;
  }

  // GNU's and Microsoft's compilers take zero for what not even a long double can tell from it, and GNU's for
  // each hexadecimal literal that is too small.
  bool counts_as_zero(std::string_view number, const a_float_result& result) const {
    // Overflow never counts as zero, only underflow does.
    if (!result.underflow || (is_hex_ && !is_gnu())) return false;
    return is_hex_ ||
           ((is_gnu() || settings.microsoft_mode) && fp_string_to_float(fk_long_double, number).value == 0);
  }

  void convert_float(bool has_digits) {
    const char* const end_of_digits = rest_.data();
    if (!take_rest_of_float(has_digits)) return fail(ec_bad_float_constant, token_.start);
    // Neither point nor exponent was taken, so this is an integer with an imaginary suffix, such
    // as `3i`.
    if (rest_.data() == end_of_digits) return fail(ec_complex_integral_type, token_.start);
    if (is_hex_ && !settings.hex_floating_point_constants_allowed)
      pos_diagnostic(ec_hex_fp_constant, token_.position);
    // Cut off here, before the suffix is taken, so that the conversion sees the prefix, digits and
    // exponent but no suffix.
    const std::string_view number = token_.text().substr(0, rest_.data() - token_.start);

    bool is_imaginary = take_imaginary_suffix();
    const bool is_float = take('f'), is_long = !is_float && take('l');
    // The imaginary letter may stand on either side: `1.0if` and `1.0fi` are the same. A second
    // one isn't taken and is reported as extra.
    is_imaginary = is_imaginary || take_imaginary_suffix();
    if (!rest_.empty()) return fail(ec_extra_chars_on_number, rest_.data());

    const a_float_kind kind = is_float ? fk_float : is_long ? fk_long_double : unsuffixed_float_kind();
    const a_float_result result = fp_string_to_float(kind, number);
    if (result.is_out_of_range() && !counts_as_zero(number, result))
      return fail(ec_bad_float_value, token_.start);
    // `0x1.000001p0f` needs 25 significant bits, one more than an IEEE float holds, so it gets the
    // warning.
    if (is_hex_ && result.inexact)
      pos_diagnostic(es_warning, result.underflow ? ec_bad_float_value : ec_inexact_fp_conversion,
                     token_.position);
    if (!is_imaginary) return set_float_constant(constant_, result.value, float_type(kind));
    // An imaginary literal is a complex constant whose real part is 0.
    clear_constant(constant_, ck_complex);
    constant_.type = complex_type(kind);
    constant_.complex_value = new_il<an_internal_complex_value>({0, result.value});
  }

  const a_pp_token& token_;
  a_constant& constant_;
  std::string_view rest_;
  bool is_hex_ = false;
};

}  // namespace

a_token_kind conv_number(const a_pp_token& token, a_constant& constant) {
  return a_number_reader(token, constant).convert();
}

bool conv_digit_sequence(std::string_view text, uint64_t& value) {
  const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), value);
  // The whole text must be used up, so `12a` is false, as are an empty text and one with a sign.
  // `value` means something only after true.
  return failure == std::errc() && end == text.data() + text.size();
}

}  // namespace fe
