// The scopes in which the text of a template is scanned for an instance.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// The instance whose members the scope has, or null. A specialisation that the program defines is a class
// like any other.
a_template_instance* instance_of_class_scope(const a_scope& scope);
// That of the scope, or of the innermost around it that has one.
a_template_instance* instance_around(const a_scope* scope);

// Declares a name of a parameter for its argument in the innermost scope.
void declare_argument(a_locator name, const a_template_arg& argument);

// Opens what surrounds the template, and declares the text's names of parameters for these arguments. There
// may be fewer arguments than parameters. `instance` stands in messages, and is null while only an argument
// is scanned.
void open_template_scope(const a_template& templ, const a_template_text& text,
                         const a_template_arg_list& arguments, a_template_instance* instance);

// The same for what belongs to a function: its default arguments. They are a part of the function that calls
// it, whose names an sck_instantiation has hidden.
void declare_parameters_of_instance(a_template_instance& instance);

// Around a class: for a further look at its members, or for what belongs to it. `text` is that of a member's
// definition outside the class.
void open_template_scope(a_template_instance& class_instance, const a_template_text* text = nullptr);

// Whether it is a template's parameter, which stands for an argument where an instance is scanned.
bool is_argument_of_instance(const a_symbol* symbol);
// Whether what the tokens mean depends on an argument of the instance that is being scanned.
bool names_argument_of_instance(const a_token_span& tokens);

// Within a class made from the template, that class; elsewhere the template's symbol.
a_symbol* class_around_for_template(a_symbol* class_template);

}  // namespace fe
