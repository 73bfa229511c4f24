// GNU C's builtin functions. Some ask about their operands rather than for their values, and so are scanned
// here. Others are constants where their arguments are.
#include "frontend/expr/gnu_builtins.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/calls.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/il/constants.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/lex/scanner.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/compare.h"
#include "frontend/types/floats.h"
#include "frontend/types/folding.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Calls of GNU builtins are dealt with in two ways here. One entry scans the operands itself, for
// builtins that ask for an operand's type or constancy, or that choose between operands. The other
// gets arguments that are already scanned and tries to replace the call by a constant. Both begin
// with builtin_kind_of, which goes from the callee to its routine and from there to a kind. An
// empty result of folding leaves the call as it is, while an error operand says that the arguments
// were wrong.
const a_routine* routine_of(const an_operand& function) {
  return function.is_expression() ? routine_from_function_expr(function.expr) : nullptr;
}

// C's own functions of these names are the builtins, unless the program defines them.
a_builtin_function_kind counterpart_kind(const a_routine& routine) {
  // A routine with an associated scope is a member or otherwise scoped, so only plain functions
  // outside OpenCL can count as C's own.
  if (!settings.gcc_mode || settings.kiv_opencl_language_version != opencl_none || routine.assoc_scope)
    return bfk_none;
  const std::string name = form_name(routine.source_corresp);
  const a_builtin_function_kind kind = name == "abs"      ? bfk_builtin_abs
                                       : name == "strlen" ? bfk_builtin_strlen
                                                          : bfk_none;
  if (kind == bfk_none) return kind;
  a_locator locator = make_locator("__builtin_" + name);
  const a_symbol* builtin = file_scope_id_lookup(locator);
  // The name alone isn't enough. The routine's type must be compatible with that of the symbol
  // with the prefix, so a program's `abs` with other parameters stays an ordinary function. The
  // same holds if no such builtin is declared.
  return builtin && f_types_are_compatible(routine.type, builtin->routine->type) ? kind : bfk_none;
}

// The routine is used without a check for null, so this may be asked only of an operand for which
// builtin_kind_of has found a kind.
a_type* result_type_of(const an_operand& function) { return return_type_of(routine_of(function)->type); }

// Operands that are scanned here.

an_operand scan_choice(bool is_chosen) {
  if (!required_token(tok_comma, ec_exp_comma)) return make_error_operand();
  const auto scan = [] { return scan_expr_full(prec_assignment); };
  // The alternative that isn't chosen must still be parsed to get past its tokens. Scanned as
  // under sizeof, it isn't evaluated.
  return is_chosen ? scan() : in_expr_context(ek_sizeof, scan);
}

// condition , value if it holds , value otherwise
an_operand scan_chosen_expression() {
  const a_stop_token comma(tok_comma);
  // The condition has to be known now, because it decides in which context each alternative behind
  // it is scanned.
  const a_constant value = in_expr_context(ek_init_constant, [] {
    an_operand condition = scan_rvalue(prec_assignment, keep_lvalues);
    if (check_scalar_operand(condition)) do_operand_transformations(condition);
    return extract_constant_from_operand(condition);
  });
  const bool is_known = value.kind != ck_error;
  // A constant whose truth can't be told yet counts as true, so the first alternative is taken.
  const bool holds = is_known && constant_truth_value(value).value_or(true);
  // With a bad condition both calls get false: neither alternative is evaluated, but both are
  // consumed, so that scanning goes on behind them. The result is then an error operand.
  const an_operand first = scan_choice(is_known && holds);
  const an_operand second = scan_choice(is_known && !holds);
  return !is_known ? make_error_operand() : holds ? first : second;
}

// As GNU's <typeclass.h> numbers them.
int type_class(const a_type* type) {
  const bool is_newer_cplusplus = settings.gpp_mode && settings.gnu_version >= 30400;
  // The order of these tests matters, as the first that fits decides.
  if (is_vector_type(type) || is_nullptr_type(type)) return -1;
  // Only newer C++ modes tell bool and enumerations from other integers. An enumeration gives 3
  // there, but 1 in C and in C++ with a gnu_version below 30400.
  if (is_integral_type(type))
    return !is_newer_cplusplus ? 1 : is_bool_type(type) ? 4 : is_enum_type(type) ? 3 : 1;
  if (is_real_floating_type(type)) return 8;
  if (is_nonreal_floating_type(type)) return 9;
  if (is_reference_type(type)) return 6;
  if (is_pointer_type(type)) return 5;
  // Functions and arrays get here undecayed, since scan_unevaluated_operand keeps them. Where they
  // have no number of their own they share the 5 of pointers.
  if (is_function_type(type)) return is_newer_cplusplus ? 10 : 5;
  if (is_array_type(type)) return is_newer_cplusplus ? 14 : 5;
  if (is_union_type(type)) return 13;
  // A pointer to a member function is classed like a struct, with 12, and one to a data member
  // with 7. Before 30400 both are 5.
  if (is_ptr_to_member_type(type))
    return settings.gnu_version < 30400 ? 5 : is_ptr_to_member_function_type(type) ? 12 : 7;
  return is_struct_type(type) ? 12 : 0;
}

