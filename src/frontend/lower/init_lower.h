// Turns initializations into assignments, as far as the translator needs that.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// The initializers' own expressions have been lowered.

// An stmk_init with members that are computed at run time becomes a block.
void lower_init_statement(a_statement* statement);

// An enk_temp_init or enk_reuse_value becomes the use of a variable.
void lower_temp_init(an_expr_node* node);
void lower_reuse_value_expr(an_expr_node* node);

}  // namespace fe
