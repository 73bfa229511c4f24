// Lambdas, which are local classes that the compiler writes.
//
// The class has a data member for each variable that the lambda captures, and an `operator()` with the body.
// The body is scanned where it stands, as it tells what is captured and often what is returned. A name that
// means a variable of the function around it becomes the member for that variable; within other lambdas, each
// captures from the one around it.
#pragma once

#include <optional>
#include <vector>

#include "frontend/expr/operand.h"

namespace fe {

enum class a_capture_default : uint8_t { none, by_copy, by_reference };

struct a_capture {
  a_symbol* variable = nullptr;  // null for `this`
  bool is_by_reference = false;
  a_field* field = nullptr;
  a_source_position position{};
};

struct a_lambda_class {
  a_type* closure = nullptr;
  a_capture_default by_default = a_capture_default::none;
  std::vector<a_capture> captures;
  bool is_single_return = false;  // its body is one return statement
  a_source_position body_position;
  a_type* implicit_return = nullptr;       // the `auto` of a lambda that doesn't say what it returns
  a_type* type_of_this = nullptr;          // that of the function around it, or null
  bool is_mutable = false;                 // the body may change what it holds
  const a_lambda_class* around = nullptr;  // the lambda in whose body it stands
  int depth_of_function_around = -1;       // on the scope stack
  bool is_in_default_argument = false;     // which can't reach the locals around it
};

// That of an `operator()`, or null.
a_lambda_class* lambda_with_body(const a_routine* routine);

// Whether the variable belongs to a function around the innermost one.
bool is_local_to_other_function(const a_symbol* variable);

// From the "[" to behind the "}".
an_operand scan_lambda();

// A local variable that the current token names, in whatever function: an error where it can't be reached.
an_operand operand_for_local_variable(a_symbol* variable);
// Within the lambda, the `this` of the function around it; null if that has none. Only if it is needed, it is
// captured.
std::optional<an_operand> captured_this(a_lambda_class& lambda, bool is_needed);

}  // namespace fe