an_operand scan_unevaluated_operand() {
  return in_expr_context(ek_sizeof, [] {
    an_operand operand = scan_expr_full(prec_assignment);
    // Without these two flags a function or an array would turn into a pointer, and type_class
    // could no longer tell them apart.
    do_operand_transformations(operand, keep_functions | keep_arrays);
    return operand;
  });
}

// Only the operand's type is used, so the result is a constant even if the operand's value isn't.
an_operand scan_classified_operand(a_type* result_type) {
  const an_operand operand = scan_unevaluated_operand();
  if (operand.is_error()) return operand;
  return make_integer_constant_operand(type_class(operand.type), result_type);
}

// Inside a function the optimiser may learn more of the operand. What it says is only asked of a value that
// can be computed for it without a trace.
an_operand scan_operand_asked_for_constancy(const an_operand& function) {
  an_operand operand = scan_unevaluated_operand();
  if (operand.is_error()) return operand;
  a_type* result_type = result_type_of(function);
  // The address of an object is a constant to the front end, but it isn't counted as one for this
  // question.
  const bool is_constant = operand.is_constant() && operand.constant.kind != ck_address;
  // The answer is put off only for a scalar expression without side effects inside a function.
  // Anything else is answered at once, with 1 for a constant and 0 for the rest.
  const bool may_turn_out_later = innermost_function_scope && !is_constant && is_scalar_type(operand.type) &&
                                  operand.is_expression() && !node_has_side_effects(operand.expr);
  if (!may_turn_out_later) return make_integer_constant_operand(is_constant, result_type);
  // A constant expression can't wait for a later answer, so an operand that is still undecided is
  // an error here.
  if (expr_stack->is_constant_expression()) {
    error_in_operand(ec_bad_constant_function_call, operand);
    return operand;
  }
  // The call is built by hand: the callee is the first operand of the node and the argument is
  // linked behind it. Its value is left open until the optimiser has seen it.
  an_expr_node* callee = make_node_from_operand(function);
  callee->next = make_node_from_operand(operand);
  return make_expression_operand(make_operator_node(eok_call, result_type, callee));
}

// Constants.

// The argument as its parameter gets it, if that is a constant of the kind.
std::optional<a_constant> constant_argument(const an_operand& function, const an_operand& argument,
                                            a_constant_kind kind) {
  // The caller's argument stays unchanged, as only a copy is cast. For an integer parameter a
  // constant 7.9 is first cut to 7, and what is folded is that 7.
  if (!argument.is_constant() || !is_arithmetic_type(argument.type)) return std::nullopt;
  an_operand value = argument;
  // The type is that of the first parameter, also when the second argument of a power is asked
  // for.
  cast_operand(routine_type_info(routine_of(function)->type)->param_type_list->type, value);
  if (!value.is_constant() || value.constant.kind != kind) return std::nullopt;
  return value.constant;
}

std::optional<an_integer_value> fold_integer_function(a_builtin_function_kind kind,
                                                      const a_constant& argument) {
  // The width is that of the converted argument, while the host functions below work on 64 bits.
  const int width = size_of_type(argument.type) * targ_char_bit;
  const an_integer_value bits = argument.integer_value;
  const auto number = static_cast<int64_t>(bits);
  switch (kind) {
    case bfk_builtin_abs:
      // The smallest 32-bit integer has no positive counterpart of that width, so its call is left
      // alone. In C++ no call is folded.
      if (is_cplusplus() || number == std::numeric_limits<int32_t>::min()) return std::nullopt;
      return std::abs(number);
    case bfk_builtin_clz:
      // The host counts zeros in 64 bits, so the surplus is taken off: for a 32-bit 1 it finds 63,
      // and 63 - (64 - 32) is 31. Its result for zero is undefined, hence the separate case, which
      // gives the width.
      return bits ? __builtin_clzll(bits) - (64 - width) : width;
    case bfk_builtin_ctz:
      // Zero needs its own case here too. For 8 the result is 3.
      return bits ? __builtin_ctzll(bits) : width;
    case bfk_builtin_ffs:
      // This counts from one and is defined for zero: 8 gives 4 and 0 gives 0.
      return __builtin_ffsll(bits);
    case bfk_builtin_parity:
      return __builtin_parityll(bits);
    case bfk_builtin_popcount:
      return __builtin_popcountll(bits);
    default:
      return std::nullopt;
  }
}

