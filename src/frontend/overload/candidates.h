// Choosing among functions in C++.
//
// A call, an operator or an initialisation collects its candidates in a list, from as many sets as it looks
// in; only those that can take the arguments enter it. Then select_best_candidate leaves one, or the rivals,
// or nothing, and report_failed_selection tells of the latter two. The winner's conversions are carried out
// with apply_conversion.
//
// A function template is a candidate with the instance that was deduced for the call; only the winner's body
// is scanned. A member function is one candidate, whatever object spaces it has.
#pragma once

#include <vector>

#include "frontend/overload/conversion_search.h"

namespace fe {

struct a_template_arg_list;

struct a_candidate_function {
  a_symbol* function = nullptr;        // null for a built-in operator
  a_symbol* surrogate = nullptr;       // the conversion to the pointer that is called in place of the object
  const char* builtin_form = nullptr;  // of a built-in operator: see builtin_operators.cpp
  std::vector<a_conversion> conversions;  // by argument; that of the object stands first, if `has_object`
  a_conversion result;                    // of a user-defined conversion: the step that follows the function
  bool has_object = false;
  bool leaves_out_space = false;  // see function_for_call
};
using a_candidate_list = std::vector<a_candidate_function>;

// What is called with. The arguments are as they were written: nothing has been loaded and no array has
// decayed.
struct a_call {
  const an_arg_operand_list& arguments;
  const an_operand* object = nullptr;  // of a member function
  const a_template_arg_list* explicit_template_arguments = nullptr;
  a_conversion_context context = a_conversion_context::copy;
};

// Whether the member function can be called on the object, by its qualifiers and its address space.
bool accepts_object(const a_symbol* function, const an_operand& object);

// Adds those members of an overload set, or the one function or template, that can take the arguments.
void add_candidates(a_candidate_list& candidates, a_symbol* functions, const a_call& call);

// Adds the function to whose address the conversion function leads, if a call of the object can mean it.
void add_surrogate(a_candidate_list& candidates, a_symbol* conversion_function, const a_call& call);

void select_best_candidate(a_candidate_list& candidates);

// Lists a few of them. `op` is the spelling of the operator, if it is about one.
void add_rivals(a_diagnostic& message, const a_candidate_list& rivals, std::string_view op = {});
// Without rivals there was no match.
void report_failed_selection(const a_candidate_list& rivals, a_symbol* functions, const a_call& call,
                             a_source_position position);

}  // namespace fe
