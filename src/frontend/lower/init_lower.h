// Turns initializations into assignments, as far as the translator needs that.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// The initializers' own expressions have been lowered.

// An stmk_init with members that are computed at run time becomes a block. `kept` is the newest object at the
// beginning of the statement.
void lower_init_statement(a_statement* statement, a_dynamic_init* kept);

// Initialises `target` by a dik_nonconstant_aggregate.
an_expr_node* aggregate_initialization(an_expr_node* target, a_dynamic_init& init);

// An enk_temp_init or enk_reuse_value becomes the use of a variable.
void lower_temp_init(an_expr_node* node);
void lower_reuse_value_expr(an_expr_node* node);

}  // namespace fe