// The length of the literal that is the argument.
std::optional<size_t> string_length(const an_operand& argument) {
  // The literal may have decayed to a pointer already or still be an array constant. Anything else
  // has no known length.
  const a_constant* string =
      is_pointer_type(argument.type) ? expr_is_pointer_to_string_literal(make_node_from_operand(argument))
      : argument.is_constant() && argument.constant.kind == ck_string ? &argument.constant
                                                                      : nullptr;
  // Counting ends at the first null character, as it would at run time, so "ab\0cd" has length 2.
  return string ? std::optional(std::strlen(string->value)) : std::nullopt;
}

// By repeated squares, where the exponent is a small number.
std::optional<long double> fold_power(long double base, long double exponent) {
  constexpr int largest_exponent = 255;
  // Written as a negated range, the test refuses a NaN as well. It also comes before the
  // conversion to int, which is undefined for values out of range.
  if (!(exponent >= 0 && exponent <= largest_exponent) || exponent != std::trunc(exponent))
    return std::nullopt;
  long double result = 1;
  // Each bit of the exponent stands for one square of the base. With base 3 and exponent 5, binary
  // 101, the result becomes 3, is left alone at 9, and is multiplied by 81 to give 243.
  for (int rest = exponent; rest; rest >>= 1, base *= base)
    if (rest & 1) result *= base;
  // A power that overflows isn't folded.
  return std::isfinite(result) ? std::optional(result) : std::nullopt;
}

std::optional<bool> classify_float(a_builtin_function_kind kind, const an_operand& operand) {
  if (!operand.is_constant()) return std::nullopt;
  const long double value = operand.constant.float_value;
  // float_kind is the index below, so the order of the entries must be that of the kinds.
  constexpr long double smallest_normals[] = {0x1p-14L, std::numeric_limits<float>::min(),
                                              std::numeric_limits<double>::min(),
                                              std::numeric_limits<long double>::min()};
  switch (kind) {
    case bfk_builtin_isnan:
      return std::isnan(value);
    case bfk_builtin_isinf:
      return std::isinf(value);
    case bfk_builtin_isfinite:
      return std::isfinite(value);
    case bfk_builtin_isnormal:
      // The limit depends on the operand's own type: 1e-40 is normal as a double, but not as a
      // float. Zero lies below each limit, and isfinite keeps out NaN and infinity.
      return std::isfinite(value) &&
             std::fabs(value) >= smallest_normals[f_skip_typerefs(operand.type)->float_kind];
    default:
      // fpclassify ends here: its arguments are checked, but the call itself isn't folded.
      return std::nullopt;
  }
}

// These take an argument of any real type, so no prototype checks it.
bool check_classified_argument(a_builtin_function_kind kind, an_arg_operand_list& arguments,
                               a_source_position end) {
  // fpclassify has five results to choose from and then the value. The others have the value
  // alone, so it is the last argument in both cases.
  const bool is_choice = kind == bfk_builtin_fpclassify;
  if (arguments.size() != (is_choice ? 6 : 1)) {
    pos_diagnostic(is_choice ? ec_invalid_builtin_fpclassify_args : ec_call_requires_one_argument, end);
    return false;
  }
  an_operand& value = arguments.back();
  do_operand_transformations(value);
  if (!is_real_floating_type(value.type))
    error_in_operand(
        is_choice ? ec_bad_final_builtin_fpclassify_arg : ec_call_requires_floating_point_argument, value);
  return !value.is_error();
}

an_operand make_float_operand(long double value, a_type* type) {
  a_constant constant;
  set_float_constant(constant, value, type);
  return make_constant_operand(constant);
}

