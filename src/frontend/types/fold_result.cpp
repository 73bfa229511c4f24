// Results of folding, the messages about them, and the truth of constants.
#include "frontend/types/fold_result.h"

#include "frontend/driver/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/types/predicates.h"

namespace fe {

// Carries no message: conclude returns false before it looks at anything else.
a_fold_result a_fold_result::refused() {
  a_fold_result result;
  result.folded = false;
  return result;
}

// `folded` stays true, or conclude would return before it reached the message. The value is left
// unset and is not stored on any path.
a_fold_result a_fold_result::failed(an_error_code error) {
  a_fold_result result;
  result.message = error;
  result.severity = es_error;
  return result;
}

a_fold_result a_fold_result::integer(a_wide_integer value, a_type* type) {
  a_fold_result result;
  set_integer_constant(result.value, static_cast<an_integer_value>(value), type);
  return result;
}

// Takes ec_no_error as nothing to say, so the outcome of a check can be passed in directly.
void a_fold_result::warn(an_error_code warning) {
  if (message != ec_no_error || warning == ec_no_error) return;
  message = warning;
  severity = es_warning;
}

void a_fold_result::merge(const a_fold_result& part) {
  folded &= part.folded;
  met_non_finite |= part.met_non_finite;
  // Needs the severities to rise from none over warning to error. Among equals the earlier part
  // keeps its message, while a later error displaces a warning.
  if (part.severity > severity) {
    message = part.message;
    severity = part.severity;
  }
}

bool a_fold_result::conclude(a_constant& result, const a_fold_context& context) const {
  if (!folded) return false;
  if (message != ec_no_error) {
    // Without leave to speak even a mere warning prevents folding, so the message isn't lost.
    if (!context.may_diagnose) return false;
    if (severity == es_error && context.constant_required) {
      pos_diagnostic(es_error, message, context.position);
      set_error_constant(result);
      return true;
    }
    pos_diagnostic(es_warning, message, context.position);
    // The error was shown as a warning and the operation stays. A genuine warning goes on, and its
    // value is stored.
    if (severity == es_error) return false;
  }
  if (met_non_finite && !context.constant_required) return false;
  result = value;
  // The value may be a copy of an operand, as for unary plus, and must not stay linked into that
  // operand's list.
  result.next = nullptr;
  break_source_corresp(result.source_corresp);
  return true;
}

an_internal_complex_value complex_parts_of(const a_constant& constant) {
  if (constant.kind == ck_complex) return *constant.complex_value;
  if (constant.kind == ck_imaginary) return {0, constant.float_value};
  return {constant.float_value, 0};
}

a_constant floating_constant(long double real, long double imag, a_type* type) {
  a_constant constant;
  if (is_complex_type(type)) {
    // Has to come first, since it provides the pair that `complex_value` points to.
    make_zero_of_proper_type(type, constant);
    *constant.complex_value = {real, imag};
  } else {
    set_float_constant(constant, is_imaginary_type(type) ? imag : real, type);
  }
  return constant;
}

// A weak symbol may resolve to null, and an extern declaration alone doesn't settle the matter.
bool variable_has_non_null_address(const a_variable* variable) {
  return variable->storage_class != sc_extern && !variable->is_weak;
}

bool routine_has_non_null_address(const a_routine* routine) {
  return routine->storage_class != sc_extern && !routine->is_weak;
}

bool is_false_constant(const a_constant& constant) {
  return constant.kind == ck_integer ? constant.integer_value == 0 : is_zero_constant(constant);
}

std::optional<bool> constant_truth_value(const a_constant& constant) {
  // Null if it names neither a field nor a routine.
  if (constant.kind == ck_ptr_to_member)
    return constant.member_address->field || constant.member_address->routine;
  if (constant.kind == ck_aggregate || constant.kind == ck_dynamic_init) return std::nullopt;
  if (constant.kind == ck_address) {
    const auto& address = constant.address;
    if (address.kind == abk_variable && !variable_has_non_null_address(address.variable)) return std::nullopt;
    if (address.kind == abk_routine && !routine_has_non_null_address(address.routine)) return std::nullopt;
  }
  return !is_false_constant(constant);
}

// GNU C doesn't ask how the zero came about. C++ takes neither `(void*)0` nor an enumerator.
bool is_null_pointer_constant(const a_constant& constant) {
  const a_type* type = constant.type;
  return constant.kind == ck_integer && constant.integer_value == 0 &&
         (is_nullptr_type(type) || (is_integral_type(type) && !(is_cplusplus() && is_enum_type(type))) ||
          (is_void_star_type(type) && !is_cplusplus()));
}

// Walks the members and reduces `index` by the lanes each one covers. With a repeat of three 7s
// followed by 9, index 3 skips the repeat, becomes 0 and finds 9; index 4 runs off the end and
// gives zero.
a_constant vector_constant_lane(const a_constant& vector, a_targ_size_t index) {
  for (const a_constant* member : each(vector.first_constant)) {
    const bool is_repeat = member->kind == ck_init_repeat;
    const a_targ_size_t count = is_repeat ? member->count : 1;
    if (index < count) {
      a_constant lane = is_repeat ? *member->constant : *member;
      lane.next = nullptr;
      return lane;
    }
    index -= count;
  }
  a_constant zero;
  make_zero_of_proper_type(skip_vector_type(vector.type), zero);
  return zero;
}

}  // namespace fe
