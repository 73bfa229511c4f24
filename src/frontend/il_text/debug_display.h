// Shows the IL in full, for traces, debuggers and tests.
#pragma once

#include <string>

#include "frontend/il/il_def.h"

namespace fe {

// In words: "ptr to const typeref int". A struct or union comes with its fields and their offsets.
std::string db_type(const a_type* type);
std::string db_abbreviated_type(const a_type* type);

const char* db_operator_name(an_expr_operator_kind op);

// On one line, with every operation in parentheses and every conversion shown.
std::string db_expression(const an_expr_node* expr);
std::string db_dynamic_initializer(const a_dynamic_init* init);

// One line for each statement, indented by its depth.
std::string db_statement(const a_statement* statement);

// The variables and the defined routines of a file scope, with their bodies.
std::string db_scope(const a_scope* scope);

}  // namespace fe
