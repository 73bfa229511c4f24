// What a lookup seeks. Names of other things are passed by: a variable N doesn't hide the namespace of
// `N::x`.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

enum class a_sought : uint8_t {
  any,
  tag,         // a class, union or enumeration by its own name
  qualifier,   // what can stand before "::"
  class_name,  // of a base, for instance
  name_space,
};

// For a tag, only the name space of tags is searched.
bool is_sought(const a_symbol* symbol, a_sought sought);

// What finds namesakes of the symbol.
inline a_sought sought_like(const a_symbol* symbol) {
  return symbol->is_tag() ? a_sought::tag : a_sought::any;
}

}  // namespace fe
