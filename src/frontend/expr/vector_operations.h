// The rules of operators that have a vector among their operands.
#pragma once

#include "frontend/expr/operations.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"

namespace fe {

unsigned vector_num_element(const a_type* vector_type);

// The type of a comparison: signed integers as many and as wide as the lanes.
a_type* determine_vector_rel_result_type(const a_type* vector_type);

// These give both operands one vector type, and return it; or the error type, after a message.

// For arithmetic, bit operations, shifts and their compound assignments.
a_type* determine_vector_operation_type(const a_binary_operation& operation);
// For comparisons, && and ||, and the two values of ?:.
a_type* determine_common_vector_type(const a_binary_operation& operation);

// `condition ? values.left : values.right`, lane by lane.
an_operand build_select_result_operand(an_operand& condition, const a_binary_operation& values);

// The constant vector whose lanes are `lane(index)`.
template <class Lane>
an_operand make_vector_constant_operand(a_type* vector_type, Lane lane) {
  a_constant vector;
  clear_constant(vector, ck_aggregate);
  vector.type = vector_type;
  for (unsigned index = 0; index < vector_num_element(vector_type); ++index)
    append_to_aggregate(vector, alloc_unshared_constant(lane(index)));
  return make_constant_operand(vector);
}

}  // namespace fe
