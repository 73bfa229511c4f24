/*
 * Builds the GNU C attribute text for routines, types, fields, variables and labels. Each form
 * function starts one accumulator, chains add calls on it and returns the collected text, so the
 * order of the calls is the order in the output. The specialised add functions decide whether
 * something applies and what its arguments are, and then go through `add`, which alone changes the
 * text. An entity without attributes therefore yields an empty string, which a caller can write
 * without a check.
 */
#include "frontend/c_writer/attributes.h"

#include <initializer_list>

#include "frontend/decl/attributes.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il_text/il_text.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// The surrounding quotes are added here, as `form_char` is asked for one character at a time.
std::string quoted(std::string_view text) {
  std::string literal = "\"";
  for (const char c : text) literal += form_char(c);
  return literal + '"';
}

// The attributes of one declaration.
class an_attribute_text {
 public:
  // The leading blank lets the result follow a declarator directly: `add(true, "__packed__")`
  // appends ` __attribute__((__packed__))`.
  an_attribute_text& add(bool applies, const std::string& attribute) {
    if (applies) text_ += " __attribute__((" + attribute + "))";
    return *this;
  }
  // Zero stands for no number: 16 with `__aligned__` gives `__aligned__(16)`, and 0 adds nothing.
  an_attribute_text& add_number(uint64_t number, const std::string& name) {
    return add(number != 0, name + '(' + std::to_string(number) + ')');
  }
  // Null means that there is no such attribute. An empty string still counts as one and is written
  // as `name("")`.
  an_attribute_text& add_string(const char* string, const std::string& name) {
    return string ? add(true, name + '(' + quoted(string) + ')') : *this;
  }

  // Without a priority the name stands alone: 101 gives `__constructor__(101)`, and 0 gives
  // `__constructor__`.
  an_attribute_text& add_priority(bool applies, uint64_t priority, const std::string& name) {
    return add(applies, priority != 0 ? name + '(' + std::to_string(priority) + ')' : name);
  }

  // As they stand in the source.
  an_attribute_text& add_listed(std::initializer_list<an_attribute_kind> kinds, an_attribute* list) {
    // The order is that of `kinds`, not of the list, and at most one attribute of each kind is
    // written.
    for (const an_attribute_kind kind : kinds) {
      const an_attribute* attribute = f_find_attribute(kind, list);
      if (!attribute) continue;
      std::string arguments;
      for (const an_attribute_arg* argument : each(attribute->arguments))
        arguments += (arguments.empty() ? "" : ", ") + argument_text(*argument);
      // Parentheses depend on whether there are arguments: `cold` stays bare, while two arguments
      // give `alloc_size(1, 2)`.
      add(true, attribute->name + (attribute->arguments ? '(' + arguments + ')' : ""));
    }
    return *this;
  }

  // The table is indexed by the enumerator's value, so its order must follow
  // `an_elf_visibility_kind`. The unspecified kind becomes null, for which `add_string` writes
  // nothing.
  an_attribute_text& add_visibility(an_elf_visibility_kind visibility) {
    static constexpr const char* names[] = {"", "hidden", "protected", "internal", "default"};
    return add_string(visibility == evk_unspecified ? nullptr : names[visibility], "visibility");
  }

  // The target of an alias is known by its linker's name.
  template <class Entity>
  an_attribute_text& add_alias(const Entity* target, bool is_weakref) {
    // A weakref may lack a target and then gets the bare attribute. Any other entity without a
    // target gets nothing.
    if (!target) return add(is_weakref, "__weakref__");
    return add_string(target->asm_name ? target->asm_name : target->source_corresp.name,
                      is_weakref ? "__weakref__" : "__alias__");
  }

  // These belong to the function type, so they serve a routine as well as a pointer to one. The
  // supplement is dereferenced at once: `type` must be a routine type.
  an_attribute_text& add_routine_type(const a_type* type) {
    const a_routine_type_supplement& info = *routine_type_info(type);
    add(info.does_not_return, "__noreturn__").add(info.is_const, "__const__");
    add(info.calling_convention == cc_cdecl, "__cdecl__");
    return add(info.calling_convention == cc_stdcall, "__stdcall__");
  }
  // Looks through exactly one pointer or reference. A pointer to a pointer to a function adds
  // nothing.
  an_attribute_text& add_pointed_to_routine(const a_type* type) {
    const bool is_routine = is_ptr_or_ref_type(type) && is_function_type(type_pointed_to(type));
    return is_routine ? add_routine_type(type_pointed_to(type)) : *this;
  }

