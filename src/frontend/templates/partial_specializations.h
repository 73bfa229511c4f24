// What a partial specialisation of a class template may be: `template <class T> struct A<T*>`.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// False, after a message, if it can't serve. `pattern` is the class that its arguments name.
bool check_partial_specialization(const a_template& specialization, const a_template_instance& pattern,
                                  a_source_position position);

// Whether the arguments name each parameter of the template in its place, and so mean the template itself.
bool repeats_parameters(const a_template& primary, const a_template_arg_list& arguments);

// It comes too late for these.
void report_instances_before_specialization(a_template& specialization, a_source_position position);

}  // namespace fe
