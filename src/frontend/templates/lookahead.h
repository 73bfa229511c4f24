// Looks ahead in a declaration behind `template <parameters>`: what it declares, and to which class that
// belongs. Distances count from the current token.
#pragma once

#include "frontend/lex/scanner.h"
#include "frontend/templates/template.h"

namespace fe {

bool is_class_key(a_token_kind kind);

// At the "<" of the parameters: whether `friend` follows them.
bool befriends();

// `template <...> template <...>`: a member template, when both it and its class are declared for all
// arguments.
size_t distance_behind_further_parameters();
// Over those that only functions and variables may have.
size_t distance_behind_specifiers(size_t distance);
// Also over its attributes.
size_t distance_behind_class_key(size_t class_key = 0);

// The distance of the name of a class that is declared with the class-key there, or 0.
size_t name_of_class(size_t class_key);
// class-key name {   or   class-key name :
bool defines_class();
// The same behind the name.
bool is_class_definition_start();

// A class that was made from a template, and how the declaration names it.
struct a_class_around {
  const a_template_instance* instance = nullptr;  // null: there is none
  a_token_span name;
};

// The class to which the name belongs, if it was made from a template, or the class around that. Of several
// it is the outermost whose parameters stand for themselves.
a_class_around class_around(size_t name);
// The same for a function or variable.
a_class_around class_around_function();

}  // namespace fe
