// Lowering rewrites finished IL into the few forms that the translator reads.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

inline thread_local bool il_lowering_underway = false;

// The position that statements made by lowering get.
inline thread_local a_source_position code_pos_for_lowering{};

// Lowers a finished function body or, at the end, the file scope. After an error it does nothing.
void lower_il_memory_region(int region);

// An unnamed automatic variable of the function being lowered.
a_variable* make_lowered_temporary(a_type* type);

// The same for a value that is dead at the end of the current statement; later statements use the variable
// again.
a_variable* make_local_temporary(a_type* type);

// Simplifies `*&x`, `&*p`, `(&s)->f` and their like at this node.
void fold_address_arithmetic(an_expr_node* node);

// Whether the truth of a scalar is known without evaluating it.
bool bool_value_is_known_at_compile_time(const an_expr_node* node, bool& value);

}  // namespace fe