  const std::string& text() const { return text_; }

 private:
  static std::string argument_text(const an_attribute_arg& argument) {
    switch (argument.kind) {
      case aak_token:
        return argument.token;
      case aak_constant:
        return form_constant(*argument.constant);
      case aak_type:
        return form_type(argument.type);
      default:
        return {};
    }
  }

  std::string text_;
};

}  // namespace

// What equal definitions of several units have in common is weak, too: the linker keeps one.
std::string form_routine_attributes(const a_routine* routine) {
  // A merged routine counts only if it has a scope, without which `is_defined_here` in the unit
  // writer gives it no body. A weak mark on a mere declaration would let the linker leave the
  // reference null instead of reporting it.
  const bool is_merged = routine->source_corresp.name_linkage == nlk_merged && routine->assoc_scope;
  an_attribute_text attributes;
  // A weakref isn't marked weak for its `is_weak` flag, as `add_alias` gives it an attribute of
  // its own. An implicit alias passes null for its target, so that no `__alias__` appears.
  attributes
      .add_listed({ak_alloc_size, ak_artificial, ak_cold, ak_error, ak_externally_visible, ak_flatten, ak_hot,
                   ak_warning},
                  routine->source_corresp.attributes)
      .add_priority(routine->is_initialization_routine, routine->ctor_priority, "__constructor__")
      .add_priority(routine->is_finalization_routine, routine->dtor_priority, "__destructor__")
      .add(routine->is_pure, "__pure__")
      .add((routine->is_weak && !routine->is_weakref) || is_merged, "__weak__")
      .add(routine->has_gnu_unused_attribute, "__unused__")
      .add(routine->has_gnu_used_attribute, "__used__")
      .add(routine->allocates_memory, "__malloc__")
      .add(routine->no_instrument_function, "__no_instrument_function__")
      .add(routine->never_inline, "__noinline__")
      .add(routine->never_throws, "__nothrow__")
      .add_routine_type(routine->type)
      .add_string(routine->section, "__section__")
      .add_alias(routine->implicit_alias ? nullptr : routine->aliased_routine, routine->is_weakref)
      .add_visibility(routine->ELF_visibility);
  return attributes.text();
}

// The alignment counts only if it was set explicitly. Otherwise zero is passed, and the type keeps
// the alignment that the C compiler computes.
std::string form_type_attributes(const a_type* type) {
  return an_attribute_text()
      .add_number(type->alignment_set_explicitly ? type->alignment : 0, "__aligned__")
      .add(type->is_packed, "__packed__")
      .add(type->may_alias, "__may_alias__")
      .add(type->is_transparent, "__transparent_union__")
      .text();
}

// Any alignment other than zero is written here, without a flag to consult. A packed field with
// alignment 4 gets both attributes, `__packed__` first.
std::string form_field_attributes(const a_field* field) {
  return an_attribute_text()
      .add(field->is_packed, "__packed__")
      .add_number(field->alignment, "__aligned__")
      .add_pointed_to_routine(field->type)
      .text();
}

// For a variable, merged linkage alone is enough for `__weak__`; there is no scope to ask for as
// with a routine.
std::string form_variable_attributes(const a_variable* variable) {
  const bool is_merged = variable->source_corresp.name_linkage == nlk_merged;
  return an_attribute_text()
      .add_number(variable->alignment, "__aligned__")
      .add_listed({ak_externally_visible}, variable->source_corresp.attributes)
      .add_visibility(variable->ELF_visibility)
      .add((variable->is_weak && !variable->is_weakref) || is_merged, "__weak__")
      .add(variable->has_gnu_unused_attribute, "__unused__")
      .add(variable->has_gnu_used_attribute, "__used__")
      .add(variable->is_not_common, "__nocommon__")
      .add_string(variable->section, "__section__")
      .add_alias(variable->aliased_variable, variable->is_weakref)
      .add_pointed_to_routine(variable->type)
      .text();
}

std::string form_label_attributes(const a_label* label) {
  return an_attribute_text().add(label->has_gnu_unused_attribute, "__unused__").text();
}

// Begins with a blank like the attributes, so that it can be appended to a declarator.
std::string form_asm_name(std::string_view name) { return " __asm__(" + quoted(name) + ')'; }

}  // namespace fe
