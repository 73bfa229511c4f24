// Attributes between scanning and attachment: the declaration sorts them by what they belong to.
#pragma once

#include <initializer_list>

#include "frontend/decl/attributes.h"

namespace fe {

// A list that grows at its end.
class an_attribute_list {
 public:
  void append(an_attribute* attributes) {
    for (an_attribute* attribute : each(attributes)) {
      (last_ ? last_->next : first_) = attribute;
      last_ = attribute;
    }
  }
  an_attribute* first() const { return first_; }

 private:
  an_attribute* first_ = nullptr;
  an_attribute* last_ = nullptr;
};

// The copies share their arguments.
an_attribute* copy_of_attributes_list(const an_attribute* list);

// Takes the attributes of these kinds off the list, and returns them.
an_attribute* extract_attributes(an_attribute*& list, std::initializer_list<an_attribute_kind> kinds);

// Takes the attributes that make another type of a type off the list, and applies them.
a_type* transform_type_with_gnu_attributes(a_type* type, an_attribute*& list);

// The same for `using name {attributes} = type`. What is left on the list is the alias's own.
a_type* transform_aliased_type(a_type* type, an_attribute*& list);

// Types are shared, so attributes go on a typeref of their own.
a_type* make_typeref_for_attributes(a_type* type);

}  // namespace fe
