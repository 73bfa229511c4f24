// The handlers of attributes.def. Each gets an attribute whose arguments have the right form, with an entity
// of a kind that it applies to.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "frontend/decl/attributes.h"
#include "frontend/diag/diagnostics.h"

namespace fe {

struct an_attribute_use {
  an_attribute& attribute;
  void* entity;  // a handler that makes another type leaves that here
  const an_il_entry_kind kind;

  // Null for an entity of another kind.
  a_type* type() const { return as<a_type>(iek_type); }
  a_routine* routine() const { return as<a_routine>(iek_routine); }
  a_variable* variable() const { return as<a_variable>(iek_variable); }
  a_field* field() const { return as<a_field>(iek_field); }
  a_label* label() const { return as<a_label>(iek_label); }
  a_param_type* parameter() const { return as<a_param_type>(iek_param_type); }

  // Whether it belongs to the declaration of a struct, union or enumeration itself.
  bool is_in_tag_position() const {
    return attribute.syntactic_location == al_tag_name ||
           attribute.syntactic_location == al_post_tag_definition;
  }

  // Reports why the attribute has no effect.
  template <class... Inserts>
  void reject(an_error_code message, const Inserts&... inserts) {
    pos_diagnostic(message, attribute.position, inserts...);
    attribute.kind = ak_unrecognized;
  }
  template <class... Inserts>
  void reject(an_error_severity severity, an_error_code message, const Inserts&... inserts) {
    pos_diagnostic(severity, message, attribute.position, inserts...);
    attribute.kind = ak_unrecognized;
  }

  // The value of an integer argument; one outside the range rejects the attribute.
  std::optional<int> integer(const an_attribute_arg& argument, int least,
                             int greatest = std::numeric_limits<int>::max());
  // The text of the first argument, a string.
  const char* string() const;

 private:
  template <class Entity>
  Entity* as(an_il_entry_kind wanted) const {
    return kind == wanted ? static_cast<Entity*>(entity) : nullptr;
  }
};

using an_attribute_handler = void(an_attribute_use& use);

// entity_attributes.cpp
an_attribute_handler apply_aligned, apply_always_inline, apply_cleanup, apply_constructor_or_destructor,
    apply_deprecated, apply_gnu_inline, apply_init_priority, apply_noinline, apply_packed, apply_section,
    apply_unused, apply_used, apply_weak;

// type_attributes.cpp
an_attribute_handler apply_may_alias, apply_mode, apply_transparent_union, apply_vector_size;

// function_attributes.cpp
an_attribute_handler apply_alloc_size, apply_calling_convention, apply_const, apply_format, apply_format_arg,
    apply_malloc, apply_nonnull, apply_noreturn, apply_sentinel, apply_warn_unused_result;

// opencl_attributes.cpp
an_attribute_handler apply_annotate, apply_coarse, apply_max_constant_size, apply_overloadable,
    apply_mangled_name, apply_pointer_target_aligned, apply_vec_type_hint, apply_work_size;

// dll_attributes.cpp
an_attribute_handler apply_dll_interface, apply_selectany;

// microsoft_attributes.cpp
an_attribute_handler apply_uuid;

// aliases.cpp
an_attribute_handler apply_alias, apply_visibility, apply_weakref;

}  // namespace fe
