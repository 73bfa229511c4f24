// Finds and makes the instances of templates.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

struct a_decl_parse_state;

// For when the types of several sources begin to count as one.
void hash_instances_again();

// The class for these arguments. It is only named by that, and gets its members when somebody needs them.
a_symbol* class_for_template_arguments(a_template& templ, const a_template_arg_list& arguments,
                                       a_source_position position);

// The instance with its type, for a function that somebody may call. Null, without a message, if the
// arguments don't suit the template's declaration.
a_template_instance* instance_of_function_template(a_template& templ, const a_template_arg_list& arguments);

// Whether the name of the partial specialisation means the class with these arguments, given those of its own
// parameters.
bool names_class_with_arguments(const a_template& specialization, const a_template_arg_list& bindings,
                                const a_template_arg_list& arguments);

// The function itself. It is only declared, and gets its body at the end of the source if somebody uses it.
a_symbol* function_of_instance(a_template_instance& instance);
// What its declaration says.
const a_decl_parse_state& declaration_of_function(const a_template_instance& instance);

// The classes that have their members, in the order in which they got them.
const std::vector<a_template_instance*>& complete_instances();

// Gives the member class, which has just been defined outside of the template, to the classes that have been
// made from that.
void scan_member_class_for_instances(const a_template& templ, const a_template_text& definition);

// For the end of the source: scans the definitions outside the class for the members of one class that a
// template has made. False if there is none left.
bool scan_member_definitions();

// One of them, for the class.
void scan_member_definition(a_template_instance& class_instance, const a_template_text& definition);

// There may be new ones for classes that have been visited.
void revisit_member_definitions();

// For errors alone, without a place in the table: give the class its members, and the function its body.
void try_class(a_template_instance& instance, bool with_members_outside);
void try_function(a_template_instance& instance);

// For the end of the source: hands the body of a function that is used to set_function_body, if there is one.
void give_body_to_instance(a_template_instance& instance);

// How often an alias has dropped parameters of a template that it was given. Then only the name itself tells
// what a partial specialisation takes: `A<T, void_t<typename T::x>>`.
inline thread_local uint64_t count_of_dropped_parameters = 0;

// The type that an alias template stands for with these arguments, as a typedef.
a_symbol* type_for_alias_arguments(a_template& templ, const a_template_arg_list& arguments,
                                   a_source_position position);

}  // namespace fe
