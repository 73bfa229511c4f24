// Members of class templates that a class befriends: `template <class T> friend int A<T>::f(B&);`. Each class
// that comes from the template has such a member, those that the program defines itself included.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// `text` is the declaration behind the `friend`.
void befriend_member_of_template(a_template& templ, const a_template_text& text, a_type* befriending_class);

// For a class that has just been defined.
void note_members_that_are_friends(a_template_instance& class_instance);

}  // namespace fe
