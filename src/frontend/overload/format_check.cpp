// Walks the format of a function with a `format` attribute, and compares each conversion with its argument.
#include <algorithm>
#include <optional>

#include "frontend/il/make_types.h"
#include "frontend/overload/arguments.h"
#include "frontend/types/compare.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Longer modifiers stand before those that they begin with.
constexpr std::string_view kLengthModifiers[] = {"hh", "h", "ll", "l", "L", "j", "z", "t"};
constexpr std::string_view kFlags = "+- #0";
constexpr size_t kTooLargePosition = 100;

// The type that a conversion takes.
struct an_expectation {
  a_type* type;
  bool through_pointer = false;  // the argument points to the type
  bool is_stored = false;        // and the function writes there
  bool any_sign = false;
};

bool is_one_of(char c, std::string_view set) { return set.find(c) != std::string_view::npos; }

a_type* integer_type_for(std::string_view length, bool is_signed) {
  const an_integer_kind kind = length == "hh"                   ? ik_signed_char
                               : length == "h"                  ? ik_short
                               : length == "l"                  ? ik_long
                               : length == "ll"                 ? ik_long_long
                               : length == "j"                  ? targ_intmax_kind
                               : length == "z" || length == "t" ? targ_ptrdiff_t_int_kind
                                                                : ik_int;
  return is_signed ? integer_type(kind) : other_signedness_integer_type(kind);
}

std::optional<an_expectation> expectation_for(char conversion, std::string_view length, bool scans) {
  a_type* character = character_type(length == "l" ? chk_wchar_t : chk_char);
  if (conversion == 'n') return an_expectation{integer_type_for(length, true), true, true};
  if (conversion == 's' || (conversion == '[' && scans)) return an_expectation{character, true, scans, true};
  a_type* type = nullptr;
  if (is_one_of(conversion, "diuoxX")) type = integer_type_for(length, is_one_of(conversion, "di"));
  if (is_one_of(conversion, "aAeEfFgG"))
    type = float_type(length == "L" ? fk_long_double : scans && length != "l" ? fk_float : fk_double);
  if (conversion == 'c') type = character;
  if (conversion == 'p') type = make_pointer_type(void_type());
  if (!type) return std::nullopt;
  return an_expectation{scans ? type : type_after_integral_promotion(type), scans, scans,
                        is_one_of(conversion, "oxXp")};
}

an_error_severity severity_of_mismatch(const a_type* given, const an_expectation& expected) {
  if (expected.through_pointer) {
    if (!is_pointer_type(given)) return es_warning;
    given = type_pointed_to(given);
    if (expected.is_stored && is_const_qualified_type(given)) return es_warning;
  }
  given = f_skip_typerefs(given);
  const a_type* wanted = expected.type;
  if (f_types_are_compatible(given, wanted)) return es_none;
  if (is_pointer_type(given) &&
      (is_pointer_type(wanted) || (is_integral_type(wanted) && size_of_type(wanted) == size_of_type(given))))
    return es_none;
  if (expected.any_sign && is_integral_type(given) && is_integral_type(wanted) &&
      integral_types_the_same_except_for_signedness(given, wanted))
    return es_none;
  return interchangeable_types(given, wanted) ? es_remark : es_warning;
}

// Each step returns false when the check can't go on.
class a_format_check {
 public:
  a_format_check(an_arg_format kind, std::string_view format, const an_arg_operand_list& arguments,
                 size_t first, a_source_position end)
      : scans_(kind == af_scanf),
        rest_(format),
        arguments_(arguments),
        first_(first),
        next_(first),
        end_(end) {}

  void run() {
    for (size_t at; (at = rest_.find('%')) != std::string_view::npos;) {
      rest_.remove_prefix(at + 1);
      if (!take("%") && !check_conversion()) return;
    }
    if (next_ < arguments_.size() && !positional_seen_)
      pos_diagnostic(ec_too_many_printf_args, arguments_[next_].position);
  }

 private:
  bool take(std::string_view text) {
    if (rest_.substr(0, text.size()) != text) return false;
    rest_.remove_prefix(text.size());
    return true;
  }

  std::string_view take_all_of(std::string_view set) {
    const std::string_view run = rest_.substr(0, rest_.find_first_not_of(set));
    rest_.remove_prefix(run.size());
    return run;
  }

  std::string_view take_digits() { return take_all_of("0123456789"); }

  // The n of "n$".
  std::optional<size_t> take_position() {
    const std::string_view start = rest_;
    const std::string_view digits = take_digits();
    if (digits.empty() || !take("$")) {
      rest_ = start;
      return std::nullopt;
    }
    size_t position = 0;
    for (const char digit : digits) position = std::min(position * 10 + (digit - '0'), kTooLargePosition);
    return position;
  }

  std::string_view take_length() {
    for (const std::string_view modifier : kLengthModifiers)
      if (take(modifier)) return modifier;
    return {};
  }

  // A "]" at the start belongs to the set.
  void skip_scanset() {
    take("^");
    take("]");
    rest_.remove_prefix(std::min(rest_.find(']'), rest_.size()));
  }

  // A width or a precision: digits, or a star for an argument.
  bool check_number() {
    if (!scans_ && take("*")) return check_argument(take_position(), {integer_type(ik_int)});
    take_digits();
    return true;
  }

  bool check_conversion() {
    const std::optional<size_t> position = take_position();
    const bool is_suppressed = scans_ && take("*");
    if (!scans_) take_all_of(kFlags);
    if (!check_number() || (!scans_ && take(".") && !check_number())) return false;
    const std::string_view length = take_length();
    const std::optional<an_expectation> expected =
        rest_.empty() ? std::nullopt : expectation_for(rest_[0], length, scans_);
    if (!expected) {
      if (next_ < arguments_.size()) pos_diagnostic(ec_bad_printf_format_string, arguments_[next_].position);
      return false;
    }
    if (take("["))
      skip_scanset();
    else
      rest_.remove_prefix(1);
    return is_suppressed || check_argument(position, *expected);
  }

  bool check_argument(std::optional<size_t> position, const an_expectation& expected) {
    if (position == 0u) {
      pos_diagnostic(ec_positional_format_specifier_zero, end_);
      return false;
    }
    if (position) {
      next_ = first_ + *position - 1;
      positional_seen_ = true;
    }
    if (next_ >= arguments_.size()) {
      pos_diagnostic(ec_too_few_printf_args, end_);
      return false;
    }
    if (position == kTooLargePosition) return false;
    const an_operand& argument = arguments_[next_++];
    const an_error_severity severity = severity_of_mismatch(argument.type, expected);
    if (severity != es_none) pos_diagnostic(severity, ec_printf_arg_mismatch, argument.position);
    return true;
  }

  const bool scans_;
  std::string_view rest_;
  const an_arg_operand_list& arguments_;
  const size_t first_;
  size_t next_;
  const a_source_position end_;
  bool positional_seen_ = false;
};

}  // namespace

void check_format_string(an_arg_format kind, std::string_view format, const an_arg_operand_list& arguments,
                         size_t first, a_source_position end) {
  a_format_check(kind, format, arguments, first, end).run();
}

}  // namespace fe
