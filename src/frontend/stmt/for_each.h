// The header of Microsoft's loop over all elements of an array, or of an object with `begin` and `end`.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// After an error the expressions are error nodes.
struct a_for_each_header {
  an_expr_node* condition;  // whether there is an element
  an_expr_node* advance;    // to the next one
  a_statement* element;     // gives it to the loop's variable; attached nowhere
};

// Whether this `for` begins such a loop.
bool at_for_each();

// "each" "(" (declaration | name) "in" expression ")"    What runs once becomes statements at the current
// point.
a_for_each_header scan_for_each_header();

}  // namespace fe
