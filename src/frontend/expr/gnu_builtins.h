// GNU C's builtin functions, as far as a call of them isn't one like others.
#pragma once

#include <optional>

#include "frontend/expr/operand.h"
#include "frontend/opencl/builtin_kinds.h"

namespace fe {

// What the operand names, if it is a builtin.
a_builtin_function_kind builtin_kind_of(const an_operand& function);

// ( operand , ... ) of a builtin that `scans_own_operands`, from behind the "(" to the ")".
an_operand scan_gnu_builtin_operands(const an_operand& function);

// The constant that a call of a folded builtin stands for. It is computed at run time if there is none.
std::optional<an_operand> fold_gnu_builtin_call(const an_operand& function, an_arg_operand_list& arguments,
                                                a_source_position end);

}  // namespace fe