// OpenCL's library has a function for what isn't folded.
std::optional<an_operand> fold_power_call(const an_operand& function, an_arg_operand_list& arguments,
                                          a_source_position end) {
  a_type* type = result_type_of(function);
  const auto base = constant_argument(function, arguments[0], ck_float);
  const auto exponent = constant_argument(function, arguments[1], ck_float);
  if (base && exponent && settings.gcc_mode && settings.gnu_version >= 30400)
    if (const std::optional<long double> power = fold_power(base->float_value, exponent->float_value))
      return make_float_operand(*power, type);
  // Arguments that aren't numbers are left to the checks of an ordinary call.
  const bool are_numbers = is_arithmetic_type(arguments[0].type) && is_arithmetic_type(arguments[1].type);
  if (settings.kiv_opencl_language_version == opencl_none || !are_numbers ||
      expr_stack->is_constant_expression())
    return std::nullopt;
  // The arguments are changed in place. That is fine only because no path behind this loop gives
  // the call back to the caller as unfolded.
  for (an_operand& argument : arguments) {
    do_operand_transformations(argument);
    cast_operand(type, argument);
  }
  return call_builtin_function("pow", arguments, end);
}

}  // namespace

a_builtin_function_kind builtin_kind_of(const an_operand& function) {
  const a_routine* routine = routine_of(function);
  if (!routine) return bfk_none;
  // A kind recorded with the routine goes first. Only a routine without one is compared with C's
  // functions by name.
  return routine->builtin_function_kind ? routine->builtin_function_kind : counterpart_kind(*routine);
}

an_operand scan_gnu_builtin_operands(const an_operand& function) {
  switch (builtin_kind_of(function)) {
    case bfk_choose_expr:
      return scan_chosen_expression();
    case bfk_classify_type:
      return scan_classified_operand(result_type_of(function));
    case bfk_constant_p:
      return scan_operand_asked_for_constancy(function);
    case bfk_va_start:
      return scan_variable_argument_operands(tok_va_start, function.position);
    case bfk_varargs_start:
      return scan_varargs_start_operand(function.position);
    case bfk_va_arg:
      return scan_variable_argument_operands(tok_va_arg, function.position);
    case bfk_va_end:
      return scan_variable_argument_operands(tok_va_end, function.position);
    default:
      // Any kind not listed above is taken for va_copy, so a new builtin that scans its own
      // operands needs its own case.
      return scan_variable_argument_operands(tok_va_copy, function.position);
  }
}

std::optional<an_operand> fold_gnu_builtin_call(const an_operand& function, an_arg_operand_list& arguments,
                                                a_source_position end) {
  const a_builtin_function_kind kind = builtin_kind_of(function);
  if (!is_folded_builtin_kind(kind)) return std::nullopt;
  // A bad argument has had its message, so the call becomes an error without another one.
  if (std::any_of(arguments.begin(), arguments.end(),
                  [](const an_operand& argument) { return argument.is_error(); }))
    return make_error_operand();
  // This must come before arguments are indexed, as nothing else has checked how many the
  // classifying builtins got.
  if (classifies_floats(kind) && !check_classified_argument(kind, arguments, end))
    return make_error_operand();
  a_type* type = result_type_of(function);
  // An empty value stays empty, so each fold can pass on that it found no constant.
  const auto as_integer = [=](auto value) {
    return value ? std::optional(make_integer_constant_operand(*value, type)) : std::nullopt;
  };
  if (classifies_floats(kind)) return as_integer(classify_float(kind, arguments[0]));
  if (kind == bfk_builtin_inf && arguments.empty())
    return make_float_operand(std::numeric_limits<long double>::infinity(), type);
  if (kind == bfk_builtin_pow && arguments.size() == 2) return fold_power_call(function, arguments, end);
  // The builtins below take one argument. A wrong number isn't reported here but left to the
  // ordinary call.
  if (arguments.size() != 1) return std::nullopt;
  const std::optional<size_t> length = string_length(arguments[0]);
  if (kind == bfk_builtin_strlen) return is_cplusplus() ? std::nullopt : as_integer(length);
  // An unknown length doesn't compare equal to 0, so only a literal of length 0 is folded. Any
  // other argument may choose a particular NaN and is left to run time.
  if (kind == bfk_builtin_nan)
    return length == 0
               ? std::optional(make_float_operand(std::numeric_limits<long double>::quiet_NaN(), type))
               : std::nullopt;
  const std::optional<a_constant> number = constant_argument(function, arguments[0], ck_integer);
  return number ? as_integer(fold_integer_function(kind, *number)) : std::nullopt;
}

}  // namespace fe
