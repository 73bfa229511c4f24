// Operators whose operands the program's own functions may take, in C++.
#pragma once

#include <optional>

#include "frontend/driver/settings.h"
#include "frontend/expr/operand.h"
#include "frontend/lex/tokens.h"
#include "frontend/types/predicates.h"

namespace fe {

// Without such an operand nobody needs to ask.
inline bool may_have_operator_function(const an_operand& operand) {
  return is_class_struct_union_type(operand.type) ||
         (settings.operator_overloading_on_enums_enabled && is_enum_type(operand.type));
}

// Calls the function that takes the operands best, as they are written. There is no result when the built-in
// operator applies; the class objects among the operands have then been converted for it. `op` is
// tok_lbracket for "[]"; for a postfix ++ the second operand is the integer 0.
std::optional<an_operand> call_operator_function(a_token_kind op, an_arg_operand_list& operands,
                                                 a_source_position position);

// The same for two operands, or for one. The result gets its positions.
std::optional<an_operand> call_binary_operator_function(a_token_kind op, an_operand& left, an_operand& right,
                                                        a_source_position position);
std::optional<an_operand> call_prefix_operator_function(a_token_kind op, an_operand& operand,
                                                        a_source_position position);

}  // namespace fe
