// Member functions, whose objects may lie in any address space.
//
// A member function is one symbol and one candidate of overloading, however many address spaces its object
// may have. `object_spaces` says which; the space of the object in a call must be among them. The call then
// asks routine_for_object_space for the routine, and from there on everything is C: each space has a routine
// of its own, whose `this` points into that space. The private one is the symbol's `routine` and is always
// scanned. The others are made, and their bodies scanned, when a call first needs them; so a body that can't
// work on `__constant` objects is no error until somebody calls it on one.
#pragma once

#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_pending_body;
struct a_template_instance;

// A bit for each an_address_space.
using an_object_space_set = uint8_t;
constexpr an_object_space_set object_space(an_address_space space) { return 1u << space; }
inline constexpr an_object_space_set any_object_space =
    object_space(as_none) | object_space(as_global) | object_space(as_constant) | object_space(as_local);

// For functions whose declaration names no address space.
an_object_space_set default_object_spaces();

// What has no address space is private. `type` is that of the object.
an_address_space object_space_of(const a_type* type);

// For messages about what the compiler makes of a function.
struct a_first_use {
  a_source_position position;
  const a_template_instance* user = nullptr;  // null outside of instances
};

// What C++ knows of a function besides its routine. Only members, functions with a pending body and instances
// of templates have one.
struct a_function_supplement {
  a_special_function_kind special_kind = sfk_none;
  an_object_space_set object_spaces = object_space(as_none);
  bool is_static_member = false;
  bool is_explicit = false;
  bool is_virtual = false;
  bool pure_virtual = false;
  bool overrides_base_member = false;
  const a_symbol* overridden_alone = nullptr;  // Microsoft's `void B::f();` overrides no other function
  const a_type* overridden_in = nullptr;       // the class B, if an interface has declared that function
  bool is_sealed = false;                      // no function may override it
  bool is_generated = false;                   // by the compiler; its body is made when somebody calls it
  bool is_deleted = false;
  bool returns_type_of_this = false;          // a pointer into the object's space: see type_of_declared_this
  uint16_t virtual_number = 0;                // its place in the class's table of virtual functions
  a_symbol* next_virtual_function = nullptr;  // of the class

  a_routine* routine_by_space[as_region + 1] = {};  // null until a call needs it
  const a_pending_body* body = nullptr;             // the tokens of the definition, once there is one
  a_template_instance* instance = nullptr;

  a_first_use first_use[as_region + 1];  // on an object of each space; the private one's is the first of all
};

// Null for a function that has none.
inline const a_function_supplement* function_supplement(const a_routine* routine) {
  const a_symbol* symbol = routine->source_corresp.symbol;
  return symbol && symbol->kind == sk_routine ? symbol->function : nullptr;
}
inline a_special_function_kind special_kind_of(const a_routine* routine) {
  const a_function_supplement* supplement = function_supplement(routine);
  return supplement ? supplement->special_kind : sfk_none;
}

inline bool is_nonstatic_member_function(const a_symbol* symbol) {
  return symbol->kind == sk_routine && symbol->function && symbol->member_of &&
         symbol->member_of->kind == sck_class_struct_union && !symbol->function->is_static_member;
}

// The function must accept objects of this space. The position is that of its use, if there is one.
a_routine* routine_for_object_space(a_symbol* function, an_address_space space,
                                    a_source_position position = {});

void note_first_use(a_function_supplement& function, an_address_space space, a_source_position position);

// Gives the function its body, which is scanned for each space that has been asked for.
void set_function_body(a_symbol* function, const a_pending_body& body);

// typedef void F() const;    names a function that only a class can have.
bool is_qualified_function_type(const a_type* type);

// `decltype(this)` as the type that a member function returns. Each address space of its objects has its own.
a_type* type_of_declared_this(a_type* class_type);
bool is_type_of_declared_this(const a_type* type);

// The function's type, with `this` for objects of the space. `object_type` has the qualifiers of `*this`.
a_type* member_function_type(const a_type* type, a_type* object_type, an_address_space space);

}  // namespace fe
